/* What ReflectionClass tells about constants, properties and methods. Evaluating constant expressions runs script code. */
#include "ext/reflection/class_members.h"

#include "Vorn/api/constants.h"
#include "Vorn/objects/properties.h"
#include "Vorn/vm/typed.h"

namespace {

constexpr int64_t any_visibility = VORN_ACC_VISIBILITY, any_property = VORN_ACC_VISIBILITY | VORN_ACC_STATIC,
                  any_method = VORN_ACC_VISIBILITY | VORN_ACC_STATIC | VORN_ACC_FINAL | VORN_ACC_ABSTRACT;

vorn_class_constant* constant_of(const vorn_element& bucket) { return static_cast<vorn_class_constant*>(bucket.val.ptr); }
vorn_property_info* property_of(const vorn_element& bucket) { return static_cast<vorn_property_info*>(bucket.val.ptr); }

bool evaluate_constant(vorn_class_constant* constant)
{
    return constant->value.type != QVAL_TYPE_CONSTANT_AST || qval_update_constant_ex(&constant->value, constant->ce) == 0;
}

bool evaluate_all(vorn_class_entry* ce) { return ce->ce_flags & VORN_CLASS_CONSTANTS_UPDATED || vorn_update_class_constants(ce) == 0; }

vorn_object* inspected_object(const reflection_record* self) { return self->held.type == QVAL_TYPE_OBJECT ? self->held.obj : nullptr; }

vorn_property_info* visible_property(const vorn_class_entry* ce, vorn_string* name)
{
    auto* info = static_cast<vorn_property_info*>(vorn_hash_find_ptr(&ce->properties_info, name));
    return info && !reflection_is_hidden(info, ce) ? info : nullptr;
}

/// "Class::name" where a class is asked for a property: one of its parent's. False after throwing, and when it is something else.
bool find_qualified_property(vorn_class_entry*& ce, vorn_string*& name, qval* result)
{
    const std::string_view text(name->val, name->len);
    const size_t colons = text.find("::");
    if (colons == text.npos) return true;
    const string_ref class_name(vorn_string_alloc(colons, false));
    vorn_str_tolower_copy(class_name->val, text.data(), colons);
    vorn_class_entry* found = reflection_find_class(class_name, -1);
    if (!found) return false;
    const char* property = name->val + colons + 2;
    if (!instanceof_function(ce, found)) {
        vorn_throw_exception_ex(reflection_exception_ptr, -1, "Fully qualified property name %s::$%s does not specify a base class of %s",
            found->name->val, property, ce->name->val);
        return false;
    }
    ce = found;
    name = vorn_string_init(property, text.size() - colons - 2, false);
    if (vorn_property_info* info = visible_property(ce, name)) reflection_make_property(result, ce, name, info);
    return true;
}

/// __invoke() of a closure, or of a new one when only the class is known. The caller takes the trampoline over.
vorn_function* invoke_method(const reflection_record* self, vorn_class_entry* ce, vorn_object** keeper)
{
    if (vorn_object* closure = inspected_object(self)) {
        vorn_object_hold(closure);
        *keeper = closure;
    } else {
        qval sample;
        if (object_init_ex(&sample, ce) != 0) return nullptr;
        *keeper = sample.obj;
    }
    return vorn_get_closure_invoke_method(*keeper);
}

} // namespace

namespace class_members {

// --- Constants

bool has_constant(vorn_class_entry* ce, vorn_string* name) { return vorn_hash_exists(&ce->constants_table, name); }

void get_constants(vorn_class_entry* ce, std::optional<int64_t> filter, qval* result)
{
    qval_set_new_array(result, ce->constants_table.element_count);
    for (vorn_element bucket : elements(&ce->constants_table)) {
        vorn_class_constant* constant = constant_of(bucket);
        if (!evaluate_constant(constant)) return;
        if (constant->value.access_flags & filter.value_or(any_visibility))
            add_made(result->arr, bucket.key, [&](qval* cell) { qval_copy_or_duplicate(cell, &constant->value); });
    }
}

vorn_array* get_reflection_constants(vorn_class_entry* ce, std::optional<int64_t> filter)
{
    vorn_array* found = vorn_new_array(ce->constants_table.element_count);
    for (vorn_element bucket : elements(&ce->constants_table))
        if (constant_of(bucket)->value.access_flags & filter.value_or(any_visibility))
            append_made(found, [&](qval* cell) { reflection_make_class_constant(cell, bucket.key, constant_of(bucket)); });
    return found;
}

void get_constant(vorn_class_entry* ce, vorn_string* name, qval* result)
{
    for (vorn_element bucket : elements(&ce->constants_table))
        if (!evaluate_constant(constant_of(bucket))) return;
    if (const auto* constant = static_cast<vorn_class_constant*>(vorn_hash_find_ptr(&ce->constants_table, name)))
        qval_copy_or_duplicate(result, &constant->value);
    else
        qval_set_bool(result, false);
}

void get_reflection_constant(vorn_class_entry* ce, vorn_string* name, qval* result)
{
    if (auto* constant = static_cast<vorn_class_constant*>(vorn_hash_find_ptr(&ce->constants_table, name)))
        reflection_make_class_constant(result, name, constant);
    else
        qval_set_bool(result, false);
}

// --- Properties

bool has_property(reflection_record* self, vorn_class_entry* ce, vorn_string* name)
{
    if (vorn_hash_exists(&ce->properties_info, name)) return visible_property(ce, name);
    vorn_object* object = inspected_object(self);
    return object && object->handlers->has_property(object, name, VORN_PROPERTY_EXISTS, nullptr);
}

void get_property(reflection_record* self, vorn_class_entry* ce, vorn_string* name, qval* result)
{
    if (vorn_property_info* info = visible_property(ce, name)) return reflection_make_property(result, ce, name, info);
    vorn_object* object = inspected_object(self);
    if (object && !vorn_hash_exists(&ce->properties_info, name)) {
        const vorn_array* properties = object->handlers->get_properties(object);
        if (properties && vorn_hash_exists(properties, name)) return reflection_make_property(result, ce, name, nullptr);
    }
    vorn_string* asked = name;
    if (find_qualified_property(ce, name, result) && result->type != QVAL_TYPE_OBJECT)
        reflection_throw("Property %s::$%s does not exist", ce->name->val, name->val);
    if (name != asked) vorn_string_release(name);
}

vorn_array* get_properties(reflection_record* self, vorn_class_entry* ce, std::optional<int64_t> filter)
{
    const int64_t wanted = filter.value_or(any_property);
    vorn_array* found = vorn_new_array(ce->properties_info.element_count);
    for (vorn_element bucket : elements(&ce->properties_info)) {
        vorn_property_info* info = property_of(bucket);
        if (!reflection_is_hidden(info, ce) && info->flags & wanted)
            append_made(found, [&](qval* cell) { reflection_make_property(cell, ce, bucket.key, info); });
    }
    vorn_object* object = inspected_object(self);
    const vorn_array* properties = object && wanted & VORN_ACC_PUBLIC ? object->handlers->get_properties(object) : nullptr;
    if (!properties) return found;
    for (vorn_element bucket : elements(properties))
        if (bucket.key && bucket.val.type != QVAL_TYPE_INDIRECT)
            append_made(found, [&](qval* cell) { reflection_make_property(cell, ce, bucket.key, nullptr); });
    return found;
}

namespace {

/// The defaults of all static, or all other, properties; false after throwing.
bool reflection_collect_defaults(vorn_class_entry* ce, bool is_static, vorn_array* values)
{
    for (vorn_element bucket : elements(&ce->properties_info)) {
        const vorn_property_info* info = property_of(bucket);
        if (reflection_is_hidden(info, ce) || bool(info->flags & VORN_ACC_STATIC) != is_static) continue;
        const qval* value = is_static ? qval_follow_indirect(ce->default_static_members_table + info->offset)
                                      : ce->default_properties_table + vorn_property_slot_index(info);
        if (value->type == QVAL_TYPE_UNDEF) continue;
        qval copy;
        if (!reflection_evaluate(&copy, value, ce, info)) return false;
        vorn_hash_update(values, bucket.key, &copy);
    }
    return true;
}
} // namespace

void get_default_properties(vorn_class_entry* ce, qval* result)
{
    qval_set_new_array(result, ce->properties_info.element_count);
    if (evaluate_all(ce) && reflection_collect_defaults(ce, true, result->arr)) reflection_collect_defaults(ce, false, result->arr);
}

void get_static_properties(vorn_class_entry* ce, qval* result)
{
    if (!evaluate_all(ce)) return;
    vorn_class_init_statics(ce);
    qval_set_new_array(result, uint32_t(ce->default_static_members_count));
    for (vorn_element bucket : elements(&ce->properties_info)) {
        const vorn_property_info* info = property_of(bucket);
        if (reflection_is_hidden(info, ce) || !(info->flags & VORN_ACC_STATIC)) continue;
        const qval* value = qval_deref(qval_follow_indirect(vorn_map_ptr_get(ce->static_members_ptr) + info->offset));
        if (value->type != QVAL_TYPE_UNDEF) add_made(result->arr, bucket.key, [&](qval* cell) { qval_copy(cell, value); });
    }
}

void get_static_property_value(vorn_class_entry* ce, vorn_string* name, qval* default_value, qval* result)
{
    if (!evaluate_all(ce)) return;
    const qval* value = as_class(ce, [&] { return vorn_std_get_static_property(ce, name, VORN_ACCESS_ISSET); });
    if (!value || value->type == QVAL_TYPE_UNDEF) value = default_value;
    if (value)
        qval_copy_deref(result, value);
    else
        reflection_throw("Property %s::$%s does not exist", ce->name->val, name->val);
}

void set_static_property_value(vorn_class_entry* ce, vorn_string* name, qval* value)
{
    if (!evaluate_all(ce)) return;
    vorn_property_info* info = nullptr;
    qval* variable = as_class(ce, [&] { return vorn_std_get_static_property_with_info(ce, name, VORN_ACCESS_WRITE, &info); });
    if (!variable) {
        vorn_clear_exception();
        return reflection_throw("Class %s does not have a property named %s", ce->name->val, name->val);
    }
    qval copy;
    qval_copy(&copy, value);
    const bool is_reference = variable->type == QVAL_TYPE_REFERENCE;
    if ((is_reference && !vorn_verify_ref_assignable_qval(variable->ref, &copy, false))
        || (vorn_type_is_set(info->type) && !vorn_verify_property_type(info, &copy, false)))
        return qval_release(&copy);
    qval_replace(qval_deref(variable), &copy);
}

// --- Methods

bool has_method(vorn_class_entry* ce, vorn_string* name)
{
    return vorn_hash_find_ptr_lc(&ce->function_table, name) || (ce == vorn_ce_closure && vorn_string_equals_literal_ci(name, "__invoke"));
}

void get_method(reflection_record* self, vorn_class_entry* ce, vorn_string* name, qval* result)
{
    if (ce == vorn_ce_closure && vorn_string_equals_literal_ci(name, "__invoke")) {
        vorn_object* keeper = nullptr;
        if (vorn_function* method = invoke_method(self, ce, &keeper)) reflection_make_method(result, ce, method, nullptr, keeper);
        if (keeper) vorn_object_release(keeper);
    } else if (auto* method = static_cast<vorn_function*>(vorn_hash_find_ptr_lc(&ce->function_table, name)))
        reflection_make_method(result, ce, method, nullptr);
    else
        reflection_throw("Method %s::%s() does not exist", ce->name->val, name->val);
}

vorn_array* get_methods(reflection_record* self, vorn_class_entry* ce, std::optional<int64_t> filter)
{
    const int64_t wanted = filter.value_or(any_method);
    vorn_array* found = vorn_new_array(ce->function_table.element_count);
    for (vorn_element bucket : elements(&ce->function_table)) {
        vorn_function* method = bucket.val.func;
        if (!reflection_is_hidden(method, ce) && method->common.fn_flags & wanted)
            append_made(found, [&](qval* cell) { reflection_make_method(cell, ce, method, nullptr); });
    }
    if (ce != vorn_ce_closure || !(wanted & VORN_ACC_PUBLIC)) return found;
    vorn_object* keeper = nullptr;
    if (vorn_function* method = invoke_method(self, ce, &keeper))
        append_made(found, [&](qval* cell) { reflection_make_method(cell, ce, method, nullptr, keeper); });
    if (keeper) vorn_object_release(keeper);
    return found;
}

void get_constructor(vorn_class_entry* ce, qval* result)
{
    if (ce->constructor) reflection_make_method(result, ce, ce->constructor, nullptr);
}

} // namespace class_members
