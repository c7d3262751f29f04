/* Streams: whatever is read or written by name or number goes through here, the engine's own scripts included.

   A stream is one record with an operations table, a read buffer and two chains of filters. A wrapper opens paths of one scheme, a
   context carries its options and a notifier, a transport makes network streams.

   A stream belongs to its resource: scripts hold that, and the request's end closes what is left. Reads and writes can run script
   code (error handlers, notifiers, filters and wrappers written by scripts), which can close the very stream that is being used.
   Whoever goes on using a stream after such a call holds its resource meanwhile. */
#pragma once

#include <stdio.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/time.h>

#include "Vorn/api/module.h"
#include "Vorn/base/hash.h"

typedef struct qel_stream qel_stream;
typedef struct qel_stream_context qel_stream_context;
typedef struct qel_stream_wrapper qel_stream_wrapper;
typedef struct qel_stream_filter qel_stream_filter;
typedef struct qel_stream_notifier qel_stream_notifier;
typedef struct stat qel_stream_statbuf;

/* --- The stream */

/* Reading and writing give the bytes moved, 0 when nothing can be moved now, negative on failure; `read` sets `eof` at the end. The other
   slots return 0 or -1 unless their comment says otherwise. All but read, close and label may be null. */
typedef struct qel_stream_ops {
    ssize_t (*write)(qel_stream* stream, const char* buffer, size_t count);
    ssize_t (*read)(qel_stream* stream, char* buffer, size_t count);
    int (*close)(qel_stream* stream, int close_handle);
    int (*flush)(qel_stream* stream);
    const char* label; /* "STDIO", "MEMORY", "tcp_socket" … */
    int (*seek)(qel_stream* stream, int64_t offset, int whence, int64_t* new_offset);
    int (*cast)(qel_stream* stream, int kind, void** result); /* a null result asks whether it could be done */
    int (*stat)(qel_stream* stream, qel_stream_statbuf* buffer);
    int (*set_option)(qel_stream* stream, int option, int value, void* parameter); /* QEL_STREAM_OPTION_RETURN_… */
} qel_stream_ops;
VORN_ASSERT_LAYOUT(sizeof(qel_stream_ops) == 72);

typedef struct qel_stream_filter_chain {
    qel_stream_filter* head;
    qel_stream_filter* tail;
    qel_stream* stream;
} qel_stream_filter_chain;

enum {
    QEL_STREAM_FLAG_NO_SEEK = 0x1,
    QEL_STREAM_FLAG_NO_BUFFER = 0x2, /* reads go straight to the operations */
    QEL_STREAM_FLAG_DETECT_EOL = 0x4, /* the next line read tells how lines end */
    QEL_STREAM_FLAG_EOL_MAC = 0x8, /* with a bare CR */
    QEL_STREAM_FLAG_NO_CLOSE = 0x20, /* freeing leaves the underlying handle open */
    QEL_STREAM_FLAG_IS_DIR = 0x40,
    QEL_STREAM_FLAG_NO_FCLOSE = 0x80, /* scripts may not close it */
    QEL_STREAM_FLAG_SUPPRESS_ERRORS = 0x100, /* reads and writes fail without a notice */
    QEL_STREAM_FLAG_IS_PIPE = 0x200, /* a read returns what is there */
    QEL_STREAM_FLAG_IN_USE = 0x400, /* see stream_hold */
    QEL_STREAM_FLAG_CLOSE_LATER = 0x800, /* closed while it was in use */
    QEL_STREAM_FLAG_FILTERING = 0x1000, /* data is on its way through a chain, which must not lose a filter */
    QEL_STREAM_FLAG_FILTERS_CLOSED = 0x2000, /* the read filters have heard that the data has ended */
    QEL_STREAM_FLAG_SENDING = 0x4000, /* what the write filters have given out is being written */
    QEL_STREAM_FLAG_PROGRESS = 0x8000, /* it carries the content that a notifier follows */
    QEL_STREAM_FLAG_READ_FAILED = 0x10000, /* reading has ended with an error: what has come is not the whole */
    QEL_STREAM_FLAG_ALL_WANTED = 0x20000, /* a connection that breaks is reported: the rest would be missed */
};
#define QEL_STREAM_FLAG_WAS_WRITTEN 0x80000000u /* since the last flush */

/* qel_stream.fclose_stdiocast: where the cached FILE* came from */
enum { QEL_STREAM_FCLOSE_NONE = 0, QEL_STREAM_FCLOSE_FDOPEN = 1, QEL_STREAM_FCLOSE_FOPENCOOKIE = 2 };

struct qel_stream {
    const qel_stream_ops* ops;
    void* abstract; /* the kind's own data */
    qel_stream_filter_chain readfilters;
    qel_stream_filter_chain writefilters;
    qel_stream_wrapper* wrapper; /* that opened it, or null */
    void* wrapperthis;
    qval wrapperdata; /* of the wrapper: response headers, the script object */
    uint8_t is_persistent : 1;
    uint8_t in_free : 2; /* how deep inside _qel_stream_free */
    uint8_t eof : 1;
    uint8_t exposed : 1; /* a script value holds it and will close it */
    uint8_t fclose_stdiocast : 2;
    char mode[16];
    uint32_t flags;
    vorn_resource* res;
    FILE* stdiocast;
    char* orig_path;
    vorn_resource* ctx; /* of its context, counted */
    int64_t position; /* as callers see it; -1 when unknown */
    char* readbuf;
    size_t readbuflen;
    int64_t readpos; /* the bytes between these two are buffered and unread */
    int64_t writepos;
    size_t chunk_size; /* of one fill */
    qel_stream* enclosing_stream; /* that uses this one privately */
};
VORN_ASSERT_LAYOUT(sizeof(qel_stream) == 208);
VORN_ASSERT_LAYOUT(offsetof(qel_stream, mode) == 97);
VORN_ASSERT_LAYOUT(offsetof(qel_stream, flags) == 116);
VORN_ASSERT_LAYOUT(offsetof(qel_stream, position) == 152);

static inline bool qel_stream_has_buffered(const qel_stream* stream) { return stream->writepos > stream->readpos; }
/* To be asked when nothing more comes: whether that is the end. */
static inline bool qel_stream_read_failed(const qel_stream* stream) { return stream->flags & QEL_STREAM_FLAG_READ_FAILED; }
static inline bool qel_stream_is_filtered(const qel_stream* stream) { return stream->readfilters.head || stream->writefilters.head; }

/* Resource type numbers. */
VORN_API int qel_file_le_stream(void);
VORN_API int qel_file_le_pstream(void);
VORN_API int qel_file_le_stream_filter(void);
VORN_API int qel_le_stream_context(void);

/* With a persistent id the stream outlives the request. Null only for a persistent stream that cannot be registered. */
VORN_API qel_stream* _qel_stream_alloc(const qel_stream_ops* ops, void* abstract, const char* persistent_id, const char* mode);
/* The enclosing stream that `enclosed` had before. */
VORN_API qel_stream* qel_stream_encloses(qel_stream* enclosing, qel_stream* enclosed);
enum { QEL_STREAM_PERSISTENT_SUCCESS = 0, QEL_STREAM_PERSISTENT_FAILURE = 1, QEL_STREAM_PERSISTENT_NOT_EXIST = 2 };
VORN_API int qel_stream_from_persistent_id(const char* persistent_id, qel_stream** stream);

/* How to free a stream. */
enum {
    QEL_STREAM_FREE_CALL_DTOR = 1, /* close what is underneath */
    QEL_STREAM_FREE_RELEASE_STREAM = 2, /* release the record */
    QEL_STREAM_FREE_PRESERVE_HANDLE = 4,
    QEL_STREAM_FREE_RSRC_DTOR = 8, /* called by the resource's destructor */
    QEL_STREAM_FREE_PERSISTENT = 16,
    QEL_STREAM_FREE_IGNORE_ENCLOSING = 32,
    QEL_STREAM_FREE_KEEP_RSRC = 64,
    QEL_STREAM_FREE_CLOSE = 3,
    QEL_STREAM_FREE_CLOSE_CASTED = 7,
    QEL_STREAM_FREE_CLOSE_PERSISTENT = 19,
};
/* The result of closing: for a process its exit status; negative when something that was written has been lost. */
VORN_API int _qel_stream_free(qel_stream* stream, int close_options);
VORN_API int _qel_stream_free_enclosed(qel_stream* stream, int close_options);

#ifdef __cplusplus
/// Keeps a stream's record for as long as this lives, whatever script code does: a stream that is closed meanwhile looks closed to
/// scripts at once and goes when the outermost holder does. Whoever uses a stream after a call that can run script code needs one.
class stream_hold {
public:
    explicit stream_hold(qel_stream* stream)
        : stream(stream->flags & QEL_STREAM_FLAG_IN_USE ? nullptr : stream)
    {
        stream->flags |= QEL_STREAM_FLAG_IN_USE;
    }
    ~stream_hold()
    {
        if (!stream) return;
        stream->flags &= ~uint32_t(QEL_STREAM_FLAG_IN_USE);
        if (stream->flags & QEL_STREAM_FLAG_CLOSE_LATER) [[unlikely]]
            _qel_stream_free(stream, stream->is_persistent ? QEL_STREAM_FREE_CLOSE_PERSISTENT : QEL_STREAM_FREE_CLOSE);
    }
    stream_hold(const stream_hold&) = delete;
    stream_hold& operator=(const stream_hold&) = delete;

private:
    qel_stream* stream;
};
#endif

/* --- Reading. -1 and null on failure only when nothing was read before. */
VORN_API ssize_t _qel_stream_read(qel_stream* stream, char* buffer, size_t size);
VORN_API int _qel_stream_getc(qel_stream* stream); /* -1 at the end */
VORN_API vorn_string* qel_stream_read_to_str(qel_stream* stream, size_t length);
VORN_API int _qel_stream_fill_read_buffer(qel_stream* stream, size_t size);
/* One line with its ending. A null buffer: the result is new, for _efree, and any length. */
VORN_API char* _qel_stream_get_line(qel_stream* stream, char* buffer, size_t maximum, size_t* length);
/* The same as a string; at most `maximum` bytes, 0: any length. */
VORN_API vorn_string* qel_stream_get_line_string(qel_stream* stream, size_t maximum);
/* Where the first line ends: in `text`, or in the buffered bytes. */
VORN_API const char* qel_stream_locate_eol(qel_stream* stream, vorn_string* text);
/* The bytes up to the delimiter, which is consumed; at most `maximum`. */
VORN_API vorn_string* qel_stream_get_record(qel_stream* stream, size_t maximum, const char* delimiter, size_t delimiter_length);
VORN_API int _qel_stream_eof(qel_stream* stream);

/* --- Writing */
VORN_API_MUST_USE ssize_t _qel_stream_write(qel_stream* stream, const char* buffer, size_t count);
VORN_API int _qel_stream_putc(qel_stream* stream, int character);
VORN_API_MUST_USE int _qel_stream_puts(qel_stream* stream, const char* text); /* and a line end */
VORN_API_MUST_USE ssize_t _qel_stream_printf(qel_stream* stream, const char* format, ...) VORN_FORMAT(2, 3);
VORN_API_MUST_USE int _qel_stream_flush(qel_stream* stream, int closing);

/* --- Position and state */
VORN_API int _qel_stream_seek(qel_stream* stream, int64_t offset, int whence);
VORN_API int64_t _qel_stream_tell(qel_stream* stream);
VORN_API int _qel_stream_stat(qel_stream* stream, qel_stream_statbuf* buffer);
VORN_API_MUST_USE int _qel_stream_truncate_set_size(qel_stream* stream, size_t size);

enum {
    QEL_STREAM_OPTION_BLOCKING = 1, /* the old state is returned */
    QEL_STREAM_OPTION_READ_BUFFER = 2, /* value: QEL_STREAM_BUFFER_… */
    QEL_STREAM_OPTION_WRITE_BUFFER = 3, /* the same; parameter: size_t* */
    QEL_STREAM_OPTION_READ_TIMEOUT = 4, /* parameter: struct timeval* */
    QEL_STREAM_OPTION_CHUNK_SIZE = 5, /* the old size is returned */
    QEL_STREAM_OPTION_LOCKING = 6, /* value: a flock operation, or 0 with QEL_STREAM_LOCK_SUPPORTED */
    QEL_STREAM_OPTION_TRANSPORT = 7, /* parameter: qel_stream_xport_param* */
    QEL_STREAM_OPTION_CRYPTO = 8, /* parameter: qel_stream_xport_crypto_param* */
    QEL_STREAM_OPTION_MEMORY_MAP = 9, /* value: QEL_STREAM_MMAP_…; parameter: qel_stream_mmap_range_record* */
    QEL_STREAM_OPTION_TRUNCATE = 10, /* value: QEL_STREAM_TRUNCATE_…; parameter: ptrdiff_t* */
    QEL_STREAM_OPTION_META_DATA = 11, /* parameter: qval*, an array to fill */
    QEL_STREAM_OPTION_LIVENESS = 12, /* value: seconds to wait, or -1 for the stream's time limit */
};
enum { QEL_STREAM_OPTION_RETURN_OK = 0, QEL_STREAM_OPTION_RETURN_ERR = -1, QEL_STREAM_OPTION_RETURN_NOTIMPL = -2 };
enum { QEL_STREAM_BUFFER_NONE = 0, QEL_STREAM_BUFFER_LINE = 1, QEL_STREAM_BUFFER_FULL = 2 };
#define QEL_STREAM_LOCK_SUPPORTED ((void*)1)
enum { QEL_STREAM_TRUNCATE_SUPPORTED = 0, QEL_STREAM_TRUNCATE_SET_SIZE = 1 };
VORN_API int _qel_stream_set_option(qel_stream* stream, int option, int value, void* parameter);

/* --- Whole streams */
#define QEL_STREAM_COPY_ALL ((size_t)-1)
VORN_API ssize_t _qel_stream_passthru(qel_stream* stream); /* to the output layer */
/* A piece of what is only of use as a whole. -1 also when the end came too early. */
VORN_API ssize_t _qel_stream_read_of_whole(qel_stream* stream, char* buffer, size_t size);
VORN_API vorn_string* _qel_stream_copy_to_mem(qel_stream* stream, size_t maximum, int persistent);
VORN_API_MUST_USE int _qel_stream_copy_to_stream_ex(qel_stream* source, qel_stream* destination, size_t maximum, size_t* copied);
VORN_API size_t _qel_stream_copy_to_stream(qel_stream* source, qel_stream* destination, size_t maximum);

/* --- Memory mapping */
enum { QEL_STREAM_MMAP_SUPPORTED = 0, QEL_STREAM_MMAP_MAP_RANGE = 1, QEL_STREAM_MMAP_UNMAP = 2 };
enum {
    QEL_STREAM_MAP_MODE_READONLY = 0,
    QEL_STREAM_MAP_MODE_READWRITE = 1,
    QEL_STREAM_MAP_MODE_SHARED_READONLY = 2,
    QEL_STREAM_MAP_MODE_SHARED_READWRITE = 3,
};
typedef struct qel_stream_mmap_range_record {
    size_t offset;
    size_t length; /* 0: to the end */
    int32_t mode;
    char* mapped;
} qel_stream_mmap_range_record;
VORN_API char* _qel_stream_mmap_range(qel_stream* stream, size_t offset, size_t length, int mode, size_t* mapped_length);
VORN_API int _qel_stream_mmap_unmap(qel_stream* stream);
VORN_API int _qel_stream_mmap_unmap_ex(qel_stream* stream, int64_t read); /* goes forward by `read` first */

/* --- Casts */
enum {
    QEL_STREAM_AS_STDIO = 0,
    QEL_STREAM_AS_FD = 1,
    QEL_STREAM_AS_SOCKETD = 2,
    QEL_STREAM_AS_FD_FOR_SELECT = 3,
    QEL_STREAM_CAST_INTERNAL = 0x20000000, /* no warning about lost buffered bytes */
    QEL_STREAM_CAST_RELEASE = 0x40000000, /* the stream goes, the handle stays */
};
VORN_API int _qel_stream_cast(qel_stream* stream, int kind, void** result, int show_errors);
VORN_API FILE* _qel_stream_open_wrapper_as_file(const char* path, const char* mode, int options, vorn_string** opened_path);
/* Released: the stream is closed. `*result` is null all the same when it said then that this was not the whole. */
enum { QEL_STREAM_UNCHANGED = 0, QEL_STREAM_RELEASED = 1, QEL_STREAM_FAILED = 2, QEL_STREAM_CRITICAL = 3 };
enum { QEL_STREAM_PREFER_STDIO = 1, QEL_STREAM_FORCE_CONVERSION = 2 };
VORN_API int _qel_stream_make_seekable(qel_stream* stream, qel_stream** result, int flags);

/* --- Wrappers */

/* Slots that are null are not supported. The path operations return 1 on success and 0 on failure, after a warning. */
typedef struct qel_stream_wrapper_ops {
    qel_stream* (*stream_opener)(
        qel_stream_wrapper* wrapper, const char* path, const char* mode, int options, vorn_string** opened_path, qel_stream_context* context);
    int (*stream_closer)(qel_stream_wrapper* wrapper, qel_stream* stream);
    int (*stream_stat)(qel_stream_wrapper* wrapper, qel_stream* stream, qel_stream_statbuf* buffer);
    int (*url_stat)(qel_stream_wrapper* wrapper, const char* path, int flags, qel_stream_statbuf* buffer, qel_stream_context* context);
    qel_stream* (*dir_opener)(
        qel_stream_wrapper* wrapper, const char* path, const char* mode, int options, vorn_string** opened_path, qel_stream_context* context);
    const char* label;
    int (*unlink)(qel_stream_wrapper* wrapper, const char* path, int options, qel_stream_context* context);
    int (*rename)(qel_stream_wrapper* wrapper, const char* from, const char* to, int options, qel_stream_context* context);
    int (*stream_mkdir)(qel_stream_wrapper* wrapper, const char* path, int mode, int options, qel_stream_context* context);
    int (*stream_rmdir)(qel_stream_wrapper* wrapper, const char* path, int options, qel_stream_context* context);
    int (*stream_metadata)(qel_stream_wrapper* wrapper, const char* path, int option, void* value, qel_stream_context* context);
} qel_stream_wrapper_ops;
VORN_ASSERT_LAYOUT(sizeof(qel_stream_wrapper_ops) == 88);

struct qel_stream_wrapper {
    const qel_stream_wrapper_ops* wops;
    void* abstract;
    int32_t is_url; /* of the network: allow_url_fopen and allow_url_include hold */
};
VORN_ASSERT_LAYOUT(sizeof(qel_stream_wrapper) == 24);

VORN_API qel_stream_wrapper qel_plain_files_wrapper;
VORN_API qel_stream_wrapper qel_stream_qel_wrapper;
VORN_API qel_stream_wrapper qel_glob_stream_wrapper;
VORN_API qel_stream_wrapper qel_stream_rfc2397_wrapper;
VORN_API qel_stream_wrapper qel_stream_http_wrapper;
VORN_API qel_stream_wrapper qel_stream_ftp_wrapper;

/* 0, or -1 when the scheme has characters it must not have, or exists. The volatile ones change the request's own copy of the registry. */
VORN_API int qel_register_url_stream_wrapper(const char* scheme, const qel_stream_wrapper* wrapper);
VORN_API int qel_unregister_url_stream_wrapper(const char* scheme);
VORN_API int qel_register_url_stream_wrapper_volatile(vorn_string* scheme, qel_stream_wrapper* wrapper);
VORN_API int qel_unregister_url_stream_wrapper_volatile(vorn_string* scheme);
VORN_API vorn_array* _qel_stream_get_url_stream_wrappers_hash(void);
VORN_API vorn_array* qel_stream_get_url_stream_wrappers_hash_global(void);
VORN_API qel_stream_wrapper* qel_stream_locate_url_wrapper(const char* path, const char** path_for_open, int options);

enum {
    QEL_OPEN_USE_PATH = 0x1, /* look in the include path */
    QEL_OPEN_IGNORE_URL = 0x2, /* a plain file, whatever it looks like */
    QEL_OPEN_REPORT_ERRORS = 0x8,
    QEL_OPEN_MUST_SEEK = 0x10,
    QEL_OPEN_WILL_CAST = 0x20,
    QEL_OPEN_LOCATE_WRAPPERS_ONLY = 0x40, /* no wrapper for plain files */
    QEL_OPEN_FOR_INCLUDE = 0x80,
    QEL_OPEN_USE_URL = 0x100, /* only URLs */
    QEL_OPEN_ONLY_GET_HEADERS = 0x200,
    QEL_OPEN_DISABLE_OPEN_BASEDIR = 0x400,
    QEL_OPEN_PERSISTENT = 0x800,
    QEL_OPEN_GLOB_DIR = 0x1000,
    QEL_OPEN_DISABLE_URL_PROTECTION = 0x2000,
    QEL_OPEN_ASSUME_REALPATH = 0x4000,
    QEL_OPEN_BLOCKING_PIPE = 0x8000,
};
VORN_API qel_stream* _qel_stream_open_wrapper_ex(
    const char* path, const char* mode, int options, vorn_string** opened_path, qel_stream_context* context);

/* Raised at once when the options ask for reports; else kept for the one warning that the failed operation gives. */
VORN_API void qel_stream_wrapper_log_error(const qel_stream_wrapper* wrapper, int options, const char* format, ...) VORN_FORMAT(3, 4);
VORN_API void qel_stream_display_wrapper_errors(qel_stream_wrapper* wrapper, const char* path, const char* caption);
VORN_API void qel_stream_tidy_wrapper_error_log(qel_stream_wrapper* wrapper);

enum { QEL_STREAM_URL_STAT_LINK = 1, QEL_STREAM_URL_STAT_QUIET = 2, QEL_STREAM_URL_STAT_NOCACHE = 4 };
VORN_API int _qel_stream_stat_path(const char* path, int flags, qel_stream_statbuf* buffer, qel_stream_context* context);
enum { QEL_STREAM_MKDIR_RECURSIVE = 1 };
VORN_API int _qel_stream_mkdir(const char* path, int mode, int options, qel_stream_context* context);
VORN_API int _qel_stream_rmdir(const char* path, int options, qel_stream_context* context);
/* Options of stream_metadata and what `value` points at. */
enum {
    QEL_STREAM_META_TOUCH = 1, /* struct utimbuf, or null for now */
    QEL_STREAM_META_OWNER_NAME = 2, /* text */
    QEL_STREAM_META_OWNER = 3, /* int64_t */
    QEL_STREAM_META_GROUP_NAME = 4,
    QEL_STREAM_META_GROUP = 5,
    QEL_STREAM_META_ACCESS = 6, /* int64_t */
};

/* A directory is a stream of these. */
typedef struct qel_stream_dirent {
    char d_name[4096];
} qel_stream_dirent;
VORN_API qel_stream* _qel_stream_opendir(const char* path, int options, qel_stream_context* context);
VORN_API qel_stream_dirent* _qel_stream_readdir(qel_stream* directory, qel_stream_dirent* entry);
typedef int (*qel_stream_dirent_compare)(const vorn_string** a, const vorn_string** b);
/* The names, in an array for _efree; their number, or -1 with errno. */
VORN_API int _qel_stream_scandir(const char* path, vorn_string*** names, int flags, qel_stream_context* context, qel_stream_dirent_compare compare);
VORN_API int qel_stream_dirent_alphasort(const vorn_string** a, const vorn_string** b);
VORN_API int qel_stream_dirent_alphasortr(const vorn_string** a, const vorn_string** b);

/* --- Contexts and notifications */

typedef void (*qel_stream_notification_func)(
    qel_stream_context* context, int code, int severity, const char* message, int message_code, size_t bytes_so_far, size_t bytes_max, void* extra);
struct qel_stream_notifier {
    qel_stream_notification_func callback;
    qval ptr; /* the script's callable */
    int32_t mask; /* QEL_STREAM_NOTIFIER_PROGRESS */
    size_t progress;
    size_t progress_max;
    void (*dtor)(qel_stream_notifier* notifier);
};
VORN_ASSERT_LAYOUT(sizeof(qel_stream_notifier) == 56);
enum { QEL_STREAM_NOTIFIER_PROGRESS = 1 };

struct qel_stream_context {
    qel_stream_notifier* notifier;
    qval options; /* wrapper name to option name to value */
    vorn_resource* res;
};

enum {
    STREAM_NOTIFY_RESOLVE = 1,
    STREAM_NOTIFY_CONNECT = 2,
    STREAM_NOTIFY_AUTH_REQUIRED = 3,
    STREAM_NOTIFY_MIME_TYPE_IS = 4,
    STREAM_NOTIFY_FILE_SIZE_IS = 5,
    STREAM_NOTIFY_REDIRECTED = 6,
    STREAM_NOTIFY_PROGRESS = 7,
    STREAM_NOTIFY_COMPLETED = 8,
    STREAM_NOTIFY_FAILURE = 9,
    STREAM_NOTIFY_AUTH_RESULT = 10,
};
enum { STREAM_NOTIFY_SEVERITY_INFO = 0, STREAM_NOTIFY_SEVERITY_WARN = 1, STREAM_NOTIFY_SEVERITY_ERR = 2 };

VORN_API qel_stream_context* qel_stream_context_alloc(void);
VORN_API void qel_stream_context_free(qel_stream_context* context); /* for the resource's destructor */
/* The context that the stream had before; still alive only if somebody else holds it. */
VORN_API qel_stream_context* qel_stream_context_set(qel_stream* stream, qel_stream_context* context);
VORN_API qval* qel_stream_context_get_option(qel_stream_context* context, const char* wrapper, const char* option);
VORN_API int qel_stream_context_set_option(qel_stream_context* context, const char* wrapper, const char* option, qval* value);
static inline qel_stream_context* qel_stream_get_context(const qel_stream* stream)
{
    return stream->ctx ? (qel_stream_context*)stream->ctx->ptr : NULL;
}

VORN_API qel_stream_notifier* qel_stream_notification_alloc(void);
VORN_API void qel_stream_notification_free(qel_stream_notifier* notifier);
/* Nothing without a context or a notifier. Runs script code. */
VORN_API void qel_stream_notification_notify(
    qel_stream_context* context, int code, int severity, const char* message, int message_code, size_t bytes_so_far, size_t bytes_max, void* extra);

/* --- Filters */

enum { PSFS_ERR_FATAL = 0, PSFS_FEED_ME = 1, PSFS_PASS_ON = 2 };
/* PSFS_FLAG_START_AGAIN comes without data, and what is given out then is dropped: the stream has moved, so forget what came before. */
enum { PSFS_FLAG_NORMAL = 0, PSFS_FLAG_FLUSH_INC = 1, PSFS_FLAG_FLUSH_CLOSE = 2, PSFS_FLAG_START_AGAIN = 4 };

typedef struct qel_stream_bucket_brigade qel_stream_bucket_brigade;
typedef struct qel_stream_bucket {
    struct qel_stream_bucket* next;
    struct qel_stream_bucket* prev;
    qel_stream_bucket_brigade* brigade; /* that it is in, or null */
    char* buf;
    size_t buflen;
    uint8_t own_buf; /* the buffer goes with the bucket */
    uint8_t is_persistent;
    int32_t refcount;
} qel_stream_bucket;
VORN_ASSERT_LAYOUT(sizeof(qel_stream_bucket) == 48);

struct qel_stream_bucket_brigade {
    qel_stream_bucket* head;
    qel_stream_bucket* tail;
};

/* `filter` takes all buckets out of `in` and puts its output into `out`; a bucket boundary can lie anywhere in the data. */
typedef struct qel_stream_filter_ops {
    int (*filter)(qel_stream* stream, qel_stream_filter* filter, qel_stream_bucket_brigade* in, qel_stream_bucket_brigade* out,
        size_t* bytes_consumed, int flags);
    void (*dtor)(qel_stream_filter* filter);
    const char* label;
} qel_stream_filter_ops;

struct qel_stream_filter {
    const qel_stream_filter_ops* fops;
    qval abstract; /* a pointer, or the object of a script's filter */
    qel_stream_filter* next;
    qel_stream_filter* prev;
    int32_t is_persistent;
    qel_stream_filter_chain* chain; /* that it is on, or null */
    qel_stream_bucket_brigade buffer; /* for the filter's own use */
    vorn_resource* res; /* once a script holds it */
};
VORN_ASSERT_LAYOUT(sizeof(qel_stream_filter) == 80);

typedef struct qel_stream_filter_factory {
    qel_stream_filter* (*create_filter)(const char* name, qval* parameters, uint8_t persistent);
} qel_stream_filter_factory;

VORN_API int qel_stream_filter_register_factory(const char* pattern, const qel_stream_filter_factory* factory);
VORN_API int qel_stream_filter_unregister_factory(const char* pattern);
VORN_API int qel_stream_filter_register_factory_volatile(vorn_string* pattern, const qel_stream_filter_factory* factory);
VORN_API vorn_array* _qel_get_stream_filters_hash(void);
VORN_API vorn_array* qel_get_stream_filters_hash_global(void);

/* Null after a warning. */
VORN_API qel_stream_filter* qel_stream_filter_create(const char* name, qval* parameters, uint8_t persistent);
VORN_API qel_stream_filter* _qel_stream_filter_alloc(const qel_stream_filter_ops* ops, void* abstract, uint8_t persistent);
VORN_API void qel_stream_filter_free(qel_stream_filter* filter);
VORN_API int qel_stream_filter_prepend_ex(qel_stream_filter_chain* chain, qel_stream_filter* filter);
VORN_API int qel_stream_filter_append_ex(qel_stream_filter_chain* chain, qel_stream_filter* filter);
VORN_API void _qel_stream_filter_prepend(qel_stream_filter_chain* chain, qel_stream_filter* filter);
VORN_API void _qel_stream_filter_append(qel_stream_filter_chain* chain, qel_stream_filter* filter); /* off again when it fails */
VORN_API int _qel_stream_filter_flush(qel_stream_filter* filter, int finish);
VORN_API qel_stream_filter* qel_stream_filter_remove(qel_stream_filter* filter, int call_dtor);

VORN_API qel_stream_bucket* qel_stream_bucket_new(qel_stream* stream, char* buffer, size_t length, uint8_t own_buffer, uint8_t buffer_persistent);
VORN_API int qel_stream_bucket_split(qel_stream_bucket* bucket, qel_stream_bucket** left, qel_stream_bucket** right, size_t length);
VORN_API void qel_stream_bucket_delref(qel_stream_bucket* bucket);
VORN_API void qel_stream_bucket_prepend(qel_stream_bucket_brigade* brigade, qel_stream_bucket* bucket);
VORN_API void qel_stream_bucket_append(qel_stream_bucket_brigade* brigade, qel_stream_bucket* bucket);
VORN_API void qel_stream_bucket_unlink(qel_stream_bucket* bucket);
VORN_API qel_stream_bucket* qel_stream_bucket_make_writeable(qel_stream_bucket* bucket);

/* --- Local files */
VORN_API const qel_stream_ops qel_stream_stdio_ops;
VORN_API int qel_stream_parse_fopen_modes(const char* mode, int* open_flags);
VORN_API qel_stream* _qel_stream_fopen(const char* path, const char* mode, vorn_string** opened_path, int options);
VORN_API qel_stream* _qel_stream_fopen_with_path(const char* filename, const char* mode, const char* path, vorn_string** opened_path, int options);
VORN_API qel_stream* _qel_stream_fopen_from_fd(int descriptor, const char* mode, const char* persistent_id);
VORN_API qel_stream* _qel_stream_fopen_from_file(FILE* file, const char* mode);
VORN_API qel_stream* _qel_stream_fopen_from_pipe(FILE* file, const char* mode); /* of popen */
VORN_API qel_stream* _qel_stream_fopen_temporary_file(const char* directory, const char* prefix, vorn_string** opened_path);
VORN_API qel_stream* _qel_stream_fopen_tmpfile(void);

/* --- Memory */
enum { TEMP_STREAM_DEFAULT = 0, TEMP_STREAM_READONLY = 1, TEMP_STREAM_TAKE_BUFFER = 2, TEMP_STREAM_APPEND = 4 };
#define QEL_STREAM_MAX_MEM 0x200000 /* when a temp stream moves to a file */
VORN_API const qel_stream_ops qel_stream_memory_ops;
VORN_API const qel_stream_ops qel_stream_temp_ops;
VORN_API const qel_stream_ops qel_stream_rfc2397_ops;
VORN_API int qel_stream_mode_from_str(const char* mode);
VORN_API const char* _qel_stream_mode_to_str(int mode);
VORN_API qel_stream* _qel_stream_memory_create(int mode);
VORN_API qel_stream* _qel_stream_memory_open(int mode, char* buffer, size_t length);
VORN_API char* _qel_stream_memory_get_buffer(qel_stream* stream, size_t* length);
VORN_API qel_stream* _qel_stream_temp_create(int mode, size_t max_memory);
VORN_API qel_stream* _qel_stream_temp_create_ex(int mode, size_t max_memory, const char* directory);
VORN_API qel_stream* _qel_stream_temp_open(int mode, size_t max_memory, char* buffer, size_t length);

/* --- glob:// directories */
VORN_API const qel_stream_ops qel_glob_stream_ops;
VORN_API char* _qel_glob_stream_get_path(qel_stream* stream, size_t* length);
VORN_API char* _qel_glob_stream_get_pattern(qel_stream* stream, size_t* length);
VORN_API int _qel_glob_stream_get_count(qel_stream* stream, int* flags);

/* --- Transports */

enum {
    STREAM_XPORT_CLIENT = 0,
    STREAM_XPORT_SERVER = 1,
    STREAM_XPORT_CONNECT = 2,
    STREAM_XPORT_BIND = 4,
    STREAM_XPORT_LISTEN = 8,
    STREAM_XPORT_CONNECT_ASYNC = 16,
};
/* A new stream, neither bound nor connected. */
typedef qel_stream* (*qel_stream_transport_factory)(const char* scheme, size_t scheme_length, const char* target, size_t target_length,
    const char* persistent_id, int options, int flags, struct timeval* timeout, qel_stream_context* context);

enum {
    STREAM_XPORT_OP_BIND = 0,
    STREAM_XPORT_OP_CONNECT = 1,
    STREAM_XPORT_OP_LISTEN = 2,
    STREAM_XPORT_OP_ACCEPT = 3,
    STREAM_XPORT_OP_CONNECT_ASYNC = 4,
    STREAM_XPORT_OP_GET_NAME = 5,
    STREAM_XPORT_OP_GET_PEER_NAME = 6,
    STREAM_XPORT_OP_RECV = 7,
    STREAM_XPORT_OP_SEND = 8,
    STREAM_XPORT_OP_SHUTDOWN = 9,
};
/* Bits of inputs.flags. */
enum { STREAM_OOB = 1, STREAM_PEEK = 2 };
/* One operation on a transport, passed through set_option. */
typedef struct qel_stream_xport_param {
    uint32_t op;
    uint8_t want_addr : 1;
    uint8_t want_textaddr : 1;
    uint8_t want_errortext : 1;
    uint8_t how : 2; /* shutdown: 0 read, 1 write, 2 both */
    struct {
        const char* name; /* no NUL at its end */
        size_t namelen;
        struct timeval* timeout;
        struct sockaddr* addr;
        char* buf;
        size_t buflen;
        uint32_t addrlen;
        int32_t backlog;
        int32_t flags;
    } inputs;
    struct {
        qel_stream* client;
        struct sockaddr* addr; /* of the request heap, like the strings: the caller's */
        uint32_t addrlen;
        vorn_string* textaddr;
        vorn_string* error_text;
        int32_t returncode;
        int32_t error_code;
    } outputs;
} qel_stream_xport_param;
VORN_ASSERT_LAYOUT(offsetof(qel_stream_xport_param, inputs) == 8);
VORN_ASSERT_LAYOUT(offsetof(qel_stream_xport_param, outputs) == 72);

typedef struct qel_stream_xport_crypto_param {
    qel_stream* session; /* whose session is used again, or null */
    int32_t activate;
    int32_t method;
    int32_t returncode;
    int32_t op; /* STREAM_XPORT_CRYPTO_OP_… */
} qel_stream_xport_crypto_param;
typedef qel_stream_xport_crypto_param qel_stream_crypto_request;
enum { STREAM_XPORT_CRYPTO_OP_SETUP = 0, STREAM_XPORT_CRYPTO_OP_ENABLE = 1 };
VORN_ASSERT_LAYOUT(sizeof(qel_stream_xport_crypto_param) == 24);

VORN_API int qel_stream_xport_register(const char* scheme, qel_stream_transport_factory factory);
VORN_API int qel_stream_xport_unregister(const char* scheme);
VORN_API vorn_array* qel_stream_xport_get_hash(void);

/* Without an error string to fill, failures are warnings. A null timeout is default_socket_timeout. */
VORN_API qel_stream* _qel_stream_xport_create(const char* name, size_t length, int options, int flags, const char* persistent_id,
    struct timeval* timeout, qel_stream_context* context, vorn_string** error_string, int* error_code);
VORN_API int qel_stream_xport_bind(qel_stream* stream, const char* name, size_t length, vorn_string** error_text);
/* 1: still connecting (asynchronous only). */
VORN_API int qel_stream_xport_connect(
    qel_stream* stream, const char* name, size_t length, int asynchronous, struct timeval* timeout, vorn_string** error_text, int* error_code);
VORN_API int qel_stream_xport_listen(qel_stream* stream, int backlog, vorn_string** error_text);
VORN_API int qel_stream_xport_accept(qel_stream* stream, qel_stream** client, vorn_string** textaddr, struct sockaddr** addr, socklen_t* addrlen,
    struct timeval* timeout, vorn_string** error_text);
VORN_API int qel_stream_xport_get_name(qel_stream* stream, int want_peer, vorn_string** textaddr, struct sockaddr** addr, socklen_t* addrlen);
VORN_API int qel_stream_xport_recvfrom(
    qel_stream* stream, char* buffer, size_t length, int flags, struct sockaddr** addr, socklen_t* addrlen, vorn_string** textaddr);
VORN_API int qel_stream_xport_sendto(
    qel_stream* stream, const char* buffer, size_t length, int flags, const struct sockaddr* addr, socklen_t addrlen);
VORN_API int qel_stream_xport_shutdown(qel_stream* stream, int how);
VORN_API int qel_stream_xport_crypto_setup(qel_stream* stream, int method, qel_stream* session);
VORN_API int qel_stream_xport_crypto_enable(qel_stream* stream, int activate);

/* --- Sockets. The data of other transports may begin with this record and use these operations on it. */
typedef struct qel_stream_socket_data {
    int32_t socket; /* -1: none */
    int8_t is_blocked;
    struct timeval timeout; /* tv_sec -1: none */
    int8_t timeout_event;
} qel_stream_socket_data;
VORN_ASSERT_LAYOUT(sizeof(qel_stream_socket_data) == 32);
VORN_ASSERT_LAYOUT(offsetof(qel_stream_socket_data, timeout) == 8);

VORN_API const qel_stream_ops qel_stream_socket_ops;
VORN_API const qel_stream_ops qel_stream_udp_socket_ops;
VORN_API const qel_stream_ops qel_stream_unix_socket_ops;
VORN_API const qel_stream_ops qel_stream_unixdg_socket_ops;
VORN_API const qel_stream_ops qel_stream_generic_socket_ops;

VORN_API qel_stream* qel_stream_generic_socket_factory(const char* scheme, size_t scheme_length, const char* target, size_t target_length,
    const char* persistent_id, int options, int flags, struct timeval* timeout, qel_stream_context* context);
VORN_API ssize_t qel_stream_socket_write(qel_stream* stream, const char* buffer, size_t count);
VORN_API ssize_t qel_stream_socket_read(qel_stream* stream, char* buffer, size_t count);
VORN_API int qel_stream_socket_close(qel_stream* stream, int close_handle);
VORN_API int qel_stream_socket_flush(qel_stream* stream);
VORN_API int qel_stream_socket_cast(qel_stream* stream, int kind, void** result);
VORN_API int qel_stream_socket_stat(qel_stream* stream, qel_stream_statbuf* buffer);
VORN_API int qel_stream_socket_set_option(qel_stream* stream, int option, int value, void* parameter);
VORN_API int qel_stream_tcp_socket_set_option(qel_stream* stream, int option, int value, void* parameter);
VORN_API qel_stream* _qel_stream_sock_open_from_socket(int socket, const char* persistent_id);
VORN_API qel_stream* _qel_stream_sock_open_host(
    const char* host, unsigned short port, int socktype, struct timeval* timeout, const char* persistent_id);

/* --- The http:// wrapper, also for fetching through a proxy */
VORN_API qel_stream* qel_stream_http_open(
    qel_stream_wrapper* wrapper, const char* path, const char* mode, int options, vorn_string** opened_path, qel_stream_context* context);

/* --- Life of the layer; 0 or -1 */
VORN_API int qel_init_stream_wrappers(int module_number);
VORN_API int qel_shutdown_stream_wrappers(int module_number);
VORN_API void qel_streams_finish_page(void); /* closes "qel://output" where filters may still hold a part of the page */
VORN_API void qel_shutdown_stream_hashes(void); /* at the request's end */
/* Hooks of the "standard" module. */
VORN_API void qel_streams_forget_users(void); /* after a fatal error: what held a stream (stream_hold) is gone */
VORN_API int qel_streams_request_shutdown(int type, int module_number); /* persistent streams forget the request */
VORN_API int qel_std_filters_module_startup(int type, int module_number);
VORN_API int qel_std_filters_module_shutdown(int type, int module_number);
VORN_API int qel_user_filters_module_startup(int type, int module_number);
VORN_API int qel_user_filters_request_shutdown(int type, int module_number);
VORN_API int qel_user_streams_module_startup(int type, int module_number);
