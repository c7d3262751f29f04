/* PKCS#12: a certificate, its private key and further certificates in one encrypted bundle. */
#include "ext/openssl/handles.h"

using namespace crypto;

namespace {

using bundle = owned<PKCS12, PKCS12_free>;

/// Adds the PEM text that `write` makes; leaves it out when that fails.
void add_pem(qval* array, const char* name, auto write)
{
    const bio memory = new_memory();
    if (!memory) return;
    vorn_string* pem = written(memory, write(memory));
    if (!pem) return;
    if (name)
        add_assoc_str(array, name, pem);
    else
        add_next_index_str(array, pem);
}

bool openssl_pkcs12_read(std::string_view pkcs12, reference certificates, vorn_string* passphrase)
{
    if (is_too_long(pkcs12.size(), 1, "pkcs12")) return false;
    allow_old_algorithms();
    const bio source = read_from(pkcs12);
    if (!source) return false;
    const bundle contents = d2i_PKCS12_bio(source, nullptr);
    EVP_PKEY* private_key = nullptr;
    X509* first = nullptr;
    STACK_OF(X509)* others = nullptr;
    if (!contents || !PKCS12_parse(contents, passphrase->val, &private_key, &first, &others)) return failed();
    const key key_handle = private_key;
    const certificate certificate_handle = first;
    const certificate_list rest = others;

    qval result;
    qval_set_array(&result, vorn_new_array(3));
    if (first) add_pem(&result, "cert", [=](BIO* to) { return PEM_write_bio_X509(to, first); });
    if (private_key)
        add_pem(&result, "pkey", [=](BIO* to) { return PEM_write_bio_PrivateKey(to, private_key, nullptr, nullptr, 0, nullptr, nullptr); });
    if (sk_X509_num(others) > 0) {
        qval list;
        qval_set_array(&list, vorn_new_array(uint32_t(sk_X509_num(others))));
        for (int i = sk_X509_num(others); i--;) add_pem(&list, nullptr, [=](BIO* to) { return PEM_write_bio_X509(to, sk_X509_value(others, i)); });
        add_assoc_qval(&result, "extracerts", &list);
    }
    return certificates.set(result.arr);
}

/// The bundle; null after a warning.
bundle make_bundle(qval* certificate_value, qval* key_value, vorn_string* passphrase, vorn_array* options)
{
    const certificate owner = need_certificate(certificate_value, 1);
    if (!owner) return {};
    const key private_key = need_private_key(key_value, 3, "Cannot get private key from parameter 3");
    if (!private_key) return {};
    if (!X509_check_private_key(owner, private_key)) return failed("Private key does not correspond to cert"), bundle();
    certificate_list others;
    if (qval* given = option(options, "extracerts")) {
        bool is_complete; // what could be read goes into the bundle
        others = certificates_from(given, { 5, "extracerts" }, &is_complete);
        if (!is_complete && !executor_globals.exception) warn("Not all certificates of \"extracerts\" can be read");
        if (executor_globals.exception) return {};
    }
    const qval* name = option(options, "friendly_name");
    bundle result = PKCS12_create(
        passphrase->val, name && name->type == QVAL_TYPE_STRING ? name->str->val : nullptr, private_key, owner, others, 0, 0, 0, 0, 0);
    if (!result) drain_errors();
    return result;
}

bool openssl_pkcs12_export(qval* certificate, reference output, qval* private_key, vorn_string* passphrase, vorn_array* options)
{
    const bundle contents = make_bundle(certificate, private_key, passphrase, options);
    if (!contents) return false;
    const bio memory = new_memory();
    vorn_string* bytes = memory ? written(memory, i2d_PKCS12_bio(memory, contents)) : nullptr;
    return bytes && output.set(bytes);
}

bool openssl_pkcs12_export_to_file(qval* certificate, path output_filename, qval* private_key, vorn_string* passphrase, vorn_array* options)
{
    const bundle contents = make_bundle(certificate, private_key, passphrase, options);
    path_buffer name;
    if (!contents || !resolve_path({ output_filename.string->val, output_filename.string->len }, name, { 2 })) return false;
    const bio file = create_private_file(name);
    if (!file) return failed("Error opening file %s", name);
    return (i2d_PKCS12_bio(file, contents) && is_complete(file)) || failed();
}

} // namespace

const vorn_function_entry crypto::pkcs12_functions[] = {
    fn<"openssl_pkcs12_read(string $pkcs12, &$certificates, string $passphrase): bool", openssl_pkcs12_read>,
    fn<"openssl_pkcs12_export(OpenSSLCertificate|string $certificate, &$output, $private_key, string $passphrase, array $options = []): bool",
        openssl_pkcs12_export>,
    fn<"openssl_pkcs12_export_to_file(OpenSSLCertificate|string $certificate, string $output_filename, $private_key, string $passphrase, "
       "array $options = []): bool",
        openssl_pkcs12_export_to_file>,
    {},
};
