/* What the files of the worker share: the front end that the runtime talks to, the settings of the module "cgi-fcgi", the current request. */
#pragma once

#include "main/sapi.h"
#include "sapi/ruk/fastcgi.h"
#include "sapi/ruk/ruk.h"

struct ruk_cgi_globals_record {
    uint8_t rfc2616_headers;
    uint8_t nph;
    uint8_t fix_pathinfo;
    uint8_t force_redirect;
    uint8_t discard_path;
    uint8_t logging;
    char* redirect_status_env;
    vorn_array user_ini_cache; // settings by folder, see server_interface.cpp
    char* error_header;
    char* configuration_path;
};
extern ruk_cgi_globals_record ruk_cgi_globals;
extern vorn_module_entry cgi_fcgi_module_entry;
extern sapi_module_record ruk_fcgi_sapi_record;

/// False: output goes to standard output, as in any program; true: to the web server.
extern bool ruk_master_started;
/// True until the process is a worker.
extern bool ruk_parent_flag;
/// The file that holds the request's body: -1 not opened, -2 once the script has ended.
extern int body_file_fd;

inline fastcgi_request* current_request() { return static_cast<fastcgi_request*>(sapi_globals.server_context); }

/// A parameter by its literal name; the hash is computed at compile time.
template <size_t Size> char* get_parameter(fastcgi_request* request, const char (&name)[Size])
{
    return fastcgi_param_get_hashed(request, name, Size - 1, fastcgi_param_hash(name, Size - 1));
}
template <size_t Size> char* set_parameter(fastcgi_request* request, const char (&name)[Size], const char* value)
{
    return fastcgi_param_set_hashed(request, name, Size - 1, fastcgi_param_hash(name, Size - 1), value);
}

void ruk_request_params_fixup(fastcgi_request* request);
void ruk_import_request_params(qval* array);
extern void (*ruk_import_process_environment)(qval* array);
void ruk_log_to_fastcgi(int level, const char* text, size_t length);
/// Serves requests until the worker is to end; the exit status.
int ruk_serve(int listening_socket, int max_requests);
