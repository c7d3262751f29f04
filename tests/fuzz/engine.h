/* The engine for fuzz targets: started once, one request for each input, output and errors go nowhere. */
#pragma once

#include <sanitizer/lsan_interface.h>

#include "Vorn/api/engine.h"
#include "Vorn/api/modules.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/string.h"
#include "Vorn/compiler/op_array.h"
#include "Vorn/objects/exceptions.h"
#include "Vorn/objects/gc.h"
#include "main/format.h"

/// A target that needs a module says so before the first input.
inline vorn_module_entry* fuzzed_module = nullptr;

inline size_t print_nothing(const char*, ...) { return 0; }

inline bool start_engine()
{
    const __lsan::ScopedDisabler kept_for_good;
    vorn_utility_functions functions = {};
    functions.error_function = [](int type, const char*, uint32_t, vorn_string*) {
        if (type & VORN_FATAL_ERRORS && !(type & E_NO_BAILOUT)) vorn_bailout();
    };
    functions.printf_function = print_nothing;
    functions.write_function = [](const char*, size_t length) { return length; };
    functions.printf_to_smart_string_function = qel_printf_to_smart_string;
    functions.printf_to_smart_str_function = qel_printf_to_smart_str;
    vorn_startup(&functions);
    vorn_register_engine_ini_entries();
    if (fuzzed_module) vorn_register_internal_module(fuzzed_module);
    vorn_startup_modules();
    vorn_collect_module_handlers();
    vorn_post_startup();
    vorn_interned_strings_switch_storage(true);
    return true;
}

template <typename Body> int in_request(Body body)
{
    static bool started = start_engine();
    vorn_interned_strings_activate();
    vorn_activate();
    vorn_activate_modules();
    const bool finished = guarded(body);
    vorn_clear_exception();
    vorn_call_destructors();
    guarded([] {
        vorn_symtable_clean(&executor_globals.symbol_table);
        gc_collect_cycles();
    });
    vorn_close_resources();
    vorn_deactivate_modules();
    vorn_deactivate();
    vorn_interned_strings_deactivate();
    shutdown_memory_manager(!finished, false); // USE_TRACKED_ALLOC=1 reports what is left
    return started ? 0 : -1;
}
