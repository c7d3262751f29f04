/* DatePeriod: a start, a step, and an end or a number of steps. Scripts iterate it, and see its state as properties that they cannot change: the
   objects in them are made anew whenever somebody looks. */
#include <tuple>

#include "Vorn/api/parse.h"
#include "Vorn/base/errors.h"
#include "Vorn/objects/handlers.h"
#include "Vorn/objects/properties.h"
#include "ext/date/objects.h"
#include "main/errors.h"

using namespace date;

vorn_class_entry* date::period_ce;

namespace {

constexpr int64_t exclude_start_date = 1;

struct period_object : native::native_state<period_object> {
    horlo_time *start, *current, *end; // null: none
    horlo_rel_time* interval;
    vorn_class_entry* start_class;
    int64_t recurrences; // behind the start
    bool is_initialized, includes_start;
    vorn_object std;
};

vorn_object_handlers handlers;

vorn_object* create(vorn_class_entry* ce) { return &period_object::create(ce, &handlers)->std; }

horlo_time* copy_of(const horlo_time* time) { return time ? horlo_time_clone(time) : nullptr; }

void replace(horlo_time*& place, horlo_time* time)
{
    if (place) horlo_time_dtor(place);
    place = time;
}

void replace(horlo_rel_time*& place, horlo_rel_time* interval)
{
    horlo_rel_time_dtor(place);
    place = interval;
}

// --- Construction

/// False after throwing.
bool read_text(period_object* self, vorn_string* text, int64_t* recurrences)
{
    horlo_time *start = nullptr, *end = nullptr;
    horlo_rel_time* interval = nullptr;
    int count = 0;
    horlo_error_container* errors;
    horlo_parse_iso_interval(text->val, text->len, &start, &end, &interval, &count, &errors);
    const bool failed = errors->error_count;
    horlo_error_container_free(errors);
    const char* missing = !start ? "a start date" : !interval ? "an interval" : !end && !count ? "an end date or a recurrence count" : nullptr;
    if (!failed && !missing) {
        horlo_compute_epoch(start, nullptr);
        if (end) horlo_compute_epoch(end, nullptr);
        replace(self->start, start);
        replace(self->end, end);
        replace(self->interval, interval);
        self->start_class = date_time_ce;
        *recurrences = count;
        return true;
    }
    replace(start, nullptr);
    replace(end, nullptr);
    replace(interval, nullptr);
    if (failed) {
        native::throwing_warnings mode(vorn_ce_exception);
        qel_error_docref(nullptr, E_WARNING, "Unknown or bad format (%s)", text->val);
    } else
        vorn_throw_exception_ex(vorn_ce_exception, 0, "DatePeriod::__construct(): ISO interval must contain %s, \"%s\" given", missing, text->val);
    return false;
}

/// False after throwing.
bool take_objects(period_object* self, vorn_object* start, vorn_object* interval, vorn_object* end)
{
    const horlo_time* first = time_of(start, "DateTimeInterface");
    const horlo_rel_time* step = first ? interval_of(interval) : nullptr;
    const horlo_time* last = step && end ? time_of(end, "DateTimeInterface") : nullptr;
    if (!step || (end && !last)) return false;
    horlo_time* first_copy = copy_of(first);
    horlo_time* last_copy = copy_of(last);
    replace(self->interval, horlo_rel_time_clone(step));
    replace(self->start, first_copy);
    replace(self->end, last_copy);
    self->start_class = start->ce;
    return true;
}

void construct(vorn_execute_data* frame, qval*)
{
    period_object* self = period_object::from(frame->This.obj);
    const uint32_t count = vorn_frame_num_args(frame);
    qval *start, *interval, *end = nullptr;
    int64_t recurrences = 0, options = 0;
    vorn_string* text = nullptr;
    const auto fits
        = [count](const char* spec, auto... places) { return vorn_parse_parameters_ex(VORN_PARSE_PARAMS_QUIET, count, spec, places...) == 0; };
    const bool is_given = fits("OOl|l", &start, interface_ce, &interval, interval_ce, &recurrences, &options)
        || fits("OOO|l", &start, interface_ce, &interval, interval_ce, &end, interface_ce, &options);
    if (!is_given && !fits("S|l", &text, &options)) {
        vorn_type_error("DatePeriod::__construct() accepts (DateTimeInterface, DateInterval, int [, int]), or (DateTimeInterface, DateInterval, "
                        "DateTime [, int]), or (string [, int]) as arguments");
        return;
    }
    self->is_initialized = false;
    replace(self->current, nullptr);
    if (end) recurrences = 0;
    if (text ? !read_text(self, text, &recurrences) : !take_objects(self, start->obj, interval->obj, end ? end->obj : nullptr)) return;
    if (!self->end && recurrences < 1) {
        vorn_throw_exception_ex(vorn_ce_exception, 0, "DatePeriod::__construct(): Recurrence count must be greater than 0");
        return;
    }
    self->includes_start = !(options & exclude_start_date);
    self->recurrences = recurrences;
    self->is_initialized = true;
}

// --- Iteration

/// Loops over one period can be nested, so each has its own time. The period shows that of the last one that moved.
struct period_iterator {
    vorn_object_iterator it;
    qval value; // undefined until it is asked for
    horlo_time* time; // null: not begun
    int64_t position;
    bool steps_back;
    static period_iterator* from(vorn_object_iterator* iterator) { return reinterpret_cast<period_iterator*>(iterator); }
    period_object* period() const { return period_object::from(it.data.obj); }
};

/// Can run a destructor.
void forget_value(vorn_object_iterator* iterator) { qval_clear(&period_iterator::from(iterator)->value); }

void advance(period_iterator* self) { replace(self->time, horlo_time_add(self->time, self->period()->interval)); }

void rewind(vorn_object_iterator* iterator)
{
    period_iterator* self = period_iterator::from(iterator);
    period_object* period = self->period();
    self->position = 0;
    replace(self->time, period->is_initialized ? copy_of(period->start) : nullptr);
    if (!self->time || !period->interval) {
        replace(self->time, nullptr);
        vorn_throw_error(nullptr, "DatePeriod has not been initialized correctly");
        return;
    }
    advance(self);
    const int direction = horlo_time_compare(self->time, period->start); // "-1 day" is not inverted
    self->steps_back = direction ? direction < 0 : period->interval->invert;
    if (period->includes_start) replace(self->time, copy_of(period->start));
    replace(period->current, copy_of(self->time));
    forget_value(iterator);
}

void move_forward(vorn_object_iterator* iterator)
{
    period_iterator* self = period_iterator::from(iterator);
    if (self->time) {
        advance(self);
        replace(self->period()->current, copy_of(self->time));
    }
    self->position++;
    forget_value(iterator);
}

int valid(vorn_object_iterator* iterator)
{
    const period_iterator* self = period_iterator::from(iterator);
    const period_object* period = self->period();
    if (!self->time) return -1;
    if (!period->end) return self->position - period->includes_start < period->recurrences ? 0 : -1;
    const int64_t now = self->time->epoch_seconds, end = period->end->epoch_seconds;
    return (self->steps_back ? now > end : now < end) ? 0 : -1;
}

/// The built-in class that a class of dates comes from.
vorn_class_entry* base_class(vorn_class_entry* ce)
{
    while (ce != date_time_ce && ce != immutable_ce && ce->parent) ce = ce->parent;
    return ce;
}

qval* current_value(vorn_object_iterator* iterator)
{
    period_iterator* self = period_iterator::from(iterator);
    if (!self->time) return nullptr; // the start has failed
    if (self->value.type == QVAL_TYPE_UNDEF)
        qval_set_object(&self->value, new_date_time(base_class(self->period()->start_class), copy_of(self->time)));
    return &self->value;
}

constexpr vorn_object_iterator_funcs iterator_functions = {
    .dtor =
        [](vorn_object_iterator* iterator) {
            forget_value(iterator);
            replace(period_iterator::from(iterator)->time, nullptr);
            native::release_iterated(iterator);
        },
    .valid = valid,
    .get_current_data = current_value,
    .get_current_key = [](vorn_object_iterator* iterator, qval* key) { qval_set_int(key, period_iterator::from(iterator)->position); },
    .move_forward = move_forward,
    .rewind = rewind,
    .invalidate_current = forget_value,
    .get_gc = native::iterated_object,
};

vorn_object_iterator* iterate(vorn_class_entry*, qval* object, int by_reference)
{
    // Zeroed: the value is undefined.
    return reinterpret_cast<vorn_object_iterator*>(native::make_iterator<period_iterator>(&iterator_functions, object, by_reference));
}

void get_iterator(vorn_object* self, qval* return_value)
{
    qval object = native::as_value(self);
    vorn_create_internal_iterator_qval(return_value, &object);
}

// --- Questions

vorn_object* date_object(const period_object* self, const horlo_time* time) { return new_date_time(self->start_class, copy_of(time)); }

vorn_object* get_start(period_object* self)
{
    if (self->start) return date_object(self, self->start);
    throw_not_initialized("DatePeriod");
    return nullptr;
}

void get_end(period_object* self, qval* return_value)
{
    if (self->end) qval_set_object(return_value, date_object(self, self->end));
}

vorn_object* get_interval(period_object* self)
{
    if (self->interval) return new_interval(horlo_rel_time_clone(self->interval));
    throw_not_initialized("DatePeriod");
    return nullptr;
}

void get_recurrences(period_object* self, qval* return_value)
{
    if (self->recurrences) qval_set_int(return_value, self->recurrences);
}

// --- Properties

constexpr std::string_view property_names[] = { "start", "current", "end", "interval", "recurrences", "include_start_date" };

bool is_own(const vorn_string* name)
{
    for (std::string_view own : property_names)
        if (own == std::string_view(name->val, name->len)) return true;
    return false;
}

vorn_array* get_properties(vorn_object* object)
{
    vorn_array* own = vorn_std_get_properties(object);
    const period_object* self = period_object::from(object);
    if (!self->start) return own;
    vorn_separate_object_properties(object);
    qval table;
    qval_set_array(&table, object->properties);
    const auto add_object = [&table](const char* name, vorn_object* value) {
        qval cell;
        qval_set_null(&cell);
        if (value) qval_set_object(&cell, value);
        add_assoc_qval(&table, name, &cell);
    };
    add_object("start", date_object(self, self->start));
    add_object("current", self->current ? date_object(self, self->current) : nullptr);
    add_object("end", self->end ? date_object(self, self->end) : nullptr);
    add_object("interval", self->interval ? new_interval(horlo_rel_time_clone(self->interval)) : nullptr);
    // Scripts see the start counted, too.
    add_assoc_long(&table, "recurrences", self->recurrences < INT64_MAX ? self->recurrences + self->includes_start : INT64_MAX);
    add_assoc_bool(&table, "include_start_date", self->includes_start);
    return object->properties;
}

qval* refuse_change(const vorn_string* name, qval* result)
{
    vorn_throw_error(nullptr, "Retrieval of DatePeriod->%s for modification is unsupported", name->val);
    return result;
}

qval* read_property(vorn_object* object, vorn_string* name, int mode, void** cache, qval* buffer)
{
    if (is_own(name)) {
        if (mode != VORN_ACCESS_READ && mode != VORN_ACCESS_ISSET) return refuse_change(name, &executor_globals.null_qval);
        get_properties(object);
    }
    return vorn_std_read_property(object, name, mode, cache, buffer);
}

int has_property(vorn_object* object, vorn_string* name, int check, void** cache)
{
    if (is_own(name)) get_properties(object);
    return vorn_std_has_property(object, name, check, cache);
}

qval* write_property(vorn_object* object, vorn_string* name, qval* value, void** cache)
{
    if (!is_own(name)) return vorn_std_write_property(object, name, value, cache);
    vorn_throw_error(nullptr, "Writing to DatePeriod->%s is unsupported", name->val);
    return value;
}

qval* get_property_pointer(vorn_object* object, vorn_string* name, int mode, void** cache)
{
    return is_own(name) ? refuse_change(name, &executor_globals.error_qval) : vorn_std_get_property_ptr_ptr(object, name, mode, cache);
}

// --- Stored objects

/// A date or null.
bool is_stored_time(const qval* value)
{
    if (!value || value->type == QVAL_TYPE_NULL) return value;
    return value->type == QVAL_TYPE_OBJECT && instanceof_function(value->obj->ce, interface_ce) && date_time_object::from(value->obj)->time;
}

horlo_time* copy_of_stored(const qval* value)
{
    return value->type == QVAL_TYPE_OBJECT ? horlo_time_clone(date_time_object::from(value->obj)->time) : nullptr;
}

/// All or nothing.
bool restore_fields(period_object* self, vorn_array* properties)
{
    const qval *start = find(properties, "start"), *end = find(properties, "end"), *current = find(properties, "current");
    if (!is_stored_time(start) || !is_stored_time(end) || !is_stored_time(current)) return false;
    const qval* interval = find(properties, "interval");
    if (!interval || interval->type != QVAL_TYPE_OBJECT || interval->obj->ce != interval_ce || !interval_object::from(interval->obj)->interval)
        return false;
    const qval *recurrences = find(properties, "recurrences"), *includes_start = find(properties, "include_start_date");
    if (!recurrences || recurrences->type != QVAL_TYPE_LONG || recurrences->lval < 0) return false;
    if (!includes_start || (includes_start->type != QVAL_TYPE_TRUE && includes_start->type != QVAL_TYPE_FALSE)) return false;

    replace(self->start, copy_of_stored(start));
    replace(self->end, copy_of_stored(end));
    replace(self->current, copy_of_stored(current));
    replace(self->interval, horlo_rel_time_clone(interval_object::from(interval->obj)->interval));
    self->start_class = start->type == QVAL_TYPE_OBJECT ? start->obj->ce : date_time_ce;
    self->includes_start = includes_start->type == QVAL_TYPE_TRUE;
    self->recurrences = recurrences->lval < INT64_MAX ? recurrences->lval - self->includes_start : INT64_MAX;
    self->is_initialized = true;
    return true;
}

bool restore(vorn_object* self, vorn_array* properties)
{
    if (restore_fields(period_object::from(self), properties)) return true;
    vorn_throw_error(nullptr, "Invalid serialization data for DatePeriod object");
    return false;
}

// --- Life

void free(vorn_object* object)
{
    period_object* self = period_object::from(object);
    for (horlo_time** time : { &self->start, &self->current, &self->end }) replace(*time, nullptr);
    replace(self->interval, nullptr);
    vorn_object_std_dtor(object);
}

vorn_object* clone(vorn_object* object)
{
    const period_object* source = period_object::from(object);
    vorn_object* copy = create(object->ce);
    period_object* self = period_object::from(copy);
    self->start = copy_of(source->start);
    self->current = copy_of(source->current);
    self->end = copy_of(source->end);
    self->interval = source->interval ? horlo_rel_time_clone(source->interval) : nullptr;
    self->start_class = source->start_class;
    self->recurrences = source->recurrences;
    self->is_initialized = source->is_initialized;
    self->includes_start = source->includes_start;
    vorn_objects_clone_members(copy, object);
    return copy;
}

bool is_same(const horlo_time* a, const horlo_time* b) { return a && b ? horlo_time_compare(a, b) == 0 : a == b; }

bool is_same(const horlo_rel_time* a, const horlo_rel_time* b)
{
    const auto fields = [](const horlo_rel_time* step) {
        return std::tie(step->years, step->months, step->days, step->hours, step->minutes, step->seconds, step->microseconds, step->weekday,
            step->weekday_behavior, step->first_last_day_of, step->invert, step->total_days, step->special_type, step->special_amount,
            step->have_weekday_relative, step->have_special_relative);
    };
    return a && b ? fields(a) == fields(b) : a == b;
}

/// Equal periods give equal dates, wherever a loop over them stands. Properties that scripts have added count, too; the own ones are made anew
/// when somebody looks.
int compare(qval* first, qval* second)
{
    if (!are_alike(first, second)) return vorn_std_compare_objects(first, second);
    const period_object *a = period_object::from(first->obj), *b = period_object::from(second->obj);
    if (!is_same(a->start, b->start) || !is_same(a->end, b->end) || !is_same(a->interval, b->interval) || a->recurrences != b->recurrences
        || a->includes_start != b->includes_start)
        return 1;
    for (vorn_object* object : { first->obj, second->obj }) {
        for (std::string_view name : property_names) {
            if (!object->properties) break;
            vorn_separate_object_properties(object);
            vorn_hash_str_del(object->properties, name.data(), name.size());
        }
    }
    return vorn_std_compare_objects(first, second);
}

constexpr vorn_function_entry methods[] = {
    raw_method<"__construct($start, $interval = ?, $end = ?, $options = ?)", construct>,
    method<"getStartDate()", get_start>,
    method<"getEndDate()", get_end>,
    method<"getDateInterval()", get_interval>,
    method<"getRecurrences()", get_recurrences>,
    method<"__wakeup()", wake_up<restore>>,
    method<"static __set_state(array $array)", set_state<&period_ce, restore>>,
    method<"getIterator(): Iterator", get_iterator>,
    {},
};

constexpr class_constant constants[] = { { "EXCLUDE_START_DATE", exclude_start_date }, {} };

} // namespace

void date::register_period_class()
{
    handlers = period_object::standard_handlers();
    handlers.free_obj = free;
    handlers.clone_obj = clone;
    handlers.compare = compare;
    handlers.read_property = read_property;
    handlers.has_property = has_property;
    handlers.write_property = write_property;
    handlers.get_property_ptr_ptr = get_property_pointer;
    handlers.get_properties = get_properties;
    handlers.get_gc = held_properties;
    period_ce = register_class({ .name = "DatePeriod",
        .interfaces = { &vorn_ce_aggregate },
        .methods = methods,
        .constants = constants,
        .create_object = create,
        .get_iterator = iterate });
}
