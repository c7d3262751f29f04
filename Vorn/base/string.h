/* Counted byte strings: making, changing, hashing and interning them.

   A string shared by two holders never changes; whoever wants to change one makes sure to be its only holder first. After
   writing into a string's bytes call vorn_string_changed: the cached hash and the "valid UTF-8" mark describe the old bytes.
   Interned strings exist once per content, are never counted, and live until the request or the process ends. */
#pragma once

#include <string.h>

#include "Vorn/base/alloc.h"
#include "Vorn/base/value.h"

enum { VORN_STRING_HEAD = offsetof(vorn_string, val) };
#define VORN_STRING_MAX_LENGTH (SIZE_MAX - 32)

/* --- Hashing and comparing. All hashes depend on random numbers of the process, so that nobody can send it keys that meet in one place. */
VORN_API uint64_t vorn_hash_secret[2];
/* Both halves of the product. */
static inline uint64_t vorn_hash_fold(uint64_t a, uint64_t b)
{
    __extension__ const unsigned __int128 product = (unsigned __int128)a * b;
    return (uint64_t)product ^ (uint64_t)(product >> 64);
}
VORN_API uint64_t vorn_hash_func(const char* bytes, size_t length);
VORN_API uint64_t vorn_string_hash_func(vorn_string* string);
VORN_API bool vorn_string_equal_val(const vorn_string* a, const vorn_string* b); /* the lengths are known to be equal */

static inline uint64_t vorn_string_hash(vorn_string* string) { return string->h ? string->h : vorn_string_hash_func(string); }
static inline bool vorn_string_equals(const vorn_string* a, const vorn_string* b)
{
    return a == b || (a->len == b->len && memcmp(a->val, b->val, a->len) == 0);
}
static inline bool vorn_string_equals_bytes(const vorn_string* string, const char* bytes, size_t length)
{
    return string->len == length && memcmp(string->val, bytes, length) == 0;
}
#define vorn_string_equals_literal(string, literal) vorn_string_equals_bytes(string, literal, sizeof(literal) - 1)

/* --- Making */
VORN_API vorn_string* vorn_string_concat2(const char* bytes1, size_t length1, const char* bytes2, size_t length2);
VORN_API vorn_string* vorn_string_concat3(const char* bytes1, size_t length1, const char* bytes2, size_t length2, const char* bytes3, size_t length3);

static inline size_t vorn_string_block_size(size_t length) { return (length + VORN_STRING_HEAD + 8) & ~(size_t)7; }

/* Room for `length` bytes; the caller writes them and the final NUL. */
static inline vorn_string* vorn_string_alloc(size_t length, bool persistent)
{
    vorn_string* string = (vorn_string*)(persistent ? __vorn_malloc(vorn_string_block_size(length)) : _emalloc(vorn_string_block_size(length)));
    string->header.refcount = 1;
    string->header.type_info = persistent ? VORN_PERSISTENT_STRING_INFO : VORN_STRING_INFO;
    string->h = 0;
    string->len = length;
    return string;
}
/* For count * size + extra bytes of the request heap; an overflow ends the request. */
static inline vorn_string* vorn_string_safe_alloc(size_t count, size_t size, size_t extra)
{
    vorn_string* string = (vorn_string*)_safe_emalloc(count, size, vorn_string_block_size(extra));
    string->header.refcount = 1;
    string->header.type_info = VORN_STRING_INFO;
    string->h = 0;
    string->len = count * size + extra;
    return string;
}
static inline vorn_string* vorn_string_init(const char* bytes, size_t length, bool persistent)
{
    vorn_string* string = vorn_string_alloc(length, persistent);
    memcpy(string->val, bytes, length);
    string->val[length] = 0;
    return string;
}
static inline vorn_string* vorn_string_from_text(const char* text) { return vorn_string_init(text, strlen(text), false); }

/* --- Releasing */
static inline void vorn_string_free(vorn_string* string) { vorn_pefree(string, (string->header.type_info & VORN_PERSISTENT) != 0); }
static inline void vorn_string_release(vorn_string* string)
{
    if (!vorn_string_is_interned(string) && --string->header.refcount == 0) vorn_string_free(string);
}

/* --- Changing. The caller is the only holder unless a function says that it separates. */

/* To be called after every write into the bytes of an existing string. */
static inline void vorn_string_changed(vorn_string* string)
{
    string->h = 0;
    string->header.type_info &= ~(uint32_t)VORN_VALID_UTF8;
}
static inline bool vorn_string_is_unshared(const vorn_string* string) { return !vorn_string_is_interned(string) && string->header.refcount == 1; }

/* Gives the string a new length, in place if the block allows; separates a shared string, taking the caller's reference.
   The bytes up to the smaller length stay, and the final NUL is there; the caller writes what is new between them. */
VORN_API vorn_string* vorn_string_resize(vorn_string* string, size_t length);
/* Makes a string longer in place; the caller writes the new bytes. It grows in proportion, so that a loop takes linear time. */
VORN_API vorn_string* vorn_string_extend(vorn_string* string, size_t length);
/* Appends to a string that only the caller holds. `bytes` may lie inside the string itself. */
VORN_API vorn_string* vorn_string_append(vorn_string* string, const char* bytes, size_t length);
/* The same string when the caller is its only holder, else a copy; takes the caller's reference. */
static inline vorn_string* vorn_string_separate(vorn_string* string)
{
    if (vorn_string_is_unshared(string)) {
        vorn_string_changed(string);
        return string;
    }
    vorn_string* copy = vorn_string_init(string->val, string->len, false);
    if (!vorn_string_is_interned(string)) string->header.refcount--;
    return copy;
}

/* --- Interning. A string interned during a request must never get into a table that outlives it. */
typedef vorn_string* (*vorn_new_interned_string_func)(vorn_string* string);
typedef vorn_string* (*vorn_string_init_interned_func)(const char* bytes, size_t length, bool persistent);

VORN_API vorn_new_interned_string_func vorn_new_interned_string; /* takes over the caller's reference */
VORN_API vorn_string_init_interned_func vorn_string_init_interned;
VORN_API vorn_string* vorn_interned_string_find_permanent(vorn_string* string);
/* The interned string of these bytes if there is one, else null. */
VORN_API vorn_string* vorn_interned_string_find(const char* bytes, size_t length);
VORN_API void vorn_interned_strings_init(void);
VORN_API void vorn_interned_strings_activate(void);
VORN_API void vorn_interned_strings_deactivate(void);
VORN_API void vorn_interned_strings_switch_storage(bool request);
VORN_API void vorn_interned_strings_set_request_storage_handlers(vorn_new_interned_string_func handler, vorn_string_init_interned_func init_handler);
VORN_API void vorn_interned_strings_dtor(void);

/* --- Ready-made interned strings */
VORN_API vorn_string* vorn_empty_string;
VORN_API vorn_string* vorn_one_char_string[256];
VORN_API vorn_string** vorn_known_strings;

/* clang-format off */
#define VORN_KNOWN_STRINGS(X)                                                                                                              \
    X(FILE, "file") X(LINE, "line") X(FUNCTION, "function") X(CLASS, "class") X(OBJECT, "object") X(TYPE, "type") X(OBJECT_OPERATOR, "->") \
    X(DOUBLE_COLON, "::") X(ARGS, "args") X(UNKNOWN, "unknown") X(EVAL, "eval") X(INCLUDE, "include") X(REQUIRE, "require")                \
    X(INCLUDE_ONCE, "include_once") X(REQUIRE_ONCE, "require_once") X(SCALAR, "scalar") X(ERROR_REPORTING, "error_reporting")              \
    X(STATIC, "static") X(THIS, "this") X(VALUE, "value") X(KEY, "key") X(MAGIC_INVOKE, "__invoke") X(PREVIOUS, "previous")                \
    X(CODE, "code") X(MESSAGE, "message") X(SEVERITY, "severity") X(STRING, "string") X(TRACE, "trace") X(SCHEME, "scheme")                \
    X(HOST, "host") X(PORT, "port") X(USER, "user") X(PASS, "pass") X(PATH, "path") X(QUERY, "query") X(FRAGMENT, "fragment")              \
    X(UPPER_NULL, "NULL") X(BOOLEAN, "boolean") X(INTEGER, "integer") X(DOUBLE, "double") X(ARRAY, "array") X(RESOURCE, "resource")        \
    X(CLOSED_RESOURCE, "resource (closed)") X(NAME, "name") X(ARGV, "argv") X(ARGC, "argc") X(ARRAY_CAPITALIZED, "Array")                  \
    X(BOOL, "bool") X(INT, "int") X(FLOAT, "float") X(CALLABLE, "callable") X(ITERABLE, "iterable") X(VOID, "void") X(FALSE, "false")      \
    X(NULL_LOWERCASE, "null") X(MIXED, "mixed")
/* clang-format on */
enum {
#define VORN_KNOWN_STRING_NUMBER(name, text) VORN_STR_##name,
    VORN_KNOWN_STRINGS(VORN_KNOWN_STRING_NUMBER)
#undef VORN_KNOWN_STRING_NUMBER
        VORN_KNOWN_STRING_COUNT
};
static inline vorn_string* vorn_known_string(int number) { return vorn_known_strings[number]; }

/* A string of the given bytes that allocates nothing for none or one. */
static inline vorn_string* vorn_string_init_fast(const char* bytes, size_t length)
{
    if (length > 1) return vorn_string_init(bytes, length, false);
    return length ? vorn_one_char_string[(unsigned char)*bytes] : vorn_empty_string;
}
static inline void qval_set_empty_string(qval* cell)
{
    cell->str = vorn_empty_string;
    cell->type_info = QVAL_INTERNED_STRING;
}
static inline void qval_set_bytes(qval* cell, const char* bytes, size_t length) { qval_set_string(cell, vorn_string_init_fast(bytes, length)); }
static inline void qval_set_text(qval* cell, const char* text) { qval_set_bytes(cell, text, strlen(text)); }
