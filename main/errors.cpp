/* What happens to an error once nobody in the script has dealt with it: shown on the page, logged, turned into an exception, or the
   end of the request. And the messages of built-ins, which begin with the function and can link to its page in the manual.

   On an HTML page every message is escaped, because keys and names in it come from outside; what a script wrote itself (E_USER_…) may hold
   markup and is left alone. Those of the docref family are escaped when they are made, because of their links, and because scripts print what
   their error handlers get. Logs and exceptions have the plain text. */
#include "main/errors.h"

#include <errno.h>
#include <fcntl.h>
#include <stdio.h>
#include <stdlib.h>
#include <syslog.h>
#include <time.h>
#include <unistd.h>

#include <initializer_list>
#include <utility>

#include "Vorn/api/backtrace.h"
#include "Vorn/api/classes.h"
#include "Vorn/api/engine.h"
#include "Vorn/api/ini.h"
#include "Vorn/api/print.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/owned.h"
#include "Vorn/objects/exceptions.h"
#include "Vorn/objects/store.h"
#include "main/basedir.h"
#include "main/directives.h"
#include "main/globals.h"
#include "main/lifecycle.h"
#include "main/output.h"
#include "main/paths.h"
#include "main/services.h"

namespace {

constexpr int warnings = E_WARNING | E_CORE_WARNING | E_COMPILE_WARNING | E_USER_WARNING;
constexpr int written_by_scripts = E_USER_ERROR | E_USER_WARNING | E_USER_NOTICE | E_USER_DEPRECATED;

/// The message that qel_verror is raising for an HTML page, if it is for one, and its plain text.
struct {
    vorn_string *markup, *plain;
} raised;

vorn_string* plain_text_of(vorn_string* message) { return message == raised.markup ? raised.plain : message; }

struct error_class {
    const char* label;
    int priority;
};
error_class class_of(int type)
{
    switch (type) {
#define CASE(name, value, label, priority) \
    case name: return { label, priority };
        VORN_ERROR_TYPES(CASE)
#undef CASE
    default: return { "Unknown error", LOG_NOTICE };
    }
}

const char* or_empty(const char* text) { return text ? text : ""; }

bool front_end_is(std::initializer_list<const char*> names)
{
    for (const char* name : names)
        if (sapi_module.name && strcmp(sapi_module.name, name) == 0) return true;
    return false;
}

string_ref escape(const vorn_string* text)
{
    const auto with = [text](int flags) {
        auto* bytes = reinterpret_cast<const unsigned char*>(text->val);
        return string_ref(qel_escape_html_entities_ex(bytes, text->len, 0, ENT_QUOTES | flags, core_globals.internal_encoding, true, true));
    };
    string_ref escaped = with(ENT_SUBSTITUTE);
    return escaped->len ? std::move(escaped) : with(ENT_IGNORE);
}

// --- The last error. It can outlive the request's memory, so it does not lie there.

bool repeats_last_error(const char* file, uint32_t line, const vorn_string* message)
{
    if (!core_globals.ignore_repeated_errors || !core_globals.last_error_message) return false;
    if (!vorn_string_equals(core_globals.last_error_message, message)) return false;
    return core_globals.ignore_repeated_source
        || (uint32_t(core_globals.last_error_lineno) == line && strcmp(or_empty(core_globals.last_error_file), file) == 0);
}

void remember(int type, const char* file, uint32_t line, const vorn_string* message)
{
    qel_clear_last_error();
    core_globals.last_error_type = type;
    core_globals.last_error_message = vorn_string_init(message->val, message->len, true);
    core_globals.last_error_file = vorn_strndup(file, strlen(file));
    core_globals.last_error_lineno = int32_t(line);
}

// --- Showing and logging

void log(const error_class& kind, const char* file, uint32_t line, const vorn_string* message)
{
    char* text;
    vorn_spprintf(&text, 0, "QEL %s:  %s in %s on line %u", kind.label, message->val, file, line);
    qel_log_err_with_severity(text, kind.priority);
    _efree(text);
}

void display(int type, const error_class& kind, const char* file, uint32_t line, const vorn_string* message)
{
    const char *prepend = or_empty(core_globals.error_prepend_string), *append = or_empty(core_globals.error_append_string);
    if (core_globals.xmlrpc_errors || core_globals.html_errors) {
        const bool is_meant = message == raised.markup || (type & written_by_scripts && !core_globals.xmlrpc_errors);
        const string_ref escaped = is_meant ? string_ref() : escape(message);
        const char* text = escaped ? escaped->val : message->val;
        if (core_globals.xmlrpc_errors)
            qel_printf("<?xml version=\"1.0\"?><methodResponse><fault><value><struct><member><name>faultCode</name><value><int>%ld</int></value>"
                       "</member><member><name>faultString</name><value><string>%s:%s in %s on line %u</string></value></member></struct></value>"
                       "</fault></methodResponse>",
                core_globals.xmlrpc_error_number, kind.label, text, file, line);
        else
            qel_printf("%s<br />\n<b>%s</b>:  %s in <b>%s</b> on line <b>%u</b><br />\n%s", prepend, kind.label, text, file, line, append);
    } else if (core_globals.display_errors == QEL_DISPLAY_ERRORS_STDERR && front_end_is({ "cli", "cgi", "qeldbg" })) {
        fprintf(stderr, "%s: %s in %s on line %u\n", kind.label, message->val, file, line);
        fflush(stderr);
    } else
        qel_printf("%s\n%s: %s in %s on line %u\n%s", prepend, kind.label, message->val, file, line, append);
}

void report(int type, const char* file, uint32_t line, vorn_string* message)
{
    const bool initialized = qel_get_module_initialized();
    if (!(type & (executor_globals.error_reporting | E_CORE_ERROR | E_CORE_WARNING))) return;
    const error_class kind = class_of(type);
    const bool show_at_startup = core_globals.display_startup_errors && core_globals.display_errors;
    if (core_globals.log_errors || (!initialized && !show_at_startup)) log(kind, file, line, plain_text_of(message));
    const bool running = initialized && !core_globals.during_request_startup;
    if (core_globals.display_errors && (running || core_globals.display_startup_errors)) display(type, kind, file, line, message);
}

void end_request(int type)
{
    const bool initialized = qel_get_module_initialized();
    const int plain_type = type & E_ALL;
    if (plain_type == E_CORE_ERROR && !initialized) exit(-2);
    executor_globals.exit_status = 255;
    if (!initialized) return;
    if (!core_globals.display_errors && !sapi_globals.headers_sent && sapi_globals.headers.http_response_code == 200) {
        constexpr char status[] = "HTTP/1.0 500 Internal Server Error";
        sapi_header_line line = { status, sizeof status - 1, 0 };
        sapi_header_op(SAPI_HEADER_REPLACE, &line);
    }
    if (type & E_NO_BAILOUT) return;
    vorn_set_memory_limit(size_t(core_globals.memory_limit));
    vorn_objects_store_mark_destructed(&executor_globals.objects_store);
    vorn_bailout();
}

// --- Messages with their origin

struct origin {
    string_ref text; // "function(parameters)", or a word
    bool is_function;
};

/// `name` and `class_name` are those of the manual's page.
origin find_origin(const char* parameters, const char** class_name, const char** name)
{
    *class_name = "";
    *name = nullptr;
    if (qel_during_module_startup()) return { string_ref(vorn_string_from_text("QEL Startup")), false };
    if (qel_during_module_shutdown()) return { string_ref(vorn_string_from_text("QEL Shutdown")), false };
    const char* separator = "";
    if (const vorn_string* include = vorn_include_name(executor_globals.current_execute_data)) {
        *name = include->val;
    } else {
        *name = get_active_function_name();
        if (*name && **name) *class_name = get_active_class_name(&separator);
    }
    if (!*name || !**name) return { string_ref(vorn_string_from_text("Unknown")), false };
    return { string_ref(vorn_strpprintf(0, "%s%s%s(%s)", *class_name, separator, *name, parameters)), true };
}

/// "function.str-replace", "datetime.format"
char* manual_page(const char* class_name, const char* name)
{
    char* page;
    while (*name == '_') name++;
    vorn_spprintf(&page, 0, "%s.%s", *class_name ? class_name : "function", name);
    for (char* c = page; *c; c++) *c = *c == '_' ? '-' : vorn_tolower_ascii(*c);
    return page;
}

vorn_string* link_to_manual(const vorn_string* origin, const char* page, const char* text)
{
    const char* anchor = strchr(page, '#');
    if (!anchor) anchor = "";
    if (strncmp(page, VORN_LITERAL("http://")) == 0) return vorn_strpprintf(0, "%s [<a href='%s'>%s</a>]: %s", origin->val, page, page, text);
    char* target;
    vorn_spprintf(&target, 0, "%.*s%s", *anchor ? int(anchor - page) : int(strlen(page)), page, or_empty(core_globals.docref_ext));
    vorn_string* message
        = vorn_strpprintf(0, "%s [<a href='%s%s%s'>%s</a>]: %s", origin->val, core_globals.docref_root, target, anchor, target, text);
    _efree(target);
    return message;
}

} // namespace

void qel_clear_last_error()
{
    if (core_globals.last_error_message) vorn_string_release(core_globals.last_error_message);
    free(core_globals.last_error_file);
    core_globals.last_error_message = nullptr;
    core_globals.last_error_file = nullptr;
    core_globals.last_error_type = core_globals.last_error_lineno = 0;
}

void qel_error_cb(int type, const char* file, uint32_t line, vorn_string* message)
{
    const int plain_type = type & E_ALL;
    const bool news = !repeats_last_error(file, line, message);
    if (executor_globals.error_handling == VORN_ERRORS_THROW && plain_type & warnings) {
        if (!executor_globals.exception) vorn_throw_error_exception(executor_globals.exception_class, plain_text_of(message), 0, plain_type);
        return;
    }
    if (news) {
        remember(plain_type, file, line, message);
        if (core_globals.log_errors || core_globals.display_errors || !qel_get_module_initialized()) report(plain_type, file, line, message);
    }
    if (plain_type & VORN_FATAL_ERRORS) end_request(type);
}

void qel_verror(const char* docref, const char* parameters, int type, const char* format, va_list arguments)
{
    const char *class_name, *name;
    string_ref text(vorn_vstrpprintf(0, format, arguments));
    origin source = find_origin(parameters, &class_name, &name);
    const string_ref plain(vorn_strpprintf(0, "%s: %s", source.text->val, text->val));
    string_ref markup;
    if (core_globals.html_errors && source.is_function && core_globals.docref_root && *core_globals.docref_root) {
        char* page = docref && *docref != '#' ? _estrdup(docref) : manual_page(class_name, name);
        if (docref && *docref == '#') {
            char* with_anchor;
            vorn_spprintf(&with_anchor, 0, "%s%s", page, docref);
            _efree(page);
            page = with_anchor;
        }
        markup = string_ref(link_to_manual(escape(source.text), page, escape(text)->val));
        _efree(page);
    } else if (core_globals.html_errors)
        markup = escape(plain);
    text = string_ref(); // some take a file's whole content for its name, and an error handler wants memory, too
    source.text = string_ref();
    temporarily raising(raised, { markup, plain });
    vorn_error_zstr(type, markup ? markup : plain);
}

#define RAISE(docref, parameters)                            \
    va_list arguments;                                       \
    va_start(arguments, format);                             \
    qel_verror(docref, parameters, type, format, arguments); \
    va_end(arguments)

void qel_error_docref(const char* docref, int type, const char* format, ...) { RAISE(docref, ""); }
void qel_error_docref1(const char* docref, const char* parameter, int type, const char* format, ...) { RAISE(docref, parameter); }
void qel_error_docref2(const char* docref, const char* parameter1, const char* parameter2, int type, const char* format, ...)
{
    char* parameters;
    vorn_spprintf(&parameters, 0, "%s,%s", parameter1, parameter2);
    RAISE(docref, parameters);
    _efree(parameters);
}
#undef RAISE

namespace {

bool append_to_log_file(const char* path, const char* message)
{
    constexpr int flags = O_CREAT | O_APPEND | O_WRONLY | O_CLOEXEC;
    const int descriptor = limits_error_log ? basedir::open(path, flags, 0644) : open(path, flags, 0644);
    if (descriptor < 0) return false;
    at_scope_end close_it([=] { close(descriptor); });
    constexpr char format[] = "d-M-Y H:i:s e";
    vorn_string* stamp = qel_format_date(format, sizeof format - 1, time(nullptr), true);
    char* line;
    const size_t length = vorn_spprintf(&line, 0, "[%s] %s\n", stamp->val, message);
    vorn_string_release(stamp);
    const ssize_t written = write(descriptor, line, length); // one call: lines of several processes do not mix
    _efree(line);
    return written == ssize_t(length);
}

} // namespace

void qel_log_err_with_severity(const char* message, int syslog_priority)
{
    if (core_globals.in_error_log) return;
    temporarily logging(core_globals.in_error_log, true);
    const int saved_errno = errno;
    const char* target = core_globals.error_log;
    bool done = false;
    if (target && strcmp(target, "syslog") == 0) {
        qel_syslog(syslog_priority, "%s", message);
        done = true;
    } else if (target && *target)
        done = append_to_log_file(target, message);
    if (!done && sapi_module.log_message) sapi_module.log_message(message, syslog_priority);
    errno = saved_errno;
}

void qel_engine_message_handler(int64_t message, const void* data)
{
    const char* include_path = or_empty(core_globals.include_path);
    if (message == VORN_MESSAGE_MEMORY_LEAKS_IN_SCRIPT) {
        char stamp[32] = "null";
        const time_t now = time(nullptr);
        tm local;
        if (localtime_r(&now, &local)) strftime(stamp, sizeof stamp, "%a %b %e %H:%M:%S %Y", &local);
        fprintf(stderr, "[%s]  Script:  '%s'\n", stamp, sapi_globals.request.path_translated ? sapi_globals.request.path_translated : "-");
        return;
    }
    if (message < VORN_MESSAGE_FAILED_INCLUDE || message > VORN_MESSAGE_FAILED_HIGHLIGHT) return;
    char* name = qel_strip_url_passwd(_estrdup(static_cast<const char*>(data)));
    switch (message) {
    case VORN_MESSAGE_FAILED_INCLUDE:
        qel_error_docref("function.include", E_WARNING, "Failed opening '%s' for inclusion (include_path='%s')", name, include_path);
        break;
    case VORN_MESSAGE_FAILED_REQUIRE: vorn_throw_error(nullptr, "Failed opening required '%s' (include_path='%s')", name, include_path); break;
    case VORN_MESSAGE_FAILED_HIGHLIGHT: qel_error_docref(nullptr, E_WARNING, "Failed opening '%s' for highlighting", name); break;
    }
    _efree(name);
}

void _qel_emit_fd_setsize_warning(int highest_descriptor)
{
    constexpr int size = 1024;
    qel_error_docref(nullptr, E_WARNING,
        "You MUST recompile QEL with a larger value of FD_SETSIZE.\n"
        "It is set to %d, but you have descriptors numbered at least as high as %d.\n"
        " --enable-fd-setsize=%d is recommended, but you may want to set it\n"
        "to equal the maximum number of open files supported by your system,\n"
        "in order to avoid seeing this error again at a later date.",
        size, highest_descriptor, (highest_descriptor + size) & ~(size - 1));
}
