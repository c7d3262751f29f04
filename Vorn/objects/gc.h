/* The cycle collector: frees arrays and objects that only hold each other.

   A counted value that survives a release becomes a possible root; its place in the root buffer (10 bits up) and its colour (bits
   30 and 31) live in the payload's type_info. Trap: a collection runs destructors. */
#pragma once

#include "Vorn/base/services.h"

typedef struct vorn_gc_root_buffer {
    vorn_refcounted* ref; /* low bits: tags of a run; a free slot holds next free index * 8 + 1 */
} gc_root_buffer;

typedef struct vorn_gc_status {
    uint32_t runs;
    uint32_t collected;
    uint32_t threshold;
    uint32_t num_roots;
} vorn_gc_status;

typedef struct vorn_gc_globals_record {
    gc_root_buffer* buf;
    bool enabled;
    bool active;
    bool gc_protected;
    bool full;
    uint32_t unused; /* head of the free slots, 0 when there are none */
    uint32_t first_unused;
    uint32_t threshold;
    uint32_t buf_size;
    uint32_t num_roots;
    uint32_t runs;
    uint32_t collected;
} vorn_gc_globals_record;
VORN_API vorn_gc_globals_record vorn_gc_globals;

/* The array that get_gc handlers fill, one for the whole request. */
typedef struct vorn_get_gc_buffer {
    qval* current;
    qval* end;
    qval* start;
} vorn_get_gc_buffer;

VORN_API int (*gc_collect_cycles)(void);
VORN_API int vorn_gc_collect_cycles(void);
VORN_API bool gc_enable(bool enable);
VORN_API bool gc_enabled(void);
VORN_API bool gc_protect(bool protect);
VORN_API bool gc_protected(void);
VORN_API void vorn_gc_get_status(vorn_gc_status* status);

VORN_API vorn_get_gc_buffer* vorn_get_gc_buffer_create(void);
VORN_API void vorn_get_gc_buffer_grow(vorn_get_gc_buffer* buffer);
static inline void vorn_get_gc_buffer_add(vorn_get_gc_buffer* buffer, const qval* value)
{
    if (!(value->type_info & (QVAL_COLLECTABLE | QVAL_COUNTED))) return;
    if (VORN_UNLIKELY(buffer->current == buffer->end)) vorn_get_gc_buffer_grow(buffer);
    qval_copy_value(buffer->current++, value);
}
static inline void vorn_get_gc_buffer_add_object(vorn_get_gc_buffer* buffer, vorn_object* object)
{
    if (VORN_UNLIKELY(buffer->current == buffer->end)) vorn_get_gc_buffer_grow(buffer);
    qval_set_object(buffer->current++, object);
}
static inline void vorn_get_gc_buffer_use(vorn_get_gc_buffer* buffer, qval** slots, int* count)
{
    *slots = buffer->start;
    *count = (int)(buffer->current - buffer->start);
}

VORN_API void gc_globals_init(void);
VORN_API void gc_reset(void);
VORN_API void gc_globals_free(void);
