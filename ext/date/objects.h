/* The objects of the module's classes. Each owns its records, and borrows zones from the request's cache. C++ only.

   A time in an object is always up to date on both sides, fields and seconds: whoever changes it brings it there again. So reading never has to
   recompute, which would lose the second one of the hours that clocks repeat. */
#pragma once

#include <string.h>

#include "Vorn/api/class_builder.h"
#include "Vorn/api/classes.h"
#include "Vorn/api/native_object.h"
#include "Vorn/api/print.h"
#include "Vorn/base/operators.h"
#include "Vorn/base/owned.h"
#include "Vorn/objects/properties.h"
#include "ext/date/date.h"

namespace date {

extern vorn_class_entry *interface_ce, *date_time_ce, *immutable_ce, *zone_ce, *interval_ce, *period_ce;
void register_date_time_classes(const constant_row* formats);
void register_zone_class();
void register_interval_class();
void register_period_class();

/// A zone by itself. The abbreviation belongs to somebody else.
struct zone_value {
    int kind; // as horlo_time::zone_type; HORLO_ZONE_NONE: not initialised
    horlo_abbr_zone fixed; // offset and abbreviation
    horlo_tzinfo* info;

    static zone_value of(const horlo_time* time);
    void attach_to(horlo_time* time) const;
    vorn_string* text() const;
};

struct date_time_object : native::native_state<date_time_object> {
    horlo_time* time; // null: not initialised
    vorn_object std;
};

struct zone_object : native::native_state<zone_object> {
    zone_value zone; // owns the abbreviation
    vorn_object std;
};

struct interval_object : native::native_state<interval_object> {
    horlo_rel_time* interval; // null: not initialised
    vorn_object std;
};

/// What date_sunrise() and date_sunset() return.
enum : int64_t { as_timestamp, as_string, as_double };

/// They take the record over.
vorn_object* new_date_time(vorn_class_entry* ce, horlo_time* time);
vorn_object* new_interval(horlo_rel_time* interval);
vorn_object* new_zone(const zone_value& zone);

void throw_not_initialized(const char* class_name);
/// Null after throwing.
horlo_time* time_of(vorn_object* object, const char* class_name = "DateTime");
horlo_rel_time* interval_of(vorn_object* object);

/// Fills the object from a text; `format` and `zone` may be null. False when the text has errors, which last_parse_errors tells.
bool initialize(vorn_object* object, std::string_view text, const char* format, const zone_value* zone, bool warns = false);

inline vorn_object* hold(vorn_object* object)
{
    vorn_object_hold(object);
    return object;
}

/// A copy of the object's properties, to which the caller adds.
inline qval copied_properties(vorn_object* object)
{
    qval properties;
    qval_set_array(&properties, vorn_array_dup(vorn_std_get_properties(object)));
    return properties;
}

/// For get_gc handlers of classes that show more properties than they hold.
inline vorn_array* held_properties(vorn_object* object, qval** slots, int* count)
{
    *slots = object->properties_table;
    *count = object->properties ? 0 : object->ce->default_properties_count;
    return object->properties;
}

/// __set_state() of a class: `Restore` fills a new object, or throws and gives false.
template <vorn_class_entry** Class, bool (*Restore)(vorn_object*, vorn_array*)> vorn_object* set_state(vorn_array* properties)
{
    vorn_object* object = (*Class)->create_object(*Class);
    if (Restore(object, properties)) return object;
    vorn_object_release(object);
    return nullptr;
}
/// __wakeup() likewise.
template <bool (*Restore)(vorn_object*, vorn_array*)> void wake_up(vorn_object* self)
{
    const array_ref properties(vorn_array_hold(vorn_std_get_properties(self)));
    Restore(self, properties);
}

inline bool are_alike(const qval* first, const qval* second)
{
    return first->type == QVAL_TYPE_OBJECT && second->type == QVAL_TYPE_OBJECT && first->obj->handlers->compare == second->obj->handlers->compare;
}

/// A value of an array, behind references, or null.
inline qval* find(vorn_array* array, const char* name)
{
    qval* value = vorn_hash_str_find(array, name, strlen(name));
    if (value && value->type == QVAL_TYPE_INDIRECT) value = value->indirect;
    return value ? qval_deref(value) : nullptr;
}

} // namespace date
