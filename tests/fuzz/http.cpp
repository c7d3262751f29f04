/* Requests to the web server: what the parser reports must not depend on how the bytes arrive. */
#include <stdlib.h>

#include <string>

#include "sapi/cli/http_parser.h"

namespace {

void note(qel_http_parser* parser, char kind, const char* bytes, size_t length)
{
    auto& events = *static_cast<std::string*>(parser->data);
    if (events.find_last_of("\n") + 1 == events.size() || events[events.find_last_of("\n") + 1] != kind) events.append("\n").append(1, kind);
    for (size_t i = 0; i < length; i++) events += bytes[i] == '\n' ? ' ' : bytes[i];
}
template <char Kind> int event(qel_http_parser* parser) { return note(parser, Kind, "\n", 1), 0; }
template <char Kind> int data(qel_http_parser* parser, const char* bytes, size_t length) { return note(parser, Kind, bytes, length), 0; }

/// Path and address are reported side by side, so only one of them is noted.
int ignore(qel_http_parser*, const char*, size_t) { return 0; }
constexpr qel_http_callbacks callbacks = { ignore, ignore, data<'u'>, data<'n'>, data<'v'>, event<'h'>, data<'B'>, event<'e'> };

std::string parse(const char* bytes, size_t length, size_t piece)
{
    std::string events;
    qel_http_parser parser = { .data = &events };
    qel_http_parser_init(&parser);
    for (size_t at = 0; at < length; at += piece) {
        const size_t size = length - at < piece ? length - at : piece;
        char* copy = static_cast<char*>(malloc(size)); // reading beyond it shows
        __builtin_memcpy(copy, bytes + at, size);
        const size_t used = qel_http_parser_execute(&parser, &callbacks, copy, size);
        free(copy);
        if (used < size) return "refused";
    }
    return events;
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t length)
{
    const char* text = reinterpret_cast<const char*>(bytes);
    const std::string whole = parse(text, length, length + 1);
    for (size_t piece : { 1, 3, 16 })
        if (parse(text, length, piece) != whole) abort();
    return 0;
}
