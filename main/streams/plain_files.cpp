/* Local files as streams: the "STDIO" kind over a descriptor or a FILE*, and the ways to open one.

   A FILE* is there only where the C library must close it (pipes of popen) or somebody has asked for one; reading and writing go to the
   descriptor all the same. errno is that of the failed call when a function returns. */
#include <errno.h>
#include <fcntl.h>
#include <poll.h>
#include <string.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>

#include "Vorn/api/builders.h"
#include "Vorn/api/classes.h"
#include "Vorn/api/engine.h"
#include "Vorn/api/print.h"
#include "Vorn/base/errors.h"
#include "main/basedir.h"
#include "main/errors.h"
#include "main/format.h"
#include "main/network.h"
#include "main/path_text.h"
#include "main/paths.h"
#include "main/processes.h"
#include "main/streams/globals.h"
#include "main/streams/internal.h"

namespace {

// In bytes, 4 MiB. Only the question whether mapping is supported looks at it: a regular file of
// exactly 4194304 bytes still qualifies, one byte more does not.
constexpr off_t largest_mapped_file = 0x400000;

// What the operations below share about one stream, kept in its `abstract`. With `fd` negative
// they fall back on `file`, or fail where only a descriptor will do. stream_over() allocates it
// zeroed, stdio_close() frees it.
struct qel_stdio_stream_data {
    FILE* file;
    int fd;
    bool is_process_pipe : 1; // of popen: closing waits for the process
    bool is_pipe : 1;
    bool cached_fstat : 1;
    bool is_pipe_blocking : 1;
    bool no_forced_fstat : 1; // the stat of the time of opening is good enough
    bool is_seekable : 1;
    bool is_given_up : 1; // a signal's handler has thrown while the script was waiting for the process
    int lock_flag;
    vorn_string* temp_name; // to be deleted with the stream, …
    pid_t temp_owner; // … by the process that made it
    // Null while nothing is mapped; a stream has one mapping at a time.
    char* mapped_address;
    // Counted from `mapped_address`, so it includes the bytes between the page's start and the
    // range asked for. munmap() needs this length, not the range's.
    size_t mapped_length;
    struct stat status;
};

qel_stdio_stream_data* data_of(qel_stream* stream) { return static_cast<qel_stdio_stream_data*>(stream->abstract); }

// Fills `status` unless the cached one will do. `force` asks the system again, except where
// `no_forced_fstat` is set. A failing fstat() also drops the cache, so that nobody takes an old
// status for a current one.
int refresh_status(qel_stdio_stream_data* data, bool force)
{
    if (data->cached_fstat && !(force && !data->no_forced_fstat)) return 0;
    const int status = fstat(data->fd, &data->status);
    data->cached_fstat = status == 0;
    return status;
}

// --- The operations

/// False when a signal's handler has thrown. The system starts most calls again that a signal has ended, so the wait comes before them.
bool wait_for(int descriptor, short events)
{
    // Only a wait ended by a thrown exception counts as false. Other failures pass, and the call
    // that follows reports them itself. A bad descriptor passes too: fcntl() gives -1, which has
    // the O_NONBLOCK bit set.
    return fcntl(descriptor, F_GETFL) & O_NONBLOCK || network::time_limit(nullptr).wait(descriptor, events) >= 0 || errno != EINTR;
}

/// Reads or writes; a script's signal handlers run meanwhile. Fails with EINTR when one of them has thrown.
template <typename Call> ssize_t despite_signals(qel_stream* stream, short events, Call call)
{
    qel_stdio_stream_data* data = data_of(stream);
    const bool can_wait = stream->flags & QEL_STREAM_FLAG_IS_PIPE;
    // Cleared at each call, so that close_process() later sees how the last read or write ended,
    // not some earlier one.
    data->is_given_up = false;
    for (;;) {
        // When the wait is given up, `call` is skipped and errno is still EINTR from wait_for(),
        // which leads past the two tests below to the failing return.
        data->is_given_up = can_wait && vorn_signals_end_waits && !wait_for(data->fd, events);
        const ssize_t moved = data->is_given_up ? -1 : call();
        if (moved >= 0 || errno != EINTR) return moved;
        // The call itself was interrupted: may_wait_on() decides whether to go round again or to
        // give up.
        if (!data->is_given_up) data->is_given_up = !processes::may_wait_on();
        if (!data->is_given_up) continue;
        // What ran in between may have changed errno, and stdio_read() and stdio_write() know this
        // case by EINTR alone.
        errno = EINTR;
        return -1;
    }
}

// isatty() sets errno when the answer is no. Keeping the old value lets stdio_read() go on to
// report its own EIO.
bool is_terminal(int descriptor)
{
    const int error = errno;
    const bool is_one = isatty(descriptor);
    errno = error;
    return is_one;
}

// Returns the bytes read, 0 for nothing at the moment or the end, -1 for a failure. `eof` tells
// the two kinds of 0 apart.
ssize_t stdio_read(qel_stream* stream, char* buffer, size_t count)
{
    qel_stdio_stream_data* data = data_of(stream);
    // Without a descriptor the C library does the reading; with neither descriptor nor FILE*, the
    // stream is simply at its end.
    if (data->fd < 0) {
        const size_t got = data->file ? fread(buffer, 1, count, data->file) : 0;
        stream->eof = !data->file || feof(data->file);
        return ssize_t(got);
    }
    const ssize_t got = despite_signals(stream, POLLIN, [=] { return read(data->fd, buffer, count); });
    if (got > 0) {
        stream->eof = 0; // the file has grown since
        return got;
    }
    if (got < 0) {
        // A descriptor that does not block has nothing yet. `eof` stays as it is, since more may
        // come.
        if (errno == EAGAIN) return 0;
        if (errno == EINTR) return -1; // the exception says why
        if (errno == EIO && is_terminal(data->fd)) { // whoever was at the other end has left
            stream->eof = 1;
            return 0;
        }
        streams::report_failure(stream, "Read", count < stream->chunk_size ? count : stream->chunk_size);
        // After other errors the end is declared, so that a loop reading until the end stops.
        // EBADF, which a descriptor opened only for writing gives too, says nothing about the end.
        if (errno != EBADF) stream->eof = 1;
        return -1;
    }
    stream->eof = 1;
    return 0;
}

// May write less than `count`, and returns 0 when a descriptor that does not block takes nothing
// now. Only real failures are reported; after EINTR there is an exception already.
ssize_t stdio_write(qel_stream* stream, const char* buffer, size_t count)
{
    qel_stdio_stream_data* data = data_of(stream);
    if (data->fd < 0) return data->file ? ssize_t(fwrite(buffer, 1, count, data->file)) : -1;
    const ssize_t written = despite_signals(stream, POLLOUT, [=] { return write(data->fd, buffer, count); });
    // In append mode the system moves to the end before writing. If 3 bytes go to a file of 10,
    // lseek() says 13 and the position becomes 10, where those bytes begin. The max() keeps a
    // failing lseek() from making it negative.
    if (written >= 0) {
        // The file's end, wherever the stream was. Where nothing is read, only _qel_stream_tell() wants to know.
        if (*stream->mode == 'a' && data->is_seekable && strchr(stream->mode, '+'))
            stream->position = std::max(lseek(data->fd, 0, SEEK_CUR) - written, int64_t(0));
        return written;
    }
    if (errno == EAGAIN) return 0;
    if (errno == EINTR) return -1;
    streams::report_failure(stream, "Write", count);
    return -1;
}

// Can be called again without harm: the null address marks that there is nothing to undo.
void unmap(qel_stdio_stream_data* data)
{
    if (data->mapped_address) munmap(data->mapped_address, data->mapped_length);
    data->mapped_address = nullptr;
}

// An exit code where the process ended by itself, so exit(3) gives 3. Otherwise the raw status is
// passed on, such as that of a process killed by a signal, or -1. If the last read or write was
// given up, it waits only when `pclose_wait` asks for it.
int close_process(const qel_stdio_stream_data* data)
{
    const int status = qel_pclose(data->file, file_globals.pclose_wait || !data->is_given_up);
    return status >= 0 && WIFEXITED(status) ? WEXITSTATUS(status) : status;
}

/// Disks of other machines, and quotas, may report only now that they are full.
int close_file(const qel_stream* stream, const qel_stdio_stream_data* data)
{
    // What ends after the script still reports to the standard descriptors. Closing a copy tells of the same losses.
    const bool stays = !data->file && data->fd <= STDERR_FILENO && executor_globals.flags & VORN_EXECUTOR_IN_RESOURCE_SHUTDOWN;
    // fclose() closes the descriptor below it as well, so exactly one of the two is called. During
    // shutdown descriptors 0 to 2 stay open and a duplicate is closed in their place.
    if ((data->file ? fclose(data->file) : close(stays ? dup(data->fd) : data->fd)) == 0) return 0;
    // A stream that was only read has nothing to lose, so its failure to close is ignored. EBADF
    // is ignored as well, even for written files.
    const bool is_written = strpbrk(stream->mode, "wacx+") && !data->temp_name; // temporary files go anyway
    return is_written && errno != EBADF ? -1 : 0;
}

// Ends the mapping, then the handle, then the temporary file, and frees the data last. Without
// `close_handle` the descriptor or FILE* stays open for whoever else uses it. For a process, the
// result is what close_process() gives.
int stdio_close(qel_stream* stream, int close_handle)
{
    qel_stdio_stream_data* data = data_of(stream);
    int result = 0;
    bool is_lost = false;
    unmap(data);
    if (close_handle) {
        if (data->fd == STDOUT_FILENO) fflush(stdout); // it holds what is printed when there is no request
        if (data->file && data->is_process_pipe)
            result = close_process(data);
        else if (data->file || data->fd >= 0)
            is_lost = close_file(stream, data) != 0;
    }
    // Taken before unlink() and the releases below can overwrite it; the notice at the end needs
    // the error of closing.
    const int error = errno;
    if (data->temp_name) {
        // A forked child has a copy of this stream, and closing that must not delete the file
        // under its parent.
        if (data->temp_owner == getpid()) unlink(data->temp_name->val);
        vorn_string_release(data->temp_name);
    }
    // `data` is gone from here on; what follows may use only `stream` and the local variables. The
    // flag has to match the kind of memory that stream_over() asked for.
    vorn_pefree(data, stream->is_persistent);
    if (!is_lost) return result;
    if (!(stream->flags & QEL_STREAM_FLAG_SUPPRESS_ERRORS))
        qel_error_docref(nullptr, E_NOTICE, "Closing the file failed with errno=%d %s", error, strerror(error));
    return -1;
}

int stdio_flush(qel_stream* stream)
{
    const qel_stdio_stream_data* data = data_of(stream);
    // Only a FILE* holds anything back. Writes to the descriptor have reached the system already.
    return data->file ? fflush(data->file) : 0;
}

int stdio_seek(qel_stream* stream, int64_t offset, int whence, int64_t* new_offset)
{
    const qel_stdio_stream_data* data = data_of(stream);
    if (!data->is_seekable) {
        qel_error_docref(nullptr, E_WARNING, "Cannot seek on this stream");
        return -1;
    }
    // The descriptor comes first even if there is a FILE*, because reads and writes use its
    // offset. lseek() returns the new offset itself, while fseeko() returns only success and needs
    // ftello() after it.
    const off_t reached = data->fd >= 0 ? lseek(data->fd, offset, whence) : fseeko(data->file, offset, whence) == 0 ? ftello(data->file) : -1;
    if (reached < 0) return -1;
    *new_offset = reached;
    return 0;
}

// A null `result` only asks whether the cast is possible; no FILE* is made for that.
int stdio_cast(qel_stream* stream, int kind, void** result)
{
    qel_stdio_stream_data* data = data_of(stream);
    if (kind == QEL_STREAM_AS_SOCKETD) return -1;
    if (kind == QEL_STREAM_AS_STDIO) {
        if (!result) return 0;
        if (!data->file) {
            char mode[5];
            // Made at the first request and kept, so later casts give the same FILE*. It belongs
            // to the stream: from now on close_file() ends both with fclose().
            data->file = fdopen(data->fd, streams::stdio_mode(stream->mode, mode));
            if (!data->file) return -1;
        }
        *result = data->file;
        return 0;
    }
    if (data->fd < 0) return -1;
    // Whoever uses the bare descriptor next would otherwise write ahead of bytes still waiting in
    // the FILE*.
    if (data->file) fflush(data->file);
    if (result) *reinterpret_cast<int*>(result) = data->fd;
    return 0;
}

int stdio_stat(qel_stream* stream, qel_stream_statbuf* buffer)
{
    qel_stdio_stream_data* data = data_of(stream);
    // Asks the system anew, since the file may have changed, except for a stream opened by
    // for_include(), which answers from its first stat.
    if (refresh_status(data, true) != 0) return -1;
    *buffer = data->status;
    return 0;
}

// --- Options

int set_blocking(const qel_stdio_stream_data* data, bool on)
{
    const int flags = fcntl(data->fd, F_GETFL);
    if (flags < 0 || fcntl(data->fd, F_SETFL, on ? flags & ~O_NONBLOCK : flags | O_NONBLOCK) < 0) return -1;
    return !(flags & O_NONBLOCK);
}

int set_write_buffer(const qel_stdio_stream_data* data, int kind, const void* size)
{
    // Without a FILE* there is no buffer here whose size could be set.
    if (!data->file) return -1;
    const size_t length = size ? *static_cast<const size_t*>(size) : BUFSIZ;
    constexpr int modes[] = { _IONBF, _IOLBF, _IOFBF };
    // `kind` is used as an index into `modes`, so this test must stay before setvbuf(), and the
    // table must follow the order of the constants.
    if (kind < QEL_STREAM_BUFFER_NONE || kind > QEL_STREAM_BUFFER_FULL) return -1;
    return setvbuf(data->file, nullptr, modes[kind], kind == QEL_STREAM_BUFFER_NONE ? 0 : length) == 0 ? 0 : -1;
}

/// `range` begins anywhere in the file, a mapping at a page.
int map_range(qel_stdio_stream_data* data, qel_stream_mmap_range_record* range)
{
    constexpr struct {
        int protection, flags;
    } modes[]
        = { { PROT_READ, MAP_PRIVATE }, { PROT_READ | PROT_WRITE, MAP_PRIVATE }, { PROT_READ, MAP_SHARED }, { PROT_READ | PROT_WRITE, MAP_SHARED } };
    // `mode` is the index into the table above. The size has to be fresh, because touching mapped
    // pages beyond the file's end raises SIGBUS.
    if (range->mode < 0 || range->mode > 3 || refresh_status(data, true) != 0) return QEL_STREAM_OPTION_RETURN_ERR;
    const auto size = size_t(data->status.st_size);
    if (range->offset > size) range->offset = size;
    // A length of 0 means up to the end. In a file of 100 bytes, offset 80 and length 50 become 80
    // and 20. The line before keeps the offset within the size, so the subtraction cannot wrap.
    // The caller sees the corrected values in `range`.
    if (!range->length || range->length > size - range->offset) range->length = size - range->offset;
    if (!range->length) return QEL_STREAM_OPTION_RETURN_ERR;
    // With pages of 4096 bytes, offset 5000 gives a lead of 904: the mapping starts at 4096, is
    // 904 bytes longer, and the caller gets its address plus 904.
    const size_t lead = range->offset % size_t(sysconf(_SC_PAGESIZE));
    void* address
        = mmap(nullptr, range->length + lead, modes[range->mode].protection, modes[range->mode].flags, data->fd, off_t(range->offset - lead));
    if (address == MAP_FAILED) return QEL_STREAM_OPTION_RETURN_ERR;
    // Only now, so that a failing mmap() leaves the earlier mapping usable. Pointers into that one
    // are invalid after success.
    unmap(data);
    data->mapped_address = static_cast<char*>(address);
    data->mapped_length = range->length + lead;
    range->mapped = data->mapped_address + lead;
    return QEL_STREAM_OPTION_RETURN_OK;
}

// The size limit counts only for the question of support; map_range() does not apply it. Unmapping
// when nothing is mapped is an error.
int memory_map_option(qel_stdio_stream_data* data, int what, void* parameter)
{
    if (what == QEL_STREAM_MMAP_SUPPORTED) {
        const bool small = refresh_status(data, true) == 0 && S_ISREG(data->status.st_mode) && data->status.st_size <= largest_mapped_file;
        return small ? QEL_STREAM_OPTION_RETURN_OK : QEL_STREAM_OPTION_RETURN_ERR;
    }
    if (what == QEL_STREAM_MMAP_MAP_RANGE) return map_range(data, static_cast<qel_stream_mmap_range_record*>(parameter));
    if (what != QEL_STREAM_MMAP_UNMAP || !data->mapped_address) return QEL_STREAM_OPTION_RETURN_ERR;
    unmap(data);
    return QEL_STREAM_OPTION_RETURN_OK;
}

/// flock(). A signal that ends the wait can come when the lock is there already, or nobody else has it.
bool lock(int descriptor, int operation)
{
    if (processes::wait_within([=] { return flock(descriptor, operation); }, processes::may_call_again) == 0) return true;
    if (errno != EINTR) return false;
    const bool has_thrown = executor_globals.exception;
    // After an exception the lock is given back, in case it had been granted. Otherwise one try
    // without waiting settles it: flock() succeeds again on a descriptor that holds the lock
    // already.
    if (flock(descriptor, has_thrown ? LOCK_UN : operation | LOCK_NB) == 0 && !has_thrown) return true;
    // The try above may have left another error, such as EWOULDBLOCK, though the signal is why the
    // wait ended.
    errno = EINTR;
    return false;
}

int stdio_set_option(qel_stream* stream, int option, int value, void* parameter)
{
    qel_stdio_stream_data* data = data_of(stream);
    // Handled before the test of the descriptor, because it concerns the FILE* alone.
    if (option == QEL_STREAM_OPTION_WRITE_BUFFER) return set_write_buffer(data, value, parameter);
    if (data->fd < 0) return option == QEL_STREAM_OPTION_READ_BUFFER || option == QEL_STREAM_OPTION_CHUNK_SIZE ? -2 : -1;
    switch (option) {
    case QEL_STREAM_OPTION_BLOCKING: return set_blocking(data, value);
    case QEL_STREAM_OPTION_LOCKING:
        // Here the question is in `parameter`, not in `value`, and is answered without touching a
        // lock.
        if (parameter == QEL_STREAM_LOCK_SUPPORTED) return 0;
        if (!lock(data->fd, value)) return -1;
        // Recorded only once the lock has really changed.
        data->lock_flag = value;
        return 0;
    case QEL_STREAM_OPTION_MEMORY_MAP: return memory_map_option(data, value, parameter);
    case QEL_STREAM_OPTION_TRUNCATE: {
        if (value == QEL_STREAM_TRUNCATE_SUPPORTED) return 0;
        const ptrdiff_t size = *static_cast<ptrdiff_t*>(parameter);
        // A negative size is refused before the system is asked.
        return size >= 0 && ftruncate(data->fd, size) == 0 ? 0 : -1;
    }
    case QEL_STREAM_OPTION_META_DATA: {
        const int flags = fcntl(data->fd, F_GETFL);
        add_assoc_bool(static_cast<qval*>(parameter), "timed_out", false);
        add_assoc_bool(static_cast<qval*>(parameter), "blocked", !(flags & O_NONBLOCK));
        add_assoc_bool(static_cast<qval*>(parameter), "eof", stream->eof);
        return 0;
    }
    default: return QEL_STREAM_OPTION_RETURN_NOTIMPL;
    }
}

// --- Making streams

/// Takes nothing over when it fails; only when the request's memory is used up, nobody is left who could close the file.
qel_stream* stream_over(FILE* file, int descriptor, const char* mode, const char* persistent_id)
{
    // Guards the handle while the allocations below can abandon the request. On an ordinary
    // failure it stays open, and the caller has to close it.
    on_bailout close_it([=] { file ? fclose(file) : close(descriptor); });
    auto* data = static_cast<qel_stdio_stream_data*>(vorn_pecalloc(1, sizeof(qel_stdio_stream_data), persistent_id));
    data->file = file;
    data->fd = descriptor;
    // Assumed until find_position() looks closer. The zeroed memory already stands for no mapping,
    // no temporary name and no cached status.
    data->is_seekable = true;
    data->lock_flag = LOCK_UN;
    return streams::over_block(&qel_stream_stdio_ops, data, persistent_id, mode);
}

/// `fresh`: just opened, so a file stands at its start.
void find_position(qel_stream* stream, bool fresh = false)
{
    qel_stdio_stream_data* data = data_of(stream);
    if (refresh_status(data, false) == 0) {
        data->is_pipe = S_ISFIFO(data->status.st_mode);
        // Sockets still pass here; for them lseek() fails below, and that is what marks them as
        // not seekable.
        data->is_seekable = !data->is_pipe && !S_ISCHR(data->status.st_mode);
    }
    // Somebody may be writing or typing at the other end.
    const mode_t kind = data->status.st_mode & S_IFMT;
    // This flag makes despite_signals() wait before it reads or writes. Terminals get it, but not
    // other character devices such as /dev/null.
    if (data->is_pipe || kind == S_IFSOCK || (kind == S_IFCHR && isatty(data->fd))) stream->flags |= QEL_STREAM_FLAG_IS_PIPE;
    // A file just opened is at 0, which saves a system call. A descriptor from elsewhere may stand
    // anywhere, so the system is asked.
    stream->position = !data->is_seekable ? -1 : fresh && data->cached_fstat ? 0 : lseek(data->fd, 0, SEEK_CUR);
    if (stream->position >= 0) return;
    data->is_seekable = false;
    stream->flags |= QEL_STREAM_FLAG_NO_SEEK;
}

/// Scripts are regular files, and are read once.
qel_stream* for_include(qel_stream* stream)
{
    qel_stdio_stream_data* data = data_of(stream);
    if (refresh_status(data, false) == 0 && !S_ISREG(data->status.st_mode)) {
        const bool is_directory = S_ISDIR(data->status.st_mode);
        _qel_stream_free(stream, QEL_STREAM_FREE_CLOSE);
        // Set after the stream is freed, since closing may change errno. The caller gets null and
        // must not use the old pointer.
        errno = is_directory ? EISDIR : EINVAL;
        return nullptr;
    }
    data->no_forced_fstat = true;
    return stream;
}

vorn_string* absolute_path(const char* path, int options)
{
    char absolute[VORN_MAX_PATH];
    // If the path cannot be expanded, it is used as it was given. The caller owns the string.
    return vorn_string_from_text(options & QEL_OPEN_ASSUME_REALPATH || !expand_filepath(path, absolute) ? path : absolute);
}

/// By the name as it is: the system knows names that have no other form, such as /dev/stdin for a pipe.
int open_by_name(const char* path, int flags, bool anywhere)
{
    if (!anywhere && basedir::is_set()) return basedir::open(path, flags, 0666);
    const auto open_it = [=] { return open(path, flags, 0666); };
    struct stat status;
    // Only opening a FIFO waits for somebody else, so other files take the short way.
    if (!vorn_signals_end_waits || stat(path, &status) != 0 || !S_ISFIFO(status.st_mode)) return open_it();
    do { // until somebody has opened its other end
        // The system hands out the lowest free number. Opening and closing something shows which
        // one that is, provided nothing else opens a descriptor in between.
        const int next = open("/", O_PATH); // the number that the pipe will get
        close(next);
        const int descriptor = processes::until_signal(open_it);
        if (descriptor >= 0 || errno != EINTR) return descriptor;
        // The signal can arrive after the pipe was opened but before its number was returned. If
        // the predicted number is in use now, it is the pipe, which would otherwise be left open
        // and unknown.
        if (fcntl(next, F_GETFD) != -1) return next; // opened just before the signal
    } while (processes::may_call_again());
    errno = EINTR;
    return -1;
}

// True for "/a", "./a" and "../a", which are not looked up in a list of folders; false for "a" and
// "a/b".
bool names_a_place(const char* filename)
{
    const char* name = filename;
    while (*name == '.') name++;
    return *name == '/';
}

} // namespace

// These functions cast `abstract` without a check, so the table fits only streams made by
// stream_over(). Its address also serves to recognise them, as in status_at_opening().
const qel_stream_ops qel_stream_stdio_ops = {
    .write = stdio_write,
    .read = stdio_read,
    .close = stdio_close,
    .flush = stdio_flush,
    .label = "STDIO",
    .seek = stdio_seek,
    .cast = stdio_cast,
    .stat = stdio_stat,
    .set_option = stdio_set_option,
};

void streams::report_failure(const qel_stream* stream, const char* what, size_t count)
{
    if (stream->flags & QEL_STREAM_FLAG_SUPPRESS_ERRORS) return;
    // Kept over the message, because callers go on to test errno: stdio_read() compares it with
    // EBADF afterwards.
    const int error = errno;
    qel_error_docref(nullptr, E_NOTICE, "%s of %zu bytes failed with errno=%d %s", what, count, error, strerror(error));
    errno = error;
}

// Null for other kinds of streams and where no status is cached. The result points into the
// stream's own data and ends with it; a later forced stat overwrites it.
const struct stat* streams::status_at_opening(const qel_stream* stream)
{
    const auto* data = static_cast<qel_stdio_stream_data*>(stream->abstract);
    return stream->ops == &qel_stream_stdio_ops && data->cached_fstat ? &data->status : nullptr;
}

int qel_stream_parse_fopen_modes(const char* mode, int* open_flags)
{
    int flags;
    switch (*mode) {
    case 'r': flags = 0; break;
    case 'w': flags = O_CREAT | O_TRUNC; break;
    case 'a': flags = O_CREAT | O_APPEND; break;
    case 'x': flags = O_CREAT | O_EXCL; break;
    case 'c': flags = O_CREAT; break;
    default: return -1;
    }
    // Only 'r' leaves the flags at 0, which is how reading is told from writing. So "w" gives
    // O_CREAT | O_TRUNC | O_WRONLY, and "r+" just O_RDWR. Letters not looked for, such as 'b', are
    // ignored.
    flags |= strchr(mode, '+') ? O_RDWR : flags ? O_WRONLY : O_RDONLY;
    if (strchr(mode, 'e')) flags |= O_CLOEXEC;
    if (strchr(mode, 'n')) flags |= O_NONBLOCK;
    *open_flags = flags;
    return 0;
}

// A persistent stream is looked up first and opened only if there is none. On failure the result
// is null and so is `*opened_path`; on success the caller owns a reference to that string.
qel_stream* _qel_stream_fopen(const char* path, const char* mode, vorn_string** opened_path, int options)
{
    if (opened_path) *opened_path = nullptr;
    int flags;
    if (qel_stream_parse_fopen_modes(mode, &flags) != 0) {
        qel_stream_wrapper_log_error(&qel_plain_files_wrapper, options, "`%s' is not a valid mode for fopen", mode);
        return nullptr;
    }
    char* persistent_id = nullptr;
    qel_stream* stream = nullptr;
    if (options & QEL_OPEN_PERSISTENT) {
        vorn_string* absolute = absolute_path(path, options);
        // The flags are part of the key, so the same file opened for reading and for writing gives
        // two streams.
        vorn_spprintf(&persistent_id, 0, "streams_stdio_%d_%s", flags, absolute->val);
        const int status = qel_stream_from_persistent_id(persistent_id, &stream);
        if (status == QEL_STREAM_PERSISTENT_SUCCESS && opened_path) *opened_path = vorn_string_hold(absolute);
        vorn_string_release(absolute);
        // Found or failed, the lookup has decided; only a missing entry leads on to opening the
        // file.
        if (status != QEL_STREAM_PERSISTENT_NOT_EXIST) {
            _efree(persistent_id);
            return stream;
        }
    }
    const int descriptor = open_by_name(path, flags, options & QEL_OPEN_DISABLE_OPEN_BASEDIR);
    if (descriptor >= 0) {
        stream = stream_over(nullptr, descriptor, mode, persistent_id);
        // stream_over() has not taken the descriptor, so it would leak here.
        if (!stream) close(descriptor);
    }
    if (persistent_id) {
        // The caller wants the error of opening, which freeing the key could overwrite.
        const int error = errno;
        _efree(persistent_id);
        errno = error;
    }
    if (!stream) return nullptr;
    if (options & QEL_OPEN_FOR_INCLUDE) {
        stream = for_include(stream);
        if (!stream) return nullptr;
    } else {
        find_position(stream, true);
    }
    if (options & QEL_OPEN_BLOCKING_PIPE) data_of(stream)->is_pipe_blocking = true;
    if (opened_path) *opened_path = absolute_path(path, options);
    return stream;
}

// Tries the folders of `path` in order, then that of the running script, and returns the first
// file that opens. Names that start at a place, or an empty `path`, go straight to
// _qel_stream_fopen().
qel_stream* _qel_stream_fopen_with_path(const char* filename, const char* mode, const char* path, vorn_string** opened_path, int options)
{
    if (opened_path) *opened_path = nullptr;
    if (!*filename) return nullptr;
    if (names_a_place(filename) || !path || !*path) {
        if (qel_check_open_basedir(filename) != 0) return nullptr;
        return _qel_stream_fopen(filename, mode, opened_path, options);
    }
    const vorn_string* script = vorn_get_executed_filename_ex();
    const char* slash = script ? strrchr(script->val, '/') : nullptr;
    char* folders;
    // With the path "/a:/b" and the script "/w/x.php" this gives "/a:/b:/w". Without a slash in
    // the script's name the last entry is empty, and the loop skips it.
    vorn_spprintf(&folders, 0, "%s:%.*s", path, slash ? int(slash - script->val) : 0, slash ? script->val : "");
    qel_stream* stream = nullptr;
    // strsep() cuts the text in place and moves `rest`, so `folders` keeps the start for freeing.
    for (char *rest = folders, *folder; !stream && (folder = strsep(&rest, ":"));) {
        char candidate[VORN_MAX_PATH];
        if (!*folder) continue;
        if (!join_path(candidate, folder, filename)) {
            qel_error_docref(nullptr, E_NOTICE, "%s/%s path was truncated to %d", folder, filename, VORN_MAX_PATH);
            continue;
        }
        // A folder outside the allowed ones does not end the search; the next one is tried.
        if (qel_check_open_basedir_ex(candidate, 0) == 0) stream = _qel_stream_fopen(candidate, mode, opened_path, options);
    }
    _efree(folders);
    return stream;
}

// On null the descriptor is still the caller's to close.
qel_stream* _qel_stream_fopen_from_fd(int descriptor, const char* mode, const char* persistent_id)
{
    qel_stream* stream = stream_over(nullptr, descriptor, mode, persistent_id);
    if (stream) find_position(stream);
    return stream;
}

qel_stream* _qel_stream_fopen_from_file(FILE* file, const char* mode)
{
    qel_stream* stream = stream_over(file, fileno(file), mode, nullptr);
    find_position(stream);
    // The FILE* may have read ahead into its buffer, so the descriptor's offset can lie beyond
    // what its user has consumed. ftello() takes that into account.
    if (data_of(stream)->is_seekable) stream->position = ftello(file);
    return stream;
}

qel_stream* _qel_stream_fopen_from_pipe(FILE* file, const char* mode)
{
    qel_stream* stream = stream_over(file, fileno(file), mode, nullptr);
    qel_stdio_stream_data* data = data_of(stream);
    data->is_seekable = false;
    // `is_process_pipe` makes stdio_close() collect the process instead of calling fclose().
    // find_position() is not needed, as the answers are known.
    data->is_pipe = data->is_process_pipe = true;
    stream->flags |= QEL_STREAM_FLAG_NO_SEEK | QEL_STREAM_FLAG_IS_PIPE;
    return stream;
}

qel_stream* _qel_stream_fopen_temporary_file(const char* directory, const char* prefix, vorn_string** opened_path)
{
    vorn_string* path = nullptr;
    const int descriptor = qel_open_temporary_fd(directory, prefix, &path);
    if (descriptor < 0) return nullptr;
    qel_stream* stream;
    {
        // Until `temp_name` is set below, closing the stream would not delete the file, so this
        // guard does it if the request is abandoned.
        on_bailout remove([=] { unlink(path->val); });
        stream = _qel_stream_fopen_from_fd(descriptor, "r+b", nullptr);
    }
    // The stream takes over this reference, and stdio_close() releases it after deleting the file.
    // `opened_path` therefore gets a reference of its own.
    data_of(stream)->temp_name = path;
    data_of(stream)->temp_owner = getpid();
    stream->wrapper = &qel_plain_files_wrapper;
    stream->orig_path = _estrndup(path->val, path->len);
    if (opened_path) *opened_path = vorn_string_hold(path);
    return stream;
}

qel_stream* _qel_stream_fopen_tmpfile() { return _qel_stream_fopen_temporary_file(nullptr, "qel", nullptr); }
