/* Variables that exist in every scope: "$_SERVER" and the like. */
#pragma once

#include "Vorn/base/value.h"

typedef bool (*vorn_auto_global_callback)(vorn_string* name);
typedef struct vorn_auto_global {
    vorn_string* name;
    vorn_auto_global_callback callback;
    uint8_t jit; /* the callback waits until compiled code names the variable */
    uint8_t armed;
} vorn_auto_global;
VORN_API int vorn_register_auto_global(vorn_string* name, bool jit, vorn_auto_global_callback callback);
VORN_API void vorn_activate_auto_globals(void);
VORN_API bool vorn_is_auto_global(vorn_string* name);
VORN_API bool vorn_is_auto_global_str(const char* name, size_t length);
