/* Random numbers: a cheap generator, the Mersenne Twister behind everything that a seed must repeat, and the system's secure source. */
#pragma once

#include "Vorn/api/module.h"

/* Between 0 and 1. */
VORN_API double qel_combined_lcg(void);

/* --- The Mersenne Twister seeds itself when it has to. What follows a seed never changes: scripts rely on it. */
VORN_API void qel_mt_srand(uint32_t seed);
VORN_API uint32_t qel_mt_rand(void);
/* Uniform in [min, max]. */
VORN_API int64_t qel_mt_rand_range(int64_t min, int64_t max);
/* The same, but after mt_srand(…, MT_RAND_QEL) with the bias of the legacy mode. */
VORN_API int64_t qel_mt_rand_common(int64_t min, int64_t max);
/* Other names of the first two. */
VORN_API void qel_srand(uint32_t seed);
VORN_API uint32_t qel_rand(void);

/* --- Fit for keys, tokens and salts. 0, or -1 when the system gives none: an Exception is pending then if `should_throw`. */
VORN_API int qel_random_bytes(void* bytes, size_t size, bool should_throw);
VORN_API int qel_random_int(int64_t min, int64_t max, int64_t* result, bool should_throw);
/* The open descriptor of the fallback source, or -1. */
VORN_API int32_t random_globals;

/* --- Hooks of the module */
VORN_API int mt_rand_minit(int type, int module_number);
int mt_rand_rshutdown(int type, int module_number);
VORN_API int random_mshutdown(int type, int module_number);
