/* "qel://": the process's own streams and descriptors, the request's body, the output, memory, and filters in front of another URL. */
#include <errno.h>
#include <fcntl.h>
#include <stdlib.h>
#include <string.h>
#include <strings.h>
#include <unistd.h>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/resources.h"
#include "Vorn/base/errors.h"
#include "main/errors.h"
#include "main/globals.h"
#include "main/output.h"
#include "main/paths.h"
#include "main/sapi.h"
#include "main/streams/internal.h"
#include "main/url.h"

namespace {

/// What `text` continues with behind `prefix`, or null; letter case does not count.
const char* behind(const char* text, const char* prefix)
{
    // The result points into `text`. With nothing left behind the prefix it points to the final
    // NUL and is not null, so "temp" alone still matches "temp", and "FD/3" with "fd/" gives "3".
    const size_t length = strlen(prefix);
    return strncasecmp(text, prefix, length) == 0 ? text + length : nullptr;
}

bool is_command_line() { return strcmp(sapi_module.name, "cli") == 0; }

/// What comes from outside must not run as a script, nor through a script's own wrapper.
bool may_be_read(qel_stream_wrapper* wrapper, int options)
{
    // The second test catches files opened while a script's wrapper serves an include, where the
    // options of this call need not carry the include flag.
    const bool including = options & QEL_OPEN_FOR_INCLUDE || core_globals.in_user_include;
    if (!including || core_globals.allow_url_include) return true;
    qel_stream_wrapper_log_error(wrapper, options, "URL file-access is disabled in the server configuration");
    return false;
}

// --- output

constexpr qel_stream_ops output_ops = {
    .write = [](qel_stream*, const char* buffer, size_t count) -> ssize_t {
        // The output layer's result is not looked at; the whole count is reported as written.
        qel_output_write(buffer, count);
        return ssize_t(count);
    },
    .read = [](qel_stream* stream, char*, size_t) -> ssize_t {
        // Marking the end keeps a loop that reads until the end from going on forever.
        stream->eof = 1;
        return -1;
    },
    .close = [](qel_stream*, int) { return 0; },
    .label = "Output",
};

// --- input

/// The body itself belongs to the request, and grows as it is read; each stream has its own place in it.
int64_t& place_of(qel_stream* stream) { return *static_cast<int64_t*>(stream->abstract); }

// Reads from this stream's own place in the shared body. The place moves only by what was really
// read, and both an end and a failure set eof.
ssize_t read_input(qel_stream* stream, char* buffer, size_t count)
{
    int64_t& place = place_of(stream);
    // Asks for the body up to the end of this read: at place 8192 with a count of 4096, up to
    // 12288.
    qel_stream* body = sapi_receive_post_data(place + int64_t(count));
    // Other streams on the same body may have moved its position, so it is set back to this
    // stream's place first. With read filters on the body no seek is made.
    if (!body->readfilters.head) _qel_stream_seek(body, place, SEEK_SET);
    // If part of the body was lost, reading fails rather than passing off the rest as complete.
    const ssize_t got = sapi_globals.post_lost ? -1 : _qel_stream_read(body, buffer, count);
    if (got > 0)
        place += got;
    else
        stream->eof = 1;
    return got;
}

int seek_input(qel_stream* stream, int64_t offset, int whence, int64_t* new_offset)
{
    // An offset from the end needs the final length, so the whole body is fetched for SEEK_END;
    // otherwise the offset is as far as it has to go.
    qel_stream* body = sapi_receive_post_data(whence == SEEK_END ? INT64_MAX : offset);
    // Whatever the status, the place and the reported offset are both taken from where the body
    // stands afterwards, so they agree.
    const int status = _qel_stream_seek(body, offset, whence);
    *new_offset = place_of(stream) = body->position;
    return status;
}

constexpr qel_stream_ops input_ops = {
    .write = [](qel_stream*, const char*, size_t) -> ssize_t { return -1; },
    .read = read_input,
    .close =
        [](qel_stream* stream, int) {
            _efree(stream->abstract);
            return 0;
        },
    .flush = [](qel_stream*) { return -1; },
    .label = "Input",
    .seek = seek_input,
};

qel_stream* open_input()
{
    _qel_stream_seek(sapi_receive_post_data(0), 0, SEEK_SET);
    // The zeroed block is the stream's place, so reading starts at the first byte; the close
    // operation frees it. The mode is "rb" whatever the caller asked for.
    return _qel_stream_alloc(&input_ops, _ecalloc(1, sizeof(int64_t)), nullptr, "rb");
}

// --- Descriptors

qel_stream* stream_of(int descriptor, const char* mode)
{
    struct stat status;
    // Sockets get the socket operations, with their waiting and time limits. All else, including a
    // descriptor whose status cannot be read, is opened as a file.
    if (fstat(descriptor, &status) != 0 || !S_ISSOCK(status.st_mode)) return _qel_stream_fopen_from_fd(descriptor, mode, nullptr);
    qel_stream* stream = _qel_stream_sock_open_from_socket(descriptor, nullptr);
    if (!stream) return nullptr;
    // The stream comes with the generic operations; the tcp table adds binding, connecting and
    // accepting.
    stream->ops = &qel_stream_socket_ops;
    // Replaces the default limit that new sockets get; negative seconds stand for no limit.
    static_cast<qel_stream_socket_data*>(stream->abstract)->timeout = { -1, 0 }; // who feeds a program may take any time
    return stream;
}

/// On the command line the first stream is the real thing, so that a script can close it. It is the descriptor alone: the C library's own
/// streams go on with whatever the script opens in its place.
qel_stream* open_standard_stream(int descriptor, const char* mode)
{
    // Indexed by descriptor, so only 0, 1 and 2 may be passed. The marks last as long as the
    // process and are set before the opening, whether it succeeds or not.
    static bool taken[3];
    if (is_command_line() && !taken[descriptor]) {
        taken[descriptor] = true;
        return stream_of(descriptor, mode);
    }
    // Later streams work on a copy, so closing one leaves the process's descriptor open. The copy
    // is closed on exec and so does not reach programs started from here.
    const int copy = fcntl(descriptor, F_DUPFD_CLOEXEC, 0);
    return copy >= 0 ? stream_of(copy, mode) : nullptr;
}

// Opens a copy of the numbered descriptor; closing the stream therefore leaves the original open.
// The tests run from the environment through the include rule to the number itself, each failure
// logging its own message.
qel_stream* open_descriptor(qel_stream_wrapper* wrapper, const char* number, const char* mode, int options)
{
    if (!is_command_line()) {
        qel_stream_wrapper_log_error(wrapper, options, "Direct access to file descriptors is only available from command-line QEL");
        return nullptr;
    }
    if (!may_be_read(wrapper, options)) return nullptr;
    char* end;
    errno = 0;
    const long descriptor = strtol(number, &end, 10);
    if (end == number || *end) {
        qel_stream_wrapper_log_error(wrapper, options, "qel://fd/ stream must be specified in the form qel://fd/<orig fd>");
        return nullptr;
    }
    const int limit = getdtablesize();
    // Tested as a long, before the cast to int below could cut it down to a valid number. With a
    // limit of 1024, the range is 0 to 1023.
    if (descriptor < 0 || descriptor >= limit) {
        qel_stream_wrapper_log_error(wrapper, options, "The file descriptors must be non-negative numbers smaller than %d", limit);
        return nullptr;
    }
    const int copy = fcntl(int(descriptor), F_DUPFD_CLOEXEC, 0);
    if (copy >= 0) return stream_of(copy, mode);
    qel_stream_wrapper_log_error(
        wrapper, options, "Error duping file descriptor %ld; possibly it doesn't exist: [%d]: %s", descriptor, errno, strerror(errno));
    return nullptr;
}

// --- filter

void add_filter(qel_stream* stream, qel_stream_filter_chain* chain, const char* name)
{
    // A filter that cannot be made costs a warning only; the stream goes on without it. The
    // stream's persistence is passed on so that the filter can live as long as the stream.
    if (qel_stream_filter* filter = qel_stream_filter_create(name, nullptr, stream->is_persistent))
        _qel_stream_filter_append(chain, filter);
    else
        qel_error_docref(nullptr, E_WARNING, "Unable to create filter (%s)", name);
}

/// "name|name|…"
void add_filters(qel_stream* stream, char* list, bool reading, bool writing)
{
    // strsep() writes NULs into the list and sets `list` to null after the last name, so the text
    // has to be writable and is used up.
    while (char* name = strsep(&list, "|")) {
        // Empty names come from "||" and from the empty segment before the first slash in
        // open_filtered.
        if (!*name) continue;
        // Decoding comes after the splitting, so an encoded separator can be part of a name:
        // "a%7Cb" is the one filter "a|b". Decoded text is not longer than before, so it fits in
        // place.
        name[qel_url_decode(name, strlen(name))] = 0;
        // Each direction gets a filter object of its own, so a name used for both is created
        // twice.
        if (reading) add_filter(stream, &stream->readfilters, name);
        if (writing) add_filter(stream, &stream->writefilters, name);
    }
}

/// "/read=list/write=list/list/resource=URL"
qel_stream* open_filtered(const char* path, const char* mode, int options, vorn_string** opened_path, qel_stream_context* context)
{
    // The first "/resource=" ends the list of filters. All that follows it belongs to the inner
    // URL, slashes and further parameters included.
    const char* resource = strstr(path, "/resource=");
    if (!resource) {
        vorn_throw_error(nullptr, "No URL resource specified");
        return nullptr;
    }
    // 10 is the length of "/resource=". The inner stream is opened before the filters are made, as
    // they are attached to it.
    qel_stream* stream = _qel_stream_open_wrapper_ex(resource + 10, mode, options | QEL_OPEN_REPORT_ERRORS, opened_path, context);
    if (!stream) return nullptr;
    // Directions for segments without a prefix: "rb" gives reading, "w" or "a" writing, and a "+"
    // both.
    const bool reading = strpbrk(mode, "r+"), writing = strpbrk(mode, "wa+");
    // strsep() below writes into the text, and `path` is not ours to change.
    char* chain = _estrndup(path, size_t(resource - path));
    // "/read=a|b/write=c" splits into "", "read=a|b" and "write=c"; the empty one adds nothing.
    for (char *rest = chain, *segment; (segment = strsep(&rest, "/"));) {
        // `behind` returns a const pointer; adding its distance to `segment` gives the same place
        // as one that may be written to.
        if (const char* list = behind(segment, "read="))
            add_filters(stream, segment + (list - segment), true, false);
        else if (const char* written = behind(segment, "write="))
            add_filters(stream, segment + (written - segment), false, true);
        else
            add_filters(stream, segment, reading, writing);
    }
    _efree(chain);
    // Making a filter can run code that throws. The stream is then closed, since a caller that
    // gets null could not do it.
    if (!executor_globals.exception) return stream;
    _qel_stream_free(stream, QEL_STREAM_FREE_CLOSE);
    return nullptr;
}

// "temp/maxmemory:1024" sets the limit to 1024 bytes. Anything else behind "temp" is ignored and
// leaves the default.
qel_stream* open_temp(const char* parameters, const char* mode)
{
    int64_t maximum = QEL_STREAM_MAX_MEM;
    if (const char* number = behind(parameters, "/maxmemory:")) {
        maximum = strtoll(number, nullptr, 10);
        // Refused before the cast to size_t, which would turn a negative number into an enormous
        // limit.
        if (maximum < 0) {
            vorn_argument_value_error(2, "must be greater than or equal to 0");
            return nullptr;
        }
    }
    return _qel_stream_temp_create(qel_stream_mode_from_str(mode), size_t(maximum));
}

qel_stream* open_url(
    qel_stream_wrapper* wrapper, const char* path, const char* mode, int options, vorn_string** opened_path, qel_stream_context* context)
{
    if (const char* rest = behind(path, "qel://")) path = rest;
    if (const char* parameters = behind(path, "temp")) return open_temp(parameters, mode);
    if (strcasecmp(path, "memory") == 0) return _qel_stream_memory_create(qel_stream_mode_from_str(mode));
    // The stream is for writing whatever mode was asked for.
    if (strcasecmp(path, "output") == 0) return _qel_stream_alloc(&output_ops, nullptr, nullptr, "wb");
    if (strcasecmp(path, "input") == 0) return may_be_read(wrapper, options) ? open_input() : nullptr;
    if (strcasecmp(path, "stdin") == 0) return may_be_read(wrapper, options) ? open_standard_stream(STDIN_FILENO, mode) : nullptr;
    if (strcasecmp(path, "stdout") == 0) return open_standard_stream(STDOUT_FILENO, mode);
    if (strcasecmp(path, "stderr") == 0) return open_standard_stream(STDERR_FILENO, mode);
    if (const char* number = behind(path, "fd/")) return open_descriptor(wrapper, number, mode, options);
    // Skips only "filter" and keeps the slash, so that "filter/resource=x" still contains the
    // "/resource=" that open_filtered looks for.
    if (behind(path, "filter/")) return open_filtered(path + 6, mode, options, opened_path, context);
    qel_error_docref(nullptr, E_WARNING, "Invalid qel:// URL specified");
    return nullptr;
}

constexpr qel_stream_wrapper_ops qel_wrapper_ops = { .stream_opener = open_url, .label = "QEL" };

} // namespace

qel_stream_wrapper qel_stream_qel_wrapper = { &qel_wrapper_ops, nullptr, 0 };

// Closes the output streams that still have write filters. A filter can hold data back until its
// stream is closed, and that data has to go out with the page.
void qel_streams_finish_page()
{
    const vorn_array* resources = &executor_globals.regular_list;
    // `used` is read anew in each round, because closing a stream may change the list. Slots of
    // removed entries stay in it as UNDEF and are skipped.
    for (uint32_t position = 0; position < resources->used; position++) {
        const qval* cell = vorn_hash_value_at(resources, position);
        // The type has to match before the pointer may be taken for a stream, as the list holds
        // other resources too.
        if (cell->type == QVAL_TYPE_UNDEF || cell->res->type != qel_file_le_stream()) continue;
        const auto* stream = static_cast<qel_stream*>(cell->res->ptr);
        if (stream->ops == &output_ops && stream->writefilters.head) vorn_list_close(cell->res);
    }
}
