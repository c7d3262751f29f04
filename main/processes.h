/* Child processes: commands with a pipe, and waiting, for the end of a child or for anything else.

   A script's signal handlers run while native code waits. An exception ends the wait; the child goes on then. */
#pragma once

#include <stdio.h>
#include <sys/types.h>

#include "Vorn/base/export.h"

/* popen() and pclose(). The command ends when its reader goes away, like any other: this process ignores the signal for that, and a child would
   inherit it. Other commands do not get the pipe, or the end of the data would wait for their end. */
VORN_API FILE* qel_popen(const char* command, const char* mode);
VORN_API int qel_pclose(FILE* pipe, bool waits); /* the wait status, or -1 */

#ifdef __cplusplus
namespace processes {

/// For a wait that a signal has ended: does what the machine does between two instructions. False when nobody shall wait on, since a handler has
/// thrown. Runs script code.
bool may_wait_on();

/// To be called for each new child: its number may have been that of another one.
void have_started(pid_t child);
/// The wait status, or -1 when the child goes on, or cannot be waited for.
int wait_for(pid_t child, bool until_it_ends);
/// Children that go on without anybody to wait for them must be asked for all the same, or what is left of them fills the system.
void forget_ended();

} // namespace processes
#endif
