/* Live ranges: where which temporary holds a value that must be released when an exception leaves the code between its definition
   and its use.

   One scan from the last instruction to the first. A temporary has one definition and one consuming use; some instructions read it
   on the way without consuming it. Ranges are half-open and sorted by their start; no range is needed when the next instruction
   consumes the value. Operands are frame offsets already. */
#include <algorithm>

#include "Vorn/base/frame.h"
#include "Vorn/base/string.h"
#include "Vorn/compiler/op_array.h"

namespace {

constexpr uint32_t unused = static_cast<uint32_t>(-1);
constexpr uint32_t temporaries_on_stack = 8192;

bool reads_without_consuming(uint8_t opcode)
{
    switch (opcode) {
    case VORN_FETCH_LIST_R:
    case VORN_CASE:
    case VORN_COPY_TMP:
    case VORN_SWITCH_LONG:
    case VORN_SWITCH_STRING:
    case VORN_MATCH:
    case VORN_CASE_STRICT: return true;
    default: return false;
    }
}

/// Such an instruction changes the temporary that it names as its result; the value in there stays the same one.
bool continues_a_result(uint8_t opcode)
{
    return opcode == VORN_ROPE_ADD || opcode == VORN_ADD_ARRAY_ELEMENT || opcode == VORN_ADD_ARRAY_UNPACK || opcode == VORN_SEPARATE;
}

/// The instruction behind the constructor call of the NEW before `number`.
uint32_t after_constructor(const vorn_op* opcodes, uint32_t number)
{
    for (int depth = 0;; number++) {
        uint8_t opcode = opcodes[number].opcode;
        if (vorn_prepares_call(opcode)) depth++;
        if (!vorn_runs_call(opcode)) continue;
        if (depth == 0 && opcode == VORN_DO_FCALL) return number + 1;
        depth--;
    }
}

struct collector {
    vorn_op_array* op_array;
    vorn_needs_live_range_cb needs_live_range;

    void add(uint32_t var, uint32_t kind, uint32_t start, uint32_t end)
    {
        op_array->live_range
            = static_cast<vorn_live_range*>(_erealloc(op_array->live_range, (op_array->last_live_range + 1) * sizeof(vorn_live_range)));
        op_array->live_range[op_array->last_live_range++] = { var | kind, start, end };
    }

    // A copy kept for several uses ends in a block of FREE that only one path reaches; on the other path its last reader ends it.
    void add_copy(uint32_t var, uint32_t definition, uint32_t last_use)
    {
        const vorn_op* opcodes = op_array->opcodes;
        uint32_t end = last_use;
        if (opcodes[last_use].opcode == VORN_FREE) {
            uint32_t block = last_use;
            while (opcodes[block - 1].opcode == VORN_FREE) block--;
            if (block != last_use) add(var, VORN_LIVE_TMP, block, last_use);
            for (uint32_t i = last_use; i-- > definition;) {
                const vorn_op& opline = opcodes[i];
                if (opline.opcode == VORN_COPY_TMP && opline.result.var == var) return;
                if ((vorn_is_temporary(opline.op1_type) && opline.op1.var == var) || (vorn_is_temporary(opline.op2_type) && opline.op2.var == var)) {
                    end = i;
                    break;
                }
            }
        }
        add(var, VORN_LIVE_TMP, definition + 1, end);
    }

    void add_definition(uint32_t var, uint32_t definition, uint32_t last_use)
    {
        vorn_op* opline = &op_array->opcodes[definition];
        uint32_t start = definition + 1;
        switch (opline->opcode) {
        case VORN_BOOL:
        case VORN_BOOL_NOT:
        case VORN_JMPZ_EX:
        case VORN_JMPNZ_EX:
        case VORN_FETCH_CLASS:
        case VORN_DECLARE_ANON_CLASS:
        case VORN_FAST_CALL: return;
        case VORN_ROPE_INIT: return add(var, VORN_LIVE_ROPE, definition, last_use);
        case VORN_BEGIN_SILENCE: return add(var, VORN_LIVE_SILENCE, start, last_use);
        case VORN_FE_RESET_R:
        case VORN_FE_RESET_RW: return add(var, VORN_LIVE_LOOP, start, last_use);
        case VORN_NEW: {
            uint32_t constructed = after_constructor(op_array->opcodes, start);
            add(var, VORN_LIVE_NEW, start, constructed);
            if (constructed == last_use) return;
            start = constructed;
            break;
        }
        case VORN_COPY_TMP:
            if (!needs_live_range || needs_live_range(op_array, opline)) add_copy(var, definition, last_use);
            return;
        }
        if (!needs_live_range || needs_live_range(op_array, opline)) add(var, VORN_LIVE_TMP, start, last_use);
    }
};

} // namespace

void vorn_calc_live_ranges(vorn_op_array* op_array, vorn_needs_live_range_cb needs_live_range)
{
    if (op_array->T == 0) return;
    uint32_t first_slot = VORN_FRAME_SLOTS + op_array->last_var;
    size_t size = op_array->T * sizeof(uint32_t);
    auto* last_use = static_cast<uint32_t*>(op_array->T <= temporaries_on_stack ? __builtin_alloca(size) : _emalloc(size));
    memset(last_use, 0xFF, size);

    collector ranges = { op_array, needs_live_range };
    auto use_of = [&](uint32_t var) -> uint32_t& { return last_use[var / sizeof(qval) - first_slot]; };
    auto define = [&](uint32_t var, uint32_t number) {
        uint32_t& last = use_of(var);
        if (last != unused && last != number + 1) ranges.add_definition(var, number, last);
        last = unused;
    };

    for (uint32_t i = op_array->last; i-- > 0;) {
        const vorn_op* opline = &op_array->opcodes[i];
        if (vorn_is_temporary(opline->result_type) && !continues_a_result(opline->opcode)) define(opline->result.var, i);
        if (vorn_is_temporary(opline->op1_type) && use_of(opline->op1.var) == unused && !reads_without_consuming(opline->opcode))
            use_of(opline->op1.var) = opline->opcode == VORN_OP_DATA ? i - 1 : i; // it belongs to the instruction before it
        if (!vorn_is_temporary(opline->op2_type)) continue;
        if (opline->opcode == VORN_FE_FETCH_R || opline->opcode == VORN_FE_FETCH_RW)
            define(opline->op2.var, i);
        else if (use_of(opline->op2.var) == unused)
            use_of(opline->op2.var) = i;
    }
    if (op_array->T > temporaries_on_stack) _efree(last_use);
    if (!op_array->last_live_range) return;

    vorn_live_range *first = op_array->live_range, *end = first + op_array->last_live_range;
    std::reverse(first, end);
    auto starts_earlier = [](const vorn_live_range& a, const vorn_live_range& b) { return a.start < b.start; };
    if (!std::is_sorted(first, end, starts_earlier)) std::stable_sort(first, end, starts_earlier);
}

void vorn_recalc_live_ranges(vorn_op_array* op_array, vorn_needs_live_range_cb needs_live_range)
{
    if (op_array->live_range) _efree(op_array->live_range);
    op_array->live_range = nullptr;
    op_array->last_live_range = 0;
    vorn_calc_live_ranges(op_array, needs_live_range);
}
