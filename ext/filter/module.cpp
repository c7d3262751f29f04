/* The "filter" module: its record, constants, directives, the table of filters and the script functions. */
#include <optional>
#include <stdlib.h>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/constants.h"
#include "Vorn/api/function.h"
#include "Vorn/api/ini.h"
#include "Vorn/base/convert.h"
#include "ext/filter/filter.h"
#include "ext/standard/core/info.h"
#include "main/globals.h"

filter_globals_record filter_globals = { .received = {}, .default_filter = FILTER_UNSAFE_RAW, .default_filter_flags = 0 };

const filter_entry filter_table[filter_count] = {
    { "int", FILTER_VALIDATE_INT, filter_int },
    { "boolean", FILTER_VALIDATE_BOOLEAN, filter_boolean },
    { "float", FILTER_VALIDATE_FLOAT, filter_float },
    { "validate_regexp", FILTER_VALIDATE_REGEXP, filter_validate_regexp },
    { "validate_domain", FILTER_VALIDATE_DOMAIN, filter_validate_domain },
    { "validate_url", FILTER_VALIDATE_URL, filter_validate_url },
    { "validate_email", FILTER_VALIDATE_EMAIL, filter_validate_email },
    { "validate_ip", FILTER_VALIDATE_IP, filter_validate_ip },
    { "validate_mac", FILTER_VALIDATE_MAC, filter_validate_mac },
    { "string", FILTER_SANITIZE_STRING, filter_string },
    { "stripped", FILTER_SANITIZE_STRIPPED, filter_string },
    { "encoded", FILTER_SANITIZE_ENCODED, filter_encoded },
    { "special_chars", FILTER_SANITIZE_SPECIAL_CHARS, filter_special_chars },
    { "full_special_chars", FILTER_SANITIZE_FULL_SPECIAL_CHARS, filter_full_special_chars },
    { "unsafe_raw", FILTER_UNSAFE_RAW, filter_unsafe_raw },
    { "email", FILTER_SANITIZE_EMAIL, filter_email },
    { "url", FILTER_SANITIZE_URL, filter_url },
    { "number_int", FILTER_SANITIZE_NUMBER_INT, filter_number_int },
    { "number_float", FILTER_SANITIZE_NUMBER_FLOAT, filter_number_float },
    { "add_slashes", FILTER_SANITIZE_ADD_SLASHES, filter_add_slashes },
    { "callback", FILTER_CALLBACK, filter_callback },
};

namespace {

bool is_array(const qval* definition) { return definition && definition->type == QVAL_TYPE_ARRAY; }

/// The flags that count for a variable which is not there.
int64_t flags_of(qval* definition)
{
    qval* flags = is_array(definition) ? filter_option(definition, "flags") : definition;
    return flags ? qval_get_long(flags) : 0;
}
void set_missing(qval* result, qval* definition)
{
    if (flags_of(definition) & FILTER_NULL_ON_FAILURE) qval_set_bool(result, false);
}

// --- Script functions

bool filter_has_var(int64_t source, vorn_string* name)
{
    vorn_array* storage = filter_get_storage(source);
    return storage && vorn_hash_exists(storage, name);
}

void filter_input(int64_t source, vorn_string* name, std::optional<int64_t> filter, qval* definition, qval* return_value)
{
    if (filter && !filter_is_known(*filter)) return qval_set_bool(return_value, false);
    vorn_array* storage = filter_get_storage(source);
    if (executor_globals.exception) return;
    if (qval* value = storage ? vorn_hash_find(storage, name) : nullptr) {
        qval_copy_deref(return_value, value);
        return filter_call(return_value, filter.value_or(FILTER_DEFAULT), definition, FILTER_REQUIRE_SCALAR);
    }
    qval* options = is_array(definition) ? filter_option(definition, "options") : nullptr;
    if (qval* replacement = filter_option(options, "default")) return qval_copy(return_value, replacement);
    set_missing(return_value, definition);
}

void filter_var(qval* value, std::optional<int64_t> filter, qval* definition, qval* return_value)
{
    if (filter && !filter_is_known(*filter)) return qval_set_bool(return_value, false);
    qval_copy_deref(return_value, value);
    filter_call(return_value, filter.value_or(FILTER_DEFAULT), definition, FILTER_REQUIRE_SCALAR);
}

/// Filters what the definition names, or everything when it is a filter's id. `input` is held by the caller.
void filter_array_apply(vorn_array* input, qval* definition, bool add_empty, qval* return_value)
{
    if (!is_array(definition)) {
        qval id;
        qval_set_int(&id, definition ? definition->lval : FILTER_DEFAULT);
        qval_set_array(return_value, vorn_array_hold(input));
        return filter_call(return_value, -1, &id, FILTER_REQUIRE_ARRAY);
    }
    qval_set_new_array(return_value, definition->arr->element_count);
    for (auto [h, key, entry] : followed_elements(definition->arr)) {
        if (!key) return vorn_argument_type_error(2, "must contain only string keys");
        if (!key->len) return vorn_argument_value_error(2, "cannot contain empty keys");
        qval result;
        if (qval* value = vorn_hash_find_ind(input, key)) {
            qval own_entry;
            qval_copy_deref(&own_entry, entry);
            qval_copy_deref(&result, value);
            filter_call(&result, -1, &own_entry, FILTER_REQUIRE_SCALAR);
            qval_release(&own_entry);
        } else if (add_empty)
            qval_set_null(&result);
        else
            continue;
        vorn_hash_update(return_value->arr, key, &result);
        if (executor_globals.exception) return;
    }
}

void filter_input_array(int64_t source, qval* definition, std::optional<bool> add_empty, qval* return_value)
{
    if (definition && !is_array(definition) && !filter_is_known(definition->lval)) return qval_set_bool(return_value, false);
    vorn_array* storage = filter_get_storage(source);
    if (executor_globals.exception) return;
    if (!storage) return set_missing(return_value, definition);
    filter_array_apply(array_ref(vorn_array_hold(storage)), definition, add_empty.value_or(true), return_value);
}

void filter_var_array(vorn_array* array, qval* definition, std::optional<bool> add_empty, qval* return_value)
{
    if (definition && !is_array(definition) && !filter_is_known(definition->lval)) return qval_set_bool(return_value, false);
    filter_array_apply(array, definition, add_empty.value_or(true), return_value);
}

vorn_array* filter_list()
{
    vorn_array* names = vorn_new_packed_array(filter_count);
    for (const filter_entry& entry : filter_table) qval_set_text(vorn_packed_next(names), entry.name);
    return names;
}

constexpr vorn_function_entry functions[] = {
    fn<"filter_has_var(int $input_type, string $var_name): bool", filter_has_var>,
    fn<"filter_input(int $type, string $var_name, int $filter = FILTER_DEFAULT, array|int $options = 0): mixed", filter_input>,
    fn<"filter_var(mixed $value, int $filter = FILTER_DEFAULT, array|int $options = 0): mixed", filter_var>,
    fn<"filter_input_array(int $type, array|int $options = FILTER_DEFAULT, bool $add_empty = true): array|false|null", filter_input_array>,
    fn<"filter_var_array(array $array, array|int $options = FILTER_DEFAULT, bool $add_empty = true): array|false|null", filter_var_array>,
    fn<"filter_list(): array", filter_list>,
    fn<"filter_id(string $name): int|false", filter_id>,
    {},
};

// --- The module

#define CONSTANT(name, value) { #name, value },
constexpr constant_row constants[] = { FILTER_CONSTANTS(CONSTANT) };

int on_default_filter(vorn_ini_entry*, vorn_string* new_value, void*, void*, void*, int)
{
    filter_globals.default_filter = FILTER_UNSAFE_RAW;
    if (!new_value || !new_value->len) return 0;
    for (const filter_entry& entry : filter_table)
        if (!strcasecmp(new_value->val, entry.name)) {
            filter_globals.default_filter = entry.id;
            return 0;
        }
    vorn_error(E_WARNING, "filter.default: there is no filter \"%s\"", new_value->val);
    return 0;
}
int on_default_flags(vorn_ini_entry*, vorn_string* new_value, void*, void*, void*, int)
{
    filter_globals.default_filter_flags = new_value ? int32_t(strtol(new_value->val, nullptr, 10)) : int64_t(FILTER_FLAG_NO_ENCODE_QUOTES);
    return 0;
}
const vorn_ini_entry_def directives[] = {
    VORN_INI_ROW("filter.default", "unsafe_raw", VORN_INI_SYSTEM | VORN_INI_PERDIR, on_default_filter, nullptr),
    VORN_INI_ROW("filter.default_flags", nullptr, VORN_INI_SYSTEM | VORN_INI_PERDIR, on_default_flags, nullptr),
    {},
};

int start_module(int, int module_number)
{
    if (vorn_register_ini_entries(directives, module_number) != 0) return -1;
    register_constants(constants, module_number);
    filter_install_input_hooks();
    return 0;
}
int stop_module(int, int module_number)
{
    vorn_unregister_ini_entries(module_number);
    return 0;
}
int stop_request(int, int)
{
    filter_forget_input();
    return 0;
}

void print_info(vorn_module_entry* module)
{
    qel_info_print_table_start();
    qel_info_print_table_row(2, "Input Validation and Filtering", "enabled");
    qel_info_print_table_end();
    display_ini_entries(module);
}

} // namespace

vorn_module_entry filter_module_entry = {
    .size = sizeof(vorn_module_entry),
    .vorn_api = VORN_MODULE_API_NO,
    .name = "filter",
    .functions = functions,
    .module_startup_func = start_module,
    .module_shutdown_func = stop_module,
    .request_shutdown_func = stop_request,
    .info_func = print_info,
    .version = QEL_VERSION,
    .build_id = VORN_MODULE_BUILD_ID,
};
