/* The "standard" module: the general library of scripts, put together from its components.

   A component plugs in with its tables of functions, named in FUNCTION_TABLES, and with its hooks, a row of `components`. In its file:

       extern constexpr vorn_function_entry search_functions[] = { fn<"strpos(…): int|false", strpos>, …, {} };   */
#include <vector>

#include "Vorn/api/function.h"
#include "ext/standard/core/info.h"
#include "ext/standard/strings/url.h"
#include "ext/standard/variables/variables.h"
#include "main/globals.h"
#include "main/output.h"

basic_globals_record basic_globals;

/* clang-format off */
#define FUNCTION_TABLES(X) \
    X(qel_output_functions) \
    X(qel_runtime_functions) \
    X(header_functions) \
    X(url_functions) \
    X(type_functions) \
    X(dump_functions) \
    X(serialize_functions) \
    X(unserialize_functions)
/* clang-format on */

#define DECLARE(table) extern const vorn_function_entry table[];
FUNCTION_TABLES(DECLARE)

namespace {

/// Hooks return 0 or -1. Null: the component has nothing to do then.
struct component {
    int (*start)(int type, int module_number) = nullptr;
    int (*stop)(int type, int module_number) = nullptr;
    int (*request_start)(int type, int module_number) = nullptr;
    int (*request_stop)(int type, int module_number) = nullptr;
};

/// In the order of their start.
constexpr component components[] = {
    { .start = info_minit },
    { .start = [](int, int) { return qel_register_incomplete_class() ? 0 : -1; } },
    { .start = var_minit },
    { .start = url_minit },
};

template <auto Hook> int run_hooks(int type, int module_number)
{
    for (const component& part : components)
        if (part.*Hook && (part.*Hook)(type, module_number) != 0) return -1;
    return 0;
}

/// One table out of all, as the registry wants it.
const vorn_function_entry* all_functions()
{
    static std::vector<vorn_function_entry> functions;
#define APPEND(table) \
    for (const vorn_function_entry* entry = table; entry->fname; entry++) functions.push_back(*entry);
    FUNCTION_TABLES(APPEND)
    functions.push_back({});
    return functions.data();
}

} // namespace

vorn_module_entry standard_module_entry = {
    .size = sizeof(vorn_module_entry),
    .vorn_api = VORN_MODULE_API_NO,
    .name = "standard",
    .functions = all_functions(),
    .module_startup_func = run_hooks<&component::start>,
    .module_shutdown_func = run_hooks<&component::stop>,
    .request_startup_func = run_hooks<&component::request_start>,
    .request_shutdown_func = run_hooks<&component::request_stop>,
    .version = QEL_VERSION,
    .build_id = VORN_MODULE_BUILD_ID,
};
