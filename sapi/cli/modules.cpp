/* The modules of the command-line program: those of every program, and process control. */
#include "main/lifecycle.h"
#include "sapi/compiled_modules.h"

extern vorn_module_entry pcntl_module_entry;

int qel_register_internal_extensions() { return register_compiled_modules(&pcntl_module_entry); }
