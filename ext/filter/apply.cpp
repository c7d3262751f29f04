/* How a filter gets to its values: scalars, arrays element by element, the flags and options of a definition, the default in place of a
   failure.

   Elements that are references lose them in the result, so filtering an array never writes into the caller's variables, and what script
   code does meanwhile never touches the array that is being walked. */
#include "Vorn/api/classes.h"
#include "Vorn/base/convert.h"
#include "Vorn/base/errors.h"
#include "Vorn/base/nesting.h"
#include "ext/filter/filter.h"
#include "main/errors.h"

namespace {

void set_failure(qval* value, int64_t flags)
{
    if (flags & FILTER_NULL_ON_FAILURE)
        filter_replace(value, nullptr);
    else
        filter_replace(value, false);
}

const filter_entry& filter_find(int64_t id)
{
    const filter_entry* raw = nullptr;
    for (const filter_entry& entry : filter_table) {
        if (entry.id == id) return entry;
        if (entry.id == FILTER_UNSAFE_RAW) raw = &entry;
    }
    return *raw;
}

/// A definition may give a filter's name where its id belongs. One that gives none leaves it at what was `chosen`, if anything.
int64_t filter_named(qval* named, int64_t chosen)
{
    if (!named || named->type == QVAL_TYPE_NULL) return chosen == -1 ? FILTER_DEFAULT : chosen;
    const auto id = named->type == QVAL_TYPE_STRING ? filter_id(view(named->str)) : std::nullopt;
    return id ? *id : qval_get_long(named);
}

/// The arrays that the walk is inside of, innermost first.
struct array_path {
    const vorn_array* array;
    const array_path* outer;
};

void filter_apply_recursive(qval* value, int64_t filter, int64_t flags, qval* options, const array_path* outer = nullptr)
{
    if (value->type != QVAL_TYPE_ARRAY) return filter_apply(value, filter, flags, options);
    for (const array_path* path = outer; path; path = path->outer)
        if (path->array == value->arr) return; // an array within itself
    vorn_check_nesting();

    qval source;
    qval_copy_value(&source, value);
    qval_set_array(value, vorn_array_dup(source.arr));
    const array_path path = { source.arr, outer };
    for (vorn_element bucket : elements(value->arr)) {
        qval* element = &bucket.val;
        if (element->type == QVAL_TYPE_REFERENCE) {
            qval own;
            qval_copy_deref(&own, element);
            filter_replace(element, own);
        }
        filter_apply_recursive(element, filter, flags, options, &path);
        if (executor_globals.exception) break;
    }
    qval_release(&source);
}

int64_t require_scalar_unless_array(int64_t flags)
{
    return flags & (FILTER_REQUIRE_ARRAY | FILTER_FORCE_ARRAY) ? flags : flags | FILTER_REQUIRE_SCALAR;
}

} // namespace

std::optional<int64_t> filter_id(std::string_view name)
{
    for (const filter_entry& entry : filter_table)
        if (name == entry.name) return entry.id;
    return {};
}

bool filter_is_known(int64_t id)
{
    if ((id >= 256 && id <= 277) || (id >= 512 && id <= 523) || id == FILTER_CALLBACK) return true;
    qel_error_docref(nullptr, E_WARNING, "Unknown filter with ID %ld", long(id));
    return false;
}

void filter_fail(qval* value, int64_t flags)
{
    if (!executor_globals.exception) set_failure(value, flags);
}

void filter_option_error(const char* message)
{
    const char* function = get_active_function_name(); // none while the request's variables arrive
    vorn_value_error("%s(): %s", function ? function : "filter", message);
}

void filter_apply(qval* value, int64_t filter, int64_t flags, qval* options)
{
    if (value->type == QVAL_TYPE_OBJECT && !value->obj->ce->tostring)
        set_failure(value, flags);
    else {
        if (!try_convert_to_string(value)) return;
        filter_find(filter).function(value, flags, options);
    }
    if (value->type != (flags & FILTER_NULL_ON_FAILURE ? QVAL_TYPE_NULL : QVAL_TYPE_FALSE)) return;
    if (qval* replacement = filter_option(options, "default")) {
        qval copy;
        qval_copy(&copy, replacement);
        filter_replace(value, copy);
    }
}

void filter_call(qval* value, int64_t filter, qval* definition, int64_t flags)
{
    qval options; // held: a reference among the options can change meanwhile
    qval_set_undef(&options);
    if (definition && definition->type == QVAL_TYPE_ARRAY) {
        filter = filter_named(filter_option(definition, "filter"), filter);
        if (qval* given = filter_option(definition, "flags")) flags = require_scalar_unless_array(qval_get_long(given));
        qval* given = filter_option(definition, "options");
        if (given && (given->type == QVAL_TYPE_ARRAY || filter == FILTER_CALLBACK)) qval_copy(&options, given);
        if (given && filter == FILTER_CALLBACK) flags = 0;
    } else if (filter == -1)
        filter = filter_named(definition, filter);
    else
        flags = require_scalar_unless_array(definition ? qval_get_long(definition) : 0);

    const bool is_array = value->type == QVAL_TYPE_ARRAY;
    if (!filter_is_known(filter) || flags & (is_array ? FILTER_REQUIRE_SCALAR : FILTER_REQUIRE_ARRAY))
        set_failure(value, flags);
    else {
        filter_apply_recursive(value, filter, flags, options.type == QVAL_TYPE_UNDEF ? nullptr : &options);
        if (!is_array && flags & FILTER_FORCE_ARRAY) {
            qval list;
            vorn_array_append(qval_set_new_array(&list, 1), value);
            qval_copy_value(value, &list);
        }
    }
    qval_release(&options);
}
