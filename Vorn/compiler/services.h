/* What compiling needs of the machine, the objects and the interface above it: declared here, defined there, like base/services.h. */
#pragma once

#include "Vorn/base/executor_globals.h"
#include "Vorn/base/services.h"

/* --- Classes */
/* `key`: the lower-case name when the caller has it, else null. */
VORN_API vorn_class_entry* vorn_lookup_class_ex(vorn_string* name, vorn_string* key, uint32_t flags);
VORN_API vorn_class_entry* vorn_get_called_scope(vorn_execute_data* frame);
VORN_API vorn_property_info* vorn_declare_typed_property(
    vorn_class_entry* ce, vorn_string* name, qval* default_value, int access, vorn_string* doc_comment, vorn_type type);
VORN_API vorn_class_constant* vorn_declare_class_constant_ex(
    vorn_class_entry* ce, vorn_string* name, qval* value, int access, vorn_string* doc_comment);

/* Checks the signature of a method whose name has a meaning, and notes it in its class. */
VORN_API void vorn_check_magic_method_implementation(
    const vorn_class_entry* ce, const vorn_function* function, vorn_string* lower_case_name, int error_type);
VORN_API void vorn_add_magic_method(vorn_class_entry* ce, vorn_function* function, vorn_string* lower_case_name);

/* The linked class (a copy when the declared one is shared), or null with an exception pending. */
VORN_API vorn_class_entry* vorn_do_link_class(vorn_class_entry* ce, vorn_string* lower_case_parent_name);
/* Links while compiling, when no test needs a class that is not known yet. False: link at run time. */
VORN_API bool vorn_try_early_binding(vorn_class_entry* ce, vorn_class_entry* parent, vorn_string* lower_case_name, qval* delayed_early_binding);
VORN_API void vorn_verify_abstract_class(vorn_class_entry* ce);
VORN_API void vorn_build_property_slot_table(vorn_class_entry* ce);

/* One of the two classes is an ancestor of the other. */
VORN_API bool vorn_check_protected(const vorn_class_entry* ce, const vorn_class_entry* scope);
/* Hooks of classes that refuse to be stored. */
VORN_API int vorn_class_serialize_deny(qval* object, unsigned char** buffer, size_t* length, void* data);
VORN_API int vorn_class_unserialize_deny(qval* object, vorn_class_entry* ce, const unsigned char* buffer, size_t length, void* data);
VORN_API void vorn_ref_del_type_source(uintptr_t* sources, const vorn_property_info* property);
VORN_API void* vorn_map_ptr_new(void); /* an odd offset */

/* --- Constants */
typedef struct vorn_constant {
    qval value; /* constant_flags: flags | module number << 8 */
    vorn_string* name;
} vorn_constant;
enum { VORN_CONSTANT_PERSISTENT = 1, VORN_CONSTANT_NOT_IN_FILE_CACHE = 2, VORN_CONSTANT_DEPRECATED = 4 };
static inline uint32_t vorn_constant_get_flags(const vorn_constant* constant) { return constant->value.constant_flags & 0xFF; }
VORN_API void vorn_register_long_constant(const char* name, size_t length, int64_t value, int flags, int module_number);
/* null, true and false in any letter case. */
VORN_API vorn_constant* _vorn_get_special_const(const char* name, size_t length);

/* --- The machine */
/* Runs the frame, and all that are entered from it, until a VORN_CALL_TOP frame is left or a generator suspends. */
VORN_API void execute_ex(vorn_execute_data* frame);
/* How frames of user code, and native functions, are run. Engine extensions may replace them; the second is usually null. */
VORN_API void (*vorn_execute_ex)(vorn_execute_data* frame);
VORN_API void (*vorn_execute_internal)(vorn_execute_data* frame, qval* return_value);
/* Gives a finished instruction its handler; may exchange the operands of a commutative one. */
VORN_API void vorn_vm_set_opcode_handler(vorn_op* op);
/* For all instructions of a finished op array: those that can do the work of the next one as well get a handler that does (Vorn/vm/joined.h). */
VORN_API void vorn_vm_join_instructions(vorn_op_array* op_array);
/* The handlers by slot (see opcodes.h). */
VORN_API const void* const* vorn_opcode_handlers;
VORN_API uint32_t vorn_handlers_count;
