/* The pieces that get_meta_tags() sees of an HTML document. */
#pragma once

#include "main/streams/stream.h"

typedef enum qel_meta_token {
    QEL_META_END = 0, /* of the stream; a NUL byte ends it, too */
    QEL_META_OPEN_TAG = 1, /* < */
    QEL_META_CLOSE_TAG = 2, /* > */
    QEL_META_SLASH = 3,
    QEL_META_EQUALS = 4,
    QEL_META_SPACE = 5,
    QEL_META_IDENTIFIER = 6,
    QEL_META_STRING = 7, /* in quotes */
    QEL_META_OTHER = 8,
} qel_meta_token;

typedef struct qel_meta_tags_data {
    qel_stream* stream;
    bool use_last_char; /* last_char was read too far and comes again */
    bool in_meta; /* the caller wants the text of strings, too */
    int last_char;
    vorn_string* text; /* of the token, or null; the caller releases it */
} qel_meta_tags_data;

VORN_API qel_meta_token qel_next_meta_token(qel_meta_tags_data* state);
