/* The callee's side of a call: parameters receive their arguments or defaults, and values are held against declared types.

   Arguments are in their variables already when the function begins, so receiving means checking. Functions without declared types
   skip the receiving instructions of all arguments that were passed. */

#include <algorithm>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/call.h"
#include "Vorn/api/classes.h"
#include "Vorn/api/constants.h"
#include "Vorn/api/parse.h"
#include "Vorn/api/properties.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/string.h"
#include "Vorn/compiler/types.h"
#include "Vorn/objects/exceptions.h"
#include "Vorn/vm/execute.h"
#include "Vorn/vm/operands.h"
#include "Vorn/vm/typed.h"

using namespace vm;

// --- Declared types

namespace {

/// Silently, without autoloading: an object of a class that is not loaded cannot exist.
vorn_class_entry* class_of_type(const vorn_type& type, void** cached)
{
    if (type.type_mask & VORN_TYPE_CLASS_ENTRY) return static_cast<vorn_class_entry*>(type.ptr);
    if (!*cached) *cached = vorn_fetch_class(static_cast<vorn_string*>(type.ptr), VORN_LOOKUP_NO_AUTOLOAD | VORN_LOOKUP_AUTO);
    return static_cast<vorn_class_entry*>(*cached);
}

bool is_instance_of_type(const vorn_type& type, const vorn_class_entry* ce, void** cache)
{
    const auto fits = [ce](const vorn_type& wanted, void** cached) {
        vorn_class_entry* wanted_class = class_of_type(wanted, cached);
        return wanted_class && instanceof_function(ce, wanted_class);
    };
    if (!(type.type_mask & VORN_TYPE_LIST)) return fits(type, cache);
    const auto* list = static_cast<const vorn_type_list*>(type.ptr);
    for (uint32_t index = 0; index < list->num_types; index++)
        if (fits(list->types[index], cache + index)) return true;
    return false;
}

} // namespace

bool vorn_check_type(const vorn_type* type, qval* value, void** cache, bool strict)
{
    const uint32_t mask = type->type_mask;
    if (!vorn_type_is_set(*type)) return true;
    const vorn_reference* reference = value->type == QVAL_TYPE_REFERENCE ? value->ref : nullptr;
    value = qval_deref(value);
    if (mask & VORN_TYPE_MAY_BE_ANY & 1u << value->type) return true;
    if ((mask & VORN_TYPE_CLASS_KINDS) && value->type == QVAL_TYPE_OBJECT && is_instance_of_type(*type, value->obj->ce, cache)) return true;
    if ((mask & VORN_TYPE_MAY_BE_CALLABLE) && vorn_is_callable(value, 0, nullptr)) return true;
    if ((mask & VORN_TYPE_MAY_BE_ITERABLE) && vorn_is_iterable(value)) return true;
    if ((mask & VORN_TYPE_MAY_BE_STATIC) && vorn_value_instanceof_static(value)) return true;
    // A conversion could break the type of a property that shares the value.
    if (reference && vorn_reference_is_typed(reference)) return false;
    return vorn_verify_scalar_type_hint(mask, value, strict, false);
}

bool vorn_verify_scalar_type_hint(uint32_t type_mask, qval* value, bool strict, bool is_internal_arg)
{
    if (strict) {
        if (!(type_mask & VORN_TYPE_MAY_BE_DOUBLE) || value->type != QVAL_TYPE_LONG) return false;
    } else if (value->type == QVAL_TYPE_NULL) {
        constexpr uint32_t scalars = VORN_TYPE_MAY_BE_BOOL | VORN_TYPE_MAY_BE_LONG | VORN_TYPE_MAY_BE_DOUBLE | VORN_TYPE_MAY_BE_STRING;
        return is_internal_arg && (type_mask & scalars);
    }
    return vorn_verify_weak_scalar_type_hint(type_mask, value);
}

bool vorn_value_instanceof_static(const qval* value)
{
    if (value->type != QVAL_TYPE_OBJECT) return false;
    vorn_class_entry* called = vorn_get_called_scope(executor_globals.current_execute_data);
    return called && instanceof_function(value->obj->ce, called);
}

// --- What is wrong with an argument

namespace {

const char* class_name(const vorn_function* function) { return function->common.scope ? function->common.scope->name->val : ""; }
const char* class_separator(const vorn_function* function) { return function->common.scope ? "::" : ""; }

/// The parameter's name as messages show it behind its number.
struct shown_name {
    shown_name(const vorn_function* function, uint32_t arg_num)
        : name(get_function_arg_name(function, arg_num))
    {
    }
    const char* name;
    const char* open() const { return name ? " ($" : ""; }
    const char* text() const { return name ? name : ""; }
    const char* close() const { return name ? ")" : ""; }
};

} // namespace

void vorn_verify_arg_error(const vorn_function* func, const vorn_arg_info* arg_info, uint32_t arg_num, qval* value)
{
    if (executor_globals.exception) return;
    vorn_string* type = vorn_type_to_string_resolved(arg_info->type, func->common.scope);
    const char* given = value ? vorn_qval_type_name(value) : "none";
    const vorn_execute_data* caller = executor_globals.current_execute_data->prev_execute_data;
    if (caller && vorn_frame_runs_user_code(caller))
        vorn_argument_type_error(arg_num, "must be of type %s, %s given, called in %s on line %d", type->val, given,
            caller->func->op_array.filename->val, caller->opline->lineno);
    else
        vorn_argument_type_error(arg_num, "must be of type %s, %s given", type->val, given);
    vorn_string_release(type);
}

void vorn_verify_return_error(const vorn_function* func, qval* value)
{
    vorn_string* type = vorn_type_to_string_resolved(func->common.arg_info[-1].type, func->common.scope);
    vorn_type_error("%s%s%s(): Return value must be of type %s, %s returned", class_name(func), class_separator(func),
        func->common.function_name->val, type->val, value ? vorn_qval_type_name(value) : "none");
    vorn_string_release(type);
}

void vorn_missing_arg_error(vorn_execute_data* frame)
{
    const vorn_function* function = frame->func;
    const vorn_execute_data* caller = frame->prev_execute_data;
    const char* bound = function->common.required_num_args == function->common.num_args ? "exactly" : "at least";
    if (caller && vorn_frame_runs_user_code(caller))
        vorn_throw_error(vorn_ce_argument_count_error, "Too few arguments to function %s%s%s(), %d passed in %s on line %d and %s %d expected",
            class_name(function), class_separator(function), function->common.function_name->val, vorn_frame_num_args(frame),
            caller->func->op_array.filename->val, caller->opline->lineno, bound, function->common.required_num_args);
    else
        vorn_throw_error(vorn_ce_argument_count_error, "Too few arguments to function %s%s%s(), %d passed and %s %d expected", class_name(function),
            class_separator(function), function->common.function_name->val, vorn_frame_num_args(frame), bound, function->common.required_num_args);
}

void vorn_cannot_pass_by_reference(uint32_t arg_num)
{
    const vorn_function* function = executor_globals.current_execute_data->call->func;
    const shown_name name(function, arg_num);
    vorn_string* function_name = get_function_or_method_name(function);
    vorn_throw_error(
        nullptr, "%s(): Argument #%d%s%s%s cannot be passed by reference", function_name->val, arg_num, name.open(), name.text(), name.close());
    vorn_string_release(function_name);
}

void vorn_param_must_be_ref_error(const vorn_function* func, uint32_t arg_num)
{
    const shown_name name(func, arg_num);
    vorn_error(E_WARNING, "%s%s%s(): Argument #%d%s%s%s must be passed by reference, value given", class_name(func), class_separator(func),
        func->common.function_name->val, arg_num, name.open(), name.text(), name.close());
}

// --- Receiving. op1 is the parameter's number, the result its variable.

namespace {

bool caller_is_strict(const vorn_execute_data* frame) { return vorn_frame_is_strict(frame->prev_execute_data); }

VM_COLD vm_step report_missing_argument(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    vorn_missing_arg_error(frame);
    VM_UNWIND(frame);
}

vm_step verify_argument(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    const uint32_t number = op->op1.num;
    const vorn_arg_info* info = frame->func->common.arg_info + number - 1;
    qval* argument = vorn_frame_slot(frame, op->result.var);
    if (!vorn_check_type(&info->type, argument, cache_slot(frame, op->extended_value), caller_is_strict(frame))) {
        vorn_verify_arg_error(frame->func, info, number, argument);
        VM_UNWIND(frame);
    }
    VM_RESUME(frame);
}

vm_step receive(vorn_execute_data* frame, const vorn_op* op)
{
    if (op->op1.num > vorn_frame_num_args(frame)) [[unlikely]]
        VM_BECOME(report_missing_argument);
    // op2 has the bits of the types that need no further check.
    if (!(op->op2.num >> result(frame, op)->type & 1)) VM_BECOME(verify_argument);
    VM_CONTINUE(frame, op + 1);
}

/// A constant expression is evaluated once a request when its value can be kept.
vm_step evaluate_default(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    const qval* literal = vorn_op_literal(op, op->op2);
    qval* parameter = result(frame, op);
    auto* cached = reinterpret_cast<qval*>(cache_slot(frame, literal->cache_slot));
    if (cached->type != QVAL_TYPE_UNDEF)
        qval_copy_value(parameter, cached);
    else {
        qval_copy(parameter, literal);
        if (qval_update_constant_ex(parameter, frame->func->common.scope) != 0) {
            qval_clear(parameter);
            VM_UNWIND(frame);
        }
        if (!qval_is_counted(parameter)) qval_copy_value(cached, parameter);
    }
    if (frame->func->common.fn_flags & VORN_FN_HAS_TYPE_HINTS) VM_BECOME(verify_argument);
    VM_CONTINUE(frame, op + 1);
}

vm_step receive_or_default(vorn_execute_data* frame, const vorn_op* op)
{
    const uint32_t number = op->op1.num;
    qval* parameter = result(frame, op);
    if (number > vorn_frame_num_args(frame)) {
        const qval* literal = vorn_op_literal(op, op->op2);
        if (literal->type == QVAL_TYPE_CONSTANT_AST) VM_BECOME(evaluate_default);
        qval_copy(parameter, literal);
    } else if (frame->func->common.fn_flags & VORN_FN_HAS_TYPE_HINTS) {
        const uint32_t mask = frame->func->common.arg_info[number - 1].type.type_mask;
        if ((mask & VORN_TYPE_MASK) && !((mask & VORN_TYPE_MAY_BE_ANY) >> parameter->type & 1)) VM_BECOME(verify_argument);
    }
    VM_CONTINUE(frame, op + 1);
}

// --- The variadic parameter

/// Takes a copy of the argument into the array; false when its type does not fit.
bool collect(vorn_execute_data* frame, const vorn_op* op, const vorn_arg_info* info, uint32_t arg_num, vorn_string* name, qval* argument)
{
    if (!vorn_check_type(&info->type, argument, cache_slot(frame, op->extended_value), caller_is_strict(frame))) {
        vorn_verify_arg_error(frame->func, info, arg_num, argument);
        return false;
    }
    qval_hold(argument);
    vorn_array* collected = result(frame, op)->arr;
    if (name)
        vorn_hash_add(collected, name, argument);
    else
        vorn_array_append(collected, argument);
    return true;
}

void receive_rest(vorn_execute_data* frame, const vorn_op* op)
{
    const uint32_t number = op->op1.num;
    const uint32_t count = vorn_frame_num_args(frame);
    const vorn_arg_info* info = frame->func->common.arg_info + number - 1;
    qval* collected = result(frame, op);
    vorn_array* named = frame->This.type_info & VORN_CALL_HAS_EXTRA_NAMED_PARAMS ? frame->extra_named_params : nullptr;
    if (number > count && (!named || !vorn_type_is_set(info->type))) {
        if (named)
            qval_set_array(collected, vorn_array_hold(named));
        else
            qval_set_empty_array(collected);
        return;
    }
    qval_set_array(collected, vorn_new_packed_array(count < number ? 0 : count - number + 1));
    // A conversion can make an argument counted that was not when the call began.
    if (number <= count && vorn_type_is_set(info->type)) frame->This.type_info |= VORN_CALL_FREE_EXTRA_ARGS;
    for (uint32_t arg_num = number; arg_num <= count; arg_num++)
        if (!collect(frame, op, info, arg_num, nullptr, vorn_frame_argument(frame, arg_num - 1))) return;
    if (!named) return;
    for (vorn_element element : elements(named))
        if (!collect(frame, op, info, std::max(number, count + 1), element.key, &element.val)) return;
}

vm_step receive_variadic(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    receive_rest(frame, op);
    VM_RESUME(frame);
}

// --- The arguments as seen from inside

vm_step count_arguments(vorn_execute_data* frame, const vorn_op* op)
{
    qval_set_int(result(frame, op), vorn_frame_num_args(frame));
    VM_CONTINUE(frame, op + 1);
}

vm_step get_arguments(vorn_execute_data* frame, const vorn_op* op)
{
    const uint32_t count = vorn_frame_num_args(frame);
    const uint32_t skipped = op->op1_type == VORN_OPERAND_CONST ? static_cast<uint32_t>(vorn_op_literal(op, op->op1)->lval) : 0;
    if (count <= skipped) {
        qval_set_empty_array(result(frame, op));
        VM_CONTINUE(frame, op + 1);
    }
    vorn_array* arguments = vorn_new_packed_array(count - skipped);
    for (uint32_t index = skipped; index < count; index++) {
        const qval* argument = vorn_frame_argument(frame, index);
        qval* copy = vorn_packed_next(arguments);
        if (argument->type == QVAL_TYPE_UNDEF)
            qval_set_null(copy);
        else
            qval_copy_deref(copy, argument);
    }
    qval_set_array(result(frame, op), arguments);
    VM_CONTINUE(frame, op + 1);
}

} // namespace

VM_HANDLER(VORN_RECV, receive)
VM_HANDLER(VORN_RECV_INIT, receive_or_default)
VM_HANDLER(VORN_RECV_VARIADIC, receive_variadic)
VM_HANDLER(VORN_FUNC_NUM_ARGS, count_arguments)
VM_HANDLERS(VORN_FUNC_GET_ARGS, v.op1 == UNUSED || v.op1 == CONST, get_arguments)
