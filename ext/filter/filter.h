/* What the files of the "filter" module offer each other: the table of filters, and the way a filter is applied.

   A filter finds a string in the value and leaves its result there: the string, another value, or, when a check fails, what filter_fail
   makes of it. Every filter receives the whole flags word of the call. Filters can throw, and the callback filter runs script code. */
#pragma once

#include <optional>
#include <string_view>

#include "Vorn/base/hash.h"
#include "Vorn/base/owned.h"
#include "Vorn/base/string.h"
#include "ext/standard/strings/strings.h"

/* clang-format off */
/// name, value: all constants of the module in the order of their registration
#define FILTER_CONSTANTS(X)                                                                                                                  \
    X(INPUT_POST, 0) X(INPUT_GET, 1) X(INPUT_COOKIE, 2) X(INPUT_ENV, 4) X(INPUT_SERVER, 5) X(FILTER_FLAG_NONE, 0)                            \
    X(FILTER_REQUIRE_SCALAR, 0x2000000) X(FILTER_REQUIRE_ARRAY, 0x1000000) X(FILTER_FORCE_ARRAY, 0x4000000)                                  \
    X(FILTER_NULL_ON_FAILURE, 0x8000000) X(FILTER_VALIDATE_INT, 257) X(FILTER_VALIDATE_BOOLEAN, 258) X(FILTER_VALIDATE_BOOL, 258)            \
    X(FILTER_VALIDATE_FLOAT, 259) X(FILTER_VALIDATE_REGEXP, 272) X(FILTER_VALIDATE_DOMAIN, 277) X(FILTER_VALIDATE_URL, 273)                  \
    X(FILTER_VALIDATE_EMAIL, 274) X(FILTER_VALIDATE_IP, 275) X(FILTER_VALIDATE_MAC, 276) X(FILTER_DEFAULT, 516) X(FILTER_UNSAFE_RAW, 516)    \
    X(FILTER_SANITIZE_STRING, 513) X(FILTER_SANITIZE_STRIPPED, 513) X(FILTER_SANITIZE_ENCODED, 514) X(FILTER_SANITIZE_SPECIAL_CHARS, 515)    \
    X(FILTER_SANITIZE_FULL_SPECIAL_CHARS, 522) X(FILTER_SANITIZE_EMAIL, 517) X(FILTER_SANITIZE_URL, 518) X(FILTER_SANITIZE_NUMBER_INT, 519)  \
    X(FILTER_SANITIZE_NUMBER_FLOAT, 520) X(FILTER_SANITIZE_ADD_SLASHES, 523) X(FILTER_CALLBACK, 1024) X(FILTER_FLAG_ALLOW_OCTAL, 1)          \
    X(FILTER_FLAG_ALLOW_HEX, 2) X(FILTER_FLAG_STRIP_LOW, 4) X(FILTER_FLAG_STRIP_HIGH, 8) X(FILTER_FLAG_STRIP_BACKTICK, 512)                  \
    X(FILTER_FLAG_ENCODE_LOW, 16) X(FILTER_FLAG_ENCODE_HIGH, 32) X(FILTER_FLAG_ENCODE_AMP, 64) X(FILTER_FLAG_NO_ENCODE_QUOTES, 128)          \
    X(FILTER_FLAG_EMPTY_STRING_NULL, 256) X(FILTER_FLAG_ALLOW_FRACTION, 4096) X(FILTER_FLAG_ALLOW_THOUSAND, 8192)                            \
    X(FILTER_FLAG_ALLOW_SCIENTIFIC, 16384) X(FILTER_FLAG_PATH_REQUIRED, 0x40000) X(FILTER_FLAG_QUERY_REQUIRED, 0x80000)                      \
    X(FILTER_FLAG_IPV4, 0x100000) X(FILTER_FLAG_IPV6, 0x200000) X(FILTER_FLAG_NO_RES_RANGE, 0x400000) X(FILTER_FLAG_NO_PRIV_RANGE, 0x800000) \
    X(FILTER_FLAG_HOSTNAME, 0x100000) X(FILTER_FLAG_EMAIL_UNICODE, 0x100000)
/* clang-format on */
enum : int64_t {
#define FILTER_CONSTANT_VALUE(name, value) name = value,
    FILTER_CONSTANTS(FILTER_CONSTANT_VALUE)
#undef FILTER_CONSTANT_VALUE
};

/// `options`: the "options" entry of the call's definition, or null. An array, but for the callback filter whatever was given.
using filter_function = void(qval* value, int64_t flags, qval* options);
struct filter_entry {
    const char* name;
    int64_t id;
    filter_function* function;
};
constexpr int filter_count = 21;
/// In the order in which scripts see the names, and in which ids are searched.
extern const filter_entry filter_table[filter_count];

struct filter_globals_record {
    qval received[6]; // by source: the request's variables as they came, undefined until the first one
    int64_t default_filter;
    int64_t default_filter_flags;
};
extern filter_globals_record filter_globals;

// --- Applying filters (apply.cpp). All of these run script code.

/// To one value of any type but array.
void filter_apply(qval* value, int64_t filter, int64_t flags, qval* options);
/// What a script asks for: `definition` is an array, an integer or null, which stands for 0. With filter -1 the integer is the filter's id,
/// else the flags. `flags` counts when the definition has none.
void filter_call(qval* value, int64_t filter, qval* definition, int64_t flags);

/// The filter's id.
std::optional<int64_t> filter_id(std::string_view name);
/// False after a warning. Ids in the two ranges of filters pass, also where there is none: "unsafe_raw" stands in for it.
bool filter_is_known(int64_t id);

/// What a failed check leaves behind: null or false, as the flags say. The value stays as it is while an exception is pending.
void filter_fail(qval* value, int64_t flags);
/// Throws "f(): message"; the value stays as it is.
void filter_option_error(const char* message);

// --- Small helpers

/// Puts a new value, given away, in place of the old one.
inline void filter_replace(qval* value, const qval& result) { qval_replace(value, &result); }
inline void filter_replace(qval* value, vorn_string* string)
{
    qval result;
    qval_set_string(&result, string);
    qval_replace(value, &result);
}
inline void filter_replace(qval* value, bool answer)
{
    qval result;
    qval_set_bool(&result, answer);
    qval_replace(value, &result);
}
inline void filter_replace(qval* value, std::nullptr_t)
{
    qval result;
    qval_set_null(&result);
    qval_replace(value, &result);
}
/// The entry of a definition or of its options, references followed; null when there is none.
inline qval* filter_option(qval* options, std::string_view name)
{
    qval* entry = options && options->type == QVAL_TYPE_ARRAY ? vorn_hash_str_find(options->arr, name.data(), name.size()) : nullptr;
    return entry ? qval_deref(qval_follow_indirect(entry)) : nullptr;
}
/// A text among the options; anything else there counts as absent.
inline std::string_view filter_text_option(qval* options, std::string_view name, std::string_view absent)
{
    const qval* entry = filter_option(options, name);
    return entry && entry->type == QVAL_TYPE_STRING ? view(entry->str) : absent;
}

constexpr byte_set ascii_letters_and_digits = byte_set().add('a', 'z').add('A', 'Z').add('0', '9');
constexpr byte_set url_characters = byte_set(ascii_letters_and_digits).add("$-_.+!*'(),{}|\\^~[]`<>#%\";/?:@&=");

// --- The filters

extern filter_function filter_int, filter_boolean, filter_float, filter_validate_regexp, filter_validate_domain, filter_validate_url,
    filter_validate_email, filter_validate_ip, filter_validate_mac, filter_string, filter_encoded, filter_special_chars, filter_full_special_chars,
    filter_unsafe_raw, filter_email, filter_url, filter_number_int, filter_number_float, filter_add_slashes, filter_callback;

// --- The request's variables (input.cpp)

/// The variables of a source as they came, or null. Throws for what is no source.
vorn_array* filter_get_storage(int64_t source);
void filter_install_input_hooks();
void filter_forget_input();
