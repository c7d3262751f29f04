/* HMAC with any cryptographic algorithm, and the derivation of keys with it: PBKDF2 (RFC 8018) and HKDF (RFC 5869).

   Keys, and what is made from them, are wiped before their memory is given back. */
#include "ext/hash/functions.h"
#include "main/streams/globals.h"

using namespace hashing;

uint8_t* hashing::new_inner_pad(const qel_hash_ops* ops, void* context, std::string_view key)
{
    auto* pad = static_cast<uint8_t*>(_ecalloc(1, ops->block_size));
    if (key.size() > ops->block_size) {
        ops->hash_init(context);
        feed(ops, context, key);
        ops->hash_final(pad, context);
    } else {
        memcpy(pad, key.data(), key.size());
    }
    for (size_t i = 0; i < ops->block_size; i++) pad[i] ^= 0x36;
    return pad;
}

void hashing::finish_hmac(const qel_hash_ops* ops, void* context, uint8_t* pad, uint8_t* digest)
{
    for (size_t i = 0; i < ops->block_size; i++) pad[i] ^= 0x36 ^ 0x5c;
    ops->hash_init(context);
    ops->hash_update(context, pad, ops->block_size);
    ops->hash_update(context, digest, ops->digest_size);
    ops->hash_final(digest, context);
}

namespace {

const qel_hash_ops* find(vorn_string* algo)
{
    const qel_hash_ops* ops = qel_hash_fetch_ops(algo);
    if (ops && ops->is_crypto) return ops;
    vorn_argument_value_error(1, "must be a valid cryptographic hashing algorithm");
    return nullptr;
}

/// HMAC of many messages with one key: both pads are hashed only once.
struct keyed_hash {
    const qel_hash_ops* ops;
    void *context, *inner, *outer;

    keyed_hash(const qel_hash_ops* ops, std::string_view key)
        : ops(ops)
        , context(new_context(ops))
        , inner(new_context(ops))
        , outer(new_context(ops))
    {
        uint8_t* pad = new_inner_pad(ops, context, key);
        ops->hash_init(inner);
        ops->hash_update(inner, pad, ops->block_size);
        for (size_t i = 0; i < ops->block_size; i++) pad[i] ^= 0x36 ^ 0x5c;
        ops->hash_init(outer);
        ops->hash_update(outer, pad, ops->block_size);
        wipe_and_free(pad, ops->block_size);
        continue_from(inner);
    }
    void release()
    {
        for (void* memory : { context, inner, outer }) wipe_and_free(memory, ops->context_size);
    }
    void continue_from(const void* pad)
    {
        ops->hash_init(context);
        ops->hash_copy(ops, pad, context);
    }
    void update(std::string_view text) { feed(ops, context, text); }
    /// The next message may follow.
    void finish(uint8_t* digest)
    {
        ops->hash_final(digest, context);
        continue_from(outer);
        ops->hash_update(context, digest, ops->digest_size);
        ops->hash_final(digest, context);
        continue_from(inner);
    }
};

std::string_view text_of(const uint8_t* bytes, size_t size) { return { reinterpret_cast<const char*>(bytes), size }; }

/// HMAC of whatever `feed_data` feeds; null when that fails.
vorn_string* hmac(const qel_hash_ops* ops, std::string_view key, bool binary, auto feed_data)
{
    void* context = new_context(ops);
    uint8_t* pad = new_inner_pad(ops, context, key);
    auto* digest = static_cast<uint8_t*>(_emalloc(ops->digest_size));
    ops->hash_init(context);
    ops->hash_update(context, pad, ops->block_size);
    vorn_string* result = nullptr;
    if (feed_data(context)) {
        ops->hash_final(digest, context);
        finish_hmac(ops, context, pad, digest);
        result = digest_result(digest, ops->digest_size, binary);
    }
    _efree(digest);
    wipe_and_free(pad, ops->block_size);
    wipe_and_free(context, ops->context_size);
    return result;
}

vorn_string* hash_hmac_file(vorn_string* algo, path filename, std::string_view key, bool binary)
{
    const qel_hash_ops* ops = find(algo);
    if (!ops) return nullptr;
    return hmac(ops, key, binary, [=](void* context) {
        return files::take_whole(filename, file_globals.default_context, [=](std::string_view chunk) {
            feed(ops, context, chunk);
            return true;
        });
    });
}

vorn_array* hash_hmac_algos() { return names(true); }

vorn_string* hash_pbkdf2(vorn_string* algo, std::string_view password, std::string_view salt, int64_t iterations, int64_t length, bool binary)
{
    const qel_hash_ops* ops = find(algo);
    if (!ops) return nullptr;
    if (salt.size() > INT32_MAX - 4) return vorn_argument_value_error(3, "must be less than or equal to INT_MAX - 4 bytes"), nullptr;
    if (iterations <= 0) return vorn_argument_value_error(4, "must be greater than 0"), nullptr;
    if (length < 0) return vorn_argument_value_error(5, "must be greater than or equal to 0"), nullptr;

    const size_t block = ops->digest_size;
    if (length == 0) length = int64_t(binary ? block : block * 2);
    vorn_string* result = new_result(size_t(length));
    keyed_hash keyed(ops, password);
    auto* digest = static_cast<uint8_t*>(_safe_emalloc(4, block, 1)); // the last digest, their sum, and the sum as text
    uint8_t* sum = digest + block;
    char* text = reinterpret_cast<char*>(sum + block);
    const size_t piece = binary ? block : block * 2;
    uint32_t number = 0;
    for (size_t done = 0; done < result->len; done += piece) {
        number++;
        const uint8_t counter[4] = { uint8_t(number >> 24), uint8_t(number >> 16), uint8_t(number >> 8), uint8_t(number) };
        keyed.update(salt);
        keyed.update(text_of(counter, 4));
        keyed.finish(digest);
        memcpy(sum, digest, block);
        for (int64_t round = 1; round < iterations; round++) {
            keyed.update(text_of(digest, block));
            keyed.finish(digest);
            for (size_t i = 0; i < block; i++) sum[i] ^= digest[i];
        }
        if (!binary) make_digest_ex(text, sum, int(block));
        memcpy(result->val + done, binary ? reinterpret_cast<char*>(sum) : text, std::min(piece, result->len - done));
    }
    wipe_and_free(digest, 4 * block + 1);
    keyed.release();
    return result;
}

vorn_string* hash_hkdf(vorn_string* algo, std::string_view key, int64_t length, std::string_view info, std::string_view salt)
{
    const qel_hash_ops* ops = find(algo);
    if (!ops) return nullptr;
    const size_t block = ops->digest_size;
    if (key.empty()) return vorn_argument_value_error(2, "cannot be empty"), nullptr;
    if (length < 0) return vorn_argument_value_error(3, "must be greater than or equal to 0"), nullptr;
    if (size_t(length) > block * 255) return vorn_argument_value_error(3, "must be less than or equal to %zd", block * 255), nullptr;

    vorn_string* result = new_result(length ? size_t(length) : block);
    auto* digest = static_cast<uint8_t*>(_emalloc(block));
    keyed_hash extracting(ops, salt);
    extracting.update(key);
    extracting.finish(digest);
    extracting.release();

    keyed_hash expanding(ops, text_of(digest, block));
    uint8_t number = 0;
    for (size_t done = 0; done < result->len; done += block) {
        if (done) expanding.update(text_of(digest, block));
        expanding.update(info);
        number++;
        expanding.update(text_of(&number, 1));
        expanding.finish(digest);
        memcpy(result->val + done, digest, std::min(block, result->len - done));
    }
    wipe_and_free(digest, block);
    expanding.release();
    return result;
}

} // namespace

vorn_string* hashing::hmac_text(vorn_string* algo, std::string_view data, std::string_view key, bool binary)
{
    const qel_hash_ops* ops = find(algo);
    if (!ops) return nullptr;
    return hmac(ops, key, binary, [=](void* context) {
        feed(ops, context, data);
        return true;
    });
}

extern constexpr vorn_function_entry hmac_functions[] = {
    fn<"hash_hmac(string $algo, string $data, string $key, bool $binary = false): string", hmac_text>,
    fn<"hash_hmac_file(string $algo, string $filename, string $key, bool $binary = false): string|false", hash_hmac_file>,
    fn<"hash_hmac_algos(): array", hash_hmac_algos>,
    fn<"hash_pbkdf2(string $algo, string $password, string $salt, int $iterations, int $length = 0, bool $binary = false): string", hash_pbkdf2>,
    fn<"hash_hkdf(string $algo, string $key, int $length = 0, string $info = \"\", string $salt = \"\"): string", hash_hkdf>,
    {},
};
