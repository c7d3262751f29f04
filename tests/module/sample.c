/* A small loadable module that does a little of everything a module can do, written against the one header. */
#include "qel_module.h"

#include <stdio.h>
#include <stdlib.h>

static struct sample_record {
    int64_t limit;
    const char* greeting;
    int requests;
} sample_globals;
static int le_counter;
static vorn_class_entry* counter_ce;

/* --- Functions */

static void sample_repeat(vorn_execute_data* frame, qval* return_value)
{
    vorn_string* text;
    int64_t times = 2;
    if (vorn_parse_parameters(vorn_frame_num_args(frame), "S|l", &text, &times) != 0) return;
    if (times < 0 || times > sample_globals.limit) {
        vorn_argument_value_error(2, "must be between 0 and %d", (int)sample_globals.limit);
        return;
    }
    vorn_string* result = vorn_string_alloc(text->len * (size_t)times, false);
    for (int64_t i = 0; i < times; i++) memcpy(result->val + text->len * (size_t)i, text->val, text->len);
    result->val[result->len] = 0;
    qval_set_string(return_value, result);
}
static const vorn_internal_arg_info repeat_arguments[] = {
    { { .required_num_args = 1 }, { NULL, VORN_TYPE_MAY_BE_STRING }, NULL },
    { { "text" }, { NULL, VORN_TYPE_MAY_BE_STRING }, NULL },
    { { "times" }, { NULL, VORN_TYPE_MAY_BE_LONG }, "2" },
};

static void sample_call(vorn_execute_data* frame, qval* return_value)
{
    vorn_fcall_info info;
    vorn_fcall_info_cache cache;
    qval* values;
    uint32_t count;
    if (vorn_parse_parameters(vorn_frame_num_args(frame), "f*", &info, &cache, &values, &count) != 0) return;
    info.retval = return_value;
    info.params = values;
    info.param_count = count;
    vorn_call_function(&info, &cache);
}
static const vorn_internal_arg_info call_arguments[] = {
    { { .required_num_args = 1 }, { NULL, VORN_TYPE_MAY_BE_ANY }, NULL },
    { { "callback" }, { NULL, VORN_TYPE_MAY_BE_CALLABLE }, NULL },
    { { "values" }, { NULL, VORN_TYPE_MAY_BE_ANY | VORN_ARG_VARIADIC }, NULL },
};

/* Elements as they come: a module need not know how the array is stored. */
static void sample_pairs(vorn_execute_data* frame, qval* return_value)
{
    qval* values;
    if (vorn_parse_parameters(vorn_frame_num_args(frame), "a", &values) != 0) return;
    const vorn_array* table = values->arr;
    smart_str text = { 0 };
    for (uint32_t position = 0; position < table->used; position++) {
        if (!vorn_hash_is_live(table, position)) continue;
        const vorn_hash_key key = vorn_hash_key_at(table, position);
        if (key.key)
            smart_str_append(&text, key.key);
        else
            smart_str_append_long(&text, (int64_t)key.h);
        smart_str_appendc(&text, '=');
        smart_str_append_long(&text, vorn_hash_value_at(table, position)->lval);
        smart_str_appendc(&text, ' ');
    }
    qval_set_string(return_value, smart_str_extract(&text));
}
static const vorn_internal_arg_info pairs_arguments[] = {
    { { .required_num_args = 1 }, { NULL, VORN_TYPE_MAY_BE_STRING }, NULL },
    { { "values" }, { NULL, VORN_TYPE_MAY_BE_ARRAY }, NULL },
};

/* --- A resource */

static void counter_dtor(vorn_resource* resource)
{
    printf("counter closed at %d\n", *(int*)resource->ptr);
    fflush(stdout);
    free(resource->ptr);
}

static void sample_open(vorn_execute_data* frame, qval* return_value)
{
    int64_t start;
    if (vorn_parse_parameters(vorn_frame_num_args(frame), "l", &start) != 0) return;
    int* counter = malloc(sizeof *counter);
    *counter = (int)start;
    qval_set_resource(return_value, vorn_register_resource(counter, le_counter));
}
static const vorn_internal_arg_info open_arguments[] = {
    { { .required_num_args = 1 }, { NULL, 0 }, NULL },
    { { "start" }, { NULL, VORN_TYPE_MAY_BE_LONG }, NULL },
};

static void sample_next(vorn_execute_data* frame, qval* return_value)
{
    qval* value;
    if (vorn_parse_parameters(vorn_frame_num_args(frame), "r", &value) != 0) return;
    int* counter = vorn_fetch_resource_ex(value, "sample counter", le_counter);
    if (counter) qval_set_int(return_value, ++*counter);
}
static const vorn_internal_arg_info next_arguments[] = {
    { { .required_num_args = 1 }, { NULL, VORN_TYPE_MAY_BE_LONG }, NULL },
    { { "counter" }, { NULL, 0 }, NULL },
};

/* --- A class */

static void counter_add(vorn_execute_data* frame, qval* return_value)
{
    int64_t amount;
    qval buffer;
    if (vorn_parse_parameters(vorn_frame_num_args(frame), "l", &amount) != 0) return;
    vorn_object* self = frame->This.obj;
    qval* total = vorn_read_property(counter_ce, self, "total", 5, false, &buffer);
    vorn_update_property_long(counter_ce, self, "total", 5, total->lval + amount);
    vorn_object_hold(self);
    qval_set_object(return_value, self);
}
static const vorn_internal_arg_info add_arguments[] = {
    { { .required_num_args = 1 }, { (void*)"SampleCounter", VORN_TYPE_NAME }, NULL },
    { { "amount" }, { NULL, VORN_TYPE_MAY_BE_LONG }, NULL },
};
static void counter_count(vorn_execute_data* frame, qval* return_value)
{
    qval buffer;
    if (vorn_parse_parameters(vorn_frame_num_args(frame), "") != 0) return;
    qval_copy(return_value, vorn_read_property(counter_ce, frame->This.obj, "total", 5, false, &buffer));
}
static const vorn_internal_arg_info count_arguments[] = { { { .required_num_args = 0 }, { NULL, VORN_TYPE_MAY_BE_LONG }, NULL } };

static const vorn_function_entry counter_methods[] = {
    { "add", counter_add, add_arguments, 1, VORN_ACC_PUBLIC },
    { "count", counter_count, count_arguments, 0, VORN_ACC_PUBLIC },
    { 0 },
};

/* --- The module */

static const vorn_ini_entry_def directives[] = {
    VORN_INI_FIELD("sample.limit", "3", VORN_INI_ALL, OnUpdateLongGEZero, limit, sample_globals),
    VORN_INI_FIELD("sample.greeting", "hello", VORN_INI_ALL, OnUpdateString, greeting, sample_globals),
    { 0 },
};

static int start(int type, int module_number)
{
    (void)type;
    vorn_class_entry template_class;
    if (vorn_register_ini_entries(directives, module_number) != 0) return -1;
    vorn_register_long_constant("SAMPLE_ANSWER", 13, 42, VORN_CONSTANT_PERSISTENT, module_number);
    le_counter = vorn_register_list_destructors_ex(counter_dtor, NULL, "sample counter", module_number);
    vorn_init_class_template(&template_class, "SampleCounter", counter_methods);
    counter_ce = vorn_register_internal_class(&template_class);
    vorn_class_implements(counter_ce, 1, vorn_ce_countable);
    vorn_declare_property_long(counter_ce, "total", 5, 0, VORN_ACC_PROTECTED);
    vorn_declare_class_constant_string(counter_ce, "UNIT", 4, "steps");
    return 0;
}
static int stop(int type, int module_number)
{
    (void)type;
    vorn_unregister_ini_entries(module_number);
    return 0;
}
static int begin_request(int type, int module_number)
{
    (void)type, (void)module_number;
    sample_globals.requests++;
    return 0;
}
static void sample_status(vorn_execute_data* frame, qval* return_value)
{
    if (vorn_parse_parameters(vorn_frame_num_args(frame), "") != 0) return;
    qval_set_string(return_value, vorn_strpprintf(0, "%s, request %d", sample_globals.greeting, sample_globals.requests));
}
static const vorn_internal_arg_info status_arguments[] = { { { .required_num_args = 0 }, { NULL, VORN_TYPE_MAY_BE_STRING }, NULL } };

static const vorn_function_entry functions[] = {
    { "sample_repeat", sample_repeat, repeat_arguments, 2, 0 },
    { "sample_call", sample_call, call_arguments, 2, 0 },
    { "sample_pairs", sample_pairs, pairs_arguments, 1, 0 },
    { "sample_open", sample_open, open_arguments, 1, 0 },
    { "sample_next", sample_next, next_arguments, 1, 0 },
    { "sample_status", sample_status, status_arguments, 0, 0 },
    { 0 },
};

static vorn_module_entry sample_module = {
    .size = sizeof(vorn_module_entry),
    .vorn_api = VORN_MODULE_API_NO,
    .name = "sample",
    .functions = functions,
    .module_startup_func = start,
    .module_shutdown_func = stop,
    .request_startup_func = begin_request,
    .version = "1.0",
    .build_id = VORN_MODULE_BUILD_ID,
};

__attribute__((visibility("default"))) vorn_module_entry* get_module(void) { return &sample_module; }
