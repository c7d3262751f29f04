/* The structure check of finished op arrays, in builds with checks only. */
#pragma once

#include "Vorn/compiler/op_array.h"

#if QEL_CHECKED
/* Ends the process with a dump when a jump, literal or slot lies outside of its op array, an instruction has no handler, or the live ranges
   are out of order. */
void check_finished_op_array(const vorn_op_array* op_array);
#else
inline void check_finished_op_array(const vorn_op_array*) { }
#endif
