/* Sockets as streams: connecting, listening, accepting, encrypting, and waiting for several streams at once.

   What a call gives back through references is set before it takes hold of a socket: setting a typed variable can fail. */
#include <errno.h>
#include <string.h>
#include <sys/select.h>
#include <unistd.h>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/ini.h"
#include "Vorn/api/print.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/owned.h"
#include "ext/standard/digests/digests.h"
#include "ext/standard/files/files.h"
#include "ext/standard/strings/strings.h"
#include "ext/standard/variables/variables.h"
#include "main/errors.h"
#include "main/network.h"
#include "main/processes.h"
#include "main/streams/globals.h"
#include "main/streams/internal.h"

namespace {

// Flags of stream_socket_client().
enum { client_persistent = 1, client_connect_async = 2, client_connect = 4, no_default_context = 16 };

constexpr timeval no_limit = { -1, 0 };

/// Null: the default. Times below zero, and those that poll() cannot count, are no limit.
timeval time_limit(std::optional<double> given)
{
    constexpr double longest = INT32_MAX / 1000;
    const double seconds = given.value_or(double(file_globals.default_socket_timeout));
    if (seconds < 0 || seconds > longest) return no_limit;
    if (!(seconds > 0)) return { 0, 0 };
    const auto microseconds = int64_t(seconds * 1000000);
    return { microseconds / 1000000, microseconds % 1000000 };
}

const char* text_or_unknown(const vorn_string* error) { return error ? error->val : "Unknown error"; }

/// The two parameters in which scripts want the reason of a failure.
struct failure {
    reference code;
    reference message;
    vorn_string* text = nullptr;
    int number = 0;

    /// False after throwing.
    bool clear() const { return (!code || code.set(int64_t(0))) && (!message || message.set("")); }
    void report()
    {
        if (code) code.set(int64_t(number));
        if (message && text)
            message.set(text); // takes it over
        else
            vorn_string_release_if_any(text);
    }
};

struct peer {
    const char* address;
    size_t length;
    int flags;
    const char* persistent_id = nullptr;
    timeval* limit = nullptr;
    qel_stream_context* context = nullptr;

    qel_stream* open(failure& error) const
    {
        qel_stream* stream
            = _qel_stream_xport_create(address, length, QEL_OPEN_REPORT_ERRORS, flags, persistent_id, limit, context, &error.text, &error.number);
        if (stream) vorn_string_release_if_any(error.text);
        return stream;
    }
};

/// Under which a persistent connection is found again: by those who ask for the same encryption, too. The peer has been checked as its first
/// user wanted.
string_ref persistent_id(const char* function, std::string_view address, const qel_stream_context* context)
{
    smart_str asked = {};
    smart_str_appendl(&asked, address.data(), address.size()); // of a local socket it can have NULs
    for (const char* name : { "openssl.cafile", "openssl.capath" }) {
        const char* value = vorn_ini_string(name, strlen(name), 0);
        smart_str_append_printf(&asked, "\n%s", value ? value : "");
    }
    if (qval* options = context ? vorn_hash_str_find(context->options.arr, VORN_LITERAL("ssl")) : nullptr) {
        qval copy;
        qval_copy(&copy, qval_deref(options));
        for (const char* captured : { "peer_certificate", "peer_certificate_chain" })
            vorn_hash_str_del(vorn_array_separate(&copy), captured, strlen(captured));
        qel_var_export_ex(&copy, 1, &asked);
        qval_release(&copy);
    }
    uint8_t digest[32];
    QEL_SHA256Context hash;
    QEL_SHA256Init(&hash);
    QEL_SHA256Update(&hash, asked.s->val, smart_str_length(&asked));
    QEL_SHA256Final(digest, &hash);
    smart_str_free(&asked);
    const string_ref text(digest_result(digest, sizeof digest, false));
    return string_ref(vorn_strpprintf(0, "%s__%s", function, text.c_str()));
}

vorn_resource* connect_client(vorn_string* address, reference error_code, reference error_message, std::optional<double> timeout,
    std::optional<int64_t> given_flags, vorn_resource* given_context)
{
    const int64_t flags = given_flags.value_or(client_connect);
    qel_stream_context* context;
    if (!files::find_context(given_context, &context, flags & no_default_context)) return nullptr;
    failure error{ error_code, error_message };
    if (!error.clear()) return nullptr;

    const string_ref id = flags & client_persistent ? persistent_id("stream_socket_client", { address->val, address->len }, context) : string_ref();
    timeval limit = time_limit(timeout);
    const int transport_flags = (flags & client_connect ? STREAM_XPORT_CONNECT : 0) | (flags & client_connect_async ? STREAM_XPORT_CONNECT_ASYNC : 0);
    qel_stream* stream = peer{ address->val, address->len, transport_flags, id.c_str(), &limit, context }.open(error);
    if (stream) return files::hand_out(stream);

    const string_ref shown(qel_addslashes(address));
    if (!executor_globals.exception) qel_error_docref(nullptr, E_WARNING, "Unable to connect to %s (%s)", shown->val, text_or_unknown(error.text));
    error.report();
    return nullptr;
}

vorn_resource* open_server(
    vorn_string* address, reference error_code, reference error_message, std::optional<int64_t> given_flags, vorn_resource* given_context)
{
    const int64_t flags = given_flags.value_or(STREAM_XPORT_BIND | STREAM_XPORT_LISTEN);
    qel_stream_context* context;
    if (!files::find_context(given_context, &context, flags & no_default_context)) return nullptr;
    failure error{ error_code, error_message };
    if (!error.clear()) return nullptr;
    qel_stream* stream
        = peer{ .address = address->val, .length = address->len, .flags = STREAM_XPORT_SERVER | int(flags), .context = context }.open(error);
    if (stream) return files::hand_out(stream);
    if (!executor_globals.exception) qel_error_docref(nullptr, E_WARNING, "Unable to connect to %s (%s)", address->val, text_or_unknown(error.text));
    error.report();
    return nullptr;
}

template <bool IsPersistent>
vorn_resource* open_socket(vorn_string* host, int64_t port, reference error_code, reference error_message, std::optional<double> timeout)
{
    failure error{ error_code, error_message };
    if (!error.clear()) return nullptr;
    string_ref target(vorn_string_hold(host));
    if (port > 0) {
        char digits[24];
        const int length = snprintf(digits, sizeof digits, ":%ld", long(port));
        target = string_ref(vorn_string_concat2(host->val, host->len, digits, size_t(length)));
    }
    const string_ref id = IsPersistent ? persistent_id("pfsockopen", target.view(), nullptr) : string_ref();
    timeval limit = time_limit(timeout);
    qel_stream* stream = peer{ target->val, target->len, STREAM_XPORT_CONNECT, id.c_str(), &limit }.open(error);
    if (stream) return files::hand_out(stream);
    if (!executor_globals.exception)
        qel_error_docref(nullptr, E_WARNING, "Unable to connect to %s:%ld (%s)", host->val, long(port), text_or_unknown(error.text));
    error.report();
    return nullptr;
}

vorn_resource* accept_client(vorn_resource* handle, std::optional<double> timeout, reference peer_name)
{
    qel_stream *server = files::stream_of(handle), *client = nullptr;
    if (!server) return nullptr;
    const stream_hold hold(server);
    timeval limit = time_limit(timeout);
    vorn_string *name = nullptr, *error = nullptr;
    const int status = qel_stream_xport_accept(server, &client, peer_name ? &name : nullptr, nullptr, nullptr, &limit, &error);
    if (status != 0 || !client) {
        vorn_string_release_if_any(name);
        if (!executor_globals.exception) qel_error_docref(nullptr, E_WARNING, "Accept failed: %s", text_or_unknown(error));
        vorn_string_release_if_any(error);
        return nullptr;
    }
    vorn_string_release_if_any(error);
    if (name && !peer_name.set(name)) {
        files::close(client);
        return nullptr;
    }
    return files::hand_out(client);
}

vorn_string* socket_name(vorn_resource* handle, bool remote)
{
    qel_stream* stream = files::stream_of(handle);
    vorn_string* name = nullptr;
    if (!stream) return nullptr;
    if (qel_stream_xport_get_name(stream, remote, &name, nullptr, nullptr) == 0 && name && name->len && name->val[0]) return name;
    vorn_string_release_if_any(name);
    return nullptr;
}

vorn_array* socket_pair(int64_t domain, int64_t type, int64_t protocol)
{
    int sockets[2];
    if (socketpair(int(domain), int(type) | SOCK_CLOEXEC, int(protocol), sockets) != 0) {
        const int error = errno;
        qel_error_docref(nullptr, E_WARNING, "Failed to create sockets: [%d]: %s", error, strerror(error));
        return nullptr;
    }
    qel_stream* first;
    {
        on_bailout close_other([=] { close(sockets[1]); });
        first = _qel_stream_sock_open_from_socket(sockets[0], nullptr);
    }
    qel_stream* second = first ? _qel_stream_sock_open_from_socket(sockets[1], nullptr) : nullptr;
    if (!second) {
        if (first)
            files::close(first);
        else
            close(sockets[0]);
        close(sockets[1]);
        qel_error_docref(nullptr, E_WARNING, "Failed to open stream from socketpair");
        return nullptr;
    }
    qval ends[2];
    qval_set_resource(&ends[0], files::hand_out(first));
    qval_set_resource(&ends[1], files::hand_out(second));
    return vorn_new_pair(&ends[0], &ends[1]);
}

// --- Datagrams and single packets

std::optional<int64_t> send_to(vorn_resource* handle, vorn_string* data, int64_t flags, vorn_string* address)
{
    qel_stream* stream = files::stream_of(handle);
    if (!stream) return {};
    sockaddr_storage target;
    socklen_t length = 0;
    const bool has_target = address && address->len;
    if (has_target && qel_network_parse_network_address_with_port(address->val, address->len, reinterpret_cast<sockaddr*>(&target), &length) != 0) {
        qel_error_docref(nullptr, E_WARNING, "Failed to parse `%s' into a valid network address", address->val);
        return {};
    }
    return qel_stream_xport_sendto(stream, data->val, data->len, int(flags), has_target ? reinterpret_cast<sockaddr*>(&target) : nullptr, length);
}

vorn_string* receive_from(vorn_resource* handle, int64_t length, int64_t flags, reference address)
{
    constexpr int64_t largest_packet = 16 << 20; // no socket gives more at once
    qel_stream* stream = files::stream_of(handle);
    if (!stream) return nullptr;
    const stream_hold hold(stream); // what the variable had before may close it
    if (address && !address.set_null()) return nullptr;
    if (length <= 0) {
        vorn_argument_value_error(2, "must be greater than 0");
        return nullptr;
    }
    const auto room = size_t(length < largest_packet ? length : largest_packet);
    auto* buffer = static_cast<char*>(_emalloc(room));
    vorn_string* sender = nullptr;
    const int received = qel_stream_xport_recvfrom(stream, buffer, room, int(flags), nullptr, nullptr, address ? &sender : nullptr);
    vorn_string* data = received < 0 ? nullptr : vorn_string_init_fast(buffer, size_t(received));
    _efree(buffer);
    if (sender && data)
        address.set(sender);
    else
        vorn_string_release_if_any(sender);
    return data;
}

bool shut_down(vorn_resource* handle, int64_t mode)
{
    if (mode < 0 || mode > 2) {
        vorn_argument_value_error(2, "must be one of STREAM_SHUT_RD, STREAM_SHUT_WR, or STREAM_SHUT_RDWR");
        return false;
    }
    qel_stream* stream = files::stream_of(handle);
    return stream && qel_stream_xport_shutdown(stream, int(mode)) == 0;
}

// --- Encryption

/// The method that the stream's context names; empty when it names none.
std::optional<int64_t> method_of_context(qel_stream* stream)
{
    qel_stream_context* context = qel_stream_get_context(stream);
    qval* option = context ? qel_stream_context_get_option(context, "ssl", "crypto_method") : nullptr;
    if (!option) return {};
    option = qval_deref(option);
    if (option->type == QVAL_TYPE_LONG) return option->lval;
    int64_t number;
    if (option->type == QVAL_TYPE_STRING && is_numeric_str_function(option->str, &number, nullptr) == QVAL_TYPE_LONG) return number;
    return {};
}

void enable_crypto(vorn_resource* handle, bool enable, std::optional<int64_t> method, vorn_resource* session_handle, qval* return_value)
{
    qel_stream* stream = files::stream_of(handle);
    if (!stream) return;
    const stream_hold hold(stream);
    qval_set_bool(return_value, false);
    if (enable) {
        if (!method) method = method_of_context(stream);
        if (!method) return vorn_argument_value_error(3, "must be specified when enabling encryption");
        qel_stream* session = session_handle ? files::stream_of(session_handle) : nullptr;
        if (session_handle && !session) return;
        if (qel_stream_xport_crypto_setup(stream, int(*method), session) < 0) return;
    }
    const int status = qel_stream_xport_crypto_enable(stream, enable);
    if (status == 0)
        qval_set_int(return_value, 0); // the handshake goes on
    else
        qval_set_bool(return_value, status != -1);
}

// --- Waiting for several streams

/// One of the three arrays of stream_select(), held with the descriptor of each position: warnings on the way run script code.
struct watched {
    reference variable;
    vorn_array* array = nullptr;
    int* descriptors = nullptr; // -1: not watched
    fd_set ready;

    bool is_given() const { return variable && variable.value()->type == QVAL_TYPE_ARRAY; }
    qval* element(uint32_t position) const { return qval_deref(qval_follow_indirect(vorn_hash_value_at(array, position))); }

    /// The number of streams that can be waited for, or -1 after throwing.
    int collect(int* highest)
    {
        FD_ZERO(&ready);
        if (!is_given()) return 0;
        array = vorn_array_hold(variable.value()->arr);
        descriptors = static_cast<int*>(_safe_emalloc(array->used, sizeof(int), 1));
        for (uint32_t position = 0; position < array->used; position++) descriptors[position] = -1;
        int count = 0;
        for (uint32_t position = 0; position < array->used; position++) {
            if (!vorn_hash_is_live(array, position)) continue;
            auto* stream
                = static_cast<qel_stream*>(vorn_fetch_resource2_ex(element(position), "stream", qel_file_le_stream(), qel_file_le_pstream()));
            if (!stream) return -1;
            int descriptor = -1;
            const int kind = QEL_STREAM_AS_FD_FOR_SELECT | QEL_STREAM_CAST_INTERNAL;
            const int status = _qel_stream_cast(stream, kind, reinterpret_cast<void**>(&descriptor), 1);
            if (executor_globals.exception) return -1;
            if (status != 0 || descriptor < 0) continue;
            descriptors[position] = descriptor;
            if (descriptor < FD_SETSIZE) FD_SET(descriptor, &ready);
            if (descriptor > *highest) *highest = descriptor;
            count++;
        }
        return count;
    }

    /// A new array of the elements for which `test` holds, under the keys they had.
    template <typename Test> vorn_array* filter(Test test) const
    {
        vorn_array* result = vorn_new_array(0);
        for (uint32_t position = 0; position < array->used; position++) {
            if (!vorn_hash_is_live(array, position) || !test(position)) continue;
            qval value;
            qval_copy(&value, element(position));
            const auto [h, key] = vorn_hash_key_at(array, position);
            if (key)
                vorn_hash_add_new(result, key, &value);
            else
                vorn_hash_index_add_new(result, h, &value);
        }
        return result;
    }
    vorn_array* that_can_be_read_at_once() const
    {
        return filter([this](uint32_t position) {
            auto* stream = static_cast<qel_stream*>(vorn_fetch_resource2_ex(element(position), nullptr, qel_file_le_stream(), qel_file_le_pstream()));
            return stream && streams::can_read_at_once(stream);
        });
    }
    vorn_array* that_are_ready() const
    {
        return filter([this](uint32_t position) {
            const int descriptor = descriptors[position];
            return descriptor >= 0 && descriptor < FD_SETSIZE && FD_ISSET(descriptor, &ready);
        });
    }
    void release()
    {
        if (array) vorn_array_release(array);
        if (descriptors) _efree(descriptors);
    }
};

/// -1 after throwing or warning.
int64_t wait_for(watched (&sets)[3], std::optional<int64_t> seconds, int64_t microseconds)
{
    int highest = 0, count = 0;
    for (watched& set : sets) {
        const int found = set.collect(&highest);
        if (found < 0) return -1;
        count += found;
    }
    if (!count) return vorn_value_error("No stream arrays were passed"), -1;
    if (highest >= FD_SETSIZE) return _qel_emit_fd_setsize_warning(highest), -1;

    timeval limit;
    if (seconds) {
        if (*seconds < 0 || microseconds < 0) return vorn_argument_value_error(*seconds < 0 ? 4 : 5, "must be greater than or equal to 0"), -1;
        if (__builtin_add_overflow(*seconds, microseconds / 1000000, &limit.tv_sec)) limit.tv_sec = INT64_MAX;
        limit.tv_usec = microseconds % 1000000;
    }

    // What has been read from a socket already shows no more in its descriptor.
    if (sets[0].is_given()) {
        vorn_array* readable = sets[0].that_can_be_read_at_once();
        if (const uint32_t number = readable->element_count) {
            sets[0].variable.set(readable);
            for (watched* set : { &sets[1], &sets[2] })
                if (set->array) set->variable.set(vorn_new_array(0));
            return number;
        }
        vorn_array_release(readable);
    }

    const int ready
        = processes::until_signal([&] { return select(highest + 1, &sets[0].ready, &sets[1].ready, &sets[2].ready, seconds ? &limit : nullptr); });
    if (ready == -1) {
        const int error = errno;
        qel_error_docref(nullptr, E_WARNING, "Unable to select [%d]: %s (max_fd=%d)", error, strerror(error), highest);
        return -1;
    }
    for (const watched& set : sets)
        if (set.array) set.variable.set(set.that_are_ready());
    return ready;
}

std::optional<int64_t> select_streams(reference read, reference write, reference except, std::optional<int64_t> seconds, int64_t microseconds)
{
    watched sets[] = { { read }, { write }, { except } };
    const int64_t ready = wait_for(sets, seconds, microseconds);
    for (watched& set : sets) set.release();
    return unless_negative(ready);
}

} // namespace

/* clang-format off */
extern constexpr vorn_function_entry socket_functions[] = {
    fn<"stream_socket_client(string $address, &$error_code = null, &$error_message = null, ?float $timeout = null, "
       "int $flags = STREAM_CLIENT_CONNECT, $context = null)", connect_client>,
    fn<"stream_socket_server(string $address, &$error_code = null, &$error_message = null, "
       "int $flags = STREAM_SERVER_BIND | STREAM_SERVER_LISTEN, $context = null)", open_server>,
    fn<"stream_socket_accept($socket, ?float $timeout = null, &$peer_name = null)", accept_client>,
    fn<"stream_socket_get_name($socket, bool $remote): string|false", socket_name>,
    fn<"stream_socket_pair(int $domain, int $type, int $protocol): array|false", socket_pair>,
    fn<"stream_socket_sendto($socket, string $data, int $flags = 0, string $address = \"\"): int|false", send_to>,
    fn<"stream_socket_recvfrom($socket, int $length, int $flags = 0, &$address = null): string|false", receive_from>,
    fn<"stream_socket_shutdown($stream, int $mode): bool", shut_down>,
    fn<"stream_socket_enable_crypto($stream, bool $enable, ?int $crypto_method = null, $session_stream = null): int|bool", enable_crypto>,
    fn<"fsockopen(string $hostname, int $port = -1, &$error_code = null, &$error_message = null, ?float $timeout = null)", open_socket<false>>,
    fn<"pfsockopen(string $hostname, int $port = -1, &$error_code = null, &$error_message = null, ?float $timeout = null)", open_socket<true>>,
    fn<"stream_select(?array &$read, ?array &$write, ?array &$except, ?int $seconds, int $microseconds = 0): int|false", select_streams>,
    {},
};
/* clang-format on */
