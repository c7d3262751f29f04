/* RIPEMD-128, -160, -256 and -320.

   All of them bring a block through two lines of rounds, of four words (128, 256) or five (160, 320). The short ones start both lines from one
   state and add up what comes out; the double ones keep a state for each line, and the lines exchange a word after every round. */
#include <utility>

#include "ext/hash/hash.h"
#include "ext/standard/digests/blocks.h"

using std::endian;

namespace {

constexpr uint8_t order[2][5][16] = {
    {
        { 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15 },
        { 7, 4, 13, 1, 10, 6, 15, 3, 12, 0, 9, 5, 2, 14, 11, 8 },
        { 3, 10, 14, 4, 9, 15, 8, 1, 2, 7, 0, 6, 13, 11, 5, 12 },
        { 1, 9, 11, 10, 0, 8, 12, 4, 13, 3, 7, 15, 14, 5, 6, 2 },
        { 4, 0, 5, 9, 7, 12, 2, 10, 14, 1, 3, 8, 11, 6, 15, 13 },
    },
    {
        { 5, 14, 7, 0, 9, 2, 11, 4, 13, 6, 15, 8, 1, 10, 3, 12 },
        { 6, 11, 3, 7, 0, 13, 5, 10, 14, 15, 8, 12, 4, 9, 1, 2 },
        { 15, 5, 1, 3, 7, 14, 6, 9, 11, 8, 12, 2, 10, 0, 4, 13 },
        { 8, 6, 4, 1, 3, 11, 15, 0, 5, 12, 2, 13, 9, 7, 10, 14 },
        { 12, 15, 10, 4, 1, 5, 8, 7, 6, 2, 13, 14, 0, 3, 9, 11 },
    },
};
constexpr uint8_t rotations[2][5][16] = {
    {
        { 11, 14, 15, 12, 5, 8, 7, 9, 11, 13, 14, 15, 6, 7, 9, 8 },
        { 7, 6, 8, 13, 11, 9, 7, 15, 7, 12, 15, 9, 11, 7, 13, 12 },
        { 11, 13, 6, 7, 14, 9, 13, 15, 14, 8, 13, 6, 5, 12, 7, 5 },
        { 11, 12, 14, 15, 14, 15, 9, 8, 9, 14, 5, 6, 8, 6, 5, 12 },
        { 9, 15, 5, 11, 6, 8, 13, 12, 5, 12, 13, 14, 11, 8, 5, 6 },
    },
    {
        { 8, 9, 9, 11, 13, 15, 15, 5, 7, 7, 8, 11, 14, 14, 12, 6 },
        { 9, 13, 15, 7, 12, 8, 9, 11, 7, 7, 12, 7, 6, 15, 13, 11 },
        { 9, 7, 15, 11, 8, 6, 6, 14, 12, 13, 5, 14, 13, 13, 7, 5 },
        { 15, 5, 8, 11, 14, 14, 6, 14, 6, 9, 12, 9, 12, 5, 15, 8 },
        { 8, 5, 12, 9, 12, 5, 14, 6, 8, 13, 6, 5, 15, 13, 11, 11 },
    },
};
constexpr uint32_t left_constants[5] = { 0, 0x5a827999, 0x6ed9eba1, 0x8f1bbcdc, 0xa953fd4e };
constexpr uint32_t right_constants[5] = { 0x50a28be6, 0x5c4dd124, 0x6d703ef3, 0x7a6d76e9, 0 };

template <int Kind> uint32_t mix(uint32_t b, uint32_t c, uint32_t d)
{
    if constexpr (Kind == 0) return b ^ c ^ d;
    if constexpr (Kind == 1) return d ^ (b & (c ^ d));
    if constexpr (Kind == 2) return (b | ~c) ^ d;
    if constexpr (Kind == 3) return c ^ (d & (b ^ c));
    return b ^ (c | ~d);
}

/// The right line (1) goes through the functions backwards, and its last round has no constant.
template <int Line, int Round, int Words> [[gnu::always_inline]] inline void run_round(uint32_t* state, const uint32_t (&words)[16])
{
    constexpr uint32_t constant = Line == 0 ? left_constants[Round] : Round == Words - 1 ? 0 : right_constants[Round];
    uint32_t &a = state[0], &b = state[1], &c = state[2], &d = state[3], &e = state[Words - 1];
#pragma GCC unroll 16
    for (int step = 0; step < 16; step++) {
        uint32_t sum = a + mix<(Line == 0 ? Round : Words - 1 - Round)>(b, c, d) + words[order[Line][Round][step]] + constant;
        sum = std::rotl(sum, rotations[Line][Round][step]);
        if constexpr (Words == 5) {
            sum += e;
            a = e;
            e = d;
            d = std::rotl(c, 10);
        } else {
            a = d;
            d = c;
        }
        c = b;
        b = sum;
    }
}

constexpr int exchanged[2][5] = { { 0, 1, 2, 3, 0 }, { 1, 3, 0, 2, 4 } };

template <int Words, bool Double, int... Rounds>
void run_rounds(uint32_t* left, uint32_t* right, const uint32_t (&words)[16], std::integer_sequence<int, Rounds...>)
{
    auto run = [&]<int Round>(std::integral_constant<int, Round>) {
        run_round<0, Round, Words>(left, words);
        run_round<1, Round, Words>(right, words);
        constexpr int word = exchanged[Words - 4][Round];
        if (Double) std::swap(left[word], right[word]);
    };
    (run(std::integral_constant<int, Rounds>()), ...);
}

template <int Words, bool Double, typename Context> void process(Context* context, const uint8_t* data, size_t blocks)
{
    uint32_t* sums = context->state;
    for (; blocks; blocks--, data += 64) {
        uint32_t words[16], left[Words], right[Words];
        for (int i = 0; i < 16; i++) words[i] = digests::load<endian::little, uint32_t>(data + i * 4);
        memcpy(left, sums, sizeof left);
        memcpy(right, Double ? sums + Words : sums, sizeof right);
        run_rounds<Words, Double>(left, right, words, std::make_integer_sequence<int, Words>());
        if constexpr (Double) {
            for (int i = 0; i < Words; i++) {
                sums[i] += left[i];
                sums[Words + i] += right[i];
            }
        } else {
            uint32_t before[Words];
            memcpy(before, sums, sizeof before);
            for (int i = 0; i < Words; i++) sums[i] = before[(i + 1) % Words] + left[(i + 2) % Words] + right[(i + 3) % Words];
        }
    }
}

} // namespace

#define START_128 0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476
#define START_160 START_128, 0xc3d2e1f0
#define START_256 START_128, 0x76543210, 0xfedcba98, 0x89abcdef, 0x01234567
#define START_320 START_160, 0x76543210, 0xfedcba98, 0x89abcdef, 0x01234567, 0x3c2d1e0f

#define ALGORITHM(bits, words, is_double)                                                                                \
    void QEL_RIPEMD##bits##Init(QEL_RIPEMD##bits##Context* target) { *target = { .state = { START_##bits } }; }          \
    void QEL_RIPEMD##bits##Update(QEL_RIPEMD##bits##Context* target, const void* data, size_t size)                      \
    {                                                                                                                    \
        digests::feed<process<words, is_double, QEL_RIPEMD##bits##Context>>(target, data, size);                         \
    }                                                                                                                    \
    void QEL_RIPEMD##bits##Final(uint8_t* digest, QEL_RIPEMD##bits##Context* source)                                     \
    {                                                                                                                    \
        digests::finish<process<words, is_double, QEL_RIPEMD##bits##Context>, endian::little>(digest, bits / 8, source); \
    }
ALGORITHM(128, 4, false)
ALGORITHM(160, 5, false)
ALGORITHM(256, 4, true)
ALGORITHM(320, 5, true)
