/* The record behind every reflection object, and the factories with which one makes another.

   A record points at what the engine keeps: classes and named functions live as long as the request. Closures do not, and what belongs to
   them goes with them: their parameters, types and attributes. So whatever comes out of a closure's function holds the closure as `keeper`,
   and hands it on to the objects made from it. */
#pragma once

#include <string_view>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/builders.h"
#include "Vorn/api/class_builder.h"
#include "Vorn/api/classes.h"
#include "Vorn/api/properties.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/owned.h"
#include "Vorn/base/smart_str.h"
#include "Vorn/compiler/attributes.h"
#include "Vorn/objects/closures.h"
#include "Vorn/objects/exceptions.h"
#include "Vorn/objects/handlers.h"
#include "Vorn/objects/interfaces.h"
#include "Vorn/objects/store.h"
#include "ext/reflection/reflection.h"

enum reflection_kind : uint32_t {
    REFLECTION_KIND_OTHER,
    REFLECTION_KIND_FUNCTION,
    REFLECTION_KIND_GENERATOR,
    REFLECTION_KIND_PARAMETER,
    REFLECTION_KIND_TYPE,
    REFLECTION_KIND_PROPERTY,
    REFLECTION_KIND_CLASS_CONSTANT,
    REFLECTION_KIND_ATTRIBUTE,
};

struct reflection_record {
    qval held; // the closure, object, generator or reference that is reflected; undefined for everything else
    void* target; // null until the object is constructed
    vorn_class_entry* ce; // the class in whose terms the target is seen
    reflection_kind kind;
    bool ignores_visibility;
    vorn_object* keeper; // the closure whose function the target belongs to, or null
    vorn_object std; // slot 0 is the property "name", slot 1 "class"

    static reflection_record* from(vorn_object* object)
    {
        return reinterpret_cast<reflection_record*>(reinterpret_cast<char*>(object) - offsetof(reflection_record, std));
    }
    vorn_object* closure() const { return held.type == QVAL_TYPE_OBJECT && held.obj->ce == vorn_ce_closure ? held.obj : nullptr; }
};

// --- What targets other than the engine's own records are

struct reflected_parameter {
    uint32_t position;
    bool required;
    vorn_function* function; // owned when it is a trampoline

    const vorn_arg_info& info() const { return function->common.arg_info[position]; }
};

struct reflected_property {
    vorn_property_info* info; // null for a dynamic one
    vorn_string* name;

    uint32_t flags() const { return info ? info->flags : uint32_t(VORN_ACC_PUBLIC); }
};

struct reflected_type {
    vorn_type type;
    bool legacy; // the name of a nullable type is given without the question mark
};

struct reflected_attribute {
    vorn_array* list;
    vorn_attribute* attribute;
    vorn_class_entry* scope;
    vorn_string* file; // null for native code
    uint32_t target;
};

// --- Methods

/// What the object reflects; null after throwing when it was made without its constructor.
void* reflection_target(const reflection_record* record);

template <auto Function, typename Shape> struct targeted_method;
template <auto Function, typename Result, typename Target, typename... Rest> struct targeted_method<Function, Result (*)(Target*, Rest...)> {
    static Result call(reflection_record* self, Rest... rest)
    {
        auto* target = static_cast<Target*>(reflection_target(self));
        return target ? Function(target, rest...) : Result();
    }
};
template <auto Function, typename Result, typename Target, typename... Rest>
struct targeted_method<Function, Result (*)(reflection_record*, Target*, Rest...)> {
    static Result call(reflection_record* self, Rest... rest)
    {
        auto* target = static_cast<Target*>(reflection_target(self));
        return target ? Function(self, target, rest...) : Result();
    }
};
/// A method written for its target, f(target, …) or f(record, target, …), as a method of the object.
template <auto Function> constexpr auto on = targeted_method<Function, decltype(+Function)>::call;

void reflection_refuse_clone(vorn_object* self);
void reflection_throw(const char* format, ...) VORN_FORMAT(1, 2);

// --- Making reflection objects

reflection_record* reflection_new(qval* result, vorn_class_entry* ce);
/// Takes the string over. Slot 0 is "name", slot 1 "class".
void reflection_set_property(reflection_record* record, uint32_t slot, vorn_string* text);
/// Gives up what the object reflected before: constructors can be called again.
void reflection_forget(reflection_record* record);
void reflection_keep(reflection_record* record, vorn_object* keeper);

/// These take a trampoline over.
void reflection_make_function(qval* result, vorn_function* function, vorn_object* closure, vorn_object* keeper = nullptr);
void reflection_make_method(qval* result, vorn_class_entry* ce, vorn_function* function, vorn_object* closure, vorn_object* keeper = nullptr);
void reflection_make_property(qval* result, vorn_class_entry* ce, vorn_string* name, vorn_property_info* info);
void reflection_make_class_constant(qval* result, vorn_string* name, vorn_class_constant* constant);
/// Leaves the result as it is when there is no such module.
void reflection_make_extension(qval* result, const char* name);
void reflection_make_type(qval* result, vorn_type type, bool legacy, vorn_object* keeper);

/// What every getAttributes() does. `offset` 0: the element itself; n + 1: its parameter n.
struct attribute_place {
    vorn_array* list;
    uint32_t offset;
    vorn_class_entry* scope;
    uint32_t target;
    vorn_string* file;
    vorn_object* keeper;
};
vorn_array* reflection_read_attributes(const attribute_place& place, vorn_string* name, int64_t flags);

// --- Functions

/// A trampoline serves one call. Whoever keeps one has a copy of its own; other functions are used as they are.
vorn_function* reflection_copy_trampoline(vorn_function* function);

inline bool reflection_is_user_function(const vorn_function* function) { return function->type != VORN_INTERNAL_FUNCTION; }
inline uint32_t reflection_parameter_count(const vorn_function* function)
{
    return function->common.num_args + (function->common.fn_flags & VORN_FN_VARIADIC ? 1 : 0);
}
std::string_view reflection_parameter_name(const vorn_function* function, uint32_t position);
const vorn_internal_arg_info& reflection_native_parameter(const vorn_function* function, uint32_t position);
/// The default in a user function's instructions, which may be a constant expression; null when there is none.
qval* reflection_find_default(const vorn_function* function, uint32_t position);
inline vorn_string* reflection_file_of(const vorn_function* function)
{
    return reflection_is_user_function(function) ? function->op_array.filename : nullptr;
}
inline vorn_string* reflection_file_of(const vorn_class_entry* ce) { return ce->type == VORN_USER_CLASS ? ce->info.user.filename : nullptr; }

/// Null for what a script has defined.
inline const vorn_module_entry* reflection_module_of(const vorn_function* function)
{
    return reflection_is_user_function(function) ? nullptr : function->internal_function.module;
}
inline const vorn_module_entry* reflection_module_of(const vorn_class_entry* ce)
{
    return ce->type == VORN_INTERNAL_CLASS ? ce->info.internal.module : nullptr;
}
template <typename Target> void reflection_get_extension(Target* target, qval* result)
{
    if (const vorn_module_entry* module = reflection_module_of(target)) reflection_make_extension(result, module->name);
}
template <typename Target> vorn_string* reflection_get_extension_name(Target* target)
{
    const vorn_module_entry* module = reflection_module_of(target);
    return module ? vorn_string_from_text(module->name) : nullptr;
}

/// Unwraps what a call returned, which may be nothing or a reference.
void reflection_take_result(qval* result);
void reflection_list_parameters(const reflection_record* self, vorn_function* function, qval* result);

// --- Classes

/// The method of this name; for __invoke() of a closure a trampoline, which the caller takes over. `object` may be null.
vorn_function* reflection_get_method(vorn_class_entry* ce, vorn_object* object, vorn_string* name);
/// A class by name, from an argument; null after throwing. Runs the autoloader.
vorn_class_entry* reflection_find_class(vorn_string* name, int64_t code = 0);
/// The class of an object or of that name.
vorn_class_entry* reflection_class_of(const qval* object_or_class, int64_t code = 0);
/// Private members of a parent, which a class has without seeing them.
inline bool reflection_is_hidden(const vorn_property_info* info, const vorn_class_entry* ce)
{
    return info->flags & VORN_ACC_PRIVATE && info->ce != ce;
}
inline bool reflection_is_hidden(const vorn_function* method, const vorn_class_entry* ce)
{
    return method->common.fn_flags & VORN_ACC_PRIVATE && method->common.scope != ce;
}
/// The cell of a property's default value; undefined when it has none.
const qval* reflection_default_cell(const vorn_property_info* info);
/// A copy of a value of the engine's, evaluated (in a class, for a property) when it is an expression; false after throwing. Runs script code.
bool reflection_evaluate(qval* result, const qval* value, vorn_class_entry* scope, const vorn_property_info* property = nullptr);

/// Names with namespaces: a backslash in front does not count.
std::string_view reflection_namespace_of(const vorn_string* name);
std::string_view reflection_short_name_of(const vorn_string* name);

/// Appends to a list that a method builds, with a maker that fills the new cell: append(list, [&](qval* cell) { … }).
template <typename Maker> void append_made(vorn_array* list, Maker make)
{
    qval cell;
    qval_set_null(&cell);
    make(&cell);
    vorn_hash_next_index_insert(list, &cell);
}
template <typename Maker> void add_made(vorn_array* map, vorn_string* key, Maker make)
{
    qval cell;
    qval_set_null(&cell);
    make(&cell);
    vorn_hash_update(map, key, &cell);
}

// --- Text dumps

vorn_string* reflection_class_text(vorn_class_entry* ce, const qval* object);
vorn_string* reflection_function_text(vorn_function* function, vorn_class_entry* ce);
vorn_string* reflection_parameter_text(const reflected_parameter* parameter);
vorn_string* reflection_property_text(const reflected_property* property);
vorn_string* reflection_class_constant_text(vorn_string* name, vorn_class_constant* constant);
vorn_string* reflection_extension_text(vorn_module_entry* module);
vorn_string* reflection_vorn_extension_text(const struct vorn_extension* extension);

// --- The families of classes, in the order of their registration

void reflection_register_functions();
void reflection_register_generator();
void reflection_register_parameter();
void reflection_register_types();
void reflection_register_method();
void reflection_register_classes();
void reflection_register_property();
void reflection_register_class_constant();
void reflection_register_extensions();
void reflection_register_reference();
void reflection_register_attribute();

/// The object creator and the refusals that all classes with a record share, for their descriptions.
vorn_object* reflection_create_object(vorn_class_entry* ce);
#define REFLECTION_RECORD \
    .create_object = reflection_create_object, .serialize = vorn_class_serialize_deny, .unserialize = vorn_class_unserialize_deny

typedef struct reflection_globals_record {
    uint8_t id_key_ready;
    uint8_t id_key[16]; // mixed into the ids of references
} reflection_globals_record;
extern reflection_globals_record reflection_globals;
