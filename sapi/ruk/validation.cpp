/* The configuration as a whole: which file it is, what its options demand of each other, their defaults, and the test that prints them. Beside it
   the pid file.

   Pools that the walk over the pools adds (for pm.status_listen) are checked by the same walk. */
#include <errno.h>
#include <fcntl.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <strings.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <string>
#include <utility>

#include "main/folders.h"
#include "sapi/ruk/fastcgi.h"
#include "sapi/ruk/ruk.h"

namespace {

/// Logs what is wrong, and gives the result of a failed check.
#define refuse(level, ...) (ruk_error_log(level, __VA_ARGS__), false)

bool filled(const char* text) { return text && *text; }

/// An empty text stands for none.
void drop_empty(char*& text)
{
    if (text && !*text) free(std::exchange(text, nullptr));
}

bool is_folder(const char* path)
{
    struct stat status;
    return !stat(path, &status) && S_ISDIR(status.st_mode);
}

/// Whether a file could be there.
bool has_folder(const char* path)
{
    const char* slash = strrchr(path, '/');
    return !slash || is_folder(std::string(path, slash + 1).c_str());
}

bool is_socket_mode(const char* text)
{
    const size_t length = strspn(text, "01234567");
    return !text[length] && strtoul(text, nullptr, 8) <= 0777;
}

bool priority_fits(int priority) { return priority == RUK_PRIORITY_UNSET || (priority >= -19 && priority <= 20); }

/// Requests are looked at three times within the shortest time limit.
void check_requests_within(int seconds)
{
    int period = static_cast<int>(static_cast<int64_t>(seconds) * 1000 / 3);
    if (!ruk_globals.heartbeat || period < ruk_globals.heartbeat) ruk_globals.heartbeat = period;
}

/// Settings of the interpreter that hold paths.
constexpr const char* path_settings[] = { "error_log", "extension_dir", "mime_magic.magicfile", "sendmail_path", "session.cookie_path",
    "session_pgsql.sem_file_name", "soap.wsdl_cache_dir", "uploadprogress.file.filename_template", "dorv.output_dir", "dorv.profiler_output_dir",
    "dorv.trace_output_dir", "xmms.path", "axis2.client_home", "blenc.key_file", "coin_acceptor.device" };

void complete_path_settings(ruk_pool* pool, ruk_conf_pair* settings, bool log_may_be_syslog)
{
    for (ruk_conf_pair* pair = settings; pair; pair = pair->next) {
        if (log_may_be_syslog && !strcasecmp(pair->key, "error_log") && !strcasecmp(pair->value, "syslog")) continue;
        for (const char* name : path_settings)
            if (!strcasecmp(name, pair->key)) ruk_evaluate_full_path(&pair->value, pool, nullptr, false);
    }
}

/// A page path of a pool: `what` is "status" or "ping".
bool check_page_path(const char* pool, const char* what, const char* path, bool may_be_short)
{
    if (*path != '/') return refuse(RUK_ERROR, "[pool %s] the %s path '%s' must start with a '/'", pool, what, path);
    if (!may_be_short && strlen(path) < 2) return refuse(RUK_ERROR, "[pool %s] the %s path '%s' is not long enough", pool, what, path);
    if (path[strspn(path, "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789/-_.~")])
        return refuse(RUK_ERROR, "[pool %s] the %s path '%s' must contain only the following characters '[alphanum]/_-.~'", pool, what, path);
    return true;
}

/// A pool with two workers of its own that answers the status page of `pool` elsewhere.
bool add_status_pool(ruk_pool* pool)
{
    const ruk_pool_conf* from = pool->config;
    if (!pool->config->pm_status_path && !(pool->config->pm_status_path = strdup("/"))) return false;
    ruk_pool_conf* conf = ruk_pool_conf_new();
    if (!conf) return false;
    ruk_pool* companion = pool;
    while (companion->next) companion = companion->next;
    companion->shared = pool;
    conf->pm = RUK_PM_ONDEMAND;
    conf->pm_max_children = 2;
    if (asprintf(&conf->name, "%s_status", from->name) < 0) return false;
    constexpr char* ruk_pool_conf::*same[] = { &ruk_pool_conf::user, &ruk_pool_conf::group, &ruk_pool_conf::listen_acl_users,
        &ruk_pool_conf::listen_acl_groups, &ruk_pool_conf::listen_allowed_clients, &ruk_pool_conf::listen_owner, &ruk_pool_conf::listen_group,
        &ruk_pool_conf::listen_mode, &ruk_pool_conf::pm_status_path };
    for (auto field : same)
        if (from->*field && !(conf->*field = strdup(from->*field))) return false;
    return (conf->listen_address = strdup(from->pm_status_listen));
}

bool check_dynamic(ruk_pool_conf* conf)
{
    int least = conf->pm_min_spare_servers, most = conf->pm_max_spare_servers;
    if (least < 1) return refuse(RUK_ALERT, "[pool %s] pm.min_spare_servers(%d) must be a positive value", conf->name, least);
    if (most < 1) return refuse(RUK_ALERT, "[pool %s] pm.max_spare_servers(%d) must be a positive value", conf->name, most);
    if (std::max(least, most) > conf->pm_max_children)
        return refuse(RUK_ALERT, "[pool %s] pm.min_spare_servers(%d) and pm.max_spare_servers(%d) cannot be greater than pm.max_children(%d)",
            conf->name, least, most, conf->pm_max_children);
    if (most < least)
        return refuse(RUK_ALERT, "[pool %s] pm.max_spare_servers(%d) must not be less than pm.min_spare_servers(%d)", conf->name, most, least);
    if (conf->pm_start_servers < 1) {
        conf->pm_start_servers = least + (most - least) / 2;
        ruk_error_log(RUK_NOTICE, "[pool %s] pm.start_servers is not set. It's been set to %d.", conf->name, conf->pm_start_servers);
    }
    if (conf->pm_start_servers < least || conf->pm_start_servers > most)
        return refuse(RUK_ALERT,
            "[pool %s] pm.start_servers(%d) must not be less than pm.min_spare_servers(%d) and not greater than pm.max_spare_servers(%d)", conf->name,
            conf->pm_start_servers, least, most);
    return true;
}

bool check_ondemand(ruk_pool_conf* conf)
{
    if (!ruk_event_edge_capable())
        return refuse(RUK_ALERT,
            "[pool %s] ondemand process manager can ONLY be used when events.mechanisme is either epoll (Linux) or kqueue (*BSD).", conf->name);
    if (conf->pm_process_idle_timeout < 1)
        return refuse(RUK_ALERT, "[pool %s] pm.process_idle_timeout(%ds) must be greater than 0s", conf->name, conf->pm_process_idle_timeout);
    constexpr int least_backlog = 511;
    if (conf->listen_backlog < least_backlog) {
        ruk_error_log(RUK_WARNING, "[pool %s] listen.backlog(%d) was too low for the ondemand process manager. I updated it for you to %d.",
            conf->name, conf->listen_backlog, least_backlog);
        conf->listen_backlog = least_backlog;
    }
    conf->pm_start_servers = conf->pm_min_spare_servers = conf->pm_max_spare_servers = 0;
    return true;
}

/// What the pool is, where it listens and how it manages its workers.
bool check_manager(ruk_pool* pool)
{
    ruk_pool_conf* conf = pool->config;
    if (filled(conf->prefix)) {
        ruk_evaluate_full_path(&conf->prefix, nullptr, nullptr, false);
        if (!is_folder(conf->prefix) && !refuse(RUK_ERROR, "[pool %s] the prefix '%s' does not exist or is not a directory", conf->name, conf->prefix)
            && !ruk_starts_without(conf->prefix))
            return false;
    }
    if (!conf->user && !geteuid() && !ruk_globals.run_as_root) return refuse(RUK_ALERT, "[pool %s] user has not been defined", conf->name);
    if (!filled(conf->listen_address)) return refuse(RUK_ALERT, "[pool %s] no listen address have been defined!", conf->name);
    pool->listen_domain = ruk_sockets_domain_from_address(conf->listen_address);
    if (pool->listen_domain == RUK_UNIX)
        ruk_evaluate_full_path(&conf->listen_address, pool, nullptr, false);
    else {
        // For its complaints: what workers say is seldom seen.
        if (!fastcgi_allow_clients(conf->listen_allowed_clients)) ruk_globals.leaves_out = true;
        fastcgi_allow_clients(nullptr);
    }
    if (filled(conf->listen_mode) && !is_socket_mode(conf->listen_mode))
        return refuse(RUK_ERROR, "[pool %s] listen.mode '%s' must be an octal number up to 0777", conf->name, conf->listen_mode);
    if (!priority_fits(conf->process_priority)) return refuse(RUK_ERROR, "[pool %s] process.priority must be included into [-19,20]", conf->name);
    if (conf->pm < RUK_PM_STATIC || conf->pm > RUK_PM_ONDEMAND)
        return refuse(RUK_ALERT, "[pool %s] the process manager is missing (static, dynamic or ondemand)", conf->name);
    if (conf->pm_max_children < 1) return refuse(RUK_ALERT, "[pool %s] pm.max_children must be a positive value", conf->name);
    if (conf->pm == RUK_PM_DYNAMIC) return check_dynamic(conf);
    return conf->pm == RUK_PM_STATIC || check_ondemand(conf);
}

bool check_pages(ruk_pool* pool)
{
    ruk_pool_conf* conf = pool->config;
    const bool has_status_pool = filled(conf->pm_status_listen);
    if (has_status_pool && !add_status_pool(pool)) ruk_error_log(RUK_ERROR, "[pool %s] failed to initialize a status listener pool", conf->name);
    if (filled(conf->pm_status_path) && !check_page_path(conf->name, "status", conf->pm_status_path, has_status_pool || pool->shared)) return false;
    if (!filled(conf->ping_path)) {
        free(std::exchange(conf->ping_response, nullptr));
        return true;
    }
    if (!check_page_path(conf->name, "ping", conf->ping_path, false)) return false;
    if (!conf->ping_response) conf->ping_response = strdup("pong");
    if (!filled(conf->ping_response)) return refuse(RUK_ERROR, "[pool %s] the ping response page '%s' is not long enough", conf->name, "");
    return true;
}

bool check_logs_and_limits(ruk_pool* pool)
{
    ruk_pool_conf* conf = pool->config;
    if (filled(conf->access_log)) {
        ruk_evaluate_full_path(&conf->access_log, pool, nullptr, false);
        if (!conf->access_format) conf->access_format = strdup("%R - %u %t \"%m %r\" %s");
    }
    if (conf->request_terminate_timeout) check_requests_within(conf->request_terminate_timeout);
    bool has_slowlog = filled(conf->slowlog);
    if (has_slowlog) ruk_evaluate_full_path(&conf->slowlog, pool, nullptr, false);
    if (conf->request_slowlog_timeout) {
        if (!has_slowlog) return refuse(RUK_ERROR, "[pool %s] 'slowlog' must be specified for use with 'request_slowlog_timeout'", conf->name);
        int file = ruk_open_log(conf->slowlog);
        if (file < 0 && !refuse(RUK_ERROR | RUK_SYSTEM_ERROR, "Unable to create or open slowlog(%s)", conf->slowlog)
            && !ruk_starts_without(conf->slowlog))
            return false;
        if (file >= 0) close(file);
        check_requests_within(conf->request_slowlog_timeout);
        if (conf->request_terminate_timeout && conf->request_terminate_timeout < conf->request_slowlog_timeout)
            return refuse(RUK_ERROR, "[pool %s] 'request_slowlog_timeout' (%d) can't be greater than 'request_terminate_timeout' (%d)", conf->name,
                conf->request_slowlog_timeout, conf->request_terminate_timeout);
    }
    if (!conf->request_slowlog_trace_depth) {
        conf->request_slowlog_trace_depth = 20;
    } else {
        if (!has_slowlog) return refuse(RUK_ERROR, "[pool %s] 'slowlog' must be specified for use with 'request_slowlog_trace_depth'", conf->name);
        if (conf->request_slowlog_trace_depth < 1)
            return refuse(
                RUK_ERROR, "[pool %s] 'request_slowlog_trace_depth' (%d) must be a positive value", conf->name, conf->request_slowlog_trace_depth);
    }
    return true;
}

bool check_folders(ruk_pool* pool)
{
    ruk_pool_conf* conf = pool->config;
    bool jailed = filled(conf->chroot);
    if (jailed) {
        ruk_evaluate_full_path(&conf->chroot, pool, nullptr, true);
        if (*conf->chroot != '/') return refuse(RUK_ERROR, "[pool %s] the chroot path '%s' must start with a '/'", conf->name, conf->chroot);
        const ruk_firm_path jail((std::string(conf->chroot) + "/").c_str()); // the way that workers take there
        if (!is_folder(jail.text.c_str())
            && !refuse(RUK_ERROR, "[pool %s] the chroot path '%s' does not exist or is not a directory", conf->name, conf->chroot)
            && !ruk_starts_without(conf->chroot))
            return false;
    }
    if (!filled(conf->chdir)) return true;
    ruk_evaluate_full_path(&conf->chdir, pool, nullptr, false);
    if (*conf->chdir != '/') return refuse(RUK_ERROR, "[pool %s] the chdir path '%s' must start with a '/'", conf->name, conf->chdir);
    if (!jailed)
        return is_folder(conf->chdir)
            || refuse(RUK_ERROR, "[pool %s] the chdir path '%s' does not exist or is not a directory", conf->name, conf->chdir)
            || ruk_starts_without(conf->chdir);
    char* joined;
    if (asprintf(&joined, "%s/%s", conf->chroot, conf->chdir) < 0) return false;
    const bool may_start = is_folder(joined)
        || refuse(RUK_ERROR, "[pool %s] the chdir path '%s' within the chroot path '%s' ('%s') does not exist or is not a directory", conf->name,
            conf->chdir, conf->chroot, joined)
        || ruk_starts_without(joined);
    free(joined);
    return may_start;
}

bool split_extensions(ruk_pool* pool)
{
    ruk_pool_conf* conf = pool->config;
    if (!conf->security_limit_extensions) conf->security_limit_extensions = strdup(".qel .vesk");
    if (!filled(conf->security_limit_extensions)) return true;
    char* words = strdup(conf->security_limit_extensions);
    // Between two words there is at least one blank.
    char** list = static_cast<char**>(calloc(strlen(conf->security_limit_extensions) / 2 + 2, sizeof(char*)));
    bool done = words && list;
    size_t count = 0;
    char* rest = words;
    for (const char* word; done && (word = strtok_r(rest, " \t", &rest)); count++) done = (list[count] = strdup(word));
    free(words);
    pool->limit_extensions = list;
    return done || refuse(RUK_ERROR, "[pool %s] unable to malloc extensions array", conf->name);
}

bool check_pool(ruk_pool* pool)
{
    ruk_pool_conf* conf = pool->config;
    if (!check_manager(pool) || !check_pages(pool) || !check_logs_and_limits(pool) || !check_folders(pool) || !split_extensions(pool)) return false;
    ruk_qel_check_settings(conf);
    if (filled(conf->chroot)) return true;
    complete_path_settings(pool, conf->qel_values, false);
    complete_path_settings(pool, conf->qel_admin_values, true);
    return true;
}

bool ruk_conf_process_all_pools()
{
    if (!ruk_pools) return refuse(RUK_ERROR, "No pool defined. at least one pool section must be specified in config file");
    for (ruk_pool* pool = ruk_pools; pool; pool = pool->next)
        if (!check_pool(pool)) return false;
    for (ruk_pool* pool = ruk_pools; pool; pool = pool->next)
        for (ruk_pool* other = pool->next; other; other = other->next)
            if (!strcmp(pool->config->listen_address, other->config->listen_address))
                return refuse(RUK_ERROR, "[pool %s] unable to set listen address as it's already used in another pool '%s'", other->config->name,
                    pool->config->name);
    return true;
}

bool ruk_conf_post_process(int force_daemon)
{
    ruk_global_conf_record& conf = ruk_global_conf;
    for (char** text : { &conf.pid_file, &conf.error_log, &conf.syslog_ident, &conf.events_mechanism }) drop_empty(*text);
    if (conf.pid_file) ruk_evaluate_full_path(&conf.pid_file, nullptr, "/var", false);
    if (force_daemon >= 0) conf.daemonize = force_daemon;
    ruk_globals.log_level = conf.log_level;
    ruk_msg_set_level(conf.log_level);
    if (conf.log_limit < 512) return refuse(RUK_ERROR, "log_limit must be greater than %d", 512);
    ruk_msg_set_limit(conf.log_limit);
    ruk_msg_set_buffering(conf.log_buffering);
    if (conf.process_max < 0) return refuse(RUK_ERROR, "process_max can't be negative");
    if (!priority_fits(conf.process_priority)) return refuse(RUK_ERROR, "process.priority must be included into [-19,20]");
    if (!conf.error_log) conf.error_log = strdup("log/qel-ruk.log");
    ruk_systemd_conf();
    if (!conf.syslog_ident) conf.syslog_ident = strdup("qel-ruk");
    if (conf.syslog_facility < 0) conf.syslog_facility = 24; // daemon
    if (strcasecmp(conf.error_log, "syslog")) ruk_evaluate_full_path(&conf.error_log, nullptr, "/var", false);
    if (!conf.daemonize && ruk_stdio_save_original_stderr()) return false;
    if (ruk_stdio_open_error_log(false) || ruk_event_pre_init(conf.events_mechanism) || !ruk_conf_process_all_pools()) return false;
    if (ruk_log_open(false) < 0) return false;
    for (ruk_pool* pool = ruk_pools; pool; pool = pool->next)
        if (filled(pool->config->access_log) && ruk_log_write(pool->config->access_format) < 0)
            return refuse(RUK_ERROR, "[pool %s] wrong format for access.format '%s'", pool->config->name, pool->config->access_format);
    return true;
}

/// Everything else that can end a start, and with it a server that reloads: names that nobody has, places that do not exist, more than the system
/// gives. A start goes on without an address that is none, but somebody should hear of it before.
bool would_start()
{
    const char* pid_file = ruk_global_conf.pid_file;
    if (pid_file && (!has_folder(pid_file) || is_folder(pid_file)))
        return refuse(RUK_ERROR | RUK_SYSTEM_ERROR, "Unable to create the PID file (%s).", pid_file);
    for (ruk_pool* pool = ruk_pools; pool; pool = pool->next)
        if (ruk_unix_conf_wp(pool) < 0 || ruk_sockets_test(pool) < 0) return false;
    return !ruk_globals.leaves_out && !ruk_unix_set_limits() && !ruk_scoreboard_init_main();
}

// --- The dump of a configuration test
#define show(...) ruk_error_log(RUK_NOTICE, __VA_ARGS__)
const char* text(const char* value) { return value ? value : "undefined"; }
const char* yes_or_no(int value) { return value ? "yes" : "no"; }

void show_priority(int priority)
{
    if (priority == RUK_PRIORITY_UNSET)
        show("\tprocess.priority = undefined");
    else
        show("\tprocess.priority = %d", priority);
}

void dump_pool(const ruk_pool_conf* conf)
{
    show("[%s]", text(conf->name));
    show("\tprefix = %s", text(conf->prefix));
    show("\tuser = %s", text(conf->user));
    show("\tgroup = %s", text(conf->group));
    show("\tlisten = %s", text(conf->listen_address));
    show("\tlisten.backlog = %d", conf->listen_backlog);
    show("\tlisten.acl_users = %s", text(conf->listen_acl_users));
    show("\tlisten.acl_groups = %s", text(conf->listen_acl_groups));
    show("\tlisten.owner = %s", text(conf->listen_owner));
    show("\tlisten.group = %s", text(conf->listen_group));
    show("\tlisten.mode = %s", text(conf->listen_mode));
    show("\tlisten.allowed_clients = %s", text(conf->listen_allowed_clients));
    show_priority(conf->process_priority);
    show("\tprocess.dumpable = %s", yes_or_no(conf->process_dumpable));
    show("\tpm = %s", conf->pm == RUK_PM_STATIC ? "static" : conf->pm == RUK_PM_DYNAMIC ? "dynamic" : "ondemand");
    show("\tpm.max_children = %d", conf->pm_max_children);
    show("\tpm.start_servers = %d", conf->pm_start_servers);
    show("\tpm.min_spare_servers = %d", conf->pm_min_spare_servers);
    show("\tpm.max_spare_servers = %d", conf->pm_max_spare_servers);
    show("\tpm.process_idle_timeout = %d", conf->pm_process_idle_timeout);
    show("\tpm.max_requests = %d", conf->pm_max_requests);
    show("\tpm.status_path = %s", text(conf->pm_status_path));
    show("\tpm.status_listen = %s", text(conf->pm_status_listen));
    show("\tping.path = %s", text(conf->ping_path));
    show("\tping.response = %s", text(conf->ping_response));
    show("\taccess.log = %s", text(conf->access_log));
    show("\taccess.format = %s", text(conf->access_format));
    show("\tslowlog = %s", text(conf->slowlog));
    show("\trequest_slowlog_timeout = %ds", conf->request_slowlog_timeout);
    show("\trequest_slowlog_trace_depth = %d", conf->request_slowlog_trace_depth);
    show("\trequest_terminate_timeout = %ds", conf->request_terminate_timeout);
    show("\trequest_terminate_timeout_track_finished = %s", yes_or_no(conf->request_terminate_timeout_track_finished));
    show("\trlimit_files = %d", conf->rlimit_files);
    show("\trlimit_core = %d", conf->rlimit_core);
    show("\tchroot = %s", text(conf->chroot));
    show("\tchdir = %s", text(conf->chdir));
    show("\tcatch_workers_output = %s", yes_or_no(conf->catch_workers_output));
    show("\tdecorate_workers_output = %s", yes_or_no(conf->decorate_workers_output));
    show("\tclear_env = %s", yes_or_no(conf->clear_env));
    show("\tsecurity.limit_extensions = %s", text(conf->security_limit_extensions));
    for (auto pair = conf->env; pair; pair = pair->next) show("\tenv[%s] = %s", pair->key, pair->value);
    for (auto pair = conf->qel_values; pair; pair = pair->next) show("\tqel_value[%s] = %s", pair->key, pair->value);
    for (auto pair = conf->qel_admin_values; pair; pair = pair->next) show("\tqel_admin_value[%s] = %s", pair->key, pair->value);
    show(" ");
}

void ruk_conf_dump()
{
    const ruk_global_conf_record& conf = ruk_global_conf;
    show("[global]");
    show("\tpid = %s", text(conf.pid_file));
    show("\terror_log = %s", text(conf.error_log));
    show("\tsyslog.ident = %s", text(conf.syslog_ident));
    show("\tsyslog.facility = %d", conf.syslog_facility);
    show("\tlog_buffering = %s", yes_or_no(conf.log_buffering));
    show("\tlog_level = %s", ruk_msg_level_name(ruk_globals.log_level));
    show("\tlog_limit = %d", conf.log_limit);
    show("\temergency_restart_interval = %ds", conf.emergency_restart_interval);
    show("\temergency_restart_threshold = %d", conf.emergency_restart_threshold);
    show("\tprocess_control_timeout = %ds", conf.process_control_timeout);
    show("\tprocess.max = %d", conf.process_max);
    show_priority(conf.process_priority);
    show("\tdaemonize = %s", yes_or_no(conf.daemonize));
    show("\trlimit_files = %d", conf.rlimit_files);
    show("\trlimit_core = %d", conf.rlimit_core);
    show("\tevents.mechanism = %s", ruk_event_backend_name());
    show("\tsystemd_interval = %ds", conf.systemd_interval / 1000);
    show(" ");
    for (const ruk_pool* pool = ruk_pools; pool; pool = pool->next)
        if (!pool->shared) dump_pool(pool->config);
}

/// 0 when the PID file names none.
int process_named_in(const char* path)
{
    char content[32] = "";
    const int file = open(path, O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
    const ssize_t length = file < 0 ? 0 : read(file, content, sizeof content - 1);
    if (file >= 0) close(file);
    return length > 0 ? atoi(content) : 0;
}

} // namespace

int ruk_conf_init_main(int test_level, int force_daemon)
{
    if (filled(ruk_globals.prefix) && !is_folder(ruk_globals.prefix)) {
        ruk_error_log(RUK_ERROR, "the global prefix '%s' does not exist or is not a directory", ruk_globals.prefix);
        return -1;
    }
    if (!ruk_globals.config_path) {
        int length = filled(ruk_globals.prefix) ? asprintf(&ruk_globals.config_path, "%s/etc/qel-ruk.conf", ruk_globals.prefix)
                                                : asprintf(&ruk_globals.config_path, "%s/ruk/qel-ruk.conf", QEL_CONFIG_DIR);
        if (length < 0) {
            ruk_globals.config_path = nullptr;
            ruk_error_log(RUK_ERROR | RUK_SYSTEM_ERROR, "spprintf() failed (ruk_globals.config)");
            return -1;
        }
    }
    if (ruk_conf_load_ini_file(ruk_globals.config_path) < 0) {
        ruk_error_log(RUK_ERROR, "failed to load configuration file '%s'", ruk_globals.config_path);
        return -1;
    }
    // The command line has the last word.
    if (filled(ruk_globals.pid_path)) {
        free(ruk_global_conf.pid_file);
        ruk_global_conf.pid_file = strdup(ruk_globals.pid_path);
    }
    if (!ruk_conf_post_process(force_daemon)) {
        ruk_error_log(RUK_ERROR, "failed to post process the configuration");
        return -1;
    }
    if (test_level) {
        if (test_level > 1) ruk_conf_dump();
        if (!would_start()) return -1;
        ruk_error_log(RUK_NOTICE, "configuration file %s test is successful\n", ruk_globals.config_path);
        ruk_globals.test_successful = 1;
        return -1;
    }
    return ruk_cleanup_register(RUK_END_ALL, ruk_conf_release, nullptr);
}

int ruk_conf_write_pid()
{
    const char* path = ruk_global_conf.pid_file;
    if (!path) return 0;
    const std::string digits = std::to_string(ruk_globals.master_pid);
    const int failure = ruk_globals.is_reload ? 0 : -1;
    if (ruk_globals.is_reload && process_named_in(path) == ruk_globals.master_pid) return 0; // a disk that is full now takes nothing away
    unlink(path);
    int file = open(path, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, S_IRUSR | S_IWUSR | S_IRGRP | S_IROTH);
    if (file < 0) {
        ruk_error_log(RUK_ERROR | RUK_SYSTEM_ERROR, "Unable to create the PID file (%s).", path);
        return failure;
    }
    const bool written = write(file, digits.data(), digits.size()) == static_cast<ssize_t>(digits.size());
    if (!written) ruk_error_log(RUK_ERROR | RUK_SYSTEM_ERROR, "Unable to write to the PID file.");
    close(file);
    return written ? 0 : failure;
}

int ruk_conf_unlink_pid()
{
    const char* path = ruk_global_conf.pid_file;
    if (!path) return 0;
    const int owner = process_named_in(path);
    const bool is_successors = owner && owner != ruk_globals.master_pid; // the port was free before this one's end
    if (is_successors || !unlink(path)) return 0;
    ruk_error_log(RUK_ERROR | RUK_SYSTEM_ERROR, "Unable to remove the PID file (%s).", path);
    return -1;
}
