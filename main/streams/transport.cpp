/* Transports: the schemes of network connections ("tcp://host:port"), and everything that can be asked of a connection.

   A scheme's factory makes the stream, which then binds, connects, accepts … by being handed a qel_stream_xport_param as an option. So
   whatever stands between (TLS, for instance) can take part. */
#include <errno.h>
#include <string.h>

#include <algorithm>

#include "Vorn/api/print.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/string.h"
#include "main/errors.h"
#include "main/path_text.h"
#include "main/streams/globals.h"
#include "main/streams/internal.h"

namespace {

vorn_array transports; // scheme -> qel_stream_transport_factory

/// Where those answers go that somebody wants.
struct answers {
    vorn_string** error_text = nullptr;
    int* error_code = nullptr;
    vorn_string** name = nullptr; // an address as text
    sockaddr** address = nullptr;
    socklen_t* length = nullptr; // of the address
    qel_stream** client = nullptr;
};

/// The operation's own result, or that of a stream which knows no such operations: then there are no answers.
int perform(qel_stream* stream, qel_stream_xport_param operation, const answers& wanted = {})
{
    operation.want_errortext = wanted.error_text != nullptr;
    operation.want_textaddr = wanted.name != nullptr;
    operation.want_addr |= wanted.address != nullptr;
    if (const int failure = _qel_stream_set_option(stream, QEL_STREAM_OPTION_TRANSPORT, 0, &operation)) return failure;
    const auto& outputs = operation.outputs;
    if (wanted.error_text) *wanted.error_text = outputs.error_text;
    if (wanted.error_code) *wanted.error_code = outputs.error_code;
    if (wanted.name) *wanted.name = outputs.textaddr;
    if (wanted.address) *wanted.address = outputs.addr;
    if (wanted.address && wanted.length) *wanted.length = outputs.addrlen;
    if (wanted.client) *wanted.client = outputs.client;
    return outputs.returncode;
}

int bind(qel_stream* stream, const char* name, size_t length, vorn_string** error_text, int* error_code)
{
    return perform(stream, { .op = STREAM_XPORT_OP_BIND, .inputs = { .name = name, .namelen = length } }, { error_text, error_code });
}

int listen(qel_stream* stream, int backlog, vorn_string** error_text, int* error_code)
{
    return perform(stream, { .op = STREAM_XPORT_OP_LISTEN, .inputs = { .backlog = backlog } }, { error_text, error_code });
}

/// A living stream that an earlier request, or this one, has left under the id; or null.
qel_stream* find_persistent(const char* id)
{
    qel_stream* stream;
    if (qel_stream_from_persistent_id(id, &stream) != QEL_STREAM_PERSISTENT_SUCCESS) return nullptr;
    if (_qel_stream_set_option(stream, QEL_STREAM_OPTION_LIVENESS, 0, nullptr) == 0) return stream;
    _qel_stream_free(stream, QEL_STREAM_FREE_CLOSE_PERSISTENT);
    return nullptr;
}

struct opening {
    const char* target;
    size_t length;
    int flags;
    timeval* timeout;
    qel_stream_context* context;
    vorn_string* error_text;
    int error_code;
};

int backlog_of(qel_stream_context* context)
{
    qval* backlog = context ? qel_stream_context_get_option(context, "socket", "backlog") : nullptr;
    return backlog ? int(qval_get_long(backlog)) : 32;
}

/// The name of the step that failed, or null.
const char* open(qel_stream* stream, opening* how)
{
    if (how->flags & STREAM_XPORT_SERVER) {
        if (how->flags & STREAM_XPORT_BIND && bind(stream, how->target, how->length, &how->error_text, &how->error_code) != 0) return "bind";
        const bool listens = how->flags & STREAM_XPORT_LISTEN;
        return listens && listen(stream, backlog_of(how->context), &how->error_text, &how->error_code) != 0 ? "listen" : nullptr;
    }
    if (!(how->flags & (STREAM_XPORT_CONNECT | STREAM_XPORT_CONNECT_ASYNC))) return nullptr;
    const bool asynchronous = how->flags & STREAM_XPORT_CONNECT_ASYNC;
    const int status = qel_stream_xport_connect(stream, how->target, how->length, asynchronous, how->timeout, &how->error_text, &how->error_code);
    return status == -1 ? "connect" : nullptr;
}

} // namespace

// --- Registry

int qel_stream_xport_register(const char* scheme, qel_stream_transport_factory factory)
{
    vorn_string* key = vorn_string_init_interned(scheme, strlen(scheme), true);
    vorn_hash_update_ptr(&transports, key, reinterpret_cast<void*>(factory));
    return 0;
}

int qel_stream_xport_unregister(const char* scheme) { return vorn_hash_str_del(&transports, scheme, strlen(scheme)); }
vorn_array* qel_stream_xport_get_hash() { return &transports; }

// --- Making connections

qel_stream* _qel_stream_xport_create(const char* name, size_t length, int options, int flags, const char* persistent_id, timeval* timeout,
    qel_stream_context* context, vorn_string** error_string, int* error_code)
{
    timeval default_timeout = { file_globals.default_socket_timeout, 0 };
    if (!timeout) timeout = &default_timeout;
    if (error_string) *error_string = nullptr;
    if (error_code) *error_code = 0;
    if (persistent_id)
        if (qel_stream* stream = find_persistent(persistent_id)) return stream;

    const char* scheme = "tcp";
    size_t scheme_end = scheme_length({ name, length });
    opening how = { name, length, flags, timeout, context, nullptr, 0 };
    if (scheme_end) {
        scheme = name;
        how.target += scheme_end + 3;
        how.length -= scheme_end + 3;
    } else {
        scheme_end = strlen(scheme);
    }
    const auto factory = reinterpret_cast<qel_stream_transport_factory>(vorn_hash_str_find_ptr(&transports, scheme, scheme_end));
    if (!factory) {
        constexpr char message[] = "Unable to find the socket transport \"%.*s\" - did you forget to enable it when you configured QEL?";
        const int shown = scheme_end > 31 ? 31 : int(scheme_end);
        if (error_string)
            *error_string = vorn_strpprintf(0, message, shown, scheme);
        else
            qel_error_docref(nullptr, E_WARNING, message, shown, scheme);
        return nullptr;
    }
    qel_stream* stream = factory(scheme, scheme_end, how.target, how.length, persistent_id, options, flags, timeout, context);
    if (!stream) return nullptr;

    const char* failed = nullptr;
    const int free_options = persistent_id ? QEL_STREAM_FREE_CLOSE_PERSISTENT : QEL_STREAM_FREE_CLOSE;
    const bool returned = guarded([&] {
        qel_stream_context_set(stream, context);
        failed = open(stream, &how);
    });
    if (returned && !failed) {
        if (error_code) *error_code = how.error_code;
        return stream;
    }
    _qel_stream_free(stream, free_options);
    if (!returned) vorn_bailout();
    if (error_code) *error_code = how.error_code;
    if (error_string) {
        *error_string = how.error_text;
    } else {
        qel_error_docref(nullptr, E_WARNING, "%s() failed: %s", failed, how.error_text ? how.error_text->val : "Unspecified error");
        if (how.error_text) vorn_string_release(how.error_text);
    }
    errno = how.error_code;
    return nullptr;
}

qel_stream* streams::connect_for(
    const vorn_string* server, const char* place, timeval* timeout, qel_stream_context* context, vorn_string** error_text, int* error_code)
{
    char* name;
    const size_t length = vorn_spprintf(&name, 0, "tcp://%s:0", server->val);
    qel_stream* stream = _qel_stream_xport_create(name, length, 0, 0, nullptr, timeout, context, error_text, error_code);
    _efree(name);
    if (!stream || qel_stream_xport_connect(stream, place, strlen(place), false, timeout, error_text, error_code) == 0) return stream;
    _qel_stream_free(stream, QEL_STREAM_FREE_CLOSE);
    return nullptr;
}

// --- Operations

int qel_stream_xport_bind(qel_stream* stream, const char* name, size_t length, vorn_string** error_text)
{
    return bind(stream, name, length, error_text, nullptr);
}

int qel_stream_xport_connect(
    qel_stream* stream, const char* name, size_t length, int asynchronous, timeval* timeout, vorn_string** error_text, int* error_code)
{
    const uint32_t kind = asynchronous ? STREAM_XPORT_OP_CONNECT_ASYNC : STREAM_XPORT_OP_CONNECT;
    return perform(stream, { .op = kind, .inputs = { .name = name, .namelen = length, .timeout = timeout } }, { error_text, error_code });
}

int qel_stream_xport_listen(qel_stream* stream, int backlog, vorn_string** error_text) { return listen(stream, backlog, error_text, nullptr); }

int qel_stream_xport_accept(
    qel_stream* stream, qel_stream** client, vorn_string** textaddr, sockaddr** addr, socklen_t* addrlen, timeval* timeout, vorn_string** error_text)
{
    return perform(
        stream, { .op = STREAM_XPORT_OP_ACCEPT, .inputs = { .timeout = timeout } }, { error_text, nullptr, textaddr, addr, addrlen, client });
}

int qel_stream_xport_get_name(qel_stream* stream, int want_peer, vorn_string** textaddr, sockaddr** addr, socklen_t* addrlen)
{
    const uint32_t kind = want_peer ? STREAM_XPORT_OP_GET_PEER_NAME : STREAM_XPORT_OP_GET_NAME;
    return perform(stream, { .op = kind }, { .name = textaddr, .address = addr, .length = addrlen });
}

int qel_stream_xport_recvfrom(qel_stream* stream, char* buffer, size_t length, int flags, sockaddr** addr, socklen_t* addrlen, vorn_string** textaddr)
{
    if (qel_stream_has_buffered(stream) && !(flags & STREAM_OOB)) {
        // An earlier read has fetched more than it gave out: that comes first.
        if (addr) *addr = nullptr;
        if (addrlen) *addrlen = 0;
        if (textaddr) *textaddr = vorn_empty_string;
        const size_t available = size_t(stream->writepos - stream->readpos), count = length < available ? length : available;
        if (!(flags & STREAM_PEEK)) return int(_qel_stream_read(stream, buffer, count));
        memcpy(buffer, stream->readbuf + stream->readpos, count);
        return int(count);
    }
    const int received = perform(stream, { .op = STREAM_XPORT_OP_RECV, .inputs = { .buf = buffer, .buflen = length, .flags = flags } },
        { .name = textaddr, .address = addr, .length = addrlen });
    return std::max(received, -1);
}

int qel_stream_xport_sendto(qel_stream* stream, const char* buffer, size_t length, int flags, const sockaddr* addr, socklen_t addrlen)
{
    if ((flags & STREAM_OOB || addr) && stream->writefilters.head) {
        qel_error_docref(nullptr, E_WARNING, "Cannot write OOB data, or data to a targeted address on a filtered stream");
        return -1;
    }
    qel_stream_xport_param operation = { .op = STREAM_XPORT_OP_SEND, .want_addr = addr != nullptr };
    operation.inputs
        = { .addr = const_cast<sockaddr*>(addr), .buf = const_cast<char*>(buffer), .buflen = length, .addrlen = addrlen, .flags = flags };
    return std::max(perform(stream, operation), -1);
}

int qel_stream_xport_shutdown(qel_stream* stream, int how)
{
    return std::max(perform(stream, { .op = STREAM_XPORT_OP_SHUTDOWN, .how = uint8_t(how & 3) }), -1);
}

// --- Encryption

namespace {

int perform_crypto(qel_stream* stream, qel_stream_xport_crypto_param* operation)
{
    const int failure = _qel_stream_set_option(stream, QEL_STREAM_OPTION_CRYPTO, 0, operation);
    if (failure) qel_error_docref("streams.crypto", E_WARNING, "This stream does not support SSL/crypto");
    return failure ? failure : operation->returncode;
}

} // namespace

int qel_stream_xport_crypto_setup(qel_stream* stream, int method, qel_stream* session)
{
    qel_stream_xport_crypto_param operation = { .session = session, .method = method, .op = STREAM_XPORT_CRYPTO_OP_SETUP };
    return perform_crypto(stream, &operation);
}

int qel_stream_xport_crypto_enable(qel_stream* stream, int activate)
{
    const stream_hold hold(stream);
    qel_stream_xport_crypto_param operation = { .activate = activate, .op = STREAM_XPORT_CRYPTO_OP_ENABLE };
    const int status = perform_crypto(stream, &operation);
    if (activate && status > 0) { // what has been read ahead came in the clear, from anybody on the way
        stream->readpos = stream->writepos = 0;
        streams::restart_filters(&stream->readfilters);
    }
    return status;
}
