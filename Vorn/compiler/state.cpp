/* The compiler's state: request life, and the contexts that nested compiles save and put back. */
#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"
#include "Vorn/compiler/compile.h"
#include "Vorn/compiler/services.h"
#include "Vorn/language/source.h"

vorn_compiler_globals compiler_globals;

namespace {

constexpr size_t arena_block = 64 * 1024;

void destroy_table(vorn_array*& table)
{
    if (table) vorn_array_destroy(table);
    table = nullptr;
}

void init_stacks()
{
    vorn_stack_init(&compiler_globals.loop_var_stack, sizeof(vorn_loop_var));
    vorn_stack_init(&compiler_globals.delayed_oplines_stack, sizeof(vorn_op));
    vorn_stack_init(&compiler_globals.short_circuiting_opnums, sizeof(uint32_t));
}
void destroy_stacks()
{
    vorn_stack_destroy(&compiler_globals.loop_var_stack);
    vorn_stack_destroy(&compiler_globals.delayed_oplines_stack);
    vorn_stack_destroy(&compiler_globals.short_circuiting_opnums);
}

void begin_afresh()
{
    vorn_compiler_globals& state = compiler_globals;
    state.loop_var_stack.top = state.delayed_oplines_stack.top = state.short_circuiting_opnums.top = 0;
    state.active_class_entry = nullptr;
    state.memoized_exprs = nullptr;
    state.memoize_mode = 0;
    state.in_compilation = false;
}

} // namespace

void vorn_compiler_activate()
{
    compiler_globals.arena = vorn_arena_create(arena_block);
    compiler_globals.context = {};
    compiler_globals.active_op_array = nullptr;
    compiler_globals.compiled_filename = nullptr;
    compiler_globals.delayed_variance_obligations = nullptr;
    compiler_globals.delayed_autoloads = nullptr;
    compiler_globals.unclean_shutdown = false; // the last request's
    init_stacks();
    begin_afresh();
    vorn_llist_init(
        &compiler_globals.open_files, sizeof(vorn_file_handle), [](void* handle) { vorn_file_handle_dtor(static_cast<vorn_file_handle*>(handle)); },
        false);
}

void vorn_compiler_deactivate()
{
    vorn_restore_compiled_filename(nullptr);
    destroy_stacks();
    vorn_arena_destroy(compiler_globals.arena);
    compiler_globals.arena = nullptr;
    destroy_table(compiler_globals.delayed_variance_obligations);
    destroy_table(compiler_globals.delayed_autoloads);
}

// --- Compiles that are interrupted

void vorn_suspend_compile(vorn_compile_state* saved)
{
    vorn_compiler_globals& state = compiler_globals;
    *saved = { state.loop_var_stack, state.delayed_oplines_stack, state.short_circuiting_opnums, state.active_class_entry, state.memoized_exprs,
        state.memoize_mode, state.in_compilation };
    init_stacks();
    begin_afresh();
}

void vorn_resume_compile(const vorn_compile_state* saved)
{
    vorn_compiler_globals& state = compiler_globals;
    destroy_stacks();
    state.loop_var_stack = saved->loop_var_stack;
    state.delayed_oplines_stack = saved->delayed_oplines_stack;
    state.short_circuiting_opnums = saved->short_circuiting_opnums;
    state.active_class_entry = saved->active_class_entry;
    state.memoized_exprs = saved->memoized_exprs;
    state.memoize_mode = saved->memoize_mode;
    state.in_compilation = saved->in_compilation;
}

namespace {

/// Functions are known by name while their body is compiled. What there is of them goes with the request's memory.
void withdraw_unfinished_functions()
{
    vorn_array* table = compiler_globals.function_table;
    temporarily kept(table->destructor, nullptr);
    for (uint32_t i = table->used; i-- > executor_globals.persistent_functions_count;) {
        vorn_bucket* bucket = &table->buckets[i];
        if (bucket->val.type != QVAL_TYPE_UNDEF && bucket->val.func->type == VORN_USER_FUNCTION
            && !(bucket->val.func->common.fn_flags & VORN_FN_DONE))
            vorn_hash_del_bucket(table, bucket);
    }
}
} // namespace

void vorn_abandon_compile()
{
    withdraw_unfinished_functions();
    begin_afresh();
}

// --- Contexts

void vorn_op_array_context_begin(vorn_op_array_context* saved)
{
    *saved = compiler_globals.context;
    compiler_globals.context = {};
    compiler_globals.context.opcodes_size = 64;
    compiler_globals.context.fast_call_var = static_cast<uint32_t>(-1);
    compiler_globals.context.try_catch_offset = -1;
    compiler_globals.context.current_brk_cont = -1;
}

void vorn_op_array_context_end(vorn_op_array_context* saved)
{
    if (compiler_globals.context.brk_cont_array) _efree(compiler_globals.context.brk_cont_array);
    destroy_table(compiler_globals.context.labels);
    compiler_globals.context = *saved;
}

void vorn_label_dtor(qval* slot) { _efree(slot->ptr); }

void vorn_file_context_begin(vorn_file_context* saved)
{
    *saved = compiler_globals.file_context;
    compiler_globals.file_context = {};
    _vorn_hash_init(&compiler_globals.file_context.seen_symbols, 8, nullptr, false);
}

void vorn_file_context_end(vorn_file_context* saved)
{
    vorn_end_namespace();
    vorn_hash_destroy(&compiler_globals.file_context.seen_symbols);
    compiler_globals.file_context = *saved;
}

void vorn_end_namespace()
{
    vorn_file_context& file = compiler_globals.file_context;
    file.in_namespace = false;
    vorn_reset_import_tables();
    if (file.current_namespace) vorn_string_release(file.current_namespace);
    file.current_namespace = nullptr;
}

void vorn_reset_import_tables()
{
    destroy_table(compiler_globals.file_context.imports);
    destroy_table(compiler_globals.file_context.imports_function);
    destroy_table(compiler_globals.file_context.imports_const);
}
