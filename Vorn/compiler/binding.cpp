/* Giving compiled functions and classes their names.

   A declaration that runs only when the program gets there is compiled into its table under a runtime definition key, which begins
   with a NUL; binding renames that entry. Linking a class can run the autoloader, so table entries are looked up again after it. */
#include <stdlib.h>

#include "Vorn/base/errors.h"
#include "Vorn/base/hash.h"
#include "Vorn/compiler/compile.h"
#include "Vorn/compiler/services.h"

namespace {

vorn_bucket* bucket_of(qval* value) { return reinterpret_cast<vorn_bucket*>(value); }

[[noreturn]] void class_name_taken(int severity, const vorn_class_entry* ce)
{
    vorn_error_noreturn(severity, "Cannot declare %s %s, because the name is already in use", vorn_get_object_type(ce), ce->name->val);
}

void give_map_pointers(vorn_op_array* op_array)
{
    op_array->run_time_cache = static_cast<void**>(vorn_map_ptr_new());
    op_array->static_variables_ptr = static_cast<vorn_array**>(vorn_map_ptr_new());
    vorn_map_ptr_set(op_array->static_variables_ptr, static_cast<vorn_array*>(nullptr));
}

} // namespace

void vorn_init_function_pointers(vorn_op_array* op_array)
{
    if (compiling::has_option(VORN_COMPILE_PRELOAD)) {
        give_map_pointers(op_array);
        return;
    }
    op_array->static_variables_ptr = &op_array->static_variables;
    op_array->run_time_cache = static_cast<void**>(vorn_arena_alloc(&compiler_globals.arena, sizeof(void*)));
    *op_array->run_time_cache = nullptr;
}

void function_add_ref(vorn_function* function)
{
    if (function->type != VORN_INTERNAL_FUNCTION) {
        vorn_op_array* op_array = &function->op_array;
        if (op_array->refcount) ++*op_array->refcount;
        if (op_array->static_variables) vorn_array_hold(op_array->static_variables);
        vorn_init_function_pointers(op_array);
    }
    if (function->common.function_name) vorn_string_hold(function->common.function_name);
}

void vorn_report_redeclaration(const vorn_string* name, const vorn_function* existing, bool compile_time)
{
    int severity = compile_time ? E_COMPILE_ERROR : E_ERROR;
    if (existing && existing->type != VORN_INTERNAL_FUNCTION && existing->op_array.last > 0)
        vorn_error_noreturn(severity, "Cannot redeclare %s() (previously declared in %s:%d)", name->val, existing->op_array.filename->val,
            static_cast<int>(existing->op_array.opcodes[0].lineno));
    vorn_error_noreturn(severity, "Cannot redeclare %s()", name->val);
}

int do_bind_function(qval* key)
{
    vorn_array* table = executor_globals.function_table;
    vorn_string* lc_name = key[0].str;
    qval* definition = vorn_hash_find(table, key[1].str);
    auto* existing = static_cast<vorn_function*>(vorn_hash_find_ptr(table, lc_name));
    // The declaration ran before: its definition has moved to its name.
    if (!definition) vorn_report_redeclaration(existing ? existing->common.function_name : lc_name, existing, false);

    vorn_function* function = definition->func;
    bool keep_definition = function->common.fn_flags & VORN_FN_IMMUTABLE && !compiling::has_option(VORN_COMPILE_PRELOAD);
    bool bound = keep_definition ? vorn_hash_add_ptr(table, lc_name, function) != nullptr
                                 : vorn_hash_set_bucket_key(table, bucket_of(definition), lc_name) != nullptr;
    if (!bound) vorn_report_redeclaration(function->common.function_name, existing, false);
    return 0;
}

int do_bind_class(qval* key, vorn_string* lc_parent_name)
{
    vorn_array* table = executor_globals.class_table;
    vorn_string *lc_name = key[0].str, *definition_key = key[1].str;
    qval* definition = vorn_hash_find(table, definition_key);
    if (!definition) {
        if (auto* existing = static_cast<vorn_class_entry*>(vorn_hash_find_ptr(table, lc_name))) class_name_taken(E_COMPILE_ERROR, existing);
        if (vorn_preload_autoload && vorn_preload_autoload(executor_globals.current_execute_data->func->op_array.filename) == 0)
            definition = vorn_hash_find(table, definition_key);
        if (!definition) vorn_error_noreturn(E_ERROR, "Class %s wasn't preloaded", lc_name->val);
    }

    vorn_class_entry* ce = definition->ce;
    if (!vorn_hash_set_bucket_key(table, bucket_of(definition), lc_name)) class_name_taken(E_COMPILE_ERROR, ce);
    if (vorn_do_link_class(ce, lc_parent_name)) return 0;

    // Loading the parent may have moved the table.
    if (qval* entry = vorn_hash_find(table, lc_name)) vorn_hash_set_bucket_key(table, bucket_of(entry), definition_key);
    return -1;
}

// --- Classes whose parent is expected from another file

uint32_t vorn_build_delayed_early_binding_list(const vorn_op_array* op_array)
{
    if (!(op_array->fn_flags & VORN_FN_EARLY_BINDING)) return static_cast<uint32_t>(-1);
    uint32_t first = static_cast<uint32_t>(-1);
    uint32_t* link = &first;
    for (uint32_t i = 0; i < op_array->last; i++) {
        vorn_op* opline = &op_array->opcodes[i];
        if (opline->opcode != VORN_DECLARE_CLASS_DELAYED) continue;
        *link = i;
        link = &opline->result.opline_num;
    }
    *link = static_cast<uint32_t>(-1);
    return first;
}

void vorn_do_delayed_early_binding(vorn_op_array* op_array, uint32_t first_opline)
{
    if (first_opline == static_cast<uint32_t>(-1)) return;
    if (!op_array->run_time_cache) {
        auto* block = static_cast<void**>(_ecalloc(1, sizeof(void*) + op_array->cache_size));
        block[0] = block + 1;
        op_array->run_time_cache = block;
    }
    auto* cache = static_cast<char*>(vorn_map_ptr_get(op_array->run_time_cache));

    bool was_compiling = compiler_globals.in_compilation;
    compiler_globals.in_compilation = true;
    for (uint32_t i = first_opline; i != static_cast<uint32_t>(-1); i = op_array->opcodes[i].result.opline_num) {
        const vorn_op* opline = &op_array->opcodes[i];
        qval* key = vorn_op_literal(opline, opline->op1);
        qval* definition = vorn_hash_find(executor_globals.class_table, key[1].str);
        auto* parent = static_cast<vorn_class_entry*>(vorn_hash_find_ptr(executor_globals.class_table, vorn_op_literal(opline, opline->op2)->str));
        if (!definition || !parent) continue;
        vorn_class_entry* ce = definition->ce;
        if (vorn_try_early_binding(ce, parent, key[0].str, definition)) *reinterpret_cast<vorn_class_entry**>(cache + opline->extended_value) = ce;
    }
    compiler_globals.in_compilation = was_compiling;
}

// --- New classes

void vorn_initialize_class_data(vorn_class_entry* ce, bool nullify_handlers)
{
    bool persistent = ce->type == VORN_INTERNAL_CLASS;
    ce->refcount = 1;
    ce->object_shape = 0;
    ce->ce_flags = VORN_CLASS_CONSTANTS_UPDATED;
    if (compiling::has_option(VORN_COMPILE_GUARDS)) ce->ce_flags |= VORN_CLASS_USE_GUARDS;

    ce->default_properties_table = nullptr;
    ce->default_static_members_table = nullptr;
    ce->default_properties_count = 0;
    ce->default_static_members_count = 0;
    ce->static_members_ptr = nullptr;
    _vorn_hash_init(&ce->properties_info, 8, persistent ? vorn_internal_property_info_dtor : nullptr, persistent);
    _vorn_hash_init(&ce->constants_table, 8, nullptr, persistent);
    _vorn_hash_init(&ce->function_table, 8, vorn_function_dtor, persistent);
    ce->property_slot_table = nullptr;
    ce->attributes = nullptr;
    ce->parent = nullptr;
    ce->num_interfaces = 0;
    ce->interfaces = nullptr;
    ce->num_traits = 0;
    ce->trait_names = nullptr;
    ce->trait_aliases = nullptr;
    ce->trait_precedences = nullptr;
    if (!persistent) ce->info.user.doc_comment = nullptr;
    if (!nullify_handlers) return;

    ce->constructor = ce->destructor = ce->clone = nullptr;
    ce->get = ce->set = ce->unset = ce->isset = ce->call = ce->callstatic = nullptr;
    ce->tostring = ce->debuginfo = ce->serialize_func = ce->unserialize_func = nullptr;
    ce->iterator_funcs = nullptr;
    ce->create_object = nullptr;
    ce->get_iterator = nullptr;
    ce->get_static_method = nullptr;
    ce->serialize = nullptr;
    ce->unserialize = nullptr;
    if (persistent) ce->info.internal = {};
}

void vorn_internal_property_info_dtor(qval* slot)
{
    auto* info = static_cast<vorn_property_info*>(slot->ptr);
    vorn_string_release(info->name);
    vorn_type_release(info->type, true);
    free(info);
}
