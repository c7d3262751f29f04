#include <gtest/gtest.h>
#include <malloc.h>
#include <sys/stat.h>
#include <unistd.h>

#include "Vorn/api/call.h"
#include "Vorn/api/signals.h"
#include "main/errors.h"
#include "main/globals.h"

#ifdef QEL_CHECKED
extern "C" size_t __sanitizer_get_current_allocated_bytes();
#endif

namespace {

size_t memory_in_use()
{
#ifdef QEL_CHECKED
    return __sanitizer_get_current_allocated_bytes();
#else
    return mallinfo2().uordblks;
#endif
}

constexpr const char* scripts[] = {
    "function f() { static $n = 0; return ++$n; } class C { public $me; const X = [1]; } $c = new C; $c->me = $c; define('D', f()); echo D;",
    "ini_set('precision', '5'); ob_start(); ob_start(function ($s) { return nothing($s); }); echo 'x'; nothing();",
    "set_error_handler(function () { throw new Exception; }); try { echo $undefined; } catch (Exception $e) { exit('y'); }",
    "$s = 'x'; while (true) $s .= $s;",
    "register_shutdown_function(function () { echo getenv('A'); nothing(); }); putenv('A=1'); declare(ticks=1) { register_tick_function('strlen', "
    "'a'); }",
    "umask(0); setlocale(LC_ALL, 'C.UTF-8'); opendir('/'); stat('/'); strtok('a b', ' '); vix_autoload_extensions('.x'); "
    "vix_autoload_register(function ($class) { vix_autoload_register(); nothing(); }); new Missing;",
    "header('X-A: 1'); header('Content-Type: text/plain'); $GLOBALS['g'] = [&$GLOBALS]; trigger_error('z');",
};

void run_request(const char* script)
{
    sapi_globals.headers.http_response_code = 200;
    if (qel_request_startup() == 0) guarded([=] { vorn_eval_string_ex(script, nullptr, "script", true); });
    qel_request_shutdown(nullptr);
}

mode_t current_umask()
{
    const mode_t mask = umask(077);
    umask(mask);
    return mask;
}

[[noreturn]] void run_requests()
{
    const mode_t mask = current_umask();
    static char settings[] = "memory_limit=8M\nmax_execution_time=0\nlog_errors=0\n";
    sapi_module_record front_end = {};
    front_end.name = "test";
    front_end.write_unbuffered = [](const char*, size_t length) { return length; };
    front_end.report_error = vorn_error;
    vorn_signal_startup();
    sapi_startup(&front_end);
    front_end.ini_ignore = true;
    front_end.ini_entries = settings;
    if (qel_module_startup(&front_end, nullptr, 0) != 0) _exit(1);
    size_t before = 0;
    for (int request = 0; request < 1000; request++) {
        if (request == 100) before = memory_in_use();
        run_request(scripts[request % std::size(scripts)]);
        if (current_umask() != mask) _exit(3);
    }
    const size_t after = memory_in_use();
    if (after > before) fprintf(stderr, "%zu bytes left behind\n", after - before);
    _exit(after > before ? 2 : 0);
}

/// A thousand requests in one process, fatal errors among them, hold nothing from one to the next.
TEST(Requests, LeaveNothingBehind) { EXPECT_EXIT(run_requests(), testing::ExitedWithCode(0), ""); }

} // namespace
