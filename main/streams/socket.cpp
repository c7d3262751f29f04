/* Sockets as streams: tcp, udp and local ones, and those that somebody else has connected.

   The kinds differ in how they bind, connect and accept. The data of other transports (TLS) begins with a qel_stream_socket_data, and they
   use these operations for everything below their own. Waiting happens before the call that could block, within the stream's time limit. */
#include <errno.h>
#include <poll.h>
#include <stddef.h>
#include <string.h>
#include <sys/un.h>
#include <unistd.h>

#include "Vorn/api/builders.h"
#include "Vorn/api/print.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "main/errors.h"
#include "main/network.h"
#include "main/streams/globals.h"
#include "main/streams/internal.h"

namespace {

// Carries streams over sockets. The factory makes a stream whose socket is still -1, and a bind or
// connect request that arrives as a stream option fills it in; an existing descriptor can also be
// wrapped directly. The tcp option function deals with binding, connecting and accepting and
// passes everything else to the general one. Transport requests return their result in the
// `outputs` of the request, not in the option's return value. Reading waits and then receives,
// while writing tries first and waits only when the socket takes nothing; both keep to the time
// limit in the shared data.
qel_stream_socket_data* data_of(const qel_stream* stream) { return static_cast<qel_stream_socket_data*>(stream->abstract); }

using streams::is_datagram;
// The address of the operations table is what tells the kinds apart. A generic stream does not
// count as local, even over a unix socket.
bool is_local(const qel_stream* stream) { return stream->ops == &qel_stream_unix_socket_ops || stream->ops == &qel_stream_unixdg_socket_ops; }

/// Receiving and sending take what can be had at once, because the waiting has been done.
int message_flags(const qel_stream_socket_data* data) { return data->is_blocked ? MSG_DONTWAIT : 0; }

/// False when the time is over, which the stream remembers, or when a signal's handler has thrown.
bool wait_for(qel_stream_socket_data* data, short events)
{
    // Cleared first, so that the mark tells of this wait and not of an earlier one.
    data->timeout_event = 0;
    const int ready = network::time_limit(&data->timeout).wait(data->socket, events);
    data->timeout_event = ready == 0;
    // Errors other than an interruption count as ready: the receive or send that follows then
    // meets the error itself and reports it.
    return ready > 0 || (ready < 0 && errno != EINTR);
}

// Null when the stream has no context as well as when the option is not set.
qval* socket_option(const qel_stream* stream, const char* name)
{
    qel_stream_context* context = qel_stream_get_context(stream);
    return context ? qel_stream_context_get_option(context, "socket", name) : nullptr;
}

bool wants(const qel_stream* stream, const char* name)
{
    qval* option = socket_option(stream, name);
    return option && qval_is_true(option);
}

// `persistent` selects the allocator. qel_stream_socket_close frees by the stream's own flag, so
// the two have to agree.
qel_stream_socket_data* new_data(bool persistent)
{
    auto* data = static_cast<qel_stream_socket_data*>(vorn_pecalloc(1, sizeof(qel_stream_socket_data), persistent));
    // The zeroed memory would name descriptor 0, which is a real one; -1 marks that there is no
    // socket yet.
    data->socket = -1;
    data->is_blocked = 1;
    data->timeout = { file_globals.default_socket_timeout, 0 };
    return data;
}

// --- Binding, connecting, accepting

void fail(qel_stream_xport_param* operation, vorn_string* text)
{
    // Takes over `text`: either the request keeps it or it is released here, so callers do not
    // touch it afterwards.
    operation->outputs.returncode = -1;
    if (operation->want_errortext)
        operation->outputs.error_text = text;
    else
        vorn_string_release(text);
}

// The code is stored even if the caller does not want the text.
void fail_with(qel_stream_xport_param* operation, int error)
{
    operation->outputs.error_code = error;
    fail(operation, qel_socket_error_str(error));
}

/// The target as host and port; a null host after failing.
network::host_and_port parse_target(qel_stream_xport_param* operation)
{
    const auto& inputs = operation->inputs;
    // The host is allocated, and the caller frees it with _efree. After a failure the request
    // already holds the message, so callers just return.
    const network::host_and_port place = network::parse_address(inputs.name, inputs.namelen);
    if (!place.host)
        fail(operation,
            vorn_strpprintf(0, place.bad_brackets ? "Failed to parse IPv6 address \"%.*s\"" : "Failed to parse address \"%.*s\"", int(inputs.namelen),
                inputs.name));
    return place;
}

/// The path as an address, and its length. A path that begins with NUL names no file.
socklen_t local_address(const qel_stream_xport_param* operation, sockaddr_un* address)
{
    *address = { .sun_family = AF_UNIX };
    size_t length = operation->inputs.namelen;
    // One byte is kept for the closing NUL. On Linux, where the field has 108 bytes, a longer path
    // is cut to 107.
    if (length >= sizeof address->sun_path) {
        length = sizeof address->sun_path - 1;
        qel_error_docref(
            nullptr, E_NOTICE, "socket path exceeded the maximum allowed length of %lu bytes and was truncated", sizeof address->sun_path);
    }
    memcpy(address->sun_path, operation->inputs.name, length);
    // Only the bytes of the name are counted. That matters for names beginning with NUL, where
    // each counted byte is part of the name. On Linux "/run/a" gives 2 + 6 = 8.
    return socklen_t(offsetof(sockaddr_un, sun_path) + length);
}

// On success the outputs stay untouched. A socket whose bind fails stays in `data` and is closed
// together with the stream.
void bind_local(qel_stream* stream, qel_stream_socket_data* data, qel_stream_xport_param* operation)
{
    data->socket = socket(AF_UNIX, (is_datagram(stream) ? SOCK_DGRAM : SOCK_STREAM) | SOCK_CLOEXEC, 0);
    if (data->socket < 0) {
        operation->outputs.error_code = errno;
        fail(operation, vorn_strpprintf(0, "Failed to create unix%s socket %s", is_datagram(stream) ? "datagram" : "", strerror(errno)));
        return;
    }
    sockaddr_un address;
    const socklen_t length = local_address(operation, &address);
    if (bind(data->socket, reinterpret_cast<sockaddr*>(&address), length) != 0) fail_with(operation, errno);
}

// Collects the context's options as flags and leaves making and binding the socket to the network
// function. The result is told by the socket: below 0 means failure.
void bind_host(qel_stream* stream, qel_stream_socket_data* data, qel_stream_xport_param* operation)
{
    const network::host_and_port place = parse_target(operation);
    if (!place.host) return;
    long options = STREAM_SOCKOP_NONE;
    // There are three states: not set or null leaves the system's default, false passes the first
    // flag alone, and true passes both.
    if (qval* v6only = socket_option(stream, "ipv6_v6only"); v6only && qval_deref(v6only)->type != QVAL_TYPE_NULL)
        options |= STREAM_SOCKOP_IPV6_V6ONLY | (qval_is_true(v6only) ? STREAM_SOCKOP_IPV6_V6ONLY_ENABLED : 0);
    if (wants(stream, "so_reuseport")) options |= STREAM_SOCKOP_SO_REUSEPORT;
    // Broadcasting exists only for datagrams, so the option is ignored for the other kinds.
    if (is_datagram(stream) && wants(stream, "so_broadcast")) options |= STREAM_SOCKOP_SO_BROADCAST;
    data->socket = qel_network_bind_socket_to_local_addr(place.host, place.port, is_datagram(stream) ? SOCK_DGRAM : SOCK_STREAM, options,
        operation->want_errortext ? &operation->outputs.error_text : nullptr, &operation->outputs.error_code);
    operation->outputs.returncode = data->socket < 0 ? -1 : 0;
    _efree(place.host);
}

// Makes the socket here, unlike connect_host, which gets a connected one from the network
// function. After a failed connect the socket stays in `data` until the stream is closed.
void connect_local(qel_stream* stream, qel_stream_socket_data* data, qel_stream_xport_param* operation)
{
    data->socket = socket(AF_UNIX, (is_datagram(stream) ? SOCK_DGRAM : SOCK_STREAM) | SOCK_CLOEXEC, 0);
    if (data->socket < 0) {
        operation->outputs.error_code = errno;
        fail(operation, vorn_string_from_text("Failed to create unix socket"));
        return;
    }
    sockaddr_un address;
    const socklen_t length = local_address(operation, &address);
    // For an asynchronous connect, 0 together with EINPROGRESS means that it is still under way;
    // the calling option function turns that into 1.
    operation->outputs.returncode
        = qel_network_connect_socket(data->socket, reinterpret_cast<sockaddr*>(&address), length, operation->op == STREAM_XPORT_OP_CONNECT_ASYNC,
            operation->inputs.timeout, operation->want_errortext ? &operation->outputs.error_text : nullptr, &operation->outputs.error_code);
}

void connect_host(qel_stream* stream, qel_stream_socket_data* data, qel_stream_xport_param* operation)
{
    const network::host_and_port place = parse_target(operation);
    if (!place.host) return;
    // A null host leaves the choice of the local address to the system.
    network::host_and_port local = {};
    if (qval* bindto = socket_option(stream, "bindto")) {
        bindto = qval_deref(bindto);
        // `place.host` is already allocated at this point, so this way out has to free it.
        if (bindto->type != QVAL_TYPE_STRING) {
            _efree(place.host);
            fail(operation, vorn_string_from_text("local_addr context option is not a string."));
            return;
        }
        local = network::parse_address(bindto->str->val, bindto->str->len);
    }
    long options = STREAM_SOCKOP_NONE;
    if (is_datagram(stream) && wants(stream, "so_broadcast")) options |= STREAM_SOCKOP_SO_BROADCAST;
    // The option is one of TCP and has no meaning for datagrams.
    if (!is_datagram(stream) && wants(stream, "tcp_nodelay")) options |= STREAM_SOCKOP_TCP_NODELAY;
    data->socket = qel_network_connect_socket_to_host(place.host, place.port, is_datagram(stream) ? SOCK_DGRAM : SOCK_STREAM,
        operation->op == STREAM_XPORT_OP_CONNECT_ASYNC, operation->inputs.timeout,
        operation->want_errortext ? &operation->outputs.error_text : nullptr, &operation->outputs.error_code, local.host, local.port, options);
    operation->outputs.returncode = data->socket < 0 ? -1 : 0;
    if (local.host) _efree(local.host);
    _efree(place.host);
}

// Accepts one connection and wraps it in a stream of the listener's kind, with the listener's
// settings and context.
void accept_client(qel_stream* stream, qel_stream_socket_data* data, qel_stream_xport_param* operation)
{
    auto& outputs = operation->outputs;
    // Counts as failed until the client is complete; each early return relies on this.
    outputs.returncode = -1;
    const int socket = qel_network_accept_incoming(data->socket, operation->want_textaddr ? &outputs.textaddr : nullptr,
        operation->want_addr ? &outputs.addr : nullptr, operation->want_addr ? &outputs.addrlen : nullptr, operation->inputs.timeout,
        operation->want_errortext ? &outputs.error_text : nullptr, &outputs.error_code, wants(stream, "tcp_nodelay"));
    if (socket < 0) return;
    {
        // Until the new stream exists nothing owns the accepted socket, so a bailout has to close
        // it.
        on_bailout close_it([=] { close(socket); });
        qel_stream_socket_data* client = new_data(false);
        *client = *data;
        // The copied data still names the listener's socket. Without this the client would read
        // from the listener and close it in the end.
        client->socket = socket;
        // The client starts out blocking even if the listener was switched to non-blocking.
        client->is_blocked = 1;
        outputs.client = _qel_stream_alloc(stream->ops, client, nullptr, "r+");
    }
    qel_stream_context_set(outputs.client, qel_stream_get_context(stream));
    outputs.returncode = 0;
}

// --- What every connection can be asked

void receive(const qel_stream_socket_data* data, qel_stream_xport_param* operation)
{
    const auto& inputs = operation->inputs;
    auto& outputs = operation->outputs;
    const int flags = (inputs.flags & STREAM_OOB ? MSG_OOB : 0) | (inputs.flags & STREAM_PEEK ? MSG_PEEK : 0);
    // The time limit of reading does not count here, but a script's signal handlers run meanwhile.
    if (data->is_blocked && !(flags & MSG_OOB) && network::time_limit(nullptr).wait(data->socket, POLLIN) < 0) {
        outputs.returncode = -1;
        return;
    }
    // Without a wanted address plain recv() is enough, and no address has to be built.
    if (!operation->want_addr && !operation->want_textaddr) {
        outputs.returncode = int(recv(data->socket, inputs.buf, inputs.buflen, flags));
        return;
    }
    // Large enough for an address of any family.
    sockaddr_storage sender;
    socklen_t length = sizeof sender;
    outputs.returncode = int(recvfrom(data->socket, inputs.buf, inputs.buflen, flags, reinterpret_cast<sockaddr*>(&sender), &length));
    if (outputs.returncode < 0) return;
    // recvfrom() may give no sender for a connected stream socket. The text is then empty and
    // `addr` stays as it was.
    if (length)
        qel_network_populate_name_from_sockaddr(reinterpret_cast<sockaddr*>(&sender), length, operation->want_textaddr ? &outputs.textaddr : nullptr,
            operation->want_addr ? &outputs.addr : nullptr, operation->want_addr ? &outputs.addrlen : nullptr);
    else if (operation->want_textaddr)
        outputs.textaddr = vorn_empty_string;
}

void send_to(const qel_stream_socket_data* data, qel_stream_xport_param* operation)
{
    const auto& inputs = operation->inputs;
    const int flags = inputs.flags & STREAM_OOB ? MSG_OOB : 0;
    // Without an address the length is 0 too, and the data goes to the peer that the socket is
    // connected to.
    operation->outputs.returncode = int(sendto(data->socket, inputs.buf, inputs.buflen, flags, inputs.addr, inputs.addr ? inputs.addrlen : 0));
    if (operation->outputs.returncode == -1) qel_error_docref(nullptr, E_WARNING, "%s\n", strerror(errno));
}

// Handles the requests that need an existing socket. OK says only that the request was known;
// whether it worked is in `outputs.returncode`.
int transport_option(const qel_stream_socket_data* data, qel_stream_xport_param* operation)
{
    // `how` is the index, so it has to lie between 0 and 3; 3 means the same as 0.
    constexpr int directions[] = { SHUT_RD, SHUT_WR, SHUT_RDWR, SHUT_RD };
    auto& outputs = operation->outputs;
    // A null pointer tells the functions below not to build this form of the address.
    vorn_string** text = operation->want_textaddr ? &outputs.textaddr : nullptr;
    sockaddr** address = operation->want_addr ? &outputs.addr : nullptr;
    switch (operation->op) {
    case STREAM_XPORT_OP_LISTEN:
        if (listen(data->socket, operation->inputs.backlog) != 0) fail_with(operation, errno);
        break;
    case STREAM_XPORT_OP_GET_NAME: outputs.returncode = qel_network_get_sock_name(data->socket, text, address, &outputs.addrlen); break;
    case STREAM_XPORT_OP_GET_PEER_NAME: outputs.returncode = qel_network_get_peer_name(data->socket, text, address, &outputs.addrlen); break;
    case STREAM_XPORT_OP_RECV: receive(data, operation); break;
    case STREAM_XPORT_OP_SEND: send_to(data, operation); break;
    case STREAM_XPORT_OP_SHUTDOWN: outputs.returncode = shutdown(data->socket, directions[operation->how]); break;
    default: return QEL_STREAM_OPTION_RETURN_NOTIMPL;
    }
    return QEL_STREAM_OPTION_RETURN_OK;
}

void report_break(const qel_stream* stream, size_t count)
{
    if (stream->flags & QEL_STREAM_FLAG_ALL_WANTED) streams::report_failure(stream, "Read", count);
}

/// Whether the peer is still there, as far as that can be told without taking anything away.
int check_liveness(qel_stream* stream, int seconds)
{
    const qel_stream_socket_data* data = data_of(stream);
    if (data->socket < 0) return QEL_STREAM_OPTION_RETURN_ERR;
    timeval limit = { seconds, 0 };
    // -1 asks for the stream's own limit. If the stream has none, the default applies, so that the
    // check cannot wait without end.
    if (seconds == -1) limit = data->timeout.tv_sec < 0 ? timeval{ file_globals.default_socket_timeout, 0 } : data->timeout;
    // Silence proves nothing: if nothing arrives within the limit, the peer counts as present.
    if (network::time_limit(&limit).wait(data->socket, POLLIN | POLLPRI) <= 0) return QEL_STREAM_OPTION_RETURN_OK;
    char byte;
    const ssize_t got = recv(data->socket, &byte, 1, MSG_PEEK | MSG_DONTWAIT);
    // Waiting data means that the peer was there, and 0 bytes from a datagram socket are an empty
    // packet, not an end. EAGAIN means that nothing was there after all, and EMSGSIZE that a
    // packet did not fit into the one byte.
    if (got > 0 || (got == 0 && is_datagram(stream)) || (got < 0 && (errno == EAGAIN || errno == EMSGSIZE))) return QEL_STREAM_OPTION_RETURN_OK;
    // The system hands out a pending socket error once, and this recv() has taken it, so the
    // stream has to be ended here. A plain end (0 bytes) needs no such care, as the next read
    // meets it again.
    if (got < 0) { // no read will find it any more
        report_break(stream, 1);
        streams::break_off(stream);
    }
    return QEL_STREAM_OPTION_RETURN_ERR;
}

} // namespace

bool streams::is_datagram(const qel_stream* stream)
{
    // For the named kinds the table settles it. A generic stream may hold any sort of socket, so
    // the system is asked, and a failed query counts as no.
    if (stream->ops != &qel_stream_generic_socket_ops)
        return stream->ops == &qel_stream_udp_socket_ops || stream->ops == &qel_stream_unixdg_socket_ops;
    int type = 0;
    socklen_t length = sizeof type;
    return getsockopt(data_of(stream)->socket, SOL_SOCKET, SO_TYPE, &type, &length) == 0 && type == SOCK_DGRAM;
}

// --- The operations

ssize_t qel_stream_socket_read(qel_stream* stream, char* buffer, size_t count)
{
    qel_stream_socket_data* data = data_of(stream);
    if (!data || data->socket < 0) return -1;
    ssize_t got;
    do {
        // After a timeout the result is 0 without eof, so the stream can be read again later. A
        // wait cut short by a handler that threw gives -1.
        if (data->is_blocked && !wait_for(data, POLLIN)) return data->timeout_event ? 0 : -1;
        // A wait can end without data being there. On a blocking stream EAGAIN therefore leads
        // back to waiting; on a non-blocking one it ends the loop.
        got = recv(data->socket, buffer, count, message_flags(data));
    } while (got < 0 && (errno == EINTR || (errno == EAGAIN && data->is_blocked)));
    if (got < 0 && errno == EAGAIN) return 0;
    // 0 bytes end a connection, but from a datagram socket they are just an empty packet.
    if (got < 0 || (got == 0 && !is_datagram(stream))) stream->eof = 1;
    if (got < 0) report_break(stream, count);
    if (got > 0) streams::add_progress(stream, size_t(got));
    return got;
}

ssize_t qel_stream_socket_write(qel_stream* stream, const char* buffer, size_t count)
{
    qel_stream_socket_data* data = data_of(stream);
    if (!data || data->socket < 0) return 0;
    ssize_t sent;
    do {
        // Tried at once, since a socket usually has room. Only a full one leads to the wait for
        // POLLOUT in the loop's condition.
        sent = send(data->socket, buffer, count, message_flags(data));
        if (sent < 0 && errno == EAGAIN && !data->is_blocked) return 0;
    } while (sent < 0 && (errno == EINTR || (errno == EAGAIN && wait_for(data, POLLOUT))));
    // The system may take less than was offered, say 3000 of 8192 bytes. The caller learns the
    // smaller number and has to send the rest.
    if (sent > 0) {
        streams::add_progress(stream, size_t(sent));
        return sent;
    }
    // EINTR can get here only from a wait that a throwing signal handler has ended; the exception
    // tells enough, so no warning is added.
    if (errno != EINTR) streams::report_failure(stream, "Send", count);
    return sent;
}

int qel_stream_socket_close(qel_stream* stream, int close_handle)
{
    qel_stream_socket_data* data = data_of(stream);
    if (!data) return 0;
    // Without `close_handle` the descriptor stays open for whoever else uses it; the data is freed
    // in either case.
    if (close_handle && data->socket >= 0) close(data->socket);
    vorn_pefree(data, stream->is_persistent);
    return 0;
}

// Writes go straight to the system, so nothing is held back here.
int qel_stream_socket_flush(qel_stream*) { return 0; }

int qel_stream_socket_cast(qel_stream* stream, int kind, void** result)
{
    const qel_stream_socket_data* data = data_of(stream);
    if (!data || kind < QEL_STREAM_AS_STDIO || kind > QEL_STREAM_AS_FD_FOR_SELECT) return -1;
    // A null `result` only asks whether the cast would be possible.
    if (!result) return 0;
    // Every accepted kind but stdio gets the bare descriptor, written as an int to where `result`
    // points. The stdio stream made below shares the descriptor, so closing that stream closes the
    // socket too.
    if (kind != QEL_STREAM_AS_STDIO) {
        *reinterpret_cast<int*>(result) = data->socket;
        return 0;
    }
    char mode[5];
    *result = fdopen(data->socket, streams::stdio_mode(stream->mode, mode));
    return *result ? 0 : -1;
}

int qel_stream_socket_stat(qel_stream* stream, qel_stream_statbuf* buffer)
{
    const qel_stream_socket_data* data = data_of(stream);
    return data ? fstat(data->socket, buffer) : -1;
}

// Answers what is the same for all kinds of sockets. For blocking, the result is the former state
// and not OK, so that a caller can restore it.
int qel_stream_socket_set_option(qel_stream* stream, int option, int value, void* parameter)
{
    qel_stream_socket_data* data = data_of(stream);
    if (!data) return QEL_STREAM_OPTION_RETURN_NOTIMPL;
    switch (option) {
    case QEL_STREAM_OPTION_BLOCKING: {
        const int before = data->is_blocked;
        if (qel_set_sock_blocking(data->socket, value) != 0) return QEL_STREAM_OPTION_RETURN_ERR;
        // Changed only after the system has agreed, because reading and writing decide by it
        // whether to wait.
        data->is_blocked = value != 0;
        return before;
    }
    case QEL_STREAM_OPTION_READ_TIMEOUT:
        data->timeout = *static_cast<timeval*>(parameter);
        // A new limit also wipes out the memory of an earlier timeout, which would otherwise still
        // show as "timed_out".
        data->timeout_event = 0;
        return QEL_STREAM_OPTION_RETURN_OK;
    case QEL_STREAM_OPTION_TRANSPORT: return transport_option(data, static_cast<qel_stream_xport_param*>(parameter));
    case QEL_STREAM_OPTION_META_DATA:
        add_assoc_bool(static_cast<qval*>(parameter), "timed_out", data->timeout_event);
        add_assoc_bool(static_cast<qval*>(parameter), "blocked", data->is_blocked);
        add_assoc_bool(static_cast<qval*>(parameter), "eof", stream->eof);
        return QEL_STREAM_OPTION_RETURN_OK;
    case QEL_STREAM_OPTION_LIVENESS: return check_liveness(stream, value);
    default: return QEL_STREAM_OPTION_RETURN_NOTIMPL;
    }
}

// Takes only the requests that make a connection or a listener; other options and other transport
// requests fall through to the general function.
int qel_stream_tcp_socket_set_option(qel_stream* stream, int option, int value, void* parameter)
{
    qel_stream_socket_data* data = data_of(stream);
    if (!data || option != QEL_STREAM_OPTION_TRANSPORT) return qel_stream_socket_set_option(stream, option, value, parameter);
    auto* operation = static_cast<qel_stream_xport_param*>(parameter);
    switch (operation->op) {
    case STREAM_XPORT_OP_BIND: (is_local(stream) ? bind_local : bind_host)(stream, data, operation); break;
    case STREAM_XPORT_OP_CONNECT:
    case STREAM_XPORT_OP_CONNECT_ASYNC:
        (is_local(stream) ? connect_local : connect_host)(stream, data, operation);
        // 1 tells the caller that the connection has been started but is not yet complete.
        if (operation->outputs.returncode == 0 && operation->outputs.error_code == EINPROGRESS) operation->outputs.returncode = 1;
        break;
    case STREAM_XPORT_OP_ACCEPT: accept_client(stream, data, operation); break;
    default: return qel_stream_socket_set_option(stream, option, value, parameter);
    }
    return QEL_STREAM_OPTION_RETURN_OK;
}

// The tables differ only in label and option function, but is_local and is_datagram compare their
// addresses, so each kind needs a table of its own.
#define SOCKET_OPERATIONS(kind, option_function)                                                                                              \
    {                                                                                                                                         \
        .write = qel_stream_socket_write, .read = qel_stream_socket_read, .close = qel_stream_socket_close, .flush = qel_stream_socket_flush, \
        .label = kind, .cast = qel_stream_socket_cast, .stat = qel_stream_socket_stat, .set_option = option_function                          \
    }
const qel_stream_ops qel_stream_socket_ops = SOCKET_OPERATIONS("tcp_socket", qel_stream_tcp_socket_set_option);
const qel_stream_ops qel_stream_udp_socket_ops = SOCKET_OPERATIONS("udp_socket", qel_stream_tcp_socket_set_option);
const qel_stream_ops qel_stream_unix_socket_ops = SOCKET_OPERATIONS("unix_socket", qel_stream_tcp_socket_set_option);
const qel_stream_ops qel_stream_unixdg_socket_ops = SOCKET_OPERATIONS("udg_socket", qel_stream_tcp_socket_set_option);
// Binding, connecting and accepting are answered as not implemented here, because the general
// function does not know them.
const qel_stream_ops qel_stream_generic_socket_ops = SOCKET_OPERATIONS("generic_socket", qel_stream_socket_set_option);

// --- Making streams

qel_stream* qel_stream_generic_socket_factory(
    const char* scheme, size_t scheme_length, const char*, size_t, const char* persistent_id, int, int, timeval*, qel_stream_context*)
{
    constexpr struct {
        const char* scheme;
        const qel_stream_ops* ops;
    } kinds[] = {
        { "tcp", &qel_stream_socket_ops },
        { "udp", &qel_stream_udp_socket_ops },
        { "unix", &qel_stream_unix_socket_ops },
        { "udg", &qel_stream_unixdg_socket_ops },
    };
    for (const auto& kind : kinds) {
        // The scheme comes with a length, so the lengths are compared first; a mere beginning such
        // as "ud" then matches neither "udp" nor "udg". Letter case counts.
        if (strlen(kind.scheme) != scheme_length || memcmp(kind.scheme, scheme, scheme_length) != 0) continue;
        // A non-null `persistent_id` converts to true and makes the data persistent like its
        // stream. There is no socket yet; a later bind or connect request makes it.
        return streams::over_block(kind.ops, new_data(persistent_id), persistent_id, "r+");
    }
    return nullptr;
}

// Takes over the socket: a bailout while the stream is being made closes it, and afterwards it
// belongs to the stream. The data starts as blocking with the default time limit, whatever the
// state of the descriptor.
qel_stream* _qel_stream_sock_open_from_socket(int socket, const char* persistent_id)
{
    on_bailout close_it([=] { close(socket); });
    qel_stream_socket_data* data = new_data(persistent_id);
    data->socket = socket;
    return streams::over_block(&qel_stream_generic_socket_ops, data, persistent_id, "r+");
}

qel_stream* _qel_stream_sock_open_host(const char* host, unsigned short port, int, timeval* timeout, const char* persistent_id)
{
    char* target;
    const size_t length = vorn_spprintf(&target, 0, strchr(host, ':') ? "tcp://[%s]:%d" : "tcp://%s:%d", host, port);
    qel_stream* stream
        = _qel_stream_xport_create(target, length, QEL_OPEN_REPORT_ERRORS, STREAM_XPORT_CONNECT, persistent_id, timeout, nullptr, nullptr, nullptr);
    _efree(target);
    return stream;
}
