/* Observers of calls and errors.

   Each user function keeps its handlers in its run-time cache: as many words for begin handlers as there are factories, then as many for
   end handlers. The first word of either part also tells when nobody was asked yet (null) and when nobody is interested. */
#include "Vorn/objects/observer.h"

#include <algorithm>

#include "Vorn/base/containers.h"
#include "Vorn/base/errors.h"
#include "Vorn/compiler/extensions.h"
#include "Vorn/vm/execute.h"

int32_t vorn_observer_fcall_op_array_extension = -1;

namespace {

vorn_llist call_observers, error_observers;
size_t observer_count; // of those that had registered by the end of start-up: nobody else is ever asked
vorn_execute_data *first_observed, *current_observed; // the outermost and the innermost frame whose end somebody waits for

void* const nobody = reinterpret_cast<void*>(2);

/// The handlers of one kind for a function.
struct handler_list {
    void** slots;

    bool is_unknown() const { return !*slots; }
    bool is_empty() const { return *slots == nobody; }
    size_t size() const
    {
        size_t count = 0;
        while (!is_empty() && count < observer_count && slots[count]) count++;
        return count;
    }
    void append(void* handler)
    {
        if (handler) slots[size()] = handler;
    }
    template <typename Handler, typename... Arguments> void call(Arguments... arguments) const
    {
        for (size_t i = 0, count = size(); i < count; i++) reinterpret_cast<Handler>(slots[i])(arguments...);
    }
};

struct observed_function {
    handler_list begin, end;

    explicit observed_function(const vorn_function* function)
    {
        void** cache = static_cast<void**>(vorn_map_ptr_get(function->op_array.run_time_cache));
        begin.slots = cache + vorn_observer_fcall_op_array_extension;
        end.slots = begin.slots + observer_count;
    }
    void ask_factories(vorn_execute_data* frame)
    {
        *begin.slots = *end.slots = nobody;
        vorn_llist_element* element = call_observers.head;
        for (size_t i = 0; i < observer_count; i++, element = element->next) {
            const vorn_observer_fcall_handlers handlers = (*reinterpret_cast<vorn_observer_fcall_init*>(element->data))(frame);
            begin.append(reinterpret_cast<void*>(handlers.begin));
            end.append(reinterpret_cast<void*>(handlers.end));
        }
        std::reverse(end.slots, end.slots + end.size()); // the last to begin is the first to end
    }
};

bool can_be_observed(const vorn_function* function)
{
    return vorn_observer_fcall_op_array_extension != -1 && !(function->common.fn_flags & VORN_FN_CALL_VIA_TRAMPOLINE);
}

void enter(vorn_execute_data* frame)
{
    if (!can_be_observed(frame->func)) return;
    const bool unwinds = frame->opline->opcode == VORN_HANDLE_EXCEPTION;
    observed_function function(frame->func);
    if (function.begin.is_unknown()) function.ask_factories(frame);
    if (!function.end.is_empty()) {
        frame->This.type_info |= VORN_CALL_OBSERVED;
        if (!first_observed) first_observed = frame;
        current_observed = frame;
    }
    function.begin.call<vorn_observer_fcall_begin_handler>(frame);
    if (!unwinds && frame->opline->opcode == VORN_HANDLE_EXCEPTION) vorn_abandon_instruction(frame);
}

bool awaits_end(const vorn_execute_data* frame) { return vorn_frame_runs_user_code(frame) && (frame->This.type_info & VORN_CALL_OBSERVED); }

/// True once for each frame that began, even if a handler leaves by a jump.
bool has_ended(vorn_execute_data* frame)
{
    const bool awaited = awaits_end(frame);
    frame->This.type_info &= ~VORN_CALL_OBSERVED;
    return awaited;
}

vorn_execute_data* next_observed(const vorn_execute_data* frame)
{
    vorn_execute_data* outer = frame->prev_execute_data;
    while (outer && !awaits_end(outer)) outer = outer->prev_execute_data;
    return outer;
}

/// The frame runs no longer.
void leave(vorn_execute_data* frame)
{
    if (frame == first_observed)
        first_observed = current_observed = nullptr;
    else
        current_observed = next_observed(frame);
}

} // namespace

void vorn_observer_fcall_register(vorn_observer_fcall_init factory) { vorn_llist_add_element(&call_observers, &factory); }
void vorn_observer_error_register(vorn_observer_error_cb callback) { vorn_llist_add_element(&error_observers, &callback); }

void vorn_observer_startup()
{
    vorn_llist_init(&call_observers, sizeof(vorn_observer_fcall_init), nullptr, true);
    vorn_llist_init(&error_observers, sizeof(vorn_observer_error_cb), nullptr, true);
    vorn_observer_fcall_op_array_extension = -1;
}

void vorn_observer_post_startup()
{
    observer_count = call_observers.count;
    if (!observer_count) return;
    vorn_observer_fcall_op_array_extension = vorn_get_op_array_extension_handles("Vorn Observer", int(observer_count) * 2);
    // The engine's own instructions were given their handlers before anybody knew that there are observers.
    vorn_vm_set_opcode_handler(&executor_globals.call_trampoline_op);
    for (vorn_op& op : executor_globals.exception_op) vorn_vm_set_opcode_handler(&op);
}

void vorn_observer_activate() { first_observed = current_observed = nullptr; }
void vorn_observer_deactivate() { }

void vorn_observer_shutdown()
{
    vorn_llist_destroy(&call_observers);
    vorn_llist_destroy(&error_observers);
}

void vorn_observer_fcall_begin(vorn_execute_data* frame)
{
    // A generator's body begins when it is resumed.
    if (!(frame->func->common.fn_flags & VORN_FN_GENERATOR)) enter(frame);
}
void vorn_observer_generator_resume(vorn_execute_data* frame) { enter(frame); }
void vorn_observer_generator_rest(vorn_execute_data* frame)
{
    if (has_ended(frame)) leave(frame);
}

void vorn_observer_fcall_end(vorn_execute_data* frame, qval* return_value)
{
    if (!has_ended(frame)) return;
    observed_function(frame->func).end.call<vorn_observer_fcall_end_handler>(frame, return_value);
    leave(frame);
}

void vorn_observer_before_jump()
{
    for (vorn_execute_data* frame = current_observed; frame; frame = frame->prev_execute_data) frame->prev_execute_data = next_observed(frame);
}
void vorn_observer_fcall_end_all()
{
    for (vorn_execute_data* frame = current_observed; frame; frame = frame->prev_execute_data)
        guarded([=] { vorn_observer_fcall_end(frame, nullptr); });
    first_observed = current_observed = nullptr;
}

void vorn_observer_error_notify(int type, const char* file, uint32_t line, vorn_string* message)
{
    for (vorn_llist_element* element = error_observers.head; element; element = element->next)
        (*reinterpret_cast<vorn_observer_error_cb*>(element->data))(type, file, line, message);
}
