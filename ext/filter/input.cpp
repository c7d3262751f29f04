/* The request's variables on their way in: a copy of each as it came is kept for filter_input() and its relatives, and what the superglobals
   receive goes through the configured default filter.

   The copies are made from the first variable of a source on and live until the request ends. */
#include <span>
#include <string.h>

#include "Vorn/api/argument_errors.h"
#include "Vorn/base/convert.h"
#include "Vorn/compiler/auto_globals.h"
#include "ext/filter/filter.h"
#include "main/globals.h"
#include "main/request_variables.h"
#include "main/sapi.h"

namespace {

/// Whether a cookie of this name came before. The first one has the most specific path and wins.
bool has_cookie(const char* name)
{
    const qval& cookies = core_globals.http_globals[QEL_TRACK_COOKIE];
    if (cookies.type != QVAL_TYPE_ARRAY) return false;
    const string_ref key(vorn_string_from_text(name + strspn(name, " ")));
    for (char& character : std::span(key->val, key->len))
        if (character == ' ' || character == '.') character = '_'; // as it is stored
    return vorn_symtable_find(cookies.arr, key);
}

unsigned filter_input_hook(int source, const char* name, char** buffer, size_t length, size_t* new_length)
{
    qval* target = superglobal_of_source(source);
    qval value;
    qval_set_bytes(&value, *buffer, length);
    if (target) {
        qval* received = &filter_globals.received[source];
        const bool begins_anew = target->type == QVAL_TYPE_ARRAY && !target->arr->element_count; // a source can be read twice
        if (received->type == QVAL_TYPE_UNDEF || begins_anew) {
            qval empty;
            qval_set_new_array(&empty, 0);
            filter_replace(received, empty);
        }
        if (source == SAPI_SOURCE_COOKIE && has_cookie(name)) {
            qval_release(&value);
            return 0;
        }
        qval copy;
        qval_copy(&copy, &value);
        qel_register_variable_ex(name, &copy, received);
    }
    if (length && filter_globals.default_filter != FILTER_UNSAFE_RAW) {
        qval_release(&value);
        qval_set_bytes(&value, *buffer, length); // filters write to it
        filter_apply(&value, filter_globals.default_filter, filter_globals.default_filter_flags, nullptr);
    }
    if (target) {
        qel_register_variable_ex(name, &value, target);
        return 0;
    }
    if (source == SAPI_SOURCE_STRING) { // whoever asks wants text, also from a filter that makes numbers
        convert_to_string(&value);
        _efree(*buffer);
        *buffer = _estrndup(value.str->val, value.str->len);
        if (new_length) *new_length = value.str->len;
    }
    qval_release(&value);
    return source == SAPI_SOURCE_STRING;
}

unsigned filter_input_init_hook()
{
    for (qval& received : filter_globals.received) qval_set_undef(&received);
    return 0;
}

} // namespace

vorn_array* filter_get_storage(int64_t source)
{
    qval* storage = source >= 0 && source <= INPUT_SERVER ? &filter_globals.received[source] : nullptr;
    if (!storage || source == SAPI_SOURCE_STRING) {
        vorn_argument_value_error(1, "must be an INPUT_* constant");
        return nullptr;
    }
    if (source == INPUT_SERVER) vorn_is_auto_global_str(VORN_LITERAL("_SERVER"));
    if (source == INPUT_ENV) {
        vorn_is_auto_global_str(VORN_LITERAL("_ENV"));
        if (storage->type == QVAL_TYPE_UNDEF) storage = &core_globals.http_globals[QEL_TRACK_ENV];
    }
    return storage->type == QVAL_TYPE_ARRAY ? storage->arr : nullptr;
}

void filter_install_input_hooks()
{
    filter_input_init_hook();
    sapi_register_input_filter(filter_input_hook, filter_input_init_hook);
}

void filter_forget_input()
{
    for (qval& received : filter_globals.received) qval_clear(&received);
}
