/* Reading elements: $a[$k], $a[$k] ?? …, list(), isset(), empty() and array_key_exists().

   The handlers find integer keys, and strings that are the very key of the table, without a call. All the rest goes through
   read_element(), which knows all containers. */
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/objects/store.h"
#include "Vorn/vm/dimensions.h"
#include "Vorn/vm/joined.h"
#include "Vorn/vm/places.h"

array_key convert_key(const qval* key, key_use use)
{
    switch (key->type) {
    case QVAL_TYPE_UNDEF:
    case QVAL_TYPE_NULL: return { vorn_empty_string, 0, true };
    case QVAL_TYPE_FALSE: return { nullptr, 0, true };
    case QVAL_TYPE_TRUE: return { nullptr, 1, true };
    case QVAL_TYPE_DOUBLE: return { nullptr, static_cast<uint64_t>(vorn_dval_to_lval(key->dval)), true };
    case QVAL_TYPE_RESOURCE: {
        const int64_t handle = key->res->handle;
        vorn_use_resource_as_offset(key);
        return { nullptr, static_cast<uint64_t>(handle), true };
    }
    default:
        if (use == key_use::element)
            vorn_illegal_offset();
        else if (use == key_use::isset)
            vorn_illegal_offset_in_isset();
        else
            vorn_illegal_offset_in_unset();
        return { nullptr, 0, false };
    }
}

bool string_offset(qval* key, offset_use use, int64_t* offset)
{
    key = qval_deref(key);
    switch (key->type) {
    case QVAL_TYPE_LONG: *offset = key->lval; return true;
    case QVAL_TYPE_STRING: {
        double number;
        bool trailing_data = false;
        if (vorn_numeric_string(key->str->val, key->str->len, offset, &number, true, &trailing_data) == QVAL_TYPE_LONG) {
            if (trailing_data && use != offset_use::unset) vorn_illegal_string_offset(key->str);
            return true;
        }
        if (use != offset_use::quiet) vorn_illegal_string_offset_type(key);
        return false;
    }
    case QVAL_TYPE_UNDEF:
    case QVAL_TYPE_NULL:
    case QVAL_TYPE_FALSE:
    case QVAL_TYPE_TRUE:
    case QVAL_TYPE_DOUBLE:
        *offset = qval_get_long_func(key);
        if (use != offset_use::quiet) vorn_string_offset_cast();
        return true;
    default: vorn_illegal_string_offset_type(key); return false;
    }
}

namespace {
using namespace vm;

enum class reading { plain, quiet, list };

/// Keeps an array while script code may run. The globals stay anyway, and an error handler that writes to $GLOBALS must not find them shared:
/// it would get a copy, and the variables would never see it.
void keep(vorn_array* array)
{
    if (array != &executor_globals.symbol_table) vorn_array_hold(array);
}
void let_go(vorn_array* array)
{
    if (array != &executor_globals.symbol_table) vorn_array_release(array);
}

/// `result` is filled before any warning, so that it is complete whatever the error handler does.
void read_array_element(qval* result, vorn_array* array, const qval* key_value, reading how)
{
    keep(array);
    qval_set_null(result);
    const array_key key = normalise_key(key_value);
    const bool alive = vorn_array_is_immutable(array) || array->header.refcount > 1 || array == &executor_globals.symbol_table;
    if (key.usable && alive) {
        if (qval* element = find_element(array, key))
            qval_copy_deref(result, element);
        else if (how != reading::quiet && key.name)
            vorn_undefined_index(key.name);
        else if (how != reading::quiet)
            vorn_undefined_offset(key.index);
    }
    let_go(array);
}

void read_string_offset(qval* result, vorn_string* string, qval* key, reading how)
{
    vorn_string_hold(string);
    qval_set_null(result);
    int64_t offset;
    if (string_offset(key, how == reading::quiet ? offset_use::quiet : offset_use::read, &offset)
        && (vorn_string_is_interned(string) || string->header.refcount > 1)) {
        const auto length = static_cast<int64_t>(string->len);
        const int64_t position = offset < 0 ? offset + length : offset;
        if (position >= 0 && position < length) {
            qval_set_string(result, vorn_one_char_string[static_cast<unsigned char>(string->val[position])]);
        } else if (how != reading::quiet) {
            qval_set_empty_string(result);
            vorn_uninitialized_string_offset(offset);
        }
    }
    vorn_string_release(string);
}

void read_object_dimension(qval* result, vorn_object* object, qval* key, int mode)
{
    vorn_object_hold(object);
    qval_set_undef(result);
    qval* answer = object->handlers->read_dimension(object, key, mode, result);
    if (!answer)
        qval_set_null(result);
    else if (answer != result)
        qval_copy_deref(result, answer);
    else if (result->type == QVAL_TYPE_REFERENCE)
        unwrap_reference(result);
    vorn_object_release(object);
}

/// `key` is not undefined any more; `object_key` is its form for objects.
void read_element(qval* result, qval* container, qval* key, qval* object_key, reading how)
{
    switch (container->type) {
    case QVAL_TYPE_ARRAY: return read_array_element(result, container->arr, key, how);
    case QVAL_TYPE_OBJECT:
        return read_object_dimension(result, container->obj, object_key, how == reading::quiet ? VORN_ACCESS_ISSET : VORN_ACCESS_READ);
    case QVAL_TYPE_STRING:
        if (how != reading::list) return read_string_offset(result, container->str, key, how);
        break;
    }
    qval_set_null(result);
    if (how == reading::plain) vorn_trying_to_access_offset(container);
}

/// A decimal string as constant key is compiled to the integer; the literal behind it keeps the string, for objects.
inline qval* key_for_objects(const vorn_op* op, qval* key) { return op->op2_type == VORN_OPERAND_CONST ? vorn_literal_key_as_written(key) : key; }

/// The everyday case of what the handlers leave over: a name that is not the very string the array has as its key.
inline bool read_existing_element(qval* result, qval* container, const qval* key)
{
    container = qval_deref(container);
    if (container->type != QVAL_TYPE_ARRAY || key->type != QVAL_TYPE_STRING) return false;
    const qval* element = find_element(container->arr, normalise_key(key));
    if (element) qval_copy_deref(result, element);
    return element;
}

constexpr reading reading_of(uint32_t opcode)
{
    if (opcode == VORN_FETCH_DIM_IS) return reading::quiet;
    return opcode == VORN_FETCH_LIST_R || opcode == VORN_FETCH_LIST_W ? reading::list : reading::plain;
}

/// With the warnings of undefined operands; ?? does not mind an undefined container.
void read_any_element(vorn_execute_data* frame, const vorn_op* op, reading how)
{
    if (how == reading::quiet) {
        qval* key = value(frame, op, op->op2_type, op->op2);
        read_element(result(frame, op), qval_deref(cell(frame, op, op->op1_type, op->op1)), key, key_for_objects(op, key), how);
    } else {
        auto [container, key] = values(frame, op);
        read_element(result(frame, op), container, key, key_for_objects(op, key), how);
    }
}

} // namespace

vm_step vm::fetch_for_reading(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    keep_container(frame, op);
    const reading how = reading_of(op->opcode);
    if (!read_existing_element(result(frame, op), cell(frame, op, op->op1_type, op->op1), cell(frame, op, op->op2_type, op->op2)))
        read_any_element(frame, op, how);
    release(frame, op->op2_type, op->op2);
    // The value of a list() is used by each of its elements and freed behind the last one.
    if (how != reading::list) release(frame, op->op1_type, op->op1);
    VM_RESUME(frame);
}

namespace {

VM_COLD vm_step destroy_container(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    rc_dtor_func(vorn_frame_slot(frame, op->op1.var)->counted);
    VM_RESUME(frame);
}

/// Integer keys are looked up in lists at first: a search in a table needs so many registers that a list would pay for it.
enum class key_space { list, table };

template <kind A, kind B, reading how, destination to = destination::result, key_space where = key_space::list>
vm_step fetch(vorn_execute_data* frame, const vorn_op* op)
{
    const qval *container = read<A>(frame, op, op->op1), *key = read<B>(frame, op, op->op2);
    qval* outcome = target<to>(frame, op);
    if (!outcome || (to != destination::result && is_last_count<A>(container))) [[unlikely]]
        VM_BECOME(fetch<A, B, how>);
    if (A == CV && container->type == QVAL_TYPE_REFERENCE) [[unlikely]]
        container = &container->ref->val;
    if (container->type != QVAL_TYPE_ARRAY) [[unlikely]] {
        const bool byte = !(is_temporary(A) && qval_is_counted(container)) && how != reading::list && container->type == QVAL_TYPE_STRING
            && key->type == QVAL_TYPE_LONG && static_cast<uint64_t>(key->lval) < container->str->len;
        if (!byte) VM_BECOME(fetch_for_reading);
        outcome->str = vorn_one_char_string[static_cast<unsigned char>(container->str->val[key->lval])];
        outcome->type_info = QVAL_INTERNED_STRING;
        VM_TAIL go_on_behind<to>(frame, op);
    }
    const qval* element;
    if (key->type == QVAL_TYPE_LONG) [[likely]] {
        if (where == key_space::list && !vorn_hash_is_packed(container->arr)) [[unlikely]]
            VM_BECOME(fetch<A, B, how, to, key_space::table>);
        element = where == key_space::list ? find_in_list(container->arr, key->lval) : vorn_hash_index_find_inline(container->arr, key->lval);
    } else if (!is_temporary(B) && key->type == QVAL_TYPE_STRING)
        element = vorn_hash_find_same_key(container->arr, key->str);
    else
        VM_BECOME(fetch_for_reading);
    if (how == reading::quiet && !element && key->type == QVAL_TYPE_LONG) element = &executor_globals.null_qval;
    if (!element || element->type == QVAL_TYPE_INDIRECT) [[unlikely]]
        VM_BECOME(fetch_for_reading);
    if (may_be_its_own_list<to>(element)) [[unlikely]]
        VM_BECOME(fetch<A, B, how>);
    hand_over<to>(outcome, element);
    if (is_temporary(A) && how != reading::list && qval_is_counted(container) && --container->counted->refcount == 0) VM_BECOME(destroy_container);
    VM_TAIL go_on_behind<to>(frame, op);
}

// --- isset, empty, array_key_exists

bool test_string_offset(const vorn_string* string, qval* key, bool empty)
{
    int64_t offset;
    if (key->type == QVAL_TYPE_STRING) {
        if (vorn_numeric_string(key->str->val, key->str->len, &offset, nullptr, false, nullptr) != QVAL_TYPE_LONG) return empty;
    } else if (key->type <= QVAL_TYPE_DOUBLE) {
        offset = qval_get_long(key);
    } else {
        return empty;
    }
    const auto length = static_cast<int64_t>(string->len);
    if (offset < 0) offset += length;
    if (offset < 0 || offset >= length) return empty;
    return !empty || string->val[offset] == '0';
}

bool test_element(qval* container, qval* key, qval* object_key, bool empty)
{
    switch (container->type) {
    case QVAL_TYPE_ARRAY: {
        vorn_array* array = container->arr;
        keep(array);
        const array_key normal = normalise_key(key, key_use::isset);
        qval* element = normal.usable ? find_element(array, normal) : nullptr;
        if (element) element = qval_deref(element);
        const bool outcome = empty ? !element || !qval_is_true(element) : element && element->type > QVAL_TYPE_NULL;
        let_go(array);
        return outcome;
    }
    case QVAL_TYPE_STRING: return test_string_offset(container->str, key, empty);
    case QVAL_TYPE_OBJECT: {
        vorn_object* object = container->obj;
        vorn_object_hold(object);
        const bool outcome = (object->handlers->has_dimension(object, object_key, empty) != 0) != empty;
        vorn_object_release(object);
        return outcome;
    }
    default: return empty;
    }
}

[[gnu::noinline]] vm_step test_slow(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    // An undefined container is nothing to warn about here.
    qval* key = value(frame, op, op->op2_type, op->op2);
    qval* container = qval_deref(cell(frame, op, op->op1_type, op->op1));
    const bool outcome = test_element(container, key, key_for_objects(op, key), op->extended_value & VORN_TEST_EMPTY);
    release(frame, op->op2_type, op->op2);
    release(frame, op->op1_type, op->op1);
    if (executor_globals.exception) VM_UNWIND(frame);
    VM_DELIVER(frame, op, op->result_type, outcome);
}

/// isset() of an element that is there. A missing integer key is a quick no as well.
template <kind A, kind B> vm_step test(vorn_execute_data* frame, const vorn_op* op)
{
    const qval *slot = read<A>(frame, op, op->op1), *container = slot, *key = read<B>(frame, op, op->op2);
    if (A == CV && container->type == QVAL_TYPE_REFERENCE) container = &container->ref->val;
    if (container->type != QVAL_TYPE_ARRAY || (op->extended_value & VORN_TEST_EMPTY)) VM_BECOME(test_slow);
    const bool counted = is_temporary(A) && qval_is_counted(slot);
    if (counted && slot->counted->refcount == 1) VM_BECOME(test_slow);
    const qval* element;
    if (key->type == QVAL_TYPE_LONG) {
        element = vorn_hash_index_find_inline(container->arr, key->lval);
        if (!element) element = &executor_globals.null_qval;
    } else if (B != VAR && key->type == QVAL_TYPE_STRING) {
        element = vorn_hash_find_same_key(container->arr, key->str);
        if (!element) VM_BECOME(test_slow);
    } else {
        VM_BECOME(test_slow);
    }
    if (element->type >= QVAL_TYPE_REFERENCE) VM_BECOME(test_slow);
    if (counted) slot->counted->refcount--;
    VM_DELIVER(frame, op, op->result_type, element->type > QVAL_TYPE_NULL);
}

/// op1 is the key here, op2 the array.
vm_step key_exists(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    bool found = false;
    if (qval_deref(cell(frame, op, op->op2_type, op->op2))->type != QVAL_TYPE_ARRAY) {
        vorn_array_key_exists_error(frame, op);
    } else {
        const array_key key = normalise_key(value(frame, op, op->op1_type, op->op1));
        const qval* subject = qval_deref(cell(frame, op, op->op2_type, op->op2));
        found = key.usable && subject->type == QVAL_TYPE_ARRAY && find_element(subject->arr, key);
    }
    release_operands(frame, op);
    if (executor_globals.exception) VM_UNWIND(frame);
    VM_DELIVER(frame, op, op->result_type, found);
}

} // namespace

void vorn_fetch_dimension_const(qval* result, qval* container, qval* key, int mode)
{
    container = qval_deref(container);
    if (container->type == QVAL_TYPE_OBJECT) return read_object_dimension(result, container->obj, key, mode);
    const bool adds = mode == VORN_ACCESS_WRITE || mode == VORN_ACCESS_READ_WRITE;
    if (container->type == QVAL_TYPE_ARRAY && adds) {
        const array_key normal = normalise_key(key);
        qval_set_null(result);
        if (!normal.usable || container->type != QVAL_TYPE_ARRAY) return;
        vorn_array* array = vorn_array_separate(container);
        if (qval* element = find_element(array, normal)) return qval_copy_deref(result, element);
        if (mode == VORN_ACCESS_READ_WRITE
            && (normal.name ? vorn_undefined_index_write(array, normal.name) : vorn_undefined_offset_write(array, normal.index)) != 0)
            return;
        store_under(array, normal.index, normal.name, &executor_globals.null_qval);
        return;
    }
    read_element(result, container, key, key, mode == VORN_ACCESS_ISSET || mode == VORN_ACCESS_UNSET ? reading::quiet : reading::plain);
}

VM_HANDLERS(VORN_FETCH_DIM_R, is_binary(v), fetch<v.op1, folded_temporary(v.op2), reading::plain, v.to>)
VM_HANDLERS(VORN_FETCH_DIM_IS, is_binary(v), fetch<v.op1, folded_temporary(v.op2), reading::quiet>)
VM_HANDLERS(VORN_FETCH_LIST_R, is_binary(v), fetch<v.op1, folded_temporary(v.op2), reading::list>)
VM_HANDLERS(VORN_ISSET_ISEMPTY_DIM_OBJ, is_binary(v), test<folded_temporary(v.op1), folded_temporary(v.op2)>)
VM_HANDLERS(VORN_ARRAY_KEY_EXISTS, is_binary(v), key_exists)
