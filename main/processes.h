/* Child processes: commands with a pipe, and waiting, for the end of a child or for anything else.

   A script's signal handlers run while native code waits. An exception ends the wait; the child goes on then. */
#pragma once

#include <errno.h>
#include <stdio.h>
#include <sys/types.h>

#include "Vorn/api/signals.h"

/* popen() and pclose(). The command ends when its reader goes away, like any other: this process ignores the signal for that, and a child would
   inherit it. Other commands do not get the pipe, or the end of the data would wait for their end. */
VORN_API FILE* qel_popen(const char* command, const char* mode);
VORN_API int qel_pclose(FILE* pipe, bool waits); /* the wait status, or -1 */

#ifdef __cplusplus
namespace processes {

/// How often this process has been split in two. What was opened before the last time is open in both halves.
inline uint32_t forks;

/// A reader that goes away, and a file that may not grow any more, show as a failed write: this program ignores their signals. Those that it starts
/// expect them.
inline constexpr int signals_of_writes[] = { SIGPIPE, SIGXFSZ };

/// For a wait that a signal has ended: does what the machine does between two instructions. False when nobody shall wait on, since a handler has
/// thrown. Runs script code.
bool may_wait_on();
/// The same for a system call that a script has asked for. It ends, too, when the handler was set with "restart_syscalls" off.
bool may_call_again();
/// Since the last wait began, a signal with such a handler has come.
inline volatile bool ends_calls;
/// Makes a system call that waits, and that may be repeated; see vorn_call_until_signal.
template <typename Call> int until_signal(Call call)
{
    ends_calls = false;
    return vorn_call_until_signal([](void* wanted) { return (*static_cast<Call*>(wanted))(); }, &call);
}
/// The same for as long as it takes, such as flock(). Fails with EINTR when nobody shall wait on.
template <typename Call> int wait_within(Call call, bool (*may_go_on)() = may_wait_on)
{
    for (;;) {
        const int result = until_signal(call);
        if (result != -1 || errno != EINTR) return result;
        if (may_go_on()) continue;
        errno = EINTR;
        return -1;
    }
}

/// To be called for each new child: its number may have been that of another one. `pipe` belongs to a command of qel_popen().
void have_started(pid_t child, FILE* pipe = nullptr);
/// For whoever has asked the system for any child: this may be one whose status native code will want.
void has_ended(pid_t child, int status);
/// waitpid() for a child of native code.
pid_t ask_for(pid_t child, int* status, int options);
/// The wait status, or -1 when the child goes on, or cannot be waited for.
int wait_for(pid_t child, bool until_it_ends);
/// Children that go on without anybody to wait for them must be asked for all the same, or what is left of them fills the system.
void forget_ended();

} // namespace processes
#endif
