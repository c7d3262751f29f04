/* The mathematical functions. Domain errors are no errors here: the result is NAN or infinite, as the C library gives it. */
#include <math.h>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/function.h"
#include "Vorn/base/operators.h"
#include "Vorn/objects/exceptions.h"

namespace {

double logarithm(double num, std::optional<double> base)
{
    if (!base) return log(num);
    if (*base == 2) return log2(num);
    if (*base == 10) return log10(num);
    if (*base == 1) return NAN;
    if (*base <= 0) {
        vorn_argument_value_error(2, "must be greater than 0");
        return 0;
    }
    return log(num) / log(*base);
}

double pi() { return M_PI; }
double divide(double num1, double num2) { return num1 / num2; }
double to_radians(double num) { return num / 180 * M_PI; }
double to_degrees(double num) { return num / M_PI * 180; }
bool is_finite(double num) { return isfinite(num); }
bool is_infinite(double num) { return isinf(num); }
bool is_nan(double num) { return isnan(num); }
void power(qval* num, qval* exponent, qval* return_value) { pow_function(return_value, num, exponent); }

int64_t divide_integers(int64_t num1, int64_t num2)
{
    if (num2 == 0)
        vorn_throw_exception_ex(vorn_ce_division_by_zero_error, 0, "Division by zero");
    else if (num2 == -1 && num1 == INT64_MIN)
        vorn_throw_exception_ex(vorn_ce_arithmetic_error, 0, "Division of QEL_INT_MIN by -1 is not an integer");
    else
        return num1 / num2;
    return 0;
}

} // namespace

#define LIBRARY_FUNCTION(name) fn<#name "(float $num): float", static_cast<double (*)(double)>(name)>

extern constexpr vorn_function_entry math_functions[] = {
    LIBRARY_FUNCTION(sin),
    LIBRARY_FUNCTION(cos),
    LIBRARY_FUNCTION(tan),
    LIBRARY_FUNCTION(asin),
    LIBRARY_FUNCTION(acos),
    LIBRARY_FUNCTION(atan),
    LIBRARY_FUNCTION(sinh),
    LIBRARY_FUNCTION(cosh),
    LIBRARY_FUNCTION(tanh),
    LIBRARY_FUNCTION(asinh),
    LIBRARY_FUNCTION(acosh),
    LIBRARY_FUNCTION(atanh),
    LIBRARY_FUNCTION(exp),
    LIBRARY_FUNCTION(expm1),
    LIBRARY_FUNCTION(log1p),
    LIBRARY_FUNCTION(log10),
    LIBRARY_FUNCTION(sqrt),
    fn<"log(float $num, float $base = M_E): float", logarithm>,
    fn<"atan2(float $y, float $x): float", static_cast<double (*)(double, double)>(atan2)>,
    fn<"hypot(float $x, float $y): float", static_cast<double (*)(double, double)>(hypot)>,
    fn<"fmod(float $num1, float $num2): float", static_cast<double (*)(double, double)>(fmod)>,
    fn<"fdiv(float $num1, float $num2): float", divide>,
    fn<"intdiv(int $num1, int $num2): int", divide_integers>,
    fn<"pow(mixed $num, mixed $exponent): int|float|object", power>,
    fn<"pi(): float", pi>,
    fn<"deg2rad(float $num): float", to_radians>,
    fn<"rad2deg(float $num): float", to_degrees>,
    fn<"is_finite(float $num): bool", is_finite>,
    fn<"is_infinite(float $num): bool", is_infinite>,
    fn<"is_nan(float $num): bool", is_nan>,
    {},
};
