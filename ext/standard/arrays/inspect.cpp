/* The functions that read an array and leave its elements alone: counting, the internal pointer, extremes, searching. */
#include "Vorn/api/argument_errors.h"
#include "Vorn/api/function.h"
#include "Vorn/api/parse.h"
#include "Vorn/api/properties.h"
#include "Vorn/base/frame.h"
#include "Vorn/base/nesting.h"
#include "Vorn/base/walk_mark.h"
#include "ext/standard/arrays/compare.h"
#include "ext/standard/arrays/elements.h"
#include "ext/standard/arrays/search.h"
#include "main/errors.h"

namespace {

int64_t count(unchecked subject, std::optional<int64_t> mode)
{
    if (mode && *mode != COUNT_NORMAL && *mode != COUNT_RECURSIVE) {
        vorn_argument_value_error(2, "must be either COUNT_NORMAL or COUNT_RECURSIVE");
        return 0;
    }
    const qval* value = subject.value;
    int64_t count = 0;
    if (value->type == QVAL_TYPE_ARRAY) return mode == COUNT_RECURSIVE ? qel_count_recursive(value->arr) : vorn_array_count(value->arr);
    if (value->type != QVAL_TYPE_OBJECT || !vorn_count_object(value->obj, &count))
        vorn_argument_type_error(1, "must be of type Countable|array, %s given", vorn_qval_type_name(value));
    return count;
}

// --- The internal pointer

void read_element(vorn_array* table, qval* result)
{
    const qval* value = vorn_hash_get_current_data_ex(table, &table->internal_pointer);
    if (!value)
        qval_set_bool(result, false);
    else if (value = qval_follow_indirect(const_cast<qval*>(value)); value->type != QVAL_TYPE_UNDEF)
        qval_copy_deref(result, value);
}

/// Whether the running function's result is wanted at all.
bool result_is_wanted(const vorn_execute_data* frame)
{
    const vorn_execute_data* caller = frame->prev_execute_data;
    return !caller || !vorn_frame_runs_user_code(caller) || caller->opline->result_type != VORN_OPERAND_UNUSED;
}

/// Moves the pointer. The element there is only of interest to callers that use the result.
template <auto Move> void move_pointer(vorn_execute_data* frame, qval* variable, qval* result)
{
    vorn_array* table = table_to_change(variable);
    Move(table, &table->internal_pointer);
    if (result_is_wanted(frame)) read_element(table, result);
}
void current(qval* subject, qval* result) { read_element(table_of(subject), result); }
void key(qval* subject, qval* result)
{
    vorn_array* table = table_of(subject);
    vorn_hash_get_current_key_qval_ex(table, result, &table->internal_pointer);
}

template <auto Find> void key_at(vorn_array* array, qval* result)
{
    uint32_t position;
    Find(array, &position);
    vorn_hash_get_current_key_qval_ex(array, result, &position);
}
constexpr auto first = vorn_hash_internal_pointer_reset_ex, last = vorn_hash_internal_pointer_end_ex;

// --- Extremes

template <bool Maximum> void extreme(qval* value, std::span<qval> values, qval* result)
{
    if (!values.empty()) {
        const qval* best = value;
        for (qval& other : values) {
            const int order = vorn_compare(&other, const_cast<qval*>(best));
            if (Maximum ? order > 0 : order < 0) best = &other;
        }
        qval_copy(result, best);
        return;
    }
    if (value->type != QVAL_TYPE_ARRAY) {
        vorn_argument_type_error(1, "must be of type array, %s given", vorn_qval_type_name(value));
        return;
    }
    const still_array array(value->arr);
    if (const qval* best = vorn_hash_minmax(array, array_value_cmp_regular, Maximum))
        qval_copy_deref(result, best);
    else
        vorn_argument_value_error(1, "must contain at least one element");
}

// --- Searching

bool in_array(qval* needle, vorn_array* haystack, bool strict)
{
    bool found = false;
    search(still_array(haystack), needle, strict, [&](uint64_t, vorn_string*) {
        found = true;
        return false;
    });
    return found;
}
void array_search(qval* needle, vorn_array* haystack, bool strict, qval* result)
{
    qval_set_bool(result, false);
    search(still_array(haystack), needle, strict, [&](uint64_t h, vorn_string* key) {
        copy_key(result, h, key);
        return false;
    });
}

} // namespace

int64_t qel_count_recursive(vorn_array* table)
{
    vorn_check_nesting();
    if (is_being_walked(&table->header)) {
        qel_error_docref(nullptr, E_WARNING, "Recursion detected");
        return 0;
    }
    const walk_mark mark(&table->header);
    int64_t count = vorn_array_count(table);
    for (vorn_element bucket : elements(table)) {
        const qval* value = qval_deref(&bucket.val);
        if (value->type != QVAL_TYPE_ARRAY) continue;
        // The warning calls the script's error handler, which may drop the array.
        const array_ref inner(vorn_array_hold(value->arr));
        count += qel_count_recursive(inner);
    }
    return count;
}

extern constexpr vorn_function_entry inspecting_functions[] = {
    fn<"count(Countable|array $value, int $mode = COUNT_NORMAL): int", count>,
    fn<"sizeof(Countable|array $value, int $mode = COUNT_NORMAL): int", count>,
    fn<"end(array|object &$array): mixed", move_pointer<last>>,
    fn<"prev(array|object &$array): mixed", move_pointer<vorn_hash_move_backwards_ex>>,
    fn<"next(array|object &$array): mixed", move_pointer<vorn_hash_move_forward_ex>>,
    fn<"reset(array|object &$array): mixed", move_pointer<first>>,
    fn<"current(array|object $array): mixed", current>,
    fn<"pos(array|object $array): mixed", current>,
    fn<"key(array|object $array): int|string|null", key>,
    fn<"array_key_first(array $array): int|string|null", key_at<first>>,
    fn<"array_key_last(array $array): int|string|null", key_at<last>>,
    fn<"min(mixed $value, mixed ...$values): mixed", extreme<false>>,
    fn<"max(mixed $value, mixed ...$values): mixed", extreme<true>>,
    fn<"in_array(mixed $needle, array $haystack, bool $strict = false): bool", in_array>,
    fn<"array_search(mixed $needle, array $haystack, bool $strict = false): int|string|false", array_search>,
    {},
};
