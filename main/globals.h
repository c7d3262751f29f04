/* The runtime core: its settings and request state, the life of process and request, and the configuration files.

   Most fields of core_globals are kept by ini directives of the same name; their texts belong to the directive's entry. */
#pragma once

#include "main/sapi.h"

#define QEL_VERSION "8.0.27"
enum { QEL_MAJOR_VERSION = 8, QEL_MINOR_VERSION = 0, QEL_RELEASE_VERSION = 27, QEL_VERSION_ID = 80027 };

/* core_globals.connection_status */
enum { QEL_CONNECTION_NORMAL = 0, QEL_CONNECTION_ABORTED = 1, QEL_CONNECTION_TIMEOUT = 2 };
/* core_globals.display_errors */
enum { QEL_DISPLAY_ERRORS_STDOUT = 1, QEL_DISPLAY_ERRORS_STDERR = 2 };
/* core_globals.http_globals. The numbers are not those of sapi_source: superglobal_of_source() (request_variables.h) leads from there to here. */
typedef enum qel_track {
    QEL_TRACK_POST = 0,
    QEL_TRACK_GET = 1,
    QEL_TRACK_COOKIE = 2,
    QEL_TRACK_SERVER = 3,
    QEL_TRACK_ENV = 4,
    QEL_TRACK_FILES = 5,
} qel_track;

typedef struct core_globals_record {
    uint8_t implicit_flush;
    int64_t output_buffering;
    uint8_t enable_dl;
    char* output_handler;
    char* unserialize_callback_func;
    int64_t serialize_precision;
    int64_t memory_limit;
    int64_t max_input_time;
    uint8_t display_errors;
    uint8_t display_startup_errors;
    uint8_t log_errors;
    int64_t log_errors_max_len;
    uint8_t ignore_repeated_errors;
    uint8_t ignore_repeated_source;
    uint8_t report_memleaks;
    char* error_log;
    char* doc_root;
    char* user_dir;
    char* include_path;
    char* open_basedir;
    char* extension_dir;
    char* qel_binary; /* the running program's path, system memory; "" when unknown */
    char* sys_temp_dir;
    char* upload_tmp_dir;
    int64_t upload_max_filesize;
    char* error_append_string;
    char* error_prepend_string;
    char* auto_prepend_file;
    char* auto_append_file;
    char* input_encoding;
    char* internal_encoding;
    char* output_encoding;
    char* arg_separator_output;
    char* arg_separator_input;
    char* variables_order;
    vorn_array rfc1867_protected_variables;
    int16_t connection_status;
    uint8_t ignore_user_abort;
    uint8_t header_is_being_sent;
    vorn_llist tick_functions;
    qval http_globals[6];
    uint8_t expose_qel;
    uint8_t register_argc_argv;
    uint8_t auto_globals_jit;
    char* docref_root;
    char* docref_ext;
    uint8_t html_errors;
    uint8_t xmlrpc_errors;
    int64_t xmlrpc_error_number;
    uint8_t activated_auto_globals[8];
    uint8_t modules_activated;
    uint8_t file_uploads;
    uint8_t during_request_startup;
    uint8_t allow_url_fopen;
    uint8_t enable_post_data_reading;
    uint8_t report_vorn_debug;
    int32_t last_error_type;
    vorn_string* last_error_message;
    char* last_error_file; /* system memory, like the message */
    int32_t last_error_lineno;
    char* qel_sys_temp_dir; /* chosen once a request */
    char* disable_classes;
    uint8_t allow_url_include;
    int64_t max_input_nesting_level;
    int64_t max_input_vars;
    uint8_t in_user_include; /* a script-defined wrapper opens an include: no remote code from its methods */
    char* user_ini_filename;
    int64_t user_ini_cache_ttl;
    char* request_order; /* null: variables_order holds */
    char* mail_log;
    uint8_t mail_x_header;
    uint8_t in_error_log;
    int64_t syslog_facility;
    char* syslog_ident;
    uint8_t have_called_openlog;
    int64_t syslog_filter;
} core_globals_record;
VORN_API core_globals_record core_globals;

/* The state of files and streams. The first three have their defaults from program load: configuration files are read early. */
typedef struct qel_stream_context qel_stream_context;
typedef struct file_globals_record {
    size_t def_chunk_size;
    int64_t default_socket_timeout; /* seconds */
    uint8_t auto_detect_line_endings;
    int32_t pclose_ret;
    int32_t pclose_wait;
    char* user_agent;
    char* from_address;
    const char* user_stream_current_filename; /* against opening a path from within its own stream_open */
    qel_stream_context* default_context; /* of the request; created by the first who needs it */
    vorn_array* stream_wrappers; /* the request's own copies, once something was registered */
    vorn_array* stream_filters;
    vorn_array* wrapper_errors;
    struct hostent* host_entry; /* qel_network_gethostbyname */
    char* host_buffer;
    size_t host_buffer_size;
} file_globals_record;
VORN_API file_globals_record file_globals;

/* --- Process */
/* 0 or -1. The additional modules start behind the compiled-in ones. */
VORN_API int qel_module_startup(sapi_module_record* front_end, vorn_module_entry* additional_modules, uint32_t count);
VORN_API void qel_module_shutdown(void);
/* The same for a process that is about to end: all that somebody outside of it can see, nothing that only frees memory. */
void qel_module_shutdown_at_exit(void);
VORN_API int qel_module_shutdown_wrapper(sapi_module_record* front_end);
VORN_API int qel_get_module_initialized(void);
VORN_API int qel_during_module_startup(void);
VORN_API int qel_during_module_shutdown(void);
/* Where the configuration lies; "conf.d" below it is the scan folder. Another program sets its own before qel_module_startup. */
VORN_API const char* qel_config_file_path;

/* --- Request. After a failed start-up (-1) the shutdown is due all the same. */
VORN_API int qel_request_startup(void);
VORN_API void qel_request_shutdown(void* unused);
/* auto_prepend_file, the script, auto_append_file. False when one of them failed. */
VORN_API int qel_execute_script(vorn_file_handle* handle);
/* This file alone; the engine's exit status. */
VORN_API int qel_execute_simple_script(vorn_file_handle* handle, qval* result);
VORN_API int qel_lint_script(vorn_file_handle* handle);
VORN_API void qel_handle_aborted_connection(void);
VORN_API int qel_stream_open_for_vorn_ex(const char* filename, vorn_file_handle* handle, int options);
VORN_API void qel_com_initialize(void);

VORN_API const char* qel_get_internal_encoding(void);
VORN_API const char* qel_get_input_encoding(void);
VORN_API const char* qel_get_output_encoding(void);
/* Hears of every change of these; null when no module wants to. */
VORN_API int (*qel_internal_encoding_changed)(void);

/* The functions of scripts, for the module that registers them (output.h has more). */
VORN_API const vorn_function_entry qel_runtime_functions[];

/* --- Modules */
VORN_API int qel_register_extensions(vorn_module_entry* const* modules, int count);
VORN_API int qel_register_internal_extensions(void);

/* --- Tick functions, called after every `ticks` statements */
typedef void (*qel_tick_function)(int ticks, void* data);
VORN_API void qel_add_tick_function(qel_tick_function function, void* data);
VORN_API void qel_remove_tick_function(qel_tick_function function, void* data);

/* --- Command-line options */
typedef struct qel_option {
    int32_t character; /* '-' ends the table */
    int32_t argument; /* QEL_OPTION_… */
    const char* name; /* of the long form */
} qel_option;
enum { QEL_OPTION_FLAG = 0, QEL_OPTION_VALUE = 1, QEL_OPTION_OPTIONAL_VALUE = 2 };
VORN_API int32_t qel_optidx; /* the row found, or -1 */
/* The option character; -1 at the end, -2 for an error. The last argument is not used. */
VORN_API int qel_getopt(int argc, char* const* argv, const qel_option* options, char** value, int* index, int show_errors, int start);
/* The value of -d, "name" or "name=value", as a line of configuration, which the caller frees. */
VORN_API char* qel_option_as_setting(const char* argument);

/* --- Configuration files */
VORN_API char* qel_ini_opened_path;
VORN_API char* qel_ini_scanned_path;
VORN_API char* qel_ini_scanned_files;
VORN_API int qel_init_config(void);
VORN_API void qel_shutdown_config(void);
VORN_API void qel_ini_register_extensions(void);
VORN_API vorn_array* qel_ini_get_configuration_hash(void);
VORN_API void config_qval_dtor(qval* value);
VORN_API int qel_parse_user_ini_file(const char* directory, const char* filename, vorn_array* table);
VORN_API void qel_ini_activate_config(vorn_array* table, int modify_level, int stage);
VORN_API int qel_ini_has_per_dir_config(void);
VORN_API int qel_ini_has_per_host_config(void);
VORN_API void qel_ini_activate_per_dir_config(const char* path, size_t length);
VORN_API void qel_ini_activate_per_host_config(const char* host, size_t length);
VORN_API qval* cfg_get_entry(const char* name, size_t length);
VORN_API qval* cfg_get_entry_ex(vorn_string* name);
VORN_API int cfg_get_long(const char* name, int64_t* result);
VORN_API int cfg_get_double(const char* name, double* result);
VORN_API int cfg_get_string(const char* name, char** result);
