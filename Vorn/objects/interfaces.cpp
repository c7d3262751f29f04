/* The built-in interfaces, and what implementing them does to a class.

   A class that implements Iterator or IteratorAggregate gets the engine's iterator over its methods, unless it inherits one that
   fits: a built-in class's own, while none of the methods behind it is overridden. */
#include "Vorn/objects/interfaces.h"

#include "Vorn/api/call.h"
#include "Vorn/api/class_builder.h"
#include "Vorn/api/classes.h"
#include "Vorn/api/native_object.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/operators.h"
#include "Vorn/objects/exceptions.h"
#include "Vorn/objects/gc.h"
#include "Vorn/objects/handlers.h"
#include "Vorn/objects/linking.h"
#include "Vorn/objects/store.h"

vorn_class_entry* vorn_ce_traversable;
vorn_class_entry* vorn_ce_aggregate;
vorn_class_entry* vorn_ce_iterator;
vorn_class_entry* vorn_ce_serializable;
vorn_class_entry* vorn_ce_arrayaccess;
vorn_class_entry* vorn_ce_countable;
vorn_class_entry* vorn_ce_stringable;
vorn_class_entry* vorn_ce_internal_iterator;
vorn_object_handlers vorn_iterator_handlers;

// --- Calling a method by name

qval* vorn_call_method(vorn_object* object, vorn_class_entry* ce, vorn_function** cache, const char* name, size_t name_length, qval* result,
    uint32_t argument_count, qval* argument1, qval* argument2)
{
    if (!ce && object) ce = object->ce;
    vorn_function* function = cache ? *cache : nullptr;
    if (!function) {
        const vorn_array* table = ce ? &ce->function_table : executor_globals.function_table;
        if (ce && ce->constructor && name_length == sizeof "__construct" - 1 && !memcmp(name, "__construct", name_length))
            function = ce->constructor;
        else
            function = static_cast<vorn_function*>(vorn_hash_str_find_ptr(table, name, name_length));
        if (!function && ce)
            vorn_error_noreturn(E_CORE_ERROR, "Couldn't find implementation for method %s::%.*s", ce->name->val, static_cast<int>(name_length), name);
        if (!function) vorn_error_noreturn(E_CORE_ERROR, "Couldn't find implementation for function %.*s", static_cast<int>(name_length), name);
        if (cache) *cache = function;
    }
    qval arguments[2];
    if (argument_count > 0) qval_copy_value(&arguments[0], argument1);
    if (argument_count > 1) qval_copy_value(&arguments[1], argument2);
    vorn_call_known_function(function, object, object ? object->ce : ce, result, argument_count, arguments, nullptr);
    return result && result->type != QVAL_TYPE_UNDEF ? result : nullptr;
}

qval* vorn_call_interface_method(
    vorn_object* object, const vorn_class_entry* interface, uint32_t number, qval* result, uint32_t argument_count, qval* argument1, qval* argument2)
{
    vorn_string* name = vorn_hash_key_at(&interface->function_table, number).key;
    auto* function = static_cast<vorn_function*>(vorn_hash_find_ptr(&object->ce->function_table, name));
    if (!function) return nullptr; // disabled classes have none
    return vorn_call_method(object, object->ce, &function, name->val, name->len, result, argument_count, argument1, argument2);
}

struct vorn_iterator_calls {
    vorn_repeated_call valid, current, key, next;
};

namespace {

// --- Iterators as values

vorn_class_entry iterator_wrapper_class;

vorn_object_iterator* iterator_of(vorn_object* object) { return reinterpret_cast<vorn_object_iterator*>(object); }

void free_iterator(vorn_object* object) { iterator_of(object)->funcs->dtor(iterator_of(object)); }

vorn_array* iterator_gc(vorn_object* object, qval** slots, int* count)
{
    vorn_object_iterator* iterator = iterator_of(object);
    if (iterator->funcs->get_gc) return iterator->funcs->get_gc(iterator, slots, count);
    *slots = nullptr;
    *count = 0;
    return nullptr;
}

// --- Iteration over objects of script classes

constexpr vorn_object_iterator_funcs user_iterator_funcs = {
    .dtor = vorn_user_it_dtor,
    .valid = vorn_user_it_valid,
    .get_current_data = vorn_user_it_get_current_data,
    .get_current_key = vorn_user_it_get_current_key,
    .move_forward = vorn_user_it_move_forward,
    .rewind = vorn_user_it_rewind,
    .invalidate_current = vorn_user_it_invalidate_current,
    .get_gc = vorn_user_it_get_gc,
};

vorn_user_iterator* user_iterator_of(vorn_object_iterator* iterator) { return reinterpret_cast<vorn_user_iterator*>(iterator); }

template <size_t length>
void call_iterator_method(vorn_object_iterator* iterator, vorn_function* vorn_class_iterator_funcs::*method, const char (&name)[length], qval* result)
{
    vorn_object* object = iterator->data.obj;
    if (result) qval_set_undef(result);
    vorn_call_method(object, object->ce, &(object->ce->iterator_funcs->*method), name, length - 1, result, 0, nullptr, nullptr);
}

/// The same for the methods that each element takes: once they are known, they are looked at once for the whole loop.
template <size_t length> void call_for_element(vorn_object_iterator* iterator, vorn_repeated_call vorn_iterator_calls::*call,
    vorn_function* vorn_class_iterator_funcs::*method, const char (&name)[length], qval* result)
{
    vorn_object* object = iterator->data.obj;
    if (vorn_function* function = object->ce->iterator_funcs->*method) {
        vorn_iterator_calls*& calls = user_iterator_of(iterator)->calls;
        if (!calls) calls = new (_emalloc(sizeof(vorn_iterator_calls))) vorn_iterator_calls;
        vorn_repeated_call& repeated = calls->*call;
        if (repeated.count != 0) {
            const vorn_fcall_info_cache found = { function, nullptr, object->ce, object };
            repeated.prepare(&found, 0);
        }
        if (repeated.run(result, nullptr, false)) return;
    }
    call_iterator_method(iterator, method, name, result);
}

// --- What implementing an interface does

int implement_traversable(vorn_class_entry*, vorn_class_entry* ce)
{
    if (ce->ce_flags & VORN_CLASS_EXPLICIT_ABSTRACT) return 0;
    for (uint32_t i = 0; i < ce->num_interfaces; i++)
        if (ce->interfaces[i] == vorn_ce_aggregate || ce->interfaces[i] == vorn_ce_iterator) return 0;
    vorn_error_noreturn(E_CORE_ERROR, "Class %s must implement interface %s as part of either %s or %s", ce->name->val,
        vorn_ce_traversable->name->val, vorn_ce_iterator->name->val, vorn_ce_aggregate->name->val);
}

vorn_class_iterator_funcs* new_iterator_funcs(vorn_class_entry* ce)
{
    constexpr size_t size = sizeof(vorn_class_iterator_funcs);
    return ce->iterator_funcs = static_cast<vorn_class_iterator_funcs*>(memset(linking::allocate_member(ce, size), 0, size));
}

[[noreturn, gnu::cold]] void implements_both(const vorn_class_entry* ce)
{
    vorn_error_noreturn(E_ERROR, "Class %s cannot implement both %s and %s at the same time", ce->name->val, vorn_ce_iterator->name->val,
        vorn_ce_aggregate->name->val);
}

/// Whether a class keeps the iterator of its own: one that a built-in class was given, or inherited with all the methods behind it.
template <size_t count> bool keeps_iterator(const vorn_class_entry* ce, decltype(ce->get_iterator) of_scripts, const char* const (&methods)[count])
{
    if (!ce->get_iterator || ce->get_iterator == of_scripts) return false;
    if (!ce->parent || ce->parent->get_iterator != ce->get_iterator) return ce->type == VORN_INTERNAL_CLASS;
    for (const char* name : methods) {
        const auto* method = static_cast<const vorn_function*>(vorn_hash_str_find_ptr(&ce->function_table, name, strlen(name)));
        if (method && method->common.scope == ce) return false;
    }
    return true;
}

int implement_aggregate(vorn_class_entry*, vorn_class_entry* ce)
{
    if (vorn_class_implements_interface(ce, vorn_ce_iterator)) implements_both(ce);
    vorn_class_iterator_funcs* funcs = new_iterator_funcs(ce);
    funcs->new_iterator = static_cast<vorn_function*>(vorn_hash_str_find_ptr(&ce->function_table, "getiterator", sizeof "getiterator" - 1));
    if (!keeps_iterator(ce, vorn_user_it_get_new_iterator, { "getiterator" })) ce->get_iterator = vorn_user_it_get_new_iterator;
    return 0;
}

int implement_iterator(vorn_class_entry*, vorn_class_entry* ce)
{
    if (vorn_class_implements_interface(ce, vorn_ce_aggregate)) implements_both(ce);
    new_iterator_funcs(ce);
    if (ce->parent && ce->parent->get_iterator == ce->get_iterator && ce->parent->ce_flags & VORN_CLASS_REUSE_GET_ITERATOR) {
        ce->ce_flags |= VORN_CLASS_REUSE_GET_ITERATOR; // such an iterator asks the methods that a class overrides by itself
        return 0;
    }
    if (!keeps_iterator(ce, vorn_user_it_get_iterator, { "rewind", "valid", "key", "current", "next" })) ce->get_iterator = vorn_user_it_get_iterator;
    return 0;
}

int implement_serializable(vorn_class_entry*, vorn_class_entry* ce)
{
    const vorn_class_entry* parent = ce->parent;
    if (parent && (parent->serialize || parent->unserialize) && !vorn_class_implements_interface(parent, vorn_ce_serializable)) return -1;
    if (!ce->serialize) ce->serialize = vorn_user_serialize;
    if (!ce->unserialize) ce->unserialize = vorn_user_unserialize;
    return 0;
}

// --- InternalIterator: a built-in class's iterator for scripts

struct internal_iterator : native::native_state<internal_iterator> {
    vorn_object_iterator* iterator;
    bool is_rewound;
    vorn_object std;
};
vorn_object_handlers internal_iterator_handlers;

vorn_object* create_internal_iterator(vorn_class_entry* ce) { return &internal_iterator::create(ce, &internal_iterator_handlers)->std; }

void free_internal_iterator(vorn_object* object)
{
    if (vorn_object_iterator* iterator = internal_iterator::from(object)->iterator) vorn_iterator_dtor(iterator);
    vorn_object_std_dtor(object);
}

vorn_array* internal_iterator_gc(vorn_object* object, qval** slots, int* count)
{
    vorn_get_gc_buffer* buffer = vorn_get_gc_buffer_create();
    if (vorn_object_iterator* iterator = internal_iterator::from(object)->iterator) vorn_get_gc_buffer_add_object(buffer, &iterator->std);
    vorn_get_gc_buffer_use(buffer, slots, count);
    return object->properties;
}

/// The iterator, at its start if nobody moved it yet; null after an error.
vorn_object_iterator* ready(internal_iterator* self, bool rewinds = true)
{
    if (!self->iterator) {
        vorn_throw_error(nullptr, "The InternalIterator object has not been properly initialized");
        return nullptr;
    }
    if (rewinds && !self->is_rewound) {
        self->is_rewound = true;
        if (self->iterator->funcs->rewind) self->iterator->funcs->rewind(self->iterator);
        if (executor_globals.exception) return nullptr;
    }
    return self->iterator;
}

/// The iterator when it stands at an element; else null. Iterators need not know what to show behind their end, or after a failed start.
vorn_object_iterator* at_element(internal_iterator* self)
{
    vorn_object_iterator* iterator = ready(self);
    return iterator && iterator->funcs->valid(iterator) == 0 && !executor_globals.exception ? iterator : nullptr;
}

void iterator_current(internal_iterator* self, qval* return_value)
{
    vorn_object_iterator* iterator = at_element(self);
    if (qval* data = iterator ? iterator->funcs->get_current_data(iterator) : nullptr) qval_copy_deref(return_value, data);
}

void iterator_key(internal_iterator* self, qval* return_value)
{
    vorn_object_iterator* iterator = at_element(self);
    if (!iterator) return;
    if (iterator->funcs->get_current_key)
        iterator->funcs->get_current_key(iterator, return_value);
    else
        qval_set_int(return_value, static_cast<int64_t>(iterator->index));
}

void iterator_next(internal_iterator* self)
{
    vorn_object_iterator* iterator = ready(self);
    if (!iterator) return;
    // The position moves first: iterators look at it.
    iterator->index++;
    iterator->funcs->move_forward(iterator);
}

bool iterator_valid(internal_iterator* self)
{
    vorn_object_iterator* iterator = ready(self);
    return iterator && iterator->funcs->valid(iterator) == 0;
}

void iterator_rewind(internal_iterator* self)
{
    vorn_object_iterator* iterator = ready(self, false);
    if (!iterator) return;
    self->is_rewound = true;
    if (!iterator->funcs->rewind) {
        if (iterator->index) vorn_throw_error(nullptr, "Iterator does not support rewinding");
        return;
    }
    iterator->index = 0;
    iterator->funcs->rewind(iterator);
}

void refuse_construction(vorn_object*) { }

// --- The declarations. Only __toString has a type: scripts implement the others without any.

constexpr vorn_function_entry aggregate_methods[] = { method<"abstract getIterator()">, {} };
constexpr vorn_function_entry iterator_methods[] = {
    method<"abstract current()">,
    method<"abstract next()">,
    method<"abstract key()">,
    method<"abstract valid()">,
    method<"abstract rewind()">,
    {},
};
constexpr vorn_function_entry serializable_methods[] = { method<"abstract serialize()">, method<"abstract unserialize(string $serialized)">, {} };
constexpr vorn_function_entry arrayaccess_methods[] = {
    method<"abstract offsetExists($offset)">,
    method<"abstract offsetGet($offset)">,
    method<"abstract offsetSet($offset, $value)">,
    method<"abstract offsetUnset($offset)">,
    {},
};
constexpr vorn_function_entry countable_methods[] = { method<"abstract count()">, {} };
constexpr vorn_function_entry stringable_methods[] = { method<"abstract __toString(): string">, {} };
constexpr vorn_function_entry internal_iterator_methods[] = {
    method<"private __construct()", refuse_construction>,
    method<"current()", iterator_current>,
    method<"key()", iterator_key>,
    method<"next(): void", iterator_next>,
    method<"valid(): bool", iterator_valid>,
    method<"rewind(): void", iterator_rewind>,
    {},
};

constexpr class_description traversable
    = { .name = "Traversable", .flags = VORN_CLASS_INTERFACE, .interface_gets_implemented = implement_traversable };
constexpr class_description aggregate = {
    .name = "IteratorAggregate",
    .interfaces = { &vorn_ce_traversable },
    .flags = VORN_CLASS_INTERFACE,
    .methods = aggregate_methods,
    .interface_gets_implemented = implement_aggregate,
};
constexpr class_description iterator = {
    .name = "Iterator",
    .interfaces = { &vorn_ce_traversable },
    .flags = VORN_CLASS_INTERFACE,
    .methods = iterator_methods,
    .interface_gets_implemented = implement_iterator,
};
constexpr class_description serializable = {
    .name = "Serializable",
    .flags = VORN_CLASS_INTERFACE,
    .methods = serializable_methods,
    .interface_gets_implemented = implement_serializable,
};
constexpr class_description arrayaccess = { .name = "ArrayAccess", .flags = VORN_CLASS_INTERFACE, .methods = arrayaccess_methods };
constexpr class_description countable = { .name = "Countable", .flags = VORN_CLASS_INTERFACE, .methods = countable_methods };
constexpr class_description stringable = { .name = "Stringable", .flags = VORN_CLASS_INTERFACE, .methods = stringable_methods };
constexpr class_description internal_iterator_class = {
    .name = "InternalIterator",
    .interfaces = { &vorn_ce_iterator },
    .flags = VORN_CLASS_FINAL,
    .methods = internal_iterator_methods,
    .create_object = create_internal_iterator,
    .serialize = vorn_class_serialize_deny,
    .unserialize = vorn_class_unserialize_deny,
};

} // namespace

void vorn_register_interfaces()
{
    vorn_ce_traversable = register_class(traversable);
    vorn_ce_aggregate = register_class(aggregate);
    vorn_ce_iterator = register_class(iterator);
    vorn_ce_serializable = register_class(serializable);
    vorn_ce_arrayaccess = register_class(arrayaccess);
    vorn_ce_countable = register_class(countable);
    vorn_ce_stringable = register_class(stringable);
    vorn_ce_internal_iterator = register_class(internal_iterator_class);

    internal_iterator_handlers = internal_iterator::standard_handlers();
    internal_iterator_handlers.free_obj = free_internal_iterator;
    internal_iterator_handlers.clone_obj = nullptr;
    internal_iterator_handlers.get_gc = internal_iterator_gc;
    internal_iterator_handlers.compare = vorn_compare_object_identity;
}

void vorn_register_iterator_wrapper()
{
    iterator_wrapper_class.type = VORN_INTERNAL_CLASS;
    iterator_wrapper_class.name = vorn_string_init_interned("__iterator_wrapper", sizeof "__iterator_wrapper" - 1, true);
    iterator_wrapper_class.ce_flags = VORN_CLASS_CONSTANTS_UPDATED | VORN_CLASS_LINKED;
    vorn_iterator_handlers = std_object_handlers;
    vorn_iterator_handlers.free_obj = free_iterator;
    vorn_iterator_handlers.clone_obj = nullptr;
    vorn_iterator_handlers.get_gc = iterator_gc;
}

void vorn_iterator_init(vorn_object_iterator* iterator)
{
    vorn_object_std_init(&iterator->std, &iterator_wrapper_class);
    iterator->std.handlers = &vorn_iterator_handlers;
}

void vorn_iterator_dtor(vorn_object_iterator* iterator)
{
    if (--iterator->std.header.refcount == 0) vorn_objects_store_del(&iterator->std);
}

vorn_object_iterator* vorn_iterator_start(qval* object, bool by_reference, vorn_class_entry* refusal)
{
    vorn_class_entry* ce = object->obj->ce;
    vorn_object_iterator* iterator = ce->get_iterator(ce, object, by_reference);
    if (iterator && !executor_globals.exception) {
        iterator->index = 0;
        if (iterator->funcs->rewind) iterator->funcs->rewind(iterator);
    } else if (!executor_globals.exception)
        vorn_throw_exception_ex(refusal, 0, "Object of type %s did not create an Iterator", ce->name->val);
    if (!executor_globals.exception) return iterator;
    if (iterator) vorn_iterator_dtor(iterator);
    return nullptr;
}

vorn_object_iterator* vorn_iterator_unwrap(qval* value)
{
    return value->type == QVAL_TYPE_OBJECT && value->obj->ce == &iterator_wrapper_class ? iterator_of(value->obj) : nullptr;
}

int vorn_create_internal_iterator_qval(qval* result, qval* object)
{
    // Of the class whose method is running: one derived from it may get here through its own getIterator().
    const vorn_execute_data* frame = executor_globals.current_execute_data;
    vorn_class_entry* ce = frame && frame->func && frame->func->common.scope ? frame->func->common.scope : object->obj->ce;
    vorn_object_iterator* iterator = ce->get_iterator(object->obj->ce, object, false);
    if (!iterator) return -1;
    qval_set_object(result, create_internal_iterator(vorn_ce_internal_iterator));
    iterator->index = 0;
    internal_iterator::from(result->obj)->iterator = iterator;
    return 0;
}

// --- The user iterator

vorn_object_iterator* vorn_user_it_get_iterator(vorn_class_entry* ce, qval* object, int by_ref)
{
    auto* iterator = native::make_iterator<vorn_user_iterator>(&user_iterator_funcs, object, by_ref);
    if (!iterator) return nullptr;
    iterator->ce = ce;
    return &iterator->it;
}

void vorn_user_it_invalidate_current(vorn_object_iterator* iterator) { qval_clear(&user_iterator_of(iterator)->value); }

void vorn_user_it_dtor(vorn_object_iterator* iterator)
{
    vorn_user_it_invalidate_current(iterator);
    if (vorn_iterator_calls* calls = user_iterator_of(iterator)->calls) _efree(calls);
    qval_release(&iterator->data);
}

int vorn_user_it_valid(vorn_object_iterator* iterator)
{
    qval more;
    call_for_element(iterator, &vorn_iterator_calls::valid, &vorn_class_iterator_funcs::valid, "valid", &more);
    const bool is_valid = qval_is_true(&more);
    qval_release(&more);
    return is_valid ? 0 : -1;
}

qval* vorn_user_it_get_current_data(vorn_object_iterator* iterator)
{
    qval* value = &user_iterator_of(iterator)->value;
    if (value->type == QVAL_TYPE_UNDEF)
        call_for_element(iterator, &vorn_iterator_calls::current, &vorn_class_iterator_funcs::current, "current", value);
    return value;
}

void vorn_user_it_get_current_key(vorn_object_iterator* iterator, qval* key)
{
    qval answer;
    call_for_element(iterator, &vorn_iterator_calls::key, &vorn_class_iterator_funcs::key, "key", &answer);
    if (answer.type == QVAL_TYPE_UNDEF) qval_set_null(&answer);
    qval_copy_deref(key, &answer);
    qval_release(&answer);
}

void vorn_user_it_move_forward(vorn_object_iterator* iterator)
{
    vorn_user_it_invalidate_current(iterator);
    qval unwanted;
    call_for_element(iterator, &vorn_iterator_calls::next, &vorn_class_iterator_funcs::next, "next", &unwanted);
    qval_release(&unwanted);
}

void vorn_user_it_rewind(vorn_object_iterator* iterator)
{
    vorn_user_it_invalidate_current(iterator);
    call_iterator_method(iterator, &vorn_class_iterator_funcs::rewind, "rewind", nullptr);
}

vorn_array* vorn_user_it_get_gc(vorn_object_iterator* iterator, qval** slots, int* count)
{
    vorn_get_gc_buffer* buffer = vorn_get_gc_buffer_create();
    vorn_get_gc_buffer_add(buffer, &iterator->data);
    vorn_get_gc_buffer_add(buffer, &user_iterator_of(iterator)->value);
    vorn_get_gc_buffer_use(buffer, slots, count);
    return nullptr;
}

void vorn_user_it_new_iterator(vorn_class_entry* ce, qval* object, qval* result)
{
    qval_set_undef(result);
    vorn_call_method(object->obj, ce, &ce->iterator_funcs->new_iterator, "getiterator", sizeof "getiterator" - 1, result, 0, nullptr, nullptr);
}

vorn_object_iterator* vorn_user_it_get_new_iterator(vorn_class_entry* ce, qval* object, int by_ref)
{
    qval answer;
    vorn_user_it_new_iterator(ce, object, &answer);
    vorn_class_entry* inner = answer.type == QVAL_TYPE_OBJECT ? answer.obj->ce : nullptr;
    vorn_object_iterator* iterator = nullptr;
    if (inner && inner->get_iterator && (inner->get_iterator != vorn_user_it_get_new_iterator || answer.obj != object->obj))
        iterator = inner->get_iterator(inner, &answer, by_ref);
    else if (!executor_globals.exception)
        vorn_throw_exception_ex(
            nullptr, 0, "Objects returned by %s::getIterator() must be traversable or implement interface Iterator", ce->name->val);
    qval_release(&answer);
    return iterator;
}

// --- Stored text

int vorn_user_serialize(qval* object, unsigned char** buffer, size_t* length, void*)
{
    vorn_class_entry* ce = object->obj->ce;
    qval text;
    qval_set_undef(&text);
    vorn_call_method(object->obj, ce, nullptr, "serialize", sizeof "serialize" - 1, &text, 0, nullptr, nullptr);
    int outcome = -1;
    if (text.type == QVAL_TYPE_STRING && !executor_globals.exception) {
        *buffer = reinterpret_cast<unsigned char*>(_estrndup(text.str->val, text.str->len));
        *length = text.str->len;
        outcome = 0;
    } else if (text.type != QVAL_TYPE_NULL && !executor_globals.exception) {
        vorn_throw_exception_ex(nullptr, 0, "%s::serialize() must return a string or NULL", ce->name->val);
    }
    qval_release(&text);
    return outcome;
}

int vorn_user_unserialize(qval* object, vorn_class_entry* ce, const unsigned char* buffer, size_t length, void*)
{
    if (object_init_ex(object, ce) != 0) return -1;
    qval text;
    qval_set_bytes(&text, reinterpret_cast<const char*>(buffer), length);
    vorn_call_method(object->obj, ce, nullptr, "unserialize", sizeof "unserialize" - 1, nullptr, 1, &text, nullptr);
    qval_release(&text);
    return executor_globals.exception ? -1 : 0;
}

int vorn_class_serialize_deny(qval* object, unsigned char**, size_t*, void*)
{
    vorn_throw_exception_ex(nullptr, 0, "Serialization of '%s' is not allowed", object->obj->ce->name->val);
    return -1;
}

int vorn_class_unserialize_deny(qval*, vorn_class_entry* ce, const unsigned char*, size_t, void*)
{
    vorn_throw_exception_ex(nullptr, 0, "Unserialization of '%s' is not allowed", ce->name->val);
    return -1;
}
