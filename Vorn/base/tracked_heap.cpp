/* The system allocator: its checked front for memory that outlives requests, and the request heap made of its blocks.

   The latter serves checked builds and leak hunts: every block has a head of its own that links it into a list, so that a request can
   still be dropped as a whole and the memory limit holds. The sanitizers see each block's true size; the head is closed to everybody. */
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include "Vorn/base/errors.h"
#include "Vorn/base/heap.h"

#ifdef QEL_CHECKED
#include <sanitizer/asan_interface.h>
#else
#define ASAN_POISON_MEMORY_REGION(address, size) (void)0
#define ASAN_UNPOISON_MEMORY_REGION(address, size) (void)0
#endif

namespace heap {
namespace {

struct alignas(16) block_head {
    block_head* next;
    block_head* prev;
    size_t size;
};
block_head* head_of(const void* pointer) { return static_cast<block_head*>(const_cast<void*>(pointer)) - 1; }
void open(block_head* head)
{
    if (head) ASAN_UNPOISON_MEMORY_REGION(head, sizeof *head);
}
void close(block_head* head)
{
    if (head) ASAN_POISON_MEMORY_REGION(head, sizeof *head);
}

void check_limit(vorn_mm_heap* heap, size_t more)
{
    if (VORN_UNLIKELY(left(heap) < more)) exhausted(heap, limit_reached, heap->limit, more);
}

void* link(vorn_mm_heap* heap, block_head* head, size_t size)
{
    auto* next = static_cast<block_head*>(heap->tracked);
    *head = { next, nullptr, size };
    if (next) {
        open(next);
        next->prev = head;
        close(next);
    }
    heap->tracked = head;
    grew(heap, size);
    mapped_more(heap, size);
    close(head);
    return head + 1;
}
void unlink(vorn_mm_heap* heap, block_head* head)
{
    open(head);
    block_head *next = head->next, *prev = head->prev;
    open(next);
    open(prev);
    if (next) next->prev = prev;
    if (prev)
        prev->next = next;
    else
        heap->tracked = next;
    close(next);
    close(prev);
    heap->size -= head->size;
    heap->mapped -= head->size;
}

void* tracked_malloc(size_t size)
{
    vorn_mm_heap* heap = vorn_mm_current_heap;
    may_fail(heap, size);
    check_limit(heap, size);
    return link(heap, static_cast<block_head*>(__vorn_malloc(checked_size(1, size, sizeof(block_head)))), size);
}
void tracked_free(void* pointer)
{
    if (!pointer) return;
    unlink(vorn_mm_current_heap, head_of(pointer));
    ::free(head_of(pointer));
}
void* tracked_realloc(void* pointer, size_t size)
{
    if (!pointer) return tracked_malloc(size);
    vorn_mm_heap* heap = vorn_mm_current_heap;
    size_t old_size = tracked_size(pointer);
    if (size != old_size) may_fail(heap, size);
    if (size > old_size) check_limit(heap, size - old_size);
    size_t bytes = checked_size(1, size, sizeof(block_head));
    unlink(heap, head_of(pointer));
    return link(heap, static_cast<block_head*>(__vorn_realloc(head_of(pointer), bytes)), size);
}
} // namespace

void track_blocks(vorn_mm_heap* heap) { vorn_mm_set_custom_handlers(heap, tracked_malloc, tracked_free, tracked_realloc); }
bool is_tracked(const vorn_mm_heap* heap) { return heap->custom_alloc == tracked_malloc; }

size_t tracked_size(const void* pointer)
{
    block_head* head = head_of(pointer);
    open(head);
    size_t size = head->size;
    close(head);
    return size;
}

/// Blocks that are not freed here are left to the leak detector.
void forget_tracked_blocks(vorn_mm_heap* heap, bool free_them)
{
#ifdef QEL_CHECKED
    static const bool report_leaks = getenv("USE_TRACKED_ALLOC") != nullptr;
    free_them |= !report_leaks;
#endif
    for (auto* head = static_cast<block_head*>(heap->tracked); head && free_them;) {
        open(head);
        block_head* next = head->next;
        ::free(head);
        head = next;
    }
    heap->tracked = nullptr;
}
} // namespace heap

namespace {

void* must_have(void* pointer, size_t size)
{
    if (VORN_LIKELY(pointer) || size == 0) return pointer;
    fprintf(stderr, "Out of memory\n");
    exit(1);
}
} // namespace

void* __vorn_malloc(size_t size) { return must_have(malloc(size), size); }
void* __vorn_realloc(void* pointer, size_t size) { return must_have(realloc(pointer, size), size); }
void* __vorn_calloc(size_t count, size_t size)
{
    size_t bytes = heap::checked_size(count, size, 0);
    return must_have(calloc(1, bytes), bytes);
}
void* _safe_malloc(size_t count, size_t size, size_t offset) { return __vorn_malloc(heap::checked_size(count, size, offset)); }
void* _safe_realloc(void* pointer, size_t count, size_t size, size_t offset)
{
    return __vorn_realloc(pointer, heap::checked_size(count, size, offset));
}

char* vorn_strndup(const char* bytes, size_t length)
{
    if (VORN_UNLIKELY(length == SIZE_MAX)) vorn_error_noreturn(E_ERROR, "Possible integer overflow in memory allocation (1 * %zu + 1)", length);
    auto* copy = static_cast<char*>(malloc(length + 1));
    if (!copy) return nullptr;
    memcpy(copy, bytes, length);
    copy[length] = 0;
    return copy;
}
