/* Upper and lower case in the script's locale. */
#include "Vorn/api/function.h"
#include "Vorn/base/convert.h"
#include "ext/standard/basic_globals.h"
#include "ext/standard/strings/characters.h"
#include "ext/standard/strings/strings.h"

using namespace characters;

namespace {

char* map(char* bytes, size_t length, const unsigned char* table)
{
    for (size_t i = 0; i < length; i++) bytes[i] = char(table[static_cast<unsigned char>(bytes[i])]);
    return bytes;
}

/// A copy that begins where a byte of the given kind shows that something changes.
vorn_string* mapped(vorn_string* string, uint8_t changing, const unsigned char* table)
{
    size_t same = 0;
    while (same < string->len && !is(string->val[same], changing)) same++;
    if (same == string->len) return vorn_string_hold(string);
    if (string->len == 1) return vorn_one_char_string[table[static_cast<unsigned char>(string->val[0])]];
    vorn_string* result = vorn_string_init(string->val, string->len, false);
    map(result->val + same, result->len - same, table);
    return result;
}

vorn_string* with_first(vorn_string* string, const unsigned char* table)
{
    if (!string->len) return vorn_empty_string;
    const char first = char(table[static_cast<unsigned char>(string->val[0])]);
    if (first == string->val[0]) return vorn_string_hold(string);
    vorn_string* result = vorn_string_init(string->val, string->len, false);
    result->val[0] = first;
    return result;
}
vorn_string* ucfirst(vorn_string* string) { return with_first(string, current.upper); }
vorn_string* lcfirst(vorn_string* string) { return with_first(string, current.lower); }

vorn_string* ucwords(vorn_string* string, std::string_view separators)
{
    if (!string->len) return vorn_empty_string;
    byte_set is_separator;
    qel_charmask(separators.data(), separators.size(), &is_separator);
    vorn_string* result = vorn_string_init(string->val, string->len, false);
    result->val[0] = to_upper(result->val[0]);
    // A separator that is a small letter can have become a capital, which is none.
    for (size_t i = 1; i < result->len; i++)
        if (is_separator[result->val[i - 1]]) result->val[i] = to_upper(result->val[i]);
    return result;
}

} // namespace

char* qel_strtoupper(char* bytes, size_t length)
{
    if (basic_globals.ctype_locale_name) return map(bytes, length, current.upper);
    vorn_str_toupper(bytes, length);
    return bytes;
}
char* qel_strtolower(char* bytes, size_t length)
{
    if (basic_globals.ctype_locale_name) return map(bytes, length, current.lower);
    vorn_str_tolower(bytes, length);
    return bytes;
}
vorn_string* qel_string_toupper(vorn_string* string)
{
    // One byte needs no new string.
    return basic_globals.ctype_locale_name || string->len == 1 ? mapped(string, lower_case, current.upper) : vorn_string_toupper(string);
}
vorn_string* qel_string_tolower(vorn_string* string)
{
    return basic_globals.ctype_locale_name ? mapped(string, upper_case, current.lower) : vorn_string_tolower(string);
}

extern constexpr vorn_function_entry case_functions[] = {
    fn<"strtoupper(string $string): string", qel_string_toupper>,
    fn<"strtolower(string $string): string", qel_string_tolower>,
    fn<"ucfirst(string $string): string", ucfirst>,
    fn<"lcfirst(string $string): string", lcfirst>,
    fn<"ucwords(string $string, string $separators = \" \\t\\r\\n\\f\\v\"): string", ucwords>,
    {},
};
