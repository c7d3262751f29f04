/* The compile entry points: text to the scanner, the parser's tree to the compiler, and back to where the scanner was before. */
#include "Vorn/language/source.h"

#include <string.h>

#include "Vorn/api/classes.h"
#include "Vorn/api/engine.h"
#include "Vorn/api/errors.h"
#include "Vorn/api/print.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/string.h"
#include "Vorn/compiler/compile.h"
#include "Vorn/compiler/op_array.h"
#include "Vorn/language/scanning.h"

vorn_op_array* (*vorn_compile_file)(vorn_file_handle* handle, int type) = compile_file;
vorn_op_array* (*vorn_compile_string)(qval* source, const char* description) = compile_string;
void (*vorn_ast_process)(vorn_ast* ast);

using scanning::scanner;

namespace {

constexpr size_t ast_arena_block = 32 * 1024;

void drop_doc_comment()
{
    if (compiler_globals.doc_comment) vorn_string_release(compiler_globals.doc_comment);
    compiler_globals.doc_comment = nullptr;
}

/* Points the scanner at a text, converted first when script encodings are on. `declared` is null when the encoding is unknown. */
void begin_text(const char* text, size_t length, const vorn_encoding* declared)
{
    if (compiler_globals.multibyte) {
        scanner.unconverted = text;
        scanner.unconverted_size = length;
        scanner.converted = nullptr;
        vorn_multibyte_set_filter(declared);
        if (scanner.input_filter) {
            char* converted;
            size_t converted_length;
            if (scanner.input_filter(&converted, &converted_length, scanner.unconverted, scanner.unconverted_size) == VORN_CONVERSION_FAILED) {
                vorn_error_noreturn(E_COMPILE_ERROR, "Could not convert the script from the detected encoding \"%s\" to a compatible encoding",
                    vorn_multibyte_get_encoding_name(scanner.script_encoding));
            }
            scanner.converted = (char*)_erealloc(converted, converted_length + VORN_SCANNER_PADDING);
            scanner.converted_size = converted_length;
            memset(scanner.converted + converted_length, 0, VORN_SCANNER_PADDING);
            text = scanner.converted;
            length = converted_length;
        } else {
            text = scanner.unconverted; /* behind a byte-order mark, if there was one */
            length = scanner.unconverted_size;
        }
    }
    scanner.buffer_start = scanner.cursor = scanner.token_start = text;
    scanner.limit = text + length;
    compiler_globals.compiled_lineno = 1;
    compiler_globals.increment_lineno = 0;
    drop_doc_comment();
}

void set_compiled_filename(vorn_string* name)
{
    vorn_set_compiled_filename(name);
    vorn_string_release(name);
}

void free_ast()
{
    vorn_ast_destroy(compiler_globals.ast);
    compiler_globals.ast = nullptr;
    vorn_arena_destroy(compiler_globals.ast_arena);
    compiler_globals.ast_arena = nullptr;
}

/* Compiles the text the scanner stands at. Null after an error in it. */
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
        op_array = (vorn_op_array*)_emalloc(sizeof(vorn_op_array));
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

/* --- The scanner's state */

void vorn_save_lexical_state(vorn_lexical_state* state)
{
    state->scanner = scanner;
    state->filename = compiler_globals.compiled_filename;
    state->lineno = compiler_globals.compiled_lineno;
    state->increment_lineno = compiler_globals.increment_lineno;
    state->ast = compiler_globals.ast;
    state->ast_arena = compiler_globals.ast_arena;
    compiler_globals.compiled_filename = nullptr;
    vorn_stack_init(&scanner.state_stack, sizeof(int32_t));
    vorn_stack_init(&scanner.nesting_stack, sizeof(vorn_nesting));
    vorn_ptr_stack_init(&scanner.heredoc_label_stack);
    scanner.heredoc_scan_only = scanning::scan_normally;
    scanner.scanned_string_length = 0;
    scanner.converted = nullptr;
    scanner.input_filter = scanner.output_filter = nullptr;
}

void vorn_restore_lexical_state(vorn_lexical_state* state)
{
    vorn_stack_destroy(&scanner.state_stack);
    vorn_stack_destroy(&scanner.nesting_stack);
    scanning::free_heredoc_labels();
    if (scanner.converted) _efree(scanner.converted);
    scanner = state->scanner;
    vorn_restore_compiled_filename(state->filename);
    compiler_globals.compiled_lineno = state->lineno;
    compiler_globals.increment_lineno = state->increment_lineno;
    compiler_globals.ast = state->ast;
    compiler_globals.ast_arena = state->ast_arena;
    drop_doc_comment();
}

int open_file_for_scanning(vorn_file_handle* handle)
{
    char* text;
    size_t length;
    int result = vorn_stream_fixup(handle, &text, &length);
    /* In the list even when it could not be read, so that destroying the handle is the same in both cases. */
    vorn_llist_add_element(&compiler_globals.open_files, handle);
    if (result != 0) return -1;
    auto owner = (vorn_file_handle*)compiler_globals.open_files.tail->data;
    /* A stream handle may point into the record itself. */
    auto offset = (uintptr_t)handle->handle.stream.handle - (uintptr_t)handle;
    if (offset < sizeof(vorn_file_handle)) handle->handle.stream.handle = owner->handle.stream.handle = (char*)owner + offset;

    scanner.file_handle = owner;
    scanner.state = compiler_globals.skip_shebang ? VORN_SCAN_SHEBANG : VORN_SCAN_INLINE_HTML;
    compiler_globals.skip_shebang = 0;
    set_compiled_filename(handle->opened_path ? vorn_string_hold(handle->opened_path) : vorn_string_from_text(handle->filename));
    begin_text(text, length, nullptr);
    return 0;
}

void vorn_prepare_string_for_scanning(qval* source, const char* description)
{
    size_t length = source->str->len;
    qval_set_new_string(source, vorn_string_resize(source->str, length + VORN_SCANNER_PADDING));
    memset(source->str->val + length, 0, VORN_SCANNER_PADDING + 1);
    scanner.file_handle = nullptr;
    set_compiled_filename(vorn_string_from_text(description));
    begin_text(source->str->val, length, compiler_globals.multibyte ? vorn_multibyte_get_internal_encoding() : nullptr);
}

ptrdiff_t vorn_get_scanned_file_offset(void)
{
    size_t offset = scanner.cursor - scanner.buffer_start;
    /* A byte-order mark was taken off the text, but stands in the file. */
    const size_t mark = compiler_globals.multibyte && scanner.file_handle ? scanner.unconverted - scanner.file_handle->buf : 0;
    if (!scanner.input_filter) return mark + offset;
    /* How much of the original text gives this much converted text? */
    size_t original = offset;
    for (;;) {
        char* converted;
        size_t length;
        if (scanner.input_filter(&converted, &length, scanner.unconverted, original) == VORN_CONVERSION_FAILED) return -1;
        _efree(converted);
        if (length == offset) return mark + original;
        original += length > offset ? -1 : 1;
    }
}

/* --- Compiling */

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
    scanner.state = VORN_SCAN_SCRIPT;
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
    scanner.state = VORN_SCAN_INLINE_HTML;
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

char* vorn_make_compiled_string_description(const char* what)
{
    const char* file = "Unknown";
    uint32_t line = 0;
    if (vorn_is_compiling()) {
        file = compiler_globals.compiled_filename->val;
        line = compiler_globals.compiled_lineno;
    } else if (executor_globals.current_execute_data) {
        file = vorn_get_executed_filename();
        line = vorn_get_executed_lineno();
    }
    char* description;
    vorn_spprintf(&description, 0, "%s(%u) : %s", file, line, what);
    return description;
}
