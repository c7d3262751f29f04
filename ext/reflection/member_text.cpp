/* What __toString() of functions, parameters, properties and class constants shows. The layout is fixed to the blank: tools read it. */
#include "ext/reflection/text.h"

#include "Vorn/api/constants.h"
#include "Vorn/api/parse.h"
#include "Vorn/base/owned.h"
#include "Vorn/compiler/types.h"
#include "Vorn/objects/properties.h"

namespace {

void append_type(smart_str* text, const vorn_type& type)
{
    vorn_type shown = type;
    shown.type_mask &= VORN_TYPE_MASK;
    if (!vorn_type_is_set(shown)) return;
    const string_ref name(vorn_type_to_string(shown));
    smart_str_append(text, name);
    smart_str_appendc(text, ' ');
}

const char* visibility(uint32_t flags)
{
    const uint32_t access = flags & VORN_ACC_VISIBILITY;
    return access == VORN_ACC_PUBLIC ? "public " : access == VORN_ACC_PROTECTED ? "protected " : access == VORN_ACC_PRIVATE ? "private " : nullptr;
}

/// False after throwing.
bool reflection_format_default(smart_str* text, const qval* source, vorn_class_entry* scope)
{
    constexpr size_t shown = 15;
    qval value;
    if (!reflection_evaluate(&value, source, scope)) return false;
    switch (value.type) {
    case QVAL_TYPE_NULL: smart_str_appends(text, "NULL"); break;
    case QVAL_TYPE_FALSE: smart_str_appends(text, "false"); break;
    case QVAL_TYPE_TRUE: smart_str_appends(text, "true"); break;
    case QVAL_TYPE_ARRAY: smart_str_appends(text, "Array"); break;
    case QVAL_TYPE_STRING:
        smart_str_appendc(text, '\'');
        smart_str_appendl(text, value.str->val, value.str->len < shown ? value.str->len : shown);
        smart_str_appends(text, value.str->len > shown ? "...'" : "'");
        break;
    default: append_value(text, &value);
    }
    qval_release(&value);
    return true;
}

void dump_parameter(smart_str* text, const vorn_function* function, uint32_t position, bool required)
{
    const uint32_t mask = function->common.arg_info[position].type.type_mask;
    smart_str_append_printf(text, "Parameter #%d [ %s ", int(position), required ? "<required>" : "<optional>");
    append_type(text, function->common.arg_info[position].type);
    if (mask & VORN_ARG_SEND_MODE) smart_str_appendc(text, '&');
    if (mask & VORN_ARG_VARIADIC) smart_str_appends(text, "...");
    const std::string_view name = reflection_parameter_name(function, position);
    smart_str_appendc(text, '$');
    smart_str_appendl(text, name.data(), name.size());
    if (!required && !(mask & VORN_ARG_VARIADIC)) {
        if (!reflection_is_user_function(function)) {
            const char* value = vorn_has_user_arg_info(function) ? nullptr : reflection_native_parameter(function, position).default_value;
            smart_str_appends(text, " = ");
            smart_str_appends(text, value ? value : "<default>");
        } else if (const qval* value = reflection_find_default(function, position)) {
            smart_str_appends(text, " = ");
            if (!reflection_format_default(text, value, function->common.scope)) return;
        }
    }
    smart_str_appends(text, " ]");
}

/// How a method stands to those of the parents.
void dump_origin(smart_str* text, const vorn_function* function, const vorn_class_entry* ce)
{
    const vorn_class_entry* scope = function->common.scope;
    if (ce && scope && scope != ce)
        smart_str_append_printf(text, ", inherits %s", scope->name->val);
    else if (ce && scope && scope->parent) {
        const auto* overwritten = static_cast<vorn_function*>(vorn_hash_find_ptr_lc(&scope->parent->function_table, function->common.function_name));
        if (overwritten && overwritten->common.scope != scope && !(overwritten->common.fn_flags & VORN_ACC_PRIVATE))
            smart_str_append_printf(text, ", overwrites %s", overwritten->common.scope->name->val);
    }
    const vorn_function* prototype = function->common.prototype;
    if (prototype && prototype->common.scope) smart_str_append_printf(text, ", prototype %s", prototype->common.scope->name->val);
}

void dump_modifiers(smart_str* text, const vorn_function* function)
{
    const uint32_t flags = function->common.fn_flags;
    if (flags & VORN_ACC_ABSTRACT) smart_str_appends(text, "abstract ");
    if (flags & VORN_ACC_FINAL) smart_str_appends(text, "final ");
    if (flags & VORN_ACC_STATIC) smart_str_appends(text, "static ");
    if (function->common.scope) {
        const char* access = visibility(flags);
        smart_str_appends(text, access ? access : "<visibility error> ");
    }
    smart_str_appends(text, function->common.scope ? "method " : "function ");
    if (flags & VORN_FN_RETURNS_REFERENCE) smart_str_appendc(text, '&');
}

void dump_bound_variables(smart_str* text, const vorn_function* function, const char* indent)
{
    if (!reflection_is_user_function(function) || !(function->common.fn_flags & VORN_FN_CLOSURE) || !function->op_array.static_variables) return;
    const vorn_array* variables = vorn_map_ptr_get(function->op_array.static_variables_ptr);
    if (!variables || !variables->element_count) return;
    smart_str_append_printf(text, "\n%s  - Bound Variables [%d] {\n", indent, int(variables->element_count));
    int number = 0;
    for (vorn_element variable : elements(variables))
        smart_str_append_printf(text, "%s      Variable #%d [ $%s ]\n", indent, number++, variable.key->val);
    smart_str_append_printf(text, "%s  }\n", indent);
}

} // namespace

void append_value(smart_str* text, qval* value)
{
    const string_ref string(qval_get_string_func(value));
    smart_str_append(text, string);
}

void reflection_dump_class_constant(smart_str* text, vorn_string* name, vorn_class_constant* constant, const char* indent)
{
    const char* access = vorn_visibility_name(constant->value.access_flags);
    if (constant->value.type == QVAL_TYPE_CONSTANT_AST && qval_update_constant_ex(&constant->value, constant->ce) != 0) return;
    smart_str_append_printf(text, "%sConstant [ %s %s %s ] { ", indent, access, vorn_qval_type_name(&constant->value), name->val);
    if (constant->value.type == QVAL_TYPE_ARRAY)
        smart_str_appends(text, "Array");
    else
        append_value(text, &constant->value);
    smart_str_appends(text, " }\n");
}

void reflection_dump_property(smart_str* text, const vorn_property_info* info, const vorn_string* name, const char* indent)
{
    smart_str_append_printf(text, "%sProperty [ ", indent);
    if (info) {
        if (const char* access = visibility(info->flags)) smart_str_appends(text, access);
        if (info->flags & VORN_ACC_STATIC) smart_str_appends(text, "static ");
        append_type(text, info->type);
    } else
        smart_str_appends(text, "<dynamic> public ");
    smart_str_appendc(text, '$');
    smart_str_append(text, name);
    const qval* value = info ? reflection_default_cell(info) : nullptr;
    if (value && value->type != QVAL_TYPE_UNDEF) {
        smart_str_appends(text, " = ");
        if (!reflection_format_default(text, value, info->ce)) return;
    }
    smart_str_appends(text, " ]\n");
}

void reflection_dump_function(smart_str* text, const vorn_function* function, const vorn_class_entry* ce, const char* indent)
{
    const bool is_user = reflection_is_user_function(function);
    const uint32_t flags = function->common.fn_flags;
    if (is_user && function->op_array.doc_comment) smart_str_append_printf(text, "%s%s\n", indent, function->op_array.doc_comment->val);
    smart_str_appends(text, indent);
    smart_str_appends(text, flags & VORN_FN_CLOSURE ? "Closure [ " : function->common.scope ? "Method [ " : "Function [ ");
    smart_str_appends(text, is_user ? "<user" : "<internal");
    if (flags & VORN_FN_DEPRECATED) smart_str_appends(text, ", deprecated");
    if (const vorn_module_entry* module = reflection_module_of(function)) smart_str_append_printf(text, ":%s", module->name);
    dump_origin(text, function, ce);
    smart_str_appends(text, flags & VORN_FN_CONSTRUCTOR ? ", ctor> " : "> ");
    dump_modifiers(text, function);
    smart_str_append_printf(text, "%s ] {\n", function->common.function_name->val);
    if (is_user) {
        const vorn_op_array& code = function->op_array;
        smart_str_append_printf(text, "%s  @@ %s %d - %d\n", indent, code.filename->val, int(code.line_start), int(code.line_end));
    }
    dump_bound_variables(text, function, indent);

    if (function->common.arg_info) {
        const uint32_t count = reflection_parameter_count(function);
        smart_str_append_printf(text, "\n%s  - Parameters [%d] {\n", indent, int(count));
        for (uint32_t position = 0; position < count; position++) {
            smart_str_append_printf(text, "%s    ", indent);
            dump_parameter(text, function, position, position < function->common.required_num_args);
            smart_str_appendc(text, '\n');
        }
        smart_str_append_printf(text, "%s  }\n", indent);
    }
    if (flags & VORN_FN_HAS_RETURN_TYPE) {
        smart_str_append_printf(text, "  %s- Return [ ", indent);
        append_type(text, function->common.arg_info[-1].type);
        smart_str_appends(text, "]\n");
    }
    smart_str_append_printf(text, "%s}\n", indent);
}

vorn_string* reflection_function_text(vorn_function* function, vorn_class_entry* ce)
{
    smart_str text = {};
    reflection_dump_function(&text, function, ce, "");
    return smart_str_extract(&text);
}

vorn_string* reflection_parameter_text(const reflected_parameter* parameter)
{
    smart_str text = {};
    dump_parameter(&text, parameter->function, parameter->position, parameter->required);
    return smart_str_extract(&text);
}

vorn_string* reflection_property_text(const reflected_property* property)
{
    smart_str text = {};
    reflection_dump_property(&text, property->info, property->name, "");
    return smart_str_extract(&text);
}

vorn_string* reflection_class_constant_text(vorn_string* name, vorn_class_constant* constant)
{
    smart_str text = {};
    reflection_dump_class_constant(&text, name, constant, "");
    return smart_str_extract(&text);
}
