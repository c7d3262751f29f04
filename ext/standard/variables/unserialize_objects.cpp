/* The two records of objects: their class, which may be missing or not allowed, and their properties under today's declarations. */
#include "Vorn/api/builders.h"
#include "Vorn/api/call.h"
#include "Vorn/api/classes.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/nesting.h"
#include "Vorn/base/property_names.h"
#include "Vorn/objects/interfaces.h"
#include "Vorn/objects/properties.h"
#include "Vorn/objects/store.h"
#include "Vorn/vm/properties.h"
#include "Vorn/vm/typed.h"
#include "ext/standard/variables/unserialize.h"
#include "main/errors.h"
#include "main/globals.h"

namespace unserializer {

namespace {

// --- The class

/// Asks the function of the setting "unserialize_callback_func" to define the class. Null: it did not.
vorn_class_entry* ask_callback(vorn_string* name)
{
    const char* callback = core_globals.unserialize_callback_func;
    if (!callback || !*callback) return nullptr;
    qval function, argument, result;
    // The setting may change while the function runs.
    qval_set_text(&function, callback);
    qval_set_string(&argument, name);
    qval_set_undef(&result);
    const int outcome = call_user_function(nullptr, &function, &result, 1, &argument);
    qval_release(&result);
    vorn_class_entry* ce = nullptr;
    if (!executor_globals.exception) {
        if (outcome != 0)
            qel_error_docref(nullptr, E_WARNING, "defined (%s) but not found", function.str->val);
        else if (!(ce = vorn_lookup_class(name)) && !executor_globals.exception)
            qel_error_docref(nullptr, E_WARNING, "Function %s() hasn't defined the class it was called for", function.str->val);
    }
    vorn_string_release(function.str);
    return ce;
}

/// Null with an exception pending. A class that is missing or not allowed is the incomplete one.
vorn_class_entry* find_class(qel_var_unserialize_state* state, vorn_string* name)
{
    if (state->allowed_classes) {
        vorn_string* lower_case = vorn_string_tolower(name);
        const bool is_allowed = vorn_hash_exists(state->allowed_classes, lower_case);
        vorn_string_release(lower_case);
        if (!is_allowed) return qel_ce_incomplete_class;
    }
    vorn_class_entry* ce = vorn_lookup_class(name);
    if (!ce && !executor_globals.exception) ce = ask_callback(name);
    if (executor_globals.exception) return nullptr;
    return ce ? ce : qel_ce_incomplete_class;
}

/// `O:LENGTH:"NAME":`, with the cursor left on the quote behind the name. The name is held by the state.
vorn_class_entry* read_class(reader* from)
{
    qel_var_unserialize_state* state = from->state;
    const unsigned char *start = from->cursor, *end = from->end;
    uint64_t length;
    const unsigned char* name = end - start > 2 && start[1] == ':' ? read_count(start + 2, end, &length) : nullptr;
    if (!name || end - name < 2 || name[0] != ':' || name[1] != '"') return nullptr;
    name += 2;
    from->cursor = start + 2;
    if (!length || uint64_t(end - name) < length) return nullptr;
    from->cursor = name + length;
    if (from->cursor >= end || *from->cursor != '"') return nullptr;
    if (from->cursor + 1 >= end || from->cursor[1] != ':') {
        from->cursor++;
        return nullptr;
    }
    if (state->ce && vorn_string_equals_bytes(state->class_name, reinterpret_cast<const char*>(name), length)) return state->ce;

    vorn_string* string = vorn_string_init(reinterpret_cast<const char*>(name), length, false);
    state->ce = nullptr;
    if (!vorn_is_valid_class_name(string)) {
        vorn_string_release(string);
        from->cursor = start;
        return nullptr;
    }
    vorn_class_entry* ce = find_class(state, string);
    if (state->class_name) vorn_string_release(state->class_name);
    state->class_name = string;
    if (ce != qel_ce_incomplete_class) state->ce = ce; // the next one may find the class
    return ce;
}

// --- C records: the class reads the bytes by itself

/// A decimal behind `":`, with the cursor left behind the two bytes after it, which may be beyond the end.
int64_t read_length(reader* from)
{
    const unsigned char *at = from->cursor + 2, *end = from->end;
    const bool is_negative = at < end && *at == '-';
    if (at < end && (*at == '-' || *at == '+')) at++;
    uint64_t number = 0;
    const unsigned char* behind = read_count(at, end, &number);
    from->cursor = (behind ? behind : at) + 2;
    if (behind && number > INT64_MAX) {
        qel_error_docref(nullptr, E_WARNING, "Numerical result out of range");
        behind = nullptr;
    }
    return behind && !is_negative ? int64_t(number) : -1;
}

/// Keeps what a missing class has written. The class will read it with this text's numbering, as whatever follows refers to values in it: so a
/// serialized value is read as one.
void keep_payload(reader* from, vorn_object* object, size_t length)
{
    qel_var_unserialize_state* state = from->state;
    qel_incomplete_payload* payload = qel_payload_of_incomplete(object);
    const size_t first_slot = state->slot_count;
    const unsigned char *at = from->cursor, *end = at + length;
    vorn_check_nesting();
    if (may_go_deeper(state)) {
        state->depth++;
        const bool is_value = qel_var_unserialize(&payload->value, &at, end, &state) && at == end;
        state->depth--;
        if (is_value) return;
        state->slot_count = first_slot;
        qval_copy_value(take_cells(state, 1), &payload->value);
        qval_set_undef(&payload->value);
    }
    payload->text = vorn_string_init(reinterpret_cast<const char*>(from->cursor), length, false);
}

outcome read_custom(reader* from, qval* place, vorn_class_entry* ce)
{
    qel_var_unserialize_state* state = from->state;
    const int64_t length = read_length(from), present = from->end - from->cursor;
    if (length < 0 || length >= present) {
        vorn_error(E_WARNING, "Insufficient data for unserializing - %ld required, %ld present", length, present);
        return outcome::failed;
    }
    if (from->cursor[length] != '}') return outcome::failed;
    if (!ce->unserialize) {
        vorn_error(E_WARNING, "Class %s has no unserializer", ce->name->val);
        if (object_init_ex(place, ce) != 0) return outcome::failed;
        if (ce == qel_ce_incomplete_class) {
            vorn_object* object = place->obj;
            hold(state, place); // slots will lie in it
            qel_store_class_name(object, state->class_name);
            keep_payload(from, object, size_t(length));
        }
    } else {
        hold_all_containers(state);
        const temporarily unlocked(basic_globals.serialize_lock, 0);
        const temporarily shared(basic_globals.unserialize_state, state);
        if (ce->unserialize(place, ce, from->cursor, size_t(length), state) != 0) return outcome::failed;
    }
    from->cursor += length + 1;
    if (state->holds_containers && place->type == QVAL_TYPE_OBJECT) hold(state, place);
    return outcome::finished;
}

// --- O records

/// A new object, whose class the state knows. False with an exception pending.
bool create(reader* from, qval* place, vorn_class_entry* ce)
{
    qel_var_unserialize_state* state = from->state;
    if (object_init_ex(place, ce) != 0) return false;
    if (ce == qel_ce_incomplete_class) qel_store_class_name(place->obj, state->class_name);
    if (state->holds_containers) hold(state, place);
    return true;
}

/// The property that a key of the text means in this class: private and protected names are mapped to today's declaration. Null: the object's
/// table is asked for `*table_key`, which the caller releases. False: the key is malformed.
bool find_declaration(vorn_class_entry* ce, const known_key* key, vorn_property_info** property, vorn_string** table_key)
{
    *property = nullptr;
    *table_key = vorn_string_hold(key->string);
    if (!ce->properties_info.element_count) return true;
    const char *owner, *name;
    size_t length;
    if (vorn_unmangle_property_name_ex(key->string, &owner, &name, &length) != 0) return false;
    auto* info = static_cast<vorn_property_info*>(vorn_hash_str_find_ptr(&ce->properties_info, name, length));
    const bool names_owner = owner && *owner != '*';
    if (!info || (names_owner && !vorn_string_equals_bytes_ci(ce->name, owner, strlen(owner)))) return true;
    vorn_string_release(*table_key);
    if (info->flags & VORN_ACC_PRIVATE && names_owner)
        *table_key = vorn_mangle_property_name(owner, strlen(owner), name, length, false);
    else
        *table_key = vorn_string_hold(info->name);
    if (!(info->flags & VORN_ACC_STATIC) && vorn_string_equals(*table_key, info->name)) *property = info;
    return true;
}

/// A table that has room for all that is still to come, so that it does not move.
vorn_array* table_with_room(qel_var_unserialize_state* state, container* members)
{
    vorn_object* object = members->object;
    vorn_array* table = object->handlers->get_properties(object);
    if (table == members->table) return table;
    if (object->properties == table) {
        vorn_separate_object_properties(object);
        table = object->properties;
    }
    if (vorn_hash_is_packed(table)) vorn_hash_packed_to_hash(table);
    vorn_hash_extend(table, table->used + members->left, false);
    if (state->holds_containers || object->handlers->get_properties != vorn_std_get_properties) hold_properties(state, table);
    return members->table = table;
}

/// The declared slot, emptied.
qval* empty_slot(qel_var_unserialize_state* state, container* members, qval* slot, vorn_property_info* typed)
{
    if (typed) {
        if (slot->type == QVAL_TYPE_REFERENCE) vorn_ref_del_type_source(&slot->ref->sources, typed);
        if (int64_t* known = state->typed_slots.value_of(slot)) *known = 0;
    }
    if (qval_is_counted(slot)) qval_copy_value(take_cells(state, 1), slot);
    qval_set_undef(slot);
    members->typed = typed;
    return slot;
}

} // namespace

outcome open_object(reader* from, qval* place, container* members)
{
    const bool is_custom = *from->cursor == 'C';
    vorn_class_entry* ce = read_class(from);
    if (!ce) return outcome::failed;
    if (is_custom) return read_custom(from, place, ce);

    if (from->end - from->cursor <= 2) {
        vorn_error(E_WARNING, "Bad unserialize data");
        return outcome::failed;
    }
    const int64_t present = from->end - from->cursor, count = read_length(from);
    if (count < 0 || count > present) return outcome::failed;
    const bool has_unserialize = ce != qel_ce_incomplete_class && ce->unserialize_func;
    if (ce->serialize && !has_unserialize) {
        vorn_error(E_WARNING, "Erroneous data format for unserializing '%s'", ce->name->val);
        return outcome::failed;
    }
    if (count > INT32_MAX || !create(from, place, ce)) return outcome::failed;

    *members = { container::properties, false, uint32_t(count), nullptr, place->obj, nullptr };
    if (has_unserialize) {
        members->kind = container::data;
        members->table = vorn_new_array(uint32_t(count));
        vorn_hash_real_init_mixed(members->table);
    } else
        members->needs_wakeup = ce != qel_ce_incomplete_class && vorn_hash_str_find(&ce->function_table, VORN_LITERAL("__wakeup"));
    if (may_go_deeper(from->state)) return outcome::has_members;
    close_object(from, members, false);
    return outcome::failed;
}

qval* next_property(reader* from, container* members, known_key* key)
{
    qel_var_unserialize_state* state = from->state;
    vorn_object* object = members->object;
    vorn_class_entry* ce = object->ce;
    members->typed = nullptr;
    vorn_property_info* property = key->ce == ce ? key->property : nullptr;
    vorn_string* table_key = nullptr;
    if (!property) {
        if (!find_declaration(ce, key, &property, &table_key)) {
            vorn_string_release(table_key);
            return nullptr;
        }
        key->ce = ce;
        key->property = property;
    }
    qval* place;
    if (property && object->handlers->get_properties == vorn_std_get_properties) {
        place = empty_slot(state, members, vorn_property_slot(object, property->offset), vorn_type_is_set(property->type) ? property : nullptr);
    } else {
        if (!table_key) table_key = vorn_string_hold(property->name);
        vorn_array* table = table_with_room(state, members);
        place = vorn_hash_find(table, table_key);
        if (!place)
            place = vorn_hash_add_empty_element(table, table_key);
        else if (place->type == QVAL_TYPE_INDIRECT)
            place = empty_slot(state, members, place->indirect, vorn_get_typed_property_info_for_slot(object, place->indirect));
        else {
            if (qval_is_counted(place)) qval_copy_value(take_cells(state, 1), place);
            qval_set_null(place);
        }
    }
    if (table_key) vorn_string_release(table_key);
    return place;
}

bool finish_property(reader* from, container* members, qval* place, bool read)
{
    vorn_property_info* typed = members->typed;
    if (!typed) return read;
    if (read && !vorn_verify_prop_assignable_by_ref(typed, place, true)) {
        qval_copy_value(take_cells(from->state, 1), place);
        qval_set_undef(place);
        return false;
    }
    if (place->type == QVAL_TYPE_REFERENCE) {
        // Only in its place when the type is known: there may be no memory for that.
        vorn_reference* reference = place->ref;
        qval_set_undef(place);
        vorn_ref_add_type_source(&reference->sources, typed);
        qval_set_reference(place, reference);
    } else if (read) {
        bool is_new;
        *from->state->typed_slots.take(place, 0, &is_new) = int64_t(typed);
    }
    return read;
}

bool close_object(reader* from, container* members, bool complete)
{
    vorn_object* object = members->object;
    const bool has_data = members->kind == container::data;
    if (!complete) {
        if (has_data || members->needs_wakeup) object->header.type_info |= VORN_DESTRUCTOR_CALLED;
        if (has_data) qval_set_array(take_cells(from->state, 1), members->table);
        return false;
    }
    if (has_data || members->needs_wakeup) {
        qval* cells = take_cells(from->state, 1 + has_data);
        vorn_object_hold(object);
        qval_set_object(cells, object);
        cells->u2 = has_data ? needs_unserialize : needs_wakeup;
        if (has_data) qval_set_array(cells + 1, members->table);
    }
    return close_brace(from);
}

} // namespace unserializer
