/* From syntax trees to instructions: expressions, variables, calls and statements.

   Every routine describes its outcome in a znode: a constant, a temporary, a variable, a compiled variable, or nothing.
   A result may be null where the text says "or none": the caller then needs no value.
   Traps: an instruction or literal pointer is valid only until the next emit, both vectors move when they grow. Constants
   in a znode own a reference until they become a literal. Compile errors leave by a long jump: own only arena and
   request-heap memory here. */
#pragma once

#include "Vorn/base/compiler_globals.h"
#include "Vorn/base/opcodes.h"

typedef struct znode znode;

/* --- Expressions (expressions.cpp, match_switch.cpp) */

VORN_API void vorn_compile_expr(znode* result, vorn_ast* ast);
VORN_API void vorn_compile_match(znode* result, vorn_ast* ast);

/* --- Constant expressions (constant_expressions.cpp) */

/* Folds a tree in place as far as it goes without an error at run time. */
VORN_API void vorn_eval_const_expr(vorn_ast** ast_ptr);
/* The value of a default, constant or attribute argument: folded, or a CONSTANT_AST to be evaluated on first use. */
VORN_API void vorn_const_expr_to_qval(qval* result, vorn_ast** ast_ptr);
VORN_API void vorn_compile_const_expr(vorn_ast** ast_ptr);
VORN_API bool vorn_is_allowed_in_const_expr(uint32_t kind);
VORN_API bool vorn_try_ct_eval_array(qval* result, vorn_ast* ast);
VORN_API bool vorn_binary_op_produces_error(uint32_t opcode, const qval* op1, const qval* op2);
VORN_API bool vorn_unary_op_produces_error(uint32_t opcode, const qval* op);

/* --- Variables, assignments and references (variables.cpp, assignments.cpp); `mode` is one of VORN_ACCESS_READ … */

VORN_API vorn_op* vorn_compile_var(znode* result, vorn_ast* ast, uint32_t mode, bool by_ref);
/* Leaves element, property and static-property fetches on the delayed stack: vorn_delayed_compile_end emits them. */
VORN_API vorn_op* vorn_delayed_compile_var(znode* result, vorn_ast* ast, uint32_t mode, bool by_ref);
VORN_API vorn_op* vorn_compile_simple_var(znode* result, vorn_ast* ast, uint32_t mode, bool delayed);
VORN_API vorn_op* vorn_compile_simple_var_no_cv(znode* result, vorn_ast* ast, uint32_t mode, bool delayed);
VORN_API vorn_op* vorn_delayed_compile_dim(znode* result, vorn_ast* ast, uint32_t mode);
VORN_API vorn_op* vorn_compile_dim(znode* result, vorn_ast* ast, uint32_t mode);
VORN_API vorn_op* vorn_delayed_compile_prop(znode* result, vorn_ast* ast, uint32_t mode);
VORN_API vorn_op* vorn_compile_prop(znode* result, vorn_ast* ast, uint32_t mode, bool by_ref);
VORN_API vorn_op* vorn_compile_static_prop(znode* result, vorn_ast* ast, uint32_t mode, bool by_ref, bool delayed);
VORN_API void vorn_compile_assign(znode* result, vorn_ast* ast);
VORN_API void vorn_compile_assign_ref(znode* result, vorn_ast* ast);
VORN_API void vorn_compile_compound_assign(znode* result, vorn_ast* ast);
VORN_API void vorn_compile_assign_coalesce(znode* result, vorn_ast* ast);
/* `list_style` is the attribute of the outer list: VORN_ARRAY_SYNTAX_…; result may be null. */
VORN_API void vorn_compile_list_assign(znode* result, vorn_ast* list, znode* value, uint32_t list_style);
VORN_API void vorn_compile_pre_incdec(znode* result, vorn_ast* ast);
VORN_API void vorn_compile_post_incdec(znode* result, vorn_ast* ast);
VORN_API void vorn_compile_isset_or_empty(znode* result, vorn_ast* ast);

/* --- Calls (calls.cpp, special_functions.cpp); `function` is the function called when it is known, else null */

VORN_API void vorn_compile_call(znode* result, vorn_ast* ast, uint32_t mode);
VORN_API void vorn_compile_method_call(znode* result, vorn_ast* ast, uint32_t mode);
VORN_API void vorn_compile_static_call(znode* result, vorn_ast* ast, uint32_t mode);
VORN_API void vorn_compile_new(znode* result, vorn_ast* ast);
/* A class operand: a constant name, an unused operand whose number is fetch_flags | fetch type, or a fetched class. */
VORN_API void vorn_compile_class_ref(znode* result, vorn_ast* name_ast, uint32_t fetch_flags);
VORN_API uint32_t vorn_compile_args(vorn_ast* ast, vorn_function* function, bool* may_have_extra_named_args);
VORN_API void vorn_compile_call_common(znode* result, vorn_ast* args_ast, vorn_function* function);
VORN_API void vorn_compile_dynamic_call(znode* result, znode* name_node, vorn_ast* args_ast);
VORN_API void vorn_compile_ns_call(znode* result, znode* name_node, vorn_ast* args_ast);
VORN_API void vorn_compile_assert(znode* result, vorn_ast* args_ast, vorn_string* name, vorn_function* function);
/* 0 when the call was replaced by dedicated instructions or a constant, else -1. */
VORN_API int vorn_try_compile_special_func(znode* result, vorn_string* lc_name, vorn_ast* args_ast, vorn_function* function);

/* --- Statements (statements.cpp, loops.cpp, file_statements.cpp, match_switch.cpp, try_goto.cpp) */

VORN_API void vorn_compile_stmt(vorn_ast* ast);
VORN_API void vorn_compile_switch(vorn_ast* ast);
VORN_API void vorn_compile_while(vorn_ast* ast);
VORN_API void vorn_compile_do_while(vorn_ast* ast);
VORN_API void vorn_compile_for(vorn_ast* ast);
VORN_API void vorn_compile_foreach(vorn_ast* ast);
VORN_API void vorn_compile_break_continue(vorn_ast* ast);
VORN_API void vorn_compile_label(vorn_ast* ast);
VORN_API void vorn_compile_goto(vorn_ast* ast);
VORN_API void vorn_compile_try(vorn_ast* ast);
VORN_API void vorn_compile_return(vorn_ast* ast);
VORN_API void vorn_compile_declare(vorn_ast* ast);
VORN_API void vorn_compile_namespace(vorn_ast* ast);
VORN_API void vorn_compile_use(vorn_ast* ast);
VORN_API void vorn_compile_group_use(vorn_ast* ast);
VORN_API void vorn_compile_const_decl(vorn_ast* ast);
VORN_API void vorn_compile_halt_compiler(vorn_ast* ast);

/* Turns the goto at `opline` into a jump, keeping only the clean-up that leaves its loops. Called by the final pass. */
VORN_API void vorn_resolve_goto_label(vorn_op_array* op_array, vorn_op* opline);

#ifdef __cplusplus
/* What the files of this header share. */
namespace compiling {

/* Folding one operation; true when `result` was filled. The operands keep their references. */
bool fold_binary(qval* result, uint32_t opcode, qval* left, qval* right);
bool fold_unary(qval* result, uint32_t opcode, qval* operand);
bool fold_sign(qval* result, uint32_t kind, qval* operand);
bool fold_class_constant(qval* result, vorn_ast* class_ast, vorn_string* name);

/* compiler_globals.memoize_mode: `??=` compiles its target twice and its parts once. */
enum memoize_mode { memoize_none = 0, memoize_compile = 1, memoize_reuse = 2 };

inline bool has_option(uint32_t option) { return compiler_globals.compiler_options & option; }

/* Operators whose chains lean to the left: walk them down the first child, never recurse into it. */
bool is_left_leaning(uint32_t kind);

/* What a tree in the place of a variable is. */
bool is_call(const vorn_ast* ast);
bool is_place(const vorn_ast* ast); /* a variable, element or property: something with a cell of its own */
bool may_be_same_place(vorn_ast* place, vorn_ast* other); /* by the variables that they begin with */

/* The text of a name node, interned in place. */
vorn_string* intern_name(vorn_ast* ast);

/* Class operands as vorn_compile_class_ref returns them; a name becomes a pair of literals. */
void set_class_op1(vorn_op* opline, const znode* class_node);
void set_class_op2(vorn_op* opline, const znode* class_node);

/* $a["5"] names element 5. Call it right after emitting: the string becomes the next literal. */
void use_integer_dimension(vorn_op* opline, const znode* dimension);
/* The part of a nullsafe chain that is not its end. */
void mark_inner(vorn_ast* ast);
/* A nullsafe chain ends here when the object is null: vorn_short_circuiting_commit points the jump behind it. */
void jump_if_null(const znode* object, uint32_t mode);
/* A place whose cell itself is wanted, for a reference to it. */
void referenced_var(znode* result, vorn_ast* ast);
/* Whether the running function has a $this for certain; instructions name it by an unused op1 then. */
bool has_this();
/* $this as the object of a property or method. */
void this_object(znode* result, uint32_t mode);
/* a ? b : c ? d : e says nothing about what belongs together: an error. */
void check_nested_conditional(const vorn_ast* ast);
/* The values of several branches meet in one temporary, which the first branch chooses. */
void deliver_first(znode* result, vorn_ast* ast);
void deliver(const znode* result, vorn_ast* ast);
/* `$text . … . …` for the place that it may come from: the parts are joined at the end, when the place gives up its text, which can grow
   then. False for everything else. */
bool extended_text(znode* result, vorn_ast* ast, vorn_ast* target);
/* An expression whose value nobody wants. */
void compile_effect(vorn_ast* ast);
/* result may be null: nobody wants the value of `throw`. */
void throw_expression(znode* result, vorn_ast* ast);

/* Jumps that are to lead to one place, which is not known yet. Until it is, each names the one before it as its target. */
class open_jumps {
public:
    void add(uint32_t jump);
    void lead_to(uint32_t target);
    void lead_here();

private:
    static constexpr uint32_t none = UINT32_MAX;
    uint32_t last = none;
};
/* Code that jumps when the truth of the condition is `when`, and goes on behind itself when not. (conditions.cpp) */
void jump_when(vorn_ast* condition, bool when, open_jumps* jumps);
/* Whether the expression is true or false by its form, and nothing else. */
bool gives_truth(const vorn_ast* ast);

/* A temporary that a comparison has just written feeds the jump that follows: marks the comparison so that both can run as
   one. `branch` is VORN_SMART_BRANCH_JMPZ or _JMPNZ. */
void mark_smart_branch(const znode* condition, uint8_t branch);

/* `target = value` and `target =& value` for an operand that is compiled already; the result is dropped. */
void assign(vorn_ast* target, const znode* value);
void assign_reference(vorn_ast* target, const znode* value);
/* The same for what a list or foreach has fetched, which can be another list's. */
void assign_fetched(vorn_ast* target, znode* value, bool by_reference);

/* A loop or switch, in which break and continue find their targets. `free_opcode` releases its iterator or subject when it is
   left early; VORN_NOP when there is none. */
void begin_loop(uint8_t free_opcode, const znode* loop_variable, bool is_switch);
void end_loop(uint32_t continue_target);

} // namespace compiling
#endif
