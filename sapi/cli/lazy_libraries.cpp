/* Opens the libraries that few scripts need at their first use: loading all of them takes longer than everything else at start-up.

   tools/lazy_library writes the other half, a jump for each function. */
#include <dlfcn.h>
#include <stdint.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include "ext/libxml/libxml.h"
#include "ext/sodium/functions.h"

/// The layout is known to tools/lazy_library.
struct lazy_library {
    const char* name;
    const char* const* function_names;
    void** slots;
    void* handle;
};

/// What a library wants before anybody else calls it.
static void prepare(const char* name)
{
    if (strncmp(name, VORN_LITERAL("libxml2.")) == 0) qel_libxml_initialize();
    if (strncmp(name, VORN_LITERAL("libsodium.")) == 0) qel_sodium_prepare_library();
}

extern "C" void* qel_bind_library_function(lazy_library* library, uint64_t number)
{
    if (!library->handle && (library->handle = dlopen(library->name, RTLD_LAZY | RTLD_LOCAL))) prepare(library->name);
    void* function = library->handle ? dlsym(library->handle, library->function_names[number]) : nullptr;
    if (!function) {
        fprintf(stderr, "QEL:  %s\n", dlerror());
        _Exit(254);
    }
    return library->slots[number] = function;
}
