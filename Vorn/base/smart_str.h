/* Growable builders for text that is put together piece by piece: smart_str ends as a counted string without a copy,
   smart_string as a plain buffer.

   The final NUL is written by smart_str_0, smart_str_extract or smart_string_0, not by the appends. A builder stays with the
   allocator of its first append. Builders are plain records: a fatal error in between loses nothing but request memory. */
#pragma once

#include "Vorn/base/string.h"

typedef struct smart_str {
    vorn_string* s; /* null until the first append */
    size_t a; /* the greatest length that fits */
} smart_str;

typedef struct smart_string {
    char* c;
    size_t len;
    size_t a;
} smart_string;

/* The runtime's formatted printing, installed at engine start-up. */
VORN_API void (*vorn_printf_to_smart_str)(smart_str* builder, const char* format, va_list arguments);
VORN_API void (*vorn_printf_to_smart_string)(smart_string* builder, const char* format, va_list arguments);

VORN_API void smart_str_erealloc(smart_str* builder, size_t length);
VORN_API void smart_str_realloc(smart_str* builder, size_t length);
VORN_API void smart_str_append_escaped(smart_str* builder, const char* bytes, size_t length);
VORN_API void smart_str_append_printf(smart_str* builder, const char* format, ...);
VORN_API void _smart_string_alloc(smart_string* builder, size_t length);
VORN_API void _smart_string_alloc_persistent(smart_string* builder, size_t length);

/* Makes room for `length` more bytes and returns where they go; the length is raised already. */
static inline char* smart_str_extend(smart_str* builder, size_t length)
{
    size_t old = builder->s ? builder->s->len : 0;
    if (VORN_UNLIKELY(!builder->s) || VORN_UNLIKELY(old + length >= builder->a)) smart_str_erealloc(builder, old + length);
    builder->s->len = old + length;
    return builder->s->val + old;
}
static inline void smart_str_appendl(smart_str* builder, const char* bytes, size_t length)
{
    memcpy(smart_str_extend(builder, length), bytes, length);
}
static inline void smart_str_appends(smart_str* builder, const char* text) { smart_str_appendl(builder, text, strlen(text)); }
static inline void smart_str_appendc(smart_str* builder, char character) { *smart_str_extend(builder, 1) = character; }
static inline void smart_str_append(smart_str* builder, const vorn_string* string) { smart_str_appendl(builder, string->val, string->len); }
VORN_API void smart_str_append_long(smart_str* builder, int64_t number);
VORN_API void smart_str_append_unsigned(smart_str* builder, uint64_t number);
/* The shortest form ("%.*H"); with `zero_fraction` a whole number gets ".0". */
VORN_API void smart_str_append_double(smart_str* builder, double number, int precision, bool zero_fraction);

static inline size_t smart_str_length(const smart_str* builder) { return builder->s ? builder->s->len : 0; }
static inline void smart_str_0(smart_str* builder)
{
    if (builder->s) builder->s->val[builder->s->len] = 0;
}
/* The finished string, cut to its length; the builder is empty again. */
VORN_API vorn_string* smart_str_extract(smart_str* builder);
static inline void smart_str_free(smart_str* builder)
{
    if (builder->s) vorn_string_release(builder->s);
    builder->s = 0;
    builder->a = 0;
}

static inline char* smart_string_extend(smart_string* builder, size_t length)
{
    if (VORN_UNLIKELY(!builder->c) || VORN_UNLIKELY(length >= builder->a - builder->len)) _smart_string_alloc(builder, length);
    char* place = builder->c + builder->len;
    builder->len += length;
    return place;
}
static inline void smart_string_appendl(smart_string* builder, const char* bytes, size_t length)
{
    memcpy(smart_string_extend(builder, length), bytes, length);
}
static inline void smart_string_appends(smart_string* builder, const char* text) { smart_string_appendl(builder, text, strlen(text)); }
static inline void smart_string_appendc(smart_string* builder, char character) { *smart_string_extend(builder, 1) = character; }
static inline void smart_string_0(smart_string* builder)
{
    if (builder->c) builder->c[builder->len] = 0;
}
static inline void smart_string_free(smart_string* builder)
{
    if (builder->c) _efree(builder->c);
    builder->c = 0;
    builder->len = builder->a = 0;
}
