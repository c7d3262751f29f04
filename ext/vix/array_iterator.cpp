/* The cursor of array objects, and iteration over them. Over an object's properties it passes over what is hidden or has no value. */
#include <algorithm>

#include "Vorn/base/executor_globals.h"
#include "ext/vix/array_object.h"

using namespace vix;

namespace {

/// The owner's table with the place where the object stands in it.
struct cursor {
    array_object* owner;
    vorn_array* table;
    uint32_t* position;

    explicit cursor(array_object* self)
        : owner(owner_of(self))
        , table(table_of(owner))
    {
        position = self->read_owner == owner ? &self->place : find(self);
        settle();
    }
    /// Goes on to the next element that is there, if need be.
    void settle()
    {
        const bool hides = wrapped_object(owner);
        while (*position < table->used) {
            if (vorn_hash_is_live(table, *position) && (!hides || is_visible(element_at(table, *position)))) return;
            ++*position;
        }
    }
    bool advance()
    {
        if (*position < table->used) ++*position;
        settle();
        return is_valid();
    }
    bool is_valid() const { return *position < table->used; }
    qval* value() const { return is_valid() ? qval_follow_indirect(vorn_hash_value_at(table, *position)) : nullptr; }

private:
    uint32_t* find(array_object* self)
    {
        const bool has_moved = self->position != no_position && executor_globals.hash_iterators[self->position].table != table;
        if (has_moved && vorn_array_is_immutable(table)) { // an array of somebody else
            vorn_hash_iterator_del(self->position);
            self->position = no_position;
        }
        if (self->position != no_position) {
            if (has_moved) vorn_hash_iterator_pos(self->position, table);
        } else if (wrapped_object(owner)) {
            self->position = vorn_hash_iterator_add(table, vorn_hash_first_position(table));
        } else {
            read(self);
            return &self->place;
        }
        return &executor_globals.hash_iterators[self->position].position;
    }
    /// From the start of a table that nobody has changed so far.
    void read(array_object* self)
    {
        stop_reading(self);
        self->place = vorn_hash_first_position(table);
        self->read_owner = owner;
        self->next_reader = owner->readers;
        self->reader_link = &owner->readers;
        if (owner->readers) owner->readers->reader_link = &self->next_reader;
        owner->readers = self;
    }
};

// --- foreach. Steps that the class overrides are asked of the object, through the engine's own iterator, which this one begins with.

struct array_iterator {
    union {
        vorn_object_iterator it;
        vorn_user_iterator user;
    };
    bool by_reference;
};

array_object* object_of(vorn_object_iterator* iterator) { return array_object::from(iterator->data.obj); }

template <array_object::flag Override> bool is_overridden(vorn_object_iterator* iterator) { return object_of(iterator)->flags & Override; }

int iterator_valid(vorn_object_iterator* iterator)
{
    if (is_overridden<array_object::OVERRIDES_VALID>(iterator)) return vorn_user_it_valid(iterator);
    return valid(object_of(iterator)) ? 0 : -1;
}

qval* iterator_current(vorn_object_iterator* iterator)
{
    if (is_overridden<array_object::OVERRIDES_CURRENT>(iterator)) return vorn_user_it_get_current_data(iterator);
    array_object* self = object_of(iterator);
    if (!reinterpret_cast<array_iterator*>(iterator)->by_reference) return cursor(self).value();
    table_to_change(owner_of(self));
    const cursor at(self);
    if (at.value()) share_cell(at.owner, at.value());
    return at.value();
}

void iterator_key(vorn_object_iterator* iterator, qval* result)
{
    if (is_overridden<array_object::OVERRIDES_KEY>(iterator)) return vorn_user_it_get_current_key(iterator, result);
    qval_set_null(result);
    key(object_of(iterator), result);
}

void iterator_next(vorn_object_iterator* iterator)
{
    if (is_overridden<array_object::OVERRIDES_NEXT>(iterator)) return vorn_user_it_move_forward(iterator);
    vorn_user_it_invalidate_current(iterator);
    next(object_of(iterator));
}

void iterator_rewind(vorn_object_iterator* iterator)
{
    if (is_overridden<array_object::OVERRIDES_REWIND>(iterator)) return vorn_user_it_rewind(iterator);
    vorn_user_it_invalidate_current(iterator);
    rewind(object_of(iterator));
}

constexpr vorn_object_iterator_funcs iterator_functions = {
    .dtor = vorn_user_it_dtor,
    .valid = iterator_valid,
    .get_current_data = iterator_current,
    .get_current_key = iterator_key,
    .move_forward = iterator_next,
    .rewind = iterator_rewind,
    .invalidate_current = vorn_user_it_invalidate_current,
    .get_gc = vorn_user_it_get_gc,
};

} // namespace

vorn_object_iterator* vix::iterate_array(vorn_class_entry* ce, qval* object, int by_reference)
{
    const bool refuses = by_reference && array_object::from(object->obj)->flags & array_object::OVERRIDES_CURRENT;
    auto* iterator = make_iterator<array_iterator>(&iterator_functions, object, refuses);
    if (!iterator) return nullptr;
    iterator->user.ce = ce;
    iterator->by_reference = by_reference;
    return &iterator->user.it;
}

// --- The cursor in the hands of scripts

void vix::rewind(array_object* self)
{
    cursor at(self);
    *at.position = vorn_hash_first_position(at.table);
    at.settle();
}

bool vix::valid(array_object* self) { return cursor(self).is_valid(); }

void vix::current(array_object* self, qval* result)
{
    if (const qval* value = cursor(self).value()) qval_copy_deref(result, value);
}

void vix::key(array_object* self, qval* result)
{
    const cursor at(self);
    if (!at.is_valid()) return;
    const auto [h, key] = vorn_hash_key_at(at.table, *at.position);
    copy_key(result, h, key);
}

void vix::next(array_object* self) { cursor(self).advance(); }

void vix::seek(array_object* self, int64_t offset)
{
    if (offset >= 0) {
        rewind(self);
        cursor at(self);
        if (wrapped_object(at.owner)) {
            for (int64_t left = offset; left > 0 && at.advance();) left--;
        } else
            *at.position = vorn_hash_position_of(at.table, uint32_t(std::min<int64_t>(offset, UINT32_MAX)));
        if (at.is_valid()) return;
    }
    vorn_throw_exception_ex(vix_ce_OutOfBoundsException, 0, "Seek position %ld is out of range", long(offset));
}

// --- RecursiveArrayIterator

bool vix::has_children(array_object* self)
{
    const qval* value = cursor(self).value();
    if (!value) return false;
    value = qval_deref(const_cast<qval*>(value));
    return value->type == QVAL_TYPE_ARRAY || (value->type == QVAL_TYPE_OBJECT && !(self->flags & array_object::CHILD_ARRAYS_ONLY));
}

void vix::get_children(array_object* self, qval* result)
{
    qval* value = cursor(self).value();
    if (!value) return;
    qval children, flags;
    qval_copy_deref(&children, value);
    const bool is_object = children.type == QVAL_TYPE_OBJECT;
    if (is_object && self->flags & array_object::CHILD_ARRAYS_ONLY) return qval_release(&children);
    if (is_object && instanceof_function(children.obj->ce, self->std.ce)) return qval_copy_value(result, &children);
    if (object_init_ex(result, self->std.ce) == 0) {
        qval_set_int(&flags, self->flags);
        construct(result->obj, &children, &flags);
    }
    qval_release(&children);
}
