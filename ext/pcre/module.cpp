/* The "pcre" module: its record, constants, directives and script functions. */
#include <stdlib.h>

#include "Vorn/api/constants.h"
#include "Vorn/api/ini.h"
#include "ext/pcre/cache.h"
#include "ext/pcre/matching.h"
#include "ext/standard/core/info.h"
#include "main/errors.h"
#include "main/globals.h"

using namespace regex;

namespace {

// Ties the regular expression functions to the engine through pcre_module_entry, which names the
// function table and the callbacks for the start and end of process and requests. start_module()
// makes the library's contexts, then registers directives and constants. A changed limit is stored
// in pcre_globals and passed on to the library, while the two functions for the last error just
// read the code that the latest operation left there.
int64_t preg_last_error() { return pcre_globals.error_code; }
const char* preg_last_error_msg()
{
    switch (pcre_globals.error_code) {
// The cases come from the same list as the enum in pcre.h and the script constants, so an error
// added there gets its message here too.
#define MESSAGE(name, value, message) \
    case value: return message;
        QEL_PCRE_ERRORS(MESSAGE)
    default: return "Unknown error";
    }
}

// Each signature must agree with the parameters of its C++ function, in the same order. The table
// is handed over without a length, so the empty row has to stay last.
constexpr vorn_function_entry functions[] = {
    fn<"preg_match(string $pattern, string $subject, &$matches = null, int $flags = 0, int $offset = 0): int|false", preg_match>,
    fn<"preg_match_all(string $pattern, string $subject, &$matches = null, int $flags = 0, int $offset = 0): int|false", preg_match_all>,
    fn<"preg_replace(string|array $pattern, string|array $replacement, string|array $subject, int $limit = -1, &$count = null): string|array|null",
        preg_replace>,
    fn<"preg_filter(string|array $pattern, string|array $replacement, string|array $subject, int $limit = -1, &$count = null): string|array|null",
        preg_filter>,
    fn<"preg_replace_callback(string|array $pattern, callable $callback, string|array $subject, int $limit = -1, &$count = null, int $flags = 0): "
       "string|array|null",
        preg_replace_callback>,
    fn<"preg_replace_callback_array(array $pattern, string|array $subject, int $limit = -1, &$count = null, int $flags = 0): string|array|null",
        preg_replace_callback_array>,
    fn<"preg_split(string $pattern, string $subject, int $limit = -1, int $flags = 0): array|false", preg_split>,
    fn<"preg_quote(string $str, ?string $delimiter = null): string", preg_quote>,
    fn<"preg_grep(string $pattern, array $array, int $flags = 0): array|false", preg_grep>,
    fn<"preg_last_error(): int", preg_last_error>,
    fn<"preg_last_error_msg(): string", preg_last_error_msg>,
    {},
};

// INTERNAL_ERROR with value 1 becomes the row { "PREG_INTERNAL_ERROR", 1 }.
#define ERROR(name, value, message) { "PREG_" #name, value },
#define FLAG(name) { #name, name },
// Values repeat, as flags count only within their function: PREG_PATTERN_ORDER,
// PREG_SPLIT_NO_EMPTY and PREG_GREP_INVERT are all 1. The major and minor numbers come from the
// header at compile time; PCRE_VERSION is asked of the library when the module starts.
constexpr constant_row constants[] = {
    QEL_PCRE_ERRORS(ERROR) //
    FLAG(PREG_PATTERN_ORDER) FLAG(PREG_SET_ORDER) FLAG(PREG_OFFSET_CAPTURE) FLAG(PREG_UNMATCHED_AS_NULL) //
    FLAG(PREG_SPLIT_NO_EMPTY) FLAG(PREG_SPLIT_DELIM_CAPTURE) FLAG(PREG_SPLIT_OFFSET_CAPTURE) FLAG(PREG_GREP_INVERT) //
    { "PCRE_VERSION_MAJOR", PCRE2_MAJOR },
    { "PCRE_VERSION_MINOR", PCRE2_MINOR },
    { "PCRE_JIT_SUPPORT", true },
};

/// Stores the value, then lets the library know.
int change_limit(vorn_ini_entry* entry, vorn_string* value, void* member, void* record, void* unused, int stage)
{
    // A refused value ends here, and the library keeps the limits it had. Storing comes first
    // because apply_limits() gets no argument and works from the stored values.
    if (OnUpdateLong(entry, value, member, record, unused, stage) != 0) return -1;
    apply_limits();
    return 0;
}

// pcre.jit needs no handler of its own, since the searches read the global directly.
const vorn_ini_entry_def directives[] = {
    VORN_INI_FIELD("pcre.backtrack_limit", "1000000", VORN_INI_ALL, change_limit, backtrack_limit, pcre_globals),
    VORN_INI_FIELD("pcre.recursion_limit", "100000", VORN_INI_ALL, change_limit, recursion_limit, pcre_globals),
    VORN_INI_FIELD("pcre.jit", "1", VORN_INI_ALL, OnUpdateBool, jit, pcre_globals),
    {},
};

/// What the library says about itself; the caller frees it. Null for nothing.
char* qel_pcre_config_string(uint32_t what)
{
    // Without a buffer the library only tells the size it needs; an option it does not know gives
    // a negative number.
    const int length = pcre2_config(what, nullptr);
    if (length <= 0) return nullptr;
    // From malloc's heap rather than the request's, so the caller must use free() and not
    // _efree().
    auto* text = static_cast<char*>(__vorn_malloc(size_t(length) + 1));
    if (pcre2_config(what, text) > 0) return text;
    free(text);
    return nullptr;
}

int start_module(int, int module_number)
{
    // The contexts must exist before the directives, whose handler writes limits into one of them.
    if (!make_contexts(pcre_globals.jit) || vorn_register_ini_entries(directives, module_number) != 0) return -1;
    register_constants(constants, module_number);
    char* version = qel_pcre_config_string(PCRE2_CONFIG_VERSION);
    const constant_row text[] = { { "PCRE_VERSION", version } };
    register_constants(text, module_number);
    // Only after registering, because the row points at this text.
    free(version);
    return 0;
}

int stop_module(int, int module_number)
{
    // Only the directives are taken back here; the globals have their own destructor in the module
    // record.
    vorn_unregister_ini_entries(module_number);
    return 0;
}

int begin_request(int, int) { return start_request() ? 0 : -1; }
int end_request(int, int)
{
    stop_request();
    return 0;
}

void print_text(const char* name, uint32_t what)
{
    char* text = qel_pcre_config_string(what);
    // Without a text the row is left out, and free() accepts the null.
    if (text) qel_info_print_table_row(2, name, text);
    free(text);
}

void print_info(vorn_module_entry* module)
{
    qel_info_print_table_start();
    qel_info_print_table_row(2, "PCRE (Perl Compatible Regular Expressions) Support", "enabled");
    print_text("PCRE Library Version", PCRE2_CONFIG_VERSION);
    print_text("PCRE Unicode Version", PCRE2_CONFIG_UNICODE_VERSION);
    uint32_t has_jit = 0;
    // This option fills in a number instead of a text, so print_text() cannot show it. It tells
    // what the library was built with, not whether pcre.jit is on.
    const bool is_known = pcre2_config(PCRE2_CONFIG_JIT, &has_jit) >= 0;
    qel_info_print_table_row(2, "PCRE JIT Support", !is_known ? "unknown" : has_jit ? "enabled" : "disabled");
    print_text("PCRE JIT Target", PCRE2_CONFIG_JITTARGET);
    qel_info_print_table_end();
    display_ini_entries(module);
}

} // namespace

// Directives and constants have no field here, because start_module() registers them itself.
vorn_module_entry pcre_module_entry = {
    .size = sizeof(vorn_module_entry),
    .vorn_api = VORN_MODULE_API_NO,
    .name = "pcre",
    .functions = functions,
    .module_startup_func = start_module,
    .module_shutdown_func = stop_module,
    .request_startup_func = begin_request,
    .request_shutdown_func = end_request,
    .info_func = print_info,
    .version = QEL_VERSION,
    .globals_size = sizeof pcre_globals,
    .globals_ptr = &pcre_globals,
    .globals_ctor = construct_globals,
    .globals_dtor = destroy_globals,
    .build_id = VORN_MODULE_BUILD_ID,
};
