/* The standard operations of an object beside its properties: methods, elements, casts, comparison, what debugging and the
   cycle collector see. std_object_handlers, the table of them all, is declared with its record in object.h. */
#pragma once

#include "Vorn/compiler/services.h"

VORN_API vorn_function* vorn_std_get_method(vorn_object** object, vorn_string* name, const qval* lower_case_key);
VORN_API vorn_function* vorn_std_get_static_method(vorn_class_entry* ce, vorn_string* name, const qval* lower_case_key);
VORN_API vorn_function* vorn_std_get_constructor(vorn_object* object);
/* A function that hands a call on to __call or __callStatic. Whoever drops the call without running it must call
   vorn_free_trampoline; it is never cached. */
VORN_API vorn_function* vorn_get_call_trampoline_func(vorn_class_entry* ce, vorn_string* method_name, int is_static);
VORN_API vorn_string* vorn_std_get_class_name(const vorn_object* object);

VORN_API qval* vorn_std_read_dimension(vorn_object* object, qval* offset, int mode, qval* buffer);
VORN_API void vorn_std_write_dimension(vorn_object* object, qval* offset, qval* value);
VORN_API int vorn_std_has_dimension(vorn_object* object, qval* offset, int check_empty);
VORN_API void vorn_std_unset_dimension(vorn_object* object, qval* offset);

VORN_API int vorn_std_compare_objects(qval* first, qval* second);
VORN_API int vorn_objects_not_comparable(qval* first, qval* second);
/* For classes whose state no property shows: an object equals itself alone. Other values are compared with it as usual. */
VORN_API int vorn_compare_object_identity(qval* first, qval* second);
VORN_API vorn_array* vorn_std_get_debug_info(vorn_object* object, int* is_temp);
VORN_API int vorn_std_get_closure(
    vorn_object* object, vorn_class_entry** scope, vorn_function** function, vorn_object** this_object, bool check_only);
VORN_API vorn_array* vorn_std_get_gc(vorn_object* object, qval** slots, int* count);
VORN_API vorn_array* vorn_std_get_properties_for(vorn_object* object, int purpose);
VORN_API void vorn_release_properties(vorn_array* properties);

/* A protected method may be called by code of its family, a private one by code of its class. */
bool vorn_scope_may_call(const vorn_function* method, const vorn_class_entry* scope);
/* Gives a trampoline's record back. `name` holds a reference of its own: release it first when the call did not run. */
VORN_API void vorn_free_trampoline(vorn_function* function);
/* For a function that was found and is not called: nothing to do unless it is a trampoline. */
void vorn_give_trampoline_back(vorn_function* function);
