/* The scanner between quotes: strings, interpolation, escapes, heredocs.

   A heredoc loses the indentation of its closing marker on every line, but the marker comes last and the parts between
   interpolated code are delivered before it. So the text is first scanned ahead as far as the marker. */
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/language/scanning.h"

using namespace source_bytes;
using namespace scanning;

namespace {

bool begins_interpolation(const char* text)
{
    if (text[0] == '$') return is(letter, text[1]) || text[1] == '{';
    return text[0] == '{' && text[1] == '$';
}

// --- Escapes

/// `text` stands behind "\u{"; gives the place behind "}", or null after an error.
const char* code_point(const char* text, const char* end, uint32_t* result)
{
    const char* digits = text;
    *result = 0;
    bool too_large = false;
    for (; text < end && is(hex_digit, *text); text++) {
        *result = *result * 16 + vorn_hex_digit(*text);
        too_large |= *result > 0x10FFFF;
        if (too_large) *result = 0;
    }
    if (text == digits || text >= end || *text != '}') return nullptr;
    if (too_large) *result = UINT32_MAX;
    return text + 1;
}

constexpr char simple_escape(char character)
{
    switch (character) {
    case 'n': return '\n';
    case 't': return '\t';
    case 'r': return '\r';
    case 'v': return '\v';
    case 'e': return '\x1B';
    case 'f': return '\f';
    case '\\':
    case '$': return character;
    default: return 0;
    }
}

/// What an error needs to name its line: where the string's text ends in the source.
int invalid_escape(bool for_parser, const char* rest, const char* end, const char* source_end, const char* message)
{
    error_at(source_end - (end - rest), "%s", message);
    return failed(for_parser, 0);
}

/// Decodes in place; the text only gets shorter. `quote` is 0 in a heredoc.
int decode_escapes(vorn_string* string, char quote, const char* source_end, bool for_parser)
{
    char* out = string->val;
    const char* text = out;
    const char* end = out + string->len;
    int result = 0;
    while (auto escape = static_cast<const char*>(memchr(text, '\\', end - text))) {
        memmove(out, text, escape - text);
        out += escape - text;
        text = escape + 1;
        if (text == end) {
            *out++ = '\\';
            break;
        }
        char character = *text;
        if (char decoded = simple_escape(character)) {
            *out++ = decoded;
            text++;
        } else if (quote && character == quote) {
            *out++ = quote;
            text++;
        } else if (character >= '0' && character <= '7') {
            const char* digits = text;
            int number = 0;
            while (text < end && text < digits + 3 && *text >= '0' && *text <= '7') number = number * 8 + (*text++ - '0');
            if (number > 0377 && !scanner.heredoc_scan_only) {
                vorn_error(E_COMPILE_WARNING, "Octal escape sequence overflow \\%.3s is greater than \\377", digits);
            }
            *out++ = number;
        } else if ((character | 0x20) == 'x' && text + 1 < end && is(hex_digit, text[1])) {
            int number = 0;
            const char* digits = ++text;
            for (; text < end && text < digits + 2 && is(hex_digit, *text); text++) number = number * 16 + vorn_hex_digit(*text);
            *out++ = number;
        } else if (character == 'u' && text + 1 < end && text[1] == '{') {
            uint32_t number;
            const char* next = code_point(text + 2, end, &number);
            if (!next || number == UINT32_MAX) {
                result = invalid_escape(for_parser, text, end, source_end,
                    next ? "Invalid UTF-8 codepoint escape sequence: Codepoint too large" : "Invalid UTF-8 codepoint escape sequence");
                if (for_parser) break;
                *out++ = '\\';
                continue;
            }
            out = unicode::put_utf8(out, number);
            text = next;
        } else {
            *out++ = '\\';
        }
    }
    memmove(out, text, end - text);
    out += end - text;
    *out = 0;
    string->len = out - string->val;
    return result;
}

// --- Values

/// Hands a string that the caller has made to the value, through the output filter and without keeping a block for a byte.
void deliver(qval* value, vorn_string* string)
{
    if (scanner.output_filter || string->len < 2) {
        set_text(value, string->val, string->len);
        vorn_string_release(string);
    } else {
        qval_set_new_string(value, string);
    }
}

/// 0, or T_ERROR for the parser.
int set_decoded(qval* value, const char* text, size_t length, char quote, bool for_parser)
{
    if (scanner.heredoc_scan_only) return 0;
    if (!memchr(text, '\\', length)) {
        set_text(value, text, length);
        return 0;
    }
    vorn_string* string = vorn_string_init(text, length, false);
    if (int error = decode_escapes(string, quote, text + length, for_parser)) {
        vorn_string_release(string);
        return error;
    }
    deliver(value, string);
    return 0;
}

/// "$name" in a string, with at most one step behind it. `start` stands at "$".
int simple_variable(qval* value, const char* start)
{
    const char* end = skip(label, start + 2);
    if (*end == '[')
        push_state(VORN_SCAN_OFFSET);
    else if ((end[0] == '-' && end[1] == '>' && is(letter, end[2])) || (end[0] == '?' && end[1] == '-' && end[2] == '>' && is(letter, end[3])))
        push_state(VORN_SCAN_PROPERTY);
    set_name(value, start + 1, end - start - 1);
    return take(end, T_VARIABLE);
}

/// The token that begins_interpolation has found. "}" closes what "${" and "{$" open, for brackets as for states.
int interpolation(qval* value, const char* start)
{
    if (start[0] == '$' && start[1] != '{') return simple_variable(value, start);
    open_bracket('{');
    push_state(start[0] == '$' ? VORN_SCAN_VARIABLE_NAME : VORN_SCAN_SCRIPT);
    return start[0] == '$' ? take(start + 2, T_DOLLAR_OPEN_BRACE) : take(start + 1, T_OPEN_BRACE_DOLLAR);
}

// --- Heredocs

vorn_heredoc_label* current_label() { return static_cast<vorn_heredoc_label*>(scanner.heredoc_label_stack.top_element[-1]); }

void push_label(const char* text, size_t length)
{
    auto label = static_cast<vorn_heredoc_label*>(_emalloc(sizeof(vorn_heredoc_label)));
    *label = { _estrndup(text, length), static_cast<int32_t>(length), 0, false, compiler_globals.compiled_lineno };
    vorn_ptr_stack_n_push(&scanner.heredoc_label_stack, 1, label);
}

void pop_label()
{
    void* label;
    vorn_ptr_stack_n_pop(&scanner.heredoc_label_stack, 1, &label);
    _efree(static_cast<vorn_heredoc_label*>(label)->label);
    _efree(label);
}

/// The closing marker at the start of a line. Notes its indentation; false when something else stands there.
bool closing_marker(const char* text, vorn_heredoc_label* heredoc, bool* mixed)
{
    const char* marker = skip(blank, text);
    if (scanner.limit - marker < heredoc->length || memcmp(marker, heredoc->label, heredoc->length) != 0) return false;
    if (is(label, marker[heredoc->length])) return false;
    size_t indentation = marker - text;
    bool spaces = memchr(text, ' ', indentation) != nullptr, tabs = memchr(text, '\t', indentation) != nullptr;
    *mixed = spaces && tabs;
    scanner.heredoc_indentation = heredoc->indentation = indentation;
    scanner.heredoc_indentation_uses_spaces = heredoc->indentation_uses_spaces = spaces;
    return true;
}

int mixed_indentation(const char* place, bool for_parser, int token)
{
    error_at(place, "Invalid indentation - tabs and spaces cannot be mixed");
    return failed(for_parser, token);
}

int too_little_indentation(const char* place, int wanted, bool for_parser, int token)
{
    error_at(place, "Invalid body indentation level (expecting an indentation level of at least %d)", wanted);
    return failed(for_parser, token);
}

/// Scans the body, nested heredocs included, to learn how far the closing marker is indented. The first token of the body is
/// returned, because it decides whether the first line is indented at all.
int find_indentation(vorn_heredoc_label* heredoc)
{
    vorn_language_scanner_globals saved = scanner;
    uint32_t line = compiler_globals.compiled_lineno;
    uint8_t increment = compiler_globals.increment_lineno;
    scanner.heredoc_scan_only = look_ahead;
    scanner.on_event = nullptr;
    vorn_stack_init(&scanner.state_stack, sizeof(int32_t));
    vorn_stack_init(&scanner.nesting_stack, sizeof(vorn_nesting));
    vorn_ptr_stack_init(&scanner.heredoc_label_stack);
    push_label(heredoc->label, heredoc->length);

    qval unused;
    int first = 0, depth = 1;
    while (depth > 0) {
        int token = lex_scan(&unused, nullptr);
        qval_release_plain(&unused);
        if (!first) first = token;
        if (!token || scanner.heredoc_scan_only == look_ahead_failed) break;
        if (token == T_HEREDOC_START) depth++;
        if (token == T_HEREDOC_END) depth--;
    }
    if (depth == 0) {
        heredoc->indentation = scanner.heredoc_indentation;
        heredoc->indentation_uses_spaces = scanner.heredoc_indentation_uses_spaces;
    }
    vorn_stack_destroy(&scanner.state_stack);
    vorn_stack_destroy(&scanner.nesting_stack);
    free_heredoc_labels();
    scanner = saved;
    compiler_globals.compiled_lineno = line;
    compiler_globals.increment_lineno = increment;
    return first;
}

/// Cuts the indentation from the start of every line. `at_line_start` tells whether the text begins a line, `whole_last_line`
/// whether its last line is complete. Lines without anything but blanks may be shorter. 0 or an error token.
int strip_indentation(
    vorn_string* string, const vorn_heredoc_label* heredoc, bool at_line_start, bool whole_last_line, const char* source, bool for_parser)
{
    char* out = string->val;
    const char* text = out;
    const char* end = out + string->len;
    for (bool line_start = at_line_start; text <= end; line_start = true) {
        auto line_end = text;
        while (line_end < end && !is(newline, *line_end)) line_end++;
        if (line_start) {
            const char* content = text;
            for (int i = 0; i < heredoc->indentation; i++, content++) {
                if (content == line_end && (content < end || whole_last_line)) break;
                if (content == end || !is(blank, *content)) {
                    return too_little_indentation(source + (content - string->val), heredoc->indentation, for_parser, 0);
                }
                if ((*content == ' ') != heredoc->indentation_uses_spaces) {
                    return mixed_indentation(source + (content - string->val), for_parser, 0);
                }
            }
            text = content;
        }
        const char* next = line_end < end ? skip_newline(line_end) : end;
        memmove(out, text, next - text);
        out += next - text;
        if (line_end == end) break;
        text = next;
    }
    *out = 0;
    string->len = out - string->val;
    return 0;
}

int set_heredoc_text(qval* value, const char* text, size_t length, bool whole_last_line, bool for_parser)
{
    const vorn_heredoc_label* heredoc = current_label();
    bool raw = scanner.state == VORN_SCAN_NOWDOC;
    if (scanner.heredoc_scan_only) return 0;
    if (!heredoc->indentation && (raw || !memchr(text, '\\', length))) {
        set_text(value, text, length);
        return 0;
    }
    vorn_string* string = vorn_string_init(text, length, false);
    int error = 0;
    if (heredoc->indentation) error = strip_indentation(string, heredoc, is(newline, text[-1]), whole_last_line, text, for_parser);
    if (!error && !raw) error = decode_escapes(string, 0, text + length, for_parser);
    if (error) {
        vorn_string_release(string);
        return error;
    }
    deliver(value, string);
    return 0;
}

} // namespace

int scanning::single_quoted(qval* value, bool for_parser)
{
    const char* start = scanner.token_start;
    const char* end = start + 1;
    bool escapes = false;
    for (; end < scanner.limit && *end != '\''; end++) {
        if (*end != '\\') continue;
        escapes = true;
        end++;
    }
    if (end >= scanner.limit) {
        error_at(start, "Unclosed \"'\"");
        return failed(for_parser, take(scanner.limit, T_STRING_CONTENT));
    }
    scanner.cursor = end + 1;
    if (!escapes || scanner.heredoc_scan_only) {
        set_text(value, start + 1, end - start - 1);
        return T_QUOTED_STRING;
    }
    vorn_string* string = vorn_string_alloc(end - start - 1, false);
    char* out = string->val;
    for (const char* text = start + 1; text < end; text++) {
        if (*text == '\\' && (text[1] == '\\' || text[1] == '\'')) text++;
        *out++ = *text;
    }
    *out = 0;
    string->len = out - string->val;
    deliver(value, string);
    return T_QUOTED_STRING;
}

int scanning::double_quoted(qval* value, bool for_parser)
{
    const char* start = scanner.token_start;
    const char* end = start + 1;
    for (; end < scanner.limit; end++) {
        if (*end == '"') {
            scanner.cursor = end + 1;
            int error = set_decoded(value, start + 1, end - start - 1, '"', for_parser);
            return error ? error : T_QUOTED_STRING;
        }
        if (*end == '\\')
            end++;
        else if (begins_interpolation(end))
            break;
    }
    if (end > scanner.limit) end = scanner.limit;
    scanner.scanned_string_length = end - start - 1;
    open_bracket('"');
    scanner.state = VORN_SCAN_DOUBLE_QUOTES;
    return take(start + 1, '"');
}

int scanning::interpolated(qval* value, bool for_parser, char quote)
{
    const char* start = scanner.token_start;
    if (start >= scanner.limit) return at_end(for_parser);
    const char* end = start + scanner.scanned_string_length;
    scanner.scanned_string_length = 0;
    if (end == start) {
        if (*start == quote) {
            vorn_stack_del_top(&scanner.nesting_stack);
            scanner.state = VORN_SCAN_SCRIPT;
            return take(start + 1, quote);
        }
        if (begins_interpolation(start)) return interpolation(value, start);
        for (; end < scanner.limit && *end != quote && !begins_interpolation(end); end++)
            if (*end == '\\') end++;
        if (end > scanner.limit) end = scanner.limit;
    }
    scanner.cursor = end;
    int error = set_decoded(value, start, end - start, quote, for_parser);
    return error ? error : T_STRING_CONTENT;
}

int scanning::heredoc_start(const char* after_operator, bool for_parser)
{
    const char* name = skip(blank, after_operator);
    char quote = *name == '\'' || *name == '"' ? *name++ : 0;
    if (!is(letter, *name)) return 0;
    const char* name_end = skip(label, name);
    if (quote && *name_end != quote) return 0;
    const char* line_end = quote ? name_end + 1 : name_end;
    if (!is(newline, *line_end)) return 0;

    const char* body = scanner.cursor = skip_newline(line_end);
    scanner.state = quote == '\'' ? VORN_SCAN_NOWDOC : VORN_SCAN_HEREDOC;
    push_label(name, name_end - name);
    vorn_heredoc_label* heredoc = current_label();
    bool mixed;
    if (closing_marker(body, heredoc, &mixed)) {
        scanner.state = VORN_SCAN_END_HEREDOC;
        return mixed ? mixed_indentation(body, for_parser, T_HEREDOC_START) : static_cast<int>(T_HEREDOC_START);
    }
    if (quote == '\'' || scanner.heredoc_scan_only) return T_HEREDOC_START;
    int first = find_indentation(heredoc);
    if (heredoc->indentation && (first == T_VARIABLE || first == T_DOLLAR_OPEN_BRACE || first == T_OPEN_BRACE_DOLLAR)) {
        return too_little_indentation(body, heredoc->indentation, for_parser, T_HEREDOC_START);
    }
    return T_HEREDOC_START;
}

int scanning::heredoc_body(qval* value, bool for_parser)
{
    const char* start = scanner.token_start;
    if (start >= scanner.limit) {
        error_at(start, "Unclosed '<<<%.99s' on line %u", current_label()->label, current_label()->lineno);
        return failed(for_parser, 0);
    }
    bool raw = scanner.state == VORN_SCAN_NOWDOC;
    if (!raw && begins_interpolation(start)) return interpolation(value, start);

    const char* end = start;
    const char* text_end = nullptr;
    bool mixed = false;
    while (end < scanner.limit) {
        if (is(newline, *end)) {
            const char* line = skip_newline(end);
            if (line <= scanner.limit && closing_marker(line, current_label(), &mixed)) {
                text_end = end;
                end = line;
                break;
            }
            end = line;
        } else if (!raw && begins_interpolation(end)) {
            break;
        } else {
            // An escaped character cannot begin interpolation, but an escaped newline may still come before the marker.
            end += *end == '\\' && !is(newline, end[1]) ? 2 : 1;
        }
    }
    if (end > scanner.limit) end = scanner.limit;
    scanner.cursor = end;
    if (mixed) return mixed_indentation(end, for_parser, T_STRING_CONTENT);
    // The newline before the marker is no part of the text, but of the token.
    int error = set_heredoc_text(value, start, (text_end ? text_end : end) - start, text_end != nullptr, for_parser);
    if (text_end) scanner.state = VORN_SCAN_END_HEREDOC;
    return error ? error : T_STRING_CONTENT;
}

int scanning::heredoc_end()
{
    const char* end = skip(blank, scanner.token_start) + current_label()->length;
    pop_label();
    scanner.state = VORN_SCAN_SCRIPT;
    return take(end, T_HEREDOC_END);
}

void scanning::free_heredoc_labels()
{
    while (vorn_ptr_stack_num_elements(&scanner.heredoc_label_stack)) pop_label();
    vorn_ptr_stack_destroy(&scanner.heredoc_label_stack);
}
