/* The registry, and the list of all algorithms. */
#include "Vorn/base/convert.h"
#include "Vorn/base/hash.h"
#include "ext/hash/functions.h"

static_assert(sizeof(QEL_MD2Context) == 81 && sizeof(QEL_HAVALContext) == 184 && sizeof(QEL_TIGERContext) == 104 && sizeof(QEL_GOSTContext) == 120
        && sizeof(QEL_SNEFRUContext) == 108 && sizeof(QEL_WHIRLPOOLContext) == 168 && sizeof(keccak_sponge) == 224,
    "stored contexts have this layout");

namespace {

vorn_array registry;

// --- Typed functions behind the record's untyped ones

template <auto Init> struct init_of;
template <typename Context, void (*Init)(Context*)> struct init_of<Init> {
    using context = Context;
    static void call(void* context) { Init(static_cast<Context*>(context)); }
};
template <auto Update> struct update_of;
template <typename Context, void (*Update)(Context*, const void*, size_t)> struct update_of<Update> {
    static void call(void* context, const uint8_t* bytes, size_t length) { Update(static_cast<Context*>(context), bytes, length); }
};
template <auto Final> struct final_of;
template <typename Context, void (*Final)(uint8_t*, Context*)> struct final_of<Final> {
    static void call(uint8_t* digest, void* context) { Final(digest, static_cast<Context*>(context)); }
};

// --- What a restored context has to fulfil, so that nobody writes beyond its buffer

bool is_sound(const QEL_MD2Context& context) { return context.pending < 16; }
bool is_sound(const QEL_TIGERContext& context) { return context.pending < 64; }
bool is_sound(const QEL_GOSTContext& context) { return context.pending < 32; }
bool is_sound(const QEL_SNEFRUContext& context) { return context.pending < 32; }
bool is_sound(const keccak_sponge& context) { return context.byte_io_index < context.rate / 8; }
bool is_sound(const QEL_WHIRLPOOLContext& context)
{
    return context.pending >= 0 && context.pending < 64 && context.pending_bits / 8 == context.pending && context.pending_bits >= 0;
}
template <typename Context>
concept checked = requires(const Context& context)
{
    is_sound(context);
};

template <typename Context> int unserialize_checked(hash_context_state* hash, int64_t magic, const qval* value)
{
    constexpr bool is_sponge = std::is_same_v<Context, keccak_sponge>;
    if (magic != (is_sponge ? HASH_SERIALIZE_MAGIC_KECCAK : HASH_SERIALIZE_MAGIC_SPEC)) return -1;
    if (const int error = qel_hash_unserialize_spec(hash, value, hash->ops->serialize_spec)) return error;
    return is_sound(*static_cast<const Context*>(hash->context)) ? 0 : -2000;
}

int sha3_serialize(const hash_context_state* hash, int64_t* magic, qval* value)
{
    *magic = HASH_SERIALIZE_MAGIC_KECCAK;
    return qel_hash_serialize_spec(hash, value, hash->ops->serialize_spec);
}

template <auto Init, auto Update, auto Final>
constexpr qel_hash_ops algorithm(const char* name, size_t digest_size, size_t block_size, const char* spec, bool is_crypto = true)
{
    using context = typename init_of<Init>::context;
    qel_hash_ops ops = { name, init_of<Init>::call, update_of<Update>::call, final_of<Final>::call, qel_hash_copy, qel_hash_serialize,
        qel_hash_unserialize, spec, digest_size, block_size, sizeof(context), is_crypto };
    if constexpr (checked<context>) ops.hash_unserialize = unserialize_checked<context>;
    if constexpr (std::is_same_v<context, keccak_sponge>) ops.hash_serialize = sha3_serialize;
    return ops;
}

template <auto Init, auto Update, auto Final, auto Copy = qel_hash_copy> constexpr qel_hash_ops checksum(const char* name)
{
    constexpr bool is_long = sizeof(typename init_of<Init>::context) == 8;
    qel_hash_ops ops = algorithm<Init, Update, Final>(name, is_long ? 8 : 4, 4, is_long ? "q." : "l.", false);
    ops.hash_copy = Copy;
    return ops;
}

#define SAME(name) QEL_##name##Init, QEL_##name##Update, QEL_##name##Final
#define SHA3(size, name) algorithm<QEL_SHA3##size##Init, QEL_SHA3##size##Update, sha3_final>(name, size / 8, 200 - size / 4, "b200IiIIB")
#define TIGER(size, passes, name) algorithm<QEL_##passes##TIGERInit, QEL_TIGERUpdate, QEL_TIGER##size##Final>(name, size / 8, 64, "q3qb64l")
#define HAVAL(size, passes) \
    algorithm<QEL_##passes##HAVAL##size##Init, QEL_HAVALUpdate, QEL_HAVAL##size##Final>("haval" #size "," #passes, size / 8, 128, "l8l2b128")
#define HAVALS(passes) HAVAL(128, passes), HAVAL(160, passes), HAVAL(192, passes), HAVAL(224, passes), HAVAL(256, passes)

/// Scripts see them in this order.
constexpr qel_hash_ops algorithms[] = {
    algorithm<SAME(MD2)>("md2", 16, 16, "b48b16b16b."),
    algorithm<SAME(MD4)>("md4", 16, 64, "l4l2b64."),
    algorithm<SAME(MD5)>("md5", 16, 64, "llllllb64l16."),
    algorithm<SAME(SHA1)>("sha1", 20, 64, "l5l2b64."),
    algorithm<SAME(SHA224)>("sha224", 28, 64, "l8l2b64."),
    algorithm<SAME(SHA256)>("sha256", 32, 64, "l8l2b64."),
    algorithm<SAME(SHA384)>("sha384", 48, 128, "q8q2b128."),
    algorithm<QEL_SHA512_224Init, QEL_SHA512Update, QEL_SHA512_224Final>("sha512/224", 28, 128, "q8q2b128."),
    algorithm<QEL_SHA512_256Init, QEL_SHA512Update, QEL_SHA512_256Final>("sha512/256", 32, 128, "q8q2b128."),
    algorithm<SAME(SHA512)>("sha512", 64, 128, "q8q2b128."),
    SHA3(224, "sha3-224"),
    SHA3(256, "sha3-256"),
    SHA3(384, "sha3-384"),
    SHA3(512, "sha3-512"),
    algorithm<SAME(RIPEMD128)>("ripemd128", 16, 64, "l4l2b64."),
    algorithm<SAME(RIPEMD160)>("ripemd160", 20, 64, "l5l2b64."),
    algorithm<SAME(RIPEMD256)>("ripemd256", 32, 64, "l8l2b64."),
    algorithm<SAME(RIPEMD320)>("ripemd320", 40, 64, "l10l2b64."),
    algorithm<SAME(WHIRLPOOL)>("whirlpool", 64, 64, "q8b32iib64."),
    TIGER(128, 3, "tiger128,3"),
    TIGER(160, 3, "tiger160,3"),
    TIGER(192, 3, "tiger192,3"),
    TIGER(128, 4, "tiger128,4"),
    TIGER(160, 4, "tiger160,4"),
    TIGER(192, 4, "tiger192,4"),
    algorithm<SAME(SNEFRU)>("snefru", 32, 32, "l16l2bb32"),
    algorithm<SAME(GOST)>("gost", 32, 32, "l16l2bb32"),
    algorithm<QEL_GOSTInitCrypto, QEL_GOSTUpdate, QEL_GOSTFinal>("gost-crypto", 32, 32, "l16l2bb32"),
    checksum<SAME(ADLER32), QEL_ADLER32Copy>("adler32"),
    checksum<QEL_CRC32Init, QEL_CRC32Update, QEL_CRC32LEFinal, QEL_CRC32Copy>("crc32"),
    checksum<QEL_CRC32Init, QEL_CRC32BUpdate, QEL_CRC32BEFinal, QEL_CRC32Copy>("crc32b"),
    checksum<QEL_CRC32Init, QEL_CRC32CUpdate, QEL_CRC32BEFinal, QEL_CRC32Copy>("crc32c"),
    checksum<SAME(FNV132)>("fnv132"),
    checksum<QEL_FNV132Init, QEL_FNV1a32Update, QEL_FNV132Final>("fnv1a32"),
    checksum<SAME(FNV164)>("fnv164"),
    checksum<QEL_FNV164Init, QEL_FNV1a64Update, QEL_FNV164Final>("fnv1a64"),
    checksum<SAME(JOAAT)>("joaat"),
    HAVALS(3),
    HAVALS(4),
    HAVALS(5),
};

} // namespace

const qel_hash_ops* qel_hash_fetch_ops(vorn_string* name) { return static_cast<qel_hash_ops*>(vorn_hash_find_ptr_lc(&registry, name)); }

void qel_hash_register_algo(const char* name, const qel_hash_ops* ops)
{
    const size_t length = strlen(name);
    vorn_string* lower = vorn_string_alloc(length, true);
    vorn_str_tolower_copy(lower->val, name, length);
    vorn_hash_add_ptr(&registry, vorn_new_interned_string(lower), const_cast<qel_hash_ops*>(ops));
}

int qel_hash_copy(const qel_hash_ops* ops, const void* source, void* target)
{
    memcpy(target, source, ops->context_size);
    return 0;
}

void hashing::register_algorithms()
{
    _vorn_hash_init(&registry, 64, nullptr, true);
    for (const qel_hash_ops& ops : algorithms) {
        qel_hash_register_algo(ops.algo, &ops);
        if (!strcmp(ops.algo, "snefru")) qel_hash_register_algo("snefru256", &ops);
    }
}

void hashing::forget_algorithms() { vorn_hash_destroy(&registry); }

vorn_array* hashing::names(bool cryptographic_only)
{
    vorn_array* list = vorn_new_array(registry.element_count);
    for (vorn_element entry : elements(&registry)) {
        if (cryptographic_only && !static_cast<const qel_hash_ops*>(entry.val.ptr)->is_crypto) continue;
        qval name;
        qval_set_string(&name, vorn_string_hold(entry.key));
        vorn_hash_next_index_insert(list, &name);
    }
    return list;
}
