/* The life of op arrays, functions and classes: initialisation, the final pass, live ranges, destruction.

   An op array is filled by the compiler, finished once by pass_two (VORN_FN_DONE) and shared by all copies of the function
   through `refcount`. Destroying functions and classes releases values: it can run script code. */
#pragma once

#include "Vorn/base/compiler_globals.h"
#include "Vorn/base/opcodes.h"

/* Takes the file being compiled as its file. */
VORN_API void init_op_array(vorn_op_array* op_array, uint8_t type, int initial_ops_size);
VORN_API void destroy_op_array(vorn_op_array* op_array);
VORN_API void destroy_vorn_function(vorn_function* function);
/* The destructor of function tables. */
VORN_API void vorn_function_dtor(qval* slot);
/* The destructor of class tables. */
VORN_API void destroy_vorn_class(qval* slot);
VORN_API void vorn_class_add_ref(qval* slot);
VORN_API void vorn_cleanup_internal_class_data(vorn_class_entry* ce);
VORN_API void vorn_free_internal_arg_info(vorn_internal_function* function);
VORN_API void vorn_type_release(vorn_type type, bool persistent);

/* result, op1, op2; 0 or -1 with an exception pending. */
typedef int (*binary_op_type)(qval* result, qval* op1, qval* op2);
typedef int (*unary_op_type)(qval* result, qval* op1);
VORN_API binary_op_type get_binary_op(int opcode);
VORN_API unary_op_type get_unary_op(int opcode);

/* Answers whether a temporary needs a range of kind VORN_LIVE_TMP. */
typedef bool (*vorn_needs_live_range_cb)(vorn_op_array* op_array, vorn_op* opline);

/* Makes a compiled op array executable: jumps, literals and slots become byte distances, every instruction gets its handler. */
VORN_API void pass_two(vorn_op_array* op_array);
/* The final pass begins with it: numbers of temporaries become distances in the frame. */
VORN_API void vorn_place_temporaries(vorn_op_array* op_array);
VORN_API void vorn_calc_live_ranges(vorn_op_array* op_array, vorn_needs_live_range_cb needs_live_range);
VORN_API void vorn_recalc_live_ranges(vorn_op_array* op_array, vorn_needs_live_range_cb needs_live_range);
/* Refuses jumps into and out of finally blocks; instruction numbers. */
VORN_API void vorn_check_finally_breakout(vorn_op_array* op_array, uint32_t op_num, uint32_t dst_num);

/* Finished op arrays as text on standard error. Builds with checks do it by themselves when QEL_DUMP_OPCODES is set. */
VORN_API void vorn_dump_op_array(const vorn_op_array* op_array);

/* The address a finished instruction's operand names. */
static inline qval* vorn_op_literal(const vorn_op* opline, vorn_operand operand) { return (qval*)((char*)opline + operand.offset); }
static inline vorn_op* vorn_op_jump_target(const vorn_op* opline, vorn_operand operand) { return (vorn_op*)((char*)opline + operand.offset); }
