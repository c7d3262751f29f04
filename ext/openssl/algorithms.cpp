/* Digests and ciphers by name and by number, the old ones included, which the library keeps apart. */
#include <openssl/provider.h>

#include "ext/openssl/handles.h"
#include "ext/standard/digests/digests.h"

namespace crypto {

namespace {

OSSL_PROVIDER* old_algorithms;
}

void allow_old_algorithms()
{
    static bool is_done;
    if (std::exchange(is_done, true)) return;
    ERR_set_mark();
    OSSL_PROVIDER_available(nullptr, "default"); // starts it: behind the old ones some of its algorithms are never found
    old_algorithms = OSSL_PROVIDER_try_load(nullptr, "legacy", 1); // not installed everywhere
    ERR_pop_to_mark();
}

void unload_old_algorithms()
{
    if (old_algorithms) OSSL_PROVIDER_unload(std::exchange(old_algorithms, nullptr));
}

const EVP_MD* digest_by_name(const char* name)
{
    allow_old_algorithms();
    return EVP_get_digestbyname(name);
}

const EVP_CIPHER* cipher_by_name(const char* name)
{
    allow_old_algorithms();
    return EVP_get_cipherbyname(name);
}

const EVP_MD* digest_by_number(int64_t number)
{
    constexpr const EVP_MD* (*digests[])()
        = { nullptr, EVP_sha1, EVP_md5, EVP_md4, nullptr, nullptr, EVP_sha224, EVP_sha256, EVP_sha384, EVP_sha512, EVP_ripemd160 };
    allow_old_algorithms();
    return number >= 0 && size_t(number) < std::size(digests) && digests[number] ? digests[number]() : nullptr;
}

const EVP_CIPHER* cipher_by_number(int64_t number)
{
    constexpr const EVP_CIPHER* (*ciphers[])()
        = { EVP_rc2_40_cbc, EVP_rc2_cbc, EVP_rc2_64_cbc, EVP_des_cbc, EVP_des_ede3_cbc, EVP_aes_128_cbc, EVP_aes_192_cbc, EVP_aes_256_cbc };
    allow_old_algorithms();
    return number >= 0 && size_t(number) < std::size(ciphers) ? ciphers[number]() : nullptr;
}

bool makes_tag(const EVP_CIPHER* cipher)
{
    const int mode = EVP_CIPHER_get_mode(cipher);
    return mode == EVP_CIPH_GCM_MODE || mode == EVP_CIPH_CCM_MODE || mode == EVP_CIPH_OCB_MODE;
}

size_t longest_output(const EVP_CIPHER* cipher, size_t length)
{
    // Wrapped keys grow by a checksum and padding, whatever the block size says.
    return length + (EVP_CIPHER_get_mode(cipher) == EVP_CIPH_WRAP_MODE ? 16 : size_t(EVP_CIPHER_get_block_size(cipher)));
}

const EVP_MD* digest_by(const qval* name_or_number)
{
    if (!name_or_number) return EVP_sha1();
    return name_or_number->type == QVAL_TYPE_STRING ? digest_by_name(name_or_number->str->val) : digest_by_number(name_or_number->lval);
}

vorn_string* fingerprint(X509* certificate, const char* digest, bool raw)
{
    const EVP_MD* algorithm = digest_by_name(digest);
    if (!algorithm) return warn("Unknown digest algorithm"), nullptr;
    uint8_t bytes[EVP_MAX_MD_SIZE];
    unsigned length;
    if (X509_digest(certificate, algorithm, bytes, &length)) return digest_result(bytes, length, raw);
    drain_errors();
    qel_error_docref(nullptr, E_ERROR, "Could not generate signature");
    return nullptr;
}

} // namespace crypto
