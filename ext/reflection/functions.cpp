/* ReflectionFunctionAbstract, with what functions and methods have in common, and ReflectionFunction. */
#include "Vorn/objects/handlers.h"
#include "Vorn/vm/execute.h"
#include "ext/reflection/records.h"

namespace {

// --- What functions and methods have in common

template <uint32_t Flag> bool has_flag(vorn_function* function) { return function->common.fn_flags & Flag; }
template <bool IsUser> bool is_of_kind(vorn_function* function) { return reflection_is_user_function(function) == IsUser; }

vorn_string* get_name(vorn_function* function) { return vorn_string_hold(function->common.function_name); }
bool in_namespace(vorn_function* function) { return !reflection_namespace_of(function->common.function_name).empty(); }
std::string_view get_namespace_name(vorn_function* function) { return reflection_namespace_of(function->common.function_name); }
std::string_view get_short_name(vorn_function* function) { return reflection_short_name_of(function->common.function_name); }

vorn_string* get_doc_comment(vorn_function* function)
{
    return reflection_is_user_function(function) ? hold(function->op_array.doc_comment) : nullptr;
}
vorn_string* get_file_name(vorn_function* function) { return hold(reflection_file_of(function)); }

template <uint32_t vorn_op_array::*Line> void get_line(vorn_function* function, qval* result)
{
    if (reflection_is_user_function(function))
        qval_set_int(result, function->op_array.*Line);
    else
        qval_set_bool(result, false);
}

int64_t get_number_of_parameters(vorn_function* function) { return reflection_parameter_count(function); }
int64_t get_number_of_required_parameters(vorn_function* function) { return function->common.required_num_args; }

void get_return_type(reflection_record* self, vorn_function* function, qval* result)
{
    if (function->common.fn_flags & VORN_FN_HAS_RETURN_TYPE) reflection_make_type(result, function->common.arg_info[-1].type, true, self->keeper);
}

/// References that only the function holds are given as their values.
void get_static_variables(vorn_function* function, qval* result)
{
    qval_set_empty_array(result);
    if (!reflection_is_user_function(function) || !function->op_array.static_variables) return;
    vorn_op_array& code = function->op_array;
    vorn_array* table = vorn_map_ptr_get(code.static_variables_ptr);
    if (!table || table->header.refcount > 1) { // others hold it, too
        vorn_array* own = vorn_array_dup_positions(table ? table : code.static_variables);
        if (table && !vorn_array_is_immutable(table)) table->header.refcount--;
        vorn_map_ptr_set(code.static_variables_ptr, own);
        table = own;
    }
    qval_set_new_array(result, table->element_count);
    for (vorn_element variable : elements(table))
        if (variable.val.type == QVAL_TYPE_CONSTANT_AST && qval_update_constant_ex(&variable.val, code.scope) != 0) return;
    for (vorn_element variable : elements(table)) {
        const bool is_alone = variable.val.type == QVAL_TYPE_REFERENCE && variable.val.ref->header.refcount == 1;
        qval copy;
        qval_copy(&copy, is_alone ? &variable.val.ref->val : &variable.val);
        vorn_hash_add_new(result->arr, variable.key, &copy);
    }
}

void get_closure_this(reflection_record* self, vorn_function*, qval* result)
{
    if (!self->closure()) return;
    const qval* bound = vorn_get_closure_this_ptr(&self->held);
    if (bound->type == QVAL_TYPE_OBJECT) qval_copy(result, bound);
}

void get_closure_scope_class(reflection_record* self, vorn_function*, qval* result)
{
    if (!self->closure()) return;
    if (vorn_class_entry* scope = vorn_get_closure_method_def(self->held.obj)->common.scope) vorn_reflection_class_factory(scope, result);
}

/// What a closure calls: its function, the called class and $this.
bool resolve_closure(const reflection_record* self, vorn_fcall_info_cache* target, bool check_only)
{
    vorn_object* closure = self->closure();
    return closure && closure->handlers->get_closure
        && closure->handlers->get_closure(closure, &target->called_scope, &target->function_handler, &target->object, check_only) == 0
        && target->function_handler;
}

void get_closure_called_class(reflection_record* self, vorn_function*, qval* result)
{
    vorn_fcall_info_cache target = {};
    if (!resolve_closure(self, &target, true)) return;
    vorn_class_entry* ce = target.called_scope ? target.called_scope : target.function_handler->common.scope;
    if (ce) vorn_reflection_class_factory(ce, result);
}

vorn_array* get_attributes(reflection_record* self, vorn_function* function, vorn_string* name, int64_t flags)
{
    vorn_class_entry* scope = function->common.scope;
    const bool is_method = scope && !(function->common.fn_flags & VORN_FN_CLOSURE);
    const uint32_t target = is_method ? VORN_ATTRIBUTE_TARGET_METHOD : VORN_ATTRIBUTE_TARGET_FUNCTION;
    return reflection_read_attributes({ function->common.attributes, 0, scope, target, reflection_file_of(function), self->keeper }, name, flags);
}

constexpr vorn_function_entry abstract_methods[] = {
    method<"private final __clone()", reflection_refuse_clone>,
    method<"inNamespace()", on<in_namespace>>,
    method<"isClosure()", on<has_flag<VORN_FN_CLOSURE>>>,
    method<"isDeprecated()", on<has_flag<VORN_FN_DEPRECATED>>>,
    method<"isInternal()", on<is_of_kind<false>>>,
    method<"isUserDefined()", on<is_of_kind<true>>>,
    method<"getClosureThis()", on<get_closure_this>>,
    method<"getClosureScopeClass()", on<get_closure_scope_class>>,
    method<"getClosureCalledClass()", on<get_closure_called_class>>,
    method<"getDocComment()", on<get_doc_comment>>,
    method<"getEndLine()", on<get_line<&vorn_op_array::line_end>>>,
    method<"getExtension()", on<reflection_get_extension<vorn_function>>>,
    method<"getExtensionName()", on<reflection_get_extension_name<vorn_function>>>,
    method<"getFileName()", on<get_file_name>>,
    method<"getName()", on<get_name>>,
    method<"getNamespaceName()", on<get_namespace_name>>,
    method<"getNumberOfParameters()", on<get_number_of_parameters>>,
    method<"getNumberOfRequiredParameters()", on<get_number_of_required_parameters>>,
    method<"getParameters()",
        on<+[](reflection_record* self, vorn_function* function, qval* result) { reflection_list_parameters(self, function, result); }>>,
    method<"getShortName()", on<get_short_name>>,
    method<"getStartLine()", on<get_line<&vorn_op_array::line_start>>>,
    method<"getStaticVariables()", on<get_static_variables>>,
    method<"isGenerator()", on<has_flag<VORN_FN_GENERATOR>>>,
    method<"isVariadic()", on<has_flag<VORN_FN_VARIADIC>>>,
    method<"returnsReference()", on<has_flag<VORN_FN_RETURNS_REFERENCE>>>,
    method<"hasReturnType()", on<has_flag<VORN_FN_HAS_RETURN_TYPE>>>,
    method<"getReturnType()", on<get_return_type>>,
    method<"getAttributes(?string $name = null, int $flags = 0)", on<get_attributes>>,
    {},
};
constexpr class_property abstract_properties[] = { property<"abstract $name = \"\"">, {} };
constexpr class_description abstract_class = {
    .name = "ReflectionFunctionAbstract",
    .interfaces = { &reflector_ptr },
    .methods = abstract_methods,
    .properties = abstract_properties,
    REFLECTION_RECORD,
};

// --- ReflectionFunction

void construct(reflection_record* self, qval* closure_or_name)
{
    vorn_object* closure = closure_or_name->type == QVAL_TYPE_OBJECT ? closure_or_name->obj : nullptr;
    vorn_function* function;
    if (closure)
        function = const_cast<vorn_function*>(vorn_get_closure_method_def(closure));
    else {
        const vorn_string* name = closure_or_name->str;
        const bool has_backslash = name->val[0] == '\\';
        const string_ref key(vorn_string_alloc(name->len - has_backslash, false));
        vorn_str_tolower_copy(key->val, name->val + has_backslash, key->len);
        function = vorn_fetch_function(key);
        if (!function) return reflection_throw("Function %s() does not exist", name->val);
    }
    if (closure) vorn_object_hold(closure);
    reflection_forget(self);
    reflection_set_property(self, 0, vorn_string_hold(function->common.function_name));
    if (closure) qval_set_object(&self->held, closure);
    self->target = function;
    self->kind = REFLECTION_KIND_FUNCTION;
    reflection_keep(self, closure);
}

vorn_string* to_string(vorn_function* function) { return reflection_function_text(function, nullptr); }

bool is_disabled(vorn_function*) { return false; }

void call(reflection_record* self, vorn_function* function, arguments list, qval* result)
{
    vorn_fcall_info_cache target = { function, nullptr, nullptr, nullptr };
    resolve_closure(self, &target, false);
    vorn_fcall_info info = { sizeof info, {}, result, list.values, target.object, list.count, list.named };
    const string_ref name(vorn_string_hold(function->common.function_name));
    if (vorn_call_function(&info, &target) != 0) reflection_throw("Invocation of function %s() failed", name->val);
    reflection_take_result(result);
}

void call_with_table(reflection_record* self, vorn_function* function, vorn_array* table, qval* result)
{
    call(self, function, { nullptr, 0, table }, result);
}

void get_closure(reflection_record* self, vorn_function* function, qval* result)
{
    if (self->closure())
        qval_copy(result, &self->held);
    else
        vorn_create_fake_closure(result, function, nullptr, nullptr, nullptr);
}

constexpr vorn_function_entry function_methods[] = {
    method<"__construct(Closure|string $function)", construct>,
    method<"__toString(): string", on<to_string>>,
    method<"deprecated isDisabled()", on<is_disabled>>,
    method<"invoke(mixed ...$args)", on<call>>,
    method<"invokeArgs(array $args = [])", on<call_with_table>>,
    method<"getClosure()", on<get_closure>>,
    {},
};
constexpr class_property function_properties[] = { property<"public $name = \"\"">, {} };
constexpr class_constant function_constants[] = { { "IS_DEPRECATED", VORN_FN_DEPRECATED }, {} };
constexpr class_description function_class = {
    .name = "ReflectionFunction",
    .parent = &reflection_function_abstract_ptr,
    .methods = function_methods,
    .properties = function_properties,
    .constants = function_constants,
    REFLECTION_RECORD,
};

} // namespace

void reflection_take_result(qval* result)
{
    if (result->type == QVAL_TYPE_UNDEF) return qval_set_null(result);
    if (result->type != QVAL_TYPE_REFERENCE) return;
    qval value;
    qval_copy(&value, &result->ref->val);
    qval_release(result);
    qval_copy_value(result, &value);
}

vorn_function* reflection_copy_trampoline(vorn_function* function)
{
    if (!(function->common.fn_flags & VORN_FN_CALL_VIA_TRAMPOLINE)) return function;
    auto* copy = static_cast<vorn_function*>(_emalloc(sizeof(vorn_function)));
    memcpy(copy, function, sizeof(vorn_function));
    vorn_string_hold(copy->common.function_name);
    return copy;
}

void reflection_make_function(qval* result, vorn_function* function, vorn_object* closure, vorn_object* keeper)
{
    reflection_record* record = reflection_new(result, reflection_function_ptr);
    reflection_set_property(record, 0, vorn_string_hold(function->common.function_name));
    record->target = function;
    record->kind = REFLECTION_KIND_FUNCTION;
    if (closure) {
        vorn_object_hold(closure);
        qval_set_object(&record->held, closure);
    }
    reflection_keep(record, closure ? closure : keeper);
}

void reflection_register_functions()
{
    reflection_function_abstract_ptr = register_class(abstract_class);
    reflection_function_ptr = register_class(function_class);
}
