/* Snefru with 256 bits and 8 passes. */
#include "ext/hash/hash.h"
#include "ext/hash/short_blocks.h"
#include "ext/standard/digests/blocks.h"

using std::endian;

namespace {

// Hashes data in blocks of 32 bytes. The lower half of the state carries the result from block to
// block, and the upper half takes the next block as big-endian words. Init must come first; Update
// then feeds full blocks to process, and Final compresses the bit count as a last block.
constexpr uint32_t boxes[16 * 256] = {
#include "ext/hash/snefru_boxes.inc"
};

/// The state's upper half is the block; it is wiped.
void compress(QEL_SNEFRUContext* context)
{
    uint32_t words[16];
    memcpy(words, context->state, sizeof words);
    for (int pass = 0; pass < 8; pass++)
        for (const int shift : { 16, 8, 16, 24 }) {
#pragma GCC unroll 16
            for (int i = 0; i < 16; i++) {
                // Each pass has two boxes of its own, which alternate every two words: in pass 1,
                // words 0 and 1 use box 2, words 2 and 3 use box 3.
                const uint32_t entry = boxes[(pass * 2 + (i >> 1 & 1)) * 256 + uint8_t(words[i])];
                words[(i + 1) & 15] ^= entry;
                words[(i - 1) & 15] ^= entry;
            }
            for (uint32_t& word : words) word = std::rotr(word, shift);
        }
    for (int i = 0; i < 8; i++) context->state[i] ^= words[15 - i];
    explicit_bzero(context->state + 8, 32);
}

void process(QEL_SNEFRUContext* context, const uint8_t* data)
{
    for (int i = 0; i < 8; i++) context->state[8 + i] = digests::load<endian::big, uint32_t>(data + i * 4);
    compress(context);
}

} // namespace

void QEL_SNEFRUInit(QEL_SNEFRUContext* target) { *target = {}; }

void QEL_SNEFRUUpdate(QEL_SNEFRUContext* target, const void* data, size_t size)
{
    digests::feed_short<process>(target, target->count[1], target->count[0], data, size);
}

void QEL_SNEFRUFinal(uint8_t* digest, QEL_SNEFRUContext* source)
{
    if (source->pending) process(source, source->buffer);
    // Words 8 to 13 are zero here, cleared by compress or Init, so the last block holds only the
    // count, high word first.
    source->state[14] = source->count[0];
    source->state[15] = source->count[1];
    compress(source);
    digests::hand_out<endian::big>(digest, 32, source);
}
