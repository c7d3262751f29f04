/* The runtime's formatted printing: one engine behind every message and every float the program prints.

   Beyond the C conversions: %H prints a float with "." whatever the locale; a precision of -1 asks for the shortest digits that read
   back (%.*H with the "precision" setting is how scripts print floats). A missing text prints "(null)". %n writes nothing. */
#pragma once

#include <time.h>

#include "Vorn/base/smart_str.h"

/* The length the whole text would have; the buffer is always terminated when its size is above 0. */
VORN_API int ap_qel_snprintf(char* buffer, size_t size, const char* format, ...);
VORN_API int ap_qel_vsnprintf(char* buffer, size_t size, const char* format, va_list arguments);
/* The bytes stored: at most size - 1. */
VORN_API int ap_qel_slprintf(char* buffer, size_t size, const char* format, ...);
VORN_API int ap_qel_vslprintf(char* buffer, size_t size, const char* format, va_list arguments);

/* Copy or append what fits and always terminate, when size is above 0. The length that the result would need. */
VORN_API size_t qel_strlcpy(char* destination, const char* source, size_t size);
VORN_API size_t qel_strlcat(char* destination, const char* source, size_t size);

VORN_API void qel_printf_to_smart_string(smart_string* destination, const char* format, va_list arguments);
VORN_API void qel_printf_to_smart_str(smart_str* destination, const char* format, va_list arguments);

/* `precision` significant digits, plain or with an exponent; below 0 the shortest that read back. Needs precision + 16 bytes, at least 32. */
VORN_API char* qel_gcvt(double value, int precision, char point, char exponent_letter, char* buffer);
/* The magnitude of `value` with `precision` decimals: format 'F' plain, 'e' or 'E' with an exponent. The text lies in the buffer (340 bytes
   more than the precision) and is not terminated. */
VORN_API char* qel_conv_fp(char format, double value, bool add_point, int precision, char point, bool* negative, char* buffer, size_t* length);

#ifdef __cplusplus
/// "Thu, 01 Jan 1970 00:00:00 GMT", whatever the locale is; "" for a time beyond all calendars. Returns `text`.
const char* http_date(time_t time, char (&text)[40]);
#endif
