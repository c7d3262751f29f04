/* Concatenation, interpolated strings and echo.

   An interpolated string of several parts is a rope: an array of string pointers laid over temporary slots of the frame, each
   owning its string, joined by one allocation at the end. A part that is no string is converted when its turn comes. */
#include "Vorn/api/engine.h"
#include "Vorn/base/operators.h"
#include "Vorn/vm/growing.h"
#include "Vorn/vm/operands.h"

namespace {
using namespace vm;

// --- `.`

/// An integer beside a string needs no string of its own. Null: the operands are something else. A temporary on the left is used up when
/// it can take the digits itself.
vorn_string* join_with_integer(qval* left, const qval* right, bool left_is_temporary)
{
    char digits[24], *end = digits + sizeof digits - 1;
    if (left->type == QVAL_TYPE_STRING && right->type == QVAL_TYPE_LONG) {
        const char* start = vorn_print_long_to_buf(end, right->lval);
        if (left_is_temporary && vorn_string_is_unshared(left->str)) {
            vorn_string* text = left->str;
            qval_set_undef(left);
            return vorn_string_append(text, start, end - start);
        }
        return vorn_string_concat2(left->str->val, left->str->len, start, end - start);
    }
    if (left->type == QVAL_TYPE_LONG && right->type == QVAL_TYPE_STRING) {
        const char* start = vorn_print_long_to_buf(end, left->lval);
        return vorn_string_concat2(start, end - start, right->str->val, right->str->len);
    }
    return nullptr;
}

inline vorn_string* join(const vorn_string* left, const vorn_string* right)
{
    return vorn_string_concat2(left->val, left->len, right->val, right->len);
}

template <kind K> inline void release_string(vorn_string* string)
{
    if constexpr (is_temporary(K)) vorn_string_release(string);
}

/// The operand as a string of the caller's own; a temporary is used up.
vorn_string* take_string(vorn_execute_data* frame, const vorn_op* op, uint8_t type, vorn_operand operand)
{
    qval* part = cell(frame, op, type, operand);
    if (part->type == QVAL_TYPE_STRING) return vorn_is_temporary(type) ? part->str : vorn_string_hold(part->str);
    save(frame, op);
    vorn_string* string = qval_get_string_func(value(frame, op, type, operand));
    release(frame, type, operand);
    return string;
}

/// The left string is taken first: converting the right one can run script code.
void join_strings(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    vorn_string* parts[] = { take_string(frame, op, op->op1_type, op->op1), vorn_empty_string };
    if (executor_globals.exception) [[unlikely]]
        release(frame, op->op2_type, op->op2);
    else
        parts[1] = take_string(frame, op, op->op2_type, op->op2);
    if (executor_globals.exception) [[unlikely]] {
        for (vorn_string* part : parts) vorn_string_release(part);
        return;
    }
    vorn_string* joined = parts[0]->len >= long_text ? append_parts(frame, op, parts, 2) : nullptr;
    if (!joined) {
        joined = join(parts[0], parts[1]);
        for (vorn_string* part : parts) vorn_string_release(part);
    }
    qval_set_new_string(result(frame, op), joined);
}

/// Whether a long text stands on the left, and nothing on the right that has an operator of its own.
bool extends_long_text(vorn_execute_data* frame, const vorn_op* op)
{
    if (op->op1_type == VORN_OPERAND_CONST) return false;
    const qval* left = qval_deref(vorn_frame_slot(frame, op->op1.var));
    if (left->type != QVAL_TYPE_STRING || left->str->len < long_text) return false;
    const qval* right = qval_deref(cell(frame, op, op->op2_type, op->op2));
    return right->type != QVAL_TYPE_OBJECT || !right->obj->handlers->do_operation;
}

[[gnu::noinline]] vm_step concat_slow(vorn_execute_data* frame, const vorn_op* op)
{
    if (extends_long_text(frame, op)) VM_BECOME(proceed<join_strings>);
    begin(frame, op);
    auto [left, right] = values(frame, op);
    if (vorn_string* joined = join_with_integer(left, right, op->op1_type == VORN_OPERAND_TMP))
        qval_set_new_string(result(frame, op), joined);
    else
        concat_function(result(frame, op), left, right);
    release_operands(frame, op);
    VM_RESUME(frame);
}

template <kind A, kind B> vm_step concat(vorn_execute_data* frame, const vorn_op* op)
{
    qval *left = read<A>(frame, op, op->op1), *right = read<B>(frame, op, op->op2);
    if ((A != CONST && left->type != QVAL_TYPE_STRING) || (B != CONST && right->type != QVAL_TYPE_STRING)) [[unlikely]]
        VM_BECOME(concat_slow);
    vorn_string *first = left->str, *second = right->str;
    qval* target = result(frame, op);
    if (B != CONST && second->len == 0) {
        store<A>(target, left);
        release_string<B>(second);
    } else if (A != CONST && first->len == 0) {
        store<B>(target, right);
        release_string<A>(first);
    } else if (is_temporary(A) && vorn_string_is_unshared(first)) {
        qval_set_new_string(target, vorn_string_append(first, second->val, second->len));
        release_string<B>(second);
    } else if (A != CONST && first->len >= long_text) {
        VM_BECOME(proceed<join_strings>);
    } else {
        qval_set_new_string(target, join(first, second));
        release_string<A>(first);
        release_string<B>(second);
    }
    VM_CONTINUE(frame, op + 1);
}

// --- Interpolation

[[gnu::noinline]] vm_step fast_concat_slow(vorn_execute_data* frame, const vorn_op* op)
{
    const uint8_t types[] = { cell(frame, op, op->op1_type, op->op1)->type, cell(frame, op, op->op2_type, op->op2)->type };
    if (types[0] == QVAL_TYPE_LONG || types[1] == QVAL_TYPE_LONG) VM_BECOME(concat_slow);
    VM_BECOME(proceed<join_strings>);
}

template <kind A, kind B> vm_step fast_concat(vorn_execute_data* frame, const vorn_op* op)
{
    if (read<A>(frame, op, op->op1)->type == QVAL_TYPE_STRING && read<B>(frame, op, op->op2)->type == QVAL_TYPE_STRING) [[likely]]
        VM_BECOME(concat<A, B>);
    VM_BECOME(fast_concat_slow);
}

inline vorn_string** rope_at(vorn_execute_data* frame, vorn_operand start)
{
    return reinterpret_cast<vorn_string**>(vorn_frame_slot(frame, start.var));
}

/// `element` is a converted part of a rope that an exception may have to give up: unwinding releases it up to the instruction before.
template <bool first> [[gnu::noinline]] vm_step rope_part_slow(vorn_execute_data* frame, const vorn_op* op)
{
    vorn_string* string = take_string(frame, op, op->op2_type, op->op2);
    if constexpr (first)
        rope_at(frame, op->result)[0] = string;
    else
        rope_at(frame, op->op1)[op->extended_value] = string;
    VM_RESUME(frame);
}

template <bool first, kind B> vm_step rope_part(vorn_execute_data* frame, const vorn_op* op)
{
    qval* part = read<B>(frame, op, op->op2);
    if (B != CONST && part->type != QVAL_TYPE_STRING) [[unlikely]]
        VM_BECOME(rope_part_slow<first>);
    if constexpr (!is_temporary(B)) qval_hold(part);
    if constexpr (first)
        rope_at(frame, op->result)[0] = part->str;
    else
        rope_at(frame, op->op1)[op->extended_value] = part->str;
    VM_CONTINUE(frame, op + 1);
}

vm_step rope_end(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    vorn_string** parts = rope_at(frame, op->op1);
    const uint32_t last = op->extended_value;
    parts[last] = take_string(frame, op, op->op2_type, op->op2);
    if (executor_globals.exception) [[unlikely]] {
        for (uint32_t i = 0; i <= last; i++) vorn_string_release(parts[i]);
        VM_UNWIND(frame);
    }
    vorn_string* joined = parts[0]->len >= long_text ? append_parts(frame, op, parts, last + 1) : nullptr;
    if (!joined) {
        size_t length = 0;
        for (uint32_t i = 0; i <= last; i++) length += parts[i]->len;
        joined = vorn_string_alloc(length, false);
        char* end = joined->val;
        for (uint32_t i = 0; i <= last; i++) {
            end = static_cast<char*>(mempcpy(end, parts[i]->val, parts[i]->len));
            vorn_string_release(parts[i]);
        }
        *end = 0;
    }
    qval_set_new_string(result(frame, op), joined);
    VM_CONTINUE(frame, op + 1);
}

// --- echo

/// Apart, because the buffer would keep the handler from ending in a jump.
[[gnu::noinline]] void print_integer(int64_t number)
{
    char buffer[24], *end = buffer + sizeof buffer - 1, *start = vorn_print_long_to_buf(end, number);
    vorn_write(start, size_t(end - start));
}

vm_step echo(vorn_execute_data* frame, const vorn_op* op);
bool is_echo(const vorn_op* op) { return op->handler == reinterpret_cast<const void*>(echo); }

/// `echo $number, "\n"`: short texts and integers that follow each other are one write. False: there is only one.
[[gnu::noinline]] bool print_together(vorn_execute_data* frame, const vorn_op* op)
{
    char joined[1024], digits[24], *end = joined;
    const vorn_op* next = op;
    for (; is_echo(next); next++) {
        const qval* text = cell(frame, next, next->op1_type, next->op1);
        const char* piece = digits;
        size_t length;
        if (text->type == QVAL_TYPE_STRING)
            piece = text->str->val, length = text->str->len;
        else if (text->type == QVAL_TYPE_LONG)
            piece = vorn_print_long_to_buf(digits + sizeof digits - 1, text->lval), length = digits + sizeof digits - 1 - piece;
        else
            break;
        if (length > size_t(joined + sizeof joined - end)) break;
        end = static_cast<char*>(mempcpy(end, piece, length));
    }
    if (next - op < 2) return false;
    for (; op < next; op++) release(frame, op->op1_type, op->op1);
    save(frame, next - 1);
    if (end > joined) vorn_write(joined, end - joined);
    return true;
}

vm_step echo(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    if (is_echo(op + 1) && vorn_writes_directly && vorn_writes_directly() && print_together(frame, op)) VM_RESUME(frame);
    qval* text = cell(frame, op, op->op1_type, op->op1);
    if (text->type == QVAL_TYPE_STRING) {
        if (text->str->len) vorn_write(text->str->val, text->str->len);
    } else if (text->type == QVAL_TYPE_LONG) {
        print_integer(text->lval);
    } else {
        const bool undefined = op->op1_type == VORN_OPERAND_CV && text->type == QVAL_TYPE_UNDEF;
        vorn_string* string = qval_get_string_func(text);
        if (string->len)
            vorn_write(string->val, string->len);
        else if (undefined)
            vorn_warn_undefined_variable(op->op1.var);
        vorn_string_release(string);
    }
    release(frame, op->op1_type, op->op1);
    VM_RESUME(frame);
}

} // namespace

VM_HANDLERS(VORN_CONCAT, is_binary(v), concat<folded_temporary(v.op1), folded_temporary(v.op2)>)
VM_HANDLERS(VORN_FAST_CONCAT, is_binary(v), fast_concat<folded_temporary(v.op1), folded_temporary(v.op2)>)
VM_HANDLERS(VORN_ROPE_INIT, is_value(v.op2), rope_part<true, folded_temporary(v.op2)>)
VM_HANDLERS(VORN_ROPE_ADD, is_value(v.op2), rope_part<false, folded_temporary(v.op2)>)
VM_HANDLERS(VORN_ROPE_END, is_value(v.op2), rope_end)
VM_HANDLERS(VORN_ECHO, is_value(v.op1), echo)
