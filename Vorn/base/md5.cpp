/* MD5 as RFC 1321 has it: 64-byte blocks, 64 steps each. */
#include "Vorn/base/md5.h"

#include <string.h>

#include "Vorn/base/characters.h"

namespace {

constexpr uint32_t sines[64] = { 0xd76aa478, 0xe8c7b756, 0x242070db, 0xc1bdceee, 0xf57c0faf, 0x4787c62a, 0xa8304613, 0xfd469501, 0x698098d8,
    0x8b44f7af, 0xffff5bb1, 0x895cd7be, 0x6b901122, 0xfd987193, 0xa679438e, 0x49b40821, 0xf61e2562, 0xc040b340, 0x265e5a51, 0xe9b6c7aa, 0xd62f105d,
    0x02441453, 0xd8a1e681, 0xe7d3fbc8, 0x21e1cde6, 0xc33707d6, 0xf4d50d87, 0x455a14ed, 0xa9e3e905, 0xfcefa3f8, 0x676f02d9, 0x8d2a4c8a, 0xfffa3942,
    0x8771f681, 0x6d9d6122, 0xfde5380c, 0xa4beea44, 0x4bdecfa9, 0xf6bb4b60, 0xbebfbc70, 0x289b7ec6, 0xeaa127fa, 0xd4ef3085, 0x04881d05, 0xd9d4d039,
    0xe6db99e5, 0x1fa27cf8, 0xc4ac5665, 0xf4292244, 0x432aff97, 0xab9423a7, 0xfc93a039, 0x655b59c3, 0x8f0ccc92, 0xffeff47d, 0x85845dd1, 0x6fa87e4f,
    0xfe2ce6e0, 0xa3014314, 0x4e0811a1, 0xf7537e82, 0xbd3af235, 0x2ad7d2bb, 0xeb86d391 };
constexpr int shifts[4][4] = { { 7, 12, 17, 22 }, { 5, 9, 14, 20 }, { 4, 11, 16, 23 }, { 6, 10, 15, 21 } };
constexpr int first_word[4] = { 0, 1, 5, 0 }, word_step[4] = { 1, 5, 3, 7 };

template <int Round> uint32_t mix(uint32_t b, uint32_t c, uint32_t d)
{
    if constexpr (Round == 0) return d ^ (b & (c ^ d));
    if constexpr (Round == 1) return c ^ (d & (b ^ c));
    if constexpr (Round == 2) return b ^ c ^ d;
    return c ^ (b | ~d);
}

template <int Round> [[gnu::always_inline]] inline void run_round(uint32_t (&state)[4], const uint32_t (&words)[16])
{
    auto& [a, b, c, d] = state;
#pragma GCC unroll 16
    for (int step = 0; step < 16; step++) {
        const uint32_t sum = a + mix<Round>(b, c, d) + words[(first_word[Round] + step * word_step[Round]) & 15] + sines[Round * 16 + step];
        const int shift = shifts[Round][step & 3];
        a = d;
        d = c;
        c = b;
        b += sum << shift | sum >> (32 - shift);
    }
}

const uint8_t* process(QEL_MD5Context* context, const uint8_t* data, size_t size)
{
    uint32_t state[4] = { context->a, context->b, context->c, context->d }, words[16];
    for (; size >= 64; size -= 64, data += 64) {
        const uint32_t a = state[0], b = state[1], c = state[2], d = state[3];
        memcpy(words, data, 64);
        run_round<0>(state, words);
        run_round<1>(state, words);
        run_round<2>(state, words);
        run_round<3>(state, words);
        state[0] += a;
        state[1] += b;
        state[2] += c;
        state[3] += d;
    }
    context->a = state[0];
    context->b = state[1];
    context->c = state[2];
    context->d = state[3];
    return data;
}

} // namespace

void QEL_MD5Init(QEL_MD5Context* context)
{
    context->lo = context->hi = 0;
    context->a = 0x67452301;
    context->b = 0xefcdab89;
    context->c = 0x98badcfe;
    context->d = 0x10325476;
}

void QEL_MD5Update(QEL_MD5Context* context, const void* data, size_t size)
{
    auto* bytes = static_cast<const uint8_t*>(data);
    const uint32_t before = context->lo;
    context->lo = uint32_t(before + size) & 0x1fffffff;
    if (context->lo < before) context->hi++;
    context->hi += uint32_t(size >> 29);
    if (const size_t pending = before & 63) {
        const size_t room = 64 - pending;
        if (size < room) {
            if (size) memcpy(context->buffer + pending, bytes, size);
            return;
        }
        memcpy(context->buffer + pending, bytes, room);
        bytes += room;
        size -= room;
        process(context, context->buffer, 64);
    }
    bytes = process(context, bytes, size);
    if (size & 63) memcpy(context->buffer, bytes, size & 63);
}

void QEL_MD5Final(uint8_t* digest, QEL_MD5Context* context)
{
    size_t used = context->lo & 63;
    context->buffer[used++] = 0x80;
    if (used > 56) {
        memset(context->buffer + used, 0, 64 - used);
        process(context, context->buffer, 64);
        used = 0;
    }
    memset(context->buffer + used, 0, 56 - used);
    const uint32_t bits = context->lo << 3;
    memcpy(context->buffer + 56, &bits, 4);
    memcpy(context->buffer + 60, &context->hi, 4);
    process(context, context->buffer, 64);
    memcpy(digest, &context->a, 16);
    explicit_bzero(context, sizeof *context);
}

void make_digest_ex(char* text, const uint8_t* digest, int length)
{
    for (int i = 0; i < length; i++) text = ascii::put_hex(text, digest[i], ascii::lower_hex_digits);
    *text = 0;
}
