/* What a script may settle for its own request: how long it runs, and who is asked before its headers go out. */
#include "Vorn/api/function.h"
#include "Vorn/api/ini.h"
#include "Vorn/api/print.h"
#include "main/lifecycle.h"

namespace {

bool set_time_limit(int64_t seconds)
{
    vorn_string *name = vorn_string_from_text("max_execution_time"), *value = vorn_strpprintf(0, "%ld", seconds);
    const bool accepted = vorn_alter_ini_entry_ex(name, value, VORN_INI_USER, VORN_INI_STAGE_RUNTIME, false) == 0;
    vorn_string_release(name);
    vorn_string_release(value);
    return accepted;
}

/// Called once, just before the response headers are sent.
bool header_register_callback(callable& callback)
{
    qval function;
    vorn_keep_callable(&function, &callback.info.function_name);
    qval_replace(&sapi_globals.callback_func, &function);
    return true;
}

} // namespace

extern "C" const vorn_function_entry qel_runtime_functions[] = {
    fn<"set_time_limit(int $seconds): bool", set_time_limit>,
    fn<"header_register_callback(callable $callback): bool", header_register_callback>,
    {},
};
