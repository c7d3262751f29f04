/* The processor's stack. Script functions that call each other take none of it, but native code that calls back does, and so do the
   walks over nested data. Whoever recurses as deep as a script wants calls check_native_stack() on the way: near the end of the
   stack it reports a fatal error, in place of the process's death. */
#pragma once

#include "Vorn/base/export.h"

#ifdef __cplusplus

/// Takes a stack of 100 MB, or what the system allows. The kernel grows the stack up to whatever the limit is then.
void prepare_native_stack();

extern uintptr_t native_stack_reserve_begin;
extern size_t native_stack_reserve;
[[noreturn]] void native_stack_is_used_up();

inline void check_native_stack()
{
    /* Stacks of other threads lie outside of the reserve. */
    if (native_stack_reserve_begin - reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) < native_stack_reserve) [[unlikely]]
        native_stack_is_used_up();
}

#endif
