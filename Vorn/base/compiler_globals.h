/* The state of the compiler, exported as compiler_globals. */
#pragma once

#include <setjmp.h>

#include "Vorn/base/arena.h"
#include "Vorn/base/containers.h"
#include "Vorn/base/object.h"

typedef struct vorn_ast vorn_ast;
typedef struct vorn_file_handle vorn_file_handle;

typedef struct vorn_brk_cont_element {
    int32_t start;
    int32_t cont;
    int32_t brk;
    int32_t parent;
    bool is_switch;
} vorn_brk_cont_element;
VORN_ASSERT_LAYOUT(sizeof(vorn_brk_cont_element) == 20);

typedef struct vorn_op_array_context {
    uint32_t opcodes_size;
    uint32_t vars_size;
    uint32_t literals_size;
    uint32_t fast_call_var;
    int32_t try_catch_offset;
    int32_t current_brk_cont;
    int32_t last_brk_cont;
    vorn_brk_cont_element* brk_cont_array;
    vorn_array* labels;
} vorn_op_array_context;
VORN_ASSERT_LAYOUT(sizeof(vorn_op_array_context) == 48);

typedef struct vorn_file_context {
    int64_t ticks;
    vorn_string* current_namespace;
    uint8_t in_namespace;
    uint8_t has_bracketed_namespaces;
    vorn_array* imports;
    vorn_array* imports_function;
    vorn_array* imports_const;
    vorn_array seen_symbols;
} vorn_file_context;

typedef struct vorn_compiler_globals {
    vorn_stack loop_var_stack;
    vorn_class_entry* active_class_entry;
    vorn_string* compiled_filename;
    uint32_t compiled_lineno;
    vorn_op_array* active_op_array;
    vorn_array* function_table;
    vorn_array* class_table;
    vorn_array* auto_globals;
    uint8_t parse_error;
    uint8_t in_compilation;
    uint8_t short_tags;
    uint8_t unclean_shutdown;
    uint8_t ini_parser_unbuffered_errors;
    uint8_t increment_lineno;
    uint8_t multibyte;
    uint8_t detect_unicode;
    uint8_t skip_shebang; /* the next file opened for scanning may begin with "#!" */
    vorn_llist open_files;
    uint32_t compiler_options;
    vorn_op_array_context context;
    vorn_file_context file_context;
    vorn_arena* arena;
    vorn_string* doc_comment; /* the pending one, taken by the next declaration */
    uint32_t function_flags; /* what the parser found out about the function whose body it reads */
    const void** script_encoding_list;
    size_t script_encoding_list_size;
    vorn_ast* ast;
    vorn_arena* ast_arena;
    vorn_stack delayed_oplines_stack;
    vorn_array* memoized_exprs;
    int32_t memoize_mode;
    void* map_ptr_base; /* biased by -1: adding an odd map pointer gives the slot */
    size_t map_ptr_size;
    size_t map_ptr_last;
    vorn_array* delayed_variance_obligations;
    uint32_t waiting_declarations; /* of classes that are loading what they inherit from */
    vorn_array* delayed_autoloads;
    uint32_t runtime_key_counter;
    vorn_stack short_circuiting_opnums;
} vorn_compiler_globals;
VORN_API vorn_compiler_globals compiler_globals;

enum {
    VORN_COMPILE_EXTENDED_STMT = 0x1,
    VORN_COMPILE_EXTENDED_FCALL = 0x2,
    VORN_COMPILE_HANDLE_OP_ARRAY = 0x4,
    VORN_COMPILE_IGNORE_INTERNAL_FUNCTIONS = 0x8,
    VORN_COMPILE_IGNORE_INTERNAL_CLASSES = 0x10,
    VORN_COMPILE_DELAYED_BINDING = 0x20,
    VORN_COMPILE_NO_CONSTANT_SUBSTITUTION = 0x40,
    VORN_COMPILE_NO_PERSISTENT_CONSTANT_SUBSTITUTION = 0x100,
    VORN_COMPILE_IGNORE_USER_FUNCTIONS = 0x200,
    VORN_COMPILE_GUARDS = 0x400,
    VORN_COMPILE_NO_BUILTINS = 0x800,
    VORN_COMPILE_WITH_FILE_CACHE = 0x1000,
    VORN_COMPILE_IGNORE_OTHER_FILES = 0x2000,
    VORN_COMPILE_WITHOUT_BINDING = 0x4000,
    VORN_COMPILE_PRELOAD = 0x8000,
    VORN_COMPILE_NO_JUMPTABLES = 0x10000,
    VORN_COMPILE_DEFAULT = VORN_COMPILE_HANDLE_OP_ARRAY,
    VORN_COMPILE_DEFAULT_FOR_EVAL = 0,
};

/* What a map pointer points at: itself when it is an address, a slot of the map when it is odd. */
static inline void* vorn_map_ptr_resolve(const void* map_ptr)
{
    return (uintptr_t)map_ptr & 1 ? (char*)compiler_globals.map_ptr_base + (uintptr_t)map_ptr : (void*)map_ptr;
}
#define vorn_map_ptr_get(map_ptr) (*(__typeof__(&*(map_ptr)))vorn_map_ptr_resolve(map_ptr))
#define vorn_map_ptr_set(map_ptr, value) (*(__typeof__(&*(map_ptr)))vorn_map_ptr_resolve(map_ptr) = (value))
