/* The call frame. Its header takes five 16-byte slots; the compiled variables, the temporaries and the arguments beyond the
   declared ones follow. Operands address slots by their byte distance from the frame. */
#pragma once

#include "Vorn/base/function.h"

struct vorn_execute_data {
    const vorn_op* opline; /* saved instruction: up to date only where something outside the handler may look */
    vorn_execute_data* call; /* innermost call being prepared; the outer ones hang on its prev_execute_data */
    qval* return_value; /* null when the caller drops the result */
    vorn_function* func;
    qval This; /* $this, or the called class with type 0; the type word's high half holds the call-info flags, u2 num_args */
    vorn_execute_data* prev_execute_data;
    vorn_array* symbol_table;
    void** run_time_cache;
    vorn_array* extra_named_params;
};
VORN_ASSERT_LAYOUT(sizeof(vorn_execute_data) == 80);

/* Bits of This.type_info. */
enum {
    VORN_CALL_NESTED = 0,
    VORN_CALL_CODE = 0x10000, /* top-level code of a file or of eval */
    VORN_CALL_TOP = 0x20000, /* entered from native code: leaving it leaves execute_ex */
    VORN_CALL_ALLOCATED = 0x40000, /* has a stack page of its own */
    VORN_CALL_FREE_EXTRA_ARGS = 0x80000,
    VORN_CALL_HAS_SYMBOL_TABLE = 0x100000,
    VORN_CALL_RELEASE_THIS = 0x200000,
    VORN_CALL_CLOSURE = 0x400000, /* func belongs to a closure object that the frame counts */
    VORN_CALL_FAKE_CLOSURE = 0x800000,
    VORN_CALL_GENERATOR = 0x1000000,
    VORN_CALL_DYNAMIC = 0x2000000,
    VORN_CALL_MAY_HAVE_UNDEF = 0x4000000, /* named arguments left gaps */
    VORN_CALL_HAS_EXTRA_NAMED_PARAMS = 0x8000000,
    VORN_CALL_OBSERVED = 0x10000000,
    VORN_CALL_HAS_NAMED_ARGS = 0x20000000, /* no positional one may follow */
};
#define VORN_CALL_SEND_ARG_BY_REF 0x80000000u

enum { VORN_FRAME_SLOTS = 5 };

static inline qval* vorn_frame_slot(vorn_execute_data* frame, uint32_t byte_offset) { return (qval*)((char*)frame + byte_offset); }
/* Compiled variable, or argument as sent, number `index` from 0. */
static inline qval* vorn_frame_variable(vorn_execute_data* frame, uint32_t index) { return (qval*)frame + VORN_FRAME_SLOTS + index; }
static inline uint32_t vorn_frame_num_args(const vorn_execute_data* frame) { return frame->This.num_args; }
static inline bool vorn_frame_runs_user_code(const vorn_execute_data* frame) { return frame->func && frame->func->type != VORN_INTERNAL_FUNCTION; }
/* Where argument `index` (from 0) of a running function is: in a variable's slot, or behind the temporaries when no parameter takes it. */
static inline qval* vorn_frame_argument(vorn_execute_data* frame, uint32_t index)
{
    const vorn_op_array* code = &frame->func->op_array;
    /* A trampoline takes its arguments as they lie. */
    if (!vorn_frame_runs_user_code(frame) || index < code->num_args || code->fn_flags & VORN_FN_CALL_VIA_TRAMPOLINE)
        return vorn_frame_variable(frame, index);
    return vorn_frame_variable(frame, code->last_var + code->T + index - code->num_args);
}
static inline bool vorn_frame_is_strict(const vorn_execute_data* frame)
{
    return frame && frame->func && (frame->func->common.fn_flags & VORN_FN_STRICT_TYPES);
}

/* Bytes of a frame that is called with this many arguments. The rare case is a branch, to keep it out of the way of the next call. */
static inline uint32_t vorn_vm_calc_used_stack(uint32_t num_args, const vorn_function* func)
{
    if (func->type == VORN_INTERNAL_FUNCTION) return (VORN_FRAME_SLOTS + num_args) * (uint32_t)sizeof(qval);
    uint32_t slots = VORN_FRAME_SLOTS + func->op_array.last_var + func->op_array.T;
    if (VORN_UNLIKELY(num_args > func->op_array.num_args)) slots += num_args - func->op_array.num_args;
    return slots * (uint32_t)sizeof(qval);
}

/* How parameter `arg_num` (from 1) wants its argument: 0, VORN_SEND_BY_REFERENCE, VORN_SEND_PREFER_REFERENCE. */
enum { VORN_SEND_BY_REFERENCE = 1, VORN_SEND_PREFER_REFERENCE = 2 };
static inline uint32_t vorn_arg_send_mode(const vorn_function* func, uint32_t arg_num)
{
    if (VORN_LIKELY(arg_num <= 12)) return (*(const uint32_t*)func >> (2 * arg_num + 6)) & 3;
    if (arg_num > func->common.num_args) {
        if (!(func->common.fn_flags & VORN_FN_VARIADIC)) return 0;
        arg_num = func->common.num_args + 1;
    }
    return (func->common.arg_info[arg_num - 1].type.type_mask >> 24) & 3;
}

typedef struct vorn_vm_stack {
    qval* top;
    qval* end;
    struct vorn_vm_stack* prev;
    void* unused;
} vorn_vm_stack;
VORN_ASSERT_LAYOUT(sizeof(vorn_vm_stack) == 32);
