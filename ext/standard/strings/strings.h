/* The string functions that other modules use. Bytes count, not characters; results that are strings belong to the caller, and are the
   argument itself, held once more, when nothing changed. */
#pragma once

#include <locale.h>
#ifdef __cplusplus
#include <string_view>
#endif

#include "Vorn/base/hash.h"
#include "Vorn/base/operators.h"
#include "Vorn/base/string.h"
#include "main/services.h"

/* --- Ends, pieces */
VORN_API void qel_explode(const vorn_string* separator, vorn_string* string, qval* result, int64_t limit); /* limit > 1 */
VORN_API void qel_explode_negative_limit(const vorn_string* separator, vorn_string* string, qval* result, int64_t limit);
VORN_API void qel_implode(const vorn_string* glue, vorn_array* pieces, qval* result); /* can run script code */

/* --- Letter case, in the script's locale. The first two change the bytes in place. */
VORN_API char* qel_strtoupper(char* bytes, size_t length);
VORN_API char* qel_strtolower(char* bytes, size_t length);
VORN_API vorn_string* qel_string_toupper(vorn_string* string);
VORN_API vorn_string* qel_string_tolower(vorn_string* string);

/* --- Path names */
VORN_API size_t qel_dirname(char* path, size_t length); /* in place */

/* --- Searching */
/* Lower-cases both buffers in place. */
VORN_API char* qel_stristr(char* haystack, char* needle, size_t haystack_length, size_t needle_length);
VORN_API size_t qel_strspn(const char* bytes, const char* list, const char* end, const char* list_end);
VORN_API size_t qel_strcspn(const char* bytes, const char* list, const char* end, const char* list_end);

/* --- Replacing. Counters may be null. */
VORN_API char* qel_strtr(char* bytes, size_t length, const char* from, const char* to, size_t pairs); /* in place */
VORN_API vorn_string* qel_str_to_str(
    const char* haystack, size_t length, const char* needle, size_t needle_length, const char* replacement, size_t replacement_length);
VORN_API vorn_string* qel_replace_byte(
    vorn_string* subject, char byte, const char* replacement, size_t replacement_length, bool case_sensitive, int64_t* count);
/* The needle has two bytes or more. */
VORN_API vorn_string* qel_replace_substring(
    vorn_string* subject, const char* needle, size_t needle_length, const char* replacement, size_t replacement_length, int64_t* count);
VORN_API vorn_string* qel_replace_substring_ci(
    vorn_string* subject, const char* lower_case_subject, vorn_string* needle, const char* replacement, size_t replacement_length, int64_t* count);

/* --- Tags. In place, with a NUL behind the result; the new length. `allowed`: "<a><b>", or null. With `allow_tag_spaces` a "<" begins a tag
   also in front of a blank. */
VORN_API size_t qel_strip_tags_ex(char* buffer, size_t length, const char* allowed, size_t allowed_length, bool allow_tag_spaces);
VORN_API size_t qel_strip_tags(char* buffer, size_t length, const char* allowed, size_t allowed_length);

/* --- Backslashes */
VORN_API vorn_string* qel_addslashes(vorn_string* string); /* null gives the empty string */
VORN_API void qel_stripslashes(vorn_string* string); /* in place, like the next but two */
/* Other names that modules know them by. */
VORN_API vorn_string* qel_addslashes_default(vorn_string* string);
VORN_API vorn_string* qel_addslashes_sse42(vorn_string* string);
VORN_API void qel_stripslashes_default(vorn_string* string) __attribute__((nothrow));
VORN_API void qel_stripslashes_sse42(vorn_string* string) __attribute__((nothrow));
VORN_API vorn_string* qel_addcslashes_str(const char* bytes, size_t length, const char* characters, size_t characters_length);
VORN_API vorn_string* qel_addcslashes(vorn_string* string, const char* characters, size_t characters_length);
VORN_API void qel_stripcslashes(vorn_string* string);

/* --- Natural order: "img2" before "img10". -1, 0 or 1. */
VORN_API int strnatcmp_ex(const char* a, size_t a_length, const char* b, size_t b_length, int fold_case);
VORN_API int string_natural_compare_function_ex(qval* result, qval* a, qval* b, bool fold_case);
VORN_API int string_natural_compare_function(qval* result, qval* a, qval* b);
VORN_API int string_natural_case_compare_function(qval* result, qval* a, qval* b);
VORN_API size_t qel_similar_char(const char* a, size_t a_length, const char* b, size_t b_length);

/* --- Query strings */
/* Appends the elements of an array, or the properties of an object that the running code may see, as a query string: prefix, key, suffix,
   "=", value. Integer keys have the number prefix in front. `separator` null: that of the configuration. 0. */
enum { QEL_QUERY_RFC1738 = 1, QEL_QUERY_RFC3986 = 2 };
VORN_API int qel_url_encode_hash_ex(vorn_array* table, struct smart_str* builder, const char* number_prefix, size_t number_prefix_length,
    const char* key_prefix, size_t key_prefix_length, const char* key_suffix, size_t key_suffix_length, vorn_object* object, const char* separator,
    int encoding);

/* --- Versions: -1, 0 or 1; and a version's parts with dots between them, in request memory */
VORN_API int qel_version_compare(const char* first, const char* second);
VORN_API char* qel_canonicalize_version(const char* version);

/* --- Locale */
/* The name that is in force then; null when there is no such locale. */
VORN_API vorn_string* qel_try_setlocale(int64_t category, qval* locale);
VORN_API struct lconv* localeconv_r(struct lconv* result);

#ifdef __cplusplus
/// Equal but for ASCII letter case.
inline bool equal_ci(std::string_view a, std::string_view b)
{
    return a.size() == b.size() && vorn_binary_strcasecmp(a.data(), a.size(), b.data(), b.size()) == 0;
}

/// One flag for each byte.
struct byte_set {
    bool has[256] = {};
    constexpr bool operator[](char byte) const { return has[(unsigned char)byte]; }
    constexpr byte_set& add(std::string_view bytes)
    {
        for (char byte : bytes) has[(unsigned char)byte] = true;
        return *this;
    }
    constexpr byte_set& add(int first, int last)
    {
        for (; first <= last; first++) has[first] = true;
        return *this;
    }
};
/// Reads a list of characters such as "a..z_" into the set. False after a warning about a range; what could be read is set.
bool qel_charmask(const char* list, size_t length, byte_set* set);

/// Hooks for the module.
int string_minit(int type, int module_number);
int nl_langinfo_minit(int type, int module_number);
int string_rshutdown(int type, int module_number);
#endif
