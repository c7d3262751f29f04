/* The class Closure: a function that remembers its scope, its $this and the variables it captured.

   Each closure owns a copy of the function record and of its table of static variables, in which the captured ones lie at fixed
   positions; instructions and literals are shared. A frame that runs the function counts the closure, so it may lose its last holder
   meanwhile. What instructions remember in the run-time cache holds for one scope: closures share a cache while they share a scope. */
#include "Vorn/objects/closures.h"

#include "Vorn/api/builders.h"
#include "Vorn/api/call.h"
#include "Vorn/api/class_builder.h"
#include "Vorn/api/classes.h"
#include "Vorn/api/print.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"
#include "Vorn/objects/handlers.h"
#include "Vorn/objects/interfaces.h"
#include "Vorn/objects/store.h"
#include "Vorn/vm/execute.h"

vorn_class_entry* vorn_ce_closure;

namespace {

vorn_object_handlers closure_handlers;

vorn_closure* closure_of(vorn_object* object) { return reinterpret_cast<vorn_closure*>(object); }
vorn_object* bound_object(const vorn_closure* closure) { return closure->this_ptr.type == QVAL_TYPE_OBJECT ? closure->this_ptr.obj : nullptr; }
bool is_user_function(const vorn_function* function) { return function->type != VORN_INTERNAL_FUNCTION; }

// --- Making closures

/// A closure of nothing, until the caller has all that belongs to its function.
vorn_closure* new_closure(vorn_class_entry* ce)
{
    auto* closure = static_cast<vorn_closure*>(_emalloc(sizeof(vorn_closure)));
    vorn_object_std_init(&closure->std, ce);
    closure->std.handlers = &closure_handlers;
    qval_set_undef(&closure->this_ptr);
    closure->func.type = VORN_INTERNAL_FUNCTION;
    closure->original_handler = nullptr;
    return closure;
}

/// Only reflection asks for a closure of nothing.
vorn_object* create_object(vorn_class_entry* ce)
{
    vorn_closure* closure = new_closure(ce);
    closure->func = {};
    closure->func.type = VORN_INTERNAL_FUNCTION;
    closure->called_scope = nullptr;
    return &closure->std;
}

/// Whether closures of this scope can use the function's own cache. The first scope that a closure's code meets claims it.
bool shares_cache(vorn_op_array* original, vorn_class_entry* scope)
{
    if (original->fn_flags & VORN_FN_HEAP_CACHE) return false; // it goes with another closure
    if (!vorn_map_ptr_get(original->run_time_cache)) {
        if (original->fn_flags & VORN_FN_CLOSURE && !(original->fn_flags & VORN_FN_IMMUTABLE)) original->scope = scope;
        vorn_init_func_run_time_cache(original);
    }
    return original->scope == scope;
}

void copy_user_function(vorn_closure* closure, vorn_op_array* original, vorn_class_entry* scope)
{
    void** own_cache = nullptr;
    if (!shares_cache(original, scope)) {
        // The block begins with the slot that points at the rest.
        own_cache = static_cast<void**>(_ecalloc(1, sizeof(void*) + size_t(original->cache_size)));
        own_cache[0] = own_cache + 1;
    }
    vorn_array* variables = nullptr;
    if (original->static_variables) {
        vorn_array* current = vorn_map_ptr_get(original->static_variables_ptr);
        variables = vorn_array_dup_positions(current ? current : original->static_variables);
    }
    vorn_op_array* copy = &closure->func.op_array;
    *copy = *original;
    copy->fn_flags |= VORN_FN_CLOSURE;
    if (copy->refcount) ++*copy->refcount;
    if (copy->function_name) vorn_string_hold(copy->function_name);
    copy->static_variables = variables;
    copy->static_variables_ptr = &copy->static_variables;
    if (own_cache) {
        copy->run_time_cache = own_cache;
        copy->fn_flags |= VORN_FN_HEAP_CACHE;
    }
}

void call_magic_method(vorn_execute_data* frame, qval* return_value);

void copy_native_function(vorn_closure* closure, const vorn_function* original)
{
    vorn_internal_function* copy = &closure->func.internal_function;
    *copy = original->internal_function;
    copy->fn_flags |= VORN_FN_CLOSURE;
    closure->original_handler = copy->handler;
    if (copy->handler == vorn_closure_call_internal) closure->original_handler = closure_of(vorn_closure_object(original))->original_handler;
    copy->handler = vorn_closure_call_internal;
    if (closure->original_handler == call_magic_method) vorn_string_hold(copy->function_name);
}

vorn_object* create(vorn_function* function, vorn_class_entry* scope, vorn_class_entry* called_scope, vorn_object* this_object)
{
    vorn_closure* closure = new_closure(vorn_ce_closure);
    // $this needs some scope.
    if (!scope && this_object) scope = vorn_ce_closure;
    if (is_user_function(function))
        copy_user_function(closure, &function->op_array, scope);
    else
        copy_native_function(closure, function);
    closure->func.common.scope = scope;
    closure->called_scope = called_scope;
    if (scope) {
        closure->func.common.fn_flags |= VORN_ACC_PUBLIC;
        if (this_object && !(closure->func.common.fn_flags & VORN_ACC_STATIC)) {
            vorn_object_hold(this_object);
            qval_set_object(&closure->this_ptr, this_object);
        }
    }
    return &closure->std;
}

void free_closure(vorn_object* object)
{
    vorn_closure* closure = closure_of(object);
    vorn_object_std_dtor(object);
    if (is_user_function(&closure->func))
        destroy_op_array(&closure->func.op_array);
    else if (closure->original_handler == call_magic_method)
        vorn_string_release(closure->func.common.function_name);
    qval_release(&closure->this_ptr);
}

vorn_object* clone_closure(vorn_object* object)
{
    vorn_closure* closure = closure_of(object);
    return create(&closure->func, closure->func.common.scope, closure->called_scope, bound_object(closure));
}

// --- Calling

int get_closure(vorn_object* object, vorn_class_entry** scope, vorn_function** function, vorn_object** this_object, bool)
{
    vorn_closure* closure = closure_of(object);
    *function = &closure->func;
    *scope = closure->called_scope;
    if (this_object) *this_object = bound_object(closure);
    return 0;
}

arguments arguments_of(vorn_execute_data* frame)
{
    vorn_array* named = frame->This.type_info & VORN_CALL_HAS_EXTRA_NAMED_PARAMS ? frame->extra_named_params : nullptr;
    return { vorn_frame_variable(frame, 0), vorn_frame_num_args(frame), named };
}

/// Hands the arguments on as they are. The result stays null when the call throws.
void call(vorn_function* function, vorn_class_entry* called_scope, vorn_object* object, arguments list, qval* result)
{
    vorn_fcall_info info = { sizeof info, {}, result, list.values, object, list.count, list.named };
    vorn_fcall_info_cache cache = { function, nullptr, called_scope, object };
    if (vorn_call_function(&info, &cache) != 0 || result->type == QVAL_TYPE_UNDEF) qval_set_null(result);
}

void invoke(vorn_execute_data* frame, qval* return_value)
{
    vorn_function* trampoline = frame->func;
    vorn_closure* closure = closure_of(frame->This.obj);
    call(&closure->func, closure->called_scope, bound_object(closure), arguments_of(frame), return_value);
    vorn_free_trampoline(trampoline);
}

/// What a closure of a method that does not exist runs: the function's name is the method's.
void call_magic_method(vorn_execute_data* frame, qval* return_value)
{
    vorn_function* function = frame->func;
    vorn_class_entry* scope = function->common.scope;
    const bool is_static = function->common.fn_flags & VORN_ACC_STATIC;
    const arguments list = arguments_of(frame);
    vorn_array* packed = vorn_new_array(list.count);
    for (uint32_t i = 0; i < list.count; i++) {
        qval_hold(&list.values[i]);
        vorn_hash_next_index_insert(packed, &list.values[i]);
    }
    if (list.named) {
        for (vorn_element element : elements(list.named)) {
            qval_hold(&element.val);
            vorn_hash_update(packed, element.key, &element.val);
        }
    }
    qval parameters[2];
    qval_set_string(&parameters[0], function->common.function_name);
    qval_set_array(&parameters[1], packed);
    vorn_object* object = is_static ? nullptr : frame->This.obj;
    call(is_static ? scope->callstatic : scope->call, is_static ? frame->This.ce : object->ce, object, { parameters, 2, nullptr }, return_value);
    qval_release(&parameters[1]);
}

vorn_function* get_method(vorn_object** object, vorn_string* name, const qval* lower_case_key)
{
    if (vorn_string_equals_literal_ci(name, "__invoke")) return vorn_get_closure_invoke_method(*object);
    return vorn_std_get_method(object, name, lower_case_key);
}

// --- Binding

bool refuse(const char* format, const char* first = "", const char* second = "", const char* third = "")
{
    vorn_error(E_WARNING, format, first, second, third);
    return false;
}

bool may_bind(const vorn_closure* closure, const vorn_object* new_this, const vorn_class_entry* new_scope)
{
    const vorn_function_common& function = closure->func.common;
    const bool is_fake = function.fn_flags & VORN_FN_FAKE_CLOSURE, is_static = function.fn_flags & VORN_ACC_STATIC;
    if (new_this) {
        if (is_static) return refuse("Cannot bind an instance to a static closure");
        if (is_fake && function.scope && !instanceof_function(new_this->ce, function.scope))
            return refuse(
                "Cannot bind method %s::%s() to object of class %s", function.scope->name->val, function.function_name->val, new_this->ce->name->val);
    } else if (is_fake) {
        if (function.scope && !is_static) return refuse("Cannot unbind $this of method");
    } else if (bound_object(closure) && function.fn_flags & VORN_FN_USES_THIS)
        return refuse("Cannot unbind $this of closure using $this");

    if (new_scope == function.scope) return true;
    if (is_fake) return refuse("Cannot rebind scope of closure created from %s", function.scope ? "method" : "function");
    if (new_scope && new_scope->type == VORN_INTERNAL_CLASS) return refuse("Cannot bind closure to scope of internal class %s", new_scope->name->val);
    return true;
}

/// `new_scope` null: the scope stays.
vorn_object* bind_to(vorn_object* self, vorn_object* new_this, qval* new_scope)
{
    vorn_closure* closure = closure_of(self);
    vorn_class_entry* scope = closure->func.common.scope;
    if (new_scope && new_scope->type != QVAL_TYPE_STRING)
        scope = new_scope->type == QVAL_TYPE_OBJECT ? new_scope->obj->ce : nullptr;
    else if (new_scope && !vorn_string_equals_literal(new_scope->str, "static")) {
        scope = vorn_lookup_class(new_scope->str);
        if (!scope) {
            if (!executor_globals.exception) refuse("Class \"%s\" not found", new_scope->str->val);
            return nullptr;
        }
    }
    if (!may_bind(closure, new_this, scope)) return nullptr;
    return create(&closure->func, scope, new_this ? new_this->ce : scope, new_this);
}

/// Binds for one call.
void call_with(vorn_object* self, vorn_object* new_this, arguments rest, qval* return_value)
{
    vorn_closure* closure = closure_of(self);
    vorn_class_entry* scope = new_this->ce;
    if (!may_bind(closure, new_this, scope)) return;
    // A generator outlives the call and leaves $this to its closure.
    const bool needs_own = closure->func.common.scope != scope || closure->func.common.fn_flags & VORN_FN_GENERATOR;
    if (!is_user_function(&closure->func) || !needs_own) return call(&closure->func, scope, new_this, rest, return_value);
    vorn_object* bound = create(&closure->func, scope, scope, new_this);
    call(&closure_of(bound)->func, scope, new_this, rest, return_value);
    vorn_object_release(bound);
}

// --- Closures of other callables

vorn_internal_arg_info any_arguments[2] = { {}, { { .name = "arguments" }, { nullptr, VORN_ARG_VARIADIC }, nullptr } };

/// The trampoline is for one call; what the closure runs makes that call anew each time.
void create_from_trampoline(qval* result, const vorn_fcall_info_cache& target)
{
    const vorn_function_common& trampoline = target.function_handler->common;
    vorn_function function = { .op_array = {} }; // the whole union
    function.type = VORN_INTERNAL_FUNCTION;
    function.common.fn_flags = (trampoline.fn_flags & (VORN_ACC_STATIC | VORN_FN_RETURNS_REFERENCE)) | VORN_FN_VARIADIC;
    function.common.function_name = trampoline.function_name;
    function.common.scope = trampoline.scope;
    function.internal_function.arg_info = any_arguments + 1;
    function.internal_function.handler = call_magic_method;
    qval object;
    if (target.object) qval_set_object(&object, target.object);
    vorn_create_fake_closure(result, &function, trampoline.scope, target.called_scope, target.object ? &object : nullptr);
}

void from_callable(unchecked callback, qval* return_value)
{
    qval* callable = qval_deref(callback.value);
    if (callable->type == QVAL_TYPE_OBJECT && callable->obj->ce == vorn_ce_closure) {
        qval_copy(return_value, callable);
        return;
    }
    vorn_fcall_info_cache target;
    char* reason = nullptr;
    const bool is_callable = vorn_is_callable_ex(callable, nullptr, 0, nullptr, &target, &reason);
    vorn_function* function = is_callable ? target.function_handler : nullptr;
    const bool is_trampoline = function && function->common.fn_flags & VORN_FN_CALL_VIA_TRAMPOLINE;
    if (!function || (is_trampoline && function->common.scope == vorn_ce_closure)) {
        if (reason)
            vorn_type_error("Failed to create closure from callable: %s", reason);
        else if (!executor_globals.exception)
            vorn_type_error("Failed to create closure from callable");
    } else if (is_trampoline)
        create_from_trampoline(return_value, target);
    else {
        qval object;
        if (target.object) qval_set_object(&object, target.object);
        vorn_create_fake_closure(return_value, function, function->common.scope, target.called_scope, target.object ? &object : nullptr);
    }
    if (reason) _efree(reason);
    if (function) vorn_release_fcall_info_cache(&target);
}

// --- What a closure shows

vorn_array* captured_variables(vorn_closure* closure)
{
    if (!is_user_function(&closure->func) || !closure->func.op_array.static_variables) return nullptr;
    return vorn_map_ptr_get(closure->func.op_array.static_variables_ptr);
}

void add_parameters(qval* list, const vorn_closure* closure)
{
    const vorn_function_common& function = closure->func.common;
    const bool has_user_info = vorn_has_user_arg_info(&closure->func);
    const uint32_t count = function.num_args + (function.fn_flags & VORN_FN_VARIADIC ? 1 : 0);
    for (uint32_t i = 0; i < count; i++) {
        const char* name
            = has_user_info ? function.arg_info[i].name->val : reinterpret_cast<const vorn_internal_arg_info*>(function.arg_info)[i].name;
        const char* mode = function.arg_info[i].type.type_mask & VORN_ARG_SEND_MODE ? "&" : "";
        vorn_string* key = name ? vorn_strpprintf(0, "%s$%s", mode, name) : vorn_strpprintf(0, "%s$param%d", mode, int(i + 1));
        add_assoc_string_ex(list, key->val, key->len, i < function.required_num_args ? "<required>" : "<optional>");
        vorn_string_release(key);
    }
}

vorn_array* get_debug_info(vorn_object* object, int* is_temp)
{
    vorn_closure* closure = closure_of(object);
    *is_temp = 1;
    qval info, part;
    qval_set_new_array(&info, 8);
    if (vorn_array* variables = captured_variables(closure)) {
        variables = vorn_array_dup(variables);
        for (vorn_element variable : elements(variables)) {
            if (variable.val.type != QVAL_TYPE_CONSTANT_AST) continue;
            qval text;
            qval_set_text(&text, "<constant ast>");
            qval_replace(&variable.val, &text);
        }
        qval_set_array(&part, variables);
        add_assoc_qval(&info, "static", &part);
    }
    if (closure->this_ptr.type == QVAL_TYPE_OBJECT) {
        qval_copy(&part, &closure->this_ptr);
        add_assoc_qval(&info, "this", &part);
    }
    if (closure->func.common.num_args || closure->func.common.fn_flags & VORN_FN_VARIADIC) {
        qval_set_new_array(&part, 8);
        add_parameters(&part, closure);
        add_assoc_qval(&info, "parameter", &part);
    }
    return info.arr;
}

vorn_array* get_gc(vorn_object* object, qval** slots, int* count)
{
    vorn_closure* closure = closure_of(object);
    *slots = &closure->this_ptr;
    *count = closure->this_ptr.type == QVAL_TYPE_OBJECT;
    return captured_variables(closure);
}

int compare(qval* first, qval* second)
{
    const bool both = first->type == QVAL_TYPE_OBJECT && second->type == QVAL_TYPE_OBJECT && first->obj->ce == second->obj->ce;
    return both ? first->obj != second->obj : vorn_std_compare_objects(first, second);
}

// --- What a closure refuses

void no_properties() { vorn_throw_error(nullptr, "Closure object cannot have properties"); }
void no_instances() { vorn_throw_error(nullptr, "Instantiation of class Closure is not allowed"); }

qval* read_property(vorn_object*, vorn_string*, int, void**, qval*)
{
    no_properties();
    return &executor_globals.null_qval;
}
qval* write_property(vorn_object*, vorn_string*, qval* value, void**)
{
    no_properties();
    return value;
}
qval* get_property_address(vorn_object*, vorn_string*, int, void**)
{
    no_properties();
    return nullptr;
}
int has_property(vorn_object*, vorn_string*, int, void**)
{
    no_properties();
    return false;
}
void unset_property(vorn_object*, vorn_string*, void**) { no_properties(); }
vorn_function* get_constructor(vorn_object*)
{
    no_instances();
    return nullptr;
}

constexpr vorn_function_entry closure_methods[] = {
    method<"private __construct()", [](vorn_object*) { no_instances(); }>,
    method<"static bind(Closure $closure, ?object $newThis, object|string|null $newScope = \"static\"): ?Closure", bind_to>,
    method<"bindTo(?object $newThis, object|string|null $newScope = \"static\"): ?Closure", bind_to>,
    method<"call(object $newThis, mixed ...$args): mixed", call_with>,
    method<"static fromCallable(callable $callback): Closure", from_callable>,
    {},
};

constexpr class_description closure_class = {
    .name = "Closure",
    .flags = VORN_CLASS_FINAL,
    .methods = closure_methods,
    .create_object = create_object,
    .serialize = vorn_class_serialize_deny,
    .unserialize = vorn_class_unserialize_deny,
};

} // namespace

void vorn_create_closure(qval* result, vorn_function* function, vorn_class_entry* scope, vorn_class_entry* called_scope, qval* this_value)
{
    vorn_object* this_object = this_value && this_value->type == QVAL_TYPE_OBJECT ? this_value->obj : nullptr;
    qval_set_object(result, create(function, scope, called_scope, this_object));
}

void vorn_create_fake_closure(qval* result, vorn_function* function, vorn_class_entry* scope, vorn_class_entry* called_scope, qval* this_value)
{
    vorn_create_closure(result, function, scope, called_scope, this_value);
    closure_of(result->obj)->func.common.fn_flags |= VORN_FN_FAKE_CLOSURE;
}

const vorn_function* vorn_get_closure_method_def(vorn_object* closure) { return &closure_of(closure)->func; }
qval* vorn_get_closure_this_ptr(qval* closure) { return &closure_of(closure->obj)->this_ptr; }

vorn_function* vorn_get_closure_invoke_method(vorn_object* object)
{
    const vorn_function& function = closure_of(object)->func;
    auto* record = static_cast<vorn_function*>(_emalloc(sizeof(vorn_function)));
    *record = {};
    record->common = function.common;
    constexpr uint32_t kept = VORN_FN_RETURNS_REFERENCE | VORN_FN_VARIADIC | VORN_FN_HAS_RETURN_TYPE;
    record->type = VORN_INTERNAL_FUNCTION;
    record->common.fn_flags = VORN_ACC_PUBLIC | VORN_FN_CALL_VIA_TRAMPOLINE | (function.common.fn_flags & kept);
    if (vorn_has_user_arg_info(&function)) record->common.fn_flags |= VORN_FN_USER_ARG_INFO;
    record->common.function_name = vorn_known_string(VORN_STR_MAGIC_INVOKE);
    record->common.scope = vorn_ce_closure;
    record->common.prototype = nullptr;
    record->internal_function.handler = invoke;
    return record;
}

/// The frame of a closure's function counts the closure: this is where a native one gives that up.
void vorn_closure_call_internal(vorn_execute_data* frame, qval* return_value)
{
    vorn_object* closure = vorn_closure_object(frame->func);
    closure_of(closure)->original_handler(frame, return_value);
    if (frame->This.type_info & VORN_CALL_CLOSURE) vorn_object_release(closure);
}

void vorn_closure_bind_var(qval* closure, uint32_t slot, qval* value)
{
    vorn_array* variables = closure_of(closure->obj)->func.op_array.static_variables;
    auto* variable = reinterpret_cast<qval*>(reinterpret_cast<char*>(variables->buckets) + slot);
    qval old;
    qval_copy_value(&old, variable);
    qval_copy_value(variable, value);
    // An arrow function captures what is undefined, too.
    if (value->type == QVAL_TYPE_UNDEF && old.type != QVAL_TYPE_UNDEF) variables->element_count--;
    qval_release(&old);
}

void vorn_register_closure_ce()
{
    closure_handlers = std_object_handlers;
    closure_handlers.free_obj = free_closure;
    closure_handlers.clone_obj = clone_closure;
    closure_handlers.read_property = read_property;
    closure_handlers.write_property = write_property;
    closure_handlers.get_property_ptr_ptr = get_property_address;
    closure_handlers.has_property = has_property;
    closure_handlers.unset_property = unset_property;
    closure_handlers.get_method = get_method;
    closure_handlers.get_constructor = get_constructor;
    closure_handlers.get_debug_info = get_debug_info;
    closure_handlers.get_closure = get_closure;
    closure_handlers.get_gc = get_gc;
    closure_handlers.compare = compare;
    vorn_ce_closure = register_class(closure_class);
}
