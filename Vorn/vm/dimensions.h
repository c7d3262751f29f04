/* Elements of arrays, strings and objects with array access: `$container[$key]`. */
#pragma once

#include "Vorn/objects/object.h"
#include "Vorn/vm/frame.h"

/* Reads an element for a constant expression; the result is a complete value of the caller's, null after an error. */
VORN_API void vorn_fetch_dimension_const(qval* result, qval* container, qval* key, int mode);
