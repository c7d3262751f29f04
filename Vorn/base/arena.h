/* A bump allocator: memory is only ever taken, and given back as a whole. Syntax trees and what the compiler keeps for one
   request live in arenas. The blocks are request memory. */
#pragma once

#include "Vorn/base/export.h"

typedef struct vorn_arena {
    char* ptr; /* the next free byte */
    char* end;
    struct vorn_arena* prev;
} vorn_arena;

/* A block of `size` bytes, its 24-byte head included. */
VORN_API vorn_arena* vorn_arena_create(size_t size);
VORN_API void vorn_arena_destroy(vorn_arena* arena);
/* Links a block that has room for `size` bytes in front and takes them. */
VORN_API void* vorn_arena_grow(vorn_arena** arena, size_t size);

static inline void* vorn_arena_alloc(vorn_arena** arena, size_t size)
{
    size = (size + 7) & ~(size_t)7;
    vorn_arena* block = *arena;
    if (VORN_UNLIKELY((size_t)(block->end - block->ptr) < size)) return vorn_arena_grow(arena, size);
    void* memory = block->ptr;
    block->ptr += size;
    return memory;
}
