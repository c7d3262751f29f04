/* The "openssl" module for other modules: ciphers by name and random bytes. */
#pragma once

#include "Vorn/api/module.h"

/* Null after a warning or with an exception pending. `options` are the OPENSSL_RAW_DATA … bits of the script function. With an AEAD cipher
   `tag` (may be null) receives the authentication tag of `tag_length` bytes. */
VORN_API vorn_string* qel_openssl_encrypt(const char* data, size_t data_length, const char* method, size_t method_length, const char* password,
    size_t password_length, int64_t options, const char* iv, size_t iv_length, vorn_reference* tag, int64_t tag_length, const char* aad,
    size_t aad_length);
VORN_API vorn_string* qel_openssl_decrypt(const char* data, size_t data_length, const char* method, size_t method_length, const char* password,
    size_t password_length, int64_t options, const char* iv, size_t iv_length, const char* tag, size_t tag_length, const char* aad,
    size_t aad_length);
/* -1 after a warning: no such cipher. */
VORN_API int64_t qel_openssl_cipher_iv_length(const char* method);
/* Null with an exception pending. */
VORN_API vorn_string* qel_openssl_random_pseudo_bytes(int64_t length);
