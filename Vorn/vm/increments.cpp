/* ++ and -- on variables and on elements fetched for writing.

   An integer changes in place; past its range it becomes the float 2^63 or -2^63. */
#include "Vorn/base/operators.h"
#include "Vorn/vm/joined.h"
#include "Vorn/vm/typed.h"

namespace {
using namespace vm;

/// All four opcodes on anything but a plain integer: the opcode's low bit decrements, the post forms deliver the old value.
[[gnu::noinline]] vm_step step_slow(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    const bool decrement = op->opcode & 1, post = op->opcode >= VORN_POST_INC;
    qval* outcome = result_is_used(op) ? result(frame, op) : nullptr;
    qval* cell = write<FRAME>(frame, op->op1);
    if (cell->type == QVAL_TYPE_UNDEF && op->op1_type == VORN_OPERAND_CV) {
        qval_set_null(cell); // the error handler may look at it
        vorn_warn_undefined_variable(op->op1.var);
        if (executor_globals.exception) {
            if (cell->type == QVAL_TYPE_NULL) qval_set_undef(cell);
            VM_UNWIND(frame);
        }
        if (cell->type == QVAL_TYPE_UNDEF) qval_set_null(cell); // or has unset it
    }
    if (cell->type == QVAL_TYPE_REFERENCE && vorn_reference_is_typed(cell->ref)) {
        vorn_reference* reference = cell->ref;
        reference->header.refcount++;
        vorn_incdec_typed_ref(reference, post ? outcome : nullptr, op, frame);
        if (outcome && !post) qval_copy(outcome, &reference->val);
        qval held;
        qval_set_reference(&held, reference);
        qval_release(&held);
    } else {
        cell = qval_deref(cell);
        if (outcome && post) qval_copy(outcome, cell);
        (decrement ? decrement_function : increment_function)(cell);
        if (outcome && !post) qval_copy(outcome, cell);
    }
    release(frame, op->op1_type, op->op1);
    VM_RESUME(frame);
}

/// An integer behind a reference; past its range the types of the properties that share it have a say.
template <int64_t step, bool post> [[gnu::noinline]] vm_step step_referenced(vorn_execute_data* frame, const vorn_op* op)
{
    qval* cell = qval_deref(write<FRAME>(frame, op->op1));
    const int64_t old = cell->lval;
    int64_t stepped;
    if (cell->type != QVAL_TYPE_LONG || op->op1_type != VORN_OPERAND_CV || __builtin_add_overflow(old, step, &stepped)) VM_BECOME(step_slow);
    cell->lval = stepped;
    if (post || result_is_used(op)) qval_set_int(result(frame, op), post ? old : stepped);
    VM_CONTINUE(frame, op + 1);
}

template <int64_t step, bool post, kind A, bool result_used, loop_test test = loop_test{}>
vm_step step_by_one(vorn_execute_data* frame, const vorn_op* op)
{
    qval* cell = write<A>(frame, op->op1);
    if (cell->type_info != QVAL_TYPE_LONG) [[unlikely]]
        VM_BECOME(step_referenced<step, post>);
    if constexpr (post) qval_set_int(result(frame, op), cell->lval);
    if (__builtin_add_overflow(cell->lval, step, &cell->lval)) [[unlikely]]
        qval_set_double(cell, step * 0x1p63);
    if constexpr (!post && result_used) qval_copy_value(result(frame, op), cell);
    VM_TAIL test_loop<test>(frame, op + 1);
}

} // namespace

VM_HANDLERS(VORN_PRE_INC, is_variable(v.op1) && may_test_loop(v), step_by_one<1, false, v.op1, v.result_used, v.test>)
VM_HANDLERS(VORN_PRE_DEC, is_variable(v.op1) && may_test_loop(v), step_by_one<-1, false, v.op1, v.result_used, v.test>)
VM_HANDLERS(VORN_POST_INC, is_variable(v.op1), step_by_one<1, true, v.op1, true>)
VM_HANDLERS(VORN_POST_DEC, is_variable(v.op1), step_by_one<-1, true, v.op1, true>)
