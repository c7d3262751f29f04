/* Printing values, and formatting into request memory.

   Formats are the runtime's, which the engine reaches through its callbacks. A maximum length of 0 means no limit. */
#pragma once

#include "Vorn/base/executor_globals.h"
#include "Vorn/base/smart_str.h"

/* The length; the buffer is new. */
VORN_API size_t vorn_vspprintf(char** buffer, size_t maximum, const char* format, va_list arguments);
VORN_API size_t vorn_spprintf(char** buffer, size_t maximum, const char* format, ...) VORN_FORMAT(3, 4);
VORN_API size_t vorn_spprintf_unchecked(char** buffer, size_t maximum, const char* format, ...);
VORN_API vorn_string* vorn_vstrpprintf(size_t maximum, const char* format, va_list arguments);
VORN_API vorn_string* vorn_strpprintf(size_t maximum, const char* format, ...) VORN_FORMAT(2, 3);
/* For the formatter's own conversions, which the compiler does not know. */
VORN_API vorn_string* vorn_strpprintf_unchecked(size_t maximum, const char* format, ...);

/* True when `copy` received the string form of a value that is no string. */
VORN_API int vorn_make_printable_qval(qval* value, qval* copy);
VORN_API size_t vorn_print_qval(qval* value, int indent);
VORN_API void vorn_print_qval_r(qval* value, int indent);
VORN_API vorn_string* vorn_print_qval_r_to_str(qval* value, int indent);
VORN_API void vorn_print_flat_qval_r(qval* value);
