/* Declaring properties and constants, and access to them on behalf of a class. The compiler declares those of script classes here, too.

   Native classes live in system memory, script classes in the request heap and the compiler's arena. */
#include "Vorn/api/properties.h"

#include <strings.h>

#include "Vorn/api/cells.h"
#include "Vorn/api/classes.h"
#include "Vorn/api/constants.h"
#include "Vorn/api/engine.h"
#include "Vorn/api/modules.h"
#include "Vorn/api/parse.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/property_names.h"
#include "Vorn/objects/interfaces.h"
#include "Vorn/objects/linking.h"
#include "Vorn/objects/properties.h"
#include "Vorn/vm/typed.h"

namespace {

bool is_native(const vorn_class_entry* ce) { return ce->type == VORN_INTERNAL_CLASS; }

template <typename T> void grow(T*& table, int32_t count, bool native)
{
    table = static_cast<T*>(vorn_perealloc(table, size_t(count) * sizeof(T), native));
}

/// Interned strings are not counted, so that every object can share a default.
void intern_default(qval* value)
{
    if (value->type != QVAL_TYPE_STRING || vorn_string_is_interned(value->str)) return;
    qval_set_string(value, vorn_new_interned_string(value->str));
}

vorn_property_info* declared(vorn_class_entry* ce, vorn_string* name, bool is_static)
{
    auto* info = static_cast<vorn_property_info*>(vorn_hash_find_ptr(&ce->properties_info, name));
    return info && !(info->flags & VORN_ACC_STATIC) == !is_static ? info : nullptr;
}

uint32_t place_static(vorn_class_entry* ce, vorn_string* name, const qval* default_value)
{
    uint32_t index;
    if (vorn_property_info* old = declared(ce, name, true)) {
        index = old->offset;
        qval_release(&ce->default_static_members_table[index]);
        vorn_hash_del(&ce->properties_info, name);
    } else {
        index = uint32_t(ce->default_static_members_count);
        grow(ce->default_static_members_table, ce->default_static_members_count + 1, is_native(ce));
        ce->default_static_members_count++;
    }
    qval_copy_value(&ce->default_static_members_table[index], default_value);
    // A module loaded by a script goes behind the request's memory: its classes keep their values where the defaults are.
    if (is_native(ce) && vorn_is_executing())
        ce->static_members_ptr = &ce->default_static_members_table;
    else
        vorn_class_reserve_statics(ce);
    return index;
}

uint32_t place_instance(vorn_class_entry* ce, vorn_string* name, const qval* default_value, vorn_property_info* info)
{
    uint32_t offset;
    if (vorn_property_info* old = declared(ce, name, false)) {
        offset = old->offset;
        qval_release(&ce->default_properties_table[vorn_property_slot_index(old)]);
        vorn_hash_del(&ce->properties_info, name);
        if (ce->property_slot_table) ce->property_slot_table[(offset - offsetof(vorn_object, properties_table)) / sizeof(qval)] = info;
    } else {
        const int32_t slot = ce->default_properties_count;
        offset = uint32_t(offsetof(vorn_object, properties_table) + size_t(slot) * sizeof(qval));
        grow(ce->default_properties_table, slot + 1, is_native(ce));
        if (is_native(ce)) {
            grow(ce->property_slot_table, slot + 1, true);
            ce->property_slot_table[slot] = info;
        }
        ce->default_properties_count++;
    }
    qval* cell = &ce->default_properties_table[(offset - offsetof(vorn_object, properties_table)) / sizeof(qval)];
    qval_copy_value(cell, default_value);
    cell->uninitialised = default_value->type == QVAL_TYPE_UNDEF;
    return offset;
}

/// The key in property tables: it tells objects' tables apart from what other classes call the same.
vorn_string* mangled_name(const vorn_class_entry* ce, vorn_string* name, int access)
{
    if (access & VORN_ACC_PUBLIC) return vorn_string_hold(name);
    const bool is_private = access & VORN_ACC_PRIVATE;
    return vorn_new_interned_string(vorn_mangle_property_name(
        is_private ? ce->name->val : "*", is_private ? ce->name->len : 1, name->val, name->len, vorn_class_is_persistent(ce)));
}

template <typename Action> auto with_name(const char* name, size_t length, Action action)
{
    vorn_string* key = vorn_string_init(name, length, false);
    auto result = action(key);
    vorn_string_release(key);
    return result;
}

int fetch_mode(bool silent) { return silent ? VORN_ACCESS_ISSET : VORN_ACCESS_READ; }

void update(vorn_class_entry* scope, vorn_object* object, const char* name, size_t length, qval value)
{
    vorn_update_property(scope, object, name, length, &value);
    qval_release(&value);
}

int update_static(vorn_class_entry* scope, const char* name, size_t length, qval value)
{
    int result = vorn_update_static_property(scope, name, length, &value);
    qval_release(&value);
    return result;
}

} // namespace

vorn_property_info* vorn_declare_typed_property(
    vorn_class_entry* ce, vorn_string* name, qval* default_value, int access, vorn_string* doc_comment, vorn_type type)
{
    if (vorn_type_is_set(type)) ce->ce_flags |= VORN_CLASS_HAS_TYPED_PROPERTIES;
    auto* info = static_cast<vorn_property_info*>(linking::allocate_member(ce, sizeof(vorn_property_info)));
    if (default_value->type == QVAL_TYPE_CONSTANT_AST) ce->ce_flags &= ~uint32_t(VORN_CLASS_CONSTANTS_UPDATED);
    intern_default(default_value);
    if (is_native(ce) && qval_is_counted(default_value)) vorn_error_noreturn(E_CORE_ERROR, "Internal qvals cannot be refcounted");
    if (vorn_class_is_persistent(ce)) name = vorn_new_interned_string(vorn_string_hold(name));
    if (!(access & VORN_ACC_VISIBILITY)) access |= VORN_ACC_PUBLIC;

    const uint32_t place = access & VORN_ACC_STATIC ? place_static(ce, name, default_value) : place_instance(ce, name, default_value, info);
    *info = { place, uint32_t(access), mangled_name(ce, name, access), doc_comment, nullptr, ce, type };
    vorn_hash_update_ptr(&ce->properties_info, name, info);
    return info;
}

void vorn_declare_property_ex(vorn_class_entry* ce, vorn_string* name, qval* default_value, int access, vorn_string* doc_comment)
{
    vorn_declare_typed_property(ce, name, default_value, access, doc_comment, {});
}

void vorn_declare_property(vorn_class_entry* ce, const char* name, size_t name_length, qval* default_value, int access)
{
    vorn_string* key = vorn_string_init(name, name_length, vorn_class_is_persistent(ce));
    vorn_declare_property_ex(ce, key, default_value, access, nullptr);
    vorn_string_release(key);
}

vorn_class_constant* vorn_declare_class_constant_ex(vorn_class_entry* ce, vorn_string* name, qval* value, int access, vorn_string* doc_comment)
{
    const int fatal = is_native(ce) ? E_CORE_ERROR : E_COMPILE_ERROR;
    if (ce->ce_flags & VORN_CLASS_INTERFACE && !(access & VORN_ACC_PUBLIC))
        vorn_error_noreturn(E_COMPILE_ERROR, "Access type for interface constant %s::%s must be public", ce->name->val, name->val);
    if (name->len == 5 && strcasecmp(name->val, "class") == 0)
        vorn_error_noreturn(fatal, "A class constant must not be called 'class'; it is reserved for class name fetching");
    intern_default(value);
    auto* constant = static_cast<vorn_class_constant*>(linking::allocate_member(ce, sizeof(vorn_class_constant)));
    qval_copy_value(&constant->value, value);
    constant->value.access_flags = uint32_t(access);
    constant->doc_comment = doc_comment;
    constant->attributes = nullptr;
    constant->ce = ce;
    if (value->type == QVAL_TYPE_CONSTANT_AST) ce->ce_flags &= ~uint32_t(VORN_CLASS_CONSTANTS_UPDATED);
    if (!vorn_hash_add_ptr(&ce->constants_table, name, constant))
        vorn_error_noreturn(fatal, "Cannot redefine class constant %s::%s", ce->name->val, name->val);
    return constant;
}

void vorn_declare_class_constant(vorn_class_entry* ce, const char* name, size_t name_length, qval* value)
{
    vorn_string* key = is_native(ce) ? vorn_string_init_interned(name, name_length, true) : vorn_string_init(name, name_length, false);
    vorn_declare_class_constant_ex(ce, key, value, VORN_ACC_PUBLIC, nullptr);
    vorn_string_release(key);
}

void vorn_update_property_ex(vorn_class_entry* scope, vorn_object* object, vorn_string* name, qval* value)
{
    as_class(scope, [&] { return object->handlers->write_property(object, name, value, nullptr); });
}

void vorn_update_property(vorn_class_entry* scope, vorn_object* object, const char* name, size_t name_length, qval* value)
{
    with_name(name, name_length, [&](vorn_string* key) { return vorn_update_property_ex(scope, object, key, value), 0; });
}

void vorn_update_property_str(vorn_class_entry* scope, vorn_object* object, const char* name, size_t name_length, vorn_string* value)
{
    qval cell;
    qval_set_string(&cell, value);
    vorn_update_property(scope, object, name, name_length, &cell);
}

void vorn_unset_property(vorn_class_entry* scope, vorn_object* object, const char* name, size_t name_length)
{
    with_name(name, name_length,
        [&](vorn_string* key) { return as_class(scope, [&] { return object->handlers->unset_property(object, key, nullptr), 0; }); });
}

qval* vorn_read_property_ex(vorn_class_entry* scope, vorn_object* object, vorn_string* name, bool silent, qval* buffer)
{
    return as_class(scope, [&] { return object->handlers->read_property(object, name, fetch_mode(silent), nullptr, buffer); });
}

qval* vorn_read_property(vorn_class_entry* scope, vorn_object* object, const char* name, size_t name_length, bool silent, qval* buffer)
{
    return with_name(name, name_length, [&](vorn_string* key) { return vorn_read_property_ex(scope, object, key, silent, buffer); });
}

int vorn_update_static_property_ex(vorn_class_entry* scope, vorn_string* name, qval* value)
{
    if (!(scope->ce_flags & VORN_CLASS_CONSTANTS_UPDATED) && vorn_update_class_constants(scope) != 0) return -1;
    vorn_property_info* info = nullptr;
    qval* property = as_class(scope, [&] { return vorn_std_get_static_property_with_info(scope, name, VORN_ACCESS_WRITE, &info); });
    if (!property) return -1;
    qval copy;
    qval_copy(&copy, value);
    if (vorn_type_is_set(info->type) && !vorn_verify_property_type(info, &copy, false)) {
        qval_release(&copy);
        return -1;
    }
    assign(property, &copy, false);
    return 0;
}

int vorn_update_static_property(vorn_class_entry* scope, const char* name, size_t name_length, qval* value)
{
    return with_name(name, name_length, [&](vorn_string* key) { return vorn_update_static_property_ex(scope, key, value); });
}

qval* vorn_read_static_property_ex(vorn_class_entry* scope, vorn_string* name, bool silent)
{
    return as_class(scope, [&] { return vorn_std_get_static_property(scope, name, fetch_mode(silent)); });
}

qval* vorn_read_static_property(vorn_class_entry* scope, const char* name, size_t name_length, bool silent)
{
    return with_name(name, name_length, [&](vorn_string* key) { return vorn_read_static_property_ex(scope, key, silent); });
}

// --- Typed references

int vorn_try_assign_typed_ref_ex(vorn_reference* reference, qval* value, bool strict)
{
    if (!vorn_verify_ref_assignable_qval(reference, value, strict)) {
        qval_release(value);
        return -1;
    }
    qval_replace(&reference->val, value);
    return 0;
}

int vorn_try_assign_typed_ref(vorn_reference* reference, qval* value)
{
    return vorn_try_assign_typed_ref_ex(reference, value, vorn_arguments_are_strict());
}

int vorn_try_assign_typed_ref_qval_ex(vorn_reference* reference, qval* value, bool strict)
{
    qval moved;
    qval_copy_value(&moved, value);
    return vorn_try_assign_typed_ref_ex(reference, &moved, strict);
}

int vorn_try_assign_typed_ref_qval(vorn_reference* reference, qval* value)
{
    return vorn_try_assign_typed_ref_qval_ex(reference, value, vorn_arguments_are_strict());
}

#define ASSIGN(kind, type, set)                                                  \
    int vorn_try_assign_typed_ref_##kind(vorn_reference* reference, type* value) \
    {                                                                            \
        qval cell;                                                               \
        set(&cell, value);                                                       \
        return vorn_try_assign_typed_ref(reference, &cell);                      \
    }
ASSIGN(str, vorn_string, qval_set_string)
ASSIGN(arr, vorn_array, qval_set_array)
ASSIGN(res, vorn_resource, qval_set_resource)
#undef ASSIGN

int vorn_try_assign_typed_ref_empty_string(vorn_reference* reference) { return vorn_try_assign_typed_ref_str(reference, vorn_empty_string); }

// --- The families

#define DEFINE(kind, parameters, arguments)                                                                                                  \
    void vorn_declare_property_##kind(vorn_class_entry* ce, const char* name, size_t name_length VORN_AND parameters, int access)            \
    {                                                                                                                                        \
        qval cell = CELL(is_native(ce), arguments);                                                                                          \
        vorn_declare_property(ce, name, name_length, &cell, access);                                                                         \
    }                                                                                                                                        \
    void vorn_declare_class_constant_##kind(vorn_class_entry* ce, const char* name, size_t name_length VORN_AND parameters)                  \
    {                                                                                                                                        \
        qval cell = CELL(is_native(ce), arguments);                                                                                          \
        vorn_declare_class_constant(ce, name, name_length, &cell);                                                                           \
    }                                                                                                                                        \
    void vorn_update_property_##kind(vorn_class_entry* scope, vorn_object* object, const char* name, size_t name_length VORN_AND parameters) \
    {                                                                                                                                        \
        update(scope, object, name, name_length, CELL(false, arguments));                                                                    \
    }                                                                                                                                        \
    int vorn_update_static_property_##kind(vorn_class_entry* scope, const char* name, size_t name_length VORN_AND parameters)                \
    {                                                                                                                                        \
        return update_static(scope, name, name_length, CELL(false, arguments));                                                              \
    }                                                                                                                                        \
    int vorn_try_assign_typed_ref_##kind(vorn_reference* reference VORN_AND parameters)                                                      \
    {                                                                                                                                        \
        qval cell = CELL(false, arguments);                                                                                                  \
        return vorn_try_assign_typed_ref(reference, &cell);                                                                                  \
    }
VORN_SCALAR_KINDS(DEFINE)
#undef DEFINE

// --- Error handling and questions

void vorn_save_error_handling(vorn_error_handling* saved) { *saved = { executor_globals.error_handling, executor_globals.exception_class }; }

void vorn_replace_error_handling(vorn_error_handling_mode mode, vorn_class_entry* exception_class, vorn_error_handling* saved)
{
    if (saved) vorn_save_error_handling(saved);
    executor_globals.error_handling = mode;
    executor_globals.exception_class = exception_class;
}

void vorn_restore_error_handling(const vorn_error_handling* saved) { vorn_replace_error_handling(saved->handling, saved->exception, nullptr); }

bool vorn_class_is_persistent(const vorn_class_entry* ce)
{
    return is_native(ce) && (!ce->info.internal.module || ce->info.internal.module->type == VORN_MODULE_PERSISTENT);
}

bool vorn_is_iterable(const qval* value)
{
    return value->type == QVAL_TYPE_ARRAY
        || (value->type == QVAL_TYPE_OBJECT && vorn_class_implements_interface(value->obj->ce, vorn_ce_traversable));
}

bool vorn_is_countable(const qval* value)
{
    if (value->type != QVAL_TYPE_OBJECT) return value->type == QVAL_TYPE_ARRAY;
    return value->obj->handlers->count_elements || vorn_class_implements_interface(value->obj->ce, vorn_ce_countable);
}
