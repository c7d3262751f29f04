/* Syntax errors in words: how tokens are named and when their text is shown. */
#include "Vorn/language/syntax_error.h"

#include <string_view>

#include "Vorn/base/smart_str.h"
#include "Vorn/language/scanner.h"

using namespace std::literals;

namespace {

constexpr size_t longest_text = 33, shortened_text = 30;

vorn_string* to_string(std::string_view text) { return vorn_string_init(text.data(), text.size(), false); }

/// Inside of a text between quotes: the line where it begins.
uint32_t first_line_of_text()
{
    const vorn_language_scanner_globals& scanner = language_scanner_globals;
    if (scanner.state != VORN_SCAN_HEREDOC) return static_cast<vorn_nesting*>(vorn_stack_top(&scanner.nesting_stack))->lineno;
    return static_cast<vorn_heredoc_label*>(scanner.heredoc_label_stack.top_element[-1])->lineno;
}

bool is_quote(char character) { return character == '"' || character == '\''; }

} // namespace

vorn_string* vorn_syntax_error_text(vorn_string** descriptions, int count)
{
    smart_str message = {};
    smart_str_appends(&message, "syntax error");
    for (int i = 0; i < count; i++) {
        smart_str_appends(&message, i == 0 ? ", unexpected " : i == 1 ? ", expecting " : " or ");
        smart_str_append(&message, descriptions[i]);
        vorn_string_release(descriptions[i]);
    }
    return smart_str_extract(&message);
}

vorn_string* vorn_describe_unexpected_token(const char* symbol_name, bool at_end)
{
    std::string_view name = symbol_name;
    std::string_view text = { language_scanner_globals.token_start, language_scanner_globals.token_length };
    if (at_end) return to_string("end of file");
    if (name == "'\"'") return to_string("double-quote mark");
    smart_str description = {};
    // The scanner gives no text for what cannot stand in the brackets of "$name[...]".
    if (name == "string content" && text.empty() && *text.data() == '\'') {
        smart_str_appends(&description, "\"'\" inside of \"$name[...]\"");
        // Perhaps code that a forgotten quote above has made a text.
        const uint32_t line = first_line_of_text();
        if (line != compiler_globals.compiled_lineno) smart_str_append_printf(&description, " in the text that begins on line %u", line);
        smart_str_appends(&description, " (write \"{$name['key']}\")");
        return smart_str_extract(&description);
    }
    if (name[0] == '\'') {
        name = name == "'\\\\'" ? "\\"sv : name.substr(1, name.size() - 2);
        smart_str_appends(&description, "token \"");
        smart_str_appendl(&description, name.data(), name.size());
        smart_str_appendc(&description, '"');
        return smart_str_extract(&description);
    }
    if (name == "invalid character" && text.size() == 1) {
        smart_str_append_printf(&description, "character 0x%02hhX", static_cast<unsigned char>(text[0]));
        return smart_str_extract(&description);
    }

    text = text.substr(0, text.find('\n'));
    if (name == "quoted string") name = text.starts_with('"') ? "double-quoted string" : "single-quoted string";
    if (text.size() >= 2) {
        if (is_quote(text.front())) text.remove_prefix(1);
        if (is_quote(text.back())) text.remove_suffix(1);
    }
    smart_str_appendl(&description, name.data(), name.size());
    smart_str_appends(&description, " \"");
    smart_str_appendl(&description, text.data(), text.size() > longest_text ? shortened_text : text.size());
    smart_str_appends(&description, text.size() > longest_text ? "...\"" : "\"");
    return smart_str_extract(&description);
}

vorn_string* vorn_describe_expected_token(const char* symbol_name)
{
    std::string_view name = symbol_name;
    if (name == "'\\\\'") return to_string("\"\\\"");
    vorn_string* description = to_string(name);
    for (char* character = description->val; *character; character++)
        if (*character == '\'') *character = '"';
    return description;
}
