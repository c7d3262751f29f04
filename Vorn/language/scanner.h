/* The scanner of Qel source: text in memory to tokens.

   With a parser slot it gives the parser what it needs: syntax-tree nodes, no whitespace or comments, and T_ERROR with an
   exception pending when the text is wrong. Without one (highlighter, stripper) every byte comes back in some token and errors do
   not stop it. The text may hold NUL bytes: only `limit` is the end. The token numbers are in the generated grammar.hpp. */
#pragma once

#include "Vorn/language/ast.h"
#include "Vorn/language/multibyte.h"

typedef enum vorn_scanner_state {
    VORN_SCAN_SCRIPT = 0,
    VORN_SCAN_PROPERTY = 1,
    VORN_SCAN_BACKQUOTE = 2,
    VORN_SCAN_DOUBLE_QUOTES = 3,
    VORN_SCAN_HEREDOC = 4,
    VORN_SCAN_VARIABLE_NAME = 5,
    VORN_SCAN_OFFSET = 6,
    VORN_SCAN_SHEBANG = 7,
    VORN_SCAN_INLINE_HTML = 8,
    VORN_SCAN_END_HEREDOC = 9,
    VORN_SCAN_NOWDOC = 10,
} vorn_scanner_state;

/* A keyword's place in the text, so that the parser can use it as a name. */
typedef struct vorn_identifier_ref {
    uint32_t offset; /* from the start of the buffer */
    uint32_t len;
} vorn_identifier_ref;

typedef union vorn_parser_value {
    vorn_ast* ast;
    vorn_string* str;
    uint64_t num;
    const char* ptr;
    vorn_identifier_ref ident;
} vorn_parser_value;

typedef enum vorn_scanner_event { VORN_ON_TOKEN = 0, VORN_ON_IDENTIFIER = 1, VORN_ON_STOP = 2 } vorn_scanner_event;
typedef void (*vorn_scanner_callback)(vorn_scanner_event event, int token, int line, const char* text, size_t length, void* context);

typedef struct vorn_heredoc_label {
    char* label;
    int32_t length;
    int32_t indentation;
    bool indentation_uses_spaces;
    uint32_t lineno;
} vorn_heredoc_label;

typedef struct vorn_nesting {
    char bracket;
    uint32_t lineno;
} vorn_nesting;

typedef struct vorn_language_scanner_globals {
    vorn_file_handle* file_handle; /* null while a string is scanned */
    void* reserved;
    uint32_t token_length;
    const char* buffer_start;
    const char* token_start;
    const char* cursor;
    const char* marker;
    const char* limit;
    int32_t state;
    vorn_stack state_stack; /* of int32_t */
    vorn_ptr_stack heredoc_label_stack; /* of vorn_heredoc_label* */
    vorn_stack nesting_stack; /* of vorn_nesting */
    uint8_t heredoc_scan_only; /* looking ahead for a heredoc's end: no warnings, no further look-ahead */
    int32_t heredoc_indentation; /* what the look-ahead found */
    uint8_t heredoc_indentation_uses_spaces;
    const char* unconverted; /* the text as it was read, when script encodings are on */
    size_t unconverted_size;
    char* converted; /* the text after the input filter; owned */
    size_t converted_size;
    vorn_encoding_filter input_filter;
    vorn_encoding_filter output_filter;
    const vorn_encoding* script_encoding;
    int32_t scanned_string_length; /* what is known to be literal at the start of an interpolated string */
    vorn_scanner_callback on_event; /* for tools that want to see every token */
    void* on_event_context;
} vorn_language_scanner_globals;
VORN_API vorn_language_scanner_globals language_scanner_globals;

VORN_API void vorn_scanner_activate(void);
VORN_API void vorn_scanner_deactivate(void);
/* The next token, 0 at the end. `value` receives names, strings and numbers when there is no parser slot; its string is the caller's. */
VORN_API int lex_scan(qval* value, vorn_parser_value* parser_value);
/* A keyword used as a name, as a string value. -1 with an exception pending when the token is "<?=". */
VORN_API int vorn_lex_tstring(qval* value, vorn_identifier_ref identifier);

/* Parses the text the scanner stands at into compiler_globals.ast. 0, or not 0 with an exception pending. */
VORN_API int vornparse(void);
