/* Modifiers, signs of numbers and the encoding of the file, as the parser comes across them. */
#include "Vorn/language/grammar_checks.h"

#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/operators.h"
#include "Vorn/base/services.h"
#include "Vorn/language/multibyte.h"
#include "Vorn/language/scanner.h"

namespace {

uint32_t refuse(const char* message)
{
    vorn_throw_exception(vorn_ce_compile_error, message, 0);
    return 0;
}

/// Reads the rest of the file in another encoding.
void use_encoding(vorn_string* name)
{
    const vorn_encoding* encoding = vorn_multibyte_fetch_encoding(name->val);
    if (!encoding) return vorn_error(E_COMPILE_WARNING, "Unsupported encoding [%s]", name->val);
    vorn_encoding_filter previous_filter = language_scanner_globals.input_filter;
    const vorn_encoding* previous_encoding = language_scanner_globals.script_encoding;
    vorn_multibyte_set_filter(encoding);
    bool filter_changed = previous_filter != language_scanner_globals.input_filter;
    if (filter_changed || (previous_filter && encoding != previous_encoding)) vorn_multibyte_yyinput_again(previous_filter, previous_encoding);
}

} // namespace

uint32_t vorn_add_class_modifier(uint32_t flags, uint32_t new_flag)
{
    uint32_t both = flags & new_flag, either = flags | new_flag;
    if (both & VORN_CLASS_EXPLICIT_ABSTRACT) return refuse("Multiple abstract modifiers are not allowed");
    if (both & VORN_CLASS_FINAL) return refuse("Multiple final modifiers are not allowed");
    if (either & VORN_CLASS_EXPLICIT_ABSTRACT && either & VORN_CLASS_FINAL) return refuse("Cannot use the final modifier on an abstract class");
    return either;
}

uint32_t vorn_add_member_modifier(uint32_t flags, uint32_t new_flag)
{
    uint32_t both = flags & new_flag, either = flags | new_flag;
    if (flags & VORN_ACC_VISIBILITY && new_flag & VORN_ACC_VISIBILITY) return refuse("Multiple access type modifiers are not allowed");
    if (both & VORN_ACC_ABSTRACT) return refuse("Multiple abstract modifiers are not allowed");
    if (both & VORN_ACC_STATIC) return refuse("Multiple static modifiers are not allowed");
    if (both & VORN_ACC_FINAL) return refuse("Multiple final modifiers are not allowed");
    if (either & VORN_ACC_ABSTRACT && either & VORN_ACC_FINAL) return refuse("Cannot use the final modifier on an abstract class member");
    return either;
}

void vorn_negate_num_string(qval* value)
{
    if (value->type == QVAL_TYPE_LONG && value->lval != 0) {
        value->lval = -value->lval;
    } else if (value->type == QVAL_TYPE_LONG) {
        qval_set_bytes(value, "-0", 2);
    } else {
        vorn_string* number = value->str;
        qval_set_string(value, vorn_string_concat2("-", 1, number->val, number->len));
        vorn_string_release(number);
    }
}

bool vorn_handle_encoding_declaration(vorn_ast* ast)
{
    for (vorn_ast* directive : vorn_ast_list_children(ast)) {
        if (!vorn_string_equals_literal_ci(vorn_ast_get_str(directive->child[0]), "encoding")) continue;
        if (directive->child[1]->kind != VORN_AST_QVAL) {
            vorn_throw_exception(vorn_ce_compile_error, "Encoding must be a literal", 0);
            return false;
        }
        if (!compiler_globals.multibyte) {
            vorn_error(E_COMPILE_WARNING, "declare(encoding=...) ignored because Vorn multibyte feature is turned off by settings");
            continue;
        }
        vorn_string* name = qval_get_string(vorn_ast_get_qval(directive->child[1]));
        use_encoding(name);
        vorn_string_release(name);
    }
    return true;
}
