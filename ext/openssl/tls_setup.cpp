/* Setting an encrypted connection up: versions, ciphers, certificates of one's own and of those to trust, and a server's extras.

   Everything comes from the "ssl" options of the stream's context, with openssl.cafile and openssl.capath behind them. */
#include <time.h>

#include "Vorn/api/ini.h"
#include "Vorn/api/paths.h"
#include "ext/openssl/tls.h"

namespace tls {

namespace {

using crypto::warn;

/// Where the library keeps the stream of a connection.
int stream_index()
{
    static const int index = SSL_get_ex_new_index(0, const_cast<char*>("QEL stream index"), nullptr, nullptr, nullptr);
    return index;
}
qel_stream* stream_of(const SSL* ssl) { return static_cast<qel_stream*>(SSL_get_ex_data(ssl, stream_index())); }

// --- Callbacks, which run inside of the library

int check_chain(int is_fine, X509_STORE_CTX* store)
{
    const auto* ssl = static_cast<SSL*>(X509_STORE_CTX_get_ex_data(store, SSL_get_ex_data_X509_STORE_CTX_idx()));
    const connection* connection = connection_of(stream_of(ssl));
    if (connection->allows_self_signed && X509_STORE_CTX_get_error(store) == X509_V_ERR_DEPTH_ZERO_SELF_SIGNED_CERT) is_fine = 1;
    if (unsigned(X509_STORE_CTX_get_error_depth(store)) > connection->deepest_chain) {
        X509_STORE_CTX_set_error(store, X509_V_ERR_CERT_CHAIN_TOO_LONG);
        is_fine = 0;
    }
    return is_fine;
}

int give_passphrase(char* buffer, int size, int, void* passphrase)
{
    const std::string_view given = passphrase ? static_cast<const string_ref*>(passphrase)->view() : std::string_view();
    if (int(given.size()) >= size - 1) return 0;
    given.copy(buffer, given.size());
    buffer[given.size()] = 0;
    return int(given.size());
}

int choose_protocol(SSL* ssl, const uint8_t** chosen, uint8_t* length, const uint8_t* offered, unsigned offered_length, void*)
{
    const connection* connection = connection_of(stream_of(ssl));
    const int result
        = SSL_select_next_proto(const_cast<uint8_t**>(chosen), length, connection->protocols, connection->protocols_length, offered, offered_length);
    return result == OPENSSL_NPN_NEGOTIATED ? SSL_TLSEXT_ERR_OK : SSL_TLSEXT_ERR_NOACK;
}

int choose_certificate(SSL* ssl, int*, void*)
{
    const char* host = SSL_get_servername(ssl, TLSEXT_NAMETYPE_host_name);
    const connection* connection = connection_of(stream_of(ssl));
    for (uint32_t i = 0; host && i < connection->host_count; i++) {
        if (!host_matches(host, connection->hosts[i].host)) continue;
        // Only the certificate is the host's own. In its context the handshake would lose the protocols, authorities and parameters of the main one.
        const SSL_CTX* own = connection->hosts[i].context;
        STACK_OF(X509)* chain = nullptr;
        SSL_CTX_get0_chain_certs(const_cast<SSL_CTX*>(own), &chain);
        SSL_certs_clear(ssl);
        return SSL_use_cert_and_key(ssl, SSL_CTX_get0_certificate(own), SSL_CTX_get0_privatekey(own), chain, 1) ? SSL_TLSEXT_ERR_OK
                                                                                                                : SSL_TLSEXT_ERR_ALERT_FATAL;
    }
    return SSL_TLSEXT_ERR_NOACK;
}

decltype(SSL_CTX_get_security_callback(nullptr)) standard_check;

/// TLS 1.0 and 1.1, which the library refuses together with their signatures, when they are asked for. Keys and ciphers must be as strong as ever.
int allow_old_versions(const SSL* ssl, const SSL_CTX* context, int subject, int bits, int id, void* other, void* extra)
{
    const bool is_signature = (subject & SSL_SECOP_OTHER_TYPE) == SSL_SECOP_OTHER_SIGALG;
    if (subject == SSL_SECOP_VERSION || (is_signature && ssl && SSL_version(ssl) < TLS1_2_VERSION)) return 1;
    return standard_check(ssl, context, subject, bits, id, other, extra);
}

void count_handshakes(const SSL* ssl, int where, int)
{
    if (!(where & SSL_CB_HANDSHAKE_START)) return;
    renegotiation_limit& rate = connection_of(stream_of(ssl))->renegotiation;
    const int64_t now = time(nullptr), elapsed = now - rate.latest;
    if (!std::exchange(rate.latest, now)) return; // the first one is no renegotiation
    if (rate.window) rate.tokens -= float(rate.limit / rate.window * elapsed);
    rate.tokens = std::max(rate.tokens, 0.f) + 1;
    if (rate.tokens > float(rate.limit)) rate.is_exceeded = true;
}

// --- Whom to trust

/// A file that only the stream layer can read.
bool load_authorities_from_stream(SSL_CTX* context, const char* name)
{
    const char* path;
    const qel_stream_wrapper* wrapper = qel_stream_locate_url_wrapper(name, &path, 0);
    if (wrapper && wrapper->is_url) return vorn_error(E_WARNING, "remote cafile streams are disabled for security purposes"), false;
    qel_stream* stream = _qel_stream_open_wrapper_ex(name, "rb", 0, nullptr, nullptr);
    if (!stream) return vorn_error(E_WARNING, "failed loading cafile stream: `%s'", name), false;
    const string_ref contents(_qel_stream_copy_to_mem(stream, QEL_STREAM_COPY_ALL, 0));
    _qel_stream_free(stream, QEL_STREAM_FREE_CLOSE);
    int count = 0;
    if (const crypto::bio source = contents ? crypto::read_from(contents.view()) : crypto::bio())
        while (!BIO_eof(source)) {
            const crypto::certificate authority = PEM_read_bio_X509(source, nullptr, crypto::give_no_passphrase, nullptr);
            if (authority && X509_STORE_add_cert(SSL_CTX_get_cert_store(context), authority)) count++;
        }
    ERR_clear_error();
    if (!count) vorn_error(E_WARNING, "no valid certs found cafile stream: `%s'", name);
    return count;
}

/// The authorities in a file, which a server tells its clients; null when there are none. The library's own reader asks at the terminal for the
/// passphrase of an encrypted one.
STACK_OF(X509_NAME) * names_of_authorities(const char* file)
{
    const crypto::bio source = BIO_new_file(file, "r");
    STACK_OF(X509_NAME)* names = sk_X509_NAME_new([](const X509_NAME* const* a, const X509_NAME* const* b) { return X509_NAME_cmp(*a, *b); });
    while (source) {
        const crypto::certificate authority = PEM_read_bio_X509(source, nullptr, crypto::give_no_passphrase, nullptr);
        if (!authority) break;
        X509_NAME* name = X509_get_subject_name(authority);
        if (sk_X509_NAME_find(names, name) < 0) sk_X509_NAME_push(names, X509_NAME_dup(name));
    }
    ERR_clear_error();
    if (sk_X509_NAME_num(names) > 0) return names;
    sk_X509_NAME_free(names);
    return nullptr;
}

const char* directive(const char* name)
{
    const char* value = vorn_ini_string(name, strlen(name), 0);
    return value && *value ? value : nullptr;
}

bool set_authorities(SSL_CTX* context, const options& options, bool is_client)
{
    const string_ref given_file = options.text("cafile"), given_folder = options.text("capath");
    const char* file = given_file ? given_file.c_str() : directive("openssl.cafile");
    const char* folder = given_folder ? given_folder.c_str() : directive("openssl.capath");
    if (given_file && !is_client) {
        STACK_OF(X509_NAME)* names = names_of_authorities(file);
        if (!names) return vorn_error(E_WARNING, "SSL: failed loading CA names from cafile"), false;
        SSL_CTX_set_client_CA_list(context, names);
    }
    if (file || folder) {
        if (!SSL_CTX_load_verify_locations(context, file, folder)) {
            ERR_clear_error();
            if (file && !load_authorities_from_stream(context, file)) return false;
        }
    } else if (is_client && !SSL_CTX_set_default_verify_paths(context)) {
        return warn("Unable to set default verify locations and no CA settings specified");
    }
    SSL_CTX_set_verify(context, SSL_VERIFY_PEER, check_chain);
    return true;
}

// --- Certificates of one's own

/// The library would open the file by its name, which can lead elsewhere since it has been checked.
bool use_key(SSL_CTX* context, const char* path)
{
    const crypto::bio file = crypto::open_resolved(path, "r");
    const crypto::key key = file ? PEM_read_bio_PrivateKey(file, nullptr, give_passphrase, SSL_CTX_get_default_passwd_cb_userdata(context)) : nullptr;
    return key && SSL_CTX_use_PrivateKey(context, key) == 1;
}

bool set_certificate(SSL_CTX* context, const options& options)
{
    const string_ref file = options.text("local_cert");
    char path[VORN_MAX_PATH], key_path[VORN_MAX_PATH];
    if (!file) return true;
    if (!tsrm_realpath(file.c_str(), path)) return warn("There is no file `%s', which local_cert names", file.c_str()), true;
    if (qel_check_open_basedir(path) != 0) return false;
    if (SSL_CTX_use_certificate_chain_file(context, path) != 1)
        return warn("Unable to set local cert chain file `%s'; Check that your cafile/capath settings include details of your certificate and its "
                    "issuer",
            file.c_str());
    const string_ref key_file = options.text("local_pk");
    const char* key = key_file ? tsrm_realpath(key_file.c_str(), key_path) : path;
    if (!key) return warn("There is no file `%s', which local_pk names", key_file.c_str()), true;
    if (qel_check_open_basedir(key) != 0) return false;
    if (!use_key(context, key)) return warn("Unable to set private key file `%s'", key);
    if (!SSL_CTX_check_private_key(context)) warn("Private key does not match certificate!");
    return true;
}

/// The file that a member of a host's entry names; false after a warning or throwing.
bool find_file(vorn_array* entry, const char* member, const char* kind, char* path)
{
    qval* value = vorn_hash_str_find(entry, member, strlen(member));
    if (!value) return warn("%s not present in the array", member);
    const string_ref file = crypto::text_of(value);
    if (!file) return false;
    if (!tsrm_realpath(file.c_str(), path)) return warn("Failed setting local %s file `%s'; file not found", kind, file.c_str());
    return qel_check_open_basedir(path) == 0;
}

using server_context = crypto::owned<SSL_CTX, SSL_CTX_free>;

/// A context that holds a host's certificate; null after a warning.
server_context context_of_host(qval* given, int security_level, string_ref* passphrase)
{
    crypto::held_value held(given);
    qval* entry = &held.value;
    char path[VORN_MAX_PATH], key_path[VORN_MAX_PATH];
    const char* key = path;
    if (entry->type == QVAL_TYPE_ARRAY) {
        key = key_path;
        if (!find_file(entry->arr, "local_cert", "cert chain", path) || !find_file(entry->arr, "local_pk", "private key", key_path)) return {};
    } else {
        const string_ref file = crypto::text_of(entry);
        if (!file) return {};
        if (!tsrm_realpath(file.c_str(), path))
            return warn("Failed setting local cert chain file `%s'; file not found", file.c_str()), server_context();
        if (qel_check_open_basedir(path) != 0) return {};
    }
    server_context context = SSL_CTX_new(TLS_server_method());
    if (!context) return {};
    SSL_CTX_set_security_level(context, security_level);
    SSL_CTX_set_default_passwd_cb(context, give_passphrase);
    SSL_CTX_set_default_passwd_cb_userdata(context, passphrase);
    if (SSL_CTX_use_certificate_chain_file(context, path) != 1)
        return warn("Failed setting local cert chain file `%s'; check that your cafile/capath settings include details of your certificate and its "
                    "issuer",
                   path),
               server_context();
    if (!use_key(context, key)) return warn("Failed setting private key from file `%s'", key), server_context();
    SSL_CTX_set_default_passwd_cb_userdata(context, nullptr);
    return context;
}

bool set_hosts(connection* connection, const options& options, bool persistent, string_ref* passphrase)
{
    const qval* given = options.is_true("SNI_enabled", true) ? options.find("SNI_server_certs") : nullptr;
    if (!given) return true;
    const crypto::held_value held(given);
    const qval* hosts = &held.value;
    if (hosts->type != QVAL_TYPE_ARRAY) return warn("SNI_server_certs requires an array mapping host names to cert paths");
    if (!hosts->arr->element_count) return warn("SNI_server_certs host cert array must not be empty");
    connection->hosts = static_cast<host_certificate*>(vorn_pecalloc(hosts->arr->element_count, sizeof(host_certificate), persistent));
    for (vorn_element host : elements(hosts->arr)) {
        if (!host.key) return warn("SNI_server_certs array requires string host name keys");
        server_context context = context_of_host(&host.val, SSL_CTX_get_security_level(connection->context), passphrase);
        if (!context) return false;
        char* name = static_cast<char*>(vorn_pemalloc(host.key->len + 1, persistent));
        memcpy(name, host.key->val, host.key->len + 1);
        connection->hosts[connection->host_count++] = { name, context.give_away() };
    }
    SSL_CTX_set_tlsext_servername_callback(connection->context, choose_certificate);
    return true;
}

// --- Everything else

/// "a,bc" as the protocol writes it: each name behind its length. Null when that cannot be done.
string_ref protocol_list(std::string_view names)
{
    if (names.size() >= UINT16_MAX) return string_ref();
    string_ref result(vorn_string_concat2(",", 1, names.data(), names.size()));
    char* bytes = const_cast<char*>(result.c_str());
    for (size_t start = 0; start <= names.size();) {
        size_t end = std::min(names.find(',', start), names.size());
        if (end - start > 255) return string_ref();
        bytes[start] = char(end - start);
        start = end + 1;
    }
    return result;
}

bool set_protocols(connection* connection, const options& options, bool persistent)
{
    const string_ref names = options.text("alpn_protocols");
    if (!names) return true;
    const string_ref list = protocol_list(names.view());
    if (!list) return warn("Failed parsing comma-separated TLS ALPN protocol string");
    const auto* bytes = reinterpret_cast<const uint8_t*>(list.c_str());
    const auto length = uint32_t(list.view().size());
    if (connection->is_client) {
        SSL_CTX_set_alpn_protos(connection->context, bytes, length);
        return true;
    }
    connection->protocols = static_cast<uint8_t*>(vorn_pemalloc(length, persistent));
    connection->protocols_length = length;
    memcpy(connection->protocols, bytes, length);
    SSL_CTX_set_alpn_select_cb(connection->context, choose_protocol, nullptr);
    return true;
}

void set_versions(SSL_CTX* context, const options& options, int method)
{
    constexpr struct {
        int bit, version;
    } versions[] = { { TLS_1_0, TLS1_VERSION }, { TLS_1_1, TLS1_1_VERSION }, { TLS_1_2, TLS1_2_VERSION }, { TLS_1_3, TLS1_3_VERSION } };
    int64_t lowest = options.number("min_proto_version", 0), highest = options.number("max_proto_version", 0);
    for (const auto& [bit, version] : versions)
        if (!lowest && method & bit) lowest = bit;
    if (!lowest) lowest = TLS_1_3;
    if (!highest)
        highest = method & TLS_1_3 ? TLS_1_3 : method & TLS_1_2 ? TLS_1_2 : method & TLS_1_1 ? TLS_1_1 : method & TLS_1_0 ? TLS_1_0 : TLS_1_3;
    int first = 0, last = 0;
    for (const auto& [bit, version] : versions) {
        if (bit < lowest || bit > highest) continue;
        if (!first) first = version;
        last = version;
    }
    SSL_CTX_set_min_proto_version(context, first ? first : TLS1_3_VERSION);
    SSL_CTX_set_max_proto_version(context, last ? last : TLS1_3_VERSION);
}

void set_server_options(SSL_CTX* context, const options& options)
{
    if (options.find("rsa_key_size")) warn("rsa_key_size context option has been removed");
    if (const string_ref file = options.text("dh_param")) {
        const crypto::bio source = BIO_new_file(file.c_str(), "r");
        if (!source) {
            warn("Invalid dh_param");
        } else {
            crypto::key parameters = PEM_read_bio_Parameters(source, nullptr);
            if (!parameters)
                warn("Failed reading DH params");
            else if (SSL_CTX_set0_tmp_dh_pkey(context, parameters))
                parameters.give_away();
            else
                warn("Failed assigning DH params");
        }
        ERR_clear_error();
    }
    if (options.is_true("honor_cipher_order", true)) SSL_CTX_set_options(context, SSL_OP_CIPHER_SERVER_PREFERENCE);
}

void limit_renegotiations(connection* connection, const options& options)
{
    renegotiation_limit& rate = connection->renegotiation;
    rate = { .limit = options.number("reneg_limit", 2), .window = options.number("reneg_window", 300) };
    SSL_set_options(connection->ssl, SSL_OP_ALLOW_CLIENT_RENEGOTIATION);
    if (rate.limit >= 0) SSL_set_info_callback(connection->ssl, count_handshakes);
}

bool set_context(qel_stream* stream, int method, string_ref* passphrase)
{
    const options options(stream);
    connection* connection = connection_of(stream);
    SSL_CTX* context = connection->context = SSL_CTX_new(connection->is_client ? TLS_client_method() : TLS_server_method());
    if (!context) return warn("SSL context creation failure");
    SSL_CTX_set_default_passwd_cb(context, give_passphrase);
    SSL_CTX_set_default_passwd_cb_userdata(context, passphrase);
    // Peers that just close the connection are common, and their data is complete as far as anybody can tell.
    uint64_t bits = (SSL_OP_ALL & ~SSL_OP_DONT_INSERT_EMPTY_FRAGMENTS) | SSL_OP_IGNORE_UNEXPECTED_EOF;
    if (connection->is_client) bits |= SSL_OP_LEGACY_SERVER_CONNECT; // old devices know nothing of secure renegotiation
    if (options.is_true("no_ticket", false)) bits |= SSL_OP_NO_TICKET;
    if (options.is_true("disable_compression", true)) bits |= SSL_OP_NO_COMPRESSION;
    SSL_CTX_set_options(context, bits);
    if (!options.is_true("verify_peer", true))
        SSL_CTX_set_verify(context, SSL_VERIFY_NONE, nullptr);
    else if (!set_authorities(context, options, connection->is_client))
        return false;
    const string_ref ciphers = options.text("ciphers");
    if (SSL_CTX_set_cipher_list(context, ciphers ? ciphers.c_str() : default_ciphers) != 1)
        return warn("The option \"ciphers\" names none that TLS 1.2 and older know");
    if (options.find("security_level")) {
        const int64_t level = options.number("security_level", 0);
        if (level < 0 || level > 5) warn("Security level must be between 0 and 5");
        SSL_CTX_set_security_level(context, int(level));
    } else {
        standard_check = SSL_CTX_get_security_callback(context);
        SSL_CTX_set_security_callback(context, allow_old_versions);
    }
    if (!set_protocols(connection, options, stream->is_persistent) || !set_certificate(context, options)) return false;
    set_versions(context, options, method);
    if (!connection->is_client && options.context) set_server_options(context, options);
    return true;
}

} // namespace

bool set_up(qel_stream* stream, int method, qel_stream* session)
{
    connection* connection = connection_of(stream);
    if (connection->ssl) return !connection->socket.is_blocked || warn("SSL/TLS already set-up for this stream");
    release_set_up(connection, stream->is_persistent); // of an attempt that failed
    crypto::drain_errors();
    connection->is_client = method & CLIENT;
    const options options(stream);
    string_ref passphrase = options.text("passphrase");
    if (passphrase) crypto::allow_old_algorithms(); // the key may be locked with one
    const bool is_ready = set_context(stream, method, &passphrase);
    if (connection->context) SSL_CTX_set_default_passwd_cb_userdata(connection->context, nullptr);
    if (!is_ready) return false;
    if (!connection->is_client && !set_hosts(connection, options, stream->is_persistent, &passphrase)) return false;
    SSL* ssl = connection->ssl = SSL_new(connection->context);
    if (!ssl) return warn("SSL handle creation failure");
    SSL_set_ex_data(ssl, stream_index(), stream);
    SSL_set_fd(ssl, connection->socket.socket);
    if (!connection->is_client) limit_renegotiations(connection, options);
    SSL_set_mode(ssl, SSL_MODE_RELEASE_BUFFERS);
    if (!session) return true;
    if (session->ops != &qel_openssl_socket_ops)
        warn("Supplied session stream must be an SSL enabled stream");
    else if (!connection_of(session)->ssl)
        warn("Supplied SSL session stream is not initialized");
    else
        SSL_copy_session_id(ssl, connection_of(session)->ssl);
    return true;
}

void release_set_up(connection* connection, bool persistent)
{
    // Plain connections come here, too, and need not load the library.
    if (connection->ssl) SSL_free(std::exchange(connection->ssl, nullptr));
    if (connection->context) SSL_CTX_free(std::exchange(connection->context, nullptr));
    for (; connection->host_count; connection->host_count--) {
        const host_certificate& last = connection->hosts[connection->host_count - 1];
        SSL_CTX_free(last.context);
        vorn_pefree(last.host, persistent);
    }
    if (connection->hosts) vorn_pefree(std::exchange(connection->hosts, nullptr), persistent);
    if (connection->protocols) vorn_pefree(std::exchange(connection->protocols, nullptr), persistent);
}

} // namespace tls
