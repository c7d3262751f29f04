/* Encrypted streams: what the transport, the set-up of a connection and the check of its peer share.

   The transports stand in for plain TCP, too: a stream is an ordinary socket until its encryption is started. No script code runs inside of
   the library's calls, which could not bear a fatal error's jump: callbacks only look at the record, and scripts are called afterwards. */
#pragma once

#include <openssl/ssl.h>

#include "ext/openssl/handles.h"
#include "main/streams/stream.h"

VORN_API const qel_stream_ops qel_openssl_socket_ops;
VORN_API qel_stream* qel_openssl_ssl_socket_factory(const char* scheme, size_t scheme_length, const char* target, size_t target_length,
    const char* persistent_id, int options, int flags, struct timeval* timeout, qel_stream_context* context);

namespace tls {

/// The bits of a crypto method. SSL 2 and 3 have bits, too, which nobody looks at.
enum method { CLIENT = 1, TLS_1_0 = 8, TLS_1_1 = 16, TLS_1_2 = 32, TLS_1_3 = 64, ANY_TLS = 120 };

constexpr char default_ciphers[]
    = "ECDHE-RSA-AES128-GCM-SHA256:ECDHE-ECDSA-AES128-GCM-SHA256:ECDHE-RSA-AES256-GCM-SHA384:ECDHE-ECDSA-AES256-GCM-SHA384:"
      "DHE-RSA-AES128-GCM-SHA256:DHE-DSS-AES128-GCM-SHA256:kEDH+AESGCM:ECDHE-RSA-AES128-SHA256:ECDHE-ECDSA-AES128-SHA256:"
      "ECDHE-RSA-AES128-SHA:ECDHE-ECDSA-AES128-SHA:ECDHE-RSA-AES256-SHA384:ECDHE-ECDSA-AES256-SHA384:ECDHE-RSA-AES256-SHA:"
      "ECDHE-ECDSA-AES256-SHA:DHE-RSA-AES128-SHA256:DHE-RSA-AES128-SHA:DHE-DSS-AES128-SHA256:DHE-RSA-AES256-SHA256:DHE-DSS-AES256-SHA:"
      "DHE-RSA-AES256-SHA:AES128-GCM-SHA256:AES256-GCM-SHA384:AES128:AES256:HIGH:!SSLv2:!aNULL:!eNULL:!EXPORT:!DES:!MD5:!RC4:!ADH";

/// A certificate that a server shows to clients who ask for a host.
struct host_certificate {
    char* host; // perhaps with a "*"
    SSL_CTX* context;
};

/// How often clients may start the handshake again: a leaking bucket, one token a handshake.
struct renegotiation_limit {
    int64_t limit, window; // handshakes in seconds; a negative limit is none
    int64_t latest; // 0: there was none
    float tokens;
    bool is_exceeded; // and the script has not been told yet
    bool closes;
};

/// A stream's own data, in system memory when the stream is persistent.
struct connection {
    qel_stream_socket_data socket; // first, for the plain operations
    SSL* ssl;
    SSL_CTX* context;
    timeval handshake_timeout;
    int method;
    uint32_t forks; // processes::forks when it was last used
    bool starts_at_once; // behind connecting or accepting
    bool is_client, is_active, has_begun;
    bool awaits_goodbye; // encrypted no more, but the peer's last record has not come
    char* url_host; // that the stream was opened with, or null
    host_certificate* hosts; // of a server
    uint32_t host_count;
    uint8_t* protocols; // a server's ALPN list
    uint32_t protocols_length;
    renegotiation_limit renegotiation;
    bool allows_self_signed; // what the certificates' callback looks at
    uint32_t deepest_chain;
};

inline connection* connection_of(const qel_stream* stream) { return static_cast<connection*>(stream->abstract); }

/// The "ssl" options of a stream's context; a stream without one has no options.
struct options {
    qel_stream_context* context;

    explicit options(qel_stream_context* context)
        : context(context)
    {
    }
    explicit options(const qel_stream* stream)
        : options(qel_stream_get_context(stream))
    {
    }
    qval* find(const char* name) const
    {
        qval* value = context ? qel_stream_context_get_option(context, "ssl", name) : nullptr;
        return value ? qval_deref(value) : nullptr;
    }
    bool is_true(const char* name, bool otherwise) const
    {
        qval* value = find(name);
        return value ? qval_is_true(value) : otherwise;
    }
    int64_t number(const char* name, int64_t otherwise) const
    {
        qval* value = find(name);
        return value ? qval_get_long(value) : otherwise;
    }
    /// None when it is absent, null, or no text can be made of it.
    string_ref text(const char* name) const
    {
        qval* value = find(name);
        return value && value->type != QVAL_TYPE_NULL ? crypto::text_of(value) : string_ref();
    }
};

/// Makes the connection's SSL handle. False after a warning.
bool set_up(qel_stream* stream, int method, qel_stream* session);
void release_set_up(connection* connection, bool persistent);

/// Hands the peer's certificates to the script if the context asks for them; null when there is no `peer`, or that of an earlier one would stay.
void capture_certificates(qel_stream* stream, X509* peer);
/// Whether the peer is who it should be: trusted, of the name, with the fingerprint. `peer` may be null. False after a warning.
bool verify_peer(qel_stream* stream, X509* peer);
/// "*.example.org" stands for one label.
bool host_matches(std::string_view host, std::string_view pattern);

} // namespace tls
