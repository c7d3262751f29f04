/* The error core: chooses the place an error is reported at, gives the script's handler the first look, and else hands it to the
   runtime's callback, which decides whether the request ends. The throw family and the bailout live here, too.

   While the script's handler runs its slot is empty, so errors inside it go to the callback; and the compiler's state is parked,
   because the handler may include files in the middle of a compile. */
#include "Vorn/base/errors.h"

#include <stdlib.h>

#include "Vorn/api/call.h"
#include "Vorn/api/classes.h"
#include "Vorn/api/print.h"
#include "Vorn/base/hash.h"
#include "Vorn/compiler/compile.h"
#include "Vorn/language/source.h"
#include "Vorn/objects/exceptions.h"
#include "Vorn/objects/gc.h"
#include "Vorn/objects/observer.h"
#include "Vorn/objects/store.h"

vorn_error_callback vorn_error_cb;

namespace {

constexpr int location_types = E_ALL & ~(E_CORE_ERROR | E_CORE_WARNING);
constexpr int types_handlers_never_see = E_ERROR | E_PARSE | E_CORE_ERROR | E_CORE_WARNING | E_COMPILE_ERROR | E_COMPILE_WARNING;

bool is_single_type(int type) { return (type & (type - 1)) == 0; }

/// A fatal error must not hide the exception that is on its way: report that one first.
void report_pending_exception()
{
    vorn_execute_data* frame = executor_globals.current_execute_data;
    while (frame && !vorn_frame_runs_user_code(frame)) frame = frame->prev_execute_data;
    const vorn_op* interrupted = nullptr;
    if (frame && frame->opline->opcode == VORN_HANDLE_EXCEPTION) interrupted = executor_globals.opline_before_exception;
    vorn_exception_error(executor_globals.exception, E_WARNING);
    executor_globals.exception = nullptr;
    if (interrupted) frame->opline = interrupted;
}

void call_script_handler(int type, const char* file, uint32_t line, vorn_string* message)
{
    qval arguments[4], result, handler;
    qval_set_int(&arguments[0], type & E_ALL);
    qval_set_string(&arguments[1], vorn_string_hold(message));
    if (file)
        qval_set_text(&arguments[2], file);
    else
        qval_set_null(&arguments[2]);
    qval_set_int(&arguments[3], line);

    qval_copy_value(&handler, &executor_globals.user_error_handler);
    qval_set_undef(&executor_globals.user_error_handler);
    const int32_t level = executor_globals.user_error_handler_level;
    // A handler that changed which handler is in force means it, also when it left none.
    const auto is_wanted_back
        = [=] { return executor_globals.user_error_handler.type == QVAL_TYPE_UNDEF && executor_globals.user_error_handler_level == level; };
    on_bailout put_back([=] {
        if (is_wanted_back()) qval_copy_value(&executor_globals.user_error_handler, &handler);
    });
    vorn_compile_state compile;
    vorn_suspend_compile(&compile);

    if (call_user_function(nullptr, &handler, &result, 4, arguments) == 0) {
        if (result.type != QVAL_TYPE_UNDEF) {
            if (result.type == QVAL_TYPE_FALSE) vorn_error_cb(type, file, line, message);
            qval_release(&result);
        }
    } else if (!executor_globals.exception)
        vorn_error_cb(type, file, line, message);

    vorn_resume_compile(&compile);
    qval_release(&arguments[2]);
    qval_release(&arguments[1]);
    if (is_wanted_back())
        qval_copy_value(&executor_globals.user_error_handler, &handler);
    else
        qval_release(&handler);
}

bool script_handler_wants(int type)
{
    return executor_globals.user_error_handler.type != QVAL_TYPE_UNDEF && executor_globals.user_error_handler_error_reporting & type
        && executor_globals.error_handling == VORN_ERRORS_NORMAL && !(type & types_handlers_never_see);
}

bool inside_eval()
{
    const vorn_execute_data* frame = executor_globals.current_execute_data;
    return frame && vorn_frame_runs_user_code(frame) && frame->opline->opcode == VORN_INCLUDE_OR_EVAL && frame->opline->extended_value == VORN_EVAL;
}

void raise(int type, const char* format, va_list arguments)
{
    const char* file;
    uint32_t line;
    vorn_get_error_location(type, &file, &line);
    vorn_error_vformat(type, file, line, format, arguments);
}

/// The line is the caller's, also when the file is not.
void raise_at(int type, const char* file, uint32_t line, const char* format, va_list arguments)
{
    uint32_t ignored;
    if (!file) vorn_get_error_location(type, &file, &ignored);
    vorn_error_vformat(type, file, line, format, arguments);
}

void throw_formatted(vorn_class_entry* exception_class, const char* format, va_list arguments)
{
    vorn_throw_exception_string(exception_class, vorn_vstrpprintf(0, format, arguments), 0);
}

void throw_or_raise(vorn_class_entry* exception_class, const char* format, va_list arguments)
{
    // A module sets this marker to learn whether something would work, without an exception.
    if (executor_globals.exception == reinterpret_cast<vorn_object*>(-1)) return;
    if (vorn_is_executing() && !vorn_is_compiling())
        throw_formatted(exception_class, format, arguments);
    else
        raise(E_ERROR, format, arguments);
}

} // namespace

void vorn_get_error_location(int type, const char** file, uint32_t* line)
{
    *file = "Unknown";
    *line = 0;
    if (!(type & location_types) || !is_single_type(type)) return;
    if (vorn_is_compiling()) {
        if (vorn_string* name = vorn_get_compiled_filename()) *file = name->val;
        *line = uint32_t(vorn_get_compiled_lineno());
    } else if (vorn_is_executing()) {
        const char* name = vorn_get_executed_filename();
        if (*name == '[') return; // "[no active file]"
        *file = name;
        *line = vorn_get_executed_lineno();
    }
}

void vorn_error_dispatch(int type, const char* file, uint32_t line, vorn_string* message)
{
    const int plain_type = type & E_ALL;
    if (!file) file = "Unknown";
    if (executor_globals.exception && type & VORN_FATAL_ERRORS && is_single_type(type)) report_pending_exception();
    vorn_observer_error_notify(plain_type, file, line, message);
    if (script_handler_wants(plain_type))
        call_script_handler(type, file, line, message);
    else
        vorn_error_cb(type, file, line, message);
    if (plain_type == E_PARSE && !inside_eval()) executor_globals.exit_status = 255;
}

void vorn_error_vformat(int type, const char* file, uint32_t line, const char* format, va_list arguments)
{
    vorn_string* message = vorn_vstrpprintf(0, format, arguments);
    vorn_error_dispatch(type, file, line, message);
    vorn_string_release(message);
}

void vorn_error_zstr(int type, vorn_string* message)
{
    const char* file;
    uint32_t line;
    vorn_get_error_location(type, &file, &line);
    vorn_error_dispatch(type, file, line, message);
}

void vorn_error(int type, const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    raise(type, format, arguments);
    va_end(arguments);
}

void vorn_error_at(int type, const char* file, uint32_t line, const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    raise_at(type, file, line, format, arguments);
    va_end(arguments);
}

void vorn_error_noreturn(int type, const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    raise(type, format, arguments);
    va_end(arguments);
    abort(); // the callback ends the request for every fatal type
}

void vorn_error_at_noreturn(int type, const char* file, uint32_t line, const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    raise_at(type, file, line, format, arguments);
    va_end(arguments);
    abort();
}

void vorn_throw_error(vorn_class_entry* exception_class, const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    throw_or_raise(exception_class ? exception_class : vorn_ce_error, format, arguments);
    va_end(arguments);
}

#define THROWER(function, exception_class)                   \
    void function(const char* format, ...)                   \
    {                                                        \
        va_list arguments;                                   \
        va_start(arguments, format);                         \
        throw_formatted(exception_class, format, arguments); \
        va_end(arguments);                                   \
    }
THROWER(vorn_type_error, vorn_ce_type_error)
THROWER(vorn_argument_count_error, vorn_ce_argument_count_error)
THROWER(vorn_value_error, vorn_ce_value_error)
#undef THROWER

void vorn_class_fetch_error(int fetch_flags, const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    if (fetch_flags & VORN_LOOKUP_EXCEPTION)
        throw_or_raise(vorn_ce_error, format, arguments);
    else
        raise(E_ERROR, format, arguments);
    va_end(arguments);
}

void vornerror(const char* message)
{
    compiler_globals.parse_error = false;
    if (!executor_globals.exception) vorn_throw_exception(vorn_ce_parse_error, message, 0);
}

void vorn_user_exception_handler()
{
    vorn_object* exception = executor_globals.exception;
    if (vorn_is_unwind_exit(exception)) return;
    executor_globals.exception = nullptr;
    executor_globals.exit_status = 255; // unless the handler exits with another one
    qval argument, result;
    qval_set_object(&argument, exception);
    if (call_user_function(nullptr, &executor_globals.user_exception_handler, &result, 1, &argument) != 0) {
        executor_globals.exception = exception;
        return;
    }
    qval_release(&result);
    if (vorn_object* thrown = executor_globals.exception) {
        executor_globals.exception = nullptr;
        vorn_object_release(thrown);
    }
    vorn_object_release(exception);
}

int vorn_settle_exception()
{
    if (!executor_globals.exception) return 0;
    if (executor_globals.user_exception_handler.type != QVAL_TYPE_UNDEF) vorn_user_exception_handler();
    if (executor_globals.exception) vorn_exception_error(executor_globals.exception, E_ERROR);
    return -1;
}

void vorn_output_debug_string(bool, const char*, ...) { }

const char* vorn_get_object_type(const vorn_class_entry* ce)
{
    if (ce->ce_flags & VORN_CLASS_TRAIT) return "trait";
    return ce->ce_flags & VORN_CLASS_INTERFACE ? "interface" : "class";
}

vorn_scope_end* vorn_scope_ends;

namespace {

vorn_scope_end* ends_outside_of_guard;

void end_scopes()
{
    while (vorn_scope_ends != ends_outside_of_guard) {
        vorn_scope_end* innermost = vorn_scope_ends;
        vorn_scope_ends = innermost->outer;
        innermost->run(innermost);
    }
}
} // namespace

void _vorn_bailout(const char* source_file, uint32_t source_line)
{
    if (!executor_globals.bailout) {
        vorn_output_debug_string(true, "%s(%d) : Bailed out without a bailout address!", source_file, source_line);
        exit(-1);
    }
    gc_protect(true);
    vorn_observer_before_jump();
    executor_globals.current_execute_data = nullptr;
    // Code that was jumped over cannot put these back.
    executor_globals.error_handling = VORN_ERRORS_NORMAL;
    executor_globals.exception_class = nullptr;
    executor_globals.fake_scope = nullptr;
    compiler_globals.unclean_shutdown = true;
    end_scopes();
    vorn_abandon_compile();
    longjmp(*executor_globals.bailout, -1);
}

bool vorn_guarded(void (*body)(void* context), void* context)
{
    jmp_buf point;
    jmp_buf* const outer = executor_globals.bailout;
    vorn_scope_end* const outer_ends = ends_outside_of_guard;
    executor_globals.bailout = &point;
    ends_outside_of_guard = vorn_scope_ends;
    const bool finished = setjmp(point) == 0;
    if (finished) body(context);
    executor_globals.bailout = outer;
    ends_outside_of_guard = outer_ends;
    return finished;
}
