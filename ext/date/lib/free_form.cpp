/* What people write as dates and times, read token by token.

   Tokens add up: "+1 week 2 days" is nine days. Where a text gives two times, dates or zones, the first one stays and an error tells of the other.
   Relative amounts are only collected here; horlo_compute_epoch applies them. */
#include "ext/date/lib/free_form.h"

#include <ctype.h>
#include <string.h>

#include "Vorn/base/alloc.h"
#include "ext/date/lib/calendar.h"

using namespace horlo;
using free_form::token;

// strchr also finds the zero byte that ends `bytes`, so without the first test the end of a token
// would count as a match.
bool token::is_at(const char* bytes) const { return *at && strchr(bytes, *at); }

void token::skip_blanks() { at += strspn(at, " \t"); }

namespace {

// --- Steps that many formats have in common. Those that return a truth end the format when it is false.

bool claim_time(token& text)
{
    // Callers leave at once on false, before they read a field, so the clock of the first time
    // survives a second one.
    if (text.time->have_time) {
        horlo_scan_error(text.scanner, HORLO_ERROR_DOUBLE_TIME, "Double time specification");
        return false;
    }
    text.time->have_time = 1;
    // A format may read less than a whole clock: for "10am" only the hour is read, and the other
    // fields keep what this call gave them.
    horlo_clear_clock(text.time);
    return true;
}

bool claim_date(token& text)
{
    if (text.time->have_date) {
        horlo_scan_error(text.scanner, HORLO_ERROR_DOUBLE_DATE, "Double date specification");
        return false;
    }
    text.time->have_date = 1;
    return true;
}

bool claim_zone(token& text)
{
    constexpr const char* message = "Double timezone specification";
    // The count goes up even when the zone is refused. The first zone finds 0 and is taken, the
    // second makes it 2 and gets a warning, and from the third on it is an error.
    if (!text.time->have_zone++) return true;
    if (text.time->have_zone > 2)
        horlo_scan_error(text.scanner, HORLO_ERROR_DOUBLE_ZONE, message);
    else
        horlo_scan_warning(text.scanner, HORLO_WARNING_DOUBLE_ZONE, message);
    return false;
}

// Drops a clock that was read earlier and lets a later token claim the time again. So order
// matters: "tomorrow 10:00" keeps ten o'clock, "10:00 tomorrow" loses it.
void clear_time(token& text)
{
    text.time->have_time = 0;
    horlo_clear_clock(text.time);
}

void read_zone(token& text)
{
    const horlo_scanner* scanner = text.scanner;
    int not_found;
    text.time->utc_offset = int32_t(horlo_parse_zone_text(&text.at, &text.time->dst, text.time, &not_found, scanner->database, scanner->lookup));
    if (not_found) horlo_scan_error(text.scanner, HORLO_ERROR_UNKNOWN_ZONE, "The timezone could not be found in the database");
}

void read_clock(token& text)
{
    text.time->hour = text.number(2);
    // Tests the byte where the hour ended. Without a separator the minute stays as claim_time left
    // it, and a meridian may follow directly.
    if (text.is_at(":.")) text.time->minute = text.number(2);
    if (text.is_at(":.")) text.time->second = text.number(2);
}

void read_clock_without_separators(token& text)
{
    // Reads all three parts without asking whether they are there, so a format that comes here
    // must contain them. log_time also uses it, for "13:55:36".
    text.time->hour = text.number(2);
    text.time->minute = text.number(2);
    text.time->second = text.number(2);
}

// The offset depends on the hour, so the hour has to be read before.
void read_meridian(token& text) { text.time->hour += horlo_meridian_offset(&text.at, text.time->hour); }

void read_month(token& text) { text.time->month = horlo_read_month(&text.at); }

void read_day(token& text)
{
    text.time->day = text.number(2);
    horlo_skip_ordinal_suffix(&text.at);
}

/// Two digits mean 1970 to 2069.
void read_short_year(token& text, int digits = 4)
{
    int count = 0;
    int64_t& year = text.time->year;
    year = horlo_read_number(&text.at, digits, &count);
    // "69" becomes 2069 and "70" becomes 1970, while "0070" has four digits and stays the year 70.
    // HORLO_UNSET is below 100 too; without the first test it would turn into -97999 and no longer
    // count as unset.
    if (year != HORLO_UNSET && count < 4 && year < 100) year += year < 70 ? 2000 : 1900;
}

// The date becomes 1 January and the distance to the wanted day goes into the relative part, so
// the year must be set before. 2008, week 27, day 3 gives 183 days, which is 2 July; week 1, day 1
// of 2008 gives -1, which is 31 December 2007.
void set_iso_week(token& text, int64_t week, int64_t weekday)
{
    text.time->month = text.time->day = 1;
    text.time->relative.days = horlo_iso_week_day_offset(text.time->year, week, weekday);
}

/// Words with units until the token ends.
void read_relative_units(token& text, void (*behind_each)(token&) = nullptr)
{
    text.time->have_relative = 1;
    int behavior = 0;
    // The zero byte that read_tokens puts behind the token ends this loop. `behavior` lives
    // outside it, so it carries over from one word to the next.
    while (*text.at) {
        const int64_t amount = horlo_read_relative_word(&text.at, &behavior);
        text.skip_blanks();
        horlo_apply_relative_unit(&text.at, amount, behavior, text.scanner, false);
        if (behind_each) behind_each(text);
    }
}

} // namespace

// --- Keywords and timestamps

void free_form::yesterday(token& text)
{
    text.time->have_relative = 1;
    clear_time(text);
    text.time->relative.days = -1;
}

void free_form::tomorrow(token& text)
{
    // Takes over the cleared clock and the relative flag, then replaces the -1.
    yesterday(text);
    text.time->relative.days = 1;
}

// Fields stay unset, so horlo_fill_missing can take them from the reference time.
void free_form::now(token&) { }

void free_form::noon(token& text)
{
    clear_time(text);
    // Set directly instead of through claim_time: noon replaces an earlier clock without an error,
    // but a time like "10:30" behind it is a second one.
    text.time->have_time = 1;
    text.time->hour = 12;
}

void free_form::today(token& text) { clear_time(text); }

void free_form::timestamp(token& text)
{
    // The moment is written as 1970-01-01 00:00:00 at offset 0 plus relative seconds, so "@86400"
    // becomes 2 January 1970 once horlo_compute_epoch has applied them. A date or clock read
    // earlier is dropped.
    horlo_time* time = text.time;
    time->have_relative = 1;
    time->have_date = 0;
    time->year = time->month = time->day = 0;
    clear_time(text);
    // A timestamp brings its own zone, UTC, and counts as one: a zone behind it is a second zone
    // and is not taken.
    if (!claim_zone(text)) return;
    const int64_t seconds = text.signed_number(24);
    time->relative.seconds = add(time->relative.seconds, seconds);
    if (*text.at == '.') {
        const char* fraction = text.at;
        if (!text.at[1]) text.signed_number(6); // complains
        time->relative.microseconds = horlo_read_fraction(&fraction);
    }
    time->year = 1970;
    time->month = time->day = 1;
    time->is_localtime = 1;
    time->zone_type = HORLO_ZONE_OFFSET;
    time->utc_offset = time->dst = 0;
}

void free_form::first_last_day_of(token& text)
{
    text.time->have_relative = 1;
    text.time->relative.first_last_day_of = text.is_at("lL") ? HORLO_LAST_DAY_OF_MONTH : HORLO_FIRST_DAY_OF_MONTH;
}

/// A quarter of an hour after, or before.
void free_form::back_front_of(token& text)
{
    clear_time(text);
    text.time->have_time = 1;
    const bool is_after = text.is_at("bB");
    // For "front of" the hour is lowered before the meridian is added: "front of 7pm" gives 6:45
    // and then 18:45, "back of 7pm" gives 19:15.
    text.time->hour = text.number(2) - !is_after;
    text.time->minute = is_after ? 15 : 45;
    if (*text.at) read_meridian(text);
}

void free_form::nth_weekday_of(token& text)
{
    text.time->have_relative = 1;
    text.time->relative.have_special_relative = 1;
    int behavior = 0;
    const int64_t amount = horlo_read_relative_word(&text.at, &behavior);
    text.skip_blanks();
    // A positive amount counts weekdays from the start of the month; any other amount selects the
    // last one.
    text.time->relative.special_type = amount > 0 ? HORLO_SPECIAL_NTH_WEEKDAY : HORLO_SPECIAL_LAST_WEEKDAY;
    horlo_apply_relative_unit(&text.at, amount, amount > 0 ? 1 : behavior, text.scanner, false);
}

void free_form::ago(token& text)
{
    // Turns round everything collected so far, not just the unit next to it: "1 week 2 days ago"
    // is -9 days. What comes behind "ago" keeps its sign.
    horlo_rel_time& relative = text.time->relative;
    for (int64_t* amount :
        { &relative.years, &relative.months, &relative.days, &relative.hours, &relative.minutes, &relative.seconds, &relative.microseconds })
        *amount = multiply(*amount, -1);
    // Sunday is 0 and has no negative, so -7 stands for the Sunday counted back. Without a weekday
    // the value does no harm, as have_weekday_relative stays unset.
    relative.weekday = relative.weekday ? -relative.weekday : -7;
    // An amount of working days can run backwards. The nth or last weekday of a month is a
    // position, not a distance, and keeps its amount.
    if (relative.have_special_relative && relative.special_type == HORLO_SPECIAL_WEEKDAYS) relative.special_amount *= -1;
}

void free_form::weekday_name(token& text)
{
    text.time->have_relative = 1;
    clear_time(text);
    horlo_rel_time& relative = text.time->relative;
    relative.have_weekday_relative = 1;
    // The result is used without a test for null, so the format may only let through names that
    // the unit table knows.
    relative.weekday = horlo_find_unit(&text.at)->multiplier;
    // Behavior 2 comes from relative_week and has to stay: in "next week friday" the weekday
    // becomes 5 but still means the day within that week. Otherwise 1 lets the current day count.
    if (relative.weekday_behavior != 2) relative.weekday_behavior = 1;
}

void free_form::relative_week(token& text)
{
    read_relative_units(text, [](token& text) {
        horlo_rel_time& relative = text.time->relative;
        relative.weekday_behavior = 2;
        // A weekday named earlier is kept, as in "friday next week". Without one the week's Monday
        // is meant.
        if (relative.have_weekday_relative) return;
        relative.have_weekday_relative = 1;
        relative.weekday = 1;
    });
}

void free_form::relative_unit(token& text) { read_relative_units(text); }

void free_form::relative_number(token& text)
{
    text.time->have_relative = 1;
    // For "+1 week 2 days" this runs twice, with 1 and with 2. The second number needs no sign of
    // its own.
    while (*text.at) {
        const int64_t amount = text.signed_number(24);
        text.skip_blanks();
        horlo_apply_relative_unit(&text.at, amount, 1, text.scanner, true);
    }
}

void free_form::month_name(token& text)
{
    // Day and year are left unset for horlo_fill_missing.
    if (claim_date(text)) text.time->month = horlo_find_month(&text.at);
}

/// A second zone does not count, but has to be one, unless it is a remark: "+0200 (CEST)".
void free_form::zone(token& text)
{
    if (claim_zone(text)) return read_zone(text);
    if (text.is_at("(")) return;
    // Read into a time that is thrown away, so the first zone's fields stay as they are. An
    // unknown name is still reported, because the scanner is the same.
    token second = { text.scanner, horlo_time_ctor(), text.at };
    read_zone(second);
    horlo_time_dtor(second.time);
}

/// "UTC +2"
void free_form::spaced_zone_offset(token& text)
{
    // Jumps over the name to the sign, so the offset alone is read.
    text.at += strcspn(text.at, "+-");
    zone(text);
}

// --- Times

void free_form::time_12h(token& text)
{
    if (!claim_time(text)) return;
    read_clock(text);
    // read_clock has used up to two separators, so one that is left here begins the fraction. In
    // this format it may be a colon as well.
    if (text.is_at(":.")) text.time->microsecond = horlo_read_fraction(&text.at);
    read_meridian(text);
}

void free_form::time_24h(token& text)
{
    if (!claim_time(text)) return;
    read_clock(text);
    if (text.is_at(".")) text.time->microsecond = horlo_read_fraction(&text.at);
}

/// Four digits are a year when the text has a time already.
void free_form::hour_minute(token& text)
{
    // The first "2230" is 22:30. In "Jun 5 10:00 2008" the time is there already, so 2008 is the
    // year, and have_time becomes 2. A further group of four digits then finds 2 and is an error.
    horlo_time* time = text.time;
    if (time->have_time > 1) return horlo_scan_error(text.scanner, HORLO_ERROR_DOUBLE_TIME, "Double time specification");
    if (time->have_time++) {
        time->year = text.number(4);
        return;
    }
    time->hour = text.number(2);
    time->minute = text.number(2);
    time->second = 0;
}

void free_form::hour_minute_second(token& text)
{
    if (claim_time(text)) read_clock_without_separators(text);
}

// --- Dates

void free_form::date_mdy_slashes(token& text)
{
    if (!claim_date(text)) return;
    text.time->month = text.number(2);
    text.time->day = text.number(2);
    // The year is optional: "10/22" leaves it unset.
    if (text.is_at("/")) read_short_year(text);
}

namespace {

void read_ymd(token& text, int year_digits)
{
    if (!claim_date(text)) return;
    // Only the year may carry a sign; a hyphen before month or day is a separator.
    text.time->year = text.signed_number(year_digits);
    text.time->month = text.number(2);
    text.time->day = text.number(2);
}

} // namespace

void free_form::date_ymd(token& text) { read_ymd(text, 4); }

// 19 digits are as many as the largest int64_t has.
void free_form::date_long_year(token& text) { read_ymd(text, 19); }

void free_form::date_compact(token& text) { read_ymd(text, 4); }

void free_form::date_ym(token& text)
{
    if (!claim_date(text)) return;
    text.time->year = text.number(4);
    text.time->month = text.number(2);
    // A month without a day means its first day. Left unset, the day would be filled from the
    // reference time.
    text.time->day = 1;
}

void free_form::date_ymd_short(token& text)
{
    if (!claim_date(text)) return;
    read_short_year(text);
    text.time->month = text.number(2);
    text.time->day = text.number(2);
}

void free_form::date_dmy_text(token& text)
{
    if (!claim_date(text)) return;
    read_day(text);
    read_month(text);
    read_short_year(text);
}

void free_form::date_dmy(token& text)
{
    if (!claim_date(text)) return;
    text.time->day = text.number(2);
    text.time->month = text.number(2);
    text.time->year = text.number(4);
}

void free_form::date_dmy_short(token& text)
{
    if (!claim_date(text)) return;
    text.time->day = text.number(2);
    text.time->month = text.number(2);
    // At most two digits are read, so "30.6.08" ends up in 2008 and never in the year 8.
    read_short_year(text, 2);
}

void free_form::date_my_text(token& text)
{
    if (!claim_date(text)) return;
    read_month(text);
    text.time->year = text.number(4);
    text.time->day = 1;
}

void free_form::date_ym_text(token& text)
{
    if (!claim_date(text)) return;
    text.time->year = text.number(4);
    read_month(text);
    text.time->day = 1;
}

void free_form::date_mdy_text(token& text)
{
    if (!claim_date(text)) return;
    read_month(text);
    text.time->day = text.number(2);
    read_short_year(text);
}

void free_form::date_ymd_text(token& text)
{
    if (!claim_date(text)) return;
    read_short_year(text);
    read_month(text);
    text.time->day = text.number(2);
}

void free_form::date_dm_text(token& text)
{
    if (!claim_date(text)) return;
    read_day(text);
    // The year stays unset, for a later token or for horlo_fill_missing.
    read_month(text);
}

/// The day counts from 1 January until the date is normalised.
void free_form::day_of_year(token& text)
{
    if (!claim_date(text)) return;
    text.time->year = text.number(4);
    // "2008197" is stored as 197 January, which normalises to 15 July 2008.
    text.time->day = text.number(3);
    text.time->month = 1;
}

void free_form::iso_week_day(token& text)
{
    if (!claim_date(text)) return;
    text.time->have_relative = 1;
    text.time->year = text.number(4);
    // Read in a statement of its own: both calls move text.at, and C++ does not fix the order in
    // which arguments are evaluated.
    const int64_t week = text.number(2);
    set_iso_week(text, week, text.number(1));
}

void free_form::iso_week(token& text)
{
    if (!claim_date(text)) return;
    text.time->have_relative = 1;
    text.time->year = text.number(4);
    set_iso_week(text, text.number(2), 1);
}

// Claims no date, so it can complete one whose year is missing without being taken for a second
// date.
void free_form::year(token& text) { text.time->year = text.number(4); }

// --- Dates with a time

void free_form::date_time(token& text)
{
    if (!claim_time(text) || !claim_date(text)) return;
    text.time->year = text.number(4);
    text.time->month = text.number(2);
    text.time->day = text.number(2);
    read_clock_without_separators(text);
    // A zone is looked for only behind a fraction; without a point the token ends with the
    // seconds.
    if (!text.is_at(".")) return;
    text.time->microsecond = horlo_read_fraction(&text.at);
    if (*text.at) read_zone(text);
}

/// "10/Oct/2000:13:55:36 -0700", as web servers write it.
void free_form::log_time(token& text)
{
    if (!claim_time(text) || !claim_date(text)) return;
    text.time->day = text.number(2);
    read_month(text);
    text.time->year = text.number(4);
    read_clock_without_separators(text);
    read_zone(text);
}

namespace {

bool read_month_day_time(token& text)
{
    if (!claim_date(text)) return false;
    read_month(text);
    text.time->day = text.number(2);
    // The date is already stored here and stays even when the time turns out to be a second one.
    if (!claim_time(text)) return false;
    read_clock(text);
    return true;
}

} // namespace

void free_form::month_day_time_12h(token& text)
{
    // After a refused time the clock belongs to an earlier token, and adding twelve hours to it
    // would spoil it.
    if (read_month_day_time(text)) read_meridian(text);
}

void free_form::month_day_time_24h(token& text) { read_month_day_time(text); }

// --- Single bytes

void free_form::skipped(token&) { }

void free_form::unexpected(token& text) { horlo_scan_error(text.scanner, HORLO_ERROR_UNEXPECTED_CHARACTER, "Unexpected character"); }

// --- The parser

namespace {

// The zero bytes behind the text. Longer than any format can look ahead, so no format needs to know where the text ends.
constexpr size_t padding = 33;

/// Where signs and blanks end that a relative number could begin with.
const char* behind_number_prefix(const char* at)
{
    at += strspn(at, "+-");
    return at + strspn(at, " \t");
}

/// The next token. Formats look through a run of signs and blanks up to its end: when they found nothing there, the rest of the run is not tried
/// again at each byte. Only its last one can begin something else, such as "-05:00".
free_form::action* next_token(horlo_scanner* scanner, const char** futile_end)
{
    // Bytes before futile_end are known to be signs or blanks, so they are named without asking
    // the scanner. Otherwise a run of n signs would be looked through n times, which grows with
    // the square of its length.
    if (scanner->cursor < *futile_end) return strchr("+-", *scanner->cursor++) ? free_form::unexpected : free_form::skipped;
    free_form::action* action = free_form::next(scanner);
    // In "---05:00" the first sign is unexpected and the run ends at index 3, so futile_end is 2.
    // The second sign is settled above, and the third goes to the scanner again and begins
    // "-05:00". Behind any other byte the run is empty, and futile_end lies before the cursor and
    // has no effect.
    if (action == free_form::skipped || action == free_form::unexpected) *futile_end = behind_number_prefix(scanner->token) - 1;
    return action;
}

void read_tokens(horlo_scanner* scanner, bool stops_at_error)
{
    const char* futile_end = scanner->buffer;
    while (!stops_at_error || !scanner->errors->error_count) {
        scanner->token = scanner->cursor;
        // With the cursor right behind the text exactly `padding` bytes are left, so the first
        // zero byte still goes to the scanner. One byte further the loop ends.
        if (size_t(scanner->limit - scanner->cursor) < padding) return;
        free_form::action* action = next_token(scanner, &futile_end);
        char* end = scanner->buffer + (scanner->cursor - scanner->buffer);
        // This byte is the first of the next token and has to be put back before the scanner goes
        // on. The zero in its place keeps loops and string functions inside the token.
        const char behind = *end;
        *end = 0;
        token text = { scanner, scanner->time, scanner->token };
        action(text);
        *end = behind;
    }
}

// Runs after the last token, because later tokens may still fill or change fields. These are
// warnings, so "2008-02-30" is accepted even by horlo_parse_valid_free_form and normalises to 1
// March.
void check(horlo_scanner* scanner)
{
    const horlo_time* time = scanner->time;
    if (time->have_time && !horlo_time_is_valid(time->hour, time->minute, time->second))
        horlo_scan_warning(scanner, HORLO_WARNING_INVALID_TIME, "The parsed time was invalid");
    if (time->have_date && !horlo_date_is_valid(time->year, time->month, time->day))
        horlo_scan_warning(scanner, HORLO_WARNING_INVALID_DATE, "The parsed date was invalid");
}

horlo_time* parse(const char* text, size_t length, horlo_error_container* errors, bool stops_at_error, const horlo_tzdb* database,
    horlo_zone_lookup_callback lookup)
{
    // One byte stays, whatever it is.
    while (length > 1 && isspace(static_cast<unsigned char>(*text))) text++, length--;
    while (length > 1 && isspace(static_cast<unsigned char>(text[length - 1]))) length--;

    horlo_scanner scanner = { .errors = errors, .time = horlo_unset_time(), .database = database, .lookup = lookup };
    if (length) {
        scanner.time->relative.total_days = HORLO_UNSET;
        // A copy, because read_tokens writes zero bytes into it and the caller's text need not
        // have anything readable behind its end.
        scanner.buffer = static_cast<char*>(_safe_emalloc(length, 1, padding));
        memcpy(scanner.buffer, text, length);
        memset(scanner.buffer + length, 0, padding);
        scanner.cursor = scanner.buffer;
        scanner.limit = scanner.buffer + length + padding;
        read_tokens(&scanner, stops_at_error);
        check(&scanner);
        // Nothing in the returned time may point into this buffer; text that has to last, such as
        // an abbreviation, must be copied.
        _efree(scanner.buffer);
    } else
        horlo_scan_error(&scanner, HORLO_ERROR_EMPTY_STRING, "Empty string");
    return scanner.time;
}

// Zeroed memory means no messages and both counts at 0, which the loop in read_tokens relies on
// from its first test.
horlo_error_container* new_error_container() { return static_cast<horlo_error_container*>(_ecalloc(1, sizeof(horlo_error_container))); }

} // namespace

horlo_time* horlo_parse_free_form(
    const char* text, size_t length, horlo_error_container** errors, const horlo_tzdb* database, horlo_zone_lookup_callback lookup)
{
    // Made even if the caller wants no errors, since the scanner needs somewhere to put them. It
    // then goes either to the caller, who has to free it, or is freed here.
    horlo_error_container* found = new_error_container();
    horlo_time* time = parse(text, length, found, false, database, lookup);
    if (errors)
        *errors = found;
    else
        horlo_error_container_free(found);
    return time;
}

horlo_time* horlo_parse_valid_free_form(const char* text, size_t length, const horlo_tzdb* database, horlo_zone_lookup_callback lookup)
{
    horlo_error_container* errors = new_error_container();
    horlo_time* time = parse(text, length, errors, true, database, lookup);
    // Has to be read before the container is freed. Warnings do not count.
    const bool is_valid = !errors->error_count;
    horlo_error_container_free(errors);
    if (is_valid) return time;
    // After an error the rest of the text was not read, so the time is incomplete and is not
    // handed out.
    horlo_time_dtor(time);
    return nullptr;
}
