/* Request memory and the checked front of the system allocator.

   Everything that dies with the request comes from one heap of 2 MB chunks. Small blocks are cut into 30 sizes; a free one
   holds the address of the next free one. The whole heap is dropped at request end, so nothing leaks past a fatal error.
   _emalloc with a constant size is a pop from a bin, written into the caller; vorn_efree_size is the matching push.
   Request allocation never returns null: exhaustion ends the request. */
#pragma once

#include "Vorn/base/export.h"

enum { VORN_MM_BINS = 30, VORN_MM_MAX_SMALL = 3072, VORN_MM_PAGE = 4096, VORN_MM_MAX_LARGE = 0x1FF000, VORN_MM_CHUNK = 0x200000 };

typedef struct vorn_mm_heap vorn_mm_heap;
typedef struct vorn_mm_chunk vorn_mm_chunk;
typedef struct vorn_mm_huge vorn_mm_huge;
typedef struct vorn_mm_storage vorn_mm_storage;
typedef struct vorn_mm_free_slot {
    struct vorn_mm_free_slot* next;
} vorn_mm_free_slot;

struct vorn_mm_heap {
    int32_t custom_mode; /* 1: every call goes to the custom functions */
    vorn_mm_storage* storage; /* null: chunks come straight from the system */
    size_t size; /* handed out */
    size_t peak;
    vorn_mm_free_slot* bin_free[VORN_MM_BINS];
    size_t mapped; /* taken from the system */
    size_t mapped_peak;
    size_t limit;
    int32_t overflow; /* memory errors of this request: each opens a reserve beyond the limit */
    vorn_mm_huge* huge_blocks;
    vorn_mm_chunk* main_chunk;
    vorn_mm_chunk* cached_chunks;
    int32_t chunk_count;
    int32_t chunk_peak;
    int32_t cached_count;
    double chunk_average;
    int32_t delete_boundary;
    int32_t delete_count;
    void* (*custom_alloc)(size_t size);
    void (*custom_free)(void* pointer);
    void* (*custom_realloc)(void* pointer, size_t size);
    void* tracked; /* vorn_array of the tracking allocator: address >> 3 to size */
    char* spare; /* kept pages of freed huge blocks (heap_system.cpp) */
    size_t spare_size;
};

/* Where a heap may take its chunks from instead of the system. */
struct vorn_mm_storage {
    void* (*chunk_alloc)(vorn_mm_storage* storage, size_t size, size_t alignment);
    void (*chunk_free)(vorn_mm_storage* storage, void* address, size_t size);
    bool (*chunk_truncate)(vorn_mm_storage* storage, void* address, size_t old_size, size_t new_size);
    bool (*chunk_extend)(vorn_mm_storage* storage, void* address, size_t old_size, size_t new_size);
    void* data;
};

/* The heap that the functions below work on. Use vorn_mm_set_heap to change it. */
VORN_API vorn_mm_heap* vorn_mm_current_heap;

/* --- Request heap */
VORN_API void* _emalloc(size_t size) __attribute__((malloc, alloc_size(1)));
VORN_API void _efree(void* pointer);
VORN_API void* _erealloc(void* pointer, size_t size) __attribute__((alloc_size(2)));
/* Copies only the first `copy_size` bytes when the block moves. */
VORN_API void* _erealloc2(void* pointer, size_t size, size_t copy_size) __attribute__((alloc_size(2)));
VORN_API void* _ecalloc(size_t count, size_t size) __attribute__((malloc, alloc_size(1, 2)));
/* count * size + offset bytes; an overflow ends the request. */
VORN_API void* _safe_emalloc(size_t count, size_t size, size_t offset) __attribute__((malloc));
VORN_API void* _safe_erealloc(void* pointer, size_t count, size_t size, size_t offset);
VORN_API char* _estrdup(const char* text);
VORN_API char* _estrndup(const char* bytes, size_t length);
VORN_API void* _emalloc_large(size_t size) __attribute__((malloc, alloc_size(1)));
VORN_API void* _emalloc_huge(size_t size) __attribute__((malloc, alloc_size(1)));
VORN_API void _efree_large(void* pointer, size_t size);
VORN_API void _efree_huge(void* pointer);

/* Element size, pages of a run, elements in a run. */
/* clang-format off */
#define VORN_MM_BIN_TABLE(X)                                                                                                             \
    X(0, 8, 1, 512) X(1, 16, 1, 256) X(2, 24, 1, 170) X(3, 32, 1, 128) X(4, 40, 1, 102) X(5, 48, 1, 85) X(6, 56, 1, 73) X(7, 64, 1, 64)  \
    X(8, 80, 1, 51) X(9, 96, 1, 42) X(10, 112, 1, 36) X(11, 128, 1, 32) X(12, 160, 1, 25) X(13, 192, 1, 21) X(14, 224, 1, 18)            \
    X(15, 256, 1, 16) X(16, 320, 5, 64) X(17, 384, 3, 32) X(18, 448, 1, 9) X(19, 512, 1, 8) X(20, 640, 5, 32) X(21, 768, 3, 16)          \
    X(22, 896, 2, 9) X(23, 1024, 2, 8) X(24, 1280, 5, 16) X(25, 1536, 3, 8) X(26, 1792, 7, 16) X(27, 2048, 4, 8) X(28, 2560, 5, 8)       \
    X(29, 3072, 3, 4)
/* clang-format on */
#define VORN_MM_DECLARE(bin, size, pages, elements) \
    VORN_API void* _emalloc_##size(void);           \
    VORN_API void _efree_##size(void* pointer);
VORN_MM_BIN_TABLE(VORN_MM_DECLARE)
#undef VORN_MM_DECLARE

/* --- Heaps, limits, statistics */
VORN_API void* _vorn_mm_alloc(vorn_mm_heap* heap, size_t size);
VORN_API void _vorn_mm_free(vorn_mm_heap* heap, void* pointer);
VORN_API void* _vorn_mm_realloc(vorn_mm_heap* heap, void* pointer, size_t size);
VORN_API void* _vorn_mm_realloc2(vorn_mm_heap* heap, void* pointer, size_t size, size_t copy_size);
VORN_API size_t _vorn_mm_block_size(vorn_mm_heap* heap, void* pointer);
VORN_API size_t _vorn_mem_block_size(void* pointer);
VORN_API bool is_vorn_ptr(const void* pointer);
VORN_API vorn_mm_heap* vorn_mm_get_heap(void);
VORN_API vorn_mm_heap* vorn_mm_set_heap(vorn_mm_heap* heap);
VORN_API vorn_mm_heap* vorn_mm_startup(void);
VORN_API vorn_mm_heap* vorn_mm_startup_ex(const vorn_mm_storage* hooks, void* data, size_t data_size);
VORN_API vorn_mm_storage* vorn_mm_get_storage(vorn_mm_heap* heap);
VORN_API void vorn_mm_set_custom_handlers(vorn_mm_heap* heap, void* (*alloc)(size_t), void (*free)(void*), void* (*realloc)(void*, size_t));
VORN_API void vorn_mm_get_custom_handlers(vorn_mm_heap* heap, void* (**alloc)(size_t), void (**free)(void*), void* (**realloc)(void*, size_t));
VORN_API void vorn_mm_shutdown(vorn_mm_heap* heap, bool full, bool silent);
VORN_API size_t vorn_mm_gc(vorn_mm_heap* heap);
VORN_API bool is_vorn_mm(void); /* the current heap is the built-in one, so request end may drop it unseen */
VORN_API bool vorn_mm_is_custom_heap(vorn_mm_heap* heap);
VORN_API void start_memory_manager(void);
VORN_API void shutdown_memory_manager(bool silent, bool full);
VORN_API void vorn_set_memory_limit(size_t limit);
VORN_API int vorn_set_memory_limit_ex(size_t limit); /* -1: more than that is mapped already */
VORN_API size_t vorn_memory_usage(bool real);
VORN_API size_t vorn_memory_peak_usage(bool real);

/* --- The system allocator: running out ends the process. Free with free(). */
VORN_API void* __vorn_malloc(size_t size) __attribute__((malloc, alloc_size(1)));
VORN_API void* __vorn_calloc(size_t count, size_t size) __attribute__((malloc, alloc_size(1, 2)));
VORN_API void* __vorn_realloc(void* pointer, size_t size) __attribute__((alloc_size(2)));
VORN_API void* _safe_malloc(size_t count, size_t size, size_t offset) __attribute__((malloc));
VORN_API void* _safe_realloc(void* pointer, size_t count, size_t size, size_t offset);
VORN_API char* vorn_strndup(const char* bytes, size_t length);

/* --- The inline paths. Both functions fold to a constant when the size is one. */

VORN_CONSTEXPR unsigned vorn_mm_bin_of(size_t size)
{
    if (size <= 64) return (unsigned)((size - (size != 0)) >> 3);
    size_t last = size - 1;
    unsigned high = 63u - (unsigned)__builtin_clzl(last);
    return (unsigned)(last >> (high - 2)) + 4 * high - 20;
}
VORN_CONSTEXPR size_t vorn_mm_bin_size_of(size_t size)
{
    if (size <= 64) return size ? (size + 7) & ~(size_t)7 : 8;
    size_t step = (size_t)1 << (61u - (unsigned)__builtin_clzl(size - 1));
    return (size + step - 1) & ~(step - 1);
}
static inline void* vorn_emalloc_inline(size_t size)
{
#ifdef QEL_CHECKED /* any allocation may be the one that has to fail */
    return (_emalloc)(size);
#endif
    vorn_mm_heap* heap = vorn_mm_current_heap;
    vorn_mm_free_slot* slot = heap->bin_free[vorn_mm_bin_of(size)];
    if (VORN_UNLIKELY(heap->custom_mode) || VORN_UNLIKELY(!slot)) return (_emalloc)(size);
    size_t in_use = heap->size + vorn_mm_bin_size_of(size);
    heap->size = in_use;
    if (in_use > heap->peak) heap->peak = in_use;
    heap->bin_free[vorn_mm_bin_of(size)] = slot->next;
    return slot;
}
/* Frees a small block whose requested size is known, constant at best. */
static inline void vorn_efree_size(void* pointer, size_t size)
{
    vorn_mm_heap* heap = vorn_mm_current_heap;
    if (VORN_UNLIKELY(heap->custom_mode)) {
        _efree(pointer);
        return;
    }
    heap->size -= vorn_mm_bin_size_of(size);
    vorn_mm_free_slot* slot = (vorn_mm_free_slot*)pointer;
    slot->next = heap->bin_free[vorn_mm_bin_of(size)];
    heap->bin_free[vorn_mm_bin_of(size)] = slot;
}
#define _emalloc(size) (__builtin_constant_p(size) && (size) <= VORN_MM_MAX_SMALL ? vorn_emalloc_inline(size) : (_emalloc)(size))

/* From the request heap, or from the system for what outlives requests. */
static inline void* vorn_pemalloc(size_t size, bool persistent) { return persistent ? __vorn_malloc(size) : _emalloc(size); }
static inline void* vorn_pecalloc(size_t count, size_t size, bool persistent)
{
    return persistent ? __vorn_calloc(count, size) : _ecalloc(count, size);
}
static inline void* vorn_perealloc(void* pointer, size_t size, bool persistent)
{
    return persistent ? __vorn_realloc(pointer, size) : _erealloc(pointer, size);
}
static inline void vorn_pefree(void* pointer, bool persistent)
{
    if (persistent)
        __builtin_free(pointer);
    else
        _efree(pointer);
}
