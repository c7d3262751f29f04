/* The syntax tree: what the parser makes and the compiler reads.

   All node forms begin with kind and attr; the kind's number tells the form (ast.def). Nodes live in the arena of the running
   compile and die with it. Only a copy made by vorn_ast_copy outlives a compile: a counted block that a value of type
   QVAL_TYPE_CONSTANT_AST points at. Any child may be null where ast.def says so. */
#pragma once

#include "Vorn/base/compiler_globals.h"

enum vorn_ast_kind {
#define AST(name, number) VORN_AST_##name = number,
#include "Vorn/language/ast.def"
#undef AST
};

struct vorn_ast {
    uint16_t kind;
    uint16_t attr;
    uint32_t lineno;
    vorn_ast* child[1]; /* kind >> 8 of them */
};

/* Kinds 64 and 65. */
typedef struct vorn_ast_qval {
    uint16_t kind;
    uint16_t attr;
    qval val; /* its spare word is the line */
} vorn_ast_qval;
VORN_ASSERT_LAYOUT(sizeof(vorn_ast_qval) == 24);

/* Kinds 67 to 127. */
typedef struct vorn_ast_decl {
    uint16_t kind;
    uint16_t attr;
    uint32_t start_lineno;
    uint32_t end_lineno;
    uint32_t flags; /* modifiers, VORN_FN_RETURNS_REFERENCE; of a class: VORN_CLASS_INTERFACE … */
    const char* lex_pos; /* just after the declaration in the source text */
    vorn_string* doc_comment;
    vorn_string* name;
    vorn_ast* child[5];
} vorn_ast_decl;
VORN_ASSERT_LAYOUT(sizeof(vorn_ast_decl) == 80);

/* Kinds from 128 to 255. */
typedef struct vorn_ast_list {
    uint16_t kind;
    uint16_t attr;
    uint32_t lineno;
    uint32_t children;
    vorn_ast* child[1];
} vorn_ast_list;
VORN_ASSERT_LAYOUT(offsetof(vorn_ast_list, child) == 16);

/* A copied tree: this head, then the root node. */
struct vorn_ast_ref {
    vorn_refcounted header;
};

/* --- What attr holds, by kind */
enum { VORN_NAME_FULLY_QUALIFIED = 0, VORN_NAME_NOT_FULLY_QUALIFIED = 1, VORN_NAME_RELATIVE = 2 };
enum {
    VORN_MAGIC_LINE,
    VORN_MAGIC_FILE,
    VORN_MAGIC_DIR,
    VORN_MAGIC_CLASS,
    VORN_MAGIC_TRAIT,
    VORN_MAGIC_METHOD,
    VORN_MAGIC_FUNCTION,
    VORN_MAGIC_NAMESPACE,
};
enum { VORN_AST_TYPE_CALLABLE = 12, VORN_AST_TYPE_STATIC = 15, VORN_AST_TYPE_MIXED = 16, VORN_AST_NULLABLE = 0x100 };
/* Kinds of INCLUDE_OR_EVAL, up to the instruction of that name and the compile hook. */
enum { VORN_EVAL = 1, VORN_INCLUDE = 2, VORN_INCLUDE_ONCE = 4, VORN_REQUIRE = 8, VORN_REQUIRE_ONCE = 16 };
enum { VORN_IMPORT_CLASS = 1, VORN_IMPORT_FUNCTION = 2, VORN_IMPORT_CONST = 4 };
enum { VORN_ARRAY_SYNTAX_LIST = 1, VORN_ARRAY_SYNTAX_LONG = 2, VORN_ARRAY_SYNTAX_SHORT = 3 };
enum { VORN_DIM_ISSET = 1, VORN_DIM_BRACES = 2 };
enum { VORN_PARAM_REFERENCE = 0x8, VORN_PARAM_VARIADIC = 0x10 };
enum { VORN_CONDITIONAL_PARENTHESISED = 1 };

/* --- Reading nodes */

static inline bool vorn_ast_is_list(const vorn_ast* ast) { return (ast->kind & 0x80) != 0; }
static inline bool vorn_ast_is_declaration(const vorn_ast* ast) { return ast->kind > VORN_AST_ZNODE && ast->kind < 128; }
static inline uint32_t vorn_ast_num_children(const vorn_ast* ast) { return ast->kind >> 8; }
static inline vorn_ast_list* vorn_ast_get_list(vorn_ast* ast) { return (vorn_ast_list*)ast; }
static inline vorn_ast_decl* vorn_ast_get_decl(vorn_ast* ast) { return (vorn_ast_decl*)ast; }
static inline qval* vorn_ast_get_qval(vorn_ast* ast) { return &((vorn_ast_qval*)ast)->val; }
/* The text of a value node that is known to hold a string, and of a constant node. */
static inline vorn_string* vorn_ast_get_str(vorn_ast* ast) { return ((vorn_ast_qval*)ast)->val.str; }
/* The operand inside a VORN_AST_ZNODE node (a znode*, declared by the compiler). */
static inline void* vorn_ast_get_znode(vorn_ast* ast) { return (char*)ast + 8; }
static inline uint32_t vorn_ast_get_lineno(const vorn_ast* ast)
{
    return ast->kind == VORN_AST_QVAL || ast->kind == VORN_AST_CONSTANT ? ((const vorn_ast_qval*)ast)->val.lineno : ast->lineno;
}
static inline vorn_ast* vorn_ast_ref_tree(vorn_ast_ref* reference) { return (vorn_ast*)(reference + 1); }

/* --- Making nodes in compiler_globals.ast_arena. A node's line is that of its first child, else the line being compiled. */

VORN_API vorn_ast* vorn_ast_create_0(uint32_t kind);
VORN_API vorn_ast* vorn_ast_create_1(uint32_t kind, vorn_ast* c0);
VORN_API vorn_ast* vorn_ast_create_2(uint32_t kind, vorn_ast* c0, vorn_ast* c1);
VORN_API vorn_ast* vorn_ast_create_3(uint32_t kind, vorn_ast* c0, vorn_ast* c1, vorn_ast* c2);
VORN_API vorn_ast* vorn_ast_create_4(uint32_t kind, vorn_ast* c0, vorn_ast* c1, vorn_ast* c2, vorn_ast* c3);
VORN_API vorn_ast* vorn_ast_create_5(uint32_t kind, vorn_ast* c0, vorn_ast* c1, vorn_ast* c2, vorn_ast* c3, vorn_ast* c4);
VORN_API vorn_ast* vorn_ast_create_list_0(uint32_t kind);
VORN_API vorn_ast* vorn_ast_create_list_1(uint32_t kind, vorn_ast* c0);
VORN_API vorn_ast* vorn_ast_create_list_2(uint32_t kind, vorn_ast* c0, vorn_ast* c1);
/* Appends; the list may move, so go on with what is returned. */
VORN_API vorn_ast* vorn_ast_list_add(vorn_ast* list, vorn_ast* child);

/* Value nodes take over the caller's reference. */
VORN_API vorn_ast* vorn_ast_create_qval(const qval* value);
VORN_API vorn_ast* vorn_ast_create_qval_ex(const qval* value, uint16_t attr);
VORN_API vorn_ast* vorn_ast_create_qval_with_lineno(const qval* value, uint32_t lineno);
VORN_API vorn_ast* vorn_ast_create_qval_from_str(vorn_string* string);
VORN_API vorn_ast* vorn_ast_create_qval_from_long(int64_t number);
VORN_API vorn_ast* vorn_ast_create_constant(vorn_string* name, uint16_t attr);
/* CLASS::class or CLASS::NAME. */
VORN_API vorn_ast* vorn_ast_create_class_const_or_name(vorn_ast* class_name, vorn_ast* name);
/* A node around an operand that is compiled already; `operand` is a znode. */
VORN_API vorn_ast* vorn_ast_create_znode(const void* operand);
VORN_API vorn_ast* vorn_ast_create_decl(uint32_t kind, uint32_t flags, uint32_t start_lineno, vorn_string* doc_comment, vorn_string* name,
    vorn_ast* c0, vorn_ast* c1, vorn_ast* c2, vorn_ast* c3, vorn_ast* c4);
/* Puts an attribute list into the child that holds it and returns the node. */
VORN_API vorn_ast* vorn_ast_with_attributes(vorn_ast* ast, vorn_ast* attributes);

/* --- Whole trees */

/* A constant expression in a counted block of its own, lines left out. */
VORN_API vorn_ast_ref* vorn_ast_copy(vorn_ast* ast);
/* Releases the values and names a tree owns; the nodes belong to their arena. */
VORN_API void vorn_ast_destroy(vorn_ast* ast);
typedef void (*vorn_ast_apply_func)(vorn_ast** child);
/* Calls `apply` with the address of each child, null ones of fixed nodes included, so that it can replace them. */
VORN_API void vorn_ast_apply(vorn_ast* ast, vorn_ast_apply_func apply);

/* The tree as source text between prefix and suffix. */
VORN_API vorn_string* vorn_ast_export(const char* prefix, vorn_ast* ast, const char* suffix);

#ifdef __cplusplus
/* The children of a list, for range-for. */
struct vorn_ast_children {
    vorn_ast** first;
    uint32_t count;
    vorn_ast** begin() const { return first; }
    vorn_ast** end() const { return first + count; }
};
inline vorn_ast_children vorn_ast_list_children(vorn_ast* list) { return { vorn_ast_get_list(list)->child, vorn_ast_get_list(list)->children }; }
#endif
