/* Repeating intervals as ISO 8601 writes them: "R5/2008-03-01T13:00:00Z/P1Y2M10DT2H30M". */
#include <ctype.h>
#include <string.h>

#include "Vorn/base/alloc.h"
#include "ext/date/lib/calendar.h"
#include "ext/date/lib/parse_date.h"

using namespace horlo;

namespace {

/// What was found; null, or false, for the rest.
struct iso_interval {
    // At most one of each is kept. They are allocated when first needed and handed to the caller
    // at the end of the parse.
    horlo_time *begin, *end;
    horlo_rel_time* period;
    int recurrences;
    bool has_recurrences;
};

/// The length of the text at the cursor that fits a pattern, else 0. 0 to 9 stand for digits up to that one, other characters for themselves.
size_t match(const char* text, const char* pattern)
{
    size_t length = 0;
    for (; pattern[length]; length++) {
        const char wanted = pattern[length], byte = text[length];
        // A pattern digit is an upper bound: '1' takes 0 or 1, '9' takes any digit. The
        // terminating NUL of the text fits no pattern character, so a short text ends the match
        // before anything behind it is read.
        if (isdigit(static_cast<unsigned char>(wanted)) ? byte < '0' || byte > wanted : byte != wanted) return 0;
    }
    return length;
}

int two_digits(const char* at) { return (at[0] - '0') * 10 + at[1] - '0'; }

/// "2008-03-01T13:00:00Z" or "20080301T130000Z".
size_t match_date_time(const char* text)
{
    // The patterns alone would let month 19, day 39 or hour 29 through, so the ranges are checked
    // below. Hour 24 is accepted, and the day is not checked against the length of its month.
    const size_t extended = match(text, "9999-19-39T29:59:59Z"), length = extended ? extended : match(text, "99991939T295959Z");
    if (!length) return 0;
    // Month, day and hour stand at 5, 8 and 11 in the extended form and at 4, 6 and 9 in the basic
    // one; the 3 steps over the day and the T.
    const char *month = text + (extended ? 5 : 4), *day = month + (extended ? 3 : 2), *hour = day + 3;
    const bool is_valid
        = two_digits(month) >= 1 && two_digits(month) <= 12 && two_digits(day) >= 1 && two_digits(day) <= 31 && two_digits(hour) <= 24;
    return is_valid ? length : 0;
}

/// "P0001-02-03T04:05:06"
size_t match_combined_period(const char* text)
{
    const size_t length = match(text, "P9999-19-39T29:59:59");
    return length && two_digits(text + 6) <= 12 && two_digits(text + 9) <= 31 && two_digits(text + 12) <= 24 ? length : 0;
}

// Units must come in the order given, each at most once, and can be left out. Digits followed by
// some other character are not consumed, so the text ends before them.
const char* skip_amounts(const char* text, const char* units)
{
    for (; *units; units++) {
        const size_t digits = strspn(text, "0123456789");
        if (digits && text[digits] == *units) text += digits + 1;
    }
    return text;
}

/// "P1Y2M3W4DT5H6M7S", where everything behind the P may be missing.
size_t match_period(const char* text)
{
    if (*text != 'P') return 0;
    const char* end = skip_amounts(text + 1, "YMWD");
    if (*end == 'T') end = skip_amounts(end + 1, "HMS");
    // A bare "P" gives 1 and "PT" gives 2, so both count as periods here; `read_period` then
    // reports the missing part.
    return size_t(end - text);
}

size_t match_recurrences(const char* text)
{
    const size_t digits = *text == 'R' ? strspn(text + 1, "0123456789") : 0;
    return digits ? digits + 1 : 0;
}

void read_date_time(const char* at, iso_interval* found)
{
    // The first date is the beginning unless a period came before it, as in
    // "P1D/2008-03-01T13:00:00Z", where it is the end. A further date overwrites the end in place.
    horlo_time*& time = found->begin || found->period ? found->end : found->begin;
    if (!time) time = horlo_time_ctor();
    time->zone_type = HORLO_ZONE_OFFSET;
    time->year = horlo_read_number(&at, 4);
    // `horlo_read_number` skips whatever is not a digit, so the same reads serve the forms with
    // and without separators.
    for (int64_t* field : { &time->month, &time->day, &time->hour, &time->minute, &time->second }) *field = horlo_read_number(&at, 2);
}

// Later periods in the same text write into the one object, so nothing is allocated twice.
horlo_rel_time* period_of(iso_interval* found)
{
    if (!found->period) {
        found->period = horlo_rel_time_ctor();
        found->period->total_days = HORLO_UNSET;
    }
    return found->period;
}

void read_combined_period(const char* at, iso_interval* found)
{
    horlo_rel_time* period = period_of(found);
    period->years = horlo_read_number(&at, 4);
    for (int64_t* field : { &period->months, &period->days, &period->hours, &period->minutes, &period->seconds }) *field = horlo_read_number(&at, 2);
}

void read_period(const char* at, const char* end, iso_interval* found, horlo_scanner* scanner)
{
    horlo_rel_time* period = period_of(found);
    bool in_time = false;
    at++;
    do {
        // A T switches M from months to minutes. In "P1M" it sets `months`, in "PT1M" `minutes`.
        if (*at == 'T' && at < end) {
            in_time = true;
            at++;
        }
        if (at == end) return horlo_scan_error(scanner, horlo_parse_code(0), "Missing expected time part");
        // With twelve digits at most, the product with 7 below cannot overflow. A thirteenth digit
        // is taken for the unit and reported as undefined.
        const int64_t amount = horlo_read_number(&at, 12);
        switch (*at++) {
        case 'Y': period->years = amount; break;
        case 'M': (in_time ? period->minutes : period->months) = amount; break;
        // Weeks and days share a field, so they are added up: "P1W2D" gives 7 + 2 = 9 days.
        case 'W': period->days = add(period->days, amount * 7); break;
        case 'D': period->days = add(period->days, amount); break;
        case 'H': period->hours = amount; break;
        case 'S': period->seconds = amount; break;
        default: return horlo_scan_error(scanner, horlo_parse_code(0), "Undefined period specifier");
        }
    } while (at < end);
}

void read_parts(horlo_scanner* scanner, iso_interval* found)
{
    while (scanner->cursor < scanner->limit) {
        const char* at = scanner->token = scanner->cursor;
        // One byte is the least step, so the loop moves on even after an unexpected character.
        size_t length = 1;
        if (!*at || strchr("\n \t,./", *at)) {
            // between the parts
        } else if (size_t date_time = match_date_time(at)) {
            length = date_time;
            read_date_time(at, found);
        } else if (size_t recurrences = match_recurrences(at)) {
            length = recurrences;
            // Nine digits always fit an int. The R is skipped as a non-digit, and `length` still
            // covers digits beyond the ninth.
            found->recurrences = int(horlo_read_number(&at, 9));
            found->has_recurrences = true;
        } else if (size_t combined = match_combined_period(at)) {
            // This form has to be tried before the plain period, which would take only the "P" of
            // "P0001-02-03T04:05:06".
            length = combined;
            read_combined_period(at, found);
        } else if (size_t period = match_period(at)) {
            length = period;
            read_period(at, at + length, found, scanner);
        } else
            horlo_scan_error(scanner, HORLO_ERROR_UNEXPECTED_CHARACTER, "Unexpected character");
        // Counted from the token, because the readers above may have moved `at`.
        scanner->cursor = scanner->token + length;
    }
}

} // namespace

void horlo_parse_iso_interval(
    const char* text, size_t length, horlo_time** begin, horlo_time** end, horlo_rel_time** period, int* recurrences, horlo_error_container** errors)
{
    while (length > 1 && isspace(static_cast<unsigned char>(*text))) text++, length--;
    while (length > 1 && isspace(static_cast<unsigned char>(text[length - 1]))) length--;
    // The token starts out null, so the error for an empty text is reported at position 0.
    horlo_scanner scanner = {};
    scanner.errors = static_cast<horlo_error_container*>(_ecalloc(1, sizeof(horlo_error_container)));
    if (length) {
        iso_interval found = {};
        scanner.buffer = _estrndup(text, length);
        scanner.cursor = scanner.buffer;
        scanner.limit = scanner.buffer + length;
        read_parts(&scanner, &found);
        _efree(scanner.buffer);
        // Outputs are written only for parts that were found; the others keep what the caller put
        // there. Ownership of the objects passes to the caller.
        if (found.begin) *begin = found.begin;
        if (found.end) *end = found.end;
        if (found.period) *period = found.period;
        if (found.has_recurrences) *recurrences = found.recurrences;
    } else
        horlo_scan_error(&scanner, HORLO_ERROR_EMPTY_STRING, "Empty string");
    if (errors)
        *errors = scanner.errors;
    else
        horlo_error_container_free(scanner.errors);
}
