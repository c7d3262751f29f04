/* Parts of the engine that nobody has written yet, as weak symbols, so that scripts run which do without them. A body that arrives
   takes the place of its stand-in by itself. This file goes when it stands for nothing. */
extern "C" {
#define X(name) \
    __attribute__((weak, visibility("default"))) long name() { return 0; }
X(dtrace_compile_file)
X(dtrace_execute_ex) X(dtrace_execute_internal) X(gc_enable) X(gc_enabled) X(gc_possible_root) X(gc_protect) X(gc_remove_from_buffer) X(gc_reset)
    X(virtual_cwd_deactivate) X(virtual_cwd_shutdown) X(virtual_cwd_startup) X(vorn_add_attribute) X(vorn_attributes_shutdown) X(vorn_clear_exception)
        X(vorn_cpu_startup) X(vorn_dtrace_error_observer) X(vorn_exception_restore)
            X(vorn_exception_save) X(vorn_exception_set_previous) X(vorn_gc_collect_cycles) X(vorn_gc_get_status) X(vorn_generator_close)
                X(vorn_generator_update_current) X(vorn_generator_update_root) X(vorn_generator_yield_from) X(vorn_get_attribute_target_names)
                    X(vorn_get_extension) X(vorn_get_gc_buffer_create) X(vorn_get_gc_buffer_grow) X(vorn_ini_boolean_displayer_cb)
                        X(vorn_internal_attribute_get) X(vorn_is_attribute_repeated) X(vorn_is_unwind_exit) X(vorn_observer_activate)
                            X(vorn_observer_error_notify) X(vorn_observer_error_register) X(vorn_observer_fcall_begin) X(vorn_observer_fcall_end)
                                X(vorn_print_flat_qval_r) X(vorn_register_attribute_ce) X(vorn_register_exceptions)
                                    X(vorn_register_generator_ce) X(vorn_register_weakref_ce) X(vorn_rethrow_error) X(vorn_shutdown_extensions)
                                        X(vorn_signal) X(vorn_startup_extensions_mechanism) X(vorn_throw_exception_object) X(vorn_throw_unwind_exit)
                                            X(vorn_weakrefs_init) X(vorn_weakrefs_notify) X(vorn_weakrefs_shutdown)
#undef X
#define X(name) __attribute__((weak, visibility("default"))) char name[8192] = {};
                                                X(gc_collect_cycles) X(vorn_ce_argument_count_error) X(vorn_ce_arithmetic_error)
                                                    X(vorn_ce_compile_error) X(vorn_ce_division_by_zero_error) X(vorn_ce_error) X(vorn_ce_generator)
                                                        X(vorn_ce_parse_error) X(vorn_ce_type_error) X(vorn_ce_unhandled_match_error)
                                                            X(vorn_ce_value_error) X(vorn_dtrace_enabled) X(vorn_extension_flags) X(vorn_extensions)
                                                                X(vorn_op_array_extension_handles) X(vorn_signal_globals) X(vorn_throw_exception_hook)
}
