/* The master: its start, how it reloads and ends, and the upkeep of the pools.

   State changes only go forward: normal, reloading, finishing, terminating. Each sends the workers a signal, and stronger ones as time passes;
   what follows happens when the last worker is gone. */
#pragma once

#include <sys/types.h>

struct ruk_event;

int ruk_init(int argc, char** argv, const char* configuration, const char* prefix, const char* pid_file, int test_level, int run_as_root,
    int force_daemon, int force_stderr);
/// Returns in new workers only: the listening socket.
int ruk_master_run(int* request_limit);

enum { RUK_STATE_NORMAL = 1, RUK_STATE_RELOADING = 2, RUK_STATE_TERMINATING = 3, RUK_STATE_FINISHING = 4 };
enum { RUK_PCTL_SET = 0, RUK_PCTL_TIMEOUT = 1, RUK_PCTL_LAST_CHILD_EXITED = 2 };
void ruk_pctl(int state, int action);
bool ruk_pctl_is_normal();
void ruk_pctl_after_child_exit();
void ruk_pctl_kill_all(int signal);
enum { RUK_PCTL_TERM = 0, RUK_PCTL_STOP = 1, RUK_PCTL_CONT = 2, RUK_PCTL_QUIT = 3, RUK_PCTL_KILL = 4 };
int ruk_pctl_signal_child(pid_t pid, int action);
int ruk_pctl_setup_main();

// Callbacks of the event loop. The first two start their own timers when called with another kind than a timeout.
void ruk_pctl_heartbeat(ruk_event* event, short kind, void* argument);
void ruk_pctl_perform_idle_server_maintenance(ruk_event* event, short kind, void* argument);
void ruk_pctl_on_socket_accept(ruk_event* event, short kind, void* pool);
