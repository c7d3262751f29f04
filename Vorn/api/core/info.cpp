/* The engine about itself: version, strings compared byte by byte, error level, functions, files, resources, modules, the collector. */
#include <string_view>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/builders.h"
#include "Vorn/api/core/functions.h"
#include "Vorn/api/ini.h"
#include "Vorn/api/modules.h"
#include "Vorn/api/resources.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/operators.h"
#include "Vorn/compiler/extensions.h"
#include "Vorn/objects/gc.h"

namespace {

void append_string(vorn_array* array, vorn_string* string)
{
    qval cell;
    qval_set_string(&cell, vorn_string_hold(string));
    vorn_hash_next_index_insert(array, &cell);
}

void append_text(vorn_array* array, const char* text)
{
    qval cell;
    qval_set_text(&cell, text);
    vorn_hash_next_index_insert(array, &cell);
}

using bounded_compare = int (*)(const char*, size_t, const char*, size_t, size_t);

std::optional<int64_t> compare_bounded(vorn_string* first, vorn_string* second, int64_t length, bounded_compare compare)
{
    if (length < 0) {
        vorn_argument_value_error(3, "must be greater than or equal to 0");
        return std::nullopt;
    }
    return compare(first->val, first->len, second->val, second->len, size_t(length));
}

void switch_gc(const char* value)
{
    vorn_string* name = vorn_string_from_text("vorn.enable_gc");
    vorn_alter_ini_entry_chars(name, value, 1, VORN_INI_USER, VORN_INI_STAGE_RUNTIME);
    vorn_string_release(name);
}

vorn_module_entry* find_module(vorn_string* name) { return static_cast<vorn_module_entry*>(vorn_hash_find_ptr_lc(&module_registry, name)); }

} // namespace

const char* core::engine_version() { return "4.0.27"; }
int64_t core::string_length(vorn_string* string) { return int64_t(string->len); }

int64_t core::compare_strings(vorn_string* first, vorn_string* second)
{
    return vorn_binary_strcmp(first->val, first->len, second->val, second->len);
}

int64_t core::compare_strings_ignoring_case(vorn_string* first, vorn_string* second)
{
    return vorn_binary_strcasecmp(first->val, first->len, second->val, second->len);
}

std::optional<int64_t> core::compare_starts(vorn_string* first, vorn_string* second, int64_t length)
{
    return compare_bounded(first, second, length, vorn_binary_strncmp);
}

std::optional<int64_t> core::compare_starts_ignoring_case(vorn_string* first, vorn_string* second, int64_t length)
{
    return compare_bounded(first, second, length, vorn_binary_strncasecmp);
}

/// Changes the directive without its handler and rights: scripts do this around every second call.
int64_t core::error_reporting(std::optional<int64_t> level)
{
    const int64_t old = executor_globals.error_reporting;
    if (!level) return old;
    vorn_ini_entry*& entry = executor_globals.error_reporting_ini_entry;
    if (!entry) entry = vorn_ini_find(VORN_LITERAL("error_reporting"));
    if (!entry) return old;
    vorn_ini_replace_value(entry, vorn_long_to_str(*level));
    executor_globals.error_reporting = int32_t(*level);
    return old;
}

bool core::function_exists(vorn_string* name)
{
    const size_t skipped = name->val[0] == '\\';
    return vorn_hash_str_find_ptr_lc(executor_globals.function_table, name->val + skipped, name->len - skipped) != nullptr;
}

vorn_array* core::get_included_files()
{
    vorn_array* result = vorn_new_array(executor_globals.included_files.element_count);
    for (vorn_element bucket : elements(&executor_globals.included_files))
        if (bucket.key) append_string(result, bucket.key);
    return result;
}

vorn_array* core::get_defined_functions(bool exclude_disabled)
{
    if (!exclude_disabled) vorn_error(E_DEPRECATED, "get_defined_functions(): Setting $exclude_disabled to false has no effect");
    qval internal, user;
    qval_set_new_array(&internal, 0);
    qval_set_new_array(&user, 0);
    for (vorn_element bucket : elements(executor_globals.function_table))
        if (bucket.key && bucket.key->val[0] != 0)
            append_string(bucket.val.func->type == VORN_INTERNAL_FUNCTION ? internal.arr : user.arr, bucket.key);
    vorn_array* result = vorn_new_array(2);
    vorn_hash_str_add_new(result, VORN_LITERAL("internal"), &internal);
    vorn_hash_str_add_new(result, VORN_LITERAL("user"), &user);
    return result;
}

std::string_view core::get_resource_type(vorn_resource* resource)
{
    const char* name = vorn_rsrc_list_get_rsrc_type(resource);
    return name ? name : "Unknown";
}

int64_t core::get_resource_id(vorn_resource* resource) { return resource->handle; }

vorn_array* core::get_resources(vorn_string* type)
{
    const bool unknown = type && vorn_string_equals_literal(type, "Unknown");
    const int number = type && !unknown ? vorn_fetch_list_dtor_id(type->val) : 0;
    if (type && !unknown && number <= 0) {
        vorn_argument_value_error(1, "must be a valid resource type");
        return nullptr;
    }
    vorn_array* result = vorn_new_array(0);
    for (vorn_element bucket : elements(&executor_globals.regular_list)) {
        const int found = bucket.val.res->type;
        if (bucket.key || !(!type || (unknown ? found <= 0 : found == number))) continue;
        qval_hold(&bucket.val);
        vorn_hash_index_add_new(result, bucket.h, &bucket.val);
    }
    return result;
}

vorn_array* core::get_loaded_extensions(bool engine_extensions)
{
    vorn_array* result = vorn_new_array(0);
    if (engine_extensions) {
        for (vorn_llist_element* element = vorn_extensions.head; element; element = element->next)
            append_text(result, reinterpret_cast<vorn_extension*>(element->data)->name);
        return result;
    }
    for (vorn_element bucket : elements(&module_registry)) append_text(result, static_cast<vorn_module_entry*>(bucket.val.ptr)->name);
    return result;
}

bool core::extension_loaded(vorn_string* name) { return find_module(name) != nullptr; }

vorn_array* core::get_extension_funcs(vorn_string* name)
{
    const vorn_module_entry* module = vorn_string_equals_literal_ci(name, "vorn")
        ? static_cast<vorn_module_entry*>(vorn_hash_str_find_ptr(&module_registry, VORN_LITERAL("core")))
        : find_module(name);
    if (!module) return nullptr;
    vorn_array* result = module->functions ? vorn_new_array(0) : nullptr;
    for (vorn_element bucket : elements(compiler_globals.function_table)) {
        const vorn_function* function = bucket.val.func;
        if (function->type != VORN_INTERNAL_FUNCTION || function->internal_function.module != module) continue;
        if (!result) result = vorn_new_array(0);
        append_string(result, function->common.function_name);
    }
    return result;
}

int64_t core::collect_cycles() { return gc_collect_cycles(); }
int64_t core::free_memory_caches() { return int64_t(vorn_mm_gc(vorn_mm_current_heap)); }
bool core::is_gc_enabled() { return gc_enabled(); }
void core::enable_gc() { switch_gc("1"); }
void core::disable_gc() { switch_gc("0"); }

vorn_array* core::gc_status()
{
    vorn_gc_status status;
    vorn_gc_get_status(&status);
    qval result;
    qval_set_new_array(&result, 4);
    add_assoc_long(&result, "runs", status.runs);
    add_assoc_long(&result, "collected", status.collected);
    add_assoc_long(&result, "threshold", status.threshold);
    add_assoc_long(&result, "roots", status.num_roots);
    return result.arr;
}
