/* MD4 (RFC 1320): three rounds of 16 steps. */
#include "ext/hash/hash.h"
#include "ext/standard/digests/blocks.h"

using std::endian;

namespace {

constexpr uint8_t order[3][16] = {
    { 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15 },
    { 0, 4, 8, 12, 1, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15 },
    { 0, 8, 4, 12, 2, 10, 6, 14, 1, 9, 5, 13, 3, 11, 7, 15 },
};
constexpr int rotations[3][4] = { { 3, 7, 11, 19 }, { 3, 5, 9, 13 }, { 3, 9, 11, 15 } };
constexpr uint32_t constants[3] = { 0, 0x5a827999, 0x6ed9eba1 };

template <int Round> uint32_t mix(uint32_t b, uint32_t c, uint32_t d)
{
    if constexpr (Round == 0) return d ^ (b & (c ^ d));
    if constexpr (Round == 1) return (b & c) | (d & (b | c));
    return b ^ c ^ d;
}

template <int Round> void run_round(uint32_t (&state)[4], const uint32_t (&words)[16])
{
    auto& [a, b, c, d] = state;
#pragma GCC unroll 16
    for (int step = 0; step < 16; step++) {
        const uint32_t sum = a + mix<Round>(b, c, d) + words[order[Round][step]] + constants[Round];
        a = d;
        d = c;
        c = b;
        b = std::rotl(sum, rotations[Round][step & 3]);
    }
}

void process(QEL_MD4Context* context, const uint8_t* data, size_t blocks)
{
    for (; blocks; blocks--, data += 64) {
        uint32_t words[16], state[4];
        for (int i = 0; i < 16; i++) words[i] = digests::load<endian::little, uint32_t>(data + i * 4);
        memcpy(state, context->state, sizeof state);
        run_round<0>(state, words);
        run_round<1>(state, words);
        run_round<2>(state, words);
        for (int i = 0; i < 4; i++) context->state[i] += state[i];
    }
}

} // namespace

void QEL_MD4Init(QEL_MD4Context* target) { *target = { .state = { 0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476 } }; }
void QEL_MD4Update(QEL_MD4Context* target, const void* data, size_t size) { digests::feed<process>(target, data, size); }
void QEL_MD4Final(uint8_t* digest, QEL_MD4Context* source) { digests::finish<process, endian::little>(digest, 16, source); }
