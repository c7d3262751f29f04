/* WeakReference and WeakMap.

   The registry (executor_globals.weakrefs) knows for each object who refers to it weakly: one WeakReference, the table of one WeakMap, or
   a table of several such holders, told apart by the low bits of the pointer. Keys are addresses without the bits that are always zero.
   Trap: the values of a map go when their key objects go, and that runs destructors. So all holders forget an object before anything
   is released. */
#include "Vorn/objects/weakrefs.h"

#include "Vorn/api/class_builder.h"
#include "Vorn/api/native_object.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"
#include "Vorn/objects/gc.h"
#include "Vorn/objects/handlers.h"
#include "Vorn/objects/interfaces.h"
#include "Vorn/objects/store.h"
#include "Vorn/vm/variables.h"

vorn_class_entry* vorn_ce_weakref;

namespace {

vorn_object_handlers weak_reference_handlers, weak_map_handlers;

struct weak_reference : native::native_state<weak_reference> {
    vorn_object* referent; // null once it is gone
    vorn_object std;
};

struct weak_map : native::native_state<weak_map> {
    vorn_array table;
    vorn_object std;
};

uint64_t key_of(const void* pointer) { return reinterpret_cast<uintptr_t>(pointer) >> 3; }
vorn_object* object_of(uint64_t key) { return reinterpret_cast<vorn_object*>(key << 3); }

// --- The registry

enum holder_kind : uintptr_t { ONE_REFERENCE = 0, ONE_MAP = 1, SEVERAL = 2, KIND = 3 };

struct holder {
    uintptr_t tagged;
    holder(const void* pointer, holder_kind kind)
        : tagged(reinterpret_cast<uintptr_t>(pointer) | kind)
    {
    }
    explicit holder(const qval* entry)
        : tagged(reinterpret_cast<uintptr_t>(entry->ptr))
    {
    }
    holder_kind kind() const { return holder_kind(tagged & KIND); }
    template <typename T> T* as() const { return reinterpret_cast<T*>(tagged & ~uintptr_t(KIND)); }
    qval cell() const
    {
        qval value;
        qval_set_ptr(&value, reinterpret_cast<void*>(tagged));
        return value;
    }
    void enter(vorn_array* holders) const
    {
        qval value = cell();
        vorn_hash_index_update(holders, tagged, &value);
    }
};

vorn_array& registry() { return executor_globals.weakrefs; }

void enroll(vorn_object* object, holder newcomer)
{
    qval* entry = vorn_hash_index_find(&registry(), key_of(object));
    if (!entry) {
        qval value = newcomer.cell();
        vorn_hash_index_add_new(&registry(), key_of(object), &value);
        object->header.type_info |= VORN_WEAKLY_REFERENCED;
        return;
    }
    holder present(entry);
    if (present.kind() != SEVERAL) {
        vorn_array* holders = vorn_new_table(8, nullptr);
        present.enter(holders);
        present = { holders, SEVERAL };
        qval_set_ptr(entry, reinterpret_cast<void*>(present.tagged));
    }
    newcomer.enter(present.as<vorn_array>());
}

void strike_off(vorn_object* object, holder leaving)
{
    qval* entry = vorn_hash_index_find(&registry(), key_of(object));
    if (!entry) return;
    const holder present(entry);
    if (present.kind() == SEVERAL) {
        auto* holders = present.as<vorn_array>();
        vorn_hash_index_del(holders, leaving.tagged);
        if (holders->element_count) return;
        vorn_array_destroy(holders);
    }
    vorn_hash_index_del(&registry(), key_of(object));
    object->header.type_info &= ~uint32_t(VORN_WEAKLY_REFERENCED);
}

void forget(holder who, vorn_object* object, vorn_array* values)
{
    if (who.kind() == ONE_REFERENCE) {
        who.as<weak_reference>()->referent = nullptr;
        return;
    }
    auto* table = who.as<vorn_array>();
    qval* entry = vorn_hash_index_find(table, key_of(object));
    qval value = *entry;
    qval_set_null(entry);
    vorn_hash_index_del(table, key_of(object));
    vorn_hash_next_index_insert(values, &value);
}

// --- WeakReference

vorn_object* find_reference(vorn_object* object)
{
    if (!(object->header.type_info & VORN_WEAKLY_REFERENCED)) return nullptr;
    const holder present(vorn_hash_index_find(&registry(), key_of(object)));
    if (present.kind() == ONE_REFERENCE) return &present.as<weak_reference>()->std;
    if (present.kind() == SEVERAL)
        for (vorn_element bucket : elements(present.as<vorn_array>()))
            if (holder one(&bucket.val); one.kind() == ONE_REFERENCE) return &one.as<weak_reference>()->std;
    return nullptr;
}

vorn_object* create_reference_object(vorn_class_entry* ce)
{
    auto* reference = static_cast<weak_reference*>(_emalloc(sizeof(weak_reference)));
    reference->referent = nullptr;
    vorn_object_std_init(&reference->std, ce);
    reference->std.handlers = &weak_reference_handlers;
    return &reference->std;
}

vorn_object* create(vorn_object* referent)
{
    if (vorn_object* existing = find_reference(referent)) {
        vorn_object_hold(existing);
        return existing;
    }
    vorn_object* object = create_reference_object(vorn_ce_weakref);
    weak_reference* reference = weak_reference::from(object);
    enroll(referent, { reference, ONE_REFERENCE });
    reference->referent = referent;
    return object;
}

vorn_object* get(weak_reference* self)
{
    if (self->referent) vorn_object_hold(self->referent);
    return self->referent;
}

void refuse_construction(vorn_object*)
{
    vorn_throw_error(nullptr, "Direct instantiation of WeakReference is not allowed, use WeakReference::create instead");
}

void free_reference(vorn_object* object)
{
    weak_reference* reference = weak_reference::from(object);
    vorn_object_std_dtor(object);
    if (reference->referent) strike_off(reference->referent, { reference, ONE_REFERENCE });
    reference->referent = nullptr;
}

// --- WeakMap

vorn_object* create_map(vorn_class_entry* ce)
{
    auto* map = static_cast<weak_map*>(_emalloc(sizeof(weak_map)));
    _vorn_hash_init(&map->table, 0, qval_ptr_dtor, false);
    vorn_object_std_init(&map->std, ce);
    map->std.handlers = &weak_map_handlers;
    return &map->std;
}

void free_map(vorn_object* object)
{
    vorn_array* table = &weak_map::from(object)->table;
    vorn_object_std_dtor(object);
    for (vorn_element bucket : elements(table)) strike_off(object_of(bucket.h), { table, ONE_MAP });
    vorn_hash_destroy(table);
}

vorn_object* clone_map(vorn_object* old_object)
{
    vorn_object* object = create_map(old_object->ce);
    for (vorn_element bucket : elements(&weak_map::from(old_object)->table)) {
        qval value;
        qval_copy_value(&value, &bucket.val);
        qval_add_ref(&value);
        vorn_weakrefs_hash_add(&weak_map::from(object)->table, object_of(bucket.h), &value);
    }
    return object;
}

/// Null after throwing.
vorn_object* key_object(const qval* offset)
{
    if (offset->type == QVAL_TYPE_REFERENCE) offset = &offset->ref->val;
    if (offset->type == QVAL_TYPE_OBJECT) return offset->obj;
    vorn_type_error("WeakMap key must be an object");
    return nullptr;
}

bool refuse_append(const qval* offset)
{
    if (!offset) vorn_throw_error(nullptr, "Cannot append to WeakMap");
    return !offset;
}

qval* read_dimension(vorn_object* object, qval* offset, int mode, qval*)
{
    if (refuse_append(offset)) return nullptr;
    vorn_object* key = key_object(offset);
    if (!key) return nullptr;
    qval* value = vorn_hash_index_find(&weak_map::from(object)->table, key_of(key));
    if (!value) {
        if (mode == VORN_ACCESS_ISSET) return nullptr;
        vorn_throw_error(nullptr, "Object %s#%d not contained in WeakMap", key->ce->name->val, int(key->handle));
        return nullptr;
    }
    if (mode != VORN_ACCESS_READ && mode != VORN_ACCESS_ISSET) make_reference(value);
    return value;
}

void write_dimension(vorn_object* object, qval* offset, qval* given)
{
    if (refuse_append(offset)) return;
    vorn_object* key = key_object(offset);
    if (!key) return;
    qval value;
    qval_copy_deref(&value, given);
    vorn_array* table = &weak_map::from(object)->table;
    if (vorn_hash_index_find(table, key_of(key)))
        vorn_hash_index_update(table, key_of(key), &value);
    else
        vorn_weakrefs_hash_add(table, key, &value);
}

int has_dimension(vorn_object* object, qval* offset, int not_empty)
{
    const vorn_object* key = key_object(offset);
    qval* value = key ? vorn_hash_index_find(&weak_map::from(object)->table, key_of(key)) : nullptr;
    if (!value) return false;
    value = qval_deref(value);
    return not_empty ? qval_is_true(value) : value->type != QVAL_TYPE_NULL;
}

void unset_dimension(vorn_object* object, qval* offset)
{
    if (vorn_object* key = key_object(offset)) vorn_weakrefs_hash_del(&weak_map::from(object)->table, key);
}

int count_elements(vorn_object* object, int64_t* count)
{
    *count = weak_map::from(object)->table.element_count;
    return 0;
}

vorn_array* get_gc(vorn_object* object, qval** slots, int* count)
{
    *slots = nullptr;
    *count = 0;
    return &weak_map::from(object)->table;
}

vorn_array* get_debug_info(vorn_object* object, int* is_temp)
{
    *is_temp = 1;
    const vorn_array* table = &weak_map::from(object)->table;
    vorn_array* list = vorn_new_array(table->element_count);
    for (vorn_element bucket : elements(table)) {
        qval pair, part;
        qval_set_new_array(&pair, 2);
        qval_set_object(&part, object_of(bucket.h));
        qval_hold(&part);
        add_assoc_qval(&pair, "key", &part);
        qval_copy(&part, &bucket.val);
        add_assoc_qval(&pair, "value", &part);
        vorn_hash_next_index_insert(list, &pair);
    }
    return list;
}

// --- The methods of ArrayAccess and Countable do what the operators do

void offset_get(vorn_object* self, qval* object, qval* return_value)
{
    if (const qval* value = read_dimension(self, object, VORN_ACCESS_READ, nullptr)) qval_copy_deref(return_value, value);
}
void offset_set(vorn_object* self, qval* object, qval* value)
{
    const bool is_null = qval_deref(object)->type == QVAL_TYPE_NULL;
    write_dimension(self, is_null ? nullptr : object, value);
}
bool offset_exists(vorn_object* self, qval* object) { return has_dimension(self, object, false); }
int64_t count(weak_map* self) { return self->table.element_count; }
void get_iterator(vorn_object* self, qval* return_value)
{
    qval object = native::as_value(self);
    vorn_create_internal_iterator_qval(return_value, &object);
}

// --- Iteration. Entries can vanish at any moment, so the position is one that the table keeps up to date.

struct map_iterator {
    vorn_object_iterator it;
    uint32_t position;
    uint64_t shown; // key of the entry at which somebody last looked: when it goes, the position moves on by itself

    vorn_array* table() const { return &weak_map::from(it.data.obj)->table; }
    uint32_t* current() const { return &executor_globals.hash_iterators[position].position; }
    /// Null behind the end. The keys are addresses: a map is always hashed.
    vorn_bucket* bucket() const
    {
        vorn_array* map = table();
        uint32_t at = vorn_hash_iterator_pos(position, map);
        while (at < map->used && map->buckets[at].val.type == QVAL_TYPE_UNDEF) at++;
        *current() = at;
        return at < map->used ? map->buckets + at : nullptr;
    }
    vorn_bucket* show()
    {
        vorn_bucket* entry = bucket();
        shown = entry ? entry->h : 0;
        return entry;
    }
    static map_iterator* from(vorn_object_iterator* iterator) { return reinterpret_cast<map_iterator*>(iterator); }
};

constexpr vorn_object_iterator_funcs map_iterator_funcs = {
    .dtor =
        [](vorn_object_iterator* iterator) {
            vorn_hash_iterator_del(map_iterator::from(iterator)->position);
            qval_release(&iterator->data);
        },
    .valid = [](vorn_object_iterator* iterator) { return map_iterator::from(iterator)->show() ? 0 : -1; },
    .get_current_data = [](vorn_object_iterator* iterator) -> qval* {
        vorn_bucket* bucket = map_iterator::from(iterator)->show();
        return bucket ? &bucket->val : nullptr;
    },
    .get_current_key =
        [](vorn_object_iterator* iterator, qval* key) {
            qval_set_null(key);
            if (const vorn_bucket* bucket = map_iterator::from(iterator)->show()) {
                qval_set_object(key, object_of(bucket->h));
                qval_hold(key);
            }
        },
    .move_forward =
        [](vorn_object_iterator* iterator) {
            auto* self = map_iterator::from(iterator);
            const vorn_bucket* entry = self->bucket();
            if (entry && entry->h == self->shown) ++*self->current();
            self->show();
        },
    .rewind =
        [](vorn_object_iterator* iterator) {
            auto* self = map_iterator::from(iterator);
            self->bucket();
            *self->current() = vorn_hash_first_position(self->table());
            self->show();
        },
    .invalidate_current = nullptr,
    .get_gc = native::iterated_object,
};

vorn_object_iterator* iterate(vorn_class_entry*, qval* object, int)
{
    auto* iterator = native::make_iterator<map_iterator>(&map_iterator_funcs, object, false);
    iterator->position = vorn_hash_iterator_add(iterator->table(), vorn_hash_first_position(iterator->table()));
    iterator->show();
    return &iterator->it;
}

// --- Classes

constexpr vorn_function_entry weak_reference_methods[] = {
    method<"__construct()", refuse_construction>,
    method<"static create(object $object): WeakReference", create>,
    method<"get(): ?object", get>,
    {},
};
constexpr class_description weak_reference_class = {
    .name = "WeakReference",
    .flags = VORN_CLASS_FINAL | VORN_CLASS_NO_DYNAMIC_PROPERTIES,
    .methods = weak_reference_methods,
    .create_object = create_reference_object,
    .serialize = vorn_class_serialize_deny,
    .unserialize = vorn_class_unserialize_deny,
};

constexpr vorn_function_entry weak_map_methods[] = {
    method<"offsetGet($object): mixed", offset_get>,
    method<"offsetSet($object, mixed $value): void", offset_set>,
    method<"offsetExists($object): bool", offset_exists>,
    method<"offsetUnset($object): void", unset_dimension>,
    method<"count(): int", count>,
    method<"getIterator(): Iterator", get_iterator>,
    {},
};
constexpr class_description weak_map_class = {
    .name = "WeakMap",
    .interfaces = { &vorn_ce_arrayaccess, &vorn_ce_countable, &vorn_ce_aggregate },
    .flags = VORN_CLASS_FINAL | VORN_CLASS_NO_DYNAMIC_PROPERTIES,
    .methods = weak_map_methods,
    .create_object = create_map,
    .get_iterator = iterate,
    .serialize = vorn_class_serialize_deny,
    .unserialize = vorn_class_unserialize_deny,
};

} // namespace

void vorn_weakrefs_init() { _vorn_hash_init(&registry(), 8, nullptr, false); }

void vorn_weakrefs_shutdown()
{
    while (registry().element_count) {
        const vorn_bucket* bucket = registry().buckets;
        while (bucket->val.type == QVAL_TYPE_UNDEF) bucket++;
        vorn_weakrefs_notify(object_of(bucket->h));
    }
    vorn_hash_destroy(&registry());
}

void vorn_weakrefs_detach(vorn_object* object, vorn_array* values)
{
    const qval* entry = vorn_hash_index_find(&registry(), key_of(object));
    if (!entry) return;
    const holder present(entry);
    if (present.kind() != ONE_REFERENCE) // its maps give up their values only when there is room for them
        vorn_hash_extend(values, values->used + (present.kind() == SEVERAL ? present.as<vorn_array>()->element_count : 1), true);
    object->header.type_info &= ~uint32_t(VORN_WEAKLY_REFERENCED);
    vorn_hash_index_del(&registry(), key_of(object));
    if (present.kind() != SEVERAL) return forget(present, object, values);
    auto* holders = present.as<vorn_array>();
    for (vorn_element bucket : elements(holders)) forget(holder(&bucket.val), object, values);
    vorn_array_destroy(holders);
}

void vorn_weakrefs_notify(vorn_object* object)
{
    vorn_array values;
    _vorn_hash_init(&values, 0, qval_ptr_dtor, false);
    vorn_weakrefs_detach(object, &values);
    vorn_hash_destroy(&values);
}

qval* vorn_weakrefs_hash_add(vorn_array* table, vorn_object* key, qval* value)
{
    qval* stored = vorn_hash_index_add(table, key_of(key), value);
    if (!stored) return nullptr;
    on_bailout undo([=] {
        qval_set_null(stored);
        vorn_hash_index_del(table, key_of(key));
    });
    enroll(key, { table, ONE_MAP });
    return stored;
}

int vorn_weakrefs_hash_del(vorn_array* table, vorn_object* key)
{
    if (!vorn_hash_index_find(table, key_of(key))) return -1;
    strike_off(key, { table, ONE_MAP });
    return vorn_hash_index_del(table, key_of(key));
}

void vorn_register_weakref_ce()
{
    weak_reference_handlers = weak_reference::standard_handlers();
    weak_reference_handlers.free_obj = free_reference;
    weak_reference_handlers.clone_obj = nullptr;
    weak_reference_handlers.compare = vorn_compare_object_identity;
    vorn_ce_weakref = register_class(weak_reference_class);

    weak_map_handlers = weak_map::standard_handlers();
    weak_map_handlers.free_obj = free_map;
    weak_map_handlers.clone_obj = clone_map;
    weak_map_handlers.compare = vorn_compare_object_identity;
    weak_map_handlers.read_dimension = read_dimension;
    weak_map_handlers.write_dimension = write_dimension;
    weak_map_handlers.has_dimension = has_dimension;
    weak_map_handlers.unset_dimension = unset_dimension;
    weak_map_handlers.count_elements = count_elements;
    weak_map_handlers.get_debug_info = get_debug_info;
    weak_map_handlers.get_gc = get_gc;
    register_class(weak_map_class);
}
