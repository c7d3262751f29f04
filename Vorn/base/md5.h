/* The MD5 digest, fed piece by piece. Final wipes the context: initialise it again before the next use. */
#pragma once

#include "Vorn/base/export.h"

/* Other parts of the program store these fields one by one. */
typedef struct QEL_MD5Context {
    uint32_t lo; /* bytes so far, modulo 2^29 */
    uint32_t hi; /* the rest of the count */
    uint32_t a, b, c, d;
    uint8_t buffer[64];
    uint32_t block[16]; /* not used by this program's processors */
} QEL_MD5Context;

VORN_API void QEL_MD5Init(QEL_MD5Context* context);
VORN_API void QEL_MD5Update(QEL_MD5Context* context, const void* data, size_t size);
VORN_API void QEL_MD5Final(uint8_t* digest, QEL_MD5Context* context);

/* Lower-case hexadecimal digits and a NUL: 2 * length + 1 bytes. */
VORN_API void make_digest_ex(char* text, const uint8_t* digest, int length);
