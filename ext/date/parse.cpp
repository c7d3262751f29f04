/* Seconds and fields from text: strtotime() and date_parse(). */
#include <string.h>

#include "Vorn/api/builders.h"
#include "Vorn/api/function.h"
#include "Vorn/base/hash.h"
#include "ext/date/date.h"
#include "ext/date/lib/parse_date.h"

horlo_tzinfo* date::look_up_zone(const char* id, const horlo_tzdb* database, int*) { return find_zone(id, database); }

horlo_time* date::parse(std::string_view text, horlo_error_container** errors)
{
    return horlo_parse_free_form(text.data(), text.size(), errors, zone_database(), look_up_zone);
}

horlo_time* date::parse_valid(std::string_view text) { return horlo_parse_valid_free_form(text.data(), text.size(), zone_database(), look_up_zone); }

int64_t qel_parse_date(const char* text)
{
    horlo_time* time = date::parse_valid(text);
    if (!time) return -1;
    horlo_time_reset_unset_fields(time);
    horlo_compute_epoch(time, nullptr);
    const int64_t seconds = time->epoch_seconds;
    horlo_time_dtor(time);
    return seconds;
}

void date::add_messages(qval* array, const horlo_error_container* errors)
{
    const auto add = [array](const char* count_name, const char* name, const horlo_error_message* messages, int32_t count) {
        add_assoc_long(array, count_name, count);
        qval texts;
        qval_set_new_array(&texts, uint32_t(count));
        for (int32_t i = 0; i < count; i++) add_index_string(&texts, uint64_t(messages[i].position), messages[i].message);
        add_assoc_qval(array, name, &texts);
    };
    add("warning_count", "warnings", errors->warning_messages, errors->warning_count);
    add("error_count", "errors", errors->error_messages, errors->error_count);
}

namespace {

std::optional<int64_t> text_to_time(std::string_view text, std::optional<int64_t> base_seconds)
{
    if (text.empty()) return {};
    horlo_time* base = date::new_time(base_seconds.value_or(qel_time()), false);
    if (!base) return {};
    std::optional<int64_t> seconds;
    if (horlo_time* time = date::parse_valid(text)) {
        horlo_fill_missing(time, base, HORLO_SHARE_ZONE);
        horlo_compute_epoch(time, base->zone_info);
        seconds = time->epoch_seconds;
        horlo_time_dtor(time);
    }
    horlo_time_dtor(base);
    return seconds;
}

// --- What a parser has found, as an array

void add_field(qval* array, const char* name, int64_t value)
{
    if (value == HORLO_UNSET)
        add_assoc_bool(array, name, false);
    else
        add_assoc_long(array, name, value);
}

void add_zone(qval* array, const horlo_time* time)
{
    add_field(array, "zone_type", time->zone_type);
    if (time->zone_type == HORLO_ZONE_OFFSET || time->zone_type == HORLO_ZONE_ABBREVIATION) {
        add_field(array, "zone", time->utc_offset);
        add_assoc_bool(array, "is_dst", time->dst != 0);
    }
    if (time->zone_type != HORLO_ZONE_OFFSET && time->zone_abbr) add_assoc_string(array, "tz_abbr", time->zone_abbr);
    if (time->zone_type == HORLO_ZONE_ID && time->zone_info) add_assoc_string(array, "tz_id", time->zone_info->name);
}

void add_relative(qval* array, const horlo_rel_time& relative)
{
    qval part;
    qval_set_new_array(&part, 8);
    const std::pair<const char*, int64_t> amounts[] = { { "year", relative.years }, { "month", relative.months }, { "day", relative.days },
        { "hour", relative.hours }, { "minute", relative.minutes }, { "second", relative.seconds } };
    for (const auto& [name, amount] : amounts) add_assoc_long(&part, name, amount);
    if (relative.have_weekday_relative) add_assoc_long(&part, "weekday", relative.weekday);
    if (relative.have_special_relative && relative.special_type == HORLO_SPECIAL_WEEKDAYS) add_assoc_long(&part, "weekdays", relative.special_amount);
    if (relative.first_last_day_of)
        add_assoc_bool(&part, relative.first_last_day_of == HORLO_FIRST_DAY_OF_MONTH ? "first_day_of_month" : "last_day_of_month", true);
    add_assoc_qval(array, "relative", &part);
}

/// Frees both.
vorn_array* describe(horlo_time* time, horlo_error_container* errors)
{
    qval array;
    qval_set_new_array(&array, 16);
    const std::pair<const char*, int64_t> fields[] = { { "year", time->year }, { "month", time->month }, { "day", time->day }, { "hour", time->hour },
        { "minute", time->minute }, { "second", time->second } };
    for (const auto& [name, value] : fields) add_field(&array, name, value);
    if (time->microsecond == HORLO_UNSET)
        add_assoc_bool(&array, "fraction", false);
    else
        add_assoc_double(&array, "fraction", double(time->microsecond) / 1000000);
    date::add_messages(&array, errors);
    add_assoc_bool(&array, "is_localtime", time->is_localtime != 0);
    if (time->is_localtime) add_zone(&array, time);
    if (time->have_relative) add_relative(&array, time->relative);
    horlo_error_container_free(errors);
    horlo_time_dtor(time);
    return array.arr;
}

vorn_array* parse_text(std::string_view text)
{
    horlo_error_container* errors;
    horlo_time* time = date::parse(text, &errors);
    return describe(time, errors);
}

vorn_array* parse_by_format(std::string_view format, native::path text)
{
    horlo_error_container* errors;
    horlo_time* time = horlo_parse_from_format(format.data(), text.string->val, text.string->len, &errors, date::zone_database(), date::look_up_zone);
    return describe(time, errors);
}

} // namespace

extern constexpr vorn_function_entry parse_functions_of_date[] = {
    fn<"strtotime(string $datetime, ?int $baseTimestamp = null): int|false", text_to_time>,
    fn<"date_parse(string $datetime): array", parse_text>,
    fn<"date_parse_from_format(string $format, string $datetime): array", parse_by_format>,
    {},
};
