/* Casts, and the compiled forms of strlen(), count() and gettype(). */
#include "Vorn/api/parse.h"
#include "Vorn/api/properties.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/operators.h"
#include "Vorn/objects/interfaces.h"
#include "Vorn/vm/places.h"

namespace {
using namespace vm;

vm_step cast(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    {
        qval *target = result(frame, op), *source = value(frame, op, op->op1_type, op->op1);
        switch (op->extended_value) {
        case QVAL_TYPE_LONG: qval_set_int(target, qval_get_long(source)); break;
        case QVAL_TYPE_DOUBLE: qval_set_double(target, qval_get_double(source)); break;
        case QVAL_TYPE_STRING: qval_set_string(target, qval_get_string(source)); break;
        case QVAL_TYPE_ARRAY:
            qval_copy(target, source);
            convert_to_array(target);
            break;
        case QVAL_TYPE_OBJECT:
            qval_copy(target, source);
            convert_to_object(target);
            break;
        }
    }
    release(frame, op->op1_type, op->op1);
    VM_RESUME(frame);
}

// --- strlen

int64_t converted_length(vorn_execute_data* frame, qval* subject)
{
    if (!vorn_frame_is_strict(frame)) {
        qval copy;
        vorn_string* string;
        qval_copy(&copy, subject);
        const bool converted = vorn_parse_arg_str_weak(&copy, &string);
        const int64_t length = converted ? string->len : 0;
        qval_release(&copy);
        if (converted) return length;
    }
    if (!executor_globals.exception)
        vorn_type_error("strlen(): Argument #1 ($string) must be of type string, %s given", vorn_qval_type_name(subject));
    return 0;
}

[[gnu::noinline]] vm_step string_length_slow(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    {
        qval* subject = value(frame, op, op->op1_type, op->op1);
        const int64_t length = subject->type == QVAL_TYPE_STRING ? subject->str->len : converted_length(frame, subject);
        if (!executor_globals.exception) qval_set_int(result(frame, op), length);
    }
    release(frame, op->op1_type, op->op1);
    VM_RESUME(frame);
}

template <kind A> vm_step string_length(vorn_execute_data* frame, const vorn_op* op)
{
    const qval* subject = read<A>(frame, op, op->op1);
    if (is_temporary(A) || subject->type != QVAL_TYPE_STRING) VM_BECOME(string_length_slow);
    qval_set_int(result(frame, op), subject->str->len);
    VM_CONTINUE(frame, op + 1);
}

// --- count

[[gnu::noinline]] vm_step count_slow(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    {
        qval subject;
        take_value(&subject, frame, op, op->op1_type, op->op1);
        int64_t count = 0;
        if (subject.type == QVAL_TYPE_ARRAY)
            count = vorn_array_count(subject.arr);
        else if (subject.type != QVAL_TYPE_OBJECT || !vorn_count_object(subject.obj, &count))
            vorn_type_error("%s(): Argument #1 ($value) must be of type Countable|array, %s given", op->extended_value ? "sizeof" : "count",
                vorn_qval_type_name(&subject));
        qval_set_int(result(frame, op), count);
        qval_release(&subject);
    }
    VM_RESUME(frame);
}

template <kind A> vm_step count(vorn_execute_data* frame, const vorn_op* op)
{
    const qval* subject = read<A>(frame, op, op->op1);
    if (is_temporary(A) || subject->type != QVAL_TYPE_ARRAY || (subject->arr->flags & VORN_ARRAY_HAS_EMPTY_INDIRECT)) VM_BECOME(count_slow);
    qval_set_int(result(frame, op), subject->arr->element_count);
    VM_CONTINUE(frame, op + 1);
}

// --- gettype

vm_step get_type(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    {
        vorn_string* name = vorn_qval_get_legacy_type(value(frame, op, op->op1_type, op->op1));
        if (name)
            qval_set_string(result(frame, op), name);
        else
            qval_set_text(result(frame, op), "unknown type");
    }
    release(frame, op->op1_type, op->op1);
    VM_RESUME(frame);
}

} // namespace

bool vorn_count_object(vorn_object* object, int64_t* count)
{
    *count = 0;
    if (object->handlers->count_elements && object->handlers->count_elements(object, count) == 0) return true;
    if (executor_globals.exception) return true;
    if (!instanceof_function(object->ce, vorn_ce_countable)) return false;
    qval answer;
    qval_set_undef(&answer);
    vorn_call_interface_method(object, vorn_ce_countable, 0, &answer, 0, nullptr, nullptr);
    *count = qval_get_long(&answer);
    qval_release(&answer);
    return true;
}

VM_HANDLERS(VORN_CAST, is_value(v.op1), cast)
VM_HANDLERS(VORN_STRLEN, is_value(v.op1), string_length<v.op1>)
VM_HANDLERS(VORN_COUNT, is_value(v.op1), count<v.op1>)
VM_HANDLERS(VORN_GET_TYPE, is_value(v.op1), get_type)
