/* C++ only. What the files of this module share: going from match to match through a subject, and matches as values.

       const match_data data(entry);
       if (!data) return;
       search match(entry, subject_string, subject, length, data);
       for (; match.found(); match.next()) … match.start(0) …
       pcre_globals.error_code = match.error;

   An empty match is followed by a look for one that is not empty at the same place, and then by a step over one character, so that every
   walk comes to an end. Script code can run between two steps, and match other patterns; what it can change, the caller holds. */
#pragma once

#include "Vorn/api/function.h"
#include "ext/pcre/pcre.h"

namespace regex {

/// The block that the library writes offsets into: the shared one, or one of the request's when that is lent out or too small.
struct match_data {
    pcre2_match_data* block;
    explicit match_data(const pcre_cache_entry* entry);
    match_data(const match_data&) = delete;
    ~match_data();
    /// False: no memory; the error code says so.
    explicit operator bool() const { return block; }
};

struct search {
    /// `subject_string` may be null; it remembers that it is valid UTF-8.
    search(const pcre_cache_entry* entry, vorn_string* subject_string, const char* subject, size_t length, const match_data& data, size_t from = 0);

    bool found() const { return groups > 0; }
    /// To the next match. False, like found(), when there is none or the search has failed.
    bool next();

    const char* subject;
    size_t length;
    int error = PREG_NO_ERROR;
    int groups; ///< that the match has set, the last of them included: 1 for the whole match alone
    size_t start(unsigned group) const { return offsets[2 * group]; }
    size_t end(unsigned group) const { return offsets[2 * group + 1]; }
    bool is_set(unsigned group) const { return offsets[2 * group] != PCRE2_UNSET; }
    /// A pattern can move the start of its match behind the end.
    bool is_backwards() const { return end(0) < start(0); }
    const char* mark() const { return reinterpret_cast<const char*>(pcre2_get_mark(data)); }

private:
    bool accept(int result);
    bool has_machine_code() const;
    int run(size_t offset, uint32_t options);
    bool search_from(size_t offset);
    bool step(size_t* offset) const;

    const pcre_cache_entry* entry;
    pcre2_match_data* data;
    const size_t* offsets;
};

/// The names of a pattern's groups by number, null for those without; null when it has none.
struct group_names {
    vorn_string** names = nullptr;
    explicit group_names(const pcre_cache_entry* entry);
    group_names(const group_names&) = delete;
    ~group_names()
    {
        if (names) _efree(names);
    }
    vorn_string* operator[](unsigned group) const { return names ? names[group] : nullptr; }
};

/// What a group has matched, as the flags want it.
void group_value(qval* value, const search& match, unsigned group, int64_t flags);
/// [value, offset]
void offset_pair(qval* pair, const char* subject, size_t start, size_t end, int64_t flags = 0);
/// One match: its groups by number and name, and its mark.
vorn_array* groups_of(const search& match, const pcre_cache_entry* entry, const group_names& names, int64_t flags);

// --- Functions of scripts

void preg_match(vorn_string* regex, vorn_string* subject, reference matches, int64_t flags, int64_t offset, qval* return_value);
void preg_match_all(vorn_string* regex, vorn_string* subject, reference matches, int64_t flags, int64_t offset, qval* return_value);
void preg_replace(qval* patterns, qval* replacements, qval* subjects, int64_t limit, reference count, qval* return_value);
void preg_filter(qval* patterns, qval* replacements, qval* subjects, int64_t limit, reference count, qval* return_value);
void preg_replace_callback(qval* patterns, callable& callback, qval* subjects, int64_t limit, reference count, int64_t flags, qval* return_value);
void preg_replace_callback_array(qval* callbacks, qval* subjects, int64_t limit, reference count, int64_t flags, qval* return_value);
void preg_split(vorn_string* regex, vorn_string* subject, int64_t limit, int64_t flags, qval* return_value);
void preg_grep(vorn_string* regex, qval* array, int64_t flags, qval* return_value);
vorn_string* preg_quote(vorn_string* text, vorn_string* delimiter);

} // namespace regex
