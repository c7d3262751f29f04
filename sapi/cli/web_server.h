/* What the parts of the development web server share: connections, and the server's state.

   A script can end by a long jump at any write, when its client has gone. So what belongs to a connection lies in its record, which goes
   only between two rounds of the server's loop. */
#pragma once

#include <sys/types.h>

#include <string>
#include <vector>

#include "Vorn/base/hash.h"
#include "sapi/cli/http_parser.h"

namespace web {

/// What becomes of the answer that a script writes.
enum class answer : uint8_t {
    sent,
    held, // until it is known whether a file is to be served in its place
    dropped,
};

struct client {
    explicit client(int socket);
    ~client();
    client(const client&) = delete;
    client& operator=(const client&) = delete;

    const vorn_string* header(const char* name) const
    {
        const qval* value = vorn_hash_str_find(&headers, name, strlen(name));
        return value ? value->str : nullptr;
    }

    /// Reads on in its request. False for something that is none.
    bool take(const char* bytes, size_t count);

    int socket;
    bool is_closed = false;
    std::string peer; // address and port

    qel_http_parser parser = {};
    bool has_request = false; // all of it
    const char* refusal = "Malformed HTTP request";
    std::string uri;
    std::string path; // decoded, without "." and ".."; once a file has been found, that file's
    std::string query;
    bool has_query = false;
    std::string file; // that the path stands for; "" for none
    std::string path_info; // what follows the file's name in the path
    char* body = nullptr; // from malloc(), which can say that there is no memory left
    size_t body_length = 0, body_room = 0, body_read = 0;
    vorn_array headers; // by their names in lower case
    vorn_array received_headers; // by their names as received
    std::string header_name, header_value; // being read
    bool has_header_value = false;

    std::string out; // waiting to be sent
    size_t out_sent = 0;
    answer what_scripts_write = answer::sent;
    bool is_logged_with_headers = false;
    int static_file = -1; // to be sent after that
    off_t file_offset = 0, file_size = 0;
};

struct server_state {
    std::string host;
    int port = 0;
    std::string document_root;
    std::string router;
    int start_folder = -1;
    pid_t process = 0;
};
extern server_state server;

struct directive_values {
    uint8_t color; // of the log's lines
};
extern directive_values settings;

/// Runs the request through the router, if there is one, and the script. True when a file is to be sent.
bool run_request(client* c, bool is_script);

void append_status_line(client* c, int status);
/// The headers of every answer.
void append_common_headers(client* c);
void log_request(const client* c, int status, const char* text = nullptr);

} // namespace web
