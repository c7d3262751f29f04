/* The slow half of typed built-ins: counts, conversions and errors, driven by the rules that function.h derives from a signature.
   The generated handlers come here when an argument is not at once what the function wants, also those of loadable modules: what
   they call is visible to them. */
#include "Vorn/api/function.h"

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/call.h"
#include "Vorn/api/classes.h"
#include "Vorn/api/parse.h"
#include "Vorn/api/properties.h"
#include "Vorn/base/alloc.h"
#include "Vorn/base/convert.h"
#include "Vorn/compiler/types.h"
#include "Vorn/vm/typed.h"
#include "Vorn/vm/variables.h"

namespace native {

namespace {

struct argument_check {
    vorn_execute_data* frame;
    uint32_t index; // of the parameter: all values of the variadic one share it
    uint32_t number; // of the argument, from 1
    uint32_t accepts;
    class_memory* memory;

    const vorn_type& declared_type() const { return frame->func->internal_function.arg_info[index].type; }
};

bool has_zero_bytes(const vorn_string* string) { return memchr(string->val, 0, string->len) != nullptr; }

bool is_instance_of_declared_class(const argument_check& check, const vorn_class_entry* ce)
{
    const vorn_type& type = check.declared_type();
    auto matches = [&](vorn_string* name) {
        vorn_class_entry* wanted = vorn_lookup_class_ex(name, nullptr, VORN_LOOKUP_NO_AUTOLOAD);
        return wanted && instanceof_function(ce, wanted);
    };
    bool found = false;
    if (type.type_mask & VORN_TYPE_LIST) {
        const auto* list = static_cast<const vorn_type_list*>(type.ptr);
        for (uint32_t i = 0; i < list->num_types && !found; i++) found = matches(static_cast<vorn_string*>(list->types[i].ptr));
    } else
        found = matches(static_cast<vorn_string*>(type.ptr));
    if (found && vorn_class_is_persistent(ce)) *check.memory = const_cast<vorn_class_entry*>(ce);
    return found;
}

/// Replaces a scalar (or an object with a string form) by a value of an accepted type.
bool convert_scalar(qval* slot, uint32_t accepts)
{
    if (vorn_arguments_are_strict() && !(accepts & VORN_TYPE_MAY_BE_DOUBLE && slot->type == QVAL_TYPE_LONG)) return false;
    return vorn_verify_weak_scalar_type_hint(accepts, slot);
}

bool report(const argument_check& check, const qval* value)
{
    if (executor_globals.exception) return false;
    const bool or_null = check.accepts & VORN_TYPE_MAY_BE_NULL;
    if (check.accepts & VORN_TYPE_MAY_BE_RESOURCE)
        vorn_wrong_parameter_type_error(check.number, VORN_EXPECTED_RESOURCE + or_null, const_cast<qval*>(value));
    else {
        vorn_type type = check.declared_type();
        // Where an object stands for its properties, an array is what is asked for.
        if (type.type_mask & VORN_TYPE_MAY_BE_ARRAY) type.type_mask &= ~uint32_t{ VORN_TYPE_MAY_BE_OBJECT };
        if (or_null) type.type_mask |= VORN_TYPE_MAY_BE_NULL;
        vorn_string* text = vorn_type_to_string(type);
        vorn_argument_type_error(check.number, "must be of type %s, %s given", text->val, vorn_qval_type_name(value));
        vorn_string_release(text);
    }
    return false;
}

bool resolve_callable(const argument_check& check, qval* slot, callable* result)
{
    vorn_hold_callable(slot);
    char* reason = nullptr;
    if (vorn_fcall_info_init(slot, 0, &result->info, &result->cache, nullptr, &reason) == 0) {
        // A trampoline is resolved anew for each call.
        vorn_release_fcall_info_cache(&result->cache);
        return true;
    }
    const char* or_null = check.accepts & VORN_TYPE_MAY_BE_NULL ? " or null" : "";
    if (!executor_globals.exception) {
        if (reason)
            vorn_argument_type_error(check.number, "must be a valid callback%s, %s", or_null, reason);
        else
            vorn_argument_type_error(check.number, "must be a valid callback%s, %s given", or_null, vorn_qval_type_name(slot));
    }
    if (reason) _efree(reason);
    return false;
}

bool check_by_reference(const argument_check& check, qval* slot)
{
    qval* value = &make_reference(slot)->val;
    if (check.accepts & anything) return true;
    if (!(check.accepts >> value->type & 1)) return report(check, value);
    if (value->type == QVAL_TYPE_ARRAY) vorn_array_separate(value);
    return true;
}

bool check_value(const argument_check& check, qval* slot)
{
    if (check.accepts & VORN_ARG_BY_REFERENCE) return check_by_reference(check, slot);
    if (check.accepts & anything) return true;
    unwrap_reference(slot);
    if (!(check.accepts & VORN_TYPE_MASK & ~VORN_TYPE_CLASS_KINDS & 1u << slot->type)) {
        const bool fits = (slot->type == QVAL_TYPE_OBJECT && check.accepts & VORN_TYPE_NAME && is_instance_of_declared_class(check, slot->obj->ce))
            || (check.accepts & VORN_TYPE_MAY_BE_ITERABLE && vorn_is_iterable(slot)) || convert_scalar(slot, check.accepts);
        if (!fits) return report(check, slot);
    }
    if (check.accepts & without_zero_bytes && slot->type == QVAL_TYPE_STRING && has_zero_bytes(slot->str)) {
        vorn_argument_value_error(check.number, "must not contain any null bytes");
        return false;
    }
    return true;
}

} // namespace

[[gnu::visibility("default")]] bool prepare_arguments(
    vorn_execute_data* frame, const argument_counts& counts, const argument_rule* rules, class_memory* classes, callable* callables)
{
    const uint32_t given = vorn_frame_num_args(frame);
    if (given < counts.required || (given > counts.declared && !counts.variadic)) {
        if (counts.declared + counts.variadic == 0)
            vorn_wrong_parameters_none_error();
        else
            vorn_wrong_parameters_count_error(counts.required, counts.variadic ? UINT32_MAX : counts.declared);
        return false;
    }
    for (uint32_t i = 0; i < given || i < counts.declared; i++) {
        const uint32_t index = i < counts.declared ? i : counts.declared;
        const argument_check check{ frame, index, i + 1, rules[index].accepts, classes ? classes + index : nullptr };
        qval* slot = vorn_frame_variable(frame, i);
        if (plain_type(check.accepts) == VORN_TYPE_MAY_BE_CALLABLE) {
            callable* result = callables++;
            if (i >= given || (slot->type == QVAL_TYPE_NULL && check.accepts & VORN_TYPE_MAY_BE_NULL))
                *result = {};
            else if (!resolve_callable(check, slot, result))
                return false;
        } else if (i < given && !check_value(check, slot))
            return false;
    }
    if (counts.variadic && !counts.takes_named && frame->This.type_info & VORN_CALL_HAS_EXTRA_NAMED_PARAMS) {
        vorn_unexpected_extra_named_error();
        return false;
    }
    return true;
}

[[gnu::visibility("default")]] void return_text(qval* result, std::string_view text) { qval_set_bytes(result, text.data(), text.size()); }

namespace {

bool run(callable& callback, qval* result, qval* arguments, uint32_t count, bool give)
{
    if (callback.repeated.count != count) callback.repeated.prepare(&callback.cache, count);
    if (callback.repeated.run(result, arguments, give)) return result->type != QVAL_TYPE_UNDEF;
    callback.info.retval = result;
    callback.info.params = arguments;
    callback.info.param_count = count;
    const int status = (give ? vorn_call_function_consuming : vorn_call_function)(&callback.info, &callback.cache);
    return status == 0 && result->type != QVAL_TYPE_UNDEF;
}
} // namespace

[[gnu::visibility("default")]] bool callable::call(qval* result, qval* arguments, uint32_t count)
{
    return run(*this, result, arguments, count, false);
}
[[gnu::visibility("default")]] bool callable::call_consuming(qval* result, qval* arguments, uint32_t count)
{
    return run(*this, result, arguments, count, true);
}

[[gnu::visibility("default")]] bool reference::set_value(qval* value) const
{
    if (!variable) {
        qval_release(value);
        return true;
    }
    if (vorn_reference_is_typed(variable)) return vorn_try_assign_typed_ref(variable, value) == 0;
    qval_replace(&variable->val, value);
    return true;
}

[[gnu::visibility("default")]] bool reference::set(std::string_view text) const
{
    qval cell;
    qval_set_bytes(&cell, text.data(), text.size());
    return set_value(&cell);
}

} // namespace native

[[gnu::visibility("default")]] const vorn_function_entry* join_function_tables(std::initializer_list<const vorn_function_entry*> tables)
{
    size_t count = 1; // the row that ends the table
    for (const vorn_function_entry* table : tables)
        for (; table->fname; table++) count++;
    auto* joined = static_cast<vorn_function_entry*>(__vorn_calloc(count, sizeof(vorn_function_entry)));
    vorn_function_entry* row = joined;
    for (const vorn_function_entry* table : tables)
        for (; table->fname; table++) *row++ = *table;
    return joined;
}
