/* What a handler is specialised for, and how a family of handlers becomes the slots of its opcode.

   The rules of opcodes.def multiply an opcode into slots. A family file names the handler of each slot once, as an expression
   over the variant `v`; the run is computed from it while compiling:

       VM_HANDLERS(VORN_ADD, is_value(v.op1) && is_value(v.op2), add<folded_frame(v.op1), folded_frame(v.op2)>)

   Where the condition is false nothing is instantiated and the slot reports an invalid opcode. Variants that need no code of
   their own are folded by passing the same template arguments: folded_frame() when the fast path does not tell TMP, VAR and CV
   apart, folded_temporary() when only those two are alike. table.cpp puts the runs of all files together. */
#pragma once

#include <utility>

#include "Vorn/base/opcodes.h"
#include "Vorn/vm/dispatch.h"

namespace vm {

/// The first five in the order of the slots. FRAME, made by folded_frame(), is any of TMP, VAR and CV: only read() and write() take it.
enum class kind : uint8_t { CONST, TMP, VAR, UNUSED, CV, FRAME };
using enum kind;

constexpr bool is_value(kind k) { return k != UNUSED; }
constexpr bool is_temporary(kind k) { return k == TMP || k == VAR; }
constexpr bool is_variable(kind k) { return k == VAR || k == CV; }
constexpr kind folded_frame(kind k) { return is_temporary(k) || k == CV ? FRAME : k; }
constexpr kind folded_temporary(kind k) { return k == TMP ? VAR : k; }

constexpr kind kind_of_type(uint8_t operand_type)
{
    switch (operand_type) {
    case VORN_OPERAND_CONST: return CONST;
    case VORN_OPERAND_TMP: return TMP;
    case VORN_OPERAND_VAR: return VAR;
    case VORN_OPERAND_CV: return CV;
    default: return UNUSED;
    }
}

/// How a test hands on its outcome: into the result slot, or as the conditional jump that follows it. The values are those of
/// result_type, so that a test without variants can pass `op->result_type`.
enum fused : uint8_t {
    not_fused = 0,
    fused_with_jmpz = VORN_SMART_BRANCH_JMPZ | VORN_OPERAND_TMP,
    fused_with_jmpnz = VORN_SMART_BRANCH_JMPNZ | VORN_OPERAND_TMP,
};

/// What an instruction can do for the one behind it (joined.h). First: it puts its result where that one would move it.
enum class destination : uint8_t {
    result, // nothing is joined
    variable, // `=`
    argument,
    unknown_argument, // whether it goes by value shows at run time; one of the first 12
    element, // `$list[$i] =`, over a number or the like
    caller, // return
    container, // an element or a property is read from it: it is only lent, without a count of its own
};
/// Or else it does the comparison that jumps back while a loop goes on.
struct loop_test {
    uint8_t relation = 0; // the opcode; 0: nothing is joined
    kind left = FRAME;
    kind right = FRAME;
    bool operator==(const loop_test&) const = default;
};
constexpr loop_test loop_tests[] = {
    {},
    { VORN_IS_SMALLER, FRAME, FRAME },
    { VORN_IS_SMALLER, FRAME, CONST },
    { VORN_IS_SMALLER, CONST, FRAME },
    { VORN_IS_SMALLER_OR_EQUAL, FRAME, FRAME },
    { VORN_IS_SMALLER_OR_EQUAL, FRAME, CONST },
    { VORN_IS_SMALLER_OR_EQUAL, CONST, FRAME },
};

constexpr bool moves_result(uint32_t opcode)
{
    const bool computes = (opcode >= VORN_ADD && opcode <= VORN_SR) || (opcode >= VORN_BW_OR && opcode <= VORN_BW_XOR);
    return computes || opcode == VORN_FETCH_DIM_R || opcode == VORN_FETCH_OBJ_R;
}
constexpr bool counts(uint32_t opcode) { return opcode == VORN_PRE_INC || opcode == VORN_PRE_DEC || opcode == VORN_ASSIGN_OP; }
/// In how many ways the opcode can be followed, nothing joined included.
constexpr uint32_t joint_count(uint32_t opcode)
{
    return moves_result(opcode) ? uint32_t(destination::container) + 1 : counts(opcode) ? std::size(loop_tests) : 1;
}

struct variant {
    kind op1 = UNUSED;
    kind op2 = UNUSED;
    kind data = UNUSED; // op1 of the VORN_OP_DATA behind the instruction
    bool result_used = false;
    bool quick = false; // the argument number in op2 is at most 12
    bool empty = false; // the test is empty(), not isset()
    bool observed = false;
    fused branch = not_fused;
    destination to = destination::result;
    loop_test test;
};

constexpr bool is_binary(variant v) { return is_value(v.op1) && is_value(v.op2); }
/// An operator: nothing can be read from what it gives.
constexpr bool is_computation(variant v) { return is_binary(v) && v.to != destination::container; }
/// A change of a variable, or one that nothing is joined to.
constexpr bool may_test_loop(variant v) { return !v.test.relation || (v.op1 == CV && !v.result_used); }

/// Takes slot number `index` of a run apart; the last rule varies fastest, the observer doubles what result_used made. The joined
/// variants of all slots stand behind the slots themselves.
constexpr variant variant_of_slot(uint32_t opcode, uint32_t index)
{
    const uint32_t rules = opcode_slots::rules[opcode], joint = index / opcode_slots::slot_count(rules);
    index %= opcode_slots::slot_count(rules);
    variant v;
    if (moves_result(opcode)) v.to = destination(joint);
    if (counts(opcode)) v.test = loop_tests[joint];
    if ((rules & opcode_slots::observer) && (rules & opcode_slots::result_used)) {
        v.result_used = index % 2;
        v.observed = index / 2 % 2;
        index /= 4;
    } else if (rules & opcode_slots::observer) {
        v.observed = index % 2;
        index /= 2;
    } else if (rules & opcode_slots::result_used) {
        v.result_used = index % 2;
        index /= 2;
    }
    if (rules & opcode_slots::quick_argument) v.quick = index % 2, index /= 2;
    if (rules & opcode_slots::isset_or_empty) v.empty = index % 2, index /= 2;
    if (rules & opcode_slots::data_kind) v.data = kind(index % 5), index /= 5;
    if (rules & opcode_slots::smart_branch) {
        constexpr fused branches[] = { not_fused, fused_with_jmpz, fused_with_jmpnz };
        v.branch = branches[index % 3];
        index /= 3;
    }
    if (rules & opcode_slots::op2_kind) v.op2 = kind(index % 5), index /= 5;
    if (rules & opcode_slots::op1_kind) v.op1 = kind(index % 5);
    return v;
}

template <uint32_t opcode> using handler_run = std::array<vm_handler, opcode_slots::slot_count(opcode_slots::rules[opcode]) * joint_count(opcode)>;

template <uint32_t opcode, typename Chooser> constexpr handler_run<opcode> make_run(Chooser)
{
    return []<std::size_t... index>(std::index_sequence<index...>)
    {
        return handler_run<opcode>{ Chooser{}.template operator()<variant_of_slot(opcode, index)>()... };
    }
    (std::make_index_sequence<handler_run<opcode>{}.size()>{});
}

/// Opcodes that share the run of the one before them have none.
#define OP(number, name, flags, rules) extern const handler_run<number> run_of_##name;
#include "Vorn/base/opcodes.def"
#undef OP

} // namespace vm

/// Stands outside of any namespace, in the file that defines the handlers.
#define VM_HANDLERS(opcode, condition, ...)                                                                                \
    constinit const vm::handler_run<opcode> vm::run_of_##opcode = vm::make_run<opcode>([]<vm::variant v>() -> vm_handler { \
        if constexpr (condition)                                                                                           \
            return __VA_ARGS__;                                                                                            \
        else                                                                                                               \
            return nullptr;                                                                                                \
    });
/// For an opcode with a single slot.
#define VM_HANDLER(opcode, ...)                                                                 \
    static_assert(vm::handler_run<opcode>{}.size() == 1, #opcode " has variants: VM_HANDLERS"); \
    constinit const vm::handler_run<opcode> vm::run_of_##opcode = { __VA_ARGS__ };
