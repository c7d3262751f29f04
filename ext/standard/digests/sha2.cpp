/* SHA-2 (FIPS 180-4). The 32-bit and the 64-bit half of the family are one body: they differ in their word, the number of rounds and the
   rotations. SHA-256 uses the processor's own instructions where it has them. */
#include "Vorn/api/cpu.h"
#include "Vorn/api/print.h"
#include "ext/standard/digests/blocks.h"
#include "ext/standard/digests/digests.h"

#include <immintrin.h>

using std::endian;

namespace {

/// What the cube roots of the first 80 primes have behind the point.
constexpr uint64_t roots[80] = { 0x428a2f98d728ae22, 0x7137449123ef65cd, 0xb5c0fbcfec4d3b2f, 0xe9b5dba58189dbbc, 0x3956c25bf348b538,
    0x59f111f1b605d019, 0x923f82a4af194f9b, 0xab1c5ed5da6d8118, 0xd807aa98a3030242, 0x12835b0145706fbe, 0x243185be4ee4b28c, 0x550c7dc3d5ffb4e2,
    0x72be5d74f27b896f, 0x80deb1fe3b1696b1, 0x9bdc06a725c71235, 0xc19bf174cf692694, 0xe49b69c19ef14ad2, 0xefbe4786384f25e3, 0x0fc19dc68b8cd5b5,
    0x240ca1cc77ac9c65, 0x2de92c6f592b0275, 0x4a7484aa6ea6e483, 0x5cb0a9dcbd41fbd4, 0x76f988da831153b5, 0x983e5152ee66dfab, 0xa831c66d2db43210,
    0xb00327c898fb213f, 0xbf597fc7beef0ee4, 0xc6e00bf33da88fc2, 0xd5a79147930aa725, 0x06ca6351e003826f, 0x142929670a0e6e70, 0x27b70a8546d22ffc,
    0x2e1b21385c26c926, 0x4d2c6dfc5ac42aed, 0x53380d139d95b3df, 0x650a73548baf63de, 0x766a0abb3c77b2a8, 0x81c2c92e47edaee6, 0x92722c851482353b,
    0xa2bfe8a14cf10364, 0xa81a664bbc423001, 0xc24b8b70d0f89791, 0xc76c51a30654be30, 0xd192e819d6ef5218, 0xd69906245565a910, 0xf40e35855771202a,
    0x106aa07032bbd1b8, 0x19a4c116b8d2d0c8, 0x1e376c085141ab53, 0x2748774cdf8eeb99, 0x34b0bcb5e19b48a8, 0x391c0cb3c5c95a63, 0x4ed8aa4ae3418acb,
    0x5b9cca4f7763e373, 0x682e6ff3d6b2b8a3, 0x748f82ee5defb2fc, 0x78a5636f43172f60, 0x84c87814a1f0ab72, 0x8cc702081a6439ec, 0x90befffa23631e28,
    0xa4506cebde82bde9, 0xbef9a3f7b2c67915, 0xc67178f2e372532b, 0xca273eceea26619c, 0xd186b8c721c0c207, 0xeada7dd6cde0eb1e, 0xf57d4f7fee6ed178,
    0x06f067aa72176fba, 0x0a637dc5a2c898a6, 0x113f9804bef90dae, 0x1b710b35131c471b, 0x28db77f523047d84, 0x32caab7b40c72493, 0x3c9ebe0a15c9bebc,
    0x431d67c49c100d4c, 0x4cc5d4becb3e42b6, 0x597f299cfc657e2a, 0x5fcb6fab3ad6faec, 0x6c44198c4a475817 };

template <typename Word> struct variant;
template <> struct variant<uint64_t> {
    static constexpr int rounds = 80, large_a[3] = { 28, 34, 39 }, large_e[3] = { 14, 18, 41 }, small_0[3] = { 1, 8, 7 }, small_1[3] = { 19, 61, 6 };
    static constexpr const uint64_t (&constants)[80] = roots;
};
template <> struct variant<uint32_t> {
    static constexpr int rounds = 64, large_a[3] = { 2, 13, 22 }, large_e[3] = { 6, 11, 25 }, small_0[3] = { 7, 18, 3 }, small_1[3] = { 17, 19, 10 };
    struct table {
        alignas(16) uint32_t words[64];
    };
    static constexpr table upper_halves = [] {
        table result{};
        for (int i = 0; i < 64; i++) result.words[i] = uint32_t(roots[i] >> 32);
        return result;
    }();
    static constexpr const uint32_t (&constants)[64] = upper_halves.words;
};

template <typename Word> Word rotate_all(Word x, const int (&by)[3]) { return std::rotr(x, by[0]) ^ std::rotr(x, by[1]) ^ std::rotr(x, by[2]); }
template <typename Word> Word rotate_and_shift(Word x, const int (&by)[3]) { return std::rotr(x, by[0]) ^ std::rotr(x, by[1]) ^ (x >> by[2]); }

/// Sixteen rounds, so that all places in the ring of words are known to the compiler.
template <bool First, typename Word> [[gnu::always_inline]] inline void run_rounds(Word (&state)[8], Word (&words)[16], const Word* constants)
{
    using rotations = variant<Word>;
    auto& [a, b, c, d, e, f, g, h] = state;
#pragma GCC unroll 16
    for (int i = 0; i < 16; i++) {
        if (!First)
            words[i] += rotate_and_shift(words[(i + 1) & 15], rotations::small_0) + words[(i + 9) & 15]
                + rotate_and_shift(words[(i + 14) & 15], rotations::small_1);
        const Word first = h + rotate_all(e, rotations::large_e) + (g ^ (e & (f ^ g))) + constants[i] + words[i];
        const Word second = rotate_all(a, rotations::large_a) + ((a & b) | (c & (a | b)));
        h = g;
        g = f;
        f = e;
        e = d + first;
        d = c;
        c = b;
        b = a;
        a = first + second;
    }
}

template <typename Word> void process_plain(Word* sums, const uint8_t* data, size_t blocks)
{
    for (; blocks; blocks--, data += 16 * sizeof(Word)) {
        Word words[16], state[8];
        for (size_t i = 0; i < 16; i++) words[i] = digests::load<endian::big, Word>(data + i * sizeof(Word));
        memcpy(state, sums, sizeof state);
        run_rounds<true>(state, words, variant<Word>::constants);
        for (int round = 16; round < variant<Word>::rounds; round += 16) run_rounds<false>(state, words, variant<Word>::constants + round);
        for (int i = 0; i < 8; i++) sums[i] += state[i];
    }
}

/// Four rounds. The processor wants the state as the words a, b, e, f and c, d, g, h.
template <int Group> [[gnu::always_inline, gnu::target("sha,sse4.1")]] inline void run_group(__m128i& abef, __m128i& cdgh, __m128i (&words)[4])
{
    __m128i& word = words[Group & 3];
    if constexpr (Group >= 4) {
        const __m128i last = words[(Group + 3) & 3], middle = _mm_alignr_epi8(last, words[(Group + 2) & 3], 4);
        word = _mm_sha256msg2_epu32(_mm_add_epi32(_mm_sha256msg1_epu32(word, words[(Group + 1) & 3]), middle), last);
    }
    const __m128i sum = _mm_add_epi32(word, *reinterpret_cast<const __m128i*>(variant<uint32_t>::constants + Group * 4));
    cdgh = _mm_sha256rnds2_epu32(cdgh, abef, sum);
    abef = _mm_sha256rnds2_epu32(abef, cdgh, _mm_shuffle_epi32(sum, 0x0e));
}

[[gnu::target("sha,sse4.1")]] void process_fast(uint32_t* sums, const uint8_t* data, size_t blocks)
{
    const __m128i order = _mm_set_epi64x(0x0c0d0e0f08090a0b, 0x0405060700010203);
    auto* stored = reinterpret_cast<__m128i*>(sums);
    const __m128i cdab = _mm_shuffle_epi32(_mm_loadu_si128(stored), 0xb1), efgh = _mm_shuffle_epi32(_mm_loadu_si128(stored + 1), 0x1b);
    __m128i abef = _mm_alignr_epi8(cdab, efgh, 8), cdgh = _mm_blend_epi16(efgh, cdab, 0xf0), words[4];
    for (; blocks; blocks--, data += 64) {
        const __m128i abef_before = abef, cdgh_before = cdgh;
        for (int i = 0; i < 4; i++) words[i] = _mm_shuffle_epi8(_mm_loadu_si128(reinterpret_cast<const __m128i*>(data) + i), order);
        run_group<0>(abef, cdgh, words);
        run_group<1>(abef, cdgh, words);
        run_group<2>(abef, cdgh, words);
        run_group<3>(abef, cdgh, words);
        run_group<4>(abef, cdgh, words);
        run_group<5>(abef, cdgh, words);
        run_group<6>(abef, cdgh, words);
        run_group<7>(abef, cdgh, words);
        run_group<8>(abef, cdgh, words);
        run_group<9>(abef, cdgh, words);
        run_group<10>(abef, cdgh, words);
        run_group<11>(abef, cdgh, words);
        run_group<12>(abef, cdgh, words);
        run_group<13>(abef, cdgh, words);
        run_group<14>(abef, cdgh, words);
        run_group<15>(abef, cdgh, words);
        abef = _mm_add_epi32(abef, abef_before);
        cdgh = _mm_add_epi32(cdgh, cdgh_before);
    }
    const __m128i feba = _mm_shuffle_epi32(abef, 0x1b), dchg = _mm_shuffle_epi32(cdgh, 0xb1);
    _mm_storeu_si128(stored, _mm_blend_epi16(feba, dchg, 0xf0));
    _mm_storeu_si128(stored + 1, _mm_alignr_epi8(dchg, feba, 8));
}

void process_256(QEL_SHA256Context* context, const uint8_t* data, size_t blocks)
{
    if (vorn_cpu_supports(VORN_CPU_SHA)) return process_fast(context->state, data, blocks);
    process_plain(context->state, data, blocks);
}

void process_512(QEL_SHA512Context* context, const uint8_t* data, size_t blocks) { process_plain(context->state, data, blocks); }

template <typename Context, typename Word> void start(Context* context, const Word (&state)[8])
{
    memcpy(context->state, state, sizeof state);
    context->count[0] = context->count[1] = 0;
}

constexpr uint32_t start_224[8] = { 0xc1059ed8, 0x367cd507, 0x3070dd17, 0xf70e5939, 0xffc00b31, 0x68581511, 0x64f98fa7, 0xbefa4fa4 };
constexpr uint32_t start_256[8] = { 0x6a09e667, 0xbb67ae85, 0x3c6ef372, 0xa54ff53a, 0x510e527f, 0x9b05688c, 0x1f83d9ab, 0x5be0cd19 };
constexpr uint64_t start_384[8] = { 0xcbbb9d5dc1059ed8, 0x629a292a367cd507, 0x9159015a3070dd17, 0x152fecd8f70e5939, 0x67332667ffc00b31,
    0x8eb44a8768581511, 0xdb0c2e0d64f98fa7, 0x47b5481dbefa4fa4 };
constexpr uint64_t start_512[8] = { 0x6a09e667f3bcc908, 0xbb67ae8584caa73b, 0x3c6ef372fe94f82b, 0xa54ff53a5f1d36f1, 0x510e527fade682d1,
    0x9b05688c2b3e6c1f, 0x1f83d9abfb41bd6b, 0x5be0cd19137e2179 };
constexpr uint64_t start_512_224[8] = { 0x8c3d37c819544da2, 0x73e1996689dcd4d6, 0x1dfab7ae32ff9c82, 0x679dd514582f9fcf, 0x0f6d2b697bd44da8,
    0x77e36f7304c48942, 0x3f9d85a86a1d36c8, 0x1112e6ad91d692a1 };
constexpr uint64_t start_512_256[8] = { 0x22312194fc2bf72c, 0x9f555fa3c84c64c2, 0x2393b86b6f53b151, 0x963877195940eabd, 0x96283ee2a88effe3,
    0xbe5e1e2553863992, 0x2b0199fc2c85b8aa, 0x0eb72ddc81c52ca2 };

} // namespace

#define ALGORITHM(name, family, start_state, size)                                          \
    void QEL_##name##Init(QEL_SHA##family##Context* target) { start(target, start_state); } \
    void QEL_##name##Final(uint8_t* digest, QEL_SHA##family##Context* source)               \
    {                                                                                       \
        digests::finish<process_##family, endian::big>(digest, size, source);               \
    }
ALGORITHM(SHA224, 256, start_224, 28)
ALGORITHM(SHA256, 256, start_256, 32)
ALGORITHM(SHA384, 512, start_384, 48)
ALGORITHM(SHA512, 512, start_512, 64)
ALGORITHM(SHA512_224, 512, start_512_224, 28)
ALGORITHM(SHA512_256, 512, start_512_256, 32)

void QEL_SHA224Update(QEL_SHA256Context* target, const void* data, size_t size) { digests::feed<process_256>(target, data, size); }
void QEL_SHA256Update(QEL_SHA256Context* target, const void* data, size_t size) { digests::feed<process_256>(target, data, size); }
void QEL_SHA384Update(QEL_SHA512Context* target, const void* data, size_t size) { digests::feed<process_512>(target, data, size); }
void QEL_SHA512Update(QEL_SHA512Context* target, const void* data, size_t size) { digests::feed<process_512>(target, data, size); }
