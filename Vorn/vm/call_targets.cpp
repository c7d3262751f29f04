/* Preparing calls whose function depends on a value: methods, static methods, constructors, and callables of every kind.

   A method found for an object's class is remembered at the call site, with that class. Trampolines to __call are made for one call:
   they are never remembered, and whoever refuses one gives it back.
   Unwinding counts on it that an instruction that threw has not prepared its call. Lookups can throw and still find something, and so
   can the destructor of the operand whose method is to be called: then the call is withdrawn. */

#include "Vorn/api/builders.h"
#include "Vorn/api/call.h"
#include "Vorn/api/classes.h"
#include "Vorn/api/parse.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/owned.h"
#include "Vorn/base/string.h"
#include "Vorn/objects/closures.h"
#include "Vorn/objects/handlers.h"
#include "Vorn/objects/store.h"
#include "Vorn/vm/call_frames.h"
#include "Vorn/vm/places.h"

using namespace vm;

namespace {

constexpr uint32_t borrowed_object = QVAL_OBJECT;
constexpr uint32_t owned_object = borrowed_object | VORN_CALL_RELEASE_THIS;

// --- Finding methods

void undefined_method(const vorn_class_entry* ce, const vorn_string* name)
{
    if (!executor_globals.exception) vorn_throw_error(nullptr, "Call to undefined method %s::%s()", ce->name->val, name->val);
}

void not_static(vorn_function* function)
{
    vorn_throw_error(
        nullptr, "Non-static method %s::%s() cannot be called statically", function->common.scope->name->val, function->common.function_name->val);
    vorn_give_trampoline_back(function);
}

vorn_function* make_ready(vorn_function* function)
{
    if (function && function->type != VORN_INTERNAL_FUNCTION) vorn_init_func_run_time_cache(&function->op_array);
    return function;
}

/// After an exception. `outer` is the call that was being prepared before the instruction.
VM_COLD void withdraw(vorn_execute_data* frame, const vorn_execute_data* outer)
{
    if (frame->call != outer) vorn_withdraw_call(frame, 0);
}

/// Runs `prepare`, which saves the instruction.
template <void (*prepare)(vorn_execute_data*, const vorn_op*)>
[[gnu::noinline]] vm_step prepare_or_withdraw(vorn_execute_data* frame, const vorn_op* op)
{
    const vorn_execute_data* outer = frame->call;
    prepare(frame, op);
    if (executor_globals.exception) [[unlikely]]
        withdraw(frame, outer);
    VM_RESUME(frame);
}

bool may_be_remembered(const vorn_function* function) { return !(function->common.fn_flags & (VORN_FN_CALL_VIA_TRAMPOLINE | VORN_FN_NEVER_CACHE)); }

/// The object may be replaced by one that the method belongs to. Null after an error.
vorn_function* find_method(vorn_object** object, vorn_string* name, const qval* key)
{
    vorn_object* asked = *object;
    vorn_function* method = asked->handlers->get_method(object, name, key);
    if (!method) undefined_method(asked->ce, name);
    return make_ready(method);
}

vorn_function* find_static_method(vorn_class_entry* ce, vorn_string* name, const qval* key)
{
    vorn_function* method = ce->get_static_method ? ce->get_static_method(ce, name) : vorn_std_get_static_method(ce, name, key);
    if (!method) undefined_method(ce, name);
    return make_ready(method);
}

/// The name operand of a method call, held for the caller; null after an error.
vorn_string* take_method_name(vorn_execute_data* frame, const vorn_op* op)
{
    const qval* name = value(frame, op, op->op2_type, op->op2);
    if (name->type == QVAL_TYPE_STRING) return vorn_string_hold(name->str);
    if (!executor_globals.exception) vorn_throw_error(nullptr, "Method name must be a string");
    return nullptr;
}

// --- $object->method()

void prepare_method_call(vorn_execute_data* frame, const vorn_op* op, vorn_string* name)
{
    const bool constant_name = op->op2_type == VORN_OPERAND_CONST;
    qval* subject = op->op1_type == VORN_OPERAND_UNUSED ? &frame->This : value(frame, op, op->op1_type, op->op1);
    if (subject->type != QVAL_TYPE_OBJECT) {
        if (!executor_globals.exception) vorn_throw_error(nullptr, "Call to a member function %s() on %s", name->val, vorn_qval_type_name(subject));
        return;
    }
    vorn_object* object = subject->obj;
    vorn_class_entry* ce = object->ce;
    void** cache = constant_name ? call_cache(frame, op) : nullptr;
    auto* method = cache && cache[0] == ce ? static_cast<vorn_function*>(cache[1]) : nullptr;
    if (!method) {
        method = find_method(&object, name, constant_name ? vorn_op_literal(op, op->op2) + 1 : nullptr);
        if (!method) return;
        if (cache && object == subject->obj && may_be_remembered(method)) {
            cache[0] = ce;
            cache[1] = method;
        }
    }
    if (method->common.fn_flags & VORN_ACC_STATIC) {
        prepare_call(frame, method, 0, ce, op->extended_value);
        return;
    }
    const bool keeps_this = op->op1_type == VORN_OPERAND_UNUSED && object == frame->This.obj;
    if (!keeps_this) vorn_object_hold(object);
    prepare_call(frame, method, keeps_this ? borrowed_object : owned_object, object, op->extended_value);
}

void prepare_named_method_call(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    if (vorn_string* name = take_method_name(frame, op)) {
        prepare_method_call(frame, op, name);
        vorn_string_release(name);
    }
    release_operands(frame, op);
}
constexpr vm_handler init_method_call_slow = prepare_or_withdraw<prepare_named_method_call>;

/// With a constant name, on an object whose class was here before.
template <kind A> vm_step init_method_call(vorn_execute_data* frame, const vorn_op* op)
{
    const qval* subject = &frame->This;
    if constexpr (A != UNUSED) {
        subject = read<A>(frame, op, op->op1);
        if (subject->type == QVAL_TYPE_REFERENCE && A == CV) subject = &subject->ref->val;
        if (subject->type != QVAL_TYPE_OBJECT) [[unlikely]]
            VM_BECOME(init_method_call_slow);
    }
    vorn_object* object = subject->obj;
    void** cache = call_cache(frame, op);
    if (object->ce != cache[0]) VM_BECOME(init_method_call_slow);
    auto* method = static_cast<vorn_function*>(cache[1]);
    const uint32_t size = vorn_vm_calc_used_stack(op->extended_value, method);
    if ((method->common.fn_flags & VORN_ACC_STATIC) || !vorn_vm_stack_has_room(size)) VM_BECOME(init_method_call_slow);
    if (A == CV) object->header.refcount++;
    prepare_call_here(frame, size, method, A == UNUSED ? borrowed_object : owned_object, object, op->extended_value);
    VM_CONTINUE(frame, op + 1);
}

// --- Class::method()

vorn_function* find_constructor(vorn_execute_data* frame, const vorn_class_entry* ce)
{
    vorn_function* constructor = ce->constructor;
    if (!constructor)
        vorn_throw_error(nullptr, "Cannot call constructor");
    else if (frame->This.type == QVAL_TYPE_OBJECT && (constructor->common.fn_flags & VORN_ACC_PRIVATE)
        && constructor->common.scope != frame->func->common.scope) {
        vorn_throw_error(nullptr, "Cannot call private %s::__construct()", ce->name->val);
        constructor = nullptr;
    }
    return make_ready(constructor);
}

void prepare_static_call(vorn_execute_data* frame, const vorn_op* op)
{
    void** cache = call_cache(frame, op);
    vorn_class_entry* ce = class_of(frame, op, op->op1_type, op->op1, cache);
    if (!ce) return;
    vorn_function* method = nullptr;
    if (op->op2_type == VORN_OPERAND_UNUSED)
        method = find_constructor(frame, ce);
    else if (op->op2_type == VORN_OPERAND_CONST) {
        const qval* name = vorn_op_literal(op, op->op2);
        if (cache[0] == ce) method = static_cast<vorn_function*>(cache[1]);
        if (!method) {
            method = find_static_method(ce, name->str, name + 1);
            if (method && may_be_remembered(method)) {
                cache[0] = ce;
                cache[1] = method;
            }
        }
    } else if (vorn_string* name = take_method_name(frame, op)) {
        method = find_static_method(ce, name, nullptr);
        vorn_string_release(name);
    }
    if (!method) return;

    if (!(method->common.fn_flags & VORN_ACC_STATIC)) {
        if (frame->This.type == QVAL_TYPE_OBJECT && instanceof_function(frame->This.obj->ce, ce))
            prepare_call(frame, method, borrowed_object, frame->This.obj, op->extended_value);
        else
            not_static(method);
        return;
    }
    // parent:: and self:: hand the caller's own called class on.
    const uint32_t kind = op->op1.num & VORN_LOOKUP_KIND;
    if (op->op1_type == VORN_OPERAND_UNUSED && (kind == VORN_LOOKUP_PARENT || kind == VORN_LOOKUP_SELF)) ce = called_class(frame);
    prepare_call(frame, method, 0, ce, op->extended_value);
}

void prepare_named_static_call(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    prepare_static_call(frame, op);
    release(frame, op->op2_type, op->op2);
}
constexpr vm_handler init_static_method_call_slow = prepare_or_withdraw<prepare_named_static_call>;

/// Both names constant and found before.
vm_step init_static_method_call(vorn_execute_data* frame, const vorn_op* op)
{
    void** cache = call_cache(frame, op);
    auto* method = static_cast<vorn_function*>(cache[1]);
    if (!cache[0] || !method || !(method->common.fn_flags & VORN_ACC_STATIC)) VM_BECOME(init_static_method_call_slow);
    const uint32_t size = vorn_vm_calc_used_stack(op->extended_value, method);
    if (!vorn_vm_stack_has_room(size)) VM_BECOME(init_static_method_call_slow);
    prepare_call_here(frame, size, method, 0, cache[0], op->extended_value);
    VM_CONTINUE(frame, op + 1);
}

// --- new

/// For the arguments' sake.
void prepare_empty_call(vorn_execute_data* frame, uint32_t num_args)
{
    auto* nothing = reinterpret_cast<vorn_function*>(const_cast<vorn_internal_function*>(&vorn_pass_function));
    link_prepared_call(frame, vorn_vm_stack_push_call_frame_ex((VORN_FRAME_SLOTS + num_args) * sizeof(qval), 0, nothing, num_args, nullptr));
}

/// Null when there is nothing to call. An exception can be pending either way.
vorn_function* constructor_of(vorn_object* object)
{
    vorn_function* constructor = object->ce->constructor;
    if (object->handlers->get_constructor != vorn_std_get_constructor || (constructor && !(constructor->common.fn_flags & VORN_ACC_PUBLIC)))
        constructor = object->handlers->get_constructor(object);
    return make_ready(constructor);
}

/// Whether the arguments and the call that follow are to be run.
bool prepare_constructor(vorn_execute_data* frame, const vorn_op* op, vorn_object* object)
{
    if (vorn_function* constructor = constructor_of(object)) {
        vorn_object_hold(object);
        prepare_call(frame, constructor, owned_object, object, op->extended_value);
        return true;
    }
    if (op->extended_value == 0 && op[1].opcode == VORN_DO_FCALL) return false;
    prepare_empty_call(frame, op->extended_value);
    return true;
}

VM_COLD vm_step give_object_up(vorn_execute_data* frame, const vorn_op* op)
{
    // Never constructed, so never destructed.
    result(frame, op)->obj->header.type_info |= VORN_DESTRUCTOR_CALLED;
    VM_UNWIND(frame);
}

vm_step new_object(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    vorn_class_entry* ce = class_of(frame, op, op->op1_type, op->op1, cache_slot(frame, op->op2.num));
    if (!ce) VM_UNWIND(frame);
    qval* created = result(frame, op);
    if (vorn_object* object = vorn_object_create_fast(ce))
        qval_set_object(created, object);
    else if (object_init_ex(created, ce) != 0) {
        qval_set_undef(created);
        VM_UNWIND(frame);
    }
    const vorn_execute_data* outer = frame->call;
    const bool calls = prepare_constructor(frame, op, created->obj);
    if (executor_globals.exception) [[unlikely]] {
        withdraw(frame, outer);
        VM_BECOME(give_object_up);
    }
    VM_CONTINUE(frame, op + (calls ? 1 : 2));
}

/// A class found before, a plain object, and a public constructor that is ready and has room: nothing here calls out.
vm_step new_object_of_known_class(vorn_execute_data* frame, const vorn_op* op)
{
    auto* ce = static_cast<vorn_class_entry*>(cache_slot(frame, op->op2.num)[0]);
    if (!ce) [[unlikely]]
        VM_BECOME(new_object);
    vorn_function* constructor = ce->constructor;
    uint32_t size = 0;
    if (constructor) {
        const bool is_ready = constructor->common.fn_flags & VORN_ACC_PUBLIC && constructor->type != VORN_INTERNAL_FUNCTION
            && vorn_map_ptr_get(constructor->op_array.run_time_cache);
        if (!is_ready) VM_BECOME(new_object);
        size = vorn_vm_calc_used_stack(op->extended_value, constructor);
        if (!vorn_vm_stack_has_room(size)) VM_BECOME(new_object);
    } else if (op->extended_value || op[1].opcode != VORN_DO_FCALL) {
        VM_BECOME(new_object);
    }
    vorn_object* object = vorn_object_create_fast(ce);
    if (!object) [[unlikely]]
        VM_BECOME(new_object);
    qval_set_object(result(frame, op), object);
    if (!constructor) VM_CONTINUE(frame, op + 2);
    object->header.refcount = 2;
    prepare_call_here(frame, size, constructor, owned_object, object, op->extended_value);
    VM_CONTINUE(frame, op + 1);
}

// --- Callables in variables

void prepare_call_of_static_method(vorn_execute_data* frame, const vorn_op* op, vorn_string* class_name, vorn_string* name)
{
    vorn_class_entry* ce = vorn_fetch_class_by_name(class_name, nullptr, VORN_LOOKUP_DEFAULT | VORN_LOOKUP_EXCEPTION);
    vorn_function* method = ce ? find_static_method(ce, name, nullptr) : nullptr;
    if (!method) return;
    if (method->common.fn_flags & VORN_ACC_STATIC)
        prepare_call(frame, method, VORN_CALL_DYNAMIC, ce, op->extended_value);
    else
        not_static(method);
}

void prepare_string_call(vorn_execute_data* frame, const vorn_op* op, vorn_string* callable)
{
    if (vorn_function* function = vorn_fetch_function(callable)) // spelled as it is kept: the usual case
        return prepare_call(frame, function, VORN_CALL_DYNAMIC, nullptr, op->extended_value);
    if (const member_name parts(view(callable)); parts) return prepare_call_of_static_method(frame, op, parts.class_name, parts.member);
    const size_t skipped = callable->val[0] == '\\';
    vorn_string* key = vorn_string_alloc(callable->len - skipped, false);
    vorn_str_tolower_copy(key->val, callable->val + skipped, key->len);
    vorn_function* function = vorn_fetch_function(key);
    vorn_string_release(key);
    if (function)
        prepare_call(frame, function, VORN_CALL_DYNAMIC, nullptr, op->extended_value);
    else
        vorn_throw_error(nullptr, "Call to undefined function %s()", callable->val);
}

void prepare_call_of_pair(vorn_execute_data* frame, const vorn_op* op, const qval* subject, vorn_string* name)
{
    if (subject->type == QVAL_TYPE_STRING) return prepare_call_of_static_method(frame, op, subject->str, name);
    vorn_object* object = subject->obj;
    vorn_function* method = find_method(&object, name, nullptr);
    if (!method) return;
    if (method->common.fn_flags & VORN_ACC_STATIC)
        prepare_call(frame, method, VORN_CALL_DYNAMIC, object->ce, op->extended_value);
    else {
        vorn_object_hold(object);
        prepare_call(frame, method, VORN_CALL_DYNAMIC | owned_object, object, op->extended_value);
    }
}

void prepare_array_call(vorn_execute_data* frame, const vorn_op* op, const vorn_array* callable)
{
    if (callable->element_count != 2) return vorn_throw_error(nullptr, "Array callback must have exactly two elements");
    const qval *first = vorn_hash_index_find(callable, 0), *second = vorn_hash_index_find(callable, 1);
    if (!first || !second) return vorn_throw_error(nullptr, "Array callback has to contain indices 0 and 1");
    qval subject, name; // the elements can be references
    qval_copy_deref(&subject, first);
    qval_copy_deref(&name, second);
    if (subject.type != QVAL_TYPE_STRING && subject.type != QVAL_TYPE_OBJECT)
        vorn_throw_error(nullptr, "First array member is not a valid class name or object");
    else if (name.type != QVAL_TYPE_STRING)
        vorn_throw_error(nullptr, "Second array member is not a valid method");
    else
        prepare_call_of_pair(frame, op, &subject, name.str);
    qval_release(&name);
    qval_release(&subject);
}

/// A closure lives as long as the call of its function; it also keeps its $this.
void prepare_resolved_call(vorn_execute_data* frame, const vorn_op* op, vorn_function* function, vorn_class_entry* called_scope, vorn_object* object)
{
    make_ready(function);
    uint32_t info = VORN_CALL_DYNAMIC;
    if (function->common.fn_flags & VORN_FN_CLOSURE) {
        vorn_object_hold(vorn_closure_object(function));
        info |= VORN_CALL_CLOSURE | (object ? borrowed_object : 0);
        if (function->common.fn_flags & VORN_FN_FAKE_CLOSURE) info |= VORN_CALL_FAKE_CLOSURE;
    } else if (object) {
        vorn_object_hold(object);
        info |= owned_object;
    }
    prepare_call(frame, function, info, object ? static_cast<void*>(object) : called_scope, op->extended_value);
}

void prepare_object_call(vorn_execute_data* frame, const vorn_op* op, vorn_object* callable)
{
    vorn_class_entry* called_scope = nullptr;
    vorn_function* function = nullptr;
    vorn_object* object = nullptr;
    if (!callable->handlers->get_closure || callable->handlers->get_closure(callable, &called_scope, &function, &object, false) != 0)
        vorn_throw_error(nullptr, "Object of type %s is not callable", callable->ce->name->val);
    else
        prepare_resolved_call(frame, op, function, called_scope, object);
}

/// The callable is held: an autoloader may change the variable.
void prepare_dynamic_call(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    qval callable;
    take_value(&callable, frame, op, op->op2_type, op->op2);
    if (callable.type == QVAL_TYPE_OBJECT)
        prepare_object_call(frame, op, callable.obj);
    else if (callable.type == QVAL_TYPE_STRING)
        prepare_string_call(frame, op, callable.str);
    else if (callable.type == QVAL_TYPE_ARRAY)
        prepare_array_call(frame, op, callable.arr);
    else if (!executor_globals.exception)
        vorn_throw_error(nullptr, "Value of type %s is not callable", vorn_qval_type_name(&callable));
    qval_release(&callable);
}

/// A closure that has been called before.
template <kind B> vm_step init_dynamic_call(vorn_execute_data* frame, const vorn_op* op)
{
    const qval* callable = read<B>(frame, op, op->op2);
    if (B == CV && callable->type == QVAL_TYPE_REFERENCE) callable = &callable->ref->val;
    if (callable->type != QVAL_TYPE_OBJECT || callable->obj->ce != vorn_ce_closure) VM_BECOME(prepare_or_withdraw<prepare_dynamic_call>);
    auto* closure = reinterpret_cast<vorn_closure*>(callable->obj);
    vorn_function* function = &closure->func;
    if (function->type == VORN_INTERNAL_FUNCTION || !vorn_map_ptr_get(function->op_array.run_time_cache))
        VM_BECOME(prepare_or_withdraw<prepare_dynamic_call>);
    const uint32_t size = vorn_vm_calc_used_stack(op->extended_value, function);
    if (!vorn_vm_stack_has_room(size)) VM_BECOME(prepare_or_withdraw<prepare_dynamic_call>);
    // The frame's reference, which a temporary hands over.
    if (B == CV) closure->std.header.refcount++;
    uint32_t info = VORN_CALL_DYNAMIC | VORN_CALL_CLOSURE | ((function->common.fn_flags & VORN_FN_FAKE_CLOSURE) ? VORN_CALL_FAKE_CLOSURE : 0);
    void* object_or_class = closure->called_scope;
    if (closure->this_ptr.type == QVAL_TYPE_OBJECT) {
        object_or_class = closure->this_ptr.obj;
        info |= borrowed_object;
    }
    prepare_call_here(frame, size, function, info, object_or_class, op->extended_value);
    VM_CONTINUE(frame, op + 1);
}

/// The callable of call_user_func and call_user_func_array; op1 names which.
void prepare_user_call(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    qval callable;
    take_value(&callable, frame, op, op->op2_type, op->op2);
    vorn_fcall_info_cache target;
    char* error = nullptr;
    if (executor_globals.exception)
        ;
    else if (vorn_is_callable_ex(&callable, nullptr, 0, nullptr, &target, &error))
        prepare_resolved_call(frame, op, target.function_handler, target.called_scope, target.object);
    else {
        vorn_type_error("%s(): Argument #1 ($callback) must be a valid callback, %s", vorn_op_literal(op, op->op1)->str->val, error);
        _efree(error);
    }
    qval_release(&callable);
}

} // namespace

VM_HANDLERS(VORN_INIT_METHOD_CALL, is_value(v.op2),
    v.op2 == CONST && v.op1 != CONST ? init_method_call < v.op1 == CONST ? UNUSED : folded_temporary(v.op1) > : init_method_call_slow)
VM_HANDLERS(VORN_INIT_STATIC_METHOD_CALL, v.op1 == CONST || v.op1 == VAR || v.op1 == UNUSED,
    v.op1 == CONST && v.op2 == CONST ? init_static_method_call : init_static_method_call_slow)
VM_HANDLERS(VORN_NEW, v.op1 == CONST || v.op1 == VAR || v.op1 == UNUSED, v.op1 == CONST ? new_object_of_known_class : new_object)
VM_HANDLERS(VORN_INIT_DYNAMIC_CALL, is_value(v.op2),
    v.op2 == CONST                           ? prepare_or_withdraw<prepare_dynamic_call>
        : init_dynamic_call < v.op2 == CONST ? CV
                                             : folded_temporary(v.op2) >)
VM_HANDLERS(VORN_INIT_USER_CALL, is_value(v.op2), prepare_or_withdraw<prepare_user_call>)
