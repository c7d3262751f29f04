/* Sending arguments: each fills one slot of the call being prepared, by value or by reference as the parameter wants it.

   An argument is positional (op2 its number, result its slot in the call) or named (op2 the name, result a two-word cache). What the
   parameter wants is known to the compiler, or asked here (the _EX opcodes). Positional values are the fast paths; all other
   cases go through place_argument. When an error is thrown the slot is null or complete: it can be an element of a table. */

#include "Vorn/base/errors.h"
#include "Vorn/vm/joined.h"

using namespace vm;

namespace {

qval* argument_slot(vorn_execute_data* frame, const vorn_op* op) { return vorn_frame_slot(frame->call, op->result.var); }

// --- One argument, whatever its operand

void place_value(vorn_execute_data* frame, const vorn_op* op, qval* argument)
{
    qval* sent = cell(frame, op, op->op1_type, op->op1);
    switch (op->op1_type) {
    case VORN_OPERAND_CONST: store<CONST>(argument, sent); break;
    case VORN_OPERAND_CV:
        if (sent->type == QVAL_TYPE_UNDEF) {
            qval_set_null(argument);
            vorn_warn_undefined_variable(op->op1.var);
        } else
            store<CV>(argument, sent);
        break;
    default: store<VAR>(argument, sent);
    }
}

void place_reference(vorn_execute_data* frame, const vorn_op* op, qval* argument)
{
    vorn_reference* reference = make_reference(qval_follow_indirect(vorn_frame_slot(frame, op->op1.var)));
    reference->header.refcount++;
    qval_set_reference(argument, reference);
    release(frame, op->op1_type, op->op1);
}

/// The result of a call for a parameter by reference.
void place_call_result(vorn_execute_data* frame, const vorn_op* op, qval* argument)
{
    qval_copy_value(argument, vorn_frame_slot(frame, op->op1.var));
    if (argument->type == QVAL_TYPE_REFERENCE) return;
    make_reference(argument); // held by the argument alone
    vorn_error(E_NOTICE, "Only variables should be passed by reference");
}

void place_argument(vorn_execute_data* frame, const vorn_op* op, qval* argument, uint32_t arg_num)
{
    switch (op->opcode) {
    case VORN_SEND_REF: return place_reference(frame, op, argument);
    case VORN_SEND_VAR_NO_REF: return place_call_result(frame, op, argument);
    case VORN_SEND_FUNC_ARG:
        if (frame->call->This.type_info & VORN_CALL_SEND_ARG_BY_REF) return place_reference(frame, op, argument);
        break;
    case VORN_SEND_VAR_EX:
        if (vorn_arg_send_mode(frame->call->func, arg_num)) return place_reference(frame, op, argument);
        break;
    case VORN_SEND_VAR_NO_REF_EX: {
        const uint32_t mode = vorn_arg_send_mode(frame->call->func, arg_num);
        if (!mode) break;
        if (!(mode & VORN_SEND_PREFER_REFERENCE)) return place_call_result(frame, op, argument);
        qval_copy_value(argument, vorn_frame_slot(frame, op->op1.var));
        return;
    }
    case VORN_SEND_VAL_EX:
        if (vorn_arg_send_mode(frame->call->func, arg_num) & VORN_SEND_BY_REFERENCE) {
            qval_set_null(argument);
            vorn_cannot_pass_by_reference(arg_num);
            release(frame, op->op1_type, op->op1);
            return;
        }
        break;
    }
    place_value(frame, op, argument);
}

vm_step send_general(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    place_argument(frame, op, argument_slot(frame, op), op->op2.num);
    VM_RESUME(frame);
}

VM_COLD vm_step send_named(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    {
        uint32_t arg_num;
        vorn_string* name = vorn_op_literal(op, op->op2)->str;
        if (qval* argument = vorn_handle_named_arg(&frame->call, name, &arg_num, cache_slot(frame, op->result.num)))
            place_argument(frame, op, argument, arg_num);
        else
            release(frame, op->op1_type, op->op1);
    }
    VM_RESUME(frame);
}

// --- Positional arguments by value

template <kind A> vm_step send_value(vorn_execute_data* frame, const vorn_op* op)
{
    store<A>(argument_slot(frame, op), read<A>(frame, op, op->op1));
    VM_CONTINUE(frame, op + 1);
}

template <kind A> vm_step send_variable(vorn_execute_data* frame, const vorn_op* op)
{
    const qval* sent = read<A>(frame, op, op->op1);
    if (A == CV ? sent->type == QVAL_TYPE_UNDEF : sent->type == QVAL_TYPE_REFERENCE) [[unlikely]]
        VM_BECOME(send_general);
    if constexpr (A == CV)
        qval_copy_deref(argument_slot(frame, op), sent);
    else
        qval_copy_value(argument_slot(frame, op), sent);
    VM_CONTINUE(frame, op + 1);
}

/// Nobody knew the function while compiling, but this one takes the argument by value.
template <kind A> vm_step send_quick_value(vorn_execute_data* frame, const vorn_op* op)
{
    if (quick_send_mode(frame->call, op->op2.num) & VORN_SEND_BY_REFERENCE) [[unlikely]]
        VM_BECOME(send_general);
    VM_BECOME(send_value<A>);
}

template <kind A> vm_step send_quick_variable(vorn_execute_data* frame, const vorn_op* op)
{
    if (quick_send_mode(frame->call, op->op2.num)) [[unlikely]]
        VM_BECOME(send_general);
    VM_BECOME(send_variable<A>);
}

vm_step send_function_argument(vorn_execute_data* frame, const vorn_op* op)
{
    if (frame->call->This.type_info & VORN_CALL_SEND_ARG_BY_REF) VM_BECOME(send_general);
    VM_BECOME(send_variable<VAR>);
}

} // namespace

#define POSITIONAL_OR_NAMED(handler) v.op2 == UNUSED ? handler : send_named
VM_HANDLERS(VORN_SEND_VAL, is_value(v.op1) && v.op1 != CV && (v.op2 == UNUSED || v.op2 == CONST),
    POSITIONAL_OR_NAMED((send_value < v.op1 == CONST ? CONST : TMP >)))
VM_HANDLERS(VORN_SEND_VAR, is_variable(v.op1) && (v.op2 == UNUSED || v.op2 == CONST), POSITIONAL_OR_NAMED(send_variable<v.op1>))
VM_HANDLERS(VORN_SEND_VAL_EX, (v.op1 == CONST || v.op1 == TMP) && (v.op2 == UNUSED || v.op2 == CONST),
    POSITIONAL_OR_NAMED((v.quick ? send_quick_value<v.op1> : send_general)))
VM_HANDLERS(VORN_SEND_VAR_EX, is_variable(v.op1) && (v.op2 == UNUSED || v.op2 == CONST),
    POSITIONAL_OR_NAMED((v.quick ? send_quick_variable<v.op1> : send_general)))
VM_HANDLERS(VORN_SEND_REF, is_variable(v.op1) && (v.op2 == UNUSED || v.op2 == CONST), POSITIONAL_OR_NAMED(send_general))
VM_HANDLERS(VORN_SEND_VAR_NO_REF, v.op2 == UNUSED || v.op2 == CONST, POSITIONAL_OR_NAMED(send_general))
VM_HANDLERS(VORN_SEND_VAR_NO_REF_EX, v.op2 == UNUSED || v.op2 == CONST, POSITIONAL_OR_NAMED((v.quick ? send_quick_variable<VAR> : send_general)))
VM_HANDLERS(VORN_SEND_FUNC_ARG, v.op2 == UNUSED || v.op2 == CONST, POSITIONAL_OR_NAMED(send_function_argument))
