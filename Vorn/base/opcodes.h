/* The instruction set: opcode numbers, names and flags, and the layout of the machine's handler slots.

   Everything comes from opcodes.def. An opcode owns a run of slots, one for each combination of what its rules tell apart;
   the last rule named varies fastest. specification_words() says where each run starts, so whoever builds the table of handlers
   and whoever picks a slot for an instruction agree by construction. */
#pragma once

#include "Vorn/base/function.h"

enum {
#define OP(number, name, flags, rules) name = number,
#include "Vorn/base/opcodes.def"
#undef OP
    VORN_OPCODE_COUNT,
    /* These exist only until the final pass turns them into jumps. */
    VORN_GOTO = 253,
    VORN_BREAK = 254,
    VORN_CONTINUE = 255,
};

/* Null and 0 for numbers that are no opcode. */
VORN_API const char* vorn_get_opcode_name(uint8_t opcode);
VORN_API uint32_t vorn_get_opcode_flags(uint8_t opcode);

/* --- What instructions say beside their operands */

/* Where a variable named at run time is looked up: extended_value of FETCH_… and ISSET_ISEMPTY_VAR. */
enum {
    VORN_VARIABLE_GLOBAL = 2,
    VORN_VARIABLE_LOCAL = 4,
    VORN_VARIABLE_GLOBAL_LOCK = 8,
    VORN_VARIABLE_WHOLE = 16, /* not as the container of an element or property */
};
/* The low bits of extended_value of property and static-property fetches for writing; the rest is the cache offset. */
enum { VORN_PLACE_FOR_REFERENCE = 1, VORN_PLACE_FOR_ELEMENT = 2 };
/* The low bit of extended_value of assignments by reference, YIELD and RETURN_BY_REF: the value comes from a call. */
enum { VORN_VALUE_FROM_CALL = 1, VORN_VALUE_FROM_EXPRESSION = 2 };
/* The low bit of extended_value of the ISSET_ISEMPTY_… instructions. */
enum { VORN_TEST_EMPTY = 1 };
/* extended_value of JMP_NULL: what the chain gives whose rest is skipped. The quiet null is for places where nothing has to be there; FETCH_THIS
   knows it, too. */
enum { VORN_GIVES_NULL = 0, VORN_GIVES_FALSE = 1, VORN_GIVES_TRUE = 2, VORN_GIVES_QUIET_NULL = 3 };
/* extended_value of commutative instructions: the operands stand in the other order than in the script. */
enum { VORN_OPERANDS_EXCHANGED = 1 };
/* extended_value of INIT_ARRAY and ADD_ARRAY_ELEMENT; of the first, the number of elements stands above them. */
enum { VORN_ELEMENT_BY_REFERENCE = 1, VORN_ELEMENTS_HAVE_KEYS = 2, VORN_ELEMENT_COUNT_SHIFT = 2 };
/* The low bit of extended_value of CATCH: op2 is no jump to the next one. */
enum { VORN_LAST_CATCH = 1 };
/* extended_value of FREE and FE_FREE on the way out of a loop by `return`. */
enum { VORN_FREE_ON_RETURN = 1 };

/* Low bits of the offset in BIND_STATIC and BIND_LEXICAL. */
enum { VORN_BIND_BY_REFERENCE = 1, VORN_BIND_IMPLICIT = 2 };

/* An array key written as a decimal number is an integer literal; the string, which objects with array access get, is the literal behind
   it. The spare word of the first one says so. */
static inline void vorn_literal_mark_key(qval* literal) { literal->u2 = 1; }
static inline qval* vorn_literal_key_as_written(qval* literal) { return literal->u2 == 1 ? literal + 1 : literal; }

#ifdef __cplusplus
#include <array>

namespace opcode_slots {

enum rule : uint32_t {
    none = 0,
    shared = 0x1, /* uses the run of the opcode before it */
    prepares_call = 0x2,
    runs_call = 0x4,
    test = 0x8, /* gives true or false, and can run as one with a jump that follows */
    arithmetic = 0x10, /* computes with two values, and fails for what is no number */
    marks = shared | prepares_call | runs_call | test | arithmetic, /* never part of a specification word */
    op1_kind = 0x10000, /* 5: CONST, TMP, VAR, UNUSED, CV */
    op2_kind = 0x20000, /* 5 */
    data_kind = 0x40000, /* 5: op1 of the OP_DATA instruction that follows */
    result_used = 0x80000, /* 2 */
    quick_argument = 0x100000, /* 2: the argument number in op2 is at most 12 */
    smart_branch = 0x200000, /* 3: no, followed by JMPZ, followed by JMPNZ */
    commutative = 0x800000, /* 1: operands are put in order first, the kind with the higher code becomes op1 */
    isset_or_empty = 0x1000000, /* 2: the low bit of extended_value */
    observer = 0x2000000, /* 2 */
};

constexpr uint32_t slot_count(uint32_t rules)
{
    uint32_t count = 1;
    for (uint32_t five : { op1_kind, op2_kind, data_kind }) count *= rules & five ? 5 : 1;
    for (uint32_t two : { result_used, quick_argument, isset_or_empty, observer }) count *= rules & two ? 2 : 1;
    return rules & smart_branch ? count * 3 : count;
}

constexpr std::array<uint32_t, VORN_OPCODE_COUNT> rules = {
#define OP(number, name, flags, rules) rules,
#include "Vorn/base/opcodes.def"
#undef OP
};

constexpr uint32_t count_generic_slots()
{
    uint32_t count = 0;
    for (uint32_t rule : rules)
        if (rule != shared) count += slot_count(rule);
    return count;
}
constexpr uint32_t generic_slots = count_generic_slots();
constexpr uint32_t typed_slots = 903; /* behind them: variants for known value types, listed in vm/table.cpp */
constexpr uint32_t null_slot = generic_slots + typed_slots; /* the handler of everything that is no valid instruction */
constexpr uint32_t total_slots = null_slot + 1;

/* One word an opcode, the first slot of its run in the low half and its rules above; the last word names the null handler. */
constexpr std::array<uint32_t, VORN_OPCODE_COUNT + 1> specification_words()
{
    std::array<uint32_t, VORN_OPCODE_COUNT + 1> words{};
    uint32_t next = 0;
    for (uint32_t opcode = 0; opcode < VORN_OPCODE_COUNT; opcode++) {
        if (rules[opcode] & shared) {
            words[opcode] = words[opcode - 1];
            continue;
        }
        words[opcode] = next | (rules[opcode] & ~marks);
        next += slot_count(rules[opcode]);
    }
    words[VORN_OPCODE_COUNT] = null_slot;
    return words;
}

} // namespace opcode_slots

/* Whether the instruction pushes a frame for a call, and whether it runs the one pushed last. */
constexpr bool vorn_prepares_call(uint8_t opcode) { return opcode < VORN_OPCODE_COUNT && opcode_slots::rules[opcode] & opcode_slots::prepares_call; }
constexpr bool vorn_runs_call(uint8_t opcode) { return opcode < VORN_OPCODE_COUNT && opcode_slots::rules[opcode] & opcode_slots::runs_call; }
constexpr bool vorn_is_test(uint8_t opcode) { return opcode < VORN_OPCODE_COUNT && opcode_slots::rules[opcode] & opcode_slots::test; }
constexpr bool vorn_is_arithmetic(uint8_t opcode) { return opcode < VORN_OPCODE_COUNT && opcode_slots::rules[opcode] & opcode_slots::arithmetic; }
#endif
