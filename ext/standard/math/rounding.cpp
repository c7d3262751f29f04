/* Rounding to decimal places, and number_format() on top of it.

   People expect 1.955 to round to 1.96 although the nearest double lies below it. So a value is rounded to 15 significant digits first, as
   long as that leaves the wanted places alone. */
#include <math.h>
#include <string.h>

#include <algorithm>
#include <iterator>

#include "Vorn/api/function.h"
#include "Vorn/api/print.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/decimal.h"
#include "ext/standard/math/math.h"
#include "main/format.h"

namespace {

/// 1e-8 to 1e22; the whole ones are exact.
constexpr double powers[] = { 1e-8, 1e-7, 1e-6, 1e-5, 1e-4, 1e-3, 1e-2, 1e-1, 1e0, 1e1, 1e2, 1e3, 1e4, 1e5, 1e6, 1e7, 1e8, 1e9, 1e10, 1e11, 1e12,
    1e13, 1e14, 1e15, 1e16, 1e17, 1e18, 1e19, 1e20, 1e21, 1e22 };

double power_of_ten(int exponent) { return exponent <= 22 ? powers[exponent + 8] : pow(10, exponent); }

/// value * 10^places, also where that power itself is too great for a double.
double shift(double value, int places)
{
    if (places > 300) return value * 1e300 * power_of_ten(places - 300);
    return places >= 0 ? value * power_of_ten(places) : value / power_of_ten(-places);
}

/// Of the first significant digit.
int decimal_exponent(double magnitude)
{
    if (magnitude < 1e-8 || magnitude > 1e22) return int(floor(log10(magnitude)));
    return int(std::upper_bound(std::begin(powers), std::end(powers), magnitude) - powers) - 9;
}

double round_to_integer(double value, int mode)
{
    const double one = copysign(1, value), result = trunc(value + one / 2);
    if (value != result - one / 2) return result;
    const bool is_odd = fmod(result, 2) != 0;
    const bool stays = mode == QEL_ROUND_HALF_EVEN ? !is_odd : mode == QEL_ROUND_HALF_ODD ? is_odd : mode != QEL_ROUND_HALF_DOWN;
    return stays ? result : result - one;
}

// --- Script functions

void absolute(qval* number, qval* return_value)
{
    if (number->type == QVAL_TYPE_DOUBLE)
        qval_set_double(return_value, fabs(number->dval));
    else if (number->lval == INT64_MIN)
        qval_set_double(return_value, -double(INT64_MIN));
    else
        qval_set_int(return_value, std::abs(number->lval));
}

template <double (*Function)(double)> double whole(qval* number)
{
    return number->type == QVAL_TYPE_DOUBLE ? Function(number->dval) : double(number->lval);
}

double round_number(qval* number, int64_t precision, std::optional<int64_t> mode)
{
    const int places = int(std::clamp<int64_t>(precision, -INT32_MAX, INT32_MAX));
    if (number->type == QVAL_TYPE_LONG && places >= 0) return double(number->lval);
    return _qel_math_round(qval_get_double(number), places, int(mode.value_or(QEL_ROUND_HALF_UP)));
}

vorn_string* number_format(
    double number, int64_t decimals, std::optional<std::string_view> decimal_separator, std::optional<std::string_view> thousands_separator)
{
    const std::string_view point = decimal_separator.value_or("."), separator = thousands_separator.value_or(",");
    return _qel_math_number_format_ex(number, int(decimals), point.data(), point.size(), separator.data(), separator.size());
}

} // namespace

double _qel_math_round(double value, int places, int mode)
{
    if (!isfinite(value) || value == 0) return value;
    places = std::max(places, -INT32_MAX);
    const int significant_places = 14 - decimal_exponent(fabs(value));
    double digits;
    if (places < significant_places && places > significant_places - 15)
        digits = round_to_integer(shift(value, significant_places), mode) / power_of_ten(significant_places - places);
    else {
        digits = shift(value, places);
        const bool is_exact = places >= 0 && places <= 22; // the power, not the product
        if (fabs(digits) >= (is_exact ? 0x1p52 : 1e15)) return value; // nothing to round
        const double lost = fabs(digits) >= 1e15 ? fma(value, power_of_ten(places), -digits) : 0;
        if (lost != 0 && fabs(digits - trunc(digits)) == 0.5) digits += copysign(0.5, lost); // not quite a half
    }
    digits = round_to_integer(digits, mode);
    if (abs(places) <= 22) return shift(digits, -places);

    // No power of ten is exact here, but reading decimal text is.
    char text[40];
    ap_qel_snprintf(text, sizeof text, "%15Fe%d", digits, -places);
    const double result = vorn_strtod(text, nullptr);
    return isfinite(result) ? result : value;
}

vorn_string* _qel_math_number_format_ex(
    double number, int decimals, const char* point, size_t point_length, const char* separator, size_t separator_length)
{
    decimals = std::max(decimals, 0);
    const double rounded = _qel_math_round(fabs(number), decimals, QEL_ROUND_HALF_UP);
    vorn_string* text = vorn_strpprintf(0, "%.*F", decimals, rounded);
    if (*text->val < '0' || *text->val > '9') return text; // infinite, or no number
    const bool is_negative = number < 0 && rounded != 0;
    const size_t whole = strcspn(text->val, "."), separators = (whole - 1) / 3;
    if (!decimals) point_length = 0;

    vorn_string* result = vorn_string_safe_alloc(separators, separator_length, is_negative + whole + point_length + size_t(decimals));
    char* out = result->val;
    if (is_negative) *out++ = '-';
    for (size_t i = 0; i < whole; i++) {
        if (i && (whole - i) % 3 == 0 && separator_length) out = static_cast<char*>(mempcpy(out, separator, separator_length));
        *out++ = text->val[i];
    }
    if (decimals) {
        if (point_length) out = static_cast<char*>(mempcpy(out, point, point_length));
        const size_t printed = std::min(text->len - whole - 1, size_t(decimals));
        out = static_cast<char*>(mempcpy(out, text->val + whole + 1, printed));
        memset(out, '0', size_t(decimals) - printed); // the printer stops somewhere
    }
    result->val[result->len] = 0;
    vorn_string_release(text);
    return result;
}

vorn_string* _qel_math_number_format(double number, int decimals, char point, char separator)
{
    return _qel_math_number_format_ex(number, decimals, &point, 1, &separator, 1);
}

extern constexpr vorn_function_entry rounding_functions[] = {
    fn<"abs(int|float $num): int|float", absolute>,
    fn<"ceil(int|float $num): float", whole<ceil>>,
    fn<"floor(int|float $num): float", whole<floor>>,
    fn<"round(int|float $num, int $precision = 0, int $mode = QEL_ROUND_HALF_UP): float", round_number>,
    fn<"number_format(float $num, int $decimals = 0, ?string $decimal_separator = \".\", ?string $thousands_separator = \",\"): string",
        number_format>,
    {},
};
