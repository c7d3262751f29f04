/* The functions that make one value out of all elements, or put each through a callback; array_rand() and array_key_exists(). */
#include "Vorn/api/argument_errors.h"
#include "Vorn/api/function.h"
#include "Vorn/api/parse.h"
#include "Vorn/base/plain_numbers.h"
#include "Vorn/vm/dimensions.h"
#include "Vorn/vm/variables.h"
#include "ext/standard/arrays/arrays.h"
#include "ext/standard/arrays/elements.h"
#include "ext/standard/random/random.h"

namespace {

// --- array_rand

/// A position with an element. Where most are gone, trying again and again would take too long.
uint32_t draw_position(vorn_array* array)
{
    // With fewer than half of the places live, the number of an element is drawn and its position
    // looked up. Otherwise places are drawn until one is live, which takes two tries on average at
    // worst. Of 10 places, 4 live ones take the first way and 5 the second.
    if (array->element_count < array->used - array->used / 2)
        return vorn_hash_position_of(array, uint32_t(qel_mt_rand_range(0, int64_t(array->element_count) - 1)));
    uint32_t position;
    do position = uint32_t(qel_mt_rand_range(0, int64_t(array->used) - 1));
    while (!vorn_hash_is_live(array, position));
    return position;
}

// Gives a single key for one wanted element and a list of keys for more. The keys in the list are
// different and stand in the order of the array, not in that of the draw.
void array_rand(vorn_array* array, int64_t wanted, qval* result)
{
    const uint32_t count = array->element_count;
    if (count == 0) {
        vorn_argument_value_error(1, "cannot be empty");
        return;
    }
    if (wanted == 1) {
        const auto [h, key] = vorn_hash_key_at(array, draw_position(array));
        copy_key(result, h, key);
        return;
    }
    if (wanted < 1 || wanted > count) {
        vorn_argument_value_error(2, "must be between 1 and the number of elements in argument #1 ($array)");
        return;
    }
    // Of more than half, those that stay out are drawn.
    const bool leaves_out = wanted > count / 2;
    // One bit for each element, by its number in the walk and not by its position: 65 elements
    // need 2 words. The bits must start as zeros.
    auto* drawn = static_cast<uint64_t*>(_ecalloc((count + 63) / 64, sizeof(uint64_t)));
    // At most about half of the bits are ever set, so repeated draws stay few. For 7 of 10, 3 are
    // marked to stay out; for 10 of 10, nothing is drawn.
    for (int64_t left = leaves_out ? count - wanted : wanted; left > 0;) {
        const uint32_t number = uint32_t(qel_mt_rand_range(0, int64_t(count) - 1));
        const uint64_t bit = uint64_t(1) << number % 64;
        // Reads the bit before it is set: an element drawn a second time does not count.
        left -= !(drawn[number / 64] & bit);
        drawn[number / 64] |= bit;
    }
    vorn_array* keys = vorn_new_packed_array(uint32_t(wanted));
    uint32_t number = 0;
    for (vorn_element bucket : elements(array)) {
        // Takes the marked elements, or the unmarked ones if the marks say who stays out.
        if ((drawn[number / 64] >> number % 64 & 1) != leaves_out) copy_key(vorn_packed_next(keys), bucket.h, bucket.key);
        number++;
    }
    _efree(drawn);
    qval_set_array(result, keys);
}

// --- Folding

/// Arrays and objects do not count; other values do as numbers.
template <class Operator, int Start> void combine(vorn_array* array, qval* result)
{
    // The start is the neutral value, 0 for sums and 1 for products, and is the answer for an
    // empty array.
    qval_set_int(result, Start);
    for (auto [h, key, cell] : followed_elements(array)) {
        const qval* value = qval_deref(cell);
        // Numbers are combined here directly. When that fails, arrays and objects are passed over,
        // and the rest goes on to be converted.
        if (operators::numbers<Operator>(result, result, value) || value->type == QVAL_TYPE_ARRAY || value->type == QVAL_TYPE_OBJECT) continue;
        qval number;
        // A copy is converted, so that the element in the script's array keeps its type.
        qval_copy(&number, value);
        convert_scalar_to_number(&number);
        operators::numbers<Operator>(result, result, &number);
    }
}

// Carries the result from call to call as the first argument of the callback. An array without
// elements gives back the initial value.
void array_reduce(vorn_array* array, callable& callback, qval* initial, qval* result)
{
    if (initial) qval_copy(result, initial);
    // The callback can run code that changes the array, so the walk holds on to it as it was.
    const still_array walked(array);
    for (auto [h, key, value] : followed_elements(walked)) {
        qval arguments[2];
        qval_copy_value(&arguments[0], result);
        qval_copy(&arguments[1], value);
        // The old result now belongs to the arguments, which the call consumes. Without the reset,
        // both would own it.
        qval_set_null(result);
        if (!callback.call_consuming(result, arguments, 2)) {
            qval_set_null(result);
            return;
        }
    }
}

// --- One call for each element

vorn_array* array_filter(vorn_array* array, callable& callback, int64_t mode)
{
    if (vorn_array_count(array) == 0) return VORN_EMPTY_ARRAY;
    array_builder result(0u);
    const still_array walked(array);
    for (auto [h, key, value] : followed_elements(walked)) {
        if (callback) {
            qval arguments[2], answer;
            uint32_t count = 0;
            // The value comes first and the key second when both are asked for. Each mode other
            // than the two constants, such as the default 0, passes the value alone.
            if (mode != ARRAY_FILTER_USE_KEY) qval_copy(&arguments[count++], value);
            if (mode == ARRAY_FILTER_USE_KEY || mode == ARRAY_FILTER_USE_BOTH) copy_key(&arguments[count++], h, key);
            if (!callback.call_consuming(&answer, arguments, count)) break;
            const bool accepted = qval_is_true(&answer);
            // Released before the decision, so that rejected elements leave nothing behind.
            qval_release(&answer);
            if (!accepted) continue;
        } else if (!qval_is_true(value))
            continue;
        result.put(h, key, value);
    }
    return result.array;
}

vorn_array* map_one(callable& callback, vorn_array* array)
{
    vorn_array* result = vorn_new_array(array->element_count);
    // The result gets the same layout as the source, packed or not, since it will hold the same
    // keys.
    vorn_hash_real_init(result, vorn_hash_is_packed(array));
    for (auto [h, key, value] : followed_elements(array)) {
        qval argument, answer;
        qval_copy(&argument, value);
        if (!callback.call_consuming(&answer, &argument, 1)) {
            vorn_array_release(result);
            return nullptr;
        }
        // The keys come from an array and cannot repeat, which is what allows adding without
        // looking for an existing one.
        if (key)
            vorn_hash_add_new(result, key, &answer);
        else
            vorn_hash_index_add_new(result, h, &answer);
    }
    return result;
}

/// The k-th elements of all arrays together; null stands for what a shorter one lacks.
vorn_array* map_many(callable& callback, vorn_array** arrays, uint32_t count)
{
    uint32_t length = 0;
    // One walker for each array, kept from row to row, so no row has to search for its place.
    auto* places = static_cast<vorn_followed_walker*>(_safe_emalloc(count, sizeof(vorn_followed_walker), 0));
    auto* arguments = static_cast<qval*>(_safe_emalloc(count, sizeof(qval), 0));
    for (uint32_t i = 0; i < count; i++) {
        length = std::max(length, vorn_array_count(arrays[i]));
        places[i] = followed_elements(arrays[i]).begin();
    }
    vorn_array* result = vorn_new_packed_array(length);
    for (uint32_t row = 0; row < length && result; row++) {
        for (uint32_t i = 0; i < count; i++) {
            // Set to null first; an array that has run out leaves it so and its walker is not
            // moved.
            qval_set_null(&arguments[i]);
            if (!(places[i] != vorn_element_end())) continue;
            copy_element(&arguments[i], places[i].value());
            ++places[i];
        }
        qval value;
        // Without a callback, the rows themselves are the result: [1, 2] and [3] give [[1, 3], [2,
        // null]]. The arguments move into the group uncounted, as they are not used again.
        if (!callback) {
            vorn_array* group = vorn_new_packed_array(count);
            for (uint32_t i = 0; i < count; i++) qval_copy_value(vorn_packed_next(group), &arguments[i]);
            qval_set_array(&value, group);
        } else if (!callback.call_consuming(&value, arguments, count)) {
            vorn_array_release(result);
            // Leaves the loop instead of the function, so that the two buffers are freed below.
            result = nullptr;
            break;
        }
        qval_copy_value(vorn_packed_next(result), &value);
    }
    _efree(arguments);
    _efree(places);
    return result;
}

// With a single array the keys are kept; with several, the result is a list. A single array
// without a callback, or without elements, comes back as it is.
vorn_array* array_map(callable& callback, vorn_array* array, std::span<qval> others)
{
    const still_array first(array);
    if (others.empty()) return !callback || first->element_count == 0 ? vorn_array_hold(first) : map_one(callback, first);
    const uint32_t count = uint32_t(others.size()) + 1;
    auto** arrays = static_cast<vorn_array**>(_safe_emalloc(count, sizeof(vorn_array*), 0));
    arrays[0] = first;
    for (uint32_t i = 1; i < count; i++) {
        make_still(&others[i - 1]);
        // Read only after make_still(), which is given the whole value and may put another array
        // there.
        arrays[i] = others[i - 1].arr;
    }
    vorn_array* result = map_many(callback, arrays, count);
    _efree(arrays);
    return result;
}

bool array_key_exists(qval* key, vorn_array* array)
{
    if (key->type == QVAL_TYPE_ARRAY || key->type == QVAL_TYPE_OBJECT) {
        vorn_argument_type_error(1, "must be a valid array offset type");
        return false;
    }
    // Asks whether there is an element, not what it holds, so a key whose value is null exists
    // too.
    return find_element(array, normalise_key(key)) != nullptr;
}

} // namespace

extern constexpr vorn_function_entry mapping_functions[] = {
    fn<"array_rand(array $array, int $num = 1): int|string|array", array_rand>,
    fn<"array_sum(array $array): int|float", combine<operators::add, 0>>,
    fn<"array_product(array $array): int|float", combine<operators::mul, 1>>,
    fn<"array_reduce(array $array, callable $callback, mixed $initial = null): mixed", array_reduce>,
    fn<"array_filter(array $array, ?callable $callback = null, int $mode = 0): array", array_filter>,
    fn<"array_map(?callable $callback, array $array, array ...$arrays): array", array_map>,
    fn<"array_key_exists($key, array $array): bool", array_key_exists>,
    fn<"key_exists($key, array $array): bool", array_key_exists>,
    {},
};
