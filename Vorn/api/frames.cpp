/* What is executing, from the current frame outwards; and the variables of a running function by name.

   A symbol table reaches into the frame: its entries are INDIRECT cells. It is attached while the frame runs and detached, with the
   values moved into it, before another frame uses the same table. */
#include "Vorn/api/classes.h"
#include "Vorn/api/print.h"
#include "Vorn/base/hash.h"
#include "Vorn/objects/exceptions.h"
#include "Vorn/vm/execute.h"

namespace {

vorn_execute_data* nearest_user_frame()
{
    vorn_execute_data* frame = executor_globals.current_execute_data;
    while (frame && !vorn_frame_runs_user_code(frame)) frame = frame->prev_execute_data;
    return frame;
}

vorn_function* active_function() { return executor_globals.current_execute_data ? executor_globals.current_execute_data->func : nullptr; }

qval* compiled_variable(vorn_execute_data* frame, const char* name, size_t length)
{
    const vorn_op_array& op_array = frame->func->op_array;
    for (uint32_t i = 0; i < op_array.last_var; i++)
        if (vorn_string_equals_bytes(op_array.vars[i], name, length)) return vorn_frame_variable(frame, i);
    return nullptr;
}

} // namespace

bool vorn_is_executing() { return executor_globals.current_execute_data != nullptr; }

vorn_string* vorn_get_executed_filename_ex()
{
    vorn_execute_data* frame = nearest_user_frame();
    return frame ? frame->func->op_array.filename : nullptr;
}

const char* vorn_get_executed_filename()
{
    vorn_string* name = vorn_get_executed_filename_ex();
    return name ? name->val : "[no active file]";
}

uint32_t vorn_get_executed_lineno()
{
    vorn_execute_data* frame = nearest_user_frame();
    if (!frame) return 0;
    if (!frame->opline) return frame->func->op_array.opcodes[0].lineno; // entered, but not running yet
    const vorn_op* interrupted = executor_globals.opline_before_exception;
    if (executor_globals.exception && frame->opline->opcode == VORN_HANDLE_EXCEPTION && !frame->opline->lineno && interrupted)
        return interrupted->lineno;
    return frame->opline->lineno;
}

vorn_class_entry* vorn_get_executed_scope()
{
    for (vorn_execute_data* frame = executor_globals.current_execute_data; frame; frame = frame->prev_execute_data)
        if (frame->func && (frame->func->type != VORN_INTERNAL_FUNCTION || frame->func->common.scope)) return frame->func->common.scope;
    return nullptr;
}

vorn_class_entry* vorn_get_called_scope(vorn_execute_data* frame)
{
    for (; frame; frame = frame->prev_execute_data) {
        if (frame->This.type == QVAL_TYPE_OBJECT) return frame->This.obj->ce;
        if (frame->This.ce) return frame->This.ce;
        if (frame->func && (frame->func->type != VORN_INTERNAL_FUNCTION || frame->func->common.scope)) return nullptr;
    }
    return nullptr;
}

vorn_object* vorn_get_this_object(vorn_execute_data* frame)
{
    for (; frame; frame = frame->prev_execute_data) {
        if (frame->This.type == QVAL_TYPE_OBJECT) return frame->This.obj;
        if (frame->func && (frame->func->type != VORN_INTERNAL_FUNCTION || frame->func->common.scope)) return nullptr;
    }
    return nullptr;
}

const char* get_active_class_name(const char** separator)
{
    vorn_function* function = active_function();
    vorn_class_entry* scope = function ? function->common.scope : nullptr;
    if (separator) *separator = scope ? "::" : "";
    return scope ? scope->name->val : "";
}

const char* get_active_function_name()
{
    vorn_function* function = active_function();
    if (!function) return nullptr;
    if (function->common.function_name) return function->common.function_name->val;
    return function->type == VORN_INTERNAL_FUNCTION ? nullptr : "main";
}

vorn_string* get_function_or_method_name(const vorn_function* function)
{
    const vorn_function_common& common = function->common;
    // "%s" leaves out what follows the zero byte in the name of an anonymous class.
    if (common.scope && common.function_name) return vorn_strpprintf(0, "%s::%s", common.scope->name->val, common.function_name->val);
    return common.function_name ? vorn_string_hold(common.function_name) : vorn_string_from_text("main");
}

vorn_string* get_active_function_or_method_name() { return get_function_or_method_name(active_function()); }

const char* get_function_arg_name(const vorn_function* function, uint32_t number)
{
    if (!function || number == 0 || number > function->common.num_args) return nullptr;
    if (vorn_has_user_arg_info(function)) return function->common.arg_info[number - 1].name->val;
    return function->internal_function.arg_info[number - 1].name;
}

const char* get_active_function_arg_name(uint32_t number) { return get_function_arg_name(active_function(), number); }

vorn_array* vorn_rebuild_symbol_table()
{
    vorn_execute_data* frame = nearest_user_frame();
    if (!frame) return nullptr;
    if (frame->This.type_info & VORN_CALL_HAS_SYMBOL_TABLE) return frame->symbol_table;

    const vorn_op_array& op_array = frame->func->op_array;
    frame->This.type_info |= VORN_CALL_HAS_SYMBOL_TABLE;
    vorn_array* table;
    if (executor_globals.symtable_cache_ptr > executor_globals.symtable_cache) {
        table = *--executor_globals.symtable_cache_ptr;
        if (op_array.last_var) vorn_hash_extend(table, op_array.last_var, false);
    } else {
        table = vorn_new_array(op_array.last_var);
        if (op_array.last_var) vorn_hash_real_init_mixed(table);
    }
    frame->symbol_table = table;
    for (uint32_t i = 0; i < op_array.last_var; i++) {
        qval slot;
        qval_set_indirect(&slot, vorn_frame_variable(frame, i));
        vorn_hash_add_new(table, op_array.vars[i], &slot);
    }
    return table;
}

void vorn_attach_symbol_table(vorn_execute_data* frame)
{
    const vorn_op_array& op_array = frame->func->op_array;
    for (uint32_t i = 0; i < op_array.last_var; i++) {
        qval *slot = vorn_frame_variable(frame, i), *entry = vorn_hash_find(frame->symbol_table, op_array.vars[i]);
        if (entry)
            qval_copy_value(slot, qval_follow_indirect(entry));
        else {
            qval_set_undef(slot);
            entry = vorn_hash_add_new(frame->symbol_table, op_array.vars[i], slot);
        }
        qval_set_indirect(entry, slot);
    }
    frame->symbol_table->flags |= VORN_ARRAY_HAS_EMPTY_INDIRECT;
}

void vorn_detach_symbol_table(vorn_execute_data* frame)
{
    const vorn_op_array& op_array = frame->func->op_array;
    for (uint32_t i = 0; i < op_array.last_var; i++) {
        qval* slot = vorn_frame_variable(frame, i);
        if (slot->type == QVAL_TYPE_UNDEF) {
            vorn_hash_del(frame->symbol_table, op_array.vars[i]);
            continue;
        }
        vorn_hash_update(frame->symbol_table, op_array.vars[i], slot);
        qval_set_undef(slot);
    }
}

int vorn_set_local_var_str(const char* name, size_t length, qval* value, bool force)
{
    vorn_execute_data* frame = nearest_user_frame();
    if (!frame) return -1;
    if (!(frame->This.type_info & VORN_CALL_HAS_SYMBOL_TABLE)) {
        if (qval* slot = compiled_variable(frame, name, length)) {
            qval_replace(slot, value);
            return 0;
        }
        if (!force) return -1;
        vorn_rebuild_symbol_table();
    }
    return vorn_hash_str_update_ind(frame->symbol_table, name, length, value) ? 0 : -1;
}

int vorn_set_local_var(vorn_string* name, qval* value, bool force) { return vorn_set_local_var_str(name->val, name->len, value, force); }

int vorn_delete_global_variable(vorn_string* name) { return vorn_hash_del_ind(&executor_globals.symbol_table, name); }
