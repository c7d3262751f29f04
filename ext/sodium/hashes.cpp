/* Hashes, authentication codes, and keys derived from one master key. */
#include "ext/sodium/functions.h"

namespace sodium {
namespace {

// Each function here checks its arguments first, throwing a SodiumException on a bad length, then
// lets the library write into a string from room. The one-shot functions finish in a single call.
// Streaming hashes keep the library's raw state as a string in a script variable: generichash_init
// creates it, generichash_update rewrites it in place, and generichash_final consumes it. Both of
// those work on a hash_state copy, which its destructor wipes.
bool is_output_length(int64_t length)
{
    if (length >= int64_t(crypto_generichash_BYTES_MIN) && length <= int64_t(crypto_generichash_BYTES_MAX)) return true;
    fail("unsupported output length");
    return false;
}

bool is_hash_key(bytes key)
{
    // An empty key passes and means hashing without a key. Otherwise 16 to 64 bytes are accepted,
    // so a key of 15 bytes throws.
    if (key.empty() || (key.size() >= crypto_generichash_KEYBYTES_MIN && key.size() <= crypto_generichash_KEYBYTES_MAX)) return true;
    fail("unsupported key length");
    return false;
}

vorn_string* generichash(bytes message, bytes key, std::optional<int64_t> length)
{
    const int64_t size = length.value_or(crypto_generichash_BYTES);
    // The checks come before the cast to size_t, which would turn -1 into an enormous length. Past
    // them the size is between 16 and 64.
    if (!is_output_length(size) || !is_hash_key(key)) return nullptr;
    vorn_string* hash = room(size_t(size));
    return crypto_generichash(start(hash), hash->len, start(message), message.size(), start(key), key.size()) == 0 ? hash : fail(hash);
}

struct hash_state : borrowed_state<crypto_generichash_state> {
    /// False after throwing. The library believes how many bytes wait in the state's buffer, and a script can hand over anything of that length.
    bool take_checked(const reference& variable)
    {
        if (!take(variable)) return false;
        // Runs once: hashing "abc" without a key must leave a count of 3 at the place that
        // waiting() reads. If it reads anything else, the count does not live there, and comparing
        // it would mean nothing.
        static const bool is_place_known = [] {
            hash_state probe;
            crypto_generichash_init(&probe.state, nullptr, 0, crypto_generichash_BYTES);
            crypto_generichash_update(&probe.state, start("abc"), 3);
            return probe.waiting() == 3;
        }();
        if (!is_place_known || waiting() <= 256) return true;
        vorn_argument_error(sodium_exception_ce, 1, "must be a reference to a state");
        return false;
    }

private:
    uint64_t waiting() const
    {
        uint64_t count;
        memcpy(&count, reinterpret_cast<const char*>(&state) + 352, sizeof count);
        return count;
    }
};

vorn_string* generichash_init(bytes key, std::optional<int64_t> length)
{
    const int64_t size = length.value_or(crypto_generichash_BYTES);
    if (!is_output_length(size) || !is_hash_key(key)) return nullptr;
    hash_state own;
    if (crypto_generichash_init(&own.state, start(key), key.size(), size_t(size)) != 0) return fail();
    return own.as_string();
}

bool generichash_update(reference state, bytes message)
{
    // The library advances the copy, so give_back must write it over the variable's text, or this
    // message would be missing from the final hash.
    hash_state own;
    if (!own.take_checked(state)) return false;
    crypto_generichash_update(&own.state, start(message), message.size());
    own.give_back();
    return true;
}

vorn_string* generichash_final(reference state, std::optional<int64_t> length)
{
    hash_state own;
    if (!own.take_checked(state)) return nullptr;
    const int64_t size = length.value_or(crypto_generichash_BYTES);
    // A bad length is refused before the state is touched, so the script can call again with a
    // valid one.
    if (!is_output_length(size)) return nullptr;
    vorn_string* hash = room(size_t(size));
    if (crypto_generichash_final(&own.state, start(hash), hash->len) != 0) return fail(hash);
    // The bytes are wiped while the variable still holds the string; after forget, home may no
    // longer be used.
    sodium_memzero(own.home->val, own.home->len);
    forget(state);
    return hash;
}

vorn_string* shorthash(bytes message, bytes key)
{
    // The library takes no key length and reads a fixed number of bytes, so a shorter key would be
    // read past its end.
    if (!has_length(key, 2, SHORTHASH_KEYBYTES)) return nullptr;
    vorn_string* hash = room(crypto_shorthash_BYTES);
    return crypto_shorthash(start(hash), start(message), message.size(), start(key)) == 0 ? hash : fail(hash);
}

vorn_string* auth(bytes message, bytes key)
{
    if (!has_length(key, 2, AUTH_KEYBYTES)) return nullptr;
    vorn_string* code = room(crypto_auth_BYTES);
    return crypto_auth(start(code), start(message), message.size(), start(key)) == 0 ? code : fail(code);
}

bool auth_verify(bytes mac, bytes message, bytes key)
{
    // False means a mismatch or a thrown exception. The key is checked first: when both lengths
    // are wrong, the message is about argument 3.
    return has_length(key, 3, AUTH_KEYBYTES) && has_length(mac, 1, AUTH_BYTES)
        && crypto_auth_verify(start(mac), start(message), message.size(), start(key)) == 0;
}

vorn_string* derive_from_key(int64_t subkey_length, int64_t subkey_id, bytes context, bytes key)
{
    const auto refuse = [](uint32_t number, const char* message) {
        vorn_argument_error(sodium_exception_ce, number, "%s", message);
        return nullptr;
    };
    if (subkey_length < KDF_BYTES_MIN.i) return refuse(1, "must be greater than or equal to SODIUM_CRYPTO_KDF_BYTES_MIN");
    if (subkey_length > KDF_BYTES_MAX.i) return refuse(1, "must be less than or equal to SODIUM_CRYPTO_KDF_BYTES_MAX");
    // The id becomes unsigned below, where -1 would turn into 2^64 - 1.
    if (subkey_id < 0) return refuse(2, "must be greater than or equal to 0");
    if (!has_length(context, 3, KDF_CONTEXTBYTES) || !has_length(key, 4, KDF_KEYBYTES)) return nullptr;
    vorn_string* subkey = room(size_t(subkey_length));
    crypto_kdf_derive_from_key(start(subkey), subkey->len, uint64_t(subkey_id), context.data(), start(key));
    return subkey;
}

} // namespace

// The extern declaration in the header gives this table external linkage; constexpr alone would
// keep it local to the file. Each row uses secret, so an exception leaving a function loses its
// recorded arguments.
constexpr vorn_function_entry hash_functions[] = {
    secret<"sodium_crypto_generichash(string $message, string $key = \"\", int $length = SODIUM_CRYPTO_GENERICHASH_BYTES): string", generichash>,
    secret<"sodium_crypto_generichash_init(string $key = \"\", int $length = SODIUM_CRYPTO_GENERICHASH_BYTES): string", generichash_init>,
    secret<"sodium_crypto_generichash_update(&$state, string $message): bool", generichash_update>,
    secret<"sodium_crypto_generichash_final(&$state, int $length = SODIUM_CRYPTO_GENERICHASH_BYTES): string", generichash_final>,
    secret<"sodium_crypto_shorthash(string $message, string $key): string", shorthash>,
    secret<"sodium_crypto_auth(string $message, string $key): string", auth>,
    secret<"sodium_crypto_auth_verify(string $mac, string $message, string $key): bool", auth_verify>,
    secret<"sodium_crypto_kdf_derive_from_key(int $subkey_length, int $subkey_id, string $context, string $key): string", derive_from_key>,
    {},
};

} // namespace sodium
