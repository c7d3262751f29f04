/* Reading the arguments of the running call by a letter specification ("S|l!"), the way loadable modules do it, and the
   conversions that all argument parsing shares. Built-ins of this program are written with function.h instead.

   Letters: l int64_t, d double, n qval* (int or float), b bool, s char* and size_t, p the same without zero bytes,
   S and P vorn_string*, a and A qval* (array; or object), h and H vorn_array*, o qval* (object), O qval* and a class,
   C vorn_class_entry*, f vorn_fcall_info and vorn_fcall_info_cache, r qval* (resource), z qval*.
   After a letter: "!" accepts null (l, d, b take one more bool* for it), "/" makes a shared array the slot's own.
   "|" starts the optional ones; "*" and "+" take a run of values: qval* and uint32_t.
   A conversion replaces the value in its slot, so the frame owns what the function reads. */
#pragma once

#include "Vorn/api/module.h"

enum { VORN_PARSE_PARAMS_QUIET = 2 };

/* 0, or -1 after throwing (quietly: without). */
VORN_API int vorn_parse_parameters(uint32_t num_args, const char* spec, ...);
VORN_API int vorn_parse_parameters_ex(int flags, uint32_t num_args, const char* spec, ...);
/* The first letter, "O", stands for $this when the function runs as a method. */
VORN_API int vorn_parse_method_parameters(uint32_t num_args, qval* this_value, const char* spec, ...);
VORN_API int vorn_parse_method_parameters_ex(int flags, uint32_t num_args, qval* this_value, const char* spec, ...);
VORN_API int vorn_parse_parameter(int flags, uint32_t number, qval* argument, const char* spec, ...);

/* Copies the first values without counting them; -1 when fewer were passed. */
VORN_API int _vorn_get_parameters_array_ex(uint32_t count, qval* arguments);
VORN_API int vorn_copy_parameters_array(uint32_t count, qval* array);

/* --- Conversions: false when the value is refused; nothing is reported. Each needs a place for its result. The slow ones refuse when
   the caller of the native function at work is strict, so they are not for the handlers of opcodes. */
VORN_API bool vorn_parse_arg_bool_slow(qval* argument, bool* result);
VORN_API bool vorn_parse_arg_long_slow(qval* argument, int64_t* result);
VORN_API bool vorn_parse_arg_double_slow(qval* argument, double* result);
VORN_API bool vorn_parse_arg_str_slow(qval* argument, vorn_string** result);
VORN_API bool vorn_parse_arg_number_slow(qval* argument, qval** result);
VORN_API bool vorn_parse_arg_str_or_long_slow(qval* argument, vorn_string** string, int64_t* integer);
VORN_API bool vorn_parse_arg_bool_weak(qval* argument, bool* result);
VORN_API bool vorn_parse_arg_long_weak(qval* argument, int64_t* result);
VORN_API bool vorn_parse_arg_double_weak(qval* argument, double* result);
VORN_API bool vorn_parse_arg_str_weak(qval* argument, vorn_string** result);
/* `ce` holds a base class, or null, on entry and the class on return. This one throws. */
VORN_API bool vorn_parse_arg_class(qval* argument, vorn_class_entry** ce, uint32_t number, bool check_null);

/* Whether the caller of the running native function has strict types. */
static inline bool vorn_arguments_are_strict(void)
{
    vorn_execute_data* frame = executor_globals.current_execute_data;
    return frame && vorn_frame_is_strict(frame->prev_execute_data);
}
/* Makes a callable in its slot hold its object and method, not the variables of [&$object, &$method]. */
VORN_API void vorn_hold_callable(qval* callable);

/* The name of a value's type as gettype() says it, null for none. */
VORN_API vorn_string* vorn_qval_get_legacy_type(const qval* value);
