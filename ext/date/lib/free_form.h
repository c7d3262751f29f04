/* The formats of free-form dates. The scanner (free_form.re) finds the longest format that fits and names what reads it (free_form.cpp). */
#pragma once

#include "ext/date/lib/parse_date.h"

namespace horlo::free_form {

/// A token, which ends with a zero byte while it is being read.
struct token {
    horlo_scanner* scanner;
    horlo_time* time;
    const char* at;

    int64_t number(int digits) { return horlo_read_number(&at, digits); }
    int64_t signed_number(int digits) { return horlo_read_signed_number(scanner, &at, digits); }
    bool is_at(const char* bytes) const;
    void skip_blanks();
};

using action = void(token& text);

// Keywords and timestamps
action yesterday, now, noon, today, tomorrow, timestamp, first_last_day_of, back_front_of, nth_weekday_of, ago, weekday_name, relative_week,
    relative_unit, relative_number, month_name, zone, spaced_zone_offset;
// Times
action time_12h, time_24h, hour_minute, hour_minute_second;
// Dates; two or three letters of a name are the order of year, month and day
action date_mdy_slashes, date_ymd, date_long_year, date_ym, date_ymd_short, date_dmy_text, date_dmy, date_dmy_short, date_my_text, date_ym_text,
    date_mdy_text, date_dm_text, date_compact, day_of_year, iso_week_day, iso_week, date_ymd_text, year;
// Both
action date_time, log_time, month_day_time_12h, month_day_time_24h;
// Single bytes
action skipped, unexpected;

/// Moves the scanner behind the next token.
action* next(horlo_scanner* scanner);

} // namespace horlo::free_form
