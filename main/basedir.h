/* What scripts do to files by their names, within the folders that open_basedir allows.

   A path that has been checked can lead elsewhere a moment later, when another request puts a link into it. So these functions check it once more,
   take hold of its folder without following any link, and go on from there. Without open_basedir they are the system's own.

   They fail with errno, as those do: EPERM, without a warning, for what is not allowed. Whoever wants one calls qel_check_open_basedir() before. */
#pragma once

#include <dirent.h>
#include <glob.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/types.h>
#include <utime.h>

/// For whoever still has to tell how a call before it has failed.
void close_keeping_errno(int file);

namespace basedir {

/// Whether there is anything that is not allowed.
bool is_set();

int open(const char* path, int flags, mode_t mode = 0);
int stat(const char* path, struct stat* buffer);
int lstat(const char* path, struct stat* buffer);
int access(const char* path, int mode);
int chmod(const char* path, mode_t mode);
int chown(const char* path, uid_t owner, gid_t group, bool of_link = false);
int utime(const char* path, const utimbuf* times);
int mkdir(const char* path, mode_t mode);
int unlink(const char* path);
int rmdir(const char* path);
int rename(const char* from, const char* to, bool from_anywhere = false);
int link(const char* target, const char* path);
int symlink(const char* text, const char* path);
ssize_t readlink(const char* path, char* buffer, size_t size);
int chdir(const char* path);
DIR* opendir(const char* path);
int statvfs(const char* path, struct statvfs* buffer);
int mkstemp(char* path);
/// The system's, but it fails with GLOB_ABORTED and errno, too, when a folder cannot be opened for want of descriptors, say. The result is to be
/// freed in any case.
int glob(const char* pattern, int flags, glob_t* found);
/// Whether scripts may see a name that it has found: wildcards follow links. With GLOB_NOCHECK that can be the pattern.
bool may_see(const char* match, const char* pattern);

} // namespace basedir
