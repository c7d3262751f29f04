/* Returning: the value for the caller, the check of the declared type, and the end of the frame.

   The common return (an ordinary nested call whose variables nobody has to destroy) ends in leave_quickly without a call;
   everything else goes through vorn_leave_helper, which knows all kinds of frames. Releasing variables runs destructors: by
   then the caller is the current frame, and the stack still covers the one that ends. */

#include "Vorn/api/classes.h"
#include "Vorn/base/errors.h"
#include "Vorn/objects/closures.h"
#include "Vorn/objects/exceptions.h"
#include "Vorn/objects/handlers.h"
#include "Vorn/objects/observer.h"
#include "Vorn/objects/store.h"
#include "Vorn/vm/joined.h"
#include "Vorn/vm/places.h"

using namespace vm;

void vorn_free_compiled_variables(vorn_execute_data* frame)
{
    for (qval *variable = vorn_frame_variable(frame, 0), *end = variable + frame->func->op_array.last_var; variable < end; variable++)
        qval_release(variable);
}

namespace {

constexpr uint32_t not_plain = VORN_CALL_CODE | VORN_CALL_TOP | VORN_CALL_ALLOCATED | VORN_CALL_FREE_EXTRA_ARGS | VORN_CALL_HAS_SYMBOL_TABLE
    | VORN_CALL_HAS_EXTRA_NAMED_PARAMS;

/// Others hold the payload too, and the cycle collector has no interest in it or knows it: counting down is all there is to do.
inline bool is_light(const vorn_refcounted* payload)
{
    if (payload->refcount == 1) return false;
    if (payload->type_info == VORN_REFERENCE_INFO) return !(reinterpret_cast<const vorn_reference*>(payload)->val.type_info & QVAL_COLLECTABLE);
    return (payload->type_info & (VORN_GC_INFO | VORN_NOT_COLLECTABLE)) != 0;
}

/// False when there is more to do for one of the variables; those before it are undefined then, and the helper can go on.
[[gnu::always_inline]] inline bool drop_light_variables(vorn_execute_data* frame)
{
    for (qval *variable = vorn_frame_variable(frame, 0), *end = variable + frame->func->op_array.last_var; variable < end; variable++) {
        if (!qval_is_counted(variable)) continue;
        if (!is_light(variable->counted)) return false;
        variable->counted->refcount--;
        qval_set_undef(variable);
    }
    return true;
}

/// A callback of a native function.
vm_step leave_for_native(vorn_execute_data* frame, const vorn_op* op)
{
    const uint32_t info = frame->This.type_info;
    if ((info & not_plain) != VORN_CALL_TOP || !drop_light_variables(frame)) VM_BECOME(vorn_leave_helper);
    if (info & VORN_CALL_CLOSURE) {
        vorn_refcounted* held = &vorn_closure_object(frame->func)->header;
        if (!is_light(held)) VM_BECOME(vorn_leave_helper);
        held->refcount--;
    }
    executor_globals.current_execute_data = frame->prev_execute_data;
    VM_HALT(frame);
}

[[gnu::always_inline]] inline vm_step leave_quickly(vorn_execute_data* frame, const vorn_op* op)
{
    const uint32_t info = frame->This.type_info;
    if (info & not_plain) VM_BECOME(leave_for_native);
    const vorn_function* function = frame->func;
    if (!drop_light_variables(frame)) VM_BECOME(vorn_leave_helper);
    if (info & (VORN_CALL_RELEASE_THIS | VORN_CALL_CLOSURE)) {
        vorn_refcounted* held = info & VORN_CALL_CLOSURE ? &vorn_closure_object(function)->header : frame->This.counted;
        if ((info & (VORN_CALL_RELEASE_THIS | VORN_CALL_CLOSURE)) == (VORN_CALL_RELEASE_THIS | VORN_CALL_CLOSURE) || !is_light(held))
            VM_BECOME(vorn_leave_helper);
        held->refcount--;
    }
    vorn_execute_data* caller = frame->prev_execute_data;
    executor_globals.vm_stack_top = reinterpret_cast<qval*>(frame);
    executor_globals.current_execute_data = caller;
    VM_CONTINUE(caller, caller->opline + 1);
}

} // namespace

vm_step vm::leave_function(vorn_execute_data* frame, const vorn_op* op) { VM_TAIL leave_quickly(frame, op); }

namespace {

vm_step go_on_in_caller(vorn_execute_data* caller, const vorn_op*)
{
    if (executor_globals.exception) [[unlikely]] {
        vorn_rethrow_error(caller);
        VM_UNWIND(caller);
    }
    VM_RESUME(caller);
}

void free_extra_arguments(vorn_execute_data* frame)
{
    const uint32_t declared = frame->func->op_array.num_args;
    qval* argument = vorn_frame_argument(frame, declared);
    for (uint32_t left = vorn_frame_num_args(frame) - declared; left; left--) qval_release(argument++);
    vorn_give_trampoline_back(frame->func); // only one that an exception kept from running is still there
}

} // namespace

void vorn_free_frame_contents(vorn_execute_data* frame)
{
    const uint32_t info = frame->This.type_info;
    vorn_free_compiled_variables(frame);
    if (!(info & not_plain)) return;
    if (info & VORN_CALL_HAS_SYMBOL_TABLE) vorn_clean_and_cache_symbol_table(frame->symbol_table);
    if (info & VORN_CALL_HAS_EXTRA_NAMED_PARAMS) vorn_free_extra_named_params(frame->extra_named_params);
    if (info & VORN_CALL_FREE_EXTRA_ARGS) free_extra_arguments(frame);
}

namespace {

/// Top-level code works on a symbol table that an outer frame may share: that one gets its variables back.
void return_symbol_table(const vorn_execute_data* frame)
{
    for (vorn_execute_data* older = frame->prev_execute_data; older; older = older->prev_execute_data) {
        if (!older->func || !(older->This.type_info & VORN_CALL_HAS_SYMBOL_TABLE)) continue;
        if (older->symbol_table == frame->symbol_table) vorn_attach_symbol_table(older);
        return;
    }
}

VM_COLD vm_step leave_code(vorn_execute_data* frame, const vorn_op*)
{
    vorn_execute_data* caller = frame->prev_execute_data;
    vorn_detach_symbol_table(frame);
    if (frame->This.type_info & VORN_CALL_TOP) {
        return_symbol_table(frame);
        executor_globals.current_execute_data = caller;
        VM_HALT(frame);
    }
    vorn_op_array* included = &frame->func->op_array;
    destroy_op_array(included);
    _efree(included);
    executor_globals.current_execute_data = caller;
    vorn_vm_stack_free_call_frame(frame);
    vorn_attach_symbol_table(caller);
    VM_TAIL go_on_in_caller(caller, nullptr);
}

} // namespace

vm_step vorn_leave_helper(vorn_execute_data* frame, const vorn_op* op)
{
    const uint32_t info = frame->This.type_info;
    save(frame, op);
    if (info & VORN_CALL_CODE) [[unlikely]]
        VM_BECOME(leave_code);
    vorn_execute_data* caller = frame->prev_execute_data;
    executor_globals.current_execute_data = caller;
    vorn_free_frame_contents(frame);
    // For a native caller the frame, $this and the result stay.
    if ((info & (VORN_CALL_RELEASE_THIS | VORN_CALL_TOP)) == VORN_CALL_RELEASE_THIS) vorn_object_release(frame->This.obj);
    if (info & VORN_CALL_CLOSURE) vorn_object_release(vorn_closure_object(frame->func));
    if (info & VORN_CALL_TOP) [[unlikely]]
        VM_HALT(frame);
    vorn_vm_stack_free_call_frame(frame);
    VM_TAIL go_on_in_caller(caller, op);
}

namespace {

// --- return by value

VM_COLD vm_step return_undefined(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    if (frame->return_value) qval_set_null(frame->return_value);
    vorn_warn_undefined_variable(op->op1.var);
    if (executor_globals.exception) VM_UNWIND(frame);
    VM_BECOME(vorn_leave_helper);
}

VM_COLD vm_step return_to_nobody(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    if (frame->func->common.fn_flags & VORN_FN_HAS_FINALLY)
        qval_release(vorn_frame_slot(frame, op->op1.var)); // for the collector to see again: it may have run in the finally block
    else
        release<TMP>(frame, op->op1);
    VM_BECOME(vorn_leave_helper);
}

VM_COLD vm_step return_unwrapped(vorn_execute_data* frame, const vorn_op* op)
{
    store<VAR>(frame->return_value, read<VAR>(frame, op, op->op1));
    VM_BECOME(vorn_leave_helper);
}

template <kind K> vm_step return_value(vorn_execute_data* frame, const vorn_op* op)
{
    qval* value = read<K>(frame, op, op->op1);
    qval* target = frame->return_value;
    if (K == CV && value->type == QVAL_TYPE_UNDEF) [[unlikely]]
        VM_BECOME(return_undefined);
    if (!target) {
        if (is_temporary(K) && qval_is_counted(value)) VM_BECOME(return_to_nobody);
    } else if (K == CV && qval_is_counted(value)) {
        // A payload that holds itself is offered to the cycle collector when the variable goes: nobody else may do it.
        const auto may_hold_itself = [value] { return value->counted->refcount > 1 && !is_light(value->counted); };
        if (value->type == QVAL_TYPE_REFERENCE || may_hold_itself() || (frame->This.type_info & (VORN_CALL_CODE | VORN_CALL_OBSERVED)))
            qval_copy_deref(target, value);
        else {
            // The variable is about to go: its value moves.
            qval_copy_value(target, value);
            qval_set_null(value);
        }
    } else if (K == VAR && value->type == QVAL_TYPE_REFERENCE) [[unlikely]]
        VM_BECOME(return_unwrapped);
    else if (K == CONST)
        qval_copy(target, value);
    else
        qval_copy_value(target, value);
    VM_TAIL leave_quickly(frame, op);
}

// --- return by reference. `target` null: nobody wants the result.

void wrap(qval* target, const qval* value)
{
    qval_copy_value(target, value);
    make_reference(target);
}

void not_a_variable() { vorn_error(E_NOTICE, "Only variable references should be returned by reference"); }

void place_reference(vorn_execute_data* frame, const vorn_op* op, qval* target)
{
    qval* value = cell(frame, op, op->op1_type, op->op1);
    const bool is_result = op->op1_type == VORN_OPERAND_VAR && op->extended_value == VORN_VALUE_FROM_CALL;
    const bool is_expression = op->op1_type == VORN_OPERAND_CONST || op->op1_type == VORN_OPERAND_TMP
        || (op->op1_type == VORN_OPERAND_VAR && op->extended_value == VORN_VALUE_FROM_EXPRESSION);
    if (is_expression || (is_result && value->type != QVAL_TYPE_REFERENCE && value->type != QVAL_TYPE_INDIRECT)) {
        not_a_variable();
        if (!target || executor_globals.exception) {
            release(frame, op->op1_type, op->op1);
            return;
        }
        if (op->op1_type == VORN_OPERAND_CONST) qval_hold(value);
        wrap(target, value);
        return;
    }
    vorn_reference* reference = make_reference(qval_follow_indirect(value));
    if (target) {
        reference->header.refcount++;
        qval_set_reference(target, reference);
    }
    release(frame, op->op1_type, op->op1);
}

vm_step return_by_reference(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    place_reference(frame, op, frame->return_value);
    if (executor_globals.exception) [[unlikely]]
        VM_UNWIND(frame);
    VM_BECOME(vorn_leave_helper);
}

// --- Observers see the value even when the caller drops it.

void place_value(vorn_execute_data* frame, const vorn_op* op, qval* target) { take_value(target, frame, op, op->op1_type, op->op1); }

/// On its own: with a cell of its own the handler could not end by a jump. Whether the frame has come to its end: for a handler that
/// throws, too, and then there is no value.
template <void (*place)(vorn_execute_data*, const vorn_op*, qval*)>
[[gnu::noinline]] bool show_return_value(vorn_execute_data* frame, const vorn_op* op)
{
    qval unwanted;
    qval* target = frame->return_value ? frame->return_value : &unwanted;
    qval_set_null(target);
    place(frame, op, target);
    const bool ends = !executor_globals.exception;
    if (ends) vorn_observer_fcall_end(frame, target);
    if (target == &unwanted || executor_globals.exception) qval_clear(target);
    return ends;
}

template <void (*place)(vorn_execute_data*, const vorn_op*, qval*)> vm_step return_observed(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    if (!show_return_value<place>(frame, op)) VM_UNWIND(frame);
    VM_BECOME(vorn_leave_helper);
}

// --- Declared return types

const vorn_arg_info& return_info(const vorn_execute_data* frame) { return frame->func->common.arg_info[-1]; }

vm_step verify_return_type_slow(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    vorn_function* function = frame->func;
    const vorn_type& type = return_info(frame).type;
    qval* value = nullptr;
    if (op->op1_type != VORN_OPERAND_UNUSED) {
        value = op->op1_type == VORN_OPERAND_CONST ? result(frame, op) : qval_follow_indirect(vorn_frame_slot(frame, op->op1.var));
        if (value->type == QVAL_TYPE_UNDEF) {
            // Null from here on, or the return would warn again.
            qval_set_null(value);
            vorn_warn_undefined_variable(op->op1.var);
            if (executor_globals.exception) VM_UNWIND(frame);
        }
        const qval* inner = qval_deref(value);
        if (type.type_mask & VORN_TYPE_MAY_BE_ANY & 1u << inner->type) VM_CONTINUE(frame, op + 1);
        if (op->op1_type == VORN_OPERAND_VAR) {
            secure_target(frame, op); // the conversion may run script code
            value = vorn_frame_slot(frame, op->op1.var);
        }
        // A by-value function gives up the reference before the check, which may convert the value.
        if (!(function->common.fn_flags & VORN_FN_RETURNS_REFERENCE)) unwrap_reference(value);
        if (vorn_check_type(&type, value, cache_slot(frame, op->op2.num), vorn_frame_is_strict(frame))) VM_RESUME(frame);
    }
    if (!executor_globals.exception) vorn_verify_return_error(function, value);
    VM_UNWIND(frame);
}

template <kind K> vm_step verify_return_type(vorn_execute_data* frame, const vorn_op* op)
{
    if constexpr (K != UNUSED) {
        qval* value = read<K>(frame, op, op->op1);
        if constexpr (K == CONST) {
            // Checked and converted in the result's slot, from where it is returned.
            qval_copy(result(frame, op), value);
            value = result(frame, op);
        }
        // References and indirect cells have tags that mean something else in the mask.
        if ((return_info(frame).type.type_mask & VORN_TYPE_MAY_BE_ANY) >> value->type & 1) [[likely]]
            VM_CONTINUE(frame, op + 1);
    }
    VM_BECOME(verify_return_type_slow);
}

} // namespace

VM_HANDLERS(VORN_RETURN, is_value(v.op1), v.observed ? return_observed<place_value> : return_value<v.op1>)
VM_HANDLERS(VORN_RETURN_BY_REF, is_value(v.op1), v.observed ? return_observed<place_reference> : return_by_reference)
VM_HANDLERS(VORN_VERIFY_RETURN_TYPE, true, verify_return_type<folded_frame(v.op1)>)
