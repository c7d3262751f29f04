/* The scanner proper: its states outside of strings, keywords, numbers, brackets.

   The text is followed by VORN_SCANNER_PADDING zero bytes, so a few bytes may be looked at without asking for the end. Long runs
   (text outside of code, comments, strings) ask for it, because the text itself may hold zero bytes. */
#include "Vorn/language/scanner.h"

#include <stdio.h>
#include <string_view>

#include "Vorn/base/decimal.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/services.h"
#include "Vorn/language/scanning.h"

vorn_language_scanner_globals language_scanner_globals;

using namespace source_bytes;
using namespace scanning;

// --- Shared with the strings

size_t scanning::count_lines(const char* from, const char* to)
{
    size_t lines = 0;
    for (; from < to; from++) lines += from[0] == '\n' || (from[0] == '\r' && from[1] != '\n');
    return lines;
}

void scanning::push_state(int state)
{
    vorn_stack_push(&scanner.state_stack, &scanner.state);
    scanner.state = state;
}

void scanning::pop_state()
{
    scanner.state = vorn_stack_int_top(&scanner.state_stack);
    vorn_stack_del_top(&scanner.state_stack);
}

void scanning::open_bracket(char bracket)
{
    vorn_nesting nesting = { bracket, compiler_globals.compiled_lineno };
    vorn_stack_push(&scanner.nesting_stack, &nesting);
}

void scanning::error_at(const char* place, const char* format, ...)
{
    if (scanner.heredoc_scan_only) {
        scanner.heredoc_scan_only = look_ahead_failed;
        return;
    }
    // The highlighter goes on after an error; one exception is enough.
    if (executor_globals.exception) return;
    char message[256];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(message, sizeof message, format, arguments);
    va_end(arguments);
    uint32_t line = compiler_globals.compiled_lineno;
    compiler_globals.compiled_lineno += count_lines(scanner.token_start, place);
    vorn_throw_exception(vorn_ce_parse_error, message, 0);
    compiler_globals.compiled_lineno = line;
}

void scanning::set_name(qval* value, const char* text, size_t length)
{
    if (!scanner.heredoc_scan_only) qval_set_bytes(value, text, length);
}

void scanning::set_text(qval* value, const char* text, size_t length)
{
    if (scanner.heredoc_scan_only) return;
    if (!scanner.output_filter) {
        qval_set_bytes(value, text, length);
        return;
    }
    char* converted;
    size_t converted_length;
    if (scanner.output_filter(&converted, &converted_length, text, length) == VORN_CONVERSION_FAILED) {
        qval_set_bytes(value, text, length);
        return;
    }
    qval_set_bytes(value, converted, converted_length);
    _efree(converted);
}

namespace {

// --- Brackets

/// Quotes whose text comes in several tokens are on the stack, too.
constexpr char closing_of(char bracket) { return bracket == '(' ? ')' : bracket == '[' ? ']' : bracket == '{' ? '}' : bracket; }

void report_unclosed(vorn_nesting opened, char closing)
{
    const char* place = scanner.token_start;
    char line[32] = "", mismatch[32] = "";
    if (opened.lineno != compiler_globals.compiled_lineno) snprintf(line, sizeof line, " on line %u", opened.lineno);
    if (closing) snprintf(mismatch, sizeof mismatch, " does not match '%c'", closing);
    error_at(place, "Unclosed '%c'%s%s", opened.bracket, line, mismatch);
}

int close_bracket(const char* end, char bracket, bool for_parser)
{
    scanner.cursor = end;
    auto opened = static_cast<vorn_nesting*>(vorn_stack_top(&scanner.nesting_stack));
    if (opened && closing_of(opened->bracket) == bracket) {
        vorn_stack_del_top(&scanner.nesting_stack);
        return bracket;
    }
    if (opened)
        report_unclosed(*opened, bracket);
    else
        error_at(scanner.token_start, "Unmatched '%c'", bracket);
    return failed(for_parser, bracket);
}

// --- Keywords

struct keyword {
    std::string_view text;
    int token;
};
constexpr keyword keywords[] = {
    { "abstract", T_ABSTRACT },
    { "and", T_AND },
    { "array", T_ARRAY },
    { "as", T_AS },
    { "break", T_BREAK },
    { "callable", T_CALLABLE },
    { "case", T_CASE },
    { "catch", T_CATCH },
    { "class", T_CLASS },
    { "clone", T_CLONE },
    { "const", T_CONST },
    { "continue", T_CONTINUE },
    { "declare", T_DECLARE },
    { "default", T_DEFAULT },
    { "die", T_EXIT },
    { "do", T_DO },
    { "echo", T_ECHO },
    { "else", T_ELSE },
    { "elseif", T_ELSEIF },
    { "empty", T_EMPTY },
    { "enddeclare", T_ENDDECLARE },
    { "endfor", T_ENDFOR },
    { "endforeach", T_ENDFOREACH },
    { "endif", T_ENDIF },
    { "endswitch", T_ENDSWITCH },
    { "endwhile", T_ENDWHILE },
    { "eval", T_EVAL },
    { "exit", T_EXIT },
    { "extends", T_EXTENDS },
    { "final", T_FINAL },
    { "finally", T_FINALLY },
    { "fn", T_FN },
    { "for", T_FOR },
    { "foreach", T_FOREACH },
    { "function", T_FUNCTION },
    { "global", T_GLOBAL },
    { "goto", T_GOTO },
    { "if", T_IF },
    { "implements", T_IMPLEMENTS },
    { "include", T_INCLUDE },
    { "include_once", T_INCLUDE_ONCE },
    { "instanceof", T_INSTANCEOF },
    { "insteadof", T_INSTEADOF },
    { "interface", T_INTERFACE },
    { "isset", T_ISSET },
    { "list", T_LIST },
    { "match", T_MATCH },
    { "namespace", T_NAMESPACE },
    { "new", T_NEW },
    { "or", T_OR },
    { "print", T_PRINT },
    { "private", T_PRIVATE },
    { "protected", T_PROTECTED },
    { "public", T_PUBLIC },
    { "require", T_REQUIRE },
    { "require_once", T_REQUIRE_ONCE },
    { "return", T_RETURN },
    { "static", T_STATIC },
    { "switch", T_SWITCH },
    { "throw", T_THROW },
    { "trait", T_TRAIT },
    { "try", T_TRY },
    { "unset", T_UNSET },
    { "use", T_USE },
    { "var", T_VAR },
    { "while", T_WHILE },
    { "xor", T_XOR },
    { "yield", T_YIELD },
    { "__class__", T_MAGIC_CLASS },
    { "__dir__", T_MAGIC_DIR },
    { "__file__", T_MAGIC_FILE },
    { "__function__", T_MAGIC_FUNCTION },
    { "__halt_compiler", T_HALT_COMPILER },
    { "__line__", T_MAGIC_LINE },
    { "__method__", T_MAGIC_METHOD },
    { "__namespace__", T_MAGIC_NAMESPACE },
    { "__trait__", T_MAGIC_TRAIT },
};
constexpr size_t longest_keyword = 15;

/// Length and three characters tell all keywords apart; the factor spreads them without a collision.
constexpr uint8_t keyword_hash(const char* text, size_t length)
{
    auto lower = [&](size_t i) { return uint32_t{ static_cast<uint8_t>(text[i] | 0x20) }; };
    uint32_t key = length | lower(0) << 8 | lower(length / 3) << 16 | lower(length - 1) << 24;
    return key * 0x6718d14bu >> 24;
}

constexpr auto keyword_table = [] {
    std::array<uint8_t, 256> table{};
    for (size_t i = 0; i < std::size(keywords); i++) {
        uint8_t& slot = table[keyword_hash(keywords[i].text.data(), keywords[i].text.size())];
        if (slot) __builtin_unreachable(); // does not compile when two keywords share a slot: find another factor then
        slot = i + 1;
    }
    return table;
}();

bool equals_ignoring_case(std::string_view lower, const char* text, size_t length)
{
    if (lower.size() != length) return false;
    for (size_t i = 0; i < length; i++)
        if ((text[i] | 0x20) != (lower[i] | 0x20)) return false;
    return true;
}

int find_keyword(const char* text, size_t length)
{
    if (length < 2 || length > longest_keyword) return 0;
    uint8_t slot = keyword_table[keyword_hash(text, length)];
    return slot && equals_ignoring_case(keywords[slot - 1].text, text, length) ? keywords[slot - 1].token : 0;
}

// --- Names

int name(qval* value)
{
    const char* start = scanner.token_start;
    const char* end = skip(label, start);
    if (end[0] == '\\' && is(letter, end[1])) {
        const char* first_end = end;
        while (end[0] == '\\' && is(letter, end[1])) end = skip(label, end + 2);
        bool relative = equals_ignoring_case("namespace", start, first_end - start);
        if (relative) start = first_end + 1;
        set_name(value, start, end - start);
        return take(end, relative ? T_NAME_RELATIVE : T_NAME_QUALIFIED);
    }
    int token = find_keyword(start, end - start);
    if (token == T_YIELD) {
        const char* next = skip(whitespace, end);
        if (next > end && equals_ignoring_case("from", next, 4) && !is(label, next[4])) return take(next + 4, T_YIELD_FROM);
    }
    if (token) return take(end, token);
    set_name(value, start, end - start);
    return take(end, T_IDENTIFIER);
}

int backslash(qval* value)
{
    const char* end = scanner.token_start;
    while (end[0] == '\\' && is(letter, end[1])) end = skip(label, end + 2);
    if (end == scanner.token_start) return take(end + 1, T_BACKSLASH);
    set_name(value, scanner.token_start + 1, end - scanner.token_start - 1);
    return take(end, T_NAME_FULLY_QUALIFIED);
}

// --- Numbers

/// Digits with single "_" between them.
const char* skip_digits(uint8_t kind, const char* text)
{
    while (is(kind, *text) || (*text == '_' && is(kind, text[1]))) text++;
    return text;
}

int digit_value(char c) { return is(digit, c) ? c - '0' : (c | 0x20) - 'a' + 10; }

/// An integer literal without separators: exact when it fits 63 bits, else the nearest double.
int whole_number(qval* value, const char* digits, int base)
{
    uint64_t number = 0;
    for (const char* p = digits; *p; p++) {
        if (__builtin_mul_overflow(number, static_cast<uint64_t>(base), &number)
            || __builtin_add_overflow(number, static_cast<uint64_t>(digit_value(*p)), &number) || number > INT64_MAX) {
            qval_set_double(value,
                base == 10       ? vorn_strtod(digits, nullptr)
                    : base == 16 ? vorn_hex_strtod(digits, nullptr)
                    : base == 8  ? vorn_oct_strtod(digits, nullptr)
                                 : vorn_bin_strtod(digits, nullptr));
            return T_FLOAT;
        }
    }
    qval_set_int(value, number);
    return T_INTEGER;
}

int number(qval* value, bool for_parser)
{
    const char* start = scanner.token_start;
    const char* end;
    int base = 10;
    bool fraction = false;
    if (start[0] == '0' && (start[1] | 0x20) == 'x' && is(hex_digit, start[2])) {
        base = 16;
        start += 2;
        end = skip_digits(hex_digit, start);
    } else if (start[0] == '0' && (start[1] | 0x20) == 'b' && (start[2] == '0' || start[2] == '1')) {
        base = 2;
        start += 2;
        for (end = start; *end == '0' || *end == '1' || (*end == '_' && (end[1] == '0' || end[1] == '1'));) end++;
    } else {
        end = skip_digits(digit, start);
        if (*end == '.') {
            fraction = true;
            end++;
            if (is(digit, *end)) end = skip_digits(digit, end);
        }
        if ((*end | 0x20) == 'e') {
            const char* exponent = end[1] == '+' || end[1] == '-' ? end + 2 : end + 1;
            if (is(digit, *exponent)) {
                fraction = true;
                end = skip_digits(digit, exponent);
            }
        }
        if (!fraction && *start == '0' && end > start + 1) base = 8;
    }
    scanner.cursor = end;

    char small[64];
    char* digits = end - start < static_cast<ptrdiff_t>(sizeof small) ? small : static_cast<char*>(_emalloc(end - start + 1));
    char* digits_end = digits;
    for (const char* p = start; p < end; p++)
        if (*p != '_') *digits_end++ = *p;
    *digits_end = 0;

    int token;
    size_t octal_length = base == 8 ? strspn(digits, "01234567") : 0;
    bool invalid = base == 8 && digits[octal_length];
    if (invalid) {
        error_at(scanner.token_start, "Invalid numeric literal");
        digits[octal_length] = 0;
    }
    if (fraction) {
        qval_set_double(value, vorn_strtod(digits, nullptr));
        token = T_FLOAT;
    } else {
        token = whole_number(value, digits, base);
    }
    if (digits != small) _efree(digits);
    return invalid ? failed(for_parser, token) : token;
}

// --- Comments

int line_comment(const char* text)
{
    for (; text < scanner.limit && !is(newline, *text); text++)
        if (text[0] == '?' && text[1] == '>') break;
    return take(text, T_COMMENT);
}

int block_comment(bool for_parser)
{
    const char* start = scanner.token_start;
    auto end = static_cast<const char*>(memmem(start + 2, scanner.limit - start - 2, "*/", 2));
    if (!end) {
        error_at(start, "Unterminated comment starting line %u", compiler_globals.compiled_lineno);
        return failed(for_parser, take(scanner.limit, T_COMMENT));
    }
    end += 2;
    if (start[2] != '*' || !is(whitespace, start[3])) return take(end, T_COMMENT);
    if (!scanner.heredoc_scan_only) {
        if (compiler_globals.doc_comment) vorn_string_release(compiler_globals.doc_comment);
        compiler_globals.doc_comment = vorn_string_init(start, end - start, false);
    }
    return take(end, T_DOC_COMMENT);
}

// --- Code

constexpr struct {
    std::string_view type;
    int token;
} casts[] = {
    { "int", T_INT_CAST },
    { "integer", T_INT_CAST },
    { "bool", T_BOOL_CAST },
    { "boolean", T_BOOL_CAST },
    { "string", T_STRING_CAST },
    { "binary", T_STRING_CAST },
    { "array", T_ARRAY_CAST },
    { "float", T_DOUBLE_CAST },
    { "double", T_DOUBLE_CAST },
    { "real", T_DOUBLE_CAST },
    { "object", T_OBJECT_CAST },
    { "unset", T_UNSET_CAST },
};

/// `text` stands behind "("; 0 when this is no cast.
int cast(const char* text, bool for_parser)
{
    const char* type = skip(blank, text);
    const char* type_end = skip(label, type);
    const char* end = skip(blank, type_end);
    if (type == type_end || *end != ')') return 0;
    for (const auto& row : casts) {
        if (!equals_ignoring_case(row.type, type, type_end - type)) continue;
        scanner.cursor = end + 1;
        if (row.type != "real" || !for_parser) return row.token;
        error_at(scanner.token_start, "The (real) cast has been removed, use (float) instead");
        return T_ERROR;
    }
    return 0;
}

/// By first character, longer ones first.
constexpr struct operator_text {
    char text[4];
    int token;
} operators[] = {
    { "!==", T_NOT_IDENTICAL },
    { "!=", T_NOT_EQUAL },
    { "%=", T_MOD_EQUAL },
    { "&&", T_BOOLEAN_AND },
    { "&=", T_AND_EQUAL },
    { "**=", T_POWER_EQUAL },
    { "**", T_POWER },
    { "*=", T_MUL_EQUAL },
    { "++", T_INCREMENT },
    { "+=", T_PLUS_EQUAL },
    { "--", T_DECREMENT },
    { "-=", T_MINUS_EQUAL },
    { "...", T_ELLIPSIS },
    { ".=", T_CONCAT_EQUAL },
    { "/=", T_DIV_EQUAL },
    { "::", T_DOUBLE_COLON },
    { "<=>", T_SPACESHIP },
    { "<<=", T_SHIFT_LEFT_EQUAL },
    { "<<", T_SHIFT_LEFT },
    { "<=", T_SMALLER_OR_EQUAL },
    { "<>", T_NOT_EQUAL },
    { "===", T_IDENTICAL },
    { "==", T_EQUAL },
    { "=>", T_DOUBLE_ARROW },
    { ">>=", T_SHIFT_RIGHT_EQUAL },
    { ">>", T_SHIFT_RIGHT },
    { ">=", T_GREATER_OR_EQUAL },
    { "?\?=", T_COALESCE_EQUAL },
    { "?\?", T_COALESCE },
    { "^=", T_XOR_EQUAL },
    { "|=", T_OR_EQUAL },
    { "||", T_BOOLEAN_OR },
};
/// Position + 1 of the first operator that begins with a character.
constexpr auto first_operator = [] {
    std::array<uint8_t, 128> table{};
    for (size_t i = std::size(operators); i-- > 0;) table[operators[i].text[0]] = i + 1;
    return table;
}();

int operator_token(const char* start)
{
    char first = start[0];
    for (size_t i = first_operator[first] - 1; i < std::size(operators) && operators[i].text[0] == first; i++) {
        const char* text = operators[i].text;
        if (text[1] == start[1] && (!text[2] || text[2] == start[2])) return take(start + (text[2] ? 3 : 2), operators[i].token);
    }
    return take(start + 1, first);
}

int close_tag(const char* start)
{
    const char* end = start + 2;
    scanner.state = VORN_SCAN_INLINE_HTML;
    if (end[0] == '\n' || (end[0] == '\r' && end[1] == '\n')) {
        end = skip_newline(end);
        compiler_globals.increment_lineno = 1; // counts after the token, whose own line is reported
    }
    return take(end, T_CLOSE_TAG);
}

int code(qval* value, bool for_parser)
{
    const char* start = scanner.token_start;
    if (start >= scanner.limit) return at_end(for_parser);
    char first = *start;
    if (is(letter, first)) return name(value);
    switch (first) {
    case ' ':
    case '\t':
    case '\n':
    case '\r': return take(skip(whitespace, start), T_WHITESPACE);
    case '$':
        if (!is(letter, start[1])) return take(start + 1, '$');
        scanner.cursor = skip(label, start + 2);
        set_name(value, start + 1, scanner.cursor - start - 1);
        return T_VARIABLE;
    case '0' ... '9': return number(value, for_parser);
    case '.': return is(digit, start[1]) ? number(value, for_parser) : operator_token(start);
    case '\'': return single_quoted(value, for_parser);
    case '"': return double_quoted(value, for_parser);
    case '`':
        open_bracket('`');
        scanner.state = VORN_SCAN_BACKQUOTE;
        return take(start + 1, '`');
    case '\\': return backslash(value);
    case '#':
        if (start[1] != '[') return line_comment(start + 1);
        open_bracket('[');
        return take(start + 2, T_ATTRIBUTE);
    case '/':
        if (start[1] == '/') return line_comment(start + 2);
        return start[1] == '*' ? block_comment(for_parser) : operator_token(start);
    case '(':
        if (int token = is(letter | blank, start[1]) ? cast(start + 1, for_parser) : 0) return token;
        [[fallthrough]];
    case '[': open_bracket(first); return take(start + 1, first);
    case '{':
        open_bracket('{');
        push_state(VORN_SCAN_SCRIPT);
        return take(start + 1, '{');
    case '}':
        if (compiler_globals.doc_comment && !scanner.heredoc_scan_only) {
            vorn_string_release(compiler_globals.doc_comment);
            compiler_globals.doc_comment = nullptr;
        }
        if (!vorn_stack_is_empty(&scanner.state_stack)) pop_state();
        [[fallthrough]];
    case ')':
    case ']': return close_bracket(start + 1, first, for_parser);
    case '?':
        if (start[1] == '>') return close_tag(start);
        if (start[1] != '-' || start[2] != '>') return operator_token(start);
        push_state(VORN_SCAN_PROPERTY);
        return take(start + 3, T_NULLSAFE_ARROW);
    case '-':
        if (start[1] != '>') return operator_token(start);
        push_state(VORN_SCAN_PROPERTY);
        return take(start + 2, T_ARROW);
    case '<':
        if (int token = start[1] == '<' && start[2] == '<' ? heredoc_start(start + 3, for_parser) : 0) return token;
        return operator_token(start);
    case ';':
    case ',':
    case '~':
    case '@': return take(start + 1, first);
    }
    if (first > 0 && first_operator[first]) return operator_token(start);
    return take(start + 1, T_INVALID_CHARACTER);
}

/// Behind "->": the name of a property may be a keyword.
int property(qval* value, bool for_parser)
{
    const char* start = scanner.token_start;
    if (start >= scanner.limit) return at_end(for_parser);
    if (is(whitespace, *start)) return take(skip(whitespace, start), T_WHITESPACE);
    if (start[0] == '-' && start[1] == '>') return take(start + 2, T_ARROW);
    if (start[0] == '?' && start[1] == '-' && start[2] == '>') return take(start + 3, T_NULLSAFE_ARROW);
    pop_state();
    if (!is(letter, *start)) return rescan;
    scanner.cursor = skip(label, start);
    set_name(value, start, scanner.cursor - start);
    return T_IDENTIFIER;
}

/// Behind "${" in a string: a name alone, or any code.
int variable_name(qval* value)
{
    const char* start = scanner.token_start;
    const char* end = is(letter, *start) ? skip(label, start) : start;
    scanner.state = VORN_SCAN_SCRIPT;
    if (end == start || (*end != '[' && *end != '}')) return rescan;
    set_name(value, start, end - start);
    return take(end, T_VARIABLE_NAME);
}

/// Inside the brackets of "$name[...]" in a string. Numbers that would read differently as array keys stay text.
int offset(qval* value, bool for_parser)
{
    const char* start = scanner.token_start;
    if (start >= scanner.limit) return at_end(for_parser);
    if (is(digit, *start)) {
        const char* end = skip_digits(digit, start);
        if (start[0] == '0' && (start[1] | 0x20) == 'x' && is(hex_digit, start[2])) end = skip_digits(hex_digit, start + 2);
        if (start[0] == '0' && (start[1] | 0x20) == 'b' && (start[2] == '0' || start[2] == '1')) end = start + 2 + strspn(start + 2, "01");
        size_t length = end - start;
        bool plain = skip(digit, start) == end && (*start != '0' || length == 1);
        if (plain && (length < 19 || (length == 19 && memcmp(start, "9223372036854775808", 19) < 0))) {
            int64_t number = 0;
            for (const char* p = start; p < end; p++) number = number * 10 + (*p - '0');
            qval_set_int(value, number);
        } else {
            set_text(value, start, length);
        }
        return take(end, T_OFFSET_NUMBER);
    }
    if (is(letter, *start)) {
        scanner.cursor = skip(label, start);
        set_text(value, start, scanner.cursor - start); // a key, like one between quotes
        return T_IDENTIFIER;
    }
    if (*start == '$' && is(letter, start[1])) {
        scanner.cursor = skip(label, start + 2);
        set_name(value, start + 1, scanner.cursor - start - 1);
        return T_VARIABLE;
    }
    if (is(whitespace, *start) || *start == '\\' || *start == '\'' || *start == '#') {
        // An empty token that the grammar refuses on this line.
        pop_state();
        qval_set_null(value);
        return T_STRING_CONTENT;
    }
    if (*start == ']') pop_state();
    if (*start < ' ' || *start == 0x7F) return take(start + 1, T_INVALID_CHARACTER);
    return take(start + 1, *start);
}

// --- Text outside of code

struct tag {
    int token;
    int length;
};
/// What "<?" at `text` opens; no token when it is only text.
tag open_tag(const char* text)
{
    if (text[2] == '=') return { T_OPEN_TAG_WITH_ECHO, 3 };
    if (equals_ignoring_case("qel", text + 2, 3)) {
        if (text + 5 >= scanner.limit) return { T_OPEN_TAG, 5 };
        if (is(whitespace, text[5])) return { T_OPEN_TAG, text[5] == '\r' && text[6] == '\n' ? 7 : 6 };
    }
    if (compiler_globals.short_tags) return { T_OPEN_TAG, 2 };
    return { 0, 0 };
}

int inline_html(qval* value, bool for_parser)
{
    const char* start = scanner.token_start;
    if (start >= scanner.limit) return at_end(for_parser);
    const char* end = start;
    for (;; end++) {
        end = static_cast<const char*>(memchr(end, '<', scanner.limit - end));
        if (!end) {
            end = scanner.limit;
            break;
        }
        if (end[1] != '?') continue;
        tag opened = open_tag(end);
        if (!opened.token) continue;
        if (end > start) break;
        scanner.state = VORN_SCAN_SCRIPT;
        return take(end + opened.length, opened.token);
    }
    if (!scanner.output_filter) {
        qval_set_bytes(value, start, end - start);
        return take(end, T_INLINE_HTML);
    }
    char* converted;
    size_t converted_length;
    size_t consumed = scanner.output_filter(&converted, &converted_length, start, end - start);
    if (consumed == VORN_CONVERSION_FAILED) {
        qval_set_bytes(value, start, end - start);
        return take(end, T_INLINE_HTML);
    }
    qval_set_bytes(value, converted, converted_length);
    _efree(converted);
    return take(consumed && consumed < static_cast<size_t>(end - start) ? start + consumed : end, T_INLINE_HTML);
}

/// The first line may name the interpreter: "#!/usr/bin/env qel".
int shebang()
{
    const char* text = scanner.cursor;
    scanner.state = VORN_SCAN_INLINE_HTML;
    if (text[0] != '#' || text[1] != '!') return rescan;
    while (text < scanner.limit && !is(newline, *text)) text++;
    if (text < scanner.limit) {
        text = skip_newline(text);
        compiler_globals.compiled_lineno++;
    }
    return take(text, rescan);
}

int scan(qval* value, bool for_parser)
{
    switch (scanner.state) {
    case VORN_SCAN_SCRIPT: return code(value, for_parser);
    case VORN_SCAN_PROPERTY: return property(value, for_parser);
    case VORN_SCAN_BACKQUOTE: return interpolated(value, for_parser, '`');
    case VORN_SCAN_DOUBLE_QUOTES: return interpolated(value, for_parser, '"');
    case VORN_SCAN_HEREDOC:
    case VORN_SCAN_NOWDOC: return heredoc_body(value, for_parser);
    case VORN_SCAN_END_HEREDOC: return heredoc_end();
    case VORN_SCAN_VARIABLE_NAME: return variable_name(value);
    case VORN_SCAN_OFFSET: return offset(value, for_parser);
    case VORN_SCAN_SHEBANG: return shebang();
    default: return inline_html(value, for_parser);
    }
}

bool can_span_lines(int token)
{
    switch (token) {
    case T_WHITESPACE:
    case T_INLINE_HTML:
    case T_COMMENT:
    case T_DOC_COMMENT:
    case T_OPEN_TAG:
    case T_YIELD_FROM:
    case T_QUOTED_STRING:
    case T_STRING_CONTENT:
    case T_HEREDOC_START: return true;
    default: return false;
    }
}

} // namespace

int scanning::at_end(bool for_parser)
{
    auto opened = static_cast<vorn_nesting*>(vorn_stack_top(&scanner.nesting_stack));
    if (!opened) return 0;
    report_unclosed(*opened, 0);
    return failed(for_parser, 0);
}

int lex_scan(qval* value, vorn_parser_value* parser_value)
{
    const bool for_parser = parser_value != nullptr;
    for (;;) {
        uint32_t line = compiler_globals.compiled_lineno;
        scanner.token_start = scanner.cursor;
        qval_set_undef(value);
        int token = scan(value, for_parser);
        if (token == rescan) continue;
        scanner.token_length = scanner.cursor - scanner.token_start;
        if (can_span_lines(token)) compiler_globals.compiled_lineno += count_lines(scanner.token_start, scanner.cursor);
        if (scanner.on_event) {
            scanner.on_event(VORN_ON_TOKEN, token, line, scanner.token_start, scanner.token_length, scanner.on_event_context);
        }
        if (!for_parser) return token;
        switch (token) {
        case T_WHITESPACE:
        case T_COMMENT:
        case T_DOC_COMMENT:
        case T_OPEN_TAG: continue;
        case T_CLOSE_TAG: return ';';
        case T_OPEN_TAG_WITH_ECHO: token = T_ECHO; break;
        case T_STRING_CONTENT:
            // A heredoc's indentation or last newline, of which nothing is left.
            if (value->type == QVAL_TYPE_STRING && value->str->len == 0) continue;
            break;
        }
        if (value->type != QVAL_TYPE_UNDEF)
            parser_value->ast = vorn_ast_create_qval_with_lineno(value, line);
        else
            parser_value->ident = { static_cast<uint32_t>(scanner.token_start - scanner.buffer_start), scanner.token_length };
        return token;
    }
}

int vorn_lex_tstring(qval* value, vorn_identifier_ref identifier)
{
    const char* text = scanner.buffer_start + identifier.offset;
    if (identifier.len == 3 && memcmp(text, "<?=", 3) == 0) {
        vorn_throw_exception(vorn_ce_parse_error, "Cannot use \"<?=\" as an identifier", 0);
        return -1;
    }
    if (scanner.on_event) scanner.on_event(VORN_ON_IDENTIFIER, T_IDENTIFIER, 0, text, identifier.len, scanner.on_event_context);
    qval_set_bytes(value, text, identifier.len);
    return 0;
}

void vorn_scanner_activate()
{
    compiler_globals.parse_error = 0;
    compiler_globals.doc_comment = nullptr;
    compiler_globals.function_flags = 0;
    vorn_stack_init(&scanner.state_stack, sizeof(int32_t));
    vorn_stack_init(&scanner.nesting_stack, sizeof(vorn_nesting));
    vorn_ptr_stack_init(&scanner.heredoc_label_stack);
    scanner.heredoc_scan_only = scan_normally;
}

void vorn_scanner_deactivate()
{
    if (compiler_globals.doc_comment) vorn_string_release(compiler_globals.doc_comment);
    compiler_globals.doc_comment = nullptr;
    vorn_stack_destroy(&scanner.state_stack);
    vorn_stack_destroy(&scanner.nesting_stack);
    free_heredoc_labels();
    scanner.heredoc_scan_only = scan_normally;
    scanner.on_event = nullptr;
}
