/* Loading modules from shared objects.

   The file is looked for by name in "extension_dir", with and without its suffix. A module built for another engine is refused before
   any of its code but get_module() has run. */
#include "ext/standard/core/load_module.h"

#include <dlfcn.h>
#include <link.h>
#include <string.h>

#include "Vorn/api/function.h"
#include "Vorn/api/ini.h"
#include "Vorn/api/modules.h"
#include "Vorn/api/print.h"
#include "Vorn/api/signals.h"
#include "main/errors.h"
#include "main/globals.h"
#include "main/path_text.h"

void (*qel_libraries_added)();

void* qel_load_shlib(const char* path, char** error)
{
#ifdef QEL_CHECKED // the sanitizers' own functions would be hidden from the object
    constexpr int flags = RTLD_LAZY | RTLD_GLOBAL;
#else
    constexpr int flags = RTLD_LAZY | RTLD_GLOBAL | RTLD_DEEPBIND;
#endif
    void* object = dlopen(path, flags);
    vorn_signal_expect_other_handlers();
    *error = object ? nullptr : _estrdup(dlerror());
    return object;
}

namespace {

/// Opens the module's file. Null after a warning, or without one when there is no folder to look in.
void* open_module(const char* name, int type, int error_level)
{
    const char* folder = type == VORN_MODULE_PERSISTENT ? vorn_ini_string(VORN_LITERAL("extension_dir"), 0) : core_globals.extension_dir;
    const bool is_path = strchr(name, '/');
    if (is_path && type == VORN_MODULE_TEMPORARY) {
        qel_error_docref(nullptr, E_WARNING, "Temporary module name should contain only filename");
        return nullptr;
    }
    if (!is_path && (!folder || !*folder)) return nullptr;
    if (!folder) folder = "";
    char *first, *second, *first_error, *second_error = nullptr;
    if (is_path)
        first = _estrdup(name);
    else
        vorn_spprintf(&first, 0, "%s%s%s", folder, slash_after(folder), name);
    vorn_spprintf(&second, 0, "%s%s%s.so", folder, slash_after(folder), name);
    void* object = qel_load_shlib(first, &first_error);
    if (!object) object = qel_load_shlib(second, &second_error);
    if (!object)
        qel_error_docref(
            nullptr, error_level, "Unable to load dynamic library '%s' (tried: %s (%s), %s (%s))", name, first, first_error, second, second_error);
    for (char* text : { first, second, first_error, second_error })
        if (text) _efree(text);
    return object;
}

void* find_symbol(void* object, const char* name)
{
    void* symbol = dlsym(object, name);
    if (symbol) return symbol;
    char with_underscore[32] = "_";
    return dlsym(object, strncat(with_underscore, name, sizeof with_underscore - 2));
}

/// The module's record, or null after a warning.
vorn_module_entry* get_module(void* object, const char* name, int error_level)
{
    auto get = reinterpret_cast<vorn_module_entry* (*)()>(find_symbol(object, "get_module"));
    vorn_module_entry* module = get ? get() : nullptr;
    if (!module || !module->name) {
        if (!get && find_symbol(object, "vorn_extension_entry"))
            qel_error_docref(
                nullptr, error_level, "Invalid library (appears to be a Vorn Extension, try loading using vorn_extension=%s from qel.ini)", name);
        else
            qel_error_docref(nullptr, error_level, "Invalid library (maybe not a QEL library) '%s'", name);
        return nullptr;
    }
    if (module->vorn_api != VORN_MODULE_API_NO) {
        qel_error_docref(nullptr, error_level,
            "%s: Unable to initialize module\nModule compiled with module API=%d\nQEL    compiled with module API=%d\nThese options need to match\n",
            module->name, int(module->vorn_api), VORN_MODULE_API_NO);
        return nullptr;
    }
    const char* build_id = module->build_id ? module->build_id : "(none)";
    if (strcmp(build_id, VORN_MODULE_BUILD_ID)) {
        qel_error_docref(nullptr, error_level,
            "%s: Unable to initialize module\nModule compiled with build ID=%s\nQEL    compiled with build ID=%s\nThese options need to match\n",
            module->name, build_id, VORN_MODULE_BUILD_ID);
        return nullptr;
    }
    return module;
}

} // namespace

int qel_load_extension(const char* filename, int type, int start_now)
{
    const int error_level = type == VORN_MODULE_PERSISTENT ? E_CORE_WARNING : E_WARNING;
    void* object = open_module(filename, type, error_level);
    if (!object) return -1;
    if (qel_libraries_added) qel_libraries_added();
    vorn_module_entry* module = get_module(object, filename, error_level);
    if (module) {
        module->type = uint8_t(type);
        module->module_number = vorn_next_free_module();
        module->handle = nullptr; // a refused module must not close the object that its name lies in
        module = vorn_register_module_ex(module);
    }
    if (!module) {
        dlclose(object);
        return -1;
    }
    module->handle = object;
    if (type != VORN_MODULE_TEMPORARY && !start_now) return 0;
    if (vorn_startup_module_ex(module) == 0) {
        if (!module->request_startup_func || module->request_startup_func(type, module->module_number) == 0) return 0;
        qel_error_docref(nullptr, error_level, "Unable to initialize module '%s'", module->name);
    }
    vorn_remove_module(module); // closes the object, too
    return -1;
}

void qel_dl(const char* filename, int type, qval* result, int start_now)
{
    qval_set_bool(result, qel_load_extension(filename, type, start_now) == 0);
}

namespace {

void load_temporary(vorn_string* filename, qval* return_value)
{
    qval_set_bool(return_value, false);
    if (!core_globals.enable_dl)
        qel_error_docref(nullptr, E_WARNING, "Dynamically loaded extensions aren't enabled");
    else if (filename->len >= 4096)
        qel_error_docref(nullptr, E_WARNING, "Filename exceeds the maximum allowed length of %d characters", 4096);
    else {
        qel_dl(filename->val, VORN_MODULE_TEMPORARY, return_value, false);
        if (return_value->type == QVAL_TYPE_TRUE) executor_globals.full_tables_cleanup = true;
    }
}

constexpr vorn_function_entry dl_row = fn<"dl(string $extension_filename): bool", load_temporary>;

} // namespace

void qif_dl(vorn_execute_data* frame, qval* return_value) { dl_row.handler(frame, return_value); }
void dl_minfo(vorn_module_entry*) { qel_info_print_table_row(2, "Dynamic Library Support", "enabled"); }

bool qel_library_is_loaded(const char* name)
{
    // dlopen() knows as well, but searches the file system first.
    const auto has_name = [](dl_phdr_info* library, size_t, void* name) {
        const char* slash = strrchr(library->dlpi_name, '/');
        return int{ strcmp(slash ? slash + 1 : library->dlpi_name, static_cast<const char*>(name)) == 0 };
    };
    return dl_iterate_phdr(has_name, const_cast<char*>(name)) != 0;
}
