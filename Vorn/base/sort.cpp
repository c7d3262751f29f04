/* Quick sort that leaves short ranges to an insertion sort, and to a heap sort those that it has divided badly again and again. Elements only
   move through the caller's swap.

   Which pairs are compared and swapped, and in which order, is fixed: scripts see the order of equal elements and of inconsistent
   comparison functions. */
#include "Vorn/base/sort.h"

#include <algorithm>
#include <bit>

namespace {

struct sorter {
    size_t size;
    vorn_compare_func compare;
    vorn_swap_func swap;

    bool after(char* a, char* b) const { return compare(a, b) > 0; }
    char* at(char* base, size_t index) const { return base + index * size; }

    void sort2(char* a, char* b) const
    {
        if (after(a, b)) swap(a, b);
    }
    void sort3(char* a, char* b, char* c) const
    {
        if (after(a, b)) {
            if (!after(c, b)) {
                swap(a, c);
                return;
            }
            swap(a, b);
            if (after(b, c)) swap(b, c);
        } else if (after(b, c)) {
            swap(b, c);
            if (after(a, b)) swap(a, b);
        }
    }
    // Lets the last of the given elements sink into the sorted ones before it.
    template <class... Rest> void sink(char* last, char* before, Rest... rest) const
    {
        if (!after(before, last)) return;
        swap(before, last);
        if constexpr (sizeof...(rest) > 0) sink(before, rest...);
    }
    void sort4(char* a, char* b, char* c, char* d) const
    {
        sort3(a, b, c);
        sink(d, c, b, a);
    }
    void sort5(char* a, char* b, char* c, char* d, char* e) const
    {
        sort4(a, b, c, d);
        sink(e, d, c, b, a);
    }

    void move_down(char* element, char* place) const
    {
        for (; element != place; element -= size) swap(element, element - size);
    }

    // Where x belongs among the sorted elements before it, the last of which is greater; looks at every second one.
    size_t place_of(char* base, size_t index) const
    {
        char* x = at(base, index);
        size_t j = index - 1;
        while (true) {
            if (!after(at(base, j - 2), x)) return after(at(base, j - 1), x) ? j - 1 : j;
            if (j - 2 == 0) return 0;
            if (j - 2 == 1) return after(x, base) ? 1 : 0;
            j -= 2;
        }
    }

    void insert_sort(char* base, size_t count) const
    {
        auto element = [&](size_t index) { return at(base, index); };
        switch (count) {
        case 0:
        case 1: return;
        case 2: return sort2(base, element(1));
        case 3: return sort3(base, element(1), element(2));
        case 4: return sort4(base, element(1), element(2), element(3));
        case 5: return sort5(base, element(1), element(2), element(3), element(4));
        }
        for (size_t i = 1; i < 6; i++) {
            char *x = element(i), *place = x - size;
            if (!after(place, x)) continue;
            while (place != base && after(place - size, x)) place -= size;
            move_down(x, place);
        }
        for (size_t i = 6; i < count; i++)
            if (after(element(i - 1), element(i))) move_down(element(i), element(place_of(base, i)));
    }

    // Splits around the median at index 1; returns the first element of the right part.
    char* partition(char* base, char* end) const
    {
        char *pivot = base + size, *i = pivot + size, *j = end - size;
        while (true) {
            while (after(pivot, i)) {
                i += size;
                if (i == j) return i;
            }
            j -= size;
            if (j == i) return i;
            while (after(j, pivot)) {
                j -= size;
                if (j == i) return i;
            }
            swap(i, j);
            i += size;
            if (i == j) return i;
        }
    }

    void heap_sort(char* base, size_t count) const
    {
        auto settle = [&](size_t parent) {
            for (size_t child; (child = 2 * parent + 1) < count; parent = child) {
                if (child + 1 < count && after(at(base, child + 1), at(base, child))) child++;
                if (!after(at(base, child), at(base, parent))) return;
                swap(at(base, child), at(base, parent));
            }
        };
        for (size_t parent = count / 2; parent-- > 0;) settle(parent);
        while (--count > 0) {
            swap(base, at(base, count));
            settle(0);
        }
    }

    void sort(char* base, size_t count, int divisions) const
    {
        while (count > 16) {
            if (divisions-- == 0) return heap_sort(base, count);
            char *middle = at(base, count / 2), *end = at(base, count);
            if (count >= 1024)
                sort5(base, at(base, count / 4), middle, at(base, count / 2 + count / 4), end - size);
            else
                sort3(base, middle, end - size);
            swap(base + size, middle);
            char* right = partition(base, end);
            swap(base + size, right - size);
            size_t left_count = static_cast<size_t>(right - size - base) / size, right_count = static_cast<size_t>(end - right) / size;
            if (left_count < right_count) {
                sort(base, left_count, divisions);
                base = right;
                count = right_count;
            } else {
                sort(right, right_count, divisions);
                count = left_count;
            }
        }
        insert_sort(base, count);
    }
};
} // namespace

void vorn_sort(void* base, size_t count, size_t element_size, vorn_compare_func compare, vorn_swap_func swap)
{
    sorter{ element_size, compare, swap }.sort(static_cast<char*>(base), count, 3 * std::bit_width(count)); // more than any usual order needs
}
void vorn_insert_sort(void* base, size_t count, size_t element_size, vorn_compare_func compare, vorn_swap_func swap)
{
    sorter{ element_size, compare, swap }.insert_sort(static_cast<char*>(base), count);
}
