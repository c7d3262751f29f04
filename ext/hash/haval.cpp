/* HAVAL, version 1, with 3, 4 or 5 passes and digests of 128 to 256 bits.

   The passes differ in the order of the block's words, in their function, and, depending on the number of passes, in the order in which
   that function gets the state. Shorter digests fold the rest of the state into the words that stay. */
#include "ext/hash/hash.h"
#include "ext/standard/digests/blocks.h"

using std::endian;

namespace {

// Hashes blocks of 128 bytes into a state of eight words. An Init function stores the digest size,
// the number of passes and the matching transform in the context, and Update and Final reach that
// transform through process. For every block, transform runs the passes one after another over a
// copy of the state and then adds the copy to the state. Final pads the message, with size and
// passes encoded in the padding, folds the state down to the digest size and writes it. Each row
// here is the order in which one pass reads the block's 32 words.
constexpr uint8_t order[5][32] = {
    { 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18, 19, 20, 21, 22, 23, 24, 25, 26, 27, 28, 29, 30, 31 },
    { 5, 14, 26, 18, 11, 28, 7, 16, 0, 23, 20, 22, 1, 10, 4, 8, 30, 3, 21, 9, 17, 24, 29, 6, 19, 12, 15, 13, 2, 25, 31, 27 },
    { 19, 9, 4, 20, 28, 17, 8, 22, 29, 14, 25, 12, 24, 30, 16, 26, 31, 15, 7, 3, 1, 0, 18, 27, 13, 6, 21, 10, 23, 11, 5, 2 },
    { 24, 4, 0, 14, 2, 7, 28, 23, 26, 6, 30, 20, 18, 25, 19, 3, 22, 11, 31, 21, 8, 27, 12, 9, 1, 29, 5, 15, 17, 10, 16, 13 },
    { 27, 3, 21, 26, 17, 11, 20, 29, 19, 0, 12, 7, 13, 8, 31, 10, 5, 9, 14, 30, 18, 6, 28, 24, 2, 23, 16, 22, 4, 1, 25, 15 },
};
/// More digits of pi, where those of the initial state end.
constexpr uint32_t constants[5][32] = {
    {},
    { 0x452821e6, 0x38d01377, 0xbe5466cf, 0x34e90c6c, 0xc0ac29b7, 0xc97c50dd, 0x3f84d5b5, 0xb5470917, 0x9216d5d9, 0x8979fb1b, 0xd1310ba6, 0x98dfb5ac,
        0x2ffd72db, 0xd01adfb7, 0xb8e1afed, 0x6a267e96, 0xba7c9045, 0xf12c7f99, 0x24a19947, 0xb3916cf7, 0x0801f2e2, 0x858efc16, 0x636920d8,
        0x71574e69, 0xa458fea3, 0xf4933d7e, 0x0d95748f, 0x728eb658, 0x718bcd58, 0x82154aee, 0x7b54a41d, 0xc25a59b5 },
    { 0x9c30d539, 0x2af26013, 0xc5d1b023, 0x286085f0, 0xca417918, 0xb8db38ef, 0x8e79dcb0, 0x603a180e, 0x6c9e0e8b, 0xb01e8a3e, 0xd71577c1, 0xbd314b27,
        0x78af2fda, 0x55605c60, 0xe65525f3, 0xaa55ab94, 0x57489862, 0x63e81440, 0x55ca396a, 0x2aab10b6, 0xb4cc5c34, 0x1141e8ce, 0xa15486af,
        0x7c72e993, 0xb3ee1411, 0x636fbc2a, 0x2ba9c55d, 0x741831f6, 0xce5c3e16, 0x9b87931e, 0xafd6ba33, 0x6c24cf5c },
    { 0x7a325381, 0x28958677, 0x3b8f4898, 0x6b4bb9af, 0xc4bfe81b, 0x66282193, 0x61d809cc, 0xfb21a991, 0x487cac60, 0x5dec8032, 0xef845d5d, 0xe98575b1,
        0xdc262302, 0xeb651b88, 0x23893e81, 0xd396acc5, 0x0f6d6ff3, 0x83f44239, 0x2e0b4482, 0xa4842004, 0x69c8f04a, 0x9e1f9b5e, 0x21c66842,
        0xf6e96c9a, 0x670c9c61, 0xabd388f0, 0x6a51a0d2, 0xd8542f68, 0x960fa728, 0xab5133a3, 0x6eef0b6c, 0x137a3be4 },
    { 0xba3bf050, 0x7efb2a98, 0xa1f1651d, 0x39af0176, 0x66ca593e, 0x82430e88, 0x8cee8619, 0x456f9fb4, 0x7d84a5c3, 0x3b8b5ebe, 0xe06f75d8, 0x85c12073,
        0x401a449f, 0x56c16aa6, 0x4ed3aa62, 0x363f7706, 0x1bfedf72, 0x429b023d, 0x37d0d724, 0xd00a1248, 0xdb0fead3, 0x49f1c09b, 0x075372c9,
        0x80991b7b, 0x25d479d8, 0xf6e8def7, 0xe3fe501a, 0xb6794c3b, 0x976ce0bd, 0x04c006ba, 0xc1a94fb6, 0x409f60c4 },
};
/// [passes - 3][pass]: which words of the state are the function's x6, x5, … x0.
constexpr uint8_t arrangement[3][5][7] = {
    { { 1, 0, 3, 5, 6, 2, 4 }, { 4, 2, 1, 0, 5, 3, 6 }, { 6, 1, 2, 3, 4, 5, 0 } },
    { { 2, 6, 1, 4, 5, 3, 0 }, { 3, 5, 2, 0, 1, 6, 4 }, { 1, 4, 3, 6, 0, 2, 5 }, { 6, 4, 0, 5, 2, 1, 3 } },
    { { 3, 4, 1, 0, 5, 2, 6 }, { 6, 2, 1, 0, 3, 4, 5 }, { 2, 6, 0, 4, 3, 1, 5 }, { 1, 5, 3, 2, 0, 4, 6 }, { 2, 5, 0, 6, 4, 3, 1 } },
};

// Works on all 32 bits independently. In pass 0, for instance, x1 selects x4 where its bit is 1
// and x0 where it is 0, before the two products are mixed in. The last line serves pass 4.
template <int Pass> uint32_t mix(uint32_t x6, uint32_t x5, uint32_t x4, uint32_t x3, uint32_t x2, uint32_t x1, uint32_t x0)
{
    if constexpr (Pass == 0) return (x1 & (x0 ^ x4)) ^ (x2 & x5) ^ (x3 & x6) ^ x0;
    if constexpr (Pass == 1) return (x2 & ((x1 & ~x3) ^ (x4 & x5) ^ x6 ^ x0)) ^ (x4 & (x1 ^ x5)) ^ (x3 & x5) ^ x0;
    if constexpr (Pass == 2) return (x3 & ((x1 & x2) ^ x6 ^ x0)) ^ (x1 & x4) ^ (x2 & x5) ^ x0;
    if constexpr (Pass == 3) return (x4 & ((x5 & ~x2) ^ (x3 & ~x6) ^ x1 ^ x6 ^ x0)) ^ (x3 & ((x1 & x2) ^ x5 ^ x6)) ^ (x2 & x6) ^ x0;
    return (x0 & ((x1 & x2 & x3) ^ ~x5)) ^ (x1 & x4) ^ (x2 & x5) ^ (x3 & x6);
}

template <int Passes, int Pass> void run_pass(uint32_t (&state)[8], const uint32_t (&words)[32])
{
#pragma GCC unroll 32
    // The window over the eight words turns four times in 32 steps, so x(0) is state[0] again when
    // the next pass begins.
    for (int step = 0; step < 32; step++) {
        constexpr auto& from = arrangement[Passes - 3][Pass];
        // In step 1, x(0) is state[-1 & 7] = state[7], the word that step 0 has just written, and
        // x(7) is state[6], the next to be replaced. Nothing has to be copied.
        auto x = [&](int i) -> uint32_t& { return state[(i - step) & 7]; }; // the words move up by one place in every step
        const uint32_t mixed = mix<Pass>(x(from[0]), x(from[1]), x(from[2]), x(from[3]), x(from[4]), x(from[5]), x(from[6]));
        // The arrangements name only x(0) to x(6), so the oldest word, x(7), enters here alone,
        // rotated, before its place is overwritten. In pass 0 the constant is zero.
        x(7) = std::rotr(mixed, 7) + std::rotr(x(7), 11) + words[order[Pass][step]] + constants[Pass][step];
    }
}

template <int Passes> void transform(QEL_HAVALContext* context, const uint8_t* data, size_t blocks)
{
    for (; blocks; blocks--, data += 128) {
        uint32_t words[32], state[8];
        for (int i = 0; i < 32; i++) words[i] = digests::load<endian::little, uint32_t>(data + i * 4);
        // The passes need a copy because the value from before the block is added to their result
        // at the end.
        memcpy(state, context->state, sizeof state);
        run_pass<Passes, 0>(state, words);
        run_pass<Passes, 1>(state, words);
        run_pass<Passes, 2>(state, words);
        if constexpr (Passes > 3) run_pass<Passes, 3>(state, words);
        if constexpr (Passes > 4) run_pass<Passes, 4>(state, words);
        for (int i = 0; i < 8; i++) context->state[i] += state[i];
    }
}

// The helpers in digests take their block function as a template argument, but the number of
// passes is known only at run time, from the context. This function bridges the two.
void process(QEL_HAVALContext* context, const uint8_t* data, size_t blocks) { context->transform(context, data, blocks); }

// Members not named here, among them the count and the buffer, become zero, so a used context
// starts afresh. The digest size does not influence the initial state; it matters only in finish.
template <int Passes> void start(QEL_HAVALContext* context, int bits)
{
    *context = {
        .state = { 0x243f6a88, 0x85a308d3, 0x13198a2e, 0x03707344, 0xa4093822, 0x299f31d0, 0x082efa98, 0xec4e6c89 },
        .passes = Passes,
        .output = uint16_t(bits),
        .transform = transform<Passes>,
    };
}

/// `count` bits of a word, from this one on.
constexpr uint32_t bits_at(uint32_t word, int first, int count) { return word & ((1u << count) - 1) << first; }

// Every bit of the words that are dropped is added into the ones that stay. For 256 bits no case
// applies, and all eight words remain as they are.
void fold(uint32_t (&state)[8], int bits)
{
    const uint32_t s5 = state[5], s6 = state[6], s7 = state[7];
    switch (bits) {
    case 128:
        for (int i = 0; i < 4; i++) {
            uint32_t sum = 0;
            // Each of the last four words gives a different byte to each sum. For i = 0, words 4,
            // 5, 6 and 7 give bytes 1, 2, 3 and 0, and the rotation by 8 then brings the byte of
            // word 4 to the bottom.
            for (int word = 4; word < 8; word++) sum |= state[word] & 0xffu << 8 * ((i + word + 1) & 3);
            state[i] += std::rotr(sum, 8 * ((i + 1) & 3));
        }
        break;
    case 160:
        // The three dropped words are cut into pieces of 6 or 7 bits. Here bits 19 to 24 of s5
        // land at 0, bits 25 to 31 of s6 at 6, and bits 0 to 5 of s7 wrap round to 13. The rows
        // below need no wrap except the second.
        state[0] += std::rotr(bits_at(s7, 0, 6) | bits_at(s6, 25, 7) | bits_at(s5, 19, 6), 19);
        state[1] += std::rotr(bits_at(s7, 6, 6) | bits_at(s6, 0, 6) | bits_at(s5, 25, 7), 25);
        state[2] += bits_at(s7, 12, 7) | bits_at(s6, 6, 6) | bits_at(s5, 0, 6);
        state[3] += (bits_at(s7, 19, 6) | bits_at(s6, 12, 7) | bits_at(s5, 6, 6)) >> 6;
        state[4] += (bits_at(s7, 25, 7) | bits_at(s6, 19, 6) | bits_at(s5, 12, 7)) >> 12;
        break;
    case 192:
        // Two words are cut into six pieces each, of 5 or 6 bits. The rotation puts the top 6 bits
        // of s6 at the bottom and the low 5 bits of s7 right above them, at 6.
        state[0] += std::rotr(bits_at(s7, 0, 5) | bits_at(s6, 26, 6), 26);
        state[1] += bits_at(s7, 5, 5) | bits_at(s6, 0, 5);
        state[2] += (bits_at(s7, 10, 6) | bits_at(s6, 5, 5)) >> 5;
        state[3] += (bits_at(s7, 16, 5) | bits_at(s6, 10, 6)) >> 10;
        state[4] += (bits_at(s7, 21, 5) | bits_at(s6, 16, 5)) >> 16;
        state[5] += (bits_at(s7, 26, 6) | bits_at(s6, 21, 5)) >> 21;
        break;
    case 224:
        // Only s7 is dropped. Its pieces, from the top down, have 5, 5, 4, 5, 4, 5 and 4 bits, 32
        // together.
        state[0] += s7 >> 27 & 31;
        state[1] += s7 >> 22 & 31;
        state[2] += s7 >> 18 & 15;
        state[3] += s7 >> 13 & 31;
        state[4] += s7 >> 9 & 15;
        state[5] += s7 >> 4 & 31;
        state[6] += s7 & 15;
        break;
    }
}

void finish(uint8_t* digest, size_t size, QEL_HAVALContext* context)
{
    // The tail takes 10 bytes: two for the parameters and eight for the count, lowest byte first.
    digests::pad<process>(context, 0x01, 10, [context](uint8_t* end) {
        // From the lowest bit up: three bits of version, three of passes, ten of digest size. With
        // 3 passes and 256 bits the bytes are 0x19 and 0x40.
        end[0] = uint8_t((context->output & 3) << 6 | (context->passes & 7) << 3 | 1);
        end[1] = uint8_t(context->output >> 2);
        digests::store<endian::little>(end + 2, context->count[0]);
        digests::store<endian::little>(end + 6, context->count[1]);
    });
    // Folding has to wait for the padding, as the transform of the last block still needs the full
    // state.
    fold(context->state, context->output);
    digests::hand_out<endian::little>(digest, size, context);
}

} // namespace

// One Final serves all three pass counts, because the context knows its own. The size must match
// that of Init, though: the context's size governs padding and folding, while this one sets how
// many bytes are written.
#define ALGORITHMS(bits)                                                              \
    void QEL_3HAVAL##bits##Init(QEL_HAVALContext* target) { start<3>(target, bits); } \
    void QEL_4HAVAL##bits##Init(QEL_HAVALContext* target) { start<4>(target, bits); } \
    void QEL_5HAVAL##bits##Init(QEL_HAVALContext* target) { start<5>(target, bits); } \
    void QEL_HAVAL##bits##Final(uint8_t* digest, QEL_HAVALContext* source) { finish(digest, bits / 8, source); }
// A size added to the list needs its own case in fold, or the dropped words would not enter the
// digest.
QEL_HAVAL_SIZES(ALGORITHMS)

void QEL_HAVALUpdate(QEL_HAVALContext* target, const void* data, size_t size) { digests::feed<process>(target, data, size); }
