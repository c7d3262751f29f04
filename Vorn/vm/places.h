/* Writing to variables and elements when script code may run on the way: in warnings, conversions, operators, destructors.

   A VAR operand that was fetched for writing holds the bare address of a cell inside an array or object, which script code can
   free or move. Such an instruction goes in this order: secure_target(), then its key, then its value, each with its warnings,
   then it looks the cell up, and nothing runs between that and the store. */
#pragma once

#include "Vorn/base/operators.h"
#include "Vorn/base/owned.h"
#include "Vorn/compiler/op_array.h"
#include "Vorn/vm/operands.h"
#include "Vorn/vm/typed.h"

namespace vm {

/// Puts a reference in the place of the bare address, so that the operand owns a share of the cell. If the cell is gone
/// afterwards, the write goes nowhere. The operand is released as usual at the end.
void secure_indirect_target(vorn_execute_data* frame, const vorn_op* op);
inline void secure_target(vorn_execute_data* frame, const vorn_op* op)
{
    if (op->op1_type == VORN_OPERAND_VAR && vorn_frame_slot(frame, op->op1.var)->type == QVAL_TYPE_INDIRECT) secure_indirect_target(frame, op);
}

/// Before the write: script code may have copied an array that holds the secured element, and with it the reference made here. The
/// element gets one of its own again.
void leave_copies_alone(vorn_execute_data* frame, const vorn_op* op);

/// The container of a fetched cell is about to go: the value goes on as a copy, and what is written to it is lost.
inline void outlive_container(qval* fetched)
{
    if (fetched->type == QVAL_TYPE_INDIRECT) qval_copy(fetched, fetched->indirect);
}

/// An operand's value as a count of the caller's own: temporaries are used up, references give their value, an undefined
/// variable warns and is null.
inline void take_value(qval* target, vorn_execute_data* frame, const vorn_op* op, uint8_t type, vorn_operand operand)
{
    qval* found = cell(frame, op, type, operand);
    switch (type) {
    case VORN_OPERAND_TMP: qval_copy_value(target, found); break;
    case VORN_OPERAND_VAR: store<VAR>(target, found); break;
    case VORN_OPERAND_CV:
        if (found->type == QVAL_TYPE_UNDEF) found = vorn_warn_undefined_variable(operand.var);
        [[fallthrough]];
    default: qval_copy_deref(target, found);
    }
}

inline qval* used_result(vorn_execute_data* frame, const vorn_op* op) { return result_is_used(op) ? result(frame, op) : nullptr; }

/// `cell op= operand` for +, - and * on two integers or two floats. False, with nothing done, for everything else.
inline bool compute_numbers(uint32_t operation, qval* cell, const qval* operand)
{
    if (both_int(cell, operand)) {
        int64_t exact = 0;
        if (operation == VORN_ADD       ? __builtin_add_overflow(cell->lval, operand->lval, &exact)
                : operation == VORN_SUB ? __builtin_sub_overflow(cell->lval, operand->lval, &exact)
                                        : operation != VORN_MUL || __builtin_mul_overflow(cell->lval, operand->lval, &exact)) [[unlikely]]
            return false;
        cell->lval = exact;
        return true;
    }
    if (!both_double(cell, operand)) return false;
    if (operation == VORN_ADD)
        cell->dval += operand->dval;
    else if (operation == VORN_SUB)
        cell->dval -= operand->dval;
    else if (operation == VORN_MUL)
        cell->dval *= operand->dval;
    else
        return false;
    return true;
}

/// Whether `left op= right` can be computed in the left cell itself: nothing in it runs script code.
inline bool computes_in_place(uint32_t operation, const qval* left, const qval* right)
{
    const uint8_t simple = operation == VORN_CONCAT ? QVAL_TYPE_STRING : QVAL_TYPE_DOUBLE;
    if (left->type == QVAL_TYPE_ARRAY) return operation == VORN_ADD && right->type == QVAL_TYPE_ARRAY;
    return left->type <= simple && right->type <= simple;
}

/// `.=` of a string cell. A string that nobody else holds grows in place, so that a loop of them takes linear time.
inline void append_to(qval* cell, const vorn_string* tail)
{
    vorn_string* string = cell->str;
    if (vorn_string_is_unshared(string)) {
        cell->str = vorn_string_append(string, tail->val, tail->len);
    } else {
        qval_set_new_string(cell, vorn_string_concat2(string->val, string->len, tail->val, tail->len));
        vorn_string_release(string);
    }
}

/// Whether the right side of `left .= right` has to be made a text before it can be appended.
inline bool needs_text(uint32_t operation, const qval* left, const qval* right)
{
    return operation == VORN_CONCAT && left->type <= QVAL_TYPE_STRING && right->type != QVAL_TYPE_LONG && right->type != QVAL_TYPE_STRING
        && (right->type != QVAL_TYPE_OBJECT || !right->obj->handlers->do_operation);
}

/// `cell op= operand` with the operator in op->extended_value, and the outcome into a used result. `property` is the cell's if that has a
/// type, the operand the caller's own. find_again() gives the cell after script code has run, or null when it is gone.
template <typename Find>
void assign_computed(vorn_execute_data* frame, const vorn_op* op, qval* cell, vorn_property_info* property, qval* operand, Find&& find_again)
{
    qval *outcome = used_result(frame, op), *current = qval_deref(cell), converted;
    string_ref text;
    if (needs_text(op->extended_value, current, operand)) [[unlikely]] {
        text = string_ref(qval_get_string(operand)); // first: what this appends to the cell itself stays, and the cell's string can grow
        qval_set_string(&converted, text);
        operand = &converted; // the object itself goes last: its destructor may append, too
        cell = executor_globals.exception ? nullptr : find_again();
        if (!cell) return;
        current = qval_deref(cell);
    }
    const auto is_typed = [&] { return property || (cell != current && vorn_reference_is_typed(cell->ref)); };
    const binary_op_type compute = op->extended_value == VORN_CONCAT ? concat_function : get_binary_op(op->extended_value);
    // A string stays one, and an array: no type can object.
    if (computes_in_place(op->extended_value, current, operand) && (current->type >= QVAL_TYPE_STRING || !is_typed())) {
        compute(current, current, operand);
        if (outcome) qval_copy(outcome, current);
        return;
    }
    const bool strict = vorn_frame_is_strict(frame);
    qval left, computed;
    qval_copy(&left, current);
    qval_set_undef(&computed);
    const bool done = compute(&computed, &left, operand) == 0;
    qval_release(&left);
    qval* target = done ? find_again() : nullptr;
    if (target && (!property || target->type == QVAL_TYPE_REFERENCE || vorn_verify_property_type(property, &computed, strict)))
        assign(target, &computed, strict, outcome);
    else
        qval_release(&computed);
}

/// Finishes a fetch of an element as a read: what FETCH_DIM_FUNC_ARG and FETCH_LIST_W turn into for a mere value.
vm_step fetch_for_reading(vorn_execute_data* frame, const vorn_op* op);

} // namespace vm
