/* Doubles to digits and back, on the standard library's exact conversions.

   They know neither locale nor blanks; what the language accepts as a number is decided here before they see it. */
#include "Vorn/base/decimal.h"

#include <math.h>
#include <string.h>

#include <algorithm>
#include <charconv>

#include "Vorn/base/characters.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/executor_globals.h"

namespace {

/// No double has more significant digits than these; a fixed notation adds at most 309 before the point.
constexpr int most_digits = 767, most_decimals = 1100;
char digit_buffer[most_decimals + 320];

/// Reads "d.ddde+X": the digits without the point move to the front of the buffer, trailing zeros go. Returns the decimal-point position.
int take_scientific(char* buffer, char* end, char** last)
{
    char* exponent_letter = end;
    while (*--exponent_letter != 'e') { }
    int exponent = 0;
    std::from_chars(exponent_letter[1] == '+' ? exponent_letter + 2 : exponent_letter + 1, end, exponent);
    char* digits_end = exponent_letter;
    if (buffer[1] == '.') {
        memmove(buffer + 1, buffer + 2, static_cast<size_t>(exponent_letter - buffer - 2));
        digits_end--;
    }
    while (digits_end > buffer + 1 && digits_end[-1] == '0') digits_end--;
    *digits_end = 0;
    *last = digits_end;
    return exponent + 1;
}

int shortest(double value, char* buffer, char** last)
{
    return take_scientific(buffer, std::to_chars(buffer, buffer + 64, value, std::chars_format::scientific).ptr, last);
}
int significant(double value, int count, char* buffer, char** last)
{
    count = std::clamp(count, 1, most_digits);
    return take_scientific(buffer, std::to_chars(buffer, buffer + count + 16, value, std::chars_format::scientific, count - 1).ptr, last);
}

/// Rounds at `count` digits after the decimal point, before it when negative.
int fixed(double value, int count, char* buffer, char** last)
{
    int digits = shortest(value, buffer, last) + std::min(count, most_decimals);
    if (digits > 0) return significant(value, digits, buffer, last);
    // Only the rounding of the first digit can leave anything: above half of the last place, not at it (0 is even).
    int point = significant(value, most_digits, buffer, last);
    bool up = digits == 0 && (buffer[0] > '5' || (buffer[0] == '5' && buffer[1]));
    *last = buffer + up;
    if (up) buffer[0] = '1';
    **last = 0;
    return up ? point + 1 : -count;
}
} // namespace

char* vorn_dtoa(double value, int mode, int count, int* point, int* negative, char** end)
{
    char *buffer = digit_buffer, *last;
    *negative = signbit(value) != 0;
    value = fabs(value);
    if (!isfinite(value) || value == 0) {
        strcpy(buffer, isnan(value) ? "NaN" : value == 0 ? "0" : "Infinity");
        last = buffer + strlen(buffer);
        *point = value == 0 ? 1 : 9999;
    } else {
        if (mode < 0 || mode > 9) mode = 0;
        if (mode >= 6) mode -= 4;
        bool limited = mode > 1;
        if (mode == 4 || mode == 5) { // the shortest digits if they are short enough
            *point = shortest(value, buffer, &last);
            limited = last - buffer > (mode == 4 ? std::max(count, 1) : *point + count);
            mode -= 2;
        }
        if (!limited)
            *point = shortest(value, buffer, &last);
        else
            *point = mode == 2 ? significant(value, count, buffer, &last) : fixed(value, count, buffer, &last);
    }
    if (end) *end = last;
    return buffer;
}
void vorn_freedtoa(char*) { }
int vorn_startup_strtod() { return 1; }
int vorn_shutdown_strtod() { return 1; }

char* vorn_print_double(double value, int precision, char point, char exponent_letter, char* out)
{
    if (!isfinite(value)) return stpcpy(out, isnan(value) ? "NAN" : value > 0 ? "INF" : "-INF");
    if (signbit(value)) *out++ = '-';
    value = fabs(value);
    char digits[most_digits + 16], *last;
    if (value == 0) return stpcpy(out, "0");
    int position = precision < 0 ? shortest(value, digits, &last) : significant(value, precision, digits, &last);
    int count = static_cast<int>(last - digits);
    if (precision < 0) precision = 17;
    if (position < -3 || position > precision) {
        *out++ = digits[0];
        *out++ = point;
        if (count > 1)
            out = static_cast<char*>(mempcpy(out, digits + 1, static_cast<size_t>(count) - 1));
        else
            *out++ = '0';
        *out++ = exponent_letter;
        *out++ = position > 0 ? '+' : '-';
        out = std::to_chars(out, out + 4, abs(position - 1)).ptr;
    } else if (position <= 0) {
        *out++ = '0';
        *out++ = point;
        memset(out, '0', static_cast<size_t>(-position));
        out = static_cast<char*>(mempcpy(out - position, digits, static_cast<size_t>(count)));
    } else if (count <= position) {
        out = static_cast<char*>(mempcpy(out, digits, static_cast<size_t>(count)));
        memset(out, '0', static_cast<size_t>(position - count));
        out += position - count;
    } else {
        out = static_cast<char*>(mempcpy(out, digits, static_cast<size_t>(position)));
        *out++ = point;
        out = static_cast<char*>(mempcpy(out, digits + position, static_cast<size_t>(count - position)));
    }
    *out = 0;
    return out;
}

double vorn_strtod(const char* text, const char** end)
{
    const char *start = text, *ignored;
    if (!end) end = &ignored;
    *end = text;
    while (*start == ' ' || (*start >= '\t' && *start <= '\r')) start++;
    bool negative = *start == '-';
    if (negative || *start == '+') start++;

    const char* scan = start;
    while (*scan == '0') scan++;
    const char* first = scan; // the first digit that counts
    while (ascii::is_digit(*scan)) scan++;
    int64_t magnitude = scan - first; // digits before the point, or minus the zeros after it
    bool has_digits = scan != start;
    if (*scan == '.') {
        const char* fraction = ++scan;
        while (ascii::is_digit(*scan)) scan++;
        has_digits |= scan != fraction;
        if (magnitude == 0)
            while (*fraction == '0') {
                fraction++;
                magnitude--;
            }
    }
    if (!has_digits) return 0;
    if (*scan == 'e' || *scan == 'E') {
        const char* exponent = scan + 1;
        bool below = *exponent == '-';
        if (below || *exponent == '+') exponent++;
        if (ascii::is_digit(*exponent)) {
            int64_t value = 0;
            for (; ascii::is_digit(*exponent); exponent++) value = std::min<int64_t>(value * 10 + (*exponent - '0'), INT64_MAX / 100);
            magnitude += below ? -value : value;
            scan = exponent;
        }
    }
    *end = scan;
    double number = 0;
    if (std::from_chars(start, scan, number).ec == std::errc::result_out_of_range) number = magnitude > 0 ? HUGE_VAL : 0;
    return negative ? -number : number;
}

namespace {

/// The digits of a base that is a power of two, after an optional prefix "0" + letter.
double power_of_two_base(const char* text, const char** end, int base, char letter)
{
    const char* digit = text;
    if (letter && digit[0] == '0' && (digit[1] | 0x20) == letter) digit += 2;
    const char* first = digit;
    double value = 0;
    for (;; digit++) {
        int number = vorn_hex_digit(*digit);
        if (number < 0 || number >= base) break;
        value = value * base + number;
    }
    if (end) *end = digit != first ? digit : text;
    return value;
}
} // namespace

double vorn_hex_strtod(const char* text, const char** end) { return power_of_two_base(text, end, 16, 'x'); }
double vorn_bin_strtod(const char* text, const char** end) { return power_of_two_base(text, end, 2, 'b'); }
double vorn_oct_strtod(const char* text, const char** end)
{
    const char* digits_end = text;
    double value = *text ? power_of_two_base(text + 1, &digits_end, 8, 0) : 0;
    if (end) *end = *text && digits_end != text + 1 ? digits_end : text;
    return value;
}

void vorn_init_fpu() { }
void vorn_shutdown_fpu() { }
void vorn_ensure_fpu_mode() { }
