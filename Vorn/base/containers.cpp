/* The linked list, the stack of elements and the stack of pointers. */
#include "Vorn/base/containers.h"

#include <stdlib.h>
#include <string.h>

#include "Vorn/base/alloc.h"
#include "Vorn/base/sort.h"

// --- Linked list

namespace {

vorn_llist_element* new_node(const vorn_llist* list, const void* element)
{
    // The header's data[1] only marks where the bytes begin, so the block is sized from the offset
    // of data plus the list's element size. With pointers of 8 bytes, an element of 24 bytes needs
    // 16 + 24 = 40.
    auto* node = static_cast<vorn_llist_element*>(vorn_pemalloc(offsetof(vorn_llist_element, data) + list->size, list->persistent));
    memcpy(node->data, element, list->size);
    return node;
}
void free_node(vorn_llist* list, vorn_llist_element* node)
{
    // The dtor receives the bytes inside the node, so it has to run before the node is released.
    // The persistent flag must still be the one the node was allocated with.
    if (list->dtor) list->dtor(node->data);
    vorn_pefree(node, list->persistent);
}
// Closes the gap from both sides, with head or tail standing in for a missing neighbour; removing
// the sole node therefore sets both to null. Positions that rest on the node are not moved, so
// they must not be used to step on afterwards.
void remove_node(vorn_llist* list, vorn_llist_element* node)
{
    (node->prev ? node->prev->next : list->head) = node->next;
    (node->next ? node->next->prev : list->tail) = node->prev;
    list->count--;
    free_node(list, node);
}

/// Calls visit with every node; the node may go meanwhile.
template <class Visit> void each_node(vorn_llist* list, Visit visit)
{
    // The successor is read before the visit, which is why visit may free its own node. It must
    // not free the following one, because the loop goes there next.
    for (vorn_llist_element *node = list->head, *next; node; node = next) {
        next = node->next;
        visit(node);
    }
}
} // namespace

// Allocates nothing and releases nothing, so a list in use has to be emptied first.
void vorn_llist_init(vorn_llist* list, size_t size, vorn_llist_dtor dtor, uint8_t persistent)
{
    *list = { .head = nullptr, .tail = nullptr, .count = 0, .size = size, .dtor = dtor, .persistent = persistent, .traverse_ptr = nullptr };
}
void vorn_llist_add_element(vorn_llist* list, const void* element)
{
    vorn_llist_element* node = new_node(list, element);
    node->next = nullptr;
    // The old tail is needed twice, as prev and for its next link, so list->tail moves only after
    // both. In an empty list the null tail sends the node to head as well.
    node->prev = list->tail;
    (list->tail ? list->tail->next : list->head) = node;
    list->tail = node;
    list->count++;
}
void vorn_llist_prepend_element(vorn_llist* list, const void* element)
{
    vorn_llist_element* node = new_node(list, element);
    node->next = list->head;
    node->prev = nullptr;
    (list->head ? list->head->prev : list->tail) = node;
    list->head = node;
    list->count++;
}
void vorn_llist_del_element(vorn_llist* list, void* element, vorn_llist_compare compare)
{
    // The loop must end with the removal, since node->next would be read from a freed node. The
    // stored element is passed to compare first, the searched one second.
    for (vorn_llist_element* node = list->head; node; node = node->next)
        if (compare(node->data, element)) return remove_node(list, node);
}
void vorn_llist_remove_tail(vorn_llist* list)
{
    if (list->tail) remove_node(list, list->tail);
}
void vorn_llist_destroy(vorn_llist* list)
{
    // Nodes are freed without relinking, as none of them stays. Head and tail keep their old
    // addresses, so the list needs vorn_llist_init before it is used again; vorn_llist_clean is
    // the choice for a list that lives on.
    each_node(list, [&](vorn_llist_element* node) { free_node(list, node); });
    list->count = 0;
}
void vorn_llist_clean(vorn_llist* list)
{
    vorn_llist_destroy(list);
    list->head = list->tail = nullptr;
}
void vorn_llist_copy(vorn_llist* destination, vorn_llist* source)
{
    // The destination is overwritten without being emptied. It also inherits the dtor, which then
    // runs once per list for elements with the same bytes.
    vorn_llist_init(destination, source->size, source->dtor, source->persistent);
    each_node(source, [&](vorn_llist_element* node) { vorn_llist_add_element(destination, node->data); });
}
void vorn_llist_apply(vorn_llist* list, void (*function)(void* element))
{
    each_node(list, [&](vorn_llist_element* node) { function(node->data); });
}
void vorn_llist_apply_with_del(vorn_llist* list, int (*function)(void* element))
{
    each_node(list, [&](vorn_llist_element* node) {
        // A result other than 0 deletes the element, dtor included.
        if (function(node->data)) remove_node(list, node);
    });
}
void vorn_llist_apply_with_argument(vorn_llist* list, void (*function)(void* element, void* argument), void* argument)
{
    each_node(list, [&](vorn_llist_element* node) { function(node->data, argument); });
}
void vorn_llist_apply_with_arguments(vorn_llist* list, void (*function)(void* element, int count, va_list arguments), int count, ...)
{
    va_list arguments;
    va_start(arguments, count);
    // The successor is read after the call here, so function must not remove the element it is
    // given.
    for (vorn_llist_element* node = list->head; node; node = node->next) {
        va_list fresh;
        // Reading a va_list uses it up. Each call gets a fresh copy, so that every element sees
        // the arguments from the first one on.
        va_copy(fresh, arguments);
        function(node->data, count, fresh);
        va_end(fresh);
    }
    va_end(arguments);
}
void vorn_llist_sort(vorn_llist* list, vorn_llist_order compare)
{
    // An empty list has no nodes[0] to become the head below.
    if (list->count == 0) return;
    vorn_llist_element** nodes = static_cast<vorn_llist_element**>(_safe_emalloc(list->count, sizeof(vorn_llist_element*), 0));
    size_t count = 0;
    // Only pointers to the nodes are sorted. The nodes stay where they are in memory, so element
    // pointers and positions remain valid, though their neighbours change.
    each_node(list, [&](vorn_llist_element* node) { nodes[count++] = node; });
    auto swap = [](void* a, void* b) {
        void* old = *static_cast<void**>(a);
        *static_cast<void**>(a) = *static_cast<void**>(b);
        *static_cast<void**>(b) = old;
    };
    // The sort hands compare the addresses of array slots, hence the double pointers in
    // vorn_llist_order.
    vorn_sort(nodes, count, sizeof *nodes, reinterpret_cast<vorn_compare_func>(compare), swap);
    // Rebuilds all links from the sorted array. With three nodes, nodes[1] gets nodes[0] and
    // nodes[2] as neighbours, while the outer links of the first and last become null.
    for (size_t i = 0; i < count; i++) {
        nodes[i]->prev = i > 0 ? nodes[i - 1] : nullptr;
        nodes[i]->next = i + 1 < count ? nodes[i + 1] : nullptr;
    }
    list->head = nodes[0];
    list->tail = nodes[count - 1];
    _efree(nodes);
}
size_t vorn_llist_count(vorn_llist* list) { return list->count; }

namespace {

// The position is stored even when node is null. A walk that ran off either end thus stays there,
// and next or prev give null until get_first_ex or get_last_ex sets it anew.
void* element_at(vorn_llist* list, vorn_llist_position* position, vorn_llist_element* node)
{
    *(position ? position : &list->traverse_ptr) = node;
    return node ? node->data : nullptr;
}
vorn_llist_element* current_node(vorn_llist* list, vorn_llist_position* position) { return position ? *position : list->traverse_ptr; }
} // namespace

void* vorn_llist_get_first_ex(vorn_llist* list, vorn_llist_position* position) { return element_at(list, position, list->head); }
void* vorn_llist_get_last_ex(vorn_llist* list, vorn_llist_position* position) { return element_at(list, position, list->tail); }
void* vorn_llist_get_next_ex(vorn_llist* list, vorn_llist_position* position)
{
    vorn_llist_element* node = current_node(list, position);
    return node ? element_at(list, position, node->next) : nullptr;
}
void* vorn_llist_get_prev_ex(vorn_llist* list, vorn_llist_position* position)
{
    vorn_llist_element* node = current_node(list, position);
    return node ? element_at(list, position, node->prev) : nullptr;
}

// --- Stack of elements

namespace {

void* stack_element(const vorn_stack* stack, int index)
{
    // Both factors are widened before the multiplication, so the offset is not limited to the
    // range of int.
    return static_cast<char*>(stack->elements) + static_cast<size_t>(stack->size) * static_cast<size_t>(index);
}
} // namespace

void vorn_stack_init(vorn_stack* stack, int size) { *stack = { .size = size, .top = 0, .max = 0, .elements = nullptr }; }
// Returns the index of the new element, which is the count before the push. The array may move
// when it grows, so pointers from vorn_stack_top or vorn_stack_base do not outlive a push.
int vorn_stack_push(vorn_stack* stack, const void* element)
{
    if (stack->top >= stack->max) {
        // Capacity goes 0, 16, 40, 76: half as much again plus 16, which also gets an empty stack
        // started.
        const int32_t max = stack->max + stack->max / 2 + 16;
        stack->elements = _safe_erealloc(stack->elements, static_cast<size_t>(stack->size), static_cast<size_t>(max), 0);
        stack->max = max;
    }
    memcpy(stack_element(stack, stack->top), element, static_cast<size_t>(stack->size));
    return stack->top++;
}
void* vorn_stack_top(const vorn_stack* stack) { return stack->top > 0 ? stack_element(stack, stack->top - 1) : nullptr; }
// The caller makes sure that the stack is not empty. The element's bytes are simply abandoned,
// with no callback for what they may own.
void vorn_stack_del_top(vorn_stack* stack) { stack->top--; }
int vorn_stack_int_top(const vorn_stack* stack)
{
    auto* element = static_cast<int32_t*>(vorn_stack_top(stack));
    // An empty stack gives -1, which a stored -1 cannot be told from. Elements must begin with an
    // int32_t.
    return element ? *element : -1;
}
bool vorn_stack_is_empty(const vorn_stack* stack) { return stack->top == 0; }
void* vorn_stack_base(const vorn_stack* stack) { return stack->elements; }
int vorn_stack_count(const vorn_stack* stack) { return stack->top; }
void vorn_stack_destroy(vorn_stack* stack)
{
    if (stack->elements) _efree(stack->elements);
    stack->elements = nullptr;
}

namespace {

template <class Call> void walk_stack(vorn_stack* stack, int direction, Call call)
{
    // A direction that is neither constant visits nothing.
    if (direction == VORN_STACK_TOP_DOWN) {
        for (int i = stack->top - 1; i >= 0; i--)
            if (call(stack_element(stack, i))) return;
    } else if (direction == VORN_STACK_BOTTOM_UP) {
        for (int i = 0; i < stack->top; i++)
            if (call(stack_element(stack, i))) return;
    }
}
} // namespace

void vorn_stack_apply(vorn_stack* stack, int direction, int (*function)(void* element)) { walk_stack(stack, direction, function); }
void vorn_stack_apply_with_argument(vorn_stack* stack, int direction, int (*function)(void* element, void* argument), void* argument)
{
    walk_stack(stack, direction, [&](void* element) { return function(element, argument); });
}
void vorn_stack_clean(vorn_stack* stack, void (*function)(void* element), bool free_elements)
{
    if (function)
        for (int i = 0; i < stack->top; i++) function(stack_element(stack, i));
    // Without free_elements the elements still count after function has seen them; top stays as it
    // is.
    if (!free_elements) return;
    vorn_stack_destroy(stack);
    stack->top = stack->max = 0;
}

// --- Stack of pointers

void vorn_ptr_stack_init(vorn_ptr_stack* stack) { vorn_ptr_stack_init_ex(stack, false); }
void vorn_ptr_stack_init_ex(vorn_ptr_stack* stack, bool persistent)
{
    *stack = { .top = 0, .max = 0, .elements = nullptr, .top_element = nullptr, .persistent = persistent };
}
// The last argument ends up on top. Arguments must be passed as pointers, since each is read as
// void*.
void vorn_ptr_stack_n_push(vorn_ptr_stack* stack, int count, ...)
{
    if (stack->top + count > stack->max) {
        int32_t max = stack->max;
        while (stack->top + count > max) max += 64;
        // Capacity grows in steps of 64: with top 60 and max 64, pushing 5 makes it 128. The block
        // may move, so top_element is computed again from top.
        stack->elements = static_cast<void**>(vorn_perealloc(stack->elements, sizeof(void*) * static_cast<size_t>(max), stack->persistent != 0));
        stack->max = max;
        stack->top_element = stack->elements + stack->top;
    }
    va_list arguments;
    va_start(arguments, count);
    for (int i = 0; i < count; i++) *stack->top_element++ = va_arg(arguments, void*);
    va_end(arguments);
    stack->top += count;
}
// The first target receives the topmost pointer: after pushing a and b, popping into x and y gives
// x = b and y = a. The stack must hold at least count pointers, as nothing checks it.
void vorn_ptr_stack_n_pop(vorn_ptr_stack* stack, int count, ...)
{
    va_list arguments;
    va_start(arguments, count);
    for (int i = 0; i < count; i++) *va_arg(arguments, void**) = *--stack->top_element;
    va_end(arguments);
    stack->top -= count;
}
void vorn_ptr_stack_apply(vorn_ptr_stack* stack, void (*function)(void* pointer))
{
    // Runs from the top down; vorn_ptr_stack_reverse_apply goes from the bottom up.
    for (int i = stack->top; i-- > 0;) function(stack->elements[i]);
}
void vorn_ptr_stack_reverse_apply(vorn_ptr_stack* stack, void (*function)(void* pointer))
{
    for (int i = 0; i < stack->top; i++) function(stack->elements[i]);
}
void vorn_ptr_stack_clean(vorn_ptr_stack* stack, void (*function)(void* pointer), bool free_elements)
{
    vorn_ptr_stack_apply(stack, function);
    // Here free_elements releases the blocks pointed to, unlike in vorn_stack_clean, where it
    // releases the array. The array itself is kept for further pushes.
    if (free_elements)
        for (int i = stack->top; i-- > 0;) vorn_pefree(stack->elements[i], stack->persistent != 0);
    stack->top = 0;
    stack->top_element = stack->elements;
}
void vorn_ptr_stack_destroy(vorn_ptr_stack* stack)
{
    // Releases the array only; what the pointers refer to is left to the caller or to an earlier
    // vorn_ptr_stack_clean.
    if (stack->elements) vorn_pefree(stack->elements, stack->persistent != 0);
}
int vorn_ptr_stack_num_elements(vorn_ptr_stack* stack) { return stack->top; }
