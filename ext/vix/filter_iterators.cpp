/* The iterators that show only some elements: what accept() says counts, a script's or a built-in one. */
#include "ext/vix/dual_iterator.h"

using namespace vix;

namespace {

void find_accepted(dual_iterator* self)
{
    if (!self->accept) self->accept = method_named(self->std.ce, "accept");
    while (fetch(self)) {
        if (take_truth(call(self->accept, &self->std)) || executor_globals.exception) return;
        inner_next(self);
    }
    forget(self);
}

void rewind_filtered(dual_iterator* self)
{
    inner_rewind(self);
    find_accepted(self);
}

void next_filtered(dual_iterator* self)
{
    advance(self);
    find_accepted(self);
}

// --- Children

bool is_recursive(const qval& value) { return value.type == QVAL_TYPE_OBJECT && instanceof_function(value.obj->ce, vix_ce_RecursiveIterator); }

/// A new object of the wrapper's class around the children of the current element.
template <bool WithCallback> void get_children(dual_iterator* self, qval* return_value)
{
    qval children = take_children(self);
    if (children.type == QVAL_TYPE_UNDEF) return;
    if (object_init_ex(return_value, self->std.ce) == 0) {
        dual_iterator* around = dual_iterator::from(return_value->obj);
        if constexpr (!WithCallback) {
            construct(&around->std, &children);
        } else if (around->std.ce->constructor->type == VORN_INTERNAL_FUNCTION && is_recursive(children)) {
            around->callback = self->callback; // which only its own class may call, perhaps
            qval_hold(&around->callback.info.function_name);
            wrap(around, children.obj, children.obj->ce);
        } else
            construct(&around->std, &children, vorn_callable_as_given(&self->callback.info.function_name));
    }
    qval_release(&children);
}

// --- CallbackFilterIterator

template <native::text ClassName> void construct_with_callback(dual_iterator* self, vorn_object* iterator, callable& callback)
{
    if (!may_construct(self, ClassName.characters)) return;
    self->callback = callback;
    vorn_keep_callable(&self->callback.info.function_name, &callback.info.function_name);
    wrap(self, iterator, iterator->ce);
}

void accept_by_callback(dual_iterator* self, qval* return_value)
{
    qval_set_bool(return_value, false);
    if (!self->callback || self->value.type == QVAL_TYPE_UNDEF || self->key.type == QVAL_TYPE_UNDEF) return;
    qval arguments[3], answer;
    qval_copy_deref(&arguments[0], &self->value);
    qval_copy_deref(&arguments[1], &self->key);
    qval_copy(&arguments[2], &self->inner);
    if (self->callback.call(&answer, arguments, 3)) qval_copy_value(return_value, &answer);
    for (qval& argument : arguments) qval_release(&argument);
}

// --- The classes

constexpr vorn_function_entry filter_methods[] = {
    method<"abstract accept()">,
    method<"__construct(Iterator $iterator)", construct_around<"FilterIterator">>,
    method<"rewind()", ready<rewind_filtered>>,
    method<"next()", ready<next_filtered>>,
    {},
};
constexpr class_description filter_class = {
    .name = "FilterIterator",
    .parent = &vix_ce_IteratorIterator,
    .flags = VORN_CLASS_EXPLICIT_ABSTRACT,
    .methods = filter_methods,
    .get_iterator = iterate_ready<rewind_filtered, valid, current, key, next_filtered>,
};

constexpr vorn_function_entry recursive_methods[] = {
    method<"__construct(RecursiveIterator $iterator)", construct_around<"RecursiveFilterIterator">>,
    method<"hasChildren()", ready<has_children>>,
    method<"getChildren()", ready<get_children<false>>>,
    {},
};
constexpr class_description recursive_class = {
    .name = "RecursiveFilterIterator",
    .parent = &vix_ce_FilterIterator,
    .interfaces = { &vix_ce_RecursiveIterator },
    .flags = VORN_CLASS_IMPLICIT_ABSTRACT,
    .methods = recursive_methods,
};

constexpr vorn_function_entry parent_methods[] = {
    method<"__construct(RecursiveIterator $iterator)", construct_around<"ParentIterator">>,
    method<"accept()", ready<has_children>>,
    {},
};
constexpr class_description parent_class = { .name = "ParentIterator", .parent = &vix_ce_RecursiveFilterIterator, .methods = parent_methods };

constexpr vorn_function_entry callback_methods[] = {
    method<"__construct(Iterator $iterator, callable $callback)", construct_with_callback<"CallbackFilterIterator">>,
    method<"accept()", ready<accept_by_callback>>,
    {},
};
constexpr class_description callback_class = { .name = "CallbackFilterIterator", .parent = &vix_ce_FilterIterator, .methods = callback_methods };

constexpr vorn_function_entry recursive_callback_methods[] = {
    method<"__construct(RecursiveIterator $iterator, callable $callback)", construct_with_callback<"RecursiveCallbackFilterIterator">>,
    method<"hasChildren()", ready<has_children>>,
    method<"getChildren()", ready<get_children<true>>>,
    {},
};
constexpr class_description recursive_callback_class = {
    .name = "RecursiveCallbackFilterIterator",
    .parent = &vix_ce_CallbackFilterIterator,
    .interfaces = { &vix_ce_RecursiveIterator },
    .methods = recursive_callback_methods,
};

} // namespace

void vix::has_children(dual_iterator* self, qval* result)
{
    const qval answer = call("haschildren", self->inner.obj);
    if (answer.type != QVAL_TYPE_UNDEF) qval_copy_value(result, &answer);
}

qval vix::take_children(dual_iterator* self)
{
    qval children = call("getchildren", self->inner.obj);
    if (executor_globals.exception) qval_clear(&children);
    return children;
}

int vix_register_filter_iterators()
{
    vix_ce_FilterIterator = register_class(filter_class);
    vix_ce_RecursiveFilterIterator = register_class(recursive_class);
    vix_ce_ParentIterator = register_class(parent_class);
    vix_ce_CallbackFilterIterator = register_class(callback_class);
    vix_ce_RecursiveCallbackFilterIterator = register_class(recursive_callback_class);
    return 0;
}
