/* The process manager has the modules that every program has. */
#include "main/lifecycle.h"
#include "sapi/compiled_modules.h"

int qel_register_internal_extensions() { return register_compiled_modules(nullptr); }
