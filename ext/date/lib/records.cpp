/* The library's records: making, copying, comparing and showing them. */
#include <math.h>
#include <stdio.h>
#include <string.h>

#include "Vorn/base/alloc.h"
#include "Vorn/base/convert.h"
#include "ext/date/lib/horlo.h"

namespace {

template <typename T> T* make() { return static_cast<T*>(_ecalloc(1, sizeof(T))); }

template <typename T> T* copy_of(const T* record)
{
    auto* copy = static_cast<T*>(_emalloc(sizeof(T)));
    *copy = *record;
    return copy;
}

void free_messages(horlo_error_message* messages, int count)
{
    for (int i = 0; i < count; i++)
        if (messages[i].message) _efree(messages[i].message);
    if (messages) _efree(messages);
}

int compare_folded(const char* a, const char* b, size_t limit)
{
    for (size_t i = 0; i < limit; i++) {
        const int difference = uint8_t(vorn_tolower_ascii(a[i])) - uint8_t(vorn_tolower_ascii(b[i]));
        if (difference || !a[i]) return difference;
    }
    return 0;
}

} // namespace

horlo_time* horlo_time_ctor() { return make<horlo_time>(); }

void horlo_time_dtor(horlo_time* time)
{
    if (time->zone_abbr) _efree(time->zone_abbr);
    _efree(time);
}

horlo_time* horlo_time_clone(const horlo_time* time)
{
    horlo_time* copy = copy_of(time);
    if (time->zone_abbr) copy->zone_abbr = _estrdup(time->zone_abbr);
    return copy;
}

int horlo_time_compare(const horlo_time* a, const horlo_time* b)
{
    if (a->epoch_seconds != b->epoch_seconds) return a->epoch_seconds < b->epoch_seconds ? -1 : 1;
    return a->microsecond == b->microsecond ? 0 : a->microsecond < b->microsecond ? -1 : 1;
}

horlo_rel_time* horlo_rel_time_ctor() { return make<horlo_rel_time>(); }
horlo_rel_time* horlo_rel_time_clone(const horlo_rel_time* relative) { return copy_of(relative); }
void horlo_rel_time_dtor(horlo_rel_time* relative)
{
    if (relative) _efree(relative);
}

horlo_time_offset* horlo_time_offset_ctor() { return make<horlo_time_offset>(); }
void horlo_time_offset_dtor(horlo_time_offset* offset)
{
    if (offset->abbr) _efree(offset->abbr);
    _efree(offset);
}

void horlo_error_container_free(horlo_error_container* errors)
{
    free_messages(errors->warning_messages, errors->warning_count);
    free_messages(errors->error_messages, errors->error_count);
    _efree(errors);
}

void horlo_time_set_abbr(horlo_time* time, const char* abbreviation)
{
    if (const char* known = time->zone_abbr) {
        const char* at = abbreviation;
        while (*at && *known == vorn_toupper_ascii(*at)) at++, known++;
        if (!*at && !*known) return;
    }
    char* copy = _estrdup(abbreviation);
    for (char* at = copy; *at; at++) *at = vorn_toupper_ascii(*at);
    if (time->zone_abbr) _efree(time->zone_abbr);
    time->zone_abbr = copy;
}

const char* horlo_time_zone_abbr(horlo_time* time)
{
    if (!time->epoch_seconds_current) horlo_compute_epoch(time, nullptr);
    return time->zone_abbr;
}

int64_t horlo_time_epoch_seconds(horlo_time* time, int* error)
{
    if (error) *error = 0;
    return time->epoch_seconds;
}

int horlo_strcasecmp(const char* a, const char* b) { return a == b ? 0 : compare_folded(a, b, SIZE_MAX); }
int horlo_strncasecmp(const char* a, const char* b, size_t length) { return a == b ? 0 : compare_folded(a, b, length); }

void horlo_decimal_hour_parts(double hours, int* hour, int* minute, int* second)
{
    const double whole = hours > 0 ? floor(hours) : ceil(hours), rest = fabs(hours - whole) * 60;
    *hour = int(whole);
    *minute = int(rest);
    *second = int((rest - *minute) * 60);
}

void horlo_decimal_hour_from_parts(int hour, int minute, int second, double* hours)
{
    const double fraction = minute / 60.0 + second / 3600.0;
    *hours = hour > 0 ? hour + fraction : hour - fraction;
}

const char* horlo_error_text(int code)
{
    constexpr const char* texts[] = {
        "No error",
        "Can not allocate buffer for parsing",
        "Corrupt tzfile: The transitions in the file don't always increase",
        "Corrupt tzfile: The expected 64-bit preamble is missing",
        "Corrupt tzfile: No abbreviation could be found for a transition",
        "The version used in this timezone identifier is unsupported",
        "No timezone with this name could be found",
        "A 'slim' timezone file has been detected",
    };
    return code >= 0 && code <= HORLO_ZONE_SLIM ? texts[code] : "Unknown error code";
}

// --- Debugging

namespace {

void print_amounts(const horlo_rel_time* amounts)
{
    printf("%3lldY %3lldM %3lldD / %3lldH %3lldM %3lldS", static_cast<long long>(amounts->years), static_cast<long long>(amounts->months),
        static_cast<long long>(amounts->days), static_cast<long long>(amounts->hours), static_cast<long long>(amounts->minutes),
        static_cast<long long>(amounts->seconds));
}

void print_first_last(const horlo_rel_time* relative)
{
    if (relative->first_last_day_of) fputs(relative->first_last_day_of == HORLO_FIRST_DAY_OF_MONTH ? " / first day of" : " / last day of", stdout);
}
} // namespace

void horlo_dump_time(const horlo_time* time, int options)
{
    if (options & 2) printf("TYPE: %d ", int(time->zone_type));
    printf("TS: %lld | %s%04lld-%02lld-%02lld %02lld:%02lld:%02lld", static_cast<long long>(time->epoch_seconds), time->year < 0 ? "-" : "",
        time->year < 0 ? -static_cast<long long>(time->year) : static_cast<long long>(time->year), static_cast<long long>(time->month),
        static_cast<long long>(time->day), static_cast<long long>(time->hour), static_cast<long long>(time->minute),
        static_cast<long long>(time->second));
    if (time->microsecond > 0) printf(" 0.%06lld", static_cast<long long>(time->microsecond));
    if (time->is_localtime) {
        const char* dst = time->dst == 1 ? " (DST)" : "";
        if (time->zone_type == HORLO_ZONE_OFFSET)
            printf(" GMT %05d%s", time->utc_offset, dst);
        else if (time->zone_abbr)
            printf(" %s", time->zone_abbr);
        if (time->zone_type == HORLO_ZONE_ABBREVIATION) printf(" %05d%s", time->utc_offset, dst);
        if (time->zone_type == HORLO_ZONE_ID && time->zone_info) printf(" %s", time->zone_info->name);
    }
    const horlo_rel_time& relative = time->relative;
    if ((options & 1) && time->have_relative) {
        print_amounts(&relative);
        if (relative.microseconds) printf(" 0.%06lld", static_cast<long long>(relative.microseconds));
        print_first_last(&relative);
        if (relative.have_weekday_relative) printf(" / %d.%d", relative.weekday, relative.weekday_behavior);
        if (relative.have_special_relative) switch (relative.special_type) {
            case HORLO_SPECIAL_WEEKDAYS: printf(" / %lld weekday", static_cast<long long>(relative.special_amount)); break;
            case HORLO_SPECIAL_NTH_WEEKDAY: printf(" / x y of z month"); break;
            case HORLO_SPECIAL_LAST_WEEKDAY: printf(" / last y of z month"); break;
            }
    }
    putchar('\n');
}

void horlo_dump_interval(const horlo_rel_time* interval)
{
    print_amounts(interval);
    printf(" (days: %lld)%s", static_cast<long long>(interval->total_days), interval->invert ? " inverted" : "");
    print_first_last(interval);
    putchar('\n');
}
