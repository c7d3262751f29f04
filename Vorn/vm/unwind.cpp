/* Exceptions inside the machine: the way from a throw to the catch or finally block that takes it, and what is released on that
   way: the calls being prepared, the temporaries alive, the result of the instruction that threw.

   A throw points the frame's instruction at VORN_HANDLE_EXCEPTION and remembers the old one. A finally block keeps what waits for
   its end in a fast-call slot: the exception it was entered with, and the VORN_FAST_CALL to return behind (-1 after a throw). */

#include "Vorn/api/classes.h"
#include "Vorn/api/probes.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/string.h"
#include "Vorn/objects/closures.h"
#include "Vorn/objects/exceptions.h"
#include "Vorn/objects/generators.h"
#include "Vorn/objects/handlers.h"
#include "Vorn/objects/observer.h"
#include "Vorn/objects/store.h"
#include "Vorn/vm/execute.h"
#include "Vorn/vm/generator_loops.h"
#include "Vorn/vm/operands.h"
#include "Vorn/vm/typed.h"

using namespace vm;

namespace {

uint32_t number_of(const vorn_op_array& code, const vorn_op* op) { return static_cast<uint32_t>(op - code.opcodes); }
bool is_return(uint8_t opcode) { return opcode == VORN_RETURN || opcode == VORN_RETURN_BY_REF || opcode == VORN_GENERATOR_RETURN; }

// --- Calls being prepared

enum class call_step { none, prepares, sends, sends_all, runs };

call_step call_step_of(const vorn_op* op)
{
    if (vorn_prepares_call(op->opcode)) return call_step::prepares;
    if (vorn_runs_call(op->opcode)) return call_step::runs;
    switch (op->opcode) {
    case VORN_SEND_VAL:
    case VORN_SEND_VAL_EX:
    case VORN_SEND_VAR:
    case VORN_SEND_VAR_EX:
    case VORN_SEND_REF:
    case VORN_SEND_VAR_NO_REF:
    case VORN_SEND_VAR_NO_REF_EX:
    case VORN_SEND_FUNC_ARG:
    case VORN_SEND_USER:
        // A named argument keeps the count right by itself.
        return op->op2_type == VORN_OPERAND_CONST ? call_step::sends_all : call_step::sends;
    case VORN_SEND_ARRAY:
    case VORN_SEND_UNPACK:
    case VORN_CHECK_UNDEF_ARGS: return call_step::sends_all;
    default: return call_step::none;
    }
}

/// The frame's instructions tell how many arguments of a call are in place. Asked for each call from the innermost outwards.
class sent_arguments {
public:
    sent_arguments(const vorn_execute_data* frame, uint32_t op_num)
        : op(frame->func->op_array.opcodes + op_num)
    {
        // The call of this one was not pushed.
        if (call_step_of(op) == call_step::prepares) op--;
    }

    uint32_t of(const vorn_execute_data* call)
    {
        uint32_t count = 0;
        bool known = false;
        for (int finished_calls = 0;; op--) {
            const call_step step = call_step_of(op);
            if (step == call_step::runs)
                finished_calls++;
            else if (step == call_step::prepares) {
                if (finished_calls-- == 0) break;
            } else if (step != call_step::none && !finished_calls && !known) {
                known = true;
                count = step == call_step::sends ? op->op2.num : vorn_frame_num_args(call);
            }
        }
        op--;
        return count;
    }

private:
    const vorn_op* op;
};

} // namespace

void vorn_withdraw_call(vorn_execute_data* frame, uint32_t sent)
{
    vorn_execute_data* call = frame->call;
    for (uint32_t index = 0; index < sent; index++) qval_release(vorn_frame_variable(call, index));
    const uint32_t info = call->This.type_info;
    if (info & VORN_CALL_RELEASE_THIS) vorn_object_release(call->This.obj);
    if (info & VORN_CALL_HAS_EXTRA_NAMED_PARAMS) vorn_free_extra_named_params(call->extra_named_params);
    if (info & VORN_CALL_CLOSURE)
        vorn_object_release(vorn_closure_object(call->func)); // the function is part of the closure
    else
        vorn_give_trampoline_back(call->func);
    frame->call = call->prev_execute_data;
    vorn_vm_stack_free_call_frame(call);
}

namespace {

// --- Temporaries

bool is_rope_step(const vorn_op* op, uint32_t slot)
{
    return (op->opcode == VORN_ROPE_INIT || op->opcode == VORN_ROPE_ADD) && op->result.var == slot;
}

void release_live_variable(vorn_execute_data* frame, uint32_t kind, uint32_t slot, uint32_t op_num)
{
    qval* variable = vorn_frame_slot(frame, slot);
    switch (kind) {
    case VORN_LIVE_TMP: qval_release(variable); break;
    case VORN_LIVE_LOOP:
        if (variable->type == QVAL_TYPE_UNDEF) break;
        if (variable->type != QVAL_TYPE_ARRAY && variable->position != UINT32_MAX) vorn_hash_iterator_del(variable->position);
        qval_release(variable);
        break;
    case VORN_LIVE_SILENCE: vorn_end_silence(variable); break;
    case VORN_LIVE_ROPE: {
        const vorn_op* last = frame->func->op_array.opcodes + op_num;
        while (!is_rope_step(last, slot)) last--;
        auto** strings = reinterpret_cast<vorn_string**>(variable);
        for (uint32_t left = last->opcode == VORN_ROPE_INIT ? 1 : last->extended_value + 1; left; left--) vorn_string_release(*strings++);
        break;
    }
    case VORN_LIVE_NEW:
        // Never constructed, so never destructed.
        variable->obj->header.type_info |= VORN_DESTRUCTOR_CALLED;
        vorn_object_release(variable->obj);
        break;
    }
}

} // namespace

void vorn_end_silence(const qval* saved)
{
    // Somebody who changed the mask meanwhile wins.
    if (!(executor_globals.error_reporting & ~VORN_FATAL_ERRORS) && (saved->lval & ~VORN_FATAL_ERRORS))
        executor_globals.error_reporting = static_cast<int32_t>(saved->lval);
}

void vorn_cleanup_unfinished_calls(vorn_execute_data* frame, uint32_t op_num)
{
    if (!frame->call) return;
    sent_arguments sent(frame, op_num);
    while (frame->call) vorn_withdraw_call(frame, sent.of(frame->call));
}

void vorn_unfinished_calls_gc(vorn_execute_data* frame, vorn_execute_data* call, uint32_t op_num, vorn_get_gc_buffer* buffer)
{
    sent_arguments sent(frame, op_num);
    for (; call; call = call->prev_execute_data) {
        const uint32_t count = sent.of(call);
        for (uint32_t index = 0; index < count; index++) vorn_get_gc_buffer_add(buffer, vorn_frame_variable(call, index));
        if (call->This.type_info & VORN_CALL_RELEASE_THIS) vorn_get_gc_buffer_add_object(buffer, call->This.obj);
        if (call->This.type_info & VORN_CALL_CLOSURE) vorn_get_gc_buffer_add_object(buffer, vorn_closure_object(call->func));
        if (call->This.type_info & VORN_CALL_HAS_EXTRA_NAMED_PARAMS) {
            qval named;
            qval_set_array(&named, call->extra_named_params);
            vorn_get_gc_buffer_add(buffer, &named);
        }
    }
}

void vorn_unfinished_execution_gc(vorn_execute_data* frame, vorn_execute_data* call, uint32_t op_num, vorn_get_gc_buffer* buffer)
{
    const vorn_op_array& code = frame->func->op_array;
    for (int32_t index = 0; index < code.last_live_range && code.live_range[index].start <= op_num; index++) {
        const vorn_live_range& range = code.live_range[index];
        const uint32_t kind = range.var & VORN_LIVE_KIND;
        if (op_num < range.end && kind != VORN_LIVE_SILENCE && kind != VORN_LIVE_ROPE)
            vorn_get_gc_buffer_add(buffer, vorn_frame_slot(frame, range.var & ~uint32_t{ VORN_LIVE_KIND }));
    }
    if (call) vorn_unfinished_calls_gc(frame, call, op_num, buffer);
}

namespace {

/// What the instruction that runs script code reads and writes. It may have let go of that already.
void add_operands(vorn_execute_data* frame, const vorn_op* op, vorn_get_gc_buffer* buffer)
{
    const auto add = [frame, buffer](uint8_t type, vorn_operand operand) {
        if (vorn_is_temporary(type)) vorn_get_gc_buffer_add(buffer, vorn_frame_slot(frame, operand.var));
    };
    add(op->op1_type, op->op1);
    add(op->op2_type, op->op2);
    add(op->result_type, op->result);
    if (is_return(op->opcode)) {
        if (frame->return_value && !(frame->This.type_info & VORN_CALL_GENERATOR)) vorn_get_gc_buffer_add(buffer, frame->return_value);
    } else if (op[1].opcode == VORN_OP_DATA)
        add(op[1].op1_type, op[1].op1);
}

} // namespace

void vorn_running_calls_gc(vorn_get_gc_buffer* buffer)
{
    vorn_execute_data* callee = nullptr;
    for (vorn_execute_data* frame = executor_globals.current_execute_data; frame; callee = frame, frame = frame->prev_execute_data) {
        if (!frame->func) continue;
        const ptrdiff_t before = buffer->current - buffer->start;
        if (!vorn_frame_runs_user_code(frame))
            for (uint32_t index = 0; index < vorn_frame_num_args(frame); index++) vorn_get_gc_buffer_add(buffer, vorn_frame_variable(frame, index));
        else {
            const vorn_op_array& code = frame->func->op_array;
            const vorn_op* op = frame->opline;
            if (op < code.opcodes || op >= code.opcodes + code.last) continue; // unwinding gives up everything by itself
            vorn_unfinished_execution_gc(frame, call_step_of(op) == call_step::prepares ? nullptr : frame->call, number_of(code, op), buffer);
            if (!callee || !vorn_runs_call(op->opcode)) {
                add_operands(frame, op, buffer);
                continue;
            }
        }
        for (qval* cell = buffer->start + before; cell < buffer->current; cell++) qval_copy_value(cell, qval_deref(cell));
    }
}

void vorn_cleanup_live_vars(vorn_execute_data* frame, uint32_t op_num, uint32_t catch_op_num)
{
    const vorn_op_array& code = frame->func->op_array;
    for (int32_t index = code.last_live_range; index-- > 0;) { // the innermost first
        const vorn_live_range& range = code.live_range[index];
        if (op_num >= range.start && op_num < range.end && (!catch_op_num || catch_op_num >= range.end))
            release_live_variable(frame, range.var & VORN_LIVE_KIND, range.var & ~uint32_t{ VORN_LIVE_KIND }, op_num);
    }
}

void vorn_cleanup_unfinished_execution(vorn_execute_data* frame, uint32_t op_num, uint32_t catch_op_num)
{
    vorn_cleanup_unfinished_calls(frame, op_num);
    vorn_cleanup_live_vars(frame, op_num, catch_op_num);
}

namespace {

/// On the way to a return the loops around are left one by one, the value to return being ready.
bool frees_for_return(const vorn_op* op)
{
    return (op->opcode == VORN_FREE || op->opcode == VORN_FE_FREE) && op->extended_value & VORN_FREE_ON_RETURN;
}

/// The instruction was about to run when the interrupt hook threw. Unwinding takes it for the one that threw, so its operands would
/// stay behind, its result slot would be released unwritten, and its call would count as done.
void give_up_operand(vorn_execute_data* frame, uint32_t op_num, uint8_t type, vorn_operand operand)
{
    if (!vorn_is_temporary(type)) return;
    const vorn_op_array& code = frame->func->op_array;
    uint32_t kind = VORN_LIVE_TMP;
    for (int32_t index = 0; index < code.last_live_range && code.live_range[index].start <= op_num; index++) {
        const vorn_live_range& range = code.live_range[index];
        if ((range.var & ~uint32_t{ VORN_LIVE_KIND }) != operand.var || op_num > range.end) continue;
        // Alive beyond the instruction: unwinding sees to it.
        if (op_num < range.end && !frees_for_return(code.opcodes + op_num)) return;
        kind = range.var & VORN_LIVE_KIND;
    }
    if (kind == VORN_LIVE_NEW) kind = VORN_LIVE_TMP; // the constructor has returned
    release_live_variable(frame, kind, operand.var, op_num);
}
} // namespace

void vorn_abandon_instruction(vorn_execute_data* frame)
{
    const vorn_op_array& code = frame->func->op_array;
    const vorn_op* op = executor_globals.opline_before_exception;
    if (op->opcode == VORN_CALL_TRAMPOLINE) { // the arguments go with the frame
        frame->This.type_info |= VORN_CALL_FREE_EXTRA_ARGS;
        return;
    }
    if (op < code.opcodes || op >= code.opcodes + code.last) return;
    const uint32_t op_num = number_of(code, op);
    switch (call_step_of(op)) {
    case call_step::sends: qval_set_undef(vorn_frame_slot(frame->call, op->result.var)); break;
    case call_step::runs: vorn_withdraw_call(frame, vorn_frame_num_args(frame->call)); break;
    default: break;
    }
    give_up_operand(frame, op_num, op->op1_type, op->op1);
    // A loop writes its element there.
    if (op->opcode != VORN_FE_FETCH_R && op->opcode != VORN_FE_FETCH_RW) give_up_operand(frame, op_num, op->op2_type, op->op2);
    if (op + 1 < code.opcodes + code.last && op[1].opcode == VORN_OP_DATA) give_up_operand(frame, op_num, op[1].op1_type, op[1].op1);
    if (op->opcode == VORN_ROPE_INIT || op->opcode == VORN_ROPE_ADD)
        reinterpret_cast<vorn_string**>(result(frame, op))[op->opcode == VORN_ROPE_ADD ? op->extended_value : 0] = vorn_empty_string;
    else if (result_is_used(op) && op->opcode != VORN_ADD_ARRAY_ELEMENT && op->opcode != VORN_ADD_ARRAY_UNPACK)
        qval_set_undef(result(frame, op));
}

namespace {

// --- From a throw to the block that takes it

constexpr uint32_t entered_by_throw = UINT32_MAX;

bool builds_its_result(uint8_t opcode)
{
    return opcode == VORN_ADD_ARRAY_ELEMENT || opcode == VORN_ADD_ARRAY_UNPACK || opcode == VORN_ROPE_INIT || opcode == VORN_ROPE_ADD;
}

/// The first instruction behind the loop or finally block that the instruction leaves on the way to a return; 0 when it leaves none.
uint32_t behind_left_block(const vorn_op_array& code, uint32_t op_num)
{
    const vorn_op* op = code.opcodes + op_num;
    if (op->opcode == VORN_DISCARD_EXCEPTION) {
        for (int32_t index = 0; index < code.last_try_catch; index++) {
            const vorn_try_catch_element& region = code.try_catch_array[index];
            if (region.finally_op && op_num >= region.finally_op && op_num <= region.finally_end
                && code.opcodes[region.finally_end].op1.var == op->op1.var)
                return region.finally_end;
        }
    } else if (frees_for_return(op)) {
        for (int32_t index = 0; index < code.last_live_range; index++) {
            const vorn_live_range& range = code.live_range[index];
            if (op_num >= range.start && op_num < range.end && (range.var & ~uint32_t{ VORN_LIVE_KIND }) == op->op1.var) return range.end;
        }
    }
    return 0;
}

/// What a destructor throws when a return leaves a loop or finally block counts as thrown behind it, and the value that was to be returned
/// is given up here. Returns the number to go on with.
uint32_t after_interrupted_return(vorn_execute_data* frame, uint32_t op_num)
{
    const vorn_op_array& code = frame->func->op_array;
    const uint32_t behind = behind_left_block(code, op_num);
    if (!behind) return op_num;
    const vorn_op* op = code.opcodes + op_num;
    // Other loops and finally blocks may be on the way.
    while (op->opcode == VORN_FREE || op->opcode == VORN_FE_FREE || op->opcode == VORN_FAST_CALL || op->opcode == VORN_DISCARD_EXCEPTION) op++;
    if (is_return(op->opcode)) release(frame, op->op1_type, op->op1);
    return behind;
}

/// Gives up a value that waited to be returned.
void abandon_return(vorn_execute_data* frame, qval* waiting)
{
    if (waiting->u2 == entered_by_throw) return;
    const vorn_op* call = frame->func->op_array.opcodes + waiting->u2;
    waiting->u2 = entered_by_throw;
    if (vorn_is_temporary(call->op2_type)) qval_release(vorn_frame_slot(frame, call->op2.var));
}

/// Forgets all that waited for the end of a finally block.
void abandon_waiting(vorn_execute_data* frame, qval* waiting)
{
    abandon_return(frame, waiting);
    vorn_object* held = waiting->obj;
    waiting->obj = nullptr;
    if (held) vorn_object_release(held);
}

/// A finally block is left by an exception, or by a jump out of the machine: what waited for its end has lost.
void abandon_finally(vorn_execute_data* frame, qval* waiting)
{
    abandon_return(frame, waiting);
    vorn_object* held = waiting->obj;
    if (!held) return;
    waiting->obj = nullptr;
    if (!executor_globals.exception)
        executor_globals.exception = held;
    else
        vorn_exception_set_previous(executor_globals.exception, held);
}

qval* waiting_slot(vorn_execute_data* frame, const vorn_try_catch_element& region)
{
    return vorn_frame_slot(frame, frame->func->op_array.opcodes[region.finally_end].op1.var);
}

/// The pending exception, if there is one, waits for the end of the block.
const vorn_op* enter_finally_block(vorn_execute_data* frame, const vorn_try_catch_element& region)
{
    qval* waiting = waiting_slot(frame, region);
    qval_set_undef(waiting);
    waiting->obj = executor_globals.exception;
    waiting->u2 = entered_by_throw;
    executor_globals.exception = nullptr;
    return frame->func->op_array.opcodes + region.finally_op;
}

bool script_exits() { return executor_globals.exception && vorn_is_unwind_exit(executor_globals.exception); }

/// Releases what is alive at `op_num` and not in the block that starts at `block`. False when the script exits, perhaps only since a
/// destructor ran here: no block is entered then, and `op_num` is where the rest is still to be released.
bool reach_block(vorn_execute_data* frame, uint32_t& op_num, uint32_t block)
{
    if (script_exits()) return false;
    vorn_cleanup_live_vars(frame, op_num, block);
    if (!script_exits()) return true;
    op_num = block;
    return false;
}

/// The instruction to go on at, from the innermost of the first `regions` try blocks outwards, or null when nobody takes the
/// exception.
const vorn_op* find_block(vorn_execute_data* frame, uint32_t regions, uint32_t& op_num)
{
    const vorn_op_array& code = frame->func->op_array;
    while (regions--) {
        const vorn_try_catch_element& region = code.try_catch_array[regions];
        if (op_num < region.catch_op && executor_globals.exception) {
            if (reach_block(frame, op_num, region.catch_op)) return code.opcodes + region.catch_op;
            continue;
        }
        if (op_num < region.finally_op) {
            if (reach_block(frame, op_num, region.finally_op)) return enter_finally_block(frame, region);
            continue;
        }
        if (op_num <= region.finally_end && region.finally_op) abandon_finally(frame, waiting_slot(frame, region));
    }
    return nullptr;
}

} // namespace

const vorn_op* vorn_finally_of_abandoned_frame(vorn_execute_data* frame, uint32_t op_num)
{
    const vorn_op_array& code = frame->func->op_array;
    for (int32_t index = code.last_try_catch; index-- > 0;) {
        const vorn_try_catch_element& region = code.try_catch_array[index];
        if (op_num < region.try_op) continue;
        if (op_num < region.finally_op) {
            // What a destructor threw on the way is the caller's, not the block's.
            const vorn_exception_aside thrown = vorn_exception_put_aside();
            const vorn_op* block = enter_finally_block(frame, region);
            vorn_exception_bring_back(thrown);
            return block;
        }
        if (region.finally_op && op_num <= region.finally_end) abandon_waiting(frame, waiting_slot(frame, region));
    }
    return nullptr;
}

namespace {

/// The end of the frame, when nobody took the exception.
VM_COLD vm_step leave_by_throw(vorn_execute_data* frame, const vorn_op* op)
{
    if (frame->This.type_info & VORN_CALL_GENERATOR) VM_BECOME(leave_generator);
    if (frame->return_value) qval_set_undef(frame->return_value);
    VM_BECOME(vorn_leave_helper);
}

const vorn_op* find_block_or_end(vorn_execute_data* frame, uint32_t regions, uint32_t op_num)
{
    const vorn_op* target = find_block(frame, regions, op_num);
    if (target) return target;
    if (vorn_observer_fcall_enabled()) vorn_observer_fcall_end(frame, nullptr);
    vorn_cleanup_live_vars(frame, op_num, 0);
    return nullptr;
}

/// Tests have no result worth releasing, and none at all when they are fused with a jump.
bool result_is_a_value(const vorn_op* op)
{
    return result_is_used(op) && !builds_its_result(op->opcode) && !vorn_is_test(op->opcode) && op->opcode != VORN_FETCH_CLASS
        && op->opcode != VORN_DECLARE_ANON_CLASS;
}

vm_step handle_exception(vorn_execute_data* frame, const vorn_op* op)
{
    const vorn_op_array& code = frame->func->op_array;
    const vorn_op* thrower = executor_globals.opline_before_exception;
    const uint32_t op_num = after_interrupted_return(frame, number_of(code, thrower));
    uint32_t regions = 0;
    for (uint32_t index = 0; index < static_cast<uint32_t>(code.last_try_catch) && code.try_catch_array[index].try_op <= op_num; index++)
        if (op_num < code.try_catch_array[index].catch_op || op_num <= code.try_catch_array[index].finally_end) regions = index + 1;

    vorn_cleanup_unfinished_calls(frame, op_num);
    if (result_is_a_value(thrower)) qval_release_plain(result(frame, thrower));
    if (const vorn_op* target = find_block_or_end(frame, regions, op_num)) VM_JUMP(frame, target);
    VM_BECOME(leave_by_throw);
}

// --- The instructions of try, catch and finally

vm_step throw_value(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    qval* thrown = value(frame, op, op->op1_type, op->op1);
    if (thrown->type == QVAL_TYPE_OBJECT) {
        vorn_exception_save();
        qval_hold(thrown);
        vorn_throw_exception_object(thrown);
        vorn_exception_restore();
    } else if (!executor_globals.exception)
        vorn_throw_error(nullptr, "Can only throw objects");
    release(frame, op->op1_type, op->op1);
    VM_UNWIND(frame);
}

vm_step catch_exception(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    vorn_exception_restore();
    auto** cached = reinterpret_cast<vorn_class_entry**>(cache_slot(frame, op->extended_value));
    if (!*cached) {
        qval* name = vorn_op_literal(op, op->op1);
        *cached = vorn_fetch_class_by_name(name->str, name[1].str, VORN_LOOKUP_NO_AUTOLOAD);
    }
    vorn_object* exception = executor_globals.exception;
    if (!*cached || !instanceof_function(exception->ce, *cached)) {
        if (!(op->extended_value & VORN_LAST_CATCH)) VM_JUMP(frame, vorn_op_jump_target(op, op->op2));
        vorn_rethrow_error(frame);
        VM_UNWIND(frame);
    }
    executor_globals.exception = nullptr;
    VORN_TRACE(exception__caught, exception->ce->name->val);
    if (op->result_type == VORN_OPERAND_CV) {
        qval caught;
        qval_set_object(&caught, exception);
        assign(result(frame, op), &caught, vorn_frame_is_strict(frame));
    } else
        vorn_object_release(exception);
    VM_RESUME(frame);
}

vm_step enter_finally(vorn_execute_data* frame, const vorn_op* op)
{
    qval* waiting = result(frame, op);
    qval_set_undef(waiting);
    waiting->obj = nullptr;
    waiting->u2 = number_of(frame->func->op_array, op);
    VM_JUMP(frame, vorn_op_jump_target(op, op->op1));
}

VM_COLD vm_step throw_again(vorn_execute_data* frame, const vorn_op* op)
{
    qval* waiting = vorn_frame_slot(frame, op->op1.var);
    save(frame, op);
    executor_globals.exception = waiting->obj;
    waiting->obj = nullptr;
    if (const vorn_op* target = find_block_or_end(frame, op->op2.num + 1, number_of(frame->func->op_array, op))) VM_JUMP(frame, target);
    VM_BECOME(leave_by_throw);
}

vm_step end_finally(vorn_execute_data* frame, const vorn_op* op)
{
    const qval* waiting = vorn_frame_slot(frame, op->op1.var);
    if (waiting->u2 == entered_by_throw) VM_BECOME(throw_again);
    VM_JUMP(frame, frame->func->op_array.opcodes + waiting->u2 + 1);
}

/// A return or jump out of the finally block: the exception is forgotten, and so is a value that waited to be returned.
vm_step discard_exception(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    abandon_waiting(frame, vorn_frame_slot(frame, op->op1.var));
    VM_RESUME(frame);
}

} // namespace

VM_HANDLER(VORN_HANDLE_EXCEPTION, handle_exception)
VM_HANDLERS(VORN_THROW, is_value(v.op1), throw_value)
VM_HANDLER(VORN_CATCH, catch_exception)
VM_HANDLER(VORN_FAST_CALL, enter_finally)
VM_HANDLER(VORN_FAST_RET, end_finally)
VM_HANDLER(VORN_DISCARD_EXCEPTION, discard_exception)
