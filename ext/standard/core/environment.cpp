/* Environment variables, which a script changes for its own request only, and the options of its command line. */
#include <ctype.h>
#include <iconv.h>
#include <stdlib.h>
#include <time.h>
#include <unistd.h>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/builders.h"
#include "Vorn/api/function.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/owned.h"
#include "Vorn/compiler/auto_globals.h"
#include "ext/standard/core/core.h"
#include "main/basedir.h"
#include "main/errors.h"
#include "main/options.h"
#include "main/request_variables.h"
#include "main/sapi.h"

namespace {

// --- Environment

/// The C library goes on using the text that putenv() gets, so it comes from the system allocator and stays until the old one is back.
struct changed_variable {
    char* previous; // "NAME=VALUE" from before the request, the environment's own text; null: there was none
    char* assignment;
    char* name;
};

void forget(changed_variable* variable)
{
    free(variable->assignment);
    free(variable->name);
    free(variable);
}

void restore(qval* slot)
{
    auto* variable = static_cast<changed_variable*>(slot->ptr);
    if (variable->previous)
        putenv(variable->previous);
    else
        unsetenv(variable->name);
    if (strcmp(variable->name, "TZ") == 0) tzset();
    forget(variable);
}

char* find_in_environment(const char* name, size_t length)
{
    for (char** entry = environ; entry && *entry; entry++)
        if (strncmp(*entry, name, length) == 0 && (*entry)[length] == '=') return *entry;
    return nullptr;
}

/// Variables that name code to load are read by libraries of this process at their first use. That has to come before the script's change.
void let_libraries_read(std::string_view name)
{
    if (name.starts_with("OPENSSL_") && qel_before_openssl_putenv) qel_before_openssl_putenv();
    if (name != "GCONV_PATH" && name != "LOCPATH") return;
    if (const iconv_t conversion = iconv_open("UTF-16", "ISO-8859-15"); conversion != iconv_t(-1)) iconv_close(conversion);
}

/// Servers import what they have made of the request: that may be older than the script's changes, and hold more than texts.
void import_current_environment(qval* result)
{
    qval_set_new_array(result, 0);
    qel_import_environment_variables(result);
    for (const vorn_element entry : elements(&basic_globals.changed_environment)) {
        const auto* variable = static_cast<const changed_variable*>(entry.val.ptr);
        const char* equals = strchr(variable->assignment, '=');
        qval value;
        if (equals)
            qval_set_text(&value, equals + 1);
        else
            qval_set_null(&value);
        vorn_symtable_str_update(result->arr, variable->name, strlen(variable->name), &value);
    }
    vorn_hash_apply(
        result->arr, [](qval* value) -> int { return qval_deref(value)->type == QVAL_TYPE_STRING ? VORN_HASH_APPLY_KEEP : VORN_HASH_APPLY_REMOVE; });
}

void get_variable(vorn_string* name, bool local_only, qval* result)
{
    if (!name) return import_current_environment(result);
    if (char* value = local_only ? nullptr : sapi_getenv(name->val, name->len)) {
        qval_set_new_string(result, vorn_string_from_text(value));
        _efree(value);
    } else if (const char* value = getenv(name->val))
        qval_set_new_string(result, vorn_string_from_text(value));
    else
        qval_set_bool(result, false);
}

bool put_variable(vorn_string* assignment)
{
    const char* equals = strchr(assignment->val, '=');
    if (!assignment->len || equals == assignment->val) {
        vorn_argument_value_error(1, "must have a valid syntax");
        return false;
    }
    const size_t length = equals ? size_t(equals - assignment->val) : strlen(assignment->val);
    const std::string_view name(assignment->val, length);
    if (basedir::is_set() && (name == "HOSTALIASES" || name == "RESOLV_HOST_CONF")) { // the C library looks up or prints what such a file says
        qel_error_docref(nullptr, E_WARNING, "open_basedir does not allow changing %.*s", int(length), name.data());
        return false;
    }
    let_libraries_read(name);
    vorn_hash_str_del(&basic_globals.changed_environment, assignment->val, length); // the value from before the request is back
    auto* variable = static_cast<changed_variable*>(__vorn_malloc(sizeof(changed_variable)));
    variable->assignment = vorn_strndup(assignment->val, assignment->len);
    variable->name = vorn_strndup(assignment->val, length);
    variable->previous = find_in_environment(variable->name, length);
    { // Noted first: what is not noted would stay for later requests.
        on_bailout drop_it([=] { forget(variable); });
        qval slot;
        qval_set_ptr(&slot, variable);
        vorn_hash_str_update(&basic_globals.changed_environment, variable->name, length, &slot);
    }
    if ((equals ? putenv(variable->assignment) : unsetenv(variable->name)) != 0) {
        vorn_hash_str_del(&basic_globals.changed_environment, assignment->val, length);
        return false;
    }
    if (strcmp(variable->name, "TZ") == 0) tzset();
    return true;
}

// --- Options

/// $_SERVER['argv'], or the global $argv. Null when there is no list.
vorn_array* find_arguments()
{
    qval* arguments = qel_server_variable("argv");
    if (!arguments) arguments = vorn_hash_str_find(&executor_globals.symbol_table, VORN_LITERAL("argv"));
    if (!arguments) return nullptr;
    arguments = qval_deref(qval_follow_indirect(arguments));
    return arguments->type == QVAL_TYPE_ARRAY ? arguments->arr : nullptr;
}

/// "name", "name:" (needs a value) or "name::" (may have one). Takes over the string.
qel_option long_option(vorn_string* text, char** name)
{
    size_t length = text->len;
    int colons = 0;
    while (colons < 2 && length > 1 && text->val[length - 1] == ':') {
        length--;
        colons++;
    }
    if (!colons && length && text->val[length - 1] == ':') {
        length--;
        colons = 1;
    }
    *name = _estrndup(text->val, length);
    vorn_string_release(text);
    return { 0, colons, *name };
}

/// Short options end at the first character that is none. The caller frees the names of the long ones, then the table.
qel_option* make_table(const vorn_string* short_options, const vorn_array* long_options)
{
    auto* table = static_cast<qel_option*>(_safe_emalloc(short_options->len + long_options->element_count + 1, sizeof(qel_option), 0));
    qel_option* option = table;
    for (const char* c = short_options->val; isascii(*c) && isalnum(*c); option++) {
        *option = { *c++, QEL_OPTION_FLAG, nullptr };
        while (*c == ':' && option->argument < QEL_OPTION_OPTIONAL_VALUE) {
            option->argument++;
            c++;
        }
    }
    for (vorn_element element : elements(long_options)) {
        char* name;
        *option++ = long_option(qval_get_string(&element.val), &name);
    }
    *option = { '-', 0, nullptr };
    return table;
}

void free_table(qel_option* table)
{
    for (qel_option* option = table; option->character != '-'; option++)
        if (option->name) _efree(const_cast<char*>(option->name));
    _efree(table);
}

/// An option given several times collects its values.
void add_option(vorn_array* result, const char* name, qval* value)
{
    const size_t length = strlen(name);
    qval* known = vorn_symtable_str_find(result, name, length);
    if (!known) {
        vorn_symtable_str_update(result, name, length, value);
        return;
    }
    if (known->type != QVAL_TYPE_ARRAY) {
        qval first;
        qval_copy_value(&first, known);
        vorn_hash_next_index_insert(qval_set_new_array(known, 2), &first);
    }
    vorn_hash_next_index_insert(known->arr, value);
}

vorn_array* get_options(vorn_string* short_options, vorn_array* long_options, reference rest_index)
{
    rest_index.set(int64_t(1));
    vorn_array* words = find_arguments();
    if (!words) return nullptr;
    vorn_array_hold(words); // turning an object into text runs script code
    auto** arguments = static_cast<char**>(_safe_emalloc(size_t(words->element_count) + 1, sizeof(char*), 0));
    int used = 0;
    for (auto [index, key, value] : followed_elements(words)) {
        const string_ref word(qval_get_string(value));
        arguments[used++] = _estrdup(word->val);
    }
    vorn_array_release(words);
    qel_option* table = make_table(short_options, long_options);

    vorn_array* result = vorn_new_array(0);
    qel_option_scan scan = { .argc = used, .argv = arguments, .options = table };
    for (int option; (option = qel_getopt(&scan)) != -1;) {
        if (!scan.option) continue;
        const char short_name[2] = { char(option), 0 };
        qval cell;
        if (scan.value)
            qval_set_new_string(&cell, vorn_string_from_text(scan.value));
        else
            qval_set_bool(&cell, false);
        add_option(result, option ? short_name : scan.option->name, &cell);
    }
    rest_index.set(int64_t(scan.index));
    free_table(table);
    while (used) _efree(arguments[--used]);
    _efree(arguments);
    return result;
}

} // namespace

qval* qel_server_variable(const char* name)
{
    vorn_is_auto_global_str("_SERVER", strlen("_SERVER")); // makes it when no code has named it yet
    qval* server = vorn_hash_str_find(&executor_globals.symbol_table, "_SERVER", strlen("_SERVER"));
    if (server) server = qval_deref(qval_follow_indirect(server));
    qval* value = server && server->type == QVAL_TYPE_ARRAY ? vorn_hash_str_find(server->arr, name, strlen(name)) : nullptr;
    return value ? qval_deref(value) : nullptr;
}

void (*qel_before_openssl_putenv)();

void qel_hide_changed_variables(bool hide)
{
    for (const vorn_element entry : elements(&basic_globals.changed_environment)) {
        const auto* variable = static_cast<const changed_variable*>(entry.val.ptr);
        char* text = hide ? variable->previous : strchr(variable->assignment, '=') ? variable->assignment : nullptr;
        if (text)
            putenv(text);
        else
            unsetenv(variable->name);
    }
}

int environment_rinit(int, int)
{
    _vorn_hash_init(&basic_globals.changed_environment, 1, restore, false);
    return 0;
}

int environment_rshutdown(int, int)
{
    vorn_hash_destroy(&basic_globals.changed_environment);
    return 0;
}

extern constexpr vorn_function_entry environment_functions[] = {
    fn<"getenv(?string $name = null, bool $local_only = false): array|string|false", get_variable>,
    fn<"putenv(string $assignment): bool", put_variable>,
    fn<"getopt(string $short_options, array $long_options = [], &$rest_index = null): array|false", get_options>,
    {},
};
