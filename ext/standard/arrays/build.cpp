/* The functions that make arrays from a description, or put elements into new groups or another order. */
#include <math.h>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/function.h"
#include "Vorn/base/convert.h"
#include "ext/standard/arrays/elements.h"
#include "ext/standard/random/random.h"

namespace {

constexpr int64_t largest_count = INT32_MAX, largest_padding = 1048576;

// Fills `count` consecutive indexes from `start` with one value. A start from 0 up to count - 1
// gives a packed array with a gap in front; other starts go through array_builder, as the gap
// would take more room than the values.
vorn_array* array_fill(int64_t start, int64_t count, qval* value)
{
    if (count < 0)
        vorn_argument_value_error(2, "must be greater than or equal to 0");
    else if (count > largest_count)
        vorn_argument_value_error(2, "is too large");
    else if (count > 0 && start > INT64_MAX - count + 1)
        vorn_throw_error(nullptr, "Cannot add element to the array as the next element is already occupied");
    // Also the way out after each of the errors above.
    if (count == 0 || executor_globals.exception) return VORN_EMPTY_ARRAY;

    if (start < 0 || start >= count) {
        array_builder result{ uint32_t(count) };
        result.put(uint64_t(start), nullptr, value);
        for (int64_t i = 1; i < count; i++) result.append(value);
        return result.array;
    }
    // The sum fits: start is below count, and count is at most INT32_MAX. For start 3 and count 5
    // there are 8 cells, 3 undefined and 5 filled.
    vorn_array* array = vorn_new_packed_array(uint32_t(start + count));
    for (; array->used < start; array->used++) qval_set_undef(array->cells + array->used);
    for (int64_t i = 0; i < count; i++) qval_copy_value(vorn_packed_next(array), value);
    // The copies above are not counted one by one; all are added to the reference count at once.
    if (qval_is_counted(value)) value->counted->refcount += uint32_t(count);
    return array;
}

vorn_array* array_fill_keys(vorn_array* keys, qval* value)
{
    const still_array walked(keys);
    array_builder result(walked->element_count);
    for (auto [h, name, cell] : followed_elements(walked)) {
        const text_key key(cell);
        // An unusable key ends the loop, and what has been built so far is returned.
        if (!key.usable) break;
        result.put(key.index, key.name, value);
    }
    return result.array;
}

// Walks both arrays in step. The equal counts tested first are what keeps `value` from being read
// past its end.
vorn_array* array_combine(vorn_array* keys, vorn_array* values)
{
    const still_array walked_keys(keys), walked_values(values);
    if (vorn_array_count(walked_keys) != vorn_array_count(walked_values)) {
        vorn_argument_value_error(1, "and argument #2 ($values) must have the same number of elements");
        return nullptr;
    }
    if (walked_keys->element_count == 0) return VORN_EMPTY_ARRAY;
    array_builder result(walked_keys->element_count);
    auto value = followed_elements(walked_values).begin();
    for (auto [h, name, cell] : followed_elements(walked_keys)) {
        const text_key key(cell);
        if (!key.usable) break;
        result.put(key.index, key.name, value.value());
        ++value;
    }
    return result.array;
}

vorn_array* array_pad(vorn_array* array, int64_t length, qval* value)
{
    // Negated as unsigned, because -INT64_MIN does not fit into an int64_t.
    const uint64_t count = vorn_array_count(array), wanted = length < 0 ? 0 - uint64_t(length) : uint64_t(length);
    // Nothing to add: the same array is returned with one more holder, not a copy.
    if (wanted <= count) return vorn_array_hold(array);
    if (wanted - count > largest_padding) {
        vorn_argument_value_error(2, "must be less than or equal to %ld", largest_padding);
        return nullptr;
    }
    array_builder result{ uint32_t(wanted) };
    // Appends wanted - count values. With 3 elements, a length of 5 adds two at the end and -5
    // adds two in front.
    auto pad = [&] {
        for (uint64_t i = count; i < wanted; i++) result.append(value);
    };
    if (length < 0) pad();
    // keep() is given the name but not the index, so integer keys are not carried over.
    for (auto [h, key, element] : followed_elements(array)) result.keep(key, element);
    if (length > 0) pad();
    return result.array;
}

vorn_array* array_chunk(vorn_array* array, int64_t length, bool preserve_keys)
{
    if (length < 1) {
        vorn_argument_value_error(2, "must be greater than 0");
        return nullptr;
    }
    const int64_t count = vorn_array_count(array);
    // Must come before the next line, which would make the length 0 and the division after it
    // fail.
    if (count == 0) return VORN_EMPTY_ARRAY;
    // No chunk can hold more than all elements. This also keeps a huge length from reserving room
    // in vain and makes the cast to uint32_t below fit.
    length = std::min(length, count);
    // Rounds up: 5 elements in chunks of 2 give 4 / 2 + 1 = 3 chunks, the last with one element.
    vorn_array* result = vorn_new_packed_array(uint32_t((count - 1) / length + 1));
    array_builder chunk(nullptr);
    int64_t room = 0;
    for (auto [h, key, value] : followed_elements(array)) {
        if (room == 0) {
            room = length;
            chunk = array_builder{ uint32_t(length) };
            // The chunk is put into the result while still empty; the builder goes on filling that
            // same array.
            qval_set_array(vorn_packed_next(result), chunk.array);
        }
        if (preserve_keys)
            chunk.put(h, key, value);
        else
            chunk.append(value);
        room--;
    }
    return result;
}

// --- range

[[gnu::cold]] vorn_array* refuse_step()
{
    vorn_argument_value_error(3, "must not exceed the specified range");
    return nullptr;
}

/// The list of element(0), element(1), … as long as `fill` stores one.
template <class Fill> vorn_array* make_list(uint32_t count, Fill fill)
{
    vorn_array* list = vorn_new_packed_array(count);
    for (uint32_t i = 0; i < count; i++) fill(vorn_packed_next(list), i);
    return list;
}

// Walks from one byte to the other, upwards or downwards: "a" to "e" by 2 has distance 4 and gives
// 4 / 2 + 1 = 3 texts, a, c and e. Equal ends give one text, whatever the step.
vorn_array* range_of_bytes(unsigned char first, unsigned char last, double step)
{
    // A double of 2^63 or more does not fit into int64_t, and INT64_MAX itself rounds to 2^63.
    // Such steps become 0 and are refused below, unless both ends are equal.
    const int64_t distance = std::abs(first - last), stride = step < 0x1p63 ? int64_t(step) : 0;
    if (distance && (stride <= 0 || distance < stride)) return refuse_step();
    const int64_t signed_stride = first > last ? -stride : stride;
    return make_list(distance ? uint32_t(distance / stride + 1) : 1,
        [=](qval* cell, uint32_t i) { qval_set_string(cell, vorn_one_char_string[first + int64_t(i) * signed_stride]); });
}

vorn_array* range_of_floats(double first, double last, double step)
{
    if (isinf(first) || isinf(last)) {
        vorn_value_error("Invalid range supplied: start=%0.0f end=%0.0f", first, last);
        return nullptr;
    }
    const double distance = fabs(first - last);
    double estimate = 1;
    if (distance > 0) {
        // Written as !(step > 0) so that NaN is refused along with 0.
        if (!(step > 0) || distance < step) return refuse_step();
        // A fraction, rounded below. 0 to 1 by 0.4 gives 3.5, rounded to 4; as 0 + 3 * 0.4 passes
        // the end, the loop takes it back to 3 elements.
        estimate = distance / step + 1;
        // Must come before the cast to uint32_t, which is undefined for a double out of range.
        if (estimate >= double(largest_count) + 1) {
            vorn_value_error("The supplied range exceeds the maximum array size: start=%0.0f end=%0.0f", first, last);
            return nullptr;
        }
        if (first > last) step = -step;
    }
    // Each element is computed from the first, so that errors do not add up; the last one can still miss the end.
    uint32_t count = uint32_t(round(estimate));
    while (count > 1 && (step > 0 ? first + (count - 1) * step > last : first + (count - 1) * step < last)) count--;
    // The first element is stored as given. Where both ends are equal, an infinite step can get
    // here, and 0 times infinity would be NaN.
    return make_list(count, [=](qval* cell, uint32_t i) { qval_set_double(cell, i ? first + i * step : first); });
}

// The step arrives as a double but was an integer, since range() sends float steps elsewhere.
// Being above 0 it is at least 1, so the stride is no zero to divide by. A step of 0 is refused
// even for equal ends.
vorn_array* range_of_integers(int64_t first, int64_t last, double step)
{
    if (!(step > 0)) return refuse_step();
    // Unsigned: the distance can be greater than the largest integer.
    const uint64_t distance = first > last ? uint64_t(first) - uint64_t(last) : uint64_t(last) - uint64_t(first), stride = uint64_t(step);
    if (distance && distance < stride) return refuse_step();
    // The list has one element more than this quotient, hence >=: 0 to 2147483647 by 1 would need
    // 2147483648 elements and is refused.
    if (distance / stride >= uint64_t(largest_count)) {
        vorn_value_error("The supplied range exceeds the maximum array size: start=%ld end=%ld", first, last);
        return nullptr;
    }
    // A downward stride is a negative number in unsigned form, and the sums wrap round to the
    // right value: 5 to 1 by 2 gives 5, 3, 1.
    const uint64_t signed_stride = first > last ? 0 - stride : stride;
    return make_list(
        uint32_t(distance / stride + 1), [=](qval* cell, uint32_t i) { qval_set_int(cell, int64_t(uint64_t(first) + i * signed_stride)); });
}

// Chooses by type: a float anywhere, also as a numeric text, gives floats; two texts of which
// neither is numeric give bytes; the rest gives integers. So "a" to "e" are letters, "1" to "3"
// integers and "1.5" to "3" floats.
vorn_array* range(qval* start, qval* end, qval* step)
{
    // The sign of the step is dropped, as the two ends alone set the direction.
    const double distance = step ? fabs(qval_get_double(step)) : 1;
    bool has_float = step && step->type == QVAL_TYPE_DOUBLE;
    if (start->type == QVAL_TYPE_STRING && end->type == QVAL_TYPE_STRING && start->str->len && end->str->len) {
        const uint8_t kind = vorn_numeric_string(start->str->val, start->str->len, nullptr, nullptr, false, nullptr),
                      other = vorn_numeric_string(end->str->val, end->str->len, nullptr, nullptr, false, nullptr);
        has_float |= kind == QVAL_TYPE_DOUBLE || other == QVAL_TYPE_DOUBLE;
        // Only the first byte of each text counts. A step of type float, even 1.0, has set
        // has_float already and rules this way out.
        if (!has_float && !kind && !other) return range_of_bytes(uint8_t(*start->str->val), uint8_t(*end->str->val), distance);
    } else
        has_float |= start->type == QVAL_TYPE_DOUBLE || end->type == QVAL_TYPE_DOUBLE;
    if (has_float) return range_of_floats(qval_get_double(start), qval_get_double(end), distance);
    return range_of_integers(qval_get_long(start), qval_get_long(end), distance);
}

// --- shuffle

bool shuffle(vorn_array* array)
{
    // With no elements, `used - 1` below could wrap round to a huge number.
    if (array->element_count == 0) return true;
    vorn_hash_make_list(array);
    // From the last cell down, each is swapped with one drawn from those up to and including
    // itself. Including itself is needed for every order to be equally likely.
    for (uint32_t i = array->used - 1; i > 0; i--) {
        const uint32_t j = uint32_t(qel_mt_rand_range(0, i));
        if (j == i) continue;
        std::swap(array->cells[i], array->cells[j]);
        vorn_hash_iterators_update(array, j, i);
    }
    array->internal_pointer = 0;
    return true;
}

} // namespace

// A constexpr object is visible in its own file only, unless declared extern.
extern constexpr vorn_function_entry building_functions[] = {
    fn<"array_fill(int $start_index, int $count, mixed $value): array", array_fill>,
    fn<"array_fill_keys(array $keys, mixed $value): array", array_fill_keys>,
    fn<"array_combine(array $keys, array $values): array", array_combine>,
    fn<"array_pad(array $array, int $length, mixed $value): array", array_pad>,
    fn<"array_chunk(array $array, int $length, bool $preserve_keys = false): array", array_chunk>,
    fn<"range($start, $end, int|float $step = 1): array", range>,
    fn<"shuffle(array &$array): bool", shuffle>,
    {},
};
