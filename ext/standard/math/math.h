/* Rounding, grouped decimal text, and numbers in other bases. */
#pragma once

#include "Vorn/api/module.h"

enum { QEL_ROUND_HALF_UP = 1, QEL_ROUND_HALF_DOWN = 2, QEL_ROUND_HALF_EVEN = 3, QEL_ROUND_HALF_ODD = 4 };

/* At `places` behind the decimal point, before it when negative. Any other mode than the last three is QEL_ROUND_HALF_UP. */
VORN_API double _qel_math_round(double value, int places, int mode);

/* A new string with `decimals` places and a separator after every three digits before the point. A null separator stands for none. */
VORN_API vorn_string* _qel_math_number_format_ex(
    double number, int decimals, const char* point, size_t point_length, const char* separator, size_t separator_length);
VORN_API vorn_string* _qel_math_number_format(double number, int decimals, char point, char separator);

/* --- Bases from 2 to 36. What is no digit is skipped. */

/* An int, or a float beyond its range. Can run script code: a notice tells about skipped characters. */
VORN_API void _qel_math_basetoqval(vorn_string* text, int base, qval* number);
/* The greatest int with a warning when the number is beyond; 0 for anything but a string. */
VORN_API int64_t _qel_math_basetolong(qval* text, int base);
/* New strings, empty for a base that does not exist. The value is read as unsigned. */
VORN_API vorn_string* _qel_math_longtobase(int64_t value, int base);
/* Of an int or a float; null with a ValueError pending for an infinite one. */
VORN_API vorn_string* _qel_math_qvaltobase(qval* number, int base);
