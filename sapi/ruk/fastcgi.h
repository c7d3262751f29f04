/* The worker's side of the FastCGI protocol, version 1: one connection at a time, its requests, their parameters, bodies and output.

   The layer knows nothing of scripts. Texts that it hands out belong to the parameter table and live until the next request is read. */
#pragma once

#include <stdarg.h>
#include <stddef.h>
#include <stdint.h>

enum { FASTCGI_STDOUT = 6, FASTCGI_STDERR = 7 };

struct fastcgi_param_entry {
    uint32_t hash;
    uint32_t name_length;
    char* name;
    uint32_t value_length;
    char* value; // null once deleted
    fastcgi_param_entry* next_in_bucket;
    fastcgi_param_entry* next; // the one stored before it
};

/// Entries and texts are carved from blocks that a long-lived worker uses again for every request.
struct fastcgi_param_table {
    enum { BUCKETS = 128, BLOCK_ENTRIES = 128, SEGMENT_SIZE = 4096 };
    struct block {
        uint32_t used;
        block* next;
        fastcgi_param_entry entries[BLOCK_ENTRIES];
    };
    struct segment {
        char* position;
        char* end;
        segment* next;
        char bytes[];
    };
    fastcgi_param_entry* buckets[BUCKETS];
    fastcgi_param_entry* newest;
    block* blocks;
    segment* segments;
};

struct fastcgi_request {
    enum { BUFFER_SIZE = 8192, END_SIZE = 16 };
    int listening_socket;
    int connection; // -1: none
    int64_t accepted; // when it was, in milliseconds
    int id;
    bool keep; // the connection, for the next request
    bool ended; // the web server waits for nothing more: what is written is dropped
    bool body_ended;
    int body_left; // of the body record being read
    int body_padding;
    size_t input_position; // what has arrived on the connection and was not read yet
    size_t input_end;
    uint8_t input[BUFFER_SIZE];
    int open_record; // where its header lies in the output, or -1
    uint8_t open_type;
    size_t position; // in the output
    uint8_t output[BUFFER_SIZE + END_SIZE]; // the end of the request always fits
    void (*before_accept)();
    void (*before_read)();
    void (*after_close)();
    bool has_parameters;
    fastcgi_param_table parameters;
};

/// --- Process. 1: a web server has started the process, with a listening socket as its standard input.
int fastcgi_layer_init();
void fastcgi_layer_shutdown();
void fastcgi_set_info_value(const char* name, size_t name_length, const char* value, size_t value_length);
bool fastcgi_allow_clients(const char* list); // null: everybody; false: some of them are no addresses, and left out
void fastcgi_stop_accepting(); // safe in a signal handler
const char* fastcgi_last_client_address(); // static; null when it has no text

/// --- Requests. The hooks may be null.
fastcgi_request* fastcgi_request_new(int listening_socket, void (*before_accept)(), void (*before_read)(), void (*after_close)());
void fastcgi_request_free(fastcgi_request* request);
int fastcgi_accept(fastcgi_request* request); // the connection; -1: the worker is to stop
ptrdiff_t fastcgi_read_stdin(fastcgi_request* request, char* buffer, size_t length); // 0: the end; negative: a read error
int fastcgi_write(fastcgi_request* request, int type, const char* bytes, int length); // the length, or -1
/// The next three: 1, or 0 when writing failed. What is last may wait for the end of the connection, which has to follow.
int fastcgi_flush(fastcgi_request* request, bool end, bool is_last = false);
int fastcgi_end(fastcgi_request* request, bool is_last = false);
int fastcgi_finish(fastcgi_request* request, bool force);
void fastcgi_close(fastcgi_request* request, bool force, bool clear_parameters);
int fastcgi_peer_process(const fastcgi_request* request); // that has connected; 0 on a port, or when it runs in another container
bool fastcgi_is_closed(const fastcgi_request* request);

/// --- Parameters
constexpr uint32_t fastcgi_param_hash(const char* name, size_t length)
{
    const auto byte = [=](size_t index) { return index < length ? uint32_t(static_cast<unsigned char>(name[index])) : 0u; };
    if (length < 3) return uint32_t(length);
    return 4 * byte(3) + 16 * byte(length - 2) + 4 * byte(length - 1) + uint32_t(length);
}
char* fastcgi_param_get(fastcgi_request* request, const char* name, size_t length);
char* fastcgi_param_get_hashed(fastcgi_request* request, const char* name, size_t length, uint32_t hash);
/// Stores a copy and returns it; a null value deletes the parameter.
char* fastcgi_param_set_hashed(fastcgi_request* request, const char* name, size_t length, uint32_t hash, const char* value);
void fastcgi_params_each(fastcgi_request* request,
    void (*function)(const char* name, unsigned name_length, const char* value, unsigned value_length, void* argument), void* argument);
