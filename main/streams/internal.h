/* What the files of the stream layer share with each other. */
#pragma once

#include "Vorn/base/errors.h"
#include "main/streams/stream.h"

namespace streams {

/// Scripts may not close the stream while this lives.
class stays_open {
public:
    explicit stays_open(qel_stream* stream)
        : end({ stream, stream->flags & QEL_STREAM_FLAG_NO_FCLOSE })
    {
        stream->flags |= QEL_STREAM_FLAG_NO_FCLOSE;
    }

private:
    struct put_back {
        qel_stream* stream;
        uint32_t before;
        void operator()() const { stream->flags = (stream->flags & ~uint32_t(QEL_STREAM_FLAG_NO_FCLOSE)) | before; }
    };
    at_scope_end<put_back> end;
};

/// Registers the resource types of streams.
void register_types(int module_number);

/// Takes the data through the filters from `first` to the end of the chain and leaves the output in `data`, which is empty unless the
/// result is PSFS_PASS_ON. `consumed` is what the first filter has used up. The other filters see `flags`, or none with `first_only`.
int run_filters(qel_stream* stream, qel_stream_filter* first, qel_stream_bucket_brigade* data, size_t* consumed, int flags, bool first_only = false);
void release_buckets(qel_stream_bucket_brigade* brigade);
/// Puts the filters back to the state in which they were made.
void restart_filters(qel_stream_filter_chain* chain);

/// What has become of the bytes that the write filters have given out. A connection that takes no more at the moment leaves the rest on the
/// stream, where it goes before anything else; only a failure loses it.
enum class sending { done, would_block, timed_out, failed };
/// `data`: more of them, or null. Runs script code.
sending send(qel_stream* stream, qel_stream_bucket_brigade* data);

void init_filters();
void shutdown_filters();
/// At the request's end.
void release_user_wrappers();
/// A request's own copy of a registry.
vorn_array* copy_registry(vorn_array* registry);
/// Under the name itself, else "a.b.*", "a.*" for "a.b.c".
void* find_by_pattern(vorn_array* table, const char* name);

/// A stream whose data is one block from vorn_pemalloc(), which goes when there is no stream to hold it.
qel_stream* over_block(const qel_stream_ops* ops, void* block, const char* persistent_id, const char* mode);

/// The mode in a form that the C library knows.
const char* stdio_mode(const char* mode, char (&result)[5]);

/// Moves what is underneath to where the caller believes to be. What a stream that cannot seek has read ahead is still to come. False when what is
/// written now would get to another place.
bool undo_read_ahead(qel_stream* stream);
/// Adds to the unread bytes of the read buffer.
void append_to_read_buffer(qel_stream* stream, const char* bytes, size_t length);

/// The notice about a call that has failed with errno, which stays. `count` is what the script can know of: how much a buffer takes, not how the
/// layer reads big pieces.
void report_failure(const qel_stream* stream, const char* what, size_t count);

/// Of a local file; null when it is not known.
const struct stat* status_at_opening(const qel_stream* stream);
/// How much is still to come, if the stream can tell; else 0.
size_t expected(qel_stream* stream);

/// Connects to "host:port", from where it goes on to `server`, or to another port of it: that is whom an encryption that starts later wants to meet.
qel_stream* connect_for(
    const vorn_string* server, const char* place, timeval* timeout, qel_stream_context* context, vorn_string** error_text, int* error_code);
/// The cryptography module's code for a client who takes every version it knows.
constexpr int any_tls_client = 121;

/// What the content that a server sends ends with. When it ends in another way, reading fails, after a warning.
enum class content_end { unknown, connection, length, last_chunk, reached };
/// `length`: of the whole content, the least for one that ends with the connection. What has come of it is in the read buffer;
/// what stands behind it there is dropped.
void expect_end(qel_stream* stream, content_end end, uint64_t length = 0);
/// All of the content has come: the next read that finds nothing more ends the stream, whatever becomes of the connection.
void end_content(qel_stream* stream);
/// Whether reading gives some bytes, or the end, without a look at the connection.
bool can_read_at_once(qel_stream* stream);
/// The connection has broken, which has been reported.
void break_off(qel_stream* stream);
/// Whether the last read has waited in vain.
bool has_timed_out(qel_stream* stream);
/// Fails in the same way when the server has fallen silent in the middle: for those who want all and do not come back later.
void check_silence(qel_stream* stream);

/// For a notifier that follows how the content of this stream is transferred: the start, `expected` bytes or 0 when unknown, and every piece.
/// Other streams add nothing. Run script code.
void start_progress(qel_stream* stream, size_t expected);
void add_progress(const qel_stream* stream, size_t bytes);

/// A new string with room for `room` bytes of which `length` have come.
vorn_string* cut_to_fit(vorn_string* string, size_t room, size_t length);

/// Reads until the request is complete, not just a piece.
inline bool fills_requests(const qel_stream* stream)
{
    return (stream->wrapper == &qel_plain_files_wrapper && !(stream->flags & QEL_STREAM_FLAG_IS_PIPE)) || stream->ops == &qel_stream_memory_ops
        || stream->ops == &qel_stream_temp_ops;
}

/// Nothing comes any more, not even from the read filters.
inline bool is_exhausted(const qel_stream* stream)
{
    return stream->eof && !qel_stream_has_buffered(stream) && (!stream->readfilters.head || stream->flags & QEL_STREAM_FLAG_FILTERS_CLOSED);
}

/// Fills an entry of a folder as far as the name goes. The entry's size.
ssize_t fill_entry(char* buffer, const char* name);

/// Copies to where another file may be, which stays as it is until all has been copied. `copy` fills the new file, which has these rights, at
/// `place`, and returns false after a warning, as this does.
bool replace_file(const char* from, const char* to, mode_t rights, bool (*copy)(const char* from, const char* place, const char* to));

/// For the result of an operation on a name, 0 when it failed: what was known of names may no longer be true.
int changed(int done);

/// Each read takes a whole message, and what does not fit is lost.
bool is_datagram(const qel_stream* stream);

} // namespace streams
