/* Backslashes before characters, and taking them away again; and the lists of characters that scripts write as "a..z". */
#include "Vorn/api/function.h"
#include "Vorn/base/convert.h"
#include "ext/standard/strings/strings.h"
#include "main/errors.h"

bool qel_charmask(const char* list, size_t length, byte_set* set)
{
    bool good = true;
    const auto* bytes = reinterpret_cast<const unsigned char*>(list);
    for (size_t i = 0; i < length; i++) {
        const size_t left = length - i - 1;
        if (left >= 3 && bytes[i + 1] == '.' && bytes[i + 2] == '.' && bytes[i + 3] >= bytes[i]) {
            for (int byte = bytes[i]; byte <= bytes[i + 3]; byte++) set->has[byte] = true;
            i += 3;
            continue;
        }
        if (left < 1 || bytes[i] != '.' || bytes[i + 1] != '.') {
            set->has[bytes[i]] = true;
            continue;
        }
        const char* reason = "";
        if (i == 0)
            reason = ", no character to the left of '..'";
        else if (left < 2)
            reason = ", no character to the right of '..'";
        else if (bytes[i - 1] > bytes[i + 2])
            reason = ", '..'-range needs to be incrementing";
        qel_error_docref(nullptr, E_WARNING, "Invalid '..'-range%s", reason);
        good = false;
    }
    return good;
}

namespace {

/// A copy in which put(byte, at) has written each byte, in up to `most` bytes.
template <typename Put> vorn_string* rewrite(const char* bytes, size_t length, size_t most, Put put)
{
    vorn_string* result = vorn_string_safe_alloc(length, most, 0);
    char* at = result->val;
    for (size_t i = 0; i < length; i++) at = put(bytes[i], at);
    result = vorn_string_resize(result, size_t(at - result->val));
    result->val[result->len] = 0;
    return result;
}

/// Shortens the string to what has been written into it.
void finish(vorn_string* string, const char* end)
{
    string->len = size_t(end - string->val);
    string->val[string->len] = 0;
    vorn_string_changed(string);
}

bool needs_slash(char byte) { return byte == '\'' || byte == '"' || byte == '\\' || !byte; }

} // namespace

vorn_string* qel_addslashes(vorn_string* string)
{
    if (!string) return vorn_empty_string;
    size_t same = 0, more = 0;
    while (same < string->len && !needs_slash(string->val[same])) same++;
    if (same == string->len) return vorn_string_hold(string);
    for (size_t i = same; i < string->len; i++) more += needs_slash(string->val[i]);
    vorn_string* result = vorn_string_safe_alloc(1, string->len, more);
    auto* at = static_cast<char*>(mempcpy(result->val, string->val, same));
    for (size_t i = same; i < string->len; i++) {
        const char byte = string->val[i];
        if (needs_slash(byte)) *at++ = '\\';
        *at++ = byte ? byte : '0';
    }
    *at = 0;
    return result;
}

void qel_stripslashes(vorn_string* string)
{
    const char *at = static_cast<const char*>(memchr(string->val, '\\', string->len)), *end = string->val + string->len;
    if (!at) return;
    auto* to = const_cast<char*>(at);
    for (; at < end; at++) {
        if (*at == '\\') {
            if (++at == end) break;
            *to++ = *at == '0' ? '\0' : *at;
        } else
            *to++ = *at;
    }
    finish(string, to);
}

vorn_string* qel_addslashes_default(vorn_string* string) { return qel_addslashes(string); }
vorn_string* qel_addslashes_sse42(vorn_string* string) { return qel_addslashes(string); }
__attribute__((nothrow)) void qel_stripslashes_default(vorn_string* string) { qel_stripslashes(string); }
__attribute__((nothrow)) void qel_stripslashes_sse42(vorn_string* string) { qel_stripslashes(string); }

vorn_string* qel_addcslashes_str(const char* bytes, size_t length, const char* characters, size_t characters_length)
{
    byte_set set;
    qel_charmask(characters, characters_length, &set);
    return rewrite(bytes, length, 4, [&](char byte, char* at) {
        if (!set[byte]) {
            *at++ = byte;
            return at;
        }
        *at++ = '\\';
        const auto code = static_cast<unsigned char>(byte);
        if (code >= 7 && code <= 13)
            *at++ = "abtnvfr"[code - 7];
        else if (code >= 32 && code < 127)
            *at++ = byte;
        else
            for (int shift = 6; shift >= 0; shift -= 3) *at++ = char('0' + (code >> shift & 7));
        return at;
    });
}
vorn_string* qel_addcslashes(vorn_string* string, const char* characters, size_t characters_length)
{
    return qel_addcslashes_str(string->val, string->len, characters, characters_length);
}

void qel_stripcslashes(vorn_string* string)
{
    const char *at = string->val, *end = at + string->len;
    char* to = string->val;
    while (at < end) {
        if (*at != '\\' || at + 1 == end) {
            *to++ = *at++;
            continue;
        }
        const char byte = at[1];
        at += 2;
        constexpr std::string_view letters = "nratvbf\\", meanings = "\n\r\a\t\v\b\f\\";
        if (const size_t which = letters.find(byte); which != letters.npos)
            *to++ = meanings[which];
        else if (byte == 'x' && at < end && vorn_hex_digit(*at) >= 0) {
            int code = vorn_hex_digit(*at++);
            if (at < end && vorn_hex_digit(*at) >= 0) code = code * 16 + vorn_hex_digit(*at++);
            *to++ = char(code);
        } else if (byte >= '0' && byte <= '7') {
            int code = byte - '0';
            for (int digits = 1; digits < 3 && at < end && *at >= '0' && *at <= '7'; digits++) code = code * 8 + (*at++ - '0');
            *to++ = char(code);
        } else
            *to++ = byte;
    }
    finish(string, to);
}

namespace {

vorn_string* addcslashes(vorn_string* string, std::string_view characters)
{
    if (!string->len || characters.empty()) return vorn_string_hold(string);
    return qel_addcslashes(string, characters.data(), characters.size());
}

template <void (*Strip)(vorn_string*)> vorn_string* strip(vorn_string* string)
{
    if (!memchr(string->val, '\\', string->len)) return vorn_string_hold(string);
    vorn_string* result = vorn_string_init(string->val, string->len, false);
    Strip(result);
    return result;
}

vorn_string* quotemeta(vorn_string* string)
{
    if (!string->len) return vorn_empty_string;
    return rewrite(string->val, string->len, 2, [](char byte, char* at) {
        if (byte && strchr(".\\+*?[^]$()", byte)) *at++ = '\\';
        *at++ = byte;
        return at;
    });
}

} // namespace

extern constexpr vorn_function_entry slash_functions[] = {
    fn<"addslashes(string $string): string", qel_addslashes>,
    fn<"stripslashes(string $string): string", strip<qel_stripslashes>>,
    fn<"addcslashes(string $string, string $characters): string", addcslashes>,
    fn<"stripcslashes(string $string): string", strip<qel_stripcslashes>>,
    fn<"quotemeta(string $string): string", quotemeta>,
    {},
};
