/* Sockets below the stream layer: looking up hosts, connecting and binding within a time limit, and addresses as text.

   An error text is a new string for the caller; a null place for it means that nobody wants it. Addresses given out lie on the request
   heap and are the caller's, too. A null time limit is none, and so is a negative one. */
#pragma once

#include <netdb.h>
#include <sys/socket.h>
#include <sys/time.h>

#include "Vorn/base/value.h"

/* Bits of `options`. */
enum {
    STREAM_SOCKOP_NONE = 1,
    STREAM_SOCKOP_SO_REUSEPORT = 2,
    STREAM_SOCKOP_SO_BROADCAST = 4,
    STREAM_SOCKOP_IPV6_V6ONLY = 8, /* set the socket's mode … */
    STREAM_SOCKOP_IPV6_V6ONLY_ENABLED = 16, /* … to this */
    STREAM_SOCKOP_TCP_NODELAY = 32,
};

/* --- Hosts */
/* The number of addresses, with port 0, in a list that ends with null; 0 when there are none: a warning if `error_text` is null. */
VORN_API int qel_network_getaddresses(const char* host, int socktype, struct sockaddr*** list, vorn_string** error_text);
VORN_API void qel_network_freeaddresses(struct sockaddr** list);
/* IPv4 addresses, valid until the next call; or null. */
VORN_API struct hostent* qel_network_gethostbyname(const char* name);

/* --- Connections */
/* 0 or -1. An asynchronous connection that is still being made is 0 with the code EINPROGRESS, and the socket does not block any more. */
VORN_API int qel_network_connect_socket(int socket, const struct sockaddr* address, socklen_t length, int asynchronous, const struct timeval* timeout,
    vorn_string** error_text, int* error_code);
/* A socket or -1. All addresses of the host are tried within the one time limit. `bindto` is the local address, or null. */
VORN_API int qel_network_connect_socket_to_host(const char* host, unsigned short port, int socktype, int asynchronous, const struct timeval* timeout,
    vorn_string** error_text, int* error_code, const char* bindto, unsigned short bindport, long options);
VORN_API int qel_network_bind_socket_to_local_addr(
    const char* host, unsigned short port, int socktype, long options, vorn_string** error_text, int* error_code);
/* The new socket, or -1: with the code ETIMEDOUT when nobody came in time. Null places are left out. */
VORN_API int qel_network_accept_incoming(int listener, vorn_string** text, struct sockaddr** address, socklen_t* length,
    const struct timeval* timeout, vorn_string** error_text, int* error_code, int tcp_nodelay);

/* --- Addresses: "1.2.3.4:80", "[::1]:80", or the path of a local socket. 0 or -1. Null places are left out. */
VORN_API int qel_network_get_sock_name(int socket, vorn_string** text, struct sockaddr** address, socklen_t* length);
VORN_API int qel_network_get_peer_name(int socket, vorn_string** text, struct sockaddr** address, socklen_t* length);
VORN_API void qel_network_populate_name_from_sockaddr(
    const struct sockaddr* address, socklen_t length, vorn_string** text, struct sockaddr** copy, socklen_t* copy_length);
/* Names are looked up: a warning when that fails. `address` has room for any kind. */
VORN_API int qel_network_parse_network_address_with_port(const char* text, size_t text_length, struct sockaddr* address, socklen_t* length);

/* --- Small ones */
VORN_API int qel_set_sock_blocking(int socket, int blocking); /* 0 or -1 */
/* In the buffer, or as a new request-heap text when that is null. */
VORN_API char* qel_socket_strerror(int error, char* buffer, size_t size);
VORN_API vorn_string* qel_socket_error_str(int error);

#ifdef __cplusplus
#include <stdint.h>

namespace network {

/// A time limit that goes on running, however often one waits.
class time_limit {
public:
    explicit time_limit(const timeval* timeout);
    /// The events of poll() that have come; 0 when the time is over, -1 with errno. Signals do not end the wait, but a script's handlers run
    /// meanwhile: it fails with EINTR when they leave an exception behind.
    int wait(int descriptor, short events) const;
    /// In nanoseconds; 0 when the time is over, INT64_MAX without a limit.
    int64_t left() const;

private:
    int64_t end; // on the monotonic clock, in nanoseconds; -1: no limit
};

/// "host:port" or "[IPv6 address]:port", taken apart.
struct host_and_port {
    char* host; // request heap; null when the text is no such address
    uint16_t port;
    bool bad_brackets; // why it is none
};
host_and_port parse_address(const char* text, size_t length);

} // namespace network
#endif
