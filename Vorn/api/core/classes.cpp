/* Functions that look into classes and objects. Looking a class up by name can run the autoloader. */
#include "Vorn/api/classes.h"

#include <string_view>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/builders.h"
#include "Vorn/api/call.h"
#include "Vorn/api/constants.h"
#include "Vorn/api/core/functions.h"
#include "Vorn/api/parse.h"
#include "Vorn/api/register.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/property_names.h"
#include "Vorn/base/walk_mark.h"
#include "Vorn/objects/closures.h"
#include "Vorn/objects/handlers.h"
#include "Vorn/objects/properties.h"

namespace {

constexpr uint32_t interface_or_trait = VORN_CLASS_INTERFACE | VORN_CLASS_TRAIT;

/// The class of an object, or the one that a string names; null for anything else.
vorn_class_entry* class_of(qval* value)
{
    if (value->type == QVAL_TYPE_OBJECT) return value->obj->ce;
    return value->type == QVAL_TYPE_STRING ? vorn_lookup_class(value->str) : nullptr;
}

/// The same for functions that take nothing else.
vorn_class_entry* required_class_of(qval* value)
{
    vorn_class_entry* ce = class_of(value);
    if (!ce) vorn_wrong_parameter_error(VORN_ARGUMENT_WRONG_TYPE, 1, nullptr, VORN_EXPECTED_OBJECT_OR_CLASS_NAME, value);
    return ce;
}

bool is_object_or_string(qval* value)
{
    if (value->type == QVAL_TYPE_OBJECT || value->type == QVAL_TYPE_STRING) return true;
    vorn_argument_type_error(1, "must be of type object|string, %s given", vorn_qval_type_name(value));
    return false;
}

vorn_class_entry* instance_class(qval* value, bool allow_string)
{
    return value->type == QVAL_TYPE_OBJECT || allow_string ? class_of(value) : nullptr;
}

/// Null in a class without updated constants means that evaluating them threw.
bool add_class_variables(vorn_array* result, vorn_class_entry* ce, bool statics)
{
    vorn_class_entry* scope = vorn_get_executed_scope();
    for (vorn_element bucket : elements(&ce->properties_info)) {
        auto* info = static_cast<vorn_property_info*>(bucket.val.ptr);
        if (!(info->flags & VORN_ACC_STATIC) == statics || !vorn_scope_may_use(info->flags, info->ce, scope)) continue;
        const qval* value = statics ? qval_follow_indirect(&ce->default_static_members_table[info->offset])
                                    : &ce->default_properties_table[vorn_property_slot_index(info)];
        qval copy;
        if (value->type == QVAL_TYPE_UNDEF)
            qval_set_null(&copy);
        else
            qval_copy_or_duplicate(&copy, value->type == QVAL_TYPE_REFERENCE ? &value->ref->val : value);
        if (!vorn_evaluate_default(&copy, info, ce)) {
            qval_release(&copy);
            return false;
        }
        vorn_hash_add_new(result, bucket.key, &copy);
    }
    return true;
}

bool has_only_dynamic_properties(const vorn_object* object) { return !object->ce->default_properties_count; }

bool is_closure_invoke(const vorn_class_entry* ce, const vorn_string* method)
{
    return ce == vorn_ce_closure && vorn_string_equals_literal_ci(method, "__invoke");
}

/// Methods that only the object itself knows of.
bool object_answers_to(vorn_object* object, vorn_string* method)
{
    vorn_function* found = object->handlers->get_method(&object, method, nullptr);
    if (!found) return false;
    if (!(found->common.fn_flags & VORN_FN_CALL_VIA_TRAMPOLINE)) return true;
    const bool counts = is_closure_invoke(found->common.scope, method);
    vorn_fcall_info_cache cache = { found, nullptr, nullptr, nullptr };
    vorn_release_fcall_info_cache(&cache);
    return counts;
}

vorn_class_entry* find_class(vorn_string* name, bool autoload) { return vorn_lookup_class_ex(name, nullptr, autoload ? 0 : VORN_LOOKUP_NO_AUTOLOAD); }

/// Loaders ask this of the class that they have just loaded: nothing more is loaded for one that is nearly linked.
bool class_like_exists(vorn_string* name, bool autoload, uint32_t wanted, uint32_t unwanted)
{
    const vorn_class_entry* ce = vorn_lookup_class_ex(name, nullptr, VORN_LOOKUP_ALLOW_NEARLY_LINKED | (autoload ? 0 : VORN_LOOKUP_NO_AUTOLOAD));
    return ce && (ce->ce_flags & wanted) == wanted && !(ce->ce_flags & unwanted);
}

/// Aliases are listed by their own key, everything else by the declared name.
vorn_string* listed_name(const vorn_element& bucket)
{
    const vorn_class_entry* ce = bucket.val.ce;
    const bool is_own = (ce->refcount == 1 && !(ce->ce_flags & VORN_CLASS_IMMUTABLE))
        || (bucket.key->len == ce->name->len && vorn_string_equals_ci(bucket.key, ce->name));
    return vorn_string_hold(is_own ? ce->name : bucket.key);
}

vorn_array* declared(uint32_t wanted, uint32_t unwanted)
{
    vorn_array* result = vorn_new_array(0);
    for (vorn_element bucket : elements(executor_globals.class_table)) {
        const uint32_t flags = bucket.val.ce->ce_flags;
        if (!bucket.key || bucket.key->val[0] == 0 || (flags & wanted) != wanted || flags & unwanted) continue;
        qval name;
        qval_set_string(&name, listed_name(bucket));
        vorn_hash_next_index_insert(result, &name);
    }
    return result;
}

} // namespace

vorn_string* core::get_class(vorn_object* object)
{
    if (object) return vorn_string_hold(object->ce->name);
    vorn_class_entry* scope = vorn_get_executed_scope();
    if (scope) return vorn_string_hold(scope->name);
    vorn_throw_error(nullptr, "get_class() without arguments must be called from within a class");
    return nullptr;
}

vorn_string* core::get_called_class(vorn_execute_data* frame)
{
    vorn_class_entry* called = vorn_get_called_scope(frame);
    if (called) return vorn_string_hold(called->name);
    vorn_throw_error(nullptr, "get_called_class() must be called from within a class");
    return nullptr;
}

vorn_string* core::get_parent_class(unchecked object_or_class)
{
    vorn_class_entry* ce = object_or_class.value ? required_class_of(object_or_class.value) : vorn_get_executed_scope();
    return ce && ce->parent ? vorn_string_hold(ce->parent->name) : nullptr;
}

bool core::is_subclass_of(qval* object_or_class, vorn_string* class_name, bool allow_string)
{
    vorn_class_entry* instance = instance_class(object_or_class, allow_string);
    if (!instance) return false;
    vorn_class_entry* ce = vorn_lookup_class_ex(class_name, nullptr, VORN_LOOKUP_NO_AUTOLOAD);
    return ce && ce != instance && instanceof_function(instance, ce);
}

bool core::is_a(qval* object_or_class, vorn_string* class_name, bool allow_string)
{
    vorn_class_entry* instance = instance_class(object_or_class, allow_string);
    if (!instance) return false;
    if (vorn_string_equals(instance->name, class_name)) return true;
    vorn_class_entry* ce = vorn_lookup_class_ex(class_name, nullptr, VORN_LOOKUP_NO_AUTOLOAD);
    return ce && instanceof_function(instance, ce);
}

vorn_array* core::get_class_vars(qval* class_name)
{
    vorn_class_entry* ce = nullptr;
    if (!vorn_parse_arg_class(class_name, &ce, 1, false)) return nullptr;
    vorn_array* result = vorn_new_array(0);
    if (!(ce->ce_flags & VORN_CLASS_CONSTANTS_UPDATED) && vorn_update_class_constants(ce) != 0) return result;
    if (add_class_variables(result, ce, false)) add_class_variables(result, ce, true);
    return result;
}

vorn_array* core::get_object_vars(vorn_object* object)
{
    vorn_array* properties = object->handlers->get_properties(object);
    if (!properties) return VORN_EMPTY_ARRAY;
    const bool is_standard = object->handlers == &std_object_handlers;
    if (has_only_dynamic_properties(object) && properties == object->properties && !is_being_walked(&properties->header))
        return vorn_proptable_to_symtable(properties, !is_standard);

    vorn_array* result = vorn_new_array(properties->element_count);
    for (vorn_element bucket : elements(properties)) {
        const bool is_dynamic = bucket.val.type != QVAL_TYPE_INDIRECT;
        qval* value = qval_follow_indirect(&bucket.val);
        if (value->type == QVAL_TYPE_UNDEF || (bucket.key && vorn_check_property_access(object, bucket.key, is_dynamic) != 0)) continue;
        if (value->type == QVAL_TYPE_REFERENCE && value->ref->header.refcount == 1) value = &value->ref->val;
        qval_hold(value);
        if (!bucket.key)
            vorn_hash_index_add_new(result, bucket.h, value);
        else if (!is_dynamic && bucket.key->val[0] == 0) {
            const char *class_name, *name;
            size_t length;
            vorn_unmangle_property_name_ex(bucket.key, &class_name, &name, &length);
            vorn_hash_str_update(result, name, length, value);
        } else
            vorn_symtable_update(result, bucket.key, value);
    }
    return result;
}

vorn_array* core::get_mangled_object_vars(vorn_object* object)
{
    vorn_array* properties = object->handlers->get_properties(object);
    if (!properties) return VORN_EMPTY_ARRAY;
    return vorn_proptable_to_symtable(
        properties, !has_only_dynamic_properties(object) || object->handlers != &std_object_handlers || is_being_walked(&properties->header));
}

vorn_array* core::get_class_methods(unchecked object_or_class)
{
    vorn_class_entry *ce = required_class_of(object_or_class.value), *scope = vorn_get_executed_scope();
    if (!ce) return nullptr;
    vorn_array* result = vorn_new_array(0);
    for (vorn_element bucket : elements(&ce->function_table)) {
        const vorn_function_common& method = bucket.val.func->common;
        if (!vorn_scope_may_use(method.fn_flags, method.scope, scope)) continue;
        qval name;
        qval_set_string(&name, vorn_string_hold(method.function_name));
        vorn_hash_next_index_insert(result, &name);
    }
    return result;
}

bool core::method_exists(qval* object_or_class, vorn_string* method)
{
    if (!is_object_or_string(object_or_class)) return false;
    vorn_class_entry* ce = class_of(object_or_class);
    if (!ce) return false;
    const bool by_name = object_or_class->type == QVAL_TYPE_STRING;
    if (auto* found = static_cast<vorn_function*>(vorn_hash_find_ptr_lc(&ce->function_table, method)))
        return !by_name || !(found->common.fn_flags & VORN_ACC_PRIVATE) || found->common.scope == ce;
    return by_name ? is_closure_invoke(ce, method) : object_answers_to(object_or_class->obj, method);
}

bool core::property_exists(qval* object_or_class, vorn_string* property)
{
    if (!is_object_or_string(object_or_class)) return false;
    vorn_class_entry* ce = class_of(object_or_class);
    if (!ce) return false;
    auto* info = static_cast<vorn_property_info*>(vorn_hash_find_ptr(&ce->properties_info, property));
    if (info && (!(info->flags & VORN_ACC_PRIVATE) || info->ce == ce)) return true;
    if (object_or_class->type != QVAL_TYPE_OBJECT) return false;
    vorn_object* object = object_or_class->obj;
    return object->handlers->has_property(object, property, VORN_PROPERTY_EXISTS, nullptr);
}

bool core::class_exists(vorn_string* name, bool autoload) { return class_like_exists(name, autoload, 0, interface_or_trait); }
bool core::interface_exists(vorn_string* name, bool autoload) { return class_like_exists(name, autoload, VORN_CLASS_INTERFACE, 0); }
bool core::trait_exists(vorn_string* name, bool autoload) { return class_like_exists(name, autoload, VORN_CLASS_TRAIT, 0); }

bool core::class_alias(vorn_string* name, vorn_string* alias, bool autoload)
{
    vorn_class_entry* ce = find_class(name, autoload);
    if (!ce) {
        if (!executor_globals.exception) vorn_error(E_WARNING, "Class \"%s\" not found", name->val);
        return false;
    }
    if (ce->type != VORN_USER_CLASS) {
        vorn_argument_value_error(1, "must be a user-defined class name, internal class name given");
        return false;
    }
    if (vorn_register_class_alias_ex(alias->val, alias->len, ce, false) == 0) return true;
    vorn_error(E_WARNING, "Cannot declare %s %s, because the name is already in use", vorn_get_object_type(ce), alias->val);
    return false;
}

vorn_array* core::get_declared_classes() { return declared(VORN_CLASS_LINKED, interface_or_trait); }
vorn_array* core::get_declared_traits() { return declared(VORN_CLASS_TRAIT, 0); }
vorn_array* core::get_declared_interfaces() { return declared(VORN_CLASS_INTERFACE, 0); }
