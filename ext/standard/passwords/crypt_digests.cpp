/* The schemes that repeat a digest: MD5 (1,000 times), SHA-256 and SHA-512 (5,000 times, or as often as the setting says). */
#include <errno.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include <algorithm>

#include "ext/standard/digests/digests.h"
#include "ext/standard/passwords/crypt.h"

const char* crypt_md5(const char* password, const char* setting)
{
    static char text[120];
    if (strncmp(setting, VORN_LITERAL("$1$")) == 0) setting += 3;
    const size_t length = strlen(password), salt_length = std::min(strcspn(setting, "$"), size_t(8));
    uint8_t digest[16];

    QEL_MD5Context main, other;
    QEL_MD5Init(&other);
    QEL_MD5Update(&other, password, length);
    QEL_MD5Update(&other, setting, salt_length);
    QEL_MD5Update(&other, password, length);
    QEL_MD5Final(digest, &other);

    QEL_MD5Init(&main);
    QEL_MD5Update(&main, password, length);
    QEL_MD5Update(&main, "$1$", 3);
    QEL_MD5Update(&main, setting, salt_length);
    for (size_t left = length; left; left -= std::min(left, size_t(16))) QEL_MD5Update(&main, digest, std::min(left, size_t(16)));
    for (size_t bits = length; bits; bits >>= 1) QEL_MD5Update(&main, bits & 1 ? "" : password, 1);
    QEL_MD5Final(digest, &main);

    for (int i = 0; i < 1000; i++) {
        QEL_MD5Init(&other);
        if (i & 1)
            QEL_MD5Update(&other, password, length);
        else
            QEL_MD5Update(&other, digest, 16);
        if (i % 3) QEL_MD5Update(&other, setting, salt_length);
        if (i % 7) QEL_MD5Update(&other, password, length);
        if (i & 1)
            QEL_MD5Update(&other, digest, 16);
        else
            QEL_MD5Update(&other, password, length);
        QEL_MD5Final(digest, &other);
    }

    char* end = stpcpy(text, "$1$");
    end = static_cast<char*>(mempcpy(end, setting, salt_length));
    *end++ = '$';
    for (int i = 0; i < 5; i++) end = crypt_write_digits(end, uint32_t(digest[i] << 16 | digest[i + 6] << 8 | digest[i == 4 ? 5 : i + 12]), 4);
    end = crypt_write_digits(end, digest[11], 2);
    *end = 0;
    explicit_bzero(digest, sizeof digest);
    return text;
}

namespace {

using sha256 = digest_kind<QEL_SHA256Context, QEL_SHA256Init, QEL_SHA256Update, QEL_SHA256Final, 32>;
using sha512 = digest_kind<QEL_SHA512Context, QEL_SHA512Init, QEL_SHA512Update, QEL_SHA512Final, 64>;

/// Everything secret of one call, wiped at its end.
template <typename Digest> struct sha_work {
    typename Digest::context context;
    uint8_t result[Digest::size], other[Digest::size];

    void begin() { Digest::init(&context); }
    void add(const void* bytes, size_t length) { Digest::update(&context, bytes, length); }
    void finish(uint8_t* digest) { Digest::finish(digest, &context); }
    /// `length` bytes of a digest that is repeated as often as it takes.
    void add_repeated(const uint8_t* digest, size_t length)
    {
        for (; length > Digest::size; length -= Digest::size) add(digest, Digest::size);
        add(digest, length);
    }
    ~sha_work() { explicit_bzero(this, sizeof *this); }
};

/// Three bytes become four digits; where the bytes come from moves on by one each time.
template <size_t Size> char* write_digest(char* end, const uint8_t (&digest)[Size])
{
    constexpr int third = Size / 3;
    int a = 0, b = third, c = 2 * third;
    for (int group = 0; group < third; group++) {
        end = crypt_write_digits(end, uint32_t(digest[a] << 16 | digest[b] << 8 | digest[c]), 4);
        const int first = a;
        if constexpr (Size == 32)
            a = c + 1, c = b + 1, b = first + 1;
        else
            a = b + 1, b = c + 1, c = first + 1;
    }
    if constexpr (Size == 32) return crypt_write_digits(end, uint32_t(digest[31] << 8 | digest[30]), 3);
    return crypt_write_digits(end, digest[63], 2);
}

/// These schemes take time by the square of the length.
constexpr size_t longest_password = 4096;

template <typename Digest> char* crypt_sha(const char* password, const char* setting, char* output, size_t size)
{
    const size_t length = strlen(password);
    if (length > longest_password) {
        errno = ERANGE;
        return nullptr;
    }
    constexpr const char* prefix = Digest::size == 32 ? "$5$" : "$6$";
    if (strncmp(setting, prefix, 3) == 0) setting += 3;
    unsigned long rounds = 5000;
    char rounds_part[32] = "";
    if (strncmp(setting, VORN_LITERAL("rounds=")) == 0) {
        char* end;
        const unsigned long given = strtoul(setting + 7, &end, 10);
        if (*end == '$') {
            if (given < 1000 || given > 999999999) {
                errno = EINVAL;
                return nullptr;
            }
            rounds = given;
            setting = end + 1;
            snprintf(rounds_part, sizeof rounds_part, "rounds=%lu$", rounds);
        }
    }
    const size_t salt_length = std::min(strcspn(setting, "$"), size_t(16));
    if (3 + strlen(rounds_part) + salt_length + 1 + (Digest::size * 8 + 5) / 6 + 1 > size) {
        errno = ERANGE;
        return nullptr;
    }

    sha_work<Digest> work;
    work.begin();
    work.add(password, length);
    work.add(setting, salt_length);
    work.add(password, length);
    work.finish(work.other);

    work.begin();
    work.add(password, length);
    work.add(setting, salt_length);
    work.add_repeated(work.other, length);
    for (size_t bits = length; bits; bits >>= 1) {
        if (bits & 1)
            work.add(work.other, Digest::size);
        else
            work.add(password, length);
    }
    work.finish(work.result);

    // The rounds take the password and the salt only in scrambled form.
    uint8_t password_digest[Digest::size], salt_digest[Digest::size];
    work.begin();
    for (size_t i = 0; i < length; i++) work.add(password, length);
    work.finish(password_digest);
    work.begin();
    for (int i = 0; i < 16 + work.result[0]; i++) work.add(setting, salt_length);
    work.finish(salt_digest);

    for (unsigned long i = 0; i < rounds; i++) {
        work.begin();
        if (i & 1)
            work.add_repeated(password_digest, length);
        else
            work.add(work.result, Digest::size);
        if (i % 3) work.add(salt_digest, salt_length);
        if (i % 7) work.add_repeated(password_digest, length);
        if (i & 1)
            work.add(work.result, Digest::size);
        else
            work.add_repeated(password_digest, length);
        work.finish(work.result);
    }
    explicit_bzero(password_digest, sizeof password_digest);
    explicit_bzero(salt_digest, sizeof salt_digest);

    char* end = stpcpy(stpcpy(output, prefix), rounds_part);
    end = static_cast<char*>(mempcpy(end, setting, salt_length));
    *end++ = '$';
    *write_digest(end, work.result) = 0;
    return output;
}

} // namespace

char* crypt_sha256(const char* password, const char* setting, char* output, size_t size)
{
    return crypt_sha<sha256>(password, setting, output, size);
}
char* crypt_sha512(const char* password, const char* setting, char* output, size_t size)
{
    return crypt_sha<sha512>(password, setting, output, size);
}
