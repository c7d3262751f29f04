/* The "hash" module for other modules: the registry of algorithms, and every algorithm by itself.

   An algorithm is a read-only record. Whatever knows it only through qel_hash_fetch_ops works with those of other modules, too. */
#pragma once

#include "Vorn/api/module.h"
#include "ext/standard/digests/digests.h"

typedef struct hash_context_state hash_context_state;

typedef struct qel_hash_ops {
    const char* algo; /* lower case */
    void (*hash_init)(void* context); /* also of a context that has been used */
    void (*hash_update)(void* context, const uint8_t* bytes, size_t length);
    void (*hash_final)(uint8_t* digest, void* context); /* the context is spent then */
    int (*hash_copy)(const struct qel_hash_ops* ops, const void* source, void* target); /* 0: done. Must not fail for cryptographic ones */
    /* Null for contexts that cannot be stored. 0 is success; `magic` names the kind of value. */
    int (*hash_serialize)(const hash_context_state* hash, int64_t* magic, qval* value);
    int (*hash_unserialize)(hash_context_state* hash, int64_t magic, const qval* value);
    const char* serialize_spec; /* see serialize.cpp */
    size_t digest_size, block_size, context_size; /* a digest is never longer than a block of a cryptographic algorithm */
    unsigned is_crypto : 1; /* fit for HMAC */
} qel_hash_ops;

/* A HashContext object. */
struct hash_context_state {
    const qel_hash_ops* ops;
    void* context; /* null: never initialised, or finished */
    int64_t options;
    uint8_t* key; /* HMAC: the key block, combined with the inner pad */
    vorn_object std;
};
VORN_API vorn_class_entry* qel_hashcontext_ce;

/* Names in any case; null when unknown. */
VORN_API const qel_hash_ops* qel_hash_fetch_ops(vorn_string* name);
/* While modules start. A name that exists stays as it is. */
VORN_API void qel_hash_register_algo(const char* name, const qel_hash_ops* ops);
VORN_API int qel_hash_copy(const qel_hash_ops* ops, const void* source, void* target);

/* --- Storing contexts, as serialize.cpp describes. 0, or a negative code. */
enum { HASH_SERIALIZE_MAGIC_SPEC = 2, HASH_SERIALIZE_MAGIC_KECCAK = 100 };
VORN_API int qel_hash_serialize_spec(const hash_context_state* hash, qval* value, const char* spec);
VORN_API int qel_hash_unserialize_spec(hash_context_state* hash, const qval* value, const char* spec);
VORN_API int qel_hash_serialize(const hash_context_state* hash, int64_t* magic, qval* value);
VORN_API int qel_hash_unserialize(hash_context_state* hash, int64_t magic, const qval* value);

/* --- Contexts. They are stored field by field: their layout stays. */
QEL_DIGEST_CONTEXT(QEL_MD4Context, uint32_t, 4, 64)
QEL_DIGEST_CONTEXT(QEL_RIPEMD160Context, uint32_t, 5, 64)
QEL_DIGEST_CONTEXT(QEL_RIPEMD320Context, uint32_t, 10, 64)
typedef QEL_MD4Context QEL_RIPEMD128Context;
typedef QEL_SHA256Context QEL_RIPEMD256Context;

typedef struct QEL_MD2Context {
    uint8_t state[48], checksum[16], buffer[16], pending;
} QEL_MD2Context;

typedef struct QEL_HAVALContext {
    uint32_t state[8], count[2];
    uint8_t buffer[128];
    uint8_t passes;
    uint16_t output; /* in bits */
    void (*transform)(struct QEL_HAVALContext* context, const uint8_t* blocks, size_t count);
} QEL_HAVALContext;

typedef struct QEL_TIGERContext {
    uint64_t state[3], bits; /* of whole blocks */
    uint8_t buffer[64];
    uint32_t pending, four_passes;
} QEL_TIGERContext;

typedef struct QEL_GOSTContext {
    uint32_t state[16]; /* the value, and the sum of all blocks */
    uint32_t count[2];
    uint8_t pending, buffer[32];
    const uint32_t (*boxes)[256];
} QEL_GOSTContext;

typedef struct QEL_SNEFRUContext {
    uint32_t state[16]; /* the value, and the block at work */
    uint32_t count[2]; /* high word first */
    uint8_t pending, buffer[32];
} QEL_SNEFRUContext;

typedef struct QEL_WHIRLPOOLContext {
    uint64_t state[8];
    uint8_t bits[32]; /* so far, a number with its highest byte first */
    int32_t pending, pending_bits;
    uint8_t buffer[64];
} QEL_WHIRLPOOLContext;

typedef struct keccak_sponge {
    uint64_t state[25]; /* lanes 1, 2, 8, 12, 17 and 20 with all bits inverted */
    uint32_t rate; /* in bits */
    uint32_t byte_io_index, squeezing;
    uint32_t fixed_output_length; /* in bits */
    uint8_t delimited_suffix;
} keccak_sponge;

/* --- The algorithms. Final writes the digest; initialise the context again before the next use. */
QEL_HASH_ALL(MD2, QEL_MD2Context)
QEL_HASH_ALL(MD4, QEL_MD4Context)
QEL_HASH_ALL(RIPEMD128, QEL_RIPEMD128Context)
QEL_HASH_ALL(RIPEMD160, QEL_RIPEMD160Context)
QEL_HASH_ALL(RIPEMD256, QEL_RIPEMD256Context)
QEL_HASH_ALL(RIPEMD320, QEL_RIPEMD320Context)
QEL_HASH_ALL(WHIRLPOOL, QEL_WHIRLPOOLContext)
QEL_HASH_ALL(SNEFRU, QEL_SNEFRUContext)
QEL_HASH_ALL(GOST, QEL_GOSTContext)
VORN_API void QEL_GOSTInitCrypto(QEL_GOSTContext* target);

QEL_HASH_INIT(3TIGER, QEL_TIGERContext)
QEL_HASH_INIT(4TIGER, QEL_TIGERContext)
QEL_HASH_UPDATE(TIGER, QEL_TIGERContext)
QEL_HASH_FINAL(TIGER128, QEL_TIGERContext)
QEL_HASH_FINAL(TIGER160, QEL_TIGERContext)
QEL_HASH_FINAL(TIGER192, QEL_TIGERContext)

#define QEL_HAVAL_SIZES(X) X(128) X(160) X(192) X(224) X(256)
#define QEL_HAVAL(size)                           \
    QEL_HASH_INIT(3HAVAL##size, QEL_HAVALContext) \
    QEL_HASH_INIT(4HAVAL##size, QEL_HAVALContext) \
    QEL_HASH_INIT(5HAVAL##size, QEL_HAVALContext) \
    QEL_HASH_FINAL(HAVAL##size, QEL_HAVALContext)
QEL_HAVAL_SIZES(QEL_HAVAL)
QEL_HASH_UPDATE(HAVAL, QEL_HAVALContext)

#define QEL_SHA3_SIZES(X) X(224) X(256) X(384) X(512)
#define QEL_SHA3(size) QEL_HASH_INIT(SHA3##size, keccak_sponge) QEL_HASH_UPDATE(SHA3##size, keccak_sponge)
QEL_SHA3_SIZES(QEL_SHA3)
VORN_API void sha3_final(uint8_t* digest, keccak_sponge* source);

QEL_HASH_ALL(ADLER32, uint32_t)
VORN_API int QEL_ADLER32Copy(const qel_hash_ops* ops, const void* source, void* target);
QEL_HASH_INIT(CRC32, uint32_t)
QEL_HASH_UPDATE(CRC32, uint32_t) /* as in bzip2 */
QEL_HASH_UPDATE(CRC32B, uint32_t) /* as in zlib */
QEL_HASH_UPDATE(CRC32C, uint32_t) /* Castagnoli's */
QEL_HASH_FINAL(CRC32LE, uint32_t) /* lowest byte first */
QEL_HASH_FINAL(CRC32BE, uint32_t)
VORN_API int QEL_CRC32Copy(const qel_hash_ops* ops, const void* source, void* target);
QEL_HASH_ALL(FNV132, uint32_t)
QEL_HASH_UPDATE(FNV1a32, uint32_t)
QEL_HASH_ALL(FNV164, uint64_t)
QEL_HASH_UPDATE(FNV1a64, uint64_t)
QEL_HASH_ALL(JOAAT, uint32_t)
