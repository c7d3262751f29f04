/* The state of the executor, exported as executor_globals. One request at a time uses it. */
#pragma once

#include "Vorn/base/compiler_globals.h"
#include "Vorn/base/frame.h"

typedef struct vorn_ini_entry vorn_ini_entry;

typedef struct vorn_hash_iterator {
    vorn_array* table;
    uint32_t position;
    uint32_t next_copy; /* another iterator that follows a copy of the same table, or its own number */
} vorn_hash_iterator;

typedef enum vorn_error_handling_mode { VORN_ERRORS_NORMAL = 0, VORN_ERRORS_THROW = 1 } vorn_error_handling_mode;

typedef struct vorn_executor_globals {
    qval null_qval; /* what reads of undefined variables yield */
    qval error_qval; /* type 15: what failed writes yield */

    vorn_array* symtable_cache[32];
    vorn_array** symtable_cache_limit;
    vorn_array** symtable_cache_ptr;
    vorn_array symbol_table; /* the global variables */
    vorn_array included_files;

    jmp_buf* bailout;
    int32_t error_reporting;
    int32_t exit_status;
    vorn_array* function_table;
    vorn_array* class_table;
    vorn_array* constants_table;

    qval* vm_stack_top;
    qval* vm_stack_end;
    vorn_vm_stack* vm_stack;
    size_t vm_stack_page_size;
    vorn_execute_data* current_execute_data;
    vorn_class_entry* fake_scope; /* native code that acts on behalf of a class */
    uint32_t jit_trace_num;
    int64_t precision;
    int32_t ticks_count;
    uint32_t persistent_constants_count;
    uint32_t persistent_functions_count;
    uint32_t persistent_classes_count;
    vorn_array* in_autoload;
    uint8_t full_tables_cleanup;
    uint8_t no_extensions;
    volatile uint8_t vm_interrupt;
    volatile uint8_t timed_out;
    int64_t hard_timeout;
    vorn_array regular_list;
    vorn_array persistent_list;

    int32_t user_error_handler_error_reporting;
    qval user_error_handler;
    int32_t user_error_handler_level; /* set_error_handler adds one, restore_error_handler takes one away */
    qval user_exception_handler;
    vorn_stack user_error_handlers_error_reporting;
    vorn_stack user_error_handlers;
    vorn_stack user_exception_handlers;
    vorn_error_handling_mode error_handling;
    vorn_class_entry* exception_class;

    int64_t timeout_seconds;
    vorn_array* ini_directives;
    vorn_array* modified_ini_directives;
    vorn_ini_entry* error_reporting_ini_entry;

    vorn_objects_store objects_store;
    vorn_object* exception;
    vorn_object* prev_exception;
    const vorn_op* opline_before_exception;
    vorn_op exception_op[3];

    vorn_module_entry* current_module;
    uint8_t active;
    uint8_t flags;
    int64_t assertions;

    uint32_t hash_iterators_count;
    uint32_t hash_iterators_used;
    vorn_hash_iterator* hash_iterators;
    vorn_hash_iterator hash_iterators_slots[16];

    vorn_function trampoline;
    vorn_op call_trampoline_op;
    vorn_array weakrefs;
    uint8_t exception_ignore_args;
    int64_t exception_string_param_max_len;
    struct {
        qval* current;
        qval* end;
        qval* start;
    } get_gc_buffer;
    void* reserved[6];
} vorn_executor_globals;
VORN_API vorn_executor_globals executor_globals;

/* Bits of executor_globals.flags. */
enum {
    VORN_EXECUTOR_IN_SHUTDOWN = 1,
    VORN_EXECUTOR_NO_HANDLE_REUSE = 2,
    VORN_EXECUTOR_IN_RESOURCE_SHUTDOWN = 4,
    VORN_EXECUTOR_GIVEN_UP = 8 /* after a fatal error, once shutdown functions are done: what is left goes without script code */
};
