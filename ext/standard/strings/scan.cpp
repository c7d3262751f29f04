/* sscanf() and fscanf(): values read out of text by a format.

   A format is checked as a whole before anything is read, with the reader of conversions that scanning uses, too. */
#include "ext/standard/strings/scan.h"

#include <ctype.h>
#include <stdlib.h>
#include <string.h>

#include "Vorn/api/builders.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/decimal.h"
#include "Vorn/base/errors.h"
#include "ext/standard/files/files.h"
#include "ext/standard/strings/strings.h"

namespace {

// Reads values out of text as a format directs and hands them back in a new array or through
// references. qel_sscanf_internal first has format_check walk the format, which throws for a
// malformed one and otherwise yields the number of values; scanner then walks format and input
// side by side. It relies on the check for indexes in range and for closed sets, so the two have
// to agree on the number of variables. Numbers are gathered in a number_text buffer and converted
// from there.
enum { scan_complete = 0, scan_nothing_read = -1, scan_bad_format = -2 };
// The first bounds n in "%n$" when values go to an array, where no variable count limits it.
constexpr int most_numbered_values = 255, most_number_bytes = 63;

/// What stands behind a "%".
struct conversion {
    bool is_assigned = true;
    bool is_numbered = false;
    int64_t number = 0; // of "%n$"
    size_t width = 0; // 0: none given
    char kind = 0;

    /// The text behind it. A "[" set is still to be read.
    const char* read(const char* at)
    {
        char* end;
        if (*at == '*') {
            is_assigned = false;
            at++;
        } else if (isdigit(static_cast<unsigned char>(*at))) {
            // The digits may be an argument number or a width. "%3$5d" gives number 3, then width
            // 5; in "%5d" no "$" follows, so the position stays and the digits are read again as
            // the width.
            const unsigned long long value = strtoull(at, &end, 10);
            if (*end == '$') {
                is_numbered = true;
                number = value > INT32_MAX ? INT32_MAX : int64_t(value);
                at = end + 1;
            }
        }
        if (isdigit(static_cast<unsigned char>(*at))) {
            width = strtoull(at, &end, 10);
            at = end;
        }
        // One size letter is passed over without effect. In "%lld" the second "l" becomes the
        // kind, which format_check refuses.
        if (*at == 'h' || *at == 'l' || *at == 'L') at++;
        kind = *at;
        // At the end of the format the position stays on the terminator, so the caller does not
        // look past the string.
        return kind ? at + 1 : at;
    }
};

/// Behind the "[": the set's first character that can close it.
const char* set_start(const char* at, bool* excludes)
{
    *excludes = *at == '^';
    return at + *excludes;
}

/// The "]" that closes a set; null: nothing does.
const char* set_end(const char* start) { return *start ? strchr(start + 1, ']') : nullptr; }

/// The members of a set and the text behind it.
const char* read_set(const char* at, byte_set* set)
{
    bool excludes;
    // The search for the closing "]" starts behind the first member, so "[]a]" holds "]" and "a".
    // The end is not null here, because format_check refuses an unclosed set.
    const char *start = set_start(at, &excludes), *end = set_end(start);
    for (at = start; at < end; at++) {
        unsigned char low = static_cast<unsigned char>(*at), high = low;
        // A "-" makes a range when another member follows it: "[a-c]" adds a, b and c, while
        // "[a-]" adds "a" and "-".
        if (at + 2 < end && at[1] == '-') {
            high = static_cast<unsigned char>(at[2]);
            at += 2;
        }
        if (low > high) std::swap(low, high);
        // The counter is an int because an unsigned char would wrap at 255 and a range ending
        // there would not stop.
        for (int byte = low; byte <= high; byte++) set->has[byte] = true;
    }
    if (excludes)
        for (bool& member : set->has) member = !member;
    return end + 1;
}

// --- Checking a format

/// How often each value is assigned.
class format_check {
public:
    // A variable_count of 0 means that values go to an array. Numbered values stay below
    // variable_count or 255; sequential ones without variables stay below the length of the
    // format, as each takes at least two characters of it.
    format_check(const char* format, int variable_count)
        : format(format)
        , variable_count(variable_count)
        , uses(static_cast<uint8_t*>(_ecalloc(1, strlen(format) + size_t(variable_count) + most_numbered_values + 1)))
    {
    }
    ~format_check() { _efree(uses); }

    bool run(int* expected)
    {
        for (const char* at = format; (at = strchr(at, '%'));) {
            if (*++at == '%') {
                at++;
                continue;
            }
            conversion next;
            at = next.read(at);
            if (!check(next)) return false;
            if (next.kind != '[') continue;
            bool excludes;
            // The set is skipped so that a "%" among its members is not taken for a conversion.
            at = set_end(set_start(at, &excludes));
            if (!at++) return refuse("Unmatched [ in format string");
        }
        const int count = variable_count ? variable_count : int(numbered ? greatest : sequential);
        if (expected) *expected = count;
        for (int value = 0; value < count; value++) {
            if (uses[value] > 1) return refuse("Variable is assigned by multiple \"%n$\" conversion specifiers");
            // Gaps are allowed when numbered values go to an array: "%3$d" alone gives three
            // values, of which the first two stay null.
            if (!uses[value] && (variable_count || !numbered)) return refuse("Variable is not assigned by any conversion specifiers");
        }
        return true;
    }

private:
    const char* format;
    const int variable_count;
    uint8_t* uses;
    bool numbered = false;
    int64_t sequential = 0, greatest = 0;

    static bool refuse(const char* message)
    {
        vorn_value_error("%s", message);
        return false;
    }

    bool check(const conversion& next)
    {
        int64_t value = sequential;
        if (next.is_assigned) {
            // sequential counts assigned conversions without a number, so a skipped "%*d" may
            // stand beside "%1$d".
            if (next.is_numbered ? sequential > 0 : numbered) return refuse("cannot mix \"%\" and \"%n$\" conversion specifiers");
            if (next.is_numbered) {
                numbered = true;
                value = next.number - 1;
                if (value < 0 || value >= (variable_count ? variable_count : most_numbered_values))
                    return refuse("\"%n$\" argument index out of range");
                if (next.number > greatest) greatest = next.number;
            } else if (variable_count && value >= variable_count) {
                return refuse("Different numbers of variable names and field specifiers");
            }
        }
        // Without the test for 0, strchr would find the list's own terminator and accept a format
        // that ends in "%".
        if (!next.kind || !strchr("ncdDioxXufeEgs[", next.kind)) {
            vorn_value_error("Bad scan conversion character \"%c\"", next.kind);
            return false;
        }
        if (next.is_assigned) {
            // Two is enough to report a repeat. A byte that counted on would be back at 0 after
            // 256 uses.
            if (uses[value] < 2) uses[value]++;
            if (!next.is_numbered) sequential++;
        }
        return true;
    }
};

// --- Reading

/// Up to 63 bytes of a number, as far as they fit together.
struct number_text {
    char bytes[most_number_bytes + 1];
    size_t length = 0;
    bool has_digits = false;

    static size_t limit(size_t width) { return width && width < most_number_bytes ? width : most_number_bytes; }

    /// The base, which the digits may settle ("0x", "0").
    int read_integer(const char* input, int base, size_t width)
    {
        bool after_leading_zero = false;
        for (const size_t most = limit(width); length < most; length++) {
            const char byte = input[length];
            if ((byte == '+' || byte == '-') && !length) {
                bytes[length] = byte;
                continue;
            }
            // With base 0 the leading zero has already turned the base into 8, so 8 is let through
            // here and becomes 16. If the base was 8 from the start, after_leading_zero stays
            // false and "0x1" stops at the "x".
            if ((byte == 'x' || byte == 'X') && after_leading_zero && (base == 16 || base == 8)) {
                base = 16;
                after_leading_zero = false;
                bytes[length] = byte;
                continue;
            }
            const int digit = vorn_hex_digit(byte);
            if (digit < 0 || (digit >= 8 && base == 8) || (digit >= 10 && base != 16)) break;
            // This has to come before the next line, which replaces base 0 and would hide that the
            // text may still choose.
            after_leading_zero = !has_digits && digit == 0 && (base == 0 || base == 16);
            // A first digit of 0 means octal, so "019" is read as 01 and the "9" stays in the
            // input. Another first digit means decimal.
            if (!base) base = digit ? 10 : 8;
            has_digits = true;
            bytes[length] = byte;
        }
        // When no hex digit follows "0x", the value is 0 and the "x" stays in the input.
        if (length && (bytes[length - 1] | 0x20) == 'x') length--;
        bytes[length] = 0;
        return base;
    }

    void read_float(const char* input, size_t width)
    {
        bool has_point = false;
        size_t exponent = 0, exponent_digits = 0; // where the letter stands; 0: none
        for (const size_t most = limit(width); length < most; length++) {
            const char byte = input[length];
            if (byte >= '0' && byte <= '9') {
                has_digits = true;
                if (exponent) exponent_digits++;
            } else if (byte == '+' || byte == '-') {
                // A sign fits at the start or right behind the exponent letter: "1-2" stops after
                // "1".
                if (length && !(exponent && length == exponent + 1)) break;
            } else if (byte == '.') {
                if (has_point || exponent) break;
                has_point = true;
            } else if ((byte == 'e' || byte == 'E') && has_digits && !exponent) {
                // Digits have to come first, so the letter stands at 1 or later and 0 is free to
                // mean none.
                exponent = length;
            } else {
                break;
            }
            bytes[length] = byte;
        }
        // An exponent without digits is given back: of "1e+" just the "1" is taken.
        if (exponent && !exponent_digits) length = exponent;
        bytes[length] = 0;
    }
};

class scanner {
public:
    scanner(const char* input, std::span<qval> variables, int expected)
        : input(input)
        , start(input)
        , variables(variables)
    {
        if (!variables.empty()) return;
        // Each expected place starts as null, so the array has its full length however early the
        // scan ends.
        qval_set_new_array(&values, uint32_t(expected));
        for (int value = 0; value < expected; value++) add_next_index_null(&values);
    }

    int run(const char* format, qval* return_value)
    {
        outcome end = going_on;
        while (*format && end == going_on) end = step(&format);
        // A mismatch is not "nothing": for "%d", the text "abc" gives 0 or an array holding null.
        // Empty text gives -1 with variables; without them the array is dropped and return_value
        // is not written.
        const bool nothing = end == exhausted && !count;
        if (!variables.empty())
            qval_set_int(return_value, nothing ? -1 : count);
        else if (nothing)
            qval_release(&values);
        else
            qval_copy_value(return_value, &values);
        return nothing ? scan_nothing_read : scan_complete;
    }

private:
    enum outcome { going_on, mismatch, exhausted };

    const char *input, *const start;
    std::span<qval> variables;
    qval values; // the array, when there are no variables
    // count is the number of completed conversions, including those skipped with "*"; next_value
    // is the index for the next assigned value.
    int64_t count = 0, next_value = 0;

    void skip_blanks()
    {
        while (isspace(static_cast<unsigned char>(*input))) input++;
    }
    outcome ended() const { return *input ? mismatch : exhausted; }

    outcome step(const char** format)
    {
        const char* at = *format;
        if (isspace(static_cast<unsigned char>(*at))) {
            // A blank in the format matches any run of blanks, even an empty one, so this cannot
            // fail.
            skip_blanks();
            *format = at + 1;
            return going_on;
        }
        if (*at == '%' && at[1] != '%') return convert(at + 1, format);
        if (*at == '%') at++;
        // After "%%" the second sign is compared like an ordinary character.
        if (*input != *at) return ended();
        input++;
        *format = at + 1;
        return going_on;
    }

    outcome convert(const char* at, const char** format)
    {
        conversion next;
        *format = next.read(at);
        if (next.is_numbered) next_value = next.number - 1;
        outcome result = going_on;
        if (next.kind == 'n') {
            // The value is the number of bytes read so far. No input is needed for it, so this
            // works at the end of the text, too.
            store(next, input - start);
        } else {
            if (!*input) return exhausted;
            if (next.kind != 'c' && next.kind != '[') skip_blanks();
            if (!*input) return exhausted;
            result = read(next, format);
        }
        if (result == going_on) count++;
        // Assigning to a reference can run script code that throws; the scan then ends before
        // another value is assigned.
        return executor_globals.exception ? mismatch : result;
    }

    outcome read(const conversion& next, const char** format)
    {
        switch (next.kind) {
        case 's':
        case 'c': return read_word(next, next.kind == 'c' && !next.width ? 1 : next.width);
        case '[': return read_members(next, format);
        case 'f':
        case 'e':
        case 'E':
        case 'g': return read_float(next);
        default: return read_integer(next);
        }
    }

    outcome read_word(const conversion& next, size_t width)
    {
        const char* word = input;
        while (*input && !isspace(static_cast<unsigned char>(*input)) && (!width || size_t(input - word) < width)) input++;
        store(next, std::string_view(word, size_t(input - word)));
        return going_on;
    }

    outcome read_members(const conversion& next, const char** format)
    {
        // The format position stands right behind the "[" and has to move past the "]", or step
        // would go on inside the set.
        byte_set set;
        *format = read_set(*format, &set);
        // A set such as "[^a]" has the byte 0 as a member, so the loop needs its own test for the
        // end of the input.
        const char* word = input;
        while (*input && set[*input] && (!next.width || size_t(input - word) < next.width)) input++;
        if (input == word) return mismatch;
        store(next, std::string_view(word, size_t(input - word)));
        return going_on;
    }

    outcome read_integer(const conversion& next)
    {
        const char kind = next.kind;
        number_text text;
        const int base = text.read_integer(input, kind == 'o' ? 8 : kind == 'i' ? 0 : (kind | 0x20) == 'x' ? 16 : 10, next.width);
        // The input moves on before digits are tested for, so a lone "-" at the end of the text
        // counts as exhausted, not as a mismatch.
        input += text.length;
        if (!text.has_digits) return ended();
        if (kind != 'u') {
            // strtoll stops at the limits of int64_t for numbers beyond them.
            store(next, int64_t(strtoll(text.bytes, nullptr, base)));
            return going_on;
        }
        // strtoull accepts a sign: "-1" becomes 18446744073709551615. That is above INT64_MAX, so
        // it is stored as a string of digits; the 20 digits and a terminator fit the buffer.
        const uint64_t value = strtoull(text.bytes, nullptr, base);
        char digits[24];
        if (value <= INT64_MAX)
            store(next, int64_t(value));
        else
            store(next, std::string_view(vorn_print_ulong_to_buf(digits + sizeof digits - 1, value)));
        return going_on;
    }

    outcome read_float(const conversion& next)
    {
        number_text text;
        text.read_float(input, next.width);
        input += text.length;
        if (!text.has_digits) return ended();
        store(next, vorn_strtod(text.bytes, nullptr));
        return going_on;
    }

    template <typename T> void store(const conversion& next, T value)
    {
        // A skipped conversion does not use up an index: in "%*d %d" the second number becomes
        // value 0.
        if (!next.is_assigned) return;
        const uint64_t index = uint64_t(next_value++);
        if (!variables.empty())
            reference{ variables[index].ref }.set(value);
        else if constexpr (std::is_same_v<T, std::string_view>)
            add_index_stringl(&values, index, value.data(), value.size());
        else if constexpr (std::is_same_v<T, double>)
            add_index_double(&values, index, value);
        else
            add_index_long(&values, index, value);
    }
};

// --- Script functions

void scan_string(vorn_string* string, vorn_string* format, std::span<qval> variables, qval* return_value)
{
    // Without variables the count is 0, and first variable 0 is then out of range, which selects
    // the array.
    qel_sscanf_internal(string->val, format->val, int(variables.size()), variables.data(), 0, return_value);
}

void scan_line(vorn_resource* handle, vorn_string* format, std::span<qval> variables, qval* return_value)
{
    qel_stream* stream = files::stream_of(handle, "File-Handle");
    if (!stream) return;
    vorn_string* line = qel_stream_get_line_string(stream, 0);
    if (!line) return qval_set_bool(return_value, false);
    // The scanner reads straight from the bytes of the line, so the line is released afterwards.
    scan_string(line, format, variables, return_value);
    vorn_string_release(line);
}

} // namespace

int ValidateFormat(const char* format, int variable_count, int* expected)
{
    return format_check(format, variable_count).run(expected) ? scan_complete : scan_bad_format;
}

int qel_sscanf_internal(const char* input, const char* format, int argument_count, qval* arguments, int first_variable, qval* return_value)
{
    const bool has_variables = first_variable >= 0 && first_variable < argument_count;
    const std::span<qval> variables
        = has_variables ? std::span(arguments + first_variable, size_t(argument_count - first_variable)) : std::span<qval>();
    int expected;
    if (ValidateFormat(format, int(variables.size()), &expected) != scan_complete) {
        // Without variables return_value is left as it was.
        if (has_variables) qval_set_int(return_value, -1);
        return scan_bad_format;
    }
    return scanner(input, variables, expected).run(format, return_value);
}

extern constexpr vorn_function_entry scan_functions[] = {
    fn<"sscanf(string $string, string $format, mixed &...$vars): array|int|null", scan_string>,
    fn<"fscanf($stream, string $format, mixed &...$vars): array|int|false|null", scan_line>,
    {},
};
