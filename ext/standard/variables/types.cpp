/* The types of values: their names, tests and conversions. */
#include <ctype.h>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/call.h"
#include "Vorn/api/function.h"
#include "Vorn/api/parse.h"
#include "Vorn/api/print.h"
#include "Vorn/api/properties.h"
#include "Vorn/api/resources.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/object.h"
#include "Vorn/base/operators.h"
#include "Vorn/vm/typed.h"

namespace {

vorn_string* gettype(qval* value)
{
    vorn_string* name = vorn_qval_get_legacy_type(value);
    return name ? name : vorn_string_from_text("unknown type");
}

vorn_string* get_debug_type(qval* value)
{
    switch (value->type) {
    case QVAL_TYPE_NULL: return vorn_known_string(VORN_STR_NULL_LOWERCASE);
    case QVAL_TYPE_FALSE:
    case QVAL_TYPE_TRUE: return vorn_known_string(VORN_STR_BOOL);
    case QVAL_TYPE_LONG: return vorn_known_string(VORN_STR_INT);
    case QVAL_TYPE_DOUBLE: return vorn_known_string(VORN_STR_FLOAT);
    case QVAL_TYPE_STRING: return vorn_known_string(VORN_STR_STRING);
    case QVAL_TYPE_ARRAY: return vorn_known_string(VORN_STR_ARRAY);
    case QVAL_TYPE_OBJECT: {
        vorn_string* name = value->obj->ce->name;
        // A generated suffix follows the zero byte in names of anonymous classes.
        return value->obj->ce->ce_flags & VORN_CLASS_ANONYMOUS ? vorn_string_from_text(name->val) : vorn_string_hold(name);
    }
    case QVAL_TYPE_RESOURCE: {
        const char* type = vorn_rsrc_list_get_rsrc_type(value->res);
        return type ? vorn_strpprintf(0, "resource (%s)", type) : vorn_known_string(VORN_STR_CLOSED_RESOURCE);
    }
    default: return vorn_known_string(VORN_STR_UNKNOWN);
    }
}

bool settype(reference variable, std::string_view type)
{
    struct target {
        std::string_view name;
        void (*convert)(qval* cell);
    };
    static constexpr target targets[] = {
        { "integer", convert_to_long },
        { "int", convert_to_long },
        { "float", convert_to_double },
        { "double", convert_to_double },
        { "string", convert_to_string },
        { "array", convert_to_array },
        { "object", convert_to_object },
        { "bool", convert_to_boolean },
        { "boolean", convert_to_boolean },
        { "null", convert_to_null },
    };
    auto is_called = [type](std::string_view name) { return vorn_binary_strcasecmp(type.data(), type.size(), name.data(), name.size()) == 0; };
    for (const target& row : targets) {
        if (!is_called(row.name)) continue;
        if (!vorn_reference_is_typed(variable.variable)) {
            row.convert(variable.value());
            return true;
        }
        qval converted;
        qval_copy(&converted, variable.value());
        row.convert(&converted);
        vorn_try_assign_typed_ref(variable.variable, &converted);
        return true;
    }
    if (is_called("resource"))
        vorn_value_error("Cannot convert to resource type");
    else
        vorn_argument_value_error(2, "must be a valid type");
    return false;
}

/// The digits behind "0b" when the text has that prefix: a copy with the sign in front and without the prefix.
int64_t read_binary(const vorn_string* text, const char* sign, bool has_sign)
{
    const char* digits = sign + has_sign + 2;
    const size_t length = size_t(text->val + text->len - digits);
    char* copy = static_cast<char*>(_emalloc(length + 2));
    copy[0] = has_sign ? *sign : '+';
    memcpy(copy + 1, digits, length + 1);
    const int64_t number = strtoll(has_sign ? copy : copy + 1, nullptr, 2);
    _efree(copy);
    return number;
}

int64_t intval(qval* value, int64_t base)
{
    if (value->type != QVAL_TYPE_STRING || base == 10) return qval_get_long(value);
    const vorn_string* text = value->str;
    if (base == 0 || base == 2) {
        const char *at = text->val, *end = at + text->len;
        while (isspace(static_cast<unsigned char>(*at))) at++;
        const bool has_sign = *at == '-' || *at == '+';
        if (end - at >= 3 && at[has_sign] == '0' && (at[has_sign + 1] | 0x20) == 'b') return read_binary(text, at, has_sign);
    }
    if (base != int(base)) return 0;
    return strtoll(text->val, nullptr, int(base));
}

double floatval(qval* value) { return qval_get_double(value); }
bool boolval(qval* value) { return qval_is_true(value); }
vorn_string* strval(qval* value) { return qval_get_string(value); }

template <uint8_t... Types> bool is_of_type(qval* value) { return ((value->type == Types) || ...); }
constexpr auto is_bool = is_of_type<QVAL_TYPE_FALSE, QVAL_TYPE_TRUE>;
constexpr auto is_int = is_of_type<QVAL_TYPE_LONG>;
constexpr auto is_float = is_of_type<QVAL_TYPE_DOUBLE>;

bool is_resource(qval* value) { return value->type == QVAL_TYPE_RESOURCE && vorn_rsrc_list_get_rsrc_type(value->res); }
bool is_numeric(qval* value)
{
    if (value->type != QVAL_TYPE_STRING) return value->type == QVAL_TYPE_LONG || value->type == QVAL_TYPE_DOUBLE;
    return vorn_numeric_string(value->str->val, value->str->len, nullptr, nullptr, false, nullptr) != 0;
}
bool is_iterable(qval* value) { return vorn_is_iterable(value); }
bool is_countable(qval* value) { return vorn_is_countable(value); }

bool is_callable(qval* value, bool syntax_only, reference callable_name)
{
    vorn_string* name = nullptr;
    char* error = nullptr;
    const bool result
        = vorn_is_callable_ex(value, nullptr, syntax_only ? VORN_CALLABLE_SYNTAX_ONLY : 0, callable_name ? &name : nullptr, nullptr, &error);
    if (error) _efree(error);
    if (name) callable_name.set(name);
    return result;
}

} // namespace

extern constexpr vorn_function_entry type_functions[] = {
    fn<"gettype(mixed $value): string", gettype>,
    fn<"get_debug_type(mixed $value): string", get_debug_type>,
    fn<"settype(mixed &$var, string $type): bool", settype>,
    fn<"intval(mixed $value, int $base = 10): int", intval>,
    fn<"floatval(mixed $value): float", floatval>,
    fn<"doubleval(mixed $value): float", floatval>,
    fn<"boolval(mixed $value): bool", boolval>,
    fn<"strval(mixed $value): string", strval>,
    fn<"is_null(mixed $value): bool", is_of_type<QVAL_TYPE_NULL>>,
    fn<"is_resource(mixed $value): bool", is_resource>,
    fn<"is_bool(mixed $value): bool", is_bool>,
    fn<"is_int(mixed $value): bool", is_int>,
    fn<"is_integer(mixed $value): bool", is_int>,
    fn<"is_long(mixed $value): bool", is_int>,
    fn<"is_float(mixed $value): bool", is_float>,
    fn<"is_double(mixed $value): bool", is_float>,
    fn<"is_string(mixed $value): bool", is_of_type<QVAL_TYPE_STRING>>,
    fn<"is_array(mixed $value): bool", is_of_type<QVAL_TYPE_ARRAY>>,
    fn<"is_object(mixed $value): bool", is_of_type<QVAL_TYPE_OBJECT>>,
    fn<"is_numeric(mixed $value): bool", is_numeric>,
    fn<"is_scalar(mixed $value): bool", is_of_type<QVAL_TYPE_FALSE, QVAL_TYPE_TRUE, QVAL_TYPE_LONG, QVAL_TYPE_DOUBLE, QVAL_TYPE_STRING>>,
    fn<"is_callable(mixed $value, bool $syntax_only = false, &$callable_name = null): bool", is_callable>,
    fn<"is_iterable(mixed $value): bool", is_iterable>,
    fn<"is_countable(mixed $value): bool", is_countable>,
    {},
};
