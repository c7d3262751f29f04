/* The pages that a worker answers by itself: the ping path with a fixed text, the status path with the pool's scoreboard in one of four
   formats. Scripts get the same data as an array.

   Everything is written from a private copy, so that no lock is held meanwhile. */
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <time.h>

#include <algorithm>

#include "Vorn/api/builders.h"
#include "Vorn/base/string.h"
#include "ext/json/json.h"
#include "ext/standard/strings/html.h"
#include "main/output.h"
#include "main/sapi.h"
#include "main/services.h"
#include "sapi/ruk/ruk.h"

namespace {

char *status_path, *ping_path, *ping_response; // of this worker's pool

struct page_format {
    enum escaping { NONE, HTML, XML, JSON };
    const char* query_key; // null: the default
    const char* content_type;
    const char* time_format;
    const char* pool; // the rows of the pool, as a format
    const char* end_without_list;
    const char* list_start;
    const char* worker; // a worker's rows, as a format
    const char* separator;
    const char* list_end;
    escaping escapes; // in texts from outside
};

#define POOL_ROW(label, conversion) "<tr><th>" label "</th><td>" conversion "</td></tr>\n"
constexpr page_format formats[] = {
    { "html", "Content-Type: text/html", "%d/%b/%Y:%H:%M:%S %z",
        "<!DOCTYPE html PUBLIC \"-//W3C//DTD XHTML 1.0 Strict//EN\" \"http://www.w3.org/TR/xhtml1/DTD/xhtml1-strict.dtd\">\n"
        "<html xmlns=\"http://www.w3.org/1999/xhtml\" xml:lang=\"en\" lang=\"en\">\n"
        "<head><title>QEL-RUK Status Page</title></head>\n<body>\n<table>\n" POOL_ROW("pool", "%s") POOL_ROW("process manager", "%s")
            POOL_ROW("start time", "%s") POOL_ROW("start since", "%lu") POOL_ROW("accepted conn", "%lu") POOL_ROW("listen queue", "%d")
                POOL_ROW("max listen queue", "%d") POOL_ROW("listen queue len", "%u") POOL_ROW("idle processes", "%d")
                    POOL_ROW("active processes", "%d") POOL_ROW("total processes", "%d") POOL_ROW("max active processes", "%d")
                        POOL_ROW("max children reached", "%u") POOL_ROW("slow requests", "%lu") "</table>\n",
        "</body></html>",
        "<table border=\"1\">\n<tr><th>pid</th><th>state</th><th>start time</th><th>start since</th><th>requests</th><th>request duration</th>"
        "<th>request method</th><th>request uri</th><th>content length</th><th>user</th><th>script</th><th>last request cpu</th>"
        "<th>last request memory</th></tr>\n",
        "<tr><td>%d</td><td>%s</td><td>%s</td><td>%lu</td><td>%lu</td><td>%lu</td><td>%s</td><td>%s%s%s</td><td>%zu</td><td>%s</td><td>%s</td>"
        "<td>%.2f</td><td>%zu</td></tr>\n",
        "", "</table></body></html>", page_format::HTML },
    { "xml", "Content-Type: text/xml", "%s",
        "<?xml version=\"1.0\" ?>\n<status>\n<pool>%s</pool>\n<process-manager>%s</process-manager>\n<start-time>%s</start-time>\n"
        "<start-since>%lu</start-since>\n<accepted-conn>%lu</accepted-conn>\n<listen-queue>%d</listen-queue>\n"
        "<max-listen-queue>%d</max-listen-queue>\n<listen-queue-len>%u</listen-queue-len>\n<idle-processes>%d</idle-processes>\n"
        "<active-processes>%d</active-processes>\n<total-processes>%d</total-processes>\n<max-active-processes>%d</max-active-processes>\n"
        "<max-children-reached>%u</max-children-reached>\n<slow-requests>%lu</slow-requests>\n",
        "</status>", "<processes>\n",
        "<process><pid>%d</pid><state>%s</state><start-time>%s</start-time><start-since>%lu</start-since><requests>%lu</requests>"
        "<request-duration>%lu</request-duration><request-method>%s</request-method><request-uri>%s%s%s</request-uri>"
        "<content-length>%zu</content-length><user>%s</user><script>%s</script><last-request-cpu>%.2f</last-request-cpu>"
        "<last-request-memory>%zu</last-request-memory></process>\n",
        "", "</processes>\n</status>", page_format::XML },
    { "json", "Content-Type: application/json", "%s",
        "{\"pool\":\"%s\",\"process manager\":\"%s\",\"start time\":%s,\"start since\":%lu,\"accepted conn\":%lu,\"listen queue\":%d,"
        "\"max listen queue\":%d,\"listen queue len\":%u,\"idle processes\":%d,\"active processes\":%d,\"total processes\":%d,"
        "\"max active processes\":%d,\"max children reached\":%u,\"slow requests\":%lu",
        "}", ", \"processes\":[",
        "{\"pid\":%d,\"state\":\"%s\",\"start time\":%s,\"start since\":%lu,\"requests\":%lu,\"request duration\":%lu,\"request method\":\"%s\","
        "\"request uri\":\"%s%s%s\",\"content length\":%zu,\"user\":\"%s\",\"script\":\"%s\",\"last request cpu\":%.2f,\"last request memory\":%zu}",
        ",", "]}", page_format::JSON },
    { nullptr, "Content-Type: text/plain", "%d/%b/%Y:%H:%M:%S %z",
        "pool:                 %s\nprocess manager:      %s\nstart time:           %s\nstart since:          %lu\n"
        "accepted conn:        %lu\nlisten queue:         %d\nmax listen queue:     %d\nlisten queue len:     %u\n"
        "idle processes:       %d\nactive processes:     %d\ntotal processes:      %d\nmax active processes: %d\n"
        "max children reached: %u\nslow requests:        %lu\n",
        "", "",
        "\n************************\npid:                  %d\nstate:                %s\nstart time:           %s\nstart since:          %lu\n"
        "requests:             %lu\nrequest duration:     %lu\nrequest method:       %s\nrequest URI:          %s%s%s\n"
        "content length:       %zu\nuser:                 %s\nscript:               %s\nlast request cpu:     %.2f\nlast request memory:  %zu\n",
        "", "", page_format::NONE },
};
#undef POOL_ROW

const char* manager_name(int pm) { return pm == RUK_PM_STATIC ? "static" : pm == RUK_PM_DYNAMIC ? "dynamic" : "ondemand"; }
const char* or_dash(const char* text) { return *text ? text : "-"; }
void write_text(const char* text) { qel_output_write(text, strlen(text)); }

void set_header(const char* line) { sapi_add_header_ex(const_cast<char*>(line), strlen(line), true, true); }

void begin_answer(int status, const char* content_type)
{
    set_header(content_type);
    set_header("Expires: Thu, 01 Jan 1970 00:00:00 GMT");
    set_header("Cache-Control: no-cache, no-store, must-revalidate, max-age=0");
    sapi_globals.headers.http_response_code = status;
}

/// Somebody may have set the clock back.
time_t seconds_since(time_t start, time_t now) { return std::max<time_t>(now - start, 0); }

struct time_text {
    char text[64];
    time_text(time_t time, const char* format)
    {
        tm parts;
        localtime_r(&time, &parts);
        text[strftime(text, sizeof text, format, &parts)] = 0;
    }
};

/// What the last request of an idle worker cost, or how long a busy one is at it.
struct request_cost {
    unsigned long duration = 0; // microseconds
    double cpu = 0; // percent
    size_t memory = 0;
    request_cost(const ruk_scoreboard_slot& slot, const timeval& now)
    {
        const auto micros = [](const timeval& time) { return static_cast<unsigned long>(time.tv_sec * 1000000 + time.tv_usec); };
        if (slot.stage != RUK_STAGE_IDLE && !slot.over) {
            timeval elapsed;
            timersub(&now, &slot.accepted, &elapsed);
            duration = micros(elapsed);
            return;
        }
        duration = micros(slot.duration);
        memory = slot.memory;
        const ruk_ticks& ticks = slot.last_request_cpu;
        const double used = double(ticks.user + ticks.system + ticks.children_user + ticks.children_system) / ruk_scoreboard_clock_ticks();
        if (const double seconds = double(micros(slot.cpu_duration)) / 1e6; seconds > 0) cpu = used / seconds * 100;
    }
};

/// A text from outside as the format can take it: a new string.
vorn_string* encode(const page_format& format, const char* text)
{
    const size_t length = strlen(text);
    const auto escape = [=](bool all, int flags, const char* charset) {
        return qel_escape_html_entities_ex(reinterpret_cast<const unsigned char*>(text), length, all, flags, charset, true, true);
    };
    switch (format.escapes) {
    case page_format::HTML: return escape(true, ENT_QUOTES | ENT_SUBSTITUTE, nullptr);
    case page_format::XML: return escape(false, ENT_QUOTES | ENT_SUBSTITUTE | ENT_DISALLOWED | ENT_XML1, "UTF-8");
    case page_format::JSON: break;
    default: return vorn_string_init(text, length, false);
    }
    qval value;
    qval_set_string(&value, vorn_string_init(text, length, false));
    smart_str quoted = {};
    qel_json_encode(&quoted, &value, JSON_UNESCAPED_SLASHES | JSON_UNESCAPED_UNICODE | JSON_INVALID_UTF8_SUBSTITUTE);
    vorn_string* result = vorn_string_init(quoted.s->val + 1, quoted.s->len - 2, false);
    smart_str_free(&quoted);
    vorn_string_release(value.str);
    return result;
}

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wformat-nonliteral"

void write_pool(const page_format& format, const ruk_scoreboard& board, time_t now)
{
    qel_printf_unchecked(format.pool, board.pool, manager_name(board.pm), time_text(board.start_epoch, format.time_format).text,
        static_cast<unsigned long>(seconds_since(board.start_epoch, now)), static_cast<unsigned long>(board.requests), board.listen_queue,
        board.listen_queue_max, board.listen_queue_length, board.idle, board.active, board.idle + board.active, board.active_max,
        board.max_children_reached, static_cast<unsigned long>(board.slow_requests));
}

void write_worker(const page_format& format, const ruk_scoreboard_slot& slot, time_t now, const timeval& clock)
{
    const request_cost cost(slot, clock);
    vorn_string* texts[] = { encode(format, or_dash(slot.request_method)), encode(format, or_dash(slot.request_uri)),
        encode(format, slot.query_string), encode(format, or_dash(slot.auth_user)), encode(format, or_dash(slot.script_filename)) };
    const auto& [method, uri, query, user, script] = texts;
    qel_printf_unchecked(format.worker, int(slot.pid), ruk_request_stage_name(slot.stage), time_text(slot.start_epoch, format.time_format).text,
        static_cast<unsigned long>(seconds_since(slot.start_epoch, now)), static_cast<unsigned long>(slot.requests), cost.duration, method->val,
        uri->val, query->len ? "?" : "", query->val, slot.content_length, user->val, script->val, cost.cpu, cost.memory);
    for (vorn_string* text : texts) vorn_string_release(text);
}

#pragma GCC diagnostic pop

const page_format& requested_format()
{
    const page_format* format = formats;
    while (format->query_key && !ruk_qel_find_query_key("_GET", format->query_key)) format++;
    return *format;
}

/// False after logging why the scoreboard cannot be shown.
bool write_status()
{
    const bool full = ruk_qel_find_query_key("_GET", "full");
    ruk_scoreboard* scoreboard = ruk_scoreboard_current();
    if (scoreboard && scoreboard->shared) scoreboard = scoreboard->shared;
    ruk_scoreboard* copy = scoreboard ? ruk_scoreboard_copy(scoreboard, full) : nullptr;
    if (!copy) {
        ruk_error_log(RUK_ERROR, "status: unable to find or access status shared memory");
        return false;
    }
    const bool valid = copy->idle >= 0 && copy->active >= 0;
    if (!valid)
        ruk_error_log(RUK_ERROR, "[pool %s] invalid status values", copy->pool);
    else {
        const page_format& format = requested_format();
        begin_answer(200, format.content_type);
        if (!sapi_globals.request.headers_only) {
            const time_t now = time(nullptr);
            timeval clock;
            ruk_clock_get(&clock);
            write_pool(format, *copy, now);
            write_text(full ? format.list_start : format.end_without_list);
            bool first = true;
            for (uint32_t i = 0; full && i < copy->slot_count; i++) {
                if (!copy->slots[i].used) continue;
                if (!first) write_text(format.separator);
                first = false;
                write_worker(format, copy->slots[i], now, clock);
            }
            if (full) write_text(format.list_end);
        }
    }
    ruk_scoreboard_copy_free(copy);
    return valid;
}

void add_worker(qval* list, const ruk_scoreboard_slot& slot, time_t now, const timeval& clock)
{
    const request_cost cost(slot, clock);
    qval worker;
    qval_set_new_array(&worker, 14);
    add_assoc_long(&worker, "pid", slot.pid);
    add_assoc_string(&worker, "state", ruk_request_stage_name(slot.stage));
    add_assoc_long(&worker, "start-time", slot.start_epoch);
    add_assoc_long(&worker, "start-since", seconds_since(slot.start_epoch, now));
    add_assoc_long(&worker, "requests", int64_t(slot.requests));
    add_assoc_long(&worker, "request-duration", int64_t(cost.duration));
    add_assoc_string(&worker, "request-method", or_dash(slot.request_method));
    add_assoc_string(&worker, "request-uri", slot.request_uri);
    add_assoc_string(&worker, "query-string", slot.query_string);
    add_assoc_long(&worker, "request-length", int64_t(slot.content_length));
    add_assoc_string(&worker, "user", or_dash(slot.auth_user));
    add_assoc_string(&worker, "script", or_dash(slot.script_filename));
    add_assoc_double(&worker, "last-request-cpu", cost.cpu);
    add_assoc_long(&worker, "last-request-memory", int64_t(cost.memory));
    vorn_hash_next_index_insert(list->arr, &worker);
}

char* copy_or_null(const char* text) { return text ? strdup(text) : nullptr; }

} // namespace

int ruk_status_init_child(ruk_pool* pool)
{
    if (!pool || !pool->config) {
        ruk_error_log(RUK_ERROR, "unable to init ruk_status because conf structure is NULL");
        return -1;
    }
    const ruk_pool_conf* config = pool->config;
    status_path = copy_or_null(config->pm_status_path);
    if (config->ping_path && !config->ping_response) {
        ruk_error_log(RUK_ERROR, "[pool %s] ping is set (%s) but ping.response is not set.", config->name, config->ping_path);
        return -1;
    }
    ping_path = copy_or_null(config->ping_path);
    ping_response = copy_or_null(config->ping_response);
    return 0;
}

int ruk_status_handle_request()
{
    const char* uri = sapi_globals.request.request_uri;
    if (!uri) return 0;
    if (ping_path && ping_response && !strcmp(uri, ping_path)) {
        ruk_request_executing();
        begin_answer(200, "Content-Type: text/plain");
        if (!sapi_globals.request.headers_only) write_text(ping_response);
        return 1;
    }
    if (!status_path || strcmp(uri, status_path)) return 0;
    ruk_request_executing();
    if (!write_status()) {
        begin_answer(500, "Content-Type: text/plain");
        write_text("Internal error. Please review log file for errors.");
    }
    return 1;
}

int ruk_status_export_to_qval(qval* result)
{
    ruk_scoreboard* own = ruk_scoreboard_lock(nullptr, true);
    if (!own) {
        const ruk_scoreboard* busy = ruk_scoreboard_current();
        ruk_error_log(RUK_NOTICE, "[pool %s] status: scoreboard already in use.", busy ? busy->pool : "");
        return -1;
    }
    // Memory comes from the system here: running out of the request's would leave by a long jump, with the lock held.
    const uint32_t count = own->slot_count;
    auto* slots = static_cast<ruk_scoreboard_slot*>(aligned_alloc(alignof(ruk_scoreboard_slot), count * sizeof(ruk_scoreboard_slot)));
    ruk_scoreboard board;
    memcpy(static_cast<void*>(&board), own, sizeof board);
    uint32_t copied = 0;
    for (uint32_t i = 0; slots && i < count; i++)
        if (ruk_scoreboard_slot* slot = ruk_scoreboard_slot_lock(own, int(i), true)) {
            slots[copied++] = *slot;
            ruk_scoreboard_slot_unlock(slot);
        }
    ruk_scoreboard_unlock(own);

    const time_t now = time(nullptr);
    timeval clock;
    ruk_clock_get(&clock);
    qval workers;
    qval_set_new_array(result, 15);
    qval_set_new_array(&workers, 0);
    add_assoc_string(result, "pool", board.pool);
    add_assoc_string(result, "process-manager", manager_name(board.pm));
    const struct {
        const char* name;
        int64_t value;
    } numbers[] = { { "start-time", board.start_epoch }, { "start-since", seconds_since(board.start_epoch, now) },
        { "accepted-conn", int64_t(board.requests) }, { "listen-queue", board.listen_queue }, { "max-listen-queue", board.listen_queue_max },
        { "listen-queue-len", board.listen_queue_length }, { "idle-processes", board.idle }, { "active-processes", board.active },
        { "total-processes", board.idle + board.active }, { "max-active-processes", board.active_max },
        { "max-children-reached", board.max_children_reached }, { "slow-requests", int64_t(board.slow_requests) } };
    for (const auto& number : numbers) add_assoc_long(result, number.name, number.value);
    for (uint32_t i = 0; i < copied; i++)
        if (slots[i].used) add_worker(&workers, slots[i], now, clock);
    add_assoc_qval(result, "procs", &workers);
    free(slots);
    return 0;
}
