/* Where standard input, output and error point in master and workers; the error log; and the relay of what workers write into it.

   Standard input and output are the null device from the start on. Standard error stays what the master was started with until it is up, and is the
   error log from then on. A worker's output comes through two pipes; a marker in it tells where a request ended, so that lines without a newline end
   there, too. */
#include <errno.h>
#include <fcntl.h>
#include <stdlib.h>
#include <string.h>
#include <strings.h>
#include <sys/stat.h>
#include <syslog.h>
#include <unistd.h>

#include <algorithm>
#include <initializer_list>
#include <string_view>
#include <utility>

#include "main/errors.h"
#include "sapi/ruk/ruk.h"

namespace {

constexpr std::string_view end_of_request("\0fscf\0", 6);
int original_stderr = -1;
/// Of the worker about to be forked; reading and writing ends.
int stdout_pipe[2], stderr_pipe[2];
bool is_relayed; // this worker's output

/// Not when the master runs in the foreground and its messages belong on the terminal.
bool error_log_in_use() { return ruk_global_conf.daemonize || (!isatty(STDERR_FILENO) && !ruk_globals.force_stderr); }

bool logs_to_syslog() { return !strcasecmp(ruk_global_conf.error_log, "syslog"); }

// --- The relay. A chunk may end within a marker: how much of it was seen is kept with the pipe's event.
struct relay {
    ruk_msg_stream* stream;
    int& withheld; // bytes of a marker at the end of the last chunk
};

void say(relay& to, std::string_view text)
{
    std::string copy(text);
    ruk_msg_make_printable(copy.data(), copy.size(), '\t');
    ruk_msg_stream_append(to.stream, copy.data(), copy.size());
}
void end_line(relay& to) { ruk_msg_stream_finish(to.stream); }

void relay_chunk(relay& to, std::string_view chunk)
{
    if (int seen = std::exchange(to.withheld, 0)) {
        std::string_view rest = end_of_request.substr(seen);
        size_t common = std::min(rest.size(), chunk.size());
        if (chunk.substr(0, common) != rest.substr(0, common))
            say(to, end_of_request.substr(0, seen));
        else if (common == rest.size()) {
            end_line(to);
            chunk.remove_prefix(common);
        } else {
            to.withheld = seen + static_cast<int>(common);
            return;
        }
    }
    size_t start = 0;
    for (size_t i = 0; i < chunk.size(); i++) {
        if (chunk[i] == '\n') {
            say(to, chunk.substr(start, i - start));
            end_line(to);
            start = i + 1;
        } else if (!chunk[i]) {
            std::string_view rest = chunk.substr(i, end_of_request.size());
            if (rest != end_of_request.substr(0, rest.size())) continue;
            say(to, chunk.substr(start, i - start));
            if (rest.size() < end_of_request.size()) {
                to.withheld = static_cast<int>(rest.size());
                return;
            }
            end_line(to);
            i += end_of_request.size() - 1;
            start = i + 1;
        }
    }
    say(to, chunk.substr(start));
}

/// The child's line stream, ready for this pipe. `made` tells whether there was none.
ruk_msg_stream* stream_for(ruk_child* child, bool is_stdout, bool& made)
{
    ruk_msg_stream* stream = child->output;
    made = !stream;
    if (made) {
        stream = child->output = static_cast<ruk_msg_stream*>(malloc(sizeof(ruk_msg_stream)));
        if (!stream) return nullptr;
        // Standard error is the error log, unless that is the system log.
        bool syslog = error_log_in_use() && ruk_globals.error_log_fd == RUK_LOG_TO_SYSLOG;
        ruk_msg_stream_init_fd(stream, RUK_WARNING, syslog ? static_cast<int>(RUK_LOG_TO_SYSLOG) : STDERR_FILENO);
        ruk_msg_stream_set_decorating(stream, child->pool->config->decorate_workers_output);
        ruk_msg_stream_set_wrapping(stream, true);
        ruk_msg_stream_set_quoting(stream, true);
        stream->function = "ruk_stdio_child_said";
        stream->line = __LINE__;
    } else if (stream->is_stdout == is_stdout && stream->child_pid == child->pid) {
        return stream;
    } else {
        ruk_msg_stream_finish(stream);
    }
    ruk_msg_stream_set_prefix(
        stream, "[pool %s] child %d said into %s: ", child->pool->config->name, static_cast<int>(child->pid), is_stdout ? "stdout" : "stderr");
    ruk_msg_stream_set_is_stdout(stream, is_stdout);
    ruk_msg_stream_set_child_pid(stream, child->pid);
    return stream;
}

void ruk_stdio_child_said(ruk_event* event, short, void* argument)
{
    auto child = static_cast<ruk_child*>(argument);
    bool is_stdout = event->descriptor == child->stdout_fd, made;
    ruk_msg_stream* stream = stream_for(child, is_stdout, made);
    if (!stream) return;
    relay to = { stream, is_stdout ? child->stdout_withheld : child->stderr_withheld };
    char buffer[1023];
    ssize_t length;
    size_t left = 16384; // whoever writes without end does not keep the master from its other work
    while ((length = read(event->descriptor, buffer, sizeof buffer)) > 0 || (length < 0 && errno == EINTR)) {
        if (length < 0) continue;
        relay_chunk(to, { buffer, static_cast<size_t>(length) });
        if (left <= static_cast<size_t>(length)) return; // the event fires again
        left -= length;
    }
    if (length < 0 && (errno == EAGAIN || errno == EWOULDBLOCK)) return;

    int error = length < 0 ? errno : 0;
    if (made) ruk_msg_stream_set_suffix(stream, nullptr, ", pipe is closed");
    if (int seen = std::exchange(to.withheld, 0)) say(to, end_of_request.substr(0, seen));
    end_line(to);
    errno = error;
    if (error) ruk_error_log(RUK_ERROR | RUK_SYSTEM_ERROR, "unable to read what child say");
    ruk_event_disarm(event);
    close(event->descriptor);
    (is_stdout ? child->stdout_fd : child->stderr_fd) = -1;
}

} // namespace

int ruk_stdio_init_main()
{
    int null_device = open("/dev/null", O_RDWR);
    if (ruk_check(null_device >= 0, "failed to init stdio: open(\"/dev/null\")")) return -1;
    int result = ruk_check(dup2(null_device, STDIN_FILENO) >= 0 && dup2(null_device, STDOUT_FILENO) >= 0, "failed to init stdio: dup2()");
    if (null_device > STDERR_FILENO) close(null_device);
    return result;
}

int ruk_stdio_save_original_stderr()
{
    ruk_error_log(RUK_DEBUG, "saving original STDERR fd: dup()");
    original_stderr = fcntl(STDERR_FILENO, F_DUPFD_CLOEXEC, 0);
    return ruk_check(original_stderr >= 0, "failed to save original STDERR fd, access.log records may appear in error_log: dup()");
}

int ruk_stdio_restore_original_stderr(bool close_copy)
{
    if (original_stderr < 0) return 0;
    ruk_error_log(RUK_DEBUG, "restoring original STDERR fd: dup2()");
    if (ruk_check(
            dup2(original_stderr, STDERR_FILENO) >= 0, "failed to restore original STDERR fd, access.log records may appear in error_log: dup2()"))
        return -1;
    if (close_copy) close(std::exchange(original_stderr, -1));
    return 0;
}

int ruk_stdio_open_error_log(bool reopen)
{
    if (logs_to_syslog()) {
        qel_openlog(ruk_global_conf.syslog_ident, LOG_PID | LOG_CONS, ruk_global_conf.syslog_facility);
        ruk_globals.error_log_fd = RUK_LOG_TO_SYSLOG;
        if (error_log_in_use()) ruk_msg_set_fd(RUK_LOG_TO_SYSLOG);
        return 0;
    }
    int file = ruk_open_log(ruk_global_conf.error_log);
    if (file < 0) {
        ruk_error_log(RUK_ERROR | RUK_SYSTEM_ERROR, "failed to open error_log (%s)", ruk_global_conf.error_log);
        return -1;
    }
    fcntl(file, F_SETFL, O_APPEND); // messages may wait until a pipe is read
    if (reopen) {
        // The logger goes on with the number that it knows.
        dup2(file, ruk_globals.error_log_fd);
        close(file);
        file = ruk_globals.error_log_fd;
    } else {
        ruk_globals.error_log_fd = file;
        if (error_log_in_use()) ruk_msg_set_fd(file);
    }
    if (fcntl(file, F_SETFD, FD_CLOEXEC) < 0) ruk_error_log(RUK_WARNING, "failed to change attribute of error_log");
    return 0;
}

int ruk_stdio_redirect_stderr_to_error_log()
{
    int file = ruk_globals.error_log_fd;
    if (!error_log_in_use() || file <= 0 || file == STDERR_FILENO) return 0;
    return ruk_check(dup2(file, STDERR_FILENO) >= 0, "failed to tie stderr fd with error_log fd: dup2()");
}

int ruk_stdio_silence_stderr()
{
    if (error_log_in_use() && ruk_globals.error_log_fd == RUK_LOG_TO_SYSLOG) dup2(STDOUT_FILENO, STDERR_FILENO);
    return 0;
}

int ruk_stdio_finish_start()
{
    if (ruk_stdio_redirect_stderr_to_error_log()) return -1;
    ruk_stdio_silence_stderr();
    ruk_msg_set_launched();
    return 0;
}

// --- Workers
int ruk_stdio_setup_child(ruk_pool*)
{
    if (ruk_globals.error_log_fd == RUK_LOG_TO_SYSLOG)
        qel_closelog(); // the interpreter's own messages start afresh
    else if (ruk_globals.error_log_fd > 0)
        close(ruk_globals.error_log_fd);
    ruk_globals.error_log_fd = -1;
    ruk_msg_set_fd(RUK_LOG_TO_STDERR);
    return 0;
}

void ruk_stdio_mark_end_of_request()
{
    if (is_relayed && write(STDERR_FILENO, end_of_request.data(), end_of_request.size()) < 0) { } // the master may be gone
}

int ruk_stdio_prepare_pipes(ruk_child* child)
{
    if (!child->pool->config->catch_workers_output) return 0;
    if (ruk_check(!pipe2(stdout_pipe, O_CLOEXEC), "failed to prepare the stdout pipe")) return -1;
    if (ruk_check(!pipe2(stderr_pipe, O_CLOEXEC), "failed to prepare the stderr pipe")) {
        for (int end : stdout_pipe) close(end);
        return -1;
    }
    bool unblocked = true;
    for (int end : { stdout_pipe[0], stderr_pipe[0] }) unblocked = unblocked && !fcntl(end, F_SETFL, fcntl(end, F_GETFL) | O_NONBLOCK);
    if (ruk_check(unblocked, "failed to unblock pipes")) {
        ruk_stdio_discard_pipes(child);
        return -1;
    }
    return 0;
}

int ruk_stdio_parent_use_pipes(ruk_child* child)
{
    if (!child->pool->config->catch_workers_output) return 0;
    close(stdout_pipe[1]);
    close(stderr_pipe[1]);
    child->stdout_fd = stdout_pipe[0];
    child->stderr_fd = stderr_pipe[0];
    ruk_event_fill(&child->stdout_event, child->stdout_fd, RUK_EVENT_READ, ruk_stdio_child_said, child);
    ruk_event_arm(&child->stdout_event, 0);
    ruk_event_fill(&child->stderr_event, child->stderr_fd, RUK_EVENT_READ, ruk_stdio_child_said, child);
    ruk_event_arm(&child->stderr_event, 0);
    return 0;
}

void ruk_stdio_discard_pipes(ruk_child* child)
{
    if (!child->pool->config->catch_workers_output) return;
    for (int end : { stdout_pipe[0], stdout_pipe[1], stderr_pipe[0], stderr_pipe[1] }) close(end);
}

void ruk_stdio_child_use_pipes(ruk_child* child)
{
    is_relayed = child->pool->config->catch_workers_output;
    if (!is_relayed) {
        dup2(STDOUT_FILENO, STDERR_FILENO);
        return;
    }
    dup2(stdout_pipe[1], STDOUT_FILENO);
    dup2(stderr_pipe[1], STDERR_FILENO);
    ruk_stdio_discard_pipes(child);
}
