/* Digests for the whole program: SHA-1, SHA-2, CRC-32, and digests as text. MD5 has a header of its own. */
#pragma once

#include "Vorn/api/module.h"
#include "Vorn/base/md5.h"
#include "Vorn/base/string.h"

/* Contexts of unfinished digests are stored field by field: their layout stays. */
typedef struct QEL_SHA1Context {
    uint32_t state[5];
    uint32_t count[2]; /* bits so far, low word first */
    uint8_t buffer[64];
} QEL_SHA1Context;

/* Final wipes the context: initialise it again before the next use. */
VORN_API void QEL_SHA1Init(QEL_SHA1Context* context);
VORN_API void QEL_SHA1Update(QEL_SHA1Context* context, const void* data, size_t size);
VORN_API void QEL_SHA1Final(uint8_t* digest, QEL_SHA1Context* context);

/* --- SHA-2. Final writes the digest; initialise the context again before the next use. */
#define QEL_DIGEST_CONTEXT(name, word, words, block) \
    typedef struct name {                            \
        word state[words];                           \
        word count[2]; /* bits, low word first */    \
        uint8_t buffer[block];                       \
    } name;
QEL_DIGEST_CONTEXT(QEL_SHA256Context, uint32_t, 8, 64)
QEL_DIGEST_CONTEXT(QEL_SHA512Context, uint64_t, 8, 128)

#define QEL_HASH_INIT(name, context) VORN_API void QEL_##name##Init(context* target);
#define QEL_HASH_UPDATE(name, context) VORN_API void QEL_##name##Update(context* target, const void* data, size_t size);
#define QEL_HASH_FINAL(name, context) VORN_API void QEL_##name##Final(uint8_t* digest, context* source);
#define QEL_HASH_ALL(name, context) QEL_HASH_INIT(name, context) QEL_HASH_UPDATE(name, context) QEL_HASH_FINAL(name, context)
QEL_HASH_ALL(SHA224, QEL_SHA256Context)
QEL_HASH_ALL(SHA256, QEL_SHA256Context)
QEL_HASH_ALL(SHA384, QEL_SHA512Context)
QEL_HASH_ALL(SHA512, QEL_SHA512Context)
QEL_HASH_INIT(SHA512_256, QEL_SHA512Context) /* updated by QEL_SHA512Update */
QEL_HASH_FINAL(SHA512_256, QEL_SHA512Context)
QEL_HASH_INIT(SHA512_224, QEL_SHA512Context)
QEL_HASH_FINAL(SHA512_224, QEL_SHA512Context)

/* make_digest_ex for the 16 bytes of MD5 and the 20 of SHA-1. */
VORN_API void make_digest(char* text, const uint8_t* digest);
VORN_API void make_sha1_digest(char* text, const uint8_t* digest);

/* --- CRC-32. The caller initialises the register, hands all bytes to the batch routine, brings the bytes that it left at the end through
   a table, and inverts the register. */
enum {
    QEL_CRC32_BZIP2 = 0, /* polynomial 0x04C11DB7, highest bit first */
    QEL_CRC32_ZLIB = 1, /* the same, lowest bit first */
    QEL_CRC32_CASTAGNOLI = 2, /* 0x1EDC6F41, lowest bit first */
};
/* How many bytes it has consumed: whole groups of 16, or none. */
typedef size_t (*crc32_batch)(int kind, uint32_t* state, const uint8_t* bytes, size_t length);
VORN_API crc32_batch crc32_batch_update;
VORN_API size_t crc32_batch_none(int kind, uint32_t* state, const uint8_t* bytes, size_t length);
VORN_API size_t crc32_pclmul_select(int kind, uint32_t* state, const uint8_t* bytes, size_t length);
VORN_API const uint32_t crc32_table[256];
VORN_API int crc32_simd_minit(int type, int module_number);

/* The constants of one polynomial. */
typedef struct crc32_folding {
    uint64_t over_512[2], over_128[2], over_64, polynomial, quotient, unused;
} crc32_folding;
VORN_API size_t crc32_pclmul_batch(uint32_t* state, const uint8_t* bytes, size_t length, const crc32_folding* constants);
VORN_API size_t crc32_pclmul_reflected_batch(uint32_t* state, const uint8_t* bytes, size_t length, const crc32_folding* constants);

#ifdef __cplusplus
/// One kind of digest, for templates.
template <typename Context, auto Init, auto Update, auto Final, size_t Size> struct digest_kind {
    using context = Context;
    static constexpr auto init = Init;
    static constexpr auto update = Update;
    static constexpr auto finish = Final;
    static constexpr size_t size = Size;
};

/// The digest itself, or its hexadecimal text.
inline vorn_string* digest_result(const uint8_t* digest, size_t size, bool binary)
{
    if (binary) return vorn_string_init(reinterpret_cast<const char*>(digest), size, false);
    vorn_string* text = vorn_string_alloc(size * 2, false);
    make_digest_ex(text->val, digest, int(size));
    return text;
}
#endif
