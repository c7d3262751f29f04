/* C++ only. The functions of the "Core" module, by the file they are in; module.cpp gives their signatures. */
#pragma once

#include "Vorn/api/function.h"

namespace core {

// arguments.cpp
int64_t func_num_args(vorn_execute_data* frame);
void func_get_arg(vorn_execute_data* frame, int64_t position, qval* result);
vorn_array* func_get_args(vorn_execute_data* frame);
vorn_array* get_defined_vars(vorn_execute_data* frame);

/// Null for an argument that was left out or unset (a null pointer, too).
inline void copy_argument(qval* target, const qval* argument)
{
    if (!argument || argument->type == QVAL_TYPE_UNDEF)
        qval_set_null(target);
    else
        qval_copy_deref(target, argument);
}

// classes.cpp
vorn_string* get_class(vorn_object* object);
vorn_string* get_called_class(vorn_execute_data* frame);
vorn_string* get_parent_class(unchecked object_or_class);
bool is_subclass_of(qval* object_or_class, vorn_string* class_name, bool allow_string);
bool is_a(qval* object_or_class, vorn_string* class_name, bool allow_string);
vorn_array* get_class_vars(qval* class_name);
vorn_array* get_object_vars(vorn_object* object);
vorn_array* get_mangled_object_vars(vorn_object* object);
vorn_array* get_class_methods(unchecked object_or_class);
bool method_exists(qval* object_or_class, vorn_string* method);
bool property_exists(qval* object_or_class, vorn_string* property);
bool class_exists(vorn_string* name, bool autoload);
bool interface_exists(vorn_string* name, bool autoload);
bool trait_exists(vorn_string* name, bool autoload);
bool class_alias(vorn_string* name, vorn_string* alias, bool autoload);
vorn_array* get_declared_classes();
vorn_array* get_declared_traits();
vorn_array* get_declared_interfaces();

// constants.cpp
bool define(vorn_string* name, qval* value, bool case_insensitive);
bool defined(vorn_string* name);
vorn_array* get_defined_constants(bool categorize);

// info.cpp
const char* engine_version();
int64_t string_length(vorn_string* string);
int64_t compare_strings(vorn_string* first, vorn_string* second);
int64_t compare_strings_ignoring_case(vorn_string* first, vorn_string* second);
std::optional<int64_t> compare_starts(vorn_string* first, vorn_string* second, int64_t length);
std::optional<int64_t> compare_starts_ignoring_case(vorn_string* first, vorn_string* second, int64_t length);
int64_t error_reporting(std::optional<int64_t> level);
bool function_exists(vorn_string* name);
vorn_array* get_included_files();
vorn_array* get_defined_functions(bool exclude_disabled);
std::string_view get_resource_type(vorn_resource* resource);
int64_t get_resource_id(vorn_resource* resource);
vorn_array* get_resources(vorn_string* type);
vorn_array* get_loaded_extensions(bool engine_extensions);
bool extension_loaded(vorn_string* name);
vorn_array* get_extension_funcs(vorn_string* name);
int64_t collect_cycles();
int64_t free_memory_caches();
bool is_gc_enabled();
void enable_gc();
void disable_gc();
vorn_array* gc_status();

// handlers.cpp
void set_error_handler(callable& callback, std::optional<int64_t> error_levels, qval* result);
bool restore_error_handler();
void set_exception_handler(callable& callback, qval* result);
bool restore_exception_handler();
bool trigger_error(vorn_string* message, std::optional<int64_t> error_level);

// backtrace.cpp
void debug_backtrace(std::optional<int64_t> options, int64_t limit, qval* result);
void debug_print_backtrace(int64_t options, int64_t limit);

} // namespace core
