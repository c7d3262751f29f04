/* `match` and `switch`: a jump table when all cases are plain integers or plain strings, otherwise a row of comparisons.

   The comparisons of a switch stay behind its table, because a subject of another type falls through to them; a match has
   nothing to fall through to. Jump tables are raw hash tables: "1" stays a string, and the first of two equal cases wins.
   Until the final pass their values are instruction numbers. */
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/compiler/compile.h"

namespace {

/// An integer or a string: what a jump table can hold.
bool is_plain(vorn_ast* ast)
{
    if (ast->kind != VORN_AST_QVAL) return false;
    uint8_t type = vorn_ast_get_qval(ast)->type;
    return type == QVAL_TYPE_LONG || type == QVAL_TYPE_STRING;
}

/// For each arm or case the jumps that lead to it.
compiling::open_jumps* new_jump_lists(uint32_t count)
{
    auto* lists = static_cast<compiling::open_jumps*>(vorn_arena_alloc(&compiler_globals.ast_arena, count * sizeof(compiling::open_jumps)));
    for (uint32_t i = 0; i < count; i++) lists[i] = {};
    return lists;
}

/// match (true) and switch (true) look for the first condition that holds.
bool is_truth(const znode* subject)
{
    return subject->op_type == VORN_OPERAND_CONST && (subject->u.constant.type == QVAL_TYPE_FALSE || subject->u.constant.type == QVAL_TYPE_TRUE);
}
bool truth_of(const znode* subject) { return subject->u.constant.type == QVAL_TYPE_TRUE; }

void hold_constant(const znode* node)
{
    if (node->op_type == VORN_OPERAND_CONST) qval_hold(&node->u.constant);
}

/// All comparisons of one construct write the same temporary: each result is used up by the jump behind it.
uint32_t emit_comparison(uint8_t opcode, const znode* subject, const znode* condition, const znode* outcome)
{
    hold_constant(subject);
    vorn_op* opline = vorn_emit_op(nullptr, opcode, subject, condition);
    emit::set_result(opline, outcome);
    compiling::mark_smart_branch(outcome, VORN_SMART_BRANCH_JMPNZ);
    return emit::jump_if(VORN_JMPNZ, outcome);
}

znode new_outcome()
{
    znode outcome = { VORN_OPERAND_TMP, 0, {} };
    outcome.u.op.var = emit::new_temporary();
    return outcome;
}

uint32_t emit_table_jump(uint8_t opcode, const znode* subject, vorn_array* table)
{
    znode table_node = { VORN_OPERAND_CONST, 0, {} };
    qval_set_array(&table_node.u.constant, table);
    hold_constant(subject);
    vorn_emit_op(nullptr, opcode, subject, &table_node);
    return emit::next_number() - 1;
}

void add_to_table(vorn_array* table, vorn_ast* condition)
{
    qval target;
    qval_set_int(&target, emit::next_number());
    const qval* value = vorn_ast_get_qval(condition);
    if (value->type == QVAL_TYPE_LONG)
        vorn_hash_index_add(table, value->lval, &target);
    else
        vorn_hash_add(table, value->str, &target);
}

void free_subject(znode* subject)
{
    if (vorn_is_temporary(subject->op_type))
        vorn_emit_op(nullptr, VORN_FREE, subject, nullptr)->extended_value = 2;
    else if (subject->op_type == VORN_OPERAND_CONST)
        qval_release_plain(&subject->u.constant);
}

// --- match

uint32_t fold_match_conditions(vorn_ast* arms, bool* all_plain)
{
    uint32_t count = 0;
    *all_plain = true;
    vorn_ast* default_arm = nullptr;
    for (vorn_ast* arm : vorn_ast_list_children(arms)) {
        if (!arm->child[0]) {
            if (default_arm) {
                compiler_globals.compiled_lineno = arm->lineno;
                vorn_error_noreturn(E_COMPILE_ERROR, "Match expressions may only contain one default arm");
            }
            default_arm = arm;
            continue;
        }
        for (vorn_ast*& condition : vorn_ast_list_children(arm->child[0])) {
            vorn_eval_const_expr(&condition);
            if (!is_plain(condition)) *all_plain = false;
            count++;
        }
    }
    return count;
}

bool has_default_arm(vorn_ast* arms)
{
    for (vorn_ast* arm : vorn_ast_list_children(arms))
        if (!arm->child[0]) return true;
    return false;
}

void emit_match_error(const znode* subject)
{
    hold_constant(subject);
    vorn_emit_op(nullptr, VORN_MATCH_ERROR, subject, nullptr);
}

void compile_match_comparisons(const znode* subject, vorn_ast* arms, compiling::open_jumps* jumps)
{
    znode outcome = new_outcome();
    uint8_t opcode = vorn_is_temporary(subject->op_type) ? VORN_CASE_STRICT : VORN_IS_IDENTICAL;
    for (vorn_ast* arm : vorn_ast_list_children(arms)) {
        compiling::open_jumps* to_arm = jumps++;
        if (!arm->child[0]) continue;
        for (vorn_ast* condition_ast : vorn_ast_list_children(arm->child[0])) {
            if (is_truth(subject) && compiling::gives_truth(condition_ast)) {
                compiling::jump_when(condition_ast, truth_of(subject), to_arm);
                continue;
            }
            znode condition;
            vorn_compile_expr(&condition, condition_ast);
            to_arm->add(emit_comparison(opcode, subject, &condition, &outcome));
        }
    }
}

// --- switch

/// Which kind of table the cases allow: QVAL_TYPE_LONG, QVAL_TYPE_STRING or none.
uint8_t find_switch_table_type(vorn_ast* cases)
{
    uint8_t common = QVAL_TYPE_UNDEF;
    if (compiling::has_option(VORN_COMPILE_NO_JUMPTABLES)) return QVAL_TYPE_UNDEF;
    for (vorn_ast* switch_case : vorn_ast_list_children(cases)) {
        if (!switch_case->child[0]) continue;
        vorn_eval_const_expr(&switch_case->child[0]);
        if (!is_plain(switch_case->child[0])) return QVAL_TYPE_UNDEF;
        const qval* value = vorn_ast_get_qval(switch_case->child[0]);
        if (common != QVAL_TYPE_UNDEF && common != value->type) return QVAL_TYPE_UNDEF;
        common = value->type;
        // "1" equals "01" and 1.0 as well.
        if (common == QVAL_TYPE_STRING && vorn_numeric_string(value->str->val, value->str->len, nullptr, nullptr, false, nullptr))
            return QVAL_TYPE_UNDEF;
    }
    uint32_t count = vorn_ast_get_list(cases)->children; // below this, comparing is faster
    return count > (common == QVAL_TYPE_LONG ? 4 : 1) ? common : uint8_t(QVAL_TYPE_UNDEF);
}

void compile_switch_condition(const znode* subject, vorn_ast* condition_ast, const znode* outcome, compiling::open_jumps* to_case)
{
    if (is_truth(subject)) return compiling::jump_when(condition_ast, truth_of(subject), to_case);
    znode condition;
    vorn_compile_expr(&condition, condition_ast);
    to_case->add(emit_comparison(vorn_is_temporary(subject->op_type) ? VORN_CASE : VORN_IS_EQUAL, subject, &condition, outcome));
}

/// False when there is no default clause.
bool compile_switch_conditions(const znode* subject, vorn_ast* cases, compiling::open_jumps* jumps)
{
    znode outcome = new_outcome();
    bool has_default = false;
    for (vorn_ast* switch_case : vorn_ast_list_children(cases)) {
        compiling::open_jumps* to_case = jumps++;
        if (switch_case->child[0]) {
            compile_switch_condition(subject, switch_case->child[0], &outcome, to_case);
            continue;
        }
        if (has_default) {
            compiler_globals.compiled_lineno = switch_case->lineno;
            vorn_error_noreturn(E_COMPILE_ERROR, "Switch statements may only contain one default clause");
        }
        has_default = true;
    }
    return has_default;
}

/// Where a construct goes when no case fits: by the jump behind the comparisons, and from its table.
struct default_way {
    compiling::open_jumps jump;
    uint32_t table_jump = 0;
    const vorn_array* table = nullptr;

    void leads_here()
    {
        jump.lead_here();
        if (table) emit::at(table_jump)->extended_value = emit::next_number();
    }
};

/// Compiles the arms behind each other, each with the jumps that lead to it; all of them deliver into one slot.
void compile_match_arms(znode* result, vorn_ast* arms, vorn_array* table, compiling::open_jumps* jumps, default_way& otherwise)
{
    compiling::open_jumps to_end;
    for (uint32_t i = 0; i < vorn_ast_get_list(arms)->children; i++) {
        vorn_ast* arm = vorn_ast_get_list(arms)->child[i];
        if (!arm->child[0])
            otherwise.leads_here();
        else if (table)
            for (vorn_ast* condition : vorn_ast_list_children(arm->child[0])) add_to_table(table, condition);
        else
            jumps[i].lead_here();
        i == 0 ? compiling::deliver_first(result, arm->child[1]) : compiling::deliver(result, arm->child[1]);
        to_end.add(emit::jump());
    }
    to_end.lead_here();
}

} // namespace

void vorn_compile_match(znode* result, vorn_ast* ast)
{
    vorn_ast* arms = ast->child[1];
    znode subject;
    vorn_compile_expr(&subject, ast->child[0]);

    bool all_plain;
    uint32_t condition_count = fold_match_conditions(arms, &all_plain);
    vorn_array* table = all_plain && condition_count > 1 ? vorn_new_array(condition_count) : nullptr;
    compiling::open_jumps* jumps = new_jump_lists(vorn_ast_get_list(arms)->children);
    default_way otherwise;
    otherwise.table = table;
    if (table)
        otherwise.table_jump = emit_table_jump(VORN_MATCH, &subject, table);
    else
        compile_match_comparisons(&subject, arms, jumps);
    if (!has_default_arm(arms)) {
        otherwise.leads_here();
        emit_match_error(&subject);
    } else if (!table) {
        otherwise.jump.add(emit::jump());
    }

    result->op_type = VORN_OPERAND_CONST;
    qval_set_null(&result->u.constant);
    compile_match_arms(result, arms, table, jumps, otherwise);
    free_subject(&subject);
}

void vorn_compile_switch(vorn_ast* ast)
{
    vorn_ast* cases = ast->child[1];
    uint32_t count = vorn_ast_get_list(cases)->children;
    znode subject;
    vorn_compile_expr(&subject, ast->child[0]);
    compiling::begin_loop(VORN_FREE, &subject, true);

    uint8_t table_type = find_switch_table_type(cases);
    vorn_array* table = table_type ? vorn_new_array(count) : nullptr;
    default_way otherwise;
    otherwise.table = table;
    if (table) otherwise.table_jump = emit_table_jump(table_type == QVAL_TYPE_LONG ? VORN_SWITCH_LONG : VORN_SWITCH_STRING, &subject, table);
    compiling::open_jumps* jumps = new_jump_lists(count);
    bool has_default = compile_switch_conditions(&subject, cases, jumps);
    otherwise.jump.add(emit::jump());

    for (vorn_ast* switch_case : vorn_ast_list_children(cases)) {
        if (switch_case->child[0]) {
            jumps->lead_here();
            if (table) add_to_table(table, switch_case->child[0]);
        } else {
            otherwise.leads_here();
        }
        jumps++;
        vorn_compile_stmt(switch_case->child[1]);
    }
    if (!has_default) otherwise.leads_here();
    compiling::end_loop(emit::next_number());
    free_subject(&subject);
}
