/* What a byte is in ASCII, whatever the locale, and how characters are written in UTF-8. Bytes from 0x80 on are nothing in ASCII.

   The value of a hexadecimal digit and the other letter case are in Vorn/base/convert.h. */
#pragma once

#include <stdint.h>

namespace ascii {

constexpr bool is_digit(char c) { return c >= '0' && c <= '9'; }
constexpr bool is_letter(char c) { return (c | 0x20) >= 'a' && (c | 0x20) <= 'z'; }
constexpr bool is_alphanumeric(char c) { return is_digit(c) || is_letter(c); }

// White space has three extents.

/// Parts the words of a line.
constexpr bool is_blank(char c) { return c == ' ' || c == '\t'; }
/// Parts words anywhere: blanks, line ends, form feeds.
constexpr bool is_space(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }
/// What trim() takes away unless it is told otherwise: no form feed, but the zero byte.
constexpr bool is_trimmed(char c) { return (is_space(c) && c != '\f') || c == '\0'; }

inline constexpr char lower_hex_digits[] = "0123456789abcdef", upper_hex_digits[] = "0123456789ABCDEF";

/// Writes both digits of a byte and gives the place behind them.
constexpr char* put_hex(char* to, uint32_t byte, const char* digits)
{
    *to++ = digits[byte >> 4];
    *to++ = digits[byte & 15];
    return to;
}

} // namespace ascii

namespace unicode {

constexpr int utf8_length(uint32_t character) { return character < 0x80 ? 1 : character < 0x800 ? 2 : character < 0x10000 ? 3 : 4; }

/// Writes up to four bytes and gives the place behind them.
template <typename Byte> constexpr Byte* put_utf8(Byte* to, uint32_t character)
{
    if (character < 0x80) {
        *to++ = Byte(character);
        return to;
    }
    if (character < 0x800)
        *to++ = Byte(0xC0 | character >> 6);
    else {
        if (character < 0x10000)
            *to++ = Byte(0xE0 | character >> 12);
        else {
            *to++ = Byte(0xF0 | character >> 18);
            *to++ = Byte(0x80 | (character >> 12 & 0x3F));
        }
        *to++ = Byte(0x80 | (character >> 6 & 0x3F));
    }
    *to++ = Byte(0x80 | (character & 0x3F));
    return to;
}

} // namespace unicode
