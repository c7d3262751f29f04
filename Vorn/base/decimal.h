/* Doubles to decimal digits and back, correctly rounded and independent of the locale. */
#pragma once

#include "Vorn/base/export.h"

/* Accepts blanks, a sign, digits with a point and an exponent; no "inf", "nan" or hexadecimal. `end` may be null. */
VORN_API double vorn_strtod(const char* text, const char** end);
/* Digits d1d2... of the magnitude, which is 0.d1d2... * 10^point. Mode 0: the shortest that read back; 2: `count` significant ones;
   3: `count` after the decimal point. "Infinity" and "NaN" have point 9999. Valid until the next call; give it to vorn_freedtoa. */
VORN_API char* vorn_dtoa(double value, int mode, int count, int* point, int* negative, char** end);
VORN_API void vorn_freedtoa(char* digits);
VORN_API int vorn_startup_strtod(void);
VORN_API int vorn_shutdown_strtod(void);
/* `value` with `precision` significant digits: plain, or with an exponent when that is below -4 or not below the precision. A precision below 0
   gives the shortest text that reads back. The buffer needs precision + 16 bytes, at least 32. Returns the end of the text, which is
   terminated. */
VORN_API char* vorn_print_double(double value, int precision, char point, char exponent_letter, char* buffer);
VORN_API double vorn_hex_strtod(const char* text, const char** end);
VORN_API double vorn_oct_strtod(const char* text, const char** end);
VORN_API double vorn_bin_strtod(const char* text, const char** end);
VORN_API void vorn_init_fpu(void);
VORN_API void vorn_shutdown_fpu(void);
VORN_API void vorn_ensure_fpu_mode(void);
