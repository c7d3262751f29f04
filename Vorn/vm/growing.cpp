/* Texts that grow where they are: `$html = $html . …`, `$this->html = "$this->html…"`.

   Such a text has two holders: the outcome under way, and the place that the outcome is about to replace it in. That place gives it up.
   Only the next instruction is looked at: it has to assign to a variable, or to an element or property of one. Else the text is copied. */
#include "Vorn/vm/growing.h"

#include "Vorn/vm/dimensions.h"
#include "Vorn/vm/operands.h"
#include "Vorn/vm/properties.h"

namespace {
using namespace vm;

qval* existing_element(vorn_execute_data* frame, const vorn_op* op, const qval* container)
{
    if (container->type != QVAL_TYPE_ARRAY || container->arr->header.refcount != 1 || op->op2_type == VORN_OPERAND_UNUSED) return nullptr;
    const qval* key = qval_deref(cell(frame, op, op->op2_type, op->op2));
    return key->type == QVAL_TYPE_LONG || key->type == QVAL_TYPE_STRING ? find_element(container->arr, normalise_key(key)) : nullptr;
}

qval* existing_property(vorn_execute_data* frame, const vorn_op* op, const qval* container)
{
    if (container->type != QVAL_TYPE_OBJECT || op->op2_type != VORN_OPERAND_CONST) return nullptr;
    return known_place<place_for::writing>(frame, op, container->obj, op->extended_value);
}

/// The cell that the outcome of `op` replaces next. Null: that is not certain.
qval* next_place_of(vorn_execute_data* frame, const vorn_op* op)
{
    const auto is_outcome = [op](uint8_t type, vorn_operand operand) { return type == VORN_OPERAND_TMP && operand.var == op->result.var; };
    const vorn_op* next = op + 1;
    if (next->op1_type != VORN_OPERAND_CV && next->op1_type != VORN_OPERAND_UNUSED) return nullptr;
    qval* place = next->op1_type == VORN_OPERAND_CV ? qval_deref(vorn_frame_slot(frame, next->op1.var)) : &frame->This;
    switch (next->opcode) {
    case VORN_ASSIGN: return is_outcome(next->op2_type, next->op2) ? place : nullptr;
    case VORN_ASSIGN_DIM: place = existing_element(frame, next, place); break;
    case VORN_ASSIGN_OBJ: place = existing_property(frame, next, place); break;
    default: return nullptr;
    }
    return place && is_outcome(next[1].op1_type, next[1].op1) ? qval_deref(place) : nullptr;
}

} // namespace

vorn_string* vm::append_parts(vorn_execute_data* frame, const vorn_op* op, vorn_string** parts, uint32_t count)
{
    vorn_string* text = parts[0];
    qval* place = nullptr;
    if (!vorn_string_is_unshared(text)) {
        if (vorn_string_is_interned(text) || text->header.refcount != 2) return nullptr;
        place = next_place_of(frame, op);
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
