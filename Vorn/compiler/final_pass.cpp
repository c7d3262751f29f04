/* The final pass: from what the compiler wrote down to what the machine runs.

   Literals move behind the instructions, so that both are one block; then every jump, literal and slot becomes a byte distance that
   stays right wherever the block is copied, and every instruction gets its handler. Break, continue and goto become jumps here,
   because only now all their targets are known. */
#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"
#include "Vorn/compiler/compile.h"
#include "Vorn/compiler/extensions.h"
#include "Vorn/compiler/services.h"
#include "Vorn/compiler/structure.h"

namespace {

/// Runs of statement markers shrink to their last one, which takes the line of the instruction it announces.
void thin_out_statement_markers(vorn_op_array* op_array)
{
    vorn_op* end = op_array->opcodes + op_array->last;
    for (vorn_op* opline = op_array->opcodes; opline < end; opline++) {
        if (opline->opcode != VORN_EXT_STMT) continue;
        if (opline + 1 == end || opline[1].opcode == VORN_EXT_STMT)
            opline->opcode = VORN_NOP;
        else
            opline->lineno = opline[1].lineno;
    }
}

void call_extension_handlers(vorn_op_array* op_array)
{
    for (vorn_llist_element* element = vorn_extensions.head; element; element = element->next) {
        auto* extension = reinterpret_cast<vorn_extension*>(element->data);
        if (extension->op_array_handler) extension->op_array_handler(op_array);
    }
}

void join_literals(vorn_op_array* op_array)
{
    vorn_op_array_context& context = compiler_globals.context;
    if (op_array->last_var != context.vars_size) {
        op_array->vars = static_cast<vorn_string**>(_erealloc(op_array->vars, op_array->last_var * sizeof(vorn_string*)));
        context.vars_size = op_array->last_var;
    }
    size_t code_size = op_array->last * sizeof(vorn_op), literals_size = op_array->last_literal * sizeof(qval);
    op_array->opcodes = static_cast<vorn_op*>(_erealloc(op_array->opcodes, code_size + literals_size));
    if (op_array->literals) {
        auto* joined = reinterpret_cast<qval*>(reinterpret_cast<char*>(op_array->opcodes) + code_size);
        memcpy(joined, op_array->literals, literals_size);
        _efree(op_array->literals);
        op_array->literals = joined;
    }
    context.opcodes_size = op_array->last;
    context.literals_size = op_array->last_literal;
}

uint32_t break_target(const vorn_op* opline)
{
    const vorn_brk_cont_element* elements = compiler_globals.context.brk_cont_array;
    const vorn_brk_cont_element* element = &elements[opline->op1.num];
    for (uint32_t depth = opline->op2.num; depth > 1; depth--) element = &elements[element->parent];
    return opline->opcode == VORN_BREAK ? element->brk : element->cont;
}

class finisher {
public:
    explicit finisher(vorn_op_array* op_array)
        : op_array(op_array)
    {
    }

    void finish(vorn_op* opline)
    {
        set_targets(opline);
        if (opline->op1_type == VORN_OPERAND_CONST) set_literal(opline, &opline->op1);
        if (opline->op2_type == VORN_OPERAND_CONST) set_literal(opline, &opline->op2);
        vorn_vm_set_opcode_handler(opline);
    }

private:
    vorn_op_array* op_array;

    void set_literal(vorn_op* opline, vorn_operand* operand)
    {
        operand->offset = reinterpret_cast<char*>(&op_array->literals[operand->constant]) - reinterpret_cast<char*>(opline);
    }
    int32_t distance(const vorn_op* opline, uint32_t target)
    {
        return reinterpret_cast<const char*>(&op_array->opcodes[target]) - reinterpret_cast<const char*>(opline);
    }
    void set_jump(vorn_op* opline, vorn_operand* operand) { operand->offset = distance(opline, operand->opline_num); }

    void check_finally(const vorn_op* opline, uint32_t target)
    {
        if (op_array->fn_flags & VORN_FN_HAS_FINALLY) vorn_check_finally_breakout(op_array, opline - op_array->opcodes, target);
    }

    // assert() whose result nobody reads must not leave one when it is skipped.
    void follow_assertion_result(vorn_op* opline)
    {
        const vorn_op* call = &op_array->opcodes[opline->op2.opline_num - 1];
        if (call->opcode == VORN_EXT_FCALL_END) call--;
        if (call->result_type == VORN_OPERAND_UNUSED) opline->result_type = VORN_OPERAND_UNUSED;
    }

    void set_targets(vorn_op* opline)
    {
        switch (opline->opcode) {
        case VORN_RETURN:
        case VORN_RETURN_BY_REF:
            if (op_array->fn_flags & VORN_FN_GENERATOR) opline->opcode = VORN_GENERATOR_RETURN;
            break;
        case VORN_RECV_INIT: {
            qval* value = &op_array->literals[opline->op2.constant];
            if (value->type != QVAL_TYPE_CONSTANT_AST) break;
            // Its value is kept between calls, in a whole cell of the run-time cache.
            value->cache_slot = (op_array->cache_size + 7) & ~7;
            op_array->cache_size += sizeof(qval);
            break;
        }
        case VORN_INIT_FCALL: // of a function by itself
            if (!opline->op1.num) opline->op1.num = vorn_vm_calc_used_stack(opline->extended_value, reinterpret_cast<const vorn_function*>(op_array));
            break;
        case VORN_FAST_CALL:
            opline->op1.opline_num = op_array->try_catch_array[opline->op1.num].finally_op;
            set_jump(opline, &opline->op1);
            break;
        case VORN_BREAK:
        case VORN_CONTINUE: {
            uint32_t target = break_target(opline);
            check_finally(opline, target);
            opline->opcode = VORN_JMP;
            opline->op1.opline_num = target;
            opline->op2.num = 0;
            set_jump(opline, &opline->op1);
            break;
        }
        case VORN_GOTO:
            vorn_resolve_goto_label(op_array, opline);
            check_finally(opline, opline->op1.opline_num);
            [[fallthrough]];
        case VORN_JMP: set_jump(opline, &opline->op1); break;
        case VORN_JMPZNZ: opline->extended_value = distance(opline, opline->extended_value); [[fallthrough]];
        case VORN_JMPZ:
        case VORN_JMPNZ:
        case VORN_JMPZ_EX:
        case VORN_JMPNZ_EX:
        case VORN_JMP_SET:
        case VORN_JMP_NULL:
        case VORN_COALESCE:
        case VORN_FE_RESET_R:
        case VORN_FE_RESET_RW: set_jump(opline, &opline->op2); break;
        case VORN_ASSERT_CHECK:
            follow_assertion_result(opline);
            set_jump(opline, &opline->op2);
            break;
        case VORN_CATCH:
            if (!(opline->extended_value & VORN_LAST_CATCH)) set_jump(opline, &opline->op2);
            break;
        case VORN_MATCH:
        case VORN_SWITCH_LONG:
        case VORN_SWITCH_STRING:
            for (vorn_element bucket : elements(op_array->literals[opline->op2.constant].arr)) bucket.val.lval = distance(opline, bucket.val.lval);
            [[fallthrough]];
        case VORN_FE_FETCH_R:
        case VORN_FE_FETCH_RW: opline->extended_value = distance(opline, opline->extended_value); break;
        }
    }
};

[[noreturn]] void refuse_jump(vorn_op_array* op_array, uint32_t op_num, const char* message)
{
    compiler_globals.in_compilation = true;
    compiler_globals.active_op_array = op_array;
    compiler_globals.compiled_lineno = op_array->opcodes[op_num].lineno;
    vorn_error_noreturn(E_COMPILE_ERROR, "%s", message);
}

} // namespace

void vorn_check_finally_breakout(vorn_op_array* op_array, uint32_t op_num, uint32_t dst_num)
{
    for (int32_t i = 0; i < op_array->last_try_catch; i++) {
        const vorn_try_catch_element& element = op_array->try_catch_array[i];
        if (!element.finally_op) continue;
        bool from_inside = op_num >= element.finally_op && op_num < element.finally_end;
        if (!from_inside && dst_num >= element.finally_op && dst_num <= element.finally_end)
            refuse_jump(op_array, op_num, "jump into a finally block is disallowed");
        if (op_num >= element.finally_op && op_num <= element.finally_end && (dst_num > element.finally_end || dst_num < element.finally_op))
            refuse_jump(op_array, op_num, "jump out of a finally block is disallowed");
    }
}

void pass_two(vorn_op_array* op_array)
{
    if (op_array->type == VORN_INTERNAL_FUNCTION) return;
    uint32_t options = compiler_globals.compiler_options;
    if (options & VORN_COMPILE_EXTENDED_STMT) thin_out_statement_markers(op_array);
    if (options & VORN_COMPILE_HANDLE_OP_ARRAY && vorn_extension_flags & VORN_EXTENSION_HAS_OP_ARRAY_HANDLER) call_extension_handlers(op_array);

    vorn_place_temporaries(op_array);
    join_literals(op_array);
    finisher finisher(op_array);
    for (uint32_t i = 0; i < op_array->last; i++) finisher.finish(&op_array->opcodes[i]);
    vorn_vm_join_instructions(op_array);
    vorn_calc_live_ranges(op_array, nullptr);
    op_array->fn_flags |= VORN_FN_DONE;
    check_finished_op_array(op_array);
}
