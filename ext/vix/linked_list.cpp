/* VixDoublyLinkedList, VixQueue and VixStack: values that come and go at both ends, and can be walked both ways.

   The values stand in a ring of cells, so both ends and every offset are within reach at once. Whoever walks the list has a cursor, which is
   kept up to date: it stays on its element when others come and go around it, and between two when that one goes itself. */
#include "Vorn/api/argument_errors.h"
#include "ext/vix/stored_text.h"

using namespace vix;

namespace {

enum { IT_MODE_DELETE = 1, IT_MODE_LIFO = 2, SCRIPT_FLAGS = 3, DIRECTION_IS_FIXED = 4 };

struct cursor {
    cursor* next; // of the same list
    int64_t place; // counted from the head; nowhere: behind the end
    int64_t position; // as scripts see it
    bool is_between; // its element is gone; that at `place` followed it
};
constexpr int64_t nowhere = -1;

struct linked_list : native_state<linked_list> {
    qval* cells;
    uint64_t capacity; // a power of two
    uint64_t head;
    int64_t count;
    int64_t flags;
    cursor own; // of the object's methods; the first in the chain
    vorn_function* count_elements; // of a class that overrides it
    bool overrides_elements;
    vorn_object std;

    int64_t value_count() const { return count; }
    qval* value_at(int64_t place) const { return cells + ((head + uint64_t(place)) & (capacity - 1)); }
};

vorn_object_handlers handlers;

// --- Cells

void make_room(linked_list* self)
{
    if (uint64_t(self->count) < self->capacity) return;
    const uint64_t capacity = self->capacity ? 2 * self->capacity : 8;
    auto* cells = static_cast<qval*>(_safe_emalloc(capacity, sizeof(qval), 0));
    for (int64_t place = 0; place < self->count; place++) qval_copy_value(cells + place, self->value_at(place));
    if (self->cells) _efree(self->cells);
    self->cells = cells;
    self->capacity = capacity;
    self->head = 0;
}

/// The value goes to this place, and what stands there and behind it one further. Only the cells on the way to the nearer end move. Takes the value
/// over.
void insert(linked_list* self, int64_t place, qval value)
{
    make_room(self);
    const bool is_in_front = place < self->count / 2;
    self->count++;
    if (is_in_front) {
        self->head--;
        for (int64_t cell = 0; cell < place; cell++) qval_copy_value(self->value_at(cell), self->value_at(cell + 1));
    } else
        for (int64_t cell = self->count - 1; cell > place; cell--) qval_copy_value(self->value_at(cell), self->value_at(cell - 1));
    qval_copy_value(self->value_at(place), &value);
    for (cursor* each = &self->own; each; each = each->next) each->place += each->place > place || (each->place == place && !each->is_between);
}

qval remove(linked_list* self, int64_t place)
{
    qval value;
    qval_copy_value(&value, self->value_at(place));
    if (place < self->count / 2) {
        for (int64_t cell = place; cell > 0; cell--) qval_copy_value(self->value_at(cell), self->value_at(cell - 1));
        self->head++;
    } else
        for (int64_t cell = place; cell < self->count - 1; cell++) qval_copy_value(self->value_at(cell), self->value_at(cell + 1));
    self->count--;
    for (cursor* each = &self->own; each; each = each->next) {
        if (each->place == place)
            each->is_between = true;
        else
            each->place -= each->place > place;
    }
    return value;
}

void push(linked_list* self, qval* value)
{
    qval copy;
    qval_copy_deref(&copy, value);
    insert(self, self->count, copy);
}

void unshift(linked_list* self, qval* value)
{
    qval copy;
    qval_copy_deref(&copy, value);
    insert(self, 0, copy);
}

void drop(linked_list* self, int64_t place)
{
    qval value = remove(self, place);
    qval_release(&value);
}

// --- Cursors

bool is_backwards(int64_t flags) { return flags & IT_MODE_LIFO; }

void start(linked_list* self, cursor* at, int64_t flags)
{
    at->position = is_backwards(flags) ? self->count - 1 : 0;
    at->place = self->count ? at->position : nowhere;
    at->is_between = false;
}

bool stands(const cursor* at) { return at->place != nowhere; }

qval* value_at(const linked_list* self, const cursor* at) { return stands(at) && !at->is_between ? self->value_at(at->place) : nullptr; }

/// Runs a destructor when the flags say that elements go as the cursor leaves them.
void move(linked_list* self, cursor* at, int64_t flags)
{
    if (!stands(at)) return;
    const bool backwards = is_backwards(flags), deletes = flags & IT_MODE_DELETE;
    const int64_t left = at->is_between ? nowhere : at->place;
    if (backwards)
        at->place--;
    else
        at->place += !at->is_between;
    at->is_between = false;
    if (at->place >= self->count) at->place = nowhere;
    if (backwards || !deletes) at->position += backwards ? -1 : 1;
    if (deletes && left != nowhere) drop(self, left);
}

// --- Offsets count in the direction of iteration

int64_t place_of(const linked_list* self, int64_t offset) { return is_backwards(self->flags) ? self->count - 1 - offset : offset; }
bool has_offset(const linked_list* self, int64_t offset) { return offset >= 0 && offset < self->count; }

bool refuse_offset()
{
    vorn_argument_error(vix_ce_OutOfRangeException, 1, "is out of range");
    return false;
}

/// Converts an offset, whose parameter has no type in the ArrayAccess interface; false after throwing.
bool read_offset(qval* given, int64_t* offset)
{
    if (given->type == QVAL_TYPE_LONG) {
        *offset = given->lval;
        return true;
    }
    if (vorn_parse_arg_long_slow(given, offset)) return true;
    vorn_wrong_parameter_type_error(1, VORN_EXPECTED_LONG, given);
    return false;
}

bool offset_exists(linked_list* self, qval* index)
{
    int64_t offset;
    return read_offset(index, &offset) && has_offset(self, offset);
}

void offset_get(linked_list* self, qval* index, qval* return_value)
{
    int64_t offset;
    if (read_offset(index, &offset) && (has_offset(self, offset) || refuse_offset())) qval_copy(return_value, self->value_at(place_of(self, offset)));
}

void offset_set(linked_list* self, qval* index, qval* value)
{
    if (index->type == QVAL_TYPE_NULL) return push(self, value);
    int64_t offset;
    if (!read_offset(index, &offset) || !(has_offset(self, offset) || refuse_offset())) return;
    qval copy;
    qval_copy_deref(&copy, value);
    replace(self->value_at(place_of(self, offset)), copy);
}

void offset_unset(linked_list* self, qval* index)
{
    int64_t offset;
    if (!read_offset(index, &offset) || !(has_offset(self, offset) || refuse_offset())) return;
    const int64_t place = place_of(self, offset);
    if (self->own.place == place && !self->own.is_between) self->own.place = nowhere;
    drop(self, place);
}

void add(linked_list* self, int64_t offset, qval* value)
{
    if (offset == self->count) return push(self, value);
    if (!has_offset(self, offset) && !refuse_offset()) return;
    qval copy;
    qval_copy_deref(&copy, value);
    insert(self, place_of(self, offset), copy);
}

// --- Both ends

template <bool IsTail> void take(linked_list* self, qval* return_value)
{
    if (!self->count)
        return throw_exception(vix_ce_RuntimeException, IsTail ? "Can't pop from an empty datastructure" : "Can't shift from an empty datastructure");
    const qval value = remove(self, IsTail ? self->count - 1 : 0);
    qval_copy_value(return_value, &value);
}

template <bool IsTail> void peek(linked_list* self, qval* return_value)
{
    if (self->count)
        qval_copy(return_value, self->value_at(IsTail ? self->count - 1 : 0));
    else
        throw_exception(vix_ce_RuntimeException, "Can't peek at an empty datastructure");
}

// --- Other methods

int64_t count(linked_list* self) { return self->count; }
int64_t count_as_class(linked_list* self) { return self->count_elements ? take_number(call(self->count_elements, &self->std)) : self->count; }
bool is_empty(linked_list* self) { return !count_as_class(self); }

int64_t get_mode(linked_list* self) { return self->flags; }
int64_t set_mode(linked_list* self, int64_t mode)
{
    if (self->flags & DIRECTION_IS_FIXED && (self->flags ^ mode) & IT_MODE_LIFO)
        throw_exception(vix_ce_RuntimeException, "Iterators' LIFO/FIFO modes for VixStack/VixQueue objects are frozen");
    else
        self->flags = (mode & SCRIPT_FLAGS) | (self->flags & DIRECTION_IS_FIXED);
    return self->flags;
}

void rewind(linked_list* self) { start(self, &self->own, self->flags); }
bool valid(linked_list* self) { return stands(&self->own); }
int64_t key(linked_list* self) { return self->own.position; }
void next(linked_list* self) { move(self, &self->own, self->flags); }
void previous(linked_list* self) { move(self, &self->own, self->flags ^ IT_MODE_LIFO); }
void current(linked_list* self, qval* return_value)
{
    if (const qval* value = value_at(self, &self->own)) qval_copy(return_value, value);
}

vorn_array* values(const linked_list* self)
{
    vorn_array* list = vorn_new_packed_array(uint32_t(self->count));
    for (int64_t place = 0; place < self->count; place++) qval_copy(vorn_packed_next(list), self->value_at(place));
    return list;
}

vorn_array* get_debug_info(linked_list* self)
{
    debug_view view(&self->std);
    view.add(vix_ce_VixDoublyLinkedList, "flags", self->flags);
    view.add(vix_ce_VixDoublyLinkedList, "dllist", values(self));
    return view.properties;
}

// --- Stored forms: "i:6;:i:1;:s:1:"a";", and an array of flags, values and properties

vorn_string* serialize(linked_list* self)
{
    stored_text_writer text;
    text.write(self->flags);
    for (int64_t place = 0; place < self->count; place++) {
        qval value;
        qval_copy(&value, self->value_at(place));
        text.write(":");
        text.write(&value);
        qval_release(&value);
    }
    return text.finish();
}

void unserialize(linked_list* self, vorn_string* data)
{
    if (!data->len) return;
    while (self->count) drop(self, self->count - 1);
    stored_text_reader text(data);
    const qval* flags = text.read();
    if (!flags || flags->type != QVAL_TYPE_LONG) return text.refuse();
    self->flags = flags->lval;
    while (text.skip(":")) {
        qval* value = text.read();
        if (!value) return text.refuse();
        push(self, value);
    }
    if (!text.at_end()) text.refuse();
}

vorn_array* to_stored_array(linked_list* self)
{
    qval parts, part;
    qval_set_new_array(&parts, 3);
    add_next_index_long(&parts, self->flags);
    qval_set_array(&part, values(self));
    vorn_hash_next_index_insert(parts.arr, &part);
    part = copy_of_properties(&self->std);
    vorn_hash_next_index_insert(parts.arr, &part);
    return parts.arr;
}

void from_stored_array(linked_list* self, vorn_array* data)
{
    const stored_parts parts(data);
    const qval *flags = parts.get(0, QVAL_TYPE_LONG), *stored = parts.get(1, QVAL_TYPE_ARRAY), *properties = parts.get(2, QVAL_TYPE_ARRAY);
    if (!flags || !stored || !properties) return refuse_stored_array();
    self->flags = flags->lval;
    for (auto [h, name, value] : followed_elements(stored->arr)) push(self, value);
    object_properties_load(&self->std, properties->arr);
}

// --- foreach

struct list_iterator {
    vorn_object_iterator it;
    cursor at;
    int64_t flags; // as they were at the start
    static list_iterator* from(vorn_object_iterator* iterator) { return reinterpret_cast<list_iterator*>(iterator); }
    linked_list* list() const { return linked_list::from(it.data.obj); }
};

void end_iteration(vorn_object_iterator* iterator)
{
    cursor** link = &list_iterator::from(iterator)->list()->own.next;
    while (*link != &list_iterator::from(iterator)->at) link = &(*link)->next;
    *link = (*link)->next;
    release_iterated(iterator);
}

constexpr vorn_object_iterator_funcs iterator_functions = {
    .dtor = end_iteration,
    .valid = [](vorn_object_iterator* iterator) { return stands(&list_iterator::from(iterator)->at) ? 0 : -1; },
    .get_current_data = [](vorn_object_iterator* iterator) -> qval* {
        qval* value = value_at(list_iterator::from(iterator)->list(), &list_iterator::from(iterator)->at);
        return value ? value : &executor_globals.null_qval;
    },
    .get_current_key = [](vorn_object_iterator* iterator, qval* key) { qval_set_int(key, list_iterator::from(iterator)->at.position); },
    .move_forward =
        [](vorn_object_iterator* iterator) {
            list_iterator* self = list_iterator::from(iterator);
            move(self->list(), &self->at, self->flags);
        },
    .rewind =
        [](vorn_object_iterator* iterator) {
            list_iterator* self = list_iterator::from(iterator);
            start(self->list(), &self->at, self->flags);
        },
    .invalidate_current = nullptr,
    .get_gc = iterated_object,
};

vorn_object_iterator* iterate(vorn_class_entry*, qval* object, int by_reference)
{
    auto* iterator = make_iterator<list_iterator>(&iterator_functions, object, by_reference);
    if (!iterator) return nullptr;
    linked_list* list = iterator->list();
    iterator->flags = list->flags & SCRIPT_FLAGS;
    iterator->at = { .next = list->own.next, .place = nowhere, .position = 0, .is_between = false };
    list->own.next = &iterator->at;
    return &iterator->it;
}

// --- Life and handlers

vorn_object* create(vorn_class_entry* ce)
{
    linked_list* self = linked_list::create(ce, &handlers);
    self->own.place = nowhere;
    if (instanceof_function(ce, vix_ce_VixStack))
        self->flags = DIRECTION_IS_FIXED | IT_MODE_LIFO;
    else if (instanceof_function(ce, vix_ce_VixQueue))
        self->flags = DIRECTION_IS_FIXED;
    if (ce->type == VORN_INTERNAL_CLASS) return &self->std;
    self->count_elements = overriding_method(ce, vix_ce_VixDoublyLinkedList, "count");
    for (const char* method : { "offsetget", "offsetset", "offsetexists", "offsetunset" })
        self->overrides_elements |= overriding_method(ce, vix_ce_VixDoublyLinkedList, method) != nullptr;
    return &self->std;
}

void free(vorn_object* object)
{
    linked_list* self = linked_list::from(object);
    vorn_object_std_dtor(object);
    while (self->count) drop(self, 0);
    if (self->cells) _efree(self->cells);
    self->cells = nullptr;
}

vorn_object* clone(vorn_object* object)
{
    linked_list *source = linked_list::from(object), *copy = linked_list::from(create(object->ce));
    for (int64_t place = 0; place < source->count; place++) push(copy, source->value_at(place));
    copy->flags = source->flags;
    if (copy->count) copy->own.place = 0;
    vorn_objects_clone_members(&copy->std, object);
    return &copy->std;
}

int count_elements(vorn_object* object, int64_t* count)
{
    *count = count_as_class(linked_list::from(object));
    return 0;
}

vorn_array* get_gc(vorn_object* object, qval** slots, int* count)
{
    const linked_list* self = linked_list::from(object);
    gc_view view;
    for (int64_t place = 0; place < self->count; place++) view.add(self->value_at(place));
    return view.finish(object, slots, count);
}

/// The cell of an element that needs no method: those report what is wrong with an offset.
qval* plain_element(vorn_object* object, const qval* offset)
{
    const linked_list* self = linked_list::from(object);
    const bool is_plain = !self->overrides_elements && offset && offset->type == QVAL_TYPE_LONG && has_offset(self, offset->lval);
    return is_plain ? self->value_at(place_of(self, offset->lval)) : nullptr;
}

qval* read_dimension(vorn_object* object, qval* offset, int mode, qval* buffer)
{
    qval* element = mode == VORN_ACCESS_READ || mode == VORN_ACCESS_ISSET ? plain_element(object, offset) : nullptr;
    return element ? element : vorn_std_read_dimension(object, offset, mode, buffer);
}

void write_dimension(vorn_object* object, qval* offset, qval* value)
{
    linked_list* self = linked_list::from(object);
    if (!offset && !self->overrides_elements) return push(self, value);
    qval* element = plain_element(object, offset);
    if (!element) return vorn_std_write_dimension(object, offset, value);
    qval copy;
    qval_copy_deref(&copy, value);
    replace(element, copy);
}

int has_dimension(vorn_object* object, qval* offset, int check_empty)
{
    qval* element = plain_element(object, offset);
    if (!element) return vorn_std_has_dimension(object, offset, check_empty);
    return !check_empty || qval_is_true(element);
}

// --- The classes

constexpr vorn_function_entry list_methods[] = {
    method<"add(int $index, mixed $value)", add>,
    method<"pop()", take<true>>,
    method<"shift()", take<false>>,
    method<"push(mixed $value)", push>,
    method<"unshift(mixed $value)", unshift>,
    method<"top()", peek<true>>,
    method<"bottom()", peek<false>>,
    method<"__debugInfo()", get_debug_info>,
    method<"count()", count>,
    method<"isEmpty()", is_empty>,
    method<"setIteratorMode(int $mode)", set_mode>,
    method<"getIteratorMode()", get_mode>,
    method<"offsetExists($index)", offset_exists>,
    method<"offsetGet($index)", offset_get>,
    method<"offsetSet($index, mixed $value)", offset_set>,
    method<"offsetUnset($index)", offset_unset>,
    method<"rewind()", rewind>,
    method<"current()", current>,
    method<"key()", key>,
    method<"prev()", previous>,
    method<"next()", next>,
    method<"valid()", valid>,
    method<"unserialize(string $data)", unserialize>,
    method<"serialize()", serialize>,
    method<"__serialize()", to_stored_array>,
    method<"__unserialize(array $data)", from_stored_array>,
    {},
};
constexpr class_constant list_constants[]
    = { { "IT_MODE_LIFO", IT_MODE_LIFO }, { "IT_MODE_FIFO", 0 }, { "IT_MODE_DELETE", IT_MODE_DELETE }, { "IT_MODE_KEEP", 0 }, {} };
constexpr class_description list_class = {
    .name = "VixDoublyLinkedList",
    .interfaces = { &vorn_ce_iterator, &vorn_ce_countable, &vorn_ce_arrayaccess, &vorn_ce_serializable },
    .methods = list_methods,
    .constants = list_constants,
    .create_object = create,
    .get_iterator = iterate,
};

constexpr vorn_function_entry queue_methods[] = { method<"enqueue(mixed $value)", push>, method<"dequeue()", take<false>>, {} };
constexpr class_description queue_class = { .name = "VixQueue", .parent = &vix_ce_VixDoublyLinkedList, .methods = queue_methods };
constexpr class_description stack_class = { .name = "VixStack", .parent = &vix_ce_VixDoublyLinkedList };

} // namespace

int vix_register_linked_lists()
{
    handlers = linked_list::standard_handlers();
    handlers.free_obj = free;
    handlers.clone_obj = clone;
    handlers.count_elements = count_elements;
    handlers.get_gc = get_gc;
    handlers.get_properties_for = properties_or_view<linked_list, get_debug_info>;
    handlers.compare = compare_values<linked_list>;
    handlers.read_dimension = read_dimension;
    handlers.write_dimension = write_dimension;
    handlers.has_dimension = has_dimension;
    vix_ce_VixDoublyLinkedList = register_class(list_class);
    vix_ce_VixQueue = register_class(queue_class);
    vix_ce_VixStack = register_class(stack_class);
    return 0;
}
