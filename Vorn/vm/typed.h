/* Typed properties, and references that must respect the types of the properties holding them.

   A reference's `sources` is 0, one vorn_property_info*, or the address of a list with bit 0 set. Only vorn_ref_add_type_source and
   vorn_ref_del_type_source touch it: whoever puts a reference into a typed slot adds, whoever takes it out removes.
   Trap: a check can convert the value, and conversions run script code. Take the target's cell afterwards. */
#pragma once

#include "Vorn/compiler/services.h"

typedef struct vorn_property_info_list {
    uint64_t count;
    uint64_t capacity;
    vorn_property_info* sources[1];
} vorn_property_info_list;

VORN_API void vorn_ref_add_type_source(uintptr_t* sources, vorn_property_info* property);
static inline bool vorn_reference_is_typed(const vorn_reference* reference) { return VORN_UNLIKELY(reference->sources != 0); }

/* The checks convert the value in place when its type allows that, and throw when it does not fit. */
VORN_API bool vorn_verify_property_type(const vorn_property_info* property, qval* value, bool strict);
VORN_API bool vorn_verify_prop_assignable_by_ref(const vorn_property_info* property, qval* value, bool strict);
VORN_API bool vorn_verify_ref_assignable_qval(vorn_reference* reference, qval* value, bool strict);
VORN_API bool vorn_verify_ref_array_assignable(vorn_reference* reference);
/* Converts a scalar to one of the types of the mask as non-strict code may; false: the value is as it was. */
VORN_API bool vorn_verify_weak_scalar_type_hint(uint32_t type_mask, qval* value);

/* Assigns through a reference that has sources. `value_type` is the operand kind of the value: TMP and VAR are consumed. Returns
   the reference's value cell, changed or not. */
VORN_API qval* vorn_assign_to_typed_ref(qval* variable, qval* value, uint8_t value_type, bool strict);
/* Borrows the value. Returns the cell written, or &executor_globals.null_qval after an error. */
VORN_API qval* vorn_assign_to_typed_prop(vorn_property_info* property, qval* slot, qval* value, vorn_execute_data* frame);

/* ++ and --: an odd opcode decrements. `copy` receives the old value; null when nobody wants it. */
VORN_API void vorn_incdec_typed_ref(vorn_reference* reference, qval* copy, const vorn_op* op, vorn_execute_data* frame);
VORN_API void vorn_incdec_typed_prop(vorn_property_info* property, qval* slot, qval* copy, const vorn_op* op, vorn_execute_data* frame);
/* The same on any property's cell, with the instruction's result. `property` is null for an untyped one. */
VORN_API void vorn_pre_incdec_property_qval(qval* cell, vorn_property_info* property, vorn_execute_data* frame, const vorn_op* op);
VORN_API void vorn_post_incdec_property_qval(qval* cell, vorn_property_info* property, vorn_execute_data* frame, const vorn_op* op);

/* Binds a typed property's slot to the source variable by reference. Returns the slot, or &executor_globals.error_qval. */
VORN_API qval* vorn_bind_typed_property_ref(vorn_property_info* property, qval* slot, qval* source, vorn_execute_data* frame);

/* Errors. */
VORN_API void vorn_verify_property_type_error(const vorn_property_info* property, const qval* value);
VORN_API void vorn_throw_ref_type_error_type(const vorn_property_info* source, const vorn_property_info* property, const qval* value);
VORN_API void vorn_throw_ref_type_error_qval(const vorn_property_info* property, const qval* value);
VORN_API void vorn_throw_conflicting_coercion_error(const vorn_property_info* first, const vorn_property_info* second, const qval* value);
VORN_API void vorn_throw_auto_init_in_prop_error(const vorn_property_info* property);
VORN_API void vorn_throw_auto_init_in_ref_error(const vorn_property_info* property);
VORN_API void vorn_throw_access_uninit_prop_by_ref_error(const vorn_property_info* property);
/* The bound that the property keeps after the error. */
VORN_API int64_t vorn_incdec_typed_property_overflow(const vorn_property_info* property, const vorn_op* op);

#ifdef __cplusplus

/// The part of assign() behind a reference that typed properties hold.
void vorn_assign_owned_to_typed_ref(vorn_reference* reference, qval* value, bool strict, qval* result);

/// `=`, for variables, elements, properties and statics alike. `value` is a reference count of the caller's own, never a reference
/// itself; it goes into the cell, or through the reference that the cell holds. `result` gets its copy before the old value is
/// dropped: that can run a destructor, after which neither the cell nor what contains it need exist.
inline void assign(qval* cell, qval* value, bool strict, qval* result = nullptr)
{
    if (cell->type == QVAL_TYPE_REFERENCE) {
        if (vorn_reference_is_typed(cell->ref)) return vorn_assign_owned_to_typed_ref(cell->ref, value, strict, result);
        cell = &cell->ref->val;
    }
    qval old;
    qval_copy_value(&old, cell);
    qval_copy_value(cell, value);
    if (result) qval_copy(result, value);
    qval_release(&old);
}

#endif
