/* Seconds from fields, fields from seconds. */
#include <sys/time.h>
#include <time.h>

#include "Vorn/api/builders.h"
#include "Vorn/api/function.h"
#include "Vorn/api/parse.h"
#include "Vorn/base/hash.h"
#include "ext/date/date.h"

int64_t qel_time()
{
    struct timeval now;
    return gettimeofday(&now, nullptr) == 0 ? now.tv_sec : time(nullptr);
}

void qel_mktime(vorn_execute_data* frame, qval* return_value, bool utc)
{
    // What is left out, or null, is that of the current time.
    int64_t horlo_time::*const fields[]
        = { &horlo_time::hour, &horlo_time::minute, &horlo_time::second, &horlo_time::month, &horlo_time::day, &horlo_time::year };
    int64_t values[6];
    bool is_missing[6] = { false, true, true, true, true, true };
    const uint32_t count = vorn_frame_num_args(frame);
    if (vorn_parse_parameters(count, "l|l!l!l!l!l!", &values[0], &values[1], &is_missing[1], &values[2], &is_missing[2], &values[3], &is_missing[3],
            &values[4], &is_missing[4], &values[5], &is_missing[5])
        != 0)
        return;
    if (count == 6 && !is_missing[5] && values[5] >= 0 && values[5] <= 100) values[5] += values[5] < 70 ? 2000 : 1900;
    horlo_time* time = date::new_time(qel_time(), utc);
    if (!time) return;
    // When nothing is left out, the current moment does not count.
    time->epoch_seconds_current = false;
    for (uint32_t i = 0; i < 6; i++)
        if (i < count && !is_missing[i])
            time->*fields[i] = values[i];
        else
            time->epoch_seconds_current = true;
    horlo_compute_epoch(time, nullptr);
    qval_set_int(return_value, time->epoch_seconds);
    horlo_time_dtor(time);
}

namespace {

template <bool Utc> void make_time(vorn_execute_data* frame, qval* return_value) { qel_mktime(frame, return_value, Utc); }

bool is_date(int64_t month, int64_t day, int64_t year) { return year >= 1 && year <= 32767 && horlo_date_is_valid(year, month, day); }

/// The fields as the C library numbers them.
vorn_array* local_time(std::optional<int64_t> seconds, bool with_names)
{
    const horlo_time* time = date::new_time(seconds.value_or(qel_time()), false);
    if (!time) return nullptr;
    const std::pair<const char*, int64_t> fields[] = {
        { "tm_sec", time->second },
        { "tm_min", time->minute },
        { "tm_hour", time->hour },
        { "tm_mday", time->day },
        { "tm_mon", time->month - 1 },
        { "tm_year", time->year - 1900 },
        { "tm_wday", horlo_weekday(time->year, time->month, time->day) },
        { "tm_yday", horlo_year_day(time->year, time->month, time->day) },
        { "tm_isdst", time->dst },
    };
    horlo_time_dtor(const_cast<horlo_time*>(time));
    qval array;
    qval_set_new_array(&array, 9);
    for (const auto& [name, value] : fields)
        if (with_names)
            add_assoc_long(&array, name, value);
        else
            add_next_index_long(&array, value);
    return array.arr;
}

vorn_array* get_date(std::optional<int64_t> given)
{
    const int64_t seconds = given.value_or(qel_time());
    horlo_time* time = date::new_time(seconds, false);
    if (!time) return nullptr;
    const int64_t weekday = horlo_weekday(time->year, time->month, time->day);
    qval array;
    qval_set_new_array(&array, 11);
    add_assoc_long(&array, "seconds", time->second);
    add_assoc_long(&array, "minutes", time->minute);
    add_assoc_long(&array, "hours", time->hour);
    add_assoc_long(&array, "mday", time->day);
    add_assoc_long(&array, "wday", weekday);
    add_assoc_long(&array, "mon", time->month);
    add_assoc_long(&array, "year", time->year);
    add_assoc_long(&array, "yday", horlo_year_day(time->year, time->month, time->day));
    add_assoc_string(&array, "weekday", date::day_names[weekday]);
    add_assoc_string(&array, "month", date::month_names[time->month - 1]);
    add_index_long(&array, 0, seconds);
    horlo_time_dtor(time);
    return array.arr;
}

} // namespace

extern constexpr vorn_function_entry time_functions[] = {
    fn<"time(): int", qel_time>,
    raw<"mktime(int $hour, ?int $minute = null, ?int $second = null, ?int $month = null, ?int $day = null, ?int $year = null): int|false",
        make_time<false>>,
    raw<"gmmktime(int $hour, ?int $minute = null, ?int $second = null, ?int $month = null, ?int $day = null, ?int $year = null): int|false",
        make_time<true>>,
    fn<"checkdate(int $month, int $day, int $year): bool", is_date>,
    fn<"localtime(?int $timestamp = null, bool $associative = false): array", local_time>,
    fn<"getdate(?int $timestamp = null): array", get_date>,
    {},
};
