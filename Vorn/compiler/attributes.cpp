/* Attributes in source code: their arguments, and whether the ones that the engine knows may stand where they do. */
#include "Vorn/compiler/attributes.h"

#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"
#include "Vorn/compiler/compile.h"

namespace {

void compile_arguments(vorn_attribute* attribute, vorn_ast_list* args)
{
    bool named = false;
    for (uint32_t i = 0; i < args->children; i++) {
        vorn_ast** value = &args->child[i];
        if ((*value)->kind == VORN_AST_UNPACK) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use unpacking in attribute argument list");
        if ((*value)->kind == VORN_AST_NAMED_ARG) {
            vorn_string* name = vorn_ast_get_str((*value)->child[0]);
            for (uint32_t j = 0; j < i; j++)
                if (attribute->args[j].name && vorn_string_equals(attribute->args[j].name, name))
                    vorn_error_noreturn(E_COMPILE_ERROR, "Duplicate named parameter $%s", name->val);
            attribute->args[i].name = vorn_string_hold(name);
            value = &(*value)->child[1];
            named = true;
        } else if (named) {
            vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use positional argument after named argument");
        }
        vorn_const_expr_to_qval(&attribute->args[i].value, value);
    }
}

void validate(vorn_array* attributes, vorn_attribute* attribute, uint32_t target)
{
    vorn_internal_attribute* known = vorn_internal_attribute_get(attribute->lcname);
    if (!known) return;
    if (!(known->flags & target))
        vorn_error_noreturn(E_ERROR, "Attribute \"%s\" cannot target %s (allowed targets: %s)", attribute->name->val,
            vorn_get_attribute_target_names(target)->val, vorn_get_attribute_target_names(known->flags)->val);
    if (!(known->flags & VORN_ATTRIBUTE_IS_REPEATABLE) && vorn_is_attribute_repeated(attributes, attribute))
        vorn_error_noreturn(E_ERROR, "Attribute \"%s\" must not be repeated", attribute->name->val);
    if (known->validator) known->validator(attribute, target, compiler_globals.active_class_entry);
}

} // namespace

void vorn_compile_attributes(vorn_array** attributes, vorn_ast* ast, uint32_t offset, uint32_t target)
{
    uint32_t flags = compiler_globals.active_op_array->fn_flags & VORN_FN_STRICT_TYPES ? VORN_ATTRIBUTE_STRICT_TYPES : 0;
    for (vorn_ast* group : vorn_ast_list_children(ast)) {
        for (vorn_ast* element : vorn_ast_list_children(group)) {
            vorn_ast_list* args = element->child[1] ? vorn_ast_get_list(element->child[1]) : nullptr;
            vorn_string* name = vorn_resolve_class_name_ast(element->child[0]);
            vorn_attribute* attribute = vorn_add_attribute(attributes, name, args ? args->children : 0, flags, offset, element->lineno);
            vorn_string_release(name);
            if (args) compile_arguments(attribute, args);
        }
    }
    if (!*attributes) return;
    for (vorn_element bucket : elements(*attributes)) {
        auto* attribute = static_cast<vorn_attribute*>(bucket.val.ptr);
        if (attribute->offset == offset) validate(*attributes, attribute, target);
    }
}
