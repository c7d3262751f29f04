/* URLs: a parser that cuts text at the delimiters it finds instead of checking it against a standard, and percent encoding. */
#include "main/url.h"

#include <ctype.h>
#include <emmintrin.h>
#include <stdlib.h>
#include <string.h>

#include <initializer_list>

#include "Vorn/base/characters.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/operators.h"

// --- Taking apart

namespace {

vorn_string* part(const char* from, const char* to)
{
    if (from == to) return vorn_empty_string;
    vorn_string* copy = vorn_string_init(from, size_t(to - from), false);
    qel_replace_controlchars_ex(copy->val, copy->len);
    return copy;
}

const char* skip_digits(const char* at, const char* end)
{
    while (at < end && ascii::is_digit(*at)) at++;
    return at;
}

const char* find_any(const char* from, const char* end, const char* wanted)
{
    while (from < end && (!*from || !strchr(wanted, *from))) from++;
    return from;
}

bool is_scheme(const char* from, const char* to)
{
    for (; from < to; from++)
        if (!isalnum(static_cast<unsigned char>(*from)) && *from != '+' && *from != '-' && *from != '.') return false;
    return true;
}

void read_path(qel_url* url, const char* from, const char* end)
{
    const char *hash = find_any(from, end, "#"), *question = find_any(from, hash, "?");
    if (hash < end) url->fragment = part(hash + 1, end);
    if (question < hash) url->query = part(question + 1, hash);
    if (from < question || from == end) url->path = part(from, question);
}

/// user:password@host:port, and the path behind it. False when there is no host or no such port.
bool read_authority(qel_url* url, const char* from, const char* end, bool* has_port)
{
    const char* stop = find_any(from, end, "/?#");
    if (const char* at = static_cast<const char*>(memrchr(from, '@', size_t(stop - from)))) {
        const char* colon = find_any(from, at, ":");
        url->user = part(from, colon);
        if (colon < at) url->pass = part(colon + 1, at);
        from = at + 1;
    }
    const char* host_end = stop;
    const bool in_brackets = stop - from > 1 && *from == '[' && stop[-1] == ']';
    const char* colon = in_brackets ? nullptr : static_cast<const char*>(memrchr(from, ':', size_t(stop - from)));
    if (colon) {
        host_end = colon;
        const size_t length = size_t(stop - colon - 1);
        if (!*has_port && length) {
            char text[6] = {}, *number_end;
            if (length > 5) return false;
            memcpy(text, colon + 1, length);
            const long port = strtol(text, &number_end, 10);
            if (number_end == text || port < 0 || port > 65535) return false;
            url->port = uint16_t(port);
            *has_port = true;
        }
    }
    if (from == host_end) return false;
    url->host = part(from, host_end);
    if (stop < end) read_path(url, stop, end);
    return true;
}

bool read(qel_url* url, const char* text, const char* end, bool* has_port)
{
    const bool has_slashes = end - text > 1 && text[0] == '/' && text[1] == '/';
    const char *colon = find_any(text, end, ":"), *behind = colon + 1;
    bool maybe_port = false;
    if (colon < end && colon == text) {
        if (behind == end) return false;
        maybe_port = true;
    } else if (colon < end && is_scheme(text, colon)) {
        const char* digits_end = skip_digits(behind, end);
        if (behind == end || *behind == '/' || (digits_end < end && *digits_end != '/') || digits_end - behind > 5) {
            url->scheme = part(text, colon);
            if (behind == end) return true;
            if (*behind != '/' || behind + 1 == end || behind[1] != '/') {
                read_path(url, behind, end);
                return true;
            }
            const char* rest = behind + 2;
            if (rest < end && *rest == '/' && vorn_string_equals_literal_ci(url->scheme, "file")) {
                const bool has_drive_letter = end - rest > 2 && rest[2] == ':';
                read_path(url, rest + has_drive_letter, end);
                return true;
            }
            return read_authority(url, rest, end, has_port);
        }
        maybe_port = true;
    } else if (colon < end)
        maybe_port = behind < end && colon < find_any(has_slashes ? text + 2 : text, end, "/?#"); // in a path a colon is one

    if (maybe_port) {
        const char* digits_end = skip_digits(behind, end);
        if (digits_end > behind && digits_end - behind <= 5 && (digits_end == end || *digits_end == '/')) {
            const int port = vorn_atoi(behind, size_t(digits_end - behind));
            if (port > 65535) return false;
            url->port = uint16_t(port);
            *has_port = true;
            return read_authority(url, has_slashes ? text + 2 : text, end, has_port);
        }
    }
    if (has_slashes) return read_authority(url, text + 2, end, has_port);
    read_path(url, text, end);
    return true;
}

} // namespace

qel_url* qel_url_parse_ex2(const char* text, size_t length, bool* has_port)
{
    auto* url = static_cast<qel_url*>(_ecalloc(1, sizeof(qel_url)));
    *has_port = false;
    if (read(url, text, text + length, has_port)) return url;
    qel_url_free(url);
    return nullptr;
}

qel_url* qel_url_parse_ex(const char* text, size_t length)
{
    bool has_port;
    return qel_url_parse_ex2(text, length, &has_port);
}

qel_url* qel_url_parse(const char* text) { return qel_url_parse_ex(text, strlen(text)); }

void qel_url_free(qel_url* url)
{
    for (vorn_string* string : { url->scheme, url->user, url->pass, url->host, url->path, url->query, url->fragment })
        if (string) vorn_string_release(string);
    _efree(url);
}

char* qel_replace_controlchars_ex(char* text, size_t length)
{
    for (size_t i = 0; text && i < length; i++)
        if (iscntrl(static_cast<unsigned char>(text[i]))) text[i] = '_';
    return text;
}

char* qel_replace_controlchars(char* text) { return text ? qel_replace_controlchars_ex(text, strlen(text)) : text; }

// --- Percent encoding

namespace {

enum class form { plain, raw };

template <form Form> bool stays(unsigned char c)
{
    return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '-' || c == '.' || c == '_'
        || (Form == form::raw && c == '~');
}

__m128i between(__m128i bytes, char first, char last)
{
    const __m128i distance = _mm_sub_epi8(bytes, _mm_set1_epi8(first));
    return _mm_cmpeq_epi8(_mm_min_epu8(distance, _mm_set1_epi8(char(last - first))), distance);
}

/// Copies 16 bytes when none of them needs a percent sign; writes them in any case.
template <form Form> bool copy_block(const char* from, char* to)
{
    const auto is = [](__m128i bytes, char c) { return _mm_cmpeq_epi8(bytes, _mm_set1_epi8(c)); };
    __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(from));
    __m128i kept = _mm_or_si128(between(_mm_or_si128(bytes, _mm_set1_epi8(0x20)), 'a', 'z'), between(bytes, '0', '9'));
    kept = _mm_or_si128(kept, _mm_or_si128(between(bytes, '-', '.'), is(bytes, '_')));
    if (Form == form::raw)
        kept = _mm_or_si128(kept, is(bytes, '~'));
    else {
        const __m128i spaces = is(bytes, ' ');
        kept = _mm_or_si128(kept, spaces);
        bytes = _mm_add_epi8(bytes, _mm_and_si128(spaces, _mm_set1_epi8('+' - ' ')));
    }
    _mm_storeu_si128(reinterpret_cast<__m128i*>(to), bytes);
    return _mm_movemask_epi8(kept) == 0xFFFF;
}

template <form Form> vorn_string* encode(const char* bytes, size_t length)
{
    vorn_string* result = vorn_string_alloc(length * 3, false);
    const char* end = bytes + length;
    char* to = result->val;
    while (bytes < end) {
        if (end - bytes >= 16 && copy_block<Form>(bytes, to)) {
            bytes += 16;
            to += 16;
            continue;
        }
        for (const char* stop = end - bytes > 16 ? bytes + 16 : end; bytes < stop; bytes++) {
            const auto c = static_cast<unsigned char>(*bytes);
            if (stays<Form>(c))
                *to++ = char(c);
            else if (Form == form::plain && c == ' ')
                *to++ = '+';
            else {
                *to++ = '%';
                to = ascii::put_hex(to, c, ascii::upper_hex_digits);
            }
        }
    }
    *to = 0;
    return vorn_string_resize(result, size_t(to - result->val));
}

template <form Form> size_t decode(char* bytes, size_t length)
{
    char* to = bytes;
    const char* end = bytes + length;
    for (const char* from = bytes; from < end; from++) {
        if (*from == '%' && end - from > 2 && vorn_hex_digit(from[1]) >= 0 && vorn_hex_digit(from[2]) >= 0) {
            *to++ = char(vorn_hex_digit(from[1]) << 4 | vorn_hex_digit(from[2]));
            from += 2;
        } else
            *to++ = Form == form::plain && *from == '+' ? ' ' : *from;
    }
    *to = 0;
    return size_t(to - bytes);
}

} // namespace

vorn_string* qel_url_encode(const char* bytes, size_t length) { return encode<form::plain>(bytes, length); }
vorn_string* qel_raw_url_encode(const char* bytes, size_t length) { return encode<form::raw>(bytes, length); }
size_t qel_url_decode(char* bytes, size_t length) { return decode<form::plain>(bytes, length); }
size_t qel_raw_url_decode(char* bytes, size_t length) { return decode<form::raw>(bytes, length); }
