/* Numbers as text in bases from 2 to 36, and back. */
#include <math.h>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/function.h"
#include "Vorn/base/characters.h"
#include "Vorn/base/convert.h"
#include "ext/standard/math/math.h"
#include "ext/standard/strings/characters.h"
#include "main/errors.h"

namespace {

constexpr char digits[] = "0123456789abcdefghijklmnopqrstuvwxyz";

constexpr bool is_base(int64_t base) { return base >= 2 && base <= 36; }

/// The digit's value; 36 for what is none.
int digit_value(char character)
{
    if (ascii::is_digit(character)) return character - '0';
    return ascii::is_letter(character) ? (character | 0x20) - 'a' + 10 : 36;
}

template <int Base> void read_number(vorn_string* text, qval* return_value) { _qel_math_basetoqval(text, Base, return_value); }
template <int Base> vorn_string* write_number(int64_t number) { return _qel_math_longtobase(number, Base); }

vorn_string* base_convert(vorn_string* num, int64_t from_base, int64_t to_base)
{
    for (const auto& [number, base] : { std::pair(2, from_base), std::pair(3, to_base) }) {
        if (is_base(base)) continue;
        vorn_argument_value_error(uint32_t(number), "must be between 2 and 36 (inclusive)");
        return nullptr;
    }
    qval number;
    _qel_math_basetoqval(num, int(from_base), &number);
    return executor_globals.exception ? nullptr : _qel_math_qvaltobase(&number, int(to_base));
}

} // namespace

void _qel_math_basetoqval(vorn_string* text, int base, qval* number)
{
    const char *at = text->val, *end = at + text->len;
    while (at < end && characters::is(*at, characters::space)) at++;
    while (at < end && characters::is(end[-1], characters::space)) end--;
    const char prefix = base == 16 ? 'x' : base == 8 ? 'o' : base == 2 ? 'b' : 0;
    if (prefix && end - at >= 2 && at[0] == '0' && (at[1] | 0x20) == prefix) at += 2;

    int64_t exact = 0;
    double approximate = 0;
    bool fits = true, has_others = false;
    for (; at < end; at++) {
        const int digit = digit_value(*at);
        if (digit >= base) {
            has_others = true;
            continue;
        }
        if (int64_t next; fits && !__builtin_mul_overflow(exact, int64_t(base), &next) && !__builtin_add_overflow(next, int64_t(digit), &next)) {
            exact = next;
            continue;
        }
        if (fits) approximate = double(exact);
        fits = false;
        approximate = approximate * base + digit;
    }
    if (has_others) vorn_error(E_DEPRECATED, "Invalid characters passed for attempted conversion, these have been ignored");
    if (fits)
        qval_set_int(number, exact);
    else
        qval_set_double(number, approximate);
}

int64_t _qel_math_basetolong(qval* text, int base)
{
    if (text->type != QVAL_TYPE_STRING || !is_base(base)) return 0;
    int64_t number = 0;
    for (const char *at = text->str->val, *end = at + text->str->len; at < end;) {
        const int digit = digit_value(*at++);
        if (digit >= base) continue;
        if (__builtin_mul_overflow(number, int64_t(base), &number) || __builtin_add_overflow(number, int64_t(digit), &number)) {
            qel_error_docref(nullptr, E_WARNING, "Number %s is too big to fit in long", at);
            return INT64_MAX;
        }
    }
    return number;
}

vorn_string* _qel_math_longtobase(int64_t value, int base)
{
    if (!is_base(base)) return vorn_empty_string;
    char buffer[64], *const end = buffer + sizeof buffer, *first = end;
    auto rest = uint64_t(value);
    do *--first = digits[rest % unsigned(base)];
    while (rest /= unsigned(base));
    return vorn_string_init(first, size_t(end - first), false);
}

vorn_string* _qel_math_qvaltobase(qval* number, int base)
{
    if (number->type == QVAL_TYPE_LONG) return _qel_math_longtobase(number->lval, base);
    if (number->type != QVAL_TYPE_DOUBLE || !is_base(base)) return vorn_empty_string;
    double rest = fabs(floor(number->dval));
    if (!isfinite(rest)) {
        vorn_value_error("An infinite value cannot be converted to base %d", base);
        return nullptr;
    }
    char buffer[1024], *const end = buffer + sizeof buffer, *first = end; // the greatest double has 1024 binary digits
    do {
        *--first = digits[int(fmod(rest, base))];
        rest /= base;
    } while (rest >= 1);
    return vorn_string_init(first, size_t(end - first), false);
}

extern constexpr vorn_function_entry base_functions[] = {
    fn<"bindec(string $binary_string): int|float", read_number<2>>,
    fn<"octdec(string $octal_string): int|float", read_number<8>>,
    fn<"hexdec(string $hex_string): int|float", read_number<16>>,
    fn<"decbin(int $num): string", write_number<2>>,
    fn<"decoct(int $num): string", write_number<8>>,
    fn<"dechex(int $num): string", write_number<16>>,
    fn<"base_convert(string $num, int $from_base, int $to_base): string", base_convert>,
    {},
};
