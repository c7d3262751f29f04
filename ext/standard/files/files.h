/* What the functions on files and streams share. */
#pragma once

#include "Vorn/api/function.h"
#include "Vorn/api/resources.h"
#include "main/errors.h"
#include "main/streams/globals.h"
#include "main/streams/stream.h"

/// The body of flock(), also for file objects. `operation_arg_num` is the parameter that errors name; `would_block` a reference or null.
VORN_API void qel_flock_common(qel_stream* stream, int64_t operation, uint32_t operation_arg_num, qval* would_block, qval* return_value);

VORN_API int qel_file_module_startup(int type, int module_number);
VORN_API int qel_file_request_startup(int type, int module_number);
VORN_API int qel_file_module_shutdown(int type, int module_number);

/// --- What qel_stat can be asked about a path. The answer is false when the path cannot be looked at: without a word from
/// QEL_STAT_IS_WRITABLE to QEL_STAT_EXISTS, after a warning for the others.
enum {
    QEL_STAT_PERMISSIONS = 0,
    QEL_STAT_INODE = 1,
    QEL_STAT_SIZE = 2,
    QEL_STAT_OWNER = 3,
    QEL_STAT_GROUP = 4,
    QEL_STAT_ACCESSED = 5,
    QEL_STAT_MODIFIED = 6,
    QEL_STAT_CHANGED = 7,
    QEL_STAT_TYPE = 8, // of the link itself, like the other two that name it
    QEL_STAT_IS_WRITABLE = 9,
    QEL_STAT_IS_READABLE = 10,
    QEL_STAT_IS_EXECUTABLE = 11,
    QEL_STAT_IS_FILE = 12,
    QEL_STAT_IS_DIRECTORY = 13,
    QEL_STAT_IS_LINK = 14,
    QEL_STAT_EXISTS = 15,
    QEL_STAT_LINK_ARRAY = 16,
    QEL_STAT_ARRAY = 17,
};
VORN_API void qel_stat(const char* filename, size_t length, int kind, qval* return_value);
VORN_API void qel_fstat(qel_stream* stream, qval* return_value);
VORN_API int qel_filestat_request_startup(int type, int module_number);
VORN_API int qel_filestat_request_shutdown(int type, int module_number);

/// --- Copying and making folders; 0 or -1. The options are those of opening a stream. See also main/services.h.
VORN_API int qel_copy_file_ctx(const char* source, const char* destination, int source_open_options, qel_stream_context* context);
VORN_API int qel_copy_file_ex(const char* source, const char* destination, int source_open_options);
VORN_API int qel_mkdir_ex(const char* path, int mode, int options);

VORN_API int qel_dir_module_startup(int type, int module_number);
VORN_API int qel_dir_request_startup(int type, int module_number);
int qel_dir_request_shutdown(int type, int module_number);

/// flock() over record locks, which also work between machines. 0, or -1 with errno.
VORN_API int qel_flock(int descriptor, int operation);

namespace files {

/// The open stream behind a script's handle; null after throwing.
inline qel_stream* stream_of(vorn_resource* handle, const char* type_name = "stream")
{
    return static_cast<qel_stream*>(vorn_fetch_resource2(handle, type_name, qel_file_le_stream(), qel_file_le_pstream()));
}

/// A stream on its way to a script, which will close it.
inline vorn_resource* hand_out(qel_stream* stream)
{
    if (!stream) return nullptr;
    stream->exposed = 1;
    return stream->res;
}

/// Whether a script may close the stream: it can get hold of those that native code is using, too. Warns when not.
inline bool may_close(const qel_stream* stream, const vorn_resource* handle, uint32_t forbidding_flags = QEL_STREAM_FLAG_NO_FCLOSE)
{
    if (stream->exposed && !stream->enclosing_stream && !(stream->flags & forbidding_flags)) return true;
    qel_error_docref(nullptr, E_WARNING, "%d is not a valid stream resource", handle->handle);
    return false;
}

/// The request's own context, made when it is first needed.
inline qel_stream_context* default_context()
{
    if (!file_globals.default_context) file_globals.default_context = qel_stream_context_alloc();
    return file_globals.default_context;
}

/// False after throwing. No context given: the default one, or none with `no_default`.
inline bool find_context(vorn_resource* given, qel_stream_context** context, bool no_default = false)
{
    if (!given) {
        *context = no_default ? nullptr : default_context();
        return true;
    }
    *context = static_cast<qel_stream_context*>(vorn_fetch_resource(given, "Stream-Context", qel_le_stream_context()));
    return *context != nullptr;
}

/// False when something that was written has been lost: disks and servers may say so only now.
inline bool close(qel_stream* stream, int options = 0)
{
    return _qel_stream_free(stream, (stream->is_persistent ? QEL_STREAM_FREE_CLOSE_PERSISTENT : QEL_STREAM_FREE_CLOSE) | options) >= 0;
}

/// Hands a file to `take` piece by piece, until that is false. False unless all of it has been taken: half a file has no digest.
template <typename Take> bool take_whole(const char* name, qel_stream_context* context, Take take)
{
    qel_stream* stream = _qel_stream_open_wrapper_ex(name, "rb", QEL_OPEN_REPORT_ERRORS, nullptr, context);
    if (!stream) return false;
    char chunk[1024];
    ssize_t count;
    while ((count = _qel_stream_read_of_whole(stream, chunk, sizeof chunk)) > 0)
        if (!take(std::string_view(chunk, size_t(count)))) break;
    const bool is_whole = count == 0 && _qel_stream_eof(stream);
    return close(stream) && is_whole;
}

} // namespace files

/// fopen()'s companions, for modules that offer them under further names.
namespace script {

bool fclose(vorn_resource* handle);
bool feof(vorn_resource* handle);
vorn_string* fgets(vorn_resource* handle, std::optional<int64_t> length);
vorn_string* fgetc(vorn_resource* handle);
std::optional<int64_t> fwrite(vorn_resource* handle, vorn_string* data, std::optional<int64_t> length);
bool rewind(vorn_resource* handle);
std::optional<int64_t> ftell(vorn_resource* handle);
int64_t fseek(vorn_resource* handle, int64_t offset, std::optional<int64_t> whence);
vorn_string* fread(vorn_resource* handle, int64_t length);
int64_t fpassthru(vorn_resource* handle);

} // namespace script
