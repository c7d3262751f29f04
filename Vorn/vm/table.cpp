/* The table of handlers, put together from the runs of the family files, and the choice of a slot for an instruction.

   The slots from 2547 on are for instructions whose value types somebody has proved. They compute what the general handlers
   compute, so they hold those; nothing here chooses them. */

#include <algorithm>

#include "Vorn/base/errors.h"
#include "Vorn/objects/observer.h"
#include "Vorn/vm/call_frames.h"
#include "Vorn/vm/execute.h"
#include "Vorn/vm/operands.h"

using namespace opcode_slots;

namespace {

constinit const std::array<uint32_t, VORN_OPCODE_COUNT + 1> specification = specification_words();
const void* handlers[total_slots];

VM_COLD vm_step invalid_opcode(vorn_execute_data* frame, const vorn_op* op)
{
    vm::save(frame, op);
    vorn_error_noreturn(E_ERROR, "Invalid opcode %d/%d/%d.", op->opcode, op->op1_type, op->op2_type);
}

/// What each family file has to offer; null for opcodes that use the run of the one before them.
constinit const vm_handler* const runs[] = {
#define OP(number, name, flags, rules) (rules) == shared ? nullptr : vm::run_of_##name.data(),
#include "Vorn/base/opcodes.def"
#undef OP
};

/// Behind the generic slots: `count` variants of `opcode`, `stride` slots of its run apart, beginning with number `first`.
struct typed_run {
    uint16_t count;
    uint8_t opcode;
    uint8_t first;
    uint8_t stride;
};
constexpr uint8_t cv = 4;
constexpr typed_run typed_runs[] = {
    { 1, VORN_RECV, 0, 1 },
    { 1, VORN_JMP, 0, 1 },
    { 25, VORN_ADD, 0, 1 },
    { 25, VORN_ADD, 0, 1 },
    { 25, VORN_ADD, 0, 1 },
    { 25, VORN_SUB, 0, 1 },
    { 25, VORN_SUB, 0, 1 },
    { 25, VORN_SUB, 0, 1 },
    { 25, VORN_MUL, 0, 1 },
    { 25, VORN_MUL, 0, 1 },
    { 25, VORN_MUL, 0, 1 },
    { 75, VORN_IS_EQUAL, 0, 1 },
    { 75, VORN_IS_EQUAL, 0, 1 },
    { 75, VORN_IS_NOT_EQUAL, 0, 1 },
    { 75, VORN_IS_NOT_EQUAL, 0, 1 },
    { 5, VORN_IS_IDENTICAL, cv * 5, 1 },
    { 5, VORN_IS_NOT_IDENTICAL, cv * 5, 1 },
    { 75, VORN_IS_SMALLER, 0, 1 },
    { 75, VORN_IS_SMALLER, 0, 1 },
    { 75, VORN_IS_SMALLER_OR_EQUAL, 0, 1 },
    { 75, VORN_IS_SMALLER_OR_EQUAL, 0, 1 },
    { 2, VORN_PRE_INC, cv * 2, 1 },
    { 2, VORN_PRE_INC, cv * 2, 1 },
    { 2, VORN_PRE_DEC, cv * 2, 1 },
    { 2, VORN_PRE_DEC, cv * 2, 1 },
    { 1, VORN_POST_INC, cv, 1 },
    { 1, VORN_POST_INC, cv, 1 },
    { 1, VORN_POST_DEC, cv, 1 },
    { 1, VORN_POST_DEC, cv, 1 },
    { 5, VORN_QM_ASSIGN, 0, 1 },
    { 5, VORN_QM_ASSIGN, 0, 1 },
    { 5, VORN_QM_ASSIGN, 0, 1 },
    { 25, VORN_FETCH_DIM_R, 0, 1 },
    { 5, VORN_SEND_VAR, 3, 5 }, // op2 unused
    { 5, VORN_SEND_VAR_EX, 3 * 2 + 1, 10 }, // op2 unused, quick
    { 1, VORN_SEND_VAL, 3, 1 },
    { 1, VORN_SEND_VAL_EX, 3 * 2 + 1, 1 },
    { 1, VORN_FE_FETCH_R, 0, 1 },
    { 1, VORN_FE_FETCH_R, 0, 1 },
};
constexpr uint32_t count_typed_slots()
{
    uint32_t count = 0;
    for (const typed_run& run : typed_runs) count += run.count;
    return count;
}
static_assert(count_typed_slots() == typed_slots, "typed_slots in opcodes.h counts the variants of typed_runs");

uint32_t word_of(uint8_t opcode) { return specification[std::min<uint32_t>(opcode, VORN_OPCODE_COUNT)]; }
constexpr uint32_t decode(uint8_t operand_type) { return static_cast<uint32_t>(vm::kind_of_type(operand_type)); }

// --- Joined instructions

bool has_own_handler(const vorn_op* op) { return vorn_user_opcodes[op->opcode] == op->opcode; }

bool reads_place(const vorn_op* op) { return op->opcode == VORN_FETCH_DIM_R || op->opcode == VORN_FETCH_OBJ_R; }

/// Where the instruction behind `op` puts its result, if all that it does is to copy it there, or what else it does with it.
vm::destination destination_of(const vorn_op* op)
{
    const vorn_op* move = op + 1;
    const auto moves = [op](uint8_t type, vorn_operand operand) { return type == VORN_OPERAND_TMP && operand.var == op->result.var; };
    if (move->opcode == VORN_ASSIGN) {
        const bool plain = move->op1_type == VORN_OPERAND_CV && move->result_type == VORN_OPERAND_UNUSED;
        return plain && moves(move->op2_type, move->op2) ? vm::destination::variable : vm::destination::result;
    }
    if (move->opcode == VORN_ASSIGN_DIM) {
        const bool plain = move->op1_type == VORN_OPERAND_CV && move->op2_type == VORN_OPERAND_CV && move->result_type == VORN_OPERAND_UNUSED;
        return plain && moves(move[1].op1_type, move[1].op1) ? vm::destination::element : vm::destination::result;
    }
    if (!moves(move->op1_type, move->op1)) return vm::destination::result;
    if (reads_place(op) && reads_place(move)) return vm::destination::container;
    if (move->op2_type != VORN_OPERAND_UNUSED) return vm::destination::result;
    if (move->opcode == VORN_RETURN && !vorn_observer_fcall_enabled()) return vm::destination::caller;
    if (move->opcode == VORN_SEND_VAL) return vm::destination::argument;
    return move->opcode == VORN_SEND_VAL_EX && move->op2.num <= 12 ? vm::destination::unknown_argument : vm::destination::result;
}

/// The number of the loop end that `test` is; 0 for anything else.
uint32_t loop_test_of(const vorn_op* test)
{
    if (test->result_type != vm::fused_with_jmpnz) return 0;
    const vm::loop_test wanted
        = { test->opcode, vm::folded_frame(vm::kind_of_type(test->op1_type)), vm::folded_frame(vm::kind_of_type(test->op2_type)) };
    const auto* found = std::find(std::begin(vm::loop_tests), std::end(vm::loop_tests), wanted);
    return found == std::end(vm::loop_tests) ? 0 : found - vm::loop_tests;
}

/// Which variant of the instruction does the work of the next one as well; 0: none.
uint32_t joint_with_next(const vorn_op* op)
{
    if (vm::moves_result(op->opcode) && op->result_type == VORN_OPERAND_TMP) return uint32_t(destination_of(op));
    if (vm::counts(op->opcode) && op->op1_type == VORN_OPERAND_CV && op->result_type == VORN_OPERAND_UNUSED) return loop_test_of(op + 1);
    return 0;
}

} // namespace

const void* const* vorn_opcode_handlers = handlers;
uint32_t vorn_handlers_count = total_slots;
const uint32_t* vorn_spec_handlers = specification.data();

uint8_t vorn_user_opcodes[256];
vorn_user_opcode_handler vorn_user_opcode_handlers[256];

/// Only ever read by the instruction before it.
VM_HANDLER(VORN_OP_DATA, invalid_opcode)

void vorn_vm_init()
{
    for (const void*& handler : handlers) handler = reinterpret_cast<const void*>(invalid_opcode);
    for (uint32_t opcode = 0; opcode < VORN_OPCODE_COUNT; opcode++) {
        if (!runs[opcode]) continue;
        const void** slot = handlers + (specification[opcode] & 0xFFFF);
        for (uint32_t index = 0; index < slot_count(rules[opcode]); index++, slot++)
            if (runs[opcode][index]) *slot = reinterpret_cast<const void*>(runs[opcode][index]);
    }
    const void** slot = handlers + generic_slots;
    for (const typed_run& run : typed_runs)
        for (uint32_t index = 0; index < run.count; index++)
            *slot++ = handlers[(specification[run.opcode] & 0xFFFF) + run.first + index * run.stride];
    for (int opcode = 0; opcode < 256; opcode++) vorn_user_opcodes[opcode] = static_cast<uint8_t>(opcode);
}

void vorn_vm_shutdown() { }

int vorn_vm_kind() { return 4; }

uint32_t vorn_vm_get_handler_slot(uint32_t word, const vorn_op* op)
{
    uint32_t offset = 0;
    if (word & op1_kind) offset = decode(op->op1_type);
    if (word & op2_kind) offset = offset * 5 + decode(op->op2_type);
    if (word & result_used) {
        offset = offset * 2 + (op->result_type != VORN_OPERAND_UNUSED);
        // Not a factor of its own: the two observed variants stand behind the two plain ones.
        if ((word & observer) && vorn_observer_fcall_enabled()) offset += 2;
    } else if (word & quick_argument)
        offset = offset * 2 + (op->op2.num <= 12);
    else if (word & data_kind)
        offset = offset * 5 + decode((op + 1)->op1_type);
    else if (word & isset_or_empty)
        offset = offset * 2 + (op->extended_value & VORN_TEST_EMPTY);
    else if (word & smart_branch)
        offset = offset * 3 + (op->result_type == vm::fused_with_jmpz ? 1 : op->result_type == vm::fused_with_jmpnz ? 2 : 0);
    else if (word & observer)
        offset = offset * 2 + vorn_observer_fcall_enabled();
    return (word & 0xFFFF) + offset;
}

const void* vorn_vm_get_opcode_handler(uint8_t opcode, const vorn_op* op) { return handlers[vorn_vm_get_handler_slot(word_of(opcode), op)]; }

void vorn_vm_set_opcode_handler(vorn_op* op)
{
    if ((word_of(op->opcode) & commutative) && op->op1_type < op->op2_type) {
        std::swap(op->op1, op->op2);
        std::swap(op->op1_type, op->op2_type);
        op->extended_value = VORN_OPERANDS_EXCHANGED;
    }
    const vm_handler whole_call = op->opcode == VORN_INIT_FCALL ? vm::whole_call_handler(op) : nullptr;
    op->handler = whole_call ? reinterpret_cast<const void*>(whole_call) : vorn_vm_get_opcode_handler(vorn_user_opcodes[op->opcode], op);
}

void vorn_vm_set_opcode_handler_ex(vorn_op* op, uint32_t, uint32_t, uint32_t) { vorn_vm_set_opcode_handler(op); }

void vorn_vm_join_instructions(vorn_op_array* op_array)
{
    const vorn_op* end = op_array->opcodes + op_array->last;
    for (vorn_op* op = op_array->opcodes; op + 1 < end; op++) {
        const uint32_t joint = has_own_handler(op) && has_own_handler(op + 1) ? joint_with_next(op) : 0;
        if (!joint) continue;
        const uint32_t word = specification[op->opcode], variant = vorn_vm_get_handler_slot(word, op) - (word & 0xFFFF);
        op->handler = reinterpret_cast<const void*>(runs[op->opcode][joint * slot_count(rules[op->opcode]) + variant]);
    }
}

void vorn_serialize_opcode_handler(vorn_op* op)
{
    // Slots may share a handler, so the instruction's own slot comes first. Those that do more than one instruction have none.
    const uint32_t own = vorn_vm_get_handler_slot(word_of(vorn_user_opcodes[op->opcode]), op);
    uint32_t slot = own;
    if (handlers[own] != op->handler) slot = uint32_t(std::find(handlers, std::end(handlers), op->handler) - handlers);
    op->handler = reinterpret_cast<const void*>(static_cast<uintptr_t>(slot < total_slots ? slot : own));
}

void vorn_deserialize_opcode_handler(vorn_op* op) { op->handler = handlers[reinterpret_cast<uintptr_t>(op->handler)]; }

const void* vorn_get_opcode_handler_func(const vorn_op* op) { return op->handler; }

int vorn_set_user_opcode_handler(uint8_t opcode, vorn_user_opcode_handler handler)
{
    if (opcode == VORN_USER_OPCODE) return -1;
    vorn_user_opcodes[opcode] = handler ? uint8_t{ VORN_USER_OPCODE } : opcode;
    vorn_user_opcode_handlers[opcode] = handler;
    return 0;
}

vorn_user_opcode_handler vorn_get_user_opcode_handler(uint8_t opcode) { return vorn_user_opcode_handlers[opcode]; }
