/* The master's event loop: readable descriptors and timers, over epoll, poll or select.

   Callbacks may fork. In the new worker the loop returns at once, and nothing behind the fork runs there. */
#pragma once

#include <stddef.h>

struct ruk_event;
using ruk_event_callback = void (*)(ruk_event* event, short kind, void* argument);

/// Flags of an event; the first two are also the kinds that fire.
enum { RUK_EVENT_TIMEOUT = 1, RUK_EVENT_READ = 2, RUK_EVENT_PERSISTENT = 4, RUK_EVENT_EDGE = 8 };

/// Descriptor -1 makes a timer. 0 or -1.
int ruk_event_fill(ruk_event* event, int descriptor, int flags, ruk_event_callback callback, void* argument);
/// Starts watching the descriptor, or the timer with this many milliseconds. The event stays the caller's and must outlive its place here.
int ruk_event_arm(ruk_event* event, unsigned long milliseconds);
int ruk_event_disarm(ruk_event* event);
void ruk_event_dispatch(ruk_event* event);

/// Chooses the back-end by its name; null for the best.
int ruk_event_pre_init(const char* mechanism);
const char* ruk_event_backend_name();
int ruk_event_edge_capable();
int ruk_event_init_main();
void ruk_event_release(int kind, void* argument);
/// Returns in new workers only. `winding_down`: a pool could not start, wait only for the workers to end.
void ruk_event_loop(bool winding_down);
