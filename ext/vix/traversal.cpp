/* Walking any Traversable from native code, and the functions that do so for scripts. Every step can run script code. */
#include "Vorn/api/builders.h"
#include "Vorn/api/call.h"
#include "Vorn/api/engine.h"
#include "Vorn/base/convert.h"
#include "Vorn/objects/interfaces.h"
#include "Vorn/objects/store.h"
#include "ext/vix/startup.h"

namespace {

void walk(vorn_object_iterator* iterator, vix_iterator_apply_func apply, void* user)
{
    const auto failed = [] { return executor_globals.exception != nullptr; };
    iterator->index = 0;
    if (iterator->funcs->rewind) iterator->funcs->rewind(iterator);
    while (!failed() && iterator->funcs->valid(iterator) == 0 && !failed()) {
        if (apply(iterator, user) == VIX_ITERATOR_STOP || failed()) return;
        iterator->index++;
        iterator->funcs->move_forward(iterator);
        if (executor_globals.vm_interrupt) vorn_heed_interrupt();
    }
}

int walk_object(vorn_object* object, vix_iterator_apply_func apply, void* user)
{
    qval cell;
    qval_set_object(&cell, object);
    return vix_iterator_apply(&cell, apply, user);
}

/// The current value for another array; false when there is none.
bool copy_current(vorn_object_iterator* iterator, qval* copy)
{
    const qval* value = iterator->funcs->get_current_data(iterator);
    if (!value || executor_globals.exception) return false;
    copy_element(copy, value);
    return true;
}

int append_current(vorn_object_iterator* iterator, void* array)
{
    qval value;
    if (!copy_current(iterator, &value)) return VIX_ITERATOR_STOP;
    vorn_hash_next_index_insert(static_cast<vorn_array*>(array), &value);
    return VIX_ITERATOR_KEEP;
}

int put_current(vorn_object_iterator* iterator, void* array)
{
    if (!iterator->funcs->get_current_key) return append_current(iterator, array);
    qval value, key;
    if (!copy_current(iterator, &value)) return VIX_ITERATOR_STOP;
    qval_set_null(&key);
    iterator->funcs->get_current_key(iterator, &key);
    const bool has_key = !executor_globals.exception;
    if (has_key) array_set_qval_key(static_cast<vorn_array*>(array), &key, &value);
    qval_release(&key);
    qval_release(&value);
    return has_key ? VIX_ITERATOR_KEEP : VIX_ITERATOR_STOP;
}

/// The elements read before an exception are part of the result.
vorn_array* iterator_to_array(vorn_object* iterator, bool preserve_keys)
{
    vorn_array* result = vorn_new_array(0);
    walk_object(iterator, preserve_keys ? put_current : append_current, result);
    return result;
}

int64_t iterator_count(vorn_object* iterator)
{
    int64_t count = 0;
    const auto step = [](vorn_object_iterator*, void* total) -> int {
        auto& number = *static_cast<int64_t*>(total);
        return number == INT64_MAX ? VIX_ITERATOR_STOP : (number++, VIX_ITERATOR_KEEP);
    };
    walk_object(iterator, step, &count);
    return count;
}

struct repeated_call {
    callable& callback;
    int64_t count;
};

int call_once_more(vorn_object_iterator*, void* user)
{
    auto& work = *static_cast<repeated_call*>(user);
    work.count++;
    qval result;
    work.callback.info.retval = &result;
    if (vorn_call_function(&work.callback.info, &work.callback.cache) != 0 || result.type == QVAL_TYPE_UNDEF) return VIX_ITERATOR_STOP;
    const bool go_on = qval_is_true(&result);
    qval_release(&result);
    return go_on ? VIX_ITERATOR_KEEP : VIX_ITERATOR_STOP;
}

int64_t iterator_apply(vorn_object* iterator, callable& callback, vorn_array* arguments)
{
    if (arguments) {
        qval cell;
        qval_set_array(&cell, arguments);
        vorn_fcall_info_args(&callback.info, &cell);
    }
    repeated_call work{ callback, 0 };
    walk_object(iterator, call_once_more, &work);
    vorn_fcall_info_args_clear(&callback.info, true);
    return work.count;
}

} // namespace

int vix_iterator_apply(qval* object, vix_iterator_apply_func apply, void* user)
{
    vorn_class_entry* ce = object->obj->ce;
    vorn_object_iterator* iterator = ce->get_iterator(ce, object, 0);
    if (iterator) {
        if (!executor_globals.exception) walk(iterator, apply, user);
        vorn_iterator_dtor(iterator);
    }
    return executor_globals.exception ? -1 : 0;
}

extern constexpr vorn_function_entry vix_traversal_functions[] = {
    fn<"iterator_apply(Traversable $iterator, callable $callback, ?array $args = null): int", iterator_apply>,
    fn<"iterator_count(Traversable $iterator): int", iterator_count>,
    fn<"iterator_to_array(Traversable $iterator, bool $preserve_keys = true): array", iterator_to_array>,
    {},
};
