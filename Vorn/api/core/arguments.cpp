/* Functions about the function that calls them: its arguments and variables. They need their caller's frame right behind their own,
   so a dynamic call is refused. */
#include "Vorn/api/argument_errors.h"
#include "Vorn/api/classes.h"
#include "Vorn/api/core/functions.h"
#include "Vorn/base/hash.h"

namespace {

bool is_function(const vorn_execute_data* frame) { return frame && frame->func && !(frame->This.type_info & VORN_CALL_CODE); }

} // namespace

int64_t core::func_num_args(vorn_execute_data* frame)
{
    vorn_execute_data* caller = frame->prev_execute_data;
    if (!is_function(caller)) {
        vorn_throw_error(nullptr, "func_num_args() must be called from a function context");
        return 0;
    }
    return vorn_refuse_dynamic_call(frame, "func_num_args()") ? -1 : int64_t(vorn_frame_num_args(caller));
}

void core::func_get_arg(vorn_execute_data* frame, int64_t position, qval* result)
{
    vorn_execute_data* caller = frame->prev_execute_data;
    if (position < 0)
        vorn_argument_value_error(1, "must be greater than or equal to 0");
    else if (!is_function(caller))
        vorn_throw_error(nullptr, "func_get_arg() cannot be called from the global scope");
    else if (vorn_refuse_dynamic_call(frame, "func_get_arg()"))
        return;
    else if (position >= vorn_frame_num_args(caller))
        vorn_argument_value_error(1, "must be less than the number of the arguments passed to the currently executed function");
    else
        core::copy_argument(result, vorn_frame_argument(caller, uint32_t(position)));
}

vorn_array* core::func_get_args(vorn_execute_data* frame)
{
    vorn_execute_data* caller = frame->prev_execute_data;
    if (!is_function(caller)) {
        vorn_throw_error(nullptr, "func_get_args() cannot be called from the global scope");
        return nullptr;
    }
    if (vorn_refuse_dynamic_call(frame, "func_get_args()")) return nullptr;
    const uint32_t count = vorn_frame_num_args(caller);
    if (!count) return VORN_EMPTY_ARRAY;
    vorn_array* array = vorn_new_packed_array(count);
    for (uint32_t i = 0; i < count; i++) core::copy_argument(vorn_packed_next(array), vorn_frame_argument(caller, i));
    return array;
}

vorn_array* core::get_defined_vars(vorn_execute_data* frame)
{
    if (vorn_refuse_dynamic_call(frame, "get_defined_vars()")) return nullptr;
    vorn_array* table = vorn_rebuild_symbol_table();
    return table ? vorn_array_dup(table) : VORN_EMPTY_ARRAY;
}
