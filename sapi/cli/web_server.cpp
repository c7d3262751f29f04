/* The development web server: qel -S host:port [-t folder] [router].

   One thread looks after all connections, and while a script runs, the others wait. A connection brings one request and is closed after its
   answer. Scripts write to the socket themselves; everything else, and what a script has left over, is sent as the socket takes it.

   A script can end by a long jump at any write, when its client has gone. So what belongs to a connection lies in its record, which goes
   only between two rounds of the loop. */
#include <errno.h>
#include <fcntl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/prctl.h>
#include <sys/sendfile.h>
#include <sys/wait.h>
#include <time.h>
#include <unistd.h>

#include <algorithm>
#include <iterator>
#include <string>
#include <string_view>
#include <vector>

#include "Vorn/api/builders.h"
#include "Vorn/api/engine.h"
#include "Vorn/api/ini.h"
#include "Vorn/api/paths.h"
#include "Vorn/api/print.h"
#include "Vorn/api/signals.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/operators.h"
#include "Vorn/language/source.h"
#include "main/errors.h"
#include "main/network.h"
#include "main/output.h"
#include "main/request_variables.h"
#include "main/services.h"
#include "main/url.h"
#include "sapi/cli/cli.h"
#include "sapi/cli/http_parser.h"
#include "sapi/http_texts.h"

namespace {

constexpr size_t longest_held_answer = 0x100000;

// --- Error pages

/// The parameters are the status text and the address asked for.
const char* error_page_format(int status)
{
    switch (status) {
    case 400: return "<h1>%s</h1><p>Your browser sent a request that this server could not understand.</p>";
    case 404: return "<h1>%s</h1><p>The requested resource <code class=\"url\">%s</code> was not found on this server.</p>";
    case 501: return "<h1>%s</h1><p>Request method not supported.</p>";
    default: return "<h1>%s</h1><p>The server is temporarily unavailable.</p>";
    }
}

constexpr char error_page_style[]
    = "<style>\n"
      "body { background-color: #fcfcfc; color: #333333; margin: 0; padding:0; }\n"
      "h1 { font-size: 1.5em; font-weight: normal; background-color: #7d90b5; color: #ffffff; margin: 0; padding: 0.6em 1em; }\n"
      "p { padding: 0 1.5em; }\n"
      "code.url { background-color: #eeeeee; padding: 0 0.2em; }\n"
      "</style>";

// --- State

/// What becomes of the answer that a script writes.
enum class answer : uint8_t {
    sent,
    held, // until it is known whether a file is to be served in its place
    dropped,
};

struct client {
    explicit client(int socket);
    ~client();
    client(const client&) = delete;
    client& operator=(const client&) = delete;

    const vorn_string* header(const char* name) const
    {
        const qval* value = vorn_hash_str_find(&headers, name, strlen(name));
        return value ? value->str : nullptr;
    }

    int socket;
    bool is_closed = false;
    std::string peer; // address and port

    qel_http_parser parser = {};
    bool has_request = false; // all of it
    const char* refusal = "Malformed HTTP request";
    std::string uri;
    std::string path; // decoded, without "." and ".."; once a file has been found, that file's
    std::string query;
    bool has_query = false;
    std::string file; // that the path stands for; "" for none
    std::string path_info; // what follows the file's name in the path
    char* body = nullptr; // from malloc(), which can say that there is no memory left
    size_t body_length = 0, body_room = 0, body_read = 0;
    vorn_array headers; // by their names in lower case
    vorn_array received_headers; // by their names as received
    std::string header_name, header_value; // being read
    bool has_header_value = false;

    std::string out; // waiting to be sent
    size_t out_sent = 0;
    answer what_scripts_write = answer::sent;
    int static_file = -1; // to be sent after that
    off_t file_offset = 0, file_size = 0;
};

volatile sig_atomic_t running;
struct {
    int listener = -1;
    bool accepts = true; // off for a round when there are no descriptors left
    std::string host;
    int port = 0;
    std::string document_root;
    std::string router;
    std::vector<client*> clients;
    int start_folder = -1;
    pid_t process = 0;
    std::vector<pid_t> workers; // that this process has started
    size_t worker_count = 0;
    int log_level = 3;
} server;

struct {
    uint8_t color;
} settings;

/// The connection that the running request came from, or null.
client* current_client() { return static_cast<client*>(sapi_globals.server_context); }

// --- The log

void write_log(const char* message)
{
    const time_t now = time(nullptr);
    tm local;
    char stamp[32];
    if (!localtime_r(&now, &local) || !asctime_r(&local, stamp)) return;
    stamp[strcspn(stamp, "\n")] = 0;
    if (server.worker_count > 1)
        fprintf(stderr, "[%ld] [%s] %s\n", long(getpid()), stamp, message);
    else
        fprintf(stderr, "[%s] %s\n", stamp, message);
}

void log_request(const client* c, int status, const char* text = nullptr)
{
    if (server.log_level < 3) return;
    const bool has_error = core_globals.last_error_type & VORN_FATAL_ERRORS;
    char *error = nullptr, *line;
    if (has_error)
        vorn_spprintf(
            &error, 0, " - %s in %s on line %d", core_globals.last_error_message->val, core_globals.last_error_file, core_globals.last_error_lineno);
    vorn_spprintf(&line, 0, "%s [%d]: %s %s%s%s%s", c->peer.c_str(), status, qel_http_method_name(c->parser.method), c->uri.c_str(),
        text ? " - " : "", text ? text : "", error ? error : "");
    if (error) _efree(error);

    static const bool on_terminal = isatty(STDOUT_FILENO);
    if (status == 200 && has_error) status = 500;
    const int color = status >= 500 ? 1 : status >= 400 ? 3 : status >= 200 ? 2 : 0;
    if (settings.color && on_terminal && color) {
        char* colored;
        vorn_spprintf(&colored, 0, "\33[3%dm%s\33[0m", color, line);
        _efree(line);
        line = colored;
    }
    write_log(line);
    _efree(line);
}

// --- Reading requests

client::client(int socket)
    : socket(socket)
{
    for (vorn_array* table : { &headers, &received_headers })
        _vorn_hash_init(
            table, 16, [](qval* value) { vorn_string_release(value->str); }, true);
    parser.data = this;
    qel_http_parser_init(&parser, QEL_HTTP_REQUEST);
}

client::~client()
{
    vorn_hash_destroy(&headers);
    vorn_hash_destroy(&received_headers);
    if (static_file >= 0) close(static_file);
    free(body);
}

client& client_of(qel_http_parser* parser) { return *static_cast<client*>(parser->data); }

template <std::string client::*Text> int append(qel_http_parser* parser, const char* bytes, size_t length)
{
    (client_of(parser).*Text).append(bytes, length);
    return 0;
}

void forget_header(client& c)
{
    c.header_name.clear();
    c.header_value.clear();
    c.has_header_value = false;
}

/// Not 0 when there is no memory for it.
int append_body(qel_http_parser* parser, const char* bytes, size_t length)
{
    client& c = client_of(parser);
    if (c.body_length + length > c.body_room) {
        const size_t room = c.body_room * 2 + length;
        auto* body = static_cast<char*>(realloc(c.body, room));
        if (!body) {
            c.refusal = "No memory for its body";
            return -1;
        }
        c.body = body;
        c.body_room = room;
    }
    memcpy(c.body + c.body_length, bytes, length);
    c.body_length += length;
    return 0;
}

/// The first header of a name wins. In the variables of scripts "_" and "." look like "-", which may be what others have checked.
void store_header(client& c)
{
    if (!c.has_header_value) return;
    if (c.header_name.find_first_of("_.") != std::string::npos) return forget_header(c);
    c.header_value.resize(c.header_value.find_last_not_of(" \t") + 1);
    qval value;
    qval_set_string(&value, vorn_string_init(c.header_value.data(), c.header_value.size(), true));
    if (vorn_hash_str_add(&c.received_headers, c.header_name.data(), c.header_name.size(), &value)) value.str->header.refcount++;
    vorn_str_tolower(c.header_name.data(), c.header_name.size());
    if (!vorn_hash_str_add(&c.headers, c.header_name.data(), c.header_name.size(), &value)) vorn_string_release(value.str);
    forget_header(c);
}

/// No ".", no "..", no double slashes; never above the start.
std::string normalised(const std::string& path)
{
    std::string result = path.starts_with('/') ? "/" : "";
    for (size_t start = 0, end; start < path.size(); start = end + 1) {
        end = std::min(path.find('/', start), path.size());
        const std::string_view segment = std::string_view(path).substr(start, end - start);
        if (segment == "..") {
            if (result.size() > 1) result.resize(result.rfind('/', result.size() - 2) + 1);
        } else if (!segment.empty() && segment != ".") {
            result += segment;
            if (end < path.size()) result += '/';
        }
    }
    return result;
}

/// Finds the file that the path stands for: itself, a folder's index file, or the nearest one above it, which gets the rest of the path.
void find_file(client& c)
{
    if (c.path.find('\0') != std::string::npos) { // no file has such a name
        c.file = server.document_root + c.path;
        return;
    }
    const std::string whole = server.document_root + (c.path.starts_with('/') ? "" : "/") + c.path;
    const bool looks_static = c.path.find('.', 1) != std::string::npos;
    std::string found = whole;
    struct stat status = {};
    while (stat(found.empty() ? "/" : found.c_str(), &status) != 0 && found.size() > server.document_root.size()) found.resize(found.rfind('/'));
    c.path_info = whole.substr(found.size());
    if (S_ISDIR(status.st_mode)) {
        if (looks_static && !c.path_info.empty()) return c.path_info.clear();
        if (!found.ends_with('/')) found += '/';
        const size_t folder_length = found.size();
        for (const char* name : { "index.qel", "index.html" }) {
            found.replace(folder_length, std::string::npos, name);
            if (stat(found.c_str(), &status) == 0 && S_ISREG(status.st_mode)) break;
        }
    }
    if (!S_ISREG(status.st_mode)) return c.path_info.clear();
    c.path = found.substr(server.document_root.size());
    c.file = std::move(found);
}

int complete_request(qel_http_parser* parser)
{
    client& c = client_of(parser);
    c.path.resize(qel_raw_url_decode(c.path.data(), c.path.size()));
    c.path = normalised(c.path);
    find_file(c);
    c.has_request = true;
    return 0;
}

constexpr qel_http_callbacks callbacks = {
    .message_begin = [](qel_http_parser*) { return 0; },
    .path = append<&client::path>,
    .query_string = append<&client::query>,
    .url =
        [](qel_http_parser* parser, const char* bytes, size_t length) {
            client_of(parser).has_query |= memchr(bytes, '?', length) != nullptr;
            return append<&client::uri>(parser, bytes, length);
        },
    .fragment = [](qel_http_parser*, const char*, size_t) { return 0; },
    .header_field =
        [](qel_http_parser* parser, const char* bytes, size_t length) {
            store_header(client_of(parser));
            return append<&client::header_name>(parser, bytes, length);
        },
    .header_value =
        [](qel_http_parser* parser, const char* bytes, size_t length) {
            client_of(parser).has_header_value = true;
            return append<&client::header_value>(parser, bytes, length);
        },
    .headers_complete =
        [](qel_http_parser* parser) {
            client& c = client_of(parser);
            store_header(c);
            // Clients ask before they send a large body, and would wait a while for an answer.
            constexpr std::string_view go_on = "HTTP/1.1 100 Continue\r\n\r\n";
            const vorn_string* expected = c.header("expect");
            if (expected && vorn_string_equals_literal_ci(expected, "100-continue")) send(c.socket, go_on.data(), go_on.size(), MSG_NOSIGNAL);
            return 0;
        },
    .body = append_body,
    .message_complete = complete_request,
};

// --- Sending answers

void close_client(client* c)
{
    if (c->is_closed) return;
    cli_server_logf(3, "%s Closing", c->peer.c_str());
    char rest[4096]; // unread bytes would make the kernel take back what the client has not read yet
    for (int i = 0; i < 16 && recv(c->socket, rest, sizeof rest, MSG_DONTWAIT) > 0; i++) { }
    shutdown(c->socket, SHUT_RDWR);
    close(c->socket);
    c->is_closed = true;
}

void append_status_line(client* c, int status)
{
    if (!status) status = 200;
    char line[128];
    c->out.append(
        line, size_t(snprintf(line, sizeof line, "HTTP/%d.%d %d %s\r\n", c->parser.major, c->parser.minor, status, http_status_text(status))));
}

/// The headers of every answer.
void append_common_headers(client* c)
{
    if (const vorn_string* host = c->header("host")) c->out.append("Host: ").append(host->val, host->len).append("\r\n");
    constexpr char format[] = "D, d M Y H:i:s";
    vorn_string* date = qel_format_date(format, sizeof format - 1, time(nullptr), false);
    c->out.append("Date: ").append(date->val, date->len).append(" GMT\r\nConnection: close\r\n");
    vorn_string_release(date);
}

/// Sends what the socket takes; closes the connection when that was all.
void send_rest(client* c)
{
    constexpr size_t file_piece = 0x20000;
    const size_t left = c->out.size() - c->out_sent;
    ssize_t sent = 0;
    if (left) {
        sent = send(c->socket, c->out.data() + c->out_sent, left, MSG_NOSIGNAL | (c->static_file >= 0 ? MSG_MORE : 0));
        if (sent > 0) c->out_sent += size_t(sent);
    }
    if (c->out_sent == c->out.size() && c->file_offset < c->file_size) {
        sent = sendfile(c->socket, c->static_file, &c->file_offset, std::min(size_t(c->file_size - c->file_offset), file_piece));
        if (sent == 0) c->file_size = c->file_offset; // the file has become shorter
    }
    if (sent < 0 && (errno == EAGAIN || errno == EINTR)) return;
    if (sent < 0 || (c->out_sent == c->out.size() && c->file_offset == c->file_size)) close_client(c);
}

void append_error_page(client* c, int status)
{
    const auto* uri = reinterpret_cast<const unsigned char*>(c->uri.data());
    vorn_string* escaped = qel_escape_html_entities_ex(uri, c->uri.size(), 0, ENT_QUOTES, nullptr, false, true);
    char* page;
    const size_t length = vorn_spprintf_unchecked(&page, 0, error_page_format(status), http_status_text(status), escaped->val);
    vorn_string_release(escaped);
    const std::string title = std::to_string(status) + " " + http_status_text(status);
    const std::string start = "<!doctype html><html><head><title>" + title + "</title>" + error_page_style + "</head><body>";
    constexpr std::string_view end = "</body></html>";
    append_status_line(c, status);
    append_common_headers(c);
    c->out += "Content-Type: text/html; charset=UTF-8\r\nContent-Length: " + std::to_string(start.size() + length + end.size()) + "\r\n\r\n";
    if (c->parser.method != QEL_HTTP_HEAD) c->out.append(start).append(page, length).append(end);
    _efree(page);
}

void send_error_page(client* c, int status, const char* reason = "?")
{
    append_error_page(c, status);
    log_request(c, status, reason);
    send_rest(c);
}

std::string_view extension_of(const std::string& path)
{
    const size_t slash = path.rfind('/') + 1, dot = path.rfind('.');
    return dot == std::string::npos || dot < slash ? std::string_view() : std::string_view(path).substr(dot + 1);
}

void send_file(client* c)
{
    if (c->file.find('\0') != std::string::npos) return send_error_page(c, 400);
    c->static_file = open(c->file.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
    struct stat status;
    if (c->static_file < 0 || fstat(c->static_file, &status) != 0) return send_error_page(c, 404, strerror(errno));
    append_status_line(c, 200);
    append_common_headers(c);
    if (const char* type = http_mime_type(extension_of(c->path))) {
        c->out.append("Content-Type: ").append(type);
        c->out += strncmp(type, VORN_LITERAL("text/")) == 0 ? "; charset=UTF-8\r\n" : "\r\n";
    }
    c->out += "Content-Length: " + std::to_string(status.st_size) + "\r\n\r\n";
    if (c->parser.method != QEL_HTTP_HEAD) c->file_size = status.st_size;
    log_request(c, 200);
    send_rest(c);
}

// --- Answers of scripts

/// Waits until the client has taken everything. Leaves by a long jump when it has gone and the script does not want to go on alone.
size_t send_now(client* c, const char* bytes, size_t length)
{
    constexpr timeval patience = { 10, 0 };
    size_t done = 0;
    while (done < length) {
        const ssize_t sent = send(c->socket, bytes + done, length - done, MSG_MORE | MSG_NOSIGNAL);
        if (sent > 0)
            done += size_t(sent);
        else if (errno != EINTR && (errno != EAGAIN || network::time_limit(&patience).wait(c->socket, POLLOUT) <= 0)) {
            c->what_scripts_write = answer::dropped;
            c->out.clear();
            qel_handle_aborted_connection();
            break;
        }
    }
    return done;
}

void send_waiting(client* c)
{
    send_now(c, c->out.data(), c->out.size());
    c->out.clear();
}

size_t write_answer(const char* bytes, size_t length)
{
    client* c = current_client();
    if (!c) return 0;
    if (c->what_scripts_write == answer::dropped) return length;
    const bool is_held = c->what_scripts_write == answer::held;
    const size_t room = is_held ? longest_held_answer : 0x4000;
    if (c->out.empty() && !is_held) return send_now(c, bytes, length);
    if (c->out.size() + length <= room) {
        c->out.append(bytes, length); // the headers and the first bytes go together
        if (!is_held) send_waiting(c);
        return length;
    }
    c->what_scripts_write = answer::sent;
    send_waiting(c);
    return send_now(c, bytes, length);
}

void flush_answer(void*)
{
    client* c = current_client();
    if (!c || c->what_scripts_write == answer::dropped) return;
    sapi_send_headers();
    c->what_scripts_write = answer::sent;
    send_waiting(c);
    const int on = 1;
    setsockopt(c->socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on); // sends what waits for more
}

int send_headers(sapi_header_list* headers)
{
    client* c = current_client();
    if (!c || sapi_globals.request.no_headers || c->what_scripts_write == answer::dropped) return SAPI_HEADER_SENT_SUCCESSFULLY;
    if (headers->http_status_line)
        c->out.append(headers->http_status_line).append("\r\n");
    else
        append_status_line(c, headers->http_response_code);
    append_common_headers(c);
    for (vorn_llist_element* element = headers->headers.head; element; element = element->next) {
        const auto* header = reinterpret_cast<const sapi_header*>(element->data);
        c->out.append(header->header, header->header_len).append("\r\n");
    }
    c->out += "\r\n";
    return SAPI_HEADER_SENT_SUCCESSFULLY;
}

// --- What scripts learn about their request

size_t read_post(char* buffer, size_t count)
{
    client* c = current_client();
    if (!c) return 0;
    count = std::min(count, c->body_length - c->body_read);
    if (count) memcpy(buffer, c->body + c->body_read, count);
    c->body_read += count;
    return count;
}

char* read_cookies()
{
    const vorn_string* cookies = current_client() ? current_client()->header("cookie") : nullptr;
    return cookies ? const_cast<char*>(cookies->val) : nullptr;
}

void add_variable(qval* array, const char* name, std::string_view value)
{
    register_request_variable(SAPI_SOURCE_SERVER, name, value.data(), value.size(), array);
}

void add_header_variables(const client* c, qval* array)
{
    for (vorn_element header : elements(&c->headers)) {
        vorn_string* name = vorn_string_concat2(VORN_LITERAL("HTTP_"), header.key->val, header.key->len);
        for (char* letter = name->val + 5; *letter; letter++) *letter = *letter == '-' ? '_' : vorn_toupper_ascii(*letter);
        const std::string_view value(header.val.str->val, header.val.str->len);
        for (const char* plain : { "CONTENT_TYPE", "CONTENT_LENGTH" })
            if (strcmp(name->val + 5, plain) == 0) add_variable(array, plain, value);
        add_variable(array, name->val, value);
        vorn_string_release(name);
    }
}

void register_server_variables(qval* array)
{
    const client* c = current_client();
    if (!c) return;
    const std::string_view peer = c->peer;
    const size_t colon = peer.rfind(':');
    std::string_view address = peer.substr(0, colon);
    if (address.starts_with('[')) address = address.substr(1, address.size() - 2);
    char text[32];
    add_variable(array, "DOCUMENT_ROOT", server.document_root.empty() ? std::string_view("/") : server.document_root);
    add_variable(array, "REMOTE_ADDR", address);
    if (colon != peer.npos) add_variable(array, "REMOTE_PORT", peer.substr(colon + 1));
    add_variable(array, "SERVER_SOFTWARE", "QEL " QEL_VERSION " Development Server");
    snprintf(text, sizeof text, "HTTP/%d.%d", c->parser.major, c->parser.minor);
    add_variable(array, "SERVER_PROTOCOL", text);
    add_variable(array, "SERVER_NAME", server.host);
    snprintf(text, sizeof text, "%d", server.port);
    add_variable(array, "SERVER_PORT", text);
    add_variable(array, "REQUEST_URI", c->uri);
    add_variable(array, "REQUEST_METHOD", qel_http_method_name(c->parser.method));
    add_variable(array, "SCRIPT_NAME", c->path);
    const std::string& script = c->file.empty() ? server.router : c->file;
    add_variable(array, "SCRIPT_FILENAME", script);
    if (!c->path_info.empty()) add_variable(array, "PATH_INFO", c->path_info);
    vorn_string* self = vorn_string_concat2(c->path.data(), c->path.size(), c->path_info.data(), c->path_info.size());
    add_variable(array, "QEL_SELF", { self->val, self->len });
    vorn_string_release(self);
    if (c->has_query) add_variable(array, "QUERY_STRING", c->query);
    add_header_variables(c, array);
}

void log_message(const char* message, int) { cli_server_logf(3, "%s", message); }

// --- Running scripts

/// False only when the router returns exactly that: the request is to be served as if there were no router.
bool router_answers()
{
    vorn_file_handle handle;
    vorn_stream_init_filename(&handle, server.router.c_str());
    handle.primary_script = true;
    qval result;
    qval_set_undef(&result);
    const int options = sapi_globals.options;
    sapi_globals.options |= SAPI_OPTION_NO_CHDIR;
    qel_execute_simple_script(&handle, &result);
    sapi_globals.options = options;
    const bool is_false = result.type == QVAL_TYPE_FALSE;
    guarded([&] { qval_release(&result); });
    return !is_false;
}

void run_script(const client* c)
{
    vorn_file_handle handle;
    vorn_stream_init_filename(&handle, c->file.c_str());
    handle.primary_script = true;
    qel_execute_script(&handle);
    log_request(c, sapi_globals.headers.http_response_code);
}

void describe_request(client* c)
{
    const vorn_string *type = c->header("content-type"), *authorization = c->header("authorization");
    sapi_globals.server_context = c;
    sapi_globals.headers.http_response_code = 200;
    sapi_globals.request = {};
    sapi_request_record& request = sapi_globals.request;
    request.request_method = qel_http_method_name(c->parser.method);
    request.proto_num = c->parser.major * 100 + c->parser.minor;
    request.request_uri = c->uri.data();
    request.path_translated = c->file.empty() ? nullptr : c->file.data();
    request.query_string = c->has_query ? c->query.data() : nullptr;
    request.content_length = int64_t(c->body_length);
    request.content_type = type ? type->val : nullptr;
    qel_handle_auth_data(authorization ? authorization->val : nullptr);
}

/// What a script can change of the process and the runtime does not put back.
void restore_process()
{
    if (getpid() != server.process) _exit(executor_globals.exit_status); // a child that a script has forked
    alarm(0);
    if (fchdir(server.start_folder) != 0) { } // it may be gone
}

/// Runs the request through the router, if there is one, and the script. True when a file is to be sent.
bool run_request(client* c, bool is_script)
{
    bool wants_file = false;
    describe_request(c);
    if (qel_request_startup() == 0) {
        if (!server.router.empty()) {
            if (!is_script) c->what_scripts_write = answer::held;
            const bool is_answered = router_answers();
            is_script &= !is_answered;
            // Nothing can be done about an answer that is on its way already.
            wants_file = !is_answered && c->what_scripts_write == answer::held;
        }
        if (is_script) run_script(c);
    }
    if (wants_file) {
        c->what_scripts_write = answer::dropped;
        c->out.clear();
    }
    if (wants_file || sapi_globals.headers.http_response_code == 304) sapi_globals.headers.send_default_content_type = false;
    qel_request_shutdown(nullptr);
    sapi_globals.server_context = nullptr;
    sapi_globals.request = {};
    restore_process();
    return wants_file;
}

void answer_request(client* c)
{
    if (c->parser.method == QEL_HTTP_NOTIMPLEMENTED) return send_error_page(c, 501);
    const std::string_view extension = extension_of(c->path);
    const bool is_script = !c->file.empty() && c->file.find('\0') == std::string::npos && extension.size() == 3
        && strncasecmp(extension.data(), VORN_LITERAL("qel")) == 0;
    const bool runs = is_script || !server.router.empty();
    if (!runs || run_request(c, is_script))
        send_file(c);
    else
        send_rest(c);
}

// --- Connections

/// Something that is no request, or not all of one.
void refuse(client* c, const char* reason)
{
    cli_server_logf(2, "%s Invalid request (%s)", c->peer.c_str(), reason);
    c->has_request = true; // nothing more will be read
    c->parser.major = c->parser.minor = 1;
    append_error_page(c, 400);
    send_rest(c);
}

void read_request(client* c)
{
    static char buffer[0x10000];
    const ssize_t got = recv(c->socket, buffer, sizeof buffer, 0);
    if (got < 0 && (errno == EAGAIN || errno == EINTR)) return;
    if (got == 0 && !c->parser.before_first_byte) return refuse(c, "Unexpected EOF");
    if (got > 0 && qel_http_parser_execute(&c->parser, &callbacks, buffer, size_t(got)) == size_t(got)) {
        if (c->has_request) answer_request(c);
        return;
    }
    const bool is_encrypted = got > 0 && (buffer[0] == 0x16 || buffer[0] & 0x80);
    if (got > 0 && !is_encrypted) return refuse(c, c->refusal);
    if (got == 0)
        cli_server_logf(3, "%s Closed without sending a request; it was probably just an unused speculative preconnection", c->peer.c_str());
    else
        cli_server_logf(2, "%s Invalid request (%s)", c->peer.c_str(), is_encrypted ? "Unsupported SSL request" : strerror(errno));
    close_client(c);
}

void accept_client()
{
    sockaddr_storage address;
    socklen_t length = sizeof address;
    const int socket = accept4(server.listener, reinterpret_cast<sockaddr*>(&address), &length, SOCK_NONBLOCK | SOCK_CLOEXEC);
    if (socket < 0) {
        if (errno == EAGAIN || errno == EINTR || errno == ECONNABORTED) return;
        cli_server_logf(2, "Failed to accept a client (reason: %s)", strerror(errno));
        server.accepts = false;
        return;
    }
    auto* c = new client(socket);
    vorn_string* peer;
    qel_network_populate_name_from_sockaddr(reinterpret_cast<sockaddr*>(&address), length, &peer, nullptr, nullptr);
    c->peer.assign(peer->val, peer->len);
    vorn_string_release(peer);
    server.clients.push_back(c);
    cli_server_logf(3, "%s Accepted", c->peer.c_str());
    read_request(c); // it is often there already
}

void serve()
{
    std::vector<pollfd> watched;
    while (running) {
        watched.assign(1, { server.accepts ? server.listener : -1, POLLIN, 0 });
        for (const client* c : server.clients) watched.push_back({ c->socket, short(c->has_request ? POLLOUT : POLLIN), 0 });
        const int ready = poll(watched.data(), watched.size(), 1000);
        server.accepts = true;
        if (ready < 0 && errno != EINTR) {
            cli_server_logf(2, "%s", strerror(errno));
            return;
        }
        if (ready <= 0) continue;
        for (size_t i = 1; i < watched.size() && running; i++)
            if (client* c = server.clients[i - 1]; watched[i].revents) (c->has_request ? send_rest : read_request)(c);
        if (watched[0].revents) accept_client();
        std::erase_if(server.clients, [](client* c) {
            const bool is_closed = c->is_closed;
            if (is_closed) delete c;
            return is_closed;
        });
    }
}

// --- Start and end

bool read_document_root(const char* folder)
{
    char path[VORN_MAX_PATH];
    struct stat status;
    if (!folder) {
        server.document_root = getcwd(path, sizeof path) ? path : ".";
    } else if (stat(folder, &status) != 0) {
        fprintf(stderr, "Directory %s does not exist.\n", folder);
        return false;
    } else if (!S_ISDIR(status.st_mode)) {
        fprintf(stderr, "%s is not a directory.\n", folder);
        return false;
    } else
        server.document_root = tsrm_realpath(folder, path) ? path : folder;
    while (server.document_root.ends_with('/')) server.document_root.pop_back(); // paths begin with one
    return true;
}

/// "host:port" or "[IPv6 address]:port"
bool read_address(const std::string& address)
{
    const bool in_brackets = address.starts_with('[');
    const size_t end = address.find(in_brackets ? ']' : ':'), colon = end + in_brackets;
    if (end == std::string::npos || colon + 1 >= address.size() || address[colon] != ':') return false;
    char* rest;
    const long port = strtol(address.c_str() + colon + 1, &rest, 10);
    if (*rest || port < 0 || port > 65535) return false;
    server.host = address.substr(in_brackets, end - in_brackets);
    server.port = int(port);
    return true;
}

/// Binds and listens; an error number.
int listen_at(sockaddr* address)
{
    const bool is_ipv6 = address->sa_family == AF_INET6;
    in_port_t& port = is_ipv6 ? reinterpret_cast<sockaddr_in6*>(address)->sin6_port : reinterpret_cast<sockaddr_in*>(address)->sin_port;
    socklen_t length = is_ipv6 ? sizeof(sockaddr_in6) : sizeof(sockaddr_in);
    port = htons(uint16_t(server.port));
    const int socket = ::socket(address->sa_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0), on = 1;
    if (socket < 0) return errno;
    setsockopt(socket, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on); // for all connections
    if (bind(socket, address, length) != 0 || getsockname(socket, address, &length) != 0 || listen(socket, 128) != 0) {
        const int error = errno;
        close(socket);
        return error;
    }
    server.port = ntohs(port);
    server.listener = socket;
    return 0;
}

bool start_listening()
{
    sockaddr** addresses;
    vorn_string* text = nullptr;
    qel_network_getaddresses(server.host.c_str(), SOCK_STREAM, &addresses, &text);
    int error = 0;
    for (sockaddr** address = addresses; address && *address && server.listener < 0; address++) {
        error = listen_at(*address);
        if (error == EADDRINUSE || error == EINVAL) break;
    }
    qel_network_freeaddresses(addresses);
    if (server.listener < 0)
        cli_server_logf(2, "Failed to listen on %s:%d (reason: %s)", server.host.c_str(), server.port,
            text        ? text->val
                : error ? strerror(error)
                        : "?");
    if (text) vorn_string_release(text);
    return server.listener >= 0;
}

void start_workers()
{
    constexpr long long most_workers = 1024;
    const char* wanted = getenv("QEL_CLI_SERVER_WORKERS");
    if (!wanted) return;
    const long long count = std::min(strtoll(wanted, nullptr, 10), most_workers);
    if (count < 2) {
        fputs("number of workers must be larger than 1\n", stderr);
        return;
    }
    const pid_t parent = getpid();
    server.worker_count = size_t(count);
    for (long long i = 0; i < count; i++) {
        const pid_t worker = fork();
        if (worker < 0) {
            server.worker_count = size_t(i + 1);
            return;
        }
        if (worker == 0) {
            server.workers.clear();
            prctl(PR_SET_PDEATHSIG, SIGTERM);
            if (getppid() != parent) _exit(1);
            return;
        }
        server.workers.push_back(worker);
    }
}

/// The first signal lets the running script finish; the second one ends everything at once.
void stop(int signal_number)
{
    if (!running) {
        for (pid_t worker : server.workers)
            if (worker) kill(worker, SIGKILL);
        signal(signal_number, SIG_DFL);
        raise(signal_number);
    }
    running = false;
}

void clean_up()
{
    for (client* c : server.clients) {
        close_client(c);
        delete c;
    }
    server.clients.clear();
    close(server.listener);
    close(server.start_folder);
    for (pid_t worker : server.workers) kill(worker, SIGTERM);
    for (pid_t& worker : server.workers) {
        while (waitpid(worker, nullptr, 0) < 0 && errno == EINTR) { }
        worker = 0;
    }
}

// --- The module, which has nothing but a directive

const vorn_ini_entry_def directives[] = {
    VORN_INI_BOOLEAN("cli_server.color", "0", VORN_INI_ALL, color, settings),
    {},
};

vorn_module_entry cli_server_module_entry = {
    .size = sizeof(vorn_module_entry),
    .vorn_api = VORN_MODULE_API_NO,
    .name = "cli_server",
    .module_startup_func = [](int, int module_number) { return vorn_register_ini_entries(directives, module_number); },
    .module_shutdown_func =
        [](int, int module_number) {
            vorn_unregister_ini_entries(module_number);
            return 0;
        },
    .info_func = display_ini_entries,
    .version = QEL_VERSION,
    .build_id = VORN_MODULE_BUILD_ID,
};

} // namespace

void cli_server_logf(int level, const char* format, ...)
{
    if (level > server.log_level) return;
    char* message;
    va_list arguments;
    va_start(arguments, format);
    vorn_vspprintf(&message, 0, format, arguments);
    va_end(arguments);
    write_log(message);
    _efree(message);
}

vorn_array* cli_server_request_headers()
{
    vorn_array* result = vorn_new_array(0);
    if (const client* c = current_client())
        for (vorn_element header : elements(&c->received_headers)) {
            qval value;
            qval_set_bytes(&value, header.val.str->val, header.val.str->len);
            vorn_symtable_str_update(result, header.key->val, header.key->len, &value);
        }
    return result;
}

vorn_array* cli_server_response_headers()
{
    vorn_array* result = vorn_new_array(0);
    for (vorn_llist_element* element = sapi_globals.headers.headers.head; element; element = element->next) {
        const auto* header = reinterpret_cast<const sapi_header*>(element->data);
        const std::string_view line(header->header, header->header_len);
        const size_t colon = line.find(':');
        if (colon == line.npos) continue;
        const std::string_view name = line.substr(0, line.substr(0, colon).find_last_not_of(" \t") + 1);
        const std::string_view text = line.substr(std::min(line.find_first_not_of(" \t", colon + 1), line.size()));
        if (name.empty()) continue;
        qval value;
        qval_set_bytes(&value, text.data(), text.size());
        vorn_hash_str_update(result, name.data(), name.size(), &value);
    }
    return result;
}

sapi_module_record cli_server_module_record = {
    .name = "cli-server",
    .pretty_name = "Built-in HTTP server",
    .startup = [](sapi_module_record* record) { return qel_module_startup(record, &cli_server_module_entry, 1); },
    .shutdown = qel_module_shutdown_wrapper,
    .write_unbuffered = write_answer,
    .flush = flush_answer,
    .report_error = vorn_error,
    .send_headers = send_headers,
    .read_post = read_post,
    .read_cookies = read_cookies,
    .register_server_variables = register_server_variables,
    .log_message = log_message,
};

int cli_server_run(int count, char** words)
{
    char* value = nullptr;
    const char *address = "", *folder = nullptr;
    int next_word = 1, option;
    while ((option = qel_getopt(count, words, cli_options, &value, &next_word, 0, 2)) != -1) {
        if (option == 'S') address = value;
        if (option == 't') folder = value;
        if (option == 'q' && server.log_level > 1) server.log_level--;
    }
    if (next_word < count) server.router = words[next_word];
    if (!read_document_root(folder)) return 1;
    if (!read_address(address)) {
        fprintf(stderr, "Invalid address: %s\n", address);
        return 1;
    }
    if (!start_listening()) return 1;
    start_workers();

    server.process = getpid();
    server.start_folder = open(".", O_PATH | O_DIRECTORY | O_CLOEXEC);
    running = true;
    sapi_module.info_as_text = 0;
    const bool is_ipv6 = server.host.find(':') != std::string::npos;
    cli_server_logf(1, "QEL %s Development Server (http://%s%s%s:%d) started", QEL_VERSION, is_ipv6 ? "[" : "", server.host.c_str(),
        is_ipv6 ? "]" : "", server.port);
    signal(SIGINT, stop);
    signal(SIGTERM, stop);
    vorn_signal_save_global_handlers();
    serve();
    clean_up();
    return 0;
}
