/* The readers that the parsers of dates are made of, and the words they know. */
#include "ext/date/lib/parse_date.h"

#include <ctype.h>
#include <string.h>

#include <algorithm>

#include "Vorn/base/alloc.h"
#include "Vorn/base/characters.h"
#include "ext/date/lib/calendar.h"

using horlo::add;
using horlo::multiply;

namespace {

// One table row: `value` is the month or the amount, and `behavior` is handed out only by
// `horlo_read_relative_word`.
struct word_row {
    const char* name;
    int behavior, value;
};

// Names are lower case because the search ignores case. Words have to match whole, so short and
// long forms each need a row; "may" serves as both.
constexpr word_row month_names[] = {
    { "jan", 0, 1 },
    { "feb", 0, 2 },
    { "mar", 0, 3 },
    { "apr", 0, 4 },
    { "may", 0, 5 },
    { "jun", 0, 6 },
    { "jul", 0, 7 },
    { "aug", 0, 8 },
    { "sep", 0, 9 },
    { "sept", 0, 9 },
    { "oct", 0, 10 },
    { "nov", 0, 11 },
    { "dec", 0, 12 },
    { "i", 0, 1 },
    { "ii", 0, 2 },
    { "iii", 0, 3 },
    { "iv", 0, 4 },
    { "v", 0, 5 },
    { "vi", 0, 6 },
    { "vii", 0, 7 },
    { "viii", 0, 8 },
    { "ix", 0, 9 },
    { "x", 0, 10 },
    { "xi", 0, 11 },
    { "xii", 0, 12 },
    { "january", 0, 1 },
    { "february", 0, 2 },
    { "march", 0, 3 },
    { "april", 0, 4 },
    { "june", 0, 6 },
    { "july", 0, 7 },
    { "august", 0, 8 },
    { "september", 0, 9 },
    { "october", 0, 10 },
    { "november", 0, 11 },
    { "december", 0, 12 },
};

// Words become amounts: "last" is -1 and "next" the same as "first". "this" has amount 0 and is
// the one row with behavior 1.
constexpr word_row relative_words[] = {
    { "first", 0, 1 },
    { "next", 0, 1 },
    { "second", 0, 2 },
    { "third", 0, 3 },
    { "fourth", 0, 4 },
    { "fifth", 0, 5 },
    { "sixth", 0, 6 },
    { "seventh", 0, 7 },
    { "eight", 0, 8 },
    { "eighth", 0, 8 },
    { "ninth", 0, 9 },
    { "tenth", 0, 10 },
    { "eleventh", 0, 11 },
    { "twelfth", 0, 12 },
    { "last", 0, -1 },
    { "previous", 0, -1 },
    { "this", 1, 0 },
};

using enum horlo_unit;
// The number depends on the unit: a factor for plain amounts, so a fortnight is 14 days; the day
// of the week from Sunday as 0 for weekdays; the special type for the last two rows.
constexpr horlo_relunit units[] = {
    { "ms", microsecond, 1000 },
    { "msec", microsecond, 1000 },
    { "msecs", microsecond, 1000 },
    { "millisecond", microsecond, 1000 },
    { "milliseconds", microsecond, 1000 },
    { "µs", microsecond, 1 },
    { "usec", microsecond, 1 },
    { "usecs", microsecond, 1 },
    { "µsec", microsecond, 1 },
    { "µsecs", microsecond, 1 },
    { "microsecond", microsecond, 1 },
    { "microseconds", microsecond, 1 },
    { "sec", second, 1 },
    { "secs", second, 1 },
    { "second", second, 1 },
    { "seconds", second, 1 },
    { "min", minute, 1 },
    { "mins", minute, 1 },
    { "minute", minute, 1 },
    { "minutes", minute, 1 },
    { "hour", hour, 1 },
    { "hours", hour, 1 },
    { "day", day, 1 },
    { "days", day, 1 },
    { "week", day, 7 },
    { "weeks", day, 7 },
    { "fortnight", day, 14 },
    { "fortnights", day, 14 },
    { "forthnight", day, 14 },
    { "forthnights", day, 14 },
    { "month", month, 1 },
    { "months", month, 1 },
    { "year", year, 1 },
    { "years", year, 1 },
    { "monday", weekday, 1 },
    { "mon", weekday, 1 },
    { "tuesday", weekday, 2 },
    { "tue", weekday, 2 },
    { "wednesday", weekday, 3 },
    { "wed", weekday, 3 },
    { "thursday", weekday, 4 },
    { "thu", weekday, 4 },
    { "friday", weekday, 5 },
    { "fri", weekday, 5 },
    { "saturday", weekday, 6 },
    { "sat", weekday, 6 },
    { "sunday", weekday, 0 },
    { "sun", weekday, 0 },
    { "weekday", special, HORLO_SPECIAL_WEEKDAYS },
    { "weekdays", special, HORLO_SPECIAL_WEEKDAYS },
};

using ascii::is_digit;
using ascii::is_letter;

void skip_any_of(const char** cursor, const char* bytes) { *cursor += strspn(*cursor, bytes); }

// The lengths are compared first because the comparison covers only `length` bytes; without that,
// "ju" would find "jun". An empty word finds nothing.
template <typename Row, size_t Rows> const Row* find_row(const Row (&rows)[Rows], const char* word, size_t length)
{
    for (const Row& row : rows)
        if (strlen(row.name) == length && horlo_strncasecmp(row.name, word, length) == 0) return &row;
    return nullptr;
}

/// The row of the letters at the cursor.
template <size_t Rows> const word_row* read_word(const word_row (&rows)[Rows], const char** cursor)
{
    const char* start = *cursor;
    while (is_letter(**cursor)) ++*cursor;
    // The cursor is already behind the letters here, so an unknown word is consumed too.
    return find_row(rows, start, size_t(*cursor - start));
}

} // namespace

// --- Errors

void horlo_add_message(horlo_error_message** messages, int32_t* count, int32_t code, int64_t position, char character, const char* text)
{
    // The room doubles: a long text can be wrong at every byte.
    if ((*count & (*count - 1)) == 0)
        *messages = static_cast<horlo_error_message*>(_safe_erealloc(*messages, size_t(std::max(1, *count * 2)), sizeof(horlo_error_message), 0));
    (*messages)[(*count)++] = { code, int32_t(position), character, _estrdup(text) };
}

// The position is that of the current token, not of the cursor, counted from the start of the
// buffer. Without a token, position and character are 0.
void horlo_scan_error(horlo_scanner* scanner, horlo_parse_code code, const char* message)
{
    horlo_error_container* errors = scanner->errors;
    const char* at = scanner->token;
    horlo_add_message(&errors->error_messages, &errors->error_count, code, at ? at - scanner->buffer : 0, at ? *at : 0, message);
}

// Works like `horlo_scan_error` but fills the separate list of warnings, so it leaves the error
// count alone.
void horlo_scan_warning(horlo_scanner* scanner, horlo_parse_code code, const char* message)
{
    horlo_error_container* errors = scanner->errors;
    const char* at = scanner->token;
    horlo_add_message(&errors->warning_messages, &errors->warning_count, code, at ? at - scanner->buffer : 0, at ? *at : 0, message);
}

// --- Numbers

int64_t horlo_read_number(const char** cursor, int max_digits, int* digits_read)
{
    while (!is_digit(**cursor)) {
        // Without any digit up to the end of the text the result is `HORLO_UNSET`, the cursor
        // rests on the NUL, and `digits_read` is not written.
        if (!**cursor) return HORLO_UNSET;
        ++*cursor;
    }
    int64_t number = 0;
    int digits = 0;
    for (; digits < max_digits && is_digit(**cursor); digits++, ++*cursor)
        if (__builtin_mul_overflow(number, 10, &number) || __builtin_add_overflow(number, **cursor - '0', &number)) {
            while (digits < max_digits && is_digit(**cursor)) digits++, ++*cursor;
            // A number too large becomes `INT64_MAX`. The rest of its digits, up to the maximum,
            // were consumed first, so the cursor ends where it would have for a number that fits.
            number = INT64_MAX;
            break;
        }
    if (digits_read) *digits_read = digits;
    return number;
}

int64_t horlo_read_signed_number(horlo_scanner* scanner, const char** cursor, int max_digits)
{
    while (!is_digit(**cursor) && **cursor != '+' && **cursor != '-') {
        if (!**cursor) {
            // A text that ends before a digit or sign is reported, and 0 is returned instead of
            // `HORLO_UNSET`.
            horlo_scan_error(scanner, HORLO_ERROR_UNEXPECTED_DATA, "Found unexpected data");
            return 0;
        }
        ++*cursor;
    }
    bool is_negative = false;
    // Each minus flips the sign, so "--5" is 5 and "+-5" is -5.
    for (; **cursor == '+' || **cursor == '-'; ++*cursor) is_negative ^= **cursor == '-';
    const int64_t number = horlo_read_number(cursor, max_digits);
    return is_negative ? -number : number;
}

int64_t horlo_read_fraction(const char** cursor)
{
    const auto belongs = [](char byte) { return byte == '.' || byte == ':' || is_digit(byte); };
    while (!belongs(**cursor)) {
        if (!**cursor) return HORLO_UNSET;
        ++*cursor;
    }
    int64_t microseconds = 0;
    const char* at = *cursor + 1;
    // The byte at the cursor is taken as the separator, and digits count from the one behind it:
    // ".25" gives 200000 + 50000 = 250000. The weight reaches 0 after six digits; later ones are
    // passed over without rounding.
    for (int64_t digit = 100000; digit && is_digit(*at); digit /= 10) microseconds += digit * (*at++ - '0');
    while (belongs(**cursor)) ++*cursor;
    return microseconds;
}

// Returns the hours to add to `hour`, not the hour itself: 12 am gives -12 and so 0, 12 pm gives
// 0, 3 pm gives 12 and so 15.
int64_t horlo_meridian_offset(const char** cursor, int64_t hour)
{
    *cursor += strcspn(*cursor, "aApP");
    if (!**cursor) return 0;
    // Setting bit 0x20 turns an ASCII capital into its small letter. The dots and the m are
    // optional, so "a", "PM" and "p.m." are all read.
    const bool is_morning = (*(*cursor)++ | 0x20) == 'a';
    if (**cursor == '.') ++*cursor;
    if ((**cursor | 0x20) == 'm') ++*cursor;
    if (**cursor == '.') ++*cursor;
    return is_morning ? (hour == 12 ? -12 : 0) : (hour == 12 ? 0 : 12);
}

void horlo_skip_ordinal_suffix(const char** cursor)
{
    for (const char* suffix : { "nd", "rd", "st", "th" })
        if (horlo_strncasecmp(*cursor, suffix, 2) == 0) {
            *cursor += 2;
            // Only one suffix is skipped; going on would test the remaining ones against the text
            // behind it. Without a suffix the cursor stays put.
            return;
        }
}

// --- Words

int64_t horlo_find_month(const char** cursor)
{
    const word_row* month = read_word(month_names, cursor);
    // 0 stands for an unknown word, as no month has that number. The cursor has moved behind the
    // word in both cases.
    return month ? month->value : 0;
}

int64_t horlo_read_month(const char** cursor)
{
    // The separators before the name are skipped first, because `read_word` would stop at them
    // with an empty word.
    skip_any_of(cursor, " \t-./");
    return horlo_find_month(cursor);
}

// An unknown word gives 0 and leaves `behavior` as it was. "this" also gives 0, but sets
// `behavior` to 1.
int64_t horlo_read_relative_word(const char** cursor, int* behavior)
{
    skip_any_of(cursor, " \t-/");
    const word_row* word = read_word(relative_words, cursor);
    if (!word) return 0;
    *behavior = word->behavior;
    return word->value;
}

const horlo_relunit* horlo_find_unit(const char** cursor)
{
    // The word runs up to a separator and not just over letters, so that the bytes of "µs" are
    // included. Digits count as well: "days2" is one unknown word.
    const size_t length = strcspn(*cursor, "\t ,;:/.-()");
    const horlo_relunit* unit = find_row(units, *cursor, length);
    *cursor += length;
    return unit;
}

void horlo_apply_relative_unit(const char** cursor, int64_t amount, int behavior, horlo_scanner* scanner, bool keep_time)
{
    const horlo_relunit* row = horlo_find_unit(cursor);
    // An unknown unit changes nothing in the time and reports no error, though the cursor has
    // passed it.
    if (!row) return;
    horlo_time* time = scanner->time;
    horlo_rel_time& relative = time->relative;
    // The amount is added to what earlier words left: "2 weeks" adds 2 * 7 = 14 to `days`.
    const auto extend = [&](int64_t& field) { field = add(field, multiply(amount, row->multiplier)); };
    switch (row->unit) {
    // Plain amounts return at once, so `have_relative` and the clock below are touched only for
    // weekdays and special units.
    case microsecond: return extend(relative.microseconds);
    case second: return extend(relative.seconds);
    case minute: return extend(relative.minutes);
    case hour: return extend(relative.hours);
    case day: return extend(relative.days);
    case month: return extend(relative.months);
    case year: return extend(relative.years);
    case weekday:
        relative.have_weekday_relative = 1;
        // Setting `weekday` already accounts for the first one, so a positive amount counts one
        // week less: 1 adds 0 days and 2 adds 7. A negative amount counts in full, so -1 takes off
        // 7.
        relative.days = add(relative.days, multiply(amount > 0 ? amount - 1 : amount, 7));
        relative.weekday = row->multiplier;
        relative.weekday_behavior = behavior;
        break;
    case special:
        relative.have_special_relative = 1;
        relative.special_type = uint32_t(row->multiplier);
        relative.special_amount = amount;
        break;
    }
    time->have_relative = 1;
    // Unless the caller keeps the time, a weekday or special unit sets the clock back to midnight.
    if (keep_time) return;
    time->have_time = 0;
    horlo_clear_clock(time);
}

// --- Zones

namespace {

/// The digits of an offset behind its sign: "5", "0530", "5:30", "05:30".
int64_t read_offset_digits(const char** cursor, int* not_found)
{
    const char* start = *cursor;
    while (is_digit(**cursor) || **cursor == ':') ++*cursor;
    // Bounded by the end of the run of digits and colons; it also stops at a colon, so it can read
    // the hours and the minutes separately.
    const auto number = [end = *cursor](const char* at) {
        int64_t value = 0;
        for (; at < end && is_digit(*at); at++) value = value * 10 + *at - '0';
        return value;
    };
    const int64_t length = *cursor - start;
    if (length == 1 || length == 2) return number(start) * 3600;
    if (length >= 3 && length <= 5) {
        // The colon can stand behind one hour digit or two: "5:30" gives 1 and "05:30" gives 2.
        // Five characters need it at index 2, so "05300" is not found.
        const int colon = length < 5 && start[1] == ':' ? 1 : start[2] == ':' ? 2 : 0;
        if (colon) return number(start) * 3600 + number(start + colon + 1) * 60;
        // Without a colon the last two digits are minutes: "0530" reads as 530, so 5 * 3600 + 30 *
        // 60 = 19800 seconds.
        if (length < 5) return number(start) / 100 * 3600 + number(start) % 100 * 60;
    }
    *not_found = 1;
    return 0;
}

} // namespace

int64_t horlo_parse_zone_text(
    const char** cursor, int32_t* dst, horlo_time* time, int* not_found, const horlo_tzdb* database, horlo_zone_lookup_callback lookup)
{
    *not_found = 0;
    // "GMT" or "UTC" is dropped below only when a sign follows, so that "UTC+2" is read as an
    // offset while a plain "UTC" stays a word to look up.
    skip_any_of(cursor, " \t(");
    for (const char* name : { "GMT", "UTC" })
        if (horlo_strncasecmp(*cursor, name, 3) == 0 && ((*cursor)[3] == '+' || (*cursor)[3] == '-')) *cursor += 3;
    time->is_localtime = 1;
    int64_t offset = 0;
    if (**cursor == '+' || **cursor == '-') {
        const bool is_west = *(*cursor)++ == '-';
        time->zone_type = HORLO_ZONE_OFFSET;
        *dst = 0;
        // The digits are read without their sign; a minus, for west of UTC, is applied afterwards.
        offset = read_offset_digits(cursor, not_found);
        if (is_west) offset = -offset;
    } else {
        const size_t length = strcspn(*cursor, " )");
        char* word = _estrndup(*cursor, length);
        *cursor += length;
        const horlo_abbr_row* abbreviation = horlo_find_abbreviation(word, -1, 0);
        if (abbreviation) {
            *dst = abbreviation->dst;
            // The result leaves out the hour of summer time, which `dst` reports separately: a row
            // with offset 7200 and `dst` set returns 3600.
            offset = int64_t(abbreviation->utc_offset) - (abbreviation->dst ? 3600 : 0);
            time->zone_type = HORLO_ZONE_ABBREVIATION;
            horlo_time_set_abbr(time, word);
        }
        int error;
        // The zone lookup is for words that are no abbreviation, and for "UTC" in capitals, where
        // a zone that is found replaces the abbreviation type. With a zone alone, `dst` is not
        // written and the result is 0.
        horlo_tzinfo* zone = !abbreviation || strcmp(word, "UTC") == 0 ? lookup(word, database, &error) : nullptr;
        if (zone) {
            time->zone_info = zone;
            time->zone_type = HORLO_ZONE_ID;
        }
        *not_found = !abbreviation && !zone;
        _efree(word);
    }
    skip_any_of(cursor, ")");
    return offset;
}

// --- Fields

void horlo_clear_clock(horlo_time* time) { time->hour = time->minute = time->second = time->microsecond = 0; }

// Fills gaps with the start of 1970, so a text that gave only 10:00 becomes 1970-01-01 10:00:00.
// Fields that were set stay, and `utc_offset` and `dst` are not reset here.
void horlo_time_reset_unset_fields(horlo_time* time)
{
    const auto reset = [](int64_t& field, int64_t value) {
        if (field == HORLO_UNSET) field = value;
    };
    reset(time->year, 1970);
    reset(time->month, 1);
    reset(time->day, 1);
    for (int64_t* field : { &time->hour, &time->minute, &time->second, &time->microsecond }) reset(*field, 0);
}

// Marks each field as not given, which a parser can tell from a real 0 such as midnight. The new
// time belongs to the caller.
horlo_time* horlo_unset_time()
{
    horlo_time* time = horlo_time_ctor();
    time->year = time->month = time->day = time->hour = time->minute = time->second = time->microsecond = HORLO_UNSET;
    time->utc_offset = time->dst = HORLO_UNSET;
    return time;
}
