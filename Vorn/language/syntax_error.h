/* The wording of syntax errors, shared by the parsers of the language and of configuration text.

   Symbol names come from the grammars: "integer" for a kind of token, "'function'" for a token that is always spelt the same. */
#pragma once

#include "Vorn/base/value.h"

/* "syntax error, unexpected A, expecting B or C" from the descriptions, which are released. The first one is the token met. */
vorn_string* vorn_syntax_error_text(vorn_string** descriptions, int count);

/* The token the language scanner has just delivered, with its text where that says more than its name. */
vorn_string* vorn_describe_unexpected_token(const char* symbol_name, bool at_end);
vorn_string* vorn_describe_expected_token(const char* symbol_name);
