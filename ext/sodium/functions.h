/* What the files of this module share: the constants, checks of lengths, results, and rows whose exceptions keep secrets. */
#pragma once

#include <sodium.h>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/constants.h"
#include "Vorn/api/function.h"
#include "Vorn/base/owned.h"
#include "Vorn/objects/exceptions.h"

extern vorn_class_entry* sodium_exception_ce;
/// Before the first call of the library's functions.
void qel_sodium_prepare_library();

namespace sodium {

/* clang-format off */
/// Every constant SODIUM_CRYPTO_…, in the order of registration.
#define QEL_SODIUM_CONSTANTS(X) \
    X(AEAD_AES256GCM_KEYBYTES, crypto_aead_aes256gcm_KEYBYTES) X(AEAD_AES256GCM_NSECBYTES, crypto_aead_aes256gcm_NSECBYTES) \
    X(AEAD_AES256GCM_NPUBBYTES, crypto_aead_aes256gcm_NPUBBYTES) X(AEAD_AES256GCM_ABYTES, crypto_aead_aes256gcm_ABYTES) \
    X(AEAD_CHACHA20POLY1305_KEYBYTES, crypto_aead_chacha20poly1305_KEYBYTES) \
    X(AEAD_CHACHA20POLY1305_NSECBYTES, crypto_aead_chacha20poly1305_NSECBYTES) \
    X(AEAD_CHACHA20POLY1305_NPUBBYTES, crypto_aead_chacha20poly1305_NPUBBYTES) \
    X(AEAD_CHACHA20POLY1305_ABYTES, crypto_aead_chacha20poly1305_ABYTES) \
    X(AEAD_CHACHA20POLY1305_IETF_KEYBYTES, crypto_aead_chacha20poly1305_ietf_KEYBYTES) \
    X(AEAD_CHACHA20POLY1305_IETF_NSECBYTES, crypto_aead_chacha20poly1305_ietf_NSECBYTES) \
    X(AEAD_CHACHA20POLY1305_IETF_NPUBBYTES, crypto_aead_chacha20poly1305_ietf_NPUBBYTES) \
    X(AEAD_CHACHA20POLY1305_IETF_ABYTES, crypto_aead_chacha20poly1305_ietf_ABYTES) \
    X(AEAD_XCHACHA20POLY1305_IETF_KEYBYTES, crypto_aead_xchacha20poly1305_ietf_KEYBYTES) \
    X(AEAD_XCHACHA20POLY1305_IETF_NSECBYTES, crypto_aead_xchacha20poly1305_ietf_NSECBYTES) \
    X(AEAD_XCHACHA20POLY1305_IETF_NPUBBYTES, crypto_aead_xchacha20poly1305_ietf_NPUBBYTES) \
    X(AEAD_XCHACHA20POLY1305_IETF_ABYTES, crypto_aead_xchacha20poly1305_ietf_ABYTES) \
    X(AUTH_BYTES, crypto_auth_BYTES) X(AUTH_KEYBYTES, crypto_auth_KEYBYTES) \
    X(BOX_SEALBYTES, crypto_box_SEALBYTES) X(BOX_SECRETKEYBYTES, crypto_box_SECRETKEYBYTES) X(BOX_PUBLICKEYBYTES, crypto_box_PUBLICKEYBYTES) \
    X(BOX_KEYPAIRBYTES, crypto_box_SECRETKEYBYTES + crypto_box_PUBLICKEYBYTES) X(BOX_MACBYTES, crypto_box_MACBYTES) \
    X(BOX_NONCEBYTES, crypto_box_NONCEBYTES) X(BOX_SEEDBYTES, crypto_box_SEEDBYTES) \
    X(KDF_BYTES_MIN, crypto_kdf_BYTES_MIN) X(KDF_BYTES_MAX, crypto_kdf_BYTES_MAX) X(KDF_CONTEXTBYTES, crypto_kdf_CONTEXTBYTES) \
    X(KDF_KEYBYTES, crypto_kdf_KEYBYTES) \
    X(KX_SEEDBYTES, crypto_kx_SEEDBYTES) X(KX_SESSIONKEYBYTES, crypto_kx_SESSIONKEYBYTES) X(KX_PUBLICKEYBYTES, crypto_kx_PUBLICKEYBYTES) \
    X(KX_SECRETKEYBYTES, crypto_kx_SECRETKEYBYTES) X(KX_KEYPAIRBYTES, crypto_kx_SECRETKEYBYTES + crypto_kx_PUBLICKEYBYTES) \
    X(SECRETSTREAM_XCHACHA20POLY1305_ABYTES, crypto_secretstream_xchacha20poly1305_ABYTES) \
    X(SECRETSTREAM_XCHACHA20POLY1305_HEADERBYTES, crypto_secretstream_xchacha20poly1305_HEADERBYTES) \
    X(SECRETSTREAM_XCHACHA20POLY1305_KEYBYTES, crypto_secretstream_xchacha20poly1305_KEYBYTES) \
    X(SECRETSTREAM_XCHACHA20POLY1305_MESSAGEBYTES_MAX, 274877906816) \
    X(SECRETSTREAM_XCHACHA20POLY1305_TAG_MESSAGE, crypto_secretstream_xchacha20poly1305_TAG_MESSAGE) \
    X(SECRETSTREAM_XCHACHA20POLY1305_TAG_PUSH, crypto_secretstream_xchacha20poly1305_TAG_PUSH) \
    X(SECRETSTREAM_XCHACHA20POLY1305_TAG_REKEY, crypto_secretstream_xchacha20poly1305_TAG_REKEY) \
    X(SECRETSTREAM_XCHACHA20POLY1305_TAG_FINAL, crypto_secretstream_xchacha20poly1305_TAG_FINAL) \
    X(GENERICHASH_BYTES, crypto_generichash_BYTES) X(GENERICHASH_BYTES_MIN, crypto_generichash_BYTES_MIN) \
    X(GENERICHASH_BYTES_MAX, crypto_generichash_BYTES_MAX) X(GENERICHASH_KEYBYTES, crypto_generichash_KEYBYTES) \
    X(GENERICHASH_KEYBYTES_MIN, crypto_generichash_KEYBYTES_MIN) X(GENERICHASH_KEYBYTES_MAX, crypto_generichash_KEYBYTES_MAX) \
    X(PWHASH_ALG_ARGON2I13, crypto_pwhash_ALG_ARGON2I13) X(PWHASH_ALG_ARGON2ID13, crypto_pwhash_ALG_ARGON2ID13) \
    X(PWHASH_ALG_DEFAULT, crypto_pwhash_ALG_DEFAULT) X(PWHASH_SALTBYTES, crypto_pwhash_SALTBYTES) X(PWHASH_STRPREFIX, crypto_pwhash_STRPREFIX) \
    X(PWHASH_OPSLIMIT_INTERACTIVE, crypto_pwhash_OPSLIMIT_INTERACTIVE) X(PWHASH_MEMLIMIT_INTERACTIVE, crypto_pwhash_MEMLIMIT_INTERACTIVE) \
    X(PWHASH_OPSLIMIT_MODERATE, crypto_pwhash_OPSLIMIT_MODERATE) X(PWHASH_MEMLIMIT_MODERATE, crypto_pwhash_MEMLIMIT_MODERATE) \
    X(PWHASH_OPSLIMIT_SENSITIVE, crypto_pwhash_OPSLIMIT_SENSITIVE) X(PWHASH_MEMLIMIT_SENSITIVE, crypto_pwhash_MEMLIMIT_SENSITIVE) \
    X(PWHASH_SCRYPTSALSA208SHA256_SALTBYTES, crypto_pwhash_scryptsalsa208sha256_SALTBYTES) \
    X(PWHASH_SCRYPTSALSA208SHA256_STRPREFIX, crypto_pwhash_scryptsalsa208sha256_STRPREFIX) \
    X(PWHASH_SCRYPTSALSA208SHA256_OPSLIMIT_INTERACTIVE, crypto_pwhash_scryptsalsa208sha256_OPSLIMIT_INTERACTIVE) \
    X(PWHASH_SCRYPTSALSA208SHA256_MEMLIMIT_INTERACTIVE, crypto_pwhash_scryptsalsa208sha256_MEMLIMIT_INTERACTIVE) \
    X(PWHASH_SCRYPTSALSA208SHA256_OPSLIMIT_SENSITIVE, crypto_pwhash_scryptsalsa208sha256_OPSLIMIT_SENSITIVE) \
    X(PWHASH_SCRYPTSALSA208SHA256_MEMLIMIT_SENSITIVE, crypto_pwhash_scryptsalsa208sha256_MEMLIMIT_SENSITIVE) \
    X(SCALARMULT_BYTES, crypto_scalarmult_BYTES) X(SCALARMULT_SCALARBYTES, crypto_scalarmult_SCALARBYTES) \
    X(SHORTHASH_BYTES, crypto_shorthash_BYTES) X(SHORTHASH_KEYBYTES, crypto_shorthash_KEYBYTES) \
    X(SECRETBOX_KEYBYTES, crypto_secretbox_KEYBYTES) X(SECRETBOX_MACBYTES, crypto_secretbox_MACBYTES) \
    X(SECRETBOX_NONCEBYTES, crypto_secretbox_NONCEBYTES) \
    X(SIGN_BYTES, crypto_sign_BYTES) X(SIGN_SEEDBYTES, crypto_sign_SEEDBYTES) X(SIGN_PUBLICKEYBYTES, crypto_sign_PUBLICKEYBYTES) \
    X(SIGN_SECRETKEYBYTES, crypto_sign_SECRETKEYBYTES) X(SIGN_KEYPAIRBYTES, crypto_sign_SECRETKEYBYTES + crypto_sign_PUBLICKEYBYTES) \
    X(STREAM_NONCEBYTES, crypto_stream_NONCEBYTES) X(STREAM_KEYBYTES, crypto_stream_KEYBYTES)
/* clang-format on */
#define DECLARE(name, value) inline const constant_row name = { "SODIUM_CRYPTO_" #name, value };
QEL_SODIUM_CONSTANTS(DECLARE)
#undef DECLARE

using bytes = std::string_view;

inline const uint8_t* start(bytes text) { return reinterpret_cast<const uint8_t*>(text.data()); }
inline uint8_t* start(vorn_string* text) { return reinterpret_cast<uint8_t*>(text->val); }

/// A SodiumException. Null, for callers to return.
std::nullptr_t fail(const char* message = "internal error");
/// The same, and the result that will not be needed goes.
std::nullptr_t fail(vorn_string* result, const char* message = "internal error");
/// False after throwing "must be SODIUM_CRYPTO_… bytes long".
bool has_length(bytes argument, uint32_t number, const constant_row& constant);
/// A new string for length + extra bytes; null after throwing when no string is that long.
vorn_string* room(size_t length, size_t extra = 0);
/// Cuts a result to the length that the library reports; null after throwing when that cannot be.
vorn_string* cut(vorn_string* result, uint64_t length);
inline vorn_string* copy(bytes text) { return vorn_string_init(text.data(), text.size(), false); }
/// The text of a variable, for changing it in place: nobody else holds it. Null when the variable holds no string.
vorn_string* own_text(const reference& variable);
/// Sets a variable with a text to null, or to the empty text where it is a property that refuses null: keys often live in one.
void forget(const reference& variable);

/// The state of an unfinished computation travels in a variable of the script. The library wants it aligned, so it works on a copy, of which
/// nothing stays on the stack.
template <typename State> struct borrowed_state {
    State state = {};
    vorn_string* home = nullptr;

    /// False after throwing.
    bool take(const reference& variable, const char* length_fault_of_argument = nullptr)
    {
        home = own_text(variable);
        if (!home)
            vorn_argument_error(sodium_exception_ce, 1, "must be a reference to a state");
        else if (home->len == sizeof state) {
            memcpy(&state, home->val, sizeof state);
            return true;
        } else if (length_fault_of_argument)
            vorn_argument_error(sodium_exception_ce, 1, "%s", length_fault_of_argument);
        else
            fail("incorrect state length");
        return false;
    }
    void give_back() { memcpy(home->val, &state, sizeof state); }
    vorn_string* as_string() const { return vorn_string_init(reinterpret_cast<const char*>(&state), sizeof state, false); }
    ~borrowed_state() { sodium_memzero(&state, sizeof state); }
};

/// Takes the argument values out of an exception's trace: keys and passwords are among them.
void hide_arguments(vorn_object* exception);

template <vorn_native_function Handler> void run_discreetly(vorn_execute_data* frame, qval* return_value)
{
    Handler(frame, return_value);
    if (executor_globals.exception) [[unlikely]]
        hide_arguments(executor_globals.exception);
}

/// A row like fn<>, for functions that are given secrets.
template <native::text Text, auto Function> constexpr vorn_function_entry secret = [] {
    vorn_function_entry entry = fn<Text, Function>;
    entry.handler = run_discreetly<fn<Text, Function>.handler>;
    return entry;
}();

extern const vorn_function_entry utility_functions[], encryption_functions[], key_functions[], hash_functions[], password_functions[];

/// 0, or -1. Does nothing when another module offers Argon2 already.
int register_argon2(int module_number);

} // namespace sodium
