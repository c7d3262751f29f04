/* The master's records of pools and workers: creating workers, burying and replacing them. Beside them two small services for the whole process
   manager: what has to happen at the end of a process, and the clock.

   Creating a worker returns twice. Whoever calls it asks at once whether it is in the new worker, and leaves: nothing of the master runs there. */
#include <errno.h>
#include <fcntl.h>
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/wait.h>
#include <time.h>
#include <unistd.h>

#include <algorithm>
#include <utility>
#include <vector>

#include "sapi/ruk/ruk.h"

ruk_pool* ruk_pools;

namespace {

bool warned_process_max; // once until a worker could be started again
/// The seconds of the last crashes, emergency_restart_threshold of them; null while the feature is off.
time_t* faults;
int next_fault;

/// With the system's name, or the empty text.
const char* signal_name(int signal)
{
    const char* name = signal > 0 && signal < 32 ? ruk_signal_names[signal] : nullptr;
    return name ? name : "";
}

/// What a worker needs before it is born. Null after giving everything back.
ruk_child* ruk_resources_prepare(ruk_pool* pool)
{
    auto child = static_cast<ruk_child*>(calloc(1, sizeof(ruk_child)));
    if (!child) {
        ruk_error_log(RUK_ERROR, "[pool %s] unable to malloc new child", pool->config->name);
        return nullptr;
    }
    child->slot = child->stdout_fd = child->stderr_fd = -1;
    child->pool = pool;
    if (!ruk_stdio_prepare_pipes(child)) {
        if (!ruk_scoreboard_proc_alloc(child)) return child;
        ruk_stdio_discard_pipes(child);
    }
    free(child);
    return nullptr;
}

/// Ends the process when a step fails, without what the master does at its own end.
void ruk_child_init(ruk_pool* pool)
{
    ruk_globals.max_requests = pool->config->pm_max_requests;
    ruk_globals.listening_socket = fcntl(pool->listening_socket, F_DUPFD_CLOEXEC, 0);
    const bool is_set_up = ruk_stdio_setup_child(pool) >= 0 && ruk_log_setup_child(pool) >= 0 && ruk_status_init_child(pool) >= 0
        && ruk_unix_init_child(pool) >= 0 && ruk_signals_init_child() >= 0 && ruk_env_apply(pool) >= 0 && ruk_qel_child_setup(pool) >= 0;
    if (is_set_up) return;
    ruk_error_log(RUK_ERROR, "[pool %s] child failed to initialize", pool->config->name);
    _exit(70);
}

void become_worker(ruk_child* child)
{
    ruk_pool* own = child->pool;
    ruk_globals.is_child = 1;
    for (ruk_pool* pool = ruk_pools; pool; pool = pool->next)
        if (pool != own && pool != own->shared) ruk_scoreboard_free(pool);
    ruk_scoreboard_slot_attach(child, getpid());
    ruk_stdio_child_use_pipes(child);
    free(child);
    ruk_child_init(own);
}

void link_child(ruk_child* child, bool debug)
{
    ruk_pool* pool = child->pool;
    ruk_clock_get(&child->started);
    ruk_stdio_parent_use_pipes(child);
    pool->running_children++;
    ruk_globals.running_children++;
    child->next = pool->children;
    if (child->next) child->next->previous = child;
    pool->children = child;
    ruk_error_log(debug ? RUK_DEBUG : RUK_NOTICE, "[pool %s] child %d started", pool->config->name, child->pid);
}

void unlink_child(ruk_child* child)
{
    ruk_pool* pool = child->pool;
    (child->previous ? child->previous->next : pool->children) = child->next;
    if (child->next) child->next->previous = child->previous;
    pool->running_children--;
    ruk_globals.running_children--;
}

int create_child(ruk_pool* pool, bool debug)
{
    ruk_child* child = ruk_resources_prepare(pool);
    if (!child) return 2;
    ruk_error_log(RUK_DEBUG, "blocking signals before child birth");
    if (ruk_signals_child_block()) ruk_error_log(RUK_WARNING, "child may miss signals");
    pid_t pid = fork();
    if (!pid) {
        become_worker(child);
        return 0;
    }
    int error = errno;
    ruk_error_log(RUK_DEBUG, pid < 0 ? "unblocking signals" : "unblocking signals, child born");
    ruk_signals_unblock();
    if (pid < 0) {
        errno = error;
        ruk_error_log(RUK_ERROR | RUK_SYSTEM_ERROR, "fork() failed");
        ruk_scoreboard_slot_free(child);
        ruk_stdio_discard_pipes(child);
        free(child);
        return 2;
    }
    child->pid = pid;
    link_child(child, debug);
    return 1;
}

ruk_child* find_child(pid_t pid)
{
    for (ruk_pool* pool = ruk_pools; pool; pool = pool->next)
        for (ruk_child* child = pool->children; child; child = child->next)
            if (child->pid == pid) return child;
    return nullptr;
}

/// Whether the workers crash so often that only a fresh master can help.
bool too_many_faults()
{
    timeval now;
    ruk_clock_get(&now);
    int threshold = ruk_global_conf.emergency_restart_threshold;
    faults[next_fault] = now.tv_sec;
    next_fault = (next_fault + 1) % threshold;
    return std::all_of(
        faults, faults + threshold, [&now](time_t fault) { return fault && now.tv_sec - fault <= ruk_global_conf.emergency_restart_interval; });
}

/// How a worker ended.
struct ending {
    char text[64];
    int severity;
    bool as_asked;
};

ending describe(int status, const ruk_child* child)
{
    ending end = {};
    bool asked = child && child->idle_kill;
    if (WIFEXITED(status)) {
        snprintf(end.text, sizeof end.text, "with code %d", WEXITSTATUS(status));
        end.severity = WEXITSTATUS(status) ? RUK_WARNING : RUK_NOTICE;
        end.as_asked = asked;
    } else {
        int signal = WTERMSIG(status);
        snprintf(end.text, sizeof end.text, "on signal %d (%s%s)", signal, signal_name(signal), WCOREDUMP(status) ? " - core dumped" : "");
        end.severity = signal == SIGQUIT ? RUK_NOTICE : RUK_WARNING;
        end.as_asked = asked && signal == SIGQUIT;
    }
    return end;
}

/// Whether the process is still the master.
bool bury(ruk_child* child, int status)
{
    ruk_pool* pool = child->pool;
    ending end = describe(status, child);
    const ruk_scoreboard_slot* slot = ruk_scoreboard_slot_of_child(child);
    const bool was_set_up = !status || (slot && slot->stage), was_wanted = !child->idle_kill;
    unlink_child(child);
    ruk_scoreboard_slot_free(child);
    timeval now, lifetime;
    ruk_clock_get(&now);
    timersub(&now, &child->started, &lifetime);
    int severity = ruk_pctl_is_normal() ? end.severity : static_cast<int>(RUK_DEBUG);
    if (!end.as_asked)
        ruk_error_log(severity, "[pool %s] child %d exited %s after %ld.%06d seconds from start", pool->config->name, child->pid, end.text,
            static_cast<long>(lifetime.tv_sec), static_cast<int>(lifetime.tv_usec));
    else
        ruk_error_log(RUK_DEBUG, "[pool %s] child %d has been killed by the process management after %ld.%06d seconds from start", pool->config->name,
            child->pid, static_cast<long>(lifetime.tv_sec), static_cast<int>(lifetime.tv_usec));
    ruk_child_close(child, true);
    ruk_pctl_after_child_exit();
    if (faults && WIFSIGNALED(status) && (WTERMSIG(status) == SIGSEGV || WTERMSIG(status) == SIGBUS) && too_many_faults()) {
        ruk_error_log(RUK_WARNING, "failed processes threshold (%d in %d sec) is reached, initiating reload",
            ruk_global_conf.emergency_restart_threshold, ruk_global_conf.emergency_restart_interval);
        ruk_pctl(RUK_PCTL_RELOADING, RUK_PCTL_SET);
    }
    if (!was_wanted) return true;
    if (was_set_up) return ruk_children_make(pool, true, 1, false) != 0;
    pool->failed_start = 1; // the next would fail, too: maintenance tries again
    return true;
}

void ruk_children_release(int, void*) { free(std::exchange(faults, nullptr)); }

void free_pool(ruk_pool* pool)
{
    ruk_pool_conf_free(pool->config);
    free(pool->config);
    free(pool->user);
    free(pool->home);
    free(pool->groups);
    free(pool->ondemand_event);
    ruk_string_list_free(pool->limit_extensions);
    ruk_unix_free_socket_permissions(pool);
    free(pool);
}

void ruk_pools_cleanup(int kind, void*)
{
    bool owns_scoreboards = kind != RUK_END_CHILD && ruk_is_master();
    while (ruk_pool* pool = ruk_pools) {
        ruk_pools = pool->next;
        ruk_children_free(std::exchange(pool->children, nullptr));
        if (owns_scoreboards && pool->scoreboard) ruk_scoreboard_free(pool);
        free_pool(pool);
    }
}

} // namespace

int ruk_children_create_initial(ruk_pool* pool)
{
    if (pool->listening_socket < 0) return 1;
    if (pool->config->pm != RUK_PM_ONDEMAND) return ruk_children_make(pool, false, 0, true);
    pool->ondemand_event = static_cast<ruk_event*>(malloc(sizeof(ruk_event)));
    if (!pool->ondemand_event) {
        ruk_error_log(RUK_ERROR, "[pool %s] unable to malloc the ondemand socket event", pool->config->name);
        return 1;
    }
    ruk_event_fill(pool->ondemand_event, pool->listening_socket, RUK_EVENT_READ | RUK_EVENT_EDGE, ruk_pctl_on_socket_accept, pool);
    ruk_event_arm(pool->ondemand_event, 0);
    return 1;
}

int ruk_children_make(ruk_pool* pool, bool in_event_loop, int count, bool debug)
{
    const ruk_pool_conf* conf = pool->config;
    int target = in_event_loop       ? std::min(pool->running_children + count, conf->pm_max_children)
        : conf->pm == RUK_PM_STATIC  ? conf->pm_max_children
        : conf->pm == RUK_PM_DYNAMIC ? conf->pm_start_servers
                                     : 0;
    int most = ruk_global_conf.process_max;
    while (ruk_pctl_is_normal() && pool->running_children < target && (most < 1 || ruk_globals.running_children < most)) {
        warned_process_max = false;
        if (int result = create_child(pool, debug); result != 1) return result;
    }
    if (!warned_process_max && most > 0 && ruk_globals.running_children >= most && pool->running_children < target) {
        warned_process_max = true;
        ruk_error_log(
            RUK_WARNING, "The maximum number of processes has been reached. Please review your configuration and consider raising 'process.max'");
    }
    return 1;
}

void ruk_children_bury()
{
    int status;
    for (pid_t pid; (pid = waitpid(-1, &status, WNOHANG | WUNTRACED)) > 0;) {
        ruk_child* child = find_child(pid);
        if (WIFSTOPPED(status)) {
            ruk_error_log(RUK_NOTICE, "child %d stopped for tracing", pid);
            if (child && child->tracer) child->tracer(child);
        } else if (!child) { // a reload has not waited for it, or it was started by a worker that is gone
            ruk_error_log(RUK_NOTICE, "unknown child (%d) exited %s", pid, describe(status, nullptr).text);
        } else if (!bury(child, status))
            return;
    }
}

int ruk_children_setup_main()
{
    if (ruk_global_conf.emergency_restart_threshold > 0 && ruk_global_conf.emergency_restart_interval) {
        faults = static_cast<time_t*>(calloc(ruk_global_conf.emergency_restart_threshold, sizeof(time_t)));
        if (!faults) return -1;
    }
    return ruk_cleanup_register(RUK_END_ALL, ruk_children_release, nullptr);
}

int ruk_pools_setup_main() { return ruk_cleanup_register(RUK_END_ALL, ruk_pools_cleanup, nullptr); }

ruk_pool* ruk_pool_new()
{
    auto pool = static_cast<ruk_pool*>(calloc(1, sizeof(ruk_pool)));
    if (!pool) return nullptr;
    pool->idle_spawn_rate = 1;
    pool->log_fd = pool->listening_socket = -1;
    return pool;
}

void ruk_child_close(ruk_child* child, bool in_event_loop)
{
    auto end = [in_event_loop](int& descriptor, ruk_event* event) {
        // What is left in the pipe still goes into the log, in a few turns; that closes the pipe, too, when it comes to its end. A program that the
        // worker has left running may write for ever.
        for (int turn = 0; turn < 5 && descriptor != -1 && in_event_loop; turn++) ruk_event_dispatch(event);
        if (descriptor == -1) return;
        if (in_event_loop) ruk_event_disarm(event);
        close(descriptor);
        descriptor = -1;
    };
    end(child->stdout_fd, &child->stdout_event);
    end(child->stderr_fd, &child->stderr_event);
    // An unfinished line belongs to the master: a worker that inherited a copy only drops it.
    if (child->output && !ruk_globals.is_child) ruk_msg_stream_finish(child->output);
    if (child->output) ruk_msg_stream_destroy(child->output);
    free(child->output);
    free(child);
}

void ruk_children_free(ruk_child* list)
{
    while (list) ruk_child_close(std::exchange(list, list->next), false);
}

void ruk_string_list_free(char** list)
{
    for (char** string = list; string && *string; string++) free(*string);
    free(list);
}

// --- What has to happen at the end of a process
namespace {

struct cleanup {
    int kinds;
    void (*handler)(int kind, void* argument);
    void* argument;
};
std::vector<cleanup> cleanups;

} // namespace

int ruk_cleanup_register(int kinds, void (*handler)(int kind, void* argument), void* argument)
{
    cleanups.push_back({ kinds, handler, argument });
    return 0;
}

void ruk_cleanup_run_all(int kind)
{
    while (!cleanups.empty()) {
        const cleanup entry = cleanups.back();
        cleanups.pop_back();
        if (entry.kinds & kind) entry.handler(kind, entry.argument);
    }
}

// --- The clock
int ruk_clock_get(timeval* time)
{
    timespec now;
    if (clock_gettime(CLOCK_MONOTONIC, &now)) {
        ruk_error_log(RUK_ERROR | RUK_SYSTEM_ERROR, "clock_gettime() failed");
        return -1;
    }
    *time = { now.tv_sec, now.tv_nsec / 1000 };
    return 0;
}
