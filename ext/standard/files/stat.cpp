/* What the system knows about a file, and changing it: the stat family, owners, rights, times, and space on disks.

   Questions go through the path's wrapper and its cache of the last answer, so one file can be asked several things in a row for one
   system call. Whether a local file can be read, written or run is the system's to say: it is never cached. */
#include <errno.h>
#include <fcntl.h>
#include <grp.h>
#include <pwd.h>
#include <string.h>
#include <strings.h>
#include <sys/statvfs.h>
#include <unistd.h>
#include <utime.h>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/builders.h"
#include "Vorn/api/paths.h"
#include "ext/standard/basic_globals.h"
#include "ext/standard/files/files.h"
#include "main/basedir.h"
#include "main/errors.h"
#include "main/paths.h"
#include "main/services.h"
#include "main/streams/internal.h"

namespace {

// These kinds are about the link and not about its target. Without the link flag that qel_stat()
// derives from this, the system would follow the link, and neither S_IFLNK nor the type "link"
// could ever come up.
constexpr bool asks_for_link(int kind) { return kind == QEL_STAT_TYPE || kind == QEL_STAT_IS_LINK || kind == QEL_STAT_LINK_ARRAY; }
/// These answer false when there is no such file, without a word.
constexpr bool is_quiet(int kind) { return kind >= QEL_STAT_IS_WRITABLE && kind <= QEL_STAT_EXISTS; }

/// The mode for access() that answers a kind, or -1.
int access_mode(int kind)
{
    // F_OK is 0, so "no such question" has to be -1, and callers must test for mode >= 0 and not
    // for a mode that is non-zero.
    switch (kind) {
    case QEL_STAT_IS_WRITABLE: return W_OK;
    case QEL_STAT_IS_READABLE: return R_OK;
    case QEL_STAT_IS_EXECUTABLE: return X_OK;
    case QEL_STAT_EXISTS: return F_OK;
    default: return -1;
    }
}

// The real group of the process is compared first, which saves fetching the list of supplementary
// groups in the common case.
bool is_own_group(gid_t group)
{
    if (group == getgid()) return true;
    // With a size of 0, getgroups() writes nothing and only returns how many groups there are,
    // which gives the size for the buffer below.
    const int count = getgroups(0, nullptr);
    if (count <= 0) return false;
    auto* groups = static_cast<gid_t*>(_emalloc(size_t(count) * sizeof(gid_t)));
    // The second call may fail with -1. The loop then does not run, and the answer is false.
    const int found = getgroups(count, groups);
    bool is_member = false;
    for (int index = 0; index < found && !is_member; index++) is_member = groups[index] == group;
    _efree(groups);
    return is_member;
}

/// By the rights that a wrapper reports. `permission`: R_OK, W_OK or X_OK, which are the bits for others.
bool may_access(const struct stat& status, int permission)
{
    // The first class that matches decides alone, as in the kernel: an owner is judged by the
    // owner bits even if the group or others may do more. With mode 0640 and R_OK (4), a member of
    // the group gets shift 3, and 4 << 3 is 040, which is set. Somebody else gets shift 0, and 4
    // is not set in 0640.
    const int shift = status.st_uid == getuid() ? 6 : is_own_group(status.st_gid) ? 3 : 0;
    // The shift binds tighter than the &, so the permission is moved to its class before it is
    // masked.
    return status.st_mode & mode_t(permission) << shift;
}

// The text is a literal and needs no freeing. S_IFMT cuts off the permission bits, which would
// otherwise keep the cases from matching.
const char* type_name(mode_t mode)
{
    switch (mode & S_IFMT) {
    case S_IFIFO: return "fifo";
    case S_IFCHR: return "char";
    case S_IFDIR: return "dir";
    case S_IFBLK: return "block";
    case S_IFREG: return "file";
    case S_IFLNK: return "link";
    case S_IFSOCK: return "socket";
    }
    // Only the type bits are shown, since the rights have no part in the problem. The caller still
    // gets a string, not false.
    qel_error_docref(nullptr, E_NOTICE, "Unknown file type (%d)", int(mode & S_IFMT));
    return "unknown";
}

/// Every value twice: by number, then by name.
void set_stat_array(qval* result, const struct stat& status)
{
    // The order of the rows is visible to scripts, as it gives the numeric keys: "dev" is 0,
    // "size" is 7 and "blocks" is 12. A row put in the middle would shift all that follow.
    const struct {
        const char* name;
        int64_t value;
    } fields[] = {
        { "dev", int64_t(status.st_dev) },
        { "ino", int64_t(status.st_ino) },
        { "mode", status.st_mode },
        { "nlink", int64_t(status.st_nlink) },
        { "uid", status.st_uid },
        { "gid", status.st_gid },
        { "rdev", int64_t(status.st_rdev) },
        { "size", status.st_size },
        { "atime", status.st_atime },
        { "mtime", status.st_mtime },
        { "ctime", status.st_ctime },
        { "blksize", status.st_blksize },
        { "blocks", status.st_blocks },
    };
    // Thirteen fields, each stored twice, make room for 26 elements at once.
    qval_set_new_array(result, 2 * uint32_t(std::size(fields)));
    // Two loops and not one, so that the keys 0 to 12 come first in the array and the names follow
    // as a block.
    for (const auto& field : fields) add_next_index_long(result, field.value);
    for (const auto& field : fields) add_assoc_long(result, field.name, field.value);
}

// The kind is a template parameter, so each row of the function table gets a plain function of its
// own. The length goes along because qel_stat() needs it to find null bytes inside the name.
template <int Kind> void ask(vorn_string* filename, qval* return_value) { qel_stat(filename->val, filename->len, Kind, return_value); }

// When stream_of() yields no stream, return_value is left untouched here.
void fstat_stream(vorn_resource* handle, qval* return_value)
{
    if (qel_stream* stream = files::stream_of(handle)) qel_fstat(stream, return_value);
}

// --- Changing files

/// Local files are changed directly, all others by their wrapper.
bool is_local(const char* filename, qel_stream_wrapper** wrapper)
{
    *wrapper = qel_stream_locate_url_wrapper(filename, nullptr, 0);
    return *wrapper == &qel_plain_files_wrapper && strncasecmp(filename, VORN_LITERAL("file://")) != 0;
}

// What `value` points to depends on the option: an int64_t for rights and numeric owners, the
// characters of a name for owners by name, and a utimbuf or null for touch.
bool change_by_wrapper(qel_stream_wrapper* wrapper, const char* filename, int option, void* value, const char* function)
{
    // The wrapper may be null, when none was found for the name. That ends in the same warning as
    // a wrapper that cannot change metadata.
    if (wrapper && wrapper->wops->stream_metadata)
        return streams::changed(wrapper->wops->stream_metadata(wrapper, filename, option, value, nullptr)) != 0;
    qel_error_docref(nullptr, E_WARNING, "Can not call %s() for a non-standard stream", function);
    return false;
}

/// What a system call has returned, with a warning when it failed.
bool succeeded(int status)
{
    // errno is read here, so the result of the system call has to be passed in directly, with no
    // other call between that could overwrite it.
    if (status != -1) return true;
    qel_error_docref(nullptr, E_WARNING, "%s", strerror(errno));
    return false;
}

// The wrapper gets a pointer to the full 64-bit number, while the local call gets it narrowed to
// mode_t.
bool chmod_file(path filename, int64_t permissions)
{
    qel_stream_wrapper* wrapper;
    if (!is_local(filename, &wrapper)) return change_by_wrapper(wrapper, filename, QEL_STREAM_META_ACCESS, &permissions, "chmod");
    // The check of the allowed directories comes first, and the && keeps the file untouched when
    // it fails.
    return qel_check_open_basedir(filename) == 0 && succeeded(basedir::chmod(filename, mode_t(permissions)));
}

// One body serves four script functions. IsGroup chooses which of the two ids is changed and how
// names are looked up. OfLink is handed to the local chown call.
template <bool IsGroup, bool OfLink> bool change_owner(path filename, qval* owner)
{
    const bool is_name = owner->type == QVAL_TYPE_STRING;
    qel_stream_wrapper* wrapper;
    if (!is_local(filename, &wrapper)) {
        constexpr int by_name = IsGroup ? QEL_STREAM_META_GROUP_NAME : QEL_STREAM_META_OWNER_NAME;
        constexpr int by_number = IsGroup ? QEL_STREAM_META_GROUP : QEL_STREAM_META_OWNER;
        // A name is passed on unresolved, since the users of a remote system need not be those of
        // this machine. The option chosen beside it tells the wrapper whether to read characters
        // or a number.
        void* value = is_name ? static_cast<void*>(owner->str->val) : &owner->lval;
        return change_by_wrapper(wrapper, filename, is_name ? by_name : by_number, value, IsGroup ? "chgrp" : "chown");
    }
    // One variable takes either kind of id. Its address fits both lookups only because id_t, uid_t
    // and gid_t are the same type on the platform.
    id_t id = is_name ? 0 : id_t(owner->lval);
    // A failed lookup must end here: id would still be 0, which is root.
    if (is_name && (IsGroup ? qel_get_gid_by_name(owner->str->val, &id) : qel_get_uid_by_name(owner->str->val, &id)) != 0) {
        qel_error_docref(nullptr, E_WARNING, "Unable to find %s for %s", IsGroup ? "gid" : "uid", owner->str->val);
        return false;
    }
    if (qel_check_open_basedir(filename) != 0) return false;
    // An id of -1 tells chown() to leave that one as it is. Changing the group to 100 thus passes
    // (-1, 100).
    const uid_t user = IsGroup ? uid_t(-1) : id;
    const gid_t group = IsGroup ? id : gid_t(-1);
    return succeeded(basedir::chown(filename, user, group, OfLink));
}

/// True when the file exists then. It is not emptied: somebody else may be filling it.
bool create_if_missing(const char* filename)
{
    // If another process creates the file between this test and the open, O_CREAT without O_EXCL
    // simply opens it, and the result is still true.
    if (basedir::access(filename, F_OK) == 0) return true;
    // The umask takes its bits from 0666: with 022 the new file gets 0644.
    const int descriptor = basedir::open(filename, O_WRONLY | O_CREAT, 0666);
    if (descriptor >= 0) return close(descriptor), true;
    qel_error_docref(nullptr, E_WARNING, "Unable to create file %s because %s", filename, strerror(errno));
    return false;
}

// Without times the file gets the current time. With only a modification time, that serves for
// both.
bool touch(path filename, std::optional<int64_t> modified, std::optional<int64_t> accessed)
{
    if (!filename.string->len) return false;
    // An access time alone is refused, because utime() sets both times together and there would be
    // no value for the other.
    if (!modified && accessed) {
        vorn_argument_value_error(2, "cannot be null when argument #3 ($atime) is an integer");
        return false;
    }
    // The access time comes first in utimbuf. With a modification time of 100 and no access time
    // this gives { 100, 100 }. When both are missing the zeros are never used, as `times` is null
    // then.
    utimbuf given = { accessed.value_or(modified.value_or(0)), modified.value_or(0) };
    utimbuf* times = modified ? &given : nullptr;
    qel_stream_wrapper* wrapper;
    if (!is_local(filename, &wrapper)) {
        // A wrapper without metadata support can still serve a touch without times, by opening the
        // file and closing it again. If times were given, change_by_wrapper() reports that they
        // cannot be set.
        const bool only_creates = !times && !(wrapper && wrapper->wops->stream_metadata);
        if (!only_creates) return change_by_wrapper(wrapper, filename, QEL_STREAM_META_TOUCH, times, "touch");
        qel_stream* stream = _qel_stream_open_wrapper_ex(filename, "c", QEL_OPEN_REPORT_ERRORS, nullptr, nullptr);
        if (stream) files::close(stream);
        return stream != nullptr;
    }
    // The file has to exist before its times are set, since utime() fails on a missing one.
    if (qel_check_open_basedir(filename) != 0 || !create_if_missing(filename)) return false;
    if (basedir::utime(filename, times) == 0) return true;
    qel_error_docref(nullptr, E_WARNING, "Utime failed: %s", strerror(errno));
    return false;
}

// --- Disks and caches

template <fsblkcnt_t statvfs::*Blocks> std::optional<double> disk_space(path directory)
{
    char absolute[VORN_MAX_PATH];
    // The path is made absolute first, so that the check and the question to the system are about
    // the same name.
    if (!expand_filepath(directory, absolute) || qel_check_open_basedir(absolute) != 0) return {};
    struct statvfs disk;
    if (!succeeded(basedir::statvfs(absolute, &disk))) return {};
    // The counts are in units of f_frsize, with f_bsize standing in where that is 0. Both are
    // turned into double before multiplying, so large disks cannot overflow an integer: 1000
    // blocks of 4096 bytes give 4096000.0. f_blocks counts the whole disk, f_bavail what is left
    // to ordinary users.
    return double(disk.*Blocks) * double(disk.f_frsize ? disk.f_frsize : disk.f_bsize);
}

void clear_stat_cache(vorn_execute_data* frame, bool clear_realpath_cache, path filename)
{
    // The number of arguments decides, not the text of the name, because the default filename
    // looks the same as one that was passed.
    const bool one_file = vorn_frame_num_args(frame) > 1;
    qel_clear_stat_cache(clear_realpath_cache, one_file ? filename.string->val : nullptr, filename.string->len);
}

// Builds a fresh array keyed by the path that was looked up. The caller takes it over.
vorn_array* list_realpath_cache()
{
    qval list;
    qval_set_new_array(&list, 0);
    realpath_cache_entry** buckets = realpath_cache_get_buckets();
    // Each bucket heads a chain of entries, so the inner loop follows `next` to the end, and empty
    // buckets are skipped by its condition.
    for (int64_t index = 0; index < realpath_cache_max_buckets(); index++)
        for (const realpath_cache_entry* cached = buckets[index]; cached; cached = cached->next) {
            qval entry;
            qval_set_new_array(&entry, 4);
            // The key is unsigned, script integers are signed. A key above INT64_MAX would turn
            // negative, so it is shown as a float, at the price of its lowest digits.
            if (cached->key <= uint64_t(INT64_MAX))
                add_assoc_long(&entry, "key", int64_t(cached->key));
            else
                add_assoc_double(&entry, "key", double(cached->key));
            add_assoc_bool(&entry, "is_dir", cached->is_dir);
            add_assoc_stringl(&entry, "realpath", cached->realpath, cached->realpath_len);
            add_assoc_long(&entry, "expires", cached->expires);
            vorn_hash_str_update(list.arr, cached->path, cached->path_len, &entry);
        }
    return list.arr;
}

// The pointer is cleared before the memory is released, so it never points to freed memory. A path
// that is already null is fine.
void forget(char** path)
{
    char* old = *path;
    *path = nullptr;
    if (old) _efree(old);
}

} // namespace

void qel_stat(const char* filename, size_t length, int kind, qval* return_value)
{
    // The answer is false from the start, so each early return below needs only to decide about a
    // warning.
    qval_set_bool(return_value, false);
    if (!length) return;
    // C functions stop at the first null byte: a name of "a", null, "b" would be answered for the
    // file "a".
    if (memchr(filename, 0, length)) {
        if (!is_quiet(kind)) qel_error_docref(nullptr, E_WARNING, "Filename contains null byte");
        return;
    }
    const char* local;
    const int mode = access_mode(kind);
    if (qel_stream_locate_url_wrapper(filename, &local, 0) == &qel_plain_files_wrapper) {
        // Outside the allowed directories the answer is false for every kind, even for the ones
        // that only ask whether a file exists.
        if (qel_check_open_basedir(local) != 0) return;
        // The system judges the rights here, with all that the mode bits do not show, such as a
        // file system mounted read-only.
        if (mode >= 0) return qval_set_bool(return_value, basedir::access(local, mode) == 0);
    }

    struct stat status;
    // The flags are independent. An lstat array, for example, asks for the link and still warns on
    // failure when its kind is not a quiet one.
    const int flags = (asks_for_link(kind) ? QEL_STREAM_URL_STAT_LINK : 0) | (is_quiet(kind) ? QEL_STREAM_URL_STAT_QUIET : 0);
    if (_qel_stream_stat_path(filename, flags, &status, file_globals.default_context) != 0) {
        if (is_quiet(kind)) return;
        // The name may be a URL with a password, which must not get into a message. It is stripped
        // from a copy, as the caller's string is const.
        char* shown = qel_strip_url_passwd(_estrdup(filename));
        qel_error_docref(nullptr, E_WARNING, "%sstat failed for %s", asks_for_link(kind) ? "L" : "", shown);
        _efree(shown);
        return;
    }
    // The type is a number within S_IFMT and not a set of flags, so it has to be compared whole:
    // S_IFSOCK contains the bits of S_IFREG.
    const auto is = [&](mode_t type) { qval_set_bool(return_value, (status.st_mode & S_IFMT) == type); };
    switch (kind) {
    case QEL_STAT_PERMISSIONS: return qval_set_int(return_value, status.st_mode);
    case QEL_STAT_INODE: return qval_set_int(return_value, int64_t(status.st_ino));
    case QEL_STAT_SIZE: return qval_set_int(return_value, status.st_size);
    case QEL_STAT_OWNER: return qval_set_int(return_value, status.st_uid);
    case QEL_STAT_GROUP: return qval_set_int(return_value, status.st_gid);
    case QEL_STAT_ACCESSED: return qval_set_int(return_value, status.st_atime);
    case QEL_STAT_MODIFIED: return qval_set_int(return_value, status.st_mtime);
    case QEL_STAT_CHANGED: return qval_set_int(return_value, status.st_ctime);
    case QEL_STAT_TYPE: return qval_set_text(return_value, type_name(status.st_mode));
    // Only files of other wrappers get here, since plain files were answered by access() above.
    // `mode` is never -1 for these three kinds.
    case QEL_STAT_IS_WRITABLE:
    case QEL_STAT_IS_READABLE:
    case QEL_STAT_IS_EXECUTABLE: return qval_set_bool(return_value, may_access(status, mode));
    case QEL_STAT_IS_FILE: return is(S_IFREG);
    case QEL_STAT_IS_DIRECTORY: return is(S_IFDIR);
    case QEL_STAT_IS_LINK: return is(S_IFLNK);
    // The stat call has succeeded, and that is the whole answer.
    case QEL_STAT_EXISTS: return qval_set_bool(return_value, true);
    case QEL_STAT_LINK_ARRAY:
    case QEL_STAT_ARRAY: return set_stat_array(return_value, status);
    }
    // Reached only by a kind that has no case above. The result is still the false set at the
    // start.
    qel_error_docref(nullptr, E_WARNING, "Didn't understand stat call");
}

// Asks the open stream itself and not a path, so a file that was renamed since is still the one
// described. Failure gives false without a warning from here.
void qel_fstat(qel_stream* stream, qval* return_value)
{
    struct stat status;
    if (_qel_stream_stat(stream, &status) == 0)
        set_stat_array(return_value, status);
    else
        qval_set_bool(return_value, false);
}

// Hands out pointers to the slots themselves, so that a caller can replace what is remembered.
// Links have a pair of their own, because stat and lstat give different answers for the same path.
cached_stat stat_cache(int flags)
{
    if (flags & QEL_STREAM_URL_STAT_LINK) return { &basic_globals.lstat_path, &basic_globals.lstat_buffer };
    return { &basic_globals.stat_path, &basic_globals.stat_buffer };
}

// Both remembered paths are dropped whatever the filename is. The name only narrows what is
// removed from the realpath cache, and without clear_realpath_cache it has no effect. The stat
// buffers keep their old contents.
void qel_clear_stat_cache(bool clear_realpath_cache, const char* filename, size_t length)
{
    forget(&basic_globals.stat_path);
    forget(&basic_globals.lstat_path);
    if (!clear_realpath_cache) return;
    if (filename)
        realpath_cache_del(filename, length);
    else
        realpath_cache_clean();
}

// Returns 0, or -1 with *uid left as it was. The record belongs to the C library and may be
// overwritten by the next lookup, so only the number is copied out.
int qel_get_uid_by_name(const char* name, uid_t* uid)
{
    const passwd* user = getpwnam(name);
    if (!user) return -1;
    *uid = user->pw_uid;
    return 0;
}

// Works like qel_get_uid_by_name(), but on the group database: *gid is written only on success.
int qel_get_gid_by_name(const char* name, gid_t* gid)
{
    const group* found = getgrnam(name);
    if (!found) return -1;
    *gid = found->gr_gid;
    return 0;
}

// The paths are overwritten and not released through forget(), which would free memory that is no
// longer theirs.
int qel_filestat_request_startup(int, int)
{
    basic_globals.stat_path = basic_globals.lstat_path = nullptr; // request memory of an earlier request
    return 0;
}

// Frees the remembered paths while the memory of the request still exists. The realpath cache is
// left alone, so its entries are not lost with the request.
int qel_filestat_request_shutdown(int, int)
{
    qel_clear_stat_cache(false, nullptr, 0);
    return 0;
}

/* clang-format off */
extern constexpr vorn_function_entry stat_functions[] = {
    fn<"fileperms(string $filename): int|false", ask<QEL_STAT_PERMISSIONS>>,
    fn<"fileinode(string $filename): int|false", ask<QEL_STAT_INODE>>,
    fn<"filesize(string $filename): int|false", ask<QEL_STAT_SIZE>>,
    fn<"fileowner(string $filename): int|false", ask<QEL_STAT_OWNER>>,
    fn<"filegroup(string $filename): int|false", ask<QEL_STAT_GROUP>>,
    fn<"fileatime(string $filename): int|false", ask<QEL_STAT_ACCESSED>>,
    fn<"filemtime(string $filename): int|false", ask<QEL_STAT_MODIFIED>>,
    fn<"filectime(string $filename): int|false", ask<QEL_STAT_CHANGED>>,
    fn<"filetype(string $filename): string|false", ask<QEL_STAT_TYPE>>,
    fn<"is_writable(string $filename): bool", ask<QEL_STAT_IS_WRITABLE>>,
    fn<"is_writeable(string $filename): bool", ask<QEL_STAT_IS_WRITABLE>>,
    fn<"is_readable(string $filename): bool", ask<QEL_STAT_IS_READABLE>>,
    fn<"is_executable(string $filename): bool", ask<QEL_STAT_IS_EXECUTABLE>>,
    fn<"is_file(string $filename): bool", ask<QEL_STAT_IS_FILE>>,
    fn<"is_dir(string $filename): bool", ask<QEL_STAT_IS_DIRECTORY>>,
    fn<"is_link(string $filename): bool", ask<QEL_STAT_IS_LINK>>,
    fn<"file_exists(string $filename): bool", ask<QEL_STAT_EXISTS>>,
    fn<"lstat(string $filename): array|false", ask<QEL_STAT_LINK_ARRAY>>,
    fn<"stat(string $filename): array|false", ask<QEL_STAT_ARRAY>>,
    fn<"fstat($stream): array|false", fstat_stream>,
    fn<"chmod(string $filename, int $permissions): bool", chmod_file>,
    fn<"chown(string $filename, string|int $user): bool", change_owner<false, false>>,
    fn<"lchown(string $filename, string|int $user): bool", change_owner<false, true>>,
    fn<"chgrp(string $filename, string|int $group): bool", change_owner<true, false>>,
    fn<"lchgrp(string $filename, string|int $group): bool", change_owner<true, true>>,
    fn<"touch(string $filename, ?int $mtime = null, ?int $atime = null): bool", touch>,
    fn<"disk_total_space(string $directory): float|false", disk_space<&statvfs::f_blocks>>,
    fn<"disk_free_space(string $directory): float|false", disk_space<&statvfs::f_bavail>>,
    fn<"diskfreespace(string $directory): float|false", disk_space<&statvfs::f_bavail>>,
    fn<"clearstatcache(bool $clear_realpath_cache = false, string $filename = \"\"): void", clear_stat_cache>,
    fn<"realpath_cache_size(): int", realpath_cache_size>,
    fn<"realpath_cache_get(): array", list_realpath_cache>,
    {},
};
/* clang-format on */
