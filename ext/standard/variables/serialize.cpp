/* Values as text that unserialize() reads back.

       N;   b:1;   i:5;   d:0.5;   s:2:"ab";   a:COUNT:{KEY VALUE …}   O:3:"Foo":COUNT:{KEY VALUE …}   C:3:"Foo":LENGTH:{…}

   Every value has a number, the outermost 1, in the order in which they begin. An object met again is "r:NUMBER;", a reference met again is
   "R:NUMBER;" (and takes no number itself).

   Invariant: a payload whose address stands in `seen` is held until the text is finished, so no other one can take its address. Methods of
   the objects run in between and may drop what is being written: arrays and property tables are held while their members are. */
#include <charconv>

#include "Vorn/api/call.h"
#include "Vorn/api/function.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/nesting.h"
#include "Vorn/base/property_names.h"
#include "Vorn/objects/handlers.h"
#include "Vorn/objects/properties.h"
#include "Vorn/objects/store.h"
#include "Vorn/vm/properties.h"
#include "ext/standard/variables/address_map.h"
#include "ext/standard/variables/variables.h"
#include "main/errors.h"
#include "main/globals.h"

namespace {

/// A reference that only its array holds, and that leads to an array being written.
struct open_reference {
    const vorn_reference* reference;
    const open_reference* outer;
};

constexpr int64_t failed = -1; // in `seen`: the object could not be written

} // namespace

struct qel_var_serialize_state {
    address_map seen; // payloads of objects and references -> their numbers
    int64_t counter; // the number of the last value
    uint32_t users; // calls that write with this numbering
    const open_reference* innermost;
    bool has_run_methods; // which can have left cycles that only `seen` still leads to
};

namespace {

void write(smart_str* text, qval* value, qel_var_serialize_state* state);

/// What stands between "{" and "}" of an array or object.
struct member_list {
    vorn_array* table; // held, unless `object` is set
    uint32_t count;
    bool skips_class_name; // the property in which objects of a missing class keep its name
    vorn_object* object; // the table is that of the class's declared properties, and this object has their values
};

void append_number(smart_str* text, char tag, int64_t number, char end)
{
    char* start = smart_str_extend(text, 24);
    char* at = start;
    *at++ = tag;
    *at++ = ':';
    at = std::to_chars(at, start + 23, number).ptr;
    *at++ = end;
    text->s->len -= size_t(start + 24 - at);
}

void append_string(smart_str* text, const char* bytes, size_t length)
{
    append_number(text, 's', int64_t(length), ':');
    char* at = smart_str_extend(text, length + 3);
    *at = '"';
    memcpy(at + 1, bytes, length);
    at[length + 1] = '"';
    at[length + 2] = ';';
}

void append_key(smart_str* text, const vorn_element& element)
{
    if (element.val.type == QVAL_TYPE_PTR) {
        const vorn_string* name = (static_cast<vorn_property_info*>(element.val.ptr))->name;
        append_string(text, name->val, name->len);
    } else if (element.key)
        append_string(text, element.key->val, element.key->len);
    else
        append_number(text, 'i', int64_t(element.h), ';');
}

void append_null(smart_str* text) { smart_str_appendl(text, VORN_LITERAL("N;")); }

/// `O:3:"Foo":`
void append_class(smart_str* text, char tag, const vorn_string* name)
{
    append_number(text, tag, int64_t(name->len), ':');
    smart_str_appendc(text, '"');
    smart_str_append(text, name);
    smart_str_appendl(text, VORN_LITERAL("\":"));
}

/// Gives an object or reference its number. False when it has one already: the text then refers to it. A reference to an object that stands
/// somewhere else, too, has a number of its own: nothing ties it to that place.
bool is_first_meeting(smart_str* text, const qval* value, qel_var_serialize_state* state)
{
    for (;; value = &value->ref->val) {
        const bool is_reference = value->type == QVAL_TYPE_REFERENCE;
        bool is_new;
        const int64_t number = *state->seen.take(value->counted, state->counter, &is_new);
        if (is_new) {
            value->counted->refcount++;
            if (!is_reference || value->ref->val.type != QVAL_TYPE_OBJECT) return true;
            continue;
        }
        if (is_reference) state->counter--;
        if (number == failed)
            append_null(text);
        else
            append_number(text, is_reference ? 'R' : 'r', number, ';');
        return false;
    }
}

/// The object's class has __serialize.
bool open_with_serialize(smart_str* text, vorn_object* object, member_list* members)
{
    qval data;
    qval_set_undef(&data);
    vorn_call_known_function(object->ce->serialize_func, object, object->ce, &data, 0, nullptr, nullptr);
    if (executor_globals.exception || data.type != QVAL_TYPE_ARRAY) {
        qval_release(&data);
        if (!executor_globals.exception) vorn_type_error("%s::__serialize() must return an array", object->ce->name->val);
        return false;
    }
    append_class(text, 'O', object->ce->name);
    *members = { data.arr, vorn_array_count(data.arr) };
    return true;
}

void append_custom(smart_str* text, const vorn_string* class_name, const char* bytes, size_t length)
{
    append_class(text, 'C', class_name);
    smart_str_append_unsigned(text, length);
    smart_str_appendl(text, VORN_LITERAL(":{"));
    smart_str_appendl(text, bytes, length);
    smart_str_appendc(text, '}');
}

/// The object's class writes itself. Calls to serialize() that it makes go on with this numbering.
void write_custom(smart_str* text, qval* object, qel_var_serialize_state* state)
{
    vorn_class_entry* ce = object->obj->ce;
    unsigned char* bytes = nullptr;
    size_t length = 0;
    int outcome;
    {
        const temporarily unlocked(basic_globals.serialize_lock, 0);
        const temporarily shared(basic_globals.serialize_state, state);
        outcome = ce->serialize(object, &bytes, &length, state);
    }
    if (outcome == 0) {
        append_custom(text, ce->name, reinterpret_cast<const char*>(bytes), length);
    } else {
        *state->seen.value_of(object->obj) = failed;
        append_null(text);
    }
    if (bytes) _efree(bytes);
}

/// The object's class is missing, and had written it by itself: that is repeated.
void write_payload(smart_str* text, const vorn_string* class_name, qel_incomplete_payload* payload, qel_var_serialize_state* state)
{
    smart_str value = {};
    if (!payload->text) write(&value, &payload->value, state);
    const vorn_string* bytes = payload->text ? payload->text : value.s;
    append_custom(text, class_name, bytes->val, bytes->len);
    smart_str_free(&value);
}

/// Adds the property under one of its possible keys to what is written. True when the object has it.
bool select_property(vorn_object* object, vorn_array* properties, vorn_array* selection, vorn_string* key, const vorn_string* name)
{
    qval* value = vorn_hash_find(properties, key);
    if (!value) return false;
    if (value->type == QVAL_TYPE_INDIRECT) {
        value = value->indirect;
        // A typed property without a value is left out in silence.
        if (value->type == QVAL_TYPE_UNDEF) return vorn_get_typed_property_info_for_slot(object, value) != nullptr;
    }
    if (vorn_hash_add(selection, key, value))
        qval_hold(value);
    else
        qel_error_docref(nullptr, E_NOTICE, "\"%s\" is returned from __sleep() multiple times", name->val);
    return true;
}

bool select_by_name(vorn_object* object, vorn_array* properties, vorn_array* selection, vorn_string* name)
{
    if (select_property(object, properties, selection, name, name)) return true;
    const vorn_string* class_name = object->ce->name;
    for (std::string_view owner : { std::string_view(class_name->val, class_name->len), std::string_view("*") }) {
        if (executor_globals.exception) return true;
        vorn_string* key = vorn_mangle_property_name(owner.data(), owner.size(), name->val, name->len, false);
        const bool found = select_property(object, properties, selection, key, name);
        vorn_string_release(key);
        if (found) return true;
    }
    return false;
}

void warn_about_names(const vorn_object* object)
{
    qel_error_docref(nullptr, E_WARNING, "%s::__sleep() should return an array only containing the names of instance-variables to serialize",
        object->ce->name->val);
}

/// The properties that __sleep has named. Null with an exception pending.
vorn_array* select_properties(vorn_object* object, vorn_array* names)
{
    qval cell;
    qval_set_object(&cell, object);
    array_ref selection(vorn_new_array(vorn_array_count(names)));
    vorn_array* properties = vorn_get_properties_for(&cell, VORN_PROPERTIES_FOR_SERIALIZE);
    if (properties) {
        for (auto [h, key, value] : followed_elements(names)) {
            qval entry;
            qval_copy_deref(&entry, value);
            if (entry.type != QVAL_TYPE_STRING) warn_about_names(object);
            const string_ref name(executor_globals.exception ? nullptr : qval_try_get_string_func(&entry));
            qval_release(&entry);
            if (name && !select_by_name(object, properties, selection, name) && !executor_globals.exception)
                qel_error_docref(nullptr, E_WARNING, "\"%s\" returned as member variable from __sleep() but does not exist", name->val);
            if (executor_globals.exception) break;
        }
        vorn_release_properties(properties);
    }
    return executor_globals.exception ? nullptr : selection.give_away();
}

/// The object's class has __sleep.
bool open_with_sleep(smart_str* text, vorn_object* object, member_list* members)
{
    qval method, self, names;
    qval_set_bytes(&method, VORN_LITERAL("__sleep"));
    qval_set_object(&self, object);
    qval_set_undef(&names);
    const int outcome = call_user_function(&self, &method, &names, 0, nullptr);
    qval_release(&method);
    vorn_array* list = nullptr;
    if (names.type == QVAL_TYPE_ARRAY)
        list = names.arr;
    else if (names.type == QVAL_TYPE_OBJECT)
        list = names.obj->handlers->get_properties(names.obj);
    if (outcome == 0 && names.type != QVAL_TYPE_UNDEF && !list && !executor_globals.exception) warn_about_names(object);
    vorn_array* selection = nullptr;
    if (list && !executor_globals.exception) // properties of an object can change while they are read as names
        selection = select_properties(object, array_ref(vorn_array_hold(list)));
    qval_release(&names);
    if (!selection) {
        if (!executor_globals.exception) append_null(text);
        return false;
    }
    append_class(text, 'O', object->ce->name);
    *members = { selection, vorn_array_count(selection) };
    return true;
}

/// An object with nothing but declared properties needs no table of its own for being written.
bool has_declared_properties_only(vorn_object* object, member_list* members)
{
    const vorn_object_handlers* handlers = object->handlers;
    if (object->properties || handlers->get_properties != vorn_std_get_properties || handlers->get_properties_for) return false;
    uint32_t count = 0;
    for (vorn_element element : elements(&object->ce->properties_info)) {
        const auto* info = static_cast<const vorn_property_info*>(element.val.ptr);
        if (info->flags & VORN_ACC_CHANGED) return false; // an ancestor has a private one of the same name
        count += !(info->flags & VORN_ACC_STATIC) && vorn_property_slot(object, info->offset)->type != QVAL_TYPE_UNDEF;
    }
    *members = { &object->ce->properties_info, count, false, object };
    return true;
}

/// Writes the object's head and says what its members are. False when nothing is left to write.
[[gnu::noinline]] bool open_object(smart_str* text, vorn_object* object, member_list* members, qel_var_serialize_state* state)
{
    vorn_class_entry* ce = object->ce;
    qval cell;
    qval_set_object(&cell, object);
    const bool is_incomplete = ce == qel_ce_incomplete_class,
               has_sleep = !is_incomplete && vorn_hash_str_find(&ce->function_table, VORN_LITERAL("__sleep"));
    state->has_run_methods |= has_sleep || ce->serialize_func || ce->serialize;
    if (ce->serialize_func) return open_with_serialize(text, object, members);
    if (ce->serialize) {
        write_custom(text, &cell, state);
        return false;
    }
    if (has_sleep) return open_with_sleep(text, object, members);
    vorn_string* stored_name = is_incomplete ? qel_lookup_class_name(object) : nullptr;
    if (stored_name) {
        qel_incomplete_payload* payload = qel_payload_of_incomplete(object);
        if (payload->text || payload->value.type != QVAL_TYPE_UNDEF) {
            write_payload(text, stored_name, payload, state);
            vorn_string_release(stored_name);
            return false;
        }
    }
    append_class(text, 'O', stored_name ? stored_name : ce->name);
    if (has_declared_properties_only(object, members)) return true;
    vorn_array* table = vorn_get_properties_for(&cell, VORN_PROPERTIES_FOR_SERIALIZE);
    uint32_t count = table ? vorn_array_count(table) : 0;
    if (stored_name) {
        count--;
        vorn_string_release(stored_name);
    }
    *members = { table ? table : VORN_EMPTY_ARRAY, count, stored_name != nullptr };
    return true;
}

[[gnu::noinline]] void write_scalar(smart_str* text, const qval* value)
{
    switch (value->type) {
    case QVAL_TYPE_NULL: return append_null(text);
    case QVAL_TYPE_FALSE: return smart_str_appendl(text, VORN_LITERAL("b:0;"));
    case QVAL_TYPE_TRUE: return smart_str_appendl(text, VORN_LITERAL("b:1;"));
    case QVAL_TYPE_LONG: return append_number(text, 'i', value->lval, ';');
    case QVAL_TYPE_STRING: return append_string(text, value->str->val, value->str->len);
    case QVAL_TYPE_DOUBLE:
        smart_str_appendl(text, VORN_LITERAL("d:"));
        smart_str_append_double(text, value->dval, int(core_globals.serialize_precision), false);
        return smart_str_appendc(text, ';');
    default: return smart_str_appendl(text, VORN_LITERAL("i:0;"));
    }
}

bool is_open(const qel_var_serialize_state* state, const vorn_reference* reference)
{
    for (const open_reference* open = state->innermost; open; open = open->outer)
        if (open->reference == reference) return true;
    return false;
}

bool is_class_name(const vorn_string* key) { return key && vorn_string_equals_literal(key, QEL_INCOMPLETE_CLASS_NAME_PROPERTY); }

qval* member_value(const member_list& members, const vorn_element& element)
{
    if (!members.object) return qval_follow_indirect(&element.val);
    const auto* info = static_cast<const vorn_property_info*>(element.val.ptr);
    return info->flags & VORN_ACC_STATIC ? nullptr : vorn_property_slot(members.object, info->offset);
}

/// The members that were announced at this place of the text, `missing` of which have gone since, or come when it is negative.
[[gnu::noinline, gnu::cold]] void correct_count(smart_str* text, size_t place, int64_t missing)
{
    const char *start = text->s->val + place, *end = text->s->val + text->s->len;
    int64_t announced = 0;
    const char* behind = std::from_chars(start, end, announced).ptr;
    const string_ref members(vorn_string_init(behind, size_t(end - behind), false));
    text->s->len = place;
    smart_str_append_long(text, announced - missing);
    smart_str_append(text, members);
}

/// Recurses once for each level of the data, so its frame stays small.
void write(smart_str* text, qval* value, qel_var_serialize_state* state)
{
    if (executor_globals.exception) return;
    vorn_check_nesting();
    state->counter++;
    if (value->type == QVAL_TYPE_OBJECT || value->type == QVAL_TYPE_REFERENCE) {
        if (!is_first_meeting(text, value, state)) return;
        value = qval_deref(value);
    }
    member_list members;
    if (value->type == QVAL_TYPE_ARRAY) {
        members = { vorn_array_hold(value->arr), vorn_array_count(value->arr) };
        smart_str_appendl(text, VORN_LITERAL("a:"));
    } else if (value->type != QVAL_TYPE_OBJECT)
        return write_scalar(text, value);
    else if (!open_object(text, value->obj, &members, state))
        return;

    // Methods that run meanwhile can fill and empty the slots of declared properties.
    const size_t count_place = text->s->len;
    int64_t missing = members.count;
    smart_str_append_unsigned(text, members.count);
    smart_str_appendl(text, VORN_LITERAL(":{"));
    for (vorn_element element : elements(members.table)) {
        qval* member = member_value(members, element);
        if (!member || member->type == QVAL_TYPE_UNDEF || (members.skips_class_name && is_class_name(element.key))) continue;
        append_key(text, element);
        missing--;
        // Arrays can only contain themselves through a reference. One with several holders has a number, the others are followed here.
        open_reference open = { nullptr, state->innermost };
        bool is_circle = false;
        if (member->type == QVAL_TYPE_REFERENCE && member->ref->header.refcount == 1) {
            if (member->ref->val.type == QVAL_TYPE_ARRAY) {
                open.reference = member->ref;
                is_circle = is_open(state, member->ref);
                state->innermost = &open;
            }
            member = &member->ref->val;
        }
        if (is_circle || (member->type == QVAL_TYPE_ARRAY && member->arr == members.table)) {
            state->counter++;
            append_null(text);
        } else
            write(text, member, state);
        state->innermost = open.outer;
    }
    if (missing) correct_count(text, count_place, missing);
    smart_str_appendc(text, '}');
    if (!members.object) vorn_array_release(members.table);
}

vorn_string* serialize(qval* value)
{
    smart_str text = {};
    qel_var_serialize_state* state = qel_var_serialize_init();
    qel_var_serialize(&text, value, &state);
    qel_var_serialize_destroy(state);
    if (!executor_globals.exception) return smart_str_extract(&text);
    smart_str_free(&text);
    return nullptr;
}

} // namespace

qel_var_serialize_state* qel_var_serialize_init()
{
    qel_var_serialize_state* state = basic_globals.serialize_lock ? nullptr : basic_globals.serialize_state;
    if (!state) state = static_cast<qel_var_serialize_state*>(_ecalloc(1, sizeof(qel_var_serialize_state)));
    state->users++;
    basic_globals.serialize_lock++;
    return state;
}

void qel_var_serialize_destroy(qel_var_serialize_state* state)
{
    if (--state->users == 0) {
        for (uint32_t i = 0; i < state->seen.size; i++) {
            auto* payload = static_cast<vorn_refcounted*>(const_cast<void*>(state->seen.entries[i].address));
            if (!payload) continue;
            if (--payload->refcount == 0)
                rc_dtor_func(payload);
            else if (state->has_run_methods)
                vorn_check_possible_root(payload);
        }
        state->seen.free();
        _efree(state);
    }
    basic_globals.serialize_lock--;
}

void qel_var_serialize(smart_str* text, qval* value, qel_var_serialize_state** state)
{
    write(text, value, *state);
    smart_str_0(text);
}

extern constexpr vorn_function_entry serialize_functions[] = {
    fn<"serialize(mixed $value): string", serialize>,
    {},
};
