/* How keys and requests are made: options of the script over a configuration file like openssl.cnf. */
#pragma once

#include "ext/openssl/handles.h"

namespace crypto {

enum key_type { KEYTYPE_RSA = 0, KEYTYPE_DSA = 1, KEYTYPE_DH = 2, KEYTYPE_EC = 3 };

/// Texts belong to the file, or are held here: script code can change the options.
struct request_config {
    configuration file;
    bool is_missing = false; // the default file, as on small systems: it counts as empty
    const char* section = "req";
    const char* extensions = nullptr; // sections, or null: of certificates …
    const char* request_extensions = nullptr; // … and of requests
    const EVP_MD* digest = nullptr;
    const EVP_CIPHER* key_cipher = nullptr;
    const char* curve = nullptr;
    int64_t key_bits = 0;
    int64_t type = KEYTYPE_RSA;
    bool encrypts_keys = true;

    /// False after a warning. `options` may be null.
    bool read(vorn_array* options);
    /// Of the section, or null.
    const char* value(const char* name) const { return value(section, name); }
    const char* value(const char* in_section, const char* name) const;
    /// A new private key; null after a warning or drain_errors().
    key generate_key() const;

private:
    /// Leaves `text` alone when there is no such option. False after a warning.
    bool text_option(vorn_array* options, const char* name, const char** text);
    string_ref texts[5];
    int text_count = 0;
};

/// A key from the context's parameters, or of its kind; null after drain_errors().
key generate_from(const key_context& context);

} // namespace crypto
