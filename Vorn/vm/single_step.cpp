/* One instruction by itself, with all that it calls: for modules that translate code and leave the rare instructions to the machine.

   Handlers end by jumping on, so the places where this frame or its caller can go on are made to stop while the instruction runs.
   Other frames may pass there too (a recursive function): they get the instruction's own handler. */

#include <algorithm>

#include "Vorn/base/errors.h"
#include "Vorn/vm/execute.h"
#include "Vorn/vm/operands.h"

namespace {

struct single_step {
    vorn_execute_data* frame;
    vorn_execute_data* caller;
    // Where the machine stopped; null: it was left.
    vorn_execute_data* reached_frame = nullptr;
    const vorn_op* reached = nullptr;
    bool stops(const vorn_execute_data* at) const { return at == frame || at == caller; }
};

/// Not the one in the instruction: that may do the work of several.
vm_handler single(const vorn_op* op) { return vm_handler_at(vorn_vm_get_opcode_handler(vorn_user_opcodes[op->opcode], op)); }

#ifdef VM_RETURNS_TO_LOOP

void run(single_step& step)
{
    vm_step next = single(step.frame->opline)(step.frame, step.frame->opline);
    while (next.op && !step.stops(next.frame)) next = vm_handler_at(next.op->handler)(next.frame, next.op);
    step.reached_frame = next.frame;
    step.reached = next.op;
}

#else

/// Instructions whose handlers are replaced: the function's, its caller's, and those that a throw leads to.
class stopping_places {
public:
    void add(const vorn_op* first, uint32_t count)
    {
        if (std::any_of(ranges, ranges + used, [first](const range& known) { return known.first == first; })) return;
        range& added = ranges[used++];
        added = { const_cast<vorn_op*>(first), count, static_cast<const void**>(_safe_emalloc(count, sizeof(void*), 0)) };
        for (uint32_t index = 0; index < count; index++) added.handlers[index] = first[index].handler;
    }
    void add(const vorn_execute_data* frame)
    {
        if (frame && vorn_frame_runs_user_code(frame)) add(frame->func->op_array.opcodes, frame->func->op_array.last);
    }
    void replace(vm_handler stop)
    {
        for (uint32_t number = 0; number < used; number++)
            for (uint32_t index = 0; index < ranges[number].count; index++) ranges[number].first[index].handler = reinterpret_cast<const void*>(stop);
    }
    void restore()
    {
        for (; used; used--) {
            const range& last = ranges[used - 1];
            for (uint32_t index = 0; index < last.count; index++) last.first[index].handler = last.handlers[index];
            _efree(last.handlers);
        }
    }
    // What was there before; null for other instructions.
    const void* handler_of(const vorn_op* op) const
    {
        for (uint32_t number = 0; number < used; number++)
            if (op >= ranges[number].first && op < ranges[number].first + ranges[number].count)
                return ranges[number].handlers[op - ranges[number].first];
        return nullptr;
    }

private:
    struct range {
        vorn_op* first;
        uint32_t count;
        const void** handlers;
    };
    range ranges[3] = {};
    uint32_t used = 0;
};

/// Steps nest when the instruction calls a module that steps as well.
struct running_step {
    single_step& step;
    running_step* outer;
    stopping_places places;
};
running_step* current;

vm_handler own_handler(const vorn_op* op);

vm_step stop(vorn_execute_data* frame, const vorn_op* op)
{
    if (current->step.stops(frame)) {
        current->step.reached_frame = frame;
        current->step.reached = op;
        VM_HALT(frame);
    }
    VM_BECOME(own_handler(op));
}

vm_handler own_handler(const vorn_op* op)
{
    const void* handler = op->handler;
    for (const running_step* step = current; !handler || handler == reinterpret_cast<const void*>(stop); step = step->outer)
        handler = step->places.handler_of(op);
    return vm_handler_at(handler);
}

void run(single_step& step)
{
    running_step running = { step, current, {} };
    running.places.add(step.frame);
    running.places.add(step.caller);
    running.places.add(executor_globals.exception_op, 3);
    current = &running;
    running.places.replace(stop);
    at_scope_end done([&] {
        running.places.restore();
        current = running.outer;
    });
    single(step.frame->opline)(step.frame, step.frame->opline);
}

#endif

} // namespace

int vorn_vm_call_opcode_handler(vorn_execute_data* frame)
{
    single_step step = { frame, frame->prev_execute_data };
    run(step);
    if (!step.reached) return -1;
    step.reached_frame->opline = step.reached;
    return 0;
}
