/* Certificate signing requests: made from a name and a key, signed into certificates, written and taken apart.

   The configuration file adds what a script leaves out: defaults of the name (lines like "0.organizationName_default"), attributes and
   extensions. */
#include <openssl/objects.h>

#include "ext/openssl/request_config.h"

using namespace crypto;

namespace {

// Gets the request through request_from() and adds a warning when that gives none. After a throw
// it stays quiet, so that the script meets the exception alone. Callers need only test for null
// and return.
signing_request need_request(qval* value)
{
    signing_request result = request_from(value);
    if (!result && !executor_globals.exception) warn("X.509 Certificate Signing Request cannot be retrieved");
    return result;
}

// --- Making

/// Whether it is about the request itself. Such an attribute has no place in the name, which a certificate shows to everybody.
bool belongs_to_request(int kind)
{
    return kind == NID_pkcs9_challengePassword || kind == NID_pkcs9_unstructuredName || kind == NID_pkcs9_unstructuredAddress;
}

/// Adds what the script gives for the name, and for the request when that is not null; `complaint` says what did not work. False after a
/// warning or throwing.
bool add_entries(X509_NAME* subject, X509_REQ* request, vorn_array* entries, const char* complaint, const char* about_numbers)
{
    // Numeric keys and unknown names are passed over and the rest still goes in. Only a value that
    // has no text, or that the library refuses, ends the loop with false. What was added before
    // then stays in `subject`, so a caller has to give up the whole request.
    for (vorn_element entry : elements(entries)) {
        if (!entry.key) {
            if (about_numbers) warn("%s", about_numbers);
            continue;
        }
        const int kind = OBJ_txt2nid(entry.key->val);
        if (kind == NID_undef) {
            warn("dn: %s is not a recognized name", entry.key->val);
            continue;
        }
        const string_ref value = text_of(&entry.val);
        if (!value) return false;
        const auto* bytes = reinterpret_cast<const uint8_t*>(value.c_str());
        // The library takes an int, and a negative length would make it measure the text up to its
        // first zero byte. A value longer than INT_MAX therefore gets -1 here and never reaches
        // the library.
        const int length = value.view().size() > INT_MAX ? -1 : int(value.view().size());
        // The -1 and 0 at the end append each entry as a separate part of the name, so the name
        // keeps the order of the script's array.
        const bool is_added = length >= 0
            && (request && belongs_to_request(kind) ? X509_REQ_add1_attr_by_NID(request, kind, MBSTRING_UTF8, bytes, length)
                                                    : X509_NAME_add_entry_by_NID(subject, kind, MBSTRING_UTF8, bytes, length, -1, 0));
        if (!is_added) {
            drain_errors();
            // `complaint` is itself the format: it has to contain a %d for the kind and then a %s
            // for the value, in this order.
            qel_error_docref(nullptr, E_WARNING, complaint, kind, value.c_str());
            return false;
        }
    }
    return true;
}

/// What a line of the file gives a value for: "0.organizationName_default" for "organizationName". The other lines hold questions for people
/// and limits of the answers, unless the file says that nobody is asked. False for these.
bool find_field(const CONF_VALUE* line, bool asks, char (&field)[201])
{
    std::string_view name(line->name);
    if (asks) {
        constexpr std::string_view end = "_default";
        // A line called just "_default" names no field, hence "<=" and not "<".
        if (name.size() <= end.size() || !name.ends_with(end)) return false;
        name.remove_suffix(end.size());
    }
    // Leaves room for the closing zero: a longer name is cut to 200 characters.
    name = name.substr(0, sizeof field - 1);
    // Drops a prefix that only keeps the file's lines apart: in "0.organizationName" the mark is
    // at 1, so "organizationName" stays. A mark at the very end is left in, as nothing would
    // remain behind it.
    if (const size_t mark = name.find_first_of(":,."); mark != name.npos && mark + 1 < name.size()) name.remove_prefix(mark + 1);
    // copy() writes no closing zero but returns how many characters it wrote, which is the place
    // for it.
    field[name.copy(field, sizeof field - 1)] = 0;
    return true;
}

/// Adds the file's defaults for what the name lacks.
bool add_defaults(X509_NAME* subject, const STACK_OF(CONF_VALUE) * lines)
{
    // `lines` may be null, when the file has no such section: the count is then -1 and the loop
    // does not run.
    for (int i = 0; i < sk_CONF_VALUE_num(lines); i++) {
        const CONF_VALUE* line = sk_CONF_VALUE_value(lines, i);
        char field[201];
        // A field that is already there wins, whether it came from the script or from an earlier
        // line. Of "0.organizationName_default" and "1.organizationName_default" only the first is
        // added, because the second finds the name's entry. The -1 starts the search at the
        // beginning, and a negative result means that nothing was found.
        if (!find_field(line, true, field) || X509_NAME_get_index_by_NID(subject, OBJ_txt2nid(field), -1) >= 0) continue;
        if (!X509_NAME_add_entry_by_txt(subject, field, MBSTRING_UTF8, reinterpret_cast<uint8_t*>(line->value), -1, -1, 0))
            return failed("add_entry_by_txt %s -> %s (failed)", field, line->value);
        if (!X509_NAME_entry_count(subject)) return warn("No objects specified in config file");
    }
    return true;
}

// Does for the request's attributes what add_defaults() does for the name: it has to run after the
// script's own attributes were added, so that those take precedence. With `asks` false, each line
// gives a value under its plain name, without the "_default" ending.
bool add_attributes(X509_REQ* request, const STACK_OF(CONF_VALUE) * lines, bool asks)
{
    for (int i = 0; i < sk_CONF_VALUE_num(lines); i++) {
        const CONF_VALUE* line = sk_CONF_VALUE_value(lines, i);
        char field[201];
        if (!find_field(line, asks, field) || X509_REQ_get_attr_by_NID(request, OBJ_txt2nid(field), -1) >= 0) continue;
        if (!X509_REQ_add1_attr_by_txt(request, field, MBSTRING_UTF8, reinterpret_cast<uint8_t*>(line->value), -1))
            return failed("add1_attr_by_txt %s -> %s (failed; check error queue and value of string_mask OpenSSL option if illegal characters are "
                          "reported)",
                field, line->value);
    }
    return true;
}

// Follows an option that holds the name of another section. The result is null both when the
// option is absent and when its section does not exist; fill() looks at the option once more where
// the difference matters. The lines belong to the configuration file and must not be freed.
const STACK_OF(CONF_VALUE) * section_named_by(const request_config& config, const char* name)
{
    const char* section = config.value(name);
    return section ? NCONF_get_section(config.file, section) : nullptr;
}

/// Requests and certificates keep the key that they are given, and hand it to scripts as the public one.
key public_part(const EVP_PKEY* handle)
{
    // Encoding the key as a public one and reading it back leaves the private half behind, as this
    // format has no place for it. Because `encoded` starts as null, the library allocates the
    // buffer, which `kept` then frees on each way out.
    uint8_t* encoded = nullptr;
    const int length = i2d_PUBKEY(handle, &encoded);
    const library_block<uint8_t> kept = encoded;
    // d2i_PUBKEY moves the pointer that it is given past what it read, so it gets a copy, and the
    // start of the block is kept for freeing.
    const uint8_t* next = encoded;
    return length > 0 ? d2i_PUBKEY(nullptr, &next, length) : nullptr;
}

// Puts everything but the signature into an empty request. The order sets the precedence: the
// script's names, then the file's defaults for what they lack, then the extra attributes, then the
// key and the extensions. False after a failure, with the request half filled and of no further
// use.
bool fill(X509_REQ* request, const request_config& config, vorn_array* names, vorn_array* extra_attributes, EVP_PKEY* handle)
{
    const STACK_OF(CONF_VALUE)* defaults = section_named_by(config, "distinguished_name");
    // A file that exists must have a section for the name. Only a missing default file may lack
    // it, and then the name consists of what the script gives.
    if (!defaults && !config.is_missing) return failed();
    const STACK_OF(CONF_VALUE)* attributes = section_named_by(config, "attributes");
    // No "attributes" option is fine, but one that names a section which does not exist is an
    // error.
    if (config.value("attributes") && !attributes) return failed();
    const char* prompt = config.value("prompt");
    X509_NAME* subject = X509_REQ_get_subject_name(request);
    // Versions count from zero: 0 stands for version 1 of the request format.
    if (!X509_REQ_set_version(request, 0)) return failed();
    if (!add_entries(subject, nullptr, names,
            "dn: add_entry_by_NID %d -> %s (failed; check error queue and value of string_mask OpenSSL option if illegal characters are reported)",
            nullptr)
        || !add_defaults(subject, defaults))
        return false;
    // Without extra attributes from the script, the file's attributes are not added either.
    // Entries that do not belong to the request itself go into the name, behind the defaults and
    // without a look at what is there. Only a "prompt" of exactly "no" turns the questions off; an
    // absent one counts as asking.
    if (extra_attributes
        && (!add_entries(
                subject, request, extra_attributes, "attribs: add_entry_by_NID %d -> %s (failed)", "dn: numeric fild names are not supported")
            || !add_attributes(request, attributes, !prompt || strcmp(prompt, "no") != 0)))
        return false;
    // The key goes in before the extensions, since one like "subjectKeyIdentifier=hash" is
    // computed from the request's key.
    const key public_key = public_part(handle);
    if (!public_key || !X509_REQ_set_pubkey(request, public_key)) return failed();
    if (!config.request_extensions) return true;
    X509V3_CTX context;
    X509V3_set_ctx(&context, nullptr, nullptr, request, nullptr, 0);
    // Lets an extension's value refer to another section of the file, as "subjectAltName=@names"
    // does.
    X509V3_set_nconf(&context, config.file);
    return X509V3_EXT_REQ_add_nconf(config.file, &context, config.request_extensions, request)
        || failed("Error loading extension section %s", config.request_extensions);
}

// `config` has to outlive all steps, because it holds the texts and the file that they read. A key
// made here is handed to the script through `private_key`; a given one is only used.
vorn_object* openssl_csr_new(vorn_array* distinguished_names, reference private_key, vorn_array* options, vorn_array* extra_attributes)
{
    request_config config;
    if (!config.read(options)) return nullptr;
    qval* given = private_key.value();
    // Undefined, null, false and an empty string all ask for a new key; anything else has to be a
    // usable private key.
    const bool is_new = given->type <= QVAL_TYPE_FALSE || (given->type == QVAL_TYPE_STRING && !given->str->len);
    key handle = is_new ? config.generate_key() : need_private_key(given, 2, "Cannot get private key from parameter 2");
    if (executor_globals.exception) return nullptr;
    if (!handle && is_new) warn("Unable to generate a private key");
    if (!handle) return nullptr;
    signing_request request = X509_REQ_new();
    if (!request) return failed(), nullptr;
    if (!fill(request, config, distinguished_names, extra_attributes, handle)) return nullptr;
    const bool is_signed = X509_REQ_sign(request, handle, config.digest) || failed("Error signing request");
    // Comes after signing, because the move empties `handle`. A new key reaches the script even
    // when signing failed, but not when fill() did.
    if (is_new) private_key.set(make_object(std::move(handle)));
    return is_signed ? make_object(std::move(request)) : nullptr;
}

// --- Signing

vorn_object* openssl_csr_sign(qval* csr, qval* ca_certificate, qval* private_key, int64_t days, vorn_array* options, int64_t serial)
{
    const signing_request request = need_request(csr);
    if (!request) return nullptr;
    certificate authority;
    if (ca_certificate->type != QVAL_TYPE_NULL) {
        authority = need_certificate(ca_certificate, 2);
        if (!authority) return nullptr;
    }
    const key signer = need_private_key(private_key, 3, "Cannot get private key from parameter 3");
    if (!signer) return nullptr;
    // A certificate signed with another key than the authority's could not be verified against the
    // authority.
    if (authority && !X509_check_private_key(authority, signer)) return failed("Private key does not correspond to signing cert"), nullptr;
    request_config config;
    if (!config.read(options)) return nullptr;

    const key subject_key = X509_REQ_get_pubkey(request);
    if (!subject_key) return failed("Error unpacking public key"), nullptr;
    // The request is signed with the private key that belongs to its public one, so this shows
    // that whoever made it holds that key. Below zero the check itself could not be done; 0 means
    // that the signature is wrong.
    const int is_genuine = X509_REQ_verify(request, subject_key);
    if (is_genuine < 0) return failed("Signature verification problems"), nullptr;
    if (!is_genuine) return warn("Signature did not match the certificate request"), nullptr;

    certificate result = X509_new();
    if (!result) return failed("No memory"), nullptr;
    // Without an authority the certificate is its own issuer.
    X509* issuer = authority ? authority : result;
    // The subject has to be set before the issuer: for a self-signed certificate the issuer's name
    // is read from `result` itself. Version 2 stands for X.509 version 3, the one with extensions.
    // The library takes the days as an int, so a number like 3000000000, which changes in the
    // conversion, is refused.
    if (!X509_set_version(result, 2) || !ASN1_INTEGER_set_int64(X509_get_serialNumber(result), serial)
        || !X509_set_subject_name(result, X509_REQ_get_subject_name(request)) || !X509_set_issuer_name(result, X509_get_subject_name(issuer))
        || !X509_gmtime_adj(X509_getm_notBefore(result), 0) || days != int(days)
        || !X509_time_adj_ex(X509_getm_notAfter(result), int(days), 0, nullptr) || !X509_set_pubkey(result, subject_key))
        return failed(), nullptr;
    if (config.extensions) {
        X509V3_CTX context;
        // The issuer and the request are what extensions such as "authorityKeyIdentifier" and
        // "subjectKeyIdentifier" take their values from.
        X509V3_set_ctx(&context, issuer, result, request, nullptr, 0);
        X509V3_set_nconf(&context, config.file);
        if (!X509V3_EXT_add_nconf(config.file, &context, config.extensions, result)) return failed(), nullptr;
    }
    // Has to be the last change, as the signature covers all fields and extensions.
    if (!X509_sign(result, signer, config.digest)) return failed("Failed to sign it"), nullptr;
    return make_object(std::move(result));
}

// --- Writing and taking apart

bool openssl_csr_export(qval* csr, reference output, bool no_text)
{
    const signing_request request = need_request(csr);
    const bio memory = request ? new_memory() : bio();
    if (!memory) return false;
    // The readable form goes in front of the PEM block. It is an extra: when it cannot be printed,
    // its errors are dropped and the PEM is written all the same.
    if (!no_text && !X509_REQ_print(memory, request)) drain_errors();
    vorn_string* pem = written(memory, PEM_write_bio_X509_REQ(memory, request));
    return pem && output.set(pem);
}

// The request is read before the file is opened, as mode "w" empties an existing file: a bad
// request leaves it as it was.
bool openssl_csr_export_to_file(qval* csr, path output_filename, bool no_text)
{
    const signing_request request = need_request(csr);
    path_buffer name;
    if (!request || !resolve_path({ output_filename.string->val, output_filename.string->len }, name, { 2 })) return false;
    const bio file = open_resolved(name, "w");
    if (!file) return failed("Error opening file %s", name);
    if (!no_text && !X509_REQ_print(file, request)) drain_errors();
    // Success needs both the PEM and the check by is_complete(); the file may already hold a part
    // of the output when this fails.
    return (PEM_write_bio_X509_REQ(file, request) && is_complete(file)) || failed("Error writing PEM to file %s", name);
}

vorn_array* openssl_csr_get_subject(qval* csr, bool short_names)
{
    const signing_request request = request_from(csr);
    if (!request) return nullptr;
    qval result;
    qval_set_array(&result, vorn_new_array(8));
    // The name still belongs to the request, so the array has to be filled while `request` lives.
    name_to_array(&result, X509_REQ_get_subject_name(request), short_names);
    return result.arr;
}

vorn_object* openssl_csr_get_public_key(qval* csr, bool)
{
    const signing_request request = request_from(csr);
    if (!request) return nullptr;
    // The library hands out a reference of its own, which the script's object takes over, so the
    // key outlives the request.
    key handle = X509_REQ_get_pubkey(request);
    return handle ? make_object(std::move(handle)) : (failed(), nullptr);
}

} // namespace

// The empty entry at the end closes the table. A null object or array from these functions is the
// "false" of their signatures.
const vorn_function_entry crypto::request_functions[] = {
    fn<"openssl_csr_new(array $distinguished_names, &$private_key, ?array $options = null, ?array $extra_attributes = null): "
       "OpenSSLCertificateSigningRequest|false",
        openssl_csr_new>,
    fn<"openssl_csr_sign(OpenSSLCertificateSigningRequest|string $csr, OpenSSLCertificate|string|null $ca_certificate, $private_key, int $days, "
       "?array $options = null, int $serial = 0): OpenSSLCertificate|false",
        openssl_csr_sign>,
    fn<"openssl_csr_export(OpenSSLCertificateSigningRequest|string $csr, &$output, bool $no_text = true): bool", openssl_csr_export>,
    fn<"openssl_csr_export_to_file(OpenSSLCertificateSigningRequest|string $csr, string $output_filename, bool $no_text = true): bool",
        openssl_csr_export_to_file>,
    fn<"openssl_csr_get_subject(OpenSSLCertificateSigningRequest|string $csr, bool $short_names = true): array|false", openssl_csr_get_subject>,
    fn<"openssl_csr_get_public_key(OpenSSLCertificateSigningRequest|string $csr, bool $short_names = true): OpenSSLAsymmetricKey|false",
        openssl_csr_get_public_key>,
    {},
};
