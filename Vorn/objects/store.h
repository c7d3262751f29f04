/* Life of objects: creation, handles, cloning, destruction, and the phases at the end of a request.

   Invariant: a destructor runs once at most (VORN_DESTRUCTOR_CALLED is set before it), and so does the free handler.
   Trap: vorn_objects_store_del runs script code, and the object may survive it. */
#pragma once

#include "Vorn/objects/object.h"

/* Gives a bare object its count, class and handle. The caller sets the handlers and fills the declared slots. */
VORN_API void vorn_object_std_init(vorn_object* object, vorn_class_entry* ce);
/* A plain object whose declared slots are still to be filled; object_init_ex does both. */
VORN_API vorn_object* vorn_objects_new(vorn_class_entry* ce);
VORN_API void vorn_object_std_dtor(vorn_object* object);
VORN_API void vorn_objects_destroy_object(vorn_object* object);
VORN_API vorn_object* vorn_objects_clone_obj(vorn_object* old_object);
VORN_API void vorn_objects_clone_members(vorn_object* new_object, vorn_object* old_object);
/* Copies the class's default values into the slots behind the object's head. */
VORN_API void object_properties_init(vorn_object* object, vorn_class_entry* ce);

VORN_API void vorn_objects_store_init(vorn_objects_store* store, uint32_t size);
VORN_API void vorn_objects_store_destroy(vorn_objects_store* store);
VORN_API void vorn_objects_store_put(vorn_object* object);
/* The way of every object whose count reached zero. Runs destructors. */
VORN_API void vorn_objects_store_del(vorn_object* object);
VORN_API void vorn_objects_store_call_destructors(vorn_objects_store* store);
VORN_API void vorn_objects_store_mark_destructed(vorn_objects_store* store);
VORN_API void vorn_objects_store_free_object_storage(vorn_objects_store* store, bool fast_shutdown);

/* Registers the engine's own classes, once at start-up. */
VORN_API void vorn_register_default_classes(void);

/* Bytes that an object of the class needs beyond sizeof(vorn_object), whose one slot is counted already: allocate
   sizeof(native record) + this when the object's head is the record's last member. */
static inline size_t vorn_object_properties_size(const vorn_class_entry* ce)
{
    return sizeof(qval) * (ce->default_properties_count - (ce->ce_flags & VORN_CLASS_USE_GUARDS ? 0 : 1));
}

static inline bool vorn_object_is_free_handle(const vorn_object* bucket) { return ((uintptr_t)bucket & 1) != 0; }
static inline void vorn_object_hold(vorn_object* object) { object->header.refcount++; }
/* Drops one reference; offers a survivor to the cycle collector. Can run script code. */
static inline void vorn_object_release(vorn_object* object)
{
    if (--object->header.refcount == 0)
        vorn_objects_store_del(object);
    else
        vorn_check_possible_root(&object->header);
}
