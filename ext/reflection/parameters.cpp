/* ReflectionParameter: one parameter of a function, with its type and its default value. */
#include "Vorn/api/constants.h"
#include "Vorn/api/parse.h"
#include "Vorn/base/opcodes.h"
#include "Vorn/language/ast.h"
#include "ext/reflection/records.h"

namespace {

/// Takes a trampoline over.
void fill(reflection_record* record, vorn_function* function, uint32_t position, vorn_class_entry* ce, vorn_object* closure, vorn_object* keeper)
{
    auto* target = static_cast<reflected_parameter*>(_emalloc(sizeof(reflected_parameter)));
    *target = { position, position < function->common.required_num_args, function };
    if (closure) vorn_object_hold(closure);
    if (keeper) vorn_object_hold(keeper);
    reflection_forget(record);
    vorn_string* name;
    if (vorn_has_user_arg_info(function))
        name = vorn_string_hold(function->common.arg_info[position].name);
    else {
        const std::string_view text = reflection_parameter_name(function, position);
        name = vorn_string_init(text.data(), text.size(), false);
    }
    reflection_set_property(record, 0, name);
    record->target = target;
    record->kind = REFLECTION_KIND_PARAMETER;
    record->ce = ce;
    if (closure) qval_set_object(&record->held, closure);
    record->keeper = keeper;
}

// --- Finding the function

struct found_function {
    vorn_function* function; // null after throwing
    vorn_class_entry* ce;
    vorn_object* closure; // reflected itself
    vorn_object* keeper;
};

found_function find_by_name(vorn_string* name)
{
    auto* function = static_cast<vorn_function*>(vorn_hash_find_ptr_lc(executor_globals.function_table, name));
    if (!function) reflection_throw("Function %s() does not exist", name->val);
    return { function, function ? function->common.scope : nullptr, nullptr, nullptr };
}

found_function find_method(vorn_array* callable)
{
    qval *owner = vorn_hash_index_find(callable, 0), *name = vorn_hash_index_find(callable, 1);
    if (!owner || !name) {
        reflection_throw("Expected array($object, $method) or array($classname, $method)");
        return {};
    }
    owner = qval_deref(owner);
    vorn_object* object = owner->type == QVAL_TYPE_OBJECT ? owner->obj : nullptr;
    vorn_class_entry* ce = object ? object->ce : nullptr;
    if (!object) {
        const string_ref class_name(qval_try_get_string_func(owner));
        if (!class_name) return {};
        ce = reflection_find_class(class_name);
        if (!ce) return {};
    }
    const string_ref method_name(qval_try_get_string_func(qval_deref(name)));
    if (!method_name) return {};
    vorn_function* function = reflection_get_method(ce, object, method_name);
    if (!function) reflection_throw("Method %s::%s() does not exist", ce->name->val, method_name->val);
    return { function, ce, nullptr, ce == vorn_ce_closure ? object : nullptr };
}

found_function find_of_object(vorn_object* object)
{
    if (instanceof_function(object->ce, vorn_ce_closure)) {
        auto* function = const_cast<vorn_function*>(vorn_get_closure_method_def(object));
        return { function, function->common.scope, object, object };
    }
    vorn_function* function = reflection_get_method(object->ce, nullptr, vorn_known_string(VORN_STR_MAGIC_INVOKE));
    if (!function) reflection_throw("Method %s::%s() does not exist", object->ce->name->val, "__invoke");
    return { function, object->ce, nullptr, nullptr };
}

found_function find_function(qval* callable)
{
    switch (callable->type) {
    case QVAL_TYPE_STRING: return find_by_name(callable->str);
    case QVAL_TYPE_ARRAY: return find_method(callable->arr);
    case QVAL_TYPE_OBJECT: return find_of_object(callable->obj);
    default:
        vorn_argument_error(
            reflection_exception_ptr, 1, "must be a string, an array(class, method), or a callable object, %s given", vorn_qval_type_name(callable));
        return {};
    }
}

/// -1 after throwing.
int64_t find_position(const vorn_function* function, const qval* name_or_position)
{
    const uint32_t count = reflection_parameter_count(function);
    if (name_or_position->type == QVAL_TYPE_LONG) {
        const int64_t position = name_or_position->lval;
        if (position < 0)
            vorn_argument_value_error(2, "must be greater than or equal to 0");
        else if (position >= count)
            reflection_throw("The parameter specified by its offset could not be found");
        else
            return position;
        return -1;
    }
    const std::string_view name(name_or_position->str->val, name_or_position->str->len);
    for (uint32_t position = 0; position < count; position++)
        if (reflection_parameter_name(function, position) == name) return position;
    reflection_throw("The parameter specified by its name could not be found");
    return -1;
}

void construct(reflection_record* self, qval* callable, qval* name_or_position)
{
    const found_function found = find_function(callable);
    if (!found.function) return;
    const int64_t position = find_position(found.function, name_or_position);
    if (position < 0) return vorn_give_trampoline_back(found.function);
    fill(self, found.function, uint32_t(position), found.ce, found.closure, found.keeper);
}

// --- What it is like

uint32_t mask_of(const reflected_parameter* self) { return self->info().type.type_mask; }
template <uint32_t Bits> bool has_bits(reflected_parameter* self) { return mask_of(self) & Bits; }
/// Exactly this type, or null.
template <uint32_t Type> bool is_type(reflected_parameter* self) { return (mask_of(self) & VORN_TYPE_MASK & ~VORN_TYPE_MAY_BE_NULL) == Type; }

std::string_view get_name(reflected_parameter* self) { return reflection_parameter_name(self->function, self->position); }
int64_t get_position(reflected_parameter* self) { return self->position; }
bool is_optional(reflected_parameter* self) { return !self->required; }
bool can_be_passed_by_value(reflected_parameter* self) { return (mask_of(self) & VORN_ARG_SEND_MODE) != VORN_ARG_BY_REFERENCE; }
bool allows_null(reflected_parameter* self) { return !vorn_type_is_set(self->info().type) || mask_of(self) & VORN_TYPE_MAY_BE_NULL; }

void get_type(reflection_record* self, reflected_parameter* target, qval* result)
{
    if (vorn_type_is_set(target->info().type)) reflection_make_type(result, target->info().type, true, self->keeper);
}

void get_class(reflected_parameter* self, qval* result)
{
    const vorn_type& type = self->info().type;
    if (!(type.type_mask & VORN_TYPE_NAME)) return;
    auto* name = static_cast<vorn_string*>(type.ptr);
    vorn_class_entry* ce = self->function->common.scope;
    const bool is_parent = vorn_string_equals_literal_ci(name, "parent");
    if (is_parent || vorn_string_equals_literal_ci(name, "self")) {
        if (!ce) return reflection_throw("Parameter uses \"%s\" as type but function is not a class member", is_parent ? "parent" : "self");
        if (is_parent && !(ce = ce->parent)) return reflection_throw("Parameter uses \"parent\" as type although class does not have a parent");
    } else if (!(ce = reflection_find_class(name)))
        return;
    vorn_reflection_class_factory(ce, result);
}

void get_declaring_function(reflection_record* self, reflected_parameter* target, qval* result)
{
    vorn_function* function = reflection_copy_trampoline(target->function);
    if (function->common.scope)
        reflection_make_method(result, function->common.scope, function, self->closure(), self->keeper);
    else
        reflection_make_function(result, function, self->closure(), self->keeper);
}

void get_declaring_class(reflected_parameter* self, qval* result)
{
    if (vorn_class_entry* ce = self->function->common.scope) vorn_reflection_class_factory(ce, result);
}

vorn_array* get_attributes(reflection_record* self, reflected_parameter* target, vorn_string* name, int64_t flags)
{
    const vorn_function* function = target->function;
    return reflection_read_attributes({ function->common.attributes, target->position + 1, function->common.scope, VORN_ATTRIBUTE_TARGET_PARAMETER,
                                          reflection_file_of(function), self->keeper },
        name, flags);
}

// --- The default value

bool is_default_available(reflected_parameter* self)
{
    if (!vorn_has_user_arg_info(self->function)) return reflection_native_parameter(self->function, self->position).default_value;
    return reflection_find_default(self->function, self->position);
}

/// The default as it was declared, perhaps a constant expression; the caller releases it. False after throwing.
bool reflection_parameter_default(const reflected_parameter* self, qval* value)
{
    qval_set_null(value);
    if (!vorn_has_user_arg_info(self->function)) {
        if (vorn_get_default_from_internal_arg_info(value, &reflection_native_parameter(self->function, self->position)) == 0) return true;
    } else if (const qval* literal = reflection_find_default(self->function, self->position)) {
        qval_copy(value, literal);
        return true;
    }
    reflection_throw("Internal error: Failed to retrieve the default value");
    return false;
}

void get_default_value(reflected_parameter* self, qval* result)
{
    qval value;
    if (!reflection_parameter_default(self, &value)) return;
    reflection_evaluate(result, &value, self->function->common.scope);
    qval_release(&value);
}

/// Calls the function with the name of the constant that the default consists of, or with null.
template <typename Function> void with_default_constant(const reflected_parameter* self, Function use)
{
    qval value;
    if (!reflection_parameter_default(self, &value)) return;
    vorn_ast* tree = value.type == QVAL_TYPE_CONSTANT_AST ? vorn_ast_ref_tree(value.ast) : nullptr;
    if (tree && tree->kind == VORN_AST_CONSTANT) {
        vorn_string* name = vorn_ast_get_str(tree);
        const bool is_global = tree->attr & VORN_CONSTANT_UNQUALIFIED_IN_NAMESPACE && !vorn_get_constant_ex(name, nullptr, VORN_LOOKUP_SILENT);
        use(is_global ? vorn_string_from_text(strrchr(name->val, '\\') + 1) : vorn_string_hold(name));
    } else if (tree && tree->kind == VORN_AST_CONSTANT_CLASS)
        use(vorn_string_from_text("__CLASS__"));
    else if (tree && tree->kind == VORN_AST_CLASS_CONST && tree->child[0]->kind == VORN_AST_QVAL && tree->child[1]->kind == VORN_AST_QVAL) {
        const vorn_string *class_name = vorn_ast_get_str(tree->child[0]), *name = vorn_ast_get_str(tree->child[1]);
        use(vorn_string_concat3(class_name->val, class_name->len, VORN_LITERAL("::"), name->val, name->len));
    } else
        use(nullptr);
    qval_release(&value);
}

bool is_default_constant(reflected_parameter* self)
{
    bool is_constant = false;
    with_default_constant(self, [&](vorn_string* name) {
        is_constant = name;
        if (name) vorn_string_release(name);
    });
    return is_constant;
}

void get_default_constant_name(reflected_parameter* self, qval* result)
{
    with_default_constant(self, [&](vorn_string* name) {
        if (name) qval_set_string(result, name);
    });
}

constexpr vorn_function_entry parameter_methods[] = {
    method<"private final __clone()", reflection_refuse_clone>,
    method<"__construct($function, int|string $param)", construct>,
    method<"__toString(): string", on<reflection_parameter_text>>,
    method<"getName()", on<get_name>>,
    method<"isPassedByReference()", on<has_bits<VORN_ARG_SEND_MODE>>>,
    method<"canBePassedByValue()", on<can_be_passed_by_value>>,
    method<"getDeclaringFunction()", on<get_declaring_function>>,
    method<"getDeclaringClass()", on<get_declaring_class>>,
    method<"deprecated getClass()", on<get_class>>,
    method<"hasType()", on<has_bits<VORN_TYPE_MASK>>>,
    method<"getType()", on<get_type>>,
    method<"deprecated isArray()", on<is_type<VORN_TYPE_MAY_BE_ARRAY>>>,
    method<"deprecated isCallable()", on<is_type<VORN_TYPE_MAY_BE_CALLABLE>>>,
    method<"allowsNull()", on<allows_null>>,
    method<"getPosition()", on<get_position>>,
    method<"isOptional()", on<is_optional>>,
    method<"isDefaultValueAvailable()", on<is_default_available>>,
    method<"getDefaultValue()", on<get_default_value>>,
    method<"isDefaultValueConstant()", on<is_default_constant>>,
    method<"getDefaultValueConstantName()", on<get_default_constant_name>>,
    method<"isVariadic()", on<has_bits<VORN_ARG_VARIADIC>>>,
    method<"isPromoted()", on<has_bits<VORN_ARG_PROMOTED>>>,
    method<"getAttributes(?string $name = null, int $flags = 0)", on<get_attributes>>,
    {},
};
constexpr class_property parameter_properties[] = { property<"public $name = \"\"">, {} };
constexpr class_description parameter_class = {
    .name = "ReflectionParameter",
    .interfaces = { &reflector_ptr },
    .methods = parameter_methods,
    .properties = parameter_properties,
    REFLECTION_RECORD,
};

} // namespace

const vorn_internal_arg_info& reflection_native_parameter(const vorn_function* function, uint32_t position)
{
    return function->internal_function.arg_info[position];
}

std::string_view reflection_parameter_name(const vorn_function* function, uint32_t position)
{
    if (!vorn_has_user_arg_info(function)) return reflection_native_parameter(function, position).name;
    const vorn_string* name = function->common.arg_info[position].name;
    return { name->val, name->len };
}

qval* reflection_find_default(const vorn_function* function, uint32_t position)
{
    if (!reflection_is_user_function(function)) return nullptr;
    vorn_op* op = function->op_array.opcodes;
    for (const vorn_op* end = op + function->op_array.last; op < end; op++) {
        const bool receives = op->opcode == VORN_RECV || op->opcode == VORN_RECV_INIT || op->opcode == VORN_RECV_VARIADIC;
        if (!receives || op->op1.num != position + 1) continue;
        return op->opcode == VORN_RECV_INIT ? reinterpret_cast<qval*>(reinterpret_cast<char*>(op) + op->op2.offset) : nullptr;
    }
    return nullptr;
}

void reflection_list_parameters(const reflection_record* self, vorn_function* function, qval* result)
{
    qval_set_empty_array(result);
    const uint32_t count = reflection_parameter_count(function);
    if (!count) return;
    qval_set_new_array(result, count);
    for (uint32_t position = 0; position < count; position++)
        append_made(result->arr, [&](qval* cell) {
            fill(reflection_new(cell, reflection_parameter_ptr), reflection_copy_trampoline(function), position, function->common.scope,
                self->closure(), self->keeper);
        });
}

void reflection_register_parameter() { reflection_parameter_ptr = register_class(parameter_class); }
