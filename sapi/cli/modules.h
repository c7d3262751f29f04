/* The modules compiled into this program. */
#pragma once

/// 0, or -1 when a module could not be registered.
int register_compiled_in_modules();
