/* foreach.

   The reset leaves what is iterated in a temporary: by value an array with the next position in the cell's spare word; by reference a
   reference to the variable's array; else an object, or an iterator as an object. The latter three keep the number of a hash iterator
   in the spare word, or no_iterator. FE_FREE, or unwinding, releases both. */
#include "Vorn/api/parse.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/property_names.h"
#include "Vorn/objects/exceptions.h"
#include "Vorn/objects/interfaces.h"
#include "Vorn/objects/observer.h"
#include "Vorn/objects/properties.h"
#include "Vorn/objects/store.h"
#include "Vorn/vm/execute.h"
#include "Vorn/vm/generator_loops.h"
#include "Vorn/vm/places.h"
#include "Vorn/vm/properties.h"

namespace {
using namespace vm;

constexpr uint32_t no_iterator = UINT32_MAX;

// --- Reset. Each part answers whether there is anything to iterate.

vorn_array* own_properties(vorn_object* object)
{
    if (!object->properties) return object->handlers->get_properties(object);
    vorn_separate_object_properties(object);
    return object->properties;
}

bool start_with_properties(qval* loop, vorn_object* object)
{
    vorn_object_hold(object);
    qval_set_object(loop, object);
    vorn_array* properties = own_properties(object);
    const bool any = properties && properties->element_count > 0;
    loop->position = any ? vorn_hash_iterator_add(properties, vorn_hash_first_position(properties)) : no_iterator;
    return any;
}

/// An object's own iterator, rewound. It counts its steps from -1, so that the first fetch does not move it.
bool start_with_iterator(qval* loop, vorn_object* object, bool by_reference)
{
    qval subject;
    vorn_object_hold(object);
    qval_set_object(&subject, object);
    vorn_object_iterator* iterator = vorn_iterator_start(&subject, by_reference, vorn_ce_exception);
    const bool any = iterator && iterator->funcs->valid(iterator) == 0 && !executor_globals.exception;
    if (iterator && executor_globals.exception) {
        vorn_iterator_dtor(iterator); // before the object that made it
    } else if (iterator) {
        iterator->index = UINT64_MAX;
        qval_set_object(loop, &iterator->std);
    }
    qval_release(&subject);
    return any;
}

bool start_with_object(qval* loop, vorn_object* object, bool by_reference)
{
    return object->ce->get_iterator ? start_with_iterator(loop, object, by_reference) : start_with_properties(loop, object);
}

VM_COLD void refuse_subject(const qval* subject)
{
    vorn_error(E_WARNING, "foreach() argument must be of type array|object, %s given", vorn_qval_type_name(subject));
}

/// Leaves the reset instruction: into the loop, behind it, or to the pending exception.
#define ENTER_LOOP(frame, op, any)                                    \
    do {                                                              \
        if (executor_globals.exception) VM_UNWIND(frame);             \
        if (!(any)) VM_JUMP(frame, vorn_op_jump_target(op, op->op2)); \
        VM_CONTINUE(frame, op + 1);                                   \
    } while (0)

[[gnu::noinline]] vm_step reset_slow(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    qval* loop = result(frame, op);
    loop->position = no_iterator;
    bool any = false;
    qval* subject = value(frame, op, op->op1_type, op->op1);
    if (subject->type == QVAL_TYPE_ARRAY) {
        qval_copy(loop, subject);
        loop->position = vorn_hash_first_position(loop->arr);
        any = subject->arr->element_count > 0;
    } else if (subject->type == QVAL_TYPE_OBJECT) {
        any = start_with_object(loop, subject->obj, false);
    } else {
        refuse_subject(subject);
    }
    release(frame, op->op1_type, op->op1);
    ENTER_LOOP(frame, op, any);
}

template <kind A> vm_step reset(vorn_execute_data* frame, const vorn_op* op)
{
    const qval* subject = read<A>(frame, op, op->op1);
    if (subject->type != QVAL_TYPE_ARRAY || subject->arr->element_count == 0 || !vorn_hash_is_live(subject->arr, 0)) VM_BECOME(reset_slow);
    qval* loop = result(frame, op);
    qval_copy_value(loop, subject);
    if constexpr (!is_temporary(A)) qval_hold(loop);
    loop->position = 0;
    VM_CONTINUE(frame, op + 1);
}

vm_step reset_by_reference(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    qval* loop = result(frame, op);
    loop->position = no_iterator;
    bool any = false;
    const bool is_place = op->op1_type == VORN_OPERAND_VAR || op->op1_type == VORN_OPERAND_CV;
    if (op->op1_type == VORN_OPERAND_CV) value(frame, op, op->op1_type, op->op1); // for its warning
    qval* place = is_place ? write<FRAME>(frame, op->op1) : cell(frame, op, op->op1_type, op->op1);
    qval* subject = qval_deref(place);
    if (subject->type == QVAL_TYPE_ARRAY) {
        if (is_place) {
            vorn_reference* reference = make_reference(place);
            reference->header.refcount++;
            qval_set_reference(loop, reference);
        } else {
            qval_copy(loop, place);
            make_reference(loop);
        }
        vorn_array* array = vorn_array_separate(&loop->ref->val);
        loop->position = vorn_hash_iterator_add(array, vorn_hash_first_position(array));
        any = array->element_count > 0;
    } else if (subject->type == QVAL_TYPE_OBJECT) {
        any = start_with_object(loop, subject->obj, true);
    } else {
        refuse_subject(subject);
    }
    release(frame, op->op1_type, op->op1);
    ENTER_LOOP(frame, op, any);
}

// --- Fetch. op2 is the loop's variable, or a temporary that goes on to a more complicated target.

/// Puts the element into the loop's variable: its value, or a share of itself. Can run a destructor.
void deliver(vorn_execute_data* frame, const vorn_op* op, qval* element, bool by_reference)
{
    qval value, *variable = vorn_frame_slot(frame, op->op2.var);
    if (by_reference) make_reference(element);
    if (op->op2_type != VORN_OPERAND_CV) {
        by_reference ? qval_copy(variable, element) : qval_copy_deref(variable, element);
    } else if (by_reference) {
        qval_copy_value(&value, variable);
        qval_copy(variable, element);
        qval_release(&value);
    } else {
        qval_copy_deref(&value, element);
        assign(variable, &value, vorn_frame_is_strict(frame));
    }
}

/// The first live position from `position` on; `used` at the end.
uint32_t live_position(const vorn_array* array, uint32_t position)
{
    while (position < array->used && qval_follow_indirect(vorn_hash_value_at(array, position))->type == QVAL_TYPE_UNDEF) position++;
    return position;
}

/// Where the iterator stands, into the loop's variable and key.
bool take_current(vorn_execute_data* frame, const vorn_op* op, vorn_object_iterator* iterator, bool by_reference)
{
    const vorn_object_iterator_funcs* funcs = iterator->funcs;
    qval* current = funcs->get_current_data(iterator);
    if (!current || executor_globals.exception) return false;
    qval element;
    if (by_reference) make_reference(current);
    qval_copy(&element, current);
    if (result_is_used(op)) {
        if (funcs->get_current_key)
            funcs->get_current_key(iterator, result(frame, op));
        else
            qval_set_int(result(frame, op), iterator->index);
    }
    if (!executor_globals.exception) deliver(frame, op, &element, by_reference);
    qval_release(&element);
    return true;
}

bool fetch_from_iterator(vorn_execute_data* frame, const vorn_op* op, vorn_object_iterator* iterator, bool by_reference)
{
    if (++iterator->index > 0) {
        iterator->funcs->move_forward(iterator);
        if (executor_globals.exception || iterator->funcs->valid(iterator) != 0 || executor_globals.exception) return false;
    }
    return take_current(frame, op, iterator, by_reference);
}

void set_property_key(qval* key, const vorn_element& property)
{
    if (!property.key || property.key->val[0]) return copy_key(key, property.h, property.key);
    const char *class_name, *name;
    size_t length;
    vorn_unmangle_property_name_ex(property.key, &class_name, &name, &length);
    qval_set_bytes(key, name, length);
}

/// Properties that the current scope may not see are passed over.
bool fetch_property(vorn_execute_data* frame, const vorn_op* op, vorn_object* object, uint32_t iterator, bool by_reference)
{
    vorn_array* properties = own_properties(object);
    uint32_t position = live_position(properties, vorn_hash_iterator_pos(iterator, properties));
    while (position < properties->used) {
        const vorn_element property = element_at(properties, position);
        if (!property.key || vorn_check_property_access(object, property.key, property.val.type != QVAL_TYPE_INDIRECT) == 0) break;
        position = live_position(properties, position + 1);
    }
    vorn_hash_iterator_set_pos(iterator, position + 1);
    if (position >= properties->used) return false;
    qval* property = qval_follow_indirect(vorn_hash_value_at(properties, position));
    if (result_is_used(op)) set_property_key(result(frame, op), element_at(properties, position));
    if (by_reference && property->type != QVAL_TYPE_REFERENCE)
        if (vorn_property_info* info = vorn_get_typed_property_info_for_slot(object, property))
            vorn_ref_add_type_source(&make_reference(property)->sources, info);
    deliver(frame, op, property, by_reference);
    return true;
}

bool fetch_element(vorn_execute_data* frame, const vorn_op* op, qval* subject, bool by_reference)
{
    if (vorn_object_iterator* iterator = vorn_iterator_unwrap(subject)) return fetch_from_iterator(frame, op, iterator, by_reference);
    const uint32_t iterator = vorn_frame_slot(frame, op->op1.var)->position;
    return iterator != no_iterator && fetch_property(frame, op, subject->obj, iterator, by_reference);
}

bool fetch_array_element_by_reference(vorn_execute_data* frame, const vorn_op* op, const qval* loop)
{
    qval* subject = &loop->ref->val;
    const uint32_t start = vorn_hash_iterator_pos_ex(loop->position, subject);
    const vorn_array* array = subject->arr;
    const uint32_t position = live_position(array, start);
    vorn_hash_iterator_set_pos(loop->position, position + 1);
    if (position >= array->used) return false;
    const vorn_element element = element_at(array, position);
    if (result_is_used(op)) copy_key(result(frame, op), element.h, element.key);
    deliver(frame, op, qval_follow_indirect(&element.val), true);
    return true;
}

#define LEAVE_OR_PASS(frame, op, fetched)                                                      \
    do {                                                                                       \
        const bool any = fetched;                                                              \
        if (executor_globals.exception) VM_UNWIND(frame);                                      \
        if (!any) VM_JUMP(frame, vorn_op_jump_target(op, vorn_operand{ op->extended_value })); \
        VM_CONTINUE(frame, op + 1);                                                            \
    } while (0)

/// Objects.
[[gnu::noinline]] vm_step fetch_slow(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    qval* loop = vorn_frame_slot(frame, op->op1.var);
    const bool fetched = loop->type == QVAL_TYPE_OBJECT && fetch_element(frame, op, loop, false);
    LEAVE_OR_PASS(frame, op, fetched);
}

/// A generator that waits at a yield: its frame is entered.
vm_step fetch_from_object(vorn_execute_data* frame, const vorn_op* op)
{
    const qval* loop = vorn_frame_slot(frame, op->op1.var);
    if (loop->type != QVAL_TYPE_OBJECT || loop->obj->handlers != &vorn_iterator_handlers) VM_BECOME(fetch_slow);
    auto* iterator = reinterpret_cast<vorn_object_iterator*>(loop->obj);
    if (iterator->funcs != &vorn_generator_iterator_funcs || iterator->index == UINT64_MAX) VM_BECOME(fetch_slow);
    auto* generator = reinterpret_cast<vorn_generator*>(iterator->data.obj);
    if (!waits_at_yield(generator) || vorn_execute_ex != execute_ex || vorn_observer_fcall_enabled()) VM_BECOME(fetch_slow);

    begin(frame, op);
    iterator->index++;
    generator->flags = VORN_GENERATOR_RUNNING;
    vorn_execute_data* body = generator->execute_data;
    body->This.type_info &= ~uint32_t{ VORN_CALL_TOP };
    body->prev_execute_data = frame;
    executor_globals.current_execute_data = body;
    VM_JUMP(body, body->opline);
}

vorn_object_iterator* iterator_of(vorn_execute_data* frame, const vorn_op* op)
{
    return reinterpret_cast<vorn_object_iterator*>(vorn_frame_slot(frame, op->op1.var)->obj);
}

/// The loop's variable holds something that must be released.
[[gnu::noinline]] vm_step fetch_over(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    {
        qval* loop = vorn_frame_slot(frame, op->op1.var);
        const uint32_t position = live_position(loop->arr, loop->position);
        loop->position = position + 1;
        const vorn_element element = element_at(loop->arr, position);
        if (result_is_used(op)) copy_key(result(frame, op), element.h, element.key);
        deliver(frame, op, qval_follow_indirect(&element.val), false);
    }
    VM_RESUME(frame);
}

vm_step fetch(vorn_execute_data* frame, const vorn_op* op)
{
    qval* loop = vorn_frame_slot(frame, op->op1.var);
    if (loop->type != QVAL_TYPE_ARRAY) VM_BECOME(fetch_from_object);
    const vorn_array* array = loop->arr;
    uint32_t position = loop->position;
    const qval* value;
    for (;; position++) {
        if (position >= array->used) VM_JUMP(frame, vorn_op_jump_target(op, vorn_operand{ op->extended_value }));
        value = qval_follow_indirect(vorn_hash_value_at(array, position));
        if (value->type != QVAL_TYPE_UNDEF) [[likely]]
            break;
    }
    qval* variable = vorn_frame_slot(frame, op->op2.var);
    if (op->op2_type == VORN_OPERAND_CV && qval_is_counted(variable)) VM_BECOME(fetch_over);
    qval_copy_deref(variable, value);
    loop->position = position + 1;
    if (result_is_used(op)) {
        const auto [h, key] = vorn_hash_key_at(array, position);
        copy_key(result(frame, op), h, key);
    }
    VM_CONTINUE(frame, op + 1);
}

/// The variable may hold something else by now than at the start of the loop.
vm_step fetch_by_reference(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    qval *loop = vorn_frame_slot(frame, op->op1.var), *subject = qval_deref(loop);
    bool fetched = false;
    if (subject->type == QVAL_TYPE_ARRAY)
        fetched = fetch_array_element_by_reference(frame, op, loop);
    else if (subject->type == QVAL_TYPE_OBJECT)
        fetched = fetch_element(frame, op, subject, true);
    else
        refuse_subject(subject);
    LEAVE_OR_PASS(frame, op, fetched);
}

// --- Coming back from the body of a generator

[[gnu::noinline]] vm_step take_generated(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    LEAVE_OR_PASS(frame, op, take_current(frame, op, iterator_of(frame, op), false));
}

bool follow_delegation(vorn_execute_data* frame, const vorn_op* op)
{
    vorn_object_iterator* iterator = iterator_of(frame, op);
    vorn_generator_follow_delegation(reinterpret_cast<vorn_generator*>(iterator->data.obj));
    return !executor_globals.exception && iterator->funcs->valid(iterator) == 0 && take_current(frame, op, iterator, false);
}

} // namespace

vm_step vm::loop_takes_value(vorn_execute_data* frame, const vorn_op* op)
{
    const auto* generator = reinterpret_cast<const vorn_generator*>(iterator_of(frame, op)->data.obj);
    qval* variable = vorn_frame_slot(frame, op->op2.var);
    if (op->op2_type == VORN_OPERAND_CV && qval_is_counted(variable)) VM_BECOME(take_generated);
    qval_copy_deref(variable, &generator->value);
    if (result_is_used(op)) qval_copy_deref(result(frame, op), &generator->key);
    VM_CONTINUE(frame, op + 1);
}

vm_step vm::loop_follows_delegation(vorn_execute_data* frame, const vorn_op* op) { LEAVE_OR_PASS(frame, op, follow_delegation(frame, op)); }

vm_step vm::loop_ends(vorn_execute_data* frame, const vorn_op* op)
{
    if (executor_globals.exception) [[unlikely]] {
        vorn_rethrow_error(frame);
        VM_UNWIND(frame);
    }
    VM_JUMP(frame, vorn_op_jump_target(op, vorn_operand{ op->extended_value }));
}

namespace {

// --- Free

[[gnu::noinline]] vm_step free_slow(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    qval* loop = vorn_frame_slot(frame, op->op1.var);
    if (loop->type != QVAL_TYPE_ARRAY && loop->position != no_iterator) vorn_hash_iterator_del(loop->position);
    qval_clear(loop);
    VM_RESUME(frame);
}

/// Leaving a loop early frees its subject while it still counts as alive: the slot must end up empty.
vm_step free_subject(vorn_execute_data* frame, const vorn_op* op)
{
    qval* loop = vorn_frame_slot(frame, op->op1.var);
    if (loop->type != QVAL_TYPE_ARRAY || (qval_is_counted(loop) && loop->counted->refcount == 1)) VM_BECOME(free_slow);
    if (qval_is_counted(loop)) loop->counted->refcount--;
    qval_set_undef(loop);
    VM_CONTINUE(frame, op + 1);
}

} // namespace

VM_HANDLERS(VORN_FE_RESET_R, is_value(v.op1), reset<v.op1>)
VM_HANDLERS(VORN_FE_RESET_RW, is_value(v.op1), reset_by_reference)
VM_HANDLER(VORN_FE_FETCH_R, fetch)
VM_HANDLER(VORN_FE_FETCH_RW, fetch_by_reference)
VM_HANDLER(VORN_FE_FREE, free_subject)
