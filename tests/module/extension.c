/* An engine extension: it sees what is compiled, every statement, and calls. */
#include "qel_module.h"

#include <stdio.h>
#include <unistd.h>

static int kind, errors; /* the program closes its own standard error before */
static void close_watch(vorn_resource* watch)
{
    (void)watch;
    dprintf(errors, " closed");
}

static int start(vorn_extension* extension)
{
    (void)extension;
    errors = dup(2);
    kind = vorn_register_list_destructors_ex(close_watch, NULL, "watch", 0);
    compiler_globals.compiler_options |= VORN_COMPILE_EXTENDED_STMT | VORN_COMPILE_EXTENDED_FCALL;
    return 0;
}
/* What a request begins with: a resource, an object in a variable, and what a script of the extension's own declares. */
static void begin(void)
{
    qval watched;
    vorn_register_resource(NULL, kind);
    object_init(&watched);
    vorn_hash_str_update(&executor_globals.symbol_table, "watched", 7, &watched);
    vorn_eval_string("class Count { static $calls = 0; } const STEP = 5;"
                     "function counted() { static $n = 0; $n += STEP; Count::$calls++; return $n . strrev(Count::$calls); } counted();", NULL, "own script");
}
static void compiled(vorn_op_array* code) { vorn_printf("[%s]", code->function_name ? code->function_name->val : "file"); }
static void statement(vorn_execute_data* frame) { vorn_printf(" %u:", frame->opline->lineno); }
static void before_call(vorn_execute_data* frame)
{
    (void)frame;
    vorn_printf("(");
}
static void after_call(vorn_execute_data* frame)
{
    (void)frame;
    vorn_printf(")");
}

#ifndef API_NO
#define API_NO VORN_EXTENSION_API_NO
#endif
#define EXPORT __attribute__((visibility("default")))
EXPORT vorn_extension_version_info extension_version_info = { API_NO, VORN_EXTENSION_BUILD_ID };
EXPORT vorn_extension vorn_extension_entry = {
    .name = "Watcher",
    .version = "1.0",
    .author = "its makers",
    .URL = "nowhere",
    .copyright = "nobody",
    .startup = start,
    .activate = begin,
    .op_array_handler = compiled,
    .statement_handler = statement,
    .fcall_begin_handler = before_call,
    .fcall_end_handler = after_call,
};
