/* horlo, the date library: times as fields and as seconds, time zones, and the calendar that connects them.

   The calendar is the Gregorian one for every year, 0 and negative years included. A horlo_time holds the local date and time, the same
   instant in seconds since 1970-01-01T00:00:00 UTC, and its zone. Only one of the two sides may be up to date: after changing fields call
   horlo_compute_epoch, after changing the seconds horlo_fields_from_epoch_local.

   All records live in request memory and belong to whoever asked for them, except zones, which the "date" module keeps until the request
   ends: a horlo_time borrows its zone. Fields may be out of range (month 14, day -3) until they are normalised. */
#pragma once

#include "Vorn/base/export.h"

/* --- Records */

/* A field that a parser has not filled. */
enum { HORLO_UNSET = -99999 };

enum { HORLO_ZONE_NONE = 0, HORLO_ZONE_OFFSET = 1, HORLO_ZONE_ABBREVIATION = 2, HORLO_ZONE_ID = 3 };
enum { HORLO_FIRST_DAY_OF_MONTH = 1, HORLO_LAST_DAY_OF_MONTH = 2 };
enum { HORLO_SPECIAL_WEEKDAYS = 1, HORLO_SPECIAL_NTH_WEEKDAY = 2, HORLO_SPECIAL_LAST_WEEKDAY = 3 };

typedef struct horlo_tzinfo horlo_tzinfo;

/* A pending change of a time ("+2 days", "last day of next month"), or the distance between two times. */
typedef struct horlo_rel_time {
    int64_t years, months, days, hours, minutes, seconds, microseconds;
    int32_t weekday; /* 0: Sunday; negative values count back */
    int32_t weekday_behavior; /* 0 and 1: the current day does not count, or counts; 2: the day in the current week */
    int32_t first_last_day_of;
    int32_t invert; /* the distance runs backwards */
    int64_t total_days; /* of a distance between times; else HORLO_UNSET */
    uint32_t special_type;
    int64_t special_amount;
    uint32_t have_weekday_relative, have_special_relative;
} horlo_rel_time;

typedef struct horlo_time {
    int64_t year, month, day, hour, minute, second, microsecond;
    int32_t utc_offset; /* seconds east of UTC; for an abbreviation without the hour of daylight saving */
    char* zone_abbr; /* owned, or null */
    horlo_tzinfo* zone_info; /* borrowed, or null */
    int32_t dst;
    horlo_rel_time relative;
    int64_t epoch_seconds;
    uint32_t have_time, have_date, have_zone, have_relative, have_week_date; /* what a parsed text gave */
    uint32_t epoch_seconds_current; /* epoch_seconds agrees with the fields, or is the moment from which they were changed */
    uint32_t fields_current; /* the fields agree with epoch_seconds */
    uint32_t is_localtime; /* there is a zone */
    uint32_t zone_type;
} horlo_time;

/* What holds in a zone at some instant. */
typedef struct horlo_time_offset {
    int32_t offset, leap_secs;
    uint32_t is_dst;
    char* abbr; /* owned */
    int64_t transition_time; /* since when; INT64_MIN: from the beginning */
} horlo_time_offset;

typedef struct horlo_error_message {
    int32_t code, position, character;
    char* message;
} horlo_error_message;

typedef struct horlo_error_container {
    horlo_error_message *error_messages, *warning_messages;
    int32_t error_count, warning_count;
} horlo_error_container;

VORN_API horlo_time* horlo_time_ctor(void);
VORN_API void horlo_time_dtor(horlo_time* time);
VORN_API horlo_time* horlo_time_clone(const horlo_time* time);
/* -1, 0 or 1 by instant; epoch_seconds must be up to date on both sides. */
VORN_API int horlo_time_compare(const horlo_time* a, const horlo_time* b);
VORN_API horlo_rel_time* horlo_rel_time_ctor(void);
VORN_API void horlo_rel_time_dtor(horlo_rel_time* relative);
VORN_API horlo_rel_time* horlo_rel_time_clone(const horlo_rel_time* relative);
VORN_API horlo_time_offset* horlo_time_offset_ctor(void);
VORN_API void horlo_time_offset_dtor(horlo_time_offset* offset);
VORN_API void horlo_error_container_free(horlo_error_container* errors);

/* Stores a copy in upper case. */
VORN_API void horlo_time_set_abbr(horlo_time* time, const char* abbreviation);
VORN_API const char* horlo_time_zone_abbr(horlo_time* time);
VORN_API int64_t horlo_time_epoch_seconds(horlo_time* time, int* error);

/* In letter case only A to Z are folded. */
VORN_API int horlo_strcasecmp(const char* a, const char* b);
VORN_API int horlo_strncasecmp(const char* a, const char* b, size_t length);

VORN_API void horlo_decimal_hour_parts(double hours, int* hour, int* minute, int* second);
VORN_API void horlo_decimal_hour_from_parts(int hour, int minute, int second, double* hours);

/* For debugging, on standard output. Option 1 shows the relative part, 2 the kind of zone. */
VORN_API void horlo_dump_time(const horlo_time* time, int options);
VORN_API void horlo_dump_interval(const horlo_rel_time* interval);

/* --- Calendar */

VORN_API int64_t horlo_weekday(int64_t year, int64_t month, int64_t day); /* 0: Sunday */
VORN_API int64_t horlo_iso_weekday(int64_t year, int64_t month, int64_t day); /* 7: Sunday */
VORN_API int64_t horlo_year_day(int64_t year, int64_t month, int64_t day); /* 0: 1 January */
VORN_API int64_t horlo_month_length(int64_t year, int64_t month);
/* Weeks begin on Monday; the first of a year is the one with its first Thursday. So days around New Year can belong to the other year. */
VORN_API void horlo_iso_week(int64_t year, int64_t month, int64_t day, int64_t* week, int64_t* week_year);
VORN_API void horlo_iso_date(int64_t year, int64_t month, int64_t day, int64_t* week_year, int64_t* week, int64_t* weekday);
VORN_API int64_t horlo_iso_week_day_offset(int64_t week_year, int64_t week, int64_t weekday); /* in days from 1 January */
VORN_API void horlo_date_from_iso_week(int64_t week_year, int64_t week, int64_t weekday, int64_t* year, int64_t* month, int64_t* day);
VORN_API int horlo_time_is_valid(int64_t hour, int64_t minute, int64_t second);
VORN_API int horlo_date_is_valid(int64_t year, int64_t month, int64_t day);

static inline bool horlo_is_leap_year(int64_t year) { return year % 4 == 0 && (year % 100 != 0 || year % 400 == 0); }

/* --- Zones */

typedef struct horlo_zone_type {
    int32_t utc_offset, isdst;
    uint32_t abbr_index, isstd, isut;
} horlo_zone_type;

typedef struct horlo_leap_second {
    int64_t time;
    int32_t correction;
} horlo_leap_second;

typedef struct horlo_zone_counts {
    uint64_t ut_indicators, std_indicators, leap_seconds, transitions, types, abbreviation_bytes;
} horlo_zone_counts;

/* When the clocks change each year. */
enum {
    HORLO_CHANGE_DAY_WITHOUT_LEAP = 1, /* `day` 1 to 365; 29 February is not counted */
    HORLO_CHANGE_DAY_OF_YEAR, /* `day` 0 to 365 */
    HORLO_CHANGE_WEEKDAY, /* the `week`-th weekday `day` of the month, 5: the last one */
};
typedef struct horlo_yearly_change {
    int32_t kind, month, week, day;
    int32_t time; /* seconds after midnight, by the clock that is in force before */
} horlo_yearly_change;

/* What holds after the last transition. */
typedef struct horlo_zone_rule {
    bool has_dst;
    int32_t offset, dst_offset;
    char abbr[16], dst_abbr[16];
    horlo_yearly_change dst_start, dst_end;
} horlo_zone_rule;

struct horlo_tzinfo {
    char* name; /* as it was asked for */
    uint32_t counts32[6]; /* of the file's old block, in the order of horlo_zone_counts */
    horlo_zone_counts counts64;
    int64_t* transitions;
    uint8_t* transition_types;
    horlo_zone_type* types;
    char* abbreviations;
    horlo_leap_second* leap_seconds;
    uint8_t bc; /* the zone is listed, not only kept for old times' sake */
    struct {
        char country_code[3];
        double latitude, longitude;
        char* comments; /* null until horlo_locate_zone */
    } location;
    horlo_zone_rule* rule; /* null: the last transition's type holds for ever */
};

typedef struct horlo_tzdb_index_entry {
    char* id;
    uint32_t pos;
} horlo_tzdb_index_entry;

/* A zone database. The system's has the version "0.system"; another one can be installed by a module. Byte 4 at data + pos is 1 for listed
   zones, 5 and 6 are the country; in an installed database the whole zone begins there. */
typedef struct horlo_tzdb {
    const char* version;
    int32_t index_size;
    const horlo_tzdb_index_entry* index; /* in horlo_strcasecmp order */
    const unsigned char* data;
} horlo_tzdb;

/* Why a zone could not be read. The last one is only a remark. */
enum {
    HORLO_ZONE_OK = 0,
    HORLO_ZONE_NO_MEMORY = 1,
    HORLO_ZONE_UNSORTED = 2,
    HORLO_ZONE_NO_64BIT = 3,
    HORLO_ZONE_NO_ABBREVIATION = 4,
    HORLO_ZONE_UNSUPPORTED = 5,
    HORLO_ZONE_UNKNOWN = 6,
    HORLO_ZONE_SLIM = 7,
};
VORN_API const char* horlo_error_text(int code);

VORN_API const horlo_tzdb* horlo_system_zone_db(void);
/* All zones. That of the system is made now, by looking through the folders: read `index` and `data` only after this. */
VORN_API const horlo_tzdb_index_entry* horlo_zone_index(const horlo_tzdb* database, int* count);
VORN_API int horlo_zone_id_exists(const char* id, const horlo_tzdb* database);
/* Null with one of the codes above. */
VORN_API horlo_tzinfo* horlo_read_zone(const char* id, const horlo_tzdb* database, int* error);
/* For processes that will not see the zone's file any more. */
VORN_API void horlo_keep_zone(const char* id);
/* Fills `bc` and `location` of one of the system's zones, which are only looked up when somebody asks. */
VORN_API void horlo_locate_zone(horlo_tzinfo* zone);
/* Without the location. */
VORN_API horlo_tzinfo* horlo_tzinfo_clone(const horlo_tzinfo* zone);
VORN_API void horlo_tzinfo_dtor(horlo_tzinfo* zone);
VORN_API void horlo_dump_zone(const horlo_tzinfo* zone);

VORN_API horlo_time_offset* horlo_zone_offset_at(int64_t time, const horlo_tzinfo* zone);
VORN_API int horlo_zone_dst_at(int64_t time, const horlo_tzinfo* zone); /* -1: unknown */
/* What has to be added to UTC for the time's local time. */
VORN_API int32_t horlo_time_current_offset(const horlo_time* time);

/* What holds in a zone, without a record of its own: the abbreviation is the zone's. */
typedef struct horlo_zone_period {
    int32_t offset;
    bool is_dst;
    const char* abbr;
    int64_t since; /* INT64_MIN: from the beginning */
} horlo_zone_period;
VORN_API horlo_zone_period horlo_zone_period_at(int64_t time, const horlo_tzinfo* zone);
/* When the next period begins; INT64_MAX: never. */
VORN_API int64_t horlo_next_zone_change(int64_t time, const horlo_tzinfo* zone);

typedef struct horlo_abbr_row {
    const char* name;
    int32_t dst;
    float utc_offset; /* with the hour of daylight saving */
    const char* zone_id; /* null: a zone of its own */
} horlo_abbr_row;
/* Up to a row without name. The first row of a name is what the name means by itself. */
VORN_API const horlo_abbr_row* horlo_abbr_table(void);
/* The row that fits best: name and offset (-1: any), the name alone, else offset and daylight saving; null for none. */
VORN_API const horlo_abbr_row* horlo_find_abbreviation(const char* name, int64_t offset, int is_dst);
VORN_API const char* horlo_zone_id_for_abbr(const char* name, int64_t offset, int is_dst);

/* --- Fields and seconds */

typedef struct horlo_abbr_zone {
    int64_t utc_offset;
    const char* abbr;
    int32_t dst;
} horlo_abbr_zone;

/* Brings *a into start..end-1 by carrying into *b, `size` to one. With start 1 it can leave 0. */
VORN_API void horlo_range_limit(int64_t start, int64_t end, int64_t size, int64_t* a, int64_t* b);
VORN_API void horlo_normalize(horlo_time* time);
/* `base` is where the distance begins: it decides how long the months are. Its month is normalised. */
VORN_API void horlo_rel_normalize(horlo_time* base, horlo_rel_time* relative);

/* Applies the relative part, normalises, and computes epoch_seconds in the time's zone, or in `zone` when it has none.

   Years to days move the date; hours and less are time that passes, whatever the clocks do meanwhile, with two exceptions: whole days of hours that
   lead into summer time keep the clock's reading, and so does a distance of days. A local time that the clocks skip moves forward by what they skip,
   unless a relative time would go back in vain. One that they show twice is on the side of the change where the time was before, if it was in that
   hour and epoch_seconds_current says that it counts. */
VORN_API void horlo_compute_epoch(horlo_time* time, horlo_tzinfo* zone);
VORN_API void horlo_fields_from_epoch_utc(horlo_time* time, int64_t seconds);
VORN_API void horlo_fields_from_epoch_local(horlo_time* time, int64_t seconds);
VORN_API void horlo_refresh_fields(horlo_time* time);

/* They attach a zone and leave the fields as they are. */
VORN_API void horlo_set_zone_offset(horlo_time* time, int64_t seconds);
VORN_API void horlo_set_zone_abbr(horlo_time* time, const horlo_abbr_zone* zone);
VORN_API void horlo_set_zone(horlo_time* time, horlo_tzinfo* zone);
/* Shows the time in UTC, or in its zone; -1 when it has none. */
VORN_API int horlo_apply_zone_view(horlo_time* time, int local);

/* Fills what a parser has left unset from another time. A text that gives neither date nor clock takes the other's moment, in its own zone. */
enum { HORLO_KEEP_TIME = 1, HORLO_SHARE_ZONE = 2 };
VORN_API void horlo_fill_missing(horlo_time* parsed, const horlo_time* reference, int options);

/* --- Distances. epoch_seconds must be up to date on both sides. */

/* From one to the other, by what the first one's clock shows at both, so a day is a day when the clocks change in between; what is shorter than a
   day is the time that passes. */
VORN_API horlo_rel_time* horlo_time_diff(const horlo_time* one, const horlo_time* two);
/* New times. */
VORN_API horlo_time* horlo_time_add(const horlo_time* time, const horlo_rel_time* interval);
VORN_API horlo_time* horlo_time_sub(const horlo_time* time, const horlo_rel_time* interval);

/* --- Times from text. The parsers never stop at an error: they collect what is wrong, and give back what they have understood. Fields that the
   text does not mention are HORLO_UNSET. `errors` may be null; else the caller owns what it receives. */

typedef horlo_tzinfo* (*horlo_zone_lookup_callback)(const char* id, const horlo_tzdb* database, int* error);

/* Whatever people write: "next monday 10am", "2008-07-01T22:35:17+02:00", "@1215282385". */
VORN_API horlo_time* horlo_parse_free_form(
    const char* text, size_t length, horlo_error_container** errors, const horlo_tzdb* database, horlo_zone_lookup_callback lookup);
/* For those who do not care what is wrong: null at the first error. */
VORN_API horlo_time* horlo_parse_valid_free_form(const char* text, size_t length, const horlo_tzdb* database, horlo_zone_lookup_callback lookup);
/* An offset ("+05:30"), an abbreviation or an identifier. Sets the time's zone, and returns the seconds east of UTC without the hour of daylight
   saving, which `dst` tells. */
VORN_API int64_t horlo_parse_zone_text(
    const char** cursor, int32_t* dst, horlo_time* time, int* not_found, const horlo_tzdb* database, horlo_zone_lookup_callback lookup);

/* A text that follows a format of letters like those of date(). The maps say what each letter stands for. */
typedef enum horlo_format_code {
    HORLO_FORMAT_ALLOW_EXTRA = 0,
    HORLO_FORMAT_ANY_SEPARATOR = 1,
    HORLO_FORMAT_DAY = 2,
    HORLO_FORMAT_DAY_WITH_ZERO = 3,
    HORLO_FORMAT_ISO_DAY = 4,
    HORLO_FORMAT_DAY_OF_YEAR = 6,
    HORLO_FORMAT_DAY_SUFFIX = 7,
    HORLO_FORMAT_EPOCH_SECONDS = 9,
    HORLO_FORMAT_ESCAPE = 10,
    HORLO_FORMAT_HOUR12_WITH_ZERO = 11,
    HORLO_FORMAT_HOUR12 = 12,
    HORLO_FORMAT_HOUR24_WITH_ZERO = 13,
    HORLO_FORMAT_HOUR24 = 14,
    HORLO_FORMAT_MERIDIAN = 16,
    HORLO_FORMAT_MICROSECOND = 17,
    HORLO_FORMAT_MILLISECOND = 18,
    HORLO_FORMAT_MINUTE = 19,
    HORLO_FORMAT_MONTH = 20,
    HORLO_FORMAT_MONTH_WITH_ZERO = 21,
    HORLO_FORMAT_ANY_BYTE = 22,
    HORLO_FORMAT_RESET = 23,
    HORLO_FORMAT_RESET_UNSET = 24,
    HORLO_FORMAT_SECOND = 25,
    HORLO_FORMAT_SEPARATOR = 26,
    HORLO_FORMAT_UNTIL_SEPARATOR = 27,
    HORLO_FORMAT_SHORT_DAY_NAME = 28,
    HORLO_FORMAT_DAY_NAME = 29,
    HORLO_FORMAT_SHORT_MONTH_NAME = 30,
    HORLO_FORMAT_MONTH_NAME = 31,
    HORLO_FORMAT_ZONE = 32,
    HORLO_FORMAT_ZONE_MINUTES = 33,
    HORLO_FORMAT_ISO_WEEK = 34,
    HORLO_FORMAT_BLANKS = 36,
    HORLO_FORMAT_YEAR2 = 37,
    HORLO_FORMAT_YEAR4 = 38,
    HORLO_FORMAT_ISO_YEAR = 39,
} horlo_format_code;

typedef struct horlo_format_specifier {
    char letter; /* 0 ends the map */
    horlo_format_code code;
} horlo_format_specifier;

typedef struct horlo_format_config {
    const horlo_format_specifier* map;
    char prefix; /* letters mean something behind it only; 0: always */
} horlo_format_config;

/* The text is read up to its zero byte. */
VORN_API horlo_time* horlo_parse_from_format(const char* format, const char* text, size_t length, horlo_error_container** errors,
    const horlo_tzdb* database, horlo_zone_lookup_callback lookup);
VORN_API horlo_time* horlo_parse_from_format_with_map(const char* format, const char* text, size_t length, horlo_error_container** errors,
    const horlo_tzdb* database, horlo_zone_lookup_callback lookup, const horlo_format_config* config);
/* 1970-01-01 00:00:00, without a zone record. */
VORN_API void horlo_time_reset_fields(horlo_time* time);

/* "R5/2008-03-01T13:00:00Z/P1Y2M10DT2H30M": each part is handed over when the text has it, and the rest is left alone. */
VORN_API void horlo_parse_iso_interval(
    const char* text, size_t length, horlo_time** begin, horlo_time** end, horlo_rel_time** period, int* recurrences, horlo_error_container** errors);

/* --- The sun */

/* When the sun crosses an altitude on the time's date; -1: it stays below, 1: above it. Angles in degrees, east and north positive; hours (UTC)
   are written only for 0, and nothing for HORLO_SUN_UNKNOWN. The time is noon afterwards. */
enum { HORLO_SUN_UNKNOWN = 2 };
VORN_API int horlo_sun_rise_set(horlo_time* time, double longitude, double latitude, double altitude, int upper_limb, double* rise_hours,
    double* set_hours, int64_t* rise, int64_t* set, int64_t* transit);
VORN_API double horlo_ts_to_julian_day(int64_t seconds);
VORN_API double horlo_ts_to_j2000(int64_t seconds);
