/* Symbolic and hard links of local files, and locks that work between machines. */
#include <errno.h>
#include <fcntl.h>
#include <string.h>
#include <sys/file.h>
#include <unistd.h>

#include "ext/standard/files/files.h"
#include "ext/standard/strings/strings.h"
#include "main/basedir.h"
#include "main/errors.h"
#include "main/paths.h"
#include "main/processes.h"

namespace {

void warn_of_failure() { qel_error_docref(nullptr, E_WARNING, "%s", strerror(errno)); }

vorn_string* read_link(path filename)
{
    if (qel_check_open_basedir(filename) != 0) return nullptr;
    char target[VORN_MAX_PATH];
    const ssize_t length = basedir::readlink(filename, target, sizeof target - 1);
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
    if (basedir::lstat(filename, &status) == 0) return int64_t(status.st_dev);
    warn_of_failure();
    return -1;
}

/// True after a warning.
bool names_url(const char* target, const char* link, const char* to_link)
{
    for (const char* path : { link, target })
        if (qel_stream_locate_url_wrapper(path, nullptr, QEL_OPEN_LOCATE_WRAPPERS_ONLY)) {
            qel_error_docref(nullptr, E_WARNING, "Unable to %s to a URL", to_link);
            return true;
        }
    return false;
}

bool refuse_path()
{
    qel_error_docref(nullptr, E_WARNING, "No such file or directory");
    return false;
}

/// For absolute paths; false after a warning. The link itself is made under the name as given: these follow links that stand there already.
bool may_link(const char* target, const char* link) { return qel_check_open_basedir(target) == 0 && qel_check_open_basedir(link) == 0; }

bool report(int status)
{
    if (status != -1) return true;
    warn_of_failure();
    return false;
}

/// The link keeps the target as text, which is meant from the link's own folder.
bool make_symbolic_link(path target, path link)
{
    char full_target[VORN_MAX_PATH], full_link[VORN_MAX_PATH], folder[VORN_MAX_PATH];
    if (!expand_filepath(link, full_link)) return refuse_path();
    strcpy(folder, full_link);
    const size_t length = qel_dirname(folder, strlen(folder));
    if (!expand_filepath_ex(target, full_target, folder, length)) return refuse_path();
    return !names_url(target, link, "symlink") && may_link(full_target, full_link) && report(basedir::symlink(target, link));
}

bool make_hard_link(path target, path link)
{
    char full_target[VORN_MAX_PATH], full_link[VORN_MAX_PATH];
    if (!expand_filepath(link, full_link) || !expand_filepath(target, full_target)) return refuse_path();
    return !names_url(target, link, "link") && may_link(full_target, full_link) && report(basedir::link(target, link));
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
    if (processes::wait_within([&] { return fcntl(descriptor, waits ? F_SETLKW : F_SETLK, &whole_file); }, processes::may_call_again) != -1) return 0;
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
