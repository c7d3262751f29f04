/* Comparisons: loose, strict, ordered, and the compiled form of in_array().

   A comparison in front of a conditional jump takes the jump itself and writes no result. The fast paths compare plain numbers;
   strings have a middle way of their own, because they may have to be released. */
#include "Vorn/base/operators.h"
#include "Vorn/base/plain_numbers.h"
#include "Vorn/vm/operands.h"

namespace {
using namespace vm;

// --- Loose: ==, !=, <, <=

template <class Relation> [[gnu::noinline]] vm_step compare_slow(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    auto [left, right] = values(frame, op);
    const bool outcome = Relation::order(vorn_compare(left, right));
    if (op->opcode != VORN_CASE) release(frame, op->op1_type, op->op1); // a switch keeps its subject
    release(frame, op->op2_type, op->op2);
    if (executor_globals.exception) VM_UNWIND(frame);
    VM_DELIVER(frame, op, op->result_type, outcome);
}

/// Two strings are equal byte by byte unless both may be numbers.
bool equal_strings(vorn_string* left, vorn_string* right)
{
    if (left == right) return true;
    if (left->val[0] > '9' || right->val[0] > '9') return left->len == right->len && vorn_string_equal_val(left, right);
    return vorni_smart_streq(left, right);
}

template <class Relation> [[gnu::noinline]] vm_step compare_strings(vorn_execute_data* frame, const vorn_op* op)
{
    qval *left = cell(frame, op, op->op1_type, op->op1), *right = cell(frame, op, op->op2_type, op->op2);
    if (left->type != QVAL_TYPE_STRING || right->type != QVAL_TYPE_STRING) VM_BECOME(compare_slow<Relation>);
    const bool outcome = Relation::order(!equal_strings(left->str, right->str));
    if (op->opcode != VORN_CASE) release(frame, op->op1_type, op->op1);
    release(frame, op->op2_type, op->op2);
    VM_DELIVER(frame, op, op->result_type, outcome);
}

template <class Relation> constexpr bool is_equality = false;
template <> constexpr bool is_equality<operators::equal> = true;
template <> constexpr bool is_equality<operators::not_equal> = true;

/// An integer with a float, numbers behind references, or no numbers.
template <class Relation> [[gnu::noinline]] vm_step compare_mixed(vorn_execute_data* frame, const vorn_op* op)
{
    const auto [left, right] = numbers_behind(frame, op);
    const int outcome = operators::relation<Relation>(left, right);
    if (outcome < 0) {
        if constexpr (is_equality<Relation>)
            VM_BECOME(compare_strings<Relation>);
        else
            VM_BECOME(compare_slow<Relation>);
    }
    if (op->opcode != VORN_CASE) release(frame, op->op1_type, op->op1);
    release(frame, op->op2_type, op->op2);
    VM_DELIVER(frame, op, op->result_type, outcome != 0);
}

template <class Relation, kind A, kind B, fused branch> vm_step compare(vorn_execute_data* frame, const vorn_op* op)
{
    const qval *left = read<A>(frame, op, op->op1), *right = read<B>(frame, op, op->op2);
    if (both_int(left, right)) [[likely]]
        VM_DELIVER(frame, op, branch, Relation::test(left->lval, right->lval));
    if (both_double(left, right)) VM_DELIVER(frame, op, branch, Relation::test(left->dval, right->dval));
    VM_BECOME(compare_mixed<Relation>);
}

/// A case of a switch: the subject stays for the next one.
template <kind B> vm_step switch_case(vorn_execute_data* frame, const vorn_op* op)
{
    const qval *subject = read<TMP>(frame, op, op->op1), *label = read<B>(frame, op, op->op2);
    if (both_int(subject, label)) VM_DELIVER(frame, op, op->result_type, subject->lval == label->lval);
    VM_BECOME(compare_mixed<operators::equal>);
}

[[gnu::noinline]] vm_step spaceship_slow(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    auto [left, right] = values(frame, op);
    compare_function(result(frame, op), left, right);
    release_operands(frame, op);
    VM_RESUME(frame);
}

template <kind A, kind B> vm_step spaceship(vorn_execute_data* frame, const vorn_op* op)
{
    const qval *left = read<A>(frame, op, op->op1), *right = read<B>(frame, op, op->op2);
    if (both_int(left, right)) {
        qval_set_int(result(frame, op), (left->lval > right->lval) - (left->lval < right->lval));
        VM_CONTINUE(frame, op + 1);
    }
    VM_BECOME(spaceship_slow);
}

// --- Strict: === and !==, and the arms of a match, which keep its subject

bool identical_values(qval* left, qval* right)
{
    if (left->type != right->type) return false;
    if (left->type <= QVAL_TYPE_TRUE) return true;
    if (left->type == QVAL_TYPE_STRING) return vorn_string_equals(left->str, right->str);
    return vorn_is_identical(left, right);
}

template <bool negated> [[gnu::noinline]] vm_step identical_slow(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    auto [left, right] = values(frame, op);
    const bool outcome = identical_values(left, right) != negated;
    if (op->opcode != VORN_CASE_STRICT) release(frame, op->op1_type, op->op1);
    release(frame, op->op2_type, op->op2);
    if (executor_globals.exception) VM_UNWIND(frame);
    VM_DELIVER(frame, op, op->result_type, outcome);
}

template <bool negated, kind A, kind B> vm_step identical(vorn_execute_data* frame, const vorn_op* op)
{
    const qval *left = read<A>(frame, op, op->op1), *right = read<B>(frame, op, op->op2);
    if (both_int(left, right)) VM_DELIVER(frame, op, op->result_type, (left->lval == right->lval) != negated);
    // Literals and single characters: mostly told apart, or found the same, without looking further.
    if (left->type_info == QVAL_INTERNED_STRING && right->type_info == QVAL_INTERNED_STRING) {
        if (left->str == right->str) VM_DELIVER(frame, op, op->result_type, !negated);
        if (left->str->len != right->str->len || left->str->val[0] != right->str->val[0]) VM_DELIVER(frame, op, op->result_type, negated);
    }
    VM_BECOME(identical_slow<negated>);
}

// --- in_array() over constants. They are the keys of a table; without strictness all of them are non-numeric strings.

bool in_constant_array(const vorn_array* haystack, const qval* needle, bool strict)
{
    if (needle->type == QVAL_TYPE_STRING) return vorn_hash_find(haystack, needle->str);
    if (strict) return needle->type == QVAL_TYPE_LONG && vorn_hash_index_find(haystack, needle->lval);
    if (needle->type <= QVAL_TYPE_FALSE) return vorn_hash_find(haystack, vorn_empty_string);
    qval compared; // its __toString() may change the variable
    qval_copy(&compared, needle);
    bool found = false;
    for (vorn_element bucket : elements(haystack)) {
        qval key;
        qval_set_string(&key, bucket.key);
        found = vorn_compare(&compared, &key) == 0;
        if (found || executor_globals.exception) break;
    }
    qval_release(&compared);
    return found;
}

vm_step in_array(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    const vorn_array* haystack = read<CONST>(frame, op, op->op2)->arr;
    const bool found = in_constant_array(haystack, value(frame, op, op->op1_type, op->op1), op->extended_value);
    release(frame, op->op1_type, op->op1);
    if (executor_globals.exception) VM_UNWIND(frame);
    VM_DELIVER(frame, op, op->result_type, found);
}

} // namespace

VM_HANDLERS(VORN_IS_EQUAL, is_binary(v), compare<operators::equal, folded_frame(v.op1), folded_frame(v.op2), v.branch>)
VM_HANDLERS(VORN_IS_NOT_EQUAL, is_binary(v), compare<operators::not_equal, folded_frame(v.op1), folded_frame(v.op2), v.branch>)
VM_HANDLERS(VORN_IS_SMALLER, is_binary(v), compare<operators::smaller, folded_frame(v.op1), folded_frame(v.op2), v.branch>)
VM_HANDLERS(VORN_IS_SMALLER_OR_EQUAL, is_binary(v), compare<operators::smaller_or_equal, folded_frame(v.op1), folded_frame(v.op2), v.branch>)
VM_HANDLERS(VORN_CASE, is_value(v.op2), switch_case<folded_frame(v.op2)>)
VM_HANDLERS(VORN_SPACESHIP, is_binary(v), spaceship<folded_frame(v.op1), folded_frame(v.op2)>)
VM_HANDLERS(VORN_IS_IDENTICAL, is_binary(v), identical<false, folded_frame(v.op1), folded_frame(v.op2)>)
VM_HANDLERS(VORN_IS_NOT_IDENTICAL, is_binary(v), identical<true, folded_frame(v.op1), folded_frame(v.op2)>)
VM_HANDLERS(VORN_CASE_STRICT, is_binary(v), identical<false, folded_frame(v.op1), folded_frame(v.op2)>)
VM_HANDLERS(VORN_IN_ARRAY, is_value(v.op1), in_array)
