/* Variables and temporaries as such: copies, references, isset and empty, `$this`, global and static bindings, and variables
   reached by a computed name. */
#include "Vorn/vm/variables.h"

#include "Vorn/api/classes.h"
#include "Vorn/api/constants.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/opcodes.h"
#include "Vorn/objects/closures.h"
#include "Vorn/vm/places.h"

void vorn_fetch_this_var(vorn_execute_data* frame, int mode, qval* result)
{
    const bool reading = mode == VORN_ACCESS_READ || mode == VORN_ACCESS_ISSET;
    if (!reading) {
        qval_set_undef(result);
        const bool writing = mode == VORN_ACCESS_WRITE || mode == VORN_ACCESS_READ_WRITE;
        vorn_throw_error(nullptr, writing ? "Cannot re-assign $this" : "Cannot unset $this");
    } else if (frame->This.type == QVAL_TYPE_OBJECT) {
        frame->This.obj->header.refcount++;
        qval_set_object(result, frame->This.obj);
    } else {
        qval_set_null(result);
        if (mode == VORN_ACCESS_READ) vorn_error(E_WARNING, "Undefined variable $this");
    }
}

qval* vorn_wrong_assign_to_variable_reference(qval* variable, qval* value)
{
    qval copy;
    qval_copy_deref(&copy, value);
    vorn_error(E_NOTICE, "Only variables should be assigned by reference");
    if (executor_globals.exception) {
        qval_release(&copy);
        return &executor_globals.null_qval;
    }
    assign(variable, &copy, vorn_frame_is_strict(executor_globals.current_execute_data));
    return variable;
}

namespace {
using namespace vm;

// --- Temporaries

template <kind A> vm_step copy_value(vorn_execute_data* frame, const vorn_op* op)
{
    qval* source = read<A>(frame, op, op->op1);
    if (A == CV && source->type == QVAL_TYPE_UNDEF) [[unlikely]] {
        begin(frame, op);
        vorn_warn_undefined_variable(op->op1.var);
        qval_set_null(result(frame, op));
        VM_RESUME(frame);
    }
    store<A>(result(frame, op), source);
    VM_CONTINUE(frame, op + 1);
}

vm_step copy_temporary(vorn_execute_data* frame, const vorn_op* op)
{
    qval_copy(result(frame, op), read<TMP>(frame, op, op->op1));
    VM_CONTINUE(frame, op + 1);
}

[[gnu::noinline]] vm_step free_counted_temporary(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    qval* slot = vorn_frame_slot(frame, op->op1.var);
    vorn_refcounted* payload = slot->counted;
    qval_set_undef(slot);
    if (--payload->refcount == 0) rc_dtor_func(payload);
    VM_RESUME(frame);
}

/// Leaving a loop early frees its subject here while the subject still counts as alive: the slot must end up empty.
vm_step free_temporary(vorn_execute_data* frame, const vorn_op* op)
{
    qval* slot = vorn_frame_slot(frame, op->op1.var);
    if (qval_is_counted(slot)) VM_BECOME(free_counted_temporary);
    qval_set_undef(slot);
    VM_CONTINUE(frame, op + 1);
}

[[gnu::noinline]] vm_step unset_counted_variable(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    qval_clear(read<CV>(frame, op, op->op1));
    VM_RESUME(frame);
}

vm_step unset_variable(vorn_execute_data* frame, const vorn_op* op)
{
    qval* variable = read<CV>(frame, op, op->op1);
    if (qval_is_counted(variable)) VM_BECOME(unset_counted_variable);
    qval_set_undef(variable);
    VM_CONTINUE(frame, op + 1);
}

vm_step check_variable(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    if (read<CV>(frame, op, op->op1)->type == QVAL_TYPE_UNDEF) vorn_warn_undefined_variable(op->op1.var);
    VM_RESUME(frame);
}

// --- References

template <kind A> vm_step take_reference(vorn_execute_data* frame, const vorn_op* op)
{
    qval* slot = read<A>(frame, op, op->op1);
    qval* target = result(frame, op);
    if (A == VAR && slot->type != QVAL_TYPE_INDIRECT) {
        qval_copy_value(target, slot);
    } else {
        vorn_reference* reference = make_reference(qval_follow_indirect(slot));
        reference->header.refcount++;
        qval_set_reference(target, reference);
    }
    VM_CONTINUE(frame, op + 1);
}

/// A call may have returned a reference that nobody else holds: what follows wants the value.
vm_step dissolve_reference(vorn_execute_data* frame, const vorn_op* op)
{
    qval* slot = vorn_frame_slot(frame, op->op1.var);
    if (slot->type == QVAL_TYPE_REFERENCE && slot->ref->header.refcount == 1) unwrap_reference(slot);
    VM_CONTINUE(frame, op + 1);
}

// --- isset and empty

template <bool empty> [[gnu::noinline]] vm_step test_variable_slow(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    qval* variable = qval_deref(read<CV>(frame, op, op->op1));
    const bool outcome = empty ? !qval_is_true(variable) : variable->type > QVAL_TYPE_NULL;
    if (executor_globals.exception) VM_UNWIND(frame);
    VM_DELIVER(frame, op, op->result_type, outcome);
}

template <bool empty> vm_step test_variable(vorn_execute_data* frame, const vorn_op* op)
{
    const qval* variable = read<CV>(frame, op, op->op1);
    if (variable->type == QVAL_TYPE_REFERENCE || (empty && variable->type > QVAL_TYPE_TRUE)) VM_BECOME(test_variable_slow<empty>);
    VM_DELIVER(frame, op, op->result_type, empty ? variable->type != QVAL_TYPE_TRUE : variable->type > QVAL_TYPE_NULL);
}

// --- $this

VM_COLD vm_step no_this(vorn_execute_data* frame, const vorn_op* op)
{
    if (op->extended_value == VORN_GIVES_QUIET_NULL) {
        qval_set_null(result(frame, op));
        VM_CONTINUE(frame, op + 1);
    }
    save(frame, op);
    vorn_invalid_this_error();
    VM_UNWIND(frame);
}

vm_step fetch_this(vorn_execute_data* frame, const vorn_op* op)
{
    if (frame->This.type != QVAL_TYPE_OBJECT) VM_BECOME(no_this);
    frame->This.obj->header.refcount++;
    qval_set_object(result(frame, op), frame->This.obj);
    VM_CONTINUE(frame, op + 1);
}

vm_step test_this(vorn_execute_data* frame, const vorn_op* op)
{
    const bool empty = op->extended_value & VORN_TEST_EMPTY;
    qval_set_bool(result(frame, op), (frame->This.type == QVAL_TYPE_OBJECT) != empty);
    VM_CONTINUE(frame, op + 1);
}

// --- global $name

/// The bucket of a global variable, remembered in the cache word as its position plus one, in bytes.
qval* global_cell(vorn_string* name, void** cache)
{
    vorn_array* globals = &executor_globals.symbol_table;
    const uintptr_t offset = reinterpret_cast<uintptr_t>(*cache) - 1;
    if (offset < globals->used * sizeof(vorn_bucket)) [[likely]] {
        auto* bucket = reinterpret_cast<vorn_bucket*>(reinterpret_cast<char*>(globals->buckets) + offset);
        if (bucket->val.type != QVAL_TYPE_UNDEF
            && (bucket->key == name || (bucket->key && bucket->h == name->h && vorn_string_equals(bucket->key, name))))
            return &bucket->val;
    }
    qval* cell = _vorn_hash_find_known_hash(globals, name);
    if (!cell) cell = vorn_hash_add_new(globals, name, &executor_globals.null_qval);
    *cache = reinterpret_cast<void*>(reinterpret_cast<char*>(cell) - reinterpret_cast<char*>(globals->buckets) + 1);
    return cell;
}

vm_step bind_global(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    vorn_reference* reference
        = make_reference(qval_follow_indirect(global_cell(read<CONST>(frame, op, op->op2)->str, cache_slot(frame, op->extended_value))));
    bind_reference(read<CV>(frame, op, op->op1), reference);
    VM_RESUME(frame);
}

// --- Static and captured variables. Both live in a table of the function, at a fixed byte offset.

vorn_array* static_variables(vorn_op_array* code)
{
    vorn_array* table = vorn_map_ptr_get(code->static_variables_ptr);
    if (!table || table->header.refcount > 1) {
        vorn_array* own = vorn_array_dup(table ? table : code->static_variables);
        if (table && !vorn_array_is_immutable(table)) table->header.refcount--;
        vorn_map_ptr_set(code->static_variables_ptr, own);
        table = own;
    }
    return table;
}

[[gnu::noinline]] vm_step bind_static_slow(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    const auto value = [frame, op] {
        char* buckets = reinterpret_cast<char*>(static_variables(&frame->func->op_array)->buckets);
        return reinterpret_cast<qval*>(buckets + (op->extended_value & ~3u));
    };
    const bool by_reference = op->extended_value & VORN_BIND_BY_REFERENCE;
    if (by_reference && value()->type == QVAL_TYPE_CONSTANT_AST && qval_update_constant_ex(value(), frame->func->common.scope) != 0) VM_UNWIND(frame);
    {
        qval bound;
        if (by_reference) make_reference(value());
        by_reference ? qval_copy(&bound, value()) : qval_copy_deref(&bound, value());
        qval_replace(read<CV>(frame, op, op->op1), &bound);
    }
    VM_RESUME(frame);
}

/// At the head of a closure: the variables are new, and the table its own. All that follow each other are bound in one go.
vm_step bind_static(vorn_execute_data* frame, const vorn_op* op)
{
    const vorn_array* table = vorn_map_ptr_get(frame->func->op_array.static_variables_ptr);
    if (!table || table->header.refcount > 1) VM_BECOME(bind_static_slow);
    do {
        qval* variable = read<CV>(frame, op, op->op1);
        const auto* value = reinterpret_cast<const qval*>(reinterpret_cast<const char*>(table->buckets) + (op->extended_value & ~3u));
        const bool by_reference = op->extended_value & VORN_BIND_BY_REFERENCE;
        if (qval_is_counted(variable) || (value->type == QVAL_TYPE_REFERENCE) != by_reference) VM_BECOME(bind_static_slow);
        qval_copy(variable, value);
        op++;
    } while (op->handler == reinterpret_cast<const void*>(bind_static));
    VM_CONTINUE(frame, op);
}

vm_step bind_lexical(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    qval* variable = read<CV>(frame, op, op->op2);
    const bool by_reference = op->extended_value & VORN_BIND_BY_REFERENCE, implicit = op->extended_value & VORN_BIND_IMPLICIT;
    {
        qval captured;
        if (by_reference) {
            make_reference(variable);
            qval_copy(&captured, variable);
        } else {
            if (variable->type == QVAL_TYPE_UNDEF && !implicit) {
                variable = vorn_warn_undefined_variable(op->op2.var);
                if (executor_globals.exception) VM_UNWIND(frame);
            }
            qval_copy_deref(&captured, variable);
        }
        vorn_closure_bind_var(read<TMP>(frame, op, op->op1), op->extended_value & ~3u, &captured);
    }
    VM_CONTINUE(frame, op + 1);
}

// --- Variables by a computed name: $$name, superglobals. Entries of a symbol table may point at a compiled variable.

vorn_array* symbol_table_of(const vorn_op* op)
{
    constexpr uint32_t global_scope = VORN_VARIABLE_GLOBAL | VORN_VARIABLE_GLOBAL_LOCK;
    return op->extended_value & global_scope ? &executor_globals.symbol_table : vorn_rebuild_symbol_table();
}

/// The variable in its table; null when it is missing or undefined.
qval* find_variable(const vorn_op* op, vorn_string* name) { return vorn_hash_find_ind(symbol_table_of(op), name); }

/// Stores null under the name, or into the compiled variable that the name stands for.
qval* create_variable(const vorn_op* op, vorn_string* name)
{
    return qval_follow_indirect(vorn_hash_update_ind(symbol_table_of(op), name, &executor_globals.null_qval));
}

void fetch_variable(vorn_execute_data* frame, const vorn_op* op, vorn_string* name, int mode)
{
    const bool reading = mode == VORN_ACCESS_READ || mode == VORN_ACCESS_ISSET;
    qval* variable = find_variable(op, name);
    if (!variable) {
        if (vorn_string_equals(name, vorn_known_string(VORN_STR_THIS))) return vorn_fetch_this_var(frame, mode, result(frame, op));
        if (mode != VORN_ACCESS_WRITE && mode != VORN_ACCESS_ISSET) vorn_error(E_WARNING, "Undefined variable $%s", name->val);
        if (mode == VORN_ACCESS_WRITE || mode == VORN_ACCESS_READ_WRITE)
            variable = create_variable(op, name);
        else
            variable = &executor_globals.null_qval;
    }
    if (!reading && variable != &executor_globals.null_qval) return qval_set_indirect(result(frame, op), variable);
    vorn_array* globals = &executor_globals.symbol_table;
    const qval* value = qval_deref(variable);
    if (value->type == QVAL_TYPE_ARRAY && value->arr == globals && op->extended_value & VORN_VARIABLE_WHOLE)
        qval_set_array(result(frame, op), vorn_array_dup(globals)); // $GLOBALS: a copy does not change the variables
    else
        qval_copy(result(frame, op), value);
}

/// The operand as a variable's name, held for the caller; null with an exception pending.
vorn_string* take_name(vorn_execute_data* frame, const vorn_op* op)
{
    vorn_string* name = qval_try_get_string_func(value(frame, op, op->op1_type, op->op1));
    release(frame, op->op1_type, op->op1);
    return name;
}

vm_step fetch_by_name(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    int mode = (op->opcode - VORN_FETCH_R) / 3;
    if (mode == VORN_ACCESS_ARGUMENT) mode = frame->call->This.type_info & VORN_CALL_SEND_ARG_BY_REF ? VORN_ACCESS_WRITE : VORN_ACCESS_READ;
    if (vorn_string* name = take_name(frame, op)) {
        fetch_variable(frame, op, name, mode);
        vorn_string_release(name);
    }
    VM_RESUME(frame);
}

vm_step unset_by_name(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    if (vorn_string* name = take_name(frame, op)) {
        vorn_hash_del_ind(symbol_table_of(op), name);
        vorn_string_release(name);
    }
    VM_RESUME(frame);
}

vm_step test_by_name(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    const bool empty = op->extended_value & VORN_TEST_EMPTY;
    bool outcome = false;
    if (vorn_string* name = take_name(frame, op)) {
        qval* variable = find_variable(op, name);
        if (variable) variable = qval_deref(variable);
        outcome = empty ? !variable || !qval_is_true(variable) : variable && variable->type > QVAL_TYPE_NULL;
        vorn_string_release(name);
    }
    if (executor_globals.exception) VM_UNWIND(frame);
    VM_DELIVER(frame, op, op->result_type, outcome);
}

} // namespace

VM_HANDLERS(VORN_QM_ASSIGN, is_value(v.op1), copy_value<v.op1>)
VM_HANDLER(VORN_COPY_TMP, copy_temporary)
VM_HANDLER(VORN_FREE, free_temporary)
VM_HANDLER(VORN_UNSET_CV, unset_variable)
VM_HANDLER(VORN_CHECK_VAR, check_variable)
VM_HANDLERS(VORN_MAKE_REF, is_variable(v.op1), take_reference<v.op1>)
VM_HANDLER(VORN_SEPARATE, dissolve_reference)
VM_HANDLERS(VORN_ISSET_ISEMPTY_CV, true, test_variable<v.empty>)
VM_HANDLER(VORN_FETCH_THIS, fetch_this)
VM_HANDLER(VORN_ISSET_ISEMPTY_THIS, test_this)
VM_HANDLER(VORN_BIND_GLOBAL, bind_global)
VM_HANDLER(VORN_BIND_STATIC, bind_static)
VM_HANDLER(VORN_BIND_LEXICAL, bind_lexical)
VM_HANDLERS(VORN_FETCH_R, is_value(v.op1), fetch_by_name)
VM_HANDLERS(VORN_FETCH_W, is_value(v.op1), fetch_by_name)
VM_HANDLERS(VORN_FETCH_RW, is_value(v.op1), fetch_by_name)
VM_HANDLERS(VORN_FETCH_IS, is_value(v.op1), fetch_by_name)
VM_HANDLERS(VORN_FETCH_FUNC_ARG, is_value(v.op1), fetch_by_name)
VM_HANDLERS(VORN_FETCH_UNSET, is_value(v.op1), fetch_by_name)
VM_HANDLERS(VORN_UNSET_VAR, is_value(v.op1), unset_by_name)
VM_HANDLERS(VORN_ISSET_ISEMPTY_VAR, is_value(v.op1), test_by_name)
