/* password_hash(), password_verify() and what belongs to them; the registry of algorithms; bcrypt, the default one. */
#include "ext/standard/passwords/passwords.h"

#include <stdio.h>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/builders.h"
#include "Vorn/api/constants.h"
#include "Vorn/api/function.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/owned.h"
#include "ext/standard/passwords/crypt.h"
#include "ext/standard/random/random.h"
#include "ext/standard/strings/base64.h"
#include "main/errors.h"

int64_t password_option(vorn_array* options, const char* name, int64_t otherwise)
{
    qval* value = options ? vorn_hash_str_find(options, name, strlen(name)) : nullptr;
    return value ? qval_get_long(qval_deref(value)) : otherwise;
}

vorn_string* password_make_salt(size_t length, vorn_array* options)
{
    if (options && vorn_hash_str_find(options, "salt", strlen("salt")))
        qel_error_docref(nullptr, E_WARNING, "The \"salt\" option has been ignored, since providing a custom salt is no longer supported");
    uint8_t bytes[32];
    const size_t count = length * 3 / 4 + 1;
    if (count > sizeof bytes || qel_random_bytes(bytes, count, false) != 0) {
        vorn_value_error("Unable to generate salt");
        return nullptr;
    }
    vorn_string* text = qel_base64_encode(bytes, count);
    explicit_bzero(bytes, sizeof bytes);
    if (text->len < length || memchr(text->val, '=', length)) {
        vorn_string_release(text);
        vorn_value_error("Generated salt too short");
        return nullptr;
    }
    text = vorn_string_resize(text, length);
    for (char& c : std::span(text->val, length))
        if (c == '+') c = '.';
    return text;
}

namespace {

vorn_array password_algo_registry;

// --- bcrypt

constexpr int64_t default_cost = 10;
/// No scheme of crypt() gives shorter hashes.
constexpr size_t shortest_hash = 13;

bool is_bcrypt(const vorn_string* hash) { return hash->len == 60 && strncmp(hash->val, VORN_LITERAL("$2y")) == 0; }

int64_t bcrypt_cost(const vorn_string* hash)
{
    long cost = default_cost;
    sscanf(hash->val, "$2y$%ld$", &cost);
    return cost;
}

vorn_string* bcrypt_hash(const vorn_string* password, vorn_array* options)
{
    if (strlen(password->val) != password->len) { // bcrypt would only take what stands before it
        vorn_value_error("Bcrypt password must not contain null character");
        return nullptr;
    }
    const int64_t cost = password_option(options, "cost", default_cost);
    if (cost < 4 || cost > 31) {
        vorn_value_error("Invalid bcrypt cost parameter specified: %ld", long(cost));
        return nullptr;
    }
    const string_ref salt(password_make_salt(22, options));
    if (!salt) return nullptr;
    char setting[32];
    const int length = snprintf(setting, sizeof setting, "$2y$%02d$%s", int(cost), salt->val);
    vorn_string* hash = qel_crypt(password->val, int(password->len), setting, length, true);
    if (!hash || hash->len >= shortest_hash) return hash;
    vorn_string_release(hash);
    return nullptr;
}

/// Hashes of all schemes that crypt() knows. How long the comparison takes tells nothing about the hash.
bool bcrypt_verify(const vorn_string* password, const vorn_string* hash)
{
    const string_ref again(qel_crypt(password->val, int(password->len), hash->val, int(hash->len), true));
    if (!again) return false;
    uint8_t difference = again->len != hash->len || hash->len < shortest_hash;
    for (size_t i = 0; i < hash->len && i < again->len; i++) difference |= uint8_t(again->val[i] ^ hash->val[i]);
    return difference == 0;
}

bool bcrypt_needs_rehash(const vorn_string* hash, vorn_array* options)
{
    return !is_bcrypt(hash) || bcrypt_cost(hash) != password_option(options, "cost", default_cost);
}

int bcrypt_get_info(qval* array, const vorn_string* hash)
{
    if (!is_bcrypt(hash)) return -1;
    add_assoc_long(array, "cost", bcrypt_cost(hash));
    return 0;
}

constexpr qel_password_algo bcrypt_algo = { "bcrypt", bcrypt_hash, bcrypt_verify, bcrypt_needs_rehash, bcrypt_get_info, is_bcrypt };

// --- Script functions

/// Null, an identifier, or one of the numbers that older scripts use.
const qel_password_algo* chosen(qval* algo)
{
    if (!algo || algo->type == QVAL_TYPE_NULL) return &bcrypt_algo;
    if (algo->type == QVAL_TYPE_STRING) return qel_password_algo_find(algo->str);
    constexpr const qel_password_algo* numbered[] = { &bcrypt_algo, &bcrypt_algo, &argon2i_algo, &argon2id_algo };
    return uint64_t(algo->lval) < std::size(numbered) ? numbered[algo->lval] : nullptr;
}

vorn_string* password_hash(vorn_string* password, qval* algo, vorn_array* options)
{
    const qel_password_algo* by = chosen(algo);
    if (!by) {
        vorn_argument_value_error(2, "must be a valid password hashing algorithm");
        return nullptr;
    }
    vorn_string* hash = by->hash(password, options);
    if (!hash && !executor_globals.exception) vorn_throw_error(nullptr, "Password hashing failed for unknown reason");
    return hash;
}

bool password_verify(vorn_string* password, vorn_string* hash)
{
    const qel_password_algo* algo = qel_password_algo_identify_ex(hash, &bcrypt_algo);
    return algo->verify && algo->verify(password, hash);
}

bool password_needs_rehash(vorn_string* hash, qval* algo, vorn_array* options)
{
    const qel_password_algo *wanted = chosen(algo), *used = qel_password_algo_identify_ex(hash, nullptr);
    return wanted && (wanted != used || wanted->needs_rehash(hash, options));
}

void password_get_info(vorn_string* hash, qval* return_value)
{
    qval_set_new_array(return_value, 3);
    vorn_string* identifier = qel_password_algo_extract_ident(hash);
    const qel_password_algo* algo = qel_password_algo_find(identifier);
    qval options;
    qval_set_new_array(&options, 0);
    if (algo && (!algo->valid || algo->valid(hash))) {
        add_assoc_str(return_value, "algo", identifier);
        identifier = nullptr;
        add_assoc_string(return_value, "algoName", algo->name);
        if (algo->get_info) algo->get_info(&options, hash);
    } else {
        add_assoc_null(return_value, "algo");
        add_assoc_string(return_value, "algoName", "unknown");
    }
    add_assoc_qval(return_value, "options", &options);
    if (identifier) vorn_string_release(identifier);
}

vorn_array* password_algos()
{
    vorn_array* list = vorn_new_array(password_algo_registry.element_count);
    for (vorn_element entry : elements(&password_algo_registry)) {
        qval identifier;
        qval_set_string(&identifier, entry.key);
        vorn_hash_next_index_insert(list, &identifier);
    }
    return list;
}

constexpr constant_row constants[] = {
    { "PASSWORD_DEFAULT", "2y" },
    { "PASSWORD_BCRYPT", "2y" },
    { "PASSWORD_ARGON2I", "argon2i" },
    { "PASSWORD_ARGON2ID", "argon2id" },
    { "PASSWORD_BCRYPT_DEFAULT_COST", default_cost },
    { "PASSWORD_ARGON2_DEFAULT_MEMORY_COST", argon2_defaults.memory_cost },
    { "PASSWORD_ARGON2_DEFAULT_TIME_COST", argon2_defaults.time_cost },
    { "PASSWORD_ARGON2_DEFAULT_THREADS", argon2_defaults.threads },
    { "PASSWORD_ARGON2_PROVIDER", "standard" },
};

} // namespace

// --- The registry

int qel_password_algo_register(const char* identifier, const qel_password_algo* algo)
{
    vorn_string* key = vorn_string_init_interned(identifier, strlen(identifier), true);
    return vorn_hash_add_ptr(&password_algo_registry, key, const_cast<qel_password_algo*>(algo)) ? 0 : -1;
}

void qel_password_algo_unregister(const char* identifier) { vorn_hash_str_del(&password_algo_registry, identifier, strlen(identifier)); }

const qel_password_algo* qel_password_algo_default() { return &bcrypt_algo; }

const qel_password_algo* qel_password_algo_find(const vorn_string* identifier)
{
    if (!identifier) return nullptr;
    return static_cast<const qel_password_algo*>(vorn_hash_str_find_ptr(&password_algo_registry, identifier->val, identifier->len));
}

vorn_string* qel_password_algo_extract_ident(const vorn_string* hash)
{
    if (!hash || hash->len < 3) return nullptr;
    const char *start = hash->val + 1, *end = static_cast<const char*>(memchr(start, '$', hash->len - 1));
    return end ? vorn_string_init(start, size_t(end - start), false) : nullptr;
}

const qel_password_algo* qel_password_algo_identify_ex(const vorn_string* hash, const qel_password_algo* otherwise)
{
    const string_ref identifier(qel_password_algo_extract_ident(hash));
    if (!identifier) return otherwise;
    const qel_password_algo* algo = qel_password_algo_find(identifier);
    return algo && (!algo->valid || algo->valid(hash)) ? algo : otherwise;
}

int password_minit(int, int module_number)
{
    _vorn_hash_init(&password_algo_registry, 4, nullptr, true);
    register_constants(constants, module_number);
    for (auto [identifier, algo] : { std::pair("2y", &bcrypt_algo), std::pair("argon2i", &argon2i_algo), std::pair("argon2id", &argon2id_algo) })
        if (qel_password_algo_register(identifier, algo) != 0) return -1;
    return 0;
}

int password_mshutdown(int, int)
{
    vorn_hash_destroy(&password_algo_registry);
    return 0;
}

extern constexpr vorn_function_entry password_functions[] = {
    fn<"password_hash(string $password, string|int|null $algo, array $options = []): string", password_hash>,
    fn<"password_verify(string $password, string $hash): bool", password_verify>,
    fn<"password_needs_rehash(string $hash, string|int|null $algo, array $options = []): bool", password_needs_rehash>,
    fn<"password_get_info(string $hash): array", password_get_info>,
    fn<"password_algos(): array", password_algos>,
    {},
};
