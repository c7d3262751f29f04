/* The cache's side of the module's life: what module.cpp calls when the process and the requests begin and end. */
#pragma once

#include "ext/pcre/pcre.h"

namespace regex {

void construct_globals(void*);
void destroy_globals(void*);
/// Makes what of the library's objects is missing; false without memory.
bool make_contexts(bool with_jit);
bool start_request();
void stop_request();
/// The directives' values go into the context that every match uses.
void apply_limits();

} // namespace regex
