/* Properties changed on the spot: op=, ++, --, and =& .

   Integers and floats in a declared slot are changed without a call. A typed slot needs no check for that: the result has the type
   that the slot holds already. An object without cells to change (magic methods) is read, and written again. */
#include "Vorn/base/errors.h"
#include "Vorn/base/opcodes.h"
#include "Vorn/base/operators.h"
#include "Vorn/objects/properties.h"
#include "Vorn/objects/store.h"
#include "Vorn/vm/errors.h"
#include "Vorn/vm/places.h"
#include "Vorn/vm/properties.h"
#include "Vorn/vm/typed.h"
#include "Vorn/vm/variables.h"

bool vm::binds_value(vorn_execute_data* frame, const vorn_op* op)
{
    if (!(op->extended_value & VORN_VALUE_FROM_CALL) || write<FRAME>(frame, (op + 1)->op1)->type == QVAL_TYPE_REFERENCE) return false;
    vorn_error(E_NOTICE, "Only variables should be assigned by reference");
    return true;
}

void vm::bind_property(vorn_execute_data* frame, const vorn_op* op, qval* place, vorn_property_info* typed, bool by_value)
{
    qval *source = write<FRAME>(frame, (op + 1)->op1), *outcome = used_result(frame, op);
    if (typed) {
        const qval* bound
            = by_value ? vorn_assign_to_typed_prop(typed, place, source, frame) : vorn_bind_typed_property_ref(typed, place, source, frame);
        if (outcome && !executor_globals.exception) qval_copy(outcome, bound);
        return;
    }
    // Only a declared slot can be undefined; in a table that word is the chain's.
    if (place->type == QVAL_TYPE_UNDEF) place->uninitialised = 0;
    if (!by_value) return bind_reference(place, make_reference(source), outcome);
    qval value;
    qval_copy_deref(&value, source);
    assign(place, &value, vorn_frame_is_strict(frame), outcome);
}

namespace {
using namespace vm;

/// The property's place, whatever it holds; null for everything that takes the general way.
template <kind C> inline qval* slot_to_change(vorn_execute_data* frame, const vorn_op* op, uint32_t cache_offset)
{
    vorn_object* object = object_to_change<C>(frame, op);
    return C != UNUSED && !object ? nullptr : known_place<place_for::writing>(frame, op, object, cache_offset);
}

/// The value of an object's property as a count of the caller's own; false with an exception pending.
bool read_value(vorn_object* object, vorn_string* name, void** cache, qval* value)
{
    qval buffer;
    qval_set_undef(&buffer);
    const qval* found = object->handlers->read_property(object, name, VORN_ACCESS_READ, cache, &buffer);
    const bool is_usable = !executor_globals.exception;
    if (is_usable) qval_copy_deref(value, found);
    if (found == &buffer) qval_release(&buffer);
    return is_usable;
}

void incdec_overloaded(vorn_object* object, vorn_string* name, void** cache, vorn_execute_data* frame, const vorn_op* op, bool post)
{
    qval value;
    vorn_object_hold(object);
    if (read_value(object, name, cache, &value)) {
        if (post && result_is_used(op)) qval_copy(result(frame, op), &value);
        (op->opcode & 1 ? decrement_function : increment_function)(&value);
        if (!post && result_is_used(op)) qval_copy(result(frame, op), &value);
        if (!executor_globals.exception) object->handlers->write_property(object, name, &value, cache);
        qval_release(&value);
    }
    vorn_object_release(object);
}

// --- ++ and --

void incdec_slow(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    const bool post = op->opcode >= VORN_POST_INC_OBJ;
    property_access access;
    if (access.open(frame, op, op->extended_value)) {
        if (!access.has_object()) {
            access.not_an_object(frame, op, true);
        } else {
            qval* cell = access.offered_cell(VORN_ACCESS_READ_WRITE);
            if (!cell)
                incdec_overloaded(access.object(), access.name, access.cache, frame, op, post);
            else if (cell->type == QVAL_TYPE_ERROR || executor_globals.exception)
                ; // the result stays undefined
            else if (post)
                vorn_post_incdec_property_qval(cell, access.typed(cell), frame, op);
            else
                vorn_pre_incdec_property_qval(cell, access.typed(cell), frame, op);
        }
        access.close();
    }
    release_operands(frame, op);
}

template <kind C, bool post> vm_step incdec(vorn_execute_data* frame, const vorn_op* op)
{
    qval* slot = slot_to_change<C>(frame, op, op->extended_value);
    int64_t changed;
    if (!slot || slot->type != QVAL_TYPE_LONG || __builtin_add_overflow(slot->lval, op->opcode & 1 ? -1 : 1, &changed)) [[unlikely]]
        VM_BECOME(proceed<incdec_slow>);
    if (result_is_used(op)) qval_set_int(result(frame, op), post ? slot->lval : changed);
    slot->lval = changed;
    VM_CONTINUE(frame, op + 1);
}

// --- op=: the operator is the extended value, the site's cache belongs to the data instruction

void assign_op_slow(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    const vorn_op* data = op + 1;
    property_access access;
    if (access.open(frame, op, data->extended_value)) {
        qval operand;
        take_value(&operand, frame, data, data->op1_type, data->op1);
        if (!access.has_object()) {
            access.not_an_object(frame, op, true);
        } else if (!executor_globals.exception) {
            qval* cell = access.offered_cell(VORN_ACCESS_READ_WRITE);
            if (result_is_used(op)) qval_set_null(result(frame, op)); // stays when there is no cell, or none any more
            if (!cell) {
                vorn_binary_assign_op_overloaded_property(access.object(), access.name, access.cache, &operand, frame, op);
            } else if (cell->type != QVAL_TYPE_ERROR && !executor_globals.exception) {
                vorn_property_info* typed = access.typed(cell);
                assign_computed(frame, op, cell, typed, &operand, [&]() -> qval* {
                    qval* found = typed ? cell : access.offered_cell(VORN_ACCESS_WRITE);
                    return found && found->type != QVAL_TYPE_ERROR ? found : nullptr;
                });
            }
        }
        qval_release(&operand);
        access.close();
    } else {
        release(frame, data->op1_type, data->op1);
    }
    release_operands(frame, op);
}

/// `.=` between two strings; the place is known.
template <kind C> [[gnu::noinline]] vm_step append_string(vorn_execute_data* frame, const vorn_op* op)
{
    const vorn_op* data = op + 1;
    qval* place = slot_to_change<C>(frame, op, data->extended_value);
    const qval* tail = cell(frame, data, data->op1_type, data->op1);
    append_to(place, tail->str);
    if (vorn_is_temporary(data->op1_type)) vorn_string_release(tail->str);
    if (result_is_used(op)) qval_copy(result(frame, op), place);
    VM_CONTINUE(frame, op + 2);
}

template <kind C> vm_step assign_op(vorn_execute_data* frame, const vorn_op* op)
{
    const vorn_op* data = op + 1;
    qval* slot = slot_to_change<C>(frame, op, data->extended_value);
    const qval* operand = cell(frame, data, data->op1_type, data->op1);
    if (!slot) [[unlikely]]
        VM_BECOME(proceed<assign_op_slow, 2>);
    if (!compute_numbers(op->extended_value, slot, operand)) {
        if (op->extended_value == VORN_CONCAT && slot->type == QVAL_TYPE_STRING && operand->type == QVAL_TYPE_STRING) VM_BECOME(append_string<C>);
        VM_BECOME(proceed<assign_op_slow, 2>);
    }
    if (result_is_used(op)) qval_copy_value(result(frame, op), slot);
    VM_CONTINUE(frame, op + 2);
}

// --- =&

void assign_reference(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    const vorn_op* data = op + 1;
    property_access access;
    if (access.open(frame, op, op->extended_value)) {
        qval buffer;
        qval_set_undef(&buffer);
        qval* cell = nullptr;
        bool by_value = false;
        if (access.has_object()) {
            by_value = binds_value(frame, op);
            if (!executor_globals.exception) cell = access.cell_for(VORN_ACCESS_WRITE, &buffer);
        } else
            access.not_an_object(frame, op, false);

        if (cell == &buffer) {
            vorn_throw_error(nullptr, "Cannot assign by reference to overloaded object");
            qval_release(&buffer);
        } else if (cell && cell->type != QVAL_TYPE_ERROR) {
            bind_property(frame, op, cell, access.typed(cell), by_value);
        }
        access.close();
    }
    release(frame, data->op1_type, data->op1);
    release_operands(frame, op);
}

} // namespace

void vorn_binary_assign_op_overloaded_property(
    vorn_object* object, vorn_string* name, void** cache, qval* value, vorn_execute_data* frame, const vorn_op* op)
{
    qval old_value, outcome;
    vorn_object_hold(object);
    if (read_value(object, name, cache, &old_value)) {
        qval_set_undef(&outcome);
        if (get_binary_op(static_cast<int>(op->extended_value))(&outcome, &old_value, value) == 0) {
            object->handlers->write_property(object, name, &outcome, cache);
            if (result_is_used(op)) qval_copy(result(frame, op), &outcome);
        }
        qval_release(&outcome);
        qval_release(&old_value);
    }
    vorn_object_release(object);
}

void vorn_pre_incdec_overloaded_property(vorn_object* object, vorn_string* name, void** cache, vorn_execute_data* frame, const vorn_op* op)
{
    incdec_overloaded(object, name, cache, frame, op, false);
}

void vorn_post_incdec_overloaded_property(vorn_object* object, vorn_string* name, void** cache, vorn_execute_data* frame, const vorn_op* op)
{
    incdec_overloaded(object, name, cache, frame, op, true);
}

VM_HANDLERS(VORN_PRE_INC_OBJ, is_container(v.op1) && is_value(v.op2), v.op2 == CONST ? incdec<v.op1, false> : proceed<incdec_slow>)
VM_HANDLERS(VORN_POST_INC_OBJ, is_container(v.op1) && is_value(v.op2), v.op2 == CONST ? incdec<v.op1, true> : proceed<incdec_slow>)
VM_HANDLERS(VORN_ASSIGN_OBJ_OP, is_container(v.op1) && is_value(v.op2), v.op2 == CONST ? assign_op<v.op1> : proceed<assign_op_slow, 2>)
VM_HANDLERS(VORN_ASSIGN_OBJ_REF, is_container(v.op1) && is_value(v.op2) && is_variable(v.data), proceed<assign_reference, 2>)
