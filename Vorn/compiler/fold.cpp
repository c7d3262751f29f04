/* What is settled while compiling: magic constants, known constants, class names, and which function a call will reach.

   The try functions fill `result` and return true, or leave it alone and return false; the caller then emits code. */
#include <unistd.h>

#include "Vorn/base/convert.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/operators.h"
#include "Vorn/base/owned.h"
#include "Vorn/base/property_names.h"
#include "Vorn/compiler/compile.h"
#include "Vorn/compiler/services.h"

namespace {

using compiling::has_option;

void set_name(qval* result, vorn_string* name)
{
    if (name)
        qval_set_string(result, vorn_string_hold(name));
    else
        qval_set_empty_string(result);
}

/// self and parent mean one class here: not in a closure, which can be bound elsewhere, nor in a trait, which is copied elsewhere.
vorn_class_entry* fixed_scope()
{
    vorn_class_entry* ce = compiler_globals.active_class_entry;
    const vorn_op_array* function = compiler_globals.active_op_array;
    return ce && !(ce->ce_flags & VORN_CLASS_TRAIT) && !(function && function->fn_flags & VORN_FN_CLOSURE) ? ce : nullptr;
}

void set_directory(qval* result)
{
    const vorn_string* file = compiler_globals.compiled_filename;
    vorn_string* directory = vorn_string_init(file->val, file->len, false);
    directory->len = vorn_dirname(directory->val, directory->len);
    char current[4096];
    if (vorn_string_equals_literal(directory, ".") && getcwd(current, sizeof current)) {
        vorn_string_release(directory);
        directory = vorn_string_from_text(current);
    }
    qval_set_string(result, directory);
}

/// A default inside a class that a function declares belongs to no function.
void set_method_name(qval* result)
{
    const vorn_op_array* function = compiler_globals.active_op_array;
    const vorn_class_entry* ce = compiler_globals.active_class_entry;
    if (!function || !function->function_name)
        qval_set_empty_string(result);
    else if (!ce || function->fn_flags & VORN_FN_CLOSURE)
        set_name(result, function->function_name);
    else if (function->scope == ce)
        qval_set_string(result, vorn_create_member_string(ce->name, function->function_name));
    else
        qval_set_empty_string(result);
}

/// Constants of modules never change; those of scripts may differ when a cached script runs again.
bool may_substitute(const vorn_constant* constant)
{
    uint32_t flags = vorn_constant_get_flags(constant);
    if (flags & VORN_CONSTANT_DEPRECATED) return false;
    if (flags & VORN_CONSTANT_PERSISTENT && !has_option(VORN_COMPILE_NO_PERSISTENT_CONSTANT_SUBSTITUTION)
        && !(flags & VORN_CONSTANT_NOT_IN_FILE_CACHE && has_option(VORN_COMPILE_WITH_FILE_CACHE)))
        return true;
    return constant->value.type <= QVAL_TYPE_ARRAY && !has_option(VORN_COMPILE_NO_CONSTANT_SUBSTITUTION);
}

vorn_class_entry* parent_while_compiling(const vorn_class_entry* ce)
{
    if (!ce->parent || ce->ce_flags & VORN_CLASS_RESOLVED_PARENT) return ce->parent;
    return static_cast<vorn_class_entry*>(vorn_hash_find_ptr_lc(compiler_globals.class_table, ce->parent_name));
}

bool is_accessible(const vorn_class_constant* constant, const vorn_class_entry* scope)
{
    uint32_t flags = constant->value.access_flags;
    if (flags & VORN_ACC_PUBLIC) return true;
    if (flags & VORN_ACC_PRIVATE) return constant->ce == scope;
    for (const vorn_class_entry* ce = constant->ce; ce; ce = parent_while_compiling(ce))
        if (ce == scope) return true;
    return false;
}

vorn_class_entry* class_of_constant(vorn_string* class_name)
{
    vorn_class_entry* active = compiler_globals.active_class_entry;
    uint32_t fetch_type = vorn_get_class_fetch_type(class_name);
    if (fetch_type == VORN_LOOKUP_SELF) return fixed_scope();
    if (fetch_type != VORN_LOOKUP_DEFAULT) return nullptr;
    if (active && vorn_string_equals_ci(class_name, active->name)) return active;
    if (has_option(VORN_COMPILE_NO_CONSTANT_SUBSTITUTION)) return nullptr;
    return static_cast<vorn_class_entry*>(vorn_hash_find_ptr_lc(compiler_globals.class_table, class_name));
}

/// The value of the only argument; null when there are others or it has to be computed.
qval* single_constant_argument(vorn_ast_list* args)
{
    return args->children == 1 && args->child[0]->kind == VORN_AST_QVAL ? vorn_ast_get_qval(args->child[0]) : nullptr;
}

} // namespace

bool vorn_try_ct_eval_magic_const(qval* result, uint32_t magic, uint32_t lineno)
{
    const vorn_op_array* function = compiler_globals.active_op_array;
    vorn_class_entry* ce = compiler_globals.active_class_entry;
    bool in_trait = ce && ce->ce_flags & VORN_CLASS_TRAIT;
    switch (magic) {
    case VORN_MAGIC_LINE: qval_set_int(result, lineno); break;
    case VORN_MAGIC_FILE: set_name(result, compiler_globals.compiled_filename); break;
    case VORN_MAGIC_DIR: set_directory(result); break;
    case VORN_MAGIC_CLASS:
        if (in_trait) return false;
        set_name(result, ce ? ce->name : nullptr);
        break;
    case VORN_MAGIC_TRAIT: set_name(result, in_trait ? ce->name : nullptr); break;
    case VORN_MAGIC_METHOD: set_method_name(result); break;
    case VORN_MAGIC_FUNCTION: set_name(result, function ? function->function_name : nullptr); break;
    case VORN_MAGIC_NAMESPACE: set_name(result, compiler_globals.file_context.current_namespace); break;
    default: return false;
    }
    return true;
}

bool vorn_try_ct_eval_const(qval* result, vorn_string* name, bool is_fully_qualified)
{
    auto* constant = static_cast<vorn_constant*>(vorn_hash_find_ptr(executor_globals.constants_table, name));
    if (!constant || !may_substitute(constant)) {
        const char* backslash = is_fully_qualified ? nullptr : static_cast<const char*>(memrchr(name->val, '\\', name->len));
        const char* own_name = backslash ? backslash + 1 : name->val;
        constant = _vorn_get_special_const(own_name, name->val + name->len - own_name);
        if (!constant) return false;
    }
    qval_copy_or_duplicate(result, &constant->value);
    return true;
}

bool vorn_try_ct_eval_class_const(qval* result, vorn_string* class_name, vorn_string* name)
{
    vorn_class_entry* ce = class_of_constant(class_name);
    if (!ce || has_option(VORN_COMPILE_NO_PERSISTENT_CONSTANT_SUBSTITUTION)) return false;
    auto* constant = static_cast<vorn_class_constant*>(vorn_hash_find_ptr(&ce->constants_table, name));
    if (!constant || constant->value.type > QVAL_TYPE_ARRAY || !is_accessible(constant, compiler_globals.active_class_entry)) return false;
    qval_copy_or_duplicate(result, &constant->value);
    return true;
}

bool vorn_try_compile_const_expr_resolve_class_name(qval* result, vorn_ast* class_ast)
{
    if (class_ast->kind != VORN_AST_QVAL) return false;
    uint32_t fetch_type = vorn_ast_get_qval(class_ast)->type == QVAL_TYPE_STRING ? vorn_get_class_fetch_type_ast(class_ast) : 0u;
    vorn_ensure_valid_class_fetch_type(fetch_type);
    switch (fetch_type) {
    case VORN_LOOKUP_DEFAULT: qval_set_string(result, vorn_resolve_class_name_ast(class_ast)); return true;
    case VORN_LOOKUP_SELF:
        if (!fixed_scope()) return false;
        set_name(result, fixed_scope()->name);
        return true;
    case VORN_LOOKUP_PARENT:
        if (!fixed_scope() || !fixed_scope()->parent_name) return false;
        set_name(result, fixed_scope()->parent_name);
        return true;
    default: return false;
    }
}

bool vorn_is_valid_default_value(uint32_t type_mask, qval* value)
{
    if (type_mask & 1u << value->type) return true;
    if (type_mask & VORN_TYPE_MAY_BE_DOUBLE && value->type == QVAL_TYPE_LONG) {
        qval_set_double(value, static_cast<double>(value->lval));
        return true;
    }
    return type_mask & VORN_TYPE_MAY_BE_ITERABLE && value->type == QVAL_TYPE_ARRAY;
}

// --- Calls

bool vorn_compile_function_name(znode* result, vorn_ast* name_ast)
{
    bool is_fully_qualified;
    emit::set_constant_string(result, vorn_resolve_function_name(vorn_ast_get_str(name_ast), name_ast->attr, &is_fully_qualified));
    return !is_fully_qualified && compiler_globals.file_context.current_namespace;
}

vorn_function* vorn_lookup_bindable_function(vorn_string* lc_name)
{
    auto* function = static_cast<vorn_function*>(vorn_hash_find_ptr(compiler_globals.function_table, lc_name));
    if (!function) return nullptr;
    if (function->type == VORN_INTERNAL_FUNCTION) return has_option(VORN_COMPILE_IGNORE_INTERNAL_FUNCTIONS) ? nullptr : function;
    // What is still to be compiled says nothing about its parameters yet; a function knows its own when its body begins.
    bool is_known = function->common.fn_flags & VORN_FN_DONE || &function->op_array == compiler_globals.active_op_array;
    if (!is_known || has_option(VORN_COMPILE_IGNORE_USER_FUNCTIONS)) return nullptr;
    if (has_option(VORN_COMPILE_IGNORE_OTHER_FILES) && function->op_array.filename != compiler_globals.active_op_array->filename) return nullptr;
    return function;
}

int vorn_try_compile_ct_bound_init_user_func(vorn_ast* name_ast, uint32_t num_args)
{
    if (name_ast->kind != VORN_AST_QVAL || vorn_ast_get_qval(name_ast)->type != QVAL_TYPE_STRING) return -1;
    vorn_string* lc_name = vorn_string_tolower(vorn_ast_get_str(name_ast));
    const vorn_function* function = vorn_lookup_bindable_function(lc_name);
    if (!function) {
        vorn_string_release(lc_name);
        return -1;
    }
    znode name;
    emit::set_constant_string(&name, lc_name);
    vorn_op* opline = vorn_emit_op(nullptr, VORN_INIT_FCALL, nullptr, &name);
    opline->extended_value = num_args;
    opline->op1.num = emit::frame_size(num_args, function);
    opline->result.num = emit::cache_slots(1);
    return 0;
}

uint8_t vorn_get_call_op(const vorn_op* init_op, const vorn_function* function)
{
    bool own_loop = vorn_execute_ex == execute_ex;
    if (!function) {
        bool by_name = init_op->opcode == VORN_INIT_FCALL_BY_NAME || init_op->opcode == VORN_INIT_NS_FCALL_BY_NAME;
        return by_name && own_loop && !vorn_execute_internal ? VORN_DO_FCALL_BY_NAME : VORN_DO_FCALL;
    }
    uint32_t flags = function->common.fn_flags;
    if (function->type == VORN_INTERNAL_FUNCTION && !has_option(VORN_COMPILE_IGNORE_INTERNAL_FUNCTIONS)) {
        if (init_op->opcode != VORN_INIT_FCALL || vorn_execute_internal) return VORN_DO_FCALL;
        return flags & (VORN_FN_DEPRECATED | VORN_ACC_ABSTRACT) ? VORN_DO_FCALL_BY_NAME : VORN_DO_ICALL;
    }
    if (function->type == VORN_INTERNAL_FUNCTION) return VORN_DO_FCALL;
    return own_loop && !has_option(VORN_COMPILE_IGNORE_USER_FUNCTIONS) && !(flags & VORN_ACC_ABSTRACT) ? VORN_DO_UCALL : VORN_DO_FCALL;
}

// --- Built-in functions of constant arguments: 0, or -1 when the call must be compiled

int vorn_compile_func_defined(znode* result, vorn_ast_list* args)
{
    qval* argument = single_constant_argument(args);
    if (!argument) return -1;
    string_ref name(qval_get_string(argument));
    if (name.view().find_first_of("\\:") != std::string_view::npos || name.view() == "__COMPILER_HALT_OFFSET__") return -1;
    if (vorn_try_ct_eval_const(&result->u.constant, name, false)) {
        qval_release_plain(&result->u.constant);
        result->op_type = VORN_OPERAND_CONST;
        qval_set_bool(&result->u.constant, true);
        return 0;
    }
    znode name_node;
    emit::set_constant_string(&name_node, name.give_away());
    vorn_emit_op_tmp(result, VORN_DEFINED, &name_node, nullptr)->extended_value = emit::cache_slots(1);
    return 0;
}

int vorn_compile_func_chr(znode* result, vorn_ast_list* args)
{
    qval* argument = single_constant_argument(args);
    if (!argument || argument->type != QVAL_TYPE_LONG) return -1;
    emit::set_constant_string(result, vorn_one_char_string[argument->lval & 0xFF]);
    return 0;
}

int vorn_compile_func_ord(znode* result, vorn_ast_list* args)
{
    qval* argument = single_constant_argument(args);
    if (!argument || argument->type != QVAL_TYPE_STRING) return -1;
    result->op_type = VORN_OPERAND_CONST;
    qval_set_int(&result->u.constant, static_cast<unsigned char>(argument->str->val[0]));
    return 0;
}
