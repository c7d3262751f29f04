/* The wording of syntax errors, shared by the parsers of the language and of configuration text. */
#pragma once

#include "Vorn/base/value.h"

/* "syntax error, unexpected A, expecting B or C": the descriptions joined; the first is the unexpected token, at most four follow. */
vorn_string* vorn_syntax_error_text(vorn_string** descriptions, int count);
