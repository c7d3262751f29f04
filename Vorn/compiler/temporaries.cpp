/* Room for temporaries. Every result has a number of its own while code is compiled, but only a few hold a value at the same time.
   Here they move into slots that they share, because each call of the function and each of its generators takes room for all slots.

   A temporary has its slot from the first to the last instruction that names it, so a result never lies where the operands of its
   instruction are. A finally block can be entered from anywhere in its try, so it has its own temporary from there on; and it runs in the
   middle of the code that calls it, so what is busy there stays busy to the end of the block. */
#include <algorithm>
#include <bit>

#include "Vorn/base/alloc.h"
#include "Vorn/compiler/compile.h"

namespace {

constexpr uint32_t none = static_cast<uint32_t>(-1);

struct temporary {
    uint32_t last_use = none;
    uint32_t slot = none;
    uint32_t next = none; // in the list that it stands in
    uint32_t size = 0; // as a power of two
};

struct instruction_notes {
    uint32_t ending; // the list of temporaries whose slots are free behind it
    uint32_t next_finally_call;
};

class slot_sharing {
public:
    explicit slot_sharing(vorn_op_array* op_array)
        : op_array(op_array)
        , temporaries(static_cast<temporary*>(_safe_emalloc(op_array->T, sizeof(temporary), 0)))
        , notes(static_cast<instruction_notes*>(_safe_emalloc(op_array->last, sizeof(instruction_notes), 0)))
    {
        std::fill_n(temporaries, op_array->T, temporary{});
        std::fill(std::begin(free), std::end(free), none);
    }
    ~slot_sharing()
    {
        _efree(notes);
        _efree(temporaries);
    }

    /// Returns the number of slots.
    uint32_t run()
    {
        find_last_uses();
        const vorn_try_catch_element* next_try = op_array->try_catch_array;
        const vorn_try_catch_element* last_try = next_try + op_array->last_try_catch;
        for (uint32_t i = 0; i < op_array->last; i++) {
            for (; next_try < last_try && next_try->try_op == i; next_try++)
                if (next_try->finally_op) take_slot(op_array->opcodes[next_try->finally_end].op1.var, i);
            for_each_operand(i, [&](uint32_t* operand) {
                if (temporaries[*operand].slot == none) take_slot(*operand, i);
                *operand = temporaries[*operand].slot;
            });
            while (notes[i].ending != none) move_first(&notes[i].ending, &free[temporaries[notes[i].ending].size]);
        }
        return slots;
    }

private:
    vorn_op_array* op_array;
    temporary* temporaries;
    instruction_notes* notes;
    uint32_t free[32]; // by size: lists of former temporaries, whose slots can be taken
    uint32_t slots = 0;

    template <typename Visit> void for_each_operand(uint32_t number, Visit visit)
    {
        const auto is_temporary = [](uint8_t type) { return type & (VORN_OPERAND_TMP | VORN_OPERAND_VAR); };
        vorn_op* opline = &op_array->opcodes[number];
        if (is_temporary(opline->op1_type)) visit(&opline->op1.var);
        if (is_temporary(opline->op2_type)) visit(&opline->op2.var);
        if (is_temporary(opline->result_type)) visit(&opline->result.var);
    }

    void move_first(uint32_t* from, uint32_t* to)
    {
        const uint32_t moved = *from;
        *from = temporaries[moved].next;
        temporaries[moved].next = *to;
        *to = moved;
    }

    void find_last_uses()
    {
        uint32_t finally_call = none;
        for (uint32_t i = op_array->last; i-- > 0;) {
            const vorn_op* opline = &op_array->opcodes[i];
            notes[i] = { none, finally_call };
            if (opline->opcode == VORN_FAST_CALL) finally_call = i;
            for_each_operand(i, [&](const uint32_t* operand) {
                if (temporaries[*operand].last_use == none) temporaries[*operand].last_use = i;
            });
            if (opline->opcode == VORN_ROPE_END) temporaries[opline->op1.var].size = std::bit_width(emit::rope_slots(opline->extended_value + 1) - 1);
        }
    }

    void take_slot(uint32_t number, uint32_t first_use)
    {
        temporary& taker = temporaries[number];
        uint32_t end = taker.last_use;
        for (uint32_t call = notes[first_use].next_finally_call; call < taker.last_use; call = notes[call].next_finally_call)
            end = std::max(end, op_array->try_catch_array[op_array->opcodes[call].op1.num].finally_end);

        uint32_t* reusable = &free[taker.size];
        if (*reusable != none) {
            taker.slot = temporaries[*reusable].slot;
            *reusable = temporaries[*reusable].next;
        } else {
            taker.slot = slots;
            slots += 1u << taker.size;
        }
        taker.next = notes[end].ending;
        notes[end].ending = number;
    }
};

} // namespace

void vorn_share_temporaries(vorn_op_array* op_array)
{
    if (op_array->T) op_array->T = slot_sharing(op_array).run();
}
