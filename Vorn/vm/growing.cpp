/* Texts that grow where they are: `$html = $html . …`, `$this->html = "$this->html…"`.

   Such a text has two holders: the outcome under way, and the place that the outcome is about to replace it in. That place gives it up.
   To find it, the instructions up to the assignment are looked at, not run; where one of them could run script code, the text is copied. */
#include "Vorn/vm/growing.h"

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

/// The variable that holds the text until the function returns.
qval* dying_variable(vorn_execute_data* frame, const vorn_string* text)
{
    const vorn_op_array& code = frame->func->op_array;
    if (!code.function_name || code.fn_flags & VORN_FN_HAS_FINALLY || frame->This.type_info & VORN_CALL_HAS_SYMBOL_TABLE) return nullptr;
    for (uint32_t i = 0; i < code.last_var; i++) {
        qval* variable = vorn_frame_variable(frame, i);
        if (variable->type == QVAL_TYPE_STRING && variable->str == text) return variable;
    }
    return nullptr;
}

/// The cell that the temporary `value`, which begins with the text, replaces next. Null: that is not certain.
qval* next_place_of(vorn_execute_data* frame, const vorn_op* op, uint32_t value, const vorn_string* text)
{
    const auto brings_value = [value](uint8_t type, vorn_operand operand) { return type == VORN_OPERAND_TMP && operand.var == value; };
    qval* place = nullptr;
    for (;; op++) {
        if (op->op1_type == VORN_OPERAND_UNUSED)
            place = &frame->This;
        else if (op->op1_type == VORN_OPERAND_CV)
            place = qval_deref(vorn_frame_slot(frame, op->op1.var));
        // Otherwise it is what the last instruction fetches.

        switch (op->opcode) {
        case VORN_ASSIGN: return brings_value(op->op2_type, op->op2) ? place : nullptr;
        case VORN_RETURN: return brings_value(op->op1_type, op->op1) ? dying_variable(frame, text) : nullptr;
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

} // namespace

vorn_string* vm::append_parts(vorn_execute_data* frame, const vorn_op* op, vorn_string** parts, uint32_t count)
{
    vorn_string* text = parts[0];
    qval* place = nullptr;
    if (!vorn_string_is_unshared(text)) {
        if (vorn_string_is_interned(text) || text->header.refcount != 2) return nullptr;
        place = next_place_of(frame, op + 1, op->result.var, text);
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
