/* The record of VixObjectStorage, which MultipleIterator is built on, too. */
#pragma once

#include "ext/vix/objects.h"

namespace vix {

struct stored_object {
    qval object, info;
};

struct object_storage : native_state<object_storage> {
    vorn_array table; // of stored_object*; its internal pointer is the position
    int64_t index; // key()
    int64_t flags; // MultipleIterator only
    vorn_function* get_hash; // of a class that overrides it
    bool overrides_elements;
    vorn_object std;
};

vorn_object* create_object_storage(vorn_class_entry* ce);
/// Gives an object its data, in place of what it had. `info` may be null. Runs script code.
void attach(object_storage* self, vorn_object* object, qval* info);
void detach(object_storage* self, vorn_object* object);
bool contains(object_storage* self, vorn_object* object);
vorn_array* debug_object_storage(object_storage* self);
/// The stored form: an array of all objects with their data, and of the properties.
vorn_array* store(object_storage* self);
/// Adds what was stored. The objects must be of the class `kind` unless that is null. Runs script code.
void restore(object_storage* self, vorn_array* data, const vorn_class_entry* kind);

/// A copy of an element's values, held while this lives.
struct held_element {
    qval object, info;
    explicit held_element(const vorn_element& bucket)
    {
        const auto* element = static_cast<const stored_object*>(bucket.val.ptr);
        qval_copy(&object, &element->object);
        qval_copy(&info, &element->info);
    }
    held_element(const held_element&) = delete;
    ~held_element()
    {
        qval_release(&object);
        qval_release(&info);
    }
};

} // namespace vix
