/* Streams for those who want something else: a FILE*, a descriptor, a mapping, or just a stream that can seek.

   A stream without a descriptor becomes a FILE* through callbacks of the C library, which read and write the stream. Then the FILE* owns
   the stream: closing one closes the other. */
#include <errno.h>
#include <stdio.h>
#include <string.h>

#include <utility>

#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "main/errors.h"
#include "main/streams/internal.h"

namespace {

ssize_t read_cookie(void* cookie, char* buffer, size_t size) { return _qel_stream_read(static_cast<qel_stream*>(cookie), buffer, size); }

ssize_t write_cookie(void* cookie, const char* buffer, size_t size)
{
    const ssize_t written = _qel_stream_write(static_cast<qel_stream*>(cookie), buffer, size);
    return written < 0 ? 0 : written; // the C library's rule for an error
}

/// Not through _qel_stream_seek as it stands: that flushes the FILE*, which is what may be going on.
int seek_cookie(void* cookie, off64_t* position, int whence)
{
    auto* stream = static_cast<qel_stream*>(cookie);
    stream->fclose_stdiocast = QEL_STREAM_FCLOSE_NONE;
    const int status = _qel_stream_seek(stream, *position, whence);
    stream->fclose_stdiocast = QEL_STREAM_FCLOSE_FOPENCOOKIE;
    if (status != 0) return -1;
    *position = stream->position;
    return 0;
}

int close_cookie(void* cookie)
{
    auto* stream = static_cast<qel_stream*>(cookie);
    stream->fclose_stdiocast = QEL_STREAM_FCLOSE_NONE;
    stream->stdiocast = nullptr;
    const bool resource_is_closed = !stream->res || stream->res->type < 0;
    return _qel_stream_free(stream, QEL_STREAM_FREE_CLOSE | (resource_is_closed ? QEL_STREAM_FREE_RSRC_DTOR : QEL_STREAM_FREE_KEEP_RSRC));
}

FILE* open_cookie(qel_stream* stream)
{
    char mode[5];
    FILE* file = fopencookie(stream, streams::stdio_mode(stream->mode, mode), { read_cookie, write_cookie, seek_cookie, close_cookie });
    if (!file) vorn_error_noreturn(E_ERROR, "fopencookie failed");
    stream->fclose_stdiocast = QEL_STREAM_FCLOSE_FOPENCOOKIE;
    const bool can_seek = stream->ops->seek && !(stream->flags & QEL_STREAM_FLAG_NO_SEEK);
    if (can_seek && stream->position > 0) fseeko(file, _qel_stream_tell(stream), SEEK_SET);
    return file;
}

bool cast_to_file(qel_stream* stream, void** result)
{
    if (stream->stdiocast) {
        if (result) *result = stream->stdiocast;
        return true;
    }
    if (stream->ops == &qel_stream_stdio_ops && !qel_stream_is_filtered(stream)) {
        if (stream->ops->cast(stream, QEL_STREAM_AS_STDIO, result) != 0) return false;
        if (result) stream->stdiocast = static_cast<FILE*>(*result); // the kind itself closes this one
        return true;
    }
    if (result) *result = stream->stdiocast = open_cookie(stream);
    return true;
}

bool cast_to_descriptor(qel_stream* stream, int kind, void** result, bool show_errors)
{
    if (kind != QEL_STREAM_AS_FD_FOR_SELECT && qel_stream_is_filtered(stream)) {
        if (show_errors) qel_error_docref(nullptr, E_WARNING, "Cannot cast a filtered stream on this system");
        return false;
    }
    if (stream->ops->cast && stream->ops->cast(stream, kind, result) == 0) return true;
    constexpr const char* names[] = { "STDIO FILE*", "File Descriptor", "Socket Descriptor", "select()able descriptor" };
    if (show_errors) qel_error_docref(nullptr, E_WARNING, "Cannot represent a stream of type %s as a %s", stream->ops->label, names[kind]);
    return false;
}

} // namespace

const char* streams::stdio_mode(const char* mode, char (&result)[5])
{
    size_t length = 0;
    result[length++] = strchr("rwa", *mode) && *mode ? *mode : 'w';
    if (strchr(mode, 'b')) result[length++] = 'b';
    if (strchr(mode, '+')) result[length++] = '+';
    result[length] = 0;
    return result;
}

namespace {

bool cast(qel_stream* stream, int kind, void** result, bool show_errors, bool report_loss)
{
    stream_hold hold(stream);
    if (result && kind != QEL_STREAM_AS_FD_FOR_SELECT) {
        (void)_qel_stream_flush(stream, 0); // a connection may take the rest later
        streams::undo_read_ahead(stream);
    }
    const bool done = kind == QEL_STREAM_AS_STDIO ? cast_to_file(stream, result) : cast_to_descriptor(stream, kind, result, show_errors);
    if (!done) return false;
    const int64_t lost = stream->writepos - stream->readpos;
    if (report_loss && result && lost > 0 && stream->fclose_stdiocast != QEL_STREAM_FCLOSE_FOPENCOOKIE)
        qel_error_docref(nullptr, E_WARNING, "%ld bytes of buffered data lost during stream conversion!", long(lost));
    return true;
}

} // namespace

int _qel_stream_cast(qel_stream* stream, int kind, void** result, int show_errors)
{
    const int flags = kind & (QEL_STREAM_CAST_INTERNAL | QEL_STREAM_CAST_RELEASE);
    if (!cast(stream, kind & ~flags, result, show_errors, !(flags & QEL_STREAM_CAST_INTERNAL))) return -1;
    if (flags & QEL_STREAM_CAST_RELEASE) _qel_stream_free(stream, QEL_STREAM_FREE_CLOSE_CASTED);
    return 0;
}

FILE* _qel_stream_open_wrapper_as_file(const char* path, const char* mode, int options, vorn_string** opened_path)
{
    qel_stream* stream = _qel_stream_open_wrapper_ex(path, mode, options | QEL_OPEN_WILL_CAST, opened_path, nullptr);
    if (!stream) return nullptr;
    void* file;
    if (_qel_stream_cast(stream, QEL_STREAM_AS_STDIO | QEL_STREAM_CAST_RELEASE | QEL_STREAM_CAST_INTERNAL, &file, 1) == 0)
        return static_cast<FILE*>(file);
    _qel_stream_free(stream, QEL_STREAM_FREE_CLOSE);
    if (opened_path) vorn_string_release_if_any(std::exchange(*opened_path, nullptr));
    return nullptr;
}

int _qel_stream_make_seekable(qel_stream* stream, qel_stream** result, int flags)
{
    *result = nullptr;
    if (stream->ops->seek && !(stream->flags & QEL_STREAM_FLAG_NO_SEEK) && !(flags & QEL_STREAM_FORCE_CONVERSION)) {
        *result = stream;
        return QEL_STREAM_UNCHANGED;
    }
    qel_stream* copy
        = flags & QEL_STREAM_PREFER_STDIO ? _qel_stream_fopen_tmpfile() : _qel_stream_temp_create(TEMP_STREAM_DEFAULT, QEL_STREAM_MAX_MEM);
    if (!copy) return QEL_STREAM_FAILED;
    if (_qel_stream_copy_to_stream_ex(stream, copy, QEL_STREAM_COPY_ALL, nullptr) != 0) {
        _qel_stream_free(copy, QEL_STREAM_FREE_CLOSE);
        return QEL_STREAM_CRITICAL;
    }
    if (_qel_stream_free(stream, QEL_STREAM_FREE_CLOSE) < 0) { // a server may say only now that this was not all
        _qel_stream_free(copy, QEL_STREAM_FREE_CLOSE);
        return QEL_STREAM_RELEASED;
    }
    _qel_stream_seek(copy, 0, SEEK_SET);
    *result = copy;
    return QEL_STREAM_RELEASED;
}

// --- Mappings

char* _qel_stream_mmap_range(qel_stream* stream, size_t offset, size_t length, int mode, size_t* mapped_length)
{
    qel_stream_mmap_range_record range = { offset, length, mode, nullptr };
    if (_qel_stream_set_option(stream, QEL_STREAM_OPTION_MEMORY_MAP, QEL_STREAM_MMAP_MAP_RANGE, &range) != QEL_STREAM_OPTION_RETURN_OK)
        return nullptr;
    if (mapped_length) *mapped_length = range.length;
    return range.mapped;
}

int _qel_stream_mmap_unmap(qel_stream* stream)
{
    return _qel_stream_set_option(stream, QEL_STREAM_OPTION_MEMORY_MAP, QEL_STREAM_MMAP_UNMAP, nullptr) == QEL_STREAM_OPTION_RETURN_OK;
}

int _qel_stream_mmap_unmap_ex(qel_stream* stream, int64_t read)
{
    const bool moved = _qel_stream_seek(stream, read, SEEK_CUR) == 0;
    return _qel_stream_mmap_unmap(stream) && moved;
}
