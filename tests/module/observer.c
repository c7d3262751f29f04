/* A module that watches script functions begin and end, with what they return, and refuses two of them. */
#include "qel_module.h"

static const char* name_of(const vorn_execute_data* frame)
{
    return frame->func->common.function_name ? frame->func->common.function_name->val : "file";
}

static void begin(vorn_execute_data* frame)
{
    vorn_printf("<%s ", name_of(frame));
    if (!strcmp(name_of(frame), "refused")) vorn_throw_error(NULL, "not allowed");
}

static void end(vorn_execute_data* frame, qval* value)
{
    vorn_printf("%s:", name_of(frame));
    if (value)
        vorn_print_qval(value, 0);
    else
        vorn_printf("thrown");
    vorn_printf("> ");
    if (!strcmp(name_of(frame), "regretted")) vorn_throw_error(NULL, "not allowed");
    if (!strcmp(name_of(frame), "last")) vorn_error(E_ERROR, "no more");
}

static vorn_observer_fcall_handlers choose(vorn_execute_data* frame)
{
    const vorn_observer_fcall_handlers nobody = { NULL, NULL };
    const vorn_observer_fcall_handlers both = { begin, end };
    return !strcmp(name_of(frame), "unobserved") ? nobody : both;
}

static int start(int type, int module_number)
{
    (void)type, (void)module_number;
    vorn_observer_fcall_register(choose);
    return 0;
}

static vorn_module_entry observer_module = {
    .size = sizeof(vorn_module_entry),
    .vorn_api = VORN_MODULE_API_NO,
    .name = "observer",
    .module_startup_func = start,
    .version = "1.0",
    .build_id = VORN_MODULE_BUILD_ID,
};

__attribute__((visibility("default"))) vorn_module_entry* get_module(void) { return &observer_module; }
