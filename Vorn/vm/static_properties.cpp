/* The instructions on `Class::$name`.

   A site whose class and name never change remembers the class, the property's cell and its record; cells of static properties stay
   where they are for the whole request. */
#include "Vorn/api/classes.h"
#include "Vorn/base/errors.h"
#include "Vorn/objects/properties.h"
#include "Vorn/vm/errors.h"
#include "Vorn/vm/places.h"
#include "Vorn/vm/properties.h"
#include "Vorn/vm/typed.h"

namespace {
using namespace vm;

struct static_place {
    qval* cell; // null: nothing there; an error is pending unless the fetch was silent
    vorn_property_info* typed;
};

/// Whether an instruction on a static property always means the same one.
inline bool names_fixed_place(const vorn_op* op)
{
    if (op->op1_type != VORN_OPERAND_CONST) return false;
    if (op->op2_type != VORN_OPERAND_UNUSED) return op->op2_type == VORN_OPERAND_CONST;
    const uint32_t kind = op->op2.num & VORN_LOOKUP_KIND;
    return kind == VORN_LOOKUP_SELF || kind == VORN_LOOKUP_PARENT;
}
/// The cell of such a property when it was found before; null for everything that takes the general way.
inline qval* known_static_place(vorn_execute_data* frame, const vorn_op* op, uint32_t cache_offset)
{
    return names_fixed_place(op) ? static_cast<qval*>(cache_slot(frame, cache_offset)[1]) : nullptr;
}

/// Releases op1.
static_place find_place(vorn_execute_data* frame, const vorn_op* op, uint32_t cache_offset, int mode)
{
    static_place place;
    qval* known = known_static_place(frame, op, cache_offset);
    if (known && (known->type != QVAL_TYPE_UNDEF || mode == VORN_ACCESS_ISSET))
        place = { known, static_cast<vorn_property_info*>(cache_slot(frame, cache_offset)[2]) };
    else if (vorn_fetch_static_property_address_ex(&place.cell, &place.typed, cache_offset, mode, frame, op) != 0)
        return { nullptr, nullptr };
    if (!vorn_type_is_set(place.typed->type)) place.typed = nullptr;
    return place;
}

template <int mode> void fetch_slow(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    const static_place place = find_place(frame, op, op->extended_value, mode);
    qval* outcome = result(frame, op);
    if (mode == VORN_ACCESS_READ || mode == VORN_ACCESS_ISSET) {
        if (place.cell && place.cell->type != QVAL_TYPE_UNDEF)
            qval_copy_deref(outcome, place.cell);
        else
            qval_set_null(outcome);
    } else if (place.cell) {
        const uint32_t flags = op->extended_value & (VORN_PLACE_FOR_REFERENCE | VORN_PLACE_FOR_ELEMENT);
        if (flags && place.typed && !may_fetch_typed(place.typed, place.cell, flags))
            outcome->type_info = QVAL_TYPE_ERROR;
        else
            qval_set_indirect(outcome, place.cell);
    }
}

vm_step fetch_value(vorn_execute_data* frame, const vorn_op* op)
{
    const qval* cell = known_static_place(frame, op, op->extended_value);
    if (!cell || cell->type == QVAL_TYPE_UNDEF || cell->type == QVAL_TYPE_REFERENCE) VM_BECOME(proceed<fetch_slow<VORN_ACCESS_READ>>);
    qval_copy(result(frame, op), cell);
    VM_CONTINUE(frame, op + 1);
}

vm_step fetch_argument(vorn_execute_data* frame, const vorn_op* op)
{
    if (frame->call->This.type_info & VORN_CALL_SEND_ARG_BY_REF) VM_BECOME(proceed<fetch_slow<VORN_ACCESS_WRITE>>);
    VM_BECOME(fetch_value);
}

void assign_static(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    const vorn_op* data = op + 1;
    const static_place place = find_place(frame, op, op->extended_value, VORN_ACCESS_WRITE);
    if (!place.cell) {
        release(frame, data->op1_type, data->op1);
        return;
    }
    qval value;
    take_value(&value, frame, data, data->op1_type, data->op1);
    const bool strict = vorn_frame_is_strict(frame);
    if (executor_globals.exception || (place.typed && !vorn_verify_property_type(place.typed, &value, strict)))
        qval_release(&value);
    else
        assign(place.cell, &value, strict, used_result(frame, op));
}

template <kind D> vm_step assign_known(vorn_execute_data* frame, const vorn_op* op)
{
    qval* place = known_static_place(frame, op, op->extended_value);
    const qval* source = read<D>(frame, op + 1, (op + 1)->op1);
    if (!place || qval_is_counted(place) || source->type == QVAL_TYPE_UNDEF || source->type == QVAL_TYPE_REFERENCE)
        VM_BECOME(proceed<assign_static, 2>);
    const auto* info = static_cast<const vorn_property_info*>(cache_slot(frame, op->extended_value)[2]);
    if (vorn_type_is_set(info->type) && !(info->type.type_mask & (1u << source->type))) VM_BECOME(proceed<assign_static, 2>);
    qval_copy_value(place, source);
    if constexpr (!is_temporary(D)) qval_hold(place);
    if (result_is_used(op)) qval_copy(result(frame, op), place);
    VM_CONTINUE(frame, op + 2);
}

void assign_op_static(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    const vorn_op* data = op + 1;
    const static_place place = find_place(frame, op, data->extended_value, VORN_ACCESS_READ_WRITE);
    if (!place.cell) return release(frame, data->op1_type, data->op1);
    qval operand;
    take_value(&operand, frame, data, data->op1_type, data->op1);
    assign_computed(frame, op, place.cell, place.typed, &operand, [&] { return place.cell; });
    qval_release(&operand);
}

vm_step add_to_known(vorn_execute_data* frame, const vorn_op* op)
{
    const vorn_op* data = op + 1;
    qval* place = known_static_place(frame, op, data->extended_value);
    const qval* operand = cell(frame, data, data->op1_type, data->op1);
    int64_t sum;
    if (!place || op->extended_value != VORN_ADD || !both_int(place, operand) || __builtin_add_overflow(place->lval, operand->lval, &sum))
        VM_BECOME(proceed<assign_op_static, 2>);
    place->lval = sum;
    if (result_is_used(op)) qval_set_int(result(frame, op), sum);
    VM_CONTINUE(frame, op + 2);
}

template <bool post> void incdec_slow(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    const static_place place = find_place(frame, op, op->extended_value, VORN_ACCESS_READ_WRITE);
    if (place.cell) (post ? vorn_post_incdec_property_qval : vorn_pre_incdec_property_qval)(place.cell, place.typed, frame, op);
}

template <bool post> vm_step incdec(vorn_execute_data* frame, const vorn_op* op)
{
    qval* cell = known_static_place(frame, op, op->extended_value);
    int64_t changed;
    if (!cell || cell->type != QVAL_TYPE_LONG || __builtin_add_overflow(cell->lval, op->opcode & 1 ? -1 : 1, &changed))
        VM_BECOME(proceed<incdec_slow<post>>);
    if (result_is_used(op)) qval_set_int(result(frame, op), post ? cell->lval : changed);
    cell->lval = changed;
    VM_CONTINUE(frame, op + 1);
}

void bind_static(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    const vorn_op* data = op + 1;
    const static_place place = find_place(frame, op, op->extended_value, VORN_ACCESS_WRITE);
    if (place.cell) {
        const bool by_value = binds_value(frame, op);
        if (!executor_globals.exception) bind_property(frame, op, place.cell, place.typed, by_value);
    }
    release(frame, data->op1_type, data->op1);
}

bool isset_static(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    const bool empty = op->extended_value & VORN_TEST_EMPTY;
    const static_place place = find_place(frame, op, op->extended_value, VORN_ACCESS_ISSET);
    bool outcome = empty;
    if (place.cell) outcome = empty ? !qval_is_true(place.cell) : qval_deref(place.cell)->type > QVAL_TYPE_NULL;
    return outcome;
}

void unset_static(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    if (vorn_class_entry* ce = class_of(frame, op, op->op2_type, op->op2, cache_slot(frame, op->extended_value))) {
        qval* given = value(frame, op, op->op1_type, op->op1);
        if (vorn_string* name = qval_try_get_string_func(given)) {
            vorn_std_unset_static_property(ce, name);
            vorn_string_release(name);
        }
    }
    release(frame, op->op1_type, op->op1);
}

} // namespace

vorn_property_info* vm::typed_static_property(vorn_execute_data* frame, const vorn_op* fetch, const qval* cell)
{
    void** cache = cache_slot(frame, fetch->extended_value);
    vorn_property_info* found = nullptr;
    if (fetch->op1_type == VORN_OPERAND_CONST) {
        found = static_cast<vorn_property_info*>(cache[2]);
    } else if (const vorn_class_entry* ce = class_of(frame, fetch, fetch->op2_type, fetch->op2, cache)) {
        // The name is gone.
        qval* members = vorn_map_ptr_get(ce->static_members_ptr);
        for (vorn_element bucket : elements(&ce->properties_info)) {
            auto* info = static_cast<vorn_property_info*>(bucket.val.ptr);
            if (info->flags & VORN_ACC_STATIC && qval_follow_indirect(members + info->offset) == cell) found = info;
        }
    }
    return found && vorn_type_is_set(found->type) ? found : nullptr;
}

int vorn_fetch_static_property_address_ex(
    qval** cell, vorn_property_info** property, uint32_t cache_offset, int fetch_type, vorn_execute_data* frame, const vorn_op* op)
{
    void** cache = cache_slot(frame, cache_offset);
    const bool constant_name = op->op1_type == VORN_OPERAND_CONST;
    vorn_class_entry* ce = class_of(frame, op, op->op2_type, op->op2, cache);
    if (!ce) {
        release(frame, op->op1_type, op->op1);
        return -1;
    }
    if (constant_name) {
        *cell = static_cast<qval*>(cache[1]);
        if (cache[0] == ce && *cell && (*cell)->type != QVAL_TYPE_UNDEF) { // the lookup reports an uninitialised one that is read
            *property = static_cast<vorn_property_info*>(cache[2]);
            return 0;
        }
        *cell = vorn_std_get_static_property_with_info(ce, vorn_op_literal(op, op->op1)->str, fetch_type, property);
        if (!*cell) return -1;
        cache[0] = ce;
        cache[1] = *cell;
        cache[2] = *property;
        return 0;
    }
    vorn_string* name = qval_get_string(value(frame, op, op->op1_type, op->op1));
    *cell = vorn_std_get_static_property_with_info(ce, name, fetch_type, property);
    vorn_string_release(name);
    release(frame, op->op1_type, op->op1);
    return *cell ? 0 : -1;
}

VM_HANDLER(VORN_FETCH_STATIC_PROP_R, fetch_value)
VM_HANDLER(VORN_FETCH_STATIC_PROP_W, proceed<fetch_slow<VORN_ACCESS_WRITE>>)
VM_HANDLER(VORN_FETCH_STATIC_PROP_RW, proceed<fetch_slow<VORN_ACCESS_READ_WRITE>>)
VM_HANDLER(VORN_FETCH_STATIC_PROP_IS, proceed<fetch_slow<VORN_ACCESS_ISSET>>)
VM_HANDLER(VORN_FETCH_STATIC_PROP_UNSET, proceed<fetch_slow<VORN_ACCESS_UNSET>>)
VM_HANDLER(VORN_FETCH_STATIC_PROP_FUNC_ARG, fetch_argument)
VM_HANDLERS(VORN_ASSIGN_STATIC_PROP, is_value(v.data), assign_known<folded_temporary(v.data)>)
VM_HANDLER(VORN_ASSIGN_STATIC_PROP_OP, add_to_known)
VM_HANDLER(VORN_ASSIGN_STATIC_PROP_REF, proceed<bind_static, 2>)
VM_HANDLER(VORN_PRE_INC_STATIC_PROP, incdec<false>)
VM_HANDLER(VORN_POST_INC_STATIC_PROP, incdec<true>)
VM_HANDLER(VORN_ISSET_ISEMPTY_STATIC_PROP, answer<isset_static>)
VM_HANDLER(VORN_UNSET_STATIC_PROP, proceed<unset_static>)
