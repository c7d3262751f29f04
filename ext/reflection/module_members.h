/* Walking over what a module has registered: each_…_of(module, use) in the order of the engine's tables. */
#pragma once

#include <strings.h>

#include "Vorn/api/constants.h"
#include "ext/reflection/records.h"

/// "Required >= 1.0"; a new string.
vorn_string* dependency_text(const vorn_module_dep* dependency);

template <typename Use> void each_function_of(const vorn_module_entry* module, Use use)
{
    for (vorn_element bucket : elements(executor_globals.function_table)) {
        vorn_function* function = bucket.val.func;
        if (reflection_module_of(function) == module) use(bucket.key, function);
    }
}

template <typename Use> void each_constant_of(const vorn_module_entry* module, Use use)
{
    for (vorn_element bucket : elements(executor_globals.constants_table)) {
        auto* constant = static_cast<vorn_constant*>(bucket.val.ptr);
        if (int64_t(vorn_constant_get_module_number(constant)) == module->module_number) use(constant);
    }
}

template <typename Use> void each_ini_entry_of(const vorn_module_entry* module, Use use)
{
    for (vorn_element bucket : elements(executor_globals.ini_directives)) {
        auto* entry = static_cast<vorn_ini_entry*>(bucket.val.ptr);
        if (entry->module_number == module->module_number) use(entry);
    }
}

/// With the key of the table of classes, which for an alias is not the class's name.
template <typename Use> void each_class_of(const vorn_module_entry* module, Use use)
{
    for (vorn_element bucket : elements(executor_globals.class_table)) {
        vorn_class_entry* ce = bucket.val.ce;
        const vorn_module_entry* own = reflection_module_of(ce);
        if (own && !strcasecmp(own->name, module->name)) use(bucket.key, ce);
    }
}
