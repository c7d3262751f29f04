/* preg_match() and preg_match_all(), and the walk from match to match that all functions of this module share. */
#include "ext/pcre/matching.h"

#include "Vorn/api/argument_errors.h"
#include "Vorn/base/hash.h"
#include "ext/standard/strings/utf8.h"
#include "main/errors.h"

namespace regex {

// --- The walk

namespace {
// Finds one match after another in a subject and turns them into script values. The constructor of
// search makes the first search; next() goes on from the offsets of the last match, so it may be
// called only while found() is true. Results pass through accept(), which sets groups and error.
// qel_pcre_match_impl() drives the walk through match_once() or match_all(), which build their
// arrays with groups_of() or group_lists, and then stores the error code.
bool is_continuation(char byte) { return (byte & 0xC0) == 0x80; }
const unsigned char* bytes(const char* text) { return reinterpret_cast<const unsigned char*>(text); }

int error_of(int result)
{
    // The library numbers these errors downwards, so ERR1 is the upper bound of the range.
    if (result <= PCRE2_ERROR_UTF8_ERR1 && result >= PCRE2_ERROR_UTF8_ERR21) return PREG_BAD_UTF8_ERROR;
    switch (result) {
    case PCRE2_ERROR_MATCHLIMIT: return PREG_BACKTRACK_LIMIT_ERROR;
    case PCRE2_ERROR_DEPTHLIMIT: return PREG_RECURSION_LIMIT_ERROR;
    case PCRE2_ERROR_BADUTFOFFSET: return PREG_BAD_UTF8_OFFSET_ERROR;
    case PCRE2_ERROR_JIT_STACKLIMIT: return PREG_JIT_STACKLIMIT_ERROR;
    default: return PREG_INTERNAL_ERROR;
    }
}

/// What is found out stays with the string, so that whoever goes through a text in many steps does not look at all of it each time.
bool is_valid_utf8(vorn_string* text)
{
    if (text->header.type_info & VORN_VALID_UTF8) return true;
    for (size_t at = 0; at < text->len;) {
        uint64_t eight;
        // Eight bytes without a top bit are ASCII and are skipped together; of ten such bytes, the
        // last two go singly. memcpy() copes with any alignment.
        if (text->len - at >= sizeof eight && !(memcpy(&eight, text->val + at, sizeof eight), eight & 0x8080808080808080)) {
            at += sizeof eight;
            continue;
        }
        int status;
        qel_next_utf8_char(bytes(text->val), text->len, &at, &status);
        if (status != 0) return false;
    }
    text->header.type_info |= VORN_VALID_UTF8;
    return true;
}
} // namespace

search::search(const pcre_cache_entry* entry, vorn_string* subject_string, const char* subject, size_t length, const match_data& data, size_t from)
    : subject(subject)
    , length(length)
    , entry(entry)
    , data(data.block)
    , offsets(pcre2_get_ovector_pointer(data.block))
{
    // run() forbids the library to check UTF-8, so it needs valid text and an offset at the first
    // byte of a character. Other cases go to pcre2_match() with its checks on, and accept()
    // translates the error. At the end there is no byte to look at; from must never exceed length.
    const bool is_checked = !(entry->compile_options & PCRE2_UTF)
        || (subject_string && is_valid_utf8(subject_string) && (from == length || !is_continuation(subject[from])));
    if (is_checked) [[likely]]
        search_from(from);
    else
        accept(pcre2_match(entry->re, bytes(subject), length, from, PCRE2_NO_JIT, this->data, qel_pcre_mctx()));
}

bool search::accept(int result)
{
    // The library returns the highest set group plus one: (a)|(b) on "b" gives 3 though group 1 is
    // unset, hence is_set(). Without a match groups is 0 and error stays as it was, which tells
    // the end of the walk from a failure.
    groups = result > 0 ? result : 0;
    if (result < 0 && result != PCRE2_ERROR_NOMATCH) error = error_of(result);
    return groups;
}

// The directive is read at every search, so switching pcre.jit off also affects patterns that
// already have native code.
bool search::has_machine_code() const { return entry->preg_options & QEL_PCRE_HAS_JIT_CODE && pcre_globals.jit; }

/// The library's result for a text that has been checked. Where the native code runs out of stack, patterns for UTF-8 are interpreted.
int search::run(size_t offset, uint32_t options)
{
    // pcre2_jit_match() does not support PCRE2_ANCHORED, so such searches are interpreted.
    if (has_machine_code() && !(options & PCRE2_ANCHORED)) {
        const int result = pcre2_jit_match(entry->re, bytes(subject), length, offset, options | PCRE2_NO_UTF_CHECK, data, qel_pcre_mctx());
        if (result != PCRE2_ERROR_JIT_STACKLIMIT || !(entry->compile_options & PCRE2_UTF)) return result;
    }
    return pcre2_match(entry->re, bytes(subject), length, offset, options | PCRE2_NO_UTF_CHECK | PCRE2_NO_JIT, data, qel_pcre_mctx());
}

bool search::search_from(size_t offset) { return accept(run(offset, 0)); }

/// Over one character; false at the end.
bool search::step(size_t* offset) const
{
    if (*offset >= length) return false;
    ++*offset;
    // Stopping inside a character would break what run() relies on: from 0 in "éa" the offset
    // becomes 2 in UTF mode, otherwise 1.
    if (entry->compile_options & PCRE2_UTF)
        while (*offset < length && is_continuation(subject[*offset])) ++*offset;
    return true;
}

bool search::next()
{
    // Copied first, because the next search writes over the same offsets.
    const size_t last_start = start(0), last_end = end(0);
    size_t from = last_end;
    if (last_start == last_end) {
        // The next match that is not empty here is what both steps below find together, unless the pattern looks at where a search began (\G, an
        // anchor), moves its start (\K) or has verbs that end a search.
        if (entry->moves_on_alone && has_machine_code()) return accept(run(from, PCRE2_NOTEMPTY_ATSTART));
        const int result = run(from, PCRE2_NOTEMPTY_ATSTART | PCRE2_ANCHORED);
        if (result != PCRE2_ERROR_NOMATCH) return accept(result);
        if (!step(&from)) return accept(0);
    }
    // A lookbehind that moves the start of the match (\K) finds the same match again from its end.
    if (!search_from(from) || end(0) != last_end || start(0) != last_start) return found();
    // If the match from 0 to 1 came again from 1, the search is repeated from 2. accept(0) ends
    // the walk without an error.
    return step(&from) ? search_from(from) : accept(0);
}

// --- Matches as values

group_names::group_names(const pcre_cache_entry* entry)
{
    if (!entry->name_count) return;
    const unsigned char* row;
    uint32_t row_size;
    pcre2_pattern_info(entry->re, PCRE2_INFO_NAMETABLE, &row);
    pcre2_pattern_info(entry->re, PCRE2_INFO_NAMEENTRYSIZE, &row_size);
    names = static_cast<vorn_string**>(_ecalloc(entry->capture_count + 1, sizeof *names));
    for (uint32_t i = 0; i < entry->name_count; i++, row += row_size) {
        const char* name = reinterpret_cast<const char*>(row + 2);
        // A row starts with the group number, high byte first: 0 and 3 mean group 3. The names are
        // interned, so the destructor frees only the table.
        names[row[0] << 8 | row[1]] = vorn_string_init_interned(name, strlen(name), false);
    }
}

namespace {

void plain_value(qval* value, const char* subject, size_t start, size_t end, int64_t flags)
{
    // A group that matched an empty text is set and gives "" whatever the flags. For an unset
    // group the subject is not touched and may be null.
    if (start != PCRE2_UNSET)
        qval_set_bytes(value, subject + start, end - start);
    else if (flags & PREG_UNMATCHED_AS_NULL)
        qval_set_null(value);
    else
        qval_set_empty_string(value);
}

void unset_value(qval* value, int64_t flags)
{
    if (flags & PREG_OFFSET_CAPTURE)
        offset_pair(value, nullptr, PCRE2_UNSET, PCRE2_UNSET, flags);
    else
        plain_value(value, nullptr, PCRE2_UNSET, PCRE2_UNSET, flags);
}

/// Groups can share a name; the one that is set counts.
void add_named(vorn_array* groups, vorn_string* name, qval* value, bool is_set)
{
    // The same value also goes under the group's number, so a name that takes it needs its own
    // hold. If two groups are called n and only the second is set, it replaces the first one's
    // empty value; an unset group never replaces anything.
    if (is_set ? vorn_hash_update(groups, name, value) : vorn_hash_add(groups, name, value)) qval_hold(value);
}

} // namespace

void offset_pair(qval* pair, const char* subject, size_t start, size_t end, int64_t flags)
{
    qval* shared = flags & PREG_UNMATCHED_AS_NULL ? &pcre_globals.unset_null_pair : &pcre_globals.unset_empty_pair;
    const bool is_set = start != PCRE2_UNSET;
    if (is_set || shared->type == QVAL_TYPE_UNDEF) {
        qval text, offset;
        plain_value(&text, subject, start, end, flags);
        // PCRE2_UNSET is the largest size_t and becomes -1 here.
        qval_set_int(&offset, int64_t(start));
        qval_set_array(is_set ? pair : shared, vorn_new_pair(&text, &offset));
    }
    if (!is_set) qval_copy(pair, shared);
}

void group_value(qval* value, const search& match, unsigned group, int64_t flags)
{
    if (flags & PREG_OFFSET_CAPTURE)
        offset_pair(value, match.subject, match.start(group), match.end(group), flags);
    else
        plain_value(value, match.subject, match.start(group), match.end(group), flags);
}

vorn_array* groups_of(const search& match, const pcre_cache_entry* entry, const group_names& names, int64_t flags)
{
    // Groups behind the last set one are left out unless null is wanted: (a)(b)? on "a" gives two
    // elements, with PREG_UNMATCHED_AS_NULL three.
    const unsigned set = unsigned(match.groups), count = flags & PREG_UNMATCHED_AS_NULL ? entry->capture_count + 1 : set;
    vorn_array* groups;
    if (!names.names) {
        groups = vorn_new_packed_array(count);
        for (unsigned i = 0; i < set; i++) group_value(vorn_packed_next(groups), match, i, flags);
        for (unsigned i = set; i < count; i++) unset_value(vorn_packed_next(groups), flags);
    } else {
        groups = vorn_new_array(count + entry->name_count);
        for (unsigned i = 0; i < count; i++) {
            qval value;
            if (i < set)
                group_value(&value, match, i, flags);
            else
                unset_value(&value, flags);
            if (names[i]) add_named(groups, names[i], &value, i < set && match.is_set(i));
            vorn_hash_next_index_insert(groups, &value);
        }
    }
    if (const char* mark = match.mark()) {
        qval text;
        qval_set_text(&text, mark);
        // The mark replaces a group that is itself named MARK.
        vorn_hash_str_update(groups, VORN_LITERAL("MARK"), &text);
    }
    return groups;
}

namespace {

/// The matches of preg_match_all() by group: a list for each.
class group_lists {
    const pcre_cache_entry* entry;
    const group_names& names;
    int64_t flags;
    // Owned here until move_into() hands them over; there is no destructor, so that call must
    // follow.
    vorn_array **lists, *marks = nullptr;

public:
    group_lists(const pcre_cache_entry* entry, const group_names& names, int64_t flags)
        : entry(entry)
        , names(names)
        , flags(flags)
        , lists(static_cast<vorn_array**>(_safe_emalloc(entry->capture_count + 1, sizeof *lists, 0)))
    {
        for (unsigned i = 0; i <= entry->capture_count; i++) lists[i] = vorn_new_packed_array(0);
    }
    void add(const search& match, int64_t number)
    {
        qval value;
        for (unsigned i = 0; i <= entry->capture_count; i++) {
            // Unlike in groups_of(), missing groups are filled in whatever the flags, so that
            // place n in every list belongs to match n.
            if (i < unsigned(match.groups))
                group_value(&value, match, i, flags);
            else
                unset_value(&value, flags);
            vorn_array_append(lists[i], &value);
        }
        if (const char* mark = match.mark()) {
            // Keyed by match number, with gaps: if only matches 0 and 2 have marks, the keys are 0
            // and 2.
            if (!marks) marks = vorn_new_array(0);
            qval_set_text(&value, mark);
            vorn_hash_index_update(marks, uint64_t(number), &value);
        }
    }
    void move_into(vorn_array* found)
    {
        qval list;
        for (unsigned i = 0; i <= entry->capture_count; i++) {
            qval_set_array(&list, lists[i]);
            // Lists count as set, so among groups sharing a name the last one's list stays under
            // it.
            if (names[i]) add_named(found, names[i], &list, true);
            vorn_hash_next_index_insert(found, &list);
        }
        if (marks) {
            qval_set_array(&list, marks);
            vorn_hash_str_update(found, VORN_LITERAL("MARK"), &list);
        }
        _efree(lists);
    }
};

/// The number of matches, or -1 for one that ends before it begins. Fills `found` if it is given.
int64_t match_all(pcre_cache_entry* entry, search& match, int64_t order, int64_t flags, vorn_array** found)
{
    int64_t count = 0;
    if (!found) {
        for (; match.found(); match.next()) {
            count++;
            if (match.is_backwards()) break;
        }
        return count;
    }
    *found = vorn_new_array(0);
    const group_names names(entry);
    if (order == PREG_SET_ORDER) {
        for (; match.found(); match.next()) {
            // Its length, end minus start, would wrap around in size_t. The matches before it stay
            // in the array.
            if (match.is_backwards()) return -1;
            qval groups;
            qval_set_array(&groups, groups_of(match, entry, names, flags));
            vorn_hash_next_index_insert(*found, &groups);
            count++;
        }
        return count;
    }
    group_lists lists(entry, names, flags);
    for (; match.found() && !match.is_backwards(); match.next()) lists.add(match, count++);
    lists.move_into(*found);
    // The loop ends without a match or on a backwards one, so a match still found here means the
    // latter.
    return match.found() ? -1 : count;
}

int64_t match_once(pcre_cache_entry* entry, const search& match, int64_t flags, vorn_array** found)
{
    if (!match.found()) return 0;
    if (!found) return 1;
    if (match.is_backwards()) return -1;
    *found = groups_of(match, entry, group_names(entry), flags);
    return 1;
}

} // namespace

} // namespace regex

using namespace regex;

void qel_pcre_match_impl(
    pcre_cache_entry* entry, vorn_string* subject, qval* return_value, qval* matches, int global, int use_flags, int64_t flags, int64_t start_offset)
{
    const native::reference target = { matches ? matches->ref : nullptr };
    // Emptied first, so that old content is gone even without a match. Releasing that content can
    // run script code, so the match data must be taken after this.
    if (target && !target.set(VORN_EMPTY_ARRAY)) return;
    if (!use_flags) flags = 0;
    // The low byte is the order, the flags lie above it: 258 is PREG_SET_ORDER with
    // PREG_OFFSET_CAPTURE. Without global, any order is refused.
    const int64_t given_order = flags & 0xFF, order = given_order || !global ? given_order : int64_t{ PREG_PATTERN_ORDER };
    if (global ? order > PREG_SET_ORDER : order != 0) return vorn_argument_value_error(4, "must be a PREG_* constant");

    qval_set_bool(return_value, false);
    const size_t length = subject->len;
    // Negative offsets count from the end but stop at the start: for length 5, -2 becomes 3 and -9
    // becomes 0.
    if (start_offset < 0) start_offset = start_offset < -int64_t(length) ? 0 : int64_t(length) + start_offset;
    if (size_t(start_offset) > length) {
        pcre_globals.error_code = PREG_INTERNAL_ERROR;
        return;
    }
    vorn_array* found = nullptr;
    const match_data data(entry);
    if (!data) return;
    search match(entry, subject, subject->val, length, data, size_t(start_offset));
    vorn_array** wanted = target ? &found : nullptr;
    const int64_t count = global ? match_all(entry, match, order, flags, wanted) : match_once(entry, match, flags, wanted);
    pcre_globals.error_code = match.error;
    // After a failed search the result stays false, while matches still receives what match_all()
    // had collected.
    if (count >= 0 && !match.error) qval_set_int(return_value, count);
    if (found) target.set(found);
    // A warning can run script code, so it comes when result, matches and error code are in place.
    if (count < 0) qel_error_docref(nullptr, E_WARNING, "Get subpatterns list failed");
}

namespace {

void match(vorn_string* regex, vorn_string* subject, const reference& matches, int global, int64_t flags, int64_t offset, qval* return_value)
{
    // Holds the entry until the call is over, so that the cache cannot drop it while script code
    // runs.
    const pattern pattern(regex);
    if (!pattern) return qval_set_bool(return_value, false);
    qval target;
    if (matches) qval_set_reference(&target, matches.variable);
    qel_pcre_match_impl(pattern.entry, subject, return_value, matches ? &target : nullptr, global, true, flags, offset);
}
} // namespace

void regex::preg_match(vorn_string* regex, vorn_string* subject, reference matches, int64_t flags, int64_t offset, qval* return_value)
{
    match(regex, subject, matches, false, flags, offset, return_value);
}
void regex::preg_match_all(vorn_string* regex, vorn_string* subject, reference matches, int64_t flags, int64_t offset, qval* return_value)
{
    match(regex, subject, matches, true, flags, offset, return_value);
}
