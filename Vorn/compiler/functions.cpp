/* Functions, methods, closures and arrow functions: their op arrays, parameters and captured variables.

   The body is compiled with the function's own op array and emission context active; the code that declares the function, or makes
   the closure and binds its variables, goes into the enclosing op array before that. Captured variables are addressed by their byte
   position in the table of static variables, so names are only ever added there. */
#include "Vorn/base/errors.h"
#include "Vorn/base/operators.h"
#include "Vorn/base/owned.h"
#include "Vorn/compiler/attributes.h"
#include "Vorn/compiler/auto_globals.h"
#include "Vorn/compiler/compile.h"
#include "Vorn/compiler/release.h"
#include "Vorn/compiler/services.h"
#include "Vorn/compiler/types.h"

namespace {

[[noreturn]] void refuse_method(const char* format, const vorn_class_entry* ce, const vorn_string* name)
{
    vorn_error_noreturn(E_COMPILE_ERROR, format, ce->name->val, name->val);
}

// --- Parameters

/// Cache words that checking a declared type takes: one for each class it names.
uint32_t class_count(vorn_type type)
{
    if (type.type_mask & VORN_TYPE_LIST) return (static_cast<vorn_type_list*>(type.ptr))->num_types;
    return type.type_mask & VORN_TYPE_NAME ? 1 : 0;
}

struct parameter {
    vorn_ast* type;
    vorn_ast** default_value;
    vorn_ast* attributes;
    vorn_ast* doc_comment;
    bool by_reference, variadic;
    uint32_t visibility; // of a promoted one, else 0
    vorn_string* name;

    explicit parameter(vorn_ast* ast)
        : type(ast->child[0])
        , default_value(&ast->child[2])
        , attributes(ast->child[3])
        , doc_comment(ast->child[4])
        , by_reference(ast->attr & VORN_PARAM_REFERENCE)
        , variadic(ast->attr & VORN_PARAM_VARIADIC)
        , visibility(ast->attr & VORN_ACC_VISIBILITY)
        , name(compiling::intern_name(ast->child[1]))
    {
    }
};

void check_promotion(const vorn_op_array* op_array, const parameter& parameter, vorn_type type)
{
    vorn_class_entry* ce = op_array->scope;
    if (!ce || !op_array->function_name || !vorn_is_constructor(op_array->function_name))
        vorn_error_noreturn(E_COMPILE_ERROR, "Cannot declare promoted property outside a constructor");
    if (op_array->fn_flags & VORN_ACC_ABSTRACT || ce->ce_flags & VORN_CLASS_INTERFACE)
        vorn_error_noreturn(E_COMPILE_ERROR, "Cannot declare promoted property in an abstract constructor");
    if (parameter.variadic) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot declare variadic promoted property");
    if (vorn_hash_exists(&ce->properties_info, parameter.name)) refuse_method("Cannot redeclare %s::$%s", ce, parameter.name);
    if (type.type_mask & VORN_TYPE_MAY_BE_CALLABLE)
        vorn_error_noreturn(
            E_COMPILE_ERROR, "Property %s::$%s cannot have type %s", ce->name->val, parameter.name->val, vorn_type_to_string(type)->val);
}

void declare_promoted_property(const vorn_op_array* op_array, const parameter& parameter, vorn_type type)
{
    check_promotion(op_array, parameter, type);
    // The parameter's type dies with the function, the property's with the class.
    if (parameter.type) type = vorn_compile_typename(parameter.type, false, true);
    qval no_default;
    parameter.type ? qval_set_undef(&no_default) : qval_set_null(&no_default);
    vorn_string* doc_comment = parameter.doc_comment ? vorn_string_hold(vorn_ast_get_str(parameter.doc_comment)) : nullptr;
    vorn_property_info* info
        = vorn_declare_typed_property(op_array->scope, parameter.name, &no_default, parameter.visibility | VORN_ACC_PROMOTED, doc_comment, type);
    if (parameter.attributes) vorn_compile_attributes(&info->attributes, parameter.attributes, 0, VORN_ATTRIBUTE_TARGET_PROPERTY);
}

class parameter_compiler {
public:
    parameter_compiler(vorn_op_array* op_array, vorn_arg_info* entries)
        : op_array(op_array)
        , entries(entries)
    {
    }

    void compile(vorn_ast* ast, uint32_t index)
    {
        parameter parameter(ast);
        uint32_t variable = check_name(parameter.name, index);
        if (op_array->fn_flags & VORN_FN_VARIADIC) vorn_error_noreturn(E_COMPILE_ERROR, "Only the last parameter can be variadic");

        znode default_value = { VORN_OPERAND_UNUSED, 0, {} };
        uint8_t opcode = compile_default(parameter, index, &default_value);
        vorn_arg_info* entry = &entries[index];
        *entry = { vorn_string_hold(parameter.name), {}, nullptr };
        if (parameter.attributes) vorn_compile_attributes(&op_array->attributes, parameter.attributes, index + 1, VORN_ATTRIBUTE_TARGET_PARAMETER);
        if (parameter.type) compile_type(parameter, entry, &default_value);

        vorn_op* opline = vorn_emit_op(nullptr, opcode, nullptr, opcode == VORN_RECV_INIT ? &default_value : nullptr);
        opline->result_type = VORN_OPERAND_CV;
        opline->result.var = variable;
        opline->op1.num = index + 1;
        if (uint32_t classes = class_count(entry->type)) opline->extended_value = emit::cache_slots(classes);
        if (opcode == VORN_RECV)
            opline->op2.num = parameter.type ? entry->type.type_mask & VORN_TYPE_MASK : static_cast<uint32_t>(VORN_TYPE_MAY_BE_ANY);

        vorn_type type = entry->type;
        if (parameter.by_reference) entry->type.type_mask |= VORN_ARG_BY_REFERENCE;
        if (parameter.variadic) entry->type.type_mask |= VORN_ARG_VARIADIC;
        if (!parameter.visibility) return;
        entry->type.type_mask |= VORN_ARG_PROMOTED;
        declare_promoted_property(op_array, parameter, type);
    }

private:
    vorn_op_array* op_array;
    vorn_arg_info* entries;
    const vorn_string* first_optional = nullptr;

    uint32_t check_name(vorn_string* name, uint32_t index)
    {
        if (vorn_is_auto_global(name)) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot re-assign auto-global variable %s", name->val);
        uint32_t variable = vorn_lookup_cv(name);
        // Parameters come first, so a new name always gets the parameter's own number.
        if (variable != (VORN_FRAME_SLOTS + index) * sizeof(qval)) vorn_error_noreturn(E_COMPILE_ERROR, "Redefinition of parameter $%s", name->val);
        if (vorn_string_equals_literal(name, "this")) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use $this as parameter");
        return variable;
    }

    uint8_t compile_default(const parameter& parameter, uint32_t index, znode* value)
    {
        if (parameter.variadic) {
            op_array->fn_flags |= VORN_FN_VARIADIC;
            if (*parameter.default_value) vorn_error_noreturn(E_COMPILE_ERROR, "Variadic parameter cannot have a default value");
            return VORN_RECV_VARIADIC;
        }
        if (!*parameter.default_value) {
            op_array->required_num_args = index + 1;
            if (first_optional)
                vorn_error(E_DEPRECATED, "Required parameter $%s follows optional parameter $%s", parameter.name->val, first_optional->val);
            return VORN_RECV;
        }
        // Constants are read at each call: reflection wants to see their names, and a cached script may meet other values.
        value->op_type = VORN_OPERAND_CONST;
        {
            uint32_t& options = compiler_globals.compiler_options;
            temporarily in_full(options, options | VORN_COMPILE_NO_CONSTANT_SUBSTITUTION | VORN_COMPILE_NO_PERSISTENT_CONSTANT_SUBSTITUTION);
            vorn_const_expr_to_qval(&value->u.constant, parameter.default_value);
        }
        // `Type $name = null` is the old way to write a nullable parameter, not an optional one.
        if (!first_optional && !(parameter.type && value->u.constant.type == QVAL_TYPE_NULL)) first_optional = parameter.name;
        return VORN_RECV_INIT;
    }

    void compile_type(const parameter& parameter, vorn_arg_info* entry, znode* default_value)
    {
        qval* value = default_value->op_type == VORN_OPERAND_CONST ? &default_value->u.constant : nullptr;
        bool implied_null = value && value->type == QVAL_TYPE_NULL && !parameter.visibility;
        op_array->fn_flags |= VORN_FN_HAS_TYPE_HINTS;
        entry->type = vorn_compile_typename(parameter.type, implied_null, false);
        if (entry->type.type_mask & VORN_TYPE_MAY_BE_VOID) vorn_error_noreturn(E_COMPILE_ERROR, "void cannot be used as a parameter type");
        if (!value || implied_null || value->type == QVAL_TYPE_CONSTANT_AST || vorn_is_valid_default_value(entry->type.type_mask, value)) return;
        vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use %s as default value for parameter $%s of type %s", vorn_get_type_by_const(value->type),
            parameter.name->val, vorn_type_to_string(entry->type)->val);
    }
};

/// The constructor begins by storing its promoted parameters.
void assign_promoted_properties(vorn_op_array* op_array, vorn_ast* params)
{
    uint32_t index = 0;
    for (vorn_ast* ast : vorn_ast_list_children(params)) {
        uint32_t variable = (VORN_FRAME_SLOTS + index++) * sizeof(qval);
        if (!(ast->attr & VORN_ACC_VISIBILITY)) continue;
        op_array->fn_flags |= VORN_FN_USES_THIS;
        znode name, value = { VORN_OPERAND_CV, 0, {} };
        value.u.op.var = variable;
        emit::set_constant_string(&name, vorn_string_hold(vorn_ast_get_str(ast->child[1])));
        uint8_t opcode = ast->attr & VORN_PARAM_REFERENCE ? VORN_ASSIGN_OBJ_REF : VORN_ASSIGN_OBJ;
        vorn_emit_op(nullptr, opcode, nullptr, &name)->extended_value = emit::cache_slots(3);
        vorn_emit_op(nullptr, VORN_OP_DATA, &value, nullptr);
    }
}

// --- Captured variables

uint32_t add_static_slot(vorn_op_array* op_array, vorn_string* name, bool* is_new)
{
    if (!op_array->static_variables) op_array->static_variables = vorn_new_array(1);
    qval* slot = vorn_hash_add_empty_element(op_array->static_variables, name);
    *is_new = slot != nullptr;
    if (!slot) slot = vorn_hash_find(op_array->static_variables, name);
    return reinterpret_cast<char*>(slot) - reinterpret_cast<char*>(op_array->static_variables->buckets);
}

/// In the enclosing function: hands the closure its variable.
void bind_lexical(const znode* closure, vorn_op_array* op_array, vorn_string* name, uint32_t flags)
{
    bool is_new;
    uint32_t slot = add_static_slot(op_array, name, &is_new);
    if (!is_new) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use variable $%s twice", name->val);
    znode variable = { VORN_OPERAND_CV, 0, {} };
    variable.u.op.var = vorn_lookup_cv(name);
    vorn_emit_op(nullptr, VORN_BIND_LEXICAL, closure, &variable)->extended_value = slot | flags;
}

void bind_uses(const znode* closure, vorn_op_array* op_array, vorn_ast* uses)
{
    for (vorn_ast* use : vorn_ast_list_children(uses)) {
        vorn_string* name = compiling::intern_name(use);
        if (vorn_string_equals_literal(name, "this")) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use $this as lexical variable");
        if (vorn_is_auto_global(name)) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use auto-global as lexical variable");
        bind_lexical(closure, op_array, name, use->attr ? VORN_BIND_BY_REFERENCE : 0);
    }
}

/// In the closure itself: takes them out of its static variables.
void receive_static(vorn_string* name, uint32_t flags)
{
    qval null_value;
    qval_set_null(&null_value);
    vorn_emit_static_var(name, &null_value, flags);
}

void receive_uses(const vorn_op_array* op_array, vorn_ast* uses)
{
    uint32_t parameters = op_array->num_args + ((op_array->fn_flags & VORN_FN_VARIADIC) != 0);
    for (vorn_ast* use : vorn_ast_list_children(uses)) {
        vorn_string* name = vorn_ast_get_str(use);
        for (uint32_t i = 0; i < parameters; i++)
            if (vorn_string_equals(op_array->arg_info[i].name, name))
                vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use lexical variable $%s as a parameter name", name->val);
        receive_static(name, use->attr ? VORN_BIND_BY_REFERENCE : 0);
    }
}

void find_uses_of_arrow_function(vorn_closure_info* info, vorn_ast_decl* decl)
{
    *info = {};
    _vorn_hash_init(&info->uses, 8, qval_ptr_dtor, false);
    vorn_find_implicit_binds(info, decl->child[2]);
    for (vorn_ast* param : vorn_ast_list_children(decl->child[0])) vorn_hash_del(&info->uses, vorn_ast_get_str(param->child[1]));
}

// --- Declaring

void check_function_name(vorn_string* unqualified_name, vorn_string* name, vorn_string* lc_name)
{
    const vorn_array* imports = compiler_globals.file_context.imports_function;
    auto* import = imports ? static_cast<vorn_string*>(vorn_hash_find_ptr_lc(imports, unqualified_name)) : nullptr;
    if (import && !vorn_string_equals_ci(lc_name, import))
        vorn_error_noreturn(E_COMPILE_ERROR, "Cannot declare function %s because the name is already in use", name->val);
    if (vorn_string_equals_literal(lc_name, "__autoload"))
        vorn_error_noreturn(E_COMPILE_ERROR, "__autoload() is no longer supported, use vix_autoload_register() instead");
    if (vorn_string_equals_literal_ci(unqualified_name, "assert"))
        vorn_error(E_COMPILE_ERROR, "Defining a custom assert() function is not allowed, as the function has special semantics");
}

/// Enters the function under a key of its own, from which the declaring instruction takes it.
vorn_string* add_runtime_definition(vorn_op_array* op_array, const vorn_string* lc_name, uint32_t lineno)
{
    uint32_t& counter = compiler_globals.runtime_key_counter;
    const auto enter = [&] {
        string_ref key(vorn_build_runtime_definition_key(lc_name, lineno));
        return vorn_hash_add_ptr(compiler_globals.function_table, key, op_array) ? std::move(key) : string_ref();
    };
    // Code that is compiled over and over, such as a loop's eval(), finds the same keys free each time: they are numbered within the source,
    // in a few series, since closures of the last rounds may still be in use.
    vorn_array* seen = &compiler_globals.file_context.seen_symbols;
    const auto number = uint32_t(seen->next_free_key);
    vorn_hash_index_add_empty_element(seen, number);
    const uint32_t next = counter;
    string_ref key;
    for (uint32_t series = 0; series < 4 && !key; series++) {
        counter = number + (series << 24);
        key = enter();
    }
    counter = next + (key ? 1 : 0);
    while (!key) key = enter();
    return key.give_away();
}

void declare_function(znode* result, vorn_op_array* op_array, vorn_ast_decl* decl, bool toplevel)
{
    bool is_closure = op_array->fn_flags & VORN_FN_CLOSURE;
    op_array->function_name = vorn_new_interned_string(vorn_prefix_with_ns(decl->name));
    string_ref lc_name(vorn_new_interned_string(vorn_string_tolower(op_array->function_name)));
    if (is_closure) {
        znode key;
        emit::set_constant_string(&key, add_runtime_definition(op_array, lc_name, decl->start_lineno));
        vorn_emit_op_tmp(result, VORN_DECLARE_LAMBDA_FUNCTION, &key, nullptr)->extended_value = emit::cache_slots(1);
        return;
    }

    check_function_name(decl->name, op_array->function_name, lc_name);
    vorn_register_seen_symbol(lc_name, VORN_SYMBOL_FUNCTION);
    if (toplevel) {
        if (!vorn_hash_add_ptr(compiler_globals.function_table, lc_name, op_array))
            vorn_report_redeclaration(
                op_array->function_name, static_cast<vorn_function*>(vorn_hash_find_ptr(compiler_globals.function_table, lc_name)), true);
        return;
    }
    vorn_string* key = add_runtime_definition(op_array, lc_name, decl->start_lineno);
    znode name;
    emit::set_constant_string(&name, lc_name.give_away());
    vorn_emit_op(nullptr, VORN_DECLARE_FUNCTION, &name, nullptr);
    vorn_add_literal_string(key);
}

vorn_op_array* new_op_array(const vorn_ast_decl* decl)
{
    // Closures go with the code that declares them, everything else stays until the request ends.
    bool is_closure = decl->kind == VORN_AST_CLOSURE || decl->kind == VORN_AST_ARROW_FUNC;
    auto* op_array = static_cast<vorn_op_array*>(
        is_closure ? _emalloc(sizeof(vorn_op_array)) : vorn_arena_alloc(&compiler_globals.arena, sizeof(vorn_op_array)));
    init_op_array(op_array, VORN_USER_FUNCTION, 64);
    if (compiling::has_option(VORN_COMPILE_PRELOAD)) op_array->fn_flags |= VORN_FN_IMMUTABLE;
    if (is_closure && !(op_array->fn_flags & VORN_FN_IMMUTABLE))
        op_array->run_time_cache = const_cast<void**>(shared_cache_slot(op_array));
    else
        vorn_init_function_pointers(op_array);
    op_array->fn_flags |= (compiler_globals.active_op_array->fn_flags & VORN_FN_STRICT_TYPES) | decl->flags;
    op_array->line_start = decl->start_lineno;
    op_array->line_end = decl->end_lineno;
    op_array->doc_comment = hold(decl->doc_comment);
    if (is_closure) op_array->fn_flags |= VORN_FN_CLOSURE;
    return op_array;
}

void compile_body(vorn_op_array* op_array, vorn_ast_decl* decl, vorn_string* lc_method_name, vorn_closure_info* arrow_uses)
{
    vorn_ast *uses = decl->child[1], *return_type = decl->child[3];
    bool returns_string = lc_method_name && vorn_string_equals_literal(lc_method_name, "__tostring");
    vorn_compile_params(decl->child[0], return_type, returns_string ? QVAL_TYPE_STRING : 0);
    if (op_array->fn_flags & VORN_FN_GENERATOR) {
        vorn_mark_function_as_generator();
        vorn_emit_op(nullptr, VORN_GENERATOR_CREATE, nullptr, nullptr);
    }
    if (arrow_uses)
        for (vorn_element bucket : elements(&arrow_uses->uses)) receive_static(bucket.key, VORN_BIND_IMPLICIT);
    else if (uses)
        receive_uses(op_array, uses);
    vorn_compile_stmt(decl->child[2]);

    if (lc_method_name)
        vorn_check_magic_method_implementation(
            compiler_globals.active_class_entry, reinterpret_cast<vorn_function*>(op_array), lc_method_name, E_COMPILE_ERROR);
    compiler_globals.compiled_lineno = decl->end_lineno;
    vorn_emit_ext_stmt();
    vorn_emit_final_return(false);
}

} // namespace

void vorn_set_function_arg_flags(vorn_function* function)
{
    uint32_t modes = 0, count = function->common.num_args;
    auto mode_of = [&](uint32_t index) { return (function->common.arg_info[index].type.type_mask & VORN_ARG_SEND_MODE) >> 24; };
    for (uint32_t i = 0; i < count && i < 12; i++) modes |= mode_of(i) << 2 * i;
    if (function->common.fn_flags & VORN_FN_VARIADIC && mode_of(count))
        for (uint32_t i = count; i < 12; i++) modes |= mode_of(count) << 2 * i;
    for (int i = 0; i < 3; i++) function->common.arg_flags[i] = modes >> 8 * i;
}

void vorn_compile_params(vorn_ast* ast, vorn_ast* return_type_ast, uint32_t fallback_return_type)
{
    vorn_op_array* op_array = compiler_globals.active_op_array;
    uint32_t count = vorn_ast_get_list(ast)->children;
    bool has_return = return_type_ast || fallback_return_type;
    if (count + has_return == 0) return;
    auto* entries = static_cast<vorn_arg_info*>(_ecalloc(count + has_return, sizeof(vorn_arg_info)));
    if (has_return) {
        entries->type = return_type_ast ? vorn_compile_typename(return_type_ast, false, false) : vorn_type{ nullptr, 1u << fallback_return_type };
        if (op_array->fn_flags & VORN_FN_RETURNS_REFERENCE) entries->type.type_mask |= VORN_ARG_BY_REFERENCE;
        op_array->fn_flags |= VORN_FN_HAS_RETURN_TYPE;
        entries++;
    }

    parameter_compiler compiler(op_array, entries);
    for (uint32_t i = 0; i < count; i++) compiler.compile(vorn_ast_get_list(ast)->child[i], i);
    op_array->arg_info = entries;
    op_array->num_args = count - ((op_array->fn_flags & VORN_FN_VARIADIC) != 0);
    vorn_set_function_arg_flags(reinterpret_cast<vorn_function*>(op_array));
    assign_promoted_properties(op_array, ast);
}

vorn_string* vorn_begin_method_decl(vorn_op_array* op_array, vorn_string* name, bool has_body)
{
    vorn_class_entry* ce = compiler_globals.active_class_entry;
    bool in_interface = ce->ce_flags & VORN_CLASS_INTERFACE, in_trait = ce->ce_flags & VORN_CLASS_TRAIT;
    uint32_t flags = op_array->fn_flags;
    if ((flags & (VORN_ACC_PRIVATE | VORN_ACC_FINAL)) == (VORN_ACC_PRIVATE | VORN_ACC_FINAL) && !vorn_is_constructor(name))
        vorn_error(E_COMPILE_WARNING, "Private methods cannot be final as they are never overridden by other classes");
    if (in_interface) {
        if ((flags & (VORN_ACC_VISIBILITY | VORN_ACC_FINAL | VORN_ACC_ABSTRACT)) != VORN_ACC_PUBLIC)
            refuse_method("Access type for interface method %s::%s() must be omitted", ce, name);
        op_array->fn_flags |= VORN_ACC_ABSTRACT;
    }
    if (op_array->fn_flags & VORN_ACC_ABSTRACT) {
        const char* kind = in_interface ? "Interface" : "Abstract";
        if (flags & VORN_ACC_PRIVATE && !in_trait)
            vorn_error_noreturn(E_COMPILE_ERROR, "%s function %s::%s() cannot be declared private", kind, ce->name->val, name->val);
        if (has_body) vorn_error_noreturn(E_COMPILE_ERROR, "%s function %s::%s() cannot contain body", kind, ce->name->val, name->val);
        ce->ce_flags |= VORN_CLASS_IMPLICIT_ABSTRACT;
    } else if (!has_body) {
        refuse_method("Non-abstract method %s::%s() must contain body", ce, name);
    }

    op_array->scope = ce;
    op_array->function_name = vorn_string_hold(name);
    vorn_string* lc_name = vorn_new_interned_string(vorn_string_tolower(name));
    if (!vorn_hash_add_ptr(&ce->function_table, lc_name, op_array)) refuse_method("Cannot redeclare %s::%s()", ce, name);
    vorn_add_magic_method(ce, reinterpret_cast<vorn_function*>(op_array), lc_name);
    if (vorn_string_equals_literal(lc_name, "__tostring") && !in_trait) vorn_add_stringable_interface(ce);
    return lc_name;
}

void vorn_compile_func_decl(znode* result, vorn_ast* ast, bool toplevel)
{
    vorn_ast_decl* decl = vorn_ast_get_decl(ast);
    vorn_op_array* enclosing_function = compiler_globals.active_op_array;
    vorn_class_entry* enclosing_class = compiler_globals.active_class_entry;
    vorn_op_array* op_array = new_op_array(decl);

    vorn_string* lc_method_name = nullptr;
    vorn_closure_info arrow_uses;
    bool is_arrow = decl->kind == VORN_AST_ARROW_FUNC;
    if (decl->kind == VORN_AST_METHOD) {
        lc_method_name = vorn_begin_method_decl(op_array, decl->name, decl->child[2] != nullptr);
    } else {
        declare_function(result, op_array, decl, toplevel);
        if (is_arrow) {
            find_uses_of_arrow_function(&arrow_uses, decl);
            for (vorn_element bucket : elements(&arrow_uses.uses)) bind_lexical(result, op_array, bucket.key, VORN_BIND_IMPLICIT);
        } else if (decl->child[1]) {
            bind_uses(result, op_array, decl->child[1]);
        }
    }

    compiler_globals.active_op_array = op_array;
    if (decl->child[4])
        vorn_compile_attributes(
            &op_array->attributes, decl->child[4], 0, lc_method_name ? VORN_ATTRIBUTE_TARGET_METHOD : VORN_ATTRIBUTE_TARGET_FUNCTION);
    if (decl->kind == VORN_AST_FUNC_DECL) compiler_globals.active_class_entry = nullptr;
    if (toplevel) op_array->fn_flags |= VORN_FN_TOP_LEVEL;

    vorn_op_array_context saved;
    vorn_op_array_context_begin(&saved);
    vorn_loop_var function_boundary = { VORN_RETURN, 0, 0, 0 };
    vorn_stack_push(&compiler_globals.loop_var_stack, &function_boundary);
    compile_body(op_array, decl, lc_method_name, is_arrow ? &arrow_uses : nullptr);
    pass_two(op_array);
    vorn_op_array_context_end(&saved);
    vorn_stack_del_top(&compiler_globals.loop_var_stack);

    if (is_arrow) vorn_hash_destroy(&arrow_uses.uses);
    release_if_set(lc_method_name);
    compiler_globals.active_op_array = enclosing_function;
    compiler_globals.active_class_entry = enclosing_class;
}
