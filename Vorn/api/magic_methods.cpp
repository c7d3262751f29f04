/* Methods whose names have a meaning: one row each says what their signature must be and where the class keeps them. */
#include <string_view>

#include "Vorn/api/classes.h"
#include "Vorn/api/register.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/owned.h"
#include "Vorn/compiler/types.h"
#include "Vorn/vm/execute.h"

namespace {

constexpr int any_count = -1;
enum static_rule : uint8_t { never_static, always_static };

struct magic_method {
    std::string_view name;
    int count;
    static_rule is_static;
    bool is_public;
    uint32_t parameters[2]; // types of which a declared one must hold one; 0: any
    uint32_t result; // allowed return types; 0: any. `no_result`: none may be declared
    vorn_function* vorn_class_entry::*slot;
    uint32_t class_flags;
};
constexpr uint32_t no_result = UINT32_MAX, string = VORN_TYPE_MAY_BE_STRING, array = VORN_TYPE_MAY_BE_ARRAY, nothing = VORN_TYPE_MAY_BE_VOID;

constexpr magic_method magic_methods[] = {
    { "__construct", any_count, never_static, false, {}, no_result, &vorn_class_entry::constructor, 0 },
    { "__destruct", 0, never_static, false, {}, no_result, &vorn_class_entry::destructor, 0 },
    { "__clone", 0, never_static, false, {}, nothing, &vorn_class_entry::clone, 0 },
    { "__get", 1, never_static, true, { string }, 0, &vorn_class_entry::get, VORN_CLASS_USE_GUARDS },
    { "__set", 2, never_static, true, { string }, nothing, &vorn_class_entry::set, VORN_CLASS_USE_GUARDS },
    { "__unset", 1, never_static, true, { string }, nothing, &vorn_class_entry::unset, VORN_CLASS_USE_GUARDS },
    { "__isset", 1, never_static, true, { string }, VORN_TYPE_MAY_BE_BOOL, &vorn_class_entry::isset, VORN_CLASS_USE_GUARDS },
    { "__call", 2, never_static, true, { string, array }, 0, &vorn_class_entry::call, 0 },
    { "__callstatic", 2, always_static, true, { string, array }, 0, &vorn_class_entry::callstatic, 0 },
    { "__tostring", 0, never_static, true, {}, string, &vorn_class_entry::tostring, 0 },
    { "__debuginfo", 0, never_static, true, {}, array | VORN_TYPE_MAY_BE_NULL, &vorn_class_entry::debuginfo, 0 },
    { "__serialize", 0, never_static, true, {}, array, &vorn_class_entry::serialize_func, 0 },
    { "__unserialize", 1, never_static, true, { array }, nothing, &vorn_class_entry::unserialize_func, 0 },
    { "__set_state", 1, always_static, true, { array }, VORN_TYPE_MAY_BE_OBJECT, nullptr, 0 },
    { "__invoke", any_count, never_static, true, {}, 0, nullptr, 0 },
    { "__sleep", 0, never_static, true, {}, array, nullptr, 0 },
    { "__wakeup", 0, never_static, true, {}, nothing, nullptr, 0 },
};

const magic_method* find_magic_method(const vorn_string* lower_case_name)
{
    if (lower_case_name->len < 5 || lower_case_name->val[0] != '_' || lower_case_name->val[1] != '_') return nullptr;
    for (const magic_method& method : magic_methods)
        if (method.name == view(lower_case_name)) return &method;
    return nullptr;
}

struct magic_check {
    const magic_method& rule;
    const vorn_class_entry* ce;
    const vorn_function* function;
    int error_type;
    const char* class_name() const { return ce->name->val; }
    const char* name() const { return function->common.function_name->val; }

    void count() const
    {
        const uint32_t given = function->common.num_args;
        if (given != uint32_t(rule.count)) {
            if (rule.count == 0)
                vorn_error(error_type, "Method %s::%s() cannot take arguments", class_name(), name());
            else if (rule.count == 1)
                vorn_error(error_type, "Method %s::%s() must take exactly 1 argument", class_name(), name());
            else
                vorn_error(error_type, "Method %s::%s() must take exactly %u arguments", class_name(), name(), unsigned(rule.count));
            return;
        }
        for (uint32_t number = 1; number <= given; number++) {
            if (!vorn_arg_send_mode(function, number)) continue;
            vorn_error(error_type, "Method %s::%s() cannot take arguments by reference", class_name(), name());
            return;
        }
    }
    void parameter_types() const
    {
        for (int i = 0; i < rule.count && i < int(function->common.num_args); i++) {
            const vorn_type& type = function->common.arg_info[i].type;
            if (!vorn_type_is_set(type) || !rule.parameters[i] || type.type_mask & rule.parameters[i]) continue;
            vorn_string* wanted = vorn_type_to_string({ nullptr, rule.parameters[i] });
            vorn_error(error_type, "%s::%s(): Parameter #%d ($%s) must be of type %s when declared", class_name(), name(), i + 1,
                get_function_arg_name(function, uint32_t(i + 1)), wanted->val);
            vorn_string_release(wanted);
        }
    }
    void result_type() const
    {
        if (!(function->common.fn_flags & VORN_FN_HAS_RETURN_TYPE) || !rule.result) return;
        if (rule.result == no_result) vorn_error_noreturn(error_type, "Method %s::%s() cannot declare a return type", class_name(), name());
        const uint32_t declared = function->common.arg_info[-1].type.type_mask & VORN_TYPE_MASK;
        const uint32_t object_types = rule.result & VORN_TYPE_MAY_BE_OBJECT ? VORN_TYPE_CLASS_KINDS | VORN_TYPE_MAY_BE_STATIC : 0;
        if (!(declared & ~(rule.result | object_types | VORN_TYPE_ARENA))) return;
        vorn_string* wanted = vorn_type_to_string({ nullptr, rule.result });
        vorn_error(error_type, "%s::%s(): Return type must be %s when declared", class_name(), name(), wanted->val);
        vorn_string_release(wanted);
    }
    void run() const
    {
        const uint32_t flags = function->common.fn_flags;
        if (rule.count != any_count) count();
        if (rule.is_static == never_static && flags & VORN_ACC_STATIC)
            vorn_error(error_type, "Method %s::%s() cannot be static", class_name(), name());
        if (rule.is_static == always_static && !(flags & VORN_ACC_STATIC))
            vorn_error(error_type, "Method %s::%s() must be static", class_name(), name());
        if (rule.is_public && !(flags & VORN_ACC_PUBLIC))
            vorn_error(E_WARNING, "The magic method %s::%s() must have public visibility", class_name(), name());
        parameter_types();
        result_type();
    }
};

} // namespace

void vorn_check_magic_method_implementation(const vorn_class_entry* ce, const vorn_function* function, vorn_string* lower_case_name, int error_type)
{
    if (const magic_method* rule = find_magic_method(lower_case_name)) magic_check{ *rule, ce, function, error_type }.run();
}

void vorn_add_magic_method(vorn_class_entry* ce, vorn_function* function, vorn_string* lower_case_name)
{
    const magic_method* rule = find_magic_method(lower_case_name);
    if (!rule || !rule->slot) return;
    ce->*rule->slot = function;
    ce->ce_flags |= rule->class_flags;
    if (function == ce->constructor) function->common.fn_flags |= VORN_FN_CONSTRUCTOR;
}

void vorn_forget_magic_methods(vorn_class_entry* ce)
{
    for (const magic_method& method : magic_methods)
        if (method.slot) ce->*method.slot = nullptr;
}
