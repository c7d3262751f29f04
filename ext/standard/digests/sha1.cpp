/* SHA-1 as FIPS 180-4 has it, with the processor's own instructions where it has them. */
#include "Vorn/api/cpu.h"
#include "Vorn/api/print.h"
#include "ext/standard/digests/blocks.h"
#include "ext/standard/digests/digests.h"

#include <immintrin.h>

namespace {

template <int Part> uint32_t mix(uint32_t b, uint32_t c, uint32_t d)
{
    if constexpr (Part == 0) return d ^ (b & (c ^ d));
    if constexpr (Part == 2) return (b & c) | (d & (b | c));
    return b ^ c ^ d;
}
constexpr uint32_t constants[4] = { 0x5a827999, 0x6ed9eba1, 0x8f1bbcdc, 0xca62c1d6 };

/// The schedule lives in a ring of 16 words.
template <int Part> [[gnu::always_inline]] inline void run_part(uint32_t (&state)[5], uint32_t (&words)[16])
{
    auto& [a, b, c, d, e] = state;
#pragma GCC unroll 20
    for (int step = Part * 20; step < Part * 20 + 20; step++) {
        uint32_t& word = words[step & 15];
        if (step >= 16) word = std::rotl(word ^ words[(step + 2) & 15] ^ words[(step + 8) & 15] ^ words[(step + 13) & 15], 1);
        const uint32_t sum = std::rotl(a, 5) + mix<Part>(b, c, d) + e + constants[Part] + word;
        e = d;
        d = c;
        c = std::rotl(b, 30);
        b = a;
        a = sum;
    }
}

void process_plain(uint32_t* sums, const uint8_t* data, size_t blocks)
{
    uint32_t words[16];
    for (; blocks; blocks--, data += 64) {
        for (int i = 0; i < 16; i++) words[i] = digests::load<std::endian::big, uint32_t>(data + i * 4);
        uint32_t state[5];
        memcpy(state, sums, sizeof state);
        run_part<0>(state, words);
        run_part<1>(state, words);
        run_part<2>(state, words);
        run_part<3>(state, words);
        for (int i = 0; i < 5; i++) sums[i] += state[i];
    }
    explicit_bzero(words, sizeof words);
}

/// Four steps at a time; `rest` carries the fifth word from one group of steps to the next.
template <int Group> [[gnu::always_inline, gnu::target("sha,sse4.1")]] inline void run_group(__m128i& abcd, __m128i& rest, __m128i (&words)[4])
{
    __m128i& word = words[Group & 3];
    if constexpr (Group >= 4)
        word = _mm_sha1msg2_epu32(_mm_xor_si128(_mm_sha1msg1_epu32(word, words[(Group + 1) & 3]), words[(Group + 2) & 3]), words[(Group + 3) & 3]);
    const __m128i sum = Group ? _mm_sha1nexte_epu32(rest, word) : _mm_add_epi32(rest, word);
    rest = abcd;
    abcd = _mm_sha1rnds4_epu32(abcd, sum, Group / 5);
}

[[gnu::target("sha,sse4.1")]] void process_fast(uint32_t* sums, const uint8_t* data, size_t blocks)
{
    const __m128i order = _mm_set_epi64x(0x0001020304050607, 0x08090a0b0c0d0e0f);
    __m128i abcd = _mm_shuffle_epi32(_mm_loadu_si128(reinterpret_cast<const __m128i*>(sums)), 0x1b);
    __m128i e = _mm_set_epi32(int(sums[4]), 0, 0, 0), words[4];
    for (; blocks; blocks--, data += 64) {
        const __m128i abcd_before = abcd, e_before = e;
        for (int i = 0; i < 4; i++) words[i] = _mm_shuffle_epi8(_mm_loadu_si128(reinterpret_cast<const __m128i*>(data) + i), order);
        run_group<0>(abcd, e, words);
        run_group<1>(abcd, e, words);
        run_group<2>(abcd, e, words);
        run_group<3>(abcd, e, words);
        run_group<4>(abcd, e, words);
        run_group<5>(abcd, e, words);
        run_group<6>(abcd, e, words);
        run_group<7>(abcd, e, words);
        run_group<8>(abcd, e, words);
        run_group<9>(abcd, e, words);
        run_group<10>(abcd, e, words);
        run_group<11>(abcd, e, words);
        run_group<12>(abcd, e, words);
        run_group<13>(abcd, e, words);
        run_group<14>(abcd, e, words);
        run_group<15>(abcd, e, words);
        run_group<16>(abcd, e, words);
        run_group<17>(abcd, e, words);
        run_group<18>(abcd, e, words);
        run_group<19>(abcd, e, words);
        e = _mm_sha1nexte_epu32(e, e_before);
        abcd = _mm_add_epi32(abcd, abcd_before);
    }
    _mm_storeu_si128(reinterpret_cast<__m128i*>(sums), _mm_shuffle_epi32(abcd, 0x1b));
    sums[4] = uint32_t(_mm_extract_epi32(e, 3));
    explicit_bzero(words, sizeof words);
}

void process(QEL_SHA1Context* context, const uint8_t* data, size_t blocks)
{
    if (vorn_cpu_supports(VORN_CPU_SHA)) return process_fast(context->state, data, blocks);
    process_plain(context->state, data, blocks);
}

} // namespace

void QEL_SHA1Init(QEL_SHA1Context* context)
{
    constexpr uint32_t start[5] = { 0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476, 0xc3d2e1f0 };
    memcpy(context->state, start, sizeof start);
    context->count[0] = context->count[1] = 0;
}

void QEL_SHA1Update(QEL_SHA1Context* context, const void* data, size_t size) { digests::feed<process>(context, data, size); }
void QEL_SHA1Final(uint8_t* digest, QEL_SHA1Context* context) { digests::finish<process, std::endian::big>(digest, 20, context); }
