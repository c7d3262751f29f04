/* Classes of source bytes. Every byte from 0x80 on counts as a letter, so names may be in any encoding that keeps ASCII. */
#pragma once

#include <array>
#include <stdint.h>

#include "Vorn/base/characters.h"

namespace source_bytes {

enum : uint8_t { letter = 1, digit = 2, hex_digit = 4, blank = 8, newline = 16, whitespace = blank | newline, label = letter | digit };

inline constexpr auto classes = [] {
    std::array<uint8_t, 256> table{};
    for (int c = 0; c < 256; c++) {
        if (ascii::is_letter(static_cast<char>(c)) || c == '_' || c >= 0x80) table[c] |= letter;
        if (ascii::is_digit(static_cast<char>(c))) table[c] |= digit | hex_digit;
        if (ascii::is_letter(static_cast<char>(c)) && (c | 0x20) <= 'f') table[c] |= hex_digit;
        if (ascii::is_blank(static_cast<char>(c))) table[c] |= blank;
        if (c == '\n' || c == '\r') table[c] |= newline;
    }
    return table;
}();

constexpr bool is(uint8_t wanted, char c) { return (classes[static_cast<unsigned char>(c)] & wanted) != 0; }

/// The first byte that is not of the class. Zero bytes behind a text belong to no class and stop it.
constexpr const char* skip(uint8_t unwanted, const char* text)
{
    while (is(unwanted, *text)) text++;
    return text;
}

} // namespace source_bytes
