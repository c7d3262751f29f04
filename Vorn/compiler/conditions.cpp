/* Conditions: code that goes one way or the other, without computing a truth value to look at.

   `!` turns the question round, and the operands of && and || jump for themselves, each as soon as it decides. A comparison then stands
   right before its own jump, so that both run as one. */
#include "Vorn/base/operators.h"
#include "Vorn/compiler/compile.h"

namespace {

void jump_on_value(vorn_ast* ast, bool when, compiling::open_jumps* jumps)
{
    znode value;
    vorn_compile_expr(&value, ast);
    if (value.op_type == VORN_OPERAND_CONST) {
        bool is_taken = qval_is_true(&value.u.constant) == when;
        qval_release_plain(&value.u.constant);
        if (is_taken) jumps->add(emit::jump());
        return;
    }
    compiling::mark_smart_branch(&value, when ? VORN_SMART_BRANCH_JMPNZ : VORN_SMART_BRANCH_JMPZ);
    jumps->add(emit::jump_if(when ? VORN_JMPNZ : VORN_JMPZ, &value));
}

/// a && b && c leans to the left and can be thousands of links long.
void jump_on_operands(vorn_ast* ast, bool when, compiling::open_jumps* jumps)
{
    uint32_t kind = ast->kind, count = 1;
    for (vorn_ast* operand = ast; operand->kind == kind; operand = operand->child[0]) count++;
    auto** operands = static_cast<vorn_ast**>(vorn_arena_alloc(&compiler_globals.ast_arena, count * sizeof(vorn_ast*)));
    for (uint32_t i = count - 1; i > 0; i--, ast = ast->child[0]) operands[i] = ast->child[1];
    operands[0] = ast;

    // Each operand that is true decides an ||, each that is false an &&.
    bool decisive = kind == VORN_AST_OR;
    compiling::open_jumps decided;
    for (uint32_t i = 0; i + 1 < count; i++) compiling::jump_when(operands[i], decisive, decisive == when ? jumps : &decided);
    compiling::jump_when(operands[count - 1], when, jumps);
    decided.lead_here();
}

} // namespace

void compiling::open_jumps::add(uint32_t jump)
{
    emit::set_jump_target(jump, last);
    last = jump;
}

void compiling::open_jumps::lead_to(uint32_t target)
{
    while (last != none) {
        uint32_t jump = last;
        last = emit::jump_target(jump);
        emit::set_jump_target(jump, target);
    }
}

void compiling::open_jumps::lead_here() { lead_to(emit::next_number()); }

void compiling::jump_when(vorn_ast* condition, bool when, open_jumps* jumps)
{
    while (condition->kind == VORN_AST_UNARY_OP && condition->attr == VORN_BOOL_NOT) {
        condition = condition->child[0];
        when = !when;
    }
    if (condition->kind == VORN_AST_AND || condition->kind == VORN_AST_OR)
        jump_on_operands(condition, when, jumps);
    else
        jump_on_value(condition, when, jumps);
}
