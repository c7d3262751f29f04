/* What the files that link classes share. Rules that fail are fatal errors: these functions do not return then.

   An override can depend on classes that nobody has loaded yet. The test then answers `unknown`, and the pair of declarations
   waits as an obligation until the classes are there. */
#pragma once

#include "Vorn/objects/inheritance.h"

namespace linking {

enum class fit { yes, no, unknown };

/// A method as it stands in a class, which may have inherited it.
struct declared_method {
    vorn_function* function;
    vorn_class_entry* holder;
};

/// Permission to load the classes that an answer needs. Script code runs then.
struct class_loading {
    vorn_class_entry* ce; // the class being linked
    vorn_string* missing; // out: one that could not be loaded, and without which the answer is unknown
};

/// May the child's declaration stand in for the parent's?
fit compare_signatures(declared_method child, declared_method parent, class_loading* loading = nullptr);
fit compare_property_types(const vorn_property_info* child, const vorn_property_info* parent, class_loading* loading = nullptr);
/// Whether both read the same when "self" and "parent" are replaced by the classes that they are in those scopes.
bool same_type(vorn_type one, vorn_class_entry* scope, vorn_type other, vorn_class_entry* other_scope);

void check_signature(vorn_class_entry* ce, declared_method child, declared_method parent);
void check_property_type(vorn_class_entry* ce, const vorn_property_info* child, const vorn_property_info* parent);

/// Loads what the obligations of a class wait for, and settles those of all classes that can be settled. The class is linked when
/// none is left. While another declaration waits for the class nothing is loaded.
void settle_obligations(vorn_class_entry* ce);
/// For a nearly linked class that somebody wants to use: loads what it needs at once.
void finish_linking(vorn_class_entry* ce);

/// All rules of the method in this entry of the class's table over another one. `checked`: their signatures fit, as somebody has
/// found out already. `is_demand`: the other one is an abstract method of a trait, which asks for a signature and nothing more.
void check_override(vorn_class_entry* ce, qval* entry, declared_method parent, bool checked, bool is_demand = false);
/// Enters a method that the class did not write itself.
void add_method(vorn_class_entry* ce, vorn_string* key, vorn_function* method);
/// The copy that a class gets of a method declared elsewhere, with static variables of its own.
vorn_function* duplicate_method(vorn_class_entry* ce, vorn_function* method);
void add_interfaces(vorn_class_entry* ce, vorn_class_entry** interfaces, uint32_t count);

/// Methods and properties of the traits a class uses. `traits` are in the order named.
void bind_traits(vorn_class_entry* ce, vorn_class_entry** traits);

/// A copy of a declared type that holds its names. `allocate(size)` gives the memory for a list of several.
template <typename Allocate> vorn_type copy_type(vorn_type type, Allocate allocate)
{
    if (type.type_mask & VORN_TYPE_LIST) {
        const auto* list = static_cast<const vorn_type_list*>(type.ptr);
        const size_t size = offsetof(vorn_type_list, types) + sizeof(vorn_type) * list->num_types;
        auto* copy = static_cast<vorn_type_list*>(memcpy(allocate(size), list, size));
        for (uint32_t i = 0; i < copy->num_types; i++)
            if (copy->types[i].type_mask & VORN_TYPE_NAME) vorn_string_hold(static_cast<vorn_string*>(copy->types[i].ptr));
        type.ptr = copy;
    } else if (type.type_mask & VORN_TYPE_NAME) {
        vorn_string_hold(static_cast<vorn_string*>(type.ptr));
    }
    return type;
}

inline bool is_internal(const vorn_class_entry* ce) { return ce->type == VORN_INTERNAL_CLASS; }
/// Members of internal classes live as long as the process, those of user classes in the compiler's arena.
void* allocate_member(const vorn_class_entry* ce, size_t size);

} // namespace linking
