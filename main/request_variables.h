/* What the request brings with it: variables and their names, uploads, and the superglobal arrays made of them. */
#pragma once

#include "main/sapi.h"

/* "a.b[c]" and its like name elements. Takes over the value. */
VORN_API void qel_register_variable_ex(const char* name, qval* value, qval* array);
VORN_API void qel_register_variable_safe(const char* name, const char* text, size_t length, qval* array);
VORN_API void qel_register_variable(const char* name, const char* text, qval* array);
/* A variable from outside, if the input filter lets it pass. */
VORN_API void register_request_variable(int source, const char* name, const char* bytes, size_t length, qval* array);
/* The cell of core_globals.http_globals that a source (sapi_source) fills; null for SAPI_SOURCE_STRING. */
VORN_API qval* superglobal_of_source(int source);
VORN_API void (*qel_import_environment_variables)(qval* array);
VORN_API void qel_build_argv(const char* query, qval* array);
VORN_API int qel_hash_environment(void);
VORN_API void qel_startup_auto_globals(void);

/* The standard services of the server-interface record. */
VORN_API void qel_default_treat_data(int source, char* text, qval* array);
VORN_API void qel_std_post_handler(char* content_type, qval* array);
VORN_API unsigned qel_default_input_filter(int source, const char* name, char** value, size_t length, size_t* new_length);

/* --- Uploads */
enum {
    UPLOAD_ERR_OK = 0,
    UPLOAD_ERR_INI_SIZE = 1,
    UPLOAD_ERR_FORM_SIZE = 2,
    UPLOAD_ERR_PARTIAL = 3,
    UPLOAD_ERR_NO_FILE = 4,
    UPLOAD_ERR_NO_TMP_DIR = 6,
    UPLOAD_ERR_CANT_WRITE = 7,
    UPLOAD_ERR_EXTENSION = 8,
};
VORN_API void rfc1867_post_handler(char* content_type, qval* array);
VORN_API void rfc1867_register_constants(void);
/* Deletes the uploads that no script has moved away. */
VORN_API void destroy_uploaded_files_hash(void);
/* For signal handlers that end the process in the middle of a request: deletes them, and nothing else. */
VORN_API void qel_remove_uploads(void);
/* Follows an upload step by step: progress in a session, for instance. -1 refuses the field, the file or the whole upload. Every event
   begins with the bytes of the body read so far. A field with a `new_length` may be changed through it and the value. */
typedef enum rfc1867_progress_event {
    RFC1867_START = 0,
    RFC1867_FORM_FIELD = 1,
    RFC1867_FILE_START = 2,
    RFC1867_FILE_DATA = 3,
    RFC1867_FILE_END = 4,
    RFC1867_END = 5,
} rfc1867_progress_event;
typedef struct rfc1867_start_event {
    size_t content_length;
} rfc1867_start_event;
typedef struct rfc1867_form_field_event {
    size_t post_bytes_processed;
    const char* name;
    char** value;
    size_t length;
    size_t* new_length; /* null: the field is not stored */
} rfc1867_form_field_event;
typedef struct rfc1867_file_start_event {
    size_t post_bytes_processed;
    const char* name;
    char** filename;
} rfc1867_file_start_event;
typedef struct rfc1867_file_data_event {
    size_t post_bytes_processed;
    int64_t offset;
    char* data;
    size_t length;
    size_t* new_length;
} rfc1867_file_data_event;
typedef struct rfc1867_file_end_event {
    size_t post_bytes_processed;
    const char* temporary_name; /* null: there is no file */
    int32_t cancel_upload; /* UPLOAD_ERR_… */
} rfc1867_file_end_event;
typedef struct rfc1867_end_event {
    size_t post_bytes_processed;
} rfc1867_end_event;
VORN_API int (*qel_rfc1867_callback)(unsigned event, void* event_data, void** extra);
