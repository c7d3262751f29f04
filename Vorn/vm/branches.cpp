/* Jumps: unconditional, on a truth value, on null, through the tables of switch and match; and the tests and brackets around
   them (type tests, defined(), silence, assertions, exit).

   Jump targets are byte distances from the instruction that holds them. Every taken jump looks at the interrupt flag. */

#include "Vorn/api/ini.h"
#include "Vorn/api/module.h"
#include "Vorn/api/parse.h"
#include "Vorn/api/print.h"
#include "Vorn/api/resources.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/string.h"
#include "Vorn/objects/exceptions.h"
#include "Vorn/vm/execute.h"
#include "Vorn/vm/operands.h"

using namespace vm;

namespace {

const vorn_op* target_at(const vorn_op* op, uint32_t distance) { return vorn_op_jump_target(op, vorn_operand{ .num = distance }); }

vm_step jump(vorn_execute_data* frame, const vorn_op* op) { VM_JUMP(frame, vorn_op_jump_target(op, op->op1)); }

// --- On a truth value

bool consume_truth(vorn_execute_data* frame, const vorn_op* op)
{
    const bool truth = qval_is_true(value(frame, op, op->op1_type, op->op1));
    release(frame, op->op1_type, op->op1);
    return truth;
}

vm_step jump_on_truth_slow(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    const bool truth = consume_truth(frame, op);
    // The result may have shared its slot with the operand.
    if (op->opcode == VORN_JMPZ_EX || op->opcode == VORN_JMPNZ_EX) qval_set_bool(result(frame, op), truth);
    if (executor_globals.exception) [[unlikely]]
        VM_UNWIND(frame);
    if (op->opcode == VORN_JMPZNZ && truth) VM_JUMP(frame, target_at(op, op->extended_value));
    if (truth == (op->opcode == VORN_JMPNZ || op->opcode == VORN_JMPNZ_EX)) VM_JUMP(frame, vorn_op_jump_target(op, op->op2));
    VM_CONTINUE(frame, op + 1);
}

enum class truth_use { branches, is_kept_too, branches_both_ways };

/// Jumps when the operand's truth is `wanted`.
template <kind A, bool wanted, truth_use use> vm_step jump_on_truth(vorn_execute_data* frame, const vorn_op* op)
{
    const qval* tested = read<A>(frame, op, op->op1);
    bool truth = tested->type_info == QVAL_TYPE_TRUE;
    if (tested->type_info == QVAL_TYPE_LONG)
        truth = tested->lval != 0;
    else if (!truth && tested->type_info != QVAL_TYPE_FALSE && tested->type_info != QVAL_TYPE_NULL) [[unlikely]]
        VM_BECOME(jump_on_truth_slow);
    if (use == truth_use::is_kept_too) qval_set_bool(result(frame, op), truth);
    if (truth == wanted) VM_JUMP(frame, vorn_op_jump_target(op, op->op2));
    if (use == truth_use::branches_both_ways) VM_JUMP(frame, target_at(op, op->extended_value));
    VM_CONTINUE(frame, op + 1);
}

// --- Choosing a value. The result is the operand, when it is good enough, and the jump skips the alternative.

void move_operand(vorn_execute_data* frame, const vorn_op* op)
{
    qval* operand = cell(frame, op, op->op1_type, op->op1);
    if (vorn_is_temporary(op->op1_type))
        store<VAR>(result(frame, op), operand);
    else
        qval_copy_deref(result(frame, op), operand);
}

vm_step value_if_true(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    const bool truth = qval_is_true(value(frame, op, op->op1_type, op->op1));
    if (truth && !executor_globals.exception) {
        move_operand(frame, op);
        VM_JUMP(frame, vorn_op_jump_target(op, op->op2));
    }
    release(frame, op->op1_type, op->op1);
    VM_RESUME(frame);
}

vm_step value_unless_null_slow(vorn_execute_data* frame, const vorn_op* op)
{
    if (qval_deref(cell(frame, op, op->op1_type, op->op1))->type > QVAL_TYPE_NULL) {
        move_operand(frame, op);
        VM_JUMP(frame, vorn_op_jump_target(op, op->op2));
    }
    save(frame, op);
    release(frame, op->op1_type, op->op1);
    VM_RESUME(frame);
}

template <kind A> vm_step value_unless_null(vorn_execute_data* frame, const vorn_op* op)
{
    const qval* operand = read<A>(frame, op, op->op1);
    if (operand->type == QVAL_TYPE_REFERENCE) VM_BECOME(value_unless_null_slow);
    if (operand->type <= QVAL_TYPE_NULL) VM_CONTINUE(frame, op + 1);
    qval_copy_value(result(frame, op), operand);
    if (!is_temporary(A)) qval_hold(operand);
    VM_JUMP(frame, vorn_op_jump_target(op, op->op2));
}

/// ?->: the rest of the chain is skipped.
vm_step skip_chain(vorn_execute_data* frame, const vorn_op* op)
{
    qval* skipped = result(frame, op);
    if (op->extended_value == VORN_GIVES_FALSE || op->extended_value == VORN_GIVES_TRUE)
        qval_set_bool(skipped, op->extended_value == VORN_GIVES_TRUE);
    else {
        qval_set_null(skipped);
        if (op->extended_value == VORN_GIVES_NULL && op->op1_type == VORN_OPERAND_CV
            && vorn_frame_slot(frame, op->op1.var)->type == QVAL_TYPE_UNDEF) {
            save(frame, op);
            vorn_warn_undefined_variable(op->op1.var);
            if (executor_globals.exception) VM_UNWIND(frame);
        }
    }
    release(frame, op->op1_type, op->op1);
    VM_JUMP(frame, vorn_op_jump_target(op, op->op2));
}

template <kind A> vm_step skip_chain_of_null(vorn_execute_data* frame, const vorn_op* op)
{
    const qval* subject = read<A>(frame, op, op->op1);
    if (subject->type == QVAL_TYPE_REFERENCE) subject = &subject->ref->val;
    if (subject->type <= QVAL_TYPE_NULL) VM_BECOME(skip_chain);
    VM_CONTINUE(frame, op + 1);
}

// --- Jump tables: from a case's value to the distance of its code

const vorn_op* case_target(const vorn_op* op, const qval* found)
{
    return target_at(op, found ? static_cast<uint32_t>(found->lval) : op->extended_value);
}

vm_step switch_integer(vorn_execute_data* frame, const vorn_op* op)
{
    const qval* subject = qval_deref(cell(frame, op, op->op1_type, op->op1));
    // The comparisons that follow handle the other types.
    if (subject->type != QVAL_TYPE_LONG) VM_CONTINUE(frame, op + 1);
    const vorn_array* table = vorn_op_literal(op, op->op2)->arr;
    VM_JUMP(frame, case_target(op, vorn_hash_index_find_inline(table, static_cast<uint64_t>(subject->lval))));
}

vm_step switch_string(vorn_execute_data* frame, const vorn_op* op)
{
    const qval* subject = qval_deref(cell(frame, op, op->op1_type, op->op1));
    if (subject->type != QVAL_TYPE_STRING) VM_CONTINUE(frame, op + 1);
    VM_JUMP(frame, case_target(op, vorn_hash_find(vorn_op_literal(op, op->op2)->arr, subject->str)));
}

vm_step match(vorn_execute_data* frame, const vorn_op* op)
{
    const vorn_array* table = vorn_op_literal(op, op->op2)->arr;
    const qval* subject = qval_deref(cell(frame, op, op->op1_type, op->op1));
    const qval* found = nullptr;
    if (subject->type == QVAL_TYPE_LONG)
        found = vorn_hash_index_find_inline(table, static_cast<uint64_t>(subject->lval));
    else if (subject->type == QVAL_TYPE_STRING)
        found = vorn_hash_find(table, subject->str);
    else if (subject->type == QVAL_TYPE_UNDEF) {
        save(frame, op);
        vorn_warn_undefined_variable(op->op1.var);
        if (executor_globals.exception) VM_UNWIND(frame);
    }
    VM_JUMP(frame, case_target(op, found));
}

VM_COLD vm_step match_failed(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    const qval* subject = value(frame, op, op->op1_type, op->op1);
    if (!executor_globals.exception)
        vorn_throw_exception_ex(vorn_ce_unhandled_match_error, 0, "Unhandled match value of type %s", vorn_qval_type_name(subject));
    VM_UNWIND(frame);
}

// --- Tests

bool has_type(const qval* tested, uint32_t mask)
{
    if (!(mask >> tested->type & 1)) return false;
    // A closed resource is none any more; only is_resource() asks for nothing else.
    return mask != VORN_TYPE_MAY_BE_RESOURCE || vorn_rsrc_list_get_rsrc_type(tested->res);
}

vm_step check_type_slow(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    const bool fits = has_type(value(frame, op, op->op1_type, op->op1), op->extended_value);
    release(frame, op->op1_type, op->op1);
    if (executor_globals.exception) [[unlikely]]
        VM_UNWIND(frame);
    VM_DELIVER(frame, op, op->result_type, fits);
}

template <kind A> vm_step check_type(vorn_execute_data* frame, const vorn_op* op)
{
    const qval* tested = read<A>(frame, op, op->op1);
    if (tested->type == QVAL_TYPE_UNDEF || tested->type >= QVAL_TYPE_RESOURCE || (is_temporary(A) && qval_is_counted(tested)))
        VM_BECOME(check_type_slow);
    VM_DELIVER(frame, op, op->result_type, op->extended_value >> tested->type & 1);
}

/// The cache word is the constant, or the number of constants when it was missing, times two plus one.
VM_COLD vm_step find_defined(vorn_execute_data* frame, const vorn_op* op)
{
    const bool found = vorn_quick_check_constant(vorn_op_literal(op, op->op1), cache_slot(frame, op->extended_value)) == 0;
    if (!found)
        *cache_slot(frame, op->extended_value) = reinterpret_cast<void*>(uintptr_t{ executor_globals.constants_table->element_count } * 2 + 1);
    VM_DELIVER(frame, op, op->result_type, found);
}

vm_step defined(vorn_execute_data* frame, const vorn_op* op)
{
    const auto cached = reinterpret_cast<uintptr_t>(*cache_slot(frame, op->extended_value));
    const bool still_missing = cached == uintptr_t{ executor_globals.constants_table->element_count } * 2 + 1;
    if (!cached || ((cached & 1) && !still_missing)) VM_BECOME(find_defined);
    VM_DELIVER(frame, op, op->result_type, !still_missing);
}

// --- @, assert and exit

/// Request end puts the setting back, whatever happens inside the brackets.
void remember_error_reporting()
{
    vorn_ini_entry*& entry = executor_globals.error_reporting_ini_entry;
    if (!entry)
        entry = static_cast<vorn_ini_entry*>(vorn_hash_find_ptr(executor_globals.ini_directives, vorn_known_string(VORN_STR_ERROR_REPORTING)));
    if (entry && !entry->modified) vorn_ini_remember(entry);
}

vm_step begin_silence(vorn_execute_data* frame, const vorn_op* op)
{
    qval_set_int(result(frame, op), executor_globals.error_reporting);
    if (executor_globals.error_reporting & ~VORN_FATAL_ERRORS) {
        remember_error_reporting();
        executor_globals.error_reporting &= VORN_FATAL_ERRORS;
    }
    VM_CONTINUE(frame, op + 1);
}

vm_step end_silence(vorn_execute_data* frame, const vorn_op* op)
{
    vorn_end_silence(vorn_frame_slot(frame, op->op1.var));
    VM_CONTINUE(frame, op + 1);
}

vm_step check_assertions(vorn_execute_data* frame, const vorn_op* op)
{
    if (executor_globals.assertions > 0) VM_CONTINUE(frame, op + 1);
    if (result_is_used(op)) qval_set_bool(result(frame, op), true);
    VM_JUMP(frame, vorn_op_jump_target(op, op->op2));
}

VM_COLD vm_step exit_script(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    if (op->op1_type != VORN_OPERAND_UNUSED) {
        qval* status = value(frame, op, op->op1_type, op->op1);
        if (status->type == QVAL_TYPE_LONG)
            executor_globals.exit_status = static_cast<int32_t>(status->lval);
        else if (!executor_globals.exception)
            vorn_print_qval(status, 0);
        release(frame, op->op1_type, op->op1);
    }
    if (!executor_globals.exception) vorn_throw_unwind_exit();
    VM_UNWIND(frame);
}

} // namespace

int vorn_quick_check_constant(const qval* name, void** cache)
{
    void* constant = vorn_hash_find_ptr(executor_globals.constants_table, name->str);
    if (!constant) return -1;
    *cache = constant;
    return 0;
}

VM_HANDLER(VORN_JMP, jump)
VM_HANDLERS(VORN_JMPZ, is_value(v.op1), jump_on_truth<folded_frame(v.op1), false, truth_use::branches>)
VM_HANDLERS(VORN_JMPNZ, is_value(v.op1), jump_on_truth<folded_frame(v.op1), true, truth_use::branches>)
VM_HANDLERS(VORN_JMPZNZ, is_value(v.op1), jump_on_truth<folded_frame(v.op1), false, truth_use::branches_both_ways>)
VM_HANDLERS(VORN_JMPZ_EX, is_value(v.op1), jump_on_truth<folded_frame(v.op1), false, truth_use::is_kept_too>)
VM_HANDLERS(VORN_JMPNZ_EX, is_value(v.op1), jump_on_truth<folded_frame(v.op1), true, truth_use::is_kept_too>)
VM_HANDLERS(VORN_JMP_SET, is_value(v.op1), value_if_true)
VM_HANDLERS(VORN_COALESCE, is_value(v.op1), value_unless_null<folded_temporary(v.op1)>)
VM_HANDLERS(VORN_JMP_NULL, is_value(v.op1), skip_chain_of_null<folded_frame(v.op1)>)
VM_HANDLERS(VORN_SWITCH_LONG, is_value(v.op1), switch_integer)
VM_HANDLERS(VORN_SWITCH_STRING, is_value(v.op1), switch_string)
VM_HANDLERS(VORN_MATCH, is_value(v.op1), match)
VM_HANDLERS(VORN_MATCH_ERROR, is_value(v.op1), match_failed)
VM_HANDLERS(VORN_TYPE_CHECK, is_value(v.op1), check_type<folded_temporary(v.op1)>)
VM_HANDLER(VORN_DEFINED, defined)
VM_HANDLER(VORN_BEGIN_SILENCE, begin_silence)
VM_HANDLER(VORN_END_SILENCE, end_silence)
VM_HANDLER(VORN_ASSERT_CHECK, check_assertions)
VM_HANDLER(VORN_EXIT, exit_script)
