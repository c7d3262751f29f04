/* Between fields and seconds: bringing fields into range, the zone's part in it, and what a relative time does to a date. */
#include <stdlib.h>
#include <string.h>

#include "Vorn/base/alloc.h"
#include "ext/date/lib/calendar.h"

using namespace horlo;

namespace {

/// Brings a field that counts from 0 into range.
void carry(int64_t size, int64_t* low, int64_t* high)
{
    // Floor division makes a negative field borrow: -1 second becomes 59 and takes one minute. The
    // quotient must be taken before the field is overwritten.
    const int64_t over = floor_divide(*low, size);
    *low = floor_remainder(*low, size);
    *high = add(*high, over);
}

// Months count from 1 and are shifted to 0 for the carry: month 0 becomes December of the year
// before, month 14 February of the year after.
void carry_months(int64_t* month, int64_t* year)
{
    if (*month >= 1 && *month <= 12) return;
    *month = add(*month, -1);
    carry(12, month, year);
    ++*month;
}

// The time owns its abbreviation. The copy is made before the old string is freed, so that an
// argument pointing into the old one can still be read.
void take_abbreviation(horlo_time* time, const char* abbreviation)
{
    if (time->zone_abbr && strcmp(time->zone_abbr, abbreviation) == 0) return;
    char* copy = _estrdup(abbreviation);
    if (time->zone_abbr) _efree(time->zone_abbr);
    time->zone_abbr = copy;
}

void drop_abbreviation(horlo_time* time)
{
    if (time->zone_abbr) _efree(time->zone_abbr);
    time->zone_abbr = nullptr;
}

// --- Relative times

/// "first day of", "last day of": the month may be out of range afterwards.
void go_to_first_or_last_day(horlo_time* time)
{
    if (time->relative.first_last_day_of == HORLO_FIRST_DAY_OF_MONTH) time->day = 1;
    if (time->relative.first_last_day_of == HORLO_LAST_DAY_OF_MONTH) {
        // Day 0 of the next month becomes the last day of this one in horlo_normalize.
        time->day = 0;
        time->month = add(time->month, 1);
    }
}

// Goes to day 1 of the month meant, or of the one after it for a last weekday; go_to_weekday
// searches from there. Months and years are set to 0, or add_relative_date would add them again.
void begin_special_relative(horlo_time* time)
{
    horlo_rel_time& relative = time->relative;
    if (relative.special_type != HORLO_SPECIAL_NTH_WEEKDAY && relative.special_type != HORLO_SPECIAL_LAST_WEEKDAY) return;
    time->day = 1;
    time->month = add(time->month, add(relative.months, relative.special_type == HORLO_SPECIAL_LAST_WEEKDAY));
    time->year = add(time->year, relative.years);
    relative.years = 0;
    relative.months = 0;
}

void go_to_weekday(horlo_time* time)
{
    horlo_rel_time& relative = time->relative;
    const int today = int(horlo_weekday(time->year, time->month, time->day));
    if (relative.weekday_behavior == 2) {
        // Within the current week, which ends on Sunday.
        if (today == 0 && relative.weekday != 0) relative.weekday -= 7;
        if (relative.weekday == 0 && today != 0) relative.weekday = 7;
        // Monday asked for on a Sunday is 1 - 7 = -6 days away, Sunday asked for on a Wednesday 7
        // - 3 = 4.
        time->day = add(time->day, relative.weekday - today);
        return;
    }
    int difference = relative.weekday - today;
    // Decides whether today counts. With days below 0 or a behavior of 1 it does; with 0 it does
    // not, so Monday asked for on a Monday is 7 days away.
    if (relative.days < 0 ? difference < 0 : difference <= -relative.weekday_behavior) difference += 7;
    // A negative weekday looks back: -1 on a Wednesday moves 1 - 7 - 3 = -9 days, to the Monday of
    // the week before.
    if (relative.weekday >= 0)
        time->day = add(time->day, difference);
    else
        time->day = add(time->day, abs(relative.weekday) - 7 - today);
    relative.have_weekday_relative = 0;
}

void add_relative_date(horlo_time* time)
{
    const horlo_rel_time& relative = time->relative;
    time->day = add(time->day, relative.days);
    time->month = add(time->month, relative.months);
    time->year = add(time->year, relative.years);
}

/// Days that skip Saturdays and Sundays.
void add_weekdays(horlo_time* time)
{
    // Five weekdays make a whole week. The rest keeps the sign of the amount and is what can run
    // into a weekend.
    const int64_t amount = time->relative.special_amount, rest = amount % 5;
    const int64_t today = horlo_weekday(time->year, time->month, time->day);
    int64_t days = add(multiply(amount / 5, 7), rest);
    // Three from a Thursday: 4 + 3 is over 5, so 3 + 2 = 5 days lead to Tuesday. Five from a
    // Saturday are 7 - 1 = 6 days, to Friday.
    if (amount > 0) {
        if (rest == 0)
            days = add(days, today == 0 ? -2 : today == 6 ? -1 : 0);
        else
            days = add(days, today == 6 ? 1 : today + rest > 5 ? 2 : 0);
    } else {
        // An amount of 0 also comes here and moves a Saturday or Sunday to Monday. One back from a
        // Monday is -1 - 2 = -3 days, to Friday.
        if (rest == 0)
            days = add(days, today == 6 ? 2 : today == 0 ? 1 : 0);
        else
            days = add(days, today == 0 ? -1 : today + rest < 1 ? -2 : 0);
    }
    time->day = add(time->day, days);
}

/// What moves the date: days and more, weekdays.
void apply_relative_date(horlo_time* time)
{
    horlo_rel_time& relative = time->relative;
    if (relative.have_special_relative) begin_special_relative(time);
    go_to_first_or_last_day(time);
    // The steps above can push the month past 12, but horlo_weekday indexes a table with it.
    horlo_normalize(time);
    if (relative.have_weekday_relative) {
        go_to_weekday(time);
        horlo_normalize(time);
    }
    if (time->have_relative) add_relative_date(time);
    // Again, because the date may now be in another month. This must come before normalizing: one
    // month after 31 January is 31 February here, which would turn into March and give the wrong
    // last day.
    go_to_first_or_last_day(time);
    horlo_normalize(time);
    if (relative.have_special_relative && relative.special_type == HORLO_SPECIAL_WEEKDAYS) {
        add_weekdays(time);
        horlo_normalize(time);
    }
    relative.special_type = 0;
    relative.special_amount = 0;
}

/// The relative hours and less, in seconds. What is less than a second goes to the time.
int64_t take_passing_seconds(horlo_time* time)
{
    if (!time->have_relative) return 0;
    const horlo_rel_time& relative = time->relative;
    // Hours and less stay out of the fields, so that instant_after can add them to an instant as
    // time that passes.
    int64_t seconds = add(add(multiply(relative.hours, 3600), multiply(relative.minutes, 60)), relative.seconds);
    if (relative.microseconds) {
        time->microsecond = add(time->microsecond, relative.microseconds);
        carry(1000000, &time->microsecond, &seconds);
    }
    return seconds;
}

// --- Seconds

/// The fields, in range, as seconds. Years that do not fit are all the same one.
int64_t local_seconds(const horlo_time* time)
{
    // 40 billion years either way come to about 1.26e18 seconds, which 64 bits hold.
    constexpr int64_t last_year = 40'000'000'000, clamped = 922337203685477580;
    int64_t seconds = time->year > last_year ? clamped : time->year < -last_year ? -clamped : first_day_of_year(time->year) * seconds_per_day;
    seconds = add(seconds, horlo_year_day(time->year, time->month, time->day) * seconds_per_day);
    return add(add(seconds, multiply(time->hour, 3600)), add(multiply(time->minute, 60), time->second));
}

/// Where a relative time begins to count.
int64_t local_start(horlo_time time)
{
    // The time is a copy, so the caller's fields stay as they are. The month must be in range to
    // index the table; days and less are just summed.
    carry_months(&time.month, &time.year);
    return local_seconds(&time);
}

/// What holds at a local time that says no more of itself. One that the clocks skip belongs to what was before the change.
horlo_zone_period usual_period_at_local_time(int64_t local, const horlo_tzinfo* zone)
{
    // A first guess that reads the local time as if it were UTC; the next lookup corrects it by
    // the offset found.
    const horlo_zone_period before = horlo_zone_period_at(local, zone);
    const horlo_zone_period after = horlo_zone_period_at(add(local, -before.offset), zone);
    // A period without a beginning has no change to compare with, and INT64_MIN must not enter the
    // sum below.
    if (before.offset == after.offset || after.since == INT64_MIN) return after;
    const int64_t utc = add(local, -after.offset);
    // With -18000 before and -14400 after a change at 07:00 UTC, the skipped 02:30 gives 06:30,
    // between 06:00 and 07:00, so -18000 holds.
    const bool in_transition = utc >= after.since + (before.offset - after.offset) && utc < after.since;
    return in_transition ? before : after;
}

/// What holds at a local time to which a time moves. In an hour that the clocks show twice, a time stays on its own side of the change. `start` is
/// the local time from which a relative one counts: when it goes back to a day that the calendar skips, it arrives before that day.
horlo_zone_period period_at_local_time(int64_t local, int64_t start, const horlo_time* time, const horlo_tzinfo* zone)
{
    const auto period_when_shown
        = [zone](int64_t shown, const horlo_zone_period& period) { return horlo_zone_period_at(add(shown, -period.offset), zone); };
    horlo_zone_period own = {};
    // A time that knows its instant and still shows the same reading keeps its period, so that
    // computing it again does not move it to the other showing of a repeated hour.
    if (time->epoch_seconds_current) {
        own = horlo_zone_period_at(time->epoch_seconds, zone);
        if (add(time->epoch_seconds, own.offset) == local) return own;
    }
    const horlo_zone_period usual = usual_period_at_local_time(local, zone);
    // Its own period also stays if the new reading occurs in it and the old reading occurs in the
    // usual one too: from the second 01:30 of a night, 01:45 is the second one as well.
    if (time->epoch_seconds_current && own.offset != usual.offset && period_when_shown(local, own).since == own.since
        && period_when_shown(add(time->epoch_seconds, own.offset), usual).since == usual.since)
        return own;
    // Say the offset goes from -10 to +14 hours and skips the 30th. Going back to it from noon on
    // the 31st, -10 would show noon on the 31st again; +14 gives an instant that shows noon on the
    // 29th.
    if (local < start) {
        const horlo_zone_period behind = period_when_shown(local, usual);
        if (add(local, behind.offset - usual.offset) >= start) return behind;
    }
    return usual;
}

/// The clock's reading counts for whole days of hours on the way forward into summer time, so that it is noon 24 hours after noon, and for the
/// distance between two dates if it has days, so that it leads from one to the other.
bool moves_on_clock(const horlo_rel_time& relative, const horlo_zone_period& begin, const horlo_zone_period& end)
{
    if (relative.total_days > 0) return true;
    const bool is_days_of_hours = relative.hours > 0 && relative.hours % 24 == 0 && !relative.years && !relative.months && !relative.days
        && !relative.minutes && !relative.seconds && !relative.microseconds;
    // A total_days of 0 rules out the clock's reading, so the hours count as time that passes.
    return is_days_of_hours && relative.total_days && end.offset > begin.offset && end.is_dst != begin.is_dst;
}

/// The moment that comes `passing` seconds after a local time.
int64_t instant_after(int64_t local, int64_t passing, int64_t start, const horlo_time* time, const horlo_tzinfo* zone)
{
    const horlo_zone_period begin = period_at_local_time(local, start, time, zone);
    const int64_t instant = add(add(local, -begin.offset), passing);
    // Noon at -18000 is 17:00 UTC. If summer time at -14400 begins within the next 24 hours, 17:00
    // UTC shows 13:00; going by the clock gives noon, 16:00 UTC.
    if (!passing || !moves_on_clock(time->relative, begin, horlo_zone_period_at(instant, zone))) return instant;
    const int64_t shown = add(local, passing);
    return add(shown, -period_at_local_time(shown, start, time, zone).offset);
}

void take_period(horlo_time* time, int64_t seconds, horlo_tzinfo* zone)
{
    const horlo_zone_period period = horlo_zone_period_at(seconds, zone);
    // This offset already contains daylight saving. With an abbreviation, utc_offset leaves it out
    // and dst * 3600 is added apart.
    time->utc_offset = period.offset;
    time->dst = period.is_dst;
    take_abbreviation(time, period.abbr);
}

void set_fields(horlo_time* time, int64_t local)
{
    // The floor keeps times before 1970 right: -1 is 23:59:59 on day -1, 31 December 1969.
    // Microseconds are not touched.
    const int64_t rest = floor_remainder(local, seconds_per_day);
    const date date = date_of_day(floor_divide(local, seconds_per_day));
    time->year = date.year;
    time->month = date.month;
    time->day = date.day;
    time->hour = rest / 3600;
    time->minute = rest % 3600 / 60;
    time->second = rest % 60;
    time->fields_current = 1;
}

} // namespace

void horlo_range_limit(int64_t start, int64_t end, int64_t size, int64_t* a, int64_t* b)
{
    if (*a >= start && *a < end) return;
    *a = add(*a, -start);
    carry(size, a, b);
    *a += start;
}

// Goes from the smallest field up, because each carry can push the next field out of range, and
// settles the month before the day, because it indexes the table of days. An unset second leaves
// minutes and hours alone.
void horlo_normalize(horlo_time* time)
{
    if (time->microsecond != HORLO_UNSET) carry(1000000, &time->microsecond, &time->second);
    if (time->second != HORLO_UNSET) {
        carry(60, &time->second, &time->minute);
        carry(60, &time->minute, &time->hour);
        carry(24, &time->hour, &time->day);
    }
    carry_months(&time->month, &time->year);
    if (time->day >= 1 && time->day <= 28) return;
    // Whole cycles apart, so that no sum can leave its range.
    const int64_t cycles = time->day / days_per_cycle, year = time->year % 400;
    const date date = date_of_day(first_day_of_year(year) + horlo_year_day(year, time->month, time->day % days_per_cycle));
    time->year = add(time->year, date.year - year + cycles * 400);
    time->month = date.month;
    time->day = date.day;
}

// The base is the date whose months lend their days; its own month is brought into range too, as
// it picks their lengths.
void horlo_rel_normalize(horlo_time* base, horlo_rel_time* relative)
{
    carry(1000000, &relative->microseconds, &relative->seconds);
    carry(60, &relative->seconds, &relative->minutes);
    carry(60, &relative->minutes, &relative->hours);
    carry(24, &relative->hours, &relative->days);
    carry(12, &relative->months, &relative->years);
    carry_months(&base->month, &base->year);

    // Leaves at most 146097 days to the loop below, which borrows month by month.
    if (relative->days < -days_per_cycle) {
        const int64_t cycles = -(relative->days / days_per_cycle);
        relative->days += cycles * days_per_cycle;
        relative->years = add(relative->years, -cycles * 400);
    }
    int64_t year = base->year, month = base->month;
    // With -1 day and a base in March 2023, February lends 28 days and leaves 27. With invert,
    // March itself lends 31 and leaves 30, and further borrowing goes on to April.
    while (relative->days < 0) {
        if (!relative->invert && --month < 1) {
            month = 12;
            year--;
        }
        relative->days += horlo_month_length(year, month);
        relative->months--;
        if (relative->invert && ++month > 12) {
            month = 1;
            year++;
        }
    }
    carry(12, &relative->months, &relative->years);
}

void horlo_compute_epoch(horlo_time* time, horlo_tzinfo* zone)
{
    // Must be read before the relative part moves the fields. Without one, INT64_MIN keeps
    // period_at_local_time from seeing a move back.
    const int64_t start = time->have_relative ? local_start(*time) : INT64_MIN;
    apply_relative_date(time);
    const int64_t local = local_seconds(time), passing = take_passing_seconds(time);
    int64_t seconds = add(local, passing);
    if (time->zone_type == HORLO_ZONE_OFFSET || time->zone_type == HORLO_ZONE_ABBREVIATION) {
        time->is_localtime = 1;
        seconds = add(seconds, -time->utc_offset - (time->zone_type == HORLO_ZONE_ABBREVIATION ? time->dst * 3600 : 0));
    } else if (horlo_tzinfo* own = time->zone_type == HORLO_ZONE_ID ? time->zone_info : zone) {
        time->is_localtime = 1;
        // instant_after still reads the old epoch_seconds to find the time's side of a change;
        // horlo_set_zone then needs the new one for its lookup.
        time->epoch_seconds = seconds = instant_after(local, passing, start, time, own);
        horlo_set_zone(time, own);
    }
    time->epoch_seconds = seconds;
    // The passing seconds are not in the fields yet, so these are read back from the instant.
    if (passing) set_fields(time, add(seconds, horlo_time_current_offset(time)));
    time->epoch_seconds_current = 1;
    // Cleared so that a second call does not apply the relative time again.
    time->have_relative = 0;
    time->relative.have_weekday_relative = 0;
    time->relative.have_special_relative = 0;
    time->relative.first_last_day_of = 0;
}

// Zone type, zone_info and abbreviation stay, so that horlo_apply_zone_view can return to local
// time.
void horlo_fields_from_epoch_utc(horlo_time* time, int64_t seconds)
{
    set_fields(time, seconds);
    time->utc_offset = 0;
    time->dst = 0;
    time->epoch_seconds = seconds;
    time->epoch_seconds_current = 1;
    time->is_localtime = 0;
}

void horlo_fields_from_epoch_local(horlo_time* time, int64_t seconds)
{
    if (time->zone_type == HORLO_ZONE_NONE) {
        time->is_localtime = 0;
        time->have_zone = 0;
        return;
    }
    if (time->zone_type == HORLO_ZONE_ID) {
        const horlo_zone_period period = horlo_zone_period_at(seconds, time->zone_info);
        time->utc_offset = period.offset;
        time->dst = period.is_dst;
        horlo_time_set_abbr(time, period.abbr);
        set_fields(time, add(seconds, period.offset));
    } else
        set_fields(time, add(seconds, time->utc_offset + time->dst * 3600));
    time->epoch_seconds = seconds;
    time->epoch_seconds_current = 1;
    time->is_localtime = 1;
    time->have_zone = 1;
}

void horlo_refresh_fields(horlo_time* time)
{
    // The instant leads and the fields follow, as is needed after a change of zone or offset.
    set_fields(time, add(time->epoch_seconds, horlo_time_current_offset(time)));
    time->epoch_seconds_current = 1;
    time->is_localtime = 1;
    time->have_zone = 1;
}

// --- Zones

void horlo_set_zone_offset(horlo_time* time, int64_t seconds)
{
    drop_abbreviation(time);
    time->utc_offset = int32_t(seconds);
    time->have_zone = 1;
    time->zone_type = HORLO_ZONE_OFFSET;
    time->dst = 0;
    time->zone_info = nullptr;
}

void horlo_set_zone_abbr(horlo_time* time, const horlo_abbr_zone* zone)
{
    take_abbreviation(time, zone->abbr);
    time->zone_info = nullptr;
    time->have_zone = 1;
    time->utc_offset = int32_t(zone->utc_offset);
    time->zone_type = HORLO_ZONE_ABBREVIATION;
    time->dst = zone->dst;
}

// Looks up the offset at epoch_seconds, which must be set before the call. The pointer itself is
// kept, so the zone must outlive its use by the time.
void horlo_set_zone(horlo_time* time, horlo_tzinfo* zone)
{
    take_period(time, time->epoch_seconds, zone);
    time->zone_info = zone;
    time->have_zone = 1;
    time->zone_type = HORLO_ZONE_ID;
}

int horlo_apply_zone_view(horlo_time* time, int local)
{
    if (!local) {
        horlo_fields_from_epoch_utc(time, time->epoch_seconds);
        return 0;
    }
    // A time with just an offset or abbreviation has no zone_info; it is refused and stays as it
    // was.
    if (!time->zone_info) return -1;
    horlo_fields_from_epoch_local(time, time->epoch_seconds);
    return 0;
}

void horlo_fill_missing(horlo_time* parsed, const horlo_time* reference, int options)
{
    // A date alone means midnight. The zeros count as given fields in the checks below.
    if (!(options & HORLO_KEEP_TIME) && parsed->have_date && !parsed->have_time)
        parsed->hour = parsed->minute = parsed->second = parsed->microsecond = 0;

    int64_t horlo_time::*const fields[]
        = { &horlo_time::year, &horlo_time::month, &horlo_time::day, &horlo_time::hour, &horlo_time::minute, &horlo_time::second };
    const auto known = [](auto value) { return value == HORLO_UNSET ? 0 : value; };
    bool says_nothing = true, says_all = true;
    // One unset field disproves says_all, one set field says_nothing. This must run before the
    // gaps are filled.
    for (auto field : fields) (parsed->*field == HORLO_UNSET ? says_all : says_nothing) = false;
    // If a field was given, "10:00" for instance, the reference's fraction of a second would not
    // belong to it.
    if (parsed->microsecond == HORLO_UNSET) parsed->microsecond = says_nothing ? known(reference->microsecond) : 0;
    for (auto field : fields)
        if (parsed->*field == HORLO_UNSET) parsed->*field = known(reference->*field);
    if (parsed->utc_offset == HORLO_UNSET) parsed->utc_offset = known(reference->utc_offset);
    if (parsed->dst == HORLO_UNSET) parsed->dst = known(reference->dst);
    if (!parsed->zone_abbr && reference->zone_abbr) parsed->zone_abbr = _estrdup(reference->zone_abbr);
    if (!parsed->zone_info && reference->zone_info)
        parsed->zone_info = options & HORLO_SHARE_ZONE ? reference->zone_info : horlo_tzinfo_clone(reference->zone_info);
    if (parsed->zone_type == HORLO_ZONE_NONE && reference->zone_type != HORLO_ZONE_NONE) {
        parsed->zone_type = reference->zone_type;
        parsed->is_localtime = 1;
    }
    if (says_all || !reference->epoch_seconds_current) return;
    // Not only the same fields: clocks can show them twice, and those of another zone show others.
    parsed->epoch_seconds = reference->epoch_seconds;
    // With this instant, horlo_compute_epoch can tell on which side of a change the time lies.
    parsed->epoch_seconds_current = 1;
    if (says_nothing) horlo_fields_from_epoch_local(parsed, reference->epoch_seconds);
}
