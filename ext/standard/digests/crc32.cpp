/* CRC-32 sixteen bytes at a time, by carry-less multiplication.

   Sixty-four and then sixteen bytes are folded onto the bytes that follow them, which leaves the remainder by the polynomial as it is; the
   last 16 bytes are reduced to 32 bits. All of this works on numbers whose lowest bit has the highest power. The kind that takes the highest
   bit first has the same polynomial as zlib's, so it runs the same code with the bits of every byte turned around. */
#include <string.h>

#include "Vorn/api/cpu.h"
#include "Vorn/api/print.h"
#include "ext/standard/digests/digests.h"

#include <immintrin.h>

crc32_batch crc32_batch_update = crc32_batch_none;

size_t crc32_batch_none(int, uint32_t*, const uint8_t*, size_t) { return 0; }

namespace {

struct byte_table {
    uint32_t entries[256];
};

constexpr byte_table zlib_table = [] {
    byte_table table{};
    for (uint32_t byte = 0; byte < 256; byte++) {
        uint32_t remainder = byte;
        for (int bit = 0; bit < 8; bit++) remainder = remainder >> 1 ^ (remainder & 1 ? 0xedb88320 : 0);
        table.entries[byte] = remainder;
    }
    return table;
}();

} // namespace

#define ROW(n) zlib_table.entries[n], zlib_table.entries[n + 1], zlib_table.entries[n + 2], zlib_table.entries[n + 3],
#define ROWS(n) ROW(n) ROW(n + 4) ROW(n + 8) ROW(n + 12) ROW(n + 16) ROW(n + 20) ROW(n + 24) ROW(n + 28)
const uint32_t crc32_table[256] = { ROWS(0) ROWS(32) ROWS(64) ROWS(96) ROWS(128) ROWS(160) ROWS(192) ROWS(224) };

namespace {

constexpr uint64_t turn_around(uint64_t value, int bits)
{
    uint64_t result = 0;
    for (int bit = 0; bit < bits; bit++) result |= (value >> bit & 1) << (bits - 1 - bit);
    return result;
}

/// x to this power, modulo the polynomial.
constexpr uint64_t power(int exponent, uint32_t polynomial)
{
    uint32_t remainder = 1;
    for (; exponent; exponent--) remainder = remainder << 1 ^ (remainder >> 31 ? polynomial : 0);
    return turn_around(remainder, 32) << 1;
}

constexpr crc32_folding constants_of(uint32_t polynomial)
{
    uint64_t quotient = 0, remainder = 1; // x to the power of 64, divided by the polynomial
    for (int bit = 64; bit; bit--) {
        remainder <<= 1;
        quotient <<= 1;
        if (remainder >> 32) {
            remainder ^= 1ull << 32 | polynomial;
            quotient |= 1;
        }
    }
    return {
        { power(512 + 32, polynomial), power(512 - 32, polynomial) },
        { power(128 + 32, polynomial), power(128 - 32, polynomial) },
        power(64, polynomial),
        turn_around(1ull << 32 | polynomial, 33),
        turn_around(quotient, 33),
        0,
    };
}
constexpr crc32_folding ieee = constants_of(0x04c11db7), castagnoli = constants_of(0x1edc6f41);
static_assert(ieee.over_512[0] == 0x154442bd4 && ieee.quotient == 0x1f7011641, "the published constants");

#define CARRYLESS [[gnu::always_inline, gnu::target("pclmul,sse4.2")]] inline

/// Sixteen bytes; with Turned the bits of each byte the other way round.
template <bool Turned> CARRYLESS __m128i load(const uint8_t* bytes)
{
    const __m128i block = _mm_loadu_si128(reinterpret_cast<const __m128i*>(bytes));
    if constexpr (!Turned) return block;
    const __m128i low_four = _mm_set1_epi8(15), turned = _mm_setr_epi8(0, 8, 4, 12, 2, 10, 6, 14, 1, 9, 5, 13, 3, 11, 7, 15);
    const __m128i low = _mm_shuffle_epi8(turned, _mm_and_si128(block, low_four));
    const __m128i high = _mm_shuffle_epi8(turned, _mm_and_si128(_mm_srli_epi16(block, 4), low_four));
    return _mm_or_si128(_mm_slli_epi16(low, 4), high);
}

CARRYLESS __m128i fold(__m128i sum, __m128i constants, __m128i next)
{
    const __m128i low = _mm_clmulepi64_si128(sum, constants, 0x00), high = _mm_clmulepi64_si128(sum, constants, 0x11);
    return _mm_xor_si128(_mm_xor_si128(low, high), next);
}

/// The remainder of 128 bits: folded to 64, then by multiplying with the quotient instead of dividing (Barrett).
CARRYLESS uint32_t reduce(__m128i sum, const crc32_folding* constants, __m128i over_128)
{
    const __m128i low_words = _mm_setr_epi32(-1, 0, -1, 0);
    sum = _mm_xor_si128(_mm_srli_si128(sum, 8), _mm_clmulepi64_si128(sum, over_128, 0x10));
    const __m128i over_64 = _mm_cvtsi64_si128(int64_t(constants->over_64));
    sum = _mm_xor_si128(_mm_srli_si128(sum, 4), _mm_clmulepi64_si128(_mm_and_si128(sum, low_words), over_64, 0x00));
    const __m128i divisor = _mm_set_epi64x(int64_t(constants->quotient), int64_t(constants->polynomial));
    __m128i multiple = _mm_and_si128(_mm_clmulepi64_si128(_mm_and_si128(sum, low_words), divisor, 0x10), low_words);
    multiple = _mm_clmulepi64_si128(multiple, divisor, 0x00);
    return uint32_t(_mm_extract_epi32(_mm_xor_si128(sum, multiple), 1));
}

template <bool Turned> CARRYLESS size_t run(uint32_t* state, const uint8_t* bytes, size_t length, const crc32_folding* constants)
{
    if (length < 16) return 0;
    const uint8_t *const start = bytes, *const end = bytes + length / 16 * 16;
    const __m128i over_128 = _mm_loadu_si128(reinterpret_cast<const __m128i*>(constants->over_128));
    const __m128i carried = _mm_cvtsi32_si128(int(Turned ? turn_around(*state, 32) : *state));
    __m128i sum = _mm_xor_si128(load<Turned>(bytes), carried);
    if (end - bytes >= 128) {
        const __m128i over_512 = _mm_loadu_si128(reinterpret_cast<const __m128i*>(constants->over_512));
        __m128i second = load<Turned>(bytes + 16), third = load<Turned>(bytes + 32), fourth = load<Turned>(bytes + 48);
        for (bytes += 64; end - bytes >= 64; bytes += 64) {
            sum = fold(sum, over_512, load<Turned>(bytes));
            second = fold(second, over_512, load<Turned>(bytes + 16));
            third = fold(third, over_512, load<Turned>(bytes + 32));
            fourth = fold(fourth, over_512, load<Turned>(bytes + 48));
        }
        sum = fold(fold(fold(sum, over_128, second), over_128, third), over_128, fourth);
    } else {
        bytes += 16;
    }
    for (; bytes < end; bytes += 16) sum = fold(sum, over_128, load<Turned>(bytes));
    const uint32_t remainder = reduce(sum, constants, over_128);
    *state = Turned ? uint32_t(turn_around(remainder, 32)) : remainder;
    return size_t(end - start);
}

} // namespace

[[gnu::target("pclmul,sse4.2")]] size_t crc32_pclmul_batch(uint32_t* state, const uint8_t* bytes, size_t length, const crc32_folding* constants)
{
    return run<true>(state, bytes, length, constants);
}

[[gnu::target("pclmul,sse4.2")]] size_t crc32_pclmul_reflected_batch(
    uint32_t* state, const uint8_t* bytes, size_t length, const crc32_folding* constants)
{
    return run<false>(state, bytes, length, constants);
}

size_t crc32_pclmul_select(int kind, uint32_t* state, const uint8_t* bytes, size_t length)
{
    switch (kind) {
    case QEL_CRC32_BZIP2: return crc32_pclmul_batch(state, bytes, length, &ieee);
    case QEL_CRC32_ZLIB: return crc32_pclmul_reflected_batch(state, bytes, length, &ieee);
    case QEL_CRC32_CASTAGNOLI: return crc32_pclmul_reflected_batch(state, bytes, length, &castagnoli);
    default: return 0;
    }
}

int crc32_simd_minit(int, int)
{
    if (vorn_cpu_supports(VORN_CPU_SSE4_2) && vorn_cpu_supports(VORN_CPU_PCLMULQDQ)) crc32_batch_update = crc32_pclmul_select;
    return 0;
}
