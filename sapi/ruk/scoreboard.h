/* The scoreboards, one for each pool, in memory that the master and its workers share; and the stages of a request, which a worker notes there. */
#pragma once

#include <stddef.h>
#include <stdint.h>
#include <sys/time.h>
#include <sys/types.h>
#include <time.h>

struct ruk_pool;
struct ruk_child;

enum ruk_request_stage : int {
    RUK_STAGE_IDLE = 1,
    RUK_STAGE_READING_HEADERS = 2,
    RUK_STAGE_INFO = 3,
    RUK_STAGE_RUNNING = 4,
    RUK_STAGE_ENDING = 5,
    RUK_STAGE_FINISHED = 6,
};
/// The process that holds it, or 0. It has a cache line's quarter for itself.
struct alignas(16) ruk_lock {
    uint64_t word;
};
struct ruk_ticks {
    clock_t user, system, children_user, children_system;
};
/// What one worker is doing, and what its last request cost.
struct ruk_scoreboard_slot {
    ruk_lock lock;
    int used;
    time_t start_epoch;
    pid_t pid;
    uint64_t requests;
    ruk_request_stage stage;
    int over; // nothing of the last request is left to do; its connection may wait for another one
    int asked_to_quit; // after its request
    int refused_settings; // until the master has logged it
    timeval accepted; // the request's start; this, duration and changed by ruk_clock_get
    timeval duration;
    time_t accepted_epoch;
    timeval changed; // the last change of the stage
    char request_uri[128];
    char query_string[512];
    char request_method[16];
    size_t content_length;
    char script_filename[256];
    char auth_user[32];
    ruk_ticks cpu_accepted;
    timeval cpu_duration;
    ruk_ticks last_request_cpu;
    size_t memory; // the last request's peak
};
/// A pool's shared memory; its slots, pm.max_children of them, follow.
struct ruk_scoreboard {
    ruk_lock lock;
    char pool[32];
    int pm;
    time_t start_epoch;
    int idle;
    int active;
    int active_max;
    uint64_t requests;
    uint32_t max_children_reached;
    int listen_queue;
    int listen_queue_max;
    uint32_t listen_queue_length;
    uint32_t slot_count;
    uint64_t slow_requests;
    ruk_scoreboard* shared; // the one that a status-only pool reports
    ruk_scoreboard_slot slots[];
};
enum { RUK_SCOREBOARD_SET = 0, RUK_SCOREBOARD_ADD = 1 };

extern size_t ruk_shm_reserved; // the bytes mapped
void* ruk_shm_alloc(size_t size);
int ruk_shm_free(void* address, size_t size);
int ruk_scoreboard_init_main();
/// Where a scoreboard is asked for, null means the process's own. Locking returns null when there is none or it could not be had: neither the master
/// nor who only tries waits for long, since the holder may be a worker that is stopped, or dead and not buried yet.
ruk_scoreboard* ruk_scoreboard_current();
ruk_scoreboard* ruk_scoreboard_lock(ruk_scoreboard* scoreboard, bool try_only);
void ruk_scoreboard_unlock(ruk_scoreboard* scoreboard);
ruk_scoreboard_slot* ruk_scoreboard_slot_lock(ruk_scoreboard* scoreboard, int index, bool try_only); // -1: the process's own slot
void ruk_scoreboard_slot_unlock(ruk_scoreboard_slot* slot);
ruk_scoreboard* ruk_scoreboard_lock_for_update(ruk_scoreboard* scoreboard);
/// RUK_SCOREBOARD_SET leaves alone what is negative (slow requests: 0), RUK_SCOREBOARD_ADD adds.
void ruk_scoreboard_apply_and_unlock(int idle, int active, int listen_queue, int listen_queue_length, int requests, int max_children_reached,
    int slow_requests, int action, ruk_scoreboard* scoreboard);
void ruk_scoreboard_change(int idle, int active, int listen_queue, int listen_queue_length, int requests, int max_children_reached, int slow_requests,
    int action, ruk_scoreboard* scoreboard);
ruk_scoreboard* ruk_scoreboard_copy(ruk_scoreboard* scoreboard, bool with_slots);
void ruk_scoreboard_copy_free(ruk_scoreboard* copy);
ruk_scoreboard_slot* ruk_scoreboard_slot_of_child(ruk_child* child);
int ruk_scoreboard_proc_alloc(ruk_child* child);
void ruk_scoreboard_slot_free(ruk_child* child);
void ruk_scoreboard_free_locks(const ruk_pool* pool); // those whose holder is gone, or has never been
void ruk_scoreboard_slot_attach(ruk_child* child, pid_t pid);
void ruk_scoreboard_free(ruk_pool* pool);
double ruk_scoreboard_clock_ticks();

void ruk_request_accepting();
void ruk_request_reading_headers();
void ruk_request_info();
void ruk_request_executing();
void ruk_request_end();
void ruk_request_finished();
void ruk_request_over();
void ruk_request_refused_settings();
const char* ruk_request_stage_name(ruk_request_stage stage);
void ruk_request_check_timed_out(ruk_child* child, const timeval* now, int terminate_timeout, int slowlog_timeout, int track_finished);
/// Lets the worker finish its request. A signal would cut short what the script waits for: only a worker without a request gets one, and it cannot
/// begin any before it has come, since its slot is locked.
int ruk_request_ask_to_quit(ruk_child* child); // as kill()
bool ruk_request_slot_idle(ruk_child* child);
int ruk_request_slot_last_change(ruk_child* child, timeval* time);
