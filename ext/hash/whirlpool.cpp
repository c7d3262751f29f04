/* Whirlpool, the final version of 2003. Its tables follow from two small boxes of four bits. */
#include "ext/hash/hash.h"
#include "ext/standard/digests/blocks.h"

using std::endian;

namespace {

// Hashes data in blocks of 64 bytes over eight rows of 64 bits. The tables are computed at compile
// time, which leaves only lookups and XORs for a round. Update counts the bits and passes full
// blocks to process, where key and block go through the same round function. Init must come first;
// Final pads what is pending and adds the count.
struct box_set {
    uint8_t substitute[256];
    uint64_t boxes[8][256]; // substitution and multiplication by a row of the matrix, for each place in a row
};

// Multiplies modulo the polynomial 0x11d, from the factor's top bit down. Only the factor's lower
// four bits are read, enough for the matrix row, whose largest entry is 9. For example, times(2,
// 0x80) shifts to 0x100 and reduces to 0x1d.
constexpr uint8_t times(uint8_t factor, uint8_t byte)
{
    unsigned product = 0;
    for (int bit = 3; bit >= 0; bit--) {
        product <<= 1;
        if (product & 0x100) product ^= 0x11d;
        if (factor >> bit & 1) product ^= byte;
    }
    return uint8_t(product);
}

constexpr box_set set = [] {
    constexpr uint8_t outer[16] = { 1, 11, 9, 12, 13, 6, 15, 3, 14, 8, 7, 4, 10, 2, 5, 0 };
    constexpr uint8_t inner[16] = { 7, 12, 11, 13, 14, 4, 9, 15, 6, 3, 8, 10, 2, 5, 1, 0 };
    constexpr uint8_t row[8] = { 1, 1, 4, 1, 8, 5, 2, 9 };
    uint8_t back[16] = {};
    for (uint8_t i = 0; i < 16; i++) back[outer[i]] = i;
    box_set result{};
    for (int byte = 0; byte < 256; byte++) {
        const uint8_t high = outer[byte >> 4], low = back[byte & 15], middle = inner[high ^ low];
        // For byte 0, high is 1, low is 15 and middle is inner[14] = 1, so the value is outer[0]
        // << 4 | back[14] = 0x18.
        const auto value = uint8_t(outer[high ^ middle] << 4 | back[low ^ middle]);
        result.substitute[byte] = value;
        uint64_t product = 0;
        for (const uint8_t factor : row) product = product << 8 | times(factor, value);
        for (int place = 0; place < 8; place++) result.boxes[place][byte] = std::rotr(product, place * 8);
    }
    return result;
}();

/// One round on the rows of `state`, without the key.
void run_round(uint64_t (&state)[8])
{
    uint64_t result[8];
    for (int row = 0; row < 8; row++) {
        uint64_t sum = 0;
#pragma GCC unroll 8
        // Each place reads from a different row: row 0 takes its first byte from row 0, its second
        // from row 7. The old rows must therefore last until all new ones are done.
        for (int place = 0; place < 8; place++) sum ^= set.boxes[place][uint8_t(state[(row - place) & 7] >> (56 - place * 8))];
        result[row] = sum;
    }
    memcpy(state, result, sizeof result);
}

void process(QEL_WHIRLPOOLContext* context, const uint8_t* data)
{
    uint64_t key[8], state[8], block[8];
    for (int i = 0; i < 8; i++) {
        block[i] = digests::load<endian::big, uint64_t>(data + i * 8);
        key[i] = context->state[i];
        state[i] = block[i] ^ key[i];
    }
    for (int round = 0; round < 10; round++) {
        run_round(key);
        // The round constants are the first 80 substitution values, eight a round: round 0 takes
        // entries 0 to 7. The key moves on first because the state is mixed with the new one.
        key[0] ^= digests::load<endian::big, uint64_t>(set.substitute + round * 8);
        run_round(state);
        for (int i = 0; i < 8; i++) state[i] ^= key[i];
    }
    for (int i = 0; i < 8; i++) context->state[i] ^= state[i] ^ block[i];
}

} // namespace

void QEL_WHIRLPOOLInit(QEL_WHIRLPOOLContext* target) { *target = {}; }

void QEL_WHIRLPOOLUpdate(QEL_WHIRLPOOLContext* target, const void* data, size_t size)
{
    if (!size) return;
    // The count is a big-endian number of 32 bytes, and size * 8 may need more than 64 bits. From
    // zero, 100 bytes are 800 bits, 0x320: bits[31] becomes 0x20 and bits[30] becomes 3.
    unsigned __int128 carry = static_cast<unsigned __int128>(size) * 8;
    for (int i = 31; i >= 0 && carry; i--, carry >>= 8) target->bits[i] = uint8_t(carry += target->bits[i]);

    auto* bytes = static_cast<const uint8_t*>(data);
    auto pending = size_t(target->pending);
    if (pending) {
        const size_t part = std::min(size, 64 - pending);
        memcpy(target->buffer + pending, bytes, part);
        bytes += part;
        size -= part;
        pending += part;
        if (pending == 64) {
            process(target, target->buffer);
            pending = 0;
        }
    }
    for (; size >= 64; bytes += 64, size -= 64) process(target, bytes);
    // Input that only topped up a partial block leaves size 0 here, and pending must keep its
    // value. Otherwise the buffer is free, and the rest goes to its beginning.
    if (size) {
        memcpy(target->buffer, bytes, size);
        pending = size;
    }
    target->pending = int32_t(pending);
    target->pending_bits = int32_t(pending * 8);
}

void QEL_WHIRLPOOLFinal(uint8_t* digest, QEL_WHIRLPOOLContext* source)
{
    auto used = size_t(source->pending);
    source->buffer[used++] = 0x80;
    memset(source->buffer + used, 0, 64 - used);
    // The count fills the last 32 bytes, so 31 pending bytes still fit in one block with the 0x80,
    // while 32 need a second.
    if (used > 32) {
        process(source, source->buffer);
        memset(source->buffer, 0, 32);
    }
    memcpy(source->buffer + 32, source->bits, 32);
    process(source, source->buffer);
    digests::hand_out<endian::big>(digest, 64, source);
}
