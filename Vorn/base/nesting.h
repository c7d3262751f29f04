/* How deep native code may recurse. Walks over nested data and calls back into script code take stack, of which there is a fixed amount;
   each level of such a walk asks first, so that data without end, or a script that calls itself through native code, ends with a fatal
   error in place of a crash. */
#pragma once

#include "Vorn/base/export.h"

VORN_API char* vorn_deepest_stack; /* the lowest address that a level may begin at */
/* Raises the process's stack limit as far as it may and notes how far that goes. Once, near the bottom of the stack. */
void vorn_claim_stack(void);
VORN_API void vorn_nesting_too_deep(void) __attribute__((noreturn, cold));

static inline void vorn_check_nesting(void)
{
    if (VORN_UNLIKELY((char*)__builtin_frame_address(0) < vorn_deepest_stack)) vorn_nesting_too_deep();
}
