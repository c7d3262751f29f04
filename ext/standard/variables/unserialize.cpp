/* Reads the text that serialize() writes, whoever wrote it: nothing in it is trusted.

   Every count is compared with what is left before memory is taken for it. The cursor can stand two bytes beyond the end, behind the count of
   an object: it is always compared with >=. */
#include <algorithm>

#include "Vorn/api/call.h"
#include "Vorn/api/function.h"
#include "Vorn/api/ini.h"
#include "Vorn/api/parse.h"
#include "Vorn/base/characters.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/decimal.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/nesting.h"
#include "Vorn/base/owned.h"
#include "Vorn/objects/store.h"
#include "Vorn/vm/typed.h"
#include "Vorn/vm/variables.h"
#include "ext/standard/variables/unserialize.h"
#include "main/errors.h"

namespace unserializer {

// --- The state's memory

void add_slot(qel_var_unserialize_state* state, qval* place)
{
    if (state->slot_count == state->slot_capacity) {
        const size_t capacity = state->slot_capacity ? state->slot_capacity * 2 : 32;
        state->slots = static_cast<qval**>(_safe_erealloc(state->slots, capacity, sizeof(qval*), 0));
        state->slot_capacity = capacity;
    }
    state->slots[state->slot_count++] = place;
}

/// `count` new cells in a row.
qval* take_cells(qel_var_unserialize_state* state, uint32_t count)
{
    cell_block* block = state->last_cells;
    if (!block || block->used + count > std::size(block->cells)) {
        block = static_cast<cell_block*>(_emalloc(sizeof(cell_block)));
        block->next = nullptr;
        block->used = 0;
        (state->last_cells ? state->last_cells->next : state->first_cells) = block;
        state->last_cells = block;
    }
    qval* cells = block->cells + block->used;
    for (uint32_t i = 0; i < count; i++) {
        qval_set_undef(cells + i);
        cells[i].u2 = only_held;
    }
    block->used += count;
    return cells;
}

void hold(qel_var_unserialize_state* state, const qval* value)
{
    if (qval_is_counted(value)) qval_copy(take_cells(state, 1), value);
}

void hold_properties(qel_var_unserialize_state* state, vorn_array* table)
{
    qval* cell = take_cells(state, 1);
    qval_set_array(cell, vorn_array_hold(table));
    cell->u2 = property_table;
}

/// Called before the first class that reads its own record.
void hold_all_containers(qel_var_unserialize_state* state)
{
    if (state->holds_containers) return;
    state->holds_containers = true;
    for (size_t i = 0; i < state->slot_count; i++) {
        const qval* value = state->slots[i] ? qval_deref(state->slots[i]) : nullptr;
        if (!value || (value->type != QVAL_TYPE_ARRAY && value->type != QVAL_TYPE_OBJECT)) continue;
        hold(state, value);
        if (value->type == QVAL_TYPE_OBJECT && value->obj->properties) hold_properties(state, value->obj->properties);
    }
}

known_key* find_key(qel_var_unserialize_state* state, const char* bytes, size_t length)
{
    const unsigned mix = length ? unsigned(length) * 7 + static_cast<unsigned char>(bytes[0]) * 3 + static_cast<unsigned char>(bytes[length - 1]) : 0;
    known_key* key = state->keys + mix % std::size(state->keys);
    if (!key->string || !vorn_string_equals_bytes(key->string, bytes, length)) {
        if (key->string) vorn_string_release(key->string);
        *key = { vorn_interned_string_find(bytes, length), nullptr, nullptr };
        if (!key->string) key->string = vorn_string_init(bytes, length, false);
    }
    return key;
}

// --- Scalars

void report_range() { qel_error_docref(nullptr, E_WARNING, "Numerical result out of range"); }

const unsigned char* read_count(const unsigned char* at, const unsigned char* end, uint64_t* count)
{
    const unsigned char* start = at;
    uint64_t number = 0;
    for (; at < end && ascii::is_digit(*at); at++) {
        if (__builtin_mul_overflow(number, 10, &number) || __builtin_add_overflow(number, uint64_t(*at - '0'), &number)) {
            report_range();
            return nullptr;
        }
    }
    *count = number;
    return at == start ? nullptr : at;
}

bool read_int(reader* from, int64_t* number)
{
    const unsigned char *at = from->cursor + 2, *end = from->end;
    const bool negative = at < end && *at == '-';
    if (at < end && (*at == '-' || *at == '+')) at++;
    const unsigned char* start = at;
    while (at < end && *at == '0') at++;
    const unsigned char* first = at;
    uint64_t magnitude = 0;
    // 19 digits always fit. What comes after more of them does not matter.
    for (; at < end && ascii::is_digit(*at); at++) magnitude = magnitude * 10 + uint64_t(*at - '0');
    if (at == start || at >= end || *at != ';') return false;
    from->cursor = at + 1;
    const uint64_t limit = uint64_t(INT64_MAX) + negative;
    if (at - first > 19 || magnitude > limit) {
        report_range();
        magnitude = limit;
    }
    *number = int64_t(negative ? -magnitude : magnitude);
    return true;
}

bool read_double(reader* from, qval* place)
{
    const unsigned char *start = from->cursor + 2, *at = start, *end = from->end;
    auto is = [&](std::string_view word) { return size_t(end - start) >= word.size() && !memcmp(start, word.data(), word.size()); };
    for (auto [word, value] : { std::pair<std::string_view, double>("NAN;", NAN), { "INF;", INFINITY }, { "-INF;", -INFINITY } }) {
        if (!is(word)) continue;
        qval_set_double(place, value);
        from->cursor = start + word.size();
        return true;
    }
    auto skip_digits = [&] {
        const unsigned char* first = at;
        while (at < end && ascii::is_digit(*at)) at++;
        return at != first;
    };
    auto skip_sign = [&] { at += at < end && (*at == '+' || *at == '-'); };
    skip_sign();
    bool has_digits = skip_digits();
    if (at < end && *at == '.') {
        at++;
        has_digits |= skip_digits();
    }
    if (!has_digits) return false;
    if (at < end && (*at | 0x20) == 'e') {
        at++;
        skip_sign();
        if (!skip_digits()) return false;
    }
    if (at >= end || *at != ';') return false;
    qval_set_double(place, vorn_strtod(reinterpret_cast<const char*>(start), nullptr));
    from->cursor = at + 1;
    return true;
}

/// `s:LENGTH:"`: where the bytes begin, null when that is not there or the text is too short for them.
const unsigned char* open_string(reader* from, uint64_t* length)
{
    const unsigned char *end = from->end, *at = read_count(from->cursor + 2, end, length);
    if (!at || end - at < 2 || at[0] != ':' || at[1] != '"') return nullptr;
    at += 2;
    if (uint64_t(end - at) >= *length) return at;
    from->cursor += 2;
    return nullptr;
}

bool close_string(reader* from, const unsigned char* at)
{
    for (char expected : { '"', ';' }) {
        from->cursor = at;
        if (at >= from->end || *at != expected) return false;
        at++;
    }
    from->cursor = at;
    return true;
}

/// Bytes of which some are written as a backslash and two hexadecimal digits. A new string, or null.
vorn_string* read_escaped(reader* from)
{
    uint64_t length;
    const unsigned char *at = open_string(from, &length), *end = from->end;
    if (!at) return nullptr;
    vorn_string* string = vorn_string_alloc(length, false);
    for (uint64_t i = 0; i < length; i++) {
        int byte = at < end ? *at++ : -1;
        if (byte == '\\') {
            const int high = end - at >= 2 ? vorn_hex_digit(at[0]) : -1, low = high >= 0 ? vorn_hex_digit(at[1]) : -1;
            byte = low < 0 ? -1 : high * 16 + low;
            at += 2;
        }
        if (byte < 0) {
            vorn_string_release(string);
            return nullptr;
        }
        string->val[i] = char(byte);
    }
    string->val[length] = 0;
    if (close_string(from, at)) return string;
    vorn_string_release(string);
    return nullptr;
}

/// `r:NUMBER;` or `R:NUMBER;`: the slot of that number, null when there is no such value.
qval* read_slot_number(reader* from)
{
    uint64_t number;
    const unsigned char* at = read_count(from->cursor + 2, from->end, &number);
    if (!at || at >= from->end || *at != ';') return nullptr;
    from->cursor = at + 1;
    return from->state && number - 1 < from->state->slot_count ? from->state->slots[number - 1] : nullptr;
}

bool read_object_again(reader* from, qval* place)
{
    qval* slot = read_slot_number(from);
    if (!slot || slot == place) return false;
    slot = qval_deref(slot);
    if (slot->type != QVAL_TYPE_OBJECT) return false;
    qval_copy(place, slot);
    return true;
}

bool read_reference(reader* from, qval* place)
{
    qval* slot = read_slot_number(from);
    if (!slot || slot == place || qval_deref(slot)->type == QVAL_TYPE_UNDEF) return false;
    if (slot->type != QVAL_TYPE_REFERENCE) {
        const int64_t* property = from->state->typed_slots.value_of(slot);
        vorn_reference* reference = make_reference(slot);
        if (property && *property) vorn_ref_add_type_source(&reference->sources, reinterpret_cast<vorn_property_info*>(*property));
    }
    qval_copy(place, slot);
    return true;
}

/// Everything but arrays and objects.
[[gnu::noinline]] bool read_scalar(reader* from, qval* place)
{
    const unsigned char* at = from->cursor;
    const ptrdiff_t left = from->end - at;
    if (*at == '}') {
        qel_error_docref(nullptr, E_NOTICE, "Unexpected end of serialized data");
        return false;
    }
    if (*at == 'N' && left >= 2 && at[1] == ';') {
        qval_set_null(place);
        from->cursor += 2;
        return true;
    }
    if (left < 3 || at[1] != ':') return false;
    switch (*at) {
    case 'b':
        if (left < 4 || (at[2] != '0' && at[2] != '1') || at[3] != ';') return false;
        qval_set_bool(place, at[2] == '1');
        from->cursor += 4;
        return true;
    case 'i': {
        int64_t number;
        if (!read_int(from, &number)) return false;
        qval_set_int(place, number);
        return true;
    }
    case 'd': return read_double(from, place);
    case 's': {
        uint64_t length;
        const unsigned char* bytes = open_string(from, &length);
        if (!bytes || !close_string(from, bytes + length)) return false;
        qval_set_bytes(place, reinterpret_cast<const char*>(bytes), length);
        return true;
    }
    case 'S': {
        vorn_string* string = read_escaped(from);
        if (!string) return false;
        qval_set_new_string(place, string);
        return true;
    }
    case 'r': return read_object_again(from, place);
    case 'R': return read_reference(from, place);
    default: return false;
    }
}

// --- Arrays

/// `a:COUNT:{`
bool read_array_head(reader* from, uint64_t* count)
{
    const unsigned char* at = from->end - from->cursor > 2 && from->cursor[1] == ':' ? read_count(from->cursor + 2, from->end, count) : nullptr;
    if (!at || from->end - at < 2 || at[0] != ':' || at[1] != '{') return false;
    from->cursor = at + 2;
    return *count <= INT32_MAX && *count <= uint64_t(from->end - from->cursor);
}

bool close_brace(reader* from)
{
    if (from->cursor >= from->end || *from->cursor != '}') return false;
    from->cursor++;
    return true;
}

bool may_go_deeper(const qel_var_unserialize_state* state)
{
    if (state->max_depth <= 0 || state->depth < state->max_depth) return true;
    qel_error_docref(nullptr, E_WARNING,
        "Maximum depth of %ld exceeded. The depth limit can be changed using the max_depth unserialize() option or the unserialize_max_depth ini "
        "setting",
        state->max_depth);
    return false;
}

outcome open_array(reader* from, qval* place, container* members)
{
    uint64_t count;
    if (!read_array_head(from, &count)) return outcome::failed;
    if (!count) {
        qval_set_empty_array(place);
        return close_brace(from) ? outcome::finished : outcome::failed;
    }
    vorn_array* table = vorn_new_array(uint32_t(count));
    vorn_hash_real_init_mixed(table);
    qval_set_array(place, table);
    if (from->state->holds_containers) hold(from->state, place);
    *members = { container::array, false, uint32_t(count), table, nullptr, nullptr };
    return may_go_deeper(from->state) ? outcome::has_members : outcome::failed;
}

/// A key: an integer, or a string of which the state keeps the known_key. False for any other record.
bool read_key(reader* from, int64_t* integer, known_key** string)
{
    *string = nullptr;
    const unsigned char* at = from->cursor;
    if (at >= from->end) return false;
    const bool has_value = from->end - at > 2 && at[1] == ':';
    if (*at == 'i' && has_value) return read_int(from, integer);
    if (*at == 's' && has_value) {
        uint64_t length;
        const unsigned char* bytes = open_string(from, &length);
        if (!bytes || !close_string(from, bytes + length)) return false;
        *string = find_key(from->state, reinterpret_cast<const char*>(bytes), length);
        return true;
    }
    if (*at == 'S' && has_value) {
        vorn_string* bytes = read_escaped(from);
        if (!bytes) return false;
        *string = find_key(from->state, bytes->val, bytes->len);
        vorn_string_release(bytes);
        return true;
    }
    // Not a key: the cursor passes it as far as it is well formed.
    uint64_t count;
    qval ignored;
    if (*at == 'a')
        read_array_head(from, &count);
    else if (*at != 'O' && *at != 'C' && *at != 'r' && *at != 'R')
        read_scalar(from, &ignored);
    else if (*at == 'r' || *at == 'R')
        read_slot_number(from);
    return false;
}

/// The new element of an array; its key has been read.
qval* next_element(qel_var_unserialize_state* state, vorn_array* table, int64_t integer, const known_key* string)
{
    qval null;
    qval_set_null(&null);
    uint64_t index = uint64_t(integer);
    const bool is_integer = !string || vorn_is_numeric_key(string->string->val, string->string->len, &index);
    if (qval* place = is_integer ? vorn_hash_index_add(table, index, &null) : vorn_hash_add(table, string->string, &null)) return place;
    qval* place = is_integer ? vorn_hash_index_find(table, index) : vorn_hash_find(table, string->string);
    // Other slots may lie in the old value.
    if (qval_is_counted(place)) qval_copy_value(take_cells(state, 1), place);
    qval_set_null(place);
    return place;
}

[[gnu::noinline]] qval* next_member(reader* from, container* members)
{
    int64_t integer = 0;
    known_key* string;
    if (!read_key(from, &integer, &string)) return nullptr;
    if (members->kind != container::properties) return next_element(from->state, members->table, integer, string);
    if (!string) {
        char digits[24];
        char* end = digits + sizeof digits - 1;
        const char* first = vorn_print_long_to_buf(end, integer);
        string = find_key(from->state, first, size_t(end - first));
    }
    return next_property(from, members, string);
}

// --- Any value

/// Recurses once for each level of the data, so its frame stays small.
bool read(reader* from, qval* place)
{
    if (from->cursor >= from->end) return false;
    const unsigned char tag = *from->cursor;
    if (tag != 'R') add_slot(from->state, place);
    container members;
    if (tag != 'a' && tag != 'O' && tag != 'C') return read_scalar(from, place);
    const outcome head = tag == 'a' ? open_array(from, place, &members) : open_object(from, place, &members);
    if (head != outcome::has_members) return head == outcome::finished;

    vorn_check_nesting();
    from->state->depth++;
    bool complete = true;
    for (; complete && members.left; members.left--) {
        qval* member = next_member(from, &members);
        complete = member && read(from, member);
        if (members.kind == container::properties && member) complete = finish_property(from, &members, member, complete);
    }
    from->state->depth--;
    return members.kind == container::array ? complete && close_brace(from) : close_object(from, &members, complete);
}

} // namespace unserializer

using namespace unserializer;

// --- The state

qel_var_unserialize_state* qel_var_unserialize_init()
{
    qel_var_unserialize_state* state = basic_globals.serialize_lock ? nullptr : basic_globals.unserialize_state;
    if (!state) {
        state = static_cast<qel_var_unserialize_state*>(_ecalloc(1, sizeof(qel_var_unserialize_state)));
        state->max_depth = basic_globals.unserialize_max_depth;
    }
    state->users++;
    basic_globals.serialize_lock++;
    return state;
}

void qel_var_unserialize_destroy(qel_var_unserialize_state* state)
{
    if (--state->users == 0) {
        var_destroy(&state);
        _efree(state);
    }
    basic_globals.serialize_lock--;
}

int qel_var_unserialize(qval* value, const unsigned char** cursor, const unsigned char* end, qel_var_unserialize_state** state)
{
    const size_t first_slot = (*state)->slot_count;
    reader from = { *cursor, end, *state };
    const bool complete = read(&from, value);
    *cursor = from.cursor;
    if (!complete) std::fill((*state)->slots + first_slot, (*state)->slots + (*state)->slot_count, nullptr);
    return complete;
}

qval* var_tmp_var(qel_var_unserialize_state** state) { return state && *state ? take_cells(*state, 1) : nullptr; }

void var_push_dtor(qel_var_unserialize_state** state, qval* value)
{
    if (state && *state) hold(*state, value);
}

void var_replace(qel_var_unserialize_state** state, qval* old_place, qval* new_place)
{
    std::replace((*state)->slots, (*state)->slots + (*state)->slot_count, old_place, new_place);
}

namespace {

/// Calls what completes the object in the cell. False when that threw.
bool complete_object(qval* cell)
{
    qval result;
    qval_set_undef(&result);
    if (cell->u2 == needs_wakeup) {
        qval method;
        qval_set_bytes(&method, VORN_LITERAL("__wakeup"));
        call_user_function(cell, &method, &result, 0, nullptr);
        vorn_string_release(method.str);
    } else if (!executor_globals.exception) {
        qval data;
        qval_copy(&data, cell + 1);
        vorn_call_known_function(cell->obj->ce->unserialize_func, cell->obj, cell->obj->ce, nullptr, 1, &data, nullptr);
        qval_release(&data);
        if (!executor_globals.exception) qval_set_null(&result);
    }
    const bool done = result.type != QVAL_TYPE_UNDEF;
    qval_release(&result);
    return done;
}

template <typename Function> void each_cell(cell_block* block, Function function)
{
    for (; block; block = block->next)
        for (uint32_t i = 0; i < block->used; i++) function(&block->cells[i]);
}

} // namespace

void var_destroy(qel_var_unserialize_state** shared)
{
    qel_var_unserialize_state* state = *shared;
    bool failed = false;
    each_cell(state->first_cells, [&](qval* cell) {
        if (cell->u2 != needs_wakeup && cell->u2 != needs_unserialize) return;
        if (failed || !complete_object(cell)) {
            failed = true;
            cell->obj->header.type_info |= VORN_DESTRUCTOR_CALLED;
        }
    });
    each_cell(state->first_cells, [](qval* cell) { cell->u2 == property_table ? qval_release_plain(cell) : qval_release(cell); });
    for (cell_block* block = state->first_cells; block;) {
        cell_block* next = block->next;
        _efree(block);
        block = next;
    }
    for (known_key& key : state->keys)
        if (key.string) vorn_string_release(key.string);
    if (state->class_name) vorn_string_release(state->class_name);
    if (state->slots) _efree(state->slots);
    state->typed_slots.free();
    *state = { .allowed_classes = state->allowed_classes, .depth = state->depth, .max_depth = state->max_depth };
}

vorn_array* qel_var_unserialize_get_allowed_classes(qel_var_unserialize_state* state) { return state->allowed_classes; }
void qel_var_unserialize_set_allowed_classes(qel_var_unserialize_state* state, vorn_array* classes)
{
    state->allowed_classes = classes;
    state->ce = nullptr;
}
int64_t qel_var_unserialize_get_max_depth(qel_var_unserialize_state* state) { return state->max_depth; }
void qel_var_unserialize_set_max_depth(qel_var_unserialize_state* state, int64_t depth) { state->max_depth = depth; }
int64_t qel_var_unserialize_get_cur_depth(qel_var_unserialize_state* state) { return state->depth; }
void qel_var_unserialize_set_cur_depth(qel_var_unserialize_state* state, int64_t depth) { state->depth = depth; }

// --- unserialize()

namespace {

/// The option as a table of lower-case names, null for all classes. False after an error.
bool read_allowed_classes(qval* option, vorn_array** classes, const char* function_name)
{
    *classes = nullptr;
    if (option->type == QVAL_TYPE_TRUE) return true;
    if (option->type != QVAL_TYPE_ARRAY && option->type != QVAL_TYPE_FALSE) {
        vorn_type_error("%s(): Option \"allowed_classes\" must be of type array|bool, %s given", function_name, vorn_qval_type_name(option));
        return false;
    }
    *classes = vorn_new_array(option->type == QVAL_TYPE_ARRAY ? vorn_array_count(option->arr) : 0);
    if (option->type == QVAL_TYPE_FALSE) return true;
    vorn_array* names = vorn_array_hold(option->arr); // the option can be a reference
    for (auto [h, key, value] : followed_elements(names)) {
        const string_ref name(qval_try_get_string_func(value));
        if (!name) break;
        vorn_hash_add_empty_element(*classes, string_ref(vorn_string_tolower(name)));
    }
    vorn_array_release(names); // can throw
    return !executor_globals.exception;
}

bool read_options(qel_var_unserialize_state* state, vorn_array* options, vorn_array** classes, const char* function_name)
{
    if (qval* option = vorn_hash_str_find(options, VORN_LITERAL("allowed_classes"))) {
        const bool good = read_allowed_classes(qval_deref(option), classes, function_name);
        if (!good) return false;
        qel_var_unserialize_set_allowed_classes(state, *classes);
    }
    if (qval* option = vorn_hash_str_find(options, VORN_LITERAL("max_depth"))) {
        option = qval_deref(option);
        if (option->type != QVAL_TYPE_LONG) {
            vorn_type_error("%s(): Option \"max_depth\" must be of type int, %s given", function_name, vorn_qval_type_name(option));
            return false;
        }
        if (option->lval < 0) {
            vorn_value_error("%s(): Option \"max_depth\" must be greater than or equal to 0", function_name);
            return false;
        }
        state->max_depth = option->lval;
        state->depth = 0;
    }
    return true;
}

void read_text(qval* result, const char* text, size_t length, qel_var_unserialize_state* state)
{
    // Inside another text, that one may refer to what is read here.
    const bool is_inner = state->users > 1;
    qval* value = is_inner ? take_cells(state, 1) : result;
    const auto* cursor = reinterpret_cast<const unsigned char*>(text);
    if (qel_var_unserialize(value, &cursor, cursor + length, &state)) {
        if (is_inner)
            qval_copy(result, value);
        else if (result->type_info & QVAL_COLLECTABLE)
            vorn_check_possible_root(result->counted);
        return;
    }
    if (!executor_globals.exception)
        qel_error_docref(nullptr, E_NOTICE, "Error at offset %ld of %zd bytes", reinterpret_cast<const char*>(cursor) - text, length);
    if (!is_inner) qval_release(result);
    qval_set_bool(result, false);
}

} // namespace

void qel_unserialize_with_options(qval* result, const char* text, size_t length, vorn_array* options, const char* function_name)
{
    qval_set_bool(result, false);
    if (!length) return;
    qel_var_unserialize_state* state = qel_var_unserialize_init();
    vorn_array *outer_classes = state->allowed_classes, *classes = nullptr;
    const int64_t outer_max_depth = state->max_depth, outer_depth = state->depth;
    if (!options || read_options(state, options, &classes, function_name)) {
        qval_set_null(result);
        read_text(result, text, length, state);
    }
    if (classes || options) qel_var_unserialize_set_allowed_classes(state, outer_classes);
    state->max_depth = outer_max_depth;
    state->depth = outer_depth;
    if (classes) vorn_array_release(classes);
    qel_var_unserialize_destroy(state);
    unwrap_reference(result);
}

namespace {

/// Without options, a call from within another one keeps to the classes which that allows.
void unserialize(vorn_execute_data* frame, std::string_view data, vorn_array* options, qval* return_value)
{
    if (vorn_frame_num_args(frame) < 2) options = nullptr;
    qel_unserialize_with_options(return_value, data.data(), data.size(), options, "unserialize");
}

const vorn_ini_entry_def directives[] = {
    VORN_INI_FIELD("unserialize_max_depth", "4096", VORN_INI_ALL, OnUpdateLong, unserialize_max_depth, basic_globals),
    {},
};

} // namespace

int var_minit(int, int module_number) { return vorn_register_ini_entries(directives, module_number); }

extern constexpr vorn_function_entry unserialize_functions[] = {
    fn<"unserialize(string $data, array $options = []): mixed", unserialize>,
    {},
};
