/* Warnings and errors of access to variables, elements and string offsets.

   The running instruction is the one saved in the current frame: whoever calls these has saved it. */
#include "Vorn/vm/errors.h"

#include "Vorn/api/parse.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"
#include "Vorn/compiler/compile.h"
#include "Vorn/vm/operands.h"

namespace {

/// Takes a count of an array while a warning about it is out. Alive afterwards: somebody else still holds it.
template <typename Warning> int warn_holding(vorn_array* array, Warning&& warning)
{
    const bool counted = !vorn_array_is_immutable(array);
    if (counted) array->header.refcount++;
    warning();
    if (counted && --array->header.refcount == 0) {
        rc_dtor_func(&array->header);
        return -1;
    }
    return executor_globals.exception ? -1 : 0;
}

void release_operands_without_result(vorn_execute_data* frame, const vorn_op* op)
{
    vm::release_operands(frame, op);
    if (vm::result_is_used(op)) qval_set_undef(vm::result(frame, op));
}

/// What an instruction that is about to use a string offset as a variable wanted to do with it.
const char* string_offset_misuse(uint8_t user)
{
    switch (user) {
    case VORN_ASSIGN_DIM:
    case VORN_ASSIGN_DIM_OP:
    case VORN_FETCH_DIM_W:
    case VORN_FETCH_DIM_RW:
    case VORN_FETCH_DIM_FUNC_ARG:
    case VORN_FETCH_DIM_UNSET:
    case VORN_FETCH_LIST_W: return "Cannot use string offset as an array";
    case VORN_ASSIGN_OBJ:
    case VORN_ASSIGN_OBJ_OP:
    case VORN_ASSIGN_OBJ_REF:
    case VORN_FETCH_OBJ_W:
    case VORN_FETCH_OBJ_RW:
    case VORN_FETCH_OBJ_FUNC_ARG:
    case VORN_FETCH_OBJ_UNSET: return "Cannot use string offset as an object";
    case VORN_ASSIGN_OP:
    case VORN_ASSIGN_STATIC_PROP_OP: return "Cannot use assign-op operators with string offsets";
    case VORN_ASSIGN_REF:
    case VORN_INIT_ARRAY:
    case VORN_ADD_ARRAY_ELEMENT:
    case VORN_MAKE_REF: return "Cannot create references to/from string offsets";
    case VORN_PRE_INC:
    case VORN_PRE_DEC:
    case VORN_POST_INC:
    case VORN_POST_DEC:
    case VORN_PRE_INC_OBJ:
    case VORN_PRE_DEC_OBJ:
    case VORN_POST_INC_OBJ:
    case VORN_POST_DEC_OBJ: return "Cannot increment/decrement string offsets";
    case VORN_UNSET_DIM:
    case VORN_UNSET_OBJ: return "Cannot unset string offsets";
    case VORN_RETURN_BY_REF:
    case VORN_VERIFY_RETURN_TYPE: return "Cannot return string offsets by reference";
    case VORN_FE_RESET_RW: return "Cannot iterate on string offsets by reference";
    case VORN_YIELD: return "Cannot yield string offsets by reference";
    default: return "Only variables can be passed by reference";
    }
}

} // namespace

qval* vorn_warn_undefined_variable(uint32_t offset)
{
    if (!executor_globals.exception) {
        const vorn_op_array* code = &executor_globals.current_execute_data->func->op_array;
        vorn_error(E_WARNING, "Undefined variable $%s", vorn_get_compiled_variable_name(code, offset)->val);
    }
    return &executor_globals.null_qval;
}

void vorn_invalid_this_error()
{
    vorn_execute_data* frame = executor_globals.current_execute_data;
    const vorn_op* op = frame->opline;
    vorn_throw_error(nullptr, "Using $this when not in object context");
    if (vm::result_is_used(op)) qval_set_undef(vm::result(frame, op));
}

void vorn_undefined_offset(int64_t key) { vorn_error(E_WARNING, "Undefined array key %ld", key); }
void vorn_undefined_index(const vorn_string* key) { vorn_error(E_WARNING, "Undefined array key \"%s\"", key->val); }

int vorn_undefined_offset_write(vorn_array* array, int64_t key)
{
    return warn_holding(array, [key] { vorn_undefined_offset(key); });
}

int vorn_undefined_index_write(vorn_array* array, vorn_string* key)
{
    return warn_holding(array, [key] { vorn_undefined_index(key); });
}

void vorn_use_resource_as_offset(const qval* key)
{
    vorn_error(E_WARNING, "Resource ID#%d used as offset, casting to integer (%d)", key->res->handle, key->res->handle);
}

void vorn_illegal_offset() { vorn_type_error("Illegal offset type"); }
void vorn_illegal_offset_in_isset() { vorn_type_error("Illegal offset type in isset or empty"); }
void vorn_illegal_offset_in_unset() { vorn_type_error("Illegal offset type in unset"); }
void vorn_cannot_add_element() { vorn_throw_error(nullptr, "Cannot add element to the array as the next element is already occupied"); }

void vorn_array_key_exists_error(vorn_execute_data* frame, const vorn_op* op)
{
    vm::value(frame, op, op->op1_type, op->op1);
    const qval* subject = vm::value(frame, op, op->op2_type, op->op2);
    if (!executor_globals.exception)
        vorn_type_error("array_key_exists(): Argument #2 ($array) must be of type array, %s given", vorn_qval_type_name(subject));
}

void vorn_use_object_as_array() { vorn_throw_error(nullptr, "Cannot use object as array"); }
void vorn_use_new_element_for_string() { vorn_throw_error(nullptr, "[] operator not supported for strings"); }
void vorn_use_scalar_as_array() { vorn_throw_error(nullptr, "Cannot use a scalar value as an array"); }
void vorn_cannot_unset_offset() { vorn_throw_error(nullptr, "Cannot unset offset in a non-array variable"); }

void vorn_trying_to_access_offset(const qval* container)
{
    vorn_error(E_WARNING, "Trying to access array offset on value of type %s", vorn_qval_type_name(container));
}

void vorn_indirect_modification(const vorn_object* object)
{
    vorn_error(E_NOTICE, "Indirect modification of overloaded element of %s has no effect", object->ce->name->val);
}

void vorn_cannot_read_new_element(vorn_execute_data* frame, const vorn_op* op)
{
    vorn_throw_error(nullptr, "Cannot use [] for reading");
    release_operands_without_result(frame, op);
}

void vorn_use_temporary_in_write_context(vorn_execute_data* frame, const vorn_op* op)
{
    vorn_throw_error(nullptr, "Cannot use temporary expression in write context");
    release_operands_without_result(frame, op);
}

void vorn_illegal_string_offset(const vorn_string* key) { vorn_error(E_WARNING, "Illegal string offset \"%s\"", key->val); }
void vorn_illegal_string_offset_type(const qval* key) { vorn_type_error("Cannot access offset of type %s on string", vorn_qval_type_name(key)); }
void vorn_string_offset_cast() { vorn_error(E_WARNING, "String offset cast occurred"); }
void vorn_uninitialized_string_offset(int64_t offset) { vorn_error(E_WARNING, "Uninitialized string offset %ld", offset); }
void vorn_cannot_unset_string_offsets() { vorn_throw_error(nullptr, "Cannot unset string offsets"); }

void vorn_wrong_string_offset()
{
    if (executor_globals.exception) return;
    const vorn_op* op = executor_globals.current_execute_data->opline;
    const char* message = "Only variables can be passed by reference";
    switch (op->opcode) {
    case VORN_ASSIGN_OP:
    case VORN_ASSIGN_DIM_OP:
    case VORN_ASSIGN_OBJ_OP:
    case VORN_ASSIGN_STATIC_PROP_OP: message = "Cannot use assign-op operators with string offsets"; break;
    case VORN_FETCH_DIM_W:
    case VORN_FETCH_DIM_RW:
    case VORN_FETCH_DIM_FUNC_ARG:
    case VORN_FETCH_DIM_UNSET:
    case VORN_FETCH_LIST_W: {
        const vorn_op* user = op + 1;
        const bool uses_result = user->op1_type == VORN_OPERAND_VAR && user->op1.var == op->result.var;
        message = uses_result ? string_offset_misuse(user->opcode) : "Cannot create references to/from string offsets";
        break;
    }
    }
    vorn_throw_error(nullptr, "%s", message);
}
