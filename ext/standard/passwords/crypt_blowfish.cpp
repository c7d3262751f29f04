/* The scheme built on Blowfish, whose key schedule is made expensive: "$2y$", a cost, "$", 22 characters of salt, 31 of hash.

   The letter behind the 2 tells how passwords are read. Old programs took characters for signed numbers, so that a byte above 127 overwrote
   the ones before it; "x" reads their hashes, "b" and "y" read bytes, and "a" reads bytes too but never gives a hash that an old program may
   have given to another password. Each call tests itself afterwards: a miscompiled cipher must not hand out hashes. */
#include <errno.h>
#include <string.h>

#include "ext/standard/passwords/crypt.h"

namespace {

constexpr uint32_t digits_of_pi[18 + 4 * 256] = {
#include "ext/standard/passwords/blowfish_digits.inc"
};
constexpr char digits[] = "./ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789";
constexpr size_t setting_length = 29, hash_length = 60;

enum reading : unsigned { rejected = 0, sign_extended = 1, bytes_made_safe = 2, bytes = 4 };

struct expanded_key {
    uint32_t words[18], initial[18]; // initial: already combined with the digits of pi
};

struct cipher {
    uint32_t keys[18], boxes[4][256];

    void encrypt(uint32_t& left, uint32_t& right) const
    {
        uint32_t l = left ^ keys[0], r = right;
        for (int round = 1; round <= 16; round += 2) {
            r ^= mix(l) ^ keys[round];
            l ^= mix(r) ^ keys[round + 1];
        }
        left = r ^ keys[17];
        right = l;
    }
    uint32_t mix(uint32_t x) const { return ((boxes[0][x >> 24] + boxes[1][x >> 16 & 255]) ^ boxes[2][x >> 8 & 255]) + boxes[3][x & 255]; }

    /// Replaces keys and boxes by what they encrypt, with a salt of four words mixed in.
    void reschedule(const uint32_t* salt)
    {
        uint32_t left = 0, right = 0, *words = keys;
        for (size_t i = 0; i < sizeof *this / sizeof *words; i += 2) {
            left ^= salt[i & 2];
            right ^= salt[(i & 2) + 1];
            encrypt(left, right);
            words[i] = left;
            words[i + 1] = right;
        }
    }
    template <size_t Count> void combine(const uint32_t (&words)[Count])
    {
        for (size_t i = 0; i < 18; i++) keys[i] ^= words[i % Count];
    }
};

int value_of(char digit)
{
    const char* found = digit ? strchr(digits, digit) : nullptr;
    return found ? int(found - digits) : -1;
}

/// 16 bytes out of 22 characters, of which "$" ends those that count; false when there are strange ones.
bool decode_salt(const char* text, uint32_t (&salt)[4])
{
    uint32_t bits = 0;
    int pending = 0, count = 0;
    memset(salt, 0, sizeof salt);
    for (; count < 16 && (*text != '$' || count == 15); text++) {
        const int value = *text == '$' ? 0 : value_of(*text); // the result has a "." for the last one
        if (value < 0) return false;
        bits = bits << 6 | uint32_t(value);
        pending += 6;
        if (pending < 8) continue;
        pending -= 8;
        salt[count / 4] |= (bits >> pending & 255) << (24 - 8 * (count % 4));
        count++;
    }
    return count > 0;
}

/// The first 23 bytes of the result as 31 characters.
void encode_hash(const uint32_t (&hash)[6], char* text)
{
    uint32_t bits = 0;
    int pending = 0;
    for (int i = 0; i < 23; i++) {
        bits = bits << 8 | (hash[i / 4] >> (24 - 8 * (i % 4)) & 255);
        for (pending += 8; pending >= 6; pending -= 6) *text++ = digits[bits >> (pending - 6) & 63];
    }
    *text++ = digits[bits << (6 - pending) & 63];
    *text = 0;
}

unsigned reading_of(char letter)
{
    switch (letter) {
    case 'a': return bytes_made_safe;
    case 'b':
    case 'y': return bytes;
    case 'x': return sign_extended;
    default: return rejected;
    }
}

/// The password with its NUL, over and over, fills the words.
void crypt_bf_set_key(const char* password, unsigned reading, expanded_key* key)
{
    const char* at = password;
    uint32_t difference = 0, overwritten = 0;
    for (int i = 0; i < 18; i++) {
        uint32_t plain = 0, extended = 0;
        for (int j = 0; j < 4; j++) {
            plain = plain << 8 | uint8_t(*at);
            extended = extended << 8 | uint32_t(int32_t(int8_t(*at)));
            if (j) overwritten |= extended & 0x80;
            at = *at ? at + 1 : password;
        }
        difference |= plain ^ extended;
        key->words[i] = reading & sign_extended ? extended : plain;
        key->initial[i] = digits_of_pi[i] ^ key->words[i];
    }
    // Both readings agree although bytes may have been overwritten: keep away from the old programs' hash.
    if (reading & bytes_made_safe && overwritten && !difference) key->initial[0] ^= 0x10000;
}

char* refuse(int reason)
{
    errno = reason;
    return nullptr;
}

char* crypt_bf_hash(const char* password, const char* setting, char* output, size_t size, uint32_t smallest_count)
{
    if (size < hash_length + 1) return refuse(ERANGE);
    if (setting[0] != '$' || setting[1] != '2') return refuse(EINVAL);
    const unsigned reading = reading_of(setting[2]);
    if (!reading || setting[3] != '$' || setting[4] < '0' || setting[4] > '3' || setting[5] < '0' || setting[5] > '9' || setting[6] != '$')
        return refuse(EINVAL);
    const int cost = (setting[4] - '0') * 10 + setting[5] - '0';
    uint32_t salt[4];
    if (cost > 31 || 1u << cost < smallest_count || strnlen(setting, setting_length) < setting_length || !decode_salt(setting + 7, salt))
        return refuse(EINVAL);

    struct {
        expanded_key key;
        cipher state;
        uint32_t hash[6];
    } work;
    crypt_bf_set_key(password, reading, &work.key);
    memcpy(&work.state, digits_of_pi, sizeof digits_of_pi);
    memcpy(work.state.keys, work.key.initial, sizeof work.state.keys);
    work.state.reschedule(salt);
    constexpr uint32_t no_salt[4] = {};
    for (uint32_t count = 1u << cost; count; count--) {
        work.state.combine(work.key.words);
        work.state.reschedule(no_salt);
        work.state.combine(salt);
        work.state.reschedule(no_salt);
    }
    constexpr char text[] = "OrpheanBeholderScryDoubt";
    for (int i = 0; i < 6; i++)
        work.hash[i] = uint32_t(text[4 * i]) << 24 | uint32_t(text[4 * i + 1]) << 16 | uint32_t(text[4 * i + 2]) << 8 | uint32_t(text[4 * i + 3]);
    for (int i = 0; i < 6; i += 2)
        for (int times = 0; times < 64; times++) work.state.encrypt(work.hash[i], work.hash[i + 1]);

    memcpy(output, setting, setting_length);
    const int last = value_of(setting[setting_length - 1]);
    output[setting_length - 1] = digits[last < 0 ? 0 : last & 0x30]; // the other bits are no part of the salt
    encode_hash(work.hash, output + setting_length);
    explicit_bzero(&work, sizeof work);
    return output;
}

/// Known answers, for the letter that was used.
bool works(char letter)
{
    constexpr char password[] = "Qel\xE5\xD1\xC7\xFE\x9A\x83", setting[] = "$2a$00$QelTestsItsCipherHere.",
                   key[] = "\xFF\xB7"
                           "12\xFF\xFF\xFF\xB7"
                           "123";
    constexpr unsigned char canary = 0x55;
    char test_setting[sizeof setting], output[hash_length + 2];
    memcpy(test_setting, setting, sizeof setting);
    test_setting[2] = letter;
    memset(output, canary, sizeof output);
    const char* expected = letter == 'x' ? "pBwB6fObDtB11RNOzfVVZiC4Ej7IyWu" : "uzLS0Gqp4Y8WkP.g3L9/D.zMg3OHxRG";
    if (!crypt_bf_hash(password, test_setting, output, hash_length + 1, 1) || memcmp(output, test_setting, setting_length) != 0
        || memcmp(output + setting_length, expected, hash_length - setting_length + 1) != 0 || output[hash_length + 1] != canary)
        return false;

    expanded_key safe, plain;
    crypt_bf_set_key(key, bytes_made_safe, &safe);
    crypt_bf_set_key(key, bytes, &plain);
    safe.initial[0] ^= 0x10000;
    return memcmp(&safe, &plain, sizeof safe) == 0 && safe.initial[0] == 0xDB885BBA && plain.words[1] == 0xFFFFFFB7;
}

} // namespace

char* crypt_blowfish(const char* password, const char* setting, char* output, size_t size)
{
    const char* failure = strncmp(setting, VORN_LITERAL("*0")) == 0 ? "*1" : "*0";
    if (size > 2) strcpy(output, failure);
    char* result = crypt_bf_hash(password, setting, output, size, 16);
    const int reason = errno;
    if (works(result ? setting[2] : 'a')) {
        errno = reason;
        return result;
    }
    if (size > 2) strcpy(output, failure);
    return refuse(EINVAL);
}
