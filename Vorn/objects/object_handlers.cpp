/* The standard operations on objects beside properties, and the table that names them all.

   Methods: a private method of the calling class wins over what descendants declare under its name; what the scope may not call
   goes to __call when there is one. A trampoline is a function record whose only instruction packs the arguments and enters
   __call or __callStatic; one record is shared, and taken while it has a name. */
#include "Vorn/objects/handlers.h"

#include "Vorn/api/call.h"
#include "Vorn/api/classes.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/nesting.h"
#include "Vorn/base/operators.h"
#include "Vorn/base/walk_mark.h"
#include "Vorn/objects/interfaces.h"
#include "Vorn/objects/properties.h"
#include "Vorn/objects/store.h"

namespace {

[[gnu::cold]] void refuse_call(const vorn_function* method, const vorn_string* name, const vorn_class_entry* scope)
{
    vorn_throw_error(nullptr, "Call to %s method %s::%s() from %s%s", vorn_visibility_name(method->common.fn_flags), method->common.scope->name->val,
        name->val, scope ? "scope " : "global scope", scope ? scope->name->val : "");
}

vorn_function* find_method(const vorn_class_entry* ce, vorn_string* name, const qval* lower_case_key)
{
    return static_cast<vorn_function*>(
        lower_case_key ? vorn_hash_find_ptr(&ce->function_table, lower_case_key->str) : vorn_hash_find_ptr_lc(&ce->function_table, name));
}

/// The private method that code of an ancestor means when a descendant declared the name again.
vorn_function* shadowing_private(vorn_class_entry* scope, const vorn_class_entry* ce, vorn_string* name, const qval* lower_case_key)
{
    if (!scope || scope == ce || !vorn_is_descendant(ce, scope)) return nullptr;
    vorn_function* own = find_method(scope, name, lower_case_key);
    return own && own->common.fn_flags & VORN_ACC_PRIVATE && own->common.scope == scope ? own : nullptr;
}

vorn_function* static_fallback(vorn_class_entry* ce, vorn_string* name)
{
    vorn_object* self = ce->call ? vorn_get_this_object(executor_globals.current_execute_data) : nullptr;
    if (self && instanceof_function(self->ce, ce)) return vorn_get_call_trampoline_func(self->ce, name, false);
    return ce->callstatic ? vorn_get_call_trampoline_func(ce, name, true) : nullptr;
}

/// What a trampoline shows to whoever passes arguments: any number of them, by value, and any names.
vorn_arg_info any_arguments[1];
void* no_cache[1];

// --- Objects as arrays

[[gnu::cold]] void not_an_array(const vorn_object* object)
{
    vorn_throw_error(nullptr, "Cannot use object of type %s as array", object->ce->name->val);
}

/// Holds the object and what the offset is now: the methods called meanwhile can change both for the caller.
template <typename Action> void with_offset(vorn_object* object, const qval* offset, Action action)
{
    qval key;
    if (offset)
        qval_copy_deref(&key, offset);
    else
        qval_set_null(&key);
    vorn_object_hold(object);
    action(&key);
    vorn_object_release(object);
    qval_release(&key);
}

/// The methods of ArrayAccess, in its order.
enum dimension_method : uint32_t { offset_exists, offset_get, offset_set, offset_unset };
void call_dimension_method(vorn_object* object, dimension_method method, qval* key, qval* value, qval* result)
{
    vorn_call_interface_method(object, vorn_ce_arrayaccess, method, result, value ? 2 : 1, key, value);
}

bool ask_dimension_method(vorn_object* object, dimension_method method, qval* key)
{
    qval answer;
    qval_set_undef(&answer);
    call_dimension_method(object, method, key, nullptr, &answer);
    bool result = qval_is_true(&answer);
    qval_release(&answer);
    return result;
}

// --- Comparison

int compare_with_other(qval* object, qval* other, bool object_first)
{
    int target = other->type == QVAL_TYPE_FALSE || other->type == QVAL_TYPE_TRUE ? static_cast<int>(QVAL_TYPE_BOOL) : other->type;
    qval converted;
    qval_set_undef(&converted);
    if (object->obj->handlers->cast_object(object->obj, &converted, target) != 0) {
        if (target != QVAL_TYPE_LONG && target != QVAL_TYPE_DOUBLE) return 1;
        vorn_error(
            E_NOTICE, "Object of class %s could not be converted to %s", object->obj->ce->name->val, target == QVAL_TYPE_LONG ? "int" : "float");
        if (target == QVAL_TYPE_LONG)
            qval_set_int(&converted, 1);
        else
            qval_set_double(&converted, 1);
    }
    int order = object_first ? vorn_compare(&converted, other) : vorn_compare(other, &converted);
    qval_release(&converted);
    return order;
}

int compare_slots(vorn_object* first, vorn_object* second)
{
    for (int32_t i = 0; i < first->ce->default_properties_count; i++) {
        qval *a = first->properties_table + i, *b = second->properties_table + i;
        if (a->type == QVAL_TYPE_UNDEF || b->type == QVAL_TYPE_UNDEF) {
            if (a->type != b->type) return 1;
            continue;
        }
        if (int order = vorn_compare(a, b)) return order;
    }
    return 0;
}

} // namespace

bool vorn_check_protected(const vorn_class_entry* ce, const vorn_class_entry* scope)
{
    return scope && (vorn_is_descendant(scope, ce) || vorn_is_descendant(ce, scope));
}

bool vorn_scope_may_call(const vorn_function* method, const vorn_class_entry* scope)
{
    if (method->common.scope == scope || method->common.fn_flags & VORN_ACC_PUBLIC) return true;
    return method->common.fn_flags & VORN_ACC_PROTECTED && vorn_check_protected(vorn_function_root_class(method), scope);
}

vorn_function* vorn_std_get_method(vorn_object** object, vorn_string* name, const qval* lower_case_key)
{
    vorn_class_entry* ce = (*object)->ce;
    vorn_function* method = find_method(ce, name, lower_case_key);
    if (!method) return ce->call ? vorn_get_call_trampoline_func(ce, name, false) : nullptr;
    if (!(method->common.fn_flags & (VORN_ACC_CHANGED | VORN_ACC_PRIVATE | VORN_ACC_PROTECTED))) return method;

    vorn_class_entry* scope = vorn_get_executed_scope();
    if (method->common.scope == scope) return method;
    if (method->common.fn_flags & VORN_ACC_CHANGED)
        if (vorn_function* own = shadowing_private(scope, ce, name, lower_case_key)) return own;
    if (vorn_scope_may_call(method, scope)) return method;
    if (ce->call) return vorn_get_call_trampoline_func(ce, name, false);
    refuse_call(method, name, scope);
    return nullptr;
}

vorn_function* vorn_std_get_static_method(vorn_class_entry* ce, vorn_string* name, const qval* lower_case_key)
{
    vorn_function* method = find_method(ce, name, lower_case_key);
    if (!method) {
        method = static_fallback(ce, name);
    } else if (!(method->common.fn_flags & VORN_ACC_PUBLIC)) {
        vorn_class_entry* scope = vorn_get_executed_scope();
        if (!vorn_scope_may_call(method, scope)) {
            vorn_function* fallback = static_fallback(ce, name);
            if (!fallback) refuse_call(method, name, scope);
            method = fallback;
        }
    }
    if (method && method->common.fn_flags & VORN_ACC_ABSTRACT) {
        vorn_throw_error(nullptr, "Cannot call abstract method %s::%s()", method->common.scope->name->val, method->common.function_name->val);
        return nullptr;
    }
    return method;
}

vorn_function* vorn_std_get_constructor(vorn_object* object)
{
    vorn_function* constructor = object->ce->constructor;
    if (!constructor || constructor->common.fn_flags & VORN_ACC_PUBLIC) return constructor;
    vorn_class_entry* scope = vorn_property_scope();
    if (vorn_scope_may_call(constructor, scope)) return constructor;
    vorn_throw_error(nullptr, "Call to %s %s::%s() from %s%s", vorn_visibility_name(constructor->common.fn_flags),
        constructor->common.scope->name->val, constructor->common.function_name->val, scope ? "scope " : "global scope",
        scope ? scope->name->val : "");
    return nullptr;
}

vorn_function* vorn_get_call_trampoline_func(vorn_class_entry* ce, vorn_string* method_name, int is_static)
{
    const vorn_function* magic = is_static ? ce->callstatic : ce->call;
    vorn_function* record = &executor_globals.trampoline;
    if (record->common.function_name) record = static_cast<vorn_function*>(_emalloc(sizeof(vorn_op_array)));

    vorn_op_array* function = &record->op_array;
    *function = {};
    function->type = VORN_USER_FUNCTION;
    function->fn_flags = VORN_FN_CALL_VIA_TRAMPOLINE | VORN_ACC_PUBLIC | VORN_FN_VARIADIC | (is_static ? static_cast<uint32_t>(VORN_ACC_STATIC) : 0)
        | (magic->common.fn_flags & VORN_FN_RETURNS_REFERENCE);
    function->function_name = vorn_string_hold(method_name);
    function->scope = magic->common.scope;
    function->arg_info = any_arguments;
    function->opcodes = &executor_globals.call_trampoline_op;
    function->run_time_cache = no_cache;
    // The magic method takes over the frame.
    function->T = 2;
    function->filename = vorn_empty_string;
    if (magic->type != VORN_INTERNAL_FUNCTION) {
        if (uint32_t slots = magic->op_array.last_var + magic->op_array.T; slots > 2) function->T = slots;
        function->filename = magic->op_array.filename;
        function->line_start = magic->op_array.line_start;
        function->line_end = magic->op_array.line_end;
    }
    return record;
}

void vorn_free_trampoline(vorn_function* function)
{
    if (function == &executor_globals.trampoline)
        function->common.function_name = nullptr;
    else
        _efree(function);
}

void vorn_give_trampoline_back(vorn_function* function)
{
    const bool waits = function->common.fn_flags & VORN_FN_CALL_VIA_TRAMPOLINE && function->common.function_name;
    if (!waits) return;
    vorn_string_release(function->common.function_name);
    vorn_free_trampoline(function);
}

vorn_string* vorn_std_get_class_name(const vorn_object* object) { return vorn_string_hold(object->ce->name); }

qval* vorn_std_read_dimension(vorn_object* object, qval* offset, int mode, qval* buffer)
{
    if (!vorn_class_implements_interface(object->ce, vorn_ce_arrayaccess)) {
        not_an_array(object);
        return nullptr;
    }
    qval* result = nullptr;
    with_offset(object, offset, [&](qval* key) {
        if (mode == VORN_ACCESS_ISSET && !ask_dimension_method(object, offset_exists, key)) {
            result = &executor_globals.null_qval;
        } else if (!executor_globals.exception) {
            qval_set_undef(buffer);
            call_dimension_method(object, offset_get, key, nullptr, buffer);
            if (buffer->type != QVAL_TYPE_UNDEF)
                result = buffer;
            else if (!executor_globals.exception)
                vorn_throw_error(nullptr, "Undefined offset for object of type %s used as array", object->ce->name->val);
        }
    });
    return result;
}

void vorn_std_write_dimension(vorn_object* object, qval* offset, qval* value)
{
    if (vorn_class_implements_interface(object->ce, vorn_ce_arrayaccess))
        with_offset(object, offset, [&](qval* key) { call_dimension_method(object, offset_set, key, value, nullptr); });
    else
        not_an_array(object);
}

int vorn_std_has_dimension(vorn_object* object, qval* offset, int check_empty)
{
    if (!vorn_class_implements_interface(object->ce, vorn_ce_arrayaccess)) {
        not_an_array(object);
        return false;
    }
    bool result = false;
    with_offset(object, offset, [&](qval* key) {
        result = ask_dimension_method(object, offset_exists, key);
        if (check_empty && result && !executor_globals.exception) result = ask_dimension_method(object, offset_get, key);
    });
    return result;
}

void vorn_std_unset_dimension(vorn_object* object, qval* offset)
{
    if (vorn_class_implements_interface(object->ce, vorn_ce_arrayaccess))
        with_offset(object, offset, [&](qval* key) { call_dimension_method(object, offset_unset, key, nullptr, nullptr); });
    else
        not_an_array(object);
}

int vorn_std_cast_object_tostring(vorn_object* object, qval* result, int type)
{
    if (type == QVAL_TYPE_BOOL) {
        qval_set_bool(result, true);
        return 0;
    }
    vorn_class_entry* ce = object->ce;
    if (type != QVAL_TYPE_STRING || !ce->tostring) return -1;
    qval text;
    qval_set_undef(&text);
    vorn_object_hold(object);
    vorn_call_known_function(ce->tostring, object, ce, &text, 0, nullptr, nullptr);
    vorn_object_release(object);
    if (text.type == QVAL_TYPE_STRING) {
        qval_copy_value(result, &text);
        return 0;
    }
    qval_release(&text);
    if (!executor_globals.exception) vorn_throw_error(nullptr, "Method %s::__toString() must return a string value", ce->name->val);
    return -1;
}

int vorn_std_compare_objects(qval* first, qval* second)
{
    if (first->type != QVAL_TYPE_OBJECT) return compare_with_other(second, first, false);
    if (second->type != QVAL_TYPE_OBJECT) return compare_with_other(first, second, true);

    vorn_object *a = first->obj, *b = second->obj;
    if (a == b) return 0;
    if (a->ce != b->ce) return 1;
    if (a->properties || b->properties) {
        rebuild_object_properties(a);
        rebuild_object_properties(b);
        return vorn_compare_symbol_tables(vorn_std_get_properties(a), vorn_std_get_properties(b));
    }
    if (!a->ce->default_properties_count) return 0;
    if (is_being_walked(&a->header)) vorn_nesting_too_deep();
    const walk_mark mark(&a->header);
    return compare_slots(a, b);
}

int vorn_objects_not_comparable(qval*, qval*) { return 1; }

int vorn_compare_object_identity(qval* first, qval* second)
{
    if (first->type == QVAL_TYPE_OBJECT && second->type == QVAL_TYPE_OBJECT) return first->obj != second->obj;
    return vorn_std_compare_objects(first, second);
}

vorn_array* vorn_std_get_debug_info(vorn_object* object, int* is_temp)
{
    vorn_class_entry* ce = object->ce;
    *is_temp = 0;
    if (!ce->debuginfo) return object->handlers->get_properties(object);

    qval answer;
    qval_set_undef(&answer);
    vorn_object_hold(object);
    vorn_call_known_function(ce->debuginfo, object, ce, &answer, 0, nullptr, nullptr);
    vorn_object_release(object);
    unwrap_reference(&answer);
    if (answer.type == QVAL_TYPE_ARRAY) {
        if (vorn_array_is_immutable(answer.arr)) {
            *is_temp = 1;
            return vorn_array_dup(answer.arr);
        }
        *is_temp = answer.arr->header.refcount == 1;
        if (!*is_temp) answer.arr->header.refcount--;
        return answer.arr;
    }
    // An exception thrown inside is the error to report.
    if (answer.type == QVAL_TYPE_NULL || executor_globals.exception) {
        qval_release(&answer);
        *is_temp = 1;
        return vorn_new_array(0);
    }
    vorn_error_noreturn(E_ERROR, "__debuginfo() must return an array");
}

int vorn_std_get_closure(vorn_object* object, vorn_class_entry** scope, vorn_function** function, vorn_object** this_object, bool)
{
    auto* invoke = static_cast<vorn_function*>(vorn_hash_find_ptr(&object->ce->function_table, vorn_known_string(VORN_STR_MAGIC_INVOKE)));
    if (!invoke) return -1;
    *function = invoke;
    *scope = object->ce;
    if (this_object) *this_object = invoke->common.fn_flags & VORN_ACC_STATIC ? nullptr : object;
    return 0;
}

vorn_array* vorn_std_get_gc(vorn_object* object, qval** slots, int* count)
{
    *slots = nullptr;
    *count = 0;
    if (object->handlers->get_properties != vorn_std_get_properties) return object->handlers->get_properties(object);
    if (object->properties) return object->properties;
    if (object->ce->default_properties_count) {
        *slots = object->properties_table;
        *count = object->ce->default_properties_count;
    }
    return nullptr;
}

vorn_array* vorn_std_get_properties_for(vorn_object* object, int purpose)
{
    if (purpose == VORN_PROPERTIES_FOR_DEBUG && object->handlers->get_debug_info) {
        int is_temp = 0;
        vorn_array* properties = object->handlers->get_debug_info(object, &is_temp);
        return properties && !is_temp ? vorn_array_hold(properties) : properties;
    }
    vorn_array* properties = object->handlers->get_properties(object);
    return properties ? vorn_array_hold(properties) : nullptr;
}

vorn_array* vorn_get_properties_for(qval* object, int purpose)
{
    const vorn_object_handlers* handlers = object->obj->handlers;
    return (handlers->get_properties_for ? handlers->get_properties_for : vorn_std_get_properties_for)(object->obj, purpose);
}

void vorn_release_properties(vorn_array* properties)
{
    if (properties) vorn_array_release(properties);
}

const vorn_object_handlers std_object_handlers = {
    .offset = 0,
    .free_obj = vorn_object_std_dtor,
    .dtor_obj = vorn_objects_destroy_object,
    .clone_obj = vorn_objects_clone_obj,
    .read_property = vorn_std_read_property,
    .write_property = vorn_std_write_property,
    .read_dimension = vorn_std_read_dimension,
    .write_dimension = vorn_std_write_dimension,
    .get_property_ptr_ptr = vorn_std_get_property_ptr_ptr,
    .has_property = vorn_std_has_property,
    .unset_property = vorn_std_unset_property,
    .has_dimension = vorn_std_has_dimension,
    .unset_dimension = vorn_std_unset_dimension,
    .get_properties = vorn_std_get_properties,
    .get_method = vorn_std_get_method,
    .get_constructor = vorn_std_get_constructor,
    .get_class_name = vorn_std_get_class_name,
    .cast_object = vorn_std_cast_object_tostring,
    .count_elements = nullptr,
    .get_debug_info = vorn_std_get_debug_info,
    .get_closure = vorn_std_get_closure,
    .get_gc = vorn_std_get_gc,
    .do_operation = nullptr,
    .compare = vorn_std_compare_objects,
    .get_properties_for = nullptr,
};
