/* Calls of functions and methods, `new`, class operands and argument lists.

   A call is an instruction that prepares the frame, one that sends each argument, and one that runs the function. When the
   function is known already, arguments are sent by value or by reference at once; otherwise the sending instructions ask it.
   A function is known only after its final pass, a method only when no other can take its place. */
#include "Vorn/base/errors.h"
#include "Vorn/base/operators.h"
#include "Vorn/base/owned.h"
#include "Vorn/compiler/compile.h"
#include "Vorn/compiler/services.h"

namespace {

constexpr uint32_t unknown_position = UINT32_MAX;

/// A method name becomes a pair of literals; the instruction remembers what it found last in two words of the cache.
void set_method_name(vorn_op* opline, const znode* name)
{
    opline->op2_type = VORN_OPERAND_CONST;
    opline->op2.constant = vorn_add_func_name_literal(name->u.constant.str);
    opline->result.num = emit::cache_slots(2);
}

void set_class_operand(vorn_operand* operand, uint8_t* type, const znode* class_node)
{
    *type = class_node->op_type;
    if (class_node->op_type == VORN_OPERAND_CONST)
        operand->constant = vorn_add_func_name_literal(class_node->u.constant.str);
    else
        *operand = class_node->u.op;
}

void check_method_name(const znode* name)
{
    if (name->op_type == VORN_OPERAND_CONST && name->u.constant.type != QVAL_TYPE_STRING)
        vorn_error_noreturn(E_COMPILE_ERROR, "Method name must be a string");
}

// --- Arguments

struct argument {
    vorn_ast* ast;
    vorn_string* name; // null when it is sent by position
    uint32_t position; // from 1
    const vorn_function* function; // null unless it is known which parameter receives the argument

    uint32_t send_mode() const { return vorn_arg_send_mode(function, position); }
};

/// The position of a named parameter from 1; the variadic one has no name to send to.
uint32_t find_parameter(const vorn_function* function, const vorn_string* name)
{
    for (uint32_t i = 0; i < function->common.num_args; i++) {
        if (function->type == VORN_INTERNAL_FUNCTION) {
            const char* parameter = function->internal_function.arg_info[i].name;
            if (vorn_string_equals_bytes(name, parameter, strlen(parameter))) return i + 1;
        } else if (vorn_string_equals(function->op_array.arg_info[i].name, name)) {
            return i + 1;
        }
    }
    return unknown_position;
}

void set_argument_operand(vorn_op* opline, const argument& sent)
{
    if (sent.name) {
        opline->op2_type = VORN_OPERAND_CONST;
        opline->op2.constant = vorn_add_literal_string(vorn_string_hold(sent.name));
        opline->result.num = emit::cache_slots(2);
    } else {
        opline->op2.num = sent.position;
        opline->result.var = (VORN_FRAME_SLOTS + sent.position - 1) * sizeof(qval);
    }
}

/// How a result that is no variable of its own is sent: what a call returned, or `++$a`.
uint8_t send_opcode_of_result(const znode* value, const argument& sent)
{
    if (value->op_type == VORN_OPERAND_VAR) {
        if (!sent.function) return VORN_SEND_VAR_NO_REF_EX;
        uint32_t mode = sent.send_mode();
        return mode & VORN_SEND_BY_REFERENCE ? VORN_SEND_VAR_NO_REF : mode ? VORN_SEND_VAL : VORN_SEND_VAR;
    }
    if (value->op_type == VORN_OPERAND_CV) return !sent.function ? VORN_SEND_VAR_EX : sent.send_mode() ? VORN_SEND_REF : VORN_SEND_VAR;
    // A value for a by-reference parameter: the instruction reports it when it runs.
    return !sent.function || sent.send_mode() & VORN_SEND_BY_REFERENCE ? VORN_SEND_VAL_EX : VORN_SEND_VAL;
}

uint8_t compile_variable_argument(znode* value, const argument& sent)
{
    if (sent.function) {
        if (sent.send_mode()) {
            vorn_compile_var(value, sent.ast, VORN_ACCESS_WRITE, true);
            return VORN_SEND_REF;
        }
        vorn_compile_var(value, sent.ast, VORN_ACCESS_READ, false);
        return value->op_type == VORN_OPERAND_TMP ? VORN_SEND_VAL : VORN_SEND_VAR;
    }
    if (vorn_is_this_fetch(sent.ast)) {
        vorn_emit_op(value, VORN_FETCH_THIS, nullptr, nullptr);
        compiler_globals.active_op_array->fn_flags |= VORN_FN_USES_THIS;
        return VORN_SEND_VAR_EX;
    }
    if (sent.ast->kind == VORN_AST_VAR && vorn_try_compile_cv(value, sent.ast) == 0) return VORN_SEND_VAR_EX;
    // Whether the variable is created depends on the parameter, so that is asked first.
    vorn_op* check = vorn_emit_op(nullptr, VORN_CHECK_FUNC_ARG, nullptr, nullptr);
    set_argument_operand(check, sent);
    if (!sent.name) check->result.var = 0;
    vorn_compile_var(value, sent.ast, VORN_ACCESS_ARGUMENT, true);
    return VORN_SEND_FUNC_ARG;
}

struct argument_value {
    znode value;
    uint8_t send_opcode;
};

argument_value compile_argument_value(const argument& sent)
{
    argument_value result;
    znode* value = &result.value;
    if (compiling::is_place(sent.ast) && !compiling::is_call(sent.ast) && !vorn_ast_is_short_circuited(sent.ast)) {
        result.send_opcode = compile_variable_argument(value, sent);
        return result;
    }
    if (compiling::is_call(sent.ast))
        vorn_compile_var(value, sent.ast, VORN_ACCESS_READ, false);
    else
        vorn_compile_expr(value, sent.ast);
    result.send_opcode = send_opcode_of_result(value, sent);
    return result;
}

void send(argument_value& computed, const argument& sent)
{
    vorn_op* opline = vorn_emit_op(nullptr, computed.send_opcode, &computed.value, nullptr);
    opline->lineno = vorn_ast_get_lineno(sent.ast); // where a warning about an undefined variable sends the reader
    set_argument_operand(opline, sent);
}

// --- Calls of native functions run faster with nothing between the instructions that prepare the call, send and call. So what has to be
// computed is computed before, in the same order: a variable whose turn comes first is copied, lest the rest changes it.

class early_arguments {
public:
    early_arguments(vorn_ast* args_ast, const vorn_function* function)
    {
        const vorn_ast_list* list = vorn_ast_get_list(args_ast);
        if (function->type != VORN_INTERNAL_FUNCTION || list->children > most) return;
        uint32_t wanted = 0;
        for (uint32_t i = 0; i < list->children; i++) {
            vorn_ast* ast = list->child[i];
            if (ast->kind == VORN_AST_UNPACK || ast->kind == VORN_AST_NAMED_ARG || vorn_arg_send_mode(function, i + 1)) return;
            if (ast->kind != VORN_AST_QVAL && !is_simple_variable(ast)) wanted = i + 1;
        }
        for (; count < wanted; count++) {
            values[count] = compile_argument_value({ list->child[count], nullptr, count + 1, function });
            znode variable = values[count].value;
            if (variable.op_type != VORN_OPERAND_CV || count + 1 == wanted) continue;
            vorn_emit_op_tmp(&values[count].value, VORN_QM_ASSIGN, &variable, nullptr);
            values[count].send_opcode = VORN_SEND_VAL;
        }
    }
    argument_value* find(uint32_t position) { return position - 1 < count ? &values[position - 1] : nullptr; }

private:
    static constexpr uint32_t most = 3;
    argument_value values[most];
    uint32_t count = 0;

    static bool is_simple_variable(const vorn_ast* ast)
    {
        return ast->kind == VORN_AST_VAR && ast->child[0]->kind == VORN_AST_QVAL && !vorn_is_this_fetch(ast);
    }
};

// --- Methods that are certain while compiling

vorn_function* find_own_method(vorn_string* method)
{
    const vorn_class_entry* ce = compiler_globals.active_class_entry;
    if (!ce || ce->ce_flags & VORN_CLASS_TRAIT) return nullptr;
    auto* function = static_cast<vorn_function*>(vorn_hash_find_ptr_lc(&ce->function_table, method));
    return function && function->common.fn_flags & (VORN_ACC_PRIVATE | VORN_ACC_FINAL) ? function : nullptr;
}

vorn_class_entry* find_static_class(const znode* class_node)
{
    vorn_class_entry* active = compiler_globals.active_class_entry;
    if (class_node->op_type == VORN_OPERAND_CONST) {
        vorn_string* name = class_node->u.constant.str;
        if (auto* ce = static_cast<vorn_class_entry*>(vorn_hash_find_ptr_lc(compiler_globals.class_table, name))) return ce;
        return active && vorn_string_equals_ci(active->name, name) ? active : nullptr;
    }
    bool is_self = class_node->op_type == VORN_OPERAND_UNUSED && (class_node->u.op.num & VORN_LOOKUP_KIND) == VORN_LOOKUP_SELF;
    bool scope_may_change = compiler_globals.active_op_array->fn_flags & VORN_FN_CLOSURE || (active && active->ce_flags & VORN_CLASS_TRAIT);
    return is_self && !scope_may_change ? active : nullptr;
}

vorn_function* find_static_method(const znode* class_node, vorn_string* method)
{
    const vorn_class_entry *ce = find_static_class(class_node), *active = compiler_globals.active_class_entry;
    auto* function = ce ? static_cast<vorn_function*>(vorn_hash_find_ptr_lc(&ce->function_table, method)) : nullptr;
    if (!function || function->common.fn_flags & VORN_ACC_PUBLIC || ce == active) return function;
    bool both_linked = active && ce->ce_flags & active->ce_flags & VORN_CLASS_LINKED;
    if (function->common.fn_flags & VORN_ACC_PRIVATE || !both_linked) return nullptr;
    return vorn_check_protected(vorn_function_root_class(function), active) ? function : nullptr;
}

// --- assert()

/// The text of the assertion becomes its description when there is none.
vorn_ast* add_description(vorn_ast* args_ast)
{
    vorn_ast* assertion = vorn_ast_get_list(args_ast)->child[0];
    if (assertion->kind == VORN_AST_UNPACK) return args_ast;
    vorn_ast* text = vorn_ast_create_qval_from_str(vorn_ast_export("assert(", assertion, ")"));
    if (assertion->kind == VORN_AST_NAMED_ARG) {
        vorn_string* name = vorn_string_init("description", strlen("description"), false);
        text = vorn_ast_create_2(VORN_AST_NAMED_ARG, vorn_ast_create_qval_from_str(name), text);
    }
    return vorn_ast_list_add(args_ast, text);
}

void emit_init_known_call(znode* lc_name) { vorn_emit_op(nullptr, VORN_INIT_FCALL, nullptr, lc_name)->result.num = emit::cache_slots(1); }

} // namespace

// --- Class operands

void compiling::set_class_op1(vorn_op* opline, const znode* class_node) { set_class_operand(&opline->op1, &opline->op1_type, class_node); }
void compiling::set_class_op2(vorn_op* opline, const znode* class_node) { set_class_operand(&opline->op2, &opline->op2_type, class_node); }

void vorn_compile_class_ref(znode* result, vorn_ast* name_ast, uint32_t fetch_flags)
{
    auto use_fetch_type = [&](uint32_t fetch_type) {
        vorn_ensure_valid_class_fetch_type(fetch_type);
        *result = { VORN_OPERAND_UNUSED, 0, {} };
        result->u.op.num = fetch_flags | fetch_type;
    };
    if (name_ast->kind == VORN_AST_QVAL) {
        if (vorn_ast_get_qval(name_ast)->type == QVAL_TYPE_STRING)
            if (uint32_t fetch_type = vorn_get_class_fetch_type_ast(name_ast)) return use_fetch_type(fetch_type);
        return emit::set_constant_string(result, vorn_resolve_class_name_ast(name_ast));
    }
    znode name;
    vorn_compile_expr(&name, name_ast);
    if (name.op_type != VORN_OPERAND_CONST) {
        vorn_emit_op(result, VORN_FETCH_CLASS, nullptr, &name)->op1.num = fetch_flags;
        return;
    }
    if (name.u.constant.type != QVAL_TYPE_STRING) vorn_error_noreturn(E_COMPILE_ERROR, "Illegal class name");
    if (uint32_t fetch_type = vorn_get_class_fetch_type(name.u.constant.str))
        use_fetch_type(fetch_type);
    else
        emit::set_constant_string(result, vorn_resolve_class_name(name.u.constant.str, VORN_NAME_FULLY_QUALIFIED));
    qval_release_plain(&name.u.constant);
}

// --- Argument lists

namespace {

uint32_t compile_arguments(vorn_ast* ast, vorn_function* function, bool* may_have_extra_named_args, early_arguments* early)
{
    bool unpacked = false, named = false, may_have_gaps = false;
    uint32_t count = 0;
    *may_have_extra_named_args = false;
    for (vorn_ast* argument_ast : vorn_ast_list_children(ast)) {
        if (argument_ast->kind == VORN_AST_UNPACK) {
            if (named) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot combine named arguments and argument unpacking");
            znode value;
            vorn_compile_expr(&value, argument_ast->child[0]);
            vorn_emit_op(nullptr, VORN_SEND_UNPACK, &value, nullptr)->op2.num = count;
            unpacked = may_have_gaps = *may_have_extra_named_args = true;
            function = nullptr;
            continue;
        }
        argument sent = { argument_ast, nullptr, count + 1, function };
        if (argument_ast->kind == VORN_AST_NAMED_ARG) {
            if (unpacked) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot combine named arguments and argument unpacking");
            named = true;
            sent.name = vorn_ast_get_str(argument_ast->child[0]);
            sent.ast = argument_ast->child[1];
            sent.position = function ? find_parameter(function, sent.name) : unknown_position;
            if (sent.position == count + 1 && !may_have_gaps) {
                sent.name = nullptr; // given in order: as good as positional
                count++;
            } else {
                may_have_gaps = true;
                if (sent.position == unknown_position) {
                    if (!function || function->common.fn_flags & VORN_FN_VARIADIC) *may_have_extra_named_args = true;
                    sent.function = nullptr;
                }
            }
        } else {
            if (unpacked) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use positional argument after argument unpacking");
            if (named) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use positional argument after named argument");
            count++;
        }
        if (argument_value* computed = early ? early->find(sent.position) : nullptr) {
            send(*computed, sent);
            continue;
        }
        argument_value computed = compile_argument_value(sent);
        send(computed, sent);
    }
    if (may_have_gaps) vorn_emit_op(nullptr, VORN_CHECK_UNDEF_ARGS, nullptr, nullptr);
    return count;
}
} // namespace

uint32_t vorn_compile_args(vorn_ast* ast, vorn_function* function, bool* may_have_extra_named_args)
{
    return compile_arguments(ast, function, may_have_extra_named_args, nullptr);
}

namespace {

/// The instruction that prepares the call is the last one so far.
void compile_prepared_call(znode* result, vorn_ast* args_ast, vorn_function* function, early_arguments* early)
{
    uint32_t init = emit::next_number() - 1;
    bool may_have_extra_named_args;
    uint32_t count = compile_arguments(args_ast, function, &may_have_extra_named_args, early);
    vorn_emit_ext_fcall_begin();

    vorn_op* opline = emit::at(init);
    opline->extended_value = count;
    if (opline->opcode == VORN_INIT_FCALL) opline->op1.num = emit::frame_size(count, function);
    opline = vorn_emit_op(result, vorn_get_call_op(opline, function), nullptr, nullptr);
    if (may_have_extra_named_args) opline->extended_value = 1;
    vorn_emit_ext_fcall_end();
}
} // namespace

void vorn_compile_call_common(znode* result, vorn_ast* args_ast, vorn_function* function)
{
    compile_prepared_call(result, args_ast, function, nullptr);
}

// --- Functions

void vorn_compile_dynamic_call(znode* result, znode* name_node, vorn_ast* args_ast)
{
    if (name_node->op_type != VORN_OPERAND_CONST || name_node->u.constant.type != QVAL_TYPE_STRING) {
        vorn_emit_op(nullptr, VORN_INIT_DYNAMIC_CALL, nullptr, name_node);
        return vorn_compile_call_common(result, args_ast, nullptr);
    }
    vorn_string* name = name_node->u.constant.str;
    vorn_op* opline;
    if (member_name parts(view(name)); parts) {
        opline = vorn_emit_op(nullptr, VORN_INIT_STATIC_METHOD_CALL, nullptr, nullptr);
        opline->op1_type = opline->op2_type = VORN_OPERAND_CONST;
        opline->op1.constant = vorn_add_func_name_literal(parts.class_name.give_away());
        opline->op2.constant = vorn_add_func_name_literal(parts.member.give_away());
        opline->result.num = emit::cache_slots(2);
        vorn_string_release(name);
    } else {
        opline = vorn_emit_op(nullptr, VORN_INIT_FCALL_BY_NAME, nullptr, nullptr);
        opline->op2_type = VORN_OPERAND_CONST;
        opline->op2.constant = vorn_add_func_name_literal(name);
        opline->result.num = emit::cache_slots(1);
    }
    vorn_compile_call_common(result, args_ast, nullptr);
}

void vorn_compile_ns_call(znode* result, znode* name_node, vorn_ast* args_ast)
{
    vorn_op* opline = vorn_emit_op(nullptr, VORN_INIT_NS_FCALL_BY_NAME, nullptr, nullptr);
    opline->op2_type = VORN_OPERAND_CONST;
    opline->op2.constant = vorn_add_ns_func_name_literal(name_node->u.constant.str);
    opline->result.num = emit::cache_slots(1);
    vorn_compile_call_common(result, args_ast, nullptr);
}

void vorn_compile_assert(znode* result, vorn_ast* args_ast, vorn_string* name, vorn_function* function)
{
    if (executor_globals.assertions < 0) { // compiled out
        vorn_string_release(name);
        result->op_type = VORN_OPERAND_CONST;
        return qval_set_bool(&result->u.constant, true);
    }
    uint32_t check = emit::next_number();
    vorn_emit_op(nullptr, VORN_ASSERT_CHECK, nullptr, nullptr);
    if (vorn_ast_get_list(args_ast)->children == 1) args_ast = add_description(args_ast);

    znode name_node;
    emit::set_constant_string(&name_node, name);
    if (function) {
        emit_init_known_call(&name_node);
        vorn_compile_call_common(result, args_ast, function);
    } else {
        vorn_compile_ns_call(result, &name_node, args_ast);
    }
    vorn_op* opline = emit::at(check);
    opline->op2.opline_num = emit::next_number();
    emit::set_result(opline, result);
}

void vorn_compile_call(znode* result, vorn_ast* ast, uint32_t)
{
    vorn_ast *name_ast = ast->child[0], *args_ast = ast->child[1];
    znode name;
    if (name_ast->kind != VORN_AST_QVAL || vorn_ast_get_qval(name_ast)->type != QVAL_TYPE_STRING) {
        vorn_compile_expr(&name, name_ast);
        return vorn_compile_dynamic_call(result, &name, args_ast);
    }
    bool try_global = vorn_compile_function_name(&name, name_ast);
    if (try_global && vorn_string_equals_literal_ci(vorn_ast_get_str(name_ast), "assert"))
        return vorn_compile_assert(result, args_ast, name.u.constant.str, nullptr);

    // A function of the namespace that is there by now goes before a global one.
    string_ref lc_name(vorn_string_tolower(name.u.constant.str));
    vorn_function* function = vorn_lookup_bindable_function(lc_name);
    if (!function) return try_global ? vorn_compile_ns_call(result, &name, args_ast) : vorn_compile_dynamic_call(result, &name, args_ast);
    qval_release_plain(&name.u.constant);
    if (lc_name.view() == "assert") return vorn_compile_assert(result, args_ast, lc_name.give_away(), function);
    bool may_replace = function->type == VORN_INTERNAL_FUNCTION && !compiling::has_option(VORN_COMPILE_NO_BUILTINS);
    if (may_replace && vorn_try_compile_special_func(result, lc_name, args_ast, function) == 0) return;

    emit::set_constant_string(&name, lc_name.give_away());
    early_arguments early(args_ast, function);
    emit_init_known_call(&name);
    compile_prepared_call(result, args_ast, function, &early);
}

// --- Methods

void vorn_compile_method_call(znode* result, vorn_ast* ast, uint32_t)
{
    vorn_ast *object_ast = ast->child[0], *args_ast = ast->child[2];
    znode object, method;
    if (vorn_is_this_fetch(object_ast)) {
        compiling::this_object(&object, VORN_ACCESS_READ);
    } else {
        compiling::mark_inner(object_ast);
        vorn_compile_expr(&object, object_ast);
        if (ast->kind == VORN_AST_NULLSAFE_METHOD_CALL) compiling::jump_if_null(&object, VORN_ACCESS_READ);
    }
    vorn_compile_expr(&method, ast->child[1]);
    check_method_name(&method);
    vorn_function* function = nullptr;
    vorn_op* opline = vorn_emit_op(nullptr, VORN_INIT_METHOD_CALL, &object, nullptr);
    if (method.op_type == VORN_OPERAND_CONST) {
        if (object.op_type == VORN_OPERAND_UNUSED) function = find_own_method(method.u.constant.str);
        set_method_name(opline, &method);
    } else {
        emit::set_op2(opline, &method);
    }
    vorn_compile_call_common(result, args_ast, function);
}

void vorn_compile_static_call(znode* result, vorn_ast* ast, uint32_t)
{
    vorn_ast *class_ast = ast->child[0], *args_ast = ast->child[2];
    znode class_node, method;
    compiling::mark_inner(class_ast);
    vorn_compile_class_ref(&class_node, class_ast, VORN_LOOKUP_EXCEPTION);
    vorn_compile_expr(&method, ast->child[1]);
    check_method_name(&method);
    if (method.op_type == VORN_OPERAND_CONST && vorn_is_constructor(method.u.constant.str)) {
        qval_release_plain(&method.u.constant);
        method = { VORN_OPERAND_UNUSED, 0, {} };
    }
    vorn_function* function = method.op_type == VORN_OPERAND_CONST ? find_static_method(&class_node, method.u.constant.str) : nullptr;

    vorn_op* opline = vorn_emit_op(nullptr, VORN_INIT_STATIC_METHOD_CALL, nullptr, nullptr);
    compiling::set_class_op1(opline, &class_node);
    if (method.op_type == VORN_OPERAND_CONST) {
        set_method_name(opline, &method);
    } else {
        if (class_node.op_type == VORN_OPERAND_CONST) opline->result.num = emit::cache_slots(1);
        emit::set_op2(opline, &method);
    }
    vorn_compile_call_common(result, args_ast, function);
}

void vorn_compile_new(znode* result, vorn_ast* ast)
{
    znode class_node, unused;
    if (ast->child[0]->kind == VORN_AST_CLASS)
        vorn_compile_class_decl(&class_node, ast->child[0], false);
    else
        vorn_compile_class_ref(&class_node, ast->child[0], VORN_LOOKUP_EXCEPTION);

    vorn_op* opline = vorn_emit_op(result, VORN_NEW, nullptr, nullptr);
    compiling::set_class_op1(opline, &class_node);
    if (class_node.op_type == VORN_OPERAND_CONST) opline->op2.num = emit::cache_slots(1);
    vorn_compile_call_common(&unused, ast->child[1], nullptr);
    vorn_emit_free(&unused);
}
