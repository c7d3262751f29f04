/* The instructions of generator functions: becoming a generator, yielding, delegating, returning.

   The frame moves to the heap before the first yield and stays there, so pointers into it (the send target, entries of a symbol
   table) keep their meaning. A yield goes back to whoever resumed the generator: a foreach goes on at once (generator_loops.h), for
   native code the machine halts. */

#include <cstring>

#include "Vorn/api/builders.h"
#include "Vorn/base/errors.h"
#include "Vorn/objects/exceptions.h"
#include "Vorn/objects/generators.h"
#include "Vorn/objects/interfaces.h"
#include "Vorn/objects/observer.h"
#include "Vorn/objects/store.h"
#include "Vorn/vm/execute.h"
#include "Vorn/vm/generator_loops.h"
#include "Vorn/vm/places.h"

using namespace vm;

namespace {

// --- The call of a generator function

void move_frame_into(vorn_generator* generator, const vorn_execute_data* frame, const vorn_op* resume_at)
{
    const vorn_op_array& code = frame->func->op_array;
    const uint32_t passed = vorn_frame_num_args(frame);
    const uint32_t extra = passed > code.num_args ? passed - code.num_args : 0;
    const size_t size = (VORN_FRAME_SLOTS + code.last_var + code.T + extra) * sizeof(qval);
    auto* home = static_cast<vorn_execute_data*>(_emalloc(size));
    // Temporaries hold nothing yet; the arguments behind them do.
    memcpy(static_cast<void*>(home), frame, extra ? size : (VORN_FRAME_SLOTS + code.last_var) * sizeof(qval));
    home->opline = resume_at;
    home->return_value = reinterpret_cast<qval*>(generator);
    home->prev_execute_data = nullptr;
    uint32_t& info = home->This.type_info;
    if (home->This.type == QVAL_TYPE_OBJECT && (!(info & (VORN_CALL_RELEASE_THIS | VORN_CALL_CLOSURE)) || vorn_execute_ex != execute_ex)) {
        vorn_object_hold(home->This.obj);
        info |= VORN_CALL_RELEASE_THIS;
    }
    info |= VORN_CALL_GENERATOR | VORN_CALL_ALLOCATED | VORN_CALL_TOP;
    generator->execute_data = home;
    // Only a finally block could want to run when the generator is given up.
    if (!(code.fn_flags & VORN_FN_HAS_FINALLY)) generator->std.header.type_info |= VORN_DESTRUCTOR_CALLED;
}

vm_step create_generator(vorn_execute_data* frame, const vorn_op* op)
{
    if (!frame->return_value) VM_BECOME(vorn_leave_helper);
    save(frame, op);
    object_init_ex(frame->return_value, vorn_ce_generator);
    move_frame_into(reinterpret_cast<vorn_generator*>(frame->return_value->obj), frame, op + 1);
    // What the frame held has moved: only its room is given up.
    vorn_execute_data* caller = frame->prev_execute_data;
    executor_globals.current_execute_data = caller;
    if (frame->This.type_info & VORN_CALL_TOP) VM_HALT(frame);
    vorn_vm_stack_free_call_frame(frame);
    VM_RESUME(caller);
}

// --- yield

void not_a_variable() { vorn_error(E_NOTICE, "Only variable references should be yielded by reference"); }

void take_reference(vorn_execute_data* frame, const vorn_op* op, qval* target)
{
    if (op->op1_type == VORN_OPERAND_CONST || op->op1_type == VORN_OPERAND_TMP) {
        take_value(target, frame, op, op->op1_type, op->op1);
        return not_a_variable();
    }
    qval* variable = qval_follow_indirect(vorn_frame_slot(frame, op->op1.var));
    const bool is_plain_result
        = op->op1_type == VORN_OPERAND_VAR && op->extended_value == VORN_VALUE_FROM_CALL && variable->type != QVAL_TYPE_REFERENCE;
    if (!is_plain_result) make_reference(variable);
    qval_copy(target, variable);
    release(frame, op->op1_type, op->op1);
    if (is_plain_result) not_a_variable();
}

void take_key(vorn_execute_data* frame, const vorn_op* op, vorn_generator* generator, qval* key)
{
    if (op->op2_type == VORN_OPERAND_UNUSED) {
        qval_set_int(key, ++generator->largest_used_integer_key);
        return;
    }
    const qval* given = cell(frame, op, op->op2_type, op->op2);
    if (given->type == QVAL_TYPE_UNDEF) given = vorn_warn_undefined_variable(op->op2.var);
    qval_copy(key, given);
    release(frame, op->op2_type, op->op2);
    if (key->type == QVAL_TYPE_LONG && key->lval > generator->largest_used_integer_key) generator->largest_used_integer_key = key->lval;
}

[[gnu::noinline]] void yield_operands(vorn_execute_data* frame, const vorn_op* op, vorn_generator* generator)
{
    qval yielded = {};
    qval_set_null(&yielded);
    if (op->op1_type != VORN_OPERAND_UNUSED) {
        if (frame->func->common.fn_flags & VORN_FN_RETURNS_REFERENCE)
            take_reference(frame, op, &yielded);
        else
            take_value(&yielded, frame, op, op->op1_type, op->op1);
    }
    qval key;
    take_key(frame, op, generator, &key);
    qval_replace(&generator->value, &yielded);
    qval_replace(&generator->key, &key);
}

VM_COLD vm_step yield_while_closing(vorn_execute_data* frame, const vorn_op* op)
{
    vorn_throw_error(nullptr, "Cannot yield from finally in a force-closed generator");
    release(frame, op->op2_type, op->op2);
    release(frame, op->op1_type, op->op1);
    VM_UNWIND(frame);
}

/// From a loop that entered the frame itself; gives the loop's frame.
vorn_execute_data* return_to_loop(vorn_execute_data* frame)
{
    frame->This.type_info |= VORN_CALL_TOP;
    vorn_generator* generator = vorn_generator_of_frame(frame);
    generator->flags &= ~VORN_GENERATOR_RUNNING;
    if (frame->call) [[unlikely]]
        generator->frozen_call_stack = vorn_generator_freeze_call_stack(frame);
    return executor_globals.current_execute_data = frame->prev_execute_data;
}

/// Calls that are being prepared: they leave the machine's stack first.
VM_COLD vm_step suspend_in_call(vorn_execute_data* frame, const vorn_op*)
{
    if (frame->This.type_info & VORN_CALL_TOP) VM_HALT(frame);
    vorn_execute_data* loop = return_to_loop(frame);
    VM_TAIL loop_takes_value(loop, loop->opline);
}

[[gnu::always_inline]] inline vm_step suspend(vorn_execute_data* frame, const vorn_op* op)
{
    vorn_generator* generator = vorn_generator_of_frame(frame);
    generator->send_target = nullptr;
    if (result_is_used(op)) {
        generator->send_target = result(frame, op);
        qval_set_null(generator->send_target);
    }
    frame->opline = op + 1;
    if (frame->call) [[unlikely]]
        VM_BECOME(suspend_in_call);
    if (frame->This.type_info & VORN_CALL_TOP) {
        generator->flags |= VORN_GENERATOR_AT_YIELD;
        VM_HALT(frame);
    }
    generator->flags = VORN_GENERATOR_AT_YIELD;
    frame->This.type_info |= VORN_CALL_TOP;
    vorn_execute_data* loop = frame->prev_execute_data;
    executor_globals.current_execute_data = loop;
    VM_TAIL loop_takes_value(loop, loop->opline);
}

vm_step yield(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    vorn_generator* generator = vorn_generator_of_frame(frame);
    if (generator->flags & VORN_GENERATOR_FORCED_CLOSE) [[unlikely]]
        VM_BECOME(yield_while_closing);
    yield_operands(frame, op, generator);
    if (executor_globals.exception) [[unlikely]]
        VM_UNWIND(frame);
    VM_TAIL suspend(frame, op);
}

/// A value without a key, over one that needs no release.
template <kind A> vm_step yield_value(vorn_execute_data* frame, const vorn_op* op)
{
    vorn_generator* generator = vorn_generator_of_frame(frame);
    qval* value = read<A>(frame, op, op->op1);
    if (generator->flags & VORN_GENERATOR_FORCED_CLOSE || frame->func->common.fn_flags & VORN_FN_RETURNS_REFERENCE
        || (generator->value.type_flags | generator->key.type_flags) || value->type == QVAL_TYPE_REFERENCE
        || (A == CV && value->type == QVAL_TYPE_UNDEF)) [[unlikely]]
        VM_BECOME(yield);
    qval_copy_value(&generator->value, value);
    if (A == CONST || A == CV) qval_hold(value);
    qval_set_int(&generator->key, ++generator->largest_used_integer_key);
    VM_TAIL suspend(frame, op);
}

// --- yield from

enum class delegation { failed, finished, suspends };

delegation delegate_to_generator(vorn_generator* generator, vorn_generator* source, qval* result)
{
    if (!source->execute_data) {
        if (source->retval.type == QVAL_TYPE_UNDEF) {
            vorn_throw_error(nullptr, "Generator passed to yield from was aborted without proper return and is unable to continue");
            return delegation::failed;
        }
        if (result) qval_copy(result, &source->retval);
        return delegation::finished;
    }
    if (vorn_generator_get_current(source) == generator) {
        vorn_throw_error(nullptr, "Impossible to yield from the Generator being currently run");
        return delegation::failed;
    }
    vorn_object_hold(&source->std);
    vorn_generator_yield_from(generator, source);
    return delegation::suspends;
}

delegation delegate_to(vorn_generator* generator, qval* source, qval* result)
{
    if (generator->flags & VORN_GENERATOR_FORCED_CLOSE) {
        vorn_throw_error(nullptr, "Cannot use \"yield from\" in a force-closed generator");
        return delegation::failed;
    }
    if (source->type == QVAL_TYPE_ARRAY) {
        if (source->arr->element_count == 0) return delegation::finished;
        qval_copy(&generator->values, source);
        generator->values.position = 0;
        return delegation::suspends;
    }
    if (source->type == QVAL_TYPE_OBJECT && source->obj->ce == vorn_ce_generator)
        return delegate_to_generator(generator, reinterpret_cast<vorn_generator*>(source->obj), result);
    if (source->type == QVAL_TYPE_OBJECT && source->obj->ce->get_iterator) {
        vorn_object_iterator* iterator = vorn_iterator_start(source, false, vorn_ce_error);
        if (!iterator) return delegation::failed;
        qval_set_object(&generator->values, &iterator->std);
        return delegation::suspends;
    }
    if (!executor_globals.exception) vorn_throw_error(nullptr, "Can use \"yield from\" only with arrays and Traversables");
    return delegation::failed;
}

/// getIterator() may change the variable that the source stands in.
delegation delegate(vorn_execute_data* frame, const vorn_op* op, vorn_generator* generator, qval* result)
{
    qval source;
    take_value(&source, frame, op, op->op1_type, op->op1);
    const delegation outcome = delegate_to(generator, &source, result);
    qval_release(&source);
    return outcome;
}

vm_step yield_from(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    vorn_generator* generator = vorn_generator_of_frame(frame);
    // What the expression gives, unless the source has something better.
    qval* target = result_is_used(op) ? result(frame, op) : nullptr;
    if (target) qval_set_null(target);
    const delegation outcome = delegate(frame, op, generator, target);
    if (outcome != delegation::suspends || executor_globals.exception) VM_RESUME(frame);
    generator->send_target = nullptr;
    frame->opline = op + 1;
    if (frame->This.type_info & VORN_CALL_TOP) VM_HALT(frame);
    vorn_execute_data* loop = return_to_loop(frame);
    VM_TAIL loop_follows_delegation(loop, loop->opline);
}

// --- return

template <bool observed> vm_step generator_return(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    vorn_generator* generator = vorn_generator_of_frame(frame);
    take_value(&generator->retval, frame, op, op->op1_type, op->op1);
    if (executor_globals.exception) [[unlikely]] {
        qval_clear(&generator->retval);
        VM_UNWIND(frame);
    }
    if (observed) vorn_observer_fcall_end(frame, &generator->retval);
    VM_BECOME(leave_generator);
}

} // namespace

vm_step vm::leave_generator(vorn_execute_data* frame, const vorn_op*)
{
    vorn_generator* generator = vorn_generator_of_frame(frame);
    vorn_execute_data* caller = frame->prev_execute_data;
    const bool entered_by_loop = !(frame->This.type_info & VORN_CALL_TOP);
    executor_globals.current_execute_data = caller;
    if (entered_by_loop) generator->flags &= ~VORN_GENERATOR_RUNNING;
    vorn_generator_close(generator, true);
    if (!entered_by_loop) VM_HALT(frame);
    VM_TAIL loop_ends(caller, caller->opline);
}

VM_HANDLER(VORN_GENERATOR_CREATE, create_generator)
VM_HANDLERS(VORN_YIELD, true, v.op1 != UNUSED && v.op2 == UNUSED ? yield_value < v.op1 == UNUSED ? CV : v.op1 > : yield)
VM_HANDLERS(VORN_YIELD_FROM, is_value(v.op1), yield_from)
VM_HANDLERS(VORN_GENERATOR_RETURN, is_value(v.op1), generator_return<v.observed>)
