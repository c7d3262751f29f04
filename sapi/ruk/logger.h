/* The error log: single messages, and lines that are put together from pieces. */
#pragma once

#include <stdarg.h>
#include <stddef.h>
#include <sys/time.h>
#include <sys/types.h>

enum { RUK_DEBUG = 1, RUK_NOTICE = 2, RUK_WARNING = 3, RUK_ERROR = 4, RUK_ALERT = 5, RUK_LEVEL_MASK = 7, RUK_SYSTEM_ERROR = 256 };
/// Outputs of the logger that are no descriptors.
enum { RUK_LOG_TO_STDERR = -1, RUK_LOG_TO_SYSLOG = -2 };

/// Logs one message; RUK_SYSTEM_ERROR added to the level appends the text and the number of errno.
#define ruk_error_log(flags, ...) ruk_msg(__func__, __LINE__, (flags), __VA_ARGS__)
void ruk_msg(const char* function, int line, int flags, const char* format, ...) __attribute__((format(printf, 4, 5)));
int ruk_check(bool done, const char* message); // 0, or -1 after logging the system's error
void ruk_msg_va(const char* function, int line, int flags, const char* format, va_list arguments);
void ruk_msg_prefixed(const char* function, int line, int flags, const char* prefix, const char* message);
int ruk_msg_set_level(int level); // the setters return the previous value
int ruk_msg_set_limit(int limit);
int ruk_msg_set_buffering(int buffering);
int ruk_msg_set_fd(int descriptor); // -1: standard error, -2: syslog
void ruk_msg_set_launched();
void ruk_msg_set_external_logger(void (*logger)(int level, const char* text, size_t length));
const char* ruk_msg_level_name(int level); // negative: the current level
void ruk_msg_make_printable(char* text, size_t length, char allowed = 0); // control characters become dots
size_t ruk_msg_print_time(const timeval* time, char* buffer, size_t size);

/// Assembles long lines from pieces; the caller owns the record.
struct ruk_msg_stream {
    int flags;
    unsigned use_syslog : 1, use_descriptor : 1, use_buffer : 1, use_stderr : 1, prefix_in_line : 1, finished : 1, full : 1, wrap : 1, quote : 1,
        decorate : 1, is_stdout : 1;
    int descriptor;
    int line; // this and the next stand in the lines' prefixes while the level is debug
    const char* function;
    int child_pid; // whose output it relays
    struct {
        char* data;
        size_t size;
    } buffer;
    size_t length; // of the current line
    size_t initial_size;
    size_t prefix_length; // of the line prefix in the buffer
    char* message_prefix;
    size_t message_prefix_length;
    char* message_suffix;
    size_t message_suffix_length;
    char* final_suffix;
    size_t final_suffix_length;
};
void ruk_msg_stream_init_fd(ruk_msg_stream* stream, int flags, int descriptor);
void ruk_msg_stream_set_decorating(ruk_msg_stream* stream, bool decorate);
void ruk_msg_stream_set_wrapping(ruk_msg_stream* stream, bool wrap);
void ruk_msg_stream_set_is_stdout(ruk_msg_stream* stream, bool is_stdout);
void ruk_msg_stream_set_child_pid(ruk_msg_stream* stream, int pid);
void ruk_msg_stream_set_quoting(ruk_msg_stream* stream, bool quote);
int ruk_msg_stream_set_prefix(ruk_msg_stream* stream, const char* format, ...) __attribute__((format(printf, 2, 3)));
int ruk_msg_stream_set_suffix(ruk_msg_stream* stream, const char* suffix, const char* final_suffix);
ssize_t ruk_msg_stream_append(ruk_msg_stream* stream, const char* text, size_t length);
int ruk_msg_stream_finish(ruk_msg_stream* stream);
void ruk_msg_stream_destroy(ruk_msg_stream* stream);
void ruk_msg_stream_close(ruk_msg_stream* stream);
