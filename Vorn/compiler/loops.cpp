/* Loops, and the jumps that leave them.

   Each loop or switch has a context with its continue and break targets, known when it ends; `break` and `continue` name their
   context and the final pass turns them into jumps. A second stack holds what must be released when a construct is left
   early: iterators, switch subjects, finally blocks. */
#include "Vorn/base/errors.h"
#include "Vorn/compiler/compile.h"

namespace {

vorn_op_array_context& context() { return compiler_globals.context; }

/// Jumps back while the condition holds; without one, always.
void compile_loop_condition(vorn_ast* condition, uint32_t body)
{
    compiling::open_jumps back;
    if (condition)
        compiling::jump_when(condition, true, &back);
    else
        back.add(emit::jump());
    back.lead_to(body);
}

void compile_effects(vorn_ast* list)
{
    if (!list) return;
    for (vorn_ast* expression : vorn_ast_list_children(list)) compiling::compile_effect(expression);
}

/// The last of a `for` loop's conditions counts, the others are there for what they do.
vorn_ast* compile_leading_conditions(vorn_ast* list)
{
    if (!list) return nullptr;
    uint32_t last = vorn_ast_get_list(list)->children - 1;
    for (uint32_t i = 0; i < last; i++) compiling::compile_effect(vorn_ast_get_list(list)->child[i]);
    return vorn_ast_get_list(list)->child[last];
}

/// The place that each element goes to: a compiled variable directly, anything else by an assignment.
void compile_foreach_value(uint32_t fetch, vorn_ast* target, bool by_reference)
{
    znode value;
    if (vorn_is_this_fetch(target)) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot re-assign $this");
    if (target->kind == VORN_AST_VAR && vorn_try_compile_cv(&value, target) == 0) return emit::set_op2(emit::at(fetch), &value);

    value = { VORN_OPERAND_VAR, 0, {} };
    value.u.op.var = emit::new_temporary();
    emit::set_op2(emit::at(fetch), &value);
    compiling::assign_fetched(target, &value, by_reference);
}

int64_t read_depth(vorn_ast* ast, const char* name)
{
    vorn_ast* depth_ast = ast->child[0];
    if (!depth_ast) return 1;
    if (depth_ast->kind != VORN_AST_QVAL) vorn_error_noreturn(E_COMPILE_ERROR, "'%s' operator with non-integer operand is no longer supported", name);
    const qval* depth = vorn_ast_get_qval(depth_ast);
    if (depth->type != QVAL_TYPE_LONG || depth->lval < 1) vorn_error_noreturn(E_COMPILE_ERROR, "'%s' operator accepts only positive integers", name);
    return depth->lval;
}

void warn_about_continue_in_switch(int64_t depth)
{
    const vorn_brk_cont_element* target = &context().brk_cont_array[context().current_brk_cont];
    for (int64_t i = 1; i < depth; i++) target = &context().brk_cont_array[target->parent];
    if (!target->is_switch) return;
    long long level = depth;
    if (depth == 1 && target->parent == -1)
        vorn_error(E_WARNING, "\"continue\" targeting switch is equivalent to \"break\"");
    else if (depth == 1)
        vorn_error(E_WARNING, "\"continue\" targeting switch is equivalent to \"break\". Did you mean to use \"continue %lld\"?", level + 1);
    else if (target->parent == -1)
        vorn_error(E_WARNING, "\"continue %lld\" targeting switch is equivalent to \"break %lld\"", level, level);
    else
        vorn_error(E_WARNING, "\"continue %lld\" targeting switch is equivalent to \"break %lld\". Did you mean to use \"continue %lld\"?", level,
            level, level + 1);
}

} // namespace

void compiling::begin_loop(uint8_t free_opcode, const znode* loop_variable, bool is_switch)
{
    int32_t parent = context().current_brk_cont;
    context().current_brk_cont = context().last_brk_cont;
    vorn_brk_cont_element* element = vorn_get_next_brk_cont_element();
    *element = { -1, 0, 0, parent, is_switch };

    vorn_loop_var entry = { VORN_NOP, 0, 0, 0 };
    if (loop_variable && vorn_is_temporary(loop_variable->op_type)) {
        entry = { free_opcode, loop_variable->op_type, loop_variable->u.op.var, 0 };
        element->start = emit::next_number();
    }
    vorn_stack_push(&compiler_globals.loop_var_stack, &entry);
}

void compiling::end_loop(uint32_t continue_target)
{
    vorn_brk_cont_element* element = &context().brk_cont_array[context().current_brk_cont];
    element->cont = continue_target;
    element->brk = emit::next_number();
    context().current_brk_cont = element->parent;
    vorn_stack_del_top(&compiler_globals.loop_var_stack);
}

void vorn_compile_while(vorn_ast* ast)
{
    uint32_t to_condition = emit::jump();
    compiling::begin_loop(VORN_NOP, nullptr, false);
    uint32_t body = emit::next_number();
    vorn_compile_stmt(ast->child[1]);
    uint32_t condition_start = emit::next_number();
    emit::set_jump_target(to_condition, condition_start);
    compile_loop_condition(ast->child[0], body);
    compiling::end_loop(condition_start);
}

void vorn_compile_do_while(vorn_ast* ast)
{
    compiling::begin_loop(VORN_NOP, nullptr, false);
    uint32_t body = emit::next_number();
    vorn_compile_stmt(ast->child[0]);
    uint32_t condition_start = emit::next_number();
    compile_loop_condition(ast->child[1], body);
    compiling::end_loop(condition_start);
}

void vorn_compile_for(vorn_ast* ast)
{
    compile_effects(ast->child[0]);
    uint32_t to_condition = emit::jump();
    compiling::begin_loop(VORN_NOP, nullptr, false);
    uint32_t body = emit::next_number();
    vorn_compile_stmt(ast->child[3]);
    uint32_t step = emit::next_number();
    compile_effects(ast->child[2]);
    emit::set_jump_target_to_next(to_condition);
    vorn_ast* condition = compile_leading_conditions(ast->child[1]);
    vorn_emit_ext_stmt();
    compile_loop_condition(condition, body);
    compiling::end_loop(step);
}

void vorn_compile_foreach(vorn_ast* ast)
{
    vorn_ast *subject_ast = ast->child[0], *value_ast = ast->child[1], *key_ast = ast->child[2];
    bool by_reference = value_ast->kind == VORN_AST_REF;
    if (key_ast && key_ast->kind == VORN_AST_REF) vorn_error_noreturn(E_COMPILE_ERROR, "Key element cannot be a reference");
    if (key_ast && key_ast->kind == VORN_AST_ARRAY) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use list as key element");
    if (by_reference) value_ast = value_ast->child[0];
    if (value_ast->kind == VORN_AST_ARRAY && vorn_propagate_list_refs(value_ast)) by_reference = true;

    znode subject, iterator, key;
    if (by_reference && compiling::is_place(subject_ast) && !vorn_ast_is_short_circuited(subject_ast))
        vorn_compile_var(&subject, subject_ast, VORN_ACCESS_WRITE, true);
    else
        vorn_compile_expr(&subject, subject_ast);
    if (by_reference) vorn_emit_separate_if_call(&subject, subject_ast, VORN_ACCESS_WRITE);

    uint32_t reset = emit::next_number();
    vorn_emit_op(&iterator, by_reference ? VORN_FE_RESET_RW : VORN_FE_RESET_R, &subject, nullptr);
    compiling::begin_loop(VORN_FE_FREE, &iterator, false);
    uint32_t fetch = emit::next_number();
    vorn_emit_op(nullptr, by_reference ? VORN_FE_FETCH_RW : VORN_FE_FETCH_R, &iterator, nullptr);
    compile_foreach_value(fetch, value_ast, by_reference);
    if (key_ast) {
        emit::make_tmp_result(&key, emit::at(fetch));
        compiling::assign(key_ast, &key);
    }
    vorn_compile_stmt(ast->child[3]);

    compiler_globals.compiled_lineno = ast->lineno; // what ends the loop belongs to its head
    emit::jump(fetch);
    emit::at(reset)->op2.opline_num = emit::next_number();
    emit::at(fetch)->extended_value = emit::next_number();
    compiling::end_loop(fetch);
    vorn_emit_op(nullptr, VORN_FE_FREE, &iterator, nullptr);
}

void vorn_compile_break_continue(vorn_ast* ast)
{
    const char* name = ast->kind == VORN_AST_BREAK ? "break" : "continue";
    int64_t depth = read_depth(ast, name);
    if (context().current_brk_cont == -1) vorn_error_noreturn(E_COMPILE_ERROR, "'%s' not in the 'loop' or 'switch' context", name);
    if (!vorn_handle_loops_and_finally_ex(depth, nullptr))
        vorn_error_noreturn(E_COMPILE_ERROR, "Cannot '%s' %lld level%s", name, static_cast<long long>(depth), depth == 1 ? "" : "s");
    if (ast->kind == VORN_AST_CONTINUE) warn_about_continue_in_switch(depth);

    vorn_op* opline = vorn_emit_op(nullptr, ast->kind == VORN_AST_BREAK ? VORN_BREAK : VORN_CONTINUE, nullptr, nullptr);
    opline->op1.num = context().current_brk_cont;
    opline->op2.num = depth;
}
