/* Who is at the other end of an encrypted stream. */
#include <arpa/inet.h>

#include "Vorn/api/properties.h"
#include "ext/openssl/tls.h"

namespace tls {

namespace {

using crypto::warn;

bool equal(std::string_view a, std::string_view b) { return a.size() == b.size() && strncasecmp(a.data(), b.data(), a.size()) == 0; }

bool has_fingerprint(X509* peer, const char* digest, const vorn_string* expected)
{
    const string_ref found(crypto::fingerprint(peer, digest, false));
    return found && equal(found.view(), { expected->val, expected->len });
}

bool check_fingerprints(X509* peer, const qval* expected)
{
    constexpr char mismatch[] = "peer_fingerprint match failure";
    if (expected->type == QVAL_TYPE_STRING) {
        const char* digest = expected->str->len == 32 ? "md5" : expected->str->len == 40 ? "sha1" : nullptr;
        return (digest && has_fingerprint(peer, digest, expected->str)) || warn(mismatch);
    }
    if (expected->type != QVAL_TYPE_ARRAY) return warn("Expected peer fingerprint must be a string or an array");
    constexpr char malformed[] = "Invalid peer_fingerprint array; [algo => fingerprint] form required";
    if (!expected->arr->element_count) return warn(malformed);
    for (vorn_element entry : elements(expected->arr)) {
        const qval* value = qval_deref(&entry.val);
        if (!entry.key || value->type != QVAL_TYPE_STRING) return warn(malformed);
        if (!has_fingerprint(peer, entry.key->val, value->str)) return warn(mismatch);
    }
    return true;
}

/// Whether one of the alternative names is the host's.
bool has_alternative_name(X509* peer, const char* host)
{
    uint8_t address[16];
    const int length = inet_pton(AF_INET, host, address) == 1 ? 4 : inet_pton(AF_INET6, host, address) == 1 ? 16 : -1;
    const crypto::owned<GENERAL_NAMES, GENERAL_NAMES_free> names
        = static_cast<GENERAL_NAMES*>(X509_get_ext_d2i(peer, NID_subject_alt_name, nullptr, nullptr));
    for (int i = 0; i < sk_GENERAL_NAME_num(names); i++) {
        const GENERAL_NAME* name = sk_GENERAL_NAME_value(names, i);
        if (name->type == GEN_DNS) {
            std::string_view pattern(
                reinterpret_cast<const char*>(ASN1_STRING_get0_data(name->d.dNSName)), size_t(ASN1_STRING_length(name->d.dNSName)));
            if (pattern.find('\0') != pattern.npos) continue;
            if (pattern.ends_with('.')) pattern.remove_suffix(1);
            if (host_matches(host, pattern)) return true;
        } else if (name->type == GEN_IPADD && ASN1_STRING_length(name->d.iPAddress) == length
            && memcmp(ASN1_STRING_get0_data(name->d.iPAddress), address, size_t(length)) == 0)
            return true;
    }
    return false;
}

bool has_common_name(X509* peer, const char* host)
{
    char name[1024];
    const int length = X509_NAME_get_text_by_NID(X509_get_subject_name(peer), NID_commonName, name, sizeof name);
    if (length < 0) return warn("Unable to locate peer certificate CN");
    if (size_t(length) != strlen(name)) return warn("Peer certificate CN=`%.*s' is malformed", length, name);
    return host_matches(host, name) || warn("Peer certificate CN=`%.*s' did not match expected CN=`%s'", length, name, host);
}

void store(qel_stream_context* context, const char* name, qval value)
{
    qel_stream_context_set_option(context, "ssl", name, &value);
    qval_release(&value);
}

/// Null for none.
qval as_object(X509* certificate)
{
    qval value;
    qval_set_null(&value);
    if (!certificate) return value;
    X509_up_ref(certificate);
    qval_set_object(&value, crypto::make_object(crypto::certificate(certificate)));
    return value;
}

} // namespace

bool host_matches(std::string_view host, std::string_view pattern)
{
    if (equal(host, pattern)) return true;
    const size_t star = pattern.find('*');
    if (star == pattern.npos || pattern.substr(0, star).find('.') != pattern.npos) return false;
    if (host.find(':') != host.npos) return false; // an address, which has no parts
    const std::string_view before = pattern.substr(0, star), after = pattern.substr(star + 1);
    if (host.size() < before.size() + after.size()) return false;
    return equal(host.substr(0, before.size()), before) && equal(host.substr(host.size() - after.size()), after)
        && host.substr(before.size(), host.size() - before.size() - after.size()).find('.') == host.npos;
}

void capture_certificates(qel_stream* stream, X509* peer)
{
    const options options(stream);
    if (!options.context) return;
    if (options.is_true("capture_peer_cert", false)) store(options.context, "peer_certificate", as_object(peer));
    if (!options.is_true("capture_peer_cert_chain", false)) return;
    const STACK_OF(X509)* chain = SSL_get_peer_cert_chain(connection_of(stream)->ssl);
    qval list;
    qval_set_null(&list);
    if (sk_X509_num(chain) > 0) qval_set_array(&list, vorn_new_array(uint32_t(sk_X509_num(chain))));
    for (int i = 0; i < sk_X509_num(chain); i++) {
        qval element = as_object(sk_X509_value(chain, i));
        vorn_hash_next_index_insert(list.arr, &element);
    }
    store(options.context, "peer_certificate_chain", list);
}

bool verify_peer(qel_stream* stream, X509* peer)
{
    const options options(stream);
    const connection* connection = connection_of(stream);
    const bool checks_peer = options.is_true("verify_peer", connection->is_client);
    const bool checks_name = options.is_true("verify_peer_name", connection->is_client);
    const qval* fingerprints = options.find("peer_fingerprint");
    if (!peer && (checks_peer || checks_name || fingerprints)) return warn("Could not get peer certificate");
    if (checks_peer) {
        const long code = SSL_get_verify_result(connection->ssl);
        const bool is_accepted = code == X509_V_OK || (code == X509_V_ERR_DEPTH_ZERO_SELF_SIGNED_CERT && options.is_true("allow_self_signed", false));
        if (!is_accepted) return warn("Could not verify peer: code:%d %s", int(code), X509_verify_cert_error_string(code));
    }
    if (fingerprints) {
        const crypto::held_value held(fingerprints);
        if (!check_fingerprints(peer, &held.value)) return false;
    }
    if (!checks_name) return true;
    const string_ref given = options.text("peer_name");
    if (given && given.view().find('\0') != std::string_view::npos) return false; // no certificate names such a host
    const char* host = given ? given.c_str() : connection->is_client ? connection->url_host : nullptr;
    if (!host) return warn("There is no name that the peer's certificate could be checked for: set the option \"peer_name\"");
    return has_alternative_name(peer, host) || has_common_name(peer, host);
}

} // namespace tls
