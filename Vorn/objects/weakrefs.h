/* Weak references and weak maps, and the registry that tells them when an object goes.

   An object in the registry carries VORN_WEAKLY_REFERENCED; whoever frees such an object calls vorn_weakrefs_notify first. */
#pragma once

#include "Vorn/base/object.h"

VORN_API vorn_class_entry* vorn_ce_weakref;
VORN_API void vorn_register_weakref_ce(void);

VORN_API void vorn_weakrefs_init(void);
VORN_API void vorn_weakrefs_shutdown(void);
/* Nobody can get at the object from here on. Releases the values that weak maps kept for it: runs script code. */
VORN_API void vorn_weakrefs_notify(vorn_object* object);
/* The same, except that the values go into `values`. Runs no script code. */
void vorn_weakrefs_detach(vorn_object* object, vorn_array* values);
/* The map's table keys entries by the object's address. The value is taken over; null when there is an entry already. */
VORN_API qval* vorn_weakrefs_hash_add(vorn_array* table, vorn_object* key, qval* value);
VORN_API int vorn_weakrefs_hash_del(vorn_array* table, vorn_object* key);
