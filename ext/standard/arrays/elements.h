/* C++ only. What functions that make arrays out of arrays are written with.

   Walk the source with `for (auto [h, key, value] : followed_elements(array))` of Vorn/base/hash.h, which skips holes and follows INDIRECT
   cells. Build the result with an array_builder. Its functions borrow the values and copy them with copy_element(). */
#pragma once

#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/owned.h"
#include "Vorn/objects/properties.h"

/// $array[] = value. False after throwing, when the largest integer key is taken; the value is still the caller's then.
inline bool append_element(vorn_array* array, qval* value)
{
    if (vorn_array_append(array, value)) [[likely]]
        return true;
    vorn_throw_error(nullptr, "Cannot add element to the array as the next element is already occupied");
    return false;
}

/// An array being made. Whoever gives up halfway releases `array`.
struct array_builder {
    vorn_array* array;

    explicit array_builder(uint32_t size)
        : array(vorn_new_array(size))
    {
    }
    explicit array_builder(vorn_array* array)
        : array(array)
    {
    }

    /// Under the next free key; false after throwing.
    bool append(const qval* value)
    {
        qval copy;
        copy_element(&copy, value);
        if (append_element(array, &copy)) [[likely]]
            return true;
        qval_release(&copy);
        return false;
    }
    /// Under the given key, over what is there.
    void put(uint64_t h, vorn_string* key, const qval* value)
    {
        qval copy;
        copy_element(&copy, value);
        store_under(array, h, key, &copy);
    }
    /// Under its name, or, when it had an integer key, under the next free one; false after throwing.
    bool keep(vorn_string* key, const qval* value)
    {
        if (!key) return append(value);
        put(0, key, value);
        return true;
    }
};

/// The key that a value gives: an integer, also one written as text, or the text. Not usable after throwing; can run script code.
struct text_key {
    vorn_string* name = nullptr; // null: an integer key
    string_ref held;
    uint64_t index = 0;
    bool usable = true;

    explicit text_key(qval* value)
    {
        value = qval_deref(value);
        if (value->type == QVAL_TYPE_LONG) {
            index = uint64_t(value->lval);
            return;
        }
        vorn_string* made;
        name = qval_try_get_tmp_string(value, &made);
        held = string_ref(made);
        usable = name;
        if (usable && vorn_is_numeric_key(name->val, name->len, &index)) name = nullptr;
    }
    bool operator==(const text_key& other) const
    {
        if (!usable || !other.usable || !name != !other.name) return false;
        return name ? vorn_string_equals(name, other.name) : index == other.index;
    }
};

/// Sets of texts are arrays with the texts as keys. False when it is there already.
inline bool add_to_set(vorn_array* set, const text_key& text)
{
    qval nothing;
    qval_set_null(&nothing);
    return text.name ? vorn_hash_add(set, text.name, &nothing) : vorn_hash_index_add(set, text.index, &nothing);
}

/// An argument passed by value, for functions that run script code while they walk it. The frame holds every such array; only $GLOBALS is the
/// live table of variables, so that is copied.
struct still_array {
    vorn_array *array, *copy;
    explicit still_array(vorn_array* argument)
        : array(argument)
        , copy(argument == &executor_globals.symbol_table ? vorn_array_dup(argument) : nullptr)
    {
        if (copy) array = copy;
    }
    still_array(const still_array&) = delete;
    ~still_array()
    {
        if (copy) vorn_array_release(copy);
    }
    operator vorn_array*() const { return array; }
    vorn_array* operator->() const { return array; }
};

/// The elements of an array, or the properties of an object.
inline vorn_array* table_of(const qval* value)
{
    return value->type == QVAL_TYPE_ARRAY ? value->arr : value->obj->handlers->get_properties(value->obj);
}
/// The same to be changed; the array must be the variable's own already.
inline vorn_array* table_to_change(const qval* value)
{
    if (value->type == QVAL_TYPE_OBJECT) vorn_separate_object_properties(value->obj);
    return table_of(value);
}

/// The references that a recursive function is inside of, innermost first. Only a reference can lead back into an array that is being walked,
/// and then it has more than one holder.
struct reference_path {
    const vorn_reference* reference;
    const reference_path* outer;

    /// Whether following the reference would go round in a circle; true after throwing.
    static bool refuse_circle(const reference_path* path, const vorn_reference* next)
    {
        if (next->header.refcount == 1) return false;
        while (path && path->reference != next) path = path->outer;
        if (path) vorn_throw_error(nullptr, "Recursion detected");
        return path;
    }
};

/// The same for an argument in its slot, which then holds the copy.
inline void make_still(qval* argument)
{
    if (argument->arr != &executor_globals.symbol_table) return;
    qval live;
    qval_copy_value(&live, argument);
    qval_set_array(argument, vorn_array_dup(live.arr));
    qval_release(&live);
}

/// Every position holds an element, and appending goes on behind them: the array is the list of its own values.
inline bool is_plain_list(const vorn_array* array)
{
    return vorn_hash_is_packed(array) && array->element_count == array->used && array->next_free_key == array->used;
}
