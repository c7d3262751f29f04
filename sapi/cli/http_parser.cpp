/* The request parser: one small function for each state.

   A function gets the unread bytes, of which there is at least one, and returns what it leaves of them, or null to refuse the request. It
   either uses a byte or changes the state. */
#include "sapi/cli/http_parser.h"

#include <string.h>

#include "Vorn/base/characters.h"
#include "Vorn/base/convert.h"

namespace {

constexpr uint32_t longest_head = 80 * 1024;
enum : uint8_t { any_header, content_length, transfer_encoding };
constexpr uint8_t mismatch = 255;

/* clang-format off */
#define STATES(X) \
    X(start) X(method) X(target) X(scheme) X(host) X(path) X(asterisk) X(query) X(fragment) X(target_end) \
    X(before_version) X(version) X(major) X(minor) X(line_feed) X(line_start) X(header_name) X(value_start) X(value) \
    X(chunk_size) X(chunk_extension) X(chunk_end) X(trailer) X(trailer_line) X(body) X(chunk) X(done) X(refused)
/* clang-format on */
enum state : uint8_t {
#define STATE(name) at_##name,
    STATES(STATE)
#undef STATE
    // Not places, but what happens between two of them.
    head_complete,
    message_complete,
};

struct reader {
    qel_http_parser& parser;
    const qel_http_callbacks& callbacks;
    const char* end;

    const char* go(state next, const char* at) const
    {
        parser.state = next;
        return at;
    }
    /// Null when the callback refuses.
    const char* give(qel_http_data_callback callback, const char* from, const char* to) const
    {
        return from == to || callback(&parser, from, size_t(to - from)) == 0 ? to : nullptr;
    }
    const char* complete_message(const char* at) const
    {
        parser.state = at_done;
        return callbacks.message_complete(&parser) == 0 ? at : nullptr;
    }
    /// To the next state, and through the events on the way.
    const char* enter(uint8_t next, const char* at) const
    {
        if (next == head_complete) {
            if (callbacks.headers_complete(&parser) != 0) return nullptr;
            parser.left = parser.is_chunked ? 0 : parser.length;
            parser.matched = 0;
            next = parser.is_chunked ? at_chunk_size : parser.length ? at_body : message_complete;
        }
        return next == message_complete ? complete_message(at) : go(state(next), at);
    }
    /// The end of a line, with or without a CR.
    const char* end_line(uint8_t next, const char* at) const
    {
        if (*at == '\n') return enter(next, at + 1);
        if (*at != '\r') return nullptr;
        parser.state_after_line = next;
        return go(at_line_feed, at + 1);
    }
};

using ascii::is_blank;
using ascii::is_digit;
using ascii::is_letter;
bool is_target(char c) { return static_cast<unsigned char>(c) > ' ' && c != 0x7f; }
bool is_token(char c) { return is_letter(c) || is_digit(c) || (c && strchr("!#$%&'*+-.^_`|~", c)); }

/// Remembers the beginning of a word; one that is too long is cut, and equals no known word.
void remember(qel_http_parser& parser, char c)
{
    if (parser.word_length < sizeof parser.word) parser.word[parser.word_length++] = c;
}
bool word_is(const qel_http_parser& parser, const char* text)
{
    return strlen(text) == parser.word_length && memcmp(parser.word, text, parser.word_length) == 0;
}

// --- The request line

const char* start(const reader& r, const char* at)
{
    if (*at == '\r' || *at == '\n') return at + 1;
    r.parser.before_first_byte = false;
    if (*at < 'A' || *at > 'Z') return nullptr;
    return r.go(at_method, at);
}

const char* method(const reader& r, const char* at)
{
    for (; at < r.end && (is_letter(*at) || *at == '-'); at++) remember(r.parser, *at);
    if (at == r.end) return at;
    if (*at != ' ') return nullptr;
    r.parser.method = 0;
    while (r.parser.method < QEL_HTTP_NOTIMPLEMENTED && !word_is(r.parser, qel_http_method_name(r.parser.method))) r.parser.method++;
    r.parser.word_length = 0;
    return r.go(at_target, at + 1);
}

const char* target(const reader& r, const char* at)
{
    if (*at == ' ') return at + 1;
    r.parser.matched = 0;
    return r.go(*at == '/' ? at_path : *at == '*' ? at_asterisk : at_scheme, at);
}

const char* scheme(const reader& r, const char* at)
{
    constexpr char wanted[] = "http://";
    if (vorn_tolower_ascii(*at) != wanted[r.parser.matched]) return nullptr;
    return r.go(wanted[++r.parser.matched] ? at_scheme : at_host, at + 1);
}

const char* host(const reader& r, const char* at)
{
    while (at < r.end && is_target(*at) && !strchr("/?#", *at)) at++;
    return at == r.end ? at : r.go(*at == '/' ? at_path : at_target_end, at);
}

const char* asterisk(const reader& r, const char* at)
{
    if (!r.give(r.callbacks.path, at, at + 1) || !r.give(r.callbacks.url, at, at + 1)) return nullptr;
    return r.go(at_target_end, at + 1);
}

const char* path(const reader& r, const char* at)
{
    const char* from = at;
    while (at < r.end && is_target(*at) && *at != '?' && *at != '#') at++;
    if (!r.give(r.callbacks.path, from, at) || !r.give(r.callbacks.url, from, at)) return nullptr;
    return at == r.end ? at : r.go(at_target_end, at);
}

const char* query(const reader& r, const char* at)
{
    const char* from = at;
    while (at < r.end && is_target(*at) && *at != '#') at++;
    if (!r.give(r.callbacks.query_string, from, at) || !r.give(r.callbacks.url, from, at)) return nullptr;
    return at == r.end ? at : r.go(at_target_end, at);
}

const char* fragment(const reader& r, const char* at)
{
    while (at < r.end && is_target(*at)) at++;
    return at == r.end ? at : r.go(at_target_end, at);
}

/// Behind one part of the target: the next part, or its end.
const char* target_end(const reader& r, const char* at)
{
    if (*at == '?') return r.give(r.callbacks.url, at, at + 1) ? r.go(at_query, at + 1) : nullptr;
    if (*at == '#') return r.go(at_fragment, at + 1);
    return *at == ' ' ? r.go(at_before_version, at + 1) : r.end_line(message_complete, at);
}

const char* before_version(const reader& r, const char* at)
{
    if (*at == ' ') return at + 1;
    r.parser.matched = 0;
    return *at == 'H' ? r.go(at_version, at) : r.end_line(message_complete, at);
}

const char* version(const reader& r, const char* at)
{
    constexpr char wanted[] = "HTTP/";
    if (*at != wanted[r.parser.matched]) return nullptr;
    if (wanted[++r.parser.matched]) return at + 1;
    r.parser.major = r.parser.minor = r.parser.matched = 0;
    return r.go(at_major, at + 1);
}

/// Up to three digits.
bool take_digit(qel_http_parser& parser, uint16_t* number, char c)
{
    if (!is_digit(c) || parser.matched == 3) return false;
    parser.matched++;
    *number = uint16_t(*number * 10 + (c - '0'));
    return true;
}

const char* major(const reader& r, const char* at)
{
    if (take_digit(r.parser, &r.parser.major, *at)) return at + 1;
    if (*at != '.' || !r.parser.matched) return nullptr;
    r.parser.matched = 0;
    return r.go(at_minor, at + 1);
}

const char* minor(const reader& r, const char* at)
{
    if (take_digit(r.parser, &r.parser.minor, *at)) return at + 1;
    return r.parser.matched ? r.end_line(at_line_start, at) : nullptr;
}

const char* line_feed(const reader& r, const char* at) { return *at == '\n' ? r.enter(r.parser.state_after_line, at + 1) : nullptr; }

// --- Headers

/// What the value says about the body, a piece at a time.
bool take_value(qel_http_parser& parser, const char* at, const char* end)
{
    for (; parser.header == content_length && at < end; at++) {
        if (is_blank(*at)) {
            parser.matched |= 2; // only blanks may follow
            continue;
        }
        if (!is_digit(*at) || parser.matched & 2 || parser.left > (UINT64_MAX - 9) / 10) return false;
        parser.matched = 1;
        parser.left = parser.left * 10 + uint64_t(*at - '0');
    }
    constexpr char chunked[] = "chunked";
    for (; parser.header == transfer_encoding && at < end; at++) {
        if (*at == ',') // the last one of a list counts
            parser.matched = 0;
        else if (is_blank(*at) && (!parser.matched || parser.matched == sizeof chunked - 1))
            continue;
        else
            parser.matched
                = parser.matched < sizeof chunked - 1 && vorn_tolower_ascii(*at) == chunked[parser.matched] ? parser.matched + 1 : mismatch;
    }
    return true;
}

/// At the first byte behind a header that does not go on: it is complete.
bool close_header(const reader& r)
{
    qel_http_parser& parser = r.parser;
    if (!parser.word_length) return true; // there was none
    if (!parser.has_value && r.callbacks.header_value(&parser, "", 0) != 0) return false;
    if (parser.header == content_length) {
        if (!(parser.matched & 1) || (parser.has_length && parser.length != parser.left)) return false;
        parser.has_length = true;
        parser.length = parser.left;
    } else if (parser.header == transfer_encoding) {
        parser.is_chunked = parser.matched == strlen("chunked");
    }
    return true;
}

const char* line_start(const reader& r, const char* at)
{
    qel_http_parser& parser = r.parser;
    if (is_blank(*at)) return parser.word_length ? r.go(parser.has_value ? at_value : at_value_start, at) : nullptr;
    if (!close_header(r)) return nullptr;
    parser.word_length = 0;
    return is_token(*at) ? r.go(at_header_name, at) : r.end_line(head_complete, at);
}

const char* header_name(const reader& r, const char* at)
{
    qel_http_parser& parser = r.parser;
    const char* from = at;
    for (; at < r.end && is_token(*at); at++) remember(parser, vorn_tolower_ascii(*at));
    if (!r.give(r.callbacks.header_field, from, at)) return nullptr;
    if (at == r.end) return at;
    if (*at != ':') return nullptr;
    parser.header = word_is(parser, "content-length") ? content_length : word_is(parser, "transfer-encoding") ? transfer_encoding : any_header;
    parser.has_value = false;
    parser.matched = 0;
    parser.left = 0;
    return r.go(at_value_start, at + 1);
}

const char* value_start(const reader& r, const char* at)
{
    if (is_blank(*at)) return at + 1;
    return *at == '\r' || *at == '\n' ? r.end_line(at_line_start, at) : r.go(at_value, at);
}

const char* value(const reader& r, const char* at)
{
    const char* from = at;
    while (at < r.end && *at != '\r' && *at != '\n' && *at) at++;
    r.parser.has_value |= from != at;
    if (!r.give(r.callbacks.header_value, from, at) || !take_value(r.parser, from, at)) return nullptr;
    return at == r.end ? at : r.end_line(at_line_start, at);
}

// --- The body

const char* body(const reader& r, const char* at)
{
    const auto available = uint64_t(r.end - at);
    const char* to = at + (available < r.parser.left ? available : r.parser.left);
    r.parser.left -= uint64_t(to - at);
    if (!r.give(r.callbacks.body, at, to)) return nullptr;
    return r.parser.left ? to : r.enter(r.parser.is_chunked ? at_chunk_end : message_complete, to);
}

const char* chunk_size(const reader& r, const char* at)
{
    qel_http_parser& parser = r.parser;
    const char c = vorn_tolower_ascii(*at);
    const int digit = is_digit(c) ? c - '0' : c >= 'a' && c <= 'f' ? c - 'a' + 10 : -1;
    if (digit >= 0) {
        if (parser.left >> 60) return nullptr;
        parser.left = parser.left << 4 | uint64_t(digit);
        parser.matched = 1;
        return at + 1;
    }
    if (!parser.matched) return nullptr;
    if (*at == ';' || is_blank(*at)) return r.go(at_chunk_extension, at + 1);
    return r.end_line(parser.left ? at_chunk : at_trailer, at);
}

const char* chunk_extension(const reader& r, const char* at)
{
    while (at < r.end && *at != '\r' && *at != '\n') at++;
    return at == r.end ? at : r.end_line(r.parser.left ? at_chunk : at_trailer, at);
}

const char* chunk(const reader& r, const char* at) { return body(r, at); }

const char* chunk_end(const reader& r, const char* at)
{
    r.parser.matched = 0;
    r.parser.head = 0;
    return r.end_line(at_chunk_size, at);
}

const char* trailer(const reader& r, const char* at)
{
    return *at == '\r' || *at == '\n' ? r.end_line(message_complete, at) : r.go(at_trailer_line, at);
}

const char* trailer_line(const reader& r, const char* at)
{
    while (at < r.end && *at != '\r' && *at != '\n') at++;
    return at == r.end ? at : r.end_line(at_trailer, at);
}

const char* done(const reader& r, const char*) { return r.end; }
const char* refused(const reader&, const char*) { return nullptr; }

constexpr const char* (*steps[])(const reader&, const char*) = {
#define STEP(name) name,
    STATES(STEP)
#undef STEP
};

} // namespace

void qel_http_parser_init(qel_http_parser* parser) { *parser = { .before_first_byte = true, .major = 0, .minor = 9, .data = parser->data }; }

size_t qel_http_parser_execute(qel_http_parser* parser, const qel_http_callbacks* callbacks, const char* bytes, size_t length)
{
    const reader r = { *parser, *callbacks, bytes + length };
    for (const char* at = bytes; at < r.end;) {
        const bool in_head = parser->state < at_body;
        const char* next = steps[parser->state](r, at);
        if (next && in_head && (parser->head += uint32_t(next - at)) > longest_head) next = nullptr;
        if (!next) {
            parser->state = at_refused;
            return size_t(at - bytes);
        }
        at = next;
    }
    return length;
}

const char* qel_http_method_name(int method)
{
    static constexpr const char* names[] = {
#define NAME(name) #name,
        QEL_HTTP_METHODS(NAME)
#undef NAME
    };
    return names[method];
}
