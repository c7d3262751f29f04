/* Defaults of native parameters, from the text that argument information carries. Literals are read here; anything else is parsed
   and kept as a constant expression, so that named constants stay names for reflection. */
#include <string_view>

#include "Vorn/api/properties.h"
#include "Vorn/base/arena.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"
#include "Vorn/compiler/compile.h"
#include "Vorn/compiler/compile_source.h"

namespace {

bool read_literal(qval* result, std::string_view text)
{
    if (text == "null")
        qval_set_null(result);
    else if (text == "true" || text == "false")
        qval_set_bool(result, text == "true");
    else if (text == "[]")
        qval_set_empty_array(result);
    else if (uint64_t integer; _vorn_handle_numeric_str_ex(text.data(), text.size(), &integer))
        qval_set_int(result, int64_t(integer));
    else {
        const char quote = text[0];
        if (text.size() < 2 || (quote != '"' && quote != '\'') || text.back() != quote) return false;
        text = text.substr(1, text.size() - 2);
        if (text.find('\\') != text.npos || text.find(quote) != text.npos) return false;
        qval_set_bytes(result, text.data(), text.size());
    }
    return true;
}

int compile_expression(qval* result, std::string_view text)
{
    vorn_string* source = vorn_string_concat3(VORN_LITERAL("<?qel "), text.data(), text.size(), ";", 1);
    vorn_arena* arena = nullptr;
    vorn_ast* tree = vorn_compile_string_to_ast(source, &arena, "");
    vorn_string_release(source);
    if (!tree) {
        if (arena) vorn_arena_destroy(arena);
        return -1;
    }
    uint32_t& options = compiler_globals.compiler_options;
    temporarily in_full(options, options | VORN_COMPILE_NO_CONSTANT_SUBSTITUTION | VORN_COMPILE_NO_PERSISTENT_CONSTANT_SUBSTITUTION);
    vorn_arena* saved_arena = compiler_globals.ast_arena;
    vorn_file_context saved_context;
    compiler_globals.ast_arena = arena;
    vorn_file_context_begin(&saved_context);
    vorn_const_expr_to_qval(result, &reinterpret_cast<vorn_ast_list*>(tree)->child[0]);
    vorn_file_context_end(&saved_context);
    arena = compiler_globals.ast_arena; // it may have grown
    compiler_globals.ast_arena = saved_arena;
    vorn_ast_destroy(tree);
    vorn_arena_destroy(arena);
    return 0;
}

} // namespace

int vorn_get_default_from_internal_arg_info(qval* result, const vorn_internal_arg_info* arg_info)
{
    if (!arg_info->default_value) return -1;
    const std::string_view text = arg_info->default_value;
    return read_literal(result, text) ? 0 : compile_expression(result, text);
}
