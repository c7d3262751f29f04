/* What the request brings with it, as script arrays: $_GET, $_POST, $_COOKIE, $_SERVER, $_ENV, $_REQUEST and $_FILES.

   Names and values come from outside. A name is changed where it could not be a variable ("a.b" becomes "a_b"), and "a[b][]" builds
   arrays; depth and number are limited, because each element costs far more memory than the bytes that ask for it. */
#include "main/request_variables.h"

#include <ctype.h>
#include <string.h>
#include <unistd.h>

#include <initializer_list>

#include "Vorn/api/classes.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/smart_str.h"
#include "Vorn/compiler/auto_globals.h"
#include "main/errors.h"
#include "main/globals.h"
#include "main/sapi.h"
#include "main/streams/stream.h"
#include "main/url.h"

// --- One variable

namespace {

bool starts_with(const char* text, const char* prefix) { return !strncmp(text, prefix, strlen(prefix)); }

/// Browsers accept cookies of these names only from the host itself over TLS, so no other name may turn into one.
bool forges_protected_name(const char* name, const char* received)
{
    for (const char* prefix : { "__Host-", "__Secure-" })
        if (starts_with(name, prefix) && !starts_with(received, prefix)) return true;
    return false;
}

/// The running function's variables, when they are a table.
vorn_array* running_symbol_table()
{
    vorn_execute_data* frame = executor_globals.current_execute_data;
    while (frame && !vorn_frame_runs_user_code(frame)) frame = frame->prev_execute_data;
    return frame && frame->This.type_info & VORN_CALL_HAS_SYMBOL_TABLE ? frame->symbol_table : nullptr;
}

bool is_reserved(const char* name, const vorn_array* target)
{
    if (!strcmp(name, "GLOBALS")) return target == &executor_globals.symbol_table;
    if (strcmp(name, "this") || target != running_symbol_table()) return false;
    vorn_throw_error(nullptr, "Cannot re-assign $this");
    return true;
}

void replace(char* text, const char* unwanted)
{
    for (; *text; text++)
        if (strchr(unwanted, *text)) *text = '_';
}

/// The array under this key, made when there is none; a null key appends. Null when the array is full.
vorn_array* enter(vorn_array* table, const char* key)
{
    qval* element = key ? vorn_symtable_str_find(table, key, strlen(key)) : nullptr;
    if (element) element = qval_follow_indirect(element);
    if (element && element->type == QVAL_TYPE_ARRAY) return vorn_array_separate(element);
    qval array;
    qval_set_new_array(&array, 0);
    if (element) {
        qval_replace(element, &array);
        return array.arr;
    }
    if (!(key ? vorn_symtable_str_update(table, key, strlen(key), &array) : vorn_hash_next_index_insert(table, &array))) {
        qval_release(&array);
        return nullptr;
    }
    return array.arr;
}

void store(vorn_array* table, const char* key, qval* value)
{
    const qval& cookies = core_globals.http_globals[QEL_TRACK_COOKIE];
    if (!key) {
        if (!vorn_hash_next_index_insert(table, value)) qval_release(value);
        return;
    }
    qval* existing = vorn_symtable_str_find(table, key, strlen(key));
    if (existing && cookies.type == QVAL_TYPE_ARRAY && table == cookies.arr) { // the most specific path comes first
        qval_release(value);
        return;
    }
    if (existing && existing->type == QVAL_TYPE_INDIRECT)
        qval_replace(existing->indirect, value);
    else
        vorn_symtable_str_update(table, key, strlen(key), value);
}

/// Stores under `name`, whose brackets lead into arrays. Changes the text. False: the value was not taken.
bool store_by_name(char* name, const char* received, vorn_array* target, qval* value)
{
    char* bracket = strchr(name, '[');
    if (bracket) *bracket = 0;
    replace(name, " .");
    if (!*name || forges_protected_name(name, received) || is_reserved(name, target)) return false;

    vorn_array* table = target;
    const char* key = name;
    for (int64_t level = 1; bracket; level++) {
        if (level > core_globals.max_input_nesting_level) {
            vorn_string* base = vorn_string_from_text(name);
            vorn_symtable_del(target, base);
            vorn_string_release(base);
            if (!core_globals.display_errors)
                qel_error_docref(nullptr, E_WARNING,
                    "Input variable nesting level exceeded %ld. To increase the limit change max_input_nesting_level in qel.ini.",
                    core_globals.max_input_nesting_level);
            return false;
        }
        char* next = bracket + 1;
        if (isspace(static_cast<unsigned char>(*next))) next++;
        char* end = strchr(next, ']');
        if (!end) {
            if (level > 1) break; // a[b][c is a[b]
            *bracket = '_';
            replace(bracket, " .[");
            if (forges_protected_name(name, received)) return false;
            break;
        }
        table = enter(table, key);
        if (!table) return false;
        key = end == next ? nullptr : next;
        *end = 0;
        bracket = end[1] == '[' ? end + 1 : nullptr;
    }
    store(table, key, value);
    return true;
}

} // namespace

void qel_register_variable_ex(const char* name, qval* value, qval* array)
{
    bool stored = false;
    if (array && array->type == QVAL_TYPE_ARRAY) {
        while (*name == ' ') name++;
        char* copy = _estrdup(name);
        stored = store_by_name(copy, name, array->arr, value);
        _efree(copy);
    }
    if (!stored) qval_release(value);
}

void qel_register_variable_safe(const char* name, const char* text, size_t length, qval* array)
{
    qval value;
    qval_set_bytes(&value, text, length);
    qel_register_variable_ex(name, &value, array);
}

void qel_register_variable(const char* name, const char* text, qval* array) { qel_register_variable_safe(name, text, strlen(text), array); }

qval* superglobal_of_source(int source)
{
    switch (source) {
    case SAPI_SOURCE_POST: return &core_globals.http_globals[QEL_TRACK_POST];
    case SAPI_SOURCE_GET: return &core_globals.http_globals[QEL_TRACK_GET];
    case SAPI_SOURCE_COOKIE: return &core_globals.http_globals[QEL_TRACK_COOKIE];
    case SAPI_SOURCE_ENV: return &core_globals.http_globals[QEL_TRACK_ENV];
    case SAPI_SOURCE_SERVER: return &core_globals.http_globals[QEL_TRACK_SERVER];
    default: return nullptr;
    }
}

void register_request_variable(int source, const char* name, const char* bytes, size_t length, qval* array)
{
    char* value = _estrndup(bytes, length); // the filter may put another one in its place
    if (sapi_module.input_filter(source, name, &value, length, &length)) qel_register_variable_safe(name, value, length, array);
    _efree(value);
}

// --- Query strings, cookies and forms

namespace {

void warn_about_number()
{
    qel_error_docref(
        nullptr, E_WARNING, "Input variables exceeded %ld. To increase the limit change max_input_vars in qel.ini.", core_globals.max_input_vars);
}

/// Cuts the text at the separators and registers the pairs. Changes the text.
void register_pairs(int source, char* text, const char* separators, qval* array)
{
    const bool cookies = source == SAPI_SOURCE_COOKIE;
    int64_t count = 0;
    char* rest;
    for (char* name = strtok_r(text, separators, &rest); name; name = strtok_r(nullptr, separators, &rest)) {
        while (cookies && isspace(static_cast<unsigned char>(*name))) name++;
        char* value = strchr(name, '=');
        if (cookies && (!*name || value == name)) continue;
        if (++count > core_globals.max_input_vars) {
            warn_about_number();
            return;
        }
        size_t length = 0;
        if (value) {
            *value++ = 0;
            length = cookies ? qel_raw_url_decode(value, strlen(value)) : qel_url_decode(value, strlen(value));
        }
        if (!cookies) qel_url_decode(name, strlen(name));
        register_request_variable(source, name, value ? value : "", length, array);
    }
}

/// Puts a new array into the slot of a superglobal.
qval* renew(qval* slot)
{
    qval array;
    qval_set_new_array(&array, 0);
    qval_replace(slot, &array);
    return slot;
}

} // namespace

void qel_default_treat_data(int source, char* text, qval* array)
{
    if (source > SAPI_SOURCE_STRING) return;
    if (source != SAPI_SOURCE_STRING) array = renew(superglobal_of_source(source));
    if (source == SAPI_SOURCE_POST) {
        sapi_handle_post(array);
        return;
    }
    if (source != SAPI_SOURCE_STRING) {
        const char* data = source == SAPI_SOURCE_GET ? sapi_globals.request.query_string : sapi_globals.request.cookie_data;
        text = data ? _estrdup(data) : nullptr;
    }
    if (!text) return;
    register_pairs(source, text, source == SAPI_SOURCE_COOKIE ? ";" : core_globals.arg_separator_input, array);
    _efree(text);
}

void qel_std_post_handler(char*, qval* array)
{
    constexpr size_t block_size = 8192;
    qel_stream* body = sapi_globals.request.request_body;
    if (!body || _qel_stream_seek(body, 0, SEEK_SET) != 0) return;
    smart_string data = {};
    size_t start = 0; // of the pair being read
    int64_t count = 0;
    for (bool more = true; more;) {
        size_t searched = data.len;
        const ssize_t length = _qel_stream_read(body, smart_string_extend(&data, block_size), block_size);
        more = length > 0;
        data.len = searched + (more ? size_t(length) : 0);
        while (start < data.len) {
            char* pair = data.c + start;
            auto* end = static_cast<char*>(memchr(data.c + searched, '&', data.len - searched));
            if (!end && more) break; // the rest of the pair is still to come
            if (!end) end = data.c + data.len;
            start = searched = size_t(end - data.c) + 1;
            auto* equals = static_cast<char*>(memchr(pair, '=', size_t(end - pair)));
            char* value = equals ? equals + 1 : end;
            const size_t value_length = qel_url_decode(value, size_t(end - value));
            qel_url_decode(pair, size_t((equals ? equals : end) - pair));
            if (!*pair) continue;
            register_request_variable(SAPI_SOURCE_POST, pair, value, value_length, array);
            if (++count > core_globals.max_input_vars) {
                warn_about_number();
                more = false;
                break;
            }
        }
        data.len = start < data.len ? data.len - start : 0; // only the unfinished pair is kept
        memmove(data.c, data.c + start, data.len);
        start = 0;
    }
    smart_string_free(&data);
}

unsigned qel_default_input_filter(int, const char*, char**, size_t length, size_t* new_length)
{
    if (new_length) *new_length = length;
    return 1;
}

// --- Superglobals

namespace {

/// Whether the setting (variables_order, request_order) names this source by its letter.
bool names(const char* order, char letter) { return order && (strchr(order, letter) || strchr(order, letter | 0x20)); }

/// Makes the slot's array visible under its name.
void publish(vorn_string* name, const qval* slot)
{
    qval copy;
    qval_copy(&copy, slot);
    vorn_hash_update(&executor_globals.symbol_table, name, &copy);
}

template <sapi_source Source, char Letter> bool create_parsed(vorn_string* name)
{
    qval* slot = superglobal_of_source(Source);
    bool wanted = names(core_globals.variables_order, Letter);
    if (Source == SAPI_SOURCE_POST) {
        const char* method = sapi_globals.request.request_method;
        wanted = wanted && method && !strcasecmp(method, "POST");
    }
    if (wanted)
        sapi_module.treat_data(Source, nullptr, nullptr);
    else
        renew(slot);
    publish(name, slot);
    return false;
}

/// The request header "Proxy" arrives as HTTP_PROXY, which programs take for their own proxy setting.
void restore_http_proxy(qval* array)
{
    if (!vorn_hash_str_find(array->arr, VORN_LITERAL("HTTP_PROXY"))) return;
    qval value;
    if (const char* own = getenv("HTTP_PROXY")) {
        qval_set_text(&value, own);
        vorn_hash_str_update(array->arr, VORN_LITERAL("HTTP_PROXY"), &value);
    } else
        vorn_hash_str_del(array->arr, VORN_LITERAL("HTTP_PROXY"));
}

void add_arguments(qval* server)
{
    if (!sapi_globals.request.argc) {
        qel_build_argv(sapi_globals.request.query_string, server);
        return;
    }
    for (int number : { VORN_STR_ARGV, VORN_STR_ARGC }) {
        vorn_string* name = vorn_known_string(number);
        qval* variable = vorn_hash_find_ind(&executor_globals.symbol_table, name);
        if (!variable) continue;
        qval copy;
        qval_copy_deref(&copy, variable);
        vorn_hash_update(server->arr, name, &copy);
    }
}

void fill_server(qval* server)
{
    if (sapi_module.register_server_variables) sapi_module.register_server_variables(server);
    const sapi_request_record& request = sapi_globals.request;
    if (request.auth_user) qel_register_variable("QEL_AUTH_USER", request.auth_user, server);
    if (request.auth_password) qel_register_variable("QEL_AUTH_PW", request.auth_password, server);
    if (request.auth_digest) qel_register_variable("QEL_AUTH_DIGEST", request.auth_digest, server);
    const double time = sapi_get_request_time();
    qval value;
    qval_set_double(&value, time);
    qel_register_variable_ex("REQUEST_TIME_FLOAT", &value, server);
    qval_set_int(&value, int64_t(time));
    qel_register_variable_ex("REQUEST_TIME", &value, server);
    if (core_globals.register_argc_argv) add_arguments(server);
}

/// `Fill` puts the variables into the new array.
template <qel_track Track, char Letter, auto& Fill> bool create_filled(vorn_string* name)
{
    qval* slot = renew(&core_globals.http_globals[Track]);
    if (names(core_globals.variables_order, Letter)) {
        Fill(slot);
        restore_http_proxy(slot);
    }
    publish(name, slot);
    return false;
}

void merge(vorn_array* target, vorn_array* source)
{
    for (auto [h, key, value] : followed_elements(source)) {
        qval* existing = key ? vorn_hash_find(target, key) : vorn_hash_index_find(target, h);
        if (existing && existing->type == QVAL_TYPE_ARRAY && value->type == QVAL_TYPE_ARRAY) {
            merge(vorn_array_separate(existing), value->arr);
            continue;
        }
        qval copy;
        qval_copy(&copy, value);
        store_under(target, h, key, &copy);
    }
}

bool create_request(vorn_string* name)
{
    qval all;
    qval_set_new_array(&all, 0);
    const char* order = core_globals.request_order ? core_globals.request_order : core_globals.variables_order;
    static constexpr char letters[] = "PGC"; // in the order of the slots
    bool merged[3] = {};
    for (; order && *order; order++) {
        const char* letter = strchr(letters, toupper(static_cast<unsigned char>(*order)));
        if (!letter || merged[letter - letters]) continue;
        merged[letter - letters] = true;
        merge(all.arr, core_globals.http_globals[letter - letters].arr);
    }
    vorn_hash_update(&executor_globals.symbol_table, name, &all);
    return false;
}

bool create_files(vorn_string* name)
{
    qval* slot = &core_globals.http_globals[QEL_TRACK_FILES];
    if (slot->type != QVAL_TYPE_ARRAY) renew(slot);
    publish(name, slot);
    return false;
}

void import_environment(qval* array)
{
    for (char** variable = environ; variable && *variable; variable++) {
        const size_t length = strcspn(*variable, "= .[");
        if (!length || (*variable)[length] != '=') continue;
        qval value;
        qval_set_text(&value, *variable + length + 1);
        vorn_symtable_str_update(array->arr, *variable, length, &value);
    }
}

} // namespace

void (*qel_import_environment_variables)(qval* array) = import_environment;

void qel_build_argv(const char* query, qval* array)
{
    qval arguments, count;
    qval_set_new_array(&arguments, 0);
    const sapi_request_record& request = sapi_globals.request;
    const auto append = [&](const char* text, size_t length) {
        qval word;
        qval_set_bytes(&word, text, length);
        vorn_hash_next_index_insert(arguments.arr, &word);
    };
    for (int i = 0; i < request.argc; i++) append(request.argv[i], strlen(request.argv[i]));
    for (const char* word = request.argc || !query || !*query ? nullptr : query; word;) {
        const size_t length = strcspn(word, "+");
        append(word, length);
        word = word[length] ? word + length + 1 : nullptr;
    }
    qval_set_int(&count, arguments.arr->element_count);
    vorn_string *argv = vorn_known_string(VORN_STR_ARGV), *argc = vorn_known_string(VORN_STR_ARGC);
    for (vorn_array* target :
        { request.argc ? &executor_globals.symbol_table : nullptr, array && array->type == QVAL_TYPE_ARRAY ? array->arr : nullptr }) {
        if (!target) continue;
        qval_hold(&arguments);
        vorn_hash_update(target, argv, &arguments);
        vorn_hash_update(target, argc, &count);
    }
    qval_release(&arguments);
}

int qel_hash_environment()
{
    for (qval& slot : core_globals.http_globals) qval_set_undef(&slot);
    vorn_activate_auto_globals();
    if (core_globals.register_argc_argv) qel_build_argv(sapi_globals.request.query_string, &core_globals.http_globals[QEL_TRACK_SERVER]);
    return 0;
}

void qel_startup_auto_globals()
{
    const struct {
        const char* name;
        bool may_wait; // until compiled code names it
        vorn_auto_global_callback create;
    } variables[] = {
        { "_GET", false, create_parsed<SAPI_SOURCE_GET, 'G'> },
        { "_POST", false, create_parsed<SAPI_SOURCE_POST, 'P'> },
        { "_COOKIE", false, create_parsed<SAPI_SOURCE_COOKIE, 'C'> },
        { "_SERVER", true, create_filled<QEL_TRACK_SERVER, 'S', fill_server> },
        { "_ENV", true, create_filled<QEL_TRACK_ENV, 'E', qel_import_environment_variables> },
        { "_REQUEST", true, create_request },
        { "_FILES", false, create_files },
    };
    for (const auto& variable : variables)
        vorn_register_auto_global(vorn_string_init_interned(variable.name, strlen(variable.name), true),
            variable.may_wait && core_globals.auto_globals_jit, variable.create);
}
