/* The "hash" module: its record, and what it says about itself. */
#include "Vorn/api/constants.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/owned.h"
#include "Vorn/base/smart_str.h"
#include "ext/hash/functions.h"
#include "ext/standard/core/info.h"
#include "main/globals.h"

namespace {

constexpr constant_row constants[] = { { "HASH_HMAC", 1 } };

int start(int, int module_number)
{
    hashing::register_algorithms();
    register_constants(constants, module_number);
    hashing::register_context_class();
    mhash_register_constants(module_number);
    return 0;
}

int stop(int, int)
{
    hashing::forget_algorithms();
    return 0;
}

void print_info(vorn_module_entry*)
{
    smart_str list = {};
    const array_ref names(hashing::names(false));
    for (vorn_element name : elements(names)) {
        smart_str_append(&list, name.val.str);
        smart_str_appendc(&list, ' ');
    }
    const string_ref engines(smart_str_extract(&list));
    qel_info_print_table_start();
    qel_info_print_table_row(2, "hash support", "enabled");
    qel_info_print_table_row(2, "Hashing Engines", engines->val);
    qel_info_print_table_end();
    qel_info_print_table_start();
    qel_info_print_table_row(2, "MHASH support", "Enabled");
    qel_info_print_table_row(2, "MHASH API Version", "Emulated Support");
    qel_info_print_table_end();
}

} // namespace

vorn_module_entry hash_module_entry = {
    .size = sizeof(vorn_module_entry),
    .vorn_api = VORN_MODULE_API_NO,
    .name = "hash",
    .functions = join_function_tables({ hash_functions, hmac_functions, mhash_functions }),
    .module_startup_func = start,
    .module_shutdown_func = stop,
    .info_func = print_info,
    .version = QEL_VERSION,
    .build_id = VORN_MODULE_BUILD_ID,
};
