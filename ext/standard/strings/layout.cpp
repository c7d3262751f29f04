/* Strings byte by byte, word by word, and laid out for people. */
#include <algorithm>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/function.h"
#include "Vorn/base/characters.h"
#include "Vorn/base/smart_str.h"
#include "ext/standard/random/random.h"
#include "ext/standard/strings/characters.h"
#include "ext/standard/strings/strings.h"

namespace {

using text = std::string_view;

// Script functions that transform, count, split, pad and break up strings. They work on single
// bytes, so a multi-byte character counts as several. Most stand alone and build a new string, or
// hand back the given one, held once more, if there is nothing to do; bad arguments raise an error
// and leave no result. The Hebrew part is the exception: hebrev has reorder write the whole text
// backwards into a buffer, then takes lines from the end of it to bring them back into order.
int64_t ord(vorn_string* character) { return static_cast<unsigned char>(character->val[0]); }
// Masking wraps any number into a byte: 256 gives byte 0 and -1 gives byte 255. The string comes
// from a shared table and is not allocated.
vorn_string* chr(int64_t codepoint) { return vorn_one_char_string[codepoint & 255]; }

vorn_string* str_rot13(vorn_string* string)
{
    vorn_string* result = vorn_string_init(string->val, string->len, false);
    for (size_t i = 0; i < result->len; i++) {
        char& byte = result->val[i];
        // Folds upper case onto lower case for the test alone; the shift is applied to the
        // original byte, so case survives: "N" becomes "A".
        const char letter = byte | 0x20;
        if (letter >= 'a' && letter <= 'z') byte = char(letter < 'n' ? byte + 13 : byte - 13);
    }
    return result;
}

vorn_string* str_shuffle(vorn_string* string)
{
    vorn_string* result = vorn_string_init(string->val, string->len, false);
    // Swaps each position, from the last down to the second, with a random one at or before it.
    // The position itself must be in the range, or no byte could stay in place. Strings of up to
    // one byte skip the loop.
    for (size_t i = result->len; i-- > 1;) std::swap(result->val[i], result->val[qel_mt_rand_range(0, int64_t(i))]);
    return result;
}

// Modes 0 to 2 give an array of counts by byte value: all, those present, those absent. Modes 3
// and 4 give a string of the bytes present or absent. For "aab" mode 1 gives 97 => 2 and 98 => 1,
// and mode 3 gives "ab".
void count_chars(text string, int64_t mode, qval* return_value)
{
    if (mode < 0 || mode > 4) return vorn_argument_value_error(2, "must be between 0 and 4 (inclusive)");
    int64_t counts[256] = {};
    // The cast matters where char is signed: bytes from 0x80 on would give a negative index.
    for (char byte : string) counts[static_cast<unsigned char>(byte)]++;
    if (mode >= 3) {
        char bytes[256];
        size_t length = 0;
        for (int byte = 0; byte < 256; byte++)
            if ((counts[byte] != 0) == (mode == 3)) bytes[length++] = char(byte);
        return qval_set_bytes(return_value, bytes, length);
    }
    qval_set_new_array(return_value, 256);
    for (int byte = 0; byte < 256; byte++) {
        // Mode 0 lets everything through. Otherwise a byte is skipped unless its presence matches
        // the mode.
        if (mode && (counts[byte] != 0) != (mode == 1)) continue;
        qval count;
        qval_set_int(&count, counts[byte]);
        vorn_hash_index_add_new(return_value->arr, uint64_t(byte), &count);
    }
}

// Format 0 gives the number of words, 1 a list of them, 2 the words keyed by their offset in the
// string.
void str_word_count(text string, int64_t format, std::optional<text> characters, qval* return_value)
{
    if (format < 0 || format > 2) return vorn_argument_value_error(2, "must be a valid format value");
    byte_set extra;
    if (characters) qel_charmask(characters->data(), characters->size(), &extra);
    auto is_in_word = [&](char byte) { return characters::is(byte, characters::letter) || extra[byte] || byte == '\'' || byte == '-'; };
    size_t at = 0, end = string.size();
    // One leading apostrophe or hyphen is not part of a word unless the caller listed it; at the
    // end this goes for the hyphen alone. In "-foo's bar-" the words are "foo's" at 1 and "bar" at
    // 7.
    if (end && (string[0] == '\'' || string[0] == '-') && !extra[string[0]]) at++;
    if (end > at && string[end - 1] == '-' && !extra['-']) end--;
    int64_t count = 0;
    if (format) qval_set_new_array(return_value, 8);
    while (at < end) {
        const size_t start = at;
        while (at < end && is_in_word(string[at])) at++;
        // No word starts here, so one byte is skipped; otherwise the loop would stand still.
        if (at == start) {
            at++;
            continue;
        }
        count++;
        if (!format) continue;
        qval word;
        qval_set_bytes(&word, string.data() + start, at - start);
        // Both kinds of key rise from word to word, so none is added twice.
        vorn_hash_index_add_new(return_value->arr, format == 1 ? uint64_t(count - 1) : start, &word);
    }
    if (!format) qval_set_int(return_value, count);
}

// Raises the error itself, for argument 2, so a caller must have its length in second place and
// just return null.
bool is_good_length(int64_t length)
{
    if (length < 1) vorn_argument_value_error(2, "must be greater than 0");
    return length >= 1;
}

vorn_array* str_split(vorn_string* string, int64_t length)
{
    if (!is_good_length(length)) return nullptr;
    // Capping the size at the string's length keeps the sum from overflowing. An empty string has
    // size 0 and gets a count of 1 without the division. "abcde" by 2 gives (5 + 1) / 2 = 3
    // pieces.
    const size_t size = uint64_t(length) < string->len ? size_t(length) : string->len, count = size ? (string->len + size - 1) / size : 1;
    // More pieces than an array can hold are its own fatal error.
    vorn_array* pieces = vorn_new_packed_array(uint32_t(std::min<size_t>(count, UINT32_MAX)));
    // The whole string is the only piece and is held, not copied. This covers the empty string
    // too, which gives one empty piece.
    if (count == 1) {
        qval_set_string(vorn_packed_next(pieces), vorn_string_hold(string));
        return pieces;
    }
    for (size_t at = 0; at < string->len; at += size) qval_set_bytes(vorn_packed_next(pieces), string->val + at, std::min(size, string->len - at));
    return pieces;
}

vorn_string* chunk_split(text string, int64_t length, text separator)
{
    if (!is_good_length(length)) return nullptr;
    // The cap of one more than the string's length avoids overflow and still yields a single
    // chunk. An empty string counts as one chunk, so it gives just the separator.
    const size_t size = std::min(size_t(length), string.size() + 1), chunks = std::max<size_t>((string.size() + size - 1) / size, 1);
    vorn_string* result = vorn_string_safe_alloc(chunks, separator.size(), string.size());
    char* to = result->val;
    for (size_t i = 0; i < chunks; i++) {
        // The last chunk may be shorter and still gets its separator: "abcde" by 2 with "|" gives
        // "ab|cd|e|".
        const text chunk = string.substr(i * size, size);
        to = static_cast<char*>(mempcpy(to, chunk.data(), chunk.size()));
        to = static_cast<char*>(mempcpy(to, separator.data(), separator.size()));
    }
    *to = 0;
    return result;
}

/// The pattern over and over, from its first byte on.
char* fill(char* to, size_t count, text pattern)
{
    // The pattern must not be empty, since the loop below divides by its size. Returns the end of
    // what was written.
    if (pattern.size() == 1) return static_cast<char*>(memset(to, pattern[0], count)) + count;
    for (size_t i = 0; i < count; i++) *to++ = pattern[i % pattern.size()];
    return to;
}

vorn_string* str_pad(vorn_string* string, int64_t length, text pad_string, std::optional<int64_t> pad_type)
{
    // The range check below relies on left being the lowest value and both the highest.
    enum { left, right, both };
    // Comes before the other checks, so a bad pad string or type goes unnoticed when there is
    // nothing to pad.
    if (length < 0 || uint64_t(length) <= string->len) return vorn_string_hold(string);
    const int64_t side = pad_type.value_or(right);
    if (pad_string.empty()) {
        vorn_argument_value_error(3, "must be a non-empty string");
        return nullptr;
    }
    if (side < left || side > both) {
        vorn_argument_value_error(4, "must be STR_PAD_LEFT, STR_PAD_RIGHT, or STR_PAD_BOTH");
        return nullptr;
    }
    // With an odd number missing, the right side gets the extra byte. "abc" padded to 8 with "xy"
    // on both sides has 5 missing, 2 before and 3 after: "xyabcxyx".
    const size_t missing = size_t(length) - string->len, before = side == left ? missing : side == both ? missing / 2 : 0;
    vorn_string* result = vorn_string_safe_alloc(1, string->len, missing);
    char* to = fill(result->val, before, pad_string);
    to = static_cast<char*>(mempcpy(to, string->val, string->len));
    *fill(to, missing - before, pad_string) = 0;
    return result;
}

vorn_string* nl2br(vorn_string* string, bool use_xhtml)
{
    const text mark = use_xhtml ? "<br />" : "<br>";
    smart_str result = {};
    const char *at = string->val, *copied = at, *end = at + string->len;
    while (at < end) {
        if (*at != '\n' && *at != '\r') {
            at++;
            continue;
        }
        smart_str_appendl(&result, copied, size_t(at - copied));
        smart_str_appendl(&result, mark.data(), mark.size());
        // The mark goes in front of the line break, which itself stays in the text and is copied
        // with the next run.
        copied = at;
        const char first = *at++;
        // Two different newline bytes in a row are one line break and get one mark; two equal ones
        // are two breaks.
        if (at < end && (*at == '\n' || *at == '\r') && *at != first) at++;
    }
    // Nothing was appended, so there was no line break and the string can be returned as it is.
    if (!result.s) return vorn_string_hold(string);
    smart_str_appendl(&result, copied, size_t(end - copied));
    return smart_str_extract(&result);
}

// --- Hebrew in ISO-8859-8, from reading order to the order on the screen

bool is_hebrew(char byte) { return static_cast<unsigned char>(byte) >= 224 && static_cast<unsigned char>(byte) <= 250; }
using ascii::is_blank;
bool is_newline(char byte) { return byte == '\n' || byte == '\r'; }
bool is_punctuation(char byte) { return characters::is(byte, characters::punctuation); }

char mirrored(char byte)
{
    constexpr text pairs = "()[]{}<>\\/";
    const size_t which = pairs.find(byte);
    // Partners stand side by side at an even and an odd index, so flipping the lowest bit finds
    // the other one. New pairs must keep to that.
    return which == pairs.npos ? byte : pairs[which ^ 1];
}

/// Writes blocks of Hebrew and other text alternately from the end of `to` backwards: Hebrew turns round, the rest keeps its order.
void reorder(text string, char* to)
{
    // The string must not be empty, as its first byte decides the kind of the first block. `to`
    // needs room for as many bytes as the string has.
    char* out = to + string.size();
    bool hebrew = is_hebrew(string[0]);
    for (size_t start = 0, end; start < string.size(); start = end, hebrew = !hebrew) {
        // The first byte of a block belongs to it without a test, so each round moves on by at
        // least one byte.
        end = start + 1;
        auto belongs = [&](char byte) {
            return hebrew ? is_hebrew(byte) || is_blank(byte) || is_punctuation(byte) || byte == '\n' : !is_hebrew(byte) && byte != '\n';
        };
        while (end < string.size() && belongs(string[end])) end++;
        if (hebrew) {
            for (size_t i = start; i < end; i++) *--out = mirrored(string[i]);
            continue;
        }
        // Blanks and punctuation at the end of other text are handed to the Hebrew block that
        // follows, apart from "/" and "-". In "abc (" before Hebrew, the block keeps "abc".
        auto goes_on = [&](char byte) { return is_blank(byte) || (is_punctuation(byte) && byte != '/' && byte != '-'); };
        while (end - 1 > start && goes_on(string[end - 1])) end--;
        // Read from its end and written backwards, the block comes out in its original order.
        for (size_t i = end; i > start; i--) *--out = string[i - 1];
    }
}

vorn_string* hebrev(text string, int64_t max_chars_per_line)
{
    // reorder reads the first byte, so empty text must not reach it.
    if (string.empty()) return vorn_empty_string;
    auto* reordered = static_cast<char*>(_safe_emalloc(1, string.size(), 1));
    reorder(string, reordered);
    // The same size as the text, since lines are only moved and a blank is replaced by a newline,
    // never added to.
    vorn_string* result = vorn_string_alloc(string.size(), false);
    char* to = result->val;
    // The first line of the text stands last.
    for (int64_t end = int64_t(string.size()) - 1, start = end; end >= 0; end = start = start - 1) {
        int64_t taken = 0;
        // Walks back to a newline, or by max_chars_per_line bytes; 0 means no limit.
        while (start > 0 && (!max_chars_per_line || taken < max_chars_per_line)) {
            start--;
            taken++;
            if (!is_newline(reordered[start])) continue;
            while (start > 0 && is_newline(reordered[start - 1])) start--;
            break;
        }
        if (max_chars_per_line > 0 && taken == max_chars_per_line) {
            // Words are not cut.
            int64_t gap = start;
            while (gap <= end && !is_blank(reordered[gap]) && !is_newline(reordered[gap])) gap++;
            // The line moves its start forward to the first gap, leaving the cut word to the next
            // round. If the line has no gap, the start stays where it is.
            if (gap <= end) start = gap;
        }
        // The blank at the break turns into the newline that ends this line.
        if (is_blank(reordered[start])) reordered[start] = '\n';
        int64_t first = start;
        while (first <= end && is_newline(reordered[first])) first++;
        to = std::copy(reordered + first, reordered + end + 1, to);
        // The newlines stood in front of the line in the reversed buffer and are written behind it
        // here.
        to = std::copy(reordered + start, reordered + first, to);
    }
    *to = 0;
    _efree(reordered);
    return result;
}

} // namespace

// The errors above name arguments by position, such as 3 and 4 for the padding, so the order of
// parameters here must match them.
extern constexpr vorn_function_entry layout_functions[] = {
    fn<"ord(string $character): int", ord>,
    fn<"chr(int $codepoint): string", chr>,
    fn<"str_rot13(string $string): string", str_rot13>,
    fn<"str_shuffle(string $string): string", str_shuffle>,
    fn<"count_chars(string $string, int $mode = 0): array|string", count_chars>,
    fn<"str_word_count(string $string, int $format = 0, ?string $characters = null): array|int", str_word_count>,
    fn<"str_split(string $string, int $length = 1): array", str_split>,
    fn<"chunk_split(string $string, int $length = 76, string $separator = \"\\r\\n\"): string", chunk_split>,
    fn<"str_pad(string $string, int $length, string $pad_string = \" \", int $pad_type = STR_PAD_RIGHT): string", str_pad>,
    fn<"nl2br(string $string, bool $use_xhtml = true): string", nl2br>,
    fn<"hebrev(string $string, int $max_chars_per_line = 0): string", hebrev>,
    {},
};
