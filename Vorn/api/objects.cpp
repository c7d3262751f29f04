/* New objects with the default values of their class, objects filled from a table, and the constant expressions of a class, which
   are evaluated once before its first object or static access. All of this can run script code. */
#include "Vorn/api/builders.h"

#include "Vorn/api/classes.h"
#include "Vorn/api/constants.h"
#include "Vorn/api/engine.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/property_names.h"
#include "Vorn/objects/properties.h"
#include "Vorn/objects/store.h"
#include "Vorn/vm/properties.h"
#include "Vorn/vm/typed.h"

bool vorn_evaluate_default(qval* value, const vorn_property_info* info, vorn_class_entry* ce)
{
    if (value->type != QVAL_TYPE_CONSTANT_AST) return true;
    vorn_class_entry* scope = info ? info->ce : ce;
    if (!info || !vorn_type_is_set(info->type)) return qval_update_constant_ex(value, scope) == 0;
    qval copy;
    qval_copy(&copy, value);
    if (qval_update_constant_ex(&copy, scope) != 0 || !vorn_verify_property_type(info, &copy, true)) {
        qval_release(&copy);
        return false;
    }
    qval_replace(value, &copy);
    return true;
}

namespace {

bool evaluate_constants(vorn_class_entry* ce)
{
    for (vorn_element bucket : elements(&ce->constants_table)) {
        auto* constant = static_cast<vorn_class_constant*>(bucket.val.ptr);
        if (constant->value.type == QVAL_TYPE_CONSTANT_AST && qval_update_constant_ex(&constant->value, constant->ce) != 0) return false;
    }
    return true;
}

bool evaluate_properties(vorn_class_entry* ce)
{
    // A trait keeps the expressions of its objects' properties: they mean the class that uses it, which may come later.
    for (int32_t i = 0; i < ce->default_properties_count && !(ce->ce_flags & VORN_CLASS_TRAIT); i++) {
        const vorn_property_info* info = ce->property_slot_table ? ce->property_slot_table[i] : nullptr;
        if (!vorn_evaluate_default(&ce->default_properties_table[i], info, ce)) return false;
    }
    qval* statics = ce->static_members_ptr ? vorn_map_ptr_get(ce->static_members_ptr) : nullptr;
    if (!statics) return true;
    for (vorn_element bucket : elements(&ce->properties_info)) {
        auto* info = static_cast<vorn_property_info*>(bucket.val.ptr);
        if (!(info->flags & VORN_ACC_STATIC)) continue;
        if (!vorn_evaluate_default(qval_deref(qval_follow_indirect(&statics[info->offset])), info, ce)) return false;
    }
    return true;
}

const char* not_instantiable(const vorn_class_entry* ce)
{
    if (ce->ce_flags & VORN_CLASS_INTERFACE) return "interface";
    return ce->ce_flags & VORN_CLASS_TRAIT ? "trait" : "abstract class";
}

int refuse(qval* cell)
{
    qval_set_null(cell);
    return -1;
}

/// The declared instance slot that a key of a property table names; mangled keys bring their class along.
qval* declared_slot(vorn_object* object, vorn_string* key)
{
    vorn_property_info* info;
    if (key->val[0] == 0 && key->len) {
        const char *class_name, *name;
        size_t length;
        if (vorn_unmangle_property_name_ex(key, &class_name, &name, &length) != 0) return nullptr;
        vorn_class_entry* scope = executor_globals.fake_scope;
        if (class_name && class_name[0] != '*') {
            vorn_string* class_key = vorn_string_init(class_name, strlen(class_name), false);
            executor_globals.fake_scope = vorn_lookup_class(class_key);
            vorn_string_release(class_key);
        }
        vorn_string* plain = vorn_string_init(name, length, false);
        info = vorn_get_property_info(object->ce, plain, true);
        vorn_string_release(plain);
        executor_globals.fake_scope = scope;
    } else
        info = vorn_get_property_info(object->ce, key, true);
    if (!info || info == VORN_WRONG_PROPERTY_INFO || info->flags & VORN_ACC_STATIC) return nullptr;
    return vorn_property_slot(object, info->offset);
}

} // namespace

int vorn_update_class_constants(vorn_class_entry* ce)
{
    if (ce->ce_flags & VORN_CLASS_CONSTANTS_UPDATED) return 0;
    if (ce->parent && vorn_update_class_constants(ce->parent) != 0) return -1;
    if (!evaluate_constants(ce)) return -1;
    vorn_class_init_statics(ce);
    if (!evaluate_properties(ce)) return -1;
    ce->ce_flags |= VORN_CLASS_CONSTANTS_UPDATED;
    return 0;
}

void object_properties_init(vorn_object* object, vorn_class_entry* ce)
{
    object->properties = nullptr;
    const bool native = ce->type == VORN_INTERNAL_CLASS;
    qval* slot = object->properties_table;
    for (const qval *value = ce->default_properties_table, *end = value + ce->default_properties_count; value != end; value++, slot++) {
        *slot = *value;
        if (native)
            qval_copy_or_duplicate(slot, value);
        else
            qval_hold(value);
    }
}

void object_properties_init_ex(vorn_object* object, vorn_array* properties)
{
    object->properties = properties;
    if (!object->ce->default_properties_count) return;
    for (vorn_element bucket : elements(properties)) {
        if (!bucket.key) continue;
        vorn_property_info* info = vorn_get_property_info(object->ce, bucket.key, true);
        if (!info || info == VORN_WRONG_PROPERTY_INFO || info->flags & VORN_ACC_STATIC) continue;
        qval* slot = vorn_property_slot(object, info->offset);
        if (vorn_type_is_set(info->type) && !vorn_verify_property_type(info, &bucket.val, false)) continue;
        qval_copy_value(slot, &bucket.val);
        slot->uninitialised = 0;
        qval_set_indirect(&bucket.val, slot);
    }
}

void object_properties_load(vorn_object* object, vorn_array* properties)
{
    vorn_separate_object_properties(object);
    for (auto [index, key, source] : followed_elements(properties)) {
        qval value;
        qval_copy(&value, source);
        if (qval* slot = key ? declared_slot(object, key) : nullptr) {
            const vorn_property_info* typed = vorn_get_typed_property_info_for_slot(object, slot);
            if (typed && !vorn_verify_property_type(typed, qval_deref(&value), true)) return qval_release(&value);
            qval old;
            qval_copy_value(&old, slot);
            qval_copy_value(slot, &value);
            slot->uninitialised = 0;
            if (object->properties) {
                qval entry;
                qval_set_indirect(&entry, slot);
                vorn_hash_update(object->properties, key, &entry);
            }
            qval_release(&old);
            continue;
        }
        if (!object->properties) rebuild_object_properties(object);
        vorn_string* name = key ? vorn_string_hold(key) : vorn_long_to_str(int64_t(index));
        vorn_hash_update(object->properties, name, &value);
        vorn_string_release(name);
    }
}

int object_and_properties_init(qval* cell, vorn_class_entry* ce, vorn_array* properties)
{
    if (ce->ce_flags & VORN_CLASS_NOT_INSTANTIABLE) {
        vorn_throw_error(nullptr, "Cannot instantiate %s %s", not_instantiable(ce), ce->name->val);
        return refuse(cell);
    }
    if (vorn_update_class_constants(ce) != 0) return refuse(cell);
    if (ce->create_object) {
        qval_set_object(cell, ce->create_object(ce));
        return 0;
    }
    vorn_object* object = vorn_objects_new(ce);
    qval_set_object(cell, object);
    object_properties_init(object, ce);
    if (properties) object_properties_init_ex(object, properties);
    return 0;
}

int object_init_ex(qval* cell, vorn_class_entry* ce) { return object_and_properties_init(cell, ce, nullptr); }

void object_init(qval* cell) { qval_set_object(cell, vorn_objects_new(vorn_standard_class_def)); }

void vorn_merge_properties(qval* object, vorn_array* properties)
{
    vorn_object* target = object->obj;
    temporarily acting(executor_globals.fake_scope, target->ce);
    for (auto [h, key, value] : followed_elements(properties))
        if (key) target->handlers->write_property(target, key, value, nullptr);
}
