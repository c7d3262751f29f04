/* Conversion of arguments to the scalar type a built-in wants. The weak rules apply to callers without
   strict types; under strict types only int becomes float. Opcodes that replace built-ins use these very functions. */
#include "Vorn/api/argument_errors.h"
#include "Vorn/api/classes.h"
#include "Vorn/api/parse.h"
#include "Vorn/api/resources.h"
#include "Vorn/base/convert.h"
#include "Vorn/objects/store.h"

namespace {

bool truncate_to_int(double number, int64_t* result)
{
    if (!vorn_double_fits_int(number)) return false; // NaN fails the comparison, too
    *result = int64_t(number);
    return true;
}

/// The number a string stands for; 0 when it is none, or when reading it threw.
uint8_t read_number(const vorn_string* string, int64_t* integer, double* number)
{
    uint8_t type = is_numeric_str_function(string, integer, number);
    return executor_globals.exception ? 0 : type;
}

} // namespace

bool vorn_parse_arg_bool_weak(qval* argument, bool* result)
{
    if (argument->type > QVAL_TYPE_STRING) return false;
    *result = qval_is_true(argument);
    return true;
}

bool vorn_parse_arg_long_weak(qval* argument, int64_t* result)
{
    double number;
    switch (argument->type) {
    case QVAL_TYPE_LONG: *result = argument->lval; return true;
    case QVAL_TYPE_DOUBLE: return truncate_to_int(argument->dval, result);
    case QVAL_TYPE_STRING:
        switch (read_number(argument->str, result, &number)) {
        case QVAL_TYPE_LONG: return true;
        case QVAL_TYPE_DOUBLE: return truncate_to_int(number, result);
        }
        return false;
    }
    if (argument->type > QVAL_TYPE_TRUE) return false;
    *result = argument->type == QVAL_TYPE_TRUE;
    return true;
}

bool vorn_parse_arg_double_weak(qval* argument, double* result)
{
    int64_t integer;
    switch (argument->type) {
    case QVAL_TYPE_LONG: *result = double(argument->lval); return true;
    case QVAL_TYPE_DOUBLE: *result = argument->dval; return true;
    case QVAL_TYPE_STRING:
        switch (read_number(argument->str, &integer, result)) {
        case QVAL_TYPE_LONG: *result = double(integer); return true;
        case QVAL_TYPE_DOUBLE: return true;
        }
        return false;
    }
    if (argument->type > QVAL_TYPE_TRUE) return false;
    *result = argument->type == QVAL_TYPE_TRUE;
    return true;
}

bool vorn_parse_arg_str_weak(qval* argument, vorn_string** result)
{
    if (argument->type < QVAL_TYPE_STRING) {
        _convert_to_string(argument);
        if (executor_globals.exception) return false;
    } else if (argument->type == QVAL_TYPE_OBJECT) {
        // The argument can be a variable that the conversion, or the end of the object, changes.
        vorn_object* object = argument->obj;
        vorn_object_hold(object);
        qval text;
        const bool has_text = object->handlers->cast_object(object, &text, QVAL_TYPE_STRING) == 0;
        if (has_text) qval_replace(argument, &text);
        vorn_object_release(object);
        if (!has_text || argument->type != QVAL_TYPE_STRING) return false;
    } else
        return false;
    *result = argument->str;
    return true;
}

bool vorn_parse_arg_bool_slow(qval* argument, bool* result) { return !vorn_arguments_are_strict() && vorn_parse_arg_bool_weak(argument, result); }
bool vorn_parse_arg_long_slow(qval* argument, int64_t* result) { return !vorn_arguments_are_strict() && vorn_parse_arg_long_weak(argument, result); }
bool vorn_parse_arg_str_slow(qval* argument, vorn_string** result)
{
    return !vorn_arguments_are_strict() && vorn_parse_arg_str_weak(argument, result);
}
bool vorn_parse_arg_double_slow(qval* argument, double* result)
{
    if (argument->type != QVAL_TYPE_LONG && vorn_arguments_are_strict()) return false;
    return vorn_parse_arg_double_weak(argument, result);
}

bool vorn_parse_arg_number_slow(qval* argument, qval** result)
{
    if (vorn_arguments_are_strict()) return false;
    if (argument->type == QVAL_TYPE_STRING) {
        vorn_string* string = argument->str;
        int64_t integer;
        double number;
        switch (is_numeric_str_function(string, &integer, &number)) {
        case QVAL_TYPE_LONG: qval_set_int(argument, integer); break;
        case QVAL_TYPE_DOUBLE: qval_set_double(argument, number); break;
        default: return false;
        }
        vorn_string_release(string);
    } else if (argument->type <= QVAL_TYPE_TRUE)
        qval_set_int(argument, argument->type == QVAL_TYPE_TRUE);
    else if (argument->type > QVAL_TYPE_DOUBLE)
        return false;
    *result = argument;
    return true;
}

bool vorn_parse_arg_str_or_long_slow(qval* argument, vorn_string** string, int64_t* integer)
{
    if (vorn_arguments_are_strict()) return false;
    if (vorn_parse_arg_long_weak(argument, integer)) {
        *string = nullptr;
        return true;
    }
    *integer = 0;
    return vorn_parse_arg_str_weak(argument, string);
}

bool vorn_parse_arg_class(qval* argument, vorn_class_entry** ce, uint32_t number, bool check_null)
{
    vorn_class_entry* base = *ce;
    *ce = nullptr;
    if (check_null && argument->type == QVAL_TYPE_NULL) return true;
    if (argument->type != QVAL_TYPE_STRING && !_try_convert_to_string(argument)) return false;
    vorn_class_entry* found = vorn_lookup_class(argument->str);
    if (found && (!base || instanceof_function(found, base))) {
        *ce = found;
        return true;
    }
    if (base)
        vorn_argument_type_error(number, "must be a class name derived from %s, %s given", base->name->val, argument->str->val);
    else
        vorn_argument_type_error(number, "must be a valid class name, %s given", argument->str->val);
    return false;
}

vorn_string* vorn_qval_get_legacy_type(const qval* value)
{
    switch (value->type) {
    case QVAL_TYPE_NULL: return vorn_known_string(VORN_STR_UPPER_NULL);
    case QVAL_TYPE_FALSE:
    case QVAL_TYPE_TRUE: return vorn_known_string(VORN_STR_BOOLEAN);
    case QVAL_TYPE_LONG: return vorn_known_string(VORN_STR_INTEGER);
    case QVAL_TYPE_DOUBLE: return vorn_known_string(VORN_STR_DOUBLE);
    case QVAL_TYPE_STRING: return vorn_known_string(VORN_STR_STRING);
    case QVAL_TYPE_ARRAY: return vorn_known_string(VORN_STR_ARRAY);
    case QVAL_TYPE_OBJECT: return vorn_known_string(VORN_STR_OBJECT);
    case QVAL_TYPE_RESOURCE: return vorn_known_string(vorn_rsrc_list_get_rsrc_type(value->res) ? VORN_STR_RESOURCE : VORN_STR_CLOSED_RESOURCE);
    default: return nullptr;
    }
}
