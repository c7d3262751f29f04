/* The settings and the reporter of the runtime core, until that is linked: weak, so that the real ones take their place. */
#include <stdarg.h>

#include "Vorn/api/classes.h"
#include "Vorn/api/print.h"
#include "main/errors.h"
#include "main/globals.h"

#define WEAK __attribute__((weak, visibility("default")))

extern "C" {
WEAK core_globals_record core_globals = { .serialize_precision = -1 };

WEAK void qel_verror(const char*, const char* parameters, int type, const char* format, va_list arguments)
{
    vorn_string* message = vorn_vstrpprintf(0, format, arguments);
    vorn_string* name = get_active_function_or_method_name();
    vorn_error(type, "%s(%s): %s", name->val, parameters, message->val);
    vorn_string_release(name);
    vorn_string_release(message);
}
WEAK void qel_error_docref(const char* docref, int type, const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    qel_verror(docref, "", type, format, arguments);
    va_end(arguments);
}
}
