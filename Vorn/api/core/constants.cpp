/* define() and its kin. A constant's array is a deep copy without references: nothing outside may change it later. */
#include "Vorn/api/constants.h"

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/classes.h"
#include "Vorn/api/core/functions.h"
#include "Vorn/api/modules.h"
#include "Vorn/api/parse.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/nesting.h"
#include "Vorn/base/walk_mark.h"

namespace {

bool refuse_value(const qval* value)
{
    vorn_argument_type_error(2, "cannot be an object, %s given", vorn_qval_type_name(value));
    return false;
}

bool is_valid_array(vorn_array* array)
{
    vorn_check_nesting(); // the copy, which follows, needs no more of the stack
    const walk_mark mark(&array->header);
    for (auto [index, key, value] : followed_elements(array)) {
        value = qval_deref(value);
        if (!qval_is_counted(value) || value->type == QVAL_TYPE_STRING || value->type == QVAL_TYPE_RESOURCE) continue;
        if (value->type != QVAL_TYPE_ARRAY) return refuse_value(value);
        if (is_being_walked(&value->arr->header)) {
            vorn_argument_value_error(2, "cannot be a recursive array");
            return false;
        }
        if (!is_valid_array(value->arr)) return false;
    }
    return true;
}

vorn_array* copy_deeply(vorn_array* source)
{
    vorn_array* copy = vorn_new_array(source->element_count);
    for (auto [index, key, value] : followed_elements(source)) {
        qval element;
        value = qval_deref(value);
        if (value->type == QVAL_TYPE_ARRAY && qval_is_counted(value))
            qval_set_array(&element, copy_deeply(value->arr));
        else
            qval_copy(&element, value);
        if (key)
            vorn_hash_add_new(copy, key, &element);
        else
            vorn_hash_index_add_new(copy, index, &element);
    }
    return copy;
}

bool take_value(qval* target, qval* value)
{
    value = qval_deref(value);
    if (value->type == QVAL_TYPE_ARRAY && qval_is_counted(value)) {
        if (!is_valid_array(value->arr)) return false;
        qval_set_array(target, copy_deeply(value->arr));
        return true;
    }
    if (value->type == QVAL_TYPE_OBJECT) return value->obj->handlers->cast_object(value->obj, target, QVAL_TYPE_STRING) == 0 || refuse_value(value);
    qval_copy(target, value);
    return true;
}

constexpr uint32_t no_category = UINT32_MAX;

struct constant_categories {
    const char** names; // by module number, then the scripts' own
    uint32_t count;

    void collect()
    {
        count = 1;
        for (vorn_element bucket : elements(&module_registry)) {
            const uint32_t number = uint32_t(static_cast<vorn_module_entry*>(bucket.val.ptr)->module_number);
            if (number >= count) count = number + 1;
        }
        names = static_cast<const char**>(_ecalloc(count + 1, sizeof(char*)));
        names[0] = "internal";
        for (vorn_element bucket : elements(&module_registry)) {
            const auto* module = static_cast<vorn_module_entry*>(bucket.val.ptr);
            names[module->module_number] = module->name;
        }
        names[count] = "user";
    }
    uint32_t of(const vorn_constant* constant) const
    {
        const uint32_t number = vorn_constant_get_module_number(constant);
        if (number == VORN_USER_CONSTANT) return count;
        return number < count && names[number] ? number : no_category;
    }
};

void add_constant(vorn_array* result, const vorn_constant* constant)
{
    qval copy;
    qval_copy_or_duplicate(&copy, &constant->value);
    vorn_hash_add_new(result, constant->name, &copy);
}

} // namespace

bool core::define(vorn_string* name, qval* value, bool case_insensitive)
{
    if (memmem(name->val, name->len, "::", 2)) {
        vorn_argument_value_error(1, "cannot be a class constant");
        return false;
    }
    if (case_insensitive)
        vorn_error(
            E_WARNING, "define(): Argument #3 ($case_insensitive) is ignored since declaration of case-insensitive constants is no longer supported");
    vorn_constant constant;
    if (!take_value(&constant.value, value)) return false;
    constant.name = vorn_string_hold(name);
    vorn_constant_set_flags(&constant, 0, VORN_USER_CONSTANT);
    return vorn_register_constant(&constant) == 0;
}

bool core::defined(vorn_string* name) { return vorn_get_constant_ex(name, vorn_get_executed_scope(), VORN_LOOKUP_SILENT) != nullptr; }

vorn_array* core::get_defined_constants(bool categorize)
{
    vorn_array* result = vorn_new_array(categorize ? 0 : executor_globals.constants_table->element_count);
    constant_categories categories;
    if (categorize) categories.collect();
    for (vorn_element bucket : elements(executor_globals.constants_table)) {
        const auto* constant = static_cast<vorn_constant*>(bucket.val.ptr);
        if (!constant->name) continue;
        if (!categorize) {
            add_constant(result, constant);
            continue;
        }
        const uint32_t category = categories.of(constant);
        if (category == no_category) continue;
        const char* name = categories.names[category];
        qval* group = vorn_hash_str_find(result, name, strlen(name));
        if (!group) {
            qval empty;
            qval_set_new_array(&empty, 0);
            group = vorn_hash_str_add_new(result, name, strlen(name), &empty);
        }
        add_constant(group->arr, constant);
    }
    if (categorize) _efree(categories.names);
    return result;
}
