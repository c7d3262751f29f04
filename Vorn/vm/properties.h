/* What the instructions on properties share with the rest of the machine. */
#pragma once

#include "Vorn/objects/object.h"
#include "Vorn/vm/frame.h"

VORN_API void vorn_property_read_on_non_object(const qval* container, qval* name);
/* Its wording depends on the instruction; a used result becomes null. */
VORN_API void vorn_throw_non_object_error(const qval* container, qval* name, vorn_execute_data* frame, const vorn_op* op);

/* `op=` on a property of an object that gives no cell: read, compute, write. */
VORN_API void vorn_binary_assign_op_overloaded_property(
    vorn_object* object, vorn_string* name, void** cache, qval* value, vorn_execute_data* frame, const vorn_op* op);
VORN_API void vorn_pre_incdec_overloaded_property(vorn_object* object, vorn_string* name, void** cache, vorn_execute_data* frame, const vorn_op* op);
VORN_API void vorn_post_incdec_overloaded_property(vorn_object* object, vorn_string* name, void** cache, vorn_execute_data* frame, const vorn_op* op);

/* The typed property behind a declared slot, or null. */
VORN_API vorn_property_info* vorn_get_typed_property_info_for_slot(vorn_object* object, qval* slot);

/* 0 and both outputs, or -1 after an error (none for VORN_FETCH_ISSET). */
VORN_API int vorn_fetch_static_property_address_ex(
    qval** cell, vorn_property_info** property, uint32_t cache_slot, int fetch_type, vorn_execute_data* frame, const vorn_op* op);

VORN_API void vorn_clone_visibility_error(const vorn_function* clone, const vorn_class_entry* scope);
