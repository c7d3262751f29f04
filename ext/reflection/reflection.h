/* The "Reflection" module: classes with which scripts look at classes, functions, types, attributes and modules. What other modules use. */
#pragma once

#include "Vorn/base/object.h"

/* clang-format off */
#define REFLECTION_CLASSES(X) \
    X(reflection) X(reflector) X(reflection_exception) X(reflection_function_abstract) X(reflection_function) X(reflection_generator) \
    X(reflection_parameter) X(reflection_type) X(reflection_named_type) X(reflection_union_type) X(reflection_method) X(reflection_class) \
    X(reflection_object) X(reflection_property) X(reflection_class_constant) X(reflection_extension) X(reflection_vorn_extension) \
    X(reflection_reference) X(reflection_attribute)
/* clang-format on */
#define REFLECTION_DECLARE_CLASS(name) VORN_API vorn_class_entry* name##_ptr;
REFLECTION_CLASSES(REFLECTION_DECLARE_CLASS)
#undef REFLECTION_DECLARE_CLASS

/* Makes the cell a new ReflectionClass of the class. */
VORN_API void vorn_reflection_class_factory(vorn_class_entry* ce, qval* result);
