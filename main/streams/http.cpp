/* The http:// and https:// wrapper: one request, its answer's headers, and the stream that stands at the beginning of the body.

   An exchange follows redirects by itself: each step is a connection of its own, and all of them add their status line and headers to one
   array, which scripts find as $http_response_header and in the stream's meta data. */
#include <math.h>
#include <string.h>
#include <strings.h>

#include <algorithm>
#include <optional>

#include "Vorn/api/classes.h"
#include "Vorn/api/print.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/operators.h"
#include "Vorn/base/owned.h"
#include "main/errors.h"
#include "main/format.h"
#include "main/services.h"
#include "main/streams/globals.h"
#include "main/streams/internal.h"
#include "main/url.h"

namespace {

constexpr size_t longest_head = 0x100000;
constexpr size_t longest_location = 8192;

struct request {
    qel_stream_wrapper* wrapper;
    int options;
    qel_stream_context* context;
    const char* mode;
    int redirects_left;
    bool asks_anew; // after a redirect: only for what is there, without the script's content
    vorn_array* headers; // of all answers so far; null until a request has been sent
    const qel_url* first_url; // which the script asked for

    const char* path;
    string_ref target = string_ref(); // that path, after a redirect
    qel_url* url;
    bool use_tls;
    bool use_proxy;
    bool full_path; // for the proxy

    bool is_redirected() const { return url != first_url; }
    bool wants_only_headers() const { return options & QEL_OPEN_ONLY_GET_HEADERS; }
};

struct answer {
    string_ref status_line = string_ref();
    int code;
    bool is_good;
    bool follows;
    string_ref location = string_ref();
    std::optional<uint64_t> length;
    bool is_chunked;
    qel_stream_filter* decoder; // of a chunked body
    size_t head; // bytes read so far
    bool is_cut; // the rest of it did not come in time, or has no end
};

// --- Options of the context

/// Null without a context or option. An ftp:// URL that a proxy fetches has the options of its own wrapper.
qval* option(const request& r, const char* name)
{
    qval* value = r.context ? qel_stream_context_get_option(r.context, r.wrapper->wops->label, name) : nullptr;
    return value ? qval_deref(value) : nullptr;
}

/// None when it is empty or no text. Notifiers and error handlers can set another one while it is in use.
string_ref text_option(const request& r, const char* name)
{
    const qval* value = option(r, name);
    return string_ref(value && value->type == QVAL_TYPE_STRING && value->str->len ? vorn_string_hold(value->str) : nullptr);
}

bool flag(const request& r, const char* name, bool otherwise)
{
    qval* value = option(r, name);
    return value ? qval_is_true(value) : otherwise;
}

timeval time_limit(const request& r)
{
    qval* value = option(r, "timeout");
    if (!value) return { file_globals.default_socket_timeout, 0 };
    const double seconds = qval_get_double(value);
    if (seconds < 0 || seconds > 1e9) return { -1, 0 };
    if (!(seconds > 0)) return { 0, 0 };
    return { time_t(seconds), suseconds_t((seconds - floor(seconds)) * 1000000) };
}

int default_port(const request& r) { return r.use_tls ? 443 : 80; }

// --- The script's own headers, lines in one string

bool begins_with(const char* line, const char* end, const char* start)
{
    return size_t(end - line) >= strlen(start) && strncasecmp(line, start, strlen(start)) == 0;
}

const char* next_line(const char* line, const char* end)
{
    const auto* feed = static_cast<const char*>(memchr(line, '\n', size_t(end - line)));
    return feed ? feed + 1 : end;
}

/// The line, or null. `name` ends with its colon.
const char* find_header(const vorn_string* headers, const char* name)
{
    const char* end = headers->val + headers->len;
    for (const char* line = headers->val; line < end; line = next_line(line, end))
        if (begins_with(line, end, name)) return line;
    return nullptr;
}

/// Takes out all lines of that name, with those that continue them. The string is the caller's alone.
void remove_header(vorn_string* headers, const char* name)
{
    char *kept = headers->val, *end = headers->val + headers->len;
    bool removes = false;
    for (char *line = headers->val, *next; line < end; line = next) {
        next = const_cast<char*>(next_line(line, end));
        if (*line != ' ' && *line != '\t') removes = begins_with(line, end, name);
        if (removes) continue;
        memmove(kept, line, size_t(next - line));
        kept += next - line;
    }
    while (kept > headers->val && (kept[-1] == '\r' || kept[-1] == '\n')) kept--;
    *kept = 0;
    headers->len = size_t(kept - headers->val);
}

bool same_origin(const qel_url* a, const qel_url* b)
{
    const auto port = [](const qel_url* url) { return url->port ? url->port : vorn_string_equals_literal_ci(url->scheme, "https") ? 443 : 80; };
    return vorn_string_equals_ci(a->scheme, b->scheme) && vorn_string_equals_ci(a->host, b->host) && port(a) == port(b);
}

/// What of the "header" option belongs to this request, trimmed.
vorn_string* own_headers(const request& r)
{
    smart_str lines = {};
    const qval* given = option(r, "header");
    if (given && given->type == QVAL_TYPE_STRING) smart_str_append(&lines, given->str);
    if (given && given->type == QVAL_TYPE_ARRAY)
        for (auto [h, key, element] : followed_elements(given->arr)) {
            if (qval_deref(element)->type != QVAL_TYPE_STRING) continue;
            const string_ref line(qel_trim(qval_deref(element)->str, nullptr, 0, 2)); // an empty line would end the head
            if (!line->len) continue;
            smart_str_append(&lines, line);
            smart_str_appends(&lines, "\r\n");
        }
    const string_ref all(smart_str_extract(&lines)), trimmed(qel_trim(all, nullptr, 0, 3));
    vorn_string* headers = vorn_string_init(trimmed->val, trimmed->len, false);
    if (r.asks_anew)
        for (const char* name : { "content-length:", "content-type:" }) remove_header(headers, name);
    if (!same_origin(r.first_url, r.url)) // these were meant for somebody else
        for (const char* name : { "host:", "authorization:", "cookie:" }) remove_header(headers, name);
    return headers;
}

// --- The request

void append_host(const request& r, smart_str* text)
{
    smart_str_append(text, r.url->host);
    if (r.url->port != default_port(r)) smart_str_append_printf(text, ":%d", r.url->port);
}

/// With its blanks encoded: one would end the address.
void append_part(std::string_view part, smart_str* text)
{
    for (const char character : part) {
        if (character == ' ')
            smart_str_appends(text, "%20");
        else
            smart_str_appendc(text, character);
    }
}

void append_path(const request& r, smart_str* text)
{
    append_part(r.url->path && r.url->path->len ? view(r.url->path) : "/", text);
    if (!r.url->query) return;
    smart_str_appendc(text, '?');
    append_part(view(r.url->query), text);
}

void append_request_line(const request& r, smart_str* text)
{
    const string_ref method = text_option(r, "method");
    const bool may_choose = !r.asks_anew || (method && vorn_string_equals_literal(method, "HEAD"));
    smart_str_appends(text, method && may_choose ? method.c_str() : "GET");
    smart_str_appendc(text, ' ');
    if (r.full_path) { // with user and password: it is the proxy that logs in
        char* path = qel_replace_controlchars(_estrdup(r.path)); // a line end would begin a header
        append_part(path, text);
        _efree(path);
    } else {
        if (flag(r, "request_fulluri", false)) {
            smart_str_append_printf(text, "%s://", r.url->scheme->val);
            append_host(r, text);
        }
        append_path(r, text);
    }
    qval* version = option(r, "protocol_version");
    smart_str_append_printf(text, " HTTP/%.1F\r\n", version ? qval_get_double(version) : 1.1);
}

/// For the user that the URL names.
void append_authorization(const qel_url* url, smart_str* text)
{
    smart_str pair = {};
    smart_str_append(&pair, url->user);
    smart_str_0(&pair);
    pair.s->len = qel_url_decode(pair.s->val, pair.s->len);
    smart_str_appendc(&pair, ':');
    if (const vorn_string* password = url->pass) {
        const size_t start = pair.s->len;
        smart_str_append(&pair, password);
        smart_str_0(&pair);
        pair.s->len = start + qel_url_decode(pair.s->val + start, pair.s->len - start);
    }
    const string_ref encoded(qel_base64_encode(reinterpret_cast<const unsigned char*>(pair.s->val), pair.s->len));
    smart_str_appends(text, "Authorization: Basic ");
    smart_str_append(text, encoded);
    smart_str_appends(text, "\r\n");
    smart_str_free(&pair);
}

void append_headers(const request& r, const vorn_string* own, smart_str* text)
{
    // A site that redirects within itself does not repeat the user.
    const qel_url* login = !r.url->user && same_origin(r.first_url, r.url) ? r.first_url : r.url;
    if (login->user && !find_header(own, "authorization:")) {
        append_authorization(login, text);
        qel_stream_notification_notify(r.context, STREAM_NOTIFY_AUTH_REQUIRED, STREAM_NOTIFY_SEVERITY_INFO, nullptr, 0, 0, 0, nullptr);
    }
    if (file_globals.from_address && !find_header(own, "from:")) smart_str_append_printf(text, "From: %s\r\n", file_globals.from_address);
    if (!find_header(own, "host:")) {
        smart_str_appends(text, "Host: ");
        append_host(r, text);
        smart_str_appends(text, "\r\n");
    }
    if (!find_header(own, "connection:")) smart_str_appends(text, "Connection: close\r\n");
    const qval* chosen = option(r, "user_agent");
    const char* agent = chosen && chosen->type == QVAL_TYPE_STRING ? chosen->str->val : file_globals.user_agent;
    if (agent && *agent && !find_header(own, "user-agent:")) smart_str_append_printf(text, "User-Agent: %s\r\n", agent);
}

void send_request(request& r, qel_stream* stream)
{
    smart_str text = {};
    const string_ref own(own_headers(r)), content = r.asks_anew ? string_ref() : text_option(r, "content");
    if (r.use_proxy && r.use_tls) remove_header(own, "proxy-authorization:"); // the proxy has had it
    append_request_line(r, &text);
    append_headers(r, own, &text);
    if (content && !find_header(own, "content-length:")) smart_str_append_printf(&text, "Content-Length: %zu\r\n", content->len);
    if (own->len) {
        smart_str_append(&text, own);
        smart_str_appends(&text, "\r\n");
    }
    if (content && !find_header(own, "content-type:")) {
        smart_str_appends(&text, "Content-Type: application/x-www-form-urlencoded\r\n");
        qel_error_docref(nullptr, E_NOTICE, "Content-type not specified assuming application/x-www-form-urlencoded");
    }
    smart_str_appends(&text, "\r\n");
    if (content) smart_str_append(&text, content);
    (void)_qel_stream_write(stream, text.s->val, text.s->len); // the answer tells: some servers refuse before they have read all
    smart_str_free(&text);
    if (!r.headers) r.headers = vorn_new_array(0);
}

// --- Connecting

int code_of(const char* status_line) { return strlen(status_line) > 9 ? atoi(status_line + 9) : 0; }

/// Asks the proxy for a way through, and starts the encryption behind it.
bool open_tunnel(const request& r, qel_stream* stream)
{
    smart_str text = {};
    smart_str_append_printf(&text, "CONNECT %s:%d HTTP/1.0\r\n", r.url->host->val, r.url->port);
    const string_ref own(own_headers(r));
    if (const char* line = find_header(own, "proxy-authorization:")) {
        smart_str_appendl(&text, line, strcspn(line, "\r\n"));
        smart_str_appends(&text, "\r\n");
    }
    smart_str_appends(&text, "\r\n");
    (void)_qel_stream_write(stream, text.s->val, text.s->len); // the answer tells
    smart_str_free(&text);

    char status[1024] = "", header[1024];
    for (char* line = status; _qel_stream_get_line(stream, line, sizeof status, nullptr) && !strchr("\r\n", *line); line = header) { }
    if (const int code = code_of(status); code >= 200 && code <= 299)
        return qel_stream_xport_crypto_setup(stream, streams::any_tls_client, nullptr) >= 0 && qel_stream_xport_crypto_enable(stream, 1) >= 0;
    status[strcspn(status, "\r\n")] = 0;
    if (*status) qel_stream_wrapper_log_error(r.wrapper, r.options, "Proxy reports %s", status);
    return false;
}

/// Null after logging the reason.
qel_stream* connect(request& r)
{
    const string_ref proxy = text_option(r, "proxy");
    r.use_proxy = proxy;
    if (!r.url->port) r.url->port = uint16_t(default_port(r));
    timeval timeout = time_limit(r);
    vorn_string* error = nullptr;
    qel_stream* stream;
    const char* place = proxy ? proxy->val + (strncmp(proxy->val, VORN_LITERAL("tcp://")) == 0 ? 6 : 0) : nullptr;
    if (place && r.use_tls && !strstr(place, "://")) {
        stream = streams::connect_for(r.url->host, place, &timeout, r.context, &error, nullptr);
    } else {
        const string_ref target(
            proxy ? vorn_string_hold(proxy) : vorn_strpprintf(0, "%s://%s:%d", r.use_tls ? "ssl" : "tcp", r.url->host->val, r.url->port));
        stream = _qel_stream_xport_create(target->val, target->len, r.options, STREAM_XPORT_CONNECT, nullptr, &timeout, r.context, &error, nullptr);
    }
    if (stream) _qel_stream_set_option(stream, QEL_STREAM_OPTION_READ_TIMEOUT, 0, &timeout);
    if (error) {
        qel_stream_wrapper_log_error(r.wrapper, r.options, "%s", error->val);
        vorn_string_release(error);
    }
    if (!stream || !r.use_proxy || !r.use_tls || open_tunnel(r, stream)) return stream;
    qel_stream_wrapper_log_error(r.wrapper, r.options, "Cannot connect to HTTPS server through proxy");
    _qel_stream_free(stream, QEL_STREAM_FREE_CLOSE);
    return nullptr;
}

// --- The answer

/// None at the end, and when the head is cut. What a server sends before it hangs up counts as a line.
string_ref read_line(qel_stream* stream, answer* a)
{
    string_ref line(a->head < longest_head && !_qel_stream_eof(stream) ? qel_stream_get_line_string(stream, longest_head - a->head) : nullptr);
    if (line) a->head += line->len;
    a->is_cut = !(line && line->val[line->len - 1] == '\n') && !_qel_stream_eof(stream);
    return a->is_cut ? string_ref() : std::move(line);
}

void cut(vorn_string* line, const char* characters)
{
    while (line->len && strchr(characters, line->val[line->len - 1])) line->len--;
    line->val[line->len] = 0;
}

void record(const request& r, vorn_string* line)
{
    qval text;
    qval_set_string(&text, line);
    vorn_hash_next_index_insert(r.headers, &text);
}

/// False when there is none.
bool read_status(const request& r, qel_stream* stream, answer* a)
{
    for (;;) {
        string_ref line = read_line(stream, a);
        if (!line && (a->is_cut || !a->status_line)) return false;
        if (!line) break; // a preliminary answer was all
        const bool is_status = !a->status_line || begins_with(line->val, line->val + line->len, "HTTP/1");
        if (!is_status) continue; // a header of a preliminary answer
        a->code = code_of(line->val);
        a->status_line = std::move(line);
        if (a->code < 100 || a->code > 199 || a->code == 101) break;
    }
    cut(a->status_line, "\n");
    cut(a->status_line, "\r");
    if (a->code >= 200 && a->code < 400)
        a->is_good = true;
    else
        qel_stream_notification_notify(r.context, a->code == 403 ? STREAM_NOTIFY_AUTH_RESULT : STREAM_NOTIFY_FAILURE, STREAM_NOTIFY_SEVERITY_ERR,
            a->status_line->val, a->code, 0, 0, nullptr);
    record(r, vorn_string_hold(a->status_line));
    return true;
}

void take_header(const request& r, qel_stream* stream, answer* a, string_ref line)
{
    const char *end = line->val + line->len, *value = strchr(line->val, ':');
    value = value ? value + 1 + strspn(value + 1, " \t") : end;
    if (begins_with(line->val, end, "Location:")) {
        const bool redirects = (a->code >= 300 && a->code <= 303) || a->code == 307 || a->code == 308;
        a->follows = flag(r, "follow_location", a->follows && redirects);
        a->location = string_ref(vorn_string_init(value, size_t(end - value), false));
    } else if (begins_with(line->val, end, "Content-Type:")) {
        qel_stream_notification_notify(r.context, STREAM_NOTIFY_MIME_TYPE_IS, STREAM_NOTIFY_SEVERITY_INFO, value, 0, 0, 0, nullptr);
    } else if (begins_with(line->val, end, "Content-Length:")) {
        const auto length = uint64_t(atoll(value));
        if (*value >= '0' && *value <= '9') a->length = length; // some say -1 when they don't know
        qel_stream_notification_notify(r.context, STREAM_NOTIFY_FILE_SIZE_IS, STREAM_NOTIFY_SEVERITY_INFO, line->val, 0, 0, length, nullptr);
    } else if (begins_with(line->val, end, "Transfer-Encoding:") && begins_with(value, end, "chunked")) {
        a->is_chunked = true;
        const bool decodes = !r.wants_only_headers() && !a->decoder && flag(r, "auto_decode", true);
        if (decodes) a->decoder = qel_stream_filter_create("dechunk", nullptr, stream->is_persistent);
        if (decodes && a->decoder) return;
    }
    record(r, line.give_away());
}

void read_headers(const request& r, qel_stream* stream, answer* a)
{
    string_ref header; // may go on in the next line
    while (string_ref line = read_line(stream, a)) {
        const char first = *line->val;
        const bool is_last = first == '\r' || first == '\n';
        cut(line, "\r\n");
        cut(line, " \t");
        if (header && (first == ' ' || first == '\t')) {
            const char* rest = line->val + strspn(line->val, " \t");
            header = string_ref(vorn_string_concat3(header->val, header->len, " ", 1, rest, size_t(line->val + line->len - rest)));
            continue;
        }
        if (header) take_header(r, stream, a, std::move(header));
        header = std::move(line);
        if (is_last) break;
    }
    if (header && header->len) take_header(r, stream, a, std::move(header)); // at the end of the head this is the empty line
}

// --- Redirects

bool is_absolute(const char* location)
{
    for (const char* scheme : { "http://", "https://", "ftp://", "ftps://" })
        if (strncasecmp(location, scheme, strlen(scheme)) == 0) return true;
    return false;
}

/// Where the location leads from the request's own address.
vorn_string* resolve(const request& r, const vorn_string* location)
{
    const char* given = location->val;
    smart_str target = {};
    if (!is_absolute(given)) smart_str_append_printf(&target, "%s:", r.url->scheme->val);
    if (!is_absolute(given) && strncmp(given, "//", 2) != 0) {
        smart_str_appends(&target, "//");
        append_host(r, &target);
        const size_t start = target.s->len;
        append_path(r, &target);
        const std::string_view own = view(target.s).substr(start);
        const size_t query = std::min(own.find('?'), own.size());
        target.s->len = start + (*given == '#' ? own.size() : *given == '?' ? query : *given == '/' ? 0 : own.rfind('/', query) + 1);
    }
    smart_str_append(&target, location);
    return smart_str_extract(&target);
}

/// Takes the steps "." and ".." out of a path that begins with a slash.
void remove_steps(vorn_string* path)
{
    char *kept = path->val, *const end = kept + path->len;
    for (char *part = kept, *next; part < end; part = next) {
        next = std::find(part + 1, end, '/');
        const std::string_view name(part + 1, size_t(next - part - 1));
        const bool is_step = name == "." || name == "..";
        if (name == "..")
            while (kept > path->val && *--kept != '/') { }
        if (!is_step)
            kept = std::copy(part, next, kept);
        else if (next == end)
            *kept++ = '/';
    }
    *kept = 0;
    path->len = size_t(kept - path->val);
}

bool is_clean(const vorn_string* part)
{
    if (!part) return true;
    char* decoded = _estrndup(part->val, part->len);
    const size_t length = qel_url_decode(decoded, part->len);
    bool clean = true;
    for (size_t i = 0; i < length; i++) clean &= static_cast<unsigned char>(decoded[i]) >= ' ' && decoded[i] != 0x7f;
    _efree(decoded);
    return clean;
}

/// Turns to where the answer leads. False after logging that this is no address.
bool redirect(request& r, const answer& a)
{
    string_ref target(resolve(r, a.location));
    qel_url* url = target->len <= longest_location ? qel_url_parse(target->val) : nullptr;
    if (!url || !url->host || !is_clean(url->user) || !is_clean(url->pass) || !is_clean(url->path)) {
        qel_stream_wrapper_log_error(r.wrapper, r.options, "Invalid redirect URL! %s", target->val);
        if (url) qel_url_free(url);
        return false;
    }
    if (url->path) remove_steps(url->path);
    if (r.is_redirected()) qel_url_free(r.url);
    r.url = url;
    r.target = std::move(target);
    r.path = r.target->val;
    if (a.code != 307 && a.code != 308) r.asks_anew = true; // those two want the same request
    r.redirects_left--;
    return true;
}

// --- One step

enum class outcome { failed, redirected, opened };

bool has_body(const request& r, const answer* a)
{
    const string_ref method = text_option(r, "method");
    return a->code != 204 && a->code != 304 && !(method && vorn_string_equals_literal(method, "HEAD"));
}

/// Makes a stream of the connection that stands behind the head.
void prepare_body(const request& r, qel_stream* stream, answer* a)
{
    using enum streams::content_end;
    const uint64_t announced = a->length.value_or(0);
    if (!has_body(r, a))
        streams::expect_end(stream, length, 0);
    else if (a->is_chunked)
        streams::expect_end(stream, a->decoder ? last_chunk : connection);
    else
        streams::expect_end(stream, a->length ? length : connection, announced);
    streams::start_progress(stream, announced);
    stream->position = 0;
    qel_strlcpy(stream->mode, r.mode, sizeof stream->mode);
    if (!a->decoder) return;
    _qel_stream_filter_append(&stream->readfilters, a->decoder);
    a->decoder = nullptr;
}

/// Sends the request and reads the answer's head.
outcome exchange(request& r, qel_stream* stream, answer* a)
{
    const bool takes_all = r.wants_only_headers() || flag(r, "ignore_errors", false);
    a->is_good = takes_all;
    a->follows = true;
    send_request(r, stream);
    const bool has_answered = read_status(r, stream, a);
    if (has_answered) read_headers(r, stream, a);
    if (!has_answered || a->is_cut) {
        const char* reason = streams::has_timed_out(stream) ? " The server has not answered in time"
            : stream->eof                                   ? " The connection has ended before the answer"
                                                            : "";
        qel_stream_wrapper_log_error(r.wrapper, r.options, "HTTP request failed!%s", reason);
        return outcome::failed;
    }
    const bool has_location = a->location && a->location->len;
    if ((a->is_good && !has_location) || !a->follows || (takes_all && r.redirects_left <= 1)) return outcome::opened;
    if (has_location) {
        qel_stream_notification_notify(r.context, STREAM_NOTIFY_REDIRECTED, STREAM_NOTIFY_SEVERITY_INFO, a->location->val, 0, 0, 0, nullptr);
        return outcome::redirected;
    }
    qel_stream_wrapper_log_error(r.wrapper, r.options, "HTTP request failed! %s", a->status_line->val);
    return outcome::failed;
}

/// The stream, ready for the body, in `result`.
outcome perform(request& r, qel_stream** result)
{
    qel_stream* stream = connect(r);
    if (!stream) return outcome::failed;
    constexpr uint32_t line_ends = QEL_STREAM_FLAG_DETECT_EOL | QEL_STREAM_FLAG_EOL_MAC;
    const uint32_t saved_flags = stream->flags & line_ends;
    stream->flags &= ~line_ends;
    int saved_chunk_size = 0;
    if (r.options & QEL_OPEN_WILL_CAST) saved_chunk_size = _qel_stream_set_option(stream, QEL_STREAM_OPTION_CHUNK_SIZE, 1, nullptr);
    qel_stream_notification_notify(r.context, STREAM_NOTIFY_CONNECT, STREAM_NOTIFY_SEVERITY_INFO, nullptr, 0, 0, 0, nullptr);
    if (qval* limit = r.is_redirected() ? nullptr : option(r, "max_redirects")) r.redirects_left = int(qval_get_long(limit));

    answer a = {};
    outcome done = exchange(r, stream, &a);
    if (done == outcome::opened) {
        if (r.options & QEL_OPEN_WILL_CAST) _qel_stream_set_option(stream, QEL_STREAM_OPTION_CHUNK_SIZE, saved_chunk_size, nullptr);
        stream->flags |= saved_flags;
        prepare_body(r, stream, &a);
        *result = stream;
    } else
        _qel_stream_free(stream, QEL_STREAM_FREE_CLOSE);
    if (done == outcome::redirected && !redirect(r, a)) done = outcome::failed;
    if (a.decoder) qel_stream_filter_free(a.decoder);
    return done;
}

qel_stream* open(request& r)
{
    qel_stream* stream = nullptr;
    for (outcome done = outcome::redirected; done == outcome::redirected;) {
        if (r.redirects_left < 1) {
            qel_stream_wrapper_log_error(r.wrapper, r.options, "Redirection limit reached, aborting");
            return nullptr;
        }
        const vorn_string* scheme = r.url->scheme;
        const bool is_http = scheme && (vorn_string_equals_literal_ci(scheme, "http") || vorn_string_equals_literal_ci(scheme, "https"));
        if (!is_http && !text_option(r, "proxy")) // which could fetch it for us
            return _qel_stream_open_wrapper_ex(r.path, r.mode, QEL_OPEN_REPORT_ERRORS, nullptr, r.context);
        r.full_path = !is_http;
        r.use_tls = is_http && scheme->len == 5;
        if (is_http && strpbrk(r.mode, "awx+")) {
            qel_stream_wrapper_log_error(r.wrapper, r.options, "HTTP wrapper does not support writeable connections");
            return nullptr;
        }
        done = perform(r, &stream);
    }
    return stream;
}

int stat_stream(qel_stream_wrapper*, qel_stream*, qel_stream_statbuf*) { return -1; }

constexpr qel_stream_wrapper_ops operations = {
    .stream_opener = qel_stream_http_open,
    .stream_stat = stat_stream,
    .label = "http",
};

} // namespace

qel_stream_wrapper qel_stream_http_wrapper = { .wops = &operations, .is_url = 1 };

qel_stream* qel_stream_http_open(
    qel_stream_wrapper* wrapper, const char* path, const char* mode, int options, vorn_string**, qel_stream_context* context)
{
    qel_url* url = qel_url_parse(path);
    if (!url) return nullptr;
    request r = {
        .wrapper = wrapper, .options = options, .context = context, .mode = mode, .redirects_left = 20, .first_url = url, .path = path, .url = url
    };
    qel_stream* stream = url->host ? open(r) : nullptr;
    if (r.is_redirected()) qel_url_free(r.url);
    qel_url_free(url);
    if (!r.headers) return stream;
    qval headers;
    qval_set_array(&headers, r.headers);
    if (stream && stream->wrapperdata.type == QVAL_TYPE_UNDEF) {
        qval_hold(&headers);
        stream->wrapperdata = headers;
    }
    if (vorn_set_local_var_str(VORN_LITERAL("http_response_header"), &headers, false) != 0) qval_release(&headers);
    return stream;
}
