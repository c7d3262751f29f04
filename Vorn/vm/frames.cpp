/* The machine's stack and the frames on it.

   The stack is a chain of pages; a frame that does not fit starts a new one and is marked VORN_CALL_ALLOCATED. The page given
   back last is kept behind its predecessor, so that a loop which calls at the edge of a page does not allocate every time. */

#include <algorithm>
#include <cstring>

#include "Vorn/api/classes.h"
#include "Vorn/base/arena.h"
#include "Vorn/base/hash.h"
#include "Vorn/vm/execute.h"

namespace {

constexpr size_t default_page_size = 0x40000;

/// `unused` holds the spare page that follows.
vorn_vm_stack*& spare_page(vorn_vm_stack* page) { return reinterpret_cast<vorn_vm_stack*&>(page->unused); }
qval* first_slot(vorn_vm_stack* page) { return reinterpret_cast<qval*>(page + 1); }
size_t page_bytes(const vorn_vm_stack* page)
{
    return static_cast<size_t>(reinterpret_cast<const char*>(page->end) - reinterpret_cast<const char*>(page));
}

void free_spare_page(vorn_vm_stack* page)
{
    if (!spare_page(page)) return;
    _efree(spare_page(page));
    spare_page(page) = nullptr;
}

vorn_vm_stack* make_page(size_t bytes, vorn_vm_stack* prev)
{
    auto* page = static_cast<vorn_vm_stack*>(_emalloc(bytes));
    page->top = first_slot(page);
    page->end = reinterpret_cast<qval*>(reinterpret_cast<char*>(page) + bytes);
    page->prev = prev;
    page->unused = nullptr;
    return page;
}

void make_page_current(vorn_vm_stack* page)
{
    executor_globals.vm_stack = page;
    executor_globals.vm_stack_top = page->top;
    executor_globals.vm_stack_end = page->end;
}

} // namespace

void vorn_vm_stack_init_ex(size_t page_size)
{
    executor_globals.vm_stack_page_size = page_size;
    make_page_current(make_page(page_size, nullptr));
}

void vorn_vm_stack_init() { vorn_vm_stack_init_ex(default_page_size); }

void vorn_vm_stack_destroy()
{
    for (vorn_vm_stack* page = executor_globals.vm_stack; page;) {
        vorn_vm_stack* prev = page->prev;
        free_spare_page(page);
        _efree(page);
        page = prev;
    }
    executor_globals.vm_stack = nullptr;
}

void* vorn_vm_stack_extend(size_t size)
{
    vorn_vm_stack* current = executor_globals.vm_stack;
    current->top = executor_globals.vm_stack_top;
    const size_t needed = size + sizeof(vorn_vm_stack);
    const size_t page_size = executor_globals.vm_stack_page_size;
    vorn_vm_stack* page = spare_page(current);
    if (page && page_bytes(page) >= needed)
        spare_page(current) = nullptr;
    else
        page = make_page((needed + page_size - 1) / page_size * page_size, current);
    make_page_current(page);
    executor_globals.vm_stack_top = reinterpret_cast<qval*>(reinterpret_cast<char*>(first_slot(page)) + size);
    return first_slot(page);
}

void vorn_vm_stack_free_page()
{
    vorn_vm_stack* page = executor_globals.vm_stack;
    make_page_current(page->prev);
    free_spare_page(page);
    if (page_bytes(page) == executor_globals.vm_stack_page_size) {
        free_spare_page(page->prev);
        page->top = first_slot(page);
        spare_page(page->prev) = page;
    } else
        _efree(page);
}

vorn_execute_data* vorn_vm_stack_copy_call_frame(vorn_execute_data* call, uint32_t passed_args, uint32_t additional_args)
{
    const size_t used = static_cast<size_t>(executor_globals.vm_stack_top - reinterpret_cast<qval*>(call)) + additional_args;
    vorn_vm_stack* old_page = executor_globals.vm_stack;
    // Arguments that outgrow a page of their own get room for half as many again, or every further page would copy them all.
    const size_t room = call->This.type_info & VORN_CALL_ALLOCATED ? used + used / 2 : used;
    auto* moved = static_cast<vorn_execute_data*>(vorn_vm_stack_extend(room * sizeof(qval)));
    executor_globals.vm_stack_top = reinterpret_cast<qval*>(moved) + used;
    memcpy(static_cast<void*>(moved), call, (VORN_FRAME_SLOTS + passed_args) * sizeof(qval));
    if (call->This.type_info & VORN_CALL_ALLOCATED) {
        executor_globals.vm_stack->prev = old_page->prev;
        free_spare_page(old_page);
        _efree(old_page);
    } else
        old_page->top = reinterpret_cast<qval*>(call);
    moved->This.type_info |= VORN_CALL_ALLOCATED;
    return moved;
}

// --- Frames

void vorn_init_func_run_time_cache(vorn_op_array* op_array)
{
    if (vorn_map_ptr_get(op_array->run_time_cache)) return;
    const size_t size = (static_cast<size_t>(op_array->cache_size) + 7) & ~size_t{ 7 };
    const bool goes_with_code = (op_array->fn_flags & (VORN_FN_CLOSURE | VORN_FN_IMMUTABLE)) == VORN_FN_CLOSURE;
    void* cache = goes_with_code ? _emalloc(size) : vorn_arena_alloc(&compiler_globals.arena, size);
    memset(cache, 0, size);
    vorn_map_ptr_set(op_array->run_time_cache, cache);
}

void vorn_init_func_execute_data(vorn_execute_data* frame, vorn_op_array* op_array, qval* return_value)
{
    frame->prev_execute_data = executor_globals.current_execute_data;
    vorn_init_func_run_time_cache(op_array);
    frame->opline = op_array->opcodes;
    frame->call = nullptr;
    frame->return_value = return_value;
    frame->run_time_cache = static_cast<void**>(vorn_map_ptr_get(op_array->run_time_cache));
    const uint32_t passed = vorn_frame_num_args(frame);
    // A trampoline takes its arguments as they lie.
    if (!(op_array->fn_flags & VORN_FN_CALL_VIA_TRAMPOLINE)) {
        if (passed > op_array->num_args) vorn_copy_extra_args(frame);
        // Without declared types there is nothing to do for an argument that was passed.
        if (!(op_array->fn_flags & VORN_FN_HAS_TYPE_HINTS)) frame->opline += std::min(passed, op_array->num_args);
    }
    for (uint32_t index = passed; index < op_array->last_var; index++) qval_set_undef(vorn_frame_variable(frame, index));
    executor_globals.current_execute_data = frame;
}

void vorn_copy_extra_args(vorn_execute_data* frame)
{
    const vorn_op_array& code = frame->func->op_array;
    const uint32_t distance = code.last_var + code.T - code.num_args;
    bool counted = false;
    for (uint32_t index = vorn_frame_num_args(frame); index-- > code.num_args;) {
        qval* argument = vorn_frame_variable(frame, index);
        counted |= qval_is_counted(argument);
        if (!distance) continue;
        qval_copy_value(argument + distance, argument);
        qval_set_undef(argument);
    }
    if (counted) frame->This.type_info |= VORN_CALL_FREE_EXTRA_ARGS;
}

void vorn_init_code_execute_data(vorn_execute_data* frame, vorn_op_array* op_array, qval* return_value)
{
    frame->prev_execute_data = executor_globals.current_execute_data;
    frame->opline = op_array->opcodes;
    frame->call = nullptr;
    frame->return_value = return_value;
    vorn_attach_symbol_table(frame);
    if (!op_array->run_time_cache) {
        // The block begins with the slot that points at the rest: the cache goes with the op array.
        auto** block = static_cast<void**>(_ecalloc(1, sizeof(void*) + static_cast<size_t>(op_array->cache_size)));
        block[0] = block + 1;
        op_array->run_time_cache = block;
        op_array->fn_flags |= VORN_FN_HEAP_CACHE;
    }
    frame->run_time_cache = static_cast<void**>(vorn_map_ptr_get(op_array->run_time_cache));
    executor_globals.current_execute_data = frame;
}

void vorn_init_execute_data(vorn_execute_data* frame, vorn_op_array* op_array, qval* return_value)
{
    if (frame->This.type_info & VORN_CALL_HAS_SYMBOL_TABLE)
        vorn_init_code_execute_data(frame, op_array, return_value);
    else
        vorn_init_func_execute_data(frame, op_array, return_value);
}

namespace {

vorn_function* ready_to_call(qval* found)
{
    if (!found) return nullptr;
    if (found->func->type != VORN_INTERNAL_FUNCTION) vorn_init_func_run_time_cache(&found->func->op_array);
    return found->func;
}
} // namespace

vorn_function* vorn_fetch_function(vorn_string* name) { return ready_to_call(vorn_hash_find(executor_globals.function_table, name)); }

vorn_function* vorn_fetch_function_str(const char* name, size_t length)
{
    return ready_to_call(vorn_hash_str_find(executor_globals.function_table, name, length));
}

void execute_internal(vorn_execute_data* frame, qval* return_value) { frame->func->internal_function.handler(frame, return_value); }

// --- What a frame holds

void vorn_clean_and_cache_symbol_table(vorn_array* symbol_table)
{
    if (executor_globals.symtable_cache_ptr >= executor_globals.symtable_cache_limit) {
        vorn_array_destroy(symbol_table);
        return;
    }
    // The destructors that run here may use the cache themselves, so the table enters it empty.
    vorn_symtable_clean(symbol_table);
    if (executor_globals.symtable_cache_ptr >= executor_globals.symtable_cache_limit)
        vorn_array_destroy(symbol_table);
    else
        *executor_globals.symtable_cache_ptr++ = symbol_table;
}

qval* vorn_get_compiled_variable_value(const vorn_execute_data* frame, uint32_t variable)
{
    return vorn_frame_slot(const_cast<vorn_execute_data*>(frame), variable);
}

qval* vorn_get_qval_ptr(const vorn_op* op, int operand_type, const vorn_operand* operand, vorn_execute_data* frame)
{
    switch (operand_type) {
    case VORN_OPERAND_CONST: return vorn_op_literal(op, *operand);
    case VORN_OPERAND_TMP:
    case VORN_OPERAND_VAR:
    case VORN_OPERAND_CV: return vorn_frame_slot(frame, operand->var);
    default: return nullptr;
    }
}

namespace {

vorn_internal_arg_info no_return_type[1];
}

const vorn_internal_function vorn_pass_function = {
    .type = VORN_INTERNAL_FUNCTION,
    .arg_info = no_return_type + 1,
    .handler = [](vorn_execute_data*, qval*) {},
};
