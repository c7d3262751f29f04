/* The engine alone: a program that links Vorn/ and nothing of the runtime core but the formatter, and runs one script.

       qel-engine FILE
       qel-engine -r CODE

   It proves that the engine needs no more of its surroundings than the callbacks below, and serves to try the engine by itself. */
#include <stdio.h>
#include <string.h>
#include <unistd.h>

#include "Vorn/api/engine.h"
#include "Vorn/api/modules.h"
#include "Vorn/api/paths.h"
#include "Vorn/base/alloc.h"
#include "Vorn/base/string.h"
#include "Vorn/compiler/auto_globals.h"
#include "Vorn/compiler/compile_source.h"
#include "Vorn/language/ast.h"
#include "Vorn/language/source.h"
#include "Vorn/objects/exceptions.h"
#include "Vorn/vm/execute.h"
#include "main/format.h"

namespace {

size_t write_to_output(const char* bytes, size_t length) { return fwrite(bytes, 1, length, stdout); }

size_t print_to_output(const char* format, ...)
{
    smart_str text = {};
    va_list arguments;
    va_start(arguments, format);
    qel_printf_to_smart_str(&text, format, arguments);
    va_end(arguments);
    size_t length = text.s ? text.s->len : 0;
    if (text.s) {
        write_to_output(text.s->val, length);
        _efree(text.s);
    }
    return length;
}

void report_error(int type, const char* file, uint32_t line, vorn_string* message)
{
    const char* label = "Error";
#define LABEL(name, value, text, priority) \
    if ((type & E_ALL) == name) label = text;
    VORN_ERROR_TYPES(LABEL)
#undef LABEL
    if (type & (VORN_FATAL_ERRORS | executor_globals.error_reporting))
        print_to_output("\n%s: %s in %s on line %u\n", label, message->val, file, line);
    if (!(type & E_NO_BAILOUT) && (type & VORN_FATAL_ERRORS)) {
        executor_globals.exit_status = 255;
        vorn_bailout();
    }
}

int run(const char* file, const char* code)
{
    vorn_interned_strings_activate();
    vorn_activate();
    vorn_activate_auto_globals();
    bool finished = guarded([&] {
        if (code) {
            qval source;
            qval_set_new_string(&source, vorn_string_init(code, strlen(code), false));
            vorn_op_array* op_array = vorn_compile_string(&source, "Command line code");
            if (op_array) vorn_execute(op_array, nullptr);
            if (executor_globals.exception) vorn_exception_error(executor_globals.exception, E_ERROR);
        } else {
            vorn_file_handle handle;
            vorn_stream_init_filename(&handle, file);
            vorn_execute_scripts(VORN_REQUIRE, nullptr, 1, &handle);
            if (executor_globals.exception) vorn_exception_error(executor_globals.exception, E_ERROR); // a script that does not parse
        }
    });
    if (finished) vorn_call_destructors();
    int status = executor_globals.exit_status;
    vorn_close_resources();
    vorn_deactivate();
    vorn_interned_strings_deactivate();
    virtual_cwd_deactivate();
    shutdown_memory_manager(false, false);
    return status;
}

} // namespace

int main(int count, char** words)
{
    if (count > 2 && !strcmp(words[1], "-n")) { // there is no configuration here; accepted so that the test runner can call this program, too
        words++;
        count--;
    }
    const char* code = count == 3 && !strcmp(words[1], "-r") ? words[2] : nullptr;
    if (count != 2 && !code) {
        fprintf(stderr, "Usage: %s FILE | -r CODE\n", words[0]);
        return 1;
    }
    vorn_utility_functions functions = {};
    functions.error_function = report_error;
    functions.printf_function = print_to_output;
    functions.write_function = write_to_output;
    functions.printf_to_smart_string_function = qel_printf_to_smart_string;
    functions.printf_to_smart_str_function = qel_printf_to_smart_str;
    vorn_startup(&functions);
    vorn_register_engine_ini_entries();
    vorn_startup_modules();
    vorn_collect_module_handlers();
    if (vorn_post_startup() != 0) return 1;
    vorn_interned_strings_switch_storage(true);
    int status = run(words[1], code);
    vorn_interned_strings_switch_storage(false);
    vorn_shutdown();
    fflush(stdout);
    return status;
}
