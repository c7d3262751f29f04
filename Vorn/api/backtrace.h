/* Who called whom: the frames from the current one outwards, as an array for scripts. */
#pragma once

#include "Vorn/base/executor_globals.h"

enum { VORN_BACKTRACE_PROVIDE_OBJECT = 1, VORN_BACKTRACE_IGNORE_ARGS = 2 };

/* What the include or eval is called that the frame is at, such as "require_once"; null when it is at none, or is none. */
vorn_string* vorn_include_name(const vorn_execute_data* frame);

/* Fills the result with a list of frames: "file", "line", "function", "class", "object", "type", "args". `skip_last` leaves out the
   function that asks. A limit of 0 means all. */
VORN_API void vorn_fetch_debug_backtrace(qval* result, int skip_last, int options, int limit);
