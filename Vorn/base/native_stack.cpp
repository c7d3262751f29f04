/* How far the processor's stack reaches. */
#include "Vorn/base/native_stack.h"

#include <sys/resource.h>

#include <algorithm>

#include "Vorn/api/errors.h"

uintptr_t native_stack_reserve_begin;
size_t native_stack_reserve;

void prepare_native_stack()
{
    constexpr rlim_t wanted = 100 << 20, most_reserved = 4 << 20;
    rlimit limit;
    if (getrlimit(RLIMIT_STACK, &limit) != 0 || limit.rlim_cur == RLIM_INFINITY) return;
    if (limit.rlim_cur < wanted) {
        rlimit raised = limit;
        raised.rlim_cur = std::min(wanted, limit.rlim_max);
        if (setrlimit(RLIMIT_STACK, &raised) == 0) limit = raised;
    }
    native_stack_reserve = std::min(most_reserved, limit.rlim_cur / 2);
    native_stack_reserve_begin = reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) - limit.rlim_cur + native_stack_reserve;
}

void native_stack_is_used_up() { vorn_error_noreturn(E_ERROR, "Nested too deeply for the stack: infinite recursion?"); }
