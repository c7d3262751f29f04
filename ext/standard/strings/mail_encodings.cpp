/* Quoted-printable and uuencode. Scripts get a decoder for quoted-printable that takes any text; the one for modules is strict. */
#include "ext/standard/strings/mail_encodings.h"

#include <string.h>

#include "Vorn/api/function.h"
#include "Vorn/base/characters.h"
#include "Vorn/base/convert.h"
#include "main/errors.h"

namespace {

constexpr unsigned longest_line = 75; // and the "=" of a soft break

/// How much must fit on the line for a byte to go there. The first of a UTF-8 sequence wants room for the others.
unsigned room_for(unsigned char byte)
{
    if (byte < 0x80 || byte > 0xF4) return 3;
    return byte < 0xE0 ? 6 : byte < 0xF0 ? 9 : 12;
}

/// Behind a line end: one character, or CR and LF.
template <typename Character> const Character* skip_line_end(const Character* at, const Character* end)
{
    return at + (*at == '\r' && at + 1 < end && at[1] == '\n' ? 2 : 1);
}

} // namespace

vorn_string* qel_quot_print_encode(const unsigned char* bytes, size_t length)
{
    // A soft break has three bytes and comes after 66 characters or more.
    vorn_string* result = vorn_string_safe_alloc(3, length + 3 * length / (longest_line - 9) + 1, 0);
    char* to = result->val;
    unsigned column = 0;
    const auto make_room = [&](unsigned needed, unsigned written) {
        if (column + needed > longest_line) {
            to = static_cast<char*>(mempcpy(to, "=\r\n", 3));
            column = 0;
        }
        column += written;
    };
    for (const unsigned char *at = bytes, *end = bytes + length; at < end; at++) {
        const unsigned char byte = *at, next = at + 1 < end ? at[1] : 0;
        if (byte == '\r' && next == '\n') {
            *to++ = '\r';
            *to++ = '\n';
            at++;
            column = 0;
        } else if (byte < ' ' || byte >= 127 || byte == '=' || (byte == ' ' && (next == '\r' || at + 1 == end))) {
            make_room(room_for(byte), 3);
            *to++ = '=';
            to = ascii::put_hex(to, byte, ascii::upper_hex_digits);
        } else {
            make_room(1, 1);
            *to++ = char(byte);
        }
    }
    return vorn_string_resize(result, size_t(to - result->val));
}

vorn_string* qel_quot_print_decode(const unsigned char* text, size_t length, int replace_underscore)
{
    vorn_string* result = vorn_string_alloc(length, false);
    char* to = result->val;
    const auto fail = [&]() -> vorn_string* {
        vorn_string_free(result);
        return nullptr;
    };
    for (const unsigned char *at = text, *end = text + strnlen(reinterpret_cast<const char*>(text), length); at < end;) {
        if (*at != '=') {
            *to++ = *at == '_' && replace_underscore ? ' ' : char(*at);
            at++;
            continue;
        }
        if (++at == end) break;
        const int first = vorn_hex_digit(char(*at));
        if (first >= 0) {
            const int second = at + 1 < end ? vorn_hex_digit(char(at[1])) : -1;
            if (second < 0) return fail();
            *to++ = char(first << 4 | second);
            at += 2;
            continue;
        }
        const bool has_blanks = *at == ' ' || *at == '\t';
        while (at < end && (*at == ' ' || *at == '\t')) at++;
        if (at == end) return fail();
        if (*at != '\r' && *at != '\n' && !(has_blanks && vorn_hex_digit(char(*at)) >= 0)) return fail();
        at = skip_line_end(at, end);
    }
    return vorn_string_resize(result, size_t(to - result->val));
}

// --- uuencode: lines of up to 45 bytes, each with its length in front, and an empty one at the end

namespace {

constexpr size_t full_line = 45;

constexpr char character_of(unsigned bits) { return char(bits & 63 ? (bits & 63) + ' ' : '`'); }
constexpr unsigned bits_of(char character) { return unsigned(character - ' ') & 63; }

} // namespace

vorn_string* qel_uuencode(const char* bytes, size_t length)
{
    const size_t lines = length / full_line + 1;
    vorn_string* result = vorn_string_safe_alloc(length / 3 + 1, 4, 2 * lines + 2);
    char* to = result->val;
    for (size_t left = length; left;) {
        const size_t line = left < full_line ? left : full_line;
        *to++ = character_of(unsigned(line));
        for (size_t i = 0; i < line; i += 3) {
            const auto byte = [&](size_t index) { return index < line ? unsigned(static_cast<unsigned char>(bytes[index])) : 0; };
            const unsigned bits = byte(i) << 16 | byte(i + 1) << 8 | byte(i + 2);
            for (int shift = 18; shift >= 0; shift -= 6) *to++ = character_of(bits >> shift);
        }
        *to++ = '\n';
        bytes += line;
        left -= line;
    }
    *to++ = '`';
    *to++ = '\n';
    return vorn_string_resize(result, size_t(to - result->val));
}

vorn_string* qel_uudecode(const char* text, size_t length)
{
    if (!length) return nullptr;
    vorn_string* result = vorn_string_safe_alloc(length / 4 + 1, 3, 0);
    char* to = result->val;
    for (const char *at = text, *end = text + length; at < end; at = skip_line_end(at, end)) {
        const size_t line = bits_of(*at++);
        if (!line) break;
        if (size_t(end - at) < (line + 2) / 3 * 4) {
            vorn_string_free(result);
            return nullptr;
        }
        for (size_t i = 0; i < line; i += 3, at += 4) {
            const unsigned bits = bits_of(at[0]) << 18 | bits_of(at[1]) << 12 | bits_of(at[2]) << 6 | bits_of(at[3]);
            for (size_t byte = 0; byte < 3 && i + byte < line; byte++) *to++ = char(bits >> (16 - 8 * byte));
        }
        if (line < full_line || at == end) break;
    }
    return vorn_string_resize(result, size_t(to - result->val));
}

// --- Functions of scripts

namespace {

vorn_string* encode_quoted_printable(std::string_view text)
{
    return qel_quot_print_encode(reinterpret_cast<const unsigned char*>(text.data()), text.size());
}

/// Whatever is no code stays as it is.
vorn_string* decode_quoted_printable(vorn_string* string)
{
    vorn_string* result = vorn_string_alloc(string->len, false);
    char* to = result->val;
    for (const char *at = string->val, *end = at + strlen(at); at < end;) {
        if (*at != '=') {
            *to++ = *at++;
            continue;
        }
        const int first = vorn_hex_digit(at[1]), second = first < 0 ? -1 : vorn_hex_digit(at[2]);
        if (second >= 0) {
            *to++ = char(first << 4 | second);
            at += 3;
            continue;
        }
        const char* behind = at + 1 + strspn(at + 1, " \t");
        if (behind == end)
            at = end;
        else if (*behind == '\r' || *behind == '\n')
            at = skip_line_end(behind, end);
        else
            *to++ = *at++;
    }
    return vorn_string_resize(result, size_t(to - result->val));
}

vorn_string* encode_uu(std::string_view bytes) { return qel_uuencode(bytes.data(), bytes.size()); }

vorn_string* decode_uu(std::string_view text)
{
    vorn_string* result = qel_uudecode(text.data(), text.size());
    if (!result) qel_error_docref(nullptr, E_WARNING, "Argument #1 ($data) is not a valid uuencoded string");
    return result;
}

} // namespace

extern constexpr vorn_function_entry mail_encoding_functions[] = {
    fn<"quoted_printable_encode(string $string): string", encode_quoted_printable>,
    fn<"quoted_printable_decode(string $string): string", decode_quoted_printable>,
    fn<"convert_uuencode(string $string): string", encode_uu>,
    fn<"convert_uudecode(string $string): string|false", decode_uu>,
    {},
};
