/* Calls of native functions in one step. Where all arguments are at hand (constants, variables, finished temporaries), the instruction
   that prepares the call finds the sends and the call right behind itself and does their work, too:

       INIT_FCALL "ord"; SEND_VAR $c; DO_ICALL

   Anything unusual (an undefined variable, a reference, no room) is left to the instructions one by one: nothing has happened yet. */

#include "Vorn/objects/exceptions.h"
#include "Vorn/vm/call_frames.h"
#include "Vorn/vm/execute.h"
#include "Vorn/vm/operands.h"

using namespace vm;

namespace {

constexpr uint32_t most_arguments = 3;
constexpr kind argument_kinds[] = { CONST, VAR, CV }; // VAR stands for both temporaries
constexpr size_t kind_count = std::size(argument_kinds);

vm_handler step_by_step(const vorn_op* op) { return vm_handler_at(vorn_vm_get_opcode_handler(VORN_INIT_FCALL, op)); }

/// Neither undefined nor a reference.
template <kind K> inline bool is_plain(const qval* sent)
{
    static_assert(QVAL_TYPE_UNDEF == 0 && QVAL_TYPE_REFERENCE == QVAL_TYPE_RESOURCE + 1);
    return K == CONST || uint8_t(sent->type - 1) < QVAL_TYPE_RESOURCE;
}

template <kind K> inline void pass(qval* argument, const qval* sent)
{
    const uint32_t type_info = sent->type_info;
    vorn_refcounted* payload = sent->counted;
    if (K != VAR && qval_is_counted(sent)) payload->refcount++;
    argument->counted = payload;
    argument->type_info = type_info;
}

template <typename Indices, kind... Kinds> struct whole_call;
template <size_t... index, kind... Kinds> struct whole_call<std::index_sequence<index...>, Kinds...> {
    static vm_step handler(vorn_execute_data* frame, const vorn_op* op)
    {
        constexpr uint32_t count = sizeof...(Kinds), size = (VORN_FRAME_SLOTS + count) * sizeof(qval);
        auto* function = static_cast<vorn_function*>(*call_cache(frame, op));
        auto* call = reinterpret_cast<vorn_execute_data*>(executor_globals.vm_stack_top);
        if (!function || !vorn_vm_stack_has_room(size) || !(is_plain<Kinds>(read<Kinds>(frame, op + 1 + index, op[1 + index].op1)) && ...))
            [[unlikely]]
            VM_TAIL step_by_step(op)(frame, op);
        (pass<Kinds>(vorn_frame_variable(call, index), read<Kinds>(frame, op + 1 + index, op[1 + index].op1)), ...);
        call->func = function;
        call->This.ptr = nullptr;
        call->This.type_info = 0;
        call->This.num_args = count;
        call->prev_execute_data = frame;
        executor_globals.vm_stack_top = reinterpret_cast<qval*>(reinterpret_cast<char*>(call) + size);
        executor_globals.current_execute_data = call;

        op += 1 + count;
        save(frame, op);
        qval_set_null(result(frame, op));
        function->internal_function.handler(call, result(frame, op));
        executor_globals.current_execute_data = frame;
        (qval_release_plain(vorn_frame_variable(call, index)), ...);
        executor_globals.vm_stack_top = reinterpret_cast<qval*>(call);
        if (executor_globals.exception) [[unlikely]] {
            vorn_rethrow_error(frame);
            VM_UNWIND(frame);
        }
        VM_JUMP(frame, op + 1);
    }
};

constexpr size_t power(size_t exponent) { return exponent ? kind_count * power(exponent - 1) : 1; }

/// All handlers for calls with `count` arguments, by their kinds; the last argument's varies fastest.
template <size_t count> constexpr auto whole_calls = []<size_t... number>(std::index_sequence<number...>)
{
    constexpr auto choose = []<size_t which, size_t... index>(std::index_sequence<index...>)->vm_handler
    {
        return whole_call<std::index_sequence<index...>, argument_kinds[which / power(count - 1 - index) % kind_count]...>::handler;
    };
    return std::array<vm_handler, power(count)>{ choose.template operator()<number>(std::make_index_sequence<count>())... };
}
(std::make_index_sequence<power(count)>());

constexpr const vm_handler* handlers_by_count[most_arguments + 1]
    = { whole_calls<0>.data(), whole_calls<1>.data(), whole_calls<2>.data(), whole_calls<3>.data() };

bool has_own_handler(uint8_t opcode) { return vorn_user_opcodes[opcode] == opcode; }

} // namespace

vm_handler vm::whole_call_handler(const vorn_op* init)
{
    const uint32_t count = init->extended_value;
    if (count > most_arguments || !has_own_handler(VORN_INIT_FCALL) || !has_own_handler(VORN_DO_ICALL)) return nullptr;
    size_t index = 0;
    const vorn_op* op = init + 1;
    for (uint32_t number = 1; number <= count; number++, op++) {
        const bool by_value = op->opcode == VORN_SEND_VAL || op->opcode == VORN_SEND_VAR;
        if (!by_value || op->op2_type != VORN_OPERAND_UNUSED || op->op2.num != number || !has_own_handler(op->opcode)) return nullptr;
        index = index * kind_count + (op->op1_type == VORN_OPERAND_CONST ? 0 : op->op1_type == VORN_OPERAND_CV ? 2 : 1);
    }
    return op->opcode == VORN_DO_ICALL && result_is_used(op) ? handlers_by_count[count][index] : nullptr;
}
