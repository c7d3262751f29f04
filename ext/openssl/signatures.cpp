/* Digests, signatures, sealed data, and RSA by itself. */
#include <openssl/ec.h>
#include <openssl/objects.h>
#include <openssl/rand.h>
#include <openssl/rsa.h>

#include "ext/openssl/handles.h"
#include "ext/standard/digests/digests.h"

using namespace crypto;

namespace {

using output = string_ref;

/// A string for the library to fill.
output new_output(size_t length) { return output(vorn_string_alloc(length, false)); }
// Casting the const away is right only for a string from new_output() that nobody else holds yet.
// The overload for views is for input and stays read-only.
uint8_t* bytes_of(const output& string) { return reinterpret_cast<uint8_t*>(const_cast<char*>(string.c_str())); }
// Shortens a string to what the library really wrote. `string` is empty afterwards, because
// resizing may move the block; the result is the only owner and has to be handed on.
vorn_string* cut(output& string, size_t length) { return vorn_string_resize(string.give_away(), length); }
const uint8_t* bytes_of(std::string_view data) { return reinterpret_cast<const uint8_t*>(data.data()); }

// --- Digests and signatures

/// A context that has seen the data; null after drain_errors().
digest_context digest_of(const EVP_MD* algorithm, std::string_view data)
{
    digest_context context = EVP_MD_CTX_new();
    if (context && EVP_DigestInit(context, algorithm) && EVP_DigestUpdate(context, data.data(), data.size())) return context;
    return failed(), digest_context();
}

// Hashes the data in one go. The buffer has room for the library's longest digest, and `length`
// says how much of it counts: 32 bytes for SHA-256, for example.
vorn_string* openssl_digest(std::string_view data, vorn_string* digest_algo, bool binary)
{
    const EVP_MD* algorithm = digest_by_name(digest_algo->val);
    if (!algorithm) return warn("Unknown digest algorithm"), nullptr;
    uint8_t digest[EVP_MAX_MD_SIZE];
    unsigned length;
    const digest_context context = digest_of(algorithm, data);
    if (!context) return nullptr;
    if (!EVP_DigestFinal(context, digest, &length)) return failed(), nullptr;
    return digest_result(digest, length, binary);
}

// Hashes the data and signs the digest. `signature` is set only at the end, so a failure leaves
// the script's variable alone.
bool openssl_sign(std::string_view data, reference signature, qval* private_key, qval* algorithm)
{
    const key signer = need_private_key(private_key, 3, "Supplied key param cannot be coerced into a private key");
    if (!signer) return false;
    const EVP_MD* digest = digest_by(algorithm);
    if (!digest) return warn("Unknown digest algorithm");
    const digest_context context = digest_of(digest, data);
    if (!context) return false;
    // The key's size is an upper limit, and the real length is known only after signing. An ECDSA
    // signature with a P-256 key takes up to 72 bytes but is often a little shorter, hence the cut
    // below.
    output result = new_output(size_t(EVP_PKEY_get_size(signer)));
    unsigned length;
    if (!EVP_SignFinal(context, bytes_of(result), &length, signer)) return failed();
    return signature.set(cut(result, length));
}

// Has three outcomes: 1 for a signature that matches, 0 for one that does not, and none when an
// argument is unusable, which scripts see as false. Scripts have to compare strictly to tell 0
// from false.
std::optional<int64_t> openssl_verify(std::string_view data, std::string_view signature, qval* public_key, qval* algorithm)
{
    // The library takes the length as an unsigned int: without this check, 2^32 + 256 bytes would
    // be looked at as 256.
    if (signature.size() > UINT32_MAX) return vorn_argument_value_error(2, "signature is too long"), std::nullopt;
    const EVP_MD* digest = digest_by(algorithm);
    if (!digest) return warn("Unknown digest algorithm"), std::nullopt;
    const key signer = need_public_key(public_key, 3, "Supplied key param cannot be coerced into a public key");
    if (!signer) return {};
    const digest_context context = digest_of(digest, data);
    if (!context) return 0;
    // A negative result is an error, such as a signature that is not even well formed. It counts
    // as 0, and its errors are drained so that they do not stay in the queue.
    const int result = EVP_VerifyFinal(context, bytes_of(signature), unsigned(signature.size()), signer);
    if (result < 0) drain_errors(); // nobody can have signed with what is no signature
    return result > 0;
}

// --- Sealed data: encrypted with a random key, which is encrypted for each reader

const EVP_CIPHER* sealing_cipher(vorn_string* name)
{
    const EVP_CIPHER* cipher = cipher_by_name(name->val);
    if (!cipher) warn("Unknown cipher algorithm");
    return cipher;
}

/// The data's key, encrypted for a reader; null when the reader's key cannot do that. EVP_SealInit would leave the result no more room than the
/// reader's key takes itself, which is too little for some.
vorn_string* key_for(EVP_PKEY* reader, const uint8_t* data_key, size_t data_key_length)
{
    const key_context context = EVP_PKEY_CTX_new(reader, nullptr);
    size_t length = 0;
    // Without an output buffer the call only tells how much room the result may need; 256 bytes
    // for a 2048-bit RSA key. The second call writes and corrects `length`. On null the errors
    // stay in the queue for the caller to report.
    if (!context || EVP_PKEY_encrypt_init(context) <= 0 || EVP_PKEY_encrypt(context, nullptr, &length, data_key, data_key_length) <= 0)
        return nullptr;
    output encrypted = new_output(length);
    return EVP_PKEY_encrypt(context, bytes_of(encrypted), &length, data_key, data_key_length) > 0 ? cut(encrypted, length) : nullptr;
}

// For argument 6, which is the IV of both openssl_seal() and openssl_open().
constexpr char needs_iv[] = "cannot be null for the chosen cipher algorithm";

using cipher_context = owned<EVP_CIPHER_CTX, EVP_CIPHER_CTX_free>;

// Generates the typed sk_EVP_PKEY_ functions. The list owns its keys, and free_keys() releases
// them together with it.
DEFINE_STACK_OF(EVP_PKEY)
void free_keys(STACK_OF(EVP_PKEY) * list) { sk_EVP_PKEY_pop_free(list, EVP_PKEY_free); }

// Checks the arguments and reads all readers' keys first, then makes one data key, encrypts it for
// each reader, and encrypts the data once. The script's variables are set only when everything has
// worked. The result is the length of the sealed data.
std::optional<int64_t> openssl_seal(
    std::string_view data, reference sealed_data, reference encrypted_keys, vorn_array* public_key, vorn_string* cipher_algo, reference iv)
{
    if (is_too_long(data.size(), 1, "data")) return {};
    if (!public_key->element_count) return vorn_argument_value_error(4, "cannot be empty"), std::nullopt;
    const EVP_CIPHER* cipher = sealing_cipher(cipher_algo);
    if (!cipher) return {};
    // There is no parameter through which the tag could reach the script, and without it the
    // reader could not check the data.
    if (makes_tag(cipher))
        return warn("Cipher algorithm %s needs an authentication tag, which sealing does not support", cipher_algo->val), std::nullopt;
    const int iv_length = EVP_CIPHER_get_iv_length(cipher);
    // The IV is made here and the reader needs it for opening, so the script has to supply a
    // variable to receive it.
    if (iv_length > 0 && !iv) return vorn_argument_value_error(6, needs_iv), std::nullopt;
    const owned<STACK_OF(EVP_PKEY), free_keys> readers = sk_EVP_PKEY_new_null();
    for (vorn_element element : elements(public_key)) {
        key reader = key_from(&element.val, part::public_key, std::nullopt, 4);
        // The list holds the keys read so far, so its size plus one is the position counted from
        // 1: with two keys read, the third is reported.
        if (!reader && !executor_globals.exception) warn("Not a public key (%dth member of pubkeys)", sk_EVP_PKEY_num(readers) + 1);
        if (!reader) return {};
        // The list takes over the key, which is why it is given away and not just passed.
        sk_EVP_PKEY_push(readers, reader.give_away());
    }

    const cipher_context context = EVP_CIPHER_CTX_new();
    uint8_t data_key[EVP_MAX_KEY_LENGTH], iv_bytes[EVP_MAX_IV_LENGTH];
    // Two steps are needed: the random key can be made only once the context knows the cipher and
    // so the key's length. The second call passes no cipher, which keeps the first one, and adds
    // the key and the IV.
    if (!context || !EVP_EncryptInit_ex(context, cipher, nullptr, nullptr, nullptr) || EVP_CIPHER_CTX_rand_key(context, data_key) <= 0
        || (iv_length > 0 && RAND_bytes(iv_bytes, iv_length) <= 0) || !EVP_EncryptInit_ex(context, nullptr, nullptr, data_key, iv_bytes))
        return failed(), std::nullopt;
    array_ref keys(vorn_new_packed_array(uint32_t(sk_EVP_PKEY_num(readers))));
    // The encrypted keys are numbered from 0 in the order of `public_key`, whatever its own keys
    // are. A reader finds the right one by this position.
    for (int i = 0; i < sk_EVP_PKEY_num(readers); i++) {
        // Only the cipher's key length is encrypted, not the whole buffer: 16 bytes for AES-128.
        vorn_string* encrypted = key_for(sk_EVP_PKEY_value(readers, i), data_key, size_t(EVP_CIPHER_CTX_get_key_length(context)));
        if (!encrypted) return failed(), std::nullopt;
        qval element;
        qval_set_string(&element, encrypted);
        vorn_array_append(keys, &element);
    }
    // The context has taken in the key, so the encryption below does not need this copy.
    OPENSSL_cleanse(data_key, sizeof data_key);

    output sealed = new_output(longest_output(cipher, data.size()));
    int length = 0, rest = 0;
    // The second call writes the last block behind what the first wrote. With AES in CBC mode, 20
    // bytes of data give 16 from the first and 16 padded ones from the second, so 32 in all.
    if (!EVP_EncryptUpdate(context, bytes_of(sealed), &length, bytes_of(data), int(data.size()))
        || !EVP_EncryptFinal_ex(context, bytes_of(sealed) + length, &rest))
        return failed(), std::nullopt;
    length += rest;
    sealed_data.set(cut(sealed, size_t(length)));
    encrypted_keys.set(keys.give_away());
    if (iv) iv.set(std::string_view(reinterpret_cast<char*>(iv_bytes), size_t(iv_length)));
    return length;
}

// Reverses openssl_seal() for one reader: the private key decrypts the data key, which then
// decrypts the data. The cipher and the IV must be those of the sealing, and `encrypted_key` the
// one made for this reader.
bool openssl_open(
    std::string_view data, reference result, std::string_view encrypted_key, qval* private_key, vorn_string* cipher_algo, vorn_string* iv)
{
    if (is_too_long(data.size(), 1, "data") || is_too_long(encrypted_key.size(), 3, "ekey")) return false;
    const key reader = need_private_key(private_key, 4, "Unable to coerce parameter 4 into a private key");
    if (!reader) return false;
    const EVP_CIPHER* cipher = sealing_cipher(cipher_algo);
    if (!cipher) return false;
    if (const int iv_length = EVP_CIPHER_get_iv_length(cipher); iv_length > 0) {
        if (!iv) return vorn_argument_value_error(6, needs_iv), false;
        // The library gets only a pointer and reads as many bytes as the cipher wants, so a
        // shorter text would be read past its end.
        if (iv->len != size_t(iv_length)) return warn("IV length is invalid");
    }
    const cipher_context context = EVP_CIPHER_CTX_new();
    output opened = new_output(longest_output(cipher, data.size()));
    int length = 0, rest = 0;
    if (!context
        || !EVP_OpenInit(
            context, cipher, bytes_of(encrypted_key), int(encrypted_key.size()), iv ? reinterpret_cast<uint8_t*>(iv->val) : nullptr, reader)
        || !EVP_OpenUpdate(context, bytes_of(opened), &length, bytes_of(data), int(data.size()))
        || !EVP_OpenFinal(context, bytes_of(opened) + length, &rest))
        return failed();
    // Padding is gone by now, so the text may be shorter than the data: 32 sealed bytes may give
    // 20.
    return result.set(cut(opened, size_t(length + rest)));
}

// --- RSA by itself

using rsa_start = int (*)(EVP_PKEY_CTX*);
using rsa_run = int (*)(EVP_PKEY_CTX*, uint8_t*, size_t*, const uint8_t*, size_t);

// One body for four script functions, which differ in the half of the key, the pair of library
// calls and the complaint. `Start` and `Run` must belong to the same operation. Encrypting with
// the private key is signing without a digest, and decrypting with the public key recovers what
// was signed so.
template <part Wanted, rsa_start Start, rsa_run Run, native::text Complaint>
bool run_rsa(std::string_view data, reference result, qval* given_key, std::optional<int64_t> padding)
{
    if (is_too_long(data.size(), 1, "data")) return false;
    const key handle = (Wanted == part::private_key ? need_private_key : need_public_key)(given_key, 3, Complaint.characters);
    if (!handle) return false;
    const int type = EVP_PKEY_get_id(handle);
    // RSA keys can carry either of two ids. Keys limited to PSS have another one and are refused.
    if (type != EVP_PKEY_RSA && type != EVP_PKEY_RSA2) return warn("key type not supported in this QEL build!");
    const key_context context = EVP_PKEY_CTX_new(handle, nullptr);
    // No RSA result is longer than the key's modulus: 256 bytes for 2048 bits. `length` tells the
    // library this room and comes back as the length used, which is shorter when decrypting
    // removes padding.
    output bytes = new_output(size_t(EVP_PKEY_get_size(handle)));
    size_t length = bytes.view().size();
    // The padding can be set only after `Start`, as the context has to know its operation by then.
    // Without a given padding, PKCS #1 applies.
    if (!context || Start(context) <= 0 || EVP_PKEY_CTX_set_rsa_padding(context, int(padding.value_or(RSA_PKCS1_PADDING))) <= 0
        || Run(context, bytes_of(bytes), &length, bytes_of(data), data.size()) <= 0)
        return failed();
    return result.set(cut(bytes, length));
}

// --- Names

vorn_array* openssl_get_curve_names()
{
    // Asked without a buffer, the library only counts its curves; the second call fills the list.
    // Curves without a short name are left out of the result.
    const size_t count = EC_get_builtin_curves(nullptr, 0);
    auto* curves = static_cast<EC_builtin_curve*>(_safe_emalloc(count, sizeof(EC_builtin_curve), 0));
    EC_get_builtin_curves(curves, count);
    qval names;
    qval_set_array(&names, vorn_new_array(uint32_t(count)));
    for (size_t i = 0; i < count; i++)
        if (const char* name = OBJ_nid2sn(curves[i].nid)) add_next_index_string(&names, name);
    _efree(curves);
    return names.arr;
}

} // namespace

// The four RSA functions are instances of run_rsa(). The empty entry closes the table.
const vorn_function_entry crypto::signature_functions[] = {
    fn<"openssl_digest(string $data, string $digest_algo, bool $binary = false): string|false", openssl_digest>,
    fn<"openssl_sign(string $data, &$signature, $private_key, string|int $algorithm = OPENSSL_ALGO_SHA1): bool", openssl_sign>,
    fn<"openssl_verify(string $data, string $signature, $public_key, string|int $algorithm = OPENSSL_ALGO_SHA1): int|false", openssl_verify>,
    fn<"openssl_seal(string $data, &$sealed_data, &$encrypted_keys, array $public_key, string $cipher_algo, &$iv = null): int|false", openssl_seal>,
    fn<"openssl_open(string $data, &$output, string $encrypted_key, $private_key, string $cipher_algo, ?string $iv = null): bool", openssl_open>,
    fn<"openssl_private_encrypt(string $data, &$encrypted_data, $private_key, int $padding = OPENSSL_PKCS1_PADDING): bool",
        run_rsa<part::private_key, EVP_PKEY_sign_init, EVP_PKEY_sign, "key param is not a valid private key">>,
    fn<"openssl_private_decrypt(string $data, &$decrypted_data, $private_key, int $padding = OPENSSL_PKCS1_PADDING): bool",
        run_rsa<part::private_key, EVP_PKEY_decrypt_init, EVP_PKEY_decrypt, "key parameter is not a valid private key">>,
    fn<"openssl_public_encrypt(string $data, &$encrypted_data, $public_key, int $padding = OPENSSL_PKCS1_PADDING): bool",
        run_rsa<part::public_key, EVP_PKEY_encrypt_init, EVP_PKEY_encrypt, "key parameter is not a valid public key">>,
    fn<"openssl_public_decrypt(string $data, &$decrypted_data, $public_key, int $padding = OPENSSL_PKCS1_PADDING): bool",
        run_rsa<part::public_key, EVP_PKEY_verify_recover_init, EVP_PKEY_verify_recover, "key parameter is not a valid public key">>,
    fn<"openssl_get_curve_names(): array|false", openssl_get_curve_names>,
    {},
};
