/* Writing elements: $a[$k] = …, $a[] = …, $a[$k] op= …, unset($a[$k]), and the fetches that lead below an element.

   A fetch for writing leaves the bare address of the element's cell for the next instruction. The handlers do what needs no call:
   elements that exist in an array that nobody else holds, and appending to a list that has room. All the rest keeps to the order
   of places.h: the key, the value, then the cell. */
#include "Vorn/api/classes.h"
#include "Vorn/base/errors.h"
#include "Vorn/objects/store.h"
#include "Vorn/vm/dimensions.h"
#include "Vorn/vm/places.h"

namespace {
using namespace vm;

// --- Arrays

/// A key as the instruction's own: the warnings of the value may free the variable that it came from.
array_key take_key(vorn_execute_data* frame, const vorn_op* op)
{
    const array_key key = normalise_key(value(frame, op, op->op2_type, op->op2));
    if (key.name) vorn_string_hold(key.name);
    return key;
}
void release_key(const array_key& key)
{
    if (key.name) vorn_string_release(key.name);
}

bool is_undefined(vorn_execute_data* frame, uint8_t type, vorn_operand operand)
{
    return type == VORN_OPERAND_CV && vorn_frame_slot(frame, operand.var)->type == QVAL_TYPE_UNDEF;
}
/// Whether looking at the key runs script code.
bool key_warns(vorn_execute_data* frame, const vorn_op* op)
{
    return is_undefined(frame, op->op2_type, op->op2)
        || (op->op2_type != VORN_OPERAND_UNUSED && qval_deref(cell(frame, op, op->op2_type, op->op2))->type == QVAL_TYPE_RESOURCE);
}

/// `$r[1][0] = $x` where both are one variable: the value is the array that the fetches change. They know where the value's instruction is.
inline bool changes_value(vorn_execute_data* frame, const vorn_op* fetch, const qval* container)
{
    if (!fetch->extended_value || container->type != QVAL_TYPE_REFERENCE) return false;
    const qval* source = vorn_frame_slot(frame, fetch[fetch->extended_value].op1.var);
    return source->ref == container->ref && source->type == QVAL_TYPE_REFERENCE;
}

/// The array that a variable leads to, if nobody else holds it.
template <kind A, bool fetches = false> inline vorn_array* own_array(vorn_execute_data* frame, const vorn_op* op)
{
    const qval* container = vorn_frame_slot(frame, op->op1.var);
    if constexpr (A == VAR) {
        if (container->type != QVAL_TYPE_INDIRECT) return nullptr;
        container = container->indirect;
    }
    if (container->type == QVAL_TYPE_REFERENCE) {
        if (fetches && changes_value(frame, op, container)) return nullptr;
        container = &container->ref->val;
    }
    return container->type_info == QVAL_ARRAY && container->arr->header.refcount == 1 ? container->arr : nullptr;
}

/// The container as an array of its own; created where there is none yet. Null after an error.
vorn_array* array_to_write(vorn_execute_data* frame, const vorn_op* op)
{
    leave_copies_alone(frame, op);
    qval* container = write<FRAME>(frame, op->op1);
    if (container->type == QVAL_TYPE_REFERENCE) {
        vorn_reference* reference = container->ref;
        container = &reference->val;
        if (container->type <= QVAL_TYPE_FALSE && vorn_reference_is_typed(reference) && !vorn_verify_ref_array_assignable(reference)) return nullptr;
    }
    if (container->type == QVAL_TYPE_ARRAY) return vorn_array_separate(container);
    if (container->type > QVAL_TYPE_FALSE) {
        vorn_use_scalar_as_array();
        return nullptr;
    }
    qval_set_array(container, _vorn_new_array_0());
    return container->arr;
}

/// The cell of an element, made null when it is missing; `key` null appends. With `warns`, a missing one is reported first.
/// Null after an error.
qval* element_to_write(vorn_execute_data* frame, const vorn_op* op, const array_key* key, bool warns)
{
    vorn_array* array = array_to_write(frame, op);
    if (!array) return nullptr;
    if (!key) {
        qval* added = vorn_hash_next_index_insert(array, &executor_globals.null_qval);
        if (!added) vorn_cannot_add_element();
        return added;
    }
    qval* found = key->name ? vorn_hash_find(array, key->name) : vorn_hash_index_find_inline(array, key->index);
    if (found && qval_follow_indirect(found)->type != QVAL_TYPE_UNDEF) return qval_follow_indirect(found);
    if (warns) {
        secure_target(frame, op);
        if (key->name)
            vorn_undefined_index(key->name);
        else
            vorn_undefined_offset(key->index);
        return executor_globals.exception ? nullptr : element_to_write(frame, op, key, false);
    }
    if (found) {
        qval_set_null(found->indirect);
        return found->indirect;
    }
    return key->name ? vorn_hash_add_new(array, key->name, &executor_globals.null_qval)
                     : vorn_hash_index_add_new(array, key->index, &executor_globals.null_qval);
}

// --- Strings

/// $string[$key] = $value. Fills a used result, except after an exception.
void assign_string_offset(vorn_execute_data* frame, const vorn_op* op)
{
    const vorn_op* data = op + 1;
    qval value;
    int64_t offset;
    const bool plain = cell(frame, op, op->op2_type, op->op2)->type == QVAL_TYPE_LONG
        && cell(frame, data, data->op1_type, data->op1)->type == QVAL_TYPE_STRING && cell(frame, data, data->op1_type, data->op1)->str->len == 1;
    if (!plain) secure_target(frame, op);
    const bool valid = string_offset(vm::value(frame, op, op->op2_type, op->op2), offset_use::refer, &offset);
    take_value(&value, frame, data, data->op1_type, data->op1);
    vorn_string* source = valid && !executor_globals.exception ? qval_try_get_string_func(&value) : nullptr;
    qval_release(&value);
    if (!source) return;
    const size_t length = source->len;
    const char byte = source->val[0];
    vorn_string_release(source);

    const auto container = [frame, op] { return qval_deref(write<FRAME>(frame, op->op1)); };
    const auto in_reach = [&] { return container()->type == QVAL_TYPE_STRING && offset >= -static_cast<int64_t>(container()->str->len); };
    leave_copies_alone(frame, op);
    qval* outcome = used_result(frame, op);
    if (outcome) qval_set_null(outcome);
    if (!in_reach()) return vorn_error(E_WARNING, "Illegal string offset %ld", offset);
    if (length == 0) return vorn_throw_error(nullptr, "Cannot assign an empty string to a string offset");
    if (length > 1) {
        vorn_error(E_WARNING, "Only the first byte will be assigned to the string offset");
        if (executor_globals.exception || !in_reach()) return;
    }

    qval* target = container();
    const size_t old_length = target->str->len;
    const size_t position = offset < 0 ? offset + old_length : offset;
    vorn_string* string;
    if (position < old_length) {
        string = vorn_string_separate(target->str);
    } else {
        string = vorn_string_resize(target->str, position + 1);
        memset(string->val + old_length, ' ', position - old_length);
        string->val[position + 1] = 0;
        vorn_string_changed(string);
    }
    string->val[position] = byte;
    qval_set_new_string(target, string);
    if (outcome) qval_set_string(outcome, vorn_one_char_string[static_cast<unsigned char>(byte)]);
}

/// Something else than an assignment wants the cell of a string's byte.
void refuse_string_offset(vorn_execute_data* frame, const vorn_op* op, offset_use use)
{
    if (op->op2_type == VORN_OPERAND_UNUSED) return vorn_use_new_element_for_string();
    int64_t offset;
    if (string_offset(value(frame, op, op->op2_type, op->op2), use, &offset)) vorn_wrong_string_offset();
}

// --- Objects

/// The key for an object's handlers, as a copy: what they run may change the variable. Undefined for `[]`.
void take_object_key(qval* target, vorn_execute_data* frame, const vorn_op* op)
{
    qval_set_undef(target);
    if (op->op2_type == VORN_OPERAND_UNUSED) return;
    qval* key = value(frame, op, op->op2_type, op->op2);
    qval_copy(target, op->op2_type == VORN_OPERAND_CONST ? vorn_literal_key_as_written(key) : key);
}
inline qval* given(qval* key) { return key->type == QVAL_TYPE_UNDEF ? nullptr : key; }

void assign_object_dimension(vorn_execute_data* frame, const vorn_op* op, vorn_object* object)
{
    const vorn_op* data = op + 1;
    qval key, value;
    vorn_object_hold(object);
    take_object_key(&key, frame, op);
    take_value(&value, frame, data, data->op1_type, data->op1);
    object->handlers->write_dimension(object, given(&key), &value);
    if (result_is_used(op) && !executor_globals.exception) qval_copy(result(frame, op), &value);
    qval_release(&value);
    qval_release(&key);
    vorn_object_release(object);
}

void assign_computed_object_dimension(vorn_execute_data* frame, const vorn_op* op, vorn_object* object)
{
    const vorn_op* data = op + 1;
    qval key, operand, scratch, computed;
    vorn_object_hold(object);
    take_object_key(&key, frame, op);
    take_value(&operand, frame, data, data->op1_type, data->op1);
    qval_set_undef(&scratch);
    qval_set_undef(&computed);
    qval* current = object->handlers->read_dimension(object, given(&key), VORN_ACCESS_READ, &scratch);
    if (!current) {
        if (!executor_globals.exception) vorn_use_object_as_array();
        if (result_is_used(op)) qval_set_null(result(frame, op));
    } else {
        qval left;
        qval_copy_deref(&left, current);
        if (get_binary_op(op->extended_value)(&computed, &left, &operand) == 0) {
            object->handlers->write_dimension(object, given(&key), &computed);
            if (result_is_used(op)) qval_copy(result(frame, op), &computed);
        }
        qval_release(&left);
    }
    qval_release(&computed);
    qval_release(&scratch);
    qval_release(&operand);
    qval_release(&key);
    vorn_object_release(object);
}

/// Objects hand out references where they allow changes from outside; everything else is a copy.
void fetch_object_dimension(vorn_execute_data* frame, const vorn_op* op, vorn_object* object, int mode)
{
    qval key, *target = result(frame, op);
    vorn_object_hold(object);
    take_object_key(&key, frame, op);
    qval* cell = object->handlers->read_dimension(object, given(&key), mode, target);
    if (cell == &executor_globals.null_qval) {
        qval_set_null(target);
        vorn_indirect_modification(object);
    } else if (!cell || cell->type == QVAL_TYPE_UNDEF) {
        qval_set_undef(target);
    } else if (cell->type == QVAL_TYPE_REFERENCE) {
        if (cell->ref->header.refcount == 1 && !vorn_reference_is_typed(cell->ref)) unwrap_reference(cell);
        if (cell != target) qval_set_indirect(target, cell);
    } else {
        if (cell != target) qval_copy(target, cell);
        if (target->type != QVAL_TYPE_OBJECT) vorn_indirect_modification(object);
    }
    if (object->header.refcount == 1) outlive_container(target);
    qval_release(&key);
    vorn_object_release(object);
}

// --- Fetching an element's cell

constexpr int mode_of(uint32_t opcode)
{
    if (opcode == VORN_FETCH_DIM_RW) return VORN_ACCESS_READ_WRITE;
    return opcode == VORN_FETCH_DIM_UNSET ? VORN_ACCESS_UNSET : VORN_ACCESS_WRITE;
}

/// For unset() of something below the element: creates nothing.
void fetch_existing_element(vorn_execute_data* frame, const vorn_op* op, const array_key& key)
{
    qval* target = result(frame, op);
    qval_set_null(target);
    qval* container = qval_deref(write<FRAME>(frame, op->op1));
    if (container->type != QVAL_TYPE_ARRAY) return;
    if (qval* element = find_element(vorn_array_separate(container), key)) qval_set_indirect(target, element);
}

void fetch_array_element(vorn_execute_data* frame, const vorn_op* op, int mode)
{
    if (mode != VORN_ACCESS_WRITE && is_undefined(frame, op->op1_type, op->op1)) vorn_warn_undefined_variable(op->op1.var);
    const bool append = op->op2_type == VORN_OPERAND_UNUSED;
    if (key_warns(frame, op)) secure_target(frame, op);
    const array_key key = append ? array_key{ nullptr, 0, true } : take_key(frame, op);
    if (key.usable) {
        if (mode == VORN_ACCESS_UNSET && !append)
            fetch_existing_element(frame, op, key);
        else if (qval* element = element_to_write(frame, op, append ? nullptr : &key, mode == VORN_ACCESS_READ_WRITE))
            qval_set_indirect(result(frame, op), element);
    }
    release_key(key);
}

/// A VAR may own what it leads to: what a call returned, or a secured target that script code has dropped elsewhere.
void release_container(vorn_execute_data* frame, const vorn_op* op)
{
    const qval* slot = vorn_frame_slot(frame, op->op1.var);
    if (op->op1_type != VORN_OPERAND_VAR || !qval_is_counted(slot)) return;
    if (slot->counted->refcount == 1) outlive_container(result(frame, op));
    release(frame, op->op1_type, op->op1);
}

void fetch_cell(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    const int mode = mode_of(op->opcode);
    const qval* container = qval_deref(write<FRAME>(frame, op->op1));
    switch (container->type) {
    case QVAL_TYPE_UNDEF:
    case QVAL_TYPE_NULL:
    case QVAL_TYPE_FALSE:
    case QVAL_TYPE_ARRAY: fetch_array_element(frame, op, mode); break;
    case QVAL_TYPE_OBJECT: fetch_object_dimension(frame, op, container->obj, mode); break;
    case QVAL_TYPE_STRING: refuse_string_offset(frame, op, mode == VORN_ACCESS_UNSET ? offset_use::unset : offset_use::refer); break;
    default:
        if (mode == VORN_ACCESS_UNSET)
            vorn_cannot_unset_offset();
        else
            vorn_use_scalar_as_array();
    }
    release(frame, op->op2_type, op->op2);
    if (op->opcode != VORN_FETCH_LIST_W) release_container(frame, op);
}

VM_COLD void assign_former_value(vorn_execute_data* frame, const vorn_op* op);

[[gnu::noinline]] vm_step fetch_slow(vorn_execute_data* frame, const vorn_op* op)
{
    if (changes_value(frame, op, write<FRAME>(frame, op->op1))) VM_BECOME(proceed<assign_former_value, 2>);
    VM_BECOME(proceed<fetch_cell>);
}

/// The cell of an element that exists in an array that nobody else holds; null sends the handler to its slow path.
template <kind A, kind B, bool fetches = false> inline qval* find_own_element(vorn_execute_data* frame, const vorn_op* op)
{
    vorn_array* array = own_array<A, fetches>(frame, op);
    if (!array) return nullptr;
    const qval* key = read<B>(frame, op, op->op2);
    if (key->type == QVAL_TYPE_LONG) return vorn_hash_index_find_inline(array, key->lval);
    return B != VAR && key->type == QVAL_TYPE_STRING ? vorn_hash_find_same_key(array, key->str) : nullptr;
}

template <kind A, kind B> vm_step fetch(vorn_execute_data* frame, const vorn_op* op)
{
    if constexpr (is_value(B)) {
        qval* element = find_own_element<A, B, true>(frame, op);
        if (element && element->type != QVAL_TYPE_INDIRECT) [[likely]] {
            qval_set_indirect(result(frame, op), element);
            VM_CONTINUE(frame, op + 1);
        }
    }
    VM_BECOME(fetch_slow);
}

/// An element of a list() by reference, or by value when the whole is no variable.
vm_step fetch_list_element(vorn_execute_data* frame, const vorn_op* op)
{
    const qval* slot = vorn_frame_slot(frame, op->op1.var);
    if (slot->type != QVAL_TYPE_INDIRECT && slot->type != QVAL_TYPE_REFERENCE) {
        save(frame, op);
        qval_set_undef(result(frame, op));
        vorn_error(E_NOTICE, "Attempting to set reference to non referenceable value");
        if (executor_globals.exception) {
            release(frame, op->op2_type, op->op2);
            VM_UNWIND(frame);
        }
        VM_BECOME(fetch_for_reading);
    }
    VM_BECOME(fetch_slow);
}

/// An argument: by reference or by value, as the function being called wants it.
template <kind A, kind B> vm_step fetch_argument(vorn_execute_data* frame, const vorn_op* op)
{
    const bool by_reference = frame->call->This.type_info & VORN_CALL_SEND_ARG_BY_REF;
    if (is_variable(A) && by_reference) VM_BECOME(fetch_slow);
    if (is_value(B) && !by_reference) VM_BECOME(fetch_for_reading);
    begin(frame, op);
    if (by_reference)
        vorn_use_temporary_in_write_context(frame, op);
    else
        vorn_cannot_read_new_element(frame, op);
    VM_UNWIND(frame);
}

// --- Assignment. The value is the operand of the OP_DATA instruction behind.

/// The value that an element is given: `former`, where the variable has changed since.
void take_data(qval* target, vorn_execute_data* frame, const vorn_op* data, const qval* former)
{
    if (former)
        qval_copy(target, former);
    else
        take_value(target, frame, data, data->op1_type, data->op1);
}

void assign_array_element(vorn_execute_data* frame, const vorn_op* op, const qval* former)
{
    const vorn_op* data = op + 1;
    const bool append = op->op2_type == VORN_OPERAND_UNUSED;
    if (key_warns(frame, op) || is_undefined(frame, data->op1_type, data->op1)) secure_target(frame, op);
    const array_key key = append ? array_key{ nullptr, 0, true } : take_key(frame, op);
    qval value;
    take_data(&value, frame, data, former);
    qval* element = key.usable ? element_to_write(frame, op, append ? nullptr : &key, false) : nullptr;
    if (element) {
        assign(element, &value, vorn_frame_is_strict(frame), used_result(frame, op));
    } else {
        if (result_is_used(op)) qval_set_null(result(frame, op));
        qval_release(&value);
    }
    release_key(key);
}

/// The container cannot take the value at all.
VM_COLD void refuse_assignment(vorn_execute_data* frame, const vorn_op* op, bool is_string)
{
    const vorn_op* data = op + 1;
    value(frame, data, data->op1_type, data->op1);
    release(frame, data->op1_type, data->op1);
    if (is_string)
        vorn_use_new_element_for_string();
    else
        vorn_use_scalar_as_array();
    if (result_is_used(op)) qval_set_null(result(frame, op));
}

/// The everyday case of what the handler leaves over: the element exists, but holds something that must be released, or its name was
/// built at run time. False: nothing has happened.
bool assign_existing_element(vorn_execute_data* frame, const vorn_op* op)
{
    const vorn_op* data = op + 1;
    vorn_array* array = op->op1_type == VORN_OPERAND_CV ? own_array<CV>(frame, op) : own_array<VAR>(frame, op);
    const qval *key = cell(frame, op, op->op2_type, op->op2), *source = cell(frame, data, data->op1_type, data->op1);
    if (!array || op->op2_type == VORN_OPERAND_UNUSED || (key->type != QVAL_TYPE_STRING && key->type != QVAL_TYPE_LONG)) return false;
    if (source->type == QVAL_TYPE_UNDEF || source->type == QVAL_TYPE_REFERENCE) return false;
    qval* element = find_element(array, normalise_key(key));
    if (!element || element->type == QVAL_TYPE_REFERENCE) return false;
    qval old;
    qval_copy_value(&old, element);
    qval_copy_value(element, source);
    if (!vorn_is_temporary(data->op1_type)) qval_hold(element);
    if (result_is_used(op)) qval_copy(result(frame, op), element);
    qval_release(&old);
    return true;
}

void assign_to_any(vorn_execute_data* frame, const vorn_op* op, const qval* former)
{
    begin(frame, op);
    if (former || !assign_existing_element(frame, op)) {
        const qval* container = qval_deref(write<FRAME>(frame, op->op1));
        if (container->type <= QVAL_TYPE_FALSE || container->type == QVAL_TYPE_ARRAY)
            assign_array_element(frame, op, former);
        else if (container->type == QVAL_TYPE_OBJECT)
            assign_object_dimension(frame, op, container->obj);
        else if (container->type == QVAL_TYPE_STRING && op->op2_type != VORN_OPERAND_UNUSED)
            assign_string_offset(frame, op);
        else
            refuse_assignment(frame, op, container->type == QVAL_TYPE_STRING);
    }
    release_operands(frame, op);
}
void assign_anything(vorn_execute_data* frame, const vorn_op* op) { assign_to_any(frame, op, nullptr); }
constexpr vm_handler assign_slow = proceed<assign_anything, 2>;

/// A packed array's cell behind its last element, when `key` is the next one and there is room. The caller fills it.
inline qval* next_packed_cell(vorn_array* array, uint64_t key)
{
    const bool fits = vorn_hash_is_packed(array) && array->used < array->table_size && array->next_free_key == array->used && key == array->used;
    return fits ? vorn_packed_next(array) : nullptr;
}

/// Where a value can go that needs no look at anything else: the cell holds nothing that must be released.
template <kind A, kind B> inline qval* find_plain_cell(vorn_execute_data* frame, const vorn_op* op)
{
    vorn_array* array = own_array<A>(frame, op);
    if (!array) return nullptr;
    if constexpr (B == UNUSED) {
        return next_packed_cell(array, array->used);
    } else {
        const qval* key = read<B>(frame, op, op->op2);
        qval* element;
        if (key->type == QVAL_TYPE_LONG) {
            element = vorn_hash_index_find_inline(array, key->lval);
            if (!element) return next_packed_cell(array, key->lval);
        } else {
            if (B == VAR || key->type != QVAL_TYPE_STRING) return nullptr;
            element = vorn_hash_find_same_key(array, key->str);
            if (!element) return nullptr;
        }
        return qval_is_counted(element) || element->type == QVAL_TYPE_INDIRECT ? nullptr : element;
    }
}

template <kind A, kind B, kind D> vm_step assign_element(vorn_execute_data* frame, const vorn_op* op)
{
    const qval* source = read<D>(frame, op + 1, (op + 1)->op1);
    if (is_special<D>(source)) [[unlikely]]
        VM_BECOME(assign_slow);
    qval* element = find_plain_cell<A, B>(frame, op);
    if (!element) VM_BECOME(assign_slow);
    qval_copy_value(element, source);
    if constexpr (!is_temporary(D)) qval_hold(element);
    if (result_is_used(op)) qval_copy(result(frame, op), element);
    VM_CONTINUE(frame, op + 2);
}

// --- Compound assignment

void assign_computed_array_element(vorn_execute_data* frame, const vorn_op* op, const qval* former)
{
    const vorn_op* data = op + 1;
    const bool append = op->op2_type == VORN_OPERAND_UNUSED;
    if (key_warns(frame, op) || is_undefined(frame, data->op1_type, data->op1)) secure_target(frame, op);
    array_key key = append ? array_key{ nullptr, 0, true } : take_key(frame, op);
    qval operand;
    take_data(&operand, frame, data, former);
    if (qval* element = key.usable ? element_to_write(frame, op, append ? nullptr : &key, true) : nullptr) {
        if (append) {
            const vorn_array* array = qval_deref(write<FRAME>(frame, op->op1))->arr;
            key.index = vorn_hash_key_at(array, array->used - 1).h;
        }
        if (!computes_in_place(op->extended_value, qval_deref(element), &operand)) secure_target(frame, op);
        assign_computed(frame, op, element, nullptr, &operand, [&] { return element_to_write(frame, op, &key, false); });
    } else if (result_is_used(op)) {
        qval_set_null(result(frame, op));
    }
    qval_release(&operand);
    release_key(key);
}

void compute_any(vorn_execute_data* frame, const vorn_op* op, const qval* former)
{
    begin(frame, op);
    const qval* container = qval_deref(write<FRAME>(frame, op->op1));
    if (container->type <= QVAL_TYPE_FALSE || container->type == QVAL_TYPE_ARRAY) {
        if (is_undefined(frame, op->op1_type, op->op1)) vorn_warn_undefined_variable(op->op1.var);
        assign_computed_array_element(frame, op, former);
    } else if (container->type == QVAL_TYPE_OBJECT) {
        assign_computed_object_dimension(frame, op, container->obj);
    } else if (container->type == QVAL_TYPE_STRING && op->op2_type != VORN_OPERAND_UNUSED) {
        const vorn_op* data = op + 1;
        refuse_string_offset(frame, op, offset_use::refer);
        release(frame, data->op1_type, data->op1);
        if (result_is_used(op)) qval_set_null(result(frame, op));
    } else {
        refuse_assignment(frame, op, container->type == QVAL_TYPE_STRING);
    }
    release_operands(frame, op);
}
void compute_anything(vorn_execute_data* frame, const vorn_op* op) { compute_any(frame, op, nullptr); }
constexpr vm_handler assign_op_slow = proceed<compute_anything, 2>;

/// From a fetch up to the assignment that it leads to, with what the value was before them.
VM_COLD void assign_former_value(vorn_execute_data* frame, const vorn_op* op)
{
    const vorn_op* data = op + op->extended_value;
    qval former;
    qval_copy_deref(&former, vorn_frame_slot(frame, data->op1.var));
    for (; op + 1 != data && !executor_globals.exception; op++) fetch_cell(frame, op);
    if (!executor_globals.exception) (op->opcode == VORN_ASSIGN_DIM ? assign_to_any : compute_any)(frame, op, &former);
    qval_release(&former);
}

/// `.=`
template <kind A, kind B> [[gnu::noinline]] vm_step append_to_element(vorn_execute_data* frame, const vorn_op* op)
{
    const vorn_op* data = op + 1;
    qval *element = find_own_element<A, B>(frame, op), *tail = cell(frame, data, data->op1_type, data->op1);
    if (element->type != QVAL_TYPE_STRING || tail->type != QVAL_TYPE_STRING) VM_BECOME(assign_op_slow);
    append_to(element, tail->str);
    if (result_is_used(op)) qval_copy(result(frame, op), element);
    release(frame, data->op1_type, data->op1);
    VM_CONTINUE(frame, op + 2);
}

/// Arithmetic on a number, and `.=`, on an element that exists.
template <kind A, kind B> vm_step assign_op(vorn_execute_data* frame, const vorn_op* op)
{
    if constexpr (is_value(B)) {
        if (qval* element = find_own_element<A, B>(frame, op)) {
            const vorn_op* data = op + 1;
            const qval* operand = cell(frame, data, data->op1_type, data->op1);
            if (!compute_numbers(op->extended_value, element, operand)) {
                if (op->extended_value == VORN_CONCAT) VM_BECOME(append_to_element<A, B>);
                VM_BECOME(assign_op_slow);
            }
            if (result_is_used(op)) qval_copy_value(result(frame, op), element);
            VM_CONTINUE(frame, op + 2);
        }
    }
    VM_BECOME(assign_op_slow);
}

// --- unset

void unset_element(vorn_array* array, const array_key& key)
{
    if (!key.name)
        vorn_hash_index_del(array, key.index);
    else if (array == &executor_globals.symbol_table)
        vorn_delete_global_variable(key.name);
    else
        vorn_hash_del(array, key.name);
}

vm_step unset(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    {
        const auto container = [frame, op] { return qval_deref(write<FRAME>(frame, op->op1)); };
        if (container()->type == QVAL_TYPE_ARRAY) {
            if (key_warns(frame, op)) secure_target(frame, op);
            const array_key key = normalise_key(value(frame, op, op->op2_type, op->op2), key_use::unset);
            if (key.usable && container()->type == QVAL_TYPE_ARRAY) {
                if (key.name) vorn_string_hold(key.name);
                unset_element(vorn_array_separate(container()), key);
                release_key(key);
            }
        } else if (container()->type == QVAL_TYPE_OBJECT) {
            qval key;
            vorn_object* object = container()->obj;
            vorn_object_hold(object);
            take_object_key(&key, frame, op);
            object->handlers->unset_dimension(object, &key);
            qval_release(&key);
            vorn_object_release(object);
        } else {
            if (is_undefined(frame, op->op1_type, op->op1)) vorn_warn_undefined_variable(op->op1.var);
            if (key_warns(frame, op)) secure_target(frame, op);
            value(frame, op, op->op2_type, op->op2);
            if (container()->type == QVAL_TYPE_STRING) vorn_cannot_unset_string_offsets();
        }
    }
    release_operands(frame, op);
    VM_RESUME(frame);
}

constexpr bool is_place(variant v) { return is_variable(v.op1); }
constexpr bool is_element(variant v) { return is_variable(v.op1) && is_value(v.op2); }

} // namespace

VM_HANDLERS(VORN_FETCH_DIM_W, is_place(v), fetch<v.op1, folded_temporary(v.op2)>)
VM_HANDLERS(VORN_FETCH_DIM_RW, is_place(v), fetch<v.op1, folded_temporary(v.op2)>)
VM_HANDLERS(VORN_FETCH_DIM_UNSET, is_element(v), fetch<v.op1, folded_temporary(v.op2)>)
VM_HANDLERS(VORN_FETCH_LIST_W, is_value(v.op2), fetch_list_element)
VM_HANDLERS(VORN_FETCH_DIM_FUNC_ARG, is_value(v.op1), fetch_argument<v.op1, v.op2>)
VM_HANDLERS(VORN_UNSET_DIM, is_element(v), unset)
VM_HANDLERS(VORN_ASSIGN_DIM, is_place(v) && is_value(v.data), assign_element<v.op1, folded_temporary(v.op2), v.data>)
VM_HANDLERS(VORN_ASSIGN_DIM_OP, is_place(v), assign_op<v.op1, folded_temporary(v.op2)>)
