/* Filters that check a format and leave the string as it is: patterns, host names, URLs, e-mail, IP and hardware addresses. */
#include "Vorn/base/convert.h"
#include "Vorn/base/operators.h"
#include "ext/filter/filter.h"
#include "ext/pcre/pcre.h"
#include "ext/standard/strings/characters.h"
#include "main/url.h"

namespace {

bool is_letter_or_digit(char character) { return characters::is(character, characters::letter | characters::digit); }
bool starts_hex_pair(std::string_view text) { return text.size() > 1 && vorn_hex_digit(text[0]) >= 0 && vorn_hex_digit(text[1]) >= 0; }

bool matches(vorn_string* pattern, const vorn_string* subject)
{
    uint32_t capture_count = 0;
    pcre2_code* code = pcre_get_compiled_regex(pattern, &capture_count);
    pcre2_match_data* data = code ? qel_pcre_create_match_data(capture_count, code) : nullptr;
    if (!data) return false;
    const int result = pcre2_match(code, reinterpret_cast<PCRE2_SPTR>(subject->val), subject->len, 0, 0, data, qel_pcre_mctx());
    qel_pcre_free_match_data(data);
    return result >= 0;
}

// The part in front of the "@" is made of words with dots between them; `more` are further characters that words may have.
#define EMAIL_WORD(more)                                                                                                                           \
    R"((?:(?:[\x21\x23-\x27\x2A\x2B\x2D\x2F-\x39\x3D\x3F\x5E-\x7E)" more R"(]+)|(?:\x22(?:[\x01-\x08\x0B\x0C\x0E-\x1F\x21\x23-\x5B\x5D-\x7F)" more \
    R"(]|(?:\x5C[\x00-\x7F]))*\x22)))"
#define EMAIL_PATTERN(more, modifiers)                                                                                                         \
    R"(/^(?!(?:(?:\x22?\x5C[\x00-\x7E]\x22?)|(?:\x22?[^\x5C\x22]\x22?)){255,}))"                                                               \
    R"((?!(?:(?:\x22?\x5C[\x00-\x7E]\x22?)|(?:\x22?[^\x5C\x22]\x22?)){65,}@))" EMAIL_WORD(more) R"((?:\.)" EMAIL_WORD(                         \
        more) R"()*@(?:(?:(?!.*[^.]{64,})(?:(?:(?:xn--)?[a-z0-9]+(?:-+[a-z0-9]+)*\.){1,126}){1,}(?:(?:[a-z][a-z0-9]*)|(?:(?:xn--)[a-z0-9]+)))" \
              R"((?:-+[a-z0-9]+)*)|(?:\[(?:(?:IPv6:(?:(?:[a-f0-9]{1,4}(?::[a-f0-9]{1,4}){7})|(?:(?!(?:.*[a-f0-9][:\]]){7,}))"                  \
              R"((?:[a-f0-9]{1,4}(?::[a-f0-9]{1,4}){0,5})?::(?:[a-f0-9]{1,4}(?::[a-f0-9]{1,4}){0,5})?)))|(?:(?:IPv6:)"                         \
              R"((?:(?:[a-f0-9]{1,4}(?::[a-f0-9]{1,4}){5}:)|(?:(?!(?:.*[a-f0-9]:){5,})(?:[a-f0-9]{1,4}(?::[a-f0-9]{1,4}){0,3})?::)"            \
              R"((?:[a-f0-9]{1,4}(?::[a-f0-9]{1,4}){0,3}:)?)))?(?:(?:25[0-5])|(?:2[0-4][0-9])|(?:1[0-9]{2})|(?:[1-9]?[0-9])))"                 \
              R"((?:\.(?:(?:25[0-5])|(?:2[0-4][0-9])|(?:1[0-9]{2})|(?:[1-9]?[0-9]))){3}))\]))$/iD)" modifiers

// --- Names of hosts

bool filter_validate_domain_name(const vorn_string* name, bool hostname)
{
    const char* bytes = name->val;
    size_t length = name->len;
    if (length && bytes[length - 1] == '.') length--;
    if (length > 253 || bytes[0] == '.' || (hostname && !is_letter_or_digit(bytes[0]))) return false;
    size_t label_length = 0;
    for (size_t i = 0; i < length; i++) {
        if (bytes[i] == '.') {
            if (bytes[i + 1] == '.' || (hostname && !(is_letter_or_digit(bytes[i - 1]) && is_letter_or_digit(bytes[i + 1])))) return false;
            label_length = 0;
        } else if (++label_length > 63 || (hostname && bytes[i] != '-' && !is_letter_or_digit(bytes[i])))
            return false;
    }
    return true;
}

// --- IP addresses

bool filter_validate_ipv4(std::string_view text, uint8_t* octets)
{
    for (int i = 0; i < 4; i++) {
        if (i && (text.empty() || text[0] != '.')) return false;
        if (i) text.remove_prefix(1);
        size_t digits = 0;
        int value = 0;
        for (; digits < text.size() && text[digits] >= '0' && text[digits] <= '9'; digits++)
            if ((value = value * 10 + text[digits] - '0') > 255) return false;
        if (!digits || (digits > 1 && text[0] == '0')) return false;
        octets[i] = uint8_t(value);
        text.remove_prefix(digits);
    }
    return text.empty();
}

bool filter_validate_ipv6(std::string_view text, uint16_t* groups)
{
    int count = 0, compressed = -1; // "::" counts as a group and stands at this place
    uint16_t embedded[2];
    int embedded_count = 0;
    if (const size_t dot = text.find('.'); dot != text.npos) {
        const size_t colon = text.rfind(':', dot);
        uint8_t octets[4];
        if (colon == text.npos || colon == 0 || !filter_validate_ipv4(text.substr(colon + 1), octets)) return false;
        embedded[0] = uint16_t(octets[0] << 8 | octets[1]);
        embedded[1] = uint16_t(octets[2] << 8 | octets[3]);
        embedded_count = 2;
        text = text.substr(0, text[colon - 1] == ':' ? colon + 1 : colon);
    } else if (text.find(':') == text.npos)
        return false;

    for (size_t at = 0; at < text.size();) {
        if (count == 8 - embedded_count) return false;
        if (text[at] == ':') {
            if (++at == text.size()) return false;
            if (text[at] == ':') {
                if (compressed >= 0) return false;
                groups[count] = 0;
                compressed = count++;
                if (++at == text.size()) break;
                if (count == 8 - embedded_count) return false;
            } else if (at == 1)
                return false;
        }
        unsigned group = 0;
        size_t digits = 0;
        for (; at < text.size() && vorn_hex_digit(text[at]) >= 0; at++, digits++) group = group << 4 | unsigned(vorn_hex_digit(text[at]));
        if (digits < 1 || digits > 4) return false;
        groups[count++] = uint16_t(group);
    }
    for (int i = 0; i < embedded_count; i++) groups[count++] = embedded[i];
    if (compressed < 0) return count == 8;
    const int behind = count - compressed - 1;
    memmove(groups + 8 - behind, groups + compressed + 1, size_t(behind) * sizeof *groups);
    memset(groups + compressed, 0, size_t(8 - behind - compressed) * sizeof *groups);
    return true;
}

bool is_private(const uint8_t* ip) { return ip[0] == 10 || (ip[0] == 172 && (ip[1] & 0xF0) == 16) || (ip[0] == 192 && ip[1] == 168); }
bool is_private(const uint16_t* ip) { return ip[0] >= 0xfc00 && ip[0] <= 0xfdff; }
bool is_reserved(const uint8_t* ip) { return ip[0] == 0 || ip[0] == 127 || ip[0] >= 240 || (ip[0] == 169 && ip[1] == 254); }
bool is_reserved(const uint16_t* ip)
{
    if (ip[0] == 0x2001) return (ip[1] >= 0x10 && ip[1] <= 0x1f) || ip[1] == 0xdb8;
    if (ip[0] == 0x5f || ip[0] == 0x3ff3 || (ip[0] >= 0xfe80 && ip[0] <= 0xfebf)) return true;
    for (int i = 0; i < 7; i++)
        if (ip[i]) return false;
    return ip[7] <= 1; // the unspecified address and the loopback
}
template <typename Part> bool is_allowed(const Part* ip, int64_t flags)
{
    return !(flags & FILTER_FLAG_NO_PRIV_RANGE && is_private(ip)) && !(flags & FILTER_FLAG_NO_RES_RANGE && is_reserved(ip));
}
/// Whoever connects to ::ffff:127.0.0.1 reaches 127.0.0.1.
bool is_allowed_ipv6(const uint16_t* ip, int64_t flags)
{
    constexpr uint16_t mapped[6] = { 0, 0, 0, 0, 0, 0xffff };
    if (memcmp(ip, mapped, sizeof mapped) != 0) return is_allowed(ip, flags);
    const uint8_t octets[4] = { uint8_t(ip[6] >> 8), uint8_t(ip[6]), uint8_t(ip[7] >> 8), uint8_t(ip[7]) };
    return is_allowed(octets, flags);
}

bool is_ip(std::string_view text, int64_t flags)
{
    constexpr int64_t both = FILTER_FLAG_IPV4 | FILTER_FLAG_IPV6;
    const int64_t wanted = flags & both ? flags & both : both;
    if (text.find(':') != text.npos) {
        uint16_t groups[8];
        return wanted & FILTER_FLAG_IPV6 && filter_validate_ipv6(text, groups) && is_allowed_ipv6(groups, flags);
    }
    uint8_t octets[4];
    return wanted & FILTER_FLAG_IPV4 && filter_validate_ipv4(text, octets) && is_allowed(octets, flags);
}

// --- URLs

bool filter_userinfo_valid(const vorn_string* part)
{
    static constexpr byte_set plain = byte_set(ascii_letters_and_digits).add("-._~!$&'()*+,;=:");
    if (!part) return true;
    const std::string_view text = view(part);
    for (size_t i = 0; i < text.size(); i++)
        if (!plain[text[i]] && !(text[i] == '%' && starts_hex_pair(text.substr(i + 1)))) return false;
    return true;
}

bool is_url(const qel_url* url, int64_t flags)
{
    if (!url->scheme) return false;
    if (vorn_string_equals_literal_ci(url->scheme, "http") || vorn_string_equals_literal_ci(url->scheme, "https")) {
        if (!url->host) return false;
        const std::string_view host = view(url->host);
        uint16_t groups[8];
        const bool is_address
            = host.size() > 1 && host.front() == '[' && host.back() == ']' && filter_validate_ipv6(host.substr(1, host.size() - 2), groups);
        if (!is_address && !filter_validate_domain_name(url->host, true)) return false;
    } else if (!url->host) {
        const std::string_view scheme = view(url->scheme);
        if (scheme != "mailto" && scheme != "news" && scheme != "file") return false;
    }
    if ((flags & FILTER_FLAG_PATH_REQUIRED && !url->path) || (flags & FILTER_FLAG_QUERY_REQUIRED && !url->query)) return false;
    return filter_userinfo_valid(url->user) && filter_userinfo_valid(url->pass);
}

} // namespace

void filter_validate_regexp(qval* value, int64_t flags, qval* options)
{
    const qval* pattern = filter_option(options, "regexp");
    if (!pattern || pattern->type != QVAL_TYPE_STRING) return filter_option_error("\"regexp\" option is missing");
    if (!matches(pattern->str, value->str)) filter_fail(value, flags);
}

void filter_validate_domain(qval* value, int64_t flags, qval*)
{
    if (!filter_validate_domain_name(value->str, flags & FILTER_FLAG_HOSTNAME)) filter_fail(value, flags);
}

void filter_validate_url(qval* value, int64_t flags, qval*)
{
    for (char byte : view(value->str))
        if (!url_characters[byte]) return filter_fail(value, flags);
    qel_url* url = qel_url_parse_ex(value->str->val, value->str->len);
    const bool valid = url && is_url(url, flags);
    if (url) qel_url_free(url);
    if (!valid) filter_fail(value, flags);
}

void filter_validate_email(qval* value, int64_t flags, qval*)
{
    if (value->str->len > 320) return filter_fail(value, flags);
    const string_ref pattern(vorn_string_from_text(flags & FILTER_FLAG_EMAIL_UNICODE ? EMAIL_PATTERN(R"(\pL\pN)", "u") : EMAIL_PATTERN("", "")));
    if (!matches(pattern, value->str)) filter_fail(value, flags);
}

void filter_validate_ip(qval* value, int64_t flags, qval*)
{
    if (!is_ip(view(value->str), flags)) filter_fail(value, flags);
}

void filter_validate_mac(qval* value, int64_t flags, qval* options)
{
    const std::string_view text = view(value->str), wanted = filter_text_option(options, "separator", {});
    if (wanted.data() && wanted.size() != 1) return filter_option_error("\"separator\" option must be one character long");
    const size_t group = text.size() == 14 ? 4 : 2; // digits
    const char separator = text.size() == 14 ? '.' : text.size() == 17 ? text[2] : 0;
    bool valid = separator == '.' ? group == 4 : separator == '-' || separator == ':';
    if (wanted.data() && separator != wanted[0]) valid = false;
    for (size_t i = 0; valid && i < text.size(); i++) valid = i % (group + 1) == group ? text[i] == separator : vorn_hex_digit(text[i]) >= 0;
    if (!valid) filter_fail(value, flags);
}
