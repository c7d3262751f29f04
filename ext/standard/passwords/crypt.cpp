/* crypt(), and the choice of the scheme by the first characters of a setting. */
#include "ext/standard/passwords/crypt.h"

#include <algorithm>

#include "Vorn/api/constants.h"
#include "Vorn/api/function.h"

constexpr char crypt_digits[65] = "./0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";

int crypt_digit_value(char digit)
{
    const char* found = digit ? strchr(crypt_digits, digit) : nullptr;
    return found ? int(found - crypt_digits) : -1;
}

char* crypt_write_digits(char* text, uint32_t number, int count)
{
    for (; count; count--, number >>= 6) *text++ = crypt_digits[number & 63];
    return text;
}

namespace {

/// Runs a scheme that writes into a buffer, and leaves nothing of the result outside of the new string.
template <char* (*Scheme)(const char*, const char*, char*, size_t)> vorn_string* through_buffer(const char* password, const char* setting)
{
    char output[crypt_max_length + 1] = {};
    vorn_string* result = Scheme(password, setting, output, sizeof output) ? vorn_string_from_text(output) : nullptr;
    explicit_bzero(output, sizeof output);
    return result;
}

bool begins_with(const char* text, const char* prefix) { return strncmp(text, prefix, strlen(prefix)) == 0; }

/// A failure never looks like the setting it came from, or a stored failure would accept every password.
vorn_string* crypt(vorn_string* string, std::string_view salt)
{
    char setting[crypt_max_length + 1];
    memset(setting, '$', sizeof setting);
    setting[0] = setting[crypt_max_length] = 0;
    const size_t length = std::min(salt.size(), crypt_max_length);
    memcpy(setting, salt.data(), length);
    setting[length] = 0;
    if (vorn_string* result = qel_crypt(string->val, int(string->len), setting, int(length), false)) return result;
    return vorn_string_from_text(begins_with(setting, "*0") ? "*1" : "*0");
}

constexpr constant_row constants[] = {
    { "CRYPT_SALT_LENGTH", crypt_max_length },
    { "CRYPT_STD_DES", 1 },
    { "CRYPT_EXT_DES", 1 },
    { "CRYPT_MD5", 1 },
    { "CRYPT_BLOWFISH", 1 },
    { "CRYPT_SHA256", 1 },
    { "CRYPT_SHA512", 1 },
};

} // namespace

vorn_string* qel_crypt(const char* password, int, const char* setting, int, bool)
{
    if (begins_with(setting, "$1$")) return vorn_string_from_text(crypt_md5(password, setting));
    if (begins_with(setting, "$5$")) return through_buffer<crypt_sha256>(password, setting);
    if (begins_with(setting, "$6$")) return through_buffer<crypt_sha512>(password, setting);
    if (begins_with(setting, "$2") && setting[2] && setting[3] == '$') return through_buffer<crypt_blowfish>(password, setting);
    if (setting[0] != '_' && (crypt_digit_value(setting[0]) < 0 || crypt_digit_value(setting[1]) < 0)) return nullptr;
    crypt_des_state state = {};
    const char* text = crypt_des(password, setting, &state);
    vorn_string* result = text ? vorn_string_from_text(text) : nullptr;
    explicit_bzero(&state, sizeof state);
    return result;
}

int crypt_minit(int, int module_number)
{
    register_constants(constants, module_number);
    return 0;
}

extern constexpr vorn_function_entry crypt_functions[] = { fn<"crypt(string $string, string $salt): string", crypt>, {} };
