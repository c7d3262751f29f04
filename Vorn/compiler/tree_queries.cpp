/* Questions about syntax trees that several parts of the compiler ask before they emit anything. */
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/compiler/auto_globals.h"
#include "Vorn/compiler/compile.h"

namespace {

/// The name of `$name`; null when the name is computed.
qval* constant_variable_name(vorn_ast* ast)
{
    return ast->kind == VORN_AST_VAR && ast->child[0]->kind == VORN_AST_QVAL ? vorn_ast_get_qval(ast->child[0]) : nullptr;
}

/// Interned, because an undefined capture leaves its key to no destructor.
void add_use(vorn_closure_info* info, vorn_ast* name) { vorn_hash_add_empty_element(&info->uses, compiling::intern_name(name)); }

} // namespace

vorn_string* compiling::intern_name(vorn_ast* ast)
{
    qval* name = vorn_ast_get_qval(ast);
    qval_set_string(name, vorn_new_interned_string(name->str));
    return name->str;
}

bool compiling::is_left_leaning(uint32_t kind)
{
    return kind == VORN_AST_BINARY_OP || kind == VORN_AST_GREATER || kind == VORN_AST_GREATER_EQUAL || kind == VORN_AST_AND || kind == VORN_AST_OR;
}

bool compiling::gives_truth(const vorn_ast* ast)
{
    switch (ast->kind) {
    case VORN_AST_GREATER:
    case VORN_AST_GREATER_EQUAL:
    case VORN_AST_AND:
    case VORN_AST_OR:
    case VORN_AST_ISSET:
    case VORN_AST_EMPTY:
    case VORN_AST_INSTANCEOF: return true;
    case VORN_AST_UNARY_OP: return ast->attr == VORN_BOOL_NOT;
    case VORN_AST_BINARY_OP: return ast->attr >= VORN_BOOL_XOR && ast->attr <= VORN_IS_SMALLER_OR_EQUAL;
    default: return false;
    }
}

bool vorn_ast_is_short_circuited(const vorn_ast* ast)
{
    for (;;) {
        switch (ast->kind) {
        case VORN_AST_NULLSAFE_PROP:
        case VORN_AST_NULLSAFE_METHOD_CALL: return true;
        case VORN_AST_DIM:
        case VORN_AST_PROP:
        case VORN_AST_STATIC_PROP:
        case VORN_AST_METHOD_CALL:
        case VORN_AST_STATIC_CALL: ast = ast->child[0]; break;
        default: return false;
        }
    }
}

void vorn_ensure_writable_variable(const vorn_ast* ast)
{
    switch (ast->kind) {
    case VORN_AST_CALL: vorn_error_noreturn(E_COMPILE_ERROR, "Can't use function return value in write context");
    case VORN_AST_METHOD_CALL:
    case VORN_AST_NULLSAFE_METHOD_CALL:
    case VORN_AST_STATIC_CALL: vorn_error_noreturn(E_COMPILE_ERROR, "Can't use method return value in write context");
    }
    if (vorn_ast_is_short_circuited(ast)) vorn_error_noreturn(E_COMPILE_ERROR, "Can't use nullsafe operator in write context");
}

bool vorn_propagate_list_refs(vorn_ast* list)
{
    bool has_refs = false;
    for (vorn_ast* element : vorn_ast_list_children(list)) {
        if (!element || element->kind != VORN_AST_ARRAY_ELEM) continue;
        if (element->child[0]->kind == VORN_AST_ARRAY) element->attr = vorn_propagate_list_refs(element->child[0]);
        has_refs |= element->attr != 0;
    }
    return has_refs;
}

bool vorn_is_assign_to_self(vorn_ast* var_ast, vorn_ast* expr_ast)
{
    qval* value_name = constant_variable_name(expr_ast);
    if (!value_name) return false;
    while (var_ast->kind >= VORN_AST_DIM && var_ast->kind <= VORN_AST_STATIC_PROP) var_ast = var_ast->child[0];
    if (var_ast->kind != VORN_AST_VAR) return false;
    qval* base_name = constant_variable_name(var_ast);
    if (!base_name) return true; // `$$name` may be any variable

    vorn_string *first_copy, *second_copy;
    vorn_string* base = qval_get_tmp_string(base_name, &second_copy);
    bool same = vorn_string_equals(qval_get_tmp_string(value_name, &first_copy), base) || vorn_string_equals_literal(base, "GLOBALS");
    vorn_string_release_if_any(first_copy);
    vorn_string_release_if_any(second_copy);
    return same;
}

bool compiling::may_be_same_place(vorn_ast* place, vorn_ast* other)
{
    const auto beginning = [](vorn_ast* ast) {
        while (ast->kind == VORN_AST_DIM || ast->kind == VORN_AST_PROP) ast = ast->child[0];
        return ast;
    };
    place = beginning(place);
    return place->kind == VORN_AST_STATIC_PROP ? beginning(other)->kind == VORN_AST_STATIC_PROP : vorn_is_assign_to_self(other, place);
}

void vorn_find_implicit_binds(vorn_closure_info* info, vorn_ast* ast)
{
    // Long chains of operators lean to the left, so the first child is followed by looping.
    while (ast) {
        if (qval* name = constant_variable_name(ast)) {
            if (name->type == QVAL_TYPE_STRING && !vorn_is_auto_global(name->str) && !vorn_string_equals_literal(name->str, "this"))
                add_use(info, ast->child[0]);
            return;
        }
        if (ast->kind == VORN_AST_VAR) info->varvars_used = true;

        if (ast->kind == VORN_AST_CLOSURE) {
            // A closure takes only what its own list names.
            if (vorn_ast* uses = vorn_ast_get_decl(ast)->child[1])
                for (vorn_ast* use : vorn_ast_list_children(uses)) add_use(info, use);
            return;
        }
        if (ast->kind == VORN_AST_ARROW_FUNC) {
            ast = vorn_ast_get_decl(ast)->child[2];
        } else if (vorn_ast_is_list(ast)) {
            for (vorn_ast* child : vorn_ast_list_children(ast)) vorn_find_implicit_binds(info, child);
            return;
        } else if (ast->kind >= 256) {
            for (uint32_t i = 1; i < vorn_ast_num_children(ast); i++) vorn_find_implicit_binds(info, ast->child[i]);
            ast = ast->child[0];
        } else {
            return;
        }
    }
}
