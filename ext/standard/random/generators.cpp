/* The generators that are fast and predictable: the combined congruential one, and MT19937 with its script functions.

   The order of outputs for a seed is relied on, so every function below says how many it takes: one for ranges up to 2^32 values, two for wider
   ones, and again as many for each draw that would favour some values. */
#include <sys/time.h>
#include <time.h>
#include <unistd.h>

#include <array>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/constants.h"
#include "Vorn/api/function.h"
#include "Vorn/api/parse.h"
#include "Vorn/base/convert.h"
#include "ext/standard/random/random.h"

namespace {

// --- The combined congruential generator, seeded once in a process

struct {
    int32_t s1, s2;
    bool seeded;
} lcg;

int32_t shifted_microseconds(const timeval& time) { return int32_t(uint32_t(time.tv_usec) << 11); }

void seed_lcg()
{
    timeval time;
    lcg.s1 = gettimeofday(&time, nullptr) == 0 ? int32_t(time.tv_sec) ^ shifted_microseconds(time) : 1;
    lcg.s2 = getpid();
    if (gettimeofday(&time, nullptr) == 0) lcg.s2 ^= shifted_microseconds(time);
    lcg.seeded = true;
}

/// multiplier * state % modulus without leaving 32 bits.
void advance(int32_t& state, int32_t quotient, int32_t multiplier, int32_t remainder, int32_t modulus)
{
    const int32_t q = state / quotient;
    state = multiplier * (state - quotient * q) - remainder * q;
    if (state < 0) state += modulus;
}

// --- MT19937

constexpr uint32_t state_size = 624, middle = 397;
enum { MT_RAND_MT19937 = 0, MT_RAND_QEL = 1 };

struct {
    std::array<uint32_t, state_size> words;
    uint32_t next; // position of the next output
    bool seeded;
    int64_t mode;
} twister;

void reload()
{
    auto& words = twister.words;
    for (uint32_t i = 0; i < state_size; i++) {
        const uint32_t following = words[(i + 1) % state_size], mixed = (words[i] & 0x80000000) | (following & 0x7FFFFFFF);
        const uint32_t selector = twister.mode == MT_RAND_QEL ? words[i] : following;
        words[i] = words[(i + middle) % state_size] ^ (mixed >> 1) ^ (selector & 1 ? 0x9908B0DF : 0);
    }
    twister.next = 0;
}

uint32_t automatic_seed() { return uint32_t(time(nullptr) * getpid()) ^ uint32_t(int64_t(1000000.0 * qel_combined_lcg())); }

template <class Word> Word draw()
{
    if constexpr (sizeof(Word) == 4)
        return qel_mt_rand();
    else {
        const uint64_t high = qel_mt_rand();
        return high << 32 | qel_mt_rand();
    }
}

/// Uniform in [0, maximum]. What lies beyond the last whole multiple of the range is drawn again.
template <class Word> Word draw_up_to(Word maximum)
{
    Word result = draw<Word>();
    if (maximum == Word(-1)) return result;
    const Word size = maximum + 1;
    if ((size & maximum) == 0) return result & maximum;
    const Word limit = Word(-2) - Word(-1) % size;
    while (result > limit) result = draw<Word>();
    return result % size;
}

// --- Script functions

void mt_srand(std::optional<int64_t> seed, std::optional<int64_t> mode)
{
    twister.mode = mode == MT_RAND_QEL ? MT_RAND_QEL : MT_RAND_MT19937;
    qel_mt_srand(seed ? uint32_t(*seed) : automatic_seed());
}

/// Without arguments any number, with two one between them. `Swaps`: in either order.
template <bool Swaps> void mt_rand(vorn_execute_data* frame, qval* return_value)
{
    const uint32_t count = vorn_frame_num_args(frame);
    if (!count) return qval_set_int(return_value, qel_mt_rand() >> 1);
    int64_t min, max;
    const qval *first = vorn_frame_variable(frame, 0), *second = vorn_frame_variable(frame, 1);
    if (count == 2 && first->type == QVAL_TYPE_LONG && second->type == QVAL_TYPE_LONG) [[likely]] {
        min = first->lval;
        max = second->lval;
    } else if (vorn_parse_parameters(count, "ll", &min, &max) != 0)
        return;
    if (max < min) {
        if (!Swaps) return vorn_argument_value_error(2, "must be greater than or equal to argument #1 ($min)");
        std::swap(min, max);
    }
    qval_set_int(return_value, qel_mt_rand_common(min, max));
}

int64_t mt_getrandmax() { return INT32_MAX; }

} // namespace

double qel_combined_lcg()
{
    if (!lcg.seeded) seed_lcg();
    advance(lcg.s1, 53668, 40014, 12211, 2147483563);
    advance(lcg.s2, 52774, 40692, 3791, 2147483399);
    int32_t difference = int32_t(uint32_t(lcg.s1) - uint32_t(lcg.s2));
    if (difference < 1) difference += 2147483562;
    return difference * 4.656613e-10;
}

void qel_mt_srand(uint32_t seed)
{
    auto& words = twister.words;
    words[0] = seed;
    for (uint32_t i = 1; i < state_size; i++) words[i] = 1812433253 * (words[i - 1] ^ (words[i - 1] >> 30)) + i;
    reload();
    twister.seeded = true;
}

uint32_t qel_mt_rand()
{
    if (!twister.seeded) [[unlikely]]
        qel_mt_srand(automatic_seed());
    if (twister.next == state_size) reload();
    uint32_t word = twister.words[twister.next++];
    word ^= word >> 11;
    word ^= word << 7 & 0x9D2C5680;
    word ^= word << 15 & 0xEFC60000;
    return word ^ word >> 18;
}

int64_t qel_mt_rand_range(int64_t min, int64_t max)
{
    const uint64_t span = uint64_t(max) - uint64_t(min), offset = span > UINT32_MAX ? draw_up_to(span) : draw_up_to(uint32_t(span));
    return int64_t(uint64_t(min) + offset);
}

int64_t qel_mt_rand_common(int64_t min, int64_t max)
{
    if (twister.mode == MT_RAND_MT19937) return qel_mt_rand_range(min, max);
    const double fraction = (qel_mt_rand() >> 1) * 0x1p-31, size = double(max) - double(min) + 1.0;
    return int64_t(uint64_t(min) + uint64_t(vorn_dval_to_lval(size * fraction)));
}

void qel_srand(uint32_t seed) { qel_mt_srand(seed); }
uint32_t qel_rand() { return qel_mt_rand(); }

int mt_rand_minit(int, int module_number)
{
    static constexpr constant_row constants[] = { { "MT_RAND_MT19937", MT_RAND_MT19937 }, { "MT_RAND_QEL", MT_RAND_QEL } };
    register_constants(constants, module_number);
    return 0;
}

/// Neither the seed nor the mode of one request reaches the next.
int mt_rand_rshutdown(int, int)
{
    twister.seeded = false;
    twister.mode = MT_RAND_MT19937;
    return 0;
}

extern constexpr vorn_function_entry random_functions[] = {
    fn<"lcg_value(): float", qel_combined_lcg>,
    fn<"mt_srand(int $seed = ?, int $mode = MT_RAND_MT19937): void", mt_srand>,
    fn<"srand(int $seed = ?, int $mode = MT_RAND_MT19937): void", mt_srand>,
    raw<"mt_rand(int $min = ?, int $max = ?): int", mt_rand<false>>, // none or two: a count that no signature tells
    raw<"rand(int $min = ?, int $max = ?): int", mt_rand<true>>,
    fn<"mt_getrandmax(): int", mt_getrandmax>,
    fn<"getrandmax(): int", mt_getrandmax>,
    {},
};
