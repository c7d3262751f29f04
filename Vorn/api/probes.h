/* Places where a tracer can look in while the program runs: statically defined probes of the provider "qel".

   A probe is a single no-op instruction, described in a note of the program's file; a tracer finds it there, raises the probe's
   semaphore and puts a breakpoint on the no-op. Untraced, only the semaphore is tested. */
#pragma once

#include "Vorn/base/executor_globals.h"

/* name, number of arguments. Texts are C strings. */
#define VORN_PROBES(F)                                        \
    F(request__startup, 3) /* script, URI, method */          \
    F(request__shutdown, 3)                                   \
    F(compile__file__entry, 2) /* opened path, file */        \
    F(compile__file__return, 2)                               \
    F(function__entry, 5) /* name, file, line, class, "::" */ \
    F(function__return, 5)                                    \
    F(execute__entry, 2) /* file, line */                     \
    F(execute__return, 2)                                     \
    F(error, 3) /* message, file, line */                     \
    F(exception__caught, 1) /* class */                       \
    F(exception__thrown, 1)

#define VORN_PROBE_SEMAPHORE(name, count) VORN_API volatile uint16_t qel_##name##_semaphore;
VORN_PROBES(VORN_PROBE_SEMAPHORE)
#undef VORN_PROBE_SEMAPHORE

/* Fires the probe of this number (its place in the list). Arguments that it does not have are 0. */
VORN_API void vorn_fire_probe(int probe, uintptr_t first, uintptr_t second, uintptr_t third, uintptr_t fourth, uintptr_t fifth);
enum {
#define VORN_PROBE_NUMBER(name, count) VORN_PROBE_##name,
    VORN_PROBES(VORN_PROBE_NUMBER)
#undef VORN_PROBE_NUMBER
};

/* Hooks of the engine that fire probes and go on with the plain work. */
VORN_API uint8_t vorn_dtrace_enabled;
VORN_API void dtrace_execute_ex(vorn_execute_data* frame);
VORN_API void dtrace_execute_internal(vorn_execute_data* frame, qval* return_value);
VORN_API void vorn_dtrace_error_observer(int type, const char* file, uint32_t line, vorn_string* message);
struct vorn_file_handle;
VORN_API vorn_op_array* dtrace_compile_file(struct vorn_file_handle* handle, int type);

#ifdef __cplusplus
/// VORN_TRACE(error, message, file, line); the arguments are evaluated only while somebody traces.
#define VORN_TRACE(name, ...)                                                                   \
    do {                                                                                        \
        if (VORN_UNLIKELY(qel_##name##_semaphore)) probe::fire(VORN_PROBE_##name, __VA_ARGS__); \
    } while (0)
namespace probe {
inline uintptr_t word(const char* text) { return uintptr_t(text ? text : ""); }
inline uintptr_t word(uint32_t number) { return number; }
template <typename... Arguments> void fire(int probe, Arguments... arguments)
{
    const uintptr_t words[5] = { word(arguments)... };
    vorn_fire_probe(probe, words[0], words[1], words[2], words[3], words[4]);
}
} // namespace probe
#endif
