/* Reading a request: its parts are put together as their bytes arrive, and the file is found that its path stands for. */
#include <stdlib.h>
#include <string.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <string_view>

#include "Vorn/base/operators.h"
#include "main/url.h"
#include "sapi/cli/web_server.h"

using namespace web;

namespace {

client& client_of(qel_http_parser* parser) { return *static_cast<client*>(parser->data); }

template <std::string client::*Text> int append(qel_http_parser* parser, const char* bytes, size_t length)
{
    (client_of(parser).*Text).append(bytes, length);
    return 0;
}

void forget_header(client& c)
{
    c.header_name.clear();
    c.header_value.clear();
    c.has_header_value = false;
}

/// Not 0 when there is no memory for it.
int append_body(qel_http_parser* parser, const char* bytes, size_t length)
{
    client& c = client_of(parser);
    if (c.body_length + length > c.body_room) {
        const size_t room = c.body_room * 2 + length;
        auto* body = static_cast<char*>(realloc(c.body, room));
        if (!body) {
            c.refusal = "No memory for its body";
            return -1;
        }
        c.body = body;
        c.body_room = room;
    }
    memcpy(c.body + c.body_length, bytes, length);
    c.body_length += length;
    return 0;
}

/// The first header of a name wins. In the variables of scripts "_" and "." look like "-", which may be what others have checked.
void store_header(client& c)
{
    if (!c.has_header_value) return;
    if (c.header_name.find_first_of("_.") != std::string::npos) return forget_header(c);
    c.header_value.resize(c.header_value.find_last_not_of(" \t") + 1);
    qval value;
    qval_set_string(&value, vorn_string_init(c.header_value.data(), c.header_value.size(), true));
    if (vorn_hash_str_add(&c.received_headers, c.header_name.data(), c.header_name.size(), &value)) value.str->header.refcount++;
    vorn_str_tolower(c.header_name.data(), c.header_name.size());
    if (!vorn_hash_str_add(&c.headers, c.header_name.data(), c.header_name.size(), &value)) vorn_string_release(value.str);
    forget_header(c);
}

/// No ".", no "..", no double slashes; never above the start.
std::string normalised(const std::string& path)
{
    std::string result = path.starts_with('/') ? "/" : "";
    for (size_t start = 0, end; start < path.size(); start = end + 1) {
        end = std::min(path.find('/', start), path.size());
        const std::string_view segment = std::string_view(path).substr(start, end - start);
        if (segment == "..") {
            if (result.size() > 1) result.resize(result.rfind('/', result.size() - 2) + 1);
        } else if (!segment.empty() && segment != ".") {
            result += segment;
            if (end < path.size()) result += '/';
        }
    }
    return result;
}

/// Finds the file that the path stands for: itself, a folder's index file, or the nearest one above it, which gets the rest of the path.
void find_file(client& c)
{
    if (c.path.find('\0') != std::string::npos) { // no file has such a name
        c.file = server.document_root + c.path;
        return;
    }
    const std::string whole = server.document_root + (c.path.starts_with('/') ? "" : "/") + c.path;
    const bool looks_static = c.path.find('.', 1) != std::string::npos;
    std::string found = whole;
    struct stat status = {};
    while (stat(found.empty() ? "/" : found.c_str(), &status) != 0 && found.size() > server.document_root.size()) found.resize(found.rfind('/'));
    c.path_info = whole.substr(found.size());
    if (S_ISDIR(status.st_mode)) {
        if (looks_static && !c.path_info.empty()) return c.path_info.clear();
        if (!found.ends_with('/')) found += '/';
        const size_t folder_length = found.size();
        for (const char* name : { "index.qel", "index.html" }) {
            found.replace(folder_length, std::string::npos, name);
            if (stat(found.c_str(), &status) == 0 && S_ISREG(status.st_mode)) break;
        }
    }
    if (!S_ISREG(status.st_mode)) return c.path_info.clear();
    c.path = found.substr(server.document_root.size());
    c.file = std::move(found);
}

int complete_request(qel_http_parser* parser)
{
    client& c = client_of(parser);
    c.path.resize(qel_raw_url_decode(c.path.data(), c.path.size()));
    c.path = normalised(c.path);
    find_file(c);
    c.has_request = true;
    return 0;
}

constexpr qel_http_callbacks callbacks = {
    .path = append<&client::path>,
    .query_string = append<&client::query>,
    .url =
        [](qel_http_parser* parser, const char* bytes, size_t length) {
            client_of(parser).has_query |= memchr(bytes, '?', length) != nullptr;
            return append<&client::uri>(parser, bytes, length);
        },
    .header_field =
        [](qel_http_parser* parser, const char* bytes, size_t length) {
            store_header(client_of(parser));
            return append<&client::header_name>(parser, bytes, length);
        },
    .header_value =
        [](qel_http_parser* parser, const char* bytes, size_t length) {
            client_of(parser).has_header_value = true;
            return append<&client::header_value>(parser, bytes, length);
        },
    .headers_complete =
        [](qel_http_parser* parser) {
            client& c = client_of(parser);
            store_header(c);
            // Clients ask before they send a large body, and would wait a while for an answer.
            constexpr std::string_view go_on = "HTTP/1.1 100 Continue\r\n\r\n";
            const vorn_string* expected = c.header("expect");
            if (expected && vorn_string_equals_literal_ci(expected, "100-continue")) send(c.socket, go_on.data(), go_on.size(), MSG_NOSIGNAL);
            return 0;
        },
    .body = append_body,
    .message_complete = complete_request,
};

} // namespace

web::client::client(int socket)
    : socket(socket)
{
    for (vorn_array* table : { &headers, &received_headers })
        _vorn_hash_init(
            table, 16, [](qval* value) { vorn_string_release(value->str); }, true);
    parser.data = this;
    qel_http_parser_init(&parser);
}

web::client::~client()
{
    vorn_hash_destroy(&headers);
    vorn_hash_destroy(&received_headers);
    if (static_file >= 0) close(static_file);
    free(body);
}

bool client::take(const char* bytes, size_t count) { return qel_http_parser_execute(&parser, &callbacks, bytes, count) == count; }
