/* The web server's front end: running the router and scripts, what they learn about their request, and what becomes of their answer.

   Scripts write to the socket themselves, and wait until the client has taken it. */
#include <errno.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <stdio.h>
#include <string.h>
#include <unistd.h>

#include <algorithm>
#include <string_view>

#include "Vorn/api/builders.h"
#include "Vorn/api/engine.h"
#include "Vorn/api/ini.h"
#include "Vorn/base/operators.h"
#include "Vorn/base/owned.h"
#include "Vorn/language/source.h"
#include "main/globals.h"
#include "main/lifecycle.h"
#include "main/network.h"
#include "main/request_variables.h"
#include "main/services.h"
#include "sapi/cli/cli.h"
#include "sapi/cli/web_server.h"

using namespace web;

directive_values web::settings;

namespace {

constexpr size_t longest_held_answer = 0x100000;

/// The connection that the running request came from, or null.
client* current_client() { return static_cast<client*>(sapi_globals.server_context); }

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
    if (c && c->is_logged_with_headers) log_request(c, headers->http_response_code);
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
        const string_ref name(vorn_string_concat2(VORN_LITERAL("HTTP_"), header.key->val, header.key->len));
        for (char* letter = name->val + 5; *letter; letter++) *letter = *letter == '-' ? '_' : vorn_toupper_ascii(*letter);
        const std::string_view value(header.val.str->val, header.val.str->len);
        for (const char* plain : { "CONTENT_TYPE", "CONTENT_LENGTH" })
            if (strcmp(name->val + 5, plain) == 0) add_variable(array, plain, value);
        add_variable(array, name->val, value);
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

bool web::run_request(client* c, bool is_script)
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
        if (!wants_file && sapi_globals.headers_sent)
            log_request(c, sapi_globals.headers.http_response_code);
        else
            c->is_logged_with_headers = !wants_file; // until then the status can change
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
