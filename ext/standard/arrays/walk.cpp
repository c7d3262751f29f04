/* array_walk() and array_walk_recursive(): a callback for every element, which may change the element through its reference and the array or
   object as it likes. So the place is kept by a registered iterator, and nothing of the table is remembered across a call. */
#include "Vorn/api/function.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/nesting.h"
#include "Vorn/vm/properties.h"
#include "Vorn/vm/typed.h"
#include "Vorn/vm/variables.h"
#include "ext/standard/arrays/elements.h"

namespace {

struct walk {
    callable& callback;
    qval* extra; // handed to the callback as third argument, or null
    bool recursive;

    bool elements_of(qval* target, const reference_path* outer);
    bool visit(qval* element, qval* key);
    bool descend(vorn_reference* element, const reference_path* outer);
};

/// The table behind the target and where the iterator stands in it; null after throwing. The callback may have put something else there.
vorn_array* find_again(qval* target, uint32_t iterator, uint32_t* position)
{
    vorn_array* table = nullptr;
    if (target->type == QVAL_TYPE_ARRAY) {
        *position = vorn_hash_iterator_pos_ex(iterator, target);
        table = target->arr;
    } else if (target->type == QVAL_TYPE_OBJECT) {
        table = table_to_change(target);
        *position = vorn_hash_iterator_pos(iterator, table);
    } else
        vorn_type_error("Iterated value is no longer an array or object");
    return table;
}

/// Elements are passed by reference. The reference to a typed property respects its type.
vorn_reference* refer_to(qval* target, qval* value)
{
    if (value->type == QVAL_TYPE_REFERENCE) return value->ref;
    vorn_property_info* property = target->type == QVAL_TYPE_OBJECT ? vorn_get_typed_property_info_for_slot(target->obj, value) : nullptr;
    vorn_reference* reference = make_reference(value);
    if (property) vorn_ref_add_type_source(&reference->sources, property);
    return reference;
}

bool walk::visit(qval* element, qval* key)
{
    qval arguments[3], answer;
    qval_copy(&arguments[0], element);
    qval_copy_value(&arguments[1], key);
    if (extra) qval_copy_value(&arguments[2], extra);
    const bool answered = callback.call(&answer, arguments, extra ? 3 : 2);
    if (answered) qval_release(&answer);
    qval_release(&arguments[0]);
    return answered;
}

bool walk::descend(vorn_reference* element, const reference_path* outer)
{
    vorn_check_nesting();
    if (reference_path::refuse_circle(outer, element)) return false;
    const reference_path path = { element, outer };
    qval held;
    qval_set_reference(&held, element);
    qval_hold(&held);
    vorn_array_separate(&element->val);
    const bool finished = elements_of(&element->val, &path);
    qval_release(&held);
    return finished;
}

/// False when the walk has to end altogether.
bool walk::elements_of(qval* target, const reference_path* outer)
{
    vorn_array* table = table_to_change(target);
    if (!table || table->element_count == 0) return true;
    uint32_t position;
    vorn_hash_internal_pointer_reset_ex(table, &position);
    const uint32_t iterator = vorn_hash_iterator_add(table, position);
    bool go_on = true;
    while (go_on && !executor_globals.exception) {
        qval* value = vorn_hash_get_current_data_ex(table, &position);
        if (!value) break;
        value = qval_follow_indirect(value);
        if (value->type == QVAL_TYPE_UNDEF) {
            vorn_hash_move_forward_ex(table, &position);
            continue;
        }
        vorn_reference* element = refer_to(target, value);
        qval key;
        vorn_hash_get_current_key_qval_ex(table, &key, &position);
        vorn_hash_move_forward_ex(table, &position);
        executor_globals.hash_iterators[iterator].position = position;
        go_on = recursive && element->val.type == QVAL_TYPE_ARRAY ? descend(element, outer) : visit(value, &key);
        qval_release(&key);
        if (!go_on) break;
        table = find_again(target, iterator, &position);
        go_on = table != nullptr;
    }
    vorn_hash_iterator_del(iterator);
    return go_on;
}

template <bool Recursive> bool array_walk(qval* target, callable& callback, qval* extra)
{
    walk{ callback, extra, Recursive }.elements_of(target, nullptr);
    return true;
}

} // namespace

extern constexpr vorn_function_entry walking_functions[] = {
    fn<"array_walk(array|object &$array, callable $callback, mixed $arg = ?): bool", array_walk<false>>,
    fn<"array_walk_recursive(array|object &$array, callable $callback, mixed $arg = ?): bool", array_walk<true>>,
    {},
};
