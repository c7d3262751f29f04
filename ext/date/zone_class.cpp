/* DateTimeZone, and the functions that do the same. A zone is an offset, an abbreviation or an identifier of the database. */
#include <stdlib.h>

#include "Vorn/api/argument_errors.h"
#include "Vorn/base/errors.h"
#include "Vorn/objects/handlers.h"
#include "ext/date/objects.h"
#include "main/errors.h"
#include "main/services.h"

using namespace date;

vorn_class_entry* date::zone_ce;

zone_value date::zone_value::of(const horlo_time* time)
{
    return { int(time->zone_type), { time->utc_offset, time->zone_abbr, time->dst }, time->zone_info };
}

void date::zone_value::attach_to(horlo_time* time) const
{
    if (kind == HORLO_ZONE_OFFSET) horlo_set_zone_offset(time, fixed.utc_offset);
    if (kind == HORLO_ZONE_ABBREVIATION) horlo_set_zone_abbr(time, &fixed);
    if (kind == HORLO_ZONE_ID) horlo_set_zone(time, info);
}

vorn_string* date::zone_value::text() const
{
    if (kind == HORLO_ZONE_ID) return vorn_string_from_text(info->name);
    if (kind == HORLO_ZONE_ABBREVIATION) return vorn_string_from_text(fixed.abbr);
    const int offset = abs(int(fixed.utc_offset));
    return vorn_strpprintf(0, "%c%02d:%02d", fixed.utc_offset < 0 ? '-' : '+', offset / 3600, offset % 3600 / 60);
}

namespace {

vorn_object_handlers handlers;

vorn_object* create(vorn_class_entry* ce) { return &zone_object::create(ce, &handlers)->std; }

void set(vorn_object* object, zone_value zone)
{
    if (zone.kind == HORLO_ZONE_ABBREVIATION) zone.fixed.abbr = _estrdup(zone.fixed.abbr);
    const zone_value previous = std::exchange(zone_object::from(object)->zone, zone);
    if (previous.kind == HORLO_ZONE_ABBREVIATION) _efree(const_cast<char*>(previous.fixed.abbr));
}

/// False after a warning.
bool initialize(vorn_object* object, vorn_string* text)
{
    if (strlen(text->val) != text->len) {
        qel_error_docref(nullptr, E_WARNING, "Timezone must not contain null bytes");
        return false;
    }
    horlo_time* scratch = horlo_time_ctor();
    const char* end = text->val;
    int not_found;
    const int64_t offset = horlo_parse_zone_text(&end, &scratch->dst, scratch, &not_found, zone_database(), look_up_zone);
    const bool in_range = offset > -360000 && offset < 360000, is_zone = in_range && !not_found && !*end;
    if (is_zone) {
        scratch->utc_offset = int32_t(offset);
        set(object, zone_value::of(scratch));
    }
    horlo_time_dtor(scratch);
    if (!in_range)
        qel_error_docref(nullptr, E_WARNING, "Timezone offset is out of range (%s)", text->val);
    else if (!is_zone)
        qel_error_docref(nullptr, E_WARNING, "Unknown or bad timezone (%s)", text->val);
    return is_zone;
}

/// Null after throwing.
const zone_value* zone_of(vorn_object* object)
{
    const zone_value* zone = &zone_object::from(object)->zone;
    if (zone->kind != HORLO_ZONE_NONE) return zone;
    throw_not_initialized("DateTimeZone");
    return nullptr;
}

// --- Methods

void construct(vorn_object* self, native::path text)
{
    native::throwing_warnings mode(vorn_ce_exception);
    initialize(self, text);
}

vorn_object* open(native::path text)
{
    vorn_object* object = create(zone_ce);
    if (initialize(object, text)) return object;
    vorn_object_release(object);
    return nullptr;
}

vorn_string* get_name(vorn_object* self)
{
    const zone_value* zone = zone_of(self);
    return zone ? zone->text() : nullptr;
}

int64_t get_offset(vorn_object* self, vorn_object* date)
{
    const zone_value* zone = zone_of(self);
    const horlo_time* time = zone ? time_of(date, "DateTimeInterface") : nullptr;
    if (!time) return 0;
    if (zone->kind == HORLO_ZONE_ID) return horlo_zone_period_at(time->epoch_seconds, zone->info).offset;
    return zone->fixed.utc_offset + (zone->kind == HORLO_ZONE_ABBREVIATION ? zone->fixed.dst * 3600 : 0);
}

void add_transition(qval* list, int64_t seconds, const horlo_zone_period& period)
{
    constexpr std::string_view format = "Y-m-d\\TH:i:sO";
    qval entry;
    qval_set_new_array(&entry, 5);
    add_assoc_long(&entry, "ts", seconds);
    add_assoc_str(&entry, "time", qel_format_date(format.data(), format.size(), seconds, false));
    add_assoc_long(&entry, "offset", period.offset);
    add_assoc_bool(&entry, "isdst", period.is_dst);
    add_assoc_string(&entry, "abbr", period.abbr);
    vorn_hash_next_index_insert(list->arr, &entry);
}

/// What holds at the beginning, and every change before the end. Those that follow the zone's rule have no end: without one that is asked for, they
/// stop with the year 2037, as the lists of zone files do, and with 9999 in any case.
vorn_array* get_transitions(vorn_object* self, std::optional<int64_t> begin, std::optional<int64_t> end)
{
    const zone_value* value = zone_of(self);
    if (!value || value->kind != HORLO_ZONE_ID) return nullptr;
    const horlo_tzinfo* zone = value->info;
    constexpr int64_t end_of_2037 = 2145916799, end_of_9999 = 253402300799;
    const int64_t to = end.value_or(INT64_MAX), count = int64_t(zone->counts64.transitions);
    const int64_t last = std::max(count ? zone->transitions[count - 1] : INT64_MIN, to == INT64_MAX ? end_of_2037 : end_of_9999);
    qval list;
    qval_set_new_array(&list, 0);
    int64_t time = begin.value_or(INT64_MIN);
    do {
        add_transition(&list, time, horlo_zone_period_at(time, zone));
        time = horlo_next_zone_change(time, zone);
    } while (time < to && time <= last);
    return list.arr;
}

vorn_array* get_location(vorn_object* self)
{
    const zone_value* zone = zone_of(self);
    if (!zone || zone->kind != HORLO_ZONE_ID) return nullptr;
    horlo_locate_zone(zone->info);
    const auto& location = zone->info->location;
    qval array;
    qval_set_new_array(&array, 4);
    add_assoc_string(&array, "country_code", location.country_code);
    add_assoc_double(&array, "latitude", location.latitude);
    add_assoc_double(&array, "longitude", location.longitude);
    add_assoc_string(&array, "comments", location.comments);
    return array.arr;
}

vorn_array* list_abbreviations()
{
    qval lists;
    qval_set_new_array(&lists, 0);
    for (const horlo_abbr_row* row = horlo_abbr_table(); row->name; row++) {
        qval entry;
        qval_set_new_array(&entry, 3);
        add_assoc_bool(&entry, "dst", row->dst != 0);
        add_assoc_long(&entry, "offset", int64_t(row->utc_offset));
        if (row->zone_id)
            add_assoc_string(&entry, "timezone_id", row->zone_id);
        else
            add_assoc_null(&entry, "timezone_id");
        qval* list = vorn_hash_str_find(lists.arr, row->name, strlen(row->name));
        if (!list) {
            qval fresh;
            qval_set_new_array(&fresh, 0);
            list = vorn_hash_str_update(lists.arr, row->name, strlen(row->name), &fresh);
        }
        vorn_hash_next_index_insert(list->arr, &entry);
    }
    return lists.arr;
}

constexpr int64_t all_groups = 2047, all_with_old_names = 4095, per_country = 4096;

/// Each has a constant of the class.
constexpr struct {
    const char *constant, *prefix;
} groups[] = {
    { "AFRICA", "Africa/" },
    { "AMERICA", "America/" },
    { "ANTARCTICA", "Antarctica/" },
    { "ARCTIC", "Arctic/" },
    { "ASIA", "Asia/" },
    { "ATLANTIC", "Atlantic/" },
    { "AUSTRALIA", "Australia/" },
    { "EUROPE", "Europe/" },
    { "INDIAN", "Indian/" },
    { "PACIFIC", "Pacific/" },
    { "UTC", "UTC" },
};

bool is_in_groups(const char* id, int64_t wanted)
{
    for (size_t group = 0; group < std::size(groups); group++)
        if (wanted >> group & 1 && horlo_strncasecmp(id, groups[group].prefix, strlen(groups[group].prefix)) == 0) return true;
    return false;
}

vorn_array* list_identifiers(int64_t wanted, vorn_string* country)
{
    if (wanted == per_country && (!country || country->len != 2)) {
        vorn_argument_value_error(
            2, "must be a two-letter ISO 3166-1 compatible country code when argument #1 ($timezoneGroup) is DateTimeZone::PER_COUNTRY");
        return nullptr;
    }
    const horlo_tzdb* database = zone_database();
    int count;
    const horlo_tzdb_index_entry* index = horlo_zone_index(database, &count);
    qval list;
    qval_set_new_array(&list, 0);
    for (int i = 0; i < count; i++) {
        const unsigned char* head = database->data + index[i].pos;
        const bool is_listed = wanted == per_country ? memcmp(head + 5, country->val, 2) == 0
                                                     : wanted == all_with_old_names || (head[4] == 1 && is_in_groups(index[i].id, wanted));
        if (is_listed) add_next_index_string(&list, index[i].id);
    }
    return list.arr;
}

// --- Stored objects

bool restore(vorn_object* self, vorn_array* properties)
{
    const qval *kind = find(properties, "timezone_type"), *zone = find(properties, "timezone");
    if (kind && kind->type == QVAL_TYPE_LONG && zone && zone->type == QVAL_TYPE_STRING && initialize(self, string_ref(vorn_string_hold(zone->str))))
        return true;
    vorn_throw_error(nullptr, "Timezone initialization failed");
    return false;
}

// --- Handlers

void free(vorn_object* object)
{
    set(object, {});
    vorn_object_std_dtor(object);
}

vorn_object* clone(vorn_object* object)
{
    vorn_object* copy = create(object->ce);
    set(copy, zone_object::from(object)->zone);
    vorn_objects_clone_members(copy, object);
    return copy;
}

int compare(qval* first, qval* second)
{
    if (!are_alike(first, second)) return vorn_std_compare_objects(first, second);
    const zone_value &a = zone_object::from(first->obj)->zone, &b = zone_object::from(second->obj)->zone;
    if (a.kind == HORLO_ZONE_NONE || b.kind == HORLO_ZONE_NONE) {
        vorn_throw_error(nullptr, "Trying to compare uninitialized DateTimeZone objects");
        return 1;
    }
    if (a.kind != b.kind) {
        qel_error_docref(nullptr, E_WARNING, "Trying to compare different kinds of DateTimeZone objects");
        return 1;
    }
    if (a.kind == HORLO_ZONE_OFFSET) return a.fixed.utc_offset != b.fixed.utc_offset;
    return a.kind == HORLO_ZONE_ID ? strcmp(a.info->name, b.info->name) != 0 : strcmp(a.fixed.abbr, b.fixed.abbr) != 0;
}

vorn_array* properties_for(vorn_object* object, int)
{
    qval properties = copied_properties(object);
    const zone_value& zone = zone_object::from(object)->zone;
    if (zone.kind != HORLO_ZONE_NONE) {
        add_assoc_long(&properties, "timezone_type", zone.kind);
        add_assoc_str(&properties, "timezone", zone.text());
    }
    return properties.arr;
}

// --- Tables

constexpr vorn_function_entry methods[] = {
    method<"__construct(string $timezone)", construct>,
    method<"getName()", get_name>,
    method<"getOffset(DateTimeInterface $datetime)", get_offset>,
    method<"getTransitions(int $timestampBegin = QEL_INT_MIN, int $timestampEnd = QEL_INT_MAX)", get_transitions>,
    method<"getLocation()", get_location>,
    method<"static listAbbreviations()", list_abbreviations>,
    method<"static listIdentifiers(int $timezoneGroup = 2047, ?string $countryCode = null)", list_identifiers>,
    method<"__wakeup()", wake_up<restore>>,
    method<"static __set_state(array $array)", set_state<&zone_ce, restore>>,
    {},
};

} // namespace

extern constexpr vorn_function_entry zone_class_functions[] = {
    fn<"timezone_open(string $timezone): DateTimeZone|false", open>,
    fn<"timezone_name_get(DateTimeZone $object): string", get_name>,
    fn<"timezone_offset_get(DateTimeZone $object, DateTimeInterface $datetime): int", get_offset>,
    fn<"timezone_transitions_get(DateTimeZone $object, int $timestampBegin = QEL_INT_MIN, int $timestampEnd = QEL_INT_MAX): array|false",
        get_transitions>,
    fn<"timezone_location_get(DateTimeZone $object): array|false", get_location>,
    fn<"timezone_identifiers_list(int $timezoneGroup = 2047, ?string $countryCode = null): array", list_identifiers>,
    fn<"timezone_abbreviations_list(): array", list_abbreviations>,
    {},
};

vorn_object* date::new_zone(const zone_value& zone)
{
    vorn_object* object = create(zone_ce);
    set(object, zone);
    return object;
}

void date::register_zone_class()
{
    handlers = zone_object::standard_handlers();
    handlers.free_obj = free;
    handlers.clone_obj = clone;
    handlers.compare = compare;
    handlers.get_properties_for = properties_for;
    zone_ce = register_class({ .name = "DateTimeZone", .methods = methods, .create_object = create });
    for (size_t group = 0; group < std::size(groups); group++)
        vorn_declare_class_constant_long(zone_ce, groups[group].constant, strlen(groups[group].constant), int64_t(1) << group);
    vorn_declare_class_constant_long(zone_ce, VORN_LITERAL("ALL"), all_groups);
    vorn_declare_class_constant_long(zone_ce, VORN_LITERAL("ALL_WITH_BC"), all_with_old_names);
    vorn_declare_class_constant_long(zone_ce, VORN_LITERAL("PER_COUNTRY"), per_country);
}
