/* Texts and arrays that grow where they are: `$html = $html . …`, `$this->html = "$this->html…"`, `$list = [...$list, $x]`.

   Such a value has two holders: the outcome under way, and the place that the outcome is about to replace it in. A text is given up by that
   place, an array stays there meanwhile. To find it, the instructions up to the assignment are looked at, not run; where one of them could run
   script code, the value is copied. */
#include "Vorn/vm/growing.h"

#include <utility>

#include "Vorn/vm/dimensions.h"
#include "Vorn/vm/operands.h"
#include "Vorn/vm/properties.h"
#include "Vorn/vm/variables.h"

namespace {
using namespace vm;

qval* existing_element(vorn_execute_data* frame, const vorn_op* op, const qval* container)
{
    if (container->type != QVAL_TYPE_ARRAY || op->op2_type == VORN_OPERAND_UNUSED) return nullptr;
    if (container->arr->header.refcount != 1 && container->arr != &executor_globals.symbol_table) return nullptr;
    const qval* key = qval_deref(cell(frame, op, op->op2_type, op->op2));
    return key->type == QVAL_TYPE_LONG || key->type == QVAL_TYPE_STRING ? find_element(container->arr, normalise_key(key)) : nullptr;
}

qval* existing_property(vorn_execute_data* frame, const vorn_op* op, const qval* container)
{
    if (container->type != QVAL_TYPE_OBJECT || op->op2_type != VORN_OPERAND_CONST) return nullptr;
    return known_place<place_for::writing>(frame, op, container->obj, op->extended_value);
}

/// The variable that holds the payload until the function returns.
qval* dying_variable(vorn_execute_data* frame, const vorn_refcounted* payload)
{
    const vorn_op_array& code = frame->func->op_array;
    if (!code.function_name || code.fn_flags & VORN_FN_HAS_FINALLY || frame->This.type_info & VORN_CALL_HAS_SYMBOL_TABLE) return nullptr;
    for (uint32_t i = 0; i < code.last_var; i++) {
        qval* variable = vorn_frame_variable(frame, i);
        if (qval_is_counted(variable) && variable->counted == payload) return variable;
    }
    return nullptr;
}

/// The cell that holds the payload until the temporary `value` replaces it next. Null: that is not certain.
qval* next_place_of(vorn_execute_data* frame, const vorn_op* op, uint32_t value, const vorn_refcounted* payload)
{
    const auto brings_value
        = [value](uint8_t type, vorn_operand operand) { return type & (VORN_OPERAND_TMP | VORN_OPERAND_VAR) && operand.var == value; };
    qval* place = nullptr;
    for (;; op++) {
        if (op->op1_type == VORN_OPERAND_UNUSED)
            place = &frame->This;
        else if (op->op1_type == VORN_OPERAND_CV)
            place = qval_deref(vorn_frame_slot(frame, op->op1.var));
        // Otherwise it is what the last instruction fetches.

        switch (op->opcode) {
        case VORN_ASSIGN: return brings_value(op->op2_type, op->op2) ? place : nullptr;
        case VORN_RETURN: return brings_value(op->op1_type, op->op1) ? dying_variable(frame, payload) : nullptr;
        case VORN_FETCH_W: place = vorn_find_named_variable(frame, op); break;
        case VORN_FETCH_DIM_W:
        case VORN_ASSIGN_DIM: place = place ? existing_element(frame, op, place) : nullptr; break;
        case VORN_FETCH_OBJ_W:
        case VORN_ASSIGN_OBJ: place = place ? existing_property(frame, op, place) : nullptr; break;
        case VORN_FETCH_STATIC_PROP_W:
        case VORN_ASSIGN_STATIC_PROP: place = known_static_place(frame, op, op->extended_value); break;
        default: return nullptr;
        }
        if (!place) return nullptr;
        place = qval_deref(place);
        if (op[1].opcode == VORN_OP_DATA) return brings_value(op[1].op1_type, op[1].op1) ? place : nullptr;
    }
}

/// Whether `op` puts a value that is there already into an array literal: that runs no script code, and the value is not the array `grown`.
/// Only arrays within the literal may name keys: where an element is replaced, its destructor could run.
bool is_at_hand(vorn_execute_data* frame, const vorn_op* op, uint32_t literal, const vorn_array* grown)
{
    if (op->extended_value & 1) return false; // a reference
    if (op->op2_type != VORN_OPERAND_UNUSED) {
        const qval* key = cell(frame, op, op->op2_type, op->op2);
        if (op->result.var == literal || op->op2_type != VORN_OPERAND_CONST || (key->type != QVAL_TYPE_LONG && key->type != QVAL_TYPE_STRING))
            return false;
    }
    if (op->op1_type != VORN_OPERAND_CV) return op->opcode != VORN_ADD_ARRAY_UNPACK;
    const qval* value = qval_deref(cell(frame, op, op->op1_type, op->op1));
    if (value->type == QVAL_TYPE_ARRAY) return value->arr != grown && (op->opcode != VORN_ADD_ARRAY_UNPACK || vorn_hash_is_packed(value->arr));
    return value->type != QVAL_TYPE_UNDEF && op->opcode != VORN_ADD_ARRAY_UNPACK;
}

bool is_long_list(const vorn_array* array)
{
    return array->element_count >= long_array && vorn_hash_is_packed(array) && array->used == array->element_count
        && array->next_free_key == array->used;
}

/// Whether `$all + $more` leaves out something of the second array whose destructor could run when that goes.
bool leaves_out(const vorn_array* all, const vorn_array* more)
{
    for (auto [value, h, key] : elements(more))
        if (release_can_run_code(&value) && (key ? vorn_hash_find(all, key) : vorn_hash_index_find(all, h))) return true;
    return false;
}

/// Where a native function that makes an array grow returns to.
const vorn_op* after_growing_call;

/// Whether the value that the instructions from `op` on are about to assign replaces the array, which has `holders` other holders.
bool is_replaced_by(vorn_execute_data* frame, const vorn_op* op, uint32_t value, const vorn_array* array, uint32_t holders)
{
    if (array->header.refcount != holders + 1 || vorn_array_is_immutable(array) || vorn_hash_has_iterators(array)) return false;
    const qval* place = next_place_of(frame, op, value, &array->header);
    return place && place->type == QVAL_TYPE_ARRAY && place->arr == array;
}

} // namespace

vorn_string* vm::append_parts(vorn_execute_data* frame, const vorn_op* op, vorn_string** parts, uint32_t count)
{
    vorn_string* text = parts[0];
    qval* place = nullptr;
    if (!vorn_string_is_unshared(text)) {
        if (vorn_string_is_interned(text) || text->header.refcount != 2) return nullptr;
        place = next_place_of(frame, op + 1, op->result.var, &text->header);
        if (!place || place->type != QVAL_TYPE_STRING || place->str != text) return nullptr;
    }
    size_t added = 0;
    for (uint32_t i = 1; i < count; i++) added += parts[i]->len;
    const size_t length = text->len;
    text = vorn_string_extend(text, added);
    if (place) {
        qval_set_null(place);
        text->header.refcount = 1;
    }
    char* end = text->val + length;
    for (uint32_t i = 1; i < count; i++) {
        end = static_cast<char*>(mempcpy(end, parts[i]->val, parts[i]->len));
        vorn_string_release(parts[i]);
    }
    return text;
}

bool vm::is_replaced_next(vorn_execute_data* frame, const vorn_op* op, const vorn_array* array, uint32_t holders)
{
    return array->element_count >= long_array && is_replaced_by(frame, op + 1, op->result.var, array, holders);
}

bool vm::is_replaced_by_result(const vorn_array* array)
{
    vorn_execute_data* caller = executor_globals.current_execute_data->prev_execute_data;
    if (!caller || !vorn_frame_runs_user_code(caller) || !vorn_runs_call(caller->opline->opcode)) return false;
    if (!is_replaced_next(caller, caller->opline, array, 1)) return false;
    after_growing_call = caller->opline + 1;
    return true;
}

bool vm::completes_growing(const vorn_op* op) { return op == std::exchange(after_growing_call, nullptr); }

bool vm::add_in_place(vorn_execute_data* frame, const vorn_op* op, qval* left, qval* right)
{
    left = qval_deref(left);
    right = qval_deref(right);
    if (left->type != QVAL_TYPE_ARRAY || right->type != QVAL_TYPE_ARRAY || left->arr == right->arr) return false;
    if (!is_replaced_next(frame, op, left->arr, op->op1_type == VORN_OPERAND_CV ? 0 : 1)) return false;
    if (right->arr->header.refcount == 1 && op->op2_type != VORN_OPERAND_CV && leaves_out(left->arr, right->arr)) return false;
    vorn_hash_extend(left->arr, left->arr->used + right->arr->element_count, true); // first, or a full memory could leave a part of the sum
    vorn_hash_merge(left->arr, right->arr, qval_add_ref, false);
    qval_set_array(result(frame, op), vorn_array_hold(left->arr));
    return true;
}

bool vm::unpack_in_place(vorn_execute_data* frame, const vorn_op* op, const qval* source)
{
    qval* literal = result(frame, op);
    if (source->type != QVAL_TYPE_ARRAY || literal->arr->element_count || !is_long_list(source->arr)) return false;
    const vorn_op* next = op + 1;
    uint32_t added = 0;
    for (; next->opcode == VORN_INIT_ARRAY || next->opcode == VORN_ADD_ARRAY_ELEMENT || next->opcode == VORN_ADD_ARRAY_UNPACK; next++) {
        if (!is_at_hand(frame, next, op->result.var, source->arr)) return false;
        if (next->result.var != op->result.var) {
            if (added) return false; // without memory for the inner array only a part would be added
        } else
            added += next->opcode == VORN_ADD_ARRAY_UNPACK ? qval_deref(cell(frame, next, next->op1_type, next->op1))->arr->element_count : 1;
    }
    if (!is_replaced_by(frame, next, op->result.var, source->arr, 1)) return false;
    vorn_hash_extend(source->arr, source->arr->used + added, true);
    vorn_array_release(literal->arr);
    qval_set_array(literal, vorn_array_hold(source->arr));
    literal->arr->internal_pointer = 0;
    return true;
}
