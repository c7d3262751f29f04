/* Loading modules from shared objects: "extension=" lines of the configuration, and dl(). */
#pragma once

#include "Vorn/api/module.h"
#include "main/services.h"

/* As qel_load_extension; the result becomes true or false. `type` is VORN_MODULE_PERSISTENT or VORN_MODULE_TEMPORARY. */
VORN_API void qel_dl(const char* filename, int type, qval* result, int start_now);
/* The handler of dl(), for programs that offer it. */
VORN_API void qif_dl(vorn_execute_data* frame, qval* return_value);
/* The module's row on the information page. */
VORN_API void dl_minfo(vorn_module_entry* module);

/* Called when the file of a module has been opened, and the libraries it needs with it; or null. */
extern void (*qel_libraries_added)(void);

/* Whether a shared library, by its full name, is in the process already. qel itself opens the large ones at their first use. */
VORN_API bool qel_library_is_loaded(const char* name);
