/* Formatting into request memory, through the runtime's formatter. */
#include "Vorn/api/print.h"

size_t vorn_vspprintf(char** buffer, size_t maximum, const char* format, va_list arguments)
{
    smart_string text = {};
    vorn_printf_to_smart_string(&text, format, arguments);
    if (!text.c) {
        *buffer = _estrndup("", 0);
        return 0;
    }
    if (maximum && text.len > maximum) text.len = maximum;
    smart_string_0(&text);
    *buffer = text.c;
    return text.len;
}

vorn_string* vorn_vstrpprintf(size_t maximum, const char* format, va_list arguments)
{
    smart_str text = {};
    vorn_printf_to_smart_str(&text, format, arguments);
    if (text.s && maximum && text.s->len > maximum) text.s->len = maximum;
    return smart_str_extract(&text);
}

#define FORWARD(name, type, call, ...)              \
    type name(__VA_ARGS__, const char* format, ...) \
    {                                               \
        va_list arguments;                          \
        va_start(arguments, format);                \
        type result = call;                         \
        va_end(arguments);                          \
        return result;                              \
    }
FORWARD(vorn_spprintf, size_t, vorn_vspprintf(buffer, maximum, format, arguments), char** buffer, size_t maximum)
FORWARD(vorn_spprintf_unchecked, size_t, vorn_vspprintf(buffer, maximum, format, arguments), char** buffer, size_t maximum)
FORWARD(vorn_strpprintf, vorn_string*, vorn_vstrpprintf(maximum, format, arguments), size_t maximum)
FORWARD(vorn_strpprintf_unchecked, vorn_string*, vorn_vstrpprintf(maximum, format, arguments), size_t maximum)
#undef FORWARD
