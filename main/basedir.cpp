/* open_basedir: which paths are allowed, and doing something to files by their names. */
#include "main/basedir.h"

#include <errno.h>
#include <fcntl.h>
#include <limits.h>
#include <linux/openat2.h>
#include <stdlib.h>
#include <string.h>
#include <sys/random.h>
#include <sys/syscall.h>
#include <unistd.h>

#include "Vorn/api/ini.h"
#include "Vorn/base/smart_str.h"
#include "main/directives.h"
#include "main/errors.h"
#include "main/globals.h"
#include "main/path_text.h"
#include "main/paths.h"

namespace {

/// Through all links, also where the path does not exist yet, and not from the cache: this decides about rights.
bool resolve_for_check(const char* path, char* resolved)
{
    temporarily without_cache(virtual_cwd_globals.cache_limit, 0);
    if (!expand_filepath_with_mode(path, resolved, nullptr, 0, PATH_MODE_LENIENT)) return false;
    if (*resolved != '/') return false; // the working directory is gone
    for (size_t length = strlen(resolved); length > 1 && resolved[length - 1] == '/';) resolved[--length] = 0;
    return true;
}

bool is_same_or_below(const char* path, const char* folder)
{
    const size_t length = strlen(folder);
    if (length == 1 && *folder == '/') return true;
    return strncmp(path, folder, length) == 0 && (!path[length] || path[length] == '/');
}

/// For a path that has been resolved.
bool is_allowed(const char* resolved)
{
    char folder[VORN_MAX_PATH], entry[VORN_MAX_PATH];
    for (path_list list(core_globals.open_basedir); list.next();) {
        if (list.entry.empty() || list.entry.size() >= sizeof entry) continue;
        entry[list.entry.copy(entry, list.entry.size())] = 0;
        if (resolve_for_check(entry, folder) && is_same_or_below(resolved, folder)) return true;
    }
    return false;
}

/// What a script has narrowed the setting to. Its folders are absolute, because later it can go elsewhere.
char* narrowed_basedir;

/// The list with every folder resolved, from the system allocator; null when one lies outside of the current setting.
char* narrow(const char* wanted)
{
    smart_str folders = {};
    char entry[VORN_MAX_PATH], folder[VORN_MAX_PATH];
    for (path_list list(wanted); list.next();) {
        if (list.entry.empty()) continue;
        const size_t length = list.entry.copy(entry, sizeof entry - 1);
        entry[length] = 0;
        if (length < list.entry.size() || !resolve_for_check(entry, folder) || qel_check_open_basedir_ex(folder, 0) != 0) {
            smart_str_free(&folders);
            return nullptr;
        }
        if (smart_str_length(&folders)) smart_str_appendc(&folders, ':');
        smart_str_appends(&folders, folder);
    }
    if (!folders.s) return nullptr;
    char* result = vorn_strndup(folders.s->val, folders.s->len);
    smart_str_free(&folders);
    return result;
}

// --- Files by name

/// Where a system call ending with "at" finds what open_basedir has allowed.
class place {
public:
    /// `follows`: what a link leads to is meant, not the link.
    place(const char* path, bool follows);
    ~place()
    {
        if (folder != AT_FDCWD) close_keeping_errno(folder);
    }
    place(const place&) = delete;
    place& operator=(const place&) = delete;

    /// False with errno.
    explicit operator bool() const { return name; }
    bool is_checked() const { return folder != AT_FDCWD; }

    int folder = AT_FDCWD;
    const char* name = nullptr;
    int flags; // for the call: a path without links must not have got one

private:
    char resolved[VORN_MAX_PATH];
};

/// Opens a folder if there is no link on the way. Without openat2() one level after the other.
int open_folder(const char* path)
{
    constexpr int flags = O_PATH | O_DIRECTORY | O_CLOEXEC;
    const open_how how = { .flags = flags, .mode = 0, .resolve = RESOLVE_NO_SYMLINKS };
    int folder = int(syscall(SYS_openat2, AT_FDCWD, path, &how, sizeof how));
    if (folder >= 0 || (errno != ENOSYS && errno != EPERM)) return folder; // some sandboxes forbid what they do not know
    folder = open("/", flags);
    for (const char* level = path + 1; folder >= 0 && *level;) {
        const size_t length = strcspn(level, "/");
        char name[NAME_MAX + 1];
        if (length >= sizeof name) {
            close(folder);
            errno = ENAMETOOLONG;
            return -1;
        }
        *static_cast<char*>(mempcpy(name, level, length)) = 0;
        const int next = openat(folder, name, flags | O_NOFOLLOW);
        close_keeping_errno(folder);
        folder = next;
        level += length + (level[length] == '/');
    }
    return folder;
}

place::place(const char* path, bool follows)
    : flags(follows ? 0 : AT_SYMLINK_NOFOLLOW)
{
    if (!basedir::is_set()) {
        name = path;
        return;
    }
    const size_t length = strlen(path);
    const char* slash = strrchr(path, '/');
    const char* last = slash ? slash + 1 : path;
    const bool is_name = *last && strcmp(last, ".") != 0 && strcmp(last, "..") != 0;
    errno = ENAMETOOLONG;
    if (length >= sizeof resolved) return;
    if (follows || !is_name) {
        if (!resolve_for_check(path, resolved)) return;
    } else {
        char parent[VORN_MAX_PATH] = ".";
        if (slash) *static_cast<char*>(mempcpy(parent, path, size_t(last - path))) = 0;
        if (!resolve_for_check(parent, resolved)) return;
        const size_t used = strlen(resolved);
        if (used + strlen(last) + 2 > sizeof resolved) return;
        strcpy(stpcpy(resolved + used, resolved[used - 1] == '/' ? "" : "/"), last);
    }
    errno = EPERM;
    if (!is_allowed(resolved)) return;
    char* cut = strrchr(resolved, '/');
    *cut = 0;
    folder = open_folder(*resolved ? resolved : "/");
    if (folder < 0) {
        folder = AT_FDCWD;
        return;
    }
    flags = AT_SYMLINK_NOFOLLOW;
    const char* found = cut[1] ? cut + 1 : ".";
    struct stat status;
    if (length && path[length - 1] == '/' && fstatat(folder, found, &status, flags) == 0 && !S_ISDIR(status.st_mode))
        errno = ENOTDIR;
    else
        name = found;
}

} // namespace

void close_keeping_errno(int file)
{
    const int error = errno;
    close(file);
    errno = error;
}

int qel_check_open_basedir(const char* path) { return qel_check_open_basedir_ex(path, 1); }

int qel_check_open_basedir_ex(const char* path, int warn)
{
    const char* allowed = core_globals.open_basedir;
    if (!allowed || !*allowed) return 0;
    if (strlen(path) >= VORN_MAX_PATH) {
        if (warn)
            qel_error_docref(
                nullptr, E_WARNING, "File name is longer than the maximum allowed path length on this platform (%d): %s", VORN_MAX_PATH, path);
        errno = EINVAL;
        return -1;
    }
    char resolved[VORN_MAX_PATH];
    if (resolve_for_check(path, resolved) && is_allowed(resolved)) return 0;
    if (warn)
        qel_error_docref(nullptr, E_WARNING, "open_basedir restriction in effect. File(%s) is not within the allowed path(s): (%s)", path, allowed);
    errno = EPERM;
    return -1;
}

int qel_on_open_basedir(vorn_ini_entry* entry, vorn_string* value, void* arg1, void* arg2, void* arg3, int stage)
{
    char* narrower = nullptr;
    if (stage == VORN_INI_STAGE_RUNTIME || stage == VORN_INI_STAGE_PERDIR_FILE) {
        const bool is_set = core_globals.open_basedir && *core_globals.open_basedir;
        if (value && value->len) narrower = narrow(value->val);
        if (!narrower && (is_set || (value && value->len))) return -1;
    }
    OnUpdateString(entry, value, arg1, arg2, arg3, stage);
    free(narrowed_basedir);
    narrowed_basedir = narrower;
    if (narrower) core_globals.open_basedir = narrower;
    return 0;
}

bool basedir::is_set()
{
    const char* allowed = core_globals.open_basedir;
    return allowed && *allowed && strcmp(allowed, "/") != 0;
}

int basedir::open(const char* path, int flags, mode_t mode)
{
    const place at(path, !(flags & (O_NOFOLLOW | O_EXCL)));
    if (!at) return -1;
    if (!at.is_checked()) return ::open(path, flags, mode);
    if (flags & O_CREAT && path[strlen(path) - 1] == '/') {
        errno = EISDIR;
        return -1;
    }
    return openat(at.folder, at.name, flags | O_NOFOLLOW, mode);
}

int basedir::stat(const char* path, struct stat* buffer)
{
    const place at(path, true);
    return at ? fstatat(at.folder, at.name, buffer, at.flags) : -1;
}

int basedir::lstat(const char* path, struct stat* buffer)
{
    const place at(path, false);
    return at ? fstatat(at.folder, at.name, buffer, at.flags) : -1;
}

int basedir::access(const char* path, int mode)
{
    const place at(path, true);
    if (!at) return -1;
    return at.is_checked() ? faccessat(at.folder, at.name, mode, at.flags) : ::access(path, mode); // which every kernel knows
}

int basedir::chmod(const char* path, mode_t mode)
{
    const place at(path, true);
    if (!at) return -1;
    if (fchmodat(at.folder, at.name, mode, at.flags) == 0) return 0;
    if (!at.flags || (errno != EOPNOTSUPP && errno != ENOSYS)) return -1;
    // A C library that needs /proc for this, and does not find it.
    const int file = openat(at.folder, at.name, O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
    if (file < 0) return -1;
    const int status = fchmod(file, mode);
    close_keeping_errno(file);
    return status;
}

int basedir::chown(const char* path, uid_t owner, gid_t group, bool of_link)
{
    const place at(path, !of_link);
    return at ? fchownat(at.folder, at.name, owner, group, at.flags) : -1;
}

int basedir::utime(const char* path, const utimbuf* times)
{
    const place at(path, true);
    const timespec both[] = { { times ? times->actime : 0, 0 }, { times ? times->modtime : 0, 0 } };
    return at ? utimensat(at.folder, at.name, times ? both : nullptr, at.flags) : -1;
}

int basedir::mkdir(const char* path, mode_t mode)
{
    const place at(path, false);
    return at ? mkdirat(at.folder, at.name, mode) : -1;
}

int basedir::unlink(const char* path)
{
    const place at(path, false);
    return at ? unlinkat(at.folder, at.name, 0) : -1;
}

int basedir::rmdir(const char* path)
{
    const place at(path, false);
    return at ? unlinkat(at.folder, at.name, AT_REMOVEDIR) : -1;
}

int basedir::rename(const char* from, const char* to, bool from_anywhere)
{
    const place target(to, false);
    if (!target) return -1;
    if (from_anywhere) return renameat(AT_FDCWD, from, target.folder, target.name);
    const place source(from, false);
    return source ? renameat(source.folder, source.name, target.folder, target.name) : -1;
}

int basedir::link(const char* target, const char* path)
{
    const place from(target, false), to(path, false);
    return from && to ? linkat(from.folder, from.name, to.folder, to.name, 0) : -1;
}

int basedir::symlink(const char* text, const char* path)
{
    const place at(path, false);
    return at ? symlinkat(text, at.folder, at.name) : -1;
}

ssize_t basedir::readlink(const char* path, char* buffer, size_t size)
{
    const place at(path, false);
    return at ? readlinkat(at.folder, at.name, buffer, size) : -1;
}

int basedir::chdir(const char* path)
{
    const place at(path, true);
    if (!at) return -1;
    if (!at.is_checked()) return ::chdir(path);
    const int folder = openat(at.folder, at.name, O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
    if (folder < 0) return -1;
    const int status = fchdir(folder);
    close_keeping_errno(folder);
    return status;
}

DIR* basedir::opendir(const char* path)
{
    if (!is_set()) return ::opendir(path);
    const int folder = open(path, O_RDONLY | O_DIRECTORY | O_NONBLOCK | O_CLOEXEC);
    if (folder < 0) return nullptr;
    DIR* directory = fdopendir(folder);
    if (!directory) close(folder);
    return directory;
}

int basedir::statvfs(const char* path, struct statvfs* buffer)
{
    const int file = open(path, O_PATH | O_CLOEXEC);
    if (file < 0) return -1;
    const int status = fstatvfs(file, buffer);
    close_keeping_errno(file);
    return status;
}

int basedir::mkstemp(char* path)
{
    constexpr char letters[] = "0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ";
    char* const random_part = path + strlen(path) - 6;
    for (int tries = 0; tries < 1000; tries++) {
        uint8_t random[6];
        if (getrandom(random, sizeof random, 0) != sizeof random) return -1;
        for (size_t i = 0; i < sizeof random; i++) random_part[i] = letters[random[i] % (sizeof letters - 1)];
        const int file = open(path, O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
        if (file >= 0 || errno != EEXIST) return file;
    }
    return -1;
}

bool basedir::may_see(const char* match, const char* pattern)
{
    struct stat status;
    return !is_set() || (qel_check_open_basedir_ex(match, false) == 0 && (basedir::lstat(match, &status) == 0 || strcmp(match, pattern) == 0));
}

int basedir::glob(const char* pattern, int flags, glob_t* found)
{
    const auto is_fatal = [](const char*, int error) -> int {
        return error != ENOENT && error != ENOTDIR && error != EACCES && error != ELOOP && error != ENAMETOOLONG;
    };
    return ::glob(pattern, flags, is_fatal, found);
}
