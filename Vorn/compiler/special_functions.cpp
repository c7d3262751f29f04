/* Built-in functions that need no call: each row of the table names a function, its argument counts and the routine that
   replaces the call by an instruction or a constant.

   A routine that declines (returns false) has emitted nothing; the call is then compiled like any other. */
#include <string_view>

#include "Vorn/base/errors.h"
#include "Vorn/base/operators.h"
#include "Vorn/compiler/compile.h"

namespace {

struct special_function;
struct special_call {
    vorn_ast_list* args;
    const special_function* row;
    vorn_string* lc_name;
};

struct special_function {
    std::string_view name;
    uint8_t min_args, max_args;
    bool (*compile)(znode* result, const special_call& call);
    uint32_t operand = 0; // what the routine puts into the instruction
    uint8_t opcode = 0;
    bool only_in_function = false;
};

constexpr uint8_t any_number = UINT8_MAX;

qval* constant_argument(const special_call& call, uint32_t index)
{
    vorn_ast* ast = call.args->child[index];
    return ast->kind == VORN_AST_QVAL ? vorn_ast_get_qval(ast) : nullptr;
}

bool is_call_of(vorn_ast* ast, const char* name, uint32_t arguments)
{
    if (ast->kind != VORN_AST_CALL || ast->child[0]->kind != VORN_AST_QVAL) return false;
    vorn_ast* name_ast = ast->child[0];
    if (vorn_ast_get_qval(name_ast)->type != QVAL_TYPE_STRING || vorn_ast_get_list(ast->child[1])->children != arguments) return false;
    bool is_fully_qualified;
    vorn_string* resolved = vorn_resolve_function_name(vorn_ast_get_str(name_ast), name_ast->attr, &is_fully_qualified);
    bool same = vorn_string_equals_bytes_ci(resolved, name, strlen(name));
    vorn_string_release(resolved);
    return same;
}

// --- One argument, or none, becomes one instruction

bool compile_instruction(znode* result, const special_call& call)
{
    znode argument;
    bool has_argument = call.args->children != 0;
    if (has_argument) vorn_compile_expr(&argument, call.args->child[0]);
    vorn_emit_op_tmp(result, call.row->opcode, has_argument ? &argument : nullptr, nullptr)->extended_value = call.row->operand;
    return true;
}

bool compile_strlen(znode* result, const special_call& call)
{
    qval* text = constant_argument(call, 0);
    if (!text || text->type != QVAL_TYPE_STRING) return compile_instruction(result, call);
    result->op_type = VORN_OPERAND_CONST;
    qval_set_int(&result->u.constant, text->str->len);
    return true;
}

bool compile_defined(znode* result, const special_call& call) { return vorn_compile_func_defined(result, call.args) == 0; }
bool compile_chr(znode* result, const special_call& call) { return vorn_compile_func_chr(result, call.args) == 0; }
bool compile_ord(znode* result, const special_call& call) { return vorn_compile_func_ord(result, call.args) == 0; }

// --- Arrays

bool compile_array_key_exists(znode* result, const special_call& call)
{
    znode key, array;
    vorn_compile_expr(&key, call.args->child[0]);
    vorn_compile_expr(&array, call.args->child[1]);
    vorn_emit_op_tmp(result, VORN_ARRAY_KEY_EXISTS, &key, &array);
    return true;
}

/// array_slice(func_get_args(), 2)
bool compile_array_slice(znode* result, const special_call& call)
{
    qval* offset = constant_argument(call, 1);
    if (!offset || offset->type != QVAL_TYPE_LONG || offset->lval < 0 || !is_call_of(call.args->child[0], "func_get_args", 0)) return false;
    znode skipped = { VORN_OPERAND_CONST, 0, {} };
    qval_set_int(&skipped.u.constant, offset->lval);
    vorn_emit_op_tmp(result, VORN_FUNC_GET_ARGS, &skipped, nullptr);
    return true;
}

/// The third argument of in_array(); false when it is not known yet, or no boolean: the function decides what to make of that.
bool read_strictness(const special_call& call, bool* strict)
{
    *strict = false;
    if (call.args->children < 3) return true;
    vorn_ast* ast = call.args->child[2];
    if (ast->kind == VORN_AST_CONST) vorn_eval_const_expr(&call.args->child[2]);
    qval* value = constant_argument(call, 2);
    *strict = value && value->type == QVAL_TYPE_TRUE;
    return *strict || (value && value->type == QVAL_TYPE_FALSE);
}

/// The values of an array as keys; false when looking up a key would not mean the same as comparing with the values.
bool use_values_as_keys(vorn_array* set, const vorn_array* values, bool strict)
{
    qval present;
    qval_set_bool(&present, true);
    for (vorn_element bucket : elements(values)) {
        const qval* value = &bucket.val;
        if (strict && value->type == QVAL_TYPE_LONG) {
            vorn_hash_index_add(set, value->lval, &present);
            continue;
        }
        if (value->type != QVAL_TYPE_STRING) return false;
        if (!strict && vorn_numeric_string(value->str->val, value->str->len, nullptr, nullptr, false, nullptr)) return false;
        vorn_hash_add(set, value->str, &present);
    }
    return true;
}

bool compile_in_array(znode* result, const special_call& call)
{
    bool strict;
    qval values;
    if (!read_strictness(call, &strict) || call.args->child[1]->kind != VORN_AST_ARRAY) return false;
    if (!vorn_try_ct_eval_array(&values, call.args->child[1])) return false;

    znode needle, set = { VORN_OPERAND_CONST, 0, {} };
    bool usable = true;
    if (values.arr->element_count == 0)
        qval_set_empty_array(&set.u.constant);
    else
        usable = use_values_as_keys(qval_set_new_array(&set.u.constant, values.arr->element_count), values.arr, strict);
    qval_release_plain(&values);
    if (!usable) {
        qval_release_plain(&set.u.constant);
        return false;
    }
    vorn_compile_expr(&needle, call.args->child[0]);
    vorn_emit_op_tmp(result, VORN_IN_ARRAY, &needle, &set)->extended_value = strict;
    return true;
}

// --- Calling what a value names

void emit_init_user_call(const special_call& call, uint32_t num_args)
{
    if (vorn_try_compile_ct_bound_init_user_func(call.args->child[0], num_args) == 0) return;
    znode caller, callable;
    emit::set_constant_string(&caller, vorn_string_hold(call.lc_name));
    vorn_compile_expr(&callable, call.args->child[0]);
    vorn_emit_op(nullptr, VORN_INIT_USER_CALL, &caller, &callable)->extended_value = num_args;
}

vorn_op* emit_user_call(znode* result)
{
    vorn_emit_ext_fcall_begin();
    uint32_t number = emit::next_number();
    vorn_emit_op(result, VORN_DO_FCALL, nullptr, nullptr);
    vorn_emit_ext_fcall_end();
    return emit::at(number);
}

bool compile_call_user_func(znode* result, const special_call& call)
{
    emit_init_user_call(call, call.args->children - 1);
    for (uint32_t i = 1; i < call.args->children; i++) {
        znode argument;
        vorn_compile_expr(&argument, call.args->child[i]);
        vorn_op* opline = vorn_emit_op(nullptr, VORN_SEND_USER, &argument, nullptr);
        opline->op2.num = i;
        opline->result.var = (VORN_FRAME_SLOTS + i - 1) * sizeof(qval);
    }
    emit_user_call(result);
    return true;
}

bool compile_call_user_func_array(znode* result, const special_call& call)
{
    znode arguments;
    emit_init_user_call(call, 0);
    vorn_compile_expr(&arguments, call.args->child[1]);
    vorn_emit_op(nullptr, VORN_SEND_ARRAY, &arguments, nullptr);
    vorn_emit_op(nullptr, VORN_CHECK_UNDEF_ARGS, nullptr, nullptr);
    emit_user_call(result)->extended_value = 1; // string keys are named arguments
    return true;
}

constexpr uint32_t is_type(uint32_t type) { return 1u << type; }
constexpr uint32_t scalar_types = VORN_TYPE_MAY_BE_BOOL | VORN_TYPE_MAY_BE_LONG | VORN_TYPE_MAY_BE_DOUBLE | VORN_TYPE_MAY_BE_STRING;

constexpr special_function special_functions[] = {
    { "strlen", 1, 1, compile_strlen, 0, VORN_STRLEN },
    { "is_null", 1, 1, compile_instruction, is_type(QVAL_TYPE_NULL), VORN_TYPE_CHECK },
    { "is_bool", 1, 1, compile_instruction, VORN_TYPE_MAY_BE_BOOL, VORN_TYPE_CHECK },
    { "is_long", 1, 1, compile_instruction, is_type(QVAL_TYPE_LONG), VORN_TYPE_CHECK },
    { "is_int", 1, 1, compile_instruction, is_type(QVAL_TYPE_LONG), VORN_TYPE_CHECK },
    { "is_integer", 1, 1, compile_instruction, is_type(QVAL_TYPE_LONG), VORN_TYPE_CHECK },
    { "is_float", 1, 1, compile_instruction, is_type(QVAL_TYPE_DOUBLE), VORN_TYPE_CHECK },
    { "is_double", 1, 1, compile_instruction, is_type(QVAL_TYPE_DOUBLE), VORN_TYPE_CHECK },
    { "is_string", 1, 1, compile_instruction, is_type(QVAL_TYPE_STRING), VORN_TYPE_CHECK },
    { "is_array", 1, 1, compile_instruction, is_type(QVAL_TYPE_ARRAY), VORN_TYPE_CHECK },
    { "is_object", 1, 1, compile_instruction, is_type(QVAL_TYPE_OBJECT), VORN_TYPE_CHECK },
    { "is_resource", 1, 1, compile_instruction, is_type(QVAL_TYPE_RESOURCE), VORN_TYPE_CHECK },
    { "is_scalar", 1, 1, compile_instruction, scalar_types, VORN_TYPE_CHECK },
    { "boolval", 1, 1, compile_instruction, 0, VORN_BOOL },
    { "intval", 1, 1, compile_instruction, QVAL_TYPE_LONG, VORN_CAST },
    { "floatval", 1, 1, compile_instruction, QVAL_TYPE_DOUBLE, VORN_CAST },
    { "doubleval", 1, 1, compile_instruction, QVAL_TYPE_DOUBLE, VORN_CAST },
    { "strval", 1, 1, compile_instruction, QVAL_TYPE_STRING, VORN_CAST },
    { "defined", 1, 1, compile_defined },
    { "chr", 1, 1, compile_chr },
    { "ord", 1, 1, compile_ord },
    { "count", 1, 1, compile_instruction, 0, VORN_COUNT },
    { "sizeof", 1, 1, compile_instruction, 1, VORN_COUNT },
    { "get_class", 0, 1, compile_instruction, 0, VORN_GET_CLASS },
    { "get_called_class", 0, 0, compile_instruction, 0, VORN_GET_CALLED_CLASS },
    { "gettype", 1, 1, compile_instruction, 0, VORN_GET_TYPE },
    { "func_num_args", 0, 0, compile_instruction, 0, VORN_FUNC_NUM_ARGS, true },
    { "func_get_args", 0, 0, compile_instruction, 0, VORN_FUNC_GET_ARGS, true },
    { "array_slice", 2, 2, compile_array_slice, 0, 0, true },
    { "array_key_exists", 2, 2, compile_array_key_exists },
    { "in_array", 2, 3, compile_in_array },
    { "call_user_func", 1, any_number, compile_call_user_func },
    { "call_user_func_array", 2, 2, compile_call_user_func_array },
};
static_assert(scalar_types == 124);

} // namespace

int vorn_try_compile_special_func(znode* result, vorn_string* lc_name, vorn_ast* args_ast, vorn_function*)
{
    vorn_ast_list* args = vorn_ast_get_list(args_ast);
    for (const special_function& row : special_functions) {
        if (!vorn_string_equals_bytes(lc_name, row.name.data(), row.name.size())) continue;
        if (args->children < row.min_args || (row.max_args != any_number && args->children > row.max_args)) return -1;
        if (row.only_in_function && !compiler_globals.active_op_array->function_name) return -1;
        for (vorn_ast* argument : vorn_ast_list_children(args_ast))
            if (argument->kind == VORN_AST_UNPACK || argument->kind == VORN_AST_NAMED_ARG) return -1;
        return row.compile(result, { args, &row, lc_name }) ? 0 : -1;
    }
    return -1;
}
