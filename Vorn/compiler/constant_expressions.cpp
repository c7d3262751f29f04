/* Constant folding, and the values of defaults, constants and attribute arguments.

   Folding replaces a node in place by a value node, and only when the operation cannot fail or warn: whatever could is left to
   run time, so that scripts see the error where they can catch it. What does not fold in a default is kept as a copied tree
   and computed on first use.
   Chains such as 'a' . B . 'c' … lean to the left and can be thousands of links long: they are walked, never recursed into. */
#include "Vorn/base/errors.h"
#include "Vorn/base/nesting.h"
#include "Vorn/base/operators.h"
#include "Vorn/base/property_names.h"
#include "Vorn/compiler/compile.h"

namespace {

/// Puts the value, whose reference the tree takes over, in place of the node.
void replace_by_value(vorn_ast** slot, const qval* value)
{
    uint32_t lineno = vorn_ast_get_lineno(*slot);
    vorn_ast_destroy(*slot);
    *slot = vorn_ast_create_qval_with_lineno(value, lineno);
}

qval* folded(vorn_ast* ast) { return ast->kind == VORN_AST_QVAL ? vorn_ast_get_qval(ast) : nullptr; }

/// The element that the child holds takes the place of the whole node.
void replace_by_child(vorn_ast** slot, uint32_t index)
{
    vorn_ast* ast = *slot;
    vorn_ast* child = ast->child[index];
    ast->child[index] = nullptr;
    vorn_ast_destroy(ast);
    *slot = child;
}

// --- Operators with two operands

/// Computes the node from its folded children; false when it has to stay.
bool evaluate_operator(qval* result, vorn_ast* ast)
{
    qval *left = folded(ast->child[0]), *right = folded(ast->child[1]);
    switch (ast->kind) {
    case VORN_AST_AND:
    case VORN_AST_OR: {
        if (!left) return false;
        bool decides = ast->kind == VORN_AST_OR;
        if (qval_is_true(left) == decides) {
            qval_set_bool(result, decides);
            return true;
        }
        if (right) qval_set_bool(result, qval_is_true(right));
        return right;
    }
    case VORN_AST_BINARY_OP: return left && right && compiling::fold_binary(result, ast->attr, left, right);
    case VORN_AST_GREATER: return left && right && is_smaller_function(result, right, left) == 0;
    default: return left && right && is_smaller_or_equal_function(result, right, left) == 0;
    }
}

void fold_operators(vorn_ast** slot)
{
    uint32_t length = 0;
    for (vorn_ast* ast = *slot; compiling::is_left_leaning(ast->kind); ast = ast->child[0]) length++;
    auto** chain = static_cast<vorn_ast***>(vorn_arena_alloc(&compiler_globals.ast_arena, length * sizeof(vorn_ast**)));
    for (uint32_t i = 0; i < length; i++, slot = &(*slot)->child[0]) chain[i] = slot;

    vorn_eval_const_expr(slot);
    while (length-- > 0) {
        vorn_eval_const_expr(&(*chain[length])->child[1]);
        qval result;
        if (evaluate_operator(&result, *chain[length])) replace_by_value(chain[length], &result);
    }
}

// --- Elements of constant arrays and strings

bool fetch_array_element(qval* result, const vorn_array* array, const qval* offset)
{
    qval* element = nullptr;
    if (offset->type == QVAL_TYPE_LONG)
        element = vorn_hash_index_find(array, offset->lval);
    else if (offset->type == QVAL_TYPE_STRING)
        element = vorn_symtable_find(array, offset->str);
    if (element) qval_copy(result, element);
    return element;
}

bool fetch_string_offset(qval* result, const vorn_string* string, const qval* offset)
{
    int64_t index;
    if (offset->type == QVAL_TYPE_LONG)
        index = offset->lval;
    else if (offset->type != QVAL_TYPE_STRING
        || vorn_numeric_string(offset->str->val, offset->str->len, &index, nullptr, false, nullptr) != QVAL_TYPE_LONG)
        return false;
    if (index < 0 || static_cast<uint64_t>(index) >= string->len) return false;
    qval_set_string(result, vorn_one_char_string[static_cast<unsigned char>(string->val[index])]);
    return true;
}

void fold_dimension(vorn_ast** slot)
{
    vorn_ast* ast = *slot;
    if (!ast->child[1]) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use [] for reading");
    if (ast->attr & VORN_DIM_BRACES)
        vorn_error_noreturn(E_COMPILE_ERROR, "Array and string offset access syntax with curly braces is no longer supported");
    // In `a[b][c] ?? d` the inner elements may be missing as well.
    if (ast->attr & VORN_DIM_ISSET && ast->child[0]->kind == VORN_AST_DIM) ast->child[0]->attr |= VORN_DIM_ISSET;

    vorn_eval_const_expr(&ast->child[0]);
    vorn_eval_const_expr(&ast->child[1]);
    qval *container = folded(ast->child[0]), *offset = folded(ast->child[1]), result;
    if (!container || !offset) return;
    switch (container->type) {
    case QVAL_TYPE_ARRAY:
        if (!fetch_array_element(&result, container->arr, offset)) return;
        break;
    case QVAL_TYPE_STRING:
        if (!fetch_string_offset(&result, container->str, offset)) return;
        break;
    case QVAL_TYPE_UNDEF:
    case QVAL_TYPE_NULL:
    case QVAL_TYPE_FALSE: qval_set_null(&result); break;
    default: return;
    }
    replace_by_value(slot, &result);
}

// --- The other kinds

void fold_constant_name(vorn_ast** slot)
{
    vorn_ast* name_ast = (*slot)->child[0];
    bool is_fully_qualified;
    vorn_string* name = vorn_resolve_const_name(vorn_ast_get_str(name_ast), name_ast->attr, &is_fully_qualified);
    qval result;
    bool known = vorn_try_ct_eval_const(&result, name, is_fully_qualified);
    vorn_string_release(name);
    if (known) replace_by_value(slot, &result);
}

void fold_class_constant(vorn_ast** slot)
{
    vorn_ast* ast = *slot;
    vorn_eval_const_expr(&ast->child[0]);
    vorn_eval_const_expr(&ast->child[1]);
    if (!folded(ast->child[0]) || !folded(ast->child[1]) || folded(ast->child[1])->type != QVAL_TYPE_STRING) return;

    qval result;
    if (compiling::fold_class_constant(&result, ast->child[0], vorn_ast_get_str(ast->child[1]))) replace_by_value(slot, &result);
}

void fold_class_name(vorn_ast** slot)
{
    vorn_ast* class_ast = (*slot)->child[0];
    if (!class_ast || class_ast->kind != VORN_AST_QVAL) return;
    if (folded(class_ast)->type != QVAL_TYPE_STRING) vorn_error_noreturn(E_COMPILE_ERROR, "Illegal class name");
    qval result;
    if (vorn_try_compile_const_expr_resolve_class_name(&result, class_ast)) replace_by_value(slot, &result);
}

void fold_coalesce(vorn_ast** slot)
{
    vorn_ast* ast = *slot;
    if (ast->child[0]->kind == VORN_AST_DIM) ast->child[0]->attr |= VORN_DIM_ISSET;
    vorn_eval_const_expr(&ast->child[0]);
    qval* left = folded(ast->child[0]);
    if (left && left->type > QVAL_TYPE_NULL) return replace_by_child(slot, 0);
    vorn_eval_const_expr(&ast->child[1]);
    if (left) replace_by_child(slot, 1);
}

void fold_conditional(vorn_ast** slot)
{
    vorn_ast* ast = *slot;
    vorn_eval_const_expr(&ast->child[0]);
    if (qval* condition = folded(ast->child[0])) {
        uint32_t chosen = !qval_is_true(condition) ? 2 : ast->child[1] ? 1 : 0;
        replace_by_child(slot, chosen);
        return vorn_eval_const_expr(slot);
    }
    vorn_eval_const_expr(&ast->child[1]);
    vorn_eval_const_expr(&ast->child[2]);
}

void fold_unary(vorn_ast** slot)
{
    vorn_ast* ast = *slot;
    vorn_eval_const_expr(&ast->child[0]);
    qval *operand = folded(ast->child[0]), result;
    if (!operand) return;
    bool known
        = ast->kind == VORN_AST_UNARY_OP ? compiling::fold_unary(&result, ast->attr, operand) : compiling::fold_sign(&result, ast->kind, operand);
    if (known) replace_by_value(slot, &result);
}

// --- Constant arrays

/// Folds all elements; true when the whole array is then made of values.
bool fold_elements(vorn_ast_list* list)
{
    bool is_constant = true;
    vorn_ast* previous = nullptr;
    for (uint32_t i = 0; i < list->children; i++) {
        vorn_ast* element = list->child[i];
        if (!element) {
            if (previous) compiler_globals.compiled_lineno = vorn_ast_get_lineno(previous);
            vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use empty array elements in arrays");
        }
        bool by_reference = element->kind == VORN_AST_ARRAY_ELEM && element->attr;
        if (!by_reference) vorn_eval_const_expr(&element->child[0]);
        if (by_reference || !folded(element->child[0])) is_constant = false;
        if (element->kind == VORN_AST_ARRAY_ELEM && element->child[1]) {
            vorn_eval_const_expr(&element->child[1]);
            if (!folded(element->child[1])) is_constant = false;
        }
        previous = element;
    }
    return is_constant;
}

/// False when the next free key is exhausted.
bool append_copy(vorn_array* array, const qval* value)
{
    qval copy;
    qval_copy(&copy, value);
    if (vorn_hash_next_index_insert(array, &copy)) return true;
    qval_release_plain(&copy);
    return false;
}

bool append_unpacked(vorn_array* array, const qval* source)
{
    if (source->type != QVAL_TYPE_ARRAY) vorn_error_noreturn(E_COMPILE_ERROR, "Only arrays and Traversables can be unpacked");
    for (vorn_element bucket : elements(source->arr)) {
        if (bucket.key) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot unpack array with string keys");
        if (!append_copy(array, &bucket.val)) return false;
    }
    return true;
}

void store_under_key(vorn_array* array, const qval* key, const qval* value)
{
    qval copy;
    qval_copy(&copy, value);
    switch (key->type) {
    case QVAL_TYPE_NULL: vorn_hash_update(array, vorn_empty_string, &copy); break;
    case QVAL_TYPE_FALSE: vorn_hash_index_update(array, 0, &copy); break;
    case QVAL_TYPE_TRUE: vorn_hash_index_update(array, 1, &copy); break;
    case QVAL_TYPE_LONG: vorn_hash_index_update(array, key->lval, &copy); break;
    case QVAL_TYPE_DOUBLE: vorn_hash_index_update(array, vorn_dval_to_lval(key->dval), &copy); break;
    case QVAL_TYPE_STRING: vorn_symtable_update(array, key->str, &copy); break;
    default: vorn_error_noreturn(E_COMPILE_ERROR, "Illegal offset type");
    }
}

bool fill_array(vorn_array* array, vorn_ast_list* list)
{
    for (uint32_t i = 0; i < list->children; i++) {
        vorn_ast* element = list->child[i];
        qval* value = vorn_ast_get_qval(element->child[0]);
        if (element->kind == VORN_AST_UNPACK) {
            if (!append_unpacked(array, value)) return false;
        } else if (element->child[1]) {
            store_under_key(array, vorn_ast_get_qval(element->child[1]), value);
        } else if (!append_copy(array, value)) {
            return false;
        }
    }
    return true;
}

// --- What stays for run time

void resolve_class_constant(vorn_ast** slot)
{
    vorn_ast *ast = *slot, *class_ast = ast->child[0];
    if (class_ast->kind != VORN_AST_QVAL)
        vorn_error_noreturn(E_COMPILE_ERROR, "Dynamic class names are not allowed in compile-time class constant references");

    if (folded(class_ast)->type != QVAL_TYPE_STRING) vorn_error_noreturn(E_COMPILE_ERROR, "Illegal class name");

    vorn_string* class_name = vorn_ast_get_str(class_ast);
    uint32_t fetch_type = vorn_get_class_fetch_type_ast(class_ast);
    if (fetch_type == VORN_LOOKUP_STATIC) vorn_error_noreturn(E_COMPILE_ERROR, "\"static::\" is not allowed in compile-time constants");
    class_name = fetch_type == VORN_LOOKUP_DEFAULT ? vorn_resolve_class_name(class_name, class_ast->attr) : vorn_string_hold(class_name);

    vorn_string* name = vorn_create_member_string(class_name, vorn_ast_get_str(ast->child[1]));
    vorn_string_release(class_name);
    vorn_ast_destroy(ast);
    *slot = vorn_ast_create_constant(name, fetch_type | VORN_LOOKUP_EXCEPTION);
}

void resolve_class_name(vorn_ast** slot)
{
    vorn_ast *ast = *slot, *class_ast = ast->child[0];
    if (!class_ast) return;
    if (class_ast->kind != VORN_AST_QVAL) vorn_error_noreturn(E_COMPILE_ERROR, "(expression)::class cannot be used in constant expressions");
    uint32_t fetch_type = vorn_get_class_fetch_type_ast(class_ast);
    if (fetch_type == VORN_LOOKUP_STATIC) vorn_error_noreturn(E_COMPILE_ERROR, "static::class cannot be used for compile-time class name resolution");
    vorn_ast_destroy(ast);
    *slot = vorn_ast_create_1(VORN_AST_CLASS_NAME, nullptr);
    (*slot)->attr = fetch_type;
}

void resolve_constant_name(vorn_ast** slot)
{
    vorn_ast* name_ast = (*slot)->child[0];
    bool is_fully_qualified;
    vorn_string* name = vorn_resolve_const_name(vorn_ast_get_str(name_ast), name_ast->attr, &is_fully_qualified);
    vorn_ast_destroy(*slot);
    bool try_global = !is_fully_qualified && compiler_globals.file_context.current_namespace;
    *slot = vorn_ast_create_constant(name, try_global ? VORN_CONSTANT_UNQUALIFIED_IN_NAMESPACE : 0);
}

bool is_bitwise(uint32_t opcode) { return opcode == VORN_BW_OR || opcode == VORN_BW_AND || opcode == VORN_BW_XOR; }
bool is_no_number(const qval* value)
{
    return value->type == QVAL_TYPE_STRING && !vorn_numeric_string(value->str->val, value->str->len, nullptr, nullptr, false, nullptr);
}

} // namespace

// --- Single operations

bool vorn_binary_op_produces_error(uint32_t opcode, const qval* op1, const qval* op2)
{
    bool array1 = op1->type == QVAL_TYPE_ARRAY, array2 = op2->type == QVAL_TYPE_ARRAY;
    if (opcode == VORN_CONCAT || opcode == VORN_FAST_CONCAT) return array1 || array2;
    if (!vorn_is_arithmetic(uint8_t(opcode))) return false;
    if (array1 || array2) return !(opcode == VORN_ADD && array1 && array2);
    if (is_bitwise(opcode) && op1->type == QVAL_TYPE_STRING && op2->type == QVAL_TYPE_STRING) return false;
    if (is_no_number(op1) || is_no_number(op2)) return true;

    auto* right = const_cast<qval*>(op2);
    switch (opcode) {
    case VORN_MOD: return qval_get_long(right) == 0;
    case VORN_DIV: return qval_get_double(right) == 0;
    case VORN_SL:
    case VORN_SR: return qval_get_long(right) < 0;
    default: return false;
    }
}

bool vorn_unary_op_produces_error(uint32_t opcode, const qval* op)
{
    return opcode == VORN_BW_NOT && (op->type <= QVAL_TYPE_TRUE || op->type == QVAL_TYPE_ARRAY);
}

bool compiling::fold_binary(qval* result, uint32_t opcode, qval* left, qval* right)
{
    if (vorn_binary_op_produces_error(opcode, left, right)) return false;
    get_binary_op(opcode)(result, left, right);
    return true;
}

bool compiling::fold_unary(qval* result, uint32_t opcode, qval* operand)
{
    if (vorn_unary_op_produces_error(opcode, operand)) return false;
    get_unary_op(opcode)(result, operand);
    return true;
}

bool compiling::fold_sign(qval* result, uint32_t kind, qval* operand)
{
    qval factor;
    qval_set_int(&factor, kind == VORN_AST_UNARY_PLUS ? 1 : -1);
    return fold_binary(result, VORN_MUL, operand, &factor);
}

bool compiling::fold_class_constant(qval* result, vorn_ast* class_ast, vorn_string* name)
{
    if (class_ast->kind != VORN_AST_QVAL || vorn_ast_get_qval(class_ast)->type != QVAL_TYPE_STRING) return false;
    bool is_special = vorn_get_class_fetch_type_ast(class_ast) != VORN_LOOKUP_DEFAULT;
    vorn_string* class_name = is_special ? vorn_string_hold(vorn_ast_get_str(class_ast)) : vorn_resolve_class_name_ast(class_ast);
    bool known = vorn_try_ct_eval_class_const(result, class_name, name);
    vorn_string_release(class_name);
    return known;
}

bool vorn_try_ct_eval_array(qval* result, vorn_ast* ast)
{
    vorn_ast_list* list = vorn_ast_get_list(ast);
    if (ast->attr == VORN_ARRAY_SYNTAX_LIST) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use list() as standalone expression");
    if (!fold_elements(list)) return false;
    if (!list->children) {
        qval_set_empty_array(result);
        return true;
    }
    if (fill_array(qval_set_new_array(result, list->children), list)) return true;
    qval_release_plain(result);
    return false;
}

// --- Trees

void vorn_eval_const_expr(vorn_ast** ast_ptr)
{
    vorn_check_nesting();
    vorn_ast* ast = *ast_ptr;
    qval result;
    if (!ast || ast->kind == VORN_AST_QVAL) return;
    if (compiling::is_left_leaning(ast->kind)) return fold_operators(ast_ptr);
    switch (ast->kind) {
    case VORN_AST_MAGIC_CONST:
        if (vorn_try_ct_eval_magic_const(&result, ast->attr, ast->lineno)) replace_by_value(ast_ptr, &result);
        return;
    case VORN_AST_ARRAY:
        if (vorn_try_ct_eval_array(&result, ast)) replace_by_value(ast_ptr, &result);
        return;
    case VORN_AST_CONST: return fold_constant_name(ast_ptr);
    case VORN_AST_CLASS_CONST: return fold_class_constant(ast_ptr);
    case VORN_AST_CLASS_NAME: return fold_class_name(ast_ptr);
    case VORN_AST_DIM: return fold_dimension(ast_ptr);
    case VORN_AST_COALESCE: return fold_coalesce(ast_ptr);
    case VORN_AST_CONDITIONAL: return fold_conditional(ast_ptr);
    case VORN_AST_UNARY_PLUS:
    case VORN_AST_UNARY_MINUS:
    case VORN_AST_UNARY_OP: return fold_unary(ast_ptr);
    }
}

bool vorn_is_allowed_in_const_expr(uint32_t kind)
{
    switch (kind) {
    case VORN_AST_MAGIC_CONST:
    case VORN_AST_QVAL:
    case VORN_AST_ARRAY:
    case VORN_AST_ARRAY_ELEM:
    case VORN_AST_UNPACK:
    case VORN_AST_CONST:
    case VORN_AST_CLASS_CONST:
    case VORN_AST_CLASS_NAME:
    case VORN_AST_DIM:
    case VORN_AST_UNARY_PLUS:
    case VORN_AST_UNARY_MINUS:
    case VORN_AST_UNARY_OP:
    case VORN_AST_BINARY_OP:
    case VORN_AST_GREATER:
    case VORN_AST_GREATER_EQUAL:
    case VORN_AST_AND:
    case VORN_AST_OR:
    case VORN_AST_COALESCE:
    case VORN_AST_CONDITIONAL: return true;
    default: return false;
    }
}

void vorn_compile_const_expr(vorn_ast** ast_ptr)
{
    for (;;) {
        vorn_ast* ast = *ast_ptr;
        if (!ast || ast->kind == VORN_AST_QVAL) return;
        if (!vorn_is_allowed_in_const_expr(ast->kind)) vorn_error_noreturn(E_COMPILE_ERROR, "Constant expression contains invalid operations");
        switch (ast->kind) {
        case VORN_AST_CLASS_CONST: return resolve_class_constant(ast_ptr);
        case VORN_AST_CLASS_NAME: return resolve_class_name(ast_ptr);
        case VORN_AST_CONST: return resolve_constant_name(ast_ptr);
        // Only __CLASS__ inside a trait is unknown by now: the class that uses the trait decides.
        case VORN_AST_MAGIC_CONST: *ast_ptr = vorn_ast_create_0(VORN_AST_CONSTANT_CLASS); return;
        case VORN_AST_ARRAY:
            for (vorn_ast*& element : vorn_ast_list_children(ast)) vorn_compile_const_expr(&element);
            return;
        }
        for (uint32_t i = vorn_ast_num_children(ast); i > 1;) vorn_compile_const_expr(&ast->child[--i]);
        ast_ptr = &ast->child[0];
    }
}

void vorn_const_expr_to_qval(qval* result, vorn_ast** ast_ptr)
{
    vorn_eval_const_expr(ast_ptr);
    vorn_compile_const_expr(ast_ptr);
    if ((*ast_ptr)->kind != VORN_AST_QVAL) {
        qval tree;
        tree.ast = vorn_ast_copy(*ast_ptr);
        tree.type_info = QVAL_CONSTANT_AST;
        replace_by_value(ast_ptr, &tree);
    }
    qval_copy(result, vorn_ast_get_qval(*ast_ptr));
}
