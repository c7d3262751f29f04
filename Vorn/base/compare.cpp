/* Comparison: any two values by the loose rules, strict identity, byte strings, and the class test behind instanceof.

   The three-way result for NaN is 1 whichever side it stands on. */
#include <ctype.h>
#include <stdlib.h>
#include <string.h>

#include <algorithm>
#include <utility>

#include "Vorn/base/errors.h"
#include "Vorn/base/nesting.h"
#include "Vorn/base/operators.h"
#include "Vorn/base/plain_numbers.h"

namespace {

template <class Number> int order(Number a, Number b) { return a == b ? 0 : a < b ? -1 : 1; }
int sign(int result) { return (result > 0) - (result < 0); }

int compare_bytes(const vorn_string* a, const vorn_string* b) { return sign(vorn_binary_strcmp(a->val, a->len, b->val, b->len)); }

/// A number against a string: as numbers when the string is one, else the number's text against the string.
template <class Number> int compare_to_string(Number number, const vorn_string* string, vorn_string* (*print)(Number))
{
    int64_t integer;
    double value;
    switch (vorn_numeric_string(string->val, string->len, &integer, &value, false, nullptr)) {
    case QVAL_TYPE_LONG: return order(number, static_cast<Number>(integer));
    case QVAL_TYPE_DOUBLE: return order(static_cast<double>(number), value);
    }
    vorn_string* text = print(number);
    int result = compare_bytes(text, string);
    vorn_string_release(text);
    return result;
}
vorn_string* print_double(double number)
{
    qval cell;
    qval_set_double(&cell, number);
    vorn_locale_sprintf_double(&cell);
    return cell.str;
}
int compare_int_to_string(int64_t number, const vorn_string* string) { return compare_to_string(number, string, vorn_long_to_str); }
int compare_double_to_string(double number, const vorn_string* string)
{
    return std::isnan(number) ? 1 : compare_to_string(number, string, print_double);
}

/// Leaves it to the object that is one of the operands. Both are held: a __toString may take the variables away that they come from.
int compare_with_object(const vorn_object* object, const qval* a, const qval* b)
{
    vorn_check_nesting();
    qval first, second;
    qval_copy(&first, a);
    qval_copy(&second, b);
    int result = object->handlers->compare(&first, &second);
    qval_release_plain(&first);
    qval_release_plain(&second);
    return result;
}

/// Two values of which one at least is an object, a resource, or an array that meets none.
[[gnu::noinline]] int compare_mixed(qval* a, qval* b)
{
    if (a->type == QVAL_TYPE_OBJECT && b->type == QVAL_TYPE_OBJECT && a->obj == b->obj) return 0;
    if (a->type == QVAL_TYPE_OBJECT) return compare_with_object(a->obj, a, b);
    if (b->type == QVAL_TYPE_OBJECT) return compare_with_object(b->obj, a, b);
    if (a->type <= QVAL_TYPE_TRUE || b->type <= QVAL_TYPE_TRUE) return order<int>(qval_is_true(a), qval_is_true(b));
    if (a->type == QVAL_TYPE_ARRAY || b->type == QVAL_TYPE_ARRAY) return a->type == QVAL_TYPE_ARRAY ? 1 : -1;
    return numeric_compare_function(a, b); // a resource counts as its number
}

/// Both strings as numbers; false when they compare as text.
bool compare_as_numbers(const vorn_string* a, const vorn_string* b, int* result)
{
    int64_t integer_a, integer_b;
    double a_value, b_value;
    int overflow_a, overflow_b;
    if (*a->val > '9' || *b->val > '9') return false;
    uint8_t type_a = _is_numeric_string_ex(a->val, a->len, &integer_a, &a_value, false, &overflow_a, nullptr);
    if (!type_a) return false;
    uint8_t type_b = _is_numeric_string_ex(b->val, b->len, &integer_b, &b_value, false, &overflow_b, nullptr);
    if (!type_b) return false;
    if (type_a == QVAL_TYPE_LONG && type_b == QVAL_TYPE_LONG) {
        *result = order(integer_a, integer_b);
        return true;
    }
    if (type_a == QVAL_TYPE_LONG) {
        *result = overflow_b ? -overflow_b : order(static_cast<double>(integer_a), b_value);
        return true;
    }
    if (type_b == QVAL_TYPE_LONG) {
        *result = overflow_a ? overflow_a : order(a_value, static_cast<double>(integer_b));
        return true;
    }
    // Equal only because both left the range of exact doubles: the digits decide.
    if (a_value == b_value && ((overflow_a && overflow_a == overflow_b) || std::isinf(a_value))) return false;
    *result = order(a_value, b_value);
    return true;
}
} // namespace

int vorni_smart_strcmp(vorn_string* first, vorn_string* second)
{
    int result;
    return compare_as_numbers(first, second, &result) ? result : compare_bytes(first, second);
}
bool vorni_smart_streq(vorn_string* first, vorn_string* second)
{
    int result;
    return compare_as_numbers(first, second, &result) ? result == 0 : vorn_string_equals(first, second);
}

int vorn_compare(qval* first, qval* second)
{
    using operators::pair;
    first = qval_deref(first);
    second = qval_deref(second);
    switch (pair(first, second)) {
    case operators::int_int: return order(first->lval, second->lval);
    case operators::int_double: return order(static_cast<double>(first->lval), second->dval);
    case operators::double_int: return order(first->dval, static_cast<double>(second->lval));
    case operators::double_double: return order(first->dval, second->dval);
    case pair(QVAL_TYPE_STRING, QVAL_TYPE_STRING): return first->str == second->str ? 0 : vorni_smart_strcmp(first->str, second->str);
    case pair(QVAL_TYPE_ARRAY, QVAL_TYPE_ARRAY): return vorn_compare_symbol_tables(first->arr, second->arr);
    case pair(QVAL_TYPE_NULL, QVAL_TYPE_STRING): return second->str->len ? -1 : 0;
    case pair(QVAL_TYPE_STRING, QVAL_TYPE_NULL): return first->str->len ? 1 : 0;
    case pair(QVAL_TYPE_NULL, QVAL_TYPE_OBJECT): return -1;
    case pair(QVAL_TYPE_OBJECT, QVAL_TYPE_NULL): return 1;
    case pair(QVAL_TYPE_LONG, QVAL_TYPE_STRING): return compare_int_to_string(first->lval, second->str);
    case pair(QVAL_TYPE_STRING, QVAL_TYPE_LONG): return -compare_int_to_string(second->lval, first->str);
    case pair(QVAL_TYPE_DOUBLE, QVAL_TYPE_STRING): return compare_double_to_string(first->dval, second->str);
    case pair(QVAL_TYPE_STRING, QVAL_TYPE_DOUBLE): return std::isnan(second->dval) ? 1 : -compare_double_to_string(second->dval, first->str);
    default: return compare_mixed(first, second);
    }
}

int compare_function(qval* result, qval* first, qval* second)
{
    qval_set_int(result, vorn_compare(first, second));
    return 0;
}

namespace {

template <class Relation> int relation_function(qval* result, qval* first, qval* second)
{
    qval_set_bool(result, Relation::order(vorn_compare(first, second)));
    return 0;
}
} // namespace

int is_equal_function(qval* result, qval* first, qval* second) { return relation_function<operators::equal>(result, first, second); }
int is_not_equal_function(qval* result, qval* first, qval* second) { return relation_function<operators::not_equal>(result, first, second); }
int is_smaller_function(qval* result, qval* first, qval* second) { return relation_function<operators::smaller>(result, first, second); }
int is_smaller_or_equal_function(qval* result, qval* first, qval* second)
{
    return relation_function<operators::smaller_or_equal>(result, first, second);
}

int vorn_compare_hash_values(qval* first, qval* second) { return vorn_compare(first, second); }
int vorn_compare_symbol_tables(vorn_array* first, vorn_array* second)
{
    return first == second ? 0 : vorn_hash_compare(first, second, vorn_compare_hash_values, false);
}
int vorn_compare_arrays(qval* first, qval* second) { return vorn_compare_symbol_tables(first->arr, second->arr); }
int vorn_compare_objects(qval* first, qval* second)
{
    if (first->obj == second->obj) return 0;
    auto compare = first->obj->handlers->compare;
    return compare ? compare(first, second) : 1;
}
int numeric_compare_function(qval* first, qval* second)
{
    double a = qval_get_double(first), b = qval_get_double(second);
    return order(a, b);
}

// --- Identity

namespace {

int differ(qval* first, qval* second)
{
    first = qval_deref(first);
    second = qval_deref(second);
    return !vorn_is_identical(first, second);
}
} // namespace

bool vorn_is_identical(qval* first, qval* second)
{
    if (first->type != second->type) return false;
    switch (first->type) {
    case QVAL_TYPE_NULL:
    case QVAL_TYPE_FALSE:
    case QVAL_TYPE_TRUE: return true;
    case QVAL_TYPE_LONG:
    case QVAL_TYPE_OBJECT:
    case QVAL_TYPE_RESOURCE: return first->value == second->value;
    case QVAL_TYPE_DOUBLE: return first->dval == second->dval;
    case QVAL_TYPE_STRING: return vorn_string_equals(first->str, second->str);
    case QVAL_TYPE_ARRAY: return first->arr == second->arr || vorn_hash_compare(first->arr, second->arr, differ, true) == 0;
    default: return false;
    }
}
int is_identical_function(qval* result, qval* first, qval* second)
{
    qval_set_bool(result, vorn_is_identical(first, second));
    return 0;
}
int is_not_identical_function(qval* result, qval* first, qval* second)
{
    qval_set_bool(result, !vorn_is_identical(first, second));
    return 0;
}

// --- Byte strings

namespace {

int length_difference(size_t first, size_t second)
{
    return static_cast<int>(std::clamp<int64_t>(static_cast<int64_t>(first - second), INT32_MIN, INT32_MAX));
}
/// `fold` maps a byte to what it counts as; nullptr compares the bytes themselves.
template <class Fold> int compare_folded(const char* first, size_t first_length, const char* second, size_t second_length, size_t limit, Fold fold)
{
    first_length = std::min(first_length, limit);
    second_length = std::min(second_length, limit);
    if (first != second) {
        size_t common = std::min(first_length, second_length);
        if constexpr (std::is_same_v<Fold, std::nullptr_t>) {
            if (int result = memcmp(first, second, common)) return result;
        } else {
            for (size_t i = 0; i < common; i++)
                if (int result = fold(static_cast<unsigned char>(first[i])) - fold(static_cast<unsigned char>(second[i]))) return result;
        }
    }
    return length_difference(first_length, second_length);
}
int fold_ascii(unsigned char byte) { return static_cast<unsigned char>(vorn_tolower_ascii(static_cast<char>(byte))); }
int fold_by_locale(unsigned char byte) { return tolower(byte); }
} // namespace

/* Names of headers, hosts, settings and wrappers are the same in every language. So the program and its libraries have these in place of the
   C library's, for which "FILE" is not "file" once a script has set a Turkish locale. */
extern "C" int strncasecmp(const char* first, const char* second, size_t limit) noexcept
{
    for (; limit; limit--, first++, second++) {
        const int difference = fold_ascii(static_cast<unsigned char>(*first)) - fold_ascii(static_cast<unsigned char>(*second));
        if (difference || !*first) return difference;
    }
    return 0;
}
extern "C" int strcasecmp(const char* first, const char* second) noexcept { return strncasecmp(first, second, SIZE_MAX); }

int vorn_binary_strcmp(const char* first, size_t first_length, const char* second, size_t second_length)
{
    return compare_folded(first, first_length, second, second_length, SIZE_MAX, nullptr);
}
int vorn_binary_strncmp(const char* first, size_t first_length, const char* second, size_t second_length, size_t limit)
{
    return compare_folded(first, first_length, second, second_length, limit, nullptr);
}
int vorn_binary_strcasecmp(const char* first, size_t first_length, const char* second, size_t second_length)
{
    return compare_folded(first, first_length, second, second_length, SIZE_MAX, fold_ascii);
}
int vorn_binary_strncasecmp(const char* first, size_t first_length, const char* second, size_t second_length, size_t limit)
{
    return compare_folded(first, first_length, second, second_length, limit, fold_ascii);
}
int vorn_binary_strcasecmp_l(const char* first, size_t first_length, const char* second, size_t second_length)
{
    return vorn_binary_strncasecmp_l(first, first_length, second, second_length, SIZE_MAX);
}
int vorn_binary_strncasecmp_l(const char* first, size_t first_length, const char* second, size_t second_length, size_t limit)
{
    // Where characters have several bytes, only letters of ASCII are single ones, also those whose partners lie elsewhere, as in Turkish.
    if (MB_CUR_MAX > 1) return compare_folded(first, first_length, second, second_length, limit, fold_ascii);
    return compare_folded(first, first_length, second, second_length, limit, fold_by_locale);
}

int vorn_binary_qval_strcmp(qval* first, qval* second)
{
    return vorn_binary_strcmp(first->str->val, first->str->len, second->str->val, second->str->len);
}
int vorn_binary_qval_strncmp(qval* first, qval* second, qval* limit)
{
    return vorn_binary_strncmp(first->str->val, first->str->len, second->str->val, second->str->len, static_cast<size_t>(limit->lval));
}
int vorn_binary_qval_strcasecmp(qval* first, qval* second)
{
    return vorn_binary_strcasecmp_l(first->str->val, first->str->len, second->str->val, second->str->len);
}
int vorn_binary_qval_strncasecmp(qval* first, qval* second, qval* limit)
{
    return vorn_binary_strncasecmp_l(first->str->val, first->str->len, second->str->val, second->str->len, static_cast<size_t>(limit->lval));
}

// --- Any two values as strings

namespace {

/// Both are held: turning the second one into a string can run script code, which may assign to a variable that the first one is from.
template <class Compare> int compare_strings_of(qval* first, qval* second, Compare compare)
{
    vorn_string *a = qval_get_string(first), *b = qval_get_string(second);
    int result = compare(a, b);
    vorn_string_release(a);
    vorn_string_release(b);
    return result;
}
} // namespace

int string_compare_function(qval* first, qval* second) { return string_compare_function_ex(first, second, false); }
int string_case_compare_function(qval* first, qval* second) { return string_compare_function_ex(first, second, true); }
int string_compare_function_ex(qval* first, qval* second, bool case_insensitive)
{
    auto compare = case_insensitive ? vorn_binary_strcasecmp_l : vorn_binary_strcmp;
    return compare_strings_of(first, second, [&](const vorn_string* a, const vorn_string* b) { return compare(a->val, a->len, b->val, b->len); });
}
int string_locale_compare_function(qval* first, qval* second)
{
    return compare_strings_of(first, second, [](const vorn_string* a, const vorn_string* b) { return strcoll(a->val, b->val); });
}

// --- Classes

bool vorn_class_implements_interface(const vorn_class_entry* ce, const vorn_class_entry* interface_ce)
{
    for (uint32_t i = 0; i < ce->num_interfaces; i++)
        if (ce->interfaces[i] == interface_ce) return true;
    return false;
}
bool instanceof_function_slow(const vorn_class_entry* ce, const vorn_class_entry* target)
{
    if (target->ce_flags & VORN_CLASS_INTERFACE) return vorn_class_implements_interface(ce, target);
    return vorn_is_descendant(ce->parent, target);
}
