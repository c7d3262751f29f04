/* The actions of the configuration grammar, and the two functions that parse a file or a string. */
#include "Vorn/language/ini_parsing.h"

#include <stdio.h>
#include <stdlib.h>

#include <initializer_list>

#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/services.h"
#include "Vorn/language/ini_grammar.hpp"
#include "Vorn/language/source.h"
#include "Vorn/language/syntax_error.h"

namespace ini_parsing {

namespace {

bool is_system_parse() { return compiler_globals.ini_parser_unbuffered_errors; }

/// The text of a value as a string that belongs to this parse.
qval as_text(qval* value)
{
    if (value->type == QVAL_TYPE_STRING) return *value;
    vorn_string* string = qval_get_string(value);
    qval result = text(string->val, string->len);
    vorn_string_release(string);
    qval_release_plain(value);
    return result;
}

void give_type(qval* value)
{
    if (ini_scanner_globals.scanner_mode != VORN_INI_SCANNER_TYPED || value->type != QVAL_TYPE_STRING || value->u2 != perhaps_number) return;
    vorn_string* string = value->str;
    int64_t integer;
    double real;
    int overflow = 0;
    uint8_t type = _is_numeric_string_ex(string->val, string->len, &integer, &real, false, &overflow, nullptr);
    if (!type || overflow) return;
    if (type == QVAL_TYPE_LONG)
        qval_set_int(value, integer);
    else
        qval_set_double(value, real);
    vorn_string_release(string);
}

} // namespace

qval text(const char* bytes, size_t length)
{
    qval value = {};
    if (length < 2)
        qval_set_bytes(&value, bytes, length);
    else
        qval_set_new_string(&value, vorn_string_init(bytes, length, is_system_parse()));
    return value;
}

qval join(qval* left, qval* right)
{
    qval first = as_text(left), second = as_text(right), result = {};
    size_t length = first.str->len, more = second.str->len;
    vorn_string* string;
    if (vorn_string_is_unshared(first.str)) {
        string = vorn_string_resize(first.str, length + more);
    } else {
        string = vorn_string_alloc(length + more, is_system_parse());
        memcpy(string->val, first.str->val, length);
        vorn_string_release(first.str);
    }
    memcpy(string->val + length, second.str->val, more + 1);
    vorn_string_release(second.str);
    qval_set_new_string(&result, string);
    return result;
}

qval number(int value)
{
    char digits[16];
    return text(digits, snprintf(digits, sizeof digits, "%d", value));
}

int to_int(qval* value)
{
    if (value->type == QVAL_TYPE_LONG) return static_cast<int>(value->lval);
    if (value->type == QVAL_TYPE_DOUBLE) return static_cast<int>(vorn_dval_to_lval(value->dval));
    if (value->type != QVAL_TYPE_STRING) return value->type == QVAL_TYPE_TRUE;
    int result = static_cast<int>(strtol(value->str->val, nullptr, 10));
    vorn_string_release(value->str);
    return result;
}

qval constant(qval* name)
{
    if (!executor_globals.constants_table || memchr(name->str->val, ':', name->str->len)) return *name;
    qval* found = vorn_get_constant(name->str);
    if (!found) return *name;
    vorn_string_release(name->str);
    qval value;
    qval_copy(&value, found);
    if (value.type == QVAL_TYPE_CONSTANT_AST && qval_update_constant_ex(&value, nullptr) != 0) {
        qval_release_plain(&value);
        return text("", 0);
    }
    vorn_string* string = qval_get_string(&value);
    qval result = text(string->val, string->len);
    vorn_string_release(string);
    qval_release_plain(&value);
    return result;
}

qval setting(qval* name)
{
    qval result;
    if (qval* directive = vorn_get_configuration_directive(name->str)) {
        vorn_string* string = qval_get_string(directive);
        result = text(string->val, string->len);
        vorn_string_release(string);
    } else {
        char* from_server = vorn_getenv ? vorn_getenv(name->str->val, name->str->len) : nullptr;
        const char* value = from_server ? from_server : getenv(name->str->val);
        result = value ? text(value, strlen(value)) : text("", 0);
        if (from_server) _efree(from_server);
    }
    vorn_string_release(name->str);
    return result;
}

int next_token(qval* value, context* context)
{
    const int token = vorn_ini_next_token(value);
    if (token == TC_LABEL || token == TC_OFFSET || token == TC_SECTION) {
        context->statement = ini_scanner_globals.token_start;
        context->line = ini_scanner_globals.token_lineno;
    }
    return token;
}

void deliver(context* context, int type, qval* key, qval* value, qval* offset)
{
    context->statement = nullptr;
    if (value) give_type(value);
    context->callback(key, value, offset, type, context->argument);
    for (qval* cell : { key, value, offset })
        if (cell) discard(cell);
}

void discard(qval* value)
{
    if (value->type == QVAL_TYPE_STRING) vorn_string_release(value->str); // knows strings of the system allocator
}

void syntax_error(const char** symbol_names, int count)
{
    vorn_string* names[5];
    for (int i = 0; i < count; i++) names[i] = vorn_string_from_text(symbol_names[i]);
    vorn_string* message = vorn_syntax_error_text(names, count);
    vorn_ini_error(nullptr, message->val);
    vorn_string_release(message);
}

namespace {

/// Goes on behind the line in which the statement began that the syntax refuses. A quote that nobody closes may have taken the parser further.
void skip_line(context& context)
{
    if (!context.statement) {
        context.statement = ini_scanner_globals.token_start;
        context.line = ini_scanner_globals.token_lineno;
    }
    vorn_ini_scanner_resume(context.statement, context.line);
    context.statement = nullptr;
}

/// A callback or an error handler may parse configuration text itself, so the scanner goes back to where it was.
int parse(bool opened, const vorn_ini_scanner_globals& outer, bool unbuffered_errors, vorn_ini_parser_callback callback, void* argument)
{
    if (!opened) return -1;
    temporarily unbuffered(compiler_globals.ini_parser_unbuffered_errors, unbuffered_errors);
    at_scope_end done([&] {
        vorn_ini_scanner_close();
        ini_scanner_globals = outer;
    });
    context context = { callback, argument };
    int result = vorn_ini_parse(&context);
    // One mistake does not take the settings below it away.
    for (int last = result; last == 1 && unbuffered_errors; last = vorn_ini_parse(&context)) skip_line(context);
    return result == 0 ? 0 : -1;
}

} // namespace

} // namespace ini_parsing

void vorn_ini_error(ini_parsing::context*, const char* message)
{
    const char* file = vorn_ini_current_filename();
    int line = ini_scanner_globals.token_lineno;
    if (compiler_globals.ini_parser_unbuffered_errors)
        fprintf(stderr, "QEL:  %s in %s on line %d\n", message, file, line);
    else
        vorn_error(E_WARNING, "%s in %s on line %d\n", message, file, line);
}

int vorn_parse_ini_file(vorn_file_handle* handle, bool unbuffered_errors, int scanner_mode, vorn_ini_parser_callback callback, void* argument)
{
    vorn_ini_scanner_globals outer = ini_scanner_globals;
    on_bailout close_it([=] { // a stream goes with its request
        if (handle->kind == VORN_SCRIPT_BY_FILE && handle->handle.fp) fclose(handle->handle.fp);
    });
    bool opened = vorn_ini_scanner_open_file(handle, scanner_mode) == 0;
    int result = ini_parsing::parse(opened, outer, unbuffered_errors, callback, argument);
    if (opened) vorn_file_handle_dtor(handle);
    return result;
}

int vorn_parse_ini_string(const char* text, bool unbuffered_errors, int scanner_mode, vorn_ini_parser_callback callback, void* argument)
{
    vorn_ini_scanner_globals outer = ini_scanner_globals;
    bool opened = vorn_ini_scanner_open_string(text, scanner_mode) == 0;
    return ini_parsing::parse(opened, outer, unbuffered_errors, callback, argument);
}
