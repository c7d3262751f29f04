/* Clocks: the time of day in microseconds, a clock that nobody sets, what the process has used, and names made from the time. */
#include <stdio.h>
#include <string.h>
#include <sys/resource.h>
#include <sys/time.h>
#include <time.h>
#include <unistd.h>

#include "Vorn/api/builders.h"
#include "Vorn/api/function.h"
#include "Vorn/api/print.h"
#include "Vorn/base/owned.h"
#include "ext/date/date.h"
#include "ext/standard/core/core.h"
#include "ext/standard/random/random.h"
#include "main/errors.h"
#include "main/format.h"

namespace {

constexpr uint64_t nanoseconds_per_second = 1000000000;

timeval time_of_day()
{
    timeval now = {};
    gettimeofday(&now, nullptr);
    return now;
}

double as_seconds(const timeval& time) { return double(time.tv_usec) / 1000000 + double(time.tv_sec); }

void microtime(bool as_float, qval* result)
{
    const timeval now = time_of_day();
    if (as_float)
        qval_set_double(result, as_seconds(now));
    else
        qval_set_string(result, vorn_strpprintf(0, "%.8F %ld", double(now.tv_usec) / 1000000, now.tv_sec));
}

void time_with_zone(bool as_float, qval* result)
{
    const timeval now = time_of_day();
    if (as_float) {
        qval_set_double(result, as_seconds(now));
        return;
    }
    const horlo_tzinfo* zone = get_timezone_info();
    if (!zone) return;
    const horlo_zone_period here = horlo_zone_period_at(now.tv_sec, zone);
    qval_set_new_array(result, 4);
    add_assoc_long(result, "sec", now.tv_sec);
    add_assoc_long(result, "usec", now.tv_usec);
    add_assoc_long(result, "minuteswest", -here.offset / 60);
    add_assoc_long(result, "dsttime", here.is_dst);
}

void resource_usage(int64_t mode, qval* result)
{
    rusage usage;
    if (getrusage(mode == 1 ? RUSAGE_CHILDREN : RUSAGE_SELF, &usage) == 0)
        qval_set_array(result, qel_describe_usage(&usage));
    else
        qval_set_bool(result, false);
}

void monotonic_time(bool as_number, qval* result)
{
    const uint64_t now = qel_hrtime_current();
    if (as_number) {
        qval_set_int(result, int64_t(now));
        return;
    }
    qval_set_array(result, vorn_new_packed_array(2));
    qval_set_int(vorn_packed_next(result->arr), int64_t(now / nanoseconds_per_second));
    qval_set_int(vorn_packed_next(result->arr), int64_t(now % nanoseconds_per_second));
}

/// No two calls of a process get the same microsecond.
vorn_string* unique_name(vorn_string* prefix, bool more_entropy)
{
    static timeval last;
    timeval now;
    do now = time_of_day();
    while (now.tv_sec == last.tv_sec && now.tv_usec == last.tv_usec);
    last = now;
    char digits[32];
    int length = snprintf(digits, sizeof digits, "%08x%05x", unsigned(now.tv_sec), unsigned(now.tv_usec));
    if (!more_entropy) return vorn_string_concat2(prefix->val, prefix->len, digits, size_t(length));
    const string_ref entropy(vorn_strpprintf(0, "%.8F", qel_combined_lcg() * 10));
    return vorn_string_concat3(prefix->val, prefix->len, digits, size_t(length), entropy->val, entropy->len);
}

void parse_time(vorn_string* timestamp, vorn_string* format, qval* result)
{
    tm parts = {};
    const char* rest = strptime(timestamp->val, format->val, &parts);
    if (!rest) {
        qval_set_bool(result, false);
        return;
    }
    qval_set_new_array(result, 9);
    add_assoc_long(result, "tm_sec", parts.tm_sec);
    add_assoc_long(result, "tm_min", parts.tm_min);
    add_assoc_long(result, "tm_hour", parts.tm_hour);
    add_assoc_long(result, "tm_mday", parts.tm_mday);
    add_assoc_long(result, "tm_mon", parts.tm_mon);
    add_assoc_long(result, "tm_year", parts.tm_year);
    add_assoc_long(result, "tm_wday", parts.tm_wday);
    add_assoc_long(result, "tm_yday", parts.tm_yday);
    add_assoc_string(result, "unparsed", rest);
}

} // namespace

vorn_array* qel_describe_usage(const rusage* usage)
{
    const struct {
        const char* name;
        int64_t value;
    } rows[] = { { "ru_oublock", usage->ru_oublock }, { "ru_inblock", usage->ru_inblock }, { "ru_msgsnd", usage->ru_msgsnd },
        { "ru_msgrcv", usage->ru_msgrcv }, { "ru_maxrss", usage->ru_maxrss }, { "ru_ixrss", usage->ru_ixrss }, { "ru_idrss", usage->ru_idrss },
        { "ru_minflt", usage->ru_minflt }, { "ru_majflt", usage->ru_majflt }, { "ru_nsignals", usage->ru_nsignals }, { "ru_nvcsw", usage->ru_nvcsw },
        { "ru_nivcsw", usage->ru_nivcsw }, { "ru_nswap", usage->ru_nswap }, { "ru_utime.tv_usec", usage->ru_utime.tv_usec },
        { "ru_utime.tv_sec", usage->ru_utime.tv_sec }, { "ru_stime.tv_usec", usage->ru_stime.tv_usec },
        { "ru_stime.tv_sec", usage->ru_stime.tv_sec } };
    qval array;
    qval_set_new_array(&array, std::size(rows));
    for (const auto& row : rows) add_assoc_long(&array, row.name, row.value);
    return array.arr;
}

uint64_t qel_hrtime_current()
{
    timespec now;
    if (clock_gettime(CLOCK_MONOTONIC, &now) != 0) return 0;
    return uint64_t(now.tv_sec) * nanoseconds_per_second + uint64_t(now.tv_nsec);
}

char* qel_std_date(time_t time)
{
    char text[40];
    return _estrdup(http_date(time, text));
}

int hrtime_minit(int, int)
{
    if (sysconf(_SC_MONOTONIC_CLOCK) > 0) return 0;
    qel_error_docref(nullptr, E_WARNING, "Failed to initialize high-resolution timer");
    return -1;
}

extern constexpr vorn_function_entry clock_functions[] = {
    fn<"microtime(bool $as_float = false): string|float", microtime>,
    fn<"gettimeofday(bool $as_float = false): array|float", time_with_zone>,
    fn<"getrusage(int $mode = 0): array|false", resource_usage>,
    fn<"hrtime(bool $as_number = false): array|int", monotonic_time>,
    fn<"uniqid(string $prefix = \"\", bool $more_entropy = false): string", unique_name>,
    fn<"strptime(string $timestamp, string $format): array|false", parse_time>,
    {},
};
