/* The cycle collector.

   Every array or object that survives a release may be the last way into a circle, so it waits in the root buffer. A collection takes
   the counts that the roots' surroundings give each other away (grey), puts them back wherever something outside still holds on
   (black), and what then stands at zero (white) is only held by itself: garbage.
   Nothing here recurses; a chain of any length fits the stack of payloads below, which lives outside of the request heap, so that the
   memory limit cannot strike in the middle.
   Running code drops its temporaries and arguments without offering them again. So the roots among them stay roots.
   Trap: destructors run between finding garbage and freeing it, and can bring back all that they reach. So weak references to the rest
   of the garbage end before the first of them runs. */
#include "Vorn/objects/gc.h"

#include <stdlib.h>

#include <algorithm>
#include <initializer_list>

#include "Vorn/base/errors.h"
#include "Vorn/base/executor_globals.h"
#include "Vorn/base/hash.h"
#include "Vorn/objects/store.h"
#include "Vorn/objects/weakrefs.h"
#include "Vorn/vm/execute.h"

vorn_gc_globals_record vorn_gc_globals;
int (*gc_collect_cycles)() = vorn_gc_collect_cycles;

namespace {

constexpr uint32_t initial_size = 16384, default_threshold = 10001, threshold_step = 10000, largest_threshold = 1'000'000'000;
constexpr uint32_t few_freed = 100, largest_size = 0x40000000, large_step = 0x20000;

// Colours, and the root number below them. A root number above 19 bits is cut and found again by search.
constexpr uint32_t BLACK = 0, WHITE = 0x40000000, GREY = 0x80000000, PURPLE = 0xC0000000, COLOUR = 0xC0000000;
constexpr uint32_t long_number = 0x80000;

vorn_gc_globals_record& gc = vorn_gc_globals;

uint32_t colour(const vorn_refcounted* payload) { return payload->type_info & COLOUR; }
void paint(vorn_refcounted* payload, uint32_t colour) { payload->type_info = (payload->type_info & ~COLOUR) | colour; }

uint32_t short_number(uint32_t number) { return number < long_number ? number : (number & (long_number - 1)) | long_number; }
uint32_t root_number(const vorn_refcounted* payload)
{
    uint32_t number = (payload->type_info & ~COLOUR) >> VORN_GC_INFO_SHIFT;
    if (number < long_number) return number;
    while (gc.buf[number].ref != payload) number += long_number;
    return number;
}

bool is_free_slot(gc_root_buffer slot) { return (uintptr_t(slot.ref) & 1) != 0; }

/// A growing list of payloads.
class payload_list {
    vorn_refcounted** items = nullptr;
    size_t count = 0, capacity = 0;

public:
    void push(vorn_refcounted* payload)
    {
        if (count == capacity) {
            capacity = capacity ? capacity * 2 : 1024;
            items = static_cast<vorn_refcounted**>(__vorn_realloc(items, capacity * sizeof *items));
        }
        items[count++] = payload;
    }
    vorn_refcounted* pop() { return count ? items[--count] : nullptr; }
    size_t size() const { return count; }
    vorn_refcounted*& operator[](size_t index) { return items[index]; }
    void cut(size_t length) { count = length; }
    void free()
    {
        __builtin_free(items);
        *this = {};
    }
};

payload_list pending, garbage, dying, in_use;

/// What the last run has left: it walked through all that for nothing.
struct {
    size_t count, memory;
    bool in_vain; // hardly anything was garbage
    bool destroyed; // some had a destructor to run: the next run frees them
    size_t when_short; // the memory that the last run for want of memory has left
} survivors;

/// The payload that a cell leads to, when the collector cares for it.
vorn_refcounted* child_of(qval* cell)
{
    if (cell->type == QVAL_TYPE_INDIRECT) cell = cell->indirect;
    if (cell->type == QVAL_TYPE_REFERENCE) return cell->counted;
    if (!(cell->type_info & QVAL_COLLECTABLE) || (cell->counted->type_info & VORN_NOT_COLLECTABLE)) return nullptr;
    return cell->counted;
}

/// Calls visit(payload) for everything that the payload holds. The order and the set are the same each time.
template <typename Visit> void each_child(vorn_refcounted* payload, Visit visit)
{
    auto visit_cells = [&](qval* cells, int count) {
        for (int i = 0; i < count; i++)
            if (vorn_refcounted* child = child_of(&cells[i])) visit(child);
    };
    auto visit_table = [&](vorn_array* table) {
        for (vorn_element bucket : elements(table))
            if (vorn_refcounted* child = child_of(&bucket.val)) visit(child);
    };
    switch (payload->type_info & 15) {
    case QVAL_TYPE_OBJECT: {
        if (payload->type_info & VORN_FREE_CALLED) return;
        auto* object = reinterpret_cast<vorn_object*>(payload);
        qval* slots = nullptr;
        int count = 0;
        vorn_array* table = object->handlers->get_gc(object, &slots, &count);
        visit_cells(slots, count);
        if (!table) return;
        // Others can hold the object's own table, too: clones, and arrays made from the object.
        if (table == object->properties && !(table->header.type_info & (VORN_NOT_COLLECTABLE | VORN_IMMUTABLE)))
            visit(&table->header);
        else
            visit_table(table);
        break;
    }
    case QVAL_TYPE_ARRAY: visit_table(reinterpret_cast<vorn_array*>(payload)); break;
    case QVAL_TYPE_REFERENCE: visit_cells(&reinterpret_cast<vorn_reference*>(payload)->val, 1); break;
    }
}

/// Takes away the counts that everything reachable from the root gives. Returns how many payloads that is.
size_t mark_grey(vorn_refcounted* payload)
{
    size_t count = 0;
    paint(payload, GREY);
    do {
        count++;
        each_child(payload, [](vorn_refcounted* child) {
            child->refcount--;
            if (colour(child) == GREY) return;
            paint(child, GREY);
            pending.push(child);
        });
    } while ((payload = pending.pop()));
    return count;
}

/// Something outside holds the payload: it and all that it reaches gets its counts back.
void restore_black(vorn_refcounted* payload)
{
    size_t bottom = pending.size();
    paint(payload, BLACK);
    for (;;) {
        each_child(payload, [](vorn_refcounted* child) {
            child->refcount++;
            if (colour(child) == BLACK) return;
            paint(child, BLACK);
            pending.push(child);
        });
        if (pending.size() == bottom) return;
        payload = pending.pop();
    }
}

void scan(vorn_refcounted* payload)
{
    do {
        if (colour(payload) != GREY) continue;
        if (payload->refcount > 0) {
            restore_black(payload);
            continue;
        }
        paint(payload, WHITE);
        each_child(payload, [](vorn_refcounted* child) {
            if (colour(child) == GREY) pending.push(child);
        });
    } while ((payload = pending.pop()));
}

/// Lists white payloads and gives them their counts back. Garbage is purple from here on; a reference is not listed and turns black: it
/// goes with the last of its holders.
void collect_white(vorn_refcounted* payload)
{
    auto take = [](vorn_refcounted* white) {
        bool is_reference = (white->type_info & 15) == QVAL_TYPE_REFERENCE;
        paint(white, is_reference ? BLACK : PURPLE);
        if (!is_reference) garbage.push(white);
    };
    take(payload);
    do {
        each_child(payload, [&](vorn_refcounted* child) {
            child->refcount++;
            if (colour(child) != WHITE) return;
            take(child);
            pending.push(child);
        });
    } while ((payload = pending.pop()));
}

/// Garbage no longer, and no root either, so that the next release that it survives makes it one.
void clear(vorn_refcounted* payload)
{
    if (payload->type_info & VORN_GC_INFO & ~COLOUR) gc_remove_from_buffer(payload);
    paint(payload, BLACK);
}

/// A destructor is going to see the payload and all that it reaches.
void spare(vorn_refcounted* payload)
{
    clear(payload);
    do {
        each_child(payload, [](vorn_refcounted* child) {
            if ((child->type_info & 15) == QVAL_TYPE_REFERENCE) {
                qval* value = &reinterpret_cast<vorn_reference*>(child)->val;
                child = child_of(value);
            }
            if (!child || colour(child) != PURPLE) return;
            clear(child);
            pending.push(child);
        });
    } while ((payload = pending.pop()));
}

bool needs_destructor(const vorn_refcounted* payload)
{
    if ((payload->type_info & 15) != QVAL_TYPE_OBJECT || (payload->type_info & VORN_DESTRUCTOR_CALLED)) return false;
    const auto* object = reinterpret_cast<const vorn_object*>(payload);
    return object->handlers->dtor_obj != vorn_objects_destroy_object || object->ce->destructor;
}

/// Objects with a destructor to run, and all that they reach, leave the garbage.
void spare_dying()
{
    for (size_t i = 0; i < garbage.size(); i++) {
        if (!needs_destructor(garbage[i])) continue;
        garbage[i]->refcount++;
        dying.push(garbage[i]);
    }
    if (!dying.size()) return;
    for (size_t i = 0; i < dying.size(); i++) spare(dying[i]);
    size_t kept = 0;
    for (size_t i = 0; i < garbage.size(); i++)
        if (colour(garbage[i]) == PURPLE) garbage[kept++] = garbage[i];
    garbage.cut(kept);
}

/// How many values there are in the garbage. An object and its table count as one.
uint32_t count_garbage()
{
    size_t count = garbage.size();
    for (size_t i = 0; i < garbage.size(); i++) {
        if ((garbage[i]->type_info & 15) != QVAL_TYPE_OBJECT) continue;
        vorn_array* table = reinterpret_cast<vorn_object*>(garbage[i])->properties;
        if (!table || colour(&table->header) != PURPLE) continue;
        paint(&table->header, BLACK); // so that it is taken off once
        count--;
    }
    return uint32_t(count);
}

/// The values that weak maps kept for garbage move to the list: they are released when the garbage is.
void end_weak_references(vorn_array* values)
{
    for (size_t i = 0; i < garbage.size(); i++)
        if ((garbage[i]->type_info & 15) == QVAL_TYPE_OBJECT && garbage[i]->type_info & VORN_WEAKLY_REFERENCED)
            vorn_weakrefs_detach(reinterpret_cast<vorn_object*>(garbage[i]), values);
}

/// What running code holds is no garbage: it is left out of this run. Some of what is listed may be freed, so only what is a root is looked at.
void set_roots_in_use_aside()
{
    vorn_get_gc_buffer* held = vorn_get_gc_buffer_create();
    vorn_running_calls_gc(held);
    if (held->start == held->current) return;
    const auto by_payload = [](const qval& a, const qval& b) { return a.counted < b.counted; };
    std::sort(held->start, held->current, by_payload);
    for (uint32_t i = 1; i < gc.first_unused; i++) {
        if (is_free_slot(gc.buf[i])) continue;
        const qval root = { .counted = gc.buf[i].ref };
        if (!std::binary_search(held->start, held->current, root, by_payload)) continue;
        gc_remove_from_buffer(root.counted);
        root.counted->refcount++;
        in_use.push(root.counted);
    }
}

/// Whoever held it may have let go meanwhile.
void make_root_again(vorn_refcounted* payload)
{
    if (--payload->refcount == 0)
        rc_dtor_func(payload);
    else if (!(payload->type_info & (VORN_GC_INFO | VORN_NOT_COLLECTABLE)))
        gc_possible_root(payload);
}

void run_destructors()
{
    for (size_t i = 0; i < dying.size(); i++) {
        auto* object = reinterpret_cast<vorn_object*>(dying[i]);
        if (object->header.type_info & VORN_DESTRUCTOR_CALLED) continue; // another destructor brought that about
        object->header.type_info |= VORN_DESTRUCTOR_CALLED;
        object->handlers->dtor_obj(object);
    }
    // What is still a circle becomes a root again and is found by the next run.
    for (size_t i = 0; i < dying.size(); i++) make_root_again(dying[i]);
}

/// Counts are held until all is done, so nothing is freed twice, and no free handler meets freed memory.
void free_garbage(vorn_array* values)
{
    for (size_t i = 0; i < garbage.size(); i++) {
        vorn_refcounted* payload = garbage[i];
        payload->refcount++;
        clear(payload);
        payload->type_info |= VORN_NOT_COLLECTABLE; // the others' releases must not make it a root again
    }
    vorn_objects_store& store = executor_globals.objects_store;
    for (size_t i = 0; i < garbage.size(); i++) {
        vorn_refcounted* payload = garbage[i];
        bool is_object = (payload->type_info & 15) == QVAL_TYPE_OBJECT;
        // Tag null: releasing the payload does nothing any more.
        payload->type_info = (payload->type_info & ~15u) | QVAL_TYPE_NULL;
        if (is_object) {
            auto* object = reinterpret_cast<vorn_object*>(payload);
            store.object_buckets[object->handle] = reinterpret_cast<vorn_object*>(uintptr_t(object) | 1);
            if (!(payload->type_info & VORN_FREE_CALLED)) {
                payload->type_info |= VORN_FREE_CALLED;
                object->handlers->free_obj(object);
            }
            store.object_buckets[object->handle] = reinterpret_cast<vorn_object*>(intptr_t(store.free_list_head) * 2 + 1);
            store.free_list_head = int32_t(object->handle);
            garbage[i] = reinterpret_cast<vorn_refcounted*>(reinterpret_cast<char*>(object) - object->handlers->offset);
        } else {
            vorn_hash_destroy(reinterpret_cast<vorn_array*>(payload));
        }
    }
    vorn_hash_destroy(values);
    for (size_t i = 0; i < garbage.size(); i++) _efree(garbage[i]);
}

/// Moves the roots together, so that a run works through one piece of the buffer.
void compact()
{
    uint32_t free_slot = 1;
    for (uint32_t i = 1; i < gc.first_unused; i++) {
        if (is_free_slot(gc.buf[i])) continue;
        vorn_refcounted* payload = gc.buf[i].ref;
        if (i != free_slot) {
            gc.buf[free_slot].ref = payload;
            payload->type_info = (payload->type_info & ~(VORN_GC_INFO & ~COLOUR)) | short_number(free_slot) << VORN_GC_INFO_SHIFT;
        }
        free_slot++;
    }
    gc.first_unused = free_slot;
    gc.unused = 0;
}

void grow()
{
    if (gc.full) return;
    if (gc.buf_size == largest_size) {
        vorn_error(E_WARNING, "GC buffer overflow (GC disabled)\n");
        gc.active = gc.gc_protected = gc.full = true;
        return;
    }
    uint32_t size = gc.buf_size < large_step ? gc.buf_size * 2 : gc.buf_size + large_step;
    if (size > largest_size) size = largest_size;
    gc.buf = static_cast<gc_root_buffer*>(__vorn_realloc(gc.buf, size * sizeof(gc_root_buffer)));
    gc.buf_size = size;
}

void adjust_threshold(uint32_t freed)
{
    if (freed < few_freed) {
        if (gc.threshold >= largest_threshold) return;
        uint32_t threshold = gc.threshold + threshold_step;
        while (threshold > gc.buf_size && !gc.full) grow();
        if (threshold <= gc.buf_size) gc.threshold = threshold;
    } else if (gc.threshold > default_threshold) {
        gc.threshold -= threshold_step;
        if (gc.threshold < default_threshold) gc.threshold = default_threshold;
    }
}

void record(vorn_refcounted* payload, uint32_t number)
{
    gc.buf[number].ref = payload;
    payload->type_info |= short_number(number) << VORN_GC_INFO_SHIFT | PURPLE;
    gc.num_roots++;
}

[[gnu::always_inline]] inline bool take_free_slot(vorn_refcounted* payload)
{
    if (gc.unused) {
        uint32_t number = gc.unused;
        gc.unused = uint32_t(uintptr_t(gc.buf[number].ref) >> 3);
        record(payload, number);
        return true;
    }
    if (gc.first_unused >= gc.threshold) return false;
    record(payload, gc.first_unused++);
    return true;
}

/// Whether a run can wait, since it would walk through much that is alive for few new roots. Not while memory grows fast, or comes close to its
/// limit.
bool can_wait()
{
    const size_t memory = vorn_memory_usage(false);
    if (memory < survivors.memory) survivors.memory = memory; // some have gone by themselves
    const size_t growth = memory - survivors.memory;
    const size_t enough_roots = survivors.in_vain ? survivors.count * 2 : survivors.count / 2;
    return gc.num_roots < enough_roots && growth <= survivors.memory / 2 && growth + vorn_memory_usage(true) <= vorn_mm_current_heap->limit;
}

[[gnu::cold]] void collect_and_record(vorn_refcounted* payload)
{
    const bool is_full = !gc.unused && gc.first_unused >= gc.threshold;
    if (gc.enabled && !gc.active && !(is_full && can_wait())) {
        payload->refcount++;
        const auto freed = uint32_t(gc_collect_cycles());
        if (is_full) adjust_threshold(freed);
        if (--payload->refcount == 0) {
            rc_dtor_func(payload);
            return;
        }
        if (payload->type_info & VORN_GC_INFO) return;
    }
    if (take_free_slot(payload)) return;
    if (gc.first_unused == gc.buf_size) grow();
    if (gc.first_unused < gc.buf_size) record(payload, gc.first_unused++);
}

bool is_memory_short() { return vorn_mm_current_heap->mapped > vorn_mm_current_heap->limit - vorn_mm_current_heap->limit / 8; }

/// A few circles can hold a lot, so a run need not wait for many roots. But what fills the memory again and again and is alive is looked at
/// once: the next run comes when there is more than this one has left, and before the limit.
/// None begins after a memory error, whose report can run script code while the allocation still waits.
[[gnu::cold, gnu::noinline]] void record_when_short(vorn_refcounted* payload)
{
    const vorn_mm_heap* heap = vorn_mm_current_heap;
    const size_t enough = std::min(heap->limit / 8, (heap->limit - survivors.when_short) / 2);
    if (heap->size > survivors.when_short + enough && gc.enabled && !gc.active && gc.num_roots && !heap->overflow) {
        payload->refcount++;
        gc_collect_cycles();
        if (survivors.destroyed) gc_collect_cycles();
        survivors.when_short = heap->size;
        make_root_again(payload);
    } else if (!take_free_slot(payload)) {
        collect_and_record(payload);
    }
}

} // namespace

void gc_possible_root(vorn_refcounted* payload)
{
    if (gc.gc_protected) [[unlikely]]
        return;
#ifdef QEL_CHECKED
    // Set QEL_COLLECT_ALWAYS to have a collection for every possible root.
    static const bool always = getenv("QEL_COLLECT_ALWAYS") != nullptr;
    if (always) return collect_and_record(payload);
#endif
    if (is_memory_short()) return record_when_short(payload);
    if (!take_free_slot(payload)) collect_and_record(payload);
}

void gc_remove_from_buffer(vorn_refcounted* payload)
{
    uint32_t number = root_number(payload);
    payload->type_info &= ~VORN_GC_INFO;
    gc.buf[number].ref = reinterpret_cast<vorn_refcounted*>(uintptr_t(gc.unused) * 8 + 1);
    gc.unused = number;
    gc.num_roots--;
}

int vorn_gc_collect_cycles()
{
    if (!gc.num_roots || gc.active) return 0;
    set_roots_in_use_aside();
    gc.active = true;
    gc.runs++;
    compact();
    uint32_t end = gc.first_unused;

    size_t reached = 0;
    for (uint32_t i = 1; i < end; i++)
        if (colour(gc.buf[i].ref) == PURPLE) reached += mark_grey(gc.buf[i].ref);
    for (uint32_t i = 1; i < end; i++) scan(gc.buf[i].ref);
    for (uint32_t i = 1; i < end; i++)
        if (colour(gc.buf[i].ref) == BLACK) gc_remove_from_buffer(gc.buf[i].ref);
    for (uint32_t i = 1; i < end; i++)
        if (!is_free_slot(gc.buf[i]) && colour(gc.buf[i].ref) == WHITE) collect_white(gc.buf[i].ref);

    uint32_t freed = 0;
    survivors.count = reached - garbage.size();
    survivors.destroyed = false;
    if (garbage.size()) {
        vorn_array values;
        _vorn_hash_init(&values, 0, qval_ptr_dtor, false);
        spare_dying();
        survivors.destroyed = dying.size();
        end_weak_references(&values);
        freed = count_garbage();
        run_destructors();
        free_garbage(&values);
    }
    for (size_t i = 0; i < in_use.size(); i++) make_root_again(in_use[i]);
    for (payload_list* list : { &garbage, &pending, &dying, &in_use }) list->free();
    if (gc.first_unused > gc.threshold) compact(); // the next run is not to wait until as many roots have come again
    survivors.memory = vorn_memory_usage(false);
    survivors.in_vain = freed < few_freed;
    gc.collected += freed;
    gc.active = false;
    return int(freed);
}

bool gc_enable(bool enable)
{
    bool before = gc.enabled;
    gc.enabled = enable;
    if (enable && !before && !gc.buf) {
        gc.buf = static_cast<gc_root_buffer*>(__vorn_malloc(initial_size * sizeof(gc_root_buffer)));
        gc.buf_size = initial_size;
        gc_reset();
    }
    return before;
}
bool gc_enabled() { return gc.enabled; }
bool gc_protect(bool protect)
{
    bool before = gc.gc_protected;
    gc.gc_protected = protect;
    return before;
}
bool gc_protected() { return gc.gc_protected; }

void vorn_gc_get_status(vorn_gc_status* status) { *status = { gc.runs, gc.collected, gc.threshold, gc.num_roots }; }

void gc_globals_init()
{
    gc = {};
    gc.gc_protected = true;
}

void gc_reset()
{
    if (!gc.buf) return;
    // A fatal error can have ended the last request in the middle of a run.
    for (payload_list* list : { &garbage, &pending, &dying, &in_use }) list->free();
    gc.active = gc.gc_protected = gc.full = false;
    survivors = {};
    gc.threshold = default_threshold; // what was alive in one request says nothing about the next
    gc.unused = gc.num_roots = gc.runs = gc.collected = 0;
    gc.first_unused = 1;
}

void gc_globals_free()
{
    __builtin_free(gc.buf);
    gc.buf = nullptr;
    gc.buf_size = 0;
}

// --- The array that get_gc handlers fill

vorn_get_gc_buffer* vorn_get_gc_buffer_create()
{
    auto* buffer = reinterpret_cast<vorn_get_gc_buffer*>(&executor_globals.get_gc_buffer);
    buffer->current = buffer->start;
    return buffer;
}

/// In memory of the system: a request without any left must not end a collection in the middle.
void vorn_get_gc_buffer_grow(vorn_get_gc_buffer* buffer)
{
    size_t count = size_t(buffer->end - buffer->start), grown = count ? count * 2 : 64;
    buffer->start = static_cast<qval*>(__vorn_realloc(buffer->start, grown * sizeof(qval)));
    buffer->end = buffer->start + grown;
    buffer->current = buffer->start + count;
}
