#include <gtest/gtest.h>
#include <malloc.h>
#include <sys/stat.h>
#include <unistd.h>

#include <string>

#include "tests/native/runtime.h"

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
    "class w { function stream_open() { return true; } function stream_read() { nothing(); } function stream_eof() { return true; } }"
    "class f extends qel_user_filter { } stream_wrapper_register('ww', 'w'); stream_filter_register('f', 'f'); stream_context_get_default();"
    "$t = fopen('qel://temp/maxmemory:0', 'w+'); fwrite($t, 'x'); stream_filter_append(opendir('/'), 'f'); $g = [fopen('ww://x', 'r')];"
    "$g[] = &$g; fgets($g[0]);",
    "header('X-A: 1'); header('Content-Type: text/plain'); $GLOBALS['g'] = [&$GLOBALS]; trigger_error('z');",
};

mode_t current_umask()
{
    const mode_t mask = umask(077);
    umask(mask);
    return mask;
}

/// The lowest number that is free.
int next_descriptor()
{
    const int descriptor = dup(0);
    close(descriptor);
    return descriptor;
}

[[noreturn]] void run_requests()
{
    const mode_t mask = current_umask();
    start_runtime();
    size_t before = 0;
    const int descriptor = next_descriptor();
    for (int request = 0; request < 1000; request++) {
        if (request == 100) before = memory_in_use();
        run_request([=] { vorn_eval_string_ex(scripts[request % std::size(scripts)], nullptr, "script", true); });
        if (current_umask() != mask) _exit(3);
        if (next_descriptor() != descriptor) _exit(4);
    }
    const size_t after = memory_in_use();
    if (after > before) fprintf(stderr, "%zu bytes left behind\n", after - before);
    _exit(after > before ? 2 : 0);
}

/// A thousand requests in one process, fatal errors among them, hold nothing from one to the next.
TEST(Requests, LeaveNothingBehind) { EXPECT_EXIT(run_requests(), testing::ExitedWithCode(0), ""); }

#ifdef QEL_CHECKED
bool next_request_is_right()
{
    bool is_right = false;
    run_request([&] {
        qval result;
        vorn_eval_string_ex(
            "(function ($x) { static $n = 0; return [++$n, ini_get('precision'), ob_get_level(), $x->y]; })(new class { public $y = 1; })"
            " === [1, '14', 0, 1]",
            &result, "after it", true);
        is_right = result.type == QVAL_TYPE_TRUE;
    });
    return is_right;
}

[[noreturn]] void run_with_full_memory()
{
    start_runtime();
    for (const char* script : scripts)
        for (int failing = 1; failing < 3000; failing += 1 + failing / 8) {
            setenv("QEL_FAIL_ALLOCATION", std::to_string(failing).c_str(), true);
            run_request([=] { vorn_eval_string_ex(script, nullptr, "script", true); });
            unsetenv("QEL_FAIL_ALLOCATION");
            if (next_request_is_right()) continue;
            fprintf(stderr, "wrong after allocation %d of: %s\n", failing, script);
            _exit(2);
        }
    _exit(0);
}

/// tests/full_memory tries many more scripts.
TEST(Requests, SurviveAFullMemory) { EXPECT_EXIT(run_with_full_memory(), testing::ExitedWithCode(0), ""); }
#endif

} // namespace
