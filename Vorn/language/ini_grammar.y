/* The grammar of configuration text. The order of the tokens is that in which syntax errors name them. */
%require "3.8"
%define parse.error custom
%define api.prefix {vorn_ini_}
%define api.pure full
%define api.value.type {qval}
%param {ini_parsing::context* context}
%expect 0

%code requires {
#include "Vorn/language/ini_parsing.h"
}
%code {
using namespace ini_parsing;
#define vorn_ini_lex next_token
#define VORN_INI_STYPE_IS_TRIVIAL 1
}

%destructor { discard(&$$); } <>
%destructor { /* no value */ } statement_list statement

%token TC_SECTION 258
%token TC_RAW 259
%token TC_CONSTANT 260
%token TC_NUMBER 261
%token TC_STRING 262
%token TC_WHITESPACE 263
%token TC_LABEL 264
%token TC_OFFSET 265
%token TC_DOLLAR_CURLY 266
%token TC_VARNAME 267
%token TC_QUOTED_STRING 268
%token BOOL_TRUE 269
%token BOOL_FALSE 270
%token NULL_NULL 271
%token END_OF_LINE 272
%token '=' ':' ',' '.' '"' '\'' '^' '+' '-' '/' '*' '%' '$' '~' '<' '>' '?' '@' '{' '}'

%left '|' '&' '^'
%precedence '~' '!'

%%

statement_list:
    statement_list statement
  | %empty
;
statement:
    TC_SECTION section_string_or_value ']' { deliver(context, VORN_INI_PARSER_SECTION, &$2, nullptr, nullptr); }
  | TC_LABEL '=' string_or_value { deliver(context, VORN_INI_PARSER_ENTRY, &$1, &$3, nullptr); }
  | TC_OFFSET option_offset ']' '=' string_or_value { deliver(context, VORN_INI_PARSER_POP_ENTRY, &$1, &$5, &$2); }
  | TC_LABEL { deliver(context, VORN_INI_PARSER_ENTRY, &$1, nullptr, nullptr); }
  | END_OF_LINE
;
section_string_or_value:
    var_string_list_section
  | %empty { qval_set_empty_string(&$$); }
;
string_or_value:
    expr
  | BOOL_TRUE
  | BOOL_FALSE
  | NULL_NULL
  | END_OF_LINE { qval_set_empty_string(&$$); }
;
option_offset:
    var_string_list
  | %empty { qval_set_empty_string(&$$); }
;
encapsed_list:
    encapsed_list cfg_var_ref { $$ = join(&$1, &$2); }
  | encapsed_list TC_QUOTED_STRING { $$ = join(&$1, &$2); }
  | %empty { qval_set_empty_string(&$$); }
;
var_string_list_section:
    cfg_var_ref
  | constant_literal
  | '"' encapsed_list '"' { $$ = $2; }
  | var_string_list_section cfg_var_ref { $$ = join(&$1, &$2); }
  | var_string_list_section constant_literal { $$ = join(&$1, &$2); }
  | var_string_list_section '"' encapsed_list '"' { $$ = join(&$1, &$3); }
;
var_string_list:
    cfg_var_ref
  | constant_string
  | '"' encapsed_list '"' { $$ = $2; }
  | var_string_list cfg_var_ref { $$ = join(&$1, &$2); }
  | var_string_list constant_string { $$ = join(&$1, &$2); }
  | var_string_list '"' encapsed_list '"' { $$ = join(&$1, &$3); }
;
expr:
    var_string_list
  | expr '|' expr { $$ = number(to_int(&$1) | to_int(&$3)); }
  | expr '&' expr { $$ = number(to_int(&$1) & to_int(&$3)); }
  | expr '^' expr { $$ = number(to_int(&$1) ^ to_int(&$3)); }
  | '~' expr { $$ = number(~to_int(&$2)); }
  | '!' expr { $$ = number(!to_int(&$2)); }
  | '(' expr ')' { $$ = $2; }
;
cfg_var_ref: TC_DOLLAR_CURLY TC_VARNAME '}' { $$ = setting(&$2); }
;
constant_literal:
    TC_CONSTANT
  | TC_RAW
  | TC_NUMBER
  | TC_STRING
  | TC_WHITESPACE
;
constant_string:
    TC_CONSTANT { $$ = constant(&$1); }
  | TC_RAW
  | TC_NUMBER
  | TC_STRING
  | TC_WHITESPACE
;
%%

static int yyreport_syntax_error(const yypcontext_t* place, ini_parsing::context*)
{
    constexpr int most = 4;
    yysymbol_kind_t expected[most];
    const char* names[most + 1];
    int count = 0;
    if (yypcontext_token(place) != YYSYMBOL_YYEMPTY) {
        names[count++] = yysymbol_name(yypcontext_token(place));
        int expected_count = yypcontext_expected_tokens(place, expected, most);
        for (int i = 0; i < expected_count; i++) names[count++] = yysymbol_name(expected[i]);
    }
    syntax_error(names, count);
    return 0;
}
