/* The front end of a worker, and the module "cgi-fcgi" with its settings and functions.

   Until the master runs, output goes to standard output: that is for "-i" and its like. In a worker everything goes to the web server:
   output as it is, headers as lines with a "Status:" in front, log messages beside them. */
#include <errno.h>
#include <fcntl.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <strings.h>
#include <unistd.h>

#include "Vorn/api/function.h"
#include "Vorn/api/ini.h"
#include "Vorn/api/paths.h"
#include "Vorn/api/print.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/owned.h"
#include "main/config_files.h"
#include "main/errors.h"
#include "main/globals.h"
#include "main/lifecycle.h"
#include "main/output.h"
#include "main/request_variables.h"
#include "main/services.h"
#include "sapi/http_texts.h"
#include "sapi/ruk/worker.h"

ruk_cgi_globals_record ruk_cgi_globals;
bool ruk_master_started;
bool ruk_parent_flag = true;
int body_file_fd = -2;
void (*ruk_import_process_environment)(qval* array);

namespace {

// --- Output

int start(sapi_module_record* record) { return qel_module_startup(record, &cgi_fcgi_module_entry, 1) == -1 ? -1 : 0; }

size_t write_output(const char* bytes, size_t length)
{
    if (ruk_master_started && !current_request()) return length; // messages outside of requests are for the log alone
    for (size_t written = 0; written < length;) {
        const int count = int(std::min<size_t>(length - written, 1 << 30));
        const ptrdiff_t result = ruk_master_started ? fastcgi_write(current_request(), FASTCGI_STDOUT, bytes + written, count)
                                                    : write(STDOUT_FILENO, bytes + written, size_t(count));
        if (result <= 0) {
            qel_handle_aborted_connection();
            return written;
        }
        written += size_t(result);
    }
    return length;
}

void flush_output(void* server_context)
{
    const bool done = !ruk_master_started ? fflush(stdout) != EOF
                                          : ruk_parent_flag || !server_context || fastcgi_flush(static_cast<fastcgi_request*>(server_context), false);
    if (!done) qel_handle_aborted_connection();
}

void send_line(const char* text, size_t length)
{
    qel_output_write_unbuffered(text, length);
    qel_output_write_unbuffered("\r\n", 2);
}

bool is_status(const sapi_header& header) { return header.header_len > 7 && strncasecmp(header.header, VORN_LITERAL("Status:")) == 0; }

bool has_status(const sapi_header_list* headers)
{
    for (vorn_llist_element* element = headers->headers.head; element; element = element->next)
        if (is_status(*reinterpret_cast<const sapi_header*>(element->data))) return true;
    return false;
}

/// What the response is, when that is not plain success. False when a header of the script tells it.
bool send_status(const sapi_header_list* headers, int& code)
{
    char line[1024];
    const char* text = headers->http_status_line;
    const char* space = text ? strchr(text, ' ') : nullptr;
    int length;
    if (ruk_cgi_globals.rfc2616_headers && text) {
        length = snprintf(line, sizeof line, "%s", text);
        if (space) code = atoi(space + 1);
    } else if (space && space - text >= 5 && strncasecmp(text, VORN_LITERAL("HTTP/")) == 0) {
        length = snprintf(line, sizeof line, "Status:%s", space);
        code = atoi(space + 1);
    } else if (has_status(headers))
        return false;
    else if (const char* phrase = http_status_text(code, nullptr))
        length = snprintf(line, sizeof line, "Status: %d %s", code, phrase);
    else
        length = snprintf(line, sizeof line, "Status: %d", code);
    send_line(line, std::min(size_t(length), sizeof line - 1));
    return true;
}

int send_headers(sapi_header_list* headers)
{
    if (sapi_globals.request.no_headers) return SAPI_HEADER_SENT_SUCCESSFULLY;
    if (body_file_fd == -2) ruk_log_write(nullptr); // when the script ended, status and headers could still change
    int code = sapi_globals.headers.http_response_code;
    bool has_sent_status = (ruk_cgi_globals.nph || code != 200) && send_status(headers, code);
    for (vorn_llist_element* element = headers->headers.head; element; element = element->next) {
        const sapi_header& header = *reinterpret_cast<const sapi_header*>(element->data);
        if (!header.header_len) continue;
        if (is_status(header)) {
            if (has_sent_status) continue;
            has_sent_status = true;
        } else if (code == 304 && header.header_len > 13 && strncasecmp(header.header, VORN_LITERAL("Content-Type:")) == 0)
            continue;
        send_line(header.header, header.header_len);
    }
    qel_output_write_unbuffered("\r\n", 2);
    return SAPI_HEADER_SENT_SUCCESSFULLY;
}

// --- The request

char* get_environment(const char* name, size_t length)
{
    return ruk_master_started ? fastcgi_param_get(current_request(), name, length) : getenv(name);
}

char* read_cookies() { return current_request() ? get_parameter(current_request(), "HTTP_COOKIE") : nullptr; }

/// A visitor who leaves in the middle of an upload takes the web server's connection along.
bool is_cut(const fastcgi_request* request, ptrdiff_t last_result) { return last_result < 0 || (body_file_fd < 0 && !request->body_ended); }

/// Clients need not tell how long a body is: then it ends with its stream. Authorizers get none.
bool has_known_length()
{
    const char* length = get_parameter(current_request(), "CONTENT_LENGTH");
    return (length && *length && *length != '-') || !strcmp(get_parameter(current_request(), "FCGI_ROLE"), "AUTHORIZER");
}

size_t read_body(char* buffer, size_t count)
{
    if (sapi_globals.request.content_length || has_known_length()) {
        const int64_t left = sapi_globals.request.content_length - sapi_globals.read_post_bytes;
        count = left > 0 ? std::min(count, size_t(left)) : 0;
    }
    size_t done = 0;
    while (done < count) {
        if (body_file_fd == -1)
            if (const char* path = get_parameter(current_request(), "REQUEST_BODY_FILE"); path && *path) {
                body_file_fd = open(path, O_RDONLY | O_CLOEXEC);
                if (body_file_fd < 0) {
                    qel_error_docref(nullptr, E_WARNING, "REQUEST_BODY_FILE: open('%s') failed: %s (%d)", path, strerror(errno), errno);
                    return 0;
                }
            }
        const ptrdiff_t result = body_file_fd >= 0 ? read(body_file_fd, buffer + done, count - done)
                                                   : fastcgi_read_stdin(current_request(), buffer + done, count - done);
        if (result > 0) {
            done += size_t(result);
            continue;
        }
        if (is_cut(current_request(), result)) sapi_discard_post_data("The request's body has not come to its end");
        break;
    }
    return done;
}

void register_parameter(const char* name, unsigned, const char* value, unsigned, void* array)
{
    auto* target = static_cast<qval*>(array);
    const qval& environment = core_globals.http_globals[QEL_TRACK_ENV];
    const bool is_environment = environment.type == QVAL_TYPE_ARRAY && environment.arr == target->arr;
    register_request_variable(is_environment ? SAPI_SOURCE_ENV : SAPI_SOURCE_SERVER, name, value, strlen(value), target);
}

void register_server_variables(qval* array)
{
    qel_import_environment_variables(array);
    const char* uri = sapi_globals.request.request_uri;
    const char* info = ruk_cgi_globals.fix_pathinfo ? get_environment(VORN_LITERAL("PATH_INFO")) : nullptr;
    char* self;
    const size_t length = vorn_spprintf(&self, 0, "%s%s", uri ? uri : "", info ? info : "");
    register_request_variable(SAPI_SOURCE_SERVER, "QEL_SELF", self, length, array);
    _efree(self);
}

// --- Settings of the script's folder

/// What the user ini files of a folder and those above it say, until it is time to look again.
struct ruk_user_ini_entry {
    time_t expires;
    vorn_array settings;
};

void free_user_ini_entry(qval* cell)
{
    auto* entry = static_cast<ruk_user_ini_entry*>(cell->ptr);
    vorn_hash_destroy(&entry->settings);
    free(entry);
}

/// From the document root down to the folder itself; of a folder outside of the root, its own file alone.
void read_user_ini_files(vorn_array* settings, const char* folder, size_t length, const char* root, size_t root_length)
{
    const char* file = core_globals.user_ini_filename;
    if (strncmp(folder, root, std::min(length, root_length)) != 0) {
        qel_parse_user_ini_file(folder, file, settings);
        return;
    }
    if (length <= root_length) return;
    char path[VORN_MAX_PATH];
    if (length >= sizeof path) return;
    memcpy(path, folder, length + 1);
    for (char* slash = path + root_length; (slash = strchr(slash, '/')); *slash++ = '/') {
        *slash = 0;
        qel_parse_user_ini_file(path, file, settings);
    }
}

void apply_user_settings(const char* folder, size_t length)
{
    const char* root = get_parameter(current_request(), "DOCUMENT_ROOT");
    if (!root) return;
    size_t root_length = strlen(root);
    if (root_length && root[root_length - 1] == '/') root_length--;

    vorn_array* cache = &ruk_cgi_globals.user_ini_cache;
    auto* entry = static_cast<ruk_user_ini_entry*>(vorn_hash_str_find_ptr(cache, folder, length));
    if (!entry) {
        entry = static_cast<ruk_user_ini_entry*>(__vorn_calloc(1, sizeof(ruk_user_ini_entry)));
        _vorn_hash_init(&entry->settings, 8, config_qval_dtor, true);
        qval cell;
        qval_set_ptr(&cell, entry);
        vorn_hash_str_update(cache, folder, length, &cell);
    }
    timeval now; // which nobody sets back
    ruk_clock_get(&now);
    if (now.tv_sec > entry->expires) {
        vorn_hash_clean(&entry->settings);
        char real_path[VORN_MAX_PATH];
        if (*folder != '/') {
            if (!tsrm_realpath(folder, real_path)) return;
            folder = real_path;
            length = strlen(real_path);
        }
        read_user_ini_files(&entry->settings, folder, length, root, root_length);
        entry->expires = now.tv_sec + core_globals.user_ini_cache_ttl;
    }
    qel_ini_activate_config(&entry->settings, VORN_INI_PERDIR, VORN_INI_STAGE_PERDIR_FILE);
}

int activate()
{
    const char* script = sapi_globals.request.path_translated;
    if (!script) return -1;
    if (qel_ini_has_per_host_config())
        if (const char* host = get_parameter(current_request(), "SERVER_NAME")) {
            const size_t length = strlen(host);
            char* lower = vorn_str_tolower_dup(host, length);
            qel_ini_activate_per_host_config(lower, length);
            _efree(lower);
        }
    const bool has_user_files = core_globals.user_ini_filename && *core_globals.user_ini_filename;
    if (!has_user_files && !qel_ini_has_per_dir_config()) return 0;

    size_t length = strlen(script);
    char* folder = _estrndup(script, length + 1); // with room for a slash
    length = vorn_dirname(folder, length);
    if (!length || folder[length - 1] != '/') folder[length++] = '/';
    folder[length] = 0;
    qel_ini_activate_per_dir_config(folder, length);
    if (has_user_files) apply_user_settings(folder, length);
    _efree(folder);
    return 0;
}

int deactivate()
{
    if (sapi_globals.sapi_started && !ruk_parent_flag && current_request() && !fastcgi_finish(current_request(), false))
        qel_handle_aborted_connection();
    return 0;
}

void log_message(const char* message, int) { ruk_msg_prefixed(__func__, __LINE__, RUK_NOTICE, "QEL message: ", message); }

// --- The module

bool finish_request()
{
    fastcgi_request* request = current_request();
    if (!request || request->ended || fastcgi_is_closed(request)) return false;
    sapi_receive_post_data(sapi_globals.post_max_size > 0 ? sapi_globals.post_max_size : INT64_MAX); // the script may read it afterwards
    qel_output_end_all();
    qel_header();
    fastcgi_end(request);
    fastcgi_close(request, false, false);
    return true;
}

vorn_array* request_headers()
{
    qval headers;
    qval_set_new_array(&headers, 0);
    if (current_request()) fastcgi_params_each(current_request(), sapi_add_request_header, &headers);
    return headers.arr;
}

void get_status(qval* return_value)
{
    if (ruk_status_export_to_qval(return_value) != 0) qval_set_bool(return_value, false);
}

constexpr vorn_function_entry functions[] = {
    fn<"fastcgi_finish_request(): bool", finish_request>,
    fn<"apache_request_headers(): array", request_headers>,
    fn<"getallheaders(): array", request_headers>,
    fn<"ruk_get_status(): array|false", get_status>,
    {},
};

const vorn_ini_entry_def directives[] = {
    VORN_INI_BOOLEAN("cgi.rfc2616_headers", "0", VORN_INI_ALL, rfc2616_headers, ruk_cgi_globals),
    VORN_INI_BOOLEAN("cgi.nph", "0", VORN_INI_ALL, nph, ruk_cgi_globals),
    VORN_INI_BOOLEAN("cgi.force_redirect", "1", VORN_INI_SYSTEM, force_redirect, ruk_cgi_globals),
    VORN_INI_FIELD("cgi.redirect_status_env", NULL, VORN_INI_SYSTEM, OnUpdateString, redirect_status_env, ruk_cgi_globals),
    VORN_INI_BOOLEAN("cgi.fix_pathinfo", "1", VORN_INI_SYSTEM, fix_pathinfo, ruk_cgi_globals),
    VORN_INI_BOOLEAN("cgi.discard_path", "0", VORN_INI_SYSTEM, discard_path, ruk_cgi_globals),
    VORN_INI_BOOLEAN("fastcgi.logging", "1", VORN_INI_SYSTEM, logging, ruk_cgi_globals),
    VORN_INI_FIELD("fastcgi.error_header", NULL, VORN_INI_SYSTEM, OnUpdateString, error_header, ruk_cgi_globals),
    VORN_INI_FIELD("ruk.config", NULL, VORN_INI_SYSTEM, OnUpdateString, configuration_path, ruk_cgi_globals),
    {},
};

int start_module(int, int module_number)
{
    ruk_cgi_globals = { .fix_pathinfo = 1, .force_redirect = 1, .logging = 1 };
    _vorn_hash_init(&ruk_cgi_globals.user_ini_cache, 8, free_user_ini_entry, true);
    return vorn_register_ini_entries(directives, module_number);
}

int stop_module(int, int module_number)
{
    vorn_hash_destroy(&ruk_cgi_globals.user_ini_cache);
    vorn_unregister_ini_entries(module_number);
    return 0;
}

void show_module(vorn_module_entry* module)
{
    qel_info_print_table_start();
    qel_info_print_table_row(2, "qel-ruk", "active");
    qel_info_print_table_end();
    display_ini_entries(module);
}

} // namespace

void ruk_import_request_params(qval* array)
{
    for (const int source : { QEL_TRACK_ENV, QEL_TRACK_SERVER }) {
        if (array == &core_globals.http_globals[QEL_TRACK_SERVER]) break; // filter_input() wants to see its variables one by one
        const qval& known = core_globals.http_globals[source];
        if (known.type != QVAL_TYPE_ARRAY || known.arr == array->arr || !vorn_array_count(known.arr)) continue;
        const array_ref old(array->arr);
        array->arr = vorn_array_dup(known.arr);
        return;
    }
    ruk_import_process_environment(array);
    if (current_request()) fastcgi_params_each(current_request(), register_parameter, array);
}

void ruk_log_to_fastcgi(int, const char* text, size_t length)
{
    if (!ruk_cgi_globals.logging || !current_request() || !length) return;
    if (fastcgi_write(current_request(), FASTCGI_STDERR, text, int(length)) < 0) qel_handle_aborted_connection();
}

vorn_module_entry cgi_fcgi_module_entry = {
    .size = sizeof(vorn_module_entry),
    .vorn_api = VORN_MODULE_API_NO,
    .name = "cgi-fcgi",
    .functions = functions,
    .module_startup_func = start_module,
    .module_shutdown_func = stop_module,
    .info_func = show_module,
    .version = QEL_VERSION,
    .build_id = VORN_MODULE_BUILD_ID,
};

sapi_module_record ruk_fcgi_sapi_record = {
    .name = "ruk-fcgi",
    .pretty_name = "RUK/FastCGI",
    .startup = start,
    .shutdown = qel_module_shutdown_wrapper,
    .activate = activate,
    .deactivate = deactivate,
    .write_unbuffered = write_output,
    .flush = flush_output,
    .getenv = get_environment,
    .report_error = vorn_error,
    .send_headers = send_headers,
    .read_post = read_body,
    .read_cookies = read_cookies,
    .register_server_variables = register_server_variables,
    .log_message = log_message,
};
