/* sprintf and its kin.

   A specification is %, then N$ (which argument), flags, width, .precision, l, and the letter of the conversion. Reading goes on behind a missing
   argument, to know how many are needed in all. */
#include <locale.h>
#include <math.h>

#include "Vorn/api/function.h"
#include "Vorn/api/resources.h"
#include "Vorn/base/characters.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/smart_str.h"
#include "Vorn/objects/exceptions.h"
#include "ext/standard/arrays/elements.h"
#include "ext/standard/strings/characters.h"
#include "main/errors.h"
#include "main/format.h"
#include "main/output.h"
#include "main/streams/stream.h"

namespace {

constexpr int64_t int_max = INT32_MAX;
constexpr int most_digits = 53; // as many as a double can have behind its point

/// The values, in the call frame or in an array. References are followed when a value is used: script code can change them until then.
struct value_list {
    qval* cells;
    qval** places; // null: the cells themselves
    uint32_t count;
    qval* operator[](uint32_t i) const { return qval_deref(places ? places[i] : cells + i); }
};

struct specification {
    bool left = false, always_sign = false, has_precision = false;
    char padding = ' ';
    size_t width = 0;
    int precision = 0;
};

struct formatter {
    const char *at, *end;
    value_list values;
    smart_str result = {};
    uint32_t next = 0; // the argument of the next specification without a number
    int64_t missing = -1; // the last argument that was asked for in vain

    bool run();
    bool convert(const specification& spec, qval* value);

private:
    bool read_number(int64_t most, int64_t* number);
    bool read_argument_number(int64_t* index);
    qval* take(int64_t index);
    bool read_size(const char* what, int64_t least, int64_t* size, bool* given);
    bool read_specification(specification* spec, int64_t* index);
    void append(const specification& spec, std::string_view text, bool has_sign = false);
    void append_int(specification spec, qval* value, bool is_unsigned);
    void append_bits(const specification& spec, qval* value, int bits, const char* digits);
    void append_double(const specification& spec, double number, char conversion);
};

using ascii::is_digit;

/// Digits at the cursor; false when they say more than allowed.
bool formatter::read_number(int64_t most, int64_t* number)
{
    *number = 0;
    for (; at < end && is_digit(*at); at++) *number = std::min(*number * 10 + (*at - '0'), int_max);
    return *number <= most;
}

/// "N$" sets the index. False after throwing.
bool formatter::read_argument_number(int64_t* index)
{
    const char* start = at;
    int64_t number;
    const bool fits = read_number(int_max - 1, &number);
    if (at == start || at >= end || *at != '$') {
        at = start;
        return true;
    }
    at++;
    if (!fits || !number) {
        vorn_value_error("Argument number specifier must be greater than zero and less than %d", INT32_MAX);
        return false;
    }
    *index = number - 1;
    return true;
}

/// The argument, the next one for an index of -1. Null when it is missing.
qval* formatter::take(int64_t index)
{
    if (index < 0) index = next++;
    if (index < values.count) return values[uint32_t(index)];
    missing = std::max(missing, index);
    return nullptr;
}

/// A width or precision, as digits or as "*" for an argument. False after throwing or when the argument is missing.
bool formatter::read_size(const char* what, int64_t least, int64_t* size, bool* given)
{
    if (at < end && *at == '*') {
        at++;
        int64_t index = -1;
        if (!read_argument_number(&index)) return false;
        const qval* value = take(index);
        if (!value) return false;
        if (value->type != QVAL_TYPE_LONG)
            vorn_value_error("%s must be an integer", what);
        else if (value->lval < least || value->lval > int_max) {
            if (least < 0)
                vorn_value_error("%s must be between -1 and %d", what, INT32_MAX);
            else
                vorn_value_error("%s must be greater than zero and less than %d", what, INT32_MAX);
        }
        *size = value->lval;
        *given = true;
    } else if (at < end && is_digit(*at)) {
        if (!read_number(int_max - 1, size)) vorn_value_error("%s must be greater than zero and less than %d", what, INT32_MAX);
        *given = true;
    }
    return !executor_globals.exception;
}

/// All that stands before the conversion's letter. False after throwing or when an argument is missing.
bool formatter::read_specification(specification* spec, int64_t* index)
{
    if (!read_argument_number(index)) return false;
    for (; at < end; at++) {
        if (*at == ' ' || *at == '0')
            spec->padding = *at;
        else if (*at == '-')
            spec->left = true;
        else if (*at == '+')
            spec->always_sign = true;
        else if (*at != '\'')
            break;
        else if (++at < end)
            spec->padding = *at;
        else {
            vorn_value_error("Missing padding character");
            return false;
        }
    }
    int64_t size = 0;
    bool has_width = false;
    if (!read_size("Width", 0, &size, &has_width)) return false;
    spec->width = size_t(size);
    if (at < end && *at == '.') {
        at++;
        size = 0;
        if (!read_size("Precision", -1, &size, &spec->has_precision)) return false;
        spec->precision = int(size);
    }
    return true;
}

/// `has_sign`: the text begins with one, which stands before zeros.
void formatter::append(const specification& spec, std::string_view text, bool has_sign)
{
    const size_t size = std::max(spec.width, text.size()), padding = size - text.size();
    if (size > size_t(int_max - 1) - std::min(smart_str_length(&result), size_t(int_max - 1))) {
        smart_str_free(&result);
        vorn_error_noreturn(E_ERROR, "Field width %zd is too long", size);
    }
    char* to = smart_str_extend(&result, size);
    if (spec.left) {
        memset(mempcpy(to, text.data(), text.size()), spec.padding, padding);
        return;
    }
    if (has_sign && spec.padding == '0') {
        *to++ = text[0];
        text.remove_prefix(1);
    }
    memset(to, spec.padding, padding);
    memcpy(to + padding, text.data(), text.size());
}

void formatter::append_int(specification spec, qval* value, bool is_unsigned)
{
    const int64_t number = qval_get_long(value);
    if (executor_globals.exception) return;
    char digits[24];
    char* last = digits + sizeof digits - 1;
    char* first = is_unsigned ? vorn_print_ulong_to_buf(last, uint64_t(number)) : vorn_print_long_to_buf(last, number);
    if (!is_unsigned && number >= 0 && spec.always_sign) *--first = '+';
    // Zeros behind a whole number would change it.
    if (spec.left && spec.padding == '0') spec.padding = ' ';
    append(spec, { first, size_t(last - first) }, !is_unsigned && (number < 0 || spec.always_sign));
}

void formatter::append_bits(const specification& spec, qval* value, int bits, const char* digits)
{
    auto number = uint64_t(qval_get_long(value));
    if (executor_globals.exception) return;
    char text[64];
    char *last = text + sizeof text, *first = last;
    do {
        *--first = digits[number & ((1u << bits) - 1)];
        number >>= bits;
    } while (number);
    append(spec, { first, size_t(last - first) });
}

void formatter::append_double(const specification& spec, double number, char conversion)
{
    int precision = spec.has_precision ? spec.precision : 6;
    if (precision > most_digits) {
        qel_error_docref(nullptr, E_NOTICE, "Requested precision of %d digits was truncated to QEL maximum of %d digits", precision, most_digits);
        precision = most_digits;
    }
    if (executor_globals.exception) return;
    if (isnan(number)) return smart_str_appends(&result, "NaN");
    if (isinf(number)) return smart_str_appends(&result, number < 0 ? "-INF" : spec.always_sign ? "+INF" : "INF");

    const char letter = conversion | 0x20;
    const bool is_of_locale = conversion == 'f' || letter == 'g';
    const char point = is_of_locale ? localeconv()->decimal_point[0] : '.';
    char buffer[500]; // the first byte is for a sign
    char* text = buffer + 1;
    size_t length;
    bool negative;
    if (letter == 'e' || letter == 'f')
        text = qel_conv_fp(letter == 'f' ? 'F' : conversion, number, false, precision, point, &negative, text, &length);
    else {
        qel_gcvt(number, precision ? precision : 1, point, conversion < 'a' ? 'E' : 'e', text);
        negative = *text == '-';
        text += negative;
        length = strlen(text);
    }
    const bool has_sign = negative || spec.always_sign;
    if (has_sign) {
        *--text = negative ? '-' : '+';
        length++;
    }
    append(spec, { text, length }, has_sign);
}

/// The conversion whose letter is at the cursor. False after throwing.
bool formatter::convert(const specification& spec, qval* value)
{
    const char conversion = at < end ? *at : 0;
    if (spec.precision == -1 && (!conversion || !strchr("gGhH", conversion))) {
        vorn_value_error("Precision -1 is only supported for %%g, %%G, %%h and %%H");
        return false;
    }
    switch (conversion) {
    case 's': {
        vorn_string* string = qval_get_string(value);
        if (!executor_globals.exception)
            append(spec, { string->val, spec.has_precision ? std::min(string->len, size_t(spec.precision)) : string->len });
        vorn_string_release(string);
        break;
    }
    case 'd': append_int(spec, value, false); break;
    case 'u': append_int(spec, value, true); break;
    case 'c': smart_str_appendc(&result, char(qval_get_long(value))); break;
    case 'o': append_bits(spec, value, 3, ascii::lower_hex_digits); break;
    case 'x': append_bits(spec, value, 4, ascii::lower_hex_digits); break;
    case 'X': append_bits(spec, value, 4, ascii::upper_hex_digits); break;
    case 'b': append_bits(spec, value, 1, ascii::lower_hex_digits); break;
    case 'e':
    case 'E':
    case 'f':
    case 'F':
    case 'g':
    case 'G':
    case 'h':
    case 'H': append_double(spec, qval_get_double(value), conversion); break;
    case '%': smart_str_appendc(&result, '%'); break;
    default:
        if (at >= end)
            vorn_value_error("Missing format specifier at end of string");
        else
            vorn_value_error("Unknown format specifier \"%c\"", conversion);
        return false;
    }
    at++;
    return !executor_globals.exception;
}

/// False with an exception pending.
bool formatter::run()
{
    while (at < end) {
        const char* percent = static_cast<const char*>(memchr(at, '%', size_t(end - at)));
        if (!percent) percent = end;
        smart_str_appendl(&result, at, size_t(percent - at));
        if (percent == end) break;
        at = percent + 1;
        if (at < end && *at == '%') {
            smart_str_appendc(&result, '%');
            at++;
            continue;
        }
        specification spec;
        int64_t index = -1;
        const bool is_plain = at < end && characters::is(*at, characters::letter);
        if (is_plain || read_specification(&spec, &index)) {
            if (at < end && *at == 'l') at++;
            qval* value = take(index);
            if (value && !convert(spec, value)) return false;
        }
        if (executor_globals.exception) return false;
    }
    return true;
}

/// The text, null with an exception pending. `leading`: how many arguments the function has before the values, -1 when they are an array.
vorn_string* format(std::string_view format, value_list values, int leading)
{
    formatter text = { format.data(), format.data() + format.size(), values };
    const bool done = text.run();
    if (done && text.missing < 0) return smart_str_extract(&text.result);
    smart_str_free(&text.result);
    if (done && leading < 0)
        vorn_value_error("The arguments array must contain %d items, %d given", int(text.missing + 1), int(values.count));
    else if (done)
        vorn_argument_count_error("%d arguments are required, %d given", int(text.missing + leading + 1), int(values.count + uint32_t(leading)));
    return nullptr;
}

vorn_string* format_array(std::string_view text, vorn_array* argument)
{
    const still_array array(argument);
    auto** places = static_cast<qval**>(_safe_emalloc(vorn_array_count(array), sizeof(qval*), 0));
    uint32_t count = 0;
    for (auto [h, key, value] : followed_elements(array)) places[count++] = value;
    vorn_string* result = format(text, { nullptr, places, count }, -1);
    _efree(places);
    return result;
}

int64_t print(vorn_string* text)
{
    if (!text) return 0;
    const size_t written = qel_output_write(text->val, text->len);
    vorn_string_release(text);
    return int64_t(written);
}

vorn_string* sprintf_of_script(std::string_view text, std::span<qval> values)
{
    return format(text, { values.data(), nullptr, uint32_t(values.size()) }, 1);
}
int64_t printf_of_script(std::string_view text, std::span<qval> values) { return print(sprintf_of_script(text, values)); }
int64_t vprintf_of_script(std::string_view text, vorn_array* values) { return print(format_array(text, values)); }

/// Null after throwing.
qel_stream* open_stream(vorn_resource* resource)
{
    return static_cast<qel_stream*>(vorn_fetch_resource2(resource, "stream", qel_file_le_stream(), qel_file_le_pstream()));
}

/// How much the stream has taken. It is fetched again: script code that made the text can have closed it.
int64_t print_to(vorn_resource* resource, vorn_string* text)
{
    qel_stream* stream = text ? open_stream(resource) : nullptr;
    const ssize_t written = stream ? _qel_stream_write(stream, text->val, text->len) : 0;
    if (text) vorn_string_release(text);
    return written > 0 ? written : 0;
}

int64_t fprintf_of_script(vorn_resource* resource, std::string_view text, std::span<qval> values)
{
    return open_stream(resource) ? print_to(resource, format(text, { values.data(), nullptr, uint32_t(values.size()) }, 2)) : 0;
}
int64_t vfprintf_of_script(vorn_resource* resource, std::string_view text, vorn_array* values)
{
    return open_stream(resource) ? print_to(resource, format_array(text, values)) : 0;
}

} // namespace

extern constexpr vorn_function_entry format_functions[] = {
    fn<"sprintf(string $format, mixed ...$values): string", sprintf_of_script>,
    fn<"vsprintf(string $format, array $values): string", format_array>,
    fn<"printf(string $format, mixed ...$values): int", printf_of_script>,
    fn<"vprintf(string $format, array $values): int", vprintf_of_script>,
    fn<"fprintf($stream, string $format, mixed ...$values): int", fprintf_of_script>,
    fn<"vfprintf($stream, string $format, array $values): int", vfprintf_of_script>,
    {},
};
