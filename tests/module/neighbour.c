/* A module that is nothing but its name and what it says of another one: cc -DNAME=a -DOTHER=b -DRELATION=REQUIRED. */
#include "qel_module.h"

#include <stdio.h>

#define TEXT_OF(word) #word
#define TEXT(word) TEXT_OF(word)
#define MODULE_OF(relation) VORN_MODULE_##relation
#define MODULE(relation) MODULE_OF(relation)

static int start(int type, int module_number)
{
    (void)type, (void)module_number;
    vorn_register_bool_constant(TEXT(NAME), sizeof TEXT(NAME) - 1, true, VORN_CONSTANT_PERSISTENT, module_number);
    fprintf(stderr, "%s starts\n", TEXT(NAME));
    return 0;
}
static int begin(int type, int module_number)
{
    (void)type, (void)module_number;
    fprintf(stderr, "%s begins\n", TEXT(NAME));
    return 0;
}
static int end(int type, int module_number)
{
    (void)type, (void)module_number;
    fprintf(stderr, "%s ends\n", TEXT(NAME));
    return 0;
}

static const vorn_module_dep others[] = { { TEXT(OTHER), NULL, NULL, MODULE(RELATION) }, { 0 } };
static vorn_module_entry module = {
    .size = sizeof(vorn_module_entry),
    .vorn_api = VORN_MODULE_API_NO,
    .name = TEXT(NAME),
    .deps = others,
    .module_startup_func = start,
    .request_startup_func = begin,
    .request_shutdown_func = end,
    .build_id = VORN_MODULE_BUILD_ID,
};
__attribute__((visibility("default"))) vorn_module_entry* get_module(void) { return &module; }
