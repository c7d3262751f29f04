/* The table of global constants, and reading constants of all kinds by name.

   Keys: the namespace part in lower case, the constant's own name as written. A constant's value never changes. */
#pragma once

#include "Vorn/api/module.h"
#include "Vorn/compiler/services.h"

/* The module number of constants that scripts define. */
enum { VORN_USER_CONSTANT = 0x7FFFFF };

static inline void vorn_constant_set_flags(vorn_constant* constant, uint32_t flags, int module_number)
{
    constant->value.constant_flags = (flags & 0xFF) | ((uint32_t)module_number << 8);
}
static inline uint32_t vorn_constant_get_module_number(const vorn_constant* constant) { return constant->value.constant_flags >> 8; }

/* Copies the record. -1 after a warning when the name is taken; name and value are released then. */
VORN_API int vorn_register_constant(vorn_constant* constant);
VORN_API void vorn_register_null_constant(const char* name, size_t length, int flags, int module_number);
VORN_API void vorn_register_bool_constant(const char* name, size_t length, bool value, int flags, int module_number);
VORN_API void vorn_register_double_constant(const char* name, size_t length, double value, int flags, int module_number);
VORN_API void vorn_register_stringl_constant(const char* name, size_t length, const char* value, size_t value_length, int flags, int module_number);
VORN_API void vorn_register_string_constant(const char* name, size_t length, const char* value, int flags, int module_number);
VORN_API void vorn_unregister_module_constants(int module_number);

/* As vorn_get_constant. */
VORN_API qval* vorn_get_constant_str(const char* name, size_t length);
/* Also Class::NAME and names in a namespace. Throws unless flags hold VORN_LOOKUP_SILENT; can run the autoloader. */
VORN_API qval* vorn_get_constant_ex(vorn_string* name, vorn_class_entry* scope, uint32_t flags);
VORN_API bool vorn_verify_const_access(const vorn_class_constant* constant, const vorn_class_entry* scope);

/* As qval_update_constant_ex, on behalf of what is running. */
VORN_API int qval_update_constant(qval* value);
/* Computes a constant expression in the scope of a class (or null). 0, or -1 with an exception pending. Can run script code. */
VORN_API int vorn_ast_evaluate(qval* result, vorn_ast* ast, vorn_class_entry* scope);

VORN_API void vorn_startup_constants(void);
VORN_API void vorn_shutdown_constants(void);
VORN_API void vorn_free_constant(qval* entry);
VORN_API void vorn_register_standard_constants(void);

#ifdef __cplusplus
#include <concepts>

/// A module's constants as a table: constexpr constant_row math_constants[] = { { "M_PI", 3.14 }, { "LOCK_EX", 2 } };
/// register_constants(math_constants, module_number) makes them all, persistent.
struct constant_row {
    enum kind_of_value : uint8_t { null, boolean, integer, number, text };
    const char* name = nullptr;
    kind_of_value kind = null;
    union {
        int64_t i = 0;
        double d;
        const char* s;
    };
    constexpr constant_row() = default;
    constexpr constant_row(const char* name, std::nullptr_t)
        : name(name)
    {
    }
    constexpr constant_row(const char* name, bool value)
        : name(name)
        , kind(boolean)
        , i(value)
    {
    }
    template <typename T>
    requires(std::is_enum_v<T> || (std::integral<T> && !std::same_as<T, bool>)) constexpr constant_row(const char* name, T value)
        : name(name)
        , kind(integer)
        , i(int64_t(value))
    {
    }
    constexpr constant_row(const char* name, double value)
        : name(name)
        , kind(number)
        , d(value)
    {
    }
    constexpr constant_row(const char* name, const char* value)
        : name(name)
        , kind(text)
        , s(value)
    {
    }
    /// The value as a cell; strings are interned and persistent.
    qval cell() const;
};
void register_constant_rows(const constant_row* rows, size_t count, int module_number);
template <size_t Count> void register_constants(const constant_row (&rows)[Count], int module_number)
{
    register_constant_rows(rows, Count, module_number);
}
#endif
