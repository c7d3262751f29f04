/* The request heap: pages, small and large blocks, reallocation, and the functions everybody allocates with.

   Free pages are found by best fit over a bit map. `free_tail` spares the search the untouched end of a chunk: every page from there
   on counts as free. Runs of small blocks stay where they are until a collection, even when all their elements are free. */
#include "Vorn/base/heap.h"

#include <string.h>

#include <algorithm>

#include "Vorn/base/errors.h"

// Serves a request by its size: from a bin's free list, as whole pages of a chunk, or through
// alloc_huge. A bin with an empty list asks alloc_pages for a run; that walks the ring of chunks
// from the main one and adds a chunk, collects or ends the request when none has room. Releasing
// and resizing read the chunk's page map to learn what a pointer is. The bit map, free_pages,
// free_tail and page_map of a chunk must change together, and heap->size counts whole slots and
// pages, not the bytes asked for. The public functions at the end switch to custom callbacks in
// custom mode.
vorn_mm_heap* vorn_mm_current_heap;

namespace heap {

// Runs at compile time through the static_assert in start_run, so a changed bin table that
// contradicts vorn_mm_bin_of does not build. Wrong element counts would make start_run link slots
// beyond its run or leave some out.
consteval bool bins_agree()
{
    for (unsigned bin = 0; bin < VORN_MM_BINS; bin++)
        if (bins[bin].elements != bins[bin].pages * VORN_MM_PAGE / bins[bin].size) return false;
    for (size_t size = 0; size <= VORN_MM_MAX_SMALL; size++) {
        unsigned bin = vorn_mm_bin_of(size);
        // The bin must be the smallest that fits: with neighbours of 8 and 16 bytes, 8 belongs to
        // the first and 9 to the second. Size 0 can pass only with bin 0, so a request for nothing
        // still gets a real slot.
        if (bins[bin].size < size || (bin > 0 && bins[bin - 1].size >= size) || vorn_mm_bin_size_of(size) != bins[bin].size) return false;
    }
    return true;
}

// --- Pages

namespace {

bool pages_are_free(const vorn_mm_chunk* chunk, uint32_t first, uint32_t count)
{
    for (uint32_t page = first; page < first + count; page++)
        if (chunk->free_map[page / 64] >> page % 64 & 1) return false;
    return true;
}

// Works word by word: first 60 and count 10 set bits 60 to 63 of word 0, then bits 0 to 5 of word
// 1. A whole word needs its own mask because shifting a 64-bit value by 64 is undefined.
void mark_used(vorn_mm_chunk* chunk, uint32_t first, uint32_t count)
{
    for (uint32_t page = first, end = first + count; page < end;) {
        uint32_t bit = page % 64, here = std::min(64 - bit, end - page);
        chunk->free_map[page / 64] |= (here == 64 ? ~0ull : (1ull << here) - 1) << bit;
        page += here;
    }
}
} // namespace

// Clears bits only; free_pages, free_tail and page_map are left to the caller.
void mark_free(vorn_mm_chunk* chunk, uint32_t first, uint32_t count)
{
    for (uint32_t page = first, end = first + count; page < end;) {
        uint32_t bit = page % 64, here = std::min(64 - bit, end - page);
        chunk->free_map[page / 64] &= ~((here == 64 ? ~0ull : (1ull << here) - 1) << bit);
        page += here;
    }
}

namespace {

/// The first page of the best range for `count` pages, 0 when the chunk has none.
uint32_t find_pages(vorn_mm_chunk* chunk, uint32_t count)
{
    // Page 0 holds the chunk's record and is never handed out, which is why 0 can stand for
    // failure.
    if (chunk->free_pages < count) return 0;
    uint32_t best = 0, best_length = VORN_MM_PAGES, word = 0;
    uint64_t bits = chunk->free_map[0];
    while (true) {
        while (bits == ~0ull) {
            if (++word == VORN_MM_PAGES / 64) return best;
            bits = chunk->free_map[word];
        }
        uint32_t first = word * 64 + static_cast<uint32_t>(__builtin_ctzll(~bits));
        // Clears the used bits below `first`, so the lowest bit left is the used page that ends
        // the free range. With bits 10011 in binary, first is 2, bits becomes 10000 and the range
        // is pages 2 and 3.
        bits &= bits + 1;
        while (bits == 0) {
            word++;
            // From free_tail on no word needs reading, so the range runs to the end of the chunk.
            // With free_tail 70 and first 66, word 2 starts at page 128 and the length is 512 - 66
            // = 446.
            if (word * 64 >= chunk->free_tail || word == VORN_MM_PAGES / 64) {
                uint32_t length = VORN_MM_PAGES - first;
                bool taken = length >= count && length < best_length;
                // All pages from `first` on are free, so the tail may drop to it even when an
                // earlier range wins. When this range is taken, the tail goes behind the pages
                // that alloc_pages marks next.
                chunk->free_tail = taken ? first + count : first;
                return taken ? first : best;
            }
            bits = chunk->free_map[word];
        }
        uint32_t length = word * 64 + static_cast<uint32_t>(__builtin_ctzll(bits)) - first;
        // An exact fit cannot be bettered, so the search ends early.
        if (length == count) return first;
        if (length > count && length < best_length) {
            best = first;
            best_length = length;
        }
        // Fills the range just measured with ones, so the next round looks for a free page behind
        // it.
        bits |= bits - 1;
    }
}
} // namespace

void make_empty(vorn_mm_chunk* chunk)
{
    chunk->free_pages = VORN_MM_PAGES - VORN_MM_FIRST_PAGE;
    chunk->free_tail = VORN_MM_FIRST_PAGE;
    // Only the first word is written. The other words must be clear already, as they are once
    // free_pages has released the chunk's last run.
    chunk->free_map[0] = 1;
    chunk->page_map[0] = large_run | VORN_MM_FIRST_PAGE;
}

namespace {

/// Null: a collection has freed pages, search again.
vorn_mm_chunk* add_chunk(vorn_mm_heap* heap, uint32_t count)
{
    vorn_mm_chunk* chunk = heap->cached_chunks;
    // A cached chunk never left heap->mapped, so reusing it needs neither a check of the limit nor
    // mapped_more.
    if (chunk) {
        heap->cached_count--;
        heap->cached_chunks = chunk->next;
    } else {
        if (VORN_UNLIKELY(left(heap) < VORN_MM_CHUNK)) {
            if (vorn_mm_gc(heap)) return nullptr;
            exhausted(heap, limit_reached, heap->limit, static_cast<size_t>(count) * VORN_MM_PAGE);
        }
        chunk = static_cast<vorn_mm_chunk*>(map(heap, VORN_MM_CHUNK));
        if (VORN_UNLIKELY(!chunk)) {
            if (vorn_mm_gc(heap)) return nullptr;
            exhausted(heap, out_of_memory, heap->mapped, static_cast<size_t>(count) * VORN_MM_PAGE);
        }
        mapped_more(heap, VORN_MM_CHUNK);
    }
    heap->chunk_count++;
    heap->chunk_peak = std::max(heap->chunk_peak, heap->chunk_count);
    vorn_mm_chunk* main = heap->main_chunk;
    chunk->heap = heap;
    // Goes in just before the main chunk, which is the end of the ring, and so gets a number one
    // above the last chunk's.
    chunk->next = main;
    chunk->prev = main->prev;
    chunk->prev->next = chunk;
    main->prev = chunk;
    chunk->number = chunk->prev->number + 1;
    make_empty(chunk);
    return chunk;
}

// `count` must not exceed 511, the pages an empty chunk offers; a larger one would fit nowhere and
// add chunk after chunk.
void* alloc_pages(vorn_mm_heap* heap, uint32_t count)
{
    vorn_mm_chunk* chunk = heap->main_chunk;
    uint32_t first = find_pages(chunk, count);
    int steps = 0;
    while (VORN_UNLIKELY(!first)) {
        if (chunk->next != heap->main_chunk) {
            chunk = chunk->next;
            steps++;
        } else if (vorn_mm_chunk* added = add_chunk(heap, count)) {
            chunk = added;
        } else {
            // The collection may have freed pages in chunks already passed, so the walk starts
            // over.
            chunk = heap->main_chunk;
            steps = 0;
        }
        first = find_pages(chunk, count);
    }
    // The chunk is at least the third behind the main one here; it is unlinked and put directly
    // behind the main chunk.
    if (steps > 2 && count <= 7) { // small runs are asked for often: keep their chunk near the start
        chunk->prev->next = chunk->next;
        chunk->next->prev = chunk->prev;
        chunk->next = heap->main_chunk->next;
        chunk->prev = heap->main_chunk;
        chunk->prev->next = chunk;
        chunk->next->prev = chunk;
    }
    chunk->free_pages -= count;
    mark_used(chunk, first, count);
    // Only the first page's word describes a large run; start_run overwrites it for small blocks.
    chunk->page_map[first] = large_run | count;
    if (first == chunk->free_tail) chunk->free_tail = first + count;
    return reinterpret_cast<char*>(chunk) + static_cast<size_t>(first) * VORN_MM_PAGE;
}
} // namespace

/// Chunks that a request keeps when it no longer needs them. What limits its memory gives them back first.
constexpr int32_t always_kept = 16;

void delete_chunk(vorn_mm_heap* heap, vorn_mm_chunk* chunk)
{
    chunk->next->prev = chunk->prev;
    chunk->prev->next = chunk->next;
    heap->chunk_count--;
    // A cached chunk still counts as mapped. The second test compares with the usual need: at an
    // average of 20, 3 chunks in use and 16 cached make 19, below 20.1, so the chunk is kept.
    if (heap->cached_count < always_kept || heap->chunk_count + heap->cached_count < heap->chunk_average + 0.1
        || (heap->chunk_count == heap->delete_boundary && heap->delete_count >= 4)) {
        heap->cached_count++;
        chunk->next = heap->cached_chunks;
        heap->cached_chunks = chunk;
        return;
    }
    heap->mapped -= VORN_MM_CHUNK;
    if (!heap->cached_chunks) {
        if (heap->chunk_count != heap->delete_boundary) {
            heap->delete_boundary = heap->chunk_count;
            heap->delete_count = 0;
        } else {
            heap->delete_count++;
        }
    }
    // One chunk must go, and the one with the higher number does: number 3 takes the place of a
    // cached head with number 9, which is unmapped instead. cached_count stays as it was.
    if (heap->cached_chunks && chunk->number <= heap->cached_chunks->number) {
        vorn_mm_chunk* dropped = heap->cached_chunks;
        chunk->next = dropped->next;
        heap->cached_chunks = chunk;
        chunk = dropped;
    }
    unmap(heap, chunk, VORN_MM_CHUNK);
}

// The chunk may be cached or unmapped on return, so callers must not touch it afterwards.
void free_pages(vorn_mm_heap* heap, vorn_mm_chunk* chunk, uint32_t first, uint32_t count)
{
    chunk->free_pages += count;
    mark_free(chunk, first, count);
    chunk->page_map[first] = 0;
    // The tail drops only to the start of this run, even if pages before it are free as well;
    // find_pages lowers it further when a search reaches the end of the chunk.
    if (chunk->free_tail == first + count) chunk->free_tail = first;
    // The main chunk stays even when empty because the heap record lives in it.
    if (chunk != heap->main_chunk && chunk->free_pages == VORN_MM_PAGES - VORN_MM_FIRST_PAGE) delete_chunk(heap, chunk);
}

// --- Small and large blocks

[[gnu::noinline]] static void* start_run(vorn_mm_heap* heap, unsigned bin)
{
    static_assert(bins_agree());
    const bin_shape shape = bins[bin];
    auto* run = static_cast<char*>(alloc_pages(heap, shape.pages));
    vorn_mm_chunk* chunk = chunk_of(run);
    uint32_t first = static_cast<uint32_t>(offset_in_chunk(run) / VORN_MM_PAGE);
    chunk->page_map[first] = small_run | bin;
    // Every page of the run carries the bin, so a slot on any page can be released without finding
    // the run's start. Page 2 of a run of bin 15 would hold 0xC002000F. inside_run includes the
    // bit of small_run, so one test covers both.
    for (uint32_t page = 1; page < shape.pages; page++) chunk->page_map[first + page] = inside_run | page << distance_shift | bin;
    char* last = run + static_cast<size_t>(shape.size) * (shape.elements - 1u);
    for (char* element = run + shape.size; element < last; element += shape.size)
        (reinterpret_cast<vorn_mm_free_slot*>(element))->next = reinterpret_cast<vorn_mm_free_slot*>(element + shape.size);
    (reinterpret_cast<vorn_mm_free_slot*>(last))->next = nullptr;
    // Slot 0 goes to the caller and the rest become the bin's list. This replaces the old list, so
    // start_run may be called only when that is empty.
    heap->bin_free[bin] = reinterpret_cast<vorn_mm_free_slot*>(run + shape.size);
    grew(heap, shape.size);
    return run;
}

// The link lies in the slot's own first bytes, so it must be read before the caller gets the
// memory. start_run does its own counting.
inline void* take_small(vorn_mm_heap* heap, unsigned bin)
{
    may_fail(heap, bins[bin].size);
    vorn_mm_free_slot* slot = heap->bin_free[bin];
    if (VORN_UNLIKELY(!slot)) return start_run(heap, bin);
    grew(heap, bins[bin].size);
    heap->bin_free[bin] = slot->next;
    return slot;
}
void* alloc_small(vorn_mm_heap* heap, unsigned bin) { return take_small(heap, bin); }

// `bin` must be the block's own, or the slot would be handed out later with the wrong size. The
// newest free slot is the first to be used again.
inline void drop_small(vorn_mm_heap* heap, void* pointer, unsigned bin)
{
    heap->size -= bins[bin].size;
    auto* slot = static_cast<vorn_mm_free_slot*>(pointer);
    slot->next = heap->bin_free[bin];
    heap->bin_free[bin] = slot;
}
void free_small(vorn_mm_heap* heap, void* pointer, unsigned bin) { drop_small(heap, pointer, bin); }

inline size_t pages_for(size_t size) { return (size + VORN_MM_PAGE - 1) / VORN_MM_PAGE; }

namespace {

// Counts what the run occupies: 5000 bytes take 2 pages and add 8192 to heap->size.
void* alloc_large(vorn_mm_heap* heap, size_t size)
{
    may_fail(heap, size);
    size_t pages = pages_for(size);
    void* block = alloc_pages(heap, static_cast<uint32_t>(pages));
    grew(heap, pages * VORN_MM_PAGE);
    return block;
}
} // namespace

inline void* alloc(vorn_mm_heap* heap, size_t size)
{
    if (VORN_LIKELY(size <= VORN_MM_MAX_SMALL)) return take_small(heap, vorn_mm_bin_of(size));
    return size <= VORN_MM_MAX_LARGE ? alloc_large(heap, size) : alloc_huge(heap, size);
}

/// The page-map word of a block that is not huge.
inline uint32_t describe(vorn_mm_heap* heap, const void* pointer)
{
    vorn_mm_chunk* chunk = chunk_of(pointer);
    if (VORN_UNLIKELY(chunk->heap != heap)) corrupted();
    uint32_t word = chunk->page_map[offset_in_chunk(pointer) / VORN_MM_PAGE];
    // A large block starts on a page boundary, so only a small one may have a pointer into a page.
    if (VORN_UNLIKELY(!(word & small_run)) && reinterpret_cast<uintptr_t>(pointer) % VORN_MM_PAGE) corrupted();
    return word;
}

namespace {

void free_large(vorn_mm_heap* heap, void* pointer, uint32_t pages)
{
    heap->size -= static_cast<size_t>(pages) * VORN_MM_PAGE;
    free_pages(heap, chunk_of(pointer), static_cast<uint32_t>(offset_in_chunk(pointer) / VORN_MM_PAGE), pages);
}
} // namespace

inline void free(vorn_mm_heap* heap, void* pointer)
{
    // Offset 0 is the chunk's own record, so no small or large block starts there. What remains is
    // a huge block or null, and null is ignored.
    if (VORN_UNLIKELY(offset_in_chunk(pointer) == 0)) {
        if (pointer) free_huge(heap, pointer);
        return;
    }
    uint32_t word = describe(heap, pointer);
    if (VORN_LIKELY(word & small_run))
        drop_small(heap, pointer, word & 0x1F);
    else
        free_large(heap, pointer, word & 0x3FF);
}

namespace {

// Gives the room in the block, not the size once asked for: 8192 for a large block of 5000 bytes.
size_t block_size(vorn_mm_heap* heap, const void* pointer)
{
    if (offset_in_chunk(pointer) == 0) return huge_size(heap, pointer);
    uint32_t word = describe(heap, pointer);
    return word & small_run ? bins[word & 0x1F].size : static_cast<size_t>(word & 0x3FF) * VORN_MM_PAGE;
}
} // namespace

/// The old and the new block exist side by side for a moment; that is no peak of the script's own.
void* move_block(vorn_mm_heap* heap, void* pointer, size_t old_size, size_t size, size_t copy_size)
{
    size_t peak = heap->peak;
    void* block = alloc(heap, size);
    memcpy(block, pointer, std::min({ old_size, size, copy_size }));
    free(heap, pointer);
    // With peak 100 and size 90, moving a block of 20 to one of 40 lifts both to 130 for a moment;
    // after the release the size is 110, and so is the peak.
    heap->peak = std::max(peak, heap->size);
    return block;
}

namespace {

/// Changes the length of a large run where it stands; false when the pages behind it are taken.
bool resize_large(vorn_mm_heap* heap, void* pointer, uint32_t old_pages, uint32_t pages)
{
    vorn_mm_chunk* chunk = chunk_of(pointer);
    uint32_t first = static_cast<uint32_t>(offset_in_chunk(pointer) / VORN_MM_PAGE);
    // free_tail may stay too high here: that costs the search some reading but hides no used page.
    if (pages < old_pages) {
        heap->size -= static_cast<size_t>(old_pages - pages) * VORN_MM_PAGE;
        chunk->free_pages += old_pages - pages;
        mark_free(chunk, first + pages, old_pages - pages);
    } else if (pages > old_pages) {
        // The bound comes first because the bit map ends at page 512. Growing a run at page 10
        // from 3 to 5 pages needs pages 13 and 14.
        if (first + pages > VORN_MM_PAGES || !pages_are_free(chunk, first + old_pages, pages - old_pages)) return false;
        grew(heap, static_cast<size_t>(pages - old_pages) * VORN_MM_PAGE);
        chunk->free_pages -= pages - old_pages;
        mark_used(chunk, first + old_pages, pages - old_pages);
        // Without this find_pages could treat the added pages as untouched and hand them out
        // again.
        chunk->free_tail = std::max(chunk->free_tail, first + pages);
    }
    chunk->page_map[first] = large_run | pages;
    return true;
}

void* realloc(vorn_mm_heap* heap, void* pointer, size_t size, size_t copy_size)
{
    if (VORN_UNLIKELY(offset_in_chunk(pointer) == 0)) return pointer ? realloc_huge(heap, pointer, size, copy_size) : alloc(heap, size);
    uint32_t word = describe(heap, pointer);
    if (word & small_run) {
        unsigned bin = word & 0x1F;
        // Stays while the size lies between the next smaller bin's size and its own: with bins of
        // 56 and 64, a block of 64 stays for 56 to 64 and moves for 55.
        if (size <= bins[bin].size && (bin == 0 || size >= bins[bin - 1].size)) return pointer;
        return move_block(heap, pointer, bins[bin].size, size, copy_size);
    }
    uint32_t pages = word & 0x3FF;
    // A size that now suits a bin or needs a huge block always moves; copy_size matters only then.
    if (size > VORN_MM_MAX_SMALL && size <= VORN_MM_MAX_LARGE && resize_large(heap, pointer, pages, static_cast<uint32_t>(pages_for(size))))
        return pointer;
    return move_block(heap, pointer, static_cast<size_t>(pages) * VORN_MM_PAGE, size, copy_size);
}
} // namespace

// Product and sum are checked separately since either can wrap: with a 64-bit size_t, 2^61 * 8
// would come out as 0 and give a tiny block.
size_t checked_size(size_t count, size_t size, size_t offset)
{
    size_t product, sum;
    if (VORN_UNLIKELY(__builtin_mul_overflow(count, size, &product)) || VORN_UNLIKELY(__builtin_add_overflow(product, offset, &sum)))
        vorn_error_noreturn(E_ERROR, "Possible integer overflow in memory allocation (%zu * %zu + %zu)", count, size, offset);
    return sum;
}
} // namespace heap

using namespace heap;

// --- Blocks of a given heap

void* _vorn_mm_alloc(vorn_mm_heap* heap, size_t size) { return alloc(heap, size); }
// The functions of this group work on the heap they are given and do not look at custom_mode.
void _vorn_mm_free(vorn_mm_heap* heap, void* pointer) { heap::free(heap, pointer); }
void* _vorn_mm_realloc(vorn_mm_heap* heap, void* pointer, size_t size) { return heap::realloc(heap, pointer, size, size); }
void* _vorn_mm_realloc2(vorn_mm_heap* heap, void* pointer, size_t size, size_t copy_size) { return heap::realloc(heap, pointer, size, copy_size); }
size_t _vorn_mm_block_size(vorn_mm_heap* heap, void* pointer) { return block_size(heap, pointer); }

// --- Blocks of the current heap

void*(_emalloc)(size_t size)
{
    vorn_mm_heap* heap = vorn_mm_current_heap;
    return VORN_UNLIKELY(heap->custom_mode) ? heap->custom_alloc(size) : alloc(heap, size);
}

void _efree(void* pointer)
{
    vorn_mm_heap* heap = vorn_mm_current_heap;
    if (VORN_UNLIKELY(heap->custom_mode))
        heap->custom_free(pointer);
    else
        heap::free(heap, pointer);
}

void* _erealloc2(void* pointer, size_t size, size_t copy_size)
{
    vorn_mm_heap* heap = vorn_mm_current_heap;
    // The custom callback gets no copy_size, so it decides itself how much to copy.
    return VORN_UNLIKELY(heap->custom_mode) ? heap->custom_realloc(pointer, size) : heap::realloc(heap, pointer, size, copy_size);
}
void* _erealloc(void* pointer, size_t size) { return _erealloc2(pointer, size, size); }

// Skips the choice by size, so the caller must know that `size` is at most VORN_MM_MAX_LARGE.
void* _emalloc_large(size_t size)
{
    vorn_mm_heap* heap = vorn_mm_current_heap;
    return heap->custom_mode ? heap->custom_alloc(size) : alloc_large(heap, size);
}
// The page count comes from `size`, not from the page map, so it must round to the pages the block
// has now, also after a reallocation. 5000 and 8192 both give 2. The chunk is read at once, so
// null is not allowed.
void _efree_large(void* pointer, size_t size)
{
    vorn_mm_heap* heap = vorn_mm_current_heap;
    if (heap->custom_mode) {
        heap->custom_free(pointer);
        return;
    }
    if (chunk_of(pointer)->heap != heap || reinterpret_cast<uintptr_t>(pointer) % VORN_MM_PAGE) corrupted();
    free_large(heap, pointer, static_cast<uint32_t>(pages_for(size)));
}
void* _emalloc_huge(size_t size)
{
    vorn_mm_heap* heap = vorn_mm_current_heap;
    return heap->custom_mode ? heap->custom_alloc(size) : alloc_huge(heap, size);
}
void _efree_huge(void* pointer)
{
    vorn_mm_heap* heap = vorn_mm_current_heap;
    if (heap->custom_mode)
        heap->custom_free(pointer);
    else
        free_huge(heap, pointer);
}

// Defines an allocate and release pair for each bin. The bin is fixed at compile time, so a
// release checks the owning heap but not the page map: the block must come from the same bin and
// must not be null.
#define VORN_MM_DEFINE(bin, size, pages, elements)                                                  \
    void* _emalloc_##size(void)                                                                     \
    {                                                                                               \
        vorn_mm_heap* heap = vorn_mm_current_heap;                                                  \
        return VORN_UNLIKELY(heap->custom_mode) ? heap->custom_alloc(size) : take_small(heap, bin); \
    }                                                                                               \
    void _efree_##size(void* pointer)                                                               \
    {                                                                                               \
        vorn_mm_heap* heap = vorn_mm_current_heap;                                                  \
        if (VORN_UNLIKELY(heap->custom_mode)) {                                                     \
            heap->custom_free(pointer);                                                             \
            return;                                                                                 \
        }                                                                                           \
        if (VORN_UNLIKELY(chunk_of(pointer)->heap != heap)) corrupted();                            \
        drop_small(heap, pointer, bin);                                                             \
    }
VORN_MM_BIN_TABLE(VORN_MM_DEFINE)

void* _ecalloc(size_t count, size_t size)
{
    size_t bytes = checked_size(count, size, 0);
    // The parentheses call the function even where a function-like macro has the same name.
    return memset((_emalloc)(bytes), 0, bytes);
}
void* _safe_emalloc(size_t count, size_t size, size_t offset) { return (_emalloc)(checked_size(count, size, offset)); }
void* _safe_erealloc(void* pointer, size_t count, size_t size, size_t offset) { return _erealloc(pointer, checked_size(count, size, offset)); }

char* _estrndup(const char* bytes, size_t length)
{
    // length + 1 would wrap to 0 here and the copy would run far past a minimal block.
    if (VORN_UNLIKELY(length == SIZE_MAX)) vorn_error_noreturn(E_ERROR, "Possible integer overflow in memory allocation (1 * %zu + 1)", length);
    auto* copy = static_cast<char*>((_emalloc)(length + 1));
    memcpy(copy, bytes, length);
    copy[length] = 0;
    return copy;
}
char* _estrdup(const char* text) { return _estrndup(text, strlen(text)); }

size_t _vorn_mem_block_size(void* pointer)
{
    vorn_mm_heap* heap = vorn_mm_current_heap;
    // Custom blocks have no page map to read, so 0 means the size is not known.
    return heap->custom_mode ? 0 : block_size(heap, pointer);
}
