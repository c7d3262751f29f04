/* The script's locale. It is the C library's, one for the whole process: the end of the request puts "C" back. */
#include <ctype.h>
#include <langinfo.h>
#include <limits.h>
#include <stdlib.h>

#include "Vorn/api/builders.h"
#include "Vorn/api/constants.h"
#include "Vorn/api/function.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/owned.h"
#include "ext/standard/basic_globals.h"
#include "ext/standard/strings/characters.h"
#include "ext/standard/strings/strings.h"
#include "main/errors.h"

namespace characters {

namespace {
constexpr tables of_c_locale = [] {
    tables result = {};
    for (int byte = 0; byte < 256; byte++) {
        const bool is_upper = byte >= 'A' && byte <= 'Z', is_lower = byte >= 'a' && byte <= 'z', is_digit = byte >= '0' && byte <= '9';
        result.upper[byte] = static_cast<unsigned char>(is_lower ? byte - 32 : byte);
        result.lower[byte] = static_cast<unsigned char>(is_upper ? byte + 32 : byte);
        uint8_t kinds = 0;
        if (is_upper) kinds |= letter | upper_case;
        if (is_lower) kinds |= letter | lower_case;
        if (is_digit) kinds |= digit;
        if (byte == ' ' || (byte >= '\t' && byte <= '\r')) kinds |= space;
        if (byte > ' ' && byte < 127 && !kinds) kinds |= punctuation;
        result.kinds[byte] = kinds;
    }
    return result;
}();
} // namespace

constinit tables current = of_c_locale;

void read_locale()
{
    if (MB_CUR_MAX > 1) { // No letter but those of ASCII is a single byte. Turkish ones have their partners elsewhere.
        current = of_c_locale;
        return;
    }
    for (int byte = 0; byte < 256; byte++) {
        current.upper[byte] = static_cast<unsigned char>(toupper(byte));
        current.lower[byte] = static_cast<unsigned char>(tolower(byte));
        current.kinds[byte] = uint8_t((isalpha(byte) ? letter : 0) | (isupper(byte) ? upper_case : 0) | (islower(byte) ? lower_case : 0)
            | (isdigit(byte) ? digit : 0) | (isspace(byte) ? space : 0) | (ispunct(byte) ? punctuation : 0));
    }
}

} // namespace characters

vorn_string* qel_try_setlocale(int64_t category, qval* locale)
{
    const string_ref wanted(qval_try_get_string_func(locale));
    if (!wanted) return nullptr;
    const bool is_query = vorn_string_equals_literal(wanted, "0");
    if (wanted->len >= 255) {
        qel_error_docref(nullptr, E_WARNING, "Specified locale name is too long");
        return nullptr;
    }
    const char* name = category == int(category) ? setlocale(int(category), is_query ? nullptr : wanted->val) : nullptr;
    vorn_string* result = nullptr;
    if (name) result = strcmp(name, wanted->val) == 0 ? vorn_string_hold(wanted) : vorn_string_init_fast(name, strlen(name));
    if (!name || is_query) return result;

    basic_globals.locale_was_changed = true;
    if (category == LC_CTYPE || category == LC_ALL) {
        if (basic_globals.ctype_locale_name) vorn_string_release(basic_globals.ctype_locale_name);
        basic_globals.ctype_locale_name = vorn_string_equals_literal(result, "C") || MB_CUR_MAX > 1 ? nullptr : vorn_string_hold(result);
        characters::read_locale();
    }
    return result;
}

int string_rshutdown(int, int)
{
    if (basic_globals.strtok_subject) vorn_string_release(basic_globals.strtok_subject);
    basic_globals.strtok_subject = nullptr;
    if (!basic_globals.locale_was_changed) return 0;
    setlocale(LC_ALL, "C");
    characters::read_locale();
    if (basic_globals.ctype_locale_name) vorn_string_release(basic_globals.ctype_locale_name);
    basic_globals.ctype_locale_name = nullptr;
    basic_globals.locale_was_changed = false;
    return 0;
}

struct lconv* localeconv_r(struct lconv* result)
{
    *result = *localeconv();
    return result;
}

namespace {

constexpr constant_row string_constants[] = {
    { "STR_PAD_LEFT", 0 },
    { "STR_PAD_RIGHT", 1 },
    { "STR_PAD_BOTH", 2 },
    { "PATHINFO_DIRNAME", 1 },
    { "PATHINFO_BASENAME", 2 },
    { "PATHINFO_EXTENSION", 4 },
    { "PATHINFO_FILENAME", 8 },
    { "PATHINFO_ALL", 15 },
    { "CHAR_MAX", CHAR_MAX },
    { "LC_CTYPE", LC_CTYPE },
    { "LC_NUMERIC", LC_NUMERIC },
    { "LC_TIME", LC_TIME },
    { "LC_COLLATE", LC_COLLATE },
    { "LC_MONETARY", LC_MONETARY },
    { "LC_ALL", LC_ALL },
    { "LC_MESSAGES", LC_MESSAGES },
};

#define ITEM(name)  \
    {               \
#name, name \
    }
constexpr constant_row locale_items[] = { ITEM(ABDAY_1), ITEM(ABDAY_2), ITEM(ABDAY_3), ITEM(ABDAY_4), ITEM(ABDAY_5), ITEM(ABDAY_6), ITEM(ABDAY_7),
    ITEM(DAY_1), ITEM(DAY_2), ITEM(DAY_3), ITEM(DAY_4), ITEM(DAY_5), ITEM(DAY_6), ITEM(DAY_7), ITEM(ABMON_1), ITEM(ABMON_2), ITEM(ABMON_3),
    ITEM(ABMON_4), ITEM(ABMON_5), ITEM(ABMON_6), ITEM(ABMON_7), ITEM(ABMON_8), ITEM(ABMON_9), ITEM(ABMON_10), ITEM(ABMON_11), ITEM(ABMON_12),
    ITEM(MON_1), ITEM(MON_2), ITEM(MON_3), ITEM(MON_4), ITEM(MON_5), ITEM(MON_6), ITEM(MON_7), ITEM(MON_8), ITEM(MON_9), ITEM(MON_10), ITEM(MON_11),
    ITEM(MON_12), ITEM(AM_STR), ITEM(PM_STR), ITEM(D_T_FMT), ITEM(D_FMT), ITEM(T_FMT), ITEM(T_FMT_AMPM), ITEM(ERA), ITEM(ERA_D_FMT), ITEM(ALT_DIGITS),
    ITEM(ERA_D_T_FMT), ITEM(ERA_T_FMT), ITEM(CRNCYSTR), ITEM(RADIXCHAR), ITEM(THOUSEP), ITEM(YESEXPR), ITEM(NOEXPR), ITEM(CODESET) };
#undef ITEM

const char* nl_langinfo_of_script(int64_t item)
{
    for (const constant_row& row : locale_items)
        if (row.i == item) return nl_langinfo(nl_item(item));
    qel_error_docref(nullptr, E_WARNING, "Item '%ld' is not valid", item);
    return nullptr;
}

/// The first of the candidates, which may stand in arrays, that can be set.
vorn_string* setlocale_of_script(int64_t category, qval* locales, std::span<qval> rest)
{
    vorn_string* name = nullptr;
    auto accepts = [&](qval* candidate) {
        if (candidate->type != QVAL_TYPE_ARRAY) return (name = qel_try_setlocale(category, candidate)) || executor_globals.exception;
        for (auto [h, key, value] : followed_elements(candidate->arr))
            if ((name = qel_try_setlocale(category, value)) || executor_globals.exception) return true;
        return false;
    };
    bool is_done = accepts(locales);
    for (size_t i = 0; i < rest.size() && !is_done; i++) is_done = accepts(&rest[i]);
    return name;
}

vorn_array* localeconv_of_script()
{
    static constexpr std::pair<const char*, char * lconv::*> texts[] = {
        { "decimal_point", &lconv::decimal_point },
        { "thousands_sep", &lconv::thousands_sep },
        { "int_curr_symbol", &lconv::int_curr_symbol },
        { "currency_symbol", &lconv::currency_symbol },
        { "mon_decimal_point", &lconv::mon_decimal_point },
        { "mon_thousands_sep", &lconv::mon_thousands_sep },
        { "positive_sign", &lconv::positive_sign },
        { "negative_sign", &lconv::negative_sign },
    };
    static constexpr std::pair<const char*, char lconv::*> numbers[] = {
        { "int_frac_digits", &lconv::int_frac_digits },
        { "frac_digits", &lconv::frac_digits },
        { "p_cs_precedes", &lconv::p_cs_precedes },
        { "p_sep_by_space", &lconv::p_sep_by_space },
        { "n_cs_precedes", &lconv::n_cs_precedes },
        { "n_sep_by_space", &lconv::n_sep_by_space },
        { "p_sign_posn", &lconv::p_sign_posn },
        { "n_sign_posn", &lconv::n_sign_posn },
    };
    static constexpr std::pair<const char*, char * lconv::*> lists[] = {
        { "grouping", &lconv::grouping },
        { "mon_grouping", &lconv::mon_grouping },
    };
    const lconv* conventions = localeconv();
    qval result;
    qval_set_new_array(&result, 24);
    for (auto [name, member] : texts) add_assoc_string(&result, name, conventions->*member);
    for (auto [name, member] : numbers) add_assoc_long(&result, name, conventions->*member);
    for (auto [name, member] : lists) {
        qval sizes;
        qval_set_new_array(&sizes, 8);
        for (const char* size = conventions->*member; *size; size++) add_next_index_long(&sizes, *size);
        add_assoc_qval(&result, name, &sizes);
    }
    return result.arr;
}

int64_t strcoll_of_script(vorn_string* string1, vorn_string* string2) { return strcoll(string1->val, string2->val); }

} // namespace

int string_minit(int, int module_number)
{
    register_constants(string_constants, module_number);
    return 0;
}
int nl_langinfo_minit(int, int module_number)
{
    register_constants(locale_items, module_number);
    return 0;
}

extern constexpr vorn_function_entry locale_functions[] = {
    fn<"setlocale(int $category, $locales, ...$rest): string|false", setlocale_of_script>,
    fn<"localeconv(): array", localeconv_of_script>,
    fn<"nl_langinfo(int $item): string|false", nl_langinfo_of_script>,
    fn<"strcoll(string $string1, string $string2): int", strcoll_of_script>,
    {},
};
