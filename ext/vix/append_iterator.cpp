/* AppendIterator: one iterator after the other. They stand in an ArrayIterator, which scripts can get at. */
#include "ext/vix/array_object.h"
#include "ext/vix/dual_iterator.h"

using namespace vix;

namespace {

array_object* iterators_of(const dual_iterator* self) { return array_object::from(self->iterators.obj); }

void construct_empty(dual_iterator* self)
{
    if (!may_construct(self, "AppendIterator")) return;
    self->iterators = as_value(create_array_object(vix_ce_ArrayIterator));
    self->is_constructed = true;
}

/// The iterator that the list stands on becomes the inner one, rewound; false at the list's end.
bool take_iterator(dual_iterator* self)
{
    forget(self);
    unwrap(self);
    qval next = undefined();
    current(iterators_of(self), &next);
    const bool found = next.type == QVAL_TYPE_OBJECT && next.obj->ce->get_iterator;
    if (found) {
        wrap(self, next.obj, next.obj->ce);
        inner_rewind(self);
    }
    qval_release(&next);
    return found;
}

/// Goes on to the next iterator that has an element, and shows that.
void fetch_somewhere(dual_iterator* self)
{
    while (!inner_valid(self)) {
        if (executor_globals.exception) return;
        next(iterators_of(self));
        if (!take_iterator(self)) return;
    }
    fetch(self, false);
}

void append_iterator(dual_iterator* self, vorn_object* iterator)
{
    array_object* iterators = iterators_of(self);
    const bool is_exhausted = !inner_valid(self), was_at_end = !valid(iterators);
    qval value = as_value(iterator);
    if (executor_globals.exception || !append_element(iterators, &value)) return;
    if (!is_exhausted) return;
    // The cursor of a list at its end stands on what has been appended.
    if (!was_at_end) next(iterators);
    if (take_iterator(self)) fetch_somewhere(self);
}

void rewind(dual_iterator* self)
{
    rewind(iterators_of(self));
    if (take_iterator(self)) fetch_somewhere(self);
}

void next(dual_iterator* self)
{
    if (inner_valid(self)) advance(self);
    if (!executor_globals.exception) fetch_somewhere(self);
}

/// Asks the inner iterator again, which may have changed its mind.
void current_again(dual_iterator* self, qval* return_value)
{
    fetch(self);
    current(self, return_value);
}

void get_iterator_index(dual_iterator* self, qval* return_value) { key(iterators_of(self), return_value); }
void get_array_iterator(dual_iterator* self, qval* return_value) { qval_copy(return_value, &self->iterators); }

constexpr void (*rewind_all)(dual_iterator*) = rewind;
constexpr void (*next_of_all)(dual_iterator*) = next;
constexpr bool (*is_valid)(dual_iterator*) = valid;
constexpr void (*shown_key)(dual_iterator*, qval*) = key;

constexpr vorn_function_entry methods[] = {
    method<"__construct()", construct_empty>,
    method<"append(Iterator $iterator)", ready<append_iterator>>,
    method<"rewind()", ready<rewind_all>>,
    method<"valid()", ready<is_valid>>,
    method<"current()", ready<current_again>>,
    method<"next()", ready<next_of_all>>,
    method<"getIteratorIndex()", ready<get_iterator_index>>,
    method<"getArrayIterator()", ready<get_array_iterator>>,
    {},
};
constexpr class_description append_class = {
    .name = "AppendIterator",
    .parent = &vix_ce_IteratorIterator,
    .methods = methods,
    .get_iterator = iterate_ready<rewind_all, is_valid, current_again, shown_key, next_of_all>,
};

} // namespace

int vix_register_append_iterator()
{
    vix_ce_AppendIterator = register_class(append_class);
    return 0;
}
