/* Releasing what functions, classes and members may or may not have. */
#pragma once

#include "Vorn/base/hash.h"
#include "Vorn/base/object.h"

inline void release_if_set(vorn_string* string)
{
    if (string) vorn_string_release(string);
}

inline void release_value(qval* value, bool persistent) { persistent ? qval_internal_ptr_dtor(value) : qval_release(value); }

inline void release_attributes(vorn_array* attributes)
{
    if (!attributes || vorn_array_is_immutable(attributes) || --attributes->header.refcount) return;
    bool persistent = attributes->header.type_info & VORN_PERSISTENT;
    vorn_hash_destroy(attributes);
    vorn_pefree(attributes, persistent);
}

/// Behind the number of an op array's copies: where a closure's copies find the run-time cache that they share. It goes with the last one.
inline void** shared_cache_slot(const vorn_op_array* op_array) { return reinterpret_cast<void**>(op_array->refcount + 2); }

/// The names of interfaces or traits, and their list.
inline void release_class_names(vorn_class_name* names, uint32_t count)
{
    for (uint32_t i = 0; i < count; i++) {
        vorn_string_release(names[i].name);
        vorn_string_release(names[i].lc_name);
    }
    if (names) _efree(names);
}

/// Of a class that is not linked yet.
inline void release_interface_names(vorn_class_entry* ce)
{
    release_class_names(ce->interface_names, ce->num_interfaces);
    ce->interface_names = nullptr;
    ce->num_interfaces = 0;
}
