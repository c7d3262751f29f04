/* The engine behind all formatted printing: one formatter over an appending sink.

   Every conversion ends as a sign, a body and zeros between them; only then come width and padding. Floats never go through the C
   library, whose output depends on the locale and whose digits are not always the shortest. */
#include "main/format.h"

#include <locale.h>
#include <math.h>

#include <algorithm>
#include <charconv>

#include "Vorn/base/characters.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/decimal.h"

namespace {

constexpr int most_precision = 500, most_decimals = 318;

struct sink {
    virtual void append(const char* bytes, size_t length) = 0;
    virtual void pad(char byte, size_t count) = 0;
};

/// Both growable builders.
template <class Builder, char* (*extend)(Builder*, size_t)> struct builder_sink final : sink {
    Builder* builder;
    explicit builder_sink(Builder* target)
        : builder(target)
    {
    }
    void append(const char* bytes, size_t length) override { memcpy(extend(builder, length), bytes, length); }
    void pad(char byte, size_t count) override { memset(extend(builder, count), byte, count); }
};

/// Keeps what fits, counts everything.
struct buffer_sink final : sink {
    char *place, *end;
    size_t total = 0;
    buffer_sink(char* buffer, size_t size)
        : place(buffer)
        , end(size ? buffer + size - 1 : buffer)
    {
    }
    size_t take(size_t length)
    {
        total += length;
        return std::min(length, static_cast<size_t>(end - place));
    }
    void append(const char* bytes, size_t length) override
    {
        length = take(length);
        if (length) place = static_cast<char*>(mempcpy(place, bytes, length));
    }
    void pad(char byte, size_t count) override
    {
        count = take(count);
        if (count) memset(place, byte, count);
        place += count;
    }
};

struct conversion {
    bool left = false, plus = false, space = false, alternate = false, zero = false;
    int width = 0, precision = -1;
    bool has_precision = false;
    int size = 4; // bytes of an integer argument
};

struct arguments {
    va_list list;
};

char locale_point() { return *localeconv()->decimal_point; }

int read_number(const char*& format, arguments& values)
{
    if (*format == '*') {
        format++;
        return va_arg(values.list, int);
    }
    int number = 0;
    while (ascii::is_digit(*format)) number = std::min(number, 100000000) * 10 + (*format++ - '0');
    return number;
}

conversion read_conversion(const char*& format, arguments& values)
{
    conversion spec;
    for (;; format++) {
        if (*format == '-')
            spec.left = true;
        else if (*format == '+')
            spec.plus = true;
        else if (*format == ' ')
            spec.space = true;
        else if (*format == '#')
            spec.alternate = true;
        else if (*format == '0')
            spec.zero = true;
        else
            break;
    }
    spec.width = read_number(format, values);
    if (spec.width < 0) {
        spec.left = true;
        spec.width = spec.width == INT32_MIN ? INT32_MAX : -spec.width;
    }
    if (*format == '.') {
        format++;
        spec.precision = std::max(read_number(format, values), -1);
        spec.has_precision = true;
    }
    for (;; format++) {
        if (*format == 'h')
            spec.size = spec.size == 2 ? 1 : 2;
        else if (*format && strchr("lztjq", *format))
            spec.size = 8;
        else
            return spec;
    }
}

uint64_t read_integer(const conversion& spec, arguments& values, bool is_signed)
{
    if (spec.size == 8) return va_arg(values.list, uint64_t);
    unsigned value = va_arg(values.list, unsigned);
    switch (spec.size) {
    case 1: return is_signed ? static_cast<uint64_t>(static_cast<signed char>(value)) : static_cast<unsigned char>(value);
    case 2: return is_signed ? static_cast<uint64_t>(static_cast<short>(value)) : static_cast<unsigned short>(value);
    default: return is_signed ? static_cast<uint64_t>(static_cast<int>(value)) : value;
    }
}

/// sign or prefix, zeros, body, within the width
void put(sink& out, const conversion& spec, const char* prefix, size_t zeros, const char* body, size_t length)
{
    size_t prefix_length = strlen(prefix), total = prefix_length + zeros + length, width = static_cast<size_t>(spec.width);
    size_t padding = width > total ? width - total : 0;
    if (padding && !spec.left) {
        if (spec.zero)
            zeros += padding;
        else
            out.pad(' ', padding);
    }
    if (prefix_length) out.append(prefix, prefix_length);
    if (zeros) out.pad('0', zeros);
    out.append(body, length);
    if (padding && spec.left) out.pad(' ', padding);
}

const char* sign_of(const conversion& spec, bool negative) { return negative ? "-" : spec.plus ? "+" : spec.space ? " " : ""; }

void put_integer(sink& out, conversion spec, char type, arguments& values)
{
    char buffer[72], *end = buffer + sizeof buffer - 1, *text = end;
    const char* prefix = "";
    bool is_signed = type == 'd' || type == 'i';
    uint64_t value = read_integer(spec, values, is_signed);
    if (is_signed || type == 'u') {
        bool negative = is_signed && static_cast<int64_t>(value) < 0;
        text = vorn_print_ulong_to_buf(end, negative ? 0 - value : value);
        if (is_signed) prefix = sign_of(spec, negative);
    } else {
        int bits = type == 'o' ? 3 : 4;
        const char* digits = type == 'X' ? ascii::upper_hex_digits : ascii::lower_hex_digits;
        uint64_t rest = value;
        do *--text = digits[rest & ((1u << bits) - 1)];
        while (rest >>= bits);
        if (spec.alternate && value) prefix = type == 'o' ? "0" : type == 'X' ? "0X" : "0x";
    }
    size_t length = static_cast<size_t>(end - text);
    if (spec.has_precision) spec.zero = false;
    put(out, spec, prefix, spec.precision > static_cast<int>(length) ? static_cast<size_t>(spec.precision) - length : 0, text, length);
}

void put_double(sink& out, conversion spec, char type, double value)
{
    bool general = strchr("gGH", type);
    if (!isfinite(value)) {
        const char* text = isnan(value) ? (general ? "NAN" : "nan") : general ? "INF" : "inf";
        spec.zero = false;
        put(out, spec, isnan(value) ? "" : sign_of(spec, value < 0), 0, text, 3);
        return;
    }
    char buffer[most_precision + 340];
    char point = type == 'f' || type == 'g' || type == 'G' ? locale_point() : '.';
    int precision = spec.has_precision ? std::min(spec.precision, most_precision) : 6;
    const char* text = buffer;
    size_t length;
    bool negative;
    if (general) {
        char* end = vorn_print_double(value, precision ? precision : 1, point, type == 'g' ? 'e' : 'E', buffer);
        negative = buffer[0] == '-';
        text += negative;
        if (spec.alternate && !memchr(buffer, point, static_cast<size_t>(end - buffer))) *end++ = point;
        length = static_cast<size_t>(end - text);
    } else {
        text = qel_conv_fp(type == 'f' ? 'F' : type, value, spec.alternate, precision < 0 ? 6 : precision, point, &negative, buffer, &length);
    }
    put(out, spec, sign_of(spec, negative), 0, text, length);
}

void put_one(sink& out, const conversion& spec, char type, arguments& values)
{
    switch (type) {
    case 'd':
    case 'i':
    case 'u':
    case 'o':
    case 'x':
    case 'X': put_integer(out, spec, type, values); break;
    case 'c': {
        char character = (char)va_arg(values.list, int);
        put(out, spec, "", 0, &character, 1);
        break;
    }
    case 's': {
        const char* text = va_arg(values.list, const char*);
        if (!text) text = "(null)";
        put(out, spec, "", 0, text, spec.precision >= 0 ? strnlen(text, static_cast<size_t>(spec.precision)) : strlen(text));
        break;
    }
    case 'p': {
        char buffer[24], *end = std::to_chars(buffer, buffer + sizeof buffer, va_arg(values.list, uintptr_t), 16).ptr;
        put(out, spec, "0x", 0, buffer, static_cast<size_t>(end - buffer));
        break;
    }
    case 'f':
    case 'F':
    case 'e':
    case 'E':
    case 'g':
    case 'G':
    case 'H': put_double(out, spec, type, va_arg(values.list, double)); break;
    case 'n': (void)va_arg(values.list, void*); break; // never writes through the pointer
    case '%': out.append("%", 1); break;
    default: out.append("%", 1); out.append(&type, 1);
    }
}

void format_to(sink& out, const char* format, va_list list)
{
    arguments values;
    va_copy(values.list, list);
    while (true) {
        const char* plain = format;
        format = strchrnul(format, '%');
        if (format != plain) out.append(plain, static_cast<size_t>(format - plain));
        if (!*format++) break;
        if (*format == 's') { // nearly all there is
            put_one(out, conversion(), *format++, values);
            continue;
        }
        conversion spec = read_conversion(format, values);
        if (!*format) break;
        put_one(out, spec, *format++, values);
    }
    va_end(values.list);
}

size_t format_to_buffer(char* buffer, size_t size, const char* format, va_list list)
{
    buffer_sink out(buffer, size);
    format_to(out, format, list);
    if (size) *out.place = 0;
    return out.total;
}
} // namespace

void qel_printf_to_smart_str(smart_str* destination, const char* format, va_list list)
{
    builder_sink<smart_str, smart_str_extend> out(destination);
    format_to(out, format, list);
}
void qel_printf_to_smart_string(smart_string* destination, const char* format, va_list list)
{
    builder_sink<smart_string, smart_string_extend> out(destination);
    format_to(out, format, list);
}

int ap_qel_vsnprintf(char* buffer, size_t size, const char* format, va_list list)
{
    return static_cast<int>(format_to_buffer(buffer, size, format, list));
}
int ap_qel_vslprintf(char* buffer, size_t size, const char* format, va_list list)
{
    size_t length = format_to_buffer(buffer, size, format, list);
    return static_cast<int>(length < size ? length : size ? size - 1 : 0);
}
int ap_qel_snprintf(char* buffer, size_t size, const char* format, ...)
{
    va_list list;
    va_start(list, format);
    int length = ap_qel_vsnprintf(buffer, size, format, list);
    va_end(list);
    return length;
}
int ap_qel_slprintf(char* buffer, size_t size, const char* format, ...)
{
    va_list list;
    va_start(list, format);
    int length = ap_qel_vslprintf(buffer, size, format, list);
    va_end(list);
    return length;
}

char* qel_gcvt(double value, int precision, char point, char exponent_letter, char* buffer)
{
    vorn_print_double(value, precision ? precision : 1, point, exponent_letter, buffer);
    return buffer;
}

char* qel_conv_fp(char format, double value, bool add_point, int precision, char point, bool* negative, char* buffer, size_t* length)
{
    precision = std::clamp(precision, 0, most_decimals);
    *negative = value < 0;
    auto style = format == 'F' ? std::chars_format::fixed : std::chars_format::scientific;
    char* end = std::to_chars(buffer, buffer + precision + 340, fabs(value), style, precision).ptr;
    char* digits_end = format == 'F' ? end : static_cast<char*>(memchr(buffer, 'e', static_cast<size_t>(end - buffer)));
    if (precision > 0) digits_end[-precision - 1] = point;
    int exponent = 0;
    char sign = '+';
    if (format != 'F') {
        sign = digits_end[1];
        std::from_chars(digits_end + 2, end, exponent);
    }
    end = digits_end;
    if (precision == 0 && add_point) *end++ = point;
    if (format != 'F') {
        *end++ = format;
        *end++ = sign;
        end = std::to_chars(end, end + 4, exponent).ptr;
    }
    *length = static_cast<size_t>(end - buffer);
    return buffer;
}

size_t qel_strlcpy(char* destination, const char* source, size_t size)
{
    const size_t length = strlen(source);
    if (size) {
        const size_t fitting = length < size ? length : size - 1;
        memcpy(destination, source, fitting);
        destination[fitting] = 0;
    }
    return length;
}

size_t qel_strlcat(char* destination, const char* source, size_t size)
{
    const size_t used = strnlen(destination, size);
    return used + qel_strlcpy(destination + used, source, size - used);
}

const char* http_date(time_t time, char (&text)[40])
{
    static constexpr char days[][4] = { "Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat" };
    static constexpr char months[][4] = { "Jan", "Feb", "Mar", "Apr", "May", "Jun", "Jul", "Aug", "Sep", "Oct", "Nov", "Dec" };
    tm parts;
    *text = 0;
    if (gmtime_r(&time, &parts))
        ap_qel_snprintf(text, sizeof text, "%s, %02d %s %04d %02d:%02d:%02d GMT", days[parts.tm_wday], parts.tm_mday, months[parts.tm_mon],
            parts.tm_year + 1900, parts.tm_hour, parts.tm_min, parts.tm_sec);
    return text;
}
