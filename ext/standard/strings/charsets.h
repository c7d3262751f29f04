/* The character sets that HTML text can be in. C++ only. */
#pragma once

#include <stddef.h>
#include <stdint.h>

namespace charsets {

enum charset : uint8_t {
    utf_8,
    iso_8859_1, // up to here a character's number is its code point
    windows_1252, // from here on single bytes, by a table
    iso_8859_15,
    windows_1251,
    iso_8859_5,
    cp866,
    macroman,
    koi8_r,
    big5, // from here on only ASCII can be told apart
    gb2312,
    big5_hkscs,
    shift_jis,
    euc_jp,
};
constexpr bool is_unicode(charset set) { return set <= iso_8859_1; }
constexpr bool is_multibyte(charset set) { return set >= big5; }

/// By name; without one the default. An unknown name gives UTF-8 and, unless quiet, a warning.
charset find(const char* name, bool quiet);

/// The character at the cursor, which moves behind it; `ok` is false for bytes that form none, and the cursor moves behind those.
uint32_t next(charset set, const unsigned char* bytes, size_t length, size_t* cursor, bool* ok);

/// Neither byte nor code point.
constexpr uint32_t none = 0xFFFF;
/// The code point of a character; only for sets of single bytes.
uint32_t to_unicode(charset set, uint32_t byte);
/// The byte of a code point; not for UTF-8.
uint32_t from_unicode(charset set, uint32_t code_point);

} // namespace charsets
