/* The operands of an instruction: all that a handler may do with them.

       read<K>(frame, op, op->op1)      the cell as it stands: a variable may be undefined or a reference, a VAR indirect
       write<K>(frame, op->op1)         the cell behind a VAR's indirect pointer, to be changed
       value<K>(frame, op, op->op1)     what ordinary code wants: references followed, undefined variables reported, null for them
       store<K>(target, cell)           fills a raw cell with an operand's value: constants and variables are copied,
                                        temporaries move; references give their value
       release<K>(frame, op->op1)       gives up a TMP or VAR; nothing for the others
       result(frame, op)                the result's cell, raw

   The ones without <K> look the operand's kind up in the instruction; slow paths use them and serve all variants at once.

   Before anything that can report, throw, release or call script code:
   - save(frame, op): messages take their line from frame->opline, and a throw redirects it.
   - The result slot must be undefined or hold a complete value that it owns whenever an exception can be pending, because
     unwinding releases exactly that. begin(frame, op) saves and makes it undefined. Not when the result shares its slot
     with op1 (VORN_JMPZ_EX, VORN_JMPNZ_EX): there take the operand first.
   - Keep no pointer into an array, string or object across it: see Vorn/base/value.h.

   A whole opcode, ready to copy:

       VM_COLD vm_step add_slow(vorn_execute_data* frame, const vorn_op* op)
       {
           begin(frame, op);
           qval* left = value(frame, op, op->op1_type, op->op1);
           qval* right = value(frame, op, op->op2_type, op->op2);
           add_function(result(frame, op), left, right);
           release_operands(frame, op);
           VM_RESUME(frame);
       }

       template <kind A, kind B> vm_step add(vorn_execute_data* frame, const vorn_op* op)
       {
           const qval *left = read<A>(frame, op, op->op1), *right = read<B>(frame, op, op->op2);
           int64_t sum;
           if (both_int(left, right) && !__builtin_add_overflow(left->lval, right->lval, &sum)) [[likely]] {
               qval_set_int(result(frame, op), sum);
               VM_CONTINUE(frame, op + 1);
           }
           VM_BECOME(add_slow);
       }

       VM_HANDLERS(VORN_ADD, is_value(v.op1) && is_value(v.op2), add<folded_frame(v.op1), folded_frame(v.op2)>) */
#pragma once

#include "Vorn/api/classes.h"
#include "Vorn/vm/errors.h"
#include "Vorn/vm/variables.h"
#include "Vorn/vm/variant.h"

namespace vm {

inline qval* result(vorn_execute_data* frame, const vorn_op* op) { return vorn_frame_slot(frame, op->result.var); }
inline bool result_is_used(const vorn_op* op) { return vorn_is_temporary(op->result_type); }

inline void save(vorn_execute_data* frame, const vorn_op* op) { frame->opline = op; }
inline void begin(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    if (result_is_used(op)) qval_set_undef(result(frame, op));
}

// --- By kind, for fast paths

template <kind K> inline qval* read(vorn_execute_data* frame, const vorn_op* op, vorn_operand operand)
{
    static_assert(K != UNUSED);
    if constexpr (K == CONST)
        return vorn_op_literal(op, operand);
    else
        return vorn_frame_slot(frame, operand.var);
}

template <kind K> inline qval* write(vorn_execute_data* frame, vorn_operand operand)
{
    static_assert(K == VAR || K == CV || K == FRAME);
    qval* cell = vorn_frame_slot(frame, operand.var);
    return K == CV ? cell : qval_follow_indirect(cell);
}

template <kind K> inline qval* value(vorn_execute_data* frame, const vorn_op* op, vorn_operand operand)
{
    static_assert(K != UNUSED && K != FRAME);
    qval* cell = read<K>(frame, op, operand);
    if constexpr (K == CV)
        if (cell->type == QVAL_TYPE_UNDEF) [[unlikely]]
            return vorn_warn_undefined_variable(operand.var);
    return K == CONST || K == TMP ? cell : qval_deref(cell);
}

/// `cell` must not be undefined. The slot of a TMP or VAR is empty afterwards.
template <kind K> inline void store(qval* target, qval* cell)
{
    if constexpr (K == CONST)
        qval_copy(target, cell);
    else if constexpr (K == TMP)
        qval_copy_value(target, cell);
    else if constexpr (K == CV)
        qval_copy_deref(target, cell);
    else {
        qval_copy_value(target, cell);
        if (target->type == QVAL_TYPE_REFERENCE) [[unlikely]]
            unwrap_reference(target);
    }
}

/// Whether store() would do more than copy: an undefined variable, which it does not know, or a reference.
template <kind K> inline bool is_special(const qval* source)
{
    return (is_variable(K) && source->type == QVAL_TYPE_REFERENCE) || (K == CV && source->type == QVAL_TYPE_UNDEF);
}

template <kind K> inline void release(vorn_execute_data* frame, vorn_operand operand)
{
    static_assert(K != FRAME);
    if constexpr (is_temporary(K)) qval_release_plain(vorn_frame_slot(frame, operand.var));
}

// --- By the instruction's own words, for slow paths. Operand types are op->op1_type, op->op2_type or the data's op1_type.

inline qval* cell(vorn_execute_data* frame, const vorn_op* op, uint8_t type, vorn_operand operand)
{
    return type == VORN_OPERAND_CONST ? vorn_op_literal(op, operand) : vorn_frame_slot(frame, operand.var);
}

inline qval* value(vorn_execute_data* frame, const vorn_op* op, uint8_t type, vorn_operand operand)
{
    qval* found = cell(frame, op, type, operand);
    if (type == VORN_OPERAND_CV && found->type == QVAL_TYPE_UNDEF) return vorn_warn_undefined_variable(operand.var);
    return qval_deref(found);
}

/// The class that "static" means in a frame; null outside of classes.
inline vorn_class_entry* called_class(const vorn_execute_data* frame)
{
    return frame->This.type == QVAL_TYPE_OBJECT ? frame->This.obj->ce : frame->This.ce;
}

/// The class that an operand names: by a constant, with its lower-case form behind it, by a slot that holds the class itself, or by a word that
/// says self, parent or static. `cache` keeps what a constant has led to. Null after an error. Can run the autoloader.
inline vorn_class_entry* class_of(vorn_execute_data* frame, const vorn_op* op, uint8_t type, vorn_operand operand, void** cache)
{
    if (type == VORN_OPERAND_UNUSED) return vorn_fetch_class(nullptr, operand.num);
    if (type != VORN_OPERAND_CONST) return vorn_frame_slot(frame, operand.var)->ce;
    const qval* name = vorn_op_literal(op, operand);
    if (!*cache) *cache = vorn_fetch_class_by_name(name[0].str, name[1].str, VORN_LOOKUP_EXCEPTION);
    return static_cast<vorn_class_entry*>(*cache);
}

/// Both operands of an instruction. All warnings come first: an error handler may free a value that was looked at before.
struct operand_pair {
    qval* left;
    qval* right;
};
inline operand_pair values(vorn_execute_data* frame, const vorn_op* op)
{
    const auto warned = [frame](uint8_t type, vorn_operand operand) {
        const bool undefined = type == VORN_OPERAND_CV && vorn_frame_slot(frame, operand.var)->type == QVAL_TYPE_UNDEF;
        if (undefined) vorn_warn_undefined_variable(operand.var);
        return undefined;
    };
    const auto settled = [frame, op](bool undefined, uint8_t type, vorn_operand operand) {
        qval* found = cell(frame, op, type, operand);
        return undefined || found->type == QVAL_TYPE_UNDEF ? &executor_globals.null_qval : qval_deref(found);
    };
    const bool no_left = warned(op->op1_type, op->op1), no_right = warned(op->op2_type, op->op2);
    return { settled(no_left, op->op1_type, op->op1), settled(no_right, op->op2_type, op->op2) };
}

inline void release(vorn_execute_data* frame, uint8_t type, vorn_operand operand)
{
    if (vorn_is_temporary(type)) qval_release_plain(vorn_frame_slot(frame, operand.var));
}
inline void release_operands(vorn_execute_data* frame, const vorn_op* op)
{
    release(frame, op->op1_type, op->op1);
    release(frame, op->op2_type, op->op2);
}

// --- Slow paths as ordinary functions. The handler is only the jump behind them: a jump it stays, whatever locals they have.

/// Runs `work`, which has saved the instruction, and goes on `length` instructions behind it (2 with a data instruction).
template <void (*work)(vorn_execute_data*, const vorn_op*), int length = 1>
[[gnu::noinline]] vm_step proceed(vorn_execute_data* frame, const vorn_op* op)
{
    work(frame, op);
    VM_CONTINUE(frame, frame->opline + length);
}
/// The same for a test, whose outcome is delivered.
template <bool (*test)(vorn_execute_data*, const vorn_op*)> [[gnu::noinline]] vm_step answer(vorn_execute_data* frame, const vorn_op* op)
{
    const bool outcome = test(frame, op);
    if (executor_globals.exception) VM_RESUME(frame);
    VM_DELIVER(frame, op, op->result_type, outcome);
}

/// Where a reference may stand for a plain number. A temporary that holds one must be released.
struct number_pair {
    const qval* left;
    const qval* right;
};
inline number_pair numbers_behind(vorn_execute_data* frame, const vorn_op* op)
{
    return { qval_deref(cell(frame, op, op->op1_type, op->op1)), qval_deref(cell(frame, op, op->op2_type, op->op2)) };
}

// --- Small helpers of many families

inline bool both_int(const qval* left, const qval* right) { return left->type_info == QVAL_TYPE_LONG && right->type_info == QVAL_TYPE_LONG; }
inline bool both_double(const qval* left, const qval* right) { return left->type_info == QVAL_TYPE_DOUBLE && right->type_info == QVAL_TYPE_DOUBLE; }

/// The words that an instruction keeps in the frame's run-time cache; flags in the low three bits of the offset are ignored.
inline void** cache_slot(vorn_execute_data* frame, uint32_t offset)
{
    return reinterpret_cast<void**>(reinterpret_cast<char*>(frame->run_time_cache) + (offset & ~7u));
}

} // namespace vm
