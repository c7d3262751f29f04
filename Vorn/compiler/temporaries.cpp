/* Room for temporaries. Every result has a number of its own while code is compiled, but only a few hold a value at the same time.
   Here they move into slots that they share, because each call of the function and each of its generators takes room for all slots.

   A temporary has its slot from the first to the last instruction that names it, so a result never lies where the operands of its
   instruction are. A finally block can be entered from anywhere in its try, so it has its own temporary from there on; and it runs in the
   middle of the code that calls it, so what is busy there stays busy to the end of the block. */
#include <algorithm>
#include <bit>

#include "Vorn/base/alloc.h"
#include "Vorn/base/frame.h"
#include "Vorn/compiler/compile.h"

namespace {

constexpr uint32_t none = static_cast<uint32_t>(-1);

struct temporary {
    uint32_t last_use = none;
    uint32_t slot = none; // as a distance in the frame
    uint32_t next = none; // in the list that it stands in
    uint32_t size = 0; // as a power of two
};

/// For functions with a finally block.
struct instruction_notes {
    uint32_t ending = none; // the list of temporaries whose slots are free behind it
    uint32_t next_finally_call = none;
};

class slot_sharing {
public:
    explicit slot_sharing(vorn_op_array* op_array)
        : op_array(op_array)
        , temporaries(static_cast<temporary*>(_safe_emalloc(op_array->T, sizeof(temporary), 0)))
        , first_slot((VORN_FRAME_SLOTS + op_array->last_var) * sizeof(qval))
        , end_of_slots(first_slot)
    {
        std::fill_n(temporaries, op_array->T, temporary{});
        std::fill(std::begin(free), std::end(free), none);
    }
    ~slot_sharing()
    {
        if (notes) _efree(notes);
        _efree(temporaries);
    }

    /// Returns the number of slots.
    uint32_t run()
    {
        find_last_uses();
        if (op_array->fn_flags & VORN_FN_HAS_FINALLY)
            place_with_finally();
        else
            for (uint32_t i = 0, last = op_array->last; i < last; i++) place_operands(i);
        return (end_of_slots - first_slot) / sizeof(qval);
    }

private:
    vorn_op_array* op_array;
    temporary* temporaries;
    instruction_notes* notes = nullptr;
    uint32_t free[32]; // by size: lists of former temporaries, whose slots can be taken
    uint32_t first_slot;
    uint32_t end_of_slots;

    template <typename Visit> void for_each_operand(vorn_op* opline, Visit visit)
    {
        if (vorn_is_temporary(opline->op1_type)) visit(&opline->op1.var);
        if (vorn_is_temporary(opline->op2_type)) visit(&opline->op2.var);
        if (vorn_is_temporary(opline->result_type)) visit(&opline->result.var);
    }

    /// Into a list. An instruction may name a temporary twice, which ends only once.
    void put_first(uint32_t number, uint32_t* list)
    {
        temporaries[number].last_use = none;
        temporaries[number].next = *list;
        *list = number;
    }
    void free_all(uint32_t list)
    {
        while (list != none) {
            const uint32_t number = list;
            list = temporaries[number].next;
            put_first(number, &free[temporaries[number].size]);
        }
    }

    void find_last_uses()
    {
        vorn_op* opline = op_array->opcodes;
        for (uint32_t i = 0, last = op_array->last; i < last; i++, opline++) {
            for_each_operand(opline, [=, this](const uint32_t* operand) { temporaries[*operand].last_use = i; });
            if (opline->opcode == VORN_ROPE_END) temporaries[opline->op1.var].size = std::bit_width(emit::rope_slots(opline->extended_value + 1) - 1);
        }
    }

    void place_operands(uint32_t number)
    {
        vorn_op* opline = &op_array->opcodes[number];
        if (!vorn_is_temporary(opline->op1_type | opline->op2_type | opline->result_type)) return;
        uint32_t ending = none;
        for_each_operand(opline, [&](uint32_t* operand) {
            const uint32_t name = *operand;
            if (temporaries[name].slot == none) take_slot(name, number);
            *operand = temporaries[name].slot;
            if (temporaries[name].last_use == number) put_first(name, &ending);
        });
        free_all(ending);
    }
    void place_with_finally()
    {
        find_finally_calls();
        const vorn_try_catch_element* next_try = op_array->try_catch_array;
        const vorn_try_catch_element* last_try = next_try + op_array->last_try_catch;
        for (uint32_t i = 0; i < op_array->last; i++) {
            for (; next_try < last_try && next_try->try_op == i; next_try++)
                if (next_try->finally_op) take_slot(op_array->opcodes[next_try->finally_end].op1.var, i);
            place_operands(i);
            free_all(notes[i].ending);
        }
    }
    void find_finally_calls()
    {
        notes = static_cast<instruction_notes*>(_safe_emalloc(op_array->last, sizeof(instruction_notes), 0));
        uint32_t call = none;
        for (uint32_t i = op_array->last; i-- > 0;) {
            notes[i] = { none, call };
            if (op_array->opcodes[i].opcode == VORN_FAST_CALL) call = i;
        }
    }

    void take_slot(uint32_t number, uint32_t first_use)
    {
        temporary& taker = temporaries[number];
        uint32_t* reusable = &free[taker.size];
        if (*reusable != none) {
            taker.slot = temporaries[*reusable].slot;
            *reusable = temporaries[*reusable].next;
        } else {
            taker.slot = end_of_slots;
            end_of_slots += sizeof(qval) << taker.size;
        }
        if (notes) stay_for_finally(number, first_use);
    }
    void stay_for_finally(uint32_t number, uint32_t first_use)
    {
        const uint32_t last_use = temporaries[number].last_use;
        uint32_t end = last_use;
        for (uint32_t call = notes[first_use].next_finally_call; call < last_use; call = notes[call].next_finally_call)
            end = std::max(end, op_array->try_catch_array[op_array->opcodes[call].op1.num].finally_end);
        if (end != last_use) put_first(number, &notes[end].ending);
    }
};

} // namespace

void vorn_place_temporaries(vorn_op_array* op_array)
{
    if (op_array->T) op_array->T = slot_sharing(op_array).run();
}
