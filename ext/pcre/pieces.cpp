/* preg_split(), preg_grep() and preg_quote(). */
#include "Vorn/base/convert.h"
#include "Vorn/base/hash.h"
#include "ext/pcre/matching.h"
#include "ext/standard/arrays/elements.h"

using namespace regex;

// Cuts a subject at its matches, filters an array by a pattern, and escapes text for use inside a
// pattern. Splitting makes one walk and collects the text between matches; filtering starts a new
// search for each element and looks only at the first match. Both work on an entry that the caller
// holds, which the script functions do with a pattern object. Quoting uses no pattern at all.
void qel_pcre_split_impl(pcre_cache_entry* entry, vorn_string* subject, qval* return_value, int64_t limit, int64_t flags)
{
    qval_set_bool(return_value, false);
    const match_data data(entry);
    if (!data) return;
    const bool no_empty = flags & PREG_SPLIT_NO_EMPTY, with_offsets = flags & PREG_SPLIT_OFFSET_CAPTURE;
    vorn_array* pieces = vorn_new_packed_array(0);
    auto add = [&](size_t start, size_t end) {
        qval piece;
        if (with_offsets)
            offset_pair(&piece, subject->val, start, end);
        else
            qval_set_bytes(&piece, subject->val + start, end - start);
        vorn_array_append(pieces, &piece);
    };

    size_t start = 0;
    // 0 means no limit, like -1. With 1 there is no search, and the subject stays whole.
    if (limit == 0) limit = -1;
    if (limit == -1 || limit > 1) {
        search match(entry, subject, subject->val, subject->len, data);
        for (; match.found(); match.next()) {
            if (match.is_backwards()) match.error = PREG_INTERNAL_ERROR;
            if (match.error) break;
            // A match can start before the end of the last one (\K in a lookbehind); the piece is
            // then empty instead of having a negative length.
            const size_t end = match.start(0) > start ? match.start(0) : start;
            if (!no_empty || end > start) {
                add(start, end);
                // Counts the pieces still allowed, the rest included: with limit 2, "a,b,c" gives
                // "a", the limit falls to 1, and "b,c" is the rest. Delimiters do not count.
                if (limit > 0) limit--;
            }
            if (flags & PREG_SPLIT_DELIM_CAPTURE)
                for (unsigned i = 1; i < unsigned(match.groups); i++) {
                    const bool is_set = match.is_set(i);
                    if (is_set && (!no_empty || match.end(i) > match.start(i)))
                        add(match.start(i), match.end(i));
                    else if (!is_set && !no_empty)
                        with_offsets ? add(PCRE2_UNSET, PCRE2_UNSET) : add(0, 0);
                }
            start = match.end(0);
            if (limit == 1) break;
        }
        if (match.error) {
            pcre_globals.error_code = match.error;
            // The result is still the false set at the top.
            return vorn_array_release(pieces);
        }
    }
    // Nothing has been cut off the front, so the subject itself is shared instead of copied.
    if (start == 0 && !with_offsets && (!no_empty || subject->len)) {
        qval whole;
        qval_set_string(&whole, vorn_string_hold(subject));
        vorn_array_append(pieces, &whole);
    } else if (!no_empty || start < subject->len)
        add(start, subject->len);
    qval_set_array(return_value, pieces);
}

void qel_pcre_grep_impl(pcre_cache_entry* entry, qval* input, qval* return_value, int64_t flags)
{
    array_builder kept(uint32_t{ 0 });
    int error = PREG_NO_ERROR;
    for (auto [h, key, value] : followed_elements(input->arr)) {
        // Converting runs script code, which can match patterns as well: the block is taken afterwards, and the value held.
        qval element;
        qval_copy_deref(&element, value);
        vorn_string* text = qval_get_string(&element);
        if (!executor_globals.exception) {
            const match_data data(entry);
            if (data) {
                const search match(entry, text, text->val, text->len, data);
                error = match.error;
                // The original element is kept under its own key, not the string made from it.
                if (!error && match.found() != bool(flags & PREG_GREP_INVERT)) kept.put(h, key, &element);
            } else
                error = PREG_INTERNAL_ERROR;
        }
        vorn_string_release(text);
        qval_release(&element);
        // An error ends the loop, but the elements kept so far are still returned.
        if (error || executor_globals.exception) break;
    }
    pcre_globals.error_code = error;
    qval_set_array(return_value, kept.array);
}

namespace regex {

void preg_split(vorn_string* regex, vorn_string* subject, int64_t limit, int64_t flags, qval* return_value)
{
    const pattern pattern(regex);
    if (!pattern) return qval_set_bool(return_value, false);
    qel_pcre_split_impl(pattern.entry, subject, return_value, limit, flags);
}

void preg_grep(vorn_string* regex, qval* array, int64_t flags, qval* return_value)
{
    const pattern pattern(regex);
    if (!pattern) return qval_set_bool(return_value, false);
    make_still(array);
    qel_pcre_grep_impl(pattern.entry, array, return_value, flags);
}

vorn_string* preg_quote(vorn_string* text, vorn_string* delimiter)
{
    const bool has_delimiter = delimiter && delimiter->len;
    // strchr() also finds the closing zero of its list, so a zero byte must be excluded first.
    // Only the delimiter's first byte counts.
    auto is_special = [=](char c) { return c && (strchr(".\\+*?[^]$(){}=!<>|:-#", c) || (has_delimiter && c == *delimiter->val)); };
    size_t more = 0;
    // A special character grows by one byte, a zero byte by three, as it becomes \000. These
    // counts must match what the loop below writes: "a.b" needs one more.
    for (size_t i = 0; i < text->len; i++) more += is_special(text->val[i]) ? 1 : text->val[i] ? 0 : 3;
    if (!more) return vorn_string_hold(text);
    vorn_string* quoted = vorn_string_safe_alloc(1, text->len, more);
    char* out = quoted->val;
    for (size_t i = 0; i < text->len; i++) {
        const char c = text->val[i];
        if (!c) {
            memcpy(out, "\\000", 4);
            out += 4;
            continue;
        }
        if (is_special(c)) *out++ = '\\';
        *out++ = c;
    }
    *out = 0;
    return quoted;
}

} // namespace regex
