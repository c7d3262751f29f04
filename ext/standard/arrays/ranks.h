/* C++ only. A faster way to sort for arrays whose elements are all of one kind: whole numbers, fractions, or text. */
#pragma once

#include "Vorn/base/hash.h"

namespace ranks {

/// What the sort flags compare elements as. `none`: in a way that has no ranks.
enum class kind { none, regular, number, text, folded_text };

/// What vorn_hash_sort_ex hands over: buckets, or plain cells of `element_size` when the array gets new keys.
struct elements {
    char* base;
    size_t count, element_size;

    bool have_keys() const { return element_size == sizeof(vorn_bucket); }
    qval* value(uint32_t position) const { return reinterpret_cast<qval*>(base + position * element_size); }
    vorn_bucket* bucket(uint32_t position) const { return reinterpret_cast<vorn_bucket*>(base) + position; }
};

/// Sorts elements that know their places, ties by these. False when they are mixed, and nothing is done.
bool sort(const elements& elements, kind kind, bool by_key, bool reverse);

/// For vorn_hash_sort_ex, beside the stable comparison of the same kind.
template <kind Kind, bool ByKey, bool Reverse>
void sort_or_compare(void* base, size_t count, size_t size, vorn_compare_func compare, vorn_swap_func swap)
{
    if (!sort({ static_cast<char*>(base), count, size }, Kind, ByKey, Reverse)) vorn_sort(base, count, size, compare, swap);
}

} // namespace ranks
