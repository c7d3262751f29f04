/* A module that brings the XML library along. */
#include "qel_module.h"

#include <libxml/parser.h>

static void xml_read(vorn_execute_data* frame, qval* return_value)
{
    const char* name;
    size_t length;
    if (vorn_parse_parameters(vorn_frame_num_args(frame), "s", &name, &length) != 0) return;
    xmlDoc* document = xmlReadFile(name, NULL, 0);
    qval_set_bool(return_value, document != NULL);
    xmlFreeDoc(document);
}
static const vorn_internal_arg_info read_arguments[] = {
    { { .required_num_args = 1 }, { NULL, VORN_TYPE_MAY_BE_BOOL }, NULL },
    { { "name" }, { NULL, VORN_TYPE_MAY_BE_STRING }, NULL },
};
static const vorn_function_entry functions[] = { { "xml_read", xml_read, read_arguments, 1, 0 }, { 0 } };

static vorn_module_entry xml_module = {
    .size = sizeof(vorn_module_entry),
    .vorn_api = VORN_MODULE_API_NO,
    .name = "xml",
    .functions = functions,
    .build_id = VORN_MODULE_BUILD_ID,
};

__attribute__((visibility("default"))) vorn_module_entry* get_module(void) { return &xml_module; }
