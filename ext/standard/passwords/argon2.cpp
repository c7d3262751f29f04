/* Argon2i and Argon2id for password_hash(). */
#include <argon2.h>
#include <stdio.h>
#include <string.h>

#include "Vorn/api/builders.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/string.h"
#include "ext/standard/passwords/passwords.h"

bool argon2_parameters::read(const vorn_string* hash)
{
    const char* at = hash->val;
    if (hash->len <= 10) return false;
    if (strncmp(at, VORN_LITERAL("$argon2i$")) == 0)
        at += 9;
    else if (strncmp(at, VORN_LITERAL("$argon2id$")) == 0)
        at += 10;
    else
        return false;
    long version, memory = memory_cost, time = time_cost, lanes = threads;
    sscanf(at, "v=%ld$m=%ld,t=%ld,p=%ld", &version, &memory, &time, &lanes);
    *this = { memory, time, lanes };
    return true;
}

void argon2_parameters::add_to(qval* array) const
{
    add_assoc_long(array, "memory_cost", memory_cost);
    add_assoc_long(array, "time_cost", time_cost);
    add_assoc_long(array, "threads", threads);
}

namespace {

argon2_parameters wanted(vorn_array* options)
{
    return { password_option(options, "memory_cost", argon2_defaults.memory_cost), password_option(options, "time_cost", argon2_defaults.time_cost),
        password_option(options, "threads", argon2_defaults.threads) };
}

template <argon2_type Type> vorn_string* hash(const vorn_string* password, vorn_array* options)
{
    constexpr uint32_t salt_length = 16, hash_length = 32;
    const argon2_parameters parameters = wanted(options);
    const char* fault = nullptr;
    if (parameters.memory_cost < ARGON2_MIN_MEMORY || parameters.memory_cost > UINT32_MAX)
        fault = "Memory cost is outside of allowed memory range";
    else if (parameters.time_cost < 1 || parameters.time_cost > UINT32_MAX)
        fault = "Time cost is outside of allowed time range";
    else if (parameters.threads < 1 || parameters.threads > int64_t(ARGON2_MAX_LANES))
        fault = "Invalid number of threads";
    if (fault) {
        vorn_value_error("%s", fault);
        return nullptr;
    }
    vorn_string* salt = password_make_salt(salt_length, options);
    if (!salt) return nullptr;
    const auto memory = uint32_t(parameters.memory_cost), time = uint32_t(parameters.time_cost), threads = uint32_t(parameters.threads);
    const size_t size = argon2_encodedlen(time, memory, threads, salt_length, hash_length, Type);
    vorn_string* encoded = vorn_string_alloc(size - 1, false);
    const int status = argon2_hash(
        time, memory, threads, password->val, password->len, salt->val, salt->len, nullptr, hash_length, encoded->val, size, Type, ARGON2_VERSION_13);
    vorn_string_release(salt);
    if (status == ARGON2_OK) return encoded;
    vorn_string_release(encoded);
    vorn_value_error("%s", argon2_error_message(status));
    return nullptr;
}

template <argon2_type Type> bool verify(const vorn_string* password, const vorn_string* hash)
{
    return argon2_verify(hash->val, password->val, password->len, Type) == ARGON2_OK;
}

bool needs_rehash(const vorn_string* hash, vorn_array* options)
{
    const argon2_parameters asked = wanted(options);
    argon2_parameters used = {};
    used.read(hash);
    return used.memory_cost != asked.memory_cost || used.time_cost != asked.time_cost || used.threads != asked.threads;
}

int get_info(qval* array, const vorn_string* hash)
{
    argon2_parameters parameters = argon2_defaults;
    parameters.read(hash);
    parameters.add_to(array);
    return 0;
}

} // namespace

const qel_password_algo argon2i_algo = { "argon2i", hash<Argon2_i>, verify<Argon2_i>, needs_rehash, get_info, nullptr };
const qel_password_algo argon2id_algo = { "argon2id", hash<Argon2_id>, verify<Argon2_id>, needs_rehash, get_info, nullptr };
