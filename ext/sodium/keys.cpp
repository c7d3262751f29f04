/* Pairs of keys: making them, taking them apart, exchanging keys over them, signing. A pair is the secret key, then the public one. */
#include "ext/sodium/functions.h"

namespace sodium {
namespace {

/// A new pair: `call` gets the places for the public and the secret key.
template <size_t SecretSize, size_t PublicSize, typename Call> vorn_string* new_pair(Call call)
{
    // The library's functions want the public key first, while the pair stores it last, hence the
    // swapped places. A box pair has its secret key in bytes 0 to 31 and its public key in 32 to
    // 63; a signing pair has 64 secret bytes, then 32 public ones. A nonzero result from the call
    // frees the string and throws.
    vorn_string* pair = room(SecretSize + PublicSize);
    return call(start(pair) + SecretSize, start(pair)) == 0 ? pair : fail(pair);
}

/// Part of a pair.
template <const constant_row& PairLength, size_t From, size_t Length> vorn_string* part(bytes key_pair)
{
    // The length check keeps From inside the text, since substr throws a C++ exception beyond the
    // end. For the public half of a signing pair, From is 64 and Length 32, which copies bytes 64
    // to 95 of 96.
    return has_length(key_pair, 1, PairLength) ? copy(key_pair.substr(From, Length)) : nullptr;
}

// Builds the same layout as new_pair, so part can take the result apart again. Just the lengths
// are checked; whether the two keys belong together is up to the caller.
template <const constant_row& SecretLength, const constant_row& PublicLength> vorn_string* join(bytes secret_key, bytes public_key)
{
    if (!has_length(secret_key, 1, SecretLength) || !has_length(public_key, 2, PublicLength)) return nullptr;
    return vorn_string_concat2(secret_key.data(), secret_key.size(), public_key.data(), public_key.size());
}

/// 32 bytes made out of one key by a function of the library.
template <const constant_row& Length, int (*Convert)(unsigned char*, const unsigned char*), native::text Fault> vorn_string* convert(bytes key)
{
    // Convert gets bare pointers, so this check is what keeps it from reading past the key. Each
    // conversion used in the table below writes exactly 32 bytes; another one must do the same to
    // fit the result.
    if (!has_length(key, 1, Length)) return nullptr;
    vorn_string* result = room(32);
    return Convert(start(result), start(key)) == 0 ? result : fail(result, Fault.characters);
}

// The library's function already takes the public place, then the secret one, so it serves as the
// call without a wrapper.
vorn_string* box_keypair() { return new_pair<crypto_box_SECRETKEYBYTES, crypto_box_PUBLICKEYBYTES>(crypto_box_keypair); }

vorn_string* box_seed_keypair(bytes seed)
{
    // The seed fully determines the pair: the same 32 bytes give the same keys again. The lambda
    // adds the seed to the two places that new_pair hands over.
    if (!has_length(seed, 1, BOX_SEEDBYTES)) return nullptr;
    return new_pair<crypto_box_SECRETKEYBYTES, crypto_box_PUBLICKEYBYTES>(
        [&](uint8_t* public_key, uint8_t* secret_key) { return crypto_box_seed_keypair(public_key, secret_key, start(seed)); });
}

// --- Signatures

vorn_string* sign_keypair() { return new_pair<crypto_sign_SECRETKEYBYTES, crypto_sign_PUBLICKEYBYTES>(crypto_sign_keypair); }

vorn_string* sign_seed_keypair(bytes seed)
{
    // As with box_seed_keypair, an equal seed gives an equal pair, but here the secret key is 64
    // bytes long and the whole pair 96.
    if (!has_length(seed, 1, SIGN_SEEDBYTES)) return nullptr;
    return new_pair<crypto_sign_SECRETKEYBYTES, crypto_sign_PUBLICKEYBYTES>(
        [&](uint8_t* public_key, uint8_t* secret_key) { return crypto_sign_seed_keypair(public_key, secret_key, start(seed)); });
}

vorn_string* sign(bytes message, bytes secret_key)
{
    if (!has_length(secret_key, 2, SIGN_SECRETKEYBYTES)) return nullptr;
    // The signature goes in front of the message, so a message of 5 bytes needs 69. Passing the 64
    // as extra lets room check the sum for overflow, and this is the case in which it can return
    // null.
    vorn_string* result = room(message.size(), crypto_sign_BYTES);
    if (!result) return nullptr;
    unsigned long long length;
    if (crypto_sign(start(result), &length, start(message), message.size(), start(secret_key)) != 0) return fail(result);
    return cut(result, length);
}

vorn_string* sign_open(bytes signed_message, bytes public_key)
{
    if (!has_length(public_key, 2, SIGN_PUBLICKEYBYTES)) return nullptr;
    // The owner frees the buffer on the early return below. The buffer is as long as the signed
    // input, which is more than the message needs: 69 bytes in give 5 out, and cut drops the rest.
    string_ref result(room(signed_message.size()));
    unsigned long long length;
    // A signature that does not match is an ordinary answer, not an error: null goes back without
    // an exception, and the script gets the false of the row's string|false. Input shorter than a
    // signature ends here too.
    if (crypto_sign_open(start(result), &length, start(signed_message), signed_message.size(), start(public_key)) != 0) return nullptr;
    // give_away hands the string over to cut, which returns it or frees it; otherwise the owner
    // would release the result as well.
    return cut(result.give_away(), length);
}

vorn_string* sign_detached(bytes message, bytes secret_key)
{
    if (!has_length(secret_key, 2, SIGN_SECRETKEYBYTES)) return nullptr;
    vorn_string* signature = room(crypto_sign_BYTES);
    // The library reports how much it wrote, so the buffer starts out zeroed rather than holding
    // leftover memory.
    memset(signature->val, 0, signature->len);
    unsigned long long length;
    if (crypto_sign_detached(start(signature), &length, start(message), message.size(), start(secret_key)) != 0)
        return fail(signature, "signature creation failed");
    // Checked before cut, which would accept a length of 0 and return an empty signature, and
    // would report one above 64 as an arithmetic overflow.
    if (!length || length > signature->len) return fail(signature, "signature has a bogus size");
    return cut(signature, length);
}

bool sign_verify_detached(bytes signature, bytes message, bytes public_key)
{
    // The lengths are checked from left to right, and the first wrong one throws, so false stands
    // for either an exception or a signature that does not match.
    return has_length(signature, 1, SIGN_BYTES) && has_length(public_key, 3, SIGN_PUBLICKEYBYTES)
        && crypto_sign_verify_detached(start(signature), start(message), message.size(), start(public_key)) == 0;
}

// --- Key exchange

vorn_string* kx_keypair()
{
    // The secret key is plain random bytes, and the public key is computed from it, so the secret
    // place must be filled first.
    return new_pair<crypto_kx_SECRETKEYBYTES, crypto_kx_PUBLICKEYBYTES>([](uint8_t* public_key, uint8_t* secret_key) {
        randombytes_buf(secret_key, crypto_kx_SECRETKEYBYTES);
        return crypto_scalarmult_base(public_key, secret_key);
    });
}

vorn_string* kx_seed_keypair(bytes seed)
{
    if (!has_length(seed, 1, KX_SEEDBYTES)) return nullptr;
    return new_pair<crypto_kx_SECRETKEYBYTES, crypto_kx_PUBLICKEYBYTES>([&](uint8_t* public_key, uint8_t* secret_key) {
        // The hash of the seed becomes the secret key. The -1 reaches new_pair, which frees the
        // half-made pair and throws.
        if (crypto_generichash(secret_key, crypto_kx_SECRETKEYBYTES, start(seed), seed.size(), nullptr, 0) != 0) return -1;
        return crypto_scalarmult_base(public_key, secret_key);
    });
}

/// Both sides hash the same bytes, the client's public key first, and take the halves of the result in opposite order.
template <bool IsClient> vorn_array* session_keys(bytes key_pair, bytes other_key)
{
    if (!has_length(key_pair, 1, KX_KEYPAIRBYTES) || !has_length(other_key, 2, KX_PUBLICKEYBYTES)) return nullptr;
    // The hash needs the client's key first on both sides, so the pointers are sorted by role and
    // not by owner. On the server, client points to the other key and server to the public half of
    // its own pair.
    const uint8_t *own_key = start(key_pair) + crypto_kx_SECRETKEYBYTES, *client = IsClient ? own_key : start(other_key),
                  *server = IsClient ? start(other_key) : own_key;
    uint8_t shared[crypto_scalarmult_BYTES], keys[2 * crypto_kx_SESSIONKEYBYTES];
    // The pair starts with the secret key, so its start serves as the scalar. The library refuses
    // a public key that leads to an all-zero shared secret, and that throws here.
    if (crypto_scalarmult(shared, start(key_pair), start(other_key)) != 0) return fail();
    crypto_generichash_state hash;
    crypto_generichash_init(&hash, nullptr, 0, sizeof keys);
    crypto_generichash_update(&hash, shared, sizeof shared);
    // Wiped as soon as it is hashed; the steps after this need the hash state alone.
    sodium_memzero(shared, sizeof shared);
    crypto_generichash_update(&hash, client, crypto_kx_PUBLICKEYBYTES);
    crypto_generichash_update(&hash, server, crypto_kx_PUBLICKEYBYTES);
    crypto_generichash_final(&hash, keys, sizeof keys);
    sodium_memzero(&hash, sizeof hash);
    qval halves[2];
    // For the client, half 0 goes to place 0 and half 1 to place 1; for the server they are
    // swapped. So the first key of one side equals the second key of the other, and each direction
    // has its own key.
    for (int i = 0; i < 2; i++)
        qval_set_string(&halves[IsClient ? i : 1 - i],
            vorn_string_init(reinterpret_cast<char*>(keys) + i * crypto_kx_SESSIONKEYBYTES, crypto_kx_SESSIONKEYBYTES, false));
    // The strings hold copies by now, so the stack can be wiped.
    sodium_memzero(keys, sizeof keys);
    return vorn_new_pair(halves, halves + 1);
}

vorn_string* scalarmult(bytes n, bytes p)
{
    if (!has_length(n, 1, SCALARMULT_SCALARBYTES) || !has_length(p, 2, SCALARMULT_SCALARBYTES)) return nullptr;
    vorn_string* result = room(crypto_scalarmult_BYTES);
    // The library reports failure when the product is all zeros, and the script then gets an
    // exception instead of a useless key.
    return crypto_scalarmult(start(result), start(n), start(p)) == 0 ? result : fail(result);
}

// Two rows of the table share this: the public key of a box secret key is that key multiplied with
// the curve's base point.
constexpr auto public_of_secret = convert<BOX_SECRETKEYBYTES, crypto_scalarmult_base, "internal error">;

} // namespace

// Lengths and offsets are template arguments, so each row fixes which part of which kind of pair
// it returns. An offset must equal the size of the secret key in front of it.
constexpr vorn_function_entry key_functions[] = {
    secret<"sodium_crypto_box_keypair(): string", box_keypair>,
    secret<"sodium_crypto_box_seed_keypair(string $seed): string", box_seed_keypair>,
    secret<"sodium_crypto_box_keypair_from_secretkey_and_publickey(string $secret_key, string $public_key): string",
        join<BOX_SECRETKEYBYTES, BOX_PUBLICKEYBYTES>>,
    secret<"sodium_crypto_box_secretkey(string $key_pair): string", part<BOX_KEYPAIRBYTES, 0, crypto_box_SECRETKEYBYTES>>,
    secret<"sodium_crypto_box_publickey(string $key_pair): string", part<BOX_KEYPAIRBYTES, crypto_box_SECRETKEYBYTES, crypto_box_PUBLICKEYBYTES>>,
    secret<"sodium_crypto_box_publickey_from_secretkey(string $secret_key): string", public_of_secret>,
    secret<"sodium_crypto_scalarmult_base(string $secret_key): string", public_of_secret>,
    secret<"sodium_crypto_scalarmult(string $n, string $p): string", scalarmult>,
    secret<"sodium_crypto_sign(string $message, string $secret_key): string", sign>,
    secret<"sodium_crypto_sign_open(string $signed_message, string $public_key): string|false", sign_open>,
    secret<"sodium_crypto_sign_detached(string $message, string $secret_key): string", sign_detached>,
    secret<"sodium_crypto_sign_verify_detached(string $signature, string $message, string $public_key): bool", sign_verify_detached>,
    secret<"sodium_crypto_sign_keypair(): string", sign_keypair>,
    secret<"sodium_crypto_sign_seed_keypair(string $seed): string", sign_seed_keypair>,
    secret<"sodium_crypto_sign_keypair_from_secretkey_and_publickey(string $secret_key, string $public_key): string",
        join<SIGN_SECRETKEYBYTES, SIGN_PUBLICKEYBYTES>>,
    secret<"sodium_crypto_sign_secretkey(string $key_pair): string", part<SIGN_KEYPAIRBYTES, 0, crypto_sign_SECRETKEYBYTES>>,
    secret<"sodium_crypto_sign_publickey(string $key_pair): string", part<SIGN_KEYPAIRBYTES, crypto_sign_SECRETKEYBYTES, crypto_sign_PUBLICKEYBYTES>>,
    secret<"sodium_crypto_sign_publickey_from_secretkey(string $secret_key): string",
        convert<SIGN_SECRETKEYBYTES, crypto_sign_ed25519_sk_to_pk, "internal error">>,
    secret<"sodium_crypto_sign_ed25519_sk_to_curve25519(string $secret_key): string",
        convert<SIGN_SECRETKEYBYTES, crypto_sign_ed25519_sk_to_curve25519, "conversion failed">>,
    secret<"sodium_crypto_sign_ed25519_pk_to_curve25519(string $public_key): string",
        convert<SIGN_PUBLICKEYBYTES, crypto_sign_ed25519_pk_to_curve25519, "conversion failed">>,
    secret<"sodium_crypto_kx_keypair(): string", kx_keypair>,
    secret<"sodium_crypto_kx_seed_keypair(string $seed): string", kx_seed_keypair>,
    secret<"sodium_crypto_kx_secretkey(string $key_pair): string", part<KX_KEYPAIRBYTES, 0, crypto_kx_SECRETKEYBYTES>>,
    secret<"sodium_crypto_kx_publickey(string $key_pair): string", part<KX_KEYPAIRBYTES, crypto_kx_SECRETKEYBYTES, crypto_kx_PUBLICKEYBYTES>>,
    secret<"sodium_crypto_kx_client_session_keys(string $client_key_pair, string $server_key): array", session_keys<true>>,
    secret<"sodium_crypto_kx_server_session_keys(string $server_key_pair, string $client_key): array", session_keys<false>>,
    {},
};

} // namespace sodium
