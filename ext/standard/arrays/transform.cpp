/* The functions that derive an array from the keys or the values of one. Where the result would equal the argument, it is the argument. */
#include "Vorn/api/builders.h"
#include "Vorn/api/function.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/objects/store.h"
#include "Vorn/vm/variables.h"
#include "ext/standard/arrays/compare.h"
#include "ext/standard/arrays/elements.h"
#include "ext/standard/arrays/search.h"
#include "ext/standard/strings/strings.h"
#include "main/errors.h"

namespace {

vorn_array* array_keys(vorn_array* array, qval* filter_value, bool strict)
{
    const uint32_t count = vorn_array_count(array);
    if (count == 0) return vorn_array_hold(array);
    if (!filter_value) {
        vorn_array* result = vorn_new_packed_array(count);
        for (auto [h, key, value] : followed_elements(array)) copy_key(vorn_packed_next(result), h, key);
        return result;
    }
    vorn_array* result = vorn_new_array(0);
    search(still_array(array), filter_value, strict, [=](uint64_t h, vorn_string* key) {
        qval copy;
        copy_key(&copy, h, key);
        return vorn_array_append(result, &copy);
    });
    return result;
}

vorn_array* array_values(vorn_array* array)
{
    const uint32_t count = vorn_array_count(array);
    if (count == 0) return VORN_EMPTY_ARRAY;
    if (is_plain_list(array)) return vorn_array_hold(array);
    vorn_array* result = vorn_new_packed_array(count);
    for (auto [h, key, value] : followed_elements(array)) copy_element(vorn_packed_next(result), value);
    return result;
}

bool can_be_key(const qval* value) { return value->type == QVAL_TYPE_LONG || value->type == QVAL_TYPE_STRING; }

vorn_array* array_count_values(vorn_array* array)
{
    vorn_array* result = vorn_new_array(0);
    const still_array walked(array);
    for (auto [h, name, cell] : followed_elements(walked)) {
        qval* value = qval_deref(cell);
        if (!can_be_key(value)) {
            qel_error_docref(nullptr, E_WARNING, "Can only count string and integer values, entry skipped");
            continue;
        }
        const text_key key(value);
        qval one;
        if (qval* count = key.name ? vorn_hash_find(result, key.name) : vorn_hash_index_find(result, key.index)) {
            count->lval++;
            continue;
        }
        qval_set_int(&one, 1);
        if (key.name)
            vorn_hash_add_new(result, key.name, &one);
        else
            vorn_hash_index_add_new(result, key.index, &one);
    }
    return result;
}

vorn_array* array_flip(vorn_array* array)
{
    array_builder result(array->element_count);
    const still_array walked(array);
    for (auto [h, name, cell] : followed_elements(walked)) {
        qval *value = qval_deref(cell), old_key;
        if (!can_be_key(value)) {
            qel_error_docref(nullptr, E_WARNING, "Can only flip string and integer values, entry skipped");
            continue;
        }
        const text_key key(value);
        copy_key(&old_key, h, name);
        result.put(key.index, key.name, &old_key);
        qval_release_plain(&old_key);
    }
    return result.array;
}

vorn_array* array_change_key_case(vorn_array* array, std::optional<int64_t> letter_case)
{
    const auto convert = letter_case.value_or(CASE_LOWER) == CASE_LOWER ? qel_string_tolower : qel_string_toupper;
    array_builder result(array->element_count);
    for (auto [h, key, value] : followed_elements(array)) {
        const string_ref name(key ? convert(key) : nullptr);
        result.put(h, name, value);
    }
    return result.array;
}

vorn_array* array_reverse(vorn_array* array, bool preserve_keys)
{
    array_builder result(vorn_array_count(array));
    for (uint32_t position = array->used; position-- > 0;) {
        const qval* value = qval_follow_indirect(vorn_hash_value_at(array, position));
        if (value->type == QVAL_TYPE_UNDEF) continue;
        const auto [h, key] = vorn_hash_key_at(array, position);
        if (preserve_keys)
            result.put(h, key, value);
        else
            result.keep(key, value);
    }
    return result.array;
}

// --- array_column

/// Reads a property that exists, or for which __isset() says so. False when there is none; can run script code, so the caller holds the object.
bool read_property(vorn_object* object, vorn_string* name, qval* result)
{
    const vorn_object_handlers* handlers = object->handlers;
    if (!handlers->has_property(object, name, VORN_PROPERTY_EXISTS, nullptr)
        && !handlers->has_property(object, name, VORN_PROPERTY_NOT_NULL, nullptr))
        return false;
    const qval* value = handlers->read_property(object, name, VORN_ACCESS_READ, nullptr, result);
    if (value != result)
        qval_copy_deref(result, value);
    else if (result->type == QVAL_TYPE_REFERENCE)
        unwrap_reference(result);
    return !executor_globals.exception;
}

/// A column of a row; null stands for the row itself. The caller owns the result.
bool fetch_column(qval* row, const qval* column, qval* result)
{
    row = qval_deref(row);
    if (column->type == QVAL_TYPE_NULL) {
        qval_copy(result, row);
        return true;
    }
    const bool by_index = column->type == QVAL_TYPE_LONG;
    if (row->type == QVAL_TYPE_OBJECT) {
        const string_ref name(by_index ? vorn_long_to_str(column->lval) : vorn_string_hold(column->str));
        vorn_object* object = row->obj;
        vorn_object_hold(object);
        const bool found = read_property(object, name, result);
        vorn_object_release(object);
        return found;
    }
    if (row->type != QVAL_TYPE_ARRAY) return false;
    const qval* value = by_index ? vorn_hash_index_find(row->arr, uint64_t(column->lval)) : vorn_symtable_find(row->arr, column->str);
    if (value) qval_copy_deref(result, value);
    return value;
}

vorn_array* array_column(vorn_array* rows, qval* column_key, qval* index_key)
{
    vorn_array* result = vorn_new_array(rows->element_count);
    const still_array walked(rows);
    for (auto [h, key, row] : followed_elements(walked)) {
        qval value, index;
        if (executor_globals.exception) break;
        if (!fetch_column(row, column_key, &value)) continue;
        if (index_key && index_key->type != QVAL_TYPE_NULL && fetch_column(row, index_key, &index)) {
            array_set_qval_key(result, &index, &value);
            qval_release(&index);
            qval_release(&value);
        } else if (!append_element(result, &value))
            qval_release(&value);
    }
    return result;
}

// --- array_unique

vorn_array* unique_texts(vorn_array* array)
{
    array_builder result(array->element_count);
    vorn_array* seen = vorn_new_array(array->element_count);
    for (auto [h, key, value] : followed_elements(array)) {
        const text_key text(value);
        if (!text.usable || executor_globals.exception) break;
        if (add_to_set(seen, text)) result.put(h, key, value);
    }
    vorn_array_release(seen); // before the result moves to less room
    vorn_hash_fit(result.array);
    return result.array;
}

/// Sorts, then drops from each run of equal elements all but the one that came first.
vorn_array* unique_by_order(vorn_array* array, vorn_bucket_compare compare)
{
    vorn_array* result = vorn_array_dup(array);
    auto* list = static_cast<vorn_bucket*>(_safe_emalloc(array->element_count, sizeof(vorn_bucket), 0));
    uint32_t count = 0;
    for (auto [h, key, value] : followed_elements(array)) {
        list[count] = { *value, h, key };
        list[count].val.u2 = count;
        count++;
    }
    vorn_sort(
        list, count, sizeof(vorn_bucket), reinterpret_cast<vorn_compare_func>(compare), reinterpret_cast<vorn_swap_func>(vorn_hash_bucket_swap));
    vorn_bucket* kept = list;
    for (vorn_bucket* next = list + 1; next < list + count; next++) {
        vorn_bucket* duplicate = next;
        if (compare(kept, next) != 0)
            kept = next;
        else {
            if (next->val.u2 < kept->val.u2) std::swap(kept, duplicate);
            if (duplicate->key)
                vorn_hash_del(result, duplicate->key);
            else
                vorn_hash_index_del(result, duplicate->h);
        }
    }
    _efree(list);
    vorn_hash_fit(result);
    return result;
}

vorn_array* array_unique(vorn_array* array, std::optional<int64_t> flags)
{
    if (vorn_array_count(array) < 2) return vorn_array_hold(array);
    const still_array walked(array);
    const int64_t kind = flags.value_or(SORT_STRING);
    return kind == SORT_STRING ? unique_texts(walked) : unique_by_order(walked, array_select_value_cmp_plain(kind, false));
}

} // namespace

extern constexpr vorn_function_entry transforming_functions[] = {
    fn<"array_keys(array $array, mixed $filter_value = ?, bool $strict = false): array", array_keys>,
    fn<"array_values(array $array): array", array_values>,
    fn<"array_count_values(array $array): array", array_count_values>,
    fn<"array_column(array $array, int|string|null $column_key, int|string|null $index_key = null): array", array_column>,
    fn<"array_reverse(array $array, bool $preserve_keys = false): array", array_reverse>,
    fn<"array_flip(array $array): array", array_flip>,
    fn<"array_change_key_case(array $array, int $case = CASE_LOWER): array", array_change_key_case>,
    fn<"array_unique(array $array, int $flags = SORT_STRING): array", array_unique>,
    {},
};
