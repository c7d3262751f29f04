/* The statement dispatcher, and the statements that need little more than an instruction or two. */
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/compiler/compile.h"

namespace {

/// Nothing runs at these, so a debugger does not stop there and no tick is counted.
bool is_silent(uint32_t kind)
{
    switch (kind) {
    case VORN_AST_STMT_LIST:
    case VORN_AST_LABEL:
    case VORN_AST_PROP_DECL:
    case VORN_AST_PROP_GROUP:
    case VORN_AST_CLASS_CONST_DECL:
    case VORN_AST_CLASS_CONST_GROUP:
    case VORN_AST_USE_TRAIT:
    case VORN_AST_METHOD: return true;
    default: return false;
    }
}

void compile_if(vorn_ast* ast)
{
    vorn_ast_list* branches = vorn_ast_get_list(ast);
    compiling::open_jumps to_end;
    for (uint32_t i = 0; i < branches->children; i++) {
        vorn_ast *condition_ast = branches->child[i]->child[0], *body = branches->child[i]->child[1];
        if (!condition_ast) {
            vorn_compile_stmt(body);
            continue;
        }
        if (i > 0) {
            compiler_globals.compiled_lineno = vorn_ast_get_lineno(condition_ast);
            vorn_emit_ext_stmt();
        }
        compiling::open_jumps to_next;
        compiling::jump_when(condition_ast, false, &to_next);
        vorn_compile_stmt(body);
        if (i + 1 != branches->children) to_end.add(emit::jump());
        to_next.lead_here();
    }
    to_end.lead_here();
}

void compile_echo(vorn_ast* ast)
{
    znode value;
    vorn_compile_expr(&value, ast->child[0]);
    vorn_emit_op(nullptr, VORN_ECHO, &value, nullptr);
}

void compile_global_var(vorn_ast* ast)
{
    vorn_ast* var_ast = ast->child[0];
    znode name, variable;
    if (vorn_is_this_fetch(var_ast)) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use $this as global variable");
    vorn_compile_expr(&name, var_ast->child[0]);
    if (name.op_type == VORN_OPERAND_CONST) convert_to_string(&name.u.constant);
    if (vorn_try_compile_cv(&variable, var_ast) == 0) {
        vorn_emit_op(nullptr, VORN_BIND_GLOBAL, &variable, &name)->extended_value = emit::cache_slots(1);
        return;
    }
    // The name is needed twice: in the global scope and in this one.
    znode local_name = name;
    if (name.op_type == VORN_OPERAND_CONST)
        qval_hold(&name.u.constant);
    else if (name.op_type != VORN_OPERAND_CV)
        vorn_emit_op_tmp(&local_name, VORN_COPY_TMP, &name, nullptr);
    vorn_op* opline = vorn_emit_op(&variable, VORN_FETCH_W, &name, nullptr);
    opline->extended_value = VORN_VARIABLE_GLOBAL_LOCK;
    compiling::assign_reference(vorn_ast_create_1(VORN_AST_VAR, vorn_ast_create_znode(&local_name)), &variable);
}

void compile_static_var(vorn_ast* ast)
{
    qval value;
    qval_set_null(&value);
    if (ast->child[1]) vorn_const_expr_to_qval(&value, &ast->child[1]);
    vorn_emit_static_var(vorn_ast_get_str(ast->child[0]), &value, VORN_BIND_BY_REFERENCE);
}

void compile_unset(vorn_ast* ast)
{
    vorn_ast* target = ast->child[0];
    znode variable;
    vorn_ensure_writable_variable(target);
    switch (target->kind) {
    case VORN_AST_VAR:
        if (vorn_is_this_fetch(target)) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot unset $this");
        if (vorn_try_compile_cv(&variable, target) == 0)
            vorn_emit_op(nullptr, VORN_UNSET_CV, &variable, nullptr);
        else
            vorn_compile_simple_var_no_cv(nullptr, target, VORN_ACCESS_UNSET, false)->opcode = VORN_UNSET_VAR;
        return;
    case VORN_AST_DIM: vorn_compile_dim(nullptr, target, VORN_ACCESS_UNSET)->opcode = VORN_UNSET_DIM; return;
    case VORN_AST_STATIC_PROP: vorn_compile_static_prop(nullptr, target, VORN_ACCESS_UNSET, false, false)->opcode = VORN_UNSET_STATIC_PROP; return;
    default: vorn_compile_prop(nullptr, target, VORN_ACCESS_UNSET, false)->opcode = VORN_UNSET_OBJ;
    }
}

void compile_by_kind(vorn_ast* ast)
{
    switch (ast->kind) {
    case VORN_AST_STMT_LIST:
        for (vorn_ast* statement : vorn_ast_list_children(ast)) vorn_compile_stmt(statement);
        return;
    case VORN_AST_ECHO: return compile_echo(ast);
    case VORN_AST_IF: return compile_if(ast);
    case VORN_AST_WHILE: return vorn_compile_while(ast);
    case VORN_AST_DO_WHILE: return vorn_compile_do_while(ast);
    case VORN_AST_FOR: return vorn_compile_for(ast);
    case VORN_AST_FOREACH: return vorn_compile_foreach(ast);
    case VORN_AST_SWITCH: return vorn_compile_switch(ast);
    case VORN_AST_BREAK:
    case VORN_AST_CONTINUE: return vorn_compile_break_continue(ast);
    case VORN_AST_RETURN: return vorn_compile_return(ast);
    case VORN_AST_TRY: return vorn_compile_try(ast);
    case VORN_AST_THROW: return compiling::throw_expression(nullptr, ast);
    case VORN_AST_LABEL: return vorn_compile_label(ast);
    case VORN_AST_GOTO: return vorn_compile_goto(ast);
    case VORN_AST_GLOBAL: return compile_global_var(ast);
    case VORN_AST_STATIC: return compile_static_var(ast);
    case VORN_AST_UNSET: return compile_unset(ast);
    case VORN_AST_DECLARE: return vorn_compile_declare(ast);
    case VORN_AST_NAMESPACE: return vorn_compile_namespace(ast);
    case VORN_AST_USE: return vorn_compile_use(ast);
    case VORN_AST_GROUP_USE: return vorn_compile_group_use(ast);
    case VORN_AST_CONST_DECL: return vorn_compile_const_decl(ast);
    case VORN_AST_HALT_COMPILER: return vorn_compile_halt_compiler(ast);
    case VORN_AST_FUNC_DECL:
    case VORN_AST_METHOD: return vorn_compile_func_decl(nullptr, ast, false);
    case VORN_AST_CLASS: return vorn_compile_class_decl(nullptr, ast, false);
    case VORN_AST_USE_TRAIT: return vorn_compile_use_trait(ast);
    case VORN_AST_PROP_GROUP: return vorn_compile_prop_group(ast);
    case VORN_AST_CLASS_CONST_GROUP: return vorn_compile_class_const_group(ast);
    default: return compiling::compile_effect(ast);
    }
}

} // namespace

void vorn_compile_stmt(vorn_ast* ast)
{
    if (!ast) return;
    compiler_globals.compiled_lineno = vorn_ast_get_lineno(ast);
    bool silent = is_silent(ast->kind);
    if (!silent) vorn_emit_ext_stmt();
    compile_by_kind(ast);

    int64_t ticks = compiler_globals.file_context.ticks;
    if (!ticks || silent) return;
    uint32_t count = emit::next_number();
    if (count == 0 || emit::at(count - 1)->opcode != VORN_TICKS) vorn_emit_op(nullptr, VORN_TICKS, nullptr, nullptr)->extended_value = ticks;
}
