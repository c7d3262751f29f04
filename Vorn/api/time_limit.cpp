/* The limit on a request's CPU time. The signal handler sets two flags and may arm the timer again, nothing else; the machine raises
   the error at its next jump or call. A script that ignores that (a native function that never returns) is killed by the hard limit. */
#include <signal.h>
#include <stdio.h>
#include <sys/time.h>
#include <unistd.h>

#include "Vorn/api/engine.h"
#include "Vorn/api/signals.h"

namespace {

void vorn_timeout_handler(int);

void vorn_set_timeout_ex(int64_t seconds, bool install_handler)
{
    if (seconds) {
        itimerval timer = {};
        timer.it_value.tv_sec = seconds;
        setitimer(ITIMER_PROF, &timer, nullptr);
    }
    if (install_handler) vorn_signal(SIGPROF, vorn_timeout_handler);
}

[[noreturn]] void vorn_timeout_killer()
{
    const char* file;
    uint32_t line;
    char text[2048];
    vorn_get_error_location(E_ERROR, &file, &line);
    const int length
        = snprintf(text, sizeof text, "\nFatal error: Maximum execution time of %ld+%ld seconds exceeded (terminated) in %s on line %u\n",
            long(executor_globals.timeout_seconds), long(executor_globals.hard_timeout), file, line);
    [[maybe_unused]] ssize_t written = write(STDERR_FILENO, text, size_t(length) < sizeof text ? size_t(length) : sizeof text - 1);
    _exit(124);
}

void vorn_timeout_handler(int)
{
    if (vorn_on_timeout) vorn_on_timeout(int(executor_globals.timeout_seconds));
    if (executor_globals.timed_out) vorn_timeout_killer();
    executor_globals.timed_out = true;
    executor_globals.vm_interrupt = true;
    if (executor_globals.hard_timeout > 0) vorn_set_timeout_ex(executor_globals.hard_timeout, true);
}

} // namespace

void vorn_set_timeout(int64_t seconds, bool install_handler)
{
    executor_globals.timeout_seconds = seconds;
    vorn_set_timeout_ex(seconds, install_handler);
    executor_globals.timed_out = false;
}

void vorn_unset_timeout()
{
    if (executor_globals.timeout_seconds) {
        const itimerval off = {};
        setitimer(ITIMER_PROF, &off, nullptr);
    }
    executor_globals.timed_out = false;
}

void vorn_timeout()
{
    const long seconds = long(executor_globals.timeout_seconds);
    executor_globals.timed_out = false;
    vorn_set_timeout_ex(0, true);
    vorn_error_noreturn(E_ERROR, "Maximum execution time of %ld second%s exceeded", seconds, seconds == 1 ? "" : "s");
}

bool vorn_signals_end_waits;

void vorn_heed_interrupt()
{
    executor_globals.vm_interrupt = false;
    if (executor_globals.timed_out) vorn_timeout();
    if (vorn_interrupt_function) vorn_interrupt_function(executor_globals.current_execute_data);
}
