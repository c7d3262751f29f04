/* Filters that turn a string into an integer, a float or a boolean. */
#include <optional>

#include "Vorn/base/convert.h"
#include "Vorn/base/operators.h"
#include "ext/filter/filter.h"

namespace {

std::string_view filter_trim(std::string_view text)
{
    constexpr const char* blanks = " \t\n\v\r";
    const size_t start = text.find_first_not_of(blanks);
    return start == text.npos ? std::string_view() : text.substr(start, text.find_last_not_of(blanks) + 1 - start);
}

/// Up to 2^64 - 1. Higher values than the largest integer come out negative.
std::optional<int64_t> parse_unsigned(std::string_view digits, unsigned base)
{
    uint64_t number = 0;
    for (char character : digits) {
        const int digit = vorn_hex_digit(character);
        if (digit < 0 || unsigned(digit) >= base) return {};
        if (__builtin_mul_overflow(number, base, &number) || __builtin_add_overflow(number, digit, &number)) return {};
    }
    return int64_t(number);
}

std::optional<int64_t> filter_parse_int(std::string_view text)
{
    const bool negative = text[0] == '-';
    if (negative || text[0] == '+') text.remove_prefix(1);
    if (text == "0") return 0;
    if (text.empty() || text[0] == '0') return {};
    int64_t number = 0;
    for (char character : text) {
        if (character < '0' || character > '9') return {};
        const int digit = character - '0';
        if (__builtin_mul_overflow(number, 10, &number) || __builtin_add_overflow(number, negative ? -digit : digit, &number)) return {};
    }
    return number;
}

std::optional<int64_t> parse_any_int(std::string_view text, int64_t flags)
{
    if (text.empty()) return {};
    if (text[0] != '0') return filter_parse_int(text);
    if (flags & FILTER_FLAG_ALLOW_HEX && text.size() > 1 && (text[1] | 0x20) == 'x')
        return text.size() > 2 ? parse_unsigned(text.substr(2), 16) : std::nullopt;
    if (flags & FILTER_FLAG_ALLOW_OCTAL) return parse_unsigned(text.substr(1), 8);
    return text.size() == 1 ? std::optional<int64_t>(0) : std::nullopt;
}

/// A number as people write it, read into the form that the engine understands.
struct float_reader {
    const char *at, *end;
    char* target;
    const char decimal;
    const std::string_view thousands; // empty: none are allowed

    size_t copy_digits()
    {
        const char* start = at;
        while (at < end && *at >= '0' && *at <= '9') *target++ = *at++;
        return size_t(at - start);
    }
    void copy_sign()
    {
        if (at < end && (*at == '+' || *at == '-')) *target++ = *at++;
    }
    bool at_exponent() const { return at < end && (*at == 'e' || *at == 'E'); }

    /// The end of what was written, or null.
    char* read()
    {
        copy_sign();
        for (bool first = true;; first = false) {
            const size_t digits = copy_digits();
            const bool at_decimal = at < end && *at == decimal;
            if (at == end || at_decimal || at_exponent()) {
                if (!first && digits != 3) return nullptr;
                break;
            }
            if (thousands.find(*at) == thousands.npos || (first ? digits < 1 || digits > 3 : digits != 3)) return nullptr;
            at++;
        }
        if (at < end && *at == decimal) {
            at++;
            *target++ = '.';
            copy_digits();
        }
        if (at_exponent()) {
            *target++ = *at++;
            copy_sign();
            copy_digits();
        }
        return at == end ? target : nullptr;
    }
};

std::optional<double> to_double(std::string_view number)
{
    int64_t integer;
    double result;
    switch (_is_numeric_string_ex(number.data(), number.size(), &integer, &result, false, nullptr, nullptr)) {
    case QVAL_TYPE_LONG: return double(integer);
    case QVAL_TYPE_DOUBLE: break;
    default: return {};
    }
    const bool too_small = result == 0 && number.size() > 1 && number.find_first_of("123456789") != number.npos;
    return too_small || !isfinite(result) ? std::nullopt : std::optional(result);
}

} // namespace

void filter_int(qval* value, int64_t flags, qval* options)
{
    const std::optional<int64_t> number = parse_any_int(filter_trim(view(value->str)), flags);
    if (!number) return filter_fail(value, flags);
    qval* minimum = filter_option(options, "min_range");
    if (minimum && *number < qval_get_long(minimum)) return filter_fail(value, flags);
    qval* maximum = filter_option(options, "max_range");
    if (maximum && *number > qval_get_long(maximum)) return filter_fail(value, flags);
    qval result;
    qval_set_int(&result, *number);
    filter_replace(value, result);
}

void filter_boolean(qval* value, int64_t flags, qval*)
{
    static constexpr struct {
        std::string_view word;
        bool meaning;
    } words[] = { { "", false }, { "1", true }, { "0", false }, { "on", true }, { "no", false }, { "yes", true }, { "off", false }, { "true", true },
        { "false", false } };
    const std::string_view text = filter_trim(view(value->str));
    for (const auto& [word, meaning] : words)
        if (vorn_binary_strcasecmp(text.data(), text.size(), word.data(), word.size()) == 0) return filter_replace(value, meaning);
    filter_fail(value, flags);
}

void filter_float(qval* value, int64_t flags, qval* options)
{
    const std::string_view text = filter_trim(view(value->str));
    if (text.empty()) return filter_fail(value, flags);
    const std::string_view decimal = filter_text_option(options, "decimal", ".");
    if (decimal.size() != 1) return filter_option_error("\"decimal\" option must be one character long");
    const std::string_view thousands = filter_text_option(options, "thousand", "',.");
    if (thousands.empty()) return filter_option_error("\"thousand\" option cannot be empty");

    const string_ref copy(vorn_string_alloc(text.size(), false));
    float_reader reader = { text.data(), text.data() + text.size(), copy->val, decimal[0], flags & FILTER_FLAG_ALLOW_THOUSAND ? thousands : "" };
    std::optional<double> number;
    if (char* end = reader.read()) {
        *end = 0;
        number = to_double({ copy->val, size_t(end - copy->val) });
    }
    if (!number) return filter_fail(value, flags);
    qval* minimum = filter_option(options, "min_range");
    if (minimum && *number < qval_get_double(minimum)) return filter_fail(value, flags);
    qval* maximum = filter_option(options, "max_range");
    if (maximum && *number > qval_get_double(maximum)) return filter_fail(value, flags);
    qval result;
    qval_set_double(&result, *number);
    filter_replace(value, result);
}
