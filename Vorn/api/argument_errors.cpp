/* The messages about arguments of built-in functions. The running frame tells which function it is. */
#include "Vorn/api/argument_errors.h"

#include "Vorn/api/classes.h"
#include "Vorn/api/parse.h"
#include "Vorn/api/print.h"
#include "Vorn/objects/exceptions.h"

namespace {

uint32_t given_count() { return vorn_frame_num_args(executor_globals.current_execute_data); }

void report_class(uint32_t number, const char* format_of_type, const char* name, qval* value)
{
    if (executor_globals.exception) return;
    vorn_string* type = vorn_strpprintf_unchecked(0, format_of_type, name);
    vorn_argument_type_error(number, "must be of type %s, %s given", type->val, vorn_qval_type_name(value));
    vorn_string_release(type);
}

} // namespace

void vorn_argument_error_variadic(vorn_class_entry* exception_class, uint32_t number, const char* format, va_list arguments)
{
    if (executor_globals.exception) return;
    vorn_string* function = get_active_function_or_method_name();
    const char* parameter = get_active_function_arg_name(number);
    char* message = nullptr;
    vorn_vspprintf(&message, 0, format, arguments);
    vorn_throw_error(exception_class, "%s(): Argument #%d%s%s%s %s", function->val, int(number), parameter ? " ($" : "", parameter ? parameter : "",
        parameter ? ")" : "", message);
    _efree(message);
    vorn_string_release(function);
}

void vorn_argument_error(vorn_class_entry* exception_class, uint32_t number, const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    vorn_argument_error_variadic(exception_class, number, format, arguments);
    va_end(arguments);
}

void vorn_argument_type_error(uint32_t number, const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    vorn_argument_error_variadic(vorn_ce_type_error, number, format, arguments);
    va_end(arguments);
}

void vorn_argument_value_error(uint32_t number, const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    vorn_argument_error_variadic(vorn_ce_value_error, number, format, arguments);
    va_end(arguments);
}

void vorn_wrong_parameters_none_error()
{
    vorn_string* function = get_active_function_or_method_name();
    vorn_argument_count_error("%s() expects exactly 0 arguments, %d given", function->val, int(given_count()));
    vorn_string_release(function);
}

void vorn_wrong_parameters_count_error(uint32_t minimum, uint32_t maximum)
{
    const uint32_t given = given_count(), wanted = given < minimum ? minimum : maximum;
    const char* relation = minimum == maximum ? "exactly" : given < minimum ? "at least" : "at most";
    vorn_string* function = get_active_function_or_method_name();
    vorn_argument_count_error("%s() expects %s %d argument%s, %d given", function->val, relation, int(wanted), wanted == 1 ? "" : "s", int(given));
    vorn_string_release(function);
}

void vorn_wrong_param_count()
{
    const char* separator;
    const char* class_name = get_active_class_name(&separator);
    vorn_argument_count_error("Wrong parameter count for %s%s%s()", class_name, separator, get_active_function_name());
}

void vorn_unexpected_extra_named_error()
{
    const char* separator;
    const char* class_name = get_active_class_name(&separator);
    vorn_argument_count_error("%s%s%s() does not accept unknown named parameters", class_name, separator, get_active_function_name());
}

bool vorn_refuse_dynamic_call(const vorn_execute_data* frame, const char* function)
{
    if (!(frame->This.type_info & VORN_CALL_DYNAMIC)) return false;
    vorn_throw_error(nullptr, "Cannot call %s dynamically", function);
    return true;
}

void vorn_parse_parameters_spec_error(const char* text)
{
    const char* separator;
    const char* class_name = get_active_class_name(&separator);
    vorn_error_noreturn(E_CORE_ERROR, "%s%s%s(): %s", class_name, separator, get_active_function_name(), text);
}

void vorn_wrong_parameter_type_error(uint32_t number, int expected, qval* value)
{
    static const char* const phrases[] = {
#define PHRASE(name, phrase) phrase,
        VORN_EXPECTED_TYPES(PHRASE)
#undef PHRASE
    };
    if (executor_globals.exception) return;
    if ((expected == VORN_EXPECTED_PATH || expected == VORN_EXPECTED_PATH_OR_NULL) && value->type == QVAL_TYPE_STRING)
        vorn_argument_value_error(number, "must not contain any null bytes");
    else
        vorn_argument_type_error(number, "must be %s, %s given", phrases[expected], vorn_qval_type_name(value));
}

#define CLASS_REPORTER(kind, type_format) \
    void vorn_wrong_parameter_##kind##_error(uint32_t number, const char* name, qval* value) { report_class(number, type_format, name, value); }
CLASS_REPORTER(class, "%s")
CLASS_REPORTER(class_or_null, "?%s")
CLASS_REPORTER(class_or_long, "%s|int")
CLASS_REPORTER(class_or_long_or_null, "%s|int|null")
CLASS_REPORTER(class_or_string, "%s|string")
CLASS_REPORTER(class_or_string_or_null, "%s|string|null")
#undef CLASS_REPORTER

void vorn_wrong_callback_error(uint32_t number, char* reason)
{
    if (!executor_globals.exception) vorn_argument_type_error(number, "must be a valid callback, %s", reason);
    _efree(reason);
}

void vorn_wrong_parameter_error(int code, uint32_t number, char* name, int expected, qval* value)
{
    switch (code) {
    case VORN_ARGUMENT_NO_CALLBACK: return vorn_wrong_callback_error(number, name);
    case VORN_ARGUMENT_WRONG_CLASS: return vorn_wrong_parameter_class_error(number, name, value);
    case VORN_ARGUMENT_WRONG_CLASS_OR_NULL: return vorn_wrong_parameter_class_or_null_error(number, name, value);
    case VORN_ARGUMENT_WRONG_CLASS_OR_STRING: return vorn_wrong_parameter_class_or_string_error(number, name, value);
    case VORN_ARGUMENT_WRONG_CLASS_OR_STRING_OR_NULL: return vorn_wrong_parameter_class_or_string_or_null_error(number, name, value);
    case VORN_ARGUMENT_WRONG_CLASS_OR_LONG: return vorn_wrong_parameter_class_or_long_error(number, name, value);
    case VORN_ARGUMENT_WRONG_CLASS_OR_LONG_OR_NULL: return vorn_wrong_parameter_class_or_long_or_null_error(number, name, value);
    case VORN_ARGUMENT_WRONG_TYPE: return vorn_wrong_parameter_type_error(number, expected, value);
    case VORN_ARGUMENT_UNEXPECTED_NAMED: return vorn_unexpected_extra_named_error();
    }
}
