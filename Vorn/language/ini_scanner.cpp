/* The scanner of configuration text. What a byte means depends on where it stands: in a key, a section, an offset or a value.

   Of all the tokens that could begin at a byte the longest one counts; that is why a run of text is measured first and named
   afterwards. The end is always the limit: the text needs no padding. */
#include <stdlib.h>
#include <string.h>
#include <string_view>
#include <strings.h>

#include "Vorn/base/errors.h"
#include "Vorn/language/characters.h"
#include "Vorn/language/ini_grammar.hpp"
#include "Vorn/language/source.h"

vorn_ini_scanner_globals ini_scanner_globals;

using namespace source_bytes;

namespace {

enum state : int32_t { statement, offset, section, value, raw_section, double_quoted, variable, raw_value };

constexpr auto& scanner = ini_scanner_globals;

char at(const char* text) { return text < scanner.limit ? *text : 0; }
bool at_end(const char* text) { return text >= scanner.limit; }
bool is_at(uint8_t wanted, const char* text) { return !at_end(text) && is(wanted, *text); }

const char* skip_blanks(const char* text)
{
    while (is_at(blank, text)) text++;
    return text;
}

int take(const char* end, int token)
{
    scanner.cursor = end;
    return token;
}

void push_state(int next)
{
    vorn_stack_push(&scanner.state_stack, &scanner.state);
    scanner.state = next;
}

void pop_state()
{
    scanner.state = vorn_stack_int_top(&scanner.state_stack);
    vorn_stack_del_top(&scanner.state_stack);
}

const char* skip_newline(const char* text) { return at(text) == '\r' && at(text + 1) == '\n' ? text + 2 : text + 1; }

void count_lines(const char* from, const char* to)
{
    for (; from < to; from++) scanner.lineno += *from == '\n' || (*from == '\r' && at(from + 1) != '\n');
}

/// `text` stands at a newline, a comment or the end of the text.
int end_of_line(const char* text)
{
    while (!at_end(text) && !is(newline, *text)) text++;
    if (!at_end(text)) {
        text = skip_newline(text);
        scanner.lineno++;
    }
    scanner.state = statement;
    return take(text, END_OF_LINE);
}
bool ends_line(const char* text) { return at_end(text) || *text == ';' || is(newline, *text); }

void set_trimmed(qval* result, const char* from, const char* to)
{
    while (from < to && is(blank, *from)) from++;
    while (from < to && is(blank, to[-1])) to--;
    *result = ini_parsing::text(from, to - from);
}

// --- Words with a meaning of their own

constexpr struct {
    const char* text;
    int token;
} words[] = {
    { "true", BOOL_TRUE },
    { "on", BOOL_TRUE },
    { "yes", BOOL_TRUE },
    { "false", BOOL_FALSE },
    { "off", BOOL_FALSE },
    { "no", BOOL_FALSE },
    { "none", BOOL_FALSE },
    { "null", NULL_NULL },
};

int find_word(const char* text, size_t length)
{
    for (const auto& word : words)
        if (strlen(word.text) == length && strncasecmp(word.text, text, length) == 0) return word.token;
    return 0;
}

int take_word(qval* result, const char* end, int token)
{
    if (scanner.scanner_mode == VORN_INI_SCANNER_TYPED) {
        if (token == NULL_NULL)
            qval_set_null(result);
        else
            qval_set_bool(result, token == BOOL_TRUE);
    } else {
        *result = ini_parsing::text("1", token == BOOL_TRUE);
    }
    return take(end, token);
}

// --- Runs of text

constexpr std::string_view ends_key = "=\n\r\t;&|^$~(){}!\"[]", ends_value = "= \t\n\r;&|^~()!\"'", ends_name = "\n\r;\"']", operators = "&|^~()!";
bool one_of(std::string_view set, const char* text) { return set.find(*text) != set.npos; }

bool begins_variable(const char* text) { return at(text) == '$' && at(text + 1) == '{'; }

const char* skip_key(const char* text)
{
    while (!at_end(text) && !one_of(ends_key, text)) text++;
    return text;
}

const char* skip_value(const char* text)
{
    while (!at_end(text) && !one_of(ends_value, text) && !begins_variable(text)) text++;
    return text;
}

/// In sections and offsets blanks belong to the text, and a backslash protects the byte behind it.
const char* skip_name(const char* text)
{
    while (!at_end(text) && !one_of(ends_name, text) && !begins_variable(text)) text += *text == '\\' && !at_end(text + 1) ? 2 : 1;
    return text;
}

bool is_constant(const char* text, const char* end)
{
    if (!is(letter, *text) || *text < 0) return false;
    while (text<end&& * text> 0 && is(label, *text)) text++;
    return text == end;
}

/// Digits with a "-" in front, or with one point among them.
bool is_number(const char* text, const char* end)
{
    bool negative = *text == '-';
    text += negative;
    int digits = 0, points = 0;
    for (; text < end; text++) {
        if (is(digit, *text))
            digits++;
        else if (*text == '.' && !negative)
            points++;
        else
            return false;
    }
    return digits > 0 && points <= 1;
}

/// Text between quotes of its own, or 0.
int single_quoted(qval* result, const char* start)
{
    auto end = at(start) == '\'' ? static_cast<const char*>(memchr(start + 1, '\'', scanner.limit - start - 1)) : nullptr;
    if (!end) return 0;
    *result = ini_parsing::text(start + 1, end - start - 1);
    count_lines(start, end);
    return take(end + 1, TC_RAW);
}

/// What sections, offsets and values have in common; 0 when none of it begins here.
int part(qval* result, const char* start)
{
    const char* text = skip_blanks(start);
    if (at(text) == '"') {
        push_state(double_quoted);
        return take(text + 1, '"');
    }
    if (begins_variable(start)) {
        push_state(variable);
        return take(start + 2, TC_DOLLAR_CURLY);
    }
    return single_quoted(result, start);
}

int named_run(qval* result, const char* start, const char* end)
{
    *result = ini_parsing::text(start, end - start);
    if (is_constant(start, end)) return take(end, TC_CONSTANT);
    if (is_number(start, end)) return take(end, TC_NUMBER);
    return take(end, skip_blanks(start) >= end ? TC_WHITESPACE : TC_STRING);
}

// --- States

int scan_statement(qval* result, const char* start)
{
    start = skip_blanks(start);
    if (at_end(start)) return take(start, 0);
    if (ends_line(start)) return end_of_line(start);
    bool raw = scanner.scanner_mode == VORN_INI_SCANNER_RAW;
    if (*start == '[') {
        scanner.state = raw ? raw_section : section;
        return take(start + 1, TC_SECTION);
    }
    if (*start == '=') {
        scanner.state = raw ? raw_value : value;
        return take(skip_blanks(start + 1), '=');
    }
    const char* end = skip_key(start);
    if (end == start) return take(start + 1, static_cast<unsigned char>(*start));
    const char* key_end = end;
    end = skip_blanks(end);
    if (at(end) == '[') {
        scanner.state = offset;
        set_trimmed(result, start, key_end);
        return take(skip_blanks(end + 1), TC_OFFSET);
    }
    while (is(blank, key_end[-1])) key_end--;
    if (int word = find_word(start, key_end - start)) return take_word(result, end, word);
    set_trimmed(result, start, key_end);
    return take(end, TC_LABEL);
}

int scan_value(qval* result, const char* start)
{
    const char* text = skip_blanks(start);
    if (ends_line(text)) return end_of_line(text);
    if (int token = part(result, start)) return token;
    if (*start == '=') {
        // A second "=" is an error, which the statement state makes of it.
        scanner.state = statement;
        return take(start, END_OF_LINE);
    }
    if (text > start) {
        *result = ini_parsing::text(start, text - start);
        return take(text, TC_WHITESPACE);
    }
    if (one_of(operators, start)) return take(skip_blanks(start + 1), *start);
    const char* end = skip_value(start);
    if (end == start) return take(start + 1, static_cast<unsigned char>(*start));
    if (int word = find_word(start, end - start)) {
        const char* behind = skip_blanks(end);
        if (ends_line(behind)) return take_word(result, behind, word);
    }
    int token = named_run(result, start, end);
    result->u2 = ini_parsing::perhaps_number;
    return token;
}

int close_section(const char* bracket)
{
    const char* end = skip_blanks(bracket + 1);
    if (is_at(newline, end)) {
        end = skip_newline(end);
        scanner.lineno++;
    }
    scanner.state = statement;
    return take(end, ']');
}

int scan_section(qval* result, const char* start)
{
    if (at(start) == ']') return close_section(start);
    if (at_end(start)) return take(start, 0);
    if (ends_line(start)) return end_of_line(start);
    if (int token = part(result, start)) return token;
    const char* end = skip_name(start);
    return end == start ? take(start + 1, static_cast<unsigned char>(*start)) : named_run(result, start, end);
}

int scan_offset(qval* result, const char* start)
{
    const char* text = skip_blanks(start);
    if (at(text) != ']') return scan_section(result, start);
    scanner.state = statement;
    return take(text + 1, ']');
}

int scan_raw_section(qval* result, const char* start)
{
    const char* end = start;
    while (!at_end(end) && *end != ']' && !is(newline, *end)) end++;
    if (end == start) return at_end(end) ? take(end, 0) : *end == ']' ? close_section(end) : end_of_line(end);
    *result = ini_parsing::text(start, end - start);
    return take(end, TC_RAW);
}

int scan_raw_value(qval* result, const char* start)
{
    start = skip_blanks(start);
    if (ends_line(start)) return end_of_line(start);
    const char* end = start;
    for (bool quoted = false; !at_end(end) && !is(newline, *end) && (quoted || *end != ';'); end++)
        if (*end == '"') quoted = !quoted;
    scanner.cursor = end;
    while (is(blank, end[-1])) end--;
    if (end - start >= 2 && *start == '"' && end[-1] == '"') {
        start++;
        end--;
    }
    *result = ini_parsing::text(start, end - start);
    return TC_RAW;
}

int scan_double_quoted(qval* result, const char* start)
{
    if (at_end(start)) return take(start, 0);
    if (*start == '"') {
        pop_state();
        return take(skip_blanks(start + 1), '"');
    }
    if (begins_variable(start)) {
        push_state(variable);
        return take(start + 2, TC_DOLLAR_CURLY);
    }
    // "C:\folder\" at the end of a line: there the quote closes the text all the same.
    auto protects = [](const char* text) {
        if (*text != '\\' || at_end(text + 1)) return false;
        return text[1] == '\\' || text[1] == '$' || (text[1] == '"' && !at_end(text + 2) && !is(newline, text[2]));
    };
    const char* end = start;
    while (!at_end(end) && *end != '"' && !begins_variable(end)) end += protects(end) ? 2 : 1;

    vorn_string* string = vorn_string_alloc(end - start, compiler_globals.ini_parser_unbuffered_errors);
    char* out = string->val;
    for (const char* text = start; text < end; text++) {
        if (protects(text)) text++;
        *out++ = *text;
    }
    *out = 0;
    string->len = out - string->val;
    *result = {};
    qval_set_new_string(result, string);
    count_lines(start, end);
    return take(end, TC_QUOTED_STRING);
}

int scan_variable(qval* result, const char* start)
{
    if (at_end(start)) return take(start, 0);
    const char* end = skip_key(start);
    if (end > start) {
        set_trimmed(result, start, end);
        return take(end, TC_VARNAME);
    }
    if (*start == '}') pop_state();
    return take(start + 1, static_cast<unsigned char>(*start));
}

int scan(qval* result, const char* start)
{
    switch (scanner.state) {
    case offset: return scan_offset(result, start);
    case section: return scan_section(result, start);
    case value: return scan_value(result, start);
    case raw_section: return scan_raw_section(result, start);
    case double_quoted: return scan_double_quoted(result, start);
    case variable: return scan_variable(result, start);
    case raw_value: return scan_raw_value(result, start);
    default: return scan_statement(result, start);
    }
}

int open(const char* text, size_t length, int scanner_mode, vorn_file_handle* handle)
{
    if (scanner_mode < VORN_INI_SCANNER_NORMAL || scanner_mode > VORN_INI_SCANNER_TYPED) {
        vorn_error(E_WARNING, "Invalid scanner mode");
        return -1;
    }
    if (length >= 3 && memcmp(text, "\xEF\xBB\xBF", 3) == 0) {
        text += 3;
        length -= 3;
    }
    scanner = {};
    scanner.buffer_start = scanner.token_start = scanner.cursor = text;
    scanner.limit = text + length;
    scanner.file_handle = handle;
    scanner.lineno = 1;
    scanner.scanner_mode = scanner_mode;
    if (handle && handle->filename) scanner.filename = strdup(handle->filename);
    vorn_stack_init(&scanner.state_stack, sizeof(int32_t));
    return 0;
}

} // namespace

int vorn_ini_next_token(qval* result)
{
    qval_set_undef(result);
    scanner.token_start = scanner.cursor;
    scanner.token_lineno = scanner.lineno;
    int token = scan(result, scanner.cursor);
    scanner.token_length = scanner.cursor - scanner.token_start;
    return token;
}

int vorn_ini_scanner_open_file(vorn_file_handle* handle, int scanner_mode)
{
    char* text;
    size_t length;
    if (vorn_stream_fixup(handle, &text, &length) != 0) return -1;
    if (open(text, length, scanner_mode, handle) == 0) return 0;
    vorn_file_handle_dtor(handle);
    return -1;
}

int vorn_ini_scanner_open_string(const char* text, int scanner_mode) { return open(text, strlen(text), scanner_mode, nullptr); }

void vorn_ini_scanner_resume(const char* place, int line)
{
    scanner.lineno = line;
    end_of_line(place);
    vorn_stack_clean(&scanner.state_stack, nullptr, false);
}

void vorn_ini_scanner_close()
{
    vorn_stack_destroy(&scanner.state_stack);
    free(scanner.filename);
    scanner.filename = nullptr;
}

int vorn_ini_current_line() { return scanner.lineno; }
const char* vorn_ini_current_filename() { return scanner.filename ? scanner.filename : "Unknown"; }
