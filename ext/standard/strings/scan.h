/* Reading values out of text by a format, for sscanf() and its kin. */
#pragma once

#include "Vorn/base/value.h"

/* 0; or -2 after throwing ValueError. `expected` (may be null): how many values the format gives. */
VORN_API int ValidateFormat(const char* format, int variable_count, int* expected);
/* With variables (references from `first_variable` on) they are assigned and the result is their number, else it is an array. 0; -1 when the
   input ended before anything was read; -2 for a malformed format. Assigning can run script code. */
VORN_API int qel_sscanf_internal(const char* input, const char* format, int argument_count, qval* arguments, int first_variable, qval* return_value);
