/* How the engine's scripts are opened: through the stream layer, so that a script can come from anywhere that streams reach. */
#include "Vorn/api/engine.h"
#include "Vorn/base/string.h"
#include "Vorn/language/source.h"
#include "main/lifecycle.h"
#include "main/streams/internal.h"

namespace {

/// Half a script is none.
ptrdiff_t read(void* handle, char* buffer, size_t length) { return _qel_stream_read_of_whole(static_cast<qel_stream*>(handle), buffer, length); }

/// 0: unknown. Only that of a file is sure; filters change it on the way, and a wrapper of a script can say anything.
size_t size(void* handle)
{
    auto* stream = static_cast<qel_stream*>(handle);
    qel_stream_statbuf status;
    if (stream->ops != &qel_stream_stdio_ops || stream->readfilters.head || _qel_stream_stat(stream, &status) != 0) return 0;
    return size_t(status.st_size);
}

void close(void* stream) { _qel_stream_free(static_cast<qel_stream*>(stream), QEL_STREAM_FREE_CLOSE); }

} // namespace

int qel_stream_open_for_vorn_ex(const char* filename, vorn_file_handle* handle, int options)
{
    vorn_string* opened_path;
    qel_stream* stream = _qel_stream_open_wrapper_ex(filename, "rb", options, &opened_path, nullptr);
    if (!stream) return -1;
    *handle = {};
    handle->kind = VORN_SCRIPT_BY_STREAM;
    handle->filename = filename;
    handle->opened_path = opened_path;
    handle->handle.stream = { stream, 0, read, size, close };
    _qel_stream_set_option(stream, QEL_STREAM_OPTION_READ_BUFFER, QEL_STREAM_BUFFER_NONE, nullptr);
    return 0;
}
