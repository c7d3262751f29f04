/* The whole run-time for fuzz targets that are scripts: started once, one request for each input, which the script finds in $text. Output and
   errors go nowhere. */
#pragma once

#include <sanitizer/lsan_interface.h>

#include <string_view>

#include "Vorn/api/signals.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"
#include "Vorn/compiler/compile_source.h"
#include "Vorn/compiler/op_array.h"
#include "Vorn/vm/execute.h"
#include "main/lifecycle.h"

inline sapi_module_record front_end = {
    .name = "fuzz",
    .startup = [](sapi_module_record* record) { return qel_module_startup(record, nullptr, 0); },
    .write_unbuffered = [](const char*, size_t length) { return length; },
    .report_error = vorn_error,
    .log_message = [](const char*, int) {},
};

inline bool start_runtime()
{
    const __lsan::ScopedDisabler kept_for_good;
    static char settings[] = "display_errors=0\n";
    vorn_signal_startup();
    sapi_startup(&front_end);
    front_end.ini_ignore = true;
    front_end.ini_entries = settings;
    return front_end.startup(&front_end) == 0;
}

inline void run_with_text(std::string_view script, const uint8_t* data, size_t size)
{
    qval text, source;
    qval_set_new_string(&text, vorn_string_init((const char*)data, size, false));
    vorn_hash_str_update(&executor_globals.symbol_table, "text", 4, &text);
    qval_set_new_string(&source, vorn_string_init(script.data(), script.size(), false));
    vorn_op_array* op_array = vorn_compile_string(&source, "fuzz");
    qval_release_plain(&source);
    vorn_execute(op_array, nullptr);
    destroy_op_array(op_array);
    _efree(op_array);
}

/// USE_TRACKED_ALLOC=1 reports what a text leaves behind.
inline int run_script(std::string_view script, const uint8_t* data, size_t size)
{
    static const bool started = start_runtime();
    qel_request_startup();
    guarded([&] { run_with_text(script, data, size); });
    qel_request_shutdown(nullptr);
    return started ? 0 : -1;
}
