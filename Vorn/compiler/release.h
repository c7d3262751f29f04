/* Releasing what functions, classes and members may or may not have. */
#pragma once

#include "Vorn/base/hash.h"

inline void release_if_set(vorn_string* string)
{
    if (string) vorn_string_release(string);
}

inline void release_attributes(vorn_array* attributes)
{
    if (!attributes || vorn_array_is_immutable(attributes) || --attributes->header.refcount) return;
    bool persistent = attributes->header.type_info & VORN_PERSISTENT;
    vorn_hash_destroy(attributes);
    vorn_pefree(attributes, persistent);
}
