/* Assignments: plain, by reference, compound, `??=` and destructuring.

   The target is fetched only after the value has been computed (see variables.cpp); its last fetch then becomes the assignment
   itself, and the value travels in the OP_DATA instruction behind it. */
#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"
#include "Vorn/compiler/compile.h"

namespace {

void reject_this(const vorn_ast* target)
{
    if (vorn_is_this_fetch(target)) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot re-assign $this");
}

bool is_property(const vorn_ast* ast) { return ast->kind == VORN_AST_PROP || ast->kind == VORN_AST_NULLSAFE_PROP; }

/// What the value is must be known before the fetches change anything. They look whether the variable that it comes from is one that they
/// are about to change: it stands `extended_value` instructions behind them.
void point_out_value(vorn_op* data)
{
    if (data->op1_type != VORN_OPERAND_CV) return;
    const auto leads_on = [](const vorn_op* fetch) {
        const bool is_element = fetch->opcode == VORN_FETCH_DIM_W || fetch->opcode == VORN_FETCH_DIM_RW;
        return is_element && fetch[1].op1_type == VORN_OPERAND_VAR && fetch[1].op1.var == fetch->result.var;
    };
    for (vorn_op* fetch = data - 2; fetch >= compiler_globals.active_op_array->opcodes && leads_on(fetch); fetch--)
        fetch->extended_value = static_cast<uint32_t>(data - fetch);
}

/// Turns the last fetch into an assignment with a temporary result and lets the value follow. Returns the OP_DATA.
vorn_op* assign_through(vorn_op* fetch, uint8_t opcode, znode* result, const znode* value)
{
    fetch->opcode = opcode;
    result->op_type = fetch->result_type = VORN_OPERAND_TMP;
    vorn_op* data = vorn_emit_op(nullptr, VORN_OP_DATA, value, nullptr);
    if (opcode == VORN_ASSIGN_DIM || opcode == VORN_ASSIGN_DIM_OP) point_out_value(data);
    return data;
}

uint8_t assignment_opcode(const vorn_ast* target)
{
    return target->kind == VORN_AST_DIM ? VORN_ASSIGN_DIM : target->kind == VORN_AST_STATIC_PROP ? VORN_ASSIGN_STATIC_PROP : VORN_ASSIGN_OBJ;
}

/// The value a variable has at this moment, not the one it has when the result is used.
void compile_snapshot(znode* result, vorn_ast* var_ast)
{
    znode variable;
    if (vorn_is_this_fetch(var_ast))
        vorn_compile_expr(result, var_ast);
    else if (vorn_try_compile_cv(&variable, var_ast) == 0)
        vorn_emit_op_tmp(result, VORN_QM_ASSIGN, &variable, nullptr);
    else
        vorn_compile_simple_var_no_cv(result, var_ast, VORN_ACCESS_READ, false);
}

/// In `$a[…] = $a` the write separates the array first: the value has to be taken before.
void compile_value_for(znode* result, vorn_ast* value_ast, vorn_ast* target)
{
    if (target->kind == VORN_AST_DIM && vorn_is_assign_to_self(target, value_ast))
        compile_snapshot(result, value_ast);
    else
        vorn_compile_expr(result, value_ast);
}

// --- Destructuring

void compile_destructuring(znode* result, vorn_ast* list, vorn_ast* value_ast)
{
    znode value;
    if (vorn_propagate_list_refs(list)) {
        if (!compiling::is_place(value_ast) && !compiling::is_call(value_ast))
            vorn_error_noreturn(E_COMPILE_ERROR, "Cannot assign reference to non referencable value");
        vorn_compile_var(&value, value_ast, VORN_ACCESS_WRITE, true);
        if (compiling::is_call(value_ast)) emit::require_written_result(&value);
        // Also for a compiled variable: the list may assign to it.
        vorn_emit_op(&value, VORN_MAKE_REF, &value, nullptr);
    } else if (value_ast->kind == VORN_AST_VAR) {
        compile_snapshot(&value, value_ast);
    } else {
        vorn_compile_expr(&value, value_ast);
    }
    vorn_compile_list_assign(result, list, &value, list->attr);
}

void check_list_target(vorn_ast* target, uint32_t list_style)
{
    if (target->kind == VORN_AST_ARRAY) {
        if (target->attr == VORN_ARRAY_SYNTAX_LONG) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot assign to array(), use [] instead");
        if (target->attr != list_style) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot mix [] and list()");
        return;
    }
    vorn_ast* base = target;
    while (base->kind == VORN_AST_DIM || base->kind == VORN_AST_PROP) base = base->child[0];
    if ((!compiling::is_place(base) && !compiling::is_call(base)) || vorn_ast_is_short_circuited(base))
        vorn_error_noreturn(E_COMPILE_ERROR, "Assignments can only happen to writable values");
}

/// The key an element is read from: its own, or its place in the list.
void compile_list_key(znode* key, vorn_ast* element, bool is_keyed, uint32_t position)
{
    if (element->kind == VORN_AST_UNPACK) vorn_error_noreturn(E_COMPILE_ERROR, "Spread operator is not supported in assignments");
    if (is_keyed != (element->child[1] != nullptr)) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot mix keyed and unkeyed array entries in assignments");
    if (is_keyed) return vorn_compile_expr(key, element->child[1]);
    key->op_type = VORN_OPERAND_CONST;
    qval_set_int(&key->u.constant, position);
}

void compile_list_element(vorn_ast* element, const znode* value, const znode* key, uint32_t list_style)
{
    vorn_ast* target = element->child[0];
    bool by_reference = element->attr;
    znode fetched;
    check_list_target(target, list_style);
    if (value->op_type == VORN_OPERAND_CONST) qval_hold(&value->u.constant);
    uint8_t opcode = !by_reference ? VORN_FETCH_LIST_R : value->op_type == VORN_OPERAND_CV ? VORN_FETCH_DIM_W : VORN_FETCH_LIST_W;
    vorn_op* opline = vorn_emit_op(&fetched, opcode, value, key);
    compiling::use_integer_dimension(opline, key);
    if (by_reference) vorn_emit_op(&fetched, VORN_MAKE_REF, &fetched, nullptr);

    compiling::assign_fetched(target, &fetched, by_reference);
}

// --- `??=`

/// Stores `value` in the target, whose parts have been computed and kept by now.
void compile_kept_target_assignment(znode* result, vorn_ast* target, const znode* value)
{
    if (target->kind == VORN_AST_VAR) {
        znode variable;
        vorn_compile_var(&variable, target, VORN_ACCESS_WRITE, false);
        vorn_emit_op_tmp(result, VORN_ASSIGN, &variable, value);
        return;
    }
    vorn_op* fetch = vorn_compile_var(result, target, VORN_ACCESS_WRITE, false);
    assign_through(fetch, assignment_opcode(target), result, value);
}

bool holds_slots(const vorn_array* memoized)
{
    for (vorn_element bucket : elements(memoized))
        if (vorn_is_temporary(static_cast<znode*>(bucket.val.ptr)->op_type)) return true;
    return false;
}

} // namespace

void vorn_compile_assign(znode* result, vorn_ast* ast)
{
    vorn_ast *target = ast->child[0], *value_ast = ast->child[1];
    reject_this(target);
    vorn_ensure_writable_variable(target);
    if (target->kind == VORN_AST_ARRAY) return compile_destructuring(result, target, value_ast);

    znode variable, value;
    uint32_t offset = vorn_delayed_compile_begin();
    bool is_variable = target->kind == VORN_AST_VAR;
    vorn_delayed_compile_var(is_variable ? &variable : result, target, VORN_ACCESS_WRITE, false);
    if (!compiling::extended_text(&value, value_ast, target)) compile_value_for(&value, value_ast, target);
    vorn_op* fetch = vorn_delayed_compile_end(offset);
    compiler_globals.compiled_lineno = vorn_ast_get_lineno(target);
    if (is_variable)
        vorn_emit_op_tmp(result, VORN_ASSIGN, &variable, &value);
    else
        assign_through(fetch, assignment_opcode(target), result, &value);
}

void vorn_compile_assign_ref(znode* result, vorn_ast* ast)
{
    vorn_ast *target_ast = ast->child[0], *source_ast = ast->child[1];
    reject_this(target_ast);
    vorn_ensure_writable_variable(target_ast);
    if (vorn_ast_is_short_circuited(source_ast)) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot take reference of a nullsafe chain");

    znode target, source;
    uint32_t offset = vorn_delayed_compile_begin();
    vorn_delayed_compile_var(&target, target_ast, VORN_ACCESS_WRITE, true);
    vorn_compile_var(&source, source_ast, VORN_ACCESS_WRITE, true);
    bool from_call = compiling::is_call(source_ast);
    if (from_call) emit::require_written_result(&source);
    // Fetching the target may change the array that the source lies in: hold on to the source itself.
    bool is_named_variable = target_ast->kind == VORN_AST_VAR && target_ast->child[0]->kind == VORN_AST_QVAL;
    if (!is_named_variable && source_ast->kind != VORN_AST_ZNODE && source.op_type != VORN_OPERAND_CV)
        vorn_emit_op(&source, VORN_MAKE_REF, &source, nullptr);
    vorn_op* fetch = vorn_delayed_compile_end(offset);

    uint32_t flags = from_call ? VORN_VALUE_FROM_CALL : 0;
    if (fetch && (fetch->opcode == VORN_FETCH_OBJ_W || fetch->opcode == VORN_FETCH_STATIC_PROP_W)) {
        fetch->opcode = fetch->opcode == VORN_FETCH_OBJ_W ? VORN_ASSIGN_OBJ_REF : VORN_ASSIGN_STATIC_PROP_REF;
        fetch->extended_value = (fetch->extended_value & ~VORN_PLACE_FOR_REFERENCE) | flags;
        vorn_emit_op(nullptr, VORN_OP_DATA, &source, nullptr);
        *result = target;
    } else {
        vorn_emit_op(result, VORN_ASSIGN_REF, &target, &source)->extended_value = flags;
    }
}

void vorn_compile_compound_assign(znode* result, vorn_ast* ast)
{
    vorn_ast *target = ast->child[0], *value_ast = ast->child[1];
    vorn_ensure_writable_variable(target);

    znode variable, value;
    uint32_t offset = vorn_delayed_compile_begin();
    if (target->kind == VORN_AST_VAR) {
        vorn_delayed_compile_var(&variable, target, VORN_ACCESS_READ_WRITE, false);
        vorn_compile_expr(&value, value_ast);
        vorn_delayed_compile_end(offset);
        vorn_emit_op_tmp(result, VORN_ASSIGN_OP, &variable, &value)->extended_value = ast->attr;
        return;
    }
    vorn_delayed_compile_var(result, target, VORN_ACCESS_READ_WRITE, false);
    compile_value_for(&value, value_ast, target);
    vorn_op* fetch = vorn_delayed_compile_end(offset);
    // The operator takes the place of the cache offset, which moves to the OP_DATA.
    uint32_t cache = fetch->extended_value;
    fetch->extended_value = ast->attr;
    if (target->kind == VORN_AST_DIM) {
        assign_through(fetch, VORN_ASSIGN_DIM_OP, result, &value);
        return;
    }
    uint8_t opcode = is_property(target) ? VORN_ASSIGN_OBJ_OP : VORN_ASSIGN_STATIC_PROP_OP;
    assign_through(fetch, opcode, result, &value)->extended_value = cache;
}

/// The target is compiled twice, to look and to write. Whatever it calls or computes happens once: the first pass keeps a copy of
/// each result, the second one uses the copies up. When there is nothing to write, they are freed.
void vorn_compile_assign_coalesce(znode* result, vorn_ast* ast)
{
    vorn_ast *target = ast->child[0], *value_ast = ast->child[1];
    vorn_ensure_writable_variable(target);
    reject_this(target);

    vorn_array* outer_memoized = compiler_globals.memoized_exprs;
    int outer_mode = compiler_globals.memoize_mode;
    vorn_array memoized;
    _vorn_hash_init(&memoized, 0, vorn_memoized_expr_dtor, false);
    compiler_globals.memoized_exprs = &memoized;

    znode present, value, assigned;
    compiler_globals.memoize_mode = compiling::memoize_compile;
    vorn_compile_var(&present, target, VORN_ACCESS_ISSET, false);
    uint32_t coalesce = emit::next_number();
    vorn_emit_op_tmp(result, VORN_COALESCE, &present, nullptr);

    compiler_globals.memoize_mode = compiling::memoize_none;
    compile_value_for(&value, value_ast, target);

    compiler_globals.memoize_mode = compiling::memoize_reuse;
    compile_kept_target_assignment(&assigned, target, &value);
    emit::set_result(vorn_emit_op(nullptr, VORN_QM_ASSIGN, &assigned, nullptr), result);

    if (holds_slots(&memoized)) {
        uint32_t past_frees = emit::jump();
        emit::set_jump_target_to_next(coalesce);
        for (vorn_element bucket : elements(&memoized))
            if (auto* kept = static_cast<znode*>(bucket.val.ptr); vorn_is_temporary(kept->op_type)) vorn_emit_op(nullptr, VORN_FREE, kept, nullptr);
        emit::set_jump_target_to_next(past_frees);
    } else {
        emit::set_jump_target_to_next(coalesce);
    }

    vorn_hash_destroy(&memoized);
    compiler_globals.memoized_exprs = outer_memoized;
    compiler_globals.memoize_mode = outer_mode;
}

void vorn_compile_list_assign(znode* result, vorn_ast* list, znode* value, uint32_t list_style)
{
    vorn_ast_list* entries = vorn_ast_get_list(list);
    vorn_ast* first = entries->children ? entries->child[0] : nullptr;
    bool is_keyed = first && first->kind == VORN_AST_ARRAY_ELEM && first->child[1], is_empty = true;
    if (value->op_type == VORN_OPERAND_CONST && value->u.constant.type == QVAL_TYPE_STRING)
        qval_set_string(&value->u.constant, vorn_new_interned_string(value->u.constant.str)); // every element adds it as a literal

    for (uint32_t i = 0; i < entries->children; i++) {
        vorn_ast* element = entries->child[i];
        if (!element) {
            if (is_keyed) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use empty array entries in keyed array assignment");
            continue;
        }
        znode key;
        compile_list_key(&key, element, is_keyed, i);
        compile_list_element(element, value, &key, list_style);
        is_empty = false;
    }
    if (is_empty) vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use empty list");
    if (result)
        *result = *value;
    else
        vorn_emit_free(value);
}

// --- Operands that are compiled already

void compiling::assign(vorn_ast* target, const znode* value)
{
    compile_effect(vorn_ast_create_2(VORN_AST_ASSIGN, target, vorn_ast_create_znode(value)));
}

void compiling::assign_reference(vorn_ast* target, const znode* value)
{
    compile_effect(vorn_ast_create_2(VORN_AST_ASSIGN_REF, target, vorn_ast_create_znode(value)));
}

void compiling::assign_fetched(vorn_ast* target, znode* value, bool by_reference)
{
    if (target->kind == VORN_AST_ARRAY)
        vorn_compile_list_assign(nullptr, target, value, target->attr);
    else if (by_reference)
        assign_reference(target, value);
    else
        assign(target, value);
}
