/* Entering and leaving the machine: execute_ex, top-level code, interrupts, and the instructions that only look outside (ticks,
   extension hooks, user handlers of opcodes).

   execute_ex returns when a handler halts: a frame marked VORN_CALL_TOP was left, or a generator was suspended. */

#include <cstdlib>

#include "Vorn/api/classes.h"
#include "Vorn/api/engine.h"
#include "Vorn/base/containers.h"
#include "Vorn/base/nesting.h"
#include "Vorn/compiler/extensions.h"
#include "Vorn/objects/observer.h"
#include "Vorn/vm/execute.h"
#include "Vorn/vm/generator_loops.h"
#include "Vorn/vm/operands.h"

using namespace vm;

namespace {

vm_step halt([[maybe_unused]] vorn_execute_data* frame, const vorn_op*) { VM_HALT(frame); }
const vorn_op halt_op = { .handler = reinterpret_cast<const void*>(halt) };

#ifdef VM_RETURNS_TO_LOOP
/// Set QEL_TRACE_OPCODES to see every instruction as it runs.
void trace(const vorn_execute_data* frame, const vorn_op* op)
{
    static const bool wanted = getenv("QEL_TRACE_OPCODES") != nullptr;
    if (!wanted) return;
    const vorn_op_array& code = frame->func->op_array;
    const bool own = op >= code.opcodes && op < code.opcodes + code.last;
    fprintf(stderr, "%-20s %4ld line %-4u %s\n", code.function_name ? code.function_name->val : "-", own ? long(op - code.opcodes) : -1L, op->lineno,
        vorn_get_opcode_name(op->opcode));
}
#endif

} // namespace

void (*vorn_execute_ex)(vorn_execute_data* frame) = execute_ex;
void (*vorn_execute_internal)(vorn_execute_data* frame, qval* return_value);

void execute_ex(vorn_execute_data* frame)
{
    if (!frame) return;
    vorn_check_nesting();
    const vorn_op* op = frame->opline;
#ifdef VM_RETURNS_TO_LOOP
    vm_step step = executor_globals.vm_interrupt ? vorn_vm_interrupt(frame, op) : vm_step{ frame, op };
    while (step.op) {
        trace(step.frame, step.op);
        step = vm_handler_at(step.op->handler)(step.frame, step.op);
    }
#else
    const vm_handler first = executor_globals.vm_interrupt ? vorn_vm_interrupt : vm_handler_at(op->handler);
    first(frame, op);
#endif
}

const vorn_op* vorn_get_halt_op() { return &halt_op; }

void vorn_execute(vorn_op_array* op_array, qval* return_value)
{
    if (executor_globals.exception) return;
    vorn_execute_data* caller = executor_globals.current_execute_data;
    uint32_t call_info = VORN_CALL_TOP | VORN_CALL_CODE | VORN_CALL_HAS_SYMBOL_TABLE;
    void* object_or_class = caller ? vorn_get_this_object(caller) : nullptr;
    if (object_or_class)
        call_info |= QVAL_OBJECT;
    else if (caller)
        object_or_class = vorn_get_called_scope(caller);
    vorn_execute_data* frame = vorn_vm_stack_push_call_frame(call_info, reinterpret_cast<vorn_function*>(op_array), 0, object_or_class);
    frame->symbol_table = caller ? vorn_rebuild_symbol_table() : nullptr;
    if (!frame->symbol_table) frame->symbol_table = &executor_globals.symbol_table;
    vorn_init_code_execute_data(frame, op_array, return_value);
    if (vorn_observer_fcall_enabled()) vorn_observer_fcall_begin(frame);
    vorn_execute_ex(frame);
    vorn_vm_stack_free_call_frame(frame);
}

vm_step vorn_vm_interrupt(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    bool abandoned = op->opcode == VORN_HANDLE_EXCEPTION; // that gives up everything by itself
    do {
        executor_globals.vm_interrupt = false;
        if (executor_globals.timed_out) vorn_timeout();
        if (!vorn_interrupt_function) break;
        vorn_interrupt_function(frame);
        frame = executor_globals.current_execute_data;
        if (abandoned || !executor_globals.exception || frame->opline->opcode != VORN_HANDLE_EXCEPTION) continue;
        abandoned = true; // the next handler may throw as well
        vorn_abandon_instruction(frame);
    } while (executor_globals.vm_interrupt);
    VM_UNWIND(frame);
}

namespace {

vm_step nop(vorn_execute_data* frame, const vorn_op* op) { VM_CONTINUE(frame, op + 1); }

vm_step ticks(vorn_execute_data* frame, const vorn_op* op)
{
    if (static_cast<uint32_t>(++executor_globals.ticks_count) >= op->extended_value) {
        save(frame, op);
        executor_globals.ticks_count = 0;
        if (vorn_ticks_function) vorn_ticks_function(static_cast<int>(op->extended_value));
        VM_RESUME(frame);
    }
    VM_CONTINUE(frame, op + 1);
}

template <void (*vorn_extension::*hook)(vorn_execute_data*)> vm_step extension_hook(vorn_execute_data* frame, const vorn_op* op)
{
    if (!executor_globals.no_extensions) {
        save(frame, op);
        vorn_llist_apply_with_argument(
            &vorn_extensions,
            [](void* element, void* argument) {
                auto* extension = static_cast<vorn_extension*>(element);
                if (extension->*hook) (extension->*hook)(static_cast<vorn_execute_data*>(argument));
            },
            frame);
        VM_RESUME(frame);
    }
    VM_CONTINUE(frame, op + 1);
}

vm_step user_opcode(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    const int answer = vorn_user_opcode_handlers[op->opcode](frame);
    op = frame->opline;
    switch (answer) {
    case VORN_USER_OPCODE_CONTINUE:
    case VORN_USER_OPCODE_LEAVE: VM_CONTINUE(frame, op);
    case VORN_USER_OPCODE_RETURN:
        if (frame->This.type_info & VORN_CALL_GENERATOR) VM_BECOME(leave_generator);
        VM_BECOME(vorn_leave_helper);
    case VORN_USER_OPCODE_ENTER: frame = executor_globals.current_execute_data; VM_JUMP(frame, frame->opline);
    case VORN_USER_OPCODE_DISPATCH: VM_BECOME(vm_handler_at(vorn_vm_get_opcode_handler(op->opcode, op)));
    default: VM_BECOME(vm_handler_at(vorn_vm_get_opcode_handler(static_cast<uint8_t>(answer), op)));
    }
}

} // namespace

VM_HANDLER(VORN_NOP, nop)
VM_HANDLER(VORN_EXT_NOP, nop)
VM_HANDLER(VORN_TICKS, ticks)
VM_HANDLER(VORN_EXT_STMT, extension_hook<&vorn_extension::statement_handler>)
VM_HANDLER(VORN_EXT_FCALL_BEGIN, extension_hook<&vorn_extension::fcall_begin_handler>)
VM_HANDLER(VORN_EXT_FCALL_END, extension_hook<&vorn_extension::fcall_end_handler>)
VM_HANDLER(VORN_USER_OPCODE, user_opcode)
