/* Small containers of the engine: a doubly linked list, a stack of elements and a stack of pointers.

   Elements are copied by their bytes and never counted. Functions that take a position use the list's own when it is null. */
#pragma once

#include "Vorn/base/value.h"

/* A node and its element share one allocation, so an element pointer handed to a callback lives
   exactly as long as its node. */
typedef struct vorn_llist_element {
    struct vorn_llist_element* next;
    struct vorn_llist_element* prev;
    char data[1]; /* the element's bytes; functions receive a pointer to them */
} vorn_llist_element;
/* A cursor is a bare node pointer, null when it is past either end. It keeps no link to its list,
   so the caller has to pair the two. */
typedef vorn_llist_element* vorn_llist_position;

/* Head and tail are both null or both set in a usable list. The first node has no prev and the
   last no next. */
typedef struct vorn_llist {
    vorn_llist_element* head;
    vorn_llist_element* tail;
    /* Kept in step by every insertion and removal, so counting needs no walk; sorting sizes its
       array by it. */
    size_t count;
    /* Bytes copied from the caller's pointer for each element, the same for the whole list. */
    size_t size;
    /* Called with a pointer to the element's bytes before its node is freed; null when elements
       need no cleanup. */
    void (*dtor)(void* element);
    /* Picks the allocator for nodes and must not change while the list has any. */
    uint8_t persistent;
    /* The list's own cursor, shared by all callers that pass no position; nested walks need
       separate ones. */
    vorn_llist_element* traverse_ptr;
} vorn_llist;

typedef struct vorn_stack {
    int32_t size; /* bytes of one element */
    /* The number of elements, and also the index where the next push writes. */
    int32_t top;
    /* Elements that fit before the array must grow, not bytes. */
    int32_t max;
    void* elements;
} vorn_stack;

/* Pointers are stored as they are, and their targets stay the caller's concern unless
   vorn_ptr_stack_clean is told to free them. */
typedef struct vorn_ptr_stack {
    int32_t top;
    int32_t max;
    void** elements;
    /* The next free slot, equal to elements + top. Push and pop work through it, so code that
       changes top or elements has to update it too. */
    void** top_element;
    /* Selects the allocator of the array, and also the one that vorn_ptr_stack_clean uses for the
       pointed-to blocks. */
    int32_t persistent;
} vorn_ptr_stack;

typedef void (*vorn_llist_dtor)(void* element);
typedef int (*vorn_llist_compare)(void* element, void* searched); /* not 0: a match */
/* Receives nodes rather than elements, so a comparison has to go through data. */
typedef int (*vorn_llist_order)(const vorn_llist_element** a, const vorn_llist_element** b);

VORN_API void vorn_llist_init(vorn_llist* list, size_t size, vorn_llist_dtor dtor, uint8_t persistent);
VORN_API void vorn_llist_add_element(vorn_llist* list, const void* element);
VORN_API void vorn_llist_prepend_element(vorn_llist* list, const void* element);
VORN_API void vorn_llist_del_element(vorn_llist* list, void* element, vorn_llist_compare compare); /* the first match only */
VORN_API void vorn_llist_remove_tail(vorn_llist* list);
VORN_API void vorn_llist_destroy(vorn_llist* list);
VORN_API void vorn_llist_clean(vorn_llist* list);
VORN_API void vorn_llist_copy(vorn_llist* destination, vorn_llist* source);
VORN_API void vorn_llist_apply(vorn_llist* list, void (*function)(void* element));
VORN_API void vorn_llist_apply_with_del(vorn_llist* list, int (*function)(void* element));
VORN_API void vorn_llist_apply_with_argument(vorn_llist* list, void (*function)(void* element, void* argument), void* argument);
VORN_API void vorn_llist_apply_with_arguments(vorn_llist* list, void (*function)(void* element, int count, va_list arguments), int count, ...);
VORN_API void vorn_llist_sort(vorn_llist* list, vorn_llist_order compare);
VORN_API size_t vorn_llist_count(vorn_llist* list);
VORN_API void* vorn_llist_get_first_ex(vorn_llist* list, vorn_llist_position* position);
VORN_API void* vorn_llist_get_last_ex(vorn_llist* list, vorn_llist_position* position);
VORN_API void* vorn_llist_get_next_ex(vorn_llist* list, vorn_llist_position* position);
VORN_API void* vorn_llist_get_prev_ex(vorn_llist* list, vorn_llist_position* position);

/* Other values make the apply functions do nothing. */
enum { VORN_STACK_TOP_DOWN = 1, VORN_STACK_BOTTOM_UP = 2 };
VORN_API void vorn_stack_init(vorn_stack* stack, int size);
VORN_API int vorn_stack_push(vorn_stack* stack, const void* element);
VORN_API void* vorn_stack_top(const vorn_stack* stack);
VORN_API void vorn_stack_del_top(vorn_stack* stack);
VORN_API int vorn_stack_int_top(const vorn_stack* stack);
VORN_API bool vorn_stack_is_empty(const vorn_stack* stack);
VORN_API void vorn_stack_destroy(vorn_stack* stack);
VORN_API void* vorn_stack_base(const vorn_stack* stack);
VORN_API int vorn_stack_count(const vorn_stack* stack);
VORN_API void vorn_stack_apply(vorn_stack* stack, int direction, int (*function)(void* element)); /* stops at a result that is not 0 */
VORN_API void vorn_stack_apply_with_argument(vorn_stack* stack, int direction, int (*function)(void* element, void* argument), void* argument);
VORN_API void vorn_stack_clean(vorn_stack* stack, void (*function)(void* element), bool free_elements);

VORN_API void vorn_ptr_stack_init(vorn_ptr_stack* stack);
VORN_API void vorn_ptr_stack_init_ex(vorn_ptr_stack* stack, bool persistent);
VORN_API void vorn_ptr_stack_n_push(vorn_ptr_stack* stack, int count, ...);
VORN_API void vorn_ptr_stack_n_pop(vorn_ptr_stack* stack, int count, ...);
VORN_API void vorn_ptr_stack_apply(vorn_ptr_stack* stack, void (*function)(void* pointer));
VORN_API void vorn_ptr_stack_reverse_apply(vorn_ptr_stack* stack, void (*function)(void* pointer));
VORN_API void vorn_ptr_stack_clean(vorn_ptr_stack* stack, void (*function)(void* pointer), bool free_elements);
VORN_API void vorn_ptr_stack_destroy(vorn_ptr_stack* stack);
VORN_API int vorn_ptr_stack_num_elements(vorn_ptr_stack* stack);
