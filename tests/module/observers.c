/* A module with two call observers, of which the second only cares for names in capitals, and an error observer. */
#include <stdio.h>

#include "qel_module.h"

static const char* name_of(vorn_execute_data* frame) { return frame->func->common.function_name ? frame->func->common.function_name->val : "main"; }

static void begin_first(vorn_execute_data* frame) { vorn_printf("(1 %s ", name_of(frame)); }
static void begin_second(vorn_execute_data* frame) { vorn_printf("(2 %s ", name_of(frame)); }
static void end(const char* observer, vorn_execute_data* frame, qval* value)
{
    vorn_printf("%s %s%s) ", observer, name_of(frame), !value ? " aborted" : value->type == QVAL_TYPE_LONG ? " int" : "");
}
static void end_first(vorn_execute_data* frame, qval* value) { end("1", frame, value); }
static void end_second(vorn_execute_data* frame, qval* value) { end("2", frame, value); }

static vorn_observer_fcall_handlers first(vorn_execute_data* frame)
{
    vorn_printf("[asked for %s] ", name_of(frame));
    return (vorn_observer_fcall_handlers){ begin_first, end_first };
}
static vorn_observer_fcall_handlers second(vorn_execute_data* frame)
{
    char initial = *name_of(frame);
    if (initial < 'A' || initial > 'Z') return (vorn_observer_fcall_handlers){ NULL, NULL };
    return (vorn_observer_fcall_handlers){ begin_second, end_second };
}

static void see_error(int type, const char* file, uint32_t line, vorn_string* message)
{
    (void)file;
    vorn_printf("[error %d on %u: %s] ", type, line, message->val);
}

static int start(int type, int module_number)
{
    (void)type, (void)module_number;
    vorn_observer_fcall_register(first);
    vorn_observer_fcall_register(second);
    vorn_observer_error_register(see_error);
    return 0;
}

static vorn_module_entry observers_module = {
    .size = sizeof(vorn_module_entry),
    .vorn_api = VORN_MODULE_API_NO,
    .name = "observers",
    .module_startup_func = start,
    .version = "1.0",
    .build_id = VORN_MODULE_BUILD_ID,
};

__attribute__((visibility("default"))) vorn_module_entry* get_module(void) { return &observers_module; }
