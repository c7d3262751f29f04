/* What the service manager hears: that the master is ready, how busy it is, and that it is alive. */
#include <limits.h>
#include <stdlib.h>
#include <systemd/sd-daemon.h>
#include <unistd.h>

#include <algorithm>
#include <utility>

#include "sapi/ruk/ruk.h"

namespace {

ruk_event timer;
uint64_t last_requests;

void notify_start()
{
    int result = sd_notifyf(0, "READY=1\nSTATUS=Ready to handle connections\nMAINPID=%lu", static_cast<unsigned long>(ruk_globals.master_pid));
    if (result < 0)
        ruk_error_log(RUK_WARNING, "failed to notify start to systemd");
    else
        ruk_error_log(RUK_DEBUG, "have notify start to systemd");
}

void notify_status()
{
    int active = 0, idle = 0;
    uint64_t requests = 0, slow = 0;
    for (const ruk_pool* pool = ruk_pools; pool; pool = pool->next) {
        if (!pool->scoreboard) continue;
        active += pool->scoreboard->active;
        idle += pool->scoreboard->idle;
        requests += pool->scoreboard->requests;
        slow += pool->scoreboard->slow_requests;
    }
    float traffic = (static_cast<float>(requests) - static_cast<float>(std::exchange(last_requests, requests))) * 1000
        / static_cast<float>(ruk_global_conf.systemd_interval);
    int result = sd_notifyf(0, "READY=1\n%sSTATUS=Processes active: %d, idle: %d, Requests: %lu, slow: %lu, Traffic: %.3greq/sec",
        ruk_global_conf.systemd_watchdog ? "WATCHDOG=1\n" : "", active, idle, static_cast<unsigned long>(requests), static_cast<unsigned long>(slow),
        static_cast<double>(traffic));
    if (result < 0) ruk_error_log(RUK_NOTICE, "failed to notify status to systemd");
}

} // namespace

int ruk_systemd_conf()
{
    int& interval = ruk_global_conf.systemd_interval;
    if (const char* text = getenv("WATCHDOG_USEC")) {
        // Half of what the service manager waits for, in milliseconds.
        int watchdog = static_cast<int>(strtol(text, nullptr, 10) / 2000);
        ruk_error_log(RUK_DEBUG, "WATCHDOG_USEC=%s, interval=%d", text, watchdog);
        if (watchdog > 1000) {
            if (interval > 0) ruk_error_log(RUK_WARNING, "systemd_interval option ignored");
            ruk_error_log(RUK_NOTICE, "systemd watchdog configured to %.3gsec", watchdog / 1000.0);
            interval = watchdog;
            ruk_global_conf.systemd_watchdog = 1;
            return 0;
        }
    }
    interval = interval < 0 ? 10000 : std::min(interval, INT_MAX / 1000) * 1000;
    return 0;
}

void ruk_systemd_heartbeat(ruk_event*, short kind, void*)
{
    if (!ruk_is_master()) return;
    if (kind == RUK_EVENT_TIMEOUT) return notify_status();
    notify_start();
    int interval = ruk_global_conf.systemd_interval;
    if (interval <= 0) {
        ruk_error_log(RUK_NOTICE, "systemd monitor disabled");
        return;
    }
    ruk_event_fill(&timer, -1, RUK_EVENT_PERSISTENT, ruk_systemd_heartbeat, nullptr);
    ruk_event_arm(&timer, interval);
    ruk_error_log(RUK_NOTICE, "systemd monitor interval set to %dms", interval);
}
