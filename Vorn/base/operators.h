/* The operators of the language on any operands, and comparison.

   Operator functions return 0, or -1 with an exception pending. The result cell may be the first operand (compound assignment): its old
   value is released after both operands have been read. Objects may answer themselves, so every function can run script code.
   The structs at the end hold what an operator does to plain numbers; the machine's handlers and the functions share them. */
#pragma once

#include "Vorn/base/convert.h"
#include "Vorn/base/opcodes.h"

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
#define vorn_string_equals_ci(first, second) vorn_string_equals_bytes_ci(first, (second)->val, (second)->len)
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

#ifdef __cplusplus
/* What the operators do to plain numbers. `integers` is false when the exact result is no integer; the result is then that of `doubles`. */
namespace operators {

struct add {
    static constexpr uint8_t opcode = VORN_ADD;
    static constexpr char symbol[] = "+";
    static bool integers(int64_t a, int64_t b, int64_t* result) { return !__builtin_add_overflow(a, b, result); }
    static double doubles(double a, double b) { return a + b; }
};
struct sub {
    static constexpr uint8_t opcode = VORN_SUB;
    static constexpr char symbol[] = "-";
    static bool integers(int64_t a, int64_t b, int64_t* result) { return !__builtin_sub_overflow(a, b, result); }
    static double doubles(double a, double b) { return a - b; }
};
struct mul {
    static constexpr uint8_t opcode = VORN_MUL;
    static constexpr char symbol[] = "*";
    static bool integers(int64_t a, int64_t b, int64_t* result) { return !__builtin_mul_overflow(a, b, result); }
    static double doubles(double a, double b) { return a * b; }
};
/* The integer operators that cannot fail. */
struct bitwise_or {
    static constexpr uint8_t opcode = VORN_BW_OR;
    static constexpr char symbol[] = "|";
    static int64_t apply(int64_t a, int64_t b) { return a | b; }
};
struct bitwise_and {
    static constexpr uint8_t opcode = VORN_BW_AND;
    static constexpr char symbol[] = "&";
    static int64_t apply(int64_t a, int64_t b) { return a & b; }
};
struct bitwise_xor {
    static constexpr uint8_t opcode = VORN_BW_XOR;
    static constexpr char symbol[] = "^";
    static int64_t apply(int64_t a, int64_t b) { return a ^ b; }
};
/* Comparisons of plain numbers; false with a NaN except for not_equal. */
struct equal {
    static bool test(auto a, auto b) { return a == b; }
    static bool order(int three_way) { return three_way == 0; }
};
struct not_equal {
    static bool test(auto a, auto b) { return a != b; }
    static bool order(int three_way) { return three_way != 0; }
};
struct smaller {
    static bool test(auto a, auto b) { return a < b; }
    static bool order(int three_way) { return three_way < 0; }
};
struct smaller_or_equal {
    static bool test(auto a, auto b) { return a <= b; }
    static bool order(int three_way) { return three_way <= 0; }
};

/* Both tags in one number, for one branch or one switch. */
constexpr unsigned pair(unsigned a, unsigned b) { return a << 4 | b; }
inline unsigned pair(const qval* a, const qval* b) { return pair(a->type, b->type); }
constexpr unsigned int_int = pair(QVAL_TYPE_LONG, QVAL_TYPE_LONG), int_double = pair(QVAL_TYPE_LONG, QVAL_TYPE_DOUBLE);
constexpr unsigned double_int = pair(QVAL_TYPE_DOUBLE, QVAL_TYPE_LONG), double_double = pair(QVAL_TYPE_DOUBLE, QVAL_TYPE_DOUBLE);

/* +, - and * of two plain numbers; false when an operand is something else. The result may be one of the operands. */
template <class Operator> [[gnu::always_inline]] inline bool numbers(qval* result, const qval* a, const qval* b)
{
    if (a->type == QVAL_TYPE_LONG) {
        if (b->type == QVAL_TYPE_LONG) [[likely]] {
            int64_t x = a->lval, y = b->lval, exact;
            if (Operator::integers(x, y, &exact)) [[likely]]
                qval_set_int(result, exact);
            else
                qval_set_double(result, Operator::doubles((double)x, (double)y));
            return true;
        }
        if (b->type == QVAL_TYPE_DOUBLE) {
            qval_set_double(result, Operator::doubles((double)a->lval, b->dval));
            return true;
        }
        return false;
    }
    if (a->type != QVAL_TYPE_DOUBLE || (b->type != QVAL_TYPE_LONG && b->type != QVAL_TYPE_DOUBLE)) return false;
    qval_set_double(result, Operator::doubles(a->dval, b->type == QVAL_TYPE_DOUBLE ? b->dval : (double)b->lval));
    return true;
}
/* A comparison of two plain numbers: its outcome, or -1 when an operand is something else. */
template <class Relation> [[gnu::always_inline]] inline int relation(const qval* a, const qval* b)
{
    if (a->type == QVAL_TYPE_LONG) {
        if (b->type == QVAL_TYPE_LONG) [[likely]]
            return Relation::test(a->lval, b->lval);
        return b->type == QVAL_TYPE_DOUBLE ? (int)Relation::test((double)a->lval, b->dval) : -1;
    }
    if (a->type != QVAL_TYPE_DOUBLE) return -1;
    if (b->type == QVAL_TYPE_DOUBLE) return Relation::test(a->dval, b->dval);
    return b->type == QVAL_TYPE_LONG ? (int)Relation::test(a->dval, (double)b->lval) : -1;
}
} // namespace operators
#endif
