/* DateTime and DateTimeImmutable, and the functions that do the same. */
#include <stdlib.h>
#include <sys/time.h>

#include "Vorn/base/owned.h"
#include "Vorn/objects/handlers.h"
#include "ext/date/objects.h"
#include "main/errors.h"

using namespace date;

vorn_class_entry *date::interface_ce, *date::date_time_ce, *date::immutable_ce;

namespace {

vorn_object_handlers handlers;

vorn_object* create(vorn_class_entry* ce) { return &date_time_object::create(ce, &handlers)->std; }

// --- From text

/// The current time in the zone.
horlo_time* current_time(const zone_value& zone)
{
    struct timeval now;
    gettimeofday(&now, nullptr);
    horlo_time* time = horlo_time_ctor();
    zone.attach_to(time);
    horlo_fields_from_epoch_local(time, now.tv_sec);
    time->microsecond = now.tv_usec;
    return time;
}

void keep_errors(horlo_error_container* errors)
{
    if (date_globals.last_parse_errors) horlo_error_container_free(date_globals.last_parse_errors);
    date_globals.last_parse_errors = errors;
}

void drop_time(date_time_object* self)
{
    if (self->time) horlo_time_dtor(self->time);
    self->time = nullptr;
}

/// Fields have changed, or there is a relative part.
void update(horlo_time* time)
{
    horlo_compute_epoch(time, nullptr);
    horlo_fields_from_epoch_local(time, time->epoch_seconds);
    time->have_relative = 0;
}

/// A warning with the first error; false when there is none.
bool warn_about_text(std::string_view text, const horlo_error_container* errors)
{
    if (!errors->error_count) return false;
    const horlo_error_message& first = errors->error_messages[0];
    qel_error_docref(nullptr, E_WARNING, "Failed to parse time string (%s) at position %d (%c): %s", text.data(), first.position,
        first.character ? first.character : ' ', first.message);
    return true;
}

} // namespace

bool date::initialize(vorn_object* object, std::string_view text, const char* format, const zone_value* zone, bool warns)
{
    drop_time(date_time_object::from(object));
    if (zone && zone->kind == HORLO_ZONE_NONE) {
        throw_not_initialized("DateTimeZone");
        return false;
    }
    if (text.empty() && !format) text = "now";
    horlo_error_container* errors;
    horlo_time* time
        = format ? horlo_parse_from_format(format, text.data(), text.size(), &errors, zone_database(), look_up_zone) : parse(text, &errors);
    keep_errors(errors);
    if (errors->error_count) {
        horlo_time_dtor(time);
        if (warns) warn_about_text(text, errors);
        return false;
    }

    zone_value used = { .kind = HORLO_ZONE_ID, .info = time->zone_info };
    if (zone)
        used = *zone;
    else if (!used.info && !(used.info = get_timezone_info())) {
        horlo_time_dtor(time);
        return false;
    }
    horlo_time* now = current_time(used);
    horlo_fill_missing(time, now, HORLO_SHARE_ZONE | (format ? HORLO_KEEP_TIME : 0));
    horlo_time_dtor(now);
    update(time);
    // Looking for the default zone can have run script code.
    drop_time(date_time_object::from(object));
    date_time_object::from(object)->time = time;
    return true;
}

int qel_date_initialize(vorn_object* object, const char* text, size_t length, const char* format, qval* zone, int flags)
{
    const zone_value* value = zone && zone->type == QVAL_TYPE_OBJECT ? &zone_object::from(zone->obj)->zone : nullptr;
    return initialize(object, { text, length }, format, value, flags & QEL_DATE_INIT_CTOR);
}

namespace {

const zone_value* zone_argument(vorn_object* zone) { return zone ? &zone_object::from(zone)->zone : nullptr; }

void construct(vorn_object* self, std::string_view text, vorn_object* zone)
{
    native::throwing_warnings mode(vorn_ce_exception);
    initialize(self, text, nullptr, zone_argument(zone), true);
}

vorn_object* create_from(vorn_class_entry* ce, std::string_view text, const char* format, vorn_object* zone)
{
    vorn_object* object = new_date_time(ce, nullptr);
    if (object && initialize(object, text, format, zone_argument(zone))) return object;
    if (object) vorn_object_release(object);
    return nullptr;
}

template <vorn_class_entry** Class> vorn_object* create_from_text(std::string_view text, vorn_object* zone)
{
    return create_from(*Class, text, nullptr, zone);
}

template <vorn_class_entry** Class> vorn_object* create_from_format(std::string_view format, native::path text, vorn_object* zone)
{
    return create_from(*Class, { text.string->val, text.string->len }, format.data(), zone);
}

/// For static methods: of the class that was called.
vorn_object* create_called_from_format(vorn_execute_data* frame, std::string_view format, native::path text, vorn_object* zone)
{
    return create_from(vorn_get_called_scope(frame), { text.string->val, text.string->len }, format.data(), zone);
}

template <native::text ClassName> vorn_object* create_called_from_object(vorn_execute_data* frame, vorn_object* other)
{
    const horlo_time* time = time_of(other, ClassName.characters);
    return time ? new_date_time(vorn_get_called_scope(frame), horlo_time_clone(time)) : nullptr;
}

vorn_array* last_errors()
{
    if (!date_globals.last_parse_errors) return nullptr;
    qval array;
    qval_set_new_array(&array, 4);
    add_messages(&array, date_globals.last_parse_errors);
    return array.arr;
}

// --- Questions

vorn_string* format_object(vorn_object* self, std::string_view format)
{
    const horlo_time* time = time_of(self);
    return time ? date::format(format.data(), format.size(), time, time->is_localtime) : nullptr;
}

int64_t get_offset(vorn_object* self)
{
    const horlo_time* time = time_of(self);
    return time && time->is_localtime ? horlo_time_current_offset(time) : 0;
}

int64_t get_timestamp(vorn_object* self)
{
    const horlo_time* time = time_of(self);
    return time ? time->epoch_seconds : 0;
}

vorn_object* get_zone(vorn_object* self)
{
    const horlo_time* time = time_of(self);
    return time && time->is_localtime ? new_zone(zone_value::of(time)) : nullptr;
}

vorn_object* difference(vorn_object* self, vorn_object* target, bool absolute)
{
    const horlo_time *from = time_of(self, "DateTimeInterface"), *to = from ? time_of(target, "DateTimeInterface") : nullptr;
    if (!to) return nullptr;
    horlo_rel_time* interval = horlo_time_diff(from, to);
    if (absolute) interval->invert = 0;
    return new_interval(interval);
}

// --- Changes. False: the result is false, or something was thrown.

/// "@86400", with whatever else the text says: only "@" gives a day without claiming a date.
bool names_moment(const horlo_time* parsed) { return parsed->day != HORLO_UNSET && !parsed->have_date; }

bool modify(vorn_object* self, std::string_view text)
{
    if (!time_of(self)) return false;
    horlo_error_container* errors;
    horlo_time* change = parse(text, &errors);
    keep_errors(errors);
    if (errors->error_count) {
        horlo_time_dtor(change);
        warn_about_text(text, errors);
        return false;
    }
    horlo_time* time = date_time_object::from(self)->time;
    if (names_moment(change)) {
        update(change);
        horlo_fields_from_epoch_local(time, change->epoch_seconds);
        time->microsecond = change->microsecond;
        horlo_time_dtor(change);
        return true;
    }
    time->relative = change->relative;
    time->have_relative = change->have_relative;
    const auto take = [&](int64_t horlo_time::*field) {
        if (change->*field != HORLO_UNSET) time->*field = change->*field;
    };
    take(&horlo_time::year);
    take(&horlo_time::month);
    take(&horlo_time::day);
    if (change->hour != HORLO_UNSET) {
        const bool has_minute = change->minute != HORLO_UNSET;
        time->hour = change->hour;
        time->minute = has_minute ? change->minute : 0;
        time->second = has_minute && change->second != HORLO_UNSET ? change->second : 0;
    }
    take(&horlo_time::microsecond);
    horlo_time_dtor(change);
    update(time);
    time->relative = {};
    return true;
}

void replace_time(vorn_object* self, horlo_time* time)
{
    drop_time(date_time_object::from(self));
    date_time_object::from(self)->time = time;
}

bool add_interval(vorn_object* self, vorn_object* other)
{
    const horlo_time* time = time_of(self);
    const horlo_rel_time* interval = time ? interval_of(other) : nullptr;
    if (interval) replace_time(self, horlo_time_add(time, interval));
    return interval;
}

bool subtract_interval(vorn_object* self, vorn_object* other)
{
    const horlo_time* time = time_of(self);
    const horlo_rel_time* interval = time ? interval_of(other) : nullptr;
    if (!interval) return false;
    if (interval->have_special_relative)
        qel_error_docref(nullptr, E_WARNING, "Only non-special relative time specifications are supported for subtraction");
    else
        replace_time(self, horlo_time_sub(time, interval));
    return true;
}

bool set_zone(vorn_object* self, vorn_object* zone)
{
    horlo_time* time = time_of(self);
    if (!time) return false;
    zone_object::from(zone)->zone.attach_to(time);
    horlo_fields_from_epoch_local(time, time->epoch_seconds);
    return true;
}

bool set_time(vorn_object* self, int64_t hour, int64_t minute, int64_t second, int64_t microsecond)
{
    horlo_time* time = time_of(self);
    if (!time) return false;
    time->hour = hour;
    time->minute = minute;
    time->second = second;
    time->microsecond = microsecond;
    update(time);
    return true;
}

bool set_date(vorn_object* self, int64_t year, int64_t month, int64_t day)
{
    horlo_time* time = time_of(self);
    if (!time) return false;
    time->year = year;
    time->month = month;
    time->day = day;
    update(time);
    return true;
}

bool set_iso_date(vorn_object* self, int64_t year, int64_t week, int64_t weekday)
{
    horlo_time* time = time_of(self);
    if (!time) return false;
    time->year = year;
    time->month = time->day = 1;
    time->relative = {};
    time->relative.days = horlo_iso_week_day_offset(year, week, weekday);
    time->have_relative = 1;
    update(time);
    time->relative = {};
    return true;
}

bool set_timestamp(vorn_object* self, int64_t seconds)
{
    horlo_time* time = time_of(self);
    if (!time) return false;
    horlo_fields_from_epoch_local(time, seconds);
    time->microsecond = 0;
    return true;
}

/// One change as two methods: of the object itself, and of a copy, which is the result.
template <auto Change> struct changing;
template <typename... Arguments, bool (*Change)(vorn_object*, Arguments...)> struct changing<Change> {
    static vorn_object* itself(vorn_object* self, Arguments... arguments) { return Change(self, arguments...) ? hold(self) : nullptr; }
    static vorn_object* copy(vorn_object* self, Arguments... arguments)
    {
        vorn_object* copy = self->handlers->clone_obj(self);
        if (Change(copy, arguments...)) return copy;
        vorn_object_release(copy);
        return nullptr;
    }
};

// --- Stored objects

bool restore(vorn_object* self, vorn_array* properties)
{
    const qval *date = find(properties, "date"), *kind = find(properties, "timezone_type"), *zone = find(properties, "timezone");
    if (!date || date->type != QVAL_TYPE_STRING || !kind || kind->type != QVAL_TYPE_LONG || !zone || zone->type != QVAL_TYPE_STRING) return false;
    // Years of more than four digits are only read behind a sign.
    const char* sign = strspn(date->str->val, "0123456789") > 4 ? "+" : "";
    const zone_value value = { .kind = HORLO_ZONE_ID,
        .info = kind->lval == HORLO_ZONE_ID && strlen(zone->str->val) == zone->str->len ? find_zone(zone->str->val, zone_database()) : nullptr };
    const bool has_own_zone = kind->lval == HORLO_ZONE_OFFSET || kind->lval == HORLO_ZONE_ABBREVIATION;
    if (!has_own_zone && !value.info) return false;
    const string_ref text(vorn_strpprintf(0, "%s%s %s", sign, date->str->val, has_own_zone ? zone->str->val : ""));
    return initialize(self, { text->val, text->len }, nullptr, has_own_zone ? nullptr : &value);
}

template <vorn_class_entry** Class> bool restore_as(vorn_object* self, vorn_array* properties)
{
    if (restore(self, properties)) return true;
    vorn_throw_error(nullptr, "Invalid serialization data for %s object", (*Class)->name->val);
    return false;
}

// --- Handlers

void free(vorn_object* object)
{
    drop_time(date_time_object::from(object));
    vorn_object_std_dtor(object);
}

vorn_object* clone(vorn_object* object)
{
    vorn_object* copy = create(object->ce);
    if (const horlo_time* time = date_time_object::from(object)->time) date_time_object::from(copy)->time = horlo_time_clone(time);
    vorn_objects_clone_members(copy, object);
    return copy;
}

int compare(qval* first, qval* second)
{
    if (!are_alike(first, second)) return vorn_std_compare_objects(first, second);
    const horlo_time *a = date_time_object::from(first->obj)->time, *b = date_time_object::from(second->obj)->time;
    if (a && b) return horlo_time_compare(a, b);
    qel_error_docref(nullptr, E_WARNING, "Trying to compare an incomplete DateTime or DateTimeImmutable object");
    return 1;
}

vorn_array* properties_for(vorn_object* object, int)
{
    qval properties = copied_properties(object);
    const horlo_time* time = date_time_object::from(object)->time;
    if (!time) return properties.arr;
    constexpr std::string_view format = "Y-m-d H:i:s.u";
    add_assoc_str(&properties, "date", date::format(format.data(), format.size(), time, true));
    if (time->is_localtime) {
        add_assoc_long(&properties, "timezone_type", time->zone_type);
        add_assoc_str(&properties, "timezone", zone_value::of(time).text());
    }
    return properties.arr;
}

int only_for_dates(vorn_class_entry*, vorn_class_entry* ce)
{
    if (ce->type == VORN_INTERNAL_CLASS || instanceof_function(ce, date_time_ce) || instanceof_function(ce, immutable_ce)) return 0;
    vorn_error_noreturn(E_ERROR, "DateTimeInterface can't be implemented by user classes");
}

// --- Tables

constexpr vorn_function_entry interface_methods[] = {
    method<"abstract format(string $format)">,
    method<"abstract getTimezone()">,
    method<"abstract getOffset()">,
    method<"abstract getTimestamp()">,
    method<"abstract diff(DateTimeInterface $targetObject, bool $absolute = false)">,
    method<"abstract __wakeup()">,
    {},
};

constexpr vorn_function_entry date_time_methods[] = {
    method<"__construct(string $datetime = \"now\", ?DateTimeZone $timezone = null)", construct>,
    method<"__wakeup()", wake_up<restore_as<&date_time_ce>>>,
    method<"static __set_state(array $array)", set_state<&date_time_ce, restore_as<&date_time_ce>>>,
    method<"static createFromImmutable(DateTimeImmutable $object)", create_called_from_object<"DateTimeImmutable">>,
    method<"static createFromInterface(DateTimeInterface $object)", create_called_from_object<"DateTimeInterface">>,
    method<"static createFromFormat(string $format, string $datetime, ?DateTimeZone $timezone = null)", create_called_from_format>,
    method<"static getLastErrors()", last_errors>,
    method<"format(string $format)", format_object>,
    method<"modify(string $modifier)", changing<modify>::itself>,
    method<"add(DateInterval $interval)", changing<add_interval>::itself>,
    method<"sub(DateInterval $interval)", changing<subtract_interval>::itself>,
    method<"getTimezone()", get_zone>,
    method<"setTimezone(DateTimeZone $timezone)", changing<set_zone>::itself>,
    method<"getOffset()", get_offset>,
    method<"setTime(int $hour, int $minute, int $second = 0, int $microsecond = 0)", changing<set_time>::itself>,
    method<"setDate(int $year, int $month, int $day)", changing<set_date>::itself>,
    method<"setISODate(int $year, int $week, int $dayOfWeek = 1)", changing<set_iso_date>::itself>,
    method<"setTimestamp(int $timestamp)", changing<set_timestamp>::itself>,
    method<"getTimestamp()", get_timestamp>,
    method<"diff(DateTimeInterface $targetObject, bool $absolute = false)", difference>,
    {},
};

constexpr vorn_function_entry immutable_methods[] = {
    method<"__construct(string $datetime = \"now\", ?DateTimeZone $timezone = null)", construct>,
    method<"__wakeup()", wake_up<restore_as<&immutable_ce>>>,
    method<"static __set_state(array $array)", set_state<&immutable_ce, restore_as<&immutable_ce>>>,
    method<"static createFromFormat(string $format, string $datetime, ?DateTimeZone $timezone = null)", create_called_from_format>,
    method<"static getLastErrors()", last_errors>,
    method<"format(string $format)", format_object>,
    method<"getTimezone()", get_zone>,
    method<"getOffset()", get_offset>,
    method<"getTimestamp()", get_timestamp>,
    method<"diff(DateTimeInterface $targetObject, bool $absolute = false)", difference>,
    method<"modify(string $modifier)", changing<modify>::copy>,
    method<"add(DateInterval $interval)", changing<add_interval>::copy>,
    method<"sub(DateInterval $interval)", changing<subtract_interval>::copy>,
    method<"setTimezone(DateTimeZone $timezone)", changing<set_zone>::copy>,
    method<"setTime(int $hour, int $minute, int $second = 0, int $microsecond = 0)", changing<set_time>::copy>,
    method<"setDate(int $year, int $month, int $day)", changing<set_date>::copy>,
    method<"setISODate(int $year, int $week, int $dayOfWeek = 1)", changing<set_iso_date>::copy>,
    method<"setTimestamp(int $timestamp)", changing<set_timestamp>::copy>,
    method<"static createFromMutable(DateTime $object)", create_called_from_object<"DateTime">>,
    method<"static createFromInterface(DateTimeInterface $object)", create_called_from_object<"DateTimeInterface">>,
    {},
};

} // namespace

extern constexpr vorn_function_entry date_time_functions[] = {
    fn<"date_create(string $datetime = \"now\", ?DateTimeZone $timezone = null): DateTime|false", create_from_text<&date_time_ce>>,
    fn<"date_create_immutable(string $datetime = \"now\", ?DateTimeZone $timezone = null): DateTimeImmutable|false", create_from_text<&immutable_ce>>,
    fn<"date_create_from_format(string $format, string $datetime, ?DateTimeZone $timezone = null): DateTime|false",
        create_from_format<&date_time_ce>>,
    fn<"date_create_immutable_from_format(string $format, string $datetime, ?DateTimeZone $timezone = null): DateTimeImmutable|false",
        create_from_format<&immutable_ce>>,
    fn<"date_get_last_errors(): array|false", last_errors>,
    fn<"date_format(DateTimeInterface $object, string $format): string", format_object>,
    fn<"date_modify(DateTime $object, string $modifier): DateTime|false", changing<modify>::itself>,
    fn<"date_add(DateTime $object, DateInterval $interval): DateTime", changing<add_interval>::itself>,
    fn<"date_sub(DateTime $object, DateInterval $interval): DateTime", changing<subtract_interval>::itself>,
    fn<"date_timezone_get(DateTimeInterface $object): DateTimeZone|false", get_zone>,
    fn<"date_timezone_set(DateTime $object, DateTimeZone $timezone): DateTime", changing<set_zone>::itself>,
    fn<"date_offset_get(DateTimeInterface $object): int", get_offset>,
    fn<"date_diff(DateTimeInterface $baseObject, DateTimeInterface $targetObject, bool $absolute = false): DateInterval", difference>,
    fn<"date_time_set(DateTime $object, int $hour, int $minute, int $second = 0, int $microsecond = 0): DateTime", changing<set_time>::itself>,
    fn<"date_date_set(DateTime $object, int $year, int $month, int $day): DateTime", changing<set_date>::itself>,
    fn<"date_isodate_set(DateTime $object, int $year, int $week, int $dayOfWeek = 1): DateTime", changing<set_iso_date>::itself>,
    fn<"date_timestamp_set(DateTime $object, int $timestamp): DateTime", changing<set_timestamp>::itself>,
    fn<"date_timestamp_get(DateTimeInterface $object): int", get_timestamp>,
    {},
};

// --- What the module's other classes use

void date::throw_not_initialized(const char* class_name)
{
    vorn_throw_error(nullptr, "The %s object has not been correctly initialized by its constructor", class_name);
}

horlo_time* date::time_of(vorn_object* object, const char* class_name)
{
    horlo_time* time = date_time_object::from(object)->time;
    if (!time) throw_not_initialized(class_name);
    return time;
}

vorn_object* date::new_date_time(vorn_class_entry* ce, horlo_time* time)
{
    qval object;
    if (object_init_ex(&object, ce) != 0) {
        if (time) horlo_time_dtor(time);
        return nullptr;
    }
    date_time_object::from(object.obj)->time = time;
    return object.obj;
}

void date::register_date_time_classes(const constant_row* formats)
{
    handlers = date_time_object::standard_handlers();
    handlers.free_obj = free;
    handlers.clone_obj = clone;
    handlers.compare = compare;
    handlers.get_properties_for = properties_for;
    interface_ce = register_class({ .name = "DateTimeInterface",
        .flags = VORN_CLASS_INTERFACE,
        .methods = interface_methods,
        .constants = formats,
        .interface_gets_implemented = only_for_dates });
    date_time_ce = register_class({ .name = "DateTime", .interfaces = { &interface_ce }, .methods = date_time_methods, .create_object = create });
    immutable_ce
        = register_class({ .name = "DateTimeImmutable", .interfaces = { &interface_ce }, .methods = immutable_methods, .create_object = create });
}
