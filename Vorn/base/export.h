/* What the engine exports to loadable modules. Everything else stays hidden inside the program. */
#pragma once

#include <stdarg.h>
#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
#define VORN_API extern "C" __attribute__((visibility("default")))
#define VORN_API_MUST_USE extern "C" [[nodiscard]] __attribute__((visibility("default"))) /* the result tells what has been lost */
#define VORN_ASSERT_LAYOUT(condition) static_assert(condition, #condition)
#define VORN_CONSTEXPR constexpr
#else
#define VORN_API extern __attribute__((visibility("default")))
#define VORN_API_MUST_USE VORN_API
#define VORN_ASSERT_LAYOUT(condition) _Static_assert(condition, #condition)
#define VORN_CONSTEXPR static inline
#endif

/* A function whose arguments from `first` on are checked against its format. The engine's own conversions (%H, %Z) are
   unknown to the compiler, so this is only for functions whose callers keep to the common ones. */
#define VORN_FORMAT(position, first) __attribute__((__format__(__printf__, position, first)))
/* A literal and its length, for functions that take both: vorn_hash_str_find(table, VORN_LITERAL("name")). */
#define VORN_LITERAL(text) "" text, sizeof(text) - 1
#define VORN_LIKELY(condition) __builtin_expect(!!(condition), 1)
#define VORN_UNLIKELY(condition) __builtin_expect(!!(condition), 0)
