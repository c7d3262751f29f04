/* What the files of the FastCGI process manager share: the records of the process, its pools and workers, and every operation that one file
   offers to the others.

   The master reads the configuration into ruk_pools, forks the workers and supervises them; it runs no scripts. A worker serves requests
   and manages nothing. The scoreboard is the only memory that both write.

   Operations return 0, or -1 after logging why; those that create workers return 0 in the worker, 1 in the master and 2 on failure. */
#pragma once

#include <sys/time.h>
#include <sys/types.h>

#include <string>

#include "Vorn/base/value.h"
#include "main/sapi.h"
#include "sapi/ruk/configuration.h"
#include "sapi/ruk/event_loop.h"
#include "sapi/ruk/logger.h"
#include "sapi/ruk/scoreboard.h"

/// --- The process
struct ruk_globals_record {
    pid_t master_pid;
    int argc;
    char** argv;
    char* config_path;
    char* prefix;
    char* pid_path;
    int running_children; // of all pools
    int listening_socket; // this and the next: of this worker
    int max_requests;
    int is_child;
    int test_successful;
    int is_reload; // the process was the master before: what can be done without does not end it
    int leaves_out; // something of the configuration that is wrong, but does not end a start
    int heartbeat; // milliseconds; 0: no request checks
    int run_as_root;
    int force_stderr;
    int report_pipe[2]; // to the process that started the daemon; the writing end is 0 while there is none
    int error_log_fd; // 0: not open yet, -1: in workers, -2: syslog
    int log_level;
};
extern ruk_globals_record ruk_globals;
bool ruk_is_master(); // false in workers, from the moment they are forked

/// Master start-up (master.cpp): 0, or -1 after logging.
int ruk_init(
    int argc, char** argv, char* config_path, char* prefix, char* pid_path, int test_level, int run_as_root, int force_daemon, int force_stderr);
/// Never returns in the master; in a worker the result is its listening socket.
int ruk_master_run(int* max_requests);

enum { RUK_PCTL_NORMAL = 1, RUK_PCTL_RELOADING = 2, RUK_PCTL_TERMINATING = 3, RUK_PCTL_FINISHING = 4 };
enum { RUK_PCTL_SET = 0, RUK_PCTL_TIMEOUT = 1, RUK_PCTL_LAST_EXITED = 2 };
enum { RUK_CHILD_TERMINATE = 0, RUK_CHILD_STOP = 1, RUK_CHILD_CONTINUE = 2, RUK_CHILD_QUIT = 3, RUK_CHILD_KILL = 4 };
void ruk_pctl(int state, int action);
bool ruk_pctl_is_normal();
void ruk_pctl_after_child_exit();
void ruk_pctl_kill_all(int signal);
int ruk_pctl_signal_child(pid_t pid, int action);
int ruk_pctl_setup_main();
void ruk_pctl_heartbeat(ruk_event* event, short kind, void* argument);
void ruk_pctl_perform_idle_server_maintenance(ruk_event* event, short kind, void* argument);
void ruk_pctl_on_socket_accept(ruk_event* event, short kind, void* pool);

/// What must happen at the end of a process, newest first, once.
enum { RUK_END_CHILD = 1, RUK_END_STARTER = 2, RUK_END_MASTER = 4, RUK_END_REEXEC = 8, RUK_END_PARENT = 14, RUK_END_ALL = ~0 };
int ruk_cleanup_register(int mask, void (*handler)(int kind, void* argument), void* argument);
void ruk_cleanup_run_all(int kind);

int ruk_clock_get(timeval* time); // the monotonic clock

/// --- Signals (signals.cpp)
extern const char* const ruk_signal_names[32]; // null where a number has none
int ruk_signals_init_mask();
int ruk_signals_block();
int ruk_signals_child_block();
int ruk_signals_hand_over(); // lets all signals wait, also those that nobody has acted on yet, for the program that is executed next
int ruk_signals_unblock();
int ruk_signals_init_main();
int ruk_signals_init_child();
int ruk_signals_get_fd();
void ruk_got_signal(ruk_event* event, short kind, void* argument);

/// --- Pools and workers (children.cpp)
enum { RUK_UNIX = 1, RUK_INET = 2 };
struct ruk_pool {
    ruk_pool* next;
    ruk_pool* shared; // the pool whose scoreboard this one reports
    ruk_pool_conf* config;
    char* user;
    char* home;
    int listen_domain; // RUK_UNIX or RUK_INET
    int listening_socket; // -1: somebody has spoilt its path, and the pool has no workers
    uid_t set_uid;
    gid_t set_gid;
    gid_t* groups; // of the user, group_count of them
    int group_count;
    int socket_uid; // -1: unchanged
    int socket_gid;
    int socket_mode;
    ruk_child* children; // newest first
    int running_children;
    int idle_spawn_rate;
    int warned_max_children;
    ruk_scoreboard* scoreboard;
    int free_slot; // where the search for the next worker's begins
    int log_fd; // the access log, or -1
    char** limit_extensions; // ends with null; null: every script is allowed
    ruk_event* ondemand_event;
    ruk_event ondemand_timer; // looks whether more connections wait
    int failed_start; // a worker could not be set up: none is started before the next maintenance
    void* socket_acl;
};
struct ruk_child {
    ruk_child* previous;
    ruk_child* next;
    timeval started;
    ruk_pool* pool;
    ruk_event stdout_event;
    ruk_event stderr_event;
    int stdout_fd; // the reading ends of the worker's output pipes, or -1
    int stderr_fd;
    int stdout_withheld; // bytes at the end of what came that may begin the marker of a request's end
    int stderr_withheld;
    void (*tracer)(ruk_child* child); // to run when the worker is found stopped
    timeval slow_logged; // the start of the request that was logged as slow, or zero
    int idle_kill; // it has been asked to quit
    pid_t pid;
    int slot; // of the scoreboard, or -1
    ruk_msg_stream* output;
};
extern ruk_pool* ruk_pools; // in the configuration's order

int ruk_children_create_initial(ruk_pool* pool);
int ruk_children_make(ruk_pool* pool, bool in_event_loop, int count, bool debug);
void ruk_children_bury();
int ruk_children_setup_main();
int ruk_pools_setup_main();
ruk_pool* ruk_pool_new();
void ruk_child_close(ruk_child* child, bool in_event_loop);
void ruk_children_free(ruk_child* list);
void ruk_string_list_free(char** list);

/// --- Slow requests (slow_log.cpp)
int ruk_trace_signal(pid_t pid);
void ruk_qel_trace(ruk_child* child);

/// --- Environment, titles, identity, service manager
int ruk_env_prepare();
int ruk_env_apply(ruk_pool* pool);
void ruk_set_title(const char* text);
int ruk_unix_set_limits(); // the master's
int ruk_unix_init_main();
int ruk_unix_conf_wp(ruk_pool* pool);
int ruk_unix_init_child(ruk_pool* pool);
bool ruk_comes_from_worker(pid_t pid); // whether it is one, or was started by one in whatever way
int ruk_unix_resolve_socket_premissions(ruk_pool* pool);
int ruk_unix_set_socket_premissions(ruk_pool* pool, const char* path);
void ruk_unix_free_socket_permissions(ruk_pool* pool);
int ruk_systemd_conf();
void ruk_systemd_heartbeat(ruk_event* event, short kind, void* argument);

/// --- Listening sockets (sockets.cpp)
bool ruk_sockets_are_inherited(); // until the next has run
int ruk_sockets_init_main();
int ruk_sockets_test(ruk_pool* pool); // whether that would find the pool's address
int ruk_sockets_domain_from_address(const char* address);
void ruk_sockets_refuse(); // at ports: web servers turn to another machine at once, and wait for nobody who will not answer
int ruk_socket_get_listening_queue(int socket, unsigned* current, unsigned* maximum);

/// --- Standard streams and the error log (standard_streams.cpp)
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

/// --- Paths of a pool that may be in the hands of its user (pool_paths.cpp)
int ruk_open_log(const char* path); // for appending; writing to what is no file does not block
int ruk_open_pool_folder(const char* path);
/// A path to the same file that nobody can lead elsewhere while the object lives. Without one the text is empty.
struct ruk_firm_path {
    int folder = -1;
    std::string text;
    explicit ruk_firm_path(const char* path);
    ~ruk_firm_path();
};
/// Whether a start goes on when this path has failed: others than root have a hand in it, and must not keep the other pools from starting.
bool ruk_starts_without(const char* path);

/// --- The access log (access_log.cpp)
int ruk_log_open(bool reopen); // 1: no pool has one
int ruk_log_setup_child(ruk_pool* pool);
int ruk_log_write(const char* format); // null: the current request's line; else the format is only checked

/// --- Status and ping pages (status_page.cpp)
int ruk_status_init_child(ruk_pool* pool);
int ruk_status_handle_request(); // 1: answered
int ruk_status_export_to_qval(qval* result);

/// --- Interpreter settings of pools and requests (pool_settings.cpp)
enum { RUK_SETTING_USER = 1, RUK_SETTING_SYSTEM = 4 };
int ruk_qel_main_setup();
int ruk_qel_child_setup(ruk_pool* pool);
void ruk_qel_check_settings(const ruk_pool_conf* conf); // logs those that no directive takes
int ruk_qel_apply_setting(ruk_conf_pair* pair, int mode); // 1: applied, 0: a module that did not load, -1: no such directive
void fastcgi_ini_parser(qval* key, qval* value, qval* third, int kind, void* mode);
int ruk_qel_limit_extensions(const char* path); // 1: refused
const char* ruk_qel_find_query_key(const char* superglobal, const char* word);
void ruk_qel_soft_quit();
