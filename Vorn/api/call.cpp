/* Calls of functions and methods from native code.

   The frame is built exactly as the machine would build it and runs with a placeholder behind it where the caller is not at a call
   instruction, so that backtraces and unwinding see a native caller there. Nothing is entered while an exception is pending. */
#include "Vorn/api/call.h"

#include "Vorn/api/classes.h"
#include "Vorn/api/engine.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/nesting.h"
#include "Vorn/objects/closures.h"
#include "Vorn/objects/exceptions.h"
#include "Vorn/objects/observer.h"
#include "Vorn/objects/store.h"
#include "Vorn/vm/execute.h"
#include "Vorn/vm/variables.h"

namespace {

/// Stands for the native caller where the current frame does not show one: an include, a magic method, or no frame at all.
struct placeholder_frame {
    vorn_execute_data frame;
    bool installed;

    void install()
    {
        vorn_execute_data* current = executor_globals.current_execute_data;
        installed = !current || (vorn_frame_runs_user_code(current) && !vorn_runs_call(current->opline->opcode));
        if (!installed) return;
        if (current)
            frame = *current;
        else
            frame = {};
        frame.func = nullptr;
        frame.call = nullptr;
        frame.opline = nullptr;
        frame.prev_execute_data = current;
        executor_globals.current_execute_data = &frame;
    }
    void remove() const
    {
        if (installed) executor_globals.current_execute_data = frame.prev_execute_data;
    }
};

/// Whether the arguments stay the caller's or are given away, so that the function holds them alone.
enum class arguments { kept, given };

/// Puts one argument into its slot as the parameter wants it; false when that threw.
bool pass(const vorn_function* function, uint32_t number, qval* slot, const qval* argument)
{
    if (vorn_arg_send_mode(function, number)) {
        if (argument->type != QVAL_TYPE_REFERENCE) {
            if (vorn_arg_send_mode(function, number) != VORN_SEND_PREFER_REFERENCE) {
                vorn_param_must_be_ref_error(function, number);
                if (executor_globals.exception) return false;
            }
            qval_copy(slot, argument);
            make_reference(slot);
            return true;
        }
    } else if (argument->type == QVAL_TYPE_REFERENCE && !(function->common.fn_flags & VORN_FN_CALL_VIA_TRAMPOLINE))
        argument = &argument->ref->val;
    qval_copy(slot, argument);
    return true;
}

bool takes_all_by_value(const vorn_function_common& function, uint32_t count)
{
    return !(function.arg_flags[0] | function.arg_flags[1] | function.arg_flags[2]) && count <= 12
        && !(function.fn_flags & VORN_FN_CALL_VIA_TRAMPOLINE);
}

/// An argument for a parameter by value.
inline void pass_value(qval* slot, qval* argument, bool give)
{
    if (!give) return qval_copy_deref(slot, argument);
    qval_copy_value(slot, argument);
    qval_set_undef(argument);
    unwrap_reference(slot);
}

template <arguments Arguments> bool pass_positional(vorn_execute_data* call, const vorn_fcall_info* info)
{
    const bool by_value = takes_all_by_value(call->func->common, info->param_count);
    qval* slot = vorn_frame_variable(call, 0);
    for (uint32_t i = 0; i < info->param_count; i++, slot++) {
        qval* argument = &info->params[i];
        if (argument->type == QVAL_TYPE_UNDEF) {
            qval_set_undef(slot);
            call->This.type_info |= VORN_CALL_MAY_HAVE_UNDEF;
        } else if (by_value)
            pass_value(slot, argument, Arguments == arguments::given);
        else if (!pass(call->func, i + 1, slot, argument)) {
            call->This.num_args = i;
            return false;
        }
    }
    return true;
}

/// The call can move to another stack page.
bool pass_named(vorn_execute_data** call, vorn_array* arguments)
{
    bool named_before = false;
    for (auto [h, key, value] : followed_elements(arguments)) {
        uint32_t number;
        qval* slot;
        if (key) {
            void* cache[2] = {};
            named_before = true;
            slot = vorn_handle_named_arg(call, key, &number, cache);
            if (!slot) return false;
        } else {
            if (named_before) {
                vorn_throw_error(nullptr, "Cannot use positional argument after named argument");
                return false;
            }
            if (!vorn_vm_stack_has_room(sizeof(qval)))
                *call = vorn_vm_stack_copy_call_frame(*call, (*call)->This.num_args, 1);
            else
                executor_globals.vm_stack_top++;
            slot = vorn_frame_variable(*call, (*call)->This.num_args);
            number = ++(*call)->This.num_args;
        }
        if (!pass((*call)->func, number, slot, value)) {
            qval_set_null(slot); // it can be an element of the table of unknown names
            return false;
        }
    }
    return true;
}

uint32_t closure_flags(const vorn_function* function)
{
    if (!(function->common.fn_flags & VORN_FN_CLOSURE)) return 0;
    return VORN_CALL_CLOSURE | (function->common.fn_flags & VORN_FN_FAKE_CLOSURE ? VORN_CALL_FAKE_CLOSURE : 0);
}

void abandon(vorn_execute_data* call, vorn_fcall_info_cache* cache)
{
    vorn_release_fcall_info_cache(cache); // before the closure goes that the function may be part of
    vorn_vm_stack_free_args(call);
    if (call->This.type_info & VORN_CALL_HAS_EXTRA_NAMED_PARAMS) vorn_free_extra_named_params(call->extra_named_params);
    if (call->This.type_info & VORN_CALL_CLOSURE) vorn_object_release(vorn_closure_object(call->func));
    vorn_vm_stack_free_call_frame(call);
}

void run_user_function(vorn_execute_data* call, qval* result)
{
    const uint32_t trace = executor_globals.jit_trace_num;
    const vorn_op* interrupted = executor_globals.opline_before_exception;
    vorn_init_func_execute_data(call, &call->func->op_array, result);
    if (vorn_observer_fcall_enabled()) vorn_observer_fcall_begin(call);
    vorn_execute_ex(call);
    executor_globals.jit_trace_num = trace;
    executor_globals.opline_before_exception = interrupted;
}

void run_native_function(vorn_execute_data* call, qval* result)
{
    vorn_check_nesting();
    vorn_execute_data* caller = executor_globals.current_execute_data;
    qval_set_null(result);
    call->prev_execute_data = caller;
    executor_globals.current_execute_data = call;
    if (vorn_execute_internal)
        vorn_execute_internal(call, result);
    else
        call->func->internal_function.handler(call, result);
    executor_globals.current_execute_data = caller;
    vorn_vm_stack_free_args(call);
    if (call->This.type_info & VORN_CALL_HAS_EXTRA_NAMED_PARAMS) vorn_free_extra_named_params(call->extra_named_params);
}

/// An exception that native code leaves behind must reach the machine, or be reported when nobody can catch it. There is no result beside one, also
/// when only a destructor has thrown, after the function had returned something.
void hand_over_exception(qval* result)
{
    qval_clear(result);
    vorn_execute_data* frame = executor_globals.current_execute_data;
    if (!frame)
        vorn_throw_exception_internal(nullptr);
    else if (vorn_frame_runs_user_code(frame))
        vorn_rethrow_error(frame);
}

bool resolve(vorn_fcall_info* info, vorn_fcall_info_cache* cache)
{
    char* reason = nullptr;
    if (vorn_is_callable_ex(&info->function_name, info->object, VORN_CALLABLE_SILENT, nullptr, cache, &reason)) return true;
    if (reason) {
        vorn_string* name = vorn_get_callable_name_ex(&info->function_name, info->object);
        vorn_error(E_WARNING, "Invalid callback %s, %s", name->val, reason);
        vorn_string_release(name);
        _efree(reason);
    }
    return false;
}

template <arguments Arguments> int call_function(vorn_fcall_info* info, vorn_fcall_info_cache* cache)
{
    qval_set_undef(info->retval);
    if (!executor_globals.active || executor_globals.exception) return -1;

    placeholder_frame placeholder;
    placeholder.install();
    // The callee can drop whatever else holds the object it runs on, and its autoloader the callable it is called by.
    qval callable, object;
    qval_set_undef(&callable);
    qval_set_undef(&object);
    auto finish = [&](int result) {
        qval_release(&object);
        qval_release(&callable);
        placeholder.remove();
        if (executor_globals.exception && (result == 0 || placeholder.installed)) hand_over_exception(info->retval);
        return result;
    };

    vorn_fcall_info_cache local;
    if (!cache || !cache->function_handler) {
        if (!cache) cache = &local;
        qval_copy(&callable, &info->function_name);
        if (!resolve(info, cache)) return finish(-1);
    }
    vorn_function* function = cache->function_handler;
    // The function may be gone when the call returns: a trampoline frees itself, a closure can lose its last holder.
    const bool through_trampoline = function->common.fn_flags & VORN_FN_CALL_VIA_TRAMPOLINE, native = function->type == VORN_INTERNAL_FUNCTION;
    uint32_t call_info = VORN_CALL_TOP | VORN_CALL_DYNAMIC;
    void* object_or_class = cache->called_scope;
    info->object = function->common.fn_flags & VORN_ACC_STATIC ? nullptr : cache->object;
    if (info->object) {
        vorn_object_hold(info->object);
        qval_set_object(&object, info->object);
        object_or_class = info->object;
        call_info |= QVAL_OBJECT;
    }
    if (function->common.fn_flags & VORN_FN_CLOSURE) {
        vorn_object_hold(vorn_closure_object(function));
        call_info |= closure_flags(function);
    }
    vorn_execute_data* call = vorn_vm_stack_push_call_frame(call_info, function, info->param_count, object_or_class);

    if (function->common.fn_flags & VORN_FN_DEPRECATED) {
        vorn_deprecated_function(function);
        if (executor_globals.exception) {
            call->This.num_args = 0;
            abandon(call, cache);
            return finish(-1);
        }
    }
    if (!pass_positional<Arguments>(call, info) || (info->named_params && !pass_named(&call, info->named_params))) {
        abandon(call, cache);
        return finish(-1);
    }
    if (call->This.type_info & VORN_CALL_MAY_HAVE_UNDEF) {
        // Defaults of the callee are evaluated for the caller, who sees the exception, not a failure.
        if (vorn_handle_undef_args(call) != 0) {
            abandon(call, cache);
            return finish(0);
        }
    }

    vorn_class_entry* fake_scope = executor_globals.fake_scope;
    executor_globals.fake_scope = nullptr;
    if (native)
        run_native_function(call, info->retval);
    else
        run_user_function(call, info->retval);
    executor_globals.fake_scope = fake_scope;
    vorn_vm_stack_free_call_frame(call);
    if (through_trampoline) cache->function_handler = nullptr; // it was for this one call
    if (native && executor_globals.vm_interrupt) vorn_heed_interrupt();
    return finish(0);
}

} // namespace

int vorn_call_function(vorn_fcall_info* info, vorn_fcall_info_cache* cache) { return call_function<arguments::kept>(info, cache); }

int vorn_call_function_consuming(vorn_fcall_info* info, vorn_fcall_info_cache* cache)
{
    const int result = call_function<arguments::given>(info, cache);
    for (uint32_t i = 0; i < info->param_count; i++) qval_release(&info->params[i]); // what has not been passed
    return result;
}

void vorn_repeated_call::prepare(const vorn_fcall_info_cache* cache, uint32_t argument_count)
{
    count = argument_count;
    function = nullptr;
    vorn_function* callee = cache->function_handler;
    const bool simple = callee && callee->type == VORN_USER_FUNCTION && count <= callee->common.num_args && takes_all_by_value(callee->common, count)
        && !(callee->common.fn_flags & VORN_FN_DEPRECATED) && !vorn_observer_fcall_enabled() && executor_globals.active;
    if (!simple) return;
    vorn_op_array& code = callee->op_array;
    vorn_init_func_run_time_cache(&code);
    run_time_cache = static_cast<void**>(vorn_map_ptr_get(code.run_time_cache));
    first = code.opcodes + (code.fn_flags & VORN_FN_HAS_TYPE_HINTS ? 0 : count);
    frame_size = vorn_vm_calc_used_stack(count, callee);
    call_info = VORN_CALL_TOP | VORN_CALL_DYNAMIC | closure_flags(callee);
    object_or_class = cache->called_scope;
    if (cache->object && !(code.fn_flags & VORN_ACC_STATIC)) {
        object_or_class = cache->object;
        call_info |= QVAL_OBJECT;
    }
    function = callee;
}

bool vorn_repeated_call::run(qval* result, qval* arguments, bool give) const
{
    if (!function || executor_globals.exception || !vorn_vm_stack_has_room(frame_size)) return false;
    for (uint32_t i = 0; i < count; i++)
        if (arguments[i].type == QVAL_TYPE_UNDEF) return false;

    placeholder_frame placeholder;
    placeholder.install();
    auto* call = reinterpret_cast<vorn_execute_data*>(executor_globals.vm_stack_top);
    executor_globals.vm_stack_top = reinterpret_cast<qval*>(reinterpret_cast<char*>(call) + frame_size);
    call->opline = first;
    call->call = nullptr;
    call->return_value = result;
    call->func = function;
    call->This.ptr = object_or_class;
    call->This.type_info = call_info;
    call->This.num_args = count;
    call->prev_execute_data = executor_globals.current_execute_data;
    call->run_time_cache = run_time_cache;
    qval* variable = vorn_frame_variable(call, 0);
    for (uint32_t i = 0; i < count; i++) pass_value(variable++, arguments + i, give);
    for (const qval* end = vorn_frame_variable(call, function->op_array.last_var); variable < end;) qval_set_undef(variable++);
    // A closure holds its $this, another callee can drop whatever else holds the object it runs on.
    vorn_object* object = !(call_info & VORN_CALL_CLOSURE) && call->This.type == QVAL_TYPE_OBJECT ? call->This.obj : nullptr;
    if (object) vorn_object_hold(object);
    if (call_info & VORN_CALL_CLOSURE) vorn_closure_object(function)->header.refcount++;

    const uint32_t trace = executor_globals.jit_trace_num;
    const vorn_op* interrupted = executor_globals.opline_before_exception;
    vorn_class_entry* fake_scope = executor_globals.fake_scope;
    executor_globals.fake_scope = nullptr;
    executor_globals.current_execute_data = call;
    qval_set_undef(result);
    vorn_execute_ex(call);
    executor_globals.vm_stack_top = reinterpret_cast<qval*>(call);
    executor_globals.fake_scope = fake_scope;
    executor_globals.opline_before_exception = interrupted;
    executor_globals.jit_trace_num = trace;
    if (object) vorn_object_release(object);
    placeholder.remove();
    if (executor_globals.exception) hand_over_exception(result);
    return true;
}

int _call_user_function_impl(qval* object, qval* function_name, qval* result, uint32_t param_count, qval* params, vorn_array* named_params)
{
    vorn_fcall_info info = { sizeof info, {}, result, params, object ? object->obj : nullptr, param_count, named_params };
    qval_copy_value(&info.function_name, function_name);
    return vorn_call_function(&info, nullptr);
}

[[gnu::noinline]] static bool call_known_the_long_way(
    vorn_fcall_info_cache* cache, qval* result, uint32_t param_count, qval* params, vorn_array* named_params)
{
    const vorn_function* function = cache->function_handler;
    vorn_fcall_info info = { sizeof info, {}, result, params, cache->object, param_count, named_params };
    if (vorn_call_function(&info, cache) == 0) return true;
    if (!executor_globals.exception) {
        const vorn_class_entry* scope = function->common.scope;
        vorn_error_noreturn(
            E_CORE_ERROR, "Couldn't execute method %s%s%s", scope ? scope->name->val : "", scope ? "::" : "", function->common.function_name->val);
    }
    return false;
}

void vorn_call_known_function(vorn_function* function, vorn_object* object, vorn_class_entry* called_scope, qval* result, uint32_t param_count,
    qval* params, vorn_array* named_params)
{
    qval unwanted, *outcome = result ? result : &unwanted;
    vorn_fcall_info_cache cache = { function, nullptr, called_scope, object };
    vorn_repeated_call simple;
    if (!named_params) simple.prepare(&cache, param_count);
    const bool called = simple.run(outcome, params, false) || call_known_the_long_way(&cache, outcome, param_count, params, named_params);
    if (called && !result) qval_release(&unwanted);
}

void vorn_call_known_instance_method_with_2_params(vorn_function* function, vorn_object* object, qval* result, qval* first, qval* second)
{
    qval params[2];
    qval_copy_value(&params[0], first);
    qval_copy_value(&params[1], second);
    vorn_call_known_function(function, object, object->ce, result, 2, params, nullptr);
}
