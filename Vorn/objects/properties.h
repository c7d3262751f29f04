/* The standard property operations: who may see which name, guards of the magic methods, the table of properties, statics.

   Invariant: a declared slot that is undefined with `uninitialised` 1 belongs to a typed property that never had a value, and no
   magic method is asked for it; undefined with 0 means unset, and the magic methods take over.
   Trap: any of these can run script code. */
#pragma once

#include "Vorn/base/hash.h"
#include "Vorn/base/object.h"

/* What the lookup answers for a name that the scope must not touch. */
#define VORN_WRONG_PROPERTY_INFO ((vorn_property_info*)(intptr_t)-1)

/* Bits of a guard word: which magic method runs for that name. */
enum { VORN_GUARD_GET = 1, VORN_GUARD_SET = 2, VORN_GUARD_UNSET = 4, VORN_GUARD_ISSET = 8 };

/* Null: dynamic. VORN_WRONG_PROPERTY_INFO: refused. */
VORN_API vorn_property_info* vorn_get_property_info(vorn_class_entry* ce, vorn_string* name, int silent);
/* 0 when the current scope may see this key of the object's table, else -1. */
VORN_API int vorn_check_property_access(const vorn_object* object, vorn_string* key, bool is_dynamic);
VORN_API uint32_t* vorn_get_property_guard(vorn_object* object, vorn_string* name);

VORN_API qval* vorn_std_read_property(vorn_object* object, vorn_string* name, int mode, void** cache, qval* buffer);
VORN_API qval* vorn_std_write_property(vorn_object* object, vorn_string* name, qval* value, void** cache);
VORN_API qval* vorn_std_get_property_ptr_ptr(vorn_object* object, vorn_string* name, int mode, void** cache);
VORN_API int vorn_std_has_property(vorn_object* object, vorn_string* name, int check, void** cache);
VORN_API void vorn_std_unset_property(vorn_object* object, vorn_string* name, void** cache);

/* Gives an object without a property table one whose entries point into its declared slots. */
VORN_API void rebuild_object_properties(vorn_object* object);
VORN_API vorn_array* vorn_std_get_properties(vorn_object* object);
/* Makes the object's property table its own when others hold it, too. */
VORN_API void vorn_separate_object_properties(vorn_object* object);

/* A class that has static properties needs a place for the address of their values. */
VORN_API void vorn_class_reserve_statics(vorn_class_entry* ce);
/* Makes the table of values from the defaults, unless there is one. The defaults stay what was declared. */
VORN_API void vorn_class_init_statics(vorn_class_entry* ce);
/* Null when there is no such static property (an error is pending unless `mode` is VORN_ACCESS_ISSET). */
VORN_API qval* vorn_std_get_static_property_with_info(vorn_class_entry* ce, vorn_string* name, int mode, vorn_property_info** info);
VORN_API qval* vorn_std_get_static_property(vorn_class_entry* ce, vorn_string* name, int mode);
VORN_API bool vorn_std_unset_static_property(vorn_class_entry* ce, vorn_string* name);

/* The class on whose behalf code runs: the fake scope, or the running function's class. */
VORN_API vorn_class_entry* vorn_property_scope(void);
/* Whether code of the scope may use a member that `ce` has declared. */
bool vorn_scope_may_use(uint32_t flags, const vorn_class_entry* ce, const vorn_class_entry* scope);
/* "public", "protected" or "private". */
VORN_API const char* vorn_visibility_name(uint32_t flags);

#ifdef __cplusplus
#include "Vorn/base/errors.h"
#include "Vorn/base/executor_globals.h"

/// Runs `action` as code of the class.
template <typename Action> auto as_class(vorn_class_entry* ce, Action action)
{
    temporarily acting(executor_globals.fake_scope, ce);
    return action();
}

/// The value under a dynamic name, or null. The cache's second word remembers the bucket; a stale one is noticed and replaced.
inline qval* vorn_find_dynamic_property(const vorn_array* table, vorn_string* name, void** cache)
{
    if (cache) {
        uint64_t distance = (uint64_t)(-(intptr_t)cache[1] - 2);
        if (distance < (uint64_t)table->used * sizeof(vorn_bucket)) {
            auto* bucket = (vorn_bucket*)((char*)table->buckets + distance);
            if (bucket->val.type != QVAL_TYPE_UNDEF && bucket->key == name) return &bucket->val;
        }
    }
    qval* value = vorn_hash_find(table, name);
    if (value && cache) cache[1] = (void*)(-2 - ((char*)value - (char*)table->buckets));
    return value;
}

#endif
