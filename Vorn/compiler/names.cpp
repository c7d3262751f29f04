/* Names: reserved ones, modifiers, namespaces and imports, runtime definition keys, mangled property names.

   Functions that return a name give the caller a reference of its own. */
#include <stdio.h>

#include "Vorn/api/errors.h"
#include "Vorn/base/operators.h"
#include "Vorn/base/smart_str.h"
#include "Vorn/compiler/compile.h"
#include "Vorn/objects/exceptions.h"

namespace {

constexpr const char* reserved_class_names[]
    = { "bool", "false", "float", "int", "null", "parent", "self", "static", "string", "true", "void", "iterable", "object", "mixed" };

const char* last_backslash(const vorn_string* name) { return (const char*)memrchr(name->val, '\\', name->len); }
const char* first_backslash(const vorn_string* name) { return (const char*)memchr(name->val, '\\', name->len); }

vorn_string* without_leading_backslash(const vorn_string* name) { return vorn_string_init(name->val + 1, name->len - 1, false); }

vorn_string* find_import(vorn_array* imports, const char* name, size_t length, bool case_sensitive)
{
    if (!imports) return nullptr;
    return (vorn_string*)(case_sensitive ? vorn_hash_str_find_ptr(imports, name, length) : vorn_hash_str_find_ptr_lc(imports, name, length));
}

/* A name whose first segment is imported, with that segment replaced; null when it is not. */
vorn_string* resolve_first_segment(const vorn_string* name, const char* backslash)
{
    vorn_string* import = find_import(compiler_globals.file_context.imports, name->val, backslash - name->val, false);
    if (!import) return nullptr;
    return vorn_concat_names(import->val, import->len, backslash + 1, name->val + name->len - backslash - 1);
}

uint32_t refuse(const char* message)
{
    vorn_throw_exception(vorn_ce_compile_error, message, 0);
    return 0;
}

} // namespace

/* --- Modifiers */

uint32_t vorn_add_class_modifier(uint32_t flags, uint32_t new_flag)
{
    uint32_t both = flags & new_flag, either = flags | new_flag;
    if (both & VORN_CLASS_EXPLICIT_ABSTRACT) return refuse("Multiple abstract modifiers are not allowed");
    if (both & VORN_CLASS_FINAL) return refuse("Multiple final modifiers are not allowed");
    if (either & VORN_CLASS_EXPLICIT_ABSTRACT && either & VORN_CLASS_FINAL) return refuse("Cannot use the final modifier on an abstract class");
    return either;
}

uint32_t vorn_add_member_modifier(uint32_t flags, uint32_t new_flag)
{
    uint32_t both = flags & new_flag, either = flags | new_flag;
    if (flags & VORN_ACC_VISIBILITY && new_flag & VORN_ACC_VISIBILITY) return refuse("Multiple access type modifiers are not allowed");
    if (both & VORN_ACC_ABSTRACT) return refuse("Multiple abstract modifiers are not allowed");
    if (both & VORN_ACC_STATIC) return refuse("Multiple static modifiers are not allowed");
    if (both & VORN_ACC_FINAL) return refuse("Multiple final modifiers are not allowed");
    if (either & VORN_ACC_ABSTRACT && either & VORN_ACC_FINAL) return refuse("Cannot use the final modifier on an abstract class member");
    return either;
}

void vorn_check_invalid_modifier(uint32_t flags, const char* what)
{
    if (flags & VORN_ACC_STATIC) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use 'static' as %s modifier", what);
    if (flags & VORN_ACC_ABSTRACT) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use 'abstract' as %s modifier", what);
    if (flags & VORN_ACC_FINAL) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use 'final' as %s modifier", what);
}

/* --- Classes */

bool vorn_is_reserved_class_name(const vorn_string* name)
{
    const char* backslash = last_backslash(name);
    const char* last_part = backslash ? backslash + 1 : name->val;
    size_t length = name->val + name->len - last_part;
    for (const char* reserved : reserved_class_names)
        if (vorn_binary_strcasecmp(last_part, length, reserved, strlen(reserved)) == 0) return true;
    return false;
}

void vorn_check_reserved_class_name(const vorn_string* name)
{
    if (vorn_is_reserved_class_name(name)) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use '%s' as class name as it is reserved", name->val);
}

bool vorn_is_constructor(const vorn_string* name) { return vorn_string_equals_literal_ci(name, "__construct"); }

uint32_t vorn_get_class_fetch_type(const vorn_string* name)
{
    if (vorn_string_equals_literal_ci(name, "self")) return VORN_FETCH_CLASS_SELF;
    if (vorn_string_equals_literal_ci(name, "parent")) return VORN_FETCH_CLASS_PARENT;
    if (vorn_string_equals_literal_ci(name, "static")) return VORN_FETCH_CLASS_STATIC;
    return VORN_FETCH_CLASS_DEFAULT;
}

uint32_t vorn_get_class_fetch_type_ast(vorn_ast* name_ast)
{
    return name_ast->attr == VORN_NAME_FULLY_QUALIFIED ? (uint32_t)VORN_FETCH_CLASS_DEFAULT : vorn_get_class_fetch_type(vorn_ast_get_str(name_ast));
}

void vorn_ensure_valid_class_fetch_type(uint32_t fetch_type)
{
    const vorn_op_array* function = compiler_globals.active_op_array;
    // A closure can be bound to any class later.
    if (fetch_type == VORN_FETCH_CLASS_DEFAULT || (function && function->fn_flags & VORN_FN_CLOSURE)) return;

    if (const vorn_class_entry* ce = compiler_globals.active_class_entry) {
        if (fetch_type == VORN_FETCH_CLASS_PARENT && !(ce->ce_flags & VORN_CLASS_TRAIT) && !ce->parent_name)
            vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use \"parent\" when current class scope has no parent");
    } else if (function && function->function_name) {
        constexpr const char* names[] = { "", "self", "parent", "static" };
        vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use \"%s\" when no class scope is active", names[fetch_type]);
    }
}

/* --- Namespaces and imports */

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
        if (vorn_get_class_fetch_type(resolved) != VORN_FETCH_CLASS_DEFAULT)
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
    if (vorn_get_class_fetch_type_ast(ast) != VORN_FETCH_CLASS_DEFAULT)
        vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use '%s' as %s, as it is reserved", name->val, what);
    return vorn_resolve_class_name(name, ast->attr);
}

void vorn_check_import_conflict(uint32_t kind, const vorn_string* name, const vorn_string* imported_name, const vorn_string* current_name)
{
    if (vorn_binary_strcasecmp(imported_name->val, imported_name->len, current_name->val, current_name->len) == 0) return;
    vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use%s %s as %s because the name is already in use",
        kind == VORN_SYMBOL_FUNCTION    ? " function"
            : kind == VORN_SYMBOL_CONST ? " const"
                                        : "",
        imported_name->val, name->val);
}

void vorn_import_entry_dtor(qval* entry) { vorn_string_release((vorn_string*)entry->ptr); }

void vorn_verify_namespace(void)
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

/* --- Composed names */

vorn_string* vorn_create_member_string(const vorn_string* class_name, const vorn_string* member)
{
    return vorn_string_concat3(class_name->val, class_name->len, "::", 2, member->val, member->len);
}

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

vorn_string* vorn_mangle_property_name(const char* class_name, size_t class_length, const char* property, size_t length, bool persistent)
{
    vorn_string* mangled = vorn_string_alloc(1 + class_length + 1 + length, persistent);
    char* text = mangled->val;
    *text++ = '\0';
    text = (char*)mempcpy(text, class_name, class_length);
    *text++ = '\0';
    text = (char*)mempcpy(text, property, length);
    *text = '\0';
    return mangled;
}

int vorn_unmangle_property_name_ex(const vorn_string* name, const char** class_name, const char** property, size_t* property_length)
{
    *class_name = nullptr;
    *property = name->val;
    if (property_length) *property_length = name->len;
    if (name->len == 0 || name->val[0] != '\0') return 0;

    if (name->len < 3 || name->val[1] == '\0') {
        vorn_error(E_NOTICE, "Illegal member variable name");
        return -1;
    }
    // The name of an anonymous class holds a NUL itself, so the property is what follows the last one.
    const char* separator = (const char*)memrchr(name->val + 1, '\0', name->len - 1);
    if (!separator) {
        vorn_error(E_NOTICE, "Corrupt member variable name");
        return -1;
    }
    *class_name = name->val + 1;
    *property = separator + 1;
    if (property_length) *property_length = name->val + name->len - *property;
    return 0;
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

void vorn_negate_num_string(qval* value)
{
    if (value->type == QVAL_TYPE_LONG && value->lval != 0) {
        value->lval = -value->lval;
    } else if (value->type == QVAL_TYPE_LONG) {
        qval_set_bytes(value, "-0", 2);
    } else {
        vorn_string* number = value->str;
        qval_set_string(value, vorn_string_concat2("-", 1, number->val, number->len));
        vorn_string_release(number);
    }
}

size_t vorn_dirname(char* path, size_t length)
{
    if (length == 0) return 0;
    size_t end = length;
    while (end > 0 && path[end - 1] == '/') end--;
    if (end == 0) {
        path[0] = '/';
        path[1] = '\0';
        return 1;
    }
    while (end > 0 && path[end - 1] != '/') end--;
    if (end == 0) {
        path[0] = '.';
        path[1] = '\0';
        return 1;
    }
    while (end > 1 && path[end - 1] == '/') end--;
    path[end] = '\0';
    return end;
}
