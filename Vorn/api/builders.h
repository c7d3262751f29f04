/* Putting native values into script arrays and objects, and making objects with their default values.

   The families add_assoc_…_ex, add_index_…, add_next_index_… and add_property_…_ex exist for each kind of value in
   VORN_BUILDER_KINDS. "str" takes over the caller's reference; "string" and "stringl" copy. */
#pragma once

#include "Vorn/base/executor_globals.h"
#include "Vorn/base/services.h"

/* kind, parameters, the same as arguments */
#define VORN_SCALAR_KINDS(F)                               \
    F(null, (), ())                                        \
    F(bool, (bool value), (value))                         \
    F(long, (int64_t value), (value))                      \
    F(double, (double value), (value))                     \
    F(string, (const char* value), (value, strlen(value))) \
    F(stringl, (const char* value, size_t value_length), (value, value_length))
#define VORN_BUILDER_KINDS(F)              \
    VORN_SCALAR_KINDS(F)                   \
    F(str, (vorn_string * value), (value)) \
    F(resource, (vorn_resource * value), (value))
/* Puts a comma before a parenthesised list that is not empty: f(a VORN_AND(b)). */
#define VORN_AND(...) __VA_OPT__(, ) __VA_ARGS__

#define VORN_DECLARE(kind, parameters, arguments)                                                             \
    VORN_API void add_assoc_##kind##_ex(qval* array, const char* key, size_t key_length VORN_AND parameters); \
    VORN_API void add_index_##kind(qval* array, uint64_t index VORN_AND parameters);                          \
    VORN_API int add_next_index_##kind(qval* array VORN_AND parameters);                                      \
    VORN_API void add_property_##kind##_ex(qval* object, const char* name, size_t name_length VORN_AND parameters);
VORN_BUILDER_KINDS(VORN_DECLARE)
#undef VORN_DECLARE
/* Store the value as it is: the array takes over the reference, a property adds its own. */
VORN_API void add_assoc_qval_ex(qval* array, const char* key, size_t key_length, qval* value);
VORN_API void add_property_qval_ex(qval* object, const char* name, size_t name_length, qval* value);

#define add_assoc_null(array, key) add_assoc_null_ex(array, key, strlen(key))
#define add_assoc_bool(array, key, value) add_assoc_bool_ex(array, key, strlen(key), value)
#define add_assoc_long(array, key, value) add_assoc_long_ex(array, key, strlen(key), value)
#define add_assoc_double(array, key, value) add_assoc_double_ex(array, key, strlen(key), value)
#define add_assoc_string(array, key, value) add_assoc_string_ex(array, key, strlen(key), value)
#define add_assoc_stringl(array, key, value, length) add_assoc_stringl_ex(array, key, strlen(key), value, length)
#define add_assoc_str(array, key, value) add_assoc_str_ex(array, key, strlen(key), value)
#define add_assoc_resource(array, key, value) add_assoc_resource_ex(array, key, strlen(key), value)
#define add_assoc_qval(array, key, value) add_assoc_qval_ex(array, key, strlen(key), value)

/* By the rules of $array[$key] = $value, adding a reference; -1 after throwing. */
VORN_API int array_set_qval_key(vorn_array* array, qval* key, qval* value);

/* --- Objects. -1 leaves null in the cell and an exception pending. */
VORN_API int object_init_ex(qval* cell, vorn_class_entry* ce);
VORN_API int object_and_properties_init(qval* cell, vorn_class_entry* ce, vorn_array* properties);
/* Fills the declared slots of a bare object. */
VORN_API void object_properties_init(vorn_object* object, vorn_class_entry* ce);
VORN_API void object_properties_init_ex(vorn_object* object, vorn_array* properties);
VORN_API void object_properties_load(vorn_object* object, vorn_array* properties);
VORN_API void vorn_merge_properties(qval* object, vorn_array* properties);
/* Evaluates the constant expressions of a class, once. */
VORN_API int vorn_update_class_constants(vorn_class_entry* ce);
/* Evaluates one default value in place, if it is an expression. A typed property gets the value only if it fits. False after throwing. */
VORN_API bool vorn_evaluate_default(qval* value, const vorn_property_info* info, vorn_class_entry* ce);
