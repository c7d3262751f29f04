/* Numbers and padding in strings, hexadecimal and base64 texts: all in a time that does not depend on the bytes. Fresh random keys. */
#include "ext/sodium/functions.h"

namespace sodium {
namespace {

// Throws and returns a null pointer, so that functions returning a string can refuse in a single
// return statement.
std::nullptr_t refuse(uint32_t number, const char* message)
{
    vorn_argument_error(sodium_exception_ce, number, "%s", message);
    return nullptr;
}

// False after throwing. The error is reported for argument 1, and the message names the second
// one, so it fits only functions whose two texts come first.
bool have_same_length(bytes a, bytes b)
{
    if (a.size() == b.size()) return true;
    refuse(1, "and argument #2 ($string_2) must have the same length");
    return false;
}

/// A text that others hold too stays as it is; only this variable forgets it.
void memzero(reference string)
{
    qval* value = string.value();
    if (value->type != QVAL_TYPE_STRING) {
        fail("a QEL string is required");
        return;
    }
    // Wiping a shared text would also change it for its other holders. When this variable is the
    // sole holder, the bytes are overwritten before the variable lets go of them.
    if (vorn_string_is_unshared(value->str)) {
        sodium_memzero(value->str->val, value->str->len);
        vorn_string_changed(value->str);
    }
    forget(string);
}

// Takes the text as a number with its lowest byte first: the bytes ff 00 become 00 01. The length
// stays, so ff ff wraps round to 00 00.
void increment(reference string)
{
    if (vorn_string* number = own_text(string))
        sodium_increment(start(number), number->len);
    else
        fail("a QEL string is required");
}

void add(reference string1, bytes string2)
{
    // The sum is written in place, so the variable needs a text of its own first; otherwise other
    // holders of the same text would see it change.
    vorn_string* number = own_text(string1);
    if (!number)
        fail("QEL strings are required");
    else if (have_same_length({ number->val, number->len }, string2))
        sodium_add(start(number), start(string2), number->len);
}

// Compares as numbers with the lowest byte first, so the last bytes weigh most: 01 00 is less than
// 00 01. After a length error the 0 means nothing, as an exception is pending.
int64_t compare(bytes a, bytes b) { return have_same_length(a, b) ? sodium_compare(start(a), start(b), a.size()) : 0; }
// 0 for equal and -1 for different; this gives no order, unlike compare().
int64_t equal(bytes a, bytes b) { return have_same_length(a, b) ? sodium_memcmp(a.data(), b.data(), a.size()) : 0; }

vorn_string* pad(bytes string, int64_t block_size)
{
    if (block_size <= 0) return refuse(2, "must be greater than 0");
    const size_t block = size_t(block_size), length = string.size();
    // `padding` is one less than the bytes to be added. With blocks of 8, a length of 5 gives over
    // 5 and padding 2, in all 5 + 2 + 1 = 8. A length of 8 gives over 0 and padding 7, in all 16:
    // a full block is added, so that unpad() always finds a mark. The mask spares a division when
    // the block size is a power of two.
    const size_t over = block & (block - 1) ? length % block : length & (block - 1), padding = block - 1 - over;
    // Ensures that length + padding + 1, used below, does not overflow.
    if (SIZE_MAX - length <= padding) return fail("input is too large");
    vorn_string* result = room(length, padding + 1);
    if (!result) return nullptr;
    // The last byte is copied again and again, so that the length does not show in the time either.
    if (length)
        for (size_t to = 0, from = 0; to <= length + padding; to++) {
            result->val[to] = string[from];
            // Stops at the last byte without a branch. An empty string has no byte to repeat and
            // skips the loop.
            from += size_t(from + 1 < length);
        }
    size_t padded;
    // sodium_pad() overwrites the repeated bytes with the mark 0x80 and zeros after it.
    return sodium_pad(&padded, start(result), length, block, length + padding + 1) == 0 ? result : fail(result);
}

vorn_string* unpad(bytes string, int64_t block_size)
{
    if (block_size <= 0) return refuse(2, "must be greater than 0");
    if (string.size() < size_t(block_size)) return refuse(1, "must be at least as long as the block size");
    size_t length;
    if (sodium_unpad(&length, start(string), string.size(), size_t(block_size)) != 0 || length > string.size()) return fail("invalid padding");
    return copy(string.substr(0, length));
}

// --- Encodings

vorn_string* bin2hex(bytes string)
{
    // Two digits for each byte. The room is asked for in two parts, so that no doubled size is
    // computed here; null is possible and tested.
    vorn_string* text = room(string.size(), string.size());
    if (text) sodium_bin2hex(text->val, text->len + 1, start(string), string.size());
    return text;
}

vorn_string* hex2bin(bytes string, vorn_string* ignore)
{
    string_ref result(room(string.size() / 2));
    size_t length;
    const char* end;
    // Given `end`, the decoder stops at a foreign character and still reports success. Only an
    // `end` at the end of the input shows that everything was read; characters in `ignore` are
    // skipped. The text is then cut, since those characters made the estimate too large.
    if (sodium_hex2bin(start(result), result->len, string.data(), string.size(), ignore->val, &length, &end) == 0 && end == string.end())
        return cut(result.give_away(), length);
    return refuse(1, "must be a valid hexadecimal string");
}

bool is_variant(int64_t id)
{
    // The variants are 1, 3, 5 and 7: bit 1 is set and only bits 2 and 4 may vary. 5 & ~6 gives 1
    // and passes, 2 & ~6 gives 0 and does not.
    if ((uint32_t(id) & ~6u) == 1) return true;
    refuse(2, "must be a valid base64 variant identifier");
    return false;
}

vorn_string* bin2base64(bytes string, int64_t id)
{
    if (!is_variant(id)) return nullptr;
    // Keeps the encoded length, four characters for three bytes, within what a string can hold.
    if (string.size() > VORN_STRING_MAX_LENGTH / 4 * 3 - 4) return fail("arithmetic overflow");
    // sodium_base64_encoded_len() counts the terminating zero, which a string's length does not.
    vorn_string* text = room(sodium_base64_encoded_len(string.size(), int(id)) - 1);
    sodium_bin2base64(text->val, text->len + 1, start(string), string.size(), int(id));
    return text;
}

vorn_string* base642bin(bytes string, int64_t id, vorn_string* ignore)
{
    if (!is_variant(id)) return nullptr;
    // Enough for unpadded input too: 7 characters give 7 / 4 * 3 + 2 = 5 bytes, three from the
    // first four and two from the rest.
    string_ref result(room(string.size() / 4 * 3 + 2));
    size_t length;
    const char* end;
    if (sodium_base642bin(start(result), result->len, string.data(), string.size(), ignore->val, &length, &end, int(id)) == 0 && end == string.end())
        return cut(result.give_away(), length);
    return refuse(1, "must be a valid base64 string");
}

// The size is fixed at compile time, so one body serves every kind of key in the table below.
template <size_t Size> vorn_string* keygen()
{
    vorn_string* key = room(Size);
    randombytes_buf(key->val, Size);
    return key;
}

} // namespace

constexpr vorn_function_entry utility_functions[] = {
    secret<"sodium_memzero(&$string): void", memzero>,
    secret<"sodium_increment(&$string): void", increment>,
    secret<"sodium_add(&$string1, string $string2): void", add>,
    secret<"sodium_compare(string $string1, string $string2): int", compare>,
    secret<"sodium_memcmp(string $string1, string $string2): int", equal>,
    secret<"sodium_pad(string $string, int $block_size): string", pad>,
    secret<"sodium_unpad(string $string, int $block_size): string", unpad>,
    secret<"sodium_bin2hex(string $string): string", bin2hex>,
    secret<"sodium_hex2bin(string $string, string $ignore = \"\"): string", hex2bin>,
    secret<"sodium_bin2base64(string $string, int $id): string", bin2base64>,
    secret<"sodium_base642bin(string $string, int $id, string $ignore = \"\"): string", base642bin>,
    secret<"sodium_crypto_aead_aes256gcm_keygen(): string", keygen<crypto_aead_aes256gcm_KEYBYTES>>,
    secret<"sodium_crypto_aead_chacha20poly1305_keygen(): string", keygen<crypto_aead_chacha20poly1305_KEYBYTES>>,
    secret<"sodium_crypto_aead_chacha20poly1305_ietf_keygen(): string", keygen<crypto_aead_chacha20poly1305_ietf_KEYBYTES>>,
    secret<"sodium_crypto_aead_xchacha20poly1305_ietf_keygen(): string", keygen<crypto_aead_xchacha20poly1305_ietf_KEYBYTES>>,
    secret<"sodium_crypto_auth_keygen(): string", keygen<crypto_auth_KEYBYTES>>,
    secret<"sodium_crypto_generichash_keygen(): string", keygen<crypto_generichash_KEYBYTES>>,
    secret<"sodium_crypto_kdf_keygen(): string", keygen<crypto_kdf_KEYBYTES>>,
    secret<"sodium_crypto_secretbox_keygen(): string", keygen<crypto_secretbox_KEYBYTES>>,
    secret<"sodium_crypto_shorthash_keygen(): string", keygen<crypto_shorthash_KEYBYTES>>,
    secret<"sodium_crypto_stream_keygen(): string", keygen<crypto_stream_KEYBYTES>>,
    secret<"sodium_crypto_secretstream_xchacha20poly1305_keygen(): string", keygen<crypto_secretstream_xchacha20poly1305_KEYBYTES>>,
    {},
};

} // namespace sodium
