/* The master's records of pools and workers: creating, burying and replacing workers. Beside them two small services that the whole process
   manager uses: what has to happen at the end of a process, and the clock. */
#pragma once

#include <sys/time.h>

struct ruk_pool;
struct ruk_child;

/// What creating workers gives.
enum { RUK_IN_WORKER = 0, RUK_IN_MASTER = 1, RUK_SPAWN_FAILED = 2 };

int ruk_children_create_initial(ruk_pool* pool);
int ruk_children_make(ruk_pool* pool, bool in_event_loop, int number, bool debug);
/// Takes note of every worker that ended or stopped. May return in a new worker.
void ruk_children_bury();
int ruk_children_setup_main();
int ruk_pools_setup_main();
ruk_pool* ruk_pool_new();
void ruk_child_close(ruk_child* child, bool in_event_loop);
void ruk_children_free(ruk_child* list);
void ruk_string_list_free(char** list);

/// Kinds of process ends: in a new worker, of the parent that made a daemon, of the master, and before the master executes itself again.
enum { RUK_END_CHILD = 1, RUK_END_PARENT = 2, RUK_END_MASTER = 4, RUK_END_REEXEC = 8, RUK_END_ANY = ~0, RUK_END_PARENTS = 14 };
int ruk_cleanup_register(int kinds, void (*handler)(int kind, void* argument), void* argument);
/// The newest first, once.
void ruk_cleanup_run_all(int kind);

int ruk_clock_setup();
/// Of the monotonic clock: for durations and due times.
int ruk_clock_get(struct timeval* time);
