/* The "openssl" module: its record, settings and constants, the errors that openssl_error_string() reports, and handles left over by
   fatal errors. */
#include <openssl/rsa.h>
#include <openssl/ssl.h>
#include <stdlib.h>

#include <vector>

#include "Vorn/api/constants.h"
#include "Vorn/api/ini.h"
#include "ext/openssl/handles.h"
#include "ext/openssl/tls.h"
#include "ext/standard/core/core.h"
#include "ext/standard/core/info.h"
#include "main/format.h"
#include "main/globals.h"
#include "main/streams/stream.h"

namespace crypto {

namespace {

// --- Handles that a function has not freed

struct remembered {
    void* handle; // null: freed
    void (*release)(void*);
};
std::vector<remembered> handles;

// --- The latest errors, oldest first

struct {
    unsigned long codes[16];
    uint32_t top, bottom; // empty when they are equal; the slot behind `bottom` is the oldest
} errors;
bool library_may_have_errors; // asking it would open it, and most scripts never do

char configuration_path[VORN_MAX_PATH];

} // namespace

uint32_t remember(void* handle, void (*release)(void*))
{
    library_may_have_errors = true;
    handles.push_back({ handle, release });
    return uint32_t(handles.size() - 1);
}

void forget(uint32_t place)
{
    handles[place].handle = nullptr;
    while (!handles.empty() && !handles.back().handle) handles.pop_back();
}

void drain_errors()
{
    library_may_have_errors = true;
    while (const unsigned long code = ERR_get_error()) {
        errors.top = (errors.top + 1) % std::size(errors.codes);
        if (errors.top == errors.bottom) errors.bottom = (errors.bottom + 1) % std::size(errors.codes);
        errors.codes[errors.top] = code;
    }
}

bool warn(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    qel_verror(nullptr, "", E_WARNING, format, arguments);
    va_end(arguments);
    return false;
}

bool failed(const char* format, ...)
{
    drain_errors();
    va_list arguments;
    va_start(arguments, format);
    qel_verror(nullptr, "", E_WARNING, format, arguments);
    va_end(arguments);
    return false;
}

bool is_too_long(size_t length, uint32_t argument, const char* name)
{
    if (length <= INT_MAX) return false;
    vorn_argument_value_error(argument, "%s is too long", name);
    return true;
}

const char* default_configuration()
{
    if (!*configuration_path) ap_qel_snprintf(configuration_path, sizeof configuration_path, "%s/%s", X509_get_default_cert_area(), "openssl.cnf");
    return configuration_path;
}

} // namespace crypto

namespace {

using namespace crypto;

const char* openssl_error_string()
{
    drain_errors();
    if (errors.top == errors.bottom) return nullptr;
    errors.bottom = (errors.bottom + 1) % std::size(errors.codes);
    static char message[256];
    ERR_error_string_n(errors.codes[errors.bottom], message, sizeof message);
    return message;
}

vorn_array* openssl_get_cert_locations()
{
    const std::pair<const char*, const char*> places[] = {
        { "default_cert_file", X509_get_default_cert_file() },
        { "default_cert_file_env", X509_get_default_cert_file_env() },
        { "default_cert_dir", X509_get_default_cert_dir() },
        { "default_cert_dir_env", X509_get_default_cert_dir_env() },
        { "default_private_dir", X509_get_default_private_dir() },
        { "default_default_cert_area", X509_get_default_cert_area() },
        { "ini_cafile", vorn_ini_string(VORN_LITERAL("openssl.cafile"), 0) },
        { "ini_capath", vorn_ini_string(VORN_LITERAL("openssl.capath"), 0) },
    };
    qval result;
    qval_set_array(&result, vorn_new_array(std::size(places)));
    for (const auto& [name, place] : places) add_assoc_string(&result, name, place);
    return result.arr;
}

void free_nothing(vorn_object*) { } // the handle goes with its object

constexpr vorn_function_entry module_functions[] = {
    fn<"openssl_error_string(): string|false", openssl_error_string>,
    fn<"openssl_get_cert_locations(): array", openssl_get_cert_locations>,
    fn<"deprecated openssl_x509_free(OpenSSLCertificate $certificate): void", free_nothing>,
    fn<"deprecated openssl_pkey_free(OpenSSLAsymmetricKey $key): void", free_nothing>,
    fn<"deprecated openssl_free_key(OpenSSLAsymmetricKey $key): void", free_nothing>,
    {},
};

constexpr constant_row constants[] = {
    { "OPENSSL_VERSION_TEXT", OPENSSL_VERSION_TEXT },
    { "OPENSSL_VERSION_NUMBER", OPENSSL_VERSION_NUMBER },
    { "X509_PURPOSE_SSL_CLIENT", X509_PURPOSE_SSL_CLIENT },
    { "X509_PURPOSE_SSL_SERVER", X509_PURPOSE_SSL_SERVER },
    { "X509_PURPOSE_NS_SSL_SERVER", X509_PURPOSE_NS_SSL_SERVER },
    { "X509_PURPOSE_SMIME_SIGN", X509_PURPOSE_SMIME_SIGN },
    { "X509_PURPOSE_SMIME_ENCRYPT", X509_PURPOSE_SMIME_ENCRYPT },
    { "X509_PURPOSE_CRL_SIGN", X509_PURPOSE_CRL_SIGN },
    { "X509_PURPOSE_ANY", X509_PURPOSE_ANY },
    { "OPENSSL_ALGO_SHA1", 1 },
    { "OPENSSL_ALGO_MD5", 2 },
    { "OPENSSL_ALGO_MD4", 3 },
    { "OPENSSL_ALGO_SHA224", 6 },
    { "OPENSSL_ALGO_SHA256", 7 },
    { "OPENSSL_ALGO_SHA384", 8 },
    { "OPENSSL_ALGO_SHA512", 9 },
    { "OPENSSL_ALGO_RMD160", 10 },
    { "PKCS7_DETACHED", PKCS7_DETACHED },
    { "PKCS7_TEXT", PKCS7_TEXT },
    { "PKCS7_NOINTERN", PKCS7_NOINTERN },
    { "PKCS7_NOVERIFY", PKCS7_NOVERIFY },
    { "PKCS7_NOCHAIN", PKCS7_NOCHAIN },
    { "PKCS7_NOCERTS", PKCS7_NOCERTS },
    { "PKCS7_NOATTR", PKCS7_NOATTR },
    { "PKCS7_BINARY", PKCS7_BINARY },
    { "PKCS7_NOSIGS", PKCS7_NOSIGS },
    { "OPENSSL_CMS_DETACHED", CMS_DETACHED },
    { "OPENSSL_CMS_TEXT", CMS_TEXT },
    { "OPENSSL_CMS_NOINTERN", CMS_NOINTERN },
    { "OPENSSL_CMS_NOVERIFY", CMS_NOVERIFY },
    { "OPENSSL_CMS_NOCERTS", CMS_NOCERTS },
    { "OPENSSL_CMS_NOATTR", CMS_NOATTR },
    { "OPENSSL_CMS_BINARY", CMS_BINARY },
    { "OPENSSL_CMS_NOSIGS", CMS_NOSIGS },
    { "OPENSSL_PKCS1_PADDING", RSA_PKCS1_PADDING },
    { "OPENSSL_SSLV23_PADDING", 2 }, // the library has given it up
    { "OPENSSL_NO_PADDING", RSA_NO_PADDING },
    { "OPENSSL_PKCS1_OAEP_PADDING", RSA_PKCS1_OAEP_PADDING },
    { "OPENSSL_DEFAULT_STREAM_CIPHERS", tls::default_ciphers },
    { "OPENSSL_CIPHER_RC2_40", 0 },
    { "OPENSSL_CIPHER_RC2_128", 1 },
    { "OPENSSL_CIPHER_RC2_64", 2 },
    { "OPENSSL_CIPHER_DES", 3 },
    { "OPENSSL_CIPHER_3DES", 4 },
    { "OPENSSL_CIPHER_AES_128_CBC", 5 },
    { "OPENSSL_CIPHER_AES_192_CBC", 6 },
    { "OPENSSL_CIPHER_AES_256_CBC", 7 },
    { "OPENSSL_KEYTYPE_RSA", 0 },
    { "OPENSSL_KEYTYPE_DSA", 1 },
    { "OPENSSL_KEYTYPE_DH", 2 },
    { "OPENSSL_KEYTYPE_EC", 3 },
    { "OPENSSL_RAW_DATA", 1 },
    { "OPENSSL_ZERO_PADDING", 2 },
    { "OPENSSL_DONT_ZERO_PAD_KEY", 4 },
    { "OPENSSL_TLSEXT_SERVER_NAME", 1 },
    { "OPENSSL_ENCODING_DER", 0 },
    { "OPENSSL_ENCODING_SMIME", 1 },
    { "OPENSSL_ENCODING_PEM", 2 },
};

const vorn_ini_entry_def directives[] = {
    VORN_INI_ROW("openssl.cafile", NULL, VORN_INI_PERDIR | VORN_INI_SYSTEM, NULL, NULL),
    VORN_INI_ROW("openssl.capath", NULL, VORN_INI_PERDIR | VORN_INI_SYSTEM, NULL, NULL),
    {},
};

constexpr const char* transports[] = { "ssl", "tls", "tlsv1.0", "tlsv1.1", "tlsv1.2", "tlsv1.3", "tcp" };

/// What the library reads from the environment, once for all.
void read_environment()
{
    OPENSSL_init_crypto(OPENSSL_INIT_LOAD_CONFIG, nullptr);
    allow_old_algorithms();
}

/// The library starts by itself when it is first used: most scripts never do.
int start(int, int module_number)
{
    register_classes();
    register_constants(constants, module_number);
    const char* path = getenv("OPENSSL_CONF");
    if (!path) path = getenv("SSLEAY_CONF");
    if (path) qel_strlcpy(configuration_path, path, sizeof configuration_path);
    qel_before_openssl_putenv = read_environment;
    for (const char* name : transports) qel_stream_xport_register(name, qel_openssl_ssl_socket_factory);
    qel_register_url_stream_wrapper("https", &qel_stream_http_wrapper);
    qel_register_url_stream_wrapper("ftps", &qel_stream_ftp_wrapper);
    return vorn_register_ini_entries(directives, module_number);
}

int stop(int, int module_number)
{
    qel_unregister_url_stream_wrapper("https");
    qel_unregister_url_stream_wrapper("ftps");
    for (const char* name : transports) qel_stream_xport_unregister(name);
    qel_stream_xport_register("tcp", qel_stream_generic_socket_factory);
    vorn_unregister_ini_entries(module_number);
    qel_before_openssl_putenv = nullptr;
    unload_old_algorithms();
    return 0;
}

int end_request()
{
    for (; !handles.empty(); handles.pop_back())
        if (const auto [handle, release] = handles.back(); handle) release(handle);
    errors = {}; // the next request is somebody else's
    if (std::exchange(library_may_have_errors, false)) ERR_clear_error();
    return 0;
}

void print_info(vorn_module_entry* module)
{
    qel_info_print_table_start();
    qel_info_print_table_row(2, "OpenSSL support", "enabled");
    qel_info_print_table_row(2, "OpenSSL Library Version", OpenSSL_version(OPENSSL_VERSION));
    qel_info_print_table_row(2, "OpenSSL Header Version", OPENSSL_VERSION_TEXT);
    qel_info_print_table_row(2, "Openssl default config", default_configuration());
    qel_info_print_table_end();
    display_ini_entries(module);
}

} // namespace

vorn_module_entry openssl_module_entry = {
    .size = sizeof(vorn_module_entry),
    .vorn_api = VORN_MODULE_API_NO,
    .name = "openssl",
    .functions = join_function_tables({ module_functions, certificate_functions, key_functions, pkcs12_functions, request_functions,
        message_functions, cipher_functions, signature_functions }),
    .module_startup_func = start,
    .module_shutdown_func = stop,
    .info_func = print_info,
    .version = QEL_VERSION,
    .post_deactivate_func = end_request,
    .build_id = VORN_MODULE_BUILD_ID,
};
