/* What the module's parts offer each other. */
#pragma once

#include "ext/json/json.h"

/// One run of the encoder.
struct qel_json_encoder {
    int32_t depth; // open containers
    int64_t max_depth;
    int32_t error_code; // the last error
};
/// Objects whose text is not complete, for all runs; null when there are none: those whose jsonSerialize was called, and those that make a new
/// table of properties each time. A mark on the table would not do: foreach and the cycle collector give objects new ones, too.
extern vorn_array* qel_json_listed_objects;
int qel_json_encode_value(smart_str* text, qval* value, int options, qel_json_encoder* encoder);

/// Other tokens are their own character.
enum qel_json_token {
    JSON_TOKEN_NULL = 258,
    JSON_TOKEN_TRUE,
    JSON_TOKEN_FALSE,
    JSON_TOKEN_INTEGER,
    JSON_TOKEN_DOUBLE,
    JSON_TOKEN_STRING,
    JSON_TOKEN_EMPTY_STRING,
    JSON_TOKEN_END,
    JSON_TOKEN_ERROR, // errcode is set
};
/// The keys met so far. Records repeat theirs, so one string can serve them all.
struct qel_json_keys {
    vorn_string* strings[64]; // by hash, each held
};
/// With `keys` a string is a key.
int qel_json_scan(qel_json_scanner* scanner, qel_json_keys* keys);
