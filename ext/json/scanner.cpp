/* JSON text to tokens, one a call, each with its value.

   The NUL behind the text ends every loop, so nothing compares positions. A string is read twice when it has escapes or bad bytes: once to
   measure and check it, once to decode it into a string of exactly that length. */
#include <array>
#include <string_view>

#include "Vorn/base/characters.h"
#include "Vorn/base/decimal.h"
#include "ext/json/codec.h"

namespace {

using bytes = const unsigned char*;

using ascii::is_digit;

/// Bytes that a string holds without further questions.
constexpr auto is_plain = [] {
    std::array<bool, 256> table = {};
    for (unsigned byte = 0x20; byte < 0x80; byte++) table[byte] = byte != '"' && byte != '\\';
    return table;
}();

constexpr bool continues(unsigned char byte, unsigned char from = 0x80, unsigned char to = 0xBF) { return byte >= from && byte <= to; }

/// The length of the UTF-8 sequence that begins here with a byte above 0x7F; 0 when there is none.
size_t sequence_length(bytes at)
{
    const unsigned char lead = at[0];
    if (lead < 0xC2 || lead > 0xF4) return 0;
    if (lead < 0xE0) return continues(at[1]) ? 2 : 0;
    if (lead < 0xF0) return continues(at[1], lead == 0xE0 ? 0xA0 : 0x80, lead == 0xED ? 0x9F : 0xBF) && continues(at[2]) ? 3 : 0;
    return continues(at[1], lead == 0xF0 ? 0x90 : 0x80, lead == 0xF4 ? 0x8F : 0xBF) && continues(at[2]) && continues(at[3]) ? 4 : 0;
}

int fail(qel_json_scanner* scanner, bytes at, int error)
{
    scanner->cursor = at;
    scanner->errcode = error;
    return JSON_TOKEN_ERROR;
}

// --- Escapes

/// The value of four hexadecimal digits, or -1.
int read_unit(bytes at)
{
    int unit = 0;
    for (int i = 0; i < 4; i++) {
        const unsigned char letter = at[i] | 0x20;
        if (is_digit(at[i]))
            unit = unit * 16 + (at[i] - '0');
        else if (letter >= 'a' && letter <= 'f')
            unit = unit * 16 + (letter - 'a' + 10);
        else
            return -1;
    }
    return unit;
}

struct escape {
    uint32_t character;
    int length; // of the sequence; 0: there is none, -1: half of a surrogate pair
};

escape read_escape(bytes at)
{
    switch (at[1]) {
    case '"':
    case '\\':
    case '/': return { at[1], 2 };
    case 'b': return { '\b', 2 };
    case 'f': return { '\f', 2 };
    case 'n': return { '\n', 2 };
    case 'r': return { '\r', 2 };
    case 't': return { '\t', 2 };
    case 'u': break;
    default: return {};
    }
    const int unit = read_unit(at + 2);
    if (unit < 0) return {};
    if (unit < 0xD800 || unit > 0xDFFF) return { uint32_t(unit), 6 };
    const int low = unit < 0xDC00 && at[6] == '\\' && at[7] == 'u' ? read_unit(at + 8) : -1;
    if (low < 0xDC00 || low > 0xDFFF) return { 0, -1 };
    return { 0x10000 + (uint32_t(unit - 0xD800) << 10) + uint32_t(low - 0xDC00), 12 };
}

// --- Strings

/// Decodes what has been checked already.
void decode_string(qel_json_scanner* scanner, bytes at)
{
    const auto copy_up_to = [&](bytes end) {
        scanner->pstr = static_cast<unsigned char*>(mempcpy(scanner->pstr, scanner->str_start, size_t(end - scanner->str_start)));
    };
    for (;;) {
        while (is_plain[*at]) at++;
        if (*at == '"') break;
        if (*at == '\\') {
            copy_up_to(at);
            const escape sequence = read_escape(at);
            scanner->pstr = unicode::put_utf8(scanner->pstr, sequence.character);
            scanner->str_start = at += sequence.length;
        } else if (const size_t length = sequence_length(at))
            at += length;
        else {
            copy_up_to(at);
            if (scanner->options & JSON_INVALID_UTF8_SUBSTITUTE) scanner->pstr = unicode::put_utf8(scanner->pstr, 0xFFFD);
            scanner->str_start = ++at;
        }
    }
    copy_up_to(at);
}

/// The same string for the same bytes, as long as its place is not taken by another one.
vorn_string* remember_key(qel_json_keys* keys, const char* key, size_t length)
{
    const uint64_t h = vorn_hash_func(key, length);
    vorn_string*& known = keys->strings[h % std::size(keys->strings)];
    if (!known || known->h != h || !vorn_string_equals_bytes(known, key, length)) {
        if (known) vorn_string_release(known);
        known = vorn_string_init(key, length, false);
        known->h = h;
    }
    return vorn_string_hold(known);
}

int finish_string(qel_json_scanner* scanner, bytes end, qel_json_keys* keys)
{
    const size_t length = size_t(end - scanner->str_start - scanner->str_esc + scanner->utf8_invalid_count);
    scanner->cursor = end + 1;
    if (!length) {
        qval_set_string(&scanner->value, vorn_empty_string);
        return JSON_TOKEN_EMPTY_STRING;
    }
    const bool is_copy = !scanner->str_esc && !scanner->utf8_invalid;
    if (keys && is_copy) {
        qval_set_new_string(&scanner->value, remember_key(keys, reinterpret_cast<const char*>(scanner->str_start), length));
        return JSON_TOKEN_STRING;
    }
    vorn_string* string = vorn_string_alloc(length, false);
    qval_set_new_string(&scanner->value, string);
    string->val[length] = 0;
    if (!is_copy) {
        scanner->pstr = reinterpret_cast<unsigned char*>(string->val);
        decode_string(scanner, scanner->str_start);
    } else
        memcpy(string->val, scanner->str_start, length);
    return JSON_TOKEN_STRING;
}

int scan_string(qel_json_scanner* scanner, bytes at, qel_json_keys* keys)
{
    scanner->str_start = at;
    scanner->str_esc = scanner->utf8_invalid_count = 0;
    scanner->utf8_invalid = 0;
    for (;;) {
        while (is_plain[*at]) at++;
        if (*at == '"') return finish_string(scanner, at, keys);
        if (*at < 0x20) return fail(scanner, at, JSON_ERROR_CTRL_CHAR); // also the end of the text
        if (*at == '\\') {
            const escape sequence = read_escape(at);
            if (sequence.length <= 0) return fail(scanner, at, sequence.length ? JSON_ERROR_UTF16 : JSON_ERROR_SYNTAX);
            scanner->str_esc += sequence.length - unicode::utf8_length(sequence.character);
            at += sequence.length;
        } else if (const size_t length = sequence_length(at))
            at += length;
        else {
            const bool substitute = scanner->options & JSON_INVALID_UTF8_SUBSTITUTE;
            if (!substitute && !(scanner->options & JSON_INVALID_UTF8_IGNORE)) return fail(scanner, at, JSON_ERROR_UTF8);
            scanner->utf8_invalid = 1;
            scanner->utf8_invalid_count += substitute ? 2 : -1;
            at++;
        }
    }
}

// --- Numbers and words

int scan_number(qel_json_scanner* scanner, bytes at)
{
    const bool negative = *at == '-';
    const bytes first = at + negative;
    uint64_t magnitude = 0; // exact up to 19 digits
    at = first;
    if (*at == '0')
        at++;
    else
        while (is_digit(*at)) magnitude = magnitude * 10 + (*at++ - '0');
    const auto digits = at - first;
    if (!digits) return fail(scanner, first, JSON_ERROR_SYNTAX);

    bool is_integer = true;
    if (*at == '.' && is_digit(at[1])) {
        is_integer = false;
        at += 2;
        while (is_digit(*at)) at++;
    }
    if ((*at | 0x20) == 'e') {
        const bytes exponent = at + (at[1] == '-' || at[1] == '+' ? 2 : 1);
        if (is_digit(*exponent)) {
            is_integer = false;
            at = exponent;
            while (is_digit(*at)) at++;
        }
    }
    scanner->cursor = at;
    if (is_integer && digits <= 19 && magnitude < uint64_t(INT64_MAX) + 1 + negative) {
        qval_set_int(&scanner->value, int64_t(negative ? -magnitude : magnitude));
        return JSON_TOKEN_INTEGER;
    }
    const auto* text = reinterpret_cast<const char*>(scanner->token);
    if (is_integer && scanner->options & JSON_BIGINT_AS_STRING) {
        qval_set_new_string(&scanner->value, vorn_string_init(text, size_t(at - scanner->token), false));
        return JSON_TOKEN_STRING;
    }
    qval_set_double(&scanner->value, vorn_strtod(text, nullptr));
    return JSON_TOKEN_DOUBLE;
}

int scan_word(qel_json_scanner* scanner, std::string_view word, int token, uint32_t type)
{
    // Stops at the first difference, so never behind the end of the text.
    for (size_t i = 0; i < word.size(); i++)
        if (scanner->token[i] != static_cast<unsigned char>(word[i])) return fail(scanner, scanner->token, JSON_ERROR_SYNTAX);
    scanner->cursor = scanner->token + word.size();
    scanner->value.type_info = type;
    return token;
}

} // namespace

int qel_json_scan(qel_json_scanner* scanner, qel_json_keys* keys)
{
    bytes at = scanner->cursor;
    qval_set_null(&scanner->value);
    while (*at == ' ' || *at == '\n' || *at == '\r' || *at == '\t') at++;
    scanner->token = at;
    switch (*at) {
    case '{':
    case '}':
    case '[':
    case ']':
    case ':':
    case ',': scanner->cursor = at + 1; return *at;
    case '"': return scan_string(scanner, at + 1, keys);
    case 'n': return scan_word(scanner, "null", JSON_TOKEN_NULL, QVAL_TYPE_NULL);
    case 't': return scan_word(scanner, "true", JSON_TOKEN_TRUE, QVAL_TYPE_TRUE);
    case 'f': return scan_word(scanner, "false", JSON_TOKEN_FALSE, QVAL_TYPE_FALSE);
    default: break;
    }
    if (*at == '-' || is_digit(*at)) return scan_number(scanner, at);
    if (!*at && at == scanner->limit) return JSON_TOKEN_END;
    if (*at < 0x20) return fail(scanner, at, JSON_ERROR_CTRL_CHAR);
    return fail(scanner, at, *at < 0x80 || sequence_length(at) ? JSON_ERROR_SYNTAX : JSON_ERROR_UTF8);
}
