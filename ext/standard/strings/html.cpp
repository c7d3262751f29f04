/* Text to HTML and back: special characters, named characters and numeric references.

   Names and rules depend on the document type, which is part of the flags. Escaping reads the text character by character in its own
   character set, since a bad sequence could otherwise swallow the character behind it, and copies what needs no change in runs. */
#include "ext/standard/strings/html.h"

#include <emmintrin.h>
#include <string.h>

#include <algorithm>

#include "Vorn/api/constants.h"
#include "Vorn/api/function.h"
#include "Vorn/base/characters.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/smart_str.h"
#include "ext/standard/strings/charsets.h"
#include "ext/standard/strings/entities.h"
#include "main/errors.h"

using charsets::charset, charsets::utf_8;
using html::entity, html::vocabulary, html::HTML4, html::HTML5;

namespace {

// Turns text into HTML, turns it back, and builds the table of replacements that scripts can ask
// for. Escaping runs through an escaper, which skips plain bytes, decodes one character at a time
// and starts collecting output at the first change; null from it means the text can serve as it
// is. Unescaping seeks each "&", tries the reference behind it and copies it as written if it does
// not fit. Both directions share the readers for numbers and names, the quote rule and the flags,
// whose document type bits choose vocabulary and permitted characters.
enum document_type { HTML_401 = ENT_HTML401, XML_1 = ENT_XML1, XHTML = ENT_XHTML, HTML_5 = ENT_HTML5 };
// ENT_HTML5 is 48, both type bits at once, so it also serves as the mask: flags 2 | 32 give 32,
// XHTML.
document_type type_of(int flags) { return document_type(flags & ENT_HTML5); }
// XML gets the HTML4 words here too; callers have to rule it out themselves before they look up
// names.
vocabulary words_of(document_type type) { return type == HTML_5 ? HTML5 : HTML4; }

bool keeps_quote(uint32_t character, int flags)
{
    // A quote stays as it is unless its own flag is set. Any character that is not a quote gives
    // false, so callers can ask without checking first.
    return (character == '\'' && !(flags & ENT_HTML_QUOTE_SINGLE)) || (character == '"' && !(flags & ENT_HTML_QUOTE_DOUBLE));
}

// --- What a document may hold

constexpr bool in_range(uint32_t value, uint32_t first, uint32_t last) { return value >= first && value <= last; }
// The first test catches the last two code points of every plane: 0x1FFFE & 0xFFFE is 0xFFFE, and
// so is 0x1FFFF & 0xFFFE.
constexpr bool is_noncharacter(uint32_t c) { return (c & 0xFFFE) == 0xFFFE || in_range(c, 0xFDD0, 0xFDEF); }

bool is_allowed(uint32_t c, document_type type)
{
    // The form feed is the one control character below 0x20 on which the document types differ.
    if (c < 0x20) return c == '\t' || c == '\n' || c == '\r' || (c == '\f' && type == HTML_5);
    if (in_range(c, 0xD800, 0xDFFF) || c > 0x10FFFF) return false;
    // The XML types leave here, so 0x7F to 0x9F, which both HTML types refuse, pass for them.
    if (type == XML_1 || type == XHTML) return c != 0xFFFE && c != 0xFFFF;
    return !in_range(c, 0x7F, 0x9F) && (type == HTML_401 || !is_noncharacter(c));
}

/// References that were there before are left to the author's judgement a little more.
bool is_allowed_reference(uint32_t c, document_type type)
{
    // HTML 4.01 takes any number in the Unicode range, even control characters that is_allowed
    // refuses as plain text.
    if (type == HTML_401) return c <= 0x10FFFF;
    // Looser than is_allowed for surrogates but stricter for the carriage return, which may stand
    // in the text but not be written as a number.
    if (type == HTML_5) return c != '\r' && (is_allowed(c, type) || in_range(c, 0xD800, 0xDFFF));
    return is_allowed(c, type);
}

// --- References

using ascii::is_digit;
using ascii::is_letter;

/// Reads "#123" or "#x7B" up to the character behind the digits, which must be a semicolon.
bool read_number(const char*& at, const char* end, uint32_t* code_point)
{
    // Expects `at` on the "#" and steps over it. Setting bit 0x20 makes "X" and "x" equal.
    const bool is_hex = ++at < end && (*at | 0x20) == 'x';
    const auto has_digit = [&](const char* place) { return place < end && (is_hex ? vorn_hex_digit(*place) >= 0 : is_digit(*place)); };
    at += is_hex;
    if (!has_digit(at)) return false;
    // A second "0x" behind the x is skipped if a digit follows: "#x0x41;" reads as 0x41. Without
    // that digit the zero is the number, reading stops at the x and the missing semicolon makes it
    // fail.
    if (is_hex && *at == '0' && at + 1 < end && (at[1] | 0x20) == 'x' && has_digit(at + 2)) at += 2;
    uint64_t value = 0;
    // Capping at 0x110000 keeps any number of digits from overflowing. Once there, the value stays
    // there, as a further digit multiplies it by at least 10, and the range check at the end
    // refuses it.
    for (; has_digit(at); at++) value = std::min<uint64_t>(value * (is_hex ? 16 : 10) + uint64_t(vorn_hex_digit(*at)), 0x110000);
    *code_point = uint32_t(value);
    // On success `at` rests on the semicolon, not behind it; callers step over it or add one to
    // the length.
    return at < end && *at == ';' && value <= 0x10FFFF;
}

/// Reads a name up to its semicolon.
bool read_name(const char*& at, const char* end, std::string_view* name)
{
    const char* start = at;
    while (at < end && (is_digit(*at) || is_letter(*at))) at++;
    *name = { start, size_t(at - start) };
    // An empty name, as in "&;", is refused. The name is a view into the text, so it lives no
    // longer than the text does.
    return at > start && at < end && *at == ';';
}

// What one reference stands for; `second` is 0 when it is a single character.
struct characters {
    uint32_t first, second;
};

// The names that work without the big tables. "apos" is in the list although HTML 4.01 does not
// know it; find_name sorts that out.
constexpr struct {
    std::string_view name;
    uint32_t character;
} basic_names[] = { { "amp", '&' }, { "lt", '<' }, { "gt", '>' }, { "quot", '"' }, { "apos", '\'' } };

// With `all`, the full vocabulary is asked first, except for XML. `found` is written only when the
// result is true.
bool find_name(std::string_view name, bool all, document_type type, characters* found)
{
    if (all && type != XML_1)
        if (const entity* entity = html::find_entity(name, words_of(type))) {
            *found = { entity->first, entity->second };
            return true;
        }
    // For HTML with `all` the vocabulary has the last word. XHTML goes on to the basic names,
    // which add "apos" to the HTML4 words, and without `all` each type uses the basic names, HTML
    // 4.01 minus "apos".
    if ((all && type != XML_1 && type != XHTML) || (type == HTML_401 && name == "apos")) return false;
    for (const auto& row : basic_names)
        if (row.name == name) {
            *found = { row.character, 0 };
            return true;
        }
    return false;
}

// --- Escaping

struct escaper {
    // The text is borrowed and must outlive the escaper. It may be null with length 0 when only
    // names are wanted.
    const unsigned char* bytes;
    size_t length;
    charset set;
    bool all;
    int flags;
    bool double_encode;
    // Derived from `flags`, so it must be declared after it: members are initialized in order of
    // declaration.
    document_type type = type_of(flags);

    std::string_view basic_name(uint32_t character) const
    {
        switch (character) {
        case '"': return "quot";
        case '<': return "lt";
        case '>': return "gt";
        // The caller adds "&" and ";" around the result, so "#039" becomes a numeric reference.
        // "&" itself has no case here, since both callers deal with it before they ask.
        case '\'': return type == HTML_401 || (all && type == XHTML) ? "#039" : "apos";
        default: return {};
        }
    }

    /// The name of a character, if it has one. Some stand for two characters; the cursor moves behind the second one then.
    std::string_view name_of(uint32_t character, size_t* cursor) const
    {
        // Expects a Unicode code point when `all` is set; the caller converts it from other
        // character sets first.
        if (!all) return basic_name(character);
        // Outside HTML5 the basic names go first, which gives the apostrophe its "#039" or "apos"
        // whatever the vocabulary holds.
        if (type != HTML_5)
            if (const std::string_view name = basic_name(character); !name.empty()) return name;
        const html::entity_range entities = html::entities_of(character);
        const entity* found = nullptr;
        size_t behind = *cursor;
        bool ok = false;
        // Rows for two characters stand last in a range, so the last row tells whether looking
        // ahead is worth it. If not, `ok` stays false and no pair can match below.
        const uint32_t next
            = entities.from != entities.to && entities.to[-1].second && behind < length ? charsets::next(set, bytes, length, &behind, &ok) : 0;
        for (const entity& entity : entities) {
            if (!(entity.vocabularies & words_of(type))) continue;
            // The first name for the single character is kept as a fallback while the search for a
            // pair goes on.
            if (!entity.second && !found) found = &entity;
            // A pair beats a single name. In HTML5 "f" followed by "j" becomes "&fjlig;", and the
            // cursor moves behind the "j" so that it is not written again.
            if (ok && entity.second && entity.second == next) {
                found = &entity;
                *cursor = behind;
                break;
            }
        }
        return found ? std::string_view(found->name, found->length) : std::string_view();
    }

    /// How long the reference behind an "&" is, with its semicolon; 0: it is none.
    size_t reference_length(size_t cursor) const
    {
        // The cursor must already be behind the "&".
        const char *start = reinterpret_cast<const char*>(bytes) + cursor, *end = reinterpret_cast<const char*>(bytes) + length, *at = start;
        uint32_t code_point;
        std::string_view name;
        characters found;
        // Names are checked with `all` true even if the escaper has it false, so a reference to
        // any name the document type knows is kept when double encoding is off. Numbers need the
        // check for allowed characters only under ENT_DISALLOWED.
        const bool ok = at < end && *at == '#'
            ? read_number(at, end, &code_point) && (!(flags & ENT_DISALLOWED) || is_allowed_reference(code_point, type))
            : read_name(at, end, &name) && find_name(name, true, type, &found);
        // Both readers stop on the semicolon, hence the one: for "amp;" `at` is 3 behind `start`
        // and the result is 4.
        return ok ? size_t(at - start) + 1 : 0;
    }

    bool is_disallowed(uint32_t character) const
    {
        if (!(flags & ENT_DISALLOWED)) return false;
        // Takes the character as the text's own set encodes it, unlike name_of, and converts it
        // itself where needed.
        if (charsets::is_unicode(set)) return !is_allowed(character, type);
        // A character without a Unicode counterpart cannot be judged and passes.
        if (all) return (character = charsets::to_unicode(set, character)) != charsets::none && !is_allowed(character, type);
        // Without `all` nothing is converted: values up to 0x7D are judged as they are, and higher
        // ones pass.
        return character <= 0x7D && !is_allowed(character, type);
    }

    /// Skips what needs neither change nor check.
    size_t skip_plain(size_t cursor) const;

    /// Null when nothing needs escaping.
    vorn_string* run() const;
};

// Reasons to stop at a byte, as bits, since one byte can have several: "&" is both special and
// named_in_html5.
enum byte_kind : uint8_t { special = 1, control = 2, named_in_html5 = 4, high = 8 };

// Built at compile time, with one entry per byte value, so any unsigned byte is a valid index.
constexpr auto byte_kinds = [] {
    struct {
        uint8_t of[256] = {};
    } kinds;
    for (int byte = 0; byte < 256; byte++) {
        const char c = char(byte);
        if (c == '&' || c == '<' || c == '>' || c == '"' || c == '\'') kinds.of[byte] = special;
        if (byte < 0x20 || byte == 0x7F) kinds.of[byte] |= control;
        // HTML5 has names even for much of ASCII punctuation and for tab and newline. Digits and
        // letters have none, except that "f" begins the pair "fj".
        if (byte < 0x80 && !is_digit(c) && (!is_letter(c) || c == 'f')) kinds.of[byte] |= named_in_html5;
        if (byte >= 0x80) kinds.of[byte] = high;
    }
    return kinds;
}();

size_t escaper::skip_plain(size_t cursor) const
{
    // Bytes from 0x80 on stop in any case: they may be part of a longer or broken sequence, which
    // only the decoder can tell.
    uint8_t stops = special | high;
    if (flags & ENT_DISALLOWED) stops |= control;
    if (all && type == HTML_5) stops |= named_in_html5;
    // The vector tests below cover exactly these two kinds. Any further kind has to go through the
    // table, or its bytes would be skipped.
    if (stops == (special | high)) {
        const auto is = [](__m128i block, char c) { return _mm_cmpeq_epi8(block, _mm_set1_epi8(c)); };
        // `cursor` must not exceed `length`, as the subtraction is unsigned. Fewer than 16
        // remaining bytes are left to the loop over the table.
        for (; length - cursor >= 16; cursor += 16) {
            const __m128i block = _mm_loadu_si128(reinterpret_cast<const __m128i*>(bytes + cursor));
            // One bit is the difference between & and ', and between < and >.
            const __m128i quotes = _mm_or_si128(is(block, '"'), is(_mm_or_si128(block, _mm_set1_epi8(1)), '\''));
            // The block itself is mixed in because the mask takes the top bit of each byte, which
            // is set from 0x80 on.
            const __m128i stop = _mm_or_si128(_mm_or_si128(quotes, is(_mm_or_si128(block, _mm_set1_epi8(2)), '>')), block);
            // The lowest set bit belongs to the first byte that stops: a mask of 0b1000 means
            // cursor + 3.
            if (const int mask = _mm_movemask_epi8(stop)) return cursor + size_t(__builtin_ctz(unsigned(mask)));
        }
    }
    while (cursor < length && !(byte_kinds.of[bytes[cursor]] & stops)) cursor++;
    return cursor;
}

vorn_string* escaper::run() const
{
    smart_str out = {};
    // The input before `copied` is already in the output or dropped. Text that stays is not copied
    // at once but waits for the next change.
    size_t copied = 0;
    // Writes the waiting text up to `from`, then `text` in place of the input between `from` and
    // `to`. For "a&b" the "&" calls put(1, 2, ...), which writes the "a" first and leaves "b" for
    // the end.
    const auto put = [&](size_t from, size_t to, std::string_view text) {
        smart_str_appendl(&out, reinterpret_cast<const char*>(bytes) + copied, from - copied);
        if (!text.empty()) smart_str_appendl(&out, text.data(), text.size());
        copied = to;
    };
    // The character U+FFFD as its UTF-8 bytes, or as a reference in sets that may be unable to
    // hold it.
    const std::string_view replacement = set == utf_8 ? "\xEF\xBF\xBD" : "&#xFFFD;";
    for (size_t cursor = 0; (cursor = skip_plain(cursor)) < length;) {
        const size_t start = cursor;
        bool ok;
        const uint32_t character = charsets::next(set, bytes, length, &cursor, &ok);
        if (!ok) {
            // Without either flag one bad sequence empties the whole result. That is an empty
            // string and not null, which would tell the caller to use the text unchanged.
            if (!(flags & (ENT_IGNORE | ENT_SUBSTITUTE))) {
                smart_str_free(&out);
                return vorn_empty_string;
            }
            // ENT_IGNORE wins if both flags are set: the sequence is dropped without a
            // replacement.
            put(start, cursor, flags & ENT_IGNORE ? std::string_view() : replacement);
        } else if (character == '&') {
            // An existing reference is stepped over and stays in the waiting text, so it is copied
            // later as it was written.
            if (const size_t reference = double_encode ? 0 : reference_length(cursor))
                cursor += reference;
            else
                put(start, cursor, "&amp;");
        } else if (!keeps_quote(character, flags)) {
            // name_of works with code points when `all` is set. Without it the basic characters
            // are compared as they come.
            const uint32_t code_point = all && !charsets::is_unicode(set) ? charsets::to_unicode(set, character) : character;
            const std::string_view name
                = code_point == charsets::none && !charsets::is_unicode(set) ? std::string_view() : name_of(code_point, &cursor);
            if (!name.empty()) {
                // Nothing is replaced yet: the name and semicolon follow, and `copied` is set from
                // the cursor, which name_of may have moved over a second character.
                put(start, start, "&");
                smart_str_appendl(&out, name.data(), name.size());
                smart_str_appendc(&out, ';');
                copied = cursor;
            } else if (is_disallowed(character))
                put(start, cursor, replacement);
        }
    }
    // Any change moves `copied` behind at least one character, so 0 means that nothing was changed
    // and `out` was not used.
    if (!copied) return nullptr;
    put(length, length, {});
    return smart_str_extract(&out);
}

/// Named characters are beyond the sets that only ASCII is known of, and beyond XML.
bool limit_names(bool all, charset set, int flags, bool quiet)
{
    if (all && charsets::is_multibyte(set) && !quiet)
        qel_error_docref(nullptr, E_NOTICE,
            "Only basic entities substitution is supported for multi-byte encodings other than UTF-8; functionality is equivalent to "
            "htmlspecialchars");
    // XML loses the names silently, whereas a multi-byte set has already been reported above.
    return all && !charsets::is_multibyte(set) && type_of(flags) != XML_1;
}

/// Null when nothing needs escaping.
vorn_string* escape(std::string_view text, bool all, int flags, const char* charset_name, bool double_encode, bool quiet)
{
    const charset set = charsets::find(charset_name, quiet);
    all = limit_names(all, set, flags, quiet);
    return escaper{ reinterpret_cast<const unsigned char*>(text.data()), text.size(), set, all, flags, double_encode }.run();
}

// --- Unescaping

/// Reads the reference behind an "&" and leaves the cursor where it stopped fitting.
bool read_reference(const char*& at, const char* end, bool all, int flags, charset set, characters* found)
{
    // Needs at least one byte at `at`; the caller makes sure of three. Stopping early is harmless,
    // since neither reader steps over an "&".
    const document_type type = type_of(flags);
    if (*at == '#') {
        *found = {};
        // Stricter than when escaping keeps a reference: the character is about to become text, so
        // the rules for text apply as well.
        if (!read_number(at, end, &found->first) || !is_allowed(found->first, type) || (type == HTML_5 && found->first == '\r')) return false;
        // Without `all` just the five special characters are decoded: "#39;" can be, "#65;" stays.
        // The comparison with 0x80 comes first to keep large numbers from indexing the table.
        if (!all && (found->first >= 0x80 || !(byte_kinds.of[found->first] & special))) return false;
    } else if (std::string_view name; !read_name(at, end, &name) || !find_name(name, all, type, found))
        return false;
    // Quotes that escaping would leave alone under these flags are not decoded either, so their
    // references stay.
    if (keeps_quote(found->first, flags)) return false;
    if (set == utf_8) return true;
    found->first = charsets::from_unicode(set, found->first);
    if (found->second) found->second = charsets::from_unicode(set, found->second);
    // If either character is missing from the target set, the whole reference stays as written.
    return found->first != charsets::none && found->second != charsets::none;
}

} // namespace

vorn_string* qel_escape_html_entities_ex(
    const unsigned char* text, size_t length, int all, int flags, const char* charset, bool double_encode, bool quiet)
{
    const std::string_view view = { reinterpret_cast<const char*>(text), length };
    vorn_string* escaped = escape(view, all != 0, flags, charset, double_encode, quiet);
    // The input is a plain buffer without a count of holders, so unchanged text has to be copied
    // here. escape_for_script can hold the original instead.
    return escaped ? escaped : vorn_string_init(view.data(), view.size(), false);
}

vorn_string* qel_escape_html_entities(const unsigned char* text, size_t length, int all, int flags, const char* charset)
{
    return qel_escape_html_entities_ex(text, length, all, flags, charset, true, false);
}

vorn_string* qel_unescape_html_entities(vorn_string* string, int all, int flags, const char* charset_name)
{
    const char *at = string->val, *end = at + string->len;
    const char* ampersand = static_cast<const char*>(memchr(at, '&', string->len));
    if (!ampersand) return vorn_string_hold(string);
    // Without `all` only ASCII can come out, which is one byte in ISO-8859-1, so the given charset
    // is not even looked up.
    const charset set = all ? charsets::find(charset_name, false) : charsets::iso_8859_1;
    // The shortest reference for its characters is "&nGt;", five bytes for six.
    vorn_string* result = vorn_string_safe_alloc(1, string->len, string->len / 5 + 2);
    char* to = result->val;
    while (ampersand) {
        to = static_cast<char*>(mempcpy(to, at, size_t(ampersand - at)));
        at = ampersand + 1;
        characters found;
        // The shortest references have three bytes behind the "&", such as "lt;" or "#9;".
        if (end - at >= 3 && read_reference(at, end, all != 0, flags, set, &found)) {
            // Steps over the semicolon. The search goes on behind it, so output is not decoded
            // again: "&amp;lt;" gives "&lt;" and not "<".
            at++;
            for (const uint32_t character : { found.first, found.second }) {
                if (set == utf_8)
                    to = unicode::put_utf8(to, character);
                else
                    *to++ = char(character);
                // Stops before a `second` of 0, which would otherwise be written as a NUL byte.
                if (!found.second) break;
            }
        } else
            to = static_cast<char*>(mempcpy(to, ampersand, size_t(at - ampersand)));
        ampersand = static_cast<const char*>(memchr(at, '&', size_t(end - at)));
    }
    to = static_cast<char*>(mempcpy(to, at, size_t(end - at)));
    *to = 0;
    // The buffer was sized for the worst case, so it is cut to what was written.
    return vorn_string_resize(result, size_t(to - result->val));
}

// --- Functions of scripts

namespace {

template <bool All> vorn_string* escape_for_script(vorn_string* string, std::optional<int64_t> flags, vorn_string* charset, bool double_encode)
{
    vorn_string* escaped
        = escape({ string->val, string->len }, All, int(flags.value_or(ENT_COMPAT)), charset ? charset->val : nullptr, double_encode, false);
    return escaped ? escaped : vorn_string_hold(string);
}

vorn_string* decode_special(vorn_string* string, std::optional<int64_t> flags)
{
    return qel_unescape_html_entities(string, 0, int(flags.value_or(ENT_COMPAT)), nullptr);
}

vorn_string* decode_all(vorn_string* string, std::optional<int64_t> flags, vorn_string* charset)
{
    return qel_unescape_html_entities(string, 1, int(flags.value_or(ENT_COMPAT)), charset ? charset->val : nullptr);
}

// Writes rows of the table: the key is the character in the chosen set, the value its reference.
struct translation_table {
    vorn_array* table;
    charset set;
    int flags;

    char* put(char* to, uint32_t code_point) const
    {
        if (set == utf_8) return unicode::put_utf8(to, code_point);
        *to = char(code_point);
        return to + 1;
    }
    void add(uint32_t first, uint32_t second, std::string_view name) const
    {
        // A quote that the flags leave alone gets no row of its own, but a pair that begins with
        // it does.
        if (keeps_quote(first, flags) && !second) return;
        // Room for two characters of up to four UTF-8 bytes each. The key has no terminator, so
        // its length goes along.
        char key[8], *end = put(key, first);
        if (second) {
            if (set != utf_8 && (second = charsets::from_unicode(set, second)) == charsets::none) return;
            end = put(end, second);
        }
        vorn_string* text = vorn_string_alloc(name.size() + 2, false);
        text->val[0] = '&';
        memcpy(text->val + 1, name.data(), name.size());
        // Two bytes, to bring the terminating NUL along with the semicolon.
        memcpy(text->val + 1 + name.size(), ";", 2);
        qval value;
        qval_set_string(&value, text);
        vorn_symtable_str_update(table, key, size_t(end - key), &value);
    }
};

/// The declared default of the last parameter is only what most settings come to: left out, it means the default character set.
vorn_array* get_translation_table(
    vorn_execute_data* frame, std::optional<int64_t> table, std::optional<int64_t> given_flags, std::string_view charset_name)
{
    const int flags = int(given_flags.value_or(ENT_COMPAT));
    const charset set = charsets::find(vorn_frame_num_args(frame) < 3 ? nullptr : charset_name.data(), false);
    const bool all = limit_names(table.value_or(HTML_SPECIALCHARS) != 0, set, flags, false);
    const translation_table result = { vorn_new_array(all ? 256 : 8), set, flags };
    // An escaper without text, used for its names alone. With length 0 name_of has nothing to look
    // ahead to and gives the name of the single character.
    const escaper names = { nullptr, 0, set, all, flags, true };
    const vocabulary words = words_of(names.type);

    // `character` is the key in the target set, `code_point` what the names are looked up by; they
    // differ in single-byte sets.
    const auto add_character = [&](uint32_t character, uint32_t code_point) {
        size_t cursor = 0;
        const std::string_view name = code_point == '&' ? "amp" : names.name_of(code_point, &cursor);
        if (!name.empty()) result.add(character, 0, name);
        uint32_t second = 0;
        if (!all) return;
        for (const entity& entity : html::entities_of(code_point)) {
            // Starting from 0 skips the rows for the single character, which has its name from
            // above. Of several names for the same pair only the first row counts.
            if (entity.second != second && (entity.vocabularies & words)) result.add(character, entity.second, { entity.name, entity.length });
            second = entity.second;
        }
    };
    if (!all)
        for (uint32_t character = 0; character < 64; character++) add_character(character, character);
    else if (set == utf_8) {
        uint32_t previous = 0;
        for (const entity& entity : html::all_entities()) {
            // Entities with the same first character stand together, and add_character handles the
            // whole group, so it is called once per group.
            if (entity.first != previous) add_character(entity.first, entity.first);
            previous = entity.first;
        }
    } else
        for (uint32_t byte = 0; byte < 256; byte++)
            if (const uint32_t code_point = charsets::to_unicode(set, byte); code_point != charsets::none) add_character(byte, code_point);
    return result.table;
}

// ENT_NOQUOTES and ENT_HTML401 are both 0: they mean that other bits are absent and cannot be
// tested with "&".
constexpr constant_row constants[] = {
    { "HTML_SPECIALCHARS", HTML_SPECIALCHARS },
    { "HTML_ENTITIES", HTML_ENTITIES },
    { "ENT_HTML401", ENT_HTML401 },
    { "ENT_COMPAT", ENT_COMPAT },
    { "ENT_QUOTES", ENT_QUOTES },
    { "ENT_NOQUOTES", ENT_NOQUOTES },
    { "ENT_IGNORE", ENT_IGNORE },
    { "ENT_SUBSTITUTE", ENT_SUBSTITUTE },
    { "ENT_DISALLOWED", ENT_DISALLOWED },
    { "ENT_XML1", ENT_XML1 },
    { "ENT_XHTML", ENT_XHTML },
    { "ENT_HTML5", ENT_HTML5 },
};

} // namespace

int html_minit(int, int module_number)
{
    register_constants(constants, module_number);
    return 0;
}

// The default ENT_COMPAT is repeated by value_or in the functions above, so the two have to change
// together.
extern constexpr vorn_function_entry html_functions[] = {
    fn<"htmlspecialchars(string $string, int $flags = ENT_COMPAT, ?string $encoding = null, bool $double_encode = true): string",
        escape_for_script<false>>,
    fn<"htmlspecialchars_decode(string $string, int $flags = ENT_COMPAT): string", decode_special>,
    fn<"html_entity_decode(string $string, int $flags = ENT_COMPAT, ?string $encoding = null): string", decode_all>,
    fn<"htmlentities(string $string, int $flags = ENT_COMPAT, ?string $encoding = null, bool $double_encode = true): string",
        escape_for_script<true>>,
    fn<"get_html_translation_table(int $table = HTML_SPECIALCHARS, int $flags = ENT_COMPAT, string $encoding = \"UTF-8\"): array",
        get_translation_table>,
    {},
};
