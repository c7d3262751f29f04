/* The registry of ini directives, its changes, and the standard handlers.

   The first change of a request puts an entry on the list of modified ones, with its old value; request end restores them all.
   A handler runs before the entry holds the new value and may keep a pointer into its text: so the old text is released last, and
   the text handlers refuse nothing at request end. */
#include "Vorn/api/ini.h"

#include <stdlib.h>
#include <strings.h>

#include "Vorn/api/engine.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/decimal.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/operators.h"

namespace {

vorn_array* registry;

void release_value(vorn_string* value)
{
    if (value) vorn_string_release(value);
}

void destroy_entry(qval* slot)
{
    auto* entry = static_cast<vorn_ini_entry*>(slot->ptr);
    vorn_string_release(entry->name);
    release_value(entry->value);
    if (entry->modified && entry->saved_value != entry->value) release_value(entry->saved_value);
    free(entry);
}

vorn_ini_entry* find(vorn_string* name) { return static_cast<vorn_ini_entry*>(vorn_hash_find_ptr(executor_globals.ini_directives, name)); }

int notify(vorn_ini_entry* entry, vorn_string* value, int stage)
{
    return entry->on_modify ? entry->on_modify(entry, value, entry->handler_arg1, entry->handler_arg2, entry->handler_arg3, stage) : 0;
}

bool take_configured_value(vorn_ini_entry* entry)
{
    qval* configured = vorn_get_configuration_directive(entry->name);
    if (!configured || configured->type != QVAL_TYPE_STRING || notify(entry, configured->str, VORN_INI_STAGE_STARTUP) != 0) return false;
    entry->value = vorn_new_interned_string(vorn_string_hold(configured->str));
    return true;
}

vorn_array* modified_entries()
{
    if (!executor_globals.modified_ini_directives) executor_globals.modified_ini_directives = vorn_new_table(8, nullptr);
    return executor_globals.modified_ini_directives;
}

/// False when the old value must stay for now.
bool restore(vorn_ini_entry* entry, int stage)
{
    if (!entry->modified) return true;
    int result = -1;
    guarded([&] { result = notify(entry, entry->saved_value, stage); });
    if (stage == VORN_INI_STAGE_RUNTIME && result != 0) return false;
    if (entry->value != entry->saved_value) release_value(entry->value);
    entry->value = entry->saved_value;
    entry->modifiable = entry->saved_modifiable;
    entry->modified = false;
    entry->saved_value = nullptr;
    entry->saved_modifiable = 0;
    return true;
}

vorn_string* chosen_value(const char* name, size_t length, int orig, vorn_ini_entry** entry)
{
    *entry = vorn_ini_find(name, length);
    if (!*entry) return nullptr;
    return orig && (*entry)->modified ? (*entry)->saved_value : (*entry)->value;
}

template <typename T> T& field(void* offset, void* record)
{
    return *reinterpret_cast<T*>(static_cast<char*>(record) + reinterpret_cast<size_t>(offset));
}

} // namespace

void vorn_ini_startup()
{
    registry = static_cast<vorn_array*>(__vorn_malloc(sizeof(vorn_array)));
    _vorn_hash_init(registry, 256, destroy_entry, true);
    executor_globals.ini_directives = registry;
    executor_globals.modified_ini_directives = nullptr;
    executor_globals.error_reporting_ini_entry = nullptr;
}

void vorn_ini_dtor(vorn_array* directives)
{
    vorn_hash_destroy(directives);
    free(directives);
}

void vorn_ini_shutdown()
{
    if (executor_globals.ini_directives) vorn_ini_dtor(executor_globals.ini_directives);
    if (registry == executor_globals.ini_directives) registry = nullptr;
    executor_globals.ini_directives = nullptr;
}

void vorn_ini_global_shutdown()
{
    if (registry) vorn_ini_dtor(registry);
    registry = nullptr;
}

vorn_ini_entry* vorn_ini_find(const char* name, size_t length)
{
    return static_cast<vorn_ini_entry*>(vorn_hash_str_find_ptr(executor_globals.ini_directives, name, length));
}

int vorn_register_ini_entries(const vorn_ini_entry_def* definition, int module_number)
{
    for (; definition->name; definition++) {
        auto* entry = static_cast<vorn_ini_entry*>(__vorn_malloc(sizeof(vorn_ini_entry)));
        *entry = { vorn_string_init_interned(definition->name, definition->name_length, true), definition->on_modify, definition->handler_arg1,
            definition->handler_arg2, definition->handler_arg3, nullptr, nullptr, definition->displayer, module_number, definition->modifiable, 0,
            0 };
        if (!vorn_hash_add_ptr(executor_globals.ini_directives, entry->name, entry)) {
            vorn_string_release(entry->name);
            free(entry);
            vorn_unregister_ini_entries(module_number);
            return -1;
        }
        if (take_configured_value(entry)) continue;
        if (definition->value) entry->value = vorn_string_init_interned(definition->value, definition->value_length, true);
        notify(entry, entry->value, VORN_INI_STAGE_STARTUP);
    }
    return 0;
}

void vorn_unregister_ini_entries(int module_number)
{
    // An entry that the running request has changed must not be restored after it is gone.
    auto belongs = [](qval* slot, void* wanted) -> int {
        return static_cast<vorn_ini_entry*>(slot->ptr)->module_number == *static_cast<int*>(wanted) ? VORN_HASH_APPLY_REMOVE : VORN_HASH_APPLY_KEEP;
    };
    if (executor_globals.modified_ini_directives) vorn_hash_apply_with_argument(executor_globals.modified_ini_directives, belongs, &module_number);
    vorn_hash_apply_with_argument(executor_globals.ini_directives, belongs, &module_number);
}

int vorn_alter_ini_entry_ex(vorn_string* name, vorn_string* value, int level, int stage, bool force)
{
    vorn_ini_entry* entry = find(name);
    if (!entry) return -1;
    const bool modified = entry->modified, locks = stage == VORN_INI_STAGE_ACTIVATE && level == VORN_INI_SYSTEM;
    if (!locks && !force && !(entry->modifiable & level)) return -1;

    // Between requests there is nothing to restore, and no request memory to remember it in. Front ends prepare a request a little
    // before it is active.
    if (!modified && (executor_globals.active || stage & VORN_INI_STAGE_IN_REQUEST)) vorn_ini_remember(entry);
    if (locks) entry->modifiable = VORN_INI_SYSTEM; // beyond the reach of scripts for this request
    if (value) vorn_string_hold(value);
    if (notify(entry, value, stage) != 0) {
        release_value(value);
        return -1;
    }
    vorn_string* old = entry->value;
    entry->value = value;
    if (!entry->modified || (modified && old != entry->saved_value)) release_value(old);
    return 0;
}

void vorn_ini_remember(vorn_ini_entry* entry)
{
    vorn_hash_add_ptr(modified_entries(), entry->name, entry);
    entry->saved_value = entry->value;
    entry->saved_modifiable = entry->modifiable;
    entry->modified = true;
}

void vorn_ini_replace_value(vorn_ini_entry* entry, vorn_string* value)
{
    if (!entry->modified)
        vorn_ini_remember(entry);
    else if (entry->value != entry->saved_value)
        release_value(entry->value);
    entry->value = value;
}

int vorn_alter_ini_entry(vorn_string* name, vorn_string* value, int level, int stage)
{
    return vorn_alter_ini_entry_ex(name, value, level, stage, false);
}

int vorn_alter_ini_entry_chars_ex(vorn_string* name, const char* value, size_t length, int level, int stage, int force)
{
    vorn_string* text = vorn_string_init(value, length, !(stage & VORN_INI_STAGE_IN_REQUEST));
    int result = vorn_alter_ini_entry_ex(name, text, level, stage, force != 0);
    vorn_string_release(text);
    return result;
}

int vorn_alter_ini_entry_chars(vorn_string* name, const char* value, size_t length, int level, int stage)
{
    return vorn_alter_ini_entry_chars_ex(name, value, length, level, stage, 0);
}

int vorn_restore_ini_entry(vorn_string* name, int stage)
{
    vorn_ini_entry* entry = find(name);
    if (!entry || (stage == VORN_INI_STAGE_RUNTIME && !(entry->modifiable & VORN_INI_USER))) return -1;
    if (!executor_globals.modified_ini_directives) return 0;
    if (!restore(entry, stage)) return -1;
    vorn_hash_del(executor_globals.modified_ini_directives, name);
    return 0;
}

void vorn_ini_deactivate()
{
    vorn_array* modified = executor_globals.modified_ini_directives;
    if (!modified) return;
    for (vorn_element bucket : elements(modified)) restore(static_cast<vorn_ini_entry*>(bucket.val.ptr), VORN_INI_STAGE_DEACTIVATE);
    vorn_array_destroy(modified);
    executor_globals.modified_ini_directives = nullptr;
}

void vorn_ini_sort_entries()
{
    vorn_hash_sort(
        executor_globals.ini_directives,
        [](vorn_bucket* a, vorn_bucket* b) { return vorn_binary_strcasecmp(a->key->val, a->key->len, b->key->val, b->key->len); }, false);
}

int vorn_ini_register_displayer(const char* name, uint32_t length, vorn_ini_displayer displayer)
{
    vorn_ini_entry* entry = vorn_ini_find(name, length);
    if (!entry) return -1;
    entry->displayer = displayer;
    return 0;
}

int64_t vorn_ini_long(const char* name, size_t length, int orig)
{
    vorn_ini_entry* entry;
    vorn_string* value = chosen_value(name, length, orig, &entry);
    return value ? strtoll(value->val, nullptr, 0) : 0;
}

double vorn_ini_double(const char* name, size_t length, int orig)
{
    vorn_ini_entry* entry;
    vorn_string* value = chosen_value(name, length, orig, &entry);
    return value ? vorn_strtod(value->val, nullptr) : 0.0;
}

char* vorn_ini_string_ex(const char* name, size_t length, int orig, uint8_t* exists)
{
    vorn_ini_entry* entry;
    vorn_string* value = chosen_value(name, length, orig, &entry);
    if (exists) *exists = entry != nullptr;
    return value ? value->val : nullptr;
}

char* vorn_ini_string(const char* name, size_t length, int orig)
{
    uint8_t exists;
    char* value = vorn_ini_string_ex(name, length, orig, &exists);
    return value || !exists ? value : vorn_empty_string->val;
}

vorn_string* vorn_ini_get_value(vorn_string* name)
{
    vorn_ini_entry* entry = find(name);
    if (!entry) return nullptr;
    return entry->value ? entry->value : vorn_empty_string;
}

bool vorn_ini_parse_bool(const vorn_string* text)
{
    static constexpr const char* words[] = { "true", "yes", "on" };
    for (const char* word : words)
        if (text->len == strlen(word) && strcasecmp(text->val, word) == 0) return true;
    return int(strtol(text->val, nullptr, 10)) != 0;
}

int64_t vorn_ini_size(const vorn_ini_entry* entry, const vorn_string* value, int stage)
{
    if (!value || !value->len) return 0;
    const int64_t size = vorn_atol(value->val, value->len);
    char* rest;
    strtoll(value->val, &rest, 0);
    const bool has_number = rest != value->val, has_unit = *rest && strchr("KMGkmg", *rest);
    if ((!has_number || rest + has_unit != value->val + value->len) && stage & (VORN_INI_STAGE_STARTUP | VORN_INI_STAGE_ACTIVATE))
        vorn_error(E_WARNING, "Invalid value '%s' of %s is taken for %ld: only one letter, K, M or G, may follow the digits", value->val,
            entry->name->val, size);
    return size;
}

// --- Standard handlers. The numeric ones read "no value" as 0.

#define HANDLER(name) int name([[maybe_unused]] vorn_ini_entry* entry, vorn_string* value, void* arg1, void* arg2, void*, [[maybe_unused]] int stage)

HANDLER(OnUpdateBool)
{
    field<uint8_t>(arg1, arg2) = value && vorn_ini_parse_bool(value);
    return 0;
}

HANDLER(OnUpdateLong)
{
    field<int64_t>(arg1, arg2) = vorn_ini_size(entry, value, stage);
    return 0;
}

HANDLER(OnUpdateLongGEZero)
{
    int64_t number = vorn_ini_size(entry, value, stage);
    if (number < 0) return -1;
    field<int64_t>(arg1, arg2) = number;
    return 0;
}

HANDLER(OnUpdateReal)
{
    field<double>(arg1, arg2) = value ? vorn_strtod(value->val, nullptr) : 0.0;
    return 0;
}

HANDLER(OnUpdateString)
{
    field<const char*>(arg1, arg2) = value ? value->val : nullptr;
    return 0;
}

HANDLER(OnUpdateStringUnempty)
{
    if (value && !value->len && stage != VORN_INI_STAGE_DEACTIVATE) return -1;
    field<const char*>(arg1, arg2) = value ? value->val : nullptr;
    return 0;
}
