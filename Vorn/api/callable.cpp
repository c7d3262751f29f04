/* What is callable from a frame, and why not; names of callables; the argument arrays of call records.

   A value is resolved step by step: class part, then method, then access. Looking up a class can run the autoloader. A result that
   forwards to __call is a trampoline of its own for one call: whoever does not call it releases the cache. */
#include "Vorn/api/call.h"

#include <string_view>

#include "Vorn/api/classes.h"
#include "Vorn/api/parse.h"
#include "Vorn/api/print.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/owned.h"
#include "Vorn/objects/closures.h"
#include "Vorn/objects/handlers.h"
#include "Vorn/objects/properties.h"
#include "Vorn/objects/store.h"
#include "Vorn/vm/execute.h"
#include "Vorn/vm/variables.h"

const vorn_fcall_info empty_fcall_info = {};
const vorn_fcall_info_cache empty_fcall_info_cache = {};

namespace {

/// What vorn_keep_callable makes, and no script can: [function, object or class, the callable as it was given]. No function: a fourth value names
/// a method that goes to __call or __callStatic.
bool is_resolved(const qval* callable)
{
    return callable->type == QVAL_TYPE_ARRAY && callable->arr->element_count >= 3 && vorn_hash_value_at(callable->arr, 0)->type == QVAL_TYPE_PTR;
}

struct resolver {
    vorn_execute_data* frame;
    uint32_t flags;
    vorn_fcall_info_cache& cache;
    char** error;
    /// The class was named: its own method is meant, not one that an object's class puts in its place.
    bool strict_class = false;

    template <typename... Arguments> bool refuse(const char* format, Arguments... arguments)
    {
        if (error) vorn_spprintf_unchecked(error, 0, format, arguments...);
        return false;
    }
    bool is_silent() const { return flags & VORN_CALLABLE_SILENT; }
    vorn_class_entry* frame_scope() const { return frame && frame->func ? frame->func->common.scope : nullptr; }

    /// The frame's called class, when it is `ce` or derived from it.
    vorn_class_entry* called_as(vorn_class_entry* ce) const
    {
        vorn_class_entry* called = vorn_get_called_scope(frame);
        return called && instanceof_function(called, ce) ? called : ce;
    }
    void take_relative_class(vorn_class_entry* calling, vorn_class_entry* called)
    {
        cache.calling_scope = calling;
        cache.called_scope = called;
        if (!cache.object) cache.object = vorn_get_this_object(frame);
    }

    bool resolve_relative_class(std::string_view name, vorn_class_entry* scope, bool* known)
    {
        *known = true;
        if (name == "self") {
            if (!scope) return refuse("cannot access \"self\" when no class scope is active");
            take_relative_class(scope, called_as(scope));
            return true;
        }
        strict_class = true;
        if (name == "parent") {
            if (!scope) return refuse("cannot access \"parent\" when no class scope is active");
            if (!scope->parent) return refuse("cannot access \"parent\" when current class scope has no parent");
            take_relative_class(scope->parent, called_as(scope->parent));
            return true;
        }
        if (name == "static") {
            vorn_class_entry* called = vorn_get_called_scope(frame);
            if (!called) return refuse("cannot access \"static\" when no class scope is active");
            take_relative_class(called, called);
            return true;
        }
        *known = false;
        return false;
    }

    bool resolve_class(vorn_string* name, vorn_class_entry* scope)
    {
        vorn_string* lower = vorn_string_tolower(name);
        bool known;
        bool found = resolve_relative_class(view(lower), scope, &known);
        vorn_string_release(lower);
        if (known) return found;

        vorn_class_entry* ce = vorn_lookup_class(name);
        if (!ce) return refuse("class \"%s\" not found", name->val);
        cache.calling_scope = ce;
        vorn_class_entry* from = frame_scope();
        if (from && !cache.object) {
            vorn_object* object = vorn_get_this_object(frame);
            if (object && instanceof_function(object->ce, from) && instanceof_function(from, ce)) {
                cache.object = object;
                cache.called_scope = object->ce;
            } else
                cache.called_scope = ce;
        } else
            cache.called_scope = cache.object ? cache.object->ce : ce;
        return true;
    }

    bool resolve_function(vorn_string* name)
    {
        if (name->val[0] == '\\') {
            vorn_string* lower = vorn_string_alloc(name->len - 1, false);
            vorn_str_tolower_copy(lower->val, name->val + 1, name->len - 1);
            cache.function_handler = vorn_fetch_function(lower);
            vorn_string_release(lower);
        } else if (!(cache.function_handler = vorn_fetch_function(name))) {
            vorn_string* lower = vorn_string_tolower(name);
            if (lower != name) cache.function_handler = vorn_fetch_function(lower);
            vorn_string_release(lower);
        }
        return cache.function_handler != nullptr;
    }

    vorn_function* declared_method(vorn_string* lower_name) const
    {
        vorn_class_entry* ce = cache.calling_scope;
        if (strict_class && ce->constructor && vorn_string_equals_literal(lower_name, "__construct")) return ce->constructor;
        auto* method = static_cast<vorn_function*>(vorn_hash_find_ptr(&ce->function_table, lower_name));
        if (!method) return nullptr;
        vorn_class_entry* scope = frame_scope();
        if (method->common.fn_flags & VORN_ACC_CHANGED && !strict_class && scope && instanceof_function(method->common.scope, scope)) {
            auto* own = static_cast<vorn_function*>(vorn_hash_find_ptr(&scope->function_table, lower_name));
            if (own && own->common.fn_flags & VORN_ACC_PRIVATE && own->common.scope == scope) return own;
        }
        const bool has_handler = cache.object ? ce->call != nullptr : ce->callstatic != nullptr;
        return has_handler && !vorn_scope_may_call(method, scope) ? nullptr : method;
    }

    /// Asks the object or the class, which may answer with a trampoline.
    vorn_function* method_from_handlers(vorn_string* name, vorn_class_entry* given_scope)
    {
        vorn_class_entry* ce = cache.calling_scope;
        if (cache.object && ce == given_scope) {
            if (strict_class && ce->call) return vorn_get_call_trampoline_func(ce, name, false);
            vorn_function* method = cache.object->handlers->get_method(&cache.object, name, nullptr);
            if (method && strict_class && (!method->common.scope || !instanceof_function(ce, method->common.scope))) {
                vorn_fcall_info_cache unwanted = { method, nullptr, nullptr, nullptr };
                vorn_release_fcall_info_cache(&unwanted);
                return nullptr;
            }
            return method;
        }
        vorn_function* method = ce->get_static_method ? ce->get_static_method(ce, name) : vorn_std_get_static_method(ce, name, nullptr);
        if (method && method->common.fn_flags & VORN_FN_CALL_VIA_TRAMPOLINE && !cache.object) {
            vorn_object* object = vorn_get_this_object(frame);
            if (object && instanceof_function(object->ce, ce)) cache.object = object;
        }
        return method;
    }

    bool check_method()
    {
        const vorn_function* method = cache.function_handler;
        const char *class_name = cache.calling_scope->name->val, *name = method->common.function_name->val;
        const uint32_t access = method->common.fn_flags;
        if (access & VORN_ACC_ABSTRACT) return refuse("cannot call abstract method %s::%s()", class_name, name);
        if (!cache.object && !(access & VORN_ACC_STATIC)) return refuse("non-static method %s::%s() cannot be called statically", class_name, name);
        if (!vorn_scope_may_call(method, frame_scope()))
            return refuse("cannot access %s method %s::%s()", vorn_visibility_name(access), class_name, name);
        return true;
    }

    bool resolve_method(vorn_string* name, vorn_class_entry* given_scope)
    {
        vorn_string* lower = vorn_string_tolower(name);
        cache.function_handler = declared_method(lower);
        vorn_string_release(lower);
        if (!cache.function_handler) cache.function_handler = method_from_handlers(name, given_scope);
        if (!cache.function_handler) {
            if (!is_silent() && !(error && *error)) refuse("class %s does not have a method \"%s\"", cache.calling_scope->name->val, name->val);
            return false;
        }
        if (!(cache.function_handler->common.fn_flags & VORN_FN_CALL_VIA_TRAMPOLINE) && !check_method()) return false;
        if (cache.object) {
            cache.called_scope = cache.object->ce;
            if (cache.function_handler->common.fn_flags & VORN_ACC_STATIC) cache.object = nullptr;
        }
        return true;
    }

    /// "function", "Class::method", or a method of the calling scope found so far.
    bool resolve_name(vorn_string* name)
    {
        vorn_class_entry* given_scope = cache.calling_scope;
        if (!given_scope && resolve_function(name)) return true;

        const member_name parts(view(name));
        if (!parts) {
            if (given_scope) return resolve_method(name, given_scope);
            return is_silent() ? false : refuse("function \"%s\" not found or invalid function name", name->val);
        }
        if (!parts.class_name->len) return refuse("invalid function name");

        if (!resolve_class(parts.class_name, given_scope ? given_scope : frame_scope())) return false;
        if (given_scope && !instanceof_function(given_scope, cache.calling_scope))
            return refuse("class %s is not a subclass of %s", given_scope->name->val, cache.calling_scope->name->val);
        return resolve_method(parts.member, given_scope);
    }

    bool take_resolved(const vorn_array* parts)
    {
        const qval& target = parts->cells[1];
        cache.function_handler = static_cast<vorn_function*>(parts->cells[0].ptr);
        cache.object = target.type == QVAL_TYPE_OBJECT ? target.obj : nullptr;
        cache.called_scope = cache.object ? cache.object->ce : static_cast<vorn_class_entry*>(target.ptr);
        if (!cache.function_handler) cache.function_handler = vorn_get_call_trampoline_func(cache.called_scope, parts->cells[3].str, !cache.object);
        return true;
    }

    /// [object or class, method]
    bool resolve_pair(const vorn_array* array)
    {
        if (array->element_count != 2) return refuse("array must have exactly two members");
        qval *target = vorn_hash_index_find(array, 0), *method = vorn_hash_index_find(array, 1);
        if (target) target = qval_deref(target);
        if (method) method = qval_deref(method);
        if (!target || (target->type != QVAL_TYPE_STRING && target->type != QVAL_TYPE_OBJECT))
            return refuse("first array member is not a valid class name or object");
        if (!method || method->type != QVAL_TYPE_STRING) return refuse("second array member is not a valid method");

        if (target->type == QVAL_TYPE_OBJECT) {
            cache.calling_scope = target->obj->ce;
            cache.object = target->obj;
        }
        if (flags & VORN_CALLABLE_SYNTAX_ONLY) {
            cache.called_scope = cache.calling_scope;
            return true;
        }
        qval held[2]; // both can be variables, which an autoloader can change
        qval_copy(&held[0], target);
        qval_copy(&held[1], method);
        const bool found = (held[0].type == QVAL_TYPE_OBJECT || resolve_class(held[0].str, frame_scope())) && resolve_name(held[1].str);
        qval_release(&held[0]);
        qval_release(&held[1]);
        return found;
    }

    bool resolve(qval* callable, vorn_object* object)
    {
        callable = qval_deref(callable);
        switch (callable->type) {
        case QVAL_TYPE_STRING:
            if (object) {
                cache.object = object;
                cache.calling_scope = object->ce;
            }
            if (flags & VORN_CALLABLE_SYNTAX_ONLY) {
                cache.called_scope = cache.calling_scope;
                return true;
            }
            return resolve_name(callable->str);
        case QVAL_TYPE_ARRAY: return is_resolved(callable) ? take_resolved(callable->arr) : resolve_pair(callable->arr);
        case QVAL_TYPE_OBJECT: {
            vorn_object* target = callable->obj;
            if (target->handlers->get_closure
                && target->handlers->get_closure(target, &cache.calling_scope, &cache.function_handler, &cache.object, true) == 0) {
                cache.called_scope = cache.calling_scope;
                return true;
            }
            break;
        }
        }
        return refuse("no array or string given");
    }
};

vorn_string* method_display_name(const vorn_string* class_name, const char* method, size_t length)
{
    return vorn_string_concat3(class_name->val, class_name->len, "::", 2, method, length);
}

vorn_string* display_name_of(const vorn_object* object, const char* method, size_t length)
{
    vorn_string* class_name = object->handlers->get_class_name(object);
    vorn_string* name = method_display_name(class_name, method, length);
    vorn_string_release(class_name);
    return name;
}

/// Makes room for so many arguments in place of those before.
void make_room(vorn_fcall_info* info, uint32_t count)
{
    vorn_fcall_info_args_clear(info, !count);
    if (!count) return;
    info->params = static_cast<qval*>(_erealloc(info->params, count * sizeof(qval)));
    info->param_count = count;
}

} // namespace

bool vorn_is_callable_at_frame(
    qval* callable, vorn_object* object, vorn_execute_data* frame, uint32_t flags, vorn_fcall_info_cache* cache, char** error)
{
    vorn_fcall_info_cache local;
    vorn_fcall_info_cache& target = cache ? *cache : local;
    target = {};
    if (error) *error = nullptr;
    resolver state{ frame, flags, target, error };
    bool result = state.resolve(callable, object);
    if (!cache) vorn_release_fcall_info_cache(&local);
    return result;
}

bool vorn_is_callable_ex(qval* callable, vorn_object* object, uint32_t flags, vorn_string** name, vorn_fcall_info_cache* cache, char** error)
{
    vorn_execute_data* frame = executor_globals.current_execute_data;
    while (frame && !vorn_frame_runs_user_code(frame)) frame = frame->prev_execute_data;
    bool result = vorn_is_callable_at_frame(callable, object, frame, flags, cache, error);
    if (name) *name = vorn_get_callable_name_ex(callable, object);
    return result;
}

bool vorn_is_callable(qval* callable, uint32_t flags, vorn_string** name)
{
    return vorn_is_callable_ex(callable, nullptr, flags, name, nullptr, nullptr);
}

void vorn_hold_callable(qval* callable)
{
    if (callable->type != QVAL_TYPE_ARRAY || callable->arr->element_count != 2) return;
    for (int64_t position = 0; position < 2; position++) {
        qval* part = vorn_hash_index_find(callable->arr, position);
        if (!part || part->type != QVAL_TYPE_REFERENCE) continue;
        part = vorn_hash_index_find(vorn_array_separate(callable), position);
        unwrap_reference(part);
    }
}

bool vorn_make_callable(qval* callable, vorn_string** name)
{
    vorn_fcall_info_cache cache;
    if (!vorn_is_callable_ex(callable, nullptr, 0, name, &cache, nullptr)) return false;
    if (callable->type == QVAL_TYPE_STRING && cache.calling_scope) {
        qval parts[2], old;
        qval_set_string(&parts[0], vorn_string_hold(cache.calling_scope->name));
        qval_set_string(&parts[1], vorn_string_hold(cache.function_handler->common.function_name));
        qval_copy_value(&old, callable);
        qval_set_array(callable, vorn_new_pair(&parts[0], &parts[1]));
        qval_release(&old);
    }
    vorn_release_fcall_info_cache(&cache);
    return true;
}

void vorn_keep_callable(qval* kept, qval* callable)
{
    qval_copy_deref(kept, callable);
    vorn_hold_callable(kept);
    vorn_fcall_info_cache target;
    if (!vorn_is_callable_ex(kept, nullptr, VORN_CALLABLE_SILENT, nullptr, &target, nullptr)) return;
    const vorn_function_common& function = target.function_handler->common;
    const bool is_magic = function.fn_flags & VORN_FN_CALL_VIA_TRAMPOLINE;
    if (is_magic && function.scope == vorn_ce_closure) return vorn_release_fcall_info_cache(&target); // its __invoke is open to everyone
    vorn_array* parts = vorn_new_packed_array(4);
    qval_set_ptr(vorn_packed_next(parts), is_magic ? nullptr : target.function_handler);
    if (target.object) {
        vorn_object_hold(target.object);
        qval_set_object(vorn_packed_next(parts), target.object);
    } else
        qval_set_ptr(vorn_packed_next(parts), target.called_scope);
    qval_copy_value(vorn_packed_next(parts), kept);
    if (is_magic) qval_set_string(vorn_packed_next(parts), vorn_string_hold(function.function_name));
    qval_set_array(kept, parts);
    vorn_release_fcall_info_cache(&target);
}

qval* vorn_callable_as_given(qval* kept) { return is_resolved(kept) ? &kept->arr->cells[2] : kept; }

vorn_string* vorn_get_callable_name_ex(qval* callable, vorn_object* object)
{
    callable = vorn_callable_as_given(qval_deref(callable));
    switch (callable->type) {
    case QVAL_TYPE_STRING:
        if (object) return method_display_name(object->ce->name, callable->str->val, callable->str->len);
        return vorn_string_hold(callable->str);
    case QVAL_TYPE_ARRAY: {
        qval *target = vorn_hash_index_find(callable->arr, 0), *method = vorn_hash_index_find(callable->arr, 1);
        if (target) target = qval_deref(target);
        if (method) method = qval_deref(method);
        if (callable->arr->element_count == 2 && target && method && method->type == QVAL_TYPE_STRING) {
            if (target->type == QVAL_TYPE_OBJECT) return display_name_of(target->obj, method->str->val, method->str->len);
            if (target->type == QVAL_TYPE_STRING) return method_display_name(target->str, method->str->val, method->str->len);
        }
        return vorn_string_hold(vorn_known_string(VORN_STR_ARRAY_CAPITALIZED));
    }
    case QVAL_TYPE_OBJECT: return display_name_of(callable->obj, VORN_LITERAL("__invoke"));
    default: return qval_get_string_func(callable);
    }
}

vorn_string* vorn_get_callable_name(qval* callable) { return vorn_get_callable_name_ex(callable, nullptr); }

int vorn_fcall_info_init(qval* callable, uint32_t flags, vorn_fcall_info* info, vorn_fcall_info_cache* cache, vorn_string** name, char** error)
{
    if (!vorn_is_callable_ex(callable, nullptr, flags, name, cache, error)) return -1;
    *info = { sizeof *info, {}, nullptr, nullptr, cache->object, 0, nullptr };
    qval_copy_value(&info->function_name, callable);
    return 0;
}

void vorn_release_fcall_info_cache(vorn_fcall_info_cache* cache)
{
    vorn_function* function = cache->function_handler;
    if (!function || !(function->common.fn_flags & VORN_FN_CALL_VIA_TRAMPOLINE)) return;
    vorn_give_trampoline_back(function);
    cache->function_handler = nullptr;
}

void vorn_fcall_info_args_clear(vorn_fcall_info* info, bool free_memory)
{
    if (!info->params) return;
    for (uint32_t i = 0; i < info->param_count; i++) qval_release(&info->params[i]);
    if (free_memory) {
        _efree(info->params);
        info->params = nullptr;
    }
    info->param_count = 0;
}

void vorn_fcall_info_args_save(vorn_fcall_info* info, uint32_t* count, qval** params)
{
    *count = info->param_count;
    *params = info->params;
    info->param_count = 0;
    info->params = nullptr;
}

void vorn_fcall_info_args_restore(vorn_fcall_info* info, uint32_t count, qval* params)
{
    vorn_fcall_info_args_clear(info, true);
    info->param_count = count;
    info->params = params;
}

int vorn_fcall_info_args_ex(vorn_fcall_info* info, vorn_function* function, qval* arguments)
{
    vorn_fcall_info_args_clear(info, !arguments);
    if (!arguments) return 0;
    if (arguments->type != QVAL_TYPE_ARRAY) return -1;
    make_room(info, arguments->arr->element_count);
    uint32_t number = 0;
    for (vorn_element element : elements(arguments->arr)) {
        qval* param = &info->params[number++];
        qval_copy(param, &element.val);
        if (function && param->type != QVAL_TYPE_REFERENCE && vorn_arg_send_mode(function, number)) make_reference(param);
    }
    return 0;
}

int vorn_fcall_info_args(vorn_fcall_info* info, qval* arguments) { return vorn_fcall_info_args_ex(info, nullptr, arguments); }

void vorn_fcall_info_argp(vorn_fcall_info* info, uint32_t count, qval* arguments)
{
    make_room(info, count);
    for (uint32_t i = 0; i < count; i++) qval_copy(&info->params[i], &arguments[i]);
}

void vorn_fcall_info_argv(vorn_fcall_info* info, uint32_t count, va_list* arguments)
{
    make_room(info, count);
    for (uint32_t i = 0; i < count; i++) qval_copy(&info->params[i], va_arg(*arguments, qval*));
}

void vorn_fcall_info_argn(vorn_fcall_info* info, uint32_t count, ...)
{
    va_list arguments;
    va_start(arguments, count);
    vorn_fcall_info_argv(info, count, &arguments);
    va_end(arguments);
}

int vorn_fcall_info_call(vorn_fcall_info* info, vorn_fcall_info_cache* cache, qval* result, qval* arguments)
{
    if (!info->size) return -1;
    qval local;
    info->retval = result ? result : &local;
    uint32_t count = 0;
    qval* params = nullptr;
    if (arguments) {
        vorn_fcall_info_args_save(info, &count, &params);
        vorn_fcall_info_args(info, arguments);
    }
    int status = vorn_call_function(info, cache);
    if (!result) qval_release(&local);
    if (arguments) vorn_fcall_info_args_restore(info, count, params);
    return status;
}
