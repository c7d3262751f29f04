/* Where a front end plugs in: its callbacks and settings, the request as it reports it, and the response headers.

   A front end fills a static record and calls sapi_startup, then qel_module_startup. Every slot may be null unless its comment says
   otherwise: the front end does not offer that service. */
#pragma once

#include <sys/stat.h>

#include "Vorn/api/module.h"
#include "Vorn/base/containers.h"
#include "Vorn/base/hash.h"

typedef struct qel_stream qel_stream;

typedef struct sapi_header {
    char* header; /* no CR, no LF */
    size_t header_len;
} sapi_header;

typedef struct sapi_header_list {
    vorn_llist headers; /* of sapi_header */
    int32_t http_response_code;
    uint8_t send_default_content_type;
    char* mime_type;
    char* http_status_line; /* the whole "HTTP/..." line, when one was set */
} sapi_header_list;

/* What sapi_header_op adds, replaces or (by its name alone) deletes. */
typedef struct sapi_header_line {
    const char* line;
    size_t line_len;
    int64_t response_code; /* 0: leave the status alone */
} sapi_header_line;

enum { SAPI_HEADER_REPLACE = 0, SAPI_HEADER_ADD = 1, SAPI_HEADER_DELETE = 2, SAPI_HEADER_DELETE_ALL = 3, SAPI_HEADER_SET_STATUS = 4 };
/* Results of a front end's send_headers. */
enum { SAPI_HEADER_SENT_SUCCESSFULLY = 1, SAPI_HEADER_DO_SEND = 2, SAPI_HEADER_SEND_FAILED = 3 };
/* Bit 0 of a front end's header_handler result. */
enum { SAPI_HEADER_KEEP = 1 };

/* Where request variables come from: the sources of treat_data and of the input filter. */
typedef enum sapi_source {
    SAPI_SOURCE_POST = 0,
    SAPI_SOURCE_GET = 1,
    SAPI_SOURCE_COOKIE = 2,
    SAPI_SOURCE_STRING = 3,
    SAPI_SOURCE_ENV = 4,
    SAPI_SOURCE_SERVER = 5,
} sapi_source;

/* A known type of request body. */
typedef struct sapi_post_entry {
    const char* content_type; /* lower-case; null ends a table */
    uint32_t content_type_len;
    void (*post_reader)(void);
    void (*post_handler)(char* content_type, qval* array); /* the whole type as received, with its parameters */
} sapi_post_entry;
VORN_ASSERT_LAYOUT(sizeof(sapi_post_entry) == 32);

typedef struct sapi_module_record sapi_module_record;
typedef unsigned (*sapi_input_filter)(int source, const char* name, char** value, size_t length, size_t* new_length);
struct sapi_module_record {
    const char* name; /* "cli", "cli-server", "ruk-fcgi" */
    const char* pretty_name;
    int (*startup)(sapi_module_record* record); /* calls qel_module_startup */
    int (*shutdown)(sapi_module_record* record); /* qel_module_shutdown_wrapper */
    int (*activate)(void);
    int (*deactivate)(void);
    size_t (*write_unbuffered)(const char* bytes, size_t length); /* never null; the bytes taken */
    void (*flush)(void* server_context);
    struct stat* (*get_stat)(void);
    char* (*getenv)(const char* name, size_t length); /* the request's environment, not a copy */
    void (*report_error)(int type, const char* format, ...); /* never null; vorn_error */
    int (*header_handler)(sapi_header* header, int operation, sapi_header_list* headers);
    int (*send_headers)(sapi_header_list* headers);
    void (*send_header)(sapi_header* header, void* server_context); /* null ends the block */
    size_t (*read_post)(char* buffer, size_t count);
    char* (*read_cookies)(void);
    void (*register_server_variables)(qval* array);
    void (*log_message)(const char* message, int syslog_priority);
    double (*get_request_time)(void);
    void (*terminate_process)(void);

    /* From here on, what the runtime core and the modules install, and what the front end sets at run time. */
    char* ini_path_override; /* a configuration file or its folder */
    void (*default_post_reader)(void);
    void (*treat_data)(int source, char* text, qval* array);
    char* executable_location; /* argv[0] */
    int32_t ini_ignore; /* no configuration files */
    int32_t ini_ignore_cwd; /* none from the working directory */
    int (*get_fd)(int* descriptor);
    int (*force_http_10)(void);
    int (*get_target_uid)(uid_t* uid);
    int (*get_target_gid)(gid_t* gid);
    sapi_input_filter input_filter; /* not 0: keep the variable */
    void (*ini_defaults)(vorn_array* configuration);
    int32_t info_as_text;
    char* ini_entries; /* configuration text that is read last */
    const vorn_function_entry* additional_functions;
    unsigned (*input_filter_init)(void);
};
VORN_ASSERT_LAYOUT(sizeof(sapi_module_record) == 35 * 8);
VORN_ASSERT_LAYOUT(offsetof(sapi_module_record, ini_path_override) == 20 * 8);
VORN_ASSERT_LAYOUT(offsetof(sapi_module_record, additional_functions) == 33 * 8);
VORN_API sapi_module_record sapi_module;

/* The request as the front end reports it. */
typedef struct sapi_request_record {
    const char* request_method;
    char* query_string;
    char* cookie_data;
    int64_t content_length;
    char* path_translated;
    char* request_uri;
    qel_stream* request_body;
    const char* content_type;
    uint8_t headers_only; /* HEAD */
    uint8_t no_headers; /* the front end sends none */
    uint8_t headers_read;
    sapi_post_entry* post_entry;
    char* content_type_dup;
    char* auth_user;
    char* auth_password;
    char* auth_digest;
    char* argv0;
    char* current_user;
    int32_t current_user_length;
    int32_t argc;
    char** argv;
    int32_t proto_num; /* 1000: HTTP/1.0, 1001: HTTP/1.1 */
} sapi_request_record;

typedef struct sapi_globals_record {
    void* server_context; /* null outside of a request */
    sapi_request_record request;
    sapi_header_list headers;
    int64_t read_post_bytes;
    uint8_t post_read; /* to its end */
    uint8_t post_lost; /* the body has not come, or could not be stored, as a whole */
    uint8_t headers_sent;
    struct stat script_stat;
    char* default_mimetype;
    char* default_charset;
    vorn_array* rfc1867_uploaded_files; /* temporary names of this request's uploads */
    int64_t post_max_size;
    int32_t options; /* SAPI_OPTION_… */
    uint8_t sapi_started;
    double global_request_time; /* 0: not taken yet */
    vorn_array known_post_content_types;
    qval callback_func;
} sapi_globals_record;
enum { SAPI_OPTION_NO_CHDIR = 1 };
VORN_API sapi_globals_record sapi_globals;

/* --- Process and request */
VORN_API void sapi_startup(sapi_module_record* record);
VORN_API void sapi_shutdown(void);
VORN_API void sapi_initialize_empty_request(void);
VORN_API void sapi_activate(void);
VORN_API void sapi_activate_headers_only(void);
VORN_API void sapi_deactivate_module(void);
VORN_API void sapi_deactivate_destroy(void);
VORN_API void sapi_deactivate(void);

/* --- Response headers; 0 or -1 after a warning. For SAPI_HEADER_SET_STATUS the argument is the code itself. */
VORN_API int sapi_header_op(int operation, void* argument);
/* Without `duplicate` the request-heap text is taken over. */
VORN_API int sapi_add_header_ex(char* header, size_t length, bool duplicate, bool replace);
VORN_API int sapi_send_headers(void);
VORN_API void sapi_free_header(sapi_header* header);
VORN_API char* sapi_get_default_content_type(void);
VORN_API void sapi_get_default_content_type_header(sapi_header* header);
/* The new length, or 0 when the type stays as it is. */
VORN_API size_t sapi_apply_default_charset(char** mimetype, size_t length);

/* --- Request body. The four functions that install something refuse with -1 while a script runs. */
VORN_API int sapi_register_post_entry(const sapi_post_entry* entry);
VORN_API int sapi_register_post_entries(const sapi_post_entry* entries);
VORN_API void sapi_unregister_post_entry(const sapi_post_entry* entry);
VORN_API int sapi_register_default_post_reader(void (*reader)(void));
VORN_API int sapi_register_treat_data(void (*treat_data)(int source, char* text, qval* array));
VORN_API int sapi_register_input_filter(sapi_input_filter filter, unsigned (*init)(void));
VORN_API void sapi_handle_post(qval* array);
VORN_API size_t sapi_read_post_block(char* buffer, size_t count);
VORN_API void sapi_read_standard_form_data(void);
/* Forgets the body and warns: what is there of it would pass for the whole. */
VORN_API void sapi_discard_post_data(const char* reason);
/* The body, once so many bytes of it have been received and stored, or all. */
VORN_API qel_stream* sapi_receive_post_data(int64_t wanted);
VORN_API void qel_default_post_reader(void);

/* --- Services that the front end may or may not offer */
VORN_API int sapi_flush(void);
VORN_API struct stat* sapi_get_stat(void);
VORN_API char* sapi_getenv(const char* name, size_t length); /* a request-heap copy, or null */
VORN_API int sapi_get_fd(int* descriptor);
VORN_API int sapi_force_http_10(void);
VORN_API int sapi_get_target_uid(uid_t* uid);
VORN_API int sapi_get_target_gid(gid_t* gid);
VORN_API void sapi_terminate_process(void);
VORN_API double sapi_get_request_time(void);
/* Takes the user and the password, or the digest, from the header "Authorization" into the request's record. 0, or -1 for none. */
VORN_API int qel_handle_auth_data(const char* authorization);
/* Who owns the script; "" when that is unknown. */
VORN_API char* qel_get_current_user(void);
/* Turns "HTTP_ACCEPT_LANGUAGE" into "Accept-Language" and adds it; ignores what is no header. */
VORN_API void sapi_add_request_header(const char* name, unsigned name_length, const char* value, unsigned value_length, void* array);
