/* What the processor can do. */
#pragma once

#include "Vorn/base/export.h"

/* A feature is a bit of the word that bits 31 and 30 select: leaf 1 EDX, leaf 7 EBX, else leaf 1 ECX. */
enum {
    VORN_CPU_SSE3 = 1 << 0,
    VORN_CPU_PCLMULQDQ = 1 << 1,
    VORN_CPU_SSSE3 = 1 << 9,
    VORN_CPU_SSE4_1 = 1 << 19,
    VORN_CPU_SSE4_2 = 1 << 20,
    VORN_CPU_AVX = 1 << 28,
    VORN_CPU_AVX2 = 1 << 30 | 1 << 5,
    VORN_CPU_SHA = 1 << 30 | 1 << 29,
};
VORN_API void vorn_cpu_startup(void);
VORN_API int vorn_cpu_supports(uint32_t feature);
