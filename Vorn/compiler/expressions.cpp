/* Expressions: the dispatcher that everything goes through, and the operators and forms that are neither variables nor calls.

   The result of an expression is described in a znode. Constants stay constants as long as possible; what two of them give is
   computed here unless it could fail.
   Chains such as $a . $b . $c … lean to the left and can be thousands of links long: they are walked, never recursed into. */
#include "Vorn/base/errors.h"
#include "Vorn/base/nesting.h"
#include "Vorn/base/operators.h"
#include "Vorn/base/owned.h"
#include "Vorn/compiler/compile.h"
#include "Vorn/compiler/services.h"

namespace {

// --- Constant operands

void set_constant(znode* result, const qval* value)
{
    result->op_type = VORN_OPERAND_CONST;
    result->u.constant = *value;
}
void set_constant_bool(znode* result, bool value)
{
    result->op_type = VORN_OPERAND_CONST;
    qval_set_bool(&result->u.constant, value);
}
void set_constant_int(znode* result, int64_t value)
{
    result->op_type = VORN_OPERAND_CONST;
    qval_set_int(&result->u.constant, value);
}
bool is_constant(const znode* node) { return node->op_type == VORN_OPERAND_CONST; }
bool is_constant_between(const znode* node, uint8_t lowest, uint8_t highest)
{
    return is_constant(node) && node->u.constant.type >= lowest && node->u.constant.type <= highest;
}

// --- Results that are compiled once and used twice: `$a[f()] ??= 1`

void compile_memoized(znode* result, vorn_ast* ast)
{
    if (compiler_globals.memoize_mode == compiling::memoize_reuse) {
        *result = *static_cast<znode*>(vorn_hash_index_find_ptr(compiler_globals.memoized_exprs, reinterpret_cast<uintptr_t>(ast)));
        if (is_constant(result)) qval_hold(&result->u.constant);
        return;
    }
    compiler_globals.memoize_mode = compiling::memoize_none;
    vorn_compile_expr(result, ast);
    compiler_globals.memoize_mode = compiling::memoize_compile;

    auto* kept = static_cast<znode*>(_emalloc(sizeof(znode)));
    *kept = *result;
    if (result->op_type == VORN_OPERAND_VAR)
        vorn_emit_op(kept, VORN_COPY_TMP, result, nullptr);
    else if (result->op_type == VORN_OPERAND_TMP)
        vorn_emit_op_tmp(kept, VORN_COPY_TMP, result, nullptr);
    else if (is_constant(result))
        qval_hold(&result->u.constant);
    vorn_hash_index_update_ptr(compiler_globals.memoized_exprs, reinterpret_cast<uintptr_t>(ast), kept);
}

// --- Operators with two operands

/// $x == true, $x === null and their relatives need only a look at one operand.
bool compile_comparison_with_constant(znode* result, uint32_t opcode, znode* operand, const znode* constant)
{
    if (opcode == VORN_IS_EQUAL || opcode == VORN_IS_NOT_EQUAL) {
        if (!is_constant_between(constant, QVAL_TYPE_FALSE, QVAL_TYPE_TRUE)) return false;
        bool wants_true = (opcode == VORN_IS_EQUAL) == (constant->u.constant.type == QVAL_TYPE_TRUE);
        vorn_emit_op_tmp(result, wants_true ? VORN_BOOL : VORN_BOOL_NOT, operand, nullptr);
        return true;
    }
    if (opcode == VORN_IS_IDENTICAL || opcode == VORN_IS_NOT_IDENTICAL) {
        if (!is_constant_between(constant, QVAL_TYPE_NULL, QVAL_TYPE_TRUE)) return false;
        uint32_t mask = 1u << constant->u.constant.type;
        vorn_emit_op_tmp(result, VORN_TYPE_CHECK, operand, nullptr)->extended_value
            = opcode == VORN_IS_IDENTICAL ? mask : VORN_TYPE_MAY_BE_ANY - mask;
        return true;
    }
    return false;
}

void prepare_concat_operand(znode* operand)
{
    if (!is_constant(operand)) return;
    if (operand->u.constant.type != QVAL_TYPE_ARRAY) return convert_to_string(&operand->u.constant);
    znode array = *operand; // the conversion warns, so it belongs to run time
    vorn_emit_op_tmp(operand, VORN_CAST, &array, nullptr)->extended_value = QVAL_TYPE_STRING;
}

void compile_binary_op(znode* result, vorn_ast* ast, znode* left)
{
    znode right;
    uint32_t opcode = ast->attr;
    vorn_compile_expr(&right, ast->child[1]);
    if (is_constant(left) && is_constant(&right)) {
        qval value;
        if (compiling::fold_binary(&value, opcode, &left->u.constant, &right.u.constant)) {
            qval_release_plain(&left->u.constant);
            qval_release_plain(&right.u.constant);
            return set_constant(result, &value);
        }
    }
    if (is_constant(left) ? compile_comparison_with_constant(result, opcode, &right, left)
                          : compile_comparison_with_constant(result, opcode, left, &right))
        return;
    if (opcode == VORN_CONCAT) {
        prepare_concat_operand(left);
        prepare_concat_operand(&right);
        if (is_constant(left) && is_constant(&right)) opcode = VORN_FAST_CONCAT;
    }
    vorn_emit_op_tmp(result, opcode, left, &right);
}

/// a > b is b < a, but a is still computed first.
void compile_greater(znode* result, vorn_ast* ast, znode* left)
{
    znode right;
    bool or_equal = ast->kind == VORN_AST_GREATER_EQUAL;
    vorn_compile_expr(&right, ast->child[1]);
    if (is_constant(left) && is_constant(&right)) {
        qval value;
        (or_equal ? is_smaller_or_equal_function : is_smaller_function)(&value, &right.u.constant, &left->u.constant);
        qval_release_plain(&left->u.constant);
        qval_release_plain(&right.u.constant);
        return set_constant(result, &value);
    }
    vorn_emit_op_tmp(result, or_equal ? VORN_IS_SMALLER_OR_EQUAL : VORN_IS_SMALLER, &right, left);
}

void compile_short_circuiting(znode* result, vorn_ast* ast, znode* left)
{
    bool is_or = ast->kind == VORN_AST_OR;
    znode right;
    if (is_constant(left)) {
        bool decided = qval_is_true(&left->u.constant) == is_or;
        qval_release_plain(&left->u.constant);
        if (decided) return set_constant_bool(result, is_or);

        vorn_compile_expr(&right, ast->child[1]);
        if (!is_constant(&right)) {
            vorn_emit_op_tmp(result, VORN_BOOL, &right, nullptr);
            return;
        }
        bool value = qval_is_true(&right.u.constant);
        qval_release_plain(&right.u.constant);
        return set_constant_bool(result, value);
    }

    uint32_t jump = emit::next_number();
    vorn_op* opline = vorn_emit_op(nullptr, is_or ? VORN_JMPNZ_EX : VORN_JMPZ_EX, left, nullptr);
    if (left->op_type == VORN_OPERAND_TMP) {
        znode slot = *left;
        emit::set_result(opline, &slot);
        *result = slot;
    } else {
        emit::make_tmp_result(result, opline);
    }
    vorn_compile_expr(&right, ast->child[1]);
    emit::set_result(vorn_emit_op(nullptr, VORN_BOOL, &right, nullptr), result);
    emit::set_jump_target_to_next(jump);
}

/// The operators that lean to the left below `ast`, as long as they belong to the chain.
struct operator_chain {
    uint32_t length = 0;
    vorn_ast* first_operand;
    vorn_ast** operators; // the outermost one first
    vorn_ast* few[8];

    template <typename Belongs> operator_chain(vorn_ast* ast, Belongs belongs)
        : first_operand(ast)
    {
        for (; belongs(first_operand); first_operand = first_operand->child[0]) length++;
        operators = length <= 8 ? few : static_cast<vorn_ast**>(vorn_arena_alloc(&compiler_globals.ast_arena, length * sizeof(vorn_ast*)));
        for (uint32_t i = 0; i < length; i++, ast = ast->child[0]) operators[i] = ast;
    }
};

void compile_operators(znode* result, vorn_ast* ast)
{
    operator_chain chain(ast, [](const vorn_ast* node) { return compiling::is_left_leaning(node->kind); });
    vorn_compile_expr(result, chain.first_operand);
    for (uint32_t i = chain.length; i-- > 0;) {
        vorn_ast* operation = chain.operators[i];
        znode left = *result;
        switch (operation->kind) {
        case VORN_AST_BINARY_OP: compile_binary_op(result, operation, &left); break;
        case VORN_AST_AND:
        case VORN_AST_OR: compile_short_circuiting(result, operation, &left); break;
        default: compile_greater(result, operation, &left);
        }
    }
}

// --- Operators with one operand

void compile_unary_pm(znode* result, vorn_ast* ast)
{
    znode operand, factor;
    vorn_compile_expr(&operand, ast->child[0]);
    qval value;
    if (is_constant(&operand) && compiling::fold_sign(&value, ast->kind, &operand.u.constant)) {
        qval_release_plain(&operand.u.constant);
        return set_constant(result, &value);
    }
    set_constant_int(&factor, ast->kind == VORN_AST_UNARY_PLUS ? 1 : -1);
    vorn_emit_op_tmp(result, VORN_MUL, &operand, &factor);
}

void compile_unary_op(znode* result, vorn_ast* ast)
{
    znode operand;
    vorn_compile_expr(&operand, ast->child[0]);
    qval value;
    if (is_constant(&operand) && compiling::fold_unary(&value, ast->attr, &operand.u.constant)) {
        qval_release_plain(&operand.u.constant);
        return set_constant(result, &value);
    }
    vorn_emit_op_tmp(result, ast->attr, &operand, nullptr);
}

void compile_cast(znode* result, vorn_ast* ast)
{
    znode operand;
    vorn_compile_expr(&operand, ast->child[0]);
    if (ast->attr == QVAL_TYPE_BOOL) {
        vorn_emit_op_tmp(result, VORN_BOOL, &operand, nullptr);
        return;
    }
    if (ast->attr == QVAL_TYPE_NULL) vorn_error_noreturn(E_COMPILE_ERROR, "The (unset) cast is no longer supported");
    vorn_emit_op_tmp(result, VORN_CAST, &operand, nullptr)->extended_value = ast->attr;
}

/// A compiled variable would be read by whoever uses the result, after the silence has ended.
void compile_in_silence(znode* result, vorn_ast* ast)
{
    if (ast->kind == VORN_AST_VAR)
        vorn_compile_simple_var_no_cv(result, ast, VORN_ACCESS_READ, false);
    else
        vorn_compile_expr(result, ast);
}

void compile_silence(znode* result, vorn_ast* ast)
{
    znode level;
    vorn_emit_op_tmp(&level, VORN_BEGIN_SILENCE, nullptr, nullptr);
    const vorn_loop_var silence = { VORN_END_SILENCE, VORN_OPERAND_TMP, level.u.op.var, 0 };
    vorn_stack_push(&compiler_globals.loop_var_stack, &silence);
    compile_in_silence(result, ast->child[0]);
    vorn_stack_del_top(&compiler_globals.loop_var_stack);
    vorn_emit_op(nullptr, VORN_END_SILENCE, &level, nullptr);
}

/// What the outermost @ around has saved; unused when there is none.
znode saved_by_silence()
{
    znode level = { VORN_OPERAND_UNUSED, 0, {} };
    const auto* entries = static_cast<const vorn_loop_var*>(vorn_stack_base(&compiler_globals.loop_var_stack));
    for (int i = vorn_stack_count(&compiler_globals.loop_var_stack); i-- > 0 && entries[i].opcode != VORN_RETURN;) {
        if (entries[i].opcode != VORN_END_SILENCE) continue;
        level.op_type = VORN_OPERAND_TMP;
        level.u.op.var = entries[i].var_num;
    }
    return level;
}

// --- Choices

/// Whether an instruction makes a value all by itself, so that it can put it into any slot. Not those whose results are taken to need no
/// release, like BOOL_NOT: other branches may bring a string.
bool makes_whole_value(uint8_t opcode)
{
    switch (opcode) {
    case VORN_BW_NOT:
    case VORN_CONCAT:
    case VORN_SPACESHIP:
    case VORN_FAST_CONCAT:
    case VORN_ROPE_END:
    case VORN_CAST:
    case VORN_TYPE_CHECK:
    case VORN_INSTANCEOF:
    case VORN_FETCH_DIM_R:
    case VORN_FETCH_OBJ_R:
    case VORN_FETCH_STATIC_PROP_R:
    case VORN_FETCH_CONSTANT:
    case VORN_FETCH_CLASS_CONSTANT:
    case VORN_STRLEN:
    case VORN_COUNT: return true;
    default: return vorn_is_arithmetic(opcode) || (opcode >= VORN_BOOL_XOR && opcode <= VORN_IS_SMALLER_OR_EQUAL);
    }
}

/// The instruction that made the value, when it is the last one and nothing else writes the slot. Branches that met in an older slot do, and
/// so does the jump of a nullsafe chain.
vorn_op* sole_producer(const znode* value, const vorn_ast* ast)
{
    bool is_newest = value->op_type == VORN_OPERAND_TMP && value->u.op.var + 1 == compiler_globals.active_op_array->T;
    if (!is_newest || vorn_ast_is_short_circuited(ast)) return nullptr;
    vorn_op* opline = emit::at(emit::next_number() - 1);
    bool is_it = opline->result_type == VORN_OPERAND_TMP && opline->result.var == value->u.op.var && makes_whole_value(opline->opcode);
    return is_it ? opline : nullptr;
}

void compile_conditional(znode* result, vorn_ast* ast)
{
    vorn_ast *condition_ast = ast->child[0], *true_ast = ast->child[1], *false_ast = ast->child[2];
    compiling::check_nested_conditional(ast);
    uint32_t past_branch;
    if (true_ast) {
        compiling::open_jumps to_false;
        compiling::jump_when(condition_ast, false, &to_false);
        compiling::deliver_first(result, true_ast);
        past_branch = emit::jump();
        to_false.lead_here();
    } else {
        znode condition;
        vorn_compile_expr(&condition, condition_ast);
        past_branch = emit::next_number();
        vorn_emit_op_tmp(result, VORN_JMP_SET, &condition, nullptr);
    }
    compiling::deliver(result, false_ast);
    emit::set_jump_target_to_next(past_branch);
}

void compile_coalesce(znode* result, vorn_ast* ast)
{
    znode value;
    vorn_compile_var(&value, ast->child[0], VORN_ACCESS_ISSET, false);
    uint32_t jump = emit::next_number();
    vorn_emit_op_tmp(result, VORN_COALESCE, &value, nullptr);
    compiling::deliver(result, ast->child[1]);
    emit::set_jump_target_to_next(jump);
}

// --- Constants and class names

void compile_magic_const(znode* result, vorn_ast* ast)
{
    if (vorn_try_ct_eval_magic_const(&result->u.constant, ast->attr, ast->lineno)) {
        result->op_type = VORN_OPERAND_CONST;
        return;
    }
    // __CLASS__ inside a trait: the class that uses the trait.
    vorn_emit_op_tmp(result, VORN_FETCH_CLASS_NAME, nullptr, nullptr)->op1.num = VORN_LOOKUP_SELF;
}

/// The offset just behind a __halt_compiler() that ends the file.
bool find_halt_offset(znode* result)
{
    vorn_ast* last = compiler_globals.ast;
    while (last && last->kind == VORN_AST_STMT_LIST && vorn_ast_get_list(last)->children)
        last = vorn_ast_get_list(last)->child[vorn_ast_get_list(last)->children - 1];
    if (!last || last->kind != VORN_AST_HALT_COMPILER) return false;
    set_constant_int(result, vorn_ast_get_qval(last->child[0])->lval);
    return true;
}

void compile_const(znode* result, vorn_ast* ast)
{
    vorn_ast* name_ast = ast->child[0];
    vorn_string* written = vorn_ast_get_str(name_ast);
    bool is_fully_qualified;
    string_ref name(vorn_resolve_const_name(written, name_ast->attr, &is_fully_qualified));
    bool is_halt_offset = vorn_string_equals_literal(name, "__COMPILER_HALT_OFFSET__")
        || (name_ast->attr != VORN_NAME_RELATIVE && vorn_string_equals_literal(written, "__COMPILER_HALT_OFFSET__"));
    if (is_halt_offset && find_halt_offset(result)) return;
    if (vorn_try_ct_eval_const(&result->u.constant, name, is_fully_qualified)) {
        result->op_type = VORN_OPERAND_CONST;
        return;
    }
    bool try_global = !is_fully_qualified && compiler_globals.file_context.current_namespace;
    vorn_op* opline = vorn_emit_op_tmp(result, VORN_FETCH_CONSTANT, nullptr, nullptr);
    opline->op1.num = try_global ? VORN_CONSTANT_UNQUALIFIED_IN_NAMESPACE : 0;
    opline->op2_type = VORN_OPERAND_CONST;
    opline->op2.constant = vorn_add_const_name_literal(name.give_away(), try_global);
    opline->extended_value = emit::cache_slots(1);
}

void compile_class_const(znode* result, vorn_ast* ast)
{
    vorn_eval_const_expr(&ast->child[0]);
    vorn_eval_const_expr(&ast->child[1]);
    vorn_ast *class_ast = ast->child[0], *name_ast = ast->child[1];
    if (name_ast->kind == VORN_AST_QVAL && compiling::fold_class_constant(&result->u.constant, class_ast, vorn_ast_get_str(name_ast))) {
        result->op_type = VORN_OPERAND_CONST;
        return;
    }
    znode class_node, name_node;
    vorn_compile_class_ref(&class_node, class_ast, VORN_LOOKUP_EXCEPTION);
    vorn_compile_expr(&name_node, name_ast);
    vorn_op* opline = vorn_emit_op_tmp(result, VORN_FETCH_CLASS_CONSTANT, nullptr, &name_node);
    compiling::set_class_op1(opline, &class_node);
    opline->extended_value = emit::cache_slots(2);
}

void compile_class_name(znode* result, vorn_ast* ast)
{
    vorn_ast* class_ast = ast->child[0];
    if (class_ast->kind == VORN_AST_QVAL) {
        if (vorn_ast_get_qval(class_ast)->type != QVAL_TYPE_STRING) vorn_error_noreturn(E_COMPILE_ERROR, "Illegal class name");
        if (vorn_try_compile_const_expr_resolve_class_name(&result->u.constant, class_ast)) {
            result->op_type = VORN_OPERAND_CONST;
            return;
        }
        vorn_emit_op_tmp(result, VORN_FETCH_CLASS_NAME, nullptr, nullptr)->op1.num = vorn_get_class_fetch_type(vorn_ast_get_str(class_ast));
        return;
    }
    znode object;
    vorn_compile_expr(&object, class_ast);
    if (is_constant(&object))
        vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use \"::class\" on value of type %s", vorn_qval_type_name(&object.u.constant));
    vorn_emit_op_tmp(result, VORN_FETCH_CLASS_NAME, &object, nullptr);
}

void compile_instanceof(znode* result, vorn_ast* ast)
{
    znode object, class_node;
    vorn_compile_expr(&object, ast->child[0]);
    if (is_constant(&object)) {
        qval_release_plain(&object.u.constant);
        return set_constant_bool(result, false);
    }
    vorn_compile_class_ref(&class_node, ast->child[1], VORN_LOOKUP_NO_AUTOLOAD | VORN_LOOKUP_EXCEPTION);
    vorn_op* opline = vorn_emit_op_tmp(result, VORN_INSTANCEOF, &object, nullptr);
    compiling::set_class_op2(opline, &class_node);
    if (is_constant(&class_node)) opline->extended_value = emit::cache_slots(1);
}

// --- Arrays and interpolated strings

/// '5' as a key is 5.
void use_integer_key(znode* key)
{
    uint64_t index;
    if (!is_constant_between(key, QVAL_TYPE_STRING, QVAL_TYPE_STRING)) return;
    if (!vorn_is_numeric_key(key->u.constant.str->val, key->u.constant.str->len, &index)) return;
    qval_release_plain(&key->u.constant);
    qval_set_int(&key->u.constant, index);
}

/// Emits the instruction that adds the element; the first one also makes the array. True when the key is a constant string.
bool compile_array_element(znode* array, vorn_ast* element, uint32_t count, bool is_first)
{
    znode value, key;
    vorn_ast* key_ast = element->child[1];
    if (key_ast) {
        vorn_compile_expr(&key, key_ast);
        use_integer_key(&key);
    }
    if (element->attr) {
        vorn_ensure_writable_variable(element->child[0]);
        vorn_compile_var(&value, element->child[0], VORN_ACCESS_WRITE, true);
    } else {
        vorn_compile_expr(&value, element->child[0]);
    }
    bool has_string_key = key_ast && is_constant_between(&key, QVAL_TYPE_STRING, QVAL_TYPE_STRING);
    vorn_op* opline;
    if (is_first) {
        opline = vorn_emit_op_tmp(array, VORN_INIT_ARRAY, &value, key_ast ? &key : nullptr);
        opline->extended_value = count << VORN_ELEMENT_COUNT_SHIFT;
    } else {
        opline = vorn_emit_op(nullptr, VORN_ADD_ARRAY_ELEMENT, &value, key_ast ? &key : nullptr);
        emit::set_result(opline, array);
    }
    if (element->attr) opline->extended_value |= VORN_ELEMENT_BY_REFERENCE;
    return has_string_key;
}

void compile_unpacked_element(znode* array, vorn_ast* element, bool is_first)
{
    znode value;
    vorn_compile_expr(&value, element->child[0]);
    if (is_first) vorn_emit_op_tmp(array, VORN_INIT_ARRAY, nullptr, nullptr);
    emit::set_result(vorn_emit_op(nullptr, VORN_ADD_ARRAY_UNPACK, &value, nullptr), array);
}

void compile_array(znode* result, vorn_ast* ast)
{
    if (vorn_try_ct_eval_array(&result->u.constant, ast)) {
        result->op_type = VORN_OPERAND_CONST;
        return;
    }
    uint32_t init = 0;
    bool has_string_keys = false, is_first = true;
    for (vorn_ast* element : vorn_ast_list_children(ast)) {
        if (element->kind == VORN_AST_UNPACK)
            compile_unpacked_element(result, element, is_first);
        else if (compile_array_element(result, element, vorn_ast_get_list(ast)->children, is_first))
            has_string_keys = true;
        // The one that made the array is the last instruction, or the one before an unpacked first element.
        if (is_first) init = emit::next_number() - (element->kind == VORN_AST_UNPACK ? 2 : 1);
        is_first = false;
    }
    if (has_string_keys) emit::at(init)->extended_value |= VORN_ELEMENTS_HAVE_KEYS;
}

/// The parts of a string under construction lie in consecutive temporaries. The temporaries can only be taken when the number of parts
/// is known: until then the instructions name slot -1.
void finish_rope(znode* result, uint32_t first, uint32_t count)
{
    uint32_t rope = compiler_globals.active_op_array->T;
    compiler_globals.active_op_array->T += emit::rope_slots(count);
    uint32_t last = emit::next_number() - 1;
    for (uint32_t i = first; i <= last; i++) {
        vorn_op* opline = emit::at(i);
        if (opline->opcode != VORN_ROPE_INIT && opline->opcode != VORN_ROPE_ADD) continue;
        if (opline->result.var != static_cast<uint32_t>(-1)) continue; // belongs to a string inside this one
        opline->result.var = rope;
        if (opline->opcode == VORN_ROPE_ADD) opline->op1.var = rope;
    }
    emit::at(last)->opcode = VORN_ROPE_END;
    emit::make_tmp_result(result, emit::at(last));
}

/// One or two parts need no rope: a conversion or a concatenation takes the place of the last instruction.
void replace_short_rope(znode* result, uint32_t first, uint32_t count)
{
    vorn_op *opline = emit::at(emit::next_number() - 1), *init = emit::at(first);
    opline->op1 = init->op2;
    opline->op1_type = init->op2_type;
    if (count == 1) {
        opline->opcode = VORN_CAST;
        opline->extended_value = QVAL_TYPE_STRING;
        opline->op2_type = VORN_OPERAND_UNUSED;
        opline->op2.num = 0;
    } else {
        opline->opcode = VORN_FAST_CONCAT;
        opline->extended_value = 0;
        if (opline == init + 1) {
            *init = *opline;
            opline = init;
            compiler_globals.active_op_array->last--;
        } else {
            *init = { nullptr, {}, {}, {}, 0, init->lineno, VORN_NOP, 0, 0, 0 };
        }
    }
    emit::make_tmp_result(result, opline);
}

/// Joins the text of a constant part to the one before it.
void join_constant(znode* pending, znode* part)
{
    convert_to_string(&part->u.constant);
    if (part->u.constant.str->len == 0) return qval_release_plain(&part->u.constant);
    if (pending->op_type != VORN_OPERAND_CONST) {
        *pending = *part;
        return;
    }
    concat_function(&pending->u.constant, &pending->u.constant, &part->u.constant);
    qval_release_plain(&part->u.constant);
}

/// A text made of parts. Each is read at the moment when it is added; the first of two can wait for the other one, unless it is `read_at_once`.
class text_of_parts {
public:
    explicit text_of_parts(bool read_at_once)
        : read_at_once(read_at_once)
    {
    }
    void add(znode* part)
    {
        if (is_constant(part)) return join_constant(&pending, part);
        add_pending();
        emit_part(part);
    }
    void finish(znode* result)
    {
        if (count == 0) {
            *result = pending;
            if (!is_constant(&pending)) qval_set_empty_string(&result->u.constant);
            result->op_type = VORN_OPERAND_CONST;
            return;
        }
        add_pending();
        if (emit::next_number() > end) { // an empty part has instructions of its own: `@''`
            pending.op_type = VORN_OPERAND_CONST;
            qval_set_empty_string(&pending.u.constant);
            add_pending();
        }
        if (count > 2 || (read_at_once && emit::next_number() > first + count))
            finish_rope(result, first, count);
        else
            replace_short_rope(result, first, count);
    }

private:
    bool read_at_once;
    znode rope, pending = { VORN_OPERAND_UNUSED, 0, {} }; // constant parts wait for the next ones
    uint32_t first = 0, end = 0, count = 0;

    void add_pending()
    {
        if (is_constant(&pending)) emit_part(&pending);
        pending.op_type = VORN_OPERAND_UNUSED;
    }
    void emit_part(const znode* node)
    {
        if (count == 0) first = emit::next_number();
        vorn_compile_rope_add(vorn_emit_next_op(), &rope, count++, node);
        end = emit::next_number();
    }
};

void compile_encaps_list(znode* result, vorn_ast* ast)
{
    text_of_parts text(false);
    for (vorn_ast* child : vorn_ast_list_children(ast)) {
        znode part;
        vorn_compile_expr(&part, child);
        text.add(&part);
    }
    text.finish(result);
}

// --- Expressions with an effect

void compile_shell_exec(znode* result, vorn_ast* ast)
{
    vorn_string* name = vorn_string_init_interned("shell_exec", strlen("shell_exec"), false); // nobody destroys this tree
    vorn_ast* arguments = vorn_ast_create_list_1(VORN_AST_ARG_LIST, ast->child[0]);
    vorn_ast* call = vorn_ast_create_2(VORN_AST_CALL, vorn_ast_create_qval_from_str(name), arguments);
    vorn_compile_expr(result, call);
}

void compile_clone(znode* result, vorn_ast* ast)
{
    znode object;
    vorn_compile_expr(&object, ast->child[0]);
    vorn_emit_op_tmp(result, VORN_CLONE, &object, nullptr);
}

void compile_print(znode* result, vorn_ast* ast)
{
    znode value;
    vorn_compile_expr(&value, ast->child[0]);
    vorn_emit_op(nullptr, VORN_ECHO, &value, nullptr)->extended_value = 1;
    set_constant_int(result, 1);
}

void compile_exit(znode* result, vorn_ast* ast)
{
    znode status;
    if (ast->child[0]) vorn_compile_expr(&status, ast->child[0]);
    vorn_emit_op(nullptr, VORN_EXIT, ast->child[0] ? &status : nullptr, nullptr);
    set_constant_bool(result, true);
}

void compile_include_or_eval(znode* result, vorn_ast* ast)
{
    znode operand;
    vorn_emit_ext_fcall_begin();
    vorn_compile_expr(&operand, ast->child[0]);
    vorn_emit_op(result, VORN_INCLUDE_OR_EVAL, &operand, nullptr)->extended_value = ast->attr;
    vorn_emit_ext_fcall_end();
}

// --- Generators

void compile_yield(znode* result, vorn_ast* ast)
{
    vorn_ast *value_ast = ast->child[0], *key_ast = ast->child[1];
    bool by_reference = compiler_globals.active_op_array->fn_flags & VORN_FN_RETURNS_REFERENCE;
    znode value, key, level = saved_by_silence();
    const bool is_silent = level.op_type != VORN_OPERAND_UNUSED;
    const auto compile_operand = is_silent ? compile_in_silence : vorn_compile_expr;
    vorn_mark_function_as_generator();
    if (key_ast) compile_operand(&key, key_ast);
    if (value_ast && by_reference && compiling::is_place(value_ast))
        compiling::referenced_var(&value, value_ast);
    else if (value_ast)
        compile_operand(&value, value_ast);
    // The silence is the expression's own: while the generator waits, others are heard.
    if (is_silent) vorn_emit_op(nullptr, VORN_END_SILENCE, &level, nullptr);
    vorn_op* opline = vorn_emit_op(result, VORN_YIELD, value_ast ? &value : nullptr, key_ast ? &key : nullptr);
    if (value_ast && compiling::is_call(value_ast)) opline->extended_value = VORN_VALUE_FROM_CALL;
    if (is_silent) emit::set_result(vorn_emit_op(nullptr, VORN_BEGIN_SILENCE, nullptr, nullptr), &level);
}

void compile_yield_from(znode* result, vorn_ast* ast)
{
    znode source;
    vorn_mark_function_as_generator();
    if (compiler_globals.active_op_array->fn_flags & VORN_FN_RETURNS_REFERENCE)
        vorn_error_noreturn(E_COMPILE_ERROR, "Cannot use \"yield from\" inside a by-reference generator");
    vorn_compile_expr(&source, ast->child[0]);
    vorn_emit_op_tmp(result, VORN_YIELD_FROM, &source, nullptr);
}

void compile_by_kind(znode* result, vorn_ast* ast)
{
    switch (ast->kind) {
    case VORN_AST_QVAL:
        result->op_type = VORN_OPERAND_CONST;
        qval_copy(&result->u.constant, vorn_ast_get_qval(ast));
        return;
    case VORN_AST_ZNODE: *result = *static_cast<znode*>(vorn_ast_get_znode(ast)); return;
    case VORN_AST_MAGIC_CONST: return compile_magic_const(result, ast);
    case VORN_AST_CLOSURE:
    case VORN_AST_ARROW_FUNC: return vorn_compile_func_decl(result, ast, false);
    case VORN_AST_ARRAY: return compile_array(result, ast);
    case VORN_AST_ENCAPS_LIST: return compile_encaps_list(result, ast);
    case VORN_AST_VAR:
    case VORN_AST_DIM:
    case VORN_AST_PROP:
    case VORN_AST_NULLSAFE_PROP:
    case VORN_AST_STATIC_PROP:
    case VORN_AST_CALL:
    case VORN_AST_METHOD_CALL:
    case VORN_AST_NULLSAFE_METHOD_CALL:
    case VORN_AST_STATIC_CALL: vorn_compile_var(result, ast, VORN_ACCESS_READ, false); return;
    case VORN_AST_CONST: return compile_const(result, ast);
    case VORN_AST_CLASS_CONST: return compile_class_const(result, ast);
    case VORN_AST_CLASS_NAME: return compile_class_name(result, ast);
    case VORN_AST_BINARY_OP:
    case VORN_AST_GREATER:
    case VORN_AST_GREATER_EQUAL:
    case VORN_AST_AND:
    case VORN_AST_OR: return compile_operators(result, ast);
    case VORN_AST_UNARY_PLUS:
    case VORN_AST_UNARY_MINUS: return compile_unary_pm(result, ast);
    case VORN_AST_UNARY_OP: return compile_unary_op(result, ast);
    case VORN_AST_CAST: return compile_cast(result, ast);
    case VORN_AST_SILENCE: return compile_silence(result, ast);
    case VORN_AST_CONDITIONAL: return compile_conditional(result, ast);
    case VORN_AST_COALESCE: return compile_coalesce(result, ast);
    case VORN_AST_MATCH: return vorn_compile_match(result, ast);
    case VORN_AST_INSTANCEOF: return compile_instanceof(result, ast);
    case VORN_AST_EMPTY:
    case VORN_AST_ISSET: return vorn_compile_isset_or_empty(result, ast);
    case VORN_AST_ASSIGN: return vorn_compile_assign(result, ast);
    case VORN_AST_ASSIGN_REF: return vorn_compile_assign_ref(result, ast);
    case VORN_AST_ASSIGN_OP: return vorn_compile_compound_assign(result, ast);
    case VORN_AST_ASSIGN_COALESCE: return vorn_compile_assign_coalesce(result, ast);
    case VORN_AST_PRE_INC:
    case VORN_AST_PRE_DEC: return vorn_compile_pre_incdec(result, ast);
    case VORN_AST_POST_INC:
    case VORN_AST_POST_DEC: return vorn_compile_post_incdec(result, ast);
    case VORN_AST_NEW: return vorn_compile_new(result, ast);
    case VORN_AST_CLONE: return compile_clone(result, ast);
    case VORN_AST_PRINT: return compile_print(result, ast);
    case VORN_AST_EXIT: return compile_exit(result, ast);
    case VORN_AST_THROW: return compiling::throw_expression(result, ast);
    case VORN_AST_SHELL_EXEC: return compile_shell_exec(result, ast);
    case VORN_AST_INCLUDE_OR_EVAL: return compile_include_or_eval(result, ast);
    case VORN_AST_YIELD: return compile_yield(result, ast);
    case VORN_AST_YIELD_FROM: return compile_yield_from(result, ast);
    default: __builtin_unreachable(); // the grammar puts nothing else in the place of an expression
    }
}

} // namespace

void vorn_compile_expr(znode* result, vorn_ast* ast)
{
    vorn_check_nesting();
    uint32_t checkpoint = vorn_short_circuiting_checkpoint();
    compiler_globals.compiled_lineno = vorn_ast_get_lineno(ast);
    if (compiler_globals.memoize_mode != compiling::memoize_none)
        compile_memoized(result, ast);
    else
        compile_by_kind(result, ast);
    vorn_short_circuiting_commit(checkpoint, result, ast);
}

void compiling::deliver_first(znode* result, vorn_ast* ast)
{
    vorn_compile_expr(result, ast);
    if (sole_producer(result, ast)) return;
    znode value = *result;
    vorn_emit_op_tmp(result, VORN_QM_ASSIGN, &value, nullptr);
}

void compiling::deliver(const znode* result, vorn_ast* ast)
{
    znode value;
    vorn_compile_expr(&value, ast);
    vorn_op* producer = sole_producer(&value, ast);
    emit::set_result(producer ? producer : vorn_emit_op(nullptr, VORN_QM_ASSIGN, &value, nullptr), result);
}

bool compiling::extended_text(znode* result, vorn_ast* ast, vorn_ast* target)
{
    const operator_chain chain(ast, [](const vorn_ast* node) { return node->kind == VORN_AST_BINARY_OP && node->attr == VORN_CONCAT; });
    if (chain.length < 2 || !may_be_same_place(chain.first_operand, target)) return false;
    text_of_parts text(true);
    znode first, part;
    vorn_compile_expr(&first, chain.first_operand);
    for (uint32_t i = chain.length; i-- > 0;) {
        vorn_compile_expr(&part, chain.operators[i]->child[1]);
        prepare_concat_operand(&part);
        if (i + 1 == chain.length) text.add(&first); // not before the second operand has been computed
        text.add(&part);
    }
    text.finish(result);
    return true;
}

void compiling::compile_effect(vorn_ast* ast)
{
    znode unused;
    vorn_compile_expr(&unused, ast);
    vorn_emit_free(&unused);
}

void compiling::throw_expression(znode* result, vorn_ast* ast)
{
    znode exception;
    vorn_compile_expr(&exception, ast->child[0]);
    vorn_op* opline = vorn_emit_op(nullptr, VORN_THROW, &exception, nullptr);
    if (!result) return;
    opline->extended_value = 1;
    set_constant_bool(result, true);
}

void compiling::mark_smart_branch(const znode* condition, uint8_t branch)
{
    if (condition->op_type != VORN_OPERAND_TMP) return;
    vorn_op* opline = emit::at(emit::next_number() - 1);
    if (opline->result_type == VORN_OPERAND_TMP && opline->result.var == condition->u.op.var && vorn_is_smart_branch(opline))
        opline->result_type = VORN_OPERAND_TMP | branch;
}

void compiling::check_nested_conditional(const vorn_ast* ast)
{
    const vorn_ast* inner = ast->child[0];
    if (inner->kind != VORN_AST_CONDITIONAL || inner->attr == VORN_CONDITIONAL_PARENTHESISED) return;
    bool inner_full = inner->child[1], outer_full = ast->child[1];
    if (!inner_full && !outer_full) return;
    if (inner_full && outer_full)
        vorn_error_noreturn(
            E_COMPILE_ERROR, "Unparenthesized `a ? b : c ? d : e` is not supported. Use either `(a ? b : c) ? d : e` or `a ? b : (c ? d : e)`");
    if (inner_full)
        vorn_error_noreturn(
            E_COMPILE_ERROR, "Unparenthesized `a ? b : c ?: d` is not supported. Use either `(a ? b : c) ?: d` or `a ? b : (c ?: d)`");
    vorn_error_noreturn(E_COMPILE_ERROR, "Unparenthesized `a ?: b ? c : d` is not supported. Use either `(a ?: b) ? c : d` or `a ?: (b ? c : d)`");
}
