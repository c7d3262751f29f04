/* strip_tags(): text without the tags of HTML and XML, without comments and without blocks of code.

   One pass reads a copy and writes what stays over the original, which never grows. Tags that may stay are recorded while they are read,
   and written when they have ended. */
#include <ctype.h>
#include <string.h>

#include "Vorn/api/function.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/smart_str.h"
#include "ext/standard/arrays/elements.h"
#include "ext/standard/strings/characters.h"
#include "ext/standard/strings/strings.h"

namespace {

/// Whether the name of a recorded tag, in the form "<name>", occurs in the allowed ones.
bool is_allowed(std::string_view tag, std::string_view allowed)
{
    if (tag.empty()) return false;
    vorn_string* name = vorn_string_alloc(tag.size() + 1, false);
    char* to = name->val;
    bool in_name = false;
    for (size_t i = 0; i < tag.size(); i++) {
        const char c = characters::to_lower(tag[i]);
        if (c == '>') break;
        if (c == '<') {
            *to++ = c;
            continue;
        }
        if (isspace(static_cast<unsigned char>(c))) {
            if (in_name) break;
            continue;
        }
        const bool closes = c == '/' && ((i && tag[i - 1] == '<') || (i + 1 < tag.size() && tag[i + 1] == '>'));
        if (!closes) {
            *to++ = c;
            in_name = true;
        }
    }
    *to++ = '>';
    const bool found = vorn_memnstr(allowed.data(), name->val, size_t(to - name->val), allowed.data() + allowed.size());
    vorn_string_free(name);
    return found;
}

class tag_stripper {
public:
    tag_stripper(std::string_view input, char* output, std::string_view allowed, bool tag_spaces)
        : input(input)
        , to(output)
        , allowed(allowed)
        , tag_spaces(tag_spaces)
    {
    }

    /// The end of what was written.
    char* run()
    {
        for (at = 0; at < input.size(); at++) {
            const char c = input[at];
            switch (state) {
            case in_text: text(c); break;
            case in_tag: tag(c); break;
            case in_code: code(c); break;
            case in_declaration: declaration(c); break;
            case in_comment:
                if (c == '>' && !quote && before(1) == '-' && before(2) == '-') leave();
                break;
            }
        }
        smart_str_free(&recorded);
        return to;
    }

private:
    std::string_view input;
    char* to;
    std::string_view allowed;
    bool tag_spaces;
    size_t at = 0;
    enum { in_text, in_tag, in_code, in_declaration, in_comment } state = in_text;
    int depth = 0; // of "<" in tags; a ">" for each is skipped
    char quote = 0; // that a run began with
    char last_in_code = 0; // the last quote or parenthesis that mattered
    int parentheses = 0;
    bool is_xml = false; // the tag is an XML declaration
    smart_str recorded = {}; // the tag being read, when some are allowed

    char before(size_t distance) const { return at >= distance ? input[at - distance] : 0; }
    bool follows(std::string_view lower_case) const
    {
        if (at < lower_case.size()) return false;
        for (size_t i = 0; i < lower_case.size(); i++)
            if (vorn_tolower_ascii(input[at - lower_case.size() + i]) != lower_case[i]) return false;
        return true;
    }
    bool begins_tag() const { return tag_spaces || at + 1 >= input.size() || !isspace(static_cast<unsigned char>(input[at + 1])); }
    void record(char c)
    {
        if (!allowed.empty()) smart_str_appendc(&recorded, c);
    }
    void forget_tag()
    {
        if (recorded.s) recorded.s->len = 0;
    }
    void toggle_quote(char c)
    {
        if (at && (!quote || quote == c)) quote = quote ? 0 : c;
    }
    /// A ">" that belongs to an inner "<", or stands in quotes. Neither is recorded, as little as a "<" in quotes: a browser may see quotes
    /// elsewhere, and a tag of its own between them.
    bool is_inner_end()
    {
        if (!depth) return quote;
        depth--;
        return true;
    }
    void leave()
    {
        quote = 0;
        state = in_text;
        forget_tag();
    }

    void text(char c)
    {
        if (c == '<' && begins_tag()) {
            state = in_tag;
            forget_tag();
            record(c);
        } else if (c == '>' && depth)
            depth--;
        else if (c)
            *to++ = c;
    }

    void tag(char c)
    {
        switch (c) {
        case 0: return;
        case '<':
            if (quote) return;
            if (begins_tag())
                depth++;
            else
                record(c);
            return;
        case '>':
            if (is_inner_end() || (is_xml && before(1) == '-')) return;
            is_xml = false;
            record(c);
            if (recorded.s && is_allowed({ recorded.s->val, recorded.s->len }, allowed))
                to = static_cast<char*>(mempcpy(to, recorded.s->val, recorded.s->len));
            leave();
            return;
        case '"':
        case '\'': toggle_quote(c); break;
        case '!':
        case '?':
            if (before(1) != '<') break;
            state = c == '!' ? in_declaration : in_code;
            parentheses = 0;
            return;
        }
        record(c);
    }

    void code(char c)
    {
        const bool in_string = last_in_code == '"' || last_in_code == '\'';
        switch (c) {
        case '(':
        case ')':
            if (in_string) return;
            last_in_code = c;
            parentheses += c == '(' ? 1 : -1;
            return;
        case '>':
            if (!is_inner_end() && !parentheses && last_in_code != '"' && before(1) == '?') leave();
            return;
        case '"':
        case '\'':
            if (before(1) == '\\') return;
            if (last_in_code == c)
                last_in_code = 0;
            else if (last_in_code != '\\')
                last_in_code = c;
            toggle_quote(c);
            return;
        case 'l':
        case 'L':
            if (!follows("<?xm")) return;
            state = in_tag;
            is_xml = true;
            return;
        }
    }

    void declaration(char c)
    {
        switch (c) {
        case '>':
            if (!is_inner_end()) leave();
            return;
        case '"':
        case '\'':
            if (before(1) != '\\') toggle_quote(c);
            return;
        case '-':
            if (before(1) == '-' && before(2) == '!') state = in_comment;
            return;
        case 'e':
        case 'E':
            if (follows("doctyp")) state = in_tag;
            return;
        }
    }
};

} // namespace

size_t qel_strip_tags_ex(char* buffer, size_t length, const char* allowed, size_t allowed_length, bool allow_tag_spaces)
{
    char* copy = _estrndup(buffer, length);
    char* allowed_copy = allowed ? vorn_str_tolower_dup(allowed, allowed_length) : nullptr;
    tag_stripper stripper({ copy, length }, buffer, { allowed_copy ? allowed_copy : "", allowed ? allowed_length : 0 }, allow_tag_spaces);
    const size_t new_length = size_t(stripper.run() - buffer);
    if (new_length < length) buffer[new_length] = 0;
    _efree(copy);
    if (allowed_copy) _efree(allowed_copy);
    return new_length;
}

size_t qel_strip_tags(char* buffer, size_t length, const char* allowed, size_t allowed_length)
{
    return qel_strip_tags_ex(buffer, length, allowed, allowed_length, false);
}

namespace {

/// ["a", "b"] as "<a><b>"; null after throwing.
vorn_string* join_tags(still_array names)
{
    smart_str tags = {};
    for (vorn_element element : elements(names)) {
        vorn_string* name = qval_try_get_string_func(&element.val);
        if (!name) {
            smart_str_free(&tags);
            return nullptr;
        }
        smart_str_appendc(&tags, '<');
        smart_str_append(&tags, name);
        smart_str_appendc(&tags, '>');
        vorn_string_release(name);
    }
    return smart_str_extract(&tags);
}

vorn_string* strip_tags(vorn_string* string, qval* allowed_tags)
{
    vorn_string* allowed = nullptr;
    if (allowed_tags && allowed_tags->type == QVAL_TYPE_ARRAY) {
        allowed = join_tags(still_array(allowed_tags->arr));
        if (!allowed) return nullptr;
    } else if (allowed_tags && allowed_tags->type == QVAL_TYPE_STRING)
        allowed = vorn_string_hold(allowed_tags->str);
    vorn_string* result = vorn_string_init(string->val, string->len, false);
    const size_t length = qel_strip_tags(result->val, result->len, allowed ? allowed->val : nullptr, allowed ? allowed->len : 0);
    vorn_string_release_if_any(allowed);
    return vorn_string_resize(result, length);
}

} // namespace

extern constexpr vorn_function_entry tag_functions[] = {
    fn<"strip_tags(string $string, array|string|null $allowed_tags = null): string", strip_tags>,
    {},
};
