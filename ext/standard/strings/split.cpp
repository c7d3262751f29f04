/* Cutting strings at their ends, into lines and into pieces, and joining pieces. */
#include "Vorn/api/argument_errors.h"
#include "Vorn/api/function.h"
#include "Vorn/base/characters.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/smart_str.h"
#include "Vorn/objects/exceptions.h"
#include "ext/standard/arrays/elements.h"
#include "ext/standard/basic_globals.h"
#include "ext/standard/strings/strings.h"

namespace {

template <typename Test> vorn_string* trim_if(vorn_string* string, int mode, Test is_unwanted)
{
    const char *start = string->val, *end = start + string->len;
    if (mode & QEL_TRIM_LEFT)
        while (start < end && is_unwanted(*start)) start++;
    if (mode & QEL_TRIM_RIGHT)
        while (end > start && is_unwanted(end[-1])) end--;
    if (size_t(end - start) == string->len) return vorn_string_hold(string);
    return vorn_string_init_fast(start, size_t(end - start));
}

template <int Mode> vorn_string* trim(vorn_string* string, std::string_view characters)
{
    if (characters == std::string_view(" \n\r\t\v\0", 6)) return trim_if(string, Mode, ascii::is_trimmed);
    return qel_trim(string, characters.data(), characters.size(), Mode);
}

} // namespace

vorn_string* qel_trim(vorn_string* string, const char* characters, size_t characters_length, int mode)
{
    if (!characters) return trim_if(string, mode, ascii::is_trimmed);
    if (characters_length == 1) return trim_if(string, mode, [wanted = *characters](char byte) { return byte == wanted; });
    byte_set set;
    qel_charmask(characters, characters_length, &set);
    return trim_if(string, mode, [&](char byte) { return set[byte]; });
}

namespace {

// --- wordwrap

/// Where the line being read began, and its last blank. Calls end_line(position, next) where the line ends: what stands between the two
/// positions gives way to a break.
template <typename IsBreak, typename EndLine> void wrap(std::string_view text, int64_t width, bool cuts, IsBreak break_length_at, EndLine end_line)
{
    int64_t line = 0, blank = 0;
    for (int64_t at = 0; at < int64_t(text.size()); at++) {
        if (const int64_t length = break_length_at(at)) {
            at += length - 1;
            line = blank = at + 1;
        } else if (text[at] == ' ') {
            if (at - line >= width) {
                end_line(at, at + 1);
                line = at + 1;
            }
            blank = at;
        } else if (at - line >= width && line < blank) {
            end_line(blank, blank + 1);
            line = blank = blank + 1;
        } else if (cuts && at - line >= width) {
            end_line(at, at);
            line = blank = at;
        }
    }
}

vorn_string* wordwrap(vorn_string* string, int64_t width, std::string_view line_break, bool cut_long_words)
{
    if (!string->len) return vorn_empty_string;
    if (line_break.empty()) {
        vorn_argument_value_error(3, "cannot be empty");
        return nullptr;
    }
    if (!width && cut_long_words) {
        vorn_argument_value_error(4, "cannot be true when argument #2 ($width) is 0");
        return nullptr;
    }
    const std::string_view text(string->val, string->len);
    if (line_break.size() == 1 && !cut_long_words) {
        vorn_string* result = vorn_string_init(text.data(), text.size(), false);
        wrap(
            text, width, false, [&](int64_t at) { return text[at] == line_break[0]; },
            [&](int64_t blank, int64_t) { result->val[blank] = line_break[0]; });
        return result;
    }
    smart_str result = {};
    int64_t copied = 0;
    auto has_break = [&](int64_t at) -> int64_t {
        // One that ends the text is ordinary text.
        const bool found = text[at] == line_break[0] && at + line_break.size() < text.size() && text.substr(at, line_break.size()) == line_break;
        return found ? int64_t(line_break.size()) : 0;
    };
    wrap(text, width, cut_long_words, has_break, [&](int64_t end, int64_t next) {
        smart_str_appendl(&result, text.data() + copied, size_t(end - copied));
        smart_str_appendl(&result, line_break.data(), line_break.size());
        copied = next;
    });
    smart_str_appendl(&result, text.data() + copied, text.size() - copied);
    return smart_str_extract(&result);
}

// --- explode

void append_piece(vorn_array* pieces, const char* start, const char* end)
{
    qval piece;
    qval_set_bytes(&piece, start, size_t(end - start));
    vorn_array_append(pieces, &piece);
}

/// Calls piece(start, end) for what stands before each separator, as long as it returns true. Returns the rest.
template <typename Piece> const char* split(const vorn_string* separator, const vorn_string* string, Piece piece)
{
    const char *start = string->val, *end = start + string->len;
    const size_t length = separator->len;
    while (const char* found = length == 1 ? static_cast<const char*>(memchr(start, separator->val[0], size_t(end - start)))
                                           : vorn_memnstr(start, separator->val, length, end)) {
        if (!piece(start, found)) break;
        start = found + length;
    }
    return start;
}

} // namespace

void qel_explode(const vorn_string* separator, vorn_string* string, qval* result, int64_t limit)
{
    vorn_array* pieces = result->arr;
    const char* rest = split(separator, string, [&](const char* start, const char* end) {
        if (--limit < 1) return false;
        append_piece(pieces, start, end);
        return true;
    });
    if (rest != string->val) return append_piece(pieces, rest, string->val + string->len);
    qval whole;
    qval_set_string(&whole, vorn_string_hold(string));
    vorn_array_append(pieces, &whole);
}

void qel_explode_negative_limit(const vorn_string* separator, vorn_string* string, qval* result, int64_t limit)
{
    int64_t count = 1;
    split(separator, string, [&](const char*, const char*) { return ++count; });
    // The limit can be the smallest integer.
    int64_t wanted = count + limit;
    if (wanted <= 0) return;
    split(separator, string, [&](const char* start, const char* end) {
        append_piece(result->arr, start, end);
        return --wanted > 0;
    });
}

namespace {

vorn_array* explode(vorn_string* separator, vorn_string* string, std::optional<int64_t> limit)
{
    if (!separator->len) {
        vorn_argument_value_error(1, "cannot be empty");
        return nullptr;
    }
    const int64_t most = limit.value_or(INT64_MAX);
    if (!string->len && most < 0) return VORN_EMPTY_ARRAY;
    qval result;
    qval_set_array(&result, vorn_new_packed_array(8));
    if (most < 0)
        qel_explode_negative_limit(separator, string, &result, most);
    else
        qel_explode(separator, string, &result, most);
    return result.arr;
}

// --- implode

/// Text is borrowed from the array unless a conversion made it, or a reference led to it, which script code may change meanwhile.
struct joined_piece {
    const char* bytes; // null: the number, in decimal
    union {
        size_t length;
        int64_t number;
    };
    vorn_string* owned;
};

size_t decimal_length(int64_t number)
{
    char digits[24];
    return size_t(digits + 23 - vorn_print_long_to_buf(digits + 23, number));
}

vorn_string* join_any(const vorn_string* glue, vorn_array* argument, uint32_t count)
{
    const still_array array(argument);
    joined_piece few[64];
    joined_piece* pieces = count <= std::size(few) ? few : static_cast<joined_piece*>(_safe_emalloc(count, sizeof(joined_piece), 0));
    joined_piece* last = pieces;
    size_t length = 0;
    for (auto [h, key, value] : followed_elements(array)) {
        if (last == pieces + count) break; // script code has added some
        qval* plain = qval_deref(value);
        if (plain->type == QVAL_TYPE_LONG) {
            *last = { .bytes = nullptr, .number = plain->lval, .owned = nullptr };
            length += decimal_length(plain->lval);
        } else {
            const bool is_borrowed = value->type == QVAL_TYPE_STRING;
            vorn_string* string = is_borrowed ? value->str : qval_get_string(plain);
            *last = { .bytes = string->val, .length = string->len, .owned = is_borrowed ? nullptr : string };
            length += string->len;
        }
        last++;
        if (executor_globals.exception) break;
    }
    vorn_string* result = nullptr;
    if (!executor_globals.exception) {
        const size_t glues = last == pieces ? 0 : size_t(last - pieces - 1);
        result = vorn_string_safe_alloc(glues, glue->len, length);
        char* at = result->val;
        for (const joined_piece* piece = pieces; piece != last; piece++) {
            if (piece != pieces) at = static_cast<char*>(mempcpy(at, glue->val, glue->len));
            if (piece->bytes)
                at = static_cast<char*>(mempcpy(at, piece->bytes, piece->length));
            else {
                char digits[24];
                const char* first = vorn_print_long_to_buf(digits + 23, piece->number);
                at = static_cast<char*>(mempcpy(at, first, size_t(digits + 23 - first)));
            }
        }
        *at = 0;
    }
    for (const joined_piece* piece = pieces; piece != last; piece++)
        if (piece->owned) vorn_string_release(piece->owned);
    if (pieces != few) _efree(pieces);
    return result;
}

/// Null with an exception pending.
vorn_string* join(const vorn_string* glue, vorn_array* array)
{
    const uint32_t count = vorn_array_count(array);
    if (!count) return vorn_empty_string;
    size_t length = 0;
    for (vorn_element element : elements(array)) {
        if (element.val.type != QVAL_TYPE_STRING) return join_any(glue, array, count);
        if (count == 1) return vorn_string_hold(element.val.str);
        length += element.val.str->len + glue->len;
    }
    vorn_string* result = vorn_string_alloc(length - glue->len, false);
    char* at = result->val;
    uint32_t left = count;
    for (vorn_element element : elements(array)) {
        at = static_cast<char*>(mempcpy(at, element.val.str->val, element.val.str->len));
        if (--left) at = static_cast<char*>(mempcpy(at, glue->val, glue->len));
    }
    *at = 0;
    return result;
}

} // namespace

void qel_implode(const vorn_string* glue, vorn_array* pieces, qval* result)
{
    if (vorn_string* joined = join(glue, pieces)) qval_set_string(result, joined);
}

namespace {

vorn_string* implode(vorn_execute_data* frame, qval* separator, vorn_array* array)
{
    if (array) {
        if (separator->type == QVAL_TYPE_STRING) return join(separator->str, array);
        vorn_argument_type_error(1, "must be of type string, %s given", "array");
    } else if (separator->type == QVAL_TYPE_ARRAY)
        return join(vorn_empty_string, separator->arr);
    else
        vorn_type_error("%s(): Argument #1 ($pieces) must be of type array, string given", frame->func->common.function_name->val);
    return nullptr;
}

// --- strtok

void end_tokens()
{
    if (basic_globals.strtok_subject) vorn_string_release(basic_globals.strtok_subject);
    basic_globals.strtok_subject = nullptr;
}

vorn_string* next_token(vorn_string* string, vorn_string* token)
{
    if (token) {
        vorn_string_hold(string);
        end_tokens();
        basic_globals.strtok_subject = string;
        basic_globals.strtok_cursor = string->val;
        basic_globals.strtok_length = string->len;
    } else
        token = string;
    if (!basic_globals.strtok_subject) return nullptr;
    const char *at = basic_globals.strtok_cursor, *end = basic_globals.strtok_subject->val + basic_globals.strtok_length;
    if (at >= end) return nullptr;

    uint8_t* is_delimiter = basic_globals.strtok_delimiter_table;
    for (size_t i = 0; i < token->len; i++) is_delimiter[static_cast<unsigned char>(token->val[i])] = 1;
    while (at < end && is_delimiter[static_cast<unsigned char>(*at)]) at++;
    const char* start = at;
    while (at < end && !is_delimiter[static_cast<unsigned char>(*at)]) at++;
    for (size_t i = 0; i < token->len; i++) is_delimiter[static_cast<unsigned char>(token->val[i])] = 0;
    if (start == end) {
        end_tokens();
        return nullptr;
    }
    basic_globals.strtok_cursor = at < end ? at + 1 : end;
    return vorn_string_init_fast(start, size_t(at - start));
}

} // namespace

extern constexpr vorn_function_entry split_functions[] = {
    fn<"trim(string $string, string $characters = \" \\n\\r\\t\\v\\x00\"): string", trim<QEL_TRIM_BOTH>>,
    fn<"rtrim(string $string, string $characters = \" \\n\\r\\t\\v\\x00\"): string", trim<QEL_TRIM_RIGHT>>,
    fn<"chop(string $string, string $characters = \" \\n\\r\\t\\v\\x00\"): string", trim<QEL_TRIM_RIGHT>>,
    fn<"ltrim(string $string, string $characters = \" \\n\\r\\t\\v\\x00\"): string", trim<QEL_TRIM_LEFT>>,
    fn<"wordwrap(string $string, int $width = 75, string $break = \"\\n\", bool $cut_long_words = false): string", wordwrap>,
    fn<"explode(string $separator, string $string, int $limit = QEL_INT_MAX): array", explode>,
    fn<"implode(string|array $separator, ?array $array = null): string", implode>,
    fn<"join(string|array $separator, ?array $array = null): string", implode>,
    fn<"strtok(string $string, ?string $token = null): string|false", next_token>,
    {},
};
