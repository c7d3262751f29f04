/* The master: its start, how it reloads and ends, and the upkeep of the pools.

   Its state only moves forward, from normal over reloading and finishing to terminating. On the way out the workers get a signal, and stronger ones
   as time passes; what comes next happens when the last of them is gone. A reload executes the program again with the command line it had. */
#include <poll.h>
#include <signal.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

#include <algorithm>
#include <utility>

#include "main/format.h"
#include "sapi/ruk/ruk.h"

ruk_globals_record ruk_globals;

namespace {

constexpr const char* ruk_pctl_state_names[] = { nullptr, "normal", "reloading", "terminating", "finishing" };

int state = RUK_PCTL_NORMAL;
int last_signal; // of those that shall end the workers
ruk_event control_timer, heartbeat_timer, maintenance_timer;
char** saved_argv; // system memory, with a null at the end

void ruk_pctl_argv_release(int kind, void*)
{
    if (kind == RUK_END_REEXEC) return; // needed once more
    for (char** word = saved_argv; word && *word; word++) free(*word);
    free(std::exchange(saved_argv, nullptr));
}

[[noreturn]] void ruk_pctl_exit()
{
    ruk_error_log(RUK_NOTICE, "exiting, bye-bye!");
    ruk_conf_unlink_pid();
    ruk_cleanup_run_all(RUK_END_MASTER);
    exit(0);
}

[[noreturn]] void ruk_pctl_exec()
{
    ruk_error_log(RUK_DEBUG, "Blocking signals before reexec");
    if (ruk_signals_hand_over()) ruk_error_log(RUK_WARNING, "concurrent reloads may be unstable");
    char arguments[2048] = "";
    for (int i = 1; i <= 10 && saved_argv[i]; i++) {
        size_t length = strlen(arguments);
        ap_qel_slprintf(arguments + length, sizeof arguments - length, ", \"%s\"", saved_argv[i]);
    }
    ruk_error_log(RUK_NOTICE, "reloading: execvp(\"%s\", {\"%s\"%s})", saved_argv[0], saved_argv[0], arguments);
    ruk_cleanup_run_all(RUK_END_REEXEC);
    ruk_stdio_restore_original_stderr(true);
    execvp(saved_argv[0], saved_argv);
    ruk_error_log(RUK_ERROR | RUK_SYSTEM_ERROR, "failed to reload: execvp() failed");
    exit(70);
}

/// Once no worker is left, or none that can be ended. Does not return when the master is on its way out.
void ruk_pctl_last_action()
{
    if (state == RUK_PCTL_RELOADING) ruk_pctl_exec();
    if (state != RUK_PCTL_NORMAL) ruk_pctl_exit();
}

void ruk_pctl_timeout_handler(ruk_event*, short, void*)
{
    if (ruk_is_master()) ruk_pctl(0, RUK_PCTL_TIMEOUT);
}

void ruk_pctl_next_action()
{
    // Even a killed worker stays while it waits for a file system, which may be its user's own and never answer.
    if (!ruk_globals.running_children || last_signal == SIGKILL) ruk_pctl_last_action();
    int signal, seconds = 1; // at least, for what workers do at SIGTERM
    if (!last_signal) {
        signal = state == RUK_PCTL_TERMINATING ? SIGTERM : SIGQUIT;
        if (signal == SIGQUIT || ruk_global_conf.process_control_timeout) seconds = ruk_global_conf.process_control_timeout;
    } else
        signal = last_signal == SIGQUIT ? SIGTERM : SIGKILL;
    ruk_pctl_kill_all(signal);
    last_signal = signal;
    ruk_event_fill(&control_timer, -1, 0, ruk_pctl_timeout_handler, nullptr);
    ruk_event_arm(&control_timer, static_cast<unsigned long>(seconds) * 1000);
}

bool may_change_to(int next)
{
    switch (state) {
    case RUK_PCTL_NORMAL: return true;
    case RUK_PCTL_RELOADING: return next == RUK_PCTL_FINISHING || next == RUK_PCTL_TERMINATING;
    case RUK_PCTL_FINISHING: return next == RUK_PCTL_TERMINATING;
    default: return false;
    }
}

// --- The upkeep of pools
/// Asks an idle worker to quit; the second time it has no choice.
void end_idle(ruk_child* child)
{
    if (child->idle_kill) {
        ruk_pctl_signal_child(child->pid, RUK_CHILD_KILL);
        return;
    }
    child->idle_kill = 1;
    ruk_request_ask_to_quit(child);
}

/// Once for each time that the pool runs out of workers. Pools that only report another pool's state keep silent.
void reached_max_children(ruk_pool* pool, const char* setting)
{
    if (pool->warned_max_children || pool->shared) return;
    __atomic_fetch_add(&pool->scoreboard->max_children_reached, 1, __ATOMIC_RELAXED);
    ruk_error_log(
        RUK_WARNING, "[pool %s] server reached %s setting (%d), consider raising it", pool->config->name, setting, pool->config->pm_max_children);
    pool->warned_max_children = 1;
}

struct census {
    int idle, active;
    ruk_child* longest_idle; // the idle worker that was started first
};

/// Workers cannot write into the log.
void log_refused_settings(const ruk_pool* pool)
{
    for (ruk_child* child = pool->children; child; child = child->next)
        if (ruk_scoreboard_slot* slot = ruk_scoreboard_slot_of_child(child);
            slot && __atomic_exchange_n(&slot->refused_settings, 0, __ATOMIC_RELAXED))
            ruk_error_log(RUK_WARNING, "[pool %s] child %d has ignored the settings of a request that came from a script, not from the web server",
                pool->config->name, int(child->pid));
}

/// Counts the pool's workers, and tells the scoreboard.
census count_workers(ruk_pool* pool)
{
    unsigned queue = 0;
    if (pool->listen_domain == RUK_INET && ruk_socket_get_listening_queue(pool->listening_socket, &queue, nullptr)) queue = 0;
    census result = {};
    int starting = 0; // busy, but not with visitors
    const bool locked = ruk_scoreboard_lock_for_update(pool->scoreboard);
    for (ruk_child* child = pool->children; child; child = child->next) {
        if (!ruk_request_slot_idle(child)) {
            const ruk_scoreboard_slot* slot = ruk_scoreboard_slot_of_child(child);
            result.active++;
            starting += slot && !slot->stage;
            continue;
        }
        result.idle++;
        if (!result.longest_idle || timercmp(&child->started, &result.longest_idle->started, <)) result.longest_idle = child;
    }
    if (locked)
        ruk_scoreboard_apply_and_unlock(
            result.idle, result.active - starting, static_cast<int>(queue), -1, -1, -1, 0, RUK_SCOREBOARD_SET, pool->scoreboard);
    return result;
}

bool is_readable(int descriptor)
{
    pollfd input = { descriptor, POLLIN, 0 };
    return poll(&input, 1, 0) > 0;
}

void look_again(ruk_event*, short, void* pool);

/// Whether the worker takes a connection without being told.
bool is_free(ruk_child* child, bool may_be_starting)
{
    const ruk_scoreboard_slot* slot = ruk_scoreboard_slot_of_child(child);
    return slot && !child->idle_kill && (slot->stage == RUK_STAGE_IDLE || (may_be_starting && !slot->stage));
}

/// Starts a worker for a connection that waits in an ondemand pool, unless there is one for it. Several that arrive together wake the master once, so
/// it looks again until nobody waits.
void serve_waiting(ruk_pool* pool, bool has_just_come)
{
    const bool is_full = pool->running_children >= pool->config->pm_max_children;
    bool is_taken = false, somebody_leaves = false;
    for (ruk_child* child = pool->children; child; child = child->next) {
        is_taken = is_taken || is_free(child, !has_just_come);
        somebody_leaves = somebody_leaves || child->idle_kill;
    }
    if (!is_readable(pool->listening_socket)) return; // somebody has taken it, and may have looked busy with it
    if (is_full && !somebody_leaves && !has_just_come) {
        if (!is_taken) reached_max_children(pool, "max_children");
        return;
    }
    if (!is_full && !is_taken) {
        pool->warned_max_children = 0;
        if (!ruk_children_make(pool, true, 1, true)) return;
        ruk_error_log(RUK_DEBUG, "[pool %s] got accept without idle child available .... I forked", pool->config->name);
    }
    ruk_event_fill(&pool->ondemand_timer, -1, 0, look_again, pool);
    ruk_event_arm(&pool->ondemand_timer, 10);
}

void look_again(ruk_event*, short, void* argument)
{
    auto pool = static_cast<ruk_pool*>(argument);
    if (ruk_is_master() && ruk_pctl_is_normal() && !pool->failed_start) serve_waiting(pool, false);
}

void maintain_ondemand(ruk_pool* pool, const census& workers)
{
    ruk_error_log(RUK_DEBUG, "[pool %s] currently %d active children, %d spare children", pool->config->name, workers.active, workers.idle);
    timeval now, last;
    if (!workers.longest_idle || ruk_request_slot_last_change(workers.longest_idle, &last) < 0) return;
    ruk_clock_get(&now);
    if (now.tv_sec - last.tv_sec > pool->config->pm_process_idle_timeout) end_idle(workers.longest_idle);
}

/// Whether the process is still the master.
bool maintain_static(ruk_pool* pool, bool is_trial)
{
    // All are there, unless some could not be started or set up.
    return ruk_children_make(pool, true, is_trial ? 1 : pool->config->pm_max_children, false) != 0;
}

/// Whether the process is still the master.
bool maintain_dynamic(ruk_pool* pool, const census& workers, bool is_trial)
{
    const ruk_pool_conf* conf = pool->config;
    ruk_error_log(RUK_DEBUG, "[pool %s] currently %d active children, %d spare children, %d running children. Spawning rate %d", conf->name,
        workers.active, workers.idle, pool->running_children, pool->idle_spawn_rate);
    int rate = std::exchange(pool->idle_spawn_rate, 1);
    if (is_trial) rate = 1;
    if (workers.idle > conf->pm_max_spare_servers && workers.longest_idle) {
        end_idle(workers.longest_idle);
        return true;
    }
    if (workers.idle >= conf->pm_min_spare_servers) return true;
    int count = std::min({ rate, conf->pm_min_spare_servers - workers.idle, conf->pm_max_children - pool->running_children });
    if (count <= 0) {
        reached_max_children(pool, "pm.max_children");
        return true;
    }
    if (rate >= 8)
        ruk_error_log(RUK_WARNING,
            "[pool %s] seems busy (you may need to increase pm.start_servers, or pm.min/max_spare_servers), spawning %d children, there are %d idle, "
            "and "
            "%d total children",
            conf->name, count, workers.idle, pool->running_children);
    pool->warned_max_children = 0;
    if (!ruk_children_make(pool, true, count, true)) return false;
    ruk_error_log(RUK_DEBUG, "[pool %s] %d child(ren) have been created dynamically", conf->name, count);
    pool->idle_spawn_rate = rate < 32 ? 2 * rate : rate;
    return true;
}

} // namespace

bool ruk_is_master() { return getpid() == ruk_globals.master_pid; }

int ruk_init(
    int argc, char** argv, char* config_path, char* prefix, char* pid_path, int test_level, int run_as_root, int force_daemon, int force_stderr)
{
    ruk_globals.argc = argc;
    ruk_globals.argv = argv;
    ruk_globals.config_path = config_path && *config_path ? strdup(config_path) : nullptr;
    ruk_globals.prefix = prefix;
    ruk_globals.pid_path = pid_path;
    ruk_globals.run_as_root = run_as_root;
    ruk_globals.force_stderr = force_stderr;
    ruk_globals.is_reload = ruk_sockets_are_inherited();
    bool started = !ruk_qel_main_setup() && !ruk_stdio_init_main() && !ruk_conf_init_main(test_level, force_daemon) && !ruk_unix_init_main()
        && !ruk_scoreboard_init_main() && !ruk_pctl_setup_main() && !ruk_env_prepare() && !ruk_signals_init_main() && !ruk_children_setup_main()
        && !ruk_sockets_init_main() && !ruk_pools_setup_main() && !ruk_event_init_main();
    if (!started || ruk_conf_write_pid()) {
        if (!ruk_globals.test_successful) ruk_error_log(RUK_ERROR, "RUK initialization failed");
        ruk_cleanup_run_all(RUK_END_MASTER);
        if (ruk_globals.test_successful) exit(0);
        return -1;
    }
    ruk_stdio_finish_start();
    ruk_error_log(RUK_NOTICE, "ruk is running, pid %d", static_cast<int>(ruk_globals.master_pid));
    return 0;
}

int ruk_master_run(int* max_requests)
{
    int result = 1;
    for (ruk_pool* pool = ruk_pools; pool && result == 1; pool = pool->next) {
        result = ruk_children_create_initial(pool);
        if (result == 2 && ruk_globals.is_reload) result = 1; // maintenance tries again
        if (result == 2) ruk_pctl(RUK_PCTL_TERMINATING, RUK_PCTL_SET);
    }
    if (result) ruk_event_loop(result == 2);
    // Only new workers come here.
    ruk_cleanup_run_all(RUK_END_CHILD);
    *max_requests = ruk_globals.max_requests;
    return ruk_globals.listening_socket;
}

// --- Reloading and ending
void ruk_pctl(int next, int action)
{
    if (action == RUK_PCTL_TIMEOUT) return ruk_pctl_next_action();
    if (action == RUK_PCTL_LAST_EXITED) return ruk_pctl_last_action();
    if (next == state) return;
    if (!may_change_to(next)) {
        ruk_error_log(
            RUK_DEBUG, "not switching to '%s' state, because already in '%s' state", ruk_pctl_state_names[next], ruk_pctl_state_names[state]);
        return;
    }
    state = next;
    last_signal = 0;
    ruk_error_log(RUK_DEBUG, "switching to '%s' state", ruk_pctl_state_names[state]);
    if (state != RUK_PCTL_RELOADING) ruk_sockets_refuse();
    ruk_pctl_next_action();
}

bool ruk_pctl_is_normal() { return state == RUK_PCTL_NORMAL; }

void ruk_pctl_after_child_exit()
{
    if (state != RUK_PCTL_NORMAL && !ruk_globals.running_children) ruk_pctl_last_action();
}

void ruk_pctl_kill_all(int signal)
{
    int alive = 0;
    for (ruk_pool* pool = ruk_pools; pool; pool = pool->next) {
        for (ruk_child* child = pool->children; child; child = child->next) {
            int result = signal == SIGQUIT ? ruk_request_ask_to_quit(child) : kill(child->pid, signal);
            ruk_error_log(RUK_DEBUG, "[pool %s] sending signal %d %s to child %d", pool->config->name, signal, ruk_signal_names[signal], child->pid);
            if (!result) alive++;
        }
    }
    if (alive) ruk_error_log(RUK_DEBUG, "%d child(ren) still alive", alive);
}

int ruk_pctl_signal_child(pid_t pid, int action)
{
    constexpr int signals[] = { SIGTERM, SIGSTOP, SIGCONT, SIGQUIT, SIGKILL };
    return kill(pid, action >= 0 && action <= RUK_CHILD_KILL ? signals[action] : 0);
}

int ruk_pctl_setup_main()
{
    saved_argv = static_cast<char**>(calloc(ruk_globals.argc + 1, sizeof(char*)));
    if (!saved_argv) return -1;
    for (int i = 0; i < ruk_globals.argc; i++)
        if (!(saved_argv[i] = strdup(ruk_globals.argv[i]))) return -1;
    return ruk_cleanup_register(RUK_END_ALL, ruk_pctl_argv_release, nullptr);
}

// --- Callbacks of the event loop
void ruk_pctl_heartbeat(ruk_event*, short kind, void*)
{
    if (!ruk_is_master()) return;
    if (kind != RUK_EVENT_TIMEOUT) {
        ruk_globals.heartbeat = std::max(ruk_globals.heartbeat, 130);
        ruk_error_log(RUK_DEBUG, "heartbeat have been set up with a timeout of %dms", ruk_globals.heartbeat);
        ruk_event_fill(&heartbeat_timer, -1, RUK_EVENT_PERSISTENT, ruk_pctl_heartbeat, nullptr);
        ruk_event_arm(&heartbeat_timer, ruk_globals.heartbeat);
        return;
    }
    timeval now;
    ruk_clock_get(&now);
    for (ruk_pool* pool = ruk_pools; pool; pool = pool->next) {
        const ruk_pool_conf* conf = pool->config;
        if (!conf->request_terminate_timeout && !conf->request_slowlog_timeout) continue;
        for (ruk_child* child = pool->children; child; child = child->next)
            ruk_request_check_timed_out(
                child, &now, conf->request_terminate_timeout, conf->request_slowlog_timeout, conf->request_terminate_timeout_track_finished);
    }
}

void ruk_pctl_perform_idle_server_maintenance(ruk_event*, short kind, void*)
{
    if (!ruk_is_master()) return;
    if (kind != RUK_EVENT_TIMEOUT) {
        ruk_event_fill(&maintenance_timer, -1, RUK_EVENT_PERSISTENT, ruk_pctl_perform_idle_server_maintenance, nullptr);
        ruk_event_arm(&maintenance_timer, 1000);
        return;
    }
    if (!ruk_pctl_is_normal()) return;
    for (ruk_pool* pool = ruk_pools; pool; pool = pool->next) {
        if (!pool->config || pool->listening_socket < 0) continue;
        ruk_scoreboard_free_locks(pool);
        log_refused_settings(pool);
        census workers = count_workers(pool);
        const bool is_trial = std::exchange(pool->failed_start, 0); // whether the next one fails, too
        if (pool->config->pm == RUK_PM_STATIC && !maintain_static(pool, is_trial)) return;
        if (pool->config->pm == RUK_PM_ONDEMAND) {
            maintain_ondemand(pool, workers);
            look_again(nullptr, 0, pool);
            if (!ruk_is_master()) return;
        }
        if (pool->config->pm == RUK_PM_DYNAMIC && !maintain_dynamic(pool, workers, is_trial)) return;
    }
}

void ruk_pctl_on_socket_accept(ruk_event*, short, void* argument)
{
    if (!ruk_is_master()) return;
    auto pool = static_cast<ruk_pool*>(argument);
    if (ruk_pctl_is_normal() && !pool->failed_start) serve_waiting(pool, true);
}
