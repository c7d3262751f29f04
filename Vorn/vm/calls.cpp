/* Calling functions: finding a function by name, the four instructions that run a prepared call, and the call trampoline.

   A call instruction for script code only changes the frame; the machine goes on in the callee. For native code it runs the
   function and cleans up. This is the hottest path of all: the handlers for script code must not need a stack frame. */

#include "Vorn/api/call.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"
#include "Vorn/objects/closures.h"
#include "Vorn/objects/exceptions.h"
#include "Vorn/objects/handlers.h"
#include "Vorn/objects/observer.h"
#include "Vorn/objects/store.h"
#include "Vorn/vm/call_frames.h"
#include "Vorn/vm/execute.h"
#include "Vorn/vm/operands.h"

using namespace vm;

namespace {

// --- Functions by name. The instruction's result is the cache offset, extended_value the argument count.

/// The names after op2's first literal are the lower-case keys to try, in order.
VM_COLD vm_step find_function_and_prepare(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    qval* name = vorn_op_literal(op, op->op2);
    qval* key = op->opcode == VORN_INIT_FCALL ? name : name + 1;
    void*& cached = *call_cache(frame, op);
    if (!cached) {
        vorn_function* function = vorn_fetch_function(key->str);
        if (!function && op->opcode == VORN_INIT_NS_FCALL_BY_NAME) function = vorn_fetch_function(key[1].str);
        if (!function) {
            vorn_throw_error(nullptr, "Call to undefined function %s()", name->str->val);
            VM_UNWIND(frame);
        }
        cached = function;
    }
    prepare_call(frame, static_cast<vorn_function*>(cached), 0, nullptr, op->extended_value);
    VM_CONTINUE(frame, op + 1);
}

/// `size_known`: op1 holds the size of the frame.
template <bool size_known> vm_step init_function_call(vorn_execute_data* frame, const vorn_op* op)
{
    auto* function = static_cast<vorn_function*>(*call_cache(frame, op));
    if (!function) [[unlikely]]
        VM_BECOME(find_function_and_prepare);
    const uint32_t size = size_known ? op->op1.num : vorn_vm_calc_used_stack(op->extended_value, function);
    if (!vorn_vm_stack_has_room(size)) [[unlikely]]
        VM_BECOME(find_function_and_prepare);
    prepare_call_here(frame, size, function, 0, nullptr, op->extended_value);
    VM_CONTINUE(frame, op + 1);
}

// --- Entering script code

/// The callee's first frame variables are in place; the slot of a missing result is null.
inline void link_call(vorn_execute_data* frame, const vorn_op* op, vorn_execute_data* call, bool result_used)
{
    save(frame, op);
    frame->call = call->prev_execute_data;
    call->prev_execute_data = frame;
    call->call = nullptr;
    call->return_value = result_used ? result(frame, op) : nullptr;
}

/// More arguments than parameters, or observers: the general set-up.
[[gnu::noinline]] vm_step enter_general(vorn_execute_data* call, const vorn_op*)
{
    vorn_init_func_execute_data(call, &call->func->op_array, call->return_value);
    if (vorn_observer_fcall_enabled()) vorn_observer_fcall_begin(call);
    VM_JUMP(call, call->opline);
}

[[gnu::always_inline]] inline vm_step enter(vorn_execute_data* call, const vorn_op* op)
{
    vorn_op_array& callee = call->func->op_array;
    const uint32_t passed = vorn_frame_num_args(call);
    if (passed > callee.num_args) [[unlikely]]
        VM_TAIL enter_general(call, op);
    call->run_time_cache = static_cast<void**>(vorn_map_ptr_get(callee.run_time_cache));
    const vorn_op* first = callee.opcodes;
    // Without declared types there is nothing to do for an argument that was passed.
    if (!(callee.fn_flags & VORN_FN_HAS_TYPE_HINTS)) first += passed;
    for (qval *variable = vorn_frame_variable(call, passed), *end = vorn_frame_variable(call, callee.last_var); variable < end; variable++)
        qval_set_undef(variable);
    executor_globals.current_execute_data = call;
    save(call, first); // running out of memory can be reported before any instruction has saved itself
    VM_JUMP(call, first);
}

template <bool result_used> vm_step do_user_call(vorn_execute_data* frame, const vorn_op* op)
{
    vorn_execute_data* call = frame->call;
    link_call(frame, op, call, result_used);
    VM_TAIL enter(call, op);
}

VM_COLD vm_step do_user_call_observed(vorn_execute_data* frame, const vorn_op* op)
{
    vorn_execute_data* call = frame->call;
    link_call(frame, op, call, result_is_used(op));
    VM_TAIL enter_general(call, op);
}

// --- Running native code

/// What is common to native calls after the function has returned.
inline void drop_arguments(vorn_execute_data* call)
{
    executor_globals.current_execute_data = call->prev_execute_data;
    vorn_vm_stack_free_args(call);
    if (call->This.type_info & VORN_CALL_HAS_EXTRA_NAMED_PARAMS) [[unlikely]]
        vorn_free_extra_named_params(call->extra_named_params);
}

inline void run_native(vorn_execute_data* call, qval* return_value, bool hooked)
{
    executor_globals.current_execute_data = call;
    qval_set_null(return_value);
    if (hooked && vorn_execute_internal) [[unlikely]]
        vorn_execute_internal(call, return_value);
    else
        call->func->internal_function.handler(call, return_value);
    drop_arguments(call);
}

/// On its own: with a cell of its own the caller could not end by a jump.
[[gnu::noinline]] void run_native_and_drop_result(vorn_execute_data* call, bool hooked)
{
    qval unwanted;
    run_native(call, &unwanted, hooked);
    qval_release(&unwanted);
}

/// Gives up the frame of a call that has ended outside of the machine, and goes on in its caller.
[[gnu::always_inline]] inline vm_step leave_call(vorn_execute_data* call, const vorn_op* op)
{
    vorn_execute_data* frame = call->prev_execute_data;
    if (call->This.type_info & VORN_CALL_RELEASE_THIS) qval_release(&call->This);
    vorn_vm_stack_free_call_frame(call);
    if (executor_globals.exception) [[unlikely]] {
        vorn_rethrow_error(frame);
        VM_UNWIND(frame);
    }
    VM_JUMP(frame, op + 1);
}

/// `hooked`: the function may be deprecated, or hooks may want to see the call.
template <bool result_used, bool hooked> vm_step do_native_call(vorn_execute_data* frame, const vorn_op* op)
{
    vorn_execute_data* call = frame->call;
    save(frame, op);
    frame->call = call->prev_execute_data;
    call->prev_execute_data = frame;
    bool runs = true;
    if (hooked && (call->func->common.fn_flags & VORN_FN_DEPRECATED)) [[unlikely]] {
        vorn_deprecated_function(call->func);
        runs = !executor_globals.exception;
    }
    if (!runs) [[unlikely]] {
        if (result_used) qval_set_undef(result(frame, op));
        drop_arguments(call);
        if (call->This.type_info & VORN_CALL_CLOSURE) vorn_object_release(vorn_closure_object(call->func));
    } else if (result_used)
        run_native(call, result(frame, op), hooked);
    else
        run_native_and_drop_result(call, hooked);
    VM_TAIL leave_call(call, op);
}

/// An extension runs frames of user code in its own way.
VM_COLD vm_step do_user_call_through_hook(vorn_execute_data* frame, const vorn_op* op)
{
    vorn_execute_data* call = frame->call;
    link_call(frame, op, call, result_is_used(op));
    vorn_init_func_execute_data(call, &call->func->op_array, call->return_value);
    if (vorn_observer_fcall_enabled()) vorn_observer_fcall_begin(call);
    call->This.type_info |= VORN_CALL_TOP;
    vorn_execute_ex(call);
    VM_TAIL leave_call(call, op);
}

template <bool result_used> vm_step do_call_by_name(vorn_execute_data* frame, const vorn_op* op)
{
    vorn_execute_data* call = frame->call;
    if (call->func->type == VORN_INTERNAL_FUNCTION) VM_BECOME(do_native_call<result_used, true>);
    link_call(frame, op, call, result_used);
    VM_TAIL enter(call, op);
}

template <bool result_used> vm_step do_call(vorn_execute_data* frame, const vorn_op* op)
{
    vorn_execute_data* call = frame->call;
    if (call->func->type == VORN_INTERNAL_FUNCTION) VM_BECOME(do_native_call<result_used, true>);
    if (vorn_execute_ex != execute_ex) [[unlikely]]
        VM_BECOME(do_user_call_through_hook);
    link_call(frame, op, call, result_used);
    VM_TAIL enter(call, op);
}

template <bool result_used> vm_step do_call_observed(vorn_execute_data* frame, const vorn_op* op)
{
    if (frame->call->func->type == VORN_INTERNAL_FUNCTION) VM_BECOME(do_native_call<result_used, true>);
    if (op->opcode == VORN_DO_FCALL && vorn_execute_ex != execute_ex) VM_BECOME(do_user_call_through_hook);
    VM_BECOME(do_user_call_observed);
}

// --- Calls of methods that do not exist: the frame's function is a trampoline, its arguments are the intended ones. They go to
// __call or __callStatic as the method's name and an array.

vorn_array* take_arguments(vorn_execute_data* frame)
{
    const uint32_t count = vorn_frame_num_args(frame);
    vorn_array* arguments = vorn_new_packed_array(count);
    for (uint32_t index = 0; index < count; index++) {
        qval* argument = vorn_frame_variable(frame, index);
        if (argument->type == QVAL_TYPE_UNDEF) qval_set_null(argument);
        vorn_array_append(arguments, argument);
    }
    if (frame->This.type_info & VORN_CALL_HAS_EXTRA_NAMED_PARAMS) {
        vorn_array* named = frame->extra_named_params;
        for (vorn_element element : elements(named)) {
            qval_hold(&element.val);
            vorn_hash_update(arguments, element.key, &element.val);
        }
        frame->This.type_info &= ~uint32_t{ VORN_CALL_HAS_EXTRA_NAMED_PARAMS };
        vorn_free_extra_named_params(named);
    }
    return arguments;
}

vm_step call_trampoline(vorn_execute_data* frame, const vorn_op*)
{
    vorn_function* trampoline = frame->func;
    const vorn_class_entry* scope = trampoline->common.scope;
    vorn_function* magic = trampoline->common.fn_flags & VORN_ACC_STATIC ? scope->callstatic : scope->call;
    vorn_array* arguments = take_arguments(frame);
    qval_set_string(vorn_frame_variable(frame, 0), trampoline->common.function_name);
    qval_set_array(vorn_frame_variable(frame, 1), arguments);
    vorn_free_trampoline(trampoline);
    frame->func = magic;
    frame->This.num_args = 2;

    vorn_execute_data* caller = frame->prev_execute_data;
    if (magic->type != VORN_INTERNAL_FUNCTION) {
        executor_globals.current_execute_data = caller;
        vorn_init_func_execute_data(frame, &magic->op_array, frame->return_value);
        if (vorn_observer_fcall_enabled()) vorn_observer_fcall_begin(frame);
        VM_JUMP(frame, frame->opline);
    }
    if (frame->return_value)
        run_native(frame, frame->return_value, true);
    else
        run_native_and_drop_result(frame, true);
    if (frame->This.type_info & VORN_CALL_TOP) VM_HALT(frame);
    VM_TAIL leave_call(frame, caller->opline);
}

} // namespace

VM_HANDLER(VORN_INIT_FCALL, init_function_call<true>)
VM_HANDLER(VORN_INIT_FCALL_BY_NAME, init_function_call<false>)
VM_HANDLER(VORN_INIT_NS_FCALL_BY_NAME, init_function_call<false>)
VM_HANDLERS(VORN_DO_UCALL, true, v.observed ? do_user_call_observed : do_user_call<v.result_used>)
VM_HANDLERS(VORN_DO_ICALL, true, do_native_call<v.result_used, false>)
VM_HANDLERS(VORN_DO_FCALL_BY_NAME, true, v.observed ? do_call_observed<v.result_used> : do_call_by_name<v.result_used>)
VM_HANDLERS(VORN_DO_FCALL, true, v.observed ? do_call_observed<v.result_used> : do_call<v.result_used>)
VM_HANDLERS(VORN_CALL_TRAMPOLINE, true, call_trampoline)

void vorn_deprecated_function(const vorn_function* func)
{
    const char* name = func->common.function_name->val;
    if (func->common.scope)
        vorn_error(E_DEPRECATED, "Method %s::%s() is deprecated", func->common.scope->name->val, name);
    else
        vorn_error(E_DEPRECATED, "Function %s() is deprecated", name);
}
