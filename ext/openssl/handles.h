/* What the module's files share: the library's handles with an owner, script values as certificates, keys and requests, and errors.

   The library keeps its errors in a queue of its own. Whoever sees one of its calls fail calls drain_errors(), so that scripts can ask for
   them later. Warnings, and conversions of script values to text, can run script code. */
#pragma once

#include <openssl/pem.h> // before cms.h, which looks for it

#include <openssl/bio.h>
#include <openssl/bn.h>
#include <openssl/cms.h>
#include <openssl/conf.h>
#include <openssl/core_names.h>
#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/param_build.h>
#include <openssl/pkcs12.h>
#include <openssl/pkcs7.h>
#include <openssl/x509.h>
#include <openssl/x509v3.h>

#include <optional>
#include <string_view>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/builders.h"
#include "Vorn/api/call.h"
#include "Vorn/api/function.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/owned.h"
#include "main/errors.h"
#include "main/paths.h"

namespace crypto {

// --- Ownership

/// Lists a handle until forget(): a fatal error runs no destructors, and the request's end frees what is still on the list.
uint32_t remember(void* handle, void (*release)(void*));
void forget(uint32_t place);

template <typename T, auto Release> class owned {
public:
    owned(T* handle = nullptr)
        : handle(handle)
    {
        if (handle) place = remember(handle, [](void* left_over) { Release(static_cast<T*>(left_over)); });
    }
    owned(owned&& other)
        : handle(other.handle)
        , place(other.place)
    {
        other.handle = nullptr;
    }
    owned& operator=(owned&& other)
    {
        std::swap(handle, other.handle);
        std::swap(place, other.place);
        return *this;
    }
    ~owned()
    {
        T* old = give_away();
        if (old) Release(old);
    }
    operator T*() const { return handle; }
    T* operator->() const { return handle; }
    /// The handle, which the caller owns from here on.
    T* give_away()
    {
        if (handle) forget(place);
        return std::exchange(handle, nullptr);
    }

private:
    T* handle;
    uint32_t place = 0;
};

template <typename T> void free_block(T* block) { OPENSSL_free(block); }
/// Text or bytes from the library's allocator.
template <typename T> using library_block = owned<T, free_block<T>>;

inline void free_certificates(STACK_OF(X509) * list) { sk_X509_pop_free(list, X509_free); }

using certificate = owned<X509, X509_free>;
using certificate_list = owned<STACK_OF(X509), free_certificates>;
using certificate_store = owned<X509_STORE, X509_STORE_free>;
using signing_request = owned<X509_REQ, X509_REQ_free>;
using key = owned<EVP_PKEY, EVP_PKEY_free>;
using key_context = owned<EVP_PKEY_CTX, EVP_PKEY_CTX_free>;
using digest_context = owned<EVP_MD_CTX, EVP_MD_CTX_free>;
using bio = owned<BIO, BIO_free_all>;
using number = owned<BIGNUM, BN_clear_free>;
using configuration = owned<CONF, NCONF_free>;

/// A value as text; none with an exception pending. Runs script code.
inline string_ref text_of(qval* value)
{
    value = qval_deref(value);
    return string_ref(value->type == QVAL_TYPE_STRING ? vorn_string_hold(value->str) : qval_try_get_string_func(value));
}

/// One of a script's options, references followed; null also for one that is null.
inline qval* option(const vorn_array* options, const char* name)
{
    qval* value = options ? vorn_hash_str_find(options, name, strlen(name)) : nullptr;
    value = value ? qval_deref(value) : nullptr;
    return value && value->type != QVAL_TYPE_NULL ? value : nullptr;
}

/// A value as it is now, held while this lives: script code can change what references in options lead to.
struct held_value {
    qval value;

    explicit held_value(const qval* source) { qval_copy_deref(&value, source); }
    held_value(const held_value&) = delete;
    ~held_value() { qval_release(&value); }
};

// --- Errors

/// Moves the library's errors to where openssl_error_string() finds them.
void drain_errors();
/// False, after drain_errors().
inline bool failed()
{
    drain_errors();
    return false;
}
/// The same with a warning.
[[gnu::cold]] bool warn(const char* format, ...) VORN_FORMAT(1, 2);
[[gnu::cold]] bool failed(const char* format, ...) VORN_FORMAT(1, 2);

/// The library takes most lengths as an int; true after throwing "… is too long".
bool is_too_long(size_t length, uint32_t argument, const char* name);

// --- Objects

extern vorn_class_entry *certificate_ce, *request_ce, *key_ce;
void register_classes();

/// New objects that take the handles over.
vorn_object* make_object(certificate handle);
vorn_object* make_object(signing_request handle);
vorn_object* make_object(key handle);
/// The handle in an object of the module.
EVP_PKEY* key_in(vorn_object* object);

// --- Script values as handles

/// What messages name when a value turns out bad.
struct origin {
    uint32_t argument; // 0: a configuration file
    const char* option = nullptr;
    bool in_array = false;
};

using path_buffer = char[VORN_MAX_PATH];
/// The absolute path, if scripts may use it; an empty name stays empty. `is_url` says that "file://" stands in front.
bool resolve_path(std::string_view name, path_buffer& result, const origin& from, bool is_url = false);
/// The file of a path that comes from there. Null with the library's error.
bio open_resolved(const char* path, const char* mode);

/// An object, PEM text or a "file://" name. Null without a warning, except about paths.
certificate certificate_from(qval* value, const origin& from);
certificate certificate_from(std::string_view text, const origin& from);
/// The same with "X.509 Certificate cannot be retrieved".
certificate need_certificate(qval* value, uint32_t argument);
/// A request likewise, always a copy.
signing_request request_from(qval* value);

enum class part { public_key, private_key };
/// An object, a certificate (its public key), PEM text, a "file://" name, or an array of one of these and a passphrase. Without a passphrase
/// encrypted keys are not read.
key key_from(qval* value, part wanted, std::optional<std::string_view> passphrase, uint32_t argument);
/// A private key with the empty passphrase; warns with `complaint` when there is none and nothing was thrown.
key need_private_key(qval* value, uint32_t argument, const char* complaint);
key need_public_key(qval* value, uint32_t argument, const char* complaint);

/// What readers of PEM text get as callback: the library would ask at the terminal.
int give_no_passphrase(char* buffer, int size, int, void*);

// --- Files and texts

bio open_file(std::string_view name, uint32_t argument, const char* mode);
/// Readable: the bytes, which must stay.
bio read_from(std::string_view bytes);
bio new_memory();
/// What was written to memory.
vorn_string* content_of(BIO* memory);
/// The same, or null when `is_written` is false, after drain_errors().
vorn_string* written(BIO* memory, bool is_written);
/// A file to write private keys to: a new one is for its owner alone. Null with an error in the library's queue.
bio create_private_file(const char* path);
/// Writes out what is buffered; false when the disk is full, and the like.
bool is_complete(BIO* file);

/// All certificates of a PEM file; null after a warning.
certificate_list certificates_in_file(std::string_view name, uint32_t argument);
/// One certificate or an array of them. `is_complete` tells whether all could be read.
certificate_list certificates_from(qval* value, const origin& from, bool* is_complete);
/// Who is trusted: the files and folders of the array; the system's when it is null or empty.
certificate_store trusted_certificates(vorn_array* ca_info, uint32_t argument);

// --- Algorithms

/// Digests and ciphers by name, old ones included; null when there is none.
const EVP_MD* digest_by_name(const char* name);
const EVP_CIPHER* cipher_by_name(const char* name);
/// By the numbers of OPENSSL_ALGO_… and OPENSSL_CIPHER_….
const EVP_MD* digest_by_number(int64_t number);
const EVP_CIPHER* cipher_by_number(int64_t number);
/// Whether what the cipher encrypts can only be opened with the tag that it makes.
bool makes_tag(const EVP_CIPHER* cipher);
/// How many bytes the cipher may write for so many.
size_t longest_output(const EVP_CIPHER* cipher, size_t length);
/// `name` is a string or a number.
const EVP_MD* digest_by(const qval* name_or_number);
/// Lets the library find algorithms that it keeps apart for old data, until the process ends.
void allow_old_algorithms();
void unload_old_algorithms();

/// Null after a warning. The digest is raw or hexadecimal.
vorn_string* fingerprint(X509* certificate, const char* digest, bool raw);

/// Adds the entries of a distinguished name to an array: short or long names of their kinds to texts, or to lists where a kind comes often.
void name_to_array(qval* array, const X509_NAME* name, bool short_names);

/// Where openssl.cnf is, unless a script names another.
const char* default_configuration();

// --- Function tables of the files
extern const vorn_function_entry certificate_functions[], key_functions[], pkcs12_functions[], request_functions[], message_functions[],
    cipher_functions[], signature_functions[];

} // namespace crypto
