/* What the grammar's actions are written with. Only the generated parser includes this. */
#pragma once

#include <stdlib.h>

#include "Vorn/base/errors.h"
#include "Vorn/base/opcodes.h"
#include "Vorn/base/services.h"
#include "Vorn/base/string.h"
#include "Vorn/language/grammar_checks.h"
#include "Vorn/language/source.h"
#include "Vorn/language/syntax_error.h"

#define vornlex vorn_parser_next_token
/// All values are plain records, so the parser may move its stacks. The stacks are request memory: a fatal error while parsing
/// loses nothing.
#define VORNSTYPE_IS_TRIVIAL 1
#define YYMALLOC(size) (_emalloc)(size)
#define YYFREE _efree

namespace {

inline uint32_t& line = compiler_globals.compiled_lineno;
inline uint32_t& function_flags = compiler_globals.function_flags;

template <typename... Children> vorn_ast* node(uint32_t kind, Children... children)
{
    constexpr size_t count = sizeof...(Children);
    if constexpr (count == 0) return vorn_ast_create_0(kind);
    if constexpr (count == 1) return vorn_ast_create_1(kind, children...);
    if constexpr (count == 2) return vorn_ast_create_2(kind, children...);
    if constexpr (count == 3) return vorn_ast_create_3(kind, children...);
    if constexpr (count == 4) return vorn_ast_create_4(kind, children...);
    if constexpr (count == 5) return vorn_ast_create_5(kind, children...);
}

vorn_ast* list(uint32_t kind) { return vorn_ast_create_list_0(kind); }
vorn_ast* list(uint32_t kind, vorn_ast* first) { return vorn_ast_create_list_1(kind, first); }
vorn_ast* list(uint32_t kind, vorn_ast* first, vorn_ast* second) { return vorn_ast_create_list_2(kind, first, second); }
vorn_ast* add(vorn_ast* list, vorn_ast* element) { return vorn_ast_list_add(list, element); }

vorn_ast* with_attr(vorn_ast* ast, uint32_t attr)
{
    ast->attr = attr;
    return ast;
}

vorn_ast* binary(uint32_t opcode, vorn_ast* left, vorn_ast* right) { return with_attr(node(VORN_AST_BINARY_OP, left, right), opcode); }
vorn_ast* assign_op(uint32_t opcode, vorn_ast* variable, vorn_ast* value) { return with_attr(node(VORN_AST_ASSIGN_OP, variable, value), opcode); }
vorn_ast* unary(uint32_t opcode, vorn_ast* operand) { return with_attr(node(VORN_AST_UNARY_OP, operand), opcode); }
vorn_ast* cast(uint32_t type, vorn_ast* operand) { return with_attr(node(VORN_AST_CAST, operand), type); }
vorn_ast* include(uint32_t how, vorn_ast* operand) { return with_attr(node(VORN_AST_INCLUDE_OR_EVAL, operand), how); }
vorn_ast* magic(uint32_t constant) { return with_attr(node(VORN_AST_MAGIC_CONST), constant); }

vorn_ast* text(vorn_string* string) { return vorn_ast_create_qval_from_str(string); }
vorn_ast* optional_text(vorn_string* string) { return string ? text(string) : nullptr; }
vorn_string* closure_name() { return vorn_string_init_interned(VORN_LITERAL("{closure}"), false); }
vorn_ast* static_class() { return with_attr(text(vorn_known_string(VORN_STR_STATIC)), VORN_NAME_NOT_FULLY_QUALIFIED); }

/// A keyword as a name; null with an exception pending when it cannot be one.
vorn_ast* keyword_name(vorn_identifier_ref keyword)
{
    qval name;
    return vorn_lex_tstring(&name, keyword) == 0 ? vorn_ast_create_qval(&name) : nullptr;
}

vorn_string* take_doc_comment()
{
    vorn_string* comment = compiler_globals.doc_comment;
    compiler_globals.doc_comment = nullptr;
    return comment;
}
void drop_doc_comment()
{
    if (vorn_string* comment = take_doc_comment()) vorn_string_release(comment);
}

uint32_t take_function_flags()
{
    uint32_t flags = function_flags;
    function_flags = 0;
    return flags;
}

/// "[1, 2,]" reads as three elements, "[]" as one: the last is none when nothing stands there.
vorn_ast* without_trailing_gap(vorn_ast* ast)
{
    vorn_ast_list* elements = vorn_ast_get_list(ast);
    if (elements->children && !elements->child[elements->children - 1]) elements->children--;
    return ast;
}

uint32_t with_default_visibility(uint32_t modifiers) { return modifiers & VORN_ACC_VISIBILITY ? modifiers : modifiers | VORN_ACC_PUBLIC; }

vorn_ast* negative_offset(vorn_ast* number)
{
    vorn_negate_num_string(vorn_ast_get_qval(number));
    return number;
}

} // namespace
