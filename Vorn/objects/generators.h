/* Generators: a function's frame that waits on the heap between two yields, and the tree of those that `yield from` one another.

   The frame belongs to the generator until it is closed. A delegating generator is the parent's child: the one that really runs is
   the root, those that ask for values are the leaves. */
#pragma once

#include "Vorn/objects/object.h"
#include "Vorn/vm/frame.h"

typedef struct vorn_generator vorn_generator;

typedef struct vorn_generator_node {
    vorn_generator* parent; /* null at the root */
    uint32_t children;
    union {
        vorn_array* table; /* from two children on: keyed by address */
        vorn_generator* single;
    } child;
    union {
        vorn_generator* leaf; /* in a root */
        vorn_generator* root; /* in a leaf */
    } ptr;
} vorn_generator_node;

enum { VORN_GENERATOR_RUNNING = 1, VORN_GENERATOR_FORCED_CLOSE = 2, VORN_GENERATOR_AT_FIRST_YIELD = 4, VORN_GENERATOR_DO_INIT = 8 };

struct vorn_generator {
    vorn_object std;
    vorn_execute_data* execute_data; /* null once finished or closed */
    vorn_execute_data* frozen_call_stack; /* calls that were being prepared at the yield */
    qval value;
    qval key;
    qval retval; /* undefined until `return` */
    qval* send_target; /* where the suspended yield expects its result */
    qval values; /* source of `yield from` that is no generator; an array's position is in `position` */
    int64_t largest_used_integer_key;
    vorn_generator_node node;
    vorn_execute_data execute_fake; /* stands between the frames of a delegation chain in back-traces */
    uint8_t flags;
};

VORN_API vorn_class_entry* vorn_ce_generator;
VORN_API vorn_class_entry* vorn_ce_ClosedGeneratorException;
VORN_API void vorn_register_generator_ce(void);

VORN_API void vorn_generator_resume(vorn_generator* generator);
VORN_API void vorn_generator_close(vorn_generator* generator, bool finished_execution);
VORN_API vorn_execute_data* vorn_generator_freeze_call_stack(vorn_execute_data* frame);
VORN_API void vorn_generator_restore_call_stack(vorn_generator* generator);
VORN_API vorn_execute_data* vorn_generator_check_placeholder_frame(vorn_execute_data* frame);
VORN_API vorn_generator* vorn_generator_update_root(vorn_generator* generator);
VORN_API vorn_generator* vorn_generator_update_current(vorn_generator* generator);
VORN_API void vorn_generator_add_child(vorn_generator* generator, vorn_generator* child);
VORN_API void vorn_generator_yield_from(vorn_generator* generator, vorn_generator* from);

/* The generator whose frame runs when `generator` is resumed. */
static inline vorn_generator* vorn_generator_get_current(vorn_generator* generator)
{
    if (VORN_LIKELY(!generator->node.parent)) return generator;
    vorn_generator* root = generator->node.ptr.root;
    if (!root) root = vorn_generator_update_root(generator);
    if (VORN_LIKELY(root->execute_data)) return root;
    return vorn_generator_update_current(generator);
}
/* The generator whose body a frame runs: its return_value slot names it. */
static inline vorn_generator* vorn_generator_of_frame(const vorn_execute_data* frame) { return (vorn_generator*)frame->return_value; }
