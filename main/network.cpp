/* Sockets below the stream layer: looking up hosts, connecting and binding within a time limit, and addresses as text.

   Script code can end the request: nothing here warns while it holds a descriptor or an address list of the C library, and a descriptor that waits
   is guarded. */
#include "main/network.h"

#include <arpa/inet.h>
#include <errno.h>
#include <fcntl.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <signal.h>
#include <string.h>
#include <sys/un.h>
#include <time.h>
#include <unistd.h>

#include "Vorn/api/engine.h"
#include "Vorn/api/print.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/executor_globals.h"
#include "Vorn/base/string.h"
#include "main/errors.h"
#include "main/format.h"
#include "main/processes.h"
#include "main/streams/globals.h"

namespace {

constexpr int64_t second = 1000000000;

int64_t monotonic_time()
{
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return now.tv_sec * second + now.tv_nsec;
}

void set_error(int error, vorn_string** error_text, int* error_code)
{
    if (error_code) *error_code = error;
    if (error_text) *error_text = error ? qel_socket_error_str(error) : nullptr;
}

void switch_on(int socket, int level, int option, int value = 1) { setsockopt(socket, level, option, &value, sizeof value); }

socklen_t length_of(const sockaddr* address) { return address->sa_family == AF_INET6 ? sizeof(sockaddr_in6) : sizeof(sockaddr_in); }

void set_port(sockaddr* address, uint16_t port)
{
    if (address->sa_family == AF_INET6)
        reinterpret_cast<sockaddr_in6*>(address)->sin6_port = htons(port);
    else
        reinterpret_cast<sockaddr_in*>(address)->sin_port = htons(port);
}

bool knows_ipv6()
{
    static const bool known = [] {
        const int socket = ::socket(AF_INET6, SOCK_DGRAM, 0);
        if (socket >= 0) close(socket);
        return socket >= 0;
    }();
    return known;
}

/// Connects, and waits within the limit. An error number; EINPROGRESS for a connection that `asynchronous` does not wait for.
int connect_within(int socket, const sockaddr* address, socklen_t length, bool asynchronous, const network::time_limit& limit)
{
    const int flags = fcntl(socket, F_GETFL);
    fcntl(socket, F_SETFL, flags | O_NONBLOCK);
    int error = connect(socket, address, length) == 0 ? 0 : errno;
    if (asynchronous) return error;
    if (error == EINPROGRESS || error == EINTR) {
        const int events = limit.wait(socket, POLLIN | POLLOUT);
        socklen_t size = sizeof error;
        if (events < 0 || (events > 0 && getsockopt(socket, SOL_SOCKET, SO_ERROR, &error, &size) != 0))
            error = errno;
        else if (events == 0)
            error = ETIMEDOUT;
    }
    fcntl(socket, F_SETFL, flags);
    return error;
}

/// Gives the socket a local address of the family it connects to. False when `name` is none, or cannot be had.
bool bind_local_address(int socket, int family, const char* name, uint16_t port)
{
    const addrinfo hints = { .ai_flags = AI_NUMERICHOST | AI_PASSIVE, .ai_family = family, .ai_socktype = SOCK_STREAM };
    addrinfo* local;
    if (getaddrinfo(name, nullptr, &hints, &local) != 0) {
        errno = EAFNOSUPPORT;
        return false;
    }
    set_port(local->ai_addr, port);
    const bool bound = bind(socket, local->ai_addr, local->ai_addrlen) == 0;
    const int error = errno;
    freeaddrinfo(local);
    errno = error;
    return bound;
}

/// A socket for the address, set up as the options say; or -1 with errno.
int socket_for(const sockaddr* address, int socktype, long options)
{
    const int socket = ::socket(address->sa_family, socktype | SOCK_CLOEXEC, 0);
    if (socket < 0) return -1;
    if (options & STREAM_SOCKOP_SO_BROADCAST) switch_on(socket, SOL_SOCKET, SO_BROADCAST);
    if (options & STREAM_SOCKOP_TCP_NODELAY) switch_on(socket, IPPROTO_TCP, TCP_NODELAY);
    if (options & STREAM_SOCKOP_SO_REUSEPORT) switch_on(socket, SOL_SOCKET, SO_REUSEPORT);
    if (options & STREAM_SOCKOP_IPV6_V6ONLY && address->sa_family == AF_INET6)
        switch_on(socket, IPPROTO_IPV6, IPV6_V6ONLY, (options & STREAM_SOCKOP_IPV6_V6ONLY_ENABLED) != 0);
    return socket;
}

/// Tries the host's addresses in turn: a socket for the first one at which `attempt` succeeds, which returns an error number; or -1.
template <typename Attempt>
int first_socket(const char* host, uint16_t port, int socktype, long options, vorn_string** error_text, int* error_code, Attempt attempt)
{
    if (error_code) *error_code = 0;
    sockaddr** addresses;
    if (!qel_network_getaddresses(host, socktype, &addresses, error_text)) return -1;
    int socket = -1, error = 0;
    for (sockaddr** address = addresses; *address && socket < 0 && error != EINTR; address++) {
        set_port(*address, port);
        socket = socket_for(*address, socktype, options);
        error = errno;
        if (socket < 0) continue;
        on_bailout close_it([=] { close(socket); }); // a signal's handler can end the request
        error = attempt(socket, *address);
        if (!error || error == EINPROGRESS) continue;
        close(socket);
        socket = -1;
    }
    qel_network_freeaddresses(addresses);
    set_error(error, socket < 0 ? error_text : nullptr, error_code);
    return socket;
}

int name_of(int (*get)(int, sockaddr*, socklen_t*), int socket, vorn_string** text, sockaddr** address, socklen_t* length)
{
    sockaddr_storage name;
    socklen_t name_length = sizeof name;
    if (get(socket, reinterpret_cast<sockaddr*>(&name), &name_length) != 0) return -1;
    qel_network_populate_name_from_sockaddr(reinterpret_cast<sockaddr*>(&name), name_length, text, address, length);
    return 0;
}

} // namespace

// --- Time limits

network::time_limit::time_limit(const timeval* timeout)
    : end(-1)
{
    constexpr int64_t longest = int64_t(1) << 32; // seconds; some limits of scripts come from anywhere
    if (!timeout || timeout->tv_sec < 0) return;
    const int64_t seconds = timeout->tv_sec > longest ? longest : timeout->tv_sec;
    end = monotonic_time() + seconds * second + timeout->tv_usec * 1000;
}

int64_t network::time_limit::left() const
{
    if (end < 0) return INT64_MAX;
    const int64_t time = end - monotonic_time();
    return time > 0 ? time : 0;
}

namespace {

/// ppoll() that no signal escapes whose handler a script waits for: those that come before the wait has begun are held back until then.
int poll_hearing_signals(pollfd* entry, const timespec* time)
{
    if (!vorn_signals_end_waits) return ppoll(entry, 1, time, nullptr);
    sigset_t all, before;
    sigfillset(&all);
    sigprocmask(SIG_SETMASK, &all, &before);
    errno = EINTR;
    const int ready = executor_globals.vm_interrupt ? -1 : ppoll(entry, 1, time, &before);
    const int error = errno;
    sigprocmask(SIG_SETMASK, &before, nullptr);
    errno = error;
    return ready;
}

} // namespace

int network::time_limit::wait(int descriptor, short events) const
{
    pollfd entry = { descriptor, events, 0 };
    for (;;) {
        const int64_t time_left = left();
        const timespec time = { time_left / second, time_left % second };
        const int ready = poll_hearing_signals(&entry, end < 0 ? nullptr : &time);
        if (ready > 0) return entry.revents;
        if (ready == 0) return 0;
        if (errno != EINTR) return -1;
        if (processes::may_wait_on()) continue;
        errno = EINTR;
        return -1;
    }
}

// --- Hosts

int qel_network_getaddresses(const char* host, int socktype, sockaddr*** list, vorn_string** error_text)
{
    *list = nullptr;
    if (error_text) *error_text = nullptr;
    const addrinfo hints = { .ai_family = knows_ipv6() ? AF_UNSPEC : AF_INET, .ai_socktype = socktype };
    addrinfo* found = nullptr;
    int status = getaddrinfo(host, nullptr, &hints, &found);
    // In memory of the request, so that nobody has to give back what the C library allocated.
    constexpr size_t most = 64;
    sockaddr_storage addresses[most];
    size_t count = 0;
    for (const addrinfo* info = found; info && count < most; info = info->ai_next)
        if (info->ai_family == AF_INET || info->ai_family == AF_INET6) memcpy(&addresses[count++], info->ai_addr, info->ai_addrlen);
    if (found) freeaddrinfo(found);
    if (!count) {
        if (!status) status = EAI_NONAME;
        const char* reason = status == EAI_SYSTEM ? strerror(errno) : gai_strerror(status);
        if (error_text)
            *error_text = vorn_strpprintf(0, "qel_network_getaddresses: getaddrinfo failed: %s", reason);
        else
            qel_error_docref(nullptr, E_WARNING, "qel_network_getaddresses: getaddrinfo failed: %s", reason);
        return 0;
    }
    const size_t pointers = (count + 1) * sizeof(sockaddr*);
    *list = static_cast<sockaddr**>(_emalloc(pointers + count * sizeof(sockaddr_storage)));
    auto* copies = reinterpret_cast<sockaddr_storage*>(reinterpret_cast<char*>(*list) + pointers);
    memcpy(copies, addresses, count * sizeof(sockaddr_storage));
    for (size_t i = 0; i < count; i++) (*list)[i] = reinterpret_cast<sockaddr*>(&copies[i]);
    (*list)[count] = nullptr;
    return int(count);
}

void qel_network_freeaddresses(sockaddr** list)
{
    if (list) _efree(list);
}

hostent* qel_network_gethostbyname(const char* name)
{
    if (!file_globals.host_entry) file_globals.host_entry = static_cast<hostent*>(__vorn_malloc(sizeof(hostent)));
    for (size_t size = file_globals.host_buffer_size ? file_globals.host_buffer_size : 1024;; size *= 2) {
        if (size > file_globals.host_buffer_size) {
            file_globals.host_buffer = static_cast<char*>(__vorn_realloc(file_globals.host_buffer, size));
            file_globals.host_buffer_size = size;
        }
        hostent* result = nullptr;
        int error;
        if (gethostbyname2_r(name, AF_INET, file_globals.host_entry, file_globals.host_buffer, size, &result, &error) != ERANGE) return result;
    }
}

// --- Connections

int qel_network_connect_socket(
    int socket, const sockaddr* address, socklen_t length, int asynchronous, const timeval* timeout, vorn_string** error_text, int* error_code)
{
    const int error = connect_within(socket, address, length, asynchronous, network::time_limit(timeout));
    const bool is_on_its_way = asynchronous && error == EINPROGRESS;
    set_error(error, is_on_its_way ? nullptr : error_text, error_code);
    return error && !is_on_its_way ? -1 : 0;
}

int qel_network_connect_socket_to_host(const char* host, unsigned short port, int socktype, int asynchronous, const timeval* timeout,
    vorn_string** error_text, int* error_code, const char* bindto, unsigned short bindport, long options)
{
    const network::time_limit limit(timeout); // looking up the name takes time, too
    return first_socket(host, port, socktype, options, error_text, error_code, [&](int socket, const sockaddr* address) {
        if (bindto && !bind_local_address(socket, address->sa_family, bindto, bindport)) return errno;
        return connect_within(socket, address, length_of(address), asynchronous, limit);
    });
}

int qel_network_bind_socket_to_local_addr(
    const char* host, unsigned short port, int socktype, long options, vorn_string** error_text, int* error_code)
{
    return first_socket(host, port, socktype, options, error_text, error_code, [=](int socket, const sockaddr* address) {
        if (socktype == SOCK_STREAM) switch_on(socket, SOL_SOCKET, SO_REUSEADDR);
        return bind(socket, address, length_of(address)) == 0 ? 0 : errno;
    });
}

int qel_network_accept_incoming(int listener, vorn_string** text, sockaddr** address, socklen_t* length, const timeval* timeout,
    vorn_string** error_text, int* error_code, int tcp_nodelay)
{
    const network::time_limit limit(timeout);
    sockaddr_storage peer;
    socklen_t peer_length;
    int socket, events;
    qel_set_sock_blocking(listener, false); // or accept4() would wait for the next one, without a limit
    do { // whoever knocked may be gone, or served by another process
        peer_length = sizeof peer;
        socket = -1;
        events = limit.wait(listener, POLLIN);
        if (events > 0) socket = accept4(listener, reinterpret_cast<sockaddr*>(&peer), &peer_length, SOCK_CLOEXEC);
    } while (events > 0 && socket < 0 && (errno == EAGAIN || errno == EINTR || errno == ECONNABORTED));
    if (socket < 0) {
        set_error(events == 0 ? ETIMEDOUT : errno, error_text, error_code);
        return -1;
    }
    if (tcp_nodelay) switch_on(socket, IPPROTO_TCP, TCP_NODELAY);
    on_bailout close_it([=] { close(socket); });
    qel_network_populate_name_from_sockaddr(reinterpret_cast<sockaddr*>(&peer), peer_length, text, address, length);
    return socket;
}

// --- Addresses

int qel_network_get_sock_name(int socket, vorn_string** text, sockaddr** address, socklen_t* length)
{
    return name_of(getsockname, socket, text, address, length);
}

int qel_network_get_peer_name(int socket, vorn_string** text, sockaddr** address, socklen_t* length)
{
    return name_of(getpeername, socket, text, address, length);
}

void qel_network_populate_name_from_sockaddr(const sockaddr* address, socklen_t length, vorn_string** text, sockaddr** copy, socklen_t* copy_length)
{
    if (copy) *copy = static_cast<sockaddr*>(memcpy(_emalloc(length), address, length));
    if (copy_length) *copy_length = length;
    if (!text) return;
    char name[INET6_ADDRSTRLEN];
    if (address->sa_family == AF_INET) {
        const auto* ipv4 = reinterpret_cast<const sockaddr_in*>(address);
        *text = vorn_strpprintf(0, "%s:%d", inet_ntop(AF_INET, &ipv4->sin_addr, name, sizeof name), ntohs(ipv4->sin_port));
    } else if (address->sa_family == AF_INET6) {
        const auto* ipv6 = reinterpret_cast<const sockaddr_in6*>(address);
        *text = vorn_strpprintf(0, "[%s]:%d", inet_ntop(AF_INET6, &ipv6->sin6_addr, name, sizeof name), ntohs(ipv6->sin6_port));
    } else {
        // A socket without a name has no path at all; an abstract name begins with NUL and is as long as the address says.
        const auto* local = reinterpret_cast<const sockaddr_un*>(address);
        const size_t size = length > offsetof(sockaddr_un, sun_path) ? length - offsetof(sockaddr_un, sun_path) : 0;
        const bool is_abstract = size && !local->sun_path[0];
        *text = vorn_string_init(local->sun_path, is_abstract ? size : strnlen(local->sun_path, size), false);
    }
}

network::host_and_port network::parse_address(const char* text, size_t length)
{
    const char *host = text, *host_end, *end = text + length;
    if (length > 1 && *text == '[') {
        host = text + 1;
        host_end = static_cast<const char*>(memchr(host, ']', length - 2));
        if (!host_end || host_end[1] != ':') return { nullptr, 0, true };
    } else {
        host_end = length ? static_cast<const char*>(memchr(text, ':', length - 1)) : nullptr;
        if (!host_end) return {};
    }
    const size_t host_length = size_t(host_end - host);
    if (memchr(host, 0, host_length)) return {}; // the resolver would see another name
    uint32_t port = 0;
    const char* digit = host_end + (*host_end == ']' ? 2 : 1);
    while (digit < end && (*digit == ' ' || *digit == '\t')) digit++;
    for (; digit < end && *digit >= '0' && *digit <= '9'; digit++)
        if ((port = port * 10 + uint32_t(*digit - '0')) > UINT16_MAX) return {};
    for (; digit < end && *digit != '/'; digit++)
        if (*digit == ':') return {}; // others take the last number for the port
    return { _estrndup(host, host_length), uint16_t(port), false };
}

int qel_network_parse_network_address_with_port(const char* text, size_t text_length, sockaddr* address, socklen_t* length)
{
    const network::host_and_port place = network::parse_address(text, text_length);
    if (!place.host) return -1;
    sockaddr** addresses;
    const int count = qel_network_getaddresses(place.host, SOCK_DGRAM, &addresses, nullptr);
    _efree(place.host);
    if (!count) return -1;
    set_port(addresses[0], place.port);
    *length = length_of(addresses[0]);
    memcpy(address, addresses[0], *length);
    qel_network_freeaddresses(addresses);
    return 0;
}

// --- Small ones

int qel_set_sock_blocking(int socket, int blocking)
{
    const int flags = fcntl(socket, F_GETFL);
    return flags >= 0 && fcntl(socket, F_SETFL, blocking ? flags & ~O_NONBLOCK : flags | O_NONBLOCK) == 0 ? 0 : -1;
}

char* qel_socket_strerror(int error, char* buffer, size_t size)
{
    const char* text = strerror(error);
    if (!buffer) return _estrdup(text);
    qel_strlcpy(buffer, text, size);
    return buffer;
}

vorn_string* qel_socket_error_str(int error) { return vorn_string_from_text(strerror(error)); }
