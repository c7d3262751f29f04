/* Stands for main/streams/stream.h until that is there; goes then. */
#pragma once
#if __has_include("main/streams/stream.h")
#include "main/streams/stream.h"
#define QEL_HAS_STREAMS 1
#else
#include <stdio.h>

#include "main/globals.h"
enum { QEL_OPEN_USE_PATH = 1, QEL_OPEN_REPORT_ERRORS = 8, QEL_OPEN_FOR_INCLUDE = 0x80 };
struct qel_stream_statbuf {
    struct stat sb;
};
struct qel_stream_wrapper;
struct qel_stream_wrapper_ops {
    int (*url_stat)(qel_stream_wrapper*, const char*, int, qel_stream_statbuf*, qel_stream_context*);
};
struct qel_stream_wrapper {
    const qel_stream_wrapper_ops* wops;
};
VORN_API qel_stream_wrapper qel_plain_files_wrapper;
VORN_API qel_stream_wrapper* qel_stream_locate_url_wrapper(const char* path, const char** for_open, int options);
VORN_API FILE* _qel_stream_open_wrapper_as_file(const char* path, const char* mode, int options, vorn_string** opened_path);
VORN_API int qel_init_stream_wrappers(int module_number);
VORN_API int qel_shutdown_stream_wrappers(int module_number);
VORN_API void qel_shutdown_stream_hashes(void);
VORN_API qel_stream* _qel_stream_temp_create_ex(int mode, size_t max_memory, const char* tmpdir);
VORN_API ptrdiff_t _qel_stream_write(qel_stream*, const char*, size_t);
VORN_API int _qel_stream_truncate_set_size(qel_stream*, size_t);
VORN_API int _qel_stream_seek(qel_stream*, off_t, int);
#endif
