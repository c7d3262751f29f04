/* The access logs: one line for each finished request, in the pool's format. The master opens the files, the workers write.

   The same walk over the format checks it at start-up, without writing anything. */
#include <errno.h>
#include <fcntl.h>
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <strings.h>
#include <time.h>
#include <unistd.h>

#include <algorithm>
#include <initializer_list>

#include "main/sapi.h"
#include "sapi/ruk/worker.h"

namespace {

constexpr size_t line_size = 1024, modifier_size = 128;

int log_fd = -1; // this worker's
char* log_format;

struct request_line {
    char text[line_size + 1]; // one more for the newline
    size_t length;
};

/// What the tokens of a line tell about.
struct request_facts {
    ruk_scoreboard_slot slot;
    const char* pool;
    time_t now;
};

template <typename... Values> void put(request_line& line, const char* format, Values... values)
{
    const int length = snprintf(line.text + line.length, line_size - line.length + 1, format, values...);
    if (length > 0) line.length += size_t(length);
}

/// Visitors choose most of the texts, but begin no lines.
void put_text(request_line& line, const char* text, const char* otherwise = "-")
{
    const size_t start = line.length;
    put(line, "%s", text && *text ? text : otherwise);
    if (start < line_size) ruk_msg_make_printable(line.text + start, std::min(line.length, line_size) - start);
}

void put_time(request_line& line, time_t time, const char* format)
{
    char text[modifier_size + 1];
    tm parts;
    localtime_r(&time, &parts);
    const size_t length = strftime(text, sizeof text, *format ? format : "%d/%b/%Y:%H:%M:%S %z", &parts);
    text[length] = 0;
    put_text(line, text, "");
}

/// A response header, told by its name.
const char* header_value(const char* name)
{
    const size_t length = strlen(name);
    for (vorn_llist_element* element = sapi_globals.headers.headers.head; element; element = element->next) {
        const sapi_header& header = *reinterpret_cast<const sapi_header*>(element->data);
        if (header.header_len > length && !strncasecmp(header.header, name, length) && header.header[length] == ':')
            return header.header + length + 1 + strspn(header.header + length + 1, " \t");
    }
    return nullptr;
}

double cpu_percent(const ruk_scoreboard_slot& slot, const char* which)
{
    const ruk_ticks& ticks = slot.last_request_cpu;
    const bool user = strcasecmp(which, "system") != 0, system = strcasecmp(which, "user") != 0;
    const clock_t used = (user ? ticks.user + ticks.children_user : 0) + (system ? ticks.system + ticks.children_system : 0);
    const double seconds = double(slot.cpu_duration.tv_sec) + double(slot.cpu_duration.tv_usec) / 1e6;
    return seconds > 0 ? double(used) / ruk_scoreboard_clock_ticks() / seconds * 100 : 0;
}

bool is_one_of(const char* modifier, std::initializer_list<const char*> names)
{
    for (const char* name : names)
        if (!strcasecmp(modifier, name)) return true;
    return !*modifier;
}

/// Whether the letter exists and takes this modifier; logs why not.
bool check_token(char letter, const char* modifier, bool has_modifier)
{
    if (!strchr("%CdeflmMnopPqQrRstTu", letter) || !letter) {
        ruk_error_log(RUK_WARNING, "Invalid token in the access.format (%%%c)", letter);
        return false;
    }
    if (has_modifier && !strchr("CdeMotT", letter)) {
        ruk_error_log(RUK_WARNING, "embrace is not allowed for modifier %%%c", letter);
        return false;
    }
    const char* message = nullptr;
    switch (letter) {
    case 'C':
        if (!is_one_of(modifier, { "total", "user", "system" }))
            message = "only 'total', 'user' or 'system' are allowed as a modifier for %%%c ('%s')";
        break;
    case 'd':
        if (!is_one_of(modifier, { "seconds", "mili", "miliseconds", "micro", "microseconds" }))
            message = "only 'seconds', 'mili', 'miliseconds', 'micro' or 'microseconds' are allowed as a modifier for %%%c ('%s')";
        break;
    case 'M':
        if (!is_one_of(modifier, { "bytes", "kilo", "kilobytes", "mega", "megabytes" }))
            message = "only 'bytes', 'kilo', 'kilobytes', 'mega' or 'megabytes' are allowed as a modifier for %%%c ('%s')";
        break;
    case 'e':
        if (!*modifier) message = "the name of the environment variable must be set between embraces for %%%c";
        break;
    case 'o':
        if (!*modifier) message = "the name of the header must be set between embraces for %%%c";
        break;
    }
    if (!message) return true;
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wformat-nonliteral"
#pragma GCC diagnostic ignored "-Wformat-extra-args"
    ruk_error_log(RUK_WARNING, message, letter, modifier);
#pragma GCC diagnostic pop
    return false;
}

void put_token(request_line& line, char letter, const char* modifier, const request_facts& facts)
{
    const ruk_scoreboard_slot& slot = facts.slot;
    const char unit = char(*modifier | 0x20);
    const double micros = double(slot.duration.tv_sec) * 1e6 + double(slot.duration.tv_usec);
    switch (letter) {
    case '%': put(line, "%c", letter); break;
    case 'C': put(line, "%.2f", cpu_percent(slot, modifier)); break;
    case 'd':
        if (!strncasecmp(modifier, VORN_LITERAL("micro")))
            put(line, "%lu", static_cast<unsigned long>(micros));
        else
            put(line, "%.3f", micros / (unit == 'm' ? 1e3 : 1e6));
        break;
    case 'e': put_text(line, fastcgi_param_get(current_request(), modifier, strlen(modifier))); break;
    case 'f': put_text(line, slot.script_filename); break;
    case 'l': put(line, "%zu", slot.content_length); break;
    case 'm': put_text(line, slot.request_method); break;
    case 'M': put(line, "%zu", slot.memory >> (unit == 'k' ? 10 : unit == 'm' ? 20 : 0)); break;
    case 'n': put_text(line, facts.pool); break;
    case 'o': put_text(line, header_value(modifier)); break;
    case 'p': put(line, "%ld", long(getpid())); break;
    case 'P': put(line, "%ld", long(getppid())); break;
    case 'q': put_text(line, slot.query_string, ""); break;
    case 'Q': put_text(line, *slot.query_string ? "?" : "", ""); break;
    case 'r': put_text(line, slot.request_uri, ""); break;
    case 'R': put_text(line, fastcgi_last_client_address()); break;
    case 's': {
        const int code = sapi_globals.headers.http_response_code;
        const char* status = code == 200 ? header_value("Status") : nullptr; // what the web server goes by then
        put(line, "%d", status ? atoi(status) : code);
        break;
    }
    case 't': put_time(line, slot.accepted_epoch, modifier); break;
    case 'T': put_time(line, facts.now, modifier); break;
    case 'u': put_text(line, slot.auth_user, ""); break;
    }
}

/// Cuts a line that has reached its greatest length.
bool is_full(request_line& line)
{
    if (line.length < line_size) return false;
    line.length = line_size;
    ruk_error_log(RUK_NOTICE, "the log buffer is full (%d). The access log request has been truncated.", int(line_size));
    return true;
}

/// Without facts the format is only checked.
bool format_line(request_line& line, const char* format, const request_facts* facts)
{
    for (const char* c = format; *c; c++) {
        if (is_full(line)) return true;
        if (*c != '%') {
            if (facts) line.text[line.length++] = *c;
            continue;
        }
        char modifier[modifier_size + 1] = "";
        const bool has_modifier = *++c == '{';
        if (has_modifier) {
            const char* end = strchr(c, '}');
            if (!end || !end[1]) {
                ruk_error_log(RUK_WARNING, "missing closing embrace in the access.format");
                return false;
            }
            snprintf(modifier, sizeof modifier, "%.*s", int(end - c - 1), c + 1);
            c = end + 1;
        }
        if (!*c) return true; // a single % at the end
        if (!check_token(*c, modifier, has_modifier)) return false;
        if (!facts) continue;
        put_token(line, *c, modifier, *facts);
        if (is_full(line)) return true;
    }
    return true;
}

} // namespace

int ruk_log_open(bool reopen)
{
    int result = 1;
    for (ruk_pool* pool = ruk_pools; pool; pool = pool->next) {
        const char* path = pool->config->access_log;
        if (!path || !*path) continue;
        if (result > 0) result = 0;
        int descriptor = ruk_open_log(path);
        if (descriptor < 0) {
            ruk_error_log(RUK_ERROR | RUK_SYSTEM_ERROR, "failed to open access log (%s)", path);
            if (!reopen && ruk_starts_without(path)) continue;
            result = -1;
            if (!reopen) break;
            continue; // the others are rotated all the same
        }
        fcntl(descriptor, F_SETFL, O_APPEND); // workers may wait until a pipe is read
        ruk_error_log(RUK_DEBUG, "open access log (%s)", path);
        if (pool->log_fd >= 0) {
            dup3(descriptor, pool->log_fd, O_CLOEXEC);
            close(descriptor);
        } else
            pool->log_fd = descriptor;
    }
    if (reopen && result < 1) ruk_pctl_kill_all(SIGQUIT); // the workers that follow inherit the files opened here
    return result;
}

int ruk_log_setup_child(ruk_pool* pool)
{
    if (!pool || !pool->config) return -1;
    const ruk_pool_conf* config = pool->config;
    if (config->access_log && *config->access_log && config->access_format) log_format = strdup(config->access_format);
    if (log_fd < 0) log_fd = pool->log_fd;
    for (ruk_pool* other = ruk_pools; other; other = other->next)
        if (other->log_fd >= 0 && other->log_fd != log_fd) {
            close(other->log_fd);
            other->log_fd = -1;
        }
    return 0;
}

int ruk_log_write(const char* format)
{
    request_line line;
    line.length = 0;
    if (format) return format_line(line, format, nullptr) ? 0 : -1;
    if (!log_format || log_fd < 0) return -1;

    const ruk_scoreboard* scoreboard = ruk_scoreboard_current();
    if (!scoreboard) {
        ruk_error_log(RUK_WARNING, "unable to get scoreboard while preparing the access log");
        return -1;
    }
    ruk_scoreboard_slot* slot = ruk_scoreboard_slot_lock(nullptr, -1, false);
    if (!slot) {
        ruk_error_log(RUK_WARNING, "[pool %s] Unable to acquire shm slot while preparing the access log", scoreboard->pool);
        return -1;
    }
    const request_facts facts = { *slot, scoreboard->pool, time(nullptr) };
    ruk_scoreboard_slot_unlock(slot);

    if (!format_line(line, log_format, &facts)) return -1;
    if (!line.length) return 0;
    line.text[line.length] = '\n';
    return write(log_fd, line.text, line.length + 1) < 0 ? -1 : 0;
}
