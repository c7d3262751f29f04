/* The distance between two times, and times plus or minus a distance. */
#include <utility>

#include "ext/date/lib/calendar.h"

using namespace horlo;

namespace {

/// How far a time's clock is ahead of UTC at a moment.
int32_t offset_at(int64_t seconds, const horlo_time* time)
{
    // A zone with an ID can change its offset, so the period that holds at `seconds` decides. The
    // other kinds use the offset the time itself carries, whatever `seconds` is.
    return time->zone_type == HORLO_ZONE_ID ? horlo_zone_period_at(seconds, time->zone_info).offset : horlo_time_current_offset(time);
}

/// The time as a clock shows it that is `offset` ahead of UTC. The copy owns nothing.
horlo_time clock_time(const horlo_time* time, int32_t offset)
{
    horlo_time shown = *time;
    // The struct copy shares this pointer, so it is cleared and the string stays with `time`
    // alone.
    shown.zone_abbr = nullptr;
    horlo_fields_from_epoch_utc(&shown, add(time->epoch_seconds, offset));
    return shown;
}

} // namespace

horlo_rel_time* horlo_time_diff(const horlo_time* one, const horlo_time* two)
{
    // Both times are shown on the clock of `one`, so a mere difference in zone does not turn up as
    // hours.
    horlo_time base = clock_time(two, offset_at(two->epoch_seconds, one));
    horlo_time from = clock_time(one, horlo_time_current_offset(one)), to = base;
    int64_t passed = subtract(two->epoch_seconds, one->epoch_seconds);

    horlo_rel_time* distance = horlo_rel_time_ctor();
    if (horlo_time_compare(one, two) > 0) {
        distance->invert = 1;
        std::swap(from, to);
        passed = subtract(0, passed);
    }
    distance->microseconds = to.microsecond - from.microsecond;
    const bool borrows = distance->microseconds < 0;
    // A negative microsecond part borrows one second: from 10:00:00.7 to 10:00:02.2 is 2 - 1 = 1
    // second, and -500000 + 1000000 = 500000 microseconds.
    const int64_t by_clock = subtract(subtract(to.epoch_seconds, from.epoch_seconds), borrows);
    // Below a day the seconds that really passed count, not the clocks: 22:00 to 06:00 in a night
    // when clocks go forward an hour is 25200 seconds, so 7 hours and not 8.
    if (by_clock < seconds_per_day) {
        // It can be a whole day and more when the clocks are set back.
        passed -= borrows;
        distance->microseconds += borrows * 1000000;
        distance->hours = passed / 3600;
        distance->minutes = passed % 3600 / 60;
        distance->seconds = passed % 60;
        return distance;
    }
    distance->years = to.year - from.year;
    distance->months = to.month - from.month;
    distance->days = to.day - from.day;
    distance->hours = to.hour - from.hour;
    distance->minutes = to.minute - from.minute;
    distance->seconds = to.second - from.second;
    distance->total_days = by_clock / seconds_per_day;
    horlo_rel_normalize(&base, distance);
    return distance;
}

namespace {

horlo_time* move(const horlo_time* time, const horlo_rel_time& change)
{
    horlo_time* moved = horlo_time_clone(time);
    moved->relative = change;
    moved->have_relative = 1;
    // The epoch must be computed with the change in place before the fields are refreshed. `time`
    // is untouched, and the caller owns the clone.
    horlo_compute_epoch(moved, nullptr);
    horlo_refresh_fields(moved);
    return moved;
}

// `invert` is left empty in the result, since the sign of the amounts already holds the direction.
horlo_rel_time amounts_of(const horlo_rel_time* interval, bool negative)
{
    const int64_t sign = negative ? -1 : 1;
    return {
        .years = multiply(interval->years, sign),
        .months = multiply(interval->months, sign),
        .days = multiply(interval->days, sign),
        .hours = multiply(interval->hours, sign),
        .minutes = multiply(interval->minutes, sign),
        .seconds = multiply(interval->seconds, sign),
        .microseconds = multiply(interval->microseconds, sign),
        .total_days = interval->total_days,
    };
}

} // namespace

horlo_time* horlo_time_add(const horlo_time* time, const horlo_rel_time* interval)
{
    // These intervals are handed on whole, because `amounts_of` would drop their weekday and
    // special members.
    if (interval->have_weekday_relative || interval->have_special_relative) return move(time, *interval);
    horlo_rel_time change = amounts_of(interval, interval->invert);
    change.first_last_day_of = interval->first_last_day_of;
    return move(time, change);
}

// Subtracting flips the direction: an inverted interval of 1 day gets sign 1 and so adds a day.
horlo_time* horlo_time_sub(const horlo_time* time, const horlo_rel_time* interval) { return move(time, amounts_of(interval, !interval->invert)); }
