/* Encrypting: with associated data, in boxes for one key or for a pair of them, in streams. What does not open is false, never an exception. */
#include "ext/sodium/functions.h"

namespace sodium {
namespace {

// --- Authenticated encryption with associated data

struct aead {
    decltype(&crypto_aead_aes256gcm_encrypt) encrypt;
    decltype(&crypto_aead_aes256gcm_decrypt) decrypt;
    const constant_row &nonce, &key;
    uint64_t longest_message = UINT64_MAX, longest_ciphertext = UINT64_MAX;
    const char* too_long = nullptr; // the exception for a ciphertext; null: the argument's fault
    int (*is_available)() = nullptr; // not on every processor
};
constexpr size_t tag_length = 16;

constexpr const char* one_key = "message too long for a single key";
constexpr aead aes256gcm = { crypto_aead_aes256gcm_encrypt, crypto_aead_aes256gcm_decrypt, AEAD_AES256GCM_NPUBBYTES, AEAD_AES256GCM_KEYBYTES,
    68719476688, 68719476704, nullptr, crypto_aead_aes256gcm_is_available };
constexpr aead chacha20poly1305
    = { crypto_aead_chacha20poly1305_encrypt, crypto_aead_chacha20poly1305_decrypt, AEAD_CHACHA20POLY1305_NPUBBYTES, AEAD_CHACHA20POLY1305_KEYBYTES };
constexpr aead chacha20poly1305_ietf = { crypto_aead_chacha20poly1305_ietf_encrypt, crypto_aead_chacha20poly1305_ietf_decrypt,
    AEAD_CHACHA20POLY1305_IETF_NPUBBYTES, AEAD_CHACHA20POLY1305_IETF_KEYBYTES, 274877906880, 274877906880, one_key };
constexpr aead xchacha20poly1305_ietf = { crypto_aead_xchacha20poly1305_ietf_encrypt, crypto_aead_xchacha20poly1305_ietf_decrypt,
    AEAD_XCHACHA20POLY1305_IETF_NPUBBYTES, AEAD_XCHACHA20POLY1305_IETF_KEYBYTES, UINT64_MAX, 274877906880, "arithmetic overflow" };

template <const aead& By> vorn_string* aead_encrypt(bytes message, bytes additional_data, bytes nonce, bytes key)
{
    if (!has_length(nonce, 3, By.nonce) || !has_length(key, 4, By.key)) return nullptr;
    if (message.size() > By.longest_message) return fail(one_key);
    if (By.is_available && !By.is_available()) return fail();
    vorn_string* result = room(message.size(), tag_length);
    if (!result) return nullptr;
    unsigned long long length;
    if (By.encrypt(
            start(result), &length, start(message), message.size(), start(additional_data), additional_data.size(), nullptr, start(nonce), start(key))
        != 0)
        return fail(result);
    return cut(result, length);
}

template <const aead& By> vorn_string* aead_decrypt(bytes ciphertext, bytes additional_data, bytes nonce, bytes key)
{
    if (!has_length(nonce, 3, By.nonce) || !has_length(key, 4, By.key) || ciphertext.size() < tag_length) return nullptr;
    if (ciphertext.size() - tag_length > By.longest_ciphertext) {
        if (By.too_long) return fail(By.too_long);
        vorn_argument_error(sodium_exception_ce, 1, "is too long");
        return nullptr;
    }
    if (By.is_available && !By.is_available()) return nullptr;
    string_ref result(room(ciphertext.size()));
    unsigned long long length;
    if (By.decrypt(start(result), &length, nullptr, start(ciphertext), ciphertext.size(), start(additional_data), additional_data.size(),
            start(nonce), start(key))
        != 0)
        return nullptr;
    return cut(result.give_away(), length);
}

bool aes256gcm_is_available() { return crypto_aead_aes256gcm_is_available(); }

// --- Boxes. `call` gets the place for the result.

template <typename Call> vorn_string* seal(bytes message, size_t overhead, Call call)
{
    vorn_string* result = room(message.size(), overhead);
    if (!result) return nullptr;
    return call(start(result)) == 0 ? result : fail(result);
}

template <typename Call> vorn_string* open(bytes ciphertext, size_t overhead, Call call)
{
    if (ciphertext.size() < overhead) return nullptr;
    string_ref result(room(ciphertext.size() - overhead));
    return call(start(result)) == 0 ? result.give_away() : nullptr;
}

vorn_string* secretbox(bytes message, bytes nonce, bytes key)
{
    if (!has_length(nonce, 2, SECRETBOX_NONCEBYTES) || !has_length(key, 3, SECRETBOX_KEYBYTES)) return nullptr;
    return seal(message, crypto_secretbox_MACBYTES,
        [&](uint8_t* result) { return crypto_secretbox_easy(result, start(message), message.size(), start(nonce), start(key)); });
}

vorn_string* secretbox_open(bytes ciphertext, bytes nonce, bytes key)
{
    if (!has_length(nonce, 2, SECRETBOX_NONCEBYTES) || !has_length(key, 3, SECRETBOX_KEYBYTES)) return nullptr;
    return open(ciphertext, crypto_secretbox_MACBYTES,
        [&](uint8_t* result) { return crypto_secretbox_open_easy(result, start(ciphertext), ciphertext.size(), start(nonce), start(key)); });
}

/// A key pair is the owner's secret key, then a public key: the other side's, except for sealed boxes.
const uint8_t* public_part(bytes key_pair) { return start(key_pair) + crypto_box_SECRETKEYBYTES; }

vorn_string* box(bytes message, bytes nonce, bytes key_pair)
{
    if (!has_length(nonce, 2, BOX_NONCEBYTES) || !has_length(key_pair, 3, BOX_KEYPAIRBYTES)) return nullptr;
    return seal(message, crypto_box_MACBYTES, [&](uint8_t* result) {
        return crypto_box_easy(result, start(message), message.size(), start(nonce), public_part(key_pair), start(key_pair));
    });
}

vorn_string* box_open(bytes ciphertext, bytes nonce, bytes key_pair)
{
    if (!has_length(nonce, 2, BOX_NONCEBYTES) || !has_length(key_pair, 3, BOX_KEYPAIRBYTES)) return nullptr;
    return open(ciphertext, crypto_box_MACBYTES, [&](uint8_t* result) {
        return crypto_box_open_easy(result, start(ciphertext), ciphertext.size(), start(nonce), public_part(key_pair), start(key_pair));
    });
}

vorn_string* box_seal(bytes message, bytes public_key)
{
    if (!has_length(public_key, 2, BOX_PUBLICKEYBYTES)) return nullptr;
    return seal(
        message, crypto_box_SEALBYTES, [&](uint8_t* result) { return crypto_box_seal(result, start(message), message.size(), start(public_key)); });
}

vorn_string* box_seal_open(bytes ciphertext, bytes key_pair)
{
    if (!has_length(key_pair, 2, BOX_KEYPAIRBYTES)) return nullptr;
    return open(ciphertext, crypto_box_SEALBYTES,
        [&](uint8_t* result) { return crypto_box_seal_open(result, start(ciphertext), ciphertext.size(), public_part(key_pair), start(key_pair)); });
}

// --- Streams without authentication

vorn_string* stream(int64_t length, bytes nonce, bytes key)
{
    if (length <= 0) {
        vorn_argument_error(sodium_exception_ce, 1, "must be greater than 0");
        return nullptr;
    }
    if (!has_length(nonce, 2, STREAM_NONCEBYTES) || !has_length(key, 3, STREAM_KEYBYTES)) return nullptr;
    vorn_string* result = room(size_t(length));
    return crypto_stream(start(result), result->len, start(nonce), start(key)) == 0 ? result : fail(result);
}

vorn_string* stream_xor(bytes message, bytes nonce, bytes key)
{
    if (!has_length(nonce, 2, STREAM_NONCEBYTES) || !has_length(key, 3, STREAM_KEYBYTES)) return nullptr;
    return seal(message, 0, [&](uint8_t* result) { return crypto_stream_xor(result, start(message), message.size(), start(nonce), start(key)); });
}

// --- Secret streams: messages that must arrive whole and in order. The state travels in a variable of the script.

using stream_state = borrowed_state<crypto_secretstream_xchacha20poly1305_state>;

vorn_array* pair(vorn_string* first, qval second)
{
    qval values[2];
    qval_set_string(values, first);
    values[1] = second;
    return vorn_new_pair(values, values + 1);
}

vorn_array* init_push(bytes key)
{
    if (!has_length(key, 1, SECRETSTREAM_XCHACHA20POLY1305_KEYBYTES)) return nullptr;
    stream_state own;
    uint8_t header[crypto_secretstream_xchacha20poly1305_HEADERBYTES];
    if (crypto_secretstream_xchacha20poly1305_init_push(&own.state, header, start(key)) != 0) return fail();
    qval second;
    qval_set_string(&second, vorn_string_init(reinterpret_cast<char*>(header), sizeof header, false));
    return pair(own.as_string(), second);
}

vorn_string* push(reference state, bytes message, bytes additional_data, std::optional<int64_t> tag)
{
    stream_state own;
    if (!own.take(state, "must have a correct length")) return nullptr;
    if (message.size() > size_t(SECRETSTREAM_XCHACHA20POLY1305_MESSAGEBYTES_MAX.i)) {
        vorn_argument_error(sodium_exception_ce, 2, "must be at most %s bytes long", SECRETSTREAM_XCHACHA20POLY1305_MESSAGEBYTES_MAX.name);
        return nullptr;
    }
    const int64_t mark = tag.value_or(crypto_secretstream_xchacha20poly1305_TAG_MESSAGE);
    if (mark < 0 || mark > 255) {
        vorn_argument_error(sodium_exception_ce, 4, "must be in the range of 0-255");
        return nullptr;
    }
    vorn_string* result = room(message.size(), crypto_secretstream_xchacha20poly1305_ABYTES);
    unsigned long long length;
    if (crypto_secretstream_xchacha20poly1305_push(
            &own.state, start(result), &length, start(message), message.size(), start(additional_data), additional_data.size(), uint8_t(mark))
        != 0)
        return fail(result);
    own.give_back();
    return cut(result, length);
}

vorn_string* init_pull(bytes header, bytes key)
{
    if (!has_length(header, 1, SECRETSTREAM_XCHACHA20POLY1305_HEADERBYTES) || !has_length(key, 2, SECRETSTREAM_XCHACHA20POLY1305_KEYBYTES))
        return nullptr;
    stream_state own;
    if (crypto_secretstream_xchacha20poly1305_init_pull(&own.state, start(header), start(key)) != 0) return fail();
    return own.as_string();
}

vorn_array* pull(reference state, bytes ciphertext, bytes additional_data)
{
    stream_state own;
    if (!own.take(state) || ciphertext.size() < crypto_secretstream_xchacha20poly1305_ABYTES) return nullptr;
    string_ref message(room(ciphertext.size() - crypto_secretstream_xchacha20poly1305_ABYTES));
    unsigned long long length;
    uint8_t tag;
    if (crypto_secretstream_xchacha20poly1305_pull(
            &own.state, start(message), &length, &tag, start(ciphertext), ciphertext.size(), start(additional_data), additional_data.size())
        != 0)
        return nullptr;
    own.give_back();
    qval second;
    qval_set_int(&second, tag);
    vorn_string* opened = cut(message.give_away(), length);
    return opened ? pair(opened, second) : nullptr;
}

void rekey(reference state)
{
    stream_state own;
    if (!own.take(state)) return;
    crypto_secretstream_xchacha20poly1305_rekey(&own.state);
    own.give_back();
}

} // namespace

/* clang-format off */
#define AEAD_ROWS(name) \
    secret<"sodium_crypto_aead_" #name "_encrypt(string $message, string $additional_data, string $nonce, string $key): string", \
        aead_encrypt<name>>, \
    secret<"sodium_crypto_aead_" #name "_decrypt(string $ciphertext, string $additional_data, string $nonce, string $key): string|false", \
        aead_decrypt<name>>,
/* clang-format on */

constexpr vorn_function_entry encryption_functions[] = {
    secret<"sodium_crypto_aead_aes256gcm_is_available(): bool", aes256gcm_is_available>,
    AEAD_ROWS(aes256gcm) //
    AEAD_ROWS(chacha20poly1305) //
    AEAD_ROWS(chacha20poly1305_ietf) //
    AEAD_ROWS(xchacha20poly1305_ietf) //
    secret<"sodium_crypto_secretbox(string $message, string $nonce, string $key): string", secretbox>,
    secret<"sodium_crypto_secretbox_open(string $ciphertext, string $nonce, string $key): string|false", secretbox_open>,
    secret<"sodium_crypto_box(string $message, string $nonce, string $key_pair): string", box>,
    secret<"sodium_crypto_box_open(string $ciphertext, string $nonce, string $key_pair): string|false", box_open>,
    secret<"sodium_crypto_box_seal(string $message, string $public_key): string", box_seal>,
    secret<"sodium_crypto_box_seal_open(string $ciphertext, string $key_pair): string|false", box_seal_open>,
    secret<"sodium_crypto_stream(int $length, string $nonce, string $key): string", stream>,
    secret<"sodium_crypto_stream_xor(string $message, string $nonce, string $key): string", stream_xor>,
    secret<"sodium_crypto_secretstream_xchacha20poly1305_init_push(string $key): array", init_push>,
    secret<"sodium_crypto_secretstream_xchacha20poly1305_push(&$state, string $message, string $additional_data = \"\", "
           "int $tag = SODIUM_CRYPTO_SECRETSTREAM_XCHACHA20POLY1305_TAG_MESSAGE): string",
        push>,
    secret<"sodium_crypto_secretstream_xchacha20poly1305_init_pull(string $header, string $key): string", init_pull>,
    secret<"sodium_crypto_secretstream_xchacha20poly1305_pull(&$state, string $ciphertext, string $additional_data = \"\"): array|false", pull>,
    secret<"sodium_crypto_secretstream_xchacha20poly1305_rekey(&$state): void", rekey>,
    {},
};

} // namespace sodium
