/* The built-in interfaces, and the bridges between them and the engine: iteration, stored text, calling a method by name. */
#pragma once

#include "Vorn/compiler/services.h"

VORN_API vorn_class_entry* vorn_ce_traversable;
VORN_API vorn_class_entry* vorn_ce_aggregate;
VORN_API vorn_class_entry* vorn_ce_iterator;
VORN_API vorn_class_entry* vorn_ce_serializable;
VORN_API vorn_class_entry* vorn_ce_arrayaccess;
VORN_API vorn_class_entry* vorn_ce_countable;
VORN_API vorn_class_entry* vorn_ce_stringable;
VORN_API vorn_class_entry* vorn_ce_internal_iterator;

VORN_API void vorn_register_interfaces(void);
VORN_API void vorn_register_iterator_wrapper(void);

/* Calls a method by its lower-case name. `result` may be null; `cache`, a place that keeps the function, too. The return value is
   `result`, or null when the call gave none. Runs script code. */
VORN_API qval* vorn_call_method(vorn_object* object, vorn_class_entry* ce, vorn_function** cache, const char* name, size_t name_length, qval* result,
    uint32_t argument_count, qval* argument1, qval* argument2);
/* The same for the method number `number` (from 0) of a built-in interface, which the object's class implements. */
VORN_API qval* vorn_call_interface_method(
    vorn_object* object, const vorn_class_entry* interface, uint32_t number, qval* result, uint32_t argument_count, qval* argument1, qval* argument2);

/* An iterator over an object of a script class. */
typedef struct vorn_user_iterator {
    vorn_object_iterator it;
    vorn_class_entry* ce;
    qval value; /* what current() gave; undefined until fetched */
    struct vorn_iterator_calls* calls; /* the methods that are called for each element, as soon as one has been */
} vorn_user_iterator;

VORN_API void vorn_user_it_dtor(vorn_object_iterator* iterator);
VORN_API int vorn_user_it_valid(vorn_object_iterator* iterator);
VORN_API qval* vorn_user_it_get_current_data(vorn_object_iterator* iterator);
VORN_API void vorn_user_it_get_current_key(vorn_object_iterator* iterator, qval* key);
VORN_API void vorn_user_it_move_forward(vorn_object_iterator* iterator);
VORN_API void vorn_user_it_rewind(vorn_object_iterator* iterator);
VORN_API void vorn_user_it_invalidate_current(vorn_object_iterator* iterator);
VORN_API vorn_array* vorn_user_it_get_gc(vorn_object_iterator* iterator, qval** slots, int* count);

VORN_API vorn_object_iterator* vorn_user_it_get_iterator(vorn_class_entry* ce, qval* object, int by_ref);
VORN_API void vorn_user_it_new_iterator(vorn_class_entry* ce, qval* object, qval* result);
VORN_API vorn_object_iterator* vorn_user_it_get_new_iterator(vorn_class_entry* ce, qval* object, int by_ref);

VORN_API int vorn_user_serialize(qval* object, unsigned char** buffer, size_t* length, void* data);
VORN_API int vorn_user_unserialize(qval* object, vorn_class_entry* ce, const unsigned char* buffer, size_t length, void* data);

/* What tells an iterator from other objects. */
extern vorn_object_handlers vorn_iterator_handlers;
VORN_API void vorn_iterator_init(vorn_object_iterator* iterator);
VORN_API void vorn_iterator_dtor(vorn_object_iterator* iterator);
/* The iterator of an object whose class has one, at its start; null after an error. A `refusal` is thrown when the class gives none. */
vorn_object_iterator* vorn_iterator_start(qval* object, bool by_reference, vorn_class_entry* refusal);
/* The iterator that a value wraps, or null. */
VORN_API vorn_object_iterator* vorn_iterator_unwrap(qval* value);
/* For getIterator() of built-in classes: an InternalIterator object over `object`. 0, or -1 when the class gives no iterator. */
VORN_API int vorn_create_internal_iterator_qval(qval* result, qval* object);
