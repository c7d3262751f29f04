/* What holds in a zone at an instant: by its transitions, and behind the last one by its rule, which repeats every year. */
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include <algorithm>

#include "Vorn/base/alloc.h"
#include "Vorn/base/characters.h"
#include "ext/date/lib/calendar.h"
#include "ext/date/lib/zones.h"

using namespace horlo;

namespace {

// --- The rule's text

struct rule_reader {
    const char *at, *end;

    char peek() const { return at < end ? *at : 0; }
    bool skip(char wanted)
    {
        if (peek() != wanted) return false;
        at++;
        return true;
    }
    bool number(int32_t* value, int32_t greatest)
    {
        const char* start = at;
        for (*value = 0; ascii::is_digit(peek()) && *value <= greatest; at++) *value = *value * 10 + (*at - '0');
        return at > start && *value <= greatest;
    }
    /// Three letters or more, or anything between < and >.
    bool abbreviation(char (&name)[16])
    {
        const bool quoted = skip('<');
        const char* start = at;
        while (at < end && (quoted ? *at != '>' : ascii::is_letter(*at))) at++;
        const size_t length = size_t(at - start);
        if (length < 3 || length >= sizeof name || (quoted && !skip('>'))) return false;
        memcpy(name, start, length);
        name[length] = 0;
        return true;
    }
    /// [+-]hours[:minutes[:seconds]]
    bool time(int32_t* seconds)
    {
        const bool negative = skip('-');
        if (!negative) skip('+');
        int32_t hours, minutes = 0, rest = 0;
        if (!number(&hours, 167)) return false;
        if (skip(':') && !number(&minutes, 59)) return false;
        if (skip(':') && !number(&rest, 59)) return false;
        *seconds = hours * 3600 + minutes * 60 + rest;
        if (negative) *seconds = -*seconds;
        return true;
    }
    bool change(horlo_yearly_change* change)
    {
        *change = {};
        if (!skip(',')) return false;
        if (skip('M')) {
            change->kind = HORLO_CHANGE_WEEKDAY;
            if (!number(&change->month, 12) || !change->month || !skip('.') || !number(&change->week, 5) || !change->week || !skip('.')
                || !number(&change->day, 6))
                return false;
        } else {
            change->kind = skip('J') ? HORLO_CHANGE_DAY_WITHOUT_LEAP : HORLO_CHANGE_DAY_OF_YEAR;
            if (!number(&change->day, 365)) return false;
        }
        change->time = 2 * 3600;
        return !skip('/') || time(&change->time);
    }
};

// --- The rule's changes

/// The day on which the clocks change in a year.
int64_t day_of_change(const horlo_yearly_change& change, int64_t year)
{
    const int64_t first = first_day_of_year(year);
    if (change.kind == HORLO_CHANGE_DAY_OF_YEAR) return first + change.day;
    if (change.kind == HORLO_CHANGE_DAY_WITHOUT_LEAP) return first + change.day - 1 + (change.day > 59 && horlo_is_leap_year(year));
    int64_t day = 1 + (change.day - horlo_weekday(year, change.month, 1) + 7) % 7 + (change.week - 1) * 7;
    if (day > horlo_month_length(year, change.month)) day -= 7;
    return first + horlo_year_day(year, change.month, day);
}

/// Calls see(to_dst, back) with the changes of the years around a time.
template <typename See> void for_changes_near(int64_t time, const horlo_zone_rule& rule, See see)
{
    const int64_t year = date_of_day(floor_divide(time, seconds_per_day)).year;
    for (int64_t near = year - 1; near <= year + 1; near++) {
        const auto instant = [near](const horlo_yearly_change& change, int32_t offset) {
            return add(multiply(day_of_change(change, near), seconds_per_day), change.time - offset);
        };
        see(instant(rule.dst_start, rule.offset), instant(rule.dst_end, rule.dst_offset));
    }
}

horlo_zone_period period_by_rule(int64_t time, const horlo_zone_rule& rule)
{
    horlo_zone_period period = { rule.offset, false, rule.abbr, INT64_MIN };
    for_changes_near(time, rule, [&](int64_t to_dst, int64_t back) {
        if (to_dst <= time && to_dst > period.since) period = { rule.dst_offset, true, rule.dst_abbr, to_dst };
        if (back <= time && back > period.since) period = { rule.offset, false, rule.abbr, back };
    });
    return period;
}

int64_t next_change_by_rule(int64_t time, const horlo_zone_rule& rule)
{
    int64_t next = INT64_MAX;
    for_changes_near(time, rule, [&](int64_t to_dst, int64_t back) {
        for (int64_t change : { to_dst, back })
            if (change > time) next = std::min(next, change);
    });
    return next;
}

// --- The transitions

const horlo_zone_type* type_at(int64_t time, const horlo_tzinfo* zone, int64_t* since)
{
    const uint64_t count = zone->counts64.transitions;
    *since = INT64_MIN;
    if (!count) return zone->counts64.types == 1 ? zone->types : nullptr;
    const int64_t* next = std::upper_bound(zone->transitions, zone->transitions + count, time);
    if (next == zone->transitions) return zone->types;
    *since = next[-1];
    return &zone->types[zone->transition_types[next - zone->transitions - 1]];
}

bool repeats(const horlo_tzinfo* zone, int64_t time)
{
    const uint64_t count = zone->counts64.transitions;
    return zone->rule && zone->rule->has_dst && (!count || time >= zone->transitions[count - 1]);
}

} // namespace

bool horlo::read_rule(const char* text, size_t length, horlo_zone_rule* rule)
{
    rule_reader from = { text, text + length };
    *rule = {};
    // Offsets count west of Greenwich here.
    if (!from.abbreviation(rule->abbr) || !from.time(&rule->offset)) return false;
    rule->offset = -rule->offset;
    if (from.at == from.end) return true;
    rule->has_dst = true;
    if (!from.abbreviation(rule->dst_abbr)) return false;
    rule->dst_offset = rule->offset + 3600;
    if (from.peek() != ',') {
        if (!from.time(&rule->dst_offset)) return false;
        rule->dst_offset = -rule->dst_offset;
    }
    return from.change(&rule->dst_start) && from.change(&rule->dst_end) && from.at == from.end;
}

horlo_zone_period horlo_zone_period_at(int64_t time, const horlo_tzinfo* zone)
{
    int64_t since;
    const horlo_zone_type* type = type_at(time, zone, &since);
    if (repeats(zone, time)) {
        // Until the rule's first change after it, the last transition holds.
        const horlo_zone_period period = period_by_rule(time, *zone->rule);
        if (!type || period.since > since) return period;
    }
    if (type) return { type->utc_offset, type->isdst != 0, zone->abbreviations + type->abbr_index, since };
    return { 0, false, zone->abbreviations ? zone->abbreviations : "GMT", 0 };
}

int64_t horlo_next_zone_change(int64_t time, const horlo_tzinfo* zone)
{
    const int64_t *begin = zone->transitions, *end = begin + zone->counts64.transitions, *next = std::upper_bound(begin, end, time);
    if (next < end) return *next;
    // A rule alone has no first change: its years begin with 1970.
    if (begin == end) time = std::max<int64_t>(time, 0);
    if (!zone->rule || !zone->rule->has_dst) return INT64_MAX;
    const int64_t change = next_change_by_rule(time, *zone->rule);
    // The first one can lead to what the last transition has already brought.
    const horlo_zone_period before = horlo_zone_period_at(change - 1, zone), after = horlo_zone_period_at(change, zone);
    const bool is_real = before.offset != after.offset || before.is_dst != after.is_dst || strcmp(before.abbr, after.abbr) != 0;
    return is_real ? change : next_change_by_rule(change, *zone->rule);
}

horlo_time_offset* horlo_zone_offset_at(int64_t time, const horlo_tzinfo* zone)
{
    const horlo_zone_period period = horlo_zone_period_at(time, zone);
    horlo_time_offset* offset = horlo_time_offset_ctor();
    offset->offset = period.offset;
    offset->is_dst = period.is_dst;
    offset->transition_time = period.since;
    offset->abbr = _estrdup(period.abbr);
    for (uint64_t i = zone->counts64.leap_seconds; i-- > 1;)
        if (zone->leap_seconds[i].time < time) {
            offset->leap_secs = -zone->leap_seconds[i].correction;
            break;
        }
    return offset;
}

int horlo_zone_dst_at(int64_t time, const horlo_tzinfo* zone)
{
    int64_t since;
    if (!type_at(time, zone, &since) && !repeats(zone, time)) return -1;
    return horlo_zone_period_at(time, zone).is_dst;
}

int32_t horlo_time_current_offset(const horlo_time* time)
{
    switch (time->zone_type) {
    case HORLO_ZONE_OFFSET:
    case HORLO_ZONE_ABBREVIATION: return time->utc_offset + time->dst * 3600;
    case HORLO_ZONE_ID: return horlo_zone_period_at(time->epoch_seconds, time->zone_info).offset;
    default: return 0;
    }
}

// --- Debugging

namespace {

void print_type(const horlo_tzinfo* zone, unsigned index)
{
    const horlo_zone_type& type = zone->types[index];
    printf(" = %3u [%5ld %1d %3d '%s' (%d,%d)]\n", index, long(type.utc_offset), type.isdst, int(type.abbr_index),
        zone->abbreviations + type.abbr_index, int(type.isstd), int(type.isut));
}
} // namespace

void horlo_dump_zone(const horlo_tzinfo* zone)
{
    const horlo_zone_counts& counts = zone->counts64;
    printf("Country Code:      %s\n", zone->location.country_code);
    printf("Geo Location:      %f,%f\n", zone->location.latitude, zone->location.longitude);
    printf("Comments:\n%s\n", zone->location.comments ? zone->location.comments : "");
    printf("BC:                %s\n", zone->bc ? "" : "yes");
    printf("Slim File:         %s\n", is_slim(zone) ? "yes" : "no");
    printf("\n64-bit:\n");
    const std::pair<const char*, uint64_t> rows[] = { { "UTC/Local count: ", counts.ut_indicators }, { "Std/Wall count:  ", counts.std_indicators },
        { "Leap.sec. count: ", counts.leap_seconds }, { "Trans. count:    ", counts.transitions }, { "Local types count:", counts.types },
        { "Zone Abbr. count:", counts.abbreviation_bytes } };
    for (const auto& [label, count] : rows) printf("%-18s %lu\n", label, static_cast<unsigned long>(count));
    if (counts.types) {
        printf("%16s (%20s)", "", "");
        print_type(zone, 0);
    }
    for (uint64_t i = 0; i < counts.transitions; i++) {
        printf("%016lX (%20ld)", static_cast<unsigned long>(zone->transitions[i]), long(zone->transitions[i]));
        print_type(zone, zone->transition_types[i]);
    }
    for (uint64_t i = 0; i < counts.leap_seconds; i++)
        printf("%016lX (%20ld) = %d\n", static_cast<unsigned long>(zone->leap_seconds[i].time), long(zone->leap_seconds[i].time),
            zone->leap_seconds[i].correction);
}
