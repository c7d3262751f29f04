/* Elements of arrays, strings and objects with array access: `$container[$key]`.

   Every array key is brought into its one form by normalise_key(): an integer, or a string that is no canonical decimal integer.
   Trap: looking at a key can run script code (warnings), which may free the container. Take the key first, then the cell, and
   let nothing run between finding a cell and using it. */
#pragma once

#include "Vorn/base/frame.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/object.h"
#include "Vorn/base/opcodes.h"

/* Reads an element for a constant expression; the result is a complete value of the caller's, null after an error. */
VORN_API void vorn_fetch_dimension_const(qval* result, qval* container, qval* key, int mode);

#ifdef __cplusplus

/// An array key in its one form: `name`, or else `index`. Not usable: an error was thrown.
struct array_key {
    vorn_string* name;
    uint64_t index;
    bool usable;
};

/// What is done with the element decides how an unusable key is reported.
enum class key_use { element, isset, unset };

/// Keys that are neither integers nor strings.
array_key convert_key(const qval* key, key_use use);

inline array_key normalise_key(const qval* key, key_use use = key_use::element)
{
    if (key->type == QVAL_TYPE_REFERENCE) key = &key->ref->val;
    if (key->type == QVAL_TYPE_LONG) return { nullptr, static_cast<uint64_t>(key->lval), true };
    if (key->type != QVAL_TYPE_STRING) return convert_key(key, use);
    uint64_t index = 0;
    const bool decimal = vorn_is_numeric_key(key->str->val, key->str->len, &index);
    return { decimal ? nullptr : key->str, index, true };
}

/// Null when there is no such element; an INDIRECT cell is followed.
inline qval* find_element(const vorn_array* array, const array_key& key)
{
    return key.name ? vorn_hash_find_ind(array, key.name) : vorn_hash_index_find_inline(array, key.index);
}

/// An element of a packed array, null when there is none.
inline qval* find_in_list(const vorn_array* list, uint64_t index)
{
    if (index >= list->used) return nullptr;
    qval* cell = list->cells + index;
    return cell->type != QVAL_TYPE_UNDEF ? cell : nullptr;
}

/// What a string offset is wanted for: `quiet` for isset() and ??, `refer` for everything that changes the string or needs a variable.
enum class offset_use { read, quiet, refer, unset };

/// Which byte a key means. False: there is none, and an error was thrown unless the use is quiet. Can run script code.
bool string_offset(qval* key, offset_use use, int64_t* offset);

#endif
