/* The registry of modules: who is there, in which order they start, and the hooks that each request runs. */
#pragma once

#include "Vorn/api/module.h"

VORN_API vorn_array module_registry; /* lower-case name -> the registry's copy of the vorn_module_entry */

/* The registry's copy, or null after a warning. */
VORN_API vorn_module_entry* vorn_register_module_ex(vorn_module_entry* module);
VORN_API vorn_module_entry* vorn_register_internal_module(vorn_module_entry* module);
VORN_API int vorn_next_free_module(void);
VORN_API int vorn_startup_module_ex(vorn_module_entry* module);
VORN_API int vorn_startup_module(vorn_module_entry* module);
/* Takes a module that did not start out of all registries and closes its shared object. */
VORN_API void vorn_remove_module(const vorn_module_entry* module);
VORN_API void vorn_startup_modules(void);
VORN_API void vorn_collect_module_handlers(void);
VORN_API void vorn_destroy_modules(void);
VORN_API void vorn_module_destructor(vorn_module_entry* module);
/* 0 when the module of this lower-case name has started, else -1. */
VORN_API int vorn_get_module_started(const char* name);
/* The module's version text; null when there is none. */
VORN_API const char* vorn_get_module_version(const char* name);

/* Each hook has a guard of its own: a fatal error in one module does not keep the others from cleaning up. */
VORN_API void vorn_activate_modules(void);
VORN_API void vorn_deactivate_modules(void);
VORN_API void vorn_post_deactivate_modules(void);
VORN_API void vorn_cleanup_internal_classes(void);

VORN_API void vorn_startup_module_registry(void);
/* "Core". */
VORN_API int vorn_register_core_module(void);
