/* Takes HTTP requests apart as their bytes arrive, however they are cut.

   Nothing is copied: the callbacks get pieces of the caller's buffer, several for one thing when it lies across buffers. The parser knows
   one request; what follows it on the connection is swallowed. */
#pragma once

#include <stddef.h>
#include <stdint.h>

#include "Vorn/base/export.h"

/// Any other word gives the last one.
/* clang-format off */
#define QEL_HTTP_METHODS(X) \
    X(GET) X(HEAD) X(POST) X(PUT) X(DELETE) X(PATCH) X(OPTIONS) X(TRACE) X(CONNECT) X(COPY) X(LOCK) X(MKCOL) X(MOVE) X(PROPFIND) \
    X(PROPPATCH) X(SEARCH) X(UNLOCK) X(REPORT) X(MKACTIVITY) X(CHECKOUT) X(MERGE) X(ACL) X(MKCALENDAR) X(NOTIMPLEMENTED)
/* clang-format on */
enum {
#define QEL_HTTP_METHOD(name) QEL_HTTP_##name,
    QEL_HTTP_METHODS(QEL_HTTP_METHOD)
#undef QEL_HTTP_METHOD
};

typedef struct qel_http_parser {
    uint8_t state;
    uint8_t state_after_line; // while the LF of a line is still to come
    uint8_t method; // QEL_HTTP_…
    uint8_t before_first_byte; // nothing but blank lines so far
    uint16_t major; // of the protocol's version; a request that names none has 0.9
    uint16_t minor;
    void* data; // the caller's

    uint8_t header; // the one being read, if its value tells where the body ends
    uint8_t has_value : 1;
    uint8_t has_length : 1;
    uint8_t is_chunked : 1;
    uint8_t matched; // how far a fixed text has come
    uint8_t word_length;
    char word[18]; // the method or the header's name, as far as it matters
    uint32_t head; // bytes before the body
    uint64_t length; // of the body, as declared
    uint64_t left; // of the body or its chunk
} qel_http_parser;

/// Each returns 0, or not: the request is refused.
typedef int (*qel_http_callback)(qel_http_parser* parser);
typedef int (*qel_http_data_callback)(qel_http_parser* parser, const char* bytes, size_t length);
typedef struct qel_http_callbacks {
    qel_http_data_callback path;
    qel_http_data_callback query_string;
    qel_http_data_callback url; // path and query, with the question mark
    qel_http_data_callback header_field;
    qel_http_data_callback header_value; // once at least for each header; blanks at the end are not cut off
    qel_http_callback headers_complete;
    qel_http_data_callback body;
    qel_http_callback message_complete;
} qel_http_callbacks;

VORN_API void qel_http_parser_init(qel_http_parser* parser);
/// The number of bytes used. Fewer than given: this is no request, and nothing more can come of it.
VORN_API size_t qel_http_parser_execute(qel_http_parser* parser, const qel_http_callbacks* callbacks, const char* bytes, size_t length);
VORN_API const char* qel_http_method_name(int method);
