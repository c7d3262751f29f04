/* The functions of the older library mhash, where algorithms have numbers. */
#include "Vorn/api/constants.h"
#include "Vorn/base/owned.h"
#include "ext/hash/functions.h"

using namespace hashing;

namespace {

struct algorithm {
    const char *name, *registered; // null: nothing has this number
};

constexpr algorithm algorithms[] = {
    { "CRC32", "crc32" },
    { "MD5", "md5" },
    { "SHA1", "sha1" },
    { "HAVAL256", "haval256,3" },
    {},
    { "RIPEMD160", "ripemd160" },
    {},
    { "TIGER", "tiger192,3" },
    { "GOST", "gost" },
    { "CRC32B", "crc32b" },
    { "HAVAL224", "haval224,3" },
    { "HAVAL192", "haval192,3" },
    { "HAVAL160", "haval160,3" },
    { "HAVAL128", "haval128,3" },
    { "TIGER128", "tiger128,3" },
    { "TIGER160", "tiger160,3" },
    { "MD4", "md4" },
    { "SHA256", "sha256" },
    { "ADLER32", "adler32" },
    { "SHA224", "sha224" },
    { "SHA512", "sha512" },
    { "SHA384", "sha384" },
    { "WHIRLPOOL", "whirlpool" },
    { "RIPEMD128", "ripemd128" },
    { "RIPEMD256", "ripemd256" },
    { "RIPEMD320", "ripemd320" },
    {},
    { "SNEFRU256", "snefru256" },
    { "MD2", "md2" },
    { "FNV132", "fnv132" },
    { "FNV1A32", "fnv1a32" },
    { "FNV164", "fnv164" },
    { "FNV1A64", "fnv1a64" },
    { "JOAAT", "joaat" },
    { "CRC32C", "crc32c" },
};

algorithm find(int64_t id) { return id >= 0 && id < int64_t(std::size(algorithms)) ? algorithms[id] : algorithm{}; }

const qel_hash_ops* operations(int64_t id)
{
    const char* name = find(id).registered;
    if (!name) return nullptr;
    const string_ref text(vorn_string_from_text(name));
    return qel_hash_fetch_ops(text);
}

/// The highest number, not how many there are.
int64_t mhash_count() { return int64_t(std::size(algorithms)) - 1; }

const char* mhash_get_hash_name(int64_t id) { return find(id).name; }

/// By this name mhash calls the size of the digest.
std::optional<int64_t> mhash_get_block_size(int64_t id)
{
    const qel_hash_ops* ops = operations(id);
    if (!ops) return {};
    return int64_t(ops->digest_size);
}

vorn_string* mhash(int64_t id, std::string_view data, vorn_string* key)
{
    const char* name = find(id).registered;
    const string_ref algo(vorn_string_from_text(name ? name : ""));
    return key ? hmac_text(algo, data, { key->val, key->len }, true) : hash_text(algo, data, true);
}

/// The salted key of OpenPGP (RFC 4880, 3.7.1.2).
vorn_string* mhash_keygen_s2k(int64_t id, std::string_view password, std::string_view salt, int64_t length)
{
    const auto size = int32_t(length);
    if (size <= 0) return vorn_argument_value_error(4, "must be a greater than 0"), nullptr;
    const qel_hash_ops* ops = operations(id);
    if (!ops) return nullptr;
    uint8_t first[8] = {};
    memcpy(first, salt.data(), std::min(salt.size(), sizeof first));

    vorn_string* key = new_result(size_t(size));
    void* context = new_context(ops);
    auto* digest = static_cast<uint8_t*>(_emalloc(ops->digest_size));
    size_t round = 0;
    for (size_t done = 0; done < key->len; done += ops->digest_size, round++) {
        ops->hash_init(context);
        const uint8_t zero = 0;
        for (size_t i = 0; i < round; i++) ops->hash_update(context, &zero, 1);
        ops->hash_update(context, first, sizeof first);
        feed(ops, context, password);
        ops->hash_final(digest, context);
        memcpy(key->val + done, digest, std::min(ops->digest_size, key->len - done));
    }
    wipe_and_free(digest, ops->digest_size);
    wipe_and_free(context, ops->context_size);
    return key;
}

} // namespace

void mhash_register_constants(int module_number)
{
    for (size_t id = 0; id < std::size(algorithms); id++) {
        if (!algorithms[id].name) continue;
        char name[32];
        const int length = snprintf(name, sizeof name, "MHASH_%s", algorithms[id].name);
        vorn_register_long_constant(name, size_t(length), int64_t(id), VORN_CONSTANT_PERSISTENT, module_number);
    }
}

extern constexpr vorn_function_entry mhash_functions[] = {
    fn<"mhash_get_block_size(int $algo): int|false", mhash_get_block_size>,
    fn<"mhash_get_hash_name(int $algo): string|false", mhash_get_hash_name>,
    fn<"mhash_keygen_s2k(int $algo, string $password, string $salt, int $length): string|false", mhash_keygen_s2k>,
    fn<"mhash_count(): int", mhash_count>,
    fn<"mhash(int $algo, string $data, ?string $key = null): string|false", mhash>,
    {},
};
