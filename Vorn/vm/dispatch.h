/* How a handler ends. The one place that knows whether the machine jumps from handler to handler or returns to a loop.

   A handler is `vm_step name(vorn_execute_data* frame, const vorn_op* op)`: the frame and the instruction travel as its two
   arguments, so they stay in registers. Every way out is one of these, and none of them comes back:

       VM_CONTINUE(frame, op + 1)   run that instruction next; also for jumps that surely go forward
       VM_JUMP(frame, target)       the same with a look at the interrupt flag: taken jumps, entered functions, ended calls
       VM_BECOME(handler)           let another handler finish this instruction
       VM_RESUME(frame)             go on behind frame->opline after calling out; with an exception pending this unwinds,
                                    for a throw points frame->opline at three VORN_HANDLE_EXCEPTION in a row
       VM_UNWIND(frame)             an exception is pending (and frame->opline points there)
       VM_HALT(frame)               leave execute_ex

   No fast path may need a stack frame: that alone doubles the time of an instruction. So whatever calls out (an error, a
   destructor, the general operator) goes into a VM_COLD function of the same signature, entered by VM_BECOME. A release
   build jumps: clang refuses what cannot be a jump, g++ quietly makes a call of it while a local is alive whose address has
   been passed on. Such locals belong into a block, or a function, that ends before the way out (tests/vm/tail_calls.sh finds them).
   Checked builds keep no tail calls, so there each way out returns the next step to the loop in execute_ex. */
#pragma once

#include "Vorn/base/executor_globals.h"
#include "Vorn/compiler/op_array.h"

#if defined(QEL_CHECKED) || !defined(__OPTIMIZE__)
#define VM_RETURNS_TO_LOOP 1
struct vm_step {
    vorn_execute_data* frame;
    const vorn_op* op; // null: leave the loop
};
#define VM_TAIL return
#define VM_CONTINUE(frame, next) \
    return vm_step { frame, next }
#define VM_HALT(frame) \
    return vm_step { frame, nullptr }
#else
using vm_step = void;
#ifdef __clang__
#define VM_TAIL [[clang::musttail]] return
#else
#define VM_TAIL return
#endif
/// tests/vm/tail_calls.sh looks for this mark, and for a jump behind it.
#ifdef VM_MARK_DISPATCH
#define VM_MARK(handler) asm volatile("# dispatch %0" : "+r"(handler))
#else
#define VM_MARK(handler)
#endif
/// The empty asm has g++ advance first and then jump through the instruction: two machine instructions, not four.
#define VM_CONTINUE(frame, next)                                \
    do {                                                        \
        const vorn_op* vm_next = next;                          \
        asm("" : "+r"(vm_next));                                \
        auto vm_next_handler = vm_handler_at(vm_next->handler); \
        VM_MARK(vm_next_handler);                               \
        VM_TAIL vm_next_handler(frame, vm_next);                \
    } while (0)
#define VM_HALT(frame) return
#endif

using vm_handler = vm_step (*)(vorn_execute_data* frame, const vorn_op* op);
/// Instructions and tables keep handlers as plain addresses.
[[gnu::always_inline]] inline vm_handler vm_handler_at(const void* address) { return reinterpret_cast<vm_handler>(const_cast<void*>(address)); }

#define VM_BECOME(...) VM_TAIL(__VA_ARGS__)(frame, op)
#define VM_COLD [[gnu::noinline, gnu::cold]]

/// Handles time-out and interrupt hook, then goes on at `op`, which has not run yet.
VM_COLD vm_step vorn_vm_interrupt(vorn_execute_data* frame, const vorn_op* op);
/// Ends the frame, whose return value is in place already, and goes on in its caller.
vm_step vorn_leave_helper(vorn_execute_data* frame, const vorn_op* op);

#define VM_JUMP(frame, target)                           \
    do {                                                 \
        const vorn_op* vm_target = target;               \
        if (executor_globals.vm_interrupt) [[unlikely]]  \
            VM_TAIL vorn_vm_interrupt(frame, vm_target); \
        VM_CONTINUE(frame, vm_target);                   \
    } while (0)

#define VM_RESUME(frame) VM_CONTINUE(frame, frame->opline + 1)
#define VM_UNWIND(frame) VM_CONTINUE(frame, frame->opline)

/// Ends a test. `branch` is the variant's (or op->result_type): the outcome goes into the result slot, or takes or skips the
/// conditional jump that follows. A fused test writes no result.
#define VM_DELIVER(frame, op, branch, outcome)                                          \
    do {                                                                                \
        const bool truth = outcome;                                                     \
        if ((branch) == vm::fused_with_jmpz || (branch) == vm::fused_with_jmpnz) {      \
            if (truth == ((branch) == vm::fused_with_jmpz)) VM_CONTINUE(frame, op + 2); \
            VM_JUMP(frame, vorn_op_jump_target(op + 1, (op + 1)->op2));                 \
        }                                                                               \
        vm::result(frame, op)->type_info = truth ? QVAL_TYPE_TRUE : QVAL_TYPE_FALSE;    \
        VM_CONTINUE(frame, op + 1);                                                     \
    } while (0)
