/* Temporary files: where they go, and creating them under names that nobody else has. */
#include <fcntl.h>
#include <stdlib.h>
#include <unistd.h>

#include "Vorn/base/owned.h"
#include "main/basedir.h"
#include "main/errors.h"
#include "main/format.h"
#include "main/globals.h"
#include "main/path_text.h"
#include "main/paths.h"

namespace {

int create_in(const char* directory, const char* prefix, vorn_string** opened_path, bool within_basedir)
{
    char folder[VORN_MAX_PATH], path[VORN_MAX_PATH];
    if (!*directory || !expand_filepath_with_mode(directory, folder, nullptr, 0, PATH_MODE_STRICT)) return -1;
    const int length = ap_qel_snprintf(path, sizeof path, "%s%s%sXXXXXX", folder, slash_after(folder), prefix);
    if (size_t(length) >= sizeof path) return -1;
    string_ref name(vorn_string_from_text(path));
    const int descriptor = within_basedir ? basedir::mkstemp(name->val) : mkostemp(name->val, O_CLOEXEC);
    if (descriptor >= 0 && opened_path) *opened_path = name.give_away();
    return descriptor;
}

} // namespace

const char* qel_get_temporary_directory()
{
    if (core_globals.qel_sys_temp_dir) return core_globals.qel_sys_temp_dir;
    const char* chosen = core_globals.sys_temp_dir;
    if (!chosen || !*chosen || strcmp(chosen, "/") == 0) {
        chosen = getenv("TMPDIR");
        if (!chosen || !*chosen) chosen = "/tmp";
    }
    const size_t length = strlen(chosen);
    return core_globals.qel_sys_temp_dir = _estrndup(chosen, length - (chosen[length - 1] == '/'));
}

int qel_open_temporary_fd_ex(const char* directory, const char* prefix, vorn_string** opened_path, uint32_t options)
{
    if (!prefix) prefix = "tmp.";
    if (opened_path) *opened_path = nullptr;
    if (directory && *directory) {
        if (options & QEL_TMP_FILE_CHECK_EXPLICIT && qel_check_open_basedir(directory) != 0) return -1;
        const int descriptor = create_in(directory, prefix, opened_path, options & QEL_TMP_FILE_CHECK_EXPLICIT);
        if (descriptor >= 0) return descriptor;
        if (!(options & QEL_TMP_FILE_SILENT)) qel_error_docref(nullptr, E_NOTICE, "file created in the system's temporary directory");
    }
    const char* fallback = qel_get_temporary_directory();
    if (!*fallback || (options & QEL_TMP_FILE_CHECK_FALLBACK && qel_check_open_basedir(fallback) != 0)) return -1;
    return create_in(fallback, prefix, opened_path, options & QEL_TMP_FILE_CHECK_FALLBACK);
}

int qel_open_temporary_fd(const char* directory, const char* prefix, vorn_string** opened_path)
{
    return qel_open_temporary_fd_ex(directory, prefix, opened_path, 0);
}

FILE* qel_open_temporary_file(const char* directory, const char* prefix, vorn_string** opened_path)
{
    const int descriptor = qel_open_temporary_fd(directory, prefix, opened_path);
    if (descriptor < 0) return nullptr;
    FILE* file = fdopen(descriptor, "r+b");
    if (!file) close(descriptor);
    return file;
}
