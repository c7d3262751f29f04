/* The functions that sort a variable's array. All are stable.

   Comparing can run script code, which may change or replace the variable. So whenever that is possible a copy is sorted, and the variable gets
   it at the end: it then holds the elements of the array as it was before, in order. */
#include "Vorn/api/argument_errors.h"
#include "Vorn/api/function.h"
#include "ext/standard/arrays/compare.h"
#include "ext/standard/arrays/elements.h"

namespace {

// Handed over in a global because compare_places gets nothing but two buckets. replace_array sets
// it right before each sort that reads it.
vorn_array* sorted_variables;

// Takes the address of an entry in the sorted copy as its place: the entries of one array lie in
// one block, so a higher address means further back. Different variables have different keys, so
// no tie has to be reported.
int compare_places(vorn_bucket* a, vorn_bucket* b)
{
    auto place = [](const vorn_bucket* variable) {
        return variable->key ? vorn_hash_find(sorted_variables, variable->key) : vorn_hash_index_find(sorted_variables, variable->h);
    };
    return place(a) > place(b) ? 1 : -1;
}

/// The table of global variables stays, in the order of its sorted copy.
void replace_array(qval* variable, vorn_array* array)
{
    // Script code may have given the variable another array by now, so it is asked again what it
    // holds. A packed array has no names to look places up by, and replaces the variable like any
    // other.
    if (variable->type == QVAL_TYPE_ARRAY && variable->arr == &executor_globals.symbol_table && !vorn_hash_is_packed(array)) {
        sorted_variables = array;
        vorn_hash_sort(variable->arr, compare_places, false);
        // Here the copy only told the order, so it is released. Below, the variable takes over the
        // caller's reference instead.
        return vorn_array_release(array);
    }
    qval value;
    qval_set_array(&value, array);
    qval_replace(variable, &value);
}

void sort_values(qval* variable, int64_t flags, bool reverse, bool renumber)
{
    // Decided before sorting and remembered, because afterwards the variable may hold something
    // else. From here on only `array` is sorted, whatever becomes of the variable.
    const bool needs_copy = comparing_runs_script_code(variable->arr);
    vorn_array* array = needs_copy ? vorn_array_dup(variable->arr) : variable->arr;
    array_sort_values(array, flags, reverse, renumber);
    if (needs_copy) replace_array(variable, array);
}

template <bool Reverse, bool Renumber> bool sort(qval* variable, std::optional<int64_t> flags)
{
    sort_values(variable, flags.value_or(SORT_REGULAR), Reverse, Renumber);
    return true;
}
template <int64_t Flags> bool sort_naturally(qval* variable)
{
    sort_values(variable, Flags, false, false);
    return true;
}
// Needs no copy, unlike sort_values: keys are integers or strings, and comparing those runs no
// script code.
template <bool Reverse> bool sort_by_key(vorn_array* array, std::optional<int64_t> flags)
{
    array_sort_keys(array, flags.value_or(SORT_REGULAR), Reverse);
    return true;
}

template <vorn_bucket_compare Compare, bool Renumber> bool sort_with(qval* variable, callable& callback)
{
    if (variable->arr->element_count == 0) return true;
    // The callback is set for values and for keys, so that it is found whichever of them Compare
    // looks at.
    user_comparison scope(&callback, &callback);
    // The callback is script code, so a copy is sorted in every case, and until replace_array the
    // callback sees the variable unsorted.
    vorn_array* sorted = vorn_array_dup(variable->arr);
    vorn_hash_sort(sorted, Compare, Renumber);
    replace_array(variable, sorted);
    return true;
}

// --- array_multisort

/// The comparison of each column, for the innermost call.
vorn_bucket_compare* column_comparisons;

/// What array_multisort's arguments ask for.
struct columns {
    // The arguments with references followed; the arrays still belong to the caller.
    qval** variables;
    // Runs parallel to `variables`. An entry is filled only once the flags behind its array have
    // been read.
    vorn_bucket_compare* comparisons;
    uint32_t count;
};

/// Reads arrays, each with an order and a kind of comparison behind it, in any sequence. False after throwing.
bool read_columns(columns& columns, qval* arguments, uint32_t count)
{
    int64_t flags = SORT_REGULAR;
    // Both start as false, so a flag in front of the first array is refused. Each array then
    // allows one order and one kind, in either sequence.
    bool descending = false, may_name_flags = false, may_name_order = false;
    // Flags stand behind their array, so a column is complete only at the next array or at the
    // end. With ($a, SORT_DESC, $b), reaching $b stores a descending comparison for column 0, and
    // the end stores an ascending one for column 1. At the first array there is nothing to store
    // yet.
    auto finish_column = [&] {
        if (columns.count) columns.comparisons[columns.count - 1] = array_select_value_cmp_plain(flags, descending);
        flags = SORT_REGULAR;
        descending = false;
    };
    for (uint32_t i = 0; i < count; i++) {
        qval* argument = qval_deref(&arguments[i]);
        if (argument->type == QVAL_TYPE_ARRAY) {
            finish_column();
            columns.variables[columns.count++] = argument;
            may_name_flags = may_name_order = true;
            continue;
        }
        if (argument->type != QVAL_TYPE_LONG) {
            vorn_argument_type_error(i + 1, "must be an array or a sort flag");
            return false;
        }
        // As an unsigned number a negative flag becomes huge, so one comparison refuses both ends.
        // SORT_FLAG_CASE is masked only for this check; `flags` keeps it.
        const uint64_t flag = uint64_t(argument->lval & ~int64_t(SORT_FLAG_CASE));
        if (flag > SORT_NATURAL) {
            vorn_argument_value_error(i + 1, "must be a valid sort flag");
            return false;
        }
        const bool is_order = flag == SORT_ASC || flag == SORT_DESC;
        bool& allowed = is_order ? may_name_order : may_name_flags;
        if (!allowed) {
            vorn_argument_type_error(i + 1, "must be an array or a sort flag that has not already been specified");
            return false;
        }
        allowed = false;
        if (is_order)
            descending = argument->lval == SORT_DESC;
        else
            flags = argument->lval;
    }
    // No array follows the last column to complete it.
    finish_column();
    // sort_rows relies on this: each column has to fill exactly one cell in every row.
    for (uint32_t i = 1; i < columns.count; i++)
        if (vorn_array_count(columns.variables[i]->arr) != vorn_array_count(columns.variables[0]->arr)) {
            vorn_value_error("Array sizes are inconsistent");
            return false;
        }
    return true;
}

/// One column in its new order: names stay with their values, integer keys are given anew.
vorn_array* make_column(vorn_bucket* const* rows, uint32_t row_count, uint32_t column)
{
    array_builder result(row_count);
    for (uint32_t i = 0; i < row_count; i++) result.keep(rows[i][column].key, &rows[i][column].val);
    // Set to the number of rows even where names left fewer integer keys.
    result.array->next_free_key = row_count;
    return result.array;
}

// Only the pointers change places; the cells stay where they are, however wide a row is.
void swap_rows(void* a, void* b) { std::swap(*static_cast<void**>(a), *static_cast<void**>(b)); }

/// A row is a bucket of each array and one more, which marks the end and knows the row's old place. Rows borrow: the arrays are held.
void sort_rows(const columns& columns, uint32_t row_count)
{
    // Two arrays of three elements make rows of 3 cells, 9 in all: row 1 starts at cell 3 and has
    // its end mark in cell 5.
    const uint32_t width = columns.count + 1;
    auto* cells = static_cast<vorn_bucket*>(_safe_emalloc(size_t(row_count) * width, sizeof(vorn_bucket), 0));
    auto* rows = static_cast<vorn_bucket**>(_safe_emalloc(row_count, sizeof(vorn_bucket*), 0));
    auto* arrays = static_cast<vorn_array**>(_safe_emalloc(columns.count, sizeof(vorn_array*), 0));
    for (uint32_t i = 0; i < row_count; i++) {
        rows[i] = cells + size_t(i) * width;
        qval_set_undef(&rows[i][columns.count].val);
        rows[i][columns.count].val.u2 = i;
    }
    for (uint32_t column = 0; column < columns.count; column++) {
        // Comparing may run script code that replaces the variable; this reference keeps the
        // borrowed keys and values alive.
        arrays[column] = vorn_array_hold(columns.variables[column]->arr);
        uint32_t row = 0;
        for (auto [h, key, value] : followed_elements(arrays[column])) rows[row++][column] = { *value, h, key };
    }

    // The comparison function gets only two rows, so the columns reach it through this global. A
    // comparison may itself lead to another array_multisort, which therefore puts the outer value
    // back when its sort ends.
    vorn_bucket_compare* outer = std::exchange(column_comparisons, columns.comparisons);
    vorn_sort(rows, row_count, sizeof(vorn_bucket*), qel_multisort_compare, swap_rows);
    column_comparisons = outer;

    for (uint32_t column = 0; column < columns.count; column++) {
        vorn_array* sorted = make_column(rows, row_count, column);
        replace_array(columns.variables[column], sorted);
    }
    // Only now, since make_column reads the borrowed cells up to the last column.
    for (uint32_t column = 0; column < columns.count; column++) vorn_array_release(arrays[column]);
    _efree(arrays);
    _efree(rows);
    _efree(cells);
}

bool array_multisort(unchecked first, std::span<qval> rest)
{
    const uint32_t count = uint32_t(rest.size()) + 1;
    // Room for every argument being an array, so read_columns need not check for space.
    columns columns = { static_cast<qval**>(_safe_emalloc(count, sizeof(qval*), 0)),
        static_cast<vorn_bucket_compare*>(_safe_emalloc(count, sizeof(vorn_bucket_compare), 0)), 0 };
    const bool usable = read_columns(columns, first.value, count); // the other arguments lie behind the first
    // Success means at least one array, as anything else in front is refused, so variables[0]
    // exists. Empty arrays are left as they are.
    if (usable)
        if (const uint32_t row_count = vorn_array_count(columns.variables[0]->arr)) sort_rows(columns, row_count);
    _efree(columns.variables);
    _efree(columns.comparisons);
    return usable;
}

} // namespace

// The first column that differs decides. Ascending rows (3, "b") and (3, "a") tie in column 0, and
// column 1 gives 1, so the second row goes first.
int qel_multisort_compare(const void* first, const void* second)
{
    vorn_bucket *a = *static_cast<vorn_bucket*const*>(first), *b = *static_cast<vorn_bucket*const*>(second);
    uint32_t column = 0;
    for (; a[column].val.type != QVAL_TYPE_UNDEF; column++)
        if (const int result = column_comparisons[column](a + column, b + column)) return result > 0 ? 1 : -1;
    // Here `column` stands at the end marks, whose old places settle the tie and keep the sort
    // stable.
    return array_cmp_tie_position(a + column, b + column);
}

// A constexpr table would be visible in this file alone without `extern`. The second argument of
// `sort` and `sort_with` tells whether the elements get new keys.
extern constexpr vorn_function_entry sort_functions[] = {
    fn<"sort(array &$array, int $flags = SORT_REGULAR): bool", sort<false, true>>,
    fn<"rsort(array &$array, int $flags = SORT_REGULAR): bool", sort<true, true>>,
    fn<"asort(array &$array, int $flags = SORT_REGULAR): bool", sort<false, false>>,
    fn<"arsort(array &$array, int $flags = SORT_REGULAR): bool", sort<true, false>>,
    fn<"ksort(array &$array, int $flags = SORT_REGULAR): bool", sort_by_key<false>>,
    fn<"krsort(array &$array, int $flags = SORT_REGULAR): bool", sort_by_key<true>>,
    fn<"natsort(array &$array): bool", sort_naturally<SORT_NATURAL>>,
    fn<"natcasesort(array &$array): bool", sort_naturally<SORT_NATURAL | SORT_FLAG_CASE>>,
    fn<"usort(array &$array, callable $callback): bool", sort_with<array_value_cmp_user_stable, true>>,
    fn<"uasort(array &$array, callable $callback): bool", sort_with<array_value_cmp_user_stable, false>>,
    fn<"uksort(array &$array, callable $callback): bool", sort_with<array_key_cmp_user_stable, false>>,
    fn<"array_multisort(array &?$array, mixed &?...$rest): bool", array_multisort>,
    {},
};
