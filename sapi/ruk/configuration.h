/* What the configuration file says: configuration.cpp reads it, validation.cpp checks and completes it. */
#pragma once

#include <string.h>

struct ruk_pool;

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
    int syslog_facility; // -1: unset
    int log_level; // 0: unset
    int log_limit;
    int log_buffering;
    int emergency_restart_threshold;
    int emergency_restart_interval; // seconds
    int process_control_timeout; // seconds
    int process_max;
    int process_priority; // 64: unset
    int daemonize;
    int rlimit_files; // 0: as it is
    int rlimit_core; // 0: as it is, -1: unlimited
    char* events_mechanism;
    int systemd_watchdog;
    int systemd_interval; // -1: unset; seconds as read, milliseconds after ruk_systemd_conf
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
    int pm_process_idle_timeout; // seconds
    int pm_max_requests;
    char* pm_status_path;
    char* pm_status_listen;
    char* ping_path;
    char* ping_response;
    char* access_log;
    char* access_format;
    char* slowlog;
    int request_slowlog_timeout; // seconds
    int request_slowlog_trace_depth;
    int request_terminate_timeout; // seconds
    int request_terminate_timeout_track_finished;
    int rlimit_files;
    int rlimit_core;
    char* chroot;
    char* chdir;
    int catch_workers_output;
    int decorate_workers_output;
    int clear_env;
    char* security_limit_extensions;
    ruk_conf_pair* env; // the three lists hold the newest entry first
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

/// Of a list with commas, without the blanks around it. `rest` is null after the last one.
inline char* ruk_conf_next_item(char** rest)
{
    char* item = strsep(rest, ",");
    item += strspn(item, " \t");
    char* end = item + strlen(item);
    while (end > item && (end[-1] == ' ' || end[-1] == '\t')) end--;
    *end = 0;
    return item;
}
