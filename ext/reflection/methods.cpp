/* ReflectionMethod: methods, their modifiers, and calling them with an object. */
#include "Vorn/objects/handlers.h"
#include "ext/reflection/records.h"

namespace {

/// "Class::method" in one string.
bool split_name(const vorn_string* text, vorn_string** class_name, vorn_string** method_name)
{
    const size_t colons = std::string_view(text->val, text->len).find("::");
    if (colons == std::string_view::npos) return false;
    *class_name = vorn_string_init(text->val, colons, false);
    *method_name = vorn_string_init(text->val + colons + 2, text->len - colons - 2, false);
    return true;
}

void reflect(reflection_record* self, vorn_class_entry* ce, vorn_object* object, vorn_string* name)
{
    vorn_function* function = reflection_get_method(ce, object, name);
    if (!function) return reflection_throw("Method %s::%s() does not exist", ce->name->val, name->val);
    reflection_forget(self);
    reflection_set_property(self, 0, vorn_string_hold(function->common.function_name));
    reflection_set_property(self, 1, vorn_string_hold(function->common.scope->name));
    self->target = function;
    self->ce = ce;
    self->kind = REFLECTION_KIND_FUNCTION;
    reflection_keep(self, function->common.fn_flags & VORN_FN_CALL_VIA_TRAMPOLINE ? object : nullptr);
}

void construct(reflection_record* self, qval* object_or_method, vorn_string* method)
{
    if (object_or_method->type == QVAL_TYPE_OBJECT) {
        if (!method) return vorn_argument_value_error(2, "cannot be null when argument #1 ($objectOrMethod) is an object");
        return reflect(self, object_or_method->obj->ce, object_or_method->obj, method);
    }
    vorn_string *class_name = object_or_method->str, *method_name = method;
    if (!method && !split_name(object_or_method->str, &class_name, &method_name))
        return vorn_argument_error(reflection_exception_ptr, 1, "must be a valid method name");
    if (vorn_class_entry* ce = reflection_find_class(class_name)) reflect(self, ce, nullptr, method_name);
    if (method) return;
    vorn_string_release(class_name);
    vorn_string_release(method_name);
}

template <uint32_t Flag> bool has_flag(vorn_function* method) { return method->common.fn_flags & Flag; }

vorn_string* to_string(reflection_record* self, vorn_function* method) { return reflection_function_text(method, self->ce); }

bool is_constructor(reflection_record* self, vorn_function* method)
{
    return method->common.fn_flags & VORN_FN_CONSTRUCTOR && self->ce->constructor && self->ce->constructor->common.scope == method->common.scope;
}
bool is_destructor(vorn_function* method) { return vorn_string_equals_literal_ci(method->common.function_name, "__destruct"); }

int64_t get_modifiers(vorn_function* method)
{
    return method->common.fn_flags & (VORN_ACC_VISIBILITY | VORN_ACC_STATIC | VORN_ACC_FINAL | VORN_ACC_ABSTRACT);
}

void get_declaring_class(vorn_function* method, qval* result) { vorn_reflection_class_factory(method->common.scope, result); }

void get_prototype(reflection_record* self, vorn_function* method, qval* result)
{
    vorn_function* prototype = method->common.prototype;
    if (!prototype) return reflection_throw("Method %s::%s does not have a prototype", self->ce->name->val, method->common.function_name->val);
    reflection_make_method(result, prototype->common.scope, prototype, nullptr);
}

void set_accessible(reflection_record* self, bool accessible) { self->ignores_visibility = accessible; }

/// Methods can be called with objects of their class only.
bool accepts(const vorn_function* method, const vorn_object* object)
{
    if (instanceof_function(object->ce, method->common.scope)) return true;
    reflection_throw("Given object is not an instance of the class this method was declared in");
    return false;
}

void get_closure(vorn_function* method, vorn_object* object, qval* result)
{
    vorn_class_entry* scope = method->common.scope;
    if (method->common.fn_flags & VORN_ACC_STATIC) return vorn_create_fake_closure(result, method, scope, scope, nullptr);
    if (!object) return vorn_argument_value_error(1, "cannot be null for non-static methods");
    if (!accepts(method, object)) return;
    qval this_value;
    qval_set_object(&this_value, object);
    if (object->ce == vorn_ce_closure && method->common.fn_flags & VORN_FN_CALL_VIA_TRAMPOLINE)
        qval_copy(result, &this_value);
    else
        vorn_create_fake_closure(result, method, scope, object->ce, &this_value);
}

void reflection_invoke_method(reflection_record* self, vorn_function* method, vorn_object* object, arguments list, qval* result)
{
    const char *class_name = method->common.scope->name->val, *name = method->common.function_name->val;
    const uint32_t flags = method->common.fn_flags;
    if (flags & VORN_ACC_ABSTRACT) return reflection_throw("Trying to invoke abstract method %s::%s()", class_name, name);
    if (!(flags & VORN_ACC_PUBLIC) && !self->ignores_visibility) {
        const char* visibility = flags & VORN_ACC_PROTECTED ? "protected" : "private";
        return reflection_throw("Trying to invoke %s method %s::%s() from scope %s", visibility, class_name, name, self->std.ce->name->val);
    }
    if (flags & VORN_ACC_STATIC)
        object = nullptr;
    else if (!object)
        return reflection_throw("Trying to invoke non static method %s::%s() without an object", class_name, name);
    else if (!accepts(method, object))
        return;
    vorn_fcall_info_cache target = { reflection_copy_trampoline(method), nullptr, self->ce, object };
    vorn_fcall_info info = { sizeof info, {}, result, list.values, object, list.count, list.named };
    if (vorn_call_function(&info, &target) != 0) reflection_throw("Invocation of method %s::%s() failed", class_name, name);
    reflection_take_result(result);
}

void invoke_with_table(reflection_record* self, vorn_function* method, vorn_object* object, vorn_array* table, qval* result)
{
    reflection_invoke_method(self, method, object, { nullptr, 0, table }, result);
}

constexpr vorn_function_entry method_methods[] = {
    method<"__construct(object|string $objectOrMethod, ?string $method = null)", construct>,
    method<"__toString(): string", on<to_string>>,
    method<"isPublic()", on<has_flag<VORN_ACC_PUBLIC>>>,
    method<"isPrivate()", on<has_flag<VORN_ACC_PRIVATE>>>,
    method<"isProtected()", on<has_flag<VORN_ACC_PROTECTED>>>,
    method<"isAbstract()", on<has_flag<VORN_ACC_ABSTRACT>>>,
    method<"isFinal()", on<has_flag<VORN_ACC_FINAL>>>,
    method<"isStatic()", on<has_flag<VORN_ACC_STATIC>>>,
    method<"isConstructor()", on<is_constructor>>,
    method<"isDestructor()", on<is_destructor>>,
    method<"getClosure(?object $object = null)", on<get_closure>>,
    method<"getModifiers()", on<get_modifiers>>,
    method<"invoke(?object $object, mixed ...$args)", on<reflection_invoke_method>>,
    method<"invokeArgs(?object $object, array $args)", on<invoke_with_table>>,
    method<"getDeclaringClass()", on<get_declaring_class>>,
    method<"getPrototype()", on<get_prototype>>,
    method<"setAccessible(bool $accessible)", set_accessible>,
    {},
};
constexpr class_property method_properties[] = { property<"public $name = \"\"">, property<"public $class = \"\"">, {} };
constexpr class_constant method_constants[] = {
    { "IS_STATIC", VORN_ACC_STATIC },
    { "IS_PUBLIC", VORN_ACC_PUBLIC },
    { "IS_PROTECTED", VORN_ACC_PROTECTED },
    { "IS_PRIVATE", VORN_ACC_PRIVATE },
    { "IS_ABSTRACT", VORN_ACC_ABSTRACT },
    { "IS_FINAL", VORN_ACC_FINAL },
    {},
};
constexpr class_description method_class = {
    .name = "ReflectionMethod",
    .parent = &reflection_function_abstract_ptr,
    .methods = method_methods,
    .properties = method_properties,
    .constants = method_constants,
    REFLECTION_RECORD,
};

} // namespace

vorn_function* reflection_get_method(vorn_class_entry* ce, vorn_object* object, vorn_string* name)
{
    if (object && ce == vorn_ce_closure && vorn_string_equals_literal_ci(name, "__invoke")) return vorn_get_closure_invoke_method(object);
    return static_cast<vorn_function*>(vorn_hash_find_ptr_lc(&ce->function_table, name));
}

void reflection_make_method(qval* result, vorn_class_entry* ce, vorn_function* function, vorn_object* closure, vorn_object* keeper)
{
    reflection_record* record = reflection_new(result, reflection_method_ptr);
    reflection_set_property(record, 0, vorn_string_hold(function->common.function_name));
    reflection_set_property(record, 1, vorn_string_hold(function->common.scope->name));
    record->target = function;
    record->ce = ce;
    record->kind = REFLECTION_KIND_FUNCTION;
    if (closure) {
        vorn_object_hold(closure);
        qval_set_object(&record->held, closure);
    }
    reflection_keep(record, closure ? closure : keeper);
}

void reflection_register_method() { reflection_method_ptr = register_class(method_class); }
