/* What is wrong with an argument of the running built-in function, always worded the same way. All of these throw; the caller
   returns at once. Argument numbers count from 1. Those that look at a value do nothing while an exception is pending. */
#pragma once

#include "Vorn/base/errors.h"

/* "f(): Argument #N ($name) " and the message. */
VORN_API __attribute__((cold)) void vorn_argument_error(vorn_class_entry* exception_class, uint32_t number, const char* format, ...)
    VORN_FORMAT(3, 4);
VORN_API __attribute__((cold)) void vorn_argument_type_error(uint32_t number, const char* format, ...) VORN_FORMAT(2, 3);
VORN_API __attribute__((cold)) void vorn_argument_value_error(uint32_t number, const char* format, ...) VORN_FORMAT(2, 3);
VORN_API void vorn_argument_error_variadic(vorn_class_entry* exception_class, uint32_t number, const char* format, va_list arguments);

VORN_API void vorn_wrong_parameters_none_error(void);
/* UINT32_MAX as the maximum: any number. */
VORN_API void vorn_wrong_parameters_count_error(uint32_t minimum, uint32_t maximum);
VORN_API void vorn_wrong_param_count(void);
VORN_API void vorn_unexpected_extra_named_error(void);
/* For functions that work on their caller's frame, which is right behind their own only when they are called by name. True after throwing. */
bool vorn_refuse_dynamic_call(const vorn_execute_data* frame, const char* function);
/* A malformed letter specification: fatal. */
VORN_API __attribute__((noreturn)) void vorn_parse_parameters_spec_error(const char* text);

/* How a check ended, for vorn_wrong_parameter_error. */
enum {
    VORN_ARGUMENT_OK = 0,
    VORN_ARGUMENT_FAILED = 1, /* reported already */
    VORN_ARGUMENT_NO_CALLBACK = 2,
    VORN_ARGUMENT_WRONG_CLASS = 3,
    VORN_ARGUMENT_WRONG_CLASS_OR_NULL = 4,
    VORN_ARGUMENT_WRONG_CLASS_OR_STRING = 5,
    VORN_ARGUMENT_WRONG_CLASS_OR_STRING_OR_NULL = 6,
    VORN_ARGUMENT_WRONG_CLASS_OR_LONG = 7,
    VORN_ARGUMENT_WRONG_CLASS_OR_LONG_OR_NULL = 8,
    VORN_ARGUMENT_WRONG_TYPE = 9,
    VORN_ARGUMENT_WRONG_COUNT = 10,
    VORN_ARGUMENT_UNEXPECTED_NAMED = 11,
};

/* clang-format off */
/* What was expected, and how messages say it after "must be ". Every second one is the first "or null". */
#define VORN_EXPECTED_TYPES(F)                                                                                                           \
    F(LONG, "of type int") F(LONG_OR_NULL, "of type ?int") F(BOOL, "of type bool") F(BOOL_OR_NULL, "of type ?bool")                      \
    F(STRING, "of type string") F(STRING_OR_NULL, "of type ?string") F(ARRAY, "of type array") F(ARRAY_OR_NULL, "of type ?array")        \
    F(ARRAY_OR_LONG, "of type array|int") F(ARRAY_OR_LONG_OR_NULL, "of type array|int|null") F(ITERABLE, "of type iterable")             \
    F(ITERABLE_OR_NULL, "of type ?iterable") F(CALLABLE, "a valid callback") F(CALLABLE_OR_NULL, "a valid callback or null")             \
    F(RESOURCE, "of type resource") F(RESOURCE_OR_NULL, "of type resource or null") F(PATH, "of type string")                            \
    F(PATH_OR_NULL, "of type ?string") F(OBJECT, "of type object") F(OBJECT_OR_NULL, "of type ?object") F(DOUBLE, "of type float")       \
    F(DOUBLE_OR_NULL, "of type ?float") F(NUMBER, "of type int|float") F(NUMBER_OR_NULL, "of type int|float|null")                       \
    F(ARRAY_OR_STRING, "of type array|string") F(ARRAY_OR_STRING_OR_NULL, "of type array|string|null")                                   \
    F(STRING_OR_LONG, "of type string|int") F(STRING_OR_LONG_OR_NULL, "of type string|int|null")                                         \
    F(OBJECT_OR_CLASS_NAME, "an object or a valid class name") F(OBJECT_OR_CLASS_NAME_OR_NULL, "an object, a valid class name, or null") \
    F(OBJECT_OR_STRING, "of type object|string") F(OBJECT_OR_STRING_OR_NULL, "of type object|string|null")
/* clang-format on */

typedef enum vorn_param_expectation {
#define VORN_EXPECTED_TYPE(name, phrase) VORN_EXPECTED_##name,
    VORN_EXPECTED_TYPES(VORN_EXPECTED_TYPE)
#undef VORN_EXPECTED_TYPE
        VORN_EXPECTED_COUNT
} vorn_param_expectation;

/* `name`: the class, or for VORN_ARGUMENT_NO_CALLBACK the reason, which is freed. `expected` counts for VORN_ARGUMENT_WRONG_TYPE only. */
VORN_API void vorn_wrong_parameter_error(int code, uint32_t number, char* name, int expected, qval* value);
VORN_API void vorn_wrong_parameter_type_error(uint32_t number, int expected, qval* value);
VORN_API void vorn_wrong_parameter_class_error(uint32_t number, const char* name, qval* value);
VORN_API void vorn_wrong_parameter_class_or_null_error(uint32_t number, const char* name, qval* value);
VORN_API void vorn_wrong_parameter_class_or_long_error(uint32_t number, const char* name, qval* value);
VORN_API void vorn_wrong_parameter_class_or_long_or_null_error(uint32_t number, const char* name, qval* value);
VORN_API void vorn_wrong_parameter_class_or_string_error(uint32_t number, const char* name, qval* value);
VORN_API void vorn_wrong_parameter_class_or_string_or_null_error(uint32_t number, const char* name, qval* value);
VORN_API void vorn_wrong_callback_error(uint32_t number, char* reason);
