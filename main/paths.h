/* Paths: absolute ones, the include path, the folders that open_basedir allows, and temporary files. */
#pragma once

#include <stdio.h>

#include "Vorn/api/paths.h"
#include "Vorn/base/compiler_globals.h"

/* Absolute and canonical. `buffer` holds VORN_MAX_PATH bytes, or is null: the result is a new request-heap text. Null when it fails.
   The first two follow links; `mode` is a PATH_MODE_…. */
VORN_API char* expand_filepath(const char* path, char* buffer);
VORN_API char* expand_filepath_ex(const char* path, char* buffer, const char* relative_to, size_t relative_to_length);
VORN_API char* expand_filepath_with_mode(const char* path, char* buffer, const char* relative_to, size_t relative_to_length, int mode);

/* 0, or -1 with errno set, after a warning. */
VORN_API int qel_check_open_basedir(const char* path);
VORN_API int qel_check_open_basedir_ex(const char* path, int warn);

/* The real path of a file looked for in the folders of `include_path` and beside the running script; null when there is none. */
VORN_API vorn_string* qel_resolve_path(const char* filename, size_t length, const char* include_path);
/* Opens the script that the request names. -1 with errno set; the request's translated path is released then. */
VORN_API int qel_fopen_primary_script(vorn_file_handle* handle);
/* Hides the passwords of URLs behind three dots each. The text is request memory, and moves when it has to grow. */
VORN_API char* qel_strip_url_passwd(char* text);

/* Whether the disk has taken what was written. Those of other machines, and quotas, say at a close that they are full; the file stays open here. */
VORN_API int qel_is_stored(int fd);

/* --- Temporary files */
enum {
    QEL_TMP_FILE_CHECK_FALLBACK = 1, /* open_basedir holds for the temporary folder, too */
    QEL_TMP_FILE_SILENT = 2, /* no notice when the given folder could not be used */
    QEL_TMP_FILE_CHECK_EXPLICIT = 4, /* open_basedir holds for the given folder */
};
VORN_API const char* qel_get_temporary_directory(void);
/* A descriptor, or -1. `opened_path` receives a new string. */
VORN_API int qel_open_temporary_fd_ex(const char* directory, const char* prefix, vorn_string** opened_path, uint32_t options);
VORN_API int qel_open_temporary_fd(const char* directory, const char* prefix, vorn_string** opened_path);
VORN_API FILE* qel_open_temporary_file(const char* directory, const char* prefix, vorn_string** opened_path);
