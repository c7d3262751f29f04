/* Calling script code from native code: what is callable, and the call itself.

   A callable is resolved once into a vorn_fcall_info_cache and then called any number of times. Calls run script code: hold no
   bare pointers across them, and look at executor_globals.exception afterwards. */
#pragma once

#include "Vorn/api/module.h"

/* 0, or -1 when nothing could be called; the result is undefined after a throw. Refuses to run while an exception is pending. */
VORN_API int vorn_call_function(vorn_fcall_info* info, vorn_fcall_info_cache* cache);
/* The same, but the arguments are given away: a function that is their only holder changes strings and arrays in place. */
int vorn_call_function_consuming(vorn_fcall_info* info, vorn_fcall_info_cache* cache);
VORN_API int _call_user_function_impl(qval* object, qval* function_name, qval* result, uint32_t param_count, qval* params, vorn_array* named_params);
#define call_user_function(object, function_name, result, count, params) _call_user_function_impl(object, function_name, result, count, params, NULL)
/* The result may be null. */
VORN_API void vorn_call_known_function(vorn_function* function, vorn_object* object, vorn_class_entry* called_scope, qval* result,
    uint32_t param_count, qval* params, vorn_array* named_params);
VORN_API void vorn_call_known_instance_method_with_2_params(vorn_function* function, vorn_object* object, qval* result, qval* first, qval* second);

#ifdef __cplusplus
/// A callee that a native function calls for each of many elements: looked at once, then entered without further questions.
struct vorn_repeated_call {
    vorn_function* function = nullptr; // null: not simple enough, every call goes the long way
    void* object_or_class;
    const struct vorn_op* first;
    void** run_time_cache;
    uint32_t call_info, frame_size;
    uint32_t count = UINT32_MAX; // of arguments

    void prepare(const vorn_fcall_info_cache* cache, uint32_t argument_count);
    /// False when this call has to go the long way; nothing has happened then. `give` gives the arguments away.
    bool run(qval* result, qval* arguments, bool give) const;
};
#endif

/* --- What is callable */
enum { VORN_CALLABLE_SYNTAX_ONLY = 1, VORN_CALLABLE_SILENT = 8 };

VORN_API bool vorn_is_callable(qval* callable, uint32_t flags, vorn_string** name);
/* Outputs may be null. `error` receives a request-heap text that the caller frees; `name` a string that the caller releases. */
VORN_API bool vorn_is_callable_ex(
    qval* callable, vorn_object* object, uint32_t flags, vorn_string** name, vorn_fcall_info_cache* cache, char** error);
VORN_API bool vorn_is_callable_at_frame(
    qval* callable, vorn_object* object, vorn_execute_data* frame, uint32_t flags, vorn_fcall_info_cache* cache, char** error);
/* Rewrites "Class::method" as an array of both. */
VORN_API bool vorn_make_callable(qval* callable, vorn_string** name);
/* Keeps a callable for later calls, from anywhere: what a script sets as a handler can be a method that only its own class may call. So what the
   check finds there is kept with it; what is not callable is kept as it is. */
VORN_API void vorn_keep_callable(qval* kept, qval* callable);
/* The same callable as it was given; borrowed. */
VORN_API qval* vorn_callable_as_given(qval* kept);
VORN_API vorn_string* vorn_get_callable_name_ex(qval* callable, vorn_object* object);
VORN_API vorn_string* vorn_get_callable_name(qval* callable);

VORN_API const vorn_fcall_info empty_fcall_info;
VORN_API const vorn_fcall_info_cache empty_fcall_info_cache;
VORN_API int vorn_fcall_info_init(
    qval* callable, uint32_t flags, vorn_fcall_info* info, vorn_fcall_info_cache* cache, vorn_string** name, char** error);
/* Gives a trampoline back that was resolved and not called. */
VORN_API void vorn_release_fcall_info_cache(vorn_fcall_info_cache* cache);

/* --- The argument array of a call info */
VORN_API void vorn_fcall_info_args_clear(vorn_fcall_info* info, bool free_memory);
VORN_API void vorn_fcall_info_args_save(vorn_fcall_info* info, uint32_t* count, qval** params);
VORN_API void vorn_fcall_info_args_restore(vorn_fcall_info* info, uint32_t count, qval* params);
VORN_API int vorn_fcall_info_args(vorn_fcall_info* info, qval* arguments);
VORN_API int vorn_fcall_info_args_ex(vorn_fcall_info* info, vorn_function* function, qval* arguments);
VORN_API void vorn_fcall_info_argp(vorn_fcall_info* info, uint32_t count, qval* arguments);
VORN_API void vorn_fcall_info_argv(vorn_fcall_info* info, uint32_t count, va_list* arguments);
VORN_API void vorn_fcall_info_argn(vorn_fcall_info* info, uint32_t count, ...);
VORN_API int vorn_fcall_info_call(vorn_fcall_info* info, vorn_fcall_info_cache* cache, qval* result, qval* arguments);

/* --- Evaluating code. `name` stands for the file in messages. */
VORN_API int vorn_eval_stringl(const char* code, size_t length, qval* result, const char* name);
VORN_API int vorn_eval_string(const char* code, qval* result, const char* name);
VORN_API int vorn_eval_stringl_ex(const char* code, size_t length, qval* result, const char* name, bool report_exceptions);
VORN_API int vorn_eval_string_ex(const char* code, qval* result, const char* name, bool report_exceptions);
/* "FILE(LINE) : WHAT" of the running code: the file name under which strings of code are compiled. */
VORN_API char* vorn_make_compiled_string_description(const char* what);
