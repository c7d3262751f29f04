/* Values of one type read as another, numeric strings, setting values with size suffixes, ASCII letter case, substring search.

   Conversions follow references. Those of arrays warn and those of objects run the object's cast handler, so they can run script code.
   Type targets: QVAL_TYPE_LONG, _DOUBLE, _STRING, _BOOL and QVAL_TYPE_NUMBER. */
#pragma once

#include <math.h>

#include "Vorn/base/hash.h"
#include "Vorn/base/string.h"

enum { QVAL_TYPE_NUMBER = 18 /* cast target: int or float */ };

/* --- Numeric strings: 0, QVAL_TYPE_LONG or QVAL_TYPE_DOUBLE. Blanks on both sides are part of a number; with `allow_errors` a numeric
   prefix is enough, and `trailing_data` tells when there was more. Any output may be null. */
VORN_API uint8_t _is_numeric_string_ex(
    const char* text, size_t length, int64_t* integer, double* number, bool allow_errors, int* overflow, bool* trailing_data);
VORN_API uint8_t is_numeric_str_function(const vorn_string* string, int64_t* integer, double* number);
static inline uint8_t vorn_numeric_string(const char* text, size_t length, int64_t* integer, double* number, bool allow_errors, bool* trailing_data)
{
    if (*text > '9') return 0;
    return _is_numeric_string_ex(text, length, integer, number, allow_errors, 0, trailing_data);
}

/* --- Reading a value as another type */
VORN_API int64_t qval_get_long_func(qval* value);
VORN_API double qval_get_double_func(qval* value);
VORN_API vorn_string* qval_get_string_func(qval* value); /* the caller owns it */
VORN_API vorn_string* qval_try_get_string_func(qval* value); /* null: an exception is pending */
VORN_API int vorn_is_true(qval* value);
VORN_API int vorn_object_is_true(qval* object);

VORN_API int64_t vorn_dval_to_lval_slow(double number); /* magnitudes from 2^63 on: modulo 2^64 */
static inline bool vorn_double_fits_int(double number) { return number >= -9223372036854775808.0 && number < 9223372036854775808.0; }
static inline int64_t vorn_dval_to_lval(double number)
{
    if (VORN_LIKELY(vorn_double_fits_int(number))) return (int64_t)number;
    return isfinite(number) ? vorn_dval_to_lval_slow(number) : 0;
}
static inline int64_t vorn_dval_to_lval_saturated(double number)
{
    if (VORN_LIKELY(vorn_double_fits_int(number))) return (int64_t)number;
    return !isfinite(number) ? 0 : number > 0 ? INT64_MAX : INT64_MIN;
}

static inline int64_t qval_get_long(qval* value) { return value->type == QVAL_TYPE_LONG ? value->lval : qval_get_long_func(value); }
static inline double qval_get_double(qval* value) { return value->type == QVAL_TYPE_DOUBLE ? value->dval : qval_get_double_func(value); }
static inline vorn_string* qval_get_string(qval* value)
{
    return value->type == QVAL_TYPE_STRING ? vorn_string_hold(value->str) : qval_get_string_func(value);
}
static inline bool qval_is_true(qval* value)
{
    if (value->type <= QVAL_TYPE_TRUE) return value->type == QVAL_TYPE_TRUE;
    return value->type == QVAL_TYPE_LONG ? value->lval != 0 : vorn_is_true(value) != 0;
}
/* The string of a value for a short look: nothing is counted when the value is one. Give `temporary` to vorn_string_release_if_any afterwards. */
static inline vorn_string* qval_get_tmp_string(qval* value, vorn_string** temporary)
{
    *temporary = 0;
    return value->type == QVAL_TYPE_STRING ? value->str : (*temporary = qval_get_string_func(value));
}
static inline vorn_string* qval_try_get_tmp_string(qval* value, vorn_string** temporary)
{
    *temporary = 0;
    return value->type == QVAL_TYPE_STRING ? value->str : (*temporary = qval_try_get_string_func(value));
}
static inline void vorn_string_release_if_any(vorn_string* temporary)
{
    if (temporary) vorn_string_release(temporary);
}

/* --- Converting a cell in place */

/* Turns a reference into its value: moved out when only this cell has it, else copied. Other values stay. */
static inline void unwrap_reference(qval* cell)
{
    if (cell->type != QVAL_TYPE_REFERENCE) return;
    vorn_reference* reference = cell->ref;
    qval_copy_value(cell, &reference->val);
    if (--reference->header.refcount == 0)
        vorn_efree_size(reference, sizeof *reference);
    else
        qval_hold(cell);
}
VORN_API void convert_to_null(qval* cell);
VORN_API void convert_to_boolean(qval* cell);
VORN_API void convert_to_long(qval* cell);
VORN_API void convert_to_long_base(qval* cell, int base);
VORN_API void convert_to_double(qval* cell);
VORN_API void _convert_to_string(qval* cell);
VORN_API bool _try_convert_to_string(qval* cell); /* false: an exception is pending, the cell is as it was */
VORN_API void convert_scalar_to_number(qval* cell);
VORN_API void convert_to_array(qval* cell);
VORN_API void convert_to_object(qval* cell);
static inline void convert_to_string(qval* cell)
{
    if (cell->type != QVAL_TYPE_STRING) _convert_to_string(cell);
}
static inline bool try_convert_to_string(qval* cell) { return cell->type == QVAL_TYPE_STRING || _try_convert_to_string(cell); }

/* --- Names of types: of a type tag; of a value, for messages */
VORN_API const char* vorn_get_type_by_const(int type);
VORN_API const char* vorn_qval_type_name(const qval* value);

/* --- Numbers as text */
VORN_API vorn_string* vorn_long_to_str(int64_t number);
VORN_API vorn_string* vorn_double_to_str(double number); /* with the "precision" setting, as echo prints it */
VORN_API void vorn_locale_sprintf_double(qval* cell);
/* Writes the digits backwards from `end`, which receives the NUL; returns the first one. 21 bytes are enough. */
VORN_API char* vorn_print_long_to_buf(char* end, int64_t number);
VORN_API char* vorn_print_ulong_to_buf(char* end, uint64_t number);

/* --- Setting values: "128M", "0x10". A length of 0 means that the text ends with a NUL. */
VORN_API int vorn_atoi(const char* text, size_t length);
VORN_API int64_t vorn_atol(const char* text, size_t length);

/* The value of a hexadecimal digit, -1 for any other character. */
static inline int vorn_hex_digit(char character)
{
    if (character >= '0' && character <= '9') return character - '0';
    character |= 0x20;
    return character >= 'a' && character <= 'f' ? character - 'a' + 10 : -1;
}

/* --- Letter case, ASCII only and independent of the locale */
static inline char vorn_tolower_ascii(char character) { return character >= 'A' && character <= 'Z' ? (char)(character + 32) : character; }
static inline char vorn_toupper_ascii(char character) { return character >= 'a' && character <= 'z' ? (char)(character - 32) : character; }
VORN_API char* vorn_str_tolower_copy(char* destination, const char* source, size_t length);
VORN_API char* vorn_str_tolower_dup(const char* source, size_t length);
VORN_API void vorn_str_tolower(char* bytes, size_t length);
VORN_API void vorn_str_toupper(char* bytes, size_t length);
VORN_API char* vorn_str_tolower_dup_ex(const char* source, size_t length); /* null: nothing to change */
VORN_API vorn_string* vorn_string_tolower_ex(vorn_string* string, bool persistent); /* the string itself, held, when nothing changes */
static inline vorn_string* vorn_string_tolower(vorn_string* string) { return vorn_string_tolower_ex(string, false); }
VORN_API vorn_string* vorn_string_toupper(vorn_string* string); /* likewise */

/* --- Searching bytes */
VORN_API const char* vorn_memnstr_ex(const char* haystack, const char* needle, size_t needle_length, const char* end);
VORN_API const char* vorn_memnrstr_ex(const char* haystack, const char* needle, size_t needle_length, const char* end);
/* The same for any lengths, with short cuts for small ones; an empty needle is found at the start (at the end backwards). */
VORN_API const char* vorn_memnstr(const char* haystack, const char* needle, size_t needle_length, const char* end);
VORN_API const char* vorn_memnrstr(const char* haystack, const char* needle, size_t needle_length, const char* end);

/* Cuts the last part of a path off, in place: "/" and "." stand for nothing left. The new length. */
VORN_API size_t vorn_dirname(char* path, size_t length);
