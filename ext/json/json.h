/* JSON text from values and values from JSON text, for scripts and for other modules.

   Nothing here warns: a failure is a code in json_globals.error_code or, with JSON_THROW_ON_ERROR, a JsonException.
   A module that wants structures of its own from JSON text gives the parser its own set of callbacks. */
#pragma once

#include "Vorn/api/module.h"
#include "Vorn/base/smart_str.h"

/* name, value, message */
#define QEL_JSON_ERRORS(X)                                                   \
    X(NONE, 0, "No error")                                                   \
    X(DEPTH, 1, "Maximum stack depth exceeded")                              \
    X(STATE_MISMATCH, 2, "State mismatch (invalid or malformed JSON)")       \
    X(CTRL_CHAR, 3, "Control character error, possibly incorrectly encoded") \
    X(SYNTAX, 4, "Syntax error")                                             \
    X(UTF8, 5, "Malformed UTF-8 characters, possibly incorrectly encoded")   \
    X(RECURSION, 6, "Recursion detected")                                    \
    X(INF_OR_NAN, 7, "Inf and NaN cannot be JSON encoded")                   \
    X(UNSUPPORTED_TYPE, 8, "Type is not supported")                          \
    X(INVALID_PROPERTY_NAME, 9, "The decoded property name is invalid")      \
    X(UTF16, 10, "Single unpaired UTF-16 surrogate in unicode escape")

/* name, value. The decoder's own options share values with the encoder's. */
#define QEL_JSON_OPTIONS(X)             \
    X(HEX_TAG, 1)                       \
    X(HEX_AMP, 2)                       \
    X(HEX_APOS, 4)                      \
    X(HEX_QUOT, 8)                      \
    X(FORCE_OBJECT, 16)                 \
    X(NUMERIC_CHECK, 32)                \
    X(UNESCAPED_SLASHES, 64)            \
    X(PRETTY_PRINT, 128)                \
    X(UNESCAPED_UNICODE, 256)           \
    X(PARTIAL_OUTPUT_ON_ERROR, 512)     \
    X(PRESERVE_ZERO_FRACTION, 1024)     \
    X(UNESCAPED_LINE_TERMINATORS, 2048) \
    X(OBJECT_AS_ARRAY, 1)               \
    X(BIGINT_AS_STRING, 2)              \
    X(INVALID_UTF8_IGNORE, 1048576)     \
    X(INVALID_UTF8_SUBSTITUTE, 2097152) \
    X(THROW_ON_ERROR, 4194304)

typedef enum qel_json_error_code {
#define QEL_JSON_ERROR_VALUE(name, value, message) JSON_ERROR_##name = value,
    QEL_JSON_ERRORS(QEL_JSON_ERROR_VALUE)
#undef QEL_JSON_ERROR_VALUE
} qel_json_error_code;

enum {
#define QEL_JSON_OPTION_VALUE(name, value) JSON_##name = value,
    QEL_JSON_OPTIONS(QEL_JSON_OPTION_VALUE)
#undef QEL_JSON_OPTION_VALUE
};

typedef struct json_globals_record {
    int32_t encoder_depth; /* reserved */
    int32_t encode_max_depth; /* the limit of qel_json_encode */
    int32_t error_code; /* of the last operation that did not throw */
} json_globals_record;
VORN_API json_globals_record json_globals;

VORN_API vorn_class_entry* qel_json_serializable_ce;
VORN_API vorn_class_entry* qel_json_exception_ce;

/* --- Encoding: appends to the builder. 0, or -1 for a failure without JSON_PARTIAL_OUTPUT_ON_ERROR, whose text is to be dropped.
   Calls jsonSerialize methods, that is script code. */
VORN_API int qel_json_encode(smart_str* text, qval* value, int options);
VORN_API int qel_json_encode_ex(smart_str* text, qval* value, int options, int64_t depth);

/* --- Decoding. The text must be followed by a NUL byte. 0, or -1 with null as the result. */
VORN_API int qel_json_decode_ex(qval* result, const char* text, size_t length, int64_t options, int64_t depth);

/* What reads the tokens. */
typedef struct qel_json_scanner {
    const unsigned char* cursor; /* the next byte */
    const unsigned char* token; /* where the current token begins */
    const unsigned char* limit; /* the closing NUL */
    const unsigned char* marker; /* reserved, like the next */
    const unsigned char* ctxmarker;
    const unsigned char* str_start; /* the current string behind its quote, then what of it is still to be copied */
    unsigned char* pstr; /* where the decoded string goes on */
    qval value; /* of the current token, owned until the parser takes it */
    int64_t str_esc; /* bytes that the string's escapes save */
    int32_t state; /* reserved */
    int32_t options;
    int32_t errcode;
    int32_t utf8_invalid; /* the string has bad bytes that are dropped or replaced */
    int64_t utf8_invalid_count; /* bytes that this adds */
} qel_json_scanner;

typedef struct qel_json_parser qel_json_parser;

/* All return 0 or -1, which ends the parse with the error code that they have set in scanner.errcode. Elements, keys and members are given
   away to the callback; when append or update fails, the container is, too. The start and end callbacks may be null. */
typedef struct qel_json_parser_methods {
    int (*array_create)(qel_json_parser* parser, qval* array); /* when the first element is known */
    int (*array_append)(qel_json_parser* parser, qval* array, qval* element);
    int (*array_start)(qel_json_parser* parser);
    int (*array_end)(qel_json_parser* parser, qval* array);
    int (*object_create)(qel_json_parser* parser, qval* object);
    int (*object_update)(qel_json_parser* parser, qval* object, vorn_string* key, qval* member);
    int (*object_start)(qel_json_parser* parser);
    int (*object_end)(qel_json_parser* parser, qval* object);
} qel_json_parser_methods;

struct qel_json_parser {
    qel_json_scanner scanner;
    qval* return_value;
    int32_t depth; /* 1 + open containers */
    int32_t max_depth; /* 0: no limit */
    qel_json_parser_methods methods;
};

VORN_API void qel_json_parser_init(qel_json_parser* parser, qval* result, const char* text, size_t length, int options, int max_depth);
VORN_API void qel_json_parser_init_ex(
    qel_json_parser* parser, qval* result, const char* text, size_t length, int options, int max_depth, const qel_json_parser_methods* methods);
/* 0 with the value in the result, which is not touched otherwise; 1 after an error, 2 when the text nests too deeply for any limit. */
VORN_API int qel_json_parse(qel_json_parser* parser);
VORN_API int qel_json_parser_error_code(const qel_json_parser* parser);
