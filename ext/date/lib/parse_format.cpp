/* Times from a text that follows a format. Format and text are walked side by side; what does not fit is noted, and the walk goes on. */
#include <string.h>

#include "Vorn/base/alloc.h"
#include "Vorn/base/characters.h"
#include "ext/date/lib/parse_date.h"

namespace {

constexpr horlo_format_specifier default_map[] = {
    { '+', HORLO_FORMAT_ALLOW_EXTRA },
    { '#', HORLO_FORMAT_ANY_SEPARATOR },
    { 'j', HORLO_FORMAT_DAY },
    { 'd', HORLO_FORMAT_DAY_WITH_ZERO },
    { 'z', HORLO_FORMAT_DAY_OF_YEAR },
    { 'S', HORLO_FORMAT_DAY_SUFFIX },
    { 'U', HORLO_FORMAT_EPOCH_SECONDS },
    { '\\', HORLO_FORMAT_ESCAPE },
    { 'h', HORLO_FORMAT_HOUR12_WITH_ZERO },
    { 'g', HORLO_FORMAT_HOUR12 },
    { 'H', HORLO_FORMAT_HOUR24_WITH_ZERO },
    { 'G', HORLO_FORMAT_HOUR24 },
    { 'a', HORLO_FORMAT_MERIDIAN },
    { 'A', HORLO_FORMAT_MERIDIAN },
    { 'u', HORLO_FORMAT_MICROSECOND },
    { 'v', HORLO_FORMAT_MILLISECOND },
    { 'i', HORLO_FORMAT_MINUTE },
    { 'n', HORLO_FORMAT_MONTH },
    { 'm', HORLO_FORMAT_MONTH_WITH_ZERO },
    { '?', HORLO_FORMAT_ANY_BYTE },
    { '!', HORLO_FORMAT_RESET },
    { '|', HORLO_FORMAT_RESET_UNSET },
    { 's', HORLO_FORMAT_SECOND },
    { ';', HORLO_FORMAT_SEPARATOR },
    { ':', HORLO_FORMAT_SEPARATOR },
    { '/', HORLO_FORMAT_SEPARATOR },
    { '.', HORLO_FORMAT_SEPARATOR },
    { ',', HORLO_FORMAT_SEPARATOR },
    { '-', HORLO_FORMAT_SEPARATOR },
    { '(', HORLO_FORMAT_SEPARATOR },
    { ')', HORLO_FORMAT_SEPARATOR },
    { '*', HORLO_FORMAT_UNTIL_SEPARATOR },
    { 'D', HORLO_FORMAT_SHORT_DAY_NAME },
    { 'l', HORLO_FORMAT_DAY_NAME },
    { 'M', HORLO_FORMAT_SHORT_MONTH_NAME },
    { 'F', HORLO_FORMAT_MONTH_NAME },
    { 'e', HORLO_FORMAT_ZONE },
    { 'P', HORLO_FORMAT_ZONE },
    { 'p', HORLO_FORMAT_ZONE },
    { 'T', HORLO_FORMAT_ZONE },
    { 'O', HORLO_FORMAT_ZONE },
    { ' ', HORLO_FORMAT_BLANKS },
    { 'y', HORLO_FORMAT_YEAR2 },
    { 'Y', HORLO_FORMAT_YEAR4 },
    {},
};
constexpr horlo_format_config default_config = { default_map, 0 };

using ascii::is_digit;

struct format_parser {
    horlo_scanner scanner;
    horlo_time* time;
    const char *format, *at; // where both are
    const horlo_format_config* config;
    int64_t iso_year = HORLO_UNSET, iso_week = HORLO_UNSET, iso_day = HORLO_UNSET;
    bool allows_extra = false, in_prefix = false;

    void parse();

private:
    // Errors belong to where the step began.
    void error(horlo_parse_code code, const char* message) { horlo_scan_error(&scanner, code, message); }
    const horlo_format_specifier* find(char letter) const
    {
        for (const horlo_format_specifier* row = config->map; row->letter; row++)
            if (row->letter == letter) return row;
        return nullptr;
    }

    void expect_digit()
    {
        if (!is_digit(*at)) error(HORLO_ERROR_UNEXPECTED_DATA, "Unexpected data found.");
    }
    /// False, and the error, at the end of the text.
    bool read(int64_t& field, int digits, horlo_parse_code code, const char* message)
    {
        field = horlo_read_number(&at, digits);
        if (field != HORLO_UNSET) return true;
        error(code, message);
        return false;
    }
    void read_date_field(int64_t& field, int digits, horlo_parse_code code, const char* message)
    {
        if (read(field, digits, code, message)) time->have_date = 1;
    }

    void step();
    void literal(horlo_parse_code code, const char* message);
    void read_letter(horlo_format_code code);
    bool read_number(horlo_format_code code);
    void read_day_of_year();
    void read_hour(bool is_short);
    void read_meridian();
    void read_two_digits(int64_t& field, horlo_parse_code code, const char* message);
    void read_fraction(int digits, horlo_parse_code code, const char* message);
    void read_epoch_seconds();
    void read_iso_field(
        int64_t& field, int64_t last, horlo_parse_code missing, const char* missing_message, horlo_parse_code invalid, const char* invalid_message);
    void read_day_name();
    void read_month_name();
    void read_zone();
    void read_zone_minutes();
    void read_escaped();
    void finish_format();
    void finish_date();
};

// --- Numbers

void format_parser::read_day_of_year()
{
    expect_digit();
    if (time->year == HORLO_UNSET) error(HORLO_ERROR_TOO_EARLY, "A 'day of year' can only come after a year has been found");
    int64_t day;
    if (!read(day, 3, HORLO_ERROR_NO_THREE_DIGIT_DAY_OF_YEAR, "A three digit day-of-year could not be found") || time->year == HORLO_UNSET) return;
    time->have_date = 1;
    time->month = 1;
    time->day = day + 1;
    horlo_normalize(time);
}

void format_parser::read_hour(bool is_short)
{
    expect_digit();
    if (!read(time->hour, 2, HORLO_ERROR_NO_TWO_DIGIT_HOUR, "A two digit hour could not be found")) return;
    if (is_short && time->hour > 12)
        error(HORLO_ERROR_HOUR_LARGER_THAN_12, "Hour can not be higher than 12");
    else
        time->have_time = 1;
}

void format_parser::read_two_digits(int64_t& field, horlo_parse_code code, const char* message)
{
    expect_digit();
    int digits = 0;
    const int64_t number = horlo_read_number(&at, 2, &digits);
    if (digits != 2) return error(code, message);
    field = number;
    time->have_time = 1;
}

void format_parser::read_fraction(int digits, horlo_parse_code code, const char* message)
{
    expect_digit();
    int count = 0;
    int64_t number = horlo_read_number(&at, digits, &count);
    if (!count) return error(code, message);
    for (; count < 6; count++) number *= 10;
    time->microsecond = number;
}

void format_parser::read_epoch_seconds()
{
    if (*at != '-' && !is_digit(*at)) error(HORLO_ERROR_UNEXPECTED_DATA, "Unexpected data found.");
    time->epoch_seconds = horlo_read_signed_number(&scanner, &at, 24);
    time->zone_type = HORLO_ZONE_OFFSET;
    time->utc_offset = time->dst = 0;
    horlo_refresh_fields(time);
}

void format_parser::read_iso_field(
    int64_t& field, int64_t last, horlo_parse_code missing, const char* missing_message, horlo_parse_code invalid, const char* invalid_message)
{
    expect_digit();
    if (!read(field, last > 9 ? 2 : 1, missing, missing_message)) return;
    if (field < 1 || field > last)
        error(invalid, invalid_message);
    else
        time->have_date = 1;
}

/// False when the letter is none for a number.
bool format_parser::read_number(horlo_format_code code)
{
    switch (code) {
    case HORLO_FORMAT_DAY:
    case HORLO_FORMAT_DAY_WITH_ZERO:
        expect_digit();
        read_date_field(time->day, 2, HORLO_ERROR_NO_TWO_DIGIT_DAY, "A two digit day could not be found");
        return true;
    case HORLO_FORMAT_MONTH:
    case HORLO_FORMAT_MONTH_WITH_ZERO:
        expect_digit();
        read_date_field(time->month, 2, HORLO_ERROR_NO_TWO_DIGIT_MONTH, "A two digit month could not be found");
        return true;
    case HORLO_FORMAT_YEAR2:
        expect_digit();
        read_date_field(time->year, 2, HORLO_ERROR_NO_TWO_DIGIT_YEAR, "A two digit year could not be found");
        if (time->year != HORLO_UNSET) time->year += time->year < 70 ? 2000 : 1900;
        return true;
    case HORLO_FORMAT_YEAR4:
        expect_digit();
        read_date_field(time->year, 4, HORLO_ERROR_NO_FOUR_DIGIT_YEAR, "A four digit year could not be found");
        return true;
    case HORLO_FORMAT_DAY_OF_YEAR: read_day_of_year(); return true;
    case HORLO_FORMAT_HOUR12_WITH_ZERO:
    case HORLO_FORMAT_HOUR12: read_hour(true); return true;
    case HORLO_FORMAT_HOUR24_WITH_ZERO:
    case HORLO_FORMAT_HOUR24: read_hour(false); return true;
    case HORLO_FORMAT_MINUTE: read_two_digits(time->minute, HORLO_ERROR_NO_TWO_DIGIT_MINUTE, "A two digit minute could not be found"); return true;
    case HORLO_FORMAT_SECOND: read_two_digits(time->second, HORLO_ERROR_NO_TWO_DIGIT_SECOND, "A two digit second could not be found"); return true;
    case HORLO_FORMAT_MICROSECOND: read_fraction(6, HORLO_ERROR_NO_SIX_DIGIT_MICROSECOND, "A six digit microsecond could not be found"); return true;
    case HORLO_FORMAT_MILLISECOND:
        read_fraction(3, HORLO_ERROR_NO_THREE_DIGIT_MILLISECOND, "A three digit millisecond could not be found");
        return true;
    case HORLO_FORMAT_EPOCH_SECONDS: read_epoch_seconds(); return true;
    case HORLO_FORMAT_ISO_YEAR:
        expect_digit();
        read_date_field(iso_year, 4, HORLO_ERROR_NO_FOUR_DIGIT_ISO_YEAR, "A four digit ISO year could not be found");
        return true;
    case HORLO_FORMAT_ISO_WEEK:
        read_iso_field(iso_week, 53, HORLO_ERROR_NO_TWO_DIGIT_ISO_WEEK, "A two digit ISO week could not be found", HORLO_ERROR_INVALID_ISO_WEEK,
            "ISO Week must be between 1 and 53");
        return true;
    case HORLO_FORMAT_ISO_DAY:
        read_iso_field(iso_day, 7, HORLO_ERROR_NO_ISO_DAY, "A single digit day of week could not be found", HORLO_ERROR_INVALID_ISO_DAY,
            "Day of week must be between 1 and 7");
        return true;
    default: return false;
    }
}

// --- Words

void format_parser::read_meridian()
{
    constexpr const char* message = "A meridian could not be found";
    if (time->hour == HORLO_UNSET) error(HORLO_ERROR_TOO_EARLY, "Meridian can only come after an hour has been found");
    at += strcspn(at, "aApP");
    if (!*at) return error(HORLO_ERROR_NO_MERIDIAN, message);
    const bool is_morning = (*at++ | 0x20) == 'a', has_dots = *at == '.';
    if ((at[has_dots] | 0x20) != 'm' || (has_dots && at[2] != '.')) return error(HORLO_ERROR_NO_MERIDIAN, message);
    at += has_dots ? 3 : 1;
    time->have_time = 1;
    if (time->hour == HORLO_UNSET) return;
    if (is_morning)
        time->hour -= time->hour == 12 ? 12 : 0;
    else
        time->hour += time->hour == 12 ? 0 : 12;
}

void format_parser::read_day_name()
{
    const horlo_relunit* day = horlo_find_unit(&at);
    if (!day || day->unit != horlo_unit::weekday) return error(HORLO_ERROR_NO_TEXTUAL_DAY, "A textual day could not be found");
    time->have_relative = 1;
    time->relative.have_weekday_relative = 1;
    time->relative.weekday_behavior = 1;
    time->relative.weekday = day->multiplier;
}

void format_parser::read_month_name()
{
    const int64_t month = horlo_find_month(&at);
    if (!month) return error(HORLO_ERROR_NO_TEXTUAL_MONTH, "A textual month could not be found");
    time->have_date = 1;
    time->month = month;
}

void format_parser::read_zone()
{
    int not_found;
    time->utc_offset = int32_t(horlo_parse_zone_text(&at, &time->dst, time, &not_found, scanner.database, scanner.lookup));
    if (not_found)
        error(HORLO_ERROR_UNKNOWN_ZONE, "The timezone could not be found in the database");
    else
        time->have_zone = 1;
}

void format_parser::read_zone_minutes()
{
    if ((*at != '+' && *at != '-') || !is_digit(at[1])) return error(HORLO_ERROR_INVALID_ZONE_MINUTES, "Invalid timezone offset in minutes");
    const bool is_west = *at == '-';
    const int64_t minutes = horlo_read_number(&at, 6);
    time->is_localtime = time->have_zone = 1;
    time->zone_type = HORLO_ZONE_OFFSET;
    time->dst = 0;
    time->utc_offset = int32_t(minutes * (is_west ? -60 : 60));
}

void format_parser::read_escaped()
{
    if (!format[1]) return error(HORLO_ERROR_EXPECTED_ESCAPED_CHARACTER, "Escaped character expected");
    if (*at == *++format)
        at++;
    else
        error(HORLO_ERROR_NO_ESCAPED_CHARACTER, "The escaped character could not be found");
}

// --- The walk

void format_parser::read_letter(horlo_format_code code)
{
    if (read_number(code)) return;
    switch (code) {
    case HORLO_FORMAT_ALLOW_EXTRA: allows_extra = true; break;
    case HORLO_FORMAT_ANY_SEPARATOR:
        if (const horlo_format_specifier* row = find(*at); row && row->code == HORLO_FORMAT_SEPARATOR)
            at++;
        else
            error(HORLO_ERROR_NO_SEPARATOR, "The separation symbol ([;:/.,-]) could not be found");
        break;
    case HORLO_FORMAT_SEPARATOR:
        if (*at == *format)
            at++;
        else
            error(HORLO_ERROR_NO_SEPARATOR, "The separation symbol could not be found");
        break;
    case HORLO_FORMAT_UNTIL_SEPARATOR:
        at++;
        at += strcspn(at, " \t.,:;/-0123456789");
        break;
    case HORLO_FORMAT_DAY_SUFFIX: horlo_skip_ordinal_suffix(&at); break;
    case HORLO_FORMAT_ESCAPE: read_escaped(); break;
    case HORLO_FORMAT_MERIDIAN: read_meridian(); break;
    case HORLO_FORMAT_ANY_BYTE: at++; break;
    case HORLO_FORMAT_RESET: horlo_time_reset_fields(time); break;
    case HORLO_FORMAT_RESET_UNSET: horlo_time_reset_unset_fields(time); break;
    case HORLO_FORMAT_SHORT_DAY_NAME:
    case HORLO_FORMAT_DAY_NAME: read_day_name(); break;
    case HORLO_FORMAT_SHORT_MONTH_NAME:
    case HORLO_FORMAT_MONTH_NAME: read_month_name(); break;
    case HORLO_FORMAT_ZONE: read_zone(); break;
    case HORLO_FORMAT_ZONE_MINUTES: read_zone_minutes(); break;
    case HORLO_FORMAT_BLANKS: at += strspn(at, " \t"); break;
    default: break;
    }
}

void format_parser::literal(horlo_parse_code code, const char* message)
{
    if (*format != *at) error(code, message);
    at++;
}

void format_parser::step()
{
    scanner.token = at;
    if (config->prefix) {
        const bool is_prefix = *format == config->prefix;
        if (is_prefix && !in_prefix) {
            in_prefix = true;
            return;
        }
        if (is_prefix || !in_prefix) {
            in_prefix = false;
            return literal(HORLO_ERROR_NO_FORMAT_LITERAL, "Format literal not found");
        }
        in_prefix = false;
    }
    if (const horlo_format_specifier* row = find(*format))
        read_letter(row->code);
    else
        literal(HORLO_ERROR_WRONG_FORMAT_SEPARATOR, "The format separator does not match");
}

/// What is left when one of the two has ended.
void format_parser::finish_format()
{
    scanner.token = at;
    if (*at) {
        if (allows_extra)
            horlo_scan_warning(&scanner, HORLO_WARNING_TRAILING_DATA, "Trailing data");
        else
            error(HORLO_ERROR_TRAILING_DATA, "Trailing data");
    }
    for (; *format; format++) {
        if (config->prefix && *format == config->prefix && !in_prefix) {
            in_prefix = true;
            continue;
        }
        const horlo_format_specifier* row = config->prefix && !in_prefix ? nullptr : find(*format);
        in_prefix = false;
        if (row && row->code == HORLO_FORMAT_RESET)
            horlo_time_reset_fields(time);
        else if (row && row->code == HORLO_FORMAT_RESET_UNSET)
            horlo_time_reset_unset_fields(time);
        else if (!row || row->code != HORLO_FORMAT_ALLOW_EXTRA)
            return error(HORLO_ERROR_DATA_MISSING, "Data missing");
    }
}

void format_parser::finish_date()
{
    constexpr const char* mixed = "Mixing of ISO dates with natural dates is not allowed";
    constexpr const char* invalid_date = "The parsed date was invalid";
    const auto is_set = [](auto... fields) { return ((fields != HORLO_UNSET) || ...); };

    if (is_set(time->hour, time->minute, time->second, time->microsecond))
        for (int64_t* field : { &time->hour, &time->minute, &time->second, &time->microsecond })
            if (*field == HORLO_UNSET) *field = 0;

    if (time->year != HORLO_UNSET && is_set(iso_year, iso_week, iso_day)) error(HORLO_ERROR_MIXED_ISO_AND_NATURAL, mixed);
    if (iso_year != HORLO_UNSET) {
        if (is_set(time->year, time->month, time->day)) error(HORLO_ERROR_MIXED_ISO_AND_NATURAL, mixed);
        horlo_date_from_iso_week(
            iso_year, iso_week == HORLO_UNSET ? 1 : iso_week, iso_day == HORLO_UNSET ? 1 : iso_day, &time->year, &time->month, &time->day);
    } else if (is_set(iso_week, iso_day))
        horlo_scan_warning(&scanner, HORLO_WARNING_INVALID_DATE, invalid_date);

    if (time->hour != HORLO_UNSET && !horlo_time_is_valid(time->hour, time->minute, time->second))
        horlo_scan_warning(&scanner, HORLO_WARNING_INVALID_TIME, "The parsed time was invalid");
    if (time->year != HORLO_UNSET && time->month != HORLO_UNSET && time->day != HORLO_UNSET
        && !horlo_date_is_valid(time->year, time->month, time->day))
        horlo_scan_warning(&scanner, HORLO_WARNING_INVALID_DATE, invalid_date);
}

void format_parser::parse()
{
    for (; *format && *at; format++) step();
    finish_format();
    finish_date();
}

} // namespace

void horlo_time_reset_fields(horlo_time* time)
{
    time->year = 1970;
    time->month = time->day = 1;
    horlo_clear_clock(time);
    time->zone_info = nullptr;
}

horlo_time* horlo_parse_from_format_with_map(const char* format, const char* text, size_t, horlo_error_container** errors, const horlo_tzdb* database,
    horlo_zone_lookup_callback lookup, const horlo_format_config* config)
{
    format_parser parser = { .scanner = { .database = database, .lookup = lookup }, .format = format, .at = text, .config = config };
    parser.scanner.buffer = const_cast<char*>(text); // errors are counted from here; nobody writes
    parser.scanner.errors = static_cast<horlo_error_container*>(_ecalloc(1, sizeof(horlo_error_container)));
    parser.time = parser.scanner.time = horlo_unset_time();
    parser.parse();
    if (errors)
        *errors = parser.scanner.errors;
    else
        horlo_error_container_free(parser.scanner.errors);
    return parser.time;
}

horlo_time* horlo_parse_from_format(const char* format, const char* text, size_t length, horlo_error_container** errors, const horlo_tzdb* database,
    horlo_zone_lookup_callback lookup)
{
    return horlo_parse_from_format_with_map(format, text, length, errors, database, lookup, &default_config);
}
