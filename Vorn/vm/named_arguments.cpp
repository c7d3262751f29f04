/* Arguments whose parameter is found while running: named ones, spread arrays and iterators, the arguments of call_user_func and
   call_user_func_array. They can make the call's frame grow, even move.

   Invariant: the call's argument count covers only slots that are undefined or complete, so an unfinished call can be released. */

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/constants.h"
#include "Vorn/api/parse.h"
#include "Vorn/api/properties.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/string.h"
#include "Vorn/objects/exceptions.h"
#include "Vorn/objects/interfaces.h"
#include "Vorn/vm/execute.h"
#include "Vorn/vm/operands.h"

using namespace vm;

namespace {

constexpr uint32_t no_parameter = UINT32_MAX;

bool is_name_of_parameter(const vorn_function* function, uint32_t index, const vorn_string* name)
{
    if (vorn_has_user_arg_info(function)) return vorn_string_equals(function->common.arg_info[index].name, name);
    const char* text = function->internal_function.arg_info[index].name;
    return vorn_string_equals_bytes(name, text, strlen(text));
}

/// The parameter's index; the declared count for a name that a variadic function collects. `cache` remembers where the name was
/// found last: looking there first is right whichever function is called.
uint32_t find_parameter(const vorn_function* function, const vorn_string* name, void** cache)
{
    const uint32_t count = function->common.num_args;
    const auto hint = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(*cache));
    if (hint < count && is_name_of_parameter(function, hint, name)) return hint;
    for (uint32_t index = 0; index < count; index++) {
        if (!is_name_of_parameter(function, index, name)) continue;
        *cache = reinterpret_cast<void*>(static_cast<uintptr_t>(index));
        return index;
    }
    return function->common.fn_flags & VORN_FN_VARIADIC ? count : no_parameter;
}

void extend_call(vorn_execute_data** call, uint32_t passed_args, uint32_t additional_args)
{
    if (executor_globals.vm_stack_end - executor_globals.vm_stack_top > additional_args)
        executor_globals.vm_stack_top += additional_args;
    else
        *call = vorn_vm_stack_copy_call_frame(*call, passed_args, additional_args);
}

void already_passed(const vorn_string* name) { vorn_throw_error(nullptr, "Named parameter $%s overwrites previous argument", name->val); }

qval* collect_named_argument(vorn_execute_data* call, vorn_string* name)
{
    if (!(call->This.type_info & VORN_CALL_HAS_EXTRA_NAMED_PARAMS)) {
        call->This.type_info |= VORN_CALL_HAS_EXTRA_NAMED_PARAMS;
        call->extra_named_params = vorn_new_array(0);
    }
    qval* collected = vorn_hash_add_empty_element(call->extra_named_params, name);
    if (!collected) already_passed(name);
    return collected;
}

} // namespace

qval* vorn_handle_named_arg(vorn_execute_data** call_slot, vorn_string* name, uint32_t* arg_num, void** cache)
{
    vorn_execute_data* call = *call_slot;
    const uint32_t index = find_parameter(call->func, name, cache);
    if (index == no_parameter) {
        vorn_throw_error(nullptr, "Unknown named parameter $%s", name->val);
        return nullptr;
    }
    *arg_num = index + 1;
    call->This.type_info |= VORN_CALL_HAS_NAMED_ARGS;
    if (index == call->func->common.num_args) return collect_named_argument(call, name);

    const uint32_t passed = vorn_frame_num_args(call);
    if (index < passed) {
        qval* argument = vorn_frame_variable(call, index);
        if (argument->type == QVAL_TYPE_UNDEF) return argument;
        already_passed(name);
        return nullptr;
    }
    const uint32_t additional = index + 1 - passed;
    extend_call(call_slot, passed, additional);
    call = *call_slot;
    call->This.num_args = index + 1;
    for (uint32_t skipped = passed; skipped <= index; skipped++) qval_set_undef(vorn_frame_variable(call, skipped));
    if (additional > 1) call->This.type_info |= VORN_CALL_MAY_HAVE_UNDEF;
    return vorn_frame_variable(call, index);
}

void vorn_free_extra_named_params(vorn_array* extra_named_params) { vorn_array_release(extra_named_params); }

// --- Parameters that named arguments left out

namespace {

/// What goes wrong while a default is found happens in the callee, at its receiving instruction.
template <typename Body> bool as_callee(vorn_execute_data* call, const vorn_op* op, Body&& body)
{
    vorn_execute_data* outer_call = call->prev_execute_data;
    vorn_execute_data* frame = executor_globals.current_execute_data;
    call->prev_execute_data = frame;
    call->opline = op;
    executor_globals.current_execute_data = call;
    const bool done = body();
    executor_globals.current_execute_data = frame;
    call->prev_execute_data = outer_call;
    if (!done && executor_globals.exception && frame && vorn_frame_runs_user_code(frame)) vorn_rethrow_error(frame);
    return done;
}

bool not_passed(uint32_t arg_num)
{
    vorn_argument_error(vorn_ce_argument_count_error, arg_num, "not passed");
    return false;
}

bool fill_from_script_default(vorn_execute_data* call, uint32_t index)
{
    vorn_op_array& code = call->func->op_array;
    const vorn_op* op = code.opcodes + index;
    if (op->opcode != VORN_RECV_INIT) return as_callee(call, op, [&] { return not_passed(index + 1); });

    qval* argument = vorn_frame_variable(call, index);
    const qval* literal = vorn_op_literal(op, op->op2);
    if (literal->type != QVAL_TYPE_CONSTANT_AST) {
        qval_copy(argument, literal);
        return true;
    }
    vorn_init_func_run_time_cache(&code);
    auto* cached = reinterpret_cast<qval*>(static_cast<char*>(static_cast<void*>(vorn_map_ptr_get(code.run_time_cache))) + literal->cache_slot);
    if (cached->type != QVAL_TYPE_UNDEF) {
        qval_copy(argument, cached);
        return true;
    }
    // Not in its slot before it is a value: the call may be released meanwhile.
    qval value;
    qval_copy(&value, literal);
    if (!as_callee(call, op, [&] { return qval_update_constant_ex(&value, code.scope) == 0; })) {
        qval_release(&value);
        return false;
    }
    qval_copy_value(argument, &value);
    if (!qval_is_counted(&value)) qval_copy_value(cached, &value);
    return true;
}

bool fill_from_native_default(vorn_execute_data* call, uint32_t index)
{
    vorn_function* function = call->func;
    if (index < function->common.required_num_args) return as_callee(call, nullptr, [&] { return not_passed(index + 1); });
    qval value;
    const bool known = as_callee(call, nullptr, [&] {
        if (vorn_get_default_from_internal_arg_info(&value, function->internal_function.arg_info + index) != 0) {
            vorn_argument_error(vorn_ce_argument_count_error, index + 1, "must be passed explicitly, because the default value is not known");
            return false;
        }
        if (value.type != QVAL_TYPE_CONSTANT_AST || qval_update_constant_ex(&value, function->common.scope) == 0) return true;
        qval_release(&value);
        return false;
    });
    if (!known) return false;
    qval_copy_value(vorn_frame_variable(call, index), &value);
    if (vorn_arg_send_mode(function, index + 1)) make_reference(vorn_frame_variable(call, index));
    return true;
}

} // namespace

int vorn_handle_undef_args(vorn_execute_data* call)
{
    const bool is_native = call->func->type == VORN_INTERNAL_FUNCTION;
    if (is_native && vorn_has_user_arg_info(call->func)) return 0;
    const uint32_t count = vorn_frame_num_args(call);
    for (uint32_t index = 0; index < count; index++) {
        if (vorn_frame_variable(call, index)->type != QVAL_TYPE_UNDEF) continue;
        if (!(is_native ? fill_from_native_default(call, index) : fill_from_script_default(call, index))) return -1;
    }
    return 0;
}

namespace {

VM_COLD vm_step fill_undefined_arguments(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    vorn_handle_undef_args(frame->call);
    VM_RESUME(frame);
}

vm_step check_undefined_arguments(vorn_execute_data* frame, const vorn_op* op)
{
    if (frame->call->This.type_info & VORN_CALL_MAY_HAVE_UNDEF) [[unlikely]]
        VM_BECOME(fill_undefined_arguments);
    VM_CONTINUE(frame, op + 1);
}

// --- The mode of an argument that is about to be computed

template <bool named> vm_step check_function_argument(vorn_execute_data* frame, const vorn_op* op)
{
    vorn_execute_data* call = frame->call;
    uint32_t arg_num = op->op2.num;
    if constexpr (named) {
        const uint32_t index = find_parameter(call->func, vorn_op_literal(op, op->op2)->str, cache_slot(frame, op->result.num));
        // The sending instruction reports the unknown name.
        arg_num = index == no_parameter ? 0 : index + 1;
    }
    if (arg_num && vorn_arg_send_mode(call->func, arg_num))
        call->This.type_info |= VORN_CALL_SEND_ARG_BY_REF;
    else
        call->This.type_info &= ~VORN_CALL_SEND_ARG_BY_REF;
    VM_CONTINUE(frame, op + 1);
}

// --- Many arguments at once

/// Hands out the slots for elements in their order: by name for string keys, else the next position.
class argument_list {
public:
    argument_list(vorn_execute_data* frame, const char* misplaced)
        : frame(frame)
        , misplaced(misplaced)
    {
    }

    uint32_t arg_num = 0; // of the slot handed out last

    // Null after an error. The slot is undefined.
    qval* next(vorn_string* name)
    {
        if (name) {
            void* no_cache[1] = { nullptr };
            return vorn_handle_named_arg(&frame->call, name, &arg_num, no_cache);
        }
        if (frame->call->This.type_info & VORN_CALL_HAS_NAMED_ARGS) {
            vorn_throw_error(nullptr, "%s", misplaced);
            return nullptr;
        }
        const uint32_t passed = vorn_frame_num_args(frame->call);
        extend_call(&frame->call, passed, 1);
        arg_num = ++frame->call->This.num_args;
        qval* slot = vorn_frame_variable(frame->call, passed);
        qval_set_undef(slot);
        return slot;
    }

    uint32_t mode() const { return vorn_arg_send_mode(frame->call->func, arg_num); }

private:
    vorn_execute_data* frame;
    const char* misplaced;
};

constexpr char misplaced_in_spread[] = "Cannot use positional argument after named argument during unpacking";

/// Whether some element meets a parameter that wants a reference.
bool wants_references(const vorn_execute_data* call, const vorn_array* array)
{
    uint32_t arg_num = vorn_frame_num_args(call);
    for (vorn_element element : elements(array)) {
        uint32_t target = ++arg_num;
        if (element.key) {
            void* no_cache[1] = { nullptr };
            const uint32_t index = find_parameter(call->func, element.key, no_cache);
            if (index == no_parameter) return false;
            target = index + 1;
        }
        if (vorn_arg_send_mode(call->func, target)) return true;
    }
    return false;
}

/// The elements of a variable can become references; others are passed in references of their own.
void spread_array(vorn_execute_data* frame, qval* source, bool is_variable)
{
    if (is_variable && (vorn_array_is_immutable(source->arr) || source->arr->header.refcount > 1) && wants_references(frame->call, source->arr))
        vorn_array_separate(source);
    argument_list arguments(frame, misplaced_in_spread);
    for (vorn_element element : elements(source->arr)) {
        qval* item = qval_follow_indirect(&element.val);
        if (item->type == QVAL_TYPE_UNDEF) continue;
        qval* argument = arguments.next(element.key);
        if (!argument) return;
        if (!arguments.mode())
            qval_copy_deref(argument, item);
        else {
            if (is_variable) make_reference(item);
            qval_copy(argument, item);
            make_reference(argument);
        }
    }
}

void warn_passing_by_value(const vorn_function* function, uint32_t arg_num)
{
    const vorn_class_entry* scope = function->common.scope;
    vorn_error(E_WARNING, "Cannot pass by-reference argument %d of %s%s%s() by unpacking a Traversable, passing by-value instead", arg_num,
        scope ? scope->name->val : "", scope ? "::" : "", function->common.function_name->val);
}

/// Takes over the value.
void spread_element(argument_list& arguments, const vorn_function* function, qval* value, vorn_string* name)
{
    qval* argument = arguments.next(name);
    if (!argument) return qval_release(value);
    qval_copy_value(argument, value);
    if (!(arguments.mode() & VORN_SEND_BY_REFERENCE)) return;
    make_reference(argument);
    warn_passing_by_value(function, arguments.arg_num);
}

void spread_iterator(vorn_execute_data* frame, vorn_object_iterator* iterator)
{
    const vorn_object_iterator_funcs* functions = iterator->funcs;
    argument_list arguments(frame, misplaced_in_spread);
    for (; !executor_globals.exception && functions->valid(iterator) == 0; functions->move_forward(iterator)) {
        const qval* current = executor_globals.exception ? nullptr : functions->get_current_data(iterator);
        if (!current || executor_globals.exception) return;
        qval value, key;
        qval_copy_deref(&value, current);
        qval_set_null(&key);
        if (functions->get_current_key) {
            functions->get_current_key(iterator, &key);
            if (!executor_globals.exception && key.type != QVAL_TYPE_LONG && key.type != QVAL_TYPE_STRING) {
                vorn_throw_error(nullptr, "Keys must be of type int|string during argument unpacking");
                qval_release(&key);
            }
            if (executor_globals.exception) return qval_release(&value);
        }
        spread_element(arguments, frame->call->func, &value, key.type == QVAL_TYPE_STRING ? key.str : nullptr);
        qval_release(&key);
        iterator->index++;
    }
}

void spread_object(vorn_execute_data* frame, const qval* variable)
{
    qval source; // getIterator() may change the variable
    qval_copy(&source, variable);
    if (vorn_object_iterator* iterator = vorn_iterator_start(&source, false, vorn_ce_exception)) {
        spread_iterator(frame, iterator);
        vorn_iterator_dtor(iterator);
    }
    qval_release(&source);
}

vm_step send_unpacked(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    qval* source = value(frame, op, op->op1_type, op->op1);
    if (source->type == QVAL_TYPE_ARRAY)
        spread_array(frame, source, (op->op1_type & (VORN_OPERAND_VAR | VORN_OPERAND_CV)) != 0);
    else if (source->type == QVAL_TYPE_OBJECT && source->obj->ce->get_iterator)
        spread_object(frame, source);
    else if (!executor_globals.exception)
        vorn_type_error("Only arrays and Traversables can be unpacked");
    release(frame, op->op1_type, op->op1);
    VM_RESUME(frame);
}

// --- call_user_func and call_user_func_array: the callee gets values, also where it wants references

/// `argument` holds a value of its own, or a reference that the caller's array shares.
void give_user_argument(vorn_execute_data* frame, qval* argument, uint32_t arg_num)
{
    const vorn_function* function = frame->call->func;
    const uint32_t mode = vorn_arg_send_mode(function, arg_num);
    if (argument->type == QVAL_TYPE_REFERENCE) {
        if (!mode && !(function->common.fn_flags & VORN_FN_CALL_VIA_TRAMPOLINE)) unwrap_reference(argument);
    } else if (mode == VORN_SEND_BY_REFERENCE) {
        make_reference(argument);
        vorn_param_must_be_ref_error(function, arg_num);
    }
}

vm_step send_array(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    qval* source = value(frame, op, op->op1_type, op->op1);
    if (source->type == QVAL_TYPE_ARRAY) {
        // A warning's handler may change the variable.
        vorn_array* array = vorn_array_hold(source->arr);
        argument_list arguments(frame, "Cannot use positional argument after named argument");
        for (vorn_element element : elements(array)) {
            const qval* item = qval_follow_indirect(&element.val);
            if (item->type == QVAL_TYPE_UNDEF) continue;
            qval* argument = arguments.next(element.key);
            if (!argument) break;
            qval_copy(argument, item);
            give_user_argument(frame, argument, arguments.arg_num);
            if (executor_globals.exception) break;
        }
        vorn_array_release(array);
    } else if (!executor_globals.exception)
        vorn_type_error("call_user_func_array(): Argument #2 ($args) must be of type array, %s given", vorn_qval_type_name(source));
    release(frame, op->op1_type, op->op1);
    VM_RESUME(frame);
}

vm_step send_user(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    qval* argument = vorn_frame_slot(frame->call, op->result.var);
    qval_set_undef(argument);
    qval_copy(argument, value(frame, op, op->op1_type, op->op1));
    release(frame, op->op1_type, op->op1);
    give_user_argument(frame, argument, op->op2.num);
    VM_RESUME(frame);
}

} // namespace

VM_HANDLER(VORN_CHECK_UNDEF_ARGS, check_undefined_arguments)
VM_HANDLERS(VORN_CHECK_FUNC_ARG, v.op2 == UNUSED || v.op2 == CONST, check_function_argument<v.op2 == CONST>)
VM_HANDLER(VORN_SEND_UNPACK, send_unpacked)
VM_HANDLER(VORN_SEND_ARRAY, send_array)
VM_HANDLERS(VORN_SEND_USER, is_value(v.op1), send_user)
