/* The operators of the language on any operands, and comparison.

   Operator functions return 0, or -1 with an exception pending. The result cell may be the first operand (compound assignment): its old
   value is released after both operands have been read. Objects may answer themselves, so every function can run script code. */
#pragma once

#include "Vorn/base/convert.h"

VORN_API int add_function(qval* result, qval* first, qval* second);
VORN_API int sub_function(qval* result, qval* first, qval* second);
VORN_API int mul_function(qval* result, qval* first, qval* second);
VORN_API int div_function(qval* result, qval* first, qval* second);
VORN_API int mod_function(qval* result, qval* first, qval* second);
VORN_API int pow_function(qval* result, qval* first, qval* second);
VORN_API int shift_left_function(qval* result, qval* first, qval* second);
VORN_API int shift_right_function(qval* result, qval* first, qval* second);
VORN_API int bitwise_or_function(qval* result, qval* first, qval* second);
VORN_API int bitwise_and_function(qval* result, qval* first, qval* second);
VORN_API int bitwise_xor_function(qval* result, qval* first, qval* second);
VORN_API int concat_function(qval* result, qval* first, qval* second);
VORN_API int boolean_xor_function(qval* result, qval* first, qval* second);
VORN_API int bitwise_not_function(qval* result, qval* operand);
VORN_API int boolean_not_function(qval* result, qval* operand);
VORN_API int increment_function(qval* cell);
VORN_API int decrement_function(qval* cell);

/* --- Comparison: -1, 0 or 1. NaN gives 1 both ways, so "greater" is "smaller" with the operands exchanged, never its negation. */
VORN_API int vorn_compare(qval* first, qval* second);
VORN_API int compare_function(qval* result, qval* first, qval* second);
VORN_API int is_equal_function(qval* result, qval* first, qval* second);
VORN_API int is_not_equal_function(qval* result, qval* first, qval* second);
VORN_API int is_smaller_function(qval* result, qval* first, qval* second);
VORN_API int is_smaller_or_equal_function(qval* result, qval* first, qval* second);
VORN_API int vorn_compare_hash_values(qval* first, qval* second);
VORN_API bool vorn_is_identical(qval* first, qval* second);
VORN_API int is_identical_function(qval* result, qval* first, qval* second);
VORN_API int is_not_identical_function(qval* result, qval* first, qval* second);
VORN_API bool vorni_smart_streq(vorn_string* first, vorn_string* second);
VORN_API int vorni_smart_strcmp(vorn_string* first, vorn_string* second);
VORN_API int numeric_compare_function(qval* first, qval* second);
VORN_API int vorn_compare_symbol_tables(vorn_array* first, vorn_array* second);
VORN_API int vorn_compare_arrays(qval* first, qval* second);
VORN_API int vorn_compare_objects(qval* first, qval* second);

/* --- Byte strings. Only the sign of the result is an order; a difference of lengths is clamped to the int range. */
VORN_API int vorn_binary_strcmp(const char* first, size_t first_length, const char* second, size_t second_length);
VORN_API int vorn_binary_strncmp(const char* first, size_t first_length, const char* second, size_t second_length, size_t limit);
VORN_API int vorn_binary_strcasecmp(const char* first, size_t first_length, const char* second, size_t second_length);
VORN_API int vorn_binary_strncasecmp(const char* first, size_t first_length, const char* second, size_t second_length, size_t limit);
VORN_API int vorn_binary_strcasecmp_l(const char* first, size_t first_length, const char* second, size_t second_length);
VORN_API int vorn_binary_strncasecmp_l(const char* first, size_t first_length, const char* second, size_t second_length, size_t limit);
/* Equal but for ASCII letter case: how the language compares names. */
static inline bool vorn_string_equals_bytes_ci(const vorn_string* string, const char* bytes, size_t length)
{
    return string->len == length && vorn_binary_strcasecmp(string->val, length, bytes, length) == 0;
}
static inline bool vorn_string_equals_ci(const vorn_string* first, const vorn_string* second)
{
    return first == second || vorn_string_equals_bytes_ci(first, second->val, second->len);
}
#define vorn_string_equals_literal_ci(string, literal) vorn_string_equals_bytes_ci(string, literal, sizeof(literal) - 1)
VORN_API int vorn_binary_qval_strcmp(qval* first, qval* second);
VORN_API int vorn_binary_qval_strncmp(qval* first, qval* second, qval* limit);
VORN_API int vorn_binary_qval_strcasecmp(qval* first, qval* second);
VORN_API int vorn_binary_qval_strncasecmp(qval* first, qval* second, qval* limit);
VORN_API int string_compare_function(qval* first, qval* second);
VORN_API int string_case_compare_function(qval* first, qval* second);
VORN_API int string_compare_function_ex(qval* first, qval* second, bool case_insensitive);
VORN_API int string_locale_compare_function(qval* first, qval* second);

/* --- Classes. The class itself is not compared: callers test equality first, or use the inline form. */
VORN_API bool vorn_class_implements_interface(const vorn_class_entry* ce, const vorn_class_entry* interface_ce);
VORN_API bool instanceof_function_slow(const vorn_class_entry* ce, const vorn_class_entry* target);
static inline bool instanceof_function(const vorn_class_entry* ce, const vorn_class_entry* target)
{
    return ce == target || instanceof_function_slow(ce, target);
}
