/* mail(): hands messages to the program that the "sendmail_path" setting names, on its standard input.

   Line breaks decide where a header ends, so none may come in with a value: recipient and subject lose theirs, the headers of an array are
   refused, and a whole block must at least not end before its end. */
#include <ctype.h>
#include <stdio.h>
#include <string.h>
#include <syslog.h>
#include <time.h>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/classes.h"
#include "Vorn/api/function.h"
#include "Vorn/api/ini.h"
#include "Vorn/api/parse.h"
#include "Vorn/api/print.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/operators.h"
#include "Vorn/base/owned.h"
#include "Vorn/base/smart_str.h"
#include "ext/standard/commands/commands.h"
#include "ext/standard/core/core.h"
#include "ext/standard/core/info.h"
#include "ext/standard/strings/strings.h"
#include "main/directives.h"
#include "main/errors.h"
#include "main/globals.h"
#include "main/processes.h"
#include "main/streams/stream.h"

namespace {

const char* setting(const char* name) { return vorn_ini_string_ex(name, strlen(name), 0, nullptr); }

// --- Headers

/// Behind a line break a header only goes on when the next line begins with a blank. `at` stands at the break and moves to its last byte.
bool is_folded(const char*& at)
{
    const char* next = at + (at[0] == '\r' && at[1] == '\n');
    if (*next != '\n' || (next[1] != ' ' && next[1] != '\t')) return false;
    at = next;
    return true;
}

bool is_header_name(const vorn_string* name)
{
    for (size_t i = 0; i < name->len; i++)
        if (name->val[i] < 33 || name->val[i] > 126 || name->val[i] == ':') return false;
    return true;
}

bool is_header_value(const vorn_string* value)
{
    const char* end = value->val + value->len;
    for (const char* at = value->val; at < end; at++)
        if (!*at || ((*at == '\r' || *at == '\n') && !is_folded(at))) return false;
    return true;
}

void add_header(smart_str* block, const vorn_string* name, const vorn_string* value)
{
    if (!is_header_name(name))
        vorn_value_error("Header name \"%s\" contains invalid characters", name->val);
    else if (!is_header_value(value))
        vorn_value_error("Header \"%s\" has invalid format, or contains invalid characters", name->val);
    else {
        smart_str_append(block, name);
        smart_str_appends(block, ": ");
        smart_str_append(block, value);
        smart_str_appends(block, "\r\n");
    }
}

void add_headers(smart_str* block, const vorn_string* name, const vorn_array* values)
{
    for (const auto& [h, key, value] : followed_elements(values)) {
        const qval* text = qval_deref(value);
        if (key)
            vorn_type_error("Header \"%s\" must only contain numeric keys, \"%s\" found", name->val, key->val);
        else if (text->type != QVAL_TYPE_STRING)
            vorn_type_error("Header \"%s\" must only contain values of type string, %s found", name->val, vorn_qval_type_name(text));
        else
            add_header(block, name, text->str);
        if (executor_globals.exception) return;
    }
}

void add_entry(smart_str* block, const vorn_string* name, const qval* value)
{
    constexpr const char* single[] = { "orig-date", "from", "sender", "reply-to", "cc", "bcc", "message-id", "references", "in-reply-to" };
    const auto is = [name](const char* other) { return vorn_string_equals_bytes_ci(name, other, strlen(other)); };
    if (is("to")) return vorn_value_error("The additional headers cannot contain the \"To\" header");
    if (is("subject")) return vorn_value_error("The additional headers cannot contain the \"Subject\" header");
    if (value->type == QVAL_TYPE_STRING) return add_header(block, name, value->str);
    if (value->type != QVAL_TYPE_ARRAY)
        return vorn_type_error("Header \"%s\" must be of type array|string, %s given", name->val, vorn_qval_type_name(value));
    for (const char* other : single)
        if (is(other)) return vorn_type_error("Header \"%s\" must be of type string, array given", other);
    add_headers(block, name, value->arr);
}

/// An empty line inside would end the headers early.
bool is_header_block(const char* at)
{
    if (*at < 33 || *at > 126 || *at == ':') return false;
    for (; *at; at++) {
        if (*at != '\r' && *at != '\n') continue;
        if (at[0] == '\r' && at[1] == '\n') at++;
        if (!at[1] || at[1] == '\r' || at[1] == '\n') return false;
    }
    return true;
}

/// One line without blanks at its end: control characters become spaces, folded lines stay.
vorn_string* one_line(const char* text)
{
    size_t length = text ? strlen(text) : 0;
    while (length && isspace(static_cast<unsigned char>(text[length - 1]))) length--;
    vorn_string* line = vorn_string_init(text ? text : "", length, false);
    for (char *at = line->val, *end = at + length; at < end; at++) {
        const char* fold = at;
        if (*at == '\r' && is_folded(fold)) {
            at += fold - at;
            while (at + 1 < end && (at[1] == ' ' || at[1] == '\t')) at++;
        } else if (iscntrl(static_cast<unsigned char>(*at)))
            *at = ' ';
    }
    return line;
}

// --- Sending

void log_message(const char* to, const char* headers, const char* subject)
{
    const char* target = core_globals.mail_log;
    if (!target || !*target) return;
    const string_ref line(vorn_strpprintf(0, "mail() on [%s:%d]: To: %s -- Headers: %s -- Subject: %s", vorn_get_executed_filename(),
        int(vorn_get_executed_lineno()), to, headers, subject));
    for (char* at = line->val; *at; at++)
        if (*at == '\r' || *at == '\n') *at = ' ';
    if (strcmp(target, "syslog") == 0)
        qel_syslog(LOG_NOTICE, "%s", line->val);
    else if (qel_stream* log = _qel_stream_open_wrapper_ex(
                 target, "a", QEL_OPEN_REPORT_ERRORS | (limits_mail_log ? 0 : QEL_OPEN_DISABLE_OPEN_BASEDIR), nullptr, nullptr)) {
        constexpr char format[] = "d-M-Y H:i:s e";
        const string_ref stamp(qel_format_date(format, sizeof format - 1, time(nullptr), true));
        const string_ref entry(vorn_strpprintf(0, "[%s] %s\n", stamp->val, line->val));
        (void)_qel_stream_write(log, entry->val, entry->len); // the message goes out all the same
        _qel_stream_free(log, QEL_STREAM_FREE_CLOSE);
    }
}

/// Who is to blame, in front of the other headers.
vorn_string* with_origin(const char* headers)
{
    const char* file = vorn_get_executed_filename();
    const string_ref name(qel_basename(file, strlen(file), nullptr, 0));
    return vorn_strpprintf(0, "X-QEL-Originating-Script: %ld:%s%s%s", long(qel_getuid()), name->val, *headers ? "\r\n" : "", headers);
}

/// Nothing between opening and closing the pipe can raise an error.
int send(const char* command, const char* to, const char* subject, const char* headers, const char* message)
{
    qel_hide_changed_variables(true);
    FILE* pipe = qel_popen(command, "w");
    qel_hide_changed_variables(false);
    if (!pipe) return -1;
    fprintf(pipe, "To: %s\r\nSubject: %s\r\n", to, subject);
    if (*headers) fprintf(pipe, "%s\r\n", headers);
    fprintf(pipe, "\r\n%s\r\n", message);
    return qel_pclose(pipe, true);
}

int deliver(const char* to, const char* subject, const char* message, const char* headers, const char* extra_parameters)
{
    if (*headers && !is_header_block(headers)) {
        qel_error_docref(nullptr, E_WARNING, "Multiple or malformed newlines found in additional_header");
        return 0;
    }
    const char* program = setting("sendmail_path");
    if (!program || !*program) return 0; // the shell runs an empty command with success
    const bool has_extra = extra_parameters && *extra_parameters;
    const string_ref command(vorn_strpprintf(0, "%s%s%s", program, has_extra ? " " : "", has_extra ? extra_parameters : ""));
    const int status = send(command->val, to, subject, headers, message);
    if (status == -1) qel_error_docref(nullptr, E_WARNING, "Could not execute mail delivery program '%s'", program);
    return status == 0;
}

} // namespace

vorn_string* qel_mail_build_headers(vorn_array* headers)
{
    smart_str block = {};
    for (const auto& [h, key, value] : followed_elements(headers)) {
        if (key)
            add_entry(&block, key, qval_deref(value));
        else
            vorn_type_error("Header name cannot be numeric, %ld given", long(h));
        if (executor_globals.exception) {
            smart_str_free(&block);
            return nullptr;
        }
    }
    if (!block.s) return nullptr;
    block.s->len -= strlen("\r\n");
    return smart_str_extract(&block);
}

int qel_mail(const char* to, const char* subject, const char* message, const char* headers, const char* extra_parameters)
{
    const string_ref recipient(one_line(to)), title(one_line(subject));
    if (!headers) headers = "";
    log_message(recipient->val, headers, title->val);
    if (executor_globals.exception) return 0;
    const string_ref block(core_globals.mail_x_header ? with_origin(headers) : nullptr);
    return deliver(recipient->val, title->val, message, block ? block->val : headers, extra_parameters);
}

void mail_minfo(vorn_module_entry*)
{
    const char* program = setting("sendmail_path");
    qel_info_print_table_row(2, "Path to sendmail", program ? program : "");
}

namespace {

bool mail(path to, path subject, path message, qval* additional_headers, path additional_parameters)
{
    string_ref headers;
    if (additional_headers && additional_headers->type == QVAL_TYPE_ARRAY)
        headers = string_ref(qel_mail_build_headers(additional_headers->arr));
    else if (additional_headers && additional_headers->type == QVAL_TYPE_STRING) {
        if (strlen(additional_headers->str->val) != additional_headers->str->len)
            vorn_argument_value_error(4, "must not contain any null bytes");
        else
            headers = string_ref(qel_trim(additional_headers->str, nullptr, 0, QEL_TRIM_RIGHT));
    }
    if (executor_globals.exception) return false;
    const char* forced = setting("mail.force_extra_parameters");
    const string_ref parameters(qel_escape_shell_cmd(forced ? forced : additional_parameters.string->val));
    return qel_mail(to, subject, message, headers.c_str(), parameters->val);
}

} // namespace

extern constexpr vorn_function_entry mail_functions[] = {
    fn<"mail(string $to, string $subject, string $message, array|string $additional_headers = [], string $additional_params = \"\"): bool", mail>,
    {},
};
