/* The save handler "files": each session is a file "sess_ID" with the session's text and nothing else.

   Unless "session.save_path" was changed, each user of the machine has a folder of their own: names of files are ids, which let whoever sees them
   into the sessions. Otherwise it is a folder, or "DEPTH;FOLDER" or "DEPTH;MODE;FOLDER": files are spread over sub-folders named after the id's first
   characters, which have to exist, and new files get the mode. From the first read or write to the close the file is locked, so the requests
   of one session come one after the other.
   A warning's handler may end the session, and this state with it: whoever warns returns at once. */
#include <dirent.h>
#include <errno.h>
#include <fcntl.h>
#include <limits.h>
#include <stdlib.h>
#include <string.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <time.h>
#include <unistd.h>

#include <algorithm>

#include "ext/session/running_session.h"
#include "main/basedir.h"
#include "main/folders.h"
#include "main/format.h"
#include "main/paths.h"
#include "main/processes.h"

using namespace sessions;

namespace {

struct ps_files_data {
    vorn_string* last_id; // whose file is open, or null
    char* base_dir;
    size_t depth;
    size_t size; // of the open file
    int file_mode;
    int fd; // -1: none
};
ps_files_data* state_of(void** data) { return static_cast<ps_files_data*>(*data); }

/// Ids become names of files: nothing but their own alphabet may get there, and no more than fits.
bool is_valid(const vorn_string* id)
{
    return strlen(id->val) == id->len && id->len + strlen("sess_") <= NAME_MAX && qel_session_valid_key(id->val) == 0;
}

void close_file(ps_files_data* files)
{
    if (files->fd >= 0) close(files->fd);
    files->fd = -1;
    replace_string(files->last_id, nullptr);
}

int files_close(void** data)
{
    ps_files_data* files = state_of(data);
    *data = nullptr;
    if (!files) return 0;
    close_file(files);
    _efree(files->base_dir);
    _efree(files);
    return 0;
}

int refuse_part(const char* which)
{
    vorn_error(E_WARNING, "The %s parameter in session.save_path is invalid", which);
    return -1;
}

/// Makes a folder for the process's user alone unless it is there. False when it cannot be had, or somebody else has made it.
bool make_own(const char* folder)
{
    struct stat status;
    mkdir(folder, 0700);
    return lstat(folder, &status) == 0 && S_ISDIR(status.st_mode) && status.st_uid == geteuid();
}

/// Where the user's sessions lie when no setting says so: in the folder that the installation has made, or before it among temporary files.
bool find_own_folder(char (&folder)[VORN_MAX_PATH])
{
    ap_qel_snprintf(folder, sizeof folder, "%s/%u", QEL_SESSION_DIR, geteuid());
    if (make_own(folder)) return true;
    const char* temporary = qel_get_temporary_directory();
    if (qel_check_open_basedir(temporary) != 0) return false;
    ap_qel_snprintf(folder, sizeof folder, "%s/qel-sessions-%u", temporary, geteuid());
    if (make_own(folder)) return true;
    qel_error_docref(nullptr, E_WARNING, "The folder %s cannot be made, or belongs to somebody else", folder);
    return false;
}

int files_open(void** data, const char* save_path, const char*)
{
    char own_folder[VORN_MAX_PATH];
    if (strcmp(save_path, QEL_SESSION_DIR) == 0) {
        if (!find_own_folder(own_folder)) return -1;
        save_path = own_folder;
    } else if (!*save_path) {
        save_path = qel_get_temporary_directory();
        if (qel_check_open_basedir(save_path) != 0) return -1;
    }
    unsigned long depth = 0;
    long mode = 0600;
    if (const char* separator = strchr(save_path, ';')) {
        errno = 0;
        depth = strtoul(save_path, nullptr, 10);
        if (errno == ERANGE) return refuse_part("first");
        if (const char* second = strchr(separator + 1, ';')) {
            errno = 0;
            mode = strtol(separator + 1, nullptr, 8);
            if (errno == ERANGE || mode < 0 || mode > 07777) return refuse_part("second");
            separator = second;
        }
        save_path = separator + 1;
    }
    auto* files = static_cast<ps_files_data*>(_emalloc(sizeof(ps_files_data)));
    *files = { nullptr, _estrdup(save_path), depth, 0, int(mode), -1 };
    files_close(data);
    *data = files;
    return 0;
}

/// The file of an id. False when the id is too short or the path too long.
struct file_path {
    char text[VORN_MAX_PATH];
    bool build(const ps_files_data* files, const vorn_string* id)
    {
        if (!files || id->len <= files->depth || !is_valid(id)) return false;
        const size_t base_length = strlen(files->base_dir);
        if (base_length + 2 * files->depth + id->len + 11 > sizeof text) return false;
        char* end = static_cast<char*>(mempcpy(text, files->base_dir, base_length));
        *end++ = '/';
        for (size_t level = 0; level < files->depth; level++) {
            *end++ = id->val[level];
            *end++ = '/';
        }
        end = stpcpy(end, "sess_");
        memcpy(end, id->val, id->len + 1);
        return true;
    }
};

/// Files of other users are not to be trusted, unless the superuser made them or reads them.
bool has_proper_owner(int fd)
{
    struct stat status;
    return fstat(fd, &status) == 0 && (status.st_uid == 0 || status.st_uid == getuid() || status.st_uid == geteuid() || getuid() == 0);
}

/// Whether an open file has been removed: by whoever had the lock before, or as expired. What is written there is lost.
bool is_removed(int fd)
{
    struct stat status;
    return fstat(fd, &status) == 0 && status.st_nlink == 0;
}

/// Opens and locks the id's file unless it is open already. False after a warning.
bool files_open_locked(void** data, vorn_string* id)
{
    ps_files_data* files = state_of(data);
    if (!files) return false;
    if (files->fd >= 0 && files->last_id && vorn_string_equals(files->last_id, id) && !is_removed(files->fd)) return true;
    close_file(files);
    if (!is_valid(id)) {
        qel_error_docref(nullptr, E_WARNING,
            "Session ID is too long or contains illegal characters. Only the A-Z, a-z, 0-9, \"-\", and \",\" characters are allowed");
        return false;
    }
    file_path path;
    if (!path.build(files, id)) {
        qel_error_docref(nullptr, E_WARNING,
            "Failed to create session data file path. Too short session ID, invalid save_path or path length exceeds %d characters", VORN_MAX_PATH);
        return false;
    }
    int fd, tries = 0; // some file systems count no names at all
    do {
        close_file(files);
        constexpr int flags = O_RDWR | O_CREAT | O_NOFOLLOW | O_CLOEXEC;
        const auto mode = mode_t(files->file_mode);
        fd = limits_save_path ? basedir::open(path.text, flags, mode) : open(path.text, flags, mode);
        if (fd < 0) {
            const int error = errno;
            qel_error_docref(nullptr, E_WARNING, "open(%s, O_RDWR) failed: %s (%d)", path.text, strerror(error), error);
            return false;
        }
        if (!has_proper_owner(fd)) {
            close(fd);
            qel_error_docref(nullptr, E_WARNING, "Session data file is not created by your uid");
            return false;
        }
        files->fd = fd;
        // A signal's handler can end this session, too.
        const bool is_interrupted = processes::wait_within([=] { return flock(fd, LOCK_EX); }) != 0 && errno == EINTR;
        if (is_interrupted || state_of(data) != files || files->fd != fd) return false;
    } while (is_removed(fd) && ++tries < 100);
    files->last_id = vorn_string_init(id->val, id->len, false);
    struct stat status;
    files->size = fstat(fd, &status) == 0 ? size_t(status.st_size) : 0;
    return true;
}

int files_read(void** data, vorn_string* id, vorn_string** value, int64_t)
{
    ps_files_data* files = state_of(data);
    if (!files_open_locked(data, id)) return -1;
    struct stat status;
    if (fstat(files->fd, &status) != 0) return -1;
    files->size = size_t(status.st_size);
    *value = vorn_empty_string;
    if (!files->size) return 0;
    string_ref text(vorn_string_alloc(files->size, false));
    const ssize_t length = pread(files->fd, text->val, text->len, 0);
    const int error = errno;
    if (length == ssize_t(text->len)) {
        text->val[text->len] = 0;
        *value = text.give_away();
        return 0;
    }
    if (length < 0)
        qel_error_docref(nullptr, E_WARNING, "Read failed: %s (%d)", strerror(error), error);
    else
        qel_error_docref(nullptr, E_WARNING, "Read returned less bytes than requested");
    return -1;
}

int files_write(void** data, vorn_string* id, vorn_string* value, int64_t)
{
    ps_files_data* files = state_of(data);
    if (!files_open_locked(data, id)) return -1;
    // What is stored stays whole as long as writing can fail: so first comes what needs more room, and the file is cut at the end.
    ssize_t length = 0;
    const auto write = [&](size_t from, size_t to) {
        if (from < to) length = pwrite(files->fd, value->val + from, to - from, off_t(from));
        return from >= to || length == ssize_t(to - from);
    };
    if (write(files->size, value->len) && write(0, std::min(files->size, value->len))
        && (value->len >= files->size || (length = ftruncate(files->fd, off_t(value->len))) == 0)
        && (length = qel_is_stored(files->fd) ? 0 : -1) == 0) {
        files->size = value->len;
        return 0;
    }
    const int error = errno;
    [[maybe_unused]] const int restored = value->len > files->size ? ftruncate(files->fd, off_t(files->size)) : 0;
    if (length < 0)
        qel_error_docref(nullptr, E_WARNING, "Write failed: %s (%d)", strerror(error), error);
    else
        qel_error_docref(nullptr, E_WARNING, "Write wrote less bytes than requested");
    return -1;
}

int files_destroy(void** data, vorn_string* id)
{
    ps_files_data* files = state_of(data);
    file_path path;
    if (!path.build(files, id)) return -1;
    if (files->fd < 0) return 0;
    const int result = (limits_save_path ? basedir::unlink : unlink)(path.text) != 0 && access(path.text, F_OK) == 0 ? -1 : 0;
    close_file(files); // whoever waits for the lock finds the file gone
    return result;
}

int64_t ps_files_cleanup_dir(const char* folder, int64_t max_lifetime)
{
    DIR* entries = (limits_save_path ? basedir::opendir : opendir)(folder);
    if (!entries) {
        const int error = errno;
        qel_error_docref(nullptr, E_NOTICE, "ps_files_cleanup_dir: opendir(%s) failed: %s (%d)", folder, strerror(error), error);
        return 0;
    }
    const time_t now = time(nullptr);
    int64_t count = 0;
    while (const dirent* entry = readdir(entries)) {
        struct stat status;
        if (strncmp(entry->d_name, VORN_LITERAL("sess_")) != 0 || fstatat(dirfd(entries), entry->d_name, &status, 0) != 0) continue;
        if (now - status.st_mtime <= max_lifetime) continue;
        if (unlinkat(dirfd(entries), entry->d_name, 0) == 0) count++;
    }
    closedir(entries);
    return count;
}

int64_t files_gc(void** data, int64_t max_lifetime, int64_t* count)
{
    const ps_files_data* files = state_of(data);
    return *count = files && files->depth == 0 ? ps_files_cleanup_dir(files->base_dir, max_lifetime) : -1;
}

int files_id_exists(void** data, vorn_string* id)
{
    file_path path;
    struct stat status;
    return id && path.build(state_of(data), id) && stat(path.text, &status) == 0 ? 0 : -1;
}

vorn_string* files_create_sid(void** data)
{
    for (int tries = 0; tries < 4; tries++) {
        string_ref id(qel_session_create_id(data));
        if (!id || files_id_exists(data, id) != 0) return id.give_away();
    }
    return nullptr;
}

int files_update_timestamp(void** data, vorn_string* id, vorn_string* value, int64_t max_lifetime)
{
    file_path path;
    if (!path.build(state_of(data), id)) return -1;
    return utimensat(AT_FDCWD, path.text, nullptr, 0) == 0 ? 0 : files_write(data, id, value, max_lifetime);
}

} // namespace

bool sessions::files_can_hold(void** data, const vorn_string* id)
{
    file_path path;
    return path.build(state_of(data), id);
}

bool sessions::files_are_away(void** data) { return access(state_of(data)->base_dir, X_OK) != 0; }

void qel_session_make_folder(uid_t user, gid_t group)
{
    char path[VORN_MAX_PATH];
    ap_qel_snprintf(path, sizeof path, "%s/%u", QEL_SESSION_DIR, user);
    struct stat status;
    if (lstat(path, &status) == 0 && S_ISDIR(status.st_mode) && status.st_uid == user) return;
    // Whoever has taken the name may hold that folder open: a fresh one comes in its place. rename() replaces only an empty folder.
    char fresh[] = QEL_SESSION_DIR "/XXXXXX";
    if (!mkdtemp(fresh)) return;
    if (lchown(fresh, user, group) != 0 || (rename(fresh, path) != 0 && renameat2(AT_FDCWD, fresh, AT_FDCWD, path, RENAME_EXCHANGE) != 0))
        rmdir(fresh);
}

const ps_module sessions::files_handler = { "files", files_open, files_close, files_read, files_write, files_destroy, files_gc, files_create_sid,
    files_id_exists, files_update_timestamp };
