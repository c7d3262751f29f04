/* The "date" module: what scripts do with times. The calendar and the zones are the library's (lib/horlo.h).

   Every zone comes from the request's cache, so that each is read once, and stays until the objects of the request are gone. */
#pragma once

#include "Vorn/api/module.h"
#include "ext/date/lib/horlo.h"

typedef struct date_globals_record {
    char* ini_zone; /* "date.timezone"; null until the module has started */
    char* runtime_zone; /* date_default_timezone_set(); request memory, or null */
    vorn_array* zone_cache; /* identifier → horlo_tzinfo; null until the first one */
    horlo_error_container* last_parse_errors;
    int32_t ini_zone_checked; /* ini_zone is a valid identifier */
} date_globals_record;
VORN_API date_globals_record date_globals;

/* The zone that times without one are in. Null with an exception when it cannot be read. */
VORN_API horlo_tzinfo* get_timezone_info(void);
/* Installs another zone database if it is newer than the system's. Returns how the versions compare: -1, 0 or 1. */
VORN_API int qel_date_set_tzdb(const horlo_tzdb* database);

/* Keeps a zone for a process that is about to lose sight of its file; null: the default one. */
VORN_API void qel_date_keep_zone(const char* id);

VORN_API int64_t qel_time(void);
/* The seconds of a free-form text, in UTC when it names no zone; -1 for one that cannot be read. What it leaves out is that of 1970-01-01 00:00. */
VORN_API int64_t qel_parse_date(const char* text);
/* The number that a letter of date() stands for; in UTC or in the default zone. -1: the letter has none. */
VORN_API int64_t qel_idate(char letter, int64_t time, bool utc);
/* The functions mktime and strftime, and their forms for UTC: they read the frame's arguments. */
VORN_API void qel_mktime(vorn_execute_data* frame, qval* return_value, bool utc);
VORN_API void qel_strftime(vorn_execute_data* frame, qval* return_value, bool utc);

/* A new object of one of the module's classes, not initialised. */
VORN_API qval* qel_date_instantiate(vorn_class_entry* ce, qval* value);
VORN_API vorn_class_entry* qel_date_get_date_ce(void);
VORN_API vorn_class_entry* qel_date_get_immutable_ce(void);
VORN_API vorn_class_entry* qel_date_get_interface_ce(void);
VORN_API vorn_class_entry* qel_date_get_timezone_ce(void);
VORN_API vorn_class_entry* qel_date_get_interval_ce(void);
VORN_API vorn_class_entry* qel_date_get_period_ce(void);
enum { QEL_DATE_INIT_CTOR = 1, QEL_DATE_INIT_FORMAT = 2 };
/* Fills a DateTime or DateTimeImmutable from a text, which follows the format if there is one. 0 when it has errors: a constructor's are warnings
   (or exceptions), the others are for getLastErrors(). `zone`: a DateTimeZone, or null. */
VORN_API int qel_date_initialize(vorn_object* object, const char* text, size_t length, const char* format, qval* zone, int flags);

#ifdef __cplusplus
#include <string_view>

namespace date {

/// The database in use.
const horlo_tzdb* zone_database();
/// A cached zone; null when it cannot be read.
horlo_tzinfo* find_zone(const char* id, const horlo_tzdb* database);
/// The same, as the parsers want it.
horlo_tzinfo* look_up_zone(const char* id, const horlo_tzdb* database, int* error);
/// Never null: "UTC" when nothing else is known. Can warn, and so run script code.
const char* default_zone_name(const horlo_tzdb* database);

/// A time in the default zone, or in UTC. Null with an exception.
horlo_time* new_time(int64_t seconds, bool utc);
/// The time in its own zone or in UTC, by the letters of date().
vorn_string* format(const char* format, size_t length, const horlo_time* time, bool local);

/// A free-form text. The caller frees both.
horlo_time* parse(std::string_view text, horlo_error_container** errors);
/// Null for a text with errors.
horlo_time* parse_valid(std::string_view text);
/// "warning_count", "warnings", "error_count", "errors".
void add_messages(qval* array, const horlo_error_container* errors);

extern const char *const day_names[7], *const month_names[12];

/// What holds in a time's zone at that time, whatever kind of zone it is.
struct zone_view {
    int32_t offset;
    bool is_dst;
    const char* abbr;
    char made_up[16]; // for zones without a name
    explicit zone_view(const horlo_time* time);
    zone_view(const zone_view&) = delete;
};

// Directives and the functions that belong to them (zones.cpp).
extern const vorn_ini_entry_def directives[];
void drop_zones();

} // namespace date
#endif
