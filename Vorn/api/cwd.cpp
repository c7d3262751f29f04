/* The working directory that belongs to the request, and file functions that resolve their path against it. */
#include <errno.h>
#include <fcntl.h>
#include <stdarg.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

#include "Vorn/api/paths.h"
#include "Vorn/base/smart_str.h"

namespace {

virtual_cwd_state process_cwd; // as found at start-up; system memory

void release(virtual_cwd_state* state)
{
    if (state->path) _efree(state->path);
    *state = {};
}

virtual_cwd_state copy(const virtual_cwd_state& state) { return { _estrdup(state.path ? state.path : ""), state.length }; }

int virtual_dir_check(const virtual_cwd_state* state)
{
    struct stat status;
    return stat(state->path, &status) == 0 && S_ISDIR(status.st_mode) ? 0 : 1;
}
int virtual_file_check(const virtual_cwd_state* state)
{
    struct stat status;
    return stat(state->path, &status) == 0 && S_ISREG(status.st_mode) ? 0 : 1;
}

/// call(resolved path), or `failure` when it cannot be resolved.
template <typename Result, typename Call> Result with_path(const char* path, int mode, Result failure, Call call)
{
    virtual_cwd_state state = copy(virtual_cwd_globals.cwd);
    const Result result = virtual_file_ex(&state, path, nullptr, mode) == 0 ? call(state.path) : failure;
    const int error = errno;
    release(&state);
    errno = error;
    return result;
}

} // namespace

// --- Life

void virtual_cwd_startup()
{
    char path[VORN_MAX_PATH];
    if (!getcwd(path, sizeof path)) *path = 0;
    process_cwd = { strdup(path), strlen(path) };
    virtual_cwd_globals = {};
    virtual_cwd_globals.cache_ttl = 120;
    virtual_cwd_activate();
}

void virtual_cwd_shutdown()
{
    realpath_cache_clean();
    free(process_cwd.path);
    process_cwd = {};
}

int virtual_cwd_activate()
{
    if (!virtual_cwd_globals.cwd.path) virtual_cwd_globals.cwd = copy(process_cwd);
    return 0;
}

int virtual_cwd_deactivate()
{
    release(&virtual_cwd_globals.cwd);
    return 0;
}

// --- The directory

char* virtual_getcwd_ex(size_t* length)
{
    const virtual_cwd_state& cwd = virtual_cwd_globals.cwd;
    *length = cwd.path && !cwd.length ? 1 : cwd.length;
    return cwd.path ? _estrdup(cwd.length ? cwd.path : "/") : nullptr;
}

char* virtual_getcwd(char* buffer, size_t size)
{
    size_t length;
    char* path = virtual_getcwd_ex(&length);
    if (!buffer || !path) return path;
    const bool fits = length < size;
    if (fits)
        memcpy(buffer, path, length + 1);
    else
        errno = ERANGE;
    _efree(path);
    return fits ? buffer : nullptr;
}

int virtual_chdir(const char* path) { return virtual_file_ex(&virtual_cwd_globals.cwd, path, virtual_dir_check, PATH_MODE_STRICT) ? -1 : 0; }

int virtual_chdir_file(const char* path, int (*change)(const char* path))
{
    if (!*path) return 1;
    const char* slash = strrchr(path, '/');
    if (!slash) {
        errno = ENOENT;
        return -1;
    }
    char folder[VORN_MAX_PATH];
    const size_t length = slash == path ? 1 : size_t(slash - path);
    if (length >= sizeof folder) {
        errno = ENAMETOOLONG;
        return -1;
    }
    memcpy(folder, path, length);
    folder[length] = 0;
    return change(folder);
}

char* virtual_realpath(const char* path, char* buffer)
{
    return with_path(path, PATH_MODE_STRICT, static_cast<char*>(nullptr), [=](const char* resolved) { return strcpy(buffer, resolved); });
}

int virtual_filepath_ex(const char* path, char** result, virtual_verify_path verify)
{
    virtual_cwd_state state = copy(virtual_cwd_globals.cwd);
    const int status = virtual_file_ex(&state, path, verify, PATH_MODE_LENIENT);
    *result = state.path;
    return status;
}
int virtual_filepath(const char* path, char** result) { return virtual_filepath_ex(path, result, virtual_file_check); }

// --- Files

FILE* virtual_fopen(const char* path, const char* mode)
{
    if (!*path) return nullptr;
    return with_path(path, PATH_MODE_LEXICAL, static_cast<FILE*>(nullptr), [=](const char* resolved) { return fopen(resolved, mode); });
}
DIR* virtual_opendir(const char* path) { return with_path(path, PATH_MODE_STRICT, static_cast<DIR*>(nullptr), opendir); }

/// The calls that return 0 or -1.
#define FILE_CALL(function, parameters, mode, call)                                   \
    int function parameters                                                           \
    {                                                                                 \
        return with_path(path, mode, -1, [&](const char* resolved) { return call; }); \
    }
FILE_CALL(virtual_access, (const char* path, int mode), PATH_MODE_STRICT, access(resolved, mode))
FILE_CALL(virtual_utime, (const char* path, utimbuf* times), PATH_MODE_STRICT, utime(resolved, times))
FILE_CALL(virtual_chmod, (const char* path, mode_t mode), PATH_MODE_STRICT, chmod(resolved, mode))
FILE_CALL(virtual_chown, (const char* path, uid_t owner, gid_t group, int link), PATH_MODE_STRICT,
    link ? lchown(resolved, owner, group) : chown(resolved, owner, group))
FILE_CALL(virtual_creat, (const char* path, mode_t mode), PATH_MODE_LENIENT, creat(resolved, mode))
FILE_CALL(virtual_stat, (const char* path, struct stat* buffer), PATH_MODE_STRICT, stat(resolved, buffer))
FILE_CALL(virtual_lstat, (const char* path, struct stat* buffer), PATH_MODE_LEXICAL, lstat(resolved, buffer))
FILE_CALL(virtual_unlink, (const char* path), PATH_MODE_LEXICAL, unlink(resolved))
FILE_CALL(virtual_mkdir, (const char* path, mode_t mode), PATH_MODE_LENIENT, mkdir(resolved, mode))
FILE_CALL(virtual_rmdir, (const char* path), PATH_MODE_LEXICAL, rmdir(resolved))
#undef FILE_CALL

int virtual_open(const char* path, int flags, ...)
{
    mode_t mode = 0;
    if (flags & O_CREAT) {
        va_list arguments;
        va_start(arguments, flags);
        mode = va_arg(arguments, mode_t);
        va_end(arguments);
    }
    return with_path(path, PATH_MODE_LENIENT, -1, [=](const char* resolved) { return open(resolved, flags, mode); });
}

int virtual_rename(const char* old_name, const char* new_name)
{
    return with_path(old_name, PATH_MODE_LEXICAL, -1,
        [=](const char* from) { return with_path(new_name, PATH_MODE_LEXICAL, -1, [=](const char* to) { return rename(from, to); }); });
}

FILE* virtual_popen(const char* command, const char* type)
{
    smart_str line = {};
    smart_str_appends(&line, "cd ");
    if (virtual_cwd_globals.cwd.length) {
        smart_str_appendc(&line, '\'');
        for (const char* c = virtual_cwd_globals.cwd.path; *c; c++)
            if (*c == '\'')
                smart_str_appends(&line, "'\\''");
            else
                smart_str_appendc(&line, *c);
        smart_str_appendc(&line, '\'');
    } else
        smart_str_appendc(&line, '/');
    smart_str_appends(&line, " ; ");
    smart_str_appends(&line, command);
    smart_str_0(&line);
    FILE* pipe = popen(line.s->val, type);
    smart_str_free(&line);
    return pipe;
}
