/* Running compiled code: the machine's entry points, its stack, call frames, and the checks of arguments and returns.

   A frame is pushed while a call is being prepared (frame->call), runs, and goes when its function returns. Script code never
   recurses in C++: only native code that calls back enters execute_ex again, on a frame marked VORN_CALL_TOP. */
#pragma once

#include "Vorn/base/executor_globals.h"
#include "Vorn/compiler/op_array.h"
#include "Vorn/compiler/services.h"
#include "Vorn/objects/gc.h"

/* --- The machine */

/* Runs a compiled file or eval'd code at top level, in the variables of the current frame or else the global ones. */
VORN_API void vorn_execute(vorn_op_array* op_array, qval* return_value);
VORN_API void execute_internal(vorn_execute_data* frame, qval* return_value);

VORN_API void vorn_vm_init(void);
VORN_API void vorn_vm_shutdown(void);
VORN_API int vorn_vm_kind(void);
VORN_API const vorn_op* vorn_get_halt_op(void);
VORN_API const void* vorn_get_opcode_handler_func(const vorn_op* op);
VORN_API qval* vorn_get_qval_ptr(const vorn_op* op, int operand_type, const vorn_operand* operand, vorn_execute_data* frame);

/* The masks tell which types the values can have: 1 << type tag, 0x400 for references. */
VORN_API void vorn_vm_set_opcode_handler_ex(vorn_op* op, uint32_t op1_types, uint32_t op2_types, uint32_t result_types);
/* For each opcode its first slot with the rules that multiply it (see opcodes.h). */
VORN_API const uint32_t* vorn_spec_handlers;
VORN_API uint32_t vorn_vm_get_handler_slot(uint32_t specification, const vorn_op* op);
VORN_API const void* vorn_vm_get_opcode_handler(uint8_t opcode, const vorn_op* op);
/* For op arrays kept outside of the process: the handler as a slot number, and back. */
VORN_API void vorn_serialize_opcode_handler(vorn_op* op);
VORN_API void vorn_deserialize_opcode_handler(vorn_op* op);
/* Runs one instruction; -1 when it left the machine. */
VORN_API int vorn_vm_call_opcode_handler(vorn_execute_data* frame);

/* What a user handler answers: go on at frame->opline, return from the function, run the opcode's own handler, run the new
   current frame, go on leaving it; a larger value runs the handler of the opcode in its low 8 bits. */
enum {
    VORN_USER_OPCODE_CONTINUE = 0,
    VORN_USER_OPCODE_RETURN = 1,
    VORN_USER_OPCODE_DISPATCH = 2,
    VORN_USER_OPCODE_ENTER = 3,
    VORN_USER_OPCODE_LEAVE = 4,
    VORN_USER_OPCODE_DISPATCH_TO = 0x100,
};
typedef int (*vorn_user_opcode_handler)(vorn_execute_data* frame);
/* Null restores the opcode. Instructions that have their handler already keep it. */
VORN_API uint8_t vorn_user_opcodes[256];
VORN_API vorn_user_opcode_handler vorn_user_opcode_handlers[256];
VORN_API int vorn_set_user_opcode_handler(uint8_t opcode, vorn_user_opcode_handler handler);
VORN_API vorn_user_opcode_handler vorn_get_user_opcode_handler(uint8_t opcode);

/* --- The stack */

VORN_API void vorn_vm_stack_init(void);
VORN_API void vorn_vm_stack_init_ex(size_t page_size);
VORN_API void vorn_vm_stack_destroy(void);
/* Room for `size` bytes on a page of its own. */
VORN_API void* vorn_vm_stack_extend(size_t size);
/* Moves a call being prepared to a page with room for `additional_args` more slots. */
VORN_API vorn_execute_data* vorn_vm_stack_copy_call_frame(vorn_execute_data* call, uint32_t passed_args, uint32_t additional_args);

static inline bool vorn_vm_stack_has_room(size_t size)
{
    return (size_t)((char*)executor_globals.vm_stack_end - (char*)executor_globals.vm_stack_top) >= size;
}
/* A frame for `func`, not linked anywhere. `object_or_class` is a vorn_object* when the call info holds QVAL_OBJECT. */
static inline vorn_execute_data* vorn_vm_stack_push_call_frame_ex(
    uint32_t size, uint32_t call_info, vorn_function* func, uint32_t num_args, void* object_or_class)
{
    vorn_execute_data* call = (vorn_execute_data*)executor_globals.vm_stack_top;
    if (VORN_LIKELY(vorn_vm_stack_has_room(size)))
        executor_globals.vm_stack_top = (qval*)((char*)call + size);
    else {
        call = (vorn_execute_data*)vorn_vm_stack_extend(size);
        call_info |= VORN_CALL_ALLOCATED;
    }
    call->func = func;
    call->This.ptr = object_or_class;
    call->This.type_info = call_info;
    call->This.num_args = num_args;
    return call;
}
static inline vorn_execute_data* vorn_vm_stack_push_call_frame(uint32_t call_info, vorn_function* func, uint32_t num_args, void* object_or_class)
{
    return vorn_vm_stack_push_call_frame_ex(vorn_vm_calc_used_stack(num_args, func), call_info, func, num_args, object_or_class);
}
/* Gives the page of a VORN_CALL_ALLOCATED frame back. */
VORN_API void vorn_vm_stack_free_page(void);
static inline void vorn_vm_stack_free_call_frame(vorn_execute_data* call)
{
    if (VORN_UNLIKELY(call->This.type_info & VORN_CALL_ALLOCATED))
        vorn_vm_stack_free_page();
    else
        executor_globals.vm_stack_top = (qval*)call;
}
/* Releases the arguments of a native call, as plain values. Can run script code. */
static inline void vorn_vm_stack_free_args(vorn_execute_data* call)
{
    qval* argument = vorn_frame_variable(call, 0);
    for (qval* end = argument + vorn_frame_num_args(call); argument < end; argument++) qval_release_plain(argument);
}

/* --- Frames */

/* Make a pushed frame current and ready to run: of a function, of top-level code, or whichever the frame's call info says. */
VORN_API void vorn_init_func_execute_data(vorn_execute_data* frame, vorn_op_array* op_array, qval* return_value);
VORN_API void vorn_init_code_execute_data(vorn_execute_data* frame, vorn_op_array* op_array, qval* return_value);
VORN_API void vorn_init_execute_data(vorn_execute_data* frame, vorn_op_array* op_array, qval* return_value);
/* Creates the run-time cache of a function that has none yet in this request. */
VORN_API void vorn_init_func_run_time_cache(vorn_op_array* op_array);
/* By lower-case name; null when there is none. The function is ready to be called. */
VORN_API vorn_function* vorn_fetch_function(vorn_string* name);
VORN_API vorn_function* vorn_fetch_function_str(const char* name, size_t length);
VORN_API void vorn_clean_and_cache_symbol_table(vorn_array* symbol_table);
VORN_API void vorn_free_compiled_variables(vorn_execute_data* frame);
/* All that the frame of a function owns beside $this and its closure. Its caller is current already. Runs destructors. */
void vorn_free_frame_contents(vorn_execute_data* frame);
VORN_API qval* vorn_get_compiled_variable_value(const vorn_execute_data* frame, uint32_t variable);
/* A native function that does nothing, for calls of which only the arguments matter. */
VORN_API const vorn_internal_function vorn_pass_function;

/* --- Unwinding */

/* Release what an abandoned region of a frame holds: calls being prepared at instruction `op_num`, and the temporaries alive there
   but not at `catch_op_num` (0: all). Run script code. */
VORN_API void vorn_cleanup_unfinished_execution(vorn_execute_data* frame, uint32_t op_num, uint32_t catch_op_num);
VORN_API void vorn_cleanup_live_vars(vorn_execute_data* frame, uint32_t op_num, uint32_t catch_op_num);
VORN_API void vorn_cleanup_unfinished_calls(vorn_execute_data* frame, uint32_t op_num);
/* Takes back the innermost call being prepared, of which the first `sent` arguments are in place. Runs script code. */
void vorn_withdraw_call(vorn_execute_data* frame, uint32_t sent);
/* For a frame that is given up at `op_num`: the finally block around, made ready to run as if nothing waited for its end; or null. */
const vorn_op* vorn_finally_of_abandoned_frame(vorn_execute_data* frame, uint32_t op_num);
/* The end of an @ expression: gives the error mask saved at its begin back. */
VORN_API void vorn_end_silence(const qval* saved);
/* An exception arrived before the instruction that now stands as opline_before_exception could run: gives up what it was to consume. */
VORN_API void vorn_abandon_instruction(vorn_execute_data* frame);

/* --- Arguments */

/* The slot that a named argument must fill, or null after an error. May move the call. `cache` is two words. */
VORN_API qval* vorn_handle_named_arg(vorn_execute_data** call, vorn_string* name, uint32_t* arg_num, void** cache);
/* Fills the parameters that named arguments left out; -1 after an error. */
VORN_API int vorn_handle_undef_args(vorn_execute_data* call);
VORN_API void vorn_free_extra_named_params(vorn_array* extra_named_params);
/* Moves arguments beyond the declared ones behind the temporaries. */
VORN_API void vorn_copy_extra_args(vorn_execute_data* frame);

/* --- Declared types */

/* Whether a value that has none of the types of the mask may still pass, converted in place. */
VORN_API bool vorn_verify_scalar_type_hint(uint32_t type_mask, qval* value, bool strict, bool is_internal_arg);
VORN_API bool vorn_value_instanceof_static(const qval* value);
/* The whole check. `cache` has a word for each class the type names. Converts the value in place where allowed; can run script code. */
VORN_API bool vorn_check_type(const vorn_type* type, qval* value, void** cache, bool strict);

VORN_API void vorn_verify_arg_error(const vorn_function* func, const vorn_arg_info* arg_info, uint32_t arg_num, qval* value);
VORN_API void vorn_verify_return_error(const vorn_function* func, qval* value);
VORN_API void vorn_missing_arg_error(vorn_execute_data* frame);
VORN_API void vorn_cannot_pass_by_reference(uint32_t arg_num);
VORN_API void vorn_param_must_be_ref_error(const vorn_function* func, uint32_t arg_num);
VORN_API void vorn_deprecated_function(const vorn_function* func);

/* Whether the constant exists: 0 and its address in the cache word, or -1. */
VORN_API int vorn_quick_check_constant(const qval* name, void** cache);

/* --- For the cycle collector: the values that a frame holds in the middle of its work. */

/* Of the calls being prepared, and with the temporaries alive, in a frame that stopped at `op_num`. */
VORN_API void vorn_unfinished_calls_gc(vorn_execute_data* frame, vorn_execute_data* call, uint32_t op_num, vorn_get_gc_buffer* buffer);
void vorn_unfinished_execution_gc(vorn_execute_data* frame, vorn_execute_data* call, uint32_t op_num, vorn_get_gc_buffer* buffer);
/* Of the running functions: arguments of native ones, whatever waits for a call to return, and what the instructions that are under way
   work with. The last may have been released meanwhile: compare the pointers, do not follow them. */
void vorn_running_calls_gc(vorn_get_gc_buffer* buffer);
