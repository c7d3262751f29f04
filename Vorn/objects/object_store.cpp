/* Objects from their creation to the end of the request.

   The store maps handles to objects. While an object is being freed its entry carries the low bit, so that walks over the store
   skip it; afterwards the entry links the free handles. A destructor can bring its object back to life: then it stays, and the
   destructor never runs again. */
#include "Vorn/objects/store.h"

#include "Vorn/api/call.h"
#include "Vorn/api/classes.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/string.h"
#include "Vorn/compiler/attributes.h"
#include "Vorn/objects/closures.h"
#include "Vorn/objects/exceptions.h"
#include "Vorn/objects/gc.h"
#include "Vorn/objects/generators.h"
#include "Vorn/objects/handlers.h"
#include "Vorn/objects/interfaces.h"
#include "Vorn/objects/properties.h"
#include "Vorn/objects/weakrefs.h"
#include "Vorn/vm/typed.h"

namespace {

constexpr uint32_t type_mask = 0xF;

vorn_object* free_handle_mark(int32_t next) { return reinterpret_cast<vorn_object*>((static_cast<uintptr_t>(next) << 1) | 1); }

/// The typed property of a slot that holds a reference with sources, or null.
vorn_property_info* typed_source(const vorn_object* object, const qval* slot)
{
    if (slot->type != QVAL_TYPE_REFERENCE || !slot->ref->sources || !object->ce->property_slot_table) return nullptr;
    vorn_property_info* info = object->ce->property_slot_table[slot - object->properties_table];
    return info && vorn_type_is_set(info->type) ? info : nullptr;
}

void release_guard(qval* guard)
{
    if (guard->type == QVAL_TYPE_STRING)
        vorn_string_release(guard->str);
    else if (guard->type == QVAL_TYPE_ARRAY)
        vorn_array_destroy(guard->arr);
}

[[gnu::cold]] bool may_destroy(const vorn_object* object, const vorn_function* destructor)
{
    const char* visibility = vorn_visibility_name(destructor->common.fn_flags);
    if (!executor_globals.current_execute_data) {
        vorn_error(E_WARNING, "Call to %s %s::__destruct() from global scope during shutdown ignored", visibility, object->ce->name->val);
        return false;
    }
    vorn_class_entry* scope = vorn_get_executed_scope();
    bool allowed
        = destructor->common.fn_flags & VORN_ACC_PRIVATE ? scope == object->ce : vorn_check_protected(vorn_function_root_class(destructor), scope);
    if (!allowed)
        vorn_throw_error(nullptr, "Call to %s %s::__destruct() from %s%s", visibility, object->ce->name->val, scope ? "scope " : "global scope",
            scope ? scope->name->val : "");
    return allowed;
}

} // namespace

void vorn_object_std_init(vorn_object* object, vorn_class_entry* ce)
{
    object->header.refcount = 1;
    object->header.type_info = QVAL_TYPE_OBJECT;
    object->ce = ce;
    object->properties = nullptr;
    vorn_objects_store_put(object);
    if (ce->ce_flags & VORN_CLASS_USE_GUARDS) qval_set_undef(object->properties_table + ce->default_properties_count);
}

vorn_object* vorn_objects_new(vorn_class_entry* ce)
{
    auto* object = static_cast<vorn_object*>(_emalloc(sizeof(vorn_object) + vorn_object_properties_size(ce)));
    vorn_object_std_init(object, ce);
    object->handlers = &std_object_handlers;
    if (!ce->object_shape) vorn_class_learn_object_shape(ce);
    return object;
}

void vorn_object_std_dtor(vorn_object* object)
{
    // Weak references go first: releasing a property can run a destructor that asks them.
    if (object->header.type_info & VORN_WEAKLY_REFERENCED) vorn_weakrefs_notify(object);

    if (vorn_array* properties = object->properties) {
        object->properties = nullptr;
        if (!vorn_array_is_immutable(properties)) {
            if (--properties->header.refcount)
                vorn_check_possible_root(&properties->header); // a clone that has it too may be held by nothing else
            else if ((properties->header.type_info & type_mask) != QVAL_TYPE_NULL)
                vorn_array_destroy(properties);
        }
    }
    qval* slot = object->properties_table;
    for (qval* end = slot + object->ce->default_properties_count; slot != end; slot++) {
        if (!qval_is_counted(slot)) continue;
        if (vorn_property_info* info = typed_source(object, slot)) vorn_ref_del_type_source(&slot->ref->sources, info);
        qval_release(slot);
    }
    if (object->ce->ce_flags & VORN_CLASS_USE_GUARDS) release_guard(slot);
}

void vorn_objects_destroy_object(vorn_object* object)
{
    vorn_function* destructor = object->ce->destructor;
    if (!destructor || !executor_globals.active) return; // at the request's end no script code runs any more
    if (destructor->common.fn_flags & (VORN_ACC_PRIVATE | VORN_ACC_PROTECTED) && !may_destroy(object, destructor)) return;

    vorn_object_hold(object);
    if (executor_globals.exception == object) vorn_error_noreturn(E_CORE_ERROR, "Attempt to destruct pending exception");
    const vorn_exception_aside pending = vorn_exception_put_aside();
    vorn_call_known_function(destructor, object, object->ce, nullptr, 0, nullptr, nullptr);
    vorn_exception_bring_back(pending);
    vorn_object_release(object);
}

vorn_object* vorn_objects_clone_obj(vorn_object* old_object)
{
    vorn_object* object = vorn_objects_new(old_object->ce);
    for (int32_t i = 0; i < object->ce->default_properties_count; i++) qval_set_undef(object->properties_table + i);
    vorn_objects_clone_members(object, old_object);
    return object;
}

void vorn_objects_clone_members(vorn_object* new_object, vorn_object* old_object)
{
    vorn_class_entry* ce = old_object->ce;
    const qval* source = old_object->properties_table;
    for (int32_t i = 0; i < ce->default_properties_count; i++, source++) {
        // A reference that nothing else holds is not shared: the clone gets its value.
        if (vorn_property_info* info = typed_source(old_object, source); info && source->ref->header.refcount > 1)
            vorn_ref_add_type_source(&source->ref->sources, info); // first: it may lack memory
        qval* slot = new_object->properties_table + i;
        qval old_value = *slot;
        *slot = *source; // with the spare word: uninitialised stays uninitialised
        qval_add_ref(slot);
        qval_release(&old_value);
    }

    vorn_array* properties = old_object->properties;
    if (properties && properties->element_count) {
        bool shareable = ce->default_properties_count == 0 && !ce->clone && old_object->handlers == &std_object_handlers;
        if (shareable && !new_object->properties) {
            new_object->properties = vorn_array_hold(properties);
            return;
        }
        if (!new_object->properties) {
            new_object->properties = _vorn_new_array(properties->element_count);
            vorn_hash_real_init_mixed(new_object->properties);
        } else {
            vorn_hash_extend(new_object->properties, new_object->properties->used + properties->element_count, false);
        }
        new_object->properties->flags |= properties->flags & VORN_ARRAY_HAS_EMPTY_INDIRECT;
        for (vorn_element element : elements(properties)) {
            qval value;
            if (element.val.type == QVAL_TYPE_INDIRECT) {
                qval_set_indirect(&value, new_object->properties_table + (element.val.indirect - old_object->properties_table));
            } else {
                qval_copy_value(&value, &element.val);
                qval_add_ref(&value);
            }
            store_under(new_object->properties, element.h, element.key, &value);
        }
    }
    if (ce->clone) {
        vorn_object_hold(new_object);
        vorn_call_known_function(ce->clone, new_object, ce, nullptr, 0, nullptr, nullptr);
        vorn_object_release(new_object);
    }
}

void vorn_objects_store_init(vorn_objects_store* store, uint32_t size)
{
    store->object_buckets = static_cast<vorn_object**>(_safe_emalloc(size, sizeof(vorn_object*), 0));
    store->object_buckets[0] = nullptr;
    store->top = 1;
    store->size = size;
    store->free_list_head = -1;
}

void vorn_objects_store_destroy(vorn_objects_store* store)
{
    _efree(store->object_buckets);
    store->object_buckets = nullptr;
}

void vorn_objects_store_put(vorn_object* object)
{
    vorn_objects_store* store = &executor_globals.objects_store;
    uint32_t handle;
    if (store->free_list_head != -1 && !(executor_globals.flags & VORN_EXECUTOR_NO_HANDLE_REUSE)) {
        handle = static_cast<uint32_t>(store->free_list_head);
        store->free_list_head = static_cast<int32_t>(reinterpret_cast<uintptr_t>(store->object_buckets[handle]) >> 1);
    } else {
        if (store->top == store->size) {
            store->object_buckets = static_cast<vorn_object**>(_safe_erealloc(store->object_buckets, store->size, 2 * sizeof(vorn_object*), 0));
            store->size *= 2;
        }
        handle = store->top++;
    }
    object->handle = handle;
    store->object_buckets[handle] = object;
}

void vorn_objects_store_del(vorn_object* object)
{
    if ((object->header.type_info & type_mask) == QVAL_TYPE_NULL) return; // it is being torn down already

    if (!(object->header.type_info & VORN_DESTRUCTOR_CALLED)) {
        object->header.type_info |= VORN_DESTRUCTOR_CALLED;
        if (object->ce->destructor || object->handlers->dtor_obj != vorn_objects_destroy_object) {
            object->header.refcount = 1;
            object->handlers->dtor_obj(object);
            if (--object->header.refcount) return;
        }
    }

    uint32_t handle = object->handle;
    vorn_objects_store* store = &executor_globals.objects_store;
    store->object_buckets[handle] = reinterpret_cast<vorn_object*>(reinterpret_cast<uintptr_t>(object) | 1);
    if (!(object->header.type_info & VORN_FREE_CALLED)) {
        object->header.type_info |= VORN_FREE_CALLED;
        object->header.refcount = 1;
        object->handlers->free_obj(object);
    }
    vorn_gc_forget(&object->header);
    const uint32_t shape = object->ce->object_shape;
    if (shape && object->handlers == &std_object_handlers) [[likely]]
        vorn_object_free_plain(object, shape);
    else
        _efree(reinterpret_cast<char*>(object) - object->handlers->offset);
    store->object_buckets[handle] = free_handle_mark(store->free_list_head);
    store->free_list_head = static_cast<int32_t>(handle);
}

void vorn_objects_store_call_destructors(vorn_objects_store* store)
{
    executor_globals.flags |= VORN_EXECUTOR_NO_HANDLE_REUSE;
    // The store grows while destructors run: `top` and the table are read afresh at every step.
    for (uint32_t i = 1; i < store->top; i++) {
        vorn_object* object = store->object_buckets[i];
        if (vorn_object_is_free_handle(object) || object->header.type_info & VORN_DESTRUCTOR_CALLED) continue;
        object->header.type_info |= VORN_DESTRUCTOR_CALLED;
        if (!object->ce->destructor && object->handlers->dtor_obj == vorn_objects_destroy_object) continue;
        vorn_object_hold(object);
        object->handlers->dtor_obj(object);
        object->header.refcount--;
    }
}

void vorn_objects_store_mark_destructed(vorn_objects_store* store)
{
    if (!store->object_buckets) return;
    for (uint32_t i = 1; i < store->top; i++) {
        vorn_object* object = store->object_buckets[i];
        if (!vorn_object_is_free_handle(object)) object->header.type_info |= VORN_DESTRUCTOR_CALLED;
    }
}

namespace {

void free_storage(vorn_objects_store* store, bool fast_shutdown, bool only_generators)
{
    for (uint32_t i = store->top; i-- > 1;) {
        vorn_object* object = store->object_buckets[i];
        if (vorn_object_is_free_handle(object) || object->header.type_info & VORN_FREE_CALLED) continue;
        if (only_generators && object->ce != vorn_ce_generator) continue;
        object->header.type_info |= VORN_FREE_CALLED;
        if (fast_shutdown && object->handlers->free_obj == vorn_object_std_dtor) continue;
        vorn_object_hold(object);
        object->handlers->free_obj(object);
    }
}
} // namespace

void vorn_objects_store_free_object_storage(vorn_objects_store* store, bool fast_shutdown)
{
    // What waits in the middle of a function needs that function, and what it works on, whole.
    if (vorn_generators_exist) free_storage(store, fast_shutdown, true);
    vorn_generators_exist = false;
    free_storage(store, fast_shutdown, false);
}

void vorn_register_default_classes()
{
    vorn_register_interfaces();
    vorn_register_exceptions();
    vorn_register_iterator_wrapper();
    vorn_register_closure_ce();
    vorn_register_generator_ce();
    vorn_register_weakref_ce();
    vorn_register_attribute_ce();
}
