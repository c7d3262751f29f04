/* Arguments by a letter specification, for modules written against the C interface. The letters are walked twice: once to count,
   once to convert. */
#include "Vorn/api/parse.h"

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/builders.h"
#include "Vorn/api/call.h"
#include "Vorn/api/classes.h"
#include "Vorn/api/print.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/hash.h"
#include "Vorn/objects/properties.h"
#include "Vorn/vm/variables.h"

namespace {

constexpr char letters[] = "ldnbspSPaAhHoOCfrzLZ";
constexpr char zero_bytes[] = "must not contain any null bytes";

struct parser {
    int flags;
    va_list outputs;

    bool is_quiet() const { return flags & VORN_PARSE_PARAMS_QUIET; }
    template <typename T> T& next() { return *va_arg(outputs, T*); }
};

/// How a conversion failed: a finished text, or the type that was expected.
struct failure {
    char* text = nullptr;
    const char* expected = nullptr;
};

struct conversion {
    parser& state;
    qval* slot; // as passed
    qval* value; // behind a reference
    char letter;
    bool or_null = false, separate = false;
    failure error = {};

    bool refuse(const char* expected)
    {
        error.expected = expected;
        return false;
    }
    bool refuse_type(const char* plain, const char* nullable) { return refuse(or_null ? nullable : plain); }
    bool is_null() const { return or_null && value->type == QVAL_TYPE_NULL; }

    template <typename T, typename Convert> bool scalar(uint8_t tag, T qval::*member, Convert convert, const char* plain, const char* nullable)
    {
        T& out = state.next<T>();
        bool* null_out = or_null ? &state.next<bool>() : nullptr;
        if (null_out) *null_out = is_null();
        if (is_null()) {
            out = T();
            return true;
        }
        if (value->type == tag) {
            out = value->*member;
            return true;
        }
        return convert(value, &out) || refuse_type(plain, nullable);
    }

    bool boolean()
    {
        bool& out = state.next<bool>();
        if (or_null) state.next<bool>() = is_null();
        if (value->type == QVAL_TYPE_TRUE || value->type == QVAL_TYPE_FALSE || is_null()) {
            out = value->type == QVAL_TYPE_TRUE;
            return true;
        }
        return vorn_parse_arg_bool_slow(value, &out) || refuse_type("bool", "?bool");
    }

    bool number()
    {
        qval*& out = state.next<qval*>();
        out = is_null() ? nullptr : value;
        if (!out || value->type == QVAL_TYPE_LONG || value->type == QVAL_TYPE_DOUBLE) return true;
        return vorn_parse_arg_number_slow(value, &out) || refuse_type("int|float", "int|float|null");
    }

    bool string(vorn_string** out, bool is_path)
    {
        const bool was_string = value->type == QVAL_TYPE_STRING;
        if (is_null()) {
            *out = nullptr;
            return true;
        }
        if (was_string)
            *out = value->str;
        else if (!vorn_parse_arg_str_slow(value, out))
            return refuse_type("string", "?string");
        if (is_path && strlen((*out)->val) != (*out)->len) {
            if (!was_string) return refuse_type("string", "?string");
            error.text = _estrndup(zero_bytes, sizeof zero_bytes - 1);
            return false;
        }
        return true;
    }
    bool character_string(bool is_path)
    {
        const char*& out = state.next<const char*>();
        size_t& length = state.next<size_t>();
        vorn_string* text;
        if (!string(&text, is_path)) return false;
        out = text ? text->val : nullptr;
        length = text ? text->len : 0;
        return true;
    }

    bool array(bool allow_object)
    {
        qval*& out = state.next<qval*>();
        if (is_null()) {
            out = nullptr;
            return true;
        }
        if (value->type != QVAL_TYPE_ARRAY && !(allow_object && value->type == QVAL_TYPE_OBJECT)) return refuse_type("array", "?array");
        if (separate && value->type == QVAL_TYPE_ARRAY) vorn_array_separate(value);
        out = value;
        return true;
    }
    bool table(bool allow_object)
    {
        vorn_array*& out = state.next<vorn_array*>();
        if (is_null())
            out = nullptr;
        else if (value->type == QVAL_TYPE_ARRAY)
            out = separate ? vorn_array_separate(value) : value->arr;
        else if (allow_object && value->type == QVAL_TYPE_OBJECT) {
            vorn_object* object = value->obj;
            if (separate) vorn_separate_object_properties(object);
            out = object->handlers->get_properties(object);
        } else
            return refuse_type("array", "?array");
        return true;
    }

    bool object(bool of_class)
    {
        qval*& out = state.next<qval*>();
        vorn_class_entry* ce = of_class ? va_arg(state.outputs, vorn_class_entry*) : nullptr;
        if (is_null()) {
            out = nullptr;
            return true;
        }
        if (value->type == QVAL_TYPE_OBJECT && (!ce || instanceof_function(value->obj->ce, ce))) {
            out = value;
            return true;
        }
        if (!ce) return refuse_type("object", "?object");
        if (!or_null) return refuse(ce->name->val);
        vorn_spprintf(&error.text, 0, "must be of type ?%s, %s given", ce->name->val, vorn_qval_type_name(value));
        return false;
    }

    bool class_name()
    {
        vorn_class_entry*& out = state.next<vorn_class_entry*>();
        vorn_class_entry* base = out;
        out = nullptr;
        if (is_null()) return true;
        if (!try_convert_to_string(value)) return false;
        vorn_class_entry* found = vorn_lookup_class(value->str);
        const char* null_text = or_null ? " or null" : "";
        if (found && (!base || instanceof_function(found, base)))
            out = found;
        else if (base)
            vorn_spprintf(&error.text, 0, "must be a class name derived from %s%s, %s given", base->name->val, null_text, value->str->val);
        else
            vorn_spprintf(&error.text, 0, "must be a valid class name%s, %s given", null_text, value->str->val);
        return out != nullptr;
    }

    bool callback()
    {
        auto& info = state.next<vorn_fcall_info>();
        auto& cache = state.next<vorn_fcall_info_cache>();
        if (is_null()) {
            info.size = 0;
            cache.function_handler = nullptr;
            return true;
        }
        vorn_hold_callable(slot);
        char* reason = nullptr;
        if (vorn_fcall_info_init(value, 0, &info, &cache, nullptr, &reason) == 0) {
            vorn_release_fcall_info_cache(&cache); // a trampoline is resolved anew for each call
            return true;
        }
        if (!reason) return refuse_type("a valid callback", "a valid callback or null");
        vorn_spprintf(&error.text, 0, "must be a valid callback%s, %s", or_null ? " or null" : "", reason);
        _efree(reason);
        return false;
    }

    bool resource()
    {
        qval*& out = state.next<qval*>();
        out = is_null() ? nullptr : value;
        return !out || value->type == QVAL_TYPE_RESOURCE || refuse_type("resource", "resource or null");
    }

    bool anything()
    {
        qval*& out = state.next<qval*>();
        out = or_null && slot->type == QVAL_TYPE_NULL ? nullptr : slot;
        if (separate && slot->type == QVAL_TYPE_ARRAY) vorn_array_separate(slot);
        return true;
    }

    bool run()
    {
        switch (letter) {
        case 'l': return scalar(QVAL_TYPE_LONG, &qval::lval, vorn_parse_arg_long_slow, "int", "?int");
        case 'd': return scalar(QVAL_TYPE_DOUBLE, &qval::dval, vorn_parse_arg_double_slow, "float", "?float");
        case 'n': return number();
        case 'b': return boolean();
        case 's':
        case 'p': return character_string(letter == 'p');
        case 'S':
        case 'P': return string(&state.next<vorn_string*>(), letter == 'P');
        case 'a':
        case 'A': return array(letter == 'A');
        case 'h':
        case 'H': return table(letter == 'H');
        case 'o':
        case 'O': return object(letter == 'O');
        case 'C': return class_name();
        case 'f': return callback();
        case 'r': return resource();
        case 'z': return anything();
        default: return refuse("unknown");
        }
    }
};

/// Converts one argument and moves `spec` past its letter and modifiers.
bool convert(parser& state, uint32_t number, qval* slot, const char*& spec)
{
    conversion step{ state, slot, qval_deref(slot), *spec++ };
    for (;; spec++) {
        if (*spec == '!')
            step.or_null = true;
        else if (*spec == '/')
            step.separate = true;
        else
            break;
    }
    if (step.run()) return true;
    failure& error = step.error;
    if (!executor_globals.exception && !state.is_quiet()) {
        if (!error.text)
            vorn_argument_type_error(number, "must be of type %s, %s given", error.expected, vorn_qval_type_name(slot));
        else if (strcmp(error.text, zero_bytes) == 0)
            vorn_argument_value_error(number, "%s", error.text);
        else
            vorn_argument_type_error(number, "%s", error.text);
    }
    if (error.text) _efree(error.text);
    return false;
}

struct counts {
    uint32_t minimum = 0, maximum = 0; // letters; UINT32_MAX: any number
    uint32_t after_variadic = 0;
    bool has_variadic = false;
};

/// False after throwing.
bool count_letters(const char* spec, counts& result)
{
    bool has_optional = false;
    uint32_t before = 0;
    for (const char* c = spec; *c; c++) {
        if (*c == '|') {
            result.minimum = result.maximum;
            has_optional = true;
        } else if (*c == '*' || *c == '+') {
            if (result.has_variadic) vorn_parse_parameters_spec_error("only one varargs specifier (* or +) is permitted");
            if (executor_globals.current_execute_data->This.type_info & VORN_CALL_HAS_EXTRA_NAMED_PARAMS) {
                vorn_unexpected_extra_named_error();
                return false;
            }
            result.has_variadic = true;
            if (*c == '+') result.maximum++;
            before = result.maximum;
        } else if (strchr(letters, *c))
            result.maximum++;
        else if (*c != '!' && *c != '/')
            vorn_parse_parameters_spec_error("bad type specifier while parsing parameters");
    }
    if (!has_optional) result.minimum = result.maximum;
    if (result.has_variadic) {
        result.after_variadic = result.maximum - before;
        result.maximum = UINT32_MAX;
    }
    return true;
}

/// The letters from `spec` on get no argument. Their outputs keep what the caller put in; a run of values is empty.
void skip_outputs(parser& state, const char* spec)
{
    const auto skip = [&](int count) {
        while (count--) va_arg(state.outputs, void*);
    };
    for (char letter = 0; *spec; spec++) {
        switch (*spec) {
        case '|':
        case '/': break;
        case '!':
            if (strchr("ldb", letter)) skip(1);
            break;
        case '*':
        case '+':
            state.next<qval*>() = nullptr;
            state.next<uint32_t>() = 0;
            return;
        default: letter = *spec; skip(strchr("spfO", letter) ? 2 : 1);
        }
    }
}

int parse(parser& state, uint32_t num_args, const char* spec)
{
    counts expected;
    if (!count_letters(spec, expected)) return -1;
    if (num_args < expected.minimum || num_args > expected.maximum) {
        if (!state.is_quiet()) vorn_wrong_parameters_count_error(expected.minimum, expected.maximum);
        return -1;
    }
    vorn_execute_data* frame = executor_globals.current_execute_data;
    if (num_args > vorn_frame_num_args(frame)) vorn_parse_parameters_spec_error("could not obtain parameters for parsing");

    qval** run_start = nullptr;
    uint32_t* run_count = nullptr;
    for (uint32_t i = 0; i < num_args;) {
        if (*spec == '|') spec++;
        if (*spec == '*' || *spec == '+') {
            run_start = &state.next<qval*>();
            run_count = &state.next<uint32_t>();
            spec++;
            const uint32_t left = num_args - i, run = left > expected.after_variadic ? left - expected.after_variadic : 0;
            *run_start = run ? vorn_frame_variable(frame, i) : nullptr;
            *run_count = run;
            i += run;
            continue;
        }
        if (!convert(state, i + 1, vorn_frame_variable(frame, i), spec)) {
            if (run_start) *run_start = nullptr;
            return -1;
        }
        i++;
    }
    if (expected.has_variadic && !run_start) skip_outputs(state, spec);
    return 0;
}

/// Reads the object of a method; false after an error.
bool take_object(parser& state, qval* this_value, const char*& spec)
{
    const char* name = get_active_function_name();
    qval*& object = state.next<qval*>();
    vorn_class_entry* ce = va_arg(state.outputs, vorn_class_entry*);
    object = this_value;
    spec++;
    if (!ce || instanceof_function(this_value->obj->ce, ce)) return true;
    if (!state.is_quiet())
        vorn_error_noreturn(E_CORE_ERROR, "%s::%s() must be derived from %s::%s()", this_value->obj->ce->name->val, name, ce->name->val, name);
    return false;
}

} // namespace

int vorn_parse_parameters_ex(int flags, uint32_t num_args, const char* spec, ...)
{
    parser state = { flags, {} };
    va_start(state.outputs, spec);
    int result = parse(state, num_args, spec);
    va_end(state.outputs);
    return result;
}

int vorn_parse_parameters(uint32_t num_args, const char* spec, ...)
{
    parser state = { 0, {} };
    va_start(state.outputs, spec);
    int result = parse(state, num_args, spec);
    va_end(state.outputs);
    return result;
}

int vorn_parse_method_parameters(uint32_t num_args, qval* this_value, const char* spec, ...)
{
    parser state = { 0, {} };
    va_start(state.outputs, spec);
    const vorn_execute_data* frame = executor_globals.current_execute_data;
    const bool as_method = frame->func->common.scope && this_value && this_value->type == QVAL_TYPE_OBJECT;
    int result = as_method && !take_object(state, this_value, spec) ? -1 : parse(state, num_args, spec);
    va_end(state.outputs);
    return result;
}

int vorn_parse_method_parameters_ex(int flags, uint32_t num_args, qval* this_value, const char* spec, ...)
{
    parser state = { flags, {} };
    va_start(state.outputs, spec);
    int result = this_value && !take_object(state, this_value, spec) ? -1 : parse(state, num_args, spec);
    va_end(state.outputs);
    return result;
}

int vorn_parse_parameter(int flags, uint32_t number, qval* argument, const char* spec, ...)
{
    parser state = { flags, {} };
    va_start(state.outputs, spec);
    bool converted = convert(state, number, argument, spec);
    va_end(state.outputs);
    return converted ? 0 : -1;
}

int _vorn_get_parameters_array_ex(uint32_t count, qval* arguments)
{
    vorn_execute_data* frame = executor_globals.current_execute_data;
    if (count > vorn_frame_num_args(frame)) return -1;
    for (uint32_t i = 0; i < count; i++) qval_copy_value(&arguments[i], vorn_frame_variable(frame, i));
    return 0;
}

int vorn_copy_parameters_array(uint32_t count, qval* array)
{
    vorn_execute_data* frame = executor_globals.current_execute_data;
    if (count > vorn_frame_num_args(frame)) return -1;
    for (uint32_t i = 0; i < count; i++) {
        qval value;
        qval_copy(&value, vorn_frame_variable(frame, i));
        vorn_hash_next_index_insert(array->arr, &value);
    }
    return 0;
}
