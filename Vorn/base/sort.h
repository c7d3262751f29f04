/* In-place sorting through two callbacks. Not stable: callers that need it break ties by the elements' old places. */
#pragma once

#include "Vorn/base/export.h"

typedef int (*vorn_compare_func)(const void* a, const void* b); /* above zero: a sorts after b; nothing else is asked */
typedef void (*vorn_swap_func)(void* a, void* b);
typedef void (*vorn_sort_func)(void* base, size_t count, size_t element_size, vorn_compare_func compare, vorn_swap_func swap);

VORN_API void vorn_sort(void* base, size_t count, size_t element_size, vorn_compare_func compare, vorn_swap_func swap);
VORN_API void vorn_insert_sort(void* base, size_t count, size_t element_size, vorn_compare_func compare, vorn_swap_func swap);
