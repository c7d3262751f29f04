/* Reading the configuration file: a [global] section, one section for each pool, and includes.

   Every line is parsed by itself, so no value spans lines. An option is one row of a table: its name, how its text is read, and its field. What
   the options demand of each other is checked afterwards, in validation.cpp. */
#include <glob.h>
#include <limits.h>
#include <stddef.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <strings.h>

#include <initializer_list>
#include <string>
#include <string_view>
#include <utility>

#include "Vorn/base/string.h"
#include "Vorn/language/ini.h"
#include "main/directives.h"
#include "sapi/ruk/ruk.h"

ruk_global_conf_record ruk_global_conf = {
    .syslog_facility = -1, .log_limit = 1024, .log_buffering = 1, .process_priority = RUK_PRIORITY_UNSET, .daemonize = 1, .systemd_interval = -1
};

namespace {

/// What is being read.
struct {
    ruk_pool* pool; // null in the global section
    char* include; // the pattern that the line names
    int depth;
    const char* file;
    int line;
} reading;

/// Logs what is wrong with the current line.
#define complain(format, ...) ruk_error_log(RUK_ERROR, "[%s:%d] " format, reading.file, reading.line __VA_OPT__(, ) __VA_ARGS__)

// --- How values are read. Null, or what is wrong.
using value_parser = const char* (*)(const char* text, void* field);
constexpr const char* pool_unknown = "Can't use '$pool' when the pool is not defined";

/// Every "$pool" becomes the current pool's name. False without a pool.
bool ruk_conf_subst_pool(char** text)
{
    constexpr std::string_view variable = "$pool";
    const char* name = reading.pool ? reading.pool->config->name : nullptr;
    std::string result = *text;
    for (size_t at = 0; (at = result.find(variable, at)) != result.npos; at += strlen(name)) {
        if (!name) return false;
        result.replace(at, variable.size(), name);
    }
    free(*text);
    *text = strdup(result.c_str());
    return true;
}

const char* ruk_conf_set_string(const char* text, void* field)
{
    char** string = static_cast<char**>(field);
    free(*string);
    if (!(*string = strdup(text))) return "ruk_conf_set_string(): strdup() failed";
    return ruk_conf_subst_pool(string) ? nullptr : pool_unknown;
}

/// The scanner has turned "yes", "on", "off" and their like into "1" and the empty text.
const char* ruk_conf_set_bool(const char* text, void* field)
{
    if (*text && strcmp(text, "1")) return "invalid boolean value";
    *static_cast<int*>(field) = *text != 0;
    return nullptr;
}

const char* ruk_conf_set_int(const char* text, void* field)
{
    const char* digits = text + (*text == '-');
    const long number = strtol(text, nullptr, 10); // at its own limit when the text is beyond
    if (digits[strspn(digits, "0123456789")] || number != static_cast<int>(number)) return "is not a valid number (greater or equal than zero)";
    *static_cast<int*>(field) = static_cast<int>(number);
    return nullptr;
}

const char* ruk_conf_set_seconds(const char* text, void* field)
{
    if (!*text) return "invalid time value";
    int unit;
    switch (text[strlen(text) - 1]) {
    case 'm': unit = 60; break;
    case 'h': unit = 3600; break;
    case 'd': unit = 86400; break;
    case 's':
    case '0' ... '9': unit = 1; break;
    default: return "unknown suffix used in time value";
    }
    const long number = strtol(text, nullptr, 10);
    if (number < 0 || number > INT_MAX / unit) return "invalid time value";
    *static_cast<int*>(field) = static_cast<int>(number) * unit;
    return nullptr;
}

struct named_value {
    const char* name;
    int value;
};

template <size_t count> const char* set_named(const named_value (&values)[count], const char* text, void* field, const char* message)
{
    for (const named_value& row : values) {
        if (strcasecmp(row.name, text)) continue;
        *static_cast<int*>(field) = row.value;
        return nullptr;
    }
    return message;
}

const char* ruk_conf_set_pm_mode(const char* text, void* field)
{
    constexpr named_value modes[] = { { "static", RUK_PM_STATIC }, { "dynamic", RUK_PM_DYNAMIC }, { "ondemand", RUK_PM_ONDEMAND } };
    return set_named(modes, text, field, "invalid process manager (static, dynamic or ondemand)");
}

const char* ruk_conf_set_level(const char* text, void* field)
{
    constexpr named_value levels[] = { { "debug", RUK_DEBUG }, { "notice", RUK_NOTICE }, { "warning", RUK_WARNING }, { "warn", RUK_WARNING },
        { "error", RUK_ERROR }, { "alert", RUK_ALERT } };
    return set_named(levels, text, field, "invalid value for 'log_level'");
}

const char* ruk_conf_set_facility(const char* text, void* field)
{
    const int facility = qel_syslog_facility(text);
    if (facility < 0) return "invalid value";
    *static_cast<int*>(field) = facility;
    return nullptr;
}

const char* ruk_conf_set_core_limit(const char* text, void* field)
{
    int value = -1;
    if (strcasecmp(text, "unlimited")) {
        if (const char* message = ruk_conf_set_int(text, &value)) return message;
        if (value < 0) return "must be greater than zero or 'unlimited'";
    }
    *static_cast<int*>(field) = value;
    return nullptr;
}

// --- The options
struct option {
    const char* name;
    value_parser parse;
    size_t field;
};

#define GLOBAL(name, kind, field)                                          \
    {                                                                      \
        name, ruk_conf_set_##kind, offsetof(ruk_global_conf_record, field) \
    }
constexpr option ruk_global_option_table[] = {
    GLOBAL("pid", string, pid_file),
    GLOBAL("error_log", string, error_log),
    GLOBAL("syslog.ident", string, syslog_ident),
    GLOBAL("syslog.facility", facility, syslog_facility),
    GLOBAL("log_buffering", bool, log_buffering),
    GLOBAL("log_level", level, log_level),
    GLOBAL("log_limit", int, log_limit),
    GLOBAL("emergency_restart_threshold", int, emergency_restart_threshold),
    GLOBAL("emergency_restart_interval", seconds, emergency_restart_interval),
    GLOBAL("process_control_timeout", seconds, process_control_timeout),
    GLOBAL("process.max", int, process_max),
    GLOBAL("process.priority", int, process_priority),
    GLOBAL("daemonize", bool, daemonize),
    GLOBAL("rlimit_files", int, rlimit_files),
    GLOBAL("rlimit_core", core_limit, rlimit_core),
    GLOBAL("events.mechanism", string, events_mechanism),
    GLOBAL("systemd_interval", seconds, systemd_interval),
};

#define POOL(name, kind, field)                                   \
    {                                                             \
        name, ruk_conf_set_##kind, offsetof(ruk_pool_conf, field) \
    }
constexpr option ruk_pool_option_table[] = {
    POOL("prefix", string, prefix),
    POOL("user", string, user),
    POOL("group", string, group),
    POOL("listen", string, listen_address),
    POOL("listen.backlog", int, listen_backlog),
    POOL("listen.acl_users", string, listen_acl_users),
    POOL("listen.acl_groups", string, listen_acl_groups),
    POOL("listen.owner", string, listen_owner),
    POOL("listen.group", string, listen_group),
    POOL("listen.mode", string, listen_mode),
    POOL("listen.allowed_clients", string, listen_allowed_clients),
    POOL("process.priority", int, process_priority),
    POOL("process.dumpable", bool, process_dumpable),
    POOL("pm", pm_mode, pm),
    POOL("pm.max_children", int, pm_max_children),
    POOL("pm.start_servers", int, pm_start_servers),
    POOL("pm.min_spare_servers", int, pm_min_spare_servers),
    POOL("pm.max_spare_servers", int, pm_max_spare_servers),
    POOL("pm.process_idle_timeout", seconds, pm_process_idle_timeout),
    POOL("pm.max_requests", int, pm_max_requests),
    POOL("pm.status_path", string, pm_status_path),
    POOL("pm.status_listen", string, pm_status_listen),
    POOL("ping.path", string, ping_path),
    POOL("ping.response", string, ping_response),
    POOL("access.log", string, access_log),
    POOL("access.format", string, access_format),
    POOL("slowlog", string, slowlog),
    POOL("request_slowlog_timeout", seconds, request_slowlog_timeout),
    POOL("request_slowlog_trace_depth", int, request_slowlog_trace_depth),
    POOL("request_terminate_timeout", seconds, request_terminate_timeout),
    POOL("request_terminate_timeout_track_finished", bool, request_terminate_timeout_track_finished),
    POOL("rlimit_files", int, rlimit_files),
    POOL("rlimit_core", core_limit, rlimit_core),
    POOL("chroot", string, chroot),
    POOL("chdir", string, chdir),
    POOL("catch_workers_output", bool, catch_workers_output),
    POOL("decorate_workers_output", bool, decorate_workers_output),
    POOL("clear_env", bool, clear_env),
    POOL("security.limit_extensions", string, security_limit_extensions),
    POOL("apparmor_hat", string, apparmor_hat),
};

template <size_t count> bool set_option(const option (&options)[count], void* record, const char* name, const char* value)
{
    for (const option& row : options) {
        if (strcasecmp(row.name, name)) continue;
        const char* message = row.parse(value, static_cast<char*>(record) + row.field);
        if (message) complain("unable to parse value for entry '%s': %s", row.name, message);
        return !message;
    }
    complain("unknown entry '%s'", name);
    return false;
}

// --- Lines
/// Puts an entry at the head of the list. Null, or what is wrong.
const char* ruk_conf_set_array(const char* key, const char* value, ruk_conf_pair** list, bool is_flag)
{
    int flag = 0;
    if (is_flag)
        if (const char* message = ruk_conf_set_bool(value, &flag)) return message;
    auto pair = static_cast<ruk_conf_pair*>(calloc(1, sizeof(ruk_conf_pair)));
    if (!pair) return "malloc() failed";
    const char* message = nullptr;
    if (!(pair->key = strdup(key)))
        message = "ruk_conf_set_array: strdup(key) failed";
    else if (!(pair->value = strdup(!is_flag ? value : flag ? "1" : "0")))
        message = "ruk_conf_set_array: strdup(value) failed";
    else if (!is_flag && !ruk_conf_subst_pool(&pair->value))
        message = pool_unknown;
    if (message) {
        free(pair->key);
        free(pair->value);
        free(pair);
        return message;
    }
    pair->next = *list;
    *list = pair;
    return nullptr;
}

bool read_section(const char* name)
{
    reading.pool = nullptr;
    if (!strcasecmp(name, "global")) return true;
    for (ruk_pool* pool = ruk_pools; pool; pool = pool->next) {
        if (!pool->config->name || strcasecmp(pool->config->name, name)) continue;
        reading.pool = pool; // a pool may go on in a later section or file
        return true;
    }
    ruk_pool_conf* conf = ruk_pool_conf_new();
    if (!conf) {
        complain("Unable to alloc a new WorkerPool for worker '%s'", name);
        return false;
    }
    if (!(conf->name = strdup(name))) complain("Unable to alloc memory for configuration name for worker '%s'", name);
    return conf->name;
}

bool read_entry(const char* name, const char* value)
{
    if (!value) {
        complain("value is NULL for a VORN_INI_PARSER_ENTRY");
        return false;
    }
    if (!strcmp(name, "include")) {
        if (reading.include) complain("two includes at the same time !");
        return !reading.include && (reading.include = strdup(value));
    }
    return reading.pool ? set_option(ruk_pool_option_table, reading.pool->config, name, value)
                        : set_option(ruk_global_option_table, &ruk_global_conf, name, value);
}

bool read_array_entry(const char* name, const char* key, const char* value)
{
    constexpr struct {
        const char* name;
        ruk_conf_pair* ruk_pool_conf::*list;
        bool is_flag, may_be_empty;
    } arrays[] = {
        { "env", &ruk_pool_conf::env, false, false },
        { "qel_value", &ruk_pool_conf::qel_values, false, true },
        { "qel_admin_value", &ruk_pool_conf::qel_admin_values, false, true },
        { "qel_flag", &ruk_pool_conf::qel_values, true, true },
        { "qel_admin_flag", &ruk_pool_conf::qel_admin_values, true, true },
    };
    if (!key || !*key) {
        complain("Misspelled  array ?");
        return false;
    }
    if (!reading.pool) {
        complain("Array are not allowed in the global section");
        return false;
    }
    for (const auto& row : arrays) {
        if (strcmp(row.name, name)) continue;
        if (!value || (!*value && !row.may_be_empty)) {
            complain("empty value");
            return false;
        }
        const char* message = ruk_conf_set_array(key, value, &(reading.pool->config->*row.list), row.is_flag);
        if (message) complain("error while parsing '%s[%s]' : %s", name, key, message);
        return !message;
    }
    complain("unknown directive '%s'", name);
    return false;
}

const char* text_of(const qval* value) { return value && value->type == QVAL_TYPE_STRING ? value->str->val : nullptr; }

void ruk_conf_ini_parser(qval* name, qval* value, qval* key, int kind, void* argument)
{
    auto failed = static_cast<bool*>(argument);
    if (!text_of(name) || *failed) return;
    switch (kind) {
    case VORN_INI_PARSER_ENTRY: *failed = !read_entry(text_of(name), text_of(value)); break;
    case VORN_INI_PARSER_SECTION: *failed = !read_section(text_of(name)); break;
    case VORN_INI_PARSER_POP_ENTRY: *failed = !read_array_entry(text_of(name), text_of(key), text_of(value)); break;
    default: complain("Unknown INI syntax"); *failed = true;
    }
}

/// Reads all files that the pattern matches.
bool ruk_conf_ini_parser_include(const char* pattern)
{
    glob_t matches = {};
    int status = glob(pattern, GLOB_ERR | GLOB_MARK, nullptr, &matches);
    bool done = true;
    if (status == GLOB_NOMATCH || (status == GLOB_ABORTED && errno == ENOENT)) {
        ruk_error_log(RUK_WARNING, "Nothing matches the include pattern '%s' from %s at line %d.", pattern, reading.file, reading.line);
    } else if (status) {
        ruk_error_log(RUK_ERROR | RUK_SYSTEM_ERROR, "Unable to globalize '%s' from %s at line %d.", pattern, reading.file, reading.line);
        done = false;
    }
    for (size_t i = 0; done && !status && i < matches.gl_pathc; i++) {
        const char* path = matches.gl_pathv[i];
        if (!*path || path[strlen(path) - 1] == '/') continue;
        done = ruk_conf_load_ini_file(path) >= 0;
        if (!done) ruk_error_log(RUK_ERROR, "Unable to include %s from %s at line %d", path, reading.file, reading.line);
    }
    globfree(&matches);
    return done;
}

/// One line, with its newline.
bool read_line(const char* line)
{
    bool failed = false;
    if (vorn_parse_ini_string(line, true, VORN_INI_SCANNER_NORMAL, ruk_conf_ini_parser, &failed)) {
        complain("syntax error");
        failed = true;
    }
    char* pattern = std::exchange(reading.include, nullptr);
    if (pattern && !failed) failed = ruk_evaluate_full_path(&pattern, nullptr, nullptr, false) || !ruk_conf_ini_parser_include(pattern);
    free(pattern);
    return !failed;
}

template <size_t count> void free_strings(const option (&options)[count], void* record)
{
    for (const option& row : options)
        if (row.parse == ruk_conf_set_string) free(std::exchange(*reinterpret_cast<char**>(static_cast<char*>(record) + row.field), nullptr));
}

} // namespace

int ruk_conf_load_ini_file(const char* path)
{
    if (!path || !*path) {
        ruk_error_log(RUK_ERROR, "configuration filename is empty");
        return -1;
    }
    FILE* file = fopen(path, "re");
    if (!file) {
        ruk_error_log(RUK_ERROR | RUK_SYSTEM_ERROR, "failed to open configuration file '%s'", path);
        return -1;
    }
    if (reading.depth >= 5) {
        ruk_error_log(RUK_ERROR, "failed to include more than 5 files recursively");
        fclose(file);
        return -1;
    }
    const char* outer_file = std::exchange(reading.file, path);
    int outer_line = std::exchange(reading.line, 0);
    reading.depth++;

    char* line = nullptr;
    size_t size = 0;
    bool done = true;
    for (ssize_t length; done && (length = getline(&line, &size, file)) > 0;) {
        reading.line++;
        if (line[0] == '\n') continue;
        const bool is_ended = line[length - 1] == '\n'; // the last one may not be
        done = read_line(is_ended ? line : (std::string(line) + '\n').c_str());
    }
    free(line);
    fclose(file);
    reading.depth--;
    reading.file = outer_file;
    reading.line = outer_line;
    return done ? 1 : -1;
}

ruk_pool_conf* ruk_pool_conf_new()
{
    ruk_pool* pool = ruk_pool_new();
    if (!pool) return nullptr;
    auto conf = static_cast<ruk_pool_conf*>(calloc(1, sizeof(ruk_pool_conf)));
    if (!conf) {
        free(pool);
        return nullptr;
    }
    conf->listen_backlog = 511;
    conf->pm_process_idle_timeout = 10;
    conf->process_priority = RUK_PRIORITY_UNSET;
    conf->clear_env = 1;
    conf->decorate_workers_output = 1;
    pool->config = conf;
    ruk_pool** end = &ruk_pools;
    while (*end) end = &(*end)->next;
    *end = pool;
    reading.pool = pool;
    return conf;
}

void ruk_pool_conf_free(ruk_pool_conf* conf)
{
    free(std::exchange(conf->name, nullptr));
    free_strings(ruk_pool_option_table, conf);
    for (ruk_conf_pair** list : { &conf->env, &conf->qel_admin_values, &conf->qel_values }) {
        while (ruk_conf_pair* pair = *list) {
            *list = pair->next;
            free(pair->key);
            free(pair->value);
            free(pair);
        }
    }
}

void ruk_conf_release(int, void*)
{
    free_strings(ruk_global_option_table, &ruk_global_conf);
    free(std::exchange(ruk_globals.config_path, nullptr));
    ruk_global_conf.log_limit = 1024;
}

int ruk_evaluate_full_path(char** path, ruk_pool* pool, const char* default_prefix, bool expand)
{
    constexpr char variable[] = "$prefix";
    constexpr size_t length = sizeof variable - 1;
    while (*path && **path != '/') {
        const char* prefix = pool && pool->config->prefix ? pool->config->prefix
            : ruk_globals.prefix                          ? ruk_globals.prefix
            : default_prefix                              ? default_prefix
                                                          : "/usr";
        const char* rest = *path;
        const char* found = expand ? strstr(rest, variable) : nullptr;
        if (found && found != rest) {
            ruk_error_log(RUK_ERROR, "'$prefix' must be use at the beginning of the value");
            return -1;
        }
        if (found) rest += length;
        char* full;
        bool only_prefix = found && !*rest;
        if (asprintf(&full, "%s%s%s", prefix, only_prefix ? "" : "/", rest) < 0) return -1;
        free(*path);
        *path = full;
        if (!pool) break;
        pool = nullptr; // a pool's prefix may be relative, too
    }
    return 0;
}
