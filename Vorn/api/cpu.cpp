/* What the processor can do, asked once. Routines with a faster form for some processors choose by it. */
#include <cpuid.h>

#include "Vorn/api/cpu.h"

namespace {

struct {
    bool probed;
    unsigned leaf1_ecx, leaf1_edx, leaf7_ebx;
} features;

constexpr unsigned saves_extended_state = 1u << 27, has_avx = 1u << 28, has_avx2 = 1u << 5;

/// The operating system must save the wide registers, too.
bool system_saves_avx_state()
{
    unsigned low, high;
    asm("xgetbv" : "=a"(low), "=d"(high) : "c"(0));
    return (low & 6) == 6;
}

} // namespace

void vorn_cpu_startup()
{
    if (features.probed) return;
    features.probed = true;
    unsigned eax, ebx, ecx, edx;
    if (!__get_cpuid(1, &eax, &ebx, &features.leaf1_ecx, &features.leaf1_edx)) return;
    if (__get_cpuid_count(7, 0, &eax, &ebx, &ecx, &edx)) features.leaf7_ebx = ebx;
    constexpr unsigned needed = saves_extended_state | has_avx;
    if ((features.leaf1_ecx & needed) == needed && system_saves_avx_state()) return;
    features.leaf1_ecx &= ~has_avx;
    features.leaf7_ebx &= ~has_avx2;
}

int vorn_cpu_supports(uint32_t feature)
{
    if (feature & 1u << 31) return (features.leaf1_edx & feature & ~(1u << 31)) != 0;
    if (feature & 1u << 30) return (features.leaf7_ebx & feature & ~(1u << 30)) != 0;
    return (features.leaf1_ecx & feature) != 0;
}
