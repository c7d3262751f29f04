/* The calendar: weekdays, weeks, lengths of months. Nothing here has state. */
#include "ext/date/lib/calendar.h"

using namespace horlo;

namespace {

/// A year has 53 weeks when it begins or ends on a Thursday.
int weeks_in_year(int64_t year)
{
    const int64_t first = horlo_weekday(year, 1, 1);
    // A common year ends on the weekday on which it began, a leap year one day later: 2020 began
    // on a Wednesday and ended on a Thursday.
    return first == 4 || (first == 3 && horlo_is_leap_year(year)) ? 53 : 52;
}

} // namespace

date horlo::date_of_day(int64_t number)
{
    // Counting from a 1 March of a year that 400 divides, the leap day is the last of its year, and of its cycle.
    const int64_t days = add(number, 719468), cycle = floor_divide(days, days_per_cycle), in_cycle = days - cycle * days_per_cycle;
    // The quotients take out the leap days before dividing by 365. Day 0 gives in_cycle 135080,
    // year 369, in_year 306 and month 10, which is 1 January 1970.
    const int64_t year = (in_cycle - in_cycle / 1460 + in_cycle / 36524 - in_cycle / 146096) / 365;
    const int in_year = int(in_cycle - (365 * year + year / 4 - year / 100));
    // From March on, five months take 153 days (31, 30, 31, 30, 31), so this needs no table.
    const int month = (5 * in_year + 2) / 153; // 0: March
    return { year + cycle * 400 + (month > 9), month < 10 ? month + 3 : month - 9, in_year - (153 * month + 2) / 5 + 1 };
}

// Counts from 0. The month must be 1 to 12, as it indexes the table; the day may lie outside the
// month.
int64_t horlo_year_day(int64_t year, int64_t month, int64_t day) { return add(days_before_month[horlo_is_leap_year(year)][month - 1], day - 1); }

int64_t horlo_month_length(int64_t year, int64_t month)
{
    const int16_t* before = days_before_month[horlo_is_leap_year(year)];
    return before[month] - before[month - 1];
}

// 0 is Sunday, 6 is Saturday.
int64_t horlo_weekday(int64_t year, int64_t month, int64_t day)
{
    // Weekdays come again after 400 years. Day 0 was a Thursday.
    const int64_t number = first_day_of_year(year % 400) + horlo_year_day(year, month, day % 7) + 4;
    return number - floor_divide(number, 7) * 7;
}

int64_t horlo_iso_weekday(int64_t year, int64_t month, int64_t day)
{
    const int64_t weekday = horlo_weekday(year, month, day);
    return weekday ? weekday : 7;
}

void horlo_iso_week(int64_t year, int64_t month, int64_t day, int64_t* week, int64_t* week_year)
{
    *week_year = year;
    *week = (horlo_year_day(year, month, day) - horlo_iso_weekday(year, month, day) + 11) / 7;
    // 1 January 2021, a Friday, gives (0 - 5 + 11) / 7 = 0 and so week 53 of 2020.
    if (*week < 1)
        *week = weeks_in_year(--*week_year);
    else if (*week > weeks_in_year(year)) {
        *week = 1;
        ++*week_year;
    }
}

void horlo_iso_date(int64_t year, int64_t month, int64_t day, int64_t* week_year, int64_t* week, int64_t* weekday)
{
    horlo_iso_week(year, month, day, week, week_year);
    *weekday = horlo_iso_weekday(year, month, day);
}

// Days from 1 January, negative where week 1 begins in the year before: 2020 began on a Wednesday,
// so Monday of week 1 is 1 - 3 = -2, 30 December.
int64_t horlo_iso_week_day_offset(int64_t week_year, int64_t week, int64_t weekday)
{
    const int64_t first = horlo_weekday(week_year, 1, 1);
    return add(add(multiply(add(week, -1), 7), weekday), first >= 5 ? 7 - first : -first);
}

void horlo_date_from_iso_week(int64_t week_year, int64_t week, int64_t weekday, int64_t* year, int64_t* month, int64_t* day)
{
    // Going through a day number lets a week or weekday out of range roll into its neighbours.
    const date found = date_of_day(add(first_day_of_year(week_year), horlo_iso_week_day_offset(week_year, week, weekday)));
    *year = found.year;
    *month = found.month;
    *day = found.day;
}

int horlo_time_is_valid(int64_t hour, int64_t minute, int64_t second)
{
    return hour >= 0 && hour < 24 && minute >= 0 && minute < 60 && second >= 0 && second < 60;
}

int horlo_date_is_valid(int64_t year, int64_t month, int64_t day)
{
    // The month is tested first, because horlo_month_length indexes a table with it.
    return month >= 1 && month <= 12 && day >= 1 && day <= horlo_month_length(year, month);
}
