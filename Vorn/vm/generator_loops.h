/* foreach over a generator enters the suspended frame itself: no native code stands between the loop and the body, however many
   generators feed one another. Such a frame is not marked VORN_CALL_TOP while it runs; it comes back by one of the loop_ functions, which
   get the loop's frame and its fetch instruction. */
#pragma once

#include "Vorn/objects/generators.h"
#include "Vorn/vm/dispatch.h"

namespace vm {

/// The body has yielded.
vm_step loop_takes_value(vorn_execute_data* frame, const vorn_op* op);
/// The body has delegated: the generator still has to get its next value.
vm_step loop_follows_delegation(vorn_execute_data* frame, const vorn_op* op);
/// The body has ended, perhaps by an exception.
vm_step loop_ends(vorn_execute_data* frame, const vorn_op* op);

/// Ends the body's frame, whose return value is in place already, and goes back to whoever resumed it.
vm_step leave_generator(vorn_execute_data* frame, const vorn_op* op);

/// Whether a loop may enter the frame.
inline bool waits_at_yield(const vorn_generator* generator) { return (generator->flags & VORN_GENERATOR_AT_YIELD) != 0; }

} // namespace vm
