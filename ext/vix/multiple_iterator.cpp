/* MultipleIterator: several iterators side by side. Its elements are arrays with one value of each. */
#include "Vorn/base/operators.h"
#include "ext/vix/object_storage.h"
#include "ext/vix/stored_text.h"

using namespace vix;

namespace {

enum { MIT_NEED_ANY = 0, MIT_NEED_ALL = 1, MIT_KEYS_NUMERIC = 0, MIT_KEYS_ASSOC = 2 };

vorn_object_handlers handlers;

vorn_object* create(vorn_class_entry* ce)
{
    vorn_object* object = create_object_storage(ce);
    object->handlers = &handlers;
    object_storage::from(object)->flags = MIT_NEED_ALL;
    return object;
}

void set_flags(object_storage* self, int64_t flags) { self->flags = flags; }
int64_t get_flags(object_storage* self) { return self->flags; }
void construct_with_flags(object_storage* self, std::optional<int64_t> flags) { set_flags(self, flags ? *flags : int64_t{ MIT_NEED_ALL }); }

void attach_iterator(object_storage* self, vorn_object* iterator, qval* info)
{
    if (info && info->type != QVAL_TYPE_NULL)
        for (vorn_element bucket : elements(&self->table))
            if (vorn_is_identical(info, &static_cast<stored_object*>(bucket.val.ptr)->info))
                return throw_exception(vix_ce_InvalidArgumentException, "Key duplication error");
    attach(self, iterator, info);
}

int64_t count(object_storage* self) { return self->table.element_count; }

/// Visits the iterators in order until one visit says no, or throws.
template <typename Visit> void visit_all(object_storage* self, Visit visit)
{
    for (vorn_element bucket : elements(&self->table)) {
        held_element element(bucket);
        if (!visit(element) || executor_globals.exception) return;
    }
}

template <native::text Step> void step_all(object_storage* self)
{
    visit_all(self, [](held_element& element) {
        take_truth(call(Step.characters, element.object.obj));
        return true;
    });
}

bool is_valid(held_element& element)
{
    qval answer = call("valid", element.object.obj);
    const bool is_true = answer.type == QVAL_TYPE_TRUE;
    qval_release(&answer);
    return is_true;
}

bool valid(object_storage* self)
{
    if (!self->table.element_count) return false;
    const bool needs_all = self->flags & MIT_NEED_ALL;
    bool result = needs_all;
    visit_all(self, [&](held_element& element) {
        if (is_valid(element) != needs_all) result = !needs_all;
        return result == needs_all;
    });
    return result;
}

/// Under the data that was attached with the iterator; false after throwing. Takes the value over.
bool put(vorn_array* result, const qval& info, qval* value)
{
    if (info.type == QVAL_TYPE_LONG) {
        vorn_hash_index_update(result, uint64_t(info.lval), value);
    } else if (info.type == QVAL_TYPE_STRING) {
        vorn_symtable_update(result, info.str, value);
    } else {
        qval_release(value);
        throw_exception(vix_ce_InvalidArgumentException, "Sub-Iterator is associated with NULL");
        return false;
    }
    return true;
}

/// The values of all iterators, by their method `Method`.
template <native::text Method> void collect(object_storage* self, qval* return_value)
{
    if (!self->table.element_count) return qval_set_bool(return_value, false);
    vorn_array* result = qval_set_new_array(return_value, self->table.element_count);
    visit_all(self, [=](held_element& element) {
        qval value = {};
        qval_set_null(&value);
        if (is_valid(element)) {
            value = call(Method.characters, element.object.obj);
            if (value.type == QVAL_TYPE_UNDEF && !executor_globals.exception)
                throw_exception(vix_ce_RuntimeException, "Failed to call sub iterator method");
        } else if (self->flags & MIT_NEED_ALL && !executor_globals.exception) {
            vorn_throw_exception_ex(vix_ce_RuntimeException, 0, "Called %s() with non valid sub iterator", Method.characters);
        }
        if (executor_globals.exception) {
            qval_release(&value);
            return false;
        }
        if (self->flags & MIT_KEYS_ASSOC) return put(result, element.info, &value);
        vorn_hash_next_index_insert(result, &value);
        return true;
    });
}

/// As an object storage, with the flags behind.
vorn_array* to_stored_array(object_storage* self)
{
    qval parts;
    qval_set_array(&parts, store(self));
    add_next_index_long(&parts, self->flags);
    return parts.arr;
}

void from_stored_array(object_storage* self, vorn_array* data)
{
    stored_parts parts(data);
    const qval* flags = parts.get(2, QVAL_TYPE_LONG);
    if (!flags) return refuse_stored_array();
    set_flags(self, flags->lval);
    restore(self, data, vorn_ce_iterator);
}

constexpr vorn_function_entry methods[] = {
    method<"__construct(int $flags = MultipleIterator::MIT_NEED_ALL | MultipleIterator::MIT_KEYS_NUMERIC)", construct_with_flags>,
    method<"getFlags()", get_flags>,
    method<"setFlags(int $flags)", set_flags>,
    method<"attachIterator(Iterator $iterator, string|int|null $info = null)", attach_iterator>,
    method<"detachIterator(Iterator $iterator)", detach>,
    method<"containsIterator(Iterator $iterator)", contains>,
    method<"countIterators()", count>,
    method<"rewind()", step_all<"rewind">>,
    method<"valid()", valid>,
    method<"key()", collect<"key">>,
    method<"current()", collect<"current">>,
    method<"next()", step_all<"next">>,
    method<"__serialize()", to_stored_array>,
    method<"__unserialize(array $data)", from_stored_array>,
    method<"__debugInfo()", debug_object_storage>,
    {},
};
constexpr class_constant constants[] = {
    { "MIT_NEED_ANY", MIT_NEED_ANY },
    { "MIT_NEED_ALL", MIT_NEED_ALL },
    { "MIT_KEYS_NUMERIC", MIT_KEYS_NUMERIC },
    { "MIT_KEYS_ASSOC", MIT_KEYS_ASSOC },
    {},
};
constexpr class_description multiple_iterator_class = {
    .name = "MultipleIterator",
    .interfaces = { &vorn_ce_iterator },
    .methods = methods,
    .constants = constants,
    .create_object = create,
    .get_iterator = own_methods_iterator<object_storage, step_all<"rewind">, valid, collect<"current">, collect<"key">, step_all<"next">>::get,
};

} // namespace

int vix_register_multiple_iterator()
{
    handlers = vix_handler_VixObjectStorage;
    handlers.read_dimension = vorn_std_read_dimension;
    handlers.write_dimension = vorn_std_write_dimension;
    handlers.has_dimension = vorn_std_has_dimension;
    vix_ce_MultipleIterator = register_class(multiple_iterator_class);
    return 0;
}
