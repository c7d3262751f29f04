/* Emitting instructions: operands, literals, compiled variables, delayed instructions, and the clean-up on the way out of loops.

   Temporaries are numbered from 0 and never reused; the final pass lets them share slots and turns the numbers into frame offsets. An instruction
   pointer returned from here dies with the next emit. */
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/compiler/auto_globals.h"
#include "Vorn/compiler/compile.h"
#include "Vorn/compiler/services.h"

namespace {

vorn_op_array* active() { return compiler_globals.active_op_array; }

void set_operand(vorn_operand* operand, uint8_t* type, const znode* node)
{
    *type = node->op_type;
    if (node->op_type == VORN_OPERAND_CONST) {
        qval value = node->u.constant;
        operand->constant = vorn_add_literal(&value);
    } else {
        *operand = node->u.op;
    }
}

void set_new_result(vorn_op* opline, znode* result, uint8_t type)
{
    opline->result_type = type;
    opline->result.var = emit::new_temporary();
    result->op_type = type;
    result->u.op = opline->result;
}

vorn_op* emit_with_result(znode* result, uint8_t result_type, uint8_t opcode, const znode* op1, const znode* op2)
{
    vorn_op* opline = vorn_emit_next_op();
    opline->opcode = opcode;
    if (op1) emit::set_op1(opline, op1);
    if (op2) emit::set_op2(opline, op2);
    if (result) set_new_result(opline, result, result_type);
    return opline;
}

vorn_string* lower_case_head(const vorn_string* name, size_t length)
{
    vorn_string* lowered = vorn_string_init(name->val, name->len, false);
    vorn_str_tolower(lowered->val, length);
    return lowered;
}

const char* last_backslash(const vorn_string* name) { return static_cast<const char*>(memrchr(name->val, '\\', name->len)); }

/// The literal of the name's last part, in lower case on request.
void add_last_part(const vorn_string* name, const char* backslash, bool lower_case)
{
    vorn_string* part = vorn_string_init(backslash + 1, name->val + name->len - backslash - 1, false);
    if (lower_case) vorn_str_tolower(part->val, part->len);
    vorn_add_literal_string(part);
}

/// How each opcode's result may be dropped when nobody wants it.
enum class unused_result { keep, none, drop, pre_form };
unused_result how_to_drop(uint8_t opcode)
{
    switch (opcode) {
    case VORN_BOOL:
    case VORN_BOOL_NOT: return unused_result::none;
    case VORN_POST_INC:
    case VORN_POST_DEC:
    case VORN_POST_INC_STATIC_PROP:
    case VORN_POST_DEC_STATIC_PROP:
    case VORN_POST_INC_OBJ:
    case VORN_POST_DEC_OBJ: return unused_result::pre_form;
    case VORN_PRE_INC:
    case VORN_PRE_DEC:
    case VORN_PRE_INC_STATIC_PROP:
    case VORN_PRE_DEC_STATIC_PROP:
    case VORN_PRE_INC_OBJ:
    case VORN_PRE_DEC_OBJ: return unused_result::drop;
    default: return opcode >= VORN_ASSIGN && opcode <= VORN_ASSIGN_STATIC_PROP_OP ? unused_result::drop : unused_result::keep;
    }
}

bool produces(const vorn_op* opline, const znode* node) { return opline->result_type == node->op_type && opline->result.var == node->u.op.var; }

void free_tmp(znode* node)
{
    vorn_op* opline = emit::at(active()->last - 1);
    while (opline->opcode == VORN_END_SILENCE || opline->opcode == VORN_OP_DATA) opline--;
    if (produces(opline, node)) {
        switch (how_to_drop(opline->opcode)) {
        case unused_result::none: return;
        case unused_result::pre_form: opline->opcode -= 2; [[fallthrough]];
        case unused_result::drop: opline->result_type = VORN_OPERAND_UNUSED; return;
        case unused_result::keep: break;
        }
    }
    vorn_emit_op(nullptr, VORN_FREE, node, nullptr);
}

void free_var(znode* node)
{
    vorn_op* first = active()->opcodes;
    vorn_op* opline = first + active()->last - 1;
    while (opline->opcode == VORN_END_SILENCE || opline->opcode == VORN_BEGIN_SILENCE || opline->opcode == VORN_EXT_FCALL_END
        || opline->opcode == VORN_OP_DATA)
        opline--;
    if (produces(opline, node)) {
        if (opline->opcode == VORN_FETCH_THIS) opline->opcode = VORN_NOP;
        opline->result_type = VORN_OPERAND_UNUSED;
        return;
    }
    // Destructuring reads its array without consuming it, and a new object outlives its constructor's call.
    for (; opline >= first; opline--) {
        bool read_by_list = (opline->opcode == VORN_FETCH_LIST_R || opline->opcode == VORN_FETCH_LIST_W) && opline->op1_type == VORN_OPERAND_VAR
            && opline->op1.var == node->u.op.var;
        if (read_by_list || (produces(opline, node) && opline->opcode == VORN_NEW)) {
            vorn_emit_op(nullptr, VORN_FREE, node, nullptr);
            return;
        }
        if (produces(opline, node)) return;
    }
}

} // namespace

// --- Instructions and operands

vorn_op* vorn_emit_next_op()
{
    vorn_op_array* op_array = active();
    uint32_t number = op_array->last++;
    if (number >= compiler_globals.context.opcodes_size) {
        compiler_globals.context.opcodes_size *= 4;
        op_array->opcodes = static_cast<vorn_op*>(_erealloc(op_array->opcodes, compiler_globals.context.opcodes_size * sizeof(vorn_op)));
    }
    vorn_op* opline = &op_array->opcodes[number];
    *opline = {};
    opline->lineno = compiler_globals.compiled_lineno;
    return opline;
}

vorn_op* vorn_emit_op(znode* result, uint8_t opcode, const znode* op1, const znode* op2)
{
    return emit_with_result(result, VORN_OPERAND_VAR, opcode, op1, op2);
}
vorn_op* vorn_emit_op_tmp(znode* result, uint8_t opcode, const znode* op1, const znode* op2)
{
    return emit_with_result(result, VORN_OPERAND_TMP, opcode, op1, op2);
}

namespace emit {

uint32_t frame_size(uint32_t num_args, const vorn_function* function)
{
    return &function->op_array == active() ? 0 : vorn_vm_calc_used_stack(num_args, function);
}

void require_written_result(const znode* result)
{
    if (result->op_type != VORN_OPERAND_VAR) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use result of built-in function in write context");
}

void set_op1(vorn_op* opline, const znode* node) { set_operand(&opline->op1, &opline->op1_type, node); }
void set_op2(vorn_op* opline, const znode* node) { set_operand(&opline->op2, &opline->op2_type, node); }
void set_result(vorn_op* opline, const znode* node) { set_operand(&opline->result, &opline->result_type, node); }
void make_tmp_result(znode* node, vorn_op* opline) { set_new_result(opline, node, VORN_OPERAND_TMP); }

uint32_t jump(uint32_t target)
{
    uint32_t number = next_number();
    vorn_emit_op(nullptr, VORN_JMP, nullptr, nullptr)->op1.opline_num = target;
    return number;
}
uint32_t jump_if(uint8_t opcode, const znode* condition, uint32_t target)
{
    uint32_t number = next_number();
    vorn_emit_op(nullptr, opcode, condition, nullptr)->op2.opline_num = target;
    return number;
}

namespace {

uint32_t* target_of(uint32_t number)
{
    vorn_op* opline = at(number);
    return &(opline->opcode == VORN_JMP ? opline->op1 : opline->op2).opline_num;
}
} // namespace

uint32_t jump_target(uint32_t number) { return *target_of(number); }
void set_jump_target(uint32_t number, uint32_t target) { *target_of(number) = target; }

} // namespace emit

// --- Literals

uint32_t vorn_add_literal(qval* value)
{
    vorn_op_array* op_array = active();
    uint32_t index = op_array->last_literal;
    if (index >= compiler_globals.context.literals_size) {
        const uint32_t size = index < 16 ? 16 : index * 2; // in proportion: generated files have 100,000 literals
        op_array->literals = static_cast<qval*>(_erealloc(op_array->literals, size * sizeof(qval)));
        compiler_globals.context.literals_size = size;
    }
    if (value->type == QVAL_TYPE_STRING) qval_set_string(value, vorn_new_interned_string(value->str));
    qval* literal = &op_array->literals[index];
    qval_copy_value(literal, value);
    literal->cache_slot = 0;
    op_array->last_literal++;
    return index;
}

uint32_t vorn_add_literal_string(vorn_string* string)
{
    qval value;
    qval_set_string(&value, string);
    return vorn_add_literal(&value);
}

uint32_t vorn_add_func_name_literal(vorn_string* name)
{
    uint32_t index = vorn_add_literal_string(name);
    vorn_add_literal_string(vorn_string_tolower(emit::literal(index)->str));
    return index;
}

uint32_t vorn_add_ns_func_name_literal(vorn_string* name)
{
    uint32_t index = vorn_add_func_name_literal(name);
    name = emit::literal(index)->str;
    if (const char* backslash = last_backslash(name)) add_last_part(name, backslash, true);
    return index;
}

uint32_t vorn_add_const_name_literal(vorn_string* name, bool unqualified)
{
    uint32_t index = vorn_add_literal_string(name);
    name = emit::literal(index)->str;
    if (const char* backslash = last_backslash(name)) {
        vorn_add_literal_string(lower_case_head(name, backslash - name->val));
        if (unqualified) add_last_part(name, backslash, false);
    } else {
        vorn_add_literal_string(vorn_string_hold(name));
    }
    return index;
}

// --- Variables

uint32_t vorn_lookup_cv(vorn_string* name)
{
    vorn_op_array* op_array = active();
    name = vorn_new_interned_string(vorn_string_hold(name)); // so the same name is the same string
    uint32_t i = 0;
    while (i < op_array->last_var && op_array->vars[i] != name) i++;
    if (i == op_array->last_var) {
        if (i >= compiler_globals.context.vars_size) {
            op_array->vars = static_cast<vorn_string**>(_erealloc(op_array->vars, (i + 16) * sizeof(vorn_string*)));
            compiler_globals.context.vars_size = i + 16;
        }
        op_array->vars[i] = name;
        op_array->last_var++;
    }
    return (VORN_FRAME_SLOTS + i) * sizeof(qval);
}

vorn_string* vorn_get_compiled_variable_name(const vorn_op_array* op_array, uint32_t offset)
{
    return op_array->vars[offset / sizeof(qval) - VORN_FRAME_SLOTS];
}

int vorn_try_compile_cv(znode* result, vorn_ast* ast)
{
    vorn_ast* name_ast = ast->kind == VORN_AST_VAR ? ast->child[0] : ast;
    if (name_ast->kind != VORN_AST_QVAL) return -1;
    qval* name = vorn_ast_get_qval(name_ast);
    convert_to_string(name);
    if (vorn_is_auto_global(name->str)) return -1;
    qval_set_string(name, vorn_new_interned_string(name->str));
    result->op_type = VORN_OPERAND_CV;
    result->u.op.var = vorn_lookup_cv(name->str);
    return 0;
}

bool vorn_is_this_fetch(const vorn_ast* ast)
{
    if (ast->kind != VORN_AST_VAR || ast->child[0]->kind != VORN_AST_QVAL) return false;
    const qval* name = vorn_ast_get_qval(ast->child[0]);
    return name->type == QVAL_TYPE_STRING && vorn_string_equals_literal(name->str, "this");
}

void vorn_emit_static_var(vorn_string* name, qval* value, uint32_t by_ref_flags)
{
    vorn_op_array* op_array = active();
    if (vorn_string_equals_literal(name, "this")) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use $this as static variable");
    if (!op_array->static_variables) {
        if (op_array->scope) op_array->scope->ce_flags |= VORN_CLASS_HAS_STATIC_IN_METHODS;
        op_array->static_variables = vorn_new_array(1);
    }
    value = vorn_hash_update(op_array->static_variables, name, value);

    znode variable = { VORN_OPERAND_CV, 0, {} };
    variable.u.op.var = vorn_lookup_cv(name);
    uint32_t offset = reinterpret_cast<char*>(value) - reinterpret_cast<char*>(op_array->static_variables->buckets);
    vorn_emit_op(nullptr, VORN_BIND_STATIC, &variable, nullptr)->extended_value = offset | by_ref_flags;
}

void vorn_adjust_for_fetch_type(vorn_op* opline, znode* result, uint32_t fetch_type)
{
    uint8_t distance = opline->opcode == VORN_FETCH_STATIC_PROP_R ? 1 : 3;
    opline->opcode += distance * fetch_type;
    if (fetch_type != VORN_ACCESS_READ && fetch_type != VORN_ACCESS_ISSET) return;
    opline->result_type = VORN_OPERAND_TMP;
    if (result) result->op_type = VORN_OPERAND_TMP;
}

// --- Results that nobody wants, and results of calls that are written to

void vorn_emit_free(znode* node)
{
    switch (node->op_type) {
    case VORN_OPERAND_TMP: return free_tmp(node);
    case VORN_OPERAND_VAR: return free_var(node);
    case VORN_OPERAND_CONST: return qval_release_plain(&node->u.constant);
    }
}

void vorn_emit_separate_if_call(const znode* result, vorn_ast* ast, uint32_t fetch_type)
{
    if (fetch_type == VORN_ACCESS_READ || fetch_type == VORN_ACCESS_ISSET || !compiling::is_call(ast)) return;
    emit::require_written_result(result);
    vorn_op* opline = vorn_emit_op(nullptr, VORN_SEPARATE, result, nullptr);
    emit::set_result(opline, result);
}

// --- Marks for debuggers and profilers

void vorn_emit_ext_stmt_always() { vorn_emit_next_op()->opcode = VORN_EXT_STMT; }
void vorn_emit_ext_stmt()
{
    if (compiling::has_option(VORN_COMPILE_EXTENDED_STMT)) vorn_emit_ext_stmt_always();
}
void vorn_emit_ext_fcall_begin()
{
    if (compiling::has_option(VORN_COMPILE_EXTENDED_FCALL)) vorn_emit_next_op()->opcode = VORN_EXT_FCALL_BEGIN;
}
void vorn_emit_ext_fcall_end()
{
    if (compiling::has_option(VORN_COMPILE_EXTENDED_FCALL)) vorn_emit_next_op()->opcode = VORN_EXT_FCALL_END;
}

// --- Returning

void vorn_emit_final_return(bool return_one)
{
    uint32_t flags = active()->fn_flags;
    if (flags & VORN_FN_HAS_RETURN_TYPE && !(flags & VORN_FN_GENERATOR)) vorn_emit_return_type_check(nullptr, active()->arg_info - 1, true);

    znode value = { VORN_OPERAND_CONST, 0, {} };
    if (return_one)
        qval_set_int(&value.u.constant, 1);
    else
        qval_set_null(&value.u.constant);
    vorn_emit_op(nullptr, flags & VORN_FN_RETURNS_REFERENCE ? VORN_RETURN_BY_REF : VORN_RETURN, &value, nullptr)->extended_value
        = static_cast<uint32_t>(-1);
}

void vorn_emit_return_type_check(znode* expr, const vorn_arg_info* return_info, bool implicit)
{
    vorn_type type = return_info->type;
    if (!vorn_type_is_set(type)) return;

    if (type.type_mask & VORN_TYPE_MAY_BE_VOID) {
        if (!expr) return;
        if (expr->op_type == VORN_OPERAND_CONST && expr->u.constant.type == QVAL_TYPE_NULL)
            vorn_error_noreturn(E_COMPILE_ERROR, "A void function must not return a value (did you mean \"return;\" instead of \"return null;\"?)");
        vorn_error_noreturn(E_COMPILE_ERROR, "A void function must not return a value");
    }
    if (!expr && !implicit) {
        if (type.type_mask & VORN_TYPE_MAY_BE_NULL)
            vorn_error_noreturn(
                E_COMPILE_ERROR, "A function with return type must return a value (did you mean \"return null;\" instead of \"return;\"?)");
        vorn_error_noreturn(E_COMPILE_ERROR, "A function with return type must return a value");
    }
    if (expr) {
        if ((type.type_mask & VORN_TYPE_MASK) == VORN_TYPE_MAY_BE_ANY) return;
        if (expr->op_type == VORN_OPERAND_CONST && type.type_mask & 1u << expr->u.constant.type) return;
    }

    vorn_op* opline = vorn_emit_op(nullptr, VORN_VERIFY_RETURN_TYPE, expr, nullptr);
    // A conversion needs a place to write to.
    if (expr && expr->op_type == VORN_OPERAND_CONST) emit::make_tmp_result(expr, opline);
    if (type.type_mask & VORN_TYPE_LIST)
        opline->op2.num = emit::cache_slots((static_cast<vorn_type_list*>(type.ptr))->num_types);
    else if (type.type_mask & VORN_TYPE_CLASS_KINDS)
        opline->op2.num = emit::cache_slots(1);
}

// --- Leaving loops and finally blocks early

vorn_brk_cont_element* vorn_get_next_brk_cont_element()
{
    vorn_op_array_context& context = compiler_globals.context;
    context.last_brk_cont++;
    context.brk_cont_array
        = static_cast<vorn_brk_cont_element*>(_erealloc(context.brk_cont_array, context.last_brk_cont * sizeof(vorn_brk_cont_element)));
    return &context.brk_cont_array[context.last_brk_cont - 1];
}

bool vorn_handle_loops_and_finally_ex(int64_t depth, const znode* return_value)
{
    auto* first = static_cast<vorn_loop_var*>(vorn_stack_base(&compiler_globals.loop_var_stack));
    for (int i = vorn_stack_count(&compiler_globals.loop_var_stack); i-- > 0;) {
        const vorn_loop_var entry = first[i];
        znode variable = { entry.var_type, 0, {} };
        variable.u.op.var = entry.var_num;
        switch (entry.opcode) {
        case VORN_RETURN: return depth == 0;
        case VORN_FAST_CALL: {
            vorn_op* opline = vorn_emit_next_op();
            opline->opcode = VORN_FAST_CALL;
            opline->op1.num = entry.try_catch_offset;
            variable.op_type = VORN_OPERAND_TMP;
            emit::set_result(opline, &variable);
            if (return_value) {
                if (return_value->op_type == VORN_OPERAND_CONST) qval_hold(&return_value->u.constant);
                emit::set_op2(opline, return_value);
            }
            break;
        }
        case VORN_DISCARD_EXCEPTION:
            variable.op_type = VORN_OPERAND_TMP;
            vorn_emit_op(nullptr, VORN_DISCARD_EXCEPTION, &variable, nullptr);
            break;
        default:
            // The loop that is left to its end frees its variable there.
            if (depth <= 1) return true;
            depth--;
            if (entry.opcode != VORN_NOP) vorn_emit_op(nullptr, entry.opcode, &variable, nullptr)->extended_value = VORN_FREE_ON_RETURN;
        }
    }
    return depth == 0;
}

bool vorn_handle_loops_and_finally(const znode* return_value)
{
    return vorn_handle_loops_and_finally_ex(vorn_stack_count(&compiler_globals.loop_var_stack) + 1, return_value);
}

// --- Delayed instructions and nullsafe chains

uint32_t vorn_delayed_compile_begin() { return vorn_stack_count(&compiler_globals.delayed_oplines_stack); }

vorn_op* vorn_delayed_emit_op(znode* result, uint8_t opcode, const znode* op1, const znode* op2)
{
    vorn_op opline = {};
    opline.opcode = opcode;
    opline.lineno = compiler_globals.compiled_lineno;
    if (op1) emit::set_op1(&opline, op1);
    if (op2) emit::set_op2(&opline, op2);
    if (result) set_new_result(&opline, result, VORN_OPERAND_VAR);
    vorn_stack_push(&compiler_globals.delayed_oplines_stack, &opline);
    return static_cast<vorn_op*>(vorn_stack_top(&compiler_globals.delayed_oplines_stack));
}

vorn_op* vorn_delayed_compile_end(uint32_t offset)
{
    vorn_stack* stack = &compiler_globals.delayed_oplines_stack;
    uint32_t count = vorn_stack_count(stack);
    vorn_op* opline = nullptr;
    for (uint32_t i = offset; i < count; i++) {
        opline = vorn_emit_next_op();
        *opline = (static_cast<vorn_op*>(vorn_stack_base(stack)))[i];
        if (opline->opcode == VORN_JMP_NULL) vorn_short_circuiting_push(emit::next_number() - 1);
    }
    stack->top = offset;
    return opline;
}

uint32_t vorn_short_circuiting_checkpoint() { return vorn_stack_count(&compiler_globals.short_circuiting_opnums); }
void vorn_short_circuiting_push(uint32_t opline_num) { vorn_stack_push(&compiler_globals.short_circuiting_opnums, &opline_num); }

void vorn_short_circuiting_commit(uint32_t checkpoint, const znode* result, vorn_ast* ast)
{
    if (vorn_short_circuiting_checkpoint() == checkpoint) return;
    bool is_test = ast->kind == VORN_AST_ISSET || ast->kind == VORN_AST_EMPTY;
    bool is_chain = (ast->kind >= VORN_AST_DIM && ast->kind <= VORN_AST_STATIC_PROP)
        || (ast->kind >= VORN_AST_METHOD_CALL && ast->kind <= VORN_AST_STATIC_CALL);
    if (!is_test && (!is_chain || ast->attr & VORN_SHORT_CIRCUITING_INNER)) return;

    vorn_stack* stack = &compiler_globals.short_circuiting_opnums;
    while (static_cast<uint32_t>(vorn_stack_count(stack)) > checkpoint) {
        vorn_op* opline = emit::at(vorn_stack_int_top(stack));
        opline->op2.opline_num = emit::next_number();
        emit::set_result(opline, result);
        if (is_test) opline->extended_value = ast->kind == VORN_AST_ISSET ? VORN_GIVES_FALSE : VORN_GIVES_TRUE;
        vorn_stack_del_top(stack);
    }
}

bool vorn_is_smart_branch(const vorn_op* opline) { return vorn_is_test(opline->opcode); }

vorn_op* vorn_compile_rope_add(vorn_op* opline, znode* result, uint32_t num, const znode* elem)
{
    if (num == 0) {
        result->op_type = VORN_OPERAND_TMP;
        result->u.op.var = static_cast<uint32_t>(-1);
        opline->opcode = VORN_ROPE_INIT;
    } else {
        opline->opcode = VORN_ROPE_ADD;
        emit::set_op1(opline, result);
    }
    emit::set_op2(opline, elem);
    emit::set_result(opline, result);
    opline->extended_value = num;
    return opline;
}

void vorn_memoized_expr_dtor(qval* slot)
{
    auto* node = static_cast<znode*>(slot->ptr);
    if (node->op_type == VORN_OPERAND_CONST) qval_release_plain(&node->u.constant);
    _efree(node);
}
