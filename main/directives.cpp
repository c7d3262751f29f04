/* The core's ini directives: one table, in the order in which the information page lists them, and the handlers that need more than
   a field to write into. A text that is empty by default is "no value": nobody set it. */
#include "main/directives.h"

#include <stdlib.h>
#include <strings.h>
#include <syslog.h>

#include "Vorn/api/engine.h"
#include "Vorn/api/ini.h"
#include "Vorn/api/paths.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/string.h"
#include "main/errors.h"
#include "main/folders.h"
#include "main/globals.h"
#include "main/output.h"
#include "main/paths.h"
#include "main/sapi.h"
#include "main/services.h"

core_globals_record core_globals;
int (*qel_internal_encoding_changed)();

bool limits_error_log, limits_mail_log;

namespace {

#define HANDLER(name)                                                                                                                               \
    int name([[maybe_unused]] vorn_ini_entry* entry, [[maybe_unused]] vorn_string* value, [[maybe_unused]] void* arg1, [[maybe_unused]] void* arg2, \
        [[maybe_unused]] void* arg3, [[maybe_unused]] int stage)

bool is(const vorn_string* value, const char* word) { return value->len == strlen(word) && strcasecmp(value->val, word) == 0; }

// --- Errors

int display_mode(const vorn_string* value)
{
    if (!value || is(value, "on") || is(value, "yes") || is(value, "true") || is(value, "stdout")) return QEL_DISPLAY_ERRORS_STDOUT;
    if (is(value, "stderr")) return QEL_DISPLAY_ERRORS_STDERR;
    const int mode = atoi(value->val);
    return mode == 0 || mode == QEL_DISPLAY_ERRORS_STDERR ? mode : QEL_DISPLAY_ERRORS_STDOUT;
}

HANDLER(on_display_errors)
{
    core_globals.display_errors = uint8_t(display_mode(value));
    return 0;
}

void show_display_errors(vorn_ini_entry* entry, int kind)
{
    const vorn_string* value = kind == VORN_INI_DISPLAY_ORIG && entry->modified ? entry->saved_value : entry->value;
    auto front_end_is = [](const char* name) { return strcmp(sapi_module.name, name) == 0; };
    const char* text = "Off";
    switch (value ? display_mode(value) : 0) {
    case QEL_DISPLAY_ERRORS_STDOUT: text = front_end_is("cli") || front_end_is("cgi") ? "STDOUT" : "On"; break;
    case QEL_DISPLAY_ERRORS_STDERR: text = front_end_is("qeldbg") ? "On" : "STDERR"; break;
    }
    qel_printf("%s", text);
}

bool is_chosen_by_request(int stage) { return stage == VORN_INI_STAGE_RUNTIME || stage == VORN_INI_STAGE_PERDIR_FILE; }

/// Logs are files that the request writes: while it runs they stay where open_basedir allows.
bool is_allowed_log(const vorn_string* value, int stage)
{
    return !is_chosen_by_request(stage) || !value || !core_globals.open_basedir || !*core_globals.open_basedir
        || qel_check_open_basedir(value->val) == 0;
}

HANDLER(on_error_log)
{
    if (!(value && strcmp(value->val, "syslog") == 0) && !is_allowed_log(value, stage)) return -1;
    limits_error_log = is_chosen_by_request(stage);
    return OnUpdateString(entry, value, arg1, arg2, arg3, stage);
}

HANDLER(on_mail_log)
{
    if (!is_allowed_log(value, stage)) return -1;
    limits_mail_log = is_chosen_by_request(stage);
    return OnUpdateString(entry, value, arg1, arg2, arg3, stage);
}

HANDLER(on_mail_parameters) { return stage == VORN_INI_STAGE_PERDIR_FILE ? -1 : 0; }

HANDLER(on_syslog_facility)
{
    if (!value) return -1;
    const bool is_constant = strncmp(value->val, VORN_LITERAL("LOG_")) == 0;
    const char* name = value->val + (is_constant ? 4 : 0);
    for (const char* c = name; *c; c++)
        if (is_constant ? *c >= 'a' && *c <= 'z' : *c >= 'A' && *c <= 'Z') return -1;
    const int facility = strcmp(value->val, "security") == 0 ? LOG_AUTH : qel_syslog_facility(name);
    if (facility < 0) return -1;
    core_globals.syslog_facility = facility;
    return 0;
}

HANDLER(on_syslog_filter)
{
    static constexpr const char* filters[] = { "all", "no-ctrl", "ascii", "raw" };
    for (int filter = 0; value && filter < 4; filter++)
        if (strcmp(value->val, filters[filter]) == 0) {
            core_globals.syslog_filter = filter;
            return 0;
        }
    return -1;
}

// --- Numbers and limits

int store_precision(const vorn_string* value, int64_t& target)
{
    const int64_t precision = value ? strtoll(value->val, nullptr, 10) : 0;
    if (precision < -1) return -1;
    target = precision;
    return 0;
}
HANDLER(on_precision) { return store_precision(value, executor_globals.precision); }
HANDLER(on_serialize_precision) { return store_precision(value, core_globals.serialize_precision); }

HANDLER(vorn_on_set_memory_limit)
{
    const int64_t limit = value ? vorn_ini_size(entry, value, stage) : int64_t(1) << 30;
    if (vorn_set_memory_limit_ex(size_t(limit)) != 0 && stage != VORN_INI_STAGE_DEACTIVATE) {
        vorn_error(E_WARNING, "Failed to set memory limit to %zd bytes (Current memory usage is %zd bytes)", ssize_t(limit),
            ssize_t(vorn_memory_usage(true)));
        return -1;
    }
    core_globals.memory_limit = limit;
    return 0;
}

HANDLER(on_max_execution_time)
{
    const int64_t seconds = value ? strtoll(value->val, nullptr, 10) : 0;
    if (stage == VORN_INI_STAGE_STARTUP) {
        executor_globals.timeout_seconds = seconds;
        return 0;
    }
    vorn_unset_timeout();
    executor_globals.timeout_seconds = seconds;
    if (stage != VORN_INI_STAGE_DEACTIVATE) vorn_set_timeout(seconds, false);
    return 0;
}

// --- Texts that end up in headers, and encodings

bool fits_header(const vorn_string* value) { return !value || (strlen(value->val) == value->len && !strpbrk(value->val, "\r\n")); }

HANDLER(on_encoding)
{
    OnUpdateString(entry, value, arg1, arg2, arg3, stage);
    if (qel_internal_encoding_changed) qel_internal_encoding_changed();
    return 0;
}
HANDLER(on_default_charset) { return fits_header(value) ? on_encoding(entry, value, arg1, arg2, arg3, stage) : -1; }
HANDLER(on_default_mimetype) { return fits_header(value) ? OnUpdateString(entry, value, arg1, arg2, arg3, stage) : -1; }

// --- The table

constexpr int all = VORN_INI_ALL, folder = VORN_INI_PERDIR | VORN_INI_SYSTEM, sys = VORN_INI_SYSTEM;

#define FLAG(name, value, modifiable, member) VORN_INI_BOOLEAN(name, value, modifiable, member, core_globals)
#define NUMBER(name, value, modifiable, member) VORN_INI_FIELD(name, value, modifiable, OnUpdateLong, member, core_globals)
#define COUNT(name, value, modifiable, member) VORN_INI_FIELD(name, value, modifiable, OnUpdateLongGEZero, member, core_globals)
#define TEXT(name, value, modifiable, member) VORN_INI_FIELD(name, value, modifiable, OnUpdateString, member, core_globals)
#define NEEDED_TEXT(name, value, modifiable, member) VORN_INI_FIELD(name, value, modifiable, OnUpdateStringUnempty, member, core_globals)
#define OWN(name, value, modifiable, handler) VORN_INI_ROW(name, value, modifiable, handler, nullptr)
#define COLOUR(name, value) VORN_INI_ROW(name, value, all, nullptr, vorn_ini_color_displayer_cb)

const vorn_ini_entry_def directives[] = {
    COLOUR("highlight.comment", "#FF8000"),
    COLOUR("highlight.default", "#0000BB"),
    COLOUR("highlight.html", "#000000"),
    COLOUR("highlight.keyword", "#007700"),
    COLOUR("highlight.string", "#DD0000"),

    VORN_INI_ROW("display_errors", "1", all, on_display_errors, show_display_errors),
    FLAG("display_startup_errors", "1", all, display_startup_errors),
    FLAG("enable_dl", "1", sys, enable_dl),
    FLAG("expose_qel", "1", sys, expose_qel),
    TEXT("docref_root", nullptr, all, docref_root),
    TEXT("docref_ext", nullptr, all, docref_ext),
    FLAG("html_errors", "1", all, html_errors),
    FLAG("xmlrpc_errors", "0", sys, xmlrpc_errors),
    NUMBER("xmlrpc_error_number", "0", all, xmlrpc_error_number),
    NUMBER("max_input_time", "-1", folder, max_input_time),
    FLAG("ignore_user_abort", "0", all, ignore_user_abort),
    FLAG("implicit_flush", "0", all, implicit_flush),
    FLAG("log_errors", "0", all, log_errors),
    NUMBER("log_errors_max_len", "1024", all, log_errors_max_len),
    FLAG("ignore_repeated_errors", "0", all, ignore_repeated_errors),
    FLAG("ignore_repeated_source", "0", all, ignore_repeated_source),
    FLAG("report_memleaks", "1", all, report_memleaks),
    FLAG("report_vorn_debug", "0", all, report_vorn_debug),
    NUMBER("output_buffering", "0", folder, output_buffering),
    TEXT("output_handler", nullptr, folder, output_handler),
    FLAG("register_argc_argv", "1", folder, register_argc_argv),
    FLAG("auto_globals_jit", "1", folder, auto_globals_jit),
    VORN_INI_BOOLEAN("short_open_tag", "1", folder, short_tags, compiler_globals),

    TEXT("unserialize_callback_func", nullptr, all, unserialize_callback_func),
    OWN("serialize_precision", "-1", all, on_serialize_precision),
    NEEDED_TEXT("arg_separator.output", "&", all, arg_separator_output),
    NEEDED_TEXT("arg_separator.input", "&", folder, arg_separator_input),
    TEXT("auto_append_file", nullptr, folder, auto_append_file),
    TEXT("auto_prepend_file", nullptr, folder, auto_prepend_file),
    TEXT("doc_root", nullptr, sys, doc_root),
    VORN_INI_FIELD("default_charset", "UTF-8", all, on_default_charset, default_charset, sapi_globals),
    VORN_INI_FIELD("default_mimetype", "text/html", all, on_default_mimetype, default_mimetype, sapi_globals),
    VORN_INI_FIELD("internal_encoding", nullptr, all, on_encoding, internal_encoding, core_globals),
    VORN_INI_FIELD("input_encoding", nullptr, all, on_encoding, input_encoding, core_globals),
    VORN_INI_FIELD("output_encoding", nullptr, all, on_encoding, output_encoding, core_globals),
    VORN_INI_FIELD("error_log", nullptr, all, on_error_log, error_log, core_globals),
    NEEDED_TEXT("extension_dir", QEL_EXTENSION_DIR, sys, extension_dir),
    TEXT("sys_temp_dir", nullptr, sys, sys_temp_dir),
    NEEDED_TEXT("include_path", QEL_DEFAULT_INCLUDE_PATH, all, include_path),
    OWN("max_execution_time", "30", all, on_max_execution_time),
    VORN_INI_FIELD("open_basedir", nullptr, all, qel_on_open_basedir, open_basedir, core_globals),

    FLAG("file_uploads", "1", sys, file_uploads),
    NUMBER("upload_max_filesize", "2M", folder, upload_max_filesize),
    VORN_INI_FIELD("post_max_size", "8M", folder, OnUpdateLong, post_max_size, sapi_globals),
    TEXT("upload_tmp_dir", nullptr, sys, upload_tmp_dir),
    COUNT("max_input_nesting_level", "64", folder, max_input_nesting_level),
    COUNT("max_input_vars", "1000", folder, max_input_vars),

    TEXT("user_dir", nullptr, sys, user_dir),
    TEXT("variables_order", "EGPCS", folder, variables_order),
    TEXT("request_order", nullptr, folder, request_order),
    TEXT("error_append_string", nullptr, all, error_append_string),
    TEXT("error_prepend_string", nullptr, all, error_prepend_string),

    OWN("SMTP", "localhost", all, nullptr),
    OWN("smtp_port", "25", all, nullptr),
    FLAG("mail.add_x_header", "0", folder, mail_x_header),
    VORN_INI_FIELD("mail.log", nullptr, folder, on_mail_log, mail_log, core_globals),
    OWN("browscap", nullptr, sys, qel_on_browscap),
    OWN("memory_limit", "128M", all, vorn_on_set_memory_limit),
    OWN("precision", "14", all, on_precision),
    OWN("sendmail_from", nullptr, all, nullptr),
    OWN("sendmail_path", "/usr/sbin/sendmail -t -i", sys, nullptr),
    OWN("mail.force_extra_parameters", nullptr, folder, on_mail_parameters),
    OWN("disable_functions", nullptr, sys, nullptr),
    OWN("disable_classes", nullptr, sys, nullptr),
    OWN("max_file_uploads", "20", folder, nullptr),

    FLAG("allow_url_fopen", "1", sys, allow_url_fopen),
    FLAG("allow_url_include", "0", sys, allow_url_include),
    FLAG("enable_post_data_reading", "1", folder, enable_post_data_reading),
    VORN_INI_FIELD("realpath_cache_size", "4096K", sys, OnUpdateLong, cache_limit, virtual_cwd_globals),
    VORN_INI_FIELD("realpath_cache_ttl", "120", sys, OnUpdateLong, cache_ttl, virtual_cwd_globals),
    TEXT("user_ini.filename", ".user.ini", sys, user_ini_filename),
    NUMBER("user_ini.cache_ttl", "300", sys, user_ini_cache_ttl),
    VORN_INI_FIELD("hard_timeout", "2", sys, OnUpdateLong, hard_timeout, executor_globals),
    OWN("syslog.facility", "LOG_USER", sys, on_syslog_facility),
    TEXT("syslog.ident", "qel", sys, syslog_ident),
    OWN("syslog.filter", "no-ctrl", all, on_syslog_filter),
    {},
};

const char* first_encoding(const char* own)
{
    if (own && *own) return own;
    return sapi_globals.default_charset && *sapi_globals.default_charset ? sapi_globals.default_charset : "UTF-8";
}

} // namespace

int qel_syslog_facility(const char* name)
{
    static constexpr struct {
        const char* name;
        int facility;
    } facilities[] = { { "auth", LOG_AUTH }, { "authpriv", LOG_AUTHPRIV }, { "cron", LOG_CRON }, { "daemon", LOG_DAEMON }, { "ftp", LOG_FTP },
        { "kern", LOG_KERN }, { "lpr", LOG_LPR }, { "mail", LOG_MAIL }, { "news", LOG_NEWS }, { "syslog", LOG_SYSLOG }, { "user", LOG_USER },
        { "uucp", LOG_UUCP }, { "local0", LOG_LOCAL0 }, { "local1", LOG_LOCAL1 }, { "local2", LOG_LOCAL2 }, { "local3", LOG_LOCAL3 },
        { "local4", LOG_LOCAL4 }, { "local5", LOG_LOCAL5 }, { "local6", LOG_LOCAL6 }, { "local7", LOG_LOCAL7 } };
    for (const auto& row : facilities)
        if (strcasecmp(name, row.name) == 0) return row.facility;
    return -1;
}

void qel_register_core_directives() { vorn_register_ini_entries(directives, 0); }

const char* qel_get_internal_encoding() { return first_encoding(core_globals.internal_encoding); }
const char* qel_get_input_encoding() { return first_encoding(core_globals.input_encoding); }
const char* qel_get_output_encoding() { return first_encoding(core_globals.output_encoding); }
