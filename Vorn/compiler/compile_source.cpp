/* The compile entry points: text to the scanner, the parser's tree to the compiler, and back to where the scanner was before. */
#include "Vorn/compiler/compile_source.h"

#include "Vorn/base/convert.h"
#include "Vorn/base/executor_globals.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/services.h"
#include "Vorn/compiler/compile.h"
#include "Vorn/language/source.h"

vorn_op_array* (*vorn_compile_file)(vorn_file_handle* handle, int type) = compile_file;
vorn_op_array* (*vorn_compile_string)(qval* source, const char* description) = compile_string;
void (*vorn_ast_process)(vorn_ast* ast);

namespace {

constexpr size_t ast_arena_block = 32 * 1024;

void free_ast()
{
    vorn_ast_destroy(compiler_globals.ast);
    compiler_globals.ast = nullptr;
    vorn_arena_destroy(compiler_globals.ast_arena);
    compiler_globals.ast_arena = nullptr;
}

/// Compiles the text the scanner stands at. Null after an error in it.
vorn_op_array* compile_source(uint8_t type)
{
    uint8_t was_in_compilation = compiler_globals.in_compilation;
    compiler_globals.in_compilation = 1;
    compiler_globals.ast = nullptr;
    compiler_globals.ast_arena = vorn_arena_create(ast_arena_block);

    vorn_op_array* op_array = nullptr;
    if (vornparse() == 0) {
        uint32_t last_line = compiler_globals.compiled_lineno;
        vorn_op_array* outer = compiler_globals.active_op_array;
        op_array = static_cast<vorn_op_array*>(_emalloc(sizeof(vorn_op_array)));
        init_op_array(op_array, type, 64);
        compiler_globals.active_op_array = op_array;
        op_array->fn_flags |= VORN_FN_HEAP_CACHE;
        if (vorn_ast_process) vorn_ast_process(compiler_globals.ast);

        vorn_file_context file_context;
        vorn_op_array_context op_array_context;
        vorn_file_context_begin(&file_context);
        vorn_op_array_context_begin(&op_array_context);
        vorn_compile_top_stmt(compiler_globals.ast);
        compiler_globals.compiled_lineno = last_line;
        vorn_emit_final_return(type == VORN_USER_FUNCTION);
        op_array->line_start = 1;
        op_array->line_end = last_line;
        pass_two(op_array);
        vorn_op_array_context_end(&op_array_context);
        vorn_file_context_end(&file_context);
        compiler_globals.active_op_array = outer;
    }
    free_ast();
    compiler_globals.in_compilation = was_in_compilation;
    return op_array;
}

} // namespace

vorn_op_array* compile_file(vorn_file_handle* handle, int type)
{
    vorn_lexical_state outer;
    vorn_op_array* op_array = nullptr;
    vorn_save_lexical_state(&outer);
    if (open_file_for_scanning(handle) == 0)
        op_array = compile_source(VORN_USER_FUNCTION);
    else if (!executor_globals.exception)
        vorn_message_dispatcher(type == VORN_REQUIRE ? VORN_MESSAGE_FAILED_REQUIRE : VORN_MESSAGE_FAILED_INCLUDE, handle->filename);
    vorn_restore_lexical_state(&outer);
    return op_array;
}

vorn_op_array* compile_filename(int type, qval* filename)
{
    vorn_string* name = qval_get_string(filename);
    vorn_file_handle handle;
    vorn_stream_init_filename(&handle, name->val);
    vorn_op_array* op_array = vorn_compile_file(&handle, type);
    if (op_array && handle.handle.stream.handle) {
        vorn_hash_add_empty_element(&executor_globals.included_files, handle.opened_path ? handle.opened_path : name);
    }
    vorn_destroy_file_handle(&handle);
    vorn_string_release(name);
    return op_array;
}

vorn_op_array* compile_string(qval* source, const char* description)
{
    if (source->str->len == 0) return nullptr;
    qval text;
    qval_copy(&text, source);
    vorn_lexical_state outer;
    vorn_save_lexical_state(&outer);
    vorn_prepare_string_for_scanning(&text, description);
    language_scanner_globals.state = VORN_SCAN_SCRIPT;
    vorn_op_array* op_array = compile_source(VORN_EVAL_CODE);
    vorn_restore_lexical_state(&outer);
    qval_release_plain(&text);
    return op_array;
}

vorn_ast* vorn_compile_string_to_ast(vorn_string* source, vorn_arena** arena, const char* description)
{
    qval text;
    qval_set_string(&text, vorn_string_hold(source));
    uint8_t was_in_compilation = compiler_globals.in_compilation;
    compiler_globals.in_compilation = 1;
    vorn_lexical_state outer;
    vorn_save_lexical_state(&outer);
    vorn_prepare_string_for_scanning(&text, description);
    compiler_globals.ast = nullptr;
    compiler_globals.ast_arena = vorn_arena_create(ast_arena_block);
    language_scanner_globals.state = VORN_SCAN_INLINE_HTML;
    bool parsed = vornparse() == 0;
    vorn_ast* ast = compiler_globals.ast;
    if (!parsed) {
        free_ast();
        ast = nullptr;
    }
    *arena = compiler_globals.ast_arena;
    vorn_restore_lexical_state(&outer);
    compiler_globals.in_compilation = was_in_compilation;
    qval_release_plain(&text);
    return ast;
}
