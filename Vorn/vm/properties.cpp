/* The instructions on `$object->name`.

   A site with a constant name remembers the class it saw last, where that class keeps the property, and the property itself when it
   has a type. While the class stays the same, a declared property is read, written and counted in its slot without a call.
   Everything else (other names, magic methods, values to be released, references) goes through the general functions, which
   hold the object and the name, since script code can run at every step. */
#include "Vorn/vm/properties.h"

#include "Vorn/api/parse.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/operators.h"
#include "Vorn/objects/properties.h"
#include "Vorn/objects/store.h"
#include "Vorn/vm/errors.h"
#include "Vorn/vm/joined.h"
#include "Vorn/vm/places.h"
#include "Vorn/vm/typed.h"
#include "Vorn/vm/variables.h"

// --- What the general paths share

void vorn_property_read_on_non_object(const qval* container, qval* name)
{
    vorn_string* temporary;
    const vorn_string* text = qval_get_tmp_string(name, &temporary);
    vorn_error(E_WARNING, "Attempt to read property \"%s\" on %s", text->val, vorn_qval_type_name(container));
    vorn_string_release_if_any(temporary);
}

void vorn_throw_non_object_error(const qval* container, qval* name, vorn_execute_data* frame, const vorn_op* op)
{
    const char* doing = "assign";
    switch (op->opcode) {
    case VORN_PRE_INC_OBJ:
    case VORN_PRE_DEC_OBJ:
    case VORN_POST_INC_OBJ:
    case VORN_POST_DEC_OBJ: doing = "increment/decrement"; break;
    case VORN_FETCH_OBJ_W:
    case VORN_FETCH_OBJ_RW:
    case VORN_FETCH_OBJ_FUNC_ARG:
    case VORN_ASSIGN_OBJ_REF: doing = "modify";
    }
    vorn_string* temporary;
    const vorn_string* text = qval_get_tmp_string(name, &temporary);
    vorn_throw_error(nullptr, "Attempt to %s property \"%s\" on %s", doing, text->val, vorn_qval_type_name(container));
    vorn_string_release_if_any(temporary);
    if (vm::result_is_used(op)) qval_set_null(vm::result(frame, op));
}

vorn_property_info* vorn_get_typed_property_info_for_slot(vorn_object* object, qval* slot)
{
    const vorn_class_entry* ce = object->ce;
    if (!(ce->ce_flags & VORN_CLASS_HAS_TYPED_PROPERTIES)) return nullptr;
    if (slot < object->properties_table || slot >= object->properties_table + ce->default_properties_count) return nullptr;
    vorn_property_info* info = ce->property_slot_table[slot - object->properties_table];
    return info && vorn_type_is_set(info->type) ? info : nullptr;
}

bool vm::property_access::open(vorn_execute_data* frame, const vorn_op* op, uint32_t cache_offset)
{
    if (op->op1_type == VORN_OPERAND_UNUSED)
        qval_copy(&container, &frame->This), container.type_info = QVAL_OBJECT;
    else
        qval_copy_deref(&container, qval_follow_indirect(cell(frame, op, op->op1_type, op->op1)));
    if (op->op2_type == VORN_OPERAND_CONST) {
        qval* literal = vorn_op_literal(op, op->op2);
        if (literal->type == QVAL_TYPE_STRING) {
            name = literal->str;
            cache = cache_slot(frame, cache_offset);
            return true;
        }
    }
    cache = nullptr;
    qval* given = value(frame, op, op->op2_type, op->op2);
    name = given->type == QVAL_TYPE_STRING ? vorn_string_hold(given->str) : qval_try_get_string_func(given);
    if (!name) qval_release_plain(&container);
    return name != nullptr;
}

qval* vm::property_access::cell_for(int mode, qval* buffer) const
{
    if (qval* cell = offered_cell(mode)) return cell;
    qval* cell = object()->handlers->read_property(object(), name, mode, cache, buffer);
    if (executor_globals.exception) {
        if (cell == buffer) qval_clear(buffer);
        return &executor_globals.error_qval;
    }
    if (cell == buffer) {
        if (buffer->type == QVAL_TYPE_REFERENCE && buffer->ref->header.refcount == 1) ::unwrap_reference(buffer);
    } else if (cell == &executor_globals.null_qval) {
        // The null that everybody reads must not be written.
        qval_set_null(buffer);
        cell = buffer;
    }
    return cell;
}

void vm::property_access::not_an_object(vorn_execute_data* frame, const vorn_op* op, bool reads)
{
    if (reads && container.type == QVAL_TYPE_UNDEF && op->op1_type == VORN_OPERAND_CV) vorn_warn_undefined_variable(op->op1.var);
    qval text;
    qval_set_string(&text, name);
    if (!executor_globals.exception) vorn_throw_non_object_error(&container, &text, frame, op);
}

bool vm::may_fetch_typed(vorn_property_info* property, qval* cell, uint32_t flags)
{
    if (flags & VORN_PLACE_FOR_ELEMENT) {
        const qval* value = qval_deref(cell);
        if (value->type <= QVAL_TYPE_FALSE && !(property->type.type_mask & (VORN_TYPE_MAY_BE_ITERABLE | VORN_TYPE_MAY_BE_ARRAY))) {
            vorn_throw_auto_init_in_prop_error(property);
            return false;
        }
    }
    if (flags & VORN_PLACE_FOR_REFERENCE && cell->type != QVAL_TYPE_REFERENCE) {
        if (cell->type == QVAL_TYPE_UNDEF) {
            if (!(property->type.type_mask & VORN_TYPE_MAY_BE_NULL)) {
                vorn_throw_access_uninit_prop_by_ref_error(property);
                return false;
            }
            cell->uninitialised = 0;
        }
        vorn_ref_add_type_source(&make_reference(cell)->sources, property);
    }
    return true;
}

namespace {
using namespace vm;

// --- Reading

/// Releases what a call left behind: the value read from it is in the result already.
void drop_container(vorn_execute_data* frame, const vorn_op* op)
{
    save(frame, op);
    rc_dtor_func(vorn_frame_slot(frame, op->op1.var)->counted);
}

template <int mode> void fetch_slow(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    keep_container(frame, op);
    property_access access;
    if (access.open(frame, op, op->extended_value)) {
        qval* outcome = result(frame, op);
        if (access.has_object()) {
            vorn_object* object = access.object();
            qval* found = object->handlers->read_property(object, access.name, mode, access.cache, outcome);
            if (found != outcome)
                qval_copy_deref(outcome, found);
            else
                ::unwrap_reference(outcome);
        } else {
            if (mode == VORN_ACCESS_READ) {
                if (access.container.type == QVAL_TYPE_UNDEF && op->op1_type == VORN_OPERAND_CV) vorn_warn_undefined_variable(op->op1.var);
                qval text;
                qval_set_string(&text, access.name);
                vorn_property_read_on_non_object(&access.container, &text);
            }
            qval_set_null(outcome);
        }
        access.close();
    }
    release_operands(frame, op);
}

template <kind C, int mode, destination to = destination::result> vm_step fetch(vorn_execute_data* frame, const vorn_op* op)
{
    const qval* container = container_of<C>(frame, op);
    qval* outcome = target<to>(frame, op);
    if (!outcome || (to != destination::result && is_last_count<C>(container))) [[unlikely]]
        VM_BECOME(fetch<C, mode>);
    if (C != UNUSED && container->type != QVAL_TYPE_OBJECT) [[unlikely]] {
        if (C != CV || container->type != QVAL_TYPE_REFERENCE || container->ref->val.type != QVAL_TYPE_OBJECT) VM_BECOME(proceed<fetch_slow<mode>>);
        container = &container->ref->val;
    }
    vorn_object* object = container->obj;
    const qval* found = known_place<place_for::reading>(frame, op, object, op->extended_value);
    if (!found || found->type == QVAL_TYPE_UNDEF) [[unlikely]]
        VM_BECOME(proceed<fetch_slow<mode>>);
    if (may_be_its_own_list<to>(found)) [[unlikely]]
        VM_BECOME(fetch<C, mode>);
    hand_over<to>(outcome, found);
    if constexpr (is_temporary(C))
        if (qval_is_counted(container) && --object->header.refcount == 0) [[unlikely]]
            VM_BECOME(proceed<drop_container>);
    VM_TAIL go_on_behind<to>(frame, op);
}

// --- isset() and empty()

bool isset_slow(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    const bool empty = op->extended_value & VORN_TEST_EMPTY;
    bool outcome = empty;
    property_access access;
    if (access.open(frame, op, op->extended_value)) {
        if (vorn_object* object = access.has_object() ? access.object() : nullptr)
            outcome = (object->handlers->has_property(object, access.name, empty, access.cache) != 0) != empty;
        access.close();
    }
    release_operands(frame, op);
    return outcome;
}

template <kind C> vm_step isset(vorn_execute_data* frame, const vorn_op* op)
{
    const qval* container = container_of<C>(frame, op);
    if ((C != UNUSED && container->type != QVAL_TYPE_OBJECT) || op->extended_value & VORN_TEST_EMPTY) VM_BECOME(answer<isset_slow>);
    const qval* found = known_place<place_for::reading>(frame, op, container->obj, op->extended_value);
    if (!found || found->type == QVAL_TYPE_UNDEF || found->type == QVAL_TYPE_REFERENCE) VM_BECOME(answer<isset_slow>);
    VM_DELIVER(frame, op, op->result_type, found->type != QVAL_TYPE_NULL);
}

// --- =

void assign_slow(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    const vorn_op* data = op + 1;
    property_access access;
    if (access.open(frame, op, op->extended_value)) {
        qval value;
        take_value(&value, frame, data, data->op1_type, data->op1);
        if (!access.has_object()) {
            access.not_an_object(frame, op, false);
            qval_release(&value);
        } else if (!executor_globals.exception) {
            vorn_object* object = access.object();
            qval* slot = access.cache ? known_place<place_for::writing>(object, access.cache, access.name) : nullptr;
            const auto* typed = slot ? static_cast<const vorn_property_info*>(access.cache[2]) : nullptr;
            if (slot && slot->type != QVAL_TYPE_UNDEF && (!typed || typed->type.type_mask & (1u << value.type))) {
                assign(slot, &value, vorn_frame_is_strict(frame), used_result(frame, op));
            } else {
                const qval* stored = object->handlers->write_property(object, access.name, &value, access.cache);
                if (result_is_used(op) && !executor_globals.exception) qval_copy_deref(result(frame, op), stored);
                qval_release(&value);
            }
        } else {
            qval_release(&value);
        }
        access.close();
    } else {
        release(frame, data->op1_type, data->op1);
    }
    release_operands(frame, op);
}

/// Into a known place that holds something to be released, or a reference.
template <kind C, kind D> void replace_property(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    qval value;
    store<D>(&value, read<D>(frame, op + 1, (op + 1)->op1));
    qval* place = known_place<place_for::writing>(frame, op, object_to_change<C>(frame, op), op->extended_value);
    assign(place, &value, vorn_frame_is_strict(frame), used_result(frame, op));
}

template <kind C, kind D> vm_step assign_property(vorn_execute_data* frame, const vorn_op* op)
{
    vorn_object* object = object_to_change<C>(frame, op);
    if (C != UNUSED && !object) [[unlikely]]
        VM_BECOME(proceed<assign_slow, 2>);
    qval* place = known_place<place_for::writing>(frame, op, object, op->extended_value);
    const qval* source = read<D>(frame, op + 1, (op + 1)->op1);
    if (!place || (D == CV && source->type == QVAL_TYPE_UNDEF) || (D != CONST && source->type == QVAL_TYPE_REFERENCE)) [[unlikely]]
        VM_BECOME(proceed<assign_slow, 2>);
    if (auto* typed = static_cast<const vorn_property_info*>(cache_slot(frame, op->extended_value)[2]))
        if (!(typed->type.type_mask & (1u << source->type))) [[unlikely]]
            VM_BECOME(proceed<assign_slow, 2>);
    if (qval_is_counted(place)) {
        // Only what neither dies nor has to be offered to the cycle collector can be let go of here.
        vorn_refcounted* old = place->counted;
        if (place->type == QVAL_TYPE_REFERENCE || old->refcount == 1 || !(old->type_info & (VORN_GC_INFO | VORN_NOT_COLLECTABLE)))
            VM_BECOME(proceed<replace_property<C, D>, 2>);
        old->refcount--;
    } else if (place->type == QVAL_TYPE_UNDEF) {
        if (!place->uninitialised) VM_BECOME(proceed<assign_slow, 2>);
        place->uninitialised = 0;
    }
    qval_copy_value(place, source);
    if constexpr (!is_temporary(D)) qval_hold(place);
    if (result_is_used(op)) qval_copy(result(frame, op), place);
    VM_CONTINUE(frame, op + 2);
}

// --- Fetching a property's cell, for the write that follows

template <int mode> void fetch_cell_slow(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    qval* outcome = result(frame, op);
    property_access access;
    const bool is_open = access.open(frame, op, op->extended_value);
    // Both are held. A destructor that runs here cannot take the cell away any more.
    release_operands(frame, op);
    if (!is_open) return;
    if (access.has_object()) {
        qval* cell = access.cell_for(mode, outcome);
        const uint32_t flags = mode == VORN_ACCESS_WRITE ? op->extended_value & (VORN_PLACE_FOR_REFERENCE | VORN_PLACE_FOR_ELEMENT) : 0;
        const bool needs_type = flags || cell->type == QVAL_TYPE_UNDEF;
        vorn_property_info* typed = needs_type && cell->type != QVAL_TYPE_ERROR && cell != outcome ? access.typed(cell) : nullptr;
        if (cell->type == QVAL_TYPE_ERROR || (typed && !may_fetch_typed(typed, cell, flags))) {
            outcome->type_info = QVAL_TYPE_ERROR;
        } else if (cell != outcome) {
            const bool refuses_null = typed && !flags && !(typed->type.type_mask & VORN_TYPE_MAY_BE_NULL);
            if (cell->type == QVAL_TYPE_UNDEF && !refuses_null) qval_set_null(cell), cell->uninitialised = 0;
            qval_set_indirect(outcome, cell);
        }
        if (access.object()->header.refcount == 1) outlive_container(outcome);
    } else if (mode == VORN_ACCESS_UNSET) {
        if (access.container.type == QVAL_TYPE_UNDEF && op->op1_type == VORN_OPERAND_CV) vorn_warn_undefined_variable(op->op1.var);
        qval_set_null(outcome);
    } else {
        access.not_an_object(frame, op, true);
        outcome->type_info = QVAL_TYPE_ERROR;
    }
    access.close();
}

template <kind C> vm_step fetch_cell(vorn_execute_data* frame, const vorn_op* op)
{
    vorn_object* object = object_to_change<C>(frame, op);
    if (C != UNUSED && !object) [[unlikely]]
        VM_BECOME(proceed<fetch_cell_slow<VORN_ACCESS_WRITE>>);
    qval* slot = known_place<place_for::writing>(frame, op, object, op->extended_value);
    if (!slot || slot->type == QVAL_TYPE_UNDEF) [[unlikely]]
        VM_BECOME(proceed<fetch_cell_slow<VORN_ACCESS_WRITE>>);
    const uint32_t flags = op->extended_value & (VORN_PLACE_FOR_REFERENCE | VORN_PLACE_FOR_ELEMENT);
    if (flags && cache_slot(frame, op->extended_value)[2] && (flags != VORN_PLACE_FOR_ELEMENT || slot->type != QVAL_TYPE_ARRAY))
        VM_BECOME(proceed<fetch_cell_slow<VORN_ACCESS_WRITE>>);
    qval_set_indirect(result(frame, op), slot);
    VM_CONTINUE(frame, op + 1);
}

// --- An argument is fetched for reading or for writing, as the parameter wants it

void refuse_temporary(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    vorn_use_temporary_in_write_context(frame, op);
}

template <kind C, bool constant_name> vm_step fetch_argument(vorn_execute_data* frame, const vorn_op* op)
{
    if (frame->call->This.type_info & VORN_CALL_SEND_ARG_BY_REF) {
        if constexpr (C == CONST || C == TMP)
            VM_BECOME(proceed<refuse_temporary>);
        else if constexpr (constant_name)
            VM_BECOME(fetch_cell<C>);
        else
            VM_BECOME(proceed<fetch_cell_slow<VORN_ACCESS_WRITE>>);
    }
    if constexpr (constant_name && C != CONST)
        VM_BECOME(fetch<C, VORN_ACCESS_READ>);
    else
        VM_BECOME(proceed<fetch_slow<VORN_ACCESS_READ>>);
}

// --- unset()

void unset_property(vorn_execute_data* frame, const vorn_op* op)
{
    begin(frame, op);
    property_access access;
    if (access.open(frame, op, op->extended_value)) {
        if (vorn_object* object = access.has_object() ? access.object() : nullptr)
            object->handlers->unset_property(object, access.name, access.cache);
        else if (access.container.type == QVAL_TYPE_UNDEF && op->op1_type == VORN_OPERAND_CV)
            vorn_warn_undefined_variable(op->op1.var);
        access.close();
    }
    release_operands(frame, op);
}

/// A constant is never an object: such variants take the general way, and share an instance here.
constexpr kind object_kind(kind k) { return k == CONST ? CV : k; }

} // namespace

VM_HANDLERS(VORN_FETCH_OBJ_R, is_value(v.op2),
    v.op1 != CONST && v.op2 == CONST ? fetch<object_kind(v.op1), VORN_ACCESS_READ, v.to> : proceed<fetch_slow<VORN_ACCESS_READ>>)
VM_HANDLERS(VORN_FETCH_OBJ_IS, is_value(v.op2),
    v.op1 != CONST && v.op2 == CONST ? fetch<object_kind(v.op1), VORN_ACCESS_ISSET> : proceed<fetch_slow<VORN_ACCESS_ISSET>>)
VM_HANDLERS(VORN_FETCH_OBJ_FUNC_ARG, is_value(v.op2), fetch_argument<v.op1, v.op2 == CONST>)
VM_HANDLERS(VORN_ISSET_ISEMPTY_PROP_OBJ, is_value(v.op2), (v.op1 == CV || v.op1 == UNUSED) && v.op2 == CONST ? isset<v.op1> : answer<isset_slow>)
VM_HANDLERS(VORN_ASSIGN_OBJ, is_container(v.op1) && is_value(v.op2) && is_value(v.data),
    v.op2 == CONST ? assign_property<v.op1, folded_temporary(v.data)> : proceed<assign_slow, 2>)
VM_HANDLERS(
    VORN_FETCH_OBJ_W, is_container(v.op1) && is_value(v.op2), v.op2 == CONST ? fetch_cell<v.op1> : proceed<fetch_cell_slow<VORN_ACCESS_WRITE>>)
VM_HANDLERS(VORN_FETCH_OBJ_RW, is_container(v.op1) && is_value(v.op2), proceed<fetch_cell_slow<VORN_ACCESS_READ_WRITE>>)
VM_HANDLERS(VORN_FETCH_OBJ_UNSET, is_container(v.op1) && is_value(v.op2), proceed<fetch_cell_slow<VORN_ACCESS_UNSET>>)
VM_HANDLERS(VORN_UNSET_OBJ, is_container(v.op1) && is_value(v.op2), proceed<unset_property>)
