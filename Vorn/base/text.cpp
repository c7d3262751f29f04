/* ASCII letter case, 16 bytes at a time, the search for bytes in bytes, and the folder of a path. Nothing depends on the locale. */
#include <emmintrin.h>
#include <string.h>

#include <algorithm>

#include "Vorn/base/alloc.h"
#include "Vorn/base/convert.h"

namespace {

/// Whether it is one of the 26 letters from `First` on: "A" or "a".
template <char First> bool is_letter(char byte) { return byte >= First && byte < First + 26; }

/// All bits of the bytes that are such letters.
template <char First> __m128i letters(__m128i bytes)
{
    __m128i moved = _mm_add_epi8(bytes, _mm_set1_epi8(static_cast<char>(-128 - First)));
    return _mm_cmplt_epi8(moved, _mm_set1_epi8(-128 + 26));
}

template <char First> size_t first_letter(const char* bytes, size_t length)
{
    size_t i = 0;
    for (; i + 16 <= length; i += 16)
        if (int found = _mm_movemask_epi8(letters<First>(_mm_loadu_si128(reinterpret_cast<const __m128i*>(bytes + i)))))
            return i + static_cast<size_t>(__builtin_ctz(static_cast<unsigned>(found)));
    while (i < length && !is_letter<First>(bytes[i])) i++;
    return i;
}

/// Gives such letters the other case. The target may be the source.
template <char First> void convert(char* target, const char* source, size_t length)
{
    size_t i = 0;
    for (; i + 16 <= length; i += 16) {
        __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(source + i));
        __m128i difference = _mm_and_si128(letters<First>(bytes), _mm_set1_epi8(0x20));
        _mm_storeu_si128(reinterpret_cast<__m128i*>(target + i), _mm_xor_si128(bytes, difference));
    }
    for (; i < length; i++) target[i] = static_cast<char>(source[i] ^ (is_letter<First>(source[i]) ? 0x20 : 0));
}

template <char First> vorn_string* converted(vorn_string* string, bool persistent)
{
    size_t same = first_letter<First>(string->val, string->len);
    if (same == string->len) return vorn_string_hold(string);
    vorn_string* result = vorn_string_alloc(string->len, persistent);
    memcpy(result->val, string->val, same);
    convert<First>(result->val + same, string->val + same, string->len - same);
    result->val[string->len] = 0;
    return result;
}
} // namespace

char* vorn_str_tolower_copy(char* destination, const char* source, size_t length)
{
    convert<'A'>(destination, source, length);
    destination[length] = 0;
    return destination;
}
char* vorn_str_tolower_dup(const char* source, size_t length)
{
    return vorn_str_tolower_copy(static_cast<char*>(_emalloc(length + 1)), source, length);
}
void vorn_str_tolower(char* bytes, size_t length) { convert<'A'>(bytes, bytes, length); }
void vorn_str_toupper(char* bytes, size_t length) { convert<'a'>(bytes, bytes, length); }
char* vorn_str_tolower_dup_ex(const char* source, size_t length)
{
    return first_letter<'A'>(source, length) == length ? nullptr : vorn_str_tolower_dup(source, length);
}
vorn_string* vorn_string_tolower_ex(vorn_string* string, bool persistent) { return converted<'A'>(string, persistent); }
vorn_string* vorn_string_toupper(vorn_string* string) { return converted<'a'>(string, false); }

namespace {

/// Compares the first and the last byte of the needle at 16 places at once: several times as fast as memmem, but quadratic when many
/// places look right that are not. So it gives up in time.
struct substring_search {
    const char* needle;
    size_t size; // 2 or more
    __m128i first, last;
    size_t effort; // bytes that may still be compared in vain

    bool matches(const char* place)
    {
        if (size == 2 || memcmp(place + 1, needle + 1, size - 2) == 0) return true;
        effort -= effort < size ? effort : size;
        return false;
    }
    const char* look_at(const char* places, unsigned wanted)
    {
        __m128i starts = _mm_cmpeq_epi8(_mm_loadu_si128(reinterpret_cast<const __m128i*>(places)), first);
        __m128i ends = _mm_cmpeq_epi8(_mm_loadu_si128(reinterpret_cast<const __m128i*>(places + size - 1)), last);
        for (unsigned found = static_cast<unsigned>(_mm_movemask_epi8(_mm_and_si128(starts, ends))) & wanted; found; found &= found - 1)
            if (matches(places + __builtin_ctz(found))) return places + __builtin_ctz(found);
        return nullptr;
    }
};
} // namespace

const char* vorn_memnstr(const char* haystack, const char* needle, size_t needle_length, const char* end)
{
    size_t length = static_cast<size_t>(end - haystack);
    if (needle_length > length) return nullptr;
    if (needle_length < 2) return needle_length ? static_cast<const char*>(memchr(haystack, *needle, length)) : haystack;
    const char *at = haystack, *behind = end - needle_length + 1;
    char first = *needle, last = needle[needle_length - 1];
    substring_search search = { needle, needle_length, _mm_set1_epi8(first), _mm_set1_epi8(last), 4 * length + 4096 };
    if (behind - at < 16) {
        for (; at < behind; at++)
            if (*at == first && at[needle_length - 1] == last && search.matches(at)) return at;
        return nullptr;
    }
    for (; behind - at >= 16; at += 16) {
        if (const char* found = search.look_at(at, 0xFFFF)) return found;
        if (!search.effort) return static_cast<const char*>(memmem(at, static_cast<size_t>(end - at), needle, needle_length));
    }
    // The last 16 places, without those that are done.
    return at == behind ? nullptr : search.look_at(behind - 16, 0xFFFFu << (16 - (behind - at)) & 0xFFFF);
}
namespace {

/// Forwards in reversed copies, for texts that would take a comparison at nearly every place.
const char* find_last_in_copies(const char* haystack, size_t length, const char* needle, size_t needle_length)
{
    auto* copies = static_cast<char*>(_safe_emalloc(1, length, needle_length));
    char* reversed_needle = std::reverse_copy(haystack, haystack + length, copies);
    std::reverse_copy(needle, needle + needle_length, reversed_needle);
    const auto* found = static_cast<const char*>(memmem(copies, length, reversed_needle, needle_length));
    const char* place = found ? haystack + length - (found - copies) - needle_length : nullptr;
    _efree(copies);
    return place;
}
} // namespace

const char* vorn_memnrstr(const char* haystack, const char* needle, size_t needle_length, const char* end)
{
    if (needle_length == 0) return end;
    size_t length = static_cast<size_t>(end - haystack), effort = 4 * length + 4096;
    while (length >= needle_length) {
        const char* found = static_cast<const char*>(memrchr(haystack, *needle, length - needle_length + 1));
        if (!found || memcmp(found, needle, needle_length) == 0) return found;
        length = static_cast<size_t>(found - haystack) + needle_length - 1;
        if (effort < needle_length) return find_last_in_copies(haystack, length, needle, needle_length);
        effort -= needle_length;
    }
    return nullptr;
}
const char* vorn_memnstr_ex(const char* haystack, const char* needle, size_t needle_length, const char* end)
{
    return needle_length ? vorn_memnstr(haystack, needle, needle_length, end) : nullptr;
}
const char* vorn_memnrstr_ex(const char* haystack, const char* needle, size_t needle_length, const char* end)
{
    return needle_length ? vorn_memnrstr(haystack, needle, needle_length, end) : nullptr;
}

size_t vorn_dirname(char* path, size_t length)
{
    if (length == 0) return 0;
    size_t end = length;
    while (end > 0 && path[end - 1] == '/') end--;
    if (end == 0) {
        path[0] = '/';
        path[1] = '\0';
        return 1;
    }
    while (end > 0 && path[end - 1] != '/') end--;
    if (end == 0) {
        path[0] = '.';
        path[1] = '\0';
        return 1;
    }
    while (end > 1 && path[end - 1] == '/') end--;
    path[end] = '\0';
    return end;
}
