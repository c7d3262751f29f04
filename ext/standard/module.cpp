/* The "standard" module: the general library of scripts, put together from its components.

   A component plugs in with its tables of functions, named in FUNCTION_TABLES, and with its hooks, a row of `components`. In its file:

       extern constexpr vorn_function_entry search_functions[] = { fn<"strpos(…): int|false", strpos>, …, {} };   */
#include <math.h>
#include <vector>

#include "Vorn/api/constants.h"
#include "Vorn/api/errors.h"
#include "Vorn/api/function.h"
#include "Vorn/api/ini.h"
#include "ext/standard/arrays/arrays.h"
#include "ext/standard/core/core.h"
#include "ext/standard/core/info.h"
#include "ext/standard/core/load_module.h"
#include "ext/standard/files/files.h"
#include "ext/standard/random/random.h"
#include "ext/standard/strings/strings.h"
#include "ext/standard/strings/url.h"
#include "ext/standard/variables/variables.h"
#include "main/errors.h"
#include "main/globals.h"
#include "main/output.h"
#include "main/streams/stream.h"

basic_globals_record basic_globals;

/* clang-format off */
#define FUNCTION_TABLES(X) \
    X(qel_output_functions) \
    X(qel_runtime_functions) \
    X(callback_functions) \
    X(configuration_functions) \
    X(environment_functions) \
    X(error_functions) \
    X(process_functions) \
    X(shutdown_functions_table) \
    X(header_functions) \
    X(url_functions) \
    X(info_functions) \
    X(type_functions) \
    X(dump_functions) \
    X(serialize_functions) \
    X(unserialize_functions) \
    X(assert_functions) \
    X(split_functions) \
    X(case_functions) \
    X(path_functions) \
    X(search_functions) \
    X(similarity_functions) \
    X(slash_functions) \
    X(replace_functions) \
    X(substring_functions) \
    X(utf8_functions) \
    X(layout_functions) \
    X(locale_functions) \
    X(format_functions) \
    X(sort_functions) \
    X(inspecting_functions) \
    X(walking_functions) \
    X(variable_table_functions) \
    X(building_functions) \
    X(stack_functions) \
    X(merging_functions) \
    X(transforming_functions) \
    X(set_functions) \
    X(mapping_functions) \
    X(random_functions) \
    X(secure_random_functions) \
    X(stream_functions) \
    X(whole_file_functions) \
    X(user_filter_functions) \
    X(user_wrapper_functions) \
    X(stream_control_functions)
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

/// Those that belong to no single component.
constexpr constant_row constants[] = {
    { "CONNECTION_ABORTED", 1 },
    { "CONNECTION_NORMAL", 0 },
    { "CONNECTION_TIMEOUT", 2 },
    { "INI_USER", VORN_INI_USER },
    { "INI_PERDIR", VORN_INI_PERDIR },
    { "INI_SYSTEM", VORN_INI_SYSTEM },
    { "INI_ALL", VORN_INI_ALL },
    { "INI_SCANNER_NORMAL", 0 },
    { "INI_SCANNER_RAW", 1 },
    { "INI_SCANNER_TYPED", 2 },
    { "M_E", M_E },
    { "M_LOG2E", M_LOG2E },
    { "M_LOG10E", M_LOG10E },
    { "M_LN2", M_LN2 },
    { "M_LN10", M_LN10 },
    { "M_PI", M_PI },
    { "M_PI_2", M_PI_2 },
    { "M_PI_4", M_PI_4 },
    { "M_1_PI", M_1_PI },
    { "M_2_PI", M_2_PI },
    { "M_SQRTPI", 1.7724538509055161 },
    { "M_2_SQRTPI", M_2_SQRTPI },
    { "M_LNPI", 1.1447298858494002 },
    { "M_EULER", 0.57721566490153286 },
    { "M_SQRT2", M_SQRT2 },
    { "M_SQRT1_2", M_SQRT1_2 },
    { "M_SQRT3", 1.7320508075688772 },
    { "INF", double(INFINITY) },
    { "NAN", double(NAN) },
    { "QEL_ROUND_HALF_UP", 1 },
    { "QEL_ROUND_HALF_DOWN", 2 },
    { "QEL_ROUND_HALF_EVEN", 3 },
    { "QEL_ROUND_HALF_ODD", 4 },
};

int register_wrappers(int, int)
{
    qel_register_url_stream_wrapper("qel", &qel_stream_qel_wrapper);
    qel_register_url_stream_wrapper("file", &qel_plain_files_wrapper);
    qel_register_url_stream_wrapper("glob", &qel_glob_stream_wrapper);
    qel_register_url_stream_wrapper("data", &qel_stream_rfc2397_wrapper);
    return 0;
}

int unregister_wrappers(int, int)
{
    qel_unregister_url_stream_wrapper("qel");
    return 0;
}

/// In the order of their start.
constexpr component components[] = {
    { .start = info_minit },
    { .start = [](int, int) { return qel_register_incomplete_class() ? 0 : -1; } },
    { .start =
            [](int, int module_number) {
                register_constants(constants, module_number);
                return 0;
            } },
    { .request_start = process_rinit },
    { .request_start = shutdown_rinit, .request_stop = shutdown_rshutdown },
    { .request_start = environment_rinit, .request_stop = environment_rshutdown },
    { .start = string_minit, .request_stop = string_rshutdown },
    { .start = mt_rand_minit, .request_stop = mt_rand_rshutdown },
    { .start = nl_langinfo_minit },
    { .start = var_minit },
    { .start = array_minit },
    { .start = assert_minit, .stop = assert_mshutdown, .request_stop = assert_rshutdown },
    { .start = url_minit },
    { .start = qel_file_module_startup,
        .stop = qel_file_module_shutdown,
        .request_start = qel_file_request_startup,
        .request_stop = qel_streams_request_shutdown },
    { .start = qel_std_filters_module_startup, .stop = qel_std_filters_module_shutdown },
    { .start = qel_user_filters_module_startup, .request_stop = qel_user_filters_request_shutdown },
    { .start = qel_user_streams_module_startup },
    { .stop = random_mshutdown },
    { .start = register_wrappers, .stop = unregister_wrappers },
};

template <auto Hook> int run_hooks(int type, int module_number)
{
    for (const component& part : components)
        if (part.*Hook && (part.*Hook)(type, module_number) != 0) return -1;
    return 0;
}

/// A fatal error in one component (a destructor can raise it) does not keep the others from letting go of the request.
int end_request(int type, int module_number)
{
    for (const component& part : components)
        if (part.request_stop) guarded([&] { part.request_stop(type, module_number); });
    return 0;
}

void show_information(vorn_module_entry* module)
{
    qel_info_print_table_start();
    dl_minfo(module);
    qel_info_print_table_row(2, "Path to sendmail", vorn_ini_string("sendmail_path", 13, 0));
    qel_info_print_table_end();
    display_ini_entries(module);
}

constexpr vorn_module_dep dependencies[] = { { "session", nullptr, nullptr, VORN_MODULE_OPTIONAL }, {} };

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

extern "C" __attribute__((visibility("default"))) double qel_get_nan() { return double(NAN); }
extern "C" __attribute__((visibility("default"))) double qel_get_inf() { return double(INFINITY); }

vorn_module_entry standard_module_entry = {
    .size = sizeof(vorn_module_entry),
    .vorn_api = VORN_MODULE_API_NO,
    .deps = dependencies,
    .name = "standard",
    .functions = all_functions(),
    .module_startup_func = run_hooks<&component::start>,
    .module_shutdown_func = run_hooks<&component::stop>,
    .request_startup_func = run_hooks<&component::request_start>,
    .request_shutdown_func = end_request,
    .info_func = show_information,
    .version = QEL_VERSION,
    .build_id = VORN_MODULE_BUILD_ID,
};
