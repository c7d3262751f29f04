/* Constant expressions at run time: the trees that wait in constants, defaults and static variables until their first use.

   `result` gets a complete value with its own reference, or nothing at all after an error. Looking up a constant can run the
   autoloader, a warning the script's error handler. */
#include "Vorn/api/builders.h"
#include "Vorn/api/constants.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/nesting.h"
#include "Vorn/base/operators.h"
#include "Vorn/compiler/op_array.h"
#include "Vorn/language/ast.h"
#include "Vorn/vm/dimensions.h"
#include "Vorn/vm/errors.h"

namespace {

int copy_constant(qval* result, vorn_string* name, vorn_class_entry* scope, uint16_t flags)
{
    qval* constant = vorn_get_constant_ex(name, scope, flags);
    if (!constant) {
        qval_set_undef(result);
        return -1;
    }
    qval_copy_or_duplicate(result, constant);
    return 0;
}

int class_name(qval* result, uint16_t which, vorn_class_entry* scope)
{
    bool self = which == VORN_LOOKUP_SELF;
    if (!scope) {
        vorn_throw_error(nullptr, "Cannot use \"%s\" when no class scope is active", self ? "self" : "parent");
        return -1;
    }
    if (!self && !scope->parent) {
        vorn_throw_error(nullptr, "Cannot use \"parent\" when current class scope has no parent");
        return -1;
    }
    qval_set_string(result, vorn_string_hold(self ? scope->name : scope->parent->name));
    return 0;
}

/// Two operands, evaluated in their order.
template <typename Operation> int with_both(qval* result, vorn_ast* ast, vorn_class_entry* scope, Operation operation)
{
    qval left, right;
    if (vorn_ast_evaluate(&left, ast->child[0], scope) != 0) return -1;
    if (vorn_ast_evaluate(&right, ast->child[1], scope) != 0) {
        qval_release_plain(&left);
        return -1;
    }
    int status = operation(result, &left, &right);
    qval_release_plain(&left);
    qval_release_plain(&right);
    return status;
}

/// "a" . B . "c" … leans to the left as deep as it is long: down to its first operand, then up again operation by operation.
int binary_chain(qval* result, vorn_ast* ast, vorn_class_entry* scope)
{
    size_t depth = 0;
    for (vorn_ast* node = ast; node->kind == VORN_AST_BINARY_OP; node = node->child[0]) depth++;
    auto chain = static_cast<vorn_ast**>(_safe_emalloc(depth, sizeof(vorn_ast*), 0));
    vorn_ast* node = ast;
    for (size_t i = depth; i-- > 0; node = node->child[0]) chain[i] = node;

    qval left;
    int status = vorn_ast_evaluate(&left, node, scope);
    for (size_t i = 0; i < depth && status == 0; i++) {
        qval right, value;
        status = vorn_ast_evaluate(&right, chain[i]->child[1], scope);
        if (status == 0) {
            status = get_binary_op(chain[i]->attr)(&value, &left, &right);
            qval_release_plain(&right);
        }
        qval_release_plain(&left);
        if (status == 0) qval_copy_value(&left, &value);
    }
    _efree(chain);
    if (status == 0) qval_copy_value(result, &left);
    return status;
}

int unary(qval* result, vorn_ast* ast, vorn_class_entry* scope)
{
    qval operand, factor;
    if (vorn_ast_evaluate(&operand, ast->child[0], scope) != 0) return -1;
    int status;
    if (ast->kind == VORN_AST_UNARY_OP) {
        status = get_unary_op(ast->attr)(result, &operand);
    } else {
        qval_set_int(&factor, ast->kind == VORN_AST_UNARY_PLUS ? 1 : -1);
        status = mul_function(result, &operand, &factor);
    }
    qval_release_plain(&operand);
    return status;
}

/// && and ||: `decisive` is the truth of the left operand that settles the result.
int logical(qval* result, vorn_ast* ast, vorn_class_entry* scope, bool decisive)
{
    for (vorn_ast* operand : { ast->child[0], ast->child[1] }) {
        qval value;
        if (vorn_ast_evaluate(&value, operand, scope) != 0) return -1;
        bool truth = qval_is_true(&value);
        qval_release_plain(&value);
        qval_set_bool(result, truth);
        if (truth == decisive) break;
    }
    return 0;
}

int conditional(qval* result, vorn_ast* ast, vorn_class_entry* scope)
{
    qval condition;
    if (vorn_ast_evaluate(&condition, ast->child[0], scope) != 0) return -1;
    bool truth = qval_is_true(&condition);
    if (truth && !ast->child[1]) {
        qval_copy_value(result, &condition);
        return 0;
    }
    qval_release_plain(&condition);
    return vorn_ast_evaluate(result, ast->child[truth ? 1 : 2], scope);
}

int coalesce(qval* result, vorn_ast* ast, vorn_class_entry* scope)
{
    if (vorn_ast_evaluate(result, ast->child[0], scope) != 0) return -1;
    return result->type > QVAL_TYPE_NULL ? 0 : vorn_ast_evaluate(result, ast->child[1], scope);
}

int dimension(qval* result, vorn_ast* ast, vorn_class_entry* scope)
{
    if (!ast->child[1]) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use [] for reading");
    int mode = ast->attr & VORN_DIM_ISSET ? VORN_ACCESS_ISSET : VORN_ACCESS_READ;
    return with_both(result, ast, scope, [mode](qval* result, qval* container, qval* key) {
        vorn_fetch_dimension_const(result, container, key, mode);
        if (!executor_globals.exception) return 0;
        qval_release_plain(result);
        return -1;
    });
}

int append(vorn_array* array, qval* value)
{
    if (vorn_hash_next_index_insert(array, value)) return 0;
    qval_release_plain(value);
    vorn_cannot_add_element();
    return -1;
}

int unpack(vorn_array* array, qval* source)
{
    if (source->type != QVAL_TYPE_ARRAY) {
        vorn_throw_error(nullptr, "Only arrays and Traversables can be unpacked");
        return -1;
    }
    for (vorn_element bucket : elements(source->arr)) {
        if (bucket.key) {
            vorn_throw_error(nullptr, "Cannot unpack array with string keys");
            return -1;
        }
        qval value;
        qval_copy_deref(&value, &bucket.val);
        if (append(array, &value) != 0) return -1;
    }
    return 0;
}

int add_element(vorn_array* array, vorn_ast* ast, vorn_class_entry* scope)
{
    qval key, value;
    if (ast->kind == VORN_AST_UNPACK) {
        if (vorn_ast_evaluate(&value, ast->child[0], scope) != 0) return -1;
        int status = unpack(array, &value);
        qval_release_plain(&value);
        return status;
    }
    if (!ast->child[1]) return vorn_ast_evaluate(&value, ast->child[0], scope) == 0 ? append(array, &value) : -1;
    if (vorn_ast_evaluate(&key, ast->child[1], scope) != 0) return -1;
    int status = vorn_ast_evaluate(&value, ast->child[0], scope);
    if (status == 0) {
        status = array_set_qval_key(array, &key, &value);
        qval_release_plain(&value);
    }
    qval_release_plain(&key);
    return status;
}

int array_literal(qval* result, vorn_ast* ast, vorn_class_entry* scope)
{
    vorn_ast_list* list = vorn_ast_get_list(ast);
    if (!list->children) {
        qval_set_empty_array(result);
        return 0;
    }
    vorn_array* array = vorn_new_array(list->children);
    for (vorn_ast* element : vorn_ast_list_children(ast)) {
        if (add_element(array, element, scope) != 0) {
            vorn_array_destroy(array);
            return -1;
        }
    }
    qval_set_array(result, array);
    return 0;
}

} // namespace

int vorn_ast_evaluate(qval* result, vorn_ast* ast, vorn_class_entry* scope)
{
    vorn_check_nesting();
    switch (ast->kind) {
    case VORN_AST_QVAL: qval_copy(result, vorn_ast_get_qval(ast)); return 0;
    case VORN_AST_CONSTANT: return copy_constant(result, vorn_ast_get_str(ast), scope, ast->attr);
    case VORN_AST_CONSTANT_CLASS: qval_set_string(result, scope ? vorn_string_hold(scope->name) : vorn_empty_string); return 0;
    case VORN_AST_CLASS_NAME: return class_name(result, ast->attr, scope);
    case VORN_AST_UNARY_PLUS:
    case VORN_AST_UNARY_MINUS:
    case VORN_AST_UNARY_OP: return unary(result, ast, scope);
    case VORN_AST_BINARY_OP: return binary_chain(result, ast, scope);
    case VORN_AST_GREATER:
        return with_both(result, ast, scope, [](qval* result, qval* left, qval* right) { return is_smaller_function(result, right, left); });
    case VORN_AST_GREATER_EQUAL:
        return with_both(result, ast, scope, [](qval* result, qval* left, qval* right) { return is_smaller_or_equal_function(result, right, left); });
    case VORN_AST_AND: return logical(result, ast, scope, false);
    case VORN_AST_OR: return logical(result, ast, scope, true);
    case VORN_AST_COALESCE: return coalesce(result, ast, scope);
    case VORN_AST_CONDITIONAL: return conditional(result, ast, scope);
    case VORN_AST_DIM: return dimension(result, ast, scope);
    case VORN_AST_ARRAY: return array_literal(result, ast, scope);
    default: vorn_throw_error(nullptr, "Unsupported constant expression"); return -1;
    }
}
