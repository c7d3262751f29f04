/* The operators on operands of any type. Plain numbers are handled by the structs of plain_numbers.h; what is here is everything else.

   Every function reads both operands completely, with all the script code that conversions may run, before it writes the result, and
   releases the result's old value after that. */
#include "Vorn/base/operators.h"

#include "Vorn/base/errors.h"
#include "Vorn/base/plain_numbers.h"
#include "Vorn/base/services.h"

namespace {

/// Writes the result. Only a result that is an operand too holds a value to release.
int finish(qval* result, const qval* value, bool in_place)
{
    if (in_place) {
        qval_replace(result, value);
    } else {
        qval_copy_value(result, value);
    }
    return 0;
}
int fail(qval* result, bool in_place)
{
    if (!in_place) qval_set_undef(result);
    return -1;
}
[[gnu::cold]] void refuse(qval* result, bool in_place, const qval* first, const qval* second, const char* symbol)
{
    if (!executor_globals.exception)
        vorn_type_error("Unsupported operand types: %s %s %s", vorn_qval_type_name(first), symbol, vorn_qval_type_name(second));
    fail(result, in_place);
}

/// Objects may do the operation themselves.
bool object_does(uint8_t opcode, const qval* object, qval* result, qval* first, qval* second)
{
    return object->type == QVAL_TYPE_OBJECT && object->obj->handlers->do_operation
        && object->obj->handlers->do_operation(opcode, result, first, second) == 0;
}
bool one_of_them_does(uint8_t opcode, qval* result, qval* first, qval* second)
{
    return object_does(opcode, first, result, first, second) || object_does(opcode, second, result, first, second);
}

/// The number that a string stands for: 0 when it is none, and when a warning about what follows the number threw.
uint8_t operand_number(const vorn_string* string, int64_t* integer, double* number)
{
    bool trailing_data = false;
    uint8_t type = vorn_numeric_string(string->val, string->len, integer, number, true, &trailing_data);
    if (VORN_LIKELY(!trailing_data)) return type;
    vorn_error(E_WARNING, "A non-numeric value encountered");
    return executor_globals.exception ? 0 : type;
}

bool to_number(const qval* operand, qval* result)
{
    switch (operand->type) {
    case QVAL_TYPE_UNDEF:
    case QVAL_TYPE_NULL:
    case QVAL_TYPE_FALSE: qval_set_int(result, 0); return true;
    case QVAL_TYPE_TRUE: qval_set_int(result, 1); return true;
    case QVAL_TYPE_LONG:
    case QVAL_TYPE_DOUBLE: qval_copy_value(result, operand); return true;
    case QVAL_TYPE_STRING: {
        int64_t integer;
        double number;
        uint8_t type = operand_number(operand->str, &integer, &number);
        if (type == QVAL_TYPE_DOUBLE)
            qval_set_double(result, number);
        else
            qval_set_int(result, integer);
        return type != 0;
    }
    case QVAL_TYPE_OBJECT:
        qval_set_undef(result);
        return operand->obj->handlers->cast_object(operand->obj, result, QVAL_TYPE_NUMBER) == 0 && !executor_globals.exception
            && (result->type == QVAL_TYPE_LONG || result->type == QVAL_TYPE_DOUBLE);
    default: return false;
    }
}

bool to_integer(const qval* operand, int64_t* result)
{
    *result = 0;
    switch (operand->type) {
    case QVAL_TYPE_UNDEF:
    case QVAL_TYPE_NULL:
    case QVAL_TYPE_FALSE: return true;
    case QVAL_TYPE_TRUE: *result = 1; return true;
    case QVAL_TYPE_LONG: *result = operand->lval; return true;
    case QVAL_TYPE_DOUBLE: *result = vorn_dval_to_lval(operand->dval); return true;
    case QVAL_TYPE_STRING: {
        double number;
        uint8_t type = operand_number(operand->str, result, &number);
        if (type == QVAL_TYPE_DOUBLE) *result = vorn_dval_to_lval_saturated(number);
        return type != 0;
    }
    case QVAL_TYPE_OBJECT: {
        qval value;
        qval_set_undef(&value);
        if (operand->obj->handlers->cast_object(operand->obj, &value, QVAL_TYPE_LONG) != 0 || executor_globals.exception) return false;
        *result = value.type == QVAL_TYPE_LONG ? value.lval : 1;
        return true;
    }
    default: return false;
    }
}

/// Converts both operands; false after the exception. They are held meanwhile: a warning can run script code, which may take the variables away
/// that they come from.
template <class Number> bool convert(
    qval* result, bool in_place, const qval* first, const qval* second, const char* symbol, bool (*to)(const qval*, Number*), Number* a, Number* b)
{
    qval left, right;
    qval_copy(&left, first);
    qval_copy(&right, second);
    bool converted = to(&left, a) && !executor_globals.exception && to(&right, b) && !executor_globals.exception;
    if (!converted) refuse(result, in_place, &left, &right, symbol);
    qval_release_plain(&left);
    qval_release_plain(&right);
    return converted;
}

// --- +, -, *, /, **

enum class outcome { done, failed, other_types };

template <class Operator> outcome compute(qval* result, const qval* a, const qval* b)
{
    return operators::numbers<Operator>(result, a, b) ? outcome::done : outcome::other_types;
}

bool is_number(const qval* value) { return value->type == QVAL_TYPE_LONG || value->type == QVAL_TYPE_DOUBLE; }
double as_double(const qval* value) { return value->type == QVAL_TYPE_LONG ? static_cast<double>(value->lval) : value->dval; }

struct division {
    static constexpr uint8_t opcode = VORN_DIV;
    static constexpr char symbol[] = "/";
};
template <> outcome compute<division>(qval* result, const qval* a, const qval* b)
{
    if (!is_number(a) || !is_number(b)) return outcome::other_types;
    if (as_double(b) == 0) {
        vorn_throw_error(vorn_ce_division_by_zero_error, "Division by zero");
        return outcome::failed;
    }
    bool integers = a->type == QVAL_TYPE_LONG && b->type == QVAL_TYPE_LONG;
    if (integers && !(b->lval == -1 && a->lval == INT64_MIN) && a->lval % b->lval == 0)
        qval_set_int(result, a->lval / b->lval);
    else
        qval_set_double(result, as_double(a) / as_double(b));
    return outcome::done;
}

struct power {
    static constexpr uint8_t opcode = VORN_POW;
    static constexpr char symbol[] = "**";
};
void integer_power(qval* result, int64_t base, int64_t exponent)
{
    int64_t product = 1;
    if (exponent == 0) return qval_set_int(result, 1);
    if (base == 0) return qval_set_int(result, 0);
    while (exponent >= 1) {
        int64_t next;
        if (exponent % 2) {
            exponent--;
            if (__builtin_mul_overflow(product, base, &next))
                return qval_set_double(
                    result, static_cast<double>(product) * static_cast<double>(base) * pow(static_cast<double>(base), static_cast<double>(exponent)));
            product = next;
        } else {
            exponent /= 2;
            if (__builtin_mul_overflow(base, base, &next))
                return qval_set_double(
                    result, static_cast<double>(product) * pow(static_cast<double>(base) * static_cast<double>(base), static_cast<double>(exponent)));
            base = next;
        }
    }
    qval_set_int(result, product);
}
template <> outcome compute<power>(qval* result, const qval* a, const qval* b)
{
    if (!is_number(a) || !is_number(b)) return outcome::other_types;
    if (a->type == QVAL_TYPE_LONG && b->type == QVAL_TYPE_LONG && b->lval >= 0)
        integer_power(result, a->lval, b->lval);
    else
        qval_set_double(result, pow(as_double(a), as_double(b)));
    return outcome::done;
}

/// The union: keys of the first array keep their values.
int add_arrays(qval* result, const qval* first, const qval* second, bool in_place)
{
    if (in_place && first->arr == second->arr) return 0;
    if (in_place && result == first) {
        vorn_hash_merge(vorn_array_separate(result), second->arr, qval_add_ref, false);
        return 0;
    }
    qval sum;
    qval_set_array(&sum, vorn_array_dup(first->arr));
    vorn_hash_merge(sum.arr, second->arr, qval_add_ref, false);
    return finish(result, &sum, in_place);
}

template <class Operator> [[gnu::noinline]] int slow_number_operator(qval* result, qval* first, qval* second)
{
    bool in_place = result == first;
    first = qval_deref(first);
    second = qval_deref(second);
    qval value, a, b;
    outcome what = compute<Operator>(&value, first, second);
    if (what == outcome::other_types) {
        if constexpr (Operator::opcode == operators::add::opcode)
            if (first->type == QVAL_TYPE_ARRAY && second->type == QVAL_TYPE_ARRAY) return add_arrays(result, first, second, in_place);
        if (one_of_them_does(Operator::opcode, result, first, second)) return 0;
        if (!convert(result, in_place, first, second, Operator::symbol, to_number, &a, &b)) return -1;
        what = compute<Operator>(&value, &a, &b);
    }
    return what == outcome::done ? finish(result, &value, in_place) : fail(result, in_place);
}
template <class Operator> int number_operator(qval* result, qval* first, qval* second)
{
    return operators::numbers<Operator>(result, first, second) ? 0 : slow_number_operator<Operator>(result, first, second);
}

// --- %, <<, >>, |, &, ^

/// Constant folding has nobody to catch an exception.
bool must_be_fatal() { return !executor_globals.current_execute_data || compiler_globals.in_compilation; }

/// For a right side that `Operator::integers` refuses.
template <class Operator> void report_refusal()
{
    const bool divides = Operator::opcode == operators::modulo::opcode;
    const char* message = divides ? "Modulo by zero" : "Bit shift by negative number";
    if (must_be_fatal()) vorn_error_noreturn(E_ERROR, "%s", message);
    vorn_throw_exception_ex(divides ? vorn_ce_division_by_zero_error : vorn_ce_arithmetic_error, 0, "%s", message);
}

template <class Operator> int integer_operator(qval* result, qval* first, qval* second)
{
    bool in_place = result == first;
    first = qval_deref(first);
    second = qval_deref(second);
    if (one_of_them_does(Operator::opcode, result, first, second)) return 0;
    int64_t a, b, integer;
    if (!convert(result, in_place, first, second, Operator::symbol, to_integer, &a, &b)) return -1;
    if (!Operator::integers(a, b, &integer)) {
        report_refusal<Operator>();
        return fail(result, in_place);
    }
    qval value;
    qval_set_int(&value, integer);
    return finish(result, &value, in_place);
}

/// Two strings byte by byte; "or" keeps what the longer one has more, the others stop with the shorter one.
template <class Operator> vorn_string* combine(const vorn_string* a, const vorn_string* b)
{
    auto byte
        = [&](size_t i) { return static_cast<char>(Operator::apply(static_cast<unsigned char>(a->val[i]), static_cast<unsigned char>(b->val[i]))); };
    if (a->len == 1 && b->len == 1) return vorn_one_char_string[static_cast<unsigned char>(byte(0))];
    if (a->len < b->len) std::swap(a, b);
    bool keeps_rest = Operator::opcode == operators::bitwise_or::opcode;
    vorn_string* result = vorn_string_alloc(keeps_rest ? a->len : b->len, false);
    for (size_t i = 0; i < b->len; i++) result->val[i] = byte(i);
    if (keeps_rest) memcpy(result->val + b->len, a->val + b->len, a->len - b->len);
    result->val[result->len] = 0;
    return result;
}
template <class Operator> int bitwise_operator(qval* result, qval* first, qval* second)
{
    if (first->type == QVAL_TYPE_LONG && second->type == QVAL_TYPE_LONG) {
        qval_set_int(result, Operator::apply(first->lval, second->lval));
        return 0;
    }
    qval *a = qval_deref(first), *b = qval_deref(second);
    if (a->type != QVAL_TYPE_STRING || b->type != QVAL_TYPE_STRING) return integer_operator<Operator>(result, first, second);
    qval value;
    qval_set_string(&value, combine<Operator>(a->str, b->str));
    return finish(result, &value, result == first);
}
} // namespace

int add_function(qval* result, qval* first, qval* second) { return number_operator<operators::add>(result, first, second); }
int sub_function(qval* result, qval* first, qval* second) { return number_operator<operators::sub>(result, first, second); }
int mul_function(qval* result, qval* first, qval* second) { return number_operator<operators::mul>(result, first, second); }
int div_function(qval* result, qval* first, qval* second) { return slow_number_operator<division>(result, first, second); }
int pow_function(qval* result, qval* first, qval* second) { return slow_number_operator<power>(result, first, second); }
int mod_function(qval* result, qval* first, qval* second) { return integer_operator<operators::modulo>(result, first, second); }
int shift_left_function(qval* result, qval* first, qval* second) { return integer_operator<operators::shift_left>(result, first, second); }
int shift_right_function(qval* result, qval* first, qval* second) { return integer_operator<operators::shift_right>(result, first, second); }
int bitwise_or_function(qval* result, qval* first, qval* second) { return bitwise_operator<operators::bitwise_or>(result, first, second); }
int bitwise_and_function(qval* result, qval* first, qval* second) { return bitwise_operator<operators::bitwise_and>(result, first, second); }
int bitwise_xor_function(qval* result, qval* first, qval* second) { return bitwise_operator<operators::bitwise_xor>(result, first, second); }

int bitwise_not_function(qval* result, qval* operand)
{
    bool in_place = result == operand;
    operand = qval_deref(operand);
    qval value;
    switch (operand->type) {
    case QVAL_TYPE_LONG: qval_set_int(&value, ~operand->lval); break;
    case QVAL_TYPE_DOUBLE: qval_set_int(&value, ~vorn_dval_to_lval(operand->dval)); break;
    case QVAL_TYPE_STRING: {
        const vorn_string* string = operand->str;
        if (string->len == 1) {
            qval_set_string(&value, vorn_one_char_string[static_cast<unsigned char>(~string->val[0])]);
            break;
        }
        vorn_string* inverted = vorn_string_alloc(string->len, false);
        for (size_t i = 0; i < string->len; i++) inverted->val[i] = static_cast<char>(~string->val[i]);
        inverted->val[string->len] = 0;
        qval_set_new_string(&value, inverted);
        break;
    }
    default:
        if (object_does(VORN_BW_NOT, operand, result, operand, nullptr)) return 0;
        vorn_type_error("Cannot perform bitwise not on %s", vorn_qval_type_name(operand));
        return fail(result, in_place);
    }
    return finish(result, &value, in_place);
}

// --- Concatenation

/// The text of an operand; integers need no string of their own for it.
struct operand_text {
    const char* bytes;
    size_t length;
    vorn_string* string; // null: digits in somebody's buffer
};

namespace {

operand_text text_of(vorn_string* string) { return { string->val, string->len, string }; }

int join(qval* result, bool in_place, operand_text left, operand_text right)
{
    if (VORN_UNLIKELY(left.length > VORN_STRING_MAX_LENGTH - right.length)) {
        vorn_throw_error(nullptr, "String size overflow");
        return fail(result, in_place);
    }
    qval value;
    if (left.length == 0 && right.string)
        qval_set_string(&value, vorn_string_hold(right.string));
    else if (right.length == 0 && left.string)
        qval_set_string(&value, vorn_string_hold(left.string));
    else if (in_place && result->type == QVAL_TYPE_STRING && result->str == left.string && vorn_string_is_unshared(left.string)) {
        result->str = vorn_string_append(left.string, right.bytes, right.length);
        return 0;
    } else
        qval_set_new_string(&value, vorn_string_concat2(left.bytes, left.length, right.bytes, right.length));
    return finish(result, &value, in_place);
}
} // namespace

/// Operands that script code has a part in: converting the first one may take the second one's variable away.
[[gnu::noinline]] static int convert_and_join(qval* result, bool in_place, qval* a, qval* b)
{
    if (one_of_them_does(VORN_CONCAT, result, a, b)) return 0;
    qval second;
    qval_copy(&second, b);
    vorn_string *left = qval_get_string(a), *right = executor_globals.exception ? vorn_empty_string : qval_get_string(&second);
    int status = executor_globals.exception ? fail(result, in_place) : join(result, in_place, text_of(left), text_of(right));
    vorn_string_release(left);
    vorn_string_release(right);
    qval_release_plain(&second);
    return status;
}

int concat_function(qval* result, qval* first, qval* second)
{
    bool in_place = result == first;
    first = qval_deref(first);
    second = qval_deref(second);
    char left_digits[24], right_digits[24];
    auto read = [](const qval* operand, char* digits, operand_text* text) {
        if (operand->type == QVAL_TYPE_STRING) {
            *text = text_of(operand->str);
            return true;
        }
        if (operand->type != QVAL_TYPE_LONG) return false;
        char* start = vorn_print_long_to_buf(digits + 23, operand->lval);
        *text = { start, static_cast<size_t>(digits + 23 - start), nullptr };
        return true;
    };
    operand_text left, right;
    if (VORN_LIKELY(read(first, left_digits, &left)) && VORN_LIKELY(read(second, right_digits, &right))) return join(result, in_place, left, right);
    return convert_and_join(result, in_place, first, second);
}

// --- Increment and decrement

namespace {

/// "Az" to "Ba", "zz" to "aaa", "a9" to "b0": the last letter or digit moves on, with a carry to those before it.
vorn_string* next_word(const vorn_string* word)
{
    vorn_string* next = vorn_string_init(word->val, word->len, false);
    char carried = 0; // what a carry out of the first byte puts before it
    for (size_t i = next->len; i-- > 0;) {
        char& byte = next->val[i];
        char last = byte >= 'a' && byte <= 'z' ? 'z' : byte >= 'A' && byte <= 'Z' ? 'Z' : byte >= '0' && byte <= '9' ? '9' : '\0';
        if (!last) return next;
        if (byte != last) {
            byte++;
            return next;
        }
        byte = last == '9' ? '0' : static_cast<char>(last - 25);
        carried = last == '9' ? '1' : byte;
    }
    vorn_string* longer = vorn_string_concat2(&carried, 1, next->val, next->len);
    vorn_string_release(next);
    return longer;
}

/// The value one step on; `step` is 1 or -1.
int move_by_one(qval* cell, int step)
{
    cell = qval_deref(cell);
    qval value, one;
    qval_set_int(&one, 1);
    auto number = [&](const qval* from) {
        step > 0 ? operators::numbers<operators::add>(&value, from, &one) : operators::numbers<operators::sub>(&value, from, &one);
    };
    switch (cell->type) {
    case QVAL_TYPE_LONG:
    case QVAL_TYPE_DOUBLE: number(cell); break;
    case QVAL_TYPE_UNDEF:
    case QVAL_TYPE_NULL:
        if (step < 0) return 0;
        qval_set_int(&value, 1);
        break;
    case QVAL_TYPE_FALSE:
    case QVAL_TYPE_TRUE: return 0;
    case QVAL_TYPE_STRING: {
        qval read;
        uint8_t type = _is_numeric_string_ex(cell->str->val, cell->str->len, &read.lval, &read.dval, false, nullptr, nullptr);
        if (type) {
            read.type_info = type;
            number(&read);
        } else if (step > 0) {
            qval_set_string(&value, cell->str->len ? next_word(cell->str) : vorn_one_char_string[int('1')]);
        } else if (cell->str->len == 0) {
            qval_set_int(&value, -1);
        } else {
            return 0;
        }
        break;
    }
    default:
        if (object_does(step > 0 ? operators::add::opcode : operators::sub::opcode, cell, cell, cell, &one)) return 0;
        vorn_type_error("Cannot %s %s", step > 0 ? "increment" : "decrement", vorn_qval_type_name(cell));
        return -1;
    }
    return finish(cell, &value, true);
}
} // namespace

int increment_function(qval* cell) { return move_by_one(cell, 1); }
int decrement_function(qval* cell) { return move_by_one(cell, -1); }

// --- Logical operators

int boolean_xor_function(qval* result, qval* first, qval* second)
{
    bool in_place = result == first;
    first = qval_deref(first);
    second = qval_deref(second);
    if (object_does(VORN_BOOL_XOR, first, result, first, second)) return 0;
    bool a = qval_is_true(first);
    if (object_does(VORN_BOOL_XOR, second, result, first, second)) return 0;
    qval value{};
    qval_set_bool(&value, a != qval_is_true(second));
    return finish(result, &value, in_place);
}
int boolean_not_function(qval* result, qval* operand)
{
    bool in_place = result == operand;
    operand = qval_deref(operand);
    if (object_does(VORN_BOOL_NOT, operand, result, operand, nullptr)) return 0;
    qval value{};
    qval_set_bool(&value, !qval_is_true(operand));
    return finish(result, &value, in_place);
}
