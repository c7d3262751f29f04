/* Values read as, and turned into, values of another type.

   Objects answer through their cast handler. A conversion in place takes the old value out of the cell, fills the cell, and releases the
   old value last. */
#include "Vorn/base/convert.h"

#include <locale.h>
#include <stdlib.h>

#include "Vorn/base/decimal.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/services.h"

namespace {

/// The object as a value of the target type; false after a warning, or when the handler gave something else.
bool cast(vorn_object* object, int target, qval* result)
{
    // The handler signals success with 0. A true result says no more than that, so callers still
    // check the type of what they got.
    qval_set_undef(result);
    if (object->handlers->cast_object(object, result, target) == 0) return true;
    vorn_error(E_WARNING, "Object of class %s could not be converted to %s", object->ce->name->val, vorn_get_type_by_const(target));
    // Callers that ignore the return value, such as convert_to_boolean, can rely on an undefined
    // result after a failure.
    qval_set_undef(result);
    return false;
}

// Bounds the digits so that the stack buffer in print_double suffices, whatever the precision
// setting says; the 32 extra bytes leave room for sign, point and exponent.
constexpr int longest_precision = 500;

vorn_string* print_double(double number, char point)
{
    char buffer[longest_precision + 32];
    int64_t precision = executor_globals.precision;
    if (precision > longest_precision) precision = longest_precision;
    // A precision of 0 is raised to one digit, while negative ones pass through unchanged.
    char* end = vorn_print_double(number, precision == 0 ? 1 : static_cast<int>(precision), point, 'E', buffer);
    return vorn_string_init(buffer, static_cast<size_t>(end - buffer), false);
}

vorn_string* object_to_string(qval* value)
{
    qval result;
    qval_set_undef(&result);
    vorn_object* object = value->obj;
    // The handler's string goes to the caller along with its reference, so nothing is released
    // here.
    if (object->handlers->cast_object(object, &result, QVAL_TYPE_STRING) == 0) return result.str;
    // Unlike cast, a failure throws instead of warning. An exception already raised by the handler
    // is kept rather than covered by a second one.
    if (!executor_globals.exception) vorn_throw_error(nullptr, "Object of class %s could not be converted to string", object->ce->name->val);
    return nullptr;
}

vorn_string* resource_to_string(const vorn_resource* resource)
{
    // The prefix takes 13 bytes and a 64-bit number at most 20, so 34 with the NUL fit into 40.
    char buffer[40] = "Resource id #", digits[24];
    const char* text = vorn_print_long_to_buf(digits + sizeof digits - 1, resource->handle);
    return vorn_string_from_text(strcat(buffer, text));
}

/// Null when an object has none; the exception is pending then.
vorn_string* to_string(qval* value)
{
    value = qval_deref(value);
    switch (value->type) {
    case QVAL_TYPE_TRUE: return vorn_one_char_string[int('1')];
    case QVAL_TYPE_LONG: return vorn_long_to_str(value->lval);
    case QVAL_TYPE_DOUBLE: return vorn_double_to_str(value->dval);
    // Held once more, so that the caller can release the result in the same way as a newly made
    // string.
    case QVAL_TYPE_STRING: return vorn_string_hold(value->str);
    // The warning can run script code that drops the array, so value is not touched after it.
    case QVAL_TYPE_ARRAY: vorn_error(E_WARNING, "Array to string conversion"); return vorn_known_string(VORN_STR_ARRAY_CAPITALIZED);
    case QVAL_TYPE_OBJECT: return object_to_string(value);
    case QVAL_TYPE_RESOURCE: return resource_to_string(value->res);
    default: return vorn_empty_string;
    }
}
} // namespace

// --- Reading

int64_t qval_get_long_func(qval* value)
{
    value = qval_deref(value);
    switch (value->type) {
    case QVAL_TYPE_TRUE: return 1;
    case QVAL_TYPE_LONG: return value->lval;
    // Floats out of range wrap modulo 2^64, while numeric strings below saturate: a float 1e30
    // wraps, but a string read as that number gives INT64_MAX.
    case QVAL_TYPE_DOUBLE: return vorn_dval_to_lval(value->dval);
    case QVAL_TYPE_STRING: {
        int64_t integer;
        double number;
        // With errors allowed a numeric prefix counts, so "12abc" reads as 12; text without one
        // gives 0.
        switch (vorn_numeric_string(value->str->val, value->str->len, &integer, &number, true, nullptr)) {
        case QVAL_TYPE_LONG: return integer;
        case QVAL_TYPE_DOUBLE: return vorn_dval_to_lval_saturated(number);
        default: return 0;
        }
    }
    case QVAL_TYPE_ARRAY: return vorn_array_count(value->arr) ? 1 : 0;
    case QVAL_TYPE_OBJECT: {
        qval result;
        // An object that cannot be cast counts as 1, after the warning from cast. The type check
        // also covers a handler that reports success but delivers another type.
        return cast(value->obj, QVAL_TYPE_LONG, &result) && result.type == QVAL_TYPE_LONG ? result.lval : 1;
    }
    case QVAL_TYPE_RESOURCE: return value->res->handle;
    // Undefined, null and false end up here.
    default: return 0;
    }
}

double qval_get_double_func(qval* value)
{
    value = qval_deref(value);
    switch (value->type) {
    case QVAL_TYPE_TRUE: return 1;
    case QVAL_TYPE_LONG: return static_cast<double>(value->lval);
    case QVAL_TYPE_DOUBLE: return value->dval;
    case QVAL_TYPE_STRING: return vorn_strtod(value->str->val, nullptr);
    case QVAL_TYPE_ARRAY: return vorn_array_count(value->arr) ? 1 : 0;
    case QVAL_TYPE_OBJECT: {
        qval result;
        // As for integers, an object without a usable float reads as 1.
        return cast(value->obj, QVAL_TYPE_DOUBLE, &result) && result.type == QVAL_TYPE_DOUBLE ? result.dval : 1;
    }
    case QVAL_TYPE_RESOURCE: return value->res->handle;
    default: return 0;
    }
}

vorn_string* qval_get_string_func(qval* value)
{
    vorn_string* string = to_string(value);
    // The result is never null, so a failed object conversion shows only in the pending exception.
    // Callers that must notice it use qval_try_get_string_func.
    return string ? string : vorn_empty_string;
}

vorn_string* qval_try_get_string_func(qval* value)
{
    const bool warns = qval_deref(value)->type == QVAL_TYPE_ARRAY; // the error handler may throw, and drop the value
    vorn_string* string = to_string(value);
    // Objects already give null on failure. An array still yields its text when the error handler
    // throws, so that case has to be turned into null here.
    return VORN_UNLIKELY(warns) && executor_globals.exception ? nullptr : string;
}

int vorn_is_true(qval* value)
{
    value = qval_deref(value);
    switch (value->type) {
    case QVAL_TYPE_TRUE: return 1;
    case QVAL_TYPE_LONG: return value->lval != 0;
    case QVAL_TYPE_DOUBLE: return value->dval != 0;
    // Only the empty string and "0" are false; "00", "0.0" and a single blank are true.
    case QVAL_TYPE_STRING: return value->str->len > 1 || (value->str->len == 1 && value->str->val[0] != '0');
    case QVAL_TYPE_ARRAY: return vorn_array_count(value->arr) != 0;
    // With the standard handler an object is true without any call. Only other handlers are asked.
    case QVAL_TYPE_OBJECT: return value->obj->handlers->cast_object == vorn_std_cast_object_tostring || vorn_object_is_true(value);
    case QVAL_TYPE_RESOURCE: return value->res->handle != 0;
    default: return 0;
    }
}

// Expects the object itself, since no reference is followed. A failed cast raises a recoverable
// error and counts as false.
int vorn_object_is_true(qval* value)
{
    qval result;
    qval_set_undef(&result);
    vorn_object* object = value->obj;
    if (object->handlers->cast_object(object, &result, QVAL_TYPE_BOOL) == 0) return result.type == QVAL_TYPE_TRUE;
    vorn_error(E_RECOVERABLE_ERROR, "Object of class %s could not be converted to bool", object->ce->name->val);
    return 0;
}

int64_t vorn_dval_to_lval_slow(double number)
{
    constexpr double two_64 = 18446744073709551616.0;
    // The remainder keeps the sign of number, and converting a negative double to unsigned would
    // be undefined, so 2^64 is added first. For -(2^64 + 4096) the remainder is -4096, which
    // becomes 2^64 - 4096 and, read as signed, -4096 again. The argument must be finite;
    // vorn_dval_to_lval sees to that.
    number = fmod(number, two_64);
    return static_cast<int64_t>(static_cast<uint64_t>(number < 0 ? number + two_64 : number));
}

// --- Numbers as text

/// "00" to "99"
struct digit_pairs {
    char text[200]{};
    // Being consteval, it fills the table at compile time, so printing a number costs no setup.
    consteval digit_pairs()
    {
        // The pair for n sits at 2n. For 47, index 94 gives 94 / 20 = 4 and index 95 gives 95 / 2
        // % 10 = 7.
        for (int i = 0; i < 200; i++) text[i] = static_cast<char>('0' + (i % 2 ? i / 2 % 10 : i / 20));
    }
};

namespace {

constexpr digit_pairs pairs;
}

char* vorn_print_ulong_to_buf(char* end, uint64_t number)
{
    *end = 0;
    // Takes two digits a round from the right: 12345 writes "45", then "23", and leaves 1 for the
    // single-digit case below. Zero skips the loop and still prints one digit.
    for (; number >= 100; number /= 100) memcpy(end -= 2, pairs.text + 2 * (number % 100), 2);
    if (number >= 10) return static_cast<char*>(memcpy(end - 2, pairs.text + 2 * number, 2));
    *--end = static_cast<char>('0' + number);
    return end;
}
char* vorn_print_long_to_buf(char* end, int64_t number)
{
    // Negating as unsigned keeps INT64_MIN well defined: it becomes 2^63, which int64_t could not
    // hold.
    char* text = vorn_print_ulong_to_buf(end, number < 0 ? 0 - static_cast<uint64_t>(number) : static_cast<uint64_t>(number));
    if (number < 0) *--text = '-';
    return text;
}
vorn_string* vorn_long_to_str(int64_t number)
{
    // As unsigned, negative numbers become huge, so one comparison selects 0 to 9 and these share
    // the ready one-character strings.
    if (static_cast<uint64_t>(number) <= 9) return vorn_one_char_string['0' + number];
    char buffer[24], *end = buffer + sizeof buffer - 1, *text = vorn_print_long_to_buf(end, number);
    return vorn_string_init(text, static_cast<size_t>(end - text), false);
}
vorn_string* vorn_double_to_str(double number) { return print_double(number, '.'); }
// The cell must already hold a float, as dval is read without a check. The text is complete before
// the cell is overwritten.
void vorn_locale_sprintf_double(qval* cell) { qval_set_new_string(cell, print_double(cell->dval, *localeconv()->decimal_point)); }

// --- In place

void convert_to_null(qval* cell)
{
    qval null{};
    qval_set_null(&null);
    // No unwrapping here: a reference is itself replaced, so its other holders keep their value.
    qval_replace(cell, &null);
}

void convert_to_boolean(qval* cell)
{
    unwrap_reference(cell);
    if (cell->type == QVAL_TYPE_FALSE || cell->type == QVAL_TYPE_TRUE) return;
    qval result;
    if (cell->type == QVAL_TYPE_OBJECT) {
        cast(cell->obj, QVAL_TYPE_BOOL, &result);
        // Anything but false becomes true, including the undefined result of a failed cast.
        if (result.type != QVAL_TYPE_FALSE) qval_set_bool(&result, true);
    } else {
        qval_set_bool(&result, vorn_is_true(cell) != 0);
    }
    qval_replace(cell, &result);
}

void convert_to_long(qval* cell)
{
    if (cell->type != QVAL_TYPE_LONG) convert_to_long_base(cell, 10);
}
void convert_to_long_base(qval* cell, int base)
{
    unwrap_reference(cell);
    // Checked again because the cell may have been a reference to an integer.
    if (cell->type == QVAL_TYPE_LONG) return;
    qval result;
    // Only strings in another base go through strtoll, so "1f" with base 16 gives 31. Everything
    // else follows the rules of qval_get_long_func.
    qval_set_int(&result, cell->type == QVAL_TYPE_STRING && base != 10 ? strtoll(cell->str->val, nullptr, base) : qval_get_long_func(cell));
    qval_replace(cell, &result);
}

void convert_to_double(qval* cell)
{
    unwrap_reference(cell);
    if (cell->type == QVAL_TYPE_DOUBLE) return;
    qval result;
    qval_set_double(&result, qval_get_double_func(cell));
    qval_replace(cell, &result);
}

void _convert_to_string(qval* cell)
{
    unwrap_reference(cell);
    if (cell->type == QVAL_TYPE_STRING) return;
    qval result;
    // The string's reference moves into the cell. If an object cannot be converted, the cell still
    // becomes a string and the exception stays pending.
    qval_set_string(&result, qval_get_string_func(cell));
    qval_replace(cell, &result);
}

bool _try_convert_to_string(qval* cell)
{
    qval result;
    // The cell is read through a possible reference but not unwrapped, so a failure leaves even
    // the reference in place.
    vorn_string* string = qval_try_get_string_func(cell);
    if (!string) return false;
    qval_set_string(&result, string);
    qval_replace(cell, &result);
    return true;
}

void convert_scalar_to_number(qval* cell)
{
    unwrap_reference(cell);
    qval result;
    switch (cell->type) {
    case QVAL_TYPE_LONG:
    case QVAL_TYPE_DOUBLE:
    // Arrays are left as they are, so callers have to deal with them on their own.
    case QVAL_TYPE_ARRAY: return;
    case QVAL_TYPE_STRING: {
        // Starts at 0 for text that holds no number, which thus becomes the integer 0.
        int64_t integer = 0;
        double number;
        if (vorn_numeric_string(cell->str->val, cell->str->len, &integer, &number, true, nullptr) == QVAL_TYPE_DOUBLE)
            qval_set_double(&result, number);
        else
            qval_set_int(&result, integer);
        break;
    }
    case QVAL_TYPE_OBJECT:
        cast(cell->obj, QVAL_TYPE_NUMBER, &result);
        // A failed cast left result undefined, so the object becomes 1 here as well.
        if (result.type != QVAL_TYPE_LONG && result.type != QVAL_TYPE_DOUBLE) qval_set_int(&result, 1);
        break;
    default: qval_set_int(&result, qval_get_long_func(cell));
    }
    qval_replace(cell, &result);
}

namespace {

/// One element, or one property "scalar", that takes over the cell's value.
vorn_array* wrap(qval* cell, vorn_string* name)
{
    vorn_array* array = vorn_new_array(1);
    if (name)
        vorn_hash_add_new(array, name, cell);
    else
        vorn_hash_index_add_new(array, 0, cell);
    return array;
}

vorn_array* object_to_array(qval* cell)
{
    vorn_object* object = cell->obj;
    vorn_array* properties = vorn_get_properties_for(cell, VORN_PROPERTIES_FOR_ARRAY_CAST);
    // An object without a property table turns into an empty array.
    if (!properties) return vorn_new_array(0);
    bool always_copy
        = object->ce->default_properties_count || object->handlers != &std_object_handlers || properties->header.type_info & VORN_PROTECTED;
    vorn_array* array = vorn_proptable_to_symtable(properties, always_copy);
    // Drops the reference that came with the table, only after the conversion has read it.
    vorn_array_release(properties);
    return array;
}
} // namespace

void convert_to_array(qval* cell)
{
    unwrap_reference(cell);
    switch (cell->type) {
    case QVAL_TYPE_ARRAY: return;
    case QVAL_TYPE_UNDEF:
    case QVAL_TYPE_NULL: qval_set_array(cell, vorn_new_array(0)); return;
    case QVAL_TYPE_OBJECT:
        // A closure is not taken apart: it leaves the switch and becomes the single element of a
        // new array, as a scalar does.
        if (cell->obj->ce != vorn_ce_closure) {
            qval array;
            qval_set_array(&array, object_to_array(cell));
            qval_replace(cell, &array);
            return;
        }
        break;
    }
    // The array now owns the old value, so the cell is overwritten without a release; qval_replace
    // would drop a reference that the element still needs.
    qval_set_array(cell, wrap(cell, nullptr));
}

void convert_to_object(qval* cell)
{
    unwrap_reference(cell);
    if (cell->type == QVAL_TYPE_OBJECT) return;
    vorn_array* properties = nullptr;
    qval old;
    // Keeps the old value reachable, since object_init overwrites the cell. An array is released
    // only at the end, when the properties have been taken from it.
    qval_copy_value(&old, cell);
    if (cell->type == QVAL_TYPE_ARRAY) {
        properties = vorn_symtable_to_proptable(cell->arr);
        // An immutable table is shared and must not be written to, so the object gets its own
        // copy.
        if (vorn_array_is_immutable(properties)) properties = vorn_array_dup(properties);
    } else if (cell->type > QVAL_TYPE_NULL) {
        properties = wrap(cell, vorn_known_string(VORN_STR_SCALAR));
        // The "scalar" property has taken the value over, and the release at the end must not drop
        // it.
        qval_set_undef(&old);
    }
    object_init(cell);
    if (properties) cell->obj->properties = properties;
    qval_release(&old);
}

const char* vorn_get_type_by_const(int type)
{
    switch (type) {
    case QVAL_TYPE_NULL: return "null";
    case QVAL_TYPE_FALSE:
    case QVAL_TYPE_TRUE:
    case QVAL_TYPE_BOOL: return "bool";
    case QVAL_TYPE_LONG: return "int";
    case QVAL_TYPE_DOUBLE: return "float";
    case QVAL_TYPE_STRING: return "string";
    case QVAL_TYPE_ARRAY: return "array";
    case QVAL_TYPE_OBJECT: return "object";
    case QVAL_TYPE_RESOURCE: return "resource";
    case 12: return "callable";
    case 13: return "iterable";
    case 14: return "void";
    case 16: return "mixed";
    // QVAL_TYPE_NUMBER has no case of its own and gets its name here, as does every other tag not
    // listed.
    default: return "number";
    }
}

const char* vorn_qval_type_name(const qval* value)
{
    if (value->type == QVAL_TYPE_REFERENCE) value = &value->ref->val;
    // Without this line an undefined value would fall to the default and be called "number".
    if (value->type == QVAL_TYPE_UNDEF) return "null";
    // For objects the text belongs to the class's name, so the caller must not free it or keep it
    // longer than the class.
    if (value->type == QVAL_TYPE_OBJECT) return value->obj->ce->name->val;
    return vorn_get_type_by_const(value->type);
}
