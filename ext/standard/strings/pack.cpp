/* pack() and unpack(): values laid out as binary data, and read back, by a format of letters with counts.

   Positions are computed in 64 bits. Every conversion and every warning can run script code, and throw. */
#include <bit>
#include <string.h>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/function.h"
#include "Vorn/base/characters.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/owned.h"
#include "main/errors.h"

namespace {

enum class kind : uint8_t { unknown, text, hexadecimal, integer, number, skip, back, jump };

struct code {
    enum kind kind = kind::unknown;
    uint8_t width = 1; // of one value
    bool is_signed = false;
    bool big_endian = false;
};

static_assert(std::endian::native == std::endian::little, "the machine's order is the little one");

constexpr code describe(char letter)
{
    switch (letter) {
    case 'a':
    case 'A':
    case 'Z': return { kind::text };
    case 'h':
    case 'H': return { kind::hexadecimal };
    case 'c': return { kind::integer, 1, true };
    case 'C': return { kind::integer, 1 };
    case 's': return { kind::integer, 2, true };
    case 'S':
    case 'v': return { kind::integer, 2 };
    case 'n': return { kind::integer, 2, false, true };
    case 'i':
    case 'l': return { kind::integer, 4, true };
    case 'I':
    case 'L':
    case 'V': return { kind::integer, 4 };
    case 'N': return { kind::integer, 4, false, true };
    case 'q':
    case 'Q':
    case 'P': return { kind::integer, 8 };
    case 'J': return { kind::integer, 8, false, true };
    case 'f':
    case 'g': return { kind::number, 4 };
    case 'G': return { kind::number, 4, false, true };
    case 'd':
    case 'e': return { kind::number, 8 };
    case 'E': return { kind::number, 8, false, true };
    case 'x': return { kind::skip };
    case 'X': return { kind::back };
    case '@': return { kind::jump };
    }
    return {};
}

constexpr int64_t largest_position = INT32_MAX;
constexpr int32_t star = -1, too_large = INT32_MIN;

/// The count after a letter: digits, a star, or nothing for 1.
int32_t read_count(const char*& at, const char* end)
{
    if (at < end && *at == '*') {
        at++;
        return star;
    }
    if (at == end || !ascii::is_digit(*at)) return 1;
    int64_t count = 0;
    for (; at < end && ascii::is_digit(*at); at++)
        if (count <= largest_position) count = count * 10 + (*at - '0');
    return count <= largest_position ? int32_t(count) : too_large;
}

void store(char* to, uint64_t value, const code& code)
{
    for (unsigned i = 0; i < code.width; i++) to[code.big_endian ? code.width - 1u - i : i] = char(value >> (8 * i));
}

uint64_t load(const char* from, const code& code)
{
    uint64_t value = 0;
    for (unsigned i = 0; i < code.width; i++)
        value |= uint64_t(static_cast<unsigned char>(from[code.big_endian ? code.width - 1u - i : i])) << (8 * i);
    return value;
}

// --- pack()

struct packed_item {
    char letter;
    int32_t count;
};

/// False after throwing.
bool read_format(std::string_view format, std::span<qval> values, packed_item* items, size_t* item_count)
{
    size_t used = 0;
    for (const char *at = format.data(), *end = at + format.size(); at < end;) {
        const char letter = *at++;
        int32_t count = read_count(at, end);
        switch (describe(letter).kind) {
        case kind::unknown: vorn_value_error("Type %c: unknown format code", letter); return false;
        case kind::text:
        case kind::hexadecimal:
            if (used == values.size()) {
                vorn_value_error("Type %c: not enough arguments", letter);
                return false;
            }
            if (count == star) {
                if (!try_convert_to_string(&values[used])) return false;
                const size_t length = values[used].str->len + (letter == 'Z');
                count = length <= size_t(largest_position) ? int32_t(length) : too_large;
            }
            used++;
            break;
        case kind::integer:
        case kind::number:
            if (count == star) count = int32_t(values.size() - used);
            if (count < 0 || size_t(count) > values.size() - used) {
                vorn_value_error("Type %c: too few arguments", letter);
                return false;
            }
            used += size_t(count);
            break;
        default:
            if (count != star) break;
            qel_error_docref(nullptr, E_WARNING, "Type %c: '*' ignored", letter);
            count = 1;
        }
        items[(*item_count)++] = { letter, count };
    }
    if (used < values.size()) qel_error_docref(nullptr, E_WARNING, "%d arguments unused", int(values.size() - used));
    return !executor_globals.exception;
}

/// How many bytes the result needs while it is written; -1 after throwing.
int64_t measure(const packed_item* items, size_t count)
{
    int64_t position = 0, largest = 0;
    for (const packed_item* item = items; item < items + count; item++) {
        const code code = describe(item->letter);
        switch (code.kind) {
        case kind::jump: position = item->count; break;
        case kind::back:
            if (item->count >= 0 && item->count > position) {
                qel_error_docref(nullptr, E_WARNING, "Type %c: outside of string", item->letter);
                if (executor_globals.exception) return -1;
                position = 0;
            } else
                position -= item->count;
            break;
        case kind::hexadecimal: position += (int64_t(item->count) + 1) / 2; break;
        default: position += int64_t(item->count) * code.width;
        }
        if (item->count < 0 || position > largest_position) {
            vorn_value_error("Type %c: integer overflow in format string", item->letter);
            return -1;
        }
        if (position > largest) largest = position;
    }
    return largest;
}

/// The position behind the digits.
char* write_digits(char* to, const packed_item& item, const vorn_string* digits)
{
    size_t count = size_t(item.count);
    if (count > digits->len) {
        qel_error_docref(nullptr, E_WARNING, "Type %c: not enough characters in string", item.letter);
        count = digits->len;
    }
    memset(to, 0, (count + 1) / 2);
    for (size_t i = 0; i < count; i++) {
        int digit = vorn_hex_digit(digits->val[i]);
        if (digit < 0) {
            qel_error_docref(nullptr, E_WARNING, "Type %c: illegal hex digit %c", item.letter, digits->val[i]);
            digit = 0;
        }
        to[i / 2] = char(to[i / 2] | digit << ((i % 2 == 0) == (item.letter == 'H') ? 4 : 0));
    }
    return to + (count + 1) / 2;
}

void write_text(char* to, const packed_item& item, const vorn_string* text)
{
    size_t length = size_t(item.count);
    memset(to, item.letter == 'A' ? ' ' : 0, length);
    if (item.letter == 'Z' && length) length--;
    memcpy(to, text->val, text->len < length ? text->len : length);
}

void write_value(char* to, const code& code, qval* value)
{
    if (code.kind == kind::integer) {
        convert_to_long(value);
        store(to, uint64_t(value->lval), code);
    } else {
        const double number = qval_get_double(value);
        store(to, code.width == 4 ? std::bit_cast<uint32_t>(float(number)) : std::bit_cast<uint64_t>(number), code);
    }
}

/// Null after throwing.
vorn_string* write(const packed_item* items, size_t count, qval* value, size_t size)
{
    vorn_string* result = vorn_string_alloc(size, false);
    char *const start = result->val, *to = start;
    for (const packed_item* item = items; item < items + count && !executor_globals.exception; item++) {
        const code code = describe(item->letter);
        switch (code.kind) {
        case kind::text:
        case kind::hexadecimal:
            if (!try_convert_to_string(value)) break;
            if (code.kind == kind::hexadecimal)
                to = write_digits(to, *item, value->str);
            else {
                write_text(to, *item, value->str);
                to += item->count;
            }
            value++;
            break;
        case kind::back: to -= item->count < to - start ? item->count : to - start; break;
        case kind::jump:
            if (item->count > to - start) memset(to, 0, size_t(start + item->count - to));
            to = start + item->count;
            break;
        case kind::skip: to = static_cast<char*>(memset(to, 0, size_t(item->count))) + item->count; break;
        default:
            for (int32_t i = 0; i < item->count && !executor_globals.exception; i++, to += code.width) write_value(to, code, value++);
        }
    }
    if (!executor_globals.exception) return vorn_string_resize(result, size_t(to - start));
    vorn_string_free(result);
    return nullptr;
}

vorn_string* pack(std::string_view format, std::span<qval> values)
{
    auto* items = static_cast<packed_item*>(_safe_emalloc(format.size() + 1, sizeof(packed_item), 0));
    size_t count = 0;
    vorn_string* result = nullptr;
    if (read_format(format, values, items, &count)) {
        const int64_t size = measure(items, count);
        if (size >= 0) result = write(items, count, values.data(), size_t(size));
    }
    _efree(items);
    return result;
}

// --- unpack()

class unpacker {
public:
    unpacker(std::string_view input, vorn_array* result)
        : input(input)
        , result(result)
    {
    }

    /// False after a warning or after throwing.
    bool read(std::string_view format)
    {
        for (const char *at = format.data(), *end = at + format.size(); at < end; at++) {
            letter = *at++;
            code = describe(letter);
            count = read_count(at, end);
            const char* name_end = static_cast<const char*>(memchr(at, '/', size_t(end - at)));
            if (!name_end) name_end = end;
            name = std::string_view(at, size_t(name_end - at)).substr(0, 200);
            at = name_end;
            if (code.kind == kind::unknown) {
                vorn_value_error("Invalid format type %c", letter);
                return false;
            }
            if (!read_item() || executor_globals.exception) return false;
        }
        return true;
    }

private:
    std::string_view input;
    vorn_array* result;
    int64_t position = 0;

    // The item being read.
    char letter;
    struct code code;
    int32_t count;
    std::string_view name;

    int64_t left() const { return int64_t(input.size()) - position; }

    bool overflow() const
    {
        qel_error_docref(nullptr, E_WARNING, "Type %c: integer overflow", letter);
        return false;
    }

    bool read_item()
    {
        if (count == too_large) return overflow();
        switch (code.kind) {
        case kind::text:
        case kind::hexadecimal: {
            const int64_t size = count == star ? left() : code.kind == kind::text ? count : (int64_t(count) + 1) / 2;
            if (count != star && !has(size)) return false;
            put(1, 1, size);
            position += size;
            return true;
        }
        case kind::jump:
            if (count >= 0 && size_t(count) <= input.size())
                position = count;
            else
                qel_error_docref(nullptr, E_WARNING, "Type %c: outside of string", letter);
            return true;
        case kind::back:
            if (count == star) {
                qel_error_docref(nullptr, E_WARNING, "Type %c: '*' ignored", letter);
                count = 1;
            }
            position = position > count ? position - count : 0;
            return true;
        default:
            for (int32_t i = 0; i != count; i++, position += code.width) {
                if (count == star && left() < code.width) return true;
                if (!has(code.width)) return false;
                if (code.kind != kind::skip) put(i + 1, count, code.width);
            }
            return true;
        }
    }

    bool has(int64_t size) const
    {
        if (size > 0 && position > largest_position - size + 1) return overflow();
        if (size <= left()) return true;
        qel_error_docref(nullptr, E_WARNING, "Type %c: not enough input, need %d, have %ld", letter, int(size), long(left()));
        return false;
    }

    void put(int repetition, int repetitions, int64_t size)
    {
        qval value;
        const std::string_view bytes = input.substr(size_t(position), size_t(size));
        switch (code.kind) {
        case kind::text: read_text(&value, bytes); break;
        case kind::hexadecimal: read_digits(&value, bytes); break;
        case kind::integer: {
            const uint64_t bits = load(bytes.data(), code);
            const int unused = 64 - code.width * 8;
            qval_set_int(&value, code.is_signed ? int64_t(bits << unused) >> unused : int64_t(bits));
            break;
        }
        default: {
            const uint64_t bits = load(bytes.data(), code);
            qval_set_double(&value, code.width == 4 ? double(std::bit_cast<float>(uint32_t(bits))) : std::bit_cast<double>(bits));
        }
        }
        if (name.empty()) {
            vorn_hash_index_update(result, uint64_t(repetition), &value);
            return;
        }
        char number[24], *digits = number + sizeof number - 1;
        *digits = 0;
        if (repetitions != 1) digits = vorn_print_long_to_buf(digits, repetition);
        const string_ref key(vorn_string_concat2(name.data(), name.size(), digits, size_t(number + sizeof number - 1 - digits)));
        vorn_symtable_update(result, key, &value);
    }

    void read_text(qval* value, std::string_view bytes) const
    {
        if (letter == 'Z')
            bytes = bytes.substr(0, bytes.find('\0'));
        else if (letter == 'A')
            bytes = bytes.substr(0, bytes.find_last_not_of(std::string_view("\0 \t\r\n", 5)) + 1);
        qval_set_bytes(value, bytes.data(), bytes.size());
    }

    void read_digits(qval* value, std::string_view bytes) const
    {
        vorn_string* text = vorn_string_safe_alloc(bytes.size(), 2, 0);
        for (size_t i = 0; i < bytes.size(); i++) {
            const auto byte = static_cast<unsigned char>(bytes[i]);
            const unsigned first = letter == 'H' ? byte >> 4 : byte & 15, second = letter == 'H' ? byte & 15 : byte >> 4;
            text->val[2 * i] = ascii::lower_hex_digits[first];
            text->val[2 * i + 1] = ascii::lower_hex_digits[second];
        }
        text->val[text->len] = 0;
        qval_set_string(value, count > 0 && count % 2 ? vorn_string_resize(text, text->len - 1) : text);
    }
};

vorn_array* unpack(std::string_view format, std::string_view string, int64_t offset)
{
    if (offset < 0 || size_t(offset) > string.size()) {
        vorn_argument_value_error(3, "must be contained in argument #2 ($data)");
        return nullptr;
    }
    vorn_array* result = vorn_new_array(0);
    if (unpacker(string.substr(size_t(offset)), result).read(format)) return result;
    vorn_array_release(result);
    return nullptr;
}

} // namespace

extern constexpr vorn_function_entry pack_functions[] = {
    fn<"pack(string $format, mixed ...$values): string", pack>,
    fn<"unpack(string $format, string $string, int $offset = 0): array|false", unpack>,
    {},
};
