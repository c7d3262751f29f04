/* The master's event loop: descriptors to watch, timers, and the back-ends that wait for them. */
#pragma once

#include <sys/time.h>

struct ruk_event;

enum { RUK_EVENT_TIMEOUT = 1, RUK_EVENT_READ = 2, RUK_EVENT_PERSISTENT = 4, RUK_EVENT_EDGE = 8 };
typedef void (*ruk_event_callback)(ruk_event* event, short kind, void* argument);
/// A descriptor to watch or a timer, owned by whoever registers it.
struct ruk_event {
    int descriptor; // -1: a timer
    timeval due;
    timeval frequency;
    ruk_event_callback callback;
    void* argument;
    int flags;
    int index; // the back-end's slot, or -1
    short kind; // that fired
};
struct ruk_event_queue {
    ruk_event_queue* previous;
    ruk_event_queue* next;
    ruk_event* event;
};
struct ruk_event_module {
    const char* name;
    int edge_triggered;
    int (*init)(int maximum);
    int (*clean)();
    int (*wait)(ruk_event_queue* queue, unsigned long milliseconds); // ready descriptors; -2: the process is a worker
    int (*add)(ruk_event* event);
    int (*remove)(ruk_event* event);
};
int ruk_event_fill(ruk_event* event, int descriptor, int flags, ruk_event_callback callback, void* argument);
int ruk_event_arm(ruk_event* event, unsigned long milliseconds);
int ruk_event_disarm(ruk_event* event);
void ruk_event_dispatch(ruk_event* event);
int ruk_event_pre_init(const char* mechanism);
const char* ruk_event_backend_name();
int ruk_event_edge_capable();
int ruk_event_init_main();
void ruk_event_release(int kind, void* argument);
void ruk_event_loop(int start_failed);
