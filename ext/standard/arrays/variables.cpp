/* extract() and compact(): from array elements to the caller's variables and back.

   The variables are those of the function that calls, as a table. A compiled variable without a value stands there as an INDIRECT cell that leads
   to an undefined one. Trap: releasing a variable's old value can run a destructor, which may change any table. */
#include "Vorn/vm/variables.h"
#include "Vorn/api/argument_errors.h"
#include "Vorn/api/classes.h"
#include "Vorn/api/function.h"
#include "Vorn/api/parse.h"
#include "Vorn/base/characters.h"
#include "Vorn/base/nesting.h"
#include "Vorn/vm/typed.h"
#include "ext/standard/arrays/arrays.h"
#include "ext/standard/arrays/elements.h"
#include "main/errors.h"

namespace {

bool is_variable_name(const vorn_string* name)
{
    for (size_t i = 0; i < name->len; i++) {
        const unsigned char c = name->val[i];
        if (!(ascii::is_letter(c) || c == '_' || c >= 0x80 || (i > 0 && ascii::is_digit(c)))) return false;
    }
    return name->len > 0;
}
bool is_this(const vorn_string* name) { return vorn_string_equals_literal(name, "this"); }

// --- extract

enum class state { absent, without_value, set };
enum class name_choice { none, own, prefixed };

state state_of(const vorn_array* variables, vorn_string* name)
{
    const qval* variable = vorn_hash_find(variables, name);
    if (!variable) return state::absent;
    return qval_follow_indirect(const_cast<qval*>(variable))->type == QVAL_TYPE_UNDEF ? state::without_value : state::set;
}

/// Which variable an element goes to. `key` is null for an integer key.
name_choice choose_name(int64_t mode, const vorn_array* variables, vorn_string* key)
{
    using enum name_choice;
    const state present = key ? state_of(variables, key) : state::absent;
    const bool is_valid = key && is_variable_name(key);
    switch (mode) {
    case EXTR_SKIP: return is_valid && !is_this(key) && present != state::set ? own : none;
    case EXTR_PREFIX_SAME:
        if (!key || !key->len) return none;
        if (present != state::absent) return present == state::set ? prefixed : own;
        return !is_valid ? none : is_this(key) ? prefixed : own;
    case EXTR_PREFIX_ALL: return key && !key->len ? none : prefixed;
    case EXTR_PREFIX_INVALID: return is_valid && !is_this(key) ? own : prefixed;
    case EXTR_PREFIX_IF_EXISTS: return present == state::absent ? none : present == state::set ? prefixed : own;
    case EXTR_IF_EXISTS: return is_valid && present == state::set ? own : none;
    default: return is_valid ? own : none;
    }
}

struct extraction {
    vorn_array* variables;
    vorn_array* replaced; // old values that go when the walk is over; null when variables are set by value
    int64_t count;

    /// False after throwing.
    bool set(vorn_string* name, qval* element);
    void bind(vorn_string* name, qval* element);
};

void extraction::bind(vorn_string* name, qval* element)
{
    qval reference;
    qval_set_reference(&reference, make_reference(element));
    qval_hold(&reference);
    if (qval* variable = vorn_hash_find(variables, name)) {
        variable = qval_follow_indirect(variable);
        qval old = *variable;
        qval_copy_value(variable, &reference);
        if (qval_is_counted(&old)) vorn_hash_next_index_insert(replaced, &old);
    } else
        vorn_hash_add_new(variables, name, &reference);
}

bool extraction::set(vorn_string* name, qval* element)
{
    if (is_this(name)) {
        vorn_throw_error(nullptr, "Cannot re-assign $this");
        return false;
    }
    if (vorn_string_equals_literal(name, "GLOBALS") && state_of(variables, name) != state::absent) return true;
    count++;
    if (replaced) {
        bind(name, element);
        return true;
    }
    qval value;
    qval_copy_deref(&value, element);
    if (qval* variable = vorn_hash_find(variables, name))
        assign(qval_follow_indirect(variable), &value, false);
    else
        vorn_hash_add_new(variables, name, &value);
    return !executor_globals.exception;
}

bool set_prefixed(extraction& target, const qval* prefix, uint64_t h, const vorn_string* key, qval* element)
{
    qval name;
    if (key)
        qel_prefix_varname(&name, prefix, key->val, key->len, true);
    else {
        char digits[21], *end = digits + sizeof digits - 1, *start = vorn_print_long_to_buf(end, int64_t(h));
        qel_prefix_varname(&name, prefix, start, size_t(end - start), true);
    }
    const bool done = !is_variable_name(name.str) || target.set(name.str, element);
    qval_release(&name);
    return done;
}

int64_t extract(vorn_execute_data* frame, unchecked subject, std::optional<int64_t> flags, vorn_string* prefix)
{
    qval* argument = qval_deref(subject.value);
    const int64_t mode = flags.value_or(EXTR_OVERWRITE) & 0xFF;
    if (argument->type != QVAL_TYPE_ARRAY)
        vorn_argument_type_error(1, "must be of type array, %s given", vorn_qval_type_name(argument));
    else if (mode > EXTR_IF_EXISTS)
        vorn_argument_value_error(2, "must be a valid extract type");
    else if (mode >= EXTR_PREFIX_SAME && mode <= EXTR_PREFIX_IF_EXISTS && vorn_frame_num_args(frame) < 3)
        vorn_argument_value_error(3, "is required when using this extract type");
    else if (prefix->len && !is_variable_name(prefix))
        vorn_argument_value_error(3, "must be a valid identifier");
    else
        vorn_refuse_dynamic_call(frame, "extract()");
    if (executor_globals.exception) return 0;

    // References are made in the array itself. Otherwise it is held, because it may lie in a variable that is being set.
    const bool by_reference = flags.value_or(0) & EXTR_REFS;
    vorn_array* array = by_reference ? vorn_array_separate(argument) : argument->arr;
    vorn_array_hold(array);
    extraction target = { vorn_rebuild_symbol_table(), by_reference ? vorn_new_array(0) : nullptr, 0 };
    qval prefix_value;
    qval_set_string(&prefix_value, prefix);
    {
        const still_array walked(array);
        for (auto [h, key, value] : followed_elements(walked)) {
            if (by_reference && walked.copy) value = key ? vorn_hash_find_ind(array, key) : vorn_hash_index_find(array, h);
            const name_choice choice = value ? choose_name(mode, target.variables, key) : name_choice::none;
            if (choice == name_choice::none) continue;
            if (!(choice == name_choice::own ? target.set(key, value) : set_prefixed(target, &prefix_value, h, key, value))) break;
        }
    }
    vorn_array_release(array);
    if (by_reference) vorn_array_release(target.replaced);
    return target.count;
}

// --- compact

/// The arrays of names that are being read, innermost first.
struct names_path {
    const vorn_array* names;
    const names_path* outer;
};

/// A name, or an array of names and arrays; everything else is ignored. False after throwing.
bool array_compact_var(vorn_array* variables, vorn_array* result, qval* name, const names_path* outer)
{
    const bool may_lead_back = name->type == QVAL_TYPE_REFERENCE;
    name = qval_deref(name);
    if (name->type == QVAL_TYPE_ARRAY) {
        vorn_check_nesting();
        const names_path path = { name->arr, outer };
        while (outer && may_lead_back && outer->names != name->arr) outer = outer->outer;
        if (outer && may_lead_back) {
            vorn_throw_error(nullptr, "Recursion detected");
            return false;
        }
        vorn_array* names = vorn_array_hold(name->arr); // only a reference may have it, and warnings run script code
        bool complete = true;
        for (auto [h, key, element] : followed_elements(names))
            if (!(complete = array_compact_var(variables, result, element, &path))) break;
        vorn_array_release(names);
        return complete;
    }
    if (name->type == QVAL_TYPE_STRING) {
        qval value;
        vorn_object* object;
        if (const qval* variable = vorn_hash_find_ind(variables, name->str))
            qval_copy_deref(&value, variable);
        else if (is_this(name->str) && (object = vorn_get_this_object(executor_globals.current_execute_data))) {
            qval_set_object(&value, object);
            qval_hold(&value);
        } else {
            qel_error_docref(nullptr, E_WARNING, "Undefined variable $%s", name->str->val);
            return !executor_globals.exception;
        }
        vorn_symtable_update(result, name->str, &value);
    }
    return true;
}

vorn_array* compact(vorn_execute_data* frame, qval* first, std::span<qval> rest)
{
    if (vorn_refuse_dynamic_call(frame, "compact()")) return nullptr;
    vorn_array* variables = vorn_rebuild_symbol_table();
    vorn_array* result = vorn_new_array(first->type == QVAL_TYPE_ARRAY ? first->arr->element_count : uint32_t(rest.size()) + 1);
    bool complete = array_compact_var(variables, result, first, nullptr);
    for (size_t i = 0; complete && i < rest.size(); i++) complete = array_compact_var(variables, result, &rest[i], nullptr);
    return result;
}

} // namespace

int qel_prefix_varname(qval* result, const qval* prefix, const char* name, size_t name_length, bool add_underscore)
{
    const vorn_string* front = prefix->str;
    vorn_string* text = vorn_string_alloc(front->len + add_underscore + name_length, false);
    char* end = static_cast<char*>(mempcpy(text->val, front->val, front->len));
    if (add_underscore) *end++ = '_';
    *static_cast<char*>(mempcpy(end, name, name_length)) = 0;
    qval_set_new_string(result, text);
    return 0;
}

extern constexpr vorn_function_entry variable_table_functions[] = {
    fn<"extract(array &?$array, int $flags = EXTR_OVERWRITE, string $prefix = \"\"): int", extract>,
    fn<"compact($var_name, ...$var_names): array", compact>,
    {},
};
