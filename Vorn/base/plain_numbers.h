/* What the operators do to plain numbers, which the machine's handlers and the operator functions share. C++ only.

   `integers` is false when the exact result is no integer; the result is then that of `doubles`. */
#pragma once

#include "Vorn/base/opcodes.h"
#include "Vorn/base/value.h"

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
/* Operators of integers alone; `integers` is false when they refuse the right side. */
struct modulo {
    static constexpr uint8_t opcode = VORN_MOD;
    static constexpr char symbol[] = "%";
    static bool integers(int64_t a, int64_t b, int64_t* result)
    {
        if (b) *result = b == -1 ? 0 : a % b;
        return b != 0;
    }
};
struct shift_left {
    static constexpr uint8_t opcode = VORN_SL;
    static constexpr char symbol[] = "<<";
    static bool integers(int64_t a, int64_t b, int64_t* result)
    {
        const bool is_usual = (uint64_t)b < 64;
        *result = is_usual ? (int64_t)((uint64_t)a << b) : 0;
        return is_usual || b > 0;
    }
};
struct shift_right {
    static constexpr uint8_t opcode = VORN_SR;
    static constexpr char symbol[] = ">>";
    static bool integers(int64_t a, int64_t b, int64_t* result)
    {
        const bool is_usual = (uint64_t)b < 64;
        *result = a >> (is_usual ? b : 63);
        return is_usual || b > 0;
    }
};
/* These have `apply` for the bytes of strings, too. */
template <class Operator> struct bitwise {
    static bool integers(int64_t a, int64_t b, int64_t* result)
    {
        *result = Operator::apply(a, b);
        return true;
    }
};
struct bitwise_or : bitwise<bitwise_or> {
    static constexpr uint8_t opcode = VORN_BW_OR;
    static constexpr char symbol[] = "|";
    static int64_t apply(int64_t a, int64_t b) { return a | b; }
};
struct bitwise_and : bitwise<bitwise_and> {
    static constexpr uint8_t opcode = VORN_BW_AND;
    static constexpr char symbol[] = "&";
    static int64_t apply(int64_t a, int64_t b) { return a & b; }
};
struct bitwise_xor : bitwise<bitwise_xor> {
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
