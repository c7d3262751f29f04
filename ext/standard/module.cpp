/* The "standard" module: the general library of scripts, put together from its components.

   A component plugs in with its tables of functions, named in FUNCTION_TABLES, and with its hooks in the four lists at the end. In its file:

       extern constexpr vorn_function_entry search_functions[] = { fn<"strpos(…): int|false", strpos>, …, {} };

   The hooks run in the order of their list: later ones rely on earlier ones, and modules see the classes, constants and directives in
   that order. */
#include <math.h>
#include <string.h>

#include "Vorn/api/constants.h"
#include "Vorn/api/function.h"
#include "Vorn/api/ini.h"
#include "Vorn/base/errors.h"
#include "ext/standard/arrays/arrays.h"
#include "ext/standard/commands/commands.h"
#include "ext/standard/core/core.h"
#include "ext/standard/core/info.h"
#include "ext/standard/core/load_module.h"
#include "ext/standard/digests/digests.h"
#include "ext/standard/files/files.h"
#include "ext/standard/http/browsers.h"
#include "ext/standard/http/url_rewriter.h"
#include "ext/standard/images/images.h"
#include "ext/standard/network/network.h"
#include "ext/standard/passwords/crypt.h"
#include "ext/standard/passwords/passwords.h"
#include "ext/standard/random/random.h"
#include "ext/standard/strings/html.h"
#include "ext/standard/strings/strings.h"
#include "ext/standard/variables/variables.h"
#include "main/errors.h"
#include "main/globals.h"
#include "main/lifecycle.h"
#include "main/output.h"
#include "main/streams/stream.h"

// Builds the entry through which the engine starts and stops this library: one joined function
// table and four lists of hooks, each list driven by a template function. start() walks a list and
// gives up at the first hook that fails, while stop() walks its list to the end whatever the hooks
// do. The record defined here is shared state: start_globals prepares it once,
// forget_earlier_request clears part of it before a request, and restore_umask reads it when the
// request ends.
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
    X(clock_functions) \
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
    X(version_functions) \
    X(command_functions) \
    X(child_process_functions) \
    X(mail_functions) \
    X(browser_functions) \
    X(html_functions) \
    X(base64_functions) \
    X(tag_functions) \
    X(query_functions) \
    X(pack_functions) \
    X(mail_encoding_functions) \
    X(metaphone_functions) \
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
    X(rounding_functions) \
    X(math_functions) \
    X(base_functions) \
    X(digest_functions) \
    X(random_functions) \
    X(secure_random_functions) \
    X(crypt_functions) \
    X(password_functions) \
    X(stream_functions) \
    X(whole_file_functions) \
    X(user_filter_functions) \
    X(user_wrapper_functions) \
    X(stream_control_functions) \
    X(stat_functions) \
    X(name_functions) \
    X(directory_functions) \
    X(link_functions) \
    X(socket_functions) \
    X(address_functions) \
    X(host_functions) \
    X(system_functions) \
    X(csv_functions) \
    X(meta_tag_functions) \
    X(image_functions) \
    X(iptc_functions) \
    X(scan_functions)
/* clang-format on */

#define DECLARE(table) extern const vorn_function_entry table[];
// FUNCTION_TABLES is expanded twice, here into declarations and in the module entry into a list of
// names, so one new row both declares and joins a table. The declarations stand outside the
// unnamed namespace because the tables are defined in the components' files. Those need `extern
// constexpr`, since a plain constant at namespace scope is private to its file and the link would
// fail.
FUNCTION_TABLES(DECLARE)

namespace {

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
    { "QEL_URL_SCHEME", 0 },
    { "QEL_URL_HOST", 1 },
    { "QEL_URL_PORT", 2 },
    { "QEL_URL_USER", 3 },
    { "QEL_URL_PASS", 4 },
    { "QEL_URL_PATH", 5 },
    { "QEL_URL_QUERY", 6 },
    { "QEL_URL_FRAGMENT", 7 },
    { "QEL_QUERY_RFC1738", 1 },
    { "QEL_QUERY_RFC3986", 2 },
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

int start_globals(int, int)
{
    // -1 means that there is no mask to put back. A real mask is never negative and 0 is a valid
    // one, so 0 could not serve as the mark. restore_umask tests for exactly this value.
    basic_globals.umask_before = -1;
    return 0;
}

// Turns a yes or no into the 0 or -1 of a hook. A class that cannot be registered therefore ends
// the start.
int register_unknown_class(int, int) { return qel_register_incomplete_class() ? 0 : -1; }

int register_own_constants(int, int module_number)
{
    // The rows mix whole numbers with floating-point ones. INFINITY and NAN are of type float in
    // C, which is why the table converts them to double explicitly.
    register_constants(constants, module_number);
    return 0;
}

int register_wrappers(int, int)
{
    // The first argument is the scheme as scripts write it in front of a path. A scheme added here
    // stays registered at shutdown unless unregister_wrappers names it too.
    qel_register_url_stream_wrapper("qel", &qel_stream_qel_wrapper);
    qel_register_url_stream_wrapper("file", &qel_plain_files_wrapper);
    qel_register_url_stream_wrapper("glob", &qel_glob_stream_wrapper);
    qel_register_url_stream_wrapper("data", &qel_stream_rfc2397_wrapper);
    qel_register_url_stream_wrapper("http", &qel_stream_http_wrapper);
    qel_register_url_stream_wrapper("ftp", &qel_stream_ftp_wrapper);
    return 0;
}

/// Local paths keep working until the very end.
int unregister_wrappers(int, int)
{
    // Three of the six schemes are taken away. "file", "glob" and "data" are left registered on
    // purpose, so code that runs later in the shutdown can still open them.
    for (const char* scheme : { "qel", "http", "ftp" }) qel_unregister_url_stream_wrapper(scheme);
    return 0;
}

/// What a request that ended badly may have left behind.
int forget_earlier_request(int, int)
{
    // Subject, cursor and delimiter table are reset together because they describe one unfinished
    // walk through a string. A cursor that outlived its subject would point into a string of an
    // earlier request.
    basic_globals.strtok_subject = nullptr;
    basic_globals.strtok_cursor = nullptr;
    // The size is taken from the member itself, so this depends on the table being an array. If it
    // became a pointer, only as many bytes as a pointer has would be cleared.
    memset(basic_globals.strtok_delimiter_table, 0, sizeof basic_globals.strtok_delimiter_table);
    basic_globals.ctype_locale_name = nullptr;
    basic_globals.locale_was_changed = false;
    // Set to zero outright instead of being counted down, because a request that broke off may not
    // have undone its own changes.
    basic_globals.serialize_lock = 0;
    return 0;
}

// Skips the system call while the field still holds the -1 from start_globals. Otherwise the
// process gets its saved mask back, so a mask set by one request does not reach files created in
// the next.
int restore_umask(int, int)
{
    if (basic_globals.umask_before != -1) umask(mode_t(basic_globals.umask_before));
    return 0;
}

/// Hooks return 0 or -1.
using hook = int (*)(int type, int module_number);

/// When one fails, the program does not start.
constexpr hook start_hooks[] = {
    start_globals,
    register_unknown_class,
    register_own_constants,
    info_minit,
    html_minit,
    string_minit,
    var_minit,
    qel_file_module_startup,
    browscap_minit,
    qel_std_filters_module_startup,
    qel_user_filters_module_startup,
    password_minit,
    mt_rand_minit,
    nl_langinfo_minit,
    crc32_simd_minit,
    crypt_minit,
    qel_dir_module_startup,
    qel_syslog_module_startup,
    array_minit,
    assert_minit,
    url_rewriter_minit,
    qel_proc_open_module_startup,
    qel_exec_module_startup,
    qel_user_streams_module_startup,
    image_types_minit,
    register_wrappers,
    qel_dns_module_startup,
    hrtime_minit,
};

// forget_earlier_request comes first so that the hooks after it begin with cleared fields. These
// run under start(): a hook that returns something other than 0 keeps the rest from running and
// makes the start of the request fail.
constexpr hook request_start_hooks[] = {
    forget_earlier_request,
    forget_page,
    environment_rinit,
    shutdown_rinit,
    qel_filestat_request_startup,
    qel_dir_request_startup,
    url_rewriter_rinit,
    qel_file_request_startup,
};

// The order is its own and not the reverse of the start list, so a new hook has to be placed by
// what it still needs. Streams are closed before the user filters are shut down, for instance.
// forget_page stands in both lists, here as the last step.
constexpr hook request_stop_hooks[] = {
    environment_rshutdown,
    mt_rand_rshutdown,
    restore_umask,
    string_rshutdown,
    qel_filestat_request_shutdown,
    qel_dir_request_shutdown,
    assert_rshutdown,
    url_rewriter_rshutdown,
    qel_streams_request_shutdown,
    shutdown_rshutdown,
    qel_user_filters_request_shutdown,
    browscap_rshutdown,
    qel_proc_open_request_shutdown,
    qel_syslog_request_shutdown,
    forget_page,
};

// Runs once under stop(), so the hooks cannot hold each other up. A component that keeps something
// for the whole life of the process gives it back through an entry here.
constexpr hook stop_hooks[] = {
    qel_syslog_module_shutdown,
    unregister_wrappers,
    browscap_mshutdown,
    assert_mshutdown,
    qel_file_module_shutdown,
    qel_std_filters_module_shutdown,
    random_mshutdown,
    password_mshutdown,
};

// The list is a template argument, so start<start_hooks> and start<request_start_hooks> are two
// separate functions with the plain signature that the module entry asks for. No list has to be
// passed at run time.
template <const auto& Hooks> int start(int type, int module_number)
{
    // Hooks that ran before the failing one are not undone here. A hook must therefore leave
    // things in a state that the shutdown can deal with.
    for (const hook run : Hooks)
        if (run(type, module_number) != 0) return -1;
    return 0;
}

/// A fatal error in one hook (a destructor can raise it) does not keep the others from letting go of the request.
template <const auto& Hooks> int stop(int type, int module_number)
{
    // What a hook returns is ignored, and stop() itself reports 0 in every case. Each hook gets
    // its own guard; a single guard around the loop would skip the remaining hooks after the first
    // fatal error.
    for (const hook run : Hooks) guarded([&] { run(type, module_number); });
    return 0;
}

// Both components print between the start and the end of one table, so their rows appear together.
// The directives follow after that table is closed.
void print_info(vorn_module_entry* module)
{
    qel_info_print_table_start();
    dl_minfo(module);
    mail_minfo(module);
    qel_info_print_table_end();
    display_ini_entries(module);
}

} // namespace

// The dependency is marked optional, so this module does not require "session". The empty entry
// ends the list.
constexpr vorn_module_dep dependencies[] = { { "session", nullptr, nullptr, VORN_MODULE_OPTIONAL }, {} };

#define NAME_OF_TABLE(table) table,
// The macro leaves a comma after the last table name, which a braced list allows. Designated
// initializers must follow the order in which the fields are declared, and fields not named here
// are zero or take their default.
vorn_module_entry standard_module_entry = {
    .size = sizeof(vorn_module_entry),
    .vorn_api = VORN_MODULE_API_NO,
    .deps = dependencies,
    .name = "standard",
    .functions = join_function_tables({ FUNCTION_TABLES(NAME_OF_TABLE) }),
    .module_startup_func = start<start_hooks>,
    .module_shutdown_func = stop<stop_hooks>,
    .request_startup_func = start<request_start_hooks>,
    .request_shutdown_func = stop<request_stop_hooks>,
    .info_func = print_info,
    .version = QEL_VERSION,
    .build_id = VORN_MODULE_BUILD_ID,
};

// Gives other files the value through a call. The float constant widens to double on return and
// stays a NaN, which compares unequal even to itself, so test the result with isnan().
double qel_get_nan() { return NAN; }
double qel_get_inf() { return INFINITY; }
