/* Keys: made from their numbers or at random, written, taken apart, and used to agree on a secret.

   Numbers go to and from scripts as bytes, the highest first. */
#include <openssl/ec.h>
#include <openssl/objects.h>

#include "ext/openssl/request_config.h"

using namespace crypto;

namespace {

// --- Keys from their numbers

number number_from(vorn_array* values, const char* name)
{
    // An absent value, a value that is no string and one too long for the int that BN_bin2bn takes
    // come out alike as a null number. Callers can therefore test for presence, but not for the
    // cause.
    const qval* value = option(values, name);
    if (!value || value->type != QVAL_TYPE_STRING || value->str->len > INT_MAX) return {};
    // Private numbers pass through here too, so the memory comes from the library's secure heap
    // where one is set up. As an example, the bytes 1, 0, 1 become 65537.
    number result = BN_secure_new();
    return BN_bin2bn(reinterpret_cast<uint8_t*>(value->str->val), int(value->str->len), result) ? std::move(result) : number();
}

// Ties a script's name for a number to the library's. The tables of these pairs serve both ways:
// number_from() looks values up by `name`, and add_number() stores them under it again.
struct named_number {
    const char* name; // for scripts
    const char* parameter; // for the library
};

/// Parameters of a key on their way to the library.
class key_builder {
public:
    /// Whether the values have the number; it is added then.
    bool add(vorn_array* values, const named_number& which) { return add(which.parameter, number_from(values, which.name)); }
    // Takes the number over. A null number or a ninth one is refused and leaves the parameters as
    // they were, so the result also tells callers whether an optional number was there.
    bool add(const char* parameter, number value)
    {
        // Eight places suffice for the largest kind, RSA: n, e, d, p, q and the three speed-ups.
        if (!value || count == std::size(numbers)) return false;
        // The library notes the address of the BIGNUM here and copies nothing yet. Moving `value`
        // afterwards hands on the same BIGNUM, so the noted address stays good; freeing it before
        // build() would leave the builder pointing at nothing.
        OSSL_PARAM_BLD_push_BN(builder, parameter, value);
        numbers[count++] = std::move(value); // it is read when the key is built
        return true;
    }
    // Text and bytes are noted by address as well, so what the caller passes has to outlive
    // build(). The names from OBJ_nid2sn() are the library's own, and ec_key() holds its encoded
    // point until it returns.
    void add(const char* parameter, const char* text) { OSSL_PARAM_BLD_push_utf8_string(builder, parameter, text, 0); }
    void add(const char* parameter, const uint8_t* bytes, size_t length) { OSSL_PARAM_BLD_push_octet_string(builder, parameter, bytes, length); }
    /// Null after drain_errors(). `selection` is EVP_PKEY_KEYPAIR, or EVP_PKEY_KEY_PARAMETERS for a key without key numbers.
    key build(const char* type, int selection)
    {
        // The noted numbers, texts and bytes are copied into one block here, which
        // EVP_PKEY_fromdata then reads.
        const owned<OSSL_PARAM, OSSL_PARAM_free> parameters = OSSL_PARAM_BLD_to_param(builder);
        const key_context context = EVP_PKEY_CTX_new_from_name(nullptr, type, nullptr);
        // Stays null unless EVP_PKEY_fromdata fills it, so the return below serves success and
        // failure alike.
        EVP_PKEY* made = nullptr;
        if (!parameters || !context || EVP_PKEY_fromdata_init(context) <= 0 || EVP_PKEY_fromdata(context, &made, selection, parameters) <= 0)
            drain_errors();
        return made;
    }

private:
    owned<OSSL_PARAM_BLD, OSSL_PARAM_BLD_free> builder = OSSL_PARAM_BLD_new();
    // The first `count` places are filled. They keep alive what the builder points to.
    number numbers[8];
    size_t count = 0;
};

// The order counts: rsa_key() and add_missing_speed_ups() go by position. 0 to 2 are required, 3
// and 4 are the factors, 5 to 7 the speed-ups.
constexpr named_number rsa_numbers[] = { { "n", OSSL_PKEY_PARAM_RSA_N }, { "e", OSSL_PKEY_PARAM_RSA_E }, { "d", OSSL_PKEY_PARAM_RSA_D },
    { "p", OSSL_PKEY_PARAM_RSA_FACTOR1 }, { "q", OSSL_PKEY_PARAM_RSA_FACTOR2 }, { "dmp1", OSSL_PKEY_PARAM_RSA_EXPONENT1 },
    { "dmq1", OSSL_PKEY_PARAM_RSA_EXPONENT2 }, { "iqmp", OSSL_PKEY_PARAM_RSA_COEFFICIENT1 } };
// Positions matter here as well: dsa_key(), dh_key() and `dh_numbers` pick from this table by
// index, with 0 to 2 for p, q, g, then 3 for the private and 4 for the public number.
constexpr named_number dsa_numbers[] = { { "p", OSSL_PKEY_PARAM_FFC_P }, { "q", OSSL_PKEY_PARAM_FFC_Q }, { "g", OSSL_PKEY_PARAM_FFC_G },
    { "priv_key", OSSL_PKEY_PARAM_PRIV_KEY }, { "pub_key", OSSL_PKEY_PARAM_PUB_KEY } };
constexpr named_number dh_numbers[] = { dsa_numbers[0], dsa_numbers[2], dsa_numbers[3], dsa_numbers[4] }; // "q" is taken, but not shown
// The private number has to stay at position 2, from where ec_key() adds it. The coordinates are
// listed for openssl_pkey_get_details(); ec_key() reads them by name and passes them on as an
// encoded point.
constexpr named_number ec_numbers[] = { { "x", OSSL_PKEY_PARAM_EC_PUB_X }, { "y", OSSL_PKEY_PARAM_EC_PUB_Y }, { "d", OSSL_PKEY_PARAM_PRIV_KEY } };

using computation = owned<BN_CTX, BN_CTX_free>;

/// The numbers that speed RSA up follow from the others: the library wants all or none.
bool add_missing_speed_ups(key_builder& builder, vorn_array* values)
{
    // Read anew from the values, as the builder has taken over the numbers it was given before.
    const number d = number_from(values, "d"), p = number_from(values, "p"), q = number_from(values, "q");
    const computation context = BN_CTX_secure_new();
    // d modulo (prime - 1). With p = 11, q = 3 and d = 7, dmp1 is 7 mod 10 = 7 and dmq1 is 7 mod 2
    // = 1.
    const auto exponent = [&](const BIGNUM* prime) {
        // BN_sub_word changes its operand, and the prime itself is still needed for the inverse,
        // so the subtraction works on a copy.
        const number less = BN_dup(prime);
        number result = BN_secure_new();
        return less && BN_sub_word(less, 1) && BN_mod(result, d, less, context) ? std::move(result) : number();
    };
    // In the example above, iqmp is the inverse of 3 modulo 11, which is 4, since 3 * 4 = 12 = 11
    // + 1. Without an inverse BN_mod_inverse gives null; add() refuses that, and rsa_key() gives
    // up.
    return p && q && builder.add(rsa_numbers[5].parameter, exponent(p)) && builder.add(rsa_numbers[6].parameter, exponent(q))
        && builder.add(rsa_numbers[7].parameter, BN_mod_inverse(nullptr, q, p, context));
}

// Needs n, e and d. Beyond these it takes nothing, both factors, or both factors with the three
// speed-ups; other mixtures give a null key.
key rsa_key(vorn_array* values)
{
    key_builder builder;
    for (int i = 0; i < 3; i++)
        if (!builder.add(values, rsa_numbers[i])) return {};
    // Added up rather than joined by &&, so that the second number is tried even if the first is
    // missing. The sum then tells how many were there.
    const int factors = builder.add(values, rsa_numbers[3]) + builder.add(values, rsa_numbers[4]);
    const int speed_ups = builder.add(values, rsa_numbers[5]) + builder.add(values, rsa_numbers[6]) + builder.add(values, rsa_numbers[7]);
    // p and q alone make 2 and 0, so the speed-ups are computed. p without q makes 1 and 0, and p,
    // q and dmp1 make 2 and 1: both are turned down. n, e and d alone make 0 and 0 and are enough.
    const bool is_whole = factors == 2 ? speed_ups == 3 || (speed_ups == 0 && add_missing_speed_ups(builder, values)) : factors + speed_ups == 0;
    return is_whole ? builder.build("RSA", EVP_PKEY_KEYPAIR) : key();
}

/// A new key on the parameters that the builder has.
key generate_on(key_builder& builder, const char* type)
{
    // The numbers become a key object that holds parameters but no key. The generating context is
    // made from that object, so the new key shares its p and g, or p, q and g.
    const key parameters = builder.build(type, EVP_PKEY_KEY_PARAMETERS);
    return parameters ? generate_from(EVP_PKEY_CTX_new_from_pkey(nullptr, parameters, nullptr)) : key();
}

// p, q and g are required, and the public number decides about the rest: without it a new key is
// generated on these parameters, with it the key is built as given.
key dsa_key(vorn_array* values)
{
    key_builder builder;
    for (int i = 0; i < 3; i++)
        if (!builder.add(values, dsa_numbers[i])) return {};
    if (!builder.add(values, dsa_numbers[4])) return generate_on(builder, "DSA");
    // May be missing: the result is then a public key, which is why what add() returns is not
    // looked at.
    builder.add(values, dsa_numbers[3]);
    return builder.build("DSA", EVP_PKEY_KEYPAIR);
}

// p and g are required, q is optional. Without key numbers a new key is generated; a private
// number alone gets its public number computed; a public number is taken as it stands, with the
// private one if there is one.
key dh_key(vorn_array* values)
{
    key_builder builder;
    // Kept apart from the numbers in the builder, which takes its own from the values, because the
    // computation below needs them.
    const number p = number_from(values, "p"), g = number_from(values, "g"), secret = number_from(values, "priv_key");
    if (!builder.add(values, dsa_numbers[0]) || !builder.add(values, dsa_numbers[2])) return {};
    builder.add(values, dsa_numbers[1]);
    const bool has_public = builder.add(values, dsa_numbers[4]);
    if (!has_public && !secret) return generate_on(builder, "DH");
    if (!has_public) {
        const computation context = BN_CTX_secure_new();
        // Asks for an exponentiation whose timing does not depend on the exponent, which is the
        // private number here.
        BN_set_flags(secret, BN_FLG_CONSTTIME);
        number computed = BN_new();
        // The public number is g to the power of the secret, modulo p: with p = 23, g = 5 and the
        // secret 6 it is 15625 mod 23 = 8. The Montgomery method needs an odd modulus, so an even
        // p fails here.
        if (!context || !BN_mod_exp_mont(computed, g, secret, p, context, nullptr)) return failed(), key();
        builder.add(OSSL_PKEY_PARAM_PUB_KEY, std::move(computed));
    }
    builder.add(values, dsa_numbers[3]);
    return builder.build("DH", EVP_PKEY_KEYPAIR);
}

// With `d` the public point is computed from it, and given coordinates are not used. With x and y
// but no `d` the result is a public key. With neither, a new key on the curve is generated; one
// coordinate alone counts as neither.
key ec_key(vorn_array* values)
{
    const qval* name = option(values, "curve_name");
    // Looks among the short names of the library's objects, such as "prime256v1".
    const int id = name && name->type == QVAL_TYPE_STRING ? OBJ_sn2nid(name->str->val) : NID_undef;
    if (id == NID_undef) return warn("Unknown curve name"), key();
    // Objects that are not curves have short names too: "SHA256" gets past the check above and
    // ends here, with the library's error instead of the warning.
    const owned<EC_GROUP, EC_GROUP_free> group = EC_GROUP_new_by_curve_name(id);
    if (!group) return failed(), key();
    const number d = number_from(values, "d"), x = number_from(values, "x"), y = number_from(values, "y");
    if (!d && !(x && y)) {
        key result = EVP_EC_gen(OBJ_nid2sn(id));
        if (!result) drain_errors();
        return result;
    }
    const owned<EC_POINT, EC_POINT_free> point = EC_POINT_new(group);
    const computation context = BN_CTX_secure_new();
    uint8_t* encoded = nullptr;
    // Multiplies the curve's generator by `d`, or takes the coordinates, which the library refuses
    // if they are not on the curve.
    const bool is_set
        = point && (d ? EC_POINT_mul(group, point, d, nullptr, nullptr, context) : EC_POINT_set_affine_coordinates(group, point, x, y, context));
    // An uncompressed point is one leading byte and both coordinates: 1 + 32 + 32 = 65 bytes on a
    // curve of 256 bits. A length of 0 stands for failure in either step.
    const size_t length = is_set ? EC_POINT_point2buf(group, point, POINT_CONVERSION_UNCOMPRESSED, &encoded, context) : 0;
    // Frees the buffer on the ways out below, and not before the builder has been read.
    const library_block<uint8_t> kept = encoded;
    if (!length) return failed(), key();
    key_builder builder;
    builder.add(OSSL_PKEY_PARAM_GROUP_NAME, OBJ_nid2sn(id));
    builder.add(OSSL_PKEY_PARAM_PUB_KEY, encoded, length);
    // Adds nothing when there is no `d`; the selection on the next line then asks for a public
    // key.
    builder.add(values, ec_numbers[2]);
    key result = builder.build("EC", d ? EVP_PKEY_KEYPAIR : EVP_PKEY_PUBLIC_KEY);
    if (!result) return {};
    const key_context check = EVP_PKEY_CTX_new_from_pkey(nullptr, result, nullptr);
    // A key that can be built need not be consistent, so it is checked before it goes out: the
    // pair when `d` was given, otherwise the public point.
    if ((d ? EVP_PKEY_check : EVP_PKEY_public_check)(check) > 0) return result;
    return failed(), key();
}

// The first entry of `kinds` for which the options hold an array decides. If that array makes no
// key the call fails; it does not fall back to a random key, which is for options without such an
// array.
vorn_object* openssl_pkey_new(vorn_array* options)
{
    constexpr struct {
        const char* name;
        key (*make)(vorn_array* values);
    } kinds[] = { { "rsa", rsa_key }, { "dsa", dsa_key }, { "dh", dh_key }, { "ec", ec_key } };
    for (const auto& [name, make] : kinds) {
        const qval* values = option(options, name);
        if (!values || values->type != QVAL_TYPE_ARRAY) continue;
        key made = make(values->arr);
        return made ? make_object(std::move(made)) : nullptr;
    }
    request_config config;
    key made = config.read(options) ? config.generate_key() : key();
    return made ? make_object(std::move(made)) : nullptr;
}

// --- Writing

/// Encrypted when there is a passphrase and the configuration does not say otherwise. False after drain_errors().
bool write_key(BIO* output, const EVP_PKEY* handle, vorn_string* passphrase, const request_config& config)
{
    const EVP_CIPHER* cipher = nullptr;
    if (passphrase && config.encrypts_keys) cipher = config.key_cipher ? config.key_cipher : EVP_des_ede3_cbc();
    const auto* bytes = passphrase ? reinterpret_cast<uint8_t*>(passphrase->val) : nullptr;
    // Fits an int because exported_key() has refused longer passphrases before.
    const int length = passphrase ? int(passphrase->len) : 0;
    // EC keys are written in their traditional form, headed "EC PRIVATE KEY", and other kinds as
    // PKCS#8. With a null cipher both functions write the key unencrypted, even if a passphrase is
    // passed along.
    const auto write = EVP_PKEY_get_base_id(handle) == EVP_PKEY_EC ? PEM_write_bio_PrivateKey_traditional : PEM_write_bio_PrivateKey;
    return write(output, handle, cipher, bytes, length, nullptr, nullptr) || failed();
}

/// The key to be written; null after a warning or throwing.
key exported_key(qval* value, const vorn_string* passphrase)
{
    // The 3 is the passphrase's position in both exporting functions, which share this check.
    if (passphrase && is_too_long(passphrase->len, 3, "passphrase")) return {};
    // The same passphrase opens the given key here and encrypts the written one in write_key().
    const auto phrase = passphrase ? std::optional(std::string_view(passphrase->val, passphrase->len)) : std::nullopt;
    key result = key_from(value, part::private_key, phrase, 1);
    // If something was thrown already, a warning on top would report the same failure twice.
    if (!result && !executor_globals.exception) warn("Cannot get key from parameter 1");
    return result;
}

bool openssl_pkey_export(qval* value, reference output, vorn_string* passphrase, vorn_array* options)
{
    const key handle = exported_key(value, passphrase);
    request_config config;
    if (!handle || !config.read(options)) return false;
    const bio memory = new_memory();
    // The script's variable is set last, so it keeps its value when writing fails.
    return memory && write_key(memory, handle, passphrase, config) && output.set(content_of(memory));
}

bool openssl_pkey_export_to_file(qval* value, path output_filename, vorn_string* passphrase, vorn_array* options)
{
    const key handle = exported_key(value, passphrase);
    path_buffer name;
    request_config config;
    // Key, path and configuration are settled before the file is created, so a call that fails in
    // one of them does not touch the output.
    if (!handle || !resolve_path({ output_filename.string->val, output_filename.string->len }, name, { 2 }) || !config.read(options)) return false;
    const bio file = create_private_file(name);
    if (!file) return failed();
    return write_key(file, handle, passphrase, config) && (is_complete(file) || failed());
}

vorn_object* openssl_pkey_get_public(qval* public_key)
{
    key handle = key_from(public_key, part::public_key, std::nullopt, 1);
    return handle ? make_object(std::move(handle)) : nullptr;
}

vorn_object* openssl_pkey_get_private(vorn_execute_data* frame, qval* private_key, std::optional<std::string_view> passphrase)
{
    if (passphrase && is_too_long(passphrase->size(), 2, "passphrase")) return nullptr;
    // An omitted passphrase and a null one both arrive as an empty optional; the frame's count of
    // arguments tells them apart.
    if (vorn_frame_num_args(frame) < 2) passphrase = ""; // null, on the other hand, is none at all
    key handle = key_from(private_key, part::private_key, passphrase, 1);
    return handle ? make_object(std::move(handle)) : nullptr;
}

// --- Taking apart

/// Adds the number if the key has it.
void add_number(qval* array, const EVP_PKEY* handle, const named_number& which)
{
    // Has to start as null: that makes the library allocate the number, and it is how a missing
    // one is recognised below.
    BIGNUM* value = nullptr;
    // A missing number is no failure here, as with "d" of a public key. The mark lets the error
    // this leaves be dropped, while errors queued earlier stay.
    ERR_set_mark();
    EVP_PKEY_get_bn_param(handle, which.parameter, &value);
    ERR_pop_to_mark();
    if (!value) return;
    const number kept = value;
    // As many bytes as the number needs, without leading zeros: 65537 gives the three bytes 1, 0,
    // 1.
    vorn_string* bytes = vorn_string_alloc(size_t(BN_num_bytes(value)), false);
    BN_bn2bin(value, reinterpret_cast<uint8_t*>(bytes->val));
    bytes->val[bytes->len] = 0;
    add_assoc_str(array, which.name, bytes);
}

// Adds the curve's name and its object identifier, or nothing if the key names no curve or the
// library does not know the name. The caller reads the still empty array as a sign to leave "ec"
// out.
void add_curve(qval* array, const EVP_PKEY* handle)
{
    char name[80], oid[80];
    if (!EVP_PKEY_get_utf8_string_param(handle, OSSL_PKEY_PARAM_GROUP_NAME, name, sizeof name, nullptr)) return;
    const int id = OBJ_txt2nid(name);
    if (id == NID_undef) return;
    add_assoc_string(array, "curve_name", OBJ_nid2sn(id));
    // The 1 asks for the dotted numbers instead of a name.
    OBJ_obj2txt(oid, sizeof oid, OBJ_nid2obj(id), 1);
    add_assoc_string(array, "curve_oid", oid);
}

vorn_array* openssl_pkey_get_details(vorn_object* object)
{
    const EVP_PKEY* handle = key_in(object);
    const bio memory = new_memory();
    // Made before the arrays, so that returning early leaves none of them to release.
    vorn_string* pem = memory ? written(memory, PEM_write_bio_PUBKEY(memory, handle)) : nullptr;
    if (!pem) return nullptr;
    qval result, numbers;
    qval_set_array(&result, vorn_new_array(4));
    add_assoc_long(&result, "bits", EVP_PKEY_get_bits(handle));
    add_assoc_str(&result, "key", pem);
    qval_set_array(&numbers, vorn_new_array(8));
    // Hands `numbers` over to the result. On ways that do not come through here nobody takes the
    // array, so it has to be released there.
    const auto add = [&](const char* name, const auto& list) {
        for (const named_number& which : list) add_number(&numbers, handle, which);
        add_assoc_qval(&result, name, &numbers);
    };
    // What scripts get for kinds without a case below, such as Ed25519. They still receive "bits"
    // and "key".
    int type = -1;
    switch (EVP_PKEY_get_base_id(handle)) {
    case EVP_PKEY_RSA:
    case EVP_PKEY_RSA2:
        type = KEYTYPE_RSA;
        add("rsa", rsa_numbers);
        break;
    case EVP_PKEY_DSA:
    case EVP_PKEY_DSA2:
    case EVP_PKEY_DSA3:
    case EVP_PKEY_DSA4:
        type = KEYTYPE_DSA;
        add("dsa", dsa_numbers);
        break;
    case EVP_PKEY_DH:
        type = KEYTYPE_DH;
        add("dh", dh_numbers);
        break;
    case EVP_PKEY_EC:
        type = KEYTYPE_EC;
        add_curve(&numbers, handle);
        if (numbers.arr->element_count)
            add("ec", ec_numbers);
        else
            qval_release(&numbers);
        break;
    default: qval_release(&numbers);
    }
    add_assoc_long(&result, "type", type);
    return result.arr;
}

// --- Agreeing on a secret

/// The secret, cut to `wanted` bytes if that is not 0; null when there is none.
vorn_string* derive(EVP_PKEY* own, EVP_PKEY* peer, size_t wanted)
{
    const key_context context = EVP_PKEY_CTX_new(own, nullptr);
    size_t length = 0;
    // Called without a buffer, EVP_PKEY_derive reports how much room the secret may take. The
    // second call below writes it and sets `length` to what was really used.
    if (!context || EVP_PKEY_derive_init(context) <= 0 || EVP_PKEY_derive_set_peer(context, peer) <= 0
        || EVP_PKEY_derive(context, nullptr, &length) <= 0 || !length)
        return failed(), nullptr;
    // Holds the string while derivation can still fail; give_away() passes it on for the final
    // cut.
    string_ref secret(vorn_string_alloc(length, false));
    if (EVP_PKEY_derive(context, reinterpret_cast<uint8_t*>(const_cast<char*>(secret.c_str())), &length) < 1) return failed(), nullptr;
    // A secret of 32 bytes becomes 16 when 16 are wanted, but stays at 32 when 64 are: it is
    // shortened, not stretched.
    return vorn_string_resize(secret.give_away(), wanted ? std::min(wanted, length) : length);
}

vorn_string* openssl_dh_compute_key(std::string_view public_key, vorn_object* private_key)
{
    if (is_too_long(public_key.size(), 1, "pub_key")) return nullptr;
    EVP_PKEY* own = key_in(private_key);
    if (EVP_PKEY_get_base_id(own) != EVP_PKEY_DH) return nullptr;
    const key peer = EVP_PKEY_new();
    // The other side sends just its public number. The object for it therefore borrows the
    // parameters of the own key first, as the encoded number cannot be set without them.
    if (!peer || EVP_PKEY_copy_parameters(peer, own) <= 0
        || EVP_PKEY_set1_encoded_public_key(peer, reinterpret_cast<const uint8_t*>(public_key.data()), public_key.size()) <= 0)
        return failed(), nullptr;
    return derive(own, peer, 0);
}

vorn_string* openssl_pkey_derive(qval* public_key, qval* private_key, int64_t key_length)
{
    if (key_length < 0) return vorn_argument_value_error(3, "must be greater than or equal to 0"), nullptr;
    // The private key is loaded first, so if both keys are unusable the failure is reported for
    // argument 2.
    const key own = key_from(private_key, part::private_key, std::string_view(""), 2);
    if (!own) return nullptr;
    const key peer = key_from(public_key, part::public_key, std::nullopt, 1);
    return peer ? derive(own, peer, size_t(key_length)) : nullptr;
}

vorn_string* openssl_pbkdf2(std::string_view password, std::string_view salt, int64_t key_length, int64_t iterations, std::string_view digest_algo)
{
    if (is_too_long(password.size(), 1, "password") || is_too_long(salt.size(), 2, "salt")) return nullptr;
    // Converting to int and comparing finds what does not fit: 4294967297 would become 1 and is
    // refused. Negative lengths fit, and are caught by the check for less than 1 further down.
    if (key_length != int(key_length)) return vorn_argument_value_error(3, "key is too long"), nullptr;
    if (iterations != int(iterations)) return vorn_argument_value_error(4, "iterations is too long"), nullptr;
    if (key_length < 1) return vorn_argument_value_error(3, "must be greater than 0"), nullptr;
    // A string_view need not end in a zero byte, but the lookup by name takes a C string, hence
    // the copy.
    const string_ref name(vorn_string_init(digest_algo.data(), digest_algo.size(), false));
    const EVP_MD* digest = digest_algo.empty() ? EVP_sha1() : digest_by_name(name.c_str());
    if (!digest) return warn("Unknown digest algorithm"), nullptr;
    string_ref result(vorn_string_alloc(size_t(key_length), false));
    char* output = const_cast<char*>(result.c_str());
    if (PKCS5_PBKDF2_HMAC(password.data(), int(password.size()), reinterpret_cast<const uint8_t*>(salt.data()), int(salt.size()), int(iterations),
            digest, int(key_length), reinterpret_cast<uint8_t*>(output))
        != 1)
        return failed(), nullptr;
    // The derivation fills exactly `key_length` bytes and writes no terminator.
    output[key_length] = 0;
    return result.give_away();
}

} // namespace

// The argument numbers in the checks above count the parameters of these signatures, so changing
// their order means changing both. Two functions are listed twice, under a second name for
// scripts. The empty entry ends the table.
const vorn_function_entry crypto::key_functions[] = {
    fn<"openssl_pkey_new(?array $options = null): OpenSSLAsymmetricKey|false", openssl_pkey_new>,
    fn<"openssl_pkey_export($key, &$output, ?string $passphrase = null, ?array $options = null): bool", openssl_pkey_export>,
    fn<"openssl_pkey_export_to_file($key, string $output_filename, ?string $passphrase = null, ?array $options = null): bool",
        openssl_pkey_export_to_file>,
    fn<"openssl_pkey_get_public($public_key): OpenSSLAsymmetricKey|false", openssl_pkey_get_public>,
    fn<"openssl_get_publickey($public_key): OpenSSLAsymmetricKey|false", openssl_pkey_get_public>,
    fn<"openssl_pkey_get_private($private_key, ?string $passphrase = null): OpenSSLAsymmetricKey|false", openssl_pkey_get_private>,
    fn<"openssl_get_privatekey($private_key, ?string $passphrase = null): OpenSSLAsymmetricKey|false", openssl_pkey_get_private>,
    fn<"openssl_pkey_get_details(OpenSSLAsymmetricKey $key): array|false", openssl_pkey_get_details>,
    fn<"openssl_dh_compute_key(string $public_key, OpenSSLAsymmetricKey $private_key): string|false", openssl_dh_compute_key>,
    fn<"openssl_pkey_derive($public_key, $private_key, int $key_length = 0): string|false", openssl_pkey_derive>,
    fn<"openssl_pbkdf2(string $password, string $salt, int $key_length, int $iterations, string $digest_algo = \"sha1\"): string|false",
        openssl_pbkdf2>,
    {},
};
