/* Registering native functions and classes, and disabling them again. Classes of this program are described with
   class_builder.h; this is the layer below it, which loadable modules use. */
#pragma once

#include "Vorn/api/module.h"
#include "Vorn/base/string.h"
#include "Vorn/compiler/services.h"

/* `scope` null: functions. `table` null: the global one. `type` is a module type. -1 leaves nothing registered. */
VORN_API int vorn_register_functions(vorn_class_entry* scope, const vorn_function_entry* functions, vorn_array* table, int type);
/* The first `count` rows, or all with -1. */
VORN_API void vorn_unregister_functions(const vorn_function_entry* functions, int count, vorn_array* table);

VORN_API void vorn_forget_magic_methods(vorn_class_entry* ce);

/* The template is copied. Fill it with vorn_init_class_template, then set hooks and flags. */
VORN_API vorn_class_entry* vorn_register_internal_class(vorn_class_entry* template_class);
VORN_API vorn_class_entry* vorn_register_internal_class_ex(vorn_class_entry* template_class, vorn_class_entry* parent);
VORN_API vorn_class_entry* vorn_register_internal_interface(vorn_class_entry* template_class);
VORN_API void vorn_class_implements(vorn_class_entry* ce, int count, ...);
VORN_API int vorn_register_class_alias_ex(const char* name, size_t length, vorn_class_entry* ce, bool persistent);

static inline void vorn_init_class_template(vorn_class_entry* ce, const char* name, const vorn_function_entry* methods)
{
    memset(ce, 0, sizeof *ce);
    ce->name = vorn_string_init_interned(name, strlen(name), true);
    ce->info.internal.builtin_functions = methods;
}

VORN_API int vorn_set_hash_symbol(qval* value, const char* name, size_t length, bool is_ref, int count, ...);
/* A list of names, as written, separated by blanks or commas. */
VORN_API void vorn_disable_functions(const char* list);
VORN_API int vorn_disable_class(const char* name, size_t length);
