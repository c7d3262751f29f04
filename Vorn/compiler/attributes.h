/* Attributes as the compiler attaches them to classes, functions, members and parameters, and the class Attribute. */
#pragma once

#include "Vorn/base/object.h"

typedef struct vorn_attribute_arg {
    vorn_string* name; /* null for a positional argument */
    qval value;
} vorn_attribute_arg;

typedef struct vorn_attribute {
    vorn_string* name;
    vorn_string* lcname;
    uint32_t flags;
    uint32_t lineno;
    uint32_t offset; /* 0: the element itself; n + 1: its parameter n */
    uint32_t argc;
    vorn_attribute_arg args[1];
} vorn_attribute;

enum { VORN_ATTRIBUTE_PERSISTENT = 1, VORN_ATTRIBUTE_STRICT_TYPES = 2 /* written in a file with strict types */ };
enum {
    VORN_ATTRIBUTE_TARGET_CLASS = 1,
    VORN_ATTRIBUTE_TARGET_FUNCTION = 2,
    VORN_ATTRIBUTE_TARGET_METHOD = 4,
    VORN_ATTRIBUTE_TARGET_PROPERTY = 8,
    VORN_ATTRIBUTE_TARGET_CLASS_CONSTANT = 16,
    VORN_ATTRIBUTE_TARGET_PARAMETER = 32,
    VORN_ATTRIBUTE_TARGET_ALL = 63,
    VORN_ATTRIBUTE_IS_REPEATABLE = 64,
    VORN_ATTRIBUTE_FLAGS = 127,
};

/* Raises a compile error when the attribute may not be used there. */
typedef struct vorn_internal_attribute {
    vorn_class_entry* ce;
    uint32_t flags;
    void (*validator)(vorn_attribute* attribute, uint32_t target, vorn_class_entry* scope);
} vorn_internal_attribute;

VORN_API vorn_class_entry* vorn_ce_attribute;
VORN_API void vorn_register_attribute_ce(void);
VORN_API void vorn_attributes_shutdown(void);

/* The new attribute's arguments are nameless and undefined: the caller fills them. */
VORN_API vorn_attribute* vorn_add_attribute(
    vorn_array** attributes, vorn_string* name, uint32_t argc, uint32_t flags, uint32_t offset, uint32_t lineno);
/* Lookups expect the name in lower case; a null list holds nothing. */
VORN_API vorn_attribute* vorn_get_attribute(vorn_array* attributes, vorn_string* lcname);
VORN_API vorn_attribute* vorn_get_attribute_str(vorn_array* attributes, const char* name, size_t length);
VORN_API vorn_attribute* vorn_get_parameter_attribute(vorn_array* attributes, vorn_string* lcname, uint32_t offset);
VORN_API vorn_attribute* vorn_get_parameter_attribute_str(vorn_array* attributes, const char* name, size_t length, uint32_t offset);
VORN_API int vorn_get_attribute_value(qval* result, vorn_attribute* attribute, uint32_t i, vorn_class_entry* scope);
VORN_API vorn_string* vorn_get_attribute_target_names(uint32_t targets);
VORN_API bool vorn_is_attribute_repeated(vorn_array* attributes, vorn_attribute* attribute);
VORN_API vorn_internal_attribute* vorn_internal_attribute_register(vorn_class_entry* ce, uint32_t flags);
VORN_API vorn_internal_attribute* vorn_internal_attribute_get(vorn_string* lcname);
