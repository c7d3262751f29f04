/* CachingIterator, which is one element ahead of what it shows, so it knows whether there will be another one; RecursiveCachingIterator, which
   also has the children of the element ready. */
#include "Vorn/api/argument_errors.h"
#include "ext/vix/dual_iterator.h"

using namespace vix;

namespace {

enum {
    CALL_TOSTRING = 1,
    TOSTRING_USE_KEY = 2,
    TOSTRING_USE_CURRENT = 4,
    TOSTRING_USE_INNER = 8,
    TEXT_FLAGS = 15,
    FULL_CACHE = 256,
    SCRIPT_FLAGS = 0xFFFF,
    IS_VALID = 0x10000, // in getFlags(): an element is shown
};

/// False after throwing.
bool may_set_flags(int64_t flags, uint32_t argument_number)
{
    const int64_t text = flags & TEXT_FLAGS;
    if (!(text & (text - 1))) return true;
    vorn_argument_value_error(argument_number,
        "must contain only one of CachingIterator::CALL_TOSTRING, CachingIterator::TOSTRING_USE_KEY, CachingIterator::TOSTRING_USE_CURRENT, "
        "or CachingIterator::TOSTRING_USE_INNER");
    return false;
}

void construct_as(const char* class_name, dual_iterator* self, vorn_object* iterator, std::optional<int64_t> given_flags)
{
    if (!may_construct(self, class_name)) return;
    const int64_t flags = given_flags ? *given_flags : int64_t{ CALL_TOSTRING };
    if (!may_set_flags(flags, 2)) return;
    self->flags = flags & SCRIPT_FLAGS;
    wrap(self, iterator, iterator->ce);
}

void construct_caching(dual_iterator* self, vorn_object* iterator, std::optional<int64_t> flags)
{
    construct_as("CachingIterator", self, iterator, flags);
}

void construct_recursive(dual_iterator* self, qval* iterator, std::optional<int64_t> flags)
{
    if (!instanceof_function(iterator->obj->ce, vix_ce_RecursiveIterator)) return vorn_wrong_parameter_class_error(1, "RecursiveIterator", iterator);
    if (!self->is_constructed) self->caches_children = true;
    construct_as("RecursiveCachingIterator", self, iterator->obj, flags);
}

// --- Going on

/// Wraps the children of the element, if it has any; false when the step ends here.
bool cache_children(dual_iterator* self)
{
    qval answer = undefined();
    has_children(self, &answer);
    const bool any = !executor_globals.exception && qval_is_true(&answer);
    qval_release(&answer);
    if (!any) return survives_exception(self);

    qval children = take_children(self), flags, wrapper;
    if (children.type != QVAL_TYPE_UNDEF && object_init_ex(&wrapper, vix_ce_RecursiveCachingIterator) == 0) {
        qval_set_int(&flags, self->flags);
        construct(wrapper.obj, &children, &flags);
        if (executor_globals.exception)
            qval_release(&wrapper);
        else
            replace(&self->children, wrapper);
    }
    qval_release(&children);
    return survives_exception(self);
}

void put_in_cache(dual_iterator* self)
{
    qval value, key;
    qval_copy_deref(&value, &self->value);
    qval_copy_deref(&key, &self->key);
    array_set_qval_key(vorn_array_separate(&self->cache), &key, &value);
    qval_release(&key);
    qval_release(&value);
}

void next(dual_iterator* self)
{
    self->is_valid = fetch(self);
    if (!self->is_valid) return;
    if (self->flags & FULL_CACHE) put_in_cache(self);
    if (self->caches_children && !cache_children(self)) return;
    if (self->flags & (CALL_TOSTRING | TOSTRING_USE_INNER)) {
        qval source, text = undefined();
        qval_copy(&source, self->flags & TOSTRING_USE_INNER ? &self->inner : &self->value);
        if (vorn_string* string = qval_try_get_string_func(&source)) qval_set_string(&text, string);
        qval_release(&source);
        replace(&self->text, text);
    }
    inner_next(self);
    self->position++;
}

void rewind(dual_iterator* self)
{
    inner_rewind(self);
    qval nothing;
    qval_set_empty_array(&nothing);
    replace(&self->cache, nothing);
    next(self);
}

bool is_shown(dual_iterator* self) { return self->is_valid; }

// --- The element as text

vorn_string* to_string(dual_iterator* self)
{
    if (!(self->flags & TEXT_FLAGS)) {
        vorn_throw_exception_ex(
            vix_ce_BadMethodCallException, 0, "%s does not fetch string value (see CachingIterator::__construct)", self->std.ce->name->val);
        return nullptr;
    }
    qval* source = self->flags & TOSTRING_USE_KEY ? &self->key : self->flags & TOSTRING_USE_CURRENT ? &self->value : &self->text;
    if (source->type == QVAL_TYPE_UNDEF) return vorn_empty_string;
    qval held;
    qval_copy_deref(&held, source);
    vorn_string* text = qval_try_get_string_func(&held);
    qval_release(&held);
    return text;
}

int64_t get_flags(dual_iterator* self) { return self->flags | (self->is_valid ? int64_t{ IS_VALID } : 0); }

void set_flags(dual_iterator* self, int64_t flags)
{
    if (!may_set_flags(flags, 1)) return;
    const int64_t dropped = self->flags & ~flags;
    if (dropped & CALL_TOSTRING) return throw_exception(vix_ce_InvalidArgumentException, "Unsetting flag CALL_TO_STRING is not possible");
    if (dropped & TOSTRING_USE_INNER) return throw_exception(vix_ce_InvalidArgumentException, "Unsetting flag TOSTRING_USE_INNER is not possible");
    const bool begins_cache = flags & ~self->flags & FULL_CACHE;
    self->flags = flags & SCRIPT_FLAGS;
    if (!begins_cache) return;
    qval nothing;
    qval_set_empty_array(&nothing);
    replace(&self->cache, nothing);
}

// --- The cache

/// False after throwing.
bool has_cache(const dual_iterator* self)
{
    if (!(self->flags & FULL_CACHE))
        vorn_throw_exception_ex(
            vix_ce_BadMethodCallException, 0, "%s does not use a full cache (see CachingIterator::__construct)", self->std.ce->name->val);
    return self->flags & FULL_CACHE;
}

/// The cache's key that an offset names, whose parameter has no type in the ArrayAccess interface; null after throwing.
vorn_string* key_argument(const dual_iterator* self, qval* given)
{
    vorn_string* key = given->type == QVAL_TYPE_STRING ? given->str : nullptr;
    if (!has_cache(self)) return nullptr;
    if (!key && !vorn_parse_arg_str_slow(given, &key)) vorn_wrong_parameter_type_error(1, VORN_EXPECTED_STRING, given);
    return key;
}

void offset_get(dual_iterator* self, qval* offset, qval* return_value)
{
    vorn_string* key = key_argument(self, offset);
    if (!key) return;
    if (const qval* value = vorn_symtable_find(self->cache.arr, key))
        qval_copy_deref(return_value, value);
    else
        vorn_error(E_WARNING, "Undefined array key \"%s\"", key->val);
}

void offset_set(dual_iterator* self, qval* offset, qval* value)
{
    vorn_string* key = key_argument(self, offset);
    if (!key) return;
    qval copy;
    qval_copy_deref(&copy, value);
    vorn_symtable_update(vorn_array_separate(&self->cache), key, &copy);
}

void offset_unset(dual_iterator* self, qval* offset)
{
    if (vorn_string* key = key_argument(self, offset)) vorn_symtable_del(vorn_array_separate(&self->cache), key);
}

bool offset_exists(dual_iterator* self, qval* offset)
{
    vorn_string* key = key_argument(self, offset);
    return key && vorn_symtable_find(self->cache.arr, key);
}

vorn_array* get_cache(dual_iterator* self) { return has_cache(self) ? vorn_array_hold(self->cache.arr) : nullptr; }
int64_t count(dual_iterator* self) { return has_cache(self) ? self->cache.arr->element_count : 0; }

// --- Children

bool has_cached_children(dual_iterator* self) { return self->children.type != QVAL_TYPE_UNDEF; }
void get_cached_children(dual_iterator* self, qval* return_value)
{
    if (has_cached_children(self)) qval_copy(return_value, &self->children);
}

// --- The classes

constexpr vorn_function_entry caching_methods[] = {
    method<"__construct(Iterator $iterator, int $flags = CachingIterator::CALL_TOSTRING)", construct_caching>,
    method<"rewind()", ready<rewind>>,
    method<"valid()", ready<is_shown>>,
    method<"next()", ready<next>>,
    method<"hasNext()", ready<inner_valid>>,
    method<"__toString(): string", ready<to_string>>,
    method<"getFlags()", ready<get_flags>>,
    method<"setFlags(int $flags)", ready<set_flags>>,
    method<"offsetGet($key)", ready<offset_get>>,
    method<"offsetSet($key, mixed $value)", ready<offset_set>>,
    method<"offsetUnset($key)", ready<offset_unset>>,
    method<"offsetExists($key)", ready<offset_exists>>,
    method<"getCache()", ready<get_cache>>,
    method<"count()", ready<count>>,
    {},
};
constexpr class_constant caching_constants[] = {
    { "CALL_TOSTRING", CALL_TOSTRING },
    { "CATCH_GET_CHILD", CATCH_GET_CHILD },
    { "TOSTRING_USE_KEY", TOSTRING_USE_KEY },
    { "TOSTRING_USE_CURRENT", TOSTRING_USE_CURRENT },
    { "TOSTRING_USE_INNER", TOSTRING_USE_INNER },
    { "FULL_CACHE", FULL_CACHE },
    {},
};
constexpr class_description caching_class = {
    .name = "CachingIterator",
    .parent = &vix_ce_IteratorIterator,
    .interfaces = { &vorn_ce_arrayaccess, &vorn_ce_countable },
    .methods = caching_methods,
    .constants = caching_constants,
    .get_iterator = iterate_ready<rewind, is_shown, current, key, next>,
};

constexpr vorn_function_entry recursive_methods[] = {
    method<"__construct(Iterator $iterator, int $flags = RecursiveCachingIterator::CALL_TOSTRING)", construct_recursive>,
    method<"hasChildren()", ready<has_cached_children>>,
    method<"getChildren()", ready<get_cached_children>>,
    {},
};
constexpr class_description recursive_class = {
    .name = "RecursiveCachingIterator",
    .parent = &vix_ce_CachingIterator,
    .interfaces = { &vix_ce_RecursiveIterator },
    .methods = recursive_methods,
};

} // namespace

int vix_register_caching_iterators()
{
    vix_ce_CachingIterator = register_class(caching_class);
    vix_ce_RecursiveCachingIterator = register_class(recursive_class);
    return 0;
}
