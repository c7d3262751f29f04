/* Files and folders by name: making, moving, copying and deleting them through their wrappers, temporary names, real paths, patterns. */
#include <errno.h>
#include <fnmatch.h>
#include <string.h>
#include <unistd.h>

#include "Vorn/base/owned.h"
#include "ext/standard/basic_globals.h"
#include "ext/standard/files/files.h"
#include "ext/standard/strings/strings.h"
#include "main/basedir.h"
#include "main/errors.h"
#include "main/paths.h"
#include "main/services.h"
#include "main/streams/internal.h"

namespace script { // whose names the C library has, too

bool mkdir(path directory, int64_t permissions, bool recursive, vorn_resource* given_context)
{
    qel_stream_context* context;
    if (!files::find_context(given_context, &context)) return false;
    const int options = QEL_OPEN_REPORT_ERRORS | (recursive ? QEL_STREAM_MKDIR_RECURSIVE : 0);
    return _qel_stream_mkdir(directory, int(permissions), options, context) != 0;
}

bool rmdir(path directory, vorn_resource* given_context)
{
    qel_stream_context* context;
    return files::find_context(given_context, &context) && _qel_stream_rmdir(directory, QEL_OPEN_REPORT_ERRORS, context) != 0;
}

/// Null after a warning.
qel_stream_wrapper* wrapper_of(const char* filename)
{
    qel_stream_wrapper* wrapper = qel_stream_locate_url_wrapper(filename, nullptr, 0);
    if (wrapper && wrapper->wops) return wrapper;
    qel_error_docref(nullptr, E_WARNING, "Unable to locate stream wrapper");
    return nullptr;
}

bool rename(path from, path to, vorn_resource* given_context)
{
    qel_stream_wrapper* wrapper = wrapper_of(from);
    if (!wrapper) return false;
    if (!wrapper->wops->rename) {
        const char* label = wrapper->wops->label;
        qel_error_docref(nullptr, E_WARNING, "%s wrapper does not support renaming", label ? label : "Source");
        return false;
    }
    if (wrapper != qel_stream_locate_url_wrapper(to, nullptr, 0)) {
        qel_error_docref(nullptr, E_WARNING, "Cannot rename a file across wrapper types");
        return false;
    }
    qel_stream_context* context;
    return files::find_context(given_context, &context) && streams::changed(wrapper->wops->rename(wrapper, from, to, 0, context)) != 0;
}

bool unlink(path filename, vorn_resource* given_context)
{
    qel_stream_context* context;
    if (!files::find_context(given_context, &context)) return false;
    qel_stream_wrapper* wrapper = wrapper_of(filename);
    if (!wrapper) return false;
    if (!wrapper->wops->unlink) {
        const char* label = wrapper->wops->label;
        qel_error_docref(nullptr, E_WARNING, "%s does not allow unlinking", label ? label : "Wrapper");
        return false;
    }
    return streams::changed(wrapper->wops->unlink(wrapper, filename, QEL_OPEN_REPORT_ERRORS, context)) != 0;
}

bool copy(path from, path to, vorn_resource* given_context)
{
    if (qel_stream_locate_url_wrapper(from, nullptr, 0) == &qel_plain_files_wrapper && qel_check_open_basedir(from) != 0) return false;
    qel_stream_context* context;
    return files::find_context(given_context, &context) && qel_copy_file_ctx(from, to, 0, context) == 0;
}

vorn_string* tempnam(path directory, path prefix)
{
    constexpr size_t longest = 64;
    string_ref name(qel_basename(prefix, prefix.string->len, nullptr, 0));
    if (name->len > longest) name = string_ref(vorn_string_init(name->val, longest - 1, false));
    vorn_string* opened = nullptr;
    const int descriptor = qel_open_temporary_fd_ex(directory, name->val, &opened, QEL_TMP_FILE_CHECK_FALLBACK | QEL_TMP_FILE_CHECK_EXPLICIT);
    if (descriptor < 0) return nullptr;
    close(descriptor);
    return opened;
}

vorn_string* realpath(path filename)
{
    char resolved[VORN_MAX_PATH];
    if (!tsrm_realpath(filename, resolved) || qel_check_open_basedir(resolved) != 0) return nullptr;
    return vorn_string_from_text(resolved);
}

bool fnmatch(path pattern, path filename, int64_t flags)
{
    const std::pair<const char*, vorn_string*> texts[] = { { "Filename", filename }, { "Pattern", pattern } };
    for (const auto& [what, text] : texts)
        if (text->len >= VORN_MAX_PATH) {
            qel_error_docref(nullptr, E_WARNING, "%s exceeds the maximum allowed length of %d characters", what, VORN_MAX_PATH);
            return false;
        }
    return ::fnmatch(pattern, filename, int(flags)) == 0;
}

int64_t umask(std::optional<int64_t> mask)
{
    const mode_t before = ::umask(077);
    if (basic_globals.umask_before == -1) basic_globals.umask_before = int32_t(before);
    ::umask(mask ? mode_t(*mask) : before);
    return before;
}

} // namespace script

namespace {

constexpr int not_known = -1;

/// Whether both names mean one file; not_known when the source has no real name.
int is_same_file(const char* source, const struct stat& source_status, const char* destination, const struct stat& destination_status)
{
    if (source_status.st_ino && destination_status.st_ino)
        return source_status.st_ino == destination_status.st_ino && source_status.st_dev == destination_status.st_dev;
    char source_path[VORN_MAX_PATH], destination_path[VORN_MAX_PATH];
    if (!expand_filepath(source, source_path)) return not_known;
    return expand_filepath(destination, destination_path) && strcmp(source_path, destination_path) == 0;
}

/// Opening the destination empties it, so this must not be wrong: the cache may still know another file under the same name.
bool may_copy(const char* source, const char* destination, qel_stream_context* context)
{
    struct stat from, to;
    int status = _qel_stream_stat_path(source, QEL_STREAM_URL_STAT_NOCACHE, &from, context);
    if (status != 0) return status == -1;
    if (S_ISDIR(from.st_mode)) {
        qel_error_docref(nullptr, E_WARNING, "The first argument to copy() function cannot be a directory");
        return false;
    }
    status = _qel_stream_stat_path(destination, QEL_STREAM_URL_STAT_QUIET | QEL_STREAM_URL_STAT_NOCACHE, &to, context);
    if (status != 0) return status == -1;
    if (S_ISDIR(to.st_mode)) {
        qel_error_docref(nullptr, E_WARNING, "The second argument to copy() function cannot be a directory");
        return false;
    }
    return is_same_file(source, from, destination, to) == 0;
}

} // namespace

int qel_copy_file_ctx(const char* source, const char* destination, int source_open_options, qel_stream_context* context)
{
    if (!may_copy(source, destination, context)) return -1;
    qel_stream* from = _qel_stream_open_wrapper_ex(source, "rb", source_open_options | QEL_OPEN_REPORT_ERRORS, nullptr, context);
    if (!from) return -1;
    qel_stream* to = _qel_stream_open_wrapper_ex(destination, "wb", QEL_OPEN_REPORT_ERRORS, nullptr, context);
    bool copied = to && _qel_stream_copy_to_stream_ex(from, to, QEL_STREAM_COPY_ALL, nullptr) == 0;
    for (qel_stream* stream : { from, to })
        if (stream && !files::close(stream)) copied = false;
    return copied ? 0 : -1;
}

int qel_copy_file_ex(const char* source, const char* destination, int source_open_options)
{
    return qel_copy_file_ctx(source, destination, source_open_options, nullptr);
}

int qel_copy_file(const char* source, const char* destination) { return qel_copy_file_ctx(source, destination, 0, nullptr); }

int qel_mkdir_ex(const char* path, int mode, int options)
{
    if (qel_check_open_basedir(path) != 0) return -1;
    const int status = basedir::mkdir(path, mode_t(mode));
    if (status < 0 && options & QEL_OPEN_REPORT_ERRORS) qel_error_docref(nullptr, E_WARNING, "%s", strerror(errno));
    return status;
}

int qel_mkdir(const char* path, int mode) { return qel_mkdir_ex(path, mode, QEL_OPEN_REPORT_ERRORS); }

extern constexpr vorn_function_entry name_functions[] = {
    fn<"mkdir(string $directory, int $permissions = 0777, bool $recursive = false, $context = null): bool", script::mkdir>,
    fn<"rmdir(string $directory, $context = null): bool", script::rmdir>,
    fn<"rename(string $from, string $to, $context = null): bool", script::rename>,
    fn<"unlink(string $filename, $context = null): bool", script::unlink>,
    fn<"copy(string $from, string $to, $context = null): bool", script::copy>,
    fn<"tempnam(string $directory, string $prefix): string|false", script::tempnam>,
    fn<"sys_get_temp_dir(): string", qel_get_temporary_directory>,
    fn<"realpath(string $path): string|false", script::realpath>,
    fn<"fnmatch(string $pattern, string $filename, int $flags = 0): bool", script::fnmatch>,
    fn<"umask(?int $mask = null): int", script::umask>,
    {},
};
