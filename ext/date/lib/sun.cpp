/* Sunrise and sunset: a simple model of the sun's orbit, good to a minute or two. All angles are in degrees. */
#include <math.h>

#include "ext/date/lib/horlo.h"

double horlo_ts_to_julian_day(int64_t seconds) { return double(seconds) / 86400 + 2440587.5; }

double horlo_ts_to_j2000(int64_t seconds) { return horlo_ts_to_julian_day(seconds) - 2451545; }

namespace {

constexpr double degree = M_PI / 180;

double sine(double angle) { return sin(angle * degree); }
double cosine(double angle) { return cos(angle * degree); }
double direction(double y, double x) { return atan2(y, x) / degree; }

/// Into 0 to 360, and into -180 to 180.
double full_circle(double angle) { return angle - 360 * floor(angle / 360); }
double half_circle(double angle) { return angle - 360 * floor(angle / 360 + 0.5); }

struct sun {
    double right_ascension, declination, distance;
};

/// `day` counts from the beginning of 2000.
sun sun_at(double day)
{
    const double anomaly = full_circle(356.047 + 0.9856002585 * day), perihelion = 282.9404 + 4.70935e-5 * day;
    const double eccentricity = 0.016709 - 1.151e-9 * day;
    const double eccentric_anomaly = anomaly + eccentricity / degree * sine(anomaly) * (1 + eccentricity * cosine(anomaly));
    const double x = cosine(eccentric_anomaly) - eccentricity, y = sqrt(1 - eccentricity * eccentricity) * sine(eccentric_anomaly);
    const double distance = hypot(x, y), longitude = direction(y, x) + perihelion;

    const double obliquity = 23.4393 - 3.563e-7 * day;
    const double equatorial_x = distance * cosine(longitude), ecliptic_y = distance * sine(longitude);
    const double equatorial_y = ecliptic_y * cosine(obliquity), equatorial_z = ecliptic_y * sine(obliquity);
    return { direction(equatorial_y, equatorial_x), direction(equatorial_z, hypot(equatorial_x, equatorial_y)), distance };
}

} // namespace

int horlo_sun_rise_set(horlo_time* time, double longitude, double latitude, double altitude, int upper_limb, double* rise_hours, double* set_hours,
    int64_t* rise, int64_t* set, int64_t* transit)
{
    const int64_t seconds = time->epoch_seconds;
    time->hour = 12;
    time->minute = time->second = 0;
    horlo_compute_epoch(time, nullptr);
    const int64_t noon = time->epoch_seconds;
    time->epoch_seconds = seconds;

    horlo_time date = { .year = time->year, .month = time->month, .day = time->day };
    horlo_compute_epoch(&date, nullptr);
    const int64_t midnight = date.epoch_seconds;

    const double day = horlo_ts_to_j2000(midnight) + 2 - longitude / 360;
    const double sidereal_time = full_circle(full_circle(818.9874 + 0.985647352 * day) + 180 + longitude);
    const sun sun = sun_at(day);
    const double highest = 12 - half_circle(sidereal_time - sun.right_ascension) / 15;
    if (upper_limb) altitude -= 0.2666 / sun.distance;
    const double arc = (sine(altitude) - sine(latitude) * sine(sun.declination)) / (cosine(latitude) * cosine(sun.declination));

    // The orbit's drift leads nowhere after some million years, and neither do places that are not on earth.
    if (!(highest >= 0 && highest <= 24) || isnan(arc)) return HORLO_SUN_UNKNOWN;

    const auto at_hour = [midnight](double hour) { return int64_t(double(midnight) + hour * 3600); };
    *transit = at_hour(highest);
    if (arc >= 1) {
        *rise = *set = *transit;
        return -1;
    }
    if (arc <= -1) {
        *rise = noon - 43200;
        *set = noon + 43200;
        return 1;
    }
    const double half_day = acos(arc) / degree / 15;
    *rise_hours = highest - half_day;
    *set_hours = highest + half_day;
    *rise = at_hour(*rise_hours);
    *set = at_hour(*set_hours);
    return 0;
}
