/* The stack of class loaders, which the engine asks for a class that does not exist, and the default loader, which looks for a file.

   Loaders are script code: they register and unregister loaders, themselves included, while the stack is being walked. So a walk keeps
   those that it has called, and looks after each call where they stand now. */
#include <string.h>

#include "Vorn/api/argument_errors.h"
#include "Vorn/api/call.h"
#include "Vorn/api/classes.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/owned.h"
#include "Vorn/compiler/compile_source.h"
#include "Vorn/compiler/op_array.h"
#include "Vorn/language/ast.h"
#include "Vorn/language/source.h"
#include "Vorn/objects/handlers.h"
#include "Vorn/objects/store.h"
#include "Vorn/vm/execute.h"
#include "ext/vix/startup.h"
#include "main/errors.h"
#include "main/lifecycle.h"
#include "main/streams/stream.h"

namespace {

struct loader {
    vorn_function* function; // null: `method`, which does not exist and goes to __call or __callStatic
    vorn_string* method;
    vorn_object* object; // the method's own
    vorn_object* closure; // or any other object that can be called: the callable itself
    vorn_class_entry* scope;
    uint32_t holders;

    bool operator==(const loader& other) const
    {
        return function == other.function && object == other.object && closure == other.closure && scope == other.scope
            && (method == other.method || (method && other.method && vorn_string_equals(method, other.method)));
    }
};

void drop(loader* record)
{
    if (--record->holders) return;
    vorn_string_release_if_any(record->method);
    for (vorn_object* object : { record->object, record->closure })
        if (object) vorn_object_release(object);
    _efree(record);
}

vorn_function* function_named(const char* name)
{
    return static_cast<vorn_function*>(vorn_hash_str_find_ptr(executor_globals.function_table, name, strlen(name)));
}

/// A new record. No callback: the default loader.
loader* make_loader(callable& callback)
{
    auto* record = static_cast<loader*>(_emalloc(sizeof(loader)));
    *record = { .holders = 1 };
    if (!callback) {
        record->function = function_named("vix_autoload");
        return record;
    }
    vorn_fcall_info_cache& target = callback.cache;
    if (!target.function_handler) { // for one call only, so it was given back
        vorn_is_callable_ex(&callback.info.function_name, nullptr, VORN_CALLABLE_SILENT, nullptr, &target, nullptr);
        record->method = vorn_string_hold(target.function_handler->common.function_name);
        vorn_release_fcall_info_cache(&target);
    }
    record->function = target.function_handler;
    record->scope = target.calling_scope;
    record->object = target.object;
    if (callback.info.function_name.type == QVAL_TYPE_OBJECT) record->closure = callback.info.function_name.obj;
    if (record->object) vorn_object_hold(record->object);
    if (record->closure) vorn_object_hold(record->closure);
    return record;
}

vorn_array* new_list()
{
    vorn_array* list = vorn_new_table(1, [](qval* cell) { drop(static_cast<loader*>(cell->ptr)); });
    vorn_hash_real_init_mixed(list);
    return list;
}

void add_loader(vorn_array* list, loader* record)
{
    qval cell;
    qval_set_ptr(&cell, record);
    vorn_hash_next_index_insert(list, &cell);
}

/// Null where one has been taken away.
loader* loader_at(const vorn_array* list, uint32_t position)
{
    const qval& cell = list->buckets[position].val;
    return cell.type == QVAL_TYPE_UNDEF ? nullptr : static_cast<loader*>(cell.ptr);
}

/// The position of an equal loader, or -1. There may be no list.
int64_t find_loader(const vorn_array* list, const loader& wanted)
{
    for (uint32_t position = 0; list && position < list->used; position++)
        if (const loader* record = loader_at(list, position); record && *record == wanted) return position;
    return -1;
}

void call(const loader& record, vorn_string* class_name)
{
    vorn_function* function = record.function;
    if (!function) function = vorn_get_call_trampoline_func(record.object ? record.object->ce : record.scope, record.method, !record.object);
    qval argument;
    qval_set_string(&argument, class_name);
    vorn_call_known_function(function, record.object, record.scope, nullptr, 1, &argument, nullptr);
}

vorn_class_entry* find_class(vorn_string* lower_case_name)
{
    return static_cast<vorn_class_entry*>(vorn_hash_find_ptr(executor_globals.class_table, lower_case_name));
}

/// The position behind the last of the called loaders that are still in the stack.
uint32_t position_behind(const vorn_array* called)
{
    const vorn_array* stack = vix_globals.autoload_functions;
    for (uint32_t position = stack ? stack->used : 0; position > 0; position--)
        for (uint32_t index = called->used; index > 0; index--)
            if (loader_at(stack, position - 1) == loader_at(called, index - 1)) return position;
    return 0;
}

vorn_class_entry* load_class(vorn_string* name, vorn_string* lower_case_name)
{
    if (!vix_globals.autoload_functions) return nullptr;
    vorn_array* called = new_list();
    vorn_class_entry* ce = nullptr;
    for (uint32_t position = 0; !ce && vix_globals.autoload_functions && position < vix_globals.autoload_functions->used;) {
        loader* record = loader_at(vix_globals.autoload_functions, position);
        if (!record || find_loader(called, *record) >= 0) { // a loader that registers itself anew has had its turn
            position++;
            continue;
        }
        record->holders++;
        add_loader(called, record);
        call(*record, name);
        if (executor_globals.exception) break;
        ce = find_class(lower_case_name);
        position = position_behind(called);
    }
    vorn_array_destroy(called);
    return executor_globals.exception ? nullptr : ce;
}

/// Destructors of the loaders' objects find no stack any more; they may begin another one.
void drop_stack()
{
    vorn_array* stack = vix_globals.autoload_functions;
    vix_globals.autoload_functions = nullptr;
    if (stack) vorn_array_destroy(stack);
}

void move_last_to_front(vorn_array* stack)
{
    const vorn_bucket last = stack->buckets[stack->used - 1];
    memmove(stack->buckets + 1, stack->buckets, (stack->used - 1) * sizeof last);
    stack->buckets[0] = last;
    vorn_hash_rehash(stack);
}

bool register_loader(callable& callback, bool throws, bool prepend)
{
    if (!throws) {
        qel_error_docref(nullptr, E_NOTICE, "Argument #2 ($do_throw) has been ignored, vix_autoload_register() will always throw");
        if (executor_globals.exception) return false;
    }
    vorn_array*& stack = vix_globals.autoload_functions;
    if (!stack) stack = new_list();
    if (callback && callback.cache.function_handler && callback.cache.function_handler == function_named("vix_autoload_call")) {
        vorn_argument_value_error(1, "must not be the vix_autoload_call() function");
        return false;
    }
    loader* record = make_loader(callback);
    if (find_loader(stack, *record) >= 0) {
        drop(record);
        return true;
    }
    add_loader(stack, record);
    if (prepend && stack->element_count > 1) move_last_to_front(stack);
    return true;
}

bool unregister_loader(callable& callback)
{
    vorn_array* stack = vix_globals.autoload_functions;
    if (callback.cache.function_handler && callback.cache.function_handler == function_named("vix_autoload_call")) {
        drop_stack();
        return true;
    }
    if (!stack) return false;
    loader* record = make_loader(callback);
    const int64_t position = find_loader(stack, *record);
    drop(record);
    if (position < 0) return false;
    vorn_hash_del_bucket(stack, stack->buckets + position);
    return true;
}

qval held(vorn_object* object)
{
    qval cell;
    vorn_object_hold(object);
    qval_set_object(&cell, object);
    return cell;
}

qval held(vorn_string* string)
{
    qval cell;
    qval_set_string(&cell, vorn_string_hold(string));
    return cell;
}

qval as_callable(const loader& record)
{
    if (record.closure) return held(record.closure);
    qval name = held(record.method ? record.method : record.function->common.function_name);
    if (!record.scope) return name;
    qval owner = record.object ? held(record.object) : held(record.scope->name), pair;
    qval_set_array(&pair, vorn_new_pair(&owner, &name));
    return pair;
}

vorn_array* list_loaders()
{
    vorn_array* list = vorn_new_array(0);
    const vorn_array* stack = vix_globals.autoload_functions;
    for (uint32_t position = 0; stack && position < stack->used; position++) {
        const loader* record = loader_at(stack, position);
        if (!record) continue;
        qval entry = as_callable(*record);
        vorn_hash_next_index_insert(list, &entry);
    }
    return list;
}

void call_loaders(vorn_string* name)
{
    const string_ref lower(vorn_string_tolower(name));
    load_class(name, lower);
}

// --- The default loader

/// Runs a file of the include path, unless it is missing or has run before.
void run_file(vorn_string* name)
{
    vorn_file_handle handle;
    if (qel_stream_open_for_vorn_ex(name->val, &handle, QEL_OPEN_USE_PATH | QEL_OPEN_FOR_INCLUDE) != 0) return;
    if (!handle.opened_path) handle.opened_path = vorn_string_hold(name);
    if (!vorn_hash_add_empty_element(&executor_globals.included_files, handle.opened_path)) return vorn_file_handle_dtor(&handle);
    vorn_op_array* code = vorn_compile_file(&handle, VORN_REQUIRE);
    vorn_destroy_file_handle(&handle);
    if (!code) return;
    qval result;
    qval_set_undef(&result);
    vorn_execute(code, &result);
    destroy_op_array(code);
    _efree(code);
    if (!executor_globals.exception) qval_release(&result);
}

vorn_string* extensions()
{
    return vix_globals.autoload_extensions ? vorn_string_hold(vix_globals.autoload_extensions) : vorn_string_init(VORN_LITERAL(".inc,.qel"), false);
}

void load_file_of_class(vorn_string* class_name, vorn_string* given_extensions)
{
    if (memchr(class_name->val, 0, class_name->len)) return;
    vorn_string *list = given_extensions ? vorn_string_hold(given_extensions) : extensions(), *lower = vorn_string_tolower(class_name);
    const char *piece = list->val, *const end = piece + list->len;
    while (piece < end && !executor_globals.exception && !find_class(lower)) {
        auto* comma = static_cast<const char*>(memchr(piece, ',', size_t(end - piece)));
        const char* piece_end = comma ? comma : end;
        vorn_string* file = vorn_string_concat2(lower->val, lower->len, piece, size_t(piece_end - piece));
        for (char* byte = file->val; *byte; byte++)
            if (*byte == '\\') *byte = '/';
        run_file(file);
        vorn_string_release(file);
        piece = comma ? comma + 1 : end;
    }
    vorn_string_release(lower);
    vorn_string_release(list);
}

vorn_string* set_extensions(vorn_string* list)
{
    if (list) {
        vorn_string_release_if_any(vix_globals.autoload_extensions);
        vix_globals.autoload_extensions = vorn_string_hold(list);
    }
    return extensions();
}

} // namespace

void vix_autoload_start() { vorn_autoload = load_class; }

void vix_autoload_forget()
{
    vorn_string_release_if_any(vix_globals.autoload_extensions);
    vix_globals.autoload_extensions = nullptr;
    drop_stack();
}

extern constexpr vorn_function_entry vix_loader_functions[] = {
    fn<"vix_autoload(string $class, ?string $file_extensions = null): void", load_file_of_class>,
    fn<"vix_autoload_call(string $class): void", call_loaders>,
    fn<"vix_autoload_extensions(?string $file_extensions = null): string", set_extensions>,
    fn<"vix_autoload_functions(): array", list_loaders>,
    fn<"vix_autoload_register(?callable $callback = null, bool $throw = true, bool $prepend = false): bool", register_loader>,
    fn<"vix_autoload_unregister(callable $callback): bool", unregister_loader>,
    {},
};
