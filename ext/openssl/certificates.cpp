/* X.509 certificates, and the signed keys that browsers make (SPKAC). */
#include <openssl/objects.h>
#include <time.h>

#include "ext/openssl/handles.h"

using namespace crypto;

namespace {

// --- Reading and writing

vorn_object* openssl_x509_read(qval* certificate)
{
    crypto::certificate handle = need_certificate(certificate, 1);
    return handle ? make_object(std::move(handle)) : nullptr;
}

bool openssl_x509_export(qval* certificate, reference output, bool no_text)
{
    const crypto::certificate handle = need_certificate(certificate, 1);
    if (!handle) return false;
    const bio memory = new_memory();
    if (!memory) return false;
    if (!no_text && !X509_print(memory, handle)) drain_errors();
    vorn_string* pem = written(memory, PEM_write_bio_X509(memory, handle));
    return pem && output.set(pem);
}

bool openssl_x509_export_to_file(qval* certificate, path output_filename, bool no_text)
{
    const crypto::certificate handle = need_certificate(certificate, 1);
    path_buffer name;
    if (!handle || !resolve_path({ output_filename.string->val, output_filename.string->len }, name, { 2 })) return false;
    const bio file = open_resolved(name, "w");
    if (!file) return failed("Error opening file %s", name);
    if (!no_text && !X509_print(file, handle)) drain_errors();
    return (PEM_write_bio_X509(file, handle) && is_complete(file)) || failed();
}

// --- Taking certificates apart

/// The seconds since 1970 of a time like "291231235959Z"; -1 after a warning.
int64_t seconds_of(const ASN1_TIME* time)
{
    const int type = ASN1_STRING_type(time);
    if (type != V_ASN1_UTCTIME && type != V_ASN1_GENERALIZEDTIME) return warn("Illegal ASN1 data type for timestamp"), -1;
    const char* text = reinterpret_cast<const char*>(ASN1_STRING_get0_data(time));
    const size_t length = size_t(ASN1_STRING_length(time));
    if (strnlen(text, length) != length) return warn("Illegal length in timestamp"), -1;
    const bool has_century = type == V_ASN1_GENERALIZEDTIME;
    if (has_century ? length < 15 : length < 13 && length != 11) return warn("Unable to parse time string %s correctly", text), -1;
    const char* end = text + length - 1; // the letter of the zone
    const auto previous = [&] { return end -= 2, (end[0] - '0') * 10 + (end[1] - '0'); };
    tm fields = {};
    if (length != 11) fields.tm_sec = previous();
    fields.tm_min = previous();
    fields.tm_hour = previous();
    fields.tm_mday = previous();
    fields.tm_mon = previous() - 1;
    const int year = previous();
    fields.tm_year = has_century ? year + previous() * 100 - 1900 : year < 68 ? year + 100 : year;
    return timegm(&fields);
}

void add_time(qval* result, const char* name, const ASN1_TIME* time)
{
    add_assoc_stringl(result, name, reinterpret_cast<const char*>(ASN1_STRING_get0_data(time)), size_t(ASN1_STRING_length(time)));
}

bool add_serial_number(qval* result, const ASN1_INTEGER* serial)
{
    const library_block<char> decimal = i2s_ASN1_INTEGER(nullptr, serial);
    const number value = ASN1_INTEGER_to_BN(serial, nullptr);
    const library_block<char> hexadecimal = value ? BN_bn2hex(value) : nullptr;
    if (!decimal || !hexadecimal) return failed();
    add_assoc_string(result, "serialNumber", decimal);
    add_assoc_string(result, "serialNumberHex", hexadecimal);
    return true;
}

void add_purposes(qval* result, X509* certificate, bool short_names)
{
    qval purposes;
    qval_set_array(&purposes, vorn_new_array(uint32_t(X509_PURPOSE_get_count())));
    for (int i = 0; i < X509_PURPOSE_get_count(); i++) {
        X509_PURPOSE* purpose = X509_PURPOSE_get0(i);
        const int id = X509_PURPOSE_get_id(purpose);
        qval row;
        qval_set_array(&row, vorn_new_array(3));
        for (int as_authority : { 0, 1 }) add_next_index_bool(&row, X509_check_purpose(certificate, id, as_authority) != 0);
        add_next_index_string(&row, short_names ? X509_PURPOSE_get0_sname(purpose) : X509_PURPOSE_get0_name(purpose));
        vorn_hash_index_update(purposes.arr, uint64_t(id), &row);
    }
    add_assoc_qval(result, "purposes", &purposes);
}

/// "DNS:a.example, email:b@c.example": the names whole, whatever bytes they have.
bool print_alternative_names(BIO* output, X509_EXTENSION* extension)
{
    const owned<GENERAL_NAMES, GENERAL_NAMES_free> names = static_cast<GENERAL_NAMES*>(X509V3_EXT_d2i(extension));
    if (!names) return failed();
    for (int i = 0; i < sk_GENERAL_NAME_num(names); i++) {
        GENERAL_NAME* name = sk_GENERAL_NAME_value(names, i);
        if (i) BIO_puts(output, ", ");
        if (name->type != GEN_EMAIL && name->type != GEN_DNS && name->type != GEN_URI) {
            GENERAL_NAME_print(output, name);
            continue;
        }
        BIO_puts(output, name->type == GEN_EMAIL ? "email:" : name->type == GEN_DNS ? "DNS:" : "URI:");
        BIO_write(output, ASN1_STRING_get0_data(name->d.ia5), ASN1_STRING_length(name->d.ia5));
    }
    return true;
}

bool add_extensions(qval* result, X509* certificate)
{
    qval extensions;
    qval_set_array(&extensions, vorn_new_array(uint32_t(X509_get_ext_count(certificate))));
    for (int i = 0; i < X509_get_ext_count(certificate); i++) {
        X509_EXTENSION* extension = X509_get_ext(certificate, i);
        const ASN1_OBJECT* object = X509_EXTENSION_get_object(extension);
        const int id = OBJ_obj2nid(object);
        char number[256];
        if (id == NID_undef) OBJ_obj2txt(number, sizeof number, object, 1);
        const char* name = id == NID_undef ? number : OBJ_nid2sn(id);
        const bio memory = new_memory();
        if (!memory || (id == NID_subject_alt_name && !print_alternative_names(memory, extension))) {
            qval_release(&extensions);
            return false;
        }
        if (id == NID_subject_alt_name || X509V3_EXT_print(memory, extension, 0, 0)) {
            add_assoc_str(&extensions, name, content_of(memory));
        } else {
            const ASN1_OCTET_STRING* data = X509_EXTENSION_get_data(extension);
            add_assoc_stringl(&extensions, name, reinterpret_cast<const char*>(ASN1_STRING_get0_data(data)), size_t(ASN1_STRING_length(data)));
        }
    }
    add_assoc_qval(result, "extensions", &extensions);
    return true;
}

void add_name(qval* result, const char* key, const X509_NAME* name, bool short_names)
{
    qval entries;
    qval_set_array(&entries, vorn_new_array(8));
    name_to_array(&entries, name, short_names);
    add_assoc_qval(result, key, &entries);
}

vorn_array* openssl_x509_parse(qval* certificate, bool short_names)
{
    const crypto::certificate handle = certificate_from(certificate, { 1 });
    if (!handle) return nullptr;
    qval result;
    qval_set_array(&result, vorn_new_array(16));
    const library_block<char> line = X509_NAME_oneline(X509_get_subject_name(handle), nullptr, 0);
    if (!line) drain_errors(); // longer than the library puts into one line
    add_assoc_string(&result, "name", line ? static_cast<const char*>(line) : "");
    add_name(&result, "subject", X509_get_subject_name(handle), short_names);
    char hash[32];
    snprintf(hash, sizeof hash, "%08lx", X509_subject_name_hash(handle));
    add_assoc_string(&result, "hash", hash);
    add_name(&result, "issuer", X509_get_issuer_name(handle), short_names);
    add_assoc_long(&result, "version", X509_get_version(handle));
    bool is_whole = add_serial_number(&result, X509_get0_serialNumber(handle));
    const ASN1_TIME *from = X509_get0_notBefore(handle), *to = X509_get0_notAfter(handle);
    add_time(&result, "validFrom", from);
    add_time(&result, "validTo", to);
    add_assoc_long(&result, "validFrom_time_t", seconds_of(from));
    add_assoc_long(&result, "validTo_time_t", seconds_of(to));
    int length;
    if (const uint8_t* alias = X509_alias_get0(handle, &length))
        add_assoc_stringl(&result, "alias", reinterpret_cast<const char*>(alias), size_t(length));
    const int signature = X509_get_signature_nid(handle);
    add_assoc_string(&result, "signatureTypeSN", OBJ_nid2sn(signature));
    add_assoc_string(&result, "signatureTypeLN", OBJ_nid2ln(signature));
    add_assoc_long(&result, "signatureTypeNID", signature);
    add_purposes(&result, handle, short_names);
    is_whole = is_whole && add_extensions(&result, handle);
    if (is_whole) return result.arr;
    qval_release(&result);
    return nullptr;
}

// --- Checking

using verification = owned<X509_STORE_CTX, X509_STORE_CTX_free>;

void openssl_x509_checkpurpose(
    qval* certificate, int64_t purpose, vorn_array* ca_info, std::optional<path> untrusted_certificates_file, qval* return_value)
{
    qval_set_int(return_value, -1);
    certificate_list untrusted;
    if (untrusted_certificates_file) {
        untrusted = certificates_in_file({ untrusted_certificates_file->string->val, untrusted_certificates_file->string->len }, 4);
        if (!untrusted) return;
    }
    const certificate_store store = trusted_certificates(ca_info, 3);
    if (!store) return;
    const crypto::certificate handle = certificate_from(certificate, { 1 });
    if (!handle) return qval_set_bool(return_value, false);
    const verification context = X509_STORE_CTX_new();
    if (!context || !X509_STORE_CTX_init(context, store, handle, untrusted)) {
        failed("Certificate store initialization failed");
        qval_set_bool(return_value, false);
        return;
    }
    if (purpose >= 0 && !X509_STORE_CTX_set_purpose(context, int(purpose))) return qval_set_bool(return_value, failed());
    const int result = X509_verify_cert(context);
    if (result < 0) drain_errors();
    if (result == 0 || result == 1)
        qval_set_bool(return_value, result);
    else
        qval_set_int(return_value, result);
}

int64_t openssl_x509_verify(qval* certificate, qval* public_key)
{
    const crypto::certificate handle = need_certificate(certificate, 1);
    const key signer = handle ? key_from(public_key, part::public_key, std::nullopt, 2) : key();
    const int result = signer ? X509_verify(handle, signer) : 0;
    if (result < 0) drain_errors(); // a key of another kind has not signed it
    return result > 0;
}

bool openssl_x509_check_private_key(qval* certificate, qval* private_key)
{
    const crypto::certificate handle = certificate_from(certificate, { 1 });
    if (!handle) return false;
    const key candidate = key_from(private_key, part::private_key, std::string_view(""), 2);
    return candidate && X509_check_private_key(handle, candidate);
}

vorn_string* openssl_x509_fingerprint(qval* certificate, std::string_view digest_algo, bool binary)
{
    const crypto::certificate handle = need_certificate(certificate, 1);
    if (!handle) return nullptr;
    const string_ref name(vorn_string_init(digest_algo.data(), digest_algo.size(), false));
    return fingerprint(handle, name.c_str(), binary);
}

// --- SPKAC

using signed_key = owned<NETSCAPE_SPKI, NETSCAPE_SPKI_free>;

/// The structure in the text, whose line ends do not count; null after warning with `complaint`.
signed_key decode(std::string_view spki, const char* complaint)
{
    const string_ref clean(vorn_string_alloc(spki.size(), false));
    char *start = const_cast<char*>(clean.c_str()), *end = start;
    for (char c : spki.substr(0, spki.find('\0')))
        if (c != '\r' && c != '\n') *end++ = c;
    *end = 0;
    if (end == start) return warn("Invalid SPKAC"), signed_key();
    signed_key result = end - start <= INT_MAX ? NETSCAPE_SPKI_b64_decode(start, int(end - start)) : nullptr;
    if (!result) failed("%s", complaint);
    return result;
}

key key_of(NETSCAPE_SPKI* spki)
{
    key result = X509_PUBKEY_get(spki->spkac->pubkey);
    if (!result) failed("Unable to acquire signed public key");
    return result;
}

vorn_string* openssl_spki_new(qval* private_key, vorn_string* challenge, std::optional<int64_t> digest_algo)
{
    if (is_too_long(challenge->len, 2, "challenge")) return nullptr;
    const key signer = need_private_key(private_key, 1, "Unable to use supplied private key");
    if (!signer) return nullptr;
    const EVP_MD* digest = digest_by_number(digest_algo.value_or(2));
    if (!digest) return warn("Unknown digest algorithm"), nullptr;
    const signed_key spki = NETSCAPE_SPKI_new();
    if (!spki) return failed("Unable to create new SPKAC"), nullptr;
    if (!ASN1_STRING_set(spki->spkac->challenge, challenge->val, int(challenge->len))) return failed("Unable to set challenge data"), nullptr;
    if (!NETSCAPE_SPKI_set_pubkey(spki, signer)) return failed("Unable to embed public key"), nullptr;
    if (!NETSCAPE_SPKI_sign(spki, signer, digest)) return failed("Unable to sign with specified digest algorithm"), nullptr;
    const library_block<char> encoded = NETSCAPE_SPKI_b64_encode(spki);
    if (!encoded) return failed("Unable to encode SPKAC"), nullptr;
    return vorn_string_concat2(VORN_LITERAL("SPKAC="), encoded, strlen(encoded));
}

constexpr char undecodable[] = "Unable to decode supplied SPKAC";

bool openssl_spki_verify(std::string_view spki)
{
    const signed_key decoded = decode(spki, undecodable);
    const key signer = decoded ? key_of(decoded) : key();
    return signer && (NETSCAPE_SPKI_verify(decoded, signer) > 0 || failed());
}

vorn_string* openssl_spki_export(std::string_view spki)
{
    const signed_key decoded = decode(spki, undecodable);
    const key signer = decoded ? key_of(decoded) : key();
    const bio memory = signer ? new_memory() : bio();
    return memory ? written(memory, PEM_write_bio_PUBKEY(memory, signer)) : nullptr;
}

vorn_string* openssl_spki_export_challenge(std::string_view spki)
{
    const signed_key decoded = decode(spki, "Unable to decode SPKAC");
    if (!decoded) return nullptr;
    const ASN1_IA5STRING* challenge = decoded->spkac->challenge;
    const char* bytes = reinterpret_cast<const char*>(ASN1_STRING_get0_data(challenge));
    return vorn_string_init(bytes ? bytes : "", bytes ? strnlen(bytes, size_t(ASN1_STRING_length(challenge))) : 0, false);
}

} // namespace

void crypto::name_to_array(qval* array, const X509_NAME* name, bool short_names)
{
    for (int i = 0; i < X509_NAME_entry_count(name); i++) {
        const X509_NAME_ENTRY* entry = X509_NAME_get_entry(name, i);
        const int id = OBJ_obj2nid(X509_NAME_ENTRY_get_object(entry));
        const char* key = short_names ? OBJ_nid2sn(id) : OBJ_nid2ln(id);
        uint8_t* converted = nullptr;
        const int length = ASN1_STRING_to_UTF8(&converted, X509_NAME_ENTRY_get_data(entry));
        const library_block<uint8_t> text = converted;
        if (length < 0) {
            drain_errors();
            continue;
        }
        qval value;
        qval_set_string(&value, vorn_string_init(reinterpret_cast<char*>(converted), size_t(length), false));
        qval* known = vorn_hash_str_find(array->arr, key, strlen(key));
        if (!known) {
            vorn_hash_str_add(array->arr, key, strlen(key), &value);
        } else if (known->type == QVAL_TYPE_ARRAY) {
            vorn_hash_next_index_insert(known->arr, &value);
        } else {
            qval first;
            qval_copy_value(&first, known);
            qval_set_array(known, vorn_new_pair(&first, &value));
        }
    }
}

const vorn_function_entry crypto::certificate_functions[] = {
    fn<"openssl_x509_read(OpenSSLCertificate|string $certificate): OpenSSLCertificate|false", openssl_x509_read>,
    fn<"openssl_x509_export(OpenSSLCertificate|string $certificate, &$output, bool $no_text = true): bool", openssl_x509_export>,
    fn<"openssl_x509_export_to_file(OpenSSLCertificate|string $certificate, string $output_filename, bool $no_text = true): bool",
        openssl_x509_export_to_file>,
    fn<"openssl_x509_parse(OpenSSLCertificate|string $certificate, bool $short_names = true): array|false", openssl_x509_parse>,
    fn<"openssl_x509_checkpurpose(OpenSSLCertificate|string $certificate, int $purpose, array $ca_info = [], "
       "?string $untrusted_certificates_file = null): int|bool",
        openssl_x509_checkpurpose>,
    fn<"openssl_x509_verify(OpenSSLCertificate|string $certificate, $public_key): int", openssl_x509_verify>,
    fn<"openssl_x509_check_private_key(OpenSSLCertificate|string $certificate, $private_key): bool", openssl_x509_check_private_key>,
    fn<"openssl_x509_fingerprint(OpenSSLCertificate|string $certificate, string $digest_algo = \"sha1\", bool $binary = false): string|false",
        openssl_x509_fingerprint>,
    fn<"openssl_spki_new(OpenSSLAsymmetricKey $private_key, string $challenge, int $digest_algo = OPENSSL_ALGO_MD5): string|false", openssl_spki_new>,
    fn<"openssl_spki_verify(string $spki): bool", openssl_spki_verify>,
    fn<"openssl_spki_export(string $spki): string|false", openssl_spki_export>,
    fn<"openssl_spki_export_challenge(string $spki): string|false", openssl_spki_export_challenge>,
    {},
};
