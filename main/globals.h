/* The runtime core's settings and the state of its request.

   Most fields of core_globals are kept by ini directives of the same name; their texts belong to the directive's entry. */
#pragma once

#include "Vorn/base/containers.h"
#include "Vorn/base/hash.h"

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

VORN_API const char* qel_get_internal_encoding(void);
VORN_API const char* qel_get_input_encoding(void);
VORN_API const char* qel_get_output_encoding(void);
/* Hears of every change of these; null when no module wants to. */
VORN_API int (*qel_internal_encoding_changed)(void);
