/* Warnings and errors of access to variables, elements and string offsets: each text exists once, here.

   Warnings run the script's error handler, so everything here can run script code. Errors are thrown: the caller leaves its
   result undefined (or null where its own rules say so) and goes on at the frame's saved instruction. */
#pragma once

#include "Vorn/base/frame.h"

#ifdef __cplusplus

/* --- Variables. */

/// For the compiled variable at this byte distance in the running frame; silent while an exception is pending. Returns the null
/// to read in its place.
qval* vorn_warn_undefined_variable(uint32_t offset);

/// "Using $this when not in object context"; the saved instruction's result becomes undefined when it has one.
void vorn_invalid_this_error();

/* --- Array keys. */

void vorn_undefined_offset(int64_t key);
void vorn_undefined_index(const vorn_string* key);
/// The same for fetches that go on to write: the array is held meanwhile. -1 when it is gone or an exception is pending.
int vorn_undefined_offset_write(vorn_array* array, int64_t key);
int vorn_undefined_index_write(vorn_array* array, vorn_string* key);
void vorn_use_resource_as_offset(const qval* key);
void vorn_illegal_offset();
void vorn_illegal_offset_in_isset();
void vorn_illegal_offset_in_unset();
void vorn_cannot_add_element();
/// array_key_exists() on something that is no array: the warnings of undefined operands, then the TypeError.
void vorn_array_key_exists_error(vorn_execute_data* frame, const vorn_op* op);

/* --- Containers that are no arrays. */

void vorn_use_object_as_array();
void vorn_use_new_element_for_string();
void vorn_use_scalar_as_array();
void vorn_cannot_unset_offset();
void vorn_trying_to_access_offset(const qval* container);
void vorn_indirect_modification(const vorn_object* object);
/// "Cannot use [] for reading" and "Cannot use temporary expression in write context": these release the instruction's
/// temporary operands and leave its result undefined.
void vorn_cannot_read_new_element(vorn_execute_data* frame, const vorn_op* op);
void vorn_use_temporary_in_write_context(vorn_execute_data* frame, const vorn_op* op);

/* --- String offsets. */

void vorn_illegal_string_offset(const vorn_string* key); /* a number with something behind it */
void vorn_illegal_string_offset_type(const qval* key);
void vorn_string_offset_cast();
void vorn_uninitialized_string_offset(int64_t offset);
void vorn_cannot_unset_string_offsets();
/// A string offset where a variable is needed; the text depends on the saved instruction and on the one that uses its result.
void vorn_wrong_string_offset();

#endif
