/* The blocks behind arenas. */
#include "Vorn/base/arena.h"

#include "Vorn/base/alloc.h"

vorn_arena* vorn_arena_create(size_t size)
{
    auto block = static_cast<vorn_arena*>(_emalloc(size));
    block->ptr = reinterpret_cast<char*>(block + 1);
    block->end = reinterpret_cast<char*>(block) + size;
    block->prev = nullptr;
    return block;
}

void vorn_arena_destroy(vorn_arena* arena)
{
    while (arena) {
        vorn_arena* prev = arena->prev;
        _efree(arena);
        arena = prev;
    }
}

void* vorn_arena_grow(vorn_arena** arena, size_t size)
{
    size_t current = (*arena)->end - reinterpret_cast<char*>(*arena);
    size_t needed = sizeof(vorn_arena) + size;
    vorn_arena* block = vorn_arena_create(current > needed ? current : needed);
    block->prev = *arena;
    *arena = block;
    void* memory = block->ptr;
    block->ptr += size;
    return memory;
}
