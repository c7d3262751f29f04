/* Code made at run time, made known to debuggers. */
#pragma once

#include "Vorn/base/export.h"

VORN_API int vorn_gdb_register_code(const void* object, size_t size);
VORN_API void vorn_gdb_unregister_all(void);
VORN_API bool vorn_gdb_present(void);
