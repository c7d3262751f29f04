/* The registry of modules: numbers, order of starting, request hooks, and the end.

   Numbers are never given twice: directives, constants and resource types are found by them. A module that is taken out while the
   process goes on leaves nothing behind, because its code may be unmapped. */
#include "Vorn/api/modules.h"

#include <dlfcn.h>
#include <stdlib.h>
#include <strings.h>

#include "Vorn/api/constants.h"
#include "Vorn/api/engine.h"
#include "Vorn/api/ini.h"
#include "Vorn/api/register.h"
#include "Vorn/api/resources.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"
#include "Vorn/compiler/extensions.h"
#include "Vorn/compiler/op_array.h"

vorn_array module_registry;

namespace {

int highest_number;

// Each list ends with null.
vorn_module_entry **request_startup, **request_shutdown, **post_deactivate;
vorn_class_entry** classes_with_statics;

vorn_module_entry* module_of(const qval& slot) { return static_cast<vorn_module_entry*>(slot.ptr); }

vorn_module_entry* find_module(const char* name)
{
    return static_cast<vorn_module_entry*>(vorn_hash_str_find_ptr_lc(&module_registry, name, strlen(name)));
}

void destroy_entry(qval* slot)
{
    vorn_module_destructor(static_cast<vorn_module_entry*>(slot->ptr));
    free(slot->ptr);
}

/// The position behind `position` of a module that the one there depends on; 0: none.
size_t later_dependency(const vorn_bucket* modules, size_t count, size_t position)
{
    const vorn_module_entry* module = module_of(modules[position].val);
    if (module->module_started) return 0;
    for (const vorn_module_dep* dependency = module->deps; dependency && dependency->name; dependency++) {
        if (dependency->type != VORN_MODULE_REQUIRED && dependency->type != VORN_MODULE_OPTIONAL) continue;
        for (size_t later = position + 1; later < count; later++)
            if (strcasecmp(dependency->name, module_of(modules[later].val)->name) == 0) return later;
    }
    return 0;
}

/// Puts dependencies first. A cycle would go round for ever: it is left alone, and starting reports what is missing.
void vorn_sort_modules(void* base, size_t count, size_t, vorn_compare_func, vorn_swap_func)
{
    auto* modules = static_cast<vorn_bucket*>(base);
    for (size_t position = 0; position < count; position++) {
        const vorn_module_entry* first = module_of(modules[position].val);
        for (size_t swaps = 0; swaps < count; swaps++) {
            const size_t later = later_dependency(modules, count, position);
            if (!later) break;
            vorn_bucket moved = modules[position];
            modules[position] = modules[later];
            modules[later] = moved;
            if (module_of(modules[position].val) == first) break; // once round
        }
    }
}

template <typename Hook> size_t count_hooks(Hook vorn_module_entry::*hook)
{
    size_t count = 0;
    for (vorn_element bucket : elements(&module_registry)) count += module_of(bucket.val)->*hook != nullptr;
    return count;
}

/// Fills a list from its start, or from its end for reverse order. Returns where the next list begins.
template <typename Hook> vorn_module_entry** fill(vorn_module_entry** list, Hook vorn_module_entry::*hook, bool reverse)
{
    const size_t count = count_hooks(hook);
    size_t place = 0;
    for (vorn_element bucket : elements(&module_registry))
        if (module_of(bucket.val)->*hook) {
            list[reverse ? count - 1 - place : place] = module_of(bucket.val);
            place++;
        }
    list[count] = nullptr;
    return list + count + 1;
}

void collect_classes()
{
    auto wanted = [](const qval& slot) {
        return slot.type == QVAL_TYPE_PTR && slot.ce->type == VORN_INTERNAL_CLASS && slot.ce->default_static_members_count > 0;
    };
    size_t count = 0;
    for (vorn_element bucket : elements(compiler_globals.class_table)) count += wanted(bucket.val);
    classes_with_statics = static_cast<vorn_class_entry**>(__vorn_malloc((count + 1) * sizeof(vorn_class_entry*)));
    classes_with_statics[count] = nullptr;
    for (vorn_element bucket : elements(compiler_globals.class_table))
        if (wanted(bucket.val)) classes_with_statics[--count] = bucket.val.ce;
}

void call_request_shutdown(vorn_module_entry* module)
{
    guarded([&] { module->request_shutdown_func(module->type, module->module_number); });
}

void unregister_classes(int module_number)
{
    vorn_hash_apply_with_argument(
        compiler_globals.class_table,
        [](qval* slot, void* wanted) -> int {
            const vorn_class_entry* ce = slot->ce;
            const bool belongs = ce->type == VORN_INTERNAL_CLASS && ce->info.internal.module
                && ce->info.internal.module->module_number == *static_cast<int*>(wanted);
            return belongs ? VORN_HASH_APPLY_REMOVE : VORN_HASH_APPLY_KEEP;
        },
        &module_number);
}

} // namespace

int vorn_next_free_module()
{
    const int count = int(module_registry.element_count);
    return (count > highest_number ? count : highest_number) + 1;
}

vorn_module_entry* vorn_register_module_ex(vorn_module_entry* module)
{
    if (!module) return nullptr;
    for (const vorn_module_dep* dependency = module->deps; dependency && dependency->name; dependency++) {
        if (dependency->type != VORN_MODULE_CONFLICTS || !(find_module(dependency->name) || vorn_get_extension(dependency->name))) continue;
        vorn_error(E_CORE_WARNING, "Cannot load module \"%s\" because conflicting module \"%s\" is already loaded", module->name, dependency->name);
        return nullptr;
    }

    const size_t length = strlen(module->name);
    vorn_string* key = vorn_string_alloc(length, module->type == VORN_MODULE_PERSISTENT);
    vorn_str_tolower_copy(key->val, module->name, length);
    key = vorn_new_interned_string(key);
    auto* copy = static_cast<vorn_module_entry*>(__vorn_malloc(sizeof(vorn_module_entry)));
    *copy = *module;
    if (!vorn_hash_add_ptr(&module_registry, key, copy)) {
        vorn_error(E_CORE_WARNING, "Module \"%s\" is already loaded", module->name);
        free(copy);
        vorn_string_release(key);
        return nullptr;
    }
    if (copy->module_number > highest_number) highest_number = copy->module_number;

    executor_globals.current_module = copy;
    if (copy->functions && vorn_register_functions(nullptr, copy->functions, nullptr, copy->type) != 0) {
        copy->functions = nullptr; // those names are somebody else's
        vorn_hash_del(&module_registry, key);
        executor_globals.current_module = nullptr;
        vorn_error(E_CORE_WARNING, "%s: Unable to register functions, unable to load", module->name);
        copy = nullptr;
    }
    executor_globals.current_module = nullptr;
    vorn_string_release(key);
    return copy;
}

vorn_module_entry* vorn_register_internal_module(vorn_module_entry* module)
{
    module->module_number = vorn_next_free_module();
    module->type = VORN_MODULE_PERSISTENT;
    return vorn_register_module_ex(module);
}

int vorn_startup_module_ex(vorn_module_entry* module)
{
    if (module->module_started) return 0;
    module->module_started = 1;
    for (const vorn_module_dep* dependency = module->deps; dependency && dependency->name; dependency++) {
        if (dependency->type != VORN_MODULE_REQUIRED) continue;
        const vorn_module_entry* required = find_module(dependency->name);
        if (required && required->module_started) continue;
        vorn_error(E_CORE_WARNING, "Cannot load module \"%s\" because required module \"%s\" is not loaded", module->name, dependency->name);
        module->module_started = 0;
        return -1;
    }
    if (module->globals_size && module->globals_ctor) module->globals_ctor(module->globals_ptr);
    if (module->module_startup_func) {
        executor_globals.current_module = module;
        if (module->module_startup_func(module->type, module->module_number) == -1)
            vorn_error_noreturn(E_CORE_ERROR, "Unable to start %s module", module->name);
        executor_globals.current_module = nullptr;
    }
    return 0;
}

int vorn_startup_module(vorn_module_entry* module)
{
    vorn_module_entry* copy = vorn_register_internal_module(module);
    if (!copy) return -1;
    if (vorn_startup_module_ex(copy) == 0) return 0;
    vorn_remove_module(copy);
    return -1;
}

void vorn_remove_module(const vorn_module_entry* module)
{
    const size_t length = strlen(module->name);
    char* key = vorn_str_tolower_dup(module->name, length);
    vorn_hash_str_del(&module_registry, key, length);
    _efree(key);
}

void vorn_startup_modules()
{
    vorn_hash_sort_ex(&module_registry, vorn_sort_modules, nullptr, false);
    vorn_hash_apply(&module_registry, [](qval* slot) -> int {
        return vorn_startup_module_ex(static_cast<vorn_module_entry*>(slot->ptr)) == 0 ? VORN_HASH_APPLY_KEEP : VORN_HASH_APPLY_REMOVE;
    });
}

void vorn_collect_module_handlers()
{
    const size_t count = count_hooks(&vorn_module_entry::request_startup_func) + count_hooks(&vorn_module_entry::request_shutdown_func)
        + count_hooks(&vorn_module_entry::post_deactivate_func) + 3;
    request_startup = static_cast<vorn_module_entry**>(__vorn_malloc(count * sizeof(vorn_module_entry*)));
    request_shutdown = fill(request_startup, &vorn_module_entry::request_startup_func, false);
    post_deactivate = fill(request_shutdown, &vorn_module_entry::request_shutdown_func, true);
    fill(post_deactivate, &vorn_module_entry::post_deactivate_func, true);
    collect_classes();
}

void vorn_activate_modules()
{
    for (vorn_module_entry** entry = request_startup; entry && *entry; entry++) {
        const vorn_module_entry* module = *entry;
        if (module->request_startup_func(module->type, module->module_number) != -1) continue;
        vorn_error(E_WARNING, "request_startup() for %s module failed", module->name);
        exit(1);
    }
}

void vorn_deactivate_modules()
{
    executor_globals.current_execute_data = nullptr;
    if (executor_globals.full_tables_cleanup) { // modules loaded by the request are on no list
        for (uint32_t position = module_registry.used; position-- > 0;) {
            const vorn_bucket& bucket = module_registry.buckets[position];
            if (bucket.val.type != QVAL_TYPE_UNDEF && module_of(bucket.val)->request_shutdown_func) call_request_shutdown(module_of(bucket.val));
        }
        return;
    }
    for (vorn_module_entry** entry = request_shutdown; entry && *entry; entry++) call_request_shutdown(*entry);
}

void vorn_post_deactivate_modules()
{
    if (!executor_globals.full_tables_cleanup) {
        for (vorn_module_entry** entry = post_deactivate; entry && *entry; entry++) (*entry)->post_deactivate_func();
        return;
    }
    for (vorn_element bucket : elements(&module_registry))
        if (module_of(bucket.val)->post_deactivate_func) module_of(bucket.val)->post_deactivate_func();
    vorn_hash_reverse_apply(&module_registry, [](qval* slot) -> int {
        return static_cast<vorn_module_entry*>(slot->ptr)->type == VORN_MODULE_TEMPORARY ? VORN_HASH_APPLY_REMOVE : VORN_HASH_APPLY_STOP;
    });
}

void vorn_cleanup_internal_classes()
{
    for (vorn_class_entry** entry = classes_with_statics; entry && *entry; entry++) vorn_cleanup_internal_class_data(*entry);
}

void vorn_destroy_modules()
{
    free(classes_with_statics);
    free(request_startup);
    classes_with_statics = nullptr;
    request_startup = request_shutdown = post_deactivate = nullptr;
    vorn_hash_graceful_reverse_destroy(&module_registry);
}

void vorn_module_destructor(vorn_module_entry* module)
{
    const bool goes_alone = module->type == VORN_MODULE_TEMPORARY || !module->module_started;
    if (goes_alone) {
        vorn_clean_module_rsrc_dtors(module->module_number);
        vorn_unregister_module_constants(module->module_number);
        unregister_classes(module->module_number);
    }
    if (module->module_started && module->module_shutdown_func)
        module->module_shutdown_func(module->type, module->module_number);
    else if (goes_alone)
        vorn_unregister_ini_entries(module->module_number);
    if (module->module_started && module->globals_size && module->globals_dtor) module->globals_dtor(module->globals_ptr);
    module->module_started = 0;
    if (goes_alone && module->functions) vorn_unregister_functions(module->functions, -1, nullptr);
    if (module->handle && !getenv("VORN_DONT_UNLOAD_MODULES")) dlclose(module->handle);
}

int vorn_get_module_started(const char* name)
{
    auto* module = static_cast<vorn_module_entry*>(vorn_hash_str_find_ptr(&module_registry, name, strlen(name)));
    return module && module->module_started ? 0 : -1;
}

const char* vorn_get_module_version(const char* name)
{
    const vorn_module_entry* module = find_module(name);
    return module ? module->version : nullptr;
}

void vorn_startup_module_registry() { _vorn_hash_init(&module_registry, 32, destroy_entry, true); }
