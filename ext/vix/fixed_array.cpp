/* VixFixedArray: a block of values with the indices 0 to size - 1.

   Debugging output, casts and serialization see the elements as properties, which are brought up to date when somebody asks for them.
   Destructors of elements run script code that can resize the array: so values leave it before they are released. */
#include "Vorn/api/argument_errors.h"
#include "Vorn/vm/variables.h"
#include "ext/vix/objects.h"

using namespace vix;

namespace {

struct fixed_array : native_state<fixed_array> {
    int64_t size;
    qval* elements; // null while the size is 0
    bool properties_are_stale;
    vorn_function *offset_get, *offset_set, *offset_exists, *offset_unset, *count; // of a class that overrides them
    vorn_object std;

    int64_t value_count() const { return size; }
    qval* value_at(int64_t index) const { return elements + index; }
};

vorn_object_handlers handlers;

// --- Storage

void set_null(qval* from, const qval* to)
{
    for (; from < to; from++) qval_set_null(from);
}

/// For an array without elements.
void allocate(fixed_array* self, int64_t size)
{
    if (!size) return;
    self->elements = static_cast<qval*>(_safe_emalloc(size_t(size), sizeof(qval), 0));
    self->size = size;
    self->properties_are_stale = true;
    set_null(self->elements, self->elements + size);
}

void release_all(fixed_array* self)
{
    qval* elements = self->elements;
    int64_t left = self->size;
    self->elements = nullptr;
    self->size = 0;
    while (left > 0) qval_release(elements + --left);
    if (elements) _efree(elements);
}

void grow(fixed_array* self, int64_t size)
{
    self->elements = static_cast<qval*>(_safe_erealloc(self->elements, size_t(size), sizeof(qval), 0));
    set_null(self->elements + self->size, self->elements + size);
    self->size = size;
}

/// The array has its new size when the values behind that are released.
void shrink(fixed_array* self, int64_t size)
{
    qval* old = self->elements;
    const int64_t old_size = self->size;
    self->elements = static_cast<qval*>(_safe_emalloc(size_t(size), sizeof(qval), 0));
    memcpy(self->elements, old, size_t(size) * sizeof(qval));
    self->size = size;
    for (int64_t index = size; index < old_size; index++) qval_release(old + index);
    _efree(old);
}

/// Null for an index that the array does not have; a null offset is never one.
qval* find(fixed_array* self, qval* offset)
{
    if (!offset) return nullptr;
    const int64_t index = offset->type == QVAL_TYPE_LONG ? offset->lval : vix_offset_convert_to_long(offset);
    return uint64_t(index) < uint64_t(self->size) ? self->elements + index : nullptr;
}

/// Null after throwing.
qval* element(fixed_array* self, qval* offset)
{
    qval* found = find(self, offset);
    if (!found) throw_exception(vix_ce_RuntimeException, "Index invalid or out of range");
    return found;
}

bool is_set(fixed_array* self, qval* offset)
{
    qval* found = find(self, offset);
    return found && qval_deref(found)->type != QVAL_TYPE_NULL;
}

void set_element(fixed_array* self, qval* offset, qval* value)
{
    qval* place = element(self, offset);
    if (!place) return;
    self->properties_are_stale = true;
    qval copy;
    qval_copy_deref(&copy, value);
    replace(place, copy);
}

void unset_element(fixed_array* self, qval* offset)
{
    qval* place = element(self, offset);
    if (!place) return;
    self->properties_are_stale = true;
    qval nothing = {};
    qval_set_null(&nothing);
    replace(place, nothing);
}

// --- Handlers. Methods that a class overrides get the offset as it is, null for none.

qval given_offset(qval* offset)
{
    qval copy = {};
    if (offset)
        qval_copy_deref(&copy, offset);
    else
        qval_set_null(&copy);
    return copy;
}

int has_dimension(vorn_object* object, qval* offset, int check_empty)
{
    fixed_array* self = fixed_array::from(object);
    if (self->offset_exists) {
        qval index = given_offset(offset);
        const bool exists = take_truth(call(self->offset_exists, object, &index));
        qval_release(&index);
        return exists;
    }
    if (!check_empty) return is_set(self, offset);
    qval* found = find(self, offset);
    return found && qval_is_true(qval_deref(found));
}

qval* read_dimension(vorn_object* object, qval* offset, int mode, qval* buffer)
{
    fixed_array* self = fixed_array::from(object);
    if (mode == VORN_ACCESS_ISSET && !has_dimension(object, offset, false)) return &executor_globals.null_qval;
    if (self->offset_get) {
        qval index = given_offset(offset);
        const qval answer = call(self->offset_get, object, &index);
        qval_copy_value(buffer, &answer);
        qval_release(&index);
        return buffer->type == QVAL_TYPE_UNDEF ? &executor_globals.null_qval : buffer;
    }
    qval* found = element(self, offset);
    if (found && mode != VORN_ACCESS_ISSET && mode != VORN_ACCESS_READ) {
        self->properties_are_stale = true;
        make_reference(found);
    }
    return found;
}

void write_dimension(vorn_object* object, qval* offset, qval* value)
{
    fixed_array* self = fixed_array::from(object);
    if (!self->offset_set) return set_element(self, offset, value);
    qval index = given_offset(offset), copy = given_offset(value);
    take_truth(call(self->offset_set, object, &index, &copy));
    qval_release(&copy);
    qval_release(&index);
}

void unset_dimension(vorn_object* object, qval* offset)
{
    fixed_array* self = fixed_array::from(object);
    if (!self->offset_unset) return unset_element(self, offset);
    qval index = given_offset(offset);
    take_truth(call(self->offset_unset, object, &index));
    qval_release(&index);
}

int count_elements(vorn_object* object, int64_t* count)
{
    fixed_array* self = fixed_array::from(object);
    *count = self->count ? take_number(call(self->count, object)) : self->size;
    return 0;
}

vorn_array* get_properties(vorn_object* object)
{
    fixed_array* self = fixed_array::from(object);
    vorn_std_get_properties(object);
    if (!self->properties_are_stale) return object->properties;
    self->properties_are_stale = false;
    vorn_separate_object_properties(object);
    const int64_t present = object->properties->element_count;
    for (int64_t index = 0; index < self->size; index++) {
        qval copy;
        qval_copy_deref(&copy, self->elements + index);
        self->properties_are_stale |= self->elements[index].type == QVAL_TYPE_REFERENCE;
        vorn_hash_index_update(object->properties, uint64_t(index), &copy);
    }
    for (int64_t index = present - 1; index >= self->size; index--) vorn_hash_index_del(object->properties, uint64_t(index));
    return object->properties;
}

vorn_array* get_gc(vorn_object* object, qval** slots, int* count)
{
    fixed_array* self = fixed_array::from(object);
    gc_view view;
    for (int64_t index = 0; index < self->size; index++) view.add(self->elements + index);
    return view.finish(object, slots, count);
}

// --- Life

vorn_object* create(vorn_class_entry* ce)
{
    fixed_array* self = fixed_array::create(ce, &handlers);
    if (ce != vix_ce_VixFixedArray) {
        self->offset_get = overriding_method(ce, vix_ce_VixFixedArray, "offsetget");
        self->offset_set = overriding_method(ce, vix_ce_VixFixedArray, "offsetset");
        self->offset_exists = overriding_method(ce, vix_ce_VixFixedArray, "offsetexists");
        self->offset_unset = overriding_method(ce, vix_ce_VixFixedArray, "offsetunset");
        self->count = overriding_method(ce, vix_ce_VixFixedArray, "count");
    }
    return &self->std;
}

void free(vorn_object* object)
{
    release_all(fixed_array::from(object));
    vorn_object_std_dtor(object);
}

vorn_object* clone(vorn_object* object)
{
    fixed_array *source = fixed_array::from(object), *copy = fixed_array::from(create(object->ce));
    allocate(copy, source->size);
    for (int64_t index = 0; index < source->size; index++) qval_copy_deref(copy->elements + index, source->elements + index);
    vorn_objects_clone_members(&copy->std, object);
    return &copy->std;
}

// --- foreach

struct element_iterator {
    vorn_object_iterator it;
    int64_t position;
    static element_iterator* from(vorn_object_iterator* iterator) { return reinterpret_cast<element_iterator*>(iterator); }
    fixed_array* array() const { return fixed_array::from(it.data.obj); }
};

constexpr vorn_object_iterator_funcs iterator_functions = {
    .dtor = release_iterated,
    .valid =
        [](vorn_object_iterator* iterator) {
            const auto* self = element_iterator::from(iterator);
            return self->position < self->array()->size ? 0 : -1;
        },
    .get_current_data = [](vorn_object_iterator* iterator) -> qval* {
        const auto* self = element_iterator::from(iterator);
        qval index;
        qval_set_int(&index, self->position);
        qval* found = element(self->array(), &index);
        return found ? found : &executor_globals.null_qval;
    },
    .get_current_key = [](vorn_object_iterator* iterator, qval* key) { qval_set_int(key, element_iterator::from(iterator)->position); },
    .move_forward = [](vorn_object_iterator* iterator) { element_iterator::from(iterator)->position++; },
    .rewind = [](vorn_object_iterator* iterator) { element_iterator::from(iterator)->position = 0; },
    .invalidate_current = nullptr,
    .get_gc = iterated_object,
};

vorn_object_iterator* iterate(vorn_class_entry*, qval* object, int by_reference)
{
    return reinterpret_cast<vorn_object_iterator*>(make_iterator<element_iterator>(&iterator_functions, object, by_reference));
}

// --- Methods

/// False after throwing.
bool is_size(int64_t size)
{
    if (size < 0) vorn_argument_value_error(1, "must be greater than or equal to 0");
    return size >= 0;
}

void construct_sized(fixed_array* self, int64_t size)
{
    if (is_size(size) && !self->elements) allocate(self, size);
}

bool names_element(const vorn_element& bucket)
{
    uint64_t index;
    return !bucket.key || vorn_is_numeric_key(bucket.key->val, bucket.key->len, &index);
}

/// Takes over the elements that unserialize() has left among the properties.
void wake_up(fixed_array* self)
{
    if (self->size) return;
    get_properties(&self->std);
    vorn_separate_object_properties(&self->std);
    vorn_array* properties = self->std.properties;
    int64_t count = 0, index = 0;
    for (vorn_element bucket : elements(properties)) count += names_element(bucket);
    allocate(self, count);
    for (uint32_t position = 0; position < properties->used; position++) {
        if (!vorn_hash_is_live(properties, position) || !names_element(element_at(properties, position))) continue;
        qval_copy_deref(self->elements + index++, vorn_hash_value_at(properties, position));
        vorn_hash_del_at(properties, position);
    }
}

int64_t get_size(fixed_array* self) { return self->size; }

bool set_size(fixed_array* self, int64_t size)
{
    if (!is_size(size) || size == self->size) return true;
    self->properties_are_stale = true;
    if (!self->elements)
        allocate(self, size);
    else if (!size)
        release_all(self);
    else if (size > self->size)
        grow(self, size);
    else
        shrink(self, size);
    return true;
}

vorn_array* to_array(fixed_array* self)
{
    if (!self->size) return VORN_EMPTY_ARRAY;
    vorn_array* array = vorn_new_packed_array(uint32_t(self->size));
    for (int64_t index = 0; index < self->size; index++) qval_copy_deref(vorn_packed_next(array), self->elements + index);
    return array;
}

/// The size that has room for all keys; -1 after throwing.
int64_t size_for_keys(const vorn_array* array)
{
    int64_t largest = 0;
    for (vorn_element bucket : elements(array)) {
        const int64_t index = int64_t(bucket.h);
        if (bucket.key || index < 0) {
            throw_exception(vix_ce_InvalidArgumentException, "array must contain only positive integer keys");
            return -1;
        }
        if (index > largest) largest = index;
    }
    if (largest < INT64_MAX) return largest + 1;
    throw_exception(vix_ce_InvalidArgumentException, "integer overflow detected");
    return -1;
}

vorn_object* from_array(vorn_array* array, bool preserve_keys)
{
    const int64_t size = !array->element_count ? 0 : preserve_keys ? size_for_keys(array) : vorn_array_count(array);
    if (size < 0) return nullptr;
    fixed_array* self = fixed_array::from(create(vix_ce_VixFixedArray));
    allocate(self, size);
    int64_t index = 0;
    for (auto [h, key, value] : followed_elements(array)) qval_copy_deref(self->elements + (preserve_keys ? int64_t(h) : index++), value);
    return &self->std;
}

void offset_get(fixed_array* self, qval* index, qval* return_value)
{
    if (const qval* found = element(self, index)) qval_copy_deref(return_value, found);
}

void get_iterator(vorn_object* self, qval* return_value)
{
    qval object = as_value(self);
    vorn_create_internal_iterator_qval(return_value, &object);
}

constexpr vorn_function_entry methods[] = {
    method<"__construct(int $size = 0)", construct_sized>,
    method<"__wakeup()", wake_up>,
    method<"count()", get_size>,
    method<"toArray()", to_array>,
    method<"static fromArray(array $array, bool $preserveKeys = true)", from_array>,
    method<"getSize()", get_size>,
    method<"setSize(int $size)", set_size>,
    method<"offsetExists($index)", is_set>,
    method<"offsetGet($index)", offset_get>,
    method<"offsetSet($index, mixed $value)", set_element>,
    method<"offsetUnset($index)", unset_element>,
    method<"getIterator(): Iterator", get_iterator>,
    {},
};

constexpr class_description fixed_array_class = {
    .name = "VixFixedArray",
    .interfaces = { &vorn_ce_aggregate, &vorn_ce_arrayaccess, &vorn_ce_countable },
    .flags = VORN_CLASS_REUSE_GET_ITERATOR,
    .methods = methods,
    .create_object = create,
    .get_iterator = iterate,
};

} // namespace

int vix_register_fixed_array()
{
    handlers = fixed_array::standard_handlers();
    handlers.free_obj = free;
    handlers.clone_obj = clone;
    handlers.read_dimension = read_dimension;
    handlers.write_dimension = write_dimension;
    handlers.has_dimension = has_dimension;
    handlers.unset_dimension = unset_dimension;
    handlers.get_properties = get_properties;
    handlers.count_elements = count_elements;
    handlers.get_gc = get_gc;
    handlers.compare = compare_values<fixed_array>;
    vix_ce_VixFixedArray = register_class(fixed_array_class);
    return 0;
}
