/* Small containers of the engine: a doubly linked list, a stack of elements and a stack of pointers. */
#pragma once

#include "Vorn/base/value.h"

typedef struct vorn_llist_element {
    struct vorn_llist_element* next;
    struct vorn_llist_element* prev;
    char data[1]; /* the element's bytes; functions receive a pointer to them */
} vorn_llist_element;
typedef vorn_llist_element* vorn_llist_position;

typedef struct vorn_llist {
    vorn_llist_element* head;
    vorn_llist_element* tail;
    size_t count;
    size_t size;
    void (*dtor)(void* element);
    uint8_t persistent;
    vorn_llist_element* traverse_ptr;
} vorn_llist;

typedef struct vorn_stack {
    int32_t size; /* bytes of one element */
    int32_t top;
    int32_t max;
    void* elements;
} vorn_stack;

typedef struct vorn_ptr_stack {
    int32_t top;
    int32_t max;
    void** elements;
    void** top_element;
    int32_t persistent;
} vorn_ptr_stack;
