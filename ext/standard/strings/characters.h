/* What each byte is, and its other letter case, in the LC_CTYPE locale of the script.

   One load in place of a call, and safe for bytes above 127, which the C library's functions do not take as plain `char`. */
#pragma once

#include <stdint.h>

namespace characters {

enum : uint8_t { letter = 1, upper_case = 2, lower_case = 4, digit = 8, space = 16, punctuation = 32 };

struct tables {
    uint8_t kinds[256];
    unsigned char upper[256];
    unsigned char lower[256];
};
/// Those of the "C" locale until a script sets another one.
extern tables current;

/// After every change of LC_CTYPE.
void read_locale();

inline bool is(char byte, uint8_t kinds) { return current.kinds[static_cast<unsigned char>(byte)] & kinds; }
inline char to_upper(char byte) { return char(current.upper[static_cast<unsigned char>(byte)]); }
inline char to_lower(char byte) { return char(current.lower[static_cast<unsigned char>(byte)]); }

} // namespace characters
