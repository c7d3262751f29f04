/* Texts of the HTTP protocol, in tables that are searched by halves. */
#include "sapi/http_texts.h"

#include <algorithm>
#include <iterator>

#include "Vorn/base/convert.h"

namespace {

template <typename Key> struct row {
    Key key;
    const char* text;
};
template <typename Key> constexpr bool operator<(const row<Key>& a, const row<Key>& b) { return a.key < b.key; }

/* clang-format off */
constexpr row<int> statuses[] = {
    { 100, "Continue" }, { 101, "Switching Protocols" }, { 200, "OK" }, { 201, "Created" }, { 202, "Accepted" },
    { 203, "Non-Authoritative Information" }, { 204, "No Content" }, { 205, "Reset Content" }, { 206, "Partial Content" },
    { 300, "Multiple Choices" }, { 301, "Moved Permanently" }, { 302, "Found" }, { 303, "See Other" }, { 304, "Not Modified" },
    { 305, "Use Proxy" }, { 307, "Temporary Redirect" }, { 308, "Permanent Redirect" }, { 400, "Bad Request" }, { 401, "Unauthorized" },
    { 402, "Payment Required" }, { 403, "Forbidden" }, { 404, "Not Found" }, { 405, "Method Not Allowed" }, { 406, "Not Acceptable" },
    { 407, "Proxy Authentication Required" }, { 408, "Request Timeout" }, { 409, "Conflict" }, { 410, "Gone" }, { 411, "Length Required" },
    { 412, "Precondition Failed" }, { 413, "Request Entity Too Large" }, { 414, "Request-URI Too Long" }, { 415, "Unsupported Media Type" },
    { 416, "Requested Range Not Satisfiable" }, { 417, "Expectation Failed" }, { 426, "Upgrade Required" }, { 428, "Precondition Required" },
    { 429, "Too Many Requests" }, { 431, "Request Header Fields Too Large" }, { 451, "Unavailable For Legal Reasons" },
    { 500, "Internal Server Error" }, { 501, "Not Implemented" }, { 502, "Bad Gateway" }, { 503, "Service Unavailable" },
    { 504, "Gateway Timeout" }, { 505, "HTTP Version Not Supported" }, { 506, "Variant Also Negotiates" },
    { 511, "Network Authentication Required" },
};
constexpr row<std::string_view> types[] = {
#include "sapi/mime_types.inc"
};
/* clang-format on */
static_assert(std::is_sorted(std::begin(statuses), std::end(statuses)) && std::is_sorted(std::begin(types), std::end(types)));

template <typename Key, size_t Size> const char* find(const row<Key> (&table)[Size], Key key)
{
    const auto* found = std::lower_bound(table, table + Size, row<Key>{ key, nullptr });
    return found != table + Size && found->key == key ? found->text : nullptr;
}

} // namespace

const char* http_status_text(int code, const char* unknown)
{
    const char* text = find(statuses, code);
    return text ? text : unknown;
}

const char* http_mime_type(std::string_view extension)
{
    char lower[16];
    if (extension.size() > sizeof lower) return nullptr;
    for (size_t i = 0; i < extension.size(); i++) lower[i] = vorn_tolower_ascii(extension[i]);
    return find(types, std::string_view(lower, extension.size()));
}
