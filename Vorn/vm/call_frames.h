/* Frames of calls being prepared: pushed by the initialising instruction, filled by the sends, entered by the call. */
#pragma once

#include "Vorn/vm/execute.h"
#include "Vorn/vm/operands.h"

namespace vm {

/// Where the initialising instructions remember what they found.
inline void** call_cache(vorn_execute_data* frame, const vorn_op* op)
{
    return reinterpret_cast<void**>(reinterpret_cast<char*>(frame->run_time_cache) + op->result.num);
}

inline void link_prepared_call(vorn_execute_data* frame, vorn_execute_data* call)
{
    call->prev_execute_data = frame->call;
    frame->call = call;
}

/// The frame goes to the top of the stack, where there must be room.
inline void prepare_call_here(
    vorn_execute_data* frame, uint32_t size, vorn_function* function, uint32_t call_info, void* object_or_class, uint32_t num_args)
{
    auto* call = reinterpret_cast<vorn_execute_data*>(executor_globals.vm_stack_top);
    executor_globals.vm_stack_top = reinterpret_cast<qval*>(reinterpret_cast<char*>(call) + size);
    call->func = function;
    call->This.ptr = object_or_class;
    call->This.type_info = call_info;
    call->This.num_args = num_args;
    link_prepared_call(frame, call);
}

/// The same wherever there is room. The function must have its run-time cache.
inline void prepare_call(vorn_execute_data* frame, vorn_function* function, uint32_t call_info, void* object_or_class, uint32_t num_args)
{
    link_prepared_call(frame, vorn_vm_stack_push_call_frame(call_info, function, num_args, object_or_class));
}

/// What runs a whole call of a native function from its VORN_INIT_FCALL on; null when the call is not simple enough.
vm_handler whole_call_handler(const vorn_op* init);

} // namespace vm
