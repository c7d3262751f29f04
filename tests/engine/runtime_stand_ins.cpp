/* Parts of the runtime that nobody has written yet, as weak symbols like those of stand_ins.cpp. */
#include "Vorn/base/string.h"
#include "main/errors.h"
#include "main/format.h"
#include "main/request_variables.h"
#include "main/services.h"

#define WEAK extern "C" __attribute__((weak, visibility("default")))

WEAK int qel_header() { return sapi_send_headers() == 0 && !sapi_globals.request.headers_only; }
WEAK vorn_string* qel_escape_html_entities_ex(const unsigned char* text, size_t length, int, int, const char*, bool, bool)
{
    return vorn_string_init(reinterpret_cast<const char*>(text), length, false);
}
WEAK vorn_string* qel_format_date(const char*, size_t, int64_t, bool) { return vorn_string_from_text("-"); }
WEAK int qel_hash_environment() { return 0; }

#define X(name) \
    __attribute__((weak, visibility("default"))) long name() { return 0; }
extern "C" {
X(_qel_stream_open_wrapper_as_file) X(_qel_stream_seek) X(_qel_stream_temp_create_ex) X(_qel_stream_truncate_set_size) X(_qel_stream_write)
X(qel_init_stream_wrappers) X(qel_shutdown_stream_hashes) X(qel_shutdown_stream_wrappers) X(qel_stream_locate_url_wrapper)
X(gc_globals_init) X(gc_globals_free) X(vorn_observer_startup) X(vorn_observer_post_startup) X(vorn_observer_shutdown) X(vorn_observer_fcall_end_all)
}
#undef X
WEAK void qel_call_shutdown_functions() { }
WEAK void qel_free_shutdown_functions() { }
WEAK int qel_load_extension(const char*, int, int) { return -1; }
WEAK void* qel_load_shlib(const char*, char** error)
{
    *error = _estrdup("not there yet");
    return nullptr;
}
WEAK int qel_url_scanner_add_var(const char*, size_t, const char*, size_t, int) { return -1; }
WEAK int qel_url_scanner_reset_vars() { return -1; }
WEAK vorn_string* qel_base64_decode_ex(const unsigned char*, size_t, bool) { return nullptr; }
WEAK int qel_on_browscap(vorn_ini_entry*, vorn_string*, void*, void*, void*, int) { return 0; }
WEAK void qel_info_print_table_start() { }
WEAK void qel_info_print_table_end() { }
WEAK void qel_info_print_table_header(int, ...) { }
WEAK void qel_info_print_table_row(int, ...) { }
WEAK void qel_startup_auto_globals() { }
WEAK void qel_default_treat_data(int, char*, qval*) { }
WEAK void qel_std_post_handler(char*, qval*) { }
WEAK unsigned qel_default_input_filter(int, const char*, char**, size_t length, size_t* new_length)
{
    if (new_length) *new_length = length;
    return 1;
}
WEAK void rfc1867_post_handler(char*, qval*) { }
WEAK void rfc1867_register_constants() { }
WEAK void destroy_uploaded_files_hash() { }
