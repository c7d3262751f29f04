/* What the parsers of dates share: readers that take one thing from a text, and the collecting of errors. C++ only.

   A reader works on a cursor in a text that ends with a zero byte, and moves it behind what it has read. Numbers skip what is no digit first, so
   separators need no attention. */
#pragma once

#include <initializer_list>

#include "ext/date/lib/horlo.h"

/// The parse of one text, which lies in a padded copy: nothing that is looked for can reach its end.
struct horlo_scanner {
    char* buffer;
    const char *limit, *cursor, *marker;
    const char* token; // where the current one begins; null outside of them
    horlo_error_container* errors;
    horlo_time* time;
    const horlo_tzdb* database;
    horlo_zone_lookup_callback lookup;
};

enum horlo_parse_code : int32_t {
    HORLO_WARNING_DOUBLE_ZONE = 0x101,
    HORLO_WARNING_INVALID_TIME = 0x102,
    HORLO_WARNING_INVALID_DATE = 0x103,
    HORLO_WARNING_TRAILING_DATA = 0x11a,

    HORLO_ERROR_DOUBLE_ZONE = 0x201,
    HORLO_ERROR_UNKNOWN_ZONE,
    HORLO_ERROR_DOUBLE_TIME,
    HORLO_ERROR_DOUBLE_DATE,
    HORLO_ERROR_UNEXPECTED_CHARACTER,
    HORLO_ERROR_EMPTY_STRING,
    HORLO_ERROR_UNEXPECTED_DATA,
    HORLO_ERROR_NO_TEXTUAL_DAY,
    HORLO_ERROR_NO_TWO_DIGIT_DAY,
    HORLO_ERROR_NO_THREE_DIGIT_DAY_OF_YEAR,
    HORLO_ERROR_NO_TWO_DIGIT_MONTH,
    HORLO_ERROR_NO_TEXTUAL_MONTH,
    HORLO_ERROR_NO_TWO_DIGIT_YEAR,
    HORLO_ERROR_NO_FOUR_DIGIT_YEAR,
    HORLO_ERROR_NO_TWO_DIGIT_HOUR,
    HORLO_ERROR_HOUR_LARGER_THAN_12,
    HORLO_ERROR_TOO_EARLY,
    HORLO_ERROR_NO_MERIDIAN,
    HORLO_ERROR_NO_TWO_DIGIT_MINUTE,
    HORLO_ERROR_NO_TWO_DIGIT_SECOND,
    HORLO_ERROR_NO_SIX_DIGIT_MICROSECOND,
    HORLO_ERROR_NO_SEPARATOR,
    HORLO_ERROR_EXPECTED_ESCAPED_CHARACTER,
    HORLO_ERROR_NO_ESCAPED_CHARACTER,
    HORLO_ERROR_WRONG_FORMAT_SEPARATOR,
    HORLO_ERROR_TRAILING_DATA,
    HORLO_ERROR_DATA_MISSING,
    HORLO_ERROR_NO_THREE_DIGIT_MILLISECOND,
    HORLO_ERROR_NO_FOUR_DIGIT_ISO_YEAR,
    HORLO_ERROR_NO_TWO_DIGIT_ISO_WEEK,
    HORLO_ERROR_INVALID_ISO_WEEK,
    HORLO_ERROR_NO_ISO_DAY,
    HORLO_ERROR_INVALID_ISO_DAY,
    HORLO_ERROR_INVALID_ZONE_MINUTES = 0x223,
    HORLO_ERROR_NO_FORMAT_LITERAL,
    HORLO_ERROR_MIXED_ISO_AND_NATURAL,
};

// --- Errors

void horlo_add_message(horlo_error_message** messages, int32_t* count, int32_t code, int64_t position, char character, const char* text);
/// At the beginning of the current token.
void horlo_scan_error(horlo_scanner* scanner, horlo_parse_code code, const char* message);
void horlo_scan_warning(horlo_scanner* scanner, horlo_parse_code code, const char* message);

// --- Readers

/// HORLO_UNSET at the end of the text. Numbers beyond 64 bits are the largest there is.
int64_t horlo_read_number(const char** cursor, int max_digits, int* digits_read = nullptr);
/// Any number of signs; each '-' turns the number around.
int64_t horlo_read_signed_number(horlo_scanner* scanner, const char** cursor, int max_digits);
/// ".5" as microseconds.
int64_t horlo_read_fraction(const char** cursor);
/// What "am" or "pm" adds to the hour.
int64_t horlo_meridian_offset(const char** cursor, int64_t hour);
void horlo_skip_ordinal_suffix(const char** cursor);
/// 0: the word is no month.
int64_t horlo_find_month(const char** cursor);
int64_t horlo_read_month(const char** cursor);
/// "next", "third", "last" as amounts. An unknown word is 0 and leaves the behaviour.
int64_t horlo_read_relative_word(const char** cursor, int* behavior);

enum class horlo_unit { second = 1, minute, hour, day, month, year, weekday, special, microsecond };
struct horlo_relunit {
    const char* name;
    horlo_unit unit;
    int32_t multiplier; // of weekdays: the day
};
/// Null for an unknown word.
const horlo_relunit* horlo_find_unit(const char** cursor);
/// Adds the unit at the cursor to the relative part. Weekdays clear the time, unless it is to be kept.
void horlo_apply_relative_unit(const char** cursor, int64_t amount, int behavior, horlo_scanner* scanner, bool keep_time);

void horlo_clear_clock(horlo_time* time);
/// Unset fields become those of 1970-01-01 00:00:00.
void horlo_time_reset_unset_fields(horlo_time* time);
/// A new time with nothing set.
horlo_time* horlo_unset_time();
