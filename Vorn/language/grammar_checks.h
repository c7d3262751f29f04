/* What the grammar asks while it reads: modifiers that may not stand together, numbers with a sign, the file's encoding. */
#pragma once

#include "Vorn/language/ast.h"

/* The union of both, or 0 with a CompileError pending. */
VORN_API uint32_t vorn_add_class_modifier(uint32_t flags, uint32_t new_flag);
VORN_API uint32_t vorn_add_member_modifier(uint32_t flags, uint32_t new_flag);
VORN_API void vorn_negate_num_string(qval* value);
/* For each top-level `declare` list, while the rest of the file is still unread. False with an exception pending. */
VORN_API bool vorn_handle_encoding_declaration(vorn_ast* ast);
