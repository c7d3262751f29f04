/* The ftp:// and ftps:// wrapper: files, folders and operations on names, by a conversation over a control connection.

   What is transferred passes through a second connection, always opened from this side. It is the stream that scripts get; the control
   connection goes with it, because the server says there how the transfer ended. */
#include <errno.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <time.h>

#include <algorithm>
#include <initializer_list>

#include "Vorn/api/print.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/operators.h"
#include "Vorn/base/owned.h"
#include "main/errors.h"
#include "main/format.h"
#include "main/paths.h"
#include "main/services.h"
#include "main/streams/globals.h"
#include "main/streams/internal.h"
#include "main/url.h"

namespace {

bool is_success(int code) { return code >= 200 && code <= 299; }
bool wants_more(int code) { return code >= 300 && code <= 399; }

/// The code of a reply; its last line, which says what matters, in `line`.
int read_reply_of(qel_stream* control, char (&line)[512])
{
    *line = 0;
    while (_qel_stream_get_line(control, line, sizeof line, nullptr)) {
        const bool is_last = strspn(line, "0123456789") == 3 && line[3] == ' ';
        if (is_last) break;
    }
    line[strcspn(line, "\r\n")] = 0;
    return atoi(line);
}

/// Null for what is no URL. In the name of a file "?" and "#" are characters like any other.
qel_url* parse(const char* address)
{
    qel_url* url = qel_url_parse(address);
    if (!url || !url->path) return url;
    const auto append = [url](const char* sign, const vorn_string* part) {
        if (!part) return;
        const string_ref path(url->path);
        url->path = vorn_string_concat3(path->val, path->len, sign, 1, part->val, part->len);
    };
    append("?", url->query);
    append("#", url->fragment);
    return url;
}

/// The conversation with a server, logged in. Ends with this record unless somebody takes the connection.
struct session {
    session(qel_stream_wrapper* wrapper, const char* address, int options, qel_stream_context* context);
    ~session()
    {
        if (control) _qel_stream_free(control, QEL_STREAM_FREE_CLOSE);
        if (url) qel_url_free(url);
        errno = error; // not what connecting has left there
    }
    session(const session&) = delete;
    session& operator=(const session&) = delete;

    /// Sends a command, with an argument or none, and reads the reply.
    int ask(const char* command, const char* argument = nullptr)
    {
        send(command, argument);
        return read_reply();
    }
    void send(const char* command, const char* argument) const
    {
        (void)_qel_stream_printf(control, argument ? "%s %s\r\n" : "%s\r\n", command, argument); // the reply tells
    }
    int read_reply() { return code = read_reply_of(control, line); }

    const char* path() const { return url->path->len ? url->path->val : "/"; }
    bool encrypt(qel_stream* stream) const;
    qel_stream* connect_data(const char* command);
    void log_failure();

    qel_stream_wrapper* wrapper;
    int options;
    qel_stream_context* context;
    qel_url* url;
    qel_stream* control = nullptr; // null: there is no conversation
    bool protects_data = false;
    int error = 0; // for errno
    int code = 0;
    char line[512] = ""; // the last one of the last reply
    uint16_t data_port = 0;

private:
    bool log_in();
    bool start_tls();
    bool send_decoded(const char* command, const vorn_string* encoded, const char* message);
};

/// A data connection takes up the TLS session of the control connection: servers want to know that both are the same client's.
bool session::encrypt(qel_stream* stream) const
{
    if (qel_stream_xport_crypto_setup(stream, streams::any_tls_client, stream == control ? nullptr : control) >= 0
        && qel_stream_xport_crypto_enable(stream, 1) >= 0)
        return true;
    qel_stream_wrapper_log_error(wrapper, options, "Unable to activate SSL mode");
    return false;
}

bool session::start_tls()
{
    const bool is_old = ask("AUTH TLS") != 234;
    if (is_old && ask("AUTH SSL") != 334) {
        qel_stream_wrapper_log_error(wrapper, options, "Server doesn't support FTPS.");
        return false;
    }
    if (!encrypt(control)) return false;
    ask("PBSZ 0");
    protects_data = is_success(ask("PROT P")) || is_old;
    return true;
}

/// A user or a password out of the URL, which must not bring commands of its own.
bool session::send_decoded(const char* command, const vorn_string* encoded, const char* message)
{
    char* text = _estrndup(encoded->val, encoded->len);
    const size_t length = qel_raw_url_decode(text, encoded->len);
    bool is_clean = true;
    for (size_t i = 0; i < length; i++) is_clean &= static_cast<unsigned char>(text[i]) >= ' ' && text[i] != 0x7f;
    if (is_clean)
        ask(command, text);
    else
        qel_stream_wrapper_log_error(wrapper, options, message, qel_replace_controlchars_ex(text, length));
    _efree(text);
    return is_clean;
}

bool session::log_in()
{
    if (!is_success(read_reply())) {
        qel_stream_notification_notify(context, STREAM_NOTIFY_FAILURE, STREAM_NOTIFY_SEVERITY_ERR, line, code, 0, 0, nullptr);
        return false;
    }
    if (url->scheme->len > 3 && (url->scheme->val[3] | 0x20) == 's' && !start_tls()) return false;
    if (!url->user)
        ask("USER", "anonymous");
    else if (!send_decoded("USER", url->user, "Invalid login %s"))
        return false;
    if (!wants_more(code)) return is_success(code);

    qel_stream_notification_notify(context, STREAM_NOTIFY_AUTH_REQUIRED, STREAM_NOTIFY_SEVERITY_INFO, line, 0, 0, 0, nullptr);
    if (!url->pass)
        ask("PASS", file_globals.from_address ? file_globals.from_address : "anonymous");
    else if (!send_decoded("PASS", url->pass, "Invalid password ..."))
        return false;
    const int severity = is_success(code) ? STREAM_NOTIFY_SEVERITY_INFO : STREAM_NOTIFY_SEVERITY_ERR;
    qel_stream_notification_notify(context, STREAM_NOTIFY_AUTH_RESULT, severity, line, code, 0, 0, nullptr);
    return is_success(code);
}

session::session(qel_stream_wrapper* wrapper, const char* address, int options, qel_stream_context* context)
    : wrapper(wrapper)
    , options(options)
    , context(context)
    , url(parse(address))
{
    if (!url || !url->path || !url->scheme || !url->host) return;
    char* target;
    const size_t length = vorn_spprintf(&target, 0, "tcp://%s:%d", url->host->val, url->port ? url->port : 21);
    control = _qel_stream_xport_create(target, length, QEL_OPEN_REPORT_ERRORS, STREAM_XPORT_CONNECT, nullptr, nullptr, context, nullptr, nullptr);
    error = control ? 0 : errno;
    _efree(target);
    if (!control) return;
    qel_stream_notification_notify(context, STREAM_NOTIFY_CONNECT, STREAM_NOTIFY_SEVERITY_INFO, nullptr, 0, 0, 0, nullptr);
    if (log_in()) return;
    error = EACCES;
    _qel_stream_free(control, QEL_STREAM_FREE_CLOSE);
    control = nullptr;
    if (code < 400) *line = 0; // that was no refusal
}

// --- Data connections

/// "229 Entering Extended Passive Mode (|||PORT|)"
uint16_t port_of_epsv(const char* line)
{
    const char* at = strlen(line) > 4 ? line + 4 : "";
    for (int bars = 0; bars < 3; bars++) {
        at = strchr(at, '|');
        if (!at) return 0;
        at++;
    }
    return uint16_t(atoi(at));
}

/// "227 Entering Passive Mode (A,B,C,D,HIGH,LOW)"
uint16_t port_of_pasv(const char* line)
{
    int high, low;
    const char* at = strlen(line) > 4 ? line + 4 + strcspn(line + 4, "0123456789") : "";
    return sscanf(at, "%*3d,%*3d,%*3d,%*3d,%3d,%3d", &high, &low) == 2 ? uint16_t(high * 256 + low) : 0;
}

/// Asks the server to wait for a connection. False when it does not want to.
bool enter_passive_mode(session& s)
{
    s.data_port = s.ask("EPSV") == 229 ? port_of_epsv(s.line) : s.ask("PASV") == 227 ? port_of_pasv(s.line) : 0;
    if (!s.data_port) return false;
    *s.line = 0;
    return true;
}

/// To the port that the server named, at the address where it is: another one would be an order to connect to somebody else. Then comes the
/// command that wants the connection: a server that refuses it closes the port at once.
qel_stream* session::connect_data(const char* command)
{
    vorn_string *server = nullptr, *reason = nullptr;
    if (qel_stream_xport_get_name(control, 1, &server, nullptr, nullptr) != 0) return nullptr;
    char* place;
    vorn_spprintf(&place, 0, "%.*s:%d", int(strrchr(server->val, ':') - server->val), server->val, data_port);
    vorn_string_release(server);
    timeval timeout = { file_globals.default_socket_timeout, 0 };
    qel_stream* data = streams::connect_for(url->host, place, &timeout, context, &reason, &error);
    _efree(place);
    if (reason) {
        qel_stream_wrapper_log_error(wrapper, options, "Failed to set up data channel: %s", reason->val);
        vorn_string_release(reason);
    }
    if (data && (ask(command, path()) == 150 || code == 125)) {
        if (!protects_data || encrypt(data)) return data;
        *line = 0;
    }
    if (data) _qel_stream_free(data, QEL_STREAM_FREE_CLOSE);
    return nullptr;
}

void session::log_failure()
{
    if (control) qel_stream_notification_notify(context, STREAM_NOTIFY_FAILURE, STREAM_NOTIFY_SEVERITY_ERR, line, code, 0, 0, nullptr);
    if (*line) qel_stream_wrapper_log_error(wrapper, options, "FTP server reports %s", line);
}

qval* ftp_option(qel_stream_context* context, const char* name)
{
    qval* value = context ? qel_stream_context_get_option(context, "ftp", name) : nullptr;
    return value ? qval_deref(value) : nullptr;
}

// --- Files

enum class transfer { none, read, write, append };

transfer transfer_of(const char* mode)
{
    if (strpbrk(mode, "r+")) return transfer::read;
    return strchr(mode, 'a') ? transfer::append : strchr(mode, 'w') ? transfer::write : transfer::none;
}

/// Whether the file can be read or written; notes its size. An existing file is deleted if the context allows to overwrite it.
bool check_file(session& s, transfer kind, size_t* size)
{
    const bool exists = is_success(s.ask("SIZE", s.path()));
    if (kind == transfer::read) {
        if (!exists) {
            s.error = ENOENT;
            return false;
        }
        const char* number = strchr(s.line, ' ');
        *size = number ? strtoull(number + 1, nullptr, 10) : 0;
        qel_stream_notification_notify(s.context, STREAM_NOTIFY_FILE_SIZE_IS, STREAM_NOTIFY_SEVERITY_INFO, s.line, s.code, 0, *size, nullptr);
    } else if (kind == transfer::write && exists) {
        qval* overwrite = ftp_option(s.context, "overwrite");
        if (overwrite && qval_get_long(overwrite)) return is_success(s.ask("DELE", s.path()));
        qel_stream_wrapper_log_error(s.wrapper, s.options, "Remote file already exists and overwrite context option not specified");
        s.error = EEXIST;
        return false;
    }
    return true;
}

/// Takes what is skipped from `left`.
bool skip_what_is_there(session& s, size_t* left)
{
    qval* option = ftp_option(s.context, "resume_pos");
    const int64_t position = option ? qval_get_long(option) : 0;
    if (position <= 0) return true;
    char digits[24];
    ap_qel_snprintf(digits, sizeof digits, "%ld", position);
    if (wants_more(s.ask("REST", digits))) {
        *left -= std::min(*left, size_t(position));
        return true;
    }
    qel_stream_wrapper_log_error(s.wrapper, s.options, "Unable to resume from offset %ld", position);
    return false;
}

qel_stream* start_transfer(session& s, transfer kind)
{
    size_t size = 0;
    if (!is_success(s.ask("TYPE I")) || !check_file(s, kind, &size) || !enter_passive_mode(s)) return nullptr;
    size_t left = size;
    if (kind == transfer::read && !skip_what_is_there(s, &left)) return nullptr;
    *s.line = 0;
    qel_stream* data = s.connect_data(kind == transfer::read ? "RETR" : kind == transfer::write ? "STOR" : "APPE");
    if (!data) return nullptr;
    streams::start_progress(data, size);
    if (kind == transfer::read) streams::expect_end(data, streams::content_end::connection, left); // it can have grown
    return data;
}

qel_stream* open_file(
    qel_stream_wrapper* wrapper, const char* path, const char* mode, int options, vorn_string** opened_path, qel_stream_context* context)
{
    const transfer kind = transfer_of(mode);
    const char* refusal = kind == transfer::read && strpbrk(mode, "wa+") ? "FTP does not support simultaneous read/write connections"
        : kind == transfer::none                                         ? "Unknown file open mode"
                                                                         : nullptr;
    if (!refusal && ftp_option(context, "proxy")) {
        if (kind == transfer::read) return qel_stream_http_open(wrapper, path, mode, options, opened_path, context);
        refusal = "FTP proxy may only be used in read mode";
    }
    if (refusal) {
        qel_stream_wrapper_log_error(wrapper, options, "%s", refusal);
        return nullptr;
    }
    session s(wrapper, path, options, context);
    qel_stream* data = s.control ? start_transfer(s, kind) : nullptr;
    if (!data) {
        s.log_failure();
        return nullptr;
    }
    qel_strlcpy(data->mode, mode, sizeof data->mode);
    data->wrapperthis = s.control;
    s.control = nullptr;
    return data;
}

/// The server's word on a transfer that has ended. False after a warning when not all has arrived.
bool is_confirmed(qel_stream* control)
{
    char line[512];
    const int code = read_reply_of(control, line);
    if (code == 226 || code == 250) return true;
    qel_error_docref(nullptr, E_WARNING, "FTP server error %d:%s", code, line);
    return false;
}

int close_file(qel_stream_wrapper*, qel_stream* stream)
{
    auto* control = static_cast<qel_stream*>(stream->wrapperthis);
    if (!control) return 0;
    stream->wrapperthis = nullptr;
    const bool is_download = !strpbrk(stream->mode, "wa+"), is_read_to_end = stream->eof; // or to where the server has given up, and says why
    const bool is_complete = (is_download && !is_read_to_end) || is_confirmed(control);
    (void)_qel_stream_write(control, "QUIT\r\n", 6);
    _qel_stream_free(control, QEL_STREAM_FREE_CLOSE);
    return is_complete ? 0 : -1;
}

int stat_stream(qel_stream_wrapper*, qel_stream*, qel_stream_statbuf*) { return -1; }

// --- Folders

struct directory {
    qel_stream* names; // one on each line
    qel_stream* control;
};

ssize_t read_directory(qel_stream* stream, char* buffer, size_t count)
{
    const auto* d = static_cast<directory*>(stream->abstract);
    if (count != sizeof(qel_stream_dirent)) return -1;
    size_t length = 0;
    while (!length) {
        if (!_qel_stream_get_line(d->names, buffer, count, &length)) {
            stream->eof = 1;
            return qel_stream_read_failed(d->names) ? -1 : 0;
        }
        while (length && strchr("\r\n\t ", buffer[length - 1])) length--;
    }
    const string_ref name(qel_basename(buffer, length, nullptr, 0));
    return streams::fill_entry(buffer, name->val);
}

int close_directory(qel_stream* stream, int)
{
    auto* d = static_cast<directory*>(stream->abstract);
    const bool is_read_to_end = d->names->eof;
    _qel_stream_free_enclosed(d->names, QEL_STREAM_FREE_CLOSE); // first, and at the request's end, too: some servers wait for it
    if (is_read_to_end) is_confirmed(d->control);
    _qel_stream_free(d->control, QEL_STREAM_FREE_CLOSE);
    _efree(d);
    return 0;
}

constexpr qel_stream_ops directory_operations = { .read = read_directory, .close = close_directory, .label = "ftpdir" };

qel_stream* open_directory(qel_stream_wrapper* wrapper, const char* path, const char* mode, int options, vorn_string**, qel_stream_context* context)
{
    session s(wrapper, path, options, context);
    qel_stream* names = nullptr;
    if (s.control && is_success(s.ask("TYPE A")) && enter_passive_mode(s)) {
        names = s.connect_data("NLST");
        if (!names && s.code >= 400) s.error = ENOENT;
    }
    if (!names) {
        s.log_failure();
        return nullptr;
    }
    auto* d = static_cast<directory*>(_emalloc(sizeof(directory)));
    *d = { names, s.control };
    s.control = nullptr;
    return _qel_stream_alloc(&directory_operations, d, nullptr, mode);
}

// --- Names

/// "213 YYYYMMDDhhmmss"; -1 for anything else.
time_t time_of_reply(const char* line)
{
    tm t = {};
    const char* digits = strlen(line) > 4 ? line + 4 + strcspn(line + 4, "0123456789") : "";
    if (sscanf(digits, "%4d%2d%2d%2d%2d%2d", &t.tm_year, &t.tm_mon, &t.tm_mday, &t.tm_hour, &t.tm_min, &t.tm_sec) != 6) return -1;
    t.tm_year -= 1900;
    t.tm_mon--;
    return timegm(&t);
}

int stat_path(qel_stream_wrapper* wrapper, const char* path, int, qel_stream_statbuf* buffer, qel_stream_context* context)
{
    session s(wrapper, path, 0, context);
    if (!buffer || !s.control) return -1;
    *buffer = {};
    const bool is_directory = is_success(s.ask("CWD", s.path()));
    buffer->st_mode = is_directory ? S_IFDIR | 0755 : S_IFREG | 0644;
    if (!is_success(s.ask("TYPE I"))) return -1;
    if (is_success(s.ask("SIZE", s.path())))
        buffer->st_size = atoll(s.line + 4);
    else if (!is_directory)
        return -1;
    buffer->st_mtime = s.ask("MDTM", s.path()) == 213 ? time_of_reply(s.line) : -1;
    buffer->st_atime = buffer->st_ctime = -1;
    buffer->st_nlink = 1;
    buffer->st_rdev = dev_t(-1);
    buffer->st_blksize = 4096;
    buffer->st_blocks = (buffer->st_size + 4095) / 4096;
    return 0;
}

template <typename... Arguments> void warn(int options, const char* format, Arguments... arguments)
{
    if (options & QEL_OPEN_REPORT_ERRORS) qel_error_docref(nullptr, E_WARNING, format, arguments...);
}

/// False after a warning when there is no conversation about the path.
bool is_ready(const session& s, const char* address, int options)
{
    if (s.control) return true;
    if (*s.line) return warn(options, "FTP server reports %s", s.line), false;
    char* shown = qel_strip_url_passwd(_estrdup(address));
    warn(options, s.url && !s.url->path ? "Invalid path provided in %s" : "Unable to connect to %s", shown);
    _efree(shown);
    return false;
}

int delete_file(qel_stream_wrapper* wrapper, const char* path, int options, qel_stream_context* context)
{
    session s(wrapper, path, 0, context);
    if (!is_ready(s, path, options)) return 0;
    if (is_success(s.ask("DELE", s.path()))) return 1;
    warn(options, "Error Deleting file: %s", s.line);
    return 0;
}

int remove_directory(qel_stream_wrapper* wrapper, const char* path, int options, qel_stream_context* context)
{
    session s(wrapper, path, 0, context);
    if (!is_ready(s, path, options)) return 0;
    if (is_success(s.ask("RMD", s.path()))) return 1;
    warn(options, "%s", s.line);
    return 0;
}

/// The length of the longest part of the path that is a folder already.
size_t existing_part(session& s, char* path)
{
    for (size_t length = strlen(path); length > 0; length--) {
        if (path[length - 1] != '/') continue;
        path[length - 1] = 0;
        const bool exists = is_success(s.ask("CWD", *path ? path : "/"));
        path[length - 1] = '/';
        if (exists) return length;
    }
    return 0;
}

int make_directory(qel_stream_wrapper* wrapper, const char* address, int, int options, qel_stream_context* context)
{
    session s(wrapper, address, 0, context);
    if (!is_ready(s, address, options)) return 0;
    char* path = _estrdup(s.path());
    const bool recursive = options & QEL_STREAM_MKDIR_RECURSIVE;
    size_t length = recursive ? existing_part(s, path) : strlen(path);
    bool done;
    do {
        if (recursive) length += strcspn(path + length, "/");
        const char separator = path[length];
        path[length] = 0;
        done = is_success(s.ask("MKD", path));
        path[length] = separator;
        length += strspn(path + length, "/");
    } while (done && path[length]);
    _efree(path);
    if (!done) warn(options, "%s", s.line);
    return done;
}

bool same_server(const qel_url* a, const qel_url* b)
{
    if (!a || !b || !a->scheme || !b->scheme || !a->host || !b->host || !a->path || !b->path) return false;
    const bool same_port = a->port == b->port || !a->port || !b->port || a->port + b->port == 21;
    return same_port && vorn_string_equals(a->scheme, b->scheme) && vorn_string_equals(a->host, b->host);
}

int rename_file(qel_stream_wrapper* wrapper, const char* from, const char* to, int options, qel_stream_context* context)
{
    qel_url *source = parse(from), *target = parse(to);
    int done = 0;
    if (same_server(source, target)) {
        session s(wrapper, from, 0, context);
        const bool ready = is_ready(s, source->host->val, options);
        done = ready && wants_more(s.ask("RNFR", s.path())) && is_success(s.ask("RNTO", target->path->val));
        if (ready && !done) warn(options, "Error Renaming file: %s", s.line);
    }
    for (qel_url* url : { source, target })
        if (url) qel_url_free(url);
    return done;
}

constexpr qel_stream_wrapper_ops operations = {
    .stream_opener = open_file,
    .stream_closer = close_file,
    .stream_stat = stat_stream,
    .url_stat = stat_path,
    .dir_opener = open_directory,
    .label = "ftp",
    .unlink = delete_file,
    .rename = rename_file,
    .stream_mkdir = make_directory,
    .stream_rmdir = remove_directory,
};

} // namespace

qel_stream_wrapper qel_stream_ftp_wrapper = { .wops = &operations, .is_url = 1 };
