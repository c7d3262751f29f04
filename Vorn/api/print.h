/* Printing values, formatting into request memory, and small diagnostics: CPU features, the system id, trace probes, debugger.

   Formats are the runtime's, which the engine reaches through its callbacks. A maximum length of 0 means no limit. */
#pragma once

#include "Vorn/base/executor_globals.h"
#include "Vorn/base/smart_str.h"

/* The length; the buffer is new. */
VORN_API size_t vorn_vspprintf(char** buffer, size_t maximum, const char* format, va_list arguments);
VORN_API size_t vorn_spprintf(char** buffer, size_t maximum, const char* format, ...) VORN_FORMAT(3, 4);
VORN_API size_t vorn_spprintf_unchecked(char** buffer, size_t maximum, const char* format, ...);
VORN_API vorn_string* vorn_vstrpprintf(size_t maximum, const char* format, va_list arguments);
VORN_API vorn_string* vorn_strpprintf(size_t maximum, const char* format, ...) VORN_FORMAT(2, 3);
/* For the formatter's own conversions, which the compiler does not know. */
VORN_API vorn_string* vorn_strpprintf_unchecked(size_t maximum, const char* format, ...);

/* True when `copy` received the string form of a value that is no string. */
VORN_API int vorn_make_printable_qval(qval* value, qval* copy);
VORN_API size_t vorn_print_qval(qval* value, int indent);
VORN_API void vorn_print_qval_r(qval* value, int indent);
VORN_API vorn_string* vorn_print_qval_r_to_str(qval* value, int indent);
VORN_API void vorn_print_flat_qval_r(qval* value);
VORN_API void vorn_html_puts(const char* bytes, size_t length);

/* --- CPU features: a bit of the word that bits 31 and 30 select (leaf 1 EDX, leaf 7 EBX, else leaf 1 ECX) */
enum {
    VORN_CPU_SSE3 = 1 << 0,
    VORN_CPU_PCLMULQDQ = 1 << 1,
    VORN_CPU_SSSE3 = 1 << 9,
    VORN_CPU_SSE4_1 = 1 << 19,
    VORN_CPU_SSE4_2 = 1 << 20,
    VORN_CPU_AVX = 1 << 28,
    VORN_CPU_AVX2 = 1 << 30 | 1 << 5,
    VORN_CPU_SHA = 1 << 30 | 1 << 29,
};
VORN_API void vorn_cpu_startup(void);
VORN_API int vorn_cpu_supports(uint32_t feature);

/* --- The id of this build with its hooks, for caches of compiled code */
VORN_API char vorn_system_id[32];
VORN_API void vorn_startup_system_id(void);
VORN_API int vorn_add_system_entropy(const char* module_name, const char* hook_name, const void* data, size_t size);
VORN_API void vorn_finalize_system_id(void);

/* --- Trace probes */
VORN_API uint8_t vorn_dtrace_enabled;
VORN_API void dtrace_execute_ex(vorn_execute_data* frame);
VORN_API void dtrace_execute_internal(vorn_execute_data* frame, qval* return_value);
VORN_API void vorn_dtrace_error_observer(int type, const char* file, uint32_t line, vorn_string* message);
struct vorn_file_handle;
VORN_API vorn_op_array* dtrace_compile_file(struct vorn_file_handle* handle, int type);

/* --- Code made at run time, for debuggers */
VORN_API int vorn_gdb_register_code(const void* object, size_t size);
VORN_API void vorn_gdb_unregister_all(void);
VORN_API bool vorn_gdb_present(void);
