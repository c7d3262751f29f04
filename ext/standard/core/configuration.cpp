/* Directives in the hands of scripts, and configuration text read into arrays. */
#include "Vorn/api/argument_errors.h"
#include "Vorn/api/builders.h"
#include "Vorn/api/function.h"
#include "Vorn/api/ini.h"
#include "Vorn/api/modules.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/owned.h"
#include "Vorn/language/ini.h"
#include "Vorn/language/source.h"
#include "main/config_files.h"
#include "main/errors.h"
#include "main/globals.h"
#include "main/paths.h"

namespace {

/// A string that scripts can hold: those of the process are copied.
vorn_string* for_scripts(vorn_string* value)
{
    const bool of_the_process = value->header.type_info & VORN_PERSISTENT && !vorn_string_is_interned(value);
    return of_the_process ? vorn_string_init(value->val, value->len, false) : vorn_string_hold(value);
}

vorn_string* ini_get(vorn_string* option)
{
    vorn_string* value = vorn_ini_get_value(option);
    return value ? for_scripts(value) : nullptr;
}

bool change(vorn_string* option, vorn_string* value)
{
    return vorn_alter_ini_entry_ex(option, value, VORN_INI_USER, VORN_INI_STAGE_RUNTIME, false) == 0;
}

/// Directives that name a file to write or to load code from.
bool is_path_option(const vorn_string* option)
{
    static constexpr const char* names[] = { "error_log", "java.class.path", "java.home", "java.library.path", "mail.log", "vpopmail.directory" };
    for (const char* name : names)
        if (vorn_string_equals_bytes(option, name, strlen(name))) return true;
    return false;
}

vorn_string* ini_set(vorn_string* option, vorn_string* value)
{
    const bool restricted = core_globals.open_basedir && *core_globals.open_basedir;
    if (restricted && is_path_option(option) && qel_check_open_basedir(value->val) != 0) return nullptr;
    string_ref old(ini_get(option));
    return change(option, value) ? old.give_away() : nullptr;
}

void ini_restore(vorn_string* option) { vorn_restore_ini_entry(option, VORN_INI_STAGE_RUNTIME); }

void put_value(qval* cell, vorn_string* value)
{
    if (value)
        qval_set_string(cell, for_scripts(value));
    else
        qval_set_null(cell);
}

vorn_array* ini_get_all(vorn_string* extension, bool details)
{
    const vorn_module_entry* module = nullptr;
    if (extension) {
        module = static_cast<vorn_module_entry*>(vorn_hash_find_ptr(&module_registry, extension));
        if (!module) {
            qel_error_docref(nullptr, E_WARNING, "Extension \"%s\" cannot be found", extension->val);
            return nullptr;
        }
    }
    vorn_ini_sort_entries();
    vorn_array* result = vorn_new_array(0);
    for (vorn_element bucket : elements(executor_globals.ini_directives)) {
        const auto* entry = static_cast<vorn_ini_entry*>(bucket.val.ptr);
        if ((module && entry->module_number != module->module_number) || !*entry->name->val) continue;
        qval option, value;
        put_value(&value, entry->value);
        if (details) {
            qval global;
            put_value(&global, entry->modified ? entry->saved_value : entry->value);
            qval_set_new_array(&option, 3);
            vorn_hash_str_add_new(option.arr, VORN_LITERAL("global_value"), &global);
            vorn_hash_str_add_new(option.arr, VORN_LITERAL("local_value"), &value);
            add_assoc_long_ex(&option, VORN_LITERAL("access"), entry->modifiable);
        } else
            option = value;
        vorn_symtable_update(result, entry->name, &option);
    }
    return result;
}

void copy_configuration(qval* result, const qval* value)
{
    if (value->type != QVAL_TYPE_ARRAY) {
        put_value(result, value->str);
        return;
    }
    qval_set_new_array(result, value->arr->element_count);
    for (vorn_element element : elements(value->arr)) {
        qval copy;
        copy_configuration(&copy, &element.val);
        if (element.key)
            vorn_symtable_str_update(result->arr, element.key->val, element.key->len, &copy);
        else
            vorn_hash_index_update(result->arr, element.h, &copy);
    }
}

void get_cfg_var(vorn_string* option, qval* result)
{
    const qval* value = cfg_get_entry(option->val, option->len);
    if (value)
        copy_configuration(result, value);
    else
        qval_set_bool(result, false);
}

vorn_string* get_include_path()
{
    const char* path = vorn_ini_string(VORN_LITERAL("include_path"), 0);
    return path ? vorn_string_from_text(path) : nullptr;
}

vorn_string* set_include_path(path include_path)
{
    string_ref old(get_include_path());
    const string_ref option(vorn_string_from_text("include_path"));
    return change(option, include_path.string) ? old.give_away() : nullptr;
}

// --- Reading configuration text

/// An error handler can read other text meanwhile, so all state of a reading is here.
struct reading {
    vorn_array* result;
    vorn_array* section; // being filled; null: the result itself
};

/// "5", " 5", "+5" and "-5" name element 5 or -5 of the result, "05" does not.
bool is_integer_name(const vorn_string* name)
{
    int64_t integer;
    double number;
    if (name->val[0] > '9' || (name->val[0] == '0' && name->len > 1)) return false;
    return vorn_numeric_string(name->val, name->len, &integer, &number, false, nullptr) == QVAL_TYPE_LONG;
}

void take_element(vorn_array* target, const qval* key, qval* value, qval* offset)
{
    const bool is_integer = is_integer_name(key->str);
    const uint64_t index = is_integer ? uint64_t(vorn_atol(key->str->val, key->str->len)) : 0;
    qval* elements = is_integer ? vorn_hash_index_find(target, index) : vorn_hash_find(target, key->str);
    if (!elements || elements->type != QVAL_TYPE_ARRAY) {
        qval empty;
        qval_set_new_array(&empty, 0);
        elements = is_integer ? vorn_hash_index_update(target, index, &empty) : vorn_hash_update(target, key->str, &empty);
    }
    if (offset && (offset->type != QVAL_TYPE_STRING || offset->str->len)) {
        array_set_qval_key(elements->arr, offset, value); // adds a reference
        return;
    }
    qval copy;
    qval_copy(&copy, value);
    vorn_hash_next_index_insert(elements->arr, &copy);
}

void take_entry(qval* key, qval* value, qval* offset, int type, void* argument)
{
    const auto& state = *static_cast<reading*>(argument);
    vorn_array* target = state.section ? state.section : state.result;
    if (!value || type == VORN_INI_PARSER_SECTION) return;
    if (type == VORN_INI_PARSER_POP_ENTRY) {
        take_element(target, key, value, offset);
        return;
    }
    qval copy;
    qval_copy(&copy, value);
    vorn_symtable_update(target, key->str, &copy);
}

void take_entry_or_section(qval* key, qval* value, qval* offset, int type, void* argument)
{
    if (type != VORN_INI_PARSER_SECTION) {
        take_entry(key, value, offset, type, argument);
        return;
    }
    auto& state = *static_cast<reading*>(argument);
    qval section;
    state.section = qval_set_new_array(&section, 0);
    vorn_symtable_update(state.result, key->str, &section);
}

template <typename Parse> vorn_array* parse(bool process_sections, Parse run)
{
    reading state = { vorn_new_array(0), nullptr };
    if (run(process_sections ? take_entry_or_section : take_entry, &state) == 0) return state.result;
    vorn_array_release(state.result);
    return nullptr;
}

vorn_array* parse_ini_file(path filename, bool process_sections, std::optional<int64_t> scanner_mode)
{
    if (!filename.string->len) {
        vorn_argument_value_error(1, "cannot be empty");
        return nullptr;
    }
    return parse(process_sections, [&](vorn_ini_parser_callback callback, reading* state) {
        vorn_file_handle handle;
        vorn_stream_init_filename(&handle, filename);
        return vorn_parse_ini_file(&handle, false, int(scanner_mode.value_or(VORN_INI_SCANNER_NORMAL)), callback, state);
    });
}

vorn_array* parse_ini_string(vorn_string* text, bool process_sections, std::optional<int64_t> scanner_mode)
{
    if (text->len > INT32_MAX - VORN_SCANNER_PADDING) return nullptr;
    return parse(process_sections, [&](vorn_ini_parser_callback callback, reading* state) {
        return vorn_parse_ini_string(text->val, false, int(scanner_mode.value_or(VORN_INI_SCANNER_NORMAL)), callback, state);
    });
}

} // namespace

extern constexpr vorn_function_entry configuration_functions[] = {
    fn<"ini_get(string $option): string|false", ini_get>,
    fn<"ini_get_all(?string $extension = null, bool $details = true): array|false", ini_get_all>,
    fn<"ini_set(string $option, string $value): string|false", ini_set>,
    fn<"ini_alter(string $option, string $value): string|false", ini_set>,
    fn<"ini_restore(string $option): void", ini_restore>,
    fn<"get_cfg_var(string $option): array|string|false", get_cfg_var>,
    fn<"set_include_path(string $include_path): string|false", set_include_path>,
    fn<"get_include_path(): string|false", get_include_path>,
    fn<"parse_ini_file(string $filename, bool $process_sections = false, int $scanner_mode = INI_SCANNER_NORMAL): array|false", parse_ini_file>,
    fn<"parse_ini_string(string $ini_string, bool $process_sections = false, int $scanner_mode = INI_SCANNER_NORMAL): array|false", parse_ini_string>,
    {},
};
