/* C++ only. A faster way to sort for arrays whose elements are all of one kind: whole numbers, fractions, or text. */
#pragma once

#include "Vorn/base/hash.h"

namespace ranks {

/// What the sort flags compare elements as. `none`: in a way that has no ranks.
enum class kind { none, regular, number, text, folded_text };

/// Sorts buckets that know their places, ties by these; without the keys when the array gets new ones. False when the elements are mixed, and
/// nothing is done.
bool sort(vorn_bucket* buckets, size_t count, kind kind, bool by_key, bool reverse, bool with_keys);

/// For vorn_hash_sort_ex, beside the stable comparison of the same kind.
template <kind Kind, bool ByKey, bool Reverse>
void sort_or_compare(void* base, size_t count, size_t size, vorn_compare_func compare, vorn_swap_func swap)
{
    const bool with_keys = swap != (vorn_swap_func)vorn_hash_bucket_renum_swap;
    if (!sort(static_cast<vorn_bucket*>(base), count, Kind, ByKey, Reverse, with_keys)) vorn_sort(base, count, size, compare, swap);
}

} // namespace ranks
