/* Signals. The master's handler only passes a letter on to the event loop, where the work is done; workers end, and finish their request first
   when the signal is SIGQUIT. */
#pragma once

struct ruk_event;

int ruk_signals_init_mask();
/// What must not arrive before the master's handlers are there.
int ruk_signals_block();
/// The same, and what must not arrive in a worker before its handlers are there.
int ruk_signals_child_block();
int ruk_signals_unblock();
int ruk_signals_init_main();
int ruk_signals_init_child();
int ruk_signals_get_fd();
void ruk_got_signal(ruk_event* event, short kind, void* argument);
/// "SIGTERM"; the empty text for a number without a name.
const char* ruk_signal_name(int signal);
