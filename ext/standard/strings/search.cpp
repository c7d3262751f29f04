/* Finding bytes in strings, counting them, and comparing parts of strings. */
#include <emmintrin.h>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/function.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/operators.h"
#include "Vorn/base/owned.h"
#include "ext/standard/strings/characters.h"
#include "ext/standard/strings/strings.h"

namespace {

using text = std::string_view;

// Finds, counts and compares bytes within strings, mainly for the script functions in the table at
// the end. A position search checks its offset, runs a raw search between two pointers and has
// position_in turn the pointer found into an index; the strstr kin use part to cut out a new
// string instead. Searches that ignore case lower the needle once and the haystack in growing,
// overlapping pieces. A null pointer or an empty optional stands for no match, and also for a
// return after throwing.
constexpr char outside[] = "must be contained in argument #1 ($haystack)";

const char* find(const char* start, const char* end, text needle)
{
    if (needle.size() == 1) return static_cast<const char*>(memchr(start, needle[0], size_t(end - start)));
    return vorn_memnstr(start, needle.data(), needle.size(), end);
}

/// Some bytes in lower case, for as long as this lives on a normal way out.
struct lower_case_piece {
    // Up to 512 bytes stay inside the object. Longer pieces go to the heap, and the destructor
    // tells the two apart by the pointer.
    char small[512];
    char* bytes;
    lower_case_piece(const char* source, size_t length)
        : bytes(length <= sizeof small ? small : static_cast<char*>(_emalloc(length)))
    {
        memcpy(bytes, source, length);
        qel_strtolower(bytes, length);
    }
    // A copy would share the heap block and free it twice, or point into the other object's array.
    lower_case_piece(const lower_case_piece&) = delete;
    ~lower_case_piece()
    {
        if (bytes != small) _efree(bytes);
    }
};

/// Lower case is made piece by piece, each twice as long: what lies far behind the first occurrence costs nothing.
const char* find_in_any_case(const char* start, const char* end, vorn_string* needle)
{
    const string_ref wanted(qel_string_tolower(needle));
    // A match may cross the end of a piece, so neighbouring pieces share one byte less than the
    // needle has. For 5 bytes the overlap is 4 and the first piece has 520 bytes; the next starts
    // at 516, where a match that did not fit the first is found whole. The test keeps an empty
    // needle from wrapping around.
    const size_t overlap = needle->len ? needle->len - 1 : 0;
    for (size_t length = 512 + 2 * overlap;; length *= 2) {
        length = std::min(length, size_t(end - start));
        const lower_case_piece piece(start, length);
        // Lowering case in place keeps the length, so a position in the piece is also one in the
        // original bytes.
        if (const char* found = find(piece.bytes, piece.bytes + length, view(wanted))) return start + (found - piece.bytes);
        if (length == size_t(end - start)) return nullptr;
        // A piece that was not cut down to the rest is longer than twice the overlap, so start
        // moves forward.
        start += length - overlap;
    }
}

// --- strstr and its kin

vorn_string* part(const vorn_string* haystack, const char* found, bool before)
{
    if (!found) return nullptr;
    const char *start = haystack->val, *end = start + haystack->len;
    // The match itself belongs to the second part: "user@host" with "@" gives "user" or "@host".
    return before ? vorn_string_init_fast(start, size_t(found - start)) : vorn_string_init_fast(found, size_t(end - found));
}

vorn_string* strstr_of_script(vorn_string* haystack, text needle, bool before_needle)
{
    return part(haystack, find(haystack->val, haystack->val + haystack->len, needle), before_needle);
}

vorn_string* stristr(vorn_string* haystack, vorn_string* needle, bool before_needle)
{
    return part(haystack, find_in_any_case(haystack->val, haystack->val + haystack->len, needle), before_needle);
}

bool str_contains(text haystack, text needle) { return find(haystack.data(), haystack.data() + haystack.size(), needle) != nullptr; }
bool str_starts_with(text haystack, text needle) { return haystack.starts_with(needle); }
bool str_ends_with(text haystack, text needle) { return haystack.ends_with(needle); }

vorn_string* strrchr_of_script(vorn_string* haystack, vorn_string* needle)
{
    // Just the first byte of the needle counts: "/home/user" with "/x" gives "/user".
    return part(haystack, static_cast<const char*>(memrchr(haystack->val, needle->val[0], haystack->len)), false);
}

vorn_string* strpbrk_of_script(vorn_string* string, vorn_string* characters)
{
    if (!characters->len) {
        vorn_argument_value_error(2, "must be a non-empty string");
        return nullptr;
    }
    const char* end = string->val + string->len;
    // The span of unlisted bytes ends at the first listed one; if it reaches the end, there is
    // none.
    const char* found = string->val + qel_strcspn(string->val, characters->val, end, characters->val + characters->len);
    return part(string, found == end ? nullptr : found, false);
}

// --- Spans

/// How far the bytes go on being in the list, or not in it.
template <bool InList> size_t span(const char* bytes, const char* list, const char* end, const char* list_end)
{
    const char* at = bytes;
    // For a single listed byte a direct comparison spares filling the table.
    if (list_end - list == 1) {
        while (at < end && (*at == *list) == InList) at++;
        return size_t(at - bytes);
    }
    byte_set set;
    // An empty list leaves the table empty: strspn then gives 0 and strcspn the whole length.
    for (; list < list_end; list++) set.has[static_cast<unsigned char>(*list)] = true;
    while (at < end && set[*at] == InList) at++;
    return size_t(at - bytes);
}

template <bool InList> int64_t span_of_script(text string, text characters, int64_t offset, std::optional<int64_t> length)
{
    const auto size = int64_t(string.size());
    // An offset of -3 in "hello" becomes 2, and one before the start becomes 0. Unlike in
    // resolve_offset, nothing is thrown: an offset behind the end gives 0.
    if (offset < 0) offset = offset < -size ? 0 : size + offset;
    if (offset > size) return 0;
    int64_t wanted = size - offset;
    // A negative length leaves out bytes at the end: with 10 bytes, offset 2 and length -3, the
    // span covers at most 8 - 3 = 5.
    if (length) wanted = *length < 0 ? wanted + *length : std::min(*length, wanted);
    if (wanted <= 0) return 0;
    const char* start = string.data() + offset;
    return int64_t(span<InList>(start, characters.data(), start + wanted, characters.data() + characters.size()));
}

// --- Positions

using position = std::optional<int64_t>;

/// Negative offsets count from the end. False after throwing.
bool resolve_offset(int64_t* offset, size_t length)
{
    // For 5 bytes, -2 becomes 3 and -6 is refused. An offset equal to the length is accepted and
    // leaves an empty range.
    if (*offset < 0) *offset += int64_t(length);
    if (*offset >= 0 && *offset <= int64_t(length)) return true;
    vorn_argument_value_error(3, outside);
    return false;
}

// The position counts from the start of the haystack, even if the search began at an offset.
position position_in(const vorn_string* haystack, const char* found) { return found ? position(found - haystack->val) : std::nullopt; }

position strpos(vorn_string* haystack, text needle, int64_t offset)
{
    if (!resolve_offset(&offset, haystack->len)) return {};
    return position_in(haystack, find(haystack->val + offset, haystack->val + haystack->len, needle));
}
position stripos(vorn_string* haystack, vorn_string* needle, int64_t offset)
{
    if (!resolve_offset(&offset, haystack->len)) return {};
    return position_in(haystack, find_in_any_case(haystack->val + offset, haystack->val + haystack->len, needle));
}

/// Where the last occurrence may lie. A negative offset says where it begins at the latest, counted from the end. False after throwing.
bool find_window(size_t length, size_t needle_length, int64_t offset, size_t* start, size_t* end)
{
    // Negating as unsigned also works for INT64_MIN. With 11 bytes, a needle of 5 and offset -6,
    // the window ends at 11 - 6 + 5 = 10, so a match may begin at 5 but not at 6. With offset -5
    // the distance does not exceed the needle, and the window reaches the end of the string.
    const uint64_t distance = offset < 0 ? -uint64_t(offset) : uint64_t(offset);
    if (distance > length) {
        vorn_argument_value_error(3, outside);
        return false;
    }
    *start = offset < 0 ? 0 : distance;
    *end = offset < 0 && distance > needle_length ? length - distance + needle_length : length;
    return true;
}

const char* find_last(const char* start, const char* end, text needle)
{
    if (needle.size() == 1) return static_cast<const char*>(memrchr(start, needle[0], size_t(end - start)));
    return vorn_memnrstr(start, needle.data(), needle.size(), end);
}
/// As find_in_any_case, from the end.
const char* find_last_in_any_case(const char* start, const char* end, vorn_string* needle)
{
    const string_ref wanted(qel_string_tolower(needle));
    const size_t overlap = needle->len ? needle->len - 1 : 0;
    for (size_t length = 512 + 2 * overlap;; length *= 2) {
        length = std::min(length, size_t(end - start));
        const lower_case_piece piece(end - length, length);
        // The piece ends where the unsearched bytes end, so its place in the original is counted
        // from end - length.
        if (const char* found = find_last(piece.bytes, piece.bytes + length, view(wanted))) return end - length + (found - piece.bytes);
        if (length == size_t(end - start)) return nullptr;
        // The next piece takes in the first bytes of this one again, so a match across the border
        // is found whole.
        end -= length - overlap;
    }
}

position strrpos(vorn_string* haystack, text needle, int64_t offset)
{
    size_t start, end;
    if (!find_window(haystack->len, needle.size(), offset, &start, &end)) return {};
    return position_in(haystack, find_last(haystack->val + start, haystack->val + end, needle));
}
position strripos(vorn_string* haystack, vorn_string* needle, int64_t offset)
{
    size_t start, end;
    if (!find_window(haystack->len, needle->len, offset, &start, &end)) return {};
    return position_in(haystack, find_last_in_any_case(haystack->val + start, haystack->val + end, needle));
}

int64_t count_byte(const char* at, const char* end, char byte)
{
    int64_t count = 0;
    const __m128i wanted = _mm_set1_epi8(byte), none = _mm_setzero_si128();
    while (end - at >= 16) {
        __m128i counts = none; // sixteen, up to 255 each
        // A batch has at most 255 rounds, as a counter could overflow in the next. Of 5000 bytes
        // the first batch takes 4080 and the second 912; the last 8 are left to the plain loop.
        for (const char* last = at + std::min<ptrdiff_t>(end - at, 16 * 255) - 16; at <= last; at += 16)
            counts = _mm_sub_epi8(counts, _mm_cmpeq_epi8(_mm_loadu_si128(reinterpret_cast<const __m128i*>(at)), wanted));
        // Equal bytes compare as -1, so subtracting them counted up. The sum of absolute
        // differences from zero adds the sixteen counters into two 64-bit halves, which are then
        // joined.
        const __m128i sums = _mm_sad_epu8(counts, none);
        count += _mm_cvtsi128_si64(sums) + _mm_cvtsi128_si64(_mm_unpackhi_epi64(sums, sums));
    }
    for (; at < end; at++) count += *at == byte;
    return count;
}

std::optional<int64_t> substr_count(text haystack, text needle, int64_t offset, std::optional<int64_t> length)
{
    // With an empty needle the loop below would not move on after a match.
    if (needle.empty()) {
        vorn_argument_value_error(2, "cannot be empty");
        return {};
    }
    if (!resolve_offset(&offset, haystack.size())) return {};
    const int64_t left = int64_t(haystack.size()) - offset;
    int64_t wanted = length.value_or(left);
    // A negative length leaves out bytes at the end: with 6 bytes left, -2 gives 4, while -7 and 7
    // are both refused.
    if (wanted < 0) wanted += left;
    if (wanted < 0 || wanted > left) {
        vorn_argument_value_error(4, outside);
        return {};
    }
    const char *at = haystack.data() + offset, *end = at + wanted;
    if (needle.size() == 1) return count_byte(at, end, needle[0]);
    int64_t count = 0;
    while ((at = find(at, end, needle))) {
        // The search goes on behind the match, so occurrences do not overlap: "aa" counts once in
        // "aaa".
        at += needle.size();
        count++;
    }
    return count;
}

int64_t substr_compare(text haystack, text needle, int64_t offset, std::optional<int64_t> length, bool case_insensitive)
{
    // This comes before the offset is looked at, so a length of 0 gives 0, meaning equal, even for
    // an offset out of range.
    if (length && *length <= 0) {
        if (*length < 0) vorn_argument_value_error(4, "must be greater than or equal to 0");
        return 0;
    }
    const auto size = int64_t(haystack.size());
    // An offset too far before the start becomes 0, while one behind the end is refused below.
    if (offset < 0) offset = offset < -size ? 0 : size + offset;
    if (offset > size) {
        vorn_argument_value_error(3, outside);
        return 0;
    }
    haystack.remove_prefix(size_t(offset));
    // The haystack has already lost the bytes before the offset. Without a length the longer side
    // sets the limit, so neither side is cut and a difference in length still counts.
    const size_t most = length ? size_t(*length) : std::max(needle.size(), haystack.size());
    return (case_insensitive ? vorn_binary_strncasecmp_l : vorn_binary_strncmp)(haystack.data(), haystack.size(), needle.data(), needle.size(), most);
}

} // namespace

char* qel_stristr(char* haystack, char* needle, size_t haystack_length, size_t needle_length)
{
    // Both buffers of the caller are changed, so they have to be writable, and the result points
    // into the lowered haystack.
    qel_strtolower(haystack, haystack_length);
    qel_strtolower(needle, needle_length);
    return const_cast<char*>(vorn_memnstr(haystack, needle, needle_length, haystack + haystack_length));
}
// The end of the bytes comes after the start of the list, not right after the start of the bytes;
// callers have to keep to this order.
size_t qel_strspn(const char* bytes, const char* list, const char* end, const char* list_end) { return span<true>(bytes, list, end, list_end); }
size_t qel_strcspn(const char* bytes, const char* list, const char* end, const char* list_end) { return span<false>(bytes, list, end, list_end); }

// strstr and strchr share one function, while strspn and strcspn are two instances of one
// template.
extern constexpr vorn_function_entry search_functions[] = {
    fn<"strstr(string $haystack, string $needle, bool $before_needle = false): string|false", strstr_of_script>,
    fn<"strchr(string $haystack, string $needle, bool $before_needle = false): string|false", strstr_of_script>,
    fn<"stristr(string $haystack, string $needle, bool $before_needle = false): string|false", stristr>,
    fn<"str_contains(string $haystack, string $needle): bool", str_contains>,
    fn<"str_starts_with(string $haystack, string $needle): bool", str_starts_with>,
    fn<"str_ends_with(string $haystack, string $needle): bool", str_ends_with>,
    fn<"strspn(string $string, string $characters, int $offset = 0, ?int $length = null): int", span_of_script<true>>,
    fn<"strcspn(string $string, string $characters, int $offset = 0, ?int $length = null): int", span_of_script<false>>,
    fn<"strpos(string $haystack, string $needle, int $offset = 0): int|false", strpos>,
    fn<"stripos(string $haystack, string $needle, int $offset = 0): int|false", stripos>,
    fn<"strrpos(string $haystack, string $needle, int $offset = 0): int|false", strrpos>,
    fn<"strripos(string $haystack, string $needle, int $offset = 0): int|false", strripos>,
    fn<"strrchr(string $haystack, string $needle): string|false", strrchr_of_script>,
    fn<"strpbrk(string $string, string $characters): string|false", strpbrk_of_script>,
    fn<"substr_count(string $haystack, string $needle, int $offset = 0, ?int $length = null): int", substr_count>,
    fn<"substr_compare(string $haystack, string $needle, int $offset, ?int $length = null, bool $case_insensitive = false): int", substr_compare>,
    {},
};
