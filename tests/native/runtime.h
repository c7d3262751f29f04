/* A runtime without a front end, for tests that run requests. Each test starts its own process: EXPECT_EXIT(run(), …). */
#pragma once

#include <stdlib.h>
#include <unistd.h>

#include "Vorn/api/call.h"
#include "Vorn/api/signals.h"
#include "Vorn/base/errors.h"
#include "main/lifecycle.h"

inline void start_runtime()
{
    static char settings[] = "memory_limit=8M\nmax_execution_time=0\nlog_errors=0\n";
    static sapi_module_record front_end = {};
    front_end.name = "test";
    front_end.write_unbuffered = [](const char*, size_t length) { return length; };
    front_end.report_error = vorn_error;
    vorn_signal_startup();
    sapi_startup(&front_end);
    front_end.ini_ignore = true;
    front_end.ini_entries = settings;
    if (qel_module_startup(&front_end, nullptr, 0) != 0) _exit(1);
}

template <typename Body> void run_request(Body&& body)
{
    sapi_globals.headers.http_response_code = 200;
    if (qel_request_startup() == 0) guarded(body);
    qel_request_shutdown(nullptr);
}
