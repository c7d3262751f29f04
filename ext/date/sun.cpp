/* Sunrise, sunset and twilight. */
#include <math.h>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/ini.h"
#include "ext/date/objects.h"

namespace {

double setting(const char* name) { return vorn_ini_double(name, strlen(name), 0); }

/// One body for sunrise and sunset.
template <bool IsRise> void rise_or_set(int64_t seconds, std::optional<int64_t> format, std::optional<double> latitude,
    std::optional<double> longitude, std::optional<double> zenith, std::optional<double> utc_offset, qval* return_value)
{
    const int64_t wanted = format.value_or(date::as_string);
    if (wanted < date::as_timestamp || wanted > date::as_double) {
        vorn_argument_value_error(2, "must be one of SUNFUNCS_RET_TIMESTAMP, SUNFUNCS_RET_STRING, or SUNFUNCS_RET_DOUBLE");
        return;
    }
    horlo_time* time = date::new_time(seconds, false);
    if (!time) return;
    const double offset = utc_offset ? *utc_offset : horlo_time_current_offset(time) / 3600.0;
    const double altitude = 90 - (zenith ? *zenith : setting(IsRise ? "date.sunrise_zenith" : "date.sunset_zenith"));
    double rise_hours, set_hours;
    int64_t rise, set, transit;
    const int place = horlo_sun_rise_set(time, longitude ? *longitude : setting("date.default_longitude"),
        latitude ? *latitude : setting("date.default_latitude"), altitude, 1, &rise_hours, &set_hours, &rise, &set, &transit);
    horlo_time_dtor(time);
    qval_set_bool(return_value, false);
    if (place != 0) return;
    if (wanted == date::as_timestamp) return qval_set_int(return_value, IsRise ? rise : set);

    double hour = (IsRise ? rise_hours : set_hours) + offset;
    if (hour > 24 || hour < 0) hour -= floor(hour / 24) * 24;
    if (wanted == date::as_double) return qval_set_double(return_value, hour);
    qval_set_string(return_value, vorn_strpprintf(0, "%02d:%02d", int(hour), int(60 * (hour - int(hour)))));
}

vorn_array* sun_information(int64_t seconds, double latitude, double longitude)
{
    constexpr struct {
        double altitude;
        bool upper_limb;
        const char *begin, *end;
    } events[] = {
        { -50.0 / 60, true, "sunrise", "sunset" },
        { -6, false, "civil_twilight_begin", "civil_twilight_end" },
        { -12, false, "nautical_twilight_begin", "nautical_twilight_end" },
        { -18, false, "astronomical_twilight_begin", "astronomical_twilight_end" },
    };
    horlo_time* time = date::new_time(seconds, false);
    if (!time) return nullptr;
    qval array;
    qval_set_new_array(&array, 9);
    for (const auto& event : events) {
        double rise_hours, set_hours;
        int64_t rise, set, transit;
        const int place
            = horlo_sun_rise_set(time, longitude, latitude, event.altitude, event.upper_limb, &rise_hours, &set_hours, &rise, &set, &transit);
        for (const auto& [name, moment] : { std::pair{ event.begin, rise }, { event.end, set } })
            if (place == 0)
                add_assoc_long(&array, name, moment);
            else
                add_assoc_bool(&array, name, place == 1);
        if (!event.upper_limb) continue;
        if (place == HORLO_SUN_UNKNOWN)
            add_assoc_bool(&array, "transit", false);
        else
            add_assoc_long(&array, "transit", transit);
    }
    horlo_time_dtor(time);
    return array.arr;
}

} // namespace

extern constexpr vorn_function_entry sun_functions[] = {
    fn<"date_sunrise(int $timestamp, int $returnFormat = SUNFUNCS_RET_STRING, ?float $latitude = null, ?float $longitude = null, "
       "?float $zenith = null, ?float $utcOffset = null): string|int|float|false",
        rise_or_set<true>>,
    fn<"date_sunset(int $timestamp, int $returnFormat = SUNFUNCS_RET_STRING, ?float $latitude = null, ?float $longitude = null, "
       "?float $zenith = null, ?float $utcOffset = null): string|int|float|false",
        rise_or_set<false>>,
    fn<"date_sun_info(int $timestamp, float $latitude, float $longitude): array", sun_information>,
    {},
};
