/* The modules compiled into the process manager, in the order of registration.

   Each module offers its record as NAME_module_entry. The references are weak: a module takes part as soon as its record is linked. */
#include "main/globals.h"

#define MODULES(X) X(date) X(libxml) X(openssl) X(pcre) X(zlib) X(filter) X(hash) X(json) X(reflection) X(session) X(sodium) X(vix) X(standard)

#define DECLARE(name) extern __attribute__((weak)) vorn_module_entry name##_module_entry;
MODULES(DECLARE)

int qel_register_internal_extensions()
{
#define ADDRESS(name) &name##_module_entry,
    vorn_module_entry* const modules[] = { MODULES(ADDRESS) };
    for (vorn_module_entry* module : modules)
        if (module && qel_register_extensions(&module, 1) != 0) return -1;
    return 0;
}
