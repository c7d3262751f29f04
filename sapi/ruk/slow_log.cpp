/* The slow log: what a worker is doing that takes so long.

   The master attaches to the worker, which stops it, and reads the interpreter's frames out of its memory, word by word. A worker is a fork of the
   master: the interpreter's records lie at the same addresses in both. */
#include <errno.h>
#include <stddef.h>
#include <stdio.h>
#include <string.h>
#include <sys/ptrace.h>

#include "Vorn/base/executor_globals.h"
#include "Vorn/base/frame.h"
#include "main/sapi.h"
#include "sapi/ruk/ruk.h"

namespace {

pid_t traced; // 0: none

int ruk_trace_close(pid_t pid)
{
    traced = 0;
    if (!ptrace(PTRACE_DETACH, pid, nullptr, nullptr)) return 0;
    ruk_error_log(RUK_ERROR | RUK_SYSTEM_ERROR, "failed to ptrace(DETACH) child %d", pid);
    return -1;
}

bool ruk_trace_get_long(uintptr_t address, uint64_t& value)
{
    errno = 0;
    value = static_cast<uint64_t>(ptrace(PTRACE_PEEKDATA, traced, address, nullptr));
    if (!errno) return true;
    ruk_error_log(RUK_ERROR | RUK_SYSTEM_ERROR, "failed to ptrace(PEEKDATA) pid %d", traced);
    return false;
}

/// A zero-terminated text, as much as fits. Whoever names files and functions begins no lines.
bool ruk_trace_read_text(char* buffer, size_t size, uintptr_t address)
{
    uint64_t word = 0;
    for (size_t length = 0; length + 1 < size; length++, address++) {
        buffer[length] = 0;
        if ((!length || !(address & 7)) && !ruk_trace_get_long(address & ~7ul, word)) return false;
        buffer[length] = static_cast<char>(word >> (address & 7) * 8);
        if (!buffer[length]) return true;
        ruk_msg_make_printable(buffer + length, 1);
    }
    buffer[size - 1] = 0;
    return true;
}

/// A field of a record in the worker.
template <typename T> bool read_field(uintptr_t address, T& value)
{
    uint64_t word;
    if (!ruk_trace_get_long(address & ~7ul, word)) return false;
    word >>= (address & 7) * 8;
    memcpy(&value, &word, sizeof value);
    return true;
}
#define read_member(record, type, member, value) read_field((record) + offsetof(type, member), value)

bool is_pointer(uintptr_t address) { return address && !(address & 7); }

/// The text of a vorn_string.
bool read_string(char* buffer, size_t size, uintptr_t string) { return ruk_trace_read_text(buffer, size, string + offsetof(vorn_string, val)); }

/// What the frame runs. `last`: it is the script itself, which is no line of the report.
bool read_function_name(uintptr_t frame, char* name, size_t size, bool& last)
{
    uintptr_t function, text;
    if (!read_member(frame, vorn_execute_data, func, function)) return false;
    if (!is_pointer(function)) return strcpy(name, "???");
    if (!read_member(function, vorn_function_common, function_name, text)) return false;
    if (text) return read_string(name, size, text);
    uint32_t kind;
    if (!read_member(frame, vorn_execute_data, This.type_info, kind)) return false;
    constexpr uint32_t script = VORN_CALL_CODE | VORN_CALL_TOP;
    last = (kind & script) == script;
    return strcpy(name, "[INCLUDE_OR_EVAL]");
}

/// File and line of the first frame of user code, from `frame` outwards. Frames that somebody has spoilt may lead round in a circle.
bool read_place(uintptr_t frame, char* file, size_t size, uint32_t& line)
{
    constexpr int most_frames = 1000;
    for (int count = 0; frame && count < most_frames; count++) {
        uintptr_t function, text, instruction;
        uint8_t type;
        if (!read_member(frame, vorn_execute_data, func, function)) return false;
        if (!is_pointer(function)) return true;
        if (!read_member(function, vorn_function_common, type, type)) return false;
        if (type == VORN_INTERNAL_FUNCTION) {
            if (!read_member(frame, vorn_execute_data, prev_execute_data, frame)) return false;
            continue;
        }
        if (!read_member(function, vorn_op_array, filename, text) || !read_string(file, size, text)) return false;
        if (!read_member(frame, vorn_execute_data, opline, instruction)) return false;
        return !is_pointer(instruction) || read_member(instruction, vorn_op, lineno, line);
    }
    return true;
}

bool write_report(const ruk_child* child, FILE* log)
{
    char text[1024];
    timeval now;
    gettimeofday(&now, nullptr);
    ruk_msg_print_time(&now, text, sizeof text);
    const ruk_pool_conf* conf = child->pool->config;
    fprintf(log, "\n%s [pool %s] pid %d\n", text, conf->name, static_cast<int>(child->pid));

    uintptr_t path, frame;
    if (!read_field(reinterpret_cast<uintptr_t>(&sapi_globals.request.path_translated), path)) return false;
    *text = 0;
    if (path && !ruk_trace_read_text(text, sizeof text, path)) return false;
    fprintf(log, "script_filename = %s\n", text);

    if (!read_field(reinterpret_cast<uintptr_t>(&executor_globals.current_execute_data), frame)) return false;
    for (int depth = 0; frame && depth < conf->request_slowlog_trace_depth; depth++) {
        bool is_script = false;
        if (!read_function_name(frame, text, sizeof text, is_script)) return false;
        if (is_script) return true;
        fprintf(log, "[0x%016lx] %s()", frame, text);
        if (!read_member(frame, vorn_execute_data, prev_execute_data, frame)) return false;
        uint32_t line = 0;
        strcpy(text, "unknown");
        if (!read_place(frame, text, sizeof text, line)) return false;
        fprintf(log, " %s:%u\n", text, line);
    }
    return true;
}

} // namespace

int ruk_trace_signal(pid_t pid)
{
    if (ptrace(PTRACE_ATTACH, pid, nullptr, nullptr) >= 0) return 0;
    ruk_error_log(RUK_ERROR | RUK_SYSTEM_ERROR, "failed to ptrace(ATTACH) child %d", pid);
    return -1;
}

void ruk_qel_trace(ruk_child* child)
{
    const char* path = child->pool->config->slowlog;
    ruk_error_log(RUK_NOTICE, "about to trace %d", child->pid);
    const int file = ruk_open_log(path);
    FILE* log = file < 0 ? nullptr : fdopen(file, "a");
    if (log) {
        traced = child->pid;
        if (!write_report(child, log)) fputs("+++ dump failed\n", log);
    } else {
        ruk_error_log(RUK_ERROR | RUK_SYSTEM_ERROR, "unable to open slowlog (%s)", path);
    }
    ruk_trace_close(child->pid); // in any case: the worker waits
    if (log) fclose(log);
    ruk_pctl_signal_child(child->pid, RUK_CHILD_CONTINUE);
    child->tracer = nullptr;
    ruk_error_log(RUK_NOTICE, "finished trace of %d", child->pid);
}
