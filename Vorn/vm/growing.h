/* Texts and arrays that grow where they are: `$html = $html . …`, `$list = array_merge($list, …)`. */
#pragma once

#include "Vorn/base/frame.h"
#include "Vorn/base/string.h"

namespace vm {

/// What is shorter is copied.
constexpr size_t long_text = 256;
constexpr uint32_t long_array = 64;

/// Arrays and references count as well: a destructor may be in them.
inline bool release_can_run_code(const qval* value) { return qval_is_counted(value) && value->type != QVAL_TYPE_STRING; }

/// Joins the parts by appending to the first one, a long text, and takes all of them over. `op` has them as its outcome. Null, with nothing
/// done, when somebody else holds the first one and keeps it.
vorn_string* append_parts(vorn_execute_data* frame, const vorn_op* op, vorn_string** parts, uint32_t count);

/// Whether a long array has `holders` holders besides the place that the outcome of `op` replaces next: then the array itself can grow and be
/// that outcome. Nothing that runs script code may come in between.
bool is_replaced_next(vorn_execute_data* frame, const vorn_op* op, const vorn_array* array, uint32_t holders);
/// The same for the native function that is running: `array` is one of its arguments, and would be its result.
bool is_replaced_by_result(const vorn_array* array);
/// Whether `op` comes right after such a function. Signals wait for it: their handlers would see the array grown before it is assigned. To be asked
/// once.
bool completes_growing(const vorn_op* op);

/// `$all = $all + $more`: adds to a long array that the outcome replaces. False, with nothing done, when it must be copied.
bool add_in_place(vorn_execute_data* frame, const vorn_op* op, qval* left, qval* right);

/// `$list = [...$list, $x]`: makes the long list in `source` the array that `op` unpacks it into. False, with nothing done, unless that is
/// still empty, is going to replace the list, and gets nothing else but values at hand.
bool unpack_in_place(vorn_execute_data* frame, const vorn_op* op, const qval* source);

} // namespace vm
