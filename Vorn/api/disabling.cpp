/* Functions and classes that the configuration takes away.

   A disabled class keeps its name and its objects keep their native part: native functions go on to make them and rely on it. What
   scripts could do with them is gone. */
#include <stdlib.h>

#include "Vorn/api/class_builder.h"
#include "Vorn/api/native_object.h"
#include "Vorn/api/register.h"
#include "Vorn/base/convert.h"

namespace {

struct disabled_class {
    const vorn_class_entry* ce;
    vorn_object* (*create_object)(vorn_class_entry* ce);
    vorn_array methods; // classes derived from it share what theirs point at
    disabled_class* next;
};
disabled_class* disabled_classes;

/// The record of the class or of the one it is derived from.
const disabled_class* record_of(const vorn_class_entry* ce)
{
    for (;; ce = ce->parent)
        for (const disabled_class* record = disabled_classes; record; record = record->next)
            if (record->ce == ce) return record;
}

struct empty_iterator {
    vorn_object_iterator it;
};
constexpr vorn_object_iterator_funcs no_elements = {
    .dtor = native::release_iterated,
    .valid = [](vorn_object_iterator*) { return -1; },
    .get_current_data = [](vorn_object_iterator*) -> qval* { return nullptr; },
    .get_current_key = nullptr,
    .move_forward = [](vorn_object_iterator*) {},
    .rewind = nullptr,
    .invalidate_current = nullptr,
    .get_gc = native::iterated_object,
};

} // namespace

void vorn_disable_functions(const char* list)
{
    if (!*list) return;
    for (const char* name = list; *name;) {
        const size_t length = strcspn(name, " ,");
        if (length) vorn_hash_str_del(compiler_globals.function_table, name, length);
        name += length;
        name += strspn(name, " ,");
    }
    vorn_hash_rehash(compiler_globals.function_table);
}

int vorn_disable_class(const char* name, size_t length)
{
    static constexpr vorn_function_entry no_functions[] = { {} };
    char* key = vorn_str_tolower_dup(name, length);
    auto* ce = static_cast<vorn_class_entry*>(vorn_hash_str_find_ptr(compiler_globals.class_table, key, length));
    _efree(key);
    if (!ce || ce->ce_flags & VORN_CLASS_INTERFACE) return -1; // native code relies on the methods of those
    if (ce->info.internal.builtin_functions == no_functions) return 0;
    auto* record = static_cast<disabled_class*>(__vorn_malloc(sizeof(disabled_class)));
    *record = { ce, ce->create_object, ce->function_table, disabled_classes };
    disabled_classes = record;

    _vorn_hash_init(&ce->function_table, 0, ce->function_table.destructor, true);
    vorn_forget_magic_methods(ce);
    ce->parent = nullptr;
    ce->info.internal.builtin_functions = no_functions;
    ce->info.internal.module = nullptr;
    free(ce->iterator_funcs);
    ce->iterator_funcs = nullptr;
    if (ce->get_iterator)
        ce->get_iterator = [](vorn_class_entry*, qval* object, int by_reference) {
            return reinterpret_cast<vorn_object_iterator*>(native::make_iterator<empty_iterator>(&no_elements, object, by_reference));
        };
    ce->get_static_method = nullptr;
    ce->serialize = nullptr;
    ce->unserialize = nullptr;
    ce->create_object = vorn_disabled_class_create_object;
    return 0;
}

vorn_object* vorn_disabled_class_create_object(vorn_class_entry* ce)
{
    const disabled_class* record = record_of(ce);
    vorn_object* object = record->create_object ? record->create_object(ce) : vorn_objects_new(ce);
    if (!record->create_object) object_properties_init(object, ce);
    for (int i = 0; i < ce->default_properties_count; i++) qval_clear(&object->properties_table[i]);
    vorn_error(E_WARNING, "%s() has been disabled for security reasons", ce->name->val);
    return object;
}
