/* The process manager's own log: one line for each message, to a file, standard error or the system log; and line streams, which put long
   lines together from pieces and wrap them at the limit.

   Workers inherit the settings, but write to their standard error, from where the master relays their lines. */
#include <errno.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <syslog.h>
#include <time.h>
#include <unistd.h>

#include <algorithm>
#include <utility>

#include "main/errors.h"
#include "main/format.h"
#include "sapi/ruk/ruk.h"

namespace {

constexpr size_t longest_message = 2048;
constexpr struct {
    const char* name;
    int priority; // of the system log
} levels[] = { {}, { "DEBUG", LOG_DEBUG }, { "NOTICE", LOG_NOTICE }, { "WARNING", LOG_WARNING }, { "ERROR", LOG_ERR }, { "ALERT", LOG_ALERT } };

struct {
    int level = RUK_NOTICE;
    int limit = 1024;
    int buffering = 1;
    int descriptor = -1; // -1: standard error, -2: the system log
    bool launched = false;
    void (*external)(int level, const char* text, size_t length) = nullptr;
} logger;

int level_of(int flags) { return flags & RUK_LEVEL_MASK; }

bool write_all(int descriptor, const char* text, size_t length)
{
    while (length) {
        ssize_t written = write(descriptor, text, length);
        if (written < 0 && errno == EINTR) continue;
        if (written < 0) return false;
        text += written;
        length -= written;
    }
    return true;
}

/// What each line begins with; the length it would have.
size_t line_prefix(char* buffer, size_t size, int flags, const char* function, int line, bool for_syslog)
{
    const char* name = ruk_msg_level_name(level_of(flags));
    bool debug = logger.level == RUK_DEBUG;
    if (for_syslog)
        return debug ? ap_qel_snprintf(buffer, size, "[%s] %s(), line %d: ", name, function, line) : ap_qel_snprintf(buffer, size, "[%s] ", name);
    if (ruk_globals.is_child)
        return debug ? ap_qel_snprintf(buffer, size, "%s: %s(), line %d: ", name, function, line) : ap_qel_snprintf(buffer, size, "%s: ", name);
    timeval now;
    gettimeofday(&now, nullptr);
    size_t length = ruk_msg_print_time(&now, buffer, size);
    return length
        + (debug ? ap_qel_snprintf(buffer + length, size - length, "%s: pid %d, %s(), line %d: ", name, getpid(), function, line)
                 : ap_qel_snprintf(buffer + length, size - length, "%s: ", name));
}

} // namespace

int ruk_msg_set_level(int level) { return level >= RUK_DEBUG && level <= RUK_ALERT ? std::exchange(logger.level, level) : logger.level; }
int ruk_msg_set_limit(int limit) { return std::exchange(logger.limit, limit); }
int ruk_msg_set_buffering(int buffering) { return std::exchange(logger.buffering, buffering); }
int ruk_msg_set_fd(int descriptor) { return std::exchange(logger.descriptor, descriptor); }
void ruk_msg_set_launched() { logger.launched = true; }
void ruk_msg_set_external_logger(void (*external)(int level, const char* text, size_t length)) { logger.external = external; }

const char* ruk_msg_level_name(int level)
{
    if (level < 0) level = logger.level;
    return level >= RUK_DEBUG && level <= RUK_ALERT ? levels[level].name : "unknown value";
}

size_t ruk_msg_print_time(const timeval* time, char* buffer, size_t size)
{
    tm parts;
    size_t length = strftime(buffer, size, "[%d-%b-%Y %H:%M:%S", localtime_r(&time->tv_sec, &parts));
    if (logger.level == RUK_DEBUG) length += ap_qel_slprintf(buffer + length, size - length, ".%06d", static_cast<int>(time->tv_usec));
    return length + ap_qel_slprintf(buffer + length, size - length, "] ");
}

void ruk_msg_make_printable(char* text, size_t length, char allowed)
{
    for (char* c = text; c < text + length; c++)
        if (((*c >= 0 && *c < 32) || *c == 127) && *c != allowed) *c = '.';
}

namespace {

/// A message is one line, whatever a visitor has put into the names that it quotes.
void keep_in_line(char* text, size_t length)
{
    while (length && text[length - 1] == '\n') length--;
    ruk_msg_make_printable(text, length, '\t');
}
} // namespace

void ruk_msg_va(const char* function, int line, int flags, const char* format, va_list arguments)
{
    int error = errno;
    char text[longest_message + 1]; // with a place for the newline
    if (logger.external) {
        va_list copy;
        va_copy(copy, arguments);
        size_t length = ap_qel_vsnprintf(text, longest_message, format, copy);
        va_end(copy);
        if (length >= longest_message) memcpy(text + longest_message - 3, "...", 3);
        length = std::min(length, longest_message);
        keep_in_line(text, length);
        logger.external(level_of(flags), text, length);
    }
    if (level_of(flags) < logger.level) return;

    bool to_syslog = logger.descriptor == RUK_LOG_TO_SYSLOG;
    size_t length = line_prefix(text, longest_message, flags, function, line, to_syslog);
    if (length < longest_message) length += ap_qel_vsnprintf(text + length, longest_message - length, format, arguments);
    bool cut = length >= longest_message;
    if (!cut && flags & RUK_SYSTEM_ERROR && error) {
        length += ap_qel_snprintf(text + length, longest_message - length, ": %s (%d)", strerror(error), error);
        cut = length >= static_cast<size_t>(logger.limit) || length >= longest_message;
    }
    if (cut) {
        length = std::min<size_t>(logger.limit, longest_message);
        memcpy(text + length - 4, "...\n", 4);
    } else
        text[length++] = '\n';
    keep_in_line(text, length);

    if (to_syslog)
        qel_syslog(levels[level_of(flags)].priority, "%.*s", static_cast<int>(length - 1), text);
    else
        write_all(logger.descriptor < 0 ? STDERR_FILENO : logger.descriptor, text, length);
    // While the master starts, its messages reach whoever started it.
    bool elsewhere = logger.descriptor != STDERR_FILENO && logger.descriptor != RUK_LOG_TO_STDERR;
    if (!logger.launched && elsewhere && level_of(flags) >= RUK_NOTICE) write_all(STDERR_FILENO, text, length);
    errno = error;
}

void ruk_msg(const char* function, int line, int flags, const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    ruk_msg_va(function, line, flags, format, arguments);
    va_end(arguments);
}

int ruk_check(bool done, const char* message)
{
    if (!done) ruk_error_log(RUK_ERROR | RUK_SYSTEM_ERROR, "%s", message);
    return done ? 0 : -1;
}

void ruk_msg_prefixed(const char* function, int line, int flags, const char* prefix, const char* message)
{
    ruk_msg_stream stream;
    ruk_msg_stream_init_fd(&stream, flags, 0);
    stream.function = function;
    stream.line = line;
    stream.wrap = false;
    size_t prefix_length = strlen(prefix), length = strlen(message);
    stream.initial_size = prefix_length + length;
    ruk_msg_stream_append(&stream, prefix, prefix_length);
    ruk_msg_stream_append(&stream, message, length);
    ruk_msg_stream_close(&stream);
}

// --- Line streams. One path for both ways of writing: put() keeps a buffered line together and lets any other out at once.

namespace {

bool write_directly(ruk_msg_stream* stream, const char* text, size_t length)
{
    bool written = !stream->use_descriptor || write_all(stream->descriptor, text, length);
    return (!stream->use_stderr || write_all(STDERR_FILENO, text, length)) && written;
}

bool put(ruk_msg_stream* stream, const char* text, size_t length)
{
    if (!length) return true;
    if (!stream->use_buffer) {
        stream->length += length;
        return write_directly(stream, text, length);
    }
    size_t needed = stream->length + length + 2; // a newline and a final zero
    if (needed > stream->buffer.size) {
        size_t size = std::max({ needed, stream->initial_size, 2 * stream->buffer.size });
        char* data = static_cast<char*>(realloc(stream->buffer.data, size));
        if (!data) return false;
        stream->buffer = { data, size };
    }
    memcpy(stream->buffer.data + stream->length, text, length);
    stream->length += length;
    return true;
}

bool start_line(ruk_msg_stream* stream, bool with_quote = true)
{
    stream->prefix_length = 0;
    if (!stream->prefix_in_line) return true;
    char prefix[1024];
    size_t length = line_prefix(prefix, sizeof prefix, stream->flags, stream->function, stream->line, stream->use_syslog);
    if (!put(stream, prefix, std::min(length, sizeof prefix - 1))) return false;
    stream->prefix_length = stream->length;
    return put(stream, stream->message_prefix, stream->message_prefix_length) && (!stream->quote || !with_quote || put(stream, "\"", 1));
}

/// The quote that start_line() opened.
bool close_quote(ruk_msg_stream* stream) { return !stream->quote || !stream->prefix_in_line || put(stream, "\"", 1); }

bool end_line(ruk_msg_stream* stream)
{
    size_t length = std::exchange(stream->length, 0);
    if (!stream->use_buffer) return write_directly(stream, "\n", 1);
    char* line = stream->buffer.data;
    if (!line) return true;
    if (stream->use_syslog) qel_syslog(levels[level_of(stream->flags)].priority, "%.*s", static_cast<int>(length), line);
    if (logger.external) {
        line[length] = 0;
        logger.external(level_of(stream->flags), line + stream->prefix_length, length - stream->prefix_length);
    }
    line[length] = '\n';
    return write_directly(stream, line, length + 1);
}

/// The old text goes, and a copy of the new one comes.
bool replace_text(char*& place, size_t& length, const char* text)
{
    free(place);
    place = strdup(text);
    length = place ? strlen(place) : 0;
    return place;
}

} // namespace

void ruk_msg_stream_init_fd(ruk_msg_stream* stream, int flags, int descriptor)
{
    if (!descriptor) descriptor = logger.descriptor;
    *stream = {};
    stream->flags = flags;
    stream->function = __func__;
    stream->line = __LINE__;
    stream->use_syslog = descriptor == RUK_LOG_TO_SYSLOG;
    stream->use_descriptor = descriptor > 0;
    stream->use_buffer = logger.buffering || logger.external || stream->use_syslog;
    stream->use_stderr = descriptor < 0 || (descriptor > STDERR_FILENO && !logger.launched && level_of(flags) >= RUK_NOTICE);
    stream->prefix_in_line = level_of(flags) >= logger.level;
    stream->descriptor = descriptor < 0 ? STDERR_FILENO : descriptor;
    stream->wrap = true;
    stream->initial_size = 1024;
}

void ruk_msg_stream_set_decorating(ruk_msg_stream* stream, bool on)
{
    stream->decorate = on;
    if (!on) stream->quote = stream->prefix_in_line = false;
}
void ruk_msg_stream_set_wrapping(ruk_msg_stream* stream, bool on) { stream->wrap = on; }
void ruk_msg_stream_set_is_stdout(ruk_msg_stream* stream, bool on) { stream->is_stdout = on; }
void ruk_msg_stream_set_child_pid(ruk_msg_stream* stream, int pid) { stream->child_pid = pid; }
void ruk_msg_stream_set_quoting(ruk_msg_stream* stream, bool on) { stream->quote = on && stream->decorate; }

int ruk_msg_stream_set_prefix(ruk_msg_stream* stream, const char* format, ...)
{
    if (!stream->decorate) return 0;
    char text[511];
    va_list arguments;
    va_start(arguments, format);
    ap_qel_vslprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    return replace_text(stream->message_prefix, stream->message_prefix_length, text) ? 0 : -1;
}

int ruk_msg_stream_set_suffix(ruk_msg_stream* stream, const char* suffix, const char* final_suffix)
{
    if (!stream->wrap || !stream->decorate) return 0;
    if (suffix && !replace_text(stream->message_suffix, stream->message_suffix_length, suffix)) return -1;
    return !final_suffix || replace_text(stream->final_suffix, stream->final_suffix_length, final_suffix) ? 0 : -1;
}

ssize_t ruk_msg_stream_append(ruk_msg_stream* stream, const char* text, size_t length)
{
    if (stream->finished) {
        stream->finished = stream->full = false;
        stream->length = 0;
    }
    if (!length || stream->full) return 0;
    size_t limit = logger.limit;
    for (size_t left = length;;) {
        const bool is_fresh = !stream->length;
        if (is_fresh && !start_line(stream)) return -1;
        size_t reserved = stream->length + stream->message_suffix_length + stream->quote;
        if (reserved + left < limit) return put(stream, text, left) ? length : -1;
        if (!stream->wrap) {
            // The dots take the place of the last three bytes that fit.
            size_t end = stream->use_buffer ? limit - 1 - stream->quote : limit;
            size_t part = end > stream->length + 3 ? std::min(left, end - stream->length - 3) : 0;
            stream->full = true;
            return put(stream, text, part) && put(stream, "...", 3) ? length : -1;
        }
        // A prefix may leave no room at all: lines are too long then, but they come to an end.
        size_t part = reserved + 1 < limit ? limit - reserved - 1 : is_fresh ? std::min<size_t>(left, 80) : 0;
        if (!put(stream, text, part) || !close_quote(stream) || !put(stream, stream->message_suffix, stream->message_suffix_length)
            || !end_line(stream))
            return -1;
        text += part;
        left -= part;
        if (!left) return length;
    }
}

int ruk_msg_stream_finish(ruk_msg_stream* stream)
{
    if (stream->finished || !stream->length) return 0;
    bool done = true;
    if (stream->decorate) {
        done = close_quote(stream) && put(stream, stream->message_suffix, stream->message_suffix_length);
        const char* rest = stream->final_suffix;
        size_t left = stream->final_suffix_length, limit = logger.limit;
        if (left && stream->length + left >= limit) {
            size_t part = stream->length + 1 < limit ? limit - stream->length - 1 : 0;
            done = done && put(stream, rest, part) && end_line(stream) && start_line(stream, false);
            rest += part;
            left -= part;
        }
        done = done && put(stream, rest, left);
    }
    done = end_line(stream) && done;
    stream->finished = true;
    return done ? 0 : -1;
}

void ruk_msg_stream_destroy(ruk_msg_stream* stream)
{
    for (char* text : { stream->buffer.data, stream->message_prefix, stream->message_suffix, stream->final_suffix }) free(text);
    stream->buffer = {};
    stream->message_prefix = stream->message_suffix = stream->final_suffix = nullptr;
}

void ruk_msg_stream_close(ruk_msg_stream* stream)
{
    ruk_msg_stream_finish(stream);
    ruk_msg_stream_destroy(stream);
}
