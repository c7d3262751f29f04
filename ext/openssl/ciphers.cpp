/* Symmetric encryption by the cipher's name, and random bytes.

   AEAD modes also authenticate: encrypting gives a tag, which decrypting asks for. They differ in when the library wants to know the tag and
   its length; `mode` holds the differences. ChaCha20-Poly1305 is the one that scripts may use without a tag. */
#include <openssl/objects.h>
#include <openssl/rand.h>

#include <vector>

#include "Vorn/base/errors.h"
#include "Vorn/objects/exceptions.h"
#include "ext/openssl/handles.h"
#include "ext/openssl/openssl.h"
#include "main/services.h"

using namespace crypto;

namespace {

enum { RAW_DATA = 1, ZERO_PADDING = 2, DONT_ZERO_PAD_KEY = 4 };
constexpr int64_t shortest_tag = 4; // by the standards of GCM and CCM

/// Scripts of other modules call with arguments in an order of their own, so these messages number none.
bool is_too_long(size_t length, const char* name)
{
    if (length <= INT_MAX) return false;
    vorn_value_error("%s is too long", name);
    return true;
}

struct mode {
    bool is_aead, needs_tag, is_single_run, sets_tag_length, sets_tag_length_when_encrypting;

    explicit mode(const EVP_CIPHER* cipher)
    {
        const int number = EVP_CIPHER_get_mode(cipher);
        needs_tag = makes_tag(cipher);
        is_aead = needs_tag || EVP_CIPHER_get_nid(cipher) == NID_chacha20_poly1305;
        is_single_run = sets_tag_length_when_encrypting = number == EVP_CIPH_CCM_MODE;
        sets_tag_length = number == EVP_CIPH_OCB_MODE;
    }
};

/// A key or initialization vector of the length that the cipher wants; what was padded is wiped.
struct fitted {
    const uint8_t* bytes;
    uint8_t copy[EVP_MAX_KEY_LENGTH];

    fitted(std::string_view given, size_t wanted)
        : bytes(reinterpret_cast<const uint8_t*>(given.data()))
    {
        if (given.size() >= wanted || wanted > sizeof copy) return;
        memset(copy, 0, sizeof copy);
        if (!given.empty()) memcpy(copy, given.data(), given.size());
        bytes = copy;
    }
    ~fitted()
    {
        if (bytes == copy) OPENSSL_cleanse(copy, sizeof copy);
    }
};

struct operation {
    const EVP_CIPHER* cipher;
    bool encrypts;
    int64_t options;
    std::string_view password, iv, aad;
    const char* tag = nullptr; // when decrypting; null: none at all, which is something else than an empty one
    int64_t tag_length;
};

using cipher_context = owned<EVP_CIPHER_CTX, EVP_CIPHER_CTX_free>;

bool check_iv(const operation& o, size_t wanted)
{
    if (o.iv.size() == wanted || o.iv.empty()) return true;
    if (o.iv.size() < wanted)
        return warn("IV passed is only %zd bytes long, cipher expects an IV of precisely %zd bytes, padding with \\0", o.iv.size(), wanted);
    return warn("IV passed is %zd bytes long which is longer than the %zd expected by selected cipher, truncating", o.iv.size(), wanted);
}

bool set_up(EVP_CIPHER_CTX* context, const mode& mode, const operation& o)
{
    const size_t iv_length = size_t(EVP_CIPHER_get_iv_length(o.cipher)), key_length = size_t(EVP_CIPHER_get_key_length(o.cipher));
    const bool has_fixed_iv = !mode.needs_tag;
    if (o.encrypts && o.iv.empty() && iv_length && has_fixed_iv)
        warn("Using an empty Initialization Vector (iv) is potentially insecure and not recommended");
    if (!EVP_CipherInit_ex(context, o.cipher, nullptr, nullptr, nullptr, o.encrypts)) return failed();
    if (has_fixed_iv)
        check_iv(o, iv_length);
    else if (EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_AEAD_SET_IVLEN, int(o.iv.size()), nullptr) != 1)
        return failed("Setting of IV length for AEAD mode failed");
    if ((mode.sets_tag_length || (o.encrypts && mode.sets_tag_length_when_encrypting))
        && EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_AEAD_SET_TAG, int(o.tag_length), nullptr) <= 0)
        return failed("Setting tag length for AEAD cipher failed");
    if (!o.encrypts && o.tag && o.tag_length < shortest_tag && mode.is_aead) return false; // whoever sent it wants next to nothing checked
    if (!o.encrypts && o.tag && o.tag_length > 0) {
        if (!mode.is_aead)
            warn("The tag cannot be used because the cipher algorithm does not support AEAD");
        else if (EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_AEAD_SET_TAG, int(o.tag_length), const_cast<char*>(o.tag)) <= 0)
            return failed("Setting tag for AEAD cipher decryption failed");
    }
    if (o.password.size() > key_length || (o.password.size() < key_length && o.options & DONT_ZERO_PAD_KEY)) {
        const bool is_set = EVP_CIPHER_CTX_set_key_length(context, int(o.password.size())) > 0;
        if (!is_set) drain_errors(); // a longer one is cut
        if (!is_set && o.password.size() < key_length) return warn("Key length cannot be set for the cipher algorithm");
    }
    const fitted key(o.password, key_length), iv(o.iv, has_fixed_iv ? iv_length : 0);
    if (!EVP_CipherInit_ex(context, nullptr, nullptr, key.bytes, iv.bytes, o.encrypts)) return failed();
    if (o.options & ZERO_PADDING) EVP_CIPHER_CTX_set_padding(context, 0);
    return true;
}

/// The data through the cipher; null after reporting.
string_ref run(EVP_CIPHER_CTX* context, const mode& mode, const operation& o, std::string_view data)
{
    int length = 0;
    const auto* bytes = reinterpret_cast<const uint8_t*>(data.data());
    if (mode.is_single_run && !EVP_CipherUpdate(context, nullptr, &length, nullptr, int(data.size())))
        return failed("Setting of data length failed"), string_ref();
    if (mode.is_aead && !EVP_CipherUpdate(context, nullptr, &length, reinterpret_cast<const uint8_t*>(o.aad.data()), int(o.aad.size())))
        return failed("Setting of additional application data failed"), string_ref();
    string_ref result(vorn_string_alloc(longest_output(o.cipher, data.size()), false));
    auto* output = reinterpret_cast<uint8_t*>(const_cast<char*>(result.c_str()));
    if (!EVP_CipherUpdate(context, output, &length, bytes, int(data.size()))) return failed(), string_ref();
    int rest = 0;
    const bool is_finished = mode.is_single_run && !o.encrypts; // with the tag checked
    if (!is_finished && !EVP_CipherFinal_ex(context, output + length, &rest)) return failed(), string_ref();
    return string_ref(vorn_string_resize(result.give_away(), size_t(length + rest)));
}

/// The cipher and a context for it; false after a warning.
bool prepare(const char* method, operation* o, cipher_context* context)
{
    o->cipher = cipher_by_name(method);
    if (!o->cipher) return warn("Unknown cipher algorithm");
    *context = EVP_CIPHER_CTX_new();
    return *context || failed("Failed to create cipher context");
}

/// Gives the caller the tag that belongs to what was encrypted.
bool deliver_tag(EVP_CIPHER_CTX* context, const mode& mode, vorn_reference* variable, int64_t length)
{
    const reference tag{ variable };
    if (!mode.is_aead) return !tag || tag.set_null();
    if (!tag) return !mode.needs_tag || warn("A tag should be provided when using AEAD mode");
    char bytes[16];
    if (length < shortest_tag || size_t(length) > sizeof bytes || EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_AEAD_GET_TAG, int(length), bytes) != 1)
        return failed("Retrieving verification tag failed");
    return tag.set(std::string_view(bytes, size_t(length)));
}

} // namespace

vorn_string* qel_openssl_encrypt(const char* data, size_t data_length, const char* method, size_t, const char* password, size_t password_length,
    int64_t options, const char* iv, size_t iv_length, vorn_reference* tag, int64_t tag_length, const char* aad, size_t aad_length)
{
    if (is_too_long(data_length, "data") || is_too_long(password_length, "password") || is_too_long(aad_length, "aad")) return nullptr;
    if (tag_length != int(tag_length)) return vorn_value_error("tag_len is too long"), nullptr;
    operation o = { .encrypts = true,
        .options = options,
        .password = { password, password_length },
        .iv = { iv, iv_length },
        .aad = { aad, aad_length },
        .tag_length = tag_length };
    cipher_context context;
    if (!prepare(method, &o, &context)) return nullptr;
    const mode mode(o.cipher);
    if (!set_up(context, mode, o)) return nullptr;
    string_ref result = run(context, mode, o, { data, data_length });
    if (!result || !deliver_tag(context, mode, tag, tag_length)) return nullptr;
    if (options & RAW_DATA) return result.give_away();
    return qel_base64_encode(reinterpret_cast<const uint8_t*>(result.c_str()), result.view().size());
}

vorn_string* qel_openssl_decrypt(const char* data, size_t data_length, const char* method, size_t, const char* password, size_t password_length,
    int64_t options, const char* iv, size_t iv_length, const char* tag, size_t tag_length, const char* aad, size_t aad_length)
{
    if (is_too_long(data_length, "data") || is_too_long(password_length, "password") || is_too_long(aad_length, "aad")
        || is_too_long(tag_length, "tag"))
        return nullptr;
    operation o = { .encrypts = false,
        .options = options,
        .password = { password, password_length },
        .iv = { iv, iv_length },
        .aad = { aad, aad_length },
        .tag = tag,
        .tag_length = int64_t(tag_length) };
    cipher_context context;
    if (!prepare(method, &o, &context)) return nullptr;
    string_ref decoded;
    std::string_view input(data, data_length);
    if (!(options & RAW_DATA)) {
        decoded = string_ref(qel_base64_decode_ex(reinterpret_cast<const uint8_t*>(data), data_length, false));
        if (!decoded) return warn("Failed to base64 decode the input"), nullptr;
        input = decoded.view();
    }
    const mode mode(o.cipher);
    return set_up(context, mode, o) ? run(context, mode, o, input).give_away() : nullptr;
}

int64_t qel_openssl_cipher_iv_length(const char* method)
{
    const EVP_CIPHER* cipher = cipher_by_name(method);
    return cipher ? EVP_CIPHER_get_iv_length(cipher) : (warn("Unknown cipher algorithm"), -1);
}

vorn_string* qel_openssl_random_pseudo_bytes(int64_t length)
{
    if (length < 1 || length > INT_MAX) return vorn_argument_value_error(1, "must be greater than 0"), nullptr;
    string_ref bytes(vorn_string_alloc(size_t(length), false));
    char* output = const_cast<char*>(bytes.c_str());
    const bool is_filled = RAND_bytes(reinterpret_cast<uint8_t*>(output), int(length)) > 0;
    drain_errors();
    if (!is_filled) return vorn_throw_exception(nullptr, "Error reading from source device", 0), nullptr;
    output[length] = 0;
    return bytes.give_away();
}

namespace {

vorn_string* openssl_encrypt(std::string_view data, vorn_string* cipher_algo, std::string_view passphrase, int64_t options, std::string_view iv,
    reference tag, std::string_view aad, int64_t tag_length)
{
    return qel_openssl_encrypt(data.data(), data.size(), cipher_algo->val, cipher_algo->len, passphrase.data(), passphrase.size(), options, iv.data(),
        iv.size(), tag.variable, tag_length, aad.data(), aad.size());
}

vorn_string* openssl_decrypt(vorn_execute_data* frame, std::string_view data, vorn_string* cipher_algo, std::string_view passphrase, int64_t options,
    std::string_view iv, std::string_view tag, std::string_view aad)
{
    if (!cipher_algo->len) return vorn_argument_value_error(2, "cannot be empty"), nullptr;
    const bool has_tag = vorn_frame_num_args(frame) > 5;
    return qel_openssl_decrypt(data.data(), data.size(), cipher_algo->val, cipher_algo->len, passphrase.data(), passphrase.size(), options, iv.data(),
        iv.size(), has_tag ? tag.data() : nullptr, tag.size(), aad.data(), aad.size());
}

std::optional<int64_t> openssl_cipher_iv_length(vorn_string* cipher_algo)
{
    if (!cipher_algo->len) return vorn_argument_value_error(1, "cannot be empty"), std::nullopt;
    return unless_negative(qel_openssl_cipher_iv_length(cipher_algo->val));
}

vorn_string* openssl_random_pseudo_bytes(int64_t length, reference strong_result)
{
    if (strong_result) strong_result.set(false);
    vorn_string* bytes = qel_openssl_random_pseudo_bytes(length);
    if (bytes && strong_result) strong_result.set(true);
    return bytes;
}

/// Whether the library has more of an algorithm than its name.
bool is_usable(const OBJ_NAME* name)
{
    EVP_CIPHER* cipher = nullptr;
    EVP_MD* digest = nullptr;
    ERR_set_mark();
    if (name->type == OBJ_NAME_TYPE_CIPHER_METH)
        cipher = EVP_CIPHER_fetch(nullptr, EVP_CIPHER_get0_name(EVP_get_cipherbyname(name->name)), nullptr);
    else
        digest = EVP_MD_fetch(nullptr, EVP_MD_get0_name(EVP_get_digestbyname(name->name)), nullptr);
    ERR_pop_to_mark();
    const bool is_there = cipher || digest;
    EVP_CIPHER_free(cipher);
    EVP_MD_free(digest);
    return is_there;
}

/// The library's names of one kind in order, aliases only when asked for.
template <int Kind> vorn_array* names(bool aliases)
{
    OPENSSL_init_crypto(OPENSSL_INIT_ADD_ALL_CIPHERS | OPENSSL_INIT_ADD_ALL_DIGESTS, nullptr);
    allow_old_algorithms();
    // No request memory is taken while the library goes through its own.
    std::vector<const OBJ_NAME*> all;
    on_bailout forget([&] { std::vector<const OBJ_NAME*>().swap(all); });
    OBJ_NAME_do_all_sorted(
        Kind, [](const OBJ_NAME* name, void* target) { static_cast<decltype(all)*>(target)->push_back(name); }, &all);
    qval list;
    qval_set_array(&list, vorn_new_array(256));
    for (const OBJ_NAME* name : all)
        if ((aliases || !name->alias) && is_usable(name)) add_next_index_string(&list, name->name);
    return list.arr;
}

} // namespace

const vorn_function_entry crypto::cipher_functions[] = {
    fn<"openssl_encrypt(string $data, string $cipher_algo, string $passphrase, int $options = 0, string $iv = \"\", &$tag = null, string $aad = "
       "\"\", "
       "int $tag_length = 16): string|false",
        openssl_encrypt>,
    fn<"openssl_decrypt(string $data, string $cipher_algo, string $passphrase, int $options = 0, string $iv = \"\", string $tag = \"\", "
       "string $aad = \"\"): string|false",
        openssl_decrypt>,
    fn<"openssl_cipher_iv_length(string $cipher_algo): int|false", openssl_cipher_iv_length>,
    fn<"openssl_random_pseudo_bytes(int $length, &$strong_result = null): string", openssl_random_pseudo_bytes>,
    fn<"openssl_get_cipher_methods(bool $aliases = false): array", names<OBJ_NAME_TYPE_CIPHER_METH>>,
    fn<"openssl_get_md_methods(bool $aliases = false): array", names<OBJ_NAME_TYPE_MD_METH>>,
    {},
};
