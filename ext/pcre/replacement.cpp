/* preg_replace(), preg_filter() and preg_replace_callback(): matches give way to a text or to what a callback makes of them.

   All of them take one pattern or several, which are applied one after the other, and one subject or an array of them. `all_subjects` does this
   for whatever replaces the matches of one pattern in one subject.
   Callbacks and conversions run script code, so patterns and subjects are held while they are worked on. */
#include "Vorn/api/argument_errors.h"
#include "Vorn/api/parse.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/smart_str.h"
#include "ext/pcre/matching.h"
#include "ext/standard/arrays/elements.h"
#include "main/errors.h"

using namespace regex;

namespace {

/// Puts what `write(output, match)` appends into the place of each match; false from it ends everything. The result is the caller's, null after an
/// error; the subject itself when nothing was replaced.
template <typename Write> vorn_string* replace_matches(const pcre_cache_entry* entry, vorn_string* subject_string, const char* subject, size_t length,
    size_t expected_growth, size_t limit, size_t* count, Write write)
{
    const match_data data(entry);
    if (!data) return nullptr;
    smart_str output = {};
    size_t copied = 0;
    search match(entry, subject_string, subject, length, data);
    while (match.found() && limit) {
        if (match.is_backwards()) match.error = PREG_INTERNAL_ERROR;
        if (match.error) break;
        if (!output.s) smart_str_erealloc(&output, length + expected_growth);
        const size_t end = match.end(0);
        if (match.start(0) > copied) smart_str_appendl(&output, subject + copied, match.start(0) - copied);
        copied = end;
        if (!write(&output, match)) {
            smart_str_free(&output);
            return nullptr;
        }
        if (count) ++*count;
        if (!--limit) break;
        match.next();
    }
    pcre_globals.error_code = limit ? match.error : PREG_NO_ERROR;
    if (pcre_globals.error_code) {
        smart_str_free(&output);
        return nullptr;
    }
    if (!output.s) return subject_string ? vorn_string_hold(subject_string) : vorn_string_init_fast(subject, length);
    smart_str_appendl(&output, subject + copied, length - copied);
    return smart_str_extract(&output);
}

// --- Texts with references to groups: $1, ${1}, \1; a backslash takes the meaning from $ and backslash

bool is_digit(const char* at, const char* end) { return at < end && *at >= '0' && *at <= '9'; }

/// Reads a reference of one or two digits, and moves behind it. False: `at` is a character like others.
bool qel_pcre_read_reference(const char** at, const char* end, unsigned* group)
{
    const char* digit = *at + 1;
    const bool in_braces = **at == '$' && digit < end && *digit == '{';
    digit += in_braces;
    if (!is_digit(digit, end)) return false;
    unsigned number = unsigned(*digit++ - '0');
    if (is_digit(digit, end)) number = number * 10 + unsigned(*digit++ - '0');
    if (in_braces && (digit == end || *digit++ != '}')) return false;
    *group = number;
    *at = digit;
    return true;
}

void write_text(smart_str* output, const char* at, const char* end, const search& match)
{
    while (at < end) {
        const char* literal = at;
        while (at < end && *at != '$' && *at != '\\') at++;
        smart_str_appendl(output, literal, size_t(at - literal));
        if (at == end) return;
        unsigned group;
        if (qel_pcre_read_reference(&at, end, &group)) {
            if (group < unsigned(match.groups) && match.is_set(group))
                smart_str_appendl(output, match.subject + match.start(group), match.end(group) - match.start(group));
            continue;
        }
        if (*at == '\\' && at + 1 < end && (at[1] == '\\' || at[1] == '$')) at++;
        smart_str_appendc(output, *at++);
    }
}

// --- Callbacks

/// False when an exception is pending.
bool write_called(smart_str* output, const search& match, const pcre_cache_entry* entry, const group_names& names, callable& callback, int64_t flags)
{
    qval groups, result;
    qval_set_array(&groups, groups_of(match, entry, names, flags));
    qval_set_undef(&result);
    if (callback.call_consuming(&result, &groups, 1)) {
        vorn_string *temporary, *text = qval_try_get_tmp_string(qval_deref(&result), &temporary);
        if (text) smart_str_append(output, text);
        vorn_string_release_if_any(temporary);
        qval_release(&result);
    } else if (!executor_globals.exception) {
        qel_error_docref(nullptr, E_WARNING, "Unable to call custom replacement function");
        smart_str_appendl(output, match.subject + match.start(0), match.end(0) - match.start(0));
    }
    return !executor_globals.exception;
}

// --- What is done with one pattern and one subject. start() begins a subject.

struct text_replacer {
    vorn_string* text; // for all patterns, or null
    vorn_array* texts; // for each pattern its own, by position
    size_t limit;
    size_t count = 0;
    uint32_t position = 0;

    void start() { position = 0; }
    vorn_string* operator()(vorn_string* regex, vorn_string* subject)
    {
        const string_ref replacement(text ? vorn_string_hold(text) : next_text());
        return qel_pcre_replace(regex, subject, subject->val, subject->len, replacement, limit, &count);
    }

private:
    vorn_string* next_text()
    {
        while (position < texts->used) {
            qval* value = qval_deref(qval_follow_indirect(vorn_hash_value_at(texts, position++)));
            if (value->type != QVAL_TYPE_UNDEF) return qval_get_string(value);
        }
        return vorn_empty_string;
    }
};

struct calling_replacer {
    callable& callback;
    int64_t flags;
    size_t limit;
    size_t count = 0;

    void start() { }
    vorn_string* operator()(vorn_string* regex, vorn_string* subject)
    {
        const pattern pattern(regex);
        if (!pattern) return nullptr;
        const group_names names(pattern.entry);
        return replace_matches(pattern.entry, subject, subject->val, subject->len, 64, limit, &count,
            [&](smart_str* output, const search& match) { return write_called(output, match, pattern.entry, names, callback, flags); });
    }
};

/// Takes over the subject. Null after an error.
template <typename Replacer> vorn_string* all_patterns(qval* patterns, vorn_string* subject, Replacer& replace)
{
    replace.start();
    auto apply = [&](vorn_string* regex) {
        vorn_string* result = executor_globals.exception ? nullptr : replace(regex, subject);
        vorn_string_release(subject);
        subject = result;
    };
    if (patterns->type == QVAL_TYPE_STRING) {
        apply(patterns->str);
        return subject;
    }
    for (auto [h, key, value] : followed_elements(patterns->arr)) {
        apply(string_ref(qval_get_string(qval_deref(value))));
        if (!subject) break;
    }
    return subject;
}

/// The first error of several replacements: each one begins with a clean code.
class first_error {
public:
    void look()
    {
        if (!code) code = pcre_globals.error_code;
    }
    void report() const
    {
        if (code) pcre_globals.error_code = code;
    }

private:
    int32_t code = PREG_NO_ERROR;
};

/// Subjects that come out as null are left out; with `only_changed` also those without a match.
template <typename Replacer> void all_subjects(qval* patterns, qval* subjects, Replacer& replace, bool only_changed, qval* return_value)
{
    auto replaced = [&](vorn_string* subject) {
        const size_t count = replace.count;
        vorn_string* result = all_patterns(patterns, subject, replace);
        if (!result || !only_changed || replace.count > count) return result;
        vorn_string_release(result);
        return static_cast<vorn_string*>(nullptr);
    };
    if (subjects->type == QVAL_TYPE_STRING) {
        if (vorn_string* result = replaced(vorn_string_hold(subjects->str)))
            qval_set_string(return_value, result);
        else
            qval_set_null(return_value);
        return;
    }
    array_builder results(subjects->arr->element_count);
    first_error error;
    for (auto [h, key, value] : followed_elements(subjects->arr)) {
        vorn_string* result = replaced(qval_get_string(qval_deref(value)));
        error.look();
        if (executor_globals.exception) {
            if (result) vorn_string_release(result);
            break;
        }
        if (!result) continue;
        qval cell;
        qval_set_string(&cell, result);
        results.put(h, key, &cell);
        vorn_string_release(result);
    }
    error.report();
    qval_set_array(return_value, results.array);
}

/// Arguments that are walked while script code runs.
void make_all_still(std::initializer_list<qval*> values)
{
    for (qval* value : values)
        if (value->type == QVAL_TYPE_ARRAY) make_still(value);
}

void replace_texts(qval* patterns, qval* replacements, qval* subjects, int64_t limit, bool only_changed, const reference& count, qval* return_value)
{
    const bool has_list = replacements->type == QVAL_TYPE_ARRAY;
    if (has_list && patterns->type == QVAL_TYPE_STRING)
        return vorn_argument_type_error(1, "must be of type array when argument #2 ($replacement) is an array, string given");
    make_all_still({ patterns, replacements, subjects });
    text_replacer replacer = { has_list ? nullptr : replacements->str, has_list ? replacements->arr : nullptr, size_t(limit) };
    all_subjects(patterns, subjects, replacer, only_changed, return_value);
    if (!executor_globals.exception) count.set(int64_t(replacer.count));
}

} // namespace

vorn_string* qel_pcre_replace_impl(
    pcre_cache_entry* entry, vorn_string* subject_string, const char* subject, size_t length, vorn_string* replacement, size_t limit, size_t* count)
{
    const char *text = replacement->val, *end = text + replacement->len;
    const bool is_plain = !memchr(text, '$', replacement->len) && !memchr(text, '\\', replacement->len);
    return replace_matches(entry, subject_string, subject, length, replacement->len, limit, count, [=](smart_str* output, const search& match) {
        if (is_plain)
            smart_str_appendl(output, text, size_t(end - text));
        else
            write_text(output, text, end, match);
        return true;
    });
}

vorn_string* qel_pcre_replace(
    vorn_string* regex, vorn_string* subject_string, const char* subject, size_t length, vorn_string* replacement, size_t limit, size_t* count)
{
    if (executor_globals.exception) return nullptr;
    const pattern pattern(regex);
    return pattern ? qel_pcre_replace_impl(pattern.entry, subject_string, subject, length, replacement, limit, count) : nullptr;
}

namespace regex {

void preg_replace(qval* patterns, qval* replacements, qval* subjects, int64_t limit, reference count, qval* return_value)
{
    replace_texts(patterns, replacements, subjects, limit, false, count, return_value);
}
void preg_filter(qval* patterns, qval* replacements, qval* subjects, int64_t limit, reference count, qval* return_value)
{
    replace_texts(patterns, replacements, subjects, limit, true, count, return_value);
}

void preg_replace_callback(qval* patterns, callable& callback, qval* subjects, int64_t limit, reference count, int64_t flags, qval* return_value)
{
    make_all_still({ patterns, subjects });
    calling_replacer replacer = { callback, flags, size_t(limit) };
    all_subjects(patterns, subjects, replacer, false, return_value);
    if (!executor_globals.exception) count.set(int64_t(replacer.count));
}

void preg_replace_callback_array(qval* callbacks, qval* subjects, int64_t limit, reference count, int64_t flags, qval* return_value)
{
    make_all_still({ callbacks, subjects });
    qval current;
    qval_copy(&current, subjects);
    int64_t total = 0;
    first_error error;
    for (auto [h, key, value] : followed_elements(callbacks->arr)) {
        if (!key) {
            qel_error_docref(nullptr, E_WARNING, "Delimiter must not be alphanumeric or backslash");
            pcre_globals.error_code = PREG_INTERNAL_ERROR;
            return qval_release(&current);
        }
        callable callback;
        qval held; // the element can be a variable, which the callback can change
        qval_copy_deref(&held, value);
        vorn_hold_callable(&held);
        if (vorn_fcall_info_init(&held, 0, &callback.info, &callback.cache, nullptr, nullptr) != 0) {
            if (!executor_globals.exception) vorn_argument_type_error(1, "must contain only valid callbacks");
            qval_release(&held);
            return qval_release(&current);
        }
        vorn_release_fcall_info_cache(&callback.cache);
        qval regex, result;
        qval_set_string(&regex, key);
        qval_set_null(&result);
        calling_replacer replacer = { callback, flags, size_t(limit) };
        all_subjects(&regex, &current, replacer, false, &result);
        error.look();
        qval_release(&held);
        qval_release(&current);
        if (executor_globals.exception) return qval_release(&result);
        if (result.type == QVAL_TYPE_NULL) return;
        total += int64_t(replacer.count);
        qval_copy_value(&current, &result);
    }
    error.report();
    qval_copy_value(return_value, &current);
    count.set(total);
}

} // namespace regex
