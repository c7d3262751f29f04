/* The development web server: qel -S host:port [-t folder] [router].

   One thread looks after all connections, and while a script runs, the others wait. A connection brings one request and is closed after its
   answer. What no script writes, and what one has left over, is sent as the socket takes it. */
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
#include <string>
#include <string_view>
#include <vector>

#include "Vorn/api/engine.h"
#include "Vorn/api/paths.h"
#include "Vorn/api/print.h"
#include "Vorn/api/signals.h"
#include "Vorn/base/errors.h"
#include "main/format.h"
#include "main/globals.h"
#include "main/network.h"
#include "main/options.h"
#include "main/services.h"
#include "sapi/cli/cli.h"
#include "sapi/cli/web_server.h"
#include "sapi/http_texts.h"

using namespace web;

server_state web::server;

namespace {

volatile sig_atomic_t running;

/// The state that scripts have no part in.
struct {
    int listener = -1;
    bool accepts = true; // off for a round when there are no descriptors left
    std::vector<client*> clients;
    std::vector<pid_t> workers; // that this process has started
    size_t worker_count = 0;
    int log_level = 3;
} own;

// --- The log

void write_log(const char* message)
{
    const time_t now = time(nullptr);
    tm local;
    char stamp[32];
    if (!localtime_r(&now, &local) || !asctime_r(&local, stamp)) return;
    stamp[strcspn(stamp, "\n")] = 0;
    if (own.worker_count > 1)
        fprintf(stderr, "[%ld] [%s] %s\n", long(getpid()), stamp, message);
    else
        fprintf(stderr, "[%s] %s\n", stamp, message);
}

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
    if (got > 0 && c->take(buffer, size_t(got))) {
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
    const int socket = accept4(own.listener, reinterpret_cast<sockaddr*>(&address), &length, SOCK_NONBLOCK | SOCK_CLOEXEC);
    if (socket < 0) {
        if (errno == EAGAIN || errno == EINTR || errno == ECONNABORTED) return;
        cli_server_logf(2, "Failed to accept a client (reason: %s)", strerror(errno));
        own.accepts = false;
        return;
    }
    auto* c = new client(socket);
    vorn_string* peer;
    qel_network_populate_name_from_sockaddr(reinterpret_cast<sockaddr*>(&address), length, &peer, nullptr, nullptr);
    c->peer.assign(peer->val, peer->len);
    vorn_string_release(peer);
    own.clients.push_back(c);
    cli_server_logf(3, "%s Accepted", c->peer.c_str());
    read_request(c); // it is often there already
}

void serve()
{
    std::vector<pollfd> watched;
    while (running) {
        watched.assign(1, { own.accepts ? own.listener : -1, POLLIN, 0 });
        for (const client* c : own.clients) watched.push_back({ c->socket, short(c->has_request ? POLLOUT : POLLIN), 0 });
        const int ready = poll(watched.data(), watched.size(), 1000);
        own.accepts = true;
        if (ready < 0 && errno != EINTR) {
            cli_server_logf(2, "%s", strerror(errno));
            return;
        }
        if (ready <= 0) continue;
        for (size_t i = 1; i < watched.size() && running; i++)
            if (client* c = own.clients[i - 1]; watched[i].revents) (c->has_request ? send_rest : read_request)(c);
        if (watched[0].revents) {
            // An idle worker may take it: this one could get a long script, for which those would wait whose answers are on their way.
            if (own.worker_count > 1 && !std::ranges::all_of(own.clients, &client::is_closed))
                for (int i = 0; i < 30 && poll(watched.data(), 1, 0) > 0; i++) usleep(100);
            accept_client();
        }
        std::erase_if(own.clients, [](client* c) {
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

/// Like a script that is included, it may lie in the include path. What a name with a scheme leads to shows when it is opened.
bool read_router(const char* name)
{
    server.router = name;
    if (struct stat status; stat(name, &status) == 0 && S_ISDIR(status.st_mode)) {
        fprintf(stderr, "%s is a directory. To serve it, write -t before it.\n", name);
        return false;
    }
    if (strchr(name, ':')) return true;
    vorn_string* path = vorn_resolve_path(name, server.router.size());
    if (path)
        vorn_string_release(path);
    else
        fprintf(stderr, "Router script %s does not exist.\n", name);
    return path != nullptr;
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
    own.listener = socket;
    return 0;
}

bool start_listening()
{
    sockaddr** addresses;
    vorn_string* text = nullptr;
    qel_network_getaddresses(server.host.c_str(), SOCK_STREAM, &addresses, &text);
    int error = 0;
    for (sockaddr** address = addresses; address && *address && own.listener < 0; address++) {
        error = listen_at(*address);
        if (error == EADDRINUSE || error == EINVAL) break;
    }
    qel_network_freeaddresses(addresses);
    if (own.listener < 0)
        cli_server_logf(2, "Failed to listen on %s:%d (reason: %s)", server.host.c_str(), server.port,
            text        ? text->val
                : error ? strerror(error)
                        : "?");
    if (text) vorn_string_release(text);
    return own.listener >= 0;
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
    // Browsers connect ahead. Such a connection belongs to no worker yet, which might have a long script when the request comes.
    const int seconds = 60;
    setsockopt(own.listener, IPPROTO_TCP, TCP_DEFER_ACCEPT, &seconds, sizeof seconds);
    const pid_t parent = getpid();
    own.worker_count = size_t(count);
    for (long long i = 0; i < count; i++) {
        const pid_t worker = fork();
        if (worker < 0) {
            own.worker_count = size_t(i + 1);
            return;
        }
        if (worker == 0) {
            own.workers.clear();
            prctl(PR_SET_PDEATHSIG, SIGTERM);
            if (getppid() != parent) _exit(1);
            return;
        }
        own.workers.push_back(worker);
    }
}

/// The first signal lets the running script finish; the second one ends everything at once.
void stop(int signal_number)
{
    if (!running) {
        for (pid_t worker : own.workers)
            if (worker) kill(worker, SIGKILL);
        signal(signal_number, SIG_DFL);
        raise(signal_number);
    }
    running = false;
}

void clean_up()
{
    for (client* c : own.clients) {
        close_client(c);
        delete c;
    }
    own.clients.clear();
    close(own.listener);
    close(server.start_folder);
    for (pid_t worker : own.workers) kill(worker, SIGTERM);
    for (pid_t& worker : own.workers) {
        while (waitpid(worker, nullptr, 0) < 0 && errno == EINTR) { }
        worker = 0;
    }
}

} // namespace

void cli_server_logf(int level, const char* format, ...)
{
    if (level > own.log_level) return;
    char short_message[512];
    va_list arguments, again;
    va_start(arguments, format);
    va_copy(again, arguments);
    const int length = vsnprintf(short_message, sizeof short_message, format, arguments);
    std::string long_message;
    if (length >= int(sizeof short_message)) {
        long_message.resize(size_t(length));
        vsnprintf(long_message.data(), size_t(length) + 1, format, again);
    }
    va_end(again);
    va_end(arguments);
    write_log(long_message.empty() ? short_message : long_message.c_str());
}

void web::append_status_line(client* c, int status)
{
    if (!status) status = 200;
    char line[128];
    c->out.append(
        line, size_t(snprintf(line, sizeof line, "HTTP/%d.%d %d %s\r\n", c->parser.major, c->parser.minor, status, http_status_text(status))));
}

void web::append_common_headers(client* c)
{
    if (const vorn_string* host = c->header("host")) c->out.append("Host: ").append(host->val, host->len).append("\r\n");
    char date[40]; // not in the request's memory, which may be full: half of the headers would be sent
    c->out.append("Date: ").append(http_date(time(nullptr), date)).append("\r\nConnection: close\r\n");
}

void web::log_request(const client* c, int status, const char* text)
{
    if (own.log_level < 3) return;
    const bool has_error = core_globals.last_error_type & VORN_FATAL_ERRORS;
    // Not in the request's memory, which the script may have used up.
    std::string line = c->peer + " [" + std::to_string(status) + "]: " + qel_http_method_name(c->parser.method) + " " + c->uri;
    if (text) line.append(" - ").append(text);
    if (has_error) {
        line.append(" - ").append(core_globals.last_error_message->val, core_globals.last_error_message->len);
        line.append(" in ").append(core_globals.last_error_file).append(" on line ").append(std::to_string(core_globals.last_error_lineno));
    }

    static const bool on_terminal = isatty(STDOUT_FILENO);
    if (status == 200 && has_error) status = 500;
    const int color = status >= 500 ? 1 : status >= 400 ? 3 : status >= 200 ? 2 : 0;
    if (settings.color && on_terminal && color) line = "\33[3" + std::to_string(color) + "m" + line + "\33[0m";
    write_log(line.c_str());
}

int cli_server_run(int count, char** words)
{
    const char *address = "", *folder = nullptr;
    qel_option_scan scan = { .argc = count, .argv = words, .options = cli_options };
    for (int option; (option = qel_getopt(&scan)) != -1;) {
        if (option == 'S') address = scan.value;
        if (option == 't') folder = scan.value;
        if (option == 'q' && own.log_level > 1) own.log_level--;
    }
    if (!read_document_root(folder)) return 1;
    if (scan.index < count && !read_router(words[scan.index])) return 1;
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
    vorn_uv.html_errors = 1;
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
