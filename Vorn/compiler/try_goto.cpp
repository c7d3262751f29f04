/* try, catch and finally; return; labels and goto.

   A finally block is a subroutine: FAST_CALL enters it and remembers where to go on in a temporary, FAST_RET goes there. Whoever
   leaves the try early calls it first, which the loop-variable stack arranges (see loops.cpp).
   A value on its way out of a function is taken before any finally block runs, because the block may change the variable. */
#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"
#include "Vorn/compiler/compile.h"
#include "Vorn/compiler/services.h"

namespace {

vorn_op_array_context& context() { return compiler_globals.context; }
vorn_op_array* active() { return compiler_globals.active_op_array; }

// --- try

uint32_t add_try_element(uint32_t try_op)
{
    uint32_t index = active()->last_try_catch++;
    active()->try_catch_array
        = static_cast<vorn_try_catch_element*>(_erealloc(active()->try_catch_array, active()->last_try_catch * sizeof(vorn_try_catch_element)));
    active()->try_catch_array[index] = { try_op, 0, 0, 0 };
    return index;
}

/// A label just before the try must not look like one inside it.
void keep_label_outside()
{
    const vorn_array* labels = context().labels;
    if (labels && (static_cast<vorn_label*>(labels->buckets[labels->used - 1].val.ptr))->opline_num == emit::next_number())
        vorn_emit_op(nullptr, VORN_NOP, nullptr, nullptr);
}

znode fast_call_operand()
{
    znode node = { VORN_OPERAND_TMP, 0, {} };
    node.u.op.var = context().fast_call_var;
    return node;
}

void push_cleanup(uint8_t opcode, uint32_t try_index)
{
    vorn_loop_var entry = { opcode, VORN_OPERAND_TMP, context().fast_call_var, try_index };
    vorn_stack_push(&compiler_globals.loop_var_stack, &entry);
}

/// One CATCH for each class; all of them but the last jump to the body when they match. Returns the number of the last one.
uint32_t compile_catch_classes(vorn_ast* ast, bool is_last_clause)
{
    vorn_ast_list* classes = vorn_ast_get_list(ast->child[0]);
    vorn_string* variable = ast->child[1] ? vorn_ast_get_str(ast->child[1]) : nullptr;
    if (variable && vorn_string_equals_literal(variable, "this")) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot re-assign $this");
    auto* to_body = static_cast<uint32_t*>(vorn_arena_alloc(&compiler_globals.ast_arena, classes->children * sizeof(uint32_t)));
    uint32_t number = 0;
    for (uint32_t i = 0; i < classes->children; i++) {
        vorn_ast* class_ast = classes->child[i];
        bool is_last_class = i + 1 == classes->children;
        if (vorn_get_class_fetch_type_ast(class_ast) != VORN_LOOKUP_DEFAULT)
            vorn_error_noreturn(E_COMPILE_ERROR, "Bad class name in the catch statement");

        znode class_node, variable_node;
        number = emit::next_number();
        emit::set_constant_string(&class_node, vorn_resolve_class_name_ast(class_ast));
        vorn_op* opline = vorn_emit_op(nullptr, VORN_CATCH, nullptr, nullptr);
        compiling::set_class_op1(opline, &class_node);
        opline->extended_value = emit::cache_slots(1) | (is_last_clause && is_last_class ? VORN_LAST_CATCH : 0);
        if (variable) {
            variable_node = { VORN_OPERAND_CV, 0, {} };
            variable_node.u.op.var = vorn_lookup_cv(variable);
            emit::set_result(opline, &variable_node);
        }
        if (is_last_class) break;
        to_body[i] = emit::jump();
        emit::set_jump_target_to_next(number);
    }
    for (uint32_t i = 0; i + 1 < classes->children; i++) emit::set_jump_target_to_next(to_body[i]);
    return number;
}

void compile_catches(vorn_ast_list* catches, uint32_t try_index)
{
    auto* to_end = static_cast<uint32_t*>(vorn_arena_alloc(&compiler_globals.ast_arena, catches->children * sizeof(uint32_t)));
    to_end[0] = emit::jump(); // from the end of the try block
    active()->try_catch_array[try_index].catch_op = emit::next_number();
    for (uint32_t i = 0; i < catches->children; i++) {
        vorn_ast* clause = catches->child[i];
        bool is_last = i + 1 == catches->children;
        compiler_globals.compiled_lineno = clause->lineno;
        uint32_t last_catch = compile_catch_classes(clause, is_last);
        vorn_compile_stmt(clause->child[2]);
        if (is_last) break;
        to_end[i + 1] = emit::jump();
        emit::set_jump_target_to_next(last_catch);
    }
    for (uint32_t i = 0; i < catches->children; i++) emit::set_jump_target_to_next(to_end[i]);
}

void compile_finally(vorn_ast* finally_ast, uint32_t try_index, int32_t outer_try_index)
{
    vorn_stack_del_top(&compiler_globals.loop_var_stack);
    push_cleanup(VORN_DISCARD_EXCEPTION, try_index); // leaving the block drops the exception that led into it
    compiler_globals.compiled_lineno = vorn_ast_get_lineno(finally_ast);

    znode fast_call = fast_call_operand();
    vorn_op* opline = vorn_emit_op(nullptr, VORN_FAST_CALL, nullptr, nullptr);
    opline->op1.num = try_index;
    emit::set_result(opline, &fast_call);
    uint32_t past_block = emit::jump();
    uint32_t start = emit::next_number();
    vorn_compile_stmt(finally_ast);
    active()->try_catch_array[try_index].finally_op = start;
    active()->try_catch_array[try_index].finally_end = emit::next_number();
    vorn_emit_op(nullptr, VORN_FAST_RET, &fast_call, nullptr)->op2.num = outer_try_index;
    emit::set_jump_target_to_next(past_block);
    vorn_stack_del_top(&compiler_globals.loop_var_stack);
}

// --- return

bool runs_finally_on_return()
{
    auto* entries = static_cast<const vorn_loop_var*>(vorn_stack_base(&compiler_globals.loop_var_stack));
    for (int i = vorn_stack_count(&compiler_globals.loop_var_stack); i-- > 0 && entries[i].opcode != VORN_RETURN;)
        if (entries[i].opcode == VORN_FAST_CALL) return true;
    return false;
}

/// Whether `return a ? b : c` may be compiled as two returns. Not where the value is looked at as a whole, or when much would be said twice.
bool may_return_by_branches(vorn_ast* value_ast)
{
    if (!value_ast || value_ast->kind != VORN_AST_CONDITIONAL || !value_ast->child[1]) return false;
    uint32_t flags = active()->fn_flags;
    bool is_void = flags & VORN_FN_HAS_RETURN_TYPE && active()->arg_info[-1].type.type_mask & VORN_TYPE_MAY_BE_VOID;
    return !is_void && !(flags & VORN_FN_RETURNS_REFERENCE) && !runs_finally_on_return();
}

void return_value(vorn_ast* value_ast)
{
    if (may_return_by_branches(value_ast)) {
        compiling::open_jumps to_false;
        compiling::check_nested_conditional(value_ast);
        compiling::jump_when(value_ast->child[0], false, &to_false);
        return_value(value_ast->child[1]);
        to_false.lead_here();
        return return_value(value_ast->child[2]);
    }
    bool is_generator = active()->fn_flags & VORN_FN_GENERATOR;
    bool by_reference = active()->fn_flags & VORN_FN_RETURNS_REFERENCE && !is_generator; // a generator's flag is about its yields
    bool is_place = value_ast && compiling::is_place(value_ast);
    znode value = { VORN_OPERAND_CONST, 0, {} };
    if (!value_ast)
        qval_set_null(&value.u.constant);
    else if (by_reference && is_place)
        compiling::referenced_var(&value, value_ast);
    else
        vorn_compile_expr(&value, value_ast);

    if (runs_finally_on_return()) {
        if (by_reference && is_place)
            vorn_emit_op(&value, VORN_MAKE_REF, &value, nullptr);
        else if (value.op_type == VORN_OPERAND_CV)
            vorn_emit_op_tmp(&value, VORN_QM_ASSIGN, &value, nullptr);
    }
    if (active()->fn_flags & VORN_FN_HAS_RETURN_TYPE && !is_generator)
        vorn_emit_return_type_check(value_ast ? &value : nullptr, active()->arg_info - 1, false);
    vorn_handle_loops_and_finally(vorn_is_temporary(value.op_type) ? &value : nullptr);

    vorn_op* opline = vorn_emit_op(nullptr, by_reference ? VORN_RETURN_BY_REF : VORN_RETURN, &value, nullptr);
    if (by_reference && value_ast && !is_place)
        opline->extended_value
            = compiling::is_call(value_ast) && !vorn_ast_is_short_circuited(value_ast) ? VORN_VALUE_FROM_CALL : VORN_VALUE_FROM_EXPRESSION;
}

// --- goto

[[noreturn]] void reject_goto(vorn_op_array* op_array, const vorn_op* opline, const char* format, const char* label)
{
    compiler_globals.in_compilation = true;
    compiler_globals.active_op_array = op_array;
    compiler_globals.compiled_lineno = opline->lineno;
    vorn_error_noreturn(E_COMPILE_ERROR, format, label);
}

/// How many of the clean-up instructions before the goto belong to constructs that it really leaves.
uint32_t count_left_constructs(vorn_op_array* op_array, const vorn_op* opline, const vorn_label* label)
{
    uint32_t count = 0, number = opline - op_array->opcodes;
    for (int32_t i = opline->extended_value; i != label->brk_cont; i = context().brk_cont_array[i].parent) {
        if (i == -1) reject_goto(op_array, opline, "'goto' into loop or switch statement is disallowed", nullptr);
        if (context().brk_cont_array[i].start >= 0) count++;
    }
    for (int32_t i = 0; i < op_array->last_try_catch; i++) {
        const vorn_try_catch_element& element = op_array->try_catch_array[i];
        if (element.try_op > number) break;
        bool is_before_finally = element.finally_op && number < element.finally_op - 1;
        if (is_before_finally && (label->opline_num > element.finally_end || label->opline_num < element.try_op)) count++;
    }
    return count;
}

} // namespace

void vorn_compile_try(vorn_ast* ast)
{
    vorn_ast_list* catches = vorn_ast_get_list(ast->child[1]);
    vorn_ast* finally_ast = ast->child[2];
    if (!catches->children && !finally_ast) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use try without catch or finally");

    uint32_t outer_fast_call_var = context().fast_call_var;
    int32_t outer_try_index = context().try_catch_offset;
    keep_label_outside();
    uint32_t try_index = add_try_element(emit::next_number());
    if (finally_ast) {
        active()->fn_flags |= VORN_FN_HAS_FINALLY;
        context().fast_call_var = emit::new_temporary();
        push_cleanup(VORN_FAST_CALL, try_index);
    }
    context().try_catch_offset = try_index;
    vorn_compile_stmt(ast->child[0]);
    if (catches->children) compile_catches(catches, try_index);
    if (finally_ast) {
        compile_finally(finally_ast, try_index, outer_try_index);
        context().fast_call_var = outer_fast_call_var;
    }
    context().try_catch_offset = outer_try_index;
}

void vorn_compile_return(vorn_ast* ast) { return_value(ast->child[0]); }

void vorn_compile_label(vorn_ast* ast)
{
    vorn_string* name = vorn_ast_get_str(ast->child[0]);
    if (!context().labels) context().labels = vorn_new_table(8, vorn_label_dtor);
    auto* label = static_cast<vorn_label*>(_emalloc(sizeof(vorn_label)));
    *label = { context().current_brk_cont, emit::next_number() };
    if (!vorn_hash_add_ptr(context().labels, name, label)) vorn_error_noreturn(E_COMPILE_ERROR, "Label '%s' already defined", name->val);
}

void vorn_compile_goto(vorn_ast* ast)
{
    znode label;
    vorn_compile_expr(&label, ast->child[0]);
    uint32_t cleanup = emit::next_number();
    vorn_handle_loops_and_finally(nullptr);
    uint32_t cleanup_count = emit::next_number() - cleanup;
    vorn_op* opline = vorn_emit_op(nullptr, VORN_GOTO, nullptr, &label);
    opline->op1.num = cleanup_count;
    opline->extended_value = context().current_brk_cont;
}

void vorn_resolve_goto_label(vorn_op_array* op_array, vorn_op* opline)
{
    const vorn_string* name = op_array->literals[opline->op2.constant].str;
    const vorn_array* labels = context().labels;
    auto* label = labels ? static_cast<const vorn_label*>(vorn_hash_find_ptr(labels, const_cast<vorn_string*>(name))) : nullptr;
    if (!label) reject_goto(op_array, opline, "'goto' to undefined label '%s'", name->val);

    uint32_t unneeded = opline->op1.num - count_left_constructs(op_array, opline, label);
    opline->opcode = VORN_JMP;
    opline->op1.opline_num = label->opline_num;
    opline->op1_type = opline->op2_type = opline->result_type = VORN_OPERAND_UNUSED;
    opline->op2.num = opline->extended_value = 0;
    while (unneeded-- > 0) {
        opline--;
        *opline = { nullptr, {}, {}, {}, 0, opline->lineno, VORN_NOP, 0, 0, 0 };
        vorn_vm_set_opcode_handler(opline);
    }
}
