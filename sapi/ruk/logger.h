/* The process manager's own log: one line for each message, to a file, standard error or the system log; and line streams, which put long
   lines together from pieces and wrap them.

   Workers have no log of their own: what they write to standard error comes to the master's log through a pipe. */
#pragma once

#include <stdarg.h>
#include <stddef.h>
#include <sys/time.h>

#include "Vorn/base/export.h"

struct ruk_msg_stream;

/// Levels of messages; RUK_SYSERROR beside one appends the text and number of the system's last error.
enum { RUK_DEBUG = 1, RUK_NOTICE = 2, RUK_WARNING = 3, RUK_ERROR = 4, RUK_ALERT = 5, RUK_LEVEL_MASK = 7, RUK_SYSERROR = 256 };
/// Output "descriptors" of the logger that are none.
enum { RUK_LOG_TO_STDERR = -1, RUK_LOG_TO_SYSLOG = -2 };

/// Logs one message: `ruk_log(RUK_ERROR | RUK_SYSERROR, "fork() failed")`.
#define ruk_log(flags, ...) ruk_msg(__func__, __LINE__, flags, __VA_ARGS__)

void ruk_msg(const char* function, int line, int flags, const char* format, ...) VORN_FORMAT(4, 5);
void ruk_msg_va(const char* function, int line, int flags, const char* format, va_list arguments);
/// Prefix and message as one line, however long the message is.
void ruk_msg_prefixed(const char* function, int line, int flags, const char* prefix, const char* message);

// Each gives the value before.
int ruk_msg_set_level(int level);
int ruk_msg_set_limit(int limit);
int ruk_msg_set_buffering(int buffering);
int ruk_msg_set_fd(int descriptor);
/// From here on messages no longer go to the terminal as well.
void ruk_msg_set_launched();
/// Gets every message and line, whatever the level; null for none.
void ruk_msg_set_external_logger(void (*logger)(int level, const char* text, size_t length));
/// Of the current level when `level` is negative.
const char* ruk_msg_level_name(int level);
/// "[24-Dec-2023 15:39:01] ", with microseconds while the level is debug. The length.
size_t ruk_msg_print_time(const struct timeval* time, char* buffer, size_t size);

// --- Line streams. The caller owns the record; 0 as descriptor stands for the logger's output.
void ruk_msg_stream_init_fd(ruk_msg_stream* stream, int flags, int descriptor);
void ruk_msg_stream_set_decorating(ruk_msg_stream* stream, bool on);
void ruk_msg_stream_set_wrapping(ruk_msg_stream* stream, bool on);
void ruk_msg_stream_set_is_stdout(ruk_msg_stream* stream, bool on);
void ruk_msg_stream_set_child_pid(ruk_msg_stream* stream, int pid);
void ruk_msg_stream_set_quoting(ruk_msg_stream* stream, bool on);
/// What stands before the text of each line. -1 without memory, as with the suffixes.
int ruk_msg_stream_set_prefix(ruk_msg_stream* stream, const char* format, ...) VORN_FORMAT(2, 3);
/// `suffix` ends every line, `final_suffix` the last one as well; null leaves one as it is.
int ruk_msg_stream_set_suffix(ruk_msg_stream* stream, const char* suffix, const char* final_suffix);
/// The bytes taken, or -1 when a write or an allocation failed.
ptrdiff_t ruk_msg_stream_append(ruk_msg_stream* stream, const char* text, size_t length);
void ruk_msg_stream_finish(ruk_msg_stream* stream);
void ruk_msg_stream_destroy(ruk_msg_stream* stream);
void ruk_msg_stream_close(ruk_msg_stream* stream);
