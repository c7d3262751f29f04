/* The request heap towards the system: mapping chunks, huge blocks, the memory limit, collection, and the life of a heap.

   Request end drops everything at once and keeps about as many chunks as requests needed lately, so a steady load maps nothing. */
#include <errno.h>
#include <malloc.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <utility>

#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/heap.h"
#include "Vorn/base/nesting.h"

namespace heap {

namespace {

bool huge_pages;
size_t system_page = VORN_MM_PAGE;
} // namespace

[[noreturn, gnu::cold]] void corrupted()
{
    fprintf(stderr, "vorn_mm_heap corrupted\n");
    exit(1);
}

// --- Mapping

namespace {

void* map_anywhere(size_t size)
{
    constexpr int protection = PROT_READ | PROT_WRITE, flags = MAP_PRIVATE | MAP_ANONYMOUS;
    if (huge_pages && size == VORN_MM_CHUNK) {
        void* address = mmap(nullptr, size, protection, flags | MAP_HUGETLB, -1, 0);
        if (address != MAP_FAILED) return address;
    }
    void* address = mmap(nullptr, size, protection, flags, -1, 0);
    if (address != MAP_FAILED) return address;
    fprintf(stderr, "\nmmap() failed: [%d] %s\n", errno, strerror(errno));
    return nullptr;
}
void unmap_pages(void* address, size_t size)
{
    if (munmap(address, size) != 0) fprintf(stderr, "\nmunmap() failed: [%d] %s\n", errno, strerror(errno));
}

void* map_aligned(size_t size, bool in_huge_pages)
{
    auto* address = static_cast<char*>(map_anywhere(size));
    if (address && offset_in_chunk(address)) {
        unmap_pages(address, size);
        size_t surplus = VORN_MM_CHUNK - system_page;
        address = static_cast<char*>(map_anywhere(size + surplus));
        if (!address) return nullptr;
        size_t before = offset_in_chunk(address) ? VORN_MM_CHUNK - offset_in_chunk(address) : 0;
        if (before) unmap_pages(address, before);
        address += before;
        if (surplus > before) unmap_pages(address + size, surplus - before);
    }
    if (address && (huge_pages || in_huge_pages)) madvise(address, size, MADV_HUGEPAGE);
    return address;
}

/// Goes back to the system when memory runs out there: the report of that takes some.
void* reserved;
void keep_reserve()
{
    if (!reserved) reserved = map_anywhere(reserve);
}
} // namespace

[[noreturn, gnu::cold]] void exhausted(vorn_mm_heap* heap, const char* format, size_t first, size_t second)
{
    if (reserved) unmap_pages(std::exchange(reserved, nullptr), reserve);
    if (heap->overflow < most_reserves) {
        heap->overflow++;
        guarded([&] { vorn_error_noreturn(E_ERROR, format, first, second); });
    } else { // not even the report found any
        fprintf(stderr, format, first, second);
        fputc('\n', stderr);
        executor_globals.exit_status = 255;
    }
    vorn_bailout();
}

/// With small pages half of the time that a large heap or a long array takes goes into faults. Most requests need but a few chunks.
void* map(vorn_mm_heap* heap, size_t size)
{
    constexpr int few_chunks = 3;
    if (heap->storage) return heap->storage->chunk_alloc(heap->storage, size, VORN_MM_CHUNK);
    return map_aligned(size, size > VORN_MM_CHUNK || heap->chunk_count >= few_chunks);
}
void unmap(vorn_mm_heap* heap, void* address, size_t size)
{
    if (heap->storage)
        heap->storage->chunk_free(heap->storage, address, size);
    else
        unmap_pages(address, size);
}

// --- Huge blocks

namespace {

size_t whole_pages(size_t size)
{
    size_t rounded = (size + system_page - 1) & ~(system_page - 1);
    if (VORN_UNLIKELY(rounded < size)) vorn_error_noreturn(E_ERROR, "Possible integer overflow in memory allocation (%zu + %zu)", size, system_page);
    return rounded;
}

void drop_cached_chunk(vorn_mm_heap* heap)
{
    vorn_mm_chunk* chunk = heap->cached_chunks;
    heap->cached_chunks = chunk->next;
    heap->cached_count--;
    heap->mapped -= VORN_MM_CHUNK;
    unmap(heap, chunk, VORN_MM_CHUNK);
}

void check_limit(vorn_mm_heap* heap, size_t more, size_t asked)
{
    while (VORN_UNLIKELY(more > left(heap)) && heap->cached_chunks) drop_cached_chunk(heap);
    if (VORN_LIKELY(more <= left(heap)) || (vorn_mm_gc(heap) && more <= left(heap))) return;
    exhausted(heap, limit_reached, heap->limit, asked);
}
} // namespace

// The spare is one stretch of pages that freed huge blocks have left. The next huge block begins there, and one that ends there grows into it:
// a script that makes long lists again and again waits for their pages once. The spare counts as mapped.

constexpr size_t largest_spare = static_cast<size_t>(32) << 20;

namespace {

size_t drop_spare(vorn_mm_heap* heap)
{
    const size_t size = std::exchange(heap->spare_size, 0);
    if (size) unmap_pages(heap->spare, size);
    heap->mapped -= size;
    return size;
}

/// Keeps the pages of a freed block, unless what is there is more.
void keep_pages(vorn_mm_heap* heap, char* address, size_t size)
{
    size_t surplus = heap->storage ? size : 0;
    if (address + size == heap->spare)
        size += std::exchange(heap->spare_size, 0);
    else if (size <= heap->spare_size)
        surplus = size;
    if (!surplus) {
        drop_spare(heap);
        if (size > largest_spare) surplus = size - largest_spare;
        heap->spare = address;
        heap->spare_size = size - surplus;
    }
    if (surplus) unmap(heap, address + size - surplus, surplus);
    heap->mapped -= surplus;
}

/// Makes a block that ends where the spare begins larger, beyond the spare if need be. The caller counts the new pages as mapped.
bool grow_into_spare(vorn_mm_heap* heap, char* block, size_t old_size, size_t size)
{
    if (!heap->spare_size || block + old_size != heap->spare) return false;
    const size_t taken = std::min(size - old_size, heap->spare_size), beyond = size - old_size - taken;
    if (beyond && (beyond > left(heap) || mremap(block, old_size + taken, size, 0) == MAP_FAILED)) return false;
    heap->spare += taken;
    heap->spare_size -= taken;
    heap->mapped -= taken;
    return true;
}

void* map_huge(vorn_mm_heap* heap, size_t mapped, size_t asked)
{
    char* spare = heap->spare;
    if (!offset_in_chunk(spare) && grow_into_spare(heap, spare, 0, mapped)) return spare;
    check_limit(heap, mapped, asked);
    void* address = map(heap, mapped);
    if (VORN_UNLIKELY(!address)) {
        if (vorn_mm_gc(heap)) address = map(heap, mapped);
        if (!address) exhausted(heap, out_of_memory, heap->mapped, asked);
    }
    return address;
}
} // namespace

void* alloc_huge(vorn_mm_heap* heap, size_t size)
{
    may_fail(heap, size);
    size_t mapped = whole_pages(size);
    auto* node = static_cast<vorn_mm_huge*>(alloc_small(heap, vorn_mm_bin_of(sizeof(vorn_mm_huge))));
    void* address = map_huge(heap, mapped, size);
    mapped_more(heap, mapped);
    *node = { address, mapped, heap->huge_blocks };
    heap->huge_blocks = node;
    grew(heap, mapped);
    return address;
}

namespace {

vorn_mm_huge** find_huge(vorn_mm_heap* heap, const void* address)
{
    vorn_mm_huge** link = &heap->huge_blocks;
    while (*link && (*link)->address != address) link = &(*link)->next;
    if (!*link) corrupted();
    return link;
}
} // namespace

size_t huge_size(vorn_mm_heap* heap, const void* pointer) { return (*find_huge(heap, pointer))->size; }

void free_huge(vorn_mm_heap* heap, void* pointer)
{
    vorn_mm_huge** link = find_huge(heap, pointer);
    vorn_mm_huge* node = *link;
    size_t size = node->size;
    *link = node->next;
    free_small(heap, node, vorn_mm_bin_of(sizeof(vorn_mm_huge)));
    keep_pages(heap, static_cast<char*>(pointer), size);
    heap->size -= size;
}

namespace {

bool truncate_in_place(vorn_mm_heap* heap, void* address, size_t old_size, size_t size)
{
    if (heap->storage) return heap->storage->chunk_truncate && heap->storage->chunk_truncate(heap->storage, address, old_size, size);
    unmap_pages(static_cast<char*>(address) + size, old_size - size);
    return true;
}
bool extend_in_place(vorn_mm_heap* heap, void* address, size_t old_size, size_t size)
{
    if (heap->storage) return heap->storage->chunk_extend && heap->storage->chunk_extend(heap->storage, address, old_size, size);
    return mremap(address, old_size, size, 0) != MAP_FAILED;
}

/// Moves the pages themselves to a place with room behind them: nothing is copied, and no page exists twice.
void* move_pages(void* address, size_t old_size, size_t size)
{
    void* target = map_aligned(size, true);
    if (target && mremap(address, old_size, old_size, MREMAP_MAYMOVE | MREMAP_FIXED, target) == MAP_FAILED) {
        unmap_pages(target, size);
        return nullptr;
    }
    return target;
}
} // namespace

void* realloc_huge(vorn_mm_heap* heap, void* pointer, size_t size, size_t copy_size)
{
    vorn_mm_huge* node = *find_huge(heap, pointer);
    size_t old_size = node->size;
    if (size > VORN_MM_MAX_LARGE) {
        size_t mapped = whole_pages(size);
        if (mapped > old_size) may_fail(heap, size);
        bool done = mapped == old_size || (mapped > old_size && grow_into_spare(heap, static_cast<char*>(pointer), old_size, mapped));
        if (!done && mapped < old_size) {
            done = truncate_in_place(heap, pointer, old_size, mapped);
        } else if (!done) {
            check_limit(heap, mapped - old_size, size);
            done = extend_in_place(heap, pointer, old_size, mapped);
        }
        if (!done && !heap->storage) {
            if (void* moved = move_pages(pointer, old_size, mapped)) {
                node->address = pointer = moved;
                done = true;
            }
        }
        if (done) {
            heap->mapped -= old_size;
            heap->size -= old_size;
            mapped_more(heap, mapped);
            grew(heap, mapped);
            node->size = mapped;
            return pointer;
        }
    }
    return move_block(heap, pointer, old_size, size, copy_size);
}

size_t room(void* pointer)
{
    vorn_mm_heap* heap = vorn_mm_current_heap;
    if (VORN_LIKELY(!heap->custom_mode)) return _vorn_mm_block_size(heap, pointer);
    return is_tracked(heap) ? tracked_size(pointer) : 0;
}

size_t with_reserve(size_t size)
{
    const vorn_mm_heap* heap = vorn_mm_current_heap;
    if (size <= VORN_MM_PAGE) return size;
    const size_t available = left(heap) + static_cast<size_t>(heap->cached_count) * VORN_MM_CHUNK + heap->spare_size;
    // Huge blocks grow without a copy beside them, or one that does not count, so they may come near the limit.
    if (size > VORN_MM_MAX_LARGE) return size + std::min(size, available) / 4;
    return available < 3 * size ? size : size + size / 4;
}

// --- Collection

namespace {

/// The page-map word of the run that a free element lies in.
uint32_t& run_word(vorn_mm_heap* heap, vorn_mm_free_slot* element)
{
    vorn_mm_chunk* chunk = chunk_of(element);
    if (chunk->heap != heap) corrupted();
    size_t page = offset_in_chunk(element) / VORN_MM_PAGE;
    uint32_t word = chunk->page_map[page];
    if ((word & inside_run) == inside_run) page -= word >> distance_shift & distance_mask;
    return chunk->page_map[page];
}
uint32_t free_elements(uint32_t word) { return word >> distance_shift & distance_mask; }

/// Frees the runs whose elements have all been counted as free, resets the others; the number of pages freed.
size_t free_whole_runs(vorn_mm_heap* heap, vorn_mm_chunk* chunk)
{
    size_t freed = 0;
    for (uint32_t page = VORN_MM_FIRST_PAGE; page < chunk->free_tail;) {
        uint32_t& word = chunk->page_map[page];
        if (!(chunk->free_map[page / 64] >> page % 64 & 1)) {
            page++;
        } else if (!(word & small_run)) {
            page += word & 0x3FF;
        } else {
            bin_shape shape = bins[word & 0x1F];
            if (free_elements(word) == shape.elements) {
                freed += shape.pages;
                chunk->free_pages += shape.pages;
                mark_free(chunk, page, shape.pages);
                word = 0;
                if (chunk->free_tail == page + shape.pages) chunk->free_tail = page;
            } else {
                word = small_run | (word & 0x1F);
            }
            page += shape.pages;
        }
    }
    if (chunk != heap->main_chunk && chunk->free_pages == VORN_MM_PAGES - VORN_MM_FIRST_PAGE) delete_chunk(heap, chunk);
    return freed;
}
} // namespace

} // namespace heap

using namespace heap;

size_t vorn_mm_gc(vorn_mm_heap* heap)
{
    if (heap->custom_mode) return 0;
    for (unsigned bin = 0; bin < VORN_MM_BINS; bin++) {
        bool whole_run = false;
        for (vorn_mm_free_slot* element = heap->bin_free[bin]; element; element = element->next) {
            uint32_t& word = run_word(heap, element);
            uint32_t count = free_elements(word) + 1;
            word = small_run | count << distance_shift | bin;
            whole_run |= count == bins[bin].elements;
        }
        if (!whole_run) continue;
        for (vorn_mm_free_slot** link = &heap->bin_free[bin]; *link;) {
            if (free_elements(run_word(heap, *link)) == bins[bin].elements)
                *link = (*link)->next;
            else
                link = &(*link)->next;
        }
    }
    size_t freed = 0;
    const size_t spare = drop_spare(heap);
    vorn_mm_chunk* chunk = heap->main_chunk;
    do {
        vorn_mm_chunk* next = chunk->next;
        freed += free_whole_runs(heap, chunk);
        chunk = next;
    } while (chunk != heap->main_chunk);
    while (heap->cached_chunks) drop_cached_chunk(heap);
    return freed * VORN_MM_PAGE + spare;
}

// --- Limit and statistics

void vorn_set_memory_limit(size_t limit)
{
    vorn_mm_heap* heap = vorn_mm_current_heap;
    heap->limit = std::max(limit, static_cast<size_t>(VORN_MM_CHUNK));
    while (heap->mapped > heap->limit && heap->cached_chunks) drop_cached_chunk(heap);
}

int vorn_set_memory_limit_ex(size_t limit)
{
    vorn_mm_heap* heap = vorn_mm_current_heap;
    limit = std::max(limit, static_cast<size_t>(VORN_MM_CHUNK));
    if (limit < heap->mapped) drop_spare(heap);
    if (limit < heap->mapped - static_cast<size_t>(heap->cached_count) * VORN_MM_CHUNK) return -1;
    while (heap->mapped > limit) drop_cached_chunk(heap);
    heap->limit = limit;
    return 0;
}

size_t vorn_memory_usage(bool real) { return real ? vorn_mm_current_heap->mapped : vorn_mm_current_heap->size; }
size_t vorn_memory_peak_usage(bool real) { return real ? vorn_mm_current_heap->mapped_peak : vorn_mm_current_heap->peak; }

bool is_vorn_mm() { return !vorn_mm_current_heap->custom_mode; }
bool vorn_mm_is_custom_heap(vorn_mm_heap* heap) { return heap->custom_mode != 0; }

bool is_vorn_ptr(const void* pointer)
{
    vorn_mm_heap* heap = vorn_mm_current_heap;
    if (heap->custom_mode) return false;
    vorn_mm_chunk* chunk = heap->main_chunk;
    do {
        if (chunk == chunk_of(pointer)) return true;
        chunk = chunk->next;
    } while (chunk != heap->main_chunk);
    for (vorn_mm_huge* block = heap->huge_blocks; block; block = block->next)
        if (pointer >= block->address && pointer < static_cast<char*>(block->address) + block->size) return true;
    return false;
}

// --- Making and ending heaps

vorn_mm_heap* vorn_mm_get_heap() { return vorn_mm_current_heap; }
vorn_mm_heap* vorn_mm_set_heap(vorn_mm_heap* heap) { return std::exchange(vorn_mm_current_heap, heap); }

namespace {

void cannot_initialize() { fprintf(stderr, "\nCan't initialize heap: [%d] %s\n", errno, strerror(errno)); }

vorn_mm_heap* make_heap(vorn_mm_chunk* chunk, size_t limit)
{
    vorn_mm_heap* heap = &chunk->heap_slot;
    chunk->heap = heap;
    chunk->next = chunk->prev = chunk;
    chunk->number = 0;
    make_empty(chunk);
    heap->mapped = heap->mapped_peak = VORN_MM_CHUNK;
    heap->limit = limit;
    heap->main_chunk = chunk;
    heap->chunk_count = heap->chunk_peak = 1;
    heap->chunk_average = 1.0;
    return heap;
}
} // namespace

vorn_mm_heap* vorn_mm_startup()
{
    auto* chunk = static_cast<vorn_mm_chunk*>(map_aligned(VORN_MM_CHUNK, false));
    if (chunk) return make_heap(chunk, INT64_MAX);
    cannot_initialize();
    return nullptr;
}

/// The storage record lies outside the heap it serves, so that a reset does not take it away.
vorn_mm_heap* vorn_mm_startup_ex(const vorn_mm_storage* hooks, void* data, size_t data_size)
{
    auto* storage = static_cast<vorn_mm_storage*>(malloc(sizeof(vorn_mm_storage) + data_size));
    if (storage) {
        *storage = *hooks;
        storage->data = data ? memcpy(storage + 1, data, data_size) : nullptr;
        if (auto* chunk = static_cast<vorn_mm_chunk*>(storage->chunk_alloc(storage, VORN_MM_CHUNK, VORN_MM_CHUNK))) {
            memset(static_cast<void*>(chunk), 0, sizeof *chunk);
            vorn_mm_heap* heap = make_heap(chunk, SIZE_MAX);
            heap->storage = storage;
            return heap;
        }
        ::free(storage);
    }
    cannot_initialize();
    return nullptr;
}
vorn_mm_storage* vorn_mm_get_storage(vorn_mm_heap* heap) { return heap->storage; }

void vorn_mm_set_custom_handlers(vorn_mm_heap* heap, void* (*alloc)(size_t), void (*free)(void*), void* (*realloc)(void*, size_t))
{
    heap->custom_mode = alloc || free || realloc;
    if (!heap->custom_mode) return;
    heap->custom_alloc = alloc;
    heap->custom_free = free;
    heap->custom_realloc = realloc;
}
void vorn_mm_get_custom_handlers(vorn_mm_heap* heap, void* (**alloc)(size_t), void (**free)(void*), void* (**realloc)(void*, size_t))
{
    *alloc = heap->custom_mode ? heap->custom_alloc : nullptr;
    *free = heap->custom_mode ? heap->custom_free : nullptr;
    *realloc = heap->custom_mode ? heap->custom_realloc : nullptr;
}

void vorn_mm_shutdown(vorn_mm_heap* heap, bool full, bool silent)
{
    if (heap == vorn_mm_current_heap) forget_waiting_payloads();
    heap->overflow = 0;
    if (heap->custom_mode) {
        if (is_tracked(heap)) forget_tracked_blocks(heap, silent);
        heap->size = heap->peak = heap->mapped = heap->mapped_peak = 0;
        if (full && !heap->main_chunk) ::free(heap); // a built-in heap under custom functions lies in its own chunk
        return;
    }
    drop_spare(heap);
    for (vorn_mm_huge* block = heap->huge_blocks; block; block = block->next) unmap(heap, block->address, block->size);
    heap->huge_blocks = nullptr;
    vorn_mm_chunk* main = heap->main_chunk;
    while (main->next != main) {
        vorn_mm_chunk* chunk = main->next;
        main->next = chunk->next;
        chunk->next = heap->cached_chunks;
        heap->cached_chunks = chunk;
        heap->cached_count++;
    }
    if (full) {
        while (heap->cached_chunks) drop_cached_chunk(heap);
        vorn_mm_storage* storage = heap->storage;
        unmap(heap, main, VORN_MM_CHUNK);
        ::free(storage);
        return;
    }
    heap->chunk_average = (heap->chunk_average + heap->chunk_peak) / 2;
    while (heap->cached_chunks && heap->cached_count + 0.9 > heap->chunk_average) drop_cached_chunk(heap);
    for (vorn_mm_chunk* chunk = heap->cached_chunks; chunk; chunk = chunk->next) {
        vorn_mm_chunk* next = chunk->next;
        memset(static_cast<void*>(chunk), 0, sizeof *chunk);
        chunk->next = next;
    }
    main->prev = main;
    memset(main->free_map, 0, sizeof main->free_map);
    memset(main->page_map, 0, sizeof main->page_map);
    make_empty(main);
    memset(heap->bin_free, 0, sizeof heap->bin_free);
    heap->size = heap->peak = 0;
    heap->mapped = heap->mapped_peak = (static_cast<size_t>(heap->cached_count) + 1) * VORN_MM_CHUNK;
    heap->chunk_count = heap->chunk_peak = 1;
    heap->delete_boundary = heap->delete_count = 0;
}

void shutdown_memory_manager(bool silent, bool full)
{
    report_allocations();
    vorn_mm_shutdown(vorn_mm_current_heap, full, silent);
    if (!full) keep_reserve();
}

namespace {

/// Has the system supply pages that are surely needed in one go: a page fault for each of them takes most of the time of a small script.
void supply_pages(void* from, void* to)
{
#ifdef MADV_POPULATE_WRITE
    const auto first = reinterpret_cast<uintptr_t>(from) / system_page * system_page;
    madvise(reinterpret_cast<void*>(first), reinterpret_cast<uintptr_t>(to) - first, MADV_POPULATE_WRITE);
#endif
}

/// What lives as long as the process comes from malloc, a good megabyte of it while the modules start.
void prepare_system_allocator()
{
#if defined(__GLIBC__) && !defined(QEL_CHECKED)
    constexpr int needed_at_start = 1200 << 10;
    mallopt(M_MMAP_THRESHOLD, 1 << 20);
    mallopt(M_TOP_PAD, needed_at_start);
    void* block = malloc(needed_at_start / 8); // more than is left of what libraries had the allocator take before
    supply_pages(block, sbrk(0));
    ::free(block);
#endif
}

} // namespace

void start_memory_manager()
{
    vorn_claim_stack();
    if (long page = sysconf(_SC_PAGESIZE); page > 0) system_page = static_cast<size_t>(page);
    prepare_system_allocator();
    auto setting = [](const char* name, int otherwise) {
        const char* text = getenv(name);
        return text ? vorn_atoi(text, 0) : otherwise;
    };
#ifdef QEL_CHECKED
    constexpr int built_in = 0; // the sanitizers watch blocks of the system allocator only
#else
    constexpr int built_in = 1;
#endif
    if (setting("USE_VORN_ALLOC", built_in)) {
        constexpr size_t needed_by_all = 200 << 10;
        huge_pages = setting("USE_VORN_ALLOC_HUGE_PAGES", 0) != 0;
        vorn_mm_current_heap = vorn_mm_startup();
        if (!vorn_mm_current_heap) exit(1);
        keep_reserve();
        supply_pages(vorn_mm_current_heap, reinterpret_cast<char*>(vorn_mm_current_heap) + needed_by_all);
        return;
    }
    auto* heap = static_cast<vorn_mm_heap*>(__vorn_calloc(1, sizeof(vorn_mm_heap)));
    heap->limit = INT64_MAX;
    vorn_mm_current_heap = heap;
    if (setting("USE_TRACKED_ALLOC", !built_in))
        track_blocks(heap);
    else
        vorn_mm_set_custom_handlers(heap, __vorn_malloc, ::free, __vorn_realloc);
}
