/* The wrapper of local paths: opening, looking at and changing files and folders. Every path passes open_basedir first.

   errno is that of the failed call when a function returns. */
#include <dirent.h>
#include <errno.h>
#include <fcntl.h>
#include <string.h>
#include <strings.h>
#include <unistd.h>
#include <utime.h>

#include "Vorn/base/errors.h"
#include "main/basedir.h"
#include "main/errors.h"
#include "main/format.h"
#include "main/paths.h"
#include "main/services.h"
#include "main/streams/internal.h"

namespace {

const char* without_scheme(const char* path)
{
    // The macro supplies both the text and its length, which are the last two arguments of
    // strncasecmp. The lookup is called for its second argument alone, through which it can move
    // `path`; the wrapper it returns is dropped.
    if (strncasecmp(path, VORN_LITERAL("file://")) == 0) qel_stream_locate_url_wrapper(path, &path, 0);
    return path;
}

// Callers that make a name vanish or move pass true. change_metadata passes false, because names
// that existed before still lead where they did.
void forget(bool real_paths) { qel_clear_stat_cache(real_paths, nullptr, 0); }

qel_stream* open_file(qel_stream_wrapper*, const char* path, const char* mode, int options, vorn_string** opened_path, qel_stream_context*)
{
    // The flag spares the check for callers that ask for that; otherwise a refusal ends in null
    // before anything is opened.
    if (!(options & QEL_OPEN_DISABLE_OPEN_BASEDIR) && qel_check_open_basedir(path) != 0) return nullptr;
    return _qel_stream_fopen(path, mode, opened_path, options);
}

int stat_path(qel_stream_wrapper*, const char* url, int flags, qel_stream_statbuf* buffer, qel_stream_context*)
{
    const char* path = without_scheme(url);
    // The second argument asks for a warning, so a quiet query is refused without one.
    if (qel_check_open_basedir_ex(path, !(flags & QEL_STREAM_URL_STAT_QUIET)) != 0) return -1;
    // With the link flag a symbolic link is described itself; without it, the file it points to.
    return flags & QEL_STREAM_URL_STAT_LINK ? basedir::lstat(path, buffer) : basedir::stat(path, buffer);
}

// Returns 1 when the file is gone and 0 otherwise. The warning about a failed unlink depends on
// the caller's options, and it names the URL as it was given, with its scheme.
int delete_file(qel_stream_wrapper*, const char* url, int options, qel_stream_context*)
{
    const char* path = without_scheme(url);
    if (qel_check_open_basedir(path) != 0) return 0;
    if (basedir::unlink(path) != 0) {
        if (options & QEL_OPEN_REPORT_ERRORS) qel_error_docref1(nullptr, url, E_WARNING, "%s", strerror(errno));
        return 0;
    }
    forget(true);
    return 1;
}

/// False after the warning about errno.
bool fail(const char* from, const char* to)
{
    // The false that follows turns into 0 in functions that return int, so rename_path can return
    // the result of this call directly.
    qel_error_docref2(nullptr, from, to, E_WARNING, "%s", strerror(errno));
    return false;
}

// Makes at `place` a link with the same target text as `from`. The text is not resolved, so a
// relative target stays relative. `to` serves only the warnings, since `place` may be a temporary
// name.
bool copy_link(const char* from, const char* place, const char* to)
{
    char target[VORN_MAX_PATH];
    // readlink() does not end the text with NUL, so one byte of the buffer is kept back for it.
    const ssize_t length = basedir::readlink(from, target, sizeof target - 1);
    if (length < 0) return fail(from, to);
    target[length] = 0;
    // symlink() refuses a name that exists, and one usually does: the empty file that replace_file
    // has made, or the old target. The result does not matter, because a name that is still there
    // makes symlink() fail and that is reported.
    basedir::unlink(place);
    return basedir::symlink(target, place) == 0 || fail(from, to);
}

/// A copy with the owner, group, rights and times of the original.
bool copy_with_rights(const char* from, const char* place, const char* to)
{
    struct stat status;
    if (basedir::lstat(from, &status) != 0) return fail(from, to);
    if (S_ISDIR(status.st_mode)) {
        errno = EXDEV; // which is why rename() has failed
        return fail(from, to);
    }
    {
        const mode_t mask = umask(077); // nobody else can read the copy before it has its rights
        // The mask belongs to the whole process, so it is put back when this block ends, also by
        // the return below. While it holds, a creation mode of 0666 comes out as 0600.
        at_scope_end restore_mask([=] { umask(mask); });
        if (qel_copy_file(from, place) != 0) return false;
    }
    const auto is_forbidden = [=] { // the copy is as good as it can be
        // Read before the warning is given, because reporting may change errno. As `fail` returns
        // false, the result is true just for EPERM, so that the copying goes on, but the warning
        // is given in both cases.
        const bool forbidden = errno == EPERM;
        return fail(from, to) || forbidden;
    };
    // The owner comes before the rights, because chown() can clear the set-user-ID and
    // set-group-ID bits, which the chmod() after it then sets again.
    if (basedir::chown(place, status.st_uid, status.st_gid) != 0 && !is_forbidden()) return false;
    if (basedir::chmod(place, status.st_mode) != 0 && !is_forbidden()) return false;
    const utimbuf times = { status.st_atime, status.st_mtime };
    // The times come last, since writing the content has set a new modification time. They are in
    // whole seconds, and a failure here does not spoil the copy.
    basedir::utime(place, &times);
    return true;
}

// Tries a plain rename first and copies only when the two paths lie on different file systems. The
// original is deleted as the last step, so a failure before that leaves it where it was.
int rename_path(qel_stream_wrapper*, const char* url_from, const char* url_to, int, qel_stream_context*)
{
    const char *from = without_scheme(url_from), *to = without_scheme(url_to);
    // Both ends are checked before anything is touched.
    if (qel_check_open_basedir(from) != 0 || qel_check_open_basedir(to) != 0) return 0;
    if (basedir::rename(from, to) != 0) {
        if (errno != EXDEV) return fail(from, to);
        struct stat status;
        // lstat() looks at the link rather than at its target, so a link is moved as a link. If it
        // fails, `is_link` is false and copy_with_rights meets the same error and reports it.
        const bool is_link = basedir::lstat(from, &status) == 0 && S_ISLNK(status.st_mode);
        // 0600 keeps the temporary file private until copy_with_rights gives it the rights of the
        // original.
        if (!streams::replace_file(from, to, 0600, is_link ? copy_link : copy_with_rights)) return 0;
        // When this fails, the copy at `to` stays, so the content then exists under both names.
        if (basedir::unlink(from) != 0) return fail(from, to);
    }
    forget(true);
    return 1;
}

// Makes a folder together with the parents it lacks. With "/a/b/c" where only "/a" exists, the
// first loop puts NULs in place of the slashes before "c" and "b", finds "/a" and restores the
// slash behind it. What is left reads "/a/b", which is made first; the last loop then restores the
// other slash and makes "/a/b/c".
int make_directories(const char* url, mode_t mode, int options)
{
    char path[VORN_MAX_PATH];
    if (!expand_filepath(url, path)) {
        qel_error_docref(nullptr, E_WARNING, "Invalid path");
        return 0;
    }
    // Cut back to the first level that is missing, then add one after the other.
    char* end = path + strlen(path);
    while (end > path + 1 && end[-1] == '/') *--end = 0;
    // `cut` is the place of the NUL that ends the shortest path found missing so far. Each NUL
    // between it and `end` stands for a slash that the last loop has to restore.
    char* cut = end;
    for (;;) {
        // Only the part in front of `cut` is searched, as the slashes behind it are NULs by now.
        // No slash, or the one of the root, ends the search without asking for the root's status.
        char* slash = static_cast<char*>(memrchr(path, '/', size_t(cut - path)));
        if (!slash || slash == path) break;
        *slash = 0;
        struct stat status;
        const bool exists = basedir::stat(path, &status) == 0 || errno == EPERM; // what lies above the allowed folders is there
        if (exists) {
            *slash = '/';
            break;
        }
        // This level is missing too, so its NUL stays and the search goes on above it.
        cut = slash;
    }
    // When just the last level is missing, `cut` still equals `end`. This call then makes the
    // whole path and the loop below has nothing to do.
    if (qel_mkdir(path, int(mode)) != 0) return 0;
    while (cut < end) {
        *cut = '/';
        // Moves on to the next NUL that the search has left, or to the end of the path, so that
        // each round adds exactly one level.
        cut += strlen(cut);
        if (basedir::mkdir(path, mode) == 0) continue;
        if (options & QEL_OPEN_REPORT_ERRORS) qel_error_docref(nullptr, E_WARNING, "%s", strerror(errno));
        // Levels that were made before the failure stay.
        return 0;
    }
    return 1;
}

int make_directory(qel_stream_wrapper*, const char* url, int mode, int options, qel_stream_context*)
{
    const char* path = without_scheme(url);
    // The check covers the whole path before make_directories starts cutting it, and a refusal
    // gives 0 with nothing made. Each new level gets the same mode.
    if (options & QEL_STREAM_MKDIR_RECURSIVE) return qel_check_open_basedir(path) == 0 && make_directories(path, mode_t(mode), options);
    return qel_mkdir(path, mode) == 0;
}

// The folder has to be empty, as rmdir() demands. Unlike in delete_file, the warning does not
// depend on the options.
int remove_directory(qel_stream_wrapper*, const char* url, int, qel_stream_context*)
{
    const char* path = without_scheme(url);
    if (qel_check_open_basedir(path) != 0) return 0;
    if (basedir::rmdir(path) != 0) {
        qel_error_docref1(nullptr, url, E_WARNING, "%s", strerror(errno));
        return 0;
    }
    forget(true);
    return 1;
}

// --- Owner, rights and times

int change_metadata(qel_stream_wrapper*, const char* url, int option, void* value, qel_stream_context*)
{
    const char* path = without_scheme(url);
    if (qel_check_open_basedir(path) != 0) return 0;
    int status;
    // chown() leaves an id of -1 as it is. Each of the two cases below fills in one id and passes
    // -1 for the other.
    uid_t owner = uid_t(-1);
    gid_t group = gid_t(-1);
    switch (option) {
    case QEL_STREAM_META_TOUCH:
        // utime() cannot make a file, so a missing one is created empty first.
        if (basedir::access(path, F_OK) != 0) {
            const int descriptor = basedir::open(path, O_WRONLY | O_CREAT, 0666); // not truncated: somebody else may fill it meanwhile
            if (descriptor < 0) {
                qel_error_docref1(nullptr, url, E_WARNING, "Unable to create file %s because %s", url, strerror(errno));
                return 0;
            }
            close(descriptor);
        }
        // `value` goes on as it came; to utime() a null pointer means the present time.
        status = basedir::utime(path, static_cast<utimbuf*>(value));
        break;
    case QEL_STREAM_META_OWNER_NAME:
    case QEL_STREAM_META_OWNER:
        // The option decides what `value` points to: an int64_t for a numeric id, or a
        // NUL-terminated name that has to be looked up. The group cases work the same way.
        if (option == QEL_STREAM_META_OWNER) {
            owner = uid_t(*static_cast<int64_t*>(value));
        } else if (qel_get_uid_by_name(static_cast<char*>(value), &owner) != 0) {
            qel_error_docref1(nullptr, url, E_WARNING, "Unable to find uid for %s", static_cast<char*>(value));
            return 0;
        }
        status = basedir::chown(path, owner, gid_t(-1));
        break;
    case QEL_STREAM_META_GROUP_NAME:
    case QEL_STREAM_META_GROUP:
        if (option == QEL_STREAM_META_GROUP) {
            group = gid_t(*static_cast<int64_t*>(value));
        } else if (qel_get_gid_by_name(static_cast<char*>(value), &group) != 0) {
            qel_error_docref1(nullptr, url, E_WARNING, "Unable to find gid for %s", static_cast<char*>(value));
            return 0;
        }
        status = basedir::chown(path, uid_t(-1), group);
        break;
    case QEL_STREAM_META_ACCESS: status = basedir::chmod(path, mode_t(*static_cast<int64_t*>(value))); break;
    // Returns at once, because `status` has no value on this path.
    default: vorn_value_error("Unknown option %d for stream_metadata", option); return 0;
    }
    if (status != 0) {
        qel_error_docref1(nullptr, url, E_WARNING, "Operation failed: %s", strerror(errno));
        return 0;
    }
    forget(false);
    return 1;
}

// --- Folders, as streams of names

int report_unreadable()
{
    // The warning may change errno, so the value is kept and put back for the caller.
    const int error = errno;
    qel_error_docref(nullptr, E_WARNING, "Reading the folder failed with errno=%d %s", error, strerror(error));
    errno = error;
    return -1;
}

// Hands out one name for each call, packed as a qel_stream_dirent: 0 at the end of the folder, -1
// on failure.
ssize_t read_name(qel_stream* stream, char* buffer, size_t count)
{
    // Entries are read whole, so a caller that asks for another number of bytes is refused.
    if (count != sizeof(qel_stream_dirent)) return -1;
    // readdir() returns null both at the end and on failure. Only errno tells them apart, and it
    // is not reset on success, so it has to be zero beforehand.
    errno = 0;
    if (const dirent* found = readdir(static_cast<DIR*>(stream->abstract))) return streams::fill_entry(buffer, found->d_name);
    return errno ? report_unreadable() : 0;
}

int close_directory(qel_stream* stream, int) { return closedir(static_cast<DIR*>(stream->abstract)); }

// The offset and its origin are ignored: whatever was asked for, the folder starts again from its
// first name, and the new offset is 0.
int rewind_directory(qel_stream* stream, int64_t, int, int64_t* new_offset)
{
    // rewinddir() returns nothing, so errno is the only sign of a failure.
    errno = 0;
    rewinddir(static_cast<DIR*>(stream->abstract));
    *new_offset = 0;
    return errno ? report_unreadable() : 0;
}

constexpr qel_stream_ops directory_ops = { .read = read_name, .close = close_directory, .label = "dir", .seek = rewind_directory };

qel_stream* open_directory(
    qel_stream_wrapper*, const char* path, const char* mode, int options, vorn_string** opened_path, qel_stream_context* context)
{
    // Patterns are handed on whole to the wrapper for globs, which gets itself as the first
    // argument in place of this one.
    if (options & QEL_OPEN_GLOB_DIR)
        return qel_glob_stream_wrapper.wops->dir_opener(&qel_glob_stream_wrapper, path, mode, options, opened_path, context);
    if (qel_check_open_basedir(path) != 0) return nullptr;
    DIR* directory = basedir::opendir(path);
    // There is no warning here; the caller learns the reason from errno.
    if (!directory) return nullptr;
    // A bailout while the stream is being made would leave the folder open with no owner. Once the
    // stream exists, close_directory closes it.
    on_bailout close_it([=] { closedir(directory); });
    return _qel_stream_alloc(&directory_ops, directory, nullptr, mode);
}

constexpr qel_stream_wrapper_ops plain_files_ops = {
    .stream_opener = open_file,
    .url_stat = stat_path,
    .dir_opener = open_directory,
    .label = "plainfile",
    .unlink = delete_file,
    .rename = rename_path,
    .stream_mkdir = make_directory,
    .stream_rmdir = remove_directory,
    .stream_metadata = change_metadata,
};

} // namespace

qel_stream_wrapper qel_plain_files_wrapper = { &plain_files_ops, nullptr, 0 };

// Puts new content at `to` by filling a temporary file beside it and renaming that over the
// target, so that others see either the old file or the complete new one. `copy` writes to `place`
// and names `to` in its warnings; it is also called with `place` equal to `to` where a rename is
// impossible or unwanted.
bool streams::replace_file(const char* from, const char* to, mode_t rights, bool (*copy)(const char* from, const char* place, const char* to))
{
    struct stat status;
    const mode_t kind = basedir::lstat(to, &status) == 0 ? status.st_mode & S_IFMT : 0;
    // A rename would replace a link or a device itself instead of writing through it, and it
    // cannot put a file over a folder. These go straight to `copy`. If nothing exists at `to`,
    // `kind` is 0 and the usual way is taken.
    const bool is_special = kind == S_IFLNK || kind == S_IFDIR || kind == S_IFCHR || kind == S_IFBLK;
    const char* slash = strrchr(to, '/');
    char beside[VORN_MAX_PATH];
    // The same folder means the same file system, which rename() needs. "/srv/data/a.txt" gives
    // the ten characters "/srv/data/" and so "/srv/data/.qelXXXXXX"; a target without a slash
    // gives ".qelXXXXXX" in the current folder.
    const int length = ap_qel_snprintf(beside, sizeof beside, "%.*s.qelXXXXXX", slash ? int(slash + 1 - to) : 0, to);
    // The returned length is the one that would have been needed, so a value of the buffer's size
    // or more means that the name was cut off.
    if (is_special || size_t(length) >= sizeof beside) return copy(from, to, to);
    const int descriptor = basedir::mkstemp(beside);
    if (descriptor < 0) {
        // With no space or no descriptors left, a direct copy would likely fail as well, and only
        // after damaging the old content. So the target is left alone in these cases.
        const bool is_full = errno == ENOSPC || errno == EDQUOT || errno == EMFILE || errno == ENFILE;
        return is_full ? fail(from, to) : copy(from, to, to); // into a file that scripts may write to, in a folder that they may not
    }
    // mkstemp() creates the file with 0600; fchmod() sets the wanted rights without regard to the
    // umask.
    fchmod(descriptor, rights);
    close(descriptor);
    bool copied;
    {
        // A bailout inside `copy` skips the clean-up below, so the temporary file is removed here
        // instead.
        on_bailout remove([&] { ::unlink(beside); });
        copied = copy(from, beside, to);
    }
    if (copied && basedir::rename(beside, to) == 0) return true;
    // Kept before unlink() can overwrite it; the choice below and the warning need the error of
    // the rename.
    const int error = errno;
    basedir::unlink(beside);
    // Something is mounted there, or the folder lets nobody but the file's owner replace it.
    if (copied && (error == EBUSY || error == EPERM || error == EACCES)) return copy(from, to, to);
    errno = error;
    // Only a failed rename is reported here. After a failed copy the result is false without a
    // further warning.
    return copied && fail(from, to);
}
