/* The life and the handlers of array objects, what their classes' methods have in common, and ArrayObject itself. */
#include "ext/vix/array_object.h"

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/register.h"
#include "Vorn/base/frame.h"
#include "Vorn/base/operators.h"
#include "Vorn/compiler/op_array.h"
#include "Vorn/objects/properties.h"
#include "Vorn/vm/properties.h"
#include "ext/standard/arrays/compare.h"

using namespace vix;

namespace {

vorn_object_handlers array_handlers, iterator_handlers;

bool is_array_iterator(const vorn_object* object) { return object->handlers == &iterator_handlers; }
bool is_array_object(const vorn_object* object) { return object->handlers == &array_handlers || is_array_iterator(object); }

vorn_array* own_properties(vorn_object* object)
{
    if (!object->properties) rebuild_object_properties(object);
    vorn_separate_object_properties(object);
    return object->properties;
}

/// For looking only: walks mark it to notice circles, so it has to be the same one each time.
vorn_array* table_to_read(array_object* owner)
{
    vorn_object* object = wrapped_object(owner);
    return object ? vorn_std_get_properties(object) : owner->storage.arr;
}

/// Whether self is among the objects by way of which `from` finds its table.
bool leads_to(array_object* from, const array_object* self)
{
    while (from != self && from->flags & array_object::STORAGE_IS_OTHER) from = array_object::from(from->storage.obj);
    return from == self;
}

// --- Creating

/// The built-in class that an object of `ce` works like.
const vorn_class_entry* built_in_class(const vorn_class_entry* ce)
{
    while (ce != vix_ce_ArrayIterator && ce != vix_ce_RecursiveArrayIterator && ce != vix_ce_ArrayObject) ce = ce->parent;
    return ce;
}

void find_overrides(array_object* self, const vorn_class_entry* built_in)
{
    const vorn_class_entry* ce = self->std.ce;
    self->offset_get = overriding_method(ce, built_in, "offsetget");
    self->offset_set = overriding_method(ce, built_in, "offsetset");
    self->offset_exists = overriding_method(ce, built_in, "offsetexists");
    self->offset_unset = overriding_method(ce, built_in, "offsetunset");
    self->count = overriding_method(ce, built_in, "count");
    if (self->std.handlers != &iterator_handlers) return;
    constexpr struct {
        const char* method;
        uint32_t flag;
    } steps[] = {
        { "rewind", array_object::OVERRIDES_REWIND },
        { "valid", array_object::OVERRIDES_VALID },
        { "key", array_object::OVERRIDES_KEY },
        { "current", array_object::OVERRIDES_CURRENT },
        { "next", array_object::OVERRIDES_NEXT },
    };
    for (const auto& step : steps)
        if (overriding_method(ce, built_in, step.method)) self->flags |= step.flag;
}

/// Without a storage.
array_object* create_bare(vorn_class_entry* ce)
{
    const vorn_class_entry* built_in = built_in_class(ce);
    array_object* self = array_object::create(ce, built_in == vix_ce_ArrayObject ? &array_handlers : &iterator_handlers);
    self->position = no_position;
    self->iterator_class = vix_ce_ArrayIterator;
    if (ce != built_in) find_overrides(self, built_in);
    return self;
}

/// The object's own cursor and those of its readers begin anew.
void drop_cursors(array_object* self)
{
    if (self->position != no_position) vorn_hash_iterator_del(self->position);
    self->position = no_position;
    stop_reading(self);
    while (self->readers) stop_reading(self->readers);
}

void free(vorn_object* object)
{
    array_object* self = array_object::from(object);
    drop_cursors(self);
    vorn_object_std_dtor(object);
    qval_clear(&self->storage);
}

vorn_object* clone(vorn_object* object)
{
    array_object* copy = create_from(object->ce, array_object::from(object), source_use::clone);
    vorn_objects_clone_members(&copy->std, object);
    return &copy->std;
}

// --- Elements and properties

qval* read_dimension(vorn_object* object, qval* offset, int mode, qval* buffer)
{
    return read_element(array_object::from(object), offset, mode, buffer);
}
void write_dimension(vorn_object* object, qval* offset, qval* value) { write_element(array_object::from(object), offset, value); }
int has_dimension(vorn_object* object, qval* offset, int check) { return has_element(array_object::from(object), offset, check); }

void unset_dimension(vorn_object* object, qval* offset)
{
    array_object* self = array_object::from(object);
    if (!self->offset_unset) return remove_element(self, offset);
    qval key;
    qval_copy_deref(&key, offset);
    take_truth(call(self->offset_unset, object, &key));
    qval_release(&key);
}

/// Whether a name stands for an element: null when it is the object's own business.
array_object* with_element(vorn_object* object, vorn_string* name, qval* offset)
{
    array_object* self = array_object::from(object);
    if (!(self->flags & array_object::ARRAY_AS_PROPS) || vorn_std_has_property(object, name, VORN_PROPERTY_EXISTS, nullptr)) return nullptr;
    qval_set_string(offset, name);
    return self;
}

qval* read_property(vorn_object* object, vorn_string* name, int mode, void** cache, qval* buffer)
{
    qval offset;
    if (array_object* self = with_element(object, name, &offset)) return read_element(self, &offset, mode, buffer);
    return vorn_std_read_property(object, name, mode, cache, buffer);
}

qval* write_property(vorn_object* object, vorn_string* name, qval* value, void** cache)
{
    qval offset;
    array_object* self = with_element(object, name, &offset);
    if (!self) return vorn_std_write_property(object, name, value, cache);
    write_element(self, &offset, value);
    return value;
}

/// Null: read and write instead, which is also the way where a type must be respected.
qval* get_property_address(vorn_object* object, vorn_string* name, int mode, void** cache)
{
    qval offset;
    array_object* self = with_element(object, name, &offset);
    if (!self) return vorn_std_get_property_ptr_ptr(object, name, mode, cache);
    if (self->offset_get || wrapped_object(owner_of(self))) return nullptr;
    return fetch_element(self, &offset, mode);
}

int has_property(vorn_object* object, vorn_string* name, int check, void** cache)
{
    qval offset;
    if (array_object* self = with_element(object, name, &offset)) return has_element(self, &offset, check);
    return vorn_std_has_property(object, name, check, cache);
}

void unset_property(vorn_object* object, vorn_string* name, void** cache)
{
    qval offset;
    if (with_element(object, name, &offset)) return unset_dimension(object, &offset);
    vorn_std_unset_property(object, name, cache);
}

// --- The object as a whole

int count_elements(vorn_object* object, int64_t* count)
{
    array_object* self = array_object::from(object);
    if (!self->count) {
        *count = count_all(self);
        return 0;
    }
    qval answer = call(self->count, object);
    const bool answered = answer.type != QVAL_TYPE_UNDEF;
    *count = answered ? qval_get_long(&answer) : 0;
    qval_release(&answer);
    return answered ? 0 : -1;
}

vorn_array* get_gc(vorn_object* object, qval** slots, int* count)
{
    gc_view view;
    view.add(&array_object::from(object)->storage);
    return view.finish(object, slots, count);
}

int compare(qval* first, qval* second)
{
    if (first->type != QVAL_TYPE_OBJECT || second->type != QVAL_TYPE_OBJECT || first->obj->handlers->compare != second->obj->handlers->compare)
        return vorn_std_compare_objects(first, second);
    array_object *a = owner_of(array_object::from(first->obj)), *b = owner_of(array_object::from(second->obj));
    // Comparing values runs script code.
    vorn_array *left = vorn_array_hold(table_to_read(a)), *right = vorn_array_hold(table_to_read(b));
    const int order = vorn_compare_symbol_tables(left, right);
    const bool are_own = left == first->obj->properties && right == second->obj->properties;
    vorn_array_release(left);
    vorn_array_release(right);
    return order || are_own ? order : vorn_std_compare_objects(first, second);
}

vorn_array* get_properties_for(vorn_object* object, int purpose)
{
    array_object* self = array_object::from(object);
    if (!(self->flags & array_object::STD_PROP_LIST)) {
        if (purpose == VORN_PROPERTIES_FOR_ARRAY_CAST) return copy_of_table(owner_of(self));
        if (purpose == VORN_PROPERTIES_FOR_VAR_EXPORT || purpose == VORN_PROPERTIES_FOR_JSON) return vorn_array_hold(table_to_read(owner_of(self)));
    }
    return vorn_std_get_properties_for(object, purpose);
}

// --- Sorting

/// The object's table takes the order of a sorted copy. Declared properties stay in their slots.
void order_properties(vorn_object* object, vorn_array* sorted)
{
    vorn_array* table = own_properties(object);
    for (vorn_element bucket : elements(sorted)) {
        const qval* cell = bucket.key ? vorn_hash_find(table, bucket.key) : nullptr;
        if (!cell || cell->type != QVAL_TYPE_INDIRECT) continue;
        qval_release_plain(&bucket.val);
        qval_set_indirect(&bucket.val, cell->indirect);
    }
    for (vorn_element bucket : elements(table)) {
        if (bucket.val.type != QVAL_TYPE_INDIRECT || bucket.val.indirect->type != QVAL_TYPE_UNDEF) continue;
        qval cell;
        qval_set_indirect(&cell, bucket.val.indirect);
        vorn_hash_add(sorted, bucket.key, &cell);
        sorted->flags |= VORN_ARRAY_HAS_EMPTY_INDIRECT;
    }
    object->properties = vorn_array_hold(sorted);
    vorn_array_release(table);
}

/// The functions that the methods hand their work to. The configuration can take those of the same names away from scripts.
vorn_array functions_that_sort;

/// Hands a copy of the table to the function of this name, by reference, and takes it back.
void sort(array_object* self, const char* name, qval* argument, qval* return_value)
{
    auto* function = static_cast<vorn_function*>(vorn_hash_str_find_ptr(&functions_that_sort, name, strlen(name)));
    array_object* owner = owner_of(self);
    vorn_object* object = wrapped_object(owner);
    qval arguments[2];
    if (owner->readers) table_to_change(owner);
    qval_set_array(&arguments[0], object ? vorn_array_dup(table_of(owner)) : copy_of_table(owner)); // properties keep their names
    vorn_reference* reference = make_reference(&arguments[0]);
    if (argument) qval_copy_value(&arguments[1], argument);
    {
        owner->sorting++;
        at_scope_end done([=] { owner->sorting--; });
        vorn_call_known_function(function, nullptr, nullptr, return_value, argument ? 2 : 1, arguments, nullptr);
    }
    if (reference->val.type == QVAL_TYPE_ARRAY) {
        if (object) {
            order_properties(object, vorn_array_separate(&reference->val));
        } else {
            qval sorted;
            qval_copy(&sorted, &reference->val);
            replace(&owner->storage, sorted);
        }
    }
    qval_release(&arguments[0]);
}

template <native::text Function> void sort_by_flags(array_object* self, std::optional<int64_t> flags, qval* return_value)
{
    qval argument;
    qval_set_int(&argument, flags.value_or(0));
    sort(self, Function.characters, &argument, return_value);
}
template <native::text Function> void sort_by_callback(array_object* self, unchecked callback, qval* return_value)
{
    sort(self, Function.characters, callback.value, return_value);
}
template <native::text Function> void sort_naturally(array_object* self, qval* return_value)
{
    sort(self, Function.characters, nullptr, return_value);
}

// --- Methods of all classes

void construct_plain(vorn_execute_data* frame, array_object* self, qval* array, int64_t flags)
{
    const uint32_t given = vorn_frame_num_args(frame);
    if (given) set_storage(self, array, uint32_t(flags) & array_object::SCRIPT_FLAGS, given == 1);
}

bool offset_exists(array_object* self, qval* key) { return contains_element(self, key, VORN_PROPERTY_EXISTS); }

void offset_get(array_object* self, qval* key, qval* return_value)
{
    const qval* cell = fetch_element(self, key, VORN_ACCESS_READ);
    if (cell->type != QVAL_TYPE_ERROR) qval_copy_deref(return_value, cell);
}

void append(array_object* self, qval* value)
{
    if (wrapped_object(owner_of(self)))
        append_element(self, value); // which refuses
    else
        write_element(self, nullptr, value);
}

vorn_array* get_array_copy(array_object* self) { return copy_of_table(owner_of(self)); }

int64_t get_flags(array_object* self) { return self->flags & array_object::SCRIPT_FLAGS; }

vorn_array* get_debug_info(array_object* self)
{
    debug_view view(&self->std);
    if (self->flags & array_object::STORAGE_IS_SELF) return view.properties;
    qval storage;
    qval_copy(&storage, &self->storage);
    view.add(is_array_iterator(&self->std) ? vix_ce_ArrayIterator : vix_ce_ArrayObject, "storage", storage);
    return view.properties;
}

// --- ArrayObject

void construct_with_class(vorn_execute_data* frame, array_object* self, qval* array, int64_t flags, std::optional<vorn_string*> iterator_class)
{
    if (iterator_class) {
        vorn_class_entry* ce = class_argument(*iterator_class, vix_ce_ArrayIterator, 3);
        if (!ce) return;
        self->iterator_class = ce;
    }
    construct_plain(frame, self, array, flags);
}

vorn_object* get_iterator(array_object* self) { return &create_from(self->iterator_class, self, source_use::wrap)->std; }

vorn_array* exchange_array(array_object* self, qval* array)
{
    vorn_array* old = copy_of_table(owner_of(self));
    set_storage(self, array, 0, true);
    return old;
}

void set_iterator_class(array_object* self, vorn_string* name)
{
    if (vorn_class_entry* ce = class_argument(name, vix_ce_ArrayIterator, 1)) self->iterator_class = ce;
}
vorn_string* get_iterator_class(array_object* self) { return vorn_string_hold(self->iterator_class->name); }

// --- The classes

constexpr vorn_function_entry common_methods[] = {
    method<"offsetExists(mixed $key)", offset_exists>,
    method<"offsetGet(mixed $key)", offset_get>,
    method<"offsetSet(mixed $key, mixed $value)", set_element>,
    method<"offsetUnset(mixed $key)", remove_element>,
    method<"append(mixed $value)", append>,
    method<"getArrayCopy()", get_array_copy>,
    method<"count()", count_all>,
    method<"getFlags()", get_flags>,
    method<"setFlags(int $flags)", set_flags>,
    method<"asort(int $flags = SORT_REGULAR)", sort_by_flags<"asort">>,
    method<"ksort(int $flags = SORT_REGULAR)", sort_by_flags<"ksort">>,
    method<"uasort(callable $callback)", sort_by_callback<"uasort">>,
    method<"uksort(callable $callback)", sort_by_callback<"uksort">>,
    method<"natsort()", sort_naturally<"natsort">>,
    method<"natcasesort()", sort_naturally<"natcasesort">>,
    method<"unserialize(string $data)", unserialize>,
    method<"serialize()", serialize>,
    method<"__serialize()", to_stored_array>,
    method<"__unserialize(array $data)", from_stored_array>,
    method<"__debugInfo()", get_debug_info>,
};

constexpr auto object_methods = joined(common_methods,
    {
        method<"__construct(array|object $array = [], int $flags = 0, string $iteratorClass = ArrayIterator::class)", construct_with_class>,
        method<"getIterator()", get_iterator>,
        method<"exchangeArray(array|object $array)", exchange_array>,
        method<"setIteratorClass(string $iteratorClass)", set_iterator_class>,
        method<"getIteratorClass()", get_iterator_class>,
        {},
    });

constexpr auto iterator_methods = joined(common_methods,
    {
        method<"__construct(array|object $array = [], int $flags = 0)", construct_plain>,
        method<"rewind()", rewind>,
        method<"current()", current>,
        method<"key()", key>,
        method<"next()", next>,
        method<"valid()", valid>,
        method<"seek(int $offset)", seek>,
        {},
    });

constexpr vorn_function_entry recursive_methods[] = { method<"hasChildren()", has_children>, method<"getChildren()", get_children>, {} };

constexpr class_constant constants[] = {
    { "STD_PROP_LIST", array_object::STD_PROP_LIST },
    { "ARRAY_AS_PROPS", array_object::ARRAY_AS_PROPS },
    {},
};
constexpr class_constant recursive_constants[] = { { "CHILD_ARRAYS_ONLY", array_object::CHILD_ARRAYS_ONLY }, {} };

constexpr class_description array_object_class = {
    .name = "ArrayObject",
    .interfaces = { &vorn_ce_aggregate, &vorn_ce_arrayaccess, &vorn_ce_serializable, &vorn_ce_countable },
    .methods = object_methods.data(),
    .constants = constants,
    .create_object = create_array_object,
};
constexpr class_description array_iterator_class = {
    .name = "ArrayIterator",
    .interfaces = { &vorn_ce_iterator, &vorn_ce_arrayaccess, &vix_ce_SeekableIterator, &vorn_ce_serializable, &vorn_ce_countable },
    .flags = VORN_CLASS_REUSE_GET_ITERATOR,
    .methods = iterator_methods.data(),
    .constants = constants,
    .create_object = create_array_object,
    .get_iterator = iterate_array,
};
constexpr class_description recursive_class = {
    .name = "RecursiveArrayIterator",
    .parent = &vix_ce_ArrayIterator,
    .interfaces = { &vix_ce_RecursiveIterator },
    .flags = VORN_CLASS_REUSE_GET_ITERATOR,
    .methods = recursive_methods,
    .constants = recursive_constants,
};

} // namespace

// --- The table

vorn_array* vix::table_of(array_object* owner)
{
    vorn_object* object = wrapped_object(owner);
    return object ? own_properties(object) : owner->storage.arr;
}

namespace {

/// Before the first change: the table becomes the owner's, place for place, and its readers get cursors that it keeps up to date.
vorn_array* separate_from_readers(array_object* owner)
{
    vorn_array* table = owner->storage.arr;
    if (vorn_array_is_immutable(table) || table->header.refcount > 1) {
        qval copy;
        qval_set_array(&copy, vorn_array_dup_positions(table));
        replace(&owner->storage, copy);
    }
    while (array_object* reader = owner->readers) {
        reader->position = vorn_hash_iterator_add(owner->storage.arr, reader->place);
        stop_reading(reader);
    }
    return owner->storage.arr;
}
} // namespace

vorn_array* vix::table_to_change(array_object* owner)
{
    if (vorn_object* object = wrapped_object(owner)) return own_properties(object);
    return owner->readers ? separate_from_readers(owner) : vorn_array_separate(&owner->storage);
}

void vix::stop_reading(array_object* self)
{
    if (!self->read_owner) return;
    *self->reader_link = self->next_reader;
    if (self->next_reader) self->next_reader->reader_link = self->reader_link;
    self->read_owner = self->next_reader = nullptr;
}

vorn_array* vix::copy_of_table(array_object* owner)
{
    vorn_array* table = table_of(owner);
    return wrapped_object(owner) ? vorn_proptable_to_symtable(table, true) : vorn_array_hold(table);
}

int64_t vix::count_all(array_object* self)
{
    array_object* owner = owner_of(self);
    const vorn_array* table = table_of(owner);
    if (!wrapped_object(owner)) return table->element_count;
    int64_t count = 0;
    for (vorn_element bucket : elements(table)) count += is_visible(bucket);
    return count;
}

bool vix::set_storage(array_object* self, qval* value, uint32_t flags, bool adopts_flags)
{
    if (!may_change(owner_of(self))) return false;
    qval storage;
    uint32_t link = 0;
    if (value->type == QVAL_TYPE_ARRAY) {
        // The live table of variables is no array to share.
        vorn_array* array = value->arr == &executor_globals.symbol_table ? vorn_array_dup(value->arr) : vorn_array_hold(value->arr);
        qval_set_array(&storage, array);
    } else if (value->type != QVAL_TYPE_OBJECT) {
        throw_exception(vix_ce_InvalidArgumentException, "Passed variable is not an array or object");
        return false;
    } else if (value->obj == &self->std) {
        storage = undefined();
        link = array_object::STORAGE_IS_SELF;
    } else {
        array_object* other = is_array_object(value->obj) ? array_object::from(value->obj) : nullptr;
        // Links must not go round in a circle.
        if (other ? leads_to(other, self) : value->obj->handlers->get_properties != vorn_std_get_properties) {
            vorn_throw_exception_ex(vix_ce_InvalidArgumentException, 0, "Overloaded object of type %s is not compatible with %s",
                value->obj->ce->name->val, self->std.ce->name->val);
            return false;
        }
        if (other) link = array_object::STORAGE_IS_OTHER;
        if (other && adopts_flags) flags = other->flags & array_object::SCRIPT_FLAGS;
        qval_copy(&storage, value);
    }
    self->flags = (self->flags & ~uint32_t{ array_object::STORAGE_IS_SELF | array_object::STORAGE_IS_OTHER }) | link | flags;
    drop_cursors(self);
    replace(&self->storage, storage);
    return true;
}

void vix::set_flags(array_object* self, int64_t flags)
{
    self->flags = (self->flags & ~uint32_t{ array_object::SCRIPT_FLAGS }) | (uint32_t(flags) & array_object::SCRIPT_FLAGS);
}

// --- Objects

vorn_object* vix::create_array_object(vorn_class_entry* ce)
{
    array_object* self = create_bare(ce);
    qval_set_empty_array(&self->storage);
    return &self->std;
}

array_object* vix::create_from(vorn_class_entry* ce, array_object* source, source_use use)
{
    array_object* self = create_bare(ce);
    self->flags |= source->flags & array_object::LASTING_FLAGS;
    self->iterator_class = source->iterator_class;
    const bool copies = use == source_use::clone;
    if (copies && source->flags & array_object::STORAGE_IS_SELF) return self;
    self->flags &= ~uint32_t{ array_object::STORAGE_IS_SELF };
    if (copies && source->std.handlers == &array_handlers) {
        qval_set_array(&self->storage, copy_of_table(owner_of(source)));
    } else {
        vorn_object_hold(&source->std);
        qval_set_object(&self->storage, &source->std);
        self->flags |= array_object::STORAGE_IS_OTHER;
    }
    return self;
}

void vix_forget_array_objects() { vorn_hash_destroy(&functions_that_sort); }

int vix_register_array_objects()
{
    _vorn_hash_init(&functions_that_sort, 12, vorn_function_dtor, true);
    if (vorn_register_functions(nullptr, sort_functions, &functions_that_sort, VORN_MODULE_PERSISTENT) != 0) return -1;
    array_handlers = array_object::standard_handlers();
    array_handlers.free_obj = free;
    array_handlers.clone_obj = clone;
    array_handlers.read_property = read_property;
    array_handlers.write_property = write_property;
    array_handlers.read_dimension = read_dimension;
    array_handlers.write_dimension = write_dimension;
    array_handlers.get_property_ptr_ptr = get_property_address;
    array_handlers.has_property = has_property;
    array_handlers.unset_property = unset_property;
    array_handlers.has_dimension = has_dimension;
    array_handlers.unset_dimension = unset_dimension;
    array_handlers.count_elements = count_elements;
    array_handlers.get_gc = get_gc;
    array_handlers.compare = compare;
    array_handlers.get_properties_for = get_properties_for;
    iterator_handlers = array_handlers;
    vix_ce_ArrayObject = register_class(array_object_class);
    vix_ce_ArrayIterator = register_class(array_iterator_class);
    vix_ce_RecursiveArrayIterator = register_class(recursive_class);
    return 0;
}
