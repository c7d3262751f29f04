/* The engine's life: started once a process, activated and deactivated for each request. And its hooks to the outside world.

   The engine opens files and writes through the callbacks given to vorn_startup. Where none is set it opens scripts itself; messages of last
   resort go to standard error. */
#pragma once

#include <stdio.h>

#include "Vorn/base/errors.h"
#include "Vorn/base/smart_str.h"
#include "Vorn/compiler/services.h"

typedef struct vorn_utility_functions {
    vorn_error_callback error_function;
    size_t (*printf_function)(const char* format, ...);
    size_t (*write_function)(const char* bytes, size_t length);
    FILE* (*fopen_function)(const char* filename, vorn_string** opened_path); /* may be null */
    void (*message_handler)(int64_t message, const void* data); /* may be null, and so may all that follow but the two formatters */
    qval* (*get_configuration_directive)(vorn_string* name);
    void (*ticks_function)(int ticks);
    void (*on_timeout)(int seconds);
    int (*stream_open_function)(const char* filename, vorn_file_handle* handle);
    void (*printf_to_smart_string_function)(smart_string* destination, const char* format, va_list arguments);
    void (*printf_to_smart_str_function)(smart_str* destination, const char* format, va_list arguments);
    char* (*getenv_function)(const char* name, size_t name_length);
    vorn_string* (*resolve_path_function)(const char* filename, size_t length);
} vorn_utility_functions;
VORN_ASSERT_LAYOUT(sizeof(vorn_utility_functions) == 13 * 8);

/* --- Hooks; those that lower layers call are in services.h */
VORN_API void (*vorn_ticks_function)(int ticks);
VORN_API void (*vorn_on_timeout)(int seconds);
VORN_API void (*vorn_interrupt_function)(vorn_execute_data* frame);
VORN_API int (*vorn_post_startup_cb)(void);
VORN_API void (*vorn_post_shutdown_cb)(void);

/* --- Process */
VORN_API void vorn_startup(const vorn_utility_functions* functions);
VORN_API void vorn_register_engine_ini_entries(void);
VORN_API int vorn_post_startup(void);
VORN_API void vorn_shutdown(void);
VORN_API const char* get_vorn_version(void);

typedef struct vorn_utility_values {
    uint8_t html_errors;
} vorn_utility_values;
VORN_API vorn_utility_values vorn_uv;
VORN_API void vorn_set_uv(const vorn_utility_values* values);

/* --- Request */
VORN_API void vorn_activate(void);
VORN_API void vorn_close_resources(void); /* runs the script's last code; comes before vorn_deactivate() */
VORN_API void vorn_deactivate(void);
VORN_API void vorn_executor_activate(void);
VORN_API void vorn_executor_deactivate(void);
VORN_API void vorn_call_destructors(void);
VORN_API void vorn_executor_call_destructors(void);
/* Runs the scripts one after the other; `type` is an include kind: 8 (require) makes a missing script a failure. 0 or -1. */
VORN_API int vorn_execute_scripts(int type, qval* result, int count, ...);

/* --- The time limit: CPU time, so sleeping is free */
VORN_API void vorn_set_timeout(int64_t seconds, bool install_handler);
VORN_API void vorn_unset_timeout(void);
/* Raises the fatal error of a limit that has passed. */
VORN_API __attribute__((noreturn)) void vorn_timeout(void);
/* For native loops of any length, after each step that finds executor_globals.vm_interrupt set: does what the machine does then. Runs script
   code. */
VORN_API void vorn_heed_interrupt(void);
/* Whether signals must end a wait, also one that the system would start again: a script handles them as they come. */
VORN_API bool vorn_signals_end_waits;

/* --- Slots that immutable functions and classes keep per request */
VORN_API void vorn_map_ptr_extend(size_t last);
VORN_API void vorn_map_ptr_reset(void);

VORN_API void free_estring(char** string);
VORN_API vorn_class_entry* vorn_standard_class_def; /* stdClass */
