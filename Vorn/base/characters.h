/* What a byte is in ASCII, whatever the locale. Bytes from 0x80 on are nothing of all this.

   The value of a hexadecimal digit and the other letter case are in Vorn/base/convert.h. */
#pragma once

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

} // namespace ascii
