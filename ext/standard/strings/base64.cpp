/* Base64 with the standard alphabet (RFC 4648). Blocks go through vectors where the processor has them; the rest, and whatever is not
   plain alphabet, goes byte by byte. The results are the same. */
#include "ext/standard/strings/base64.h"

#include <immintrin.h>

#include "Vorn/api/function.h"

namespace {

constexpr char alphabet[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr int8_t blank = -1, invalid = -2;

constexpr auto values = [] {
    struct {
        int8_t of[256];
    } table;
    for (int8_t& value : table.of) value = invalid;
    for (const char c : { '\t', '\n', '\r', ' ' }) table.of[int(c)] = blank;
    for (int8_t i = 0; i < 64; i++) table.of[int(alphabet[i])] = i;
    return table;
}();

/// What is left of the input, and where the output goes.
struct cursors {
    const unsigned char *from, *end;
    char* to;
    size_t left() const { return size_t(end - from); }
};

// Tables for the vectors, one lane each.
using lane = const int8_t[16];
/// The bytes that each group of three gives to two pairs of characters.
alignas(16) constexpr lane spread = { 1, 0, 2, 1, 4, 3, 5, 4, 7, 6, 8, 7, 10, 9, 11, 10 };
/// From a value to its character, by range: a to z, 0 to 9, +, /, A to Z.
alignas(16) constexpr lane to_character = { 71, -4, -4, -4, -4, -4, -4, -4, -4, -4, -4, -19, -16, 65 };
/// And back, by the upper half of the character; / comes before +.
alignas(16) constexpr lane to_value = { 0, 16, 19, 4, -65, -65, -71, -71 };
/// A character is of the alphabet when the entries of its two halves have no bit in common.
alignas(16) constexpr lane by_low = { 21, 17, 17, 17, 17, 17, 17, 17, 17, 17, 19, 26, 27, 27, 27, 26 };
alignas(16) constexpr lane by_high = { 16, 16, 1, 2, 4, 8, 4, 8, 16, 16, 16, 16, 16, 16, 16, 16 };
alignas(16) constexpr lane byte_order = { 2, 1, 0, 6, 5, 4, 10, 9, 8, 14, 13, 12, -1, -1, -1, -1 };

#define TARGET "ssse3"
#define ENCODE encode_ssse3
#define DECODE decode_ssse3
#define VECTOR __m128i
#define OP(name) _mm_##name
#define BITS(name) _mm_##name##_si128
#define TABLE(name) _mm_load_si128(reinterpret_cast<const __m128i*>(name))
#define LANES 1
#include "ext/standard/strings/base64_blocks.inc"
#define TARGET "avx2"
#define ENCODE encode_avx2
#define DECODE decode_avx2
#define VECTOR __m256i
#define OP(name) _mm256_##name
#define BITS(name) _mm256_##name##_si256
#define TABLE(name) _mm256_broadcastsi128_si256(_mm_load_si128(reinterpret_cast<const __m128i*>(name)))
#define LANES 2
#include "ext/standard/strings/base64_blocks.inc"

using block_stage = void (*)(cursors&);
void no_blocks(cursors&) { }

template <block_stage Blocks> vorn_string* encode(const unsigned char* bytes, size_t length)
{
    vorn_string* result = vorn_string_safe_alloc((length + 2) / 3, 4, 0);
    cursors at = { bytes, bytes + length, result->val };
    Blocks(at);
    const auto put = [&](unsigned bits) { *at.to++ = alphabet[bits & 63]; };
    for (; at.left() > 2; at.from += 3) {
        put(at.from[0] >> 2);
        put(at.from[0] << 4 | at.from[1] >> 4);
        put(at.from[1] << 2 | at.from[2] >> 6);
        put(at.from[2]);
    }
    if (at.left()) {
        const unsigned second = at.left() > 1 ? at.from[1] : 0;
        put(at.from[0] >> 2);
        put(at.from[0] << 4 | second >> 4);
        if (at.left() > 1)
            put(second << 2);
        else
            *at.to++ = '=';
        *at.to++ = '=';
    }
    *at.to = 0;
    return result;
}

template <block_stage Blocks> vorn_string* decode(const unsigned char* text, size_t length, bool strict)
{
    vorn_string* result = vorn_string_alloc(length, false);
    cursors at = { text, text + length, result->val };
    Blocks(at);
    size_t count = 0, padding = 0; // the blocks were whole groups of four
    unsigned bits = 0;
    bool ok = true;
    for (; at.from < at.end && ok; at.from++) {
        if (*at.from == '=') {
            padding++;
            continue;
        }
        const int value = values.of[*at.from];
        if (value < 0) {
            ok = !strict || value == blank;
            continue;
        }
        ok = !strict || !padding;
        bits = bits << 6 | unsigned(value);
        if (const size_t position = count++ % 4) *at.to++ = char(bits >> (6 - position * 2));
    }
    if (strict && (count % 4 == 1 || padding > 2 || (padding && (count + padding) % 4))) ok = false;
    if (!ok) {
        vorn_string_free(result);
        return nullptr;
    }
    *at.to = 0;
    return vorn_string_resize(result, size_t(at.to - result->val));
}

} // namespace

vorn_string* qel_base64_encode_avx2(const unsigned char* bytes, size_t length) { return encode<encode_avx2>(bytes, length); }
vorn_string* qel_base64_encode_ssse3(const unsigned char* bytes, size_t length) { return encode<encode_ssse3>(bytes, length); }
vorn_string* qel_base64_encode(const unsigned char* bytes, size_t length)
{
    if (__builtin_cpu_supports("avx2")) return encode<encode_avx2>(bytes, length);
    return __builtin_cpu_supports("ssse3") ? encode<encode_ssse3>(bytes, length) : encode<no_blocks>(bytes, length);
}

vorn_string* qel_base64_decode_ex_avx2(const unsigned char* text, size_t length, bool strict) { return decode<decode_avx2>(text, length, strict); }
vorn_string* qel_base64_decode_ex_ssse3(const unsigned char* text, size_t length, bool strict) { return decode<decode_ssse3>(text, length, strict); }
vorn_string* qel_base64_decode_ex(const unsigned char* text, size_t length, bool strict)
{
    if (__builtin_cpu_supports("avx2")) return decode<decode_avx2>(text, length, strict);
    return __builtin_cpu_supports("ssse3") ? decode<decode_ssse3>(text, length, strict) : decode<no_blocks>(text, length, strict);
}

namespace {

vorn_string* encode_for_script(std::string_view text) { return qel_base64_encode(reinterpret_cast<const unsigned char*>(text.data()), text.size()); }
vorn_string* decode_for_script(std::string_view text, bool strict)
{
    return qel_base64_decode_ex(reinterpret_cast<const unsigned char*>(text.data()), text.size(), strict);
}

} // namespace

extern constexpr vorn_function_entry base64_functions[] = {
    fn<"base64_encode(string $string): string", encode_for_script>,
    fn<"base64_decode(string $string, bool $strict = false): string|false", decode_for_script>,
    {},
};
