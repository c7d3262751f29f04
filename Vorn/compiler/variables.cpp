/* Variables, elements and properties: reading, testing and the fetches that lead to a place to write to.

   A chain such as $a->b[c]->d is fetched from left to right, but only after everything it mentions has been computed: the fetches
   wait on the delayed stack. So $a[i()][j()] = k() calls i, j and k and only then touches $a, and the last fetch can still
   be turned into the assignment itself. Fetches are built in their read form and turned into the form that `mode` asks for. */
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/nesting.h"
#include "Vorn/compiler/auto_globals.h"
#include "Vorn/compiler/compile.h"

namespace {

vorn_op* emit_or_delay(bool delayed, znode* result, uint8_t opcode, const znode* op1)
{
    return delayed ? vorn_delayed_emit_op(result, opcode, op1, nullptr) : vorn_emit_op(result, opcode, op1, nullptr);
}

void make_temporary(znode* result, vorn_op* opline) { result->op_type = opline->result_type = VORN_OPERAND_TMP; }

vorn_op* compile_var_by_kind(znode* result, vorn_ast* ast, uint32_t mode, bool by_ref)
{
    compiler_globals.compiled_lineno = vorn_ast_get_lineno(ast);
    if (compiling::is_call(ast) && compiler_globals.memoize_mode) {
        vorn_compile_expr(result, ast);
        return nullptr;
    }
    switch (ast->kind) {
    case VORN_AST_VAR: return vorn_compile_simple_var(result, ast, mode, false);
    case VORN_AST_DIM: return vorn_compile_dim(result, ast, mode);
    case VORN_AST_PROP:
    case VORN_AST_NULLSAFE_PROP: return vorn_compile_prop(result, ast, mode, by_ref);
    case VORN_AST_STATIC_PROP: return vorn_compile_static_prop(result, ast, mode, by_ref, false);
    case VORN_AST_CALL: vorn_compile_call(result, ast, mode); return nullptr;
    case VORN_AST_METHOD_CALL:
    case VORN_AST_NULLSAFE_METHOD_CALL: vorn_compile_method_call(result, ast, mode); return nullptr;
    case VORN_AST_STATIC_CALL: vorn_compile_static_call(result, ast, mode); return nullptr;
    case VORN_AST_ZNODE: *result = *static_cast<znode*>(vorn_ast_get_znode(ast)); return nullptr;
    }
    if (mode == VORN_ACCESS_WRITE || mode == VORN_ACCESS_READ_WRITE || mode == VORN_ACCESS_UNSET)
        vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use temporary expression in write context");
    vorn_compile_expr(result, ast);
    return nullptr;
}

/// The extended value of what may find nothing.
uint32_t null_of(uint32_t mode) { return mode == VORN_ACCESS_ISSET ? VORN_GIVES_QUIET_NULL : VORN_GIVES_NULL; }

void check_missing_dimension(uint32_t mode)
{
    if (mode == VORN_ACCESS_READ || mode == VORN_ACCESS_ISSET) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use [] for reading");
    if (mode == VORN_ACCESS_UNSET) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use [] for unsetting");
}

/// isset() and empty() of a variable that is known by its name.
vorn_op* compile_isset_variable(znode* result, vorn_ast* ast)
{
    znode variable;
    if (vorn_is_this_fetch(ast)) {
        compiler_globals.active_op_array->fn_flags |= VORN_FN_USES_THIS;
        return vorn_emit_op(result, VORN_ISSET_ISEMPTY_THIS, nullptr, nullptr);
    }
    if (vorn_try_compile_cv(&variable, ast) == 0) return vorn_emit_op(result, VORN_ISSET_ISEMPTY_CV, &variable, nullptr);
    vorn_op* opline = vorn_compile_simple_var_no_cv(result, ast, VORN_ACCESS_ISSET, false);
    opline->opcode = VORN_ISSET_ISEMPTY_VAR;
    return opline;
}

/// ++ and -- exist in three times four forms: on variables, properties and static properties.
void compile_incdec(znode* result, vorn_ast* ast, uint8_t plain, uint8_t of_property, uint8_t of_static_property)
{
    vorn_ast* var_ast = ast->child[0];
    vorn_ensure_writable_variable(var_ast);
    vorn_op* opline;
    if (var_ast->kind == VORN_AST_PROP || var_ast->kind == VORN_AST_NULLSAFE_PROP) {
        opline = vorn_compile_prop(result, var_ast, VORN_ACCESS_READ_WRITE, false);
        opline->opcode = of_property;
    } else if (var_ast->kind == VORN_AST_STATIC_PROP) {
        opline = vorn_compile_static_prop(result, var_ast, VORN_ACCESS_READ_WRITE, false, false);
        opline->opcode = of_static_property;
    } else {
        znode variable;
        vorn_compile_var(&variable, var_ast, VORN_ACCESS_READ_WRITE, false);
        opline = vorn_emit_op_tmp(result, plain, &variable, nullptr);
    }
    make_temporary(result, opline);
}

} // namespace

// --- What trees are

bool compiling::is_call(const vorn_ast* ast)
{
    return ast->kind == VORN_AST_CALL || ast->kind == VORN_AST_METHOD_CALL || ast->kind == VORN_AST_NULLSAFE_METHOD_CALL
        || ast->kind == VORN_AST_STATIC_CALL;
}

bool compiling::is_place(const vorn_ast* ast)
{
    return ast->kind == VORN_AST_VAR || (ast->kind >= VORN_AST_DIM && ast->kind <= VORN_AST_STATIC_PROP);
}

void compiling::mark_inner(vorn_ast* ast)
{
    if (ast->kind == VORN_AST_VAR || ast->kind == VORN_AST_CALL) return;
    if (is_place(ast) || is_call(ast)) ast->attr |= VORN_SHORT_CIRCUITING_INNER;
}

void compiling::referenced_var(znode* result, vorn_ast* ast)
{
    if (vorn_ast_is_short_circuited(ast)) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot take reference of a nullsafe chain");
    vorn_compile_var(result, ast, VORN_ACCESS_WRITE, true);
}

/// A closure may have been made where there is no object, or bound to none.
bool compiling::has_this()
{
    const vorn_op_array* op_array = compiler_globals.active_op_array;
    return op_array->scope && !(op_array->fn_flags & (VORN_ACC_STATIC | VORN_FN_CLOSURE));
}

void compiling::this_object(znode* result, uint32_t mode)
{
    if (has_this())
        *result = { VORN_OPERAND_UNUSED, 0, {} };
    else
        vorn_emit_op(result, VORN_FETCH_THIS, nullptr, nullptr)->extended_value = null_of(mode);
    compiler_globals.active_op_array->fn_flags |= VORN_FN_USES_THIS;
}

void compiling::jump_if_null(const znode* object, uint32_t mode)
{
    if (object->op_type == VORN_OPERAND_CONST) qval_hold(&object->u.constant);
    vorn_short_circuiting_push(emit::next_number());
    vorn_emit_op(nullptr, VORN_JMP_NULL, object, nullptr)->extended_value = null_of(mode);
}

// --- Any variable

vorn_op* vorn_compile_var(znode* result, vorn_ast* ast, uint32_t mode, bool by_ref)
{
    uint32_t checkpoint = vorn_short_circuiting_checkpoint();
    vorn_op* opline = compile_var_by_kind(result, ast, mode, by_ref);
    vorn_short_circuiting_commit(checkpoint, result, ast);
    return opline;
}

vorn_op* vorn_delayed_compile_var(znode* result, vorn_ast* ast, uint32_t mode, bool by_ref)
{
    vorn_check_nesting();
    vorn_op* opline;
    switch (ast->kind) {
    case VORN_AST_VAR: return vorn_compile_simple_var(result, ast, mode, true);
    case VORN_AST_DIM: return vorn_delayed_compile_dim(result, ast, mode);
    case VORN_AST_PROP:
    case VORN_AST_NULLSAFE_PROP:
        opline = vorn_delayed_compile_prop(result, ast, mode);
        if (by_ref) opline->extended_value |= VORN_PLACE_FOR_REFERENCE;
        return opline;
    case VORN_AST_STATIC_PROP: return vorn_compile_static_prop(result, ast, mode, by_ref, true);
    default: return vorn_compile_var(result, ast, mode, false);
    }
}

// --- $name and ${expression}

vorn_op* vorn_compile_simple_var(znode* result, vorn_ast* ast, uint32_t mode, bool delayed)
{
    if (vorn_is_this_fetch(ast)) {
        vorn_op* opline = vorn_emit_op(result, VORN_FETCH_THIS, nullptr, nullptr);
        opline->extended_value = null_of(mode);
        if (mode == VORN_ACCESS_READ || mode == VORN_ACCESS_ISSET) make_temporary(result, opline);
        compiler_globals.active_op_array->fn_flags |= VORN_FN_USES_THIS;
        return opline;
    }
    if (vorn_try_compile_cv(result, ast) == 0) return nullptr;
    return vorn_compile_simple_var_no_cv(result, ast, mode, delayed);
}

vorn_op* vorn_compile_simple_var_no_cv(znode* result, vorn_ast* ast, uint32_t mode, bool delayed)
{
    znode name;
    vorn_compile_expr(&name, ast->child[0]);
    uint32_t where = VORN_VARIABLE_LOCAL;
    if (name.op_type == VORN_OPERAND_CONST) {
        convert_to_string(&name.u.constant);
        if (vorn_is_auto_global(name.u.constant.str)) where = VORN_VARIABLE_GLOBAL;
    }
    vorn_op* opline = emit_or_delay(delayed, result, VORN_FETCH_R, &name);
    opline->extended_value = delayed ? where : where | VORN_VARIABLE_WHOLE;
    vorn_adjust_for_fetch_type(opline, result, mode);
    return opline;
}

// --- Elements

void compiling::use_integer_dimension(vorn_op* opline, const znode* dimension)
{
    if (dimension->op_type != VORN_OPERAND_CONST) return;
    qval* literal = emit::literal(opline->op2.constant);
    uint64_t index;
    if (literal->type != QVAL_TYPE_STRING || !vorn_is_numeric_key(literal->str->val, literal->str->len, &index)) return;
    vorn_add_literal_string(literal->str);
    literal = emit::literal(opline->op2.constant);
    qval_set_int(literal, index);
    vorn_literal_mark_key(literal);
}

vorn_op* vorn_delayed_compile_dim(znode* result, vorn_ast* ast, uint32_t mode)
{
    if (ast->attr & VORN_DIM_BRACES)
        vorn_error_noreturn(E_COMPILE_ERROR, "Array and string offset access syntax with curly braces is no longer supported");
    vorn_ast *container_ast = ast->child[0], *dimension_ast = ast->child[1];
    znode container, dimension = { VORN_OPERAND_UNUSED, 0, {} };

    compiling::mark_inner(container_ast);
    vorn_op* opline = vorn_delayed_compile_var(&container, container_ast, mode, false);
    if (mode == VORN_ACCESS_WRITE && opline && (opline->opcode == VORN_FETCH_OBJ_W || opline->opcode == VORN_FETCH_STATIC_PROP_W))
        opline->extended_value |= VORN_PLACE_FOR_ELEMENT;
    vorn_emit_separate_if_call(&container, container_ast, mode);

    if (dimension_ast)
        vorn_compile_expr(&dimension, dimension_ast);
    else
        check_missing_dimension(mode);
    opline = vorn_delayed_emit_op(result, VORN_FETCH_DIM_R, &container, &dimension);
    vorn_adjust_for_fetch_type(opline, result, mode);
    compiling::use_integer_dimension(opline, &dimension);
    return opline;
}

vorn_op* vorn_compile_dim(znode* result, vorn_ast* ast, uint32_t mode)
{
    uint32_t offset = vorn_delayed_compile_begin();
    vorn_delayed_compile_dim(result, ast, mode);
    return vorn_delayed_compile_end(offset);
}

// --- Properties

vorn_op* vorn_delayed_compile_prop(znode* result, vorn_ast* ast, uint32_t mode)
{
    vorn_ast* object_ast = ast->child[0];
    znode object, name;
    if (vorn_is_this_fetch(object_ast)) {
        compiling::this_object(&object, mode);
    } else {
        uint32_t offset = vorn_delayed_compile_begin();
        compiling::mark_inner(object_ast);
        vorn_delayed_compile_var(&object, object_ast, mode, false);
        vorn_emit_separate_if_call(&object, object_ast, mode);
        if (ast->kind == VORN_AST_NULLSAFE_PROP) {
            // Not delayed: what follows in the chain must not even be computed when this is null.
            vorn_delayed_compile_end(offset);
            compiling::jump_if_null(&object, mode);
        }
    }
    vorn_compile_expr(&name, ast->child[1]);
    if (name.op_type == VORN_OPERAND_CONST) convert_to_string(&name.u.constant);
    vorn_op* opline = vorn_delayed_emit_op(result, VORN_FETCH_OBJ_R, &object, &name);
    if (name.op_type == VORN_OPERAND_CONST) opline->extended_value = emit::cache_slots(3);
    vorn_adjust_for_fetch_type(opline, result, mode);
    return opline;
}

vorn_op* vorn_compile_prop(znode* result, vorn_ast* ast, uint32_t mode, bool by_ref)
{
    uint32_t offset = vorn_delayed_compile_begin();
    vorn_op* opline = vorn_delayed_compile_prop(result, ast, mode);
    if (by_ref) opline->extended_value |= VORN_PLACE_FOR_REFERENCE;
    return vorn_delayed_compile_end(offset);
}

vorn_op* vorn_compile_static_prop(znode* result, vorn_ast* ast, uint32_t mode, bool by_ref, bool delayed)
{
    znode class_node, name;
    compiling::mark_inner(ast->child[0]);
    vorn_compile_class_ref(&class_node, ast->child[0], VORN_LOOKUP_EXCEPTION);
    vorn_compile_expr(&name, ast->child[1]);
    if (name.op_type == VORN_OPERAND_CONST) convert_to_string(&name.u.constant);

    vorn_op* opline = emit_or_delay(delayed, result, VORN_FETCH_STATIC_PROP_R, &name);
    compiling::set_class_op2(opline, &class_node);
    if (name.op_type == VORN_OPERAND_CONST)
        opline->extended_value = emit::cache_slots(3);
    else if (class_node.op_type == VORN_OPERAND_CONST)
        opline->extended_value = emit::cache_slots(1);
    if (by_ref && (mode == VORN_ACCESS_WRITE || mode == VORN_ACCESS_ARGUMENT)) opline->extended_value |= VORN_PLACE_FOR_REFERENCE;
    vorn_adjust_for_fetch_type(opline, result, mode);
    return opline;
}

// --- ++, --, isset() and empty()

void vorn_compile_pre_incdec(znode* result, vorn_ast* ast)
{
    if (ast->kind == VORN_AST_PRE_INC)
        compile_incdec(result, ast, VORN_PRE_INC, VORN_PRE_INC_OBJ, VORN_PRE_INC_STATIC_PROP);
    else
        compile_incdec(result, ast, VORN_PRE_DEC, VORN_PRE_DEC_OBJ, VORN_PRE_DEC_STATIC_PROP);
}

void vorn_compile_post_incdec(znode* result, vorn_ast* ast)
{
    if (ast->kind == VORN_AST_POST_INC)
        compile_incdec(result, ast, VORN_POST_INC, VORN_POST_INC_OBJ, VORN_POST_INC_STATIC_PROP);
    else
        compile_incdec(result, ast, VORN_POST_DEC, VORN_POST_DEC_OBJ, VORN_POST_DEC_STATIC_PROP);
}

void vorn_compile_isset_or_empty(znode* result, vorn_ast* ast)
{
    vorn_ast* var_ast = ast->child[0];
    if (!compiling::is_place(var_ast)) {
        if (ast->kind == VORN_AST_ISSET)
            vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use isset() on the result of an expression (you can use \"null !== expression\" instead)");
        vorn_ast* negation = vorn_ast_create_1(VORN_AST_UNARY_OP, var_ast);
        negation->attr = VORN_BOOL_NOT;
        return vorn_compile_expr(result, negation);
    }
    compiling::mark_inner(var_ast);
    vorn_op* opline;
    switch (var_ast->kind) {
    case VORN_AST_VAR: opline = compile_isset_variable(result, var_ast); break;
    case VORN_AST_DIM:
        opline = vorn_compile_dim(result, var_ast, VORN_ACCESS_ISSET);
        opline->opcode = VORN_ISSET_ISEMPTY_DIM_OBJ;
        break;
    case VORN_AST_STATIC_PROP:
        opline = vorn_compile_static_prop(result, var_ast, VORN_ACCESS_ISSET, false, false);
        opline->opcode = VORN_ISSET_ISEMPTY_STATIC_PROP;
        break;
    default: opline = vorn_compile_prop(result, var_ast, VORN_ACCESS_ISSET, false); opline->opcode = VORN_ISSET_ISEMPTY_PROP_OBJ;
    }
    make_temporary(result, opline);
    if (ast->kind == VORN_AST_EMPTY) opline->extended_value |= VORN_TEST_EMPTY;
}
