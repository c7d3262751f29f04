/* The modules compiled into a program, in the order of registration. Each program adds the one that only it has, or null. */
#pragma once

#include "main/lifecycle.h"

#define VORN_COMPILED_MODULES_BEFORE(X) X(date) X(libxml) X(openssl) X(pcre) X(zlib) X(filter) X(hash) X(json)
#define VORN_COMPILED_MODULES_AFTER(X) X(reflection) X(session) X(sodium) X(vix) X(standard)

#define VORN_DECLARE_MODULE(name) extern vorn_module_entry name##_module_entry;
VORN_COMPILED_MODULES_BEFORE(VORN_DECLARE_MODULE)
VORN_COMPILED_MODULES_AFTER(VORN_DECLARE_MODULE)
#undef VORN_DECLARE_MODULE

inline int register_compiled_modules(vorn_module_entry* own)
{
#define VORN_MODULE_ADDRESS(name) &name##_module_entry,
    vorn_module_entry* const modules[] = { VORN_COMPILED_MODULES_BEFORE(VORN_MODULE_ADDRESS) own, VORN_COMPILED_MODULES_AFTER(VORN_MODULE_ADDRESS) };
#undef VORN_MODULE_ADDRESS
    for (vorn_module_entry* module : modules)
        if (module && qel_register_extensions(&module, 1) != 0) return -1;
    return 0;
}
