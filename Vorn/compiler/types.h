/* Declared types as scripts write them. */
#pragma once

#include "Vorn/base/function.h"

/* New strings. With a scope, "self", "parent" and "static" become the classes they stand for there. */
VORN_API vorn_string* vorn_type_to_string_resolved(vorn_type type, vorn_class_entry* scope);
VORN_API vorn_string* vorn_type_to_string(vorn_type type);
