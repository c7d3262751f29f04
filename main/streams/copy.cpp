/* Whole streams: into memory, to the output, into another stream.

   What a source can map, small files that is, goes in one piece. It is read, not mapped: a file that somebody cuts short meanwhile must
   not end the process. */
#include "Vorn/base/executor_globals.h"
#include "Vorn/base/owned.h"
#include "main/output.h"
#include "main/streams/internal.h"

namespace {

constexpr size_t small_piece = 8192, big_piece = 0x20000;

bool goes_in_one_piece(qel_stream* stream)
{
    return !stream->readfilters.head
        && _qel_stream_set_option(stream, QEL_STREAM_OPTION_MEMORY_MAP, QEL_STREAM_MMAP_SUPPORTED, nullptr) == QEL_STREAM_OPTION_RETURN_OK;
}

/// For somebody who wants all, and does not come back: a connection that breaks, or falls silent in the middle, is an error that is reported.
ssize_t read_of_all(qel_stream* stream, char* buffer, size_t size)
{
    const uint32_t before = stream->flags & QEL_STREAM_FLAG_ALL_WANTED;
    stream->flags |= QEL_STREAM_FLAG_ALL_WANTED;
    const ssize_t got = _qel_stream_read(stream, buffer, size);
    stream->flags = (stream->flags & ~uint32_t(QEL_STREAM_FLAG_ALL_WANTED)) | before;
    if (got <= 0) streams::check_silence(stream);
    return got;
}

bool write_all(qel_stream* stream, const char* bytes, size_t length, size_t* written)
{
    for (size_t done = 0; done < length;) {
        const ssize_t piece = _qel_stream_write(stream, bytes + done, length - done);
        if (piece <= 0) return false;
        done += size_t(piece);
        *written += size_t(piece);
    }
    return true;
}

} // namespace

/// A stream that says that this was all is not asked again.
ssize_t _qel_stream_read_of_whole(qel_stream* stream, char* buffer, size_t size)
{
    const ssize_t got = streams::is_exhausted(stream) ? 0 : read_of_all(stream, buffer, size);
    return got == 0 && qel_stream_read_failed(stream) ? -1 : got;
}

vorn_string* _qel_stream_copy_to_mem(qel_stream* stream, size_t maximum, int persistent)
{
    if (!maximum) return vorn_empty_string;
    stream_hold hold(stream);
    const size_t coming = maximum > small_piece ? streams::expected(stream) : 0;
    // One byte more than expected, so that one read finds the end, too.
    size_t room = coming ? coming + 1 : small_piece, done = 0;
    if (room > maximum) room = maximum;
    vorn_string* result = vorn_string_alloc(room, persistent);
    while (done < maximum) {
        if (done == room) {
            room = maximum / 2 < room ? maximum : room * 2;
            result = vorn_string_resize(result, room);
        }
        const ssize_t piece = read_of_all(stream, result->val + done, room - done);
        if (piece <= 0) break;
        done += size_t(piece);
        if (streams::is_exhausted(stream)) break;
    }
    if (!done) {
        vorn_string_free(result);
        return nullptr;
    }
    return streams::cut_to_fit(result, room, done);
}

ssize_t _qel_stream_passthru(qel_stream* stream)
{
    stream_hold hold(stream);
    if (goes_in_one_piece(stream)) {
        vorn_string* bytes = _qel_stream_copy_to_mem(stream, QEL_STREAM_COPY_ALL, 0);
        if (!bytes) return qel_stream_read_failed(stream) ? -1 : 0;
        const auto length = ssize_t(bytes->len);
        qel_output_write(bytes->val, bytes->len);
        vorn_string_release(bytes);
        return length;
    }
    auto* piece = static_cast<char*>(_emalloc(small_piece));
    ssize_t sent = 0, got;
    while ((got = read_of_all(stream, piece, small_piece)) > 0) {
        qel_output_write(piece, size_t(got));
        sent += got;
    }
    _efree(piece);
    return sent ? sent : got;
}

int _qel_stream_copy_to_stream_ex(qel_stream* source, qel_stream* destination, size_t maximum, size_t* copied)
{
    size_t ignored;
    if (!copied) copied = &ignored;
    *copied = 0;
    if (!maximum) return 0;
    stream_hold hold(source), hold_too(destination);
    if (goes_in_one_piece(source)) {
        const string_ref bytes(_qel_stream_copy_to_mem(source, maximum, 0));
        const bool written = !bytes || write_all(destination, bytes->val, bytes->len, copied);
        return written && (*copied == maximum || !qel_stream_read_failed(source)) ? 0 : -1;
    }
    const size_t piece_size = destination->ops == &qel_stream_stdio_ops && streams::fills_requests(source) ? big_piece : small_piece;
    auto* piece = static_cast<char*>((_emalloc)(piece_size));
    int status = 0;
    while (status == 0 && *copied < maximum) {
        const size_t wanted = maximum - *copied < piece_size ? maximum - *copied : piece_size;
        const ssize_t got = read_of_all(source, piece, wanted);
        const bool written = got <= 0 || write_all(destination, piece, size_t(got), copied);
        if (!written || got < 0 || (size_t(got) < wanted && qel_stream_read_failed(source))) status = -1;
        if (got <= 0) break;
    }
    _efree(piece);
    return status;
}

size_t _qel_stream_copy_to_stream(qel_stream* source, qel_stream* destination, size_t maximum)
{
    size_t copied;
    const int status = _qel_stream_copy_to_stream_ex(source, destination, maximum, &copied);
    return status == 0 && !copied && maximum ? 1 : copied; // 0 says that it failed
}
