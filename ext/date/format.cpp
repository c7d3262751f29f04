/* Times as text: the letters of date(), their numbers for idate(), and the C library's strftime(), which follows the locale. */
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <time.h>

#include "Vorn/api/function.h"
#include "Vorn/api/parse.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/smart_str.h"
#include "ext/date/date.h"
#include "main/errors.h"
#include "main/format.h"
#include "main/services.h"

const char* const date::day_names[7] = { "Sunday", "Monday", "Tuesday", "Wednesday", "Thursday", "Friday", "Saturday" };
const char* const date::month_names[12]
    = { "January", "February", "March", "April", "May", "June", "July", "August", "September", "October", "November", "December" };

date::zone_view::zone_view(const horlo_time* time)
{
    if (time->zone_type == HORLO_ZONE_OFFSET) {
        offset = time->utc_offset;
        is_dst = false;
        snprintf(made_up, sizeof made_up, "GMT%c%02d%02d", offset < 0 ? '-' : '+', abs(offset / 3600), abs(offset % 3600 / 60));
        abbr = made_up;
    } else if (time->zone_type == HORLO_ZONE_ABBREVIATION) {
        offset = time->utc_offset + time->dst * 3600;
        is_dst = time->dst != 0;
        abbr = time->zone_abbr;
    } else if (!time->zone_info) {
        offset = 0;
        is_dst = false;
        abbr = "UTC";
    } else {
        const horlo_zone_period period = horlo_zone_period_at(time->epoch_seconds, time->zone_info);
        offset = period.offset;
        is_dst = period.is_dst;
        abbr = period.abbr;
    }
}

namespace {

constexpr int64_t twelve_hours(int64_t hour) { return hour % 12 ? hour % 12 : 12; }

/// The day in thousandths, beginning at midnight in Biel.
int64_t beat(int64_t seconds)
{
    int64_t tenths = (seconds % 86400 + 3600) * 10;
    if (tenths < 0) tenths += 864000;
    return tenths / 864 % 1000;
}

const char* ordinal_suffix(int64_t day)
{
    constexpr const char* suffixes[] = { "th", "st", "nd", "rd" };
    return day / 10 == 1 || day % 10 > 3 ? "th" : suffixes[day % 10];
}

struct writer {
    const horlo_time* time;
    const date::zone_view* zone; // null: UTC
    smart_str text = {};
    int64_t week = 0, week_year = 0;

    void put(const char* word) { smart_str_appends(&text, word); }
    void put(const char* word, size_t length) { smart_str_appendl(&text, word, length); }
    void put(char character) { smart_str_appendc(&text, character); }

    /// With zeros in front; a minus sign counts for the width.
    void number(int64_t value, int width = 1)
    {
        char digits[24];
        char *const end = digits + sizeof digits, *at = end;
        uint64_t rest = value < 0 ? -uint64_t(value) : uint64_t(value);
        width -= value < 0;
        do {
            *--at = char('0' + rest % 10);
            rest /= 10;
        } while (rest || end - at < width);
        if (value < 0) *--at = '-';
        put(at, size_t(end - at));
    }
    /// +hh:mm
    void offset(const char* separator)
    {
        const int32_t seconds = zone ? zone->offset : 0;
        put(seconds < 0 ? '-' : '+');
        number(abs(seconds / 3600), 2);
        put(separator);
        number(abs(seconds % 3600 / 60), 2);
    }
    void clock()
    {
        number(time->hour, 2);
        put(':');
        number(time->minute, 2);
        put(':');
        number(time->second, 2);
    }
    const char* day_name() const { return date::day_names[horlo_weekday(time->year, time->month, time->day)]; }
    const char* month_name() const { return date::month_names[time->month - 1]; }
    void find_week()
    {
        if (!week) horlo_iso_week(time->year, time->month, time->day, &week, &week_year);
    }
    void zone_id()
    {
        if (!zone)
            put("UTC");
        else if (time->zone_type == HORLO_ZONE_OFFSET)
            offset(":");
        else
            put(time->zone_type == HORLO_ZONE_ID ? time->zone_info->name : zone->abbr);
    }
    void letter(char letter);
};

void writer::letter(char letter)
{
    const horlo_time& t = *time;
    switch (letter) {
    case 'd': return number(t.day, 2);
    case 'D': return put(day_name(), 3);
    case 'j': return number(t.day);
    case 'l': return put(day_name());
    case 'S': return put(ordinal_suffix(t.day));
    case 'w': return number(horlo_weekday(t.year, t.month, t.day));
    case 'N': return number(horlo_iso_weekday(t.year, t.month, t.day));
    case 'z': return number(horlo_year_day(t.year, t.month, t.day));
    case 'W': find_week(); return number(week, 2);
    case 'o': find_week(); return number(week_year);
    case 'F': return put(month_name());
    case 'm': return number(t.month, 2);
    case 'M': return put(month_name(), 3);
    case 'n': return number(t.month);
    case 't': return number(horlo_month_length(t.year, t.month));
    case 'L': return put(horlo_is_leap_year(t.year) ? '1' : '0');
    case 'Y':
        if (t.year < 0) put('-');
        return number(llabs(t.year), 4);
    case 'y': return number(t.year % 100, 2);
    case 'a': return put(t.hour < 12 ? "am" : "pm");
    case 'A': return put(t.hour < 12 ? "AM" : "PM");
    case 'B': return number(beat(t.epoch_seconds), 3);
    case 'g': return number(twelve_hours(t.hour));
    case 'G': return number(t.hour);
    case 'h': return number(twelve_hours(t.hour), 2);
    case 'H': return number(t.hour, 2);
    case 'i': return number(t.minute, 2);
    case 's': return number(t.second, 2);
    case 'u': return number(t.microsecond, 6);
    case 'v': return number(t.microsecond / 1000, 3);
    case 'e': return zone_id();
    case 'I': return put(zone && zone->is_dst ? '1' : '0');
    case 'p':
        if (!zone || strcmp(zone->abbr, "UTC") == 0 || strcmp(zone->abbr, "Z") == 0) return put('Z');
        return offset(":");
    case 'P': return offset(":");
    case 'O': return offset("");
    case 'T': return put(zone ? zone->abbr : "GMT");
    case 'Z': return number(zone ? zone->offset : 0);
    case 'c':
        number(t.year, 4);
        put('-');
        number(t.month, 2);
        put('-');
        number(t.day, 2);
        put('T');
        clock();
        return offset(":");
    case 'r':
        put(day_name(), 3);
        put(", ");
        number(t.day, 2);
        put(' ');
        put(month_name(), 3);
        put(' ');
        number(t.year, 4);
        put(' ');
        clock();
        put(' ');
        return offset("");
    case 'U': return number(t.epoch_seconds);
    default: put(letter);
    }
}

} // namespace

vorn_string* date::format(const char* format, size_t length, const horlo_time* time, bool local)
{
    if (!length) return vorn_empty_string;
    alignas(zone_view) char place[sizeof(zone_view)];
    writer out = { time, local ? new (place) zone_view(time) : nullptr };
    for (const char *at = format, *end = format + length; at < end; at++)
        if (*at == '\\' && at + 1 < end)
            out.put(*++at);
        else
            out.letter(*at);
    return smart_str_extract(&out.text);
}

horlo_time* date::new_time(int64_t seconds, bool utc)
{
    horlo_tzinfo* zone = utc ? nullptr : get_timezone_info();
    if (!utc && !zone) return nullptr;
    horlo_time* time = horlo_time_ctor();
    if (utc)
        horlo_fields_from_epoch_utc(time, seconds);
    else {
        time->zone_info = zone;
        time->zone_type = HORLO_ZONE_ID;
        horlo_fields_from_epoch_local(time, seconds);
    }
    return time;
}

vorn_string* qel_format_date(const char* format, size_t length, int64_t seconds, bool local)
{
    horlo_time* time = date::new_time(seconds, !local);
    if (!time) return vorn_empty_string;
    vorn_string* text = date::format(format, length, time, local);
    horlo_time_dtor(time);
    return text;
}

namespace {

/// False when the letter stands for no number.
bool number_of(char letter, const horlo_time* time, bool utc, int64_t* number)
{
    const horlo_time& t = *time;
    int64_t week, week_year;
    switch (letter) {
    case 'B': *number = beat(t.epoch_seconds); break;
    case 'd':
    case 'j': *number = t.day; break;
    case 'g':
    case 'h': *number = twelve_hours(t.hour); break;
    case 'G':
    case 'H': *number = t.hour; break;
    case 'i': *number = t.minute; break;
    case 'I': *number = !utc && date::zone_view(time).is_dst; break;
    case 'L': *number = horlo_is_leap_year(t.year); break;
    case 'm':
    case 'n': *number = t.month; break;
    case 's': *number = t.second; break;
    case 't': *number = horlo_month_length(t.year, t.month); break;
    case 'U': *number = t.epoch_seconds; break;
    case 'w': *number = horlo_weekday(t.year, t.month, t.day); break;
    case 'W':
        horlo_iso_week(t.year, t.month, t.day, &week, &week_year);
        *number = week;
        break;
    case 'y': *number = t.year % 100; break;
    case 'Y': *number = t.year; break;
    case 'z': *number = horlo_year_day(t.year, t.month, t.day); break;
    case 'Z': *number = utc ? 0 : date::zone_view(time).offset; break;
    default: return false;
    }
    return true;
}

template <bool Local> vorn_string* format_time(std::string_view format, std::optional<int64_t> time)
{
    return qel_format_date(format.data(), format.size(), time.value_or(qel_time()), Local);
}

std::optional<int64_t> format_number(std::string_view format, std::optional<int64_t> seconds)
{
    if (format.size() != 1) {
        qel_error_docref(nullptr, E_WARNING, "idate format is one char");
        return {};
    }
    horlo_time* time = date::new_time(seconds.value_or(qel_time()), false);
    if (!time) return {};
    int64_t number;
    const bool known = number_of(format[0], time, false, &number);
    horlo_time_dtor(time);
    if (known) return number;
    qel_error_docref(nullptr, E_WARNING, "Unrecognized date format token");
    return {};
}

} // namespace

int64_t qel_idate(char letter, int64_t seconds, bool utc)
{
    horlo_time* time = date::new_time(seconds, utc);
    if (!time) return -1;
    int64_t number;
    const bool known = number_of(letter, time, utc, &number);
    horlo_time_dtor(time);
    return known ? number : -1;
}

void qel_strftime(vorn_execute_data* frame, qval* return_value, bool utc)
{
    vorn_string* format;
    int64_t seconds = 0;
    bool is_now = true;
    if (vorn_parse_parameters(vorn_frame_num_args(frame), "S|l!", &format, &seconds, &is_now) != 0) return;
    qval_set_bool(return_value, false);
    if (!format->len) return;
    if (vorn_frame_num_args(frame) < 2 || is_now) seconds = qel_time();
    horlo_time* time = date::new_time(seconds, utc);
    if (!time) return;

    struct tm fields = {};
    fields.tm_sec = int(time->second);
    fields.tm_min = int(time->minute);
    fields.tm_hour = int(time->hour);
    fields.tm_mday = int(time->day);
    fields.tm_mon = int(time->month - 1);
    fields.tm_year = int(time->year - 1900);
    fields.tm_wday = int(horlo_weekday(time->year, time->month, time->day));
    fields.tm_yday = int(horlo_year_day(time->year, time->month, time->day));
    fields.tm_zone = "GMT";
    if (!utc) {
        fields.tm_isdst = time->dst;
        fields.tm_gmtoff = time->utc_offset;
        fields.tm_zone = horlo_zone_period_at(seconds, time->zone_info).abbr;
    }
    const bool has_year = fields.tm_year == time->year - 1900;
    // The C library counts years in 32 bits, and says 0 both for an empty text and for one that does not fit.
    for (size_t size = 256; has_year && size <= 4096; size *= 2) {
        vorn_string* text = vorn_string_alloc(size - 1, false);
        if (const size_t length = strftime(text->val, size, format->val, &fields)) {
            qval_set_string(return_value, vorn_string_resize(text, length));
            return_value->str->val[length] = 0;
            break;
        }
        vorn_string_free(text);
    }
    horlo_time_dtor(time);
}

namespace {

template <bool Utc> void format_by_locale(vorn_execute_data* frame, qval* return_value) { qel_strftime(frame, return_value, Utc); }

} // namespace

extern constexpr vorn_function_entry format_functions_of_date[] = {
    fn<"date(string $format, ?int $timestamp = null): string", format_time<true>>,
    fn<"gmdate(string $format, ?int $timestamp = null): string", format_time<false>>,
    fn<"idate(string $format, ?int $timestamp = null): int|false", format_number>,
    raw<"strftime(string $format, ?int $timestamp = null): string|false", format_by_locale<false>>,
    raw<"gmstrftime(string $format, ?int $timestamp = null): string|false", format_by_locale<true>>,
    {},
};
