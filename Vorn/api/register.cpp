/* Native functions and classes enter their tables here, from the rows that modules give. */
#include "Vorn/api/register.h"

#include <stdlib.h>
#include <strings.h>

#include "Vorn/api/class_builder.h"
#include "Vorn/api/classes.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/owned.h"
#include "Vorn/compiler/compile.h"
#include "Vorn/compiler/op_array.h"
#include "Vorn/objects/inheritance.h"
#include "Vorn/objects/interfaces.h"
#include "Vorn/vm/variables.h"

namespace {

constexpr vorn_internal_arg_info tostring_arg_info[] = { { { .required_num_args = 0 }, { nullptr, VORN_TYPE_MAY_BE_STRING }, nullptr } };

struct registration {
    vorn_class_entry* scope;
    vorn_array* table;
    int type;
    int error_type;

    const char* class_name() const { return scope ? scope->name->val : ""; }
    const char* separator() const { return scope ? "::" : ""; }

    vorn_string* key_of(const char* name) const
    {
        const size_t length = strlen(name);
        vorn_string* key = vorn_string_alloc(length, type == VORN_MODULE_PERSISTENT);
        vorn_str_tolower_copy(key->val, name, length);
        return vorn_new_interned_string(key);
    }

    void set_flags(vorn_internal_function& function, const vorn_function_entry& entry) const
    {
        function.fn_flags = entry.flags;
        if (entry.flags & VORN_ACC_VISIBILITY) return;
        if (scope && entry.flags && entry.flags != VORN_FN_DEPRECATED)
            vorn_error(error_type, "Invalid access level for %s%s%s() - access must be exactly one of public, protected or private", class_name(),
                separator(), entry.fname);
        function.fn_flags |= VORN_ACC_PUBLIC;
    }

    void set_arguments(vorn_internal_function& function, const vorn_function_entry& entry) const
    {
        const vorn_internal_arg_info* info = entry.arg_info;
        if (!info) {
            vorn_error(E_CORE_WARNING, "Missing arginfo for %s%s%s()", class_name(), separator(), entry.fname);
            return;
        }
        function.num_args = entry.num_args;
        function.required_num_args = info->required_num_args == UINTPTR_MAX ? entry.num_args : uint32_t(info->required_num_args);
        if (info->type.type_mask & VORN_ARG_SEND_MODE) function.fn_flags |= VORN_FN_RETURNS_REFERENCE;
        if (entry.num_args && info[entry.num_args].type.type_mask & VORN_ARG_VARIADIC) {
            function.fn_flags |= VORN_FN_VARIADIC;
            function.num_args--;
        }
        if (vorn_type_is_set(info->type)) {
            const char* class_type = static_cast<const char*>(info->type.ptr);
            if (!scope && class_type && (!strcasecmp(class_type, "self") || !strcasecmp(class_type, "parent")))
                vorn_error_noreturn(E_CORE_ERROR, "Cannot declare a return type of %s outside of a class scope", class_type);
            function.fn_flags |= VORN_FN_HAS_RETURN_TYPE;
        }
        function.arg_info = const_cast<vorn_internal_arg_info*>(info + 1);
    }

    /// False when the row is no function at all.
    bool check_body(const vorn_function_entry& entry) const
    {
        if (entry.flags & VORN_ACC_ABSTRACT) {
            if (!scope) return true;
            const bool is_interface = scope->ce_flags & VORN_CLASS_INTERFACE;
            scope->ce_flags |= VORN_CLASS_IMPLICIT_ABSTRACT | (is_interface ? 0 : VORN_CLASS_EXPLICIT_ABSTRACT);
            if (entry.flags & VORN_ACC_STATIC && !is_interface)
                vorn_error(error_type, "Static function %s%s%s() cannot be abstract", class_name(), separator(), entry.fname);
            return true;
        }
        if (scope && scope->ce_flags & VORN_CLASS_INTERFACE) {
            vorn_error(error_type, "Interface %s cannot contain non abstract method %s()", class_name(), entry.fname);
            return false;
        }
        if (!entry.handler) vorn_error(error_type, "Method %s%s%s() cannot be a NULL function", class_name(), separator(), entry.fname);
        return entry.handler != nullptr;
    }

    /// Typed functions get records of their own, in which class names are strings.
    static void own_arguments(vorn_internal_function& function)
    {
        const uint32_t count = function.num_args + (function.fn_flags & VORN_FN_VARIADIC ? 1 : 0);
        for (uint32_t i = 0; i < count; i++)
            if (vorn_type_is_set(function.arg_info[i].type)) function.fn_flags |= VORN_FN_HAS_TYPE_HINTS;
        if (!(function.fn_flags & (VORN_FN_HAS_RETURN_TYPE | VORN_FN_HAS_TYPE_HINTS))) return;
        auto* copy = static_cast<vorn_internal_arg_info*>(__vorn_malloc((count + 1) * sizeof(vorn_internal_arg_info)));
        memcpy(copy, function.arg_info - 1, (count + 1) * sizeof(vorn_internal_arg_info));
        for (uint32_t i = 0; i <= count; i++)
            if (copy[i].type.type_mask & VORN_TYPE_CLASS_KINDS) native::intern_class_names(copy[i].type);
        function.arg_info = copy + 1;
    }

    void report_duplicates(const vorn_function_entry* entry) const
    {
        for (; entry->fname; entry++) {
            vorn_string* key = key_of(entry->fname);
            if (vorn_hash_exists(table, key))
                vorn_error(error_type, "Function registration failed - duplicate name - %s%s%s", class_name(), separator(), entry->fname);
            vorn_string_release(key);
        }
    }

    int run(const vorn_function_entry* functions) const
    {
        for (const vorn_function_entry* entry = functions; entry->fname; entry++) {
            vorn_internal_function function = {};
            function.type = VORN_INTERNAL_FUNCTION;
            function.handler = entry->handler;
            function.module = executor_globals.current_module;
            function.scope = scope;
            function.function_name = vorn_string_init_interned(entry->fname, strlen(entry->fname), true);
            set_flags(function, *entry);
            set_arguments(function, *entry);
            if (scope && !strcasecmp(entry->fname, "__tostring") && !(function.fn_flags & VORN_FN_HAS_RETURN_TYPE)) {
                function.num_args = function.required_num_args = 0;
                function.arg_info = const_cast<vorn_internal_arg_info*>(tostring_arg_info + 1);
                function.fn_flags |= VORN_FN_HAS_RETURN_TYPE;
            }
            vorn_set_function_arg_flags(reinterpret_cast<vorn_function*>(&function));
            if (!check_body(*entry)) {
                if (!entry->handler) vorn_unregister_functions(functions, int(entry - functions), table);
                return -1;
            }
            const string_ref key(key_of(entry->fname));
            if (vorn_hash_exists(table, key)) {
                report_duplicates(entry);
                vorn_unregister_functions(functions, int(entry - functions), table);
                return -1;
            }
            own_arguments(function);
            void* memory = __vorn_malloc(sizeof function);
            auto* copy = static_cast<vorn_function*>(memcpy(memory, &function, sizeof function));
            vorn_hash_add_ptr(table, key, copy);
            if (scope) {
                vorn_check_magic_method_implementation(scope, copy, key, E_CORE_ERROR);
                vorn_add_magic_method(scope, copy, key);
            }
        }
        return 0;
    }
};

vorn_array* function_table() { return compiler_globals.function_table; }

vorn_class_entry* add_class(const vorn_class_entry* template_class, uint32_t flags)
{
    auto* ce = static_cast<vorn_class_entry*>(__vorn_malloc(sizeof(vorn_class_entry)));
    *ce = *template_class;
    ce->type = VORN_INTERNAL_CLASS;
    vorn_initialize_class_data(ce, false);
    ce->ce_flags = template_class->ce_flags | flags | VORN_CLASS_CONSTANTS_UPDATED | VORN_CLASS_LINKED | VORN_CLASS_RESOLVED_PARENT
        | VORN_CLASS_RESOLVED_INTERFACES;
    vorn_module_entry* module = executor_globals.current_module;
    ce->info.internal.module = module;
    if (ce->info.internal.builtin_functions)
        vorn_register_functions(ce, ce->info.internal.builtin_functions, &ce->function_table, module ? int(module->type) : VORN_MODULE_PERSISTENT);

    vorn_string* key = vorn_string_alloc(ce->name->len, true);
    vorn_str_tolower_copy(key->val, ce->name->val, ce->name->len);
    key = vorn_new_interned_string(key);
    vorn_hash_update_ptr(compiler_globals.class_table, key, ce);
    vorn_string_release(key);
    return ce;
}

/// Whoever has a __toString is Stringable. After inheritance, which brings the parent's interfaces.
vorn_class_entry* with_stringable(vorn_class_entry* ce)
{
    const bool is_new = ce->tostring && !(ce->ce_flags & VORN_CLASS_TRAIT) && !vorn_string_equals_literal(ce->name, "Stringable")
        && !vorn_class_implements_interface(ce, vorn_ce_stringable);
    if (is_new) vorn_do_implement_interface(ce, vorn_ce_stringable);
    return ce;
}

} // namespace

int vorn_register_functions(vorn_class_entry* scope, const vorn_function_entry* functions, vorn_array* table, int type)
{
    return registration{ scope, table ? table : function_table(), type, type == VORN_MODULE_PERSISTENT ? E_CORE_WARNING : E_WARNING }.run(functions);
}

void vorn_unregister_functions(const vorn_function_entry* functions, int count, vorn_array* table)
{
    if (!table) table = function_table();
    for (int i = 0; functions[i].fname && (count == -1 || i < count); i++) {
        const size_t length = strlen(functions[i].fname);
        char* key = vorn_str_tolower_dup(functions[i].fname, length);
        vorn_hash_str_del(table, key, length);
        _efree(key);
    }
}

vorn_class_entry* vorn_register_internal_class(vorn_class_entry* template_class) { return with_stringable(add_class(template_class, 0)); }
vorn_class_entry* vorn_register_internal_interface(vorn_class_entry* template_class)
{
    return with_stringable(add_class(template_class, VORN_CLASS_INTERFACE));
}
vorn_class_entry* vorn_register_internal_class_ex(vorn_class_entry* template_class, vorn_class_entry* parent)
{
    vorn_class_entry* ce = add_class(template_class, 0);
    if (parent) {
        vorn_do_inheritance(ce, parent);
        vorn_build_property_slot_table(ce);
    }
    return with_stringable(ce);
}

void vorn_class_implements(vorn_class_entry* ce, int count, ...)
{
    va_list interfaces;
    va_start(interfaces, count);
    while (count--) {
        vorn_class_entry* interface = va_arg(interfaces, vorn_class_entry*);
        if (interface != vorn_ce_stringable || !vorn_class_implements_interface(ce, interface)) vorn_do_implement_interface(ce, interface);
    }
    va_end(interfaces);
}

int vorn_register_class_alias_ex(const char* name, size_t length, vorn_class_entry* ce, bool persistent)
{
    if (executor_globals.current_module && executor_globals.current_module->type == VORN_MODULE_TEMPORARY) persistent = false;
    if (*name == '\\') {
        name++;
        length--;
    }
    vorn_string* key = vorn_string_alloc(length, persistent);
    vorn_str_tolower_copy(key->val, name, length);
    vorn_check_reserved_class_name(key);
    key = vorn_new_interned_string(key);
    qval entry;
    entry.ce = ce;
    entry.type_info = QVAL_TYPE_ALIAS_PTR;
    const bool added = vorn_hash_add(compiler_globals.class_table, key, &entry) != nullptr;
    vorn_string_release(key);
    if (!added) return -1;
    if (!(ce->ce_flags & VORN_CLASS_IMMUTABLE)) ce->refcount++;
    return 0;
}

int vorn_set_hash_symbol(qval* value, const char* name, size_t length, bool is_ref, int count, ...)
{
    if (count < 1) return -1;
    if (is_ref) make_reference(value);
    va_list tables;
    va_start(tables, count);
    while (count--) {
        qval_hold(value);
        vorn_hash_str_update_ind(va_arg(tables, vorn_array*), name, length, value);
    }
    va_end(tables);
    return 0;
}
