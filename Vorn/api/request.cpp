/* A request's life in the engine: activation, running its scripts, destructors, and the clean-up.

   Every step that can run script code or a module's hook has a guard of its own, so that a fatal error in one does not skip the next.
   When the built-in allocator owns the request heap, the heap is dropped as a whole and values are not released one by one; entries
   that the request added to the global tables are cut off behind the counts taken at its start. Nothing may reorder those tables
   in between, and whoever adds something persistent sets full_tables_cleanup. */
#include "Vorn/api/constants.h"
#include "Vorn/api/engine.h"
#include "Vorn/api/ini.h"
#include "Vorn/api/modules.h"
#include "Vorn/api/resources.h"
#include "Vorn/base/alloc.h"
#include "Vorn/base/decimal.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/heap.h"
#include "Vorn/compiler/compile.h"
#include "Vorn/compiler/compile_source.h"
#include "Vorn/compiler/extensions.h"
#include "Vorn/language/source.h"
#include "Vorn/objects/exceptions.h"
#include "Vorn/objects/gc.h"
#include "Vorn/objects/observer.h"
#include "Vorn/objects/store.h"
#include "Vorn/objects/weakrefs.h"
#include "Vorn/vm/execute.h"

namespace {

void call_extension_hooks(void (*vorn_extension::*hook)())
{
    for (vorn_llist_element* element = vorn_extensions.head; element; element = element->next) {
        auto* extension = reinterpret_cast<vorn_extension*>(element->data);
        if (extension->*hook) (extension->*hook)();
    }
}

/// After a fatal error the symbol table may still point into frames.
void vorn_unclean_qval_ptr_dtor(qval* cell) { qval_ptr_dtor(qval_follow_indirect(cell)); }

int remove_lonely_object(qval* cell)
{
    cell = qval_follow_indirect(cell);
    return cell->type == QVAL_TYPE_OBJECT && cell->obj->header.refcount == 1 ? VORN_HASH_APPLY_REMOVE : VORN_HASH_APPLY_KEEP;
}

// --- Full clean-up: value by value

void release_static_variables(vorn_op_array& function)
{
    if (!function.static_variables_ptr) return;
    vorn_array* variables = vorn_map_ptr_get(function.static_variables_ptr);
    if (!variables) return;
    vorn_map_ptr_set(function.static_variables_ptr, static_cast<vorn_array*>(nullptr));
    vorn_array_release(variables);
}

template <typename Visit> void visit_backwards(vorn_array* table, Visit visit)
{
    for (uint32_t position = table->used; position-- > 0;)
        if (position < table->used && table->buckets[position].val.type != QVAL_TYPE_UNDEF && !visit(&table->buckets[position])) break;
}

void release_statics()
{
    visit_backwards(executor_globals.function_table, [](vorn_bucket* bucket) {
        vorn_function* function = bucket->val.func;
        if (function->type == VORN_INTERNAL_FUNCTION) return false;
        release_static_variables(function->op_array);
        return true;
    });
    visit_backwards(executor_globals.class_table, [](vorn_bucket* bucket) {
        vorn_class_entry* ce = bucket->val.ce;
        if (ce->default_static_members_count) vorn_cleanup_internal_class_data(ce);
        if (ce->ce_flags & VORN_CLASS_HAS_STATIC_IN_METHODS)
            for (vorn_element method : elements(&ce->function_table))
                if (method.val.func->type != VORN_INTERNAL_FUNCTION) release_static_variables(method.val.func->op_array);
        return true;
    });
}

void clean_handler_stack(vorn_stack* stack)
{
    for (int i = 0; i < stack->top; i++) qval_release(static_cast<qval*>(stack->elements) + i);
    stack->top = 0;
}

void release_values()
{
    vorn_hash_graceful_reverse_destroy(&executor_globals.symbol_table);
    release_statics();
    qval_clear(&executor_globals.user_error_handler);
    qval_clear(&executor_globals.user_exception_handler);
    executor_globals.user_error_handlers_error_reporting.top = 0;
    clean_handler_stack(&executor_globals.user_error_handlers);
    clean_handler_stack(&executor_globals.user_exception_handlers);
}

bool is_of_the_request(const vorn_array* table, const vorn_bucket* bucket)
{
    if (table == executor_globals.constants_table)
        return !(vorn_constant_get_flags(static_cast<vorn_constant*>(bucket->val.ptr)) & VORN_CONSTANT_PERSISTENT);
    if (table == executor_globals.function_table) return bucket->val.func->type != VORN_INTERNAL_FUNCTION;
    return bucket->val.type == QVAL_TYPE_ALIAS_PTR || bucket->val.ce->type == VORN_USER_CLASS;
}

void remove_entries(vorn_array* table, uint32_t persistent_count)
{
    const bool all = executor_globals.full_tables_cleanup;
    visit_backwards(table, [=](vorn_bucket* bucket) {
        if (all ? is_of_the_request(table, bucket) : bucket - table->buckets >= persistent_count)
            vorn_hash_del_bucket(table, bucket);
        else if (!all)
            return false;
        return true;
    });
}

void release_structures()
{
    vorn_vm_stack_destroy();
    remove_entries(executor_globals.constants_table, executor_globals.persistent_constants_count);
    remove_entries(executor_globals.function_table, executor_globals.persistent_functions_count);
    remove_entries(executor_globals.class_table, executor_globals.persistent_classes_count);
    while (executor_globals.symtable_cache_ptr > executor_globals.symtable_cache) {
        vorn_array* table = *--executor_globals.symtable_cache_ptr;
        vorn_hash_destroy(table);
        _efree(table);
    }
    vorn_hash_destroy(&executor_globals.included_files);
    vorn_stack_destroy(&executor_globals.user_error_handlers_error_reporting);
    vorn_stack_destroy(&executor_globals.user_error_handlers);
    vorn_stack_destroy(&executor_globals.user_exception_handlers);
    vorn_objects_store_destroy(&executor_globals.objects_store);
    if (executor_globals.in_autoload) vorn_array_destroy(executor_globals.in_autoload);
    if (executor_globals.hash_iterators != executor_globals.hash_iterators_slots) _efree(executor_globals.hash_iterators);
}

/// What native code registers before any script does stays for the process.
void keep_new_entries(const vorn_array* table, uint32_t* persistent_count)
{
    while (*persistent_count < table->used && !is_of_the_request(table, table->buckets + *persistent_count)) ++*persistent_count;
}

void cut_off_request_entries()
{
    vorn_hash_discard(executor_globals.constants_table, executor_globals.persistent_constants_count);
    vorn_hash_discard(executor_globals.function_table, executor_globals.persistent_functions_count);
    vorn_hash_discard(executor_globals.class_table, executor_globals.persistent_classes_count);
    vorn_cleanup_internal_classes();
}

} // namespace

void vorn_activate()
{
    gc_reset();
    vorn_compiler_activate();
    vorn_executor_activate();
    vorn_scanner_activate();
    if (compiler_globals.map_ptr_last)
        memset(static_cast<char*>(compiler_globals.map_ptr_base) + 1, 0, compiler_globals.map_ptr_last * sizeof(void*));
    vorn_observer_activate();
    heap::count_allocations(); // what a request begins with fits into every limit
    call_extension_hooks(&vorn_extension::activate); // may run script code
    keep_new_entries(executor_globals.constants_table, &executor_globals.persistent_constants_count);
    keep_new_entries(executor_globals.function_table, &executor_globals.persistent_functions_count);
    keep_new_entries(executor_globals.class_table, &executor_globals.persistent_classes_count);
}

void vorn_executor_activate()
{
    vorn_executor_globals& state = executor_globals;
    vorn_init_fpu();
    qval_set_null(&state.null_qval);
    state.error_qval.type_info = QVAL_TYPE_ERROR;
    state.symtable_cache_ptr = state.symtable_cache;
    state.symtable_cache_limit = state.symtable_cache + sizeof state.symtable_cache / sizeof *state.symtable_cache;
    state.no_extensions = false;
    state.in_autoload = nullptr;
    state.function_table = compiler_globals.function_table;
    state.class_table = compiler_globals.class_table;
    state.error_handling = VORN_ERRORS_NORMAL;
    state.exception_class = nullptr;
    state.flags = 0;
    vorn_vm_stack_init();
    _vorn_hash_init(&state.symbol_table, 64, qval_ptr_dtor, false);
    _vorn_hash_init(&state.included_files, 8, nullptr, false);
    vorn_init_rsrc_list();
    state.ticks_count = 0;
    qval_set_undef(&state.user_error_handler);
    state.user_error_handler_error_reporting = 0;
    state.user_error_handler_level = 0;
    qval_set_undef(&state.user_exception_handler);
    state.current_execute_data = nullptr;
    vorn_stack_init(&state.user_error_handlers_error_reporting, sizeof(int32_t));
    vorn_stack_init(&state.user_error_handlers, sizeof(qval));
    vorn_stack_init(&state.user_exception_handlers, sizeof(qval));
    vorn_objects_store_init(&state.objects_store, 1024);
    state.vm_interrupt = false;
    state.timed_out = false;
    memset(state.hash_iterators_slots, 0, sizeof state.hash_iterators_slots);
    state.hash_iterators = state.hash_iterators_slots;
    state.hash_iterators_count = sizeof state.hash_iterators_slots / sizeof *state.hash_iterators_slots;
    state.hash_iterators_used = 0;
    state.full_tables_cleanup = false;
    state.exception = nullptr;
    state.prev_exception = nullptr;
    state.fake_scope = nullptr;
    state.trampoline.common.function_name = nullptr;
    vorn_weakrefs_init();
    state.persistent_constants_count = state.constants_table->used;
    state.persistent_functions_count = state.function_table->used;
    state.persistent_classes_count = state.class_table->used;
    state.active = true;
}

void vorn_executor_call_destructors()
{
    if (compiler_globals.unclean_shutdown) executor_globals.symbol_table.destructor = vorn_unclean_qval_ptr_dtor;
    const bool finished = guarded([] {
        uint32_t before;
        do { // an object may have been the last holder of another one
            before = executor_globals.symbol_table.element_count;
            vorn_hash_reverse_apply(&executor_globals.symbol_table, remove_lonely_object);
        } while (before != executor_globals.symbol_table.element_count);
        vorn_objects_store_call_destructors(&executor_globals.objects_store);
    });
    if (!finished) vorn_objects_store_mark_destructed(&executor_globals.objects_store);
}

void vorn_call_destructors() { guarded(vorn_executor_call_destructors); }

void vorn_close_resources()
{
    guarded([] { vorn_llist_clean(&compiler_globals.open_files); });
    executor_globals.flags |= VORN_EXECUTOR_IN_RESOURCE_SHUTDOWN | (compiler_globals.unclean_shutdown ? VORN_EXECUTOR_GIVEN_UP : 0);
    guarded([] {
        vorn_close_rsrc_list(&executor_globals.regular_list);
        if (executor_globals.exception) vorn_exception_error(executor_globals.exception, E_ERROR);
    });
    executor_globals.active = false;
    guarded([] { vorn_close_rsrc_list(&executor_globals.regular_list); }); // what was opened to the last: its classes go next
}

void vorn_executor_deactivate()
{
    const bool fast = is_vorn_mm() && !executor_globals.full_tables_cleanup;
    if (!fast) guarded(release_values);
    guarded([=] { vorn_objects_store_free_object_storage(&executor_globals.objects_store, fast); });
    guarded(vorn_weakrefs_shutdown);
    guarded([] { call_extension_hooks(&vorn_extension::deactivate); });
    if (fast)
        cut_off_request_entries();
    else
        release_structures();
    executor_globals.hash_iterators_used = 0;
    __builtin_free(executor_globals.get_gc_buffer.start);
    executor_globals.get_gc_buffer = {};
    vorn_shutdown_fpu();
}

void vorn_deactivate()
{
    executor_globals.current_execute_data = nullptr;
    guarded(vorn_scanner_deactivate);
    vorn_executor_deactivate();
    guarded(vorn_ini_deactivate);
    guarded(vorn_compiler_deactivate);
    guarded([] { vorn_destroy_rsrc_list(&executor_globals.regular_list); });
}

namespace {

int run(vorn_op_array* op_array, qval* result)
{
    vorn_execute(op_array, result);
    vorn_exception_restore();
    const int status = vorn_settle_exception();
    destroy_op_array(op_array);
    _efree(op_array);
    return status;
}

} // namespace

int vorn_execute_scripts(int type, qval* result, int count, ...)
{
    int status = 0;
    va_list handles;
    va_start(handles, count);
    while (count--) {
        vorn_file_handle* handle = va_arg(handles, vorn_file_handle*);
        if (!handle) continue;
        if (status != 0) {
            vorn_file_handle_dtor(handle);
            continue;
        }
        vorn_op_array* op_array = vorn_compile_file(handle, type);
        if (handle->opened_path) vorn_hash_add_empty_element(&executor_globals.included_files, handle->opened_path);
        vorn_destroy_file_handle(handle);
        if (op_array)
            status = run(op_array, result);
        else if (type == VORN_REQUIRE)
            status = -1;
    }
    va_end(handles);
    return status;
}
