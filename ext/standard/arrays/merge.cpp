/* Joining arrays: merging appends what has an integer key, replacing overwrites by any key. The recursive forms go into arrays on both sides.

   Arrays that contain themselves are told by marks: merging marks the target's array as it was before it became the result's own, replacing
   marks the source's. */
#include "Vorn/api/argument_errors.h"
#include "Vorn/api/function.h"
#include "Vorn/api/parse.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/nesting.h"
#include "Vorn/base/walk_mark.h"
#include "Vorn/vm/variables.h"
#include "ext/standard/arrays/arrays.h"
#include "ext/standard/arrays/elements.h"

namespace {

/// Whether a recursive function is in this array already, after throwing.
bool is_circle(const vorn_array* array)
{
    vorn_check_nesting();
    if (!array || !is_being_walked(&array->header)) return false;
    vorn_throw_error(nullptr, "Recursion detected");
    return true;
}

vorn_array* array_in(qval* cell)
{
    cell = qval_deref(cell);
    return cell->type == QVAL_TYPE_ARRAY ? cell->arr : nullptr;
}

/// Unties the cell from references and other holders of its array.
void make_own(qval* cell)
{
    unwrap_reference(cell);
    if (cell->type == QVAL_TYPE_ARRAY) vorn_array_separate(cell);
}

void make_own_array(qval* cell)
{
    make_own(cell);
    if (cell->type == QVAL_TYPE_NULL) {
        vorn_array* list = vorn_new_array(1);
        vorn_array_append(list, cell);
        qval_set_array(cell, list);
    } else if (cell->type != QVAL_TYPE_ARRAY) {
        convert_to_array(cell);
        vorn_array_separate(cell);
    }
}

/// Joins two values that have the same name. False after throwing.
bool merge_into(qval* cell, qval* added)
{
    vorn_array* inside = array_in(cell);
    if (is_circle(inside)) return false;
    const walk_mark mark(inside ? &inside->header : nullptr);
    make_own_array(cell);
    added = qval_deref(added);
    if (added->type != QVAL_TYPE_ARRAY && added->type != QVAL_TYPE_OBJECT) return array_builder(cell->arr).append(added);
    qval source;
    qval_copy(&source, added);
    convert_to_array(&source);
    const bool done = qel_array_merge_recursive(cell->arr, source.arr);
    qval_release(&source);
    return done;
}

/// The number of elements in all; false after throwing when one is no array.
bool count_all(std::span<qval> arrays, uint32_t first_number, uint64_t* count)
{
    for (size_t i = 0; i < arrays.size(); i++) {
        if (arrays[i].type != QVAL_TYPE_ARRAY) {
            vorn_argument_type_error(first_number + uint32_t(i), "must be of type array, %s given", vorn_qval_type_name(&arrays[i]));
            return false;
        }
        *count += vorn_array_count(arrays[i].arr);
    }
    return true;
}

/// Whether merging would give every element the key that it has.
bool keeps_its_keys(const vorn_array* array)
{
    if (vorn_hash_is_packed(array)) return is_plain_list(array);
    for (vorn_element bucket : elements(array))
        if (!bucket.key) return false;
    return array->next_free_key <= 0;
}

template <auto Merge> vorn_array* merge(std::span<qval> arrays)
{
    uint64_t count = 0;
    if (!count_all(arrays, 1, &count) || count == 0) return VORN_EMPTY_ARRAY;
    for (qval& array : arrays)
        if (vorn_array_count(array.arr) == count && keeps_its_keys(array.arr)) return vorn_array_hold(array.arr); // all others are empty
    vorn_array* result = vorn_new_array(uint32_t(std::min<uint64_t>(count, UINT32_MAX)));
    qel_array_merge(result, arrays[0].arr);
    for (qval& array : arrays.subspan(1))
        if (!Merge(result, array.arr)) break;
    return result;
}

template <auto Replace> vorn_array* replace(vorn_array* array, std::span<qval> replacements)
{
    uint64_t count = 0;
    if (!count_all(replacements, 2, &count) || count == 0) return vorn_array_hold(array);
    vorn_array* result = vorn_array_dup(array);
    for (qval& replacement : replacements)
        if (!Replace(result, replacement.arr)) break;
    return result;
}

int replace_elements(vorn_array* target, vorn_array* source)
{
    array_builder result(target);
    for (auto [h, key, value] : followed_elements(source)) result.put(h, key, value);
    return 1;
}

} // namespace

int qel_array_merge(vorn_array* target, vorn_array* source)
{
    if (append_part(target, source, 0, source->used, copy_element)) return 1;
    const bool has_new_keys_only = target->element_count == 0;
    vorn_hash_extend(target, target->used + source->element_count, vorn_hash_is_packed(source));
    array_builder result(target);
    for (auto [h, key, value] : followed_elements(source)) {
        if (key && has_new_keys_only) {
            qval copy;
            copy_element(&copy, value);
            vorn_hash_add_new(target, key, &copy);
        } else if (!result.keep(key, value))
            return 0;
    }
    return 1;
}

int qel_array_merge_recursive(vorn_array* target, vorn_array* source)
{
    array_builder result(target);
    for (auto [h, key, value] : followed_elements(source)) {
        qval* present = key ? vorn_hash_find_ind(target, key) : nullptr;
        if (!(present ? merge_into(present, value) : result.keep(key, value))) return 0;
    }
    return 1;
}

int qel_array_replace_recursive(vorn_array* target, vorn_array* source)
{
    for (auto [h, key, value] : followed_elements(source)) {
        vorn_array* inner = array_in(value);
        qval* present = !inner ? nullptr : key ? vorn_hash_find_ind(target, key) : vorn_hash_index_find(target, h);
        if (!present || !array_in(present)) {
            array_builder(target).put(h, key, value);
            continue;
        }
        if (is_circle(inner)) return 0;
        const walk_mark mark(&inner->header);
        make_own(present);
        if (!qel_array_replace_recursive(present->arr, inner)) return 0;
    }
    return 1;
}

extern constexpr vorn_function_entry merging_functions[] = {
    fn<"array_merge(array ...$arrays): array", merge<qel_array_merge>>,
    fn<"array_merge_recursive(array ...$arrays): array", merge<qel_array_merge_recursive>>,
    fn<"array_replace(array $array, array ...$replacements): array", replace<replace_elements>>,
    fn<"array_replace_recursive(array $array, array ...$replacements): array", replace<qel_array_replace_recursive>>,
    {},
};
