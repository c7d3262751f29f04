/* Streams: their life, buffered reading and writing, position and options.

   The end of a stream is entered from many sides, and each of them takes the others along:

   who calls _qel_stream_free          options                      what it finds, and leaves to the others
   native code, fclose()               CLOSE (fclose: KEEP_RSRC)    closes the resource, whose destructor comes back here and is sent away
   the resource's destructor           CLOSE | RSRC_DTOR            the resource is gone already; an enclosed stream passes the call on
                                                                    to the stream around it
   the stream around it                IGNORE_ENCLOSING             may come while the inner one is waiting for just that (in_free is 1)
   fclose() of a FILE* made by a cast  CLOSE | KEEP_RSRC            also reached from here: then everything but the record is done
   the request's end                   CLOSE | RSRC_DTOR            closes all resources; whoever else wants to free a stream then, must not

   While a stream is in use (stream_hold), its end is put off. */
#include "main/streams/stream.h"

#include <errno.h>
#include <poll.h>
#include <stdlib.h>
#include <string.h>

#include <algorithm>
#include <initializer_list>

#include "Vorn/api/print.h"
#include "Vorn/api/resources.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/executor_globals.h"
#include "Vorn/objects/exceptions.h"
#include "main/errors.h"
#include "main/format.h"
#include "main/network.h"
#include "main/sapi.h"
#include "main/streams/globals.h"
#include "main/streams/internal.h"

namespace {

int stream_type, persistent_stream_type, filter_type;

/// What only this file knows of a stream.
struct stream_record {
    qel_stream stream;
    qel_stream_bucket_brigade unsent; // what the write filters have given out; see streams::send
    size_t sent; // of the first bucket
    streams::content_end end;
    uint64_t missing; // bytes until then, if it is known
};
stream_record* record_of(qel_stream* stream) { return reinterpret_cast<stream_record*>(stream); }
bool has_unsent(qel_stream* stream) { return record_of(stream)->unsent.head; }

size_t buffered(const qel_stream* stream) { return size_t(stream->writepos - stream->readpos); }

/// From the current position; what lies beyond all numbers means the last one.
int64_t target_of(const qel_stream* stream, int64_t offset)
{
    int64_t target;
    return __builtin_add_overflow(stream->position, offset, &target) ? (offset < 0 ? INT64_MIN : INT64_MAX) : target;
}

void advance(qel_stream* stream, size_t bytes)
{
    if (stream->position >= 0) stream->position = target_of(stream, int64_t(bytes));
}

void drop_read_buffer(qel_stream* stream) { stream->readpos = stream->writepos = 0; }

bool can_seek(const qel_stream* stream) { return stream->ops->seek && !(stream->flags & QEL_STREAM_FLAG_NO_SEEK); }

bool reads_directly(const qel_stream* stream)
{
    return !stream->readfilters.head && (stream->flags & QEL_STREAM_FLAG_NO_BUFFER || stream->chunk_size == 1);
}

/// Files, memory and what is unpacked from them never keep anybody waiting.
bool is_at_hand(const qel_stream* stream)
{
    if (stream->ops == &qel_stream_stdio_ops) return !(stream->flags & QEL_STREAM_FLAG_IS_PIPE);
    return stream->ops == &qel_stream_memory_ops || stream->ops == &qel_stream_temp_ops || stream->ops == &qel_stream_rfc2397_ops
        || !stream->ops->cast;
}

/// Without a buffer, all that is at hand can be had at once.
bool reads_until_full(const qel_stream* stream) { return streams::fills_requests(stream) || (reads_directly(stream) && is_at_hand(stream)); }

/// How much one fill reads when `size` bytes are wanted.
size_t piece_size(const qel_stream* stream, size_t size)
{
    constexpr size_t largest_of_network = 0x10000; // local ones can be larger
    if (!streams::is_datagram(stream)) return stream->chunk_size;
    return size > largest_of_network ? size : largest_of_network;
}

// --- The end of a stream

/// The request's handle on a persistent stream goes, the stream stays.
void forget_resource(vorn_resource* resource) { static_cast<qel_stream*>(resource->ptr)->res = nullptr; }

void free_from_resource(vorn_resource* resource)
{
    auto* stream = static_cast<qel_stream*>(resource->ptr);
    const bool nested = stream->in_free;
    const int result = _qel_stream_free(stream, QEL_STREAM_FREE_CLOSE | QEL_STREAM_FREE_RSRC_DTOR);
    if (!nested) file_globals.pclose_ret = result;
}

/// A resource of its own keeps the stream in reach of the request's end, in case a bailout jumps over the last holder.
int close_later(qel_stream* stream, int options)
{
    if (stream->flags & QEL_STREAM_FLAG_CLOSE_LATER) return 0;
    if (stream->res && !(options & QEL_STREAM_FREE_RSRC_DTOR)) {
        stream->res->type = -1;
        stream->res->ptr = nullptr;
        if (!(options & QEL_STREAM_FREE_KEEP_RSRC)) vorn_list_delete(stream->res);
    }
    stream->res = vorn_register_resource(stream, stream->is_persistent ? persistent_stream_type : stream_type);
    stream->flags |= QEL_STREAM_FLAG_CLOSE_LATER | (options & QEL_STREAM_FREE_PRESERVE_HANDLE ? QEL_STREAM_FLAG_NO_CLOSE : 0);
    return 0;
}

/// A connection that does not block still gets the time to take what has been reported as written. False when it does not take all.
bool send_rest(qel_stream* stream)
{
    if (executor_globals.flags & VORN_EXECUTOR_GIVEN_UP) return false;
    const bool is_scripted = stream->wrapperdata.type == QVAL_TYPE_OBJECT; // nothing there to wait for
    int descriptor = -1;
    const bool can_wait
        = !is_scripted && stream->ops->cast && stream->ops->cast(stream, QEL_STREAM_AS_FD_FOR_SELECT, reinterpret_cast<void**>(&descriptor)) == 0;
    const timeval timeout = { file_globals.default_socket_timeout, 0 };
    const network::time_limit limit(&timeout);
    const stream_record* record = record_of(stream);
    for (bool moves = can_wait; moves && limit.wait(descriptor, POLLOUT) > 0;) {
        const stream_record before = *record;
        const streams::sending status = streams::send(stream, nullptr);
        if (status != streams::sending::would_block) return status == streams::sending::done;
        moves = record->sent != before.sent || record->unsent.head != before.unsent.head;
    }
    qel_error_docref(nullptr, E_NOTICE, "The connection has not taken all that was written to it");
    return false;
}

/// False when something is lost. A script's filter may still want to hold the stream while it gives out what it has kept back.
bool flush_at_end(qel_stream* stream)
{
    vorn_resource* resource = stream->writefilters.head && !stream->res ? vorn_register_resource(stream, stream_type) : nullptr;
    if (resource) stream->res = resource;
    const bool done = _qel_stream_flush(stream, 1) >= 0;
    if (!resource) return done;
    stream->res = nullptr;
    resource->type = -1;
    resource->ptr = nullptr;
    vorn_list_delete(resource);
    return done;
}

void drop_handle(vorn_resource** handle)
{
    vorn_resource* resource = *handle;
    *handle = nullptr;
    if (resource) vorn_list_delete(resource);
}

void remove_filters(qel_stream_filter_chain& chain)
{
    while (qel_stream_filter* filter = chain.head) {
        if (filter->res) vorn_list_close(filter->res);
        qel_stream_filter_remove(filter, 1);
    }
}

/// False when the wrapper hears only now that something has been lost.
bool release_record(qel_stream* stream, int options)
{
    if (stream == sapi_globals.request.request_body) { // the rest of it has nowhere to go
        sapi_globals.request.request_body = nullptr;
        sapi_globals.post_read = true;
    }
    streams::release_buckets(&record_of(stream)->unsent);
    stream->flags |= QEL_STREAM_FLAG_FILTERING; // nobody who hears of the end flushes the others: there is nothing to write to
    remove_filters(stream->readfilters);
    remove_filters(stream->writefilters);
    bool done = true;
    if (qel_stream_wrapper* wrapper = stream->wrapper; wrapper && wrapper->wops->stream_closer) {
        stream->wrapper = nullptr;
        done = wrapper->wops->stream_closer(wrapper, stream) >= 0;
    }
    qval_clear(&stream->wrapperdata);
    const bool persistent = stream->is_persistent;
    if (stream->readbuf) vorn_pefree(stream->readbuf, persistent);
    if (persistent && options & QEL_STREAM_FREE_PERSISTENT)
        vorn_hash_apply_with_argument(
            &executor_globals.persistent_list,
            [](qval* entry, void* freed) -> int { return entry->res->ptr == freed ? VORN_HASH_APPLY_REMOVE : VORN_HASH_APPLY_KEEP; }, stream);
    if (stream->orig_path) vorn_pefree(stream->orig_path, persistent);
    vorn_pefree(stream, persistent);
    return done;
}

// --- Reading

void report_cut(qel_stream* stream, const char* what)
{
    const uint64_t missing = record_of(stream)->missing;
    const bool is_told = !(stream->flags & QEL_STREAM_FLAG_SUPPRESS_ERRORS);
    streams::break_off(stream);
    if (!is_told) return;
    if (missing)
        qel_error_docref(nullptr, E_WARNING, "%s before the end of the content: %lu bytes are missing", what, missing);
    else
        qel_error_docref(nullptr, E_WARNING, "%s before the end of the content", what);
}

void look_at_end(qel_stream* stream)
{
    const stream_record* record = record_of(stream);
    if (record->missing || record->end == streams::content_end::last_chunk) report_cut(stream, "The connection has ended");
}

/// Remembers an error for those who have already got what came before it.
ssize_t note_outcome(qel_stream* stream, ssize_t got)
{
    if (got < 0) {
        if (stream->eof)
            streams::break_off(stream);
        else
            stream->flags |= QEL_STREAM_FLAG_READ_FAILED;
    } else if (got > 0) {
        stream->flags &= ~uint32_t(QEL_STREAM_FLAG_READ_FAILED);
        stream_record* record = record_of(stream);
        record->missing -= std::min(record->missing, uint64_t(got));
        if (!record->missing && record->end == streams::content_end::length) streams::end_content(stream);
    } else if (stream->eof) {
        look_at_end(stream);
    }
    return got;
}

ssize_t read_underneath(qel_stream* stream, char* buffer, size_t count)
{
    if (stream->flags & QEL_STREAM_FLAG_IS_DIR) memset(buffer, 0, count); // an entry ends long before its end, and scripts see all of it
    // The server may keep the connection, and what follows there is no part of the content.
    const stream_record* record = record_of(stream);
    if (record->end == streams::content_end::reached) {
        stream->eof = 1;
        return 0;
    }
    if (record->end == streams::content_end::length) count = std::min(count, size_t(record->missing));
    return note_outcome(stream, stream->ops->read(stream, buffer, count));
}

/// One read of the kind into the free end of the buffer. Script code in it can read from this very stream, so the buffer is not on the
/// stream meanwhile.
int fill_unfiltered(qel_stream* stream, size_t size)
{
    size_t start = size_t(stream->readpos), end = size_t(stream->writepos), length = stream->readbuflen;
    const size_t chunk = piece_size(stream, size);
    char* buffer = stream->readbuf;
    if (end - start >= size) return 0;
    if (length - end < chunk && start) {
        memmove(buffer, buffer + start, end - start);
        end -= start;
        start = 0;
    }
    if (length - end < chunk) {
        length += length > chunk ? length : chunk;
        buffer = static_cast<char*>(buffer ? vorn_perealloc(buffer, length, stream->is_persistent) : vorn_pemalloc(length, stream->is_persistent));
    }
    stream->readbuf = nullptr;
    stream->readbuflen = 0;
    drop_read_buffer(stream);
    on_bailout keep_text([=] {
        if (stream->readbuf) return vorn_pefree(buffer, stream->is_persistent);
        stream->readbuf = buffer;
        stream->readbuflen = length;
        stream->readpos = int64_t(start);
        stream->writepos = int64_t(end);
    });
    const ssize_t got = read_underneath(stream, buffer + end, chunk);

    char* others = stream->readbuf;
    const size_t others_start = size_t(stream->readpos), others_length = buffered(stream);
    stream->readbuf = buffer;
    stream->readbuflen = length;
    stream->readpos = int64_t(start);
    stream->writepos = int64_t(end + size_t(got > 0 ? got : 0));
    if (others) [[unlikely]] {
        streams::append_to_read_buffer(stream, others + others_start, others_length);
        vorn_pefree(others, stream->is_persistent);
    }
    return got < 0 ? -1 : 0;
}

/// Reads until the buffer has `size` bytes, or a piece more than before. Whoever waits for somebody gets what has come.
int fill_filtered(qel_stream* stream, size_t size)
{
    const size_t chunk_size = piece_size(stream, size), before = buffered(stream);
    if (before >= size) return 0;
    const size_t most = is_at_hand(stream) ? before + chunk_size : before + 1, wanted = size < most ? size : most;
    auto* chunk = static_cast<char*>((_emalloc)(chunk_size));
    int status = 0;
    while (buffered(stream) < wanted) {
        const ssize_t got = stream->eof ? 0 : read_underneath(stream, chunk, chunk_size);
        if (got < 0 && !buffered(stream)) {
            status = -1;
            break;
        }
        if (got > 0)
            stream->flags &= ~uint32_t(QEL_STREAM_FLAG_FILTERS_CLOSED);
        else if (stream->flags & QEL_STREAM_FLAG_FILTERS_CLOSED)
            break;
        if (stream->eof) stream->flags |= QEL_STREAM_FLAG_FILTERS_CLOSED;
        qel_stream_bucket_brigade data = {};
        if (got > 0) qel_stream_bucket_append(&data, qel_stream_bucket_new(stream, chunk, size_t(got), 0, 0));
        const int flags = stream->eof ? PSFS_FLAG_FLUSH_CLOSE : got > 0 ? PSFS_FLAG_NORMAL : PSFS_FLAG_FLUSH_INC;
        if (streams::run_filters(stream, stream->readfilters.head, &data, nullptr, flags) == PSFS_ERR_FATAL) {
            stream->eof = 1;
            stream->flags |= QEL_STREAM_FLAG_FILTERS_CLOSED | QEL_STREAM_FLAG_READ_FAILED;
            status = buffered(stream) ? 0 : -1;
            break;
        }
        while (qel_stream_bucket* bucket = data.head) {
            streams::append_to_read_buffer(stream, bucket->buf, bucket->buflen);
            qel_stream_bucket_unlink(bucket);
            qel_stream_bucket_delref(bucket);
        }
        if (got <= 0) break;
    }
    _efree(chunk);
    return status;
}

size_t take_buffered(qel_stream* stream, char* buffer, size_t size)
{
    const size_t taken = buffered(stream) < size ? buffered(stream) : size;
    if (!taken) return 0;
    memcpy(buffer, stream->readbuf + stream->readpos, taken);
    stream->readpos += int64_t(taken);
    return taken;
}

/// A line, in `fixed` or, when that is null, in a new block behind `head` free bytes. `limit` is the most it may have.
char* collect_line(qel_stream* stream, char* fixed, size_t limit, size_t head, size_t* length)
{
    stream_hold hold(stream);
    char* block = fixed;
    size_t used = 0, room = 0;
    for (bool complete = false; !complete;) {
        const size_t available = buffered(stream);
        if (!available) {
            const bool may_have_grown = !used && stream->ops == &qel_stream_stdio_ops && !(stream->flags & QEL_STREAM_FLAG_IS_PIPE);
            if (streams::is_exhausted(stream) && !may_have_grown) break;
            _qel_stream_fill_read_buffer(stream, fixed && limit < stream->chunk_size ? limit : stream->chunk_size);
            if (!buffered(stream)) break;
            continue;
        }
        const bool may_look_on = stream->flags & QEL_STREAM_FLAG_DETECT_EOL && !stream->eof && streams::fills_requests(stream);
        if (may_look_on && stream->readbuf[stream->writepos - 1] == '\r') {
            _qel_stream_fill_read_buffer(stream, available + 1); // the next byte decides
            if (buffered(stream) != available) continue;
        }
        const char* start = stream->readbuf + stream->readpos;
        const char* end = qel_stream_locate_eol(stream, nullptr);
        size_t piece = end ? size_t(end - start) + 1 : available;
        complete = end != nullptr;
        if (piece >= limit - used) {
            piece = limit - used;
            complete = true;
        }
        if (!fixed && used + piece >= room) {
            room = ((used ? (used + piece) * 2 : piece) + 8) & ~size_t(7);
            block = static_cast<char*>(block ? _erealloc(block, head + room) : (_emalloc)(head + room));
        }
        memcpy(block + head + used, start, piece);
        stream->readpos += int64_t(piece);
        advance(stream, piece);
        used += piece;
        if (complete) break;
    }
    if (!used && !(fixed && buffered(stream))) return nullptr;
    block[head + used] = 0;
    if (length) *length = used;
    return block;
}

// --- Writing

/// False after a notice, when the bytes would get to another place.
bool turn_to_writing(qel_stream* stream, size_t count)
{
    const bool done = streams::undo_read_ahead(stream);
    if (!done) streams::report_failure(stream, "Write", count);
    return done;
}

ssize_t write_unfiltered(qel_stream* stream, const char* buffer, size_t count)
{
    if (!turn_to_writing(stream, count)) return -1;
    size_t written = 0;
    while (written < count) {
        const ssize_t piece = stream->ops->write(stream, buffer + written, count - written);
        if (piece <= 0) return written ? ssize_t(written) : piece;
        advance(stream, size_t(piece));
        written += size_t(piece);
    }
    return ssize_t(written);
}

/// No buffer: only what the filters have kept back.
streams::sending write_filtered(qel_stream* stream, const char* buffer, size_t count, size_t* consumed, int flags)
{
    qel_stream_bucket_brigade data = {};
    if (buffer) qel_stream_bucket_append(&data, qel_stream_bucket_new(stream, const_cast<char*>(buffer), count, 0, 0));
    if (streams::run_filters(stream, stream->writefilters.head, &data, consumed, flags) == PSFS_ERR_FATAL) return streams::sending::failed;
    return streams::send(stream, &data);
}

// --- Position

/// How many bytes the target lies ahead; -1 when it does not, or nobody knows.
int64_t distance_to(const qel_stream* stream, int64_t offset, int whence)
{
    if (whence == SEEK_CUR) return std::max(offset, int64_t(-1));
    return whence == SEEK_SET && stream->position >= 0 && offset >= stream->position ? offset - stream->position : -1;
}

bool seek_in_buffer(qel_stream* stream, int64_t distance)
{
    if (distance < 0 || distance > int64_t(buffered(stream))) return false;
    // Others can go on in a file, or change what comes next. Unpacked text is the stream's own, and unpacked anew to go back.
    const bool is_shared = stream->ops->cast;
    if (is_shared ? stream->flags & QEL_STREAM_FLAG_NO_BUFFER || !distance : !buffered(stream)) return false;
    stream->readpos += distance;
    advance(stream, size_t(distance));
    if (is_shared || !buffered(stream)) stream->eof = 0; // only reading finds the end
    return true;
}

int skip_forward(qel_stream* stream, int64_t bytes)
{
    char skipped[1024];
    while (bytes > 0) {
        const ssize_t got = _qel_stream_read(stream, skipped, bytes < int64_t(sizeof skipped) ? size_t(bytes) : sizeof skipped);
        if (got <= 0) return -1;
        bytes -= got;
    }
    stream->eof = 0;
    return 0;
}

} // namespace

void streams::register_types(int module_number)
{
    stream_type = vorn_register_list_destructors_ex(free_from_resource, nullptr, "stream", module_number);
    persistent_stream_type = vorn_register_list_destructors_ex(forget_resource, free_from_resource, "persistent stream", module_number);
    filter_type = vorn_register_list_destructors_ex(nullptr, nullptr, "stream filter", module_number);
}

int qel_file_le_stream() { return stream_type; }
int qel_file_le_pstream() { return persistent_stream_type; }
int qel_file_le_stream_filter() { return filter_type; }

bool streams::undo_read_ahead(qel_stream* stream)
{
    if (!buffered(stream) || !can_seek(stream)) return true;
    // Other streams and programs can have moved in the same file, so only the distance is certain there.
    const bool by_distance = stream->ops == &qel_stream_stdio_ops && !stream->readfilters.head;
    int64_t reached = stream->position;
    const int64_t offset = by_distance ? -int64_t(buffered(stream)) : stream->position;
    if (stream->ops->seek(stream, offset, by_distance ? SEEK_CUR : SEEK_SET, &reached) != 0) return stream->ops != &qel_stream_stdio_ops;
    stream->position = reached;
    drop_read_buffer(stream);
    stream->eof = 0;
    return true;
}

void streams::expect_end(qel_stream* stream, content_end end, uint64_t length)
{
    stream_record* record = record_of(stream);
    record->end = end;
    record->missing = length - std::min(length, uint64_t(buffered(stream)));
    if (end != content_end::unknown) stream->flags |= QEL_STREAM_FLAG_ALL_WANTED;
    if (end != content_end::length || record->missing) return;
    stream->writepos = stream->readpos + int64_t(length);
    end_content(stream);
}

void streams::end_content(qel_stream* stream)
{
    if (record_of(stream)->end == content_end::unknown) return;
    record_of(stream)->end = content_end::reached;
    record_of(stream)->missing = 0;
    stream->flags |= QEL_STREAM_FLAG_SUPPRESS_ERRORS;
}

bool streams::can_read_at_once(qel_stream* stream) { return buffered(stream) || record_of(stream)->end == content_end::reached; }

void streams::break_off(qel_stream* stream)
{
    const content_end end = record_of(stream)->end;
    if (end == content_end::reached) return;
    stream->flags |= QEL_STREAM_FLAG_READ_FAILED;
    if (end != content_end::unknown) stream->flags |= QEL_STREAM_FLAG_SUPPRESS_ERRORS; // nobody needs to hear of it twice
    expect_end(stream, content_end::unknown);
}

bool streams::has_timed_out(qel_stream* stream)
{
    qval state;
    qval_set_new_array(&state, 0);
    _qel_stream_set_option(stream, QEL_STREAM_OPTION_META_DATA, 0, &state);
    const qval* timed_out = vorn_hash_str_find(state.arr, VORN_LITERAL("timed_out"));
    const bool result = timed_out && timed_out->type == QVAL_TYPE_TRUE;
    qval_release(&state);
    return result;
}

void streams::check_silence(qel_stream* stream)
{
    if (stream->eof || record_of(stream)->end == content_end::unknown) return;
    if (has_timed_out(stream)) report_cut(stream, "The server has fallen silent");
}

void streams::append_to_read_buffer(qel_stream* stream, const char* bytes, size_t length)
{
    if (stream->readbuflen - size_t(stream->writepos) < length) {
        const size_t unread = buffered(stream);
        if (stream->readpos) {
            memmove(stream->readbuf, stream->readbuf + stream->readpos, unread);
            stream->readpos = 0;
            stream->writepos = int64_t(unread);
        }
        if (stream->readbuflen - unread < length) {
            const size_t room = stream->readbuflen + (length > stream->readbuflen ? length : stream->readbuflen);
            stream->readbuf = static_cast<char*>(vorn_perealloc(stream->readbuf, room, stream->is_persistent));
            stream->readbuflen = room;
        }
    }
    if (length) memcpy(stream->readbuf + stream->writepos, bytes, length);
    stream->writepos += int64_t(length);
}

streams::sending streams::send(qel_stream* stream, qel_stream_bucket_brigade* data)
{
    stream_record* record = record_of(stream);
    while (data && data->head) qel_stream_bucket_append(&record->unsent, qel_stream_bucket_make_writeable(data->head));
    // Script code in the write below can come here again: its bytes follow then.
    if (stream->flags & QEL_STREAM_FLAG_SENDING) return sending::done;
    if (!record->unsent.head) return sending::done;
    stream->flags |= QEL_STREAM_FLAG_SENDING;
    at_scope_end sent([=] { stream->flags &= ~uint32_t(QEL_STREAM_FLAG_SENDING); });
    sending status = turn_to_writing(stream, record->unsent.head->buflen) ? sending::done : sending::failed;
    while (qel_stream_bucket* bucket = status == sending::done ? record->unsent.head : nullptr) {
        if (const size_t left = bucket->buflen - record->sent) {
            errno = 0;
            const ssize_t piece = stream->ops->write ? stream->ops->write(stream, bucket->buf + record->sent, left) : -1;
            if (piece <= 0) {
                status = piece == 0 ? sending::would_block : errno == EAGAIN ? sending::timed_out : sending::failed;
                break;
            }
            advance(stream, size_t(piece));
            record->sent += size_t(piece);
            continue;
        }
        record->sent = 0;
        qel_stream_bucket_unlink(bucket);
        qel_stream_bucket_delref(bucket);
    }
    if (status == sending::failed) {
        record->sent = 0;
        release_buckets(&record->unsent);
    }
    return status;
}

qel_stream* _qel_stream_alloc(const qel_stream_ops* ops, void* abstract, const char* persistent_id, const char* mode)
{
    const bool persistent = persistent_id != nullptr;
    auto* stream = static_cast<qel_stream*>(vorn_pecalloc(1, sizeof(stream_record), persistent));
    stream->ops = ops;
    stream->abstract = abstract;
    stream->readfilters.stream = stream->writefilters.stream = stream;
    stream->is_persistent = persistent;
    stream->chunk_size = file_globals.def_chunk_size;
    if (file_globals.auto_detect_line_endings) stream->flags |= QEL_STREAM_FLAG_DETECT_EOL;
    qel_strlcpy(stream->mode, mode, sizeof stream->mode);
    {
        on_bailout forget([=] {
            if (persistent) free(stream);
        });
        stream->res = vorn_register_resource(stream, persistent ? persistent_stream_type : stream_type);
    }
    if (persistent) vorn_register_persistent_resource(persistent_id, strlen(persistent_id), stream, persistent_stream_type);
    return stream;
}

qel_stream* streams::over_block(const qel_stream_ops* ops, void* block, const char* persistent_id, const char* mode)
{
    on_bailout forget([=] {
        if (persistent_id) free(block);
    });
    qel_stream* stream = _qel_stream_alloc(ops, block, persistent_id, mode);
    if (!stream) vorn_pefree(block, persistent_id);
    return stream;
}

qel_stream* qel_stream_encloses(qel_stream* enclosing, qel_stream* enclosed)
{
    qel_stream* previous = enclosed->enclosing_stream;
    enclosed->exposed = 1;
    enclosed->enclosing_stream = enclosing;
    return previous;
}

int qel_stream_from_persistent_id(const char* persistent_id, qel_stream** stream)
{
    const qval* entry = vorn_hash_str_find(&executor_globals.persistent_list, persistent_id, strlen(persistent_id));
    if (!entry) return QEL_STREAM_PERSISTENT_NOT_EXIST;
    if (entry->res->type != persistent_stream_type) return QEL_STREAM_PERSISTENT_FAILURE;
    if (!stream) return QEL_STREAM_PERSISTENT_SUCCESS;
    *stream = static_cast<qel_stream*>(entry->res->ptr);
    if ((*stream)->res) {
        (*stream)->res->header.refcount++;
    } else {
        entry->res->header.refcount++;
        (*stream)->res = vorn_register_resource(*stream, persistent_stream_type);
    }
    return QEL_STREAM_PERSISTENT_SUCCESS;
}

void qel_streams_forget_users()
{
    for (vorn_element entry : elements(&executor_globals.regular_list))
        if (const int type = entry.val.res->type; type == stream_type || type == persistent_stream_type)
            static_cast<qel_stream*>(entry.val.res->ptr)->flags &= ~uint32_t(QEL_STREAM_FLAG_IN_USE);
}

int qel_streams_request_shutdown(int, int)
{
    vorn_hash_apply(&executor_globals.persistent_list, [](qval* entry) -> int {
        if (entry->res->type != persistent_stream_type) return VORN_HASH_APPLY_KEEP;
        auto* stream = static_cast<qel_stream*>(entry->res->ptr);
        stream->res = nullptr;
        stream->flags &= ~uint32_t(QEL_STREAM_FLAG_IN_USE | QEL_STREAM_FLAG_FILTERING | QEL_STREAM_FLAG_SENDING);
        drop_handle(&stream->ctx);
        for (const qel_stream_filter_chain* chain : { &stream->readfilters, &stream->writefilters })
            for (qel_stream_filter* filter = chain->head; filter; filter = filter->next) drop_handle(&filter->res);
        return VORN_HASH_APPLY_KEEP;
    });
    return 0;
}

namespace {

/// Lets script code run although an exception is on its way: a stream that is closed by it must still be written to its end.
struct despite_exception {
    const vorn_exception_aside aside = vorn_exception_put_aside();
    ~despite_exception() { vorn_exception_bring_back(aside); }
};

} // namespace

int _qel_stream_free(qel_stream* stream, int options)
{
    const bool request_ends = executor_globals.flags & VORN_EXECUTOR_IN_RESOURCE_SHUTDOWN;
    if (request_ends && !(options & (QEL_STREAM_FREE_RSRC_DTOR | QEL_STREAM_FREE_IGNORE_ENCLOSING))) return 1;
    if (stream->in_free) {
        if (stream->in_free != 1 || !(options & QEL_STREAM_FREE_IGNORE_ENCLOSING) || stream->enclosing_stream) return 1;
        options |= QEL_STREAM_FREE_RSRC_DTOR;
    } else if (stream->flags & QEL_STREAM_FLAG_IN_USE && !request_ends) {
        return close_later(stream, options);
    }
    despite_exception run;
    stream->in_free++;
    if (options & QEL_STREAM_FREE_RSRC_DTOR) {
        stream->res = nullptr; // its record goes when the destructor has returned
        if (qel_stream* enclosing = stream->enclosing_stream; enclosing && !(options & QEL_STREAM_FREE_IGNORE_ENCLOSING)) {
            stream->enclosing_stream = nullptr;
            return _qel_stream_free(enclosing, (options | QEL_STREAM_FREE_CALL_DTOR | QEL_STREAM_FREE_KEEP_RSRC) & ~QEL_STREAM_FREE_RSRC_DTOR);
        }
    }
    const bool keep_handle = options & QEL_STREAM_FREE_PRESERVE_HANDLE || stream->flags & QEL_STREAM_FLAG_NO_CLOSE;
    if (keep_handle && stream->fclose_stdiocast == QEL_STREAM_FCLOSE_FOPENCOOKIE) {
        stream->exposed = 1; // it lives on behind the FILE*
        stream->in_free--;
        return 0;
    }

    const bool must_flush = stream->flags & QEL_STREAM_FLAG_WAS_WRITTEN || stream->writefilters.head || has_unsent(stream);
    bool is_complete = true;
    // A script's filter can throw: the file is closed all the same.
    const bool returned = !must_flush || guarded([&] { is_complete = flush_at_end(stream); });

    if (vorn_resource* resource = stream->res) {
        vorn_list_close(resource);
        if (!(options & QEL_STREAM_FREE_KEEP_RSRC)) {
            stream->res = nullptr;
            vorn_list_delete(resource);
        }
    }

    int result = 0;
    if (options & QEL_STREAM_FREE_CALL_DTOR) {
        if (stream->fclose_stdiocast == QEL_STREAM_FCLOSE_FOPENCOOKIE) {
            stream->in_free = 0;
            const int status = fclose(stream->stdiocast); // comes back here without the FILE*
            if (!returned) vorn_bailout();
            return is_complete || status ? status : -1;
        }
        FILE* file = stream->fclose_stdiocast == QEL_STREAM_FCLOSE_FDOPEN && !keep_handle ? stream->stdiocast : nullptr;
        stream->stdiocast = nullptr;
        result = stream->ops->close(stream, !keep_handle && !file);
        stream->abstract = nullptr;
        if (file && fclose(file) != 0) is_complete = false; // closes the descriptor, too
    }
    vorn_resource* context = stream->ctx;
    if (!(options & QEL_STREAM_FREE_RELEASE_STREAM))
        stream->ctx = nullptr;
    else if (!release_record(stream, options))
        is_complete = false;
    if (context) vorn_list_delete(context);
    if (!returned) vorn_bailout();
    return is_complete || result ? result : -1;
}

int _qel_stream_free_enclosed(qel_stream* stream, int options) { return _qel_stream_free(stream, options | QEL_STREAM_FREE_IGNORE_ENCLOSING); }

int _qel_stream_fill_read_buffer(qel_stream* stream, size_t size)
{
    return stream->readfilters.head ? fill_filtered(stream, size) : fill_unfiltered(stream, size);
}

ssize_t _qel_stream_read(qel_stream* stream, char* buffer, size_t size)
{
    if (size && size <= buffered(stream)) {
        advance(stream, take_buffered(stream, buffer, size));
        return ssize_t(size);
    }
    stream_hold hold(stream);
    const bool until_full = reads_until_full(stream);
    size_t done = take_buffered(stream, buffer, size);
    while (done < size && (!done || until_full)) {
        ssize_t piece;
        // A file's big pieces need no detour.
        if (reads_directly(stream) || (until_full && !stream->readfilters.head && size - done >= stream->chunk_size && !buffered(stream))) {
            piece = read_underneath(stream, buffer + done, size - done);
        } else {
            piece = _qel_stream_fill_read_buffer(stream, size - done);
            if (piece == 0) piece = ssize_t(take_buffered(stream, buffer + done, size - done));
        }
        if (piece < 0 && !done) return piece;
        if (piece <= 0) break;
        done += size_t(piece);
    }
    advance(stream, done);
    return ssize_t(done);
}

qel_stream_dirent* _qel_stream_readdir(qel_stream* directory, qel_stream_dirent* entry)
{
    constexpr ssize_t size = sizeof *entry;
    if (directory->readfilters.head) return _qel_stream_read(directory, entry->d_name, size) == size ? entry : nullptr;
    stream_hold hold(directory);
    if (note_outcome(directory, directory->ops->read(directory, entry->d_name, size)) != size) return nullptr;
    advance(directory, size);
    return entry;
}

int _qel_stream_getc(qel_stream* stream)
{
    char character;
    return _qel_stream_read(stream, &character, 1) > 0 ? static_cast<unsigned char>(character) : -1;
}

size_t streams::expected(qel_stream* stream)
{
    qel_stream_statbuf current;
    const qel_stream_statbuf* status = status_at_opening(stream);
    if (!status) {
        if (_qel_stream_stat(stream, &current) != 0) return 0;
        status = &current;
    }
    const int64_t position = stream->position > 0 ? stream->position : 0;
    return status->st_size > position ? size_t(status->st_size - position) : 0;
}

vorn_string* qel_stream_read_to_str(qel_stream* stream, size_t length)
{
    stream_hold hold(stream);
    // The length is a wish: memory is taken for what comes.
    const bool until_full = reads_until_full(stream);
    size_t room = length, done = 0;
    if (length > 0x10000) {
        const bool in_one_piece = !until_full && (reads_directly(stream) || streams::is_datagram(stream));
        const size_t coming = streams::fills_requests(stream) ? streams::expected(stream) : in_one_piece ? 0x100000 : buffered(stream);
        room = coming > 0x10000 ? (coming < length ? coming : length) : 0x10000;
    }
    vorn_string* result = vorn_string_alloc(room, false);
    for (;;) {
        const ssize_t piece = _qel_stream_read(stream, result->val + done, room - done);
        if (piece < 0 && !done) {
            vorn_string_free(result);
            return nullptr;
        }
        if (piece > 0) done += size_t(piece);
        if (piece <= 0 || done < room || done == length || !until_full) break;
        room = length / 4 < room ? length : room * 4;
        result = vorn_string_resize(result, room);
    }
    return streams::cut_to_fit(result, room, done);
}

vorn_string* streams::cut_to_fit(vorn_string* string, size_t room, size_t length)
{
    if (!length) {
        vorn_string_free(string);
        return vorn_empty_string;
    }
    if (length < room / 2)
        string = vorn_string_resize(string, length);
    else
        string->len = length;
    string->val[length] = 0;
    return string;
}

char* _qel_stream_get_line(qel_stream* stream, char* buffer, size_t maximum, size_t* length)
{
    if (buffer) return maximum ? collect_line(stream, buffer, maximum - 1, 0, length) : nullptr;
    return collect_line(stream, nullptr, SIZE_MAX, 0, length);
}

vorn_string* qel_stream_get_line_string(qel_stream* stream, size_t maximum)
{
    // Most lines lie in the buffer as a whole.
    const char* end = stream->flags & QEL_STREAM_FLAG_DETECT_EOL ? nullptr : qel_stream_locate_eol(stream, nullptr);
    if (const char* start = stream->readbuf + stream->readpos; end && (!maximum || size_t(end - start) < maximum)) {
        vorn_string* line = vorn_string_init(start, size_t(end - start) + 1, false);
        stream->readpos += int64_t(line->len);
        advance(stream, line->len);
        return line;
    }
    size_t length;
    auto* line = reinterpret_cast<vorn_string*>(collect_line(stream, nullptr, maximum ? maximum : SIZE_MAX, VORN_STRING_HEAD, &length));
    if (!line) return nullptr;
    line->header = { 1, VORN_STRING_INFO };
    line->h = 0;
    line->len = length;
    return line;
}

const char* qel_stream_locate_eol(qel_stream* stream, vorn_string* text)
{
    const char* start = text ? text->val : stream->readbuf + stream->readpos;
    const size_t length = text ? text->len : buffered(stream);
    if (!length) return nullptr;
    if (!(stream->flags & QEL_STREAM_FLAG_DETECT_EOL))
        return static_cast<const char*>(memchr(start, stream->flags & QEL_STREAM_FLAG_EOL_MAC ? '\r' : '\n', length));
    auto* cr = static_cast<const char*>(memchr(start, '\r', length));
    auto* lf = static_cast<const char*>(memchr(start, '\n', length));
    if (cr && (!lf || lf > cr + 1)) {
        stream->flags = (stream->flags & ~uint32_t(QEL_STREAM_FLAG_DETECT_EOL)) | QEL_STREAM_FLAG_EOL_MAC;
        return cr;
    }
    if (lf) stream->flags &= ~uint32_t(QEL_STREAM_FLAG_DETECT_EOL);
    return lf;
}

namespace {

/// Buffered bytes, and those behind them that nobody wants to see.
vorn_string* take_record(qel_stream* stream, size_t length, size_t skipped)
{
    vorn_string* record = length ? vorn_string_init(stream->readbuf + stream->readpos, length, false) : vorn_empty_string;
    stream->readpos += int64_t(length + skipped);
    advance(stream, length + skipped);
    return record;
}

} // namespace

vorn_string* qel_stream_get_record(qel_stream* stream, size_t maximum, const char* delimiter, size_t delimiter_length)
{
    if (!maximum) return nullptr;
    stream_hold hold(stream);
    size_t searched = 0; // an end of the delimiter may follow
    for (;;) {
        const size_t available = buffered(stream), limit = available < maximum ? available : maximum;
        if (delimiter_length && searched < limit) {
            const char* start = stream->readbuf + stream->readpos;
            if (auto* found = static_cast<const char*>(memmem(start + searched, limit - searched, delimiter, delimiter_length)))
                return take_record(stream, size_t(found - start), delimiter_length);
            if (limit >= delimiter_length) searched = limit - delimiter_length + 1;
        }
        if (available >= maximum) break;
        const size_t more = maximum - available < stream->chunk_size ? maximum - available : stream->chunk_size;
        _qel_stream_fill_read_buffer(stream, available + more);
        if (buffered(stream) == available) break;
    }
    const size_t available = buffered(stream);
    if (!available || (available < maximum && !stream->eof)) return nullptr;
    return take_record(stream, available < maximum ? available : maximum, 0);
}

int _qel_stream_eof(qel_stream* stream)
{
    if (buffered(stream)) return 0;
    stream_hold hold(stream);
    if (record_of(stream)->end == streams::content_end::reached) stream->eof = 1;
    if (!stream->eof && _qel_stream_set_option(stream, QEL_STREAM_OPTION_LIVENESS, 0, nullptr) == QEL_STREAM_OPTION_RETURN_ERR) {
        stream->eof = 1;
        look_at_end(stream);
    }
    const bool may_go_on = stream->eof && !streams::is_exhausted(stream) && !(stream->flags & QEL_STREAM_FLAG_FILTERING);
    if (may_go_on) _qel_stream_fill_read_buffer(stream, 1); // with what the filters have kept back
    return streams::is_exhausted(stream);
}

ssize_t _qel_stream_write(qel_stream* stream, const char* buffer, size_t count)
{
    if (!count) return 0;
    if (!stream->ops->write) {
        qel_error_docref(nullptr, E_NOTICE, "Stream is not writable");
        return -1;
    }
    stream_hold hold(stream);
    if (has_unsent(stream)) {
        const streams::sending rest = streams::send(stream, nullptr);
        if (rest != streams::sending::done) return rest == streams::sending::would_block ? 0 : -1;
    }
    ssize_t written;
    if (stream->writefilters.head) {
        size_t consumed = 0;
        const bool failed = write_filtered(stream, buffer, count, &consumed, PSFS_FLAG_NORMAL) == streams::sending::failed;
        written = failed ? -1 : ssize_t(consumed);
    } else {
        written = write_unfiltered(stream, buffer, count);
    }
    if (written) stream->flags |= QEL_STREAM_FLAG_WAS_WRITTEN;
    return written;
}

int _qel_stream_putc(qel_stream* stream, int character)
{
    const char byte = char(character);
    return _qel_stream_write(stream, &byte, 1) > 0 ? 1 : -1;
}

int _qel_stream_puts(qel_stream* stream, const char* text)
{
    stream_hold hold(stream);
    return _qel_stream_write(stream, text, strlen(text)) > 0 && _qel_stream_write(stream, "\n", 1) > 0;
}

ssize_t _qel_stream_printf(qel_stream* stream, const char* format, ...)
{
    char* text;
    va_list arguments;
    va_start(arguments, format);
    const size_t length = vorn_vspprintf(&text, 0, format, arguments);
    va_end(arguments);
    const ssize_t written = _qel_stream_write(stream, text, length);
    _efree(text);
    return written;
}

int _qel_stream_flush(qel_stream* stream, int closing)
{
    stream_hold hold(stream);
    auto rest = stream->writefilters.head ? write_filtered(stream, nullptr, 0, nullptr, closing ? PSFS_FLAG_FLUSH_CLOSE : PSFS_FLAG_FLUSH_INC)
                                          : streams::send(stream, nullptr);
    if (closing && rest == streams::sending::would_block && send_rest(stream)) rest = streams::sending::done;
    stream->flags &= ~QEL_STREAM_FLAG_WAS_WRITTEN;
    const int status = stream->ops->flush ? stream->ops->flush(stream) : 0;
    return rest == streams::sending::done ? status : -1;
}

int _qel_stream_seek(qel_stream* stream, int64_t offset, int whence)
{
    stream_hold hold(stream);
    if (stream->fclose_stdiocast == QEL_STREAM_FCLOSE_FOPENCOOKIE && stream->stdiocast) fflush(stream->stdiocast);
    const int64_t distance = distance_to(stream, offset, whence);
    if (seek_in_buffer(stream, distance)) return 0;
    if (can_seek(stream)) {
        if ((stream->writefilters.head || has_unsent(stream)) && _qel_stream_flush(stream, 0) < 0) return -1;
        const bool relative = whence == SEEK_CUR;
        if (relative) (void)_qel_stream_tell(stream); // which finds out where it is
        const int status = stream->ops->seek(stream, relative ? target_of(stream, offset) : offset, relative ? SEEK_SET : whence, &stream->position);
        if (status == 0) {
            drop_read_buffer(stream);
            stream->eof = 0;
            stream->flags &= ~uint32_t(QEL_STREAM_FLAG_FILTERS_CLOSED | QEL_STREAM_FLAG_READ_FAILED);
            streams::restart_filters(&stream->readfilters);
        }
        // Some kinds find out only here that they cannot.
        if (status == 0 || !(stream->flags & QEL_STREAM_FLAG_NO_SEEK)) return status;
    }
    if (distance >= 0) return skip_forward(stream, distance);
    qel_error_docref(nullptr, E_WARNING, "Stream does not support seeking");
    return -1;
}

int64_t _qel_stream_tell(qel_stream* stream)
{
    const bool only_appends = stream->ops == &qel_stream_stdio_ops && *stream->mode == 'a' && !strchr(stream->mode, '+');
    if (only_appends && can_seek(stream) && !buffered(stream)) (void)stream->ops->seek(stream, 0, SEEK_CUR, &stream->position);
    return stream->position;
}

int _qel_stream_stat(qel_stream* stream, qel_stream_statbuf* buffer)
{
    *buffer = {};
    if (stream->wrapper && stream->wrapper->wops->stream_stat) return stream->wrapper->wops->stream_stat(stream->wrapper, stream, buffer);
    return stream->ops->stat ? stream->ops->stat(stream, buffer) : -1;
}

namespace {

/// What a stream that cannot seek has read ahead of a file that has become shorter.
void trim_read_buffer(qel_stream* stream, int64_t size)
{
    if (stream->readfilters.head || stream->position < 0) return;
    const int64_t left = size > stream->position ? size - stream->position : 0;
    if (int64_t(buffered(stream)) > left) stream->writepos = stream->readpos + left;
}
} // namespace

int _qel_stream_set_option(qel_stream* stream, int option, int value, void* parameter)
{
    stream_hold hold(stream);
    const bool truncates = option == QEL_STREAM_OPTION_TRUNCATE && value == QEL_STREAM_TRUNCATE_SET_SIZE;
    if (truncates) streams::undo_read_ahead(stream);
    const int answer = stream->ops->set_option ? stream->ops->set_option(stream, option, value, parameter) : QEL_STREAM_OPTION_RETURN_NOTIMPL;
    if (truncates && answer == QEL_STREAM_OPTION_RETURN_OK) trim_read_buffer(stream, *static_cast<ptrdiff_t*>(parameter));
    if (answer != QEL_STREAM_OPTION_RETURN_NOTIMPL) return answer;
    if (option == QEL_STREAM_OPTION_READ_BUFFER) {
        if (value == QEL_STREAM_BUFFER_NONE)
            stream->flags |= QEL_STREAM_FLAG_NO_BUFFER;
        else
            stream->flags &= ~uint32_t(QEL_STREAM_FLAG_NO_BUFFER);
        return QEL_STREAM_OPTION_RETURN_OK;
    }
    if (option == QEL_STREAM_OPTION_CHUNK_SIZE) {
        const size_t old = stream->chunk_size;
        stream->chunk_size = size_t(value);
        return old > INT32_MAX ? INT32_MAX : int(old);
    }
    return QEL_STREAM_OPTION_RETURN_NOTIMPL;
}

int _qel_stream_truncate_set_size(qel_stream* stream, size_t size)
{
    auto wanted = ptrdiff_t(size);
    return _qel_stream_set_option(stream, QEL_STREAM_OPTION_TRUNCATE, QEL_STREAM_TRUNCATE_SET_SIZE, &wanted);
}
