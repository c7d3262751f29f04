/* The functions that put elements in or take them out at a place of the variable's array, and array_slice().

   String keys stay with their elements; integer keys are numbered anew. Iterators of a foreach by reference stay with theirs.
   In $GLOBALS an element is an INDIRECT cell that leads to a variable: taking it out empties the variable, and the cell stays. */
#include "Vorn/api/function.h"
#include "Vorn/base/convert.h"
#include "ext/standard/arrays/elements.h"

namespace {

int64_t array_push(vorn_array* array, std::span<qval> values)
{
    for (qval& value : values) {
        qval_hold(&value);
        if (append_element(array, &value)) continue;
        qval_release(&value);
        break;
    }
    return vorn_array_count(array);
}

/// Takes out an element whose value the result gets. No destructor can run, because the result holds the value.
void take_out(vorn_array* array, uint32_t position, qval* result)
{
    const qval* cell = vorn_hash_value_at(array, position);
    qval_copy_deref(result, qval_follow_indirect(const_cast<qval*>(cell)));
    if (cell->type == QVAL_TYPE_INDIRECT)
        vorn_hash_del_ind(array, array->buckets[position].key);
    else
        vorn_hash_del_at(array, position);
    array->internal_pointer = 0;
}

bool has_value(const vorn_array* array, uint32_t position)
{
    return qval_follow_indirect(vorn_hash_value_at(array, position))->type != QVAL_TYPE_UNDEF;
}

void array_pop(vorn_array* array, qval* result)
{
    uint32_t end = array->used;
    while (end > 0 && !has_value(array, end - 1)) end--;
    if (end == 0) return;
    const auto [h, key] = vorn_hash_key_at(array, end - 1);
    if (!key && h + 1 == uint64_t(array->next_free_key)) array->next_free_key--;
    take_out(array, end - 1, result);
}

/// Moves the elements together. In packed arrays positions are keys, so these change with them.
void close_gaps(vorn_array* array)
{
    if (array->used == array->element_count) return;
    if (vorn_hash_is_packed(array))
        vorn_hash_make_list(array);
    else
        vorn_hash_rehash(array);
}

/// Gives the integer keys of a hashed array the numbers 0, 1, 2, …
void renumber_integer_keys(vorn_array* array)
{
    if (array->next_free_key == INT64_MIN) return; // there is none
    int64_t next = 0;
    bool changed = false;
    for (vorn_bucket *bucket = array->buckets, *end = bucket + array->used; bucket < end; bucket++) {
        if (bucket->key || bucket->val.type == QVAL_TYPE_UNDEF) continue;
        changed |= int64_t(bucket->h) != next;
        bucket->h = uint64_t(next++);
    }
    array->next_free_key = next ? next : INT64_MIN;
    if (next == array->element_count)
        vorn_hash_make_list(array);
    else if (changed)
        vorn_hash_rehash(array);
}

void array_shift(vorn_array* array, qval* result)
{
    uint32_t first = vorn_hash_first_position(array);
    while (first < array->used && !has_value(array, first)) first++;
    if (first == array->used) return;
    take_out(array, first, result);
    if (vorn_hash_is_packed(array)) {
        if (first == 0 && array->element_count + 1 == array->used && !vorn_hash_has_iterators(array))
            vorn_hash_drop_first(array, 1);
        else
            vorn_hash_make_list(array);
        return;
    }
    renumber_integer_keys(array);
}

// --- Exchanging elements

void move_element(vorn_array* target, const vorn_bucket& element)
{
    qval value = element.val;
    if (element.key)
        vorn_hash_add_new(target, element.key, &value);
    else
        vorn_array_append(target, &value);
}

/// Gives the array the storage of another one, which is used up. The values of the old storage have been moved already.
void replace_storage(vorn_array* array, vorn_array* made)
{
    const vorn_refcounted header = array->header;
    const uint8_t iterators = array->iterators_count;
    array->destructor = nullptr;
    array->iterators_count = 0;
    vorn_hash_destroy(array);
    *array = *made;
    array->header = header;
    array->iterators_count = iterators;
    vorn_efree_size(made, sizeof(vorn_array));
}

/// In a list the elements behind the exchanged ones move, and nothing else. At the front the list begins elsewhere instead.
template <class Next> vorn_array* exchange_in_list(vorn_array* array, uint32_t offset, uint32_t length, uint32_t inserted, Next next)
{
    vorn_array* removed = length ? vorn_new_packed_array(length) : VORN_EMPTY_ARRAY;
    for (uint32_t i = offset; i < offset + length; i++) qval_copy_value(vorn_packed_next(removed), array->cells + i);
    const uint32_t rest = array->used - offset - length, used = offset + inserted + rest;
    if (offset == 0 && rest) {
        inserted > length ? vorn_hash_open_front(array, inserted - length) : vorn_hash_drop_first(array, length - inserted);
    } else {
        vorn_hash_extend(array, used, true);
        memmove(array->cells + offset + inserted, array->cells + offset + length, rest * sizeof(qval));
    }
    for (uint32_t i = 0; i < inserted; i++) next(array->cells + offset + i);
    array->used = array->element_count = used;
    array->next_free_key = used ? used : INT64_MIN; // an emptied list counts as a new array
    return removed;
}

/// Puts `inserted` values, which `next` stores one after the other, in place of `length` elements, and returns those. Nothing here runs script
/// code.
template <class Next> vorn_array* exchange(vorn_array* array, uint32_t offset, uint32_t length, uint32_t inserted, Next next)
{
    close_gaps(array);
    if (vorn_hash_has_iterators(array)) vorn_hash_iterators_splice(array, offset, length, inserted);
    array->internal_pointer = 0;
    if (vorn_hash_is_packed(array)) return exchange_in_list(array, offset, length, inserted, next);

    vorn_array *made = vorn_new_array(array->used - length + inserted), *removed = length ? vorn_new_array(length) : VORN_EMPTY_ARRAY;
    for (uint32_t i = 0; i < offset; i++) move_element(made, array->buckets[i]);
    for (uint32_t i = offset; i < offset + length; i++) {
        vorn_bucket& element = array->buckets[i];
        if (element.val.type != QVAL_TYPE_INDIRECT) {
            move_element(removed, element);
            continue;
        }
        if (has_value(array, i)) move_element(removed, { *element.val.indirect, element.h, element.key });
        qval_set_undef(element.val.indirect);
        move_element(made, element);
        made->flags |= VORN_ARRAY_HAS_EMPTY_INDIRECT;
    }
    for (uint32_t i = 0; i < inserted; i++) {
        qval value;
        next(&value);
        vorn_array_append(made, &value);
    }
    for (uint32_t i = offset + length; i < array->used; i++) move_element(made, array->buckets[i]);
    replace_storage(array, made);
    return removed;
}

int64_t array_unshift(vorn_array* array, std::span<qval> values)
{
    const qval* value = values.data();
    exchange(array, 0, 0, uint32_t(values.size()), [&](qval* cell) { qval_copy(cell, value++); });
    return vorn_array_count(array);
}

/// The part of `count` elements that an offset and a length mean. Negative ones count from the end; without a length all that follows.
struct part {
    uint32_t offset, length;

    part(int64_t count, int64_t from, std::optional<int64_t> wanted)
    {
        from = from < 0 ? std::max<int64_t>(from + count, 0) : std::min(from, count);
        const int64_t rest = count - from, taken = wanted.value_or(rest);
        offset = uint32_t(from);
        length = uint32_t(taken < 0 ? std::max<int64_t>(rest + taken, 0) : std::min(taken, rest));
    }
};

vorn_array* array_splice(vorn_array* array, int64_t offset, std::optional<int64_t> length, qval* replacement)
{
    // The frame keeps the object that a replacement may be: its destructor could change the array.
    qval source;
    qval_set_empty_array(&source);
    if (replacement) {
        qval_copy(&source, replacement);
        convert_to_array(&source);
    }
    const part cut(array->element_count, offset, length);
    vorn_followed_walker element = followed_elements(source.arr).begin();
    vorn_array* removed = exchange(array, cut.offset, cut.length, vorn_array_count(source.arr), [&](qval* cell) {
        copy_element(cell, element.value());
        ++element;
    });
    vorn_hash_fit(array);
    // The caller gets the removed elements or drops them: their destructors run when all is in place.
    qval_release(&source);
    return removed;
}

vorn_array* array_slice(vorn_array* array, int64_t offset, std::optional<int64_t> length, bool preserve_keys)
{
    const part wanted(vorn_array_count(array), offset, length);
    if (wanted.length == 0) return VORN_EMPTY_ARRAY;
    if (wanted.length == array->used && is_plain_list(array)) return vorn_array_hold(array);

    array_builder result(wanted.length);
    if (!preserve_keys && append_part(result.array, array, wanted.offset, wanted.length, copy_element)) return result.array;
    vorn_followed_walker element = followed_elements(array).begin();
    if (array != &executor_globals.symbol_table)
        element.position = vorn_hash_position_of(array, wanted.offset);
    else
        for (uint32_t i = 0; i < wanted.offset; i++) ++element;
    for (uint32_t i = 0; i < wanted.length; i++, ++element) {
        auto [h, key, value] = *element;
        if (preserve_keys)
            result.put(h, key, value);
        else
            result.keep(key, value);
    }
    return result.array;
}

} // namespace

extern constexpr vorn_function_entry stack_functions[] = {
    fn<"array_push(array &$array, mixed ...$values): int", array_push>,
    fn<"array_pop(array &$array): mixed", array_pop>,
    fn<"array_shift(array &$array): mixed", array_shift>,
    fn<"array_unshift(array &$array, mixed ...$values): int", array_unshift>,
    fn<"array_splice(array &$array, int $offset, ?int $length = null, mixed $replacement = []): array", array_splice>,
    fn<"array_slice(array $array, int $offset, ?int $length = null, bool $preserve_keys = false): array", array_slice>,
    {},
};
