/* The engine's own ini directives. */
#include <stdlib.h>

#include "Vorn/api/engine.h"
#include "Vorn/api/ini.h"
#include "Vorn/api/signals.h"
#include "Vorn/language/multibyte.h"
#include "Vorn/objects/gc.h"

namespace {

int on_error_reporting(vorn_ini_entry*, vorn_string* value, void*, void*, void*, int)
{
    executor_globals.error_reporting = value ? atoi(value->val) : E_ALL;
    return 0;
}

/// -1 leaves assertions out of compiled code, so it cannot change while code that was compiled otherwise runs.
int on_assertions(vorn_ini_entry*, vorn_string* value, void*, void*, void*, int stage)
{
    const int64_t wanted = value ? strtoll(value->val, nullptr, 10) : 0, current = executor_globals.assertions;
    if (stage != VORN_INI_STAGE_STARTUP && stage != VORN_INI_STAGE_SHUTDOWN && wanted != current && (wanted < 0 || current < 0)) {
        vorn_error(E_WARNING, "vorn.assertions may be completely enabled or disabled only in qel.ini");
        return -1;
    }
    executor_globals.assertions = wanted;
    return 0;
}

int on_enable_gc(vorn_ini_entry*, vorn_string* value, void*, void*, void*, int)
{
    gc_enable(value && vorn_ini_parse_bool(value));
    return 0;
}

void display_enable_gc(vorn_ini_entry* entry, int kind)
{
    const bool was_changed = kind == VORN_INI_DISPLAY_ORIG && entry->modified;
    const bool on = was_changed ? entry->saved_value && vorn_ini_parse_bool(entry->saved_value) : gc_enabled();
    vorn_write(on ? "On" : "Off", on ? 2 : 3);
}

int on_script_encoding(vorn_ini_entry*, vorn_string* value, void*, void*, void*, int)
{
    if (!compiler_globals.multibyte) return -1;
    if (!vorn_multibyte_get_functions()) return 0;
    return vorn_multibyte_set_script_encoding_by_string(value ? value->val : nullptr, value ? value->len : 0);
}

int on_string_param_max_len(vorn_ini_entry*, vorn_string* value, void*, void*, void*, int)
{
    const int64_t length = value ? strtoll(value->val, nullptr, 10) : 0;
    if (length < 0 || length > 1000000) return -1;
    executor_globals.exception_string_param_max_len = length;
    return 0;
}

const vorn_ini_entry_def directives[] = {
    VORN_INI_ROW("error_reporting", nullptr, VORN_INI_ALL, on_error_reporting, nullptr),
    VORN_INI_ROW("vorn.assertions", "1", VORN_INI_ALL, on_assertions, nullptr),
    VORN_INI_ROW("vorn.enable_gc", "1", VORN_INI_ALL, on_enable_gc, display_enable_gc),
    VORN_INI_BOOLEAN("vorn.multibyte", "0", VORN_INI_PERDIR, multibyte, compiler_globals),
    VORN_INI_ROW("vorn.script_encoding", nullptr, VORN_INI_ALL, on_script_encoding, nullptr),
    VORN_INI_BOOLEAN("vorn.detect_unicode", "1", VORN_INI_ALL, detect_unicode, compiler_globals),
    VORN_INI_BOOLEAN("vorn.signal_check", "0", VORN_INI_SYSTEM, check, vorn_signal_globals),
    VORN_INI_BOOLEAN("vorn.exception_ignore_args", "0", VORN_INI_ALL, exception_ignore_args, executor_globals),
    VORN_INI_ROW("vorn.exception_string_param_max_len", "15", VORN_INI_ALL, on_string_param_max_len, nullptr),
    {},
};

} // namespace

void vorn_register_engine_ini_entries() { vorn_register_ini_entries(directives, 0); }

void vorn_enable_gc_displayer(vorn_ini_entry*, int)
{
    if (gc_enabled())
        vorn_write("On", 2);
    else
        vorn_write(VORN_LITERAL("Off"));
}
