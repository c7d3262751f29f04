/* The engine extensions: shared objects that hook into compiling and executing, and the numbers they reserve in op arrays. */
#include "Vorn/compiler/extensions.h"

#include <dlfcn.h>
#include <stdio.h>
#include <stdlib.h>

#include "Vorn/api/print.h"
#include "Vorn/api/signals.h"
#include "Vorn/api/system_id.h"

vorn_llist vorn_extensions;
uint32_t vorn_extension_flags;
int32_t vorn_op_array_extension_handles;

namespace {

#ifdef QEL_CHECKED // sanitizers replace the allocator for all objects, or for none
constexpr int load_flags = RTLD_LAZY | RTLD_GLOBAL;
#else
constexpr int load_flags = RTLD_LAZY | RTLD_GLOBAL | RTLD_DEEPBIND;
#endif
constexpr int most_resource_handles = 6;
int resource_handles;

template <typename Visit> void for_each_extension(Visit visit)
{
    for (vorn_llist_element* element = vorn_extensions.head; element; element = element->next)
        visit(reinterpret_cast<vorn_extension*>(element->data));
}

void close_extension(void* element)
{
    void* handle = static_cast<vorn_extension*>(element)->handle;
    if (handle && !getenv("VORN_DONT_UNLOAD_MODULES")) dlclose(handle);
}

template <typename Symbol> Symbol* find(void* handle, const char* name)
{
    void* symbol = dlsym(handle, name + 1);
    return static_cast<Symbol*>(symbol ? symbol : dlsym(handle, name));
}

/// Says what is wrong, on standard error. Start-up has no better place yet.
bool fits(const vorn_extension_version_info* version, const vorn_extension* extension)
{
    const char* name = extension->name;
    const int wanted = version->vorn_extension_api_no;
    if (wanted != VORN_EXTENSION_API_NO && (!extension->api_no_check || extension->api_no_check(VORN_EXTENSION_API_NO) != 0)) {
        if (wanted > VORN_EXTENSION_API_NO)
            fprintf(stderr, "%s requires Vorn Engine API version %d.\nThe Vorn Engine API version %d which is installed, is outdated.\n\n", name,
                wanted, VORN_EXTENSION_API_NO);
        else
            fprintf(stderr,
                "%s requires Vorn Engine API version %d.\nThe Vorn Engine API version %d which is installed, is newer.\n"
                "Contact %s at %s for a later version of %s.\n\n",
                name, wanted, VORN_EXTENSION_API_NO, extension->author, extension->URL, name);
        return false;
    }
    const char* build_id = version->build_id ? version->build_id : "(none)";
    if (strcmp(build_id, VORN_EXTENSION_BUILD_ID) != 0 && (!extension->build_id_check || extension->build_id_check(VORN_EXTENSION_BUILD_ID) != 0)) {
        fprintf(
            stderr, "Cannot load %s - it was built with configuration %s, whereas running engine is %s\n", name, build_id, VORN_EXTENSION_BUILD_ID);
        return false;
    }
    if (vorn_get_extension(name)) {
        fprintf(stderr, "Cannot load %s - it was already loaded\n", name);
        return false;
    }
    return true;
}

} // namespace

int vorn_load_extension(const char* path)
{
    void* handle = dlopen(path, load_flags);
    vorn_signal_expect_other_handlers();
    if (handle) return vorn_load_extension_handle(handle, path);
    fprintf(stderr, "Failed loading %s:  %s\n", path, dlerror());
    return -1;
}

int vorn_load_extension_handle(void* handle, const char* path)
{
    auto* version = find<vorn_extension_version_info>(handle, "_extension_version_info");
    auto* extension = find<vorn_extension>(handle, "_vorn_extension_entry");
    const bool is_extension = version && extension && extension->name;
    if (!is_extension) fprintf(stderr, "%s doesn't appear to be a valid Vorn extension\n", path);
    if (!is_extension || !fits(version, extension)) {
        dlclose(handle);
        return -1;
    }
    vorn_register_extension(extension, handle);
    return 0;
}

void vorn_register_extension(vorn_extension* extension, void* handle)
{
    vorn_extension copy = *extension;
    copy.handle = handle;
    vorn_extension_dispatch_message(VORN_EXTENSION_MESSAGE_NEW_EXTENSION, &copy);
    vorn_llist_add_element(&vorn_extensions, &copy);
    if (copy.op_array_ctor) vorn_extension_flags |= VORN_EXTENSION_HAS_OP_ARRAY_CTOR;
    if (copy.op_array_dtor) vorn_extension_flags |= VORN_EXTENSION_HAS_OP_ARRAY_DTOR;
    if (copy.op_array_handler) vorn_extension_flags |= VORN_EXTENSION_HAS_OP_ARRAY_HANDLER;
    if (copy.op_array_persist_calc) vorn_extension_flags |= VORN_EXTENSION_HAS_PERSIST_CALC;
    if (copy.op_array_persist) vorn_extension_flags |= VORN_EXTENSION_HAS_PERSIST;
}

vorn_extension* vorn_get_extension(const char* name)
{
    vorn_extension* found = nullptr;
    for_each_extension([&](vorn_extension* extension) {
        if (!found && strcmp(extension->name, name) == 0) found = extension;
    });
    return found;
}

void vorn_extension_dispatch_message(int message, void* argument)
{
    for_each_extension([=](vorn_extension* extension) {
        if (extension->message_handler) extension->message_handler(message, argument);
    });
}

void vorn_startup_extensions_mechanism()
{
    vorn_llist_init(&vorn_extensions, sizeof(vorn_extension), close_extension, true);
    vorn_op_array_extension_handles = 0;
    resource_handles = 0;
}

void vorn_startup_extensions()
{
    vorn_llist_apply_with_del(&vorn_extensions, [](void* element) -> int {
        auto* extension = static_cast<vorn_extension*>(element);
        if (!extension->startup) return 0;
        if (extension->startup(extension) != 0) return 1;
        vorn_append_version_info(extension);
        return 0;
    });
}

void vorn_shutdown_extensions()
{
    for_each_extension([](vorn_extension* extension) {
        if (extension->shutdown) extension->shutdown(extension);
    });
    vorn_llist_destroy(&vorn_extensions);
}

int vorn_get_resource_handle(const char* module_name)
{
    if (resource_handles >= most_resource_handles) return -1;
    vorn_add_system_entropy(module_name, "vorn_get_resource_handle", &resource_handles, sizeof resource_handles);
    return resource_handles++;
}

int vorn_get_op_array_extension_handle(const char* module_name) { return vorn_get_op_array_extension_handles(module_name, 1); }

int vorn_get_op_array_extension_handles(const char* module_name, int count)
{
    const int first = vorn_op_array_extension_handles;
    vorn_op_array_extension_handles += count;
    vorn_add_system_entropy(
        module_name, "vorn_get_op_array_extension_handle", &vorn_op_array_extension_handles, sizeof vorn_op_array_extension_handles);
    return first;
}

size_t vorn_extensions_op_array_persist_calc(vorn_op_array* op_array)
{
    size_t size = 0;
    if (vorn_extension_flags & VORN_EXTENSION_HAS_PERSIST_CALC)
        for_each_extension([&](vorn_extension* extension) {
            if (extension->op_array_persist_calc) size += extension->op_array_persist_calc(op_array);
        });
    return size;
}

size_t vorn_extensions_op_array_persist(vorn_op_array* op_array, void* memory)
{
    size_t size = 0;
    if (vorn_extension_flags & VORN_EXTENSION_HAS_PERSIST)
        for_each_extension([&](vorn_extension* extension) {
            if (extension->op_array_persist) size += extension->op_array_persist(op_array, static_cast<char*>(memory) + size);
        });
    return size;
}
