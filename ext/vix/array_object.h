/* ArrayObject, ArrayIterator and RecursiveArrayIterator: an array, or the properties of an object, as an object.

   One record serves them all. The table behind an object is found anew for every operation, because it can lie in another object: follow the
   links to the owner, then ask that. An array may be shared with others, so it is separated before it is written. */
#pragma once

#include "Vorn/base/convert.h"
#include "ext/vix/objects.h"

namespace vix {

struct array_object : native_state<array_object> {
    enum flag : uint32_t {
        STD_PROP_LIST = 1, // listings show the object's own properties
        ARRAY_AS_PROPS = 2, // names that are no properties are elements
        CHILD_ARRAYS_ONLY = 4, // objects have no children
        SCRIPT_FLAGS = 0xFFFF,
        OVERRIDES_REWIND = 0x10000,
        OVERRIDES_VALID = 0x20000,
        OVERRIDES_KEY = 0x40000,
        OVERRIDES_CURRENT = 0x80000,
        OVERRIDES_NEXT = 0x100000,
        STORAGE_IS_SELF = 0x1000000, // the object's own properties
        STORAGE_IS_OTHER = 0x2000000, // the table of another object of these classes
        LASTING_FLAGS = SCRIPT_FLAGS | STORAGE_IS_SELF, // what copies and stored forms carry over
    };

    qval storage; // an array; an object; undefined with STORAGE_IS_SELF
    // The cursor: a hash iterator, which the table keeps up to date. As long as nobody has changed the table since the cursor was set, it is a
    // plain place, and the object one of the owner's readers: so arrays can be walked without making them the object's own.
    uint32_t position; // number of the hash iterator, or no_position
    uint32_t place;
    array_object *read_owner, *next_reader, **reader_link; // null unless it is a reader
    array_object* readers; // of this object's table
    uint32_t flags;
    uint32_t sorting; // calls of sort functions that are running
    vorn_function *offset_get, *offset_set, *offset_exists, *offset_unset, *count; // of a class that overrides them
    vorn_class_entry* iterator_class; // of getIterator()
    vorn_object std;
};
constexpr uint32_t no_position = UINT32_MAX;

/// The object that the table belongs to.
inline array_object* owner_of(array_object* self)
{
    while (self->flags & array_object::STORAGE_IS_OTHER) self = array_object::from(self->storage.obj);
    return self;
}
/// The object whose properties are the elements, or null.
inline vorn_object* wrapped_object(array_object* owner)
{
    if (owner->flags & array_object::STORAGE_IS_SELF) return &owner->std;
    return owner->storage.type == QVAL_TYPE_OBJECT ? owner->storage.obj : nullptr;
}
/// The table, to be read only unless it is an object's.
vorn_array* table_of(array_object* owner);
vorn_array* table_to_change(array_object* owner);
void stop_reading(array_object* self);
/// An array of the elements, which belongs to the caller.
vorn_array* copy_of_table(array_object* owner);
/// Whether an element is shown: not the hidden ones among an object's properties, nor those without a value.
inline bool is_visible(const vorn_element& bucket)
{
    if (bucket.val.type == QVAL_TYPE_INDIRECT && bucket.val.indirect->type == QVAL_TYPE_UNDEF) return false;
    return !bucket.key || !bucket.key->len || bucket.key->val[0];
}
int64_t count_all(array_object* self);
/// False after throwing: nobody may change what is being sorted.
bool may_change(array_object* owner);

enum class source_use { wrap, clone };
vorn_object* create_array_object(vorn_class_entry* ce);
/// A new object over the elements of another one.
array_object* create_from(vorn_class_entry* ce, array_object* source, source_use use);
/// Changes what the object stands for; false after throwing. `adopts_flags`: from another object of these classes, its script flags, too.
bool set_storage(array_object* self, qval* value, uint32_t flags, bool adopts_flags);
/// The part that scripts see.
void set_flags(array_object* self, int64_t flags);

// --- Elements (array_elements.cpp). All of them run script code. Offsets are as written in the script; null appends.

/// As the class's methods have it.
qval* read_element(array_object* self, qval* offset, int mode, qval* buffer);
void write_element(array_object* self, qval* offset, qval* value);
bool has_element(array_object* self, qval* offset, int check);
/// Whatever the class overrides. The result is the element's cell, or one of the executor's two cells for "nothing" and "failed".
qval* fetch_element(array_object* self, qval* offset, int mode);
void set_element(array_object* self, qval* offset, qval* value);
/// False after throwing.
bool append_element(array_object* self, qval* value);
bool contains_element(array_object* self, qval* offset, int check);
void remove_element(array_object* self, qval* offset);
/// Makes a cell of the owner's table a reference, which others may then hold, too.
void share_cell(array_object* owner, qval* cell);

// --- The cursor (array_iterator.cpp)

void rewind(array_object* self);
bool valid(array_object* self);
void current(array_object* self, qval* result);
void key(array_object* self, qval* result);
void next(array_object* self);
void seek(array_object* self, int64_t offset);
bool has_children(array_object* self);
void get_children(array_object* self, qval* result);
vorn_object_iterator* iterate_array(vorn_class_entry* ce, qval* object, int by_reference);

// --- Stored forms (array_serialize.cpp)

vorn_string* serialize(array_object* self);
void unserialize(array_object* self, vorn_string* data);
vorn_array* to_stored_array(array_object* self);
void from_stored_array(array_object* self, vorn_array* data);

} // namespace vix
