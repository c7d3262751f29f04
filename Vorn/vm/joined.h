/* Instructions that do the work of the one behind them as well.

   Most results are only moved on: `$x = $a + $b` adds into a temporary and copies that to $x, `f($a[$i])` reads into one and copies it
   to the argument. Others are only looked at: the row in `$a[$i][$j]`. Most loops end by counting, comparing and jumping back. There the
   final pass gives the first instruction a handler that does both (vorn_vm_join_instructions). The code stays as it is: the second
   instruction can still be jumped to, and it runs by itself whenever the case is not the plain one. So a joined handler has to know that
   the case is plain before it changes anything that the two instructions would look at. */
#pragma once

#include "Vorn/base/hash.h"
#include "Vorn/base/plain_numbers.h"
#include "Vorn/vm/dimensions.h"
#include "Vorn/vm/execute.h"
#include "Vorn/vm/operands.h"
#include "Vorn/vm/typed.h"

namespace vm {

/// Ends the frame, whose return value is in place, and goes on in its caller. `op` is its VORN_RETURN.
vm_step leave_function(vorn_execute_data* frame, const vorn_op* op);

/// Of one of the first 12 parameters: its mode is in the function's first word.
inline uint32_t quick_send_mode(const vorn_execute_data* call, uint32_t arg_num)
{
    return reinterpret_cast<const uint32_t*>(call->func)[0] >> (2 * arg_num + 6) & 3;
}

/// The cell that the result ends up in. Null: the move is more than a copy, so the two instructions have to run one by one.
template <destination to> inline qval* target(vorn_execute_data* frame, const vorn_op* op)
{
    const vorn_op* move = op + 1;
    qval* cell;
    if constexpr (to == destination::result || to == destination::container) {
        cell = result(frame, op);
    } else if constexpr (to == destination::variable) {
        cell = vorn_frame_slot(frame, move->op1.var);
        if (qval_is_counted(cell)) [[unlikely]] {
            if (cell->type != QVAL_TYPE_REFERENCE || vorn_reference_is_typed(cell->ref) || qval_is_counted(&cell->ref->val)) return nullptr;
            cell = &cell->ref->val;
        }
    } else if constexpr (to == destination::element) {
        const qval *list = qval_deref(vorn_frame_slot(frame, move->op1.var)), *index = vorn_frame_slot(frame, move->op2.var);
        if (list->type_info != QVAL_ARRAY || list->arr->header.refcount > 1 || index->type_info != QVAL_TYPE_LONG) return nullptr;
        if (!vorn_hash_is_packed(list->arr)) return nullptr;
        cell = find_in_list(list->arr, index->lval);
        if (!cell || qval_is_counted(cell)) return nullptr;
    } else if constexpr (to == destination::caller) {
        return frame->return_value;
    } else {
        if (to == destination::unknown_argument && quick_send_mode(frame->call, move->op2.num) & VORN_SEND_BY_REFERENCE) return nullptr;
        cell = vorn_frame_slot(frame->call, move->result.var);
    }
    if (!cell) __builtin_unreachable();
    return cell;
}
/// Goes on when the result is there.
template <destination to> inline vm_step go_on_behind(vorn_execute_data* frame, const vorn_op* op)
{
    if constexpr (to == destination::caller) {
        VM_TAIL leave_function(frame, op + 1);
    } else {
        VM_CONTINUE(frame, op + (to == destination::result || to == destination::container ? 1 : to == destination::element ? 3 : 2));
    }
}

/// Gives the result its value. What the next instruction reads from is lent: its owner keeps it, as no script code runs in between.
template <destination to> inline void hand_over(qval* outcome, const qval* value)
{
    if (value->type == QVAL_TYPE_REFERENCE) [[unlikely]]
        value = &value->ref->val;
    if (to != destination::container) return qval_copy(outcome, value);
    outcome->value = value->value;
    outcome->type_info = value->type;
}
/// Makes a lent operand one that counts, before anything that could take it away from its owner.
inline void keep_container(vorn_execute_data* frame, const vorn_op* op)
{
    if (op->op1_type != VORN_OPERAND_TMP) return;
    qval* container = vorn_frame_slot(frame, op->op1.var);
    if (container->type_info < QVAL_TYPE_STRING || container->type_info > QVAL_TYPE_RESOURCE) return;
    if ((container->counted->type_info & VORN_IMMUTABLE) || container->arr == &executor_globals.symbol_table) return;
    container->type_info |= QVAL_COUNTED | (container->type == QVAL_TYPE_ARRAY || container->type == QVAL_TYPE_OBJECT ? QVAL_COLLECTABLE : 0);
    container->counted->refcount++;
}

/// Whether the value may be the very list that it is moved into: then the list has to be copied first.
template <destination to> inline bool may_be_its_own_list(const qval* value)
{
    if (to != destination::element) return false;
    return (value->type == QVAL_TYPE_REFERENCE ? &value->ref->val : value)->type == QVAL_TYPE_ARRAY;
}

/// Whether releasing the operand destroys what it holds, which is too much for a joined handler.
template <kind K> inline bool is_last_count(const qval* operand)
{
    return is_temporary(K) && qval_is_counted(operand) && operand->counted->refcount == 1;
}

/// Goes on at `next`, behind a change of a variable: runs it here if it is the test that was joined.
template <loop_test test> inline vm_step test_loop(vorn_execute_data* frame, const vorn_op* next)
{
    if constexpr (test.relation) {
        using relation = std::conditional_t<test.relation == VORN_IS_SMALLER, operators::smaller, operators::smaller_or_equal>;
        const qval *left = read<test.left>(frame, next, next->op1), *right = read<test.right>(frame, next, next->op2);
        if (both_int(left, right)) [[likely]]
            VM_DELIVER(frame, next, fused_with_jmpnz, relation::test(left->lval, right->lval));
    }
    VM_CONTINUE(frame, next);
}

} // namespace vm
