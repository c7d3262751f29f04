/* What the instructions on properties share with the rest of the machine. */
#pragma once

#include "Vorn/base/frame.h"
#include "Vorn/base/object.h"

VORN_API void vorn_property_read_on_non_object(const qval* container, qval* name);
/* Its wording depends on the instruction; a used result becomes null. */
VORN_API void vorn_throw_non_object_error(const qval* container, qval* name, vorn_execute_data* frame, const vorn_op* op);

/* `op=` on a property of an object that gives no cell: read, compute, write. */
VORN_API void vorn_binary_assign_op_overloaded_property(
    vorn_object* object, vorn_string* name, void** cache, qval* value, vorn_execute_data* frame, const vorn_op* op);
VORN_API void vorn_pre_incdec_overloaded_property(vorn_object* object, vorn_string* name, void** cache, vorn_execute_data* frame, const vorn_op* op);
VORN_API void vorn_post_incdec_overloaded_property(vorn_object* object, vorn_string* name, void** cache, vorn_execute_data* frame, const vorn_op* op);

/* The typed property behind a declared slot, or null. */
VORN_API vorn_property_info* vorn_get_typed_property_info_for_slot(vorn_object* object, qval* slot);

/* 0 and both outputs, or -1 after an error (none for VORN_ACCESS_ISSET). */
VORN_API int vorn_fetch_static_property_address_ex(
    qval** cell, vorn_property_info** property, uint32_t cache_slot, int fetch_type, vorn_execute_data* frame, const vorn_op* op);

VORN_API void vorn_clone_visibility_error(const vorn_function* clone, const vorn_class_entry* scope);

#ifdef __cplusplus
#include "Vorn/base/hash.h"
#include "Vorn/base/opcodes.h"
#include "Vorn/vm/places.h"
#include "Vorn/vm/variables.h"

namespace vm {

/* What an instruction on `$object->name` works on. The container's value and the name are held, because all that follows can run
   script code; close() lets go of them. */
struct property_access {
    qval container; /* references followed; undefined when the variable is */
    vorn_string* name;
    void** cache; /* null unless the name is a constant */

    /* False when the name could not become a string: an exception is pending and nothing is held. */
    bool open(vorn_execute_data* frame, const vorn_op* op, uint32_t cache_offset);
    void close()
    {
        vorn_string_release(name);
        qval_release_plain(&container);
    }
    bool has_object() const { return container.type == QVAL_TYPE_OBJECT; }
    vorn_object* object() const { return container.obj; }
    /* The property when `cell` is one of the object's typed slots. */
    vorn_property_info* typed(qval* cell) const
    {
        if (cache && cache[0] == object()->ce) return (vorn_property_info*)cache[2];
        return vorn_get_typed_property_info_for_slot(object(), cell);
    }
    /* The cell to change in place; null when the object gives none. Can run script code. */
    qval* offered_cell(int mode) const
    {
        const vorn_object_handlers* handlers = object()->handlers;
        return handlers->get_property_ptr_ptr ? handlers->get_property_ptr_ptr(object(), name, mode, cache) : nullptr;
    }
    /* The cell to change in place; `buffer` when the object gave no more than a value; the error cell with an exception pending. */
    qval* cell_for(int mode, qval* buffer) const;
    /* "Attempt to … property", after "Undefined variable" when `reads` is set. */
    void not_an_object(vorn_execute_data* frame, const vorn_op* op, bool reads);
};

/* Whether a typed property may be fetched for writing with these flags of the instruction (VORN_PLACE_FOR_REFERENCE makes it a
   reference that knows the type). False after an error. */
bool may_fetch_typed(vorn_property_info* property, qval* cell, uint32_t flags);

/* The typed static property whose cell the instruction `fetch` has just found; null when it has no type. */
vorn_property_info* typed_static_property(vorn_execute_data* frame, const vorn_op* fetch, const qval* cell);

/* --- The fast way to a declared property */

template <kind C> inline qval* container_of(vorn_execute_data* frame, const vorn_op* op)
{
    if constexpr (C == UNUSED)
        return &frame->This;
    else
        return read<C>(frame, op, op->op1);
}

/* The container of a write: a VAR is good when it leads into some other place, else it has to be released afterwards. */
template <kind C> inline vorn_object* object_to_change(vorn_execute_data* frame, const vorn_op* op)
{
    qval* container = container_of<C>(frame, op);
    if constexpr (C == UNUSED) return container->obj;
    if constexpr (C == VAR) {
        if (container->type != QVAL_TYPE_INDIRECT) return nullptr;
        container = container->indirect;
    }
    if (container->type != QVAL_TYPE_OBJECT) {
        if (container->type != QVAL_TYPE_REFERENCE || container->ref->val.type != QVAL_TYPE_OBJECT) return nullptr;
        container = &container->ref->val;
    }
    if (!container->obj) __builtin_unreachable(); /* null is the answer for "no object" only */
    return container->obj;
}

/* Where the site found the property last time: in its slot, or in the object's own table if nobody shares that. Null: ask the object.
   A declared slot can be undefined. */
enum class place_for { reading, writing };
template <place_for use> inline qval* known_place(vorn_object* object, void** cache, const vorn_string* name)
{
    if (object->ce != cache[0]) [[unlikely]]
        return nullptr;
    const auto place = (intptr_t)cache[1];
    if (place > 0) [[likely]]
        return vorn_property_slot(object, (uint32_t)place);
    const vorn_array* table = object->properties;
    const auto distance = (uint64_t)(-place - 2);
    if (!table || distance >= (uint64_t)table->used * sizeof(vorn_bucket)) return nullptr;
    if (use == place_for::writing && table->header.refcount != 1) return nullptr;
    auto* bucket = (vorn_bucket*)((char*)table->buckets + distance);
    return bucket->key == name && bucket->val.type != QVAL_TYPE_UNDEF ? &bucket->val : nullptr;
}
/* The same for an instruction whose name is a constant. */
template <place_for use> inline qval* known_place(vorn_execute_data* frame, const vorn_op* op, vorn_object* object, uint32_t cache_offset)
{
    return known_place<use>(object, cache_slot(frame, cache_offset), vorn_op_literal(op, op->op2)->str);
}

/* The kinds of container that a write accepts. */
constexpr bool is_container(kind k) { return k == VAR || k == UNUSED || k == CV; }

/* Whether the source of a property's `=&` has to be copied, because a call returned it as a value: a notice says so. */
bool binds_value(vorn_execute_data* frame, const vorn_op* op);
/* `place =& source` for a property, with the instruction's result. */
void bind_property(vorn_execute_data* frame, const vorn_op* op, qval* place, vorn_property_info* typed, bool by_value);

} // namespace vm
#endif
