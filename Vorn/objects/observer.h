/* Observers: modules that watch user functions begin and end, and errors as they are reported.

   Factories are asked once a function; their answers live in its run-time cache. With none registered every entry point returns at
   once: vorn_observer_fcall_op_array_extension is -1 then. */
#pragma once

#include "Vorn/base/frame.h"

typedef void (*vorn_observer_fcall_begin_handler)(vorn_execute_data* frame);
typedef void (*vorn_observer_fcall_end_handler)(vorn_execute_data* frame, qval* return_value);
typedef struct vorn_observer_fcall_handlers {
    vorn_observer_fcall_begin_handler begin; /* either may be null */
    vorn_observer_fcall_end_handler end;
} vorn_observer_fcall_handlers;
typedef vorn_observer_fcall_handlers (*vorn_observer_fcall_init)(vorn_execute_data* frame);
typedef void (*vorn_observer_error_cb)(int type, const char* file, uint32_t line, vorn_string* message);

VORN_API int32_t vorn_observer_fcall_op_array_extension;
static inline bool vorn_observer_fcall_enabled(void) { return VORN_UNLIKELY(vorn_observer_fcall_op_array_extension != -1); }

VORN_API void vorn_observer_fcall_register(vorn_observer_fcall_init factory);
VORN_API void vorn_observer_error_register(vorn_observer_error_cb callback);

VORN_API void vorn_observer_startup(void);
VORN_API void vorn_observer_post_startup(void);
VORN_API void vorn_observer_activate(void);
VORN_API void vorn_observer_deactivate(void);
VORN_API void vorn_observer_shutdown(void);

VORN_API void vorn_observer_fcall_begin(vorn_execute_data* frame);
VORN_API void vorn_observer_generator_resume(vorn_execute_data* frame);
/* A resumed generator has come to rest and may be freed before it goes on: nobody waits for its end meanwhile. */
void vorn_observer_generator_rest(vorn_execute_data* frame);
VORN_API void vorn_observer_fcall_end(vorn_execute_data* frame, qval* return_value);
/* Some frames lie on the stack that a bailout gives up: those that are observed must find each other without them. */
void vorn_observer_before_jump(void);
/* For the calls that a bailout has left behind. */
VORN_API void vorn_observer_fcall_end_all(void);
VORN_API void vorn_observer_error_notify(int type, const char* file, uint32_t line, vorn_string* message);
