/* DateInterval: an amount of time, whose fields scripts see as properties.

   The properties y, m, d, h, i, s, f, invert and days are not stored as such: reading and writing them goes to the record. Whoever wants all
   properties gets the object's table with copies of the fields in it. */
#include <math.h>
#include <stdlib.h>

#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/smart_str.h"
#include "Vorn/objects/handlers.h"
#include "Vorn/objects/properties.h"
#include "ext/date/objects.h"
#include "main/errors.h"

using namespace date;

vorn_class_entry* date::interval_ce;

namespace {

vorn_object_handlers handlers;

vorn_object* create(vorn_class_entry* ce) { return &interval_object::create(ce, &handlers)->std; }

/// Takes the record over.
void set(vorn_object* object, horlo_rel_time* interval)
{
    horlo_rel_time*& own = interval_object::from(object)->interval;
    horlo_rel_time_dtor(own);
    own = interval;
}

// --- From text

/// Null after a warning.
horlo_rel_time* parse_interval(vorn_string* text)
{
    horlo_time *begin = nullptr, *end = nullptr;
    horlo_rel_time* interval = nullptr;
    int recurrences;
    horlo_error_container* errors;
    horlo_parse_iso_interval(text->val, text->len, &begin, &end, &interval, &recurrences, &errors);
    const bool failed = errors->error_count;
    horlo_error_container_free(errors);
    if (!failed && !interval && begin && end) {
        horlo_compute_epoch(begin, nullptr);
        horlo_compute_epoch(end, nullptr);
        interval = horlo_time_diff(begin, end);
    }
    if (begin) horlo_time_dtor(begin);
    if (end) horlo_time_dtor(end);
    if (failed) {
        horlo_rel_time_dtor(interval);
        interval = nullptr;
        qel_error_docref(nullptr, E_WARNING, "Unknown or bad format (%s)", text->val);
    } else if (!interval)
        qel_error_docref(nullptr, E_WARNING, "Failed to parse interval (%s)", text->val);
    return interval;
}

void construct(vorn_object* self, vorn_string* text)
{
    native::throwing_warnings mode(vorn_ce_exception);
    if (horlo_rel_time* interval = parse_interval(text)) set(self, interval);
}

vorn_object* create_from_text(std::string_view text)
{
    horlo_error_container* errors;
    horlo_time* time = parse(text, &errors);
    horlo_rel_time* interval = errors->error_count ? nullptr : horlo_rel_time_clone(&time->relative);
    horlo_time_dtor(time);
    if (!interval) {
        const horlo_error_message& first = errors->error_messages[0];
        qel_error_docref(nullptr, E_WARNING, "Unknown or bad format (%s) at position %d (%c): %s", text.data(), first.position,
            first.character ? first.character : ' ', first.message);
    }
    horlo_error_container_free(errors);
    return interval ? new_interval(interval) : nullptr;
}

// --- As text

void append_item(smart_str* text, char item, const horlo_rel_time& interval)
{
    const auto number = [text](int64_t value, int width = 1) { smart_str_append_printf(text, "%0*ld", width, value); };
    switch (item) {
    case 'Y': return number(interval.years, 2);
    case 'y': return number(interval.years);
    case 'M': return number(interval.months, 2);
    case 'm': return number(interval.months);
    case 'D': return number(interval.days, 2);
    case 'd': return number(interval.days);
    case 'H': return number(interval.hours, 2);
    case 'h': return number(interval.hours);
    case 'I': return number(interval.minutes, 2);
    case 'i': return number(interval.minutes);
    case 'S': return number(interval.seconds, 2);
    case 's': return number(interval.seconds);
    case 'F': return number(interval.microseconds, 6);
    case 'f': return number(interval.microseconds);
    case 'a':
        if (interval.total_days != HORLO_UNSET) return number(interval.total_days);
        return smart_str_appends(text, "(unknown)");
    case 'R': return smart_str_appendc(text, interval.invert ? '-' : '+');
    case 'r':
        if (interval.invert) smart_str_appendc(text, '-');
        return;
    case '%': return smart_str_appendc(text, '%');
    default: smart_str_appendc(text, '%'); smart_str_appendc(text, item);
    }
}

vorn_string* format_interval(vorn_object* self, std::string_view format)
{
    const horlo_rel_time* interval = interval_of(self);
    if (!interval) return nullptr;
    smart_str text = {};
    for (size_t i = 0; i < format.size(); i++)
        if (format[i] != '%')
            smart_str_appendc(&text, format[i]);
        else if (++i < format.size())
            append_item(&text, format[i], *interval);
    return smart_str_extract(&text);
}

// --- Fields as properties

struct field {
    const char* name;
    int64_t horlo_rel_time::*amount;
};
constexpr field fields[] = {
    { "y", &horlo_rel_time::years },
    { "m", &horlo_rel_time::months },
    { "d", &horlo_rel_time::days },
    { "h", &horlo_rel_time::hours },
    { "i", &horlo_rel_time::minutes },
    { "s", &horlo_rel_time::seconds },
};

enum class property { other, amount, fraction, invert, days };

property property_named(const vorn_string* name, int64_t horlo_rel_time::** amount)
{
    const std::string_view wanted(name->val, name->len);
    for (const field& field : fields)
        if (wanted == field.name) {
            *amount = field.amount;
            return property::amount;
        }
    return wanted == "f" ? property::fraction : wanted == "invert" ? property::invert : wanted == "days" ? property::days : property::other;
}

void set_number(qval* cell, int64_t number)
{
    if (number == HORLO_UNSET)
        qval_set_bool(cell, false);
    else
        qval_set_int(cell, number);
}

qval* read_property(vorn_object* object, vorn_string* name, int mode, void** cache, qval* buffer)
{
    const horlo_rel_time* interval = interval_object::from(object)->interval;
    int64_t horlo_rel_time::*amount = nullptr;
    switch (interval ? property_named(name, &amount) : property::other) {
    case property::amount: set_number(buffer, interval->*amount); break;
    case property::fraction: qval_set_double(buffer, double(interval->microseconds) / 1000000); break;
    case property::invert: qval_set_int(buffer, interval->invert); break;
    case property::days: set_number(buffer, interval->total_days); break;
    case property::other: return vorn_std_read_property(object, name, mode, cache, buffer);
    }
    return buffer;
}

/// Scripts see them as the fraction of a second, which is rarely exact.
int64_t microseconds_of(qval* fraction) { return vorn_dval_to_lval(round(qval_get_double(fraction) * 1000000)); }

qval* write_property(vorn_object* object, vorn_string* name, qval* value, void** cache)
{
    int64_t horlo_rel_time::*amount = nullptr;
    const property which = interval_object::from(object)->interval ? property_named(name, &amount) : property::other;
    if (which == property::other || which == property::days) return vorn_std_write_property(object, name, value, cache);
    // Conversions can run script code, which can construct the object again.
    if (which == property::fraction) {
        const int64_t microseconds = microseconds_of(value);
        interval_object::from(object)->interval->microseconds = microseconds;
    } else {
        const int64_t number = qval_get_long(value);
        horlo_rel_time* interval = interval_object::from(object)->interval;
        if (which == property::invert)
            interval->invert = int32_t(number);
        else
            interval->*amount = number;
    }
    return value;
}

qval* get_property_pointer(vorn_object* object, vorn_string* name, int mode, void** cache)
{
    int64_t horlo_rel_time::*amount;
    return property_named(name, &amount) == property::other ? vorn_std_get_property_ptr_ptr(object, name, mode, cache) : nullptr;
}

int has_property(vorn_object* object, vorn_string* name, int check, void** cache)
{
    int64_t horlo_rel_time::*amount;
    if (!interval_object::from(object)->interval || property_named(name, &amount) == property::other)
        return vorn_std_has_property(object, name, check, cache);
    qval buffer;
    const qval* value = read_property(object, name, VORN_ACCESS_ISSET, cache, &buffer);
    return check != VORN_PROPERTY_NOT_EMPTY || qval_is_true(const_cast<qval*>(value));
}

vorn_array* get_properties(vorn_object* object)
{
    vorn_array* own = vorn_std_get_properties(object);
    const horlo_rel_time* interval = interval_object::from(object)->interval;
    if (!interval) return own;
    vorn_separate_object_properties(object);
    qval table;
    qval_set_array(&table, object->properties);
    for (const field& field : fields) add_assoc_long(&table, field.name, interval->*field.amount);
    add_assoc_double(&table, "f", double(interval->microseconds) / 1000000);
    add_assoc_long(&table, "weekday", interval->weekday);
    add_assoc_long(&table, "weekday_behavior", interval->weekday_behavior);
    add_assoc_long(&table, "first_last_day_of", interval->first_last_day_of);
    add_assoc_long(&table, "invert", interval->invert);
    if (interval->total_days == HORLO_UNSET)
        add_assoc_bool(&table, "days", false);
    else
        add_assoc_long(&table, "days", interval->total_days);
    add_assoc_long(&table, "special_type", interval->special_type);
    add_assoc_long(&table, "special_amount", interval->special_amount);
    add_assoc_long(&table, "have_weekday_relative", interval->have_weekday_relative);
    add_assoc_long(&table, "have_special_relative", interval->have_special_relative);
    return object->properties;
}

// --- Stored objects

/// A field of a stored object; `missing` when it is not there or has no number in it.
int64_t stored_number(vorn_array* properties, const char* name, int64_t missing)
{
    qval* value = find(properties, name);
    return value && value->type >= QVAL_TYPE_NULL && value->type <= QVAL_TYPE_STRING ? qval_get_long(value) : missing;
}

bool restore(vorn_object* self, vorn_array* properties)
{
    horlo_rel_time* interval = horlo_rel_time_ctor();
    for (const field& field : fields) interval->*field.amount = stored_number(properties, field.name, -1);
    if (qval* fraction = find(properties, "f")) interval->microseconds = microseconds_of(fraction);
    // Whatever was stored, the library gets numbers that it can count with.
    interval->weekday = int32_t(stored_number(properties, "weekday", -1) % 8);
    interval->weekday_behavior = int32_t(stored_number(properties, "weekday_behavior", -1) % 4);
    interval->first_last_day_of = int32_t(stored_number(properties, "first_last_day_of", -1));
    interval->invert = stored_number(properties, "invert", 0) != 0;
    const qval* days = find(properties, "days");
    interval->total_days = days && days->type == QVAL_TYPE_FALSE ? int64_t(HORLO_UNSET) : stored_number(properties, "days", -1);
    interval->special_type = uint32_t(stored_number(properties, "special_type", 0));
    interval->special_amount = stored_number(properties, "special_amount", -1);
    interval->have_weekday_relative = stored_number(properties, "have_weekday_relative", 0) != 0;
    interval->have_special_relative = stored_number(properties, "have_special_relative", 0) != 0;
    set(self, interval);
    return true;
}

// --- Handlers

void free(vorn_object* object)
{
    set(object, nullptr);
    vorn_object_std_dtor(object);
}

vorn_object* clone(vorn_object* object)
{
    vorn_object* copy = create(object->ce);
    if (const horlo_rel_time* interval = interval_object::from(object)->interval) set(copy, horlo_rel_time_clone(interval));
    vorn_objects_clone_members(copy, object);
    return copy;
}

int compare(qval* first, qval* second)
{
    if (!are_alike(first, second)) return vorn_std_compare_objects(first, second);
    qel_error_docref(nullptr, E_WARNING, "Cannot compare DateInterval objects");
    return 1;
}

// --- Tables

constexpr vorn_function_entry methods[] = {
    method<"__construct(string $duration)", construct>,
    method<"static createFromDateString(string $datetime)", create_from_text>,
    method<"format(string $format)", format_interval>,
    method<"__wakeup()", wake_up<restore>>,
    method<"static __set_state(array $array)", set_state<&interval_ce, restore>>,
    {},
};

} // namespace

extern constexpr vorn_function_entry interval_functions[] = {
    fn<"date_interval_create_from_date_string(string $datetime): DateInterval|false", create_from_text>,
    fn<"date_interval_format(DateInterval $object, string $format): string", format_interval>,
    {},
};

horlo_rel_time* date::interval_of(vorn_object* object)
{
    horlo_rel_time* interval = interval_object::from(object)->interval;
    if (!interval) throw_not_initialized("DateInterval");
    return interval;
}

vorn_object* date::new_interval(horlo_rel_time* interval)
{
    vorn_object* object = create(interval_ce);
    set(object, interval);
    return object;
}

void date::register_interval_class()
{
    handlers = interval_object::standard_handlers();
    handlers.free_obj = free;
    handlers.clone_obj = clone;
    handlers.read_property = read_property;
    handlers.write_property = write_property;
    handlers.get_property_ptr_ptr = get_property_pointer;
    handlers.has_property = has_property;
    handlers.get_properties = get_properties;
    handlers.get_gc = held_properties;
    handlers.compare = compare;
    interval_ce = register_class({ .name = "DateInterval", .methods = methods, .create_object = create });
}
