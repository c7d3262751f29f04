/* What the two halves of the request heap share: pages and small blocks (heap.cpp), the rest (heap_system.cpp).

   A chunk is 2 MB, aligned to 2 MB, so a pointer's chunk and page are found by masking and no block needs a head. Its first page
   holds this record; page_map tells for each of the 512 pages what begins or goes on there. */
#pragma once

#include <algorithm>

#include "Vorn/base/alloc.h"

enum { VORN_MM_PAGES = VORN_MM_CHUNK / VORN_MM_PAGE, VORN_MM_FIRST_PAGE = 1 };

struct vorn_mm_chunk {
    vorn_mm_heap* heap;
    vorn_mm_chunk* next; // the ring; a cached chunk: the next cached one
    vorn_mm_chunk* prev;
    uint32_t free_pages;
    uint32_t free_tail; // from here on all pages count as free
    uint32_t number;
    vorn_mm_heap heap_slot; // the heap record itself, in the main chunk
    uint64_t free_map[VORN_MM_PAGES / 64]; // bit set: in use
    uint32_t page_map[VORN_MM_PAGES];
};
static_assert(sizeof(vorn_mm_chunk) <= VORN_MM_PAGE);

struct vorn_mm_huge {
    void* address;
    size_t size;
    vorn_mm_huge* next;
};

namespace heap {

/// Words of the page map. A page inside a small run also holds its distance from the run's first page; during a collection the
/// first page's word counts the free elements in the same bits.
constexpr uint32_t large_run = 0x40000000, small_run = 0x80000000, inside_run = 0xC0000000, distance_shift = 16, distance_mask = 0x3FF;

struct bin_shape {
    uint16_t size, pages, elements;
};
#define VORN_MM_BIN_SHAPE(bin, size, pages, elements) { size, pages, elements },
constexpr bin_shape bins[] = { VORN_MM_BIN_TABLE(VORN_MM_BIN_SHAPE) };
#undef VORN_MM_BIN_SHAPE

inline vorn_mm_chunk* chunk_of(const void* pointer)
{
    return reinterpret_cast<vorn_mm_chunk*>(reinterpret_cast<uintptr_t>(pointer) & ~static_cast<uintptr_t>(VORN_MM_CHUNK - 1));
}
inline size_t offset_in_chunk(const void* pointer) { return reinterpret_cast<uintptr_t>(pointer) & (VORN_MM_CHUNK - 1); }
inline void grew(vorn_mm_heap* heap, size_t bytes)
{
    heap->size += bytes;
    if (heap->size > heap->peak) heap->peak = heap->size;
}
inline void mapped_more(vorn_mm_heap* heap, size_t bytes)
{
    heap->mapped += bytes;
    if (heap->mapped > heap->mapped_peak) heap->mapped_peak = heap->mapped;
}

/// After a memory error there are its report, shutdown functions and output callbacks, which all need some memory.
constexpr size_t reserve = 2 * VORN_MM_CHUNK;
constexpr int32_t most_reserves = 4;

/// What may still be mapped.
inline size_t left(const vorn_mm_heap* heap)
{
    const size_t allowed = std::min(heap->limit, SIZE_MAX / 2) + static_cast<size_t>(heap->overflow) * reserve;
    return allowed > heap->mapped ? allowed - heap->mapped : 0;
}

void* alloc_small(vorn_mm_heap* heap, unsigned bin);
void free_small(vorn_mm_heap* heap, void* pointer, unsigned bin);
void free_pages(vorn_mm_heap* heap, vorn_mm_chunk* chunk, uint32_t first, uint32_t count);
void mark_free(vorn_mm_chunk* chunk, uint32_t first, uint32_t count);
void delete_chunk(vorn_mm_heap* heap, vorn_mm_chunk* chunk);
void* move_block(vorn_mm_heap* heap, void* pointer, size_t old_size, size_t size, size_t copy_size);

void* map(vorn_mm_heap* heap, size_t size); // aligned to a chunk; null when the system has none
void unmap(vorn_mm_heap* heap, void* address, size_t size);
void* alloc_huge(vorn_mm_heap* heap, size_t size);
void free_huge(vorn_mm_heap* heap, void* pointer);
void* realloc_huge(vorn_mm_heap* heap, void* pointer, size_t size, size_t copy_size);
size_t huge_size(vorn_mm_heap* heap, const void* pointer);
void make_empty(vorn_mm_chunk* chunk); // header of a chunk whose pages are all free

/// Bytes that fit into a block of the current heap without moving it; 0 when only its allocator knows.
size_t room(void* pointer);
/// The size to ask for when a block that holds `size` bytes will keep growing: a quarter more from a page on, unless memory is short.
/// With it a loop of small appends copies a long text a fixed number of times, wherever the block lies.
size_t with_reserve(size_t size);

/// Payloads whose release was put off (value.cpp) go with the heap.
void forget_waiting_payloads();

/// The allocator of checked builds: system blocks with a hidden head, all freed at request end (tracked_heap.cpp).
void track_blocks(vorn_mm_heap* heap);
bool is_tracked(const vorn_mm_heap* heap);
void forget_tracked_blocks(vorn_mm_heap* heap, bool free_them);
size_t tracked_size(const void* pointer);

[[noreturn, gnu::cold]] void corrupted();
/// Reports a memory error and ends the request.
[[noreturn, gnu::cold]] void exhausted(vorn_mm_heap* heap, const char* format, size_t first, size_t second);
constexpr char limit_reached[] = "Allowed memory size of %zu bytes exhausted (tried to allocate %zu bytes)";
constexpr char out_of_memory[] = "Out of memory (allocated %zu) (tried to allocate %zu bytes)";
/// Checked builds let a chosen allocation of a request fail (full_memory.cpp): what can fail asks may_fail first.
#ifdef QEL_CHECKED
void count_allocations(); // from here on
void report_allocations();
void may_fail(vorn_mm_heap* heap, size_t size);
#else
inline void count_allocations() { }
inline void report_allocations() { }
inline void may_fail(vorn_mm_heap*, size_t) { }
#endif
/// count * size + offset; ends the request when the result does not fit.
size_t checked_size(size_t count, size_t size, size_t offset);
} // namespace heap
