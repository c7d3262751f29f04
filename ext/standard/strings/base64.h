/* Base64. New strings; null when strict decoding meets what is no Base64. */
#pragma once

#include "Vorn/base/string.h"
#include "main/services.h" /* qel_base64_decode_ex */

VORN_API vorn_string* qel_base64_encode(const unsigned char* bytes, size_t length);

/* For processors that have these instructions; the functions without a suffix choose. */
VORN_API vorn_string* qel_base64_encode_avx2(const unsigned char* bytes, size_t length);
VORN_API vorn_string* qel_base64_encode_ssse3(const unsigned char* bytes, size_t length);
VORN_API vorn_string* qel_base64_decode_ex_avx2(const unsigned char* text, size_t length, bool strict);
VORN_API vorn_string* qel_base64_decode_ex_ssse3(const unsigned char* text, size_t length, bool strict);
