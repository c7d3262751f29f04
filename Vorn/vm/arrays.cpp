/* Array literals: [1, 'a' => $b, &$c, ...$d].

   The array grows in the result slot of its first instruction; nobody else can see it before it is complete. */
#include "Vorn/base/errors.h"
#include "Vorn/objects/interfaces.h"
#include "Vorn/vm/dimensions.h"
#include "Vorn/vm/places.h"

namespace {
using namespace vm;

/// Takes over the value.
bool append(vorn_array* array, qval* value)
{
    if (vorn_array_append(array, value)) return true;
    vorn_cannot_add_element();
    qval_release(value);
    return false;
}

void take_element(qval* value, vorn_execute_data* frame, const vorn_op* op)
{
    if (!(op->extended_value & VORN_ELEMENT_BY_REFERENCE)) return take_value(value, frame, op, op->op1_type, op->op1);
    qval* variable = write<FRAME>(frame, op->op1);
    make_reference(variable);
    qval_copy(value, variable);
    release(frame, op->op1_type, op->op1);
}

[[gnu::noinline]] vm_step add_element_slow(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    {
        qval value;
        vorn_array* array = result(frame, op)->arr;
        take_element(&value, frame, op);
        if (op->op2_type == VORN_OPERAND_UNUSED) {
            append(array, &value);
        } else {
            const array_key key = normalise_key(vm::value(frame, op, op->op2_type, op->op2));
            if (key.usable)
                store_under(array, key.index, key.name, &value);
            else
                qval_release(&value);
            release(frame, op->op2_type, op->op2);
        }
    }
    VM_RESUME(frame);
}

/// A value at the end of a list that has room for it.
template <kind A, kind B> vm_step add_element(vorn_execute_data* frame, const vorn_op* op)
{
    if constexpr (B == UNUSED) {
        const qval* source = read<A>(frame, op, op->op1);
        vorn_array* array = result(frame, op)->arr;
        const bool special = is_variable(A)
            && (source->type == QVAL_TYPE_UNDEF || source->type >= QVAL_TYPE_REFERENCE || (op->extended_value & VORN_ELEMENT_BY_REFERENCE));
        if (!special && vorn_hash_is_packed(array) && array->used < array->table_size && array->next_free_key == array->used) [[likely]] {
            qval* element = vorn_packed_next(array);
            qval_copy_value(element, source);
            if constexpr (!is_temporary(A)) qval_hold(element);
            VM_CONTINUE(frame, op + 1);
        }
    }
    VM_BECOME(add_element_slow);
}

template <kind A, kind B> vm_step init_array(vorn_execute_data* frame, const vorn_op* op)
{
    vorn_array* array = qval_set_new_array(result(frame, op), op->extended_value >> VORN_ELEMENT_COUNT_SHIFT);
    if constexpr (A == UNUSED) {
        VM_CONTINUE(frame, op + 1);
    } else {
        if (op->extended_value & VORN_ELEMENTS_HAVE_KEYS)
            vorn_hash_real_init_mixed(array);
        else if (B == UNUSED)
            vorn_hash_real_init_packed(array);
        VM_BECOME(add_element<A, B>);
    }
}

// --- ...$values

void unpack_array(vorn_array* target, vorn_array* source)
{
    if (append_part(target, source, 0, source->used, copy_element)) return;
    for (vorn_element bucket : elements(source)) {
        if (bucket.key) return vorn_throw_error(nullptr, "Cannot unpack array with string keys");
        qval value;
        copy_element(&value, &bucket.val);
        if (!append(target, &value)) return;
    }
}

/// False after an error.
bool check_iterator_key(vorn_object_iterator* iterator)
{
    if (!iterator->funcs->get_current_key) return true;
    qval key;
    iterator->funcs->get_current_key(iterator, &key);
    if (executor_globals.exception) return false;
    const uint8_t type = key.type;
    qval_release(&key);
    if (type == QVAL_TYPE_STRING)
        vorn_throw_error(nullptr, "Cannot unpack Traversable with string keys");
    else if (type != QVAL_TYPE_LONG)
        vorn_throw_error(nullptr, "Cannot unpack Traversable with non-integer keys");
    return !executor_globals.exception;
}

void unpack_iterator(vorn_array* target, vorn_object_iterator* iterator)
{
    const vorn_object_iterator_funcs* funcs = iterator->funcs;
    while (!executor_globals.exception && funcs->valid(iterator) == 0 && !executor_globals.exception) {
        const qval* current = funcs->get_current_data(iterator);
        if (!current || executor_globals.exception) return;
        qval value;
        qval_copy_deref(&value, current);
        if (!check_iterator_key(iterator)) {
            qval_release(&value);
            return;
        }
        if (!append(target, &value)) return;
        iterator->index++;
        funcs->move_forward(iterator);
    }
}

void unpack(vorn_array* target, qval* source)
{
    if (source->type == QVAL_TYPE_ARRAY) return unpack_array(target, source->arr);
    if (source->type != QVAL_TYPE_OBJECT || !source->obj->ce->get_iterator)
        return vorn_throw_error(nullptr, "Only arrays and Traversables can be unpacked");
    if (vorn_object_iterator* iterator = vorn_iterator_start(source, false, vorn_ce_exception)) {
        unpack_iterator(target, iterator);
        vorn_iterator_dtor(iterator);
    }
}

vm_step add_unpacked(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    {
        qval source;
        take_value(&source, frame, op, op->op1_type, op->op1);
        unpack(result(frame, op)->arr, &source);
        qval_release(&source);
    }
    VM_RESUME(frame);
}

} // namespace

VM_HANDLERS(VORN_INIT_ARRAY, true, init_array<v.op1, folded_temporary(v.op2)>)
VM_HANDLERS(VORN_ADD_ARRAY_ELEMENT, is_value(v.op1), add_element<v.op1, folded_temporary(v.op2)>)
VM_HANDLER(VORN_ADD_ARRAY_UNPACK, add_unpacked)
