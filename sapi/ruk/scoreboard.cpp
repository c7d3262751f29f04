/* The scoreboards in shared memory: allocation, locks, counters, workers' slots, and the stages that requests go through.

   The header and each slot have a lock of their own. Who needs both takes the header's first. Nothing is allocated under a lock. A worker can be
   killed at any moment: locks name their holder, and its burial frees them.

   Workers run foreign code, and the master is often root: what it finds here it may show and count, but no length, place or address comes from here.
 */
#include <errno.h>
#include <sched.h>
#include <signal.h>
#include <stdlib.h>
#include <string.h>
#include <sys/mman.h>
#include <sys/times.h>
#include <time.h>
#include <unistd.h>

#include <initializer_list>

#include "Vorn/base/alloc.h"
#include "main/sapi.h"
#include "sapi/ruk/ruk.h"

size_t ruk_shm_reserved;

namespace {

double clock_ticks;
ruk_scoreboard* own_scoreboard;
int own_slot = -1;
pid_t own_pid;

int slot_count(const ruk_pool* pool) { return pool->config->pm_max_children; }
size_t size_of(const ruk_pool* pool) { return sizeof(ruk_scoreboard) + size_t(slot_count(pool)) * sizeof(ruk_scoreboard_slot); }

/// How often to pause for 100 microseconds while somebody else holds a lock.
enum patience { AT_ONCE = 0, SHORTLY = 100, UNTIL_FREE = -1 };

/// What suits whoever has to change something: the master's other work goes on.
patience patience_of_writer() { return ruk_globals.is_child ? UNTIL_FREE : SHORTLY; }

/// False when somebody else has held the lock for too long.
bool acquire(ruk_lock& lock, patience most_pauses)
{
    for (int pauses = 0; !__sync_bool_compare_and_swap(&lock.word, uint64_t(0), uint64_t(own_pid)); pauses++) {
        if (pauses == most_pauses) return false;
        if (most_pauses == UNTIL_FREE)
            sched_yield();
        else
            usleep(100);
    }
    return true;
}

/// The master's own view: what stands in a slot comes from workers.
bool is_taken(const ruk_pool* pool, int slot)
{
    for (const ruk_child* child = pool->children; child; child = child->next)
        if (child->slot == slot) return true;
    return false;
}

bool is_worker_of(const ruk_pool* pool, uint64_t pid)
{
    for (const ruk_child* child = pool->children; child; child = child->next)
        if (uint64_t(child->pid) == pid) return true;
    return false;
}

void release(ruk_lock& lock) { __atomic_store_n(&lock.word, 0, __ATOMIC_RELEASE); }

template <size_t Size> void copy_text(char (&place)[Size], const char* text)
{
    const size_t length = text ? strnlen(text, Size - 1) : 0;
    memcpy(place, text ? text : "", length);
    place[length] = 0;
}

timeval operator-(const timeval& a, const timeval& b)
{
    timeval difference;
    timersub(&a, &b, &difference);
    return difference;
}

ruk_ticks read_ticks()
{
    tms times_now;
    times(&times_now);
    return { times_now.tms_utime, times_now.tms_stime, times_now.tms_cutime, times_now.tms_cstime };
}

void unlock_own_slot(ruk_scoreboard_slot* slot)
{
    if (slot->asked_to_quit) ruk_qel_soft_quit();
    release(slot->lock);
}

/// Changes the process's own slot. `counted` holds the header meanwhile, so that the master sees stage and counters change together.
template <typename Change> void enter_stage(ruk_request_stage stage, Change&& change, bool counted = false, int requests = 0)
{
    timeval now;
    ruk_clock_get(&now);
    if (counted) ruk_scoreboard_lock_for_update(nullptr);
    ruk_scoreboard_slot* slot = ruk_scoreboard_slot_lock(nullptr, -1, false);
    if (!slot) {
        ruk_error_log(RUK_WARNING, "failed to acquire proc scoreboard");
        if (counted && own_scoreboard) ruk_scoreboard_unlock(nullptr);
        return;
    }
    // A worker that has just started was neither idle nor busy.
    const int idle = (stage == RUK_STAGE_IDLE) - (slot->stage == RUK_STAGE_IDLE), active = (stage > RUK_STAGE_IDLE) - (slot->stage > RUK_STAGE_IDLE);
    slot->stage = stage;
    slot->changed = now;
    change(*slot, now);
    unlock_own_slot(slot);
    if (counted) ruk_scoreboard_apply_and_unlock(idle, active, 0, 0, requests, 0, 0, RUK_SCOREBOARD_ADD, nullptr);
}

void nothing_more(ruk_scoreboard_slot&, const timeval&) { }

} // namespace

// --- Shared memory

void* ruk_shm_alloc(size_t size)
{
    void* address = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_ANONYMOUS | MAP_SHARED, -1, 0);
    if (address == MAP_FAILED) {
        ruk_error_log(RUK_ERROR | RUK_SYSTEM_ERROR, "unable to allocate %zu bytes in shared memory: %s", size, strerror(errno));
        return nullptr;
    }
    ruk_shm_reserved += size;
    return address;
}

int ruk_shm_free(void* address, size_t size)
{
    if (!address) {
        ruk_error_log(RUK_ERROR, "mem is NULL");
        return 0;
    }
    if (munmap(address, size) != 0) {
        ruk_error_log(RUK_ERROR | RUK_SYSTEM_ERROR, "Unable to free shm");
        return 0;
    }
    ruk_shm_reserved -= size < ruk_shm_reserved ? size : ruk_shm_reserved;
    return 1;
}

// --- Scoreboards

int ruk_scoreboard_init_main()
{
    own_pid = getpid();
    clock_ticks = double(sysconf(_SC_CLK_TCK));
    ruk_error_log(RUK_DEBUG, "got clock tick '%.0f'", clock_ticks);
    for (ruk_pool* pool = ruk_pools; pool; pool = pool->next) {
        const ruk_pool_conf* config = pool->config;
        if (config->pm_max_children < 1) {
            ruk_error_log(RUK_ERROR, "[pool %s] Unable to create scoreboard SHM because max_client is not set", config->name);
            return -1;
        }
        if (pool->scoreboard) {
            ruk_error_log(RUK_ERROR, "[pool %s] Unable to create scoreboard SHM because it already exists", config->name);
            return -1;
        }
        auto* scoreboard = static_cast<ruk_scoreboard*>(ruk_shm_alloc(size_of(pool)));
        if (!scoreboard) return -1;
        scoreboard->pm = config->pm;
        scoreboard->slot_count = uint32_t(config->pm_max_children);
        scoreboard->start_epoch = time(nullptr);
        copy_text(scoreboard->pool, config->name);
        pool->scoreboard = scoreboard;
    }
    for (ruk_pool* pool = ruk_pools; pool; pool = pool->next) // the pool that is reported may stand behind the one that reports it
        if (pool->shared) pool->scoreboard->shared = pool->shared->scoreboard;
    return 0;
}

ruk_scoreboard* ruk_scoreboard_current() { return own_scoreboard; }
double ruk_scoreboard_clock_ticks() { return clock_ticks; }

ruk_scoreboard* ruk_scoreboard_lock(ruk_scoreboard* scoreboard, bool try_only)
{
    if (!scoreboard) scoreboard = own_scoreboard;
    return scoreboard && acquire(scoreboard->lock, try_only ? SHORTLY : patience_of_writer()) ? scoreboard : nullptr;
}

void ruk_scoreboard_unlock(ruk_scoreboard* scoreboard) { release((scoreboard ? scoreboard : own_scoreboard)->lock); }

ruk_scoreboard_slot* ruk_scoreboard_slot_lock(ruk_scoreboard* scoreboard, int index, bool try_only)
{
    if (!scoreboard) scoreboard = own_scoreboard;
    if (index < 0) index = own_slot;
    if (!scoreboard || index < 0 || uint32_t(index) >= scoreboard->slot_count) return nullptr;
    ruk_scoreboard_slot* slot = &scoreboard->slots[index];
    return acquire(slot->lock, try_only ? AT_ONCE : patience_of_writer()) ? slot : nullptr;
}

void ruk_scoreboard_slot_unlock(ruk_scoreboard_slot* slot) { release(slot->lock); }

ruk_scoreboard* ruk_scoreboard_lock_for_update(ruk_scoreboard* scoreboard)
{
    if (!scoreboard) scoreboard = own_scoreboard;
    if (!scoreboard) {
        ruk_error_log(RUK_WARNING, "Unable to update scoreboard: the SHM has not been found");
        return nullptr;
    }
    ruk_scoreboard* locked = ruk_scoreboard_lock(scoreboard, false);
    if (!locked) ruk_error_log(RUK_DEBUG, "[pool %.*s] the scoreboard is in use", int(sizeof scoreboard->pool), scoreboard->pool);
    return locked;
}

void ruk_scoreboard_apply_and_unlock(int idle, int active, int listen_queue, int listen_queue_length, int requests, int max_children_reached,
    int slow_requests, int action, ruk_scoreboard* scoreboard)
{
    if (!scoreboard) scoreboard = own_scoreboard;
    if (!scoreboard) {
        ruk_error_log(RUK_WARNING, "Unable to update scoreboard: the SHM has not been found");
        return;
    }
    ruk_scoreboard& board = *scoreboard;
    if (action == RUK_SCOREBOARD_SET) {
        if (idle >= 0) board.idle = idle;
        if (active >= 0) board.active = active;
        if (listen_queue >= 0) board.listen_queue = listen_queue;
        if (listen_queue_length >= 0) board.listen_queue_length = uint32_t(listen_queue_length);
        if (requests >= 0) board.requests = uint64_t(requests);
        if (max_children_reached >= 0) board.max_children_reached = uint32_t(max_children_reached);
        if (slow_requests > 0) board.slow_requests = uint64_t(slow_requests);
        if (board.listen_queue > board.listen_queue_max) board.listen_queue_max = board.listen_queue;
    } else {
        board.idle = board.idle + idle > 0 ? board.idle + idle : 0;
        board.active = board.active + active > 0 ? board.active + active : 0;
        board.requests += uint64_t(int64_t(requests));
        __atomic_fetch_add(&board.max_children_reached, uint32_t(max_children_reached), __ATOMIC_RELAXED);
        __atomic_fetch_add(&board.slow_requests, uint64_t(int64_t(slow_requests)), __ATOMIC_RELAXED);
    }
    if (board.active > board.active_max) board.active_max = board.active;
    release(board.lock);
}

void ruk_scoreboard_change(int idle, int active, int listen_queue, int listen_queue_length, int requests, int max_children_reached, int slow_requests,
    int action, ruk_scoreboard* scoreboard)
{
    if ((scoreboard = ruk_scoreboard_lock_for_update(scoreboard)))
        ruk_scoreboard_apply_and_unlock(
            idle, active, listen_queue, listen_queue_length, requests, max_children_reached, slow_requests, action, scoreboard);
}

ruk_scoreboard* ruk_scoreboard_copy(ruk_scoreboard* scoreboard, bool with_slots)
{
    if (!scoreboard) scoreboard = own_scoreboard;
    if (!scoreboard) return nullptr;
    const uint32_t count = with_slots ? scoreboard->slot_count : 0;
    auto* copy = static_cast<ruk_scoreboard*>(aligned_alloc(alignof(ruk_scoreboard), sizeof(ruk_scoreboard) + count * sizeof(ruk_scoreboard_slot)));
    if (!copy) {
        ruk_error_log(RUK_ERROR, "scoreboard: failed to allocate memory for copy");
        return nullptr;
    }
    if (!ruk_scoreboard_lock(scoreboard, true)) {
        free(copy);
        ruk_error_log(RUK_ERROR, "scoreboard: failed to lock (already locked)");
        return nullptr;
    }
    memcpy(static_cast<void*>(copy), scoreboard, sizeof(ruk_scoreboard));
    // Everybody waits meanwhile: a worker that has been stopped as it wrote is left out, and the next such ones at once.
    patience left = SHORTLY;
    for (uint32_t i = 0; i < count; i++) {
        ruk_scoreboard_slot& slot = scoreboard->slots[i];
        if (acquire(slot.lock, left)) {
            copy->slots[i] = slot;
            release(slot.lock);
        } else {
            copy->slots[i].used = 0;
            left = AT_ONCE;
        }
    }
    ruk_scoreboard_unlock(scoreboard);
    return copy;
}

void ruk_scoreboard_copy_free(ruk_scoreboard* copy) { free(copy); }

void ruk_scoreboard_free(ruk_pool* pool)
{
    if (!pool->scoreboard) {
        ruk_error_log(RUK_ERROR, "**scoreboard is NULL");
        return;
    }
    ruk_shm_free(pool->scoreboard, size_of(pool));
    pool->scoreboard = nullptr;
}

// --- Slots

ruk_scoreboard_slot* ruk_scoreboard_slot_of_child(ruk_child* child)
{
    ruk_scoreboard* scoreboard = child->pool->scoreboard;
    return scoreboard && child->slot >= 0 && child->slot < child->pool->config->pm_max_children ? &scoreboard->slots[child->slot] : nullptr;
}

int ruk_scoreboard_proc_alloc(ruk_child* child)
{
    ruk_scoreboard* scoreboard = child->pool->scoreboard;
    if (!scoreboard) return -1;
    const int count = slot_count(child->pool);
    int index = child->pool->free_slot;
    if (is_taken(child->pool, index)) {
        ruk_error_log(RUK_DEBUG, "[pool %s] the proc->free_slot was not free. Let's search", child->pool->config->name);
        for (index = 0; index < count && is_taken(child->pool, index);) index++;
        if (index == count) {
            ruk_error_log(RUK_ERROR, "[pool %s] no free scoreboard slot", child->pool->config->name);
            return -1;
        }
    }
    scoreboard->slots[index] = {};
    scoreboard->slots[index].used = 1;
    child->slot = index;
    child->pool->free_slot = index + 1 < count ? index + 1 : 0;
    return 0;
}

void ruk_scoreboard_free_locks(const ruk_pool* pool)
{
    const auto free_lock = [pool](ruk_lock& lock) {
        const uint64_t holder = lock.word;
        bool is_held = !holder;
        for (const ruk_pool* reader = ruk_pools; reader && !is_held; reader = reader->next)
            is_held = (reader == pool || reader->shared == pool) && is_worker_of(reader, holder);
        if (!is_held) __sync_bool_compare_and_swap(&lock.word, holder, uint64_t(0));
    };
    free_lock(pool->scoreboard->lock);
    for (ruk_child* child = pool->children; child; child = child->next)
        if (ruk_scoreboard_slot* slot = ruk_scoreboard_slot_of_child(child)) free_lock(slot->lock);
}

void ruk_scoreboard_slot_free(ruk_child* child)
{
    ruk_scoreboard_slot* slot = ruk_scoreboard_slot_of_child(child);
    if (!slot) return;
    const int stage = slot->stage;
    *slot = {};
    child->pool->free_slot = child->slot;
    // It may have been reading what the others do, or the pool that its own reports.
    if (!child->pid) return;
    ruk_scoreboard_free_locks(child->pool);
    if (child->pool->shared) ruk_scoreboard_free_locks(child->pool->shared);
    if (stage)
        ruk_scoreboard_change(-(stage == RUK_STAGE_IDLE), -(stage > RUK_STAGE_IDLE), 0, 0, 0, 0, 0, RUK_SCOREBOARD_ADD, child->pool->scoreboard);
}

void ruk_scoreboard_slot_attach(ruk_child* child, pid_t pid)
{
    own_scoreboard = child->pool->scoreboard;
    own_slot = child->slot;
    own_pid = pid;
    if (ruk_scoreboard_slot* slot = ruk_scoreboard_slot_of_child(child)) {
        slot->pid = pid;
        slot->start_epoch = time(nullptr);
    }
}

// --- The stages of a request, told by the worker

const char* ruk_request_stage_name(ruk_request_stage stage)
{
    static constexpr const char* names[] = { "Idle", "Reading headers", "Getting request information", "Running", "Ending", "Finishing" };
    return names[stage >= RUK_STAGE_IDLE && stage <= RUK_STAGE_FINISHED ? stage - 1 : 0];
}

void ruk_request_accepting() { enter_stage(RUK_STAGE_IDLE, nothing_more, true); }

void ruk_request_reading_headers()
{
    const time_t epoch = time(nullptr);
    const ruk_ticks ticks = read_ticks();
    const auto begin = [&](ruk_scoreboard_slot& slot, const timeval& now) {
        slot.accepted = now;
        slot.accepted_epoch = epoch;
        slot.cpu_accepted = ticks;
        slot.requests++;
        slot.over = 0;
        slot.request_uri[0] = slot.request_method[0] = slot.script_filename[0] = slot.query_string[0] = slot.auth_user[0] = 0;
        slot.content_length = 0;
    };
    enter_stage(RUK_STAGE_READING_HEADERS, begin, true, 1);
}

void ruk_request_info()
{
    enter_stage(RUK_STAGE_INFO, [](ruk_scoreboard_slot& slot, const timeval&) {
        const sapi_request_record& request = sapi_globals.request;
        copy_text(slot.request_uri, request.request_uri);
        copy_text(slot.request_method, request.request_method);
        copy_text(slot.query_string, request.query_string);
        copy_text(slot.auth_user, request.auth_user);
        copy_text(slot.script_filename, request.path_translated);
        slot.content_length = size_t(request.content_length);
    });
}

void ruk_request_executing() { enter_stage(RUK_STAGE_RUNNING, nothing_more); }

void ruk_request_end()
{
    const ruk_ticks ticks = read_ticks();
    const size_t memory = vorn_memory_peak_usage(true);
    enter_stage(RUK_STAGE_FINISHED, [&](ruk_scoreboard_slot& slot, const timeval& now) {
        const ruk_ticks& before = slot.cpu_accepted;
        slot.duration = slot.cpu_duration = now - slot.accepted;
        slot.last_request_cpu = { ticks.user - before.user, ticks.system - before.system, ticks.children_user - before.children_user,
            ticks.children_system - before.children_system };
        slot.memory = memory;
        if (!slot.content_length) slot.content_length = size_t(sapi_globals.read_post_bytes); // the client has not told it
    });
}

void ruk_request_finished()
{
    const bool is_idle = own_scoreboard && own_slot >= 0 && own_scoreboard->slots[own_slot].stage == RUK_STAGE_IDLE;
    if (!is_idle) enter_stage(RUK_STAGE_FINISHED, nothing_more); // else the connection has brought no request
}

void ruk_request_refused_settings()
{
    if (own_scoreboard && own_slot >= 0) own_scoreboard->slots[own_slot].refused_settings = 1;
}

void ruk_request_over()
{
    ruk_scoreboard_slot* slot = ruk_scoreboard_slot_lock(nullptr, -1, false);
    if (!slot) return;
    slot->over = 1;
    unlock_own_slot(slot);
}

// --- What the master makes of them

int ruk_request_ask_to_quit(ruk_child* child)
{
    ruk_scoreboard_slot* slot = ruk_scoreboard_slot_of_child(child);
    const bool locked = slot && acquire(slot->lock, SHORTLY);
    if (locked) slot->asked_to_quit = 1;
    const bool is_busy = locked && slot->stage > RUK_STAGE_IDLE && !slot->over;
    const int result = is_busy ? 0 : kill(child->pid, SIGQUIT);
    if (locked) release(slot->lock);
    return result;
}

void ruk_request_check_timed_out(ruk_child* child, const timeval* now, int terminate_timeout, int slowlog_timeout, int track_finished)
{
    ruk_scoreboard_slot* shared = ruk_scoreboard_slot_of_child(child);
    if (!shared || !acquire(shared->lock, AT_ONCE)) {
        ruk_error_log(RUK_WARNING, "failed to acquire scoreboard");
        return;
    }
    ruk_scoreboard_slot slot = *shared;
    release(shared->lock);
    const auto end_text = [](auto&... texts) { ((texts[sizeof texts - 1] = 0), ...); };
    end_text(slot.script_filename, slot.request_method, slot.request_uri, slot.query_string);

    if (timerisset(&child->slow_logged) && timercmp(&child->slow_logged, &slot.accepted, !=)) child->slow_logged = {};
    if (slot.stage < RUK_STAGE_READING_HEADERS || slot.over || (slot.stage > RUK_STAGE_RUNNING && !track_finished)) return;

    const timeval elapsed = *now - slot.accepted;
    const bool slow = slowlog_timeout && !timerisset(&child->slow_logged) && slot.stage == RUK_STAGE_RUNNING && elapsed.tv_sec >= slowlog_timeout;
    if (!slow && !(terminate_timeout && elapsed.tv_sec >= terminate_timeout)) return;
    for (char* c = slot.script_filename; *c; c++) // only ASCII goes into the log; the rest is negative
        if (*c < 32) *c = '.';
    for (char* text : { slot.script_filename, slot.request_method, slot.request_uri, slot.query_string }) ruk_msg_make_printable(text, strlen(text));
    if (slow) {
        child->slow_logged = slot.accepted;
        child->tracer = ruk_qel_trace;
        __atomic_fetch_add(&child->pool->scoreboard->slow_requests, 1, __ATOMIC_RELAXED); // another slow worker may be stopped with the lock
        ruk_trace_signal(child->pid);
    } else
        ruk_pctl_signal_child(child->pid, RUK_CHILD_TERMINATE);
    ruk_error_log(RUK_WARNING, "[pool %s] child %d, script '%s' (request: \"%s %s%s%s\") %s (%d.%06d sec), %s", child->pool->config->name,
        int(child->pid), slot.script_filename, slot.request_method, slot.request_uri, *slot.query_string ? "?" : "", slot.query_string,
        slow ? "executing too slow" : "execution timed out", int(elapsed.tv_sec), int(elapsed.tv_usec), slow ? "logging" : "terminating");
}

bool ruk_request_slot_idle(ruk_child* child)
{
    const ruk_scoreboard_slot* slot = ruk_scoreboard_slot_of_child(child);
    return slot && slot->stage == RUK_STAGE_IDLE;
}

int ruk_request_slot_last_change(ruk_child* child, timeval* time)
{
    const ruk_scoreboard_slot* slot = ruk_scoreboard_slot_of_child(child);
    if (!slot || !time) return -1;
    *time = slot->changed;
    return 1;
}
