/* Script files and strings on their way into the compiler.

   A script is read whole, with VORN_SCANNER_PADDING zero bytes after it, because the scanner looks ahead without asking for
   the end. The copy of a handle in compiler_globals.open_files owns the open file and the text; the caller's record is a view.
   Compiles nest (include, eval and the highlighter start inside another one), so each saves the scanner's state and puts it back. */
#pragma once

#include <stdio.h>

#include "Vorn/language/ast.h"
#include "Vorn/language/scanner.h"

enum { VORN_SCANNER_PADDING = 32 };
enum { VORN_SCRIPT_BY_NAME = 0, VORN_SCRIPT_BY_FILE = 1, VORN_SCRIPT_BY_STREAM = 2 };
/* What a size callback returns when it cannot tell. */
#define VORN_UNKNOWN_SIZE ((size_t)-1)

typedef struct vorn_script_stream {
    void* handle;
    int32_t isatty;
    ptrdiff_t (*reader)(void* handle, char* buffer, size_t length); /* 0 at the end, negative on error */
    size_t (*fsizer)(void* handle); /* 0 when the input has no size of its own, a pipe for instance */
    void (*closer)(void* handle); /* may be null */
} vorn_script_stream;

struct vorn_file_handle {
    union {
        FILE* fp;
        vorn_script_stream stream;
    } handle;
    const char* filename;
    vorn_string* opened_path;
    uint32_t kind;
    uint8_t owns_filename;
    uint8_t primary_script; /* the one that the request asked for */
    char* buf; /* the whole script once it has been read */
    size_t len;
};
VORN_ASSERT_LAYOUT(sizeof(vorn_file_handle) == 80);

/* --- Handles */
VORN_API void vorn_stream_init_fp(vorn_file_handle* handle, FILE* fp, const char* filename);
VORN_API void vorn_stream_init_filename(vorn_file_handle* handle, const char* filename);
VORN_API int vorn_stream_open(const char* filename, vorn_file_handle* handle);
/* Reads the whole script, opening it first if need be. 0 or -1. */
VORN_API int vorn_stream_fixup(vorn_file_handle* handle, char** buf, size_t* len);
VORN_API void vorn_file_handle_dtor(vorn_file_handle* handle);
VORN_API int vorn_compare_file_handles(vorn_file_handle* a, vorn_file_handle* b);
/* Takes the handle out of the list of open files, which closes it. */
VORN_API void vorn_destroy_file_handle(vorn_file_handle* handle);

/* How scripts are opened: by the first of these when the runtime has set it, else by the second, which is never null. */
VORN_API int (*vorn_stream_open_function)(const char* filename, vorn_file_handle* handle);
VORN_API FILE* (*vorn_fopen)(const char* filename, vorn_string** opened_path);
/* What the second one is when the runtime has none. */
FILE* vorn_fopen_as_named(const char* filename, vorn_string** opened_path);

/* --- Scanning without compiling */
typedef struct vorn_lexical_state {
    vorn_language_scanner_globals scanner;
    vorn_string* filename;
    uint32_t lineno;
    uint8_t increment_lineno;
    vorn_ast* ast;
    vorn_arena* ast_arena;
} vorn_lexical_state;

VORN_API void vorn_save_lexical_state(vorn_lexical_state* state);
VORN_API void vorn_restore_lexical_state(vorn_lexical_state* state);
VORN_API int open_file_for_scanning(vorn_file_handle* handle);
/* Gives the cell a string of its own with room for the padding; release it after the scan. */
VORN_API void vorn_prepare_string_for_scanning(qval* source, const char* description);
/* The cursor's distance from the start of the text as it was before any conversion; -1 when that cannot be found out. */
VORN_API ptrdiff_t vorn_get_scanned_file_offset(void);

/* --- What is being compiled */
VORN_API vorn_string* vorn_set_compiled_filename(vorn_string* name);
/* Releases the current name and takes over `name`. */
VORN_API void vorn_restore_compiled_filename(vorn_string* name);
VORN_API vorn_string* vorn_get_compiled_filename(void);
VORN_API int vorn_get_compiled_lineno(void);
VORN_API bool vorn_is_compiling(void);
VORN_API int vorn_parser_next_token(vorn_parser_value* value);
VORN_API void vorn_stop_lexing(void);
