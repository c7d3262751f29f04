/* The engine's process life: callbacks, global tables, "Core" and the standard constants at start-up; everything freed at the end.
   Also the version banner and the slots that immutable functions and classes keep for each request. */
#include "Vorn/api/engine.h"

#include <stdlib.h>

#include "Vorn/api/constants.h"
#include "Vorn/api/cpu.h"
#include "Vorn/api/ini.h"
#include "Vorn/api/modules.h"
#include "Vorn/api/paths.h"
#include "Vorn/api/print.h"
#include "Vorn/api/probes.h"
#include "Vorn/api/resources.h"
#include "Vorn/api/system_id.h"
#include "Vorn/base/decimal.h"
#include "Vorn/base/hash.h"
#include "Vorn/compiler/attributes.h"
#include "Vorn/compiler/auto_globals.h"
#include "Vorn/compiler/compile_source.h"
#include "Vorn/compiler/extensions.h"
#include "Vorn/language/ini.h"
#include "Vorn/language/scanner.h"
#include "Vorn/language/source.h"
#include "Vorn/objects/exceptions.h"
#include "Vorn/objects/gc.h"
#include "Vorn/objects/observer.h"
#include "Vorn/vm/execute.h"

vorn_executor_globals executor_globals;
vorn_utility_values vorn_uv;
vorn_class_entry* vorn_standard_class_def;

size_t (*vorn_printf)(const char* format, ...);
size_t (*vorn_write)(const char* bytes, size_t length);
bool (*vorn_writes_directly)();
void (*vorn_ticks_function)(int ticks);
void (*vorn_on_timeout)(int seconds);
char* (*vorn_getenv)(const char* name, size_t name_length);
vorn_string* (*vorn_resolve_path)(const char* filename, size_t length);
void (*vorn_interrupt_function)(vorn_execute_data* frame);
int (*vorn_post_startup_cb)();
void (*vorn_post_shutdown_cb)();
int (*vorn_preload_autoload)(vorn_string* filename);

namespace {

constexpr char banner[] = "Vorn Engine v4.0.27, Copyright (c) The Qel developers\n";
constexpr size_t map_ptr_block = 4096;

void (*message_handler)(int64_t message, const void* data);
qval* (*configuration_lookup)(vorn_string* name);
char* version_info;
size_t version_info_length;
size_t map_ptr_last_at_startup;

void take_callbacks(const vorn_utility_functions& functions)
{
    vorn_error_cb = functions.error_function;
    vorn_printf = functions.printf_function;
    vorn_write = functions.write_function;
    vorn_fopen = functions.fopen_function ? functions.fopen_function : vorn_fopen_as_named;
    message_handler = functions.message_handler;
    configuration_lookup = functions.get_configuration_directive;
    vorn_ticks_function = functions.ticks_function;
    vorn_on_timeout = functions.on_timeout;
    vorn_stream_open_function = functions.stream_open_function;
    vorn_printf_to_smart_string = functions.printf_to_smart_string_function;
    vorn_printf_to_smart_str = functions.printf_to_smart_str_function;
    vorn_getenv = functions.getenv_function;
    vorn_resolve_path = functions.resolve_path_function;
    vorn_interrupt_function = nullptr;
}

void install_machine()
{
    const char* trace = getenv("USE_VORN_DTRACE");
    vorn_dtrace_enabled = trace && atoi(trace) != 0;
    vorn_compile_file = vorn_dtrace_enabled ? dtrace_compile_file : compile_file;
    vorn_execute_ex = vorn_dtrace_enabled ? dtrace_execute_ex : execute_ex;
    vorn_execute_internal = vorn_dtrace_enabled ? dtrace_execute_internal : nullptr;
    if (vorn_dtrace_enabled) vorn_observer_error_register(vorn_dtrace_error_observer);
    vorn_compile_string = compile_string;
    vorn_throw_exception_hook = nullptr;
    gc_collect_cycles = vorn_gc_collect_cycles;
    vorn_vm_init();
}

vorn_array* new_table(uint32_t size, vorn_destructor destructor)
{
    auto* table = static_cast<vorn_array*>(__vorn_malloc(sizeof(vorn_array)));
    _vorn_hash_init(table, size, destructor, true);
    return table;
}

void create_tables()
{
    compiler_globals.function_table = executor_globals.function_table = new_table(1024, vorn_function_dtor);
    compiler_globals.class_table = executor_globals.class_table = new_table(128, destroy_vorn_class);
    compiler_globals.auto_globals = new_table(8, [](qval* slot) { free(slot->ptr); });
    vorn_startup_constants();
    vorn_startup_module_registry();
    vorn_init_rsrc_list_dtors();
}

void set_map_ptr_table(void* slots) { compiler_globals.map_ptr_base = reinterpret_cast<void*>(reinterpret_cast<uintptr_t>(slots) - 1); }
char* map_ptr_slots() { return reinterpret_cast<char*>(reinterpret_cast<uintptr_t>(compiler_globals.map_ptr_base) + 1); }

void set_compiler_defaults()
{
    compiler_globals.short_tags = true;
    compiler_globals.compiler_options = VORN_COMPILE_DEFAULT;
    compiler_globals.runtime_key_counter = 0;
    ini_scanner_globals = {};
    language_scanner_globals = {};
    set_map_ptr_table(nullptr);
    compiler_globals.map_ptr_size = 0;
    compiler_globals.map_ptr_last = 0;
}

/// $GLOBALS, made when code first names it: a reference to the global symbol table itself.
bool vorn_globals_auto_global(vorn_string* name)
{
    auto* reference = static_cast<vorn_reference*>(_emalloc(sizeof(vorn_reference)));
    reference->header = { 1, VORN_REFERENCE_INFO };
    reference->val.arr = &executor_globals.symbol_table;
    reference->val.type_info = QVAL_IMMUTABLE_ARRAY; // uncounted: the table is part of the executor's record
    reference->sources = 0;
    qval cell;
    qval_set_reference(&cell, reference);
    vorn_hash_update(&executor_globals.symbol_table, name, &cell);
    return false;
}

void make_special_instructions()
{
    for (vorn_op& op : executor_globals.exception_op) {
        op = {};
        op.opcode = VORN_HANDLE_EXCEPTION;
        vorn_vm_set_opcode_handler(&op);
    }
    executor_globals.call_trampoline_op = {};
    executor_globals.call_trampoline_op.opcode = VORN_CALL_TRAMPOLINE;
    vorn_vm_set_opcode_handler(&executor_globals.call_trampoline_op);
}

/// Classes that typed properties of native classes name are all registered by the end of start-up.
void resolve_class(vorn_type& type)
{
    if (!(type.type_mask & VORN_TYPE_NAME)) return;
    auto* name = static_cast<vorn_string*>(type.ptr);
    type.ptr = vorn_hash_find_ptr_lc(compiler_globals.class_table, name);
    type.type_mask = (type.type_mask & ~uint32_t(VORN_TYPE_NAME)) | VORN_TYPE_CLASS_ENTRY;
    vorn_string_release(name);
}

void resolve_property_types(vorn_class_entry* ce)
{
    for (vorn_element bucket : elements(&ce->properties_info)) {
        auto* info = static_cast<vorn_property_info*>(bucket.val.ptr);
        if (info->type.type_mask & VORN_TYPE_LIST) {
            auto* list = static_cast<vorn_type_list*>(info->type.ptr);
            for (uint32_t i = 0; i < list->num_types; i++) resolve_class(list->types[i]);
        } else
            resolve_class(info->type);
    }
}

void destroy_table(vorn_array* table)
{
    vorn_hash_destroy(table);
    free(table);
}

} // namespace

void vorn_startup(const vorn_utility_functions* functions)
{
    vorn_cpu_startup();
    start_memory_manager();
    virtual_cwd_startup();
    vorn_startup_strtod();
    vorn_startup_extensions_mechanism();
    take_callbacks(*functions);
    install_machine();
    version_info_length = sizeof(banner) - 1;
    version_info = strdup(banner);
    create_tables();
    set_compiler_defaults();
    executor_globals.error_reporting = E_ALL & ~E_NOTICE;
    executor_globals.precision = 14;

    vorn_interned_strings_init();
    vorn_register_core_module();
    vorn_register_standard_constants();
    vorn_register_auto_global(vorn_string_init_interned(VORN_LITERAL("GLOBALS"), true), true, vorn_globals_auto_global);
    vorn_init_rsrc_plist();
    make_special_instructions();
    vorn_ini_startup();
}

int vorn_post_startup()
{
    for (vorn_element bucket : elements(compiler_globals.class_table)) {
        vorn_class_entry* ce = bucket.val.ce;
        if (ce->type == VORN_INTERNAL_CLASS && ce->ce_flags & VORN_CLASS_HAS_TYPED_PROPERTIES) resolve_property_types(ce);
    }
    if (vorn_post_startup_cb) {
        int (*callback)() = vorn_post_startup_cb;
        vorn_post_startup_cb = nullptr;
        if (callback() != 0) return -1;
    }
    map_ptr_last_at_startup = compiler_globals.map_ptr_last;
    return 0;
}

void vorn_shutdown()
{
    vorn_vm_shutdown();
    vorn_destroy_rsrc_list(&executor_globals.persistent_list);
    vorn_destroy_modules();
    virtual_cwd_deactivate();
    virtual_cwd_shutdown();
    vorn_hash_destroy(compiler_globals.function_table);
    vorn_hash_graceful_reverse_destroy(compiler_globals.class_table); // children share constants with their parents
    destroy_table(compiler_globals.auto_globals);
    vorn_shutdown_extensions();
    free(version_info);
    version_info = nullptr;
    free(compiler_globals.function_table);
    free(compiler_globals.class_table);
    vorn_shutdown_constants();
    vorn_shutdown_strtod();
    vorn_attributes_shutdown();
    free(map_ptr_slots());
    set_map_ptr_table(nullptr);
    compiler_globals.map_ptr_size = 0;
    free(compiler_globals.script_encoding_list);
    compiler_globals.script_encoding_list = nullptr;
    vorn_destroy_rsrc_list_dtors();
}

void vorn_message_dispatcher(int64_t message, const void* data)
{
    if (message_handler) message_handler(message, data);
}

qval* vorn_get_configuration_directive(vorn_string* name) { return configuration_lookup ? configuration_lookup(name) : nullptr; }

const char* get_vorn_version() { return version_info; }

void vorn_append_version_info(const vorn_extension* extension)
{
    char* line;
    const size_t length
        = vorn_spprintf(&line, 0, "    with %s v%s, %s, by %s\n", extension->name, extension->version, extension->copyright, extension->author);
    version_info = static_cast<char*>(__vorn_realloc(version_info, version_info_length + length + 1));
    memcpy(version_info + version_info_length, line, length + 1);
    version_info_length += length;
    _efree(line);
}

void vorn_set_uv(const vorn_utility_values* values) { vorn_uv = *values; }

void* vorn_map_ptr_new()
{
    const size_t offset = compiler_globals.map_ptr_last;
    vorn_map_ptr_extend(offset + 1);
    return reinterpret_cast<void*>(offset * sizeof(void*) + 1);
}

void vorn_map_ptr_extend(size_t last)
{
    if (last <= compiler_globals.map_ptr_last) return;
    if (last > compiler_globals.map_ptr_size) {
        compiler_globals.map_ptr_size = (last + map_ptr_block - 1) / map_ptr_block * map_ptr_block;
        set_map_ptr_table(__vorn_realloc(map_ptr_slots(), compiler_globals.map_ptr_size * sizeof(void*)));
    }
    memset(map_ptr_slots() + compiler_globals.map_ptr_last * sizeof(void*), 0, (last - compiler_globals.map_ptr_last) * sizeof(void*));
    compiler_globals.map_ptr_last = last;
}

void vorn_map_ptr_reset() { compiler_globals.map_ptr_last = map_ptr_last_at_startup; }

void free_estring(char** string) { _efree(*string); }
