/* How strings compare in people's eyes: natural order, likeness, edit distance, sound. */
#include <algorithm>

#include "Vorn/api/function.h"
#include "Vorn/base/convert.h"
#include "ext/standard/strings/characters.h"
#include "ext/standard/strings/strings.h"

namespace {

using text = std::string_view;

// --- Natural order

struct natural_cursor {
    const char *at, *end;
    char byte() const { return at < end ? *at : 0; }
    bool on_digit() const { return byte() >= '0' && byte() <= '9'; }
    void skip_spaces()
    {
        while (characters::is(byte(), characters::space)) at++;
    }
    void skip_leading_zeros()
    {
        while (end - at > 1 && at[0] == '0' && at[1] >= '0' && at[1] <= '9') at++;
    }
};

int order(unsigned char a, unsigned char b) { return a < b ? -1 : a > b; }

/// Two runs of digits. Numbers go by their length first. Fractions, which begin with a zero, go by their first different digit.
int compare_digits(natural_cursor& a, natural_cursor& b)
{
    const bool is_fraction = a.byte() == '0' || b.byte() == '0';
    int first_difference = 0;
    for (;; a.at++, b.at++) {
        const bool a_goes_on = a.on_digit(), b_goes_on = b.on_digit();
        if (!a_goes_on && !b_goes_on) return first_difference;
        if (a_goes_on != b_goes_on) return a_goes_on ? 1 : -1;
        if (!first_difference) first_difference = order(static_cast<unsigned char>(a.byte()), static_cast<unsigned char>(b.byte()));
        if (is_fraction && first_difference) return first_difference;
    }
}

int compare_ends(const natural_cursor& a, const natural_cursor& b) { return int(a.at < a.end) - int(b.at < b.end); }

} // namespace

int strnatcmp_ex(const char* a_bytes, size_t a_length, const char* b_bytes, size_t b_length, int fold_case)
{
    if (!a_length || !b_length) return int(a_length != 0) - int(b_length != 0);
    natural_cursor a = { a_bytes, a_bytes + a_length }, b = { b_bytes, b_bytes + b_length };
    a.skip_leading_zeros();
    b.skip_leading_zeros();
    for (;;) {
        a.skip_spaces();
        b.skip_spaces();
        if (a.on_digit() && b.on_digit()) {
            if (const int result = compare_digits(a, b)) return result;
            if (a.at == a.end || b.at == b.end) return compare_ends(a, b);
        }
        char first = a.byte(), second = b.byte();
        if (fold_case) {
            first = characters::to_upper(first);
            second = characters::to_upper(second);
        }
        if (first != second) return order(static_cast<unsigned char>(first), static_cast<unsigned char>(second));
        a.at++;
        b.at++;
        if (a.at >= a.end || b.at >= b.end) return compare_ends(a, b);
    }
}

int string_natural_compare_function_ex(qval* result, qval* a, qval* b, bool fold_case)
{
    // Both are held: the second conversion can run script code, which may assign to a variable that the first string is from.
    vorn_string *first = qval_get_string(a), *second = qval_get_string(b);
    qval_set_int(result, strnatcmp_ex(first->val, first->len, second->val, second->len, fold_case));
    vorn_string_release(first);
    vorn_string_release(second);
    return 0;
}
int string_natural_compare_function(qval* result, qval* a, qval* b) { return string_natural_compare_function_ex(result, a, b, false); }
int string_natural_case_compare_function(qval* result, qval* a, qval* b) { return string_natural_compare_function_ex(result, a, b, true); }

// --- Likeness

namespace {

/// A part that two texts have in common: where it ends, and its length.
struct common_part {
    size_t a_end = 0, b_end = 0, length = 0;
};

/// The longest one, and among those the first in a, then in b. None is longer than `limit`. `row` holds, for each place of b, how long a part ends
/// there and at the current place of a.
common_part longest_common_part(text a, text b, size_t limit, size_t* row)
{
    common_part longest;
    std::fill_n(row, b.size(), 0);
    for (size_t i = 0; i < a.size(); i++) {
        size_t before = 0; // what the row had one place to the left
        for (size_t j = 0; j < b.size(); j++) {
            const size_t length = a[i] == b[j] ? before + 1 : 0;
            before = row[j];
            row[j] = length;
            if (length <= longest.length) continue;
            longest = { i + 1, j + 1, length };
            if (length == limit) return longest;
        }
    }
    return longest;
}

size_t count_similar(text a, text b, size_t limit, size_t* row)
{
    size_t similar = 0;
    while (limit && !a.empty() && !b.empty()) {
        const common_part part = longest_common_part(a, b, limit, row);
        if (!part.length) break;
        // In front of it nothing is as long, or that would have been the first.
        similar += part.length + count_similar(a.substr(0, part.a_end - part.length), b.substr(0, part.b_end - part.length), part.length - 1, row);
        a.remove_prefix(part.a_end);
        b.remove_prefix(part.b_end);
        limit = part.length;
    }
    return similar;
}

} // namespace

size_t qel_similar_char(const char* a, size_t a_length, const char* b, size_t b_length)
{
    auto* row = static_cast<size_t*>(_safe_emalloc(b_length, sizeof(size_t), 0));
    const size_t similar = count_similar({ a, a_length }, { b, b_length }, std::min(a_length, b_length), row);
    _efree(row);
    return similar;
}

namespace {

int64_t similar_text(text string1, text string2, reference percent)
{
    const size_t similar = qel_similar_char(string1.data(), string1.size(), string2.data(), string2.size()), total = string1.size() + string2.size();
    if (percent) percent.set(total ? double(similar) * 2 * 100 / double(total) : 0.0);
    return int64_t(similar);
}

template <bool FoldCase> int64_t natural_compare(text string1, text string2)
{
    return strnatcmp_ex(string1.data(), string1.size(), string2.data(), string2.size(), FoldCase);
}

// --- Edit distance

/// The distance when each change costs 1, for 64 bytes of `a` at once. What the table of distances holds is kept as steps: a bit for each place of
/// `a` where the distance rises towards the next one, and a bit where it falls.
int64_t count_changes(text a, text b)
{
    struct steps {
        uint64_t up, down;
    };
    const size_t words = (a.size() + 63) / 64;
    auto* places = static_cast<uint64_t*>(_ecalloc(256 * words, sizeof(uint64_t))); // of each byte in `a`
    auto* column = static_cast<steps*>(_safe_emalloc(words, sizeof(steps), 0));
    for (size_t i = 0; i < a.size(); i++) places[static_cast<unsigned char>(a[i]) * words + i / 64] |= 1ull << i % 64;
    for (size_t i = 0; i < words; i++) column[i] = { ~0ull, 0 };
    auto distance = int64_t(a.size());
    for (const char byte : b) {
        // What comes in from the word before: whether the distance above it rises or falls from column to column.
        uint64_t rises = 1, falls = 0;
        for (size_t i = 0; i < words; i++) {
            const uint64_t same = places[static_cast<unsigned char>(byte) * words + i], last = i + 1 == words ? (a.size() - 1) % 64 : 63;
            const auto [up, down] = column[i];
            const uint64_t vertical = same | down, equal = same | falls, horizontal = (((equal & up) + up) ^ up) | equal;
            uint64_t rising = down | ~(horizontal | up), falling = up & horizontal;
            const uint64_t next_rises = rising >> last & 1, next_falls = falling >> last & 1;
            rising = rising << 1 | rises;
            falling = falling << 1 | falls;
            column[i] = { falling | ~(vertical | rising), rising & vertical };
            rises = next_rises;
            falls = next_falls;
        }
        distance += int64_t(rises) - int64_t(falls);
    }
    _efree(column);
    _efree(places);
    return distance;
}

/// Costs are any integers: sums wrap around.
int64_t levenshtein(text string1, text string2, int64_t insertion_cost, int64_t replacement_cost, int64_t deletion_cost)
{
    const uint64_t insertion = uint64_t(insertion_cost), replacement = uint64_t(replacement_cost), deletion = uint64_t(deletion_cost);
    if (string1.empty()) return int64_t(string2.size() * insertion);
    if (string2.empty()) return int64_t(string1.size() * deletion);
    if (insertion == 1 && replacement == 1 && deletion == 1)
        return string1.size() < string2.size() ? count_changes(string1, string2) : count_changes(string2, string1);
    const size_t columns = string2.size() + 1;
    auto* row = static_cast<int64_t*>(_safe_emalloc(columns, sizeof(int64_t), 0));
    for (size_t i = 0; i < columns; i++) row[i] = int64_t(i * insertion);
    for (const char byte : string1) {
        int64_t diagonal = row[0];
        row[0] = int64_t(uint64_t(diagonal) + deletion);
        for (size_t i = 1; i < columns; i++) {
            const auto replaced = int64_t(uint64_t(diagonal) + (byte == string2[i - 1] ? 0 : replacement));
            const auto deleted = int64_t(uint64_t(row[i]) + deletion), inserted = int64_t(uint64_t(row[i - 1]) + insertion);
            diagonal = row[i];
            row[i] = std::min({ replaced, deleted, inserted });
        }
    }
    const int64_t result = row[columns - 1];
    _efree(row);
    return result;
}

// --- Sound

vorn_string* soundex(text string)
{
    constexpr char codes[] = "01230120022455012623010202"; // of A to Z; 0: none
    vorn_string* result = vorn_string_init(VORN_LITERAL("0000"), false);
    char last = 0;
    size_t length = 0;
    for (char byte : string) {
        byte = characters::to_upper(byte);
        if (byte < 'A' || byte > 'Z') continue;
        const char code = codes[byte - 'A'];
        if (!length)
            result->val[length++] = byte;
        else if (code != last && code != '0')
            result->val[length++] = code;
        last = code;
        if (length == 4) break;
    }
    return result;
}

} // namespace

extern constexpr vorn_function_entry similarity_functions[] = {
    fn<"similar_text(string $string1, string $string2, &$percent = null): int", similar_text>,
    fn<"strnatcmp(string $string1, string $string2): int", natural_compare<false>>,
    fn<"strnatcasecmp(string $string1, string $string2): int", natural_compare<true>>,
    fn<"levenshtein(string $string1, string $string2, int $insertion_cost = 1, int $replacement_cost = 1, int $deletion_cost = 1): int", levenshtein>,
    fn<"soundex(string $string): string", soundex>,
    {},
};
