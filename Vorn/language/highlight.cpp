/* The highlighter and the stripper: source text token by token, back to the output.

   Both show broken source too, as far as it goes: what the scanner throws is dropped at the end. */
#include "Vorn/language/highlight.h"

#include "Vorn/base/convert.h"
#include "Vorn/base/services.h"
#include "Vorn/base/smart_str.h"
#include "Vorn/language/scanning.h"
#include "Vorn/language/source.h"

using scanning::scanner;

namespace {

void write_literal(const char* text) { vorn_write(text, strlen(text)); }

const char* colour_of(int token, const qval* value, const vorn_highlight_colours* colours)
{
    switch (token) {
    case T_INLINE_HTML: return colours->html;
    case T_COMMENT:
    case T_DOC_COMMENT: return colours->comment;
    case '"':
    case T_STRING_CONTENT:
    case T_QUOTED_STRING: return colours->string;
    case T_OPEN_TAG:
    case T_OPEN_TAG_WITH_ECHO:
    case T_CLOSE_TAG:
    case T_MAGIC_LINE ... T_MAGIC_NAMESPACE: return colours->normal;
    default: return value->type == QVAL_TYPE_UNDEF ? colours->keyword : colours->normal;
    }
}

void open_span(const char* colour)
{
    write_literal("<span style=\"color: ");
    write_literal(colour);
    write_literal("\">");
}

void write_token() { vorn_write(scanner.token_start, scanner.token_length); }

void append_html(smart_str* html, char byte)
{
    switch (byte) {
    case '\n': smart_str_appends(html, "<br />"); break;
    case '<': smart_str_appends(html, "&lt;"); break;
    case '>': smart_str_appends(html, "&gt;"); break;
    case '&': smart_str_appends(html, "&amp;"); break;
    case '\t': smart_str_appends(html, "&nbsp;&nbsp;&nbsp;&nbsp;"); break;
    case ' ': smart_str_appends(html, "&nbsp;"); break;
    default: smart_str_appendc(html, byte); break;
    }
}

void write_html(const char* text, size_t length)
{
    smart_str html = {};
    for (size_t i = 0; i < length; i++) append_html(&html, text[i]);
    if (html.s) vorn_write(html.s->val, html.s->len);
    smart_str_free(&html);
}

} // namespace

void vorn_html_putc(char byte) { write_html(&byte, 1); }

void vorn_html_puts(const char* text, size_t length)
{
    char* converted = nullptr;
    if (scanner.output_filter) {
        size_t converted_length;
        if (scanner.output_filter(&converted, &converted_length, text, length) != VORN_CONVERSION_FAILED) {
            text = converted;
            length = converted_length;
        }
    }
    write_html(text, length);
    if (converted) _efree(converted);
}

void vorn_highlight(const vorn_highlight_colours* colours)
{
    const char* current = colours->html;
    write_literal("<code>");
    open_span(current);
    write_literal("\n");
    qval value;
    while (int token = lex_scan(&value, nullptr)) {
        if (token != T_WHITESPACE) {
            const char* colour = colour_of(token, &value, colours);
            if (colour != current) {
                if (current != colours->html) write_literal("</span>");
                if (colour != colours->html) open_span(colour);
                current = colour;
            }
        }
        vorn_html_puts(scanner.token_start, scanner.token_length);
        qval_release_plain(&value);
    }
    if (current != colours->html) write_literal("</span>\n");
    write_literal("</span>\n</code>");
    vorn_clear_exception();
}

/* Blanks shrink to one space. A dropped comment may have been all that kept two tokens apart, so it leaves a space as well,
   unless one stands beside it. What follows "__halt_compiler();" is data and stays as it is. */
void vorn_strip(void)
{
    bool after_space = false, comment_dropped = false;
    int tokens_before_data = 0;
    qval value;
    while (int token = lex_scan(&value, nullptr)) {
        if (token == T_COMMENT || token == T_DOC_COMMENT) {
            comment_dropped = true;
            continue;
        }
        bool space = token == T_WHITESPACE;
        if ((space || comment_dropped) && !after_space) write_literal(" ");
        comment_dropped = false;
        after_space = space;
        if (space) continue;
        write_token();
        qval_release_plain(&value);
        if (token == T_HALT_COMPILER) {
            tokens_before_data = 3;
        } else if (tokens_before_data && --tokens_before_data == 0) {
            vorn_write(scanner.cursor, scanner.limit - scanner.cursor);
            break;
        }
        if (token == T_HEREDOC_END) {
            /* Nothing but the end of the expression shares a line with the marker. */
            int next = lex_scan(&value, nullptr);
            if (next != T_WHITESPACE && next != T_COMMENT && next != T_DOC_COMMENT) write_token();
            qval_release_plain(&value);
            if (next != T_CLOSE_TAG) write_literal("\n");
            after_space = true;
        }
    }
    vorn_clear_exception();
}

int highlight_file(const char* filename, const vorn_highlight_colours* colours)
{
    vorn_lexical_state outer;
    vorn_file_handle handle;
    vorn_stream_init_filename(&handle, filename);
    vorn_save_lexical_state(&outer);
    bool opened = open_file_for_scanning(&handle) == 0;
    if (opened)
        vorn_highlight(colours);
    else
        vorn_message_dispatcher(VORN_MESSAGE_FAILED_HIGHLIGHT, filename);
    vorn_destroy_file_handle(&handle);
    vorn_restore_lexical_state(&outer);
    return opened ? 0 : -1;
}

int highlight_string(qval* source, const vorn_highlight_colours* colours, const char* description)
{
    qval text;
    qval_set_string(&text, qval_get_string(source));
    vorn_lexical_state outer;
    vorn_save_lexical_state(&outer);
    vorn_prepare_string_for_scanning(&text, description);
    scanner.state = VORN_SCAN_INLINE_HTML;
    vorn_highlight(colours);
    vorn_restore_lexical_state(&outer);
    qval_release_plain(&text);
    return 0;
}
