/* Texts that grow where they are: `$html = $html . …`. */
#pragma once

#include "Vorn/base/frame.h"
#include "Vorn/base/string.h"

namespace vm {

/// Shorter texts are copied.
constexpr size_t long_text = 256;

/// Joins the parts by appending to the first one, a long text, and takes all of them over. `op` has them as its outcome. Null, with nothing
/// done, when somebody else holds the first one and keeps it.
vorn_string* append_parts(vorn_execute_data* frame, const vorn_op* op, vorn_string** parts, uint32_t count);

} // namespace vm
