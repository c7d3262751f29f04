/* Tiger with 3 or 4 passes, the first version (padding byte 0x01).

   The four tables are made by the procedure that Tiger's authors published: its own compression function shuffles them. */
#include "ext/hash/hash.h"
#include "ext/standard/digests/blocks.h"

using std::endian;

namespace {

// Hashes data in blocks of 64 bytes over three words of 64 bits. Update sends full blocks to
// compress straight from the input and keeps the rest in the buffer; finish pads that rest and
// appends the length. The Init functions choose the number of passes, the Final functions only the
// size of the digest. All contexts share one set of tables, built on the first call of process.
constexpr uint64_t start_state[3] = { 0x0123456789abcdef, 0xfedcba9876543210, 0xf096a5b4c3b2e187 };

struct box_set {
    uint64_t boxes[4][256];
};

uint8_t byte_of(uint64_t word, int index) { return uint8_t(word >> index * 8); }

void run_pass(uint64_t& a, uint64_t& b, uint64_t& c, const uint64_t (&words)[8], uint64_t factor, const box_set& set)
{
    const auto& t = set.boxes;
    for (uint64_t word : words) {
        c ^= word;
        a -= t[0][byte_of(c, 0)] ^ t[1][byte_of(c, 2)] ^ t[2][byte_of(c, 4)] ^ t[3][byte_of(c, 6)];
        b += t[3][byte_of(c, 1)] ^ t[2][byte_of(c, 3)] ^ t[1][byte_of(c, 5)] ^ t[0][byte_of(c, 7)];
        b *= factor;
        // After one round a, b, c hold what were b, c, a. Eight rounds leave them as c, a, b, and
        // the next pass simply goes on from there. Three passes, 24 rounds, bring each word back
        // to its place; four passes leave them shifted like one pass.
        const uint64_t first = a; // the three words change places
        a = b;
        b = c;
        c = first;
    }
}

void schedule(uint64_t (&x)[8])
{
    // Works in place, so the order of the lines counts: x[1] takes the new x[0], while x[0] here
    // still takes the old x[7].
    x[0] -= x[7] ^ 0xa5a5a5a5a5a5a5a5;
    x[1] ^= x[0];
    x[2] += x[1];
    x[3] -= x[2] ^ (~x[1] << 19);
    x[4] ^= x[3];
    x[5] += x[4];
    x[6] -= x[5] ^ (~x[4] >> 23);
    x[7] ^= x[6];
    x[0] += x[7];
    x[1] -= x[0] ^ (~x[7] << 19);
    x[2] ^= x[1];
    x[3] += x[2];
    x[4] -= x[3] ^ (~x[2] >> 23);
    x[5] ^= x[4];
    x[6] += x[5];
    x[7] -= x[6] ^ 0x0123456789abcdef;
}

void compress(uint64_t (&state)[3], const uint8_t* data, int passes, const box_set& set)
{
    uint64_t words[8], abc[3] = { state[0], state[1], state[2] };
    for (int i = 0; i < 8; i++) words[i] = digests::load<endian::little, uint64_t>(data + i * 8);
    for (int pass = 0; pass < passes; pass++) {
        // The first pass takes the block's words as they are; each later one reworks the words of
        // the pass before.
        if (pass) schedule(words);
        run_pass(abc[0], abc[1], abc[2], words, pass == 0 ? 5 : pass == 1 ? 7 : 9, set);
    }
    // Mixing the old state back in keeps the step one-way: the passes alone could be run backwards
    // by anyone who knows the block.
    state[0] ^= abc[0];
    state[1] = abc[1] - state[1];
    state[2] += abc[2];
}

// The static pointer's initialiser runs once, even when threads arrive together. It hands the
// unfinished set to compress directly, since calling boxes() from inside would enter the same
// initialisation again.
const box_set& boxes()
{
    static const box_set* const finished = [] {
        static box_set set;
        const char text[65] = "Tiger - A Fast New Hash Function, by Ross Anderson and Eli Biham";
        uint64_t state[3] = { start_state[0], start_state[1], start_state[2] };
        // Entry 3, for example, starts as 0x0303030303030303, so each byte column holds all 256
        // values once. The exchanges below stay within a column and keep it so.
        for (auto& box : set.boxes)
            for (uint64_t i = 0; i < 256; i++) box[i] = i * 0x0101010101010101;
        // Starting at 2 makes the first step run compress before a state word is used. Each run
        // then serves three entries, one word each.
        int word = 2;
        for (int place = 0; place < 5 * 256; place++)
            for (auto& box : set.boxes) {
                if (++word == 3) {
                    word = 0;
                    compress(state, reinterpret_cast<const uint8_t*>(text), 3, set);
                }
                uint64_t& entry = box[place % 256];
                for (int column = 0; column < 8; column++) {
                    uint64_t& other = box[byte_of(state[word], column)];
                    const uint64_t difference = (entry ^ other) & uint64_t(0xff) << column * 8; // the two exchange one byte
                    entry ^= difference;
                    if (&other != &entry) other ^= difference;
                }
            }
        return &set;
    }();
    return *finished;
}

void process(QEL_TIGERContext* context, const uint8_t* data, size_t blocks)
{
    const box_set& set = boxes();
    for (; blocks; blocks--, data += 64) compress(context->state, data, 3 + int(context->four_passes & 1), set);
}

void start(QEL_TIGERContext* context, uint32_t four_passes)
{
    *context = { .state = { start_state[0], start_state[1], start_state[2] }, .four_passes = four_passes };
}

void finish(uint8_t* digest, size_t size, QEL_TIGERContext* context)
{
    // The context's count covers only processed blocks, so the bytes still in the buffer are added
    // here.
    const uint64_t bits = context->bits + context->pending * 8;
    size_t used = context->pending;
    context->buffer[used++] = 0x01;
    memset(context->buffer + used, 0, 64 - used);
    // The length needs the last 8 bytes. With 55 bytes pending, the 0x01 makes 56 and one block is
    // enough; with 56 it makes 57, and the length goes into another block.
    if (used > 56) {
        process(context, context->buffer, 1);
        memset(context->buffer, 0, 56);
    }
    digests::store<endian::little>(context->buffer + 56, bits);
    process(context, context->buffer, 1);
    digests::hand_out<endian::little>(digest, size, context);
}

} // namespace

void QEL_3TIGERInit(QEL_TIGERContext* target) { start(target, 0); }
void QEL_4TIGERInit(QEL_TIGERContext* target) { start(target, 1); }
void QEL_TIGER128Final(uint8_t* digest, QEL_TIGERContext* source) { finish(digest, 16, source); }
void QEL_TIGER160Final(uint8_t* digest, QEL_TIGERContext* source) { finish(digest, 20, source); }
void QEL_TIGER192Final(uint8_t* digest, QEL_TIGERContext* source) { finish(digest, 24, source); }

void QEL_TIGERUpdate(QEL_TIGERContext* target, const void* data, size_t size)
{
    if (!size) return;
    auto* bytes = static_cast<const uint8_t*>(data);
    if (target->pending) {
        const size_t part = std::min(size, size_t(64 - target->pending));
        memcpy(target->buffer + target->pending, bytes, part);
        target->pending += uint32_t(part);
        if (target->pending < 64) return;
        process(target, target->buffer, 1);
        target->bits += 512;
        bytes += part;
        size -= part;
    }
    // With nothing pending, 150 bytes give two blocks, 1024 bits and 22 bytes left over. If
    // filling the buffer used up the input, no block runs here, and pending goes back to 0.
    process(target, bytes, size / 64);
    target->bits += size / 64 * 512;
    target->pending = uint32_t(size % 64);
    memcpy(target->buffer, bytes + size / 64 * 64, target->pending);
}
