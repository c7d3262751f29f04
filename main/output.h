/* Output on its way from the script to the front end: a stack of buffers, each with a function that may change what passes.

   Bytes written enter the top buffer. A full, flushed or removed buffer hands them to its function and the result to the buffer
   below; what leaves the lowest goes to the front end, behind the response headers. A buffer must not be started, flushed or
   removed while such a function runs. */
#pragma once

#include "Vorn/api/module.h"

typedef struct qel_output_buffer {
    char* data;
    size_t size;
    size_t used;
    uint32_t owned : 1; /* whoever holds this record frees the data */
} qel_output_buffer;

typedef struct qel_output_context {
    int32_t op; /* QEL_OUTPUT_HANDLER_START … FINAL */
    qel_output_buffer in;
    qel_output_buffer out;
} qel_output_context;

/* What the handler is asked to do. */
enum {
    QEL_OUTPUT_HANDLER_WRITE = 0,
    QEL_OUTPUT_HANDLER_CONT = 0,
    QEL_OUTPUT_HANDLER_START = 1,
    QEL_OUTPUT_HANDLER_CLEAN = 2,
    QEL_OUTPUT_HANDLER_FLUSH = 4,
    QEL_OUTPUT_HANDLER_FINAL = 8,
    QEL_OUTPUT_HANDLER_END = 8,
};
/* Flags of a handler; the low four bits are its type. */
enum {
    QEL_OUTPUT_HANDLER_INTERNAL = 0,
    QEL_OUTPUT_HANDLER_USER = 1,
    QEL_OUTPUT_HANDLER_CLEANABLE = 0x10,
    QEL_OUTPUT_HANDLER_FLUSHABLE = 0x20,
    QEL_OUTPUT_HANDLER_REMOVABLE = 0x40,
    QEL_OUTPUT_HANDLER_STDFLAGS = 0x70,
    QEL_OUTPUT_HANDLER_STARTED = 0x1000,
    QEL_OUTPUT_HANDLER_DISABLED = 0x2000,
    QEL_OUTPUT_HANDLER_PROCESSED = 0x4000,
};

/* Reads `in` and may set `out`. 0, or not: the handler is disabled and the bytes pass as they are. */
typedef int (*qel_output_handler_func)(void** opaque, qel_output_context* context);
typedef void (*qel_output_handler_legacy_func)(char* input, size_t length, char** output, size_t* output_length, int mode);
typedef void (*qel_output_handler_context_dtor)(void* opaque);

typedef struct qel_output_user_handler {
    vorn_fcall_info call;
    vorn_fcall_info_cache cache;
    qval callable;
} qel_output_user_handler;

typedef struct qel_output_handler {
    vorn_string* name;
    int32_t flags;
    int32_t level; /* 0: the outermost */
    size_t chunk_size; /* 0: no limit */
    qel_output_buffer buffer;
    void* opaque;
    qel_output_handler_context_dtor opaque_dtor;
    union {
        qel_output_handler_func internal;
        qel_output_user_handler* user;
    } func;
} qel_output_handler;

typedef qel_output_handler* (*qel_output_handler_alias_ctor)(const char* name, size_t length, size_t chunk_size, int flags);
typedef int (*qel_output_handler_conflict_check)(const char* name, size_t length); /* 0: no conflict */

/* Flags of the layer. */
enum {
    QEL_OUTPUT_IMPLICIT_FLUSH = 0x01,
    QEL_OUTPUT_DISABLED = 0x02,
    QEL_OUTPUT_WRITTEN = 0x04,
    QEL_OUTPUT_SENT = 0x08,
    QEL_OUTPUT_ACTIVE = 0x10, /* these two only in qel_output_get_status */
    QEL_OUTPUT_RUNNING = 0x20,
    QEL_OUTPUT_ACTIVATED = 0x100000,
};

typedef struct output_globals_record {
    vorn_stack handlers; /* of qel_output_handler* */
    qel_output_handler* active; /* the top */
    qel_output_handler* running; /* the one whose function is being called */
    int32_t start_lineno;
    int32_t flags;
    vorn_string* start_filename; /* where output first left for the front end */
} output_globals_record;
VORN_API output_globals_record output_globals;

/* --- Writing */
VORN_API size_t qel_output_write(const char* bytes, size_t length);
VORN_API size_t qel_output_write_unbuffered(const char* bytes, size_t length); /* past all buffers */
bool qel_output_is_direct(void); /* the headers are out and no buffer is open: every write reaches the front end as it is */
VORN_API size_t qel_write(const void* bytes, size_t length);
VORN_API size_t qel_printf(const char* format, ...) VORN_FORMAT(1, 2);
VORN_API size_t qel_printf_unchecked(const char* format, ...); /* for conversions that the compiler does not know */
VORN_API void qel_html_puts(const char* text, size_t length);
VORN_API size_t (*qel_output_direct)(const char* bytes, size_t length); /* while no request is active */

/* --- Life */
VORN_API void qel_output_startup(void);
VORN_API void qel_output_shutdown(void);
VORN_API void qel_output_register_constants(void);
VORN_API int qel_output_activate(void);
VORN_API void qel_output_deactivate(void);

/* --- State */
VORN_API void qel_output_set_status(int status);
VORN_API int qel_output_get_status(void);
VORN_API void qel_output_set_implicit_flush(int on);
VORN_API const char* qel_output_get_start_filename(void);
VORN_API int qel_output_get_start_lineno(void);
VORN_API int qel_output_get_level(void);
VORN_API qel_output_handler* qel_output_get_active_handler(void);
VORN_API int qel_output_get_contents(qval* result); /* 0, or -1 and null */
VORN_API int qel_output_get_length(qval* result);

/* --- The stack; 0 or -1 */
VORN_API int qel_output_flush(void);
VORN_API void qel_output_flush_all(void);
VORN_API int qel_output_clean(void);
VORN_API void qel_output_clean_all(void);
VORN_API int qel_output_end(void); /* what the buffer holds goes on */
VORN_API void qel_output_end_all(void);
VORN_API int qel_output_discard(void);
VORN_API void qel_output_discard_all(void);
/* Before that, when memory is used up: the text in the lowest buffers that no function has to change. Takes no memory. How many these are. */
int qel_output_send_plain_buffers(void);

VORN_API int qel_output_start_default(void);
VORN_API int qel_output_start_devnull(void);
VORN_API int qel_output_start_user(qval* callable, size_t chunk_size, int flags);
VORN_API int qel_output_start_internal(const char* name, size_t length, qel_output_handler_legacy_func function, size_t chunk_size, int flags);

/* --- Handlers */
VORN_API qel_output_handler* qel_output_handler_create_user(qval* callable, size_t chunk_size, int flags);
VORN_API qel_output_handler* qel_output_handler_create_internal(
    const char* name, size_t length, qel_output_handler_func function, size_t chunk_size, int flags);
VORN_API void qel_output_handler_set_context(qel_output_handler* handler, void* opaque, qel_output_handler_context_dtor dtor);
/* 0, or -1: refused, and still the caller's to free. */
VORN_API int qel_output_handler_start(qel_output_handler* handler);
VORN_API int qel_output_handler_started(const char* name, size_t length);
VORN_API void qel_output_handler_dtor(qel_output_handler* handler);
VORN_API void qel_output_handler_free(qel_output_handler** handler);

enum {
    QEL_OUTPUT_HOOK_GET_OPAQUE = 0,
    QEL_OUTPUT_HOOK_GET_FLAGS = 1,
    QEL_OUTPUT_HOOK_GET_LEVEL = 2,
    QEL_OUTPUT_HOOK_IMMUTABLE = 3,
    QEL_OUTPUT_HOOK_DISABLE = 4,
};
/* For the running handler. */
VORN_API int qel_output_handler_hook(int type, void* argument);

/* --- What modules register while they start: handlers that scripts may name, and which must not run together */
VORN_API int qel_output_handler_alias_register(const char* name, size_t length, qel_output_handler_alias_ctor constructor);
VORN_API qel_output_handler_alias_ctor qel_output_handler_alias(const char* name, size_t length);
VORN_API int qel_output_handler_conflict_register(const char* name, size_t length, qel_output_handler_conflict_check check);
VORN_API int qel_output_handler_reverse_conflict_register(const char* name, size_t length, qel_output_handler_conflict_check check);
/* Warns and returns 1 when the handler of the second name has started. */
VORN_API int qel_output_handler_conflict(const char* new_name, size_t new_length, const char* set_name, size_t set_length);

/* The functions of scripts (ob_start and its family), for the module that registers them. */
VORN_API const vorn_function_entry qel_output_functions[];
