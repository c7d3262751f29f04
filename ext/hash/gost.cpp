/* GOST R 34.11-94 with the substitution boxes of the standard's own examples ("gost") or those in practical use (RFC 4357, "gost-crypto"). */
#include "ext/hash/hash.h"
#include "ext/hash/short_blocks.h"
#include "ext/standard/digests/blocks.h"

using std::endian;

namespace {

// Computes 256-bit digests from blocks of 32 bytes. An Init function picks one of two box sets and
// zeroes everything else in the context, Update feeds the message to process, and Final adds the
// length and the sum of all blocks. For every block, compress derives four keys from the value and
// the block, encrypts a quarter of the value with each, and stirs in the block and the old value.
// Words 0 to 7 of the state hold the value, words 8 to 15 the sum.
constexpr uint8_t example_boxes[8][16] = {
    { 4, 10, 9, 2, 13, 8, 0, 14, 6, 11, 1, 12, 7, 15, 5, 3 },
    { 14, 11, 4, 12, 6, 13, 15, 10, 2, 3, 8, 1, 0, 7, 5, 9 },
    { 5, 8, 1, 13, 10, 3, 4, 2, 14, 15, 12, 7, 6, 0, 9, 11 },
    { 7, 13, 10, 1, 0, 8, 9, 15, 14, 4, 6, 12, 11, 2, 5, 3 },
    { 6, 12, 7, 1, 5, 15, 13, 8, 4, 10, 9, 14, 0, 3, 11, 2 },
    { 4, 11, 10, 0, 7, 2, 1, 13, 3, 6, 8, 5, 9, 12, 15, 14 },
    { 13, 11, 4, 1, 3, 15, 5, 9, 0, 10, 14, 7, 6, 8, 2, 12 },
    { 1, 15, 13, 0, 5, 7, 10, 4, 9, 2, 3, 14, 6, 11, 8, 12 },
};
constexpr uint8_t practical_boxes[8][16] = {
    { 10, 4, 5, 6, 8, 1, 3, 7, 13, 12, 14, 0, 9, 2, 11, 15 },
    { 5, 15, 4, 0, 2, 13, 11, 9, 1, 7, 6, 3, 12, 14, 10, 8 },
    { 7, 15, 12, 14, 9, 4, 1, 0, 3, 11, 5, 2, 6, 10, 8, 13 },
    { 4, 10, 7, 12, 0, 15, 2, 8, 14, 1, 6, 5, 13, 11, 9, 3 },
    { 7, 6, 4, 11, 9, 12, 2, 10, 1, 8, 0, 14, 15, 13, 3, 5 },
    { 7, 6, 2, 4, 13, 9, 15, 0, 10, 1, 5, 11, 8, 14, 12, 3 },
    { 13, 14, 4, 1, 7, 0, 5, 10, 3, 12, 8, 15, 6, 2, 9, 11 },
    { 1, 3, 10, 9, 5, 11, 4, 15, 8, 6, 7, 14, 13, 0, 2, 12 },
};

/// Two boxes at once, with the rotation by 11 bits that follows them.
struct box_set {
    uint32_t boxes[4][256];
};
// Each pair of boxes fills eight bits of its own, so rotating the entries ahead of time equals
// rotating the whole word after the lookup. Byte 0 of pair 0 in the first set gives 4 | 14 << 4 =
// 0xe4, stored as 0x72000.
constexpr box_set combine(const uint8_t (&boxes)[8][16])
{
    box_set set{};
    for (int pair = 0; pair < 4; pair++)
        for (uint32_t byte = 0; byte < 256; byte++) {
            const uint32_t both = boxes[pair * 2][byte & 15] | uint32_t(boxes[pair * 2 + 1][byte >> 4]) << 4;
            set.boxes[pair][byte] = std::rotl(both << pair * 8, 11);
        }
    return set;
}
constexpr box_set example_set = combine(example_boxes), practical_set = combine(practical_boxes);

// The four entries occupy separate bits, so XOR merely joins them.
uint32_t substitute(const uint32_t (*boxes)[256], uint32_t word)
{
    return boxes[0][uint8_t(word)] ^ boxes[1][uint8_t(word >> 8)] ^ boxes[2][uint8_t(word >> 16)] ^ boxes[3][word >> 24];
}

void encrypt(const uint32_t (*boxes)[256], const uint32_t (&key)[8], const uint32_t* block, uint32_t* result)
{
    uint32_t right = block[0], left = block[1];
    for (int round = 0; round < 32; round += 2) {
        // The key words run from 0 to 7 three times and then once from 7 down to 0: round 22 takes
        // 6 and 7, round 24 takes 7 and 6.
        const int first = round < 24 ? round & 7 : 31 - round, second = round < 24 ? first + 1 : first - 1;
        left ^= substitute(boxes, right + key[first]);
        right ^= substitute(boxes, left + key[second]);
    }
    // The halves trade roles in every round instead of places, which is why left comes out first.
    result[0] = left;
    result[1] = right;
}

/// From two numbers of 256 bits: their bytes, taken in steps of eight.
void make_key(uint32_t (&key)[8], const uint64_t (&u)[4], const uint64_t (&v)[4])
{
    for (int k = 0; k < 8; k++) {
        key[k] = 0;
        // Byte i of key word k is byte k of u[i] ^ v[i], so key[0] collects the lowest bytes of
        // the four numbers.
        for (int i = 0; i < 4; i++) key[k] |= uint32_t(uint8_t((u[i] ^ v[i]) >> k * 8)) << i * 8;
    }
}

void shift(uint64_t (&x)[4])
{
    const uint64_t last = x[0] ^ x[1];
    x[0] = x[1];
    x[1] = x[2];
    x[2] = x[3];
    x[3] = last;
}

/// `steps` times through a shift register of 16 words; the result begins at words + steps.
void mix(uint16_t* words, int steps)
{
    for (int n = 0; n < steps; n++) words[n + 16] = words[n] ^ words[n + 1] ^ words[n + 2] ^ words[n + 3] ^ words[n + 12] ^ words[n + 15];
}

void compress(QEL_GOSTContext* context, const uint32_t (&block)[8])
{
    constexpr uint64_t third[4] = { 0xff00ff00ff00ff00, 0x00ff00ff00ff00ff, 0xff0000ff00ffff00, 0xff00ffff000000ff };
    uint32_t encrypted[8], key[8];
    uint64_t u[4], v[4];
    memcpy(u, context->state, 32);
    memcpy(v, block, 32);
    for (int part = 0; part < 4; part++) {
        // The first key takes both numbers as they are. Each later one moves u by one step and v
        // by two.
        if (part) {
            shift(u);
            shift(v);
            shift(v);
        }
        for (int i = 0; part == 2 && i < 4; i++) u[i] ^= third[i];
        make_key(key, u, v);
        encrypt(context->boxes, key, context->state + part * 2, encrypted + part * 2);
    }

    uint16_t words[16 + 61], more[16];
    auto add = [&](const void* other, int from) {
        memcpy(more, other, 32);
        // Reads stay ahead of writes because `from` is above 0, so the last 16 words can move to
        // the front in place.
        for (int i = 0; i < 16; i++) words[i] = words[from + i] ^ more[i];
    };
    memcpy(words, encrypted, 32);
    mix(words, 12);
    add(block, 12);
    mix(words, 1);
    // The state must still hold the old value here. Only the final copy replaces it, and that
    // leaves the sum behind it alone.
    add(context->state, 1);
    mix(words, 61);
    memcpy(context->state, words + 61, 32);
}

void process(QEL_GOSTContext* context, const uint8_t* data)
{
    uint32_t block[8];
    memcpy(block, data, 32);
    uint64_t sum = 0;
    for (int i = 0; i < 8; i++) {
        // A 256-bit addition, lowest word first: 0xffffffff + 1 stores 0 and carries 1 into the
        // next word. The carry out of the last word is dropped.
        sum += uint64_t(context->state[8 + i]) + block[i];
        context->state[8 + i] = uint32_t(sum);
        sum >>= 32;
    }
    compress(context, block);
}

} // namespace

void QEL_GOSTInit(QEL_GOSTContext* target) { *target = { .boxes = example_set.boxes }; }
void QEL_GOSTInitCrypto(QEL_GOSTContext* target) { *target = { .boxes = practical_set.boxes }; }

void QEL_GOSTUpdate(QEL_GOSTContext* target, const void* data, size_t size)
{
    digests::feed_short<process>(target, target->count[0], target->count[1], data, size);
}

void QEL_GOSTFinal(uint8_t* digest, QEL_GOSTContext* source)
{
    if (source->pending) process(source, source->buffer);
    // Length and sum go straight to compress, since process would add them to the sum, which
    // covers message blocks only.
    uint32_t block[8] = { source->count[0], source->count[1] };
    compress(source, block);
    memcpy(block, source->state + 8, 32);
    compress(source, block);
    digests::hand_out<endian::little>(digest, 32, source);
}
