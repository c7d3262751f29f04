/* The two schemes built on DES: the traditional one (two characters of salt, eight of the password count) and the extended one ("_", a
   count of encryptions, a longer salt, passwords of any length).

   DES as published, with one change: the salt swaps bits between the halves of each expanded half-block. Blocks and keys are numbers
   whose highest bit is the first one of the published tables. */
#include <string.h>

#include <array>

#include "ext/standard/passwords/crypt.h"

namespace {

constexpr uint8_t initial_permutation[64]
    = { 58, 50, 42, 34, 26, 18, 10, 2, 60, 52, 44, 36, 28, 20, 12, 4, 62, 54, 46, 38, 30, 22, 14, 6, 64, 56, 48, 40, 32, 24, 16, 8, //
          57, 49, 41, 33, 25, 17, 9, 1, 59, 51, 43, 35, 27, 19, 11, 3, 61, 53, 45, 37, 29, 21, 13, 5, 63, 55, 47, 39, 31, 23, 15, 7 };
constexpr uint8_t permuted_choice_1[56] = { 57, 49, 41, 33, 25, 17, 9, 1, 58, 50, 42, 34, 26, 18, 10, 2, 59, 51, 43, 35, 27, 19, 11, 3, 60, 52, 44,
    36, 63, 55, 47, 39, 31, 23, 15, 7, 62, 54, 46, 38, 30, 22, 14, 6, 61, 53, 45, 37, 29, 21, 13, 5, 28, 20, 12, 4 };
constexpr uint8_t permuted_choice_2[48] = { 14, 17, 11, 24, 1, 5, 3, 28, 15, 6, 21, 10, 23, 19, 12, 4, 26, 8, 16, 7, 27, 20, 13, 2, //
    41, 52, 31, 37, 47, 55, 30, 40, 51, 45, 33, 48, 44, 49, 39, 56, 34, 53, 46, 42, 50, 36, 29, 32 };
constexpr uint8_t box_permutation[32]
    = { 16, 7, 20, 21, 29, 12, 28, 17, 1, 15, 23, 26, 5, 18, 31, 10, 2, 8, 24, 14, 32, 27, 3, 9, 19, 13, 30, 6, 22, 11, 4, 25 };
constexpr uint8_t key_rotations[16] = { 1, 1, 2, 2, 2, 2, 2, 2, 1, 2, 2, 2, 2, 2, 2, 1 };
constexpr uint8_t boxes[8][64] = {
    { 14, 4, 13, 1, 2, 15, 11, 8, 3, 10, 6, 12, 5, 9, 0, 7, 0, 15, 7, 4, 14, 2, 13, 1, 10, 6, 12, 11, 9, 5, 3, 8, //
        4, 1, 14, 8, 13, 6, 2, 11, 15, 12, 9, 7, 3, 10, 5, 0, 15, 12, 8, 2, 4, 9, 1, 7, 5, 11, 3, 14, 10, 0, 6, 13 },
    { 15, 1, 8, 14, 6, 11, 3, 4, 9, 7, 2, 13, 12, 0, 5, 10, 3, 13, 4, 7, 15, 2, 8, 14, 12, 0, 1, 10, 6, 9, 11, 5, //
        0, 14, 7, 11, 10, 4, 13, 1, 5, 8, 12, 6, 9, 3, 2, 15, 13, 8, 10, 1, 3, 15, 4, 2, 11, 6, 7, 12, 0, 5, 14, 9 },
    { 10, 0, 9, 14, 6, 3, 15, 5, 1, 13, 12, 7, 11, 4, 2, 8, 13, 7, 0, 9, 3, 4, 6, 10, 2, 8, 5, 14, 12, 11, 15, 1, //
        13, 6, 4, 9, 8, 15, 3, 0, 11, 1, 2, 12, 5, 10, 14, 7, 1, 10, 13, 0, 6, 9, 8, 7, 4, 15, 14, 3, 11, 5, 2, 12 },
    { 7, 13, 14, 3, 0, 6, 9, 10, 1, 2, 8, 5, 11, 12, 4, 15, 13, 8, 11, 5, 6, 15, 0, 3, 4, 7, 2, 12, 1, 10, 14, 9, //
        10, 6, 9, 0, 12, 11, 7, 13, 15, 1, 3, 14, 5, 2, 8, 4, 3, 15, 0, 6, 10, 1, 13, 8, 9, 4, 5, 11, 12, 7, 2, 14 },
    { 2, 12, 4, 1, 7, 10, 11, 6, 8, 5, 3, 15, 13, 0, 14, 9, 14, 11, 2, 12, 4, 7, 13, 1, 5, 0, 15, 10, 3, 9, 8, 6, //
        4, 2, 1, 11, 10, 13, 7, 8, 15, 9, 12, 5, 6, 3, 0, 14, 11, 8, 12, 7, 1, 14, 2, 13, 6, 15, 0, 9, 10, 4, 5, 3 },
    { 12, 1, 10, 15, 9, 2, 6, 8, 0, 13, 3, 4, 14, 7, 5, 11, 10, 15, 4, 2, 7, 12, 9, 5, 6, 1, 13, 14, 0, 11, 3, 8, //
        9, 14, 15, 5, 2, 8, 12, 3, 7, 0, 4, 10, 1, 13, 11, 6, 4, 3, 2, 12, 9, 5, 15, 10, 11, 14, 1, 7, 6, 0, 8, 13 },
    { 4, 11, 2, 14, 15, 0, 8, 13, 3, 12, 9, 7, 5, 10, 6, 1, 13, 0, 11, 7, 4, 9, 1, 10, 14, 3, 5, 12, 2, 15, 8, 6, //
        1, 4, 11, 13, 12, 3, 7, 14, 10, 15, 6, 8, 0, 5, 9, 2, 6, 11, 13, 8, 1, 4, 10, 7, 9, 5, 0, 15, 14, 2, 3, 12 },
    { 13, 2, 8, 4, 6, 15, 11, 1, 10, 9, 3, 14, 5, 0, 12, 7, 1, 15, 13, 8, 10, 3, 7, 4, 12, 5, 6, 11, 0, 14, 9, 2, //
        7, 11, 4, 1, 9, 12, 14, 2, 0, 6, 10, 13, 15, 3, 5, 8, 2, 1, 14, 7, 4, 10, 8, 13, 15, 12, 9, 0, 3, 5, 6, 11 },
};

/// Bit number table[i] of `value`, counted from 1 at its highest bit, becomes bit i of the result.
template <size_t Count> constexpr uint64_t permute(uint64_t value, int width, const uint8_t (&table)[Count])
{
    uint64_t result = 0;
    for (uint8_t from : table) result = result << 1 | (value >> (width - from) & 1);
    return result;
}

constexpr uint64_t undo_initial_permutation(uint64_t value)
{
    uint64_t result = 0;
    for (int i = 0; i < 64; i++) result |= (value >> (63 - i) & 1) << (64 - initial_permutation[i]);
    return result;
}

/// What each box adds to a half-block for each of its inputs.
constexpr auto permuted_boxes = [] {
    std::array<std::array<uint32_t, 64>, 8> result{};
    for (int box = 0; box < 8; box++)
        for (int input = 0; input < 64; input++) {
            const int row = (input >> 4 & 2) | (input & 1), column = input >> 1 & 15;
            result[box][input] = uint32_t(permute(uint64_t(boxes[box][row * 16 + column]) << (28 - 4 * box), 32, box_permutation));
        }
    return result;
}();

uint32_t scramble(uint32_t half, uint64_t key, uint32_t salt)
{
    const uint32_t turned = half >> 1 | half << 31;
    const uint64_t ring = uint64_t(turned) << 32 | turned; // groups of six bits overlap, also across the ends
    uint32_t high = 0, low = 0;
    for (int group = 0; group < 4; group++) {
        high = high << 6 | (ring >> (58 - 4 * group) & 63);
        low = low << 6 | (ring >> (42 - 4 * group) & 63);
    }
    const uint32_t swapped = (high ^ low) & salt;
    high ^= swapped ^ uint32_t(key >> 24);
    low ^= swapped ^ uint32_t(key & 0xFFFFFF);
    uint32_t result = 0;
    for (int box = 0; box < 4; box++) {
        result |= permuted_boxes[box][high >> (18 - 6 * box) & 63];
        result |= permuted_boxes[box + 4][low >> (18 - 6 * box) & 63];
    }
    return result;
}

void crypt_des_set_key(crypt_des_state* state, uint64_t raw_key)
{
    constexpr uint32_t half = 0xFFFFFFF;
    const uint64_t chosen = permute(raw_key, 64, permuted_choice_1);
    uint32_t left = uint32_t(chosen >> 28), right = uint32_t(chosen) & half;
    for (int round = 0; round < 16; round++) {
        const int by = key_rotations[round];
        left = (left << by | left >> (28 - by)) & half;
        right = (right << by | right >> (28 - by)) & half;
        state->round_keys[round] = permute(uint64_t(left) << 28 | right, 56, permuted_choice_2);
    }
}

void crypt_des_set_salt(crypt_des_state* state, uint32_t salt)
{
    state->salt = 0;
    for (int i = 0; i < 24; i++) state->salt |= (salt >> i & 1) << (23 - i);
}

/// Encrypts a block `count` times in a row.
uint64_t crypt_des_run(const crypt_des_state* state, uint64_t block, uint32_t count)
{
    const uint64_t start = permute(block, 64, initial_permutation);
    uint32_t left = uint32_t(start >> 32), right = uint32_t(start);
    while (count--) { // between two encryptions the outer permutations cancel out
        for (uint64_t key : state->round_keys) {
            const uint32_t next = left ^ scramble(right, key, state->salt);
            left = right;
            right = next;
        }
        std::swap(left, right);
    }
    return undo_initial_permutation(uint64_t(left) << 32 | right);
}

/// Up to eight bytes of the password, each without its highest bit: DES ignores the lowest one of a key's bytes.
uint64_t next_key_part(const char*& password)
{
    uint64_t part = 0;
    for (int i = 0; i < 8; i++) part = part << 8 | uint8_t((*password ? *password++ : 0) << 1);
    return part;
}

/// Four digits, the lowest first; -1 when one is none.
int32_t read_number(const char* text)
{
    int32_t number = 0;
    for (int i = 0; i < 4; i++) {
        const int digit = crypt_digit_value(text[i]);
        if (digit < 0) return -1;
        number |= digit << (6 * i);
    }
    return number;
}

} // namespace

const char* crypt_des(const char* password, const char* setting, crypt_des_state* state)
{
    uint32_t count = 25;
    int32_t salt;
    size_t prefix = 2;
    uint64_t key = next_key_part(password);
    crypt_des_set_key(state, key);
    if (setting[0] == '_') {
        const int32_t given = read_number(setting + 1);
        if (given <= 0 || (salt = read_number(setting + 5)) < 0) return nullptr;
        count = uint32_t(given);
        prefix = 9;
        while (*password) {
            key = crypt_des_run(state, key, 1); // still without salt
            key ^= next_key_part(password);
            crypt_des_set_key(state, key);
        }
    } else
        salt = crypt_digit_value(setting[0]) | crypt_digit_value(setting[1]) << 6;
    crypt_des_set_salt(state, uint32_t(salt));

    const uint64_t block = crypt_des_run(state, 0, count);
    char* end = state->output + prefix;
    memcpy(state->output, setting, prefix);
    for (int shift = 58; shift > 0; shift -= 6) *end++ = crypt_digits[block >> shift & 63];
    *end++ = crypt_digits[block << 2 & 63];
    *end = 0;
    return state->output;
}
