/* How array objects are stored: as an array, and in the older form of a text, "x:", the flags, the storage, ";m:" and the properties. */
#include "Vorn/api/classes.h"
#include "ext/vix/array_object.h"
#include "ext/vix/stored_text.h"

using namespace vix;

namespace {

/// The object stands for its own properties.
void wrap_self(array_object* self)
{
    qval object = as_value(&self->std);
    set_storage(self, &object, 0, false);
}

/// False when the text is malformed, or after throwing.
bool read(array_object* self, stored_text_reader& text)
{
    qval* flags = text.skip("x:") ? text.read() : nullptr;
    if (!flags || flags->type != QVAL_TYPE_LONG) return false;
    if (flags->lval & array_object::STORAGE_IS_SELF) {
        wrap_self(self);
    } else {
        if (!text.at_one_of("aOCr")) return false;
        qval* storage = text.read();
        if (!storage || (storage->type != QVAL_TYPE_ARRAY && storage->type != QVAL_TYPE_OBJECT)) return false;
        if (!set_storage(self, storage, 0, true) || !text.skip(";")) return false;
    }
    set_flags(self, flags->lval);
    return text.read_properties(&self->std);
}

bool restore_iterator_class(array_object* self, vorn_string* name)
{
    vorn_class_entry* ce = vorn_lookup_class(name);
    if (ce && instanceof_function(ce, vix_ce_ArrayIterator)) {
        self->iterator_class = ce;
        return true;
    }
    if (!executor_globals.exception)
        vorn_throw_exception_ex(vix_ce_UnexpectedValueException, 0, "Cannot deserialize ArrayObject with iterator class '%s'; %s", name->val,
            ce ? "this class does not implement the Iterator interface" : "no such class exists");
    return false;
}

} // namespace

vorn_string* vix::serialize(array_object* self)
{
    stored_text_writer text;
    text.write("x:");
    text.write(int64_t(self->flags & array_object::LASTING_FLAGS));
    if (!(self->flags & array_object::STORAGE_IS_SELF)) {
        text.write(&self->storage);
        text.write(";");
    }
    text.write_properties(&self->std);
    return text.finish();
}

void vix::unserialize(array_object* self, vorn_string* data)
{
    if (!data->len || !may_change(owner_of(self))) return;
    stored_text_reader text(data);
    if (!read(self, text)) text.refuse();
}

vorn_array* vix::to_stored_array(array_object* self)
{
    qval parts, part;
    qval_set_new_array(&parts, 4);
    add_next_index_long(&parts, self->flags & array_object::LASTING_FLAGS);
    if (self->flags & array_object::STORAGE_IS_SELF)
        qval_set_null(&part);
    else
        qval_copy(&part, &self->storage);
    vorn_hash_next_index_insert(parts.arr, &part);
    part = copy_of_properties(&self->std);
    vorn_hash_next_index_insert(parts.arr, &part);
    if (self->iterator_class == vix_ce_ArrayIterator)
        add_next_index_null(&parts);
    else
        add_next_index_str(&parts, vorn_string_hold(self->iterator_class->name));
    return parts.arr;
}

void vix::from_stored_array(array_object* self, vorn_array* data)
{
    stored_parts parts(data);
    const qval *flags = parts.get(0, QVAL_TYPE_LONG), *properties = parts.get(2, QVAL_TYPE_ARRAY), *class_name = parts.get(3, QVAL_TYPE_STRING);
    if (!flags || parts[1].type == QVAL_TYPE_UNDEF || !properties || (!class_name && parts[3].type > QVAL_TYPE_NULL)) return refuse_stored_array();
    if (flags->lval & array_object::STORAGE_IS_SELF)
        wrap_self(self);
    else if (!set_storage(self, &parts[1], 0, true))
        return;
    set_flags(self, flags->lval);
    object_properties_load(&self->std, properties->arr);
    if (class_name && !executor_globals.exception) restore_iterator_class(self, class_name->str);
}
