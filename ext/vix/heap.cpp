/* VixHeap, VixMinHeap, VixMaxHeap and VixPriorityQueue: binary heaps, whose iteration takes the elements out.

   Comparing runs script code, which may look at the heap but not change it. So elements change places one by one, and the heap holds each
   of them once at every moment. An exception in between leaves it without its order: it calls itself corrupted then. */
#include "Vorn/api/argument_errors.h"
#include "ext/vix/stored_text.h"

using namespace vix;

namespace {

struct heap : native_state<heap> {
    qval* cells; // `width` for each element: the value, and in a queue its priority behind it
    int64_t count, capacity;
    uint32_t width;
    bool smallest_first, is_corrupted, is_comparing;
    int64_t extract_flags;
    vorn_function *compare, *count_elements; // of a class that overrides them
    vorn_object std;

    int64_t value_count() const { return count * width; }
    qval* value_at(int64_t index) const { return cells + index; }
};
enum { EXTR_DATA = 1, EXTR_PRIORITY = 2, EXTR_BOTH = 3 };

vorn_object_handlers handlers;

// --- Order

/// What the order goes by.
qval* rank(heap* self, int64_t index) { return self->cells + (index + 1) * self->width - 1; }

/// Above 0: the first one comes out before the second.
int compare(heap* self, int64_t first, int64_t second)
{
    if (executor_globals.exception) return 0;
    qval *a = rank(self, first), *b = rank(self, second);
    if (self->compare) {
        const int64_t answer = take_number(call(self->compare, &self->std, a, b));
        return executor_globals.exception ? 0 : (answer > 0) - (answer < 0);
    }
    if (self->smallest_first) std::swap(a, b);
    if (a->type == QVAL_TYPE_LONG && b->type == QVAL_TYPE_LONG) return (a->lval > b->lval) - (a->lval < b->lval);
    return vorn_compare(a, b);
}

void exchange(heap* self, int64_t first, int64_t second)
{
    qval *a = self->cells + first * self->width, *b = self->cells + second * self->width;
    for (uint32_t cell = 0; cell < self->width; cell++) std::swap(a[cell], b[cell]);
}

void rise(heap* self, int64_t index)
{
    while (index > 0) {
        const int64_t parent = (index - 1) / 2;
        if (compare(self, parent, index) >= 0) return;
        exchange(self, parent, index);
        index = parent;
    }
}

void sink(heap* self)
{
    for (int64_t index = 0, child; (child = 2 * index + 1) < self->count; index = child) {
        if (child + 1 < self->count && compare(self, child + 1, child) > 0) child++;
        if (compare(self, index, child) >= 0) return;
        exchange(self, index, child);
    }
}

/// Restores the order with one of the two above.
template <typename Step> void put_in_order(heap* self, Step step)
{
    on_bailout give_up([=] {
        self->is_comparing = false;
        self->is_corrupted = true;
    });
    self->is_comparing = true;
    step();
    self->is_comparing = false;
    if (executor_globals.exception) self->is_corrupted = true;
}

// --- Elements

/// False after throwing.
bool may_change(const heap* self)
{
    if (self->is_comparing) throw_exception(vix_ce_RuntimeException, "Heap cannot be changed while it is being ordered.");
    return !self->is_comparing;
}

bool is_in_order(const heap* self)
{
    if (self->is_corrupted) throw_exception(vix_ce_RuntimeException, "Heap is corrupted, heap properties are no longer ensured.");
    return !self->is_corrupted;
}

/// The values go into the heap, which holds them from then on; false after throwing.
template <typename... Values> bool insert(heap* self, Values*... values)
{
    if (!may_change(self) || !is_in_order(self)) return false;
    if (self->count == self->capacity) {
        const int64_t capacity = self->capacity ? 2 * self->capacity : 8;
        self->cells = static_cast<qval*>(_safe_erealloc(self->cells, size_t(capacity), self->width * sizeof(qval), 0));
        self->capacity = capacity;
    }
    qval* cell = self->cells + self->count * self->width;
    (qval_copy_deref(cell++, values), ...);
    const int64_t index = self->count++;
    put_in_order(self, [=] { rise(self, index); });
    return true;
}

/// Moves the first element out; false when there is none.
bool take_first(heap* self, qval* element)
{
    if (!may_change(self) || !self->count) return false;
    memcpy(element, self->cells, self->width * sizeof(qval));
    self->count--;
    if (!self->count) return true;
    memcpy(self->cells, self->cells + self->count * self->width, self->width * sizeof(qval));
    put_in_order(self, [=] { sink(self); });
    return true;
}

void release(const heap* self, qval* element)
{
    for (uint32_t cell = 0; cell < self->width; cell++) qval_release(element + cell);
}

/// An element as scripts get it. The cells stay the caller's.
void show(const heap* self, const qval* element, int64_t flags, qval* result)
{
    if (self->width == 1 || flags == EXTR_DATA) return qval_copy(result, element);
    if (flags == EXTR_PRIORITY) return qval_copy(result, element + 1);
    qval_set_new_array(result, 2);
    qval part;
    qval_copy(&part, element);
    add_assoc_qval(result, "data", &part);
    qval_copy(&part, element + 1);
    add_assoc_qval(result, "priority", &part);
}

bool has_first(const heap* self, const char* message)
{
    if (!is_in_order(self)) return false;
    if (!self->count) throw_exception(vix_ce_RuntimeException, message);
    return self->count;
}

void extract(heap* self, qval* return_value)
{
    qval element[2];
    if (!may_change(self) || !has_first(self, "Can't extract from an empty heap") || !take_first(self, element)) return;
    show(self, element, self->extract_flags, return_value);
    release(self, element);
}

void top(heap* self, qval* return_value)
{
    if (has_first(self, "Can't peek at an empty heap")) show(self, self->cells, self->extract_flags, return_value);
}

// --- Iteration

void rewind(heap*) { }
bool valid(heap* self) { return self->count; }
void key(heap* self, qval* return_value) { qval_set_int(return_value, self->count - 1); }
void show_first(heap* self, int64_t flags, qval* return_value)
{
    if (self->count) show(self, self->cells, flags, return_value);
}
void current(heap* self, qval* return_value) { show_first(self, self->extract_flags, return_value); }
void next(heap* self)
{
    qval element[2];
    if (take_first(self, element)) release(self, element);
}
/// foreach is stricter than the method.
void next_in_order(heap* self)
{
    if (is_in_order(self)) next(self);
}

// --- Other methods

bool insert_value(heap* self, qval* value) { return insert(self, value); }
bool insert_with_priority(heap* self, qval* value, qval* priority) { return insert(self, value, priority); }
int64_t count(heap* self) { return self->count; }
bool is_empty(heap* self) { return !self->count; }
bool is_corrupted(heap* self) { return self->is_corrupted; }

bool recover(heap* self)
{
    self->is_corrupted = false;
    return true;
}

int64_t compare_values(vorn_object*, qval* first, qval* second) { return executor_globals.exception ? 0 : vorn_compare(first, second); }
int64_t compare_reversed(vorn_object* self, qval* first, qval* second) { return compare_values(self, second, first); }

int64_t get_extract_flags(heap* self) { return self->extract_flags; }
int64_t set_extract_flags(heap* self, int64_t flags)
{
    if (flags & EXTR_BOTH)
        self->extract_flags = flags & EXTR_BOTH;
    else
        throw_exception(vix_ce_RuntimeException, "Must specify at least one extract flag");
    return self->extract_flags;
}

vorn_array* get_debug_info(heap* self)
{
    debug_view view(&self->std);
    const vorn_class_entry* ce = self->width == 1 ? vix_ce_VixHeap : vix_ce_VixPriorityQueue;
    view.add(ce, "flags", self->extract_flags);
    view.add(ce, "isCorrupted", self->is_corrupted);
    vorn_array* list = vorn_new_packed_array(uint32_t(self->count));
    for (int64_t index = 0; index < self->count; index++) show(self, self->cells + index * self->width, EXTR_BOTH, vorn_packed_next(list));
    view.add(ce, "heap", list);
    return view.properties;
}

// --- The stored form: an array of flags, cells and properties

constexpr int64_t STORED_AS_CORRUPTED = 4; // beside the extract flags

vorn_array* to_stored_array(heap* self)
{
    qval parts, part;
    qval_set_new_array(&parts, 3);
    add_next_index_long(&parts, self->extract_flags | (self->is_corrupted ? STORED_AS_CORRUPTED : 0));
    qval_set_array(&part, vorn_new_packed_array(uint32_t(self->value_count())));
    for (int64_t cell = 0; cell < self->value_count(); cell++) qval_copy(vorn_packed_next(part.arr), self->cells + cell);
    vorn_hash_next_index_insert(parts.arr, &part);
    part = copy_of_properties(&self->std);
    vorn_hash_next_index_insert(parts.arr, &part);
    return parts.arr;
}

void release_cells(qval* cells, int64_t count)
{
    for (int64_t cell = 0; cell < count; cell++) qval_release(cells + cell);
    if (cells) _efree(cells);
}

/// Compares nothing: the elements are in order, and may not be restored yet themselves.
void from_stored_array(heap* self, vorn_array* data)
{
    const stored_parts parts(data);
    const qval *flags = parts.get(0, QVAL_TYPE_LONG), *stored = parts.get(1, QVAL_TYPE_ARRAY), *properties = parts.get(2, QVAL_TYPE_ARRAY);
    if (!flags || !stored || !properties || stored->arr->element_count % self->width) return refuse_stored_array();
    if (!may_change(self)) return;
    const uint32_t count = stored->arr->element_count;
    auto* cells = count ? static_cast<qval*>(_safe_emalloc(count, sizeof(qval), 0)) : nullptr;
    qval* cell = cells;
    for (vorn_element element : elements(stored->arr)) qval_copy_deref(cell++, &element.val);
    qval* old_cells = std::exchange(self->cells, cells);
    const int64_t old_count = self->value_count();
    self->count = self->capacity = count / self->width;
    self->extract_flags = flags->lval & EXTR_BOTH;
    self->is_corrupted = flags->lval & STORED_AS_CORRUPTED;
    object_properties_load(&self->std, properties->arr);
    release_cells(old_cells, old_count);
}

// --- Life

const vorn_class_entry* built_in_class(const vorn_class_entry* ce)
{
    while (ce->type != VORN_INTERNAL_CLASS) ce = ce->parent;
    return ce;
}

vorn_object* create(vorn_class_entry* ce)
{
    heap* self = heap::create(ce, &handlers);
    const vorn_class_entry* built_in = built_in_class(ce);
    const bool is_queue = instanceof_function(built_in, vix_ce_VixPriorityQueue);
    self->width = is_queue ? 2 : 1;
    self->extract_flags = is_queue ? EXTR_DATA : 0;
    self->smallest_first = instanceof_function(built_in, vix_ce_VixMinHeap);
    self->compare = overriding_method(ce, built_in, "compare");
    self->count_elements = overriding_method(ce, built_in, "count");
    return &self->std;
}

void free(vorn_object* object)
{
    heap* self = heap::from(object);
    qval* cells = self->cells;
    const int64_t count = self->count * self->width;
    self->cells = nullptr;
    self->count = self->capacity = 0;
    vorn_object_std_dtor(object);
    release_cells(cells, count);
}

vorn_object* clone(vorn_object* object)
{
    heap *source = heap::from(object), *copy = heap::from(create(object->ce));
    const size_t cells = size_t(source->count) * source->width;
    if (cells) {
        copy->cells = static_cast<qval*>(_safe_emalloc(cells, sizeof(qval), 0));
        copy->count = copy->capacity = source->count;
        for (size_t cell = 0; cell < cells; cell++) qval_copy(copy->cells + cell, source->cells + cell);
    }
    copy->is_corrupted = source->is_corrupted;
    copy->extract_flags = source->extract_flags;
    vorn_objects_clone_members(&copy->std, object);
    return &copy->std;
}

int count_elements(vorn_object* object, int64_t* count)
{
    heap* self = heap::from(object);
    *count = self->count_elements ? take_number(call(self->count_elements, object)) : self->count;
    return 0;
}

vorn_array* get_gc(vorn_object* object, qval** slots, int* count)
{
    const heap* self = heap::from(object);
    gc_view view;
    for (int64_t cell = 0; cell < self->count * self->width; cell++) view.add(self->cells + cell);
    return view.finish(object, slots, count);
}

// --- The classes

constexpr vorn_function_entry common_methods[] = {
    method<"extract()", extract>,
    method<"top()", top>,
    method<"count()", count>,
    method<"isEmpty()", is_empty>,
    method<"rewind()", rewind>,
    method<"current()", current>,
    method<"key()", key>,
    method<"next()", next>,
    method<"valid()", valid>,
    method<"recoverFromCorruption()", recover>,
    method<"isCorrupted()", is_corrupted>,
    method<"__serialize()", to_stored_array>,
    method<"__unserialize(array $data)", from_stored_array>,
    method<"__debugInfo()", get_debug_info>,
};

constexpr auto heap_methods = joined(
    common_methods, { method<"insert(mixed $value)", insert_value>, method<"abstract protected compare(mixed $value1, mixed $value2)">, {} });
constexpr vorn_function_entry min_heap_methods[] = { method<"protected compare(mixed $value1, mixed $value2)", compare_reversed>, {} };
constexpr vorn_function_entry max_heap_methods[] = { method<"protected compare(mixed $value1, mixed $value2)", compare_values>, {} };
constexpr auto queue_methods = joined(common_methods,
    {
        method<"compare(mixed $priority1, mixed $priority2)", compare_values>,
        method<"insert(mixed $value, mixed $priority)", insert_with_priority>,
        method<"setExtractFlags(int $flags)", set_extract_flags>,
        method<"getExtractFlags()", get_extract_flags>,
        {},
    });
constexpr class_constant queue_constants[] = { { "EXTR_BOTH", EXTR_BOTH }, { "EXTR_PRIORITY", EXTR_PRIORITY }, { "EXTR_DATA", EXTR_DATA }, {} };

using heap_iterator
    = own_methods_iterator<heap, rewind, valid, show_first, key, next_in_order, nullptr, unseen_elements::are_passed, get_extract_flags>;

constexpr class_description heap_class = {
    .name = "VixHeap",
    .interfaces = { &vorn_ce_iterator, &vorn_ce_countable },
    .flags = VORN_CLASS_EXPLICIT_ABSTRACT,
    .methods = heap_methods.data(),
    .create_object = create,
    .get_iterator = heap_iterator::get,
};
constexpr class_description min_heap_class = { .name = "VixMinHeap", .parent = &vix_ce_VixHeap, .methods = min_heap_methods };
constexpr class_description max_heap_class = { .name = "VixMaxHeap", .parent = &vix_ce_VixHeap, .methods = max_heap_methods };
constexpr class_description queue_class = {
    .name = "VixPriorityQueue",
    .interfaces = { &vorn_ce_iterator, &vorn_ce_countable },
    .methods = queue_methods.data(),
    .constants = queue_constants,
    .create_object = create,
    .get_iterator = heap_iterator::get,
};

} // namespace

int vix_register_heaps()
{
    handlers = heap::standard_handlers();
    handlers.free_obj = free;
    handlers.clone_obj = clone;
    handlers.count_elements = count_elements;
    handlers.get_gc = get_gc;
    handlers.get_properties_for = properties_or_view<heap, get_debug_info>;
    handlers.compare = compare_values<heap>;
    vix_ce_VixHeap = register_class(heap_class);
    vix_ce_VixMinHeap = register_class(min_heap_class);
    vix_ce_VixMaxHeap = register_class(max_heap_class);
    vix_ce_VixPriorityQueue = register_class(queue_class);
    return 0;
}
