/* Syntax trees back to source text, for the message of a failed assertion and for constant expressions that are shown.

   The text is canonical, not a copy: fixed spacing, and parentheses only where they are needed. An operator whose own priority
   is lower than that of the place it stands in gets them, and what would take in the text behind it, such as an arrow function. */
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/nesting.h"
#include "Vorn/base/opcodes.h"
#include "Vorn/base/smart_str.h"
#include "Vorn/language/ast.h"
#include "Vorn/language/characters.h"

namespace {

struct binary_form {
    uint16_t id; // an opcode or a node kind
    const char* symbol;
    int16_t priority, left, right;
};
constexpr binary_form binary_operators[] = {
    { VORN_ADD, "+", 200, 200, 201 },
    { VORN_SUB, "-", 200, 200, 201 },
    { VORN_MUL, "*", 210, 210, 211 },
    { VORN_DIV, "/", 210, 210, 211 },
    { VORN_MOD, "%", 210, 210, 211 },
    { VORN_SL, "<<", 190, 190, 191 },
    { VORN_SR, ">>", 190, 190, 191 },
    { VORN_CONCAT, ".", 185, 185, 186 },
    { VORN_BW_OR, "|", 140, 140, 141 },
    { VORN_BW_AND, "&", 160, 160, 161 },
    { VORN_BW_XOR, "^", 150, 150, 151 },
    { VORN_POW, "**", 250, 251, 250 },
    { VORN_BOOL_XOR, "xor", 40, 40, 41 },
    { VORN_IS_IDENTICAL, "===", 170, 171, 171 },
    { VORN_IS_NOT_IDENTICAL, "!==", 170, 171, 171 },
    { VORN_IS_EQUAL, "==", 170, 171, 171 },
    { VORN_IS_NOT_EQUAL, "!=", 170, 171, 171 },
    { VORN_IS_SMALLER, "<", 180, 181, 181 },
    { VORN_IS_SMALLER_OR_EQUAL, "<=", 180, 181, 181 },
    { VORN_SPACESHIP, "<=>", 170, 171, 171 },
};
constexpr binary_form binary_nodes[] = {
    { VORN_AST_GREATER, ">", 180, 181, 181 },
    { VORN_AST_GREATER_EQUAL, ">=", 180, 181, 181 },
    { VORN_AST_AND, "&&", 130, 130, 131 },
    { VORN_AST_OR, "||", 120, 120, 121 },
    { VORN_AST_COALESCE, "??", 110, 111, 110 },
    { VORN_AST_ASSIGN, "=", 90, 91, 90 },
    { VORN_AST_ASSIGN_REF, "=&", 90, 91, 90 },
    { VORN_AST_ASSIGN_COALESCE, "?\?=", 90, 91, 90 },
};

/// Operators before their operand.
constexpr struct prefix_form {
    uint16_t kind;
    const char* text;
    int16_t priority, operand;
} prefixes[] = {
    { VORN_AST_UNARY_PLUS, "+", 240, 241 },
    { VORN_AST_UNARY_MINUS, "-", 240, 241 },
    { VORN_AST_SILENCE, "@", 240, 241 },
    { VORN_AST_PRE_INC, "++", 240, 241 },
    { VORN_AST_PRE_DEC, "--", 240, 241 },
    { VORN_AST_CLONE, "clone ", 270, 271 },
    { VORN_AST_PRINT, "print ", 60, 61 },
    { VORN_AST_YIELD_FROM, "yield from ", 85, 86 },
};

/// A keyword, then the operand if there is one.
constexpr struct {
    uint16_t kind;
    const char* text;
} keyword_statements[] = {
    { VORN_AST_RETURN, "return" },
    { VORN_AST_ECHO, "echo" },
    { VORN_AST_THROW, "throw" },
    { VORN_AST_GLOBAL, "global" },
    { VORN_AST_BREAK, "break" },
    { VORN_AST_CONTINUE, "continue" },
};

constexpr const char* magic_constants[]
    = { "__LINE__", "__FILE__", "__DIR__", "__CLASS__", "__TRAIT__", "__METHOD__", "__FUNCTION__", "__NAMESPACE__" };

const char* cast_text(int type)
{
    switch (type) {
    case QVAL_TYPE_NULL: return "(unset)";
    case QVAL_TYPE_LONG: return "(int)";
    case QVAL_TYPE_DOUBLE: return "(double)";
    case QVAL_TYPE_STRING: return "(string)";
    case QVAL_TYPE_ARRAY: return "(array)";
    case QVAL_TYPE_OBJECT: return "(object)";
    default: return "(bool)";
    }
}

const char* include_text(int how)
{
    switch (how) {
    case VORN_EVAL: return "eval";
    case VORN_INCLUDE: return "include";
    case VORN_INCLUDE_ONCE: return "include_once";
    case VORN_REQUIRE: return "require";
    default: return "require_once";
    }
}

vorn_string* string_of(vorn_ast* ast)
{
    return ast->kind == VORN_AST_QVAL && vorn_ast_get_qval(ast)->type == QVAL_TYPE_STRING ? vorn_ast_get_str(ast) : nullptr;
}

/// Whether a call of what it gives would read as the call of a method or function of that name.
bool is_member(const vorn_ast* ast)
{
    return (ast->kind >= VORN_AST_PROP && ast->kind <= VORN_AST_STATIC_PROP) || ast->kind == VORN_AST_CLASS_CONST || ast->kind == VORN_AST_CONST;
}

bool is_name(const vorn_string* string)
{
    using namespace source_bytes;
    if (!is(letter, string->val[0])) return false;
    for (size_t i = 1; i < string->len; i++)
        if (!is(label, string->val[i])) return false;
    return true;
}

/// Would this text, right behind "$name" in a string, belong to the variable?
bool continues_variable(vorn_ast* part)
{
    vorn_string* string = string_of(part);
    if (!string) return false;
    char first = string->val[0];
    return source_bytes::is(source_bytes::label, first) || first == '[' || (first == '-' && string->val[1] == '>');
}

struct exporter {
    smart_str out;
    bool followed = false; // by something that an arrow function or `throw` would take in

    void text(const char* text) { smart_str_appends(&out, text); }
    void text(const vorn_string* string) { smart_str_append(&out, string); }
    void character(char character) { smart_str_appendc(&out, character); }
    void new_line(int indent)
    {
        for (; indent > 0; indent--) text("    ");
    }

    // --- Strings and values

    void single_quoted(const vorn_string* string)
    {
        character('\'');
        for (size_t i = 0; i < string->len; i++) {
            if (string->val[i] == '\'' || string->val[i] == '\\') character('\\');
            character(string->val[i]);
        }
        character('\'');
    }

    void escaped(char quote, const vorn_string* string)
    {
        constexpr char controls[] = "\t\n\v\f\r\x1B", letters[] = "tnvfre";
        for (size_t i = 0; i < string->len; i++) {
            unsigned char c = string->val[i];
            if (c == quote || c == '$' || c == '\\') {
                character('\\');
                character(c);
            } else if (c >= ' ') {
                character(c);
            } else {
                character('\\');
                const char* control = c ? strchr(controls, c) : nullptr;
                if (control) {
                    character(letters[control - controls]);
                } else {
                    character('0');
                    character('0' + (c >> 3));
                    character('0' + (c & 7));
                }
            }
        }
    }

    void value(qval* value, int priority, int indent)
    {
        switch (value->type) {
        case QVAL_TYPE_NULL: return text("null");
        case QVAL_TYPE_FALSE: return text("false");
        case QVAL_TYPE_TRUE: return text("true");
        case QVAL_TYPE_LONG: return smart_str_append_long(&out, value->lval);
        case QVAL_TYPE_DOUBLE: {
            vorn_string* number = vorn_double_to_str(value->dval);
            text(number);
            return vorn_string_release(number);
        }
        case QVAL_TYPE_STRING: return single_quoted(value->str);
        case QVAL_TYPE_ARRAY: return array(value->arr, indent);
        case QVAL_TYPE_REFERENCE: return this->value(&value->ref->val, priority, indent);
        case QVAL_TYPE_CONSTANT_AST: return node(vorn_ast_ref_tree(value->ast), priority, indent);
        }
    }

    void array(vorn_array* array, int indent)
    {
        const char* separator = "";
        character('[');
        for (vorn_element bucket : elements(array)) {
            text(separator);
            separator = ", ";
            if (bucket.key)
                single_quoted(bucket.key);
            else
                smart_str_append_long(&out, static_cast<int64_t>(bucket.h));
            text(" => ");
            value(&bucket.val, 80, indent);
        }
        character(']');
    }

    // --- Names

    void name(vorn_ast* ast, int indent)
    {
        if (vorn_string* string = string_of(ast))
            text(string);
        else
            node(ast, 0, indent);
    }

    // What a member, an element or a call is asked of.
    void target(vorn_ast* ast, int indent)
    {
        if (ast->kind == VORN_AST_NEW || ast->kind == VORN_AST_CLOSURE)
            wrapped("", ast, indent);
        else
            node(ast, 271, indent);
    }

    void class_name(vorn_ast* ast, int indent)
    {
        vorn_string* string = string_of(ast);
        if (!string) return target(ast, indent);
        if (ast->attr == VORN_NAME_FULLY_QUALIFIED) character('\\');
        if (ast->attr == VORN_NAME_RELATIVE) text("namespace\\");
        text(string);
    }

    // What is called, or the class of an object: a name, or an expression that may need parentheses.
    void reference(vorn_ast* ast, bool bare, int indent)
    {
        if (bare || string_of(ast))
            class_name(ast, indent);
        else
            wrapped("", ast, indent);
    }

    // The name of a variable, property or method: what is no plain name needs braces.
    void member(vorn_ast* ast, int indent)
    {
        vorn_string* string = string_of(ast);
        if (string && is_name(string)) return text(string);
        if (ast->kind == VORN_AST_VAR) return node(ast, 0, indent);
        character('{');
        node(ast, 0, indent);
        character('}');
    }

    void names(vorn_ast* list, const char* separator, int indent)
    {
        const char* between = "";
        for (vorn_ast* child : vorn_ast_list_children(list)) {
            text(between);
            between = separator;
            class_name(child, indent);
        }
    }

    void list(vorn_ast* list, const char* separator, int priority, int indent)
    {
        const temporarily inside(followed, false);
        const char* between = "";
        for (vorn_ast* child : vorn_ast_list_children(list)) {
            text(between);
            between = separator;
            node(child, priority, indent);
        }
    }

    void arguments(vorn_ast* list, int indent)
    {
        character('(');
        node(list, 0, indent);
        character(')');
    }

    void optional(const char* before, vorn_ast* ast, int priority, int indent)
    {
        if (!ast) return;
        text(before);
        node(ast, priority, indent);
    }

    void optional_name(const char* before, vorn_ast* ast, int indent)
    {
        if (!ast) return;
        text(before);
        name(ast, indent);
    }

    void type(vorn_ast* ast, int indent)
    {
        if (ast->kind == VORN_AST_TYPE_UNION) {
            const char* between = "";
            for (vorn_ast* member : vorn_ast_list_children(ast)) {
                text(between);
                between = "|";
                type(member, indent);
            }
            return;
        }
        if (ast->attr & VORN_AST_NULLABLE) character('?');
        if (ast->kind != VORN_AST_TYPE) {
            uint16_t attr = ast->attr;
            ast->attr &= ~VORN_AST_NULLABLE;
            class_name(ast, indent);
            ast->attr = attr;
            return;
        }
        switch (ast->attr & ~VORN_AST_NULLABLE) {
        case QVAL_TYPE_ARRAY: return text("array");
        case VORN_AST_TYPE_CALLABLE: return text("callable");
        case VORN_AST_TYPE_STATIC: return text("static");
        default: return text("mixed");
        }
    }

    void type_before(vorn_ast* ast, int indent)
    {
        if (!ast) return;
        type(ast, indent);
        character(' ');
    }

    void visibility(uint32_t flags)
    {
        if (flags & VORN_ACC_PUBLIC) text("public ");
        if (flags & VORN_ACC_PROTECTED) text("protected ");
        if (flags & VORN_ACC_PRIVATE) text("private ");
    }

    void attributes(vorn_ast* ast, bool own_lines, int indent)
    {
        if (!ast) return;
        for (vorn_ast* group : vorn_ast_list_children(ast)) {
            const char* between = "#[";
            for (vorn_ast* attribute : vorn_ast_list_children(group)) {
                text(between);
                between = ", ";
                class_name(attribute->child[0], indent);
                if (attribute->child[1]) arguments(attribute->child[1], indent);
            }
            character(']');
            character(own_lines ? '\n' : ' ');
            if (own_lines) new_line(indent);
        }
    }

    // --- Interpolated strings

    void interpolated(char quote, vorn_ast* ast, int indent)
    {
        character(quote);
        if (vorn_string* string = string_of(ast)) {
            escaped(quote, string);
        } else {
            vorn_ast_children parts = vorn_ast_list_children(ast);
            for (uint32_t i = 0; i < parts.count; i++) {
                vorn_ast* part = parts.first[i];
                if (vorn_string* string = string_of(part)) {
                    escaped(quote, string);
                    continue;
                }
                bool bare
                    = part->kind == VORN_AST_VAR && string_of(part->child[0]) && (i + 1 == parts.count || !continues_variable(parts.first[i + 1]));
                if (!bare) character('{');
                node(part, 0, indent);
                if (!bare) character('}');
            }
        }
        character(quote);
    }

    // --- Statements

    static bool ends_itself(uint32_t kind)
    {
        switch (kind) {
        case VORN_AST_FUNC_DECL:
        case VORN_AST_METHOD:
        case VORN_AST_CLASS:
        case VORN_AST_IF:
        case VORN_AST_LABEL:
        case VORN_AST_WHILE:
        case VORN_AST_SWITCH:
        case VORN_AST_DECLARE:
        case VORN_AST_USE_TRAIT:
        case VORN_AST_NAMESPACE:
        case VORN_AST_TRY:
        case VORN_AST_FOR:
        case VORN_AST_FOREACH: return true;
        default: return false;
        }
    }

    void statement(vorn_ast* ast, int indent)
    {
        if (!ast) return;
        const temporarily inside(followed, false);
        if (ast->kind == VORN_AST_STMT_LIST || ast->kind == VORN_AST_TRAIT_ADAPTATIONS) {
            for (vorn_ast* child : vorn_ast_list_children(ast)) statement(child, indent);
            return;
        }
        new_line(indent);
        node(ast, 0, indent);
        if (!ends_itself(ast->kind)) character(';');
        character('\n');
    }

    void block(vorn_ast* body, int indent)
    {
        text(" {\n");
        statement(body, indent + 1);
        new_line(indent);
        character('}');
    }

    void if_statement(vorn_ast* ast, int indent)
    {
        const char* opening = "if (";
        for (vorn_ast* element : vorn_ast_list_children(ast)) {
            vorn_ast *condition = element->child[0], *body = element->child[1];
            if (condition) {
                text(opening);
                node(condition, 0, indent);
                character(')');
            } else {
                text(" else");
                if (body && body->kind == VORN_AST_IF) {
                    character(' ');
                    return if_statement(body, indent);
                }
            }
            block(body, indent);
            opening = " elseif (";
        }
    }

    void try_statement(vorn_ast* ast, int indent)
    {
        text("try");
        block(ast->child[0], indent);
        for (vorn_ast* clause : vorn_ast_list_children(ast->child[1])) {
            text(" catch (");
            names(clause->child[0], "|", indent);
            if (clause->child[1]) {
                text(" $");
                name(clause->child[1], indent);
            }
            character(')');
            block(clause->child[2], indent);
        }
        if (!ast->child[2]) return;
        text(" finally");
        block(ast->child[2], indent);
    }

    void switch_cases(vorn_ast* list, int indent)
    {
        for (vorn_ast* clause : vorn_ast_list_children(list)) {
            new_line(indent);
            optional("case ", clause->child[0], 0, indent);
            text(clause->child[0] ? ":\n" : "default:\n");
            statement(clause->child[1], indent + 1);
        }
    }

    void match_arms(vorn_ast* list_of_arms, int indent)
    {
        const temporarily inside(followed, false);
        for (vorn_ast* arm : vorn_ast_list_children(list_of_arms)) {
            new_line(indent);
            if (arm->child[0])
                list(arm->child[0], ", ", 0, indent);
            else
                text("default");
            text(" => ");
            node(arm->child[1], 0, indent);
            text(",\n");
        }
    }

    // --- Declarations

    void function(vorn_ast* ast, int indent)
    {
        vorn_ast_decl* declaration = vorn_ast_get_decl(ast);
        bool arrow = ast->kind == VORN_AST_ARROW_FUNC, closure = arrow || ast->kind == VORN_AST_CLOSURE;
        attributes(declaration->child[4], !closure, indent);
        visibility(declaration->flags);
        if (declaration->flags & VORN_ACC_STATIC) text("static ");
        if (declaration->flags & VORN_ACC_ABSTRACT) text("abstract ");
        if (declaration->flags & VORN_ACC_FINAL) text("final ");
        text(arrow ? "fn" : "function ");
        if (declaration->flags & VORN_FN_RETURNS_REFERENCE) character('&');
        if (!closure) text(declaration->name);
        arguments(declaration->child[0], indent);
        if (declaration->child[1]) {
            const char* between = " use(";
            for (vorn_ast* variable : vorn_ast_list_children(declaration->child[1])) {
                text(between);
                text(variable->attr ? "&$" : "$");
                name(variable, indent);
                between = ", ";
            }
            character(')');
        }
        if (declaration->child[3]) {
            text(": ");
            type(declaration->child[3], indent);
        }
        vorn_ast* body = declaration->child[2];
        if (!body) return text(";\n");
        if (arrow) {
            text(" => ");
            return node(body->kind == VORN_AST_RETURN ? body->child[0] : body, 0, indent);
        }
        block(body, indent);
        if (!closure) character('\n');
    }

    void class_body(vorn_ast_decl* declaration, int indent)
    {
        if (declaration->child[0]) {
            text(" extends ");
            class_name(declaration->child[0], indent);
        }
        if (declaration->child[1]) {
            text(declaration->flags & VORN_CLASS_INTERFACE ? " extends " : " implements ");
            names(declaration->child[1], ", ", indent);
        }
        block(declaration->child[2], indent);
    }

    void class_declaration(vorn_ast* ast, int indent)
    {
        vorn_ast_decl* declaration = vorn_ast_get_decl(ast);
        attributes(declaration->child[3], true, indent);
        if (declaration->flags & VORN_CLASS_INTERFACE) {
            text("interface ");
        } else if (declaration->flags & VORN_CLASS_TRAIT) {
            text("trait ");
        } else {
            if (declaration->flags & VORN_CLASS_EXPLICIT_ABSTRACT) text("abstract ");
            if (declaration->flags & VORN_CLASS_FINAL) text("final ");
            text("class ");
        }
        text(declaration->name);
        class_body(declaration, indent);
        character('\n');
    }

    void new_object(vorn_ast* ast, int indent)
    {
        text("new ");
        if (ast->child[0]->kind != VORN_AST_CLASS) {
            reference(ast->child[0], ast->child[0]->kind == VORN_AST_VAR, indent);
            return arguments(ast->child[1], indent);
        }
        vorn_ast_decl* declaration = vorn_ast_get_decl(ast->child[0]);
        attributes(declaration->child[3], false, indent);
        text("class");
        if (vorn_ast_get_list(ast->child[1])->children) arguments(ast->child[1], indent);
        class_body(declaration, indent);
    }

    void parameter(vorn_ast* ast, int indent)
    {
        attributes(ast->child[3], false, indent);
        type_before(ast->child[0], indent);
        if (ast->attr & VORN_PARAM_REFERENCE) character('&');
        if (ast->attr & VORN_PARAM_VARIADIC) text("...");
        character('$');
        name(ast->child[1], indent);
        optional(" = ", ast->child[2], 0, indent);
    }

    // --- Operators

    // The operand in front of an operator.
    void left(vorn_ast* ast, int priority, int indent)
    {
        const temporarily here(followed, true);
        node(ast, priority, indent);
    }

    template <typename Print> void enclosed(bool parentheses, Print print)
    {
        const temporarily inside(followed, followed && !parentheses);
        if (parentheses) character('(');
        print();
        if (parentheses) character(')');
    }

    void binary(vorn_ast* ast, const binary_form& form, const char* suffix, int priority, int indent)
    {
        enclosed(form.priority < priority, [&] {
            left(ast->child[0], form.left, indent);
            character(' ');
            text(form.symbol);
            text(suffix);
            character(' ');
            node(ast->child[1], form.right, indent);
        });
    }

    void prefix(vorn_ast* operand, const prefix_form& form, int priority, int indent)
    {
        enclosed(form.priority < priority, [&] {
            text(form.text);
            node(operand, form.operand, indent);
        });
    }

    // Everything that an operator table describes.
    bool operation(vorn_ast* ast, int priority, int indent)
    {
        uint32_t kind = ast->kind;
        if (kind == VORN_AST_BINARY_OP || kind == VORN_AST_ASSIGN_OP) {
            for (binary_form form : binary_operators) {
                if (form.id != ast->attr) continue;
                if (kind == VORN_AST_ASSIGN_OP) form = { form.id, form.symbol, 90, 91, 90 };
                binary(ast, form, kind == VORN_AST_ASSIGN_OP ? "=" : "", priority, indent);
                return true;
            }
#ifdef QEL_CHECKED
            __builtin_trap(); // an operator that binary_operators lacks
#endif
        }
        for (const binary_form& form : binary_nodes) {
            if (form.id != kind) continue;
            binary(ast, form, "", priority, indent);
            return true;
        }
        for (const prefix_form& form : prefixes) {
            if (form.kind != kind) continue;
            prefix(ast->child[0], form, priority, indent);
            return true;
        }
        for (const auto& row : keyword_statements) {
            if (row.kind != kind) continue;
            enclosed(followed || priority > 260, [&] {
                text(row.text);
                optional(" ", ast->child[0], 0, indent);
            });
            return true;
        }
        return false;
    }

    void conditional(vorn_ast* ast, int priority, int indent)
    {
        enclosed(priority > 100, [&] {
            left(ast->child[0], 101, indent);
            text(" ?");
            if (ast->child[1]) {
                character(' ');
                node(ast->child[1], 101, indent);
                character(' ');
            }
            text(": ");
            node(ast->child[2], 101, indent);
        });
    }

    void yield(vorn_ast* ast, int priority, int indent)
    {
        enclosed(priority > 70, [&] {
            text("yield ");
            if (ast->child[1]) {
                node(ast->child[1], 70, indent);
                text(" => ");
            }
            node(ast->child[0], 70, indent);
        });
    }

    void wrapped(const char* before, vorn_ast* operand, int indent)
    {
        text(before);
        enclosed(true, [&] { node(operand, 0, indent); });
    }

    void node(vorn_ast* ast, int priority, int indent);
};

void exporter::node(vorn_ast* ast, int priority, int indent)
{
    vorn_check_nesting();
    if (!ast || operation(ast, priority, indent)) return;
    vorn_ast** child = ast->child;
    switch (ast->kind) {
    case VORN_AST_QVAL: return value(vorn_ast_get_qval(ast), priority, indent);
    case VORN_AST_CONSTANT: return text(vorn_ast_get_str(ast));
    case VORN_AST_CONSTANT_CLASS: return text("__CLASS__");
    case VORN_AST_MAGIC_CONST: return text(magic_constants[ast->attr]);
    case VORN_AST_TYPE:
    case VORN_AST_TYPE_UNION: return type(ast, indent);

    case VORN_AST_FUNC_DECL:
    case VORN_AST_CLOSURE:
    case VORN_AST_METHOD: return function(ast, indent);
    case VORN_AST_ARROW_FUNC: return enclosed(followed || priority > 260, [&] { function(ast, indent); });
    case VORN_AST_CLASS: return class_declaration(ast, indent);

    case VORN_AST_ARG_LIST:
    case VORN_AST_EXPR_LIST:
    case VORN_AST_PARAM_LIST: return list(ast, ", ", 20, indent);
    case VORN_AST_PROP_DECL:
    case VORN_AST_CLASS_CONST_DECL: return list(ast, ", ", 0, indent);
    case VORN_AST_NAME_LIST: return names(ast, ", ", indent);
    case VORN_AST_ARRAY:
        character('[');
        list(ast, ", ", 20, indent);
        return character(']');
    case VORN_AST_ENCAPS_LIST: return interpolated('"', ast, indent);
    case VORN_AST_STMT_LIST:
    case VORN_AST_TRAIT_ADAPTATIONS: return statement(ast, indent);
    case VORN_AST_IF: return if_statement(ast, indent);
    case VORN_AST_CONST_DECL: text("const "); return list(ast, ", ", 0, indent);
    case VORN_AST_USE:
        text("use ");
        if (ast->attr == VORN_IMPORT_FUNCTION) text("function ");
        if (ast->attr == VORN_IMPORT_CONST) text("const ");
        return list(ast, ", ", 0, indent);

    case VORN_AST_VAR: character('$'); return member(child[0], indent);
    case VORN_AST_CONST: return class_name(child[0], indent);
    case VORN_AST_UNPACK: text("..."); return node(child[0], 0, indent);
    case VORN_AST_CAST: return prefix(child[0], { 0, cast_text(ast->attr), 240, 241 }, priority, indent);
    case VORN_AST_UNARY_OP: return prefix(child[0], { 0, ast->attr == VORN_BW_NOT ? "~" : "!", 240, 241 }, priority, indent);
    case VORN_AST_POST_INC:
    case VORN_AST_POST_DEC:
        return enclosed(priority > 240, [&] {
            node(child[0], 241, indent);
            text(ast->kind == VORN_AST_POST_INC ? "++" : "--");
        });
    case VORN_AST_EMPTY: return wrapped("empty", child[0], indent);
    case VORN_AST_ISSET: return wrapped("isset", child[0], indent);
    case VORN_AST_UNSET: return wrapped("unset", child[0], indent);
    case VORN_AST_INCLUDE_OR_EVAL:
        return enclosed(ast->attr != VORN_EVAL && (followed || priority > 260), [&] { wrapped(include_text(ast->attr), child[0], indent); });
    case VORN_AST_EXIT: return child[0] ? wrapped("exit", child[0], indent) : text("exit");
    case VORN_AST_SHELL_EXEC: return interpolated('`', child[0], indent);
    case VORN_AST_CLASS_NAME:
        // Of a constant expression the compiler keeps only which class is meant.
        child[0] ? class_name(child[0], indent) : text(ast->attr == VORN_LOOKUP_SELF ? "self" : "parent");
        return text("::class");
    case VORN_AST_REF: character('&'); return node(child[0], 0, indent);
    case VORN_AST_LABEL: name(child[0], indent); return character(':');
    case VORN_AST_GOTO: text("goto "); return name(child[0], indent);
    case VORN_AST_HALT_COMPILER: return text("__HALT_COMPILER()");

    case VORN_AST_DIM:
        target(child[0], indent);
        character('[');
        node(child[1], 0, indent);
        return character(']');
    case VORN_AST_PROP:
    case VORN_AST_NULLSAFE_PROP:
        target(child[0], indent);
        text(ast->kind == VORN_AST_PROP ? "->" : "?->");
        return member(child[1], indent);
    case VORN_AST_STATIC_PROP:
        class_name(child[0], indent);
        text("::$");
        return member(child[1], indent);
    case VORN_AST_CALL: reference(child[0], !is_member(child[0]), indent); return arguments(child[1], indent);
    case VORN_AST_CLASS_CONST:
        class_name(child[0], indent);
        text("::");
        return name(child[1], indent);
    case VORN_AST_ARRAY_ELEM:
        if (child[1]) {
            node(child[1], 80, indent);
            text(" => ");
        }
        if (ast->attr) character('&');
        return node(child[0], 80, indent);
    case VORN_AST_NEW: return new_object(ast, indent);
    case VORN_AST_INSTANCEOF:
        return enclosed(priority > 230, [&] {
            left(child[0], 241, indent);
            text(" instanceof ");
            reference(child[1], child[1]->kind == VORN_AST_VAR, indent);
        });
    case VORN_AST_YIELD: return yield(ast, priority, indent);
    case VORN_AST_STATIC:
        text("static $");
        name(child[0], indent);
        return optional(" = ", child[1], 0, indent);
    case VORN_AST_WHILE: wrapped("while ", child[0], indent); return block(child[1], indent);
    case VORN_AST_DO_WHILE:
        text("do");
        block(child[0], indent);
        return wrapped(" while ", child[1], indent);
    case VORN_AST_SWITCH:
        wrapped("switch ", child[0], indent);
        text(" {\n");
        switch_cases(child[1], indent + 1);
        new_line(indent);
        return character('}');
    case VORN_AST_DECLARE:
        text("declare(");
        list(child[0], ", ", 0, indent);
        character(')');
        return child[1] ? block(child[1], indent) : character(';');
    case VORN_AST_USE_TRAIT:
        text("use ");
        names(child[0], ", ", indent);
        return child[1] ? block(child[1], indent) : character(';');
    case VORN_AST_TRAIT_PRECEDENCE:
        node(child[0], 0, indent);
        text(" insteadof ");
        return names(child[1], ", ", indent);
    case VORN_AST_METHOD_REFERENCE:
        if (child[0]) {
            class_name(child[0], indent);
            text("::");
        }
        return name(child[1], indent);
    case VORN_AST_NAMESPACE:
        text("namespace");
        if (child[0]) {
            character(' ');
            name(child[0], indent);
        }
        return child[1] ? block(child[1], indent) : character(';');
    case VORN_AST_USE_ELEM: name(child[0], indent); return optional_name(" as ", child[1], indent);
    case VORN_AST_TRAIT_ALIAS:
        name(child[0], indent);
        text(" as");
        if (ast->attr & VORN_ACC_PUBLIC) text(" public");
        if (ast->attr & VORN_ACC_PROTECTED) text(" protected");
        if (ast->attr & VORN_ACC_PRIVATE) text(" private");
        return optional_name(" ", child[1], indent);
    case VORN_AST_CLASS_CONST_GROUP:
        attributes(child[1], true, indent);
        visibility(ast->attr);
        text("const ");
        return node(child[0], 0, indent);
    case VORN_AST_MATCH:
        wrapped("match ", child[0], indent);
        text(" {\n");
        match_arms(child[1], indent + 1);
        new_line(indent);
        return character('}');
    case VORN_AST_NAMED_ARG:
        name(child[0], indent);
        text(": ");
        return node(child[1], 0, indent);

    case VORN_AST_METHOD_CALL:
    case VORN_AST_NULLSAFE_METHOD_CALL:
        target(child[0], indent);
        text(ast->kind == VORN_AST_METHOD_CALL ? "->" : "?->");
        member(child[1], indent);
        return arguments(child[2], indent);
    case VORN_AST_STATIC_CALL:
        class_name(child[0], indent);
        text("::");
        member(child[1], indent);
        return arguments(child[2], indent);
    case VORN_AST_CONDITIONAL: return conditional(ast, priority, indent);
    case VORN_AST_TRY: return try_statement(ast, indent);
    case VORN_AST_PROP_GROUP:
        attributes(child[2], true, indent);
        visibility(ast->attr);
        if (ast->attr & VORN_ACC_STATIC) text("static ");
        type_before(child[0], indent);
        return node(child[1], 0, indent);
    case VORN_AST_PROP_ELEM:
        character('$');
        name(child[0], indent);
        return optional(" = ", child[1], 0, indent);
    case VORN_AST_CONST_ELEM: name(child[0], indent); return optional(" = ", child[1], 0, indent);
    case VORN_AST_FOR:
        text("for (");
        node(child[0], 0, indent);
        character(';');
        optional(" ", child[1], 0, indent);
        character(';');
        optional(" ", child[2], 0, indent);
        character(')');
        return block(child[3], indent);
    case VORN_AST_FOREACH:
        text("foreach (");
        node(child[0], 0, indent);
        text(" as ");
        if (child[2]) {
            node(child[2], 0, indent);
            text(" => ");
        }
        node(child[1], 0, indent);
        character(')');
        return block(child[3], indent);
    case VORN_AST_PARAM: return parameter(ast, indent);
    }
}

} // namespace

vorn_string* vorn_ast_export(const char* prefix, vorn_ast* ast, const char* suffix)
{
    exporter exporter = {};
    exporter.text(prefix);
    exporter.node(ast, 0, 0);
    exporter.text(suffix);
    return smart_str_extract(&exporter.out);
}
