/* Arithmetic, bitwise and boolean operators.

   Each handler does plain numbers itself and touches nothing but the three cells; everything else goes to the operator function,
   which knows the language's rules. */
#include "Vorn/base/operators.h"
#include "Vorn/base/plain_numbers.h"
#include "Vorn/vm/joined.h"

namespace {
using namespace vm;

using operator_function = int (*)(qval* result, qval* left, qval* right);

template <operator_function apply> [[gnu::noinline]] vm_step binary_slow(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    auto [left, right] = values(frame, op);
    if (op->extended_value == VORN_OPERANDS_EXCHANGED) std::swap(left, right);
    apply(result(frame, op), left, right);
    release_operands(frame, op);
    VM_RESUME(frame);
}

/// Overflow, an integer with a float, and numbers behind references.
template <class Operator, operator_function apply> [[gnu::noinline]] vm_step numeric_mixed(vorn_execute_data* frame, const vorn_op* op)
{
    const auto [left, right] = numbers_behind(frame, op);
    if (!operators::numbers<Operator>(result(frame, op), left, right)) VM_BECOME(binary_slow<apply>);
    release_operands(frame, op);
    VM_CONTINUE(frame, op + 1);
}

/// +, - and *.
template <class Operator, operator_function apply, kind A, kind B, destination to> vm_step numeric(vorn_execute_data* frame, const vorn_op* op)
{
    const qval *left = read<A>(frame, op, op->op1), *right = read<B>(frame, op, op->op2);
    qval* outcome = target<to>(frame, op);
    if (!outcome) [[unlikely]]
        VM_BECOME(numeric<Operator, apply, A, B, destination::result>);
    if (both_int(left, right)) [[likely]] {
        if (int64_t exact; Operator::integers(left->lval, right->lval, &exact)) [[likely]] {
            qval_set_int(outcome, exact);
            VM_TAIL go_on_behind<to>(frame, op);
        }
    } else if (both_double(left, right)) {
        qval_set_double(outcome, Operator::doubles(left->dval, right->dval));
        VM_TAIL go_on_behind<to>(frame, op);
    }
    VM_BECOME(numeric_mixed<Operator, apply>);
}

template <kind A, kind B, destination to> vm_step divide(vorn_execute_data* frame, const vorn_op* op)
{
    const qval *left = read<A>(frame, op, op->op1), *right = read<B>(frame, op, op->op2);
    qval* outcome = target<to>(frame, op);
    if (!outcome) [[unlikely]]
        VM_BECOME(divide<A, B, destination::result>);
    if (both_int(left, right)) {
        // 0 and -1 are the divisors the machine's division cannot take in every case.
        if (static_cast<uint64_t>(right->lval) + 1 > 1) [[likely]] {
            const int64_t quotient = left->lval / right->lval;
            if (quotient * right->lval == left->lval)
                qval_set_int(outcome, quotient);
            else
                qval_set_double(outcome, static_cast<double>(left->lval) / static_cast<double>(right->lval));
            VM_TAIL go_on_behind<to>(frame, op);
        }
    } else if ((left->type == QVAL_TYPE_DOUBLE || left->type == QVAL_TYPE_LONG)
        && (right->type == QVAL_TYPE_DOUBLE || right->type == QVAL_TYPE_LONG)) {
        const double divisor = right->type == QVAL_TYPE_DOUBLE ? right->dval : static_cast<double>(right->lval);
        if (divisor != 0) [[likely]] {
            qval_set_double(outcome, (left->type == QVAL_TYPE_DOUBLE ? left->dval : static_cast<double>(left->lval)) / divisor);
            VM_TAIL go_on_behind<to>(frame, op);
        }
    }
    VM_BECOME(binary_slow<div_function>);
}

/// Integers behind references.
template <class Operator, operator_function apply> [[gnu::noinline]] vm_step integral_referenced(vorn_execute_data* frame, const vorn_op* op)
{
    const auto [left, right] = numbers_behind(frame, op);
    int64_t outcome;
    if (!both_int(left, right) || !Operator::integers(left->lval, right->lval, &outcome)) VM_BECOME(binary_slow<apply>);
    qval_set_int(result(frame, op), outcome);
    release_operands(frame, op);
    VM_CONTINUE(frame, op + 1);
}

template <class Operator, operator_function apply, kind A, kind B, destination to> vm_step integral(vorn_execute_data* frame, const vorn_op* op)
{
    const qval *left = read<A>(frame, op, op->op1), *right = read<B>(frame, op, op->op2);
    qval* outcome = target<to>(frame, op);
    if (int64_t exact; outcome && both_int(left, right) && Operator::integers(left->lval, right->lval, &exact)) [[likely]] {
        qval_set_int(outcome, exact);
        VM_TAIL go_on_behind<to>(frame, op);
    }
    VM_BECOME(integral_referenced<Operator, apply>);
}

VM_COLD vm_step bitwise_not_slow(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    bitwise_not_function(result(frame, op), value(frame, op, op->op1_type, op->op1));
    release(frame, op->op1_type, op->op1);
    VM_RESUME(frame);
}

template <kind A> vm_step bitwise_not(vorn_execute_data* frame, const vorn_op* op)
{
    const qval* operand = read<A>(frame, op, op->op1);
    if (operand->type_info == QVAL_TYPE_LONG) [[likely]] {
        qval_set_int(result(frame, op), ~operand->lval);
        VM_CONTINUE(frame, op + 1);
    }
    VM_BECOME(bitwise_not_slow);
}

template <bool negated> [[gnu::noinline]] vm_step truth_slow(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    const bool truth = qval_is_true(value(frame, op, op->op1_type, op->op1));
    release(frame, op->op1_type, op->op1);
    qval_set_bool(result(frame, op), truth != negated);
    VM_RESUME(frame);
}

/// (bool) and !.
template <bool negated, kind A> vm_step truth(vorn_execute_data* frame, const vorn_op* op)
{
    const qval* operand = read<A>(frame, op, op->op1);
    bool truth;
    if (operand->type_info == QVAL_TYPE_LONG)
        truth = operand->lval != 0;
    else if (operand->type_info <= QVAL_TYPE_TRUE && operand->type_info != QVAL_TYPE_UNDEF) [[likely]]
        truth = operand->type_info == QVAL_TYPE_TRUE;
    else
        VM_BECOME(truth_slow<negated>);
    qval_set_bool(result(frame, op), truth != negated);
    VM_CONTINUE(frame, op + 1);
}

} // namespace

VM_HANDLERS(VORN_ADD, is_computation(v), numeric<operators::add, add_function, folded_frame(v.op1), folded_frame(v.op2), v.to>)
VM_HANDLERS(VORN_SUB, is_computation(v), numeric<operators::sub, sub_function, folded_frame(v.op1), folded_frame(v.op2), v.to>)
VM_HANDLERS(VORN_MUL, is_computation(v), numeric<operators::mul, mul_function, folded_frame(v.op1), folded_frame(v.op2), v.to>)
VM_HANDLERS(VORN_DIV, is_computation(v), divide<folded_frame(v.op1), folded_frame(v.op2), v.to>)
VM_HANDLERS(VORN_POW, is_binary(v), binary_slow<pow_function>)
VM_HANDLERS(VORN_MOD, is_computation(v), integral<operators::modulo, mod_function, folded_frame(v.op1), folded_frame(v.op2), v.to>)
VM_HANDLERS(VORN_SL, is_computation(v), integral<operators::shift_left, shift_left_function, folded_frame(v.op1), folded_frame(v.op2), v.to>)
VM_HANDLERS(VORN_SR, is_computation(v), integral<operators::shift_right, shift_right_function, folded_frame(v.op1), folded_frame(v.op2), v.to>)
VM_HANDLERS(VORN_BW_OR, is_computation(v), integral<operators::bitwise_or, bitwise_or_function, folded_frame(v.op1), folded_frame(v.op2), v.to>)
VM_HANDLERS(VORN_BW_AND, is_computation(v), integral<operators::bitwise_and, bitwise_and_function, folded_frame(v.op1), folded_frame(v.op2), v.to>)
VM_HANDLERS(VORN_BW_XOR, is_computation(v), integral<operators::bitwise_xor, bitwise_xor_function, folded_frame(v.op1), folded_frame(v.op2), v.to>)
VM_HANDLERS(VORN_BOOL_XOR, is_binary(v), binary_slow<boolean_xor_function>)
VM_HANDLERS(VORN_BW_NOT, is_value(v.op1), bitwise_not<folded_frame(v.op1)>)
VM_HANDLERS(VORN_BOOL, is_value(v.op1), truth<false, folded_frame(v.op1)>)
VM_HANDLERS(VORN_BOOL_NOT, is_value(v.op1), truth<true, folded_frame(v.op1)>)
