/* include, require, their _once forms and eval: compile, then run the code in the variables of the function that asked for it.

   The new frame shares the function's symbol table; leaving it destroys the op array and gives the variables back. */

#include "Vorn/api/call.h"
#include "Vorn/api/classes.h"
#include "Vorn/api/engine.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/owned.h"
#include "Vorn/compiler/compile_source.h"
#include "Vorn/language/ast.h"
#include "Vorn/language/source.h"
#include "Vorn/objects/exceptions.h"
#include "Vorn/objects/observer.h"
#include "Vorn/vm/execute.h"
#include "Vorn/vm/operands.h"

using namespace vm;

namespace {

/// What to run: new code, nothing because of an error that has been reported, or nothing because it ran before.
vorn_op_array ran_before;

void report_failed_open(int kind, const vorn_string* name)
{
    if (executor_globals.exception) return;
    const bool required = kind == VORN_REQUIRE || kind == VORN_REQUIRE_ONCE;
    vorn_message_dispatcher(required ? VORN_MESSAGE_FAILED_REQUIRE : VORN_MESSAGE_FAILED_INCLUDE, name->val);
}

bool has_nul(const vorn_string* name) { return strlen(name->val) != name->len; }

vorn_op_array* compile_once(int kind, vorn_string* name)
{
    string_ref path(vorn_resolve_path ? vorn_resolve_path(name->val, name->len) : nullptr);
    if (path && vorn_hash_exists(&executor_globals.included_files, path)) return &ran_before;
    if (!path) {
        if (executor_globals.exception) return nullptr;
        if (has_nul(name)) {
            report_failed_open(kind, name);
            return nullptr;
        }
        path = string_ref(vorn_string_hold(name));
    }
    vorn_op_array* code = nullptr;
    vorn_file_handle handle;
    if (vorn_stream_open(path->val, &handle) == 0) {
        if (!handle.opened_path) handle.opened_path = vorn_string_hold(path);
        if (vorn_hash_add_empty_element(&executor_globals.included_files, handle.opened_path)) {
            code = vorn_compile_file(&handle, kind == VORN_INCLUDE_ONCE ? VORN_INCLUDE : VORN_REQUIRE);
            vorn_destroy_file_handle(&handle);
        } else {
            vorn_file_handle_dtor(&handle);
            code = &ran_before;
        }
    } else
        report_failed_open(kind, name);
    return code;
}

vorn_op_array* compile_by_kind(int kind, vorn_string* text)
{
    qval source;
    qval_set_string(&source, text);
    switch (kind) {
    case VORN_EVAL: {
        char* description = vorn_make_compiled_string_description("eval()'d code");
        vorn_op_array* code = vorn_compile_string(&source, description);
        _efree(description);
        return code;
    }
    case VORN_INCLUDE_ONCE:
    case VORN_REQUIRE_ONCE: return compile_once(kind, text);
    default:
        if (!has_nul(text)) return compile_filename(kind, &source);
        report_failed_open(kind, text);
        return nullptr;
    }
}

void drop_code(vorn_op_array* code)
{
    if (code == &ran_before) return;
    destroy_op_array(code);
    _efree(code);
}

vorn_op_array* compile_operand(int kind, qval* operand)
{
    vorn_string* text = qval_try_get_string_func(operand);
    if (!text) return nullptr;
    vorn_op_array* code = compile_by_kind(kind, text);
    vorn_string_release(text);
    return code;
}

vorn_execute_data* push_code_frame(vorn_execute_data* frame, vorn_op_array* code, qval* return_value)
{
    code->scope = frame->func->op_array.scope;
    const uint32_t info = (frame->This.type_info & QVAL_OBJECT) | VORN_CALL_CODE | VORN_CALL_HAS_SYMBOL_TABLE;
    vorn_execute_data* call = vorn_vm_stack_push_call_frame(info, reinterpret_cast<vorn_function*>(code), 0, frame->This.ptr);
    call->symbol_table = frame->This.type_info & VORN_CALL_HAS_SYMBOL_TABLE ? frame->symbol_table : vorn_rebuild_symbol_table();
    vorn_init_code_execute_data(call, code, return_value);
    if (vorn_observer_fcall_enabled()) vorn_observer_fcall_begin(call);
    return call;
}

vm_step include_or_eval(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    vorn_op_array* code = compile_operand(static_cast<int>(op->extended_value), value(frame, op, op->op1_type, op->op1));
    // The collector looks at the operand while the code runs.
    if (vorn_is_temporary(op->op1_type)) qval_clear(vorn_frame_slot(frame, op->op1.var));
    if (executor_globals.exception) {
        if (code) drop_code(code);
        VM_UNWIND(frame);
    }
    if (!code || code == &ran_before) {
        if (result_is_used(op)) qval_set_bool(result(frame, op), code != nullptr);
        VM_CONTINUE(frame, op + 1);
    }
    vorn_execute_data* call = push_code_frame(frame, code, result_is_used(op) ? result(frame, op) : nullptr);
    if (vorn_execute_ex == execute_ex) VM_JUMP(call, call->opline);

    call->This.type_info |= VORN_CALL_TOP;
    vorn_execute_ex(call);
    vorn_vm_stack_free_call_frame(call);
    drop_code(code);
    if (executor_globals.exception) {
        vorn_rethrow_error(frame);
        VM_UNWIND(frame);
    }
    VM_JUMP(frame, op + 1);
}

} // namespace

VM_HANDLERS(VORN_INCLUDE_OR_EVAL, is_value(v.op1), include_or_eval)
