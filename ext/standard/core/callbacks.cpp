/* Calling functions by name, reading constants by name, printing values and source text. */
#include "Vorn/api/argument_errors.h"
#include "Vorn/api/call.h"
#include "Vorn/api/classes.h"
#include "Vorn/api/constants.h"
#include "Vorn/api/function.h"
#include "Vorn/api/ini.h"
#include "Vorn/api/print.h"
#include "Vorn/base/hash.h"
#include "Vorn/language/highlight.h"
#include "Vorn/language/source.h"
#include "main/output.h"
#include "main/paths.h"
#include "main/services.h"

namespace {

void constant(vorn_string* name, qval* result)
{
    vorn_class_entry* scope = vorn_get_executed_scope();
    const qval* value = vorn_get_constant_ex(name, scope, VORN_LOOKUP_EXCEPTION);
    if (!value) return;
    qval_copy_or_duplicate(result, value);
    if (result->type == QVAL_TYPE_CONSTANT_AST) qval_update_constant_ex(result, scope);
}

// --- Calls

/// The result is null when nothing was called, or when it threw.
void call(callable& callback, qval* result)
{
    qval returned;
    qval_set_undef(&returned);
    callback.info.retval = &returned;
    if (vorn_call_function(&callback.info, &callback.cache) != 0 || returned.type == QVAL_TYPE_UNDEF) return;
    qval_copy_deref(result, &returned);
    qval_release(&returned);
}

void call_user_func(callable& callback, arguments given, qval* result)
{
    callback.info.params = given.values;
    callback.info.param_count = given.count;
    callback.info.named_params = given.named;
    call(callback, result);
}

void call_user_func_array(callable& callback, vorn_array* values, qval* result)
{
    callback.info.named_params = values; // integer keys are positions
    call(callback, result);
}

/// static:: in the callee means what it means in the caller, when the caller's class descends from the callee's.
void keep_called_class(callable& callback)
{
    vorn_class_entry* called = vorn_get_called_scope(executor_globals.current_execute_data);
    vorn_class_entry* scope = callback.cache.calling_scope;
    if (called && scope && instanceof_function(called, scope)) callback.cache.called_scope = called;
}

void forward_static_call(vorn_execute_data* frame, callable& callback, std::span<qval> values, qval* result)
{
    const vorn_execute_data* caller = frame->prev_execute_data; // without a function when the engine calls
    if (!caller || !caller->func || !caller->func->common.scope) {
        vorn_throw_error(nullptr, "Cannot call forward_static_call() when no class scope is active");
        return;
    }
    callback.info.params = values.data();
    callback.info.param_count = uint32_t(values.size());
    keep_called_class(callback);
    call(callback, result);
}

void forward_static_call_array(callable& callback, vorn_array* values, qval* result)
{
    qval list;
    qval_set_array(&list, values);
    vorn_fcall_info_args(&callback.info, &list);
    keep_called_class(callback);
    call(callback, result);
    vorn_fcall_info_args_clear(&callback.info, true);
}

// --- Printing

void print_r(qval* value, bool return_text, qval* result)
{
    if (return_text)
        qval_set_string(result, vorn_print_qval_r_to_str(value, 0));
    else {
        vorn_print_qval_r(value, 0);
        qval_set_bool(result, true);
    }
}

/// Runs `print`, whose output is printed or becomes the result. False when it fails.
template <typename Print> void show(bool return_text, qval* result, Print print)
{
    if (!return_text) return qval_set_bool(result, print());
    qel_output_start_default();
    if (print()) {
        qel_output_get_contents(result);
        qel_output_discard();
    } else {
        qel_output_end();
        qval_set_bool(result, false);
    }
}

void show_file(path filename, bool return_text, qval* result)
{
    if (qel_check_open_basedir(filename) != 0) return qval_set_bool(result, false);
    show(return_text, result, [=] {
        vorn_highlight_colours colours;
        qel_get_highlight_struct(&colours);
        return highlight_file(filename, &colours) == 0;
    });
}

void show_string(vorn_string* text, bool return_text, qval* result)
{
    show(return_text, result, [=] {
        temporarily reporting(executor_globals.error_reporting, E_ERROR);
        vorn_highlight_colours colours;
        qel_get_highlight_struct(&colours);
        char* description = vorn_make_compiled_string_description("highlighted code");
        qval source;
        qval_set_string(&source, vorn_string_hold(text));
        highlight_string(&source, &colours, description);
        qval_release(&source);
        _efree(description);
        return true;
    });
}

void strip_whitespace(path filename, qval* result)
{
    show(true, result, [=] {
        vorn_file_handle handle;
        vorn_stream_init_filename(&handle, filename);
        vorn_lexical_state state;
        vorn_save_lexical_state(&state);
        const bool opened = open_file_for_scanning(&handle) == 0;
        if (opened) vorn_strip();
        vorn_destroy_file_handle(&handle);
        vorn_restore_lexical_state(&state);
        return opened;
    });
    if (result->type == QVAL_TYPE_FALSE) qval_set_string(result, vorn_empty_string);
}

} // namespace

void qel_get_highlight_struct(vorn_highlight_colours* colours)
{
    auto colour = [](const char* name) { return vorn_ini_string(name, strlen(name), 0); };
    *colours = { colour("highlight.html"), colour("highlight.comment"), colour("highlight.default"), colour("highlight.string"),
        colour("highlight.keyword") };
}

extern constexpr vorn_function_entry callback_functions[] = {
    fn<"constant(string $name): mixed", constant>,
    fn<"call_user_func(callable $callback, mixed ...$args): mixed", call_user_func>,
    fn<"call_user_func_array(callable $callback, array $args): mixed", call_user_func_array>,
    fn<"forward_static_call(callable $callback, mixed ...$args): mixed", forward_static_call>,
    fn<"forward_static_call_array(callable $callback, array $args): mixed", forward_static_call_array>,
    fn<"print_r(mixed $value, bool $return = false): string|bool", print_r>,
    fn<"highlight_file(string $filename, bool $return = false): string|bool", show_file>,
    fn<"show_source(string $filename, bool $return = false): string|bool", show_file>,
    fn<"highlight_string(string $string, bool $return = false): string|bool", show_string>,
    fn<"qel_strip_whitespace(string $filename): string", strip_whitespace>,
    {},
};
