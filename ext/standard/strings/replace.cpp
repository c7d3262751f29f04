/* Replacing bytes and substrings: str_replace, str_ireplace and strtr.

   Traps: values become strings by script code (__toString, error handlers), which may throw and may change variables that the given arrays
   hold by reference. So every string taken out of an array is held while it is in use, and nothing goes on after an exception. */
#include <algorithm>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/function.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/owned.h"
#include "Vorn/base/smart_str.h"
#include "ext/standard/strings/characters.h"
#include "ext/standard/strings/strings.h"
#include "main/errors.h"

namespace {

using text = std::string_view;

/// `searched` is the subject, or the subject in lower case. The needle is not empty.
vorn_string* replace_all(vorn_string* subject, const char* searched, text needle, text replacement, int64_t* count)
{
    const char* const end = searched + subject->len;
    const char* found = vorn_memnstr(searched, needle.data(), needle.size(), end);
    if (!found) return vorn_string_hold(subject);

    // Most of the places need not be sought again.
    const char* places[32];
    size_t matches = 0;
    for (const char* at = found; at; at = vorn_memnstr(at + needle.size(), needle.data(), needle.size(), end)) {
        if (matches < std::size(places)) places[matches] = at;
        matches++;
    }
    if (count) *count += int64_t(matches);
    vorn_string* result = vorn_string_safe_alloc(matches, replacement.size(), subject->len - matches * needle.size());
    char* to = result->val;
    const char* copied = searched;
    for (size_t i = 0; i < matches; i++) {
        found = i < std::size(places) ? places[i] : vorn_memnstr(copied, needle.data(), needle.size(), end);
        to = static_cast<char*>(mempcpy(to, subject->val + (copied - searched), size_t(found - copied)));
        to = static_cast<char*>(mempcpy(to, replacement.data(), replacement.size()));
        copied = found + needle.size();
    }
    to = static_cast<char*>(mempcpy(to, subject->val + (copied - searched), size_t(end - copied)));
    *to = 0;
    return result;
}

} // namespace

vorn_string* qel_replace_byte(
    vorn_string* subject, char byte, const char* replacement, size_t replacement_length, bool case_sensitive, int64_t* count)
{
    const char wanted = characters::to_lower(byte);
    auto is_wanted = [&](char each) { return case_sensitive ? each == byte : characters::to_lower(each) == wanted; };
    size_t matches = 0;
    for (size_t i = 0; i < subject->len; i++) matches += is_wanted(subject->val[i]);
    if (!matches) return vorn_string_hold(subject);
    if (count) *count += int64_t(matches);
    vorn_string* result = vorn_string_safe_alloc(matches, replacement_length, subject->len - matches);
    char* to = result->val;
    for (size_t i = 0; i < subject->len; i++) {
        if (is_wanted(subject->val[i]))
            to = static_cast<char*>(mempcpy(to, replacement, replacement_length));
        else
            *to++ = subject->val[i];
    }
    *to = 0;
    return result;
}

vorn_string* qel_replace_substring(
    vorn_string* subject, const char* needle, size_t needle_length, const char* replacement, size_t replacement_length, int64_t* count)
{
    return replace_all(subject, subject->val, { needle, needle_length }, { replacement, replacement_length }, count);
}

vorn_string* qel_replace_substring_ci(
    vorn_string* subject, const char* lower_case_subject, vorn_string* needle, const char* replacement, size_t replacement_length, int64_t* count)
{
    const string_ref lower_case(qel_string_tolower(needle));
    return replace_all(subject, lower_case_subject, view(lower_case), { replacement, replacement_length }, count);
}

vorn_string* qel_str_to_str(
    const char* haystack, size_t length, const char* needle, size_t needle_length, const char* replacement, size_t replacement_length)
{
    const string_ref subject(vorn_string_init(haystack, length, false));
    return replace_all(subject, subject->val, { needle, needle_length }, { replacement, replacement_length }, nullptr);
}

char* qel_strtr(char* bytes, size_t length, const char* from, const char* to, size_t pairs)
{
    if (!pairs) return bytes;
    unsigned char table[256];
    for (int byte = 0; byte < 256; byte++) table[byte] = static_cast<unsigned char>(byte);
    for (size_t i = 0; i < pairs; i++) table[static_cast<unsigned char>(from[i])] = static_cast<unsigned char>(to[i]);
    for (size_t i = 0; i < length; i++) bytes[i] = char(table[static_cast<unsigned char>(bytes[i])]);
    return bytes;
}

namespace {

// --- str_replace

/// The values of an array one after the other, as strings.
struct string_cursor {
    vorn_array* array;
    uint32_t position;
    /// Held for the caller. The empty string behind the last one; null with an exception pending.
    vorn_string* next()
    {
        while (position < array->used) {
            qval* value = qval_follow_indirect(vorn_hash_value_at(array, position++));
            if (value->type != QVAL_TYPE_UNDEF) return qval_try_get_string_func(value);
        }
        return vorn_empty_string;
    }
};

/// One search. Takes over the subject and gives back the result. `lower_case` is kept for the next search while the subject stays the same.
vorn_string* replace_one(
    vorn_string* subject, vorn_string** lower_case, vorn_string* search, vorn_string* replacement, bool case_sensitive, int64_t* count)
{
    if (!search->len || search->len > subject->len) return subject;
    vorn_string* result;
    if (search->len == 1)
        result = qel_replace_byte(subject, search->val[0], replacement->val, replacement->len, case_sensitive, count);
    else if (case_sensitive)
        result = qel_replace_substring(subject, search->val, search->len, replacement->val, replacement->len, count);
    else {
        if (!*lower_case) *lower_case = qel_string_tolower(subject);
        result = qel_replace_substring_ci(subject, (*lower_case)->val, search, replacement->val, replacement->len, count);
    }
    if (result != subject && *lower_case) {
        vorn_string_release(*lower_case);
        *lower_case = nullptr;
    }
    vorn_string_release(subject);
    return result;
}

/// All searches, each in the result of the one before. Null with an exception pending.
vorn_string* replace_in_subject(qval* search, qval* replace, vorn_string* subject, bool case_sensitive, int64_t* count)
{
    vorn_string *lower_case = nullptr, *result = vorn_string_hold(subject);
    if (search->type == QVAL_TYPE_STRING) {
        result = replace_one(result, &lower_case, search->str, replace->str, case_sensitive, count);
    } else {
        string_cursor searches = { search->arr, 0 }, replacements = { replace->type == QVAL_TYPE_ARRAY ? replace->arr : VORN_EMPTY_ARRAY, 0 };
        while (result->len && searches.position < searches.array->used) {
            vorn_string* wanted = searches.next();
            vorn_string* replacement = replace->type == QVAL_TYPE_STRING ? vorn_string_hold(replace->str) : wanted ? replacements.next() : nullptr;
            if (wanted && replacement) result = replace_one(result, &lower_case, wanted, replacement, case_sensitive, count);
            vorn_string_release_if_any(wanted);
            vorn_string_release_if_any(replacement);
            if (executor_globals.exception) {
                vorn_string_release(result);
                result = nullptr;
                break;
            }
        }
    }
    vorn_string_release_if_any(lower_case);
    return result;
}

template <bool CaseSensitive> void str_replace(qval* search, qval* replace, qval* subject, reference count, qval* return_value)
{
    if (search->type == QVAL_TYPE_STRING && replace->type == QVAL_TYPE_ARRAY)
        return vorn_argument_type_error(2, "must be of type %s when argument #1 ($search) is %s", "string", "a string");
    int64_t replaced = 0;
    if (subject->type == QVAL_TYPE_STRING) {
        vorn_string* result = replace_in_subject(search, replace, subject->str, CaseSensitive, &replaced);
        if (!result) return;
        qval_set_string(return_value, result);
    } else {
        vorn_array* results = vorn_new_array(vorn_array_count(subject->arr));
        for (auto [h, key, value] : followed_elements(subject->arr)) {
            const string_ref string(qval_try_get_string_func(value));
            vorn_string* result = string ? replace_in_subject(search, replace, string, CaseSensitive, &replaced) : nullptr;
            if (!result) return vorn_array_release(results);
            qval cell;
            qval_set_string(&cell, result);
            key ? vorn_hash_add_new(results, key, &cell) : vorn_hash_index_add_new(results, h, &cell);
        }
        qval_set_array(return_value, results);
    }
    if (count) count.set(replaced);
}

// --- strtr

/// What an array of pairs looks for: at each place of the text, the longest pattern that stands there.
struct pattern_list {
    vorn_array* by_text; // pattern -> replacement
    uint64_t* lengths; // one bit for each length that occurs
    size_t shortest = SIZE_MAX, longest = 0;
    byte_set first_bytes;

    void add(text pattern)
    {
        first_bytes.has[static_cast<unsigned char>(pattern[0])] = true;
        lengths[pattern.size() / 64] |= 1ull << pattern.size() % 64;
        shortest = std::min(shortest, pattern.size());
        longest = std::max(longest, pattern.size());
    }
    /// The replacement for what stands here; its length goes to *length.
    qval* find(const char* at, size_t left, size_t* length) const
    {
        if (!first_bytes[*at]) return nullptr;
        for (size_t size = std::min(longest, left); size >= shortest; size--) {
            if (!(lengths[size / 64] >> size % 64 & 1)) continue;
            *length = size;
            qval* replacement = vorn_hash_str_find(by_text, at, size);
            if (replacement) replacement = qval_follow_indirect(replacement);
            if (replacement && replacement->type != QVAL_TYPE_UNDEF) return replacement;
        }
        return nullptr;
    }
};

/// Patterns that are integers become their decimal text: that takes a table of its own.
void read_patterns(vorn_array* pairs, size_t subject_length, pattern_list* patterns)
{
    bool has_integers = false;
    for (auto [h, key, value] : followed_elements(pairs)) {
        if (!key)
            has_integers = true;
        else if (!key->len)
            qel_error_docref(nullptr, E_WARNING, "Ignoring replacement of empty string");
        else if (key->len <= subject_length)
            patterns->add(view(key));
    }
    patterns->by_text = pairs;
    if (!has_integers) return;
    patterns->by_text = vorn_new_array(vorn_array_count(pairs));
    for (auto [h, key, value] : followed_elements(pairs)) {
        const string_ref pattern(key ? vorn_string_hold(key) : vorn_long_to_str(int64_t(h)));
        if (pattern->len && pattern->len <= subject_length) {
            if (!key) patterns->add(view(pattern));
            qval replacement;
            qval_copy(&replacement, value);
            if (!vorn_hash_add(patterns->by_text, pattern, &replacement)) qval_release(&replacement);
        }
    }
}

/// Replaced text is not looked at again. Null with an exception pending.
vorn_string* translate_pairs(vorn_string* subject, vorn_array* pairs)
{
    pattern_list patterns;
    patterns.lengths = static_cast<uint64_t*>(_ecalloc(subject->len / 64 + 1, sizeof(uint64_t)));
    read_patterns(pairs, subject->len, &patterns);
    smart_str result = {};
    const char *at = subject->val, *copied = at, *end = at + subject->len;
    while (size_t(end - at) >= patterns.shortest && !executor_globals.exception) {
        size_t length;
        qval* found = patterns.find(at, size_t(end - at), &length);
        if (!found) {
            at++;
            continue;
        }
        const string_ref replacement(qval_get_string(qval_deref(found)));
        smart_str_appendl(&result, copied, size_t(at - copied));
        smart_str_append(&result, replacement);
        copied = at += length;
    }
    if (patterns.by_text != pairs) vorn_array_release(patterns.by_text);
    _efree(patterns.lengths);
    if (executor_globals.exception) {
        smart_str_free(&result);
        return nullptr;
    }
    if (!result.s) return vorn_string_hold(subject);
    smart_str_appendl(&result, copied, size_t(end - copied));
    return smart_str_extract(&result);
}

vorn_string* translate_pair(vorn_string* subject, const vorn_element& pair)
{
    const string_ref pattern(pair.key ? vorn_string_hold(pair.key) : vorn_long_to_str(int64_t(pair.h)));
    const string_ref replacement(qval_try_get_string_func(qval_follow_indirect(&pair.val)));
    if (!replacement) return nullptr;
    if (!pattern->len) {
        qel_error_docref(nullptr, E_WARNING, "Ignoring replacement of empty string");
        return vorn_string_hold(subject);
    }
    if (pattern->len == 1) return qel_replace_byte(subject, pattern->val[0], replacement->val, replacement->len, true, nullptr);
    return qel_replace_substring(subject, pattern->val, pattern->len, replacement->val, replacement->len, nullptr);
}

vorn_string* translate_bytes(vorn_string* subject, text from, text to)
{
    const size_t pairs = std::min(from.size(), to.size());
    // A string that stays the same is not copied.
    size_t same = 0;
    if (pairs == 1) {
        const void* found = from[0] == to[0] ? nullptr : memchr(subject->val, from[0], subject->len);
        if (!found) return vorn_string_hold(subject);
    } else {
        byte_set changing;
        for (size_t i = 0; i < pairs; i++) changing.has[static_cast<unsigned char>(from[i])] = from[i] != to[i];
        while (same < subject->len && !changing[subject->val[same]]) same++;
        if (same == subject->len) return vorn_string_hold(subject);
    }
    vorn_string* result = vorn_string_init(subject->val, subject->len, false);
    qel_strtr(result->val + same, result->len - same, from.data(), to.data(), pairs);
    return result;
}

vorn_string* strtr(vorn_string* string, qval* from, vorn_string* to)
{
    if (to ? from->type != QVAL_TYPE_STRING : from->type != QVAL_TYPE_ARRAY) {
        vorn_argument_type_error(2, "must be of type %s, %s given", to ? "string" : "array", to ? "array" : "string");
        return nullptr;
    }
    if (!string->len) return vorn_empty_string;
    if (to) return translate_bytes(string, view(from->str), view(to));
    const uint32_t count = vorn_array_count(from->arr);
    if (count > 1) return translate_pairs(string, from->arr);
    for (vorn_element pair : elements(from->arr)) return translate_pair(string, pair);
    return vorn_string_hold(string);
}

} // namespace

extern constexpr vorn_function_entry replace_functions[] = {
    fn<"str_replace(string|array $search, string|array $replace, string|array $subject, &$count = null): string|array", str_replace<true>>,
    fn<"str_ireplace(string|array $search, string|array $replace, string|array $subject, &$count = null): string|array", str_replace<false>>,
    fn<"strtr(string $string, string|array $from, ?string $to = null): string", strtr>,
    {},
};
