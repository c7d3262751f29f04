/* get_meta_tags(): name and content of the meta elements in the head of an HTML document.

   This is no HTML parser: it looks at tokens, and bad markup gives fewer entries, never an error. */
#include "ext/standard/files/meta_tags.h"

#include <ctype.h>
#include <string.h>

#include "Vorn/api/builders.h"
#include "Vorn/api/function.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/string.h"
#include "ext/standard/files/files.h"
#include "ext/standard/strings/strings.h"

namespace {

constexpr size_t longest_token = 8192;

int next_char(qel_meta_tags_data* state)
{
    if (!state->use_last_char) return _qel_stream_getc(state->stream);
    state->use_last_char = false;
    return state->last_char;
}

void push_back(qel_meta_tags_data* state, int character)
{
    state->last_char = character;
    state->use_last_char = true;
}

qel_meta_token read_string(qel_meta_tags_data* state, int quote)
{
    char text[longest_token];
    size_t length = 0;
    while (length < longest_token) {
        const int character = next_char(state);
        if (character <= 0 || character == quote) break;
        if (character == '<' || character == '>') {
            push_back(state, character);
            break;
        }
        text[length++] = char(character);
    }
    if (state->in_meta) state->text = vorn_string_init(text, length, false);
    return QEL_META_STRING;
}

qel_meta_token read_identifier(qel_meta_tags_data* state, int character)
{
    char text[longest_token];
    size_t length = 0;
    do {
        text[length++] = char(character);
        character = next_char(state);
    } while (length < longest_token && character > 0 && (isalnum(character) || strchr("-_.:", character)));
    if (character > 0) push_back(state, character);
    state->text = vorn_string_init(text, length, false);
    return QEL_META_IDENTIFIER;
}

} // namespace

qel_meta_token qel_next_meta_token(qel_meta_tags_data* state)
{
    for (;;) {
        const int character = next_char(state);
        switch (character) {
        case -1:
        case 0: return QEL_META_END;
        case '<': return QEL_META_OPEN_TAG;
        case '>': return QEL_META_CLOSE_TAG;
        case '/': return QEL_META_SLASH;
        case '=': return QEL_META_EQUALS;
        case ' ': return QEL_META_SPACE;
        case '\n':
        case '\r':
        case '\t': continue;
        case '"':
        case '\'': return read_string(state, character);
        default: return isalnum(character) ? read_identifier(state, character) : QEL_META_OTHER;
        }
    }
}

namespace {

/// What is known of the element that is being read.
class element {
public:
    void begin()
    {
        if (awaited != attribute::none) forget();
        is_open = true;
    }

    /// A word after "=", or the name of an attribute.
    void take_value(vorn_string* text)
    {
        vorn_string*& target = awaited == attribute::name ? name : content;
        vorn_string_release_if_any(target);
        target = vorn_string_init(text->val, text->len, false);
        if (awaited == attribute::name)
            for (size_t i = 0; i < target->len; i++)
                if (strchr(".\\+*?[^]$() ", target->val[i])) target->val[i] = '_';
        awaited = attribute::none;
    }
    void take_attribute(const vorn_string* text)
    {
        if (strcasecmp(text->val, "name") == 0)
            awaited = attribute::name;
        else if (strcasecmp(text->val, "content") == 0)
            awaited = attribute::content;
    }

    void end(qval* result)
    {
        if (name) {
            qel_strtolower(name->val, name->len);
            add_assoc_stringl_ex(result, name->val, name->len, content ? content->val : "", content ? content->len : 0);
        }
        forget();
        is_open = false;
    }

    void forget()
    {
        vorn_string_release_if_any(name);
        vorn_string_release_if_any(content);
        name = content = nullptr;
        awaited = attribute::none;
    }

    bool awaits_value() const { return awaited != attribute::none; }
    bool is_open = false;

private:
    enum class attribute { none, name, content } awaited = attribute::none;
    vorn_string *name = nullptr, *content = nullptr;
};

vorn_array* get_meta_tags(path filename, bool use_include_path)
{
    qel_stream* stream = _qel_stream_open_wrapper_ex(
        filename, "rb", QEL_OPEN_REPORT_ERRORS | (use_include_path ? QEL_OPEN_USE_PATH : 0), nullptr, file_globals.default_context);
    if (!stream) return nullptr;
    qval result;
    qval_set_array(&result, vorn_new_array(0));
    qel_meta_tags_data state = {};
    state.stream = stream;
    element element;
    bool is_head_over = false;
    for (qel_meta_token last = QEL_META_END, token; !is_head_over && (token = qel_next_meta_token(&state)) != QEL_META_END; last = token) {
        const bool is_word = token == QEL_META_IDENTIFIER;
        if (is_word && last == QEL_META_OPEN_TAG)
            state.in_meta = strcasecmp(state.text->val, "meta") == 0;
        else if (is_word && last == QEL_META_SLASH && element.is_open)
            is_head_over = strcasecmp(state.text->val, "head") == 0;
        else if (state.text && last == QEL_META_EQUALS && element.awaits_value())
            element.take_value(state.text);
        else if (is_word && state.in_meta)
            element.take_attribute(state.text);
        else if (token == QEL_META_OPEN_TAG)
            element.begin();
        else if (token == QEL_META_CLOSE_TAG) {
            element.end(&result);
            state.in_meta = false;
        }
        vorn_string_release_if_any(state.text);
        state.text = nullptr;
    }
    element.forget();
    files::close(stream);
    return result.arr;
}

} // namespace

extern constexpr vorn_function_entry meta_tag_functions[]
    = { fn<"get_meta_tags(string $filename, bool $use_include_path = false): array|false", get_meta_tags>, {} };
