/* Classes, interfaces, traits and anonymous classes: their entries and members, and when they get their name.

   A class is bound while compiling when nothing about it has to wait: it stands at top level, implements no interface, uses no trait,
   and its parent is known. Every other class is declared by an instruction. Parent, interfaces and traits stay names until linking. */
#include <stdio.h>

#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/operators.h"
#include "Vorn/base/smart_str.h"
#include "Vorn/compiler/attributes.h"
#include "Vorn/compiler/compile.h"
#include "Vorn/compiler/release.h"
#include "Vorn/compiler/services.h"
#include "Vorn/compiler/types.h"
#include "Vorn/language/source.h"

namespace {

using compiling::has_option;

vorn_class_name resolve_pair(vorn_ast* ast, const char* what)
{
    vorn_string* name = vorn_new_interned_string(vorn_resolve_const_class_name_reference(ast, what));
    return { name, vorn_new_interned_string(vorn_string_tolower(name)) };
}

vorn_string* held_text(vorn_ast* ast) { return ast ? vorn_string_hold(vorn_ast_get_str(ast)) : nullptr; }

// --- Names

vorn_string* anonymous_class_name(vorn_ast_decl* decl)
{
    vorn_ast *parent = decl->child[0], *interfaces = decl->child[1];
    vorn_string* prefix = parent ? vorn_resolve_const_class_name_reference(parent, "class name")
        : interfaces             ? vorn_resolve_const_class_name_reference(vorn_ast_get_list(interfaces)->child[0], "interface name")
                                 : vorn_string_from_text("class");
    char place[40];
    snprintf(place, sizeof place, ":%u$%x", decl->start_lineno, compiler_globals.runtime_key_counter++);
    smart_str name = {};
    smart_str_append(&name, prefix);
    smart_str_appends(&name, "@anonymous");
    smart_str_appendc(&name, '\0');
    smart_str_append(&name, compiler_globals.compiled_filename);
    smart_str_appends(&name, place);
    vorn_string_release(prefix);
    return vorn_new_interned_string(smart_str_extract(&name));
}

vorn_class_name name_anonymous_class(vorn_ast_decl* decl)
{
    for (;;) {
        vorn_string* name = anonymous_class_name(decl);
        vorn_string* lc_name = vorn_new_interned_string(vorn_string_tolower(name));
        if (!vorn_hash_exists(compiler_globals.class_table, lc_name)) return { name, lc_name };
        vorn_string_release(name);
        vorn_string_release(lc_name);
    }
}

vorn_class_name name_class(vorn_ast_decl* decl)
{
    if (compiler_globals.active_class_entry) vorn_error_noreturn(E_COMPILE_ERROR, "Class declarations may not be nested");
    vorn_check_reserved_class_name(decl->name);
    vorn_string* name = vorn_new_interned_string(vorn_prefix_with_ns(decl->name));
    vorn_string* lc_name = vorn_new_interned_string(vorn_string_tolower(name));
    const vorn_array* imports = compiler_globals.file_context.imports;
    auto* import = imports ? static_cast<vorn_string*>(vorn_hash_find_ptr_lc(imports, decl->name)) : nullptr;
    if (import && !vorn_string_equals_ci(lc_name, import))
        vorn_error_noreturn(E_COMPILE_ERROR, "Cannot declare class %s because the name is already in use", name->val);
    vorn_register_seen_symbol(lc_name, VORN_SYMBOL_CLASS);
    return { name, lc_name };
}

// --- Binding

bool may_extend_now(const vorn_class_entry* parent, const vorn_class_entry* ce)
{
    if (parent->type == VORN_INTERNAL_CLASS) return !has_option(VORN_COMPILE_IGNORE_INTERNAL_CLASSES);
    return !has_option(VORN_COMPILE_IGNORE_OTHER_FILES) || parent->info.user.filename == ce->info.user.filename;
}

bool extend_now(vorn_class_entry* ce, vorn_string* lc_name, const vorn_ast_decl* decl)
{
    vorn_class_entry* parent = vorn_lookup_class_ex(ce->parent_name, nullptr, VORN_LOOKUP_NO_AUTOLOAD);
    if (!parent || !may_extend_now(parent, ce)) return false;
    compiler_globals.compiled_lineno = decl->end_lineno;
    // Early binding gives the interface back by itself.
    bool is_stringable = ce->num_interfaces;
    release_interface_names(ce);
    if (vorn_try_early_binding(ce, parent, lc_name, nullptr)) return true;
    if (is_stringable) vorn_add_stringable_interface(ce);
    return false;
}

bool bind_now(vorn_class_entry* ce, vorn_string* lc_name, const vorn_ast_decl* decl)
{
    // Being Stringable because of a __toString is nothing to wait for: only interfaces that the declaration names are.
    if (decl->child[1] || ce->num_traits || has_option(VORN_COMPILE_WITHOUT_BINDING)) return false;
    if (ce->parent_name) return extend_now(ce, lc_name, decl);
    if (!vorn_hash_add_ptr(compiler_globals.class_table, lc_name, ce)) return false;
    if (ce->num_interfaces) return vorn_do_link_class(ce, nullptr);
    vorn_build_property_slot_table(ce);
    ce->ce_flags |= VORN_CLASS_LINKED;
    return true;
}

void declare_when_reached(znode* result, vorn_class_entry* ce, vorn_string* lc_name, const vorn_ast_decl* decl, bool toplevel)
{
    znode name, parent;
    emit::set_constant_string(&name, vorn_string_hold(lc_name));
    if (ce->parent_name) emit::set_constant_string(&parent, vorn_string_tolower(ce->parent_name));
    const znode* parent_operand = ce->parent_name ? &parent : nullptr;

    if (ce->ce_flags & VORN_CLASS_ANONYMOUS) {
        vorn_emit_op(result, VORN_DECLARE_ANON_CLASS, &name, parent_operand)->extended_value = emit::cache_slots(1);
        if (!vorn_hash_add_ptr(compiler_globals.class_table, lc_name, ce))
            vorn_error_noreturn(E_ERROR, "Runtime definition key collision for %s. This is a bug", ce->name->val);
        return;
    }

    // The key must be the literal right behind the name.
    uint32_t name_literal = vorn_add_literal(&name.u.constant);
    vorn_string* key = vorn_build_runtime_definition_key(lc_name, decl->start_lineno);
    while (!vorn_hash_add_ptr(compiler_globals.class_table, key, ce)) {
        vorn_string_release(key);
        key = vorn_build_runtime_definition_key(lc_name, decl->start_lineno);
    }
    vorn_add_literal_string(key);
    vorn_op* opline = vorn_emit_op(nullptr, VORN_DECLARE_CLASS, nullptr, parent_operand);
    opline->op1_type = VORN_OPERAND_CONST;
    opline->op1.constant = name_literal;
    if (toplevel && ce->parent_name && has_option(VORN_COMPILE_DELAYED_BINDING) && !ce->num_interfaces && !ce->num_traits) {
        compiler_globals.active_op_array->fn_flags |= VORN_FN_EARLY_BINDING;
        opline->opcode = VORN_DECLARE_CLASS_DELAYED;
        opline->extended_value = emit::cache_slots(1);
        opline->result.opline_num = static_cast<uint32_t>(-1);
    }
}

// --- Members

[[noreturn]] void refuse_member(const char* format, const vorn_class_entry* ce, const vorn_string* name)
{
    vorn_error_noreturn(E_COMPILE_ERROR, format, ce->name->val, name->val);
}

vorn_type compile_property_type(vorn_ast* ast, const vorn_class_entry* ce, const vorn_string* name)
{
    if (!ast) return {};
    vorn_type type = vorn_compile_typename(ast, false, true);
    if (type.type_mask & (VORN_TYPE_MAY_BE_VOID | VORN_TYPE_MAY_BE_CALLABLE))
        vorn_error_noreturn(E_COMPILE_ERROR, "Property %s::$%s cannot have type %s", ce->name->val, name->val, vorn_type_to_string(type)->val);
    return type;
}

void check_property_default(vorn_type type, qval* value, const vorn_class_entry* ce, const vorn_string* name)
{
    if (!vorn_type_is_set(type) || value->type == QVAL_TYPE_CONSTANT_AST || vorn_is_valid_default_value(type.type_mask, value)) return;
    const vorn_string* text = vorn_type_to_string(type);
    if (value->type == QVAL_TYPE_NULL) {
        type.type_mask |= VORN_TYPE_MAY_BE_NULL;
        vorn_error_noreturn(E_COMPILE_ERROR,
            "Default value for property of type %s may not be null. Use the nullable type %s to allow null default value", text->val,
            vorn_type_to_string(type)->val);
    }
    vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use %s as default value for property %s::$%s of type %s", vorn_get_type_by_const(value->type),
        ce->name->val, name->val, text->val);
}

// --- Traits

vorn_trait_method_reference compile_method_reference(vorn_ast* ast)
{
    vorn_ast *class_ast = ast->child[0], *method_ast = ast->child[1];
    return { held_text(method_ast), class_ast ? vorn_resolve_const_class_name_reference(class_ast, "trait name") : nullptr };
}

void compile_trait_precedence(vorn_class_entry* ce, vorn_ast* ast)
{
    vorn_ast_list* excluded = vorn_ast_get_list(ast->child[1]);
    auto* precedence = static_cast<vorn_trait_precedence*>(_emalloc(sizeof(vorn_trait_precedence) + excluded->children * sizeof(vorn_string*)));
    precedence->trait_method = compile_method_reference(ast->child[0]);
    precedence->num_excludes = excluded->children;
    for (uint32_t i = 0; i < excluded->children; i++)
        precedence->exclude_class_names[i] = vorn_resolve_const_class_name_reference(excluded->child[i], "trait name");
    vorn_add_to_null_terminated_list(reinterpret_cast<void***>(&ce->trait_precedences), precedence);
}

void compile_trait_alias(vorn_class_entry* ce, vorn_ast* ast)
{
    vorn_check_invalid_modifier(ast->attr, "method");
    auto* alias = static_cast<vorn_trait_alias*>(_emalloc(sizeof(vorn_trait_alias)));
    *alias = { compile_method_reference(ast->child[0]), held_text(ast->child[1]), ast->attr };
    vorn_add_to_null_terminated_list(reinterpret_cast<void***>(&ce->trait_aliases), alias);
}

} // namespace

void vorn_add_to_null_terminated_list(void*** list, void* item)
{
    size_t count = 0;
    while (*list && (*list)[count]) count++;
    *list = static_cast<void**>(_erealloc(*list, (count + 2) * sizeof(void*)));
    (*list)[count] = item;
    (*list)[count + 1] = nullptr;
}

void vorn_add_stringable_interface(vorn_class_entry* ce)
{
    for (uint32_t i = 0; i < ce->num_interfaces; i++)
        if (vorn_string_equals_literal(ce->interface_names[i].lc_name, "stringable")) return;
    ce->interface_names = static_cast<vorn_class_name*>(_erealloc(ce->interface_names, (ce->num_interfaces + 1) * sizeof(vorn_class_name)));
    ce->interface_names[ce->num_interfaces++]
        = { vorn_string_init_interned(VORN_LITERAL("Stringable"), false), vorn_string_init_interned(VORN_LITERAL("stringable"), false) };
}

void vorn_compile_implements(vorn_ast* ast)
{
    vorn_class_entry* ce = compiler_globals.active_class_entry;
    vorn_ast_list* list = vorn_ast_get_list(ast);
    ce->interface_names = static_cast<vorn_class_name*>(_emalloc(list->children * sizeof(vorn_class_name)));
    for (vorn_ast* name : vorn_ast_list_children(ast)) ce->interface_names[ce->num_interfaces++] = resolve_pair(name, "interface name");
}

void vorn_compile_use_trait(vorn_ast* ast)
{
    vorn_class_entry* ce = compiler_globals.active_class_entry;
    vorn_ast_list* traits = vorn_ast_get_list(ast->child[0]);
    ce->trait_names = static_cast<vorn_class_name*>(_erealloc(ce->trait_names, (ce->num_traits + traits->children) * sizeof(vorn_class_name)));
    for (vorn_ast* name : vorn_ast_list_children(ast->child[0])) {
        if (ce->ce_flags & VORN_CLASS_INTERFACE)
            vorn_error_noreturn(
                E_COMPILE_ERROR, "Cannot use traits inside of interfaces. %s is used in %s", vorn_ast_get_str(name)->val, ce->name->val);
        ce->trait_names[ce->num_traits++] = resolve_pair(name, "trait name");
    }
    if (!ast->child[1]) return;
    for (vorn_ast* rule : vorn_ast_list_children(ast->child[1])) {
        if (rule->kind == VORN_AST_TRAIT_PRECEDENCE)
            compile_trait_precedence(ce, rule);
        else
            compile_trait_alias(ce, rule);
    }
}

void vorn_compile_prop_decl(vorn_ast* ast, vorn_ast* type_ast, uint32_t flags, vorn_ast* attributes)
{
    vorn_class_entry* ce = compiler_globals.active_class_entry;
    if (ce->ce_flags & VORN_CLASS_INTERFACE) vorn_error_noreturn(E_COMPILE_ERROR, "Interfaces may not include member variables");
    if (flags & VORN_ACC_ABSTRACT) vorn_error_noreturn(E_COMPILE_ERROR, "Properties cannot be declared abstract");
    for (vorn_ast* element : vorn_ast_list_children(ast)) {
        vorn_string* name = compiling::intern_name(element->child[0]);
        vorn_type type = compile_property_type(type_ast, ce, name);
        if (flags & VORN_ACC_FINAL)
            refuse_member("Cannot declare property %s::$%s final, the final modifier is allowed only for methods and classes", ce, name);
        if (vorn_hash_exists(&ce->properties_info, name)) refuse_member("Cannot redeclare %s::$%s", ce, name);

        qval value;
        if (element->child[1]) {
            vorn_const_expr_to_qval(&value, &element->child[1]);
            check_property_default(type, &value, ce, name);
        } else if (vorn_type_is_set(type)) {
            qval_set_undef(&value);
        } else {
            qval_set_null(&value);
        }
        vorn_property_info* info = vorn_declare_typed_property(ce, name, &value, flags, held_text(element->child[2]), type);
        if (attributes) vorn_compile_attributes(&info->attributes, attributes, 0, VORN_ATTRIBUTE_TARGET_PROPERTY);
    }
}

void vorn_compile_prop_group(vorn_ast* ast) { vorn_compile_prop_decl(ast->child[1], ast->child[0], ast->attr, ast->child[2]); }

void vorn_compile_class_const_decl(vorn_ast* ast, uint32_t flags, vorn_ast* attributes)
{
    vorn_class_entry* ce = compiler_globals.active_class_entry;
    if (ce->ce_flags & VORN_CLASS_TRAIT) vorn_error_noreturn(E_COMPILE_ERROR, "Traits cannot have constants");
    for (vorn_ast* element : vorn_ast_list_children(ast)) {
        vorn_string* name = compiling::intern_name(element->child[0]);
        vorn_check_invalid_modifier(flags, "constant");
        qval value;
        vorn_const_expr_to_qval(&value, &element->child[1]);
        vorn_class_constant* constant = vorn_declare_class_constant_ex(ce, name, &value, flags, held_text(element->child[2]));
        if (attributes) vorn_compile_attributes(&constant->attributes, attributes, 0, VORN_ATTRIBUTE_TARGET_CLASS_CONSTANT);
    }
}

void vorn_compile_class_const_group(vorn_ast* ast) { vorn_compile_class_const_decl(ast->child[0], ast->attr, ast->child[1]); }

void vorn_compile_class_decl(znode* result, vorn_ast* ast, bool toplevel)
{
    vorn_ast_decl* decl = vorn_ast_get_decl(ast);
    vorn_class_entry* enclosing_class = compiler_globals.active_class_entry;
    vorn_class_name name = decl->flags & VORN_CLASS_ANONYMOUS ? name_anonymous_class(decl) : name_class(decl);

    auto* ce = static_cast<vorn_class_entry*>(vorn_arena_alloc(&compiler_globals.arena, sizeof(vorn_class_entry)));
    *ce = {};
    ce->type = VORN_USER_CLASS;
    ce->name = name.name;
    vorn_initialize_class_data(ce, true);
    if (has_option(VORN_COMPILE_PRELOAD)) {
        ce->ce_flags |= VORN_CLASS_PRELOADED;
        ce->static_members_ptr = static_cast<qval**>(vorn_map_ptr_new());
    }
    ce->ce_flags |= decl->flags;
    ce->info.user = { vorn_string_hold(vorn_get_compiled_filename()), decl->start_lineno, decl->end_lineno,
        decl->doc_comment ? vorn_string_hold(decl->doc_comment) : nullptr };
    if (decl->flags & VORN_CLASS_ANONYMOUS) {
        ce->serialize = vorn_class_serialize_deny;
        ce->unserialize = vorn_class_unserialize_deny;
    }
    if (decl->child[0]) ce->parent_name = vorn_resolve_const_class_name_reference(decl->child[0], "class name");

    compiler_globals.active_class_entry = ce;
    if (decl->child[3]) vorn_compile_attributes(&ce->attributes, decl->child[3], 0, VORN_ATTRIBUTE_TARGET_CLASS);
    if (decl->child[1]) vorn_compile_implements(decl->child[1]);
    vorn_compile_stmt(decl->child[2]);
    compiler_globals.compiled_lineno = decl->start_lineno;
    constexpr uint32_t abstract_kinds = VORN_CLASS_IMPLICIT_ABSTRACT | VORN_CLASS_INTERFACE | VORN_CLASS_TRAIT | VORN_CLASS_EXPLICIT_ABSTRACT;
    if ((ce->ce_flags & abstract_kinds) == VORN_CLASS_IMPLICIT_ABSTRACT) vorn_verify_abstract_class(ce);
    compiler_globals.active_class_entry = enclosing_class;

    if (toplevel) {
        ce->ce_flags |= VORN_CLASS_TOP_LEVEL;
        if (bind_now(ce, name.lc_name, decl)) {
            vorn_string_release(name.lc_name);
            return;
        }
    }
    declare_when_reached(result, ce, name.lc_name, decl, toplevel);
    vorn_string_release(name.lc_name);
}

// --- A file's statements

void vorn_compile_top_stmt(vorn_ast* ast)
{
    if (!ast) return;
    if (ast->kind == VORN_AST_STMT_LIST) {
        for (vorn_ast* statement : vorn_ast_list_children(ast)) vorn_compile_top_stmt(statement);
        return;
    }
    if (ast->kind == VORN_AST_FUNC_DECL || ast->kind == VORN_AST_CLASS) {
        vorn_ast_decl* decl = vorn_ast_get_decl(ast);
        compiler_globals.compiled_lineno = decl->start_lineno;
        if (ast->kind == VORN_AST_FUNC_DECL)
            vorn_compile_func_decl(nullptr, ast, true);
        else
            vorn_compile_class_decl(nullptr, ast, true);
        compiler_globals.compiled_lineno = decl->end_lineno;
    } else {
        vorn_compile_stmt(ast);
    }
    if (ast->kind != VORN_AST_NAMESPACE && ast->kind != VORN_AST_HALT_COMPILER) vorn_verify_namespace();
}
