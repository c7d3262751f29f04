/* assert(): what happens when an assertion fails, and the settings that say so. The compiler leaves the calls out while "vorn.assertions"
   is below 0, skips them while it is 0, and passes the asserted expression as text when the script gives no description. */
#include "Vorn/api/argument_errors.h"
#include "Vorn/api/call.h"
#include "Vorn/api/class_builder.h"
#include "Vorn/api/classes.h"
#include "Vorn/api/ini.h"
#include "Vorn/base/convert.h"
#include "Vorn/objects/exceptions.h"
#include "Vorn/objects/store.h"
#include "ext/standard/variables/variables.h"
#include "main/errors.h"

namespace {

struct {
    uint8_t active, bail, warning, exception;
    qval callback; // of this request; undefined: none
    char* configured_callback; // from the configuration, system memory
} assert_globals;

enum { ASSERT_ACTIVE = 1, ASSERT_CALLBACK, ASSERT_BAIL, ASSERT_WARNING, ASSERT_EXCEPTION };

vorn_class_entry* assertion_error;
constexpr class_description assertion_error_class = { .name = "AssertionError", .parent = &vorn_ce_error };

void set_callback(qval* value)
{
    qval callback;
    qval_set_undef(&callback);
    if (value && value->type != QVAL_TYPE_NULL) vorn_keep_callable(&callback, value);
    qval_replace(&assert_globals.callback, &callback);
}

void call_callback(vorn_string* description)
{
    qval arguments[4], callback, result;
    vorn_string* file = vorn_get_executed_filename_ex();
    qval_set_string(&arguments[0], file ? vorn_string_hold(file) : vorn_empty_string);
    qval_set_int(&arguments[1], vorn_get_executed_lineno());
    qval_set_null(&arguments[2]);
    if (description) qval_set_string(&arguments[3], description);
    qval_copy(&callback, &assert_globals.callback); // it may replace itself
    qval_set_undef(&result);
    call_user_function(nullptr, &callback, &result, description ? 4 : 3, arguments);
    qval_release(&result);
    qval_release(&callback);
    qval_release(&arguments[0]);
}

bool check(qval* assertion, qval* description)
{
    if (qval_is_true(assertion)) return true;
    if (description && description->type == QVAL_TYPE_OBJECT) {
        vorn_object_hold(description->obj);
        vorn_throw_exception_internal(description->obj);
        return false;
    }
    vorn_string* text = description && description->type == QVAL_TYPE_STRING ? description->str : nullptr;
    if (assert_globals.callback.type == QVAL_TYPE_UNDEF && assert_globals.configured_callback)
        qval_set_text(&assert_globals.callback, assert_globals.configured_callback);
    if (assert_globals.callback.type != QVAL_TYPE_UNDEF) call_callback(text);
    if (assert_globals.exception)
        vorn_throw_exception_string(assertion_error, text ? vorn_string_hold(text) : nullptr, E_ERROR);
    else if (assert_globals.warning && text)
        qel_error_docref(nullptr, E_WARNING, "%s failed", text->val);
    else if (assert_globals.warning)
        qel_error_docref(nullptr, E_WARNING, "Assertion failed");
    if (assert_globals.bail) {
        executor_globals.exit_status = 255;
        vorn_bailout();
    }
    return false;
}

/// While assertions are off, not even the arguments are checked.
void assert_if_active(vorn_execute_data* frame, qval* return_value)
{
    if (assert_globals.active)
        fn<"assert(mixed $assertion, Throwable|string|null $description = null): bool", check>.handler(frame, return_value);
    else
        qval_set_bool(return_value, true);
}

void assert_options(int64_t option, unchecked new_value, qval* return_value)
{
    if (option == ASSERT_CALLBACK) {
        if (assert_globals.callback.type != QVAL_TYPE_UNDEF)
            qval_copy(return_value, vorn_callable_as_given(&assert_globals.callback));
        else if (assert_globals.configured_callback)
            qval_set_text(return_value, assert_globals.configured_callback);
        if (new_value.value) set_callback(new_value.value);
        return;
    }
    const struct {
        int64_t option;
        const char* directive;
        uint8_t current;
    } rows[] = {
        { ASSERT_ACTIVE, "assert.active", assert_globals.active },
        { ASSERT_BAIL, "assert.bail", assert_globals.bail },
        { ASSERT_WARNING, "assert.warning", assert_globals.warning },
        { ASSERT_EXCEPTION, "assert.exception", assert_globals.exception },
    };
    for (const auto& row : rows) {
        if (row.option != option) continue;
        if (new_value.value) {
            vorn_string* text = qval_try_get_string_func(new_value.value);
            if (!text) return;
            vorn_string* name = vorn_string_from_text(row.directive);
            vorn_alter_ini_entry_ex(name, text, VORN_INI_USER, VORN_INI_STAGE_RUNTIME, false);
            vorn_string_release(name);
            vorn_string_release(text);
        }
        return qval_set_int(return_value, row.current);
    }
    vorn_argument_value_error(1, "must be an ASSERT_* constant");
}

int on_change_callback(vorn_ini_entry*, vorn_string* new_value, void*, void*, void*, int)
{
    const bool is_set = new_value && new_value->len;
    if (vorn_is_executing()) {
        qval name;
        if (is_set) qval_set_string(&name, new_value);
        set_callback(is_set ? &name : nullptr);
    } else {
        free(assert_globals.configured_callback);
        assert_globals.configured_callback = is_set ? vorn_strndup(new_value->val, new_value->len) : nullptr;
    }
    return 0;
}

const vorn_ini_entry_def directives[] = {
    VORN_INI_BOOLEAN("assert.active", "1", VORN_INI_ALL, active, assert_globals),
    VORN_INI_BOOLEAN("assert.bail", "0", VORN_INI_ALL, bail, assert_globals),
    VORN_INI_BOOLEAN("assert.warning", "1", VORN_INI_ALL, warning, assert_globals),
    VORN_INI_ROW("assert.callback", NULL, VORN_INI_ALL, on_change_callback, NULL),
    VORN_INI_BOOLEAN("assert.exception", "1", VORN_INI_ALL, exception, assert_globals),
    {},
};

constexpr constant_row constants[] = {
    { "ASSERT_ACTIVE", ASSERT_ACTIVE },
    { "ASSERT_CALLBACK", ASSERT_CALLBACK },
    { "ASSERT_BAIL", ASSERT_BAIL },
    { "ASSERT_WARNING", ASSERT_WARNING },
    { "ASSERT_EXCEPTION", ASSERT_EXCEPTION },
};

} // namespace

int assert_minit(int, int module_number)
{
    if (vorn_register_ini_entries(directives, module_number) != 0) return -1;
    register_constants(constants, module_number);
    assertion_error = register_class(assertion_error_class);
    return 0;
}
int assert_rshutdown(int, int)
{
    set_callback(nullptr);
    return 0;
}
int assert_mshutdown(int, int)
{
    free(assert_globals.configured_callback);
    assert_globals.configured_callback = nullptr;
    return 0;
}

extern constexpr vorn_function_entry assert_functions[] = {
    raw<"assert(mixed $assertion, Throwable|string|null $description = null): bool", assert_if_active>,
    fn<"assert_options(int $option, mixed $value = ?): mixed", assert_options>,
    {},
};
