/* Keys and stored hashes out of passwords, with Argon2 and scrypt; and Argon2 for password_hash() where nobody else offers it. */
#include "ext/standard/passwords/passwords.h"
#include "ext/sodium/functions.h"

namespace sodium {
namespace {

/// The first argument that is too small or too long throws; true then.
bool refuse(bool fault, uint32_t number, const char* message)
{
    // The message is passed as an argument of "%s" and not as the format itself. `number` is the
    // argument's position in the script's call, counted from 1.
    if (fault) vorn_argument_error(sodium_exception_ce, number, "%s", message);
    // Handing the fault back lets callers join several checks with ||. The first fault ends the
    // chain, so one call throws for one argument only.
    return fault;
}

// Has the same sense as refuse(): true means that the exception is thrown and the caller must
// return.
bool is_below(int64_t value, int64_t minimum, uint32_t number)
{
    if (value < minimum) vorn_argument_error(sodium_exception_ce, number, "must be greater than or equal to %d", int(minimum));
    return value < minimum;
}

/// Warns about an empty password. False when the script's error handler threw.
bool goes_on_with(bytes password)
{
    // The warning can run an error handler of the script, so the exception slot has to be looked
    // at after it and not before.
    if (password.empty()) vorn_error(E_WARNING, "empty password");
    return !executor_globals.exception;
}

constexpr const char *not_positive = "must be greater than 0", *too_long = "is too long";

// Derives `length` bytes of key from password and salt. Checks run from cheap to costly, and the
// result string is made only when all have passed. The numbers given to the checks are positions
// in the script signature in password_functions, so both must change together.
vorn_string* pwhash(int64_t length, bytes password, bytes salt, int64_t opslimit, int64_t memlimit, std::optional<int64_t> algo)
{
    const int64_t algorithm = algo.value_or(crypto_pwhash_ALG_DEFAULT);
    // The limits must be positive here because they are cast to unsigned types below, where a
    // negative number would turn into a huge one.
    if (refuse(length < 1, 1, not_positive) || refuse(length >= UINT32_MAX, 1, "is too large") || refuse(password.size() >= UINT32_MAX, 2, too_long)
        || refuse(opslimit <= 0, 4, not_positive) || refuse(memlimit <= 0, 5, not_positive))
        return nullptr;
    if (algorithm != crypto_pwhash_ALG_ARGON2I13 && algorithm != crypto_pwhash_ALG_ARGON2ID13) return fail("unsupported password hashing algorithm");
    // The salt's length is checked because crypto_pwhash() takes no length for it and reads a
    // fixed number of bytes.
    if (!goes_on_with(password) || !has_length(salt, 3, PWHASH_SALTBYTES) || is_below(memlimit, crypto_pwhash_MEMLIMIT_MIN, 5)) return nullptr;
    vorn_string* key = room(size_t(length));
    // This can still fail after all checks, for example when the memory cannot be had, or when
    // Argon2i is asked for fewer than its 3 passes: an opslimit of 2 gets past the checks above.
    const int status
        = crypto_pwhash(start(key), key->len, password.data(), password.size(), start(salt), uint64_t(opslimit), size_t(memlimit), int(algorithm));
    return status == 0 ? key : fail(key);
}

// Makes a text that carries algorithm, limits and salt along with the hash, so pwhash_str_verify()
// needs nothing but that text and the password. libsodium draws the salt itself.
vorn_string* pwhash_str(bytes password, int64_t opslimit, int64_t memlimit)
{
    if (refuse(opslimit <= 0, 2, not_positive) || refuse(memlimit <= 0, 3, not_positive) || refuse(password.size() >= UINT32_MAX, 1, too_long)
        || !goes_on_with(password) || is_below(memlimit, crypto_pwhash_MEMLIMIT_MIN, 3))
        return nullptr;
    char hash[crypto_pwhash_STRBYTES] = {};
    if (crypto_pwhash_str(hash, password.data(), password.size(), uint64_t(opslimit), size_t(memlimit)) != 0) return fail();
    // The text can be shorter than the buffer, so its length is found from the terminating zero.
    return vorn_string_from_text(hash);
}

// False means a wrong password or an unreadable hash, but also that an argument was refused or the
// warning's handler threw; in those cases an exception is pending.
bool pwhash_str_verify(vorn_string* hash, bytes password)
{
    return !refuse(password.size() >= UINT32_MAX, 2, too_long) && goes_on_with(password)
        && crypto_pwhash_str_verify(hash->val, password.data(), password.size()) == 0;
}

// `password` is handed to libsodium as the stored hash, not as a password. The library answers -1
// for a text it cannot read, and through the test for nonzero such a text also counts as needing a
// rehash.
bool pwhash_str_needs_rehash(vorn_string* password, int64_t opslimit, int64_t memlimit)
{
    return crypto_pwhash_str_needs_rehash(password->val, uint64_t(opslimit), size_t(memlimit)) != 0;
}

// --- scrypt

constexpr int64_t least_operations = crypto_pwhash_scryptsalsa208sha256_OPSLIMIT_INTERACTIVE,
                  least_memory = crypto_pwhash_scryptsalsa208sha256_MEMLIMIT_INTERACTIVE;

// Works like pwhash(), but the operations have a lower bound too: both limits must reach
// libsodium's interactive settings.
vorn_string* scrypt(int64_t length, bytes password, bytes salt, int64_t opslimit, int64_t memlimit)
{
    constexpr int64_t longest = 137438953440;
    // An opslimit of 0 fails the first test and is told to be greater than 0; an opslimit of 1
    // passes that one and is stopped by is_below(), which names the real minimum.
    if (refuse(length < 1 || length > longest, 1, not_positive) || refuse(opslimit <= 0, 4, not_positive) || refuse(memlimit <= 0, 5, not_positive)
        || !goes_on_with(password) || !has_length(salt, 3, PWHASH_SCRYPTSALSA208SHA256_SALTBYTES) || is_below(opslimit, least_operations, 4)
        || is_below(memlimit, least_memory, 5))
        return nullptr;
    vorn_string* key = room(size_t(length));
    const int status = crypto_pwhash_scryptsalsa208sha256(
        start(key), key->len, password.data(), password.size(), start(salt), uint64_t(opslimit), size_t(memlimit));
    return status == 0 ? key : fail(key);
}

vorn_string* scrypt_str(bytes password, int64_t opslimit, int64_t memlimit)
{
    if (refuse(opslimit <= 0, 2, not_positive) || refuse(memlimit <= 0, 3, not_positive) || !goes_on_with(password)
        || is_below(opslimit, least_operations, 2) || is_below(memlimit, least_memory, 3))
        return nullptr;
    char hash[crypto_pwhash_scryptsalsa208sha256_STRBYTES] = {};
    if (crypto_pwhash_scryptsalsa208sha256_str(hash, password.data(), password.size(), uint64_t(opslimit), size_t(memlimit)) != 0) return fail();
    // Unlike the Argon2 text, this one has a fixed length, the buffer without its terminating
    // zero. scrypt_str_verify() relies on the same length.
    return vorn_string_init(hash, sizeof hash - 1, false);
}

bool scrypt_str_verify(vorn_string* hash, bytes password)
{
    if (!goes_on_with(password)) return false;
    // Tested first, since the library gets only a pointer and expects a text of exactly this size,
    // 101 characters. Another length earns a warning and false, not an exception.
    if (hash->len == crypto_pwhash_scryptsalsa208sha256_STRBYTES - 1)
        return crypto_pwhash_scryptsalsa208sha256_str_verify(hash->val, password.data(), password.size()) == 0;
    vorn_error(E_WARNING, "wrong size for the hashed password");
    return false;
}

// --- For password_hash()

/// Memory in KiB, time in passes. False after throwing.
bool read_options(vorn_array* options, argon2_parameters* parameters)
{
    // The assignments inside the conditions store each option as it is tested, and the first bad
    // one ends the chain. What the options leave out keeps its default. `threads` is tested but
    // not stored, as libsodium computes with one thread.
    const char* fault = nullptr;
    *parameters = argon2_defaults;
    if ((parameters->memory_cost = password_option(options, "memory_cost", parameters->memory_cost)) < 8 || parameters->memory_cost > UINT32_MAX)
        fault = "Memory cost is outside of allowed memory range";
    else if ((parameters->time_cost = password_option(options, "time_cost", parameters->time_cost)) < 1 || parameters->time_cost > UINT32_MAX)
        fault = "Time cost is outside of allowed time range";
    else if (password_option(options, "threads", 1) != 1)
        fault = "A thread value other than 1 is not supported by this implementation";
    if (fault) vorn_value_error("%s", fault);
    return !fault;
}

// The algorithm is a template argument because the table of callbacks has no place to pass it:
// each instance is a function of its own. Returns null after throwing.
template <int Algorithm> vorn_string* argon2_hash(const vorn_string* password, vorn_array* options)
{
    argon2_parameters parameters;
    char hash[crypto_pwhash_STRBYTES] = {};
    if (password->len >= UINT32_MAX)
        vorn_value_error("Password is too long");
    else if (read_options(options, &parameters)) {
        // memory_cost is in KiB and libsodium wants bytes, so 65536 becomes 67108864. The cast
        // comes before the multiplication so that it is done in size_t.
        if (crypto_pwhash_str_alg(
                hash, password->val, password->len, uint64_t(parameters.time_cost), size_t(parameters.memory_cost) * 1024, Algorithm)
            == 0)
            return vorn_string_from_text(hash);
        vorn_value_error("Unexpected failure hashing password");
    }
    return nullptr;
}

// One function serves both algorithms, because libsodium recognises them by the prefix of the
// hash. Too long input is simply no match; nothing is thrown.
bool argon2_verify(const vorn_string* password, const vorn_string* hash)
{
    return password->len < UINT32_MAX && hash->len < UINT32_MAX && crypto_pwhash_str_verify(hash->val, password->val, password->len) == 0;
}

// Bad options have thrown in read_options() already; true is then only a filler. The costs are
// scaled as in argon2_hash(), or fresh hashes would seem outdated.
bool argon2_needs_rehash(const vorn_string* hash, vorn_array* options)
{
    argon2_parameters parameters;
    return !read_options(options, &parameters)
        || crypto_pwhash_str_needs_rehash(hash->val, uint64_t(parameters.time_cost), size_t(parameters.memory_cost) * 1024) != 0;
}

// The array is touched only after the hash has been read, so with -1 it is left as it was.
int argon2_get_info(qval* array, const vorn_string* hash)
{
    argon2_parameters parameters = argon2_defaults;
    if (!hash || !parameters.read(hash)) return -1;
    parameters.add_to(array);
    return 0;
}

template <int Algorithm> constexpr qel_password_algo algo(const char* name)
{
    return { name, argon2_hash<Algorithm>, argon2_verify, argon2_needs_rehash, argon2_get_info, nullptr };
}
// Registration passes the addresses of these two, so they must live as long as the program.
constexpr qel_password_algo argon2i = algo<crypto_pwhash_ALG_ARGON2I13>("argon2i"), argon2id = algo<crypto_pwhash_ALG_ARGON2ID13>("argon2id");

// The costs come from argon2_defaults, the same values read_options() starts from, so scripts see
// what is really used.
constexpr constant_row constants[] = {
    { "PASSWORD_ARGON2I", "argon2i" },
    { "PASSWORD_ARGON2ID", "argon2id" },
    { "PASSWORD_ARGON2_DEFAULT_MEMORY_COST", argon2_defaults.memory_cost },
    { "PASSWORD_ARGON2_DEFAULT_TIME_COST", argon2_defaults.time_cost },
    { "PASSWORD_ARGON2_DEFAULT_THREADS", argon2_defaults.threads },
    { "PASSWORD_ARGON2_PROVIDER", "sodium" },
};

} // namespace

// Returns 0 when argon2i is already registered: then neither the algorithms nor the constants of
// this module are added, and PASSWORD_ARGON2_PROVIDER is not set from here. -1 means that a
// registration failed.
int register_argon2(int module_number)
{
    vorn_string* name = vorn_string_init("argon2i", strlen("argon2i"), true);
    const bool exists = qel_password_algo_find(name);
    // Released before the early return, so that both ways out give the name back.
    vorn_string_release(name);
    if (exists) return 0;
    if (qel_password_algo_register("argon2i", &argon2i) != 0 || qel_password_algo_register("argon2id", &argon2id) != 0) return -1;
    register_constants(constants, module_number);
    return 0;
}

constexpr vorn_function_entry password_functions[] = {
    secret<"sodium_crypto_pwhash(int $length, string $password, string $salt, int $opslimit, int $memlimit, "
           "int $algo = SODIUM_CRYPTO_PWHASH_ALG_DEFAULT): string",
        pwhash>,
    secret<"sodium_crypto_pwhash_str(string $password, int $opslimit, int $memlimit): string", pwhash_str>,
    secret<"sodium_crypto_pwhash_str_verify(string $hash, string $password): bool", pwhash_str_verify>,
    fn<"sodium_crypto_pwhash_str_needs_rehash(string $password, int $opslimit, int $memlimit): bool", pwhash_str_needs_rehash>,
    secret<"sodium_crypto_pwhash_scryptsalsa208sha256(int $length, string $password, string $salt, int $opslimit, int $memlimit): string", scrypt>,
    secret<"sodium_crypto_pwhash_scryptsalsa208sha256_str(string $password, int $opslimit, int $memlimit): string", scrypt_str>,
    secret<"sodium_crypto_pwhash_scryptsalsa208sha256_str_verify(string $hash, string $password): bool", scrypt_str_verify>,
    {},
};

} // namespace sodium
