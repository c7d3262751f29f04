/* What the module's classes are written with: native state in front of an object's head, methods that script classes override, native
   iterators, debugging output. */
#pragma once

#include <string.h>

#include <array>

#include "Vorn/api/builders.h"
#include "Vorn/api/call.h"
#include "Vorn/api/class_builder.h"
#include "Vorn/api/native_object.h"
#include "Vorn/api/parse.h"
#include "Vorn/api/properties.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/nesting.h"
#include "Vorn/base/operators.h"
#include "Vorn/base/owned.h"
#include "Vorn/objects/exceptions.h"
#include "Vorn/objects/gc.h"
#include "Vorn/objects/handlers.h"
#include "Vorn/objects/interfaces.h"
#include "Vorn/objects/properties.h"
#include "Vorn/objects/store.h"
#include "ext/vix/startup.h"

namespace vix {

using native::as_value;
using native::iterated_object;
using native::make_iterator;
using native::native_state;
using native::release_iterated;
using native::throwing_warnings;

/// Null when the class has no method of this lower-case name.
inline vorn_function* method_named(const vorn_class_entry* ce, const char* name)
{
    return static_cast<vorn_function*>(vorn_hash_str_find_ptr(&ce->function_table, name, strlen(name)));
}

/// The class's method of this lower-case name, unless the built-in class has it from itself or its parents.
inline vorn_function* overriding_method(const vorn_class_entry* ce, const vorn_class_entry* built_in, const char* name)
{
    if (ce == built_in) return nullptr;
    vorn_function* method = method_named(ce, name);
    return method && !instanceof_function(built_in, method->common.scope) ? method : nullptr;
}

/// One table of methods out of two; the second ends with an empty row.
template <size_t A, size_t B>
consteval std::array<vorn_function_entry, A + B> joined(const vorn_function_entry (&first)[A], const vorn_function_entry (&second)[B])
{
    std::array<vorn_function_entry, A + B> table = {};
    for (size_t row = 0; row < A; row++) table[row] = first[row];
    for (size_t row = 0; row < B; row++) table[A + row] = second[row];
    return table;
}

inline qval undefined()
{
    qval nothing;
    qval_set_undef(&nothing);
    return nothing;
}

/// Calls a method, which gives nothing (undefined) when it throws. The caller releases the result. Runs script code.
template <typename... Arguments> qval call(vorn_function* method, vorn_object* object, Arguments*... arguments)
{
    qval result, values[sizeof...(arguments) + 1];
    qval_set_undef(&result);
    [[maybe_unused]] qval* next = values;
    (qval_copy_value(next++, arguments), ...);
    vorn_call_known_function(method, object, object->ce, &result, sizeof...(arguments), values, nullptr);
    return result;
}

/// The same by lower-case name.
template <typename... Arguments> qval call(const char* name, vorn_object* object, Arguments*... arguments)
{
    if (vorn_function* method = method_named(object->ce, name)) return call(method, object, arguments...);
    vorn_throw_error(nullptr, "Call to undefined method %s::%s()", object->ce->name->val, name);
    return undefined();
}

/// Drops a result; whether it was true.
inline bool take_truth(qval result)
{
    const bool truth = qval_is_true(&result);
    qval_release(&result);
    return truth;
}

/// Drops a result; its integer value.
inline int64_t take_number(qval result)
{
    const int64_t number = result.type == QVAL_TYPE_UNDEF ? 0 : qval_get_long(&result);
    qval_release(&result);
    return number;
}

/// Replaces a cell's value by one that the cell takes over. Can run a destructor.
inline void replace(qval* cell, qval value) { qval_replace(cell, &value); }

inline void throw_exception(vorn_class_entry* ce, const char* message) { vorn_throw_exception(ce, message, 0); }

/// The class that an argument names, which must be `base` or derived from it; null after throwing. Runs the autoloader.
inline vorn_class_entry* class_argument(vorn_string* name, vorn_class_entry* base, uint32_t number)
{
    qval argument;
    qval_set_string(&argument, name);
    return vorn_parse_arg_class(&argument, &base, number, false) ? base : nullptr;
}

/// Calls the constructor of a new object; a disabled class has none. Runs script code.
template <typename... Arguments> void construct(vorn_object* object, Arguments*... arguments)
{
    if (!object->ce->constructor) return;
    qval nothing = call(object->ce->constructor, object, arguments...);
    qval_release(&nothing);
}

/// What happens to elements that nobody has looked at when the iterator goes on. They must be fetched where that is what moves the source on.
enum class unseen_elements { are_passed, are_fetched };

/// The iterator of a class whose elements are what its own five methods give, without calls through the engine. Classes that override one
/// of them are iterated through their methods. `End` (may be null) sees the object when the iteration is over. What `Start` (may be null)
/// gives when it begins, `Current` gets each time.
template <typename Record, auto Rewind, auto Valid, auto Current, auto Key, auto Next, auto End = nullptr,
    unseen_elements Unseen = unseen_elements::are_passed, auto Start = nullptr>
struct own_methods_iterator {
    vorn_object_iterator it;
    qval current; // undefined until it is asked for
    int64_t flags;

    static vorn_object_iterator* get(vorn_class_entry*, qval* object, int by_reference)
    {
        auto* iterator = make_iterator<own_methods_iterator>(&functions, object, by_reference);
        if constexpr (has_start)
            if (iterator) iterator->flags = Start(Record::from(object->obj));
        return reinterpret_cast<vorn_object_iterator*>(iterator);
    }

private:
    static constexpr bool has_start = !std::is_null_pointer_v<decltype(Start)>;
    static Record* record(vorn_object_iterator* iterator) { return Record::from(iterator->data.obj); }
    static qval* value(vorn_object_iterator* iterator) { return &reinterpret_cast<own_methods_iterator*>(iterator)->current; }
    static void forget(vorn_object_iterator* iterator) { qval_clear(value(iterator)); }
    static qval* fetch(vorn_object_iterator* iterator)
    {
        qval* element = value(iterator);
        if (element->type == QVAL_TYPE_UNDEF) {
            qval fetched = {};
            qval_set_null(&fetched);
            if constexpr (has_start)
                Current(record(iterator), reinterpret_cast<own_methods_iterator*>(iterator)->flags, &fetched);
            else
                Current(record(iterator), &fetched);
            replace(element, fetched);
        }
        return element;
    }
    static constexpr vorn_object_iterator_funcs functions = {
        .dtor =
            [](vorn_object_iterator* iterator) {
                forget(iterator);
                if constexpr (!std::is_null_pointer_v<decltype(End)>) End(record(iterator));
                release_iterated(iterator);
            },
        .valid = [](vorn_object_iterator* iterator) { return Valid(record(iterator)) ? 0 : -1; },
        .get_current_data = fetch,
        .get_current_key =
            [](vorn_object_iterator* iterator, qval* key) {
                qval_set_null(key);
                Key(record(iterator), key);
            },
        .move_forward =
            [](vorn_object_iterator* iterator) {
                if (Unseen == unseen_elements::are_fetched) fetch(iterator);
                forget(iterator);
                Next(record(iterator));
            },
        .rewind =
            [](vorn_object_iterator* iterator) {
                forget(iterator);
                Rewind(record(iterator));
            },
        .invalidate_current = forget,
        .get_gc = [](vorn_object_iterator* iterator, qval** slots, int* count) -> vorn_array* {
            vorn_get_gc_buffer* buffer = vorn_get_gc_buffer_create();
            vorn_get_gc_buffer_add(buffer, &iterator->data);
            vorn_get_gc_buffer_add(buffer, value(iterator));
            vorn_get_gc_buffer_use(buffer, slots, count);
            return nullptr;
        },
    };
};

/// For get_gc handlers: the values that the native state holds, each as often as it is counted, and the properties.
struct gc_view {
    vorn_get_gc_buffer* buffer = vorn_get_gc_buffer_create();

    void add(const qval* value) { vorn_get_gc_buffer_add(buffer, value); }
    vorn_array* finish(vorn_object* object, qval** slots, int* count)
    {
        for (int32_t slot = 0; !object->properties && slot < object->ce->default_properties_count; slot++) add(object->properties_table + slot);
        vorn_get_gc_buffer_use(buffer, slots, count);
        return object->properties;
    }
};

/// For compare handlers: objects of one class differ by their values, in order, and then by their properties. The record has
/// value_count() and value_at(index). Comparing runs script code.
template <typename Record> int compare_values(qval* first, qval* second)
{
    const bool are_alike = first->type == QVAL_TYPE_OBJECT && second->type == QVAL_TYPE_OBJECT && first->obj->ce == second->obj->ce;
    if (!are_alike || first->obj == second->obj) return vorn_std_compare_objects(first, second);
    vorn_check_nesting();
    Record *a = Record::from(first->obj), *b = Record::from(second->obj);
    if (a->value_count() != b->value_count()) return a->value_count() < b->value_count() ? -1 : 1;
    for (int64_t index = 0; index < a->value_count() && index < b->value_count(); index++) {
        qval left, right;
        qval_copy(&left, a->value_at(index));
        qval_copy(&right, b->value_at(index));
        const int order = vorn_compare(&left, &right);
        qval_release(&left);
        qval_release(&right);
        if (order) return order;
    }
    // Classes that show their values as properties bring those up to date.
    for (const qval* each : { first, second }) each->obj->handlers->get_properties(each->obj);
    return vorn_std_compare_objects(first, second);
}

/// What debugging shows of an object: a copy of its properties, to which native state is added as private ones.
struct debug_view {
    vorn_array* properties;

    explicit debug_view(vorn_object* object)
        : properties(vorn_array_dup(object->handlers->get_properties(object)))
    {
    }
    /// Takes the value over.
    void add(const vorn_class_entry* ce, const char* name, qval value)
    {
        const string_ref key(vix_private_prop_name(ce, name, strlen(name)));
        vorn_hash_update(properties, key, &value);
    }
    void add(const vorn_class_entry* ce, const char* name, int64_t value)
    {
        qval cell;
        qval_set_int(&cell, value);
        add(ce, name, cell);
    }
    void add(const vorn_class_entry* ce, const char* name, bool value)
    {
        qval cell;
        qval_set_bool(&cell, value);
        add(ce, name, cell);
    }
    void add(const vorn_class_entry* ce, const char* name, std::string_view text)
    {
        qval cell;
        qval_set_bytes(&cell, text.data(), text.size());
        add(ce, name, cell);
    }
    void add(const vorn_class_entry* ce, const char* name, vorn_array* array)
    {
        qval cell;
        qval_set_array(&cell, array);
        add(ce, name, cell);
    }
};

/// For get_properties_for handlers: var_export() shows the same as debugging. For all else the properties count.
template <typename Record, vorn_array* (*View)(Record*)> vorn_array* properties_or_view(vorn_object* object, int purpose)
{
    return purpose == VORN_PROPERTIES_FOR_VAR_EXPORT ? View(Record::from(object)) : vorn_std_get_properties_for(object, purpose);
}

} // namespace vix
