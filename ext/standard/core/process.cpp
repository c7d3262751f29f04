/* The running process and its request: waiting, the client's connection, the owner of the page, uploaded files. */
#include <errno.h>
#include <limits.h>
#include <math.h>
#include <stdlib.h>
#include <string.h>
#include <sys/time.h>
#include <time.h>
#include <unistd.h>

#include <algorithm>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/builders.h"
#include "Vorn/api/function.h"
#include "Vorn/api/ini.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/owned.h"
#include "ext/standard/core/core.h"
#include "ext/standard/files/files.h"
#include "main/basedir.h"
#include "main/errors.h"
#include "main/globals.h"
#include "main/paths.h"
#include "main/processes.h"
#include "main/sapi.h"
#include "main/streams/internal.h"

namespace {

constexpr int64_t nanoseconds_per_second = 1000000000;

bool is_negative(int64_t value, uint32_t argument)
{
    if (value < 0) vorn_argument_value_error(argument, "must be greater than or equal to 0");
    return value < 0;
}

int64_t monotonic_time()
{
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return now.tv_sec * nanoseconds_per_second + now.tv_nsec;
}

/// What is left of the time when a signal has ended the sleep, also one that came just before; else 0.
int64_t sleep_for(int64_t seconds, int64_t nanoseconds)
{
    constexpr int64_t longest = int64_t(1) << 32;
    const int64_t end = monotonic_time() + std::min(seconds, longest) * nanoseconds_per_second + nanoseconds;
    const timespec moment = { end / nanoseconds_per_second, end % nanoseconds_per_second };
    const int status = processes::until_signal([&] { return clock_nanosleep(CLOCK_MONOTONIC, TIMER_ABSTIME, &moment, nullptr) ? -1 : 0; });
    return status == 0 ? 0 : std::max(end - monotonic_time(), int64_t(0));
}

int64_t sleep_seconds(int64_t seconds) { return is_negative(seconds, 1) ? 0 : sleep_for(seconds, 0) / nanoseconds_per_second; }

void sleep_microseconds(int64_t microseconds)
{
    if (!is_negative(microseconds, 1)) sleep_for(microseconds / 1000000, microseconds % 1000000 * 1000);
}

void sleep_nanoseconds(int64_t seconds, int64_t nanoseconds, qval* result)
{
    if (is_negative(seconds, 1) || is_negative(nanoseconds, 2)) return;
    if (nanoseconds >= nanoseconds_per_second) return vorn_value_error("Nanoseconds was not in the range 0 to 999 999 999 or seconds was negative");
    const int64_t left = sleep_for(seconds, nanoseconds);
    if (!left) return qval_set_bool(result, true);
    qval_set_new_array(result, 2);
    add_assoc_long_ex(result, VORN_LITERAL("seconds"), left / nanoseconds_per_second);
    add_assoc_long_ex(result, VORN_LITERAL("nanoseconds"), left % nanoseconds_per_second);
}

bool sleep_until(double timestamp)
{
    timeval now;
    if (gettimeofday(&now, nullptr) != 0) return false;
    const double latest = double(INT64_MAX / nanoseconds_per_second - 1);
    const int64_t target = isnan(timestamp) ? 0 : int64_t(fmin(fmax(timestamp, 0), latest) * double(nanoseconds_per_second));
    const int64_t difference = target - (now.tv_sec * nanoseconds_per_second + now.tv_usec * 1000);
    if (difference < 0) {
        qel_error_docref(nullptr, E_WARNING, "Argument #1 ($timestamp) must be greater than or equal to the current time");
        return false;
    }
    for (int64_t left = difference; (left = sleep_for(left / nanoseconds_per_second, left % nanoseconds_per_second));)
        if (!processes::may_wait_on()) return false;
    return true;
}

// --- The connection

int64_t connection_aborted() { return core_globals.connection_status & QEL_CONNECTION_ABORTED; }
int64_t connection_status() { return core_globals.connection_status; }

int64_t ignore_user_abort(std::optional<bool> enable)
{
    const int64_t old = core_globals.ignore_user_abort;
    if (!enable) return old;
    const string_ref name(vorn_string_from_text("ignore_user_abort"));
    vorn_alter_ini_entry_chars(name, *enable ? "1" : "0", 1, VORN_INI_USER, VORN_INI_STAGE_RUNTIME);
    return old;
}

void flush() { sapi_flush(); }

// --- The page and the process

const char* current_user() { return qel_get_current_user(); }

std::optional<int64_t> page_uid() { return unless_negative(qel_getuid()); }
std::optional<int64_t> page_gid() { return unless_negative(qel_getgid()); }
std::optional<int64_t> page_mtime() { return unless_negative(qel_getlastmod()); }
std::optional<int64_t> page_inode()
{
    qel_statpage();
    return unless_negative(basic_globals.page_inode);
}
std::optional<int64_t> process_id() { return unless_negative(getpid()); }

vorn_array* load_average()
{
    double loads[3];
    if (getloadavg(loads, 3) == -1) return nullptr;
    vorn_array* result = vorn_new_packed_array(3);
    for (double load : loads) qval_set_double(vorn_packed_next(result), load);
    return result;
}

// --- Uploaded files

bool is_uploaded_file(path filename) { return sapi_globals.rfc1867_uploaded_files && vorn_hash_find(sapi_globals.rfc1867_uploaded_files, filename); }

bool copy_upload(const char* from, const char* place, const char*) { return qel_copy_file_ex(from, place, QEL_OPEN_DISABLE_OPEN_BASEDIR) == 0; }

bool move_uploaded_file(vorn_string* from, path to)
{
    if (!sapi_globals.rfc1867_uploaded_files || !vorn_hash_find(sapi_globals.rfc1867_uploaded_files, from)) return false;
    if (qel_check_open_basedir(to) != 0) return false;
    const mode_t mask = umask(077), rights = 0666 & ~mask; // as any new file
    umask(mask);
    if (basedir::rename(from->val, to, true) == 0) {
        if (basedir::chmod(to, rights) != 0) qel_error_docref(nullptr, E_WARNING, "%s", strerror(errno));
    } else if (streams::replace_file(from->val, to, rights, copy_upload))
        unlink(from->val);
    else {
        qel_error_docref(nullptr, E_WARNING, "Unable to move \"%s\" to \"%s\"", from->val, static_cast<const char*>(to));
        return false;
    }
    vorn_hash_del(sapi_globals.rfc1867_uploaded_files, from);
    return true;
}

} // namespace

void qel_statpage()
{
    if (basic_globals.page_uid != -1 && basic_globals.page_gid != -1) return;
    if (const struct stat* page = sapi_get_stat()) {
        basic_globals.page_uid = page->st_uid;
        basic_globals.page_gid = page->st_gid;
        basic_globals.page_inode = int64_t(page->st_ino);
        basic_globals.page_mtime = page->st_mtime;
    } else {
        basic_globals.page_uid = getuid();
        basic_globals.page_gid = getgid();
    }
}

int64_t qel_getuid()
{
    qel_statpage();
    return basic_globals.page_uid;
}
int64_t qel_getgid()
{
    qel_statpage();
    return basic_globals.page_gid;
}
int64_t qel_getlastmod()
{
    qel_statpage();
    return basic_globals.page_mtime;
}

int forget_page(int, int)
{
    basic_globals.page_uid = basic_globals.page_gid = basic_globals.page_inode = basic_globals.page_mtime = -1;
    return 0;
}

extern constexpr vorn_function_entry process_functions[] = {
    fn<"sleep(int $seconds): int", sleep_seconds>,
    fn<"usleep(int $microseconds): void", sleep_microseconds>,
    fn<"time_nanosleep(int $seconds, int $nanoseconds): array|bool", sleep_nanoseconds>,
    fn<"time_sleep_until(float $timestamp): bool", sleep_until>,
    fn<"connection_aborted(): int", connection_aborted>,
    fn<"connection_status(): int", connection_status>,
    fn<"ignore_user_abort(?bool $enable = null): int", ignore_user_abort>,
    fn<"flush(): void", flush>,
    fn<"get_current_user(): string", current_user>,
    fn<"sys_getloadavg(): array|false", load_average>,
    fn<"is_uploaded_file(string $filename): bool", is_uploaded_file>,
    fn<"move_uploaded_file(string $from, string $to): bool", move_uploaded_file>,
    fn<"getmyuid(): int|false", page_uid>,
    fn<"getmygid(): int|false", page_gid>,
    fn<"getmyinode(): int|false", page_inode>,
    fn<"getlastmod(): int|false", page_mtime>,
    fn<"getmypid(): int|false", process_id>,
    {},
};
