/* The transports "ssl", "tls", "tlsv1.0" to "tlsv1.3", and "tcp", whose streams can be encrypted later.

   While a call waits for the other end, the socket does not block, so that time limits hold; afterwards it does again. */
#include <errno.h>
#include <linux/sockios.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include "Vorn/base/errors.h"
#include "Vorn/base/smart_str.h"
#include "ext/openssl/tls.h"
#include "main/network.h"
#include "main/processes.h"
#include "main/streams/globals.h"
#include "main/streams/internal.h"

namespace {

using crypto::warn;
using tls::connection;
using tls::connection_of;

/// Makes the socket of a stream block or not while this lives, and the stream's flag say so.
class socket_mode {
public:
    socket_mode(connection* connection, bool blocks)
        : owner(connection)
        , before(connection->socket.is_blocked)
        , end({ this })
    {
        set(blocks);
    }
    bool was_blocking() const { return before; }
    /// Leaves the socket as it is.
    void keep() { before = owner->socket.is_blocked; }

private:
    void set(bool blocks)
    {
        if (blocks != bool(owner->socket.is_blocked) && qel_set_sock_blocking(owner->socket.socket, blocks) == 0) owner->socket.is_blocked = blocks;
    }
    struct put_back {
        socket_mode* mode;
        void operator()() const { mode->set(mode->before); }
    };
    connection* owner;
    bool before;
    at_scope_end<put_back> end;
};

/// No limit for a call that does not wait anyway, nor when the time is 0 or less.
network::time_limit limit_of(const timeval& timeout, bool waits)
{
    const bool is_limited = waits && (timeout.tv_sec > 0 || (timeout.tv_sec == 0 && timeout.tv_usec > 0));
    return network::time_limit(is_limited ? &timeout : nullptr);
}

bool is_waiting(int error) { return error == SSL_ERROR_WANT_READ || error == SSL_ERROR_WANT_WRITE; }
short events_for(int error) { return error == SSL_ERROR_WANT_WRITE ? POLLOUT : POLLIN | POLLPRI; }

/// Warns about a call that has failed for good. False when the peer has just gone.
bool report(int error, int result)
{
    if (error == SSL_ERROR_ZERO_RETURN) return false;
    if (error == SSL_ERROR_SYSCALL && !ERR_peek_error()) {
        const int code = errno;
        if (!result || !code) return false;
        warn("SSL: %s", strerror(code));
        return true;
    }
    if (ERR_GET_REASON(ERR_peek_error()) == SSL_R_NO_SHARED_CIPHER) {
        ERR_clear_error();
        warn("SSL_R_NO_SHARED_CIPHER: no suitable shared cipher could be used.  This could be because the server is missing an SSL certificate "
             "(local_cert context option)");
        return true;
    }
    smart_str messages = {};
    while (const unsigned long code = ERR_get_error()) {
        char message[512];
        ERR_error_string_n(code, message, sizeof message);
        smart_str_appends(&messages, messages.s ? "\n" : "OpenSSL Error messages:\n");
        smart_str_appends(&messages, message);
    }
    const string_ref all(smart_str_extract(&messages));
    warn("SSL operation failed with code %d. %s", error, all->val);
    return true;
}

/// Asks the script, or warns, when a client has started the handshake too often. Runs script code.
void look_at_renegotiations(qel_stream* stream)
{
    tls::renegotiation_limit& rate = connection_of(stream)->renegotiation;
    if (!std::exchange(rate.is_exceeded, false)) [[likely]]
        return;
    rate.closes = true;
    qval* callback = tls::options(stream).find("reneg_limit_callback");
    if (!callback) {
        warn("SSL: client-initiated handshake rate limit exceeded by peer");
        return;
    }
    qval argument, result;
    qval_set_null(&result);
    qval_set_resource(&argument, stream->res);
    const streams::stays_open while_it_runs(stream);
    if (call_user_function(nullptr, callback, &result, 1, &argument) != 0)
        vorn_error(E_WARNING, "SSL: failed invoking reneg limit notification callback");
    if (result.type == QVAL_TYPE_TRUE) rate.closes = false;
    qval_release(&result);
}

// --- The handshake

/// 1: encrypted from here on; 0: not yet, of a stream that does not block; -1: failed, after a warning.
int shake_hands(qel_stream* stream)
{
    connection* data = connection_of(stream);
    const tls::options options(stream);
    data->allows_self_signed = options.is_true("allow_self_signed", false);
    data->deepest_chain = uint32_t(options.number("verify_depth", 9));
    if (data->is_client && options.is_true("SNI_enabled", true)) {
        const string_ref given = options.text("peer_name");
        const char* name = given ? given.c_str() : data->url_host;
        if (name && !strchr(name, ':')) SSL_set_tlsext_host_name(data->ssl, name); // an address is no name
    }
    if (!std::exchange(data->has_begun, true)) (data->is_client ? SSL_set_connect_state : SSL_set_accept_state)(data->ssl);

    socket_mode mode(data, false);
    SSL_set_mode(data->ssl, SSL_MODE_ENABLE_PARTIAL_WRITE | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER);
    const bool has_own_limit = data->is_client || data->starts_at_once;
    const network::time_limit limit = limit_of(has_own_limit ? data->handshake_timeout : data->socket.timeout, mode.was_blocking());
    int result, error;
    for (;;) {
        ERR_clear_error();
        errno = 0;
        result = SSL_do_handshake(data->ssl);
        error = SSL_get_error(data->ssl, result);
        if (!is_waiting(error) || !mode.was_blocking()) break;
        if (const int ready = limit.wait(data->socket.socket, events_for(error)); ready <= 0) {
            mode.keep();
            tls::capture_certificates(stream, nullptr);
            if (ready == 0) warn("SSL: Handshake timed out");
            return -1;
        }
    }
    if (result <= 0 && is_waiting(error)) return 0;
    if (result <= 0) report(error, result);
    const crypto::certificate peer = SSL_get1_peer_certificate(data->ssl);
    tls::capture_certificates(stream, peer);
    if (result <= 0) return -1;
    if (tls::verify_peer(stream, peer)) {
        data->is_active = true;
        data->forks = processes::forks;
        return 1;
    }
    SSL_shutdown(data->ssl);
    return -1;
}

int enable(qel_stream* stream, bool activate)
{
    connection* data = connection_of(stream);
    // A connection is encrypted once: after the goodbye the library would call its handshake done, and send nothing.
    if (activate && !data->is_active) return data->ssl && !SSL_get_shutdown(data->ssl) ? shake_hands(stream) : -1;
    if (!activate && data->is_active) {
        data->awaits_goodbye = SSL_shutdown(data->ssl) == 0;
        data->is_active = false;
    }
    return -1;
}

/// Encrypts a connection that has just been made.
bool start(qel_stream* stream, int method)
{
    return (qel_stream_xport_crypto_setup(stream, method, nullptr) >= 0 && qel_stream_xport_crypto_enable(stream, 1) >= 0)
        || warn("Failed to enable crypto");
}

// --- Reading and writing

template <typename Bytes, int Transfer(SSL*, Bytes, int)> ssize_t transfer(qel_stream* stream, Bytes bytes, size_t count)
{
    constexpr bool is_reading = std::is_same_v<Bytes, void*>;
    connection* data = connection_of(stream);
    data->forks = processes::forks;
    socket_mode mode(data, false);
    const network::time_limit limit = limit_of(data->socket.timeout, mode.was_blocking());
    data->socket.timeout_event = 0;
    for (;;) {
        ERR_clear_error();
        errno = 0;
        const int moved = Transfer(data->ssl, bytes, int(std::min<size_t>(count, INT_MAX)));
        const int error = SSL_get_error(data->ssl, moved);
        look_at_renegotiations(stream);
        if (is_reading && data->renegotiation.closes) {
            qel_stream_xport_shutdown(stream, SHUT_RDWR);
            stream->eof = 1;
            return 0;
        }
        if (moved > 0) {
            streams::add_progress(stream, size_t(moved));
            return moved;
        }
        if (!is_waiting(error)) {
            if (is_reading) stream->eof = SSL_pending(data->ssl) == 0;
            const bool matters = !is_reading || !(stream->flags & QEL_STREAM_FLAG_SUPPRESS_ERRORS);
            if (matters && report(error, moved) && is_reading) streams::break_off(stream);
            return 0;
        }
        if (is_reading) stream->eof = 0;
        if (!mode.was_blocking()) return 0;
        if (const int ready = limit.wait(data->socket.socket, events_for(error)); ready <= 0) {
            data->socket.timeout_event = ready == 0;
            if (ready == 0) errno = EAGAIN;
            return -1;
        }
    }
}

/// Takes away the record with which the peer ends the encryption: it stands in front of what comes in the clear. False when the time is over.
bool take_goodbye(connection* data)
{
    const socket_mode mode(data, false);
    const network::time_limit limit = limit_of(data->socket.timeout, mode.was_blocking());
    for (;;) {
        uint8_t start[2] = {};
        const ssize_t length = recv(data->socket.socket, start, sizeof start, MSG_PEEK);
        const bool has_begun = SSL_has_pending(data->ssl) || strcmp(SSL_rstate_string(data->ssl), "RH") != 0; // it can come in pieces
        const bool is_there = length >= 0 || errno != EAGAIN;
        const bool is_record = length > 0 && (has_begun || (start[0] >= 20 && start[0] <= 23 && (length == 1 || start[1] == 3)));
        ERR_clear_error();
        if (is_there && (!is_record || !is_waiting(SSL_get_error(data->ssl, SSL_shutdown(data->ssl))))) data->awaits_goodbye = false;
        if (!data->awaits_goodbye || !mode.was_blocking()) return true; // a read that does not wait tries again
        if (limit.wait(data->socket.socket, POLLIN) <= 0) return false;
    }
}

ssize_t read(qel_stream* stream, char* buffer, size_t count)
{
    connection* data = connection_of(stream);
    if (data->is_active) return transfer<void*, SSL_read>(stream, buffer, count);
    data->socket.timeout_event = data->awaits_goodbye && !take_goodbye(data);
    if (!data->awaits_goodbye) return qel_stream_socket_read(stream, buffer, count);
    errno = EAGAIN;
    return -1;
}
ssize_t write(qel_stream* stream, const char* buffer, size_t count)
{
    return connection_of(stream)->is_active ? transfer<const void*, SSL_write>(stream, buffer, count)
                                            : qel_stream_socket_write(stream, buffer, count);
}

// --- The other operations

/// Whether the other end has yet to confirm some of the data.
bool is_sending(int socket)
{
    int waiting;
    return ioctl(socket, SIOCOUTQ, &waiting) == 0 && waiting;
}

/// When a socket is closed with something unread, or gets it afterwards, the kernel resets the connection and drops what it has still to send.
/// Servers of TLS 1.3 send tickets behind the handshake, which nobody reads who only writes: as long as they may be on their way, the rest of
/// the data waits for them.
void read_away(const connection* data, bool expects_tickets)
{
    char rest[16384];
    int patience = expects_tickets && data->socket.is_blocked ? 300 : 0; // hundredths of a second
    for (int count = 0; count < 100;) { // some send without end
        const ssize_t length = recv(data->socket.socket, rest, sizeof rest, MSG_DONTWAIT);
        if (length > 0) {
            patience = std::min(patience, 20);
            count++;
            continue;
        }
        if (length == 0 || errno != EAGAIN || patience-- <= 0 || !is_sending(data->socket.socket)) return;
        pollfd arrival = { data->socket.socket, POLLIN, 0 };
        poll(&arrival, 1, 10);
    }
}

int close(qel_stream* stream, int close_handle)
{
    connection* data = connection_of(stream);
    if (close_handle) {
        // After pcntl_fork() another process may go on with the connection: a goodbye would end it.
        if (data->is_active && data->forks == processes::forks) {
            const bool expects_tickets = data->is_client && SSL_version(data->ssl) == TLS1_3_VERSION
                && !SSL_SESSION_is_resumable(SSL_get0_session(data->ssl)) && is_sending(data->socket.socket);
            SSL_shutdown(data->ssl);
            read_away(data, expects_tickets);
        }
        if (data->socket.socket >= 0) ::close(data->socket.socket);
    }
    tls::release_set_up(data, stream->is_persistent);
    if (data->url_host) vorn_pefree(data->url_host, stream->is_persistent);
    vorn_pefree(data, stream->is_persistent);
    return 0;
}

int cast(qel_stream* stream, int kind, void** result)
{
    connection* data = connection_of(stream);
    if (!data->is_active) return qel_stream_socket_cast(stream, kind, result);
    if (kind != QEL_STREAM_AS_FD_FOR_SELECT) return -1; // nobody else can decrypt
    if (!result) return 0;
    // What is decrypted already does not show at the descriptor.
    if (const int pending = qel_stream_has_buffered(stream) ? 0 : SSL_pending(data->ssl); pending > 0) {
        const socket_mode mode(data, false); // a filter may want more than there is
        _qel_stream_fill_read_buffer(stream, std::min(size_t(pending), stream->chunk_size));
    }
    *reinterpret_cast<int*>(result) = data->socket.socket;
    return 0;
}

connection* new_connection(bool persistent)
{
    auto* data = static_cast<connection*>(vorn_pecalloc(1, sizeof(connection), persistent));
    data->socket = { .socket = -1, .is_blocked = 1, .timeout = { file_globals.default_socket_timeout, 0 } };
    return data;
}

/// For the handshake with a client who has just come: what is `left` of the time that was `given` for both, in nanoseconds. One who comes at
/// the last moment, or to a server that does not wait for anybody, gets up to a second all the same.
timeval time_for_handshake(int64_t given, int64_t left, const timeval& usual)
{
    constexpr int64_t second = 1000000000;
    const int64_t least = given > 0 && given < second ? given : second;
    const int64_t time = std::min(std::max(left, least), limit_of(usual, true).left());
    return { time / second, time % second / 1000 };
}

void accept(qel_stream* stream, qel_stream_xport_param* operation)
{
    const network::time_limit limit(operation->inputs.timeout);
    const int64_t given = limit.left();
    connection* listener = connection_of(stream);
    auto& outputs = operation->outputs;
    outputs.client = nullptr;
    outputs.returncode = -1;
    qel_stream_context* context = qel_stream_get_context(stream);
    qval* nodelay = context ? qel_stream_context_get_option(context, "socket", "tcp_nodelay") : nullptr;
    const int socket = qel_network_accept_incoming(listener->socket.socket, operation->want_textaddr ? &outputs.textaddr : nullptr,
        operation->want_addr ? &outputs.addr : nullptr, operation->want_addr ? &outputs.addrlen : nullptr, operation->inputs.timeout,
        operation->want_errortext ? &outputs.error_text : nullptr, &outputs.error_code, nodelay && qval_is_true(nodelay));
    if (socket < 0) return;
    connection* data;
    qel_stream* client;
    {
        on_bailout close_it([=] { ::close(socket); });
        data = new_connection(false);
        data->socket = listener->socket;
        data->socket.socket = socket;
        data->socket.is_blocked = 1;
        client = _qel_stream_alloc(stream->ops, data, nullptr, "r+");
    }
    qel_stream_context_set(client, context);
    if (listener->starts_at_once) {
        data->starts_at_once = true;
        data->handshake_timeout = time_for_handshake(given, limit.left(), data->socket.timeout);
        data->method = listener->method &= ~tls::CLIENT;
        if (!start(client, data->method)) {
            _qel_stream_free(client, QEL_STREAM_FREE_CLOSE);
            return;
        }
    }
    outputs.client = client;
    outputs.returncode = 0;
}

int connect(qel_stream* stream, qel_stream_xport_param* operation)
{
    const int result = qel_stream_tcp_socket_set_option(stream, QEL_STREAM_OPTION_TRANSPORT, 0, operation);
    const connection* data = connection_of(stream);
    const bool is_on_its_way = operation->outputs.returncode == 1 && operation->outputs.error_code == EINPROGRESS;
    if (data->starts_at_once && (operation->outputs.returncode == 0 || is_on_its_way) && !start(stream, data->method))
        operation->outputs.returncode = -1;
    return result;
}

/// Past the encryption, bytes would go out in the clear and break the connection. Only a look at the socket does no harm. False: nothing done.
bool send_or_receive(qel_stream* stream, qel_stream_xport_param* operation)
{
    const auto& inputs = operation->inputs;
    const bool sends = operation->op == STREAM_XPORT_OP_SEND, receives = operation->op == STREAM_XPORT_OP_RECV && !(inputs.flags & STREAM_PEEK);
    if (!sends && !receives) return false;
    if (operation->want_textaddr) operation->outputs.textaddr = vorn_empty_string;
    operation->outputs.returncode = int(sends ? write(stream, inputs.buf, inputs.buflen) : read(stream, inputs.buf, inputs.buflen));
    return true;
}

void describe(const connection* data, qval* result)
{
    const SSL_CIPHER* cipher = SSL_get_current_cipher(data->ssl);
    const int version = SSL_version(data->ssl);
    qval details;
    qval_set_array(&details, vorn_new_array(5));
    add_assoc_string(&details, "protocol", version >= TLS1_VERSION && version <= TLS1_3_VERSION ? SSL_get_version(data->ssl) : "UNKNOWN");
    add_assoc_string(&details, "cipher_name", SSL_CIPHER_get_name(cipher));
    add_assoc_long(&details, "cipher_bits", SSL_CIPHER_get_bits(cipher, nullptr));
    add_assoc_string(&details, "cipher_version", SSL_CIPHER_get_version(cipher));
    const uint8_t* protocol;
    unsigned length;
    SSL_get0_alpn_selected(data->ssl, &protocol, &length);
    if (protocol) add_assoc_stringl(&details, "alpn_protocol", reinterpret_cast<const char*>(protocol), length);
    add_assoc_qval(result, "crypto", &details);
}

/// Whether the peer is still there. Looking takes nothing away.
int check_liveness(connection* data, int seconds)
{
    timeval limit = { seconds, 0 };
    if (seconds == -1) limit = data->socket.timeout.tv_sec == -1 ? timeval{ file_globals.default_socket_timeout, 0 } : data->handshake_timeout;
    if (network::time_limit(&limit).wait(data->socket.socket, POLLIN | POLLPRI) <= 0) return QEL_STREAM_OPTION_RETURN_OK;
    const socket_mode mode(data, false);
    char byte;
    ERR_clear_error();
    const int got = SSL_peek(data->ssl, &byte, 1);
    return got > 0 || is_waiting(SSL_get_error(data->ssl, got)) ? QEL_STREAM_OPTION_RETURN_OK : QEL_STREAM_OPTION_RETURN_ERR;
}

int set_option(qel_stream* stream, int option, int value, void* parameter)
{
    connection* data = connection_of(stream);
    switch (option) {
    case QEL_STREAM_OPTION_TRANSPORT: {
        auto* operation = static_cast<qel_stream_xport_param*>(parameter);
        if (operation->op == STREAM_XPORT_OP_CONNECT || operation->op == STREAM_XPORT_OP_CONNECT_ASYNC) return connect(stream, operation);
        if (data->is_active && send_or_receive(stream, operation)) return QEL_STREAM_OPTION_RETURN_OK;
        if (operation->op != STREAM_XPORT_OP_ACCEPT) break;
        accept(stream, operation);
        return QEL_STREAM_OPTION_RETURN_OK;
    }
    case QEL_STREAM_OPTION_CRYPTO: {
        const stream_hold hold(stream); // warnings run script code
        auto* request = static_cast<qel_stream_xport_crypto_param*>(parameter);
        request->returncode = request->op == STREAM_XPORT_CRYPTO_OP_SETUP ? tls::set_up(stream, request->method, request->session) ? 0 : -1
                                                                          : enable(stream, request->activate);
        return QEL_STREAM_OPTION_RETURN_OK;
    }
    case QEL_STREAM_OPTION_META_DATA:
        if (data->is_active) describe(data, static_cast<qval*>(parameter));
        break;
    case QEL_STREAM_OPTION_LIVENESS:
        if (data->is_active) return check_liveness(data, value);
        break;
    }
    return qel_stream_tcp_socket_set_option(stream, option, value, parameter);
}

/// The host of "host:port" or "[address]:port" without dots at its end, or null.
char* host_of(std::string_view target, bool persistent)
{
    const bool has_brackets = target.starts_with('[');
    std::string_view host = target.substr(has_brackets, target.find(has_brackets ? ']' : ':') - has_brackets);
    while (host.ends_with('.')) host.remove_suffix(1);
    if (host.empty()) return nullptr;
    char* copy = static_cast<char*>(vorn_pemalloc(host.size() + 1, persistent));
    copy[host.copy(copy, host.size())] = 0;
    return copy;
}

int method_of(std::string_view scheme, const tls::options& options)
{
    constexpr std::pair<std::string_view, int> fixed[]
        = { { "tcp", 0 }, { "tlsv1.0", tls::TLS_1_0 }, { "tlsv1.1", tls::TLS_1_1 }, { "tlsv1.2", tls::TLS_1_2 }, { "tlsv1.3", tls::TLS_1_3 } };
    for (const auto& [name, method] : fixed)
        if (name == scheme) return method ? method | tls::CLIENT : 0;
    return int(options.number("crypto_method", tls::ANY_TLS)) | tls::CLIENT;
}

} // namespace

const qel_stream_ops qel_openssl_socket_ops = {
    .write = write,
    .read = read,
    .close = close,
    .flush = qel_stream_socket_flush,
    .label = "tcp_socket/ssl",
    .cast = cast,
    .stat = qel_stream_socket_stat,
    .set_option = set_option,
};

qel_stream* qel_openssl_ssl_socket_factory(const char* scheme, size_t scheme_length, const char* target, size_t target_length,
    const char* persistent_id, int, int, timeval* timeout, qel_stream_context* context)
{
    const int method = method_of({ scheme, scheme_length }, tls::options(context));
    char* host = host_of({ target, target_length }, persistent_id);
    on_bailout forget([=] {
        if (persistent_id) free(host);
    });
    connection* data = new_connection(persistent_id);
    data->handshake_timeout = *timeout;
    data->method = method;
    data->starts_at_once = method != 0;
    data->url_host = host;
    qel_stream* stream = streams::over_block(&qel_openssl_socket_ops, data, persistent_id, "r+");
    if (!stream && host) vorn_pefree(host, persistent_id);
    return stream;
}
