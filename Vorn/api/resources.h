/* Native objects in the hands of scripts: resource types with their destructors, and the lists of live resources.

   Whatever a module opens belongs into a resource (or the module's globals) before anything that can raise an error, because a
   fatal error jumps over destructors. A closed resource stays as a record of type -1 while scripts hold it. */
#pragma once

#include "Vorn/api/module.h"
#include "Vorn/base/services.h"

typedef struct vorn_rsrc_list_dtors_entry {
    vorn_rsrc_dtor list_dtor_ex;
    vorn_rsrc_dtor plist_dtor_ex;
    const char* type_name;
    int32_t module_number;
    int32_t resource_id;
} vorn_rsrc_list_dtors_entry;
VORN_ASSERT_LAYOUT(sizeof(vorn_rsrc_list_dtors_entry) == 32);

/* The new type's number. Destructors may be null; the second is for persistent resources. */
VORN_API int vorn_register_list_destructors_ex(vorn_rsrc_dtor dtor, vorn_rsrc_dtor persistent_dtor, const char* type_name, int module_number);
VORN_API int vorn_fetch_list_dtor_id(const char* type_name);
VORN_API const char* vorn_rsrc_list_get_rsrc_type(const vorn_resource* resource);

/* A new resource; the caller owns the reference. */
VORN_API vorn_resource* vorn_register_resource(void* native, int type);
VORN_API qval* vorn_list_insert(void* native, int type);
VORN_API vorn_resource* vorn_register_persistent_resource(const char* key, size_t length, void* native, int type);
VORN_API vorn_resource* vorn_register_persistent_resource_ex(vorn_string* key, void* native, int type);

VORN_API int vorn_list_delete(vorn_resource* resource);
/* Runs the destructor now; the record stays while it is held. */
VORN_API void vorn_list_close(vorn_resource* resource);

/* The native object, or null. With a type name, a wrong resource throws TypeError. */
VORN_API void* vorn_fetch_resource(vorn_resource* resource, const char* type_name, int type);
VORN_API void* vorn_fetch_resource2(vorn_resource* resource, const char* type_name, int type1, int type2);
VORN_API void* vorn_fetch_resource_ex(qval* value, const char* type_name, int type);
VORN_API void* vorn_fetch_resource2_ex(qval* value, const char* type_name, int type1, int type2);

VORN_API void vorn_init_rsrc_list(void);
VORN_API void vorn_init_rsrc_plist(void);
VORN_API void vorn_close_rsrc_list(vorn_array* list);
VORN_API void vorn_destroy_rsrc_list(vorn_array* list);
VORN_API void vorn_init_rsrc_list_dtors(void);
VORN_API void vorn_destroy_rsrc_list_dtors(void);
VORN_API void vorn_clean_module_rsrc_dtors(int module_number);
