/* The id of this build with its hooks, for caches of compiled code. */
#pragma once

#include "Vorn/base/export.h"

VORN_API char vorn_system_id[32];
VORN_API void vorn_startup_system_id(void);
VORN_API int vorn_add_system_entropy(const char* module_name, const char* hook_name, const void* data, size_t size);
VORN_API void vorn_finalize_system_id(void);
