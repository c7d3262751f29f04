/* Reading a request's configuration, and making keys as it says.

   Objects that a file defines, and its string mask, hold for the rest of the process: the library knows no other way. */
#include "ext/openssl/request_config.h"

#include <openssl/dh.h>
#include <openssl/dsa.h>
#include <openssl/ec.h>
#include <openssl/objects.h>
#include <openssl/rand.h>
#include <openssl/rsa.h>
#include <unistd.h>

#include "main/basedir.h"
#include "main/streams/stream.h"

namespace crypto {

namespace {

/// Numbers can be texts, as configuration files give them.
bool read_number(const qval* value, int64_t* number)
{
    if (value->type == QVAL_TYPE_LONG) return *number = value->lval, true;
    return value->type == QVAL_TYPE_STRING
        && vorn_numeric_string(value->str->val, value->str->len, number, nullptr, false, nullptr) == QVAL_TYPE_LONG;
}

/// What the options say, else the configuration file. Null for an unknown one.
const EVP_MD* choose_digest(const qval* wanted, const char* usual)
{
    int64_t number;
    if (wanted && read_number(wanted, &number)) return digest_by_number(number);
    if (wanted) return wanted->type == QVAL_TYPE_STRING ? digest_by_name(wanted->str->val) : nullptr;
    return usual && strcmp(usual, "default") != 0 ? digest_by_name(usual) : EVP_sha256();
}

/// Leaves `number` alone when there is no such option. False after a warning.
bool number_option(vorn_array* options, const char* name, int64_t* number)
{
    const qval* value = option(options, name);
    return !value || read_number(value, number) || warn("The option \"%s\" must be an integer", name);
}

/// Whether the text of a configuration file has the library read another one: ".include" begins a line, or follows "section::" there. A
/// backslash joins lines.
bool includes_files(std::string_view text)
{
    constexpr std::string_view directive = ".include";
    for (size_t start = 0; (start = text.find_first_not_of(" \t\r\n:\\\xEF\xBB\xBF", start)) != text.npos;) { // a byte order mark can open the file
        size_t matched = 0;
        for (size_t at = start; (at = text.find_first_not_of("\\\r\n", at)) != text.npos && text[at] == directive[matched]; at++)
            if (++matched == directive.size()) return true;
        start = text.find_first_of("\r\n:", start);
    }
    return false;
}

/// Reads a file that a script has named. Within open_basedir the library itself may open none: it would not ask. False after a warning.
bool load_checked(CONF* file, const char* filename)
{
    qel_stream* stream = _qel_stream_open_wrapper_ex(filename, "rb", QEL_OPEN_REPORT_ERRORS, nullptr, nullptr);
    if (!stream) return false;
    const string_ref contents(_qel_stream_copy_to_mem(stream, QEL_STREAM_COPY_ALL, 0));
    _qel_stream_free(stream, QEL_STREAM_FREE_CLOSE);
    const char* text = contents ? contents.c_str() : ""; // an empty file has none
    long line;
    if (includes_files(text)) return warn("%s includes other files, which open_basedir does not allow", filename);
    return NCONF_load_bio(file, bio(read_from(text)), &line) > 0 || failed();
}

/// Names a kind of object by its number, like "1.2.3.4". One that has a name already, in the library or from another file, gets a further one.
bool name_object(const char* number, const char* short_name, const char* long_name)
{
    if (OBJ_sn2nid(short_name) != NID_undef || OBJ_ln2nid(short_name) != NID_undef) return true;
    if (OBJ_ln2nid(long_name) != NID_undef) long_name = short_name;
    using object = owned<ASN1_OBJECT, ASN1_OBJECT_free>;
    const object numbered = OBJ_txt2obj(number, 1);
    const int known = numbered ? OBJ_obj2nid(numbered) : NID_undef;
    if (known == NID_undef) return OBJ_create(number, short_name, long_name) != NID_undef;
    const object named = ASN1_OBJECT_create(known, const_cast<uint8_t*>(OBJ_get0_data(numbered)), int(OBJ_length(numbered)), short_name, long_name);
    return named && OBJ_add_object(named) != NID_undef;
}

/// The lines of an "oid_file": number, short name, long name.
void name_objects(BIO* file)
{
    char line[512], number[sizeof line], short_name[sizeof line], long_name[sizeof line];
    while (BIO_gets(file, line, sizeof line) > 0)
        if (const int fields = sscanf(line, "%[0-9.] %s %[^\r\n]", number, short_name, long_name); fields > 1)
            name_object(number, short_name, fields > 2 ? long_name : short_name);
}

/// Kinds of objects that the file defines beside the library's own. They stay known to the process.
bool define_objects(const request_config& config)
{
    path_buffer path;
    if (const char* name = config.value(nullptr, "oid_file"); name && resolve_path(name, path, { 0, "oid_file" })) {
        if (const bio file = open_resolved(path, "r")) name_objects(file);
        drain_errors();
    }
    const char* section = config.value(nullptr, "oid_section");
    if (!section) return true;
    const STACK_OF(CONF_VALUE)* lines = NCONF_get_section(config.file, section);
    if (!lines) return failed("Problem loading oid section %s", section);
    for (int i = 0; i < sk_CONF_VALUE_num(lines); i++) {
        const CONF_VALUE* line = sk_CONF_VALUE_value(lines, i);
        if (!name_object(line->value, line->name, line->name)) return failed("Problem creating object %s=%s", line->name, line->value);
    }
    return true;
}

/// Whether the library understands a section of extensions.
bool check_extensions(const request_config& config, const char* kind, const char* section, const char* filename)
{
    if (!section) return true;
    const STACK_OF(CONF_VALUE)* lines = basedir::is_set() ? NCONF_get_section(config.file, section) : nullptr;
    for (int i = 0; i < sk_CONF_VALUE_num(lines); i++) // its policy can be any file
        if (OBJ_sn2nid(sk_CONF_VALUE_value(lines, i)->name) == NID_proxyCertInfo)
            return warn("open_basedir does not allow proxyCertInfo in %s", section);
    X509V3_CTX context;
    X509V3_set_ctx_test(&context);
    X509V3_set_nconf(&context, config.file);
    return X509V3_EXT_add_nconf(config.file, &context, section, nullptr) || failed("Error loading %s section %s of %s", kind, section, filename);
}

/// The file in which the library keeps randomness from one run to the next, when one is configured. Within open_basedir there is none: the
/// library writes to whatever the name leads to by then.
struct random_state {
    const char* name;
    bool is_loaded;

    explicit random_state(const char* configured)
        : name(configured)
    {
        ERR_set_mark();
        is_loaded = name && !basedir::is_set() && RAND_load_file(name, -1) > 0;
        ERR_pop_to_mark(); // it need not be there
        if (!is_loaded && !RAND_status()) failed("Unable to load random state; not enough random data!");
    }
    void save() const
    {
        if (is_loaded && RAND_write_file(name) < 0) failed("Unable to write random state");
    }
};

using parameter_setter = bool (*)(EVP_PKEY_CTX* context, int bits);

bool set_dsa(EVP_PKEY_CTX* context, int bits)
{
    // Short keys come from an older recipe with a shorter second prime.
    return EVP_PKEY_CTX_set_dsa_paramgen_bits(context, bits) > 0 && EVP_PKEY_CTX_set_dsa_paramgen_q_bits(context, bits < 2048 ? 160 : 256) > 0
        && (bits >= 2048 || EVP_PKEY_CTX_set_dsa_paramgen_type(context, "fips186_2") > 0);
}
bool set_dh(EVP_PKEY_CTX* context, int bits)
{
    return EVP_PKEY_CTX_set_dh_paramgen_prime_len(context, bits) > 0 && EVP_PKEY_CTX_set_dh_paramgen_generator(context, 2) > 0;
}

/// A key whose parameters are made first.
key generate_with_parameters(const char* type, parameter_setter set, int bits)
{
    const key_context maker = EVP_PKEY_CTX_new_from_name(nullptr, type, nullptr);
    EVP_PKEY* made = nullptr;
    if (!maker || EVP_PKEY_paramgen_init(maker) <= 0 || !set(maker, bits) || EVP_PKEY_paramgen(maker, &made) <= 0) return failed(), key();
    const key parameters = made;
    return generate_from(EVP_PKEY_CTX_new_from_pkey(nullptr, parameters, nullptr));
}

} // namespace

key generate_from(const key_context& context)
{
    EVP_PKEY* made = nullptr;
    if (!context || EVP_PKEY_keygen_init(context) <= 0 || EVP_PKEY_generate(context, &made) <= 0) drain_errors();
    return made;
}

const char* request_config::value(const char* in_section, const char* name) const
{
    ERR_set_mark();
    const char* result = NCONF_get_string(file, in_section, name);
    ERR_pop_to_mark(); // a value that is missing is no error
    return result;
}

bool request_config::text_option(vorn_array* options, const char* name, const char** text)
{
    const qval* value = option(options, name);
    if (!value) return true;
    if (value->type != QVAL_TYPE_STRING) return warn("The option \"%s\" must be a text", name);
    string_ref& held = texts[text_count++];
    held = string_ref(vorn_string_hold(value->str));
    *text = held.c_str();
    return true;
}

bool request_config::read(vorn_array* options)
{
    const char* filename = nullptr;
    if (!text_option(options, "config", &filename) || !text_option(options, "config_section_name", &section)) return false;
    const bool is_checked = filename && basedir::is_set();
    if (!filename) {
        filename = default_configuration();
        is_missing = access(filename, F_OK) != 0;
    }
    file = NCONF_new(nullptr);
    long line;
    if (!file) return failed();
    if (is_checked && !load_checked(file, filename)) return false;
    if (!is_checked && (is_missing ? NCONF_load_bio(file, bio(read_from("")), &line) : NCONF_load(file, filename, &line)) <= 0) return failed();
    if (!define_objects(*this)) return false;

    extensions = value("x509_extensions");
    request_extensions = value("req_extensions");
    const char* file_bits = value("default_bits");
    key_bits = file_bits ? strtol(file_bits, nullptr, 10) : 0;
    int64_t cipher = -1;
    if (!text_option(options, "x509_extensions", &extensions) || !text_option(options, "req_extensions", &request_extensions)
        || !number_option(options, "private_key_bits", &key_bits) || !number_option(options, "private_key_type", &type)
        || !number_option(options, "encrypt_key_cipher", &cipher) || !text_option(options, "curve_name", &curve))
        return false;
    if (qval* wanted = option(options, "encrypt_key")) {
        encrypts_keys = qval_is_true(wanted);
    } else {
        const char* word = value("encrypt_rsa_key");
        if (!word) word = value("encrypt_key");
        encrypts_keys = !word || strcmp(word, "no") != 0;
    }
    if (cipher != -1 && encrypts_keys) {
        key_cipher = cipher_by_number(cipher);
        if (!key_cipher) return warn("Unknown cipher algorithm for private key");
    }
    digest = choose_digest(option(options, "digest_alg"), value("default_md"));
    if (!digest) return failed("Unknown digest algorithm");
    if (!check_extensions(*this, "extensions_section", extensions, filename)) return false;
    if (curve && OBJ_sn2nid(curve) == NID_undef) return warn("Unknown elliptic curve (short) name %s", curve);
    if (const char* mask = value("string_mask"); mask && !ASN1_STRING_set_default_mask_asc(mask))
        return warn("Invalid global string mask setting %s", mask);
    return check_extensions(*this, "request_extensions_section", request_extensions, filename);
}

key request_config::generate_key() const
{
    constexpr int fewest_bits = 384;
    if (key_bits < fewest_bits) return warn("Private key length must be at least %d bits, configured to %d", fewest_bits, int(key_bits)), key();
    const random_state randomness(value("RANDFILE"));
    const int bits = int(std::min<int64_t>(key_bits, INT_MAX));
    key result;
    switch (type) {
    case KEYTYPE_RSA:
        result = EVP_RSA_gen(unsigned(bits));
        if (!result) drain_errors();
        break;
    case KEYTYPE_DSA: result = generate_with_parameters("DSA", set_dsa, bits); break;
    case KEYTYPE_DH: result = generate_with_parameters("DH", set_dh, bits); break;
    case KEYTYPE_EC:
        if (!curve) return warn("Missing configuration value: \"curve_name\" not set"), key();
        result = EVP_EC_gen(curve);
        if (!result) drain_errors();
        break;
    default: warn("Unsupported private key type");
    }
    randomness.save();
    return result;
}

} // namespace crypto
