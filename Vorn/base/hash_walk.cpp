/* What walks a hash table as a whole: positions, iterators that survive changes, the apply family, merging, conversion of keys, sorting,
   comparing.

   Callbacks may change the table they are called for: every walk keeps a position, never a pointer, across them. */
#include <algorithm>

#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/executor_globals.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/nesting.h"
#include "Vorn/base/owned.h"
#include "Vorn/base/walk_mark.h"

namespace {

uint32_t live_from(const vorn_array* table, uint32_t position)
{
    while (position < table->used && !vorn_hash_is_live(table, position)) position++;
    return position;
}
} // namespace

// --- Positions

uint32_t vorn_hash_first_position(vorn_array* table)
{
    const uint32_t known = vorn_hash_leading_gap(table), first = live_from(table, known);
    if (first == known) return first;
    const uint32_t shift = first < 0x800 ? 0 : 21 - static_cast<uint32_t>(__builtin_clz(first));
    table->leading_gap = static_cast<uint16_t>(shift << 11 | first >> shift);
    return first;
}

uint32_t vorn_hash_position_of(vorn_array* table, uint32_t number)
{
    if (table->element_count == table->used) return std::min(number, table->used);
    if (number > table->element_count / 2) { // the end is nearer
        uint32_t position = table->used;
        for (; number < table->element_count; number += vorn_hash_is_live(table, position)) position--;
        return position;
    }
    uint32_t position = vorn_hash_first_position(table);
    while (number-- > 0) position = live_from(table, position + 1);
    return position;
}

uint32_t vorn_hash_get_current_pos(const vorn_array* table) { return live_from(table, table->internal_pointer); }
void vorn_hash_internal_pointer_reset_ex(vorn_array* table, uint32_t* position) { *position = vorn_hash_first_position(table); }
void vorn_hash_internal_pointer_end_ex(vorn_array* table, uint32_t* position)
{
    for (uint32_t last = table->used; last-- > 0;) {
        if (!vorn_hash_is_live(table, last)) continue;
        *position = last;
        return;
    }
    *position = table->used;
}

int vorn_hash_move_forward_ex(vorn_array* table, uint32_t* position)
{
    uint32_t current = live_from(table, *position);
    if (current >= table->used) return -1;
    *position = live_from(table, current + 1);
    return 0;
}
int vorn_hash_move_backwards_ex(vorn_array* table, uint32_t* position)
{
    if (*position >= table->used) return -1;
    uint32_t current = *position;
    while (current > 0)
        if (vorn_hash_is_live(table, --current)) {
            *position = current;
            return 0;
        }
    *position = table->used;
    return 0;
}

int vorn_hash_get_current_key_ex(const vorn_array* table, vorn_string** string_key, uint64_t* integer_key, const uint32_t* position)
{
    const uint32_t current = live_from(table, *position);
    if (current >= table->used) return VORN_HASH_KEY_NON_EXISTENT;
    const auto [h, key] = vorn_hash_key_at(table, current);
    if (key) {
        *string_key = key;
        return VORN_HASH_KEY_IS_STRING;
    }
    *integer_key = h;
    return VORN_HASH_KEY_IS_LONG;
}
void vorn_hash_get_current_key_qval_ex(const vorn_array* table, qval* key, const uint32_t* position)
{
    const uint32_t current = live_from(table, *position);
    if (current >= table->used) return qval_set_null(key);
    const auto [h, name] = vorn_hash_key_at(table, current);
    copy_key(key, h, name);
}
int vorn_hash_get_current_key_type_ex(vorn_array* table, uint32_t* position)
{
    vorn_string* name;
    uint64_t h;
    return vorn_hash_get_current_key_ex(table, &name, &h, position);
}
qval* vorn_hash_get_current_data_ex(vorn_array* table, uint32_t* position)
{
    const uint32_t current = live_from(table, *position);
    return current < table->used ? vorn_hash_value_at(table, current) : nullptr;
}

// --- Iterators. A slot is free (null), bound to a table, or bound to one that has been destroyed. A table's count stays at 255 once it got
// there: such a table is treated as always having iterators.
//
// While a table is being walked, script code may copy it and go on with either of the two. So an iterator is a ring of slots, linked by
// next_copy: one for each table that may turn up next. The one that does wins, the others are given back.

namespace {

vorn_array* const destroyed_table = (vorn_array*)UINTPTR_MAX;

void count_iterator(vorn_array* table, int step)
{
    if (table && table != destroyed_table && table->iterators_count != 255) table->iterators_count += static_cast<uint8_t>(step);
}
void bind(vorn_hash_iterator& iterator, vorn_array* table, uint32_t position)
{
    count_iterator(iterator.table, -1);
    count_iterator(table, 1);
    iterator.table = table;
    iterator.position = position;
}
} // namespace

uint32_t vorn_hash_iterator_add(vorn_array* table, uint32_t position)
{
    vorn_executor_globals& globals = executor_globals;
    uint32_t number = globals.hash_iterators_used; // free slots in between are looked for only when the last one is taken
    if (number == globals.hash_iterators_count)
        for (number = 0; number < globals.hash_iterators_count && globals.hash_iterators[number].table;) number++;
    if (number == globals.hash_iterators_count) {
        uint32_t count = number + 8 + number / 2;
        size_t bytes = count * sizeof(vorn_hash_iterator);
        if (globals.hash_iterators == globals.hash_iterators_slots) {
            globals.hash_iterators = static_cast<vorn_hash_iterator*>(_emalloc(bytes));
            memcpy(globals.hash_iterators, globals.hash_iterators_slots, number * sizeof(vorn_hash_iterator));
        } else {
            globals.hash_iterators = static_cast<vorn_hash_iterator*>(_erealloc(globals.hash_iterators, bytes));
        }
        memset(globals.hash_iterators + number, 0, (count - number) * sizeof(vorn_hash_iterator));
        globals.hash_iterators_count = count;
    }
    globals.hash_iterators[number].next_copy = number;
    bind(globals.hash_iterators[number], table, position);
    if (globals.hash_iterators_used <= number) globals.hash_iterators_used = number + 1;
    return number;
}

namespace {

void release_slot(uint32_t number)
{
    vorn_executor_globals& globals = executor_globals;
    bind(globals.hash_iterators[number], nullptr, 0);
    while (globals.hash_iterators_used > 0 && !globals.hash_iterators[globals.hash_iterators_used - 1].table) globals.hash_iterators_used--;
}
/// Gives back all other slots of the ring.
void drop_copies(uint32_t number)
{
    vorn_hash_iterator* iterators = executor_globals.hash_iterators;
    for (uint32_t copy = iterators[number].next_copy, next; copy != number; copy = next) {
        next = iterators[copy].next_copy;
        release_slot(copy);
    }
    iterators[number].next_copy = number;
}
} // namespace

void _vorn_hash_iterators_copy(vorn_array* table, vorn_array* copy)
{
    for (uint32_t number = 0, end = executor_globals.hash_iterators_used; number < end; number++) {
        vorn_hash_iterator* iterators = executor_globals.hash_iterators;
        if (iterators[number].table != table) continue;
        uint32_t position = iterators[number].position < copy->used ? iterators[number].position : copy->used;
        uint32_t unused = iterators[number].next_copy; // a slot of the ring whose table is gone
        while (unused != number && iterators[unused].table != destroyed_table) unused = iterators[unused].next_copy;
        if (unused != number) {
            bind(iterators[unused], copy, position);
            continue;
        }
        uint32_t added = vorn_hash_iterator_add(copy, position);
        iterators = executor_globals.hash_iterators;
        iterators[added].next_copy = iterators[number].next_copy;
        iterators[number].next_copy = added;
    }
}

uint32_t vorn_hash_iterator_pos(uint32_t number, vorn_array* table)
{
    vorn_hash_iterator* iterators = executor_globals.hash_iterators;
    vorn_hash_iterator& iterator = iterators[number];
    if (VORN_UNLIKELY(iterator.table != table)) {
        uint32_t copy = iterator.next_copy;
        while (copy != number && iterators[copy].table != table) copy = iterators[copy].next_copy;
        bind(iterator, table, copy != number ? iterators[copy].position : vorn_hash_get_current_pos(table));
    }
    if (VORN_UNLIKELY(iterator.next_copy != number)) drop_copies(number);
    return iterator.position;
}
/// The walk is about to make references of the elements: a copy made meanwhile must not see them.
uint32_t vorn_hash_iterator_pos_ex(uint32_t number, qval* array) { return vorn_hash_iterator_pos(number, vorn_array_separate(array)); }

void vorn_hash_iterator_set_pos(uint32_t number, uint32_t position) { executor_globals.hash_iterators[number].position = position; }

void vorn_hash_iterator_del(uint32_t number)
{
    if (number == UINT32_MAX) return; // a loop over nothing
    drop_copies(number);
    release_slot(number);
}

namespace {

template <class Visit> void iterators_of(const vorn_array* table, Visit visit)
{
    vorn_hash_iterator *iterator = executor_globals.hash_iterators, *end = iterator + executor_globals.hash_iterators_used;
    for (; iterator != end; iterator++)
        if (iterator->table == table) visit(*iterator);
}
} // namespace

uint32_t vorn_hash_iterators_lower_pos(vorn_array* table, uint32_t start)
{
    uint32_t lowest = table->used;
    iterators_of(table, [&](vorn_hash_iterator& iterator) {
        if (iterator.position >= start && iterator.position < lowest) lowest = iterator.position;
    });
    return lowest;
}
void _vorn_hash_iterators_update(vorn_array* table, uint32_t from, uint32_t to)
{
    iterators_of(table, [&](vorn_hash_iterator& iterator) {
        if (iterator.position == from) iterator.position = to;
    });
}
void vorn_hash_iterators_advance(vorn_array* table, uint32_t step)
{
    iterators_of(table, [&](vorn_hash_iterator& iterator) { iterator.position += step; });
}
void vorn_hash_iterators_splice(vorn_array* table, uint32_t offset, uint32_t removed, uint32_t inserted)
{
    iterators_of(table, [&](vorn_hash_iterator& iterator) {
        if (iterator.position < offset) return;
        iterator.position = (iterator.position < offset + removed ? offset : iterator.position - removed) + inserted;
    });
}
void vorn_hash_iterators_clamp(vorn_array* table)
{
    iterators_of(table, [&](vorn_hash_iterator& iterator) {
        if (iterator.position > table->used) iterator.position = table->used;
    });
}
void vorn_hash_iterators_remove(vorn_array* table)
{
    iterators_of(table, [&](vorn_hash_iterator& iterator) { iterator.table = destroyed_table; });
}

// --- Apply

namespace {

/// Deletes the element when the callback asked for it; true ends the walk.
bool obey(vorn_array* table, uint32_t position, int answer)
{
    if (answer & VORN_HASH_APPLY_REMOVE && position < table->used && vorn_hash_is_live(table, position)) vorn_hash_del_at(table, position);
    return answer & VORN_HASH_APPLY_STOP;
}

template <class Call> void apply(vorn_array* table, Call call)
{
    for (uint32_t position = 0; position < table->used; position++)
        if (vorn_hash_is_live(table, position) && obey(table, position, call(element_at(table, position)))) return;
}
} // namespace

void vorn_hash_apply(vorn_array* table, vorn_apply_func function)
{
    apply(table, [&](vorn_element element) { return function(&element.val); });
}
void vorn_hash_apply_with_argument(vorn_array* table, vorn_apply_func_arg function, void* argument)
{
    apply(table, [&](vorn_element element) { return function(&element.val, argument); });
}

namespace {

void apply_with_list(vorn_array* table, vorn_apply_func_args function, int count, va_list arguments)
{
    apply(table, [&](vorn_element element) {
        vorn_hash_key key = { element.h, element.key };
        va_list fresh;
        va_copy(fresh, arguments);
        int answer = function(&element.val, count, fresh, &key);
        va_end(fresh);
        return answer;
    });
}
} // namespace

void vorn_hash_apply_with_arguments(vorn_array* table, vorn_apply_func_args function, int count, ...)
{
    va_list arguments;
    va_start(arguments, count);
    apply_with_list(table, function, count, arguments);
    va_end(arguments);
}
void vorn_hash_reverse_apply(vorn_array* table, vorn_apply_func function)
{
    for (uint32_t position = table->used; position-- > 0;)
        if (position < table->used && vorn_hash_is_live(table, position) && obey(table, position, function(vorn_hash_value_at(table, position))))
            return;
}

// --- Copying and merging. The copy constructor is what adds references.

void vorn_hash_copy(vorn_array* target, vorn_array* source, vorn_copy_ctor copy_constructor)
{
    for (auto [h, key, value] : followed_elements(source)) {
        qval* stored = store_under(target, h, key, value);
        if (copy_constructor) copy_constructor(stored);
    }
}

namespace {

/// Adds under a string key; an INDIRECT cell that leads nowhere counts as absent and is filled.
qval* add_following(vorn_array* target, vorn_string* key, qval* value)
{
    qval* existing = vorn_hash_find(target, key);
    if (!existing) return vorn_hash_add_new(target, key, value);
    if (existing->type != QVAL_TYPE_INDIRECT || existing->indirect->type != QVAL_TYPE_UNDEF) return nullptr;
    qval_copy_value(existing->indirect, value);
    return existing->indirect;
}
} // namespace

void vorn_hash_merge(vorn_array* target, vorn_array* source, vorn_copy_ctor copy_constructor, bool overwrite)
{
    for (auto [h, key, value] : followed_elements(source)) {
        qval* stored;
        if (key)
            stored = overwrite ? vorn_hash_update_ind(target, key, value) : add_following(target, key, value);
        else
            stored = overwrite ? vorn_hash_index_update(target, h, value) : vorn_hash_index_add(target, h, value);
        if (stored && copy_constructor) copy_constructor(stored);
    }
}
void vorn_hash_merge_ex(vorn_array* target, vorn_array* source, vorn_copy_ctor copy_constructor, vorn_merge_checker checker, void* parameter)
{
    for (vorn_element element : elements(source)) {
        vorn_hash_key key = { element.h, element.key };
        if (!checker(target, &element.val, &key, parameter)) continue;
        qval* stored = vorn_hash_update(target, element.key, &element.val);
        if (copy_constructor) copy_constructor(stored);
    }
}

// --- Arrays and property tables

vorn_array* vorn_symtable_to_proptable(vorn_array* table)
{
    bool has_integers = vorn_hash_is_packed(table) && table->element_count > 0;
    if (!has_integers)
        for (vorn_element element : elements(table))
            if (!element.key) {
                has_integers = true;
                break;
            }
    if (!has_integers && !vorn_hash_is_packed(table)) return vorn_array_hold(table);

    vorn_array* result = vorn_new_array(table->element_count);
    for (vorn_element element : elements(table)) {
        qval value;
        copy_element(&value, &element.val);
        if (element.key) {
            vorn_hash_update(result, element.key, &value);
            continue;
        }
        vorn_string* name = vorn_long_to_str(static_cast<int64_t>(element.h));
        vorn_hash_update(result, name, &value);
        vorn_string_release(name);
    }
    return result;
}

vorn_array* vorn_proptable_to_symtable(vorn_array* table, bool always_copy)
{
    uint64_t index;
    bool has_numbers = false;
    for (vorn_element element : elements(table)) has_numbers |= element.key && vorn_is_numeric_key(element.key->val, element.key->len, &index);
    if (!has_numbers) return always_copy ? vorn_array_dup(table) : vorn_array_hold(table);

    vorn_array* result = vorn_new_array(table->element_count);
    for (auto [h, key, cell] : followed_elements(table)) {
        qval value;
        copy_element(&value, cell);
        if (key)
            vorn_symtable_update(result, key, &value);
        else
            vorn_hash_index_update(result, h, &value);
    }
    return result;
}

// --- Sorting

void vorn_hash_bucket_swap(vorn_bucket* a, vorn_bucket* b)
{
    vorn_bucket old = *a;
    *a = *b;
    *b = old;
}
void vorn_hash_bucket_packed_swap(vorn_bucket* a, vorn_bucket* b)
{
    vorn_hash_bucket_renum_swap(a, b);
    uint64_t h = a->h;
    a->h = b->h;
    b->h = h;
}
void vorn_hash_bucket_renum_swap(vorn_bucket* a, vorn_bucket* b)
{
    qval value = a->val;
    a->val = b->val;
    b->val = value;
}

void vorn_hash_sort_ex(vorn_array* table, vorn_sort_func sort, vorn_bucket_compare compare, bool renumber)
{
    if (table->element_count == 0 || (table->element_count == 1 && !renumber)) return;
    if (renumber)
        vorn_hash_make_list(table);
    else if (vorn_hash_is_packed(table))
        vorn_hash_packed_to_hash(table);
    else if (table->used != table->element_count)
        vorn_hash_rehash(table);
    // Each value carries its ordinal, so that comparison functions can keep equal ones in order.
    for (uint32_t position = 0; position < table->used; position++) vorn_hash_value_at(table, position)->u2 = position;
    table->internal_pointer = 0;
    if (renumber) {
        sort(table->cells, table->used, sizeof(qval), reinterpret_cast<vorn_compare_func>(compare),
            reinterpret_cast<vorn_swap_func>(vorn_hash_bucket_renum_swap));
        return;
    }
    at_scope_end make_chains([=] { vorn_hash_rehash(table); }); // whose place the ordinals have taken
    sort(table->buckets, table->used, sizeof(vorn_bucket), reinterpret_cast<vorn_compare_func>(compare),
        reinterpret_cast<vorn_swap_func>(vorn_hash_bucket_swap));
}

// --- Comparing

namespace {

int compare_keys(const vorn_hash_key& first, const vorn_hash_key& second)
{
    if (!first.key && !second.key) return first.h == second.h ? 0 : first.h > second.h ? 1 : -1;
    if (!first.key || !second.key) return first.key ? 1 : -1;
    if (first.key->len != second.key->len) return first.key->len > second.key->len ? 1 : -1;
    return first.key == second.key ? 0 : memcmp(first.key->val, second.key->val, first.key->len);
}

int compare_elements(const vorn_array* first, const vorn_array* second, vorn_value_compare compare, bool ordered)
{
    uint32_t other = 0;
    for (uint32_t position = 0; position < first->used; position++) {
        if (!vorn_hash_is_live(first, position)) continue;
        const vorn_hash_key key = vorn_hash_key_at(first, position);
        qval* second_value;
        if (ordered) {
            other = live_from(second, other);
            if (other >= second->used) return 1;
            if (int result = compare_keys(key, vorn_hash_key_at(second, other))) return result;
            second_value = vorn_hash_value_at(second, other++);
        } else {
            second_value = key.key ? vorn_hash_find(second, key.key) : vorn_hash_index_find(second, key.h);
            if (!second_value) return 1;
        }
        qval* first_value = qval_follow_indirect(vorn_hash_value_at(first, position));
        second_value = qval_follow_indirect(second_value);
        if (first_value->type == QVAL_TYPE_UNDEF || second_value->type == QVAL_TYPE_UNDEF) {
            if (first_value->type != second_value->type) return first_value->type == QVAL_TYPE_UNDEF ? -1 : 1;
        } else if (int result = compare(first_value, second_value)) {
            return result;
        }
    }
    return 0;
}
} // namespace

int vorn_hash_compare(vorn_array* first, vorn_array* second, vorn_value_compare compare, bool ordered)
{
    if (first == second) return 0;
    if (is_being_walked(&first->header)) vorn_nesting_too_deep();
    vorn_check_nesting();
    if (first->element_count != second->element_count) return first->element_count > second->element_count ? 1 : -1;
    // Objects among the elements can run script code; holding the tables keeps it from changing them.
    const array_ref held_second(vorn_array_hold(second)), held_first(vorn_array_hold(first));
    const walk_mark mark(&first->header);
    return compare_elements(first, second, compare, ordered);
}

qval* vorn_hash_minmax(const vorn_array* table, vorn_bucket_compare compare, uint32_t maximum)
{
    qval* best_value = nullptr;
    vorn_bucket best;
    for (vorn_element element : elements(table)) {
        vorn_bucket candidate = { element.val, element.h, element.key };
        const int result = best_value ? compare(&best, &candidate) : 0;
        if (best_value && (maximum ? result >= 0 : result <= 0)) continue;
        best = candidate;
        best_value = &element.val;
    }
    return best_value;
}

// --- Counting

uint32_t vorn_array_recount(vorn_array* table)
{
    uint32_t count = table->element_count;
    for (vorn_element element : elements(table)) count -= element.val.type == QVAL_TYPE_INDIRECT && element.val.indirect->type == QVAL_TYPE_UNDEF;
    return count;
}
uint32_t vorn_array_count(vorn_array* table)
{
    if (VORN_UNLIKELY(table->flags & VORN_ARRAY_HAS_EMPTY_INDIRECT)) {
        uint32_t count = vorn_array_recount(table);
        if (count == table->element_count && table != &executor_globals.symbol_table)
            table->flags &= static_cast<uint8_t>(~VORN_ARRAY_HAS_EMPTY_INDIRECT);
        return count;
    }
    return table->element_count;
}

// --- The table that other builds guard with a lock: here each function is the plain one

void vorn_ts_hash_init(vorn_ts_hash* table, uint32_t size, vorn_destructor destructor, bool persistent)
{
    table->reader = 0;
    _vorn_hash_init(&table->hash, size, destructor, persistent);
}
void vorn_ts_hash_clean(vorn_ts_hash* table)
{
    table->reader = 0;
    vorn_hash_clean(&table->hash);
}
void vorn_ts_hash_apply_with_arguments(vorn_ts_hash* table, vorn_apply_func_args function, int count, ...)
{
    va_list arguments;
    va_start(arguments, count);
    apply_with_list(&table->hash, function, count, arguments);
    va_end(arguments);
}
int vorn_ts_hash_num_elements(vorn_ts_hash* table) { return static_cast<int>(table->hash.element_count); }

#define FORWARD(result, name, parameters, ...) \
    result vorn_ts_hash_##name parameters { return vorn_hash_##name(&table->hash __VA_OPT__(, ) __VA_ARGS__); }
FORWARD(void, destroy, (vorn_ts_hash * table))
FORWARD(void, graceful_destroy, (vorn_ts_hash * table))
FORWARD(void, rehash, (vorn_ts_hash * table))
FORWARD(qval*, add, (vorn_ts_hash * table, vorn_string* key, qval* value), key, value)
FORWARD(qval*, update, (vorn_ts_hash * table, vorn_string* key, qval* value), key, value)
FORWARD(qval*, add_empty_element, (vorn_ts_hash * table, vorn_string* key), key)
FORWARD(qval*, next_index_insert, (vorn_ts_hash * table, qval* value), value)
FORWARD(qval*, index_update, (vorn_ts_hash * table, uint64_t key, qval* value), key, value)
FORWARD(void, apply, (vorn_ts_hash * table, vorn_apply_func function), function)
FORWARD(void, apply_with_argument, (vorn_ts_hash * table, vorn_apply_func_arg function, void* argument), function, argument)
FORWARD(void, reverse_apply, (vorn_ts_hash * table, vorn_apply_func function), function)
FORWARD(int, del, (vorn_ts_hash * table, vorn_string* key), key)
FORWARD(int, index_del, (vorn_ts_hash * table, uint64_t key), key)
FORWARD(qval*, find, (vorn_ts_hash * table, vorn_string* key), key)
FORWARD(qval*, index_find, (vorn_ts_hash * table, uint64_t key), key)
FORWARD(qval*, str_find, (vorn_ts_hash * table, const char* key, size_t length), key, length)
FORWARD(qval*, str_update, (vorn_ts_hash * table, const char* key, size_t length, qval* value), key, length, value)
FORWARD(qval*, str_add, (vorn_ts_hash * table, const char* key, size_t length, qval* value), key, length, value)
FORWARD(void, copy, (vorn_ts_hash * table, vorn_ts_hash* source, vorn_copy_ctor constructor), &source->hash, constructor)
FORWARD(
    void, merge, (vorn_ts_hash * table, vorn_ts_hash* source, vorn_copy_ctor constructor, int overwrite), &source->hash, constructor, overwrite != 0)
FORWARD(void, merge_ex, (vorn_ts_hash * table, vorn_ts_hash* source, vorn_copy_ctor constructor, vorn_merge_checker checker, void* parameter),
    &source->hash, constructor, checker, parameter)
FORWARD(int, compare, (vorn_ts_hash * table, vorn_ts_hash* second, vorn_value_compare compare, bool ordered), &second->hash, compare, ordered)
FORWARD(qval*, minmax, (vorn_ts_hash * table, vorn_bucket_compare compare, int maximum), compare, static_cast<uint32_t>(maximum))
#undef FORWARD

void vorn_ts_hash_copy_to_hash(vorn_array* target, vorn_ts_hash* source, vorn_copy_ctor copy_constructor)
{
    vorn_hash_copy(target, &source->hash, copy_constructor);
}
void vorn_ts_hash_sort(vorn_ts_hash* table, vorn_sort_func sort, vorn_bucket_compare compare, int renumber)
{
    vorn_hash_sort_ex(&table->hash, sort, compare, renumber != 0);
}
