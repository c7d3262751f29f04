/* Parts of the engine that nobody has written yet, as weak symbols, so that scripts run which do without them. A body that arrives
   takes the place of its stand-in by itself. This file goes when it stands for nothing. */
extern "C" {
#define X(name) \
    __attribute__((weak, visibility("default"))) long name() { return 0; }
X(dtrace_compile_file)
X(dtrace_execute_ex)
X(dtrace_execute_internal) X(virtual_cwd_deactivate) X(virtual_cwd_shutdown) X(virtual_cwd_startup) X(vorn_cpu_startup) X(vorn_dtrace_error_observer)

    X(vorn_get_extension) X(vorn_ini_boolean_displayer_cb)

        X(vorn_print_flat_qval_r) X(vorn_shutdown_extensions) X(vorn_signal) X(vorn_startup_extensions_mechanism)

#undef X
#define X(name) __attribute__((weak, visibility("default"))) char name[8192] = {};

            X(vorn_dtrace_enabled) X(vorn_extension_flags) X(vorn_extensions) X(vorn_op_array_extension_handles) X(vorn_signal_globals)
}
