/* SHA-3 (FIPS 202): a sponge over the permutation Keccak-p[1600].

   Six lanes of the state are kept with all bits inverted. Stored contexts have that form, so it stays; adding input does not notice it,
   the permutation and the output turn the lanes back. */
#include "ext/hash/hash.h"
#include "ext/standard/digests/blocks.h"

using std::endian;

namespace {

constexpr uint64_t round_constants[24] = {
    0x0000000000000001,
    0x0000000000008082,
    0x800000000000808a,
    0x8000000080008000,
    0x000000000000808b,
    0x0000000080000001,
    0x8000000080008081,
    0x8000000000008009,
    0x000000000000008a,
    0x0000000000000088,
    0x0000000080008009,
    0x000000008000000a,
    0x000000008000808b,
    0x800000000000008b,
    0x8000000000008089,
    0x8000000000008003,
    0x8000000000008002,
    0x8000000000000080,
    0x000000000000800a,
    0x800000008000000a,
    0x8000000080008081,
    0x8000000000008080,
    0x0000000080000001,
    0x8000000080008008,
};
/// Lane by lane, in the order in which the lanes change places.
constexpr uint8_t next_lane[24] = { 10, 7, 11, 17, 18, 3, 5, 16, 8, 21, 24, 4, 15, 23, 19, 13, 12, 2, 20, 14, 22, 9, 6, 1 };
constexpr uint8_t rotations[24] = { 1, 3, 6, 10, 15, 21, 28, 36, 45, 55, 2, 14, 27, 41, 56, 8, 25, 43, 62, 18, 39, 61, 20, 44 };

void invert_lanes(uint64_t (&state)[25])
{
    for (const int lane : { 1, 2, 8, 12, 17, 20 }) state[lane] = ~state[lane];
}

void permute(keccak_sponge* sponge)
{
    uint64_t state[25], columns[5];
    memcpy(state, sponge->state, sizeof state);
    invert_lanes(state);
    for (const uint64_t constant : round_constants) {
#pragma GCC unroll 5
        for (int x = 0; x < 5; x++) columns[x] = state[x] ^ state[x + 5] ^ state[x + 10] ^ state[x + 15] ^ state[x + 20];
#pragma GCC unroll 5
        for (int x = 0; x < 5; x++) {
            const uint64_t change = columns[(x + 4) % 5] ^ std::rotl(columns[(x + 1) % 5], 1);
#pragma GCC unroll 5
            for (int y = 0; y < 25; y += 5) state[x + y] ^= change;
        }
        uint64_t moving = state[1];
#pragma GCC unroll 24
        for (int i = 0; i < 24; i++) {
            const uint64_t replaced = state[next_lane[i]];
            state[next_lane[i]] = std::rotl(moving, rotations[i]);
            moving = replaced;
        }
#pragma GCC unroll 5
        for (int y = 0; y < 25; y += 5) {
            const uint64_t first = state[y], second = state[y + 1];
            state[y] ^= ~second & state[y + 2];
            state[y + 1] ^= ~state[y + 2] & state[y + 3];
            state[y + 2] ^= ~state[y + 3] & state[y + 4];
            state[y + 3] ^= ~state[y + 4] & first;
            state[y + 4] ^= ~first & second;
        }
        state[0] ^= constant;
    }
    invert_lanes(state);
    memcpy(sponge->state, state, sizeof state);
}

void start(keccak_sponge* sponge, uint32_t digest_bits)
{
    *sponge = { .rate = 1600 - 2 * digest_bits, .fixed_output_length = digest_bits, .delimited_suffix = 0x06 };
    invert_lanes(sponge->state);
}

void absorb(keccak_sponge* sponge, const void* data, size_t size)
{
    if (sponge->squeezing) return;
    auto* bytes = static_cast<const uint8_t*>(data);
    auto* state = reinterpret_cast<uint8_t*>(sponge->state);
    const size_t block = sponge->rate / 8;
    while (size) {
        if (sponge->byte_io_index == 0 && size >= block) {
            for (size_t lane = 0; lane < block / 8; lane++) sponge->state[lane] ^= digests::load<endian::little, uint64_t>(bytes + lane * 8);
            permute(sponge);
            bytes += block;
            size -= block;
            continue;
        }
        const size_t part = std::min(size, block - sponge->byte_io_index);
        for (size_t i = 0; i < part; i++) state[sponge->byte_io_index + i] ^= bytes[i];
        bytes += part;
        size -= part;
        sponge->byte_io_index += uint32_t(part);
        if (sponge->byte_io_index < block) continue;
        permute(sponge);
        sponge->byte_io_index = 0;
    }
}

} // namespace

#define ALGORITHM(bits)                                                       \
    void QEL_SHA3##bits##Init(keccak_sponge* target) { start(target, bits); } \
    void QEL_SHA3##bits##Update(keccak_sponge* target, const void* data, size_t size) { absorb(target, data, size); }
QEL_SHA3_SIZES(ALGORITHM)

void sha3_final(uint8_t* digest, keccak_sponge* source)
{
    auto* state = reinterpret_cast<uint8_t*>(source->state);
    state[source->byte_io_index] ^= source->delimited_suffix;
    state[source->rate / 8 - 1] ^= 0x80;
    permute(source);
    source->squeezing = 1;
    source->byte_io_index = 0;
    uint64_t lanes[25];
    memcpy(lanes, source->state, sizeof lanes);
    invert_lanes(lanes);
    memcpy(digest, lanes, source->fixed_output_length / 8);
}
