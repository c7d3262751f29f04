/* The elements of array objects: finding, reading, writing, testing and removing them, with the methods that a class overrides or without.

   Those methods, warnings and destructors run script code that can replace the table, so it is looked up again afterwards. */
#include "Vorn/api/classes.h"
#include "Vorn/base/owned.h"
#include "Vorn/objects/properties.h"
#include "Vorn/vm/dimensions.h"
#include "Vorn/vm/properties.h"
#include "Vorn/vm/typed.h"
#include "Vorn/vm/variables.h"
#include "ext/vix/array_object.h"

using namespace vix;

namespace {

/// What an offset says, by the rule that all arrays have: an element's name or index.
class element_key {
public:
    string_ref name; // none: an integer key
    uint64_t index;
    bool usable; // false after throwing

    /// Can run script code.
    element_key(const qval* offset, key_use use)
    {
        const array_key key = normalise_key(offset, use);
        if (key.name) name = string_ref(vorn_string_hold(key.name));
        index = key.index;
        usable = key.usable;
        is_number = !key.name;
    }
    /// Takes the form that keys of the owner's table have: objects keep the names of properties as text, whatever they look like.
    void fit(array_object* owner)
    {
        if (is_number && bool(name) != bool(wrapped_object(owner))) name = string_ref(name ? nullptr : vorn_long_to_str(int64_t(index)));
    }

    qval* find_in(const vorn_array* table) const { return name ? vorn_hash_find(table, name) : vorn_hash_index_find(table, index); }
    qval* store_in(vorn_array* table, qval* value) const
    {
        return name ? vorn_hash_update(table, name, value) : vorn_hash_index_update(table, index, value);
    }
    void warn_of_absence() const
    {
        if (name)
            vorn_error(E_WARNING, "Undefined array key \"%s\"", name->val);
        else
            vorn_error(E_WARNING, "Undefined array key %ld", long(index));
    }

private:
    bool is_number;
};

/// The element's cell; null when there is none, or only a declared property without a value.
qval* find(array_object* owner, const element_key& key)
{
    qval* cell = key.find_in(table_of(owner));
    if (cell) cell = qval_follow_indirect(cell);
    return cell && cell->type != QVAL_TYPE_UNDEF ? cell : nullptr;
}

vorn_property_info* type_of(array_object* owner, qval* cell)
{
    vorn_object* object = wrapped_object(owner);
    return object ? vorn_get_typed_property_info_for_slot(object, cell) : nullptr;
}

/// Into a declared property, whose type may convert the value by running script code. Takes the value over.
void store_property(array_object* owner, const element_key& key, qval* slot, qval* value)
{
    const bool strict = vorn_arguments_are_strict();
    vorn_object_hold(&owner->std);
    const vorn_property_info* type = type_of(owner, slot);
    const bool fits = !type || vorn_verify_property_type(type, value, strict);
    const qval* cell = fits && wrapped_object(owner) ? key.find_in(table_of(owner)) : nullptr;
    if (cell && cell->type == QVAL_TYPE_INDIRECT) {
        cell->indirect->uninitialised = 0;
        assign(cell->indirect, value, strict);
    } else {
        qval_release(value);
    }
    vorn_object_release(&owner->std);
}

/// Takes the value over. Runs destructors, after which the owner need not exist.
void store(array_object* owner, const element_key& key, qval* value)
{
    const vorn_object* object = wrapped_object(owner);
    vorn_array* table = table_to_change(owner);
    qval* cell = key.find_in(table);
    if (cell && cell->type == QVAL_TYPE_INDIRECT) return store_property(owner, key, cell->indirect, value);
    if (cell) return replace(cell, *value);
    if (object && object->ce->ce_flags & VORN_CLASS_NO_DYNAMIC_PROPERTIES) {
        vorn_throw_error(nullptr, "Cannot create dynamic property %s::$%s", object->ce->name->val, key.name->val);
        return qval_release(value);
    }
    key.store_in(table, value);
}

qval* missing(int mode)
{
    return mode == VORN_ACCESS_WRITE || mode == VORN_ACCESS_READ_WRITE ? &executor_globals.error_qval : &executor_globals.null_qval;
}

} // namespace

bool vix::may_change(array_object* owner)
{
    if (owner->sorting) vorn_throw_error(nullptr, "Modification of ArrayObject during sorting is prohibited");
    return !owner->sorting;
}

void vix::share_cell(array_object* owner, qval* cell)
{
    if (cell->type == QVAL_TYPE_REFERENCE) return;
    vorn_property_info* type = type_of(owner, cell);
    vorn_reference* reference = make_reference(cell);
    if (type) vorn_ref_add_type_source(&reference->sources, type);
}

qval* vix::fetch_element(array_object* self, qval* offset, int mode)
{
    const bool adds = mode == VORN_ACCESS_WRITE || mode == VORN_ACCESS_READ_WRITE, writes = adds || mode == VORN_ACCESS_UNSET;
    if (!offset || offset->type == QVAL_TYPE_UNDEF) return &executor_globals.null_qval;
    offset = qval_deref(offset);
    array_object* owner = owner_of(self);
    if (adds && !may_change(owner)) return &executor_globals.error_qval;
    element_key key(offset, key_use::element);
    if (!key.usable) return missing(mode);
    owner = owner_of(self); // whoever handles a warning can exchange it
    key.fit(owner);
    if (writes) table_to_change(owner);
    qval* cell = find(owner, key);
    if (!cell) {
        if (mode == VORN_ACCESS_READ || mode == VORN_ACCESS_READ_WRITE || mode == VORN_ACCESS_ARGUMENT) key.warn_of_absence();
        if (executor_globals.exception) return missing(mode);
        if (!adds) return &executor_globals.null_qval;
        qval nothing;
        qval_set_null(&nothing);
        owner = owner_of(self);
        key.fit(owner);
        store(owner, key, &nothing);
        cell = find(owner, key);
        if (!cell) return &executor_globals.error_qval;
    }
    if (writes) share_cell(owner, cell);
    return cell;
}

qval* vix::read_element(array_object* self, qval* offset, int mode, qval* buffer)
{
    if (mode == VORN_ACCESS_ISSET && (self->offset_get || self->offset_exists) && !has_element(self, offset, VORN_PROPERTY_NOT_NULL))
        return &executor_globals.null_qval;
    if (!self->offset_get) return fetch_element(self, offset, mode);
    qval key = {};
    if (offset)
        qval_copy_deref(&key, offset);
    else
        qval_set_null(&key);
    const qval answer = call(self->offset_get, &self->std, &key);
    qval_copy_value(buffer, &answer);
    qval_release(&key);
    return buffer->type == QVAL_TYPE_UNDEF ? &executor_globals.null_qval : buffer;
}

void vix::set_element(array_object* self, qval* offset, qval* value)
{
    array_object* owner = owner_of(self);
    if (!may_change(owner)) return;
    if (offset) offset = qval_deref(offset);
    if (!offset || offset->type == QVAL_TYPE_NULL) {
        append_element(self, value);
        return;
    }
    qval copy;
    qval_copy_deref(&copy, value);
    element_key key(offset, key_use::element);
    if (!key.usable) return qval_release(&copy);
    owner = owner_of(self);
    key.fit(owner);
    store(owner, key, &copy);
}

bool vix::append_element(array_object* self, qval* value)
{
    array_object* owner = owner_of(self);
    if (!may_change(owner)) return false;
    if (wrapped_object(owner)) {
        vorn_throw_error(nullptr, "Cannot append properties to objects, use %s::offsetSet() instead", self->std.ce->name->val);
        return false;
    }
    qval copy;
    qval_copy_deref(&copy, value);
    if (vorn_array_append(table_to_change(owner), &copy)) return true;
    vorn_throw_error(nullptr, "Cannot add element to the array as the next element is already occupied");
    qval_release(&copy);
    return false;
}

void vix::write_element(array_object* self, qval* offset, qval* value)
{
    if (!self->offset_set) return set_element(self, offset, value);
    qval arguments[2];
    if (offset)
        qval_copy_deref(&arguments[0], offset);
    else
        qval_set_null(&arguments[0]);
    qval_copy(&arguments[1], value);
    qval nothing = call(self->offset_set, &self->std, &arguments[0], &arguments[1]);
    for (qval* cell : { &nothing, &arguments[0], &arguments[1] }) qval_release(cell);
}

bool vix::contains_element(array_object* self, qval* offset, int check)
{
    offset = qval_deref(offset);
    if (offset->type == QVAL_TYPE_NULL) {
        vorn_illegal_offset_in_isset();
        return false;
    }
    element_key key(offset, key_use::isset);
    if (!key.usable) return false;
    array_object* owner = owner_of(self);
    key.fit(owner);
    qval* value = find(owner, key);
    if (!value || check == VORN_PROPERTY_EXISTS) return value;
    value = qval_deref(value);
    return check == VORN_PROPERTY_NOT_EMPTY ? qval_is_true(value) : value->type != QVAL_TYPE_NULL;
}

bool vix::has_element(array_object* self, qval* offset, int check)
{
    if (self->offset_exists) {
        qval key;
        qval_copy_deref(&key, offset);
        const bool exists = take_truth(call(self->offset_exists, &self->std, &key));
        qval_release(&key);
        if (!exists || check != VORN_PROPERTY_NOT_EMPTY) return exists;
    }
    if (!self->offset_get || check != VORN_PROPERTY_NOT_EMPTY) return contains_element(self, offset, check);
    if (!self->offset_exists && !contains_element(self, offset, VORN_PROPERTY_EXISTS)) return false;
    qval buffer = undefined();
    const bool truth = qval_is_true(qval_deref(read_element(self, offset, VORN_ACCESS_READ, &buffer)));
    qval_release(&buffer);
    return truth;
}

void vix::remove_element(array_object* self, qval* offset)
{
    array_object* owner = owner_of(self);
    if (!may_change(owner)) return;
    offset = qval_deref(offset);
    if (offset->type == QVAL_TYPE_NULL) return vorn_illegal_offset_in_unset();
    element_key key(offset, key_use::unset);
    if (!key.usable) return;
    owner = owner_of(self);
    key.fit(owner);
    vorn_array* table = table_to_change(owner);
    qval* cell = key.find_in(table);
    if (!cell || qval_follow_indirect(cell)->type == QVAL_TYPE_UNDEF) return key.warn_of_absence();
    if (cell->type != QVAL_TYPE_INDIRECT) {
        if (key.name)
            vorn_hash_del(table, key.name);
        else
            vorn_hash_index_del(table, key.index);
        return;
    }
    vorn_std_unset_property(wrapped_object(owner), key.name, nullptr);
}
