/* C++ only. How the elements of arrays are ordered: by value or key, in one of seven built-in ways that the sort flags choose, or by a
   callback of the script.

   A comparison gets two buckets; only the sign of its result counts. The stable forms settle ties by the places that the elements had before
   sorting (vorn_hash_sort_ex notes them in the values' spare words), upwards in descending orders too.
   Trap: comparing arrays and objects can run script code, see comparing_runs_script_code. */
#pragma once

#include "Vorn/api/function.h"
#include "ext/standard/arrays/arrays.h"

/// The rows of the functions that sort a variable's array.
extern const vorn_function_entry sort_functions[];

/// Sorting as the flags say; unknown ones mean SORT_REGULAR.
void array_sort_values(vorn_array* array, int64_t flags, bool reverse, bool renumber);
void array_sort_keys(vorn_array* array, int64_t flags, bool reverse);
/// The comparison for the flags, not stable.
vorn_bucket_compare array_select_value_cmp_plain(int64_t flags, bool reverse);

int array_value_cmp_regular(vorn_bucket* a, vorn_bucket* b);

/// The order of two elements by their places before sorting.
int array_cmp_tie_position(const vorn_bucket* a, const vorn_bucket* b);

/// The callbacks that the comparisons below ask, from here to the end of the scope. Scopes nest: a callback may sort, too.
class user_comparison {
    user_comparison* outer;

public:
    callable *values, *keys; // null: never asked
    bool notice_given = false; // about answers that are booleans

    user_comparison(callable* values, callable* keys);
    user_comparison(const user_comparison&) = delete;
    ~user_comparison();
};
/// Once an exception is pending everything counts as equal.
int array_value_cmp_user(vorn_bucket* a, vorn_bucket* b);
int array_value_cmp_user_stable(vorn_bucket* a, vorn_bucket* b);
int array_key_cmp_user(vorn_bucket* a, vorn_bucket* b);
int array_key_cmp_user_stable(vorn_bucket* a, vorn_bucket* b);
/// Takes booleans as 1 and 0, without a notice.
int array_value_cmp_user_simple(qval* a, qval* b);

/// Whether ordering these values can call a method or an error handler, which may change the array.
bool comparing_runs_script_code(const vorn_array* array);
