/* Bytes as text that old mail systems pass on unharmed. */
#pragma once

#include "Vorn/api/module.h"

/* Quoted-printable, in lines of at most 76 characters. */
VORN_API vorn_string* qel_quot_print_encode(const unsigned char* bytes, size_t length);
/* Null when the text is malformed. `replace_underscore`: "_" is a space, as in the headers of mail. */
VORN_API vorn_string* qel_quot_print_decode(const unsigned char* text, size_t length, int replace_underscore);

VORN_API vorn_string* qel_uuencode(const char* bytes, size_t length);
VORN_API vorn_string* qel_uudecode(const char* text, size_t length); /* null when the text is malformed */
