/* Functions that scripts have in this program only: process titles, chroot(), loading a module at run time,
   and the headers of requests to the web server. */
#include <errno.h>
#include <string.h>
#include <unistd.h>

#include "Vorn/api/classes.h"
#include "Vorn/api/function.h"
#include "ext/date/date.h"
#include "ext/standard/core/load_module.h"
#include "main/errors.h"
#include "sapi/cli/cli.h"

namespace {

/// Warns unless the code is PROC_TITLE_OK.
bool title_done(int code)
{
    static constexpr const char* texts[] = { "Success", "Not available on this OS", "Not initialized correctly", "Buffer not contiguous" };
    if (code != PROC_TITLE_OK) qel_error_docref(nullptr, E_WARNING, "%s had an error: %s", get_active_function_name(), texts[code]);
    return code == PROC_TITLE_OK;
}

bool set_title(vorn_string* title) { return title_done(proc_title_set(title->val)); }

vorn_string* get_title()
{
    size_t length;
    const char* title;
    return title_done(proc_title_get(&length, &title)) ? vorn_string_init(title, length, false) : nullptr;
}

bool has_new_root;

bool change_root(path directory)
{
    lazy_libraries_open(); // the new root may have neither these …
    qel_date_keep_zone(nullptr); // … nor the times of the configured zone
    if (chroot(directory) == 0) {
        has_new_root = true;
        qel_clear_stat_cache(true, nullptr, 0);
        if (chdir("/") == 0) return true;
    }
    qel_error_docref(nullptr, E_WARNING, "%s (errno %d)", strerror(errno), errno);
    return false;
}

constexpr vorn_function_entry set_title_row = fn<"cli_set_process_title(string $title): bool", set_title>;
constexpr vorn_function_entry get_title_row = fn<"cli_get_process_title(): ?string", get_title>;
constexpr vorn_function_entry change_root_row = fn<"chroot(string $directory): bool", change_root>;

} // namespace

#ifdef QEL_CHECKED
/// The search for leaks at the end of the process needs /proc.
extern "C" [[gnu::visibility("default")]] int __lsan_is_turned_off() { return has_new_root; }
#endif

constexpr vorn_function_entry cli_functions[] = {
    set_title_row,
    get_title_row,
    change_root_row,
    raw<"dl(string $extension_filename): bool", qif_dl>,
    {},
};

constexpr vorn_function_entry cli_server_functions[] = {
    set_title_row,
    get_title_row,
    change_root_row,
    fn<"apache_request_headers(): array", cli_server_request_headers>,
    fn<"apache_response_headers(): array", cli_server_response_headers>,
    fn<"getallheaders(): array", cli_server_request_headers>,
    {},
};
