/* The limit of native recursion. */
#include "Vorn/base/nesting.h"

#include <sys/resource.h>

#include <algorithm>

#include "Vorn/base/errors.h"

char* vorn_deepest_stack;

/// The kernel grows the stack up to whatever the limit is then. An eighth is left for reporting the error, and for what lies above.
void vorn_claim_stack()
{
    constexpr rlim_t wanted = 100 << 20, most = 1 << 30;
    rlimit limit;
    if (getrlimit(RLIMIT_STACK, &limit) != 0) return;
    if (limit.rlim_cur < wanted) {
        limit.rlim_cur = std::min(wanted, limit.rlim_max);
        setrlimit(RLIMIT_STACK, &limit);
    }
    vorn_deepest_stack = static_cast<char*>(__builtin_frame_address(0)) - std::min(limit.rlim_cur, most) / 8 * 7;
}

void vorn_nesting_too_deep()
{
    static bool reporting; // which can run an output callback
    if (!reporting) {
        char* usual = vorn_deepest_stack;
        reporting = true;
        vorn_deepest_stack -= 256 << 10;
        guarded([] { vorn_error_noreturn(E_ERROR, "Nesting level too deep - recursive dependency?"); });
        vorn_deepest_stack = usual;
        reporting = false;
    }
    vorn_bailout();
}
