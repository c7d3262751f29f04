/* The module's record and start-up, the class Reflection, and what all reflection objects share: creation, release, protected names. */
#include "Vorn/api/modules.h"
#include "Vorn/api/print.h"
#include "Vorn/base/owned.h"
#include "Vorn/compiler/types.h"
#include "Vorn/objects/gc.h"
#include "Vorn/objects/handlers.h"
#include "Vorn/objects/properties.h"
#include "ext/reflection/records.h"
#include "ext/standard/core/info.h"
#include "main/globals.h"

#define DEFINE_CLASS(name) vorn_class_entry* name##_ptr;
REFLECTION_CLASSES(DEFINE_CLASS)
reflection_globals_record reflection_globals;

namespace {

vorn_object_handlers reflection_handlers;

void release_target(reflection_record* record)
{
    void* target = record->target;
    record->target = nullptr;
    if (!target) return;
    switch (record->kind) {
    case REFLECTION_KIND_FUNCTION: vorn_give_trampoline_back(static_cast<vorn_function*>(target)); break;
    case REFLECTION_KIND_PARAMETER:
        vorn_give_trampoline_back(static_cast<reflected_parameter*>(target)->function);
        _efree(target);
        break;
    case REFLECTION_KIND_TYPE: {
        const vorn_type& type = static_cast<reflected_type*>(target)->type;
        if (type.type_mask & VORN_TYPE_NAME) vorn_string_release(static_cast<vorn_string*>(type.ptr));
        _efree(target);
        break;
    }
    case REFLECTION_KIND_PROPERTY:
        vorn_string_release(static_cast<reflected_property*>(target)->name);
        _efree(target);
        break;
    case REFLECTION_KIND_ATTRIBUTE:
        if (vorn_string* file = static_cast<reflected_attribute*>(target)->file) vorn_string_release(file);
        _efree(target);
        break;
    default: break;
    }
}

void free_object(vorn_object* object)
{
    reflection_forget(reflection_record::from(object));
    vorn_object_std_dtor(object);
}

vorn_array* reflection_gc_table(vorn_object* object, qval** slots, int* count)
{
    const reflection_record* record = reflection_record::from(object);
    vorn_get_gc_buffer* buffer = vorn_get_gc_buffer_create();
    vorn_get_gc_buffer_add(buffer, &record->held);
    if (record->keeper) vorn_get_gc_buffer_add_object(buffer, record->keeper);
    for (int32_t slot = 0; !object->properties && slot < object->ce->default_properties_count; slot++)
        vorn_get_gc_buffer_add(buffer, object->properties_table + slot);
    vorn_get_gc_buffer_use(buffer, slots, count);
    return object->properties;
}

qval* reflection_guard_write(vorn_object* object, vorn_string* name, qval* value, void** cache)
{
    const bool is_protected = vorn_string_equals_literal(name, "name") || vorn_string_equals_literal(name, "class");
    if (!is_protected || !vorn_hash_exists(&object->ce->properties_info, name)) return vorn_std_write_property(object, name, value, cache);
    reflection_throw("Cannot set read-only property %s::$%s", object->ce->name->val, name->val);
    return &executor_globals.error_qval;
}

/// Closures, generators and references have no name of their own. Classes do, also when an object has led to them.
bool is_held_alike(const reflection_record* a, const reflection_record* b)
{
    if (a->held.type != b->held.type) return a->kind == REFLECTION_KIND_OTHER;
    if (a->held.type == QVAL_TYPE_REFERENCE) return a->held.ref == b->held.ref;
    return a->held.type != QVAL_TYPE_OBJECT || a->kind == REFLECTION_KIND_OTHER || a->held.obj == b->held.obj;
}

/// The properties of parameters and attributes do not tell whose they are.
bool has_same_owner(const reflection_record* a, const reflection_record* b)
{
    if (a->kind == REFLECTION_KIND_ATTRIBUTE)
        return static_cast<reflected_attribute*>(a->target)->attribute == static_cast<reflected_attribute*>(b->target)->attribute;
    if (a->kind != REFLECTION_KIND_PARAMETER) return true;
    const auto *left = static_cast<reflected_parameter*>(a->target), *right = static_cast<reflected_parameter*>(b->target);
    const auto &function = left->function->common, &other = right->function->common;
    return left->position == right->position && a->keeper == b->keeper && function.scope == other.scope
        && vorn_string_equals(function.function_name, other.function_name);
}

/// Types are equal when they read the same; everything else goes by its properties, and by what those do not tell.
int compare(qval* first, qval* second)
{
    if (first->type != QVAL_TYPE_OBJECT || second->type != QVAL_TYPE_OBJECT || first->obj->ce != second->obj->ce)
        return vorn_std_compare_objects(first, second);
    const reflection_record *a = reflection_record::from(first->obj), *b = reflection_record::from(second->obj);
    if (!is_held_alike(a, b) || (a->target && b->target && !has_same_owner(a, b))) return 1;
    if (!a->target || !b->target || a->kind != REFLECTION_KIND_TYPE) return vorn_std_compare_objects(first, second);
    const string_ref left(vorn_type_to_string(static_cast<reflected_type*>(a->target)->type));
    const string_ref right(vorn_type_to_string(static_cast<reflected_type*>(b->target)->type));
    return left.view().compare(right.view());
}

vorn_array* get_modifier_names(int64_t modifiers)
{
    qval names;
    qval_set_new_array(&names, 4);
    if (modifiers & VORN_ACC_ABSTRACT) add_next_index_string(&names, "abstract");
    if (modifiers & VORN_ACC_FINAL) add_next_index_string(&names, "final");
    const int64_t visibility = modifiers & VORN_ACC_VISIBILITY;
    if (visibility == VORN_ACC_PUBLIC || visibility == VORN_ACC_PROTECTED || visibility == VORN_ACC_PRIVATE)
        add_next_index_string(&names, vorn_visibility_name(uint32_t(visibility)));
    if (modifiers & VORN_ACC_STATIC) add_next_index_string(&names, "static");
    return names.arr;
}

constexpr vorn_function_entry reflection_methods[] = { method<"static getModifierNames(int $modifiers)", get_modifier_names>, {} };
constexpr class_description exception_class = { .name = "ReflectionException", .parent = &vorn_ce_exception };
constexpr class_description plain_class = { .name = "Reflection", .methods = reflection_methods };
constexpr class_description reflector_class = { .name = "Reflector", .interfaces = { &vorn_ce_stringable }, .flags = VORN_CLASS_INTERFACE };

int reflection_startup(int, int)
{
    reflection_handlers = std_object_handlers;
    reflection_handlers.offset = offsetof(reflection_record, std);
    reflection_handlers.free_obj = free_object;
    reflection_handlers.clone_obj = nullptr;
    reflection_handlers.write_property = reflection_guard_write;
    reflection_handlers.get_gc = reflection_gc_table;
    reflection_handlers.compare = compare;

    reflection_exception_ptr = register_class(exception_class);
    reflection_ptr = register_class(plain_class);
    reflector_ptr = register_class(reflector_class);
    reflection_register_functions();
    reflection_register_generator();
    reflection_register_parameter();
    reflection_register_types();
    reflection_register_method();
    reflection_register_classes();
    reflection_register_property();
    reflection_register_class_constant();
    reflection_register_extensions();
    reflection_register_reference();
    reflection_register_attribute();
    reflection_globals.id_key_ready = 0;
    return 0;
}

void reflection_info(vorn_module_entry*)
{
    qel_info_print_table_start();
    qel_info_print_table_row(2, "Reflection", "enabled");
    qel_info_print_table_end();
}

} // namespace

// --- The life of reflection objects

vorn_object* reflection_create_object(vorn_class_entry* ce)
{
    auto* record = static_cast<reflection_record*>(_ecalloc(1, sizeof(reflection_record) + vorn_object_properties_size(ce)));
    vorn_object_std_init(&record->std, ce);
    object_properties_init(&record->std, ce);
    record->std.handlers = &reflection_handlers;
    return &record->std;
}

reflection_record* reflection_new(qval* result, vorn_class_entry* ce)
{
    vorn_object* object = reflection_create_object(ce);
    qval_set_object(result, object);
    return reflection_record::from(object);
}

void reflection_set_property(reflection_record* record, uint32_t slot, vorn_string* text)
{
    qval value;
    qval_set_string(&value, text);
    qval_replace(record->std.properties_table + slot, &value);
}

void reflection_forget(reflection_record* record)
{
    release_target(record);
    qval held;
    qval_copy_value(&held, &record->held);
    qval_set_undef(&record->held);
    vorn_object* keeper = record->keeper;
    record->keeper = nullptr;
    qval_release(&held);
    if (keeper) vorn_object_release(keeper);
}

void reflection_keep(reflection_record* record, vorn_object* keeper)
{
    if (keeper) vorn_object_hold(keeper);
    record->keeper = keeper;
}

void* reflection_target(const reflection_record* record)
{
    if (record->target) return record->target;
    // A constructor that failed has said what is wrong.
    if (!executor_globals.exception || executor_globals.exception->ce != reflection_exception_ptr)
        vorn_throw_error(nullptr, "Internal error: Failed to retrieve the reflection object");
    return nullptr;
}

void reflection_refuse_clone(vorn_object*) { reflection_throw("Cannot clone object using __clone()"); }

void reflection_throw(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    const string_ref message(vorn_vstrpprintf(0, format, arguments));
    va_end(arguments);
    vorn_throw_exception(reflection_exception_ptr, message->val, 0);
}

// --- Shared questions

vorn_class_entry* reflection_find_class(vorn_string* name, int64_t code)
{
    vorn_class_entry* ce = vorn_lookup_class(name);
    if (!ce && !executor_globals.exception) vorn_throw_exception_ex(reflection_exception_ptr, code, "Class \"%s\" does not exist", name->val);
    return ce;
}

vorn_class_entry* reflection_class_of(const qval* object_or_class, int64_t code)
{
    return object_or_class->type == QVAL_TYPE_OBJECT ? object_or_class->obj->ce : reflection_find_class(object_or_class->str, code);
}

bool reflection_evaluate(qval* result, const qval* value, vorn_class_entry* scope, const vorn_property_info* property)
{
    qval_copy_or_duplicate(result, value->type == QVAL_TYPE_REFERENCE ? &value->ref->val : value);
    if (vorn_evaluate_default(result, property, scope)) return true;
    qval_release(result);
    qval_set_null(result);
    return false;
}

std::string_view reflection_namespace_of(const vorn_string* name)
{
    const std::string_view text(name->val, name->len);
    const size_t backslash = text.rfind('\\');
    return backslash == text.npos ? std::string_view() : text.substr(0, backslash);
}

std::string_view reflection_short_name_of(const vorn_string* name)
{
    const std::string_view text(name->val, name->len);
    const size_t backslash = text.rfind('\\');
    return backslash == text.npos || backslash == 0 ? text : text.substr(backslash + 1);
}

vorn_module_entry reflection_module_entry = {
    .size = sizeof(vorn_module_entry),
    .vorn_api = VORN_MODULE_API_NO,
    .name = "Reflection",
    .module_startup_func = reflection_startup,
    .info_func = reflection_info,
    .version = QEL_VERSION,
    .globals_size = sizeof(reflection_globals),
    .globals_ptr = &reflection_globals,
    .build_id = VORN_MODULE_BUILD_ID,
};
