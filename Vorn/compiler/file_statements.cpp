/* Statements about the file itself: declare, namespace, use, const and __halt_compiler.

   Some of them must come first in a file. compiler_globals.ast is the file's statement list, in which they look for themselves. */
#include "Vorn/base/errors.h"
#include "Vorn/base/operators.h"
#include "Vorn/base/property_names.h"
#include "Vorn/compiler/compile.h"
#include "Vorn/compiler/services.h"
#include "Vorn/language/scanner.h"
#include "Vorn/language/source.h"

namespace {

vorn_file_context& file() { return compiler_globals.file_context; }

/// Whether only declare statements, and empty ones where they are allowed, stand before this one.
bool is_first_statement(const vorn_ast* ast, bool allow_empty)
{
    for (const vorn_ast* statement : vorn_ast_list_children(compiler_globals.ast)) {
        if (statement == ast) return true;
        if (statement ? statement->kind != VORN_AST_DECLARE : !allow_empty) return false;
    }
    return false;
}

// --- declare

void declare_ticks(vorn_ast** value_ast)
{
    qval value;
    vorn_const_expr_to_qval(&value, value_ast);
    file().ticks = qval_get_long(&value);
    qval_release_plain(&value);
}

void declare_strict_types(vorn_ast* ast, const qval* value)
{
    if (!is_first_statement(ast, false))
        vorn_error_noreturn(E_COMPILE_ERROR, "strict_types declaration must be the very first statement in the script");
    if (ast->child[1]) vorn_error_noreturn(E_COMPILE_ERROR, "strict_types declaration must not use block mode");
    if (value->type != QVAL_TYPE_LONG || (value->lval != 0 && value->lval != 1))
        vorn_error_noreturn(E_COMPILE_ERROR, "strict_types declaration must have 0 or 1 as its value");
    if (value->lval == 1) compiler_globals.active_op_array->fn_flags |= VORN_FN_STRICT_TYPES;
}

// --- use

vorn_array* import_table(uint32_t kind)
{
    vorn_array** table = kind == VORN_IMPORT_FUNCTION ? &file().imports_function
        : kind == VORN_IMPORT_CONST                   ? &file().imports_const
                                                      : &file().imports;
    if (!*table) *table = vorn_new_table(8, vorn_import_entry_dtor);
    return *table;
}

/// The name under which the file knows an import: its alias, or the last part of what is imported.
vorn_string* import_alias(vorn_ast* element)
{
    if (element->child[1]) return vorn_string_hold(vorn_ast_get_str(element->child[1]));
    vorn_string* name = vorn_ast_get_str(element->child[0]);
    if (auto* backslash = static_cast<const char*>(memrchr(name->val, '\\', name->len)))
        return vorn_string_init(backslash + 1, name->val + name->len - backslash - 1, false);
    if (!file().current_namespace) vorn_error(E_WARNING, "The use statement with non-compound name '%s' has no effect", name->val);
    return vorn_string_hold(name);
}

/// Refuses an alias that this file has declared as something else.
void check_declared_symbol(uint32_t kind, const vorn_string* alias, const vorn_string* imported, vorn_string* key)
{
    const vorn_string* current = file().current_namespace;
    if (!current) {
        if (vorn_have_seen_symbol(key, kind)) vorn_check_import_conflict(kind, alias, imported, key);
        return;
    }
    vorn_string* declared = vorn_concat_names(current->val, current->len, key->val, key->len);
    vorn_str_tolower(declared->val, kind == VORN_IMPORT_CONST ? 0 : current->len);
    if (vorn_have_seen_symbol(declared, kind)) vorn_check_import_conflict(kind, alias, imported, declared);
    vorn_string_release(declared);
}

void compile_use_element(vorn_ast* element, uint32_t kind)
{
    vorn_string *imported = vorn_ast_get_str(element->child[0]), *alias = import_alias(element);
    vorn_string* key = kind == VORN_IMPORT_CONST ? vorn_string_hold(alias) : vorn_string_tolower(alias);
    if (kind == VORN_IMPORT_CLASS && vorn_is_reserved_class_name(alias))
        vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use %s as %s because '%s' is a special class name", imported->val, alias->val, alias->val);
    check_declared_symbol(kind, alias, imported, key);

    vorn_string* target = vorn_new_interned_string(vorn_string_hold(imported));
    if (!vorn_hash_add_ptr(import_table(kind), key, target)) {
        const char* what = kind == VORN_IMPORT_FUNCTION ? " function" : kind == VORN_IMPORT_CONST ? " const" : "";
        vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use%s %s as %s because the name is already in use", what, imported->val, alias->val);
    }
    vorn_string_release(key);
    vorn_string_release(alias);
}

// --- namespace

void check_namespace_mixture(bool is_bracketed)
{
    if (!file().has_bracketed_namespaces) {
        if (!file().current_namespace || !is_bracketed) return;
    } else if (is_bracketed) {
        if (file().in_namespace) vorn_error_noreturn(E_COMPILE_ERROR, "Namespace declarations cannot be nested");
        return;
    }
    vorn_error_noreturn(E_COMPILE_ERROR, "Cannot mix bracketed namespace declarations with unbracketed namespace declarations");
}

} // namespace

void vorn_compile_declare(vorn_ast* ast)
{
    int64_t outer_ticks = file().ticks;
    for (vorn_ast* directive : vorn_ast_list_children(ast->child[0])) {
        vorn_string* name = vorn_ast_get_str(directive->child[0]);
        vorn_ast** value_ast = &directive->child[1];
        if ((*value_ast)->kind != VORN_AST_QVAL) vorn_error_noreturn(E_COMPILE_ERROR, "declare(%s) value must be a literal", name->val);
        if (vorn_string_equals_literal_ci(name, "ticks")) {
            declare_ticks(value_ast);
        } else if (vorn_string_equals_literal_ci(name, "encoding")) {
            if (!is_first_statement(ast, false))
                vorn_error_noreturn(E_COMPILE_ERROR, "Encoding declaration pragma must be the very first statement in the script");
        } else if (vorn_string_equals_literal_ci(name, "strict_types")) {
            declare_strict_types(ast, vorn_ast_get_qval(*value_ast));
        } else {
            vorn_error(E_COMPILE_WARNING, "Unsupported declare '%s'", name->val);
        }
    }
    if (!ast->child[1]) return;
    vorn_compile_stmt(ast->child[1]);
    file().ticks = outer_ticks;
}

void vorn_compile_namespace(vorn_ast* ast)
{
    vorn_ast *name_ast = ast->child[0], *body = ast->child[1];
    check_namespace_mixture(body);
    bool is_first = body ? !file().has_bracketed_namespaces : !file().current_namespace;
    if (is_first && !is_first_statement(ast, true))
        vorn_error_noreturn(
            E_COMPILE_ERROR, "Namespace declaration statement has to be the very first statement or after any declare call in the script");

    vorn_end_namespace();
    if (name_ast) {
        vorn_string* name = vorn_ast_get_str(name_ast);
        if (vorn_string_equals_literal_ci(name, "namespace")) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use '%s' as namespace name", name->val);
        file().current_namespace = vorn_string_hold(name);
    }
    file().in_namespace = true;
    if (!body) return;
    file().has_bracketed_namespaces = true;
    vorn_compile_top_stmt(body);
    vorn_end_namespace();
}

void vorn_compile_use(vorn_ast* ast)
{
    for (vorn_ast* element : vorn_ast_list_children(ast)) compile_use_element(element, ast->attr);
}

void vorn_compile_group_use(vorn_ast* ast)
{
    const vorn_string* prefix = vorn_ast_get_str(ast->child[0]);
    for (vorn_ast* element : vorn_ast_list_children(ast->child[1])) {
        qval* name = vorn_ast_get_qval(element->child[0]);
        vorn_string* full_name = vorn_concat_names(prefix->val, prefix->len, name->str->val, name->str->len);
        vorn_string_release(name->str);
        qval_set_string(name, full_name);
        compile_use_element(element, ast->attr ? ast->attr : element->attr);
    }
}

void vorn_compile_const_decl(vorn_ast* ast)
{
    for (vorn_ast* element : vorn_ast_list_children(ast)) {
        vorn_string* written = vorn_ast_get_str(element->child[0]);
        znode name_node, value = { VORN_OPERAND_CONST, 0, {} };
        vorn_const_expr_to_qval(&value.u.constant, &element->child[1]);
        if ((written->len == 4 || written->len == 5) && _vorn_get_special_const(written->val, written->len))
            vorn_error_noreturn(E_COMPILE_ERROR, "Cannot redeclare constant '%s'", written->val);

        vorn_string* name = vorn_new_interned_string(vorn_prefix_with_ns(written));
        auto* import = file().imports_const ? static_cast<const vorn_string*>(vorn_hash_find_ptr(file().imports_const, written)) : nullptr;
        if (import && !vorn_string_equals(import, name))
            vorn_error_noreturn(E_COMPILE_ERROR, "Cannot declare const %s because the name is already in use", written->val);
        vorn_register_seen_symbol(name, VORN_SYMBOL_CONST);
        emit::set_constant_string(&name_node, name);
        vorn_emit_op(nullptr, VORN_DECLARE_CONST, &name_node, &value);
    }
}

void vorn_compile_halt_compiler(vorn_ast* ast)
{
    if (file().has_bracketed_namespaces && file().in_namespace)
        vorn_error_noreturn(E_COMPILE_ERROR, "__HALT_COMPILER() can only be used from the outermost scope");
    constexpr char constant[] = "__COMPILER_HALT_OFFSET__";
    const vorn_string* filename = vorn_get_compiled_filename();
    vorn_string* name = vorn_mangle_property_name(constant, sizeof constant - 1, filename->val, filename->len, false);
    vorn_register_long_constant(name->val, name->len, vorn_ast_get_qval(ast->child[0])->lval, 0, 0);
    vorn_string_release(name);
}
