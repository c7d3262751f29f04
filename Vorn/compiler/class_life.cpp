/* The end of classes: releasing what a class entry, its members and its static properties hold.

   User classes and their member records live in the compiler's arena, internal ones in system memory. A member inherited from a
   parent belongs to the parent: only what a class declared itself is released with it. Releasing values can run script code. */
#include <stdlib.h>

#include "Vorn/compiler/op_array.h"
#include "Vorn/compiler/release.h"
#include "Vorn/compiler/services.h"

namespace {

/// References that leave the static properties of `ce` stop obeying their types.
void forget_static_type_sources(vorn_class_entry* ce, qval* members)
{
    for (vorn_element bucket : elements(&ce->properties_info)) {
        auto* info = static_cast<vorn_property_info*>(bucket.val.ptr);
        if (info->ce != ce || !(info->flags & VORN_ACC_STATIC) || !vorn_type_is_set(info->type)) continue;
        qval* member = &members[info->offset];
        if (member->type == QVAL_TYPE_REFERENCE) vorn_ref_del_type_source(&member->ref->sources, info);
    }
}

void release_defaults(qval* table, int32_t count, bool persistent)
{
    if (!table) return;
    for (int32_t i = 0; i < count; i++) release_value(&table[i], persistent);
    vorn_pefree(table, persistent);
}

void release_constants(vorn_class_entry* ce, bool persistent)
{
    for (vorn_element bucket : elements(&ce->constants_table)) {
        auto* constant = static_cast<vorn_class_constant*>(bucket.val.ptr);
        if (constant->ce != ce) continue;
        release_value(&constant->value, persistent);
        release_if_set(constant->doc_comment);
        release_attributes(constant->attributes);
        if (persistent) free(constant);
    }
    vorn_hash_destroy(&ce->constants_table);
}

void release_method_reference(vorn_trait_method_reference& reference)
{
    release_if_set(reference.method_name);
    release_if_set(reference.class_name);
}

void release_trait_uses(vorn_class_entry* ce)
{
    release_class_names(ce->trait_names, ce->num_traits);
    if (ce->trait_aliases) {
        for (vorn_trait_alias** alias = ce->trait_aliases; *alias; alias++) {
            release_method_reference((*alias)->trait_method);
            release_if_set((*alias)->alias);
            _efree(*alias);
        }
        _efree(ce->trait_aliases);
    }
    if (ce->trait_precedences) {
        for (vorn_trait_precedence** precedence = ce->trait_precedences; *precedence; precedence++) {
            release_method_reference((*precedence)->trait_method);
            for (uint32_t i = 0; i < (*precedence)->num_excludes; i++) vorn_string_release((*precedence)->exclude_class_names[i]);
            _efree(*precedence);
        }
        _efree(ce->trait_precedences);
    }
}

void destroy_user_class(vorn_class_entry* ce)
{
    vorn_cleanup_internal_class_data(ce);
    if (ce->parent_name && !(ce->ce_flags & VORN_CLASS_RESOLVED_PARENT)) vorn_string_release(ce->parent_name);

    release_defaults(ce->default_properties_table, ce->default_properties_count, false);
    release_defaults(ce->default_static_members_table, ce->default_static_members_count, false);
    for (vorn_element bucket : elements(&ce->properties_info)) {
        auto* info = static_cast<vorn_property_info*>(bucket.val.ptr);
        if (info->ce != ce) continue;
        vorn_string_release(info->name);
        release_if_set(info->doc_comment);
        release_attributes(info->attributes);
        vorn_type_release(info->type, false);
    }
    vorn_hash_destroy(&ce->properties_info);
    vorn_string_release(ce->name);
    vorn_hash_destroy(&ce->function_table);
    release_constants(ce, false);

    if (!(ce->ce_flags & VORN_CLASS_RESOLVED_INTERFACES))
        release_interface_names(ce);
    else if (ce->num_interfaces)
        _efree(ce->interfaces);
    vorn_string_release(ce->info.user.filename);
    release_if_set(ce->info.user.doc_comment);
    release_attributes(ce->attributes);
    release_trait_uses(ce);
}

void destroy_internal_class(vorn_class_entry* ce)
{
    vorn_cleanup_internal_class_data(ce);
    release_defaults(ce->default_properties_table, ce->default_properties_count, true);
    release_defaults(ce->default_static_members_table, ce->default_static_members_count, true);
    vorn_hash_destroy(&ce->properties_info);
    vorn_string_release(ce->name);
    for (vorn_element bucket : elements(&ce->function_table)) {
        vorn_function* method = bucket.val.func;
        if (method->common.scope != ce) continue;
        vorn_free_internal_arg_info(&method->internal_function);
        release_attributes(method->common.attributes);
        method->common.attributes = nullptr;
    }
    vorn_hash_destroy(&ce->function_table);
    release_constants(ce, true);
    if (ce->num_interfaces) free(ce->interfaces);
    free(ce->property_slot_table);
    free(ce->iterator_funcs);
    release_attributes(ce->attributes);
    free(ce);
}

} // namespace

void vorn_cleanup_internal_class_data(vorn_class_entry* ce)
{
    qval* members = ce->static_members_ptr ? vorn_map_ptr_get(ce->static_members_ptr) : nullptr;
    if (!members) return;
    forget_static_type_sources(ce, members);
    bool are_defaults = members == ce->default_static_members_table;
    if (!are_defaults) vorn_map_ptr_set(ce->static_members_ptr, static_cast<qval*>(nullptr));
    for (int32_t i = 0; i < ce->default_static_members_count; i++) qval_clear(&members[i]);
    if (!are_defaults) _efree(members);
}

void vorn_class_add_ref(qval* slot)
{
    if (!(slot->ce->ce_flags & VORN_CLASS_IMMUTABLE)) slot->ce->refcount++;
}

void destroy_vorn_class(qval* slot)
{
    // A second name for the class holds a reference of its own.
    vorn_class_entry* ce = slot->ce;
    if (ce->ce_flags & (VORN_CLASS_IMMUTABLE | VORN_CLASS_PRELOADED)) {
        // The class stays for the next request; only what this one put into it goes.
        if (ce->default_static_members_count) vorn_cleanup_internal_class_data(ce);
        if (ce->ce_flags & VORN_CLASS_HAS_STATIC_IN_METHODS) {
            for (vorn_element bucket : elements(&ce->function_table))
                if (bucket.val.func->type != VORN_INTERNAL_FUNCTION) destroy_op_array(&bucket.val.func->op_array);
        }
        return;
    }
    if (--ce->refcount > 0) return;
    if (ce->type == VORN_USER_CLASS)
        destroy_user_class(ce);
    else
        destroy_internal_class(ce);
}
