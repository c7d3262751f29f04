/* The module's record and start-up, the registration helpers of its classes, and the functions that ask about classes and objects. */
#include "ext/vix/vix.h"

#include <string.h>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/classes.h"
#include "Vorn/api/parse.h"
#include "Vorn/api/print.h"
#include "Vorn/api/register.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/property_names.h"
#include "Vorn/base/smart_str.h"
#include "ext/standard/core/info.h"
#include "ext/standard/random/random.h"
#include "ext/vix/startup.h"
#include "main/errors.h"
#include "main/globals.h"
#include <iterator>

#define DEFINE_CLASS(name) vorn_class_entry* vix_ce_##name;
VIX_CLASSES(DEFINE_CLASS)
vix_globals_record vix_globals;

namespace {

/// Parents and interfaces come first.
constexpr int (*families[])() = {
    vix_register_exceptions,
    vix_register_iterators,
    vix_register_dual_iterators,
    vix_register_filter_iterators,
    vix_register_caching_iterators,
    vix_register_append_iterator,
    vix_register_regex_iterators,
    vix_register_recursive_iterators,
    vix_register_array_objects,
    vix_register_file_info,
    vix_register_directories,
    vix_register_file_object,
    vix_register_linked_lists,
    vix_register_heaps,
    vix_register_fixed_array,
    vix_register_object_storage,
    vix_register_multiple_iterator,
};

#define CLASS_VARIABLE(name) &vix_ce_##name,
constexpr vorn_class_entry** classes[] = { VIX_CLASSES(CLASS_VARIABLE) };

// --- Asking about classes

void add_class_name(vorn_array* list, vorn_string* name)
{
    qval cell;
    qval_set_string(&cell, vorn_string_hold(name));
    if (!vorn_hash_add(list, name, &cell)) vorn_string_release(name);
}

vorn_class_entry* class_named(vorn_string* name, bool autoload)
{
    vorn_class_entry* ce = vorn_lookup_class_ex(name, nullptr, autoload ? 0 : VORN_LOOKUP_NO_AUTOLOAD);
    if (!ce && !executor_globals.exception)
        qel_error_docref(nullptr, E_WARNING, "Class %s does not exist%s", name->val, autoload ? " and could not be loaded" : "");
    return ce;
}

void add_parents(vorn_array* list, vorn_class_entry* ce)
{
    while ((ce = ce->parent)) add_class_name(list, ce->name);
}

void add_interfaces(vorn_array* list, vorn_class_entry* ce)
{
    for (uint32_t index = 0; index < ce->num_interfaces; index++)
        if (ce->interfaces[index]->ce_flags & VORN_CLASS_INTERFACE) add_class_name(list, ce->interfaces[index]->name);
}

void add_traits(vorn_array* list, vorn_class_entry* ce)
{
    for (uint32_t index = 0; index < ce->num_traits; index++) {
        const vorn_class_name& name = ce->trait_names[index];
        vorn_class_entry* trait = vorn_fetch_class_by_name(name.name, name.lc_name, VORN_LOOKUP_TRAIT);
        if (trait && trait->ce_flags & VORN_CLASS_TRAIT) add_class_name(list, trait->name);
    }
}

template <void (*add_relatives)(vorn_array* list, vorn_class_entry* ce)> vorn_array* relatives(qval* object_or_class, bool autoload)
{
    if (object_or_class->type != QVAL_TYPE_OBJECT && object_or_class->type != QVAL_TYPE_STRING) {
        vorn_argument_type_error(1, "must be of type object|string, %s given", vorn_qval_type_name(object_or_class));
        return nullptr;
    }
    vorn_class_entry* ce = object_or_class->type == QVAL_TYPE_OBJECT ? object_or_class->obj->ce : class_named(object_or_class->str, autoload);
    if (!ce) return nullptr;
    vorn_array* list = vorn_new_array(0);
    add_relatives(list, ce);
    return list;
}

vorn_array* list_classes()
{
    qval list;
    qval_set_new_array(&list, uint32_t(std::size(classes)));
    for (vorn_class_entry** ce : classes) vix_add_class_names(*ce, &list, 0, 0, 0);
    return list.arr;
}

void print_info(vorn_module_entry*)
{
    const auto print_row = [](const char* title, int allow) {
        smart_str names = {};
        for (vorn_class_entry** entry : classes) {
            if (!*entry || !((*entry)->ce_flags & VORN_CLASS_INTERFACE) == (allow > 0)) continue;
            if (names.s) smart_str_appends(&names, ", ");
            smart_str_append(&names, (*entry)->name);
        }
        smart_str_0(&names);
        qel_info_print_table_row(2, title, names.s ? names.s->val : "");
        smart_str_free(&names);
    };
    qel_info_print_table_start();
    qel_info_print_table_header(2, "VIX support", "enabled");
    print_row("Interfaces", 1);
    print_row("Classes", -1);
    qel_info_print_table_end();
}

// --- Asking about objects

vorn_string* object_hash(vorn_object* object)
{
    qval cell;
    qval_set_object(&cell, object);
    return qel_vix_object_hash(&cell);
}

int64_t object_id(vorn_object* object) { return object->handle; }

// --- The module

constexpr vorn_function_entry class_functions[] = {
    fn<"class_implements($object_or_class, bool $autoload = true): array|false", relatives<add_interfaces>>,
    fn<"class_parents($object_or_class, bool $autoload = true): array|false", relatives<add_parents>>,
    fn<"class_uses($object_or_class, bool $autoload = true): array|false", relatives<add_traits>>,
    {},
};
constexpr vorn_function_entry object_functions[] = {
    fn<"vix_classes(): array", list_classes>,
    fn<"vix_object_hash(object $object): string", object_hash>,
    fn<"vix_object_id(object $object): int", object_id>,
    {},
};

int start_module(int, int)
{
    vix_autoload_start();
    for (const auto register_family : families)
        if (register_family() != 0) return -1;
    return 0;
}

int stop_module(int, int)
{
    vix_forget_array_objects();
    return 0;
}

int forget_request(int, int)
{
    vix_autoload_forget();
    vix_globals.hash_mask_init = 0;
    return 0;
}

} // namespace

void vix_register_sub_class(vorn_class_entry** entry, vorn_class_entry* parent, const char* name, vorn_object* (*create_object)(vorn_class_entry* ce),
    const vorn_function_entry* methods)
{
    vorn_class_entry template_class;
    vorn_init_class_template(&template_class, name, methods);
    template_class.create_object = create_object;
    *entry = vorn_register_internal_class_ex(&template_class, parent);
}

void vix_register_std_class(
    vorn_class_entry** entry, const char* name, vorn_object* (*create_object)(vorn_class_entry* ce), const vorn_function_entry* methods)
{
    vix_register_sub_class(entry, nullptr, name, create_object, methods);
}

void vix_register_interface(vorn_class_entry** entry, const char* name, const vorn_function_entry* methods)
{
    vorn_class_entry template_class;
    vorn_init_class_template(&template_class, name, methods);
    *entry = vorn_register_internal_interface(&template_class);
}

vorn_string* vix_private_prop_name(const vorn_class_entry* ce, const char* name, size_t length)
{
    return vorn_mangle_property_name(ce->name->val, ce->name->len, name, length, false);
}

int vix_add_class_names(vorn_class_entry* ce, qval* list, int sub, int allow, uint32_t flags)
{
    for (; ce; ce = sub ? ce->parent : nullptr) {
        if (!allow || bool(ce->ce_flags & flags) == (allow > 0)) add_class_name(list->arr, ce->name);
        for (uint32_t index = 0; sub && index < ce->num_interfaces; index++) vix_add_class_names(ce->interfaces[index], list, 0, allow, flags);
    }
    return 0;
}

int64_t vix_offset_convert_to_long(qval* offset)
{
    offset = qval_deref(offset);
    switch (offset->type) {
    case QVAL_TYPE_FALSE: return 0;
    case QVAL_TYPE_TRUE: return 1;
    case QVAL_TYPE_LONG: return offset->lval;
    case QVAL_TYPE_DOUBLE: return vorn_dval_to_lval(offset->dval);
    case QVAL_TYPE_RESOURCE: return offset->res->handle;
    case QVAL_TYPE_STRING: {
        uint64_t index;
        return vorn_is_numeric_key(offset->str->val, offset->str->len, &index) ? int64_t(index) : -1;
    }
    default: return -1;
    }
}

vorn_string* qel_vix_object_hash(qval* object)
{
    if (!vix_globals.hash_mask_init) {
        vix_globals.hash_mask_handle = qel_mt_rand() >> 1;
        vix_globals.hash_mask_handlers = qel_mt_rand() >> 1;
        vix_globals.hash_mask_init = 1;
    }
    return vorn_strpprintf(32, "%016zx%016zx", size_t(object->obj->handle ^ vix_globals.hash_mask_handle), size_t(vix_globals.hash_mask_handlers));
}

vorn_module_entry vix_module_entry = {
    .size = sizeof(vorn_module_entry),
    .vorn_api = VORN_MODULE_API_NO,
    .name = "VIX",
    .functions = join_function_tables({ class_functions, vix_loader_functions, object_functions, vix_traversal_functions }),
    .module_startup_func = start_module,
    .module_shutdown_func = stop_module,
    .request_shutdown_func = forget_request,
    .info_func = print_info,
    .version = QEL_VERSION,
    .build_id = VORN_MODULE_BUILD_ID,
};
