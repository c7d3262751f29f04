/* Symbolic and hard links of local files, and locks that work between machines. */
#include <errno.h>
#include <fcntl.h>
#include <string.h>
#include <sys/file.h>
#include <unistd.h>

#include "ext/standard/files/files.h"
#include "ext/standard/strings/strings.h"
#include "main/errors.h"
#include "main/paths.h"

namespace {

void warn_of_failure() { qel_error_docref(nullptr, E_WARNING, "%s", strerror(errno)); }

vorn_string* read_link(path filename)
{
    if (qel_check_open_basedir(filename) != 0) return nullptr;
    char target[VORN_MAX_PATH];
    const ssize_t length = readlink(filename, target, sizeof target - 1);
    if (length >= 0) return vorn_string_init_fast(target, size_t(length));
    warn_of_failure();
    return nullptr;
}

std::optional<int64_t> link_device(path filename)
{
    char* folder = _estrndup(filename, filename.string->len);
    qel_dirname(folder, filename.string->len);
    const bool allowed = qel_check_open_basedir(folder) == 0;
    _efree(folder);
    if (!allowed) return {};
    struct stat status;
    if (lstat(filename, &status) == 0) return int64_t(status.st_dev);
    warn_of_failure();
    return -1;
}

struct absolute_paths {
    char target[VORN_MAX_PATH];
    char link[VORN_MAX_PATH];
};

/// False after a warning.
bool may_link(const absolute_paths& paths, const char* to_link)
{
    for (const char* path : { paths.link, paths.target })
        if (qel_stream_locate_url_wrapper(path, nullptr, QEL_OPEN_LOCATE_WRAPPERS_ONLY)) {
            qel_error_docref(nullptr, E_WARNING, "Unable to %s to a URL", to_link);
            return false;
        }
    return qel_check_open_basedir(paths.target) == 0 && qel_check_open_basedir(paths.link) == 0;
}

bool refuse_path()
{
    qel_error_docref(nullptr, E_WARNING, "No such file or directory");
    return false;
}

bool report(int status)
{
    if (status != -1) return true;
    warn_of_failure();
    return false;
}

/// The link keeps the target as text, which is meant from the link's own folder.
bool make_symbolic_link(path target, path link)
{
    absolute_paths paths;
    if (!expand_filepath(link, paths.link)) return refuse_path();
    char folder[VORN_MAX_PATH];
    strcpy(folder, paths.link);
    const size_t length = qel_dirname(folder, strlen(folder));
    if (!expand_filepath_ex(target, paths.target, folder, length)) return refuse_path();
    return may_link(paths, "symlink") && report(symlink(target, paths.link));
}

bool make_hard_link(path target, path link)
{
    absolute_paths paths;
    if (!expand_filepath(link, paths.link) || !expand_filepath(target, paths.target)) return refuse_path();
    return may_link(paths, "link") && report(::link(target, link));
}

} // namespace

int qel_flock(int descriptor, int operation)
{
    const short type = operation & LOCK_SH ? F_RDLCK : operation & LOCK_EX ? F_WRLCK : F_UNLCK;
    if (!(operation & (LOCK_SH | LOCK_EX | LOCK_UN))) {
        errno = EINVAL;
        return -1;
    }
    struct flock whole_file = { .l_type = type, .l_whence = SEEK_SET };
    const bool waits = !(operation & LOCK_NB);
    if (fcntl(descriptor, waits ? F_SETLKW : F_SETLK, &whole_file) != -1) return 0;
    if (!waits && errno == EACCES) errno = EWOULDBLOCK;
    return -1;
}

extern constexpr vorn_function_entry link_functions[] = {
    fn<"readlink(string $path): string|false", read_link>,
    fn<"linkinfo(string $path): int|false", link_device>,
    fn<"symlink(string $target, string $link): bool", make_symbolic_link>,
    fn<"link(string $target, string $link): bool", make_hard_link>,
    {},
};
