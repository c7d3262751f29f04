/* The paths that pools name: root opens them, and their folders may belong to the pool's user.

   He must not lead root to a file or folder that is not his, nor keep the master waiting, nor the other pools from starting. So links are followed
   here, one by one: those that only root can put there lead anywhere, those of another user only to what belongs to him, too. */
#include <errno.h>
#include <fcntl.h>
#include <limits.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <string>

#include "main/basedir.h"
#include "sapi/ruk/ruk.h"

namespace {

constexpr int flags = O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC | O_NONBLOCK; // a pipe without a reader is an error
constexpr mode_t mode = 0600;
constexpr int most_links = 40;
constexpr uid_t nobody = -1; // has no files

class path_walk {
    int folder; // where the rest of the path begins
    std::string rest;
    uid_t guide = 0; // whose links have been followed, unless only root can have put them there
    int links = 0;

    void enter(int next)
    {
        close(folder);
        folder = next;
    }

    bool is_in_proc() const
    {
        struct statfs system;
        return !fstatfs(folder, &system) && system.f_type == PROC_SUPER_MAGIC;
    }

    /// What a user has in /proc leads on to whatever he has open.
    bool may_use_folder() const
    {
        struct stat status;
        if (!guide || (!fstat(folder, &status) && status.st_uid == guide && !is_in_proc())) return true;
        errno = EACCES;
        return false;
    }

    int open_file(const char* name) const
    {
        if (!may_use_folder()) return -1;
        const int file = openat(folder, name, flags | O_NOFOLLOW, mode);
        // What a link in /proc leads to may have no path: a pipe, for example.
        return file < 0 && errno == ELOOP && is_in_proc() ? openat(folder, name, flags, mode) : file;
    }

    /// Puts the link's text in the place of its name.
    bool follow(int link, uid_t owner)
    {
        char target[PATH_MAX];
        const ssize_t length = readlinkat(link, "", target, sizeof target);
        if (length <= 0) return false;
        if (++links > most_links || (owner && guide && owner != guide)) {
            errno = ELOOP;
            return false;
        }
        if (owner) guide = owner;
        rest.insert(0, target, static_cast<size_t>(length));
        if (*target == '/') enter(::open("/", O_PATH | O_CLOEXEC));
        return true;
    }

public:
    bool meets_others = false; // who can change where the path leads

    explicit path_walk(const char* path)
        : folder(::open(*path == '/' ? "/" : ".", O_PATH | O_CLOEXEC))
        , rest(path)
    {
    }
    ~path_walk() { close_keeping_errno(folder); }

    /// For appending, or for chroot().
    int open(bool as_log)
    {
        for (;;) {
            rest.erase(0, rest.find_first_not_of('/'));
            if (!as_log && rest.empty()) return may_use_folder() ? fcntl(folder, F_DUPFD_CLOEXEC, 0) : -1;
            const std::string name = rest.substr(0, rest.find('/'));
            rest.erase(0, name.size());
            if (as_log && rest.empty())
                if (const int file = open_file(name.c_str()); file >= 0 || errno != ELOOP) return file;
            const int item = openat(folder, name.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC);
            struct stat place, status;
            if (item < 0 || fstat(folder, &place)) return -1;
            if (fstat(item, &status)) { // a user has mounted something there that he shows to nobody, not even to root
                meets_others = true;
                close(item);
                return -1;
            }
            uid_t owner = status.st_uid;
            // Whoever can write to the folder may have moved root's link here. Where only a group can, as in /var/log, it still leads to folders.
            const mode_t movers = rest.empty() ? S_IWGRP | S_IWOTH : S_IWOTH;
            if (!owner && !S_ISDIR(status.st_mode)) owner = !place.st_uid && place.st_mode & movers ? nobody : place.st_uid;
            if (S_ISLNK(status.st_mode) && place.st_ino == 1 && is_in_proc()) owner = 0; // "self" is the kernel's, but nobody's in a container
            const bool is_open = S_ISDIR(status.st_mode) && status.st_mode & (S_IWGRP | S_IWOTH) && !(status.st_mode & S_ISVTX);
            meets_others = meets_others || owner || is_open;
            if (!S_ISLNK(status.st_mode)) {
                enter(item);
                continue;
            }
            const bool followed = follow(item, owner);
            close(item);
            if (!followed) return -1;
        }
    }
};

} // namespace

int ruk_open_log(const char* path)
{
    if (geteuid()) return open(path, flags, mode); // nobody gains anything
    return path_walk(path).open(true);
}

int ruk_open_pool_folder(const char* path) { return path_walk(path).open(false); }

ruk_firm_path::ruk_firm_path(const char* path)
    : text(path)
{
    const size_t name = text.rfind('/') + 1;
    path_walk walk(text.substr(0, name).c_str());
    folder = walk.open(false);
    if (!geteuid() && walk.meets_others) text = folder < 0 ? "" : "/proc/self/fd/" + std::to_string(folder) + "/" + text.substr(name);
}

ruk_firm_path::~ruk_firm_path()
{
    if (folder >= 0) close_keeping_errno(folder);
}

bool ruk_starts_without(const char* path)
{
    if (geteuid()) return false;
    path_walk walk(path);
    if (const int item = walk.open(false); item >= 0) close(item);
    if (!walk.meets_others) return false;
    ruk_globals.leaves_out = true;
    return true;
}
