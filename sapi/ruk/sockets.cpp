/* Listening sockets: one for each address, shared by the pools that name it.

   They outlive a reload: before the master executes itself again, it names its sockets in environment variables, and the new one takes over those
   that its pools still use. */
#include <arpa/inet.h>
#include <errno.h>
#include <fcntl.h>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <string>
#include <utility>
#include <vector>

#include "sapi/ruk/ruk.h"

namespace {

struct listening_socket {
    int users; // pools
    int descriptor;
    int domain; // RUK_UNIX or RUK_INET
    std::string key; // the path, or the numeric address with its port
};
std::vector<listening_socket> sockets;

constexpr int items_in_variable = 128, most_variables = 256;

/// "RUK_SOCKETS", "RUK_SOCKETS_1", "RUK_SOCKETS_2" …
const char* variable_name(int number)
{
    static char name[32];
    snprintf(name, sizeof name, number ? "RUK_SOCKETS_%d" : "RUK_SOCKETS", number);
    return name;
}

/// Whatever else is there stays.
void remove_socket_file(const char* path)
{
    const ruk_firm_path firm(path);
    struct stat status;
    if (!lstat(firm.text.c_str(), &status) && S_ISSOCK(status.st_mode)) unlink(firm.text.c_str());
}

void close_socket(const listening_socket& entry, bool remove_file)
{
    close(entry.descriptor);
    if (remove_file && entry.domain == RUK_UNIX) remove_socket_file(entry.key.c_str());
}

void read_inherited()
{
    for (int number = 0; number < most_variables; number++) {
        const char* value = getenv(variable_name(number));
        if (!value) return;
        char* items = strdup(value);
        // A path may hold commas and equals signs, too: an item ends behind a number.
        char* end = items;
        for (char *item = items, *equals = items; (equals = strchr(equals, '='));) {
            const int descriptor = static_cast<int>(strtol(++equals, &end, 10));
            if (end == equals || (*end && *end != ',')) continue;
            equals[-1] = 0;
            fcntl(descriptor, F_SETFD, FD_CLOEXEC);
            ruk_error_log(RUK_NOTICE, "using inherited socket fd=%d, \"%s\"", descriptor, item);
            sockets.push_back({ 0, descriptor, ruk_sockets_domain_from_address(item), item });
            equals = item = *end ? end + 1 : end;
        }
        free(items);
        unsetenv(variable_name(number)); // programs that scripts start have no such sockets
    }
}

void drop_unused()
{
    for (const listening_socket& entry : sockets)
        if (!entry.users) close_socket(entry, true);
    std::erase_if(sockets, [](const listening_socket& entry) { return !entry.users; });
    for (listening_socket& entry : sockets) entry.users = 0;
}

void export_all()
{
    std::string value;
    for (size_t i = 0; i < sockets.size(); i++) {
        value += (value.empty() ? "" : ",") + sockets[i].key + "=" + std::to_string(sockets[i].descriptor);
        fcntl(sockets[i].descriptor, F_SETFD, 0);
        const bool is_full = (i + 1) % items_in_variable == 0 || i + 1 == sockets.size();
        if (!is_full || !setenv(variable_name(int(i / items_in_variable)), std::exchange(value, {}).c_str(), 1)) continue;
        ruk_error_log(RUK_ERROR | RUK_SYSTEM_ERROR, "failure to inherit data on parent exec for socket `%s` due to memory allocation failure",
            sockets[i].key.c_str());
        return;
    }
}

/// Whether somebody listens at the path, though he may not answer.
bool ruk_socket_unix_test_connect(const sockaddr* address, socklen_t size)
{
    int probe = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    if (probe < 0) return false;
    bool connected = !connect(probe, address, size) || errno == EAGAIN;
    close(probe);
    return connected;
}

int cannot_bind(const ruk_pool* pool)
{
    ruk_error_log(RUK_ERROR | RUK_SYSTEM_ERROR, "unable to bind listening socket for address '%s'", pool->config->listen_address);
    return -1;
}

int bind_and_listen(ruk_pool* pool, int descriptor, const sockaddr* address, socklen_t size)
{
    const char* name = pool->config->listen_address;
    bool is_unix = address->sa_family == AF_UNIX;
    mode_t mask = 0;
    const ruk_firm_path firm(is_unix ? name : "/");
    sockaddr_un firm_address = { AF_UNIX, {} };
    if (is_unix) {
        if (firm.text.empty() || firm.text.size() >= sizeof firm_address.sun_path) return cannot_bind(pool);
        strcpy(firm_address.sun_path, firm.text.c_str());
        address = reinterpret_cast<sockaddr*>(&firm_address);
        if (ruk_socket_unix_test_connect(address, size)) {
            ruk_error_log(RUK_ERROR, "Another RUK instance seems to already listen on %s", name);
            return -1;
        }
        remove_socket_file(name);
        mask = umask(~pool->socket_mode & 0777);
    }
    int result = bind(descriptor, address, size) ? cannot_bind(pool) : 0;
    if (is_unix) umask(mask);
    if (result || (is_unix && ruk_unix_set_socket_premissions(pool, name) < 0)) return -1;
    if (!listen(descriptor, pool->config->listen_backlog)) return 0;
    ruk_error_log(RUK_ERROR | RUK_SYSTEM_ERROR, "failed to listen to address '%s'", name);
    return -1;
}

int ruk_sockets_new_listening_socket(ruk_pool* pool, const sockaddr* address, socklen_t size)
{
    int descriptor = socket(address->sa_family, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (descriptor < 0) {
        ruk_error_log(RUK_ERROR | RUK_SYSTEM_ERROR, "failed to create new listening socket: socket()");
        return -1;
    }
    int on = 1;
    if (setsockopt(descriptor, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on))
        ruk_error_log(RUK_WARNING | RUK_SYSTEM_ERROR, "failed to change socket attribute");
    // All connections have it from here: the last part of an answer does not wait until the others are acknowledged.
    if (address->sa_family != AF_UNIX) setsockopt(descriptor, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    if (!bind_and_listen(pool, descriptor, address, size)) return descriptor;
    close(descriptor);
    return -1;
}

bool is_missing(const char* path)
{
    const ruk_firm_path firm(path);
    struct stat status;
    return lstat(firm.text.c_str(), &status) && errno == ENOENT;
}

/// The configuration may have changed since the socket was opened, or somebody has removed its file. What fails has been logged; the old state still
/// serves.
void update_inherited(ruk_pool* pool, const listening_socket& entry, const sockaddr* address, socklen_t size)
{
    const char* path = entry.key.c_str();
    const int replacement = entry.domain == RUK_UNIX && is_missing(path) ? ruk_sockets_new_listening_socket(pool, address, size) : -1;
    if (replacement >= 0) {
        dup3(replacement, entry.descriptor, O_CLOEXEC);
        close(replacement);
        return;
    }
    if (entry.domain == RUK_UNIX) ruk_unix_set_socket_premissions(pool, path);
    listen(entry.descriptor, pool->config->listen_backlog);
}

/// What a pool's address is looked up for: to listen there, to find an inherited socket that it still needs, or to see whether a start would succeed.
enum purpose { TO_LISTEN, TO_CLAIM, TO_TEST };

/// The result for a pool that has to do without a socket.
constexpr int spoilt = -2;

/// The socket of this address: one that is there already, or a new one. -1 after logging.
int get_socket(ruk_pool* pool, const char* key, const sockaddr* address, socklen_t size, purpose purpose)
{
    for (listening_socket& entry : sockets) {
        if (entry.key != key) continue;
        if (!entry.users++ && purpose == TO_LISTEN) update_inherited(pool, entry, address, size);
        return entry.descriptor;
    }
    if (purpose == TO_CLAIM) return -1;
    int descriptor = ruk_sockets_new_listening_socket(pool, address, size);
    if (descriptor >= 0) sockets.push_back({ 1, descriptor, pool->listen_domain, key });
    return descriptor;
}

int unix_socket(ruk_pool* pool, purpose purpose)
{
    if (purpose != TO_CLAIM && ruk_unix_resolve_socket_premissions(pool) < 0) return -1;
    const char* path = pool->config->listen_address;
    sockaddr_un address = { AF_UNIX, {} };
    if (strlen(path) >= sizeof address.sun_path) {
        errno = ENAMETOOLONG;
        return cannot_bind(pool);
    }
    strcpy(address.sun_path, path);
    if (purpose != TO_TEST) {
        const int descriptor = get_socket(pool, path, reinterpret_cast<sockaddr*>(&address), sizeof address, purpose);
        if (descriptor >= 0 || purpose != TO_LISTEN) return descriptor;
        std::string place(path, strrchr(path, '/') + 1); // whoever owns the socket has no hand in who listens there
        struct stat folder, item;
        const bool is_shared = !stat(place.c_str(), &folder) && folder.st_mode & S_ISVTX && !lstat(path, &item);
        // In /tmp anybody may have taken the name, unless it is another manager's socket: that has the same owner.
        if (is_shared && !(S_ISSOCK(item.st_mode) && (!item.st_uid || static_cast<int>(item.st_uid) == pool->socket_uid))) place = path;
        return ruk_starts_without(place.c_str()) ? spoilt : descriptor;
    }
    struct stat status;
    if (!lstat(path, &status) && !S_ISSOCK(status.st_mode)) {
        errno = EADDRINUSE;
        return cannot_bind(pool);
    }
    *(strrchr(address.sun_path, '/') + 1) = 0;
    return access(address.sun_path, F_OK) ? cannot_bind(pool) : 0;
}

/// Whether the address is one of this machine's. Its port may be in use, by the server that the test is for.
int test_address(const ruk_pool* pool, const addrinfo& address)
{
    const int descriptor = socket(address.ai_family, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in6 any_port; // in an IPv4 address the port has the same place
    memcpy(&any_port, address.ai_addr, address.ai_addrlen);
    any_port.sin6_port = 0;
    const int result = bind(descriptor, reinterpret_cast<sockaddr*>(&any_port), address.ai_addrlen) ? cannot_bind(pool) : 0;
    if (descriptor >= 0) close(descriptor);
    return result;
}

int ruk_socket_af_inet_socket_by_addr(ruk_pool* pool, const char* host, const char* port, purpose purpose)
{
    addrinfo wanted = {}, *results;
    wanted.ai_family = AF_UNSPEC;
    wanted.ai_socktype = SOCK_STREAM;
    if (int error = getaddrinfo(host, port, &wanted, &results)) {
        ruk_error_log(RUK_ERROR, "getaddrinfo: %s\n", gai_strerror(error));
        return -1;
    }
    int descriptor = -1;
    for (addrinfo* result = results; result; result = result->ai_next) {
        char text[INET6_ADDRSTRLEN] = "", key[INET6_ADDRSTRLEN + 8];
        auto inet = reinterpret_cast<const sockaddr_in*>(result->ai_addr);
        auto inet6 = reinterpret_cast<const sockaddr_in6*>(result->ai_addr);
        bool is_inet6 = result->ai_family == AF_INET6;
        inet_ntop(result->ai_family, is_inet6 ? static_cast<const void*>(&inet6->sin6_addr) : &inet->sin_addr, text, sizeof text);
        if (descriptor >= 0) {
            ruk_error_log(RUK_WARNING, "Found multiple addresses for %s, %s ignored", host, text);
            continue;
        }
        snprintf(key, sizeof key, "%s:%d", text, ntohs(is_inet6 ? inet6->sin6_port : inet->sin_port));
        descriptor = purpose == TO_TEST ? test_address(pool, *result) : get_socket(pool, key, result->ai_addr, result->ai_addrlen, purpose);
        if (descriptor >= 0 && purpose == TO_LISTEN) ruk_error_log(RUK_DEBUG, "Found address for %s, socket opened on %s", host, text);
    }
    freeaddrinfo(results);
    return descriptor;
}

int listen_at(ruk_pool* pool, char* host, const char* port, purpose purpose)
{
    char* end;
    const long number = strtol(port, &end, 10);
    if (*end || number < 1 || number > 65535) {
        ruk_error_log(RUK_ERROR, "invalid port value '%s'", port);
        return -1;
    }
    if (host && *host) {
        size_t length = strlen(host);
        if (*host == '[' && host[length - 1] == ']') {
            host[length - 1] = 0;
            host++;
        }
        return ruk_socket_af_inet_socket_by_addr(pool, host, port, purpose);
    }
    // A system without IPv6 is no error.
    int level = ruk_msg_set_level(RUK_ALERT);
    int descriptor = ruk_socket_af_inet_socket_by_addr(pool, "::", port, purpose);
    ruk_msg_set_level(level);
    if (descriptor >= 0) return descriptor;
    ruk_error_log(RUK_NOTICE, "Failed implicitly binding to ::, retrying with 0.0.0.0");
    return ruk_socket_af_inet_socket_by_addr(pool, "0.0.0.0", port, purpose);
}

int ruk_socket_af_inet_listening_socket(ruk_pool* pool, purpose purpose)
{
    char* address = strdup(pool->config->listen_address);
    if (!address) return -1;
    char* colon = strrchr(address, ':');
    if (colon) *colon = 0;
    int descriptor = colon ? listen_at(pool, address, colon + 1, purpose) : listen_at(pool, nullptr, address, purpose);
    free(address);
    return descriptor;
}

int get_pool_socket(ruk_pool* pool, purpose purpose)
{
    return pool->listen_domain == RUK_UNIX ? unix_socket(pool, purpose) : ruk_socket_af_inet_listening_socket(pool, purpose);
}

/// Before any new one is opened: whoever narrows "9000" down to "127.0.0.1:9000" needs the old socket's port.
void drop_unclaimed()
{
    if (sockets.empty()) return;
    const int level = ruk_msg_set_level(RUK_ALERT); // what is wrong will be said when the pools open their sockets
    for (ruk_pool* pool = ruk_pools; pool; pool = pool->next) get_pool_socket(pool, TO_CLAIM);
    ruk_msg_set_level(level);
    drop_unused();
}

void ruk_sockets_cleanup(int kind, void*)
{
    if (kind == RUK_END_REEXEC) return export_all();
    for (const listening_socket& entry : sockets) close_socket(entry, kind == RUK_END_MASTER);
    sockets.clear();
}

} // namespace

int ruk_sockets_domain_from_address(const char* address)
{
    return strchr(address, ':') || !address[strspn(address, "0123456789")] ? RUK_INET : RUK_UNIX;
}

bool ruk_sockets_are_inherited() { return getenv(variable_name(0)); }

int ruk_sockets_init_main()
{
    // First of all, since what is open has to be closed when a later one fails.
    if (ruk_cleanup_register(RUK_END_ALL, ruk_sockets_cleanup, nullptr)) return -1;
    read_inherited();
    drop_unclaimed();
    for (ruk_pool* pool = ruk_pools; pool; pool = pool->next) {
        pool->listening_socket = get_pool_socket(pool, TO_LISTEN);
        if (pool->listening_socket == spoilt) {
            ruk_error_log(RUK_ERROR, "[pool %s] has no socket and no workers until the next reload", pool->config->name);
            pool->listening_socket = -1;
            continue;
        }
        if (pool->listening_socket < 0) return -1;
        unsigned longest;
        if (pool->listen_domain == RUK_INET && !ruk_socket_get_listening_queue(pool->listening_socket, nullptr, &longest))
            ruk_scoreboard_change(-1, -1, -1, static_cast<int>(longest), -1, -1, 0, RUK_SCOREBOARD_SET, pool->scoreboard);
    }
    drop_unused();
    return 0;
}

int ruk_sockets_test(ruk_pool* pool) { return get_pool_socket(pool, TO_TEST); }

void ruk_sockets_refuse()
{
    for (const listening_socket& entry : sockets)
        if (entry.domain == RUK_INET) shutdown(entry.descriptor, SHUT_RD);
}

int ruk_socket_get_listening_queue(int socket, unsigned* current, unsigned* maximum)
{
    tcp_info info = {};
    socklen_t size = sizeof info;
    if (getsockopt(socket, IPPROTO_TCP, TCP_INFO, &info, &size)) {
        ruk_error_log(RUK_ERROR | RUK_SYSTEM_ERROR, "failed to retrieve TCP_INFO for socket");
        return -1;
    }
    // For a listening socket the kernel reports its queue in these two.
    if (!info.tcpi_sacked) return -1;
    if (current) *current = info.tcpi_unacked;
    if (maximum) *maximum = info.tcpi_sacked;
    return 0;
}
