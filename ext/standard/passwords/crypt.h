/* One-way hashes of passwords in the classic forms of Unix. A setting names the scheme, its cost and the salt, and every hash begins with
   its own setting: hashing a password with a stored hash as the setting gives that hash again. */
#pragma once

#include "Vorn/api/module.h"

/* Null for a setting that no scheme accepts. The setting ends with a NUL; the password counts up to its first NUL. `quiet` and the lengths
   are there for callers' sake. */
VORN_API vorn_string* qel_crypt(const char* password, int password_length, const char* setting, int setting_length, bool quiet);

#ifdef __cplusplus

/// The longest text that any scheme reads or writes, without its NUL.
constexpr size_t crypt_max_length = 123;

/// "./0…9A…Za…z", the digits of all schemes but Blowfish's.
extern const char crypt_digits[65];
/// The value of such a digit, or -1.
int crypt_digit_value(char digit);
/// `count` digits of a number, the lowest first. Returns the place behind them.
char* crypt_write_digits(char* text, uint32_t number, int count);

// --- The schemes. All but the first return null when they refuse the setting, with errno set where a buffer comes from outside.

/// The text lies in a buffer that the next call uses again.
const char* crypt_md5(const char* password, const char* setting);
char* crypt_sha256(const char* password, const char* setting, char* output, size_t size);
char* crypt_sha512(const char* password, const char* setting, char* output, size_t size);
char* crypt_blowfish(const char* password, const char* setting, char* output, size_t size);

/// One call's keys and its result. Starts as zeros.
struct crypt_des_state {
    uint64_t round_keys[16]; // 48 bits each
    uint32_t salt; // its lowest bit belongs to the highest bit of a half
    char output[21];
};
const char* crypt_des(const char* password, const char* setting, crypt_des_state* state);

int crypt_minit(int type, int module_number);

#endif
