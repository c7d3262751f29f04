/* VixObjectStorage, a set of objects with data attached to each, and the interfaces of observers.

   An object is found by its handle, or by what the class's getHash() says. That method and destructors run script code that can change the
   storage: so an element's values are held while they are in use. */
#include "ext/vix/object_storage.h"

#include "Vorn/api/argument_errors.h"
#include "Vorn/base/owned.h"
#include "ext/vix/stored_text.h"

using namespace vix;

vorn_object_handlers vix_handler_VixObjectStorage;

namespace {

// --- Elements

void release_element(qval* cell)
{
    auto* element = static_cast<stored_object*>(cell->ptr);
    qval_release(&element->object);
    qval_release(&element->info);
    _efree(element);
}

/// Where an object is, or would be.
class element_key {
public:
    bool usable = true; // false after throwing

    element_key(object_storage* self, vorn_object* object)
        : handle(object->handle)
    {
        if (!self->get_hash) return;
        vorn_object_hold(object);
        held = as_value(object);
        qval hash = call(self->get_hash, &self->std, &held);
        usable = hash.type == QVAL_TYPE_STRING;
        if (usable)
            name = string_ref(hash.str);
        else if (!executor_globals.exception)
            throw_exception(vix_ce_RuntimeException, "Hash needs to be a string");
        if (!usable) qval_release(&hash);
    }
    element_key(const element_key&) = delete;
    ~element_key() { qval_release(&held); }

    stored_object* find_in(const vorn_array* table) const
    {
        return static_cast<stored_object*>(name ? vorn_hash_find_ptr(table, name) : vorn_hash_index_find_ptr(table, handle));
    }
    void store_in(vorn_array* table, stored_object* element) const
    {
        if (name)
            vorn_hash_update_ptr(table, name, element);
        else
            vorn_hash_index_update_ptr(table, handle, element);
    }
    bool remove_from(vorn_array* table) const { return (name ? vorn_hash_del(table, name) : vorn_hash_index_del(table, handle)) == 0; }

private:
    uint64_t handle;
    string_ref name;
    qval held = undefined(); // the object, which getHash() could make the script drop
};

stored_object* find(object_storage* self, vorn_object* object)
{
    const element_key key(self, object);
    return key.usable ? key.find_in(&self->table) : nullptr;
}

stored_object* current_element(object_storage* self)
{
    const qval* cell = vorn_hash_get_current_data_ex(&self->table, &self->table.internal_pointer);
    return cell ? static_cast<stored_object*>(cell->ptr) : nullptr;
}

void rewind(object_storage* self)
{
    vorn_hash_internal_pointer_reset_ex(&self->table, &self->table.internal_pointer);
    self->index = 0;
}

/// Whether it was there.
bool remove(object_storage* self, vorn_object* object)
{
    const element_key key(self, object);
    return key.usable && key.remove_from(&self->table);
}

// --- Methods

/// The objects of ArrayAccess methods, whose parameters have no type in the interface; null after throwing.
vorn_object* object_argument(qval* given)
{
    if (given->type == QVAL_TYPE_OBJECT) return given->obj;
    vorn_wrong_parameter_type_error(1, VORN_EXPECTED_OBJECT, given);
    return nullptr;
}

void offset_set(object_storage* self, qval* object, qval* info)
{
    if (vorn_object* key = object_argument(object)) attach(self, key, info);
}

bool offset_exists(object_storage* self, qval* object)
{
    vorn_object* key = object_argument(object);
    return key && contains(self, key);
}

void offset_unset(object_storage* self, qval* object)
{
    if (vorn_object* key = object_argument(object)) detach(self, key);
}

void offset_get(object_storage* self, qval* object, qval* return_value)
{
    vorn_object* key = object_argument(object);
    if (!key) return;
    if (const stored_object* element = find(self, key))
        qval_copy(return_value, &element->info);
    else if (!executor_globals.exception)
        throw_exception(vix_ce_UnexpectedValueException, "Object not found");
}

int64_t add_all(object_storage* self, vorn_object* other)
{
    for (vorn_element bucket : elements(&object_storage::from(other)->table)) {
        held_element element(bucket);
        attach(self, element.object.obj, &element.info);
    }
    self->index = 0;
    return self->table.element_count;
}

int64_t remove_all(object_storage* self, vorn_object* other)
{
    bool any = false;
    for (vorn_element bucket : elements(&object_storage::from(other)->table)) {
        held_element element(bucket);
        any |= remove(self, element.object.obj);
    }
    if (any) rewind(self);
    return self->table.element_count;
}

int64_t remove_all_except(object_storage* self, vorn_object* other)
{
    bool any = false;
    for (vorn_element bucket : elements(&self->table)) {
        held_element element(bucket);
        if (!contains(object_storage::from(other), element.object.obj) && !executor_globals.exception) any |= remove(self, element.object.obj);
    }
    if (any) rewind(self);
    return self->table.element_count;
}

void get_info(object_storage* self, qval* return_value)
{
    if (const stored_object* element = current_element(self)) qval_copy(return_value, &element->info);
}

void set_info(object_storage* self, qval* info)
{
    stored_object* element = current_element(self);
    if (!element) return;
    qval copy;
    qval_copy_deref(&copy, info);
    replace(&element->info, copy);
}

int64_t count(object_storage* self, std::optional<int64_t>) { return self->table.element_count; }
bool valid(object_storage* self) { return current_element(self); }
void key(object_storage* self, qval* return_value) { qval_set_int(return_value, self->index); }
void current(object_storage* self, qval* return_value)
{
    if (const stored_object* element = current_element(self)) qval_copy(return_value, &element->object);
}
void next(object_storage* self)
{
    if (vorn_hash_move_forward_ex(&self->table, &self->table.internal_pointer) == 0) self->index++;
}

vorn_string* get_hash(vorn_object*, vorn_object* object)
{
    qval value = as_value(object);
    return qel_vix_object_hash(&value);
}

// --- Stored forms

vorn_string* serialize(object_storage* self)
{
    stored_text_writer text;
    text.write("x:");
    text.write(int64_t(self->table.element_count));
    for (vorn_element bucket : elements(&self->table)) {
        held_element element(bucket);
        text.write(&element.object);
        text.write(",");
        text.write(&element.info);
        text.write(";");
    }
    text.write_properties(&self->std);
    return text.finish();
}

/// False when the text is malformed.
bool read(object_storage* self, stored_text_reader& text)
{
    const qval* count = text.skip("x:") ? text.read() : nullptr;
    if (!count || count->type != QVAL_TYPE_LONG) return false;
    text.step_back(); // each element begins with the ";" that ends what is before it
    if (count->lval < 0) return false;
    for (int64_t left = count->lval; left > 0; left--) {
        if (!text.skip(";") || !text.at_one_of("OCr")) return false;
        const qval* object = text.read();
        if (!object || object->type != QVAL_TYPE_OBJECT) return false;
        qval* info = nullptr;
        if (text.skip(",") && !(info = text.read())) return false;
        attach(self, object->obj, info);
        if (executor_globals.exception) return false;
    }
    return text.skip(";") && text.read_properties(&self->std);
}

void unserialize(object_storage* self, vorn_string* data)
{
    if (!data->len) return;
    stored_text_reader text(data);
    if (!read(self, text)) text.refuse();
}

void restore_any(object_storage* self, vorn_array* data) { restore(self, data, nullptr); }

// --- Life and handlers

vorn_object* create(vorn_class_entry* ce)
{
    object_storage* self = object_storage::create(ce, &vix_handler_VixObjectStorage);
    _vorn_hash_init(&self->table, 0, release_element, false);
    if (!instanceof_function(ce, vix_ce_VixObjectStorage)) return &self->std;
    self->get_hash = overriding_method(ce, vix_ce_VixObjectStorage, "gethash");
    for (const char* method : { "offsetget", "offsetset", "offsetexists", "offsetunset", "attach", "detach", "contains" })
        self->overrides_elements |= overriding_method(ce, vix_ce_VixObjectStorage, method) != nullptr;
    return &self->std;
}

void free(vorn_object* object)
{
    vorn_object_std_dtor(object);
    vorn_hash_destroy(&object_storage::from(object)->table);
}

vorn_object* clone(vorn_object* object)
{
    vorn_object* copy = object->ce->create_object(object->ce);
    add_all(object_storage::from(copy), object);
    object_storage::from(copy)->flags = object_storage::from(object)->flags;
    vorn_objects_clone_members(copy, object);
    return copy;
}

int compare_infos(qval* first, qval* second)
{
    return vorn_compare(&static_cast<stored_object*>(first->ptr)->info, &static_cast<stored_object*>(second->ptr)->info);
}

int compare(qval* first, qval* second)
{
    if (first->type != QVAL_TYPE_OBJECT || second->type != QVAL_TYPE_OBJECT || first->obj->handlers->compare != second->obj->handlers->compare)
        return vorn_std_compare_objects(first, second);
    if (first->obj->ce != vix_ce_VixObjectStorage || second->obj->ce != vix_ce_VixObjectStorage) return 1;
    return vorn_hash_compare(&object_storage::from(first->obj)->table, &object_storage::from(second->obj)->table, compare_infos, false) != 0;
}

vorn_array* get_gc(vorn_object* object, qval** slots, int* count)
{
    gc_view view;
    for (vorn_element bucket : elements(&object_storage::from(object)->table)) {
        const auto* element = static_cast<const stored_object*>(bucket.val.ptr);
        view.add(&element->object);
        view.add(&element->info);
    }
    return view.finish(object, slots, count);
}

/// Whether the operators can do without the class's methods, which also report what is wrong with an offset.
bool is_plain(vorn_object* object, const qval* offset)
{
    return offset && offset->type == QVAL_TYPE_OBJECT && !object_storage::from(object)->overrides_elements;
}

qval* read_dimension(vorn_object* object, qval* offset, int mode, qval* buffer)
{
    if (is_plain(object, offset) && (mode == VORN_ACCESS_READ || mode == VORN_ACCESS_ISSET))
        if (stored_object* element = find(object_storage::from(object), offset->obj)) return &element->info;
    return executor_globals.exception ? nullptr : vorn_std_read_dimension(object, offset, mode, buffer);
}

void write_dimension(vorn_object* object, qval* offset, qval* value)
{
    if (is_plain(object, offset))
        attach(object_storage::from(object), offset->obj, value);
    else
        vorn_std_write_dimension(object, offset, value);
}

int has_dimension(vorn_object* object, qval* offset, int check_empty)
{
    if (!is_plain(object, offset)) return vorn_std_has_dimension(object, offset, check_empty);
    stored_object* element = find(object_storage::from(object), offset->obj);
    return element && (!check_empty || qval_is_true(&element->info));
}

// --- The classes

constexpr vorn_function_entry observer_methods[] = { method<"abstract update(VixSubject $subject)">, {} };
constexpr class_description observer = { .name = "VixObserver", .flags = VORN_CLASS_INTERFACE, .methods = observer_methods };

constexpr vorn_function_entry subject_methods[]
    = { method<"abstract attach(VixObserver $observer)">, method<"abstract detach(VixObserver $observer)">, method<"abstract notify()">, {} };
constexpr class_description subject = { .name = "VixSubject", .flags = VORN_CLASS_INTERFACE, .methods = subject_methods };

constexpr vorn_function_entry storage_methods[] = {
    method<"attach(object $object, mixed $info = null)", attach>,
    method<"detach(object $object)", detach>,
    method<"contains(object $object)", contains>,
    method<"addAll(VixObjectStorage $storage)", add_all>,
    method<"removeAll(VixObjectStorage $storage)", remove_all>,
    method<"removeAllExcept(VixObjectStorage $storage)", remove_all_except>,
    method<"getInfo()", get_info>,
    method<"setInfo(mixed $info)", set_info>,
    method<"count(int $mode = COUNT_NORMAL)", count>,
    method<"rewind()", rewind>,
    method<"valid()", valid>,
    method<"key()", key>,
    method<"current()", current>,
    method<"next()", next>,
    method<"unserialize(string $data)", unserialize>,
    method<"serialize()", serialize>,
    method<"offsetExists($object)", offset_exists>,
    method<"offsetGet($object)", offset_get>,
    method<"offsetSet($object, mixed $info = null)", offset_set>,
    method<"offsetUnset($object)", offset_unset>,
    method<"getHash(object $object)", get_hash>,
    method<"__serialize()", store>,
    method<"__unserialize(array $data)", restore_any>,
    method<"__debugInfo()", debug_object_storage>,
    {},
};
constexpr class_description storage_class = {
    .name = "VixObjectStorage",
    .interfaces = { &vorn_ce_countable, &vorn_ce_iterator, &vorn_ce_serializable, &vorn_ce_arrayaccess },
    .methods = storage_methods,
    .create_object = create,
    .get_iterator = own_methods_iterator<object_storage, rewind, valid, current, key, next>::get,
};

} // namespace

vorn_object* vix::create_object_storage(vorn_class_entry* ce) { return create(ce); }

void vix::attach(object_storage* self, vorn_object* object, qval* info)
{
    const element_key key(self, object);
    if (!key.usable) return;
    qval copy = {};
    if (info)
        qval_copy_deref(&copy, info);
    else
        qval_set_null(&copy);
    if (stored_object* element = key.find_in(&self->table)) return replace(&element->info, copy);
    auto* element = static_cast<stored_object*>(_emalloc(sizeof(stored_object)));
    vorn_object_hold(object);
    element->object = as_value(object);
    element->info = copy;
    key.store_in(&self->table, element);
}

vorn_array* vix::store(object_storage* self)
{
    qval all, properties = copy_of_properties(&self->std);
    vorn_array* list = qval_set_new_array(&all, 2 * self->table.element_count);
    for (vorn_element bucket : elements(&self->table)) {
        const auto* element = static_cast<const stored_object*>(bucket.val.ptr);
        for (const qval* source : { &element->object, &element->info }) {
            qval copy;
            qval_copy(&copy, source);
            vorn_hash_next_index_insert(list, &copy);
        }
    }
    return vorn_new_pair(&all, &properties);
}

void vix::restore(object_storage* self, vorn_array* data, const vorn_class_entry* kind)
{
    const stored_parts parts(data);
    const qval *stored = parts.get(0, QVAL_TYPE_ARRAY), *properties = parts.get(1, QVAL_TYPE_ARRAY);
    if (!stored || !properties) return refuse_stored_array();
    if (stored->arr->element_count % 2) return throw_exception(vix_ce_UnexpectedValueException, "Odd number of elements");
    qval* object = nullptr;
    for (auto [h, name, value] : followed_elements(stored->arr)) {
        value = qval_deref(value);
        if (!object) {
            if (value->type != QVAL_TYPE_OBJECT) return throw_exception(vix_ce_UnexpectedValueException, "Non-object key");
            if (kind && !instanceof_function(value->obj->ce, kind)) return refuse_stored_array();
            object = value;
            continue;
        }
        attach(self, object->obj, value);
        object = nullptr;
    }
    object_properties_load(&self->std, properties->arr);
}

void vix::detach(object_storage* self, vorn_object* object)
{
    if (remove(self, object)) rewind(self);
}

bool vix::contains(object_storage* self, vorn_object* object) { return find(self, object); }

vorn_array* vix::debug_object_storage(object_storage* self)
{
    debug_view view(&self->std);
    vorn_array* storage = vorn_new_array(self->table.element_count);
    for (vorn_element bucket : elements(&self->table)) {
        auto* element = static_cast<stored_object*>(bucket.val.ptr);
        qval pair, part;
        qval_set_new_array(&pair, 2);
        qval_copy(&part, &element->object);
        add_assoc_qval(&pair, "obj", &part);
        qval_copy(&part, &element->info);
        add_assoc_qval(&pair, "inf", &part);
        const string_ref id(qel_vix_object_hash(&element->object));
        vorn_hash_update(storage, id, &pair);
    }
    view.add(vix_ce_VixObjectStorage, "storage", storage);
    return view.properties;
}

int vix_register_object_storage()
{
    vix_handler_VixObjectStorage = object_storage::standard_handlers();
    vix_handler_VixObjectStorage.free_obj = free;
    vix_handler_VixObjectStorage.clone_obj = clone;
    vix_handler_VixObjectStorage.compare = compare;
    vix_handler_VixObjectStorage.get_gc = get_gc;
    vix_handler_VixObjectStorage.get_properties_for = properties_or_view<object_storage, debug_object_storage>;
    vix_handler_VixObjectStorage.read_dimension = read_dimension;
    vix_handler_VixObjectStorage.write_dimension = write_dimension;
    vix_handler_VixObjectStorage.has_dimension = has_dimension;
    vix_ce_VixObserver = register_class(observer);
    vix_ce_VixSubject = register_class(subject);
    vix_ce_VixObjectStorage = register_class(storage_class);
    return 0;
}
