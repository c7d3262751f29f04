/* What the iterators that wrap another one have in common, and those that only change the order of the steps: IteratorIterator,
   NoRewindIterator, InfiniteIterator, LimitIterator. */
#include "ext/vix/dual_iterator.h"

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/classes.h"
#include "Vorn/api/engine.h"
#include "Vorn/objects/handlers.h"

using namespace vix;

namespace {

vorn_object_handlers handlers;

// --- Life

void free(vorn_object* object)
{
    dual_iterator* self = dual_iterator::from(object);
    unwrap(self);
    vorn_object_std_dtor(object);
    for (qval* cell : { &self->value, &self->key, &self->text, &self->children, &self->cache, &self->iterators }) qval_clear(cell);
    if (self->callback) qval_release(&self->callback.info.function_name);
    if (self->pattern) vorn_string_release(self->pattern);
    self->pattern = nullptr;
}

vorn_array* get_gc(vorn_object* object, qval** slots, int* count)
{
    const dual_iterator* self = dual_iterator::from(object);
    gc_view view;
    for (const qval* cell : { &self->inner, &self->value, &self->key, &self->text, &self->children, &self->cache, &self->iterators }) view.add(cell);
    if (self->iterator) vorn_get_gc_buffer_add_object(view.buffer, &self->iterator->std);
    if (self->callback) view.add(&self->callback.info.function_name);
    return view.finish(object, slots, count);
}

/// Methods that the wrapper does not have are those of the inner object.
vorn_function* get_method(vorn_object** object, vorn_string* name, const qval* lower_case_key)
{
    vorn_function* method = vorn_std_get_method(object, name, lower_case_key);
    const dual_iterator* self = dual_iterator::from(*object);
    if (method || executor_globals.exception || self->inner.type != QVAL_TYPE_OBJECT) return method;
    *object = self->inner.obj;
    return (*object)->handlers->get_method(object, name, lower_case_key);
}

// --- IteratorIterator

/// The class that the object is iterated as: its own, or the one named, which it must be an instance of. Null after throwing.
vorn_class_entry* class_to_iterate(vorn_object* object, vorn_string* name)
{
    if (!name || instanceof_function(object->ce, vorn_ce_iterator)) return object->ce;
    vorn_class_entry* ce = vorn_lookup_class(name);
    if (ce && instanceof_function(object->ce, ce) && ce->get_iterator) return ce;
    if (!executor_globals.exception)
        throw_exception(vix_ce_LogicException, "Class to downcast to not found or not base class or does not implement Traversable");
    return nullptr;
}

void construct_plain(dual_iterator* self, vorn_object* object, vorn_string* class_name)
{
    if (!may_construct(self, "IteratorIterator")) return;
    vorn_class_entry* ce = class_to_iterate(object, class_name);
    if (!ce) return;
    if (!instanceof_function(ce, vorn_ce_aggregate)) return wrap(self, object, ce);
    if (vorn_object* iterator = iterator_of_aggregate(object, ce)) {
        wrap(self, iterator, iterator->ce);
        vorn_object_release(iterator);
    }
}

void get_inner_iterator(dual_iterator* self, qval* return_value)
{
    if (self->inner.type != QVAL_TYPE_UNDEF) qval_copy(return_value, &self->inner);
}

void rewind(dual_iterator* self)
{
    inner_rewind(self);
    fetch(self);
}

void next(dual_iterator* self)
{
    advance(self);
    fetch(self);
}

// --- NoRewindIterator, which shows the inner iterator itself

void stay(dual_iterator*) { }

void inner_key(dual_iterator* self, qval* return_value)
{
    if (!self->iterator || !self->iterator->funcs->get_current_key) return;
    qval key = {};
    qval_set_null(&key);
    iterator_hold(self->iterator)->get_current_key(self->iterator, &key);
    qval_copy_value(return_value, &key);
}

void inner_current(dual_iterator* self, qval* return_value)
{
    if (!self->iterator) return;
    iterator_hold iterator(self->iterator);
    if (const qval* value = iterator->get_current_data(iterator.iterator)) qval_copy_deref(return_value, value);
}

// --- InfiniteIterator

void next_or_again(dual_iterator* self)
{
    advance(self);
    if (!inner_valid(self)) inner_rewind(self);
    if (inner_valid(self)) fetch(self, false);
}

// --- LimitIterator

void construct_limited(dual_iterator* self, vorn_object* iterator, int64_t offset, int64_t limit)
{
    if (!may_construct(self, "LimitIterator")) return;
    if (offset < 0) return vorn_argument_value_error(2, "must be greater than or equal to 0");
    if (limit < -1) return vorn_argument_value_error(3, "must be greater than or equal to -1");
    self->offset = offset;
    self->limit = limit;
    wrap(self, iterator, iterator->ce);
}

/// Whether a position is not behind the last one that is shown. Counts can be as large as integers go.
bool is_within_limit(const dual_iterator* self, int64_t position)
{
    return self->limit == -1 || (self->limit && position - self->offset < self->limit);
}

void seek_to(dual_iterator* self, int64_t position)
{
    forget(self);
    if (position < self->offset) {
        vorn_throw_exception_ex(
            vix_ce_OutOfBoundsException, 0, "Cannot seek to %ld which is below the offset %ld", long(position), long(self->offset));
    } else if (!is_within_limit(self, position)) {
        vorn_throw_exception_ex(vix_ce_OutOfBoundsException, 0, "Cannot seek to %ld which is behind offset %ld plus count %ld", long(position),
            long(self->offset), long(self->limit));
    } else if (position != self->position && self->inner_class && instanceof_function(self->inner_class, vix_ce_SeekableIterator)) {
        qval argument;
        qval_set_int(&argument, position);
        take_truth(call("seek", self->inner.obj, &argument));
        if (executor_globals.exception) return;
        self->position = position;
        if (inner_valid(self)) fetch(self, false);
    } else {
        if (position < self->position) inner_rewind(self);
        while (position > self->position && inner_valid(self) && !executor_globals.exception) advance(self);
        if (!executor_globals.exception) fetch(self);
    }
}

void rewind_limited(dual_iterator* self)
{
    inner_rewind(self);
    if (self->limit && !executor_globals.exception) seek_to(self, self->offset);
}

bool valid_limited(dual_iterator* self) { return is_within_limit(self, self->position) && valid(self); }

void next_limited(dual_iterator* self)
{
    advance(self);
    if (is_within_limit(self, self->position)) fetch(self);
}

int64_t seek(dual_iterator* self, int64_t offset)
{
    seek_to(self, offset);
    return self->position;
}
int64_t get_position(dual_iterator* self) { return self->position; }

// --- The classes

constexpr vorn_function_entry plain_methods[] = {
    method<"__construct(Traversable $iterator, ?string $class = null)", construct_plain>,
    method<"getInnerIterator()", ready<get_inner_iterator>>,
    method<"rewind()", ready<rewind>>,
    method<"valid()", ready<valid>>,
    method<"key()", ready<key>>,
    method<"current()", ready<current>>,
    method<"next()", ready<next>>,
    {},
};
constexpr class_description plain_class = {
    .name = "IteratorIterator",
    .interfaces = { &vorn_ce_iterator, &vix_ce_OuterIterator },
    .methods = plain_methods,
    .create_object = create_dual_iterator,
    .get_iterator = iterate_ready<rewind, valid, current, key, next>,
};

constexpr vorn_function_entry no_rewind_methods[] = {
    method<"__construct(Iterator $iterator)", construct_around<"NoRewindIterator">>,
    method<"rewind()", ready<stay>>,
    method<"valid()", ready<inner_valid>>,
    method<"key()", ready<inner_key>>,
    method<"current()", ready<inner_current>>,
    method<"next()", ready<inner_next>>,
    {},
};
constexpr class_description no_rewind_class = {
    .name = "NoRewindIterator",
    .parent = &vix_ce_IteratorIterator,
    .methods = no_rewind_methods,
    .get_iterator = iterate_ready<stay, inner_valid, inner_current, inner_key, inner_next>,
};

constexpr vorn_function_entry infinite_methods[] = {
    method<"__construct(Iterator $iterator)", construct_around<"InfiniteIterator">>,
    method<"next()", ready<next_or_again>>,
    {},
};
constexpr class_description infinite_class = {
    .name = "InfiniteIterator",
    .parent = &vix_ce_IteratorIterator,
    .methods = infinite_methods,
    .get_iterator = iterate_ready<rewind, valid, current, key, next_or_again>,
};

constexpr vorn_function_entry limit_methods[] = {
    method<"__construct(Iterator $iterator, int $offset = 0, int $limit = -1)", construct_limited>,
    method<"rewind()", ready<rewind_limited>>,
    method<"valid()", ready<valid_limited>>,
    method<"next()", ready<next_limited>>,
    method<"seek(int $offset)", ready<seek>>,
    method<"getPosition()", ready<get_position>>,
    {},
};
constexpr class_description limit_class = {
    .name = "LimitIterator",
    .parent = &vix_ce_IteratorIterator,
    .methods = limit_methods,
    .get_iterator = iterate_ready<rewind_limited, valid_limited, current, key, next_limited>,
};

} // namespace

vorn_object* vix::create_dual_iterator(vorn_class_entry* ce)
{
    dual_iterator* self = dual_iterator::create(ce, &handlers);
    self->limit = -1;
    qval_set_empty_array(&self->cache);
    return &self->std;
}

vorn_object* vix::iterator_of_aggregate(vorn_object* object, vorn_class_entry* ce)
{
    qval iterator = call(method_named(ce, "getiterator"), object);
    if (iterator.type == QVAL_TYPE_OBJECT && instanceof_function(iterator.obj->ce, vorn_ce_traversable)) return iterator.obj;
    qval_release(&iterator);
    if (!executor_globals.exception)
        vorn_throw_exception_ex(vix_ce_LogicException, 0, "%s::getIterator() must return an object that implements Traversable", ce->name->val);
    return nullptr;
}

bool vix::may_construct(const dual_iterator* self, const char* class_name)
{
    if (self->is_constructed)
        vorn_throw_exception_ex(vix_ce_BadMethodCallException, 0, "%s::getIterator() must be called exactly once per instance", class_name);
    return !self->is_constructed;
}

void vix::wrap(dual_iterator* self, vorn_object* inner, vorn_class_entry* ce)
{
    self->is_constructed = true;
    self->inner_class = ce;
    vorn_object_hold(inner);
    self->inner = as_value(inner);
    self->iterator = ce->get_iterator(ce, &self->inner, false);
}

void vix::unwrap(dual_iterator* self)
{
    vorn_object_iterator* iterator = self->iterator;
    self->iterator = nullptr;
    self->inner_class = nullptr;
    if (iterator) vorn_iterator_dtor(iterator);
    qval_clear(&self->inner);
}

// --- The steps

void vix::forget(dual_iterator* self)
{
    if (self->iterator && self->iterator->funcs->invalidate_current) iterator_hold(self->iterator)->invalidate_current(self->iterator);
    for (qval* cell : { &self->value, &self->key, &self->text, &self->children }) qval_clear(cell);
}

bool vix::inner_valid(dual_iterator* self) { return self->iterator && iterator_hold(self->iterator)->valid(self->iterator) == 0; }

void vix::inner_rewind(dual_iterator* self)
{
    forget(self);
    self->position = 0;
    if (self->iterator && self->iterator->funcs->rewind) iterator_hold(self->iterator)->rewind(self->iterator);
}

void vix::inner_next(dual_iterator* self)
{
    if (self->iterator)
        iterator_hold(self->iterator)->move_forward(self->iterator);
    else
        vorn_throw_error(nullptr, "The inner constructor wasn't initialized with an iterator instance");
    if (executor_globals.vm_interrupt) vorn_heed_interrupt();
}

void vix::advance(dual_iterator* self)
{
    forget(self);
    inner_next(self);
    self->position++;
}

bool vix::fetch(dual_iterator* self, bool checks_validity)
{
    forget(self);
    // Asked first: valid() may be a script's and take the iterator away.
    if ((checks_validity && !inner_valid(self)) || !self->iterator || executor_globals.exception) return false;
    iterator_hold iterator(self->iterator);
    qval value = undefined(), key = undefined();
    if (const qval* current = iterator->get_current_data(iterator.iterator)) qval_copy(&value, current);
    if (!iterator->get_current_key)
        qval_set_int(&key, self->position);
    else if (!executor_globals.exception)
        iterator->get_current_key(iterator.iterator, &key);
    replace(&self->value, value);
    replace(&self->key, key);
    if (executor_globals.exception) qval_clear(&self->key);
    return !executor_globals.exception;
}

bool vix::valid(dual_iterator* self) { return self->value.type != QVAL_TYPE_UNDEF; }

void vix::current(dual_iterator* self, qval* result)
{
    if (valid(self)) qval_copy_deref(result, &self->value);
}

void vix::key(dual_iterator* self, qval* result)
{
    if (self->key.type != QVAL_TYPE_UNDEF) qval_copy_deref(result, &self->key);
}

int vix_register_dual_iterators()
{
    handlers = dual_iterator::standard_handlers();
    handlers.free_obj = free;
    handlers.clone_obj = nullptr;
    handlers.get_method = get_method;
    handlers.get_gc = get_gc;
    handlers.compare = vorn_compare_object_identity;
    vix_ce_IteratorIterator = register_class(plain_class);
    vix_ce_NoRewindIterator = register_class(no_rewind_class);
    vix_ce_InfiniteIterator = register_class(infinite_class);
    vix_ce_LimitIterator = register_class(limit_class);
    return 0;
}
