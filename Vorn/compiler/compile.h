/* The compiler's core: its state, names, instruction emission, declarations, types, and what is known while compiling.

   Traps: an instruction or literal pointer is valid only until the next emit, because both vectors move when they grow; keep
   instruction numbers. Compile errors leave by a long jump: own only arena and request-heap memory here. Names and values
   handed to literals belong to them from then on. */
#pragma once

#include "Vorn/compiler/compile_tree.h"
#include "Vorn/compiler/op_array.h"
#include "Vorn/language/scanner.h"

/* An operand while compiling. A constant owns its value until it becomes a literal. */
struct znode {
    uint8_t op_type; /* VORN_OPERAND_… */
    uint8_t flag;
    union {
        vorn_operand op; /* temporary's number, compiled variable's frame offset, instruction number */
        qval constant;
    } u;
};
VORN_ASSERT_LAYOUT(sizeof(znode) == 24);

/* What must be cleaned up when a jump, return or yield leaves a construct early. */
typedef struct vorn_loop_var {
    uint8_t opcode; /* FREE, FE_FREE, FAST_CALL, DISCARD_EXCEPTION, END_SILENCE, RETURN (function boundary) or NOP (nothing to free) */
    uint8_t var_type;
    uint32_t var_num;
    uint32_t try_catch_offset;
} vorn_loop_var;
VORN_ASSERT_LAYOUT(sizeof(vorn_loop_var) == 12);

/* The goto labels of an op array: name -> this, as the value's payload pointer. */
typedef struct vorn_label {
    int32_t brk_cont;
    uint32_t opline_num;
} vorn_label;

/* Attribute bit of a fetch or call that is the inner part of a longer chain: `?->` in it skips the whole chain. */
enum { VORN_SHORT_CIRCUITING_INNER = 0x8000 };

/* Kinds of symbols a file has declared so far. */
enum { VORN_SYMBOL_CLASS = 1, VORN_SYMBOL_FUNCTION = 2, VORN_SYMBOL_CONST = 4 };

/* --- State (state.cpp) */

VORN_API void vorn_compiler_activate(void);
VORN_API void vorn_compiler_deactivate(void);

/* What belongs to the compile that is running. Script code that runs in the middle of it (an error handler) may compile, too. */
typedef struct vorn_compile_state {
    vorn_stack loop_var_stack, delayed_oplines_stack, short_circuiting_opnums;
    vorn_class_entry* active_class_entry;
    vorn_array* memoized_exprs;
    int32_t memoize_mode;
    uint8_t in_compilation;
} vorn_compile_state;
VORN_API void vorn_suspend_compile(vorn_compile_state* saved);
VORN_API void vorn_resume_compile(const vorn_compile_state* saved);
/* After a fatal error: nothing is being compiled any more. */
VORN_API void vorn_abandon_compile(void);

VORN_API void vorn_op_array_context_begin(vorn_op_array_context* saved);
VORN_API void vorn_op_array_context_end(vorn_op_array_context* saved);
VORN_API void vorn_file_context_begin(vorn_file_context* saved);
VORN_API void vorn_file_context_end(vorn_file_context* saved);

/* --- Names (names.cpp) */

VORN_API void vorn_check_invalid_modifier(uint32_t flags, const char* what);

VORN_API bool vorn_is_reserved_class_name(const vorn_string* name);
VORN_API void vorn_check_reserved_class_name(const vorn_string* name);
VORN_API bool vorn_is_constructor(const vorn_string* name);
VORN_API uint32_t vorn_get_class_fetch_type(const vorn_string* name);
VORN_API uint32_t vorn_get_class_fetch_type_ast(vorn_ast* name_ast);
VORN_API void vorn_ensure_valid_class_fetch_type(uint32_t fetch_type);

/* The caller owns a reference to what these return. `type` is VORN_NAME_…; `case_sensitive` and `imports` belong to the kind of name. */
VORN_API vorn_string* vorn_prefix_with_ns(vorn_string* name);
VORN_API vorn_string* vorn_concat_names(const char* first, size_t first_length, const char* second, size_t second_length);
VORN_API vorn_string* vorn_resolve_non_class_name(
    vorn_string* name, uint32_t type, bool* is_fully_qualified, bool case_sensitive, vorn_array* imports);
VORN_API vorn_string* vorn_resolve_function_name(vorn_string* name, uint32_t type, bool* is_fully_qualified);
VORN_API vorn_string* vorn_resolve_const_name(vorn_string* name, uint32_t type, bool* is_fully_qualified);
VORN_API vorn_string* vorn_resolve_class_name(vorn_string* name, uint32_t type);
VORN_API vorn_string* vorn_resolve_class_name_ast(vorn_ast* ast);
/* `what` names the place in messages: "class name", "interface name", "trait name". */
VORN_API vorn_string* vorn_resolve_const_class_name_reference(vorn_ast* ast, const char* what);

VORN_API void vorn_check_import_conflict(uint32_t kind, const vorn_string* name, const vorn_string* imported_name, const vorn_string* current_name);
VORN_API void vorn_import_entry_dtor(qval* entry);
VORN_API void vorn_reset_import_tables(void);
VORN_API void vorn_end_namespace(void);
VORN_API void vorn_verify_namespace(void);
/* `name` is lower-case except for constants. */
VORN_API void vorn_register_seen_symbol(vorn_string* name, uint32_t kind);
VORN_API bool vorn_have_seen_symbol(vorn_string* name, uint32_t kind);

VORN_API vorn_string* vorn_build_runtime_definition_key(const vorn_string* name, uint32_t start_lineno);
/* Appends "\part" to a name being read; takes over nothing. */
VORN_API void vorn_append_name_part(qval* name, const vorn_string* part);

/* --- Binding functions and classes (binding.cpp) */

VORN_API void function_add_ref(vorn_function* function);
/* `key` is a pair of literals: the lower-case name, and the key the definition was compiled under. 0 or -1. */
VORN_API int do_bind_function(qval* key);
VORN_API int do_bind_class(qval* key, vorn_string* lc_parent_name);
VORN_API void vorn_report_redeclaration(const vorn_string* name, const vorn_function* existing, bool compile_time);
VORN_API uint32_t vorn_build_delayed_early_binding_list(const vorn_op_array* op_array);
VORN_API void vorn_do_delayed_early_binding(vorn_op_array* op_array, uint32_t first_opline);
/* The map pointers of a new function or of a new copy of one. */
VORN_API void vorn_init_function_pointers(vorn_op_array* op_array);
VORN_API void vorn_initialize_class_data(vorn_class_entry* ce, bool nullify_handlers);
VORN_API void vorn_internal_property_info_dtor(qval* slot);

/* --- Instructions (emit.cpp) */

VORN_API vorn_op* vorn_emit_next_op(void);
/* The result, when wanted, is a new VAR. */
VORN_API vorn_op* vorn_emit_op(znode* result, uint8_t opcode, const znode* op1, const znode* op2);
/* The result, when wanted, is a new TMP. */
VORN_API vorn_op* vorn_emit_op_tmp(znode* result, uint8_t opcode, const znode* op1, const znode* op2);
/* Literals take over the reference; the index of the (first) literal is returned. */
VORN_API uint32_t vorn_add_literal(qval* value);
VORN_API uint32_t vorn_add_literal_string(vorn_string* string);
/* Function, method and class names: as written, then in lower case. */
VORN_API uint32_t vorn_add_func_name_literal(vorn_string* name);
VORN_API uint32_t vorn_add_ns_func_name_literal(vorn_string* name);
VORN_API uint32_t vorn_add_const_name_literal(vorn_string* name, bool unqualified);

VORN_API uint32_t vorn_lookup_cv(vorn_string* name);
VORN_API vorn_string* vorn_get_compiled_variable_name(const vorn_op_array* op_array, uint32_t offset);
/* The variable named by `ast`, a variable node or just its name. 0 when it can live in the frame, else -1. */
VORN_API int vorn_try_compile_cv(znode* result, vorn_ast* ast);
VORN_API vorn_brk_cont_element* vorn_get_next_brk_cont_element(void);

/* Disposes of a result that nobody uses. */
VORN_API void vorn_emit_free(znode* node);
VORN_API void vorn_emit_separate_if_call(const znode* result, vorn_ast* ast, uint32_t fetch_type);
VORN_API void vorn_emit_ext_stmt(void);
VORN_API void vorn_emit_ext_stmt_always(void);
VORN_API void vorn_emit_ext_fcall_begin(void);
VORN_API void vorn_emit_ext_fcall_end(void);
VORN_API void vorn_emit_final_return(bool return_one);
VORN_API void vorn_emit_return_type_check(znode* expr, const vorn_arg_info* return_info, bool implicit);
VORN_API bool vorn_handle_loops_and_finally_ex(int64_t depth, const znode* return_value);
VORN_API bool vorn_handle_loops_and_finally(const znode* return_value);

/* Delayed instructions: a target's fetches wait until the value has been compiled. */
VORN_API uint32_t vorn_delayed_compile_begin(void);
VORN_API vorn_op* vorn_delayed_emit_op(znode* result, uint8_t opcode, const znode* op1, const znode* op2);
VORN_API vorn_op* vorn_delayed_compile_end(uint32_t offset);
VORN_API uint32_t vorn_short_circuiting_checkpoint(void);
VORN_API void vorn_short_circuiting_push(uint32_t opline_num);
VORN_API void vorn_short_circuiting_commit(uint32_t checkpoint, const znode* result, vorn_ast* ast);
VORN_API bool vorn_ast_is_short_circuited(const vorn_ast* ast);
VORN_API void vorn_ensure_writable_variable(const vorn_ast* ast);
VORN_API bool vorn_is_smart_branch(const vorn_op* opline);

VORN_API void vorn_emit_static_var(vorn_string* name, qval* value, uint32_t by_ref_flags);
VORN_API vorn_op* vorn_compile_rope_add(vorn_op* opline, znode* result, uint32_t num, const znode* elem);
VORN_API bool vorn_propagate_list_refs(vorn_ast* list);
VORN_API bool vorn_is_assign_to_self(vorn_ast* var_ast, vorn_ast* expr_ast);
VORN_API bool vorn_is_this_fetch(const vorn_ast* ast);
VORN_API void vorn_adjust_for_fetch_type(vorn_op* opline, znode* result, uint32_t fetch_type);
VORN_API void vorn_add_to_null_terminated_list(void*** list, void* item);
VORN_API void vorn_label_dtor(qval* slot);
VORN_API void vorn_memoized_expr_dtor(qval* slot);

/* The variables an arrow function's body takes from outside. */
typedef struct vorn_closure_info {
    vorn_array uses; /* names */
    bool varvars_used;
} vorn_closure_info;
VORN_API void vorn_find_implicit_binds(vorn_closure_info* info, vorn_ast* ast);

/* --- Declarations (functions.cpp, classes.cpp) */

VORN_API void vorn_compile_func_decl(znode* result, vorn_ast* ast, bool toplevel);
VORN_API vorn_string* vorn_begin_method_decl(vorn_op_array* op_array, vorn_string* name, bool has_body);
/* fallback_return_type: a type tag, or 0. */
VORN_API void vorn_compile_params(vorn_ast* ast, vorn_ast* return_type_ast, uint32_t fallback_return_type);
VORN_API void vorn_set_function_arg_flags(vorn_function* function);
VORN_API void vorn_compile_class_decl(znode* result, vorn_ast* ast, bool toplevel);
VORN_API void vorn_compile_implements(vorn_ast* ast);
/* What a method __toString adds to the interfaces of a class that is being compiled. */
VORN_API void vorn_add_stringable_interface(vorn_class_entry* ce);
VORN_API void vorn_compile_use_trait(vorn_ast* ast);
VORN_API void vorn_compile_prop_decl(vorn_ast* ast, vorn_ast* type_ast, uint32_t flags, vorn_ast* attributes);
VORN_API void vorn_compile_prop_group(vorn_ast* ast);
VORN_API void vorn_compile_class_const_decl(vorn_ast* ast, uint32_t flags, vorn_ast* attributes);
VORN_API void vorn_compile_class_const_group(vorn_ast* ast);
VORN_API void vorn_compile_attributes(vorn_array** attributes, vorn_ast* ast, uint32_t offset, uint32_t target);
VORN_API void vorn_compile_top_stmt(vorn_ast* ast);

/* --- Types (types.cpp) */

VORN_API vorn_type vorn_compile_single_typename(vorn_ast* ast);
VORN_API vorn_type vorn_compile_typename(vorn_ast* ast, bool force_allow_null, bool use_arena);
VORN_API void vorn_mark_function_as_generator(void);

/* --- What is known while compiling (fold.cpp). The try functions return true when they filled `result`. */

VORN_API bool vorn_try_ct_eval_magic_const(qval* result, uint32_t magic, uint32_t lineno);
VORN_API bool vorn_try_ct_eval_const(qval* result, vorn_string* name, bool is_fully_qualified);
VORN_API bool vorn_try_ct_eval_class_const(qval* result, vorn_string* class_name, vorn_string* name);
VORN_API bool vorn_try_compile_const_expr_resolve_class_name(qval* result, vorn_ast* class_ast);
VORN_API bool vorn_is_valid_default_value(uint32_t type_mask, qval* value);
/* True when the call must try the namespaced name first and the global one after it. */
VORN_API bool vorn_compile_function_name(znode* result, vorn_ast* name_ast);
/* The function table's entry for a lower-case name when calls may be bound to it now, else null. */
VORN_API vorn_function* vorn_lookup_bindable_function(vorn_string* lc_name);
/* 0 after emitting INIT_FCALL, else -1. */
VORN_API int vorn_try_compile_ct_bound_init_user_func(vorn_ast* name_ast, uint32_t num_args);
VORN_API uint8_t vorn_get_call_op(const vorn_op* init_op, const vorn_function* function);
VORN_API int vorn_compile_func_defined(znode* result, vorn_ast_list* args);
VORN_API int vorn_compile_func_chr(znode* result, vorn_ast_list* args);
VORN_API int vorn_compile_func_ord(znode* result, vorn_ast_list* args);

#ifdef __cplusplus
/* Small steps of emission that most routines take. All numbers are instruction numbers. */
namespace emit {

inline uint32_t next_number() { return compiler_globals.active_op_array->last; }
inline vorn_op* at(uint32_t number) { return &compiler_globals.active_op_array->opcodes[number]; }
inline qval* literal(uint32_t index) { return &compiler_globals.active_op_array->literals[index]; }
inline uint32_t new_temporary() { return compiler_globals.active_op_array->T++; }
/* What a string under construction takes: the addresses of its parts lie side by side. */
constexpr uint32_t rope_slots(uint32_t parts) { return (parts * sizeof(vorn_string*) + sizeof(qval) - 1) / sizeof(qval); }

/* The byte offset of the first of `count` new words in the run-time cache. */
inline uint32_t cache_slots(uint32_t count)
{
    uint32_t offset = compiler_globals.active_op_array->cache_size;
    compiler_globals.active_op_array->cache_size += count * 8;
    return offset;
}

/* What a prepared call of a known function takes on the stack. That of the function being compiled stays 0 until its final pass. */
uint32_t frame_size(uint32_t num_args, const vorn_function* function);

/* Fill an operand from a node; a constant moves into the literal table. */
void set_op1(vorn_op* opline, const znode* node);
void set_op2(vorn_op* opline, const znode* node);
/* Names an existing slot as the result. */
void set_result(vorn_op* opline, const znode* node);
/* Gives an instruction a new temporary as result. */
void make_tmp_result(znode* node, vorn_op* opline);

/* The result of a call that something is written to, or that a reference is taken of. A built-in function that became an
   instruction or a constant leaves no variable for that. */
void require_written_result(const znode* result);

uint32_t jump(uint32_t target = 0);
uint32_t jump_if(uint8_t opcode, const znode* condition, uint32_t target = 0);
/* Whichever operand holds the target of the jump instruction `number`. */
uint32_t jump_target(uint32_t number);
void set_jump_target(uint32_t number, uint32_t target);
inline void set_jump_target_to_next(uint32_t number) { set_jump_target(number, next_number()); }

inline void set_constant_string(znode* node, vorn_string* string)
{
    node->op_type = VORN_OPERAND_CONST;
    qval_set_string(&node->u.constant, string);
}

} // namespace emit
#endif
