/* Text on its way to the scanner, and the scanner's state around it. */
#include "Vorn/language/source.h"

#include <string.h>

#include "Vorn/base/string.h"
#include "Vorn/language/scanning.h"

using scanning::scanner;

namespace {

void drop_doc_comment()
{
    if (compiler_globals.doc_comment) vorn_string_release(compiler_globals.doc_comment);
    compiler_globals.doc_comment = nullptr;
}

/// Points the scanner at a text, converted first when script encodings are on. `declared` is null when the encoding is unknown.
void begin_text(const char* text, size_t length, const vorn_encoding* declared)
{
    compiler_globals.compiled_lineno = 1;
    compiler_globals.increment_lineno = 0;
    drop_doc_comment();
    if (compiler_globals.multibyte) {
        scanner.unconverted = text;
        scanner.unconverted_size = length;
        scanner.converted = nullptr;
        vorn_multibyte_set_filter(declared);
        if (scanner.input_filter) {
            text = scanner.converted = scanning::convert_input(&length);
            scanner.converted_size = length;
        } else {
            text = scanner.unconverted; // behind a byte-order mark, if there was one
            length = scanner.unconverted_size;
        }
    }
    scanner.buffer_start = scanner.cursor = scanner.token_start = text;
    scanner.limit = text + length;
}

void set_compiled_filename(vorn_string* name)
{
    vorn_set_compiled_filename(name);
    vorn_string_release(name);
}

} // namespace

// --- The scanner's state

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
    // In the list even when it could not be read, so that destroying the handle is the same in both cases.
    vorn_llist_add_element(&compiler_globals.open_files, handle);
    if (result != 0) return -1;
    auto owner = reinterpret_cast<vorn_file_handle*>(compiler_globals.open_files.tail->data);
    // A stream handle may point into the record itself.
    auto offset = reinterpret_cast<uintptr_t>(handle->handle.stream.handle) - reinterpret_cast<uintptr_t>(handle);
    if (offset < sizeof(vorn_file_handle)) handle->handle.stream.handle = owner->handle.stream.handle = reinterpret_cast<char*>(owner) + offset;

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

ptrdiff_t vorn_get_scanned_file_offset()
{
    size_t offset = scanner.cursor - scanner.buffer_start;
    // A byte-order mark was taken off the text, but stands in the file.
    const size_t mark = compiler_globals.multibyte && scanner.file_handle ? scanner.unconverted - scanner.file_handle->buf : 0;
    if (!scanner.input_filter) return mark + offset;
    // How much of the original text gives this much converted text?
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

// --- What is being compiled

vorn_string* vorn_set_compiled_filename(vorn_string* name) { return compiler_globals.compiled_filename = vorn_string_hold(name); }

void vorn_restore_compiled_filename(vorn_string* name)
{
    if (compiler_globals.compiled_filename) vorn_string_release(compiler_globals.compiled_filename);
    compiler_globals.compiled_filename = name;
}

vorn_string* vorn_get_compiled_filename() { return compiler_globals.compiled_filename; }
int vorn_get_compiled_lineno() { return compiler_globals.compiled_lineno; }
bool vorn_is_compiling() { return compiler_globals.in_compilation; }

int vorn_parser_next_token(vorn_parser_value* value)
{
    // The newline that ended the last token belongs to its line, the next one begins behind it.
    if (compiler_globals.increment_lineno) {
        compiler_globals.compiled_lineno++;
        compiler_globals.increment_lineno = false;
    }
    qval unused;
    return lex_scan(&unused, value);
}

void vorn_stop_lexing()
{
    if (scanner.on_event) scanner.on_event(VORN_ON_STOP, 0, 0, nullptr, 0, scanner.on_event_context);
    scanner.cursor = scanner.limit;
}
