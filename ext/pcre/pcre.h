/* Regular expressions: compiled patterns, and what is done with them.

   A pattern is written with delimiters and modifiers ("/a+/i"). Compiled, it stays in a cache, which drops entries that nobody uses: hold the
   entry around everything that you do with it.

       pcre_cache_entry* entry = pcre_get_compiled_regex_cache(pattern);
       if (!entry) return; // a warning has said why
       qel_pcre_pce_incref(entry);
       …
       qel_pcre_pce_decref(entry);

   C++ writes `const regex::pattern pattern(text);` instead.
   Warnings, callbacks and the release of old values run script code. How the last operation ended is in pcre_globals.error_code. */
#pragma once

#ifndef PCRE2_CODE_UNIT_WIDTH
#define PCRE2_CODE_UNIT_WIDTH 8
#endif
#include <pcre2.h>

#include "Vorn/api/module.h"

/* name, value, message */
#define QEL_PCRE_ERRORS(X)                                                                                    \
    X(NO_ERROR, 0, "No error")                                                                                \
    X(INTERNAL_ERROR, 1, "Internal error")                                                                    \
    X(BACKTRACK_LIMIT_ERROR, 2, "Backtrack limit exhausted")                                                  \
    X(RECURSION_LIMIT_ERROR, 3, "Recursion limit exhausted")                                                  \
    X(BAD_UTF8_ERROR, 4, "Malformed UTF-8 characters, possibly incorrectly encoded")                          \
    X(BAD_UTF8_OFFSET_ERROR, 5, "The offset did not correspond to the beginning of a valid UTF-8 code point") \
    X(JIT_STACKLIMIT_ERROR, 6, "JIT stack limit exhausted")
enum {
#define QEL_PCRE_ERROR_VALUE(name, value, message) PREG_##name = value,
    QEL_PCRE_ERRORS(QEL_PCRE_ERROR_VALUE)
#undef QEL_PCRE_ERROR_VALUE
};

enum {
    PREG_PATTERN_ORDER = 1,
    PREG_SET_ORDER = 2,
    PREG_OFFSET_CAPTURE = 256,
    PREG_UNMATCHED_AS_NULL = 512,
    PREG_SPLIT_NO_EMPTY = 1,
    PREG_SPLIT_DELIM_CAPTURE = 2,
    PREG_SPLIT_OFFSET_CAPTURE = 4,
    PREG_GREP_INVERT = 1,
};

enum { QEL_PCRE_HAS_JIT_CODE = 8 };
typedef struct pcre_cache_entry {
    pcre2_code* re;
    uint32_t preg_options; /* QEL_PCRE_HAS_JIT_CODE */
    uint32_t capture_count;
    uint32_t name_count;
    uint32_t compile_options; /* PCRE2_UTF is also set when the pattern itself asks for it */
    uint32_t refcount; /* of those who work with it; above 0 the cache keeps it */
    uint8_t moves_on_alone; /* see the walk in matching.cpp */
} pcre_cache_entry;

typedef struct pcre_globals_record {
    vorn_array compiled_cache; /* pattern => entry */
    int64_t backtrack_limit;
    int64_t recursion_limit;
    uint8_t jit;
    uint8_t cache_per_request;
    int32_t error_code;
    qval unset_null_pair; /* [null, -1] and ["", -1], made when first needed */
    qval unset_empty_pair;
    pcre2_general_context* request_context; /* allocates from the request heap */
} pcre_globals_record;
VORN_API pcre_globals_record pcre_globals;

/* --- Compiled patterns. Null after a warning. */
VORN_API pcre_cache_entry* pcre_get_compiled_regex_cache(vorn_string* regex);
VORN_API pcre_cache_entry* pcre_get_compiled_regex_cache_ex(vorn_string* regex, int locale_aware);
/* The outputs may be null. */
VORN_API pcre2_code* pcre_get_compiled_regex(vorn_string* regex, uint32_t* capture_count);
VORN_API pcre2_code* pcre_get_compiled_regex_ex(vorn_string* regex, uint32_t* capture_count, uint32_t* preg_options, uint32_t* compile_options);
VORN_API void qel_pcre_pce_incref(pcre_cache_entry* entry);
VORN_API void qel_pcre_pce_decref(pcre_cache_entry* entry);
VORN_API pcre2_code* qel_pcre_pce_re(pcre_cache_entry* entry);

/* --- For callers of the library's own functions */
VORN_API pcre2_match_data* qel_pcre_create_match_data(uint32_t capture_count, pcre2_code* re);
VORN_API void qel_pcre_free_match_data(pcre2_match_data* data);
VORN_API pcre2_match_context* qel_pcre_mctx(void);
VORN_API pcre2_general_context* qel_pcre_gctx(void);
VORN_API pcre2_compile_context* qel_pcre_cctx(void);

/* --- What the functions of scripts do, with a pattern that the caller holds */
/* The number of matches or false. `matches`, a reference or null, receives what was found. */
VORN_API void qel_pcre_match_impl(
    pcre_cache_entry* entry, vorn_string* subject, qval* return_value, qval* matches, int global, int use_flags, int64_t flags, int64_t start_offset);
/* A new string, the subject's own when nothing was replaced and it was given, or null. A limit of -1 is none; `count` may be null. */
VORN_API vorn_string* qel_pcre_replace_impl(
    pcre_cache_entry* entry, vorn_string* subject_string, const char* subject, size_t length, vorn_string* replacement, size_t limit, size_t* count);
VORN_API vorn_string* qel_pcre_replace(
    vorn_string* regex, vorn_string* subject_string, const char* subject, size_t length, vorn_string* replacement, size_t limit, size_t* count);
/* An array of pieces or false. */
VORN_API void qel_pcre_split_impl(pcre_cache_entry* entry, vorn_string* subject, qval* return_value, int64_t limit, int64_t flags);
VORN_API void qel_pcre_grep_impl(pcre_cache_entry* entry, qval* input, qval* return_value, int64_t flags);

#ifdef __cplusplus
namespace regex {

/// A pattern in use. Null after a warning.
struct pattern {
    pcre_cache_entry* entry;
    explicit pattern(vorn_string* regex)
        : entry(pcre_get_compiled_regex_cache(regex))
    {
        if (entry) entry->refcount++;
    }
    pattern(const pattern&) = delete;
    ~pattern()
    {
        if (entry) entry->refcount--;
    }
    explicit operator bool() const { return entry; }
};

} // namespace regex
#endif
