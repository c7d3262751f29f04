/* The life of process and request, from the modules' start to running scripts. */
#pragma once

#include "main/sapi.h"

/* --- Process */
/* 0 or -1. The additional modules start behind the compiled-in ones. */
VORN_API int qel_module_startup(sapi_module_record* front_end, vorn_module_entry* additional_modules, uint32_t count);
VORN_API void qel_module_shutdown(void);
/* The same for a process that is about to end: all that somebody outside of it can see, nothing that only frees memory. */
void qel_module_shutdown_at_exit(void);
VORN_API int qel_module_shutdown_wrapper(sapi_module_record* front_end);
/* Names with blanks or commas between them. */
void qel_disable_classes(const char* list);
VORN_API int qel_get_module_initialized(void);
VORN_API int qel_during_module_startup(void);
VORN_API int qel_during_module_shutdown(void);

/* --- Request. After a failed start-up (-1) the shutdown is due all the same. */
VORN_API int qel_request_startup(void);
VORN_API void qel_request_shutdown(void* unused);
/* auto_prepend_file, the script, auto_append_file. False when one of them failed. */
VORN_API int qel_execute_script(vorn_file_handle* handle);
/* This file alone; the engine's exit status. */
VORN_API int qel_execute_simple_script(vorn_file_handle* handle, qval* result);
VORN_API int qel_lint_script(vorn_file_handle* handle);
VORN_API void qel_handle_aborted_connection(void);
VORN_API int qel_stream_open_for_vorn_ex(const char* filename, vorn_file_handle* handle, int options);
VORN_API void qel_com_initialize(void);

/* --- Modules */
VORN_API int qel_register_extensions(vorn_module_entry* const* modules, int count);
VORN_API int qel_register_internal_extensions(void);

/* --- Tick functions, called after every `ticks` statements */
typedef void (*qel_tick_function)(int ticks, void* data);
VORN_API void qel_add_tick_function(qel_tick_function function, void* data);
VORN_API void qel_remove_tick_function(qel_tick_function function, void* data);

/* The functions of scripts, for the module that registers them (output.h has more). */
VORN_API const vorn_function_entry qel_runtime_functions[];
