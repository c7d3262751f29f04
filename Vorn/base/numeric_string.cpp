/* The one recogniser of numeric strings, and setting values with size suffixes.

   Array keys follow a stricter rule of their own: only the plain decimal form of an integer counts (hash.cpp). */
#include <stdlib.h>
#include <string.h>

#include "Vorn/base/characters.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/decimal.h"

namespace {

/// vorn_strtod for bytes that may go on with more digits behind `end`.
double bounded_strtod(const char* text, const char* end, const char** number_end)
{
    double number = vorn_strtod(text, number_end);
    if (VORN_LIKELY(*number_end <= end)) return number;
    size_t length = static_cast<size_t>(end - text);
    char* copy = _estrndup(text, length);
    const char* copy_end;
    number = vorn_strtod(copy, &copy_end);
    *number_end = text + (copy_end - copy);
    _efree(copy);
    return number;
}
} // namespace

uint8_t _is_numeric_string_ex(
    const char* text, size_t length, int64_t* integer, double* number, bool allow_errors, int* overflow, bool* trailing_data)
{
    if (overflow) *overflow = 0;
    if (trailing_data) *trailing_data = false;
    const char* end = text + length;
    while (text < end && ascii::is_space(*text)) text++;
    const char* scan = text;
    bool negative = scan < end && *scan == '-';
    if (scan < end && (negative || *scan == '+')) scan++;

    // The byte behind the text may be looked at: every string ends with a NUL that does not count.
    auto at = [&](const char* place) { return place < end ? *place : '\0'; };
    bool is_double = false;
    uint64_t value = 0;
    if (ascii::is_digit(at(scan))) {
        while (at(scan) == '0') scan++;
        const char* first = scan;
        while (scan < end && ascii::is_digit(*scan) && scan - first < 20) value = value * 10 + static_cast<uint64_t>(*scan++ - '0');
        ptrdiff_t digits = scan - first;
        char next = at(scan);
        bool too_large = digits >= 20 || (digits == 19 && value >= (1ull << 63) + negative);
        is_double = next == '.'
            || ((next | 0x20) == 'e'
                && (ascii::is_digit(at(scan + 1)) || ((at(scan + 1) == '+' || at(scan + 1) == '-') && ascii::is_digit(at(scan + 2)))));
        if (too_large && (!is_double || digits >= 20)) {
            if (overflow) *overflow = negative ? -1 : 1;
            is_double = true;
        }
    } else if (at(scan) == '.' && ascii::is_digit(at(scan + 1))) {
        is_double = true;
    } else {
        return 0;
    }

    double double_value = is_double ? bounded_strtod(text, end, &scan) : 0;
    while (scan < end && ascii::is_space(*scan)) scan++;
    if (scan != end) {
        if (!allow_errors) return 0;
        if (trailing_data) *trailing_data = true;
    }
    if (is_double) {
        if (number) *number = double_value;
        return QVAL_TYPE_DOUBLE;
    }
    if (integer) *integer = static_cast<int64_t>(negative ? 0 - value : value);
    return QVAL_TYPE_LONG;
}

uint8_t is_numeric_str_function(const vorn_string* string, int64_t* integer, double* number)
{
    return vorn_numeric_string(string->val, string->len, integer, number, false, nullptr);
}

// --- Setting values

namespace {

int size_shift(const char* text, size_t length)
{
    switch (length ? text[length - 1] | 0x20 : 0) {
    case 'g': return 30;
    case 'm': return 20;
    case 'k': return 10;
    default: return 0;
    }
}
} // namespace

int64_t vorn_atol(const char* text, size_t length)
{
    if (!length) length = strlen(text);
    return length ? static_cast<int64_t>(static_cast<uint64_t>(strtoll(text, nullptr, 0)) << size_shift(text, length)) : 0;
}
int vorn_atoi(const char* text, size_t length) { return static_cast<int>(vorn_atol(text, length)); }
