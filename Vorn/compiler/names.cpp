/* Names: reserved ones, modifiers, namespaces and imports, runtime definition keys.

   Functions that return a name give the caller a reference of its own. */
#include <stdio.h>

#include <string_view>

#include "Vorn/base/errors.h"
#include "Vorn/base/operators.h"
#include "Vorn/base/smart_str.h"
#include "Vorn/compiler/compile.h"
#include "Vorn/compiler/services.h"

namespace {

constexpr std::string_view reserved_class_names[]
    = { "bool", "false", "float", "int", "null", "parent", "self", "static", "string", "true", "void", "iterable", "object", "mixed" };

const char* last_backslash(const vorn_string* name) { return static_cast<const char*>(memrchr(name->val, '\\', name->len)); }
const char* first_backslash(const vorn_string* name) { return static_cast<const char*>(memchr(name->val, '\\', name->len)); }

vorn_string* without_leading_backslash(const vorn_string* name) { return vorn_string_init(name->val + 1, name->len - 1, false); }

vorn_string* find_import(vorn_array* imports, const char* name, size_t length, bool case_sensitive)
{
    if (!imports) return nullptr;
    return static_cast<vorn_string*>(
        case_sensitive ? vorn_hash_str_find_ptr(imports, name, length) : vorn_hash_str_find_ptr_lc(imports, name, length));
}

/// A name whose first segment is imported, with that segment replaced; null when it is not.
vorn_string* resolve_first_segment(const vorn_string* name, const char* backslash)
{
    vorn_string* import = find_import(compiler_globals.file_context.imports, name->val, backslash - name->val, false);
    if (!import) return nullptr;
    return vorn_concat_names(import->val, import->len, backslash + 1, name->val + name->len - backslash - 1);
}

} // namespace

// --- Modifiers

void vorn_check_invalid_modifier(uint32_t flags, const char* what)
{
    if (flags & VORN_ACC_STATIC) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use 'static' as %s modifier", what);
    if (flags & VORN_ACC_ABSTRACT) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use 'abstract' as %s modifier", what);
    if (flags & VORN_ACC_FINAL) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use 'final' as %s modifier", what);
}

// --- Classes

bool vorn_is_reserved_class_name(const vorn_string* name)
{
    const char* backslash = last_backslash(name);
    const char* last_part = backslash ? backslash + 1 : name->val;
    size_t length = name->val + name->len - last_part;
    for (std::string_view reserved : reserved_class_names)
        if (reserved.size() == length && vorn_binary_strcasecmp(last_part, length, reserved.data(), length) == 0) return true;
    return false;
}

void vorn_check_reserved_class_name(const vorn_string* name)
{
    if (vorn_is_reserved_class_name(name)) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use '%s' as class name as it is reserved", name->val);
}

bool vorn_is_constructor(const vorn_string* name) { return vorn_string_equals_literal_ci(name, "__construct"); }

uint32_t vorn_get_class_fetch_type(const vorn_string* name)
{
    if (vorn_string_equals_literal_ci(name, "self")) return VORN_LOOKUP_SELF;
    if (vorn_string_equals_literal_ci(name, "parent")) return VORN_LOOKUP_PARENT;
    if (vorn_string_equals_literal_ci(name, "static")) return VORN_LOOKUP_STATIC;
    return VORN_LOOKUP_DEFAULT;
}

uint32_t vorn_get_class_fetch_type_ast(vorn_ast* name_ast)
{
    return name_ast->attr == VORN_NAME_FULLY_QUALIFIED ? static_cast<uint32_t>(VORN_LOOKUP_DEFAULT)
                                                       : vorn_get_class_fetch_type(vorn_ast_get_str(name_ast));
}

void vorn_ensure_valid_class_fetch_type(uint32_t fetch_type)
{
    const vorn_op_array* function = compiler_globals.active_op_array;
    // A closure can be bound to any class later.
    if (fetch_type == VORN_LOOKUP_DEFAULT || (function && function->fn_flags & VORN_FN_CLOSURE)) return;

    if (const vorn_class_entry* ce = compiler_globals.active_class_entry) {
        if (fetch_type == VORN_LOOKUP_PARENT && !(ce->ce_flags & VORN_CLASS_TRAIT) && !ce->parent_name)
            vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use \"parent\" when current class scope has no parent");
    } else if (function && function->function_name) {
        constexpr const char* names[] = { "", "self", "parent", "static" };
        vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use \"%s\" when no class scope is active", names[fetch_type]);
    }
}

// --- Namespaces and imports

vorn_string* vorn_concat_names(const char* first, size_t first_length, const char* second, size_t second_length)
{
    return vorn_string_concat3(first, first_length, "\\", 1, second, second_length);
}

vorn_string* vorn_prefix_with_ns(vorn_string* name)
{
    const vorn_string* current = compiler_globals.file_context.current_namespace;
    return current ? vorn_concat_names(current->val, current->len, name->val, name->len) : vorn_string_hold(name);
}

vorn_string* vorn_resolve_non_class_name(vorn_string* name, uint32_t type, bool* is_fully_qualified, bool case_sensitive, vorn_array* imports)
{
    *is_fully_qualified = true;
    if (name->val[0] == '\\') return without_leading_backslash(name);
    if (type == VORN_NAME_FULLY_QUALIFIED) return vorn_string_hold(name);
    if (type == VORN_NAME_RELATIVE) return vorn_prefix_with_ns(name);

    if (vorn_string* import = find_import(imports, name->val, name->len, case_sensitive)) return vorn_string_hold(import);
    if (const char* backslash = first_backslash(name)) {
        if (vorn_string* resolved = resolve_first_segment(name, backslash)) return resolved;
    } else {
        *is_fully_qualified = false;
    }
    return vorn_prefix_with_ns(name);
}

vorn_string* vorn_resolve_function_name(vorn_string* name, uint32_t type, bool* is_fully_qualified)
{
    return vorn_resolve_non_class_name(name, type, is_fully_qualified, false, compiler_globals.file_context.imports_function);
}
vorn_string* vorn_resolve_const_name(vorn_string* name, uint32_t type, bool* is_fully_qualified)
{
    return vorn_resolve_non_class_name(name, type, is_fully_qualified, true, compiler_globals.file_context.imports_const);
}

vorn_string* vorn_resolve_class_name(vorn_string* name, uint32_t type)
{
    if (type == VORN_NAME_RELATIVE) return vorn_prefix_with_ns(name);
    if (type == VORN_NAME_FULLY_QUALIFIED || name->val[0] == '\\') {
        vorn_string* resolved = name->val[0] == '\\' ? without_leading_backslash(name) : vorn_string_hold(name);
        if (vorn_get_class_fetch_type(resolved) != VORN_LOOKUP_DEFAULT)
            vorn_error_noreturn(E_COMPILE_ERROR, "'\\%s' is an invalid class name", resolved->val);
        return resolved;
    }
    if (const char* backslash = first_backslash(name)) {
        if (vorn_string* resolved = resolve_first_segment(name, backslash)) return resolved;
    } else if (vorn_string* import = find_import(compiler_globals.file_context.imports, name->val, name->len, false)) {
        return vorn_string_hold(import);
    }
    return vorn_prefix_with_ns(name);
}

vorn_string* vorn_resolve_class_name_ast(vorn_ast* ast)
{
    if (vorn_ast_get_qval(ast)->type != QVAL_TYPE_STRING) vorn_error_noreturn(E_COMPILE_ERROR, "Illegal class name");
    return vorn_resolve_class_name(vorn_ast_get_str(ast), ast->attr);
}

vorn_string* vorn_resolve_const_class_name_reference(vorn_ast* ast, const char* what)
{
    vorn_string* name = vorn_ast_get_str(ast);
    if (vorn_get_class_fetch_type_ast(ast) != VORN_LOOKUP_DEFAULT)
        vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use '%s' as %s, as it is reserved", name->val, what);
    return vorn_resolve_class_name(name, ast->attr);
}

void vorn_check_import_conflict(uint32_t kind, const vorn_string* name, const vorn_string* imported_name, const vorn_string* current_name)
{
    if (vorn_string_equals_ci(imported_name, current_name)) return;
    vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use%s %s as %s because the name is already in use",
        kind == VORN_SYMBOL_FUNCTION    ? " function"
            : kind == VORN_SYMBOL_CONST ? " const"
                                        : "",
        imported_name->val, name->val);
}

void vorn_import_entry_dtor(qval* entry) { vorn_string_release(static_cast<vorn_string*>(entry->ptr)); }

void vorn_verify_namespace()
{
    const vorn_file_context& file = compiler_globals.file_context;
    if (file.has_bracketed_namespaces && !file.in_namespace) vorn_error_noreturn(E_COMPILE_ERROR, "No code may exist outside of namespace {}");
}

void vorn_register_seen_symbol(vorn_string* name, uint32_t kind)
{
    vorn_array* seen = &compiler_globals.file_context.seen_symbols;
    if (qval* kinds = vorn_hash_find(seen, name)) {
        kinds->lval |= kind;
        return;
    }
    qval kinds;
    qval_set_int(&kinds, kind);
    vorn_hash_add_new(seen, name, &kinds);
}

bool vorn_have_seen_symbol(vorn_string* name, uint32_t kind)
{
    const qval* kinds = vorn_hash_find(&compiler_globals.file_context.seen_symbols, name);
    return kinds && kinds->lval & kind;
}

// --- Composed names

vorn_string* vorn_build_runtime_definition_key(const vorn_string* name, uint32_t start_lineno)
{
    char place[40];
    int length = snprintf(place, sizeof place, ":%u$%x", start_lineno, compiler_globals.runtime_key_counter++);
    smart_str key = {};
    smart_str_appendc(&key, '\0');
    smart_str_append(&key, name);
    smart_str_append(&key, compiler_globals.active_op_array->filename);
    smart_str_appendl(&key, place, length);
    return vorn_new_interned_string(smart_str_extract(&key));
}

void vorn_append_name_part(qval* name, const vorn_string* part)
{
    vorn_string* whole = name->str;
    if (vorn_string_is_unshared(whole)) {
        whole = vorn_string_append(whole, "\\", 1);
        whole = vorn_string_append(whole, part->val, part->len);
    } else {
        whole = vorn_concat_names(whole->val, whole->len, part->val, part->len);
        vorn_string_release(name->str);
    }
    qval_set_string(name, whole);
}
