/* Assignment to variables: =, =& and the compound forms. */
#include "Vorn/base/errors.h"
#include "Vorn/base/operators.h"
#include "Vorn/compiler/op_array.h"
#include "Vorn/vm/dimensions.h"
#include "Vorn/vm/joined.h"
#include "Vorn/vm/places.h"
#include "Vorn/vm/properties.h"
#include "Vorn/vm/typed.h"

namespace {

/// The typed property whose cell `fetch` has found for the instruction behind it; null when it is another kind of cell.
vorn_property_info* fetched_property(vorn_execute_data* frame, const vorn_op* fetch, qval* cell)
{
    switch (fetch->opcode) {
    case VORN_FETCH_OBJ_W:
    case VORN_FETCH_OBJ_RW:
    case VORN_FETCH_OBJ_FUNC_ARG:
    case VORN_FETCH_OBJ_UNSET: {
        const qval* object = &frame->This;
        if (fetch->op1_type != VORN_OPERAND_UNUSED) object = qval_deref(qval_follow_indirect(vorn_frame_slot(frame, fetch->op1.var)));
        return object->type == QVAL_TYPE_OBJECT ? vorn_get_typed_property_info_for_slot(object->obj, cell) : nullptr;
    }
    case VORN_FETCH_STATIC_PROP_W:
    case VORN_FETCH_STATIC_PROP_RW:
    case VORN_FETCH_STATIC_PROP_FUNC_ARG:
    case VORN_FETCH_STATIC_PROP_UNSET: return vm::typed_static_property(frame, fetch, cell);
    default: return nullptr;
    }
}

/// The instruction whose result `op` works on; null for the element of a loop.
const vorn_op* fetch_for(const vorn_execute_data* frame, const vorn_op* op)
{
    const vorn_op* fetch = op;
    while (--fetch >= frame->func->op_array.opcodes)
        if (fetch->result_type == VORN_OPERAND_VAR && fetch->result.var == op->op1.var) return fetch;
    return nullptr;
}
} // namespace

void vm::secure_indirect_target(vorn_execute_data* frame, const vorn_op* op)
{
    qval *slot = vorn_frame_slot(frame, op->op1.var), *cell = slot->indirect;
    slot->u2 = cell->type != QVAL_TYPE_REFERENCE;
    if (slot->u2) {
        // A typed property must go on being respected by whoever gets hold of its reference.
        vorn_property_info* property = fetched_property(frame, fetch_for(frame, op), cell);
        vorn_reference* reference = make_reference(cell);
        if (property) vorn_ref_add_type_source(&reference->sources, property);
    }
    cell->ref->header.refcount++;
    qval_set_reference(slot, cell->ref);
}

namespace {

/// The element that `fetch` has found, once more by its keys. Null when it is gone, or has keys that were used up. The arrays on the way are
/// separated; `copied` tells that one had to be.
qval* find_again(vorn_execute_data* frame, const vorn_op* fetch, bool* copied)
{
    using namespace vm;
    const bool is_element = fetch && (fetch->opcode == VORN_FETCH_DIM_W || fetch->opcode == VORN_FETCH_DIM_RW);
    if (!is_element || (fetch->op2_type != VORN_OPERAND_CONST && fetch->op2_type != VORN_OPERAND_CV)) return nullptr;
    qval* container
        = fetch->op1_type == VORN_OPERAND_CV ? vorn_frame_slot(frame, fetch->op1.var) : find_again(frame, fetch_for(frame, fetch), copied);
    const qval* key = qval_deref(cell(frame, fetch, fetch->op2_type, fetch->op2));
    if (container) container = qval_deref(container);
    if (!container || container->type != QVAL_TYPE_ARRAY || key->type > QVAL_TYPE_STRING) return nullptr;
    *copied |= container->arr->header.refcount > 1;
    return find_element(vorn_array_separate(container), normalise_key(key));
}
} // namespace

void vm::leave_copies_alone(vorn_execute_data* frame, const vorn_op* op)
{
    qval* slot = vorn_frame_slot(frame, op->op1.var);
    if (op->op1_type != VORN_OPERAND_VAR || slot->type != QVAL_TYPE_REFERENCE || !slot->u2) return;
    bool copied = false;
    qval* element = find_again(frame, fetch_for(frame, op), &copied);
    if (!copied || !element || element->type != QVAL_TYPE_REFERENCE || element->ref != slot->ref) return;
    qval own;
    qval_copy(&own, &slot->ref->val);
    make_reference(&own)->header.refcount = 2;
    slot->ref->header.refcount -= 2; // the copies have it
    qval_set_reference(element, own.ref);
    qval_set_reference(slot, own.ref);
}

namespace {
using namespace vm;

// --- =

VM_COLD vm_step assign_slow(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    secure_target(frame, op);
    {
        qval value;
        take_value(&value, frame, op, op->op2_type, op->op2);
        assign(write<FRAME>(frame, op->op1), &value, vorn_frame_is_strict(frame), used_result(frame, op));
    }
    release(frame, op->op1_type, op->op1);
    VM_RESUME(frame);
}

/// The variable holds something that has to be released, or a reference.
template <kind B, bool with_result> [[gnu::noinline]] vm_step assign_over(vorn_execute_data* frame, const vorn_op* op)
{
    qval* source = read<B>(frame, op, op->op2);
    if (B == CV && source->type == QVAL_TYPE_UNDEF) [[unlikely]]
        VM_BECOME(assign_slow);
    if (with_result)
        begin(frame, op);
    else
        save(frame, op);
    {
        qval value;
        store<B>(&value, source);
        assign(read<CV>(frame, op, op->op1), &value, vorn_frame_is_strict(frame), with_result ? result(frame, op) : nullptr);
    }
    VM_RESUME(frame);
}

template <kind B, bool with_result> vm_step assign_variable(vorn_execute_data* frame, const vorn_op* op)
{
    qval *variable = read<CV>(frame, op, op->op1), *source = read<B>(frame, op, op->op2);
    if (qval_is_counted(variable) || is_special<B>(source)) [[unlikely]]
        VM_BECOME(assign_over<B, with_result>);
    qval_copy_value(variable, source);
    if constexpr (!is_temporary(B)) qval_hold(variable);
    if constexpr (with_result) qval_copy(result(frame, op), variable);
    VM_CONTINUE(frame, op + 1);
}

// --- =&

VM_COLD void assign_reference_to_temporary(vorn_execute_data* frame, const vorn_op* op)
{
    vorn_throw_error(nullptr, "Cannot assign by reference to an array dimension of an object");
    if (result_is_used(op)) qval_set_null(result(frame, op));
}

vm_step assign_ref(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    qval *variable = write<FRAME>(frame, op->op1), *source = write<FRAME>(frame, op->op2);
    if (op->op1_type == VORN_OPERAND_VAR && variable == vorn_frame_slot(frame, op->op1.var)) [[unlikely]] {
        assign_reference_to_temporary(frame, op);
    } else if (op->extended_value == VORN_VALUE_FROM_CALL && source->type != QVAL_TYPE_REFERENCE) {
        secure_target(frame, op);
        variable = vorn_wrong_assign_to_variable_reference(write<FRAME>(frame, op->op1), source);
        if (result_is_used(op)) qval_copy(result(frame, op), variable);
    } else {
        bind_reference(variable, make_reference(source), used_result(frame, op));
    }
    release_operands(frame, op);
    VM_RESUME(frame);
}

// --- +=, .= and so on: the operator is the extended value

[[gnu::noinline]] vm_step assign_op_slow(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    secure_target(frame, op);
    const auto variable = [frame, op] { return write<FRAME>(frame, op->op1); };
    if (op->op1_type == VORN_OPERAND_CV && variable()->type == QVAL_TYPE_UNDEF) {
        vorn_warn_undefined_variable(op->op1.var);
        if (executor_globals.exception) {
            release(frame, op->op2_type, op->op2);
            VM_UNWIND(frame);
        }
        if (variable()->type == QVAL_TYPE_UNDEF) qval_set_null(variable());
    }
    {
        qval operand;
        take_value(&operand, frame, op, op->op2_type, op->op2);
        assign_computed(frame, op, variable(), nullptr, &operand, variable);
        qval_release(&operand);
    }
    release(frame, op->op1_type, op->op1);
    VM_RESUME(frame);
}

template <kind B> [[gnu::noinline]] vm_step append_string(vorn_execute_data* frame, const vorn_op* op)
{
    qval *variable = write<FRAME>(frame, op->op1), *tail = read<B>(frame, op, op->op2);
    if (variable->type == QVAL_TYPE_REFERENCE && !vorn_reference_is_typed(variable->ref)) variable = &variable->ref->val;
    if (variable->type != QVAL_TYPE_STRING || tail->type != QVAL_TYPE_STRING) VM_BECOME(assign_op_slow);
    save(frame, op);
    append_to(variable, tail->str);
    if constexpr (is_temporary(B)) vorn_string_release(tail->str);
    if (result_is_used(op)) qval_copy(result(frame, op), variable);
    VM_CONTINUE(frame, op + 1);
}

bool compute_integers(uint32_t operation, int64_t a, int64_t b, int64_t* result)
{
    if (operation == VORN_ADD) [[likely]]
        return operators::add::integers(a, b, result);
    switch (operation) {
    case VORN_SUB: return operators::sub::integers(a, b, result);
    case VORN_BW_OR: return operators::bitwise_or::integers(a, b, result);
    case VORN_BW_AND: return operators::bitwise_and::integers(a, b, result);
    case VORN_BW_XOR: return operators::bitwise_xor::integers(a, b, result);
    case VORN_MOD: return operators::modulo::integers(a, b, result);
    case VORN_SL: return operators::shift_left::integers(a, b, result);
    case VORN_SR: return operators::shift_right::integers(a, b, result);
    default: return false;
    }
}

/// The rarer operators on two integers, and integers behind references. They stay integers, so no type can object.
[[gnu::noinline]] vm_step assign_op_integers(vorn_execute_data* frame, const vorn_op* op)
{
    const auto behind = numbers_behind(frame, op);
    int64_t exact;
    if (!both_int(behind.left, behind.right) || op->op1_type != VORN_OPERAND_CV
        || !compute_integers(op->extended_value, behind.left->lval, behind.right->lval, &exact))
        VM_BECOME(assign_op_slow);
    qval* variable = qval_deref(read<CV>(frame, op, op->op1));
    variable->lval = exact;
    if (result_is_used(op)) qval_copy_value(result(frame, op), variable);
    release(frame, op->op2_type, op->op2);
    VM_CONTINUE(frame, op + 1);
}

template <kind A, kind B, loop_test test> vm_step assign_op(vorn_execute_data* frame, const vorn_op* op)
{
    qval* variable = write<A>(frame, op->op1);
    const qval* operand = read<B>(frame, op, op->op2);
    if (!compute_numbers(op->extended_value, variable, operand)) {
        if (op->extended_value == VORN_CONCAT) VM_BECOME(append_string<folded_temporary(B)>);
        VM_BECOME(assign_op_integers);
    }
    if (!test.relation && result_is_used(op)) qval_copy_value(result(frame, op), variable);
    VM_TAIL test_loop<test>(frame, op + 1);
}

} // namespace

VM_HANDLERS(VORN_ASSIGN, is_variable(v.op1) && is_value(v.op2), v.op1 == CV ? assign_variable<v.op2, v.result_used> : assign_slow)
VM_HANDLERS(VORN_ASSIGN_REF, is_variable(v.op1) && is_variable(v.op2), assign_ref)
VM_HANDLERS(VORN_ASSIGN_OP, is_variable(v.op1) && is_value(v.op2) && may_test_loop(v), assign_op<v.op1, folded_temporary(v.op2), v.test>)
