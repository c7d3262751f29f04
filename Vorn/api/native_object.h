/* C++ only. What built-in classes with native state are written with: the state in front of an object's head, native iterators, and warnings that
   become exceptions. */
#pragma once

#include <new>

#include "Vorn/api/builders.h"
#include "Vorn/api/properties.h"
#include "Vorn/base/errors.h"
#include "Vorn/objects/exceptions.h"
#include "Vorn/objects/interfaces.h"
#include "Vorn/objects/store.h"

namespace native {

/// The native state of a class's objects. The deriving record ends with the object's head: vorn_object std.
template <typename Record> struct native_state {
    static Record* from(vorn_object* object) { return reinterpret_cast<Record*>(reinterpret_cast<char*>(object) - offsetof(Record, std)); }

    /// A new object: zeroed state, default properties.
    static Record* create(vorn_class_entry* ce, const vorn_object_handlers* handlers)
    {
        auto* record = static_cast<Record*>(_ecalloc(1, sizeof(Record) + vorn_object_properties_size(ce)));
        vorn_object_std_init(&record->std, ce);
        object_properties_init(&record->std, ce);
        record->std.handlers = handlers;
        return record;
    }

    /// The standard operations, to be changed where the class has its own.
    static vorn_object_handlers standard_handlers()
    {
        vorn_object_handlers handlers = std_object_handlers;
        handlers.offset = offsetof(Record, std);
        return handlers;
    }
};

inline qval as_value(vorn_object* object)
{
    qval value;
    qval_set_object(&value, object);
    return value;
}

/// Warnings are thrown as exceptions of a class while this lives.
class throwing_warnings {
public:
    explicit throwing_warnings(vorn_class_entry* exception_class) { vorn_replace_error_handling(VORN_ERRORS_THROW, exception_class, &saved); }
    ~throwing_warnings() { vorn_restore_error_handling(&saved); }
    throwing_warnings(const throwing_warnings&) = delete;

private:
    vorn_error_handling saved;
};

/// An iterator over an object, which it holds. Its record begins with the engine's: vorn_object_iterator it. Null after throwing.
template <typename Iterator> Iterator* make_iterator(const vorn_object_iterator_funcs* functions, qval* object, int by_reference)
{
    if (by_reference) {
        vorn_throw_error(nullptr, "An iterator cannot be used with foreach by reference");
        return nullptr;
    }
    auto* iterator = new (_emalloc(sizeof(Iterator))) Iterator(); // not {}: the rest of a union could keep old bytes
    vorn_iterator_init(&iterator->it);
    iterator->it.funcs = functions;
    qval_copy(&iterator->it.data, object);
    return iterator;
}

inline void release_iterated(vorn_object_iterator* iterator) { qval_release(&iterator->data); }

inline vorn_array* iterated_object(vorn_object_iterator* iterator, qval** slots, int* count)
{
    *slots = &iterator->data;
    *count = 1;
    return nullptr;
}

} // namespace native
