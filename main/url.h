/* URLs: taking them apart, and percent encoding. */
#pragma once

#include "Vorn/api/module.h"

/* Absent parts are null, port 0. Control characters in the parts have become "_". */
typedef struct qel_url {
    vorn_string* scheme;
    vorn_string* user;
    vorn_string* pass;
    vorn_string* host;
    uint16_t port;
    vorn_string* path;
    vorn_string* query;
    vorn_string* fragment;
} qel_url;

/* A lenient parser: relative and incomplete URLs are fine. Null for an empty host or a bad port. Free with qel_url_free. */
VORN_API qel_url* qel_url_parse(const char* text);
VORN_API qel_url* qel_url_parse_ex(const char* text, size_t length);
/* Tells port 0 from no port. */
VORN_API qel_url* qel_url_parse_ex2(const char* text, size_t length, bool* has_port);
VORN_API void qel_url_free(qel_url* url);

VORN_API char* qel_replace_controlchars(char* text);
VORN_API char* qel_replace_controlchars_ex(char* text, size_t length);

/* The plain forms write a space as "+", the raw ones as "%20". */
VORN_API vorn_string* qel_url_encode(const char* bytes, size_t length);
VORN_API vorn_string* qel_raw_url_encode(const char* bytes, size_t length);
/* In place, with a NUL behind the result; the new length. */
VORN_API size_t qel_url_decode(char* bytes, size_t length);
VORN_API size_t qel_raw_url_decode(char* bytes, size_t length);
