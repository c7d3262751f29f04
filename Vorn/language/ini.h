/* The syntax of configuration text: sections, entries, array entries.

   Each finds its way to the caller's callback, who decides what it means. A system parse (the configuration files at start-up)
   makes its strings with the system allocator, since they outlive any request, reports errors on standard error, and goes on with the next line. */
#pragma once

#include "Vorn/base/containers.h"

typedef struct vorn_file_handle vorn_file_handle;

enum { VORN_INI_SCANNER_NORMAL = 0, VORN_INI_SCANNER_RAW = 1, VORN_INI_SCANNER_TYPED = 2 };

enum { VORN_INI_PARSER_ENTRY = 1, VORN_INI_PARSER_SECTION = 2, VORN_INI_PARSER_POP_ENTRY = 3 };
/* The values belong to the parser: hold what is kept. `value` is null for a section and for a key that stands alone; `offset`
   is set for KEY[OFFSET] = VALUE only. */
typedef void (*vorn_ini_parser_callback)(qval* key, qval* value, qval* offset, int type, void* argument);

/* 0, or -1 after an error; the handle is closed in either case once it could be read. */
VORN_API int vorn_parse_ini_file(
    vorn_file_handle* handle, bool unbuffered_errors, int scanner_mode, vorn_ini_parser_callback callback, void* argument);
VORN_API int vorn_parse_ini_string(const char* text, bool unbuffered_errors, int scanner_mode, vorn_ini_parser_callback callback, void* argument);

/* --- The scanner */
typedef struct vorn_ini_scanner_globals {
    vorn_file_handle* file_handle; /* null while a string is scanned */
    uint32_t token_length;
    const char* buffer_start;
    const char* token_start;
    const char* cursor;
    const char* marker;
    const char* limit;
    int32_t state;
    vorn_stack state_stack; /* of int32_t */
    char* filename; /* for messages; from the system allocator, null for strings */
    int32_t lineno;
    int32_t scanner_mode;
    int32_t token_lineno; /* where the last token began */
} vorn_ini_scanner_globals;
VORN_API vorn_ini_scanner_globals ini_scanner_globals;

VORN_API int vorn_ini_scanner_open_file(vorn_file_handle* handle, int scanner_mode);
VORN_API int vorn_ini_scanner_open_string(const char* text, int scanner_mode);
VORN_API void vorn_ini_scanner_resume(const char* place, int line); /* behind the end of the line that the place is in */
VORN_API void vorn_ini_scanner_close(void);
VORN_API int vorn_ini_next_token(qval* value);
VORN_API int vorn_ini_current_line(void);
VORN_API const char* vorn_ini_current_filename(void);
