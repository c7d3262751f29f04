/* Generators: a function's frame that waits on the heap between two yields, and the chains of those that `yield from` one another.

   A generator that delegates is the child of the one it delegates to, and keeps it alive. Whoever is asked for a value is a leaf; what
   runs for it is the innermost delegate with a frame, here called its runner. Several leaves can share one delegate. */
#pragma once

#include "Vorn/base/frame.h"
#include "Vorn/base/object.h"

typedef struct vorn_generator vorn_generator;

typedef struct vorn_generator_node {
    vorn_generator* parent; /* whom this one delegates to */
    vorn_generator* only_child; /* null when it is not known */
    uint32_t children;
    /* Two generators that have found each other: a leaf and its runner. Each forgets the other when one of them is linked anew. */
    vorn_generator* partner;
} vorn_generator_node;

enum {
    VORN_GENERATOR_RUNNING = 1,
    VORN_GENERATOR_FORCED_CLOSE = 2,
    VORN_GENERATOR_AT_FIRST_YIELD = 4,
    VORN_GENERATOR_AT_YIELD = 8, /* to resume it is to enter its frame, no more */
};

struct vorn_generator {
    vorn_object std;
    vorn_execute_data* execute_data; /* null once finished or closed */
    vorn_execute_data* frozen_call_stack; /* calls that were being prepared at the yield */
    qval value; /* undefined before the first yield */
    qval key;
    qval retval; /* undefined until `return` */
    qval* send_target; /* where the suspended yield expects its result */
    qval values; /* source of `yield from` that is no generator; an array's position is in `position` */
    int64_t largest_used_integer_key;
    vorn_generator_node node;
    vorn_execute_data execute_fake; /* stands between the runner's frame and the caller of a delegating generator */
    uint8_t flags;
};

VORN_API vorn_class_entry* vorn_ce_generator;
VORN_API vorn_class_entry* vorn_ce_ClosedGeneratorException;
VORN_API void vorn_register_generator_ce(void);
/* Whether the object store may have any. */
extern bool vorn_generators_exist;
/* What tells an iterator over a generator from others. */
extern const vorn_object_iterator_funcs vorn_generator_iterator_funcs;

/* Runs until the next yield or the end. An exception is left to the current frame. */
VORN_API void vorn_generator_resume(vorn_generator* generator);
/* The same for one whose frame has just halted at a `yield from`. */
void vorn_generator_follow_delegation(vorn_generator* generator);
/* Gives up the frame. Not finished: also what it was in the middle of. Runs destructors. */
VORN_API void vorn_generator_close(vorn_generator* generator, bool finished_execution);
VORN_API vorn_execute_data* vorn_generator_freeze_call_stack(vorn_execute_data* frame);
VORN_API void vorn_generator_restore_call_stack(vorn_generator* generator);
/* For backtraces: the frame itself, or for the placeholder of a delegation the innermost generator that waits for the runner. */
VORN_API vorn_execute_data* vorn_generator_check_placeholder_frame(vorn_execute_data* frame);
/* Find the runner of a generator that delegates, at first and after the one known so far has ended. */
VORN_API vorn_generator* vorn_generator_update_root(vorn_generator* generator);
VORN_API vorn_generator* vorn_generator_update_current(vorn_generator* generator);
VORN_API void vorn_generator_add_child(vorn_generator* generator, vorn_generator* child);
/* Takes over a reference to `from`. */
VORN_API void vorn_generator_yield_from(vorn_generator* generator, vorn_generator* from);

/* The runner; the generator itself when it delegates to nobody, or when its delegate has ended and it has not heard yet. */
static inline vorn_generator* vorn_generator_get_current(vorn_generator* generator)
{
    if (VORN_LIKELY(!generator->node.parent) || !generator->node.parent->execute_data) return generator;
    vorn_generator* runner = generator->node.partner;
    if (!runner) return vorn_generator_update_root(generator);
    return VORN_LIKELY(runner->execute_data) ? runner : vorn_generator_update_current(generator);
}
/* The generator whose body a frame runs: its return_value slot names it. */
static inline vorn_generator* vorn_generator_of_frame(const vorn_execute_data* frame) { return (vorn_generator*)frame->return_value; }
