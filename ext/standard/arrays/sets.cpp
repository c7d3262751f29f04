/* The diff and intersect functions: those elements of the first array that are in none, or in all, of the others, with their keys and in their
   order.

   The sixteen functions differ in what makes two elements equal. Whatever has a hash is looked up by it: keys, and values by their texts. Keys
   and values that a callback compares are looked up in sorted lists. */
#include "Vorn/api/argument_errors.h"
#include "Vorn/api/function.h"
#include "Vorn/api/parse.h"
#include "Vorn/base/operators.h"
#include "ext/standard/arrays/compare.h"
#include "ext/standard/arrays/elements.h"

namespace {

enum operation { diff, intersect };

/// The arguments of a call: arrays, and behind them the callbacks.
struct operands {
    qval* arrays;
    uint32_t count; // without the first
    callable callbacks[2];

    /// False after throwing.
    bool read(vorn_execute_data* frame, const char* specification)
    {
        uint32_t total;
        if (vorn_parse_parameters(vorn_frame_num_args(frame), specification, &arrays, &total, &callbacks[0].info, &callbacks[0].cache,
                &callbacks[1].info, &callbacks[1].cache)
            != 0)
            return false;
        count = total - 1;
        for (uint32_t i = 0; i < total; i++) {
            if (arrays[i].type != QVAL_TYPE_ARRAY) {
                vorn_argument_type_error(i + 1, "must be of type array, %s given", vorn_qval_type_name(&arrays[i]));
                return false;
            }
            make_still(&arrays[i]);
        }
        return true;
    }
    vorn_array* first() const { return arrays[0].arr; }
    vorn_array* other(uint32_t index) const { return arrays[index + 1].arr; }
};

/// Keeps the elements of which `has(number of an other array, element)` is true for all the others, or for none.
template <operation Operation, class Has> vorn_array* select(vorn_array* first, uint32_t others, Has has)
{
    array_builder result(first->element_count);
    for (auto element : followed_elements(first)) {
        uint32_t i = 0;
        while (i < others && has(i, element) == (Operation == intersect)) i++;
        if (executor_globals.exception) break;
        if (i == others) result.put(element.h, element.key, element.value);
    }
    vorn_hash_fit(result.array);
    return result.array;
}

// --- By values as texts

void add_texts(vorn_array* set, const vorn_array* array)
{
    for (auto [h, key, value] : followed_elements(array)) {
        const text_key text(value);
        if (!text.usable) return;
        add_to_set(set, text);
    }
}
bool is_in_set(const vorn_array* set, const text_key& text)
{
    return text.usable && (text.name ? vorn_hash_exists(set, text.name) : vorn_hash_index_exists(set, text.index));
}

bool has_text(const vorn_array* array, const text_key& wanted)
{
    for (auto [h, key, value] : followed_elements(array)) {
        if (wanted == text_key(value)) return true;
        if (executor_globals.exception) break;
    }
    return false;
}
/// Whether the only element of the first array is in one of the others. What stands behind it there is not asked for its text.
bool is_only_one_elsewhere(const operands& arguments)
{
    qval only; // held while the others are converted
    qval_copy_deref(&only, (*followed_elements(arguments.first()).begin()).value);
    uint32_t i = 0;
    {
        const text_key wanted(&only);
        while (i < arguments.count && !executor_globals.exception && !has_text(arguments.other(i), wanted)) i++;
    }
    qval_release(&only);
    return i < arguments.count;
}

template <operation Operation> void by_text(vorn_execute_data* frame, qval* result)
{
    operands arguments;
    if (!arguments.read(frame, "+")) return;
    uint64_t total = 0;
    for (uint32_t i = 0; i < arguments.count; i++) total += arguments.other(i)->element_count;
    vorn_array* first = arguments.first();
    if (first->element_count == 0 || arguments.count == 0 || (Operation == diff && total == 0)) {
        qval_copy(result, &arguments.arrays[0]);
        return;
    }
    if (Operation == diff && vorn_array_count(first) == 1) {
        if (is_only_one_elsewhere(arguments))
            qval_set_array(result, VORN_EMPTY_ARRAY);
        else
            qval_copy(result, &arguments.arrays[0]);
        return;
    }
    // One set for each array, or for all of them when it does not matter which has the element.
    const uint32_t count = Operation == diff ? 1 : arguments.count;
    auto** sets = static_cast<vorn_array**>(_safe_emalloc(count, sizeof(vorn_array*), 0));
    for (uint32_t i = 0; i < count; i++) sets[i] = vorn_new_array(Operation == diff ? uint32_t(total) : arguments.other(i)->element_count);
    for (uint32_t i = 0; i < arguments.count && !executor_globals.exception; i++) add_texts(sets[Operation == diff ? 0 : i], arguments.other(i));
    if (!executor_globals.exception) {
        qval_set_array(result, select<Operation>(first, count, [=](uint32_t i, const vorn_followed_element& element) {
            return is_in_set(sets[i], text_key(element.value));
        }));
        if (Operation == intersect) result->arr->next_free_key = first->next_free_key;
    }
    for (uint32_t i = 0; i < count; i++) vorn_array_release(sets[i]);
    _efree(sets);
}

// --- By keys, and perhaps by values, too

bool same_text(qval* a, qval* b)
{
    a = qval_deref(a);
    b = qval_deref(b);
    return a->type == QVAL_TYPE_LONG && b->type == QVAL_TYPE_LONG ? a->lval == b->lval : string_compare_function(a, b) == 0;
}
bool any_value(qval*, qval*) { return true; }
bool same_to_callback(qval* a, qval* b) { return array_value_cmp_user_simple(a, b) == 0; }

template <operation Operation, bool (*SameValue)(qval*, qval*)> void by_key(vorn_execute_data* frame, qval* result)
{
    operands arguments;
    if (!arguments.read(frame, SameValue == same_to_callback ? "+f" : "+")) return;
    const user_comparison scope(&arguments.callbacks[0], nullptr);
    qval_set_array(result, select<Operation>(arguments.first(), arguments.count, [&](uint32_t i, const vorn_followed_element& element) {
        vorn_array* other = arguments.other(i);
        qval* found = element.key ? vorn_hash_find_ind(other, element.key) : vorn_hash_index_find(other, element.h);
        return found && SameValue(element.value, found);
    }));
}

// --- By callbacks

/// The elements of an array in the order of a comparison. Callbacks that only tell equal from different give no order: then every element is asked.
struct sorted_list {
    vorn_bucket* buckets;
    uint32_t count;
    bool is_ordered;

    sorted_list(const vorn_array* array, vorn_bucket_compare compare)
        : buckets(static_cast<vorn_bucket*>(_safe_emalloc(array->element_count, sizeof(vorn_bucket), 0)))
        , count(0)
        , is_ordered(true)
    {
        for (auto [h, key, value] : followed_elements(array)) buckets[count++] = { *value, h, key };
        vorn_sort(buckets, count, sizeof(vorn_bucket), reinterpret_cast<vorn_compare_func>(compare),
            reinterpret_cast<vorn_swap_func>(vorn_hash_bucket_swap));
        for (uint32_t i = 1; i < count && is_ordered; i++)
            is_ordered = compare(&buckets[i - 1], &buckets[i]) <= 0 && compare(&buckets[i], &buckets[i - 1]) >= 0;
    }

    /// Whether `accepts` is true for an element that equals the given one.
    template <class Accepts> bool has(vorn_bucket* element, vorn_bucket_compare compare, Accepts accepts) const
    {
        uint32_t from = 0, to = count;
        while (is_ordered && from < to) {
            const uint32_t middle = from + (to - from) / 2;
            if (compare(element, &buckets[middle]) > 0)
                from = middle + 1;
            else
                to = middle;
        }
        for (; from < count; from++) {
            if (compare(element, &buckets[from]) == 0) {
                if (accepts(&buckets[from])) return true;
            } else if (is_ordered)
                return false;
        }
        return false;
    }
};

/// What the callbacks of a function compare; the values of key_and_text are compared as texts.
enum class subject { value, key, key_and_text, key_and_value };

template <operation Operation, subject Subject> void by_callback(vorn_execute_data* frame, qval* result)
{
    constexpr bool has_both = Subject == subject::key_and_value, by_value = Subject == subject::value;
    constexpr vorn_bucket_compare compare = by_value ? array_value_cmp_user : array_key_cmp_user;
    operands arguments;
    if (!arguments.read(frame, has_both ? "+ff" : "+f")) return;
    const user_comparison scope(&arguments.callbacks[0], &arguments.callbacks[has_both]);
    auto* lists = static_cast<sorted_list*>(_safe_emalloc(arguments.count, sizeof(sorted_list), 0));
    for (uint32_t i = 0; i < arguments.count; i++) new (lists + i) sorted_list(arguments.other(i), compare);
    vorn_array* selected = select<Operation>(arguments.first(), arguments.count, [=](uint32_t i, const vorn_followed_element& element) {
        vorn_bucket bucket = { *element.value, element.h, element.key };
        return lists[i].has(&bucket, compare, [&](vorn_bucket* candidate) {
            if constexpr (has_both) return array_value_cmp_user(&bucket, candidate) == 0;
            return Subject != subject::key_and_text || same_text(&bucket.val, &candidate->val);
        });
    });
    selected->next_free_key = arguments.first()->next_free_key;
    qval_set_array(result, selected);
    for (uint32_t i = 0; i < arguments.count; i++) _efree(lists[i].buckets);
    _efree(lists);
}

} // namespace

extern constexpr vorn_function_entry set_functions[] = {
    raw<"array_diff(array $array, array ...$arrays): array", by_text<diff>>,
    raw<"array_diff_key(array $array, array ...$arrays): array", by_key<diff, any_value>>,
    raw<"array_diff_assoc(array $array, array ...$arrays): array", by_key<diff, same_text>>,
    raw<"array_diff_ukey(array $array, ...$rest): array", by_callback<diff, subject::key>>,
    raw<"array_diff_uassoc(array $array, ...$rest): array", by_callback<diff, subject::key_and_text>>,
    raw<"array_udiff(array $array, ...$rest): array", by_callback<diff, subject::value>>,
    raw<"array_udiff_assoc(array $array, ...$rest): array", by_key<diff, same_to_callback>>,
    raw<"array_udiff_uassoc(array $array, ...$rest): array", by_callback<diff, subject::key_and_value>>,
    raw<"array_intersect(array $array, array ...$arrays): array", by_text<intersect>>,
    raw<"array_intersect_key(array $array, array ...$arrays): array", by_key<intersect, any_value>>,
    raw<"array_intersect_assoc(array $array, array ...$arrays): array", by_key<intersect, same_text>>,
    raw<"array_intersect_ukey(array $array, ...$rest): array", by_callback<intersect, subject::key>>,
    raw<"array_intersect_uassoc(array $array, ...$rest): array", by_callback<intersect, subject::key_and_text>>,
    raw<"array_uintersect(array $array, ...$rest): array", by_callback<intersect, subject::value>>,
    raw<"array_uintersect_assoc(array $array, ...$rest): array", by_key<intersect, same_to_callback>>,
    raw<"array_uintersect_uassoc(array $array, ...$rest): array", by_callback<intersect, subject::key_and_value>>,
    {},
};
