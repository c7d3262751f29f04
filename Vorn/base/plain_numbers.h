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
