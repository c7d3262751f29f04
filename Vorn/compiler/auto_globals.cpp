/* The variables that exist in every scope, and when their values are made. */
#include "Vorn/compiler/auto_globals.h"

#include "Vorn/base/alloc.h"
#include "Vorn/base/compiler_globals.h"
#include "Vorn/base/hash.h"

namespace {

vorn_auto_global* find_auto_global(vorn_string* name)
{
    return static_cast<vorn_auto_global*>(vorn_hash_find_ptr(compiler_globals.auto_globals, name));
}

void run_callback(vorn_auto_global* variable) { variable->armed = variable->callback && variable->callback(variable->name); }

bool name_auto_global(vorn_auto_global* variable)
{
    if (!variable) return false;
    if (variable->armed) run_callback(variable);
    return true;
}

} // namespace

int vorn_register_auto_global(vorn_string* name, bool jit, vorn_auto_global_callback callback)
{
    vorn_array* table = compiler_globals.auto_globals;
    if (vorn_hash_exists(table, name)) return -1;
    auto* variable = static_cast<vorn_auto_global*>(vorn_pemalloc(sizeof(vorn_auto_global), table->header.type_info & VORN_PERSISTENT));
    *variable = { name, callback, jit, false };
    vorn_hash_add_ptr(table, name, variable);
    return 0;
}

void vorn_activate_auto_globals()
{
    for (vorn_element bucket : elements(compiler_globals.auto_globals)) {
        auto* variable = static_cast<vorn_auto_global*>(bucket.val.ptr);
        if (variable->jit)
            variable->armed = true;
        else
            run_callback(variable);
    }
}

bool vorn_is_auto_global(vorn_string* name) { return name_auto_global(find_auto_global(name)); }
bool vorn_is_auto_global_str(const char* name, size_t length)
{
    return name_auto_global(static_cast<vorn_auto_global*>(vorn_hash_str_find_ptr(compiler_globals.auto_globals, name, length)));
}
