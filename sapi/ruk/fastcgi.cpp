/* The FastCGI protocol: reading requests and their bodies, writing output as records, keeping or closing the connection.

   All records in the output buffer are padded to multiples of 8 bytes, so a full buffer never has to be padded beyond its end. */
#include "sapi/ruk/fastcgi.h"

#include <algorithm>
#include <arpa/inet.h>
#include <errno.h>
#include <netinet/in.h>
#include <poll.h>
#include <signal.h>
#include <stdlib.h>
#include <string.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <time.h>
#include <unistd.h>

#include <vector>

#include "Vorn/base/alloc.h"
#include "sapi/ruk/ruk.h"

namespace {

enum : uint8_t { BEGIN_REQUEST = 1, END_REQUEST = 3, PARAMS = 4, STDIN = 5, GET_VALUES = 9, GET_VALUES_RESULT = 10 };
constexpr int record_limit = 65535;
constexpr int direct_chunk = 0xfff8; // the largest record that needs no padding
constexpr int header_size = 8;
constexpr int patience = 5; // seconds for a peer that has nothing to say, or does not close

struct header {
    uint8_t version, type, id[2], length[2], padding, reserved;
    int content() const { return length[0] << 8 | length[1]; }
    int request() const { return id[0] << 8 | id[1]; }
};
static_assert(sizeof(header) == header_size);

union peer_address {
    sockaddr any;
    sockaddr_un unix_socket;
    sockaddr_in ip4;
    sockaddr_in6 ip6;
};

struct info_value {
    info_value* next;
    size_t name_length, value_length;
    char *name, *value;
};

struct {
    bool initialized;
    int responder;
    info_value* info;
    peer_address* allowed; // ends with family 0; null: everybody
    peer_address peer;
} layer;
volatile sig_atomic_t shutdown_asked;

__attribute__((format(printf, 2, 3))) void layer_log(int level, const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    ruk_msg_va("", 0, level, format, arguments);
    va_end(arguments);
}

void on_signal(int signal)
{
    if (signal == SIGUSR1 || signal == SIGTERM) shutdown_asked = 1;
}

int padding_of(int length) { return -length & 7; }

void put_header(uint8_t* place, int type, int id, int length)
{
    const header head
        = { 1, uint8_t(type), { uint8_t(id >> 8), uint8_t(id) }, { uint8_t(length >> 8), uint8_t(length) }, uint8_t(padding_of(length)), 0 };
    memcpy(place, &head, sizeof head);
}

// --- Parameters

void no_hook() { }

template <typename Chain> void free_rest(Chain*& chain)
{
    while (chain) {
        Chain* next = chain->next;
        free(chain);
        chain = next;
    }
}

fastcgi_param_table::segment* new_segment(size_t size)
{
    auto* segment = static_cast<fastcgi_param_table::segment*>(__vorn_malloc(sizeof(fastcgi_param_table::segment) + size));
    *segment = { segment->bytes, segment->bytes + size, nullptr };
    return segment;
}

void clear_parameters(fastcgi_param_table& table)
{
    free_rest(table.blocks->next);
    free_rest(table.segments->next);
    table.blocks->used = 0;
    table.segments->position = table.segments->bytes;
    memset(table.buckets, 0, sizeof table.buckets);
    table.newest = nullptr;
}

char* store_text(fastcgi_param_table& table, const char* text, size_t length)
{
    if (size_t(table.segments->end - table.segments->position) <= length) {
        auto* segment = new_segment(std::max<size_t>(fastcgi_param_table::SEGMENT_SIZE, length + 1));
        segment->next = table.segments;
        table.segments = segment;
    }
    char* copy = table.segments->position;
    memcpy(copy, text, length);
    copy[length] = 0;
    table.segments->position += length + 1;
    return copy;
}

fastcgi_param_entry* find_parameter(const fastcgi_param_table& table, const char* name, size_t length, uint32_t hash)
{
    fastcgi_param_entry* entry = table.buckets[hash % fastcgi_param_table::BUCKETS];
    while (entry && !(entry->hash == hash && entry->name_length == length && memcmp(entry->name, name, length) == 0)) entry = entry->next_in_bucket;
    return entry;
}

char* store_parameter(fastcgi_param_table& table, const char* name, size_t length, uint32_t hash, const char* value, size_t value_length)
{
    fastcgi_param_entry* entry = find_parameter(table, name, length, hash);
    if (!entry) {
        if (table.blocks->used == fastcgi_param_table::BLOCK_ENTRIES) {
            auto* block = static_cast<fastcgi_param_table::block*>(__vorn_malloc(sizeof(fastcgi_param_table::block)));
            block->used = 0;
            block->next = table.blocks;
            table.blocks = block;
        }
        entry = &table.blocks->entries[table.blocks->used++];
        fastcgi_param_entry*& bucket = table.buckets[hash % fastcgi_param_table::BUCKETS];
        *entry = { hash, uint32_t(length), store_text(table, name, length), 0, nullptr, bucket, table.newest };
        bucket = table.newest = entry;
    }
    entry->value_length = uint32_t(value_length);
    return entry->value = store_text(table, value, value_length);
}

/// One length of a name-value pair: a byte, or four when its first bit is set. False past the end.
bool read_length(const uint8_t*& position, const uint8_t* end, size_t& length)
{
    if (position >= end) return false;
    length = *position++;
    if (length < 128) return true;
    if (end - position < 3) return false;
    length = (length & 0x7f) << 24 | size_t(position[0]) << 16 | size_t(position[1]) << 8 | position[2];
    position += 3;
    return true;
}

/// Stores the pairs up to the end, or up to one that is not complete: its place is the result.
const uint8_t* parse_pairs(fastcgi_request* request, const uint8_t* position, const uint8_t* end)
{
    for (const uint8_t* pair = position;; pair = position) {
        size_t name_length, value_length;
        if (!read_length(position, end, name_length) || !read_length(position, end, value_length)) return pair;
        if (name_length + value_length > size_t(end - position)) return pair;
        const char* name = reinterpret_cast<const char*>(position);
        store_parameter(request->parameters, name, name_length, fastcgi_param_hash(name, name_length), name + name_length, value_length);
        position += name_length + value_length;
    }
}

// --- Reading and writing

size_t unread_input(const fastcgi_request* request) { return request->input_end - request->input_position; }

/// Adds what arrives to the input buffer: the bytes added, 0 at the end of the stream, -1 after an error.
ptrdiff_t receive(fastcgi_request* request, int flags)
{
    const size_t unread = unread_input(request);
    memmove(request->input, request->input + request->input_position, unread);
    request->input_position = 0;
    request->input_end = unread;
    ptrdiff_t result;
    do result = recv(request->connection, request->input + unread, sizeof request->input - unread, flags);
    while (result < 0 && errno == EINTR);
    if (result > 0) request->input_end += size_t(result);
    return result;
}

/// The bytes read: fewer at the end of the stream, -1 after an error.
ptrdiff_t read_all(fastcgi_request* request, void* buffer, size_t length)
{
    size_t count = 0;
    for (;;) {
        const size_t part = std::min(unread_input(request), length - count);
        memcpy(static_cast<char*>(buffer) + count, request->input + request->input_position, part);
        request->input_position += part;
        count += part;
        if (count == length) return ptrdiff_t(count);
        const ptrdiff_t result = receive(request, 0);
        if (result < 0) return -1;
        if (result == 0) return ptrdiff_t(count);
    }
}

bool write_all(const fastcgi_request* request, const void* bytes, size_t length, int flags = 0)
{
    const char* position = static_cast<const char*>(bytes);
    while (length) {
        const ptrdiff_t result = send(request->connection, position, length, MSG_NOSIGNAL | flags);
        if (result < 0 && errno == EINTR) continue;
        if (result <= 0) return false;
        position += result;
        length -= size_t(result);
    }
    return true;
}

bool read_header(fastcgi_request* request, header& head) { return read_all(request, &head, sizeof head) == sizeof head && head.version != 0; }

/// A record's content, its padding behind it. -1 when it is too long or does not arrive.
int read_content(fastcgi_request* request, const header& head, uint8_t* buffer)
{
    const int length = head.content() + head.padding;
    return length <= record_limit && read_all(request, buffer, size_t(length)) == length ? head.content() : -1;
}

/// Whether nothing more of this request can be under way.
bool has_come_whole(const fastcgi_request* request)
{
    const size_t unread = unread_input(request);
    if (request->body_ended) return !unread && !request->body_padding;
    if (request->body_left || unread < header_size) return false;
    header head;
    memcpy(&head, request->input + request->input_position, sizeof head);
    return head.type == STDIN && !head.content() && unread == size_t(header_size + head.padding);
}

bool drop_connection(fastcgi_request* request)
{
    request->keep = false;
    return false;
}

/// The answer to a question about this program; names that it does not know are left out.
bool answer_values(fastcgi_request* request)
{
    uint8_t answer[header_size + record_limit + 8] = {};
    uint8_t* position = answer + header_size;
    const uint8_t* end = answer + header_size + record_limit;
    const auto put_length = [&](size_t length) {
        if (length >= 128)
            for (int shift = 24; shift > 0; shift -= 8) *position++ = uint8_t((length | 0x80000000u) >> shift);
        *position++ = uint8_t(length);
    };
    for (const fastcgi_param_entry* entry = request->parameters.newest; entry; entry = entry->next) {
        const info_value* info = layer.info;
        while (info && !(info->name_length == entry->name_length && memcmp(info->name, entry->name, info->name_length) == 0)) info = info->next;
        if (!info) continue;
        if (size_t(end - position) <= info->name_length + info->value_length + 8) break;
        put_length(info->name_length);
        put_length(info->value_length);
        position = std::copy_n(info->name, info->name_length, position);
        position = std::copy_n(info->value, info->value_length, position);
    }
    const int length = int(position - answer) - header_size;
    put_header(answer, GET_VALUES_RESULT, 0, length);
    return write_all(request, answer, size_t(header_size + length + padding_of(length)));
}

/// Parameters are one stream: a pair that a record begins may go on in the next ones.
bool read_parameters(fastcgi_request* request, uint8_t* buffer)
{
    header head;
    if (!read_header(request, head)) return false;
    std::vector<uint8_t> begun;
    while (head.type == PARAMS && head.content()) {
        if (head.content() + head.padding > record_limit) return false;
        const int length = read_content(request, head, buffer);
        if (length < 0) return drop_connection(request);
        const uint8_t* end = buffer + length;
        if (begun.empty())
            begun.assign(parse_pairs(request, buffer, end), end);
        else {
            const size_t kept = begun.size();
            begun.resize(kept + size_t(length));
            memcpy(begun.data() + kept, buffer, size_t(length));
            const uint8_t* rest = parse_pairs(request, begun.data(), begun.data() + begun.size());
            begun.erase(begun.begin(), begun.begin() + (rest - begun.data()));
        }
        if (!read_header(request, head)) return drop_connection(request);
    }
    if (head.type == PARAMS && read_content(request, head, buffer) < 0) return drop_connection(request); // the last one may be padded, too
    return begun.empty() || drop_connection(request);
}

bool read_request(fastcgi_request* request)
{
    request->keep = request->body_ended = false;
    request->body_left = request->body_padding = 0;
    request->open_record = -1;
    request->position = 0;
    if (request->has_parameters) clear_parameters(request->parameters);
    request->has_parameters = true;

    header head;
    do {
        if (!read_header(request, head)) return false;
    } while (head.type == STDIN && !head.content());
    uint8_t buffer[record_limit];
    if (head.content() + head.padding > record_limit) return false;
    request->id = head.request();

    if (head.type == BEGIN_REQUEST && head.content() == 8) {
        static constexpr const char* roles[] = { "RESPONDER", "AUTHORIZER", "FILTER" };
        if (read_content(request, head, buffer) < 0) return false;
        request->keep = buffer[2] & 1;
        const unsigned role = unsigned(buffer[0] << 8 | buffer[1]);
        if (role < 1 || role > 3) return false;
        store_parameter(
            request->parameters, VORN_LITERAL("FCGI_ROLE"), fastcgi_param_hash(VORN_LITERAL("FCGI_ROLE")), roles[role - 1], strlen(roles[role - 1]));
        return read_parameters(request, buffer);
    }
    if (head.type == GET_VALUES) {
        const int length = read_content(request, head, buffer);
        if (length < 0 || parse_pairs(request, buffer, buffer + length) != buffer + length || !answer_values(request))
            return drop_connection(request);
    }
    return false;
}

// --- Peers

bool is_mapped(const in6_addr& address) { return IN6_IS_ADDR_V4MAPPED(&address); }

bool may_connect(const peer_address& peer)
{
    if (peer.any.sa_family == AF_UNIX || !layer.allowed) return true;
    for (const peer_address* entry = layer.allowed; entry->any.sa_family; entry++) {
        const void* bytes = &entry->ip4.sin_addr;
        if (entry->any.sa_family == AF_INET && peer.any.sa_family == AF_INET && memcmp(bytes, &peer.ip4.sin_addr, 4) == 0) return true;
        if (peer.any.sa_family != AF_INET6) continue;
        if (entry->any.sa_family == AF_INET6 && memcmp(&entry->ip6.sin6_addr, &peer.ip6.sin6_addr, 16) == 0) return true;
        if (entry->any.sa_family == AF_INET && is_mapped(peer.ip6.sin6_addr) && memcmp(bytes, peer.ip6.sin6_addr.s6_addr + 12, 4) == 0) return true;
    }
    return false;
}

bool wait_for_input(int connection, int milliseconds)
{
    pollfd input = { connection, POLLIN, 0 };
    int result;
    do result = poll(&input, 1, milliseconds);
    while (result < 0 && errno == EINTR);
    return result > 0 && input.revents & POLLIN;
}

/// Whether a new connection has something to say. What is silent for five seconds is not worth a worker.
bool says_something(fastcgi_request* request)
{
    const ptrdiff_t result = receive(request, MSG_DONTWAIT);
    return result > 0 || (result < 0 && errno == EAGAIN && wait_for_input(request->connection, patience * 1000) && receive(request, 0) > 0);
}

int64_t milliseconds()
{
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return now.tv_sec * 1000 + now.tv_nsec / 1000000;
}

/// Whether others come first. There may be more kept connections than workers: each has its worker for a second, or a tenth when it is quiet, and
/// longer while nobody waits. A connection that is closed too often meets a web server that is just about to use it.
bool has_had_its_turn(const fastcgi_request* request, bool is_quiet)
{
    return (is_quiet || milliseconds() - request->accepted >= 1000) && wait_for_input(request->listening_socket, 0);
}

/// Whether the connection has something to say while its turn lasts. A worker that is to stop waits for silence, too, or answers one more request: a
/// web server that uses the connection all the time would meet its end.
bool wait_while_wanted(const fastcgi_request* request)
{
    const int pause = 100 + getpid() % 100; // not all workers give way at the same time
    while (!wait_for_input(request->connection, pause))
        if (shutdown_asked || has_had_its_turn(request, true)) return wait_for_input(request->connection, 0); // it may have come just now
    return true;
}

/// Whether the next request comes on a kept connection. What is left of the last one's body is skipped.
bool goes_on(fastcgi_request* request)
{
    size_t skipped = size_t(request->body_left) + size_t(request->body_padding);
    bool is_whole = request->body_ended;
    for (;;) {
        const size_t part = std::min(skipped, unread_input(request));
        request->input_position += part;
        skipped -= part;
        if (!skipped && unread_input(request) >= header_size) {
            header head;
            memcpy(&head, request->input + request->input_position, sizeof head);
            if (head.type != STDIN) return true;
            is_whole = !head.content();
            skipped = size_t(header_size + head.content() + head.padding);
            continue;
        }
        ptrdiff_t result = receive(request, MSG_DONTWAIT);
        if (result < 0 && errno == EAGAIN) {
            const bool is_coming = !is_whole || unread_input(request); // the rest of the last request, or the next one's header
            if (is_coming ? wait_for_input(request->connection, patience * 1000) : wait_while_wanted(request)) result = receive(request, 0);
        }
        if (result <= 0) return false;
    }
}

/// A connection that a request can be read from, or -1 when no more are wanted or possible.
int next_connection(fastcgi_request* request)
{
    for (;;) {
        if (!shutdown_asked) request->before_accept(); // which may hear that nothing more is wanted
        if (shutdown_asked) return -1;
        layer.peer = {};
        socklen_t length = sizeof layer.peer;
        request->connection = accept4(request->listening_socket, &layer.peer.any, &length, SOCK_CLOEXEC);
        if (request->connection < 0) {
            if (shutdown_asked || (errno != EINTR && errno != ECONNABORTED)) return -1;
            continue;
        }
        if (!may_connect(layer.peer)) {
            layer_log(RUK_ERROR, "Connection disallowed: IP address '%s' has been dropped.", fastcgi_last_client_address());
            close(request->connection);
            request->connection = -1;
        } else if (says_something(request)) {
            request->accepted = milliseconds();
            return request->connection;
        } else
            fastcgi_close(request, true, false);
    }
}

// --- Output

void close_record(fastcgi_request* request)
{
    if (request->open_record < 0) return;
    const int length = int(request->position) - request->open_record - header_size, padding = padding_of(length);
    put_header(request->output + request->open_record, request->open_type, request->id, length);
    memset(request->output + request->position, 0, size_t(padding));
    request->position += size_t(padding);
    request->open_record = -1;
}

void append(fastcgi_request* request, int type, const char* bytes, int length)
{
    if (request->open_record < 0) {
        request->open_record = int(request->position);
        request->open_type = uint8_t(type);
        request->position += header_size;
    }
    memcpy(request->output + request->position, bytes, size_t(length));
    request->position += size_t(length);
}

/// A record whose content goes out as it lies in the caller's memory. The length is a multiple of 8.
bool write_direct(fastcgi_request* request, int type, const char* bytes, int length)
{
    put_header(request->output + request->position, type, request->id, length);
    request->position += header_size;
    if (!fastcgi_flush(request, false)) return false;
    if (write_all(request, bytes, size_t(length))) return true;
    return drop_connection(request);
}

} // namespace

// --- Process

int fastcgi_layer_init()
{
    if (layer.initialized) return layer.responder;
    fastcgi_set_info_value(VORN_LITERAL("FCGI_MPXS_CONNS"), "0", 1);
    layer.initialized = true;

    peer_address address;
    socklen_t length = sizeof address;
    layer.responder = getpeername(STDIN_FILENO, &address.any, &length) != 0 && errno == ENOTCONN;
    if (layer.responder) {
        struct sigaction action = {}, old;
        sigemptyset(&action.sa_mask);
        action.sa_handler = on_signal;
        sigaction(SIGUSR1, &action, nullptr);
        sigaction(SIGTERM, &action, nullptr);
        if (sigaction(SIGPIPE, nullptr, &old) == 0 && old.sa_handler == SIG_DFL) sigaction(SIGPIPE, &action, nullptr);
    }
    return layer.responder;
}

void fastcgi_layer_shutdown()
{
    free_rest(layer.info); // names and values lie in the same blocks
    layer.initialized = false;
    layer.responder = 0;
    free(layer.allowed);
    layer.allowed = nullptr;
}

void fastcgi_set_info_value(const char* name, size_t name_length, const char* value, size_t value_length)
{
    auto* info = static_cast<info_value*>(__vorn_malloc(sizeof(info_value) + name_length + value_length));
    char* text = reinterpret_cast<char*>(info + 1);
    *info = { layer.info, name_length, value_length, text, text + name_length };
    memcpy(info->name, name, name_length);
    memcpy(info->value, value, value_length);
    layer.info = info;
}

bool fastcgi_allow_clients(const char* list)
{
    free(layer.allowed);
    layer.allowed = nullptr;
    if (!list) return true;
    const size_t pieces = size_t(std::count(list, list + strlen(list), ',')) + 1;
    layer.allowed = static_cast<peer_address*>(__vorn_calloc(pieces + 1, sizeof(peer_address)));
    peer_address* entry = layer.allowed;
    char* copy = strdup(list);
    char* rest = copy;
    bool all_valid = true;
    while (rest) {
        const char* piece = ruk_conf_next_item(&rest);
        if (inet_pton(AF_INET, piece, &entry->ip4.sin_addr) > 0)
            entry++->any.sa_family = AF_INET;
        else if (inet_pton(AF_INET6, piece, &entry->ip6.sin6_addr) > 0)
            entry++->any.sa_family = AF_INET6;
        else {
            layer_log(RUK_ERROR, "Wrong IP address '%s' in listen.allowed_clients", piece);
            all_valid = false;
        }
    }
    free(copy);
    if (entry == layer.allowed) layer_log(RUK_ERROR, "There are no allowed addresses");
    return all_valid;
}

void fastcgi_stop_accepting() { shutdown_asked = 1; }

const char* fastcgi_last_client_address()
{
    static char text[INET6_ADDRSTRLEN];
    const peer_address& peer = layer.peer;
    if (peer.any.sa_family == AF_INET) return inet_ntop(AF_INET, &peer.ip4.sin_addr, text, sizeof text);
    if (peer.any.sa_family != AF_INET6) return nullptr;
    if (is_mapped(peer.ip6.sin6_addr)) return inet_ntop(AF_INET, peer.ip6.sin6_addr.s6_addr + 12, text, sizeof text);
    return inet_ntop(AF_INET6, &peer.ip6.sin6_addr, text, sizeof text);
}

// --- Requests

fastcgi_request* fastcgi_request_new(int listening_socket, void (*before_accept)(), void (*before_read)(), void (*after_close)())
{
    auto* request = static_cast<fastcgi_request*>(__vorn_calloc(1, sizeof(fastcgi_request)));
    request->listening_socket = listening_socket;
    request->connection = request->id = request->open_record = -1;
    request->ended = true;
    request->before_accept = before_accept ? before_accept : no_hook;
    request->before_read = before_read ? before_read : no_hook;
    request->after_close = after_close ? after_close : no_hook;
    request->parameters.blocks = static_cast<fastcgi_param_table::block*>(__vorn_calloc(1, sizeof(fastcgi_param_table::block)));
    request->parameters.segments = new_segment(fastcgi_param_table::SEGMENT_SIZE);
    return request;
}

void fastcgi_request_free(fastcgi_request* request)
{
    free_rest(request->parameters.blocks);
    free_rest(request->parameters.segments);
    free(request);
}

int fastcgi_accept(fastcgi_request* request)
{
    if (request->connection >= 0 && !goes_on(request)) fastcgi_close(request, true, true);
    while (request->connection >= 0 || next_connection(request) >= 0) {
        request->before_read();
        if (read_request(request)) {
            request->ended = false;
            return request->connection;
        }
        fastcgi_close(request, true, true);
    }
    return -1;
}

ptrdiff_t fastcgi_read_stdin(fastcgi_request* request, char* buffer, size_t length)
{
    size_t count = 0;
    while (count < length && !request->body_ended) {
        if (!request->body_left) {
            header head;
            if (!read_header(request, head) || head.type != STDIN) return drop_connection(request);
            request->body_ended = !head.content();
            request->body_left = head.content();
            request->body_padding = head.padding;
        }
        const ptrdiff_t result = read_all(request, buffer + count, std::min(size_t(request->body_left), length - count));
        if (result < 0) {
            request->keep = false;
            return result;
        }
        if (result == 0) return ptrdiff_t(count);
        count += size_t(result);
        request->body_left -= int(result);
        if (request->body_left) return ptrdiff_t(count);
        uint8_t padding[255];
        if (read_all(request, padding, size_t(request->body_padding)) != request->body_padding) {
            request->keep = false;
            return ptrdiff_t(count);
        }
        request->body_padding = 0;
    }
    return ptrdiff_t(count);
}

int fastcgi_write(fastcgi_request* request, int type, const char* bytes, int length)
{
    if (length <= 0) return 0;
    if (request->ended) return length;

    if (request->open_record >= 0 && request->open_type != type) close_record(request);
    const int free_bytes = fastcgi_request::BUFFER_SIZE - int(request->position) - (request->open_record < 0 ? header_size : 0);
    const int limit = std::max(free_bytes, 0);
    if (length < limit) {
        append(request, type, bytes, length);
        return length;
    }
    if (length - limit < fastcgi_request::BUFFER_SIZE - header_size) {
        if (limit) append(request, type, bytes, limit);
        if (!fastcgi_flush(request, false)) return -1;
        if (length > limit) append(request, type, bytes + limit, length - limit);
        return length;
    }
    close_record(request);
    int left = length;
    for (; left > record_limit; left -= direct_chunk, bytes += direct_chunk)
        if (!write_direct(request, type, bytes, direct_chunk)) return -1;
    const int rest = left & 7;
    if (!write_direct(request, type, bytes, left - rest)) return -1;
    if (rest) append(request, type, bytes + left - rest, rest);
    return length;
}

int fastcgi_flush(fastcgi_request* request, bool end, bool is_last)
{
    if (request->ended) return 1;
    close_record(request);
    if (end) {
        put_header(request->output + request->position, END_REQUEST, request->id, 8);
        memset(request->output + request->position + header_size, 0, 8);
        request->position += fastcgi_request::END_SIZE;
    }
    const size_t length = request->position;
    request->position = 0;
    return write_all(request, request->output, length, is_last ? MSG_MORE : 0) || drop_connection(request);
}

int fastcgi_end(fastcgi_request* request, bool is_last)
{
    if (request->ended) return 1;
    const int result = fastcgi_flush(request, true, is_last);
    request->ended = true;
    return result;
}

int fastcgi_finish(fastcgi_request* request, bool force)
{
    if (request->connection < 0) return 1;
    const bool is_whole = has_come_whole(request);
    const bool ends = !request->keep || shutdown_asked || (is_whole && has_had_its_turn(request, false));
    // The answer and the connection's end go out together, so that the web server sends nothing more. Where it has been faster, its next request is
    // answered, too.
    const int result = fastcgi_end(request, ends);
    if (ends && !(is_whole && wait_for_input(request->connection, 0))) request->keep = false;
    fastcgi_close(request, force, true);
    return result;
}

void fastcgi_close(fastcgi_request* request, bool force, bool clear)
{
    const bool ends = request->connection >= 0 && (force || !request->keep);
    if (ends) {
        if (!force && !has_come_whole(request)) {
            // Closing while something is unread would take the answer away from a peer that has not read it yet.
            shutdown(request->connection, SHUT_WR);
            const int64_t end = milliseconds() + patience * 1000;
            for (int64_t left; (left = end - milliseconds()) > 0;) {
                request->input_position = request->input_end = 0;
                if (!wait_for_input(request->connection, int(left)) || receive(request, 0) <= 0) break;
            }
        }
        close(request->connection);
        request->connection = -1;
        request->input_position = request->input_end = 0;
    }
    if (clear && request->has_parameters) {
        clear_parameters(request->parameters);
        request->has_parameters = false;
    }
    if (ends) request->after_close();
}

int fastcgi_peer_process(const fastcgi_request* request)
{
    ucred peer = {};
    socklen_t length = sizeof peer;
    return getsockopt(request->connection, SOL_SOCKET, SO_PEERCRED, &peer, &length) ? 0 : peer.pid;
}

bool fastcgi_is_closed(const fastcgi_request* request) { return request->connection < 0; }

// --- Parameters

char* fastcgi_param_get(fastcgi_request* request, const char* name, size_t length)
{
    return request ? fastcgi_param_get_hashed(request, name, length, fastcgi_param_hash(name, length)) : nullptr;
}

char* fastcgi_param_get_hashed(fastcgi_request* request, const char* name, size_t length, uint32_t hash)
{
    const fastcgi_param_entry* entry = find_parameter(request->parameters, name, length, hash);
    return entry ? entry->value : nullptr;
}

char* fastcgi_param_set_hashed(fastcgi_request* request, const char* name, size_t length, uint32_t hash, const char* value)
{
    if (value) return store_parameter(request->parameters, name, length, hash, value, strlen(value));
    if (fastcgi_param_entry* entry = find_parameter(request->parameters, name, length, hash)) entry->value = nullptr;
    return nullptr;
}

void fastcgi_params_each(fastcgi_request* request,
    void (*function)(const char* name, unsigned name_length, const char* value, unsigned value_length, void* argument), void* argument)
{
    for (const fastcgi_param_entry* entry = request->parameters.newest; entry; entry = entry->next)
        if (entry->value) function(entry->name, entry->name_length, entry->value, entry->value_length, argument);
}
