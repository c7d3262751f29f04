/* The life of the process and of each request, in a fixed order.

   The end of a request is a list of steps, each behind a guard of its own: a fatal error, or exit in a destructor, ends its step and
   not the ones behind it. All that can run script code comes first, while what it uses is still there; then what it has set is put back.
   What the front end reads afterwards (exit status, response code) stays. */
#include <errno.h>
#include <fcntl.h>
#include <float.h>
#include <limits.h>
#include <stdio.h>
#include <stdlib.h>
#include <strings.h>
#include <time.h>
#include <unistd.h>

#include <utility>

#include "Vorn/api/constants.h"
#include "Vorn/api/engine.h"
#include "Vorn/api/ini.h"
#include "Vorn/api/modules.h"
#include "Vorn/api/paths.h"
#include "Vorn/api/print.h"
#include "Vorn/api/probes.h"
#include "Vorn/api/register.h"
#include "Vorn/api/resources.h"
#include "Vorn/api/signals.h"
#include "Vorn/api/system_id.h"
#include "Vorn/base/hash.h"
#include "Vorn/base/heap.h"
#include "Vorn/compiler/compile_source.h"
#include "Vorn/compiler/extensions.h"
#include "Vorn/language/ast.h"
#include "Vorn/language/source.h"
#include "Vorn/objects/exceptions.h"
#include "Vorn/objects/gc.h"
#include "Vorn/objects/observer.h"
#include "Vorn/vm/execute.h"
#include "main/config_files.h"
#include "main/directives.h"
#include "main/errors.h"
#include "main/folders.h"
#include "main/format.h"
#include "main/globals.h"
#include "main/lifecycle.h"
#include "main/output.h"
#include "main/path_text.h"
#include "main/paths.h"
#include "main/request_variables.h"
#include "main/services.h"
#include "main/streams/stream.h"

const char* qel_config_file_path = QEL_CONFIG_DIR "/cli";

namespace {

bool initialized, starting, shutting_down;

// --- What the engine calls

FILE* open_for_engine(const char* filename, vorn_string** opened_path)
{
    return _qel_stream_open_wrapper_as_file(filename, "rb", QEL_OPEN_USE_PATH | QEL_OPEN_REPORT_ERRORS | QEL_OPEN_FOR_INCLUDE, opened_path);
}
int open_script(const char* filename, vorn_file_handle* handle)
{
    return qel_stream_open_for_vorn_ex(filename, handle, QEL_OPEN_USE_PATH | QEL_OPEN_REPORT_ERRORS | QEL_OPEN_FOR_INCLUDE);
}
vorn_string* resolve_path(const char* filename, size_t length) { return qel_resolve_path(filename, length, core_globals.include_path); }
void note_timeout(int)
{
    core_globals.connection_status |= QEL_CONNECTION_TIMEOUT;
    if (executor_globals.timed_out) qel_remove_uploads(); // the second time, which is the process's end
}

struct tick_entry {
    qel_tick_function function;
    void* data;
};
void run_tick_functions(int ticks)
{
    vorn_llist_apply_with_argument(
        &core_globals.tick_functions,
        [](void* element, void* count) {
            const auto* tick = static_cast<tick_entry*>(element);
            tick->function(*static_cast<int*>(count), tick->data);
        },
        &ticks);
}

void start_engine()
{
    vorn_utility_functions functions = {};
    functions.error_function = qel_error_cb;
    functions.printf_function = qel_printf;
    functions.write_function = qel_output_write;
    functions.fopen_function = open_for_engine;
    functions.message_handler = qel_engine_message_handler;
    functions.get_configuration_directive = cfg_get_entry_ex;
    functions.ticks_function = run_tick_functions;
    functions.on_timeout = note_timeout;
    functions.stream_open_function = open_script;
    functions.printf_to_smart_string_function = qel_printf_to_smart_string;
    functions.printf_to_smart_str_function = qel_printf_to_smart_str;
    functions.getenv_function = sapi_getenv;
    functions.resolve_path_function = resolve_path;
    vorn_startup(&functions);
    vorn_writes_directly = qel_output_is_direct;
    vorn_observer_startup();
    tzset();
}

// --- Constants

constexpr constant_row constants[] = {
    { "QEL_VERSION", QEL_VERSION },
    { "QEL_MAJOR_VERSION", QEL_MAJOR_VERSION },
    { "QEL_MINOR_VERSION", QEL_MINOR_VERSION },
    { "QEL_RELEASE_VERSION", QEL_RELEASE_VERSION },
    { "QEL_EXTRA_VERSION", "" },
    { "QEL_VERSION_ID", QEL_VERSION_ID },
    { "QEL_ZTS", 0 },
    { "QEL_DEBUG", 0 },
    { "QEL_OS", "Linux" },
    { "QEL_OS_FAMILY", "Linux" },
    { "DEFAULT_INCLUDE_PATH", QEL_DEFAULT_INCLUDE_PATH },
    { "TROV_INSTALL_DIR", QEL_SHAREDIR },
    { "TROV_EXTENSION_DIR", QEL_EXTENSION_DIR },
    { "QEL_EXTENSION_DIR", QEL_EXTENSION_DIR },
    { "QEL_PREFIX", QEL_PREFIX },
    { "QEL_BINDIR", QEL_BINDIR },
    { "QEL_MANDIR", QEL_MANDIR },
    { "QEL_LIBDIR", QEL_LIBDIR },
    { "QEL_DATADIR", QEL_DATADIR },
    { "QEL_SYSCONFDIR", QEL_SYSCONFDIR },
    { "QEL_LOCALSTATEDIR", QEL_LOCALSTATEDIR },
    { "QEL_SHLIB_SUFFIX", "so" },
    { "QEL_EOL", "\n" },
    { "QEL_MAXPATHLEN", VORN_MAX_PATH },
    { "QEL_INT_MAX", INT64_MAX },
    { "QEL_INT_MIN", INT64_MIN },
    { "QEL_INT_SIZE", 8 },
    { "QEL_FD_SETSIZE", 1024 },
    { "QEL_FLOAT_DIG", DBL_DIG },
    { "QEL_FLOAT_EPSILON", DBL_EPSILON },
    { "QEL_FLOAT_MAX", DBL_MAX },
    { "QEL_FLOAT_MIN", DBL_MIN },
};

void register_text(const char* name, const char* value, int flags = 0)
{
    vorn_register_string_constant(name, strlen(name), value, VORN_CONSTANT_PERSISTENT | flags, 0);
}

bool is_program(const char* path)
{
    struct stat status;
    return access(path, X_OK) == 0 && stat(path, &status) == 0 && S_ISREG(status.st_mode);
}

/// The running program's real path, "" when it cannot be told.
void find_binary()
{
    char path[VORN_MAX_PATH] = "";
    const char* location = sapi_module.executable_location;
    if (location && strchr(location, '/')) {
        if (!tsrm_realpath(location, path) || access(path, X_OK) != 0) *path = 0;
    } else if (location) {
        for (path_list list(getenv("PATH")); list.next();) {
            char candidate[VORN_MAX_PATH];
            if (join_path(candidate, list.entry, location) && tsrm_realpath(candidate, path) && is_program(path)) break;
            *path = 0;
        }
    }
    core_globals.qel_binary = vorn_strndup(path, strlen(path));
}

void register_core_constants()
{
    register_constants(constants, 0);
    char scan_path[VORN_MAX_PATH];
    join_path(scan_path, qel_config_file_path, "conf.d");
    register_text("QEL_CONFIG_FILE_PATH", qel_config_file_path);
    register_text("QEL_CONFIG_FILE_SCAN_DIR", scan_path);
    register_text("QEL_SAPI", sapi_module.name, VORN_CONSTANT_NOT_IN_FILE_CACHE);
    find_binary();
    register_text("QEL_BINARY", core_globals.qel_binary, VORN_CONSTANT_NOT_IN_FILE_CACHE);
    qel_output_register_constants();
    rfc1867_register_constants();
}

// --- Steps of the process start

/// Results of the cache would be seen across the borders that open_basedir draws: while there are some, it rests.
void limit_realpath_cache()
{
    static int64_t limit_without_borders;
    const bool has_borders = core_globals.open_basedir && *core_globals.open_basedir;
    int64_t& limit = virtual_cwd_globals.cache_limit;
    if (has_borders && limit) limit_without_borders = std::exchange(limit, 0);
    if (!has_borders && limit_without_borders) limit = std::exchange(limit_without_borders, 0);
}

bool start_modules(vorn_module_entry* additional_modules, uint32_t count)
{
    if (qel_register_internal_extensions() != 0) {
        qel_printf("Unable to start builtin modules\n");
        return false;
    }
    for (uint32_t i = 0; i < count && vorn_register_internal_module(&additional_modules[i]); i++) { }
    qel_ini_register_extensions();
    vorn_startup_modules();
    vorn_startup_extensions();
    vorn_collect_module_handlers();
    return true;
}

void register_additional_functions()
{
    auto* standard = static_cast<vorn_module_entry*>(vorn_hash_str_find_ptr(&module_registry, VORN_LITERAL("standard")));
    if (!sapi_module.additional_functions || !standard) return;
    executor_globals.current_module = standard;
    vorn_register_functions(nullptr, sapi_module.additional_functions, nullptr, VORN_MODULE_PERSISTENT);
    executor_globals.current_module = nullptr;
}

void disable_what_is_listed()
{
    const char* functions = vorn_ini_string(VORN_LITERAL("disable_functions"), 0);
    if (functions && *functions) vorn_disable_functions(functions);
    const char* classes = vorn_ini_string(VORN_LITERAL("disable_classes"), 0);
    if (classes && *classes) qel_disable_classes(classes);
}

void show_core_module(vorn_module_entry* module)
{
    qel_info_print_table_start();
    qel_info_print_table_row(2, "QEL Version", QEL_VERSION);
    qel_info_print_table_end();
    display_ini_entries(module);
}

void report_outdated_directives()
{
    static constexpr const char* removed[]
        = { "allow_call_time_pass_reference", "asp_tags", "define_syslog_variables", "highlight.bg", "magic_quotes_gpc", "magic_quotes_runtime",
              "magic_quotes_sybase", "register_globals", "register_long_arrays", "safe_mode", "safe_mode_gid", "safe_mode_include_dir",
              "safe_mode_exec_dir", "safe_mode_allowed_env_vars", "safe_mode_protected_env_vars", "vorn.ze1_compatibility_mode", "track_errors" };
    int64_t value;
    if (cfg_get_long("allow_url_include", &value) == 0 && value) vorn_error(E_DEPRECATED, "Directive '%s' is deprecated", "allow_url_include");
    for (const char* name : removed)
        if (cfg_get_long(name, &value) == 0 && value) vorn_error(E_CORE_ERROR, "Directive '%s' is no longer available in QEL", name);
}

// --- Steps of a request

#define TRACE_REQUEST(probe) \
    VORN_TRACE(probe, sapi_globals.request.path_translated, sapi_globals.request.request_uri, sapi_globals.request.request_method)

void start_output_buffer()
{
    if (core_globals.output_handler && *core_globals.output_handler) {
        qval handler;
        qval_set_new_string(&handler, vorn_string_from_text(core_globals.output_handler));
        qel_output_start_user(&handler, 0, QEL_OUTPUT_HANDLER_STDFLAGS);
        qval_release(&handler);
    } else if (core_globals.output_buffering)
        qel_output_start_user(nullptr, core_globals.output_buffering > 1 ? size_t(core_globals.output_buffering) : 0, QEL_OUTPUT_HANDLER_STDFLAGS);
    else if (core_globals.implicit_flush)
        qel_output_set_implicit_flush(true);
}

int64_t max_execution_time() { return vorn_ini_long(VORN_LITERAL("max_execution_time"), 0); }

void begin_request()
{
    core_globals.in_error_log = false;
    core_globals.during_request_startup = true;
    qel_output_activate();
    core_globals.modules_activated = core_globals.header_is_being_sent = false;
    core_globals.connection_status = QEL_CONNECTION_NORMAL;
    core_globals.in_user_include = false;
    vorn_activate();
    sapi_activate();
    vorn_signal_activate();
    vorn_set_timeout(core_globals.max_input_time == -1 ? max_execution_time() : core_globals.max_input_time, true);
    limit_realpath_cache();
    if (core_globals.expose_qel && !sapi_globals.headers_sent) { // a form that is too large has been warned of
        constexpr char header[] = "X-Powered-By: QEL/" QEL_VERSION;
        sapi_add_header_ex(const_cast<char*>(header), sizeof header - 1, true, true);
    }
    start_output_buffer();
    qel_hash_environment();
    vorn_activate_modules();
    core_globals.modules_activated = true;
}

/// A fatal error in a handler leaves the buffers below it: try again until all are sent. Each failure disables a handler or removes one.
void send_buffers()
{
    const vorn_mm_heap* heap = vorn_mm_current_heap;
    const bool out_of_memory = heap->overflow, has_reserve = heap::left(heap);
    const bool discard = sapi_globals.request.headers_only || (out_of_memory && !has_reserve);
    if (out_of_memory && !sapi_globals.request.headers_only) guarded(qel_output_send_plain_buffers); // the error's message is in there
    for (int attempts = 2 * qel_output_get_level() + 1; attempts > 0; attempts--)
        if (guarded([=] { discard ? qel_output_discard_all() : qel_output_end_all(); })) break;
}

/// What a fatal error has interrupted goes on using no stream, and silences nothing with @.
void forget_interrupted_work()
{
    qel_streams_forget_users();
    vorn_ini_entry* reporting = vorn_ini_find(VORN_LITERAL("error_reporting"));
    reporting->on_modify(reporting, reporting->value, nullptr, nullptr, nullptr, VORN_INI_STAGE_RUNTIME);
}

void report_pending_exception()
{
    if (executor_globals.exception) guarded([] { vorn_exception_error(executor_globals.exception, E_ERROR); });
}

/// A step of the request's end in which script code runs. A fatal error or exception in one does not follow the script into the next.
void run_at_end(void (*step)())
{
    if (core_globals.modules_activated && compiler_globals.unclean_shutdown) forget_interrupted_work();
    vorn_observer_fcall_end_all();
    guarded(*step);
    report_pending_exception();
}

void release_superglobals()
{
    for (qval& array : core_globals.http_globals) qval_clear(&array);
}

// --- Running scripts

/// The folder that the process is in between requests, open since the first one.
int home_folder = -1;

/// The request stays there to its end.
void go_to_folder_of(const char* filename)
{
    if (!filename || sapi_globals.options & SAPI_OPTION_NO_CHDIR) return;
    if (home_folder < 0) home_folder = open(".", O_PATH | O_DIRECTORY | O_CLOEXEC);
    virtual_chdir_file(filename, chdir);
}

/// So that an include_once of it does nothing.
void note_primary_script(vorn_file_handle* handle)
{
    if (!handle->filename || strcmp(handle->filename, "Standard input code") == 0 || handle->opened_path || !handle->primary_script) return;
    char path[VORN_MAX_PATH];
    if (!expand_filepath(handle->filename, path)) return;
    handle->opened_path = vorn_string_from_text(path);
    vorn_hash_add_empty_element(&executor_globals.included_files, handle->opened_path);
}

int run_extra_file(const char* filename)
{
    if (!filename || !*filename) return 0;
    vorn_file_handle handle;
    vorn_stream_init_filename(&handle, filename);
    return vorn_execute_scripts(VORN_REQUIRE, nullptr, 1, &handle);
}

bool run_scripts(vorn_file_handle* handle)
{
    const uint8_t skip_shebang = compiler_globals.skip_shebang; // meant for the primary script
    compiler_globals.skip_shebang = false;
    if (run_extra_file(core_globals.auto_prepend_file) != 0) {
        vorn_file_handle_dtor(handle);
        return false;
    }
    compiler_globals.skip_shebang = skip_shebang;
    return vorn_execute_scripts(VORN_REQUIRE, nullptr, 1, handle) == 0 && run_extra_file(core_globals.auto_append_file) == 0;
}

} // namespace

int qel_get_module_initialized() { return initialized; }
int qel_during_module_startup() { return starting; }
int qel_during_module_shutdown() { return shutting_down; }

// --- Process

void qel_disable_classes(const char* list)
{
    free(core_globals.disable_classes);
    core_globals.disable_classes = vorn_strndup(list, strlen(list)); // for modules to read
    for (const char* name = core_globals.disable_classes; *name;) {
        const size_t length = strcspn(name, " ,");
        if (length) vorn_disable_class(name, length);
        name += length + (name[length] != 0);
    }
}

int qel_module_startup(sapi_module_record* front_end, vorn_module_entry* additional_modules, uint32_t count)
{
    shutting_down = false;
    starting = true;
    sapi_initialize_empty_request();
    sapi_activate();
    if (initialized) return 0;
    sapi_module = *front_end;
    qel_output_startup();
    core_globals = {};
    vorn_llist_init(&core_globals.tick_functions, sizeof(tick_entry), nullptr, true);
    gc_globals_init();
    start_engine();

    vorn_register_list_destructors_ex(nullptr, nullptr, "index pointer", 0);
    register_core_constants();
    if (qel_init_config() != 0) return -1;
    qel_register_core_directives();
    vorn_register_engine_ini_entries();
    limit_realpath_cache();
    if (qel_init_stream_wrappers(0) != 0) {
        qel_printf("QEL:  Unable to initialize stream url wrappers.\n");
        return -1;
    }
    qel_startup_auto_globals();
    const vorn_utility_values values = { !sapi_module.info_as_text };
    vorn_set_uv(&values);
    sapi_register_default_post_reader(qel_default_post_reader);
    sapi_register_treat_data(qel_default_treat_data);
    sapi_register_input_filter(qel_default_input_filter, nullptr);
    vorn_startup_system_id();

    if (!start_modules(additional_modules, count)) return -1;
    register_additional_functions();
    disable_what_is_listed();
    if (auto* core = static_cast<vorn_module_entry*>(vorn_hash_str_find_ptr(&module_registry, VORN_LITERAL("core")))) {
        core->version = QEL_VERSION;
        core->info_func = show_core_module;
    }
    vorn_observer_post_startup();
    vorn_finalize_system_id();
    initialized = true;
    if (vorn_post_startup() != 0) return -1;
    const int result = guarded(report_outdated_directives) ? 0 : -1;

    virtual_cwd_deactivate();
    sapi_deactivate();
    starting = false;
    qel_clear_last_error();
    shutdown_memory_manager(true, false);
    virtual_cwd_activate();
    vorn_interned_strings_switch_storage(true);
    return result;
}

void qel_module_shutdown()
{
    shutting_down = true;
    if (!initialized) return;
    vorn_interned_strings_switch_storage(false);
    sapi_flush();
    vorn_shutdown();
    qel_shutdown_stream_wrappers(0);
    vorn_unregister_ini_entries(0);
    qel_shutdown_config();
    qel_clear_last_error();
    vorn_ini_shutdown();
    shutdown_memory_manager(compiler_globals.unclean_shutdown, true);
    qel_output_shutdown();
    vorn_interned_strings_dtor();
    if (vorn_post_shutdown_cb) {
        vorn_post_shutdown_cb();
        vorn_post_shutdown_cb = nullptr;
    }
    initialized = false;
    free(core_globals.disable_classes);
    free(core_globals.qel_binary);
    core_globals.disable_classes = core_globals.qel_binary = nullptr;
    vorn_llist_destroy(&core_globals.tick_functions);
    gc_globals_free();
    vorn_observer_shutdown();
}

void qel_module_shutdown_at_exit()
{
#ifdef QEL_CHECKED // finds what was lost by freeing the rest
    qel_module_shutdown();
#else
    shutting_down = true;
    if (!initialized) return;
    vorn_interned_strings_switch_storage(false);
    sapi_flush();
    vorn_destroy_rsrc_list(&executor_globals.persistent_list);
    vorn_destroy_modules();
    vorn_shutdown_extensions();
    if (vorn_post_shutdown_cb) vorn_post_shutdown_cb();
#endif
}

int qel_module_shutdown_wrapper(sapi_module_record*)
{
    qel_module_shutdown();
    return 0;
}

int qel_register_extensions(vorn_module_entry* const* modules, int count)
{
    for (int i = 0; i < count; i++)
        if (modules[i] && !vorn_register_internal_module(modules[i])) return -1;
    return 0;
}

void qel_com_initialize() { }

// --- Request

int qel_request_startup()
{
    vorn_interned_strings_activate();
    qel_clear_last_error(); // of whatever went wrong after the last request's end
    const int result = guarded(begin_request) ? 0 : -1;
    sapi_globals.sapi_started = true;
    TRACE_REQUEST(request__startup);
    return result;
}

void qel_request_shutdown(void*)
{
    TRACE_REQUEST(request__shutdown);
    executor_globals.flags |= VORN_EXECUTOR_IN_SHUTDOWN;
    executor_globals.current_execute_data = nullptr;
    const bool report_leaks = core_globals.report_memleaks;
    vorn_llist_clean(&core_globals.tick_functions);
    report_pending_exception();
    if (core_globals.modules_activated) run_at_end(qel_call_shutdown_functions);
    run_at_end(vorn_call_destructors);
    run_at_end(qel_streams_finish_page);
    run_at_end(send_buffers);
    guarded(vorn_unset_timeout);
    run_at_end(qel_end_session);
    run_at_end(qel_output_deactivate);
    run_at_end(vorn_close_resources);

    // No script code from here on.
    vorn_llist_clean(&core_globals.tick_functions);
    if (home_folder >= 0 && fchdir(home_folder) != 0) { } // nobody may enter it any more
    vorn_set_memory_limit(SIZE_MAX); // letting go of objects can take some
    if (core_globals.modules_activated) guarded(vorn_deactivate_modules);
    guarded(release_superglobals);

    vorn_deactivate();
    qel_clear_last_error();
    if (core_globals.qel_sys_temp_dir) _efree(core_globals.qel_sys_temp_dir);
    core_globals.qel_sys_temp_dir = nullptr;
    guarded(vorn_post_deactivate_modules);
    guarded(sapi_deactivate_module);
    sapi_deactivate_destroy();
    virtual_cwd_deactivate();
    guarded(qel_shutdown_stream_hashes);

    vorn_interned_strings_deactivate();
    guarded([=] { shutdown_memory_manager(compiler_globals.unclean_shutdown || !report_leaks, false); });
    guarded([] { vorn_set_memory_limit(size_t(core_globals.memory_limit)); });
    guarded(vorn_signal_deactivate);
}

int qel_execute_script(vorn_file_handle* handle)
{
    bool done = false;
    go_to_folder_of(handle->filename);
    guarded([&] {
        core_globals.during_request_startup = false;
        note_primary_script(handle);
        if (core_globals.max_input_time != -1) vorn_set_timeout(max_execution_time(), false);
        done = run_scripts(handle);
    });
    report_pending_exception();
    return done;
}

int qel_execute_simple_script(vorn_file_handle* handle, qval* result)
{
    executor_globals.exit_status = 0;
    go_to_folder_of(handle->filename);
    guarded([&] {
        core_globals.during_request_startup = false;
        vorn_execute_scripts(VORN_REQUIRE, result, 1, handle);
    });
    report_pending_exception();
    return executor_globals.exit_status;
}

int qel_lint_script(vorn_file_handle* handle)
{
    int result = -1;
    guarded([&] {
        vorn_op_array* op_array = vorn_compile_file(handle, VORN_INCLUDE);
        vorn_destroy_file_handle(handle);
        if (!op_array) return;
        destroy_op_array(op_array);
        _efree(op_array);
        result = 0;
    });
    report_pending_exception();
    return result;
}

void qel_handle_aborted_connection()
{
    core_globals.connection_status = QEL_CONNECTION_ABORTED;
    qel_output_set_status(QEL_OUTPUT_DISABLED);
    if (!core_globals.ignore_user_abort) vorn_bailout();
}

// --- Tick functions

void qel_add_tick_function(qel_tick_function function, void* data)
{
    const tick_entry tick = { function, data };
    vorn_llist_add_element(&core_globals.tick_functions, &tick);
}

void qel_remove_tick_function(qel_tick_function function, void* data)
{
    tick_entry wanted = { function, data };
    auto is_wanted = [](void* element, void* searched) -> int { return memcmp(element, searched, sizeof(tick_entry)) == 0; };
    for (size_t before = core_globals.tick_functions.count + 1; core_globals.tick_functions.count < before;) {
        before = core_globals.tick_functions.count;
        vorn_llist_del_element(&core_globals.tick_functions, &wanted, is_wanted);
    }
}
