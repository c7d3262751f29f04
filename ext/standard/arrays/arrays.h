/* What the array functions offer to other modules. */
#pragma once

#include "Vorn/base/hash.h"

/* Constants of scripts, registered in this order by array_minit. */
/* clang-format off */
#define QEL_ARRAY_CONSTANTS(X)                                                                                                         \
    X(EXTR_OVERWRITE, 0) X(EXTR_SKIP, 1) X(EXTR_PREFIX_SAME, 2) X(EXTR_PREFIX_ALL, 3) X(EXTR_PREFIX_INVALID, 4)                        \
    X(EXTR_PREFIX_IF_EXISTS, 5) X(EXTR_IF_EXISTS, 6) X(EXTR_REFS, 256) X(SORT_ASC, 4) X(SORT_DESC, 3) X(SORT_REGULAR, 0)               \
    X(SORT_NUMERIC, 1) X(SORT_STRING, 2) X(SORT_LOCALE_STRING, 5) X(SORT_NATURAL, 6) X(SORT_FLAG_CASE, 8) X(CASE_LOWER, 0)             \
    X(CASE_UPPER, 1) X(COUNT_NORMAL, 0) X(COUNT_RECURSIVE, 1) X(ARRAY_FILTER_USE_BOTH, 1) X(ARRAY_FILTER_USE_KEY, 2)
/* clang-format on */
enum {
#define QEL_ARRAY_CONSTANT(name, value) name = value,
    QEL_ARRAY_CONSTANTS(QEL_ARRAY_CONSTANT)
#undef QEL_ARRAY_CONSTANT
};

VORN_API int array_minit(int type, int module_number);

/* Elements of the table and, recursively, of every array in it. An array inside itself is counted once, with a warning. */
VORN_API int64_t qel_count_recursive(vorn_array* table);

/* A new string of the prefix, "_" if asked for, and the name, as a value. */
VORN_API int qel_prefix_varname(qval* result, const qval* prefix, const char* name, size_t name_length, bool add_underscore);

/* Put `source` into `target` as array_merge(), array_merge_recursive() and array_replace_recursive() do. 0 after throwing, else 1. */
VORN_API int qel_array_merge(vorn_array* target, vorn_array* source);
VORN_API int qel_array_merge_recursive(vorn_array* target, vorn_array* source);
VORN_API int qel_array_replace_recursive(vorn_array* target, vorn_array* source);

/* The order of two rows of array_multisort(), each given by the place that points to it. */
VORN_API int qel_multisort_compare(const void* first, const void* second);
