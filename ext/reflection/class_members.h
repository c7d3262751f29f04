/* The methods of ReflectionClass that are about constants, properties and methods. */
#pragma once

#include <array>

#include "ext/reflection/records.h"

namespace class_members {

bool has_constant(vorn_class_entry* ce, vorn_string* name);
void get_constants(vorn_class_entry* ce, std::optional<int64_t> filter, qval* result);
vorn_array* get_reflection_constants(vorn_class_entry* ce, std::optional<int64_t> filter);
void get_constant(vorn_class_entry* ce, vorn_string* name, qval* result);
void get_reflection_constant(vorn_class_entry* ce, vorn_string* name, qval* result);

bool has_property(reflection_record* self, vorn_class_entry* ce, vorn_string* name);
void get_property(reflection_record* self, vorn_class_entry* ce, vorn_string* name, qval* result);
vorn_array* get_properties(reflection_record* self, vorn_class_entry* ce, std::optional<int64_t> filter);
void get_default_properties(vorn_class_entry* ce, qval* result);
void get_static_properties(vorn_class_entry* ce, qval* result);
void get_static_property_value(vorn_class_entry* ce, vorn_string* name, qval* default_value, qval* result);
void set_static_property_value(vorn_class_entry* ce, vorn_string* name, qval* value);

bool has_method(vorn_class_entry* ce, vorn_string* name);
void get_method(reflection_record* self, vorn_class_entry* ce, vorn_string* name, qval* result);
vorn_array* get_methods(reflection_record* self, vorn_class_entry* ce, std::optional<int64_t> filter);
void get_constructor(vorn_class_entry* ce, qval* result);

inline constexpr vorn_function_entry methods[] = {
    method<"getConstructor()", on<get_constructor>>,
    method<"hasMethod(string $name)", on<has_method>>,
    method<"getMethod(string $name)", on<get_method>>,
    method<"getMethods(?int $filter = null)", on<get_methods>>,
    method<"hasProperty(string $name)", on<has_property>>,
    method<"getProperty(string $name)", on<get_property>>,
    method<"getProperties(?int $filter = null)", on<get_properties>>,
    method<"hasConstant(string $name)", on<has_constant>>,
    method<"getConstants(?int $filter = null)", on<get_constants>>,
    method<"getReflectionConstants(?int $filter = null)", on<get_reflection_constants>>,
    method<"getConstant(string $name)", on<get_constant>>,
    method<"getReflectionConstant(string $name)", on<get_reflection_constant>>,
    method<"getStaticProperties()", on<get_static_properties>>,
    method<"getStaticPropertyValue(string $name, mixed $default = ?)", on<get_static_property_value>>,
    method<"setStaticPropertyValue(string $name, mixed $value)", on<set_static_property_value>>,
    method<"getDefaultProperties()", on<get_default_properties>>,
};

} // namespace class_members

/// The class's table of methods: its own rows, these, and the end.
template <size_t Count> consteval auto reflection_with_member_methods(const vorn_function_entry (&own)[Count])
{
    std::array<vorn_function_entry, Count + std::size(class_members::methods) + 1> table = {};
    size_t row = 0;
    for (const vorn_function_entry& entry : own) table[row++] = entry;
    for (const vorn_function_entry& entry : class_members::methods) table[row++] = entry;
    return table;
}
