/* The script's error and exception handlers. Setting one pushes the one in force, which keeps its reference on the stack. */
#include "Vorn/api/argument_errors.h"
#include "Vorn/api/core/functions.h"
#include "Vorn/base/errors.h"

namespace {

void push_handler(vorn_stack* stack, qval* handler, callable& callback, qval* previous)
{
    qval chosen;
    qval_set_undef(&chosen);
    if (callback) vorn_keep_callable(&chosen, &callback.info.function_name);
    vorn_stack_push(stack, handler);
    if (handler->type != QVAL_TYPE_UNDEF) qval_copy(previous, vorn_callable_as_given(handler));
    qval_copy_value(handler, &chosen);
}

/// False when nothing was saved: no handler is left then. Releasing the old one can run a destructor.
bool pop_handler(vorn_stack* stack, qval* handler)
{
    const auto* top = static_cast<const qval*>(vorn_stack_top(stack));
    if (!top) {
        qval_clear(handler);
        return false;
    }
    const qval saved = *top;
    vorn_stack_del_top(stack);
    qval_replace(handler, &saved);
    return true;
}

} // namespace

void core::set_error_handler(callable& callback, std::optional<int64_t> error_levels, qval* result)
{
    vorn_stack* masks = &executor_globals.user_error_handlers_error_reporting;
    vorn_stack_push(masks, &executor_globals.user_error_handler_error_reporting);
    on_bailout undo([=] { vorn_stack_del_top(masks); });
    push_handler(&executor_globals.user_error_handlers, &executor_globals.user_error_handler, callback, result);
    if (callback) executor_globals.user_error_handler_error_reporting = int32_t(error_levels.value_or(E_ALL));
    executor_globals.user_error_handler_level++;
}

bool core::restore_error_handler()
{
    executor_globals.user_error_handler_level--;
    vorn_stack* masks = &executor_globals.user_error_handlers_error_reporting;
    if (const auto* mask = static_cast<const int32_t*>(vorn_stack_top(masks))) {
        executor_globals.user_error_handler_error_reporting = *mask;
        vorn_stack_del_top(masks);
    }
    pop_handler(&executor_globals.user_error_handlers, &executor_globals.user_error_handler);
    return true;
}

void core::set_exception_handler(callable& callback, qval* result)
{
    push_handler(&executor_globals.user_exception_handlers, &executor_globals.user_exception_handler, callback, result);
}

bool core::restore_exception_handler()
{
    pop_handler(&executor_globals.user_exception_handlers, &executor_globals.user_exception_handler);
    return true;
}

bool core::trigger_error(vorn_string* message, std::optional<int64_t> error_level)
{
    const int64_t level = error_level.value_or(E_USER_NOTICE);
    if (level == E_USER_ERROR || level == E_USER_WARNING || level == E_USER_NOTICE || level == E_USER_DEPRECATED) {
        vorn_error(int(level), "%s", message->val);
        return true;
    }
    vorn_argument_value_error(2, "must be one of E_USER_ERROR, E_USER_WARNING, E_USER_NOTICE, or E_USER_DEPRECATED");
    return false;
}
