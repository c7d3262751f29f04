/* Values that must respect the types of properties: checks with conversion, references that typed properties share, and the
   assignments and increments on them.

   A value fits a property unchanged, or after the conversion that the mode of the running code allows. All properties that hold one
   reference must agree on one converted value.
   Trap: conversions, operators and releases run script code. A reference is held meanwhile; a property's object is held by the
   instruction. */
#include "Vorn/vm/typed.h"

#include "Vorn/api/classes.h"
#include "Vorn/api/parse.h"
#include "Vorn/api/properties.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/operators.h"
#include "Vorn/base/owned.h"
#include "Vorn/base/property_names.h"
#include "Vorn/compiler/types.h"
#include "Vorn/vm/execute.h"
#include "Vorn/vm/operands.h"
#include "Vorn/vm/variables.h"

namespace {

// --- The texts name a property three times over: class, name, type.

struct property_text {
    const char* ce;
    const char* name;
    string_ref type;
    explicit property_text(const vorn_property_info* info)
        : ce(info->ce->name->val)
        , type(vorn_type_to_string(info->type))
    {
        const char* class_name;
        size_t length;
        vorn_unmangle_property_name_ex(info->name, &class_name, &name, &length);
    }
};

/// Beyond the range of integers a property that may not be a float stays at the last one.
[[gnu::cold]] int64_t refuse_overflow(const char* holder, const vorn_property_info* info, const vorn_op* op)
{
    const bool down = op->opcode & 1;
    const property_text text(info);
    vorn_type_error("Cannot %s %sproperty %s::$%s of type %s past its %s value", down ? "decrement" : "increment", holder, text.ce, text.name,
        text.type->val, down ? "minimal" : "maximal");
    return down ? INT64_MIN : INT64_MAX;
}

vorn_property_info_list* source_list(uintptr_t sources) { return reinterpret_cast<vorn_property_info_list*>(sources & ~static_cast<uintptr_t>(1)); }

/// The source number `index`, or null behind the last. Read afresh at every step: script code may bind and unbind.
vorn_property_info* source_at(const vorn_reference* reference, uint64_t index)
{
    uintptr_t sources = reference->sources;
    if (!(sources & 1)) return index ? nullptr : reinterpret_cast<vorn_property_info*>(sources);
    return index < source_list(sources)->count ? source_list(sources)->sources[index] : nullptr;
}

vorn_reference* hold(vorn_reference* reference)
{
    reference->header.refcount++;
    return reference;
}
void drop(vorn_reference* reference)
{
    if (--reference->header.refcount == 0) rc_dtor_func(&reference->header);
}

// --- Does a value fit?

vorn_class_entry* resolve_class(const vorn_property_info* info, vorn_type* type)
{
    if (type->type_mask & VORN_TYPE_CLASS_ENTRY) return static_cast<vorn_class_entry*>(type->ptr);
    auto* name = static_cast<vorn_string*>(type->ptr);
    vorn_class_entry* ce;
    if (vorn_string_equals_literal_ci(name, "self"))
        ce = info->ce->ce_flags & VORN_CLASS_TRAIT ? nullptr : info->ce;
    else if (vorn_string_equals_literal_ci(name, "parent"))
        ce = info->ce->parent;
    else
        ce = vorn_lookup_class_ex(name, nullptr, VORN_LOOKUP_NO_AUTOLOAD);
    if (!ce) return nullptr;
    // Later checks compare pointers.
    vorn_string_release(name);
    type->ptr = ce;
    type->type_mask = (type->type_mask & ~static_cast<uint32_t>(VORN_TYPE_CLASS_KINDS)) | VORN_TYPE_CLASS_ENTRY;
    return ce;
}

bool object_fits(vorn_property_info* info, const vorn_class_entry* object_class)
{
    if (!(info->type.type_mask & VORN_TYPE_LIST)) {
        const vorn_class_entry* ce = resolve_class(info, &info->type);
        return ce && instanceof_function(object_class, ce);
    }
    auto* list = static_cast<vorn_type_list*>(info->type.ptr);
    for (uint32_t i = 0; i < list->num_types; i++) {
        const vorn_class_entry* ce = resolve_class(info, &list->types[i]);
        if (ce && instanceof_function(object_class, ce)) return true;
    }
    return false;
}

bool fits_unchanged(const vorn_property_info* property, qval* value)
{
    auto* info = const_cast<vorn_property_info*>(property);
    uint32_t mask = info->type.type_mask;
    if (mask & (1u << value->type)) return true;
    if (value->type == QVAL_TYPE_OBJECT && mask & VORN_TYPE_CLASS_KINDS && object_fits(info, value->obj->ce)) return true;
    return mask & VORN_TYPE_MAY_BE_ITERABLE && vorn_is_iterable(value);
}

/// Could a conversion help, going by the types alone?
bool may_convert(uint32_t mask, const qval* value, bool strict)
{
    if (strict) return mask & VORN_TYPE_MAY_BE_DOUBLE && value->type == QVAL_TYPE_LONG;
    return value->type != QVAL_TYPE_NULL
        && (mask & (VORN_TYPE_MAY_BE_LONG | VORN_TYPE_MAY_BE_DOUBLE | VORN_TYPE_MAY_BE_STRING)
            || (mask & VORN_TYPE_MAY_BE_BOOL) == VORN_TYPE_MAY_BE_BOOL);
}

bool convert(const vorn_property_info* info, qval* value, bool strict)
{
    return vorn_verify_scalar_type_hint(info->type.type_mask, value, strict, false);
}

// --- ++ and -- on a typed place. `verify(qval*)` may convert what it accepts.

template <typename Overflow, typename Verify> void incdec_typed(qval* cell, qval* copy, const vorn_op* op, Overflow overflow, Verify verify)
{
    if (copy) qval_copy(copy, cell);
    bool was_int = cell->type == QVAL_TYPE_LONG;
    qval outcome;
    qval_copy(&outcome, cell);
    if (op->opcode & 1)
        decrement_function(&outcome);
    else
        increment_function(&outcome);

    if (was_int && outcome.type == QVAL_TYPE_DOUBLE) {
        overflow(&outcome);
    } else if (executor_globals.exception || !verify(&outcome)) {
        qval_release(&outcome);
        if (copy) qval_clear(copy);
        return;
    }
    qval_replace(cell, &outcome);
}

} // namespace

// --- Type sources

void vorn_ref_add_type_source(uintptr_t* sources, vorn_property_info* property)
{
    constexpr size_t head = offsetof(vorn_property_info_list, sources);
    if (!*sources) {
        *sources = reinterpret_cast<uintptr_t>(property);
        return;
    }
    vorn_property_info_list* list;
    if (!(*sources & 1)) {
        list = static_cast<vorn_property_info_list*>(_emalloc(head + 4 * sizeof(vorn_property_info*)));
        list->count = 1;
        list->capacity = 4;
        list->sources[0] = reinterpret_cast<vorn_property_info*>(*sources);
    } else {
        list = source_list(*sources);
        if (list->count == list->capacity) {
            const uint64_t capacity = 2 * list->capacity;
            list = static_cast<vorn_property_info_list*>(_erealloc(list, head + capacity * sizeof(vorn_property_info*)));
            list->capacity = capacity;
        }
    }
    list->sources[list->count++] = property;
    *sources = reinterpret_cast<uintptr_t>(list) | 1;
}

void vorn_ref_del_type_source(uintptr_t* sources, const vorn_property_info* property)
{
    if (!(*sources & 1)) {
        *sources = 0;
        return;
    }
    vorn_property_info_list* list = source_list(*sources);
    if (list->count == 1) {
        _efree(list);
        *sources = 0;
        return;
    }
    uint64_t i = 0;
    while (i < list->count && list->sources[i] != property) i++;
    if (i == list->count) return;
    list->sources[i] = list->sources[--list->count]; // the list keeps its size: a smaller block would need memory, too
}

// --- Checks

bool vorn_verify_weak_scalar_type_hint(uint32_t type_mask, qval* value)
{
    const auto replace = [value](auto set, auto scalar) {
        qval converted;
        set(&converted, scalar);
        qval_replace(value, &converted);
        return true;
    };
    int64_t integer;
    double number;
    bool truth;
    if (type_mask & VORN_TYPE_MAY_BE_LONG) {
        if (type_mask & VORN_TYPE_MAY_BE_DOUBLE && value->type == QVAL_TYPE_STRING) {
            const uint8_t kind = is_numeric_str_function(value->str, &integer, &number);
            if (kind) return kind == QVAL_TYPE_LONG ? replace(qval_set_int, integer) : replace(qval_set_double, number);
        } else if (vorn_parse_arg_long_weak(value, &integer)) {
            return replace(qval_set_int, integer);
        }
        if (executor_globals.exception) return false;
    }
    if (type_mask & VORN_TYPE_MAY_BE_DOUBLE && vorn_parse_arg_double_weak(value, &number)) return replace(qval_set_double, number);
    if (type_mask & VORN_TYPE_MAY_BE_STRING) {
        vorn_string* text;
        if (vorn_parse_arg_str_weak(value, &text)) return true; // the cell holds it
        if (executor_globals.exception) return false;
    }
    return (type_mask & VORN_TYPE_MAY_BE_BOOL) == VORN_TYPE_MAY_BE_BOOL && vorn_parse_arg_bool_weak(value, &truth) && replace(qval_set_bool, truth);
}

bool vorn_verify_property_type(const vorn_property_info* property, qval* value, bool strict)
{
    if (fits_unchanged(property, value) || convert(property, value, strict)) [[likely]]
        return true;
    vorn_verify_property_type_error(property, value);
    return false;
}

bool vorn_verify_prop_assignable_by_ref(const vorn_property_info* property, qval* value, bool strict)
{
    if (value->type != QVAL_TYPE_REFERENCE) return vorn_verify_property_type(property, value, strict);
    vorn_reference* reference = value->ref;
    if (!reference->sources) return vorn_verify_property_type(property, &reference->val, strict);
    if (fits_unchanged(property, &reference->val)) return true;

    // What a typed property holds already is never converted for another one's sake.
    if (may_convert(property->type.type_mask, &reference->val, strict)) {
        hold(reference);
        qval copy;
        qval_copy(&copy, &reference->val);
        bool converts = convert(property, &copy, strict);
        const vorn_property_info* source = source_at(reference, 0);
        if (converts && source)
            vorn_throw_ref_type_error_type(source, property, &reference->val);
        else
            vorn_verify_property_type_error(property, &reference->val);
        qval_release(&copy);
        drop(reference);
    } else {
        vorn_verify_property_type_error(property, &reference->val);
    }
    return false;
}

bool vorn_verify_ref_assignable_qval(vorn_reference* reference, qval* value, bool strict)
{
    const vorn_property_info* first = nullptr;
    qval converted;
    qval_set_undef(&converted);
    bool accepted = true;
    for (uint64_t i = 0; accepted; i++) {
        const vorn_property_info* source = source_at(reference, i);
        if (!source) break;
        if (fits_unchanged(source, value)) {
            if (!first) {
                first = source;
            } else if (converted.type != QVAL_TYPE_UNDEF) {
                vorn_throw_conflicting_coercion_error(first, source, value);
                accepted = false;
            }
            continue;
        }
        accepted = false;
        if (source->type.type_mask & VORN_TYPE_MAY_BE_ITERABLE || !may_convert(source->type.type_mask, value, strict)) {
            vorn_throw_ref_type_error_qval(source, value);
            break;
        }
        if (first && converted.type == QVAL_TYPE_UNDEF) {
            vorn_throw_conflicting_coercion_error(first, source, value);
            break;
        }
        qval copy;
        qval_copy(&copy, value);
        if (!convert(source, &copy, strict)) {
            if (!executor_globals.exception) vorn_throw_ref_type_error_qval(source, value);
            qval_release(&copy);
        } else if (!first) {
            first = source;
            converted = copy;
            accepted = true;
        } else {
            accepted = vorn_is_identical(&converted, &copy);
            if (!accepted) vorn_throw_conflicting_coercion_error(first, source, value);
            qval_release(&copy);
        }
    }
    if (accepted && converted.type != QVAL_TYPE_UNDEF)
        qval_replace(value, &converted);
    else
        qval_release(&converted);
    return accepted;
}

bool vorn_verify_ref_array_assignable(vorn_reference* reference)
{
    uint64_t i = 0;
    while (const vorn_property_info* source = source_at(reference, i++)) {
        if (vorn_type_is_set(source->type) && !(source->type.type_mask & (VORN_TYPE_MAY_BE_ARRAY | VORN_TYPE_MAY_BE_ITERABLE))) {
            vorn_throw_auto_init_in_ref_error(source);
            return false;
        }
    }
    return true;
}

// --- Assignment

void vorn_assign_owned_to_typed_ref(vorn_reference* reference, qval* value, bool strict, qval* result)
{
    hold(reference);
    bool accepted = vorn_verify_ref_assignable_qval(reference, value, strict);
    if (result) qval_copy(result, accepted ? value : &reference->val);
    if (accepted)
        qval_replace(&reference->val, value);
    else
        qval_release(value);
    drop(reference);
}

qval* vorn_assign_to_typed_ref(qval* variable, qval* value, uint8_t value_type, bool strict)
{
    vorn_reference* reference = variable->ref;
    qval copy;
    qval_copy_deref(&copy, value);
    vorn_assign_owned_to_typed_ref(reference, &copy, strict, nullptr);
    if (vorn_is_temporary(value_type)) qval_release(value);
    return &reference->val;
}

qval* vorn_assign_to_typed_prop(vorn_property_info* property, qval* slot, qval* value, vorn_execute_data* frame)
{
    qval copy;
    qval_copy_deref(&copy, value);
    bool strict = vorn_frame_is_strict(frame);
    if (!vorn_verify_property_type(property, &copy, strict)) {
        qval_release(&copy);
        return &executor_globals.null_qval;
    }
    slot->uninitialised = 0;
    assign(slot, &copy, strict);
    return qval_deref(slot);
}

// --- ++ and --

void vorn_incdec_typed_ref(vorn_reference* reference, qval* copy, const vorn_op* op, vorn_execute_data* frame)
{
    hold(reference);
    incdec_typed(
        &reference->val, copy, op,
        [=](qval* outcome) {
            uint64_t i = 0;
            while (const vorn_property_info* source = source_at(reference, i++))
                if (!(source->type.type_mask & VORN_TYPE_MAY_BE_DOUBLE))
                    return qval_set_int(outcome, refuse_overflow("a reference held by ", source, op));
        },
        [=](qval* outcome) { return vorn_verify_ref_assignable_qval(reference, outcome, vorn_frame_is_strict(frame)); });
    drop(reference);
}

void vorn_incdec_typed_prop(vorn_property_info* property, qval* slot, qval* copy, const vorn_op* op, vorn_execute_data* frame)
{
    incdec_typed(
        qval_deref(slot), copy, op,
        [=](qval* outcome) {
            if (!(property->type.type_mask & VORN_TYPE_MAY_BE_DOUBLE)) qval_set_int(outcome, vorn_incdec_typed_property_overflow(property, op));
        },
        [=](qval* outcome) { return vorn_verify_property_type(property, outcome, vorn_frame_is_strict(frame)); });
}

namespace {

void incdec(qval* cell, qval* old_value, vorn_property_info* property, vorn_execute_data* frame, const vorn_op* op)
{
    if (cell->type == QVAL_TYPE_REFERENCE) {
        if (cell->ref->sources) return vorn_incdec_typed_ref(cell->ref, old_value, op, frame);
        cell = &cell->ref->val;
    }
    if (property) return vorn_incdec_typed_prop(property, cell, old_value, op, frame);
    if (old_value) qval_copy(old_value, cell);
    if (op->opcode & 1)
        decrement_function(cell);
    else
        increment_function(cell);
}

} // namespace

void vorn_pre_incdec_property_qval(qval* cell, vorn_property_info* property, vorn_execute_data* frame, const vorn_op* op)
{
    incdec(cell, nullptr, property, frame, op);
    if (vm::result_is_used(op)) qval_copy_deref(vm::result(frame, op), cell);
}

void vorn_post_incdec_property_qval(qval* cell, vorn_property_info* property, vorn_execute_data* frame, const vorn_op* op)
{
    incdec(cell, vm::result(frame, op), property, frame, op);
}

// --- Binding by reference

qval* vorn_bind_typed_property_ref(vorn_property_info* property, qval* slot, qval* source, vorn_execute_data* frame)
{
    if (!vorn_verify_prop_assignable_by_ref(property, source, vorn_frame_is_strict(frame))) return &executor_globals.error_qval;
    vorn_reference* reference = make_reference(source);
    const bool was_reference = slot->type == QVAL_TYPE_REFERENCE;
    if (was_reference && slot->ref == reference) return slot;
    vorn_ref_add_type_source(&reference->sources, property); // first: it may lack memory
    if (was_reference) vorn_ref_del_type_source(&slot->ref->sources, property);
    qval old;
    qval_copy_value(&old, slot);
    hold(reference);
    qval_set_reference(slot, reference);
    slot->uninitialised = 0;
    qval_release(&old);
    return slot;
}

// --- Errors

void vorn_verify_property_type_error(const vorn_property_info* property, const qval* value)
{
    if (executor_globals.exception) return;
    const property_text text(property);
    vorn_type_error("Cannot assign %s to property %s::$%s of type %s", vorn_qval_type_name(value), text.ce, text.name, text.type->val);
}

void vorn_throw_ref_type_error_type(const vorn_property_info* source, const vorn_property_info* property, const qval* value)
{
    const property_text held(source), wanted(property);
    vorn_type_error("Reference with value of type %s held by property %s::$%s of type %s is not compatible with property %s::$%s of type %s",
        vorn_qval_type_name(value), held.ce, held.name, held.type->val, wanted.ce, wanted.name, wanted.type->val);
}

void vorn_throw_ref_type_error_qval(const vorn_property_info* property, const qval* value)
{
    const property_text text(property);
    vorn_type_error(
        "Cannot assign %s to reference held by property %s::$%s of type %s", vorn_qval_type_name(value), text.ce, text.name, text.type->val);
}

void vorn_throw_conflicting_coercion_error(const vorn_property_info* first, const vorn_property_info* second, const qval* value)
{
    const property_text one(first), other(second);
    vorn_type_error("Cannot assign %s to reference held by property %s::$%s of type %s and property %s::$%s of type %s, as this would result in an "
                    "inconsistent type conversion",
        vorn_qval_type_name(value), one.ce, one.name, one.type->val, other.ce, other.name, other.type->val);
}

void vorn_throw_auto_init_in_prop_error(const vorn_property_info* property)
{
    const property_text text(property);
    vorn_type_error("Cannot auto-initialize an array inside property %s::$%s of type %s", text.ce, text.name, text.type->val);
}

void vorn_throw_auto_init_in_ref_error(const vorn_property_info* property)
{
    const property_text text(property);
    vorn_type_error("Cannot auto-initialize an array inside a reference held by property %s::$%s of type %s", text.ce, text.name, text.type->val);
}

void vorn_throw_access_uninit_prop_by_ref_error(const vorn_property_info* property)
{
    const property_text text(property);
    vorn_throw_error(nullptr, "Cannot access uninitialized non-nullable property %s::$%s by reference", text.ce, text.name);
}

int64_t vorn_incdec_typed_property_overflow(const vorn_property_info* property, const vorn_op* op) { return refuse_overflow("", property, op); }
