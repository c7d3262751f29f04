/* Canonical paths, the cache of resolved ones, and a working directory that belongs to the request. */
#pragma once

#include <dirent.h>
#include <stdio.h>
#include <sys/stat.h>
#include <utime.h>

#include "Vorn/base/export.h"

enum { VORN_MAX_PATH = 4096 };

/* How missing components and symbolic links are treated. */
enum {
    PATH_MODE_LEXICAL = 0, /* as text */
    PATH_MODE_LENIENT = 1, /* what does not exist stays as text */
    PATH_MODE_STRICT = 2, /* everything must exist */
};

typedef struct virtual_cwd_state {
    char* path;
    size_t length;
} virtual_cwd_state;

typedef struct realpath_cache_entry {
    uint64_t key;
    char* path;
    char* realpath;
    struct realpath_cache_entry* next;
    int64_t expires;
    uint16_t path_len;
    uint16_t realpath_len;
    uint8_t is_dir : 1;
} realpath_cache_entry;

enum { REALPATH_CACHE_BUCKETS = 1024 };
typedef struct virtual_cwd_record {
    virtual_cwd_state cwd;
    int64_t cache_bytes;
    int64_t cache_limit; /* 0: off */
    int64_t cache_ttl; /* 0: for ever */
    realpath_cache_entry* buckets[REALPATH_CACHE_BUCKETS];
} virtual_cwd_record;
VORN_API virtual_cwd_record virtual_cwd_globals;

typedef int (*virtual_verify_path)(const virtual_cwd_state* state);

/* 0: the state holds the resolved path. 1: errno tells why not. */
VORN_API int virtual_file_ex(virtual_cwd_state* state, const char* path, virtual_verify_path verify, int mode);
/* A null buffer (else VORN_MAX_PATH bytes): the result is a new request-heap text. Null with errno set on failure. */
VORN_API char* tsrm_realpath(const char* path, char* buffer);
VORN_API char* virtual_realpath(const char* path, char* buffer);
VORN_API int virtual_filepath(const char* path, char** result);
VORN_API int virtual_filepath_ex(const char* path, char** result, virtual_verify_path verify);
VORN_API int virtual_chdir(const char* path);
VORN_API int virtual_chdir_file(const char* path, int (*change)(const char* path));
VORN_API char* virtual_getcwd_ex(size_t* length);
VORN_API char* virtual_getcwd(char* buffer, size_t size);

VORN_API FILE* virtual_fopen(const char* path, const char* mode);
VORN_API int virtual_access(const char* path, int mode);
VORN_API int virtual_utime(const char* path, struct utimbuf* times);
VORN_API int virtual_chmod(const char* path, mode_t mode);
VORN_API int virtual_chown(const char* path, uid_t owner, gid_t group, int link);
VORN_API int virtual_open(const char* path, int flags, ...);
VORN_API int virtual_creat(const char* path, mode_t mode);
VORN_API int virtual_rename(const char* old_name, const char* new_name);
VORN_API int virtual_stat(const char* path, struct stat* buffer);
VORN_API int virtual_lstat(const char* path, struct stat* buffer);
VORN_API int virtual_unlink(const char* path);
VORN_API int virtual_mkdir(const char* path, mode_t mode);
VORN_API int virtual_rmdir(const char* path);
VORN_API DIR* virtual_opendir(const char* path);
VORN_API FILE* virtual_popen(const char* command, const char* type);

VORN_API realpath_cache_entry* realpath_cache_lookup(const char* path, size_t length, int64_t now);
VORN_API void realpath_cache_del(const char* path, size_t length);
VORN_API void realpath_cache_clean(void);
VORN_API int64_t realpath_cache_size(void);
VORN_API int64_t realpath_cache_max_buckets(void);
VORN_API realpath_cache_entry** realpath_cache_get_buckets(void);

VORN_API void virtual_cwd_startup(void);
VORN_API void virtual_cwd_shutdown(void);
VORN_API int virtual_cwd_activate(void);
VORN_API int virtual_cwd_deactivate(void);
