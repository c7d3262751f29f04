/* C++ only. Finding the elements that equal a value, by === or ==. The loops are made for the type of the value, so that the usual cases need no
   general comparison. */
#pragma once

#include "Vorn/base/operators.h"

namespace searching {

/// Whoever takes out what he finds leaves a gap at the front, which is passed over once.
template <class Matches, class Found> void scan(vorn_array* array, Matches matches, Found found)
{
    vorn_followed_walker element = { array, array->used == array->element_count ? 0 : vorn_hash_first_position(array) };
    for (element.skip(); element != vorn_element_end(); ++element) {
        auto [h, key, value] = *element;
        if (matches(qval_deref(value)) && !found(h, key)) return;
    }
}

/// == of two strings. Nothing that begins with a byte above the digits is a number.
inline bool equal_strings(vorn_string* a, vorn_string* b)
{
    if (a == b) return true;
    return *a->val > '9' || *b->val > '9' ? vorn_string_equals(a, b) : vorni_smart_streq(a, b);
}

} // namespace searching

/// Calls found(h, key) for each match in order, as long as it returns true. Comparing with objects can run script code.
template <class Found> void search(vorn_array* array, qval* needle, bool strict, Found found)
{
    using searching::scan;
    const int64_t number = needle->lval;
    vorn_string* text = needle->str;
    if (needle->type == QVAL_TYPE_LONG && strict)
        scan(
            array, [=](const qval* value) { return value->type == QVAL_TYPE_LONG && value->lval == number; }, found);
    else if (needle->type == QVAL_TYPE_LONG)
        scan(
            array, [=](qval* value) { return value->type == QVAL_TYPE_LONG ? value->lval == number : vorn_compare(needle, value) == 0; }, found);
    else if (needle->type == QVAL_TYPE_STRING && strict)
        scan(
            array, [=](const qval* value) { return value->type == QVAL_TYPE_STRING && vorn_string_equals(value->str, text); }, found);
    else if (needle->type == QVAL_TYPE_STRING)
        scan(
            array,
            [=](qval* value) {
                return value->type == QVAL_TYPE_STRING ? searching::equal_strings(value->str, text) : vorn_compare(needle, value) == 0;
            },
            found);
    else if (strict)
        scan(
            array, [=](qval* value) { return vorn_is_identical(needle, value); }, found);
    else
        scan(
            array, [=](qval* value) { return vorn_compare(needle, value) == 0; }, found);
}
