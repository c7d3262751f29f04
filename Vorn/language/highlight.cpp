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

/// What is written goes out in large pieces.
struct output {
    smart_str text = {};

    void put(const char* bytes, size_t length)
    {
        smart_str_appendl(&text, bytes, length);
        if (text.s->len >= 0x4000) flush();
    }
    void put(const char* literal) { put(literal, strlen(literal)); }
    void put_token() { put(scanner.token_start, scanner.token_length); }
    void put_html(const char* bytes, size_t length)
    {
        const char* end = bytes + length;
        for (const char* plain = bytes; plain < end; plain = bytes) {
            const char* replacement = nullptr;
            while (bytes < end && !(replacement = html_of(*bytes))) bytes++;
            if (bytes > plain) put(plain, size_t(bytes - plain));
            if (!replacement) return;
            put(replacement);
            bytes++;
        }
    }
    void flush()
    {
        if (text.s) vorn_write(text.s->val, text.s->len);
        smart_str_free(&text);
    }

private:
    static const char* html_of(char byte)
    {
        switch (byte) {
        case '\n': return "<br />";
        case '<': return "&lt;";
        case '>': return "&gt;";
        case '&': return "&amp;";
        case '\t': return "&nbsp;&nbsp;&nbsp;&nbsp;";
        case ' ': return "&nbsp;";
        default: return nullptr;
        }
    }
};

/// Source text as HTML, through the output filter of the script's encoding.
void put_source(output& out, const char* text, size_t length)
{
    char* converted = nullptr;
    if (scanner.output_filter) {
        size_t converted_length;
        if (scanner.output_filter(&converted, &converted_length, text, length) != VORN_CONVERSION_FAILED) {
            text = converted;
            length = converted_length;
        }
    }
    out.put_html(text, length);
    if (converted) _efree(converted);
}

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

void open_span(output& out, const char* colour)
{
    out.put("<span style=\"color: ");
    out.put(colour);
    out.put("\">");
}

} // namespace

void vorn_html_putc(char byte)
{
    output out;
    out.put_html(&byte, 1);
    out.flush();
}

void vorn_html_puts(const char* text, size_t length)
{
    output out;
    put_source(out, text, length);
    out.flush();
}

void vorn_highlight(const vorn_highlight_colours* colours)
{
    output out;
    const char* current = colours->html;
    out.put("<code>");
    open_span(out, current);
    out.put("\n");
    qval value;
    while (int token = lex_scan(&value, nullptr)) {
        if (token != T_WHITESPACE) {
            const char* colour = colour_of(token, &value, colours);
            if (colour != current) {
                if (current != colours->html) out.put("</span>");
                if (colour != colours->html) open_span(out, colour);
                current = colour;
            }
        }
        put_source(out, scanner.token_start, scanner.token_length);
        qval_release_plain(&value);
    }
    if (current != colours->html) out.put("</span>\n");
    out.put("</span>\n</code>");
    out.flush();
    vorn_clear_exception();
}

/// Blanks shrink to one space. A dropped comment may have been all that kept two tokens apart, so it leaves a space as well,
/// unless one stands beside it. What follows "__halt_compiler();" is data and stays as it is.
void vorn_strip()
{
    output out;
    bool after_space = false, comment_dropped = false;
    int tokens_before_data = 0;
    qval value;
    while (int token = lex_scan(&value, nullptr)) {
        if (token == T_COMMENT || token == T_DOC_COMMENT) {
            comment_dropped = true;
            continue;
        }
        bool space = token == T_WHITESPACE;
        if ((space || comment_dropped) && !after_space) out.put(" ");
        comment_dropped = false;
        after_space = space;
        if (space) continue;
        out.put_token();
        qval_release_plain(&value);
        if (token == T_HALT_COMPILER) {
            tokens_before_data = 3;
        } else if (tokens_before_data && --tokens_before_data == 0) {
            out.put(scanner.cursor, scanner.limit - scanner.cursor);
            break;
        }
        if (token == T_HEREDOC_END) {
            // Nothing but the end of the expression shares a line with the marker.
            int next = lex_scan(&value, nullptr);
            if (next != T_WHITESPACE && next != T_COMMENT && next != T_DOC_COMMENT) out.put_token();
            qval_release_plain(&value);
            if (next != T_CLOSE_TAG) out.put("\n");
            after_space = true;
        }
    }
    out.flush();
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
