/* The trace probes, and the wrappers that put them around compiling and executing when USE_VORN_DTRACE is set. */
#include "Vorn/api/probes.h"

#include "Vorn/api/classes.h"
#include "Vorn/api/print.h"
#include "Vorn/compiler/compile_source.h"
#include "Vorn/language/source.h"
#include "Vorn/vm/execute.h"

uint8_t vorn_dtrace_enabled;

extern "C" {
#define SEMAPHORE(name, count) __attribute__((section(".probes"))) volatile uint16_t qel_##name##_semaphore;
VORN_PROBES(SEMAPHORE)
#undef SEMAPHORE
}

// A marker of known link address, by which tracers see how far a program has been moved.
asm(".pushsection .stapsdt.base,\"aG\",\"progbits\",.stapsdt.base,comdat\n"
    ".weak _.stapsdt.base\n"
    ".hidden _.stapsdt.base\n"
    "_.stapsdt.base: .space 1\n"
    ".size _.stapsdt.base, 1\n"
    ".popsection\n");

#define ARGUMENTS_1 "8@%0"
#define ARGUMENTS_2 ARGUMENTS_1 " 8@%1"
#define ARGUMENTS_3 ARGUMENTS_2 " 8@%2"
#define ARGUMENTS_5 ARGUMENTS_3 " 8@%3 8@%4"

/// The no-op and its note: address, base, semaphore; provider, name, where the arguments are.
#define PROBE(name, count)                                                         \
    case VORN_PROBE_##name:                                                        \
        asm volatile("990: nop\n"                                                  \
                     ".pushsection .note.stapsdt,\"\",\"note\"\n"                  \
                     ".balign 4\n"                                                 \
                     ".4byte 992f-991f, 994f-993f, 3\n"                            \
                     "991: .asciz \"stapsdt\"\n"                                   \
                     "992: .balign 4\n"                                            \
                     "993: .8byte 990b, _.stapsdt.base, qel_" #name "_semaphore\n" \
                     ".asciz \"qel\"\n"                                            \
                     ".asciz \"" #name "\"\n"                                      \
                     ".asciz \"" ARGUMENTS_##count "\"\n"                          \
                                                   "994: .balign 4\n"              \
                                                   ".popsection\n" ::"r"(first),   \
            "r"(second), "r"(third), "r"(fourth), "r"(fifth));                     \
        break;

void vorn_fire_probe(int probe, uintptr_t first, uintptr_t second, uintptr_t third, uintptr_t fourth, uintptr_t fifth)
{
    switch (probe) {
        VORN_PROBES(PROBE)
    }
}
#undef PROBE

vorn_op_array* dtrace_compile_file(vorn_file_handle* handle, int type)
{
    VORN_TRACE(compile__file__entry, handle->opened_path ? handle->opened_path->val : "", handle->filename);
    vorn_op_array* op_array = compile_file(handle, type);
    VORN_TRACE(compile__file__return, handle->opened_path ? handle->opened_path->val : "", handle->filename);
    return op_array;
}

void dtrace_execute_ex(vorn_execute_data* frame)
{
    const char *separator = "", *class_name = get_active_class_name(&separator), *function = get_active_function_name();
    const char* file = vorn_get_executed_filename();
    const uint32_t line = vorn_get_executed_lineno();
    VORN_TRACE(function__entry, function, file, line, class_name, separator);
    VORN_TRACE(execute__entry, file, line);
    execute_ex(frame);
    VORN_TRACE(execute__return, file, line);
    VORN_TRACE(function__return, function, file, line, class_name, separator);
}

void dtrace_execute_internal(vorn_execute_data* frame, qval* return_value)
{
    const char* file = vorn_get_executed_filename();
    const uint32_t line = vorn_get_executed_lineno();
    VORN_TRACE(execute__entry, file, line);
    execute_internal(frame, return_value);
    VORN_TRACE(execute__return, file, line);
}

void vorn_dtrace_error_observer(int, const char* file, uint32_t line, vorn_string* message) { VORN_TRACE(error, message->val, file, line); }
