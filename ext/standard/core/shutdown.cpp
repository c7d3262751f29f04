/* Functions that scripts have called for them: at the end of the request, and after every so many statements (ticks).

   They may register and remove functions while the list is being walked. So an entry's values are held for its call, and the next entry is
   looked up after it. */
#include <utility>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/call.h"
#include "Vorn/api/function.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/operators.h"
#include "Vorn/base/owned.h"
#include "ext/standard/core/core.h"
#include "main/lifecycle.h"
#include "main/services.h"

namespace {

void release_values(qval* values, int count)
{
    for (int i = 0; i < count; i++) qval_release(&values[i]);
}

qval* copy_values(std::span<qval> values)
{
    auto* copies = static_cast<qval*>(_safe_emalloc(values.size(), sizeof(qval), 1));
    for (size_t i = 0; i < values.size(); i++) qval_copy(&copies[i], &values[i]);
    return copies;
}

// --- At the end of the request

vorn_array* shutdown_functions()
{
    if (!basic_globals.shutdown_functions)
        basic_globals.shutdown_functions = vorn_new_table(0, [](qval* slot) {
            auto* entry = static_cast<user_shutdown_function_entry*>(slot->ptr);
            qval_release(&entry->callable);
            release_values(entry->arguments, entry->argument_count);
            if (entry->arguments) _efree(entry->arguments);
            _efree(entry);
        });
    return basic_globals.shutdown_functions;
}

qval in_the_registry(const user_shutdown_function_entry* entry)
{
    auto* copy = static_cast<user_shutdown_function_entry*>(_emalloc(sizeof *entry));
    *copy = *entry;
    qval slot;
    qval_set_ptr(&slot, copy);
    return slot;
}

void call(const user_shutdown_function_entry& entry)
{
    qval callable, result;
    qval_copy(&callable, &entry.callable);
    if (vorn_is_callable(&callable, 0, nullptr)) {
        const int count = entry.argument_count;
        qval* arguments = copy_values({ entry.arguments, size_t(count) });
        if (call_user_function(nullptr, &callable, &result, uint32_t(count), arguments) == 0) qval_release(&result);
        release_values(arguments, count);
        _efree(arguments);
    } else {
        const string_ref name(vorn_get_callable_name(&callable));
        vorn_error(E_ERROR | E_NO_BAILOUT, "Registered shutdown function %s() cannot be called, function does not exist", name->val);
    }
    qval_release(&callable);
}

void register_shutdown_function(callable& callback, std::span<qval> values)
{
    user_shutdown_function_entry entry;
    vorn_keep_callable(&entry.callable, &callback.info.function_name);
    entry.arguments = copy_values(values);
    entry.argument_count = int32_t(values.size());
    append_user_shutdown_function(&entry);
}

// --- Ticks

struct tick_entry {
    qval* values; // the callable and its arguments
    int32_t count;
    bool calling;
};

void run_tick_functions(int, void*)
{
    for (vorn_llist_element* element = basic_globals.tick_functions->head; element; element = element->next) {
        auto* entry = reinterpret_cast<tick_entry*>(element->data); // stays: one that runs cannot be removed
        if (entry->calling) continue;
        qval result;
        int status;
        {
            const temporarily calling(entry->calling, true);
            status = call_user_function(nullptr, &entry->values[0], &result, uint32_t(entry->count) - 1, entry->values + 1);
        }
        if (status == 0)
            qval_release(&result);
        else if (!executor_globals.exception) {
            const string_ref name(vorn_get_callable_name(&entry->values[0]));
            vorn_throw_error(nullptr, "Registered tick function %s() cannot be called, function does not exist", name->val);
        }
        if (executor_globals.exception) return;
    }
}

bool register_tick_function(unchecked callback, std::span<qval> values)
{
    if (!vorn_is_callable(callback.value, 0, nullptr)) {
        const string_ref name(vorn_get_callable_name(callback.value));
        vorn_argument_type_error(1, "must be a valid tick callback, \"%s\" given", name->val);
        return false;
    }
    if (!basic_globals.tick_functions) {
        basic_globals.tick_functions = static_cast<vorn_llist*>(_emalloc(sizeof(vorn_llist)));
        vorn_llist_init(
            basic_globals.tick_functions, sizeof(tick_entry),
            [](void* element) {
                auto* entry = static_cast<tick_entry*>(element);
                release_values(entry->values, entry->count);
                _efree(entry->values);
            },
            false);
        qel_add_tick_function(run_tick_functions, nullptr);
    }
    tick_entry entry = { static_cast<qval*>(_safe_emalloc(values.size() + 1, sizeof(qval), 0)), int32_t(values.size()) + 1, false };
    vorn_keep_callable(&entry.values[0], callback.value);
    for (size_t i = 0; i < values.size(); i++) qval_copy(&entry.values[i + 1], &values[i]);
    vorn_llist_add_element(basic_globals.tick_functions, &entry);
    return true;
}

int is_same_tick_function(void* element, void* searched)
{
    auto* entry = static_cast<tick_entry*>(element);
    qval *first = vorn_callable_as_given(&entry->values[0]), *second = static_cast<qval*>(searched);
    const bool comparable = first->type == QVAL_TYPE_STRING || first->type == QVAL_TYPE_ARRAY || first->type == QVAL_TYPE_OBJECT;
    if (first->type != second->type || !comparable) return false;
    if (first->type == QVAL_TYPE_STRING ? !vorn_string_equals(first->str, second->str) : vorn_compare(first, second) != 0) return false;
    if (entry->calling) vorn_throw_error(nullptr, "Registered tick function cannot be unregistered while it is being executed");
    return !entry->calling;
}

void unregister_tick_function(callable& callback)
{
    if (basic_globals.tick_functions) vorn_llist_del_element(basic_globals.tick_functions, &callback.info.function_name, is_same_tick_function);
}

} // namespace

bool register_user_shutdown_function(const char* name, size_t length, user_shutdown_function_entry* entry)
{
    qval slot = in_the_registry(entry);
    return vorn_hash_str_update(shutdown_functions(), name, length, &slot) != nullptr;
}

bool remove_user_shutdown_function(const char* name, size_t length)
{
    return basic_globals.shutdown_functions && vorn_hash_str_del(basic_globals.shutdown_functions, name, length) == 0;
}

bool append_user_shutdown_function(user_shutdown_function_entry* entry)
{
    qval slot = in_the_registry(entry);
    return vorn_hash_next_index_insert(shutdown_functions(), &slot) != nullptr;
}

void qel_call_shutdown_functions()
{
    vorn_array* functions = basic_globals.shutdown_functions;
    if (!functions) return;
    guarded([=] {
        for (uint32_t position = 0; position < functions->used; position++) {
            const qval& slot = *vorn_hash_value_at(functions, position);
            if (slot.type != QVAL_TYPE_UNDEF) call(*static_cast<user_shutdown_function_entry*>(slot.ptr));
        }
    });
}

int shutdown_rinit(int, int)
{
    basic_globals.shutdown_functions = nullptr;
    basic_globals.tick_functions = nullptr;
    return 0;
}

int shutdown_rshutdown(int, int)
{
    if (vorn_array* functions = std::exchange(basic_globals.shutdown_functions, nullptr)) vorn_array_destroy(functions);
    if (vorn_llist* functions = std::exchange(basic_globals.tick_functions, nullptr)) {
        vorn_llist_destroy(functions);
        _efree(functions);
    }
    return 0;
}

extern constexpr vorn_function_entry shutdown_functions_table[] = {
    fn<"register_shutdown_function(callable $callback, mixed ...$args): void", register_shutdown_function>,
    fn<"register_tick_function(callable $callback, mixed ...$args): bool", register_tick_function>,
    fn<"unregister_tick_function(callable $callback): void", unregister_tick_function>,
    {},
};
