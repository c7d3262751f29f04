/* The grammar of Qel source and the syntax trees it builds.

   The order of the token declarations and the precedence marks are part of the interface: they decide which tokens a syntax error
   names and in which order. Without conflicts there are 557 rules and 1,055 states; a change that alters those numbers changes
   error texts. Rules that yield nothing by themselves (backup_...) run their action at that point of the text. */
%require "3.8"
%define parse.error custom
%define api.prefix {vorn}
%define api.pure full
%define api.value.type {vorn_parser_value}
%expect 0

%code requires {
#include "Vorn/language/scanner.h"
}
%code {
#include "Vorn/language/grammar_actions.h"
}

%destructor { vorn_ast_destroy($$); } <ast>
%destructor { if ($$) vorn_string_release($$); } <str>

%token <ident> T_THROW 258 "'throw'"
%token PREC_ARROW_FUNCTION 259
%token <ident> T_INCLUDE 260 "'include'"
%token <ident> T_INCLUDE_ONCE 261 "'include_once'"
%token <ident> T_REQUIRE 262 "'require'"
%token <ident> T_REQUIRE_ONCE 263 "'require_once'"
%token <ident> T_OR 264 "'or'"
%token <ident> T_XOR 265 "'xor'"
%token <ident> T_AND 266 "'and'"
%token <ident> T_PRINT 267 "'print'"
%token <ident> T_YIELD 268 "'yield'"
%token T_DOUBLE_ARROW 269 "'=>'"
%token T_YIELD_FROM 270 "'yield from'"
%token '='
%token T_PLUS_EQUAL 271 "'+='"
%token T_MINUS_EQUAL 272 "'-='"
%token T_MUL_EQUAL 273 "'*='"
%token T_DIV_EQUAL 274 "'/='"
%token T_CONCAT_EQUAL 275 "'.='"
%token T_MOD_EQUAL 276 "'%='"
%token T_AND_EQUAL 277 "'&='"
%token T_OR_EQUAL 278 "'|='"
%token T_XOR_EQUAL 279 "'^='"
%token T_SHIFT_LEFT_EQUAL 280 "'<<='"
%token T_SHIFT_RIGHT_EQUAL 281 "'>>='"
%token T_POWER_EQUAL 282 "'**='"
%token T_COALESCE_EQUAL 283 "'??='"
%token '?'
%token ':'
%token T_COALESCE 284 "'??'"
%token T_BOOLEAN_OR 285 "'||'"
%token T_BOOLEAN_AND 286 "'&&'"
%token '|'
%token '^'
%token '&'
%token T_EQUAL 287 "'=='"
%token T_NOT_EQUAL 288 "'!='"
%token T_IDENTICAL 289 "'==='"
%token T_NOT_IDENTICAL 290 "'!=='"
%token T_SPACESHIP 291 "'<=>'"
%token '<'
%token T_SMALLER_OR_EQUAL 292 "'<='"
%token '>'
%token T_GREATER_OR_EQUAL 293 "'>='"
%token '.'
%token T_SHIFT_LEFT 294 "'<<'"
%token T_SHIFT_RIGHT 295 "'>>'"
%token '+'
%token '-'
%token '*'
%token '/'
%token '%'
%token '!'
%token <ident> T_INSTANCEOF 296 "'instanceof'"
%token '~'
%token T_INT_CAST 297 "'(int)'"
%token T_DOUBLE_CAST 298 "'(double)'"
%token T_STRING_CAST 299 "'(string)'"
%token T_ARRAY_CAST 300 "'(array)'"
%token T_OBJECT_CAST 301 "'(object)'"
%token T_BOOL_CAST 302 "'(bool)'"
%token T_UNSET_CAST 303 "'(unset)'"
%token '@'
%token T_POWER 304 "'**'"
%token <ident> T_CLONE 305 "'clone'"
%token T_NOELSE 306
%token <ident> T_ELSEIF 307 "'elseif'"
%token <ident> T_ELSE 308 "'else'"
%token <ast> T_INTEGER 309 "integer"
%token <ast> T_FLOAT 310 "floating-point number"
%token <ast> T_IDENTIFIER 311 "identifier"
%token <ast> T_NAME_FULLY_QUALIFIED 312 "fully qualified name"
%token <ast> T_NAME_RELATIVE 313 "namespace-relative name"
%token <ast> T_NAME_QUALIFIED 314 "namespaced name"
%token <ast> T_VARIABLE 315 "variable"
%token <ast> T_INLINE_HTML 316
%token <ast> T_STRING_CONTENT 317 "string content"
%token <ast> T_QUOTED_STRING 318 "quoted string"
%token <ast> T_VARIABLE_NAME 319 "variable name"
%token <ast> T_OFFSET_NUMBER 320 "number"
%token <ident> T_EVAL 321 "'eval'"
%token <ident> T_NEW 322 "'new'"
%token <ident> T_EXIT 323 "'exit'"
%token <ident> T_IF 324 "'if'"
%token <ident> T_ENDIF 325 "'endif'"
%token <ident> T_ECHO 326 "'echo'"
%token <ident> T_DO 327 "'do'"
%token <ident> T_WHILE 328 "'while'"
%token <ident> T_ENDWHILE 329 "'endwhile'"
%token <ident> T_FOR 330 "'for'"
%token <ident> T_ENDFOR 331 "'endfor'"
%token <ident> T_FOREACH 332 "'foreach'"
%token <ident> T_ENDFOREACH 333 "'endforeach'"
%token <ident> T_DECLARE 334 "'declare'"
%token <ident> T_ENDDECLARE 335 "'enddeclare'"
%token <ident> T_AS 336 "'as'"
%token <ident> T_SWITCH 337 "'switch'"
%token <ident> T_ENDSWITCH 338 "'endswitch'"
%token <ident> T_CASE 339 "'case'"
%token <ident> T_DEFAULT 340 "'default'"
%token <ident> T_MATCH 341 "'match'"
%token <ident> T_BREAK 342 "'break'"
%token <ident> T_CONTINUE 343 "'continue'"
%token <ident> T_GOTO 344 "'goto'"
%token <ident> T_FUNCTION 345 "'function'"
%token <ident> T_FN 346 "'fn'"
%token <ident> T_CONST 347 "'const'"
%token <ident> T_RETURN 348 "'return'"
%token <ident> T_TRY 349 "'try'"
%token <ident> T_CATCH 350 "'catch'"
%token <ident> T_FINALLY 351 "'finally'"
%token <ident> T_USE 352 "'use'"
%token <ident> T_INSTEADOF 353 "'insteadof'"
%token <ident> T_GLOBAL 354 "'global'"
%token <ident> T_STATIC 355 "'static'"
%token <ident> T_ABSTRACT 356 "'abstract'"
%token <ident> T_FINAL 357 "'final'"
%token <ident> T_PRIVATE 358 "'private'"
%token <ident> T_PROTECTED 359 "'protected'"
%token <ident> T_PUBLIC 360 "'public'"
%token <ident> T_VAR 361 "'var'"
%token <ident> T_UNSET 362 "'unset'"
%token <ident> T_ISSET 363 "'isset'"
%token <ident> T_EMPTY 364 "'empty'"
%token <ident> T_HALT_COMPILER 365 "'__halt_compiler'"
%token <ident> T_CLASS 366 "'class'"
%token <ident> T_TRAIT 367 "'trait'"
%token <ident> T_INTERFACE 368 "'interface'"
%token <ident> T_EXTENDS 369 "'extends'"
%token <ident> T_IMPLEMENTS 370 "'implements'"
%token <ident> T_NAMESPACE 371 "'namespace'"
%token <ident> T_LIST 372 "'list'"
%token <ident> T_ARRAY 373 "'array'"
%token <ident> T_CALLABLE 374 "'callable'"
%token <ident> T_MAGIC_LINE 375 "'__LINE__'"
%token <ident> T_MAGIC_FILE 376 "'__FILE__'"
%token <ident> T_MAGIC_DIR 377 "'__DIR__'"
%token <ident> T_MAGIC_CLASS 378 "'__CLASS__'"
%token <ident> T_MAGIC_TRAIT 379 "'__TRAIT__'"
%token <ident> T_MAGIC_METHOD 380 "'__METHOD__'"
%token <ident> T_MAGIC_FUNCTION 381 "'__FUNCTION__'"
%token <ident> T_MAGIC_NAMESPACE 382 "'__NAMESPACE__'"
%token T_ATTRIBUTE 383 "'#['"
%token T_INCREMENT 384 "'++'"
%token T_DECREMENT 385 "'--'"
%token T_ARROW 386 "'->'"
%token T_NULLSAFE_ARROW 387 "'?->'"
%token T_COMMENT 388 "comment"
%token T_DOC_COMMENT 389 "doc comment"
%token T_OPEN_TAG 390 "open tag"
%token T_OPEN_TAG_WITH_ECHO 391 "'<?='"
%token T_CLOSE_TAG 392 "'?>'"
%token T_WHITESPACE 393 "whitespace"
%token T_HEREDOC_START 394 "heredoc start"
%token T_HEREDOC_END 395 "heredoc end"
%token T_DOLLAR_OPEN_BRACE 396 "'${'"
%token T_OPEN_BRACE_DOLLAR 397 "'{$'"
%token T_DOUBLE_COLON 398 "'::'"
%token T_BACKSLASH 399 "'\\\\'"
%token T_ELLIPSIS 400 "'...'"
%token T_INVALID_CHARACTER 401 "invalid character"
%token T_ERROR 402
%precedence T_THROW
%precedence PREC_ARROW_FUNCTION
%precedence T_INCLUDE T_INCLUDE_ONCE T_REQUIRE T_REQUIRE_ONCE
%left T_OR
%left T_XOR
%left T_AND
%precedence T_PRINT
%precedence T_YIELD
%precedence T_DOUBLE_ARROW
%precedence T_YIELD_FROM
%precedence '=' T_PLUS_EQUAL T_MINUS_EQUAL T_MUL_EQUAL T_DIV_EQUAL T_CONCAT_EQUAL T_MOD_EQUAL T_AND_EQUAL T_OR_EQUAL T_XOR_EQUAL T_SHIFT_LEFT_EQUAL T_SHIFT_RIGHT_EQUAL T_POWER_EQUAL T_COALESCE_EQUAL
%left '?' ':'
%right T_COALESCE
%left T_BOOLEAN_OR
%left T_BOOLEAN_AND
%left '|'
%left '^'
%left '&'
%nonassoc T_EQUAL T_NOT_EQUAL T_IDENTICAL T_NOT_IDENTICAL T_SPACESHIP
%nonassoc '<' T_SMALLER_OR_EQUAL '>' T_GREATER_OR_EQUAL
%left '.'
%left T_SHIFT_LEFT T_SHIFT_RIGHT
%left '+' '-'
%left '*' '/' '%'
%precedence '!'
%precedence T_INSTANCEOF
%precedence '~' T_INT_CAST T_DOUBLE_CAST T_STRING_CAST T_ARRAY_CAST T_OBJECT_CAST T_BOOL_CAST T_UNSET_CAST '@'
%right T_POWER
%precedence T_CLONE
%precedence T_NOELSE
%precedence T_ELSEIF
%precedence T_ELSE

%type <ident> reserved_non_modifiers semi_reserved
%type <num> use_type is_reference is_variadic class_modifiers class_modifier optional_visibility_modifier
%type <num> variable_modifiers method_modifiers non_empty_member_modifiers member_modifier
%type <num> fn function returns_ref backup_fn_flags
%type <str> backup_doc_comment
%type <ptr> backup_lex_pos
%type <ast> identifier top_statement_list namespace_declaration_name namespace_name legacy_namespace_name name attribute_decl
%type <ast> attribute_group attribute attributes attributed_statement top_statement group_use_declaration mixed_group_use_declaration
%type <ast> inline_use_declarations unprefixed_use_declarations use_declarations inline_use_declaration unprefixed_use_declaration
%type <ast> use_declaration const_list inner_statement_list inner_statement statement catch_list catch_name_list optional_variable
%type <ast> finally_statement unset_variables unset_variable function_declaration_statement class_declaration_statement
%type <ast> trait_declaration_statement interface_declaration_statement extends_from interface_extends_list implements_list foreach_variable
%type <ast> for_statement foreach_statement declare_statement switch_case_list case_list match match_arm_list non_empty_match_arm_list
%type <ast> match_arm match_arm_cond_list while_statement if_stmt_without_else if_stmt alt_if_stmt_without_else alt_if_stmt parameter_list
%type <ast> non_empty_parameter_list attributed_parameter parameter optional_type_without_static type_expr type union_type
%type <ast> type_expr_without_static type_without_static union_type_without_static return_type argument_list non_empty_argument_list
%type <ast> argument global_var_list global_var static_var_list static_var class_statement_list attributed_class_statement class_statement
%type <ast> class_name_list trait_adaptations trait_adaptation_list trait_adaptation trait_precedence trait_alias trait_method_reference
%type <ast> absolute_trait_method_reference method_body property_list property class_const_list class_const_decl const_decl echo_expr_list
%type <ast> echo_expr for_exprs non_empty_for_exprs anonymous_class new_expr expr inline_function lexical_vars lexical_var_list lexical_var
%type <ast> function_call class_name class_name_reference exit_expr backticks_expr ctor_arguments dereferencable_scalar scalar constant
%type <ast> class_constant optional_expr variable_class_name fully_dereferencable array_object_dereferencable callable_expr
%type <ast> callable_variable variable simple_variable static_member new_variable member_name property_name array_pair_list
%type <ast> possible_array_pair non_empty_array_pair_list array_pair encaps_list encaps_var encaps_var_offset internal_functions_in_yacc
%type <ast> isset_variables isset_variable

%start start

%%

start: top_statement_list { compiler_globals.ast = $1; }
;

/* --- Names */

reserved_non_modifiers:
    T_INCLUDE | T_INCLUDE_ONCE | T_EVAL | T_REQUIRE | T_REQUIRE_ONCE | T_OR | T_XOR | T_AND | T_INSTANCEOF | T_NEW | T_CLONE
  | T_EXIT | T_IF | T_ELSEIF | T_ELSE | T_ENDIF | T_ECHO | T_DO | T_WHILE | T_ENDWHILE | T_FOR | T_ENDFOR | T_FOREACH
  | T_ENDFOREACH | T_DECLARE | T_ENDDECLARE | T_AS | T_TRY | T_CATCH | T_FINALLY | T_THROW | T_USE | T_INSTEADOF | T_GLOBAL
  | T_VAR | T_UNSET | T_ISSET | T_EMPTY | T_CONTINUE | T_GOTO | T_FUNCTION | T_CONST | T_RETURN | T_PRINT | T_YIELD | T_LIST
  | T_SWITCH | T_ENDSWITCH | T_CASE | T_DEFAULT | T_BREAK | T_ARRAY | T_CALLABLE | T_EXTENDS | T_IMPLEMENTS | T_NAMESPACE
  | T_TRAIT | T_INTERFACE | T_CLASS | T_MAGIC_CLASS | T_MAGIC_TRAIT | T_MAGIC_FUNCTION | T_MAGIC_METHOD | T_MAGIC_LINE
  | T_MAGIC_FILE | T_MAGIC_DIR | T_MAGIC_NAMESPACE | T_FN | T_MATCH
;
semi_reserved:
    reserved_non_modifiers
  | T_STATIC | T_ABSTRACT | T_FINAL | T_PRIVATE | T_PROTECTED | T_PUBLIC
;
identifier:
    T_IDENTIFIER
  | semi_reserved { if (!($$ = keyword_name($1))) YYABORT; }
;
top_statement_list:
    top_statement_list top_statement { $$ = add($1, $2); }
  | %empty { $$ = list(VORN_AST_STMT_LIST); }
;
namespace_declaration_name:
    identifier
  | T_NAME_QUALIFIED
;
namespace_name:
    T_IDENTIFIER
  | T_NAME_QUALIFIED
;
legacy_namespace_name:
    namespace_name
  | T_NAME_FULLY_QUALIFIED
;
name:
    T_IDENTIFIER { $$ = with_attr($1, VORN_NAME_NOT_FULLY_QUALIFIED); }
  | T_NAME_QUALIFIED { $$ = with_attr($1, VORN_NAME_NOT_FULLY_QUALIFIED); }
  | T_NAME_FULLY_QUALIFIED { $$ = with_attr($1, VORN_NAME_FULLY_QUALIFIED); }
  | T_NAME_RELATIVE { $$ = with_attr($1, VORN_NAME_RELATIVE); }
;

/* --- Attributes */

attribute_decl:
    class_name { $$ = node(VORN_AST_ATTRIBUTE, $1, nullptr); }
  | class_name argument_list { $$ = node(VORN_AST_ATTRIBUTE, $1, $2); }
;
attribute_group:
    attribute_decl { $$ = list(VORN_AST_ATTRIBUTE_GROUP, $1); }
  | attribute_group ',' attribute_decl { $$ = add($1, $3); }
;
attribute: T_ATTRIBUTE attribute_group possible_comma ']' { $$ = $2; }
;
attributes:
    attribute { $$ = list(VORN_AST_ATTRIBUTE_LIST, $1); }
  | attributes attribute { $$ = add($1, $2); }
;
attributed_statement:
    function_declaration_statement
  | class_declaration_statement
  | trait_declaration_statement
  | interface_declaration_statement
;

/* --- The outermost level: namespaces, imports, constants */

top_statement:
    statement
  | attributed_statement
  | attributes attributed_statement { $$ = vorn_ast_with_attributes($2, $1); }
  | T_HALT_COMPILER '(' ')' ';'
    {
        $$ = node(VORN_AST_HALT_COMPILER, vorn_ast_create_qval_from_long(vorn_get_scanned_file_offset()));
        vorn_stop_lexing();
    }
  | T_NAMESPACE namespace_declaration_name ';'
    {
        $$ = node(VORN_AST_NAMESPACE, $2, nullptr);
        drop_doc_comment();
    }
  | T_NAMESPACE namespace_declaration_name { drop_doc_comment(); } '{' top_statement_list '}' { $$ = node(VORN_AST_NAMESPACE, $2, $5); }
  | T_NAMESPACE { drop_doc_comment(); } '{' top_statement_list '}' { $$ = node(VORN_AST_NAMESPACE, nullptr, $4); }
  | T_USE mixed_group_use_declaration ';' { $$ = $2; }
  | T_USE use_type group_use_declaration ';' { $$ = with_attr($3, $2); }
  | T_USE use_declarations ';' { $$ = with_attr($2, VORN_IMPORT_CLASS); }
  | T_USE use_type use_declarations ';' { $$ = with_attr($3, $2); }
  | T_CONST const_list ';' { $$ = $2; }
;
use_type:
    T_FUNCTION { $$ = VORN_IMPORT_FUNCTION; }
  | T_CONST { $$ = VORN_IMPORT_CONST; }
;
group_use_declaration:
    legacy_namespace_name T_BACKSLASH '{' unprefixed_use_declarations possible_comma '}' { $$ = node(VORN_AST_GROUP_USE, $1, $4); }
;
mixed_group_use_declaration:
    legacy_namespace_name T_BACKSLASH '{' inline_use_declarations possible_comma '}' { $$ = node(VORN_AST_GROUP_USE, $1, $4); }
;
possible_comma:
    %empty
  | ','
;
inline_use_declarations:
    inline_use_declarations ',' inline_use_declaration { $$ = add($1, $3); }
  | inline_use_declaration { $$ = list(VORN_AST_USE, $1); }
;
unprefixed_use_declarations:
    unprefixed_use_declarations ',' unprefixed_use_declaration { $$ = add($1, $3); }
  | unprefixed_use_declaration { $$ = list(VORN_AST_USE, $1); }
;
use_declarations:
    use_declarations ',' use_declaration { $$ = add($1, $3); }
  | use_declaration { $$ = list(VORN_AST_USE, $1); }
;
inline_use_declaration:
    unprefixed_use_declaration { $$ = with_attr($1, VORN_IMPORT_CLASS); }
  | use_type unprefixed_use_declaration { $$ = with_attr($2, $1); }
;
unprefixed_use_declaration:
    namespace_name { $$ = node(VORN_AST_USE_ELEM, $1, nullptr); }
  | namespace_name T_AS T_IDENTIFIER { $$ = node(VORN_AST_USE_ELEM, $1, $3); }
;
use_declaration:
    legacy_namespace_name { $$ = node(VORN_AST_USE_ELEM, $1, nullptr); }
  | legacy_namespace_name T_AS T_IDENTIFIER { $$ = node(VORN_AST_USE_ELEM, $1, $3); }
;
const_list:
    const_list ',' const_decl { $$ = add($1, $3); }
  | const_decl { $$ = list(VORN_AST_CONST_DECL, $1); }
;

/* --- Statements */

inner_statement_list:
    inner_statement_list inner_statement { $$ = add($1, $2); }
  | %empty { $$ = list(VORN_AST_STMT_LIST); }
;
inner_statement:
    statement
  | attributed_statement
  | attributes attributed_statement { $$ = vorn_ast_with_attributes($2, $1); }
  | T_HALT_COMPILER '(' ')' ';'
    {
        $$ = nullptr;
        vorn_throw_exception(vorn_ce_compile_error, "__HALT_COMPILER() can only be used from the outermost scope", 0);
        YYABORT;
    }
;
statement:
    '{' inner_statement_list '}' { $$ = $2; }
  | if_stmt
  | alt_if_stmt
  | T_WHILE '(' expr ')' while_statement { $$ = node(VORN_AST_WHILE, $3, $5); }
  | T_DO statement T_WHILE '(' expr ')' ';' { $$ = node(VORN_AST_DO_WHILE, $2, $5); }
  | T_FOR '(' for_exprs ';' for_exprs ';' for_exprs ')' for_statement { $$ = node(VORN_AST_FOR, $3, $5, $7, $9); }
  | T_SWITCH '(' expr ')' switch_case_list { $$ = node(VORN_AST_SWITCH, $3, $5); }
  | T_BREAK optional_expr ';' { $$ = node(VORN_AST_BREAK, $2); }
  | T_CONTINUE optional_expr ';' { $$ = node(VORN_AST_CONTINUE, $2); }
  | T_RETURN optional_expr ';' { $$ = node(VORN_AST_RETURN, $2); }
  | T_GLOBAL global_var_list ';' { $$ = $2; }
  | T_STATIC static_var_list ';' { $$ = $2; }
  | T_ECHO echo_expr_list ';' { $$ = $2; }
  | T_INLINE_HTML { $$ = node(VORN_AST_ECHO, $1); }
  | expr ';'
  | T_UNSET '(' unset_variables possible_comma ')' ';' { $$ = $3; }
  | T_FOREACH '(' expr T_AS foreach_variable ')' foreach_statement { $$ = node(VORN_AST_FOREACH, $3, $5, nullptr, $7); }
  | T_FOREACH '(' expr T_AS foreach_variable T_DOUBLE_ARROW foreach_variable ')' foreach_statement
    { $$ = node(VORN_AST_FOREACH, $3, $7, $5, $9); }
  | T_DECLARE '(' const_list ')' { if (!vorn_handle_encoding_declaration($3)) YYABORT; } declare_statement
    { $$ = node(VORN_AST_DECLARE, $3, $6); }
  | ';' { $$ = nullptr; }
  | T_TRY '{' inner_statement_list '}' catch_list finally_statement { $$ = node(VORN_AST_TRY, $3, $5, $6); }
  | T_GOTO T_IDENTIFIER ';' { $$ = node(VORN_AST_GOTO, $2); }
  | T_IDENTIFIER ':' { $$ = node(VORN_AST_LABEL, $1); }
;
catch_list:
    %empty { $$ = list(VORN_AST_CATCH_LIST); }
  | catch_list T_CATCH '(' catch_name_list optional_variable ')' '{' inner_statement_list '}'
    { $$ = add($1, node(VORN_AST_CATCH, $4, $5, $8)); }
;
catch_name_list:
    class_name { $$ = list(VORN_AST_NAME_LIST, $1); }
  | catch_name_list '|' class_name { $$ = add($1, $3); }
;
optional_variable:
    %empty { $$ = nullptr; }
  | T_VARIABLE
;
finally_statement:
    %empty { $$ = nullptr; }
  | T_FINALLY '{' inner_statement_list '}' { $$ = $3; }
;
unset_variables:
    unset_variable { $$ = list(VORN_AST_STMT_LIST, $1); }
  | unset_variables ',' unset_variable { $$ = add($1, $3); }
;
unset_variable: variable { $$ = node(VORN_AST_UNSET, $1); }
;

/* --- Functions and classes */

function_declaration_statement:
    function returns_ref T_IDENTIFIER backup_doc_comment '(' parameter_list ')' return_type
    backup_fn_flags '{' inner_statement_list '}' backup_fn_flags
    {
        $$ = vorn_ast_create_decl(VORN_AST_FUNC_DECL, $2 | $13, $1, $4, vorn_ast_get_str($3), $6, nullptr, $11, $8, nullptr);
        function_flags = $9;
    }
;
is_reference:
    %empty { $$ = 0; }
  | '&' { $$ = VORN_PARAM_REFERENCE; }
;
is_variadic:
    %empty { $$ = 0; }
  | T_ELLIPSIS { $$ = VORN_PARAM_VARIADIC; }
;
class_declaration_statement:
    class_modifiers T_CLASS <num>{ $$ = line; } T_IDENTIFIER extends_from implements_list backup_doc_comment '{' class_statement_list '}'
    { $$ = vorn_ast_create_decl(VORN_AST_CLASS, $1, $3, $7, vorn_ast_get_str($4), $5, $6, $9, nullptr, nullptr); }
  | T_CLASS <num>{ $$ = line; } T_IDENTIFIER extends_from implements_list backup_doc_comment '{' class_statement_list '}'
    { $$ = vorn_ast_create_decl(VORN_AST_CLASS, 0, $2, $6, vorn_ast_get_str($3), $4, $5, $8, nullptr, nullptr); }
;
class_modifiers:
    class_modifier
  | class_modifiers class_modifier { if (!($$ = vorn_add_class_modifier($1, $2))) YYABORT; }
;
class_modifier:
    T_ABSTRACT { $$ = VORN_CLASS_EXPLICIT_ABSTRACT; }
  | T_FINAL { $$ = VORN_CLASS_FINAL; }
;
trait_declaration_statement:
    T_TRAIT <num>{ $$ = line; } T_IDENTIFIER backup_doc_comment '{' class_statement_list '}'
    { $$ = vorn_ast_create_decl(VORN_AST_CLASS, VORN_CLASS_TRAIT, $2, $4, vorn_ast_get_str($3), nullptr, nullptr, $6, nullptr, nullptr); }
;
interface_declaration_statement:
    T_INTERFACE <num>{ $$ = line; } T_IDENTIFIER interface_extends_list backup_doc_comment '{' class_statement_list '}'
    { $$ = vorn_ast_create_decl(VORN_AST_CLASS, VORN_CLASS_INTERFACE, $2, $5, vorn_ast_get_str($3), nullptr, $4, $7, nullptr, nullptr); }
;
extends_from:
    %empty { $$ = nullptr; }
  | T_EXTENDS class_name { $$ = $2; }
;
interface_extends_list:
    %empty { $$ = nullptr; }
  | T_EXTENDS class_name_list { $$ = $2; }
;
implements_list:
    %empty { $$ = nullptr; }
  | T_IMPLEMENTS class_name_list { $$ = $2; }
;

/* --- The parts of control structures */

foreach_variable:
    variable
  | '&' variable { $$ = node(VORN_AST_REF, $2); }
  | T_LIST '(' array_pair_list ')' { $$ = with_attr($3, VORN_ARRAY_SYNTAX_LIST); }
  | '[' array_pair_list ']' { $$ = with_attr($2, VORN_ARRAY_SYNTAX_SHORT); }
;
for_statement:
    statement
  | ':' inner_statement_list T_ENDFOR ';' { $$ = $2; }
;
foreach_statement:
    statement
  | ':' inner_statement_list T_ENDFOREACH ';' { $$ = $2; }
;
declare_statement:
    statement
  | ':' inner_statement_list T_ENDDECLARE ';' { $$ = $2; }
;
switch_case_list:
    '{' case_list '}' { $$ = $2; }
  | '{' ';' case_list '}' { $$ = $3; }
  | ':' case_list T_ENDSWITCH ';' { $$ = $2; }
  | ':' ';' case_list T_ENDSWITCH ';' { $$ = $3; }
;
case_list:
    %empty { $$ = list(VORN_AST_SWITCH_LIST); }
  | case_list T_CASE expr case_separator inner_statement_list { $$ = add($1, node(VORN_AST_SWITCH_CASE, $3, $5)); }
  | case_list T_DEFAULT case_separator inner_statement_list { $$ = add($1, node(VORN_AST_SWITCH_CASE, nullptr, $4)); }
;
case_separator:
    ':'
  | ';'
;
match: T_MATCH '(' expr ')' '{' match_arm_list '}' { $$ = node(VORN_AST_MATCH, $3, $6); }
;
match_arm_list:
    %empty { $$ = list(VORN_AST_MATCH_ARM_LIST); }
  | non_empty_match_arm_list possible_comma
;
non_empty_match_arm_list:
    match_arm { $$ = list(VORN_AST_MATCH_ARM_LIST, $1); }
  | non_empty_match_arm_list ',' match_arm { $$ = add($1, $3); }
;
match_arm:
    match_arm_cond_list possible_comma T_DOUBLE_ARROW expr { $$ = node(VORN_AST_MATCH_ARM, $1, $4); }
  | T_DEFAULT possible_comma T_DOUBLE_ARROW expr { $$ = node(VORN_AST_MATCH_ARM, nullptr, $4); }
;
match_arm_cond_list:
    expr { $$ = list(VORN_AST_EXPR_LIST, $1); }
  | match_arm_cond_list ',' expr { $$ = add($1, $3); }
;
while_statement:
    statement
  | ':' inner_statement_list T_ENDWHILE ';' { $$ = $2; }
;
if_stmt_without_else:
    T_IF '(' expr ')' statement { $$ = list(VORN_AST_IF, node(VORN_AST_IF_ELEM, $3, $5)); }
  | if_stmt_without_else T_ELSEIF '(' expr ')' statement { $$ = add($1, node(VORN_AST_IF_ELEM, $4, $6)); }
;
if_stmt:
    if_stmt_without_else %prec T_NOELSE
  | if_stmt_without_else T_ELSE statement { $$ = add($1, node(VORN_AST_IF_ELEM, nullptr, $3)); }
;
alt_if_stmt_without_else:
    T_IF '(' expr ')' ':' inner_statement_list { $$ = list(VORN_AST_IF, node(VORN_AST_IF_ELEM, $3, $6)); }
  | alt_if_stmt_without_else T_ELSEIF '(' expr ')' ':' inner_statement_list { $$ = add($1, node(VORN_AST_IF_ELEM, $4, $7)); }
;
alt_if_stmt:
    alt_if_stmt_without_else T_ENDIF ';'
  | alt_if_stmt_without_else T_ELSE ':' inner_statement_list T_ENDIF ';' { $$ = add($1, node(VORN_AST_IF_ELEM, nullptr, $4)); }
;

/* --- Parameters, types, arguments */

parameter_list:
    non_empty_parameter_list possible_comma
  | %empty { $$ = list(VORN_AST_PARAM_LIST); }
;
non_empty_parameter_list:
    attributed_parameter { $$ = list(VORN_AST_PARAM_LIST, $1); }
  | non_empty_parameter_list ',' attributed_parameter { $$ = add($1, $3); }
;
attributed_parameter:
    attributes parameter { $$ = vorn_ast_with_attributes($2, $1); }
  | parameter
;
optional_visibility_modifier:
    %empty { $$ = 0; }
  | T_PUBLIC { $$ = VORN_ACC_PUBLIC; }
  | T_PROTECTED { $$ = VORN_ACC_PROTECTED; }
  | T_PRIVATE { $$ = VORN_ACC_PRIVATE; }
;
parameter:
    optional_visibility_modifier optional_type_without_static is_reference is_variadic T_VARIABLE backup_doc_comment
    { $$ = with_attr(node(VORN_AST_PARAM, $2, $5, nullptr, nullptr, optional_text($6)), $1 | $3 | $4); }
  | optional_visibility_modifier optional_type_without_static is_reference is_variadic T_VARIABLE backup_doc_comment '=' expr
    { $$ = with_attr(node(VORN_AST_PARAM, $2, $5, $8, nullptr, optional_text($6)), $1 | $3 | $4); }
;
optional_type_without_static:
    %empty { $$ = nullptr; }
  | type_expr_without_static
;
type_expr:
    type
  | '?' type { $$ = with_attr($2, $2->attr | VORN_AST_NULLABLE); }
  | union_type
;
type:
    type_without_static
  | T_STATIC { $$ = with_attr(node(VORN_AST_TYPE), VORN_AST_TYPE_STATIC); }
;
union_type:
    type '|' type { $$ = list(VORN_AST_TYPE_UNION, $1, $3); }
  | union_type '|' type { $$ = add($1, $3); }
;
type_expr_without_static:
    type_without_static
  | '?' type_without_static { $$ = with_attr($2, $2->attr | VORN_AST_NULLABLE); }
  | union_type_without_static
;
type_without_static:
    T_ARRAY { $$ = with_attr(node(VORN_AST_TYPE), QVAL_TYPE_ARRAY); }
  | T_CALLABLE { $$ = with_attr(node(VORN_AST_TYPE), VORN_AST_TYPE_CALLABLE); }
  | name
;
union_type_without_static:
    type_without_static '|' type_without_static { $$ = list(VORN_AST_TYPE_UNION, $1, $3); }
  | union_type_without_static '|' type_without_static { $$ = add($1, $3); }
;
return_type:
    %empty { $$ = nullptr; }
  | ':' type_expr { $$ = $2; }
;
argument_list:
    '(' ')' { $$ = list(VORN_AST_ARG_LIST); }
  | '(' non_empty_argument_list possible_comma ')' { $$ = $2; }
;
non_empty_argument_list:
    argument { $$ = list(VORN_AST_ARG_LIST, $1); }
  | non_empty_argument_list ',' argument { $$ = add($1, $3); }
;
argument:
    expr
  | identifier ':' expr { $$ = node(VORN_AST_NAMED_ARG, $1, $3); }
  | T_ELLIPSIS expr { $$ = node(VORN_AST_UNPACK, $2); }
;
global_var_list:
    global_var_list ',' global_var { $$ = add($1, $3); }
  | global_var { $$ = list(VORN_AST_STMT_LIST, $1); }
;
global_var: simple_variable { $$ = node(VORN_AST_GLOBAL, node(VORN_AST_VAR, $1)); }
;
static_var_list:
    static_var_list ',' static_var { $$ = add($1, $3); }
  | static_var { $$ = list(VORN_AST_STMT_LIST, $1); }
;
static_var:
    T_VARIABLE { $$ = node(VORN_AST_STATIC, $1, nullptr); }
  | T_VARIABLE '=' expr { $$ = node(VORN_AST_STATIC, $1, $3); }
;

/* --- Class members */

class_statement_list:
    class_statement_list class_statement { $$ = add($1, $2); }
  | %empty { $$ = list(VORN_AST_STMT_LIST); }
;
attributed_class_statement:
    variable_modifiers optional_type_without_static property_list ';'
    { $$ = with_attr(node(VORN_AST_PROP_GROUP, $2, $3, nullptr), $1); }
  | method_modifiers T_CONST class_const_list ';' { $$ = with_attr(node(VORN_AST_CLASS_CONST_GROUP, $3, nullptr), $1); }
  | method_modifiers function returns_ref identifier backup_doc_comment '(' parameter_list ')' return_type
    backup_fn_flags method_body backup_fn_flags
    {
        $$ = vorn_ast_create_decl(VORN_AST_METHOD, $1 | $3 | $12, $2, $5, vorn_ast_get_str($4), $7, nullptr, $11, $9, nullptr);
        function_flags = $10;
    }
;
class_statement:
    attributed_class_statement
  | attributes attributed_class_statement { $$ = vorn_ast_with_attributes($2, $1); }
  | T_USE class_name_list trait_adaptations { $$ = node(VORN_AST_USE_TRAIT, $2, $3); }
;
class_name_list:
    class_name { $$ = list(VORN_AST_NAME_LIST, $1); }
  | class_name_list ',' class_name { $$ = add($1, $3); }
;
trait_adaptations:
    ';' { $$ = nullptr; }
  | '{' '}' { $$ = nullptr; }
  | '{' trait_adaptation_list '}' { $$ = $2; }
;
trait_adaptation_list:
    trait_adaptation { $$ = list(VORN_AST_TRAIT_ADAPTATIONS, $1); }
  | trait_adaptation_list trait_adaptation { $$ = add($1, $2); }
;
trait_adaptation:
    trait_precedence ';'
  | trait_alias ';'
;
trait_precedence: absolute_trait_method_reference T_INSTEADOF class_name_list { $$ = node(VORN_AST_TRAIT_PRECEDENCE, $1, $3); }
;
trait_alias:
    trait_method_reference T_AS T_IDENTIFIER { $$ = node(VORN_AST_TRAIT_ALIAS, $1, $3); }
  | trait_method_reference T_AS reserved_non_modifiers
    {
        vorn_ast* alias = keyword_name($3);
        if (!alias) YYABORT;
        $$ = node(VORN_AST_TRAIT_ALIAS, $1, alias);
    }
  | trait_method_reference T_AS member_modifier identifier { $$ = with_attr(node(VORN_AST_TRAIT_ALIAS, $1, $4), $3); }
  | trait_method_reference T_AS member_modifier { $$ = with_attr(node(VORN_AST_TRAIT_ALIAS, $1, nullptr), $3); }
;
trait_method_reference:
    identifier { $$ = node(VORN_AST_METHOD_REFERENCE, nullptr, $1); }
  | absolute_trait_method_reference
;
absolute_trait_method_reference: class_name T_DOUBLE_COLON identifier { $$ = node(VORN_AST_METHOD_REFERENCE, $1, $3); }
;
method_body:
    ';' { $$ = nullptr; }
  | '{' inner_statement_list '}' { $$ = $2; }
;
variable_modifiers:
    non_empty_member_modifiers { $$ = with_default_visibility($1); }
  | T_VAR { $$ = VORN_ACC_PUBLIC; }
;
method_modifiers:
    %empty { $$ = VORN_ACC_PUBLIC; }
  | non_empty_member_modifiers { $$ = with_default_visibility($1); }
;
non_empty_member_modifiers:
    member_modifier
  | non_empty_member_modifiers member_modifier { if (!($$ = vorn_add_member_modifier($1, $2))) YYABORT; }
;
member_modifier:
    T_PUBLIC { $$ = VORN_ACC_PUBLIC; }
  | T_PROTECTED { $$ = VORN_ACC_PROTECTED; }
  | T_PRIVATE { $$ = VORN_ACC_PRIVATE; }
  | T_STATIC { $$ = VORN_ACC_STATIC; }
  | T_ABSTRACT { $$ = VORN_ACC_ABSTRACT; }
  | T_FINAL { $$ = VORN_ACC_FINAL; }
;
property_list:
    property_list ',' property { $$ = add($1, $3); }
  | property { $$ = list(VORN_AST_PROP_DECL, $1); }
;
property:
    T_VARIABLE backup_doc_comment { $$ = node(VORN_AST_PROP_ELEM, $1, nullptr, optional_text($2)); }
  | T_VARIABLE '=' expr backup_doc_comment { $$ = node(VORN_AST_PROP_ELEM, $1, $3, optional_text($4)); }
;
class_const_list:
    class_const_list ',' class_const_decl { $$ = add($1, $3); }
  | class_const_decl { $$ = list(VORN_AST_CLASS_CONST_DECL, $1); }
;
class_const_decl: identifier '=' expr backup_doc_comment { $$ = node(VORN_AST_CONST_ELEM, $1, $3, optional_text($4)); }
;
const_decl: T_IDENTIFIER '=' expr backup_doc_comment { $$ = node(VORN_AST_CONST_ELEM, $1, $3, optional_text($4)); }
;
echo_expr_list:
    echo_expr_list ',' echo_expr { $$ = add($1, $3); }
  | echo_expr { $$ = list(VORN_AST_STMT_LIST, $1); }
;
echo_expr: expr { $$ = node(VORN_AST_ECHO, $1); }
;
for_exprs:
    %empty { $$ = nullptr; }
  | non_empty_for_exprs
;
non_empty_for_exprs:
    non_empty_for_exprs ',' expr { $$ = add($1, $3); }
  | expr { $$ = list(VORN_AST_EXPR_LIST, $1); }
;

/* --- Expressions */

anonymous_class:
    T_CLASS <num>{ $$ = line; } ctor_arguments extends_from implements_list backup_doc_comment '{' class_statement_list '}'
    {
        vorn_ast* declaration = vorn_ast_create_decl(VORN_AST_CLASS, VORN_CLASS_ANONYMOUS, $2, $6, nullptr, $4, $5, $8, nullptr, nullptr);
        $$ = node(VORN_AST_NEW, declaration, $3);
    }
;
new_expr:
    T_NEW class_name_reference ctor_arguments { $$ = node(VORN_AST_NEW, $2, $3); }
  | T_NEW anonymous_class { $$ = $2; }
  | T_NEW attributes anonymous_class
    {
        vorn_ast_with_attributes($3->child[0], $2);
        $$ = $3;
    }
;
expr:
    variable
  | T_LIST '(' array_pair_list ')' '=' expr { $$ = node(VORN_AST_ASSIGN, with_attr($3, VORN_ARRAY_SYNTAX_LIST), $6); }
  | '[' array_pair_list ']' '=' expr { $$ = node(VORN_AST_ASSIGN, with_attr($2, VORN_ARRAY_SYNTAX_SHORT), $5); }
  | variable '=' expr { $$ = node(VORN_AST_ASSIGN, $1, $3); }
  | variable '=' '&' variable { $$ = node(VORN_AST_ASSIGN_REF, $1, $4); }
  | T_CLONE expr { $$ = node(VORN_AST_CLONE, $2); }
  | variable T_PLUS_EQUAL expr { $$ = assign_op(VORN_ADD, $1, $3); }
  | variable T_MINUS_EQUAL expr { $$ = assign_op(VORN_SUB, $1, $3); }
  | variable T_MUL_EQUAL expr { $$ = assign_op(VORN_MUL, $1, $3); }
  | variable T_POWER_EQUAL expr { $$ = assign_op(VORN_POW, $1, $3); }
  | variable T_DIV_EQUAL expr { $$ = assign_op(VORN_DIV, $1, $3); }
  | variable T_CONCAT_EQUAL expr { $$ = assign_op(VORN_CONCAT, $1, $3); }
  | variable T_MOD_EQUAL expr { $$ = assign_op(VORN_MOD, $1, $3); }
  | variable T_AND_EQUAL expr { $$ = assign_op(VORN_BW_AND, $1, $3); }
  | variable T_OR_EQUAL expr { $$ = assign_op(VORN_BW_OR, $1, $3); }
  | variable T_XOR_EQUAL expr { $$ = assign_op(VORN_BW_XOR, $1, $3); }
  | variable T_SHIFT_LEFT_EQUAL expr { $$ = assign_op(VORN_SL, $1, $3); }
  | variable T_SHIFT_RIGHT_EQUAL expr { $$ = assign_op(VORN_SR, $1, $3); }
  | variable T_COALESCE_EQUAL expr { $$ = node(VORN_AST_ASSIGN_COALESCE, $1, $3); }
  | variable T_INCREMENT { $$ = node(VORN_AST_POST_INC, $1); }
  | T_INCREMENT variable { $$ = node(VORN_AST_PRE_INC, $2); }
  | variable T_DECREMENT { $$ = node(VORN_AST_POST_DEC, $1); }
  | T_DECREMENT variable { $$ = node(VORN_AST_PRE_DEC, $2); }
  | expr T_BOOLEAN_OR expr { $$ = node(VORN_AST_OR, $1, $3); }
  | expr T_BOOLEAN_AND expr { $$ = node(VORN_AST_AND, $1, $3); }
  | expr T_OR expr { $$ = node(VORN_AST_OR, $1, $3); }
  | expr T_AND expr { $$ = node(VORN_AST_AND, $1, $3); }
  | expr T_XOR expr { $$ = binary(VORN_BOOL_XOR, $1, $3); }
  | expr '|' expr { $$ = binary(VORN_BW_OR, $1, $3); }
  | expr '&' expr { $$ = binary(VORN_BW_AND, $1, $3); }
  | expr '^' expr { $$ = binary(VORN_BW_XOR, $1, $3); }
  | expr '.' expr { $$ = binary(VORN_CONCAT, $1, $3); }
  | expr '+' expr { $$ = binary(VORN_ADD, $1, $3); }
  | expr '-' expr { $$ = binary(VORN_SUB, $1, $3); }
  | expr '*' expr { $$ = binary(VORN_MUL, $1, $3); }
  | expr T_POWER expr { $$ = binary(VORN_POW, $1, $3); }
  | expr '/' expr { $$ = binary(VORN_DIV, $1, $3); }
  | expr '%' expr { $$ = binary(VORN_MOD, $1, $3); }
  | expr T_SHIFT_LEFT expr { $$ = binary(VORN_SL, $1, $3); }
  | expr T_SHIFT_RIGHT expr { $$ = binary(VORN_SR, $1, $3); }
  | '+' expr %prec '~' { $$ = node(VORN_AST_UNARY_PLUS, $2); }
  | '-' expr %prec '~' { $$ = node(VORN_AST_UNARY_MINUS, $2); }
  | '!' expr { $$ = unary(VORN_BOOL_NOT, $2); }
  | '~' expr { $$ = unary(VORN_BW_NOT, $2); }
  | expr T_IDENTICAL expr { $$ = binary(VORN_IS_IDENTICAL, $1, $3); }
  | expr T_NOT_IDENTICAL expr { $$ = binary(VORN_IS_NOT_IDENTICAL, $1, $3); }
  | expr T_EQUAL expr { $$ = binary(VORN_IS_EQUAL, $1, $3); }
  | expr T_NOT_EQUAL expr { $$ = binary(VORN_IS_NOT_EQUAL, $1, $3); }
  | expr '<' expr { $$ = binary(VORN_IS_SMALLER, $1, $3); }
  | expr T_SMALLER_OR_EQUAL expr { $$ = binary(VORN_IS_SMALLER_OR_EQUAL, $1, $3); }
  | expr '>' expr { $$ = node(VORN_AST_GREATER, $1, $3); }
  | expr T_GREATER_OR_EQUAL expr { $$ = node(VORN_AST_GREATER_EQUAL, $1, $3); }
  | expr T_SPACESHIP expr { $$ = binary(VORN_SPACESHIP, $1, $3); }
  | expr T_INSTANCEOF class_name_reference { $$ = node(VORN_AST_INSTANCEOF, $1, $3); }
  | '(' expr ')'
    {
        $$ = $2;
        if ($$->kind == VORN_AST_CONDITIONAL) $$->attr = VORN_CONDITIONAL_PARENTHESISED;
    }
  | new_expr
  | expr '?' expr ':' expr { $$ = node(VORN_AST_CONDITIONAL, $1, $3, $5); }
  | expr '?' ':' expr { $$ = node(VORN_AST_CONDITIONAL, $1, nullptr, $4); }
  | expr T_COALESCE expr { $$ = node(VORN_AST_COALESCE, $1, $3); }
  | internal_functions_in_yacc
  | T_INT_CAST expr { $$ = cast(QVAL_TYPE_LONG, $2); }
  | T_DOUBLE_CAST expr { $$ = cast(QVAL_TYPE_DOUBLE, $2); }
  | T_STRING_CAST expr { $$ = cast(QVAL_TYPE_STRING, $2); }
  | T_ARRAY_CAST expr { $$ = cast(QVAL_TYPE_ARRAY, $2); }
  | T_OBJECT_CAST expr { $$ = cast(QVAL_TYPE_OBJECT, $2); }
  | T_BOOL_CAST expr { $$ = cast(QVAL_TYPE_BOOL, $2); }
  | T_UNSET_CAST expr { $$ = cast(QVAL_TYPE_NULL, $2); }
  | T_EXIT exit_expr { $$ = node(VORN_AST_EXIT, $2); }
  | '@' expr { $$ = node(VORN_AST_SILENCE, $2); }
  | scalar
  | '`' backticks_expr '`' { $$ = node(VORN_AST_SHELL_EXEC, $2); }
  | T_PRINT expr { $$ = node(VORN_AST_PRINT, $2); }
  | T_YIELD
    {
        $$ = node(VORN_AST_YIELD, nullptr, nullptr);
        function_flags |= VORN_FN_GENERATOR;
    }
  | T_YIELD expr
    {
        $$ = node(VORN_AST_YIELD, $2, nullptr);
        function_flags |= VORN_FN_GENERATOR;
    }
  | T_YIELD expr T_DOUBLE_ARROW expr
    {
        $$ = node(VORN_AST_YIELD, $4, $2);
        function_flags |= VORN_FN_GENERATOR;
    }
  | T_YIELD_FROM expr
    {
        $$ = node(VORN_AST_YIELD_FROM, $2);
        function_flags |= VORN_FN_GENERATOR;
    }
  | T_THROW expr { $$ = node(VORN_AST_THROW, $2); }
  | inline_function
  | attributes inline_function { $$ = vorn_ast_with_attributes($2, $1); }
  | T_STATIC inline_function
    {
        $$ = $2;
        vorn_ast_get_decl($$)->flags |= VORN_ACC_STATIC;
    }
  | attributes T_STATIC inline_function
    {
        $$ = vorn_ast_with_attributes($3, $1);
        vorn_ast_get_decl($$)->flags |= VORN_ACC_STATIC;
    }
  | match
;
inline_function:
    function returns_ref backup_doc_comment '(' parameter_list ')' lexical_vars return_type
    backup_fn_flags '{' inner_statement_list '}' backup_fn_flags
    {
        $$ = vorn_ast_create_decl(VORN_AST_CLOSURE, $2 | $13, $1, $3, closure_name(), $5, $7, $11, $8, nullptr);
        function_flags = $9;
    }
  | fn returns_ref backup_doc_comment '(' parameter_list ')' return_type T_DOUBLE_ARROW
    backup_fn_flags backup_lex_pos expr backup_fn_flags
    {
        vorn_ast* body = node(VORN_AST_RETURN, $11);
        $$ = vorn_ast_create_decl(VORN_AST_ARROW_FUNC, $2 | $12, $1, $3, closure_name(), $5, nullptr, body, $7, nullptr);
        vorn_ast_get_decl($$)->lex_pos = $10;
        function_flags = $9;
    }
;
fn: T_FN { $$ = line; }
;
function: T_FUNCTION { $$ = line; }
;
backup_doc_comment: %empty { $$ = take_doc_comment(); }
;
backup_fn_flags: %empty %prec PREC_ARROW_FUNCTION { $$ = take_function_flags(); }
;
backup_lex_pos: %empty { $$ = language_scanner_globals.token_start; }
;
returns_ref:
    %empty { $$ = 0; }
  | '&' { $$ = VORN_FN_RETURNS_REFERENCE; }
;
lexical_vars:
    %empty { $$ = nullptr; }
  | T_USE '(' lexical_var_list possible_comma ')' { $$ = $3; }
;
lexical_var_list:
    lexical_var_list ',' lexical_var { $$ = add($1, $3); }
  | lexical_var { $$ = list(VORN_AST_CLOSURE_USES, $1); }
;
lexical_var:
    T_VARIABLE
  | '&' T_VARIABLE { $$ = with_attr($2, 1); }
;
function_call:
    name argument_list { $$ = node(VORN_AST_CALL, $1, $2); }
  | class_name T_DOUBLE_COLON member_name argument_list { $$ = node(VORN_AST_STATIC_CALL, $1, $3, $4); }
  | variable_class_name T_DOUBLE_COLON member_name argument_list { $$ = node(VORN_AST_STATIC_CALL, $1, $3, $4); }
  | callable_expr argument_list { $$ = node(VORN_AST_CALL, $1, $2); }
;
class_name:
    T_STATIC { $$ = static_class(); }
  | name
;
class_name_reference:
    class_name
  | new_variable
  | '(' expr ')' { $$ = $2; }
;
exit_expr:
    %empty { $$ = nullptr; }
  | '(' optional_expr ')' { $$ = $2; }
;
backticks_expr:
    %empty { $$ = text(vorn_empty_string); }
  | T_STRING_CONTENT
  | encaps_list
;
ctor_arguments:
    %empty { $$ = list(VORN_AST_ARG_LIST); }
  | argument_list
;
dereferencable_scalar:
    T_ARRAY '(' array_pair_list ')' { $$ = with_attr($3, VORN_ARRAY_SYNTAX_LONG); }
  | '[' array_pair_list ']' { $$ = with_attr($2, VORN_ARRAY_SYNTAX_SHORT); }
  | T_QUOTED_STRING
  | '"' encaps_list '"' { $$ = $2; }
;
scalar:
    T_INTEGER
  | T_FLOAT
  | T_HEREDOC_START T_STRING_CONTENT T_HEREDOC_END { $$ = $2; }
  | T_HEREDOC_START T_HEREDOC_END { $$ = text(vorn_empty_string); }
  | T_HEREDOC_START encaps_list T_HEREDOC_END { $$ = $2; }
  | dereferencable_scalar
  | constant
  | class_constant
;
constant:
    name { $$ = node(VORN_AST_CONST, $1); }
  | T_MAGIC_LINE { $$ = magic(VORN_MAGIC_LINE); }
  | T_MAGIC_FILE { $$ = magic(VORN_MAGIC_FILE); }
  | T_MAGIC_DIR { $$ = magic(VORN_MAGIC_DIR); }
  | T_MAGIC_TRAIT { $$ = magic(VORN_MAGIC_TRAIT); }
  | T_MAGIC_METHOD { $$ = magic(VORN_MAGIC_METHOD); }
  | T_MAGIC_FUNCTION { $$ = magic(VORN_MAGIC_FUNCTION); }
  | T_MAGIC_NAMESPACE { $$ = magic(VORN_MAGIC_NAMESPACE); }
  | T_MAGIC_CLASS { $$ = magic(VORN_MAGIC_CLASS); }
;
class_constant:
    class_name T_DOUBLE_COLON identifier { $$ = vorn_ast_create_class_const_or_name($1, $3); }
  | variable_class_name T_DOUBLE_COLON identifier { $$ = vorn_ast_create_class_const_or_name($1, $3); }
;
optional_expr:
    %empty { $$ = nullptr; }
  | expr
;

/* --- Variables. A simple_variable is only the name: a string or an expression. */

variable_class_name: fully_dereferencable
;
fully_dereferencable:
    variable
  | '(' expr ')' { $$ = $2; }
  | dereferencable_scalar
  | class_constant
;
array_object_dereferencable:
    fully_dereferencable
  | constant
;
callable_expr:
    callable_variable
  | '(' expr ')' { $$ = $2; }
  | dereferencable_scalar
;
callable_variable:
    simple_variable { $$ = node(VORN_AST_VAR, $1); }
  | array_object_dereferencable '[' optional_expr ']' { $$ = node(VORN_AST_DIM, $1, $3); }
  | array_object_dereferencable '{' expr '}' { $$ = with_attr(node(VORN_AST_DIM, $1, $3), VORN_DIM_BRACES); }
  | array_object_dereferencable T_ARROW property_name argument_list { $$ = node(VORN_AST_METHOD_CALL, $1, $3, $4); }
  | array_object_dereferencable T_NULLSAFE_ARROW property_name argument_list { $$ = node(VORN_AST_NULLSAFE_METHOD_CALL, $1, $3, $4); }
  | function_call
;
variable:
    callable_variable
  | static_member
  | array_object_dereferencable T_ARROW property_name { $$ = node(VORN_AST_PROP, $1, $3); }
  | array_object_dereferencable T_NULLSAFE_ARROW property_name { $$ = node(VORN_AST_NULLSAFE_PROP, $1, $3); }
;
simple_variable:
    T_VARIABLE
  | '$' '{' expr '}' { $$ = $3; }
  | '$' simple_variable { $$ = node(VORN_AST_VAR, $2); }
;
static_member:
    class_name T_DOUBLE_COLON simple_variable { $$ = node(VORN_AST_STATIC_PROP, $1, $3); }
  | variable_class_name T_DOUBLE_COLON simple_variable { $$ = node(VORN_AST_STATIC_PROP, $1, $3); }
;
new_variable:
    simple_variable { $$ = node(VORN_AST_VAR, $1); }
  | new_variable '[' optional_expr ']' { $$ = node(VORN_AST_DIM, $1, $3); }
  | new_variable '{' expr '}' { $$ = with_attr(node(VORN_AST_DIM, $1, $3), VORN_DIM_BRACES); }
  | new_variable T_ARROW property_name { $$ = node(VORN_AST_PROP, $1, $3); }
  | new_variable T_NULLSAFE_ARROW property_name { $$ = node(VORN_AST_NULLSAFE_PROP, $1, $3); }
  | class_name T_DOUBLE_COLON simple_variable { $$ = node(VORN_AST_STATIC_PROP, $1, $3); }
  | new_variable T_DOUBLE_COLON simple_variable { $$ = node(VORN_AST_STATIC_PROP, $1, $3); }
;
member_name:
    identifier
  | '{' expr '}' { $$ = $2; }
  | simple_variable { $$ = node(VORN_AST_VAR, $1); }
;
property_name:
    T_IDENTIFIER
  | '{' expr '}' { $$ = $2; }
  | simple_variable { $$ = node(VORN_AST_VAR, $1); }
;

/* --- Arrays and interpolated strings */

array_pair_list: non_empty_array_pair_list { $$ = without_trailing_gap($1); }
;
possible_array_pair:
    %empty { $$ = nullptr; }
  | array_pair
;
non_empty_array_pair_list:
    non_empty_array_pair_list ',' possible_array_pair { $$ = add($1, $3); }
  | possible_array_pair { $$ = list(VORN_AST_ARRAY, $1); }
;
array_pair:
    expr T_DOUBLE_ARROW expr { $$ = node(VORN_AST_ARRAY_ELEM, $3, $1); }
  | expr { $$ = node(VORN_AST_ARRAY_ELEM, $1, nullptr); }
  | expr T_DOUBLE_ARROW '&' variable { $$ = with_attr(node(VORN_AST_ARRAY_ELEM, $4, $1), 1); }
  | '&' variable { $$ = with_attr(node(VORN_AST_ARRAY_ELEM, $2, nullptr), 1); }
  | T_ELLIPSIS expr { $$ = node(VORN_AST_UNPACK, $2); }
  | expr T_DOUBLE_ARROW T_LIST '(' array_pair_list ')' { $$ = node(VORN_AST_ARRAY_ELEM, with_attr($5, VORN_ARRAY_SYNTAX_LIST), $1); }
  | T_LIST '(' array_pair_list ')' { $$ = node(VORN_AST_ARRAY_ELEM, with_attr($3, VORN_ARRAY_SYNTAX_LIST), nullptr); }
;
encaps_list:
    encaps_list encaps_var { $$ = add($1, $2); }
  | encaps_list T_STRING_CONTENT { $$ = add($1, $2); }
  | encaps_var { $$ = list(VORN_AST_ENCAPS_LIST, $1); }
  | T_STRING_CONTENT encaps_var { $$ = list(VORN_AST_ENCAPS_LIST, $1, $2); }
;
encaps_var:
    T_VARIABLE { $$ = node(VORN_AST_VAR, $1); }
  | T_VARIABLE '[' encaps_var_offset ']' { $$ = node(VORN_AST_DIM, node(VORN_AST_VAR, $1), $3); }
  | T_VARIABLE T_ARROW T_IDENTIFIER { $$ = node(VORN_AST_PROP, node(VORN_AST_VAR, $1), $3); }
  | T_VARIABLE T_NULLSAFE_ARROW T_IDENTIFIER { $$ = node(VORN_AST_NULLSAFE_PROP, node(VORN_AST_VAR, $1), $3); }
  | T_DOLLAR_OPEN_BRACE expr '}' { $$ = node(VORN_AST_VAR, $2); }
  | T_DOLLAR_OPEN_BRACE T_VARIABLE_NAME '}' { $$ = node(VORN_AST_VAR, $2); }
  | T_DOLLAR_OPEN_BRACE T_VARIABLE_NAME '[' expr ']' '}' { $$ = node(VORN_AST_DIM, node(VORN_AST_VAR, $2), $4); }
  | T_OPEN_BRACE_DOLLAR variable '}' { $$ = $2; }
;
encaps_var_offset:
    T_IDENTIFIER
  | T_OFFSET_NUMBER
  | '-' T_OFFSET_NUMBER { $$ = negative_offset($2); }
  | T_VARIABLE { $$ = node(VORN_AST_VAR, $1); }
;
internal_functions_in_yacc:
    T_ISSET '(' isset_variables possible_comma ')' { $$ = $3; }
  | T_EMPTY '(' expr ')' { $$ = node(VORN_AST_EMPTY, $3); }
  | T_INCLUDE expr { $$ = include(VORN_INCLUDE, $2); }
  | T_INCLUDE_ONCE expr { $$ = include(VORN_INCLUDE_ONCE, $2); }
  | T_EVAL '(' expr ')' { $$ = include(VORN_EVAL, $3); }
  | T_REQUIRE expr { $$ = include(VORN_REQUIRE, $2); }
  | T_REQUIRE_ONCE expr { $$ = include(VORN_REQUIRE_ONCE, $2); }
;
isset_variables:
    isset_variable
  | isset_variables ',' isset_variable { $$ = node(VORN_AST_AND, $1, $3); }
;
isset_variable: expr { $$ = node(VORN_AST_ISSET, $1); }
;
%%

static int yyreport_syntax_error(const yypcontext_t* context)
{
    constexpr int most = 4;
    yysymbol_kind_t expected[most];
    yysymbol_kind_t unexpected = yypcontext_token(context);
    vorn_string* descriptions[most + 1];
    int count = 0;
    if (unexpected != YYSYMBOL_YYEMPTY) {
        descriptions[count++] = vorn_describe_unexpected_token(yysymbol_name(unexpected), unexpected == YYSYMBOL_YYEOF);
        /* Gives none at all when there are more. */
        int expected_count = yypcontext_expected_tokens(context, expected, most);
        for (int i = 0; i < expected_count; i++) descriptions[count++] = vorn_describe_expected_token(yysymbol_name(expected[i]));
    }
    vorn_string* message = vorn_syntax_error_text(descriptions, count);
    vornerror(message->val);
    vorn_string_release(message);
    return 0;
}
