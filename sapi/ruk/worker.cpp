/* A worker's life: one request after the other, until the pool's limit is reached or accepting ends.

   The request goes to a page of the worker's own (ping, status), to an error text, or to the script. */
#include <errno.h>
#include <string.h>
#include <unistd.h>

#include "Vorn/api/print.h"
#include "Vorn/base/errors.h"
#include "Vorn/language/ini.h"
#include "Vorn/language/source.h"
#include "main/globals.h"
#include "main/lifecycle.h"
#include "main/output.h"
#include "main/paths.h"
#include "main/request_variables.h"
#include "sapi/ruk/worker.h"

namespace {

void refuse(int status, const char* text)
{
    sapi_globals.headers.http_response_code = status;
    qel_output_write(text, strlen(text));
}

/// Scripts may hand work to a pool, but what holds for it is up to the web server. These parameters would take them out of their pool's limits.
void drop_settings_of_scripts(fastcgi_request* request)
{
    if (!get_parameter(request, "QEL_VALUE") && !get_parameter(request, "QEL_ADMIN_VALUE") && !get_parameter(request, "REQUEST_BODY_FILE")) return;
    const int peer = fastcgi_peer_process(request);
    if (!peer || !ruk_comes_from_worker(peer)) return;
    set_parameter(request, "QEL_VALUE", nullptr);
    set_parameter(request, "QEL_ADMIN_VALUE", nullptr);
    set_parameter(request, "REQUEST_BODY_FILE", nullptr);
    ruk_request_refused_settings();
}

/// Settings that the web server sends with the request, one a line.
void apply_settings(const char* settings, int mode)
{
    if (!settings) return;
    char* lines;
    vorn_spprintf(&lines, 0, "%s\n", settings);
    vorn_parse_ini_string(lines, true, VORN_INI_SCANNER_NORMAL, fastcgi_ini_parser, &mode);
    _efree(lines);
}

void log_unknown_script()
{
    fastcgi_request* request = current_request();
    const char* path = get_parameter(request, "SCRIPT_FILENAME");
    if (!path) path = get_parameter(request, "ORIG_SCRIPT_FILENAME"); // nothing has been found there
    if (!path) path = get_parameter(request, "PATH_TRANSLATED");
    ruk_error_log(RUK_DEBUG, "Primary script unknown: %s", path ? path : "the web server has sent no SCRIPT_FILENAME");
}

/// `path` is a copy: opening a script can drop the request's own.
void run_script(const char* path)
{
    vorn_file_handle handle;
    if (qel_fopen_primary_script(&handle) == 0) {
        ruk_request_executing();
        qel_execute_script(&handle);
        return;
    }
    const int error = errno;
    ruk_error_log(RUK_ERROR, "Unable to open primary script: %s (%s)", path, strerror(error));
    if (error == EACCES)
        refuse(403, "Access denied.\n");
    else
        refuse(404, "No input file specified.\n");
}

/// Can end early, by a long jump: the client may go away at any time.
void answer()
{
    if (!sapi_globals.request.request_method || ruk_status_handle_request()) return;
    const char* path = sapi_globals.request.path_translated;
    if (!path) {
        log_unknown_script();
        refuse(404, "File not found.\n");
    } else if (ruk_qel_limit_extensions(path))
        refuse(403, "Access denied.\n");
    else {
        char* copy = _estrdup(path);
        run_script(copy);
        _efree(copy);
    }
}

void drop_path()
{
    if (sapi_globals.request.path_translated) _efree(sapi_globals.request.path_translated);
    sapi_globals.request.path_translated = nullptr;
}

void end_request()
{
    const char* header = ruk_cgi_globals.error_header;
    if (core_globals.last_error_type & VORN_FATAL_ERRORS && header && *header && !sapi_globals.headers_sent) {
        sapi_header_line line = { header, strlen(header), 0 };
        sapi_header_op(SAPI_HEADER_REPLACE, &line);
    }
    ruk_request_end();
    if (sapi_globals.headers_sent) ruk_log_write(nullptr); // else send_headers() does
    if (body_file_fd >= 0) close(body_file_fd);
    body_file_fd = -2;
    drop_path();
    qel_request_shutdown(nullptr);
    ruk_stdio_mark_end_of_request();
    ruk_request_over();
}

int serve(fastcgi_request* request, int max_requests)
{
    const bool only_reports = ruk_scoreboard_current()->shared; // whoever can connect may ask for the status, but has nothing else to say here
    for (int count = 1; fastcgi_accept(request) >= 0; count++) {
        sapi_globals.server_context = request;
        body_file_fd = -1;
        executor_globals.exit_status = 0; // of the last request
        ruk_request_params_fixup(request);
        if (only_reports) {
            drop_path(); // and with it the settings of its folder
            set_parameter(request, "REQUEST_BODY_FILE", nullptr);
        } else {
            drop_settings_of_scripts(request);
            apply_settings(get_parameter(request, "QEL_VALUE"), RUK_SETTING_USER);
            apply_settings(get_parameter(request, "QEL_ADMIN_VALUE"), RUK_SETTING_SYSTEM);
        }
        ruk_request_info();
        const bool is_ready = qel_request_startup() == 0; // else its input took too much memory, which the client has been told
        if (count == max_requests) fastcgi_stop_accepting();
        if (is_ready) guarded(answer);
        end_request();
    }
    return 0;
}

} // namespace

int ruk_serve(int listening_socket, int max_requests)
{
    ruk_parent_flag = false;
    ruk_msg_set_external_logger(ruk_log_to_fastcgi);
    ruk_import_process_environment = qel_import_environment_variables;
    qel_import_environment_variables = ruk_import_request_params;
    fastcgi_request* request = fastcgi_request_new(listening_socket, ruk_request_accepting, ruk_request_reading_headers, ruk_request_finished);
    int status = 70;
    guarded([&] { status = serve(request, max_requests); });
    ruk_msg_set_external_logger(nullptr);
    sapi_globals.server_context = nullptr;
    fastcgi_request_free(request);
    fastcgi_layer_shutdown();
    return status;
}
