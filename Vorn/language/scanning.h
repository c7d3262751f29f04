/* What the two halves of the scanner share: code and text between quotes.

   A state function looks at scanner.cursor, moves it behind the token and returns the token's number, or `rescan` when it has
   only changed the state. Errors throw, and give T_ERROR to the parser; everybody else gets a token as good as possible. */
#pragma once

#include "Vorn/base/string.h"
#include "Vorn/language/characters.h"
#include "Vorn/language/grammar.hpp"
#include "Vorn/language/scanner.h"

namespace scanning {

inline constexpr vorn_language_scanner_globals& scanner = language_scanner_globals;
inline constexpr int rescan = -1;

/// Values of scanner.heredoc_scan_only.
enum { scan_normally = 0, look_ahead = 1, look_ahead_failed = 2 };

inline int take(const char* end, int token)
{
    scanner.cursor = end;
    return token;
}

/// Lines end with "\n", "\r\n" or "\r".
size_t count_lines(const char* from, const char* to);
/// `text` stands behind the last byte of a line; returns the start of the next one.
inline const char* skip_newline(const char* text) { return text[0] == '\r' && text[1] == '\n' ? text + 2 : text + 1; }

void push_state(int state);
void pop_state();
void open_bracket(char bracket);
/// The end of the text: 0, or an error when a bracket or quote is still open.
int at_end(bool for_parser);

/// Throws a ParseError whose line is that of `place` inside the current token. Nothing is thrown while looking ahead.
[[gnu::cold]] void error_at(const char* place, const char* format, ...);
inline int failed(bool for_parser, int otherwise) { return for_parser ? static_cast<int>(T_ERROR) : otherwise; }

/// A name, as the scanner reads it.
void set_name(qval* value, const char* text, size_t length);
/// A string value, through the output filter of the script's encoding.
void set_text(qval* value, const char* text, size_t length);

/// The unconverted text as the input filter gives it, with padding behind it.
char* convert_input(size_t* length);

/// --- Text between quotes (scanner_strings.cpp)
int single_quoted(qval* value, bool for_parser);
int double_quoted(qval* value, bool for_parser);
/// `after_operator` stands behind "<<<"; 0 when no heredoc begins here.
int heredoc_start(const char* after_operator, bool for_parser);
int interpolated(qval* value, bool for_parser, char quote);
int heredoc_body(qval* value, bool for_parser);
int heredoc_end();
void free_heredoc_labels();

} // namespace scanning
