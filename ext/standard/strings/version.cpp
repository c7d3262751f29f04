/* The order of version numbers such as "5.2.0RC1" and "1.0-dev": numbers by value, and names by the stage of a release they stand for. */
#include <ctype.h>
#include <stdlib.h>
#include <string.h>

#include <string_view>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/function.h"
#include "Vorn/base/characters.h"
#include "ext/standard/strings/strings.h"

namespace {

constexpr int number_order = 4;

using ascii::is_digit;

/// Reads no further than the longest name: what follows the part can be long.
int order_of(const char* part)
{
    constexpr std::pair<std::string_view, int> stages[] = { { "dev", 0 }, { "alpha", 1 }, { "a", 1 }, { "beta", 2 }, { "b", 2 }, { "RC", 3 },
        { "rc", 3 }, { "#", number_order }, { "pl", 5 }, { "p", 5 } };
    if (is_digit(*part)) return number_order;
    for (const auto& [name, order] : stages)
        if (strncmp(part, name.data(), name.size()) == 0) return order;
    return -1;
}

template <typename T> int sign_of_difference(T a, T b) { return (a > b) - (a < b); }

int compare_parts(const char* a, const char* b)
{
    if (is_digit(*a) && is_digit(*b)) return sign_of_difference(strtol(a, nullptr, 10), strtol(b, nullptr, 10));
    return sign_of_difference(order_of(a), order_of(b));
}

/// Behind the next dot; null at the end.
const char* next_part(const char* part)
{
    const char* dot = strchr(part, '.');
    return dot ? dot + 1 : nullptr;
}

/// What is left when the other version has ended: a number makes it the greater one, a name decides by its stage.
int sign_of_rest(const char* rest)
{
    int sign = 0;
    for (; rest && !sign; rest = next_part(rest)) sign = is_digit(*rest) ? 1 : sign_of_difference(order_of(rest), number_order);
    return sign;
}

} // namespace

char* qel_canonicalize_version(const char* version)
{
    const size_t length = strlen(version);
    auto result = static_cast<char*>(_safe_emalloc(length, 2, 1));
    char* to = result;
    if (length) *to++ = *version;
    for (size_t i = 1; i < length; i++) {
        const char c = version[i], before = version[i - 1];
        const bool is_separator = !isalnum(static_cast<unsigned char>(c));
        const bool changes_kind = is_digit(before) != is_digit(c) && before != '.';
        if ((is_separator || changes_kind) && to[-1] != '.') *to++ = '.';
        if (!is_separator || (changes_kind && c != '.' && !strchr("-_+", c))) *to++ = c;
    }
    *to = 0;
    return result;
}

int qel_version_compare(const char* first, const char* second)
{
    if (!*first || !*second) return (*first != 0) - (*second != 0);
    char* const a = *first == '#' ? _estrdup(first) : qel_canonicalize_version(first);
    char* const b = *second == '#' ? _estrdup(second) : qel_canonicalize_version(second);
    const char *left = a, *right = b;
    int result = 0;
    while (left && right && !result) {
        result = compare_parts(left, right);
        left = next_part(left);
        right = next_part(right);
    }
    if (!result && left) result = sign_of_rest(left);
    if (!result && right) result = -sign_of_rest(right);
    _efree(a);
    _efree(b);
    return result;
}

namespace {

void version_compare(vorn_string* first, vorn_string* second, vorn_string* wanted, qval* return_value)
{
    const int order = qel_version_compare(first->val, second->val);
    if (!wanted) {
        qval_set_int(return_value, order);
        return;
    }
    constexpr struct {
        const char* name;
        bool below, equal, above; // when it holds
    } operators[] = {
        { "<", true, false, false },
        { "lt", true, false, false },
        { "<=", true, true, false },
        { "le", true, true, false },
        { ">", false, false, true },
        { "gt", false, false, true },
        { ">=", false, true, true },
        { "ge", false, true, true },
        { "==", false, true, false },
        { "=", false, true, false },
        { "eq", false, true, false },
        { "!=", true, false, true },
        { "<>", true, false, true },
        { "ne", true, false, true },
    };
    // The beginning of a name is enough.
    for (const auto& row : operators)
        if (strncmp(row.name, wanted->val, wanted->len) == 0) {
            qval_set_bool(return_value, order < 0 ? row.below : order > 0 ? row.above : row.equal);
            return;
        }
    vorn_argument_value_error(3, "must be a valid comparison operator");
}

} // namespace

extern constexpr vorn_function_entry version_functions[] = {
    fn<"version_compare(string $version1, string $version2, ?string $operator = null): int|bool", version_compare>,
    {},
};
