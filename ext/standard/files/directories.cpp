/* Folders: handles to read them name by name, whole lists, patterns, and the working directory.

   The handle opened last is what functions without an argument mean. It is counted once more for that, so it stays open although the
   script has dropped it. */
#include <errno.h>
#include <glob.h>
#include <string.h>
#include <unistd.h>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/builders.h"
#include "Vorn/api/class_builder.h"
#include "Vorn/base/owned.h"
#include "ext/standard/basic_globals.h"
#include "ext/standard/files/files.h"
#include "main/basedir.h"
#include "main/errors.h"
#include "main/globals.h"
#include "main/paths.h"

namespace {

constexpr int all_glob_flags = GLOB_BRACE | GLOB_MARK | GLOB_NOSORT | GLOB_NOCHECK | GLOB_NOESCAPE | GLOB_ERR | GLOB_ONLYDIR;
enum { sort_ascending = 0, sort_descending = 1, sort_none = 2 };

vorn_resource* opened_last;
vorn_class_entry* directory_class;

void set_opened_last(vorn_resource* resource)
{
    vorn_resource* old = opened_last;
    if (resource) resource->header.refcount++;
    opened_last = resource;
    if (old) vorn_list_delete(old);
}

// --- Handles

vorn_resource* open_directory(path directory, vorn_resource* given_context)
{
    qel_stream_context* context;
    if (!files::find_context(given_context, &context)) return nullptr;
    qel_stream* stream = _qel_stream_opendir(directory, QEL_OPEN_REPORT_ERRORS, context);
    if (!stream) return nullptr;
    stream->flags |= QEL_STREAM_FLAG_NO_FCLOSE;
    set_opened_last(stream->res);
    return files::hand_out(stream);
}

void make_directory_object(path directory, vorn_resource* given_context, qval* return_value)
{
    vorn_resource* handle = open_directory(directory, given_context);
    if (!handle) return qval_set_bool(return_value, false);
    object_init_ex(return_value, directory_class);
    qval text, resource;
    qval_set_string(&text, directory);
    qval_set_resource(&resource, handle);
    add_property_qval_ex(return_value, "path", strlen("path"), &text);
    add_property_qval_ex(return_value, "handle", strlen("handle"), &resource);
    vorn_list_delete(handle);
}

/// The stream of a handle; null after throwing.
qel_stream* directory_stream(vorn_resource* handle)
{
    auto* stream = static_cast<qel_stream*>(vorn_fetch_resource(handle, "Directory", qel_file_le_stream()));
    if (!stream || stream->flags & QEL_STREAM_FLAG_IS_DIR) return stream;
    vorn_argument_type_error(1, "must be a valid Directory resource");
    return nullptr;
}

/// The handle given to a function, or the one opened last; null after throwing.
vorn_resource* handle_of(vorn_resource* given)
{
    if (!given && !opened_last) vorn_type_error("No resource supplied");
    return given ? given : opened_last;
}

vorn_resource* handle_of(vorn_object* directory)
{
    qval* handle = vorn_hash_str_find(directory->handlers->get_properties(directory), "handle", strlen("handle"));
    if (!handle) {
        vorn_throw_error(nullptr, "Unable to find my handle property");
        return nullptr;
    }
    handle = qval_deref(qval_follow_indirect(handle));
    return vorn_fetch_resource_ex(handle, "Directory", qel_file_le_stream()) ? handle->res : nullptr;
}

/// For functions and methods alike.
template <typename Owner> vorn_string* read_name(Owner owner)
{
    vorn_resource* handle = handle_of(owner);
    qel_stream* stream = handle ? directory_stream(handle) : nullptr;
    qel_stream_dirent entry;
    return stream && _qel_stream_readdir(stream, &entry) ? vorn_string_from_text(entry.d_name) : nullptr;
}

template <typename Owner> void rewind_directory(Owner owner)
{
    vorn_resource* handle = handle_of(owner);
    if (qel_stream* stream = handle ? directory_stream(handle) : nullptr) _qel_stream_seek(stream, 0, SEEK_SET);
}

template <typename Owner> void close_directory(Owner owner)
{
    vorn_resource* handle = handle_of(owner);
    const qel_stream* stream = handle ? directory_stream(handle) : nullptr;
    if (!stream || !files::may_close(stream, handle, 0)) return;
    const bool was_last = handle == opened_last;
    vorn_list_close(handle);
    if (was_last) set_opened_last(nullptr);
}

// --- Whole folders

vorn_array* list_directory(path directory, std::optional<int64_t> order, vorn_resource* given_context)
{
    if (!directory.string->len) {
        vorn_argument_value_error(1, "cannot be empty");
        return nullptr;
    }
    qel_stream_context* context;
    if (!files::find_context(given_context, &context)) return nullptr;
    const int64_t sorting = order.value_or(sort_ascending);
    const auto compare = sorting == sort_ascending ? qel_stream_dirent_alphasort : sorting == sort_none ? nullptr : qel_stream_dirent_alphasortr;
    vorn_string** names;
    const int count = _qel_stream_scandir(directory, &names, 0, context, compare);
    if (count < 0) {
        const int error = errno;
        qel_error_docref(nullptr, E_WARNING, "(errno %d): %s", error, strerror(error));
        return nullptr;
    }
    vorn_array* list = vorn_new_packed_array(uint32_t(count));
    for (int index = 0; index < count; index++) qval_set_string(vorn_packed_next(list), names[index]);
    if (count) _efree(names);
    return list;
}

vorn_array* find_paths(path pattern, int64_t flags)
{
    if (pattern.string->len >= VORN_MAX_PATH) {
        qel_error_docref(nullptr, E_WARNING, "Pattern exceeds the maximum allowed length of %d characters", VORN_MAX_PATH);
        return nullptr;
    }
    if (flags & ~int64_t(all_glob_flags)) {
        qel_error_docref(nullptr, E_WARNING, "At least one of the passed flags is invalid or not supported on this platform");
        return nullptr;
    }
    glob_t found = {};
    const int status = basedir::glob(pattern, int(flags), &found);
    if (status != 0 && status != GLOB_NOMATCH) {
        globfree(&found);
        return nullptr;
    }
    on_bailout forget([&] { globfree(&found); });
    const bool limited = basedir::is_set();
    bool refused = limited && !found.gl_pathc && qel_check_open_basedir_ex(pattern, false) != 0;
    array_ref list(vorn_new_array(uint32_t(found.gl_pathc)));
    for (size_t index = 0; index < found.gl_pathc; index++) {
        const char* name = found.gl_pathv[index];
        if (limited && !basedir::may_see(name, pattern)) {
            refused = true;
            continue;
        }
        struct stat status;
        if (flags & GLOB_ONLYDIR && (basedir::stat(name, &status) != 0 || !S_ISDIR(status.st_mode))) continue; // the system's flag is only a hint
        qval text;
        qval_set_string(&text, vorn_string_from_text(name));
        vorn_hash_next_index_insert_new(list, &text);
    }
    globfree(&found);
    return refused && !list->element_count ? nullptr : list.give_away();
}

// --- The working directory

void forget_relative(char** path)
{
    if (!*path || **path == '/') return;
    _efree(*path);
    *path = nullptr;
}

bool change_directory(path directory)
{
    if (qel_check_open_basedir(directory) != 0) return false;
    if (basedir::chdir(directory) != 0) {
        const int error = errno;
        qel_error_docref(nullptr, E_WARNING, "%s (errno %d)", strerror(error), error);
        return false;
    }
    forget_relative(&basic_globals.stat_path);
    forget_relative(&basic_globals.lstat_path);
    return true;
}

vorn_string* working_directory()
{
    char buffer[VORN_MAX_PATH];
    return getcwd(buffer, sizeof buffer) ? vorn_string_from_text(buffer) : nullptr;
}

constexpr constant_row constants[] = {
    { "DIRECTORY_SEPARATOR", "/" },
    { "PATH_SEPARATOR", ":" },
    { "SCANDIR_SORT_ASCENDING", sort_ascending },
    { "SCANDIR_SORT_DESCENDING", sort_descending },
    { "SCANDIR_SORT_NONE", sort_none },
    { "GLOB_BRACE", GLOB_BRACE },
    { "GLOB_MARK", GLOB_MARK },
    { "GLOB_NOSORT", GLOB_NOSORT },
    { "GLOB_NOCHECK", GLOB_NOCHECK },
    { "GLOB_NOESCAPE", GLOB_NOESCAPE },
    { "GLOB_ERR", GLOB_ERR },
    { "GLOB_ONLYDIR", GLOB_ONLYDIR },
    { "GLOB_AVAILABLE_FLAGS", all_glob_flags },
};

constexpr vorn_function_entry methods[] = {
    method<"close(): void", close_directory<vorn_object*>>,
    method<"rewind(): void", rewind_directory<vorn_object*>>,
    method<"read(): string|false", read_name<vorn_object*>>,
    {},
};
constexpr class_description directory_description = { .name = "Directory", .methods = methods };

} // namespace

int qel_dir_module_startup(int, int module_number)
{
    directory_class = register_class(directory_description);
    register_constants(constants, module_number);
    return 0;
}

int qel_dir_request_startup(int, int)
{
    opened_last = nullptr; // it went with the resources of an earlier request
    return 0;
}

int qel_dir_request_shutdown(int, int)
{
    set_opened_last(nullptr);
    return 0;
}

extern constexpr vorn_function_entry directory_functions[] = {
    fn<"opendir(string $directory, $context = null)", open_directory>,
    fn<"dir(string $directory, $context = null): Directory|false", make_directory_object>,
    fn<"readdir($dir_handle = null): string|false", read_name<vorn_resource*>>,
    fn<"rewinddir($dir_handle = null): void", rewind_directory<vorn_resource*>>,
    fn<"closedir($dir_handle = null): void", close_directory<vorn_resource*>>,
    fn<"chdir(string $directory): bool", change_directory>,
    fn<"getcwd(): string|false", working_directory>,
    fn<"glob(string $pattern, int $flags = 0): array|false", find_paths>,
    fn<"scandir(string $directory, int $sorting_order = SCANDIR_SORT_ASCENDING, $context = null): array|false", list_directory>,
    {},
};
