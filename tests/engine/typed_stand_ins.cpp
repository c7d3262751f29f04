/* The stand-ins (stand_ins.cpp) that need to know their arguments. */
#include <stdarg.h>
#include <stdio.h>
#include <stdlib.h>

#include "Vorn/api/engine.h"
#include "Vorn/base/convert.h"

#define WEAK extern "C" __attribute__((weak, visibility("default")))

extern "C" {
__attribute__((weak, visibility("default"))) int vorn_observer_fcall_op_array_extension = -1;
}

WEAK size_t vorn_print_qval(qval* value, int)
{
    vorn_string* text = qval_get_string(value);
    size_t length = vorn_write(text->val, text->len);
    vorn_string_release(text);
    return length;
}

WEAK void* vorn_throw_exception(void*, const char* message, long)
{
    fflush(stdout);
    fprintf(stderr, "Thrown: %s\n", message ? message : "");
    exit(255);
}
WEAK void* vorn_throw_exception_ex(void*, long, const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    fflush(stdout);
    fprintf(stderr, "Thrown: ");
    vfprintf(stderr, format, arguments);
    exit(255);
}
