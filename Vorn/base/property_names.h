/* Names of members as tables and messages have them.

   The key of a property that is not public begins with a NUL: NUL, class (or "*" when it is protected), NUL, name. */
#pragma once

#include "Vorn/base/value.h"

/* A new string: "Class::member". */
VORN_API vorn_string* vorn_create_member_string(const vorn_string* class_name, const vorn_string* member);

VORN_API vorn_string* vorn_mangle_property_name(const char* class_name, size_t class_length, const char* property, size_t length, bool persistent);
/* The parts point into `name`; class_name is null for a public property. 0, or -1 after a notice about a malformed name. */
VORN_API int vorn_unmangle_property_name_ex(const vorn_string* name, const char** class_name, const char** property, size_t* property_length);
