/* Opens the libraries that few scripts need at their first use: loading all of them takes longer than everything else at start-up.

   tools/lazy_library writes the other half, a jump for each function. */
#include <dlfcn.h>
#include <stdint.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include "Vorn/base/errors.h"
#include "ext/libxml/libxml.h"
#include "ext/sodium/functions.h"
#include "sapi/cli/cli.h"

/// The layout is known to tools/lazy_library.
struct lazy_library {
    const char* name;
    const char* const* function_names;
    void** slots;
    void* handle;
};

/// All of them: the linker puts them side by side.
extern "C" lazy_library __start_lazy_libraries[], __stop_lazy_libraries[];

namespace {

/// Given up while a library is being opened: a script may have taken all other descriptors.
int reserve = -1;
void take_reserve() { reserve = eventfd(0, EFD_CLOEXEC); }

/// What a library wants before anybody else calls it.
void prepare(const char* name)
{
    if (strncmp(name, VORN_LITERAL("libxml2.")) == 0) qel_libxml_initialize();
    if (strncmp(name, VORN_LITERAL("libsodium.")) == 0) qel_sodium_prepare_library();
}

bool open_library(lazy_library* library)
{
    if (library->handle) return true;
    if (reserve >= 0) close(reserve);
    library->handle = dlopen(library->name, RTLD_LAZY | RTLD_LOCAL);
    if (library->handle) prepare(library->name);
    take_reserve();
    return library->handle;
}
} // namespace

void lazy_libraries_start() { take_reserve(); }

void lazy_libraries_open()
{
    for (lazy_library* library = __start_lazy_libraries; library < __stop_lazy_libraries; library++) open_library(library);
}

extern "C" void* qel_bind_library_function(lazy_library* library, uint64_t number)
{
    void* function = open_library(library) ? dlsym(library->handle, library->function_names[number]) : nullptr;
    if (!function) {
        vorn_error(E_ERROR, "%s", dlerror());
        _Exit(254); // there is no request that could end
    }
    return library->slots[number] = function;
}
