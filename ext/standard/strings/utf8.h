/* Reading UTF-8 character by character. */
#pragma once

#include "Vorn/base/export.h"

/* The character that begins at the cursor, which moves behind it; status 0. For bytes that form none: 0 and status -1, and the cursor moves behind
   what belongs to the bad sequence, at least one byte. The cursor must be before the end. */
VORN_API uint32_t qel_next_utf8_char(const unsigned char* bytes, size_t length, size_t* cursor, int* status);
