/* What the grammar of configuration text does: joining, expanding, computing and delivering values.

   Every function that takes values releases them. Strings come from the system allocator while a system parse runs. */
#pragma once

#include "Vorn/base/string.h"
#include "Vorn/language/ini.h"

namespace ini_parsing {

struct context {
    vorn_ini_parser_callback callback;
    void* argument;
    const char* statement = nullptr; // where the name that is being read stands; null between statements
    int line = 0; // of it
};

int next_token(qval* value, context* context);

/// In the spare word of a value: in typed mode this text is a number if it reads like one and nothing is joined to it.
inline constexpr uint32_t perhaps_number = 1;

qval text(const char* bytes, size_t length);
qval join(qval* left, qval* right);
qval number(int value);
int to_int(qval* value);
/// A name is replaced by the constant it names, if there is one.
qval constant(qval* name);
/// ${NAME}: a directive, else the environment.
qval setting(qval* name);
void deliver(context* context, int type, qval* key, qval* value, qval* offset);
/// Of whatever a syntax error leaves.
void discard(qval* value);
void syntax_error(const char** symbol_names, int count);

} // namespace ini_parsing

/// The generated parser's error hook.
void vorn_ini_error(ini_parsing::context* context, const char* message);
