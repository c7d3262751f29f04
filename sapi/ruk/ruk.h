/* What the files of the FastCGI process manager share: the records of pools, workers, events and options, and every operation that one
   file offers to the others.

   The master reads the configuration into ruk_pools, forks the workers and supervises them; it runs no scripts. A worker serves requests
   and manages nothing. The scoreboard is the only memory that both write.

   Operations return 0, or -1 after logging why; those that create workers return 0 in the worker, 1 in the master and 2 on failure. */
#pragma once

#include <stdarg.h>
#include <sys/time.h>
#include <sys/types.h>

#include "Vorn/base/value.h"
#include "main/sapi.h"

struct ruk_pool;
struct ruk_child;

/* --- The logger (logger.cpp) */
enum { RUK_DEBUG = 1, RUK_NOTICE = 2, RUK_WARNING = 3, RUK_ERROR = 4, RUK_ALERT = 5, RUK_LEVEL_MASK = 7, RUK_SYSTEM_ERROR = 256 };
/* Outputs of the logger that are no descriptors. */
enum { RUK_LOG_TO_STDERR = -1, RUK_LOG_TO_SYSLOG = -2 };

/* Logs one message; RUK_SYSTEM_ERROR added to the level appends the text and the number of errno. */
#define ruk_error_log(flags, ...) ruk_msg(__func__, __LINE__, (flags), __VA_ARGS__)
void ruk_msg(const char* function, int line, int flags, const char* format, ...) __attribute__((format(printf, 4, 5)));
void ruk_msg_va(const char* function, int line, int flags, const char* format, va_list arguments);
void ruk_msg_prefixed(const char* function, int line, int flags, const char* prefix, const char* message);
int ruk_msg_set_level(int level); /* the setters return the previous value */
int ruk_msg_set_limit(int limit);
int ruk_msg_set_buffering(int buffering);
int ruk_msg_set_fd(int descriptor); /* -1: standard error, -2: syslog */
void ruk_msg_set_launched();
void ruk_msg_set_external_logger(void (*logger)(int level, const char* text, size_t length));
const char* ruk_msg_level_name(int level); /* negative: the current level */
void ruk_msg_make_printable(char* text, size_t length, char allowed = 0); /* control characters become dots */
size_t ruk_msg_print_time(const timeval* time, char* buffer, size_t size);

/* Assembles long lines from pieces; the caller owns the record. */
struct ruk_msg_stream {
    int flags;
    unsigned use_syslog : 1, use_descriptor : 1, use_buffer : 1, use_stderr : 1, prefix_in_line : 1, finished : 1, full : 1, wrap : 1, quote : 1,
        decorate : 1, is_stdout : 1;
    int descriptor;
    int line; /* this and the next stand in the lines' prefixes while the level is debug */
    const char* function;
    int child_pid; /* whose output it relays */
    struct {
        char* data;
        size_t size;
    } buffer;
    size_t length; /* of the current line */
    size_t initial_size;
    size_t prefix_length; /* of the line prefix in the buffer */
    char* message_prefix;
    size_t message_prefix_length;
    char* message_suffix;
    size_t message_suffix_length;
    char* final_suffix;
    size_t final_suffix_length;
};
void ruk_msg_stream_init_fd(ruk_msg_stream* stream, int flags, int descriptor);
void ruk_msg_stream_set_decorating(ruk_msg_stream* stream, bool decorate);
void ruk_msg_stream_set_wrapping(ruk_msg_stream* stream, bool wrap);
void ruk_msg_stream_set_is_stdout(ruk_msg_stream* stream, bool is_stdout);
void ruk_msg_stream_set_child_pid(ruk_msg_stream* stream, int pid);
void ruk_msg_stream_set_quoting(ruk_msg_stream* stream, bool quote);
int ruk_msg_stream_set_prefix(ruk_msg_stream* stream, const char* format, ...) __attribute__((format(printf, 2, 3)));
int ruk_msg_stream_set_suffix(ruk_msg_stream* stream, const char* suffix, const char* final_suffix);
ssize_t ruk_msg_stream_append(ruk_msg_stream* stream, const char* text, size_t length);
int ruk_msg_stream_finish(ruk_msg_stream* stream);
void ruk_msg_stream_destroy(ruk_msg_stream* stream);
void ruk_msg_stream_close(ruk_msg_stream* stream);

/* --- The configuration (configuration.cpp reads it, validation.cpp checks and completes it) */
enum { RUK_PM_STATIC = 1, RUK_PM_DYNAMIC = 2, RUK_PM_ONDEMAND = 3 };
enum { RUK_PRIORITY_UNSET = 64 };

struct ruk_conf_pair {
    ruk_conf_pair* next;
    char* key;
    char* value;
};

struct ruk_global_conf_record {
    char* pid_file;
    char* error_log;
    char* syslog_ident;
    int syslog_facility; /* -1: unset */
    int log_level; /* 0: unset */
    int log_limit;
    int log_buffering;
    int emergency_restart_threshold;
    int emergency_restart_interval; /* seconds */
    int process_control_timeout; /* seconds */
    int process_max;
    int process_priority; /* 64: unset */
    int daemonize;
    int rlimit_files; /* 0: as it is */
    int rlimit_core; /* 0: as it is, -1: unlimited */
    char* events_mechanism;
    int systemd_watchdog;
    int systemd_interval; /* -1: unset; seconds as read, milliseconds after ruk_systemd_conf */
};
extern ruk_global_conf_record ruk_global_conf;

struct ruk_pool_conf {
    char* name;
    char* prefix;
    char* user;
    char* group;
    char* listen_address;
    int listen_backlog;
    char* listen_owner;
    char* listen_group;
    char* listen_mode;
    char* listen_allowed_clients;
    int process_priority;
    int process_dumpable;
    int pm;
    int pm_max_children;
    int pm_start_servers;
    int pm_min_spare_servers;
    int pm_max_spare_servers;
    int pm_process_idle_timeout; /* seconds */
    int pm_max_requests;
    char* pm_status_path;
    char* pm_status_listen;
    char* ping_path;
    char* ping_response;
    char* access_log;
    char* access_format;
    char* slowlog;
    int request_slowlog_timeout; /* seconds */
    int request_slowlog_trace_depth;
    int request_terminate_timeout; /* seconds */
    int request_terminate_timeout_track_finished;
    int rlimit_files;
    int rlimit_core;
    char* chroot;
    char* chdir;
    int catch_workers_output;
    int decorate_workers_output;
    int clear_env;
    char* security_limit_extensions;
    ruk_conf_pair* env; /* the three lists hold the newest entry first */
    ruk_conf_pair* qel_admin_values;
    ruk_conf_pair* qel_values;
    char* apparmor_hat;
    char* listen_acl_users;
    char* listen_acl_groups;
};
ruk_pool_conf* ruk_pool_conf_new();
void ruk_pool_conf_free(ruk_pool_conf* configuration);
int ruk_conf_load_ini_file(const char* path);
int ruk_evaluate_full_path(char** path, ruk_pool* pool, const char* default_prefix, bool expand);
void ruk_conf_release(int kind, void* argument);
int ruk_conf_init_main(int test_level, int force_daemon);
int ruk_conf_write_pid();
int ruk_conf_unlink_pid();

/* --- The process */
struct ruk_globals_record {
    pid_t master_pid;
    int argc;
    char** argv;
    char* config_path;
    char* prefix;
    char* pid_path;
    int running_children; /* of all pools */
    int listening_socket; /* this and the next: of this worker */
    int max_requests;
    int is_child;
    int test_successful;
    int heartbeat; /* milliseconds; 0: no request checks */
    int run_as_root;
    int force_stderr;
    int report_pipe[2]; /* to the process that started the daemon; the writing end is 0 while there is none */
    int error_log_fd; /* 0: not open yet, -1: in workers, -2: syslog */
    int log_level;
};
extern ruk_globals_record ruk_globals;

/* Master start-up (master.cpp): 0, or -1 after logging. */
int ruk_init(
    int argc, char** argv, char* config_path, char* prefix, char* pid_path, int test_level, int run_as_root, int force_daemon, int force_stderr);
/* Never returns in the master; in a worker the result is its listening socket. */
int ruk_master_run(int* max_requests);

enum { RUK_PCTL_NORMAL = 1, RUK_PCTL_RELOADING = 2, RUK_PCTL_TERMINATING = 3, RUK_PCTL_FINISHING = 4 };
enum { RUK_PCTL_SET = 0, RUK_PCTL_TIMEOUT = 1, RUK_PCTL_LAST_EXITED = 2 };
enum { RUK_CHILD_TERMINATE = 0, RUK_CHILD_STOP = 1, RUK_CHILD_CONTINUE = 2, RUK_CHILD_QUIT = 3, RUK_CHILD_KILL = 4 };
struct ruk_event;
void ruk_pctl(int state, int action);
bool ruk_pctl_is_normal();
void ruk_pctl_after_child_exit();
void ruk_pctl_kill_all(int signal);
int ruk_pctl_signal_child(pid_t pid, int action);
int ruk_pctl_setup_main();
void ruk_pctl_heartbeat(ruk_event* event, short kind, void* argument);
void ruk_pctl_perform_idle_server_maintenance(ruk_event* event, short kind, void* argument);
void ruk_pctl_on_socket_accept(ruk_event* event, short kind, void* pool);

/* What must happen at the end of a process, newest first, once. */
enum { RUK_END_CHILD = 1, RUK_END_STARTER = 2, RUK_END_MASTER = 4, RUK_END_REEXEC = 8, RUK_END_PARENT = 14, RUK_END_ALL = ~0 };
int ruk_cleanup_register(int mask, void (*handler)(int kind, void* argument), void* argument);
void ruk_cleanup_run_all(int kind);

int ruk_clock_setup();
int ruk_clock_get(timeval* time); /* the monotonic clock */

/* --- The event loop (event_loop.cpp) */
enum { RUK_EVENT_TIMEOUT = 1, RUK_EVENT_READ = 2, RUK_EVENT_PERSISTENT = 4, RUK_EVENT_EDGE = 8 };
typedef void (*ruk_event_callback)(ruk_event* event, short kind, void* argument);
/* A descriptor to watch or a timer, owned by whoever registers it. */
struct ruk_event {
    int descriptor; /* -1: a timer */
    timeval due;
    timeval frequency;
    ruk_event_callback callback;
    void* argument;
    int flags;
    int index; /* the back-end's slot, or -1 */
    short kind; /* that fired */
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
    int (*wait)(ruk_event_queue* queue, unsigned long milliseconds); /* ready descriptors; -2: the process is a worker */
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

/* --- Signals (signals.cpp) */
extern const char* const ruk_signal_names[32]; /* null where a number has none */
int ruk_signals_init_mask();
int ruk_signals_block();
int ruk_signals_child_block();
int ruk_signals_unblock();
int ruk_signals_init_main();
int ruk_signals_init_child();
int ruk_signals_get_fd();
void ruk_got_signal(ruk_event* event, short kind, void* argument);

/* --- The scoreboard (scoreboard.cpp) */
enum ruk_request_stage {
    RUK_STAGE_IDLE = 1,
    RUK_STAGE_READING_HEADERS = 2,
    RUK_STAGE_INFO = 3,
    RUK_STAGE_RUNNING = 4,
    RUK_STAGE_ENDING = 5,
    RUK_STAGE_FINISHED = 6,
};
/* The process that holds it, or 0. It has a cache line's quarter for itself. */
struct alignas(16) ruk_lock {
    uint64_t word;
};
struct ruk_ticks {
    clock_t user, system, children_user, children_system;
};
/* What one worker is doing, and what its last request cost. */
struct ruk_scoreboard_slot {
    ruk_lock lock;
    int used;
    time_t start_epoch;
    pid_t pid;
    uint64_t requests;
    ruk_request_stage stage;
    int over; /* nothing of the last request is left to do; its connection may wait for another one */
    timeval accepted; /* the request's start; this, duration and changed by ruk_clock_get */
    timeval duration;
    time_t accepted_epoch;
    timeval changed; /* the last change of the stage */
    char request_uri[128];
    char query_string[512];
    char request_method[16];
    size_t content_length;
    char script_filename[256];
    char auth_user[32];
    ruk_ticks cpu_accepted;
    timeval cpu_duration;
    ruk_ticks last_request_cpu;
    size_t memory; /* the last request's peak */
};
/* A pool's shared memory; its slots, pm.max_children of them, follow. */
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
    int free_slot; /* where the search for the next worker's slot begins */
    uint64_t slow_requests;
    ruk_scoreboard* shared; /* the one that a status-only pool reports */
    ruk_scoreboard_slot slots[];
};
enum { RUK_SCOREBOARD_SET = 0, RUK_SCOREBOARD_ADD = 1 };

extern size_t ruk_shm_reserved; /* the bytes mapped */
void* ruk_shm_alloc(size_t size);
int ruk_shm_free(void* address, size_t size);
int ruk_scoreboard_init_main();
/* Where a scoreboard is asked for, null means the process's own. Locking returns null when there is none or it could not be had: the master does not
   wait for long, since the holder may be a worker that is stopped, or dead and not buried yet. */
ruk_scoreboard* ruk_scoreboard_current();
ruk_scoreboard* ruk_scoreboard_lock(ruk_scoreboard* scoreboard, bool try_only);
void ruk_scoreboard_unlock(ruk_scoreboard* scoreboard);
ruk_scoreboard_slot* ruk_scoreboard_slot_lock(ruk_scoreboard* scoreboard, int index, bool try_only); /* -1: the process's own slot */
void ruk_scoreboard_slot_unlock(ruk_scoreboard_slot* slot);
ruk_scoreboard* ruk_scoreboard_lock_for_update(ruk_scoreboard* scoreboard);
/* RUK_SCOREBOARD_SET leaves alone what is negative (slow requests: 0), RUK_SCOREBOARD_ADD adds. */
void ruk_scoreboard_apply_and_unlock(int idle, int active, int listen_queue, int listen_queue_length, int requests, int max_children_reached,
    int slow_requests, int action, ruk_scoreboard* scoreboard);
void ruk_scoreboard_change(int idle, int active, int listen_queue, int listen_queue_length, int requests, int max_children_reached, int slow_requests,
    int action, ruk_scoreboard* scoreboard);
ruk_scoreboard* ruk_scoreboard_copy(ruk_scoreboard* scoreboard, bool with_slots);
void ruk_scoreboard_copy_free(ruk_scoreboard* copy);
ruk_scoreboard_slot* ruk_scoreboard_slot_of_child(ruk_child* child);
int ruk_scoreboard_proc_alloc(ruk_child* child);
void ruk_scoreboard_slot_free(ruk_child* child);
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
const char* ruk_request_stage_name(ruk_request_stage stage);
void ruk_request_check_timed_out(ruk_child* child, const timeval* now, int terminate_timeout, int slowlog_timeout, int track_finished);
bool ruk_request_slot_idle(ruk_child* child);
int ruk_request_slot_last_change(ruk_child* child, timeval* time);

/* --- Pools and workers (children.cpp) */
enum { RUK_UNIX = 1, RUK_INET = 2 };
struct ruk_pool {
    ruk_pool* next;
    ruk_pool* shared; /* the pool whose scoreboard this one reports */
    ruk_pool_conf* config;
    char* user;
    char* home;
    int listen_domain; /* RUK_UNIX or RUK_INET */
    int listening_socket;
    uid_t set_uid;
    gid_t set_gid;
    int socket_uid; /* -1: unchanged */
    int socket_gid;
    int socket_mode;
    ruk_child* children; /* newest first */
    int running_children;
    int idle_spawn_rate;
    int warned_max_children;
    ruk_scoreboard* scoreboard;
    int log_fd; /* the access log, or -1 */
    char** limit_extensions; /* ends with null; null: every script is allowed */
    ruk_event* ondemand_event;
    ruk_event ondemand_timer; /* looks whether more connections wait */
    int ondemand_armed;
    int failed_start; /* a worker could not be set up: none is started before the next maintenance */
    void* socket_acl;
};
struct ruk_child {
    ruk_child* previous;
    ruk_child* next;
    timeval started;
    ruk_pool* pool;
    ruk_event stdout_event;
    ruk_event stderr_event;
    int stdout_fd; /* the reading ends of the worker's output pipes, or -1 */
    int stderr_fd;
    int stdout_withheld; /* bytes at the end of what came that may begin the marker of a request's end */
    int stderr_withheld;
    void (*tracer)(ruk_child* child); /* to run when the worker is found stopped */
    timeval slow_logged; /* the start of the request that was logged as slow, or zero */
    int idle_kill; /* it has been asked to quit */
    pid_t pid;
    int slot; /* of the scoreboard, or -1 */
    ruk_msg_stream* output;
};
extern ruk_pool* ruk_pools; /* in the configuration's order */

int ruk_children_create_initial(ruk_pool* pool);
int ruk_children_make(ruk_pool* pool, bool in_event_loop, int count, bool debug);
void ruk_children_bury();
int ruk_children_setup_main();
int ruk_pools_setup_main();
ruk_pool* ruk_pool_new();
void ruk_child_close(ruk_child* child, bool in_event_loop);
void ruk_children_free(ruk_child* list);
void ruk_string_list_free(char** list);

/* --- Slow requests (slow_log.cpp) */
int ruk_trace_signal(pid_t pid);
void ruk_qel_trace(ruk_child* child);

/* --- Environment, titles, identity, service manager */
int ruk_env_prepare();
int ruk_env_apply(ruk_pool* pool);
void ruk_set_title(const char* text);
int ruk_unix_init_main();
int ruk_unix_init_child(ruk_pool* pool);
int ruk_unix_resolve_socket_premissions(ruk_pool* pool);
int ruk_unix_set_socket_premissions(ruk_pool* pool, const char* path);
void ruk_unix_free_socket_permissions(ruk_pool* pool);
int ruk_systemd_conf();
void ruk_systemd_heartbeat(ruk_event* event, short kind, void* argument);

/* --- Listening sockets (sockets.cpp) */
int ruk_sockets_init_main();
int ruk_sockets_domain_from_address(const char* address);
int ruk_socket_get_listening_queue(int socket, unsigned* current, unsigned* maximum);

/* --- Standard streams and the error log (standard_streams.cpp) */
int ruk_stdio_init_main();
int ruk_stdio_save_original_stderr();
int ruk_stdio_restore_original_stderr(bool close_copy);
int ruk_stdio_open_error_log(bool reopen);
int ruk_stdio_redirect_stderr_to_error_log();
int ruk_stdio_silence_stderr();
int ruk_stdio_finish_start();
int ruk_stdio_setup_child(ruk_pool* pool);
void ruk_stdio_mark_end_of_request();
int ruk_stdio_prepare_pipes(ruk_child* child);
int ruk_stdio_parent_use_pipes(ruk_child* child);
void ruk_stdio_discard_pipes(ruk_child* child);
void ruk_stdio_child_use_pipes(ruk_child* child);

/* --- The access log (access_log.cpp) */
int ruk_log_open(bool reopen); /* 1: no pool has one */
int ruk_log_setup_child(ruk_pool* pool);
int ruk_log_write(const char* format); /* null: the current request's line; else the format is only checked */

/* --- Status and ping pages (status_page.cpp) */
int ruk_status_init_child(ruk_pool* pool);
int ruk_status_handle_request(); /* 1: answered */
int ruk_status_export_to_qval(qval* result);

/* --- Interpreter settings of pools and requests (pool_settings.cpp) */
enum { RUK_SETTING_USER = 1, RUK_SETTING_SYSTEM = 4 };
int ruk_qel_main_setup();
int ruk_qel_child_setup(ruk_pool* pool);
int ruk_qel_apply_setting(ruk_conf_pair* pair, int mode); /* 1: applied, 0: a module that did not load, -1: no such directive */
void fastcgi_ini_parser(qval* key, qval* value, qval* third, int kind, void* mode);
int ruk_qel_limit_extensions(const char* path); /* 1: refused */
const char* ruk_qel_find_query_key(const char* superglobal, const char* word);
void ruk_qel_soft_quit();
