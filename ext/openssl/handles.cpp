/* Script values as certificates, keys and requests, and the files they come from.

   A value is an object of the module, PEM text, or "file://" and a name. Every path goes through resolve_path(), which keeps to the folders
   that scripts may use. The library asks at the terminal for a passphrase that nobody gives it, so it always gets a callback. */
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "Vorn/api/class_builder.h"
#include "Vorn/api/classes.h"
#include "Vorn/api/native_object.h"
#include "Vorn/api/print.h"
#include "Vorn/base/smart_str.h"
#include "Vorn/objects/handlers.h"
#include "ext/openssl/handles.h"
#include "main/basedir.h"

namespace crypto {

vorn_class_entry *certificate_ce, *request_ce, *key_ce;

namespace {

// --- Objects: the handle stands in front of the engine's head

template <typename T> struct handle_object : native::native_state<handle_object<T>> {
    T* handle;
    vorn_object std;
};

template <typename T, auto Release> struct handle_class {
    static inline vorn_object_handlers handlers;
    static inline const char* maker; // the function that scripts have to call in place of `new`

    static vorn_object* create(vorn_class_entry* ce) { return &handle_object<T>::create(ce, &handlers)->std; }
    static vorn_object* make(vorn_class_entry* ce, owned<T, Release> handle)
    {
        vorn_object* object = create(ce);
        handle_object<T>::from(object)->handle = handle.give_away();
        return object;
    }
    static vorn_class_entry* add(const char* name, const char* function)
    {
        maker = function;
        handlers = handle_object<T>::standard_handlers();
        handlers.clone_obj = nullptr;
        handlers.compare = vorn_objects_not_comparable;
        handlers.free_obj = [](vorn_object* object) {
            Release(handle_object<T>::from(object)->handle);
            vorn_object_std_dtor(object);
        };
        handlers.get_constructor = [](vorn_object* object) -> vorn_function* {
            vorn_throw_error(nullptr, "Cannot directly construct %s, use %s() instead", object->ce->name->val, maker);
            return nullptr;
        };
        return register_class({ .name = name,
            .flags = VORN_CLASS_FINAL | VORN_CLASS_NO_DYNAMIC_PROPERTIES,
            .create_object = create,
            .serialize = vorn_class_serialize_deny,
            .unserialize = vorn_class_unserialize_deny });
    }
};
using certificate_class = handle_class<X509, X509_free>;
using request_class = handle_class<X509_REQ, X509_REQ_free>;
using key_class = handle_class<EVP_PKEY, EVP_PKEY_free>;

bool is_a(const qval* value, const vorn_class_entry* ce) { return value->type == QVAL_TYPE_OBJECT && value->obj->ce == ce; }

// --- Paths

bool is_file_url(std::string_view text) { return text.size() > 7 && text.starts_with("file://"); }

void complain(const origin& from, bool is_error, const char* problem)
{
    const char* option = from.option;
    if (!from.argument) {
        warn("Path for %s %s %s", option ? option : "unknown", from.in_array ? "array item" : "option", problem);
        return;
    }
    smart_str message = {};
    if (option) smart_str_append_printf(&message, "option %s ", option);
    if (from.in_array) smart_str_appends(&message, "array item ");
    smart_str_appends(&message, problem);
    const string_ref whole(smart_str_extract(&message));
    if (is_error)
        vorn_argument_value_error(from.argument, "%s", whole->val);
    else
        qel_error_docref1(nullptr, get_active_function_arg_name(from.argument), E_WARNING, "%s", whole->val);
}

/// Takes over what a call has opened, or the error that it has left.
bio bio_over(int fd, const char* mode)
{
    FILE* file = fd >= 0 ? fdopen(fd, mode) : nullptr;
    if (file) return BIO_new_fp(file, BIO_CLOSE);
    ERR_raise(ERR_LIB_SYS, errno);
    if (fd >= 0) close(fd);
    return {};
}

/// The bytes, or the file that a "file://" name leads to; null when that cannot be used.
bio source_of(std::string_view bytes, const origin& from)
{
    if (!is_file_url(bytes)) return read_from(bytes);
    path_buffer path;
    if (!resolve_path(bytes, path, from, true)) return {};
    bio file = open_resolved(path, "r");
    if (!file) drain_errors();
    return file;
}

// --- Passphrases

int give_passphrase(char* buffer, int size, int, void* passphrase)
{
    const auto* given = static_cast<const std::optional<std::string_view>*>(passphrase);
    if (!*given) return -1;
    const size_t length = std::min(size_t(size), (*given)->size());
    memcpy(buffer, (*given)->data(), length);
    return int(length);
}

// --- Keys

bool has(const EVP_PKEY* handle, const char* parameter)
{
    BIGNUM* value = nullptr;
    ERR_set_mark();
    const bool is_there = EVP_PKEY_get_bn_param(handle, parameter, &value) == 1;
    ERR_pop_to_mark();
    BN_clear_free(value);
    return is_there;
}

bool is_private(const EVP_PKEY* handle)
{
    switch (EVP_PKEY_get_base_id(handle)) {
    case EVP_PKEY_RSA:
    case EVP_PKEY_RSA2:
    case EVP_PKEY_RSA_PSS: return has(handle, OSSL_PKEY_PARAM_RSA_FACTOR1) && has(handle, OSSL_PKEY_PARAM_RSA_FACTOR2);
    case EVP_PKEY_DSA:
    case EVP_PKEY_DSA1:
    case EVP_PKEY_DSA2:
    case EVP_PKEY_DSA3:
    case EVP_PKEY_DSA4:
    case EVP_PKEY_DH:
    case EVP_PKEY_EC: return has(handle, OSSL_PKEY_PARAM_PRIV_KEY);
    }
    size_t length;
    ERR_set_mark();
    const bool has_private = EVP_PKEY_get_raw_private_key(handle, nullptr, &length) == 1;
    const bool is_known = has_private || EVP_PKEY_get_raw_public_key(handle, nullptr, &length) == 1;
    ERR_pop_to_mark();
    if (!is_known) warn("Key type not supported in this QEL build!");
    return has_private || !is_known;
}

key key_of_object(EVP_PKEY* handle, part wanted)
{
    EVP_PKEY_up_ref(handle);
    key result = handle; // warnings run script code, which can drop the object
    const bool holds_private = is_private(handle);
    if (wanted == part::private_key && !holds_private) return warn("Supplied key param is a public key"), key();
    if (wanted == part::public_key && holds_private) return warn("Don't know how to get public key from this private key"), key();
    return result;
}

key public_key_of(X509* certificate)
{
    key result = X509_get_pubkey(certificate);
    if (!result) drain_errors();
    return result;
}

key key_of_text(std::string_view bytes, part wanted, std::optional<std::string_view> passphrase, uint32_t argument)
{
    path_buffer path;
    if (is_file_url(bytes) && !resolve_path(bytes, path, { argument }, true)) return {};
    if (wanted == part::public_key) {
        if (const certificate holder = certificate_from(bytes, { argument })) {
            drain_errors();
            return public_key_of(holder);
        }
    }
    const bio source = source_of(bytes, { argument });
    if (!source) return {};
    if (wanted == part::private_key) allow_old_algorithms(); // the key may be locked with one
    key result = wanted == part::public_key ? PEM_read_bio_PUBKEY(source, nullptr, give_no_passphrase, nullptr)
                                            : PEM_read_bio_PrivateKey(source, nullptr, give_passphrase, &passphrase);
    if (!result) drain_errors();
    return result;
}

key need_key(qval* value, part wanted, std::optional<std::string_view> passphrase, uint32_t argument, const char* complaint)
{
    key result = key_from(value, wanted, passphrase, argument);
    if (!result && !executor_globals.exception) warn("%s", complaint);
    return result;
}

} // namespace

void register_classes()
{
    certificate_ce = certificate_class::add("OpenSSLCertificate", "openssl_x509_read");
    request_ce = request_class::add("OpenSSLCertificateSigningRequest", "openssl_csr_new");
    key_ce = key_class::add("OpenSSLAsymmetricKey", "openssl_pkey_new");
}

vorn_object* make_object(certificate handle) { return certificate_class::make(certificate_ce, std::move(handle)); }
vorn_object* make_object(signing_request handle) { return request_class::make(request_ce, std::move(handle)); }
vorn_object* make_object(key handle) { return key_class::make(key_ce, std::move(handle)); }
EVP_PKEY* key_in(vorn_object* object) { return handle_object<EVP_PKEY>::from(object)->handle; }

int give_no_passphrase(char*, int, int, void*) { return -1; }

bio open_resolved(const char* path, const char* mode)
{
    if (!basedir::is_set()) return BIO_new_file(path, mode);
    const int flags = *mode == 'r' ? O_RDONLY : O_WRONLY | O_CREAT | (*mode == 'a' ? O_APPEND : O_TRUNC);
    return bio_over(basedir::open(path, flags | O_CLOEXEC, 0666), mode);
}

bool resolve_path(std::string_view name, path_buffer& result, const origin& from, bool is_url)
{
    result[0] = 0;
    if (name.empty()) return true;
    if (is_url) name.remove_prefix(7);
    if (name.find('\0') != name.npos) return complain(from, true, "must not contain any null bytes"), false;
    const string_ref terminated(vorn_string_init(name.data(), name.size(), false));
    if (!expand_filepath(terminated.c_str(), result)) return complain(from, false, "must be a valid file path"), false;
    return qel_check_open_basedir(result) == 0;
}

// --- Certificates and requests

certificate certificate_from(std::string_view text, const origin& from)
{
    const bio source = source_of(text, from);
    if (!source) return {};
    certificate result = is_file_url(text) ? PEM_read_bio_X509(source, nullptr, give_no_passphrase, nullptr)
                                           : static_cast<X509*>(PEM_ASN1_read_bio(reinterpret_cast<d2i_of_void*>(d2i_X509), PEM_STRING_X509, source,
                                               nullptr, give_no_passphrase, nullptr));
    if (!result) drain_errors();
    return result;
}

certificate certificate_from(qval* value, const origin& from)
{
    value = qval_deref(value);
    if (is_a(value, certificate_ce)) {
        X509* handle = handle_object<X509>::from(value->obj)->handle;
        X509_up_ref(handle);
        return handle;
    }
    const string_ref pem = text_of(value);
    return pem ? certificate_from(pem.view(), from) : certificate();
}

certificate need_certificate(qval* value, uint32_t argument)
{
    certificate result = certificate_from(value, { argument });
    if (!result && !executor_globals.exception) warn("X.509 Certificate cannot be retrieved");
    return result;
}

signing_request request_from(qval* value)
{
    signing_request result;
    if (is_a(value, request_ce))
        result = X509_REQ_dup(handle_object<X509_REQ>::from(value->obj)->handle);
    else if (const bio source = source_of({ value->str->val, value->str->len }, { 1 }))
        result = PEM_read_bio_X509_REQ(source, nullptr, give_no_passphrase, nullptr);
    if (!result) drain_errors();
    return result;
}

// --- Keys

key key_from(qval* given, part wanted, std::optional<std::string_view> passphrase, uint32_t argument)
{
    held_value held(given);
    qval* value = &held.value;
    string_ref phrase;
    if (value->type == QVAL_TYPE_ARRAY) {
        qval* first = vorn_hash_index_find(value->arr, 0);
        qval* second = vorn_hash_index_find(value->arr, 1);
        if (!first || !second) {
            vorn_value_error("Key array must be of the form array(0 => key, 1 => phrase)");
            return {};
        }
        phrase = text_of(second);
        if (!phrase) return {};
        passphrase = phrase.view();
        value = qval_deref(first);
    }
    if (is_a(value, key_ce)) return key_of_object(key_in(value->obj), wanted);
    if (is_a(value, certificate_ce)) {
        drain_errors();
        return wanted == part::public_key ? public_key_of(handle_object<X509>::from(value->obj)->handle) : key();
    }
    const string_ref pem = text_of(value);
    return pem ? key_of_text(pem.view(), wanted, passphrase, argument) : key();
}

key need_private_key(qval* value, uint32_t argument, const char* complaint)
{
    return need_key(value, part::private_key, std::string_view(""), argument, complaint);
}
key need_public_key(qval* value, uint32_t argument, const char* complaint)
{
    return need_key(value, part::public_key, std::nullopt, argument, complaint);
}

// --- Files and texts

bio open_file(std::string_view name, uint32_t argument, const char* mode)
{
    path_buffer path;
    if (!resolve_path(name, path, { argument })) return {};
    bio file = open_resolved(path, mode);
    if (!file) drain_errors();
    // From a bare file the library takes lines as C strings, which end at a zero byte. A buffer knows their length.
    if (file && *mode == 'r') return BIO_push(BIO_new(BIO_f_buffer()), file.give_away());
    return file;
}

bio create_private_file(const char* path) { return bio_over(basedir::open(path, O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600), "w"); }

bool is_complete(BIO* file)
{
    FILE* handle = nullptr;
    return BIO_flush(file) == 1 && (BIO_get_fp(file, &handle) != 1 || qel_is_stored(fileno(handle)));
}

bio read_from(std::string_view bytes)
{
    if (bytes.size() > INT_MAX) return {};
    bio result = BIO_new_mem_buf(bytes.data(), int(bytes.size()));
    if (!result) drain_errors();
    return result;
}

bio new_memory()
{
    bio result = BIO_new(BIO_s_mem());
    if (!result) drain_errors();
    return result;
}

vorn_string* content_of(BIO* memory)
{
    char* bytes;
    const long length = BIO_get_mem_data(memory, &bytes);
    return vorn_string_init(length > 0 ? bytes : "", length > 0 ? size_t(length) : 0, false);
}

vorn_string* written(BIO* memory, bool is_written)
{
    if (is_written) return content_of(memory);
    drain_errors();
    return nullptr;
}

certificate_list certificates_in_file(std::string_view name, uint32_t argument)
{
    path_buffer path;
    if (!resolve_path(name, path, { argument })) return {};
    const bio file = open_resolved(path, "r");
    if (!file) return failed("Error opening the file, %s", path), certificate_list();
    const owned<STACK_OF(X509_INFO), [](STACK_OF(X509_INFO) * list) { sk_X509_INFO_pop_free(list, X509_INFO_free); }> items
        = PEM_X509_INFO_read_bio(file, nullptr, give_no_passphrase, nullptr);
    if (!items) return failed("Error reading the file, %s", path), certificate_list();
    certificate_list result = sk_X509_new_null();
    for (int i = 0; i < sk_X509_INFO_num(items); i++) {
        X509_INFO* item = sk_X509_INFO_value(items, i);
        if (item->x509) sk_X509_push(result, std::exchange(item->x509, nullptr));
    }
    if (sk_X509_num(result)) return result;
    return warn("No certificates in file, %s", path), certificate_list();
}

certificate_list certificates_from(qval* given, const origin& from, bool* is_complete)
{
    held_value held(given);
    qval* value = &held.value;
    certificate_list result = sk_X509_new_null();
    const auto add = [&](qval* each, bool in_array) {
        certificate handle = certificate_from(each, { from.argument, from.option, in_array });
        return handle && sk_X509_push(result, handle.give_away()) > 0;
    };
    *is_complete = true;
    if (value->type != QVAL_TYPE_ARRAY)
        *is_complete = add(value, false);
    else
        for (vorn_element element : elements(value->arr)) *is_complete = !executor_globals.exception && add(&element.val, true) && *is_complete;
    return result;
}

certificate_store trusted_certificates(vorn_array* ca_info, uint32_t argument)
{
    certificate_store store = X509_STORE_new();
    if (!store) return failed(), certificate_store();
    if (!ca_info || !ca_info->element_count) {
        X509_LOOKUP* lookup = X509_STORE_add_lookup(store, X509_LOOKUP_file());
        if (!lookup || !X509_LOOKUP_load_file(lookup, nullptr, X509_FILETYPE_DEFAULT)) drain_errors();
        lookup = X509_STORE_add_lookup(store, X509_LOOKUP_hash_dir());
        if (!lookup || !X509_LOOKUP_add_dir(lookup, nullptr, X509_FILETYPE_DEFAULT)) drain_errors();
        return store;
    }
    for (vorn_element element : elements(ca_info)) {
        const string_ref name = text_of(&element.val);
        if (!name) return {};
        path_buffer path;
        if (!resolve_path(name.view(), path, { .argument = argument, .in_array = true })) continue;
        struct stat status;
        if (stat(path, &status) != 0) {
            warn("Unable to stat %s", path);
        } else if (S_ISREG(status.st_mode)) {
            X509_LOOKUP* lookup = X509_STORE_add_lookup(store, X509_LOOKUP_file());
            if (!lookup || !X509_LOOKUP_load_file(lookup, path, X509_FILETYPE_PEM)) failed("Error loading file %s", path);
        } else {
            X509_LOOKUP* lookup = X509_STORE_add_lookup(store, X509_LOOKUP_hash_dir());
            if (!lookup || !X509_LOOKUP_add_dir(lookup, path, X509_FILETYPE_PEM)) failed("Error loading directory %s", path);
        }
    }
    return store;
}

} // namespace crypto
