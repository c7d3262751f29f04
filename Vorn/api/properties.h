/* Declaring the properties and constants of classes, reading and writing properties as code of a class would, assigning
   through references that typed properties share, and turning warnings into exceptions around a call.

   The families exist for each kind of value in VORN_SCALAR_KINDS: vorn_declare_property_long and so on. Text is copied. */
#pragma once

#include "Vorn/api/builders.h"
#include "Vorn/compiler/services.h"

/* --- Declarations: fatal on a fault. Flags 0 mean public. */
VORN_API void vorn_declare_property_ex(vorn_class_entry* ce, vorn_string* name, qval* default_value, int access, vorn_string* doc_comment);
VORN_API void vorn_declare_property(vorn_class_entry* ce, const char* name, size_t name_length, qval* default_value, int access);
VORN_API void vorn_declare_class_constant(vorn_class_entry* ce, const char* name, size_t name_length, qval* value);

/* --- Access, with `scope` as the running class. Can run script code. */
VORN_API void vorn_update_property_ex(vorn_class_entry* scope, vorn_object* object, vorn_string* name, qval* value);
VORN_API void vorn_update_property(vorn_class_entry* scope, vorn_object* object, const char* name, size_t name_length, qval* value);
VORN_API void vorn_update_property_str(vorn_class_entry* scope, vorn_object* object, const char* name, size_t name_length, vorn_string* value);
VORN_API void vorn_unset_property(vorn_class_entry* scope, vorn_object* object, const char* name, size_t name_length);
/* The result may be `buffer` or the property's own cell. */
VORN_API qval* vorn_read_property_ex(vorn_class_entry* scope, vorn_object* object, vorn_string* name, bool silent, qval* buffer);
VORN_API qval* vorn_read_property(vorn_class_entry* scope, vorn_object* object, const char* name, size_t name_length, bool silent, qval* buffer);
VORN_API int vorn_update_static_property_ex(vorn_class_entry* scope, vorn_string* name, qval* value);
VORN_API int vorn_update_static_property(vorn_class_entry* scope, const char* name, size_t name_length, qval* value);
VORN_API qval* vorn_read_static_property_ex(vorn_class_entry* scope, vorn_string* name, bool silent);
VORN_API qval* vorn_read_static_property(vorn_class_entry* scope, const char* name, size_t name_length, bool silent);

#define VORN_DECLARE(kind, parameters, arguments)                                                                                           \
    VORN_API void vorn_declare_property_##kind(vorn_class_entry* ce, const char* name, size_t name_length VORN_AND parameters, int access); \
    VORN_API void vorn_declare_class_constant_##kind(vorn_class_entry* ce, const char* name, size_t name_length VORN_AND parameters);       \
    VORN_API void vorn_update_property_##kind(                                                                                              \
        vorn_class_entry* scope, vorn_object* object, const char* name, size_t name_length VORN_AND parameters);                            \
    VORN_API int vorn_update_static_property_##kind(vorn_class_entry* scope, const char* name, size_t name_length VORN_AND parameters);     \
    VORN_API int vorn_try_assign_typed_ref_##kind(vorn_reference* reference VORN_AND parameters);
VORN_SCALAR_KINDS(VORN_DECLARE)
#undef VORN_DECLARE

/* --- Assigning through a reference. These take over the value, also when its type is refused (-1, TypeError pending). */
VORN_API int vorn_try_assign_typed_ref(vorn_reference* reference, qval* value);
VORN_API int vorn_try_assign_typed_ref_ex(vorn_reference* reference, qval* value, bool strict);
VORN_API int vorn_try_assign_typed_ref_empty_string(vorn_reference* reference);
VORN_API int vorn_try_assign_typed_ref_str(vorn_reference* reference, vorn_string* value);
VORN_API int vorn_try_assign_typed_ref_arr(vorn_reference* reference, vorn_array* value);
VORN_API int vorn_try_assign_typed_ref_res(vorn_reference* reference, vorn_resource* value);
VORN_API int vorn_try_assign_typed_ref_qval(vorn_reference* reference, qval* value);
VORN_API int vorn_try_assign_typed_ref_qval_ex(vorn_reference* reference, qval* value, bool strict);

/* --- Warnings as exceptions: replace, do the work, restore. A fatal error in between resets the mode. */
typedef struct vorn_error_handling {
    vorn_error_handling_mode handling;
    vorn_class_entry* exception;
} vorn_error_handling;
VORN_API void vorn_save_error_handling(vorn_error_handling* saved);
VORN_API void vorn_replace_error_handling(vorn_error_handling_mode mode, vorn_class_entry* exception_class, vorn_error_handling* saved);
VORN_API void vorn_restore_error_handling(const vorn_error_handling* saved);

/* --- Questions */
/* Native classes live as long as the process, unless their module was loaded for the request. */
bool vorn_class_is_persistent(const vorn_class_entry* ce);
VORN_API bool vorn_is_iterable(const qval* value);
VORN_API bool vorn_is_countable(const qval* value);
/* What count() says of an object: its own handler, then its count() method. False: it cannot be counted. Runs script code. */
bool vorn_count_object(vorn_object* object, int64_t* count);
/* The default of a native parameter, evaluated from its text; -1 when it has none. */
VORN_API int vorn_get_default_from_internal_arg_info(qval* result, const vorn_internal_arg_info* arg_info);
