/* Life of objects: creation, handles, cloning, destruction, and the phases at the end of a request.

   Invariant: a destructor runs once at most (VORN_DESTRUCTOR_CALLED is set before it), and so does the free handler.
   Trap: vorn_objects_store_del runs script code, and the object may survive it. */
#pragma once

#include "Vorn/base/alloc.h"
#include "Vorn/base/executor_globals.h"
#include "Vorn/base/services.h"

/* Gives a bare object its count, class and handle. The caller sets the handlers and fills the declared slots. */
VORN_API void vorn_object_std_init(vorn_object* object, vorn_class_entry* ce);
/* A plain object whose declared slots are still to be filled; object_init_ex does both. */
VORN_API vorn_object* vorn_objects_new(vorn_class_entry* ce);
VORN_API void vorn_object_std_dtor(vorn_object* object);
VORN_API void vorn_objects_destroy_object(vorn_object* object);
VORN_API vorn_object* vorn_objects_clone_obj(vorn_object* old_object);
VORN_API void vorn_objects_clone_members(vorn_object* new_object, vorn_object* old_object);

VORN_API void vorn_objects_store_init(vorn_objects_store* store, uint32_t size);
VORN_API void vorn_objects_store_destroy(vorn_objects_store* store);
VORN_API void vorn_objects_store_put(vorn_object* object);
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

/* --- Creation and release without a call. With its first object a class learns the shape of their memory, if they are plain: from
   then on it has all its properties and evaluated defaults. */

static inline void vorn_class_learn_object_shape(vorn_class_entry* ce)
{
    const size_t size = sizeof(vorn_object) + vorn_object_properties_size(ce);
    const bool is_plain
        = (ce->ce_flags & (VORN_CLASS_CONSTANTS_UPDATED | VORN_CLASS_NOT_INSTANTIABLE)) == VORN_CLASS_CONSTANTS_UPDATED && !ce->create_object;
    ce->object_shape = is_plain && size <= VORN_MM_MAX_SMALL ? (uint32_t)vorn_mm_bin_size_of(size) << 8 | vorn_mm_bin_of(size) : 0;
}

/* A new object with its default values, or null when the class or the heap needs the long way (object_init_ex). */
static inline __attribute__((always_inline)) vorn_object* vorn_object_create_fast(vorn_class_entry* ce)
{
    const uint32_t shape = ce->object_shape;
    vorn_mm_heap* heap = vorn_mm_current_heap;
    vorn_objects_store* store = &executor_globals.objects_store;
    const bool reuse = store->free_list_head != -1 && VORN_LIKELY(!(executor_globals.flags & VORN_EXECUTOR_NO_HANDLE_REUSE));
    if (VORN_UNLIKELY(!shape) || VORN_UNLIKELY(heap->custom_mode) || (!reuse && VORN_UNLIKELY(store->top == store->size))) return 0;
    vorn_mm_free_slot** bin = &heap->bin_free[shape & 0xFF];
    vorn_mm_free_slot* block = *bin;
    if (VORN_UNLIKELY(!block)) return 0;
    *bin = block->next;
    const size_t in_use = heap->size + (shape >> 8);
    heap->size = in_use;
    if (in_use > heap->peak) heap->peak = in_use;

    vorn_object* object = (vorn_object*)block;
    object->header.refcount = 1;
    object->header.type_info = QVAL_TYPE_OBJECT;
    object->ce = ce;
    object->handlers = &std_object_handlers;
    object->properties = 0;
    if (reuse) {
        object->handle = (uint32_t)store->free_list_head;
        store->free_list_head = (int32_t)(uint32_t)((uintptr_t)store->object_buckets[object->handle] >> 1);
    } else {
        object->handle = store->top++;
    }
    store->object_buckets[object->handle] = object;

    const qval* value = ce->default_properties_table;
    qval* slot = object->properties_table;
    for (qval* end = slot + ce->default_properties_count; slot != end; slot++, value++) {
        *slot = *value;
        qval_hold(value);
    }
    if (ce->ce_flags & VORN_CLASS_USE_GUARDS) qval_set_undef(slot);
    return object;
}

/* Gives the memory of an object back that was made by the function above or by vorn_objects_new. */
static inline void vorn_object_free_plain(vorn_object* object, uint32_t shape)
{
    vorn_mm_heap* heap = vorn_mm_current_heap;
    if (VORN_UNLIKELY(heap->custom_mode)) {
        _efree(object);
        return;
    }
    heap->size -= shape >> 8;
    vorn_mm_free_slot* slot = (vorn_mm_free_slot*)object;
    slot->next = heap->bin_free[shape & 0xFF];
    heap->bin_free[shape & 0xFF] = slot;
}
