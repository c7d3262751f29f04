/* Days as numbers: day 0 is 1 January 1970. C++ only, for the library's own files. */
#pragma once

#include "ext/date/lib/horlo.h"

namespace horlo {

/// Sums and products that wrap. Scripts can ask for any year and any number of days: what leaves 64 bits has no meaning, but is no error.
constexpr int64_t add(int64_t a, int64_t b) { return int64_t(uint64_t(a) + uint64_t(b)); }
constexpr int64_t subtract(int64_t a, int64_t b) { return int64_t(uint64_t(a) - uint64_t(b)); }
constexpr int64_t multiply(int64_t a, int64_t b) { return int64_t(uint64_t(a) * uint64_t(b)); }

constexpr int64_t floor_divide(int64_t a, int64_t b) { return a / b - (a % b < 0); }
constexpr int64_t floor_remainder(int64_t a, int64_t b) { return a % b + (a % b < 0 ? b : 0); }

constexpr int64_t days_per_cycle = 146097; // of 400 years
constexpr int64_t seconds_per_day = 86400;

/// Days of the year before a month; the second row is that of leap years.
constexpr int16_t days_before_month[2][13] = {
    { 0, 31, 59, 90, 120, 151, 181, 212, 243, 273, 304, 334, 365 },
    { 0, 31, 60, 91, 121, 152, 182, 213, 244, 274, 305, 335, 366 },
};

/// The day number of 1 January.
constexpr int64_t first_day_of_year(int64_t year)
{
    const int64_t cycle = floor_divide(year, 400), rest = year - cycle * 400;
    return add(multiply(cycle, days_per_cycle), rest * 365 + (rest + 3) / 4 - (rest + 99) / 100 + (rest > 0) - 719528);
}

struct date {
    int64_t year;
    int month, day;
};
date date_of_day(int64_t number);

} // namespace horlo
