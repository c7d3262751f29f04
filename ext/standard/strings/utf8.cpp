/* UTF-8 and ISO-8859-1. */
#include "ext/standard/strings/utf8.h"

#include "Vorn/api/function.h"
#include "Vorn/base/characters.h"

namespace {

bool begins_character(unsigned char byte) { return byte < 0x80 || (byte >= 0xC2 && byte < 0xF5); }
bool is_continuation(unsigned char byte) { return (byte & 0xC0) == 0x80; }

} // namespace

uint32_t qel_next_utf8_char(const unsigned char* bytes, size_t length, size_t* cursor, int* status)
{
    const size_t start = *cursor;
    const unsigned char lead = start < length ? bytes[start] : 0xFF;
    *status = 0;
    if (lead < 0x80) {
        *cursor = start + 1;
        return lead;
    }
    // Most are good ones of two or three bytes.
    if (lead >= 0xC2 && lead < 0xE0 && length - start > 1 && is_continuation(bytes[start + 1])) {
        *cursor = start + 2;
        return (lead & 0x1Fu) << 6 | (bytes[start + 1] & 0x3Fu);
    }
    if (lead >= 0xE1 && lead < 0xED && length - start > 2 && is_continuation(bytes[start + 1]) && is_continuation(bytes[start + 2])) {
        *cursor = start + 3;
        return (lead & 0xFu) << 12 | (bytes[start + 1] & 0x3Fu) << 6 | (bytes[start + 2] & 0x3Fu);
    }
    // A bad sequence ends where the next character can begin.
    size_t size = lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : 4, end = 1;
    if (!begins_character(lead)) size = 1;
    uint32_t character = lead & (0x7Fu >> size);
    bool good = size > 1;
    for (; end < size && start + end < length && !begins_character(bytes[start + end]); end++) {
        const unsigned char byte = bytes[start + end];
        good = good && byte < 0xC0;
        character = character << 6 | (byte & 0x3F);
    }
    constexpr uint32_t smallest[] = { 0, 0, 0x80, 0x800, 0x10000 };
    *cursor = start + end;
    if (good && end == size && character >= smallest[size] && character <= 0x10FFFF && (character < 0xD800 || character > 0xDFFF)) return character;
    *status = -1;
    return 0;
}

namespace {

vorn_string* utf8_encode(vorn_string* string)
{
    size_t wide = 0;
    for (size_t i = 0; i < string->len; i++) wide += static_cast<unsigned char>(string->val[i]) >> 7;
    if (!wide) return vorn_string_hold(string);
    vorn_string* result = vorn_string_safe_alloc(1, string->len, wide);
    char* at = result->val;
    for (size_t i = 0; i < string->len; i++) at = unicode::put_utf8(at, static_cast<unsigned char>(string->val[i]));
    *at = 0;
    return result;
}

vorn_string* utf8_decode(vorn_string* string)
{
    vorn_string* result = vorn_string_alloc(string->len, false);
    size_t length = 0;
    for (size_t cursor = 0; cursor < string->len;) {
        int status;
        const uint32_t character = qel_next_utf8_char(reinterpret_cast<const unsigned char*>(string->val), string->len, &cursor, &status);
        result->val[length++] = status == 0 && character < 256 ? char(character) : '?';
    }
    result = vorn_string_resize(result, length);
    result->val[length] = 0;
    return result;
}

} // namespace

extern constexpr vorn_function_entry utf8_functions[] = {
    fn<"utf8_encode(string $string): string", utf8_encode>,
    fn<"utf8_decode(string $string): string", utf8_decode>,
    {},
};
